// Clients that come and die, the shutdown, further lives of the engine, and exit without a shutdown.

#include "common/jobs/workitem.h"
#include "common/log/logger.h"
#include "common/settings/registry.h"
#include "interfaces/iclientconfigstore.h"
#include "public/callbacks/utils.h"
#include "tests/clientdll/engine/enginefixture.h"

#include <algorithm>
#include <fcntl.h>
#include <thread>

using namespace std::chrono_literals;
using Lifecycle = CEngineTest;

namespace
{
int CountEntries( const char *pchFolder )
{
	return std::distance( std::filesystem::directory_iterator( pchFolder ), {} );
}

// Keeps a thread of the job manager's pool busy until the engine has begun to shut down.
class CWorkItemUntilShutdown final : public CWorkItem
{
public:
	bool ThreadProcess( CWorkThread * ) override
	{
		m_bStarted = true;
		m_bFinished = BWaitUntil( [] { return g_pTavokEngine->BIsNotRunning(); } );
		return true;
	}

	bool DispatchCompletedWorkItem( CJobMgr * ) override { return true; }
	const char *GetThreadProcessName() const override { return "CWorkItemUntilShutdown"; }
	const char *GetDispatchCompletedName() const override { return "CWorkItemUntilShutdown"; }

	std::atomic< bool > m_bStarted = false;
	std::atomic< bool > m_bFinished = false;
};
}  // namespace

TEST_F( Lifecycle, EveryProcessGetsItsCallbacksInRunsOfTen )
{
	CClient ui = CClient::Global();
	CRawClient raw;
	raw.Ask( "user global" );
	CHostProcess game( [] {
		CClient client = CClient::Attach( 480 );
		TellParent( "attached" );
		for ( CellID_t unCellID = 1; unCellID <= 25; unCellID++ )
			EXPECT_EQ( client.WaitFor< CellIDChanged_t >().m_unCellID, unCellID );
	} );
	EXPECT_EQ( game.Hear(), "attached" );

	for ( CellID_t unCellID : { 1, 1 } )
		ui.User().SetCellID( unCellID );
	for ( CellID_t unCellID = 2; unCellID <= 25; unCellID++ )
		ui.User().SetCellID( unCellID );

	EXPECT_THAT(
		raw.Ask( "fetch" ), testing::AllOf( testing::StartsWith( "1:1603:01000000 " ), testing::EndsWith( ":0a000000" ) ) );
	EXPECT_THAT(
		raw.Ask( "fetch" ), testing::AllOf( testing::StartsWith( "1:1603:0b000000 " ), testing::EndsWith( ":14000000" ) ) );
	EXPECT_THAT(
		raw.Ask( "fetch" ), testing::AllOf( testing::StartsWith( "1:1603:15000000 " ), testing::EndsWith( ":19000000" ) ) );
	EXPECT_EQ( raw.Ask( "pending" ), "0" );
	EXPECT_EQ( ui.TakeAll< CellIDChanged_t >().size(), 25u );
	game.Join();
}

TEST_F( Lifecycle, AClientThatDiesOrHangsUpLosesItsUsersAndTheEngineSleepsAgain )
{
	CClient ui = CClient::Global();

	// The engine sees this connection stay open, as it would if a child of the dead client had inherited it.
	CHostProcess doomed( [] { HearParent(); } );
	CRawClient inherited;
	inherited.Ask( "hello pid=" + std::to_string( doomed.GetProcessId() ) );
	inherited.Ask( "user local 1" );
	Advance( 2.1 );
	EXPECT_EQ( CountUsers(), 2 );
	doomed.Kill();
	Advance( 2.1 );
	EXPECT_EQ( CountUsers(), 1 );

	CRawClient rude;
	rude.Ask( "user local 1" );
	rude.Ask( "close" );
	WaitUntil( [] { return CountUsers() == 1; } );

	// A thread that spins on a closed connection would use all of this time.
	auto GetEngineCPUTime = [] {
		timespec time;
		OnEngine( [&] { clock_gettime( CLOCK_THREAD_CPUTIME_ID, &time ); } );
		return std::chrono::seconds( time.tv_sec ) + std::chrono::nanoseconds( time.tv_nsec );
	};
	const auto timeBefore = GetEngineCPUTime();
	std::this_thread::sleep_for( 1s );
	EXPECT_LT( GetEngineCPUTime() - timeBefore, 200ms );
}

TEST_F( Lifecycle, TheEngineRunsWhileAnyPipeOfItsProcessIsOpen )
{
	CClient game = CClient::Local();
	CClient server = CClient::Local( k_EAccountTypeAnonGameServer );
	server.Release();
	EXPECT_FALSE( CClient::Engine().BShutdownIfAllPipesClosed() );
	EXPECT_EQ( game.User().GetTavokID().GetEUniverse(), k_EUniverseBeta );

	IClientEngine &engine = CClient::Engine();
	game.Release();
	EXPECT_EQ( g_pTavokEngine, nullptr );
	EXPECT_TRUE( engine.BShutdownIfAllPipesClosed() );
}

