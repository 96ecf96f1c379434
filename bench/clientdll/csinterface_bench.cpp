#include "bench/compare.h"
#include "common/jobs/scheduledfunction.h"
#include "tests/clientdll/download/downloadclient.h"

#include <filesystem>

namespace
{
constexpr int k_cConnections = 16;
constexpr int k_cChunksPerIteration = 100'000;

struct ClaimTimes_t
{
	double m_flSecondsTotal = 0;
	double m_flSecondsLongestPass = 0;
};

class CIdleClient final : public IDepotDownloadCallbackHandler
{
	void OnDepotChunkDataReceived( EResult, CChunkResponseData *, const char * ) override {}
	void OnDepotManifestReceived( EResult, CManifestResponseData *, const char * ) override {}
	uint32 GetFreeChunkBufferSize() override { return 1; }
};

// Plays the main loop until all chunks are delivered, and times the passes of the jobs. One connection answers nothing
// while the others have work, so that they sweep over its chunks again and again.
void ClaimAll( const std::vector< CScriptedTransport * > &vecTransports, ClaimTimes_t &times )
{
	// An exhausted budget makes the job manager run one job in each call.
	CCycleTimer noBudget;
	noBudget.MarkStart();
	noBudget.SetBudgetMicroSeconds( 0 );

	CJobMgr &jobMgr = GTavokEngine().GetJobMgr();
	while ( Downloads().BHasRequests() )
	{
		while ( jobMgr.BHasReadyJobs() )
		{
			CCycleTimer timer;
			timer.MarkStart();
			jobMgr.BFrameFuncRunUntilCompleted( noBudget );
			timer.MarkEnd();
			times.m_flSecondsTotal += timer.GetElapsedCycles() * 1e-9;
			times.m_flSecondsLongestPass = std::max( times.m_flSecondsLongestPass, timer.GetElapsedCycles() * 1e-9 );
		}

		CSTime::UpdateServerTime( 1 );
		const bool bOthersBusy = std::any_of( vecTransports.begin() + 1, vecTransports.end(),
			[]( CScriptedTransport *pTransport ) { return !pTransport->m_vecInFlight.empty(); } );
		for ( size_t iTransport = bOthersBusy ? 1 : 0; iTransport < vecTransports.size(); iTransport++ )
			vecTransports[iTransport]->Answer();
		while ( GScheduledFunctionMgr().BFrameFuncRun( noBudget ) )
			continue;
	}
}

template < int cChunks, double ClaimTimes_t::*pflResult >
void ClaimChunks( benchmark::State &state )
{
	CWorld::Shared();
	std::filesystem::remove_all( BasePath( "config" ) );  // or a job waits for the servers that other benchmarks have met
	CClient ui = CClient::Local();
	CIdleClient client;
	CUtlVector< ChunkRequest_t > vecChunks;
	for ( const CSHA &sha : MakeDigests( cChunks ) )
		vecChunks.AddToTail( { sha, 1000 } );

	std::vector< CScriptedTransport * > vecTransports;
	OnEngine( [&] {
		for ( int unSourceID = 1; unSourceID <= k_cConnections; unSourceID++ )
			vecTransports.push_back( CScriptedTransport::Connect( unSourceID ) );
	} );

	for ( auto _ : state )
	{
		ClaimTimes_t times;
		OnEngine( [&] {
			for ( int cDone = 0; cDone < k_cChunksPerIteration; cDone += cChunks )
			{
				StartUserJob( [&] { Assert( Downloads().BRequestChunks( 11, vecChunks, &client ) ); } );
				ClaimAll( vecTransports, times );
				Downloads().RemoveCallbackHandler( &client );
			}
		} );
		if ( times.*pflResult == 0 )
			state.SkipWithError( "nothing was requested" );
		state.SetIterationTime( times.*pflResult );
	}
}

void FrameFunctionBudget( benchmark::State &state )
{
	for ( auto _ : state )
		state.SetIterationTime( k_cMicroSecFrameFunctionBudget * 1e-6 );
}
}  // namespace

// An iteration takes far longer than the time that it reports, so each repetition is a single one.
static CComparison s_longestPass( { 5, 1e-6 }, "claim test, 100,000 chunks and 16 jobs, longest pass",
	ClaimChunks< 100'000, &ClaimTimes_t::m_flSecondsLongestPass >, "a frame function's budget", FrameFunctionBudget, 1.0,
	k_EBenchClockManual );
BENCH_AGAINST( "claim test, 100,000 chunks and 16 jobs, all passes", ClaimChunks< 100'000, &ClaimTimes_t::m_flSecondsTotal >,
	"10 times 10,000", ClaimChunks< 10'000, &ClaimTimes_t::m_flSecondsTotal >, 2.0, k_EBenchClockManual );
