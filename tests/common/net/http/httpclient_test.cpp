/*
 * Tests the client from end to end against scripted local servers: resolving, queueing, sharing
 * and retrying on connections, timeouts, aborts, shutdown, the cache and redirects. A test sets up
 * routes, sends requests, and runs the client's frames in its own thread until a condition holds.
 * It then compares the outcome, written as status and body, with what the server counted or
 * received. Replies marked "wait" are held back until "release", which fixes the order of events.
 * Moved clocks stand for elapsed time, and the client takes note of them in its next frame.
 */
#include "common/net/http/httpclient.h"

#include "common/net/http/httpclient.cache.h"
#include "core0/plattime.h"
#include "core0/validator.h"
#include "tests/common/net/slowdns.h"
#include "tests/support/httpfixture.h"
#include "tests/support/httplog.h"
#include "tests/support/matchers.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace
{
// Turns the client's callbacks into functions that a test can set one by one.
class CFunctionHandler final : public IHTTPRequestHandler
{
public:
	void OnRequestCompleted( CHTTPRequestHandle *pHandle ) override { m_fnCompleted( pHandle ); }
	void OnBytesReceived( CHTTPRequestHandle *pHandle, int cubReceived ) override { m_fnBytes( pHandle, cubReceived ); }

	// Both start out as functions that do nothing, because calling an empty std::function throws.
	std::function< void( CHTTPRequestHandle * ) > m_fnCompleted = []( CHTTPRequestHandle * ) {};
	std::function< void( CHTTPRequestHandle *, int ) > m_fnBytes = []( CHTTPRequestHandle *, int ) {};
};

class HTTPClient : public testing::Test
{
protected:
	std::string URL( const std::string &strPath ) const { return URLOf( m_server, strPath ); }
	std::string Fetch( const std::string &strPath ) { return Outcome( m_http.Fetch( URL( strPath ) ) ); }

	bool BAwait( const char *pchCounter, int64 nValue )
	{
		// Waits for exactly this value: a counter that has already run past it does not count as
		// reached.
		return m_http.BRunUntil( [&] { return m_server.Get( pchCounter ) == nValue; } );
	}

	// The paths that the server was asked for, in order.
	std::string Targets()
	{
		std::string strTargets;
		for ( int i = 0, c = m_server.Get( "requests" ); i < c; i++ )
		{
			std::string strAnswer = m_server.Ask( "target " + std::to_string( i ) );
			// Keeps what comes before the first space. The paths are joined without a separator,
			// their slashes being enough: "/a/b" is two requests.
			strTargets += strAnswer.substr( 0, strAnswer.find( ' ' ) );
		}
		return strTargets;
	}

	// With a single connection: the first request is on it, unanswered until "release", and the others wait in line.
	std::vector< HTTPHandle_t > FillQueue( std::initializer_list< const char * > paths )
	{
		m_http.RestartClient( { .m_cMaxConnections = 1 } );
		m_server.Ask( "once /held wait " + CStandIn::Data( HTTPReply( 200 ) ) );
		std::vector< HTTPHandle_t > vecHandles = { m_http.Send( URL( "/held" ) ) };
		for ( const char *pchPath : paths )
			vecHandles.push_back( m_http.Send( URL( pchPath ) ) );
		// The server must have the first request and the client no work pending, such as a lookup,
		// before the order of the line can be relied on.
		EXPECT_TRUE( m_http.BRunUntil( [&] { return m_server.Get( "requests" ) == 1 && !m_http.Client().BHasPendingWork(); } ) );
		// Runs the frames that are still due, so that the other requests are in the line on
		// return.
		while ( m_http.RunFrame() )
			continue;
		return vecHandles;
	}

	// Outlives the client, which is declared after it and so destroyed first.
	CStandIn m_server{ "http_server" };
	CHTTPFixture m_http;
};

using HTTPRedirects = HTTPClient;
}  // namespace

