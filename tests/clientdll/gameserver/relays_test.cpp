// What is passed between a host and the service without being read: coordinator messages, game stats, content requests.

#include "tests/clientdll/gameserver/serverworld.h"

#include "clientdll/gameserver/clientgamestats.h"
#include "clientdll/gameserver/contentserver.h"
#include "clientdll/gameserver/gamecoordinator.h"
#include "core0/validator.h"
#include "core1/convar.h"
#include "public/callbacks/user.h"

using namespace std::literals;

namespace
{
// Each test scripts the service with short text commands, makes calls as a game would, and then
// compares callbacks, results and the messages the service received. Coordinator, GameStats and
// the plain world used as ContentServer all start from a server of app 480 that is not logged on,
// so a test calls LogOn itself unless it needs the logged-off state. Settle or a wait for a
// callback stands between a cause and its check, because the effects do not arrive within the
// call. Callbacks compared as raw bytes also pin the layout that a game sees.
struct Coordinator : CServerWorld
{
	static IClientGameCoordinator &RelayOf( const CClient &client )
	{
		return client.Get( &IClientEngine::GetIClientGameCoordinator );
	}

	// The next message as "type:payload", or else the result.
	static std::string Retrieve( const CClient &client, AppId_t nAppID, int cubRoom = 100 )
	{
		char rgchPayload[100];
		// The size starts at 1 so that the check below can tell a call that clears it on failure
		// from one that leaves it alone.
		uint32 unType = 0, cubPayload = 1;
		// The caller chooses cubRoom to play a game with a small buffer; it must stay within the
		// 100 bytes that really exist.
		const uint32 eResult = RelayOf( client ).RetrieveMessage( nAppID, &unType, rgchPayload, cubRoom, &cubPayload );
		if ( eResult == k_EGCResultOK )
			return std::to_string( unType ) + ":" + std::string( rgchPayload, cubPayload );
		EXPECT_EQ( cubPayload, 0u );
		return std::to_string( eResult );
	}

	// A second pipe to the host's user, bound to app 480. On it app 0 means 480, while m_host has
	// no app of its own and must name one.
	CClient m_game = m_host.NewPipe( k_nApp );
};
}  // namespace

TEST_F( Coordinator, MessagesWaitInOrderUntilTheGameHasRoomForThem )
{
	Service( "set coordinator=echo" );
	// The same call succeeds after the logon, so this result comes from the missing session alone.
	EXPECT_EQ( RelayOf( m_game ).SendMessage( 0, 7, "x", 1 ), k_EGCResultNotLoggedOn );
	LogOn();
	// App 0 on the host's pipe names no app, and an empty payload is refused even on the game's
	// pipe.
	EXPECT_EQ( RelayOf( m_host ).SendMessage( 0, 7, "x", 1 ), k_EGCResultInvalidMessage );
	EXPECT_EQ( RelayOf( m_game ).SendMessage( 0, 7, "", 0 ), k_EGCResultInvalidMessage );

	EXPECT_EQ( RelayOf( m_game ).SendMessage( 0, 7, "first", 5 ), k_EGCResultOK );
	EXPECT_EQ( RelayOf( m_host ).SendMessage( k_nApp, 8, "and second", 10 ), k_EGCResultOK );
	// Both callbacks report 5 bytes, since "first" is still the oldest message when the 10 bytes
	// of "and second" are queued.
	EXPECT_EQ( m_game.WaitFor< GCMessageQueued_t >().m_cubOldestMessage, 5u );
	EXPECT_EQ( m_game.WaitFor< GCMessageQueued_t >().m_cubOldestMessage, 5u );
	// The host sent the second message, yet the news of the reply goes only to the pipe of the
	// app.
	EXPECT_FALSE( m_host.BHasCallback( 1701 ) );
	// Without a chosen coordinator the message carries fields 1 to 3 and no name in field 5.
	EXPECT_EQ( Service( "fields ClientToGC 0" ), "1 2 3" );

	uint32 cubMessage = 0;
	// Four bytes of room are too few for "first": the result is 2 and the message stays at the
	// head of the queue. Five bytes are enough, as no NUL is added.
	EXPECT_EQ( Retrieve( m_game, 0, 4 ), "2" );
	EXPECT_TRUE( RelayOf( m_game ).IsMessageAvailable( 0, &cubMessage ) && cubMessage == 5 );
	EXPECT_EQ( Retrieve( m_game, 0, 5 ), "7:first" );
	// Both pipes draw from one queue per app, so the host can take the message that the game has
	// not read.
	EXPECT_EQ( Retrieve( m_host, k_nApp ), "8:and second" );
	EXPECT_EQ( Retrieve( m_game, 0 ), "1" );
	// An empty queue must also set the size back to 0; it still holds 5 from the call above.
	EXPECT_FALSE( RelayOf( m_game ).IsMessageAvailable( 0, &cubMessage ) || cubMessage != 0 );

	Service( "set coordinator=fail" );
	RelayOf( m_host ).SendMessage( k_nApp, 7, "x", 1 );
	m_game.WaitFor< GCSendFailed_t >();
	EXPECT_FALSE( m_host.BHasCallback( 1702 ) );
}

