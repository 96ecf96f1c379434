/*
 * Checks what a streaming handler hears of a response: one head, the body bytes, and an end that
 * carries their number. The tests script a local server with the bytes of a reply, attach a
 * recorder to a request, and compare a single string made of what was heard and how the request
 * ended. A broken response shows in that string by its missing end. The last test puts in a
 * handler that stops the request or the client from within its own calls.
 */
#include "tests/support/httpfixture.h"
#include "tests/support/httplog.h"
#include "tests/support/matchers.h"

using testing::HasSubstr;

namespace
{
struct Framing_t
{
	std::string m_strBytes;
	// Goes behind the data in the route command, hence the leading space. Without a length or
	// chunks, the closing of the connection is the end of the body.
	const char *m_pchThen;
};

// The body "hello world".
const Framing_t k_rgFramings[] = {
	{ "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n6\r\nhello \r\n5\r\nworld\r\n0\r\n\r\n", "" },
	{ "HTTP/1.1 200 OK\r\nContent-Length: 11\r\n\r\nhello world", "" },
	{ "HTTP/1.1 200 OK\r\n\r\nhello world", " close" },
};

class HTTPStreaming : public testing::Test
{
protected:
	// What the handler heard, and the outcome behind it.
	std::string Stream( const std::string &strURL, EHTTPMethod eMethod = k_EHTTPMethodGET )
	{
		HTTPRequest_t pRequest = NewHTTPRequest( strURL, eMethod );
		CRefPtr< CStreamRecorder > pRecorder = CStreamRecorder::AttachTo( pRequest );
		HTTPHandle_t pHandle = m_http.Fetch( pRequest );
		if ( pHandle->BSucceeded() )
		{
			EXPECT_EQ( pRequest->GetStreamingResponseHandler(), nullptr );
		}
		return pRecorder->m_strHeard + " " + Outcome( pHandle );
	}

	// Declared before the client, so it is destroyed after it.
	CStandIn m_server{ "http_server" };
	CHTTPFixture m_http;
};
}  // namespace

TEST_F( HTTPStreaming, DeliversEveryFramingDirectlyAndBehindARedirect )
{
	CStandIn secure( "http_server", { "tls=1" } );
	m_http.RestartClient( { .m_strTrustStore = secure.Path( "authority.pem" ) } );
	for ( auto [pServer, strURL] :
		{ std::pair( &m_server, URLOf( m_server, "/s" ) ), std::pair( &secure, SecureURLOf( secure, "/s" ) ) } )
	{
		// The redirect stays on the plain server, so the second round leads from HTTP to HTTPS.
		Route( m_server, "/moved", HTTPRedirect( strURL ) );
		for ( const Framing_t &framing : k_rgFramings )
		{
			for ( const char *pchCut : { "", "bytewise:" } )
			{
				SCOPED_TRACE( strURL + " " + pchCut + framing.m_strBytes );
				pServer->Ask( std::string( "route /s " ) + pchCut + CStandIn::Data( framing.m_strBytes ) + framing.m_pchThen );
				EXPECT_EQ( Stream( strURL ), "<head 200>hello world<end 11> 200" );
				// A single head is heard, so the 302 and its body are kept from the handler.
				EXPECT_EQ( Stream( URLOf( m_server, "/moved" ) ), "<head 200>hello world<end 11> 200" );
			}
		}
	}
}

TEST_F( HTTPStreaming, DeliversALargeBodyWhole )
{
	constexpr uint32 k_cubBody = 5'000'000;
	std::string strExpected;
	// 251 divides no power of two, so a lost or repeated block shows: byte 4096 is 80, not 0.
	for ( uint32 i = 0; i < k_cubBody; i++ )
		strExpected += char( i % 251 );

	CStandIn secure( "http_server", { "tls=1" } );
	m_http.RestartClient( { .m_strTrustStore = secure.Path( "authority.pem" ) } );
	for ( auto [pServer, strURL] :
		{ std::pair( &m_server, URLOf( m_server, "/big" ) ), std::pair( &secure, SecureURLOf( secure, "/big" ) ) } )
	{
		pServer->Set( "big-size=" + std::to_string( k_cubBody ) );
		// Compared outside the macro, which would otherwise print both five-megabyte strings on a
		// failure.
		EXPECT_TRUE( Stream( strURL ) == "<head 200>" + strExpected + "<end 5000000> 200" ) << strURL;
		EXPECT_TRUE( BodyOf( m_http.Fetch( strURL ) ) == strExpected ) << strURL;
	}
}

