#pragma once

// The bytes of one file of the HTTP cache. Numbers are little-endian, and a NUL ends each text.
//
//	int32   version, 2
//	int64   freshness lifetime, in seconds
//	uint32  time stored
//	int32   method, GET or HEAD
//	text    host
//	text    URL
//	int32   count, then { text name, text value }: the request's headers
//	int32   count, then { text name, uint32 length, bytes }: the GET parameters
//	int32   status
//	int32   count, then { text name, text value }: the response's headers
//	uint32  length, then bytes: the decoded body
//
// Credentials and cookies are left out, and so are the request's headers about its connection.

#include "common/net/http/http.h"

struct HTTPCacheTimes_t
{
	int64 m_nFreshnessLifetime = 0;
	RTime32 m_rtResponseTime = 0;
};

enum EHTTPCacheFile
{
	k_EHTTPCacheFileAnswers,
	k_EHTTPCacheFileOtherRequest,  // one that shares the file's name, or a HEAD where a GET asks
	k_EHTTPCacheFileCorrupt,
};

void WriteHTTPCacheFile(
	CUtlBuffer &bufCachedData, const CHTTPRequest &request, const CHTTPResponse &response, const HTTPCacheTimes_t &times );

// Fills a new response, and for a HEAD request leaves out its body. Unless the file answers the request, what has
// been filled in is of no use.
EHTTPCacheFile ReadHTTPCacheFile(
	CUtlBuffer &bufCachedData, const CHTTPRequest &request, CHTTPClientResponse *pCachedResponse, HTTPCacheTimes_t *pTimes );
