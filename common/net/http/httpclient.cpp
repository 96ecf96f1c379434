// CHTTPClient: start, shutdown, frame function, and a request's steps until it gets to a connection pool.

#include "common/net/http/httpclient.h"

#include "common/log/logger.h"
#include "common/net/http/http.h"
#include "common/net/http/httpclient.cache.h"
#include "common/net/http/httpclient.connection.h"
#include "common/net/http/httpclient.proxy.h"
#include "common/net/net_misc.h"
#include "common/net/tls/opensslwrapper.h"
#include "common/settings/deployment.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"

namespace
{
constexpr int k_cWorkThreads = 3;
constexpr uint16 k_usPortHTTP = 80;
constexpr uint16 k_usPortHTTPS = 443;
constexpr int64 k_cMicroSecRouteLife = 10'000'000;

// A bad certificate does not end the handshake. CHTTPClientConnection checks the result and then does not send the
// request.
CRefPtr< COpenSSLContext > CreateSSLContext( const char *pchCertPEMFile, const char *pchPrivKeyPEMFile )
{
	return AdoptRef( new COpenSSLContext( k_ESSLConnectionType_Client, k_ESSLCipherSuite_All, k_nSSLVerifyNone, pchCertPEMFile,
		pchPrivKeyPEMFile, g_TrustStorePath.GetString(), NULL ) );
}

// Blocks. Returns the address 0 if there is none, and also if host or URL contain a line break.
netadr_t ResolveTarget( const CHTTPClientWorkThread &thread, const CHTTPClientRequest &request )
{
	if ( strpbrk( request.GetHostname(), "\r\n" ) || strpbrk( request.GetURL(), "\r\n" ) )
		return {};

	const char *pchColon = strchr( request.GetHostname(), ':' );
	int nPort = pchColon ? Q_atoi( pchColon + 1 ) : 0;
	if ( nPort < 0 || nPort > UINT16_MAX )
		return {};
	if ( nPort == 0 )
		nPort = request.BIsHTTPS() ? k_usPortHTTPS : k_usPortHTTP;

	// getaddrinfo also parses addresses such as "10.0.0.1", and knows that "3d.example" is not one.
	CUtlString strName = HostWithoutPort( request );
	return netadr_t( strName.IsEmpty() ? 0 : thread.LookUpHost( strName ), nPort );
}

// Finds a request's address and proxy. Until the item is dispatched, only the work thread may use the request.
class CWorkItemHTTPClientRequest final : public CNamedWorkItem< "CWorkItemHTTPClientRequest" >
{
public:
	CWorkItemHTTPClientRequest( CHTTPRequestHandle *pHandle, CHTTPClient *pClient )
		: m_pRequestHandle( pHandle ), m_pClient( pClient )
	{}

	bool ThreadProcess( CWorkThread *pThread ) override
	{
		if ( m_pClient->BIsShutdown() )
			return true;

		auto *pHTTPThread = static_cast< CHTTPClientWorkThread * >( pThread );
		CHTTPClientRequest *pRequest = m_pRequestHandle->AccessClientRequest();
		HTTPRoute_t &route = pRequest->AccessRoute();
		route.m_adrTarget = ResolveTarget( *pHTTPThread, *pRequest );

		netadr_t adrProxy;
		route.m_bUsesProxy = m_pClient->BShouldRequestUseProxy( pHTTPThread, pRequest, &adrProxy );
		if ( m_pClient->BIsShutdown() )
			return true;

		route.m_adrConnect = route.m_bUsesProxy && BCanConnectTo( adrProxy ) ? adrProxy : route.m_adrTarget;
		CLogger::Log( k_ELogGroupHTTPClient, k_ESpewMessage, 5, 5, "HTTP request resolved %s to %s, connecting to %s\n",
			pRequest->GetHostname(), NetAdrToString( route.m_adrTarget ), NetAdrToString( route.m_adrConnect ) );
		return true;
	}

	bool DispatchCompletedWorkItem( CJobMgr * ) override
	{
		m_pClient->RememberRoute( *m_pRequestHandle->AccessClientRequest() );
		m_pClient->SendResolvedRequest( m_pRequestHandle );
		return true;
	}

private:
	const CRefPtr< CHTTPRequestHandle > m_pRequestHandle;
	CHTTPClient *const m_pClient;
};

// The scheme decides the port, unless the host names one.
CUtlString GetRouteKey( const CHTTPClientRequest &request )
{
	return CUtlStringBuilder( "%s %d", request.GetHostname(), request.BIsHTTPS() ).Get();
}
}  // namespace

