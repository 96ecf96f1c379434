#pragma once

// Named 64-bit counters that a developer can list in a running process.

#include "core0/platform.h"

class CORE0_INTERFACE CDebugStatsSystem
{
public:
	// Returns a new counter, which lasts until DeregisterDebugStat. Several counters may have the same name. Returns NULL
	// if there is no name.
	int64 *RegisterDebugStat( const char *pchName );
	bool DeregisterDebugStat( int64 *pnValue );  // false if this is not a registered counter

	// Calls pfn for each counter, in order of registration. pfn must not register or deregister counters.
	void ForEach( void ( *pfn )( const char *pchName, int64 nValue, void *pvContext ), void *pvContext );
};

CORE0_INTERFACE CDebugStatsSystem *DebugStatsSystem();
