/*
 * Runs an HTTP client in the test's main loop and builds the replies that a server is to give.
 * RestartClient makes the client from the options, Send starts a request, and Await steps the loop
 * until it is completed. Outcome then puts the result into a short text to compare, while a
 * CStreamRecorder, attached to the request, writes down a streamed response as it comes in.
 */
#include "tests/support/httpfixture.h"

#include "common/settings/deployment.h"

#include <stdexcept>

CHTTPFixture::CHTTPFixture() : CHTTPFixture( Options_t() ) {}

CHTTPFixture::CHTTPFixture( const Options_t &options )
{
	// Removed before the client is made, and not put back afterwards, so the rest of the process
	// runs without them too.
	for ( const char *pchVariable : { "http_proxy", "all_proxy", "no_proxy" } )
		unsetenv( pchVariable );
	RestartClient( options );
}

void CHTTPFixture::RestartClient( const Options_t &options )
{
	// The old client goes first. Assigning to m_pClient alone would make the new one while the old
	// one still stands, perhaps on the same cache folder.
	DestroyClient();
	// This setting is global, so it is written each time, also when empty; otherwise the store of
	// an earlier client would stay in force.
	g_TrustStorePath.SetValue( options.m_strTrustStore.c_str() );
	const char *pchCacheDirectory = options.m_strCacheDirectory.empty() ? NULL : options.m_strCacheDirectory.c_str();
	m_pClient = std::make_unique< CHTTPClient >( GetFrameFunctionMgr(), options.m_nKeepAliveSeconds, pchCacheDirectory,
		options.m_cMaxCacheSizeMB, options.m_cMaxConnections );
}

HTTPHandle_t CHTTPFixture::Send( CHTTPClientRequest *pRequest, bool bSkipCache )
{
	return AdoptRef( m_pClient->SendRequest( pRequest, bSkipCache ) );
}

HTTPHandle_t CHTTPFixture::Send( const std::string &strURL )
{
	return Send( NewHTTPRequest( strURL ) );
}

HTTPHandle_t CHTTPFixture::Await( const HTTPHandle_t &pHandle )
{
	// The loop runs a frame before it asks, so even a completed request takes one frame. The limit
	// is the default of BRunUntil, three minutes.
	if ( !BRunUntil( [&] { return pHandle->BIsCompleted(); } ) )
		throw std::runtime_error( std::string( "no end of the request for " ) + pHandle->AccessClientRequest()->GetURL() );
	return pHandle;
}

CRefPtr< CStreamRecorder > CStreamRecorder::AttachTo( CHTTPClientRequest *pRequest )
{
	auto pRecorder = AdoptRef( new CStreamRecorder );
	pRequest->SetStreamingResponseHandler( pRecorder );
	return pRecorder;
}

void CStreamRecorder::OnHeadersReceived( CHTTPRequestHandle *pHandle, KeyValues * )
{
	m_strHeard += "<head " + std::to_string( pHandle->AccessResponse()->GetStatusCode() ) + ">";
}

void CStreamRecorder::OnBodyData( CHTTPRequestHandle *, CUtlBuffer *pbufChunk, uint32 unOffset )
{
	// The expected offset is the number of bytes heard so far. After "hello" a chunk at 5 gets no
	// mark, and one at 8 gets "<at 8>". Only received bytes are counted, so after a gap the chunks
	// that follow in order are marked as well.
	if ( unOffset != m_cubHeard )
		m_strHeard += "<at " + std::to_string( unOffset ) + ">";
	m_strHeard.append( static_cast< const char * >( pbufChunk->Base() ), pbufChunk->TellPut() );
	m_cubHeard += pbufChunk->TellPut();
}

void CStreamRecorder::OnBodyComplete( CHTTPRequestHandle *, uint32 cubBody )
{
	// Writes the size as reported, not m_cubHeard, so that a difference between them shows in the
	// text.
	m_strHeard += "<end " + std::to_string( cubBody ) + ">";
}

HTTPRequest_t NewHTTPRequest( const std::string &strURL, EHTTPMethod eMethod )
{
	return AdoptRef( new CHTTPClientRequest( eMethod, strURL.c_str() ) );
}

std::string URLOf( const CStandIn &server, const std::string &strPath )
{
	return "http://" + server.GetAddress() + strPath;
}

std::string SecureURLOf( const CStandIn &server, const std::string &strPath )
{
	return "https://localhost:" + std::to_string( server.GetPort() ) + strPath;
}

std::string HTTPReply( int nStatus, const std::string &strHeaders, const std::string &strBody )
{
	// An empty body still gets "Content-Length: 0", so the client can tell the end of the response
	// without waiting for the connection to close.
	return "HTTP/1.1 " + std::to_string( nStatus ) + " Reason\r\n" + strHeaders +
		"Content-Length: " + std::to_string( strBody.size() ) + "\r\n\r\n" + strBody;
}

std::string HTTPRedirect( const std::string &strLocation )
{
	return HTTPReply( 302, "Location: " + strLocation + "\r\n", "moved" );
}

void Route( CStandIn &server, const std::string &strTarget, std::string_view bytes, const std::string &strThen )
{
	server.Ask( "route " + strTarget + " " + CStandIn::Data( bytes ) + " " + strThen );
}

std::string BodyOf( const CHTTPRequestHandle *pHandle )
{
	const CUtlBuffer &body = pHandle->AccessResponse()->GetBody();
	// The length is passed on, so zero bytes in the body are kept.
	return std::string( std::string_view( static_cast< const char * >( body.Base() ), body.TellPut() ) );
}

std::string HeaderOf( const CHTTPRequestHandle *pHandle, const char *pchName )
{
	return pHandle->AccessResponse()->GetResponseHeaderValue( pchName, "-" );
}

std::string Outcome( const CHTTPRequestHandle *pHandle )
{
	// Asked first, so that a request still under way is not taken for a failed one.
	if ( !pHandle->BIsCompleted() )
		return "pending";
	if ( !pHandle->BSucceeded() )
		return "failed";
	std::string strBody = BodyOf( pHandle );
	return std::to_string( pHandle->AccessResponse()->GetStatusCode() ) + ( strBody.empty() ? "" : " " + strBody );
}
