#pragma once

#include "common/net/netconnection.h"
#include "common/net/tcpsendqueue.h"
#include "core1/utlhashmap.h"

// A connection over its own non-blocking TCP socket, which is polled once a frame. Unless it carries TLS or a raw stream, it
// ends when the peer has acknowledged nothing for a minute, also while connecting. If the server refuses the connection, the
// owner is told of a success, and then of the end when the first read fails.
class CTCPConnection final : public CNetConnection
{
public:
	// Initialises TCP, and CNet if needed. Later calls do nothing until CNet::Shutdown.
	static void GlobalInit( ENetSizingMode eSizingMode, CFrameFunctionMgr *pFrameFunctionMgr );

	// Only CNet calls these.
	static CTCPConnection *Create( const ConnectionSetup_t &setup );
	static CTCPConnection *Find( HConnection hConnection ) { return sm_THashPTCPConnection.FindOrDefault( hConnection ); }
	static int GetConnectionCount() { return sm_THashPTCPConnection.Count(); }
	static void GlobalShutdown();
	static void ValidateStatics( CValidator &validator );

	// Destroys all connections that use this local address.
	static void DestroyAllForOwner( const netadr_t &adrLocal );

	// Logs a line about each connection, at most 250.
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
	void SetTCPOption( int nOption, int nValue );
	bool BIsOpen() const;
	bool BIsRecvBacklogged();
	void UpdateWatch();
	void LogSocketError( const char *pchWhere, const char *pchCall ) const;

	// These return true if the socket should be read again in this frame.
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
	CUtlMemory< uint8 > m_memRecv;  // allocated by the first read
	int m_cubRecvBufferKept = 0;    // bytes of an incomplete header at the start of m_memRecv
	bool m_bRecvEnded = false;
	bool m_bRecvPaused = false;  // too much received data waits for decryption

	// The message that is being received. Its packet takes over the memory.
	uint8 *m_pubMsgIncoming = NULL;
	int m_cubMsgIncomingAlloc = 0;
	int m_cubMsgIncomingRecv = 0;

	CTCPSendQueue m_sendQueue;
	CSTime m_timeBacklogStart;
	bool m_bSendEnded = false;  // the sending side is shut down, or a frame was lost, so that nothing may follow

	// The arguments of the last call of CNet::WatchSocket.
	bool m_bAwaitsWritable = false;
	bool m_bAwaitsReadable = true;

	CSTime m_timeLastPoll;
};
