#include "common/net/http/httpclient.connection.h"

#include "common/log/enum_names.h"
#include "common/log/logger.h"
#include "common/messages/netpacket.h"
#include "common/net/net.h"
#include "common/net/net_misc.h"
#include "common/net/tls/opensslconnection.h"
#include "core0/urltools.h"
#include "core1/validate.h"

namespace
{
using ConnectionRef_t = CRefPtr< CHTTPClientConnection >;

constexpr uint32 k_uNetFlagsHTTP = k_uNetFlagNoIOCP | k_uNetFlagRawStream | k_uNetFlagRawStreamSend | k_uNetFlagGrowingWindow;
constexpr int k_cubRequestHeadInitial = 1024;

constexpr uint32 k_cSecTimeoutWithoutRequest = 60;
constexpr int64 k_nTunnelTimeoutFactor = 200;
constexpr int64 k_cMicroSecTLSShutdownWait = 20'000;
constexpr uint32 k_cubBodyPiece = 256 * 1024;  // a slow line must send it within the timeout

// Returns the first name in the certificate that matches the host, or NULL.
const char *FindNameCovering( const CUtlVector< CUtlString > &vecNames, const char *pchHost )
{
	for ( const CUtlString &strName : vecNames )
	{
		if ( Q_MatchWildcardDNSName( strName, pchHost ) )
			return strName;
	}
	return NULL;
}
}  // namespace

CHTTPClientConnection::CHTTPClientConnection( CHTTPClient *pClient, const HostLookup_t &key )
	: m_pClient( pClient ), m_key( key ), m_bHTTPS( !key.m_strTLSHost.IsEmpty() )
{}

CHTTPClientConnection::~CHTTPClientConnection() = default;

bool CHTTPClientConnection::BIsServing( const CHTTPRequestHandle *pHandle ) const
{
	const CHTTPRequestHandle *pHop = m_pRequestHandle;
	while ( pHop && pHop != pHandle )
		pHop = pHop->m_pRedirectParent;
	return pHop != NULL;
}

bool CHTTPClientConnection::BIsConnected() const
{
	return CNet::BIsConnected( m_hConnection );
}

bool CHTTPClientConnection::BAsyncSendRequest( CHTTPRequestHandle *pHandle )
{
	AssertAs( m_eLife == k_EInPool, "!m_bAborted" );
	Assert( pHandle );
	if ( !pHandle )
		return false;

	LogHTTP( "Sending request for %s\n", DescribeForLog( *pHandle->AccessClientRequest() ).Get() );
	Assert( m_pRequestHandle == NULL );
	m_pRequestHandle = pHandle;
	RestartTimeout();

	if ( m_hConnection != k_hConnectionInvalid )
	{
		Assert( m_eConnectionState == k_EHTTPClientConnectionState_KEEPALIVE );
		AsyncSendCurrentRequest();
		return true;
	}

	Assert( m_eConnectionState == k_EHTTPClientConnectionState_CONNECTING );
	m_hConnection = CNet::AsyncConnectDefaultParser( k_EConnectionTypeTCP, this, &m_key.m_adrConnect, k_uNetFlagsHTTP );

	// Fail the request later. Otherwise this would start the next request of the queue, which would fail in the same
	// way, and so on, each inside the call of the one before.
	if ( m_hConnection == k_hConnectionInvalid )
		m_ScheduledAbort.Schedule( 1 );
	return true;
}

void CHTTPClientConnection::ConnectSucceeded( HConnection )
{
	AssertAs( m_eLife == k_EInPool, "!m_bDisconnecting" );
	RestartTimeout();
	m_bConnectedThisRequest = true;
	LogHTTP( "HTTP client connect completed\n" );
	if ( !m_pRequestHandle )
		return;

	Assert( m_eConnectionState == k_EHTTPClientConnectionState_CONNECTING );
	AsyncSendCurrentRequest();
}

