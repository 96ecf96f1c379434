// Users, dispatch, results of calls and IClientUtils.

#include "clientdll/user/base/baseuser.h"
#include "core0/plattime.h"
#include "public/callbacks/utils.h"
#include "tests/clientdll/engine/enginefixture.h"

#include <array>
#include <set>
#include <sys/prctl.h>

using Engine = CEngineTest;

#pragma pack( push, 4 )
struct Sample_t
{
	static constexpr int k_iCallback = 9001;
	uint64 m_ulWide = 1ull << 40;
	uint16 m_rgusList[2] = { 5, 6 };
	char m_rgchName[4] = { 'f', 'u', 'l', 'l' };
};
DESCRIBE_CALLBACK( Sample_t, "Sample", CALLBACK_FIELD( uint64, m_ulWide ), CALLBACK_FIELD( uint16, m_rgusList ),
	CALLBACK_FIELD( char, m_rgchName ) );
#pragma pack( pop )

namespace
{
// An asynchronous call that runs until the test completes it.
class CPendingCall
{
public:
	explicit CPendingCall( const CClient &client ) : m_hUser( client.GetUser() )
	{
		OnEngine( [&] { m_hCall = ( new CJob( GTavokEngine().GetJobMgr() ) )->GetJobID(); } );
	}

	void Complete()
	{
		OnEngine( [&] {
			// The first pipe of an engine has the serial 2 and the index 1.
			GTavokEngine().PostAPICallResult( GTavokEngine().FindUser( m_hUser ), m_hCall, 0x20001, Sample_t() );
			CJob::DeleteJob( GTavokEngine().GetJobMgr().FindJob( m_hCall ) );
		} );
	}

	operator TavokAPICall_t() const { return m_hCall; }

private:
	HTavokUser m_hUser;
	TavokAPICall_t m_hCall = 0;
};
}  // namespace

TEST_F( Engine, AUserLivesWhileAnyPipeHoldsIt )
{
	CClient ui = CClient::Global();
	CRawClient first, second;
	EXPECT_EQ( first.Ask( "user local 1" ), "2" );
	EXPECT_EQ( first.Ask( "user local 4" ), "3" );
	EXPECT_EQ( first.Ask( "user attach 3" ), "3" );
	EXPECT_EQ( second.Ask( "user attach 2" ), "2" );

	first.Ask( "disconnect-user 3" );
	EXPECT_EQ( CountUsers(), 3 );
	first.Ask( "user attach 3" );
	first.Ask( "release" );
	WaitUntil( [] { return CountUsers() == 2; } );

	second.Ask( "disconnect-user 2" );
	EXPECT_EQ( CountUsers(), 1 );
	EXPECT_EQ( second.Ask( "user local 10" ), "4" );
}

TEST_F( Engine, ReportsRequestsThatMakeNoSenseAndGoesOn )
{
	CClient ui = CClient::Global();
	CRawClient raw;
	ASSERT_EQ( raw.Ask( "user local 4" ), "2" );

	const struct
	{
		const char *m_pchRequest;
		const char *m_pchReply;  // NULL for none
		const char *m_pchReport;
	} rgCases[] = {
		{ "u8:3 u8:1 u8:1", "0301000000", "CreateGlobalUser called twice" },
		{ "u8:3 u8:3 u8:8", "0303000000", "attempting to create a user of an unsupported account type." },
		{ "u8:3 u8:4 u32:99", "03", "Assertion Failed: pUser" },
		{ "u8:3 u8:5", "03", "Unknown connect type" },
		{ "u8:3", "03", "Unknown connect type" },
		{ "u8:4 u32:99", "04", "Assertion Failed: pUser" },
		{ "u8:1 u8:1 u32:99 u32:1", "01", "Assertion Failed: pBaseUser" },
		{ "u8:1 u8:1 u32:2 u32:1", "01", "Narrowing inPtr to toClass returned NULL." },
		{ "u8:1 u8:2 u32:1 u32:1", "01", "Narrowing inPtr to toClass returned NULL." },
		{ "u8:1 u8:14 u32:1 u32:1", NULL, "Interface type not found" },
		{ "u8:1 u8:25 u32:1 u32:1", NULL, "Interface type not found" },
		{ "u8:1 u8:4 u32:7 u32:1453", "0102000000", "k_EClientInterfaceUtils == ubClientInterface" },
	};

	// A new client user posts a callback in its first frame, and the notice of that may come between any two replies.
	const auto ReadReply = [&] {
		std::string strFrame;
		while ( ( strFrame = raw.Ask( "read" ) ) == "07" )
			continue;
		return strFrame;
	};

	CSpewCapture spew;
	for ( const auto &[pchRequest, pchReply, pchReport] : rgCases )
	{
		SCOPED_TRACE( pchRequest );
		raw.Ask( std::string( "frame " ) + pchRequest );
		raw.Ask( "frame u8:6" );
		if ( pchReply )
		{
			EXPECT_THAT( ReadReply(), testing::StartsWith( pchReply ) );
		}
		EXPECT_EQ( ReadReply(), "06" );
		EXPECT_THAT( spew.Take(), HasSubstr( pchReport ) );
	}
}

