#pragma once

// Named 64-bit counters that a developer can list in a running process.

#include "core0/platform.h"

class CORE0_INTERFACE CDebugStatsSystem
{
public:
	// The counter lives until it is deregistered. A name in use gives another counter of that name; no
	// name gives NULL.
	int64 *RegisterDebugStat( const char *pchName );
	bool DeregisterDebugStat( int64 *pnValue );  // false when there is no such counter

	// Calls pfn for each counter, in order of registration. It must not register or deregister one.
	void ForEach( void ( *pfn )( const char *pchName, int64 nValue, void *pvContext ), void *pvContext );
};

CORE0_INTERFACE CDebugStatsSystem *DebugStatsSystem();
