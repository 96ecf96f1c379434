#include "common/log/logger.h"
#include "common/net/udpconnection.h"
#include "common/net/udpstats.h"
#include "core1/convar.h"

#include <algorithm>

namespace
{

constexpr int64 k_nFlagsOfUDPSettings = 1 << 4;  // a flag that only the host process uses

ConVar s_cUDPSendRetries(
	"@cUDPSendRetries", "8", k_nFlagsOfUDPSettings, "How often a packet is sent before its connection fails" );
ConVar s_bEnableUDPHistory( "@EnableUDPHistory", "0", k_nFlagsOfUDPSettings, "Accepted, and without effect" );

}  // namespace

void *CUDPConnection::CPendingMsg::operator new( size_t cub )
{
	Assert( sm_pMemPoolPendingMsg );
	void *pPendingMsg = sm_pMemPoolPendingMsg->Alloc( cub );
	Assert( NULL != pPendingMsg );
	return pPendingMsg;
}

CUDPConnection::CPendingMsg::CPendingMsg(
	CUDPConnection *pConnection, EUDPPktType eType, const void *pubData, uint32 cubData, uint32 nSeqStart )
	: m_pConnection( pConnection ), m_eType( eType ), m_cubData( cubData ), m_nSeqStart( nSeqStart ),
	  m_cPkts( std::max( ( cubData + k_nMaxDatagramSize - 1 ) / k_nMaxDatagramSize, 1u ) ), m_nSeqFirstUnacked( nSeqStart )
{
	Assert( m_cPkts <= k_nMaxPktsPerMsg );
	if ( cubData > 0 )
	{
		m_pubData = std::make_unique_for_overwrite< uint8[] >( cubData );
		memcpy( m_pubData.get(), pubData, cubData );
	}
	std::ranges::fill( m_rgSlots, SendSlot_t{ .m_cSendsLeft = s_cUDPSendRetries.GetInt() } );
}

CUDPConnection::CPendingMsg::SendSlot_t &CUDPConnection::CPendingMsg::Slot( uint32 nSeq )
{
	Assert( nSeq >= m_nSeqFirstUnacked && nSeq < ( m_nSeqFirstUnacked + k_nMaxUnackedPkts ) );
	return m_rgSlots[nSeq - m_nSeqFirstUnacked];
}

void CUDPConnection::CPendingMsg::SendPkt( uint32 nSeq )
{
	Assert( nSeq >= GetSeqStart() && nSeq <= GetSeqEnd() );
	uint32 cubBefore = ( nSeq - m_nSeqStart ) * k_nMaxDatagramSize;
	UDPPktHdr_t hdr = {
		.m_cbPkt = uint16( std::min( m_cubData - cubBefore, k_nMaxDatagramSize ) ),
		.m_nPktType = m_eType,
		.m_nSeqThis = nSeq,
		.m_nPktsInMsg = m_cPkts,
		.m_nMsgStartSeq = m_nSeqStart,
		.m_cbMsgData = m_cubData,
	};
	m_pConnection->SendToPeer( hdr, m_pubData.get() + cubBefore );

	SendSlot_t &slot = Slot( nSeq );
	slot.m_cSendsLeft--;
	slot.m_timeLastSend.SetToServerTime();
}

void CUDPConnection::CPendingMsg::OnPartlyAcked( uint32 nSeqAcked )
{
	int cSeqsAcked = nSeqAcked - m_nSeqFirstUnacked + 1;
	Assert( cSeqsAcked > 0 );
	SendSlot_t *pFirstVacated = std::shift_left( std::begin( m_rgSlots ), std::end( m_rgSlots ), cSeqsAcked );
	std::fill( pFirstVacated, std::end( m_rgSlots ), SendSlot_t{ .m_cSendsLeft = s_cUDPSendRetries.GetInt() } );
	m_nSeqFirstUnacked = nSeqAcked + 1;
}

