/*
 * Decides which responses are stored, how long they count as fresh, and when a stored one may be
 * used without asking the server. A new response first goes through EDecideOnStoring, and
 * ComputeFreshnessLifetime gives the lifetime that is saved with it. On a later lookup,
 * BMayServeWithoutValidation compares that lifetime with the response's age and with the wishes of
 * the new request. The functions keep no state, and all times and ages are in seconds.
 */
#include "common/net/http/httpclient.cacherules.h"

#include "common/net/http/httpclient.cache.h"
#include "public/rtime.h"

#include <optional>

// In bytes: 655360. A body of exactly this size is still stored.
static constexpr int k_cubMaxStoredBody = 640 * 1024;

// Used if the server gives no lifetime: the longer a resource has not changed, the longer it counts as fresh.
static constexpr struct
{
	// Keep the longest time first, because ComputeFreshnessLifetime takes the first entry that
	// fits.
	int64 m_cSecsUnchanged;
	int64 m_nLifetime;
} k_rgGuessedLifetimes[] = { { 24 * 60 * 60, 600 }, { 60 * 60, 60 }, { 60, 5 } };

bool CHTTPRequestCache::BGetCacheControlDirectiveValue( const char *pszCacheControl, const char *pszDirective, int64 *pnValue )
{
	const char *pchValue = Q_stristr( pszCacheControl, pszDirective );
	if ( !pchValue )
		return false;
	pchValue += strlen( pszDirective );
	// Skips what stands between name and number. From "max-age = 60, public" this leaves "60,
	// public", and the conversion stops at the comma.
	pchValue += strspn( pchValue, "\t =" );
	if ( !*pchValue )
		return false;
	*pnValue = Q_strtoi64( pchValue, NULL, 10 );
	return true;
}

namespace
{
// Holds only a pointer to the header's text, so it must not outlive the request or response, or be
// used after that header changes. A missing header counts as an empty text without directives.
class CCacheControl
{
public:
	explicit CCacheControl( const CHTTPRequest &request ) : m_pchText( request.GetRequestHeaderValue( "Cache-Control", "" ) ) {}
	explicit CCacheControl( const CHTTPResponse &response ) : m_pchText( response.GetResponseHeaderValue( "Cache-Control", "" ) )
	{}

	bool BHas( const char *pchDirective ) const { return Q_stristr( m_pchText, pchDirective ) != NULL; }

	// An empty result means that there is no value, which differs from 0: "max-age=0" gives 0.
	std::optional< int64 > ValueOf( const char *pchDirective ) const
	{
		int64 nValue;
		if ( !CHTTPRequestCache::BGetCacheControlDirectiveValue( m_pchText, pchDirective, &nValue ) )
			return std::nullopt;
		return nValue;
	}

private:
	const char *m_pchText;
};
}  // namespace

static bool BIsStorableStatus( int nStatusCode )
{
	return nStatusCode == k_EHTTPStatusCode200OK || nStatusCode == k_EHTTPStatusCode300MultipleChoices ||
		nStatusCode == k_EHTTPStatusCode301MovedPermanently || nStatusCode == k_EHTTPStatusCode410Gone;
}

static bool BHeadersAllowStoring( const CHTTPRequest &request, const CHTTPResponse &response )
{
	CCacheControl control( response );
	// A response with "Content-Range" is only a part of the resource. The file's name does not
	// include the range, so the part would later be taken for the whole.
	if ( *response.GetResponseHeaderValue( "Content-Range", "" ) || control.BHas( "private" ) )
		return false;
	// These are the rules for a cache that several users share: a response to a request with
	// credentials is stored only if the server marks it "public".
	if ( request.GetRequestHeaderValue( "Authorization" ) && !control.BHas( "public" ) )
		return false;
	if ( CCacheControl( request ).BHas( "no-store" ) || control.BHas( "no-store" ) )
		return false;

	// Without a lifetime or a validator, the stored response could never be used.
	return control.BHas( "max-age" ) || control.BHas( "s-maxage" ) || response.GetResponseHeaderValue( "Expires" ) ||
		response.GetResponseHeaderValue( "ETag" ) || response.GetResponseHeaderValue( "Last-Modified" );
}

EHTTPCacheStore EDecideOnStoring( const CHTTPClientRequest &request, const CHTTPResponse &response )
{
	// These tests come before the method is looked at, so a POST that gets status 500, for
	// example, deletes no files.
	if ( !BIsStorableStatus( response.GetStatusCode() ) || request.GetStreamingResponseHandler() || request.BIsHTTPS() ||
		response.GetBody().TellPut() > k_cubMaxStoredBody )
		return k_EHTTPCacheStoreNo;

	switch ( request.GetMethod() )
	{
	case k_EHTTPMethodGET:
	case k_EHTTPMethodHEAD:
		return BHeadersAllowStoring( request, response ) ? k_EHTTPCacheStoreYes : k_EHTTPCacheStoreNo;
	case k_EHTTPMethodPOST:
	case k_EHTTPMethodPUT:
	case k_EHTTPMethodDELETE:
		// These methods may have changed the resource, so its stored copies can be out of date.
		return k_EHTTPCacheStoreInvalidate;
	default:
		return k_EHTTPCacheStoreNo;
	}
}

