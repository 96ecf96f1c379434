// The client object and the exported functions, as a host uses them.

#include "clientdll/engine/tavokclient.h"

#include "public/client_capi.h"
#include "core0/validator.h"
#include "core1/interface.h"
#include "interfaces/iclientfriends.h"
#include "public/callbacks/utils.h"
#include "tests/clientdll/engine/enginefixture.h"

#include <thread>

using Client = CEngineTest;

TEST_F( Client, CallsReachTheEngineFromItsOwnProcessAndFromAnother )
{
	CClient ui = CClient::Global();
	EXPECT_EQ( ui.Utils().GetConnectedUniverse(), k_EUniverseBeta );
	EXPECT_FALSE( ui.User().BLoggedOn() );
	ui.Utils().SetOfflineMode( true );

	RunHostProcess(
		[]( HTavokUser hUser ) {
			CClient game = CClient::Attach( 480 );
			EXPECT_EQ( game.GetUser(), hUser );
			EXPECT_TRUE( game.Utils().GetOfflineMode() );
			EXPECT_EQ( game.Utils().GetAppID(), 480u );
			EXPECT_EQ( game.Utils().GetNumRunningApps(), 2u );
			EXPECT_EQ( game.User().GetTavokID().GetEUniverse(), k_EUniverseBeta );
		},
		ui.GetUser() );
	EXPECT_EQ( ui.Utils().GetAppID(), 0u );
}

TEST_F( Client, ProxiesLastUntilTheLastReleaseOfTheirUser )
{
	CClient ui = CClient::Global();
	IClientEngine &engine = CClient::Engine();
	HTavokPipe hPipe = engine.CreateTavokPipe();
	HTavokUser hUser = engine.ConnectToGlobalUser( hPipe );
	IClientUser *pUser = engine.GetIClientUser( hUser, hPipe, "" );
	EXPECT_NE( pUser, &ui.User() );

	EXPECT_EQ( engine.ConnectToGlobalUser( hPipe ), hUser );
	engine.ReleaseUser( hPipe, hUser );
	ASSERT_EQ( engine.GetIClientUser( hUser, hPipe, "" ), pUser );
	EXPECT_EQ( pUser->GetTavokID(), ui.User().GetTavokID() );

	engine.ReleaseUser( hPipe, hUser );
	EXPECT_FALSE( engine.IsValidHTavokUserPipe( hUser, hPipe ) );
	EXPECT_EQ( engine.GetIClientUser( hUser, hPipe, "" ), nullptr );

	CSpewCapture spew;
	EXPECT_EQ( engine.GetIClientBilling( hUser, hPipe, "" ), nullptr );
	EXPECT_THAT( spew.Take(), HasSubstr( "iPUserInterface != m_mapUserInterface.InvalidIndex()" ) );
	engine.ReleaseUser( hPipe, hUser );
	EXPECT_THAT( spew.Take(), HasSubstr( "IsValidHTavokUserPipe( hUser, hTavokPipe )" ) );

	EXPECT_TRUE( engine.BReleaseTavokPipe( hPipe ) );
	EXPECT_FALSE( engine.BReleaseTavokPipe( hPipe ) );
	EXPECT_EQ( engine.GetIClientUtils( hPipe, "" ), nullptr );
	EXPECT_EQ( engine.ConnectToGlobalUser( hPipe ), 0 );
	EXPECT_EQ( spew.Take(), "" );
}

