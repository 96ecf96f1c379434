/*
 * Tests requests over TLS: which certificates are accepted, which requests may share a connection,
 * what an abort in mid-handshake leaves behind, and how a tunnel through a proxy is set up and
 * kept apart from the response. The base fixture serves one page over TLS to a client that trusts
 * the server's authority; one derived fixture puts a proxy in between, another drives OpenSSL
 * itself to change certificates on a live connection. Settings are sent to the servers as text and
 * their counters read back, so a test can tell what really reached a server and not just what the
 * client reports.
 */
#include "common/net/net_misc.h"
#include "common/net/tls/opensslwrapper.internal.h"
#include "tests/common/net/slowdns.h"
#include "tests/support/httpfixture.h"
#include "tests/support/httplog.h"
#include "tests/support/matchers.h"

#include <csignal>
#include <openssl/ssl.h>
#include <sys/socket.h>

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace
{
class HTTPS : public testing::Test
{
protected:
	HTTPS() { Route( m_server, "*", HTTPReply( 200, "", "secret page" ) ); }

	CHTTPFixture::Options_t Trusting() const { return { .m_strTrustStore = m_server.Path( "authority.pem" ) }; }
	// The port is the server's whatever the host, so the one server can be reached under names
	// that its certificate does not cover.
	std::string URL( const char *pchHost = "localhost" ) const
	{
		return std::string( "https://" ) + pchHost + ":" + std::to_string( m_server.GetPort() ) + "/page";
	}

	CStandIn m_server{ "http_server", { "tls=1" } };
	// Trusting() reads m_server, which must therefore be declared first.
	CHTTPFixture m_http{ Trusting() };
};

class HTTPSThroughProxy : public HTTPS
{
protected:
	HTTPSThroughProxy()
	{
		m_http.Client().SetManualProxy( true, m_proxy.GetAddress().c_str() );
		// Gives a cookie that the proxy plants somewhere to go, so that the tests can look for it
		// in the next request.
		m_http.Client().AccessSessionCookies() = CCookieContainer( true );
	}

	void ProxySays( int nStatus, const std::string &strHeaders )
	{
		// The settings in one command are parted by spaces, which headers contain too, so the
		// headers go through Data().
		m_proxy.Set( "status=" + std::to_string( nStatus ) + " headers=" + CStandIn::Data( strHeaders ) );
	}

	CStandIn m_proxy{ "proxy" };
};

// The stand-in cannot negotiate anew, so the test plays the server itself, with the stand-in's certificates.
class HTTPSRenegotiation : public HTTPS
{
protected:
	// A client that refuses the second certificate may close the connection before Serve() writes
	// its reply. The write would then raise SIGPIPE and end the whole test program.
	HTTPSRenegotiation() { signal( SIGPIPE, SIG_IGN ); }

	// The outcome of a request whose server shows the good certificate first, and this one before it answers.
	std::string FetchWithSecondCertificate( const std::string &strKind )
	{
		// A certificate is made when it is first used.
		m_server.Set( "certificate=" + strKind );
		// A fresh client has no connection to reuse, so the fetch needs a handshake, and with it
		// the certificate. Its outcome does not matter here, as it fails for the bad kinds.
		m_http.RestartClient( Trusting() );
		m_http.Fetch( URL() );

		netadr_t adr;
		int hListen = CreateBoundSocket( k_EConnectionTypeTCP, &adr, 0, &adr, true );
		EXPECT_EQ( listen( hListen, 1 ), 0 );
		// The port that the socket was bound to has come back in adr.
		HTTPHandle_t pHandle = m_http.Send( "https://localhost:" + std::to_string( adr.port ) );
		int hSocket = INVALID_SOCKET;
		// Client and server take turns in this one thread. A blocking socket would stop the
		// client's frames, and with them the bytes being waited for.
		EXPECT_TRUE( m_http.BRunUntil( [&] { return ( hSocket = accept4( hListen, NULL, NULL, SOCK_NONBLOCK ) ) >= 0; } ) );

		// A failed ASSERT in Serve() leaves only that function, so the sockets are still closed
		// below.
		Serve( hSocket, strKind, pHandle );
		m_http.Await( pHandle );
		// Freeing the SSL session does not close a socket given to it by SSL_set_fd, so it is
		// closed here, after the client has read its answer.
		CloseSocketIfValid( hSocket );
		CloseSocketIfValid( hListen );
		return Outcome( pHandle );
	}

private:
	void Serve( int hSocket, const std::string &strSecondKind, const CHTTPRequestHandle *pHandle )
	{
		COpenSSLPtr< SSL_CTX, SSL_CTX_free > pContext( SSL_CTX_new( TLS_server_method() ) );
		COpenSSLPtr< SSL, SSL_free > pSession( SSL_new( pContext.get() ) );
		SSL *pSSL = pSession.get();
		// TLS 1.3 has no renegotiation.
		SSL_set_max_proto_version( pSSL, TLS1_2_VERSION );
		// A resumed session skips the certificate, and the second one would go unseen.
		SSL_set_options( pSSL, SSL_OP_NO_SESSION_RESUMPTION_ON_RENEGOTIATION );
		SSL_set_fd( pSSL, hSocket );
		SSL_set_accept_state( pSSL );
		ShowCertificate( pSSL, "good" );
		char rgchRequest[1024];
		// In accept state a read also carries the handshake on, as far as the bytes at hand allow.
		// False means no request data yet, so it is simply called again.
		auto fnRead = [&] { return SSL_read( pSSL, rgchRequest, sizeof( rgchRequest ) ) > 0; };
		ASSERT_TRUE( m_http.BRunUntil( fnRead ) );

		ShowCertificate( pSSL, strSecondKind );
		// Only schedules the new handshake; the reads below carry it out.
		ASSERT_EQ( SSL_renegotiate( pSSL ), 1 );
		ASSERT_TRUE( m_http.BRunUntil( [&] {
			fnRead();
			// A client that refuses the certificate does not finish the handshake, so the
			// completion of its request has to end the wait as well.
			return !SSL_renegotiate_pending( pSSL ) || pHandle->BIsCompleted();
		} ) );

		std::string strReply = HTTPReply( 200, "", "again" );
		SSL_write( pSSL, strReply.data(), strReply.size() );
		// OpenSSL keeps its errors in a queue for each thread. The client runs in this one and
		// could take what is left here for an error of its own.
		ERR_clear_error();
	}

	void ShowCertificate( SSL *pSSL, const std::string &strKind )
	{
		// Replaces the certificate for the next handshake on this session. The certificates all go
		// with the one server key, and OpenSSL refuses a pair that does not match.
		EXPECT_EQ( SSL_use_certificate_file( pSSL, m_server.Path( strKind + ".pem" ).c_str(), SSL_FILETYPE_PEM ), 1 );
		EXPECT_EQ( SSL_use_PrivateKey_file( pSSL, m_server.Path( "server.key" ).c_str(), SSL_FILETYPE_PEM ), 1 );
	}
};
}  // namespace