TEST_F( Engine, KeepsTheResultOfACallUntilItIsFetchedOnce )
{
	CClient ui = CClient::Local();
	CPendingCall call( ui );
	std::array< uint8, 2000 > result;
	result.fill( 0xEE );
	bool bFailed = true;
	auto BFetch = [&] { return ui.Utils().GetAPICallResult( call, result.data(), 24, Sample_t::k_iCallback, &bFailed ); };

	EXPECT_FALSE( ui.Utils().IsAPICallCompleted( call, &bFailed ) || bFailed );
	EXPECT_FALSE( BFetch() || bFailed );

	call.Complete();
	EXPECT_EQ( ui.WaitFor< TavokAPICallCompleted_t >().m_hAsyncCall, call );
	EXPECT_TRUE( ui.Utils().IsAPICallCompleted( call, &bFailed ) && !bFailed );
	EXPECT_TRUE( BFetch() && !bFailed );
	EXPECT_EQ( std::string( result.begin() + 12, result.begin() + 25 ), std::string( "full\0\0\0\0\0\0\0\0\xEE", 13 ) );

	EXPECT_TRUE( !BFetch() && bFailed );
	EXPECT_TRUE( ui.Utils().IsAPICallCompleted( call, &bFailed ) && bFailed );

	// Inside the engine, where the caller's buffer is not zeroed first: the padding ends at 1,024 bytes.
	CPendingCall second( ui );
	second.Complete();
	OnEngine( [&] { GTavokEngine().GetAPICallResult( second, result.data(), result.size(), Sample_t::k_iCallback, &bFailed ); } );
	EXPECT_EQ( result[1023], 0 );
	EXPECT_EQ( result[1024], 0xEE );
}

TEST_F( Engine, AResultFetchedAsAnotherKindHasFailedForGood )
{
	CClient ui = CClient::Local();
	CPendingCall call( ui );
	call.Complete();

	Sample_t result;
	for ( int iCallback : { 9002, Sample_t::k_iCallback } )
	{
		bool bFailed = false;
		EXPECT_TRUE( CClient::Engine().GetAPICallResult( ui.GetPipe(), call, &result, sizeof( result ), iCallback, &bFailed ) );
		EXPECT_TRUE( bFailed );
	}
	EXPECT_EQ( ui.Utils().GetAPICallFailureReason( call ), 3 );
	EXPECT_EQ( ui.Utils().GetAPICallFailureReason( call ), 2 );
}