TEST_F( HTTPClient, AJobWaitsForItsResponse )
{
	Route( m_server, "/a", HTTPReply( 200, "", "hello" ) );
	ASSERT_TRUE( m_http.BRunJob( [&]( CJob & ) {
		HTTPHandle_t pHandle = m_http.Send( URL( "/a?x=1" ) );
		EXPECT_EQ( Outcome( pHandle ), "pending" );
		EXPECT_TRUE( pHandle->BYieldingWaitForCompletion() );
		// Waiting again on a completed request returns at once with the same result.
		EXPECT_TRUE( pHandle->BYieldingWaitForCompletion() );
		EXPECT_EQ( Outcome( pHandle ), "200 hello" );
		// The query is left out here, though the server receives it.
		EXPECT_STREQ( pHandle->AccessResponse()->GetRequestURL(), "/a" );
		EXPECT_FALSE( m_http.Send( "http://127.0.0.1:1/" )->BYieldingWaitForCompletion() );
	} ) );
	EXPECT_THAT(
		m_server.AskBytes( "request 0" ), StartsWith( "GET /a?x=1 HTTP/1.1\r\nHost: " + m_server.GetAddress() + "\r\n" ) );
}

TEST_F( HTTPClient, SendsABodyOfAnySize )
{
	auto Put = [&]( const std::string &strURL, const std::string &strBody ) {
		HTTPRequest_t pRequest = NewHTTPRequest( strURL, k_EHTTPMethodPUT );
		pRequest->SetRawBody( strBody.data(), strBody.size() );
		return m_http.Send( pRequest );
	};

	CStandIn secure( "http_server", { "tls=1" } );
	m_http.RestartClient( { .m_strTrustStore = secure.Path( "authority.pem" ) } );
	// One byte more than the constant allows. The bytes are random, so a piece out of place would
	// show.
	const std::string strBody = RandomBytes( k_cubMaxExpectedMsgDataSize + 1 );
	for ( auto [pServer, strURL] : { std::pair( &m_server, URL( "/up" ) ), std::pair( &secure, SecureURLOf( secure, "/up" ) ) } )
	{
		EXPECT_EQ( Outcome( m_http.Await( Put( strURL, strBody ) ) ), "404" );
		// Nothing is routed, hence the 404, but the server keeps what it was sent. The body must
		// follow the empty line and be the last thing there.
		EXPECT_TRUE( pServer->AskBytes( "request 0" ).ends_with( "\r\n\r\n" + strBody ) ) << strURL;
	}

	// More than all connections together may have waiting.
	constexpr int k_cubHuge = 120'000'000;
	CStandIn sink( "cm_tcp", { "framed=0", "mode=sink" } );
	HTTPHandle_t pHandle = Put( URLOf( sink, "/" ), std::string( k_cubHuge, 'x' ) );
	// The count includes the head of the request, so it can exceed the size of the body.
	EXPECT_TRUE( m_http.BRunUntil( [&] { return pHandle->BIsCompleted() || sink.Get( "bytes" ) > k_cubHuge; } ) );
	// The sink answers nothing, so a request whose body has been sent is still pending.
	EXPECT_EQ( Outcome( pHandle ), "pending" );
}

TEST_F( HTTPClient, FailsWithoutAConnectionWhatCannotBeAddressed )
{
	const std::string strHost = m_server.GetAddress();
	// The third host would reach the server if its port were cut to 16 bits: 40000 + 65536 is
	// 105536, which wraps to 40000. The two after it would slip a header or a second request into
	// the stream.
	const std::pair< std::string, std::string > rgCases[] = {
		{ "", "/" },
		{ "not a name", "/" },
		{ "127.0.0.1:" + std::to_string( m_server.GetPort() + 65536 ), "/" },
		{ strHost + "\r\nX-Smuggled: 1", "/" },
		{ strHost, "/ HTTP/1.1\r\n\r\nGET /second" },
		{ strHost, "/a\nb" },
	};
	m_http.Fetch( URL( "/" ) );  // so that the host's address is known
	for ( const auto &[strCaseHost, strPath] : rgCases )
	{
		// Built from its parts, so that no parsing of a URL can reject or change them first.
		auto pRequest = AdoptRef( new CHTTPClientRequest( k_EHTTPMethodGET, strCaseHost.c_str(), strPath.c_str(), false ) );
		EXPECT_EQ( Outcome( m_http.Fetch( pRequest ) ), "failed" ) << strCaseHost << strPath;
	}
	// Only the fetch that made the address known.
	EXPECT_EQ( m_server.Get( "requests" ), 1 );
}