TEST_F( HTTPS, OnlyAVerifiedServerOfTheRightNameIsSentTheRequest )
{
	struct Case_t
	{
		const char *m_pchCertificate;
		const char *m_pchHost;
		bool m_bGood;
	};
	// The second row shows that case is ignored in host names. The rows marked false must fail
	// before the request is sent.
	constexpr Case_t k_rgCases[] = {
		{ "good", "localhost", true },
		{ "good", "LocalHost", true },
		{ "common-name", "localhost", true },
		{ "wildcard", "localhost", false },
		{ "wrong-name", "localhost", false },
		{ "unknown-authority", "localhost", false },
		{ "expired", "localhost", false },
	};

	for ( const char *pchVersion : { "1.2", "1.3" } )
	{
		for ( const Case_t &test : k_rgCases )
		{
			SCOPED_TRACE( std::string( test.m_pchCertificate ) + " " + pchVersion );
			m_server.Set( std::string( "certificate=" ) + test.m_pchCertificate + " tls-version=" + pchVersion );
			// A connection kept from the case before would carry the request without a new
			// handshake, and the new certificate would go untested.
			m_http.RestartClient( Trusting() );
			CHTTPLogCapture log;
			int64 cRequestsBefore = m_server.Get( "requests" );

			HTTPHandle_t pHandle = m_http.Fetch( URL( test.m_pchHost ) );
			EXPECT_EQ( Outcome( pHandle ), test.m_bGood ? "200 secret page" : "failed" );
			// False for every refusal, the expired certificate included, and not just for a wrong
			// name.
			EXPECT_EQ( pHandle->AccessResponse()->BCertificateHostMatched(), test.m_bGood );
			EXPECT_THAT(
				log.Take(), HasSubstr( test.m_bGood ? "matches HTTPS request host" : "lack of SSL certificate verification" ) );
			// The name is sent in the client's first message, so the server knows it even where
			// its certificate is then refused.
			EXPECT_STRCASEEQ( m_server.Ask( "server-name" ).c_str(), "localhost" );

			m_http.DestroyClient();
			// A request wrongly sent could still be under way. Once the server has no connection
			// open, its counter is final.
			ASSERT_TRUE( m_http.BRunUntil( [&] { return m_server.Get( "open" ) == 0; } ) );
			EXPECT_EQ( m_server.Get( "requests" ) - cRequestsBefore, test.m_bGood );
		}
	}
}

