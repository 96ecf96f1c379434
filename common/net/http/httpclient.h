#pragma once

// Fetches over HTTP and HTTPS, through pools of connections, proxies and a disk cache. In a job:
//
//	auto pRequest = AdoptRef( new CHTTPClientRequest( k_EHTTPMethodGET, "https://shop.example/prices" ) );
//	m_pHandle = AdoptRef( client.SendRequest( pRequest, false ) );
//	if ( m_pHandle->BYieldingWaitForCompletion() && m_pHandle->AccessResponse()->GetStatusCode() == 200 )
//		...
//
// Call everything on the main loop, unless a comment says otherwise. Requests and responses are in http.h.

#include "common/cookiecontainer.h"
#include "common/jobs/framefunction.h"
#include "common/jobs/workthreadpool.h"
#include "common/log/logger.h"
#include "core1/netadr.h"
#include "public/core1/utllinkedlist.h"
#include "public/core1/utlmap.h"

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
struct HTTPRoute_t;

// Callbacks for following a request without a job. A callback may abort or release the request, or send others.
class IHTTPRequestHandler
{
public:
	// Called once, on success or failure. If the request is redirected, this gets the redirect response and is not
	// called for later hops.
	virtual void OnRequestCompleted( CHTTPRequestHandle *pHandle ) = 0;

	// Called for each received piece of the response, headers included, before it is parsed.
	virtual void OnBytesReceived( CHTTPRequestHandle *, int /* cubReceived */ ) {}

protected:
	~IHTTPRequestHandler() = default;
};

// Decides what follows a response with status 301, 302, 303, 307, 401 or 407. All hops of a request share one handler.
class IHTTPRedirectHandler
{
public:
	// Return true to send the request again: to *pstrNewURL if you set it, else to pszTarget. pszTarget is the
	// "Location" header, or NULL if there is none or the response is a proxy's reply to CONNECT. Headers added to
	// pkvExtraHeaders are sent with the new request.
	virtual bool BAllowRedirect(
		CHTTPRequestHandle *pHandle, const char *pszTarget, CUtlString *pstrNewURL, KeyValues *pkvExtraHeaders ) = 0;

	// Each request holds a reference. A handler that does not count them must outlive its requests.
	virtual int AddRef() { return 1; }
	virtual int Release() { return 1; }

protected:
	~IHTTPRedirectHandler() = default;
};

// Follows up to eight redirects, but never to a URL that it has already visited. Does not answer 401 or 407.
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

// A reference-counted CHTTPDefaultRedirectEnableHandler. Every new request has one.
class CHTTPDefaultRedirectEnableHandlerInternal final : public CRefCounted1< CHTTPDefaultRedirectEnableHandler >
{};

// A request in progress, and later its result. The client holds a reference until the request completes, so a caller
// that does not need the result may release the handle at once.
class CHTTPRequestHandle final : public CRefCount
{
public:
	// With pRedirectParent, the handle is the next hop after that handle's redirect, and reuses its response object.
	CHTTPRequestHandle( CHTTPClientRequest *pRequest, CHTTPClient *pClient, CHTTPRequestHandle *pRedirectParent = NULL );

	// Pauses the calling job until the request completes, and returns BSucceeded. Returns false if the job's wait times
	// out first. Only one job may wait for a handle at a time.
	[[nodiscard]] bool BYieldingWaitForCompletion();

	bool BIsCompleted() const { return m_bCompleted; }

	// True if a whole response arrived, with any status. A redirect counts as a response, so check the status too: it
	// is 0 if a later hop failed.
	bool BSucceeded() const { return m_bSucceeded; }

	CHTTPClientRequest *AccessClientRequest() const { return m_pClientRequest; }
	CHTTPClient *AccessClient() const { return m_pClient; }

	// The response of the last hop; never NULL. The cache may replace the object, so do not keep the pointer before the
	// request has completed.
	CHTTPClientResponse *AccessResponse() const { return m_pResponse; }