// The second begins with a digit and holds a dot, but only the resolver can read it.
TEST_F( HTTPClient, ResolvesNamesAndKnowsTheUsualPorts )
{
	// 0x7F000001 is 127.0.0.1. In the old notation of "0x7f.2" the last number fills the remaining
	// three bytes, which gives 127.0.0.2. Where no port is named, the scheme decides between 80
	// and 443.
	const std::pair< const char *, netadr_t > rgCases[] = {
		{ "http://localhost/", { 0x7F000001, 80 } },
		{ "https://0x7f.2/", { 0x7F000002, 443 } },
		{ "https://127.0.0.3:1/", { 0x7F000003, 1 } },
	};
	// Nobody needs to listen there, since the address is known before a connection is tried.
	for ( const auto &[pchURL, adr] : rgCases )
		EXPECT_TRUE( m_http.Fetch( pchURL )->AccessClientRequest()->GetRoute().m_adrTarget == adr ) << pchURL;
}

TEST_F( HTTPClient, AHostIsLookedUpAgainAfterTenSecondsOrForANewProxy )
{
	const std::string strURL = "http://late.example:" + std::to_string( m_server.GetPort() ) + "/";
	// Each of these must make the client forget the address it remembers.
	const std::function< void() > rgChanges[] = {
		[&] {
			Plat_MoveClocks( 1, 11 );
			m_http.RunFrame();  // reads the clocks
		},
		[&] { m_http.Client().SetManualProxy( false, "" ); },
	};
	for ( const auto &fnChange : rgChanges )
	{
		g_bLateHostKnown = true;
		EXPECT_EQ( Outcome( m_http.Fetch( strURL ) ), "404" );
		// From here on the resolver no longer knows the name, so the next fetch can succeed only
		// with the remembered address, and the one after the change must fail.
		g_bLateHostKnown = false;

		// While a thread of the client is busy, a known host is looked up again.
		EXPECT_TRUE( m_http.BRunUntil( [&] { return !m_http.Client().BHasPendingWork(); } ) );
		EXPECT_EQ( Outcome( m_http.Fetch( strURL ) ), "404" );
		fnChange();
		EXPECT_EQ( Outcome( m_http.Fetch( strURL ) ), "failed" );
	}
}

TEST_F( HTTPClient, LogsNoQuery )
{
	CHTTPLogCapture log;
	m_http.RestartClient( { .m_cMaxConnections = 1 } );
	// The body does not decode, which brings about the log line of a failure.
	Route( m_server, "/a", HTTPReply( 200, "Content-Encoding: gzip\r\n", "not gzip" ) );
	auto fnSend = [&] {
		return m_http.Send(
			AdoptRef( new CHTTPClientRequest( k_EHTTPMethodGET, m_server.GetAddress().c_str(), "/a?token=secret", false ) ) );
	};
	// The test drops this handle at once. With a single connection, the second request has to wait
	// for this one, so the log covers that path too.
	fnSend();
	m_http.Await( fnSend() );
	EXPECT_THAT( m_server.AskBytes( "request 0" ), HasSubstr( "token=secret" ) );
	EXPECT_THAT(
		log.Take(), AllOf( HasSubstr( "Failed! " + URL( "/a\n" ) ), HasSubstr( "URL: /a\n" ), Not( HasSubstr( "secret" ) ) ) );
}

TEST_F( HTTPClient, FiftyRequestsShareThreeConnectionsInOrder )
{
	CHTTPLogCapture log;
	std::vector< HTTPHandle_t > vecHandles;
	// Each path has a body of its own, so that a response given to the wrong request would show.
	for ( int i = 0; i < 50; i++ )
		Route( m_server, "/" + std::to_string( i ), HTTPReply( 200, "", std::to_string( i ) ) );
	for ( int i = 0; i < 50; i++ )
		vecHandles.push_back( m_http.Send( URL( "/" + std::to_string( i ) ) ) );
	for ( int i = 0; i < 50; i++ )
		EXPECT_EQ( Outcome( m_http.Await( vecHandles[i] ) ), "200 " + std::to_string( i ) );

	EXPECT_LE( m_server.Get( "connections" ), 3 );
	EXPECT_EQ( m_http.Client().GetConnectionCount(), m_server.Get( "connections" ) );
	std::string strLog = log.Take();
	size_t iLine = 0;
	// Each search starts where the last one ended, so the lines must come in this order. The line
	// break keeps "/1" from matching "/10". Once a line is missing, iLine stays at npos to the end
	// of the loop.
	for ( int i = 0; i < 50; i++ )
		iLine = strLog.find( "Sending request for " + URL( "/" + std::to_string( i ) + "\n" ), iLine );
	EXPECT_NE( iLine, strLog.npos ) << strLog;
}