TEST_F( Coordinator, OnlyMessagesOfTheServedAppAndTheChosenCoordinatorAreKept )
{
	LogOn();
	// The first message is for app 490, which this server does not serve, and the second names a
	// coordinator that nobody chose. Only type 3 is kept, and since it has no payload it can be
	// retrieved with no room at all.
	Service( R"(batch { 5453 1=490 2=1 3="other app" } { 5453 1=480 2=2 3="named" 5="beta" } { 5453 1=480 2=3 })" );
	Settle();
	EXPECT_EQ( Retrieve( m_game, 490 ), "1" );
	EXPECT_EQ( Retrieve( m_game, 0, 0 ), "3:" );

	// With "beta" chosen the rule turns round: the unnamed type 4 is dropped and the named type 5
	// is kept. Messages sent from now on carry the name too.
	OnEngine( [] { static_cast< ConVar * >( FindConCommandBase( "@GCNameOverride" ) )->SetValue( "beta" ); } );
	Service( R"(batch { 5453 1=480 2=4 3="unnamed" } { 5453 1=480 2=5 3="named" 5="beta" })" );
	RelayOf( m_game ).SendMessage( 0, 7, "x", 1 );
	Settle();
	EXPECT_EQ( Retrieve( m_game, 0 ), "5:named" );
	EXPECT_EQ( Fields( 5452, { "5" } ), "beta" );
}

TEST_F( Coordinator, AGameThatRepeatsItsMessageDoesNotFloodAServiceThatRefusesLogons )
{
	// The server time is read inside the engine, which is where the clock that the test advances
	// belongs.
	auto Now = [] {
		uint64 ulNow = 0;
		OnEngine( [&] { ulNow = CSTime::LServerTimeCur(); } );
		return ulNow;
	};
	LogOn();
	// The refusal must be in place before the connection drops, or the first reconnect would
	// succeed and no failure would ever be reported.
	Service( "on ClientLogon reply ClientLogOnResponse 1=2" );
	Service( "drop" );
	m_host.WaitFor< TavokServersDisconnected_t >();
	const uint64 ulStart = Now();
	for ( int iAttempt = 0; iAttempt < 2; iAttempt++ )
	{
		// The condition itself sends, so the game repeats its message at each check for as long as
		// the wait lasts.
		WaitUntil( [&] {
			EXPECT_EQ( RelayOf( m_game ).SendMessage( 0, 7, "x", 1 ), k_EGCResultNotLoggedOn );
			return m_host.BHasCallback( TavokServerConnectFailure_t::k_iCallback );
		} );
		// Takes the callback off the queue; otherwise the second round would find it at once and
		// measure only one attempt.
		m_host.WaitFor< TavokServerConnectFailure_t >();
	}
	// Two failures must lie at least 2,000,000 units of the clock apart from the start, however
	// often the game called in between.
	EXPECT_GE( Now() - ulStart, 2'000'000u );
}

