// CHTTPRequestCache: looks up requests, and completes them from a file or through the server.

#include "common/log/enum_names.h"
#include "common/log/logger.h"
#include "common/net/http/httpclient.cache.h"
#include "common/net/http/httpclient.cachefile.h"
#include "common/net/http/httpclient.cacherules.h"
#include "core0/plattime.h"
#include "core1/fileio.h"
#include "core1/zprofscope.h"
#include "public/rtime.h"

#include <unistd.h>

// Each waiting request can start a file read or a network request, so a long queue is spread over
// several frames.
static constexpr int k_cMaxWaitingRequestsPerFrame = 4;

// Reads the request's file on the file thread, and then decides on the main loop how to complete the request.
class CWorkItemThreadedGetCachedResponse final : public CNamedWorkItem< "CWorkItemThreadedGetCachedResponse" >
{
public:
	CWorkItemThreadedGetCachedResponse( CHTTPRequestHandle *pRequestHandle, CHTTPRequestCache *pHTTPRequestCache )
		: m_pRequestHandle( pRequestHandle ), m_pHTTPRequestCache( pHTTPRequestCache )
	{}

	// Runs on the file thread. It leaves its results in the fields below and does not touch the
	// cache's index.
	bool ThreadProcess( CWorkThread * ) override;
	// Runs on the main loop once ThreadProcess is done. Only here may the index change and the
	// request be completed.
	bool DispatchCompletedWorkItem( CJobMgr * ) override;

private:
	friend class CHTTPRequestCache;

	void ProcessCachedResponse();
	void ProcessMiss();
	void Serve( uint32 unAge );

	const CRefPtr< CHTTPRequestHandle > m_pRequestHandle;
	CHTTPRequestCache *const m_pHTTPRequestCache;
	// Created new for each lookup, because ReadHTTPCacheFile adds to it. If m_bFound is false, it
	// may be partly filled and must not be used.
	const CRefPtr< CHTTPClientResponse > m_cachedResponse = AdoptRef( new CHTTPClientResponse );
	bool m_bFound = false;
	HTTPCacheTimes_t m_times;
	// At most one of these two names is set. Both stay empty if there was no readable file or the
	// request uses HTTPS.
	CUtlString m_strFilenameToUpdateLRUFor;
	CUtlString m_strFilenameToUnlink;
};

void CHTTPRequestCache::SubmitRequest( CHTTPRequestHandle *pRequestHandle )
{
	// Requests of all methods wait here while the folder is being listed or too much data waits to
	// be written. BRunFrame submits them again later.
	if ( !BIsReady() )
	{
		m_vecRequestsWaitingForCache.AddToTail( pRequestHandle );
		return;
	}

	EHTTPMethod eMethod = pRequestHandle->AccessClientRequest()->GetMethod();
	// The list must have the same order as the work items, because DispatchCompletedWorkItem
	// removes the head without comparing it. So a request is added only if the thread pool took
	// its item. Otherwise it goes straight to the network.
	if ( ( eMethod == k_EHTTPMethodGET || eMethod == k_EHTTPMethodHEAD ) &&
		m_FileIOThreadPool.BHandOverWorkItem( new CWorkItemThreadedGetCachedResponse( pRequestHandle, this ) ) )
		m_listRequestsBeingLookedUp.AddToTail( pRequestHandle );
	else
		m_pHTTPClient->ResolveRequest( pRequestHandle );
}

bool CHTTPRequestCache::BRunFrame( const CCycleTimer &budget )
{
	// With a timeout of 0, Join only asks if the thread has ended, so the main loop does not
	// block.
	if ( m_pInitializationThread && m_pInitializationThread->Join( 0 ) )
		m_pInitializationThread.reset();

	// This is computed first and kept in a variable, so that completed lookups are dispatched in
	// the same frame even if requests still wait.
	const bool bWorkRemains = BIsReady() && BTakeWaitingRequests( budget );
	return m_FileIOThreadPool.BDispatchCompletedWorkItems( budget, NULL ) || bWorkRemains;
}

// Returns true if it has taken the maximum number of requests for one frame.
bool CHTTPRequestCache::BTakeWaitingRequests( const CCycleTimer &budget )
{
	int cTaken = 0;
	while ( !m_vecRequestsWaitingForCache.IsEmpty() && cTaken < k_cMaxWaitingRequestsPerFrame && !budget.BBudgetExhausted() )
	{
		// Take the handle out of the vector before the call, because SubmitRequest may append to
		// the same vector. If it does, the request still counts as taken, so the loop ends.
		CRefPtr< CHTTPRequestHandle > pRequestHandle = std::move( m_vecRequestsWaitingForCache[0] );
		m_vecRequestsWaitingForCache.Remove( 0 );
		SubmitRequest( pRequestHandle );
		cTaken++;
	}

	if ( m_vecRequestsWaitingForCache.IsEmpty() )
		m_vecRequestsWaitingForCache.Purge();
	// With exactly four waiting requests this is true although none is left. That only costs one
	// more call.
	return cTaken == k_cMaxWaitingRequestsPerFrame;
}

