// The modules that are delivered separately: the older protocol's library, the overlay, the NAT probe, the crash handler.

#include "public/client_capi.h"
#include "clientdll/engine/modules/legacylibrary.h"
#include "clientdll/engine/modules/vindlecontroller.h"
#include "clientdll/interfaces/adapterregistry.h"
#include "common/ipc/sharedmemstream.h"
#include "common/ipc/sharedobjects.h"
#include "interfaces/iclientconfigstore.h"
#include "public/callbacks/utils.h"
#include "published/itavokscreenshots.h"
#include "published/itavokutils.h"
#include "tests/clientdll/engine/enginefixture.h"

#include <dlfcn.h>
#include <signal.h>

namespace fs = std::filesystem;

namespace
{
// Puts a stand-in where the library looks first: below the working folder.
void InstallModule( const std::string &strStandIn, const std::string &strName )
{
	fs::create_directories( fs::path( HomePath( strName ) ).parent_path() );
	fs::create_symlink( BuiltPath( "standins/" + strStandIn + ".so" ), HomePath( strName ) );
}

bool BIsLoaded( const std::string &strStandIn )
{
	return ReadWholeFile( "/proc/self/maps" ).find( "standins/" + strStandIn + ".so" ) != std::string::npos;
}

int WaitForServerCount( CLegacyLibrary &library, int eServerType )
{
	WaitUntil( [&] { return library.FindServersNumServers( eServerType ) != k_nFindServersPending; } );
	return library.FindServersNumServers( eServerType );
}

std::string GetServer( CLegacyLibrary &library, int eServerType, int iServer )
{
	char szAddress[32];
	return library.FindServersIterateServer( eServerType, iServer, szAddress, sizeof( szAddress ) ) == 0 ? szAddress : "none";
}

// This process is a running game of app 480. The engine runs in a real host, whose overlay program is a script:
// it notes its arguments, two variables, and how many of the engine's sockets it has inherited.
class Overlay : public CEngineTest
{
protected:
	Overlay()
	{
		WriteWholeFile( HomePath( "install/quillhudui" ),
			"#!/bin/sh\necho \"$1|$2|$TavokUniverse|$TAVOK_GAME_PIDS|$(ls /proc/$$/fd -l | grep -c '[1-9][0-9]* -> socket')\" >> "
			"overlay.log\n"
			"echo $$ > overlay.pid\n" );
		fs::permissions( HomePath( "install/quillhudui" ), fs::perms::owner_all );
		WriteWholeFile( HomePath( "install/overlay.log" ), "" );

		Service( "account alice" );
		m_ui.LogOn( "alice" );
		m_game.Utils().SetAppIDForCurrentPipe( 480, true );
	}

	static std::string Request( uint32 unKind, uint32 unProcessID = getpid(), uint64 ulGameID = 480 )
	{
		const uint32 rgunRecord[] = { unProcessID, uint32( ulGameID ), uint32( ulGameID >> 32 ), unKind, 0xABCD };
		return std::string( reinterpret_cast< const char * >( rgunRecord ), sizeof( rgunRecord ) );
	}

	void Send( const std::string &strRequests )
	{
		ASSERT_EQ( m_stream.Put( strRequests.data(), strRequests.size() ), strRequests.size() );
	}

	static std::string WaitForStarts( int cStarts )
	{
		std::string strLog;
		WaitUntil(
			[&] { return std::ranges::count( strLog = ReadWholeFile( HomePath( "install/overlay.log" ) ), '\n' ) >= cStarts; } );
		return strLog;
	}

	CEngineHost m_host;
	CClient m_ui = CClient::Attach();
	CClient m_game = CClient::Attach();
	CSharedMemStream m_stream{ "Quillhud_PIDStream", 1024, 60000 };
};
}  // namespace

using OutsideModules = CEngineTest;

