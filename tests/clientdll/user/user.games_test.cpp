#include "common/ipc/tavokservice.h"
#include "common/settings/deployment.h"
#include "core0/plattime.h"
#include "public/callbacks/utils.h"
#include "public/servertime.h"
#include "tests/clientdll/user/userworld.h"
#include "tests/support/machine.h"

#include <filesystem>
#include <signal.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace
{
constexpr CGameID k_mod( 480, k_EGameIDTypeMod, 0x80000001 );

class UserGames : public CUserWorld
{
protected:
	UserGames() { LogOn( "alice" ); }

	bool BLaunch( const std::string &strCommandLine, CGameID gameID = k_game )
	{
		return User().SpawnProcess(
			0, 0, "", strCommandLine.c_str(), 0, HomePath().c_str(), gameID, gameID.AppID(), NULL, false );
	}

	// Starts a game that runs until EndGame, and returns its process id.
	uint32 StartGame( const std::string &strArguments = "" )
	{
		EXPECT_TRUE( BLaunch( "exec sleep 600 #" + strArguments ) );
		return m_ui.WaitFor< GameRunningChanged_t >().m_unProcessID;
	}

	void EndGame( uint32 unProcessID )
	{
		kill( unProcessID, SIGKILL );
		EXPECT_TRUE( m_ui.WaitFor< GameRunningChanged_t >().m_bEnded );
	}

	// Gives Alice a license for these apps, and waits for their info.
	void GrantApps( const std::string &strAppIDs )
	{
		Service( "package 100 apps={ " + strAppIDs + " }" );
		Service( R"(send ClientLicenseList 1=1 2={ 1=0 } 2={ 1=100 2=u32:1700000000 8="DE" })" );
		m_ui.WaitFor< LicensesUpdated_t >();
	}

	// Runs a game to its end, and returns its environment with a line end before and after each variable.
	std::string EnvironmentOfGame()
	{
		EXPECT_TRUE( BLaunch( "env > environment 2> /dev/null" ) );
		while ( !m_ui.WaitFor< GameRunningChanged_t >().m_bEnded )
			continue;
		return '\n' + ReadWholeFile( HomePath( "environment" ) );
	}
};
}  // namespace

TEST_F( UserGames, ALaunchedGameIsReportedFromItsStartToItsEnd )
{
	Service( "send ClientAppMinutesPlayedData 1={ 1=480 2=100 3=10 }" );
	m_ui.WaitFor< AppMinutesPlayedChanged_t >();

	uint32 unProcessID = StartGame();
	EXPECT_EQ( User().GetRunningGameID( 0 ), k_game );
	EXPECT_EQ( User().GetRunningGameID( 1 ), CGameID() );
	WaitForMessages( "ClientGamesPlayedWithDataBlob" );
	EXPECT_EQ( Service( "fields ClientGamesPlayedWithDataBlob 0 1[0]" ), "1 2 3 4 5 6 7 9" );
	EXPECT_EQ( Service( "field ClientGamesPlayedWithDataBlob 0 1[0].7" ), "Unknown App 480" );
	EXPECT_EQ( Service( "field ClientGamesPlayedWithDataBlob 0 1[0].9" ), std::to_string( unProcessID ) );

	auto MinutesPlayed = [&] {
		std::pair< int32, int32 > minutes;
		EXPECT_TRUE( User().BGetAppMinutesPlayed( 480, &minutes.first, &minutes.second ) );
		return minutes;
	};
	Advance( 120 );
	EXPECT_EQ( MinutesPlayed(), std::pair( 102, 12 ) );

	EndGame( unProcessID );
	EXPECT_EQ( m_ui.WaitFor< AppMinutesPlayedChanged_t >().m_nAppID, 480u );
	EXPECT_FALSE( User().BIsAnyGameRunning() );
	WaitForMessages( "ClientGamesPlayedWithDataBlob", 2 );
	EXPECT_EQ( Service( "field ClientGamesPlayedWithDataBlob 1 1#" ), "0" );
	Advance( 120 );
	EXPECT_EQ( MinutesPlayed(), std::pair( 102, 12 ) );
}