// Returns true only if the file answers this request. The index belongs to the main loop, so the
// function writes the file's name into the work item, and DispatchCompletedWorkItem then updates
// the index.
bool CHTTPRequestCache::BReadCachedResponseFromDisk( CWorkItemThreadedGetCachedResponse *pWorkItem,
	CHTTPRequestHandle *pRequestHandle, CHTTPClientResponse *pCachedResponse, HTTPCacheTimes_t *pTimes )
{
	ZPROF_SCOPE( "CHTTPRequestCache::BReadCachedResponseFromDisk", ClientDLL );

	// The file contains a response that came over plain HTTP, so anybody on the network may have changed it.
	const CHTTPClientRequest &request = *pRequestHandle->AccessClientRequest();
	if ( request.BIsHTTPS() )
		return false;

	CUtlString strFilename = GetFilename( pRequestHandle );
	CUtlString strPath = pWorkItem->m_pHTTPRequestCache->GetPath( strFilename );

	// Check the exact name first. If the file does not exist, BLoadFileIntoBuffer would search the folders for the name
	// in other letter cases.
	CUtlBuffer bufCachedData;
	if ( access( strPath, F_OK ) != 0 || !BLoadFileIntoBuffer( strPath, bufCachedData, false ) )
		return false;
	// This records the use on disk, and MarkUsed records it in memory later. It happens before the
	// content is checked, so it also applies to a file that turns out not to answer the request.
	BSetFileTime( strPath, Plat_time() );

	EHTTPCacheFile eFile = ReadHTTPCacheFile( bufCachedData, request, pCachedResponse, pTimes );
	// A file that belongs to another request with the same name is intact, so it is kept and
	// counts as used. Only a corrupt file is marked for deletion.
	if ( eFile == k_EHTTPCacheFileCorrupt )
		pWorkItem->m_strFilenameToUnlink = std::move( strFilename );
	else
		pWorkItem->m_strFilenameToUpdateLRUFor = std::move( strFilename );
	return eFile == k_EHTTPCacheFileAnswers;
}

bool CWorkItemThreadedGetCachedResponse::ThreadProcess( CWorkThread * )
{
	m_bFound = CHTTPRequestCache::BReadCachedResponseFromDisk( this, m_pRequestHandle, m_cachedResponse, &m_times );
	return true;
}

bool CWorkItemThreadedGetCachedResponse::DispatchCompletedWorkItem( CJobMgr * )
{
	// One thread does the work in the order of the calls, so the head is this item's request. The
	// item holds its own reference, which keeps the handle alive from here on.
	m_pHTTPRequestCache->m_listRequestsBeingLookedUp.PopHead();
	if ( !m_strFilenameToUnlink.IsEmpty() )
		m_pHTTPRequestCache->UnlinkCacheFile( m_strFilenameToUnlink );
	else if ( !m_strFilenameToUpdateLRUFor.IsEmpty() )
		m_pHTTPRequestCache->MarkUsed( m_strFilenameToUpdateLRUFor );

	ProcessCachedResponse();
	return true;
}

void CWorkItemThreadedGetCachedResponse::ProcessCachedResponse()
{
	if ( !m_bFound )
	{
		ProcessMiss();
		return;
	}

	const CHTTPClientRequest &request = *m_pRequestHandle->AccessClientRequest();
	LogHTTP( "Cached data found and deserialized for %s\n", request.GetURLForLog().Get() );

	// If the file's time is in the future, because the clock was set back, the age becomes very large and the file
	// counts as old.
	uint32 unAge = CRTime::RTime32TimeCur() - m_times.m_rtResponseTime;
	// Set before the choice below, so that a response that the server confirms later has the
	// header too, unless the 304 response brings its own "Age". A file stored 600 seconds ago
	// gives "Age: 600".
	m_cachedResponse->SetResponseHeaderValue( "Age", CFormatBuffer< 16 >( "%u", unAge ) );

	if ( BMayServeWithoutValidation( request, *m_cachedResponse, m_times.m_nFreshnessLifetime, unAge ) )
		Serve( unAge );
	else
		m_pHTTPRequestCache->Revalidate( m_pRequestHandle, m_cachedResponse );
}

