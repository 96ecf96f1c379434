#include "common/net/http/http.h"

#include "common/net/http/httpclient.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

using namespace std::string_literals;
using testing::HasSubstr;
using testing::Not;

namespace
{
using Request_t = CRefPtr< CHTTPClientRequest >;

const std::string k_strAcceptLines = "Accept: text/html,*/*;q=0.9\r\n"
									 "Accept-Encoding: gzip,identity,*;q=0\r\n"
									 "Accept-Charset: ISO-8859-1,utf-8,*;q=0.7\r\n";
const std::string k_strAgentLine = "User-Agent: Zorvo/Tavok HTTP Client 1.0\r\n";

Request_t NewRequest( const char *pchURL, EHTTPMethod eMethod = k_EHTTPMethodGET )
{
	return AdoptRef( new CHTTPClientRequest( eMethod, pchURL ) );
}

Request_t Redirected( const CHTTPClientRequest *pSource, const char *pchURL )
{
	return AdoptRef( new CHTTPClientRequest( pSource, pchURL ) );
}

std::string TextOf( const CUtlBuffer &buf )
{
	return std::string( static_cast< const char * >( buf.Base() ), buf.TellPut() );
}

std::string HeadOf( const CHTTPClientRequest *pRequest )
{
	CUtlBuffer bufHead;
	bufHead.PutString( "left over" );
	pRequest->SerializeRequestHead( bufHead );
	return TextOf( bufHead );
}

std::string PreparedHeadOf( CHTTPClientRequest *pRequest )
{
	pRequest->PrepareForSend();
	return HeadOf( pRequest );
}

// "[name|value]" for each.
std::string Listed( const CHTTPRequest::Params_t &vecParams )
{
	std::string strList;
	for ( const CHTTPRequestParam &param : vecParams )
		strList += "["s + param.GetName() + "|" + std::string( param.GetValue(), param.GetValueLength() ) + "]";
	return strList;
}

bool BParse( CHTTPRequest *pRequest, std::string_view data, bool bPost )
{
	return pRequest->BParseURLEncodedDataAndSetGetOrPostParams( data.data(), data.size(), bPost );
}

// "p0=0&p1=1&..."
std::string NumberedPairs( int iBegin, int iEnd )
{
	std::string strPairs;
	for ( int i = iBegin; i < iEnd; i++ )
		strPairs += "p" + std::to_string( i ) + "=" + std::to_string( i ) + "&";
	return strPairs;
}
}  // namespace

TEST( HTTPRequest, TakesAbsoluteURLsApart )
{
	struct Case_t
	{
		const char *m_pchURL;
		bool m_bHTTPS;
		const char *m_pchHost, *m_pchPath, *m_pchParams;
	};
	const Case_t rgCases[] = {
		{ "http://a.example/x/y.html", false, "a.example", "/x/y.html", "" },
		{ "https://a.example:8443", true, "a.example:8443", "/", "" },
		{ "HTTPS://a.example/", true, "a.example", "/", "" },
		{ "ftp://a.example/https://b", false, "a.example", "/https://b", "" },
		{ "http://a.example/p?a=1&b=x%3Dy&c", false, "a.example", "/p", "[a|1][b|x=y]" },
		{ "http://a.example/p?", false, "a.example", "/p", "" },
		{ "http://a.example?to=/x@y", false, "a.example", "/", "[to|/x@y]" },
		{ "http://a.example/p?a=1#b=2", false, "a.example", "/p", "[a|1]" },
		{ "http://a.example#/p", false, "a.example", "/", "" },
		{ "http:///p", false, "", "/p", "" },
		{ "http://user:secret@a.example/p", false, "", "/", "" },
	};
	for ( const Case_t &test : rgCases )
	{
		SCOPED_TRACE( test.m_pchURL );
		Request_t pRequest = NewRequest( test.m_pchURL );
		EXPECT_EQ( pRequest->BIsHTTPS(), test.m_bHTTPS );
		EXPECT_STREQ( pRequest->GetHostname(), test.m_pchHost );
		EXPECT_STREQ( pRequest->GetURL(), test.m_pchPath );
		EXPECT_EQ( Listed( pRequest->GetGETParams() ), test.m_pchParams );
	}

	CSpewCapture spew;
	for ( const char *pchURL : { "/only/a/path", "/login?next=https://b.example/", "?to=http://b.example", "#http://b.example" } )
	{
		SCOPED_TRACE( pchURL );
		Request_t pRelative = NewRequest( pchURL );
		EXPECT_THAT(
			spew.Take(), HasSubstr( "Bad absolute URL to CHTTPClientRequest constructor, must start with protocol://" ) );
		EXPECT_STREQ( pRelative->GetHostname(), "" );
		EXPECT_STREQ( pRelative->GetURL(), "/" );
	}
}

