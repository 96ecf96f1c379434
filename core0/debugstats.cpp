/*
 * Keeps the named counters in a list behind a mutex. Callers get a pointer to the value itself; a
 * std::list never moves its elements, so that pointer stays good while other counters come and go.
 */
#include "core0/debugstats.h"

#include "core0/racedetector.h"

#include <list>
#include <mutex>
#include <string>

namespace
{
struct Counter_t
{
	std::string m_strName;
	alignas( 8 ) int64 m_nValue = 0;  // so that no interlocked operation spans two cache lines
};

struct Counters_t
{
	std::mutex m_mutex;
	std::list< Counter_t > m_list;
};

// Never destroyed, because static counters deregister while the process ends, in any order.
Counters_t &Counters()
{
	static Counters_t *s_pCounters = new Counters_t;
	return *s_pCounters;
}
}  // namespace

int64 *CDebugStatsSystem::RegisterDebugStat( const char *pchName )
{
	if ( !pchName )
		return NULL;

	std::lock_guard lock( Counters().m_mutex );
	int64 *pnValue = &Counters().m_list.emplace_back( pchName ).m_nValue;
	RaceDetector_Ignore( pnValue, sizeof( *pnValue ) );
	return pnValue;
}

bool CDebugStatsSystem::DeregisterDebugStat( int64 *pnValue )
{
	std::lock_guard lock( Counters().m_mutex );
	// Compares addresses, not names, so a counter with the same name stays.
	return Counters().m_list.remove_if( [=]( const Counter_t &counter ) { return &counter.m_nValue == pnValue; } ) > 0;
}

void CDebugStatsSystem::ForEach( void ( *pfn )( const char *pchName, int64 nValue, void *pvContext ), void *pvContext )
{
	// Held during the callbacks. The mutex is not recursive, so a pfn that registers a counter
	// would block on it.
	std::lock_guard lock( Counters().m_mutex );
	// Owners change values without the mutex; the atomic load keeps a 64-bit value from being read
	// in two halves.
	for ( const Counter_t &counter : Counters().m_list )
		pfn( counter.m_strName.c_str(), __atomic_load_n( &counter.m_nValue, __ATOMIC_RELAXED ), pvContext );
}

CDebugStatsSystem *DebugStatsSystem()
{
	static constinit CDebugStatsSystem s_system;
	return &s_system;
}
