#pragma once

// What a host hands to IClientEngine.

#include "public/tavoktypes.h"

// Receives the library's warnings about a game's use of the interfaces.
using WarningMessageHook_t = void ( * )( int32 nSeverity, const char *pchText );

// Receives the library's console commands and settings; see core1/convar.h.
class IConCommandRegistrar;
using IConCommandAccessor = IConCommandRegistrar;
