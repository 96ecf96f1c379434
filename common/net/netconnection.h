#pragma once

#include "common/jobs/scheduledfunction.h"
#include "common/messages/connectioncallback.h"
#include "common/net/nettypes.h"
#include "common/net/streamparser.h"
#include "common/net/tls/sslconnection.h"
#include "core1/netadr.h"
#include "public/servertime.h"

#include <memory>

class CNetFilter;
class INetFilterKeyCallback;

enum EConnectionState
{
	k_EConnectionStateInvalid = 0,
	k_EConnectionStateConnecting = 1,
	k_EConnectionStateConnected = 2,
	k_EConnectionStateDisconnecting = 3,
	k_EConnectionStateUnconnected = 4,
};

// The arguments of CTCPConnection::Create and CUDPConnection::Create. The connection owns none of the pointers.
struct ConnectionSetup_t
{
	HConnection m_hConnection;
	EConnectionMode m_eMode;
	IConnectionCallback *m_pConnectionCallback;
	uint32 m_uNetFlags;
	INetFilterKeyCallback *m_pKeyCallback = NULL;
	IStreamParser *m_pStreamParser = NULL;
	INetSSLConnectionCallback *m_pSSLCallback = NULL;
};

// The base class of TCP and reliable UDP connections. Sends and received messages pass through either a TLS session or
// a chain of filters on their way between the owner and the transport:
//
//	owner -> BAsyncSend -> TLS session or filter -> BInternalAsyncSend -> wire
//	owner <- RecvPkt    <- TLS session or filter <- DeliverPacket      <- wire
//
// Owners never see this class. They use CNet with the connection's handle. A closed connection still exists until
// Destroy.
class CNetConnection : private ISSLConnectionCallback, private IStreamParserMessageCallback
{
public:
	CNetConnection( const CNetConnection & ) = delete;
	CNetConnection &operator=( const CNetConnection & ) = delete;

	// Removes the connection from its transport's table and deletes it. Call CNet::DestroyNetConnection instead, which
	// calls DetachSSLSession first. That waits for a certificate check that is running on a pool thread.
	virtual void Destroy() = 0;
	void DetachSSLSession();

	virtual EConnectionType GetConnectionType() const = 0;

	// Returns false if the attempt cannot start. No pointer may be NULL.
	virtual bool BAsyncConnect( const netadr_t *pAdrs, int cAdrs, const netadr_t *pAdrLocal, uint32 uNetFlags ) = 0;
	virtual void InitFromAcceptedSocket( int hSocket, const netadr_t &adrRemote );

	// Sends a message of the owner. If this returns false, the connection stays as it is.
	bool BAsyncSend( const void *pubData, uint32 cubData, bool bDatagram );
	virtual bool BAsyncUnbufferedSend( const void *pubData, uint32 cubData, IUnbufferedSendCallback *pCallback );

	// Sends the bytes without encryption. What cannot go out at once is copied and sent later.
	virtual bool BInternalAsyncSend( const void *pubData, uint32 cubData, bool bAsDatagram ) = 0;
	virtual bool BHasQueuedSends() const = 0;
	virtual bool BIsSendBlocked() = 0;

	// Does one frame's work on the socket. Returns true if there was any.
	virtual bool BPollConnection() = 0;

	// Closes the connection in order. The TLS session gets some time for its shutdown, and the queued encryption is
	// finished. Then BStartDisconnect tells the peer.
	bool AsyncDisconnect();
	virtual bool BStartDisconnect() = 0;

	// Closes the connection in a later frame, and then tells its owner.
	void NotifyDisconnect( EResult eReason );

	// Like NotifyDisconnect, but at once, unless the TLS session still has work to finish. Does nothing if the
	// connection is already closed.
	void CloseConnection( EResult eReason );

	// Closes the socket without calling the owner. The state is then k_EConnectionStateUnconnected.
	virtual void CloseSocket();
	bool BSetLingerOff();

	// True if the connection is connected and every filter has completed its handshake.
	bool BIsConnected() const;

	HConnection GetHConnection() const { return m_hConnection; }
	EConnectionState GetConnectionState() const { return m_EConnectionState; }
	EConnectionMode GetConnectionMode() const { return m_EConnectionMode; }
	uint32 GetNetFlags() const { return m_uNetFlags; }
	const netadr_t &GetRemoteAddress() const { return m_adrRemote; }
	const netadr_t &GetLocalAddress() const { return m_adrLocal; }
	INetFilterKeyCallback *GetKeyCallback() const { return m_pKeyCallback; }

	int GetPriority() const { return m_nPriority; }
	void SetPriority( int nPriority );

	uint64 GetContext() const { return m_ulContext; }
	void SetContext( uint64 ulContext ) { m_ulContext = ulContext; }