// A frame that is under way still has an earlier time. So this waits for one that began on the stopped clocks.
static void StopClocks()
{
	uint64 ulTime;
	OnEngine( [&] { ulTime = CSTime::LServerTimeCur(); } );
	const uint64 ulBefore = ulTime;
	Plat_MoveClocks( 0, 10 );
	auto BClocksStand = [&] {
		OnEngine( [&] { ulTime = CSTime::LServerTimeCur(); } );
		return ulTime >= ulBefore + 10'000'000;
	};
	WaitUntil( BClocksStand, "a frame on the stopped clocks" );
}

TEST_F( UserGames, ABurstOfChangesBecomesOneReportAfterFiftyMilliseconds )
{
	StopClocks();
	User().AdvertiseGame( k_game, CTavokID(), 1, 27015 );
	User().AdvertiseGame( k_game, CTavokID(), 2, 27015 );
	OnUser( []( CUser &user ) { user.GetRunningGames().SetGameDataBlob( k_game, "blob", 4 ); } );
	Plat_MoveClocks( 0, 0.049 );
	User().AcknowledgeMessageByGID( "at 49 ms" );
	WaitForMessages( "ClientAckMessageByGID" );
	EXPECT_EQ( Service( "count ClientGamesPlayedWithDataBlob" ), "0" );

	Plat_MoveClocks( 0, 0.002 );
	WaitForMessages( "ClientGamesPlayedWithDataBlob" );
	EXPECT_EQ( Service( "field ClientGamesPlayedWithDataBlob 0 1[0].3" ), "2" );
	EXPECT_EQ( Service( "field ClientGamesPlayedWithDataBlob 0 1[0].8" ), "blob" );

	// The next logon tells the service again.
	Plat_MoveClocks( 1, 0 );
	m_ui.LogOff();
	m_ui.LogOn( "alice" );
	WaitForMessages( "ClientGamesPlayedWithDataBlob", 2 );
	EXPECT_EQ( Service( "field ClientGamesPlayedWithDataBlob 1 1#" ), "1" );
}

TEST_F( UserGames, TheEnvironmentTellsAGameItsAppAccountAndOverlay )
{
	setenv( "LD_LIBRARY_PATH", "/before", true );
	setenv( "TavokLauncherUI", "Vistrel", true );
	std::filesystem::create_directories( HomePath( "install/lib32" ) );
	std::filesystem::create_directory_symlink( HomePath( "install/lib32" ), HomePath( ".tavok/bin32" ) );

	std::string strEnvironment = EnvironmentOfGame();
	for ( std::string strVariable : std::initializer_list< std::string >{ "TavokAppId=480", "TavokGameId=480",
			  "TavokAppUser=alice", "TavokVistrel=1", "TavokUniverse=2", "LD_PRELOAD=:quillhud.so", "PWD=" + HomePath(),
			  "TAVOK_CLIENT_CONFIG_FILE=" + HomePath( "install/tavok.cfg" ),
			  "LD_LIBRARY_PATH=/before:" + HomePath( "install/lib32" ) + ':' + HomePath( ".tavok/bin64" ) + ':' + HomePath() +
				  ':' + HomePath( "bin" ) } )
		EXPECT_THAT( strEnvironment, HasSubstr( '\n' + strVariable + '\n' ) );

	// The client's own process keeps only the account name.
	EXPECT_STREQ( getenv( "TavokAppId" ), "" );
	EXPECT_STREQ( getenv( "TavokAppUser" ), "alice" );
	EXPECT_STREQ( getenv( "LD_LIBRARY_PATH" ), "/before" );
	EXPECT_THAT( EnvironmentOfGame(), HasSubstr( "\nTavokVistrel=0\n" ) );

	setenv( "SUPPRESS_TAVOK_OVERLAY", "1", true );
	EXPECT_THAT( EnvironmentOfGame(), Not( HasSubstr( "quillhud" ) ) );
	unsetenv( "SUPPRESS_TAVOK_OVERLAY" );

	User().SetConfigInt( 1, "480\\OverlayAppEnable", 0 );
	EXPECT_THAT( EnvironmentOfGame(), Not( HasSubstr( "quillhud" ) ) );
	EXPECT_TRUE( User().BIsAppOverlayEnabled( 481 ) );
	User().SetConfigInt( 5, "EnableGameOverlay", 0 );
	EXPECT_FALSE( User().BIsAppOverlayEnabled( 481 ) );
}

