#pragma once

#include "common/jobs/scheduledfunction.h"
#include "common/messages/connectioncallback.h"
#include "common/net/http/httpclient.h"
#include "common/net/http/httpclient.internal.h"
#include "common/net/http/httpclient.parser.h"
#include "common/net/tls/sslconnection.h"

class COpenSSLConnection;

// One TCP connection to a server or proxy, serving one request at a time: it connects, asks a proxy for a tunnel,
// shakes hands, sends, receives, and then goes back to its pool or closes.
//
// It may end inside any handler that it calls. The client's reference ends then; whatever entered the connection
// holds another, and asks m_bDestroyed before it goes on.
class CHTTPClientConnection final : public CRefCount, private IConnectionCallback, private ISSLConnectionCallback
{
public:
	CHTTPClientConnection( CHTTPClient *pClient, const HostLookup_t &key );

	// For a new or an idle connection. The request is completed later, or handed back to the client when a
	// connection that had been idle turns out to be closed.
	bool BAsyncSendRequest( CHTTPRequestHandle *pHandle );

	// Both end it at once and fail its request. Destroy says nothing about it.
	void AbortConnection();
	void Destroy();

	const HostLookup_t &GetPoolKey() const { return m_key; }
	bool BIsServing( const CHTTPRequestHandle *pHandle ) const { return m_pRequestHandle == pHandle; }
	bool BIsConnected() const;

	void Validate( CValidator &validator, const char *pchName );

private:
	~CHTTPClientConnection() override;

	void ConnectSucceeded( HConnection hConnection ) override;
	void ConnectFailed( HConnection hConnection, EResult eResult ) override;
	void ConnectionDisconnected( HConnection hConnection, EResult eResult ) override;
	void RecvPkt( CNetPacket *pPacket ) override;
	bool BQueryUnused() override;
	void OnTransportReady( HConnection hConnection, const netadr_t *pAdrRemote, const netadr_t *pAdrLocal ) override;

	void RecvPlaintext( const void *pubData, uint32 cubData ) override;
	bool BSendEncryptedData( const void *pubData, uint32 cubData ) override;
	void HandleSSLFailure( EResult eResult ) override;
	void OnSSLHandshakeComplete() override;
	void OnSSLShutdown() override;
	bool BVerifyCertificate( COpenSSLConnection *pConnection, const COpenSSLCertificate *pCert ) override;

	void AsyncSendCurrentRequest();
	void RequestTunnel();
	void StartHandshake();
	bool BCertificateCoversHost() const;
	bool BSendRequestHeadAndBody( const CUtlBuffer &bufHead, const CHTTPClientRequest &request );
	bool BSend( const void *pubData, uint32 cubData );
	void AwaitResponse();

	void RecvHTTPResponseData( const void *pubData, uint32 cubData );
	void OnHeadComplete();
	void StreamBodyData();
	void OnResponseComplete();
	void OnTunnelEstablished();
	void CompleteRequest();
	void EndStream();

	void CloseAndDelete();
	bool BDeferCloseForTLS();
	bool BMayRetryRequest() const;
	void LeavePool();

	void RestartTimeout( int64 nFactor = 1 );
	void SetTimeout( int64 cMicroSeconds );
	void OnActivityTimeout();
	void OnAbortTimer() { AbortConnection(); }

	CHTTPClientRequest &GetRequest() const { return *m_pRequestHandle->AccessClientRequest(); }
	uint32 GetTimeoutSeconds() const;

	CHTTPClient *const m_pClient;
	HostLookup_t m_key;  // never changes
	const bool m_bHTTPS;

	EHTTPClientConnectionState m_eConnectionState = k_EHTTPClientConnectionState_CONNECTING;
	HConnection m_hConnection = k_hConnectionInvalid;
	CRefPtr< CHTTPRequestHandle > m_pRequestHandle;  // NULL while idle
	CHTTPResponseParser m_parser;
	CRefPtr< IHTTPStreamingResponseHandler > m_pStream;  // from the head to the end of a streamed response
	bool m_bConnectedThisRequest = false;                // as opposed to taken from the pool
	bool m_bTunnelRequested = false;
	bool m_bHTTPSTunnelCompleted = false;

	CRefPtr< COpenSSLConnection > m_pSSLConnection;
	CUtlVector< CUtlString > m_vecCertificateNames;  // a pool thread's until the handshake is over
	bool m_bCertificateSeen = false;                 // the pool thread's
	bool m_bCertificateHostMatched = false;

	bool m_bDisconnecting = false;  // it has left its pool
	bool m_bClosedByPeer = false;
	bool m_bTLSEnded = false;
	bool m_bAborted = false;
	bool m_bDestroyed = false;
	int64 m_cTLSShutdownWaits = 0;

	CSTime m_timeTimeout;  // m_ScheduledTimeout is due no later
	CScheduledFunction< CHTTPClientConnection > m_ScheduledFinish{ this, &CHTTPClientConnection::CloseAndDelete };
	CScheduledFunction< CHTTPClientConnection > m_ScheduledTimeout{ this, &CHTTPClientConnection::OnActivityTimeout };
	CScheduledFunction< CHTTPClientConnection > m_ScheduledAbort{ this, &CHTTPClientConnection::OnAbortTimer };
};
