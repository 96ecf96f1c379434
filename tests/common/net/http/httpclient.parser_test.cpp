#include "common/net/http/httpclient.parser.h"

#include "tests/support/archives.h"
#include "tests/support/httpfixture.h"
#include "tests/support/httplog.h"
#include "tests/support/matchers.h"

using testing::HasSubstr;
using testing::Not;

namespace
{
enum EAfterwards
{
	k_EKept,
	k_EClosed,
	k_EServerCloses,
};

struct Script_t
{
	const char *m_pchName;
	std::string m_strBytes;
	const char *m_pchOutcome;
	EAfterwards m_eAfterwards = k_EKept;
	const char *m_pchComplaint = NULL;
	EHTTPMethod m_eMethod = k_EHTTPMethodGET;
};

const std::string k_strOK = "HTTP/1.1 200 OK\r\n";
const std::string k_strChunked = k_strOK + "Transfer-Encoding: Chunked\r\n\r\n";
const std::string k_strHi = "Content-Length: 2\r\n\r\nhi";
const std::string k_strGzipHi( "\x1f\x8b\x08\0\0\0\0\0\x02\x03\xcb\xc8\x04\0\xac\x2a\x93\xd8\x02\0\0\0", 22 );
constexpr const char *k_pchBadHeaders = "we received invalid headers\n";
constexpr const char *k_pchBadFraming = "we received invalid headers (RecvHTTPResponseData)";

const Script_t k_rgScripts[] = {
	{ "Length", k_strOK + k_strHi, "200 hi" },
	{ "LengthZero", k_strOK + "content-length: 0\r\n\r\n", "200" },
	{ "EmptyReason", "HTTP/1.1 404 \r\n" + k_strHi, "404 hi" },
	{ "BlanksInStatusLine", "http/1.1 \t200  All good\r\n" + k_strHi, "200 hi" },
	{ "StatusIsNoNumber", "HTTP/1.1 abc OK\r\n" + k_strHi, "0 hi", k_EClosed },
	{ "FoldedHeader", k_strOK + "A: b\r\n c\r\n" + k_strHi, "200 hi" },
	{ "Version10", "HTTP/1.0 200 OK\r\n" + k_strHi, "200 hi", k_EClosed },
	{ "Version10KeepAlive", "HTTP/1.0 200 OK\r\nConnection: Keep-Alive\r\n" + k_strHi, "200 hi" },
	{ "Version10ProxyKeepAlive", "HTTP/1.0 200 OK\r\nProxy-Connection: keep-alive\r\n" + k_strHi, "200 hi", k_EClosed },
	{ "ConnectionClose", k_strOK + "Connection: Close\r\n" + k_strHi, "200 hi", k_EClosed },
	{ "ProxyConnectionClose", k_strOK + "Proxy-Connection: close\r\n" + k_strHi, "200 hi", k_EClosed },
	{ "NoContent", "HTTP/1.1 204 No\r\nContent-Length: 9\r\n\r\n", "204" },
	{ "NotModified", "HTTP/1.1 304 No\r\nContent-Length: 9\r\n\r\n", "304" },
	{ "Continue", "HTTP/1.1 100 Go on\r\n\r\n", "100", k_EClosed },
	{ "Head", k_strOK + "Content-Length: 9\r\n\r\n", "200", k_EKept, NULL, k_EHTTPMethodHEAD },
	{ "UntilClose", k_strOK + "\r\nhello", "200 hello", k_EServerCloses },
	{ "LengthIsNoNumber", k_strOK + "Content-Length: x\r\n\r\nhello", "200 hello", k_EServerCloses },
	{ "LengthIsNegative", k_strOK + "Content-Length: -2\r\n\r\nhello", "200 hello", k_EServerCloses },
	{ "Chunks", k_strChunked + "2\r\nhe\r\nA;x=y\r\nllo\r\nthere\r\n0\r\n\r\n", "200 hello\r\nthere" },
	{ "NoChunks", k_strChunked + "0\r\n\r\n", "200" },
	{ "Trailer", k_strChunked + "2\r\nhi\r\n0\r\nA: b\r\n\r\n", "200 hi" },
	{ "Gzip", k_strOK + "Content-Encoding: GZIP\r\nContent-Length: 22\r\n\r\n" + k_strGzipHi, "200 hi" },
	{ "GzipUntilClose", k_strOK + "Content-Encoding: x-gzip\r\n\r\n" + k_strGzipHi, "200 hi", k_EServerCloses },
	{ "GzipWithoutBody", k_strOK + "Content-Encoding: gzip\r\nContent-Length: 0\r\n\r\n", "200" },
	{ "CutInHead", k_strOK + "Content-Le", "failed", k_EServerCloses },
	{ "CutInBody", k_strOK + "Content-Length: 3\r\n\r\nhi", "failed", k_EServerCloses },
	{ "CutInChunks", k_strChunked + "2\r\nhi\r\n", "failed", k_EServerCloses },
	{ "BadGzipUntilClose", k_strOK + "Content-Encoding: gzip\r\n\r\nhello", "failed", k_EServerCloses },
	{ "BadVersion", "HTTP/2 200 OK\r\n" + k_strHi, "failed", k_EClosed, "received by HTTP client: HTTP/2" },
	{ "BadStatus", "HTTP/1.1 418 Tea\r\n" + k_strHi, "failed", k_EClosed, "Invalid status code received" },
	{ "HeaderWithoutName", k_strOK + ": b\r\n" + k_strHi, "failed", k_EClosed, k_pchBadHeaders },
	{ "TabInHeader", k_strOK + "A: b\tc\r\n" + k_strHi, "failed", k_EClosed, k_pchBadHeaders },
	{ "BadTrailer", k_strChunked + "0\r\n: b\r\n\r\n", "failed", k_EClosed, k_pchBadFraming },
	{ "ChunkSizeWithoutDigit", k_strChunked + "2\r\nhi\r\nzz\r\n\r\n", "failed", k_EClosed, k_pchBadFraming },
	{ "ChunkSizeOf33Bits", k_strChunked + "100000002\r\nhi\r\n0\r\n\r\n", "failed", k_EClosed, k_pchBadFraming },
	{ "OtherTransferEncoding", k_strOK + "Transfer-Encoding: gzip\r\n\r\n", "failed", k_EClosed,
		"transfer-encoding: gzip not yet" },
	{ "OtherContentEncoding", k_strOK + "Content-Encoding: br\r\n" + k_strHi, "failed", k_EClosed,
		"content-encoding: br not yet" },
	{ "BadGzip", k_strOK + "Content-Encoding: gzip\r\n" + k_strHi, "failed", k_EClosed, "BSetBodyData() failed. URL: /r\n" },
	{ "BadGzipInChunks", k_strOK + "Content-Encoding: gzip\r\nTransfer-Encoding: chunked\r\n\r\n1\r\nx\r\n0\r\n\r\n", "failed",
		k_EClosed, "BSetBodyData() failed (RecvHTTPResponseData)" },
	{ "LengthOver64M", k_strOK + "Content-Length: 67108865\r\n\r\n", "failed", k_EClosed, "content-length over 64M" },
	{ "LengthOf33Bits", k_strOK + "Content-Length: 4294967298\r\n\r\nhi", "failed", k_EClosed, "content-length over 64M" },
};

// Whole, byte by byte, and in two at every position.
std::vector< std::string > EveryCut( std::string_view bytes )
{
	std::vector< std::string > vecSteps = { CStandIn::Data( bytes ), "bytewise:" + CStandIn::Data( bytes ) };
	for ( size_t i = 1; i < bytes.size(); i++ )
		vecSteps.push_back( CStandIn::Data( bytes.substr( 0, i ) ) + " " + CStandIn::Data( bytes.substr( i ) ) );
	return vecSteps;
}

class HTTPScriptedResponse : public testing::TestWithParam< Script_t >
{};

// The parser by itself, for what is too large to play over a socket.
class HTTPResponseParser : public testing::Test
{
protected:
	void Begin( bool bStreamed )
	{
		HTTPRequest_t pRequest = NewHTTPRequest( "http://host.example/" );
		if ( bStreamed )
			CStreamRecorder::AttachTo( pRequest );
		m_pHandle = AdoptRef( new CHTTPRequestHandle( pRequest, &m_http.Client() ) );
		m_parser.DiscardUnparsed();
		m_parser.BeginResponse( m_pHandle, false );
	}