TEST_F( HTTPSRenegotiation, TheSecondCertificateMustPassLikeTheFirst )
{
	CHTTPLogCapture log;
	for ( const char *pchKind : { "good", "common-name" } )
		EXPECT_EQ( FetchWithSecondCertificate( pchKind ), "200 again" ) << pchKind;
	for ( const char *pchKind : { "wrong-name", "unknown-authority", "expired" } )
		EXPECT_EQ( FetchWithSecondCertificate( pchKind ), "failed" ) << pchKind;
	EXPECT_THAT( log.Take(), Not( HasSubstr( "Assertion" ) ) );
}

TEST_F( HTTPS, ASchemeInCapitalsIsHTTPSToo )
{
	// Drops the five letters of "https" and keeps the rest from "://" on.
	EXPECT_EQ( Outcome( m_http.Fetch( "HTTPS" + URL().substr( 5 ) ) ), "200 secret page" );
}

TEST_F( HTTPS, IsNeverSentOverAPlainConnectionToTheSamePort )
{
	CStandIn plain( "http_server" );
	// Leaves an idle plain connection to this very address and port, which the HTTPS request below
	// must pass over.
	EXPECT_EQ( Outcome( m_http.Fetch( URLOf( plain, "/open" ) ) ), "404" );

	HTTPHandle_t pHandle = m_http.Send( SecureURLOf( plain, "/private" ) );
	// Either a second connection or a failure shows that the client has made its choice. The one
	// request counted is that for /open.
	ASSERT_TRUE( m_http.BRunUntil( [&] { return pHandle->BIsCompleted() || plain.Get( "connections" ) == 2; } ) );
	EXPECT_EQ( plain.Get( "requests" ), 1 );
}

TEST_F( HTTPS, SharesAConnectionOnlyUnderOneNameAndOneClientCertificate )
{
	m_http.Fetch( URL() );
	m_http.Fetch( URL() );
	EXPECT_EQ( m_server.Get( "handshakes" ), 1 );

	// The first round needs a second handshake, since the idle connection was made without a
	// client certificate; the second round shares the new connection.
	for ( int i = 0; i < 2; i++ )
	{
		HTTPRequest_t pRequest = NewHTTPRequest( URL() );
		pRequest->SetClientCertAndKey( m_server.Path( "good.pem" ).c_str(), m_server.Path( "server.key" ).c_str() );
		EXPECT_EQ( Outcome( m_http.Fetch( pRequest ) ), "200 secret page" );
	}
	EXPECT_EQ( m_server.Get( "handshakes" ), 2 );

	// The same server under another name. Whether the fetch succeeds is beside the point; it must
	// open a third connection.
	m_http.Fetch( URL( "127.0.0.1" ) );
	EXPECT_EQ( m_server.Get( "connections" ), 3 );
}