TEST_F( Coordinator, APlayersMessagesLastAsLongAsTheGameRuns )
{
	Service( "account alice" );
	// The game's pipe goes before the host that it was made from. This story needs a player's
	// client instead of the server.
	m_game.Release();
	m_host.Release();
	CClient ui = CClient::Global();
	ui.LogOn( "alice" );
	auto Deliver = [&]( int nType ) {
		Service( "@alice send ClientFromGC 1=490 3=\"x\" 2=" + std::to_string( nType ) );
		Settle( "@alice" );
	};

	// No game of app 490 runs yet, so message 1 is not kept.
	Deliver( 1 );
	EXPECT_EQ( Retrieve( ui, 490 ), "1" );
	// The child plays the game: it attaches, declares itself app 490, hears of a message and then
	// stays alive until the parent speaks to it.
	CHostProcess game( [] {
		CClient client = CClient::Attach();
		client.Utils().SetAppIDForCurrentPipe( 490, true );
		client.WaitFor< GCMessageQueued_t >();
		HearParent();
	} );
	// The engine must know that the game runs before message 2 is sent, or that message would be
	// lost like the first.
	ui.WaitFor< GameRunningChanged_t >();
	Deliver( 2 );
	Deliver( 3 );
	EXPECT_EQ( Retrieve( ui, 490 ), "2:x" );

	// What is left is not for another account.
	Service( "account bob" );
	ui.LogOff();
	ui.LogOn( "bob" );
	EXPECT_EQ( Retrieve( ui, 490 ), "1" );
	// Message 4 arrives for bob while the game still runs, and its end must clear it from the
	// queue.
	Service( "@bob send ClientFromGC 1=490 2=4" );
	Settle( "@bob" );
	game.Tell( "quit" );
	game.Join();
	// Waiting for the end of the game, and not just of the process, makes sure that the engine has
	// noticed it before the queue is read.
	EXPECT_TRUE( ui.WaitFor< GameRunningChanged_t >().m_bEnded );
	EXPECT_EQ( Retrieve( ui, 490 ), "1" );
}

namespace
{
struct GameStats : CServerWorld
{
	// Waits for the call's own result, so the session is open when this returns. The arguments
	// come back in the service's record as "1 77 480 1000".
	uint64 Begin()
	{
		return m_host.WaitForResult< GameStatsSessionStarted_t >( m_stats.GetNewSession( 1, 77, k_nApp, 1000 ) ).m_ulSessionID;
	}

	EResult End( uint64 ulSession )
	{
		return m_host.WaitForResult< GameStatsSessionEnded_t >( m_stats.EndSession( ulSession, 2000, -1 ) ).m_eResult;
	}

	// With a score unless that is 0.
	uint64 NewRow( uint64 ulSession, const char *pchTable, int nScore )
	{
		// Row numbers count up from 1, so 0 shows that none was given.
		uint64 ulRow = 0;
		EXPECT_EQ( m_stats.AddNewRow( &ulRow, ulSession, pchTable ), k_EResultOK );
		// A score of 0 leaves the row without attributes, which is the state that a commit of
		// outstanding rows refuses.
		if ( nScore )
			m_stats.AddRowAttributeInt( ulRow, "score", nScore );
		return ulRow;
	}

	// The base class is built first, so m_host exists when this reference is taken.
	IClientGameStats &m_stats = m_host.Get( &IClientEngine::GetIClientGameStats );
};
}  // namespace

TEST_F( GameStats, RowsAndAttributesReachTheServiceInTheOrderOfTheirFirstUse )
{
	LogOn();
	const uint64 ulSession = Begin();
	// The callback holds 8 bytes of session, 4 of result and 4 for the collecting flag with its
	// padding. The suffix s matters: a plain literal would add its NUL as a seventeenth byte.
	EXPECT_EQ( m_host.WaitForBytes( 2001 ), Wire( uint64( 9001 ), 1, "\1\0\0\0"s ) );
	EXPECT_EQ( Service( "play-session 9001 begin" ), "1 77 480 1000" );

	const uint64 ulRow = NewRow( ulSession, "kills", 7 );
	m_stats.AddRowAttributeInt( ulRow, "Who", 1 );
	m_stats.AddRowAttributeFloat( ulRow, "speed", 1.5f );
	m_stats.AddRowAttributeInt64( ulRow, "big", -1 );
	// Names match without regard to case. "WHO" replaces the value and even the type of "Who", but
	// the place and the spelling of the first use remain.
	m_stats.AddRowAttributeString( ulRow, "WHO", "bob" );
	EXPECT_EQ( m_stats.CommitRow( ulRow ), k_EResultOK );
	// A committed row is gone, so its number is not found a second time.
	EXPECT_EQ( m_stats.CommitRow( ulRow ), k_EResultFileNotFound );

	// The empty row holds up the one behind it.
	NewRow( ulSession, NULL, 1 );
	const uint64 ulEmptyRow = NewRow( ulSession, "b", 0 );
	// "kills", the row without a table name, "b" and "c" are rows 1 to 4.
	EXPECT_EQ( NewRow( ulSession, "c", 3 ), 4u );
	EXPECT_EQ( m_stats.CommitOutstandingRows( ulSession ), k_EResultInvalidState );
	// An empty text is still an attribute, and it is enough to let "b" and then "c" go.
	m_stats.AddRowAttributeString( ulEmptyRow, "note", "" );
	EXPECT_EQ( m_stats.CommitOutstandingRows( ulSession ), k_EResultOK );

	m_stats.AddSessionAttributeString( ulSession, "map", "docks" );
	m_stats.AddSessionAttributeInt( ulSession, "deaths", -2 );
	m_stats.AddSessionAttributeFloat( ulSession, "length", 0.5f );
	m_stats.AddSessionAttributeInt64( ulSession, "id", 1ll << 40 );
	EXPECT_EQ( End( ulSession ), k_EResultOK );
	// Session and result only, 12 bytes in all.
	EXPECT_EQ( m_host.WaitForBytes( 2002 ), Wire( ulSession, 1 ) );
	EXPECT_EQ( Service( "play-session 9001 rows" ),
		R"("kills" score=7 Who="bob" speed=f32:1.5 big=i64:-1; "" score=1; "b" note=""; "c" score=3)" );
	EXPECT_EQ( Service( "play-session 9001 end" ), R"(2000 -1 map="docks" deaths=-2 length=f32:0.5 id=i64:1099511627776)" );
	EXPECT_EQ( End( ulSession ), k_EResultFileNotFound );
}

