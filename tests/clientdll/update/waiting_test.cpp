// Games that somebody has asked for, and that have to wait: for their turn, for the player, or for the service. In every second
// run of a story, the player closes the client meanwhile and starts it again.

#include "tests/clientdll/update/updateworld.h"

#include "tests/clientdll/engine/enginefixture.h"

#include <algorithm>
#include <optional>

class WaitingInstall : public CUpdateWorld, public testing::WithParamInterface< bool >
{
protected:
	WaitingInstall()
	{
		WriteTree( HomePath( "build" ), k_tree );
		for ( AppId_t nAppID = 10; nAppID <= 50; nAppID += 10 )
			Service( "publish " + std::to_string( nAppID ) + ' ' + HomePath( "build" ) +
				" chunk-size=" + std::to_string( k_cubChunk ) );
		Publish( k_betaTree, "branch=beta" );
		Service( "http /depot/*/manifest/* hold=1" );
		m_client.emplace();
		Apps().SetDownloadingEnabled( true );
	}

	IClientAppManager &Apps() const { return m_client->Apps(); }

	// Returns once the game's job has requested the depot's manifest and its key.
	void ClickInstall( AppId_t nAppID )
	{
		m_vecGames.push_back( nAppID );
		EXPECT_EQ( Apps().InstallApp( nAppID, NULL, 0, false ), k_EAppUpdateErrorNoError );
		WaitForMessages( "ClientGetDepotDecryptionKey", m_vecGames.size() );
	}

	void PerhapsRestart()
	{
		if ( !GetParam() )
			return;
		m_client.reset();
		m_client.emplace();
	}

	// Game 10 comes first: as the latest click, and after a restart as the lowest id.
	void QueueTwoGames()
	{
		Apps().SetDownloadingEnabled( false );
		m_vecGames = { 20, 10 };
		for ( AppId_t nAppID : m_vecGames )
			EXPECT_EQ( Apps().InstallApp( nAppID, NULL, 0, false ), k_EAppUpdateErrorNoError );
		PerhapsRestart();
		Apps().SetDownloadingEnabled( true );
	}

	// Returns once the job of each game has ended with this error.
	void QueueFiveGamesThatMustWait( EAppUpdateError eError )
	{
		m_vecGames = { 10, 20, 30, 40, 50 };
		for ( AppId_t nAppID : m_vecGames )
			EXPECT_EQ( Apps().InstallApp( nAppID, NULL, 0, false ), k_EAppUpdateErrorNoError );

		size_t cFailed = 0;
		const auto BAllHaveFailed = [&] {
			for ( const AppEventStateChange_t &change : m_client->TakeAll< AppEventStateChange_t >() )
				cFailed += change.m_eAppError == eError;
			return cFailed >= m_vecGames.size();
		};
		AdvanceUntil( BAllHaveFailed, 600, 5 );
	}

	void ExpectAllToBeInstalled( const Tree_t &tree )
	{
		Service( "http-clear" );
		Apps().SetDownloadingEnabled( true );
		const auto BIsInstalled = [&]( AppId_t nAppID ) {
			return Apps().GetAppInstallState( nAppID ) == k_EAppStateFullyInstalled;
		};
		AdvanceUntil( [&] { return std::ranges::all_of( m_vecGames, BIsInstalled ); }, 300 );
		for ( AppId_t nAppID : m_vecGames )
			EXPECT_TRUE( HasTree( BasePath( "tavokapps/common/app" + std::to_string( nAppID ) ), tree ) ) << nAppID;

		// A wait is no failure that the service hears of. A download may have had to let another game go first.
		Settle();
		for ( int iReport = stoi( Service( "count ClientDPUpdateAppJobReport" ) ) - 1; iReport >= 0; iReport-- )
			EXPECT_THAT( Service( "field ClientDPUpdateAppJobReport " + std::to_string( iReport ) + " 4" ),
				testing::AnyOf( "0", std::to_string( k_EAppUpdateErrorSuspended ) ) );
	}

	std::vector< AppId_t > TakeInstallOrder()
	{
		std::vector< AppId_t > vecOrder;
		for ( const AppEventStateChange_t &change : m_client->TakeAll< AppEventStateChange_t >() )
		{
			if ( change.m_eNewState == k_EAppStateFullyInstalled )
				vecOrder.push_back( change.m_nAppID );
		}
		return vecOrder;
	}

	const Tree_t k_tree = TreeOfChunks( 2 ), k_betaTree = TreeOfChunks( 3 );
	std::vector< AppId_t > m_vecGames;
	std::optional< CAppClient > m_client;
};

