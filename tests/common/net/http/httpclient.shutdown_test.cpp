// The client goes away in the middle of every kind of work. The sanitizers and the race detector are the judges.

#include "tests/support/httpfixture.h"
#include "tests/support/machine.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <valgrind/valgrind.h>

namespace
{
// Under the race detector each stage takes seconds, so there are fewer.
int NextStage( int cFrames )
{
	return RUNNING_ON_VALGRIND ? 4 * cFrames + 3 : cFrames + cFrames / 4 + 1;
}

class HTTPShutdown : public testing::Test
{
protected:
	// Ends the client after ever more frames, until the requests were through before it.
	void InterruptAtEveryStage( const std::vector< std::string > &vecURLs, bool bStreamed = false )
	{
		CSpewCapture spew;
		bool bFinished = false;
		for ( int cFrames = 0; !bFinished; cFrames = NextStage( cFrames ) )
		{
			std::vector< HTTPHandle_t > vecHandles = Start( vecURLs, bStreamed );
			int cFramesLeft = cFrames;
			ASSERT_TRUE( m_http.BRunUntil( [&] {
				bFinished =
					std::ranges::all_of( vecHandles, []( const HTTPHandle_t &pHandle ) { return pHandle->BIsCompleted(); } );
				return bFinished || cFramesLeft-- == 0;
			} ) );

			m_http.DestroyClient();
			for ( const HTTPHandle_t &pHandle : vecHandles )
				ASSERT_EQ( pHandle->GetRefCount(), 1 ) << "after " << cFrames << " frames";
		}
		EXPECT_TRUE( m_http.BRunUntil( [] { return CNet::GetConnectionCount( k_EConnectionTypeTCP ) == 0; } ) );
		EXPECT_EQ( spew.Take(), "" );
	}

	std::vector< HTTPHandle_t > Start( const std::vector< std::string > &vecURLs, bool bStreamed )
	{
		m_http.RestartClient( m_options );
		m_http.Client().SetManualProxy( !m_strProxy.empty(), m_strProxy.c_str() );
		std::vector< HTTPHandle_t > vecHandles;
		for ( const std::string &strURL : vecURLs )
		{
			HTTPRequest_t pRequest = NewHTTPRequest( strURL );
			if ( bStreamed )
				CStreamRecorder::AttachTo( pRequest );
			vecHandles.push_back( m_http.Send( pRequest ) );
		}
		return vecHandles;
	}

	// Each framing byte by byte, directly and behind a redirect.
	static std::vector< std::string > RouteFramings( CStandIn &server, const std::string &strOrigin )
	{
		server.Ask( "route /1 bytewise:" + CStandIn::Data( HTTPReply( 200, "", "hello" ) ) );
		server.Ask( "route /2 bytewise:" +
			CStandIn::Data( "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nhi\r\n0\r\n\r\n" ) );
		server.Ask( "route /3 bytewise:" + CStandIn::Data( "HTTP/1.1 200 OK\r\n\r\nhello" ) + " close" );
		Route( server, "/moved", HTTPRedirect( strOrigin + "/1" ) );
		return { strOrigin + "/moved", strOrigin + "/2", strOrigin + "/3", strOrigin + "/1" };
	}

	CHTTPFixture m_http;
	CHTTPFixture::Options_t m_options;
	std::string m_strProxy;
};
}  // namespace

TEST_F( HTTPShutdown, InResponsesAndStreams )
{
	CStandIn server( "http_server" );
	for ( bool bStreamed : { false, true } )
		InterruptAtEveryStage( RouteFramings( server, URLOf( server, "" ) ), bStreamed );
}

TEST_F( HTTPShutdown, InHandshakesAndTunnels )
{
	CStandIn server( "http_server", { "tls=1" } );
	CStandIn proxy( "proxy" );
	m_options.m_strTrustStore = server.Path( "authority.pem" );
	Route( server, "/kept", HTTPReply( 200, "", "hello" ) );
	Route( server, "/closed", "HTTP/1.1 200 OK\r\n\r\nhello", "cut" );
	for ( const std::string &strProxy : { std::string(), proxy.GetAddress() } )
	{
		m_strProxy = strProxy;
		InterruptAtEveryStage( { SecureURLOf( server, "/kept" ), SecureURLOf( server, "/closed" ) } );
	}
}

TEST_F( HTTPShutdown, InQueuesAndRetries )
{
	CStandIn server( "http_server", { "requests-per-connection=3" } );
	InterruptAtEveryStage( std::vector( 50, URLOf( server, "/" ) ) );
}

TEST_F( HTTPShutdown, InLookupsRevalidationsAndStores )
{
	CStandIn server( "http_server" );
	CTempDir cache;
	m_options.m_strCacheDirectory = cache.Path();
	Route( server, "/fresh", HTTPReply( 200, "Cache-Control: max-age=600\r\n", "fresh" ) );
	Route( server, "/stale", HTTPReply( 200, "Cache-Control: no-cache\r\nETag: 1\r\n", "stale" ) );
	Route( server, "/moved", HTTPRedirect( URLOf( server, "/stale" ) ) );
	for ( int iPass = 0; iPass < 2; iPass++ )
		InterruptAtEveryStage( { URLOf( server, "/fresh" ), URLOf( server, "/stale" ), URLOf( server, "/moved" ) } );
}

#ifndef SANITIZED_BUILD
class HTTPShutdownRaces : public testing::TestWithParam< const char * >
{};

TEST_P( HTTPShutdownRaces, AreNoneToTheRaceDetector )
{
	SKIP_IF_EMULATED( "valgrind does not run under qemu" );
	EXPECT_EQ( CountPassedUnderHelgrind( std::string( "HTTPShutdown." ) + GetParam() ), 1 );
}

INSTANTIATE_TEST_SUITE_P( Client, HTTPShutdownRaces,
	testing::Values( "InResponsesAndStreams", "InHandshakesAndTunnels", "InQueuesAndRetries", "InLookupsRevalidationsAndStores" ),
	[]( const testing::TestParamInfo< const char * > &info ) { return info.param; } );
#endif