TEST_F( GameStats, ARowSurvivesNewSessionsAndIsDroppedAfterItsOwn )
{
	LogOn();
	const uint64 ulSession = Begin();
	const uint64 ulEarlyRow = NewRow( ulSession, "early", 1 ), ulLateRow = NewRow( ulSession, "late", 2 );
	// Forty more sessions must not disturb the numbers of rows that are still held.
	for ( int iSession = 0; iSession < 40; iSession++ )
		Begin();
	EXPECT_EQ( m_stats.CommitRow( ulEarlyRow ), k_EResultOK );
	End( ulSession );
	// The session is gone but its row is not yet: an attribute is still accepted. The commit looks
	// for the session, fails and drops the row, so the next attribute finds nothing.
	EXPECT_EQ( m_stats.AddRowAttributeInt( ulLateRow, "more", 1 ), k_EResultOK );
	EXPECT_EQ( m_stats.CommitRow( ulLateRow ), k_EResultFileNotFound );
	EXPECT_EQ( m_stats.AddRowAttributeInt( ulLateRow, "more", 1 ), k_EResultFileNotFound );
	Settle();
	EXPECT_EQ( Service( "count ClientOGSWriteRow" ), "1" );
}

TEST_F( GameStats, ASessionThatIsNotCollectedSendsOnlyItsReports )
{
	Service( "set collecting=0" );
	LogOn();
	const uint64 ulSession = Begin();
	// A game need not care whether its session is collected: the commit succeeds although nothing
	// is sent.
	EXPECT_EQ( m_stats.CommitRow( NewRow( ulSession, "kills", 1 ) ), k_EResultOK );
	EXPECT_EQ( m_stats.ReportString( ulSession, 3, "%d by %s", 7, "bob" ), k_EResultOK );
	EXPECT_EQ( m_stats.ReportStringAccumulated( ulSession, 4, "again" ), k_EResultOK );
	EXPECT_EQ( m_stats.ReportBugScreenshot( ulSession, "stuck", 0, NULL ), k_EResultOK );
	EXPECT_EQ( End( ulSession ), k_EResultOK );

	Settle();
	EXPECT_EQ( Service( "count ClientOGSWriteRow" ) + Service( "count ClientOGSEndSession" ), "00" );
	// Field 1 is 0 for a plain report and 1 for an accumulated one. The format travels unexpanded,
	// and its arguments follow in field 5 as 4 bytes for 7 and "bob" with its NUL.
	EXPECT_EQ( Fields( 5556, { "1", "2", "3", "4" }, 0 ), "0 9001 3 %d by %s" );
	EXPECT_EQ( GetService().AskBytes( "bytes ClientOGSReportString 0 5" ), Wire( 7, "bob" ) );
	EXPECT_EQ( Fields( 5556, { "1", "3", "5.size" }, 1 ), "1 4 0" );
	EXPECT_EQ( Fields( 5557, { "1", "2", "3.size" } ), "9001 stuck 0" );
}

