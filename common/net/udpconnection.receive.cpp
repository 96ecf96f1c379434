#include "common/net/udpconnection.h"
#include "common/net/udpstats.h"
#include "core0/memalloc.h"

namespace
{

// Half of the window, so the peer can send more packets while the other half is still on its way.
constexpr uint32 k_cPktsAckedAtOnce = 4;

// A packet that arrives early is kept if it is at most this far ahead of the last one in order.
constexpr uint32 k_cPktsLookAhead = 9;

// A packet counts as lost if it is still missing this long after a later one has arrived.
constexpr int64 k_cMicroSecNackDelay = 250000;

// True if the packet contains its whole payload.
bool BIsWhole( const UDPPktHdr_t &hdr, uint32 cubPkt )
{
	if ( cubPkt < sizeof( hdr ) + hdr.m_cbPkt || cubPkt > CUDPSocket::k_cubRecvBuffer )
		return false;
	return hdr.m_nPktType != k_EUDPPktTypeChallenge || cubPkt >= sizeof( hdr ) + sizeof( ConnectChallenge::m_nChallenge );
}

}  // namespace

void *CUDPConnection::CReceivedPkt::operator new( size_t cub )
{
	Assert( sm_pMemPoolReceivedPkt );
	void *pReceivedPkt = sm_pMemPoolReceivedPkt->Alloc( cub );
	Assert( NULL != pReceivedPkt );
	return pReceivedPkt;
}

CUDPConnection::CReceivedPkt::CReceivedPkt( const netadr_t &adrFrom, const UDPPktHdr_t *pHdr, uint32 cubPkt )
	: m_adrFrom( adrFrom ), m_cubPkt( cubPkt )
{
	// A packet that fills the buffer has probably been truncated.
	AssertAs( cubPkt < sizeof( m_rgPacketData ), "cubPkt < Q_ARRAYSIZE( m_rgPacketData )" );
	memcpy( m_rgPacketData, pHdr, cubPkt );
}

void CUDPConnection::UDPRecvPkt( int, const netadr_t &adrFrom, const void *pPkt, int cubReceived )
{
	if ( m_bBlackHole )
		return;

	// Only the IP address must match, because a server may change its port.
	if ( adrFrom.ip != m_adrRemote.ip && !m_bFindingBestServer )
	{
		g_UDPConnectionStats.bad_pkts_recv++;
		return;
	}

	const auto *pHdr = static_cast< const UDPPktHdr_t * >( pPkt );
	uint32 cubPkt = cubReceived;
	Assert( cubPkt >= sizeof ( UDPPktHdr_t ) );
	Assert( pHdr->m_nDstConnectionID == m_nOurConnectionID );

	// An incomplete packet does not count as received, so the peer sends it again.
	if ( !BIsWhole( *pHdr, cubPkt ) )
		g_UDPConnectionStats.bad_pkts_recv++;
	else if ( m_bFindingBestServer )
		OnPktWhileFindingBestServer( adrFrom, pHdr, cubPkt );
	else
		RecvPktOfPeer( adrFrom, pHdr, cubPkt );

	ReleaseHeldPkts();
}

void CUDPConnection::RecvPktOfPeer( const netadr_t &adrFrom, const UDPPktHdr_t *pHdr, uint32 cubPkt )
{
	if ( m_nRemoteConnectionID != 0 && m_nRemoteConnectionID != pHdr->m_nSrcConnectionID )
	{
		g_UDPConnectionStats.bad_pkts_recv++;
		return;
	}
	if ( pHdr->m_nPktType == k_EUDPPktTypeDatagram )
	{
		RecvDatagram( pHdr, cubPkt );
		return;
	}
	if ( m_EConnectionMode == k_EConnectionModeServer )
		AdoptPriorityOfPeer( pHdr->m_nFlags );

	int64 cPktsAhead = int64( pHdr->m_nSeqThis ) - m_nTheirSeqReceived;
	if ( cPktsAhead <= 0 )
	{
		SendAck();  // the last acknowledgement may have been lost
		g_UDPConnectionStats.dup_pkts_recv++;
	}
	else if ( cPktsAhead == 1 )
		RecvPktInOrder( adrFrom, pHdr, cubPkt );
	else if ( cPktsAhead <= k_cPktsLookAhead )
		HoldPkt( adrFrom, pHdr, cubPkt );
	else
	{
		SendNackIfCurSeqUnNacked();
		g_UDPConnectionStats.missed_pkts_recv++;
	}
}

bool CUDPConnection::BStateTakes( EUDPPktType eType ) const
{
	switch ( eType )
	{
	case k_EUDPPktTypeChallengeReq:
	case k_EUDPPktTypeConnect:
		Assert( false );  // only a server that accepts connections gets these
		return false;
	case k_EUDPPktTypeChallenge:
	case k_EUDPPktTypeAccept:
		return m_EConnectionState == k_EConnectionStateConnecting;
	case k_EUDPPktTypeDisconnect:
	case k_EUDPPktTypeData:
		return BIsEstablished();
	default:
		return false;
	}
}

