#include "common/net/netconnection.h"

#include "common/log/logger.h"
#include "common/messages/netpacket.h"
#include "common/net/connectionworkitem.h"
#include "common/net/net_misc.h"
#include "common/net/netfilter.encryption.h"
#include "common/net/tls/opensslconnection.h"
#include "core0/memalloc.h"
#include "core1/utlbuffer.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"

#include <mutex>
#include <sys/socket.h>

namespace
{
// How long an orderly disconnect waits for the TLS session to shut down.
constexpr int k_cMaxDisconnectChecks = 6;
constexpr int64 k_cMicroSecDisconnectCheck = 10000;

// How long ConnectionDisconnected is delayed while a closed connection's TLS session still has work.
constexpr int k_cMaxCloseRetries = 5;
constexpr int64 k_cMicroSecCloseRetry = 20000;

// The callback of a connection whose owner has removed its own.
class CDummyCnxCallback final : public IConnectionCallback
{
public:
	void ConnectSucceeded( HConnection ) override {}
	void ConnectFailed( HConnection, EResult ) override {}
	void ConnectionDisconnected( HConnection, EResult ) override {}
	void RecvPkt( CNetPacket * ) override {}
};

constinit CDummyCnxCallback s_dummyCallback;

struct FlagConflict_t
{
	uint32 m_uFlags;  // any of these
	uint32 m_uExcluded;
	const char *m_pchReport;
};

constexpr uint32 k_uNetFlagsRawSend = k_uNetFlagRawStream | k_uNetFlagRawStreamSend;

constexpr FlagConflict_t k_rgFlagConflicts[] = {
	{ k_uNetFlagSSL, k_uNetFlagAuthenticate,
		"Cannot use netfilter based auth with SSL, setup SSL based auth in your INetSSLConnectionCallback" },
	{ k_uNetFlagSSL, k_uNetFlagEncrypt,
		"Cannot use netfilter based encryption with SSL, setup SSL based encryption in your INetSSLConnectionCallback" },
	{ k_uNetFlagsRawSend, k_uNetFlagAuthenticate, "Cannot use authentication with raw stream connection" },
	{ k_uNetFlagsRawSend, k_uNetFlagEncrypt, "Cannot use encryption with raw stream connection" },
};

void CheckFlags( uint32 uNetFlags, EConnectionType eType )
{
	for ( const FlagConflict_t &conflict : k_rgFlagConflicts )
		AssertMsg( !( uNetFlags & conflict.m_uFlags ) || !( uNetFlags & conflict.m_uExcluded ), "%s", conflict.m_pchReport );
	AssertMsg( !( uNetFlags & k_uNetFlagsRawSend ) || eType == k_EConnectionTypeTCP, "Raw stream mode only supported for TCP connections" );
	AssertMsg( !( uNetFlags & k_uNetFlagAuthenticate ), "Authenticated connections only supported in server build" );
}
}  // namespace

struct CNetConnection::SSLConnectionData_t
{
	ISSLConnection *m_pSSLConnection = NULL;  // holds a reference
	CUtlBuffer m_bufSSLRecv;                  // plaintext that is not a whole message yet
	bool m_bFramingFailed = false;
	int m_cDisconnectChecks = 0;
	int m_cCloseRetries = 0;

	std::mutex m_mutexCallback;  // guards the next two members, which the pool thread reads
	INetSSLConnectionCallback *m_pSSLCallback = NULL;
	bool m_bOwnerWithdrawn = false;
};

CNetConnection::CNetConnection()
	: m_ScheduledDisconnectCheck( this, &CNetConnection::ContinueAsyncDisconnect ),
	  m_ScheduledFinishClose( this, &CNetConnection::FinishClose )
{}

CNetConnection::~CNetConnection()
{
	DetachSSLSession();
	while ( m_pNetFilter )
		delete std::exchange( m_pNetFilter, m_pNetFilter->m_pNetFilterNext );
}

