// The life of a session: logging on and off, losing the connection, and choosing the next server and transport.

#include "tests/clientdll/cm/sessionfixture.h"

#include "clientdll/engine/config/configstore.h"
#include "common/messages/msgprotobuf.h"
#include "common/settings/deployment.h"
#include "core0/system.h"
#include "core1/convar.h"
#include "tavokmessages_clientserver.pb.h"

#include <set>

using LogonRoad = CTransportFixture;
// Instantiates the suite once for TCP and once for UDP. The fixture's constructor forces the type
// on the session before a test body runs, so the first logon already uses it.
INSTANTIATE_FOR_BOTH_TRANSPORTS( LogonRoad );

// The service numbers the messages it has received from 0, so index 0 of ClientLogon is the first
// logon and index 1 is the one after the drop.
TEST_P( LogonRoad, LogsOnReconnectsAfterADropAndLogsOff )
{
	m_ui.LogOn( "alice" );
	EXPECT_EQ( Service( "session transport" ), BOverUDP() ? "udp" : "tcp" );
	EXPECT_EQ( std::to_string( m_ui.User().GetTavokID().ToUint64() ), m_strAliceID );
	const std::string strFirstSession = Service( "session id" );
	Settle();

	Service( "drop" );
	EXPECT_EQ( WaitForDisconnect( m_ui ), k_EResultNoConnection );
	EXPECT_TRUE( m_ui.User().BTryingToLogin() );
	// The first delay has a base of 15 seconds and is spread from half to one and a half times
	// that, so 22 seconds make the retry due or leave less than a second to wait.
	Advance( 22 );
	m_ui.WaitFor< BeginLogonRetry_t >();
	m_ui.WaitFor< TavokServersConnected_t >();
	// The first logon has no earlier session to name. The second must carry the id of the session
	// that was lost, which is why that id was kept before the drop.
	EXPECT_EQ( Service( "field ClientLogon 0 4" ), "absent" );
	EXPECT_EQ( Service( "field ClientLogon 1 4" ), strFirstSession );

	WaitForMessages( "ClientConnectionStats", 2 );
	EXPECT_EQ( Service( "field ClientConnectionStats 1 session" ), Service( "session id" ) );
	EXPECT_EQ( Service( "field ClientConnectionStats 1 account" ), m_strAliceID );
	EXPECT_EQ( Service( "bytes ClientConnectionStats 1 1" ), "0802100218002001" );  // 2 attempts, 2 successes, no failure, 1 drop
	EXPECT_EQ( Service( "fields ClientConnectionStats 1 2" ), "1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20" );

	m_ui.User().LogOff();
	EXPECT_EQ( WaitForDisconnect( m_ui ), k_EResultOK );
	WaitForMessages( "ClientLogOff" );
	ExpectNoReconnect();
	// One connection for the logon and one for the retry. A third would mean that the logoff had
	// started another attempt.
	EXPECT_EQ( Service( "get connections" ), "2" );
	EXPECT_EQ( Service( "get violations" ), "0" );
}

// Logs off at three stages: before the connection is up, between a refused logon and its
// repetition, and after the logon was sent. The user was never logged on, so each stage ends in a
// connect failure and not in a disconnect.
TEST_P( LogonRoad, ALogoffWhileLoggingOnIsFinalAndTheNextLogonWorks )
{
	auto LogOffAndExpectSilence = [&] {
		m_ui.User().LogOff();
		// Exactly one failure has to be there already, because TakeAll does not wait for one as
		// WaitFor does. None would leave the user interface without an answer, and two would mean
		// that the attempt had ended twice.
		EXPECT_THAT( m_ui.TakeAll< TavokServerConnectFailure_t >(), testing::SizeIs( 1 ) );
		ExpectNoReconnect();
	};

	// Before the connection is up.
	Service( "set tcp=swallow udp=swallow" );
	m_ui.BeginLogOn( "alice" );
	EXPECT_EQ( m_ui.User().GetLogonState(), k_ELogonStateLoggingOn );
	LogOffAndExpectSilence();
	Service( "set tcp=open udp=open" );
	EXPECT_EQ( Count( 5514 ), 0 );

	// While waiting to send the logon again.
	Service( "on ClientLogon reply ClientLogOnResponse 1=20" );
	// The answer is set with "on" and not "once", so it holds for every logon. Between the refusal
	// and the next sending the state falls back to not logged on, and the wait below looks for
	// that moment.
	m_ui.BeginLogOn( "alice" );
	WaitUntil( [&] { return m_ui.User().GetLogonState() == k_ELogonStateNotLoggedOn; } );
	LogOffAndExpectSilence();

	// Before the response, with a logon straight afterwards.
	Service( "on ClientLogon silence" );
	// Drops the logons recorded so far. Otherwise WaitForMessages would be satisfied by an old one
	// and the logoff could come before the new logon was sent.
	Service( "forget" );
	m_ui.BeginLogOn( "alice" );
	WaitForMessages( "ClientLogon" );
	// Without an action, this brings back the normal answer. It must follow the arrival of the
	// first logon, which is meant to stay unanswered, and precede the second, which has to
	// succeed.
	Service( "on ClientLogon" );
	m_ui.User().LogOff();
	WaitForConnectFailure( m_ui );
	m_ui.LogOn( "alice" );
	EXPECT_EQ( Count( 706 ), 0 );
}

