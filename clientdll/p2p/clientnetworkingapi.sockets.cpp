// Sockets by their handles: making, finding and destroying them, and the path of a UDP datagram to its socket.

#include "clientdll/p2p/clientnetworkingapi.h"

#include "clientdll/cm/cminterface.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/p2p/snetsocket.h"
#include "clientdll/user/base/baseuser.h"
#include "core1/utlbuffer.h"

#include <netinet/in.h>

namespace
{
constexpr uint32 k_unHalfMask = 0xFFFF;
constexpr int k_cMaxAcceptedFromOneIP = 1000;  // for each listen socket

int SNetSocketToIndex( uint32 hSocket )
{
	return hSocket >> 16;
}

uint32 SNetSocketToSerial( uint32 hSocket )
{
	return hSocket & k_unHalfMask;
}

uint32 IndexToSNetSocket( int iElement, uint32 unSerial )
{
	return uint32( iElement ) << 16 | SNetSocketToSerial( unSerial );
}

// Returns the object at the handle's index. If the handle is old, this can be a newer object.
template < class T >
T *AtIndexOf( const CUtlLinkedList< std::unique_ptr< T > > &list, uint32 hSocket )
{
	return list.IsValidIndex( SNetSocketToIndex( hSocket ) ) ? list[SNetSocketToIndex( hSocket )].get() : NULL;
}

// The end of a log line, with a separator before the app.
CUtlString DescribeCaller( const char *pchSeparator )
{
	CUtlString strCaller;
	if ( const HTavokPipe hPipe = g_pTavokEngine->GetCurrentServerPipe() )
		strCaller.Format( "%scalled by app %d", pchSeparator, g_pTavokEngine->GetAppIDForPipe( hPipe ) );
	return strCaller;
}
}  // namespace

// Appends an empty element and returns its handle, or 0 if the list is full.
template < class T >
uint32 CClientNetworkingAPI::AllocHandle( CUtlLinkedList< std::unique_ptr< T > > &list )
{
	if ( uint32( list.Count() ) > k_unHalfMask )
		return 0;

	// At index 0, this serial would give the handle that means failure.
	if ( SNetSocketToSerial( m_unNextSerial ) == 0 )
		m_unNextSerial++;
	return IndexToSNetSocket( list.AddToTail(), m_unNextSerial++ );
}

SNetSocketOwner_t CClientNetworkingAPI::GetCaller()
{
	return { g_pTavokEngine->GetCurrentServerPipe(), g_pTavokEngine->GetAppIDForCurrentPipe() };
}

CSNetSocket *CClientNetworkingAPI::AddSocket( const SNetSocketOwner_t &owner )
{
	const SNetSocket_t hSocket = AllocHandle( m_listSNetSockets );
	if ( !hSocket )
		return NULL;

	std::unique_ptr< CSNetSocket > &pSocket = m_listSNetSockets[SNetSocketToIndex( hSocket )];
	pSocket = std::make_unique< CSNetSocket >( *this, hSocket, owner );
	return pSocket.get();
}

CSNetSocket *CClientNetworkingAPI::FindSocket( SNetSocket_t hSocket ) const
{
	CSNetSocket *pSocket = AtIndexOf( m_listSNetSockets, hSocket );
	return pSocket && pSocket->GetHandle() == hSocket ? pSocket : NULL;
}

CSNetSocket *CClientNetworkingAPI::FindSocketOrWarn( SNetSocket_t hSocket, const char *pchOperation ) const
{
	CSNetSocket *pSocket = FindSocket( hSocket );
	if ( !pSocket )
		LogNetAPIWarning( "CClientNetworkingAPI::%s( #%d ) failed, invalid socket handle\n", pchOperation, hSocket );
	return pSocket;
}

CSNetListenSocket *CClientNetworkingAPI::FindListenSocket( SNetListenSocket_t hListenSocket ) const
{
	CSNetListenSocket *pListenSocket = AtIndexOf( m_listSNetListenSockets, hListenSocket );
	return pListenSocket && pListenSocket->GetOwner().m_hListenSocket == hListenSocket ? pListenSocket : NULL;
}