void CNetConnection::Init( const ConnectionSetup_t &setup )
{
	IConnectionCallback *pConnectionCallback = setup.m_pConnectionCallback;
	Assert( pConnectionCallback );
	CheckFlags( setup.m_uNetFlags, GetConnectionType() );

	m_hConnection = setup.m_hConnection;
	m_EConnectionMode = setup.m_eMode;
	m_pConnectionCallback = pConnectionCallback ? pConnectionCallback : &s_dummyCallback;
	m_uNetFlags = setup.m_uNetFlags;
	m_pKeyCallback = setup.m_pKeyCallback;
	m_pStreamParser = setup.m_pStreamParser;
	m_EConnectionState = k_EConnectionStateUnconnected;

	if ( m_uNetFlags & k_uNetFlagSSL )
		InitSSL( setup.m_pSSLCallback );
	OnPriorityChanged( m_nPriority, 0 );
	if ( m_uNetFlags & k_uNetFlagEncrypt )
		AddNetFilter( new CNetFilterEncryption );
}

void CNetConnection::InitSSL( INetSSLConnectionCallback *pSSLCallback )
{
	AssertMsg( pSSLCallback, "Must pass a INetSSLConnectionCallback if using SSL" );
	m_pSSLConnectionData = std::make_unique< SSLConnectionData_t >();
	m_pSSLConnectionData->m_pSSLCallback = pSSLCallback;

	COpenSSLContext *pContext = pSSLCallback ? pSSLCallback->GetSSLContext() : NULL;
	if ( pContext && CNet::GetWorkThreadPool() )
		m_pSSLConnectionData->m_pSSLConnection =
			new COpenSSLConnection( this, pContext->GetType(), pContext, CNet::GetWorkThreadPool() );
}

ISSLConnection *CNetConnection::GetSSLSession() const
{
	return m_pSSLConnectionData ? m_pSSLConnectionData->m_pSSLConnection : NULL;
}

void CNetConnection::DetachSSLSession()
{
	if ( ISSLConnection *pSession = GetSSLSession() )
	{
		pSession->DetachCallback( this );
		pSession->Release();
		m_pSSLConnectionData->m_pSSLConnection = NULL;
	}
}

void CNetConnection::SetAddresses( const netadr_t &adrRemote, const netadr_t &adrLocal )
{
	m_adrRemote = adrRemote;
	m_adrLocal = adrLocal;
	if ( m_adrLocal.port == 0 )
		m_adrLocal.ip = 0;
}

void CNetConnection::InitFromAcceptedSocket( int hSocket, const netadr_t &adrRemote )
{
	m_hSocket = hSocket;
	m_bOwnsSocket = GetConnectionType() == k_EConnectionTypeTCP;
	m_adrRemote = adrRemote;
	m_adrLocal.SetFromSocket( hSocket );
	m_EConnectionState = k_EConnectionStateConnected;
	m_timeLastRecv.SetToServerTime();
}

void CNetConnection::OnConnectionSucceeded()
{
	ZPROF_SCOPE( "CNetConnection::OnConnectionSucceeded", Network );
	Assert( m_EConnectionState == k_EConnectionStateConnecting );
	m_EConnectionState = k_EConnectionStateConnected;
	m_adrLocal.SetFromSocket( m_hSocket );

	// The socket that UDP connections share is bound to all addresses of the machine.
	if ( m_adrLocal.ip == 0 )
		m_adrLocal.ip = GetLocalIPTowards( m_adrRemote );
	m_timeLastRecv.SetToServerTime();
	m_pConnectionCallback->ConnectSucceeded( m_hConnection );
}

void CNetConnection::OnConnectFailure( EResult eReason )
{
	ZPROF_SCOPE( "CNetConnection::OnConnectFailure", Network );
	Assert( m_EConnectionState == k_EConnectionStateConnecting );
	CloseSocket();
	m_pConnectionCallback->ConnectFailed( m_hConnection, eReason );
}

bool CNetConnection::BIsConnected() const
{
	for ( const CNetFilter *pFilter = m_pNetFilter; pFilter; pFilter = pFilter->m_pNetFilterNext )
	{
		if ( !pFilter->BIsHandshakeComplete() )
			return false;
	}
	return m_EConnectionState == k_EConnectionStateConnected;
}

bool CNetConnection::BAsyncSend( const void *pubData, uint32 cubData, bool bDatagram )
{
	if ( !BIsConnected() )
		return false;

	uint32 cubMax = bDatagram ? k_cubMaxDatagramSize : k_cubMaxExpectedMsgDataSize;
	if ( cubData > cubMax )
	{
		AssertMsg( false, "CNetConnection::BAsyncSend: data size of %d bytes exceeds max of %d, failing send", cubData, cubMax );
		return false;
	}

	if ( m_uNetFlags & k_uNetFlagSSL )
		return BAsyncSendThroughSSL( pubData, cubData, bDatagram );
	if ( m_pNetFilter )
		return m_pNetFilter->BAsyncSend( pubData, cubData, bDatagram );
	return BInternalAsyncSend( pubData, cubData, bDatagram );
}

