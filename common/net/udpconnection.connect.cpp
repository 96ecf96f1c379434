#include "common/messages/msgbase.h"
#include "common/net/udpconnection.h"
#include "common/net/udpstats.h"

#include <algorithm>

namespace
{

// Pings are sent in small bursts. If all were sent at once, they would delay each other and make the measured times
// wrong.
constexpr int k_cPingsPerBurst = 4;
constexpr int64 k_cMicroSecBetweenBursts = 5000;
constexpr int64 k_cMicroSecFindingBestServerMax = 5000000;

template < class T >
using CVConnPkt = CStructMsg< UDPPktHdr_t, T >;

// The packet contains at least m_nChallenge. If the load penalty is missing or incomplete, it is 0.
ConnectChallenge ReadChallenge( const UDPPktHdr_t *pHdr, uint32 cubPkt, HConnection hConnection )
{
	CVConnPkt< ConnectChallenge > pkt( reinterpret_cast< const uint8 * >( pHdr ), cubPkt, hConnection );
	if ( cubPkt >= sizeof( UDPPktHdr_t ) + sizeof( ConnectChallenge ) )
		return pkt.Body();

	ConnectChallenge challenge = {};
	memcpy( &challenge, pHdr->PubPayload(), sizeof( challenge.m_nChallenge ) );
	return challenge;
}

}  // namespace

bool CUDPConnection::BAsyncConnect( const netadr_t *pAdrs, int cAdrs, const netadr_t *pAdrLocal, uint32 uNetFlags )
{
	Assert( k_EConnectionStateUnconnected == m_EConnectionState );
	if ( !BIsClosed() || cAdrs < 1 )
		return false;

	SetAddresses( pAdrs[0], *pAdrLocal );
	Assert( INVALID_SOCKET == m_hSocket );
	if ( !BAttachSharedSocket( uNetFlags ) )
		return false;

	m_nOurConnectionID = m_hConnection << k_cConnectionIDShift;
	m_EConnectionState = k_EConnectionStateConnecting;
	if ( cAdrs == 1 )
		return BQueueMessage( k_EUDPPktTypeChallengeReq, NULL, 0 );

	StartFindingBestServer( pAdrs, cAdrs );
	return true;
}

void CUDPConnection::OnChallengeReceived( const netadr_t &adrFrom, const UDPPktHdr_t *pHdr, uint32 cubPkt )
{
	if ( adrFrom != m_adrRemote )
		return;
	uint32 nConnectAnswer = ReadChallenge( pHdr, cubPkt, m_hConnection ).m_nChallenge ^ k_nConnectChallengeMask;
	BQueueMessage( k_EUDPPktTypeConnect, &nConnectAnswer, sizeof( nConnectAnswer ) );
}

void CUDPConnection::OnConnectAccept( uint32 nRemoteConnectionID )
{
	Assert( k_EConnectionStateConnecting == m_EConnectionState );
	m_nRemoteConnectionID = nRemoteConnectionID;
	g_UDPConnectionStats.m_cAcceptsReceived++;
	OnConnectionSucceeded();
}

void CUDPConnection::StartFindingBestServer( const netadr_t *pAdrs, int cAdrs )
{
	for ( int i = 0; i < cAdrs; i++ )
		m_vecConnectPingResults.AddToTail( { .m_adr = pAdrs[i] } );

	m_bFindingBestServer = true;
	m_cycleFindingBestServerStart = ReadCycleCounter();
	m_timeFindingBestServerStart.SetToServerTime();
	ScheduledUpdateFindingBestServer();
}

void CUDPConnection::StopFindingBestServer()
{
	m_bFindingBestServer = false;
	m_vecConnectPingResults.Purge();
	m_ScheduledUpdateFindingBestServer.Cancel();
}