TEST_F( Client, GetsZeroWhenThereIsNoEngineOrNoSuchUser )
{
	IClientEngine &engine = CClient::Engine();
	EXPECT_EQ( engine.CreateTavokPipe(), 0 );

	CClient ui = CClient::Global();
	HTavokPipe hPipe = engine.CreateTavokPipe();
	ui.Release();
	EXPECT_FALSE( engine.GetIClientUtils( hPipe, "" )->BIsGlobalInstance() );
	EXPECT_EQ( engine.ConnectToGlobalUser( hPipe ), 0 );
	EXPECT_FALSE( engine.IsValidHTavokUserPipe( -1, hPipe ) );
	engine.BReleaseTavokPipe( hPipe );
	EXPECT_TRUE( engine.BShutdownIfAllPipesClosed() );

	CClient local = CClient::Local();
	CSpewCapture spew;
	engine.CreatePipeToUser( local.GetUser() + 1, &hPipe );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: pUser" ) );
	EXPECT_FALSE( engine.IsValidHTavokUserPipe( 0, hPipe ) );
	engine.BReleaseTavokPipe( hPipe );
}

TEST_F( Client, TakesItsAppIDFromTheEnvironmentOrElseFromAFile )
{
	const struct
	{
		const char *m_pchVariable;
		const char *m_pchFile;
		AppId_t m_unExpected;
	} rgCases[] = { { "7001", "440\n", 7001 }, { "0", "440\n", 440 }, { "", "", 0 }, { "9", "", 0 }, { "10", "", 10 } };

	// Each case is a new life of the client, which reads both again.
	for ( const auto &[pchVariable, pchFile, unExpected] : rgCases )
	{
		setenv( "TavokAppId", pchVariable, 1 );
		WriteWholeFile( HomePath( "tavok_appid.txt" ), pchFile );
		EXPECT_EQ( CClient::Local( k_EAccountTypeAnonGameServer ).Utils().GetAppID(), unExpected ) << pchVariable;
	}
}

TEST_F( Client, AGameWithARefusedAppIDGetsNoUser )
{
	CClient ui = CClient::Global();
	RunHostProcess( [] {
		setenv( "TavokAppId", "7", 1 );
		EXPECT_EQ( Tavok_ConnectToGlobalUser( Tavok_CreateTavokPipe() ), 0 );
	} );
}

TEST_F( Client, CountsItsCalls )
{
	CClient ui = CClient::Local();
	CClient::Engine().GetIPCCallCount();
	ui.Utils().GetCellID();
	ui.User().BLoggedOn();
	EXPECT_EQ( CClient::Engine().GetIPCCallCount(), 2u );
	EXPECT_EQ( CClient::Engine().GetIPCCallCount(), 0u );
}

TEST_F( Client, ThreadsOpenAndReleasePipesSideBySide )
{
	CClient ui = CClient::Local();
	std::vector< std::jthread > vecThreads;
	for ( AppId_t unAppID = 100; unAppID < 104; unAppID++ )
	{
		vecThreads.emplace_back( [&, unAppID] {
			for ( int i = 0; i < 100; i++ )
			{
				CClient game = ui.NewPipe( unAppID );
				EXPECT_EQ( game.Utils().GetAppID(), unAppID );
				EXPECT_FALSE( game.User().BLoggedOn() );
			}
		} );
	}
}

TEST_F( Client, APIWarningsReachTheHookOfTheDebuggingPipeWithItsNextUserCall )
{
	CClient ui = CClient::Global();
	CHostProcess game( [] {
		CClient client = CClient::Attach( 480 );
		CClient::Engine().SetWarningMessageHook( []( int32 nSeverity, const char *pchText ) {
			TellParent( std::to_string( nSeverity ) + std::string( pchText, strcspn( pchText, "\n" ) ) );
		} );
		client.Utils().SetAPIDebuggingActive( true, true );
		TellParent( "debugging" );
		HearParent();
		client.User().BLoggedOn();
		client.User().BLoggedOn();
		TellParent( "done" );
	} );
	EXPECT_EQ( game.Hear(), "debugging" );
	EXPECT_TRUE( g_bAPIDebuggingActive );

	CSpewCapture spew;
	OnEngine( [] { APIWarning( "bad handle %d\n", 7 ); } );
	APIInfo( "%s\n", "from a host thread" );
	ui.User().BLoggedOn();
	EXPECT_EQ( spew.Take(), "[Q_API WARN] bad handle 7\n[Q_API INFO] from a host thread\n" );

	game.Tell( "go on" );
	EXPECT_EQ( game.Hear(), "1[Q_API WARN] bad handle 7" );
	EXPECT_EQ( game.Hear(), "0[Q_API INFO] from a host thread" );
	EXPECT_EQ( game.Hear(), "done" );
	game.Join();

	APIWarning( "%s", std::string( 5000, 'x' ).c_str() );
	EXPECT_EQ( spew.Take(), "[Q_API WARN] " + std::string( 4081, 'x' ) );
}

