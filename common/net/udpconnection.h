#pragma once

// Reliable UDP: ordered messages as over TCP, and unreliable datagrams beside them. All connections share one
// socket. Owners go through CNet; everything here belongs to the main loop.
//
//	udppacket.h                 the wire format
//	udpconnection.cpp           the table of connections, the shared socket, the router, the frame functions
//	udpconnection.connect.cpp   how a connection begins and ends, and the search for the best server
//	udpconnection.send.cpp      the window, resends, and the acknowledgements that arrive
//	udpconnection.receive.cpp   order, reassembly, and the acknowledgements that leave

#include "common/jobs/scheduler.h"
#include "common/net/netconnection.h"
#include "common/net/udppacket.h"
#include "common/net/udpsocket.h"
#include "core1/mempool.h"
#include "core1/utlhashmap.h"
#include "core1/utlstring.h"
#include "public/stat.h"

// Reads the shared socket: checks each datagram's header and hands it to the connection that it names.
class CUDPConnectionRouter final : public IUDPSocketCallback
{
public:
	void UDPRecvPkt( int hSocket, const netadr_t &adrFrom, const void *pPkt, int cubPkt ) override;
	void OnFatalUDPError( int hSocket, int nError ) override;
};

// A message is cut into numbered packets, of which k_nMaxUnackedPkts travel at a time. Each is sent every three
// seconds until it is acknowledged, "@cUDPSendRetries" times at most; then the connection fails. So does one whose
// owner sends while about 2 MiB still wait: nothing here pushes back.
class CUDPConnection final : public CNetConnection, public IUDPSocketCallback
{
public:
	// Initialises CNet too. Only the first call counts, until CNet::Shutdown has called GlobalShutdown.
	static void GlobalInit( ENetSizingMode eScale, CFrameFunctionMgr *pFrameFunctionMgr );
	static void GlobalShutdown();
	static void ValidateStatics( CValidator &validator );

	static CUDPConnection *Create( const ConnectionSetup_t &setup );
	static CUDPConnection *InternalGetUDPConnection( HConnection hConnection );
	static CUDPConnection *Find( HConnection hConnection ) { return InternalGetUDPConnection( hConnection ); }
	static int GetConnectionCount() { return sm_THashPUDPConnection.Count(); }

	void Destroy() override;
	EConnectionType GetConnectionType() const override { return k_EConnectionTypeUDP; }

	// Of several addresses, all are pinged and the fastest is taken. The local address counts for the connect
	// that opens the shared socket, and for no later one.
	bool BAsyncConnect( const netadr_t *pAdrs, int cAdrs, const netadr_t *pAdrLocal, uint32 uNetFlags ) override;

	// A send that finds too much waiting ends the connection, and its owner hears of that before the call returns.
	bool BInternalAsyncSend( const void *pubData, uint32 cubData, bool bAsDatagram ) override;
	bool BHasQueuedSends() const override { return false; }
	bool BIsSendBlocked() override { return false; }

	bool BStartDisconnect() override;
	void CloseSocket() override;

	// After a failure: what was still on its way.
	const char *GetDisconnectText() const override { return m_sFailureInfo.Get(); }

	bool BPollConnection() override;
	bool SetRecvChunkSize( int ) override { return true; }
	int GetRecvChunkSize() const override { return k_cubRecvChunk; }
	bool Test_FakeConnectionTimeout() override;
	void Validate( CValidator &validator, const char *pchName ) override;

	// For packets that have passed the router.
	void UDPRecvPkt( int hSocket, const netadr_t &adrFrom, const void *pPkt, int cubPkt ) override;
	void OnFatalUDPError( int hSocket, int nError ) override;

private:
	static constexpr int k_cubRecvChunk = 256;
	static constexpr uint32 k_cPktsBacklogLimit = 1802;
	static constexpr int64 k_cMicroSecAckDelay = 200000;
	static constexpr int64 k_cMicroSecResend = 3000000;

	// An outgoing message, from its queuing until its last packet is acknowledged.
	class CPendingMsg
	{
	public:
		struct SendSlot_t
		{
			CSTime m_timeLastSend{ 0 };  // 0 is due at once
			int m_cSendsLeft = 0;
		};

		static void *operator new( size_t cub );
		static void operator delete( void *pv ) { sm_pMemPoolPendingMsg->Free( pv ); }

		CPendingMsg( CUDPConnection *pConnection, EUDPPktType eType, const void *pubData, uint32 cubData, uint32 nSeqStart );

