#include "common/net/http/httpclient.cacherules.h"

#include "tests/support/httpfixture.h"

#include <gtest/gtest.h>

namespace
{
constexpr RTime32 k_rtNow = 784111777;  // Sun, 06 Nov 1994 08:49:37 GMT

// "Name: value|Name: value"
void SetHeaders( KeyValues *pkvHeaders, std::string_view headers )
{
	for ( std::string_view header : Q_SplitString( headers, '|' ) )
	{
		if ( size_t iColon = header.find( ": " ); iColon != header.npos )
			pkvHeaders->SetString( CUtlString( header.substr( 0, iColon ) ).Get(), CUtlString( header.substr( iColon + 2 ) ) );
	}
}

HTTPRequest_t Request( const std::string &strHeaders = "", EHTTPMethod eMethod = k_EHTTPMethodGET )
{
	HTTPRequest_t pRequest = NewHTTPRequest( "http://host.example/a", eMethod );
	SetHeaders( pRequest->AccessRequestHeaders(), strHeaders );
	return pRequest;
}

CRefPtr< CHTTPClientResponse > Response( const std::string &strHeaders, int nStatus = 200, size_t cubBody = 0 )
{
	auto pResponse = AdoptRef( new CHTTPClientResponse );
	pResponse->SetStatusCode( nStatus );
	SetHeaders( pResponse->AccessResponseHeaders(), strHeaders );
	pResponse->BSetDecodedBodyData( std::string( cubBody, 'b' ).data(), cubBody );
	return pResponse;
}
}  // namespace

TEST( HTTPCacheRules, HeadersDecideWhatIsStored )
{
	const struct
	{
		const char *m_pchRequest, *m_pchResponse;
		bool m_bStored;
	} k_rgCases[] = {
		{ "", "", false },
		{ "", "Cache-Control: public", false },
		{ "", "cache-control: MAX-AGE=0", true },
		{ "", "Cache-Control: s-maxage=1", true },
		{ "", "Expires: never", true },
		{ "", "ETag: 1", true },
		{ "", "Last-Modified: once", true },
		{ "", "ETag: 1|Cache-Control: public, Private", false },
		{ "", "ETag: 1|Cache-Control: no-store", false },
		{ "", "ETag: 1|Cache-Control: no-cache", true },
		{ "", "ETag: 1|Content-Range: bytes 0-1/9", false },
		{ "", "ETag: 1|Content-Range: ", true },
		{ "Cache-Control: no-store", "ETag: 1", false },
		{ "Authorization: Basic", "ETag: 1", false },
		{ "Authorization: Basic", "ETag: 1|Cache-Control: public", true },
		{ "Authorization: Basic", "ETag: 1|Cache-Control: public, no-store", false },
	};
	for ( const auto &row : k_rgCases )
	{
		EXPECT_EQ( EDecideOnStoring( *Request( row.m_pchRequest ), *Response( row.m_pchResponse ) ),
			row.m_bStored ? k_EHTTPCacheStoreYes : k_EHTTPCacheStoreNo )
			<< row.m_pchRequest << " / " << row.m_pchResponse;
	}
}

TEST( HTTPCacheRules, StatusSizeAndChannelHoldForStoringAndInvalidatingAlike )
{
	const std::pair< EHTTPMethod, EHTTPCacheStore > k_rgMethods[] = { { k_EHTTPMethodGET, k_EHTTPCacheStoreYes },
		{ k_EHTTPMethodHEAD, k_EHTTPCacheStoreYes }, { k_EHTTPMethodPOST, k_EHTTPCacheStoreInvalidate },
		{ k_EHTTPMethodPUT, k_EHTTPCacheStoreInvalidate }, { k_EHTTPMethodDELETE, k_EHTTPCacheStoreInvalidate },
		{ k_EHTTPMethodInvalid, k_EHTTPCacheStoreNo } };
	for ( auto [eMethod, eExpected] : k_rgMethods )
	{
		SCOPED_TRACE( eMethod );
		HTTPRequest_t pRequest = Request( "", eMethod );
		for ( int nStatus : { 200, 300, 301, 410 } )
			EXPECT_EQ( EDecideOnStoring( *pRequest, *Response( "ETag: 1", nStatus, 655360 ) ), eExpected ) << nStatus;
		for ( int nStatus : { 203, 206, 302, 304, 404, 504 } )
			EXPECT_EQ( EDecideOnStoring( *pRequest, *Response( "ETag: 1", nStatus ) ), k_EHTTPCacheStoreNo ) << nStatus;
		EXPECT_EQ( EDecideOnStoring( *pRequest, *Response( "ETag: 1", 200, 655361 ) ), k_EHTTPCacheStoreNo );

		pRequest->SetHTTPS( true );
		EXPECT_EQ( EDecideOnStoring( *pRequest, *Response( "ETag: 1" ) ), k_EHTTPCacheStoreNo );
	}
}

