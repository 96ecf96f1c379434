#pragma once

// Reliable UDP: delivers messages in order, as TCP does, and also unreliable datagrams. All connections share one
// socket. Owners use CNet; everything here belongs to the main loop.
//
//	udppacket.h                 the packets
//	udpconnection.cpp           the table of connections, the shared socket, the router, the frame functions
//	udpconnection.connect.cpp   connecting, disconnecting, and the search for the best server
//	udpconnection.send.cpp      sending, resending, and received acknowledgements
//	udpconnection.receive.cpp   receiving in order, reassembly, and sent acknowledgements

#include "common/jobs/scheduler.h"
#include "common/net/netconnection.h"
#include "common/net/udppacket.h"
#include "common/net/udpsocket.h"
#include "core1/mempool.h"
#include "core1/utlhashmap.h"
#include "public/core1/utlstring.h"
#include "public/stat.h"

// Receives from the shared socket. Checks each datagram's header and passes it to the connection that the header names.
class CUDPConnectionRouter final : public IUDPSocketCallback
{
public:
	void UDPRecvPkt( int hSocket, const netadr_t &adrFrom, const void *pPkt, int cubPkt ) override;
	void OnFatalUDPError( int hSocket, int nError ) override;
};

// A message is split into numbered packets. At most k_nMaxUnackedPkts are on their way at a time. Each packet is sent
// again every three seconds until it is acknowledged. If "@cUDPSendRetries" sends were not enough, the connection
// fails. It also fails if the owner sends while about 2 MiB still wait, because BIsSendBlocked is never true here.
class CUDPConnection final : public CNetConnection, public IUDPSocketCallback
{
public:
	// Initialises reliable UDP, and CNet if needed. Later calls do nothing until CNet::Shutdown, which calls
	// GlobalShutdown.
	static void GlobalInit( ENetSizingMode eScale, CFrameFunctionMgr *pFrameFunctionMgr );
	static void GlobalShutdown();
	static void ValidateStatics( CValidator &validator );

	static CUDPConnection *Create( const ConnectionSetup_t &setup );
	static CUDPConnection *InternalGetUDPConnection( HConnection hConnection );
	static CUDPConnection *Find( HConnection hConnection ) { return InternalGetUDPConnection( hConnection ); }
	static int GetConnectionCount() { return sm_THashPUDPConnection.Count(); }

	void Destroy() override;
	EConnectionType GetConnectionType() const override { return k_EConnectionTypeUDP; }

	// With several addresses, pings all of them and connects to the one that responds fastest. pAdrLocal has an effect
	// only if the shared socket is not open yet.
	bool BAsyncConnect( const netadr_t *pAdrs, int cAdrs, const netadr_t *pAdrLocal, uint32 uNetFlags ) override;

	// If too much is waiting already, this ends the connection, and calls the owner before it returns.
	bool BInternalAsyncSend( const void *pubData, uint32 cubData, bool bAsDatagram ) override;
	bool BHasQueuedSends() const override { return false; }
	bool BIsSendBlocked() override { return false; }

	bool BStartDisconnect() override;
	void CloseSocket() override;

	// Empty, or after a failure a description of what was not acknowledged.
	const char *GetDisconnectText() const override { return m_sFailureInfo.Get(); }

	bool BPollConnection() override;
	bool SetRecvChunkSize( int ) override { return true; }
	int GetRecvChunkSize() const override { return k_cubRecvChunk; }
	bool Test_FakeConnectionTimeout() override;
	void Validate( CValidator &validator, const char *pchName ) override;

	// CUDPConnectionRouter calls these.
	void UDPRecvPkt( int hSocket, const netadr_t &adrFrom, const void *pPkt, int cubPkt ) override;
	void OnFatalUDPError( int hSocket, int nError ) override;

private:
	static constexpr int k_cubRecvChunk = 256;
	static constexpr uint32 k_cPktsBacklogLimit = 1802;
	static constexpr int64 k_cMicroSecAckDelay = 200000;
	static constexpr int64 k_cMicroSecResend = 3000000;

	// An outgoing message. It exists until its last packet is acknowledged.
	class CPendingMsg
	{
	public:
		struct SendSlot_t
		{
			CSTime m_timeLastSend{ 0 };  // 0 means that it must be sent now
			int m_cSendsLeft = 0;
		};

		static void *operator new( size_t cub );
		static void operator delete( void *pv ) { sm_pMemPoolPendingMsg->Free( pv ); }

		CPendingMsg( CUDPConnection *pConnection, EUDPPktType eType, const void *pubData, uint32 cubData, uint32 nSeqStart );

		CUDPConnection *GetPUDPConnection() const { return m_pConnection; }
		uint32 GetSeqStart() const { return m_nSeqStart; }
		uint32 GetSeqEnd() const { return m_nSeqStart + m_cPkts - 1; }