// Over TCP, the connection would stay until the system gives it up, and every logon until then would be refused.
TEST_P( LogonRoad, ALogoffEndsWithoutTheCMsAnswer )
{
	m_ui.LogOn( "alice" );
	Settle();
	Service( "hang" );
	m_ui.User().LogOff();
	// Moves the clocks until the client gives up waiting, for at most 60 seconds. The result is
	// still k_EResultOK, since the user asked for the end.
	AdvanceUntil( [&] { return m_ui.BHasCallback( TavokServersDisconnected_t::k_iCallback ); }, 60 );
	EXPECT_EQ( WaitForDisconnect( m_ui ), k_EResultOK );
	m_ui.LogOn( "alice" );
}

TEST_P( LogonRoad, ReleasingTheUserLogsOffAndLeavesALogWithoutSecrets )
{
	Service( "account alice password=xyzzy-plugh" );
	m_ui.LogOn( "alice", "xyzzy-plugh" );
	// The user is already logged on here, so this call only adds its line to the log, which the
	// list below looks for.
	m_ui.BeginLogOn( "alice", "xyzzy-plugh" );

	// The connection ends before the CM has acknowledged all of these. The logoff is behind them.
	auto SendMany = []( CCMInterface &session ) {
		CProtoBufMsg< CMsgClientHeartBeat > msg( k_EMsgClientHeartBeat );
		for ( int i = 0; i < 50; i++ )
			session.BSendProtoBufMsg( msg );
	};
	// Queues the messages in one call on the main loop, so all 50 are ahead of the logoff that
	// Release causes.
	if ( BOverUDP() )
		Session( SendMany );
	m_ui.Release();
	WaitForMessages( "ClientLogOff" );

	const std::string strLog = ReadWholeFile( BasePath( "logs/connection_log.txt" ) );
	size_t iFound = 0;
	for ( const char *pchLine :
		{ "Log session started", "[0,0] SetTavokID( [U:2:0] )", "] Connect() starting connection (eNetQOSLevelLow, 127.0.0.1:",
			"] ConnectionCompleted() (127.0.0.1:", "] RecvMsgClientLogOnResponse() : [U:2:7] 'OK'",
			"] LogOn() called, but user already logging on.", "] LogOff()", "] AsyncDisconnect()", "[2,0] Log session ended" } )
	{
		// Each search starts where the previous text was found, so the lines must be present in
		// this order. The ASSERT ends the loop at the first one missing, since a search from npos
		// would report all later ones too.
		iFound = strLog.find( pchLine, iFound );
		ASSERT_NE( iFound, std::string::npos ) << pchLine << " is missing in\n" << strLog;
	}
	// Looks for the first part of the password only, so that a shortened copy of it would be found
	// as well.
	EXPECT_THAT( strLog, Not( HasSubstr( "xyzzy" ) ) );
}

// Uses the plain world and not the session fixture, because the engine lives in another process
// and its session cannot be reached from here.
struct LoadedLibrary : testing::Test, CWorld
{};

// The engine runs in a host that has opened the library as it is shipped, and this process is its user interface.
TEST_F( LoadedLibrary, LogsOnAndLogsOffWhenItsHostShutsItDown )
{
	Service( "account alice" );
	CChildProcess host( { BuiltPath( "engine_host" ), BuiltPath( "tavokclient.so" ) } );
	// Skips whatever else the host prints. Attaching before "ready" could find no engine yet.
	while ( host.ReadLine() != "ready" )
		continue;

	CClient ui = CClient::Attach();
	ui.LogOn( "alice" );
	EXPECT_EQ( Service( "field ClientLogon 0 5" ), "7" );  // the low half of the version that the host exports
	ui.Release();

	host.WriteLine( "shutdown" );
	WaitForMessages( "ClientLogOff" );
	EXPECT_EQ( Service( "get violations" ), "0" );
}

