#pragma once

// What HTTP/1.1 allows a cache: which responses it may keep, for how long they are fresh, and when it may hand one
// out without asking the server. A "Cache-Control" directive counts wherever its letters stand in that header.

#include "common/net/http/http.h"

enum EHTTPCacheStore
{
	k_EHTTPCacheStoreNo,
	k_EHTTPCacheStoreYes,
	k_EHTTPCacheStoreInvalidate,  // the request has changed the resource, so what is kept of it must go
};

// For a response that has arrived whole.
EHTTPCacheStore EDecideOnStoring( const CHTTPClientRequest &request, const CHTTPResponse &response );

// In seconds from now, and never negative.
int64 ComputeFreshnessLifetime( const CHTTPResponse &response, RTime32 rtNow );

// False when the server must be asked first. Logs why.
bool BMayServeWithoutValidation( const CHTTPRequest &request, const CHTTPResponse &response, int64 nLifetime, uint32 unAge );

// The request must not reach the network.
bool BIsOnlyIfCached( const CHTTPRequest &request );