	// Set the handler directly after SendRequest, and set NULL before destroying it. It is not called for a request
	// that had already completed.
	void SetRequestHandler( IHTTPRequestHandler *pHandler ) { m_pRequestHandler = pHandler; }
	IHTTPRequestHandler *GetRequestHandler() const { return m_pRequestHandler; }

	void Validate( CValidator &validator, const char *pchName );

	// The rest is internal, for connections and the cache.

	void SetSucceeded( bool bSucceeded ) { m_bSucceeded = bSucceeded; }
	void SetSkipCacheStore() { m_bSkipCacheStore = true; }

	// Makes this handle, and the handles of all earlier hops, refer to pResponse.
	void ReplaceResponse( CHTTPClientResponse *pResponse );

	// Ends this hop: calls the request handler, offers the response to the cache, then follows a redirect or completes.
	// A streaming handler that has not received the body yet gets it now, in one piece.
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
	bool m_bStreamed = false;       // the streaming handler has been called for this response
	bool m_bTunnelRefused = false;  // the response is a proxy's refusal of CONNECT
	IHTTPRequestHandler *m_pRequestHandler = NULL;
	CRefPtr< CHTTPRequestHandle > m_pRedirectParent;
	CRefPtr< CHTTPClientRequest > m_pClientRequest;
	CRefPtr< CHTTPClientResponse > m_pResponse;
	CHTTPClient *const m_pClient;
};

// The key of a connection pool. Requests with equal keys may share a connection.
struct HostLookup_t
{
	bool operator<( const HostLookup_t &other ) const;
	void Validate( CValidator &validator, const char *pchName ) { m_strTLSHost.Validate( validator, pchName ); }

	netadr_t m_adrTarget;
	netadr_t m_adrConnect;  // the proxy, or the target again
	CRefPtr< COpenSSLContext > m_pSSLContext;
	CUtlString m_strTLSHost;  // empty for plain HTTP; a server picks its certificate by this name
};

// A request goes to the cache, if there is one; then to a work thread, which resolves its host and picks a proxy, unless that
// was done in the last seconds; then onto a connection of its server's pool, or into that pool's queue. Requests reach the
// pools in the order in which they were started. The network layer must be running for as long as the client is.
class CHTTPClient final : public IWorkThreadFactory
{
public:
	// With nKeepAliveSeconds 0, each connection serves one request. Without pchCacheDirectory there is no cache.
	// Without pSSLContext the client creates a context that trusts "@TrustStorePath". TLS runs on the client's own
	// threads, or on pTLSThreadPool, which the caller must dispatch and keep alive.
	CHTTPClient( CFrameFunctionMgr *pFrameFunctionMgr, uint32 nKeepAliveSeconds, const char *pchCacheDirectory,
		uint32 cMaxCacheSizeMB, uint32 unMaxInFlightRequestsPerHost, COpenSSLContext *pSSLContext = NULL,
		CWorkThreadPool *pTLSThreadPool = NULL );
	~CHTTPClient();
	CHTTPClient( const CHTTPClient & ) = delete;
	CHTTPClient &operator=( const CHTTPClient & ) = delete;

	// Starts a request. The caller releases the returned handle, and must not change the request until it completes.
	// The handle is already complete on return only if the client refused the request.
	CHTTPRequestHandle *SendRequest( CHTTPClientRequest *pRequest, bool bSkipCache );

	// Fails the request before returning, if it waits for a connection or is on one. Has no effect on a request that is
	// being resolved, is being looked up in the cache, or has been redirected.
	void AbortRequest( CHTTPRequestHandle *pHandle );

	// Moves a request that waits for a connection to the head or the tail of its queue.
	void MoveQueuedRequest( CHTTPRequestHandle *pHandle, bool bToHead );

	// Fails the requests that are on a connection, and every later request. Requests that are being resolved or wait
	// for a connection are dropped and never complete. A callback may call this only if the client has no cache, and
	// must never destroy the client.
	void Shutdown();

	int GetConnectionCount() const;  // idle or in use
	bool BHasPendingWork() const;    // whether a thread has TLS, DNS or cache work

	// pchProxyHost is "host:port". While a manual proxy is enabled, the proxy environment variables are ignored.
	void SetManualProxy( bool bEnable, const char *pchProxyHost );

