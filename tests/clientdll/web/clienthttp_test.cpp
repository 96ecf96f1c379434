#include "clientdll/engine/tavokengine.h"
#include "common/net/http/httpclient.h"
#include "interfaces/iclienthttp.h"
#include "public/callbacks/http.h"
#include "public/callbacks/utils.h"
#include "tests/fixture/world.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace
{
constexpr AppId_t k_nGame = 480;
constexpr uint64 k_ulContext = 0x1122334455667788;

std::string Response( const std::string &strHeaders, const std::string &strBody )
{
	return "HTTP/1.1 200 OK\r\n" + strHeaders + "Content-Length: " + std::to_string( strBody.size() ) + "\r\n\r\n" + strBody;
}

// One request, as a game makes it.
class CGameRequest
{
public:
	CGameRequest( CClient &client, const std::string &strURL, EHTTPMethod eMethod = k_EHTTPMethodGET )
		: m_client( client ), m_http( client.Get( &IClientEngine::GetIClientHTTP ) ),
		  m_hRequest( m_http.CreateHTTPRequest( eMethod, strURL.c_str() ) )
	{
		EXPECT_TRUE( m_http.SetHTTPRequestContextValue( m_hRequest, k_ulContext ) );
	}

	operator uint32() const { return m_hRequest; }

	void Send() { EXPECT_TRUE( m_http.SendHTTPRequest( m_hRequest, &m_hCall ) ); }
	void Stream() { EXPECT_TRUE( m_http.SendHTTPRequestAndStreamResponse( m_hRequest, &m_hCall ) ); }

	// Returns the status, or its negative if the request has failed.
	int WaitForStatus()
	{
		const auto result = m_client.WaitForResult< ClientHTTPRequestCompleted_t >( m_hCall );
		EXPECT_EQ( result.m_hRequest, m_hRequest );
		EXPECT_EQ( uint64( result.m_ulContextValue ), k_ulContext );
		return result.m_bRequestSucceeded ? result.m_nStatusCode : -result.m_nStatusCode;
	}

	std::string Body()
	{
		uint32 cubBody = 0;
		EXPECT_TRUE( m_http.GetHTTPResponseBodySize( m_hRequest, &cubBody ) );
		std::string strBody( cubBody + 1, '\0' );
		EXPECT_FALSE( m_http.GetHTTPResponseBodyData( m_hRequest, strBody.data(), cubBody + 1 ) );
		EXPECT_TRUE( m_http.GetHTTPResponseBodyData( m_hRequest, strBody.data(), cubBody ) );
		return strBody.substr( 0, cubBody );
	}

	// Joins the chunks that have been announced.
	std::string StreamedBody()
	{
		std::string strBody;
		for ( const ClientHTTPDataReceived_t &chunk : m_client.TakeAll< ClientHTTPDataReceived_t >() )
		{
			EXPECT_EQ( chunk.m_unOffset, strBody.size() );
			std::string strChunk( chunk.m_cubData + 1, '\0' );
			auto BFetch = [&]( int cub ) {
				return m_http.GetHTTPStreamingResponseBodyData( m_hRequest, chunk.m_unOffset, strChunk.data(), cub );
			};
			EXPECT_FALSE( BFetch( chunk.m_cubData + 1 ) );
			EXPECT_TRUE( BFetch( chunk.m_cubData ) );
			strBody += strChunk.substr( 0, chunk.m_cubData );
			EXPECT_FALSE( BFetch( chunk.m_cubData ) );
		}
		return strBody;
	}

private:
	CClient &m_client;
	IClientHTTP &m_http;
	const uint32 m_hRequest;
	TavokAPICall_t m_hCall = 0;
};

class GameHTTP : public testing::Test, public CWorld
{
protected:
	std::string URL( const std::string &strPath ) const { return "http://" + m_server.GetAddress() + strPath; }
	void Route( const std::string &strPath, const std::string &strResponse, const std::string &strLaterSteps = "" )
	{
		m_server.Ask( "route " + strPath + ' ' + CStandIn::Data( strResponse ) + ' ' + strLaterSteps );
	}
	void WaitForRequests( int cRequests )
	{
		WaitUntil( [&] { return m_server.Get( "requests" ) >= cRequests; }, "the web server's requests" );
	}

	CStandIn m_server{ "http_server" };
	CClient m_ui = CClient::Global();
	CClient m_game = m_ui.NewPipe( k_nGame );
	IClientHTTP &m_http = m_game.Get( &IClientEngine::GetIClientHTTP );
};
}  // namespace

