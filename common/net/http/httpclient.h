#pragma once

// Fetches over HTTP and HTTPS, through pools of connections, proxies and a disk cache. In a job:
//
//	auto pRequest = AdoptRef( new CHTTPClientRequest( k_EHTTPMethodGET, "https://shop.example/prices" ) );
//	m_pHandle = AdoptRef( client.SendRequest( pRequest, false ) );
//	if ( m_pHandle->BYieldingWaitForCompletion() && m_pHandle->AccessResponse()->GetStatusCode() == 200 )
//		...
//
// All of it belongs to the main loop, unless a comment says otherwise. Requests and responses are in http.h.

#include "common/cookiecontainer.h"
#include "common/jobs/framefunction.h"
#include "common/jobs/workthreadpool.h"
#include "core1/netadr.h"
#include "core1/utllinkedlist.h"
#include "core1/utlmap.h"

#include <memory>

class CHTTPClient;
class CHTTPClientConnection;
class CHTTPClientRequest;
class CHTTPClientResponse;
class CHTTPClientWorkThread;
class CHTTPRequestCache;
class CHTTPRequestHandle;
class COpenSSLContext;
class KeyValues;

// Watches a request without a job. Both may abort it, release it, or send others.
class IHTTPRequestHandler
{
public:
	// Once, whatever the outcome. Of a request that is redirected it is told the redirect, and nothing further.
	virtual void OnRequestCompleted( CHTTPRequestHandle *pHandle ) = 0;

	// For each piece of the response, head included, before it is parsed.
	virtual void OnBytesReceived( CHTTPRequestHandle *, int /* cubReceived */ ) {}

protected:
	~IHTTPRequestHandler() = default;
};

// Decides about the responses 301, 302, 303, 307, 401 and 407. All hops of a request share one.
class IHTTPRedirectHandler
{
public:
	// True sends the request on: to *pstrNewURL if that is filled in, else to pszTarget, which is the response's
	// "Location" or NULL, and always NULL for a proxy's reply to a CONNECT. What is put into pkvExtraHeaders goes with it.
	virtual bool BAllowRedirect(
		CHTTPRequestHandle *pHandle, const char *pszTarget, CUtlString *pstrNewURL, KeyValues *pkvExtraHeaders ) = 0;

	// Each request holds a reference. A handler that does not count them must outlive its requests.
	virtual int AddRef() { return 1; }
	virtual int Release() { return 1; }

protected:
	~IHTTPRedirectHandler() = default;
};

// Follows up to eight redirects, none to a place where it has been, and answers no demand for credentials.
class CHTTPDefaultRedirectEnableHandler : public IHTTPRedirectHandler
{
public:
	virtual ~CHTTPDefaultRedirectEnableHandler() = default;

	bool BAllowRedirect(
		CHTTPRequestHandle *pHandle, const char *pszTarget, CUtlString *pstrNewURL, KeyValues *pkvExtraHeaders ) override;

private:
	CUtlVector< CUtlString > m_vecVisitedTargets;
	int m_nMaxRedirects = 8;
};

// The same with a count of references: the one that every request starts with.
class CHTTPDefaultRedirectEnableHandlerInternal final : public CRefCounted1< CHTTPDefaultRedirectEnableHandler >
{};

// One request on its way, and its outcome. The client keeps it alive meanwhile: whoever has no use for the
// outcome just releases it.
class CHTTPRequestHandle final : public CRefCount
{
public:
	// With a parent it is the hop that follows the parent's redirect, and fills the parent's response anew.
	CHTTPRequestHandle( CHTTPClientRequest *pRequest, CHTTPClient *pClient, CHTTPRequestHandle *pRedirectParent = NULL );

	// For one job at a time. Answers BSucceeded, or false when the job's manager shuts down first.
	bool BYieldingWaitForCompletion();

	bool BIsCompleted() const { return m_bCompleted; }

	// A whole response arrived, of whatever status. A redirect counts as one, so look at the status too: it is 0
	// when a later hop failed.
	bool BSucceeded() const { return m_bSucceeded; }

	CHTTPClientRequest *AccessClientRequest() const { return m_pClientRequest; }
	CHTTPClient *AccessClient() const { return m_pClient; }

	// Never NULL; the last hop's. The cache may put another in its place, so keep no pointer before the completion.
	CHTTPClientResponse *AccessResponse() const { return m_pResponse; }

	// Set it right after SendRequest, and clear it if the handler goes away first. A request that was complete by
	// then is not reported.
	void SetRequestHandler( IHTTPRequestHandler *pHandler ) { m_pRequestHandler = pHandler; }
	IHTTPRequestHandler *GetRequestHandler() const { return m_pRequestHandler; }

	void Validate( CValidator &validator, const char *pchName );

	// The rest is for whoever answers the request: a connection or the cache.

