#include "common/net/udpconnection.h"

#include "common/net/net.h"
#include "common/net/net_misc.h"
#include "common/net/udpstats.h"
#include "core0/memalloc.h"
#include "core1/validate.h"

bool CUDPConnection::sm_bInitialized = false;
CUtlHashMap< HConnection, CUDPConnection * > CUDPConnection::sm_THashPUDPConnection;
CMemoryPool *CUDPConnection::sm_pMemPoolPendingMsg = NULL;
CMemoryPool *CUDPConnection::sm_pMemPoolReceivedPkt = NULL;
CScheduler CUDPConnection::sm_SchedulerACK( k_cMicroSecAckDelay );
CScheduler CUDPConnection::sm_SchedulerResend( k_cMicroSecResend );
CStatT< CThreadMutex > CUDPConnection::sm_StatMicroSecLatency;
int CUDPConnection::sm_hSocketSharedClient = INVALID_SOCKET;
int CUDPConnection::sm_hSocketSharedClientIOCP = INVALID_SOCKET;
HConnection CUDPConnection::sm_hSocketOwnerSharedClient = 0;
HConnection CUDPConnection::sm_hSocketOwnerSharedClientIOCP = 0;
bool CUDPConnection::sm_bWatchingSharedSocket = false;

namespace
{

// Datagrams of two other protocols begin like this. They can reach this socket although no peer has made a mistake.
constexpr uint32 k_nConnectionlessMagic = 0xFFFFFFFF;
constexpr uint32 k_nForeignMagic = 0x574B515A;  // "ZQKW"

constexpr int k_cResendsPerBudgetCheck = 999;

struct Sizing_t
{
	int m_cBlocksPerBlob;
	int m_cLatencySamples;
};
constexpr Sizing_t k_SizingClient = { 1, 100 };
constexpr Sizing_t k_SizingLarge = { 1000, 100000 };

CUDPConnectionRouter s_Router;

bool BIsWithinLimits( const UDPPktHdr_t &hdr )
{
	return hdr.m_nPktType <= k_EUDPPktTypeDatagram && ( hdr.m_nFlags & ~k_nUDPPktFlagsKnown ) == 0 &&
		hdr.m_cbMsgData <= k_cubMaxMsgNetworkSize && hdr.m_nPktsInMsg <= k_nMaxPktsPerMsg;
}

// Returns NULL if the datagram is not a valid packet, and counts it.
const UDPPktHdr_t *CheckHeader( const void *pPkt, int cubPkt )
{
	uint32 nMagic = 0;
	if ( cubPkt >= int( sizeof( nMagic ) ) )
		memcpy( &nMagic, pPkt, sizeof( nMagic ) );

	const auto *pHdr = static_cast< const UDPPktHdr_t * >( pPkt );
	bool bHasHeader = cubPkt >= int( sizeof( UDPPktHdr_t ) );
	if ( bHasHeader && nMagic == k_nUDPPktMagic && BIsWithinLimits( *pHdr ) )
		return pHdr;

	if ( nMagic == k_nConnectionlessMagic )
		g_UDPConnectionStats.m_cConnectionlessPkts++;
	else if ( bHasHeader && nMagic == k_nForeignMagic )
		g_UDPConnectionStats.m_cForeignPkts++;
	else
		g_UDPConnectionStats.bad_pkts_recv++;
	return NULL;
}

// True for packets that are normal after a connection has been destroyed.
bool BIsFarewell( const UDPPktHdr_t &hdr )
{
	return hdr.m_nPktType == k_EUDPPktTypeDisconnect || ( hdr.m_nPktType == k_EUDPPktTypeDatagram && hdr.m_cbMsgData == 0 );
}

void CloseSharedSocket( int &hSocket, HConnection &hSocketOwner )
{
	if ( hSocket == INVALID_SOCKET )
		return;
	CNet::BRemoveSocketOwnerCallback( std::exchange( hSocketOwner, 0 ) );
	CloseSocketIfValid( std::exchange( hSocket, INVALID_SOCKET ) );
}

void CountAcceptedConnection( int nPriority, int nChange )
{
	if ( nPriority >= eNetQOSLevelLow && nPriority <= eNetQOSLevelHigh )
		g_UDPConnectionStats.m_rgcAcceptedByPriority[nPriority - eNetQOSLevelLow] += nChange;
}

}  // namespace

