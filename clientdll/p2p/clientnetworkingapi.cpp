#include "clientdll/p2p/clientnetworkingapi.h"

#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/p2p/p2pnetworkingsession.h"
#include "clientdll/p2p/snetsocket.h"
#include "clientdll/user/base/baseuser.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"

CClientNetworkingAPI::CClientNetworkingAPI( CBaseUser &user ) : CUserPart( user ), m_user( user ) {}

CClientNetworkingAPI::~CClientNetworkingAPI()
{
	Shutdown();
}

void CClientNetworkingAPI::RunFrame()
{
	ZPROF_SCOPE( "ClientNetworkingAPI().RunFrame()", ClientDLL );
	for ( SNetSocket_t hSocket : m_vecSocketsToDestroy )
		DestroySocket( hSocket, false );
	m_vecSocketsToDestroy.RemoveAll();
	m_vecDestroyedSockets.RemoveAll();

	if ( m_bP2PInitialized )
		g_pJingleWrapper->Think();

	if ( m_pSocket )
		m_pSocket->DispatchMessages();
	for ( const auto &pListenSocket : m_listSNetListenSockets )
	{
		if ( CSocket *pSocket = pListenSocket->GetUDPSocket() )
			pSocket->DispatchMessages();
	}
}

void CClientNetworkingAPI::OnTavokPipeClosed( HTavokPipe hPipe )
{
	for ( int iSocket : m_listSNetSockets.Indices() )
	{
		const CSNetSocket &socket = *m_listSNetSockets[iSocket];
		if ( socket.GetOwner().m_hPipe == hPipe )
		{
			LogNetAPI( "OnTavokPipeClosed() destroying attached socket #%d\n", socket.GetHandle() );
			DestroySocket( socket.GetHandle(), true );
		}
	}
	for ( int iListenSocket : m_listSNetListenSockets.Indices() )
	{
		const SNetSocketOwner_t owner = m_listSNetListenSockets[iListenSocket]->GetOwner();
		if ( owner.m_hPipe == hPipe )
			DestroyListenSocket( owner.m_hListenSocket, true );
	}

	// The user is asked, not the engine: a game releases its user first, and at that moment its pipe is still open.
	for ( int iSession : m_mapP2PNetworkingSessions.Indices() )
	{
		const AppId_t nAppID = m_mapP2PNetworkingSessions.Key( iSession );
		if ( nAppID != 0 && !m_user.BHasServerPipeOfApp( nAppID ) )
		{
			m_mapP2PNetworkingSessions.Element( iSession )->CloseAllP2PConnections();
			m_mapP2PNetworkingSessions.RemoveAt( iSession );
		}
	}
	ShutdownP2PIfUnused();
}

void CClientNetworkingAPI::EndConnections()
{
	for ( int iSocket : m_listSNetSockets.Indices() )
	{
		const SNetSocket_t hSocket = m_listSNetSockets[iSocket]->GetHandle();
		LogNetAPI( "CClientNetworkingAPI::Shutdown() destroying attached socket #%d\n", hSocket );
		DestroySocket( hSocket, false );
	}

	for ( const auto &[nAppID, pSession] : m_mapP2PNetworkingSessions )
		pSession->CloseAllP2PConnections();
	m_mapP2PNetworkingSessions.Purge();
	ShutdownP2PIfUnused();
}

void CClientNetworkingAPI::Shutdown()
{
	EndConnections();
	for ( int iListenSocket : m_listSNetListenSockets.Indices() )
		DestroyListenSocket( m_listSNetListenSockets[iListenSocket]->GetOwner().m_hListenSocket, false );
	m_vecSocketsToDestroy.Purge();
	m_vecDestroyedSockets.Purge();
	m_pSocket.reset();
	ShutdownP2PIfUnused();
}

void CClientNetworkingAPI::InitP2P()
{
	if ( !std::exchange( m_bP2PInitialized, true ) )
		g_pJingleWrapper->Init( NULL );
}

void CClientNetworkingAPI::ShutdownP2PIfUnused()
{
	const bool bUnused = m_listSNetSockets.IsEmpty() && m_listSNetListenSockets.IsEmpty() && m_mapP2PNetworkingSessions.IsEmpty();
	if ( bUnused && std::exchange( m_bP2PInitialized, false ) )
		g_pJingleWrapper->Shutdown();
}

IP2PSocket *CClientNetworkingAPI::CreateTransport(
	EP2PSocketType eType, const char *pchLocalName, const char *pchRemoteName, bool bAllowRelay )
{
	netadr_t adrSTUN, adrRelay;
	m_user.GetCMInterface().GetSTUNServerAddress( &adrSTUN );
	if ( bAllowRelay )
		m_user.GetCMInterface().GetRelayServerAddress( &adrRelay );

	InitP2P();
	return g_pJingleWrapper->CreateSocket( eType, pchLocalName, pchRemoteName, &adrSTUN, &adrRelay, 0 );
}