void CHTTPClientConnection::ConnectFailed( HConnection, EResult )
{
	CLogger::Log(
		k_ELogGroupHTTPClient, k_ESpewMessage, 5, 5, "Aborting HTTP request because we received a ConnectFailed callback\n" );
	AbortConnection();
}

bool CHTTPClientConnection::BQueryUnused()
{
	Assert( false );
	return false;
}

void CHTTPClientConnection::OnTransportReady( HConnection, const netadr_t *, const netadr_t * )
{
	Assert( false );
}

// Does the next step for the current request: asks the proxy for a tunnel, starts the TLS handshake, or sends the
// request.
void CHTTPClientConnection::AsyncSendCurrentRequest()
{
	Assert( m_pRequestHandle->AccessClientRequest() );
	m_eConnectionState = k_EHTTPClientConnectionState_SENDINGREQUEST;
	RestartTimeout();

	if ( m_bHTTPS && !m_bHTTPSTunnelCompleted && m_key.m_adrConnect != m_key.m_adrTarget )
		return RequestTunnel();
	if ( m_bHTTPS && !m_pSSLConnection )
		return StartHandshake();

	m_bCertificateHostMatched = m_bHTTPS && BCertificateCoversHost();
	if ( m_bHTTPS && !m_bCertificateHostMatched )
	{
		LogHTTP( "Aborting HTTP request due to lack of SSL certificate verification\n" );
	}
	else
	{
		CUtlBuffer bufHead( 0, k_cubRequestHeadInitial );
		GetRequest().SerializeRequestHead( bufHead );
		if ( BSendRequestHeadAndBody( bufHead ) )
			return AwaitResponse();

		// The server has closed the idle connection, but ConnectionDisconnected has not been called yet.
		if ( BMayRetryRequest() )
			return Close( k_EClosing );
	}

	// Later, because the caller may be CHTTPClient::SendRequest, and the request has no handler yet.
	LogHTTP( "Aborting HTTP request because !bSent\n" );
	m_ScheduledAbort.Schedule( 1 );
}

void CHTTPClientConnection::RequestTunnel()
{
	LogHTTP( "Need to establish HTTPS Tunnel through proxy, sending CONNECT request\n" );
	CUtlString strTarget = GetRequest().GetHostname();
	if ( !strchr( strTarget, ':' ) )
		strTarget += ":443";
	CUtlString strHead;
	strHead.Format( "CONNECT %s HTTP/1.1\r\nHost: %s\r\n\r\n", strTarget.Get(), strTarget.Get() );

	RestartTimeout( k_nTunnelTimeoutFactor );
	if ( !BSend( strHead.Get(), strHead.Length() ) )
	{
		CLogger::Log( k_ELogGroupHTTPClient, k_ESpewMessage, 4, 4,
			"Aborting HTTP request because BAsyncSend() failed (AsyncSendCurrentRequest)" );
		return AbortConnection();
	}
	m_bTunnelRequested = true;
	AwaitResponse();
}

void CHTTPClientConnection::StartHandshake()
{
	Assert( m_pSSLConnection == NULL );
	m_eConnectionState = k_EHTTPClientConnectionState_HANDSHAKING;
	m_pSSLConnection = AdoptRef(
		new COpenSSLConnection( this, k_ESSLConnectionType_Client, m_key.m_pSSLContext, m_pClient->GetTLSThreadPool() ) );
	m_pSSLConnection->SetServerName( m_key.m_strTLSHost );
	m_pSSLConnection->StartHandshake();
}

// Called on a pool thread. The names of the first certificate are checked on the main loop, before each request. If the
// server renegotiates, a request may already be in progress, so the names are checked here.
bool CHTTPClientConnection::BVerifyCertificate( COpenSSLConnection *, const COpenSSLCertificate *pCert )
{
	if ( std::exchange( m_bCertificateSeen, true ) )
	{
		CUtlVector< CUtlString > vecNames;
		return pCert->BGetHostNames( vecNames ) && FindNameCovering( vecNames, m_key.m_strTLSHost );
	}

	Assert( m_eConnectionState == k_EHTTPClientConnectionState_HANDSHAKING );
	return pCert->BGetHostNames( m_vecCertificateNames );
}