CHTTPClient::CHTTPClient( CFrameFunctionMgr *pFrameFunctionMgr, uint32 nKeepAliveSeconds, const char *pchCacheDirectory,
	uint32 cMaxCacheSizeMB, uint32 unMaxInFlightRequestsPerHost, COpenSSLContext *pSSLContext, CWorkThreadPool *pTLSThreadPool )
	: m_unMaxInFlightRequestsPerHost( unMaxInFlightRequestsPerHost ), m_nKeepAliveSeconds( nKeepAliveSeconds ),
	  m_pFrameFunctionMgr( pFrameFunctionMgr ),
	  m_FrameFunction( "CHTTPClient::BFrameFuncHandleCompletedWorkItems", k_EFrameTypeRunUntilCompleted, this,
		  &CHTTPClient::BFrameFuncHandleCompletedWorkItems ),
	  m_pSSLContext( pSSLContext ), m_pTLSThreadPool( pTLSThreadPool ? pTLSThreadPool : &m_OwnTLSThreadPool )
{
	m_ThreadPool.SetEnsureOutputOrder( true );
	m_ThreadPool.SetThreadCount( k_cWorkThreads, this, k_EPoolGrowthWhenAllBusy );

	// A TLS session queues only one item at a time, so the pool would not grow if that depended on the length of its queue.
	m_OwnTLSThreadPool.SetThreadCount( k_cWorkThreads, NULL, k_EPoolGrowthWhenAllBusy );
	m_pFrameFunctionMgr->Register( &m_FrameFunction );
	if ( pchCacheDirectory && *pchCacheDirectory )
		m_pRequestCache = std::make_unique< CHTTPRequestCache >( pchCacheDirectory, cMaxCacheSizeMB, this );
	if ( !m_pSSLContext )
		m_pSSLContext = CreateSSLContext( NULL, NULL );
}

CHTTPClient::~CHTTPClient()
{
	Shutdown();
}

void CHTTPClient::Shutdown()
{
	if ( m_bIsShutdown.exchange( true ) )
		return;

	m_pFrameFunctionMgr->Deregister( &m_FrameFunction );
	m_ThreadPool.ShutdownWorkThreads();
	m_OwnTLSThreadPool.ShutdownWorkThreads();
	m_listHandlesDelayedForCache.Purge();
	m_MapHostsToPersistentConnections.Purge();

	// Destroy removes the connection from the vector. It also calls the request's handler, which may abort other
	// requests.
	while ( !m_vecConnections.IsEmpty() )
		m_vecConnections[0]->Destroy();

	m_pRequestCache.reset();
	m_ThreadPool.DiscardWorkItems( false );
	m_OwnTLSThreadPool.DiscardWorkItems( false );
	m_MapSSLContexts.Purge();
	m_pSSLContext = NULL;
}

CWorkThread *CHTTPClient::CreateWorkerThread( CWorkThreadPool *pThreadPool )
{
	Assert( !m_bIsShutdown );
	return new CHTTPClientWorkThread( pThreadPool );
}

bool CHTTPClient::BFrameFuncHandleCompletedWorkItems( const CCycleTimer &budget )
{
	ZPROF_SCOPE( "CHTTPClient::BFrameFuncHandleCompletedWorkItems", Network );
	Assert( !m_bIsShutdown );
	bool bWorkLeft = BAssignDelayedRequests( budget );
	if ( m_pRequestCache && m_pRequestCache->BRunFrame( budget ) )
		bWorkLeft = true;

	// A callback may shut the client down.
	bool bSendsLeft = m_OwnTLSThreadPool.BDispatchCompletedWorkItems( budget, NULL );
	if ( m_bIsShutdown )
		return false;
	for ( CHTTPClientConnection *pConnection : m_vecConnections )
		bSendsLeft |= pConnection->BContinueBody();
	return bWorkLeft || m_ThreadPool.BDispatchCompletedWorkItems( budget, NULL ) || bSendsLeft;
}

// Returns true if there was not enough time.
bool CHTTPClient::BAssignDelayedRequests( const CCycleTimer &budget )
{
	while ( !m_listHandlesDelayedForCache.IsEmpty() && !BIsCacheBusy() )
	{
		AssignRequestToConnection( m_listHandlesDelayedForCache.PopHead() );
		if ( budget.BBudgetExhausted() )
			return true;
	}
	return false;
}

bool CHTTPClient::BIsCacheBusy() const
{
	return m_pRequestCache && CHTTPRequestCache::BIsFileIOBacklogged();
}

bool CHTTPClient::BHasPendingWork() const
{
	// After a shutdown, the pool still has its items, but no thread will run them.
	if ( m_bIsShutdown )
		return false;
	return m_pTLSThreadPool->BHasPendingWork() || m_ThreadPool.BHasPendingWork() ||
		( m_pRequestCache && m_pRequestCache->BHasPendingWork() );
}