void CUDPConnection::ScheduledUpdateFindingBestServer()
{
	m_ScheduledUpdateFindingBestServer.Schedule( k_cMicroSecBetweenBursts );
	if ( BSendNextPings() )
		return;

	if ( const ConnectPingResults_t *pWinner = FindWinner() )
	{
		m_adrRemote = pWinner->m_adr;
		uint32 nConnectAnswer = pWinner->m_nConnectAnswer;
		StopFindingBestServer();
		BQueueMessage( k_EUDPPktTypeConnect, &nConnectAnswer, sizeof( nConnectAnswer ) );
	}
	else if ( m_timeFindingBestServerStart.GetMicroSecsPassed() > k_cMicroSecFindingBestServerMax )
	{
		StopFindingBestServer();
		OnFailedSend();
	}
}

// Returns false if every server has been pinged. A ping is not repeated: if it or its response is lost, that server is
// not the best.
bool CUDPConnection::BSendNextPings()
{
	const UDPPktHdr_t ping = {
		.m_nPktType = k_EUDPPktTypeChallengeReq,
		.m_nSrcConnectionID = m_nOurConnectionID,
		.m_nSeqThis = 1,
		.m_nSeqAcked = m_nTheirSeqAcked,
	};

	int cPingsSent = 0;
	for ( ConnectPingResults_t &candidate : m_vecConnectPingResults )
	{
		if ( candidate.m_bPingSent )
			continue;

		if ( !m_bBlackHole )
			CUDPSocket::BSendTo( m_hSocket, candidate.m_adr, &ping, sizeof( ping ) );
		candidate.m_bPingSent = true;
		candidate.m_cMilliSecPingSent = GetMilliSecsFindingBestServer();
		if ( ++cPingsSent == k_cPingsPerBurst )
			break;
	}
	return cPingsSent > 0;
}

// Accepts only responses to pings. The connection has no peer yet, so anybody could send other packets to it.
void CUDPConnection::OnPktWhileFindingBestServer( const netadr_t &adrFrom, const UDPPktHdr_t *pHdr, uint32 cubPkt )
{
	auto pCandidate = std::ranges::find( m_vecConnectPingResults, adrFrom, &ConnectPingResults_t::m_adr );
	bool bWasPinged = pCandidate != m_vecConnectPingResults.end() && pCandidate->m_bPingSent;
	if ( !bWasPinged || pHdr->m_nPktType != k_EUDPPktTypeChallenge || pHdr->m_nSeqThis != 1 )
	{
		g_UDPConnectionStats.bad_pkts_recv++;
		return;
	}

	ConnectChallenge challenge = ReadChallenge( pHdr, cubPkt, m_hConnection );
	int64 cMilliSecElapsed = std::max< int64 >( GetMilliSecsFindingBestServer() - pCandidate->m_cMilliSecPingSent, 0 );
	pCandidate->m_cMilliSecRoundTrip = cMilliSecElapsed + challenge.m_cMilliSecLoadPenalty;
	pCandidate->m_nConnectAnswer = challenge.m_nChallenge ^ k_nConnectChallengeMask;
	m_nTheirSeqReceived = 1;  // the Connect message acknowledges the challenge
}

// Returns the server with the shortest response time, or the first of them if there are several. Returns NULL if no
// server has responded, or if one that has not could still be faster.
const CUDPConnection::ConnectPingResults_t *CUDPConnection::FindWinner() const
{
	const ConnectPingResults_t *pBest = NULL;
	for ( const ConnectPingResults_t &candidate : m_vecConnectPingResults )
	{
		if ( candidate.BHasAnswered() && ( !pBest || candidate.m_cMilliSecRoundTrip < pBest->m_cMilliSecRoundTrip ) )
			pBest = &candidate;
	}
	if ( !pBest )
		return NULL;

	int64 cMilliSecNow = GetMilliSecsFindingBestServer();
	for ( const ConnectPingResults_t &candidate : m_vecConnectPingResults )
	{
		if ( !candidate.BHasAnswered() && cMilliSecNow - candidate.m_cMilliSecPingSent < pBest->m_cMilliSecRoundTrip )
			return NULL;
	}
	return pBest;
}