void CHTTPClientConnection::OnSSLHandshakeComplete()
{
	Assert( m_eConnectionState == k_EHTTPClientConnectionState_HANDSHAKING );
	AssertAs( m_eLife == k_EInPool, "!m_bDisconnecting" );
	if ( m_eLife == k_EInPool )
		AsyncSendCurrentRequest();
}

bool CHTTPClientConnection::BCertificateCoversHost() const
{
	if ( !m_pSSLConnection->BIsPeerVerified() )
		return false;

	const char *pchHost = m_key.m_strTLSHost;
	const char *pchName = FindNameCovering( m_vecCertificateNames, pchHost );
	if ( pchName )
		LogHTTP( "SSL certificate hostname '%s' matches HTTPS request host '%s'\n", pchName, pchHost );
	else
		LogHTTP( "SSL certificate does not match HTTPS request host '%s'\n", pchHost );
	return pchName != NULL;
}

bool CHTTPClientConnection::BSendRequestHeadAndBody( const CUtlBuffer &bufHead )
{
	if ( !BSend( bufHead.Base(), bufHead.TellPut() ) )
		return false;
	m_cubBodyLeft = GetRequest().GetBody().TellPut();
	return BSendBody();
}

// Sends the next piece of the body. CNet would copy a large body as a whole, and close the connection if too much data waits
// there. After a failure the rest is not sent: the connection is closing, but a response may still arrive.
bool CHTTPClientConnection::BSendBody()
{
	const CUtlBuffer &bufBody = GetRequest().GetBody();
	const uint8 *pubRest = static_cast< const uint8 * >( bufBody.Base() ) + bufBody.TellPut() - m_cubBodyLeft;
	const uint32 cubPiece = std::min( m_cubBodyLeft, k_cubBodyPiece );
	const bool bSent = BSend( pubRest, cubPiece );
	m_cubBodyLeft = bSent ? m_cubBodyLeft - cubPiece : 0;
	return bSent;
}

// Each piece that has left counts as activity, since nothing is received during an upload.
bool CHTTPClientConnection::BContinueBody()
{
	const bool bEncrypting = m_pSSLConnection && m_pSSLConnection->BHasPendingWork();
	if ( m_cubBodyLeft == 0 || bEncrypting || CNet::BHasQueuedSends( m_hConnection ) )
		return false;

	RestartTimeout();
	return BSendBody();
}

// Sends the bytes in pieces that CNet accepts.
bool CHTTPClientConnection::BSend( const void *pubData, uint32 cubData )
{
	if ( m_pSSLConnection )
		return m_pSSLConnection->BAsyncSend( pubData, cubData );

	for ( std::string_view rest( static_cast< const char * >( pubData ), cubData ); !rest.empty(); )
	{
		std::string_view piece = rest.substr( 0, k_cubMaxExpectedMsgDataSize );
		if ( !CNet::BAsyncSend( k_EMsgNonStdMsgHTTPClient, m_hConnection, piece.data(), piece.size() ) )
			return false;
		rest.remove_prefix( piece.size() );
	}
	return true;
}

bool CHTTPClientConnection::BSendEncryptedData( const void *pubData, uint32 cubData )
{
	if ( CNet::BAsyncSend( k_EMsgNonStdMsgHTTPClient, m_hConnection, pubData, cubData ) )
		return true;

	// If the server has closed the idle connection, the request is sent again on another one when that is reported.
	if ( !m_pSSLConnection->BConnectionHasShutdown() && !BMayRetryRequest() )
	{
		LogHTTP( "Unable to send encrypted SSL data over connection\n" );
		AbortConnection();
	}
	return false;
}

void CHTTPClientConnection::AwaitResponse()
{
	m_parser.BeginResponse( m_pRequestHandle, m_bTunnelRequested );
	m_eConnectionState = m_parser.GetState();
}