TEST( HTTPRequest, KeepsAQueryThatCameInTheURLButOutOfTheLog )
{
	Request_t pRequest = AdoptRef( new CHTTPClientRequest( k_EHTTPMethodGET, "cdn.example:81", "//chunk/1?token=x", true ) );
	EXPECT_EQ( HeadOf( pRequest ), "GET //chunk/1?token=x HTTP/1.1\r\n\r\n" );
	EXPECT_STREQ( pRequest->GetURLForLog(), "//chunk/1" );

	CUtlString strURL = "old";
	EXPECT_EQ( pRequest->GetFullURL( &strURL ), 38 );
	EXPECT_STREQ( strURL, "https://cdn.example:81/chunk/1?token=x" );
}

TEST( HTTPRequest, KeepsATokenInThePathOutOfTheLog )
{
	Request_t pRequest = NewRequest( "http://cdn.example/chunk/1SECRET" );
	pRequest->SetLogURLLength( 8 );
	EXPECT_STREQ( pRequest->GetURLForLog(), "/chunk/1" );

	Request_t pRedirected = AdoptRef( new CHTTPClientRequest( pRequest, "http://edge.example/SECRET/1" ) );
	EXPECT_STREQ( pRedirected->GetURLForLog(), "/" );
}

TEST( HTTPRequest, ShowsProxyCredentialsOnlyToAProxy )
{
	const std::tuple< const char *, bool, bool > rgCases[] = {
		{ "http://a.example/", true, true },
		{ "http://a.example/", false, false },
		{ "https://a.example/", true, false },
	};
	for ( const auto &[pchURL, bUsesProxy, bSent] : rgCases )
	{
		Request_t pRequest = NewRequest( pchURL );
		pRequest->SetRequestHeaderValue( "proxy-authorization", "Basic c2VjcmV0" );
		pRequest->AccessRoute().m_bUsesProxy = bUsesProxy;
		EXPECT_EQ( PreparedHeadOf( pRequest ).find( "c2VjcmV0" ) != std::string::npos, bSent ) << pchURL << bUsesProxy;
	}
}

TEST( HTTPRequest, ReadsURLEncodedPairs )
{
	const std::pair< std::string, std::string > rgCases[] = {
		{ "", "" },
		{ "?a=1&a=2", "[a|1][a|2]" },
		{ "a=b=c&&lone&=&=v&n=", "[a|b=c][|][|v][n|]" },
		{ "a+b%26=%00%ff+%4", "[a b&|\0\xff %4]"s },
	};
	for ( const auto &[strData, strParams] : rgCases )
	{
		CHTTPRequest::Params_t vecParams;
		CHTTPRequest::RetrieveURLEncodedData( strData.data(), strData.size(), vecParams );
		EXPECT_EQ( Listed( vecParams ), strParams ) << strData;
	}
}

TEST( HTTPRequest, ConvertsParametersAndPrefersThePOSTOnes )
{
	Request_t pRequest = NewRequest( "http://a.example/?both=get&big=4294967298&neg=-5000000000&on=256&f=1.5x&word=true" );
	BParse( pRequest, "Both=post&max=18446744073709551615", true );

	EXPECT_STREQ( pRequest->GetGETOrPOSTParamString( "both", NULL ), "post" );
	EXPECT_STREQ( pRequest->GetGETOrPOSTParamString( "both", NULL, true ), "get" );
	EXPECT_STREQ( pRequest->GetGETParamString( "max", "none" ), "none" );
	EXPECT_EQ( pRequest->GetPOSTParamInt32( "on", 7 ), 7 );
	EXPECT_EQ( pRequest->GetGETParamInt32( "ON", 7 ), 256 );
	EXPECT_TRUE( pRequest->GetGETParamBool( "on", false ) );
	EXPECT_FALSE( pRequest->GetGETParamBool( "word", true ) );
	EXPECT_EQ( pRequest->GetGETParamUInt32( "big", 0 ), 2u );
	EXPECT_EQ( pRequest->GetGETOrPOSTParamInt64( "neg", 0 ), -5000000000 );
	EXPECT_EQ( pRequest->GetPOSTParamUInt64( "max", 0 ), UINT64_MAX );
	EXPECT_EQ( pRequest->GetGETParamFloat( "f", 0 ), 1.5f );
}