using Heartbeat = CTransportFixture;
INSTANTIATE_FOR_BOTH_TRANSPORTS( Heartbeat );

// The interval is long, so that only the moved clocks decide how many beats there are.
TEST_P( Heartbeat, EveryThirdBeatIsReliableAndOtherTrafficReplacesAll )
{
	// Returns one character for each interval: "-" for no beat, "!" for more than one, "R" for a
	// reliable beat and "u" for an unreliable one. The service forgets its messages before each
	// interval, so the count covers that interval alone.
	auto BeatsOfIntervals = [&]( int cIntervals, double flSeconds ) {
		std::string strBeats;
		for ( int i = 0; i < cIntervals; i++ )
		{
			Service( "forget" );
			WaitForFrame();  // an interval starts a moment after the service has the message
			Advance( flSeconds );
			for ( int iFrame = 0; iFrame < 3; iFrame++ )
				WaitForFrame();  // a busy machine spreads what is due over several frames
			Settle();            // reliable traffic: the next interval starts here
			strBeats += Count( 703 ) == 0                              ? "-"
				: Count( 703 ) > 1                                     ? "!"
				: Service( "field ClientHeartBeat 0 reliable" ) == "1" ? "R"
																	   : "u";
		}
		return strBeats;
	};

	Service( "set heartbeat=1000" );
	Service( "mute ClientLicenseList" );  // without licenses the client asks for no change lists, which would replace beats
	m_ui.LogOn( "alice" );
	Settle();
	// Beats 0 and 3 are reliable, and 1 and 2 are not. Over TCP the unreliable ones are left out,
	// which gives "R--R".
	EXPECT_EQ( BeatsOfIntervals( 4, 1000 ), BOverUDP() ? "RuuR" : "R--R" );
	// The clocks move 2400 seconds in all, but the traffic of Settle restarts the interval of 1000
	// after each 600, so no beat comes due.
	EXPECT_EQ( BeatsOfIntervals( 4, 600 ), "----" );

	// Now that the account number is known, it sets the phase: 7 modulo 3.
	Service( "drop" );
	WaitForDisconnect( m_ui );
	ReconnectNow( m_ui );
	m_ui.WaitFor< TavokServersConnected_t >();
	Settle();
	// Beat n of a connection is reliable when n modulo 3 equals the account number modulo 3. For 7
	// that is 1, so beat 0 is unreliable and beat 1 reliable. Before the first logon the number
	// counted as 0.
	EXPECT_EQ( BeatsOfIntervals( 2, 1000 ), BOverUDP() ? "uR" : "-R" );

	// A rate of 0 keeps the interval, and one that overflows 32 bits of microseconds becomes the longest there is.
	CSpewCapture spew;
	// Taken literally, a rate of 0 would make a beat due at once. It is reported instead, and the
	// 1000 seconds stay, so steps of 600 remain silent.
	Service( "send ClientSetHeartbeatRate struct u32:5 u32:0" );
	Settle();
	EXPECT_THAT( spew.Take(), HasSubstr( "nInGameRateSec > 0" ) );
	EXPECT_EQ( BeatsOfIntervals( 3, 600 ), "---" );
	Service( "send ClientSetHeartbeatRate struct u32:5 u32:3000" );
	Settle();
	EXPECT_EQ( BeatsOfIntervals( 3, 1500 ), "---" );
	// 3000 seconds are 3,000,000,000 microseconds, more than the 2,147,483,647 a signed 32-bit
	// number holds, so the interval becomes about 2147.5 seconds: 1500 is too short and 2148 just
	// enough. The count of beats goes on through the changes of rate: beats 2 and 3 are
	// unreliable, and beat 4 is reliable, as 4 modulo 3 is 1.
	EXPECT_EQ( BeatsOfIntervals( 3, 2148 ), BOverUDP() ? "uuR" : "--R" );
}

using Reconnect = CSessionFixture;

// Answers a logon with each number from 0 to 80 except two, which makes 79 failures. The 16 in the
// set must leave the user idle, and the other 63 must leave an attempt scheduled.
TEST_F( Reconnect, SixteenResultsEndTheSessionAndAllOthersTryAgain )
{
	const std::set< int > setFinal = { 5, 6, 7, 8, 34, 43, 49, 50, 57, 58, 59, 63, 65, 66, 69, 72 };
	CSpewCapture spew;  // results without a name are reported
	for ( int nResult = 0; nResult <= 80; nResult++ )
	{
		// The first is no failure, and the second sends the logon again without telling the user,
		// which the next test covers. Waiting for a connect failure would hang on either.
		if ( nResult == k_EResultOK || nResult == k_EResultServiceUnavailable )
			continue;
		Service( "once ClientLogon reply ClientLogOnResponse 1=" + std::to_string( nResult ) );
		m_ui.BeginLogOn( "alice" );
		EXPECT_EQ( WaitForConnectFailure( m_ui ), nResult );

		// Each logon took the place of the attempt that the one before had scheduled.
		EXPECT_EQ( m_ui.User().BTryingToLogin(), !setFinal.contains( nResult ) ) << "result " << nResult;
	}
}