void CHTTPClientConnection::RecvPkt( CNetPacket *pPacket )
{
	RestartTimeout();
	if ( m_pSSLConnection )
		m_pSSLConnection->RecvPkt( pPacket );
	else
		RecvPlaintext( pPacket->PubData(), pPacket->CubData() );
}

int64 CHTTPClientConnection::CubRecvBacklog()
{
	return m_pSSLConnection ? m_pSSLConnection->CubRecvBacklog() : 0;
}

void CHTTPClientConnection::RecvPlaintext( const void *pubData, uint32 cubData )
{
	if ( cubData == 0 || !m_pRequestHandle )
		AbortConnection();
	else
		RecvHTTPResponseData( pubData, cubData );
}

void CHTTPClientConnection::RecvHTTPResponseData( const void *pubData, uint32 cubData )
{
	ConnectionRef_t pHeld = this;
	CRefPtr< CHTTPRequestHandle > pHandle = m_pRequestHandle;
	RestartTimeout();
	if ( IHTTPRequestHandler *pHandler = pHandle->GetRequestHandler() )
		pHandler->OnBytesReceived( pHandle, cubData );
	if ( BIsDestroyed() )
		return;

	// Data that arrives together with the handshake stays in the parser until the server has been verified and the
	// request sent.
	m_parser.Receive( { static_cast< const char * >( pubData ), cubData } );
	if ( m_eConnectionState < k_EHTTPClientConnectionState_WAITING_RESPONSELINE_VERSION )
		return;

	CHTTPResponseParser::EProgress eProgress = m_parser.Parse();
	if ( eProgress == CHTTPResponseParser::k_EHeadComplete )
	{
		OnHeadComplete();
		if ( BIsDestroyed() )
			return;
		eProgress = m_parser.Parse();
	}

	m_eConnectionState = m_parser.GetState();
	if ( eProgress == CHTTPResponseParser::k_EFailed )
		return AbortConnection();

	StreamBodyData();
	if ( eProgress == CHTTPResponseParser::k_EResponseComplete && !BIsDestroyed() )
		OnResponseComplete();
}

void CHTTPClientConnection::OnHeadComplete()
{
	CHTTPClientResponse *pResponse = m_pRequestHandle->AccessResponse();
	pResponse->SetCertificateHostMatched( m_bCertificateHostMatched );
	if ( !m_parser.BIsStreaming() )
		return;

	m_pRequestHandle->m_bStreamed = true;
	m_pStream = GetRequest().GetStreamingResponseHandler();
	m_pStream->OnHeadersReceived( m_pRequestHandle, pResponse->AccessResponseHeaders() );
}

void CHTTPClientConnection::StreamBodyData()
{
	CUtlBuffer &bufData = m_parser.AccessStreamedData();
	if ( !m_pStream || bufData.TellPut() == 0 )
		return;

	uint32 unOffset = m_parser.GetBodyBytes() - bufData.TellPut();
	m_pStream->OnBodyData( m_pRequestHandle, &bufData, unOffset );
	bufData.Clear();
}

void CHTTPClientConnection::EndStream()
{
	CRefPtr< IHTTPStreamingResponseHandler > pStream = std::move( m_pStream );
	if ( !pStream )
		return;

	CRefPtr< CHTTPRequestHandle > pHandle = m_pRequestHandle;
	m_parser.AccessStreamedData().Purge();
	AssertAs( pHandle->AccessResponse()->GetBody().TellPut() == 0,
		"m_pRequestHandle->AccessResponse()->GetBodyBuffer()->TellPut() == 0" );
	pStream->OnBodyComplete( pHandle, m_parser.GetBodyBytes() );
}

void CHTTPClientConnection::OnResponseComplete()
{
	if ( m_bTunnelRequested && m_pRequestHandle->AccessResponse()->GetStatusCode() == k_EHTTPStatusCode200OK )
		return OnTunnelEstablished();

	EndStream();
	if ( !BIsDestroyed() )
		CompleteRequest();
}

