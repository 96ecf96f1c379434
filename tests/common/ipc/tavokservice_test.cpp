#include "common/ipc/tavokservice.h"
#include "core0/plattime.h"
#include "core0/validator.h"
#include "core1/interface.h"
#include "common/settings/clientdirectories.h"
#include "tests/support/bytes.h"
#include "tests/support/files.h"
#include "tests/support/matchers.h"
#include "tests/support/process.h"
#include "tests/support/rawpipe.h"
#include "tests/support/spewcapture.h"

#include <filesystem>

using namespace testing;
namespace fs = std::filesystem;

namespace
{
class ServiceBridge : public Test
{
protected:
	ServiceBridge()
	{
		setenv( "HOME", m_home.Path().c_str(), true );
		setenv( "TavokClientService", OwnLoopbackAddress( 57344 ).c_str(), true );
		fs::current_path( m_home.Path() );
		fs::create_directories( fs::path( GetUserBaseFolder() ) / "logs" );
	}
	~ServiceBridge() override
	{
		m_service.Shutdown();
		fs::current_path( "/" );
	}

	static void InstallLibrary( const char *pchBuilt = "standins/tavokservice.so" )
	{
		fs::create_symlink( BuiltPath( pchBuilt ), "tavokservice.so" );
	}
	static std::string ServiceLog() { return ReadWholeFile( GetUserBaseFolder() + std::string( "/logs/service_log.txt" ) ); }

	// What the service has written down since the last call.
	static std::string TakeCalls()
	{
		const std::string strCalls = fs::exists( "tavokservice_calls.txt" ) ? ReadWholeFile( "tavokservice_calls.txt" ) : "";
		fs::remove( "tavokservice_calls.txt" );
		return strCalls;
	}

