/*
 * Reads arbitrary bytes as an HTTP cache file and puts an accepted response through the freshness
 * rules. The samples come from the matching writer. Both sides take their request from the same
 * function, because a file is accepted only if it answers the request at hand.
 */
#include "common/net/http/httpclient.cachefile.h"
#include "common/net/http/httpclient.cacherules.h"
#include "tests/fuzz/fuzz.h"

#include <stdlib.h>

static CRefPtr< CHTTPClientRequest > Request()
{
	auto pRequest = AdoptRef( new CHTTPClientRequest( k_EHTTPMethodGET, "http://h.example/a?k=v&e=" ) );
	pRequest->SetRequestHeaderValue( "Cache-Control", "min-fresh=5, max-stale=9" );
	return pRequest;
}

static std::string Written( const CHTTPResponse &response, const HTTPCacheTimes_t &times )
{
	CUtlBuffer buf;
	WriteHTTPCacheFile( buf, *Request(), response, times );
	return std::string( buf.PeekRemaining() );
}

static std::vector< std::string > Samples()
{
	CHTTPClientResponse response;
	std::vector< std::string > vecSamples = { Written( response, {} ) };

	// The samples build on one response, so the third still has the body and the length that are
	// set here.
	response.SetResponseHeaderValue( "Content-Length", "4" );
	response.SetResponseHeaderValue( "Cache-Control", "public, max-age=60" );
	response.BSetDecodedBodyData( "body", 4 );
	vecSamples.push_back( Written( response, { 60, 1000 } ) );

	// Without max-age, the lifetime has to come from the dates below. Expires lies 3600 seconds
	// after Date and is in the older of the two date formats.
	response.SetResponseHeaderValue( "Cache-Control", "public" );
	response.SetResponseHeaderValue( "Content-Encoding", "gzip" );
	response.SetResponseHeaderValue( "Date", "Sun, 06 Nov 1994 08:49:37 GMT" );
	response.SetResponseHeaderValue( "Expires", "Sunday, 06-Nov-94 09:49:37 GMT" );
	vecSamples.push_back( Written( response, { INT64_MAX, 1 } ) );
	return vecSamples;
}

// What is read goes on through the rules, as it does in the cache.
static bool BReadCacheFile( const uint8 *pubData, uint32 cubData )
{
	CUtlBuffer buf;
	buf.Put( pubData, cubData );
	CRefPtr< CHTTPClientRequest > pRequest = Request();
	CHTTPClientResponse response;
	HTTPCacheTimes_t times;
	if ( ReadHTTPCacheFile( buf, *pRequest, &response, &times ) != k_EHTTPCacheFileAnswers )
		return false;

	// The result does not matter here, only that the rules cope with the values. With 1010 as the
	// present time, the second sample is 10 seconds old and has a lifetime of 60.
	BMayServeWithoutValidation( *pRequest, response, times.m_nFreshnessLifetime, 1010 - times.m_rtResponseTime );
	// A body cannot be longer than the file that it was read from.
	if ( uint32( response.GetBody().TellPut() ) > cubData || ComputeFreshnessLifetime( response, 1010 ) < 0 )
		abort();
	return true;
}

static CFuzzEntry s_entry( "httpcachefile", Samples, BReadCacheFile );