// Returns 0 if the header is missing or not a date.
static int64 GetDateHeader( const CHTTPResponse &response, const char *pchName )
{
	const char *pchDate = response.GetResponseHeaderValue( pchName );
	return pchDate ? CRTime::RTime32FromHTTPDate( pchDate ) : 0;
}

// The first source that gives a lifetime wins: "s-maxage", "max-age", "Expires" with "Date", and
// then the guess from "Last-Modified". A result of 0 means that the response is not fresh at any
// age.
int64 ComputeFreshnessLifetime( const CHTTPResponse &response, RTime32 rtNow )
{
	for ( const char *pchDirective : { "s-maxage", "max-age" } )
	{
		if ( std::optional< int64 > nLifetime = CCacheControl( response ).ValueOf( pchDirective ) )
			return std::max< int64 >( *nLifetime, 0 );
	}

	int64 rtExpires = GetDateHeader( response, "Expires" );
	int64 rtDate = GetDateHeader( response, "Date" );
	// Both dates come from the server, so a wrong local clock does not matter. If "Expires" is ten
	// minutes after "Date", the lifetime is 600. If it is earlier, the lifetime is 0.
	if ( rtExpires && rtDate )
		return std::max< int64 >( rtExpires - rtDate, 0 );

	int64 rtLastModified = GetDateHeader( response, "Last-Modified" );
	for ( const auto &guess : k_rgGuessedLifetimes )
	{
		// A resource unchanged for two days, 172800 seconds, gets 600. Two hours give 60, five
		// minutes give 5, and 30 seconds give 0. A date in the future gives a negative difference,
		// which fits no entry.
		if ( rtLastModified && rtNow - rtLastModified > guess.m_cSecsUnchanged )
			return guess.m_nLifetime;
	}
	return 0;
}

// The request's own limits, which apply even to a response that is still fresh.
static bool BIsYoungEnoughForRequest( const CCacheControl &control, const char *pchURL, int64 nLifetime, uint32 unAge )
{
	std::optional< int64 > nMaxAge = control.ValueOf( "max-age" );
	// The test for 0 is needed because an age of 0 is not greater than a "max-age" of 0, and the
	// response would be served.
	if ( nMaxAge && ( *nMaxAge <= 0 || unAge > *nMaxAge ) )
	{
		LogHTTP( "Cached data for %s exceeds request max-age cache-control, forcing validation\n", pchURL );
		return false;
	}
	if ( control.BHas( "no-cache" ) )
		return false;

	int64 nMinFresh = control.ValueOf( "min-fresh" ).value_or( 0 );
	// For example, with a lifetime of 100 and an age of 80, 20 seconds are left, so "min-fresh=30"
	// refuses the response.
	if ( nMinFresh > 0 && ( nLifetime < unAge || nMinFresh > nLifetime - unAge ) )
	{
		LogHTTP( "Cached data for %s exceeds request min-fresh cache-control, forcing validation\n", pchURL );
		return false;
	}
	return true;
}

static bool BRequestAcceptsStale( const CCacheControl &control, const char *pchURL, uint32 unAge )
{
	if ( !control.BHas( "max-stale" ) )
		return false;

	std::optional< int64 > nMaxStale = control.ValueOf( "max-stale" );
	// Without a value, the request accepts a stale response of any age.
	if ( !nMaxStale )
	{
		LogHTTP( "Cached data for %s is stale, but allowed via max-stale cache-control with no value\n", pchURL );
		return true;
	}

	// This is stricter than HTTP: it limits the response's whole age, not only the time since its lifetime ended.
	if ( unAge >= *nMaxStale )
		return false;
	LogHTTP( "Cached data for %s is stale, but allowed via max-stale=%lld cache control\n", pchURL, *nMaxStale );
	return true;
}

bool BMayServeWithoutValidation( const CHTTPRequest &request, const CHTTPResponse &response, int64 nLifetime, uint32 unAge )
{
	CUtlString strURL = request.GetURLForLog();
	CCacheControl responseControl( response );
	// The server's own directives come first, and nothing in the request can override them.
	if ( responseControl.BHas( "must-revalidate" ) || responseControl.BHas( "no-cache" ) )
	{
		LogHTTP(
			"Cached response for %s includes must-revalidate or no-cache cache control so must be revalidated\n", strURL.Get() );
		return false;
	}

	// With a lifetime of 60, an age of 60 is still fresh and 61 is not.
	bool bFresh = nLifetime > 0 && unAge <= nLifetime;
	if ( !bFresh )
		LogHTTP( "Cached data for %s has exceeded freshness lifetime of %lld, forcing validation\n", strURL.Get(), nLifetime );

	CCacheControl requestControl( request );
	// Both conditions must hold, so "max-stale" does not cancel the request's other limits. With a
	// lifetime of 60 and an age of 90, "max-age=80, max-stale=200" still leads to validation.
	return BIsYoungEnoughForRequest( requestControl, strURL, nLifetime, unAge ) &&
		( bFresh || BRequestAcceptsStale( requestControl, strURL, unAge ) );
}

bool BIsOnlyIfCached( const CHTTPRequest &request )
{
	return CCacheControl( request ).BHas( "only-if-cached" );
}