		CUDPConnection *GetPUDPConnection() const { return m_pConnection; }
		uint32 GetSeqStart() const { return m_nSeqStart; }
		uint32 GetSeqEnd() const { return m_nSeqStart + m_cPkts - 1; }

		// Of a packet within the window.
		SendSlot_t &Slot( uint32 nSeq );
		void SendPkt( uint32 nSeq );

		// Moves the window on, for an acknowledgement that ends inside this message.
		void OnPartlyAcked( uint32 nSeqAcked );

		CPendingMsg *m_pNext = NULL;
		CUDPConnection *const m_pConnection;
		const EUDPPktType m_eType;
		std::unique_ptr< uint8[] > m_pubData;
		const uint32 m_cubData;
		const uint32 m_nSeqStart;
		const uint32 m_cPkts;
		uint32 m_nSeqFirstUnacked;
		SendSlot_t m_rgSlots[k_nMaxUnackedPkts];  // from m_nSeqFirstUnacked on
	};

	// A packet that came early and waits for those before it.
	class CReceivedPkt
	{
	public:
		static void *operator new( size_t cub );
		static void operator delete( void *pv ) { sm_pMemPoolReceivedPkt->Free( pv ); }

		CReceivedPkt( const netadr_t &adrFrom, const UDPPktHdr_t *pHdr, uint32 cubPkt );

		const UDPPktHdr_t *GetHeader() const { return reinterpret_cast< const UDPPktHdr_t * >( m_rgPacketData ); }
		uint32 GetSeq() const { return GetHeader()->m_nSeqThis; }

		CReceivedPkt *m_pNext = NULL;
		const netadr_t m_adrFrom;
		const CSTime m_timeReceived;
		const uint32 m_cubPkt;
		uint8 m_rgPacketData[CUDPSocket::k_cubRecvBuffer];
	};

	// A candidate in the search for the best server. Times are milliseconds.
	struct ConnectPingResults_t
	{
		bool BHasAnswered() const { return m_cMilliSecRoundTrip >= 0; }

		netadr_t m_adr;
		int64 m_cMilliSecRoundTrip = -1;  // with the server's load penalty
		bool m_bPingSent = false;
		int64 m_cMilliSecPingSent = 0;  // since the search began
		uint32 m_nConnectAnswer = 0;
	};

	CUDPConnection();
	~CUDPConnection() override;

	static bool BFrameFuncRunConnections( const CCycleTimer &budget );
	static bool BFrameFuncProcessACKs( const CCycleTimer &budget );
	static bool BFrameFuncProcessResends( const CCycleTimer &budget );
	static void WatchSharedSocket( bool bWatch );
	bool BAttachSharedSocket( uint32 uNetFlags );

	void OnPriorityChanged( int nNew, int nOld ) override;
	uint8 GetPriorityFlags() const;
	void AdoptPriorityOfPeer( uint8 nFlags );

	// Connected or disconnecting: the peer knows this connection.
	bool BIsEstablished() const;
	bool BIsClosed() const { return m_EConnectionState == k_EConnectionStateUnconnected; }

	void OnChallengeReceived( const netadr_t &adrFrom, const UDPPktHdr_t *pHdr, uint32 cubPkt );
	void OnConnectAccept( uint32 nRemoteConnectionID );
	void OnDisconnectReceived();
	void OnDisconnectAcked();
	void OnFailedSend();
	void WriteFailureInfo();
	void FreePackets();
	void EndConnection( EResult eReason );

	void StartFindingBestServer( const netadr_t *pAdrs, int cAdrs );
	void StopFindingBestServer();
	void ScheduledUpdateFindingBestServer();
	bool BSendNextPings();
	void OnPktWhileFindingBestServer( const netadr_t &adrFrom, const UDPPktHdr_t *pHdr, uint32 cubPkt );
	const ConnectPingResults_t *FindWinner() const;
	int64 GetMilliSecsFindingBestServer() const;

	// Copies the bytes. False when the connection has failed of its backlog.
	bool BQueueMessage( EUDPPktType eType, const void *pubData, uint32 cubData );
	CPendingMsg *FindPendingMsg( uint32 nSeq ) const;
	void FreeFirstPendingMsg();
	void ProcessPendingSends();
	void ProcessResends( uint32 nSeqSentWhenScheduled );
	void OnAckReceived( uint32 nSeqAcked, bool bNack );
	void AdvanceWindow( uint32 nSeqAcked );
	void InternalAsyncSendDatagram( const void *pubData, uint32 cubData, bool bNack );
	void SendToPeer( UDPPktHdr_t hdr, const void *pubPayload );