SNetListenSocket_t CClientNetworkingAPI::CreateListenSocket( int32 nVirtualPort, uint32 unIP, uint16 usPort, bool bAllowRelay )
{
	SNetSocketOwner_t owner = GetCaller();
	owner.m_hListenSocket = AllocHandle( m_listSNetListenSockets );
	if ( !owner.m_hListenSocket )
		return 0;

	const int iListenSocket = SNetSocketToIndex( owner.m_hListenSocket );
	m_listSNetListenSockets[iListenSocket] = std::make_unique< CSNetListenSocket >( owner, nVirtualPort, bAllowRelay );
	if ( usPort == 0 )
	{
		LogNetAPI( "CreateListenSocket() %s listening on p2p virtual port %d\n", m_user.GetTavokID().FormatText(), nVirtualPort );
		return owner.m_hListenSocket;
	}

	const uint32 unKnownIP = unIP ? unIP : m_user.GetCMInterface().GetLocalIP();
	CSNetListenSocket &listenSocket = *m_listSNetListenSockets[iListenSocket];
	if ( !listenSocket.BBind( *this, unKnownIP ? unKnownIP : INADDR_LOOPBACK, usPort ) )
	{
		m_listSNetListenSockets.Free( iListenSocket );
		return 0;
	}

	LogNetAPI( "CreateListenSocket() %s listening on %s\n", m_user.GetTavokID().FormatText(),
		AddressToText( listenSocket.GetLocalAddress() ).Get() );
	return owner.m_hListenSocket;
}

bool CClientNetworkingAPI::DestroyListenSocket( SNetListenSocket_t hListenSocket, bool bNotifyRemoteEnd )
{
	LogNetAPI( "DestroyListenSocket( %d, %d )%s\n", hListenSocket, bNotifyRemoteEnd, DescribeCaller( " " ).Get() );
	if ( !FindListenSocket( hListenSocket ) )
	{
		LogNetAPIWarning( "CClientNetworkingAPI::DestroyListenSocket( %d ) failed, invalid socket handle\n", hListenSocket );
		return false;
	}

	for ( int iSocket : m_listSNetSockets.Indices() )
	{
		if ( m_listSNetSockets[iSocket]->GetOwner().m_hListenSocket == hListenSocket )
			DestroySocket( m_listSNetSockets[iSocket]->GetHandle(), false );
	}
	m_listSNetListenSockets.Free( SNetSocketToIndex( hListenSocket ) );
	FlushNetAPILog();
	return true;
}

SNetSocket_t CClientNetworkingAPI::CreateConnectionSocket( uint32 unIP, uint16 usPort, int32 )
{
	const netadr_t adrRemote( unIP, usPort );
	LogNetAPI( "CreateConnectionSocket() %s starting connection to %s\n", m_user.GetTavokID().FormatText(),
		AddressToText( adrRemote ).Get() );

	if ( !m_pSocket )
		m_pSocket = OpenSNetUDPSocket( "SNetAPI", -1, *this, NULL );
	CSNetSocket *pSocket = m_pSocket ? AddSocket( GetCaller() ) : NULL;
	if ( !pSocket )
		return 0;

	pSocket->ConnectDirect( *m_pSocket, adrRemote );
	return pSocket->GetHandle();
}