void CUDPConnectionRouter::UDPRecvPkt( int hSocket, const netadr_t &adrFrom, const void *pPkt, int cubPkt )
{
	const UDPPktHdr_t *pHdr = CheckHeader( pPkt, cubPkt );
	if ( !pHdr )
		return;

	if ( CUDPConnection *pConnection =
			 CUDPConnection::InternalGetUDPConnection( pHdr->m_nDstConnectionID >> k_cConnectionIDShift ) )
		pConnection->UDPRecvPkt( hSocket, adrFrom, pPkt, cubPkt );
	else if ( !BIsFarewell( *pHdr ) )
		g_UDPConnectionStats.unknown_conn_pkts_recv++;
}

void CUDPConnectionRouter::OnFatalUDPError( int, int nError )
{
	AssertMsg( false, "CUDPConnectionRouter: received fatal UDP error %d (%s)", nError, GetSocketErrorName( nError ) );
}

void CUDPConnection::GlobalInit( ENetSizingMode eScale, CFrameFunctionMgr *pFrameFunctionMgr )
{
	if ( sm_bInitialized )
		return;
	CNet::Init( eScale, pFrameFunctionMgr );
	sm_bInitialized = true;

	const Sizing_t &sizing = eScale == k_ENetSizingLarge ? k_SizingLarge : k_SizingClient;
	sm_pMemPoolPendingMsg = new CMemoryPool( sizeof( CPendingMsg ), sizing.m_cBlocksPerBlob );
	sm_pMemPoolReceivedPkt = new CMemoryPool( sizeof( CReceivedPkt ), sizing.m_cBlocksPerBlob );
	sm_StatMicroSecLatency.Init( sizing.m_cLatencySamples );

	constexpr EFrameType eFrameType = k_EFrameTypeRunUntilCompleted;
	pFrameFunctionMgr->RegisterStatic( BFrameFuncRunConnections, "CUDPConnection::BFrameFuncRunConnections", eFrameType );
	pFrameFunctionMgr->RegisterStatic( BFrameFuncProcessACKs, "CUDPConnection::BFrameFuncProcessACKs", eFrameType );
	pFrameFunctionMgr->RegisterStatic( BFrameFuncProcessResends, "CUDPConnection::BFrameFuncProcessResends", eFrameType );
}

void CUDPConnection::GlobalShutdown()
{
	for ( int i : sm_THashPUDPConnection.Indices() )
		CNet::DestroyNetConnection( sm_THashPUDPConnection.Element( i ) );
	delete std::exchange( sm_pMemPoolPendingMsg, nullptr );
	delete std::exchange( sm_pMemPoolReceivedPkt, nullptr );

	if ( sm_hSocketSharedClient != INVALID_SOCKET )
		Assert( 0 != sm_hSocketOwnerSharedClient );
	if ( sm_hSocketSharedClientIOCP != INVALID_SOCKET )
		Assert( 0 != sm_hSocketOwnerSharedClientIOCP );
	CloseSharedSocket( sm_hSocketSharedClient, sm_hSocketOwnerSharedClient );
	CloseSharedSocket( sm_hSocketSharedClientIOCP, sm_hSocketOwnerSharedClientIOCP );
	sm_bInitialized = false;
}

CUDPConnection *CUDPConnection::Create( const ConnectionSetup_t &setup )
{
	HConnection hConnection = setup.m_hConnection;
	Assert( 0 != hConnection );

	auto *pConnection = new CUDPConnection;
	pConnection->Init( setup );

	Assert( !sm_THashPUDPConnection.HasElement( hConnection ) );
	sm_THashPUDPConnection.InsertOrOverwrite( hConnection, pConnection );
	g_UDPConnectionStats.connections_udp = GetConnectionCount();
	return pConnection;
}