CHTTPRequestHandle *CHTTPClient::SendRequest( CHTTPClientRequest *pRequest, bool bSkipCache )
{
	CHTTPRequestHandle *pHandle = new CHTTPRequestHandle( pRequest, this );
	StartRequest( pHandle, pRequest, bSkipCache );
	return pHandle;
}

void CHTTPClient::StartRequest( CHTTPRequestHandle *pHandle, CHTTPClientRequest *pRequest, bool bSkipCache )
{
	CUtlString strCookies =
		m_SessionCookies.GetCookieHeader( pRequest->GetHostname(), pRequest->GetURL(), pRequest->BIsHTTPS(), true );
	if ( !strCookies.IsEmpty() )
		pRequest->SetRequestHeaderValue( "Cookie", strCookies );

	if ( m_bIsShutdown )
		pHandle->DispatchRequest();
	else if ( m_pRequestCache && !bSkipCache )
		m_pRequestCache->SubmitRequest( pHandle );
	else
		ResolveRequest( pHandle );
}

void CHTTPClient::ResolveRequest( CHTTPRequestHandle *pHandle )
{
	if ( const HTTPRoute_t *pRoute = FindRoute( *pHandle->AccessClientRequest() ) )
	{
		pHandle->AccessClientRequest()->AccessRoute() = *pRoute;
		return SendResolvedRequest( pHandle );
	}

	if ( m_ThreadPool.BHandOverWorkItem( new CWorkItemHTTPClientRequest( pHandle, this ) ) )
		return;
	AssertMsg( false, "Thread pool rejected HTTP work item, bad news." );
	pHandle->DispatchRequest();
}

// Returns NULL if the request must go through a work thread. That is so for a URL with a line break, because the thread refuses
// it, and while other requests are with the threads, because this request must not overtake them.
const HTTPRoute_t *CHTTPClient::FindRoute( const CHTTPClientRequest &request )
{
	if ( m_timeFirstRoute.GetMicroSecsPassed() > k_cMicroSecRouteLife )
		m_mapRoutes.RemoveAll();
	if ( m_ThreadPool.BHasPendingWork() || m_ThreadPool.GetCompletedWorkItemCount() > 0 || strpbrk( request.GetURL(), "\r\n" ) )
		return NULL;
	return m_mapRoutes.FindElement( GetRouteKey( request ) );
}

void CHTTPClient::RememberRoute( const CHTTPClientRequest &request )
{
	if ( !BCanConnectTo( request.GetRoute().m_adrTarget ) )
		return;
	if ( m_mapRoutes.IsEmpty() )
		m_timeFirstRoute.SetToServerTime();
	m_mapRoutes.InsertOrOverwrite( GetRouteKey( request ), request.GetRoute() );
}

void CHTTPClient::SendResolvedRequest( CHTTPRequestHandle *pHandle )
{
	pHandle->AccessClientRequest()->PrepareForSend();
	AssignRequestToConnection( pHandle );
}

CRefPtr< COpenSSLContext > CHTTPClient::GetSSLContext( const char *pchCertPEMFile, const char *pchPrivKeyPEMFile )
{
	SSLContextLookup_t key{ pchCertPEMFile, pchPrivKeyPEMFile };
	if ( key.m_strCertPEMFile.IsEmpty() && key.m_strPrivKeyPEMFile.IsEmpty() )
		return m_pSSLContext;

	CRefPtr< COpenSSLContext > &pContext = m_MapSSLContexts.FindOrInsert( std::move( key ) );
	if ( !pContext )
		pContext = CreateSSLContext( pchCertPEMFile, pchPrivKeyPEMFile );
	return pContext;
}

void CHTTPClient::SSLContextLookup_t::Validate( CValidator &validator, const char * )
{
	ValidateOwned( m_strCertPEMFile, m_strPrivKeyPEMFile );
}

void CHTTPClient::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CHTTPClient", this, pchName );
	ValidateOwned( m_ThreadPool, m_OwnTLSThreadPool, m_MapHostsToPersistentConnections, m_vecConnections,
		m_listHandlesDelayedForCache, m_mapRoutes, m_MapSSLContexts, m_SessionCookies );
	for ( CHTTPClientConnection *pConnection : m_vecConnections )
		ValidateOwned( pConnection );
	for ( CHTTPRequestHandle *pHandle : m_listHandlesDelayedForCache )
		ValidateOwned( pHandle );
	for ( auto &[key, pContext] : m_MapSSLContexts )
		ValidateOwned( pContext );
	ValidateOwned( m_pSSLContext, m_pRequestCache );

	std::lock_guard lock( m_MutexProxySettings );
	ValidateOwned( m_strProxyHostString, m_vecProxyOverrideExcludedHosts );
}