TEST_F( GameHTTP, AGameInAnotherProcessFetchesWholeAndStreamed )
{
	const std::string strBody = RandomBytes( 300000 );
	Route( "/top", Response( "X-Rank: 123\r\n", strBody ) );
	RunHostProcess(
		[]( std::string strURL ) {
			CClient game = CClient::Attach( 481 );
			IClientHTTP &http = game.Get( &IClientEngine::GetIClientHTTP );
			CGameRequest whole( game, strURL );
			EXPECT_EQ( uint32( whole ), 1u );
			EXPECT_TRUE( http.SetHTTPRequestHeaderValue( whole, "X-Player", "alice" ) );
			EXPECT_TRUE( http.SetHTTPRequestGetOrPostParameter( whole, "board", "old" ) );
			EXPECT_TRUE( http.SetHTTPRequestGetOrPostParameter( whole, "board", "a&b" ) );
			whole.Send();
			EXPECT_EQ( whole.WaitForStatus(), 200 );
			EXPECT_TRUE( whole.Body() == RandomBytes( 300000 ) );

			uint32 cubValue = 9;
			char rgchValue[4];
			EXPECT_FALSE( http.GetHTTPResponseHeaderSize( whole, "absent", &cubValue ) );
			EXPECT_EQ( cubValue, 0u );
			EXPECT_TRUE( http.GetHTTPResponseHeaderSize( whole, "x-rank", &cubValue ) );
			EXPECT_EQ( cubValue, 4u );
			EXPECT_FALSE( http.GetHTTPResponseHeaderValue( whole, "x-rank", rgchValue, 3 ) );
			EXPECT_TRUE( http.GetHTTPResponseHeaderValue( whole, "x-rank", rgchValue, 4 ) );
			EXPECT_STREQ( rgchValue, "123" );

			CGameRequest streamed( game, strURL );
			streamed.Stream();
			EXPECT_EQ( streamed.WaitForStatus(), 200 );
			EXPECT_TRUE( streamed.StreamedBody() == RandomBytes( 300000 ) );
		},
		URL( "/top" ) );

	const std::string strRequest = m_server.AskBytes( "request 0" );
	EXPECT_THAT( strRequest, StartsWith( "GET /top?board=a%26b HTTP/1.1" ) );
	EXPECT_THAT( strRequest, HasSubstr( "X-Player: alice\r\n" ) );

	// The user interface hears of every stream; another game does not.
	EXPECT_EQ( m_ui.TakeAll< ClientHTTPHeadersReceived_t >().size(), 1u );
	EXPECT_THAT( m_game.TakeCallbackIDs(),
		testing::Each(
			testing::Not( testing::AnyOf( ClientHTTPHeadersReceived_t::k_iCallback, ClientHTTPDataReceived_t::k_iCallback,
				ClientHTTPRequestCompleted_t::k_iCallback, TavokAPICallCompleted_t::k_iCallback ) ) ) );
}

TEST_F( GameHTTP, APostTakesParametersOrOneRawBody )
{
	Route( "*", Response( "", "ok" ) );
	CGameRequest form( m_game, URL( "/form" ), k_EHTTPMethodPOST );
	EXPECT_TRUE( m_http.SetHTTPRequestGetOrPostParameter( form, "score", "7" ) );
	EXPECT_FALSE( m_http.SetHTTPRequestGetOrPostParameter( form, "score", NULL ) );
	EXPECT_FALSE( m_http.SetHTTPRequestRawPostBody( form, "text/plain", "x", 1 ) );
	form.Send();
	EXPECT_EQ( form.WaitForStatus(), 200 );
	EXPECT_THAT( m_server.AskBytes( "request -1" ), EndsWith( "\r\n\r\nscore=7" ) );

	CGameRequest raw( m_game, URL( "/raw" ), k_EHTTPMethodPOST );
	EXPECT_TRUE( m_http.SetHTTPRequestRawPostBody( raw, "text/plain", "first", 5 ) );
	EXPECT_FALSE( m_http.SetHTTPRequestRawPostBody( raw, "text/html", "second", 6 ) );
	EXPECT_FALSE( m_http.SetHTTPRequestGetOrPostParameter( raw, "score", "7" ) );
	raw.Send();
	EXPECT_EQ( raw.WaitForStatus(), 200 );
	EXPECT_THAT(
		m_server.AskBytes( "request -1" ), testing::AllOf( HasSubstr( ": text/plain\r\n" ), EndsWith( "\r\n\r\nfirst" ) ) );

	CGameRequest put( m_game, URL( "/put" ), k_EHTTPMethodPUT );
	EXPECT_FALSE( m_http.SetHTTPRequestGetOrPostParameter( put, "score", "7" ) );
	EXPECT_FALSE( m_http.SetHTTPRequestRawPostBody( put, "text/plain", "x", 1 ) );
}

