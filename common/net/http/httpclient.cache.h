#pragma once

// The HTTP client's disk cache. It has one file for each request whose response may be stored. When their size exceeds
// the limit, the least recently used files are deleted. HTTPS responses are never stored, and HTTPS requests are never
// answered from the cache.
//
// Call everything on the main loop. One thread reads, writes and deletes the files, in the order of the calls.
// httpclient.cachefile.h has the file format, and httpclient.cacherules.h decides what is stored and for how long.

#include "common/net/http/http.h"
#include "common/net/http/httpclient.h"

class CSHA1;
class CWorkItemThreadedGetCachedResponse;
struct HTTPCacheTimes_t;

class CHTTPRequestCache final : public IHTTPRequestHandler
{
public:
	// Returns at once. A thread creates the folder or lists its files. The folder must be for the cache alone, because
	// other files in it may be deleted. A limit of 0 means 1 MB.
	CHTTPRequestCache( const char *pszCacheDirectory, uint32 cMaxCacheSizeMB, CHTTPClient *pClient );

	// Fails the requests that wait for the cache. Files that are not being written or deleted yet stay as they are.
	~CHTTPRequestCache();
	CHTTPRequestCache( const CHTTPRequestCache & ) = delete;
	CHTTPRequestCache &operator=( const CHTTPRequestCache & ) = delete;

	// Looks for the request's file, and then does one of three things. It completes the request from the file, after
	// asking the server if the response may have changed. It sends the request to the network. Or, if the request
	// forbids that with "only-if-cached", it completes it with status 504.
	void SubmitRequest( CHTTPRequestHandle *pRequestHandle );

	// Returns true if there is more work.
	bool BRunFrame( const CCycleTimer &budget );

	// Call this for every completed request. Returns true if the response is being written to a file. A successful
	// POST, PUT or DELETE deletes the files of its URL. Blocks until the folder has been listed.
	bool BStoreRequestResponseToCache( CHTTPRequestHandle *pRequestHandle );

	// Blocks until the folder has been listed.
	bool BInitializeIfNeeded();

	// True if so much data waits to be written, by all caches together, that no new request should start.
	static bool BIsFileIOBacklogged();

	bool BHasPendingWork() const { return m_FileIOThreadPool.BHasPendingWork(); }

	// These remove files from the index at once, and delete them after the work that is already queued.
	void UnlinkCacheFile( const char *pszFilename );
	void DeleteCachedResponseForRequest( CHTTPRequestHandle *pRequestHandle );
	void DeleteCachedResponsesMatchingURL( CHTTPRequestHandle *pRequestHandle );  // with any GET parameters

	// Compute the two halves of the file's name: *pURL from host and URL, and *pParams from the GET parameters.
	static void ComputeRequestHashes( CSHA1 *pURL, CSHA1 *pParams, CHTTPRequestHandle *pRequestHandle );

	// Writes the number that follows a directive, or 0 if it is not a number. Returns false if the directive is missing
	// or nothing follows it.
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
	CUtlString m_strCacheDirectory;  // absolute; once the folder has been listed, in the upper and lower case that it has on disk
	const uint32 m_cMaxCacheSizeMB;
	CHTTPClient *const m_pHTTPClient;
	std::atomic< bool > m_bInitialized = false;
	CUtlVector< CRefPtr< CHTTPRequestHandle > > m_vecRequestsWaitingForCache;

	// Work that the file thread has not completed yet, oldest first.
	CUtlLinkedList< CRefPtr< CHTTPRequestHandle > > m_listRequestsBeingLookedUp;
	CUtlLinkedList< CUtlString > m_listFilesBeingWritten;

	// The index of the files. Only m_pInitializationThread uses it until m_bInitialized is true.
	int64 m_cubCacheTotal = 0;
	CUtlMap< CUtlString, CachedFileMapData_t > m_mapCacheFiles;
	CUtlLinkedList< CachedFileLRUData_t, int > m_listCacheFileLRU;  // the head is deleted first

	std::unique_ptr< CThread > m_pInitializationThread;
};