TEST_F( HTTPClient, RequestsSurviveAServerThatClosesConnectionsAsTheyAreReused )
{
	CStandIn secure( "http_server", { "tls=1" } );
	m_http.RestartClient( { .m_strTrustStore = secure.Path( "authority.pem" ) } );
	for ( auto [pServer, strURL] : { std::pair( &m_server, URL( "/a" ) ), std::pair( &secure, SecureURLOf( secure, "/a" ) ) } )
	{
		// It closes on seeing the request, right behind its response, or while the connection is idle.
		for ( auto [pchSetting, pchThen] : { std::pair( "2", "" ), { "0", "close" }, { "0", "cut" }, { "0", "reset" } } )
		{
			pServer->Set( std::string( "requests-per-connection=" ) + pchSetting );
			Route( *pServer, "/a", HTTPReply( 200, "", "hi" ), pchThen );
			std::vector< HTTPHandle_t > vecHandles;
			for ( int i = 0; i < 50; i++ )
				vecHandles.push_back( m_http.Send( strURL ) );
			for ( const HTTPHandle_t &pHandle : vecHandles )
				ASSERT_EQ( Outcome( m_http.Await( pHandle ) ), "200 hi" ) << strURL << " " << pchSetting << " " << pchThen;
		}
		// Proves that requests did run into a closing connection and were sent again.
		EXPECT_GT( pServer->Get( "refused" ), 0 );

		Route( *pServer, "/a", HTTPReply( 200, "", "hi" ) );
		for ( int i = 0; i < 20; i++ )
		{
			// The client may or may not have noticed the closing when it sends, so this is tried
			// many times.
			pServer->Ask( "close-idle" );
			ASSERT_EQ( Outcome( m_http.Fetch( strURL ) ), "200 hi" ) << strURL;
		}
	}
}

// The real response still follows on that connection, and the next request would take it for its own.
TEST_F( HTTPClient, DoesNotReuseAConnectionAfterAnInterimResponse )
{
	Route( m_server, "/first", "HTTP/1.1 100 Continue\r\n\r\n", "wait " + CStandIn::Data( HTTPReply( 200, "", "first" ) ) );
	Route( m_server, "/second", HTTPReply( 200, "", "second" ) );
	// The interim response is taken as the result, while the real one is still held back by the
	// server.
	EXPECT_EQ( Outcome( m_http.Fetch( URL( "/first" ) ) ), "100" );

	HTTPHandle_t pSecond = m_http.Send( URL( "/second" ) );
	// The second request must have found its connection before the release. On the old one it
	// would now read "first".
	ASSERT_TRUE( m_http.BRunUntil( [&] { return !m_http.Client().BHasPendingWork(); } ) );
	m_http.RunFrame();
	m_server.Ask( "release" );
	EXPECT_EQ( Outcome( m_http.Await( pSecond ) ), "200 second" );
}

TEST_F( HTTPClient, DoesNotRetryOnANewConnectionNorAfterTheStatusLine )
{
	m_server.Ask( "route /mute close" );
	Route( m_server, "/half", "HTTP/1.1 200 OK\r\n", "close" );
	// This connection was new, so its closing cannot be blamed on reuse and the request is not
	// sent again.
	EXPECT_EQ( Fetch( "/mute" ), "failed" );
	// Leaves an idle connection, so that the next request meets its failure on a reused one.
	EXPECT_EQ( Fetch( "/warm" ), "404" );
	EXPECT_EQ( Fetch( "/half" ), "failed" );
	// Each path appears once, so nothing was retried.
	EXPECT_EQ( Targets(), "/mute/warm/half" );
}

TEST_F( HTTPClient, BytesBehindAResponseBeginTheNext )
{
	// The surplus "HTTP/1.1 2" and the start of the next reply, "01 Made", make up one status line
	// with status 201. Bytes that arrive with a response thus stay with the connection.
	Route( m_server, "/a", HTTPReply( 200, "", "a" ) + "HTTP/1.1 2" );
	Route( m_server, "/b", "01 Made\r\nContent-Length: 0\r\n\r\n" );
	EXPECT_EQ( Fetch( "/a" ), "200 a" );
	EXPECT_EQ( Fetch( "/b" ), "201" );
}

