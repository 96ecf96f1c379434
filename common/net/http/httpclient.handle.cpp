// CHTTPRequestHandle: what happens when a request ends. Callbacks, redirects, and the job that waits.

#include "common/net/http/httpclient.h"

#include "common/jobs/job.h"
#include "common/jobs/jobmgr.h"
#include "common/net/http/http.h"
#include "common/net/http/httpclient.cache.h"
#include "common/net/http/httpclient.internal.h"
#include "core1/KeyValues.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"

bool CHTTPDefaultRedirectEnableHandler::BAllowRedirect(
	CHTTPRequestHandle *pHandle, const char *pszTarget, CUtlString *, KeyValues * )
{
	int nStatus = pHandle->AccessResponse()->GetStatusCode();
	if ( nStatus == k_EHTTPStatusCode401Unauthorized || nStatus == k_EHTTPStatusCode407ProxyAuthenticationRequired )
		return false;
	if ( m_vecVisitedTargets.Count() >= m_nMaxRedirects )
		return false;

	Assert( pszTarget && *pszTarget );
	if ( !pszTarget || !*pszTarget )
		return false;

	for ( const CUtlString &strVisited : m_vecVisitedTargets )
	{
		if ( Q_stricmp( strVisited, pszTarget ) == 0 )
			return false;
	}
	m_vecVisitedTargets.AddToTail( pszTarget );
	return true;
}

CHTTPRequestHandle::CHTTPRequestHandle( CHTTPClientRequest *pRequest, CHTTPClient *pClient, CHTTPRequestHandle *pRedirectParent )
	: m_pRedirectParent( pRedirectParent ), m_pClientRequest( pRequest ),
	  m_pResponse( pRedirectParent ? pRedirectParent->m_pResponse : AdoptRef( new CHTTPClientResponse ) ), m_pClient( pClient )
{
	ResetResponse();
}

CHTTPRequestHandle::~CHTTPRequestHandle() = default;

void CHTTPRequestHandle::ResetResponse()
{
	m_pResponse->Reset();
	m_pResponse->SetStatusCode( k_EHTTPStatusCodeInvalid );
	m_pResponse->SetOrigin( *m_pClientRequest );
}

void CHTTPRequestHandle::ReplaceResponse( CHTTPClientResponse *pResponse )
{
	pResponse->SetOrigin( *m_pClientRequest );
	for ( CHTTPRequestHandle *pHandle = this; pHandle; pHandle = pHandle->m_pRedirectParent )
		pHandle->m_pResponse = pResponse;
}

bool CHTTPRequestHandle::BYieldingWaitForCompletion()
{
	if ( m_bCompleted )
		return m_bSucceeded;

	CJob &job = GJobCur();
	m_pWaitingJobMgr = job.GetJobMgr();
	m_JobIDWaiting = job.GetJobID();
	bool bWoken = job.BYieldingWaitForWorkItemCompletion();

	// If the wait timed out, a later completion must not end another wait of this job.
	m_JobIDWaiting = k_GIDNil;
	return bWoken && m_bSucceeded;
}

void CHTTPRequestHandle::DispatchRequest()
{
	ZPROF_SCOPE( "CHTTPRequestHandle::DispatchRequest()", ClientDLL );
	CRefPtr< CHTTPRequestHandle > pHeld = this;
	LogHTTP( m_bSucceeded ? "Success! %s\n" : "Failed! %s\n", DescribeForLog( *m_pClientRequest ).Get() );

	if ( !BMayBeRedirected() )
		StreamCollectedResponse();
	if ( m_pRequestHandler )
		m_pRequestHandler->OnRequestCompleted( this );
	if ( !m_bSkipCacheStore && m_pClient->GetRequestCache() )
		m_pClient->GetRequestCache()->BStoreRequestResponseToCache( this );

	bool bRedirected = BMayBeRedirected() && BFollowRedirect();
	if ( !bRedirected )
		StreamCollectedResponse();

	// Only now, because the cache must know that the body was streamed, and a redirected request takes over the
	// handler.
	if ( m_bSucceeded )
		m_pClientRequest->SetStreamingResponseHandler( NULL );
	if ( !bRedirected )
		Complete();
}

bool CHTTPRequestHandle::BMayBeRedirected() const
{
	int nStatus = m_pResponse->GetStatusCode();
	if ( !m_bSucceeded || !m_pClientRequest->GetRedirectHandler() || !CHTTPUtil::BStatusCodeNeedsRedirectHandler( nStatus ) )
		return false;

	// A proxy may demand credentials. But only the verified server may redirect an HTTPS request.
	return !m_bTunnelRefused || nStatus >= k_EHTTPStatusCode400BadRequest;
}

// The next handle has a reference to this one, and the client has one to the next handle.
bool CHTTPRequestHandle::BFollowRedirect()
{
	// A proxy that has demanded credentials must not choose where they are sent.
	const char *pszLocation = m_bTunnelRefused ? NULL : m_pResponse->GetResponseHeaderValue( "Location", NULL );
	CUtlString strNewURL;
	KeyValues kvExtraHeaders( "ExtraHeaders" );
	if ( !m_pClientRequest->GetRedirectHandler()->BAllowRedirect( this, pszLocation, &strNewURL, &kvExtraHeaders ) )
		return false;

	const char *pszTarget = strNewURL.IsEmpty() ? pszLocation : strNewURL.Get();
	if ( !pszTarget )
		return false;

	auto pNextRequest = AdoptRef( new CHTTPClientRequest( m_pClientRequest, pszTarget ) );
	pNextRequest->AccessRequestHeaders()->MergeFrom( &kvExtraHeaders );
	auto pNextHandle = AdoptRef( new CHTTPRequestHandle( pNextRequest, m_pClient, this ) );
	m_pClient->StartRequest( pNextHandle, pNextRequest, false );
	return true;
}

void CHTTPRequestHandle::StreamCollectedResponse()
{
	CRefPtr< IHTTPStreamingResponseHandler > pHandler = m_pClientRequest->GetStreamingResponseHandler();
	if ( !pHandler || !m_bSucceeded || std::exchange( m_bStreamed, true ) )
		return;

	CUtlBuffer bufBody;
	bufBody.Swap( m_pResponse->AccessBody() );
	uint32 cubBody = bufBody.TellPut();
	m_pResponse->SetBodyBytesReceived( cubBody );

	pHandler->OnHeadersReceived( this, m_pResponse->AccessResponseHeaders() );
	if ( cubBody > 0 )
		pHandler->OnBodyData( this, &bufBody, 0 );
	pHandler->OnBodyComplete( this, cubBody );
}

void CHTTPRequestHandle::Complete()
{
	m_bCompleted = true;
	if ( m_pRedirectParent )
	{
		// The first handle's BSucceeded is already true, because the redirect was a valid response. So status 0 shows
		// that this request has failed.
		if ( !m_bSucceeded )
			ResetResponse();
		m_pClientRequest->SetRedirectHandler( NULL );
		std::exchange( m_pRedirectParent, nullptr )->Complete();
	}
	else if ( m_JobIDWaiting != k_GIDNil )
	{
		m_pWaitingJobMgr->BRouteWorkItemCompleted( std::exchange( m_JobIDWaiting, k_GIDNil ), !m_bSucceeded, false, false );
	}
}

DEFINE_VALIDATE( CHTTPRequestHandle, m_pRedirectParent, m_pClientRequest, m_pResponse )
