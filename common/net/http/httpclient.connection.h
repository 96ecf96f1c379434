#pragma once

#include "common/jobs/scheduledfunction.h"
#include "common/messages/connectioncallback.h"
#include "common/net/http/httpclient.h"
#include "common/net/http/httpclient.internal.h"
#include "common/net/http/httpclient.parser.h"
#include "common/net/tls/sslconnection.h"

class COpenSSLConnection;

// One TCP connection to a server or proxy, serving one request at a time. It connects, asks the proxy for a tunnel and
// does the TLS handshake where needed, sends, receives, and then returns to its pool or closes. m_eConnectionState says
// which of these steps it is in.
//
// A connection ends in two steps (ELife). First it leaves its pool, takes no more requests, and waits for the TLS session
// to deliver what that is still decrypting. Then it frees its socket and completes its request. AbortConnection and
// Destroy do both at once.
//
// Each step can happen inside any callback that the connection calls, and the client then drops its reference. So a
// method that calls out holds a reference of its own, and checks BIsDestroyed before it goes on.
class CHTTPClientConnection final : public CRefCount, private IConnectionCallback, private ISSLConnectionCallback
{
public:
	CHTTPClientConnection( CHTTPClient *pClient, const HostLookup_t &key );

	// Starts a request on a new or idle connection. If an idle connection turns out to be closed, the request goes back
	// to the client, which sends it again.
	bool BAsyncSendRequest( CHTTPRequestHandle *pHandle );

	// Sends the next piece of the request's body, if the socket has taken the last one. Returns true if it did. Then the socket
	// may have room for more.
	bool BContinueBody();

	// These close the connection now and fail its request. Only AbortConnection logs that.
	void AbortConnection();
	void Destroy();

	const HostLookup_t &GetPoolKey() const { return m_key; }
	bool BIsServing( const CHTTPRequestHandle *pHandle ) const;  // also true for the hops before a redirect
	bool BIsConnected() const;

	void Validate( CValidator &validator, const char *pchName );

private:
	enum ELife
	{
		k_EInPool,          // idle or in use
		k_EClosing,         // a response without a length is incomplete
		k_EClosedByServer,  // as k_EClosing, but a response without a length is complete
		k_EDestroyed,
	};

	~CHTTPClientConnection() override;

	void ConnectSucceeded( HConnection hConnection ) override;
	void ConnectFailed( HConnection hConnection, EResult eResult ) override;
	void ConnectionDisconnected( HConnection hConnection, EResult eResult ) override;
	void RecvPkt( CNetPacket *pPacket ) override;
	int64 CubRecvBacklog() override;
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
	bool BSendRequestHeadAndBody( const CUtlBuffer &bufHead );
	bool BSendBody();
	bool BSend( const void *pubData, uint32 cubData );
	void AwaitResponse();

	void RecvHTTPResponseData( const void *pubData, uint32 cubData );
	void OnHeadComplete();
	void StreamBodyData();
	void OnResponseComplete();
	void OnTunnelEstablished();
	void CompleteRequest();
	void EndStream();

	void Close( ELife eEnd );
	void FinishCloseAfterTLS();
	void FinishClose();
	bool BMayRetryRequest() const;
	void LeavePool( ELife eEnd );
	bool BIsDestroyed() const { return m_eLife == k_EDestroyed; }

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
	uint32 m_cubBodyLeft = 0;                        // what BSendBody has not sent yet
	CHTTPResponseParser m_parser;
	CRefPtr< IHTTPStreamingResponseHandler > m_pStream;  // from the head to the end of a streamed response
	bool m_bConnectedThisRequest = false;                // false on a reused connection, where a request may be retried
	bool m_bTunnelRequested = false;                     // CONNECT was sent, so the response being read is the proxy's
	bool m_bHTTPSTunnelCompleted = false;                // the proxy accepted CONNECT

	CRefPtr< COpenSSLConnection > m_pSSLConnection;
	CUtlVector< CUtlString > m_vecCertificateNames;  // written by a pool thread during the first handshake
	bool m_bCertificateSeen = false;                 // pool thread only; a further certificate is a renegotiation
	bool m_bCertificateHostMatched = false;          // checked before each request

	ELife m_eLife = k_EInPool;
	int64 m_cTLSShutdownWaits = 0;

	CSTime m_timeTimeout;  // m_ScheduledTimeout is due no later
	CScheduledFunction< CHTTPClientConnection > m_ScheduledFinish{ this, &CHTTPClientConnection::FinishCloseAfterTLS };
	CScheduledFunction< CHTTPClientConnection > m_ScheduledTimeout{ this, &CHTTPClientConnection::OnActivityTimeout };
	CScheduledFunction< CHTTPClientConnection > m_ScheduledAbort{ this, &CHTTPClientConnection::OnAbortTimer };
};