		// The packet must be one of the k_nMaxUnackedPkts after m_nSeqFirstUnacked.
		SendSlot_t &Slot( uint32 nSeq );
		void SendPkt( uint32 nSeq );

		// For an acknowledgement of some of this message's packets, but not of the last.
		void OnPartlyAcked( uint32 nSeqAcked );

		CPendingMsg *m_pNext = NULL;
		CUDPConnection *const m_pConnection;
		const EUDPPktType m_eType;
		std::unique_ptr< uint8[] > m_pubData;
		const uint32 m_cubData;
		const uint32 m_nSeqStart;
		const uint32 m_cPkts;
		uint32 m_nSeqFirstUnacked;
		SendSlot_t m_rgSlots[k_nMaxUnackedPkts];  // the first is for m_nSeqFirstUnacked
	};

	// A packet that arrived before an earlier one, and is kept until that has arrived.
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

	// A server in the search for the best one. Times are in milliseconds.
	struct ConnectPingResults_t
	{
		bool BHasAnswered() const { return m_cMilliSecRoundTrip >= 0; }

		netadr_t m_adr;
		int64 m_cMilliSecRoundTrip = -1;  // includes the server's load penalty
		bool m_bPingSent = false;
		int64 m_cMilliSecPingSent = 0;  // since the start of the search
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

	// True while connected or disconnecting, when the peer knows this connection.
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

	// Copies the bytes. Returns false if the connection has failed because too much was waiting.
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
	uint32 m_nRemoteConnectionID = 0;  // 0 before the Accept and after the end
	bool m_bBlackHole = false;         // for tests: drops everything that is sent or received
	CUtlString m_sFailureInfo;

	// Sequence numbers of outgoing packets. m_nOurSeqAcked <= m_nOurSeqSent < m_nOurSeqCur, which is the next message's
	// first number.
	CPendingMsg *m_pPendingMsgFirst = NULL;
	CPendingMsg *m_pPendingMsgLast = NULL;
	uint32 m_nOurSeqCur = 1;
	uint32 m_nOurSeqSent = 0;
	uint32 m_nOurSeqAcked = 0;
	uint32 m_cPktsPendingUnsent = 0;
	uint32 m_cPktsUnackedSent = 0;

	// Sequence numbers of incoming packets: the last one received in order, and the values that it had when this side
	// last sent an acknowledgement and a request to resend.
	uint32 m_nTheirSeqReceived = 0;
	uint32 m_nTheirSeqAcked = 0;
	uint32 m_nTheirSeqNacked = 0;
	CSTime m_timeAckDelayStart;
	CReceivedPkt *m_pReceivedPktFirst = NULL;  // sorted by sequence number
	CScheduledFunction< CUDPConnection > m_ScheduledNackCheck{ this, &CUDPConnection::ScheduledNackCheck };

	// A message of several packets that is being received. Its memory, from g_pMemAllocTavok, is then passed to the
	// owner's packet.
	uint8 *m_pubRecvMsg = NULL;
	uint32 m_cubRecvMsg = 0;
	uint32 m_cubRecvMsgAlloc = 0;

	bool m_bFindingBestServer = false;
	CUtlVector< ConnectPingResults_t > m_vecConnectPingResults;
	uint64 m_cycleFindingBestServerStart = 0;  // in CPU cycles, because server time does not advance within a frame
	CSTime m_timeFindingBestServerStart;
	CScheduledFunction< CUDPConnection > m_ScheduledUpdateFindingBestServer{ this,
		&CUDPConnection::ScheduledUpdateFindingBestServer };

	static bool sm_bInitialized;
	static CUtlHashMap< HConnection, CUDPConnection * > sm_THashPUDPConnection;
	static CMemoryPool *sm_pMemPoolPendingMsg;
	static CMemoryPool *sm_pMemPoolReceivedPkt;

	// Replace one timer for each packet. Entries are never removed early; an entry whose packet has been acknowledged
	// does nothing.
	static CScheduler sm_SchedulerACK;     // an entry is a connection's handle
	static CScheduler sm_SchedulerResend;  // a connection's handle, and its m_nOurSeqSent when the timer was started

	static CStatT< CThreadMutex > sm_StatMicroSecLatency;  // time between a packet and its acknowledgement

	// Connections with k_uNetFlagNoIOCP use sm_hSocketSharedClient. It is the only one that is read.
	static int sm_hSocketSharedClient;
	static int sm_hSocketSharedClientIOCP;
	static HConnection sm_hSocketOwnerSharedClient;
	static HConnection sm_hSocketOwnerSharedClientIOCP;
	static bool sm_bWatchingSharedSocket;
};