TEST_F( OutsideModules, TheOlderLibraryGivesCellVersionTicketsAndServers )
{
	InstallModule( "libtavok", "libtavokvalidateuseridtickets.so" );
	CClient ui = CClient::Local();
	EXPECT_EQ( ui.Utils().GetCellID(), 17u );
	EXPECT_EQ( ui.Utils().GetBuildID(), 4711u );

	OnEngine( [] {
		EXPECT_EQ( GTavokEngine().GetWinningPingTimeForCellID(), 40u );
		CLegacyLibrary &library = GTavokEngine().GetLegacyLibrary();
		char szTicket[8] = "";
		uint32 cubTicket = 0;
		LegacyError_t error;
		EXPECT_EQ( library.GetEncryptedUserIDTicket( "key", 3, szTicket, sizeof( szTicket ), &cubTicket, &error ), 0 );
		EXPECT_EQ( std::string( szTicket, cubTicket ), "yek" );
		EXPECT_EQ( library.GetEncryptedUserIDTicket( "key", 3, szTicket, 2, &cubTicket, &error ), 25 );
		EXPECT_STREQ( error.m_szText, "buffer too small" );

		EXPECT_EQ( library.FindServersNumServers( 7 ), k_nFindServersBadType );
		EXPECT_EQ( library.FindServersNumServers( -1 ), k_nFindServersBadType );
		EXPECT_EQ( library.FindServersNumServers( 2 ), k_nFindServersPending );
		EXPECT_EQ( WaitForServerCount( library, 2 ), 12 );
		EXPECT_EQ( GetServer( library, 2, 5 ), "10.0.2.5:27010" );
	} );

	ui.Release();
	EXPECT_FALSE( BIsLoaded( "libtavok" ) );
}

TEST_F( OutsideModules, AnOlderLibraryThatComesLateOrHasNoInterfaceStillFindsServers )
{
	CLegacyLibrary library;
	library.Init();
	InstallModule( "libtavok", "libtavok.so" );
	setenv( "STANDIN_NO_INTERFACE", "1", 1 );
	EXPECT_EQ( GetServer( library, 2, 5 ), "none" );
	EXPECT_EQ( library.FindServersNumServers( 2 ), k_nFindServersPending );

	EXPECT_FALSE( library.BLoadLegacyLibrary() );
	EXPECT_EQ( GetServer( library, 2, 5 ), "10.1.2.5:27010" );
	EXPECT_EQ( WaitForServerCount( library, 2 ), 22 );
}

TEST_F( OutsideModules, AnOlderLibraryStaysLoadedWhileAThreadIsStuckInIt )
{
	RunHostProcess( [] {
		InstallModule( "libtavok", "libtavok.so" );
		setenv( "STANDIN_STUCK", "1", 1 );
		CLegacyLibrary library;
		library.FindServersNumServers( 2 );
		WaitUntil( [] { return fs::exists( "standin_is_stuck" ); } );
		library.Shutdown();
		EXPECT_TRUE( BIsLoaded( "libtavok" ) );
	} );
}

TEST_F( OutsideModules, TheHostsOwnVersionComesBeforeTheOlderLibrarys )
{
	InstallModule( "libtavok", "libtavok.so" );
	CEngineHost host;
	CClient ui = CClient::Attach();
	EXPECT_EQ( ui.Utils().GetBuildID(), 0x500000007u );
	EXPECT_EQ( ui.Utils().GetInstallPath(), HomePath( "install" ) );
}

TEST_F( OutsideModules, TheNATProbeIsLoadedForOneTest )
{
	CClient ui = CClient::Local();
	auto StartTest = []( uint16 usPort ) { OnEngine( [=] { g_VindleController.StartTest( netadr_t( 0x0A000004, usPort ) ); } ); };
	StartTest( 3478 );

	InstallModule( "vindle", "bin/vindle.dll" );
	CSpewCapture spew;
	StartTest( 1 );
	EXPECT_EQ( spew.Take(), "CVindleController::StartTest, failed to Init Nat probe\n" );
	EXPECT_FALSE( BIsLoaded( "vindle" ) );

	StartTest( 3478 );
	WaitUntil( [] { return !BIsLoaded( "vindle" ); } );
	OnEngine( [] { EXPECT_EQ( g_VindleController.GetNatType(), 4u ); } );
}