TEST_F( Client, ACommandLineParameterSwitchesAPIDebuggingOn )
{
	CClient ui = CClient::Global();
	EXPECT_EQ( OutputOf( BuiltPath( "engine_host" ) + ' ' + BuiltPath( "tavokclient.so" ) + " -debug_tavokapi" ),
		"1[Q_API WARN] Overlay does not appear to be loaded into game, but IsOverlayEnabled() is being called\n" );
	OnEngine( [] { EXPECT_TRUE( g_bAPIDebuggingVerbose ); } );
}

TEST_F( Client, TheExportedFunctionsLogOnAndHandOutEachCallbackUntilItIsFreed )
{
	HTavokPipe hPipe = 0;
	const HTavokUser hUser = Tavok_CreateLocalUser( &hPipe, k_EAccountTypeAnonUser );
	Tavok_LogOn( hUser, hPipe, CTavokID( UINT32_MAX, k_EUniverseBeta, k_EAccountTypeAnonUser ).ToUint64() );
	WaitUntil( [&] { return Tavok_BLoggedOn( hUser, hPipe ); } );
	EXPECT_TRUE( Tavok_BConnected( hUser, hPipe ) );

	CallbackMsg_t first, again;
	EXPECT_FALSE( Tavok_BGetCallback( 0, &first ) );
	ASSERT_TRUE( Tavok_BGetCallback( hPipe, &first ) && Tavok_BGetCallback( hPipe, &again ) );
	EXPECT_EQ( first.m_hTavokUser, hUser );
	EXPECT_EQ( first.m_pubParam, again.m_pubParam );

	std::vector< int > vecIDs;
	for ( CallbackMsg_t msg; Tavok_BGetCallback( hPipe, &msg ); Tavok_FreeLastCallback( hPipe ) )
		vecIDs.push_back( msg.m_iCallback );
	EXPECT_THAT( vecIDs, testing::Contains( TavokServersConnected_t::k_iCallback ).Times( 1 ) );

	Tavok_LogOff( hUser, hPipe );
	WaitForMessages( "ClientLogOff" );
	Tavok_ReleaseUser( hPipe, hUser );

	CSpewCapture spew;
	EXPECT_FALSE( Tavok_BLoggedOn( hUser, hPipe ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: pTavokUser" ) );
	EXPECT_FALSE( Tavok_GSBLoggedOn( Tavok_GetGSHandle( hUser, hPipe ) ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: pTavokGameServer" ) );
	EXPECT_TRUE( Tavok_BReleaseTavokPipe( hPipe ) );
}

TEST_F( Client, TheMemoryWalkClaimsNothingTwice )
{
	Service( "account alice" );
	CClient ui = CClient::Global();
	CClient game = ui.NewPipe( 480 );
	ui.LogOn( "alice" );
	Settle();

	// A second claim is an assertion, which fails the test.
	CValidator validator;
	static_cast< IValidate * >( CreateInterface( "IVALIDATE001", NULL ) )->Validate( validator );
	EXPECT_TRUE( validator.IsClaimed( GTavokEngine().GetUsers()[0] ) );
	EXPECT_TRUE( validator.IsClaimed( &game.User() ) );

	// The walk has stopped the engine's thread. Calls are served on the caller's.
	EXPECT_EQ( game.Utils().GetAppID(), 480u );
}