INSTANTIATE_TEST_SUITE_P(
	Client, WaitingInstall, testing::Bool(), []( auto info ) { return info.param ? "Restarted" : "GoesOn"; } );

TEST_P( WaitingInstall, FourGamesAreAskedForWithinSeconds )
{
	for ( AppId_t nAppID : { 10, 20, 30, 40 } )
		ClickInstall( nAppID );
	PerhapsRestart();
	ExpectAllToBeInstalled( k_tree );

	// The latest click comes first. A new client begins with the lowest id.
	EXPECT_EQ( TakeInstallOrder(),
		GetParam() ? std::vector< AppId_t >( { 10, 20, 30, 40 } ) : std::vector< AppId_t >( { 40, 30, 20, 10 } ) );
}

TEST_P( WaitingInstall, ThePlayerPausesItWhileItsManifestIsFetched )
{
	m_client->ChooseBranch( "beta" );
	Apps().SetDownloadingEnabled( true );
	ClickInstall( 10 );
	Settle();  // the key has come
	Apps().ChangeAppPriority( 10, k_EAppDownloadPriorityPaused );
	EXPECT_EQ( m_client->WaitForJob(), k_EAppUpdateErrorPaused );
	PerhapsRestart();

	Apps().SetDownloadingEnabled( true );
	Advance( 60 );
	Settle();
	EXPECT_EQ( Apps().GetAppInstallState( 10 ), k_EAppStateUpdateRequired | k_EAppStateUpdatePaused );
	EXPECT_FALSE( Apps().BIsAppUpToDate( 10 ) );
	EXPECT_TRUE( Apps().ChangeAppPriority( 10, k_EAppDownloadPriorityFirst ) );

	// The console does the same.
	m_client->WaitForState( k_EAppStateUpdateRunning );
	RunConsoleLine( "app_update_cancel 2" );
	EXPECT_EQ( m_client->WaitForJob(), k_EAppUpdateErrorPaused );
	Settle();
	EXPECT_EQ( Apps().GetAppInstallState( 10 ), k_EAppStateUpdateRequired | k_EAppStateUpdatePaused );
	EXPECT_TRUE( Apps().ChangeAppPriority( 10, k_EAppDownloadPriorityFirst ) );
	ExpectAllToBeInstalled( k_betaTree );
}

TEST_P( WaitingInstall, ThePlayerGivesItUp )
{
	ClickInstall( 10 );
	Apps().SetDownloadingEnabled( false );
	EXPECT_EQ( m_client->WaitForJob(), k_EAppUpdateErrorSuspended );
	PerhapsRestart();
	m_client->Uninstall( true );
	EXPECT_TRUE( HasTree( BasePath( "tavokapps" ), {} ) );

	// On a dead line the job needs a while to stop, and the player may close the client before that. The next start must not
	// install the game.
	Service( "once ClientGetDepotDecryptionKey hold; usual" );
	Apps().SetDownloadingEnabled( true );
	ClickInstall( 20 );
	EXPECT_EQ( Apps().UninstallApp( 20, true ), k_EAppUpdateErrorNoError );
	PerhapsRestart();
	Service( "release ClientGetDepotDecryptionKey" );
	Service( "http-clear" );
	Apps().SetDownloadingEnabled( true );
	const int nExpected = GetParam() ? k_EAppStateUpdateRequired | k_EAppStateUpdatePaused : k_EAppStateUninstalled;
	WaitUntil( [&] { return Apps().GetAppInstallState( 20 ) == nExpected; }, "the end of the removal" );
}

TEST_P( WaitingInstall, ThePlayerEndsAPauseBeforeItsJobHasStopped )
{
	Service( "once ClientGetDepotDecryptionKey hold; usual" );
	ClickInstall( 10 );
	Apps().ChangeAppPriority( 10, k_EAppDownloadPriorityPaused );
	Apps().ChangeAppPriority( 10, k_EAppDownloadPriorityFirst );
	PerhapsRestart();
	Service( "release ClientGetDepotDecryptionKey" );
	ExpectAllToBeInstalled( k_tree );
}

TEST_P( WaitingInstall, TheLineBreaksWhileADepotsKeyIsRequested )
{
	CSpewCapture spew;  // the key does not come
	Service( "once ClientGetDepotDecryptionKey drop" );
	ClickInstall( 10 );
	PerhapsRestart();
	ExpectAllToBeInstalled( k_tree );
}