TEST_F( Reconnect, ServiceUnavailableSendsTheLogonAgainOnTheSameConnection )
{
	Service( "once ClientLogon reply ClientLogOnResponse 1=20" );
	// Result 5 alone is one of those that end the session. Since field 10 says 20, the client must
	// wait and send again, so this refusal acts like the first.
	Service( "once ClientLogon reply ClientLogOnResponse 1=5 10=20" );  // the extended result counts
	m_ui.BeginLogOn( "alice" );
	WaitForMessages( "ClientLogon" );
	// Waiting for the first logon beforehand keeps the time of connecting out of this measure.
	// What remains are the two pauses before the second and third logon, and the user gets no
	// callback for either.
	EXPECT_GT( AdvanceUntil( [&] { return m_ui.User().BLoggedOn(); }, 100 ), 5 );
	EXPECT_EQ( Count( 5514 ), 3 );
	EXPECT_EQ( Service( "get connections" ), "1" );
	EXPECT_THAT( m_ui.TakeAll< TavokServerConnectFailure_t >(), IsEmpty() );
}

TEST_F( Reconnect, ALogonThatIsSentAgainCountsAsLoggingOn )
{
	Service( "once ClientLogon reply ClientLogOnResponse 1=20" );
	// The second logon stays unanswered, which holds the session between sending and response.
	// During the pause before it the state was not logged on, so the sending itself must set the
	// state back.
	Service( "once ClientLogon silence" );
	m_ui.BeginLogOn( "alice" );
	AdvanceUntil( [&] { return Count( 5514 ) == 2; }, 100 );
	EXPECT_EQ( m_ui.User().GetLogonState(), k_ELogonStateLoggingOn );
}

TEST_F( Reconnect, ServiceUnavailableDoesNotReviveASessionThatIsEnding )
{
	m_ui.LogOn( "alice" );
	// Both messages arrive together, so the second is handled while the session is already ending.
	// The result of the first must stand, and no logon may follow.
	Service( "batch { 757 1=6 } { 5500 struct u64:0 u32:0 u32:3 }" );
	EXPECT_EQ( WaitForDisconnect( m_ui ), k_EResultLoggedInElsewhere );
	ExpectNoReconnect();

	m_ui.LogOn( "alice" );
	// Both calls run in one function on the main loop, so nothing can come between the logoff and
	// the failure that is reported after it.
	Session( []( CCMInterface &session ) {
		session.LogOff();
		session.HandleLogOnFailure( k_EResultServiceUnavailable );
	} );
	EXPECT_EQ( WaitForDisconnect( m_ui ), k_EResultOK );
	ExpectNoReconnect();
}

// Over TCP, the refused connection stays open until the CM answers, or for ten seconds.
TEST_F( Reconnect, ANewLogonReplacesARefusedOneThatIsStillEnding )
{
	Session( []( CCMInterface &session ) { session.ForceConnectionType( k_EConnectionTypeTCP ); } );
	Service( "once ClientLogon reply ClientLogOnResponse 1=5; hang" );
	m_ui.BeginLogOn( "alice", "wrong" );
	// The second logon must not start before this state is reached, or it would meet a logon still
	// in progress and not one that is ending. The refusal is still reported to the user before the
	// new logon succeeds.
	WaitUntil( [&] { return Session( &CCMInterface::GetSessionState ) == k_ESessionStateRefused; } );
	m_ui.BeginLogOn( "alice" );
	EXPECT_EQ( WaitForConnectFailure( m_ui ), k_EResultInvalidPassword );
	m_ui.WaitFor< TavokServersConnected_t >();
}

TEST_F( Reconnect, ALogonWithoutResponseTimesOut )
{
	Service( "once ClientLogon silence" );
	m_ui.BeginLogOn( "alice" );
	WaitForMessages( "ClientLogon" );
	// After 100 seconds the client still waits, and after 180 it has given up, so the limit lies
	// between. A timeout is not final: ReconnectNow asserts that another attempt is scheduled.
	Advance( 100 );
	EXPECT_EQ( m_ui.User().GetLogonState(), k_ELogonStateLoggingOn );
	Advance( 80 );
	EXPECT_EQ( WaitForConnectFailure( m_ui ), k_EResultTimeout );
	ReconnectNow( m_ui );
	m_ui.WaitFor< TavokServersConnected_t >();
}