CUDPConnection *CUDPConnection::InternalGetUDPConnection( HConnection hConnection )
{
	AssertMsg(
		sm_bInitialized, "CUDPConnection::InternalGetUDPConnection called without calling CUDPConnection::GlobalInit first" );
	if ( !sm_bInitialized || hConnection == k_hConnectionInvalid )
		return NULL;
	return sm_THashPUDPConnection.FindOrDefault( hConnection, nullptr );
}

void CUDPConnection::Destroy()
{
	// Nobody waits for further acknowledgements. So what the window has held back, such as a logoff, goes out now.
	for ( ; m_cPktsPendingUnsent > 0 && BIsEstablished(); m_cPktsPendingUnsent-- )
	{
		CPendingMsg *pPendingMsg = FindPendingMsg( ++m_nOurSeqSent );
		pPendingMsg->m_nSeqFirstUnacked = m_nOurSeqSent;  // SendPkt takes no packet beyond the window
		pPendingMsg->SendPkt( m_nOurSeqSent );
	}

	sm_THashPUDPConnection.Remove( m_hConnection );
	g_UDPConnectionStats.connections_udp = GetConnectionCount();
	if ( sm_THashPUDPConnection.IsEmpty() )
		WatchSharedSocket( false );
	delete this;
}

CUDPConnection::CUDPConnection()
{
	AssertMsg( sm_bInitialized, "CUDPConnection not initialized, was GlobalInit called?" );
}

CUDPConnection::~CUDPConnection()
{
	FreePackets();
	g_pMemAllocTavok->Free( m_pubRecvMsg );
	OnPriorityChanged( 0, m_nPriority );
}

bool CUDPConnection::BAttachSharedSocket( uint32 uNetFlags )
{
	bool bPolled = uNetFlags & k_uNetFlagNoIOCP;
	int &hSocketShared = bPolled ? sm_hSocketSharedClient : sm_hSocketSharedClientIOCP;
	HConnection &hSocketOwner = bPolled ? sm_hSocketOwnerSharedClient : sm_hSocketOwnerSharedClientIOCP;
	if ( hSocketShared == INVALID_SOCKET )
	{
		hSocketShared = CreateBoundSocket( k_EConnectionTypeUDP, &m_adrLocal, uNetFlags, &m_adrLocal, true );
		if ( hSocketShared == INVALID_SOCKET )
			return false;
		hSocketOwner = CNet::AllocateConnectionHandle( k_EConnectionTypeUDP );
		CNet::BAddSocketOwnerCallback( hSocketOwner, &s_Router );
	}

	m_hSocket = hSocketShared;
	if ( bPolled )
		WatchSharedSocket( true );
	return true;
}

// The socket is read only while there are connections. Without one, a late packet would stay in the socket and end
// every wait of the main loop at once.
void CUDPConnection::WatchSharedSocket( bool bWatch )
{
	if ( std::exchange( sm_bWatchingSharedSocket, bWatch ) == bWatch )
		return;
	if ( bWatch )
		CNet::WatchSocket( sm_hSocketSharedClient );
	else
		CNet::UnwatchSocket( sm_hSocketSharedClient );
}

bool CUDPConnection::BFrameFuncRunConnections( const CCycleTimer & )
{
	g_UDPConnectionStats.micro_sec_avg_latency = sm_StatMicroSecLatency.GetAverage();
	g_UDPConnectionStats.micro_sec_min_latency = sm_StatMicroSecLatency.GetMin();
	g_UDPConnectionStats.micro_sec_max_latency = sm_StatMicroSecLatency.GetMax();
	g_UDPConnectionStats.mem_pool_msg_in_use = 0;

	if ( GetConnectionCount() == 0 || sm_hSocketSharedClient == INVALID_SOCKET )
		return false;
	return CUDPSocket::BReceivePackets( sm_hSocketSharedClient, &s_Router );
}

