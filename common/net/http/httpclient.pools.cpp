// CHTTPClient: the connection pools and their queues. When a request is given to a connection, that connection and its
// pool may be destroyed during the call. So such a call is always the last thing that a function does.

#include "common/net/http/httpclient.h"

#include "common/net/http/http.h"
#include "common/net/http/httpclient.connection.h"
#include "common/net/net_misc.h"
#include "common/net/tls/opensslwrapper.h"
#include "core1/validate.h"

#include <tuple>

bool HostLookup_t::operator<( const HostLookup_t &other ) const
{
	auto fields = []( const HostLookup_t &key ) {
		return std::tuple( key.m_adrTarget.ip, key.m_adrTarget.port, key.m_adrConnect.ip, key.m_adrConnect.port,
			uintptr_t( key.m_pSSLContext.Get() ), std::string_view( key.m_strTLSHost.Get() ) );
	};
	return fields( *this ) < fields( other );
}

HostLookup_t CHTTPClient::GetPoolKey( const CHTTPClientRequest &request )
{
	return { request.GetRoute().m_adrTarget, request.GetRoute().m_adrConnect,
		GetSSLContext( request.GetCertPEMFile(), request.GetPrivKeyPEMFile() ),
		request.BIsHTTPS() ? HostWithoutPort( request ) : CUtlString() };
}

void CHTTPClient::AssignRequestToConnection( CHTTPRequestHandle *pHandle )
{
	const CHTTPClientRequest &request = *pHandle->AccessClientRequest();
	if ( m_bIsShutdown || !BCanConnectTo( request.GetRoute().m_adrTarget ) || !BCanConnectTo( request.GetRoute().m_adrConnect ) )
	{
		pHandle->DispatchRequest();
		return;
	}

	if ( BIsCacheBusy() )
	{
		LogHTTP( "Delaying request for %s\n, http request cache too busy\n", DescribeForLog( request ).Get() );
		m_listHandlesDelayedForCache.AddToTail( pHandle );
		return;
	}

	HostLookup_t key = GetPoolKey( request );
	AddrConnectionInfo_t &info = m_MapHostsToPersistentConnections.FindOrInsert( key );
	CHTTPClientConnection *pConnection = TakeConnection( key, info );
	if ( !pConnection )
	{
		RequestList_t &queue = *info.m_pListWaitingRequestsForAddress;
		LogHTTP( "Queueing request for %s, %d already in queue\n", DescribeForLog( request ).Get(), queue.Count() );
		queue.AddToTail( pHandle );
		return;
	}

	info.m_pTreeInUseConnections->Insert( pConnection );
	bool bSent = pConnection->BAsyncSendRequest( pHandle );
	AssertAs( bSent, "pConnection->BAsyncSendRequest( pHandle )" );
}

// Returns an idle connection or a new one, or NULL if the pool's maximum number of connections is in use.
CHTTPClientConnection *CHTTPClient::TakeConnection( const HostLookup_t &key, AddrConnectionInfo_t &info )
{
	ConnectionSet_t &idle = *info.m_pTreeWaitingConnections;
	if ( !idle.IsEmpty() )
	{
		LogHTTP( "Reusing HTTP connection for %s\n", NetAdrToString( key.m_adrTarget ) );
		CHTTPClientConnection *pConnection = idle[idle.FirstInorder()];
		idle.Remove( pConnection );
		return pConnection;
	}
	if ( uint32( info.m_pTreeInUseConnections->Count() ) >= m_unMaxInFlightRequestsPerHost )
		return NULL;

	LogHTTP( "Need new HTTP connection for %s (%s)\n", NetAdrToString( key.m_adrTarget ), NetAdrToString( key.m_adrConnect ) );
	CHTTPClientConnection *pConnection = new CHTTPClientConnection( this, key );
	m_vecConnections.AddToTail( AdoptRef( pConnection ) );
	return pConnection;
}

void CHTTPClient::AddClientConnectionBackToPool( CHTTPClientConnection *pConnection )
{
	const HostLookup_t &key = pConnection->GetPoolKey();
	LogHTTP( "Connection for %s re-entering pool\n", NetAdrToString( key.m_adrTarget ) );
	if ( m_bIsShutdown )
	{
		pConnection->Destroy();
		return;
	}

	Assert( pConnection->BIsConnected() );
	if ( !pConnection->BIsConnected() )
		return;

	AssertMsg( m_MapHostsToPersistentConnections.HasElement( key ), "AddClientConnectionBackToPool called, with no current map entry!" );
	AddrConnectionInfo_t &info = m_MapHostsToPersistentConnections.FindOrInsert( key );
	bool bWasInUse = info.m_pTreeInUseConnections->Remove( pConnection );
	AssertMsg( bWasInUse, "Adding connection back to pool, but not found in in use list" );
	info.m_pTreeWaitingConnections->InsertIfAbsent( pConnection );

	if ( info.m_pListWaitingRequestsForAddress->IsEmpty() )
	{
		LogHTTP( "No waiting requests for %s\n", NetAdrToString( key.m_adrTarget ) );
		return;
	}
	LogHTTP( "Sending first queued request for %s\n", NetAdrToString( key.m_adrTarget ) );
	SendFirstQueuedRequest( info );
}