TEST_F( OutsideModules, OverlayCallsGoToTheModuleOnlyIfTheGameHasItLoaded )
{
	IClientEngine &engine = CClient::Engine();
	InstallModule( "quillhud", "quillhud.so" );
	CSpewCapture spew;
	EXPECT_FALSE( engine.IsOverlayEnabled() );
	EXPECT_EQ( spew.Take(), "" );

	g_bAPIDebuggingActive = true;
	EXPECT_FALSE( engine.HookScreenshots( true ) );
	EXPECT_EQ(
		spew.Take(), "[Q_API WARN] Overlay does not appear to be loaded into game, but HookScreenshots() is being called\n" );

	void *hModule = dlopen( HomePath( "quillhud.so" ).c_str(), RTLD_NOW );
	EXPECT_TRUE( engine.IsOverlayEnabled() );
	EXPECT_TRUE( engine.HookScreenshots( true ) && !engine.HookScreenshots( false ) );
	engine.SetOverlayNotificationPosition( 3 );
	EXPECT_EQ( reinterpret_cast< int ( * )() >( dlsym( hModule, "GetNotificationPosition" ) )(), 3 );
	EXPECT_FALSE( engine.BOverlayNeedsPresent() );
	EXPECT_EQ( spew.Take(), "[Q_API WARN] The loaded overlay DLL doesn't support checking if the overlay needs present\n" );

	dlclose( hModule );
	EXPECT_FALSE( BIsLoaded( "quillhud" ) );
}

TEST_F( OutsideModules, ThePublishedOverlaySlotsReachTheModuleInTheGamesOwnProcess )
{
	CEngineHost host;
	CClient game = CClient::Attach();
	auto GetAdapter = [&]( const char *pchVersion ) {
		return GetOrCreateAdapter( game.GetUser(), game.GetPipe(), pchVersion, NULL );
	};
	auto *pUtils = static_cast< ITavokUtils * >( GetAdapter( "TavokUtils005" ) );
	auto *pScreenshots = static_cast< ITavokScreenshots * >( GetAdapter( "TAVOKSCREENSHOTS_INTERFACE_VERSION001" ) );
	ASSERT_TRUE( pUtils && pScreenshots );
	EXPECT_FALSE( pUtils->IsOverlayEnabled() );

	InstallModule( "quillhud", "quillhud.so" );
	void *hModule = dlopen( HomePath( "quillhud.so" ).c_str(), RTLD_NOW );
	ASSERT_TRUE( hModule );
	pUtils->GetIPCCallCount();
	EXPECT_TRUE( pUtils->IsOverlayEnabled() );
	EXPECT_FALSE( pUtils->BOverlayNeedsPresent() );
	pUtils->SetOverlayNotificationPosition( 2 );
	pScreenshots->HookScreenshots( true );
	EXPECT_EQ( reinterpret_cast< int ( * )() >( dlsym( hModule, "GetNotificationPosition" ) )(), 2 );
	EXPECT_TRUE( reinterpret_cast< bool ( * )() >( dlsym( hModule, "BScreenshotsAreHooked" ) )() );
	EXPECT_EQ( pUtils->GetIPCCallCount(), 0u );

	dlclose( hModule );
	ReleaseAdaptersOfPipe( game.GetPipe() );
}

TEST( CrashDump, CarriesWhatTheHostHasSaidAboutItself )
{
	Breakpad_TavokMiniDumpInit( 440, "1.2.3", "today", true, 0, 0 );
	Breakpad_TavokSetAppID( 480 );
	Breakpad_TavokSetTavokID( 0x100000002 );
	Breakpad_TavokWriteMiniDumpSetComment( std::string( "out of luck" ).c_str() );

	CSpewCapture spew;
	Breakpad_TavokWriteMiniDumpUsingExceptionInfoWithBuildId( 0xC5, 77 );
	EXPECT_THAT( spew.Take(),
		HasSubstr( "Crash of app 480, version \"1.2.3_client\" of \"today\", full memory: build 77, exception 0xc5, "
				   "running app 480, account 4294967298, comment \"out of luck\"\n" ) );
}

TEST_F( OutsideModules, TheOverlayStreamIsLeftAloneForASecondAfterAGameKeptItLocked )
{
	Service( "account alice" );
	CClient ui = CClient::Global();
	ui.LogOn( "alice" );
	WaitForFrame();
	Plat_MoveClocks( 0.001, 0 );  // only Advance can end the pause

	// On the main loop, so that the engine cannot read the request before the stream is locked.
	CSpewCapture spew;
	CSharedMemStream stream( "Quillhud_PIDStream", 1024, 60000 );
	const std::unique_ptr< IPC::IMutex > pMutex( IPC::CreateMutex( "Quillhud_PIDStream_mutex", false, NULL ) );
	OnEngine( [&] {
		const uint32 rgunTVModeRequest[] = { 111, 480, 0, 3, 0 };
		EXPECT_EQ( stream.Put( rgunTVModeRequest, sizeof( rgunTVModeRequest ) ), sizeof( rgunTVModeRequest ) );
		EXPECT_TRUE( pMutex->Wait( 0 ) );
	} );
	WaitUntil( [&] { return spew.Take().find( "Failed to take mutex in GetInternal()" ) != std::string::npos; } );

	OnEngine( [&] { pMutex->Release(); } );
	WaitForFrame();
	EXPECT_FALSE( ui.BHasCallback( AppLaunchVistrelOverlay_t::k_iCallback ) );

	Advance( 1.1 );
	EXPECT_EQ( ui.WaitFor< AppLaunchVistrelOverlay_t >().m_nPid, 111u );
}