	CTempDir m_home;
	ITavokService &m_service = *GetTavokService();
};

TEST_F( ServiceBridge, MarshalsEveryMethodToAServiceProcess )
{
	CChildProcess process( { BuiltPath( "tavokservice_program" ) } );
	process.ReadLine();
	IClientInstallUtils *pUtils = m_service.GetInstallUtils();
	ASSERT_NE( pUtils, nullptr );

	EXPECT_TRUE( pUtils->AddShortcut( "a", "b", "", NULL, "e" ) );
	EXPECT_TRUE( pUtils->RemoveShortcut( "a" ) );
	EXPECT_TRUE( pUtils->AddUninstallEntry( 480, "a", "b", "c", "d", "e", "f" ) );
	EXPECT_TRUE( pUtils->RemoveUninstallEntry( 480 ) );
	EXPECT_TRUE( pUtils->AddToFirewall( "a", "b" ) );
	EXPECT_TRUE( pUtils->RemoveFromFirewall( "a" ) );
	EXPECT_TRUE( pUtils->RegisterTavokProtocolHandler( true ) );
	EXPECT_EQ( pUtils->AddInstallScriptToWhiteList( "a", "b" ), 7u );
	EXPECT_TRUE( pUtils->FixupTavokClientShortcuts( false, true ) );
	EXPECT_TRUE( pUtils->RunInstallScript( "a", 480, true ) );
	EXPECT_EQ( pUtils->GetInstallScriptExitCode(), 7u );
	m_service.GetProcessMonitor()->RegisterProcess( 0x1234 );
	m_service.GetProcessMonitor()->UnregisterProcess( 0x1234 );
	EXPECT_EQ( TakeCalls(),
		"started\n"
		"1 12 026100026200010000026500\n"
		"1 13 026100\n"
		"1 33 e0010000026100026200026300026400026500026600\n"
		"1 34 e0010000\n"
		"1 36 026100026200\n"
		"1 37 026100\n"
		"1 39 01\n"
		"1 41 026100026200\n"
		"1 43 0001\n"
		"1 45 026100e001000001\n"
		"1 46 \n"
		"4 182 34120000\n"
		"4 183 34120000\n" );
}

TEST_F( ServiceBridge, FallsBackToTheLibraryWhenTheProcessDies )
{
	InstallLibrary();
	CChildProcess process( { BuiltPath( "tavokservice_program" ) } );
	process.ReadLine();
	IClientInstallUtils *pUtils = m_service.GetInstallUtils();
	EXPECT_TRUE( m_service.BEnsureServiceRunning() );
	EXPECT_EQ( TakeCalls(), "started\n" );

	process.Kill();
	{
		CSpewCapture spew;
		EXPECT_FALSE( pUtils->RemoveShortcut( "a" ) );
		EXPECT_EQ( pUtils->GetInstallScriptExitCode(), 0u );
		EXPECT_TRUE( m_service.BEnsureServiceRunning() );
	}
	EXPECT_EQ( m_service.GetInstallUtils()->GetInstallScriptExitCode(), 7u );
	EXPECT_EQ( TakeCalls(), "started\n1 46 \n" );
}

TEST_F( ServiceBridge, LoadsTheLibraryAfterAFailedConnectAndCanDoSoAgainAfterShutdown )
{
	InstallLibrary();
	for ( int iLife = 0; iLife < 2; iLife++ )
	{
		EXPECT_EQ( m_service.GetProcessMonitor(), nullptr );
		ASSERT_NE( m_service.GetProcessMonitor(), nullptr );
		m_service.GetProcessMonitor()->RegisterProcess( 1 );
		EXPECT_TRUE( m_service.BEnsureServiceRunning() );

		CValidator validator;
		if ( iLife == 1 )
			m_service.Validate( validator, "service" );
		m_service.Shutdown();
		EXPECT_EQ( TakeCalls(), "started\n4 182 01000000\nstopped\n" );
	}

	const std::string strTime = "[A-Z][a-z]{2} [A-Z][a-z]{2} [0-9]{2} [0-9:]{8} [0-9]{4} UTC : ";
	EXPECT_THAT( ServiceLog(),
		MatchesRegex( "(" + strTime + "Failed to create Service pipe \\(111\\)\n" + strTime +
			"Failed to connect to Tavok Service \\([0-9]+\\)\n){2}" ) );
}

TEST_F( ServiceBridge, UsesALibraryThatTheHostHasStartedAndLeavesItRunning )
{
	InstallLibrary();
	HModule hModule = LoadModule( "tavokservice.so" );
	reinterpret_cast< void *(*)() >( GetModuleProcAddress( hModule, "TavokService_StartThread" ) )();

	ASSERT_TRUE( m_service.BConnectToService( 0 ) );
	EXPECT_TRUE( m_service.GetInstallUtils()->RemoveUninstallEntry( 1 ) );
	m_service.Shutdown();
	EXPECT_EQ( TakeCalls(), "started\n1 34 01000000\n" );

	reinterpret_cast< void ( * )() >( GetModuleProcAddress( hModule, "TavokService_Shutdown" ) )();
	UnloadModule( hModule );
}

TEST_F( ServiceBridge, FailsWithoutAUsableLibrary )
{
	// With a wait in each call, these would take a minute.
	const double flStart = Plat_FloatTime();
	for ( int i = 0; i < 30; i++ )
	{
		EXPECT_EQ( m_service.GetInstallUtils(), nullptr );
		EXPECT_EQ( m_service.GetProcessMonitor(), nullptr );
	}
	EXPECT_LT( Plat_FloatTime() - flStart, 50 ) << "the main loop does not wait for a service that is not there";

	EXPECT_FALSE( m_service.BEnsureServiceRunning() );
	InstallLibrary( "libcorestd_s.so" );
	EXPECT_FALSE( m_service.BConnectToService( 0 ) );
	EXPECT_FALSE( m_service.BEnsureServiceRunning() );
	EXPECT_THAT( ServiceLog(), HasSubstr( "Failed to get Tavok Service Start function" ) );
}
}  // namespace