TEST_F( Reconnect, LoggedInElsewhereComesBackOnlyWhenTheConnectionIsNeeded )
{
	m_ui.LogOn( "alice" );
	Service( "log-off 6" );
	EXPECT_EQ( WaitForDisconnect( m_ui ), k_EResultLoggedInElsewhere );
	ExpectNoReconnect();

	// Asking for a reconnect is not enough after this result. The attempt fails as if the password
	// were wrong, and nothing more is scheduled until the session is told to keep connected.
	Session( &CCMInterface::ScheduleImmediateReconnect );
	EXPECT_EQ( WaitForConnectFailure( m_ui ), k_EResultInvalidPassword );
	EXPECT_FALSE( m_ui.User().BTryingToLogin() );

	Session( []( CCMInterface &session ) { session.SetKeepConnected( true, false ); } );
	// Seven seconds are enough here, while the ordinary first delay, with its base of 15, can take
	// up to 22.
	Advance( 7 );
	m_ui.WaitFor< TavokServersConnected_t >();
}

TEST_F( Reconnect, DelaysGrowAndAreShorterWhileAPriorityIsHeld )
{
	auto ExpectDelays = [&]( std::vector< int > vecSeconds ) {
		// Repeats the last value, so that one attempt beyond the table is checked too: the delay
		// must stay there and not grow or start again.
		vecSeconds.push_back( vecSeconds.back() );
		Session( [&]( CCMInterface &session ) {
			for ( size_t i = 0; i < vecSeconds.size(); i++ )
			{
				// The 2000 draws make it practically certain that both ends of the spread are
				// seen. For a base of 15, in whole seconds, the lowest draw must lie from 7 to 9
				// and the highest from 19.5 to 22.5.
				std::set< int64 > setDelays;
				for ( int iDraw = 0; iDraw < 2000; iDraw++ )
					setDelays.insert( session.GetReconnectDelayMicroSec( i + 1 ) / 1'000'000 );
				EXPECT_THAT( *setDelays.begin(), AllOf( Ge( vecSeconds[i] / 2 ), Le( vecSeconds[i] * 0.6 ) ) ) << i;
				EXPECT_THAT( *setDelays.rbegin(), AllOf( Ge( vecSeconds[i] * 1.3 ), Le( vecSeconds[i] * 1.5 ) ) ) << i;
			}
		} );
	};
	// The last delay can reach 900 * 1.5 = 1350 seconds. ExpectNoReconnect moves the clocks by
	// 1400 and relies on that being longer, so raise it if this table grows.
	ExpectDelays( { 15, 15, 30, 60, 60, 300, 300, 300, 600, 600, 600, 600, 900 } );
	m_ui.User().RaiseConnectionPriority( k_EConnectionPriorityMedium );
	ExpectDelays( { 5, 5, 5, 10, 10, 10, 20, 20, 20, 40, 60, 90, 120 } );
}

TEST_F( Reconnect, APriorityEndsWithItsPipeButThatOfTheTicketsDoesNot )
{
	auto Level = [&] { return Session( &CCMInterface::GetConnectionQoSLevel ); };
	m_ui.LogOn( "alice" );
	Settle();
	EXPECT_EQ( m_ui.User().RaiseConnectionPriority( k_EConnectionPriorityNone ), 0u );
	EXPECT_EQ( Level(), eNetQOSLevelLow );

	CClient first = m_ui.NewPipe( 480 );
	CClient second = m_ui.NewPipe( 481 );
	for ( CClient *pGame : { &first, &second } )
	{
		uint8 rgubTicket[1024];
		uint32 cubTicket;
		ASSERT_NE( pGame->User().GetAuthSessionTicket( rgubTicket, sizeof( rgubTicket ), &cubTicket ), k_hAuthTicketInvalid );
	}
	EXPECT_EQ( Level(), eNetQOSLevelMedium );

	const uint32 hPriority = first.User().RaiseConnectionPriority( k_EConnectionPriorityHigh );
	first.User().RaiseConnectionPriority( k_EConnectionPriorityHigh );
	// Only the first reset may have an effect. The repeated handle, 0 and two numbers that were
	// not handed out must be ignored, or the second high priority would be lost and the level
	// would fall.
	for ( uint32 hReset : { hPriority, hPriority, 0u, 1000u, ~0u } )
		first.User().ResetConnectionPriority( hReset );
	EXPECT_EQ( Level(), eNetQOSLevelHigh );

	// Ends the high priority that this pipe still held. The medium one came with the tickets and
	// belongs to the session, so it stays until SetKeepConnected takes it back.
	first.Release();
	EXPECT_EQ( Level(), eNetQOSLevelMedium );
	Session( []( CCMInterface &session ) { session.SetKeepConnected( false, true ); } );
	EXPECT_EQ( Level(), eNetQOSLevelLow );
}