bool CClientNetworkingAPI::DestroySocket( SNetSocket_t hSocket, bool bNotifyRemoteEnd )
{
	// A peer may have closed the socket already, so a handle that was once good is no mistake.
	const bool bWasGivenOut =
		SNetSocketToSerial( hSocket ) <= m_unNextSerial && SNetSocketToIndex( hSocket ) < m_listSNetSockets.NumAllocated();
	CSNetSocket *pSocket = bWasGivenOut ? FindSocket( hSocket ) : FindSocketOrWarn( hSocket, "DestroySocket" );
	if ( !pSocket )
		return false;

	LogNetAPI( "DestroySocket( #%d, %d ) vport: %d%s\n", hSocket, bNotifyRemoteEnd, pSocket->GetVirtualPort(),
		DescribeCaller( ", " ).Get() );
	const bool bNotify = bNotifyRemoteEnd && pSocket->GetState() < k_ESNetSocketStateDisconnecting;
	const bool bDirect = pSocket->BIsDirect();
	if ( bDirect )
		pSocket->SendDisconnect( bNotify );
	if ( bDirect && bNotify )
		return true;

	if ( CSNetListenSocket *pListenSocket = FindListenSocket( pSocket->GetOwner().m_hListenSocket ); pListenSocket && bDirect )
		pListenSocket->ChangeAcceptedFrom( pSocket->GetRemoteAddress().ip, -1 );
	m_vecDestroyedSockets.AddToTail( std::move( m_listSNetSockets[SNetSocketToIndex( hSocket )] ) );
	m_listSNetSockets.Free( SNetSocketToIndex( hSocket ) );
	pSocket->Close( bNotify );
	if ( !bDirect )
		ShutdownP2PIfUnused();
	FlushNetAPILog();
	return true;
}

void CClientNetworkingAPI::OnDatagram(
	CSNetListenSocket *pListenSocket, const netadr_t &adrFrom, std::span< const uint8 > datagram )
{
	if ( datagram.empty() )
		return;

	CUtlBuffer buf( datagram.data(), int( datagram.size() ), CUtlBuffer::READ_ONLY );
	SNetMsgHeader_t header;
	if ( !header.BRead( buf ) )
		return;

	if ( header.m_eType == k_ESNetMsgTypeConnectRequest )
	{
		if ( pListenSocket )
			pListenSocket->SendChallenge( adrFrom, header );
	}
	else if ( header.m_eType == k_ESNetMsgTypeConnect )
	{
		if ( pListenSocket )
			OnConnect( *pListenSocket, adrFrom, header, buf );
	}
	else if ( CSNetSocket *pSocket = FindSocket( header.m_unDestID ) )
	{
		pSocket->OnUDPDatagram( adrFrom, header, buf );
	}
	else
	{
		LogNetAPI( "OnPacketArrived() received message from unknown m_unDestID %d\n", header.m_unDestID );
	}
}

// Nothing proves the id that the client claims. A connect that is sent again makes a second socket, which is lost after 10 s.
void CClientNetworkingAPI::OnConnect(
	CSNetListenSocket &listenSocket, const netadr_t &adrFrom, const SNetMsgHeader_t &header, CUtlBuffer &body )
{
	const CTavokID tavokIDRemote( body.GetUint64() );
	const uint32 unChallenge = body.GetUnsignedInt();
	if ( !body.IsValid() || unChallenge != listenSocket.GetChallenge( adrFrom ) )
		return;

	if ( listenSocket.CountAcceptedFrom( adrFrom.ip ) >= k_cMaxAcceptedFromOneIP )
		return;

	if ( CSNetSocket *pSocket = AddSocket( listenSocket.GetOwner() ) )
	{
		listenSocket.ChangeAcceptedFrom( adrFrom.ip, 1 );
		pSocket->AcceptDirect( *listenSocket.GetUDPSocket(), adrFrom, tavokIDRemote, header );
	}
}

bool CClientNetworkingAPI::SendDataOnSocket( SNetSocket_t hSocket, const void *pvData, int32 cubData, bool bReliable )
{
	CSNetSocket *pSocket = FindSocketOrWarn( hSocket, "SendDataOnSocket" );
	return pSocket && pSocket->BSendData( pvData, cubData, bReliable );
}

bool CClientNetworkingAPI::IsDataAvailableOnSocket( SNetSocket_t hSocket, uint32 *pcubMsgSize )
{
	*pcubMsgSize = 0;
	CSNetSocket *pSocket = FindSocketOrWarn( hSocket, "IsDataAvailableOnSocket" );
	return pSocket && pSocket->BIsDataAvailable( pcubMsgSize );
}

