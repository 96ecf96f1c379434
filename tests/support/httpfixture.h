#pragma once

// What the tests and benchmarks of HTTP share:
//
//	CHTTPFixture http;
//	CStandIn server( "http_server" );
//	Route( server, "/a", HTTPReply( 200, "ETag: 1\r\n", "hello" ) );
//	EXPECT_EQ( Outcome( http.Fetch( URLOf( server, "/a" ) ) ), "200 hello" );

#include "common/net/http/http.h"
#include "common/net/http/httpclient.h"
#include "tests/support/network.h"

using HTTPRequest_t = CRefPtr< CHTTPClientRequest >;
using HTTPHandle_t = CRefPtr< CHTTPRequestHandle >;

// The network with a client on it, in a process without proxy variables.
class CHTTPFixture : public CNetFixture
{
public:
	struct Options_t
	{
		uint32 m_nKeepAliveSeconds = 30;
		std::string m_strCacheDirectory = {};  // empty for no cache
		uint32 m_cMaxCacheSizeMB = 80;
		uint32 m_cMaxConnections = 3;
		std::string m_strTrustStore = {};  // a server's Path( "authority.pem" ); empty trusts nobody
	};

	CHTTPFixture();
	explicit CHTTPFixture( const Options_t &options );

	// A new client in place of the present one, as after a restart.
	void RestartClient( const Options_t &options );
	void DestroyClient() { m_pClient.reset(); }
	CHTTPClient &Client() { return *m_pClient; }

	HTTPHandle_t Send( CHTTPClientRequest *pRequest, bool bSkipCache = false );
	HTTPHandle_t Send( const std::string &strURL );

	// Runs the loop until the request is completed, and throws when that never happens.
	HTTPHandle_t Await( const HTTPHandle_t &pHandle );
	HTTPHandle_t Fetch( CHTTPClientRequest *pRequest, bool bSkipCache = false ) { return Await( Send( pRequest, bSkipCache ) ); }
	HTTPHandle_t Fetch( const std::string &strURL ) { return Await( Send( strURL ) ); }

private:
	std::unique_ptr< CHTTPClient > m_pClient;
};

// Writes down what a streamed response delivers.
class CStreamRecorder : public IHTTPStreamingResponseHandler
{
public:
	// A new one that is the request's handler.
	static CRefPtr< CStreamRecorder > AttachTo( CHTTPClientRequest *pRequest );

	void OnHeadersReceived( CHTTPRequestHandle *pHandle, KeyValues *pkvHeaders ) override;
	void OnBodyData( CHTTPRequestHandle *pHandle, CUtlBuffer *pbufChunk, uint32 unOffset ) override;
	void OnBodyComplete( CHTTPRequestHandle *pHandle, uint32 cubBody ) override;

	// "<head 200>hello<end 5>", however the body was cut. A chunk at a wrong offset is marked "<at N>".
	std::string m_strHeard;

private:
	uint32 m_cubHeard = 0;
};

HTTPRequest_t NewHTTPRequest( const std::string &strURL, EHTTPMethod eMethod = k_EHTTPMethodGET );

// "http://127.0.0.1:port/path" and "https://localhost:port/path".
std::string URLOf( const CStandIn &server, const std::string &strPath );
std::string SecureURLOf( const CStandIn &server, const std::string &strPath );

// A whole response with its Content-Length. Each of the further headers ends in CR LF.
std::string HTTPReply( int nStatus, const std::string &strHeaders = {}, const std::string &strBody = {} );
std::string HTTPRedirect( const std::string &strLocation );

// Makes the server answer that target with these bytes, and then go on with the steps of strThen, say "close".
void Route( CStandIn &server, const std::string &strTarget, std::string_view bytes, const std::string &strThen = {} );

std::string BodyOf( const CHTTPRequestHandle *pHandle );
std::string HeaderOf( const CHTTPRequestHandle *pHandle, const char *pchName );  // "-" for none

// Status and body, as in "200 hello" or "304"; else "failed", or "pending".
std::string Outcome( const CHTTPRequestHandle *pHandle );