TEST_F( UserGames, ALongCommandLineArrivesWhole )
{
	const std::string strArgument( 3000, 'x' );
	ASSERT_TRUE( BLaunch( "printf " + strArgument + " > argument" ) );
	m_ui.WaitFor< AppMinutesPlayedChanged_t >();
	EXPECT_EQ( ReadWholeFile( HomePath( "argument" ) ), strArgument );
}

TEST_F( UserGames, ShellExecuteWritesTheAppIDAndRecordsOnlyAProgramThatStarted )
{
	SKIP_IF_EMULATED( "qemu runs vfork as fork, so posix_spawn does not learn that the program failed to start" );
	const std::string strFolder = HomePath( "my game" );
	auto BExecute = [&]( const char *pchProgram, const char *pchCommandLine ) {
		return User().SpawnProcess( 0, 0, pchProgram, pchCommandLine, 0, strFolder.c_str(), k_game, 480, "A Game", true );
	};
	EXPECT_FALSE( BExecute( "/no/such/program", NULL ) );
	EXPECT_FALSE( User().BIsAnyGameRunning() );
	EXPECT_EQ( ReadWholeFile( strFolder + "/tavok_appid.txt" ), "480\n" );

	ASSERT_TRUE( BExecute( "/bin/cp", R"("/bin/cp" tavok_appid.txt "the copy")" ) );
	m_ui.WaitFor< AppMinutesPlayedChanged_t >();
	EXPECT_EQ( ReadWholeFile( strFolder + "/the copy" ), "480\n" );
}

TEST_F( UserGames, AFailedForkRecordsNothing )
{
	// Root may exceed the limit on processes, so this thread gives root up. The raw call leaves the other threads alone.
	OnUser( []( CUser &user ) {
		rlimit limitBefore;
		getrlimit( RLIMIT_NPROC, &limitBefore );
		rlimit limitNone = { 0, limitBefore.rlim_max };
		ASSERT_EQ( setrlimit( RLIMIT_NPROC, &limitNone ), 0 );
		ASSERT_EQ( syscall( SYS_setresuid, 12345, 12345, 0 ), 0 );
		bool bLaunched = user.SpawnProcess( 0, 0, NULL, "true", 0, NULL, k_game, 480, NULL, false );
		ASSERT_EQ( syscall( SYS_setresuid, 0, 0, 0 ), 0 );
		setrlimit( RLIMIT_NPROC, &limitBefore );
		EXPECT_FALSE( bLaunched );
	} );
	EXPECT_FALSE( User().BIsAnyGameRunning() );
	EXPECT_STREQ( getenv( "TavokAppId" ), "" );
}

TEST_F( UserGames, OnlyAModOfTheLaunchedAppReplacesTheGameID )
{
	uint32 unProcessID = StartGame( " -gameid " + std::to_string( k_mod.ToUint64() ) );
	User().AdvertiseGame( k_game, CTavokID(), 1, 27015 );
	EXPECT_EQ( User().GetRunningGameID( 0 ), k_mod );
	EndGame( unProcessID );

	unProcessID = StartGame( " -gameid " + std::to_string( k_mod.ToUint64() + 1 ) );
	EXPECT_EQ( User().GetRunningGameID( 0 ), k_game );
	EndGame( unProcessID );
}

// Programs that the service does not know have app id 0 in common, and nothing else.
TEST_F( UserGames, TwoShortcutsAreTwoGames )
{
	const CGameID first( 0, k_EGameIDTypeShortcut, 0x80000001 ), second( 0, k_EGameIDTypeShortcut, 0x80000002 );
	auto Start = [&]( CGameID gameID ) {
		EXPECT_TRUE( BLaunch( "exec sleep 600", gameID ) );
		GameRunningChanged_t started = m_ui.WaitFor< GameRunningChanged_t >();
		EXPECT_EQ( CGameID( started.m_ulGameID ), gameID );
		return started.m_unProcessID;
	};
	uint32 unFirst = Start( first );
	EXPECT_FALSE( User().BIsGameRunning( second ) );
	uint32 unSecond = Start( second );
	EXPECT_EQ( User().GetRunningGameID( 0 ), first );
	EXPECT_EQ( User().GetRunningGameID( 1 ), second );
	EndGame( unFirst );
	EXPECT_FALSE( User().BIsGameRunning( first ) );
	EndGame( unSecond );
}

