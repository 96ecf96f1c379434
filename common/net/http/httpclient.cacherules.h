#pragma once

// The caching rules of HTTP/1.1: which responses may be stored, how long they are fresh, and when one may be used
// without asking the server. A "Cache-Control" directive is found anywhere in the header's value.

#include "common/net/http/http.h"

enum EHTTPCacheStore
{
	k_EHTTPCacheStoreNo,
	k_EHTTPCacheStoreYes,
	k_EHTTPCacheStoreInvalidate,  // the request has changed the resource, so its stored responses must be deleted
};

// The response must be complete.
EHTTPCacheStore EDecideOnStoring( const CHTTPClientRequest &request, const CHTTPResponse &response );

// Returns the number of seconds from now for which the response is fresh, or 0.
int64 ComputeFreshnessLifetime( const CHTTPResponse &response, RTime32 rtNow );

// Returns false, and logs the reason, if the server must be asked first.
bool BMayServeWithoutValidation( const CHTTPRequest &request, const CHTTPResponse &response, int64 nLifetime, uint32 unAge );

// True if the request must not be sent to the server.
bool BIsOnlyIfCached( const CHTTPRequest &request );
