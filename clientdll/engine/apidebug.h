#pragma once

// Tells a game's developer that the game misuses the API:
//
//	if ( g_bAPIDebuggingActive )
//		APIWarning( "FileWrite() was called with an empty name\n" );
//
// The line is printed in this process. Inside the engine it also travels back, with the reply, to the pipe that
// switched debugging on. There it reaches the host's warning hook, or else standard error.

#include "core0/platform.h"

#include <atomic>

extern std::atomic< bool > g_bAPIDebuggingActive;   // warnings are wanted
extern std::atomic< bool > g_bAPIDebuggingVerbose;  // information lines are wanted too

inline constexpr char k_szAPIInfoPrefix[] = "[Q_API INFO] ";
inline constexpr char k_szAPIWarningPrefix[] = "[Q_API WARN] ";

// Both functions print the line even if the flags above are not set. They cut it at 4,094 characters, and return true.
bool APIInfo( const char *pchFormat, ... ) PRINTF_FORMAT( 1, 2 );
bool APIWarning( const char *pchFormat, ... ) PRINTF_FORMAT( 1, 2 );