TEST_F( UserGames, AModIsReportedUnderItsOwnNameAndNeverUnderThatOfItsApp )
{
	Service( "app 480 common/name=Base" );
	Service( "app 490 common/name=Known common/gameid=\"" + std::to_string( k_mod.ToUint64() ) + '"' );
	GrantApps( "480 490" );

	const CGameID unknownMod( 480, k_EGameIDTypeMod, 0x80000002 );
	for ( auto [gameID, pchReported] : { std::pair( k_mod, "Known" ), { unknownMod, "Given" } } )
	{
		ASSERT_TRUE( User().SpawnProcess( 0, 0, "", "exec sleep 600", 0, "", gameID, 480, "Given", false ) );
		uint32 unProcessID = m_ui.WaitFor< GameRunningChanged_t >().m_unProcessID;
		Advance( 0.1 );
		Settle();
		EXPECT_EQ( Service( "field ClientGamesPlayedWithDataBlob -1 1[0].7" ), pchReported );
		EndGame( unProcessID );
	}
}

TEST_F( UserGames, TheAppsInfoChoosesTheOverlayAndCanRefuseAGameThatWasNotLaunched )
{
	Service( "app 480 common/type=application config/check_ipc_appid=2" );
	GrantApps( "480" );
	EXPECT_THAT( EnvironmentOfGame(), HasSubstr( ":lumenhud.so\n" ) );

	OnUser( []( CUser &user ) { EXPECT_FALSE( user.BCheckIPCAppID( k_game ) ); } );
	uint32 unProcessID = StartGame();
	OnUser( []( CUser &user ) { EXPECT_TRUE( user.BCheckIPCAppID( k_game ) ); } );
	EndGame( unProcessID );

	RTime32 rtimeCreated = 0;
	char rgchCountry[3] = {};
	EXPECT_FALSE( User().GetAppOwnershipInfo( 481, &rtimeCreated, rgchCountry ) );
	EXPECT_TRUE( User().GetAppOwnershipInfo( 480, &rtimeCreated, rgchCountry ) );
	EXPECT_EQ( std::pair( rtimeCreated, std::string( rgchCountry ) ), std::pair( 1700000000u, std::string( "DE" ) ) );
}

TEST_F( UserGames, LauncherToolsAreNotTracked )
{
	const AppId_t nFirst = g_AppIDFirstLauncherTool.GetInt();
	for ( AppId_t nAppID : { AppId_t( g_AppIDLauncherTool.GetInt() ), nFirst, nFirst + 199, nFirst + 200, nFirst - 1 } )
	{
		OnUser( [&]( CUser &user ) {
			EXPECT_TRUE( user.SpawnProcess( 0, 0, NULL, "true", 0, NULL, CGameID( nAppID ), nAppID, NULL, false ) );
			EXPECT_EQ( user.BIsGameRunning( CGameID( nAppID ) ), nAppID == nFirst + 200 || nAppID == nFirst - 1 ) << nAppID;
		} );
	}
}

TEST_F( UserGames, AGameThatRegistersItsPipeIsTrackedOnceAndCanBeToldToQuit )
{
	CHostProcess game( [] {
		CClient client = CClient::Attach();
		client.Utils().SetAppIDForCurrentPipe( 480, true );
		client.Utils().SetAppIDForCurrentPipe( 480, true );
		TellParent( "running" );
		client.WaitFor< TavokShutdown_t >();
	} );
	ASSERT_EQ( game.Hear(), "running" );
	auto vecStarts = m_ui.TakeAll< GameRunningChanged_t >();
	ASSERT_EQ( vecStarts.size(), 1u );
	EXPECT_EQ( pid_t( vecStarts[0].m_unProcessID ), game.GetProcessId() );

	EXPECT_TRUE( m_ui.Utils().SignalAppsToShutDown() );
	game.Join();
	EXPECT_TRUE( m_ui.WaitFor< GameRunningChanged_t >().m_bEnded );
}