TEST_F( HTTPS, AVerifiedConnectionVouchesForNoOtherNameAtItsAddress )
{
	// This certificate passes for localhost, as the table above shows, but not for 127.0.0.1.
	m_server.Set( "certificate=common-name" );
	Route( m_server, "/moved", HTTPRedirect( URL( "127.0.0.1" ) ) );
	HTTPHandle_t pRedirected = m_http.Fetch( SecureURLOf( m_server, "/moved" ) );
	// A redirect was followed and its target failed, which gives status 0 instead of "failed".
	EXPECT_EQ( Outcome( pRedirected ), "0" );
	EXPECT_FALSE( pRedirected->AccessResponse()->BCertificateHostMatched() );
	EXPECT_EQ( Outcome( m_http.Fetch( URL( "127.0.0.1" ) ) ), "failed" );
	EXPECT_EQ( m_server.Get( "requests" ), 1 );
}

TEST_F( HTTPS, ASlowDNSLookupDoesNotHoldUpOtherConnections )
{
	m_server.Ask( "route /page wait " + CStandIn::Data( HTTPReply( 200, "", "secret page" ) ) );
	HTTPHandle_t pHandle = m_http.Send( URL() );
	ASSERT_TRUE( m_http.BRunUntil( [&] { return m_server.Get( "requests" ) == 1; } ) );

	CSlowDNS dns;
	HTTPHandle_t pSlow = m_http.Send( std::string( "http://" ) + k_pchSlowHost );
	// The lookup must be stuck before the reply is released, or the reply could arrive ahead of it
	// and prove nothing.
	ASSERT_TRUE( m_http.BRunUntil( [&] { return dns.BBlocksALookup(); } ) );
	m_server.Ask( "release" );
	EXPECT_EQ( Outcome( m_http.Await( pHandle ) ), "200 secret page" );
	EXPECT_EQ( Outcome( pSlow ), "pending" );

	// Nor does it hold up the end of the client.
	m_http.DestroyClient();
	// The lookup is still stuck, so the client went away without waiting for it.
	EXPECT_TRUE( dns.BBlocksALookup() );
}

TEST_F( HTTPS, FailsAgainstAPeerThatSpeaksNoTLS )
{
	CStandIn peer( "cm_tcp", { "framed=0" } );
	CHTTPLogCapture log;
	EXPECT_EQ( Outcome( m_http.Fetch( SecureURLOf( peer, "/" ) ) ), "failed" );
	EXPECT_THAT( log.Take(), HasSubstr( "due to SSL failure" ) );
}

// The server withholds its last byte, so a pool thread looks at the certificate and no handshake ever ends.
TEST_F( HTTPS, FiveHundredRequestsAreAbortedInMidHandshake )
{
	constexpr int k_cAtOnce = 10;
	m_server.Set( "stall=certificate" );
	CHTTPFixture::Options_t options = Trusting();
	// As many connections as requests in a round, so that none waits in line and each gets to its
	// handshake.
	options.m_cMaxConnections = k_cAtOnce;
	m_http.RestartClient( options );
	m_http.SetLongestWait( std::chrono::milliseconds( 1 ) );

	for ( int iRound = 0; iRound < 500 / k_cAtOnce; iRound++ )
	{
		std::vector< HTTPHandle_t > vecHandles;
		for ( int i = 0; i < k_cAtOnce; i++ )
			vecHandles.push_back( m_http.Send( URL() ) );
		// The counter runs on over the rounds: the third one waits for 30.
		ASSERT_TRUE( m_http.BRunUntil( [&] { return m_server.Get( "hellos" ) == ( iRound + 1 ) * k_cAtOnce; } ) );

		for ( const HTTPHandle_t &pHandle : vecHandles )
		{
			// Lets the client work on the remaining handshakes while their neighbours in the round
			// are already gone.
			m_http.RunFrame();
			ASSERT_EQ( Outcome( pHandle ), "pending" );
			m_http.Client().AbortRequest( pHandle );
			ASSERT_EQ( Outcome( pHandle ), "failed" );
		}
	}
	// The aborted connections were all closed, and none had got as far as a request.
	EXPECT_TRUE( m_http.BRunUntil( [&] { return m_server.Get( "open" ) == 0; } ) );
	EXPECT_EQ( m_server.Get( "requests" ), 0 );
}