TEST_F( HTTPClient, ClosesAnIdleConnectionThatIsSpokenToOrGrowsOld )
{
	Plat_MoveClocks( 0, 0 );
	// After the release one stray byte follows on the idle connection, and the client must close
	// it.
	Route( m_server, "/chatty", HTTPReply( 200 ), "wait 00" );
	EXPECT_EQ( Fetch( "/chatty" ), "200" );
	m_server.Ask( "release" );
	EXPECT_TRUE( BAwait( "ended", 1 ) );

	Fetch( "/" );
	// 29 seconds of idleness are allowed, and the 2 that follow make 31, which are too many.
	Plat_MoveClocks( 0, 29 );
	m_http.RunFrame();
	EXPECT_EQ( m_http.Client().GetConnectionCount(), 1 );
	Plat_MoveClocks( 1, 2 );
	m_http.RunFrame();
	EXPECT_EQ( m_http.Client().GetConnectionCount(), 0 );
	EXPECT_TRUE( BAwait( "ended", 2 ) );

	// With 0 seconds the connection is closed after its response. The server's counter runs on,
	// hence 3.
	m_http.RestartClient( { .m_nKeepAliveSeconds = 0 } );
	Fetch( "/" );
	EXPECT_TRUE( BAwait( "ended", 3 ) );
}

TEST_F( HTTPClient, TheTimeoutCountsFromTheLastBytes )
{
	Plat_MoveClocks( 0, 0 );
	Route( m_server, "/slow", "HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\na", "wait 62 wait" );
	HTTPRequest_t pRequest = NewHTTPRequest( URL( "/slow" ) );
	pRequest->SetTimeoutSeconds( 15 );
	HTTPHandle_t pHandle = m_http.Send( pRequest );
	// 14 seconds pass after each of the first two bytes, 28 in all, without a failure, because the
	// second byte starts the 15 seconds anew. The third byte is not released, so 2 seconds more
	// make 16 since the last one.
	for ( uint32 cubBody : { 1, 2 } )
	{
		// The byte must have been received before the clocks move, or the jump would count from
		// the byte before it.
		ASSERT_TRUE( m_http.BRunUntil( [&] { return pHandle->AccessResponse()->GetBodyBytesReceived() == cubBody; } ) );
		Plat_MoveClocks( 0, 14 );
		m_http.RunFrame();
		ASSERT_EQ( Outcome( pHandle ), "pending" );
		if ( cubBody == 1 )
			m_server.Ask( "release" );
	}

	CHTTPLogCapture log;
	Plat_MoveClocks( 1, 2 );
	m_http.RunFrame();
	EXPECT_EQ( Outcome( pHandle ), "failed" );
	EXPECT_THAT( log.Take(), HasSubstr( "due to timeout: " + m_server.GetAddress() ) );
}

TEST_F( HTTPClient, AnUploadMayTakeLongerThanTheTimeoutUnlessItStalls )
{
	Plat_MoveClocks( 0, 0 );
	CStandIn server( "cm_tcp", { "framed=0", "mode=sink", "window=16384", "reading=0" } );
	const std::string strBody( 40'000'000, 'x' );
	HTTPRequest_t pRequest = NewHTTPRequest( URLOf( server, "/" ), k_EHTTPMethodPUT );
	pRequest->SetRawBody( strBody.data(), strBody.size() );
	pRequest->SetTimeoutSeconds( 15 );
	HTTPHandle_t pHandle = m_http.Send( pRequest );
	ASSERT_TRUE( m_http.BRunUntil( [&] { return server.Get( "open" ) == 1; } ) );

	// 30 seconds pass in three steps, twice the timeout, but in each round the server takes a
	// million bytes more.
	for ( int iRound = 0; iRound < 3; iRound++ )
	{
		Plat_MoveClocks( 0, 10 );
		const int64 cubAwaited = server.Get( "bytes" ) + 1'000'000;
		server.Set( "reading=1" );
		ASSERT_TRUE( m_http.BRunUntil( [&] { return server.Get( "bytes" ) >= cubAwaited; } ) );
		server.Set( "reading=0" );
		ASSERT_EQ( Outcome( pHandle ), "pending" );
	}

	// The buffers on the way may still take some more.
	ASSERT_TRUE( m_http.BRunUntil( [&] {
		// Each step exceeds the timeout by itself. If some bytes still moved since the last one
		// the request lives on, so the clocks are moved until none do.
		Plat_MoveClocks( 0, 16 );
		return pHandle->BIsCompleted();
	} ) );
	EXPECT_EQ( Outcome( pHandle ), "failed" );
	// The request failed in the middle of its body, not while waiting for an answer.
	EXPECT_LT( server.Get( "bytes" ), 40'000'000 );
}

