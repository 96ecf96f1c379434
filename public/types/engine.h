#pragma once

// What a host exchanges with the engine itself.

#include "public/tavoktypes.h"

// Why the result of an asynchronous call cannot be fetched.
enum EAPICallFailure : int32
{
	k_EAPICallFailureNone = -1,
	k_EAPICallFailureInvalidHandle = 2,       // the call runs, its result has been fetched, or there is no such call
	k_EAPICallFailureMismatchedCallback = 3,  // GetAPICallResult named another callback than the result
};

// Receives the library's warnings about a game's use of the interfaces.
using WarningMessageHook_t = void ( * )( int32 nSeverity, const char *pchText );

// Receives the library's console commands and settings; see core1/convar.h.
class IConCommandRegistrar;
using IConCommandAccessor = IConCommandRegistrar;