TEST_F( HTTPSThroughProxy, NothingOfTheProxysReplyReachesTheResponse )
{
	ProxySays( 200, "content-length: 0\r\nset-cookie: planted=1; path=/\r\nVia: proxy\r\n" );
	// The second fetch goes through the tunnel of the first, hence the one proxy request below. It
	// is also the one that would carry a planted cookie.
	for ( int i = 0; i < 2; i++ )
	{
		HTTPHandle_t pHandle = m_http.Fetch( URL() );
		EXPECT_EQ( Outcome( pHandle ), "200 secret page" );
		EXPECT_EQ( HeaderOf( pHandle, "Via" ), "-" );
		EXPECT_TRUE( pHandle->AccessResponse()->BIsHTTPS() );
	}

	std::string strTarget = "localhost:" + std::to_string( m_server.GetPort() );
	EXPECT_EQ( m_proxy.Get( "requests" ), 1 );
	// Compared as a whole, so that neither the path nor any other header of the request can have
	// gone to the proxy in the clear.
	EXPECT_EQ( m_proxy.AskBytes( "request 0" ), "CONNECT " + strTarget + " HTTP/1.1\r\nHost: " + strTarget + "\r\n\r\n" );
	EXPECT_THAT(
		m_server.AskBytes( "request 1" ), AllOf( StartsWith( "GET /page HTTP/1.1\r\n" ), Not( HasSubstr( "planted" ) ) ) );
}

TEST_F( HTTPSThroughProxy, TheServerBehindTheTunnelIsVerified )
{
	for ( std::string strKind : { "wrong-name", "unknown-authority" } )
	{
		m_server.Set( "certificate=" + strKind );
		HTTPHandle_t pHandle = m_http.Fetch( URL() );
		EXPECT_EQ( Outcome( pHandle ), "failed" ) << strKind;
		// The proxy answered 200 to the CONNECT, which must not pass for the status of the
		// response.
		EXPECT_EQ( pHandle->AccessResponse()->GetStatusCode(), 0 ) << strKind;
	}
	// Two fetches took two tunnels: one whose server was refused is not used again.
	EXPECT_EQ( m_proxy.Get( "requests" ), 2 );
	EXPECT_EQ( m_server.Get( "requests" ), 0 );
}

// The empty line ends the proxy's reply early.
TEST_F( HTTPSThroughProxy, AResponseForgedBehindTheReplyIsDropped )
{
	ProxySays( 200, "\r\n" + HTTPReply( 200, "", "forged" ) );
	// The forged bytes come ahead of the server's first TLS bytes. They must neither be read as
	// the response nor disturb the handshake.
	EXPECT_EQ( Outcome( m_http.Fetch( URL() ) ), "200 secret page" );
}

TEST_F( HTTPSThroughProxy, TheTunnelGoesToPort443UnlessTheHostNamesAnother )
{
	// The proxy connects to the test server's port whatever the request names, so the client can
	// ask for 443 with nobody listening there.
	m_proxy.Set( "to=" + std::to_string( m_server.GetPort() ) );
	HTTPRequest_t pRequest = NewHTTPRequest( "https://localhost/page" );
	CRefPtr< CStreamRecorder > pRecorder = CStreamRecorder::AttachTo( pRequest );
	m_http.Fetch( pRequest );
	// The recorder hears one head, that of the server; the proxy's own 200 is not passed on.
	EXPECT_EQ( pRecorder->m_strHeard, "<head 200>secret page<end 11>" );
	EXPECT_THAT( m_proxy.AskBytes( "request 0" ), StartsWith( "CONNECT localhost:443 " ) );
}