bool CClientNetworkingAPI::RetrieveDataFromSocket( SNetSocket_t hSocket, void *pvDest, int32 cubDest, uint32 *pcubMsgSize )
{
	*pcubMsgSize = 0;
	CSNetSocket *pSocket = FindSocketOrWarn( hSocket, "RetrieveDataFromSocket" );
	return pSocket && pSocket->BRetrieveData( pvDest, std::max( cubDest, 0 ), pcubMsgSize );
}

// Returns the first socket of a listen socket for which the function is true, or 0. The function may destroy its socket.
template < class TPredicate >
SNetSocket_t CClientNetworkingAPI::FindAcceptedSocket(
	SNetListenSocket_t hListenSocket, const char *pchOperation, TPredicate BMatches )
{
	if ( !FindListenSocket( hListenSocket ) )
	{
		LogNetAPIWarning( "CClientNetworkingAPI::%s( %d ) failed, invalid listen socket handle\n", pchOperation, hListenSocket );
		return 0;
	}

	for ( int iSocket : m_listSNetSockets.Indices() )
	{
		const CSNetSocket &socket = *m_listSNetSockets[iSocket];
		if ( socket.GetOwner().m_hListenSocket == hListenSocket && BMatches( socket.GetHandle() ) )
			return socket.GetHandle();
	}
	return 0;
}

bool CClientNetworkingAPI::IsDataAvailable( SNetListenSocket_t hListenSocket, uint32 *pcubMsgSize, SNetSocket_t *phSocket )
{
	*pcubMsgSize = 0;
	*phSocket = FindAcceptedSocket( hListenSocket, "IsDataAvailable",
		[&]( SNetSocket_t hSocket ) { return IsDataAvailableOnSocket( hSocket, pcubMsgSize ); } );
	return *phSocket != 0;
}

bool CClientNetworkingAPI::RetrieveData(
	SNetListenSocket_t hListenSocket, void *pvDest, int32 cubDest, uint32 *pcubMsgSize, SNetSocket_t *phSocket )
{
	*pcubMsgSize = 0;
	*phSocket = FindAcceptedSocket( hListenSocket, "RetrieveData",
		[&]( SNetSocket_t hSocket ) { return RetrieveDataFromSocket( hSocket, pvDest, cubDest, pcubMsgSize ); } );
	return *phSocket != 0;
}

bool CClientNetworkingAPI::GetSocketInfo(
	SNetSocket_t hSocket, CTavokID *pTavokIDRemote, ESNetSocketState *peState, uint32 *punIP, uint16 *pusPort )
{
	const CSNetSocket *pSocket = FindSocketOrWarn( hSocket, "GetSocketInfo" );
	if ( !pSocket )
		return false;

	const netadr_t adrRemote = pSocket->GetRemoteAddress();
	*pTavokIDRemote = pSocket->GetRemoteUser();
	*peState = pSocket->GetState();
	*punIP = adrRemote.ip;
	*pusPort = adrRemote.port;
	return true;
}

bool CClientNetworkingAPI::GetListenSocketInfo( SNetListenSocket_t hListenSocket, uint32 *punIP, uint16 *pusPort )
{
	const CSNetListenSocket *pListenSocket = FindListenSocket( hListenSocket );
	if ( !pListenSocket )
	{
		LogNetAPIWarning( "CClientNetworkingAPI::GetListenSocketInfo( %d ) failed, invalid socket handle\n", hListenSocket );
		return false;
	}

	*punIP = pListenSocket->GetLocalAddress().ip;
	*pusPort = pListenSocket->GetLocalAddress().port;
	return true;
}

ESNetSocketConnectionType CClientNetworkingAPI::GetSocketConnectionType( SNetSocket_t hSocket )
{
	const CSNetSocket *pSocket = FindSocketOrWarn( hSocket, "GetSocketConnectionType" );
	return pSocket ? pSocket->GetConnectionType() : k_ESNetSocketConnectionTypeNone;
}

int32 CClientNetworkingAPI::GetMaxPacketSize( SNetSocket_t )
{
	return k_cubMaxSNetData;
}