TEST( HTTPCacheRules, LifetimeComesFromTheFirstHeaderThatGivesOne )
{
	const std::string strDated = "|Date: Sun, 06 Nov 1994 07:00:00 GMT|Expires: Sunday, 06-Nov-94 07:02:00 GMT";
	const std::pair< std::string, int64 > k_rgCases[] = {
		{ "", 0 },
		{ "Cache-Control: max-age=60, s-maxage=30" + strDated, 30 },
		{ "Cache-Control: public, Max-Age \t= 60" + strDated, 60 },
		{ "Cache-Control: max-age=5000000000", 5000000000 },
		{ "Cache-Control: max-age=-5" + strDated, 0 },
		{ "Cache-Control: s-maxage,max-age=60", 0 },
		{ "Cache-Control: max-age=" + strDated, 120 },
		{ "Date: Sun, 06 Nov 1994 07:00:00 GMT|Expires: Sun, 06 Nov 1994 06:59:00 GMT|Last-Modified: Fri, 04 Nov 1994 08:49:37",
			0 },
		{ "Expires: Sun, 06 Nov 1994 09:00:00 GMT|Last-Modified: Sat, 05 Nov 1994 08:49:36 GMT", 600 },
		{ "Last-Modified: Sat, 05 Nov 1994 08:49:37 GMT", 60 },
		{ "Last-Modified: Sun, 06 Nov 1994 07:49:37 GMT", 5 },
		{ "Last-Modified: Sun, 06 Nov 1994 08:48:37 GMT", 0 },
		{ "Last-Modified: Mon, 07 Nov 1994 08:49:37 GMT", 0 },
		{ "Last-Modified: long ago", 0 },
	};
	for ( const auto &[strHeaders, nLifetime] : k_rgCases )
		EXPECT_EQ( ComputeFreshnessLifetime( *Response( strHeaders ), k_rtNow ), nLifetime ) << strHeaders;
}

TEST( HTTPCacheRules, BothSidesDirectivesDecideWhetherTheServerIsAsked )
{
	const struct
	{
		std::string m_strRequest, m_strResponse;
		int64 m_nLifetime;
		uint32 m_unAge;
		bool m_bServed;
	} k_rgCases[] = {
		{ "", "", 60, 60, true },
		{ "", "", 60, 61, false },
		{ "", "", 0, 0, false },
		{ "", "must-revalidate", 60, 0, false },
		{ "max-stale", "no-cache", 60, 0, false },
		{ "no-cache, max-stale", "", 60, 0, false },
		{ "max-age=0", "", 60, 0, false },
		{ "max-age=10", "", 60, 10, true },
		{ "max-age=10", "", 60, 11, false },
		{ "max-age", "", 60, 11, true },
		{ "max-age=100", "", 60, 70, false },
		{ "max-age=100, max-stale", "", 60, 101, false },
		{ "min-fresh=30", "", 60, 30, true },
		{ "min-fresh=30", "", 60, 31, false },
		{ "min-fresh=1, max-stale", "", INT64_MIN, 1, false },
		{ "max-stale", "", 60, UINT32_MAX, true },
		{ "max-stale=120", "", 60, 119, true },
		{ "max-stale=120", "", 100, 120, false },
		{ "max-stale=-1", "", 60, 61, false },
		{ "max-stale,public", "", 60, 61, false },
	};
	for ( const auto &row : k_rgCases )
	{
		EXPECT_EQ( BMayServeWithoutValidation( *Request( "Cache-Control: " + row.m_strRequest ),
					   *Response( "Cache-Control: " + row.m_strResponse ), row.m_nLifetime, row.m_unAge ),
			row.m_bServed )
			<< row.m_strRequest << " / " << row.m_strResponse << " at " << row.m_unAge << " of " << row.m_nLifetime;
	}
}
