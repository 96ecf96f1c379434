#pragma once

// A hot path beside its yardstick. Both are Google Benchmark functions that do the same work in one
// iteration; the run ends with a table of the best time of each, their ratio and the aim.
//
//	BENCH_AGAINST( "CUtlMap insert", InsertIntoUtlMap, "std::map", InsertIntoStdMap, 1.0 );
//
//	build/release/bin/tavok_bench [--benchmark_filter=CUtlMap]

#include <benchmark/benchmark.h>

enum EBenchClock
{
	k_EBenchClockProcessor,  // of all threads of the process
	k_EBenchClockWall,       // for paths that wait
	k_EBenchClockManual,     // the function calls SetIterationTime
};

// For a figure that is only shown.
inline constexpr double k_flNoAim = 0.0;

class CComparison
{
public:
	using Func_t = void ( * )( benchmark::State & );

	// flAim is the highest ratio of the path's time to the yardstick's that counts as met.
	CComparison( const char *pchPath, Func_t pfnPath, const char *pchYardstick, Func_t pfnYardstick, double flAim,
		EBenchClock eClock = k_EBenchClockProcessor );
};

#define BENCH_AGAINST( ... ) static CComparison BENCHMARK_PRIVATE_NAME( comparison )( __VA_ARGS__ )