TEST_F( GameStats, BadArgumentsAreRefused )
{
	LogOn();
	const uint64 ulSession = Begin();
	const std::string str512( 512, 'x' ), str513( 513, 'x' ), strPicture( 4 << 20, 'p' ), strLarger = strPicture + 'p';
	uint64 ulRow = 0;
	// The calls run in order while the table is filled; each second value is the expected result.
	// A NULL text for unknown session 5 gives 8 and not 9, so arguments are checked before the
	// session. A text may have 512 characters, but a "%s" argument counts its NUL: 511 characters
	// pass and 512 do not. A picture may have 4 << 20 bytes and not one more.
	const std::pair< EResult, int > rgCases[] = {
		{ m_stats.AddSessionAttributeInt( ulSession, NULL, 1 ), 8 },
		{ m_stats.AddSessionAttributeString( 5, "name", NULL ), 8 },
		{ m_stats.AddSessionAttributeInt( 5, "name", 1 ), 9 },
		{ m_stats.AddNewRow( &ulRow, 5, "table" ), 9 },
		{ m_stats.CommitOutstandingRows( 5 ), 9 },
		{ m_stats.ReportString( 5, 0, "" ), 9 },
		{ m_stats.ReportString( ulSession, 0, str512.c_str() ), 1 },
		{ m_stats.ReportString( ulSession, 0, str513.c_str() ), 8 },
		{ m_stats.ReportString( ulSession, 0, "%s", str512.c_str() + 1 ), 1 },
		{ m_stats.ReportString( ulSession, 0, "%s", str512.c_str() ), 8 },
		{ m_stats.ReportBugScreenshot( ulSession, str512.c_str(), strPicture.size(), strPicture.data() ), 1 },
		{ m_stats.ReportBugScreenshot( ulSession, "", strLarger.size(), strLarger.data() ), 8 },
		{ m_stats.ReportBugScreenshot( ulSession, str513.c_str(), 0, NULL ), 8 },
		{ m_stats.ReportBugScreenshot( ulSession, NULL, 0, NULL ), 8 },
	};
	for ( const auto &row : rgCases )
		EXPECT_EQ( row.first, row.second ) << "row " << &row - rgCases;
	// The refused AddNewRow used up no number, so the first real row is 1.
	EXPECT_EQ( NewRow( ulSession, "first", 0 ), 1u );

	// The proxy sends no NULL format, but another program on the pipe can.
	OnServer(
		[&]( CGameServer &server ) { EXPECT_EQ( server.GetGameStats().ReportStringV( ulSession, 0, NULL, 0, NULL ), 8 ); } );
}

TEST_F( GameStats, ASecondCallSupersedesOneThatWaits )
{
	LogOn();
	Service( "once ClientOGSBeginSession hold; usual" );
	m_stats.GetNewSession( 1, 77, k_nApp, 1000 );
	// The first request must have reached the service before the second is made, or the wrong one
	// would be held.
	WaitForMessages( "ClientOGSBeginSession" );
	EXPECT_EQ( Begin(), 9001u );
	Service( "release ClientOGSBeginSession" );
	Settle();
	// The released reply belongs to a call that was superseded: it gives no second callback and
	// opens no session.
	EXPECT_EQ( m_host.TakeAllBytes( 2001 ).size(), 1u );
	EXPECT_EQ( m_stats.AddSessionAttributeInt( 9002, "name", 1 ), k_EResultFileNotFound );

	Service( "once ClientOGSEndSession hold; usual" );
	m_stats.EndSession( 9001, 2000, 0 );
	WaitForMessages( "ClientOGSEndSession" );
	// Ending another session replaces the wait for 9001, so the late reply does not close 9001 and
	// it still takes attributes.
	End( Begin() );
	Service( "release ClientOGSEndSession" );
	Settle();
	EXPECT_EQ( m_host.TakeAllBytes( 2002 ).size(), 1u );
	EXPECT_EQ( m_stats.AddSessionAttributeInt( 9001, "name", 1 ), k_EResultOK );
}