TEST_F( Engine, LogsTheFieldsOfTheSelectedCallbacks )
{
	CClient ui = CClient::Local();
	const std::string strLog =
		"Callback Sample (9001):\n- m_ulWide = 1099511627776\n- m_rgusList[0] = 5\n- m_rgusList[1] = 6\n- m_rgchName: \"full\"\n";
	const std::pair< const char *, std::string > rgCases[] = {
		{ "log_callbacks 9000", "" },
		{ "log_callbacks 9001", strLog },
		{ "log_callbacks 720 700", strLog },
		{ "log_callbacks 9002 9005", "" },
		{ "log_callbacks 1 9001", strLog },
	};

	CSpewCapture spew;
	for ( const auto &[pchLine, strExpected] : rgCases )
	{
		RunConsoleLine( pchLine );
		OnEngine( [] { GTavokEngine().PostCallbackToAllUsers( Sample_t() ); } );
		EXPECT_EQ( spew.Take(), strExpected ) << pchLine;
	}
	RunConsoleLine( "log_callbacks" );
	EXPECT_THAT( spew.Take(), HasSubstr( "usage: \"log_callbacks" ) );
}

TEST_F( Engine, WarnsEveryUserOfALowBatteryOnceAMinute )
{
	CClient first = CClient::Local(), second = CClient::Local( k_EAccountTypeAnonUser );
	EXPECT_EQ( first.Utils().GetCurrentBatteryPower(), 255 );
	RunConsoleLine( "batterypercent 57" );
	EXPECT_EQ( first.Utils().GetCurrentBatteryPower(), 57 );

	RunConsoleLine( "batterytime 9" );
	EXPECT_EQ( first.WaitFor< LowBatteryPower_t >().m_nMinutesBatteryLeft, 9 );
	EXPECT_EQ( second.WaitFor< LowBatteryPower_t >().m_nMinutesBatteryLeft, 9 );
	Advance( 30 );
	EXPECT_EQ( first.TakeAll< LowBatteryPower_t >().size(), 0u );
	Advance( 31 );
	EXPECT_EQ( first.TakeAll< LowBatteryPower_t >().size(), 1u );

	RunConsoleLine( "batterytime 10" );
	Advance( 61 );
	EXPECT_EQ( first.TakeAll< LowBatteryPower_t >().size(), 0u );
}

TEST_F( Engine, FrequentReportsOfInputDoNotPutOffItsOwnCheckForActivity )
{
	CClient ui = CClient::Local();
	for ( int i = 0; i < 20; i++ )
	{
		ui.User().SetComputerInUse();
		Advance( 0.5 );
	}
	EXPECT_LT( ui.Utils().GetSecondsSinceAppActive(), 5u );
}

TEST_F( Engine, TheServersClockRunsOnFromWhenItWasSet )
{
	// With the clocks stopped, the times are exact. No frame is needed.
	Plat_MoveClocks( 0, 0 );
	CTavokEngine &engine = GTavokEngine();
	engine.SetServerRealTime( 1282755084 );
	engine.SetComputerActive();
	EXPECT_EQ( engine.GetServerTimeAsDouble(), 0.0 );

	Plat_MoveClocks( 0, 12.9 );
	EXPECT_EQ( engine.GetServerRealTime(), 1282755084u + 12 );
	EXPECT_NEAR( engine.GetServerTimeAsDouble(), 12.9, 0.001 );
	EXPECT_EQ( engine.GetSecondsSinceComputerActive(), 12u );
}

TEST_F( Engine, RemembersTheCountryAcrossItsLives )
{
	{
		CClient ui = CClient::Local();
		EXPECT_STREQ( ui.Utils().GetIPCountry(), "" );
		OnEngine( [] { GTavokEngine().SetIPCountry( "ABCDEFGHIJKL" ); } );
	}
	EXPECT_STREQ( CClient::Local().Utils().GetIPCountry(), "ABCDEFGHI" );
}

TEST_F( Engine, KnowsItsFoldersAndPutsItsOwnOnThePathOnce )
{
	const std::string strPath = getenv( "PATH" );
	CClient::Global();
	CClient ui = CClient::Global();
	EXPECT_EQ( ui.Utils().GetInstallPath() + std::string( "/test_clientdll_engine" ), BuiltPath( "test_clientdll_engine" ) );
	EXPECT_EQ( getenv( "PATH" ), ui.Utils().GetInstallPath() + ( ':' + strPath ) );
	EXPECT_EQ( ui.Utils().GetUserBaseFolderInstallImage(), BasePath() );
	EXPECT_EQ( ui.Utils().GetManagedContentRoot(), BasePath() + "\\TavokApps" );
}