int64 CUDPConnection::GetMilliSecsFindingBestServer() const
{
	return ( ReadCycleCounter() - m_cycleFindingBestServerStart ) / ( 1000 * k_cCyclesPerMicroSecond );
}

bool CUDPConnection::BIsEstablished() const
{
	return m_EConnectionState == k_EConnectionStateConnected || m_EConnectionState == k_EConnectionStateDisconnecting;
}

bool CUDPConnection::BStartDisconnect()
{
	if ( m_EConnectionState != k_EConnectionStateConnected )
		return false;

	m_EConnectionState = k_EConnectionStateDisconnecting;
	BQueueMessage( k_EUDPPktTypeDisconnect, NULL, 0 );
	return true;
}

void CUDPConnection::OnDisconnectAcked()
{
	Assert( m_EConnectionState == k_EConnectionStateDisconnecting );
	g_UDPConnectionStats.m_cGracefulDisconnects++;
	EndConnection( k_EResultOK );
}

// If both sides disconnect at the same time, neither waits for an acknowledgement.
void CUDPConnection::OnDisconnectReceived()
{
	if ( m_EConnectionState == k_EConnectionStateConnected )
	{
		SendAck();
		g_UDPConnectionStats.m_cGracefulDisconnects++;
	}
	EndConnection( k_EResultRemoteDisconnect );
}

void CUDPConnection::OnFailedSend()
{
	WriteFailureInfo();
	FreePackets();
	if ( !BIsEstablished() )
	{
		OnConnectFailure( k_EResultConnectionFailed );
		return;
	}

	g_UDPConnectionStats.m_cEstablishedFailures++;
	EndConnection( k_EResultIOFailure );
}

void CUDPConnection::WriteFailureInfo()
{
	CUtlStringBuilder report(
		"CUDPConnection::OnFailedSend() failure info\n  pending unsent: %d, unacked sent: %d, our seq sent: %d\n",
		m_cPktsPendingUnsent, m_cPktsUnackedSent, m_nOurSeqSent );
	if ( m_bFindingBestServer )
		report.Append( "  currently trying to find the best server\n" );
	if ( m_cPktsPendingUnsent >= k_cPktsBacklogLimit )
		report.Append( "  too far behind sending packets\n" );
	if ( m_bBlackHole )
		report.Append( "  forced to disconnect via black hole command\n" );

	for ( const CPendingMsg *pMsg = m_pPendingMsgFirst; pMsg; pMsg = pMsg->m_pNext )
	{
		report.AppendFormat( "  message pending type %d, packets %d, seq [%d, %d], first unacked: %d, size %d\n", pMsg->m_eType,
			pMsg->m_cPkts, pMsg->GetSeqStart(), pMsg->GetSeqEnd(), pMsg->m_nSeqFirstUnacked, pMsg->m_cubData );
	}
	for ( const CReceivedPkt *pPkt = m_pReceivedPktFirst; pPkt; pPkt = pPkt->m_pNext )
		report.AppendFormat( "  message received seq: %d, size %d\n", pPkt->GetSeq(), pPkt->m_cubPkt );

	m_sFailureInfo = report.Get();
}

void CUDPConnection::FreePackets()
{
	while ( m_pPendingMsgFirst )
		FreeFirstPendingMsg();
	m_cPktsPendingUnsent = 0;
	m_cPktsUnackedSent = 0;

	while ( m_pReceivedPktFirst )
		delete std::exchange( m_pReceivedPktFirst, m_pReceivedPktFirst->m_pNext );
}

// CloseConnection may wait for the TLS session before it tells the owner. Nothing may be sent or received from now on,
// even so.
void CUDPConnection::EndConnection( EResult eReason )
{
	CloseConnection( eReason );
	m_EConnectionState = k_EConnectionStateUnconnected;
	m_nRemoteConnectionID = 0;
}

void CUDPConnection::CloseSocket()
{
	StopFindingBestServer();
	m_ScheduledNackCheck.Cancel();
	CNetConnection::CloseSocket();
}
