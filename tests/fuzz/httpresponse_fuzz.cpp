// Beyond surviving them, the parser must make the same of any bytes whether they come at once or in pieces.

#include "common/net/http/http.h"
#include "common/net/http/httpclient.h"
#include "common/net/http/httpclient.parser.h"
#include "tests/fuzz/fuzz.h"

static std::vector< std::string > Samples()
{
	// The length is passed because the bytes contain zeros. It must agree with the Content-Length
	// of 22 below.
	const std::string strGzip( "\x1f\x8b\x08\0\0\0\0\0\x02\x03\xcb\xc8\x04\0\xac\x2a\x93\xd8\x02\0\0\0", 22 );
	return {
		"HTTP/1.1 200 OK\r\nContent-Length: 5\r\nSet-Cookie: a=b; path=/; secure\r\nA: b\r\n c\r\na: d\r\n\r\nhello",
		"HTTP/1.1 206 \r\nTransfer-Encoding: chunked\r\n\r\n2;x=y\r\nhe\r\nA\r\nllo, world\r\n0\r\nSum: 1\r\n\r\n",
		"HTTP/1.0 302 Found\r\nLocation: http://b.example/\r\nConnection: keep-alive\r\n\r\nuntil the close",
		"HTTP/1.1 200 OK\r\nContent-Encoding: gzip\r\nContent-Length: 22\r\n\r\n" + strGzip,
		"HTTP/1.1 304 Not Modified\r\nContent-Length: 9\r\n\r\n",
	};
}

// The client is made once and never freed. Its session cookies are replaced on each call, so that
// a Set-Cookie in one parse cannot affect the next.
static CHTTPClient *Client()
{
	static CFrameFunctionMgr *s_pFrameFunctionMgr = new CFrameFunctionMgr;
	static CHTTPClient *s_pClient = new CHTTPClient( s_pFrameFunctionMgr, 0, NULL, 0, 1 );
	s_pClient->AccessSessionCookies() = CCookieContainer( true );
	return s_pClient;
}

// Emptying the buffer keeps the same bytes from being added again after the next piece.
static void MoveInto( std::string &str, CUtlBuffer &buf )
{
	str += std::string_view( static_cast< const char * >( buf.Base() ), buf.TellPut() );
	buf.Clear();
}

// The body and the status, or nothing for a response that fails.
static std::string Parse( std::string_view bytes, size_t cubPiece, bool bStreamed )
{
	auto pRequest = AdoptRef( new CHTTPClientRequest( k_EHTTPMethodGET, "http://a.example/" ) );
	if ( bStreamed )
		pRequest->SetStreamingResponseHandler( AdoptRef( new IHTTPStreamingResponseHandler ) );
	auto pHandle = AdoptRef( new CHTTPRequestHandle( pRequest, Client() ) );
	CHTTPResponseParser parser;
	parser.BeginResponse( pHandle, false );

	std::string strResult;
	CHTTPResponseParser::EProgress eProgress = CHTTPResponseParser::k_ENeedsMore;
	// Empty input never enters the loop, so a piece size of 0 does no harm there.
	for ( size_t i = 0; i < bytes.size() && eProgress == CHTTPResponseParser::k_ENeedsMore; i += cubPiece )
	{
		parser.Receive( bytes.substr( i, cubPiece ) );
		// The parser stops once after the head, although the bytes it has may already hold some of
		// the body. It is therefore called again before more is received.
		do
			eProgress = parser.Parse();
		while ( eProgress == CHTTPResponseParser::k_EHeadComplete );
		if ( parser.BIsStreaming() )
			MoveInto( strResult, parser.AccessStreamedData() );
	}

	// When the bytes run out, the connection counts as closed. This completes a body without a
	// stated length, such as "until the close", but not one that was cut short.
	if ( eProgress == CHTTPResponseParser::k_EFailed ||
		( eProgress == CHTTPResponseParser::k_ENeedsMore && !parser.BFinishAtClose() ) )
		return {};
	// For a streamed response this adds whatever is in the ordinary body to the pieces collected
	// above.
	MoveInto( strResult, pHandle->AccessResponse()->AccessBody() );
	// The status keeps a success from looking like a failure: a 304 without a body gives " 304",
	// which is not empty.
	return strResult + " " + std::to_string( pHandle->AccessResponse()->GetStatusCode() );
}

static bool BReadResponse( const uint8 *pubData, uint32 cubData )
{
	std::string_view bytes( reinterpret_cast< const char * >( pubData ), cubData );
	bool bValid = false;
	for ( bool bStreamed : { false, true } )
	{
		std::string strWhole = Parse( bytes, cubData, bStreamed );
		// Up to 199 bytes arrive one at a time. Longer input comes in larger pieces, 6 bytes each
		// for 1000, so that there are never more than 200 of them.
		if ( Parse( bytes, 1 + cubData / 200, bStreamed ) != strWhole )
			abort();
		bValid |= !strWhole.empty();
	}
	return bValid;
}

static CFuzzEntry s_entry( "httpresponse", Samples, BReadResponse );