// Discards everything that the proxy has sent, so that it cannot become part of the server's response.
void CHTTPClientConnection::OnTunnelEstablished()
{
	LogHTTP( "HTTPS Tunnel established, proceeding to send actual HTTP request through OpenSSL\n" );
	Assert( m_bHTTPSTunnelCompleted == false );
	m_bTunnelRequested = false;
	m_bHTTPSTunnelCompleted = true;
	m_pRequestHandle->ResetResponse();
	m_parser.DiscardUnparsed();
	StartHandshake();
}

// First returns the connection to its pool, so that the next request is sent before this request's callbacks run.
void CHTTPClientConnection::CompleteRequest()
{
	// If the proxy has refused the tunnel, its response may have a body that was not read, and the next response would
	// begin with that. A server that has responded early still expects the rest of this request's body.
	bool bReusable = m_cubBodyLeft == 0 && !m_bTunnelRequested && m_eLife == k_EInPool && BIsConnected() &&
		( !m_pSSLConnection || m_pSSLConnection->BAcceptsSends() );
	bool bKeep = bReusable && m_pClient->GetKeepAliveSeconds() != 0 && m_parser.BServerKeepsConnection();

	m_cubBodyLeft = 0;
	CRefPtr< CHTTPRequestHandle > pHandle = std::move( m_pRequestHandle );
	pHandle->m_bTunnelRefused = m_bTunnelRequested;
	if ( bKeep )
	{
		SetTimeout( m_pClient->GetKeepAliveSeconds() * k_cMicroSecPerSecond );
		m_bConnectedThisRequest = false;
		m_eConnectionState = k_EHTTPClientConnectionState_KEEPALIVE;
		m_pClient->AddClientConnectionBackToPool( this );
	}
	else
	{
		CNet::AsyncDisconnect( m_hConnection );
	}

	pHandle->SetSucceeded( true );
	pHandle->DispatchRequest();
}

void CHTTPClientConnection::ConnectionDisconnected( HConnection, EResult eResult )
{
	Close( eResult == k_EResultRemoteDisconnect ? k_EClosedByServer : k_EClosing );
}

// The session has delivered everything.
void CHTTPClientConnection::OnSSLShutdown()
{
	ConnectionRef_t pHeld = this;
	LeavePool( k_EClosedByServer );
	FinishClose();
}

void CHTTPClientConnection::HandleSSLFailure( EResult eResult )
{
	LogHTTP( "Disconnecting HTTP connection due to SSL failure: %s(%d)\n", PchNameFromEResult( eResult ), eResult );
	AbortConnection();
}

void CHTTPClientConnection::OnActivityTimeout()
{
	if ( int64 cMicroSecLeft = -m_timeTimeout.GetMicroSecsPassed(); cMicroSecLeft > 0 )
		return m_ScheduledTimeout.Schedule( cMicroSecLeft );

	LogHTTP( "Aborting stale client HTTP connection due to timeout: %s - %X\n",
		NetAdrToString( CNet::GetRemoteAddress( m_hConnection ) ), m_hConnection );
	AbortConnection();
}

void CHTTPClientConnection::AbortConnection()
{
	LogHTTP( "Aborting client HTTP connection\n" );
	Destroy();
}

void CHTTPClientConnection::Close( ELife eEnd )
{
	ConnectionRef_t pHeld = this;
	LeavePool( eEnd );
	FinishCloseAfterTLS();
}

// A timer calls this again until the TLS session has delivered its remaining data.
void CHTTPClientConnection::FinishCloseAfterTLS()
{
	if ( !m_pSSLConnection || BIsDestroyed() )
		return FinishClose();
	if ( m_cTLSShutdownWaits == 0 )
		m_pSSLConnection->StartShutdown();

	int64 cWaitsMax = GetTimeoutSeconds() * k_cMicroSecPerSecond / k_cMicroSecTLSShutdownWait;
	if ( !m_pSSLConnection->BHasPendingWork() || m_cTLSShutdownWaits >= cWaitsMax )
		return FinishClose();
	m_cTLSShutdownWaits++;
	m_ScheduledFinish.Schedule( k_cMicroSecTLSShutdownWait );
}