void CHTTPClient::RemoveClientConnection( CHTTPClientConnection *pConnection )
{
	if ( m_bIsShutdown )
		return;

	const HostLookup_t &key = pConnection->GetPoolKey();
	LogHTTP( "Removing now closed connection for %s\n", NetAdrToString( key.m_adrTarget ) );
	AddrConnectionInfo_t *pInfo = m_MapHostsToPersistentConnections.FindElement( key );
	if ( !pInfo )
		return;

	ConnectionSet_t &idle = *pInfo->m_pTreeWaitingConnections;
	ConnectionSet_t &inUse = *pInfo->m_pTreeInUseConnections;
	int cWaiting = pInfo->m_pListWaitingRequestsForAddress->Count();
	int nHTTPConnectionFindCount = 0;
	for ( ConnectionSet_t *pSet : { &idle, &inUse } )
	{
		if ( !pSet->Remove( pConnection ) )
			continue;
		nHTTPConnectionFindCount++;
		LogHTTP( "Removing %s connection for %s, %d left open, %d requests waiting, %d requests still in-flight\n",
			pSet == &idle ? "idle" : "in-use", NetAdrToString( key.m_adrTarget ), idle.Count(), cWaiting, inUse.Count() );
	}
	Assert( nHTTPConnectionFindCount == 1 );

	if ( cWaiting > 0 )
		SendFirstQueuedRequest( *pInfo );
	else if ( idle.IsEmpty() && inUse.IsEmpty() )
		m_MapHostsToPersistentConnections.Remove( key );
}

void CHTTPClient::ReleaseClientConnection( CHTTPClientConnection *pConnection )
{
	m_vecConnections.FindAndRemove( pConnection );
}

void CHTTPClient::SendFirstQueuedRequest( AddrConnectionInfo_t &info )
{
	AssertAs( uint32( info.m_pTreeInUseConnections->Count() ) < m_unMaxInFlightRequestsPerHost,
		"info.m_pTreeInUseConnections->Count() < m_unMaxInFlightRequestsPerHost" );
	AssignRequestToConnection( info.m_pListWaitingRequestsForAddress->PopHead() );
}

// Searches all queues. The request's addresses would tell its pool, but a work thread may be writing them.
CHTTPClient::RequestList_t *CHTTPClient::FindQueueHolding( CHTTPRequestHandle *pHandle )
{
	for ( auto &[key, info] : m_MapHostsToPersistentConnections )
	{
		RequestList_t *pQueue = info.m_pListWaitingRequestsForAddress.get();
		if ( pQueue->Find( pHandle ) != pQueue->InvalidIndex() )
			return pQueue;
	}
	return NULL;
}

void CHTTPClient::AbortRequest( CHTTPRequestHandle *pHandle )
{
	CRefPtr< CHTTPRequestHandle > pHeld = pHandle;
	if ( RequestList_t *pQueue = FindQueueHolding( pHandle ) )
	{
		pQueue->FindAndRemove( pHandle );
		pHandle->SetSucceeded( false );
		pHandle->DispatchRequest();
		return;
	}

	for ( CHTTPClientConnection *pConnection : m_vecConnections )
	{
		if ( pConnection->BIsServing( pHandle ) )
		{
			pConnection->AbortConnection();
			return;
		}
	}
}

void CHTTPClient::MoveQueuedRequest( CHTTPRequestHandle *pHandle, bool bToHead )
{
	RequestList_t *pQueue = FindQueueHolding( pHandle );
	if ( !pQueue )
		return;
	if ( bToHead )
		pQueue->LinkToHead( pQueue->Find( pHandle ) );
	else
		pQueue->LinkToTail( pQueue->Find( pHandle ) );
}

int CHTTPClient::GetConnectionCount() const
{
	int cConnections = 0;
	for ( const auto &[key, info] : m_MapHostsToPersistentConnections )
		cConnections += info.m_pTreeWaitingConnections->Count() + info.m_pTreeInUseConnections->Count();
	return cConnections;
}

void CHTTPClient::AddrConnectionInfo_t::Validate( CValidator &validator, const char * )
{
	ValidateOwned( m_pTreeWaitingConnections, m_pTreeInUseConnections, m_pListWaitingRequestsForAddress );
	for ( CHTTPRequestHandle *pHandle : *m_pListWaitingRequestsForAddress )
		ValidateOwned( pHandle );
}