TEST_F( GameStats, WithoutAReplyNothingChanges )
{
	m_stats.GetNewSession( 1, 77, k_nApp, 1000 );
	// Before a logon there is nobody to answer. Time is advanced until the call gives up with
	// session 0 and result 20.
	AdvanceUntil( [&] { return m_host.BHasCallback( 2001 ); }, 40, 3 );
	EXPECT_EQ( m_host.WaitForBytes( 2001 ), Wire( uint64( 0 ), 20, 0 ) );

	LogOn();
	const uint64 ulSession = Begin();
	Service( "once ClientOGSEndSession silence" );
	m_stats.EndSession( ulSession, 2000, 0 );
	AdvanceUntil( [&] { return m_host.BHasCallback( 2002 ); }, 60, 3 );
	EXPECT_EQ( m_host.WaitForBytes( 2002 ), Wire( ulSession, 20 ) );
	// The end that got no answer left the session open, so it can be ended again.
	EXPECT_EQ( End( ulSession ), k_EResultOK );
}

TEST_F( GameStats, TheMemoryWalkClaimsEveryBlockOfABusyServerOnce )
{
	LogOn();
	// The row is never committed, so the walk meets an open session with a row and an attribute.
	// The lines below add a queued message, a player and server settings.
	m_stats.AddRowAttributeString( NewRow( Begin(), "kills", 1 ), "who", "bob" );
	Service( "send ClientFromGC 1=480 2=1 3=\"x\"" );
	BConnect( Player( 1 ) );
	m_server.BUpdateUserData( Player( 1 ), "Alice", 1 );
	m_server.SetServerName( "Harbour" );
	m_server.SetKeyValue( "gravity", "800" );
	m_server.EnableHeartbeats( true );
	// The length is given because the packet is binary: four bytes of FF, a "U" and four more.
	m_server.HandleIncomingPacket( "\xFF\xFF\xFF\xFFU\xFF\xFF\xFF\xFF", 9, k_unPlayerIP, 1 );
	Settle();

	// A second claim is an assertion, which fails the test.
	OnServer( []( CGameServer &server ) {
		CValidator validator;
		server.Validate( validator, "server" );
		EXPECT_TRUE( validator.IsClaimed( &server.GetGameStats() ) && validator.IsClaimed( &server.GetGameCoordinator() ) );
	} );
}

using ContentServer = CServerWorld;

TEST_F( ContentServer, AsksWhetherAUserMayHaveContent )
{
	// The service answers with the account's ID in decimal.
	const CTavokID idAlice( std::stoull( Service( "account alice" ) ) );
	Service( "package 10 apps={ 490 }" );
	Service( "licence alice 10" );
	CClient ui = CClient::Local();
	ui.LogOn( "alice" );

	CClient host = CClient::Local( k_EAccountTypeContentServer );
	IClientContentServer &server = host.Get( &IClientEngine::GetIClientContentServer );
	// Calls the engine's object directly and returns whether a request was sent. The 9 and the
	// true matter only with the extension.
	auto BAsk = [&]( uint32 unContentID, bool bWithExtension ) {
		bool bSent = false;
		OnEngine( [&] {
			CContentServer &user = *GTavokEngine().FindUser( host.GetUser() )->GetCContentServer();
			bSent = user.SendClientContentAuthRequest( idAlice, unContentID, bWithExtension, 9, true );
		} );
		return bSent;
	};
	// Nothing can be sent before the content server has logged on.
	EXPECT_FALSE( BAsk( 490, false ) );

	server.LogOn( 12345 );
	host.WaitFor< TavokServersConnected_t >();
	EXPECT_TRUE( server.BLoggedOn() && server.BConnected() );
	EXPECT_TRUE( BAsk( 490, false ) );
	// Alice's licence covers app 490 through package 10, so the answer is callback 601; for 500 it
	// is callback 602 with result 4.
	EXPECT_EQ( host.WaitForBytes( 601 ), Wire( idAlice, 490 ) );
	EXPECT_EQ( GetService().AskBytes( "bytes CSUserContentRequest -1" ), Wire( idAlice, 490 ) );
	EXPECT_TRUE( BAsk( 500, true ) );
	EXPECT_EQ( host.WaitForBytes( 602 ), Wire( idAlice, 500, 4 ) );
	// The extension adds 9 bytes to the request: a 64-bit 9 and a flag of one byte.
	EXPECT_EQ( GetService().AskBytes( "bytes CSUserContentRequest -1" ), Wire( idAlice, 500, uint64( 9 ), true ) );

	// The log is read only after the release, since the line about its end is expected there as
	// well.
	host.Release();
	EXPECT_THAT( ReadWholeFile( BasePath( "logs/contentserver_log.txt" ) ),
		testing::AllOf( HasSubstr( "Log session started" ), HasSubstr( "Log session ended" ) ) );
}