	void SetSucceeded( bool bSucceeded ) { m_bSucceeded = bSucceeded; }
	void SetSkipCacheStore() { m_bSkipCacheStore = true; }

	// Takes a reference on that response in place of its own, and so do the handles whose redirects led here.
	void ReplaceResponse( CHTTPClientResponse *pResponse );

	// Ends this hop: tells the request handler, offers the response to the cache, and then follows a redirect or
	// completes. A streaming handler that has not had the response piece by piece gets it now, in one.
	void DispatchRequest();

private:
	friend class CHTTPClientConnection;

	~CHTTPRequestHandle() override;

	bool BMayBeRedirected() const;
	bool BFollowRedirect();
	void StreamCollectedResponse();
	void ResetResponse();
	void Complete();

	CJobMgr *m_pWaitingJobMgr = NULL;
	JobID_t m_JobIDWaiting = k_GIDNil;
	bool m_bCompleted = false;
	bool m_bSucceeded = false;
	bool m_bSkipCacheStore = false;
	bool m_bStreamed = false;       // the streaming handler has heard of this response
	bool m_bTunnelRefused = false;  // the response is the proxy's, to a CONNECT
	IHTTPRequestHandler *m_pRequestHandler = NULL;
	CRefPtr< CHTTPRequestHandle > m_pRedirectParent;
	CRefPtr< CHTTPClientRequest > m_pClientRequest;
	CRefPtr< CHTTPClientResponse > m_pResponse;
	CHTTPClient *const m_pClient;
};

// Which requests may share a connection: those that agree in all of this.
struct HostLookup_t
{
	bool operator<( const HostLookup_t &other ) const;
	void Validate( CValidator &validator, const char *pchName ) { m_strTLSHost.Validate( validator, pchName ); }

	netadr_t m_adrTarget;
	netadr_t m_adrConnect;  // the proxy, or the target again
	CRefPtr< COpenSSLContext > m_pSSLContext;
	CUtlString m_strTLSHost;  // empty for plain HTTP; a server picks its certificate by this name
};

// A request goes to the cache, if there is one; then to a work thread, which resolves its host and picks a proxy;
// then onto a connection of its server's pool, or into that pool's queue. Requests reach the pools in the order
// in which they were started. The network layer must be running for as long as the client is.
class CHTTPClient final : public IWorkThreadFactory
{
public:
	// With a keep-alive of 0 each connection serves one request. Without a folder there is no cache. Without a
	// context the client makes one that trusts "@TrustStorePath". TLS works on the client's own threads unless it
	// is given a pool, which must outlive it and be dispatched by its owner.
	CHTTPClient( CFrameFunctionMgr *pFrameFunctionMgr, uint32 nKeepAliveSeconds, const char *pchCacheDirectory,
		uint32 cMaxCacheSizeMB, uint32 unMaxInFlightRequestsPerHost, COpenSSLContext *pSSLContext = NULL,
		CWorkThreadPool *pTLSThreadPool = NULL );
	~CHTTPClient();
	CHTTPClient( const CHTTPClient & ) = delete;
	CHTTPClient &operator=( const CHTTPClient & ) = delete;

	// The caller releases the handle, and leaves the request alone until that is completed. It is complete on
	// return only if the client could not take it.
	CHTTPRequestHandle *SendRequest( CHTTPClientRequest *pRequest, bool bSkipCache );

	// Fails a request that waits for a connection or is on one, before the call returns. One that is still being
	// resolved, is in the cache's hands or has been redirected goes on.
	void AbortRequest( CHTTPRequestHandle *pHandle );

	// Makes a request that waits for a connection the first or the last in its line.
	void MoveQueuedRequest( CHTTPRequestHandle *pHandle, bool bToHead );

	// Fails the requests that are on a connection, and all later ones. Those that are being resolved or wait for
	// a connection are dropped, and never complete. A handler may call this only if the client has no cache,
	// and must never destroy the client.
	void Shutdown();

	int GetConnectionCount() const;  // idle or in use
	bool BHasPendingWork() const;    // on a thread: for TLS, for a name or for the cache

	// "host:port". While it is enabled, the proxy that the environment names is ignored.
	void SetManualProxy( bool bEnable, const char *pchProxyHost );

	// Hosts, networks as in "10.0.0.0/8", or "<local>", between commas or semicolons. They reach the work threads
	// with the next change of the proxy's host.
	void AddManualProxyExclusions( const char *pchExclusions );

	// Remembers for each address whether the environment's proxy serves it.
	void SetCacheProxyResultsByHostname( bool bEnable );

	// Made switched off.
	CCookieContainer &AccessSessionCookies() { return m_SessionCookies; }

	void Validate( CValidator &validator, const char *pchName );

	// The rest is for handles, connections, work threads and the cache.