TEST_F( Reconnect, AConnectThatFailsAtOnceIsReportedAndTriedAgain )
{
	auto SetCM = [&]( std::vector< netadr_t > vecCMs ) {
		Session( [&]( CCMInterface &session ) { session.GetCMChooser().SetCMList( vecCMs.data(), vecCMs.size() ); } );
	};
	// Keeps the address of the service before the lists below replace it, so that the last attempt
	// can succeed.
	const netadr_t adrService = Session( &CCMInterface::GetCMServerAddress );

	CSpewCapture spew;
	// This is the broadcast address, to which no connection can be opened, so the attempt fails
	// inside the call and not later through a callback from the network.
	SetCM( { netadr_t( 0xFFFFFFFF, 27017 ) } );
	m_ui.BeginLogOn( "alice" );
	EXPECT_EQ( WaitForConnectFailure( m_ui ), k_EResultNoConnection );
	EXPECT_THAT( spew.Take(), HasSubstr( "0 != m_hConnection" ) );

	// With no address at all there is nothing to try, yet the failure must be reported and the
	// next attempt scheduled just the same.
	SetCM( {} );
	ReconnectNow( m_ui );
	EXPECT_EQ( WaitForConnectFailure( m_ui ), k_EResultNoConnection );

	SetCM( { adrService } );
	ReconnectNow( m_ui );
	m_ui.WaitFor< TavokServersConnected_t >();
}

// Starts the world with another universe setting than the other tests, as the last resort is read
// from g_HostCMPublic.
struct PublicUniverse : CSessionFixture
{
	PublicUniverse() : CSessionFixture( { "universe=1" } ) {}
};

TEST_F( PublicUniverse, TheCMOfLastResortIsTriedOnceItsNameCanBeLookedUp )
{
	Session( []( CCMInterface &session ) {
		const netadr_t adrNobody( 0x7F000009, 9 );
		session.GetCMChooser().SetCMList( &adrNobody, 1 );
		session.ForceConnectionType( k_EConnectionTypeTCP );
	} );
	auto SetLastResort = []( const std::string &strHost ) { OnEngine( [&] { g_HostCMPublic.SetValue( strHost.c_str() ); } ); };

	// A name with an empty part between two dots cannot be looked up, so this attempt fails
	// without a usable address.
	SetLastResort( "no..name" );
	m_ui.BeginLogOn( "alice" );
	EXPECT_EQ( WaitForConnectFailure( m_ui ), k_EResultNoConnection );

	SetLastResort( "localhost:" + std::to_string( GetService().GetPort() ) );
	// The lookup may not be finished when an attempt needs it, so several can fail first. Each
	// round brings the next attempt forward while the user is still trying.
	WaitUntil( [&] {
		if ( m_ui.User().BTryingToLogin() )
			Session( &CCMInterface::ScheduleImmediateReconnect );
		return m_ui.User().BLoggedOn();
	} );
}

struct SeveralHosts : CSessionFixture
{
	SeveralHosts() : CSessionFixture( { "hosts=3" } ) {}

	// Appends 127.0.0.N to the session's list.
	void AddHost( uint32 nHost )
	{
		Session( [&]( CCMInterface &session ) {
			session.GetCMChooser().AddCMAddressIfAbsent( 0x7F000000 + nHost, GetService().GetPort() );
		} );
	}

	// Returns the host that gave the refusal.
	std::string RefuseNextLogonWithTryAnotherCM()
	{
		Service( "once ClientLogon reply ClientLogOnResponse 1=48" );
		m_ui.BeginLogOn( "alice" );
		EXPECT_EQ( WaitForConnectFailure( m_ui ), k_EResultTryAnotherCM );
		return Service( "session host" );
	}
};

TEST_F( SeveralHosts, TryAnotherCMMovesOnAndTheLastHostBringsAllBack )
{
	const std::string strFirst = RefuseNextLogonWithTryAnotherCM();
	// The braces evaluate from left to right, so the set holds the hosts of three refusals in a
	// row. Three different ones show that a refused host is not tried again while others remain.
	// After the third none is left, all return, and the next logon goes to the first.
	EXPECT_THAT(
		( std::set{ strFirst, RefuseNextLogonWithTryAnotherCM(), RefuseNextLogonWithTryAnotherCM() } ), testing::SizeIs( 3 ) );
	ReconnectNow( m_ui );
	m_ui.WaitFor< TavokServersConnected_t >();
	EXPECT_EQ( Service( "session host" ), strFirst );
}