bool CNetConnection::BAsyncSendThroughSSL( const void *pubData, uint32 cubData, bool bDatagram )
{
	AssertMsgOnce( !bDatagram, "Can't use datagrams with SSL connections, SSL requires reliability." );

	ISSLConnection *pSession = GetSSLSession();
	if ( !pSession || !pSession->BAcceptsSends() )
		return false;

	if ( GetConnectionType() == k_EConnectionTypeTCP && !( m_uNetFlags & k_uNetFlagsRawSend ) )
	{
		StreamFrameHeader_t header{ cubData };
		pSession->BAsyncSend( &header, sizeof( header ) );
	}
	return pSession->BAsyncSend( pubData, cubData );
}

bool CNetConnection::BAsyncUnbufferedSend( const void *pubData, uint32, IUnbufferedSendCallback *pCallback )
{
	Assert( false );
	pCallback->OnUnbufferedSendComplete( m_hConnection, k_EResultIOFailure, pubData );
	return false;
}

bool CNetConnection::BSendEncryptedData( const void *pubData, uint32 cubData )
{
	if ( BInternalAsyncSend( pubData, cubData, false ) )
		return true;

	// While a connection is closing, the TLS session's last data may come too late. That is not an error.
	if ( m_EConnectionState == k_EConnectionStateConnected )
		AssertOnce( m_pSSLConnectionData->m_pSSLConnection->BConnectionHasShutdown() );
	return false;
}

void CNetConnection::DeliverPacket( CNetPacket *pPacket )
{
	if ( !( m_uNetFlags & k_uNetFlagSSL ) )
		m_pConnectionCallback->RecvPkt( pPacket );
	else if ( ISSLConnection *pSession = GetSSLSession() )
		pSession->RecvPkt( pPacket );
}

void CNetConnection::DeliverBytes( const void *pubData, uint32 cubData, void *pubNetworkBuffer )
{
	CNetPacket *pPacket = CNet::AllocNetPacket();
	pPacket->Init( m_hConnection, pubData, cubData, pubNetworkBuffer );
	m_timeLastRecv.SetToServerTime();
	DeliverPacket( pPacket );
	pPacket->Release();
}

int64 CNetConnection::CubRecvBacklog()
{
	ISSLConnection *pSession = GetSSLSession();
	return ( pSession ? pSession->CubRecvBacklog() : 0 ) + m_pConnectionCallback->CubRecvBacklog();
}

void CNetConnection::RecvPlaintext( const void *pubData, uint32 cubData )
{
	Assert( m_pSSLConnectionData );
	if ( ( m_uNetFlags & ( k_uNetFlagRawStream | k_uNetFlagRawStreamRecv ) ) || GetConnectionType() == k_EConnectionTypeUDP )
	{
		OnParsedMessage( pubData, cubData );
		return;
	}

	SSLConnectionData_t &ssl = *m_pSSLConnectionData;
	if ( ssl.m_bFramingFailed )
		return;
	ssl.m_bFramingFailed = !BParseStreamMessages(
		static_cast< const uint8 * >( pubData ), cubData, ssl.m_bufSSLRecv, m_pStreamParser, this, GetRecvChunkSize() );
	if ( ssl.m_bFramingFailed )
		AsyncDisconnect();
}

// The packet refers to the plaintext, and copies it only if the owner adds a reference.
void CNetConnection::OnParsedMessage( const void *pubData, uint32 cubData )
{
	CNetPacket *pPacket = CNet::AllocNetPacket();
	pPacket->Init( m_hConnection, pubData, cubData );
	m_pConnectionCallback->RecvPkt( pPacket );
	pPacket->Release();
}

void CNetConnection::HandleSSLFailure( EResult )
{
	CLogger::Log( k_ELogGroupNetwork, k_ESpewMessage, 4, 4, "Disconnecting due to HandleSSLFailure()\n" );
	CNet::ImmediateDisconnect( m_hConnection );
}