	CHTTPResponseParser::EProgress Feed( std::string_view bytes )
	{
		m_parser.Receive( bytes );
		CHTTPResponseParser::EProgress eProgress = m_parser.Parse();
		if ( eProgress == CHTTPResponseParser::k_EHeadComplete )
			eProgress = m_parser.Parse();
		if ( m_parser.BIsStreaming() )
			m_parser.AccessStreamedData().Clear();
		return eProgress;
	}

	// The last of these bytes is the one too many.
	void ExpectLimit( const std::string &strBytes, const char *pchComplaint )
	{
		EXPECT_EQ( Feed( std::string_view( strBytes ).substr( 1 ) ), CHTTPResponseParser::k_ENeedsMore );
		EXPECT_EQ( Feed( strBytes.substr( 0, 1 ) ), CHTTPResponseParser::k_EFailed );
		EXPECT_THAT( m_log.Take(), HasSubstr( pchComplaint ) );
	}

	static constexpr size_t k_cubMB = 1024 * 1024;

	CHTTPFixture m_http;
	CHTTPLogCapture m_log;
	HTTPHandle_t m_pHandle;
	CHTTPResponseParser m_parser;
};
}  // namespace

TEST_P( HTTPScriptedResponse, EndsAlikeHoweverItIsCut )
{
	const Script_t &script = GetParam();
	CStandIn server( "http_server" );
	CHTTPLogCapture log;
	CHTTPFixture http;
	for ( const std::string &strSteps : EveryCut( script.m_strBytes ) )
	{
		SCOPED_TRACE( strSteps );
		server.Ask( "route /r " + strSteps + ( script.m_eAfterwards == k_EServerCloses ? " close" : "" ) );
		ASSERT_EQ( Outcome( http.Fetch( NewHTTPRequest( URLOf( server, "/r" ), script.m_eMethod ) ) ), script.m_pchOutcome );

		std::string strLog = log.Take();
		ASSERT_EQ( strLog.find( "re-entering pool" ) != strLog.npos, script.m_eAfterwards == k_EKept ) << strLog;
		if ( script.m_pchComplaint )
			ASSERT_THAT( strLog, HasSubstr( script.m_pchComplaint ) );
		else
			ASSERT_THAT( strLog, Not( testing::AnyOf( HasSubstr( "Aborting" ), HasSubstr( "Assertion" ) ) ) );
	}
	EXPECT_EQ( server.Get( "connections" ), script.m_eAfterwards == k_EKept ? 1 : script.m_strBytes.size() + 1 );
}