TEST_F( HTTPStreaming, DeliversARedirectThatIsRefusedAndResponsesWithoutABody )
{
	Route( m_server, "/loop", HTTPRedirect( URLOf( m_server, "/loop" ) ) );
	Route( m_server, "/locked", HTTPReply( 401, "", "who?" ) );
	// Answers a HEAD request, so no body follows the length and none may be waited for.
	Route( m_server, "/head", "HTTP/1.1 200 OK\r\nContent-Length: 11\r\n\r\n" );
	EXPECT_EQ( Stream( URLOf( m_server, "/loop" ) ), "<head 302>moved<end 5> 302" );
	EXPECT_EQ( Stream( URLOf( m_server, "/locked" ) ), "<head 401>who?<end 4> 401" );
	EXPECT_EQ( Stream( URLOf( m_server, "/head" ), k_EHTTPMethodHEAD ), "<head 200><end 0> 200" );
}

TEST_F( HTTPStreaming, ABrokenStreamHasNoEnd )
{
	CHTTPLogCapture log;
	Route( m_server, "/cut", "HTTP/1.1 200 OK\r\nContent-Length: 11\r\n\r\nhello", "close" );
	// With no length given, an orderly close would end the body properly; only the reset marks it
	// as broken.
	Route( m_server, "/reset", "HTTP/1.1 200 OK\r\n\r\nhello", "reset" );
	Route( m_server, "/gzip", HTTPReply( 200, "Content-Encoding: gzip\r\n", "x" ) );
	EXPECT_EQ( Stream( URLOf( m_server, "/cut" ) ), "<head 200>hello failed" );
	EXPECT_EQ( Stream( URLOf( m_server, "/reset" ) ), "<head 200>hello failed" );
	EXPECT_EQ( Stream( URLOf( m_server, "/gzip" ) ), " failed" );
	EXPECT_THAT( log.Take(), HasSubstr( "content-encoding: gzip is not supported with streaming" ) );
}

TEST_F( HTTPStreaming, AHandlerMayAbortOrShutDownInAnyOfItsCalls )
{
	// Acts in the call that brings the counter to 0. A call after that would leave it at -1, which
	// the test would notice.
	struct CQuitter final : IHTTPStreamingResponseHandler
	{
		void OnHeadersReceived( CHTTPRequestHandle *pHandle, KeyValues * ) override { OnCall( pHandle ); }
		void OnBodyData( CHTTPRequestHandle *pHandle, CUtlBuffer *, uint32 ) override { OnCall( pHandle ); }
		void OnBodyComplete( CHTTPRequestHandle *pHandle, uint32 ) override { OnCall( pHandle ); }

		void OnCall( CHTTPRequestHandle *pHandle )
		{
			if ( --m_cCallsLeft != 0 )
				return;
			if ( m_bShutDown )
				pHandle->AccessClient()->Shutdown();
			else
				pHandle->AccessClient()->AbortRequest( pHandle );
		}

		int m_cCallsLeft = 0;
		bool m_bShutDown = false;
	};

	for ( const Framing_t &framing : k_rgFramings )
	{
		Route( m_server, "/s", framing.m_strBytes, framing.m_pchThen );
		// iCase / 2 picks the call and iCase % 2 the deed: case 3 starts the counter at 2 and
		// shuts the client down in the second call.
		for ( int iCase = 0; iCase < 6; iCase++ )
		{
			m_http.RestartClient( {} );
			auto pQuitter = AdoptRef( new CQuitter );
			pQuitter->m_cCallsLeft = 1 + iCase / 2;
			pQuitter->m_bShutDown = iCase % 2;
			HTTPRequest_t pRequest = NewHTTPRequest( URLOf( m_server, "/s" ) );
			pRequest->SetStreamingResponseHandler( pQuitter );

			EXPECT_EQ( Outcome( m_http.Fetch( pRequest ) ), "failed" ) << iCase << framing.m_strBytes;
			EXPECT_EQ( pQuitter->m_cCallsLeft, 0 );
			EXPECT_EQ( m_http.Client().GetConnectionCount(), 0 );
		}
	}
}