	// Adds targets that bypass the manual proxy: hosts, networks such as "10.0.0.0/8", or "<local>", separated by
	// commas or semicolons. They take effect the next time the proxy host changes.
	void AddManualProxyExclusions( const char *pchExclusions );

	// Makes the client remember, for each address, whether the environment's proxy applies to it.
	void SetCacheProxyResultsByHostname( bool bEnable );

	// The cookie container is disabled until the caller enables it.
	CCookieContainer &AccessSessionCookies() { return m_SessionCookies; }

	void Validate( CValidator &validator, const char *pchName );

	// The rest is internal, for handles, connections, work threads and the cache.

	void StartRequest( CHTTPRequestHandle *pHandle, CHTTPClientRequest *pRequest, bool bSkipCache );

	// Finds the request's route and sends it, bypassing the cache. A host that was looked up in the last seconds needs no
	// work thread.
	void ResolveRequest( CHTTPRequestHandle *pHandle );
	void RememberRoute( const CHTTPClientRequest &request );
	void SendResolvedRequest( CHTTPRequestHandle *pHandle );

	// Puts a request on a connection, or in its pool's queue, after the name look-up. Fails it if that found no
	// address.
	void AssignRequestToConnection( CHTTPRequestHandle *pHandle );

	// Each of these frees a place in the pool and gives it to the request that has waited longest.
	void AddClientConnectionBackToPool( CHTTPClientConnection *pConnection );
	void RemoveClientConnection( CHTTPClientConnection *pConnection );

	// Drops the client's reference to a connection. That can be later than RemoveClientConnection, because a closing
	// connection waits for its TLS session.
	void ReleaseClientConnection( CHTTPClientConnection *pConnection );

	// Returns the TLS context that presents this client certificate. If neither file is given, the default context.
	CRefPtr< COpenSSLContext > GetSSLContext( const char *pchCertPEMFile, const char *pchPrivKeyPEMFile );

	// Called on pThread, after the request's target address has been set.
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
	const HTTPRoute_t *FindRoute( const CHTTPClientRequest &request );
	HostLookup_t GetPoolKey( const CHTTPClientRequest &request );
	CHTTPClientConnection *TakeConnection( const HostLookup_t &key, AddrConnectionInfo_t &info );
	void SendFirstQueuedRequest( AddrConnectionInfo_t &info );
	RequestList_t *FindQueueHolding( CHTTPRequestHandle *pHandle );

	std::atomic< bool > m_bIsShutdown = false;
	const uint32 m_unMaxInFlightRequestsPerHost;
	const uint32 m_nKeepAliveSeconds;
	CWorkThreadPool m_ThreadPool{ "CHTTPClientThreadPool" };  // finds addresses and proxies

	// Separate from m_ThreadPool, where a DNS look-up can block a thread, and everything queued after it, for many seconds.
	CWorkThreadPool m_OwnTLSThreadPool{ "CHTTPClientTLSThreadPool" };
	std::unique_ptr< CHTTPRequestCache > m_pRequestCache;
	CUtlMap< HostLookup_t, AddrConnectionInfo_t > m_MapHostsToPersistentConnections;
	CUtlVector< CRefPtr< CHTTPClientConnection > > m_vecConnections;  // in a pool, or closing
	RequestList_t m_listHandlesDelayedForCache;

	CUtlMap< CUtlString, HTTPRoute_t > m_mapRoutes;  // see GetRouteKey
	CSTime m_timeFirstRoute;                         // all routes are forgotten a few seconds later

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

// Logs to the group "httpclient". Unless the logger takes it, the arguments are not evaluated, because building them for every
// request takes long. Pass URLs through GetURLForLog first: a query string may hold a token.
#define LogHTTP( ... )                                                                                                           \
	( CLogger::BTakes( k_ELogGroupHTTPClient, k_ESpewMessage, 4 )                                                                \
			? CLogger::Log( k_ELogGroupHTTPClient, k_ESpewMessage, 4, 5, __VA_ARGS__ )                                           \
			: void() )