bool CNetConnection::BVerifyCertificate( COpenSSLConnection *pSession, const COpenSSLCertificate *pCertificate )
{
	AssertMsg( m_pSSLConnectionData, "CNetConnection::BVerifyCertificate called with no SSL data" );
	if ( !m_pSSLConnectionData )
		return false;

	SSLConnectionData_t &ssl = *m_pSSLConnectionData;
	std::lock_guard lock( ssl.m_mutexCallback );
	AssertMsg( ssl.m_pSSLCallback || ssl.m_bOwnerWithdrawn,
		"CNetConnection::BVerifyCertificate called with no SSL callback, but we still have base Net callback!" );
	return ssl.m_pSSLCallback && ssl.m_pSSLCallback->BVerifyCertificate( this, pSession, pCertificate );
}

bool CNetConnection::AsyncDisconnect()
{
	ContinueAsyncDisconnect();
	return true;
}

void CNetConnection::ContinueAsyncDisconnect()
{
	if ( BDeferDisconnectForSSL() )
		return;
	BQueueForConnection< "CNetConnectionAsyncDisconnectWorkItem" >(
		m_hConnection, k_cTwoPasses, []( CNetConnection *pConnection ) { pConnection->BStartDisconnect(); } );
}

bool CNetConnection::BDeferDisconnectForSSL()
{
	ISSLConnection *pSession = GetSSLSession();
	if ( !pSession || pSession->BConnectionHasShutdown() || m_pSSLConnectionData->m_cDisconnectChecks >= k_cMaxDisconnectChecks )
		return false;

	if ( m_pSSLConnectionData->m_cDisconnectChecks++ == 0 )
		pSession->StartShutdown();
	m_ScheduledDisconnectCheck.Schedule( k_cMicroSecDisconnectCheck );
	return true;
}

void CNetConnection::OnSSLShutdown()
{
	if ( !m_ScheduledDisconnectCheck.BIsScheduled() )
		return;
	m_ScheduledDisconnectCheck.Cancel();
	ContinueAsyncDisconnect();
}

void CNetConnection::NotifyDisconnect( EResult eReason )
{
	if ( m_EConnectionState == k_EConnectionStateUnconnected )
		return;
	BQueueForConnection< "CNetConnectionOnDisconnectWorkItem" >(
		m_hConnection, k_cOnePass, [=]( CNetConnection *pConnection ) { pConnection->CloseConnection( eReason ); } );
}

void CNetConnection::CloseConnection( EResult eReason )
{
	if ( m_EConnectionState == k_EConnectionStateUnconnected || m_ScheduledFinishClose.BIsScheduled() )
		return;

	m_eDisconnectReason = eReason;
	if ( !BSSLHasPendingWork() )
	{
		FinishClose();
		return;
	}

	GetSSLSession()->StartShutdown();
	m_pSSLConnectionData->m_cCloseRetries = 0;
	m_ScheduledFinishClose.Schedule( k_cMicroSecCloseRetry );
}

bool CNetConnection::BSSLHasPendingWork() const
{
	return GetSSLSession() && GetSSLSession()->BHasPendingWork();
}

void CNetConnection::FinishClose()
{
	CloseSocket();
	Assert( INVALID_SOCKET == m_hSocket );

	// The owner must receive the data that is still being decrypted before it is told of the disconnect.
	if ( BSSLHasPendingWork() && m_pSSLConnectionData->m_cCloseRetries++ < k_cMaxCloseRetries )
		m_ScheduledFinishClose.Schedule( k_cMicroSecCloseRetry );
	else
		m_pConnectionCallback->ConnectionDisconnected( m_hConnection, m_eDisconnectReason );
}

void CNetConnection::CloseSocket()
{
	if ( m_bOwnsSocket && m_hSocket != INVALID_SOCKET )
	{
		CNet::UnwatchSocket( m_hSocket );
		CloseSocketIfValid( m_hSocket );
	}
	m_hSocket = INVALID_SOCKET;
	m_EConnectionState = k_EConnectionStateUnconnected;
}

bool CNetConnection::BSetLingerOff()
{
	linger noLinger = { .l_onoff = 1, .l_linger = 0 };
	return m_hSocket != INVALID_SOCKET && setsockopt( m_hSocket, SOL_SOCKET, SO_LINGER, &noLinger, sizeof( noLinger ) ) == 0;
}

void CNetConnection::SetPriority( int nPriority )
{
	OnPriorityChanged( nPriority, m_nPriority );
	m_nPriority = nPriority;
}

void CNetConnection::AddToPolling()
{
	if ( ++m_cRefCountPolling == 1 )
		CNet::AddToPollList( m_hConnection );
}