// The first host is ahead of the third only if it has come back before the third was added.
TEST_F( SeveralHosts, ABadHostReturnsAfterFifteenMinutes )
{
	// A refused host stays away for 900 seconds. After 700 the third attempt finds only the new
	// host, 127.0.0.3. After 902 the first has already returned and stands before it.
	for ( auto [flSeconds, pchThirdAttempt] : { std::pair( 700, "127.0.0.3" ), std::pair( 902, "127.0.0.1" ) } )
	{
		Session( []( CCMInterface &session ) { session.GetCMChooser().SetCMList( NULL, 0 ); } );
		AddHost( 1 );
		AddHost( 2 );
		EXPECT_EQ( RefuseNextLogonWithTryAnotherCM(), "127.0.0.1" );
		// Cancels the attempt that the refusal scheduled. Otherwise it would come due while the
		// clocks move and use up a host.
		m_ui.User().LogOff();
		Advance( flSeconds );
		AddHost( 3 );
		EXPECT_EQ( RefuseNextLogonWithTryAnotherCM(), "127.0.0.2" );
		EXPECT_EQ( RefuseNextLogonWithTryAnotherCM(), pchThirdAttempt );
	}
}

// Does not force a transport, unlike the fixtures above, so that the client's own choice can be
// observed.
struct Transport : testing::Test, CWorld
{
	void SetUp() override
	{
		if ( GetCPUInformation().m_cPhysicalProcessors == 1 )
			GTEST_SKIP() << "a machine with one processor never prefers UDP";
		Service( "account alice" );
	}

	// Lets attempts time out, and returns how many failed before the one that logged on.
	static int CountFailuresUntilLoggedOn( CClient &client )
	{
		int cFailures = 0;
		client.BeginLogOn( "alice" );
		WaitUntil( [&] {
			// Handles one event in each round. A failure is counted and the next attempt brought
			// forward. While UDP is in use the clocks are pushed towards its timeout, and over TCP
			// they are left alone, so that the connection can complete.
			if ( !client.TakeAll< TavokServerConnectFailure_t >().empty() )
			{
				cFailures++;
				ReconnectNow( client );
			}
			else if ( OnSession( client, &CCMInterface::GetConnectionType ) == k_EConnectionTypeUDP )
			{
				Advance( 3 );
			}
			return client.User().BLoggedOn();
		} );
		return cFailures;
	}
};

TEST_F( Transport, FourUDPFailuresGiveTCPAndTheNextProcessGivesUpAfterOne )
{
	SetCommandLine( "" );
	Service( "set udp=swallow" );
	for ( int cFailuresExpected : { 4, 1 } )
	{
		// Each round has its own process, so the second can know of the first one's failures only
		// through what was stored on the machine. That brings the UDP attempts down from four to
		// one.
		RunHostProcess(
			[]( int cFailures ) {
				CClient ui = CClient::Global();
				EXPECT_EQ( CountFailuresUntilLoggedOn( ui ), cFailures );
			},
			cFailuresExpected );
		EXPECT_EQ( Service( "session transport" ), "tcp" );
	}

	// Half an hour over UDP makes the machine forget that.
	Service( "set udp=open" );
	CClient ui = CClient::Global();
	ui.LogOn( "alice" );
	EXPECT_EQ( Service( "session transport" ), "udp" );
	Settle();
	Advance( 1800 );
	WaitUntil( [] {
		// Starts as true, and true is also the default for a missing entry, so only a stored false
		// ends the wait.
		bool bTCPHasWorked = true;
		OnEngine( [&] {
			bTCPHasWorked =
				GTavokEngine().GetConfigStore().GetBool( k_EConfigStoreInstall, "Software\\Zorvo\\Tavok\\NCTF", true );
		} );
		return !bTCPHasWorked;
	} );
}

TEST_F( Transport, TwoTCPFailuresGiveUDPEvenWhenTCPIsAskedFor )
{
	Service( "set tcp=refuse" );
	CClient ui = CClient::Global();
	ui.BeginLogOn( "alice" );
	// Each refused attempt is followed at once by the next, so the third is the first that may go
	// over UDP. The command line is left as it is here, unlike in the test above.
	for ( int iFailure = 0; iFailure < 2; iFailure++ )
	{
		EXPECT_EQ( WaitForConnectFailure( ui ), k_EResultNoConnection );
		ReconnectNow( ui );
	}
	ui.WaitFor< TavokServersConnected_t >();
	EXPECT_EQ( Service( "session transport" ), "udp" );
}

