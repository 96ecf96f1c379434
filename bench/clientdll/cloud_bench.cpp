#include "bench/compare.h"
#include "core0/threadtools.h"
#include "interfaces/iclientremotestorage.h"
#include "public/callbacks/billing.h"
#include "tests/fixture/world.h"

#include <chrono>
#include <filesystem>
#include <time.h>

namespace
{
using Clock_t = std::chrono::steady_clock;
constexpr int k_cFilesPerIteration = 10'000;

double ProcessorSeconds( clockid_t clock )
{
	timespec now;
	clock_gettime( clock, &now );
	return now.tv_sec + now.tv_nsec * 1e-9;
}

// The processor time of all threads but this one, which only polls.
double EngineSeconds()
{
	return ProcessorSeconds( CLOCK_PROCESS_CPUTIME_ID ) - ProcessorSeconds( CLOCK_THREAD_CPUTIME_ID );
}

// A game whose files are all in the cloud and on the disk. Its app id is the number of its files.
class CSyncedGame
{
public:
	explicit CSyncedGame( int cFiles ) : m_nAppID( cFiles )
	{
		const std::string strApp = std::to_string( cFiles );
		m_world.Service( "account saver" );
		m_world.Service( "app " + strApp + " ufs={ quota=1000000 maxnumfiles=" + strApp + " }" );
		m_world.Service( "package " + strApp + " apps={ " + strApp + " }" );
		m_world.Service( "licence saver " + strApp );
		if ( m_world.Service( "cloud-file saver " + strApp + " file0.sav state" ) == "absent" )
			m_world.Service( "cloud-fill saver " + strApp + " " + strApp );

		// The files are written here, because downloading them one by one would take most of the run.
		const std::string strFolder =
			BasePath( "userdata/" + std::to_string( uint32( std::stoull( m_world.Service( "get saver id" ) ) ) ) + "/" + strApp );
		for ( int i = 0; i < cFiles && !std::filesystem::exists( strFolder + "/remotecache.vdf" ); i++ )
		{
			const std::string strName = "file" + std::to_string( i ) + ".sav";
			WriteWholeFile( strFolder + "/remote/" + strName,
				m_world.GetService().AskBytes( "cloud-file saver " + strApp + " " + strName + " bytes" ) );
		}
		LogOn();
		Synchronize();
	}

	// The next synchronization asks for the cloud's list again.
	void Reconnect()
	{
		m_client.LogOff();
		LogOn();
	}

	// Returns the longest time that a call had to wait for the main loop meanwhile, in seconds.
	double Synchronize()
	{
		Clock_t::duration longest = {};
		Storage().SynchronizeApp( m_nAppID, true, true );
		for ( bool bRunning = true; bRunning; )
		{
			ThreadSleep( 2 );
			const Clock_t::time_point start = Clock_t::now();
			bRunning = Storage().IsAppSyncInProgress( m_nAppID );
			longest = std::max( longest, Clock_t::now() - start );
		}
		if ( Storage().GetRemoteStorageSyncState( m_nAppID ) != k_ERemoteStorageSyncStateSynchronized ||
			Storage().GetFileCount( m_nAppID, false ) != int( m_nAppID ) )
			throw std::runtime_error( "the files are not in sync" );
		return std::chrono::duration< double >( longest ).count();
	}

private:
	IClientRemoteStorage &Storage() const { return m_client.Get( &IClientEngine::GetIClientRemoteStorage ); }

	void LogOn()
	{
		m_client.TakeCallbackIDs();
		m_client.LogOn( "saver" );
		m_client.WaitFor< LicensesUpdated_t >();
		WaitUntil( [&] { return !Storage().IsAppSyncInProgress( 0 ); } );
	}

	const AppId_t m_nAppID;
	CWorld &m_world = CWorld::Shared();
	CClient m_client = CClient::Local();
};

// The engine's processor time, scaled to 10,000 files. Elapsed time would mostly be the stand-in's and the job's delay.
template < int cFiles >
void SyncWithNothingToDo( benchmark::State &state )
{
	CSyncedGame game( cFiles );
	for ( auto _ : state )
	{
		game.Reconnect();
		const double flBefore = EngineSeconds();
		game.Synchronize();
		state.SetIterationTime( ( EngineSeconds() - flBefore ) * k_cFilesPerIteration / cFiles );
	}
}

void LongestFrameOfSync( benchmark::State &state )
{
	CSyncedGame game( k_cFilesPerIteration );
	for ( auto _ : state )
	{
		game.Reconnect();
		state.SetIterationTime( game.Synchronize() );
	}
}

void FrameLimit( benchmark::State &state )
{
	for ( auto _ : state )
		state.SetIterationTime( 0.050 );
}

constexpr BenchRepetitions_t k_repetitionsOfOneSync = { 3, 0.001 };
}  // namespace

static CComparison s_comparisonPerFile( k_repetitionsOfOneSync, "cloud sync, nothing to do, 10,000 files",
	SyncWithNothingToDo< 10'000 >, "10 times 1,000", SyncWithNothingToDo< 1'000 >, 2.0, k_EBenchClockManual );
static CComparison s_comparisonFrame( k_repetitionsOfOneSync, "cloud sync, longest frame, 10,000 files", LongestFrameOfSync,
	"50 ms", FrameLimit, 1.0, k_EBenchClockManual );
