#pragma once

#include "common/net/netconnection.h"
#include "common/net/tcpsendqueue.h"
#include "core1/utlhashmap.h"

// A connection over a non-blocking TCP socket of its own, polled once a frame. It has no time limit for
// connecting, and a connect that the server refuses counts as a success whose first read fails.
class CTCPConnection final : public CNetConnection
{
public:
	// Also initialises CNet. Only the first call counts, until CNet::Shutdown.
	static void GlobalInit( ENetSizingMode eSizingMode, CFrameFunctionMgr *pFrameFunctionMgr );

	// For CNet.
	static CTCPConnection *Create( const ConnectionSetup_t &setup );
	static CTCPConnection *Find( HConnection hConnection ) { return sm_THashPTCPConnection.FindOrDefault( hConnection ); }
	static int GetConnectionCount() { return sm_THashPTCPConnection.Count(); }
	static void GlobalShutdown();
	static void ValidateStatics( CValidator &validator );

	// Every connection with that local address.
	static void DestroyAllForOwner( const netadr_t &adrLocal );

	// A line in the log for each of the first 250.
	static void DumpConnections();

	void Destroy() override;
	EConnectionType GetConnectionType() const override { return k_EConnectionTypeTCP; }
	bool BAsyncConnect( const netadr_t *pAdrs, int cAdrs, const netadr_t *pAdrLocal, uint32 uNetFlags ) override;
	void InitFromAcceptedSocket( int hSocket, const netadr_t &adrRemote ) override;
	bool BAsyncUnbufferedSend( const void *pubData, uint32 cubData, IUnbufferedSendCallback *pCallback ) override;
	bool BInternalAsyncSend( const void *pubData, uint32 cubData, bool bAsDatagram ) override;
	bool BHasQueuedSends() const override;
	bool BIsSendBlocked() override;
	bool BPollConnection() override;
	bool BStartDisconnect() override;
	void CloseSocket() override;
	bool SetRecvChunkSize( int cubChunk ) override;
	int GetRecvChunkSize() const override { return m_cubRecvChunk; }
	const char *GetDisconnectText() const override { return "TCP disconnect\n"; }
	bool Test_FakeConnectionTimeout() override;
	void Validate( CValidator &validator, const char *pchName ) override;

	CSTime GetLastPollTime() const { return m_timeLastPoll; }

private:
	static constexpr int k_cubDefaultRecvChunk = 64 * 1024;

	CTCPConnection();
	~CTCPConnection() override;

	static bool BFrameFuncRunConnections( const CCycleTimer &budget );

	void OnConnectionSucceeded() override;
	void SetNoDelay();
	bool BIsOpen() const;
	bool BIsRecvBacklogged();
	void UpdateWatch();
	void LogSocketError( const char *pchWhere, const char *pchCall ) const;

	// Each answers whether to read again at once.
	bool BReadOnce();
	bool BOnDataArrived( int cubNew );
	bool BAppendToIncomingMessage( int cubNew );

	bool BBeginIncomingMessage( std::span< const uint8 > &input );
	bool BFillIncomingMessage( std::span< const uint8 > &input );
	void NotifyOwnerOfRecv( const void *pubData, uint32 cubData, void *pubNetworkBuffer );
	void EndReceiving( EResult eReason );

	bool BCheckBacklog();
	void OnWritable();
	void OnSendError();
	void EndSending( EResult eReason );
	bool BShutDownSendingWhenFlushed();

	static bool sm_bInitialized;
	static CUtlHashMap< HConnection, CTCPConnection * > sm_THashPTCPConnection;

	int m_cubRecvChunk = k_cubDefaultRecvChunk;
	CUtlMemory< uint8 > m_memRecv;  // made for the first read
	int m_cubRecvBufferKept = 0;    // the beginning of a header, at its start
	bool m_bRecvEnded = false;
	bool m_bRecvPaused = false;  // too much received data waits for decryption

	// The message that is being collected. Its block becomes the packet's.
	uint8 *m_pubMsgIncoming = NULL;
	int m_cubMsgIncomingAlloc = 0;
	int m_cubMsgIncomingRecv = 0;

	CTCPSendQueue m_sendQueue;
	CSTime m_timeBacklogStart;
	bool m_bSendEnded = false;  // shut down, or a frame was lost and none may follow it

	// What CNet::WatchSocket was last told.
	bool m_bAwaitsWritable = false;
	bool m_bAwaitsReadable = true;

	CSTime m_timeLastPoll;
};