TEST_F( Engine, ReportsTheErrorServerOnlyIfItsAddressIsComplete )
{
	CClient ui = CClient::Local();
	uint32 unIP;
	uint16 usPort;
	RunConsoleLine( "@AddressCSER 10.0.0.5:27013" );
	EXPECT_TRUE( ui.Utils().GetCSERIPPort( &unIP, &usPort ) && unIP == 0x0A000005 && usPort == 27013 );
	RunConsoleLine( "@AddressCSER 10.0.0.5" );
	EXPECT_TRUE( !ui.Utils().GetCSERIPPort( &unIP, &usPort ) && unIP == 0 && usPort == 0 );
}

TEST_F( Engine, AsksTheGamesThatRegisteredTheirProcessToShutDown )
{
	CClient ui = CClient::Global();
	EXPECT_FALSE( ui.Utils().SignalAppsToShutDown() );

	CHostProcess game( [] {
		setenv( "TavokAppId", "480", 1 );
		CClient client = CClient::Attach();
		TellParent( "running" );
		client.WaitFor< TavokShutdown_t >();
	} );
	EXPECT_EQ( game.Hear(), "running" );
	OnEngine( [] { EXPECT_TRUE( GTavokEngine().BAppIDHasPipe( 480 ) ); } );
	EXPECT_TRUE( ui.Utils().SignalAppsToShutDown() );
	game.Join();

	EXPECT_FALSE( ui.BHasCallback( TavokShutdown_t::k_iCallback ) );
	OnEngine( [] { EXPECT_FALSE( GTavokEngine().BAppIDHasPipe( 480 ) ); } );
}

TEST_F( Engine, TheCallTraceNamesTheCallsAndTheOtherCommandsPrint )
{
	CClient ui = CClient::Local( k_EAccountTypeAnonUser );
	ui.LogOnAnonymously();

	CSpewCapture spew;
	RunConsoleLine( "net_msgdump" );
	EXPECT_THAT( spew.Take(), HasSubstr( "ClientLogon" ) );
	RunConsoleLine( "mem_stats" );
	EXPECT_THAT( spew.Take(), HasSubstr( " blocks allocated for " ) );

	RunConsoleLine( "log_ipc verbose GetCellID" );
	ui.Utils().GetCellID();
	EXPECT_THAT( spew.Take(), HasSubstr( "IClientUtils::GetCellID(" ) );
}

TEST_F( Engine, TheCallTraceFindsAGameByTheNameOfItsProcess )
{
	CClient ui = CClient::Global();
	CSpewCapture spew;
	RunConsoleLine( "log_ipc verbose chess" );
	RunHostProcess( [] {
		prctl( PR_SET_NAME, "chess" );
		CClient::Attach().Utils().GetCellID();
	} );
	EXPECT_THAT( spew.Take(), testing::ContainsRegex( " chess:[0-9]+ > IClientUtils::GetCellID" ) );
}

TEST( ConsoleCommands, HaveNamesOfTheirOwn )
{
	std::set< std::string > setNames;
	for ( ConCommandBase *pBase = GetConCommandList(); pBase; pBase = pBase->GetNext() )
		EXPECT_TRUE( setNames.insert( pBase->GetName() ).second ) << pBase->GetName();
	EXPECT_TRUE( setNames.contains( "net_msgdump" ) );
}

TEST_F( Engine, TheTestCommandsDropTheConnectionAndFailTheNextOne )
{
	CClient ui = CClient::Local( k_EAccountTypeAnonUser );
	RunConsoleLine( "test_failnextconnect" );
	ui.BeginLogOnAnonymously();
	EXPECT_EQ( ui.WaitFor< TavokServerConnectFailure_t >().m_eResult, k_EResultNoConnection );

	ui.LogOnAnonymously();
	RunConsoleLine( "test_dropcon" );
	ui.WaitFor< TavokServersDisconnected_t >();
}