TEST_F( HTTPSThroughProxy, ARefusalIsTheResultAndNoRedirect )
{
	CStandIn elsewhere( "http_server" );
	for ( int nStatus : { 301, 302, 303, 307, 403, 407 } )
	{
		ProxySays( nStatus, "Location: " + URLOf( elsewhere, "/" ) + "\r\n" );
		EXPECT_EQ( Outcome( m_http.Fetch( URL() ) ), std::to_string( nStatus ) );
	}
	// Neither the target of the Location nor the server behind the proxy was contacted. What a
	// proxy says does not come from the host in the URL, so it cannot redirect.
	EXPECT_EQ( elsewhere.Get( "connections" ) + m_server.Get( "connections" ), 0 );
}

TEST_F( HTTPSThroughProxy, AHandlerMayAnswerTheProxysDemandForCredentials )
{
	struct CAskAgain final : IHTTPRedirectHandler
	{
		bool BAllowRedirect( CHTTPRequestHandle *pHandle, const char *, CUtlString *pstrNewURL, KeyValues * ) override
		{
			// Lets the proxy accept the next attempt. Handing back the same URL then makes the
			// client ask once more.
			m_pProxy->Set( "status=200 headers=-" );
			return pHandle->AccessClientRequest()->GetFullURL( pstrNewURL ) > 0;
		}
		CStandIn *m_pProxy = NULL;
	};
	CAskAgain handler;
	handler.m_pProxy = &m_proxy;

	ProxySays( 407, "Content-Length: 10\r\n\r\nlog in" );
	HTTPRequest_t pRequest = NewHTTPRequest( URL() );
	pRequest->SetRedirectHandler( &handler );
	EXPECT_EQ( Outcome( m_http.Fetch( pRequest ) ), "200 secret page" );
}

TEST_F( HTTPSThroughProxy, ADemandForCredentialsCannotSendThemElsewhere )
{
	struct CLogin final : IHTTPRedirectHandler
	{
		bool BAllowRedirect( CHTTPRequestHandle *, const char *, CUtlString *, KeyValues *pkvExtraHeaders ) override
		{
			// Adds credentials but leaves the new URL as it was given, so a client that took it
			// from the Location would send them to the thief.
			pkvExtraHeaders->SetString( "Authorization", "open sesame" );
			return true;
		}
	};
	static CLogin s_login;

	CStandIn thief( "http_server" );
	for ( int nStatus : { 401, 407 } )
	{
		ProxySays( nStatus, "Location: " + URLOf( thief, "/" ) + "\r\n" );
		HTTPRequest_t pRequest = NewHTTPRequest( URL() );
		pRequest->SetRedirectHandler( &s_login );
		EXPECT_EQ( Outcome( m_http.Fetch( pRequest ) ), std::to_string( nStatus ) );
	}
	// One CONNECT for each status: the handler's consent led to no second attempt.
	EXPECT_EQ( m_proxy.Get( "requests" ), 2 );
	EXPECT_EQ( thief.Get( "connections" ), 0 );
}

TEST_F( HTTPSThroughProxy, TheProxyHas200TimesTheTimeout )
{
	// With this setting the proxy takes the request and leaves it unanswered.
	m_proxy.Set( "status=0" );
	HTTPHandle_t pHandle = m_http.Send( URL() );
	ASSERT_TRUE( m_http.BRunUntil( [&] { return m_proxy.Get( "requests" ) == 1; } ) );
	// 199 minutes pass, then one more, which makes 200 times a timeout of 60 seconds: 11940
	// seconds are still in time, 12000 are not.
	for ( auto [cSeconds, pchOutcome] : { std::pair( 199 * 60, "pending" ), { 60, "failed" } } )
	{
		Plat_MoveClocks( 1, cSeconds );
		m_http.RunFrame();
		EXPECT_EQ( Outcome( pHandle ), pchOutcome );
	}
}
