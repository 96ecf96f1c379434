/*
 * Runs benchmarks in pairs, a path and its yardstick, and prints a table of their best times and
 * the ratio between them. Each CComparison adds a row to Rows() and registers two benchmarks,
 * which must happen before main starts the run. While the library runs them, CComparingReporter
 * keeps the smallest times under each benchmark's name, and at the end it joins them to the rows.
 * The name is the only link between a row and its times, so no two benchmarks may share one.
 */
#include "bench/compare.h"

#include "tests/support/hostprocess.h"
#include "tests/support/machine.h"

#include <map>
#include <string>
#include <vector>

namespace
{
struct Row_t
{
	std::string m_strPath;
	std::string m_strYardstick;
	double m_flAim;
	EBenchClock m_eClock;

	// Begins with the path's name, so that one filter finds both.
	std::string YardstickBenchmark() const { return m_strPath + " | " + m_strYardstick; }
};

// Made at the first call, so that a CComparison constructed during static initialization finds it
// ready, whatever the order of the files.
std::vector< Row_t > &Rows()
{
	static std::vector< Row_t > s_vecRows;
	return s_vecRows;
}

void Register( const std::string &strName, CComparison::Func_t pfn, BenchRepetitions_t repetitions, EBenchClock eClock )
{
	// The library crashes if only the first repetition has failed, or if one has failed before its loop began.
	auto Run = [pfn, bFailed = false]( benchmark::State &state ) mutable {
		if ( bFailed )
			state.SkipWithError( "a former repetition has failed" );
		else
			pfn( state );
		bFailed = state.error_occurred();
		// Without an iteration the loop has not begun, so it is begun here. After an error
		// KeepRunning answers false, and nothing is measured.
		if ( bFailed && state.iterations() == 0 )
			state.KeepRunning();
	};
	auto *pBenchmark = benchmark::RegisterBenchmark( strName.c_str(), Run );
	// The processor time is that of all the process's threads, so work handed to a pool counts
	// too.
	pBenchmark->Repetitions( repetitions.m_cRepetitions )->MinTime( repetitions.m_flSecondsEach )->MeasureProcessCPUTime();
	if ( eClock == k_EBenchClockWall )
		pBenchmark->UseRealTime();
	else if ( eClock == k_EBenchClockManual )
		pBenchmark->UseManualTime();
}

std::string TimeText( double flSeconds )
{
	static constexpr const char *k_rgpchUnits[] = { "s", "ms", "us", "ns" };
	size_t iUnit = 0;
	// 0.00025 s becomes 0.25 ms and then 250.00 us. The second condition stops at the last unit,
	// so zero is shown as 0.00 ns.
	for ( ; flSeconds < 1.0 && iUnit + 1 < std::size( k_rgpchUnits ); iUnit++ )
		flSeconds *= 1000.0;
	char rgchText[32];
	snprintf( rgchText, sizeof( rgchText ), "%.2f %s", flSeconds, k_rgpchUnits[iUnit] );
	return rgchText;
}

class CComparingReporter : public benchmark::BenchmarkReporter
{
public:
	bool ReportContext( const Context & ) override { return true; }
	void ReportRuns( const std::vector< Run > &vecRuns ) override;
	void Finalize() override;

	bool BFailed() const { return m_bFailed; }

private:
	struct Best_t
	{
		double m_flProcessor = 1e30;
		double m_flWall = 1e30;

		// With the manual clock, the library reports the times set by the benchmark in place of
		// the wall time, so m_flWall serves both.
		double On( EBenchClock eClock ) const { return eClock == k_EBenchClockProcessor ? m_flProcessor : m_flWall; }
	};

