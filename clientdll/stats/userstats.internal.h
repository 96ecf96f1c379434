#pragma once

// What the sources of CUserStats share.

#include "clientdll/engine/apidebug.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/stats/statscache.h"
#include "clientdll/stats/usergamestats.h"
#include "clientdll/stats/userstats.h"
#include "clientdll/user/base/baseuser.h"

// Prints an API warning if API debugging is on.
#define WARN_OF_MISUSE( ... ) ( g_bAPIDebuggingActive ? (void)APIWarning( __VA_ARGS__ ) : (void)0 )

// A game may pass NULL for any name.
inline const char *NameOrEmpty( const char *pchName )
{
	return pchName ? pchName : "";
}