// The statistics count the connections that are up: the direct ones, the relayed ones, and both together.
void CClientNetworkingAPI::UpdateP2PConnectionStats( EP2PConnectionState eNewState, EP2PConnectionState eOldState )
{
	auto Count = [this]( EP2PConnectionState eState, int32 nDelta ) {
		CCMInterface &session = m_user.GetCMInterface();
		if ( eState == k_EP2PConnectionStateNone )
			session.GetClientStats().AddClientStat( k_EClientStatP2PGameConnections, -nDelta );
		else if ( eState == k_EP2PConnectionStateDirect )
			session.GetClientStats().AddClientStat( k_EClientStatP2PConnectionsDirect, nDelta );
		else
			session.GetClientStats().AddClientStat( k_EClientStatP2PConnectionsRelay, nDelta );
	};
	Count( eOldState, -1 );
	Count( eNewState, +1 );
}

CP2PNetworkingSession &CClientNetworkingAPI::GetOrCreateP2PSession( AppId_t nAppID )
{
	InitP2P();
	std::unique_ptr< CP2PNetworkingSession > &pSession = m_mapP2PNetworkingSessions.FindOrInsert( nAppID );
	if ( !pSession )
		pSession = std::make_unique< CP2PNetworkingSession >( *this, nAppID );
	return *pSession;
}

CP2PNetworkingSession &CClientNetworkingAPI::GetCallersSession()
{
	return GetOrCreateP2PSession( g_pTavokEngine->GetAppIDForCurrentPipe() );
}

bool CClientNetworkingAPI::BHasP2PConnection( AppId_t nAppID, CTavokID tavokIDRemote ) const
{
	const auto *ppSession = m_mapP2PNetworkingSessions.FindElement( nAppID );
	return ppSession && ( *ppSession )->BHasP2PConnection( tavokIDRemote );
}

bool CClientNetworkingAPI::SendP2PPacket(
	CTavokID tavokIDRemote, const void *pvData, int32 cubData, EP2PSendType eSendType, int32 nChannel )
{
	return GetCallersSession().SendP2PPacket( tavokIDRemote, pvData, cubData, eSendType, nChannel );
}

bool CClientNetworkingAPI::IsP2PPacketAvailable( uint32 *pcubMsgSize, int32 nChannel )
{
	return GetCallersSession().IsP2PPacketAvailable( pcubMsgSize, nChannel );
}

bool CClientNetworkingAPI::ReadP2PPacket(
	void *pvDest, int32 cubDest, uint32 *pcubMsgSize, CTavokID *pTavokIDRemote, int32 nChannel )
{
	return GetCallersSession().ReadP2PPacket( pvDest, std::max( cubDest, 0 ), pcubMsgSize, pTavokIDRemote, nChannel );
}

bool CClientNetworkingAPI::AcceptP2PSessionWithUser( CTavokID tavokIDRemote )
{
	return GetCallersSession().AcceptP2PPacketsFromUser( tavokIDRemote );
}

bool CClientNetworkingAPI::CloseP2PSessionWithUser( CTavokID tavokIDRemote )
{
	return GetCallersSession().CloseP2PSessionWithUser( tavokIDRemote, false );
}

bool CClientNetworkingAPI::CloseP2PChannelWithUser( CTavokID tavokIDRemote, int32 nChannel )
{
	return GetCallersSession().CloseP2PChannelWithUser( tavokIDRemote, nChannel );
}

bool CClientNetworkingAPI::GetP2PSessionState( CTavokID tavokIDRemote, P2PSessionStatus_t *pStatus )
{
	return GetCallersSession().GetP2PConnectionState( tavokIDRemote, pStatus );
}

bool CClientNetworkingAPI::AllowP2PPacketRelay( bool bAllow )
{
	GetCallersSession().AllowP2PPacketRelay( bAllow );
	return true;
}

void CClientNetworkingAPI::DumpState()
{
	Msg( "Tavok client P2P networking state:\n" );
	if ( !m_bP2PInitialized )
		Msg( " no activity, library hasn't been initialized\n" );
	else if ( m_mapP2PNetworkingSessions.IsEmpty() )
		Msg( " no active sessions\n" );

	for ( const auto &[nAppID, pSession] : m_mapP2PNetworkingSessions )
	{
		Msg( "  app %d:\n", nAppID );
		pSession->DumpState();
	}
}

void CClientNetworkingAPI::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CClientNetworkingAPI", this, pchName );
	ValidateOwned( m_mapP2PNetworkingSessions );
	for ( const auto &[nAppID, pSession] : m_mapP2PNetworkingSessions )
		ValidateOwned( pSession );
	ValidateOwned( m_listSNetListenSockets );
	for ( const auto &pListenSocket : m_listSNetListenSockets )
		ValidateOwned( pListenSocket );
	ValidateOwned( m_listSNetSockets );
	for ( const auto &pSocket : m_listSNetSockets )
		ValidateOwned( pSocket );
	ValidateOwned( m_vecDestroyedSockets );
	for ( const auto &pSocket : m_vecDestroyedSockets )
		ValidateOwned( pSocket );
	ValidateOwned( m_pSocket, m_mapSNetSocketsByRemote, m_vecSocketsToDestroy );
	if ( m_bP2PInitialized )
		ValidateOwned( *g_pJingleWrapper );
}