TEST_F( GameHTTP, ARequestThatWasNeverReleasedEndsWithItsPipe )
{
	Route( "*", Response( "", "ok" ) );
	CClient crashing = m_ui.NewPipe( k_nGame );
	CGameRequest lost( crashing, URL( "/lost" ) );
	CGameRequest kept( m_game, URL( "/kept" ) );
	lost.Send();
	EXPECT_EQ( lost.WaitForStatus(), 200 );
	kept.Send();

	crashing.Release();
	uint32 cubBody = 0;
	EXPECT_FALSE( m_http.GetHTTPResponseBodySize( lost, &cubBody ) );
	EXPECT_EQ( kept.WaitForStatus(), 200 );
	EXPECT_EQ( kept.Body(), "ok" );
}

// A host gets three connections at a time, and a live stream does not end by itself.
TEST_F( GameHTTP, AStreamEndsWithTheGameThatReadsIt )
{
	const std::string strPiece = CStandIn::Data( "1\r\nx\r\n" );
	std::string strPieces;
	for ( int iPiece = 0; iPiece < 60; iPiece++ )
		strPieces += strPiece + " pause:2000 ";
	Route( "/live", "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n", strPieces );
	Route( "/moved", "HTTP/1.1 302 Found\r\nLocation: " + URL( "/live" ) + "\r\nContent-Length: 0\r\n\r\n" );
	for ( const std::string strPath : { "/live", "/moved" } )
	{
		CClient crashing = m_ui.NewPipe( k_nGame );
		for ( int iStream = 0; iStream < 3; iStream++ )
		{
			CGameRequest( crashing, URL( strPath ) ).Stream();
			crashing.WaitFor< ClientHTTPDataReceived_t >();
		}

		crashing.Release();
		Route( strPath + "/next", Response( "", "ok" ) );
		CGameRequest next( m_game, URL( strPath + "/next" ) );
		next.Send();
		EXPECT_EQ( next.WaitForStatus(), 200 );
	}
}

TEST_F( GameHTTP, EachMethodWorksOnlyInItsStateOfTheRequest )
{
	Route( "/slow", "HTTP/1.1 200 OK\r\nContent-Length: 2048\r\n\r\n" + std::string( 512, 'x' ), "wait" );
	CGameRequest request( m_game, URL( "/slow" ) );
	float flPercent = 1;
	uint32 cub = 0;
	EXPECT_TRUE( m_http.GetHTTPDownloadProgressPct( request, &flPercent ) );
	EXPECT_EQ( flPercent, 0.0f );
	EXPECT_FALSE( m_http.CancelHTTPRequest( request ) );
	EXPECT_FALSE( m_http.DeferHTTPRequest( request ) );

	request.Send();
	WaitUntil( [&] { return m_http.GetHTTPDownloadProgressPct( request, &flPercent ) && flPercent == 25.0f; } );
	TavokAPICall_t hSecondCall = 1;
	EXPECT_FALSE( m_http.SendHTTPRequest( request, &hSecondCall ) );
	EXPECT_EQ( hSecondCall, 0u );
	EXPECT_FALSE( m_http.SetHTTPRequestContextValue( request, 1 ) );
	EXPECT_FALSE( m_http.SetHTTPRequestNetworkActivityTimeout( request, 1 ) );
	EXPECT_FALSE( m_http.SetHTTPRequestHeaderValue( request, "a", "b" ) );
	EXPECT_FALSE( m_http.GetHTTPResponseHeaderSize( request, "content-length", &cub ) );
	EXPECT_FALSE( m_http.GetHTTPResponseBodySize( request, &cub ) );

	EXPECT_TRUE( m_http.CancelHTTPRequest( request ) );
	EXPECT_EQ( request.WaitForStatus(), -200 );
	EXPECT_TRUE( m_http.GetHTTPResponseBodySize( request, &cub ) );

	EXPECT_TRUE( m_http.ReleaseHTTPRequest( request ) );
	EXPECT_FALSE( m_http.ReleaseHTTPRequest( request ) );
	EXPECT_FALSE( m_http.GetHTTPDownloadProgressPct( request, &flPercent ) );
	EXPECT_EQ( uint32( CGameRequest( m_game, URL( "/" ) ) ), 2u );
}