TEST_F( HTTPClient, QueuedRequestsCanBeMovedAndAborted )
{
	std::vector< HTTPHandle_t > vecHandles = FillQueue( { "/1", "/2", "/3", "/4" } );
	// From 1 2 3 4 the line becomes 4 1 2 3, then 4 2 3 1, and after the abort 4 3 1.
	m_http.Client().MoveQueuedRequest( vecHandles[4], true );
	m_http.Client().MoveQueuedRequest( vecHandles[1], false );
	// This one is on the connection and not in the line, so there is nothing to move.
	m_http.Client().MoveQueuedRequest( vecHandles[0], false );
	m_http.Client().AbortRequest( vecHandles[2] );
	EXPECT_EQ( Outcome( vecHandles[2] ), "failed" );
	// The server has not answered it, so the abort is what lets the line advance.
	m_http.Client().AbortRequest( vecHandles[0] );
	EXPECT_EQ( Outcome( vecHandles[0] ), "failed" );

	// The last in line; when it is done, the others have been sent.
	m_http.Await( vecHandles[1] );
	EXPECT_EQ( Targets(), "/held/4/3/1" );
}

TEST_F( HTTPClient, AbortLeavesARequestAloneThatIsBeingResolved )
{
	HTTPHandle_t pHandle = m_http.Send( URL( "/" ) );
	// Right after Send() the request is neither in the line nor on a connection, which is where an
	// abort looks for it. It runs on to its normal end.
	m_http.Client().AbortRequest( pHandle );
	EXPECT_EQ( Outcome( m_http.Await( pHandle ) ), "404" );
}

TEST_F( HTTPClient, AHandlerHearsOfAllBytesAndMayAbortAndRelease )
{
	const std::string strReply = HTTPReply( 200, "", "hello" );
	Route( m_server, "/a", strReply );
	for ( bool bAbort : { false, true } )
	{
		HTTPHandle_t pOnlyHolder = m_http.Send( URL( "/a" ) );
		size_t cubHeard = 0;
		std::vector< bool > vecOutcomes;
		CFunctionHandler handler;
		handler.m_fnBytes = [&]( CHTTPRequestHandle *pHandle, int cub ) {
			// Counts the head as well as the body, up to the size of the whole reply.
			cubHeard += cub;
			if ( bAbort )
				m_http.Client().AbortRequest( pHandle );
		};
		handler.m_fnCompleted = [&]( CHTTPRequestHandle *pHandle ) {
			vecOutcomes.push_back( pHandle->BSucceeded() );
			// The request is already complete, so this abort must not cause a second call.
			m_http.Client().AbortRequest( pHandle );
			// Drops the test's reference while the client is still in the middle of its call. The
			// client has to hold its own until the call returns.
			pOnlyHolder = NULL;
		};
		pOnlyHolder->SetRequestHandler( &handler );
		ASSERT_TRUE( m_http.BRunUntil( [&] { return !pOnlyHolder; } ) );
		EXPECT_EQ( cubHeard, strReply.size() );
		// One call for each request, whether it succeeded or was aborted.
		EXPECT_THAT( vecOutcomes, testing::ElementsAre( !bAbort ) );
	}
	EXPECT_EQ( m_server.Get( "requests" ), 2 );
}

TEST_F( HTTPClient, ShutdownFailsWhatIsOnAConnectionAndAllThatFollows )
{
	std::vector< HTTPHandle_t > vecHandles = FillQueue( { "/queued" } );
	{
		// The client must account for both requests, the one on the connection and the one in
		// line.
		CValidator validator;
		m_http.Client().Validate( validator, "client" );
		EXPECT_TRUE( validator.IsClaimed( vecHandles[0] ) && validator.IsClaimed( vecHandles[1] ) );
	}

	m_http.Client().Shutdown();
	EXPECT_EQ( Outcome( vecHandles[0] ), "failed" );
	// A request in line is let go without being completed. The count of 1 shows that only the test
	// still holds it.
	EXPECT_EQ( Outcome( vecHandles[1] ), "pending" );
	EXPECT_EQ( vecHandles[1]->GetRefCount(), 1 );
	EXPECT_EQ( Outcome( m_http.Send( URL( "/" ) ) ), "failed" );
	EXPECT_TRUE( BAwait( "ended", 1 ) );
}

