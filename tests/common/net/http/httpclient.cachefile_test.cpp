#include "common/net/http/httpclient.cachefile.h"

#include "tests/support/httpfixture.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

namespace
{
constexpr char k_szURL[] = "http://host.example:81/a?ab=c%00&empty=";

std::string Int( uint32 un )
{
	return { char( un ), char( un >> 8 ), char( un >> 16 ), char( un >> 24 ) };
}

std::string Text( const std::string &str )
{
	return str + '\0';
}

// The file of k_szURL, put together by hand.
struct File_t
{
	std::string Bytes() const
	{
		return Int( m_nVersion ) + Int( 60 ) + Int( 1 ) + Int( 1234 ) + Int( m_nMethod ) + Text( "host.example:81" ) +
			Text( "/a" ) + Int( 1 ) + Text( "Accept-Language" ) + Text( "de" ) + Int( 2 ) + Text( "ab" ) + Int( 2 ) + "c\0"s +
			Text( "empty" ) + Int( 0 ) + Int( 410 ) + Int( m_cHeaders ) + Text( "Content-Length" ) + Text( m_strLength ) +
			Text( "Content-Encoding" ) + Text( m_strCoding ) + Int( m_cubBody ) + "go\0ne"s;
	}

	uint32 m_nVersion = 2;
	uint32 m_nMethod = k_EHTTPMethodGET;
	uint32 m_cHeaders = 2;
	std::string m_strLength = "5";
	std::string m_strCoding = "identity";
	uint32 m_cubBody = 5;
};

// The body, or why there is none.
std::string Read( const std::string &strFile, const char *pchURL = k_szURL, EHTTPMethod eMethod = k_EHTTPMethodGET )
{
	std::vector< char > vecExact( strFile.begin(), strFile.end() );
	CUtlBuffer buf( vecExact.data(), vecExact.size(), CUtlBuffer::READ_ONLY );
	CHTTPClientResponse response;
	HTTPCacheTimes_t times;
	EHTTPCacheFile eFile = ReadHTTPCacheFile( buf, *NewHTTPRequest( pchURL, eMethod ), &response, &times );
	if ( eFile != k_EHTTPCacheFileAnswers )
		return eFile == k_EHTTPCacheFileCorrupt ? "corrupt" : "other";

	EXPECT_EQ( response.GetStatusCode(), 410 );
	EXPECT_EQ( times.m_nFreshnessLifetime, 0x10000003C );
	EXPECT_EQ( times.m_rtResponseTime, 1234u );
	return std::string( response.AccessBody().PeekRemaining() );
}
}  // namespace

TEST( HTTPCacheFile, IsWrittenWithoutSecretsAndWithoutHeadersOfTheConnection )
{
	HTTPRequest_t pRequest = NewHTTPRequest( k_szURL );
	for ( const char *pchName : { "Connection", "AUTHORIZATION", "Accept-Language", "Cookie", "Proxy-Authorization", "TE" } )
		pRequest->SetRequestHeaderValue( pchName, "de" );
	CHTTPClientResponse response;
	response.SetStatusCode( 410 );
	response.SetResponseHeaderValue( "Content-Length", "5" );
	response.SetResponseHeaderValue( "set-COOKIE", "a=b" );
	response.SetResponseHeaderValue( "Content-Encoding", "identity" );
	response.BSetDecodedBodyData( "go\0ne", 5 );

	CUtlBuffer buf;
	WriteHTTPCacheFile( buf, *pRequest, response, { 0x10000003C, 1234 } );
	EXPECT_EQ( buf.PeekRemaining(), File_t().Bytes() );
}

TEST( HTTPCacheFile, AnswersOnlyItsOwnRequest )
{
	const std::string strFile = File_t().Bytes();
	EXPECT_EQ( Read( strFile ), "go\0ne"s );
	for ( const char *pchURL : { "http://host.example:81/a?a=bc%00&empty=", "http://host.example:81/a?ab=c%00empty",
			  "http://host.example:81/a?ab=c%00&empty=&=", "http://host.example:81/a?ab=c&empty=",
			  "http://host.example:81/A?ab=c%00&empty=", "http://host.example:8/a?ab=c%00&empty=", "http://host.example:81/a" } )
		EXPECT_EQ( Read( strFile, pchURL ), "other" ) << pchURL;

	const std::string strOfHead = File_t{ .m_nMethod = k_EHTTPMethodHEAD, .m_strLength = "99" }.Bytes();
	EXPECT_EQ( Read( strFile, k_szURL, k_EHTTPMethodHEAD ), "" );
	EXPECT_EQ( Read( strOfHead, k_szURL, k_EHTTPMethodHEAD ), "" );
	EXPECT_EQ( Read( strOfHead ), "other" );
}

TEST( HTTPCacheFile, IsCorruptWhenCutAnywhereOrAtOddsWithItself )
{
	const std::string strFile = File_t().Bytes();
	for ( size_t cub = 1; cub < strFile.size(); cub++ )
		ASSERT_EQ( Read( strFile.substr( 0, cub ) ), "corrupt" ) << cub;

	for ( const File_t &file : { File_t{ .m_nVersion = 1 }, File_t{ .m_nMethod = k_EHTTPMethodPOST },
			  File_t{ .m_cHeaders = UINT32_MAX }, File_t{ .m_strLength = "6" }, File_t{ .m_strLength = "4294967297" },
			  File_t{ .m_cubBody = 6 }, File_t{ .m_cubBody = UINT32_MAX } } )
		EXPECT_EQ( Read( file.Bytes() ), "corrupt" );

	EXPECT_EQ( Read( File_t{ .m_strLength = "25", .m_strCoding = "X-Gzip" }.Bytes() ), "go\0ne"s );
}