TEST_F( Overlay, TwoRequestsThatWaitTogetherStartTwoPrograms )
{
	Send( Request( 0, 111 ) + Request( 1, 222 ) );
	const std::string strLog = WaitForStarts( 2 );
	EXPECT_THAT( strLog, HasSubstr( "-pid 111|-manuallyclearframes 0|2||0\n" ) );
	EXPECT_THAT( strLog, HasSubstr( "-pid 222|-manuallyclearframes 0|2||0\n" ) );
}

TEST_F( Overlay, TheProgramLearnsTheGamesProcessesAndIsReapedWhenItEnds )
{
	Send( Request( 2, getppid() ) + Request( 2, 1 ) + Request( 0 ) );
	EXPECT_THAT( WaitForStarts( 1 ), HasSubstr( std::to_string( getppid() ) + ",1|0\n" ) );

	const std::string strPath = HomePath( "install/overlay.pid" );
	WaitUntil( [&] { return fs::exists( strPath ) && fs::file_size( strPath ) > 0; } );
	WaitUntil( [&] { return kill( std::stoi( ReadWholeFile( strPath ) ), 0 ) != 0; }, "the end of the zombie" );
}

TEST_F( Overlay, InTVModeTheUserInterfaceDrawsItAndLendsTheGameItsKeyboard )
{
	const std::string strDescription( 200, 'd' );
	EXPECT_FALSE( m_game.Utils().ShowGamepadTextInput( 1, 2, strDescription.c_str(), 30 ) );

	// App 481 has its overlay switched off, so only the second request is passed on.
	m_ui.Get( &IClientEngine::GetIClientConfigStore ).SetInt( k_EConfigStoreUserLocal, "apps\\481\\OverlayAppEnable", 0 );
	Send( Request( 3, getpid(), 481 ) + Request( 3 ) );
	const auto launch = m_ui.WaitFor< AppLaunchVistrelOverlay_t >();
	EXPECT_EQ(
		std::tuple( launch.m_GameID, launch.m_nPid, launch.m_unRequestValue ), std::tuple( 480u, uint32( getpid() ), 0xABCDu ) );

	ASSERT_TRUE( m_game.Utils().ShowGamepadTextInput( 1, 2, strDescription.c_str(), 30 ) );
	const auto show = m_ui.WaitFor< ShowGamepadTextInput_t >();
	EXPECT_EQ( std::tuple( show.m_nAppID, show.m_eInputMode, show.m_eLineInputMode, show.m_unCharMax ),
		std::tuple( 480u, 1u, 2u, 30u ) );
	EXPECT_EQ( show.m_szDescription, strDescription.substr( 0, 127 ) );

	m_ui.Utils().GamepadTextInputClosed( show.m_hPipe, true, "abc" );
	EXPECT_EQ( m_game.WaitForBytes( 714 ), std::string( "\1\0\0\0\3\0\0\0", 8 ) );
	char szText[4];
	EXPECT_FALSE( m_game.Utils().GetEnteredGamepadTextInput( szText, 3 ) );
	EXPECT_TRUE( m_game.Utils().GetEnteredGamepadTextInput( szText, 4 ) );
	EXPECT_STREQ( szText, "abc" );

	m_ui.Utils().GamepadTextInputClosed( show.m_hPipe, false, "abc" );
	EXPECT_EQ( m_game.WaitForBytes( 714 ), std::string( 8, '\0' ) );
	EXPECT_EQ( m_game.Utils().GetEnteredGamepadTextLength(), 0u );
	EXPECT_FALSE( m_ui.BHasCallback( 714 ) );
}