void CNetConnection::RemoveFromPolling()
{
	Assert( m_cRefCountPolling > 0 );
	if ( --m_cRefCountPolling == 0 )
		CNet::RemoveFromPollList( m_hConnection );
}

int CNetConnection::AddToWakeUpList( CSTime timeWakeUp )
{
	return CNet::AddToWakeUpList( m_hConnection, timeWakeUp );
}

void CNetConnection::RemoveFromWakeUpList( int hWakeup )
{
	CNet::RemoveFromWakeUpList( hWakeup );
}

bool CNetConnection::WakeUp()
{
	bool bResult = false;
	for ( CNetFilter *pFilter = m_pNetFilter; pFilter; pFilter = pFilter->m_pNetFilterNext )
		bResult |= pFilter->BOnWakeUp();
	return bResult;
}

void CNetConnection::AddNetFilter( CNetFilter *pNetFilter )
{
	Assert( pNetFilter );
	if ( !pNetFilter )
		return;
	pNetFilter->SetNetConnection( this );
	pNetFilter->m_pNetFilterNext = std::exchange( m_pNetFilter, pNetFilter );
}

bool CNetConnection::RemoveNetFilter( CNetFilter *pNetFilter )
{
	Assert( pNetFilter );
	Assert( m_pNetFilter );
	for ( CNetFilter **ppLink = &m_pNetFilter; *ppLink; ppLink = &( *ppLink )->m_pNetFilterNext )
	{
		if ( *ppLink == pNetFilter )
		{
			*ppLink = std::exchange( pNetFilter->m_pNetFilterNext, nullptr );
			return true;
		}
	}
	return false;
}

bool CNetConnection::BHasNetFilter( const CNetFilter *pNetFilter ) const
{
	const CNetFilter *pFilter = m_pNetFilter;
	while ( pFilter && pFilter != pNetFilter )
		pFilter = pFilter->m_pNetFilterNext;
	return pFilter != NULL;
}

bool CNetConnection::BRemoveConnectionCallback( IConnectionCallback *pConnectionCallback )
{
	bool bRemoved = false;
	auto RemoveFrom = [&]( IConnectionCallback *&pCallback ) {
		if ( pCallback != pConnectionCallback )
			return;
		pCallback = &s_dummyCallback;
		bRemoved = true;
	};

	RemoveFrom( m_pConnectionCallback );
	for ( CNetFilter *pFilter = m_pNetFilter; pFilter; pFilter = pFilter->m_pNetFilterNext )
		RemoveFrom( pFilter->m_pConnectionCallbackOrig );

	if ( bRemoved )
		BWithdrawFromSSL( true );
	return bRemoved;
}

bool CNetConnection::BRemoveSSLConnectionCallback()
{
	return BWithdrawFromSSL( false );
}

bool CNetConnection::BWithdrawFromSSL( bool bOwnerToo )
{
	if ( !m_pSSLConnectionData )
		return false;

	std::lock_guard lock( m_pSSLConnectionData->m_mutexCallback );
	m_pSSLConnectionData->m_pSSLCallback = NULL;
	m_pSSLConnectionData->m_bOwnerWithdrawn |= bOwnerToo;
	return true;
}

// The last filter has the pointer to the owner's callback.
IConnectionCallback *CNetConnection::ReplaceConnectionCallback( IConnectionCallback *pConnectionCallback )
{
	IConnectionCallback **ppOwner = &m_pConnectionCallback;
	for ( CNetFilter *pFilter = m_pNetFilter; pFilter; pFilter = pFilter->m_pNetFilterNext )
		ppOwner = &pFilter->m_pConnectionCallbackOrig;

	IConnectionCallback *pOldCallback = std::exchange( *ppOwner, pConnectionCallback );
	Assert( pOldCallback );
	Assert( pOldCallback != pConnectionCallback );
	return pOldCallback;
}

void CNetConnection::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CNetConnection", this, pchName );
	for ( CNetFilter *pFilter = m_pNetFilter; pFilter; pFilter = pFilter->m_pNetFilterNext )
		validator.ClaimMemory( pFilter );
	if ( !m_pSSLConnectionData )
		return;

	validator.ClaimMemory( m_pSSLConnectionData.get() );
	ValidateOwned( m_pSSLConnectionData->m_bufSSLRecv );
	if ( ISSLConnection *pSession = GetSSLSession() )
		pSession->Validate( validator, "m_pSSLConnectionData->m_pSSLConnection" );
}
