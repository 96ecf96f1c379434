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

// The best repetition counts: it is the one that the rest of the machine disturbed least.
struct BenchRepetitions_t
{
	int m_cRepetitions;
	double m_flSecondsEach;  // at least
};

inline constexpr BenchRepetitions_t k_repetitionsFew = { 5, 0.2 };

// For iterations of a few milliseconds at most, with little to set up. Of many short repetitions, some fall
// wholly into a quiet moment of the machine.
inline constexpr BenchRepetitions_t k_repetitionsMany = { 80, 0.005 };

class CComparison
{
public:
	using Func_t = void ( * )( benchmark::State & );

	// flAim is the highest ratio of the path's time to the yardstick's that counts as met.
	CComparison( BenchRepetitions_t repetitions, const char *pchPath, Func_t pfnPath, const char *pchYardstick,
		Func_t pfnYardstick, double flAim, EBenchClock eClock = k_EBenchClockProcessor );
};

#define BENCH_AGAINST( ... ) static CComparison BENCHMARK_PRIVATE_NAME( comparison )( k_repetitionsFew, __VA_ARGS__ )
#define BENCH_SHORT_AGAINST( ... ) static CComparison BENCHMARK_PRIVATE_NAME( comparison )( k_repetitionsMany, __VA_ARGS__ )