using ServerLists = CSessionFixture;

TEST_F( ServerLists, ConsoleCommandsAndTheServicesListChooseTheCM )
{
	// Splits the line as the console would and calls the command directly. The cast requires the
	// name to be that of a command and not of a variable.
	auto Run = [&]( const char *pchLine ) {
		CConCommandArgs args;
		args.Tokenize( pchLine );
		static_cast< ConCommand * >( FindConCommandBase( args.GetCommand() ) )->Dispatch( 0, args );
	};
	auto NextCM = [&] { return Session( &CCMInterface::GetCMServerAddress ); };

	m_ui.LogOn( "alice" );
	const netadr_t adrService = NextCM();
	Service( "send ClientCMList 1=0x0A010203 2=27019" );
	Settle();
	// The new list is kept for later: a connection in use does not move to another address.
	EXPECT_EQ( NextCM(), adrService );

	CSpewCapture spew;
	Run( "async_disconnect" );
	EXPECT_EQ( WaitForDisconnect( m_ui ), k_EResultNoConnection );
	// The forced disconnect counts as a lost connection and schedules a retry. Logging off cancels
	// it, so the addresses read below are not changed by an attempt.
	m_ui.User().LogOff();

	Run( "cm_force_change 10.9.8.7" );
	EXPECT_THAT( spew.Take(), HasSubstr( "CM IP Forced to : 10.9.8.7:0 \nWarning - no port specified\n" ) );
	EXPECT_EQ( NextCM(), netadr_t( 0x0A090807, 0 ) );

	// Without an argument the command lifts the forced address, and the next choice comes from the
	// list that the service sent: 0x0A010203 is 10.1.2.3.
	Run( "cm_force_change" );
	EXPECT_EQ( NextCM(), netadr_t( 0x0A010203, 27019 ) );

	// A stored list belongs to the built-in list that it was meant to replace.
	OnEngine( [] { g_CMListBeta.SetValue( "10.0.0.1:5" ); } );
	// Empties the list in memory, so that the next choice has to load one. The stored list no
	// longer fits the changed built-in one, which is therefore used.
	Session( []( CCMInterface &session ) { session.GetCMChooser().SetCMList( NULL, 0 ); } );
	Run( "cm_force_change" );
	EXPECT_EQ( NextCM(), netadr_t( 0x0A000001, 5 ) );
}

TEST_F( ServerLists, ARoleKeepsItsAddressesUntilTheServiceNamesOthers )
{
	auto ContentServerPorts = [&]( const CClient &client ) {
		CUtlVector< netadr_t > vecServers;
		OnSession( client, [&]( CCMInterface &session ) { session.GetContentServerList( vecServers ); } );
		std::vector< int > vecPorts;
		for ( const netadr_t &adr : vecServers )
			vecPorts.push_back( adr.port );
		return vecPorts;
	};
	auto CountMasterServers = [&] {
		// A count that is still -1 shows that the call had no list to report, which differs from
		// an empty list.
		int cServers = -1;
		Session( [&]( CCMInterface &session ) { session.BGetGMSServerList( NULL, &cServers ); } );
		return cServers;
	};

	Service( "mute ClientServerList" );
	m_ui.LogOn( "alice" );
	EXPECT_EQ( CountMasterServers(), -1 );
	Service( "send ClientServerList 1={ 1=36 2=9 3=1 } 1={ 1=21 2=9 3=2 } 1={ 1=43 2=9 3=3 }*3 1={ 1=99 2=9 3=4 }" );
	// Roles 36 and 21 are named again, so their old addresses go: the content servers become 5 and
	// 7 and no longer 1. Role 43 is not named and keeps its three equal entries, and the empty
	// message after this changes nothing. The port 0x10008 is cut to 16 bits, which gives 8.
	Service( "send ClientServerList 1={ 1=36 2=9 3=5 } 1={ 1=21 2=9 3=6 } 1={ 1=36 2=9 3=7 } 1={ 1=21 2=9 3=0x10008 }" );
	Service( "send ClientServerList" );
	Settle();
	EXPECT_THAT( ContentServerPorts( m_ui ), ElementsAre( 5, 7 ) );
	EXPECT_EQ( Session( &CCMInterface::GetUFSServerAddress ), netadr_t( 9, 8 ) );
	EXPECT_EQ( CountMasterServers(), 3 );

	// The next engine's user starts with the stored content servers.
	m_ui.Release();
	EXPECT_THAT( ContentServerPorts( CClient::Local() ), ElementsAre( 5, 7 ) );
}