INSTANTIATE_TEST_SUITE_P( Parser, HTTPScriptedResponse, testing::ValuesIn( k_rgScripts ),
	[]( const testing::TestParamInfo< Script_t > &info ) { return info.param.m_pchName; } );

TEST_F( HTTPResponseParser, TrailerFieldsJoinTheHeaders )
{
	Begin( false );
	ASSERT_EQ( Feed( k_strOK + "A: 1\r\nTransfer-Encoding: chunked\r\n\r\n0\r\na: 2\r\nB: 3\r\n\r\n" ),
		CHTTPResponseParser::k_EResponseComplete );
	EXPECT_EQ( HeaderOf( m_pHandle, "A" ), "1,2" );
	EXPECT_EQ( HeaderOf( m_pHandle, "B" ), "3" );
}

TEST_F( HTTPResponseParser, CountsTheBodyAsItArrives )
{
	Begin( false );
	Feed( k_strOK + "Content-Length: 5\r\n\r\nhe" );
	EXPECT_EQ( m_pHandle->AccessResponse()->GetContentLength(), 5u );
	EXPECT_EQ( m_pHandle->AccessResponse()->GetBodyBytesReceived(), 2u );
	Feed( "llo and more" );
	EXPECT_EQ( m_pHandle->AccessResponse()->GetBodyBytesReceived(), 5u );
	EXPECT_EQ( BodyOf( m_pHandle ), "hello" );
}

TEST_F( HTTPResponseParser, AHeadMayHave2M )
{
	Begin( false );
	Feed( k_strOK + "A: " );
	ExpectLimit( std::string( 2 * k_cubMB + 1 - k_strOK.size() - 3, 'x' ), "over 2M in response" );
}

TEST_F( HTTPResponseParser, ACollectedBodyMayHave64M )
{
	for ( const std::string &strHead : { k_strOK + "\r\n", k_strChunked + "7fffffff\r\n" } )
	{
		Begin( false );
		Feed( strHead );
		ExpectLimit( std::string( 64 * k_cubMB + 1, 'x' ), "over 64M in response" );
	}
}

TEST_F( HTTPResponseParser, TheFramingOfAStreamIsBoundedLikeAHead )
{
	for ( const std::string &strHead : { k_strChunked, k_strChunked + "0\r\n" } )
	{
		Begin( true );
		Feed( strHead );
		ExpectLimit( std::string( 2 * k_cubMB + 1, '1' ), "over 2M in response" );
	}
}

// Each read ends before a size line, where what has been parsed would count against that bound if it were kept.
TEST_F( HTTPResponseParser, AStreamOfChunksIsNotHeld )
{
	Begin( true );
	Feed( k_strChunked );
	std::string strChunk = "10000\r\n" + std::string( 0x10000, 'x' ) + "\r\n";
	for ( int i = 0; i < 1100; i++ )
		ASSERT_EQ( Feed( strChunk ), CHTTPResponseParser::k_ENeedsMore );
	EXPECT_EQ( Feed( "0\r\n\r\n" ), CHTTPResponseParser::k_EResponseComplete );
	EXPECT_EQ( m_parser.GetBodyBytes(), 1100u * 0x10000 );
}

TEST_F( HTTPResponseParser, AStreamMayPass2GButNot4G )
{
	const std::string strMB( k_cubMB, 'x' );
	Begin( true );
	Feed( k_strOK + "Content-Length: 4294967295\r\n\r\n" );
	for ( int i = 0; i < 4095; i++ )
		ASSERT_EQ( Feed( strMB ), CHTTPResponseParser::k_ENeedsMore );
	EXPECT_EQ( Feed( strMB ), CHTTPResponseParser::k_EResponseComplete );
	EXPECT_EQ( m_parser.GetBodyBytes(), UINT32_MAX );

	Begin( true );
	EXPECT_EQ( Feed( k_strOK + "Content-Length: 4294967296\r\n\r\n" ), CHTTPResponseParser::k_EFailed );
	EXPECT_THAT( m_log.Take(), HasSubstr( "over 4G" ) );
}