void CUDPConnection::RecvPktInOrder( const netadr_t &adrFrom, const UDPPktHdr_t *pHdr, uint32 cubPkt )
{
	m_nTheirSeqReceived = pHdr->m_nSeqThis;
	if ( !BStateTakes( pHdr->m_nPktType ) )
	{
		g_UDPConnectionStats.bad_pkts_recv++;
		return;
	}

	m_adrRemote.port = adrFrom.port;
	OnAckReceived( pHdr->m_nSeqAcked, false );
	if ( BIsClosed() )
		return;

	switch ( pHdr->m_nPktType )
	{
	case k_EUDPPktTypeChallenge:
		OnChallengeReceived( adrFrom, pHdr, cubPkt );
		break;
	case k_EUDPPktTypeAccept:
		OnConnectAccept( pHdr->m_nSrcConnectionID );
		break;
	case k_EUDPPktTypeDisconnect:
		OnDisconnectReceived();
		return;
	default:
		RecvFragment( pHdr );
	}
	AckNowOrSoon();
}

void CUDPConnection::HoldPkt( const netadr_t &adrFrom, const UDPPktHdr_t *pHdr, uint32 cubPkt )
{
	auto *pReceivedPkt = new CReceivedPkt( adrFrom, pHdr, cubPkt );
	if ( !BAddReceivedPktToList( pReceivedPkt ) )
	{
		g_UDPConnectionStats.dup_pkts_recv++;
		delete pReceivedPkt;
	}

	if ( !m_ScheduledNackCheck.BIsScheduled() )
		m_ScheduledNackCheck.Schedule( k_cMicroSecNackDelay );
}

// Returns false if there is already a packet with that number.
bool CUDPConnection::BAddReceivedPktToList( CReceivedPkt *pReceivedPkt )
{
	CReceivedPkt **ppLink = &m_pReceivedPktFirst;
	while ( *ppLink && ( *ppLink )->GetSeq() < pReceivedPkt->GetSeq() )
		ppLink = &( *ppLink )->m_pNext;
	if ( *ppLink && ( *ppLink )->GetSeq() == pReceivedPkt->GetSeq() )
		return false;

	pReceivedPkt->m_pNext = std::exchange( *ppLink, pReceivedPkt );
	return true;
}

// Removes a packet from the list before processing it, because the owner may end the connection, which clears the list.
void CUDPConnection::ReleaseHeldPkts()
{
	while ( m_pReceivedPktFirst && m_pReceivedPktFirst->GetSeq() == m_nTheirSeqReceived + 1 && !BIsClosed() && !m_bBlackHole )
	{
		std::unique_ptr< CReceivedPkt > pNextPkt( std::exchange( m_pReceivedPktFirst, m_pReceivedPktFirst->m_pNext ) );
		Assert( !m_pReceivedPktFirst || pNextPkt->GetSeq() != m_pReceivedPktFirst->GetSeq() );
		RecvPktOfPeer( pNextPkt->m_adrFrom, pNextPkt->GetHeader(), pNextPkt->m_cubPkt );
		Assert( !m_pReceivedPktFirst || m_pReceivedPktFirst->GetSeq() > m_nTheirSeqReceived );
	}
}

void CUDPConnection::RecvDatagram( const UDPPktHdr_t *pHdr, uint32 cubPkt )
{
	if ( !BIsEstablished() )
		return;

	uint32 cubData = pHdr->m_cbMsgData;
	if ( cubData > k_nMaxDatagramSize || cubPkt != sizeof( UDPPktHdr_t ) + cubData || pHdr->m_nPktsInMsg > 1 ||
		pHdr->m_nSeqThis != 0 )
	{
		g_UDPConnectionStats.bad_pkts_recv++;
		return;
	}

	g_UDPConnectionStats.datagrams_recv++;
	if ( cubData > 0 && m_EConnectionState == k_EConnectionStateConnected )
		DeliverBytes( pHdr->PubPayload(), cubData, NULL );
	OnAckReceived( pHdr->m_nSeqAcked, pHdr->m_nFlags & k_nUDPPktFlagNack );
}

void CUDPConnection::RecvFragment( const UDPPktHdr_t *pHdr )
{
	if ( m_EConnectionState != k_EConnectionStateConnected )
		return;

	if ( pHdr->m_cbMsgData == 0 )
		g_UDPConnectionStats.bad_pkts_recv++;
	else if ( !m_pubRecvMsg )
	{
		bool bSound = pHdr->m_nPktsInMsg == 1 ? BRecvWholeMsg( pHdr ) : BRecvFirstFragment( pHdr );
		if ( !bSound )
			g_UDPConnectionStats.bad_pkts_recv++;
	}
	else if ( !BRecvNextFragment( pHdr ) )
	{
		// It is not known where the next message begins.
		g_UDPConnectionStats.bad_pkts_recv++;
		BStartDisconnect();
	}
}