	std::map< std::string, Best_t > m_mapBest;
	bool m_bFailed = false;
};

void CComparingReporter::ReportRuns( const std::vector< Run > &vecRuns )
{
	for ( const Run &run : vecRuns )
	{
		// The name as it was registered, without the suffixes for repetitions and minimum time
		// that the library adds to the full name.
		const std::string &strName = run.run_name.function_name;
		if ( run.error_occurred )
		{
			printf( "%s failed: %s\n", strName.c_str(), run.error_message.c_str() );
			m_bFailed = true;
		}
		else if ( run.run_type == Run::RT_Iteration )
		{
			Best_t &best = m_mapBest[strName];
			// The accumulated times cover all iterations of one repetition. The smallest quotient
			// counts, since disturbances from outside mostly add time.
			best.m_flProcessor = std::min( best.m_flProcessor, run.cpu_accumulated_time / run.iterations );
			best.m_flWall = std::min( best.m_flWall, run.real_accumulated_time / run.iterations );
		}
	}
}

void CComparingReporter::Finalize()
{
	printf( "%zu-bit build%s\n\n", 8 * sizeof( void * ), BEmulated() ? ", emulated: these figures measure qemu" : "" );
	printf( "| path | time | yardstick | time | ratio | aim |\n|---|---|---|---|---|---|\n" );
	for ( const Row_t &row : Rows() )
	{
		// Taking the entries out leaves only the benchmarks without a row for the loop at the end.
		// If a filter or a failure has left one side of a pair without a time, the other side is
		// dropped with it.
		auto path = m_mapBest.extract( row.m_strPath );
		auto yardstick = m_mapBest.extract( row.YardstickBenchmark() );
		if ( !path || !yardstick )
			continue;
		double flPath = path.mapped().On( row.m_eClock );
		double flYardstick = yardstick.mapped().On( row.m_eClock );
		double flRatio = flPath / flYardstick;
		printf( "| %s | %s | %s | %s | %.2f |", row.m_strPath.c_str(), TimeText( flPath ).c_str(), row.m_strYardstick.c_str(),
			TimeText( flYardstick ).c_str(), flRatio );
		if ( row.m_flAim != k_flNoAim )
			printf( " %.2f %s", row.m_flAim, flRatio <= row.m_flAim ? "met" : "MISSED" );
		printf( " |\n" );
	}

	// What was registered with the plain BENCHMARK has no yardstick.
	for ( const auto &[strName, best] : m_mapBest )
		printf( "| %s | %s | | | | |\n", strName.c_str(), TimeText( best.m_flWall ).c_str() );
}
}  // namespace

CComparison::CComparison( BenchRepetitions_t repetitions, const char *pchPath, Func_t pfnPath, const char *pchYardstick,
	Func_t pfnYardstick, double flAim, EBenchClock eClock )
{
	// The reference holds only until the next row is added, which Register does not do.
	const Row_t &row = Rows().emplace_back( Row_t{ pchPath, pchYardstick, flAim, eClock } );
	Register( row.m_strPath, pfnPath, repetitions, eClock );
	Register( row.YardstickBenchmark(), pfnYardstick, repetitions, eClock );
}

int main( int argc, char **argv )
{
	if ( CHostProcess::BRunIfChild( argc, argv ) )
		return 0;

	// Repetitions in mixed order, so that a slow spell of the machine does not fall on one side of a ratio.
	char rgchInterleave[] = "--benchmark_enable_random_interleaving=true";
	std::vector< char * > vecArguments( argv, argv + argc );
	// Right behind the program's name and before the user's options, so that the same option given
	// by the user is read later and wins.
	vecArguments.insert( vecArguments.begin() + 1, rgchInterleave );
	int cArguments = vecArguments.size();
	benchmark::Initialize( &cArguments, vecArguments.data() );
	if ( benchmark::ReportUnrecognizedArguments( cArguments, vecArguments.data() ) )
		return 2;

	CComparingReporter reporter;
	size_t cRun = benchmark::RunSpecifiedBenchmarks( &reporter );
	// A filter that matches nothing counts as a failure. A missed aim does not; it only shows in
	// the table.
	return cRun == 0 || reporter.BFailed() ? 1 : 0;
}