bool CUDPConnection::BInternalAsyncSend( const void *pubData, uint32 cubData, bool bAsDatagram )
{
	if ( !BIsEstablished() )
		return false;

	if ( bAsDatagram )
	{
		Assert( cubData <= k_nMaxDatagramSize );
		if ( cubData > k_nMaxDatagramSize )
			return false;
		InternalAsyncSendDatagram( pubData, cubData, false );
		return true;
	}

	if ( !BQueueMessage( k_EUDPPktTypeData, pubData, cubData ) )
		return false;
	g_UDPConnectionStats.msgs_sent++;
	return true;
}

bool CUDPConnection::BQueueMessage( EUDPPktType eType, const void *pubData, uint32 cubData )
{
	Assert( cubData <= k_cubMaxMsgNetworkSize );
	Assert( !m_bFindingBestServer );
	if ( cubData > k_cubMaxMsgNetworkSize )
		return false;

	if ( m_cPktsPendingUnsent >= k_cPktsBacklogLimit )
	{
		CLogger::LogWithNetAdr( k_ELogGroupNetwork, k_ESpewMessage, 2, 2, &m_adrRemote,
			"Connection is behind sending UDP packets (%d pending), closing\n", m_cPktsPendingUnsent );
		OnFailedSend();
		return false;
	}

	auto *pPendingMsg = new CPendingMsg( this, eType, pubData, cubData, m_nOurSeqCur );
	( m_pPendingMsgLast ? m_pPendingMsgLast->m_pNext : m_pPendingMsgFirst ) = pPendingMsg;
	m_pPendingMsgLast = pPendingMsg;

	Assert( pPendingMsg->GetSeqEnd() >= m_nOurSeqCur );
	m_nOurSeqCur += pPendingMsg->m_cPkts;
	m_cPktsPendingUnsent += pPendingMsg->m_cPkts;
	ProcessPendingSends();
	return true;
}

// The packet must be one that is being sent or waits for its acknowledgement. So its message is near the start of the
// list.
CUDPConnection::CPendingMsg *CUDPConnection::FindPendingMsg( uint32 nSeq ) const
{
	CPendingMsg *pPendingMsg = m_pPendingMsgFirst;
	while ( pPendingMsg && pPendingMsg->GetSeqEnd() < nSeq )
		pPendingMsg = pPendingMsg->m_pNext;

	Assert( NULL != pPendingMsg );
	Assert( pPendingMsg->GetPUDPConnection() == this );
	return pPendingMsg;
}

void CUDPConnection::FreeFirstPendingMsg()
{
	delete std::exchange( m_pPendingMsgFirst, m_pPendingMsgFirst->m_pNext );
	if ( !m_pPendingMsgFirst )
		m_pPendingMsgLast = NULL;
}

void CUDPConnection::ProcessPendingSends()
{
	uint32 cPktsToSend = std::min( m_cPktsPendingUnsent, k_nMaxUnackedPkts - m_cPktsUnackedSent );
	if ( cPktsToSend == 0 )
		return;

	for ( uint32 i = 0; i < cPktsToSend; i++ )
	{
		uint32 nSeq = ++m_nOurSeqSent;
		FindPendingMsg( nSeq )->SendPkt( nSeq );
	}
	m_cPktsPendingUnsent -= cPktsToSend;
	m_cPktsUnackedSent += cPktsToSend;
	m_timeAckDelayStart.SetToServerTime();
	sm_SchedulerResend.Schedule( m_hConnection, m_nOurSeqSent );
}

// A closed connection still has its queue, but must not fail again: its owner has already been told of the end.
void CUDPConnection::ProcessResends( uint32 nSeqSentWhenScheduled )
{
	if ( m_cPktsUnackedSent == 0 || BIsClosed() )
		return;

	bool bResent = false;
	for ( uint32 nSeq = m_nOurSeqAcked + 1; nSeq <= m_nOurSeqSent; nSeq++ )
	{
		CPendingMsg *pPendingMsg = FindPendingMsg( nSeq );
		const CPendingMsg::SendSlot_t &slot = pPendingMsg->Slot( nSeq );
		if ( slot.m_timeLastSend != CSTime( 0 ) && slot.m_timeLastSend.GetMicroSecsPassed() < k_cMicroSecResend )
			continue;

		if ( slot.m_cSendsLeft <= 0 )
		{
			g_UDPConnectionStats.msgs_sent_failed++;
			OnFailedSend();
			return;
		}
		pPendingMsg->SendPkt( nSeq );
		g_UDPConnectionStats.pkts_resent++;
		bResent = true;
	}

	if ( bResent || m_nOurSeqAcked < nSeqSentWhenScheduled )
		sm_SchedulerResend.Schedule( m_hConnection, m_nOurSeqSent );
}