// A miss also covers a corrupt file, a file of another request and an HTTPS request.
void CWorkItemThreadedGetCachedResponse::ProcessMiss()
{
	const CHTTPClientRequest &request = *m_pRequestHandle->AccessClientRequest();
	if ( !BIsOnlyIfCached( request ) )
	{
		m_pHTTPRequestCache->m_pHTTPClient->ResolveRequest( m_pRequestHandle );
		return;
	}

	CLogger::Log( k_ELogGroupHTTPClient, k_ESpewMessage, 3, 3,
		"Request %s gets 504 response from cache since only-if-cached is set and no data is available\n",
		request.GetURLForLog().Get() );
	m_pHTTPRequestCache->CompleteWithGatewayTimeout( m_pRequestHandle );
}

void CWorkItemThreadedGetCachedResponse::Serve( uint32 unAge )
{
	// Old data gets this far only if the request accepts it with "max-stale". For example, with a
	// lifetime of 60, an age of 90 and "max-stale=120", the response is served with this warning.
	// An existing warning is kept in front of it.
	if ( unAge > m_times.m_nFreshnessLifetime )
	{
		const char *pchWarning = m_cachedResponse->GetResponseHeaderValue( "Warning" );
		m_cachedResponse->SetResponseHeaderValue(
			"Warning", pchWarning ? CFormatBuffer< 1024 >( "%s,100 127.0.0.1 stale", pchWarning ).Get() : "100 127.0.0.1 stale" );
	}

	// Copied now, because the log line comes after DispatchRequest, when the handler has already
	// had the request.
	CUtlString strURL = m_pRequestHandle->AccessClientRequest()->GetURLForLog();
	m_pRequestHandle->ReplaceResponse( m_cachedResponse );
	// Otherwise DispatchRequest would store the response again with a new time, and old data would
	// look new.
	m_pRequestHandle->SetSkipCacheStore();
	m_pRequestHandle->SetSucceeded( true );
	m_pRequestHandle->DispatchRequest();
	LogHTTP( "Request %s fulfilled from cache unconditionally (no validation needed)\n", strURL.Get() );
}

// Asks the server if the stored response is still valid. The original request stays incomplete
// until OnRequestCompleted gets the answer, unless one of the early returns below settles it.
void CHTTPRequestCache::Revalidate( CHTTPRequestHandle *pRequestHandle, CHTTPClientResponse *pCachedResponse )
{
	CHTTPClientRequest *pRequest = pRequestHandle->AccessClientRequest();
	CUtlString strURL = pRequest->GetURLForLog();
	if ( BIsOnlyIfCached( *pRequest ) )
	{
		LogHTTP( "Request %s gets 504 response from cache since only-if-cached is set and non-stale data is unavailable\n",
			strURL.Get() );
		CompleteWithGatewayTimeout( pRequestHandle );
		return;
	}

	const char *pchETag = pCachedResponse->GetResponseHeaderValue( "etag" );
	const char *pchLastModified = pCachedResponse->GetResponseHeaderValue( "last-modified" );
	// Without an ETag or a date the server has nothing to compare, so the full response is
	// fetched. This can also happen to a file that is still fresh, if the request itself refuses
	// it, for example with "no-cache".
	if ( !pchETag && !pchLastModified )
	{
		LogHTTP( "Cached data was found for %s, but is unusable (expired and unverifiable)\n", strURL.Get() );
		DeleteCachedResponseForRequest( pRequestHandle );
		m_pHTTPClient->ResolveRequest( pRequestHandle );
		return;
	}

	// With a conditional request, a streaming handler would get the empty body of the 304 response.
	if ( pRequest->GetStreamingResponseHandler() )
	{
		// The file stays as it is, because EDecideOnStoring refuses responses to streaming
		// requests.
		m_pHTTPClient->ResolveRequest( pRequestHandle );
		return;
	}

	// One of the two values may be NULL here, but not both.
	pRequest->SetCacheConditions( pchETag, pchLastModified );
	LogHTTP( "Request %s requires validation (ie, conditional GET request)\n", strURL.Get() );

	// Insert it into the map first, because StartRequest may complete it at once if the client cannot send it.
	auto pConditionalHandle = AdoptRef( new CHTTPRequestHandle( pRequest, m_pHTTPClient ) );
	pConditionalHandle->SetRequestHandler( this );
	// Only the original handle may store the result, which it does when OnRequestCompleted
	// dispatches it.
	pConditionalHandle->SetSkipCacheStore();
	// The map's references keep both handles and the stored response alive until the server has
	// answered.
	m_mapOutstandingConditionalRequests.Insert( pConditionalHandle, { pCachedResponse, pRequestHandle } );
	m_pHTTPClient->StartRequest( pConditionalHandle, pRequest, true );
}