TEST( HTTPRequest, SettingReplacesOnlyTheSameSpelling )
{
	Request_t pRequest = NewRequest( "http://a.example/?a=1&b=2" );
	pRequest->SetGETParamRaw( "A", "3", 1 );
	pRequest->SetGETParamRaw( "a", "x\0y", 3 );

	// Name and value may be those that are being replaced.
	const CHTTPRequestParam *pParam = pRequest->GetGETParam( "b" );
	pRequest->SetGETParamRaw( pParam->GetName(), pParam->GetValue(), 1 );
	EXPECT_EQ( Listed( pRequest->GetGETParams() ), "[a|x\0y][b|2][A|3]"s );
}

TEST( HTTPRequest, FindsPOSTParametersAlikeWithAndWithoutTheIndex )
{
	for ( int cBefore : { 0, 3, 4, 7, 8, 500 } )
	{
		SCOPED_TRACE( cBefore );
		Request_t pRequest = NewRequest( "http://a.example/" );

		// '[' and '{' hash alike, and are different names.
		BParse( pRequest, NumberedPairs( 0, cBefore ) + "Twin=1&twin=2&x[=3&x{=4", true );
		EXPECT_EQ( pRequest->GetPOSTParam( "missing" ), nullptr );
		EXPECT_EQ( pRequest->GetPOSTParamInt32( "TWIN", 0 ), 1 );
		EXPECT_EQ( pRequest->GetPOSTParamInt32( "twin", 0, true ), 2 );
		EXPECT_EQ( pRequest->GetPOSTParam( "TWIN", true ), nullptr );
		EXPECT_EQ( pRequest->GetPOSTParamInt32( "x{", 0 ), 4 );

		pRequest->SetPOSTParamRaw( "twin", "5", 1 );
		pRequest->SetPOSTParamRaw( "set", "6", 1 );
		BParse( pRequest, "parsed=7", true );
		EXPECT_EQ( pRequest->GetPOSTParams().Count(), cBefore + 6 );
		EXPECT_EQ( pRequest->GetPOSTParamInt32( "twin", 0, true ), 5 );
		EXPECT_EQ( pRequest->GetPOSTParamInt32( "SET", 0 ), 6 );
		EXPECT_EQ( pRequest->GetPOSTParamInt32( "parsed", 0 ), 7 );
	}
}

TEST( HTTPRequest, StillFindsPOSTParametersBeyondWhatTheIndexHolds )
{
	Request_t pRequest = NewRequest( "http://a.example/" );
	ASSERT_TRUE( BParse( pRequest, NumberedPairs( 0, 65534 ), true ) );
	EXPECT_EQ( pRequest->GetPOSTParamInt32( "p65533", 0 ), 65533 );
	EXPECT_FALSE( BParse( pRequest, NumberedPairs( 65534, 65535 ), true ) );

	CSpewCapture spew;
	EXPECT_EQ( pRequest->GetPOSTParamInt32( "p65534", 0 ), 65534 );
	EXPECT_THAT( spew.Take(), HasSubstr( "m_vecPostParams.Count() < 65535" ) );
}

TEST( HTTPRequest, WritesAGETForEachRoute )
{
	Request_t pDirect = NewRequest( "http://a.example:81/p?q=a+b&empty=" );
	pDirect->SetGETParamRaw( "k&", "\0/", 2 );
	EXPECT_EQ( PreparedHeadOf( pDirect ),
		"GET /p?q=a%20b&empty=&k%26=%00%2F HTTP/1.1\r\nHost: a.example:81\r\n" + k_strAcceptLines + "Connection: keep-alive\r\n" +
			k_strAgentLine + "\r\n" );

	const std::string strProxiedRest = " HTTP/1.1\r\nHost: a.example\r\n" + k_strAcceptLines + k_strAgentLine + "\r\n";
	for ( auto [pchURL, pchTarget] :
		{ std::pair( "http://a.example/p?q=1", "http://a.example/p?q=1" ), std::pair( "https://a.example/p?q=1", "/p?q=1" ) } )
	{
		Request_t pProxied = NewRequest( pchURL );
		pProxied->AccessRoute().m_bUsesProxy = true;
		EXPECT_EQ( PreparedHeadOf( pProxied ), "GET "s + pchTarget + strProxiedRest );
	}
}

