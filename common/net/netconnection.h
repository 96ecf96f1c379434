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

// What CNet tells a transport's factory. The connection owns none of the pointers.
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

// What TCP and reliable UDP have in common. Sends and received messages pass through either a TLS session or a
// chain of filters on their way between the owner and the transport:
//
//	owner -> BAsyncSend -> session or filter -> BInternalAsyncSend -> wire
//	owner <- RecvPkt    <- session or filter <- DeliverPacket      <- wire
//
// Owners know it by its handle alone. It lives, in whatever state, until Destroy.
class CNetConnection : private ISSLConnectionCallback, private IStreamParserMessageCallback
{
public:
	CNetConnection( const CNetConnection & ) = delete;
	CNetConnection &operator=( const CNetConnection & ) = delete;

	// Takes the connection out of its transport's table and deletes it. Go through CNet::DestroyNetConnection,
	// which first calls DetachSSLSession: no pool thread may call an object that is being taken apart.
	virtual void Destroy() = 0;
	void DetachSSLSession();

	virtual EConnectionType GetConnectionType() const = 0;

	// False when the attempt cannot start. No pointer is NULL.
	virtual bool BAsyncConnect( const netadr_t *pAdrs, int cAdrs, const netadr_t *pAdrLocal, uint32 uNetFlags ) = 0;
	virtual void InitFromAcceptedSocket( int hSocket, const netadr_t &adrRemote );

	// The owner's send. A refusal leaves the connection as it is.
	bool BAsyncSend( const void *pubData, uint32 cubData, bool bDatagram );
	virtual bool BAsyncUnbufferedSend( const void *pubData, uint32 cubData, IUnbufferedSendCallback *pCallback );

	// Puts the bytes on the wire as they are, or copies them for later.
	virtual bool BInternalAsyncSend( const void *pubData, uint32 cubData, bool bAsDatagram ) = 0;
	virtual bool BHasQueuedSends() const = 0;
	virtual bool BIsSendBlocked() = 0;

	// One frame's work on the socket; true when there was some.
	virtual bool BPollConnection() = 0;

	// The orderly end: the TLS session gets a moment to say goodbye, the queued encryption is finished, and then
	// BStartDisconnect tells the peer.
	bool AsyncDisconnect();
	virtual bool BStartDisconnect() = 0;

	// The connection is over. It is closed, and its owner told, in a later frame.
	void NotifyDisconnect( EResult eReason );

	// The same now, unless a TLS session has work to finish. Nothing happens to one that is closed already.
	void CloseConnection( EResult eReason );

	// Leaves the connection unconnected, and tells nobody.
	virtual void CloseSocket();
	bool BSetLingerOff();

	// Connected, and every filter has finished its handshake.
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

	// The connection is polled while it has been added more often than removed.
	void AddToPolling();
	void RemoveFromPolling();

	// An entry that falls due calls WakeUp, which wakes every filter.
	int AddToWakeUpList( CSTime timeWakeUp );
	void RemoveFromWakeUpList( int hWakeup );
	bool WakeUp();

	// A filter that is added is attached and owned; one that is removed is the caller's again.
	void AddNetFilter( CNetFilter *pNetFilter );
	bool RemoveNetFilter( CNetFilter *pNetFilter );
	bool BHasNetFilter( const CNetFilter *pNetFilter ) const;

	// See CNet.
	bool BRemoveConnectionCallback( IConnectionCallback *pConnectionCallback );
	IConnectionCallback *ReplaceConnectionCallback( IConnectionCallback *pConnectionCallback );
	bool BRemoveSSLConnectionCallback();

	// Claims what the connection owns, but not the connection.
	virtual void Validate( CValidator &validator, const char *pchName );

protected:
	friend class CNetFilter;  // takes the place of m_pConnectionCallback

	CNetConnection();
	virtual ~CNetConnection();

	// Right after construction.
	void Init( const ConnectionSetup_t &setup );

	// The remote address, and the local one as far as it asks for anything: without a port it does not.
	void SetAddresses( const netadr_t &adrRemote, const netadr_t &adrLocal );

	// One of these ends the state "connecting".
	virtual void OnConnectionSucceeded();
	void OnConnectFailure( EResult eReason );

	// Hands a received message or datagram to the TLS session, the first filter or the owner. The second form
	// makes the packet: pubNetworkBuffer is as for CNetPacket::Init.
	void DeliverPacket( CNetPacket *pPacket );
	void DeliverBytes( const void *pubData, uint32 cubData, void *pubNetworkBuffer );

	// How many received bytes still wait in the TLS session, a filter or the owner.
	int64 CubRecvBacklog();

	// nOld is 0 as the connection is made.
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
	IConnectionCallback *m_pConnectionCallback = NULL;  // the first filter, where there is one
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