// No frame runs while the responses are stored, so their writes pile up.
TEST_F( HTTPClient, HoldsRequestsBackWhileTheCacheIsBusy )
{
	CTempDir cache;
	m_http.RestartClient( { .m_strCacheDirectory = cache.Path() } );
	HTTPHandle_t pFirst = m_http.Fetch( URL( "/" ) );
	// Its address is already known, so a handle made from it can skip the lookup.
	CHTTPClientRequest *pResolved = pFirst->AccessClientRequest();

	const std::string strBody( 600'000, 'x' );
	// The server answered 404, so the response is rewritten by hand into one that the cache
	// accepts.
	pFirst->AccessResponse()->SetStatusCode( 200 );
	pFirst->AccessResponse()->SetResponseHeaderValue( "ETag", "1" );
	pFirst->AccessResponse()->BSetDecodedBodyData( strBody.data(), strBody.size() );
	// Stores the same response over and over until the cache reports a backlog.
	while ( !CHTTPRequestCache::BIsFileIOBacklogged() )
		ASSERT_TRUE( m_http.Client().GetRequestCache()->BStoreRequestResponseToCache( pFirst ) );

	CHTTPLogCapture log;
	auto pHandle = AdoptRef( new CHTTPRequestHandle( pResolved, &m_http.Client() ) );
	// Goes straight to the assignment. The frames that a lookup needs would give the writes time
	// to finish.
	m_http.Client().AssignRequestToConnection( pHandle );
	EXPECT_THAT( log.Take(), AllOf( HasSubstr( "Delaying request" ), Not( HasSubstr( "Sending request" ) ) ) );
	EXPECT_EQ( Outcome( m_http.Await( pHandle ) ), "404" );
	// The temporary directory goes at the end of this function, before the fixture's client would,
	// so the client must be ended first.
	m_http.DestroyClient();
}

TEST_F( HTTPRedirects, EightAreFollowedAndTheNinthIsTheResult )
{
	// From /1 there are eight redirects to /9. From /0 there are nine, and the last of them, sent
	// by /8, is returned as it is.
	for ( int i = 0; i < 9; i++ )
		Route( m_server, "/" + std::to_string( i ), HTTPRedirect( URL( "/" + std::to_string( i + 1 ) ) ) );
	Route( m_server, "/9", HTTPReply( 200, "", "end" ) );

	HTTPHandle_t pHandle = m_http.Fetch( URL( "/1" ) );
	EXPECT_EQ( Outcome( pHandle ), "200 end" );
	// Nothing of the earlier hops remains in the handle: no Location, no old URL, no extra
	// reference.
	EXPECT_EQ( HeaderOf( pHandle, "Location" ), "-" );
	EXPECT_STREQ( pHandle->AccessResponse()->GetRequestURL(), "/9" );
	EXPECT_EQ( pHandle->GetRefCount(), 1 );
	EXPECT_EQ( Fetch( "/0" ), "302 moved" );
}

TEST_F( HTTPRedirects, ALoopOrADemandForCredentialsEndsTheChain )
{
	Route( m_server, "/start", HTTPRedirect( URL( "/a" ) ) );
	// The target differs from its source only in case, which already counts as a loop.
	Route( m_server, "/a", HTTPRedirect( URL( "/A" ) ) );
	Route( m_server, "/locked", HTTPReply( 401, "Location: " + URL( "/a" ) + "\r\n" ) );
	EXPECT_EQ( Fetch( "/start" ), "302 moved" );
	EXPECT_EQ( Fetch( "/locked" ), "401" );
	// /A was not asked for, nor /a a second time on behalf of /locked.
	EXPECT_EQ( Targets(), "/start/a/locked" );
}

TEST_F( HTTPRedirects, ABrokenLastHopLeavesStatusZero )
{
	Route( m_server, "/cut", "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf", "close" );
	// One target breaks off after 4 of 9 bytes, the other cannot be connected to.
	for ( const std::string &strTarget : { URL( "/cut" ), std::string( "http://127.0.0.1:1/" ) } )
	{
		Route( m_server, "/a", HTTPRedirect( strTarget ) );
		HTTPHandle_t pHandle = m_http.Fetch( URL( "/a" ) );
		// Status 0 tells a failure behind a redirect from one of the first request, which reads
		// "failed".
		EXPECT_EQ( Outcome( pHandle ), "0" );
		EXPECT_EQ( HeaderOf( pHandle, "Content-Length" ), "-" );
	}
}

TEST_F( HTTPRedirects, OneThatIsCutShortIsNotFollowed )
{
	std::string strReply = HTTPRedirect( URL( "/b" ) );
	// The Location has arrived in full and just the last byte of the body is missing, yet the
	// redirect must not be followed.
	Route( m_server, "/a", strReply.substr( 0, strReply.size() - 1 ), "close" );
	EXPECT_EQ( Fetch( "/a" ), "failed" );
	EXPECT_EQ( Targets(), "/a" );
}

TEST_F( HTTPRedirects, AHandlerOfOnesOwnMayAnswerWithCredentials )
{
	struct CLogin final : IHTTPRedirectHandler
	{
		bool BAllowRedirect(
			CHTTPRequestHandle *pHandle, const char *, CUtlString *pstrNewURL, KeyValues *pkvExtraHeaders ) override
		{
			// Sends the client back to the same URL, this time with the added header.
			pHandle->AccessClientRequest()->GetFullURL( pstrNewURL );
			pkvExtraHeaders->SetString( "Authorization", "open sesame" );
			return true;
		}
	};
	static CLogin s_login;

	// Applies to the first request alone; the route below answers the second.
	m_server.Ask( "once /a " + CStandIn::Data( HTTPReply( 401 ) ) );
	Route( m_server, "/a", HTTPReply( 200, "", "in" ) );
	HTTPRequest_t pRequest = NewHTTPRequest( URL( "/a" ) );
	pRequest->SetRedirectHandler( &s_login );
	HTTPHandle_t pHandle = m_http.Send( pRequest );
	std::vector< int > vecHeard;
	CFunctionHandler handler;
	handler.m_fnCompleted = [&]( CHTTPRequestHandle *p ) { vecHeard.push_back( p->AccessResponse()->GetStatusCode() ); };
	pHandle->SetRequestHandler( &handler );

	EXPECT_EQ( Outcome( m_http.Await( pHandle ) ), "200 in" );
	// The request handler hears of the first response only, although the handle goes on to take
	// the second.
	EXPECT_THAT( vecHeard, testing::ElementsAre( 401 ) );
	EXPECT_THAT( m_server.AskBytes( "request 1" ), HasSubstr( "\r\nAuthorization: open sesame\r\n" ) );
}

TEST_F( HTTPRedirects, CookiesAndCredentialsStayWithTheirHost )
{
	CStandIn other( "http_server", { "host=127.0.0.2" } );
	m_http.Client().AccessSessionCookies() = CCookieContainer( true );
	Route( m_server, "/a", HTTPReply( 302, "Set-Cookie: id=7; path=/\r\nLocation: " + URL( "/b" ) + "\r\n" ) );
	// The first hop stays on the host, the second leaves it for another address.
	Route( m_server, "/b", HTTPRedirect( "http://127.0.0.2:" + std::to_string( other.GetPort() ) + "/c" ) );

	HTTPRequest_t pRequest = NewHTTPRequest( URL( "/a" ) );
	pRequest->SetRequestHeaderValue( "Authorization", "secret" );
	pRequest->SetRequestHeaderValue( "X-Mine", "1" );
	EXPECT_EQ( Outcome( m_http.Fetch( pRequest ) ), "404" );
	// On the same host, both the new cookie and the caller's credentials go along.
	EXPECT_THAT( m_server.AskBytes( "request 1" ), AllOf( HasSubstr( "Cookie: id=7\r\n" ), HasSubstr( "secret" ) ) );
	// An ordinary header follows to the other host, but the cookie and the credentials do not.
	EXPECT_THAT( other.AskBytes( "request 0" ),
		AllOf( HasSubstr( "X-Mine: 1" ), Not( HasSubstr( "id=7" ) ), Not( HasSubstr( "secret" ) ) ) );
}

TEST_F( HTTPRedirects, AHopThatTheCacheAnswersFillsTheFirstHandle )
{
	CTempDir cache;
	m_http.RestartClient( { .m_strCacheDirectory = cache.Path() } );
	Route( m_server, "/kept", HTTPReply( 200, "Cache-Control: max-age=600\r\n", "kept" ) );
	Route( m_server, "/a", HTTPRedirect( URL( "/kept" ) ) );
	EXPECT_EQ( Fetch( "/a" ), "200 kept" );
	EXPECT_EQ( Fetch( "/a" ), "200 kept" );
	// The redirect is asked for both times, its target only once: the second time the cache
	// supplies it in the middle of the chain.
	EXPECT_EQ( Targets(), "/a/kept/a" );
	// Ends the client while its cache directory still exists.
	m_http.DestroyClient();
}