void CUDPConnection::OnAckReceived( uint32 nSeqAcked, bool bNack )
{
	if ( BIsClosed() || nSeqAcked > m_nOurSeqSent )
		return;

	if ( nSeqAcked > m_nOurSeqAcked )
		AdvanceWindow( nSeqAcked );

	if ( bNack && m_pPendingMsgFirst )
	{
		for ( CPendingMsg::SendSlot_t &slot : m_pPendingMsgFirst->m_rgSlots )
			slot.m_timeLastSend = CSTime( 0 );
		ProcessResends( m_nOurSeqAcked );
	}
}

void CUDPConnection::AdvanceWindow( uint32 nSeqAcked )
{
	m_nOurSeqAcked = nSeqAcked;
	m_cPktsUnackedSent = m_nOurSeqSent - nSeqAcked;
	sm_StatMicroSecLatency.Update( m_pPendingMsgFirst->m_rgSlots[0].m_timeLastSend.GetMicroSecsPassed() );

	while ( m_pPendingMsgFirst && m_pPendingMsgFirst->GetSeqEnd() <= nSeqAcked )
	{
		if ( m_pPendingMsgFirst->m_eType == k_EUDPPktTypeDisconnect )
		{
			OnDisconnectAcked();
			return;
		}
		FreeFirstPendingMsg();
	}

	if ( m_pPendingMsgFirst && nSeqAcked >= m_pPendingMsgFirst->m_nSeqFirstUnacked )
		m_pPendingMsgFirst->OnPartlyAcked( nSeqAcked );
	ProcessPendingSends();
}

void CUDPConnection::InternalAsyncSendDatagram( const void *pubData, uint32 cubData, bool bNack )
{
	if ( BIsClosed() )
		return;

	if ( bNack )
	{
		Assert( m_nTheirSeqNacked < m_nTheirSeqReceived );
		m_nTheirSeqNacked = m_nTheirSeqReceived;
	}

	UDPPktHdr_t hdr = {
		.m_cbPkt = uint16( cubData ),
		.m_nPktType = k_EUDPPktTypeDatagram,
		.m_nFlags = bNack ? k_nUDPPktFlagNack : uint8( 0 ),
		.m_nPktsInMsg = cubData > 0,
		.m_cbMsgData = cubData,
	};
	SendToPeer( hdr, pubData );
	g_UDPConnectionStats.datagrams_sent++;
}

// Adds the ids, the priority and the acknowledgement, and sends the packet. If the socket refuses it, it counts as lost
// and is sent again later.
void CUDPConnection::SendToPeer( UDPPktHdr_t hdr, const void *pubPayload )
{
	hdr.m_nFlags |= GetPriorityFlags();
	hdr.m_nSrcConnectionID = m_nOurConnectionID;
	hdr.m_nDstConnectionID = m_nRemoteConnectionID;
	hdr.m_nSeqAcked = m_nTheirSeqReceived;

	uint8 rgubPkt[sizeof( hdr ) + k_nMaxDatagramSize];
	memcpy( rgubPkt, &hdr, sizeof( hdr ) );
	if ( hdr.m_cbPkt > 0 )
		memcpy( rgubPkt + sizeof( hdr ), pubPayload, hdr.m_cbPkt );
	if ( !m_bBlackHole )
		CUDPSocket::BSendTo( m_hSocket, m_adrRemote, rgubPkt, sizeof( hdr ) + hdr.m_cbPkt );

	if ( m_nTheirSeqReceived > m_nTheirSeqAcked )
	{
		m_nTheirSeqAcked = m_nTheirSeqReceived;
		m_timeAckDelayStart.SetToServerTime();
	}
}
