#pragma once

// The HTTP client's disk cache: one file for each request whose response may be kept, up to a limit beyond which
// the least recently used go. It holds nothing that came over HTTPS, and answers no HTTPS request.
//
// Everything here belongs to the main loop. Files are read, written and deleted by one thread, in the order in
// which that was asked for. httpclient.cachefile.h has their form, httpclient.cacherules.h what may be kept
// and for how long.

#include "common/net/http/http.h"
#include "common/net/http/httpclient.h"

class CSHA1;
class CWorkItemThreadedGetCachedResponse;
struct HTTPCacheTimes_t;

class CHTTPRequestCache final : public IHTTPRequestHandler
{
public:
	// Returns at once: a thread makes the folder or takes stock of it. The folder is the cache's alone, and
	// whatever else lies there may be deleted. A limit of 0 is 1.
	CHTTPRequestCache( const char *pszCacheDirectory, uint32 cMaxCacheSizeMB, CHTTPClient *pClient );

	// Fails the requests that are in its hands. Writes and deletions that have not begun are dropped.
	~CHTTPRequestCache();
	CHTTPRequestCache( const CHTTPRequestCache & ) = delete;
	CHTTPRequestCache &operator=( const CHTTPRequestCache & ) = delete;

	// Once its file has been looked for, the request is answered from that, with or without asking the server
	// whether it is still good; or sent to the network; or, if it forbids that, answered with a 504.
	void SubmitRequest( CHTTPRequestHandle *pRequestHandle );

	// True when work remains.
	bool BRunFrame( const CCycleTimer &budget );

	// For every completed request; true when its response is being written. A POST, PUT or DELETE that went
	// through removes the files of its URL. Waits for the start-up scan if that still runs.
	bool BStoreRequestResponseToCache( CHTTPRequestHandle *pRequestHandle );

	// Waits for the start-up scan.
	bool BInitializeIfNeeded();

	// So much waits to be written, by all caches together, that no request should start.
	static bool BIsFileIOBacklogged();

	bool BHasPendingWork() const { return m_FileIOThreadPool.BHasPendingWork(); }

	// These take files out of the index at once, and off the disk behind the work that is queued.
	void UnlinkCacheFile( const char *pszFilename );
	void DeleteCachedResponseForRequest( CHTTPRequestHandle *pRequestHandle );
	void DeleteCachedResponsesMatchingURL( CHTTPRequestHandle *pRequestHandle );  // whatever their GET parameters

	// The two halves of a file's name, both final: of host and URL, and of the GET parameters.
	static void ComputeRequestHashes( CSHA1 *pURL, CSHA1 *pParams, CHTTPRequestHandle *pRequestHandle );

	// The number behind a directive, which is 0 when something else follows it. False when the directive is
	// missing or ends the text.
	static bool BGetCacheControlDirectiveValue( const char *pszCacheControl, const char *pszDirective, int64 *pnValue );

	void Validate( CValidator &validator, const char *pchName );

private:
	friend class CHTTPCacheInitializeThread;
	friend class CWorkItemThreadedDeleteCacheFile;
	friend class CWorkItemThreadedGetCachedResponse;
	friend class CWorkItemThreadedWriteResponseToDisk;

	struct CachedFileMapData_t
	{
		int m_iLRUListIndex;
	};

	struct CachedFileLRUData_t
	{
		void Validate( CValidator &validator, const char *pchName ) { m_strFilename.Validate( validator, pchName ); }

		CUtlString m_strFilename;
		uint32 m_cubFile;
	};

	struct RequestWaitingValidationData_t
	{
		CRefPtr< CHTTPClientResponse > m_pCachedResponseData;
		CRefPtr< CHTTPRequestHandle > m_pOriginatingRequestHandle;
	};

	static CUtlString GetFilename( CHTTPRequestHandle *pRequestHandle );
	CUtlString GetPath( const char *pszFilename ) const;

	void AddToIndex( const char *pszFilename, uint32 cubFile );
	void RemoveFromIndex( const char *pszFilename );
	void MarkUsed( const char *pszFilename );
	void EvictDownToLimit();
	bool BWriteResponseToDiskCache( CHTTPRequestHandle *pRequestHandle );

	bool BIsInitialized() const;
	bool BIsReady() const { return BIsInitialized() && !BIsFileIOBacklogged(); }
	bool BTakeWaitingRequests( const CCycleTimer &budget );
	static bool BReadCachedResponseFromDisk( CWorkItemThreadedGetCachedResponse *pWorkItem, CHTTPRequestHandle *pRequestHandle,
		CHTTPClientResponse *pCachedResponse, HTTPCacheTimes_t *pTimes );  // on the file thread
	void Revalidate( CHTTPRequestHandle *pRequestHandle, CHTTPClientResponse *pCachedResponse );
	void OnRequestCompleted( CHTTPRequestHandle *pConditionalHandle ) override;
	void CompleteWithGatewayTimeout( CHTTPRequestHandle *pRequestHandle );
	void FailUnansweredRequests();

	static inline uint32 s_cubPendingWrites = 0;

	CWorkThreadPool m_FileIOThreadPool{ "CHTTPCacheFileThreadPool" };
	CUtlMap< CRefPtr< CHTTPRequestHandle >, RequestWaitingValidationData_t > m_mapOutstandingConditionalRequests;
	CUtlString m_strCacheDirectory;  // absolute; from the end of the scan on, in the letters that it has on disk
	const uint32 m_cMaxCacheSizeMB;
	CHTTPClient *const m_pHTTPClient;
	std::atomic< bool > m_bInitialized = false;
	CUtlVector< CRefPtr< CHTTPRequestHandle > > m_vecRequestsWaitingForCache;

	// What the file thread has been given and has not handed back, oldest first.
	CUtlLinkedList< CRefPtr< CHTTPRequestHandle > > m_listRequestsBeingLookedUp;
	CUtlLinkedList< CUtlString > m_listFilesBeingWritten;

	// The index. It is the start-up thread's until that has set m_bInitialized.
	int64 m_cubCacheTotal = 0;
	CUtlMap< CUtlString, CachedFileMapData_t > m_mapCacheFiles;
	CUtlLinkedList< CachedFileLRUData_t, int > m_listCacheFileLRU;  // the head is the next to go

	std::unique_ptr< CThread > m_pInitializationThread;
};
