#include "bench/compare.h"
#include "common/log/logger.h"

// Not to be seen through, so that the call and its arguments stay.
[[gnu::noipa]] static void EmptyFunction( int, int, int, int, const char *, ... ) {}

template < auto pfnLog >
static void CallBelowThreshold( benchmark::State &state )
{
	for ( auto _ : state )
		pfnLog( k_ELogGroupNetwork, k_ESpewMessage, 4, 4, "Received %d bytes from %s\n", 1200, "a peer" );
}

BENCH_SHORT_AGAINST( "CLogger::Log below its threshold", CallBelowThreshold< CLogger::Log >, "empty function",
	CallBelowThreshold< EmptyFunction >, k_flNoAim );
