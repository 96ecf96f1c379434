#pragma once

// What the sources of CUserStats share.

#include "clientdll/engine/tavokengine.h"
#include "clientdll/engine/warngame.h"
#include "clientdll/stats/statscache.h"
#include "clientdll/stats/usergamestats.h"
#include "clientdll/stats/userstats.h"
#include "clientdll/user/base/baseuser.h"

// A game may pass NULL for any name.
inline const char *NameOrEmpty( const char *pchName )
{
	return pchName ? pchName : "";
}