TEST( HTTPRequest, ReplacesTheCallersHeadersInTheirPlaces )
{
	Request_t pRequest = NewRequest( "http://a.example/", k_EHTTPMethodPUT );
	pRequest->SetRequestHeaderValue( "content-length", "999" );
	pRequest->SetRequestHeaderValue( "ACCEPT", "image/png" );
	pRequest->SetRequestHeaderValue( "a/b", "c" );
	pRequest->SetRequestHeaderValue( "host", "chosen.example" );
	pRequest->AccessRequestHeaders()->SetInt( "X-Number", 42 );
	pRequest->SetUserAgentInfo( "game 10" );
	pRequest->SetRawBody( "12345", 5 );
	pRequest->SetStreamingResponseHandler( AdoptRef( new IHTTPStreamingResponseHandler ) );

	EXPECT_EQ( PreparedHeadOf( pRequest ),
		"PUT / HTTP/1.1\r\n"
		"content-length: 5\r\n"
		"ACCEPT: text/html,*/*;q=0.9\r\n"
		"a/b: c\r\n"
		"host: chosen.example\r\n"
		"X-Number: 42\r\n"
		"User-Agent: Zorvo/Tavok HTTP Client 1.0 (game 10)\r\n"
		"Accept-Encoding: identity,*;q=0\r\n"
		"Accept-Charset: ISO-8859-1,utf-8,*;q=0.7\r\n"
		"Connection: keep-alive\r\n\r\n" );
}

TEST( HTTPRequest, MakesAPOSTsBodyOfItsParameters )
{
	Request_t pRequest = NewRequest( "http://a.example/p", k_EHTTPMethodPOST );
	EXPECT_THAT( PreparedHeadOf( pRequest ), Not( HasSubstr( "Content-Length" ) ) );

	pRequest->SetPOSTParamRaw( "a", "1 2", 3 );
	pRequest->SetPOSTParamRaw( "b", NULL, 0 );
	pRequest->SetRawBody( "in the way", 10 );
	CSpewCapture spew;
	EXPECT_THAT( PreparedHeadOf( pRequest ),
		testing::EndsWith( "content-type: application/x-www-form-urlencoded\r\nContent-Length: 10\r\n\r\n" ) );
	EXPECT_EQ( TextOf( pRequest->GetBody() ), "a=1%202&b=" );
	EXPECT_THAT( spew.Take(), HasSubstr( "POST request shouldn't have body set, POST params become body! a.example /p" ) );
}

TEST( HTTPRequest, AnnouncesNoBodyThatItDoesNotHave )
{
	Request_t pRequest = NewRequest( "http://a.example/", k_EHTTPMethodPOST );
	pRequest->SetRequestHeaderValue( "Content-Length", "500" );
	EXPECT_THAT( PreparedHeadOf( pRequest ), HasSubstr( "Content-Length: 0\r\n" ) );
}

TEST( HTTPRequest, LeavesOutAHeaderThatWouldBreakTheLine )
{
	const std::pair< const char *, const char * > rgHeaders[] = { { "X", "1\r\n\r\nGET /smuggled HTTP/1.1" }, { "X", "1\nY: 2" },
		{ "X\rY", "1" }, { "", "1" } };
	for ( auto [pchName, pchValue] : rgHeaders )
	{
		Request_t pRequest = NewRequest( "http://a.example/" );
		pRequest->SetRequestHeaderValue( pchName, pchValue );
		pRequest->SetRequestHeaderValue( "Good", "\ttab \xE4" );

		CSpewCapture spew;
		EXPECT_EQ( HeadOf( pRequest ), "GET / HTTP/1.1\r\nGood: \ttab \xE4\r\n\r\n" );
		EXPECT_THAT( spew.Take(), HasSubstr( "Invalid headers pkv in http request object?" ) );
	}
}

TEST( HTTPRequest, ReadsTheLastForwardedAddress )
{
	Request_t pRequest = NewRequest( "http://a.example/" );
	uint32 unIP = 1;
	EXPECT_FALSE( pRequest->BGetForwardedForIP( &unIP ) );
	for ( auto [pchValue, unExpected] : { std::pair( "192.0.2.1, 192.0.2.2", 0xC0000202u ),
			  std::pair( "10.0.0.1:80", 0x0A000001u ), std::pair( "192.0.2.1, localhost", 0u ) } )
	{
		pRequest->SetRequestHeaderValue( "x-forwarded-for", pchValue );
		EXPECT_TRUE( pRequest->BGetForwardedForIP( &unIP ) );
		EXPECT_EQ( unIP, unExpected ) << pchValue;
	}
}