	void RecvPktOfPeer( const netadr_t &adrFrom, const UDPPktHdr_t *pHdr, uint32 cubPkt );
	void RecvPktInOrder( const netadr_t &adrFrom, const UDPPktHdr_t *pHdr, uint32 cubPkt );
	bool BStateTakes( EUDPPktType eType ) const;
	void HoldPkt( const netadr_t &adrFrom, const UDPPktHdr_t *pHdr, uint32 cubPkt );
	bool BAddReceivedPktToList( CReceivedPkt *pReceivedPkt );
	void ReleaseHeldPkts();
	void RecvDatagram( const UDPPktHdr_t *pHdr, uint32 cubPkt );
	void RecvFragment( const UDPPktHdr_t *pHdr );
	bool BRecvWholeMsg( const UDPPktHdr_t *pHdr );
	bool BRecvFirstFragment( const UDPPktHdr_t *pHdr );
	bool BRecvNextFragment( const UDPPktHdr_t *pHdr );

	void AckNowOrSoon();
	void ProcessACKSToSend();
	void ScheduledNackCheck();
	void SendAck() { InternalAsyncSendDatagram( NULL, 0, false ); }
	void SendNackIfCurSeqUnNacked();

	uint32 m_nOurConnectionID = 0;
	uint32 m_nRemoteConnectionID = 0;  // 0 until the Accept, and after the end
	bool m_bBlackHole = false;         // nothing leaves and nothing arrives
	CUtlString m_sFailureInfo;

	// Outgoing: acknowledged <= sent < m_nOurSeqCur, which the next message takes.
	CPendingMsg *m_pPendingMsgFirst = NULL;
	CPendingMsg *m_pPendingMsgLast = NULL;
	uint32 m_nOurSeqCur = 1;
	uint32 m_nOurSeqSent = 0;
	uint32 m_nOurSeqAcked = 0;
	uint32 m_cPktsPendingUnsent = 0;
	uint32 m_cPktsUnackedSent = 0;

	// Incoming: the highest number that arrived in order, and what it was when the peer was last told.
	uint32 m_nTheirSeqReceived = 0;
	uint32 m_nTheirSeqAcked = 0;
	uint32 m_nTheirSeqNacked = 0;
	CSTime m_timeAckDelayStart;
	CReceivedPkt *m_pReceivedPktFirst = NULL;  // by rising number
	CScheduledFunction< CUDPConnection > m_ScheduledNackCheck{ this, &CUDPConnection::ScheduledNackCheck };

	// The message of several packets that is coming in. Its block, of g_pMemAllocTavok, goes to the owner's packet.
	uint8 *m_pubRecvMsg = NULL;
	uint32 m_cubRecvMsg = 0;
	uint32 m_cubRecvMsgAlloc = 0;

	bool m_bFindingBestServer = false;
	CUtlVector< ConnectPingResults_t > m_vecConnectPingResults;
	uint64 m_cycleFindingBestServerStart = 0;  // pings are timed in cycles, as server time stands still within a frame
	CSTime m_timeFindingBestServerStart;
	CScheduledFunction< CUDPConnection > m_ScheduledUpdateFindingBestServer{ this,
		&CUDPConnection::ScheduledUpdateFindingBestServer };

	static bool sm_bInitialized;
	static CUtlHashMap< HConnection, CUDPConnection * > sm_THashPUDPConnection;
	static CMemoryPool *sm_pMemPoolPendingMsg;
	static CMemoryPool *sm_pMemPoolReceivedPkt;

	// In place of a timer a packet. Entries are never taken back: one whose reason has gone finds nothing to do.
	static CScheduler sm_SchedulerACK;     // a handle
	static CScheduler sm_SchedulerResend;  // a handle, and its m_nOurSeqSent at the time

	static CStatT< CThreadMutex > sm_StatMicroSecLatency;  // from a packet to its acknowledgement

	// The first serves connections with k_uNetFlagNoIOCP, and is the one that is read.
	static int sm_hSocketSharedClient;
	static int sm_hSocketSharedClientIOCP;
	static HConnection sm_hSocketOwnerSharedClient;
	static HConnection sm_hSocketOwnerSharedClientIOCP;
	static bool sm_bWatchingSharedSocket;
};