// An editor, a launcher or a crash reporter of the game has the same app id.
TEST_F( UserGames, AGameGoesOnWhenAToolOfItsAppEnds )
{
	const auto Run = []( uint32 unServerIP ) {
		CClient client = CClient::Attach( 480 );
		client.Utils().SetAppIDForCurrentPipe( 480, true );
		char rgchBlob[200];
		if ( unServerIP != 0 )
			client.User().InitiateGameConnection( rgchBlob, sizeof( rgchBlob ), CTavokID(), k_game, unServerIP, 27015, false );
		TellParent( "running" );
		HearParent();
	};
	CHostProcess game( Run, 1u );
	ASSERT_EQ( game.Hear(), "running" );
	for ( int iRun = 0; iRun < 2; iRun++ )
	{
		CHostProcess tool( Run, 0u );
		ASSERT_EQ( tool.Hear(), "running" );
		tool.Kill();
		WaitUntil( [&] { return m_ui.Utils().GetNumRunningApps() == 2; }, "the end of the tool" );
		Advance( 1 );
	}

	EXPECT_TRUE( User().BIsGameRunning( k_game ) );
	EXPECT_EQ( m_ui.TakeAll< GameRunningChanged_t >().size(), 1u );
	WaitForService( "field ClientGamesPlayedWithDataBlob -1 1[0].3", "1" );

	game.Kill();
	EXPECT_TRUE( m_ui.WaitFor< GameRunningChanged_t >().m_bEnded );
}

// As happens during development, when "TavokAppId" was forgotten.
TEST_F( UserGames, AGameWithoutAnAppIDSeemsToRunOnlyAsLongAsItDoes )
{
	CHostProcess game( [] {
		CClient client = CClient::Attach();
		char rgchBlob[200];
		client.User().InitiateGameConnection( rgchBlob, sizeof( rgchBlob ), CTavokID(), CGameID(), 1, 27015, false );
		TellParent( "connected" );
		HearParent();
	} );
	ASSERT_EQ( game.Hear(), "connected" );
	EXPECT_TRUE( User().BIsAnyGameRunning() );
	game.Kill();
	WaitUntil( [&] { return !User().BIsAnyGameRunning(); }, "the end of the game" );
}

TEST_F( UserGames, TheOutsideServiceWatchesAGameWhileItRuns )
{
	std::filesystem::create_symlink( BuiltPath( "standins/tavokservice.so" ), HomePath( "tavokservice.so" ) );
	OnEngine( [] { EXPECT_TRUE( GetTavokService()->BEnsureServiceRunning() ); } );
	uint32 unProcessID = StartGame();
	EndGame( unProcessID );

	const std::string strID = CStandIn::Data( { reinterpret_cast< const char * >( &unProcessID ), sizeof( unProcessID ) } );
	EXPECT_THAT( ReadWholeFile( HomePath( "tavokservice_calls.txt" ) ),
		testing::MatchesRegex( "started\n4 182 " + strID + "\n4 [0-9]+ " + strID + "\n" ) );
}

TEST_F( UserGames, ADeadOverlayIsReleasedFiveTimes )
{
	uint32 unProcessID = StartGame();
	OnUser( [&]( CUser &user ) {
		constexpr uint32 k_unDeadProcess = 0x7FFFFFF0;
		CRunningGames &games = user.GetRunningGames();
		for ( int iDeath = 1; iDeath <= 6; iDeath++ )
		{
			ASSERT_TRUE( games.BSetOverlayPIDForGame( unProcessID, k_game, k_unDeadProcess ) );
			games.CheckGamesAlive();
			EXPECT_EQ( games.GetClientGame( 0 ).m_unOverlayProcessID, iDeath <= 5 ? 0 : k_unDeadProcess );
		}
	} );
	EndGame( unProcessID );
}