TEST( HTTPRedirectCopy, KeepsTheSettingsButNothingOfTheOldHop )
{
	auto pStream = AdoptRef( new IHTTPStreamingResponseHandler );
	Request_t pSource = NewRequest( "http://a.example/old?gone=1", k_EHTTPMethodPOST );
	pSource->SetRequestHeaderValue( "X-Own", "1" );
	pSource->SetRequestHeaderValue( "cookie", "session=1" );
	pSource->SetRawBody( "body", 4 );
	pSource->SetTimeoutSeconds( 15 );
	pSource->SetClientCertAndKey( "/dev/null", "/dev/zero" );
	pSource->SetStreamingResponseHandler( pStream );
	pSource->AccessRoute().m_bUsesProxy = true;
	pSource->AccessRoute().m_adrTarget = netadr_t( 1, 80 );
	pSource->PrepareForSend();
	IHTTPRedirectHandler *pRedirectHandler = pSource->GetRedirectHandler();

	Request_t pCopy = Redirected( pSource, "https://b.example/new?v=2" );
	pSource = NULL;
	EXPECT_EQ( pCopy->GetRedirectHandler(), pRedirectHandler );
	EXPECT_EQ( pCopy->GetStreamingResponseHandler(), pStream.Get() );
	EXPECT_EQ( pCopy->GetTimeoutSeconds(), 15u );
	EXPECT_STREQ( pCopy->GetCertPEMFile(), "/dev/null" );
	EXPECT_STREQ( pCopy->GetPrivKeyPEMFile(), "/dev/zero" );
	EXPECT_TRUE( pCopy->BIsHTTPS() );
	EXPECT_EQ( pCopy->GetRoute().m_adrTarget, netadr_t() );
	EXPECT_EQ( PreparedHeadOf( pCopy ),
		"POST /new?v=2 HTTP/1.1\r\nX-Own: 1\r\nAccept: text/html,*/*;q=0.9\r\nAccept-Encoding: identity,*;q=0\r\n"
		"Accept-Charset: ISO-8859-1,utf-8,*;q=0.7\r\n" +
			k_strAgentLine + "Content-Length: 0\r\nHost: b.example\r\nConnection: keep-alive\r\n\r\n" );

	pCopy = NULL;
	EXPECT_EQ( pStream->GetRefCount(), 1 );
}

TEST( HTTPRedirectCopy, GivesCredentialsOnlyToTheSameHost )
{
	const std::tuple< const char *, const char *, bool > rgCases[] = {
		{ "http://a.example/", "http://A.example/new", true },
		{ "http://a.example/", "https://a.example/", true },
		{ "https://a.example/", "https://a.example/new", true },
		{ "https://a.example/", "http://a.example/", false },
		{ "https://a.example/", "https://b.example/", false },
		{ "http://a.example/", "http://a.example:81/", false },
	};
	for ( auto [pchFrom, pchTo, bKept] : rgCases )
	{
		Request_t pSource = NewRequest( pchFrom );
		pSource->SetRequestHeaderValue( "authorization", "Basic secret" );
		EXPECT_EQ( Redirected( pSource, pchTo )->GetRequestHeaderValue( "Authorization" ) != NULL, bKept ) << pchFrom << pchTo;
	}
}

TEST( HTTPRedirectCopy, LeavesTheCachesConditionsBehindButNotTheCallers )
{
	Request_t pSource = NewRequest( "http://a.example/" );
	pSource->SetRequestHeaderValue( "If-Modified-Since", "own" );
	pSource->SetCacheConditions( "\"v1\"", NULL );
	EXPECT_EQ( HeadOf( Redirected( pSource, "http://b.example/" ) ), "GET / HTTP/1.1\r\nIf-Modified-Since: own\r\n\r\n" );

	pSource->SetCacheConditions( "\"v1\"", "then" );
	EXPECT_EQ( HeadOf( Redirected( pSource, "http://b.example/" ) ), "GET / HTTP/1.1\r\n\r\n" );
	EXPECT_EQ( HeadOf( pSource ), "GET / HTTP/1.1\r\nIf-Modified-Since: then\r\nIf-None-Match: \"v1\"\r\n\r\n" );
}