// This function and the next are still called after a shutdown, when InternalGetUDPConnection would assert.
bool CUDPConnection::BFrameFuncProcessACKs( const CCycleTimer & )
{
	HConnection hConnection;
	uint32 unUnused;
	while ( ( hConnection = sm_SchedulerACK.PopNextDueItem( &unUnused ) ) != CScheduler::k_unNothingDue )
	{
		if ( CUDPConnection *pConnection = sm_THashPUDPConnection.FindOrDefault( hConnection, nullptr ) )
			pConnection->ProcessACKSToSend();
	}
	return false;
}

bool CUDPConnection::BFrameFuncProcessResends( const CCycleTimer &budget )
{
	for ( int cItems = 1;; cItems++ )
	{
		uint32 nSeqSentWhenScheduled;
		HConnection hConnection = sm_SchedulerResend.PopNextDueItem( &nSeqSentWhenScheduled );
		if ( hConnection == CScheduler::k_unNothingDue )
			return false;

		if ( CUDPConnection *pConnection = sm_THashPUDPConnection.FindOrDefault( hConnection, nullptr ) )
			pConnection->ProcessResends( nSeqSentWhenScheduled );
		if ( cItems % k_cResendsPerBudgetCheck == 0 && budget.BBudgetExhausted() )
			return true;
	}
}

uint8 CUDPConnection::GetPriorityFlags() const
{
	if ( m_nPriority == eNetQOSLevelHigh )
		return k_nUDPPktFlagQOSHigh;
	return m_nPriority == eNetQOSLevelLow ? k_nUDPPktFlagQOSLow : 0;
}

void CUDPConnection::AdoptPriorityOfPeer( uint8 nFlags )
{
	int nPriority = eNetQOSLevelMedium;
	if ( nFlags & k_nUDPPktFlagQOSHigh )
		nPriority = eNetQOSLevelHigh;
	else if ( nFlags & k_nUDPPktFlagQOSLow )
		nPriority = eNetQOSLevelLow;

	if ( nPriority == m_nPriority )
		return;
	g_UDPConnectionStats.m_cPrioritiesAdopted++;
	SetPriority( nPriority );
}

void CUDPConnection::OnPriorityChanged( int nNew, int nOld )
{
	if ( m_EConnectionMode != k_EConnectionModeServer )
		return;
	CountAcceptedConnection( nOld, -1 );
	CountAcceptedConnection( nNew, +1 );
	m_pConnectionCallback->OnConnectionNotify( m_hConnection, nNew, nOld );
}

bool CUDPConnection::BPollConnection()
{
	AssertMsg( false, "Don't poll on UDP sockets dude" );
	return false;
}

void CUDPConnection::OnFatalUDPError( int, int )
{
	Assert( false );  // only the router gets errors of the shared socket
}

bool CUDPConnection::Test_FakeConnectionTimeout()
{
	m_bBlackHole = true;
	return true;
}

void CUDPConnection::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CUDPConnection", this, pchName );
	CNetConnection::Validate( validator, pchName );
	ValidateOwned( m_sFailureInfo, m_vecConnectPingResults, m_pubRecvMsg );
	for ( CPendingMsg *pPendingMsg = m_pPendingMsgFirst; pPendingMsg; pPendingMsg = pPendingMsg->m_pNext )
		validator.ClaimArrayMemory( pPendingMsg->m_pubData.get() );
}

void CUDPConnection::ValidateStatics( CValidator &validator )
{
	CValidateScope scope( validator, "CUDPConnection", NULL, "CUDPConnection" );
	ValidateOwned( sm_THashPUDPConnection, sm_SchedulerACK, sm_SchedulerResend, sm_StatMicroSecLatency );
	for ( auto &[hConnection, pConnection] : sm_THashPUDPConnection )
		ValidateOwned( pConnection );

	if ( !sm_bInitialized )
		return;
	for ( CMemoryPool *pMemPool : { sm_pMemPoolPendingMsg, sm_pMemPoolReceivedPkt } )
		ValidateOwned( pMemPool );
}
