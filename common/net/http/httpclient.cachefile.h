#pragma once

// The format of a file of the HTTP cache. Numbers are little-endian, and each string ends with a NUL.
//
//	int32   version, 2
//	int64   freshness lifetime, in seconds
//	uint32  time stored
//	int32   method, GET or HEAD
//	string  host
//	string  URL
//	int32   count, then { string name, string value }: the request's headers
//	int32   count, then { string name, uint32 length, bytes }: the GET parameters
//	int32   status
//	int32   count, then { string name, string value }: the response's headers
//	uint32  length, then bytes: the decoded body
//
// Credentials, cookies and the request's headers about its connection are not written.

#include "common/net/http/http.h"

struct HTTPCacheTimes_t
{
	int64 m_nFreshnessLifetime = 0;
	RTime32 m_rtResponseTime = 0;
};

enum EHTTPCacheFile
{
	k_EHTTPCacheFileAnswers,
	k_EHTTPCacheFileOtherRequest,  // another request with the same file name, or a HEAD response for a GET request
	k_EHTTPCacheFileCorrupt,
};

void WriteHTTPCacheFile(
	CUtlBuffer &bufCachedData, const CHTTPRequest &request, const CHTTPResponse &response, const HTTPCacheTimes_t &times );

// Reads a file into pCachedResponse, which must be new. For a HEAD request, the body is omitted. Use the response only
// if this returns k_EHTTPCacheFileAnswers.
EHTTPCacheFile ReadHTTPCacheFile(
	CUtlBuffer &bufCachedData, const CHTTPRequest &request, CHTTPClientResponse *pCachedResponse, HTTPCacheTimes_t *pTimes );