TEST_P( WaitingInstall, TheLineIsAwayForTenSecondsWhileFiveGamesAreQueued )
{
	for ( AppId_t nAppID : { 10, 20, 30, 40, 50 } )
		ClickInstall( nAppID );
	Settle();
	Service( "set tcp=refuse udp=refuse" );
	Service( "reset" );
	m_client->WaitFor< TavokServersDisconnected_t >();

	// The fifth game's manifest comes from a content server. All others have to wait.
	Service( "http-clear" );
	WaitUntil( [&] { return Apps().GetAppInstallState( 50 ) == k_EAppStateFullyInstalled; }, "the fifth game" );
	Advance( 10 );
	Service( "set tcp=open udp=open" );
	PerhapsRestart();
	ExpectAllToBeInstalled( k_tree );
}

TEST_P( WaitingInstall, NoContentServerIsReachedWhileFiveGamesAreQueued )
{
	Service( "http /* close=0" );
	QueueFiveGamesThatMustWait( k_EAppUpdateErrorNoContentServers );
	PerhapsRestart();
	ExpectAllToBeInstalled( k_tree );
}

// As on a release day, when every client asks for the new info.
TEST_P( WaitingInstall, TheServiceIsTooBusyForAppInfoWhileFiveGamesAreQueued )
{
	Service( "forget" );
	Service( "on PICSProductInfoRequest silence" );
	for ( AppId_t nAppID : { 10, 20, 30, 40, 50 } )
		Service( "app " + std::to_string( nAppID ) + " common/releasestate=released" );
	Service( "announce" );
	WaitForMessages( "PICSProductInfoRequest" );
	QueueFiveGamesThatMustWait( k_EAppUpdateErrorMissingConfiguration );

	Service( "on PICSProductInfoRequest" );
	PerhapsRestart();
	Apps().SetDownloadingEnabled( true );
	AdvanceUntil( [&] { return Apps().GetDownloadingAppID() != 0; }, 300, 5 );
	ExpectAllToBeInstalled( k_tree );
}

// As with a game whose build is announced before all content servers have it.
TEST_P( WaitingInstall, AGameThatNoContentServerHasLetsTheOthersGoOn )
{
	Service( "http-clear" );
	Service( "http /depot/11/manifest/* hold=1" );
	Service( "http /depot/21/chunk/* hold=1" );
	QueueTwoGames();
	WaitUntil( [&] { return Apps().GetDownloadingAppID() == 10; }, "the latest click's job" );
	AdvanceUntil( [&] { return Apps().GetDownloadingAppID() == 20; }, 300, 5 );
	for ( int cSeconds = 0; cSeconds < 60; cSeconds += 5 )
	{
		Advance( 5 );
		Settle();
		EXPECT_EQ( Apps().GetDownloadingAppID(), 20u ) << cSeconds;
	}
	ExpectAllToBeInstalled( k_tree );
}

TEST_P( WaitingInstall, ARunningDownloadKeepsItsPlaceWhenAllContentServersFallSilent )
{
	Service( "http-clear" );
	HoldChunksAfter( 1 );
	QueueTwoGames();
	m_client->WaitForStagedBytes( k_cubChunk );
	AdvanceUntil( [&] { return Apps().GetDownloadingAppID() == 20; }, 300, 5 );
	Advance( 30 );
	WaitUntil( [&] { return Apps().GetDownloadingAppID() == 10; }, "the next attempt" );

	Settle();
	Service( "forget" );  // the service has heard of the interruption
	ExpectAllToBeInstalled( k_tree );
	EXPECT_EQ( TakeInstallOrder(), std::vector< AppId_t >( { 10, 20 } ) );
}

TEST_P( WaitingInstall, AfterALongBreakOfTheLineTheLatestClickStillComesFirst )
{
	Service( "http-clear" );
	Service( "http /depot/*/chunk/* hold=1" );
	QueueTwoGames();
	WaitUntil( [&] { return Apps().GetAppInstallState( 10 ) & k_EAppStateDownloading; }, "the latest click's download" );
	Service( "set tcp=refuse udp=refuse" );
	Service( "reset" );
	m_client->WaitFor< TavokServersDisconnected_t >();
	AdvanceUntil( [&] { return Apps().GetDownloadingAppID() != 10; }, 300, 5 );

	Service( "set tcp=open udp=open" );
	AdvanceUntil( [&] { return m_client->User().BLoggedOn(); }, 1200, 5 );
	Advance( 30 );  // no game waits for its next attempt any more
	Settle();
	ExpectAllToBeInstalled( k_tree );
	EXPECT_EQ( TakeInstallOrder(), std::vector< AppId_t >( { 10, 20 } ) );
}