TEST_F( GameHTTP, AnEmptyBodyCanBeSentAndRead )
{
	Route( "/ping", Response( "", "" ) );
	CGameRequest request( m_game, URL( "/ping" ), k_EHTTPMethodPOST );
	EXPECT_TRUE( m_http.SetHTTPRequestRawPostBody( request, "text/plain", "", 0 ) );
	request.Send();
	EXPECT_EQ( request.WaitForStatus(), 200 );
	EXPECT_EQ( request.Body(), "" );
}

TEST_F( GameHTTP, AnUnknownMethodIsLeftForTheServerToJudge )
{
	CSpewCapture spew;
	Route( "*", "HTTP/1.1 501 Not Implemented\r\nContent-Length: 0\r\n\r\n" );
	for ( int nMethod : { -1, 0, 1000 } )
	{
		CGameRequest request( m_game, URL( "/" ), EHTTPMethod( nMethod ) );
		request.Send();
		EXPECT_EQ( request.WaitForStatus(), 501 ) << nMethod;
	}
}

TEST_F( GameHTTP, ARequestWithoutAURLFails )
{
	CSpewCapture spew;
	const uint32 hRequest = m_http.CreateHTTPRequest( k_EHTTPMethodGET, NULL );
	TavokAPICall_t hCall = 0;
	ASSERT_TRUE( m_http.SendHTTPRequest( hRequest, &hCall ) );
	const auto result = m_game.WaitForResult< ClientHTTPRequestCompleted_t >( hCall );
	EXPECT_FALSE( result.m_bRequestSucceeded );
	EXPECT_EQ( result.m_nStatusCode, 0 );
}

TEST_F( GameHTTP, OnlyTheRequestsOwnTimeoutEndsTheWait )
{
	m_server.Ask( "route * wait " + CStandIn::Data( Response( "", "late" ) ) );
	CGameRequest patient( m_game, URL( "/patient" ) ), hasty( m_game, URL( "/hasty" ) );
	EXPECT_TRUE( m_http.SetHTTPRequestNetworkActivityTimeout( patient, 300 ) );
	EXPECT_TRUE( m_http.SetHTTPRequestNetworkActivityTimeout( hasty, 30 ) );
	patient.Send();
	hasty.Send();
	WaitForRequests( 2 );

	Advance( 50 );
	EXPECT_EQ( hasty.WaitForStatus(), 0 );
	Advance( 50 );
	m_server.Ask( "release 2" );
	EXPECT_EQ( patient.WaitForStatus(), 200 );
}

TEST_F( GameHTTP, PrioritizingAndDeferringReorderTheQueue )
{
	// More requests than the engine opens connections to one host.
	m_server.Ask( "route * wait " + CStandIn::Data( Response( "", "ok" ) ) );
	std::deque< CGameRequest > requests;
	for ( int i = 0; i < 12; i++ )
		requests.emplace_back( m_game, URL( '/' + std::to_string( i ) ) ).Send();
	WaitUntil( [&] {
		bool bPending = true;
		OnEngine( [&] { bPending = GTavokEngine().GetHTTPClient()->BHasPendingWork(); } );
		return !bPending && m_server.Get( "requests" ) > 0;
	} );
	WaitForFrame();
	int cInFlight = 0;
	OnEngine( [&] { cInFlight = GTavokEngine().GetHTTPClient()->GetConnectionCount(); } );
	WaitForRequests( cInFlight );

	EXPECT_TRUE( m_http.PrioritizeHTTPRequest( requests[11] ) );
	EXPECT_TRUE( m_http.DeferHTTPRequest( requests[9] ) );
	for ( int cRequests = cInFlight + 1; cRequests <= 12; cRequests++ )
	{
		m_server.Ask( "release" );
		WaitForRequests( cRequests );
	}
	EXPECT_THAT( m_server.Ask( "target " + std::to_string( cInFlight ) ), StartsWith( "/11 " ) );
	EXPECT_THAT( m_server.Ask( "target -1" ), StartsWith( "/9 " ) );
}