// The request is sent again on another connection, is complete, or fails.
void CHTTPClientConnection::FinishClose()
{
	ConnectionRef_t pHeld = this;
	if ( BMayRetryRequest() )
	{
		m_pClient->AssignRequestToConnection( std::exchange( m_pRequestHandle, nullptr ) );
	}
	else if ( m_pRequestHandle && m_eLife == k_EClosedByServer && m_parser.BFinishAtClose() )
	{
		EndStream();
		if ( m_pRequestHandle )
			m_pRequestHandle->SetSucceeded( true );
	}
	Destroy();
}

// A server may close an idle connection at the moment when a request is sent on it. Such a request has not been
// processed, and can be sent again.
bool CHTTPClientConnection::BMayRetryRequest() const
{
	bool bUnanswered = m_eConnectionState == k_EHTTPClientConnectionState_SENDINGREQUEST ||
		m_eConnectionState == k_EHTTPClientConnectionState_WAITING_RESPONSELINE_VERSION;
	return m_pRequestHandle && bUnanswered && !m_bConnectedThisRequest;
}

// Only the first call sets m_eLife, so the first reason to end the connection counts.
void CHTTPClientConnection::LeavePool( ELife eEnd )
{
	m_cubBodyLeft = 0;
	if ( m_eLife != k_EInPool )
		return;
	m_eLife = eEnd;
	m_pClient->RemoveClientConnection( this );
}

// The request's callbacks are called last, when nothing refers to this connection any more.
void CHTTPClientConnection::Destroy()
{
	ConnectionRef_t pHeld = this;
	LeavePool( k_EClosing );
	if ( std::exchange( m_eLife, k_EDestroyed ) == k_EDestroyed )
		return;

	m_ScheduledFinish.Cancel();
	m_ScheduledTimeout.Cancel();
	m_ScheduledAbort.Cancel();
	if ( m_pSSLConnection )
		m_pSSLConnection->DetachCallback( this );
	if ( CNet::BIsValidConnection( m_hConnection ) )
	{
		CNet::BRemoveConnectionCallback( m_hConnection, this );
		CNet::AsyncDisconnect( m_hConnection );
		CNet::DestroyConnection( m_hConnection );
	}
	m_pClient->ReleaseClientConnection( this );

	if ( CRefPtr< CHTTPRequestHandle > pHandle = std::move( m_pRequestHandle ) )
		pHandle->DispatchRequest();
}

uint32 CHTTPClientConnection::GetTimeoutSeconds() const
{
	return m_pRequestHandle ? GetRequest().GetTimeoutSeconds() : k_cSecTimeoutWithoutRequest;
}

void CHTTPClientConnection::RestartTimeout( int64 nFactor )
{
	SetTimeout( GetTimeoutSeconds() * k_cMicroSecPerSecond * nFactor );
}

// Every packet moves the timeout. To save work, the timer is not moved; when it fires, OnActivityTimeout starts it
// again for the remaining time.
void CHTTPClientConnection::SetTimeout( int64 cMicroSeconds )
{
	m_timeTimeout.SetToServerTimePlus( cMicroSeconds );
	if ( !m_ScheduledTimeout.BIsScheduled() || m_timeTimeout.LTime() < m_ScheduledTimeout.GetTimeDue().LTime() )
		m_ScheduledTimeout.Schedule( cMicroSeconds );
}

void CHTTPClientConnection::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CHTTPClientConnection", this, pchName );
	ValidateOwned( m_key, m_parser, m_pRequestHandle );
	if ( m_pSSLConnection )
		ValidateOwned( *m_pSSLConnection );
	if ( m_eConnectionState != k_EHTTPClientConnectionState_HANDSHAKING )
		ValidateOwned( m_vecCertificateNames );
}