void CHTTPRequestCache::OnRequestCompleted( CHTTPRequestHandle *pConditionalHandle )
{
	int iMap = m_mapOutstandingConditionalRequests.Find( pConditionalHandle );
	if ( iMap == m_mapOutstandingConditionalRequests.InvalidIndex() )
	{
		AssertMsg( false, "Got completed conditional request dispatched to client cache, but no data for it in our map?" );
		return;
	}
	// Move the entry into local variables and remove it before any handler runs, because a
	// handler's new requests may change the map.
	auto [pCachedResponse, pRequestHandle] = std::move( m_mapOutstandingConditionalRequests.Element( iMap ) );
	m_mapOutstandingConditionalRequests.RemoveAt( iMap );

	// The response moves to the original handle, and this one gets an empty response. Otherwise both would follow a
	// redirect.
	CRefPtr< CHTTPClientResponse > pAnswer = pConditionalHandle->AccessResponse();
	pConditionalHandle->ReplaceResponse( AdoptRef( new CHTTPClientResponse ) );

	CUtlString strURL = pRequestHandle->AccessClientRequest()->GetURLForLog();
	if ( pConditionalHandle->BSucceeded() && pAnswer->GetStatusCode() == k_EHTTPStatusCode304NotModified )
	{
		// Headers of the 304 response replace the stored ones, and the others stay. If the file
		// had "max-age=60" and the server now sends "max-age=300", the response is stored again
		// with a lifetime of 300. Its status and body remain the stored ones.
		for ( KeyValues *pkv = pAnswer->AccessResponseHeaders()->GetFirstValueKey(); pkv; pkv = pkv->GetNextValueKey() )
			pCachedResponse->SetResponseHeaderValue( pkv->GetName(), pkv->GetString() );
		LogHTTP( "Request for %s, required conditional validation, but is using cached data.\n", strURL.Get() );
		pRequestHandle->ReplaceResponse( pCachedResponse );
	}
	else
	{
		LogHTTP( "Request for %s, required conditional validation and found new data.\n", strURL.Get() );
		pRequestHandle->ReplaceResponse( pAnswer );
		// Delete before DispatchRequest below. The file thread works in the order of the calls, so
		// a later deletion would remove the new file, which has the same name. A failed request
		// also comes here, and its file is deleted too.
		DeleteCachedResponseForRequest( pRequestHandle );
	}

	// DispatchRequest also stores the response, whichever it is.
	pRequestHandle->SetSucceeded( pConditionalHandle->BSucceeded() );
	pRequestHandle->DispatchRequest();
}

// The request counts as succeeded, because it has a complete HTTP response. Callers recognize this
// case by the status. BIsStorableStatus does not accept 504, so the page is not stored.
void CHTTPRequestCache::CompleteWithGatewayTimeout( CHTTPRequestHandle *pRequestHandle )
{
	constexpr EHTTPStatusCode k_eStatus = k_EHTTPStatusCode504GatewayTimeout;
	const char *pchReason = PchNameFromEHTTPStatusCode( k_eStatus );
	CFormatBuffer< 1024 > page(
		"<html>\n<head>\n<title>%d %s</title>\n</head>\n<body>\n<h1>%s</h1>\n</body>\n</html>", k_eStatus, pchReason, pchReason );

	pRequestHandle->AccessResponse()->SetStatusCode( k_eStatus );
	pRequestHandle->AccessResponse()->BSetDecodedBodyData( page.Get(), page.Length() );
	pRequestHandle->SetSucceeded( true );
	pRequestHandle->DispatchRequest();
}

// Handlers may send new requests here. These do not reach the cache, because the client is already shut down.
void CHTTPRequestCache::FailUnansweredRequests()
{
	for ( auto &[pConditionalHandle, waiting] : m_mapOutstandingConditionalRequests )
	{
		// The network request may still complete later, and must not call a cache that no longer
		// exists.
		pConditionalHandle->SetRequestHandler( NULL );
		waiting.m_pOriginatingRequestHandle->DispatchRequest();
	}
	// A request leaves one of these three containers before it enters the next, so it is not
	// completed twice here.
	for ( CHTTPRequestHandle *pRequestHandle : m_listRequestsBeingLookedUp )
		pRequestHandle->DispatchRequest();
	for ( CHTTPRequestHandle *pRequestHandle : m_vecRequestsWaitingForCache )
		pRequestHandle->DispatchRequest();
}