bool CUDPConnection::BRecvWholeMsg( const UDPPktHdr_t *pHdr )
{
	if ( pHdr->m_cbMsgData != pHdr->m_cbPkt || pHdr->m_nMsgStartSeq != pHdr->m_nSeqThis )
		return false;

	g_UDPConnectionStats.msgs_recv++;
	DeliverBytes( pHdr->PubPayload(), pHdr->m_cbPkt, NULL );
	return true;
}

bool CUDPConnection::BRecvFirstFragment( const UDPPktHdr_t *pHdr )
{
	Assert( pHdr->m_nMsgStartSeq == pHdr->m_nSeqThis );
	AssertMsg( pHdr->m_cbMsgData <= k_cubMaxMsgNetworkSize, "Packet has illegal total message size of %d", pHdr->m_cbMsgData );
	Assert( pHdr->m_nPktsInMsg <= k_nMaxPktsPerMsg );

	// After a damaged first packet, the other packets of the message must not be taken for a new message.
	if ( pHdr->m_nMsgStartSeq != pHdr->m_nSeqThis || pHdr->m_cbPkt > pHdr->m_cbMsgData )
		return false;

	m_cubRecvMsgAlloc = pHdr->m_cbMsgData;
	m_pubRecvMsg = static_cast< uint8 * >( g_pMemAllocTavok->Alloc( m_cubRecvMsgAlloc ) );
	m_cubRecvMsg = pHdr->m_cbPkt;
	memcpy( m_pubRecvMsg, pHdr->PubPayload(), m_cubRecvMsg );
	return true;
}

bool CUDPConnection::BRecvNextFragment( const UDPPktHdr_t *pHdr )
{
	if ( pHdr->m_nPktsInMsg <= 1 )
		return false;

	Assert( pHdr->m_nSeqThis <= pHdr->m_nMsgStartSeq + pHdr->m_nPktsInMsg - 1 );
	Assert( ( m_cubRecvMsg + pHdr->m_cbPkt ) <= k_cubMaxMsgNetworkSize );
	if ( m_cubRecvMsg + pHdr->m_cbPkt > m_cubRecvMsgAlloc )
	{
		AssertMsg( false, "Next packet in multi-packet UDP message is too large and would exceed initially allocated buffer" );
		return false;
	}

	memcpy( m_pubRecvMsg + m_cubRecvMsg, pHdr->PubPayload(), pHdr->m_cbPkt );
	m_cubRecvMsg += pHdr->m_cbPkt;
	if ( pHdr->m_nSeqThis == pHdr->m_nMsgStartSeq + pHdr->m_nPktsInMsg - 1 )
	{
		g_UDPConnectionStats.msgs_recv++;
		uint8 *pubMsg = std::exchange( m_pubRecvMsg, nullptr );
		DeliverBytes( pubMsg, std::exchange( m_cubRecvMsg, 0 ), pubMsg );
	}
	return true;
}

// Waits before sending an acknowledgement, because the owner's next message may carry it.
void CUDPConnection::AckNowOrSoon()
{
	if ( m_nTheirSeqReceived - m_nTheirSeqAcked >= k_cPktsAckedAtOnce )
	{
		SendAck();
		return;
	}
	m_timeAckDelayStart.SetToServerTime();
	sm_SchedulerACK.Schedule( m_hConnection, 0 );
}

void CUDPConnection::ProcessACKSToSend()
{
	if ( m_nTheirSeqReceived == m_nTheirSeqAcked || BIsClosed() )
		return;

	if ( m_cPktsPendingUnsent > 0 || m_timeAckDelayStart.GetMicroSecsPassed() <= k_cMicroSecAckDelay )
		sm_SchedulerACK.Schedule( m_hConnection, 0 );
	else
		SendAck();
}

void CUDPConnection::ScheduledNackCheck()
{
	if ( !m_pReceivedPktFirst || BIsClosed() )
		return;

	if ( m_pReceivedPktFirst->m_timeReceived.GetMicroSecsPassed() >= k_cMicroSecNackDelay )
	{
		SendNackIfCurSeqUnNacked();
		g_UDPConnectionStats.missed_pkts_recv++;
	}
	m_ScheduledNackCheck.Schedule( k_cMicroSecNackDelay );
}

// Sends only one request for each gap, because each uses up one of the peer's retries.
void CUDPConnection::SendNackIfCurSeqUnNacked()
{
	if ( m_nTheirSeqNacked < m_nTheirSeqReceived )
		InternalAsyncSendDatagram( NULL, 0, true );
}