TEST_F( GameHTTP, StreamsEveryFramingDirectlyBehindARedirectAndFromTheCache )
{
	const std::string strBody = RandomBytes( 0x20000 );
	const std::string strHead = "HTTP/1.1 200 OK\r\nCache-Control: max-age=1000\r\nX-Kind: body\r\n";
	const std::string strHalf = "10000\r\n";
	const struct
	{
		std::string m_strPath, m_strResponse, m_strLaterSteps;
	} rgFramings[] = {
		{ "/length", strHead + "Content-Length: 131072\r\n\r\n" + strBody, "" },
		{ "/chunked",
			strHead + "Transfer-Encoding: chunked\r\n\r\n" + strHalf + strBody.substr( 0, 0x10000 ) + "\r\n" + strHalf +
				strBody.substr( 0x10000 ) + "\r\n0\r\n\r\n",
			"" },
		{ "/close", strHead + "Connection: close\r\n\r\n" + strBody, "close" },
	};

	for ( const auto &framing : rgFramings )
	{
		auto ExpectStream = [&]( const std::string &strPath ) {
			SCOPED_TRACE( strPath );
			CGameRequest request( m_game, URL( strPath ) );
			request.Stream();
			EXPECT_EQ( request.WaitForStatus(), 200 );
			EXPECT_EQ( m_game.TakeAll< ClientHTTPHeadersReceived_t >().size(), 1u );
			EXPECT_TRUE( request.StreamedBody() == strBody );

			char rgchKind[8];
			EXPECT_TRUE( m_http.GetHTTPResponseHeaderValue( request, "x-kind", rgchKind, sizeof( rgchKind ) ) );
			EXPECT_FALSE( m_http.GetHTTPResponseBodyData( request, std::string( strBody ).data(), strBody.size() ) );
			m_ui.TakeCallbackIDs();
		};

		const std::string &strPath = framing.m_strPath;
		Route( strPath, framing.m_strResponse, framing.m_strLaterSteps );
		Route( "/to" + strPath, "HTTP/1.1 302 Found\r\nLocation: " + URL( strPath ) + "\r\nContent-Length: 2\r\n\r\nno" );
		ExpectStream( strPath );
		ExpectStream( "/to" + strPath );

		// Only a response that was not streamed is stored.
		CGameRequest whole( m_game, URL( strPath ) );
		whole.Send();
		EXPECT_EQ( whole.WaitForStatus(), 200 );
		const int64_t cRequests = m_server.Get( "requests" );
		ExpectStream( strPath );
		EXPECT_EQ( m_server.Get( "requests" ), cRequests ) << strPath;
	}
}

TEST_F( GameHTTP, OfflineModeAnswersFromTheCacheAlone )
{
	Route( "*", Response( "Cache-Control: max-age=1000\r\n", "kept" ) );
	CGameRequest online( m_game, URL( "/known" ) );
	online.Send();
	EXPECT_EQ( online.WaitForStatus(), 200 );

	m_ui.Utils().SetOfflineMode( true );
	for ( const char *pchCacheControl : { (const char *)NULL, "max-stale=5", "max-stale=5, Only-If-Cached" } )
	{
		CGameRequest known( m_game, URL( "/known" ) ), unknown( m_game, URL( "/unknown" ) );
		for ( CGameRequest *pRequest : { &known, &unknown } )
		{
			m_http.SetHTTPRequestHeaderValue( *pRequest, "Cache-Control", pchCacheControl );
			pRequest->Send();
		}
		EXPECT_EQ( known.WaitForStatus(), 200 );
		EXPECT_EQ( known.Body(), "kept" );
		EXPECT_EQ( abs( unknown.WaitForStatus() ), 504 );
	}
	EXPECT_EQ( m_server.Get( "requests" ), 1 );
}

TEST_F( GameHTTP, AReleasedRequestStillPostsItsCallbacks )
{
	m_server.Ask( "route * wait " + CStandIn::Data( Response( "", "unread" ) ) );
	CGameRequest request( m_game, URL( "/" ) );
	request.Stream();
	EXPECT_TRUE( m_http.ReleaseHTTPRequest( request ) );
	m_server.Ask( "release" );
	EXPECT_EQ( request.WaitForStatus(), 200 );
	EXPECT_EQ( m_game.WaitFor< ClientHTTPDataReceived_t >().m_cubData, 6u );
}