	void StartRequest( CHTTPRequestHandle *pHandle, CHTTPClientRequest *pRequest, bool bSkipCache );

	// Sends it to the network, past the cache.
	void QueueResolveWorkItem( CHTTPRequestHandle *pHandle );

	// For a request whose addresses have been looked up. Fails it when there are none.
	void AssignRequestToConnection( CHTTPRequestHandle *pHandle );

	// Both give the freed place to the request that has waited longest.
	void AddClientConnectionBackToPool( CHTTPClientConnection *pConnection );
	void RemoveClientConnection( CHTTPClientConnection *pConnection );

	// A connection that has left its pool may wait for its TLS session yet. This is its last word.
	void ReleaseClientConnection( CHTTPClientConnection *pConnection );

	// The one that shows this certificate to servers, or with neither file the default one.
	CRefPtr< COpenSSLContext > GetSSLContext( const char *pchCertPEMFile, const char *pchPrivKeyPEMFile );

	// On that work thread, for a request whose target address is set.
	bool BShouldRequestUseProxy( CHTTPClientWorkThread *pThread, const CHTTPClientRequest *pRequest, netadr_t *pAdrProxy );

	bool BIsShutdown() const { return m_bIsShutdown; }  // for any thread
	uint32 GetKeepAliveSeconds() const { return m_nKeepAliveSeconds; }
	CWorkThreadPool *GetTLSThreadPool() const { return m_pTLSThreadPool; }
	CHTTPRequestCache *GetRequestCache() const { return m_pRequestCache.get(); }  // or NULL

private:
	using RequestList_t = CUtlLinkedList< CRefPtr< CHTTPRequestHandle > >;
	using ConnectionSet_t = CUtlRBTree< CHTTPClientConnection * >;

	// One pool. Its containers stay where they are when the map of pools grows.
	struct AddrConnectionInfo_t
	{
		void Validate( CValidator &validator, const char *pchName );

		std::unique_ptr< ConnectionSet_t > m_pTreeWaitingConnections = std::make_unique< ConnectionSet_t >();
		std::unique_ptr< ConnectionSet_t > m_pTreeInUseConnections = std::make_unique< ConnectionSet_t >();
		std::unique_ptr< RequestList_t > m_pListWaitingRequestsForAddress = std::make_unique< RequestList_t >();
	};

	struct SSLContextLookup_t
	{
		auto operator<=>( const SSLContextLookup_t & ) const = default;
		void Validate( CValidator &validator, const char *pchName );

		CUtlString m_strCertPEMFile;
		CUtlString m_strPrivKeyPEMFile;
	};

	CWorkThread *CreateWorkerThread( CWorkThreadPool *pThreadPool ) override;
	bool BFrameFuncHandleCompletedWorkItems( const CCycleTimer &budget );
	bool BAssignDelayedRequests( const CCycleTimer &budget );
	bool BIsCacheBusy() const;
	HostLookup_t GetPoolKey( const CHTTPClientRequest &request );
	CHTTPClientConnection *TakeConnection( const HostLookup_t &key, AddrConnectionInfo_t &info );
	void SendFirstQueuedRequest( AddrConnectionInfo_t &info );
	RequestList_t *FindQueueHolding( CHTTPRequestHandle *pHandle );

	std::atomic< bool > m_bIsShutdown = false;
	const uint32 m_unMaxInFlightRequestsPerHost;
	const uint32 m_nKeepAliveSeconds;
	CWorkThreadPool m_ThreadPool{ "CHTTPClientThreadPool" };
	std::unique_ptr< CHTTPRequestCache > m_pRequestCache;
	CUtlMap< HostLookup_t, AddrConnectionInfo_t > m_MapHostsToPersistentConnections;
	CUtlVector< CRefPtr< CHTTPClientConnection > > m_vecConnections;  // those of the pools, and those that are closing
	RequestList_t m_listHandlesDelayedForCache;

	CThreadMutex m_MutexProxySettings;  // guards this group, which the work threads read
	bool m_bCacheProxyResultsByHostname = false;
	bool m_bUseManualProxy = false;
	CUtlString m_strProxyHostString;
	CUtlVector< CUtlString > m_vecProxyOverrideExcludedHosts;

	CFrameFunctionMgr *const m_pFrameFunctionMgr;
	CFrameFunction< CHTTPClient > m_FrameFunction;
	CRefPtr< COpenSSLContext > m_pSSLContext;
	CWorkThreadPool *const m_pTLSThreadPool;
	CUtlMap< SSLContextLookup_t, CRefPtr< COpenSSLContext > > m_MapSSLContexts;
	CCookieContainer m_SessionCookies{ false };
};

// The everyday line of the group "httpclient". A URL goes in through GetURLForLog: its query may hold a token.
void LogHTTP( const char *pchFmt, ... ) PRINTF_FORMAT( 1, 2 );