TEST_F( Lifecycle, TwentyBusyLivesEndCleanly )
{
	Service( "account alice" );
	std::optional< CRawClient > otherProcess;
	int cThreadsAfterFirst = 0, cDescriptorsAfterFirst = 0;

	for ( int iLife = 1; iLife <= 20; iLife++ )
	{
		SCOPED_TRACE( iLife );
		CClient ui = CClient::Global();
		IClientConfigStore &store = ui.Get( &IClientEngine::GetIClientConfigStore );
		ui.LogOn( "alice" );
		EXPECT_EQ( store.GetInt( k_EConfigStoreUserLocal, "life", 0 ), iLife - 1 );
		store.SetInt( k_EConfigStoreUserLocal, "life", iLife );

		// Because another process holds the user, it is the shutdown that ends the user, not the release.
		if ( otherProcess )
			otherProcess->Ask( "connect" );
		else
			otherProcess.emplace();
		EXPECT_EQ( otherProcess->Ask( "user global" ), "1" );

		auto pItem = AdoptRef( new CWorkItemUntilShutdown );
		OnEngine( [&] { GTavokEngine().GetJobMgr().QueueWorkItem( pItem ); } );
		WaitUntil( [&] { return pItem->m_bStarted.load(); } );
		{
			CSpewCapture spew;
			CLogger::Log( k_ELogGroupClient, k_ESpewMessage, 1, 1, "alive\n" );
			EXPECT_THAT( spew.Take(), HasSubstr( "alive\n" ) );
		}

		ui.Release();
		EXPECT_TRUE( pItem->m_bFinished );
		WaitForMessages( "ClientLogOff", iLife );
		WaitUntil( [&] { return otherProcess->Ask( "read" ) == "closed"; } );

		if ( iLife == 1 )
		{
			cThreadsAfterFirst = CountEntries( "/proc/self/task" );
			cDescriptorsAfterFirst = CountEntries( "/proc/self/fd" );
		}
	}

	// The kernel lists a joined thread for a moment longer.
	EXPECT_TRUE( BWaitUntil( [&] { return CountEntries( "/proc/self/task" ) <= cThreadsAfterFirst; } ) );
	EXPECT_EQ( CountEntries( "/proc/self/fd" ), cDescriptorsAfterFirst );
}

TEST_F( Lifecycle, HoweverAHostEndsItsUserLogsOffAndNothingIsLost )
{
	Service( "account alice" );
	int cLives = 0;
	for ( const char *pchEnd : { "shutdown", "exit", "late", "fork", "shutdown" } )
	{
		SCOPED_TRACE( pchEnd );
		CEngineHost host;
		HTavokPipe hPipe = CClient::Engine().CreateTavokPipe();
		HTavokUser hUser = CClient::Engine().ConnectToGlobalUser( hPipe );
		{
			CClient ui = CClient::Attach();
			ui.LogOn( "alice" );
		}

		// Both stores are written half a second after a change, and the host ends before that.
		IClientConfigStore *pStore = CClient::Engine().GetIClientConfigStore( hUser, hPipe, "" );
		for ( EConfigStore eStore : { k_EConfigStoreInstall, k_EConfigStoreUserLocal } )
		{
			EXPECT_EQ( pStore->GetInt( eStore, "lives", 0 ), cLives );
			pStore->SetInt( eStore, "lives", cLives + 1 );
		}
		CClient::Engine().ReleaseUser( hPipe, hUser );
		CClient::Engine().BReleaseTavokPipe( hPipe );

		host.WriteLine( pchEnd );
		EXPECT_EQ( host.Wait(), 0 );
		WaitForMessages( "ClientLogOff", ++cLives );
	}
}

TEST_F( Lifecycle, EachEngineOpensTheStandardDescriptorsThatItsHostLacks )
{
	RunHostProcess( [] {
		const std::vector< int > rgvecClosed[] = { { STDIN_FILENO }, { STDOUT_FILENO }, { 0, 1, 2 } };
		for ( const std::vector< int > &vecClosed : rgvecClosed )
		{
			for ( int fd : vecClosed )
				close( fd );

			const CClient ui = CClient::Global();
			for ( int fd : vecClosed )
			{
				EXPECT_EQ( std::filesystem::read_symlink( "/proc/self/fd/" + std::to_string( fd ) ), "/dev/null" );
				EXPECT_EQ( fcntl( fd, F_GETFD ), 0 );  // so the games that it starts have them too
			}
		}
	} );
}

TEST_F( Lifecycle, ExitWithoutAShutdownSavesTheRegistry )
{
	RunHostProcess( [] {
		static HTavokPipe s_hPipe;
		CClient::Engine().CreateLocalUser( &s_hPipe, k_EAccountTypeIndividual );

		// The first change may be saved at once. The second has to wait for the next second, which never comes.
		Plat_MoveClocks( 0, 0 );
		for ( uint32 unValue : { 1, 2 } )
		{
			BSetRegistryValueUint( k_ERegKeyRootCurrentUser, "Software\\Test", "Value", unValue );
			OnEngine( RegistryRunFrame );
		}
	} );

	uint32 unValue = 0;
	BGetRegistryValueUint( k_ERegKeyRootCurrentUser, "Software\\Test", "Value", &unValue );
	EXPECT_EQ( unValue, 2u );
}