	virtual bool SetRecvChunkSize( int cubChunk ) = 0;
	virtual int GetRecvChunkSize() const = 0;
	virtual const char *GetDisconnectText() const { return ""; }
	virtual bool Test_FakeConnectionTimeout() = 0;

	// CNet polls the connection while AddToPolling has been called more often than RemoveFromPolling.
	void AddToPolling();
	void RemoveFromPolling();

	// Makes CNet call WakeUp at that time. WakeUp calls BOnWakeUp of every filter. Returns the entry for
	// RemoveFromWakeUpList.
	int AddToWakeUpList( CSTime timeWakeUp );
	void RemoveFromWakeUpList( int hWakeup );
	bool WakeUp();

	// AddNetFilter takes ownership of the filter. RemoveNetFilter gives it back to the caller.
	void AddNetFilter( CNetFilter *pNetFilter );
	bool RemoveNetFilter( CNetFilter *pNetFilter );
	bool BHasNetFilter( const CNetFilter *pNetFilter ) const;

	// These implement the functions of the same names in CNet.
	bool BRemoveConnectionCallback( IConnectionCallback *pConnectionCallback );
	IConnectionCallback *ReplaceConnectionCallback( IConnectionCallback *pConnectionCallback );
	bool BRemoveSSLConnectionCallback();

	// Claims the memory that the connection owns, but not the connection itself.
	virtual void Validate( CValidator &validator, const char *pchName );

protected:
	friend class CNetFilter;  // a filter sets m_pConnectionCallback to itself

	CNetConnection();
	virtual ~CNetConnection();

	// Create calls this directly after the constructor.
	void Init( const ConnectionSetup_t &setup );

	// Stores both addresses. A local address without a port is ignored, since the system then chooses it.
	void SetAddresses( const netadr_t &adrRemote, const netadr_t &adrLocal );

	// The transport calls one of these when its attempt to connect has ended.
	virtual void OnConnectionSucceeded();
	void OnConnectFailure( EResult eReason );

	// Passes a received message or datagram to the TLS session, to the first filter or to the owner. DeliverBytes
	// creates the packet; pubNetworkBuffer has the meaning that it has in CNetPacket::Init.
	void DeliverPacket( CNetPacket *pPacket );
	void DeliverBytes( const void *pubData, uint32 cubData, void *pubNetworkBuffer );

	// Returns how many received bytes the TLS session, the filters and the owner have not processed yet.
	int64 CubRecvBacklog();

	// Called for every change, and once with nOld 0 when the connection is created.
	virtual void OnPriorityChanged( int /* nNew */, int /* nOld */ ) {}

	int m_nPriority = eNetQOSLevelMedium;
	HConnection m_hConnection = k_hConnectionInvalid;
	EConnectionState m_EConnectionState = k_EConnectionStateInvalid;
	EConnectionMode m_EConnectionMode = k_EConnectionModeInvalid;
	int m_hSocket = INVALID_SOCKET;
	bool m_bOwnsSocket = false;  // UDP connections share theirs
	netadr_t m_adrRemote;
	netadr_t m_adrLocal;
	uint32 m_uNetFlags = 0;
	IConnectionCallback *m_pConnectionCallback = NULL;  // the first filter, if there is one, else the owner's
	CNetFilter *m_pNetFilter = NULL;                    // head of the chain
	IStreamParser *m_pStreamParser = NULL;
	CSTime m_timeLastRecv;

private:
	struct SSLConnectionData_t;

	void RecvPlaintext( const void *pubData, uint32 cubData ) override;
	bool BSendEncryptedData( const void *pubData, uint32 cubData ) override;
	void HandleSSLFailure( EResult eResult ) override;
	void OnSSLHandshakeComplete() override {}
	void OnSSLShutdown() override;
	bool BVerifyCertificate( COpenSSLConnection *pSession, const COpenSSLCertificate *pCertificate ) override;
	void OnParsedMessage( const void *pubData, uint32 cubData ) override;

	void InitSSL( INetSSLConnectionCallback *pSSLCallback );
	ISSLConnection *GetSSLSession() const;
	bool BWithdrawFromSSL( bool bOwnerToo );
	bool BAsyncSendThroughSSL( const void *pubData, uint32 cubData, bool bDatagram );
	bool BDeferDisconnectForSSL();
	bool BSSLHasPendingWork() const;
	void ContinueAsyncDisconnect();
	void FinishClose();

	int m_cRefCountPolling = 0;
	uint64 m_ulContext = 0;
	INetFilterKeyCallback *m_pKeyCallback = NULL;
	std::unique_ptr< SSLConnectionData_t > m_pSSLConnectionData;  // with k_uNetFlagSSL only
	EResult m_eDisconnectReason = k_EResultRemoteDisconnect;
	CScheduledFunction< CNetConnection > m_ScheduledDisconnectCheck;
	CScheduledFunction< CNetConnection > m_ScheduledFinishClose;
};
