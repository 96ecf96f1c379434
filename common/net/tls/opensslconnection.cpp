// The part of a TLS session that runs on the owner's thread. It queues work and delivers results.

#include "common/net/tls/opensslconnection.h"

#include "common/jobs/job.h"
#include "common/jobs/jobmgr.h"
#include "common/jobs/workthreadpool.h"
#include "common/messages/netpacket.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"

#include <openssl/ssl.h>

namespace
{
// Larger buffers are freed, but only after a while. To allocate new memory for every run of a download would cost as
// much time as the decryption.
constexpr int k_cubBufferKept = 32768;
constexpr int64 k_cMicroSecLargeBufferKept = 150000;

// Returns the name for the handshake: without port and final dot, and empty for an address.
CUtlString ServerNameOf( std::string_view host )
{
	std::string_view name = host.substr( 0, host.find( ':' ) );
	if ( name.starts_with( '[' ) || name.find_first_not_of( "0123456789." ) == name.npos )
		return {};
	if ( name.ends_with( '.' ) )
		name.remove_suffix( 1 );
	return CUtlString( name );
}
}  // namespace

// Runs OpenSSL once. The item's reference keeps the session alive during the callbacks, even if the owner releases it
// there.
class CWorkItemRunSSLConnection : public CNamedWorkItem< "CWorkItemRunSSLConnection" >
{
public:
	explicit CWorkItemRunSSLConnection( COpenSSLConnection *pConnection ) : m_pConnection( pConnection )
	{
		m_pConnection->AddRef();
	}

	bool ThreadProcess( CWorkThread * ) override
	{
		m_pConnection->ThreadedRunSSL();
		return true;
	}

	bool DispatchCompletedWorkItem( CJobMgr * ) override
	{
		m_pConnection->OnThreadedWorkItemCompleted( GetSequenceNumber() );
		return true;
	}

private:
	~CWorkItemRunSSLConnection() override { m_pConnection->Release(); }

	COpenSSLConnection *const m_pConnection;
};

COpenSSLConnection::COpenSSLConnection(
	ISSLConnectionCallback *pCallback, ESSLConnectionType eType, COpenSSLContext *pContext, CWorkThreadPool *pPool )
	: m_pSSLContext( pContext ), m_pWorkThreadPool( pPool ), m_bServer( eType == k_ESSLConnectionType_Server ),
	  m_pConnectionCallback( pCallback )
{
	ZPROF_SCOPE( "COpenSSLConnection::COpenSSLConnection", Network );
	Assert( eType == k_ESSLConnectionType_Server || eType == k_ESSLConnectionType_Client );
	m_pSSLContext->AddRef();
	if ( !BCreateSSL() )
		m_eResultRunSSL = k_EResultFail;
}

bool COpenSSLConnection::BCreateSSL()
{
	m_pSSL = SSL_new( m_pSSLContext->GetSSLCtx() );
	if ( !m_pSSL )
		return false;

	SSL_set_bio( m_pSSL, CreateSourceBIO(), CreateSinkBIO() );
	if ( m_bServer )
		SSL_set_accept_state( m_pSSL );
	else
		SSL_set_connect_state( m_pSSL );

	// This must not fail. If the verify callback did not find the session, it would accept any certificate without
	// asking the owner.
	return SSL_set_ex_data( m_pSSL, COpenSSLWrapper::GetContextExDataIndex(), m_pSSLContext ) &&
		SSL_set_ex_data( m_pSSL, COpenSSLWrapper::GetConnectionExDataIndex(), this );
}

COpenSSLConnection::~COpenSSLConnection()
{
	WakeJobsWaitingOnSends();
	SSL_free( m_pSSL );
	m_pSSLContext->Release();

	for ( CUtlBuffer *pBuf; m_queuePendingWrites.PopItem( &pBuf ); )
		delete pBuf;
	for ( CUtlBuffer *pBuf : m_listThreadBufDataToWrite )
		delete pBuf;
}

void COpenSSLConnection::SetServerName( const char *pchHost )
{
	Assert( m_ulRunQueued == 0 );
	CUtlString strName = ServerNameOf( pchHost );
	if ( m_ulRunQueued == 0 && m_pSSL && !strName.IsEmpty() )
		SSL_set_tlsext_host_name( m_pSSL, strName.Get() );
}

void COpenSSLConnection::DetachCallback( ISSLConnectionCallback *pCallback )
{
	Assert( pCallback == m_pConnectionCallback || m_pConnectionCallback == NULL );
	std::lock_guard lock( m_mutexCallback );
	m_pConnectionCallback = NULL;
}

bool COpenSSLConnection::BOwnerAcceptsCertificate( const COpenSSLCertificate &certificate )
{
	std::lock_guard lock( m_mutexCallback );
	return !m_pConnectionCallback || m_pConnectionCallback->BVerifyCertificate( this, &certificate );
}

void COpenSSLConnection::StartHandshake()
{
	if ( !BRunInFlight() )
		Assert( !m_bConnectionIsInit );
	QueueRunSSL();
}

void COpenSSLConnection::RecvPkt( CNetPacket *pNetPacket )
{
	ZPROF_SCOPE( "COpenSSLConnection::RecvPkt", Network );
	if ( m_bShutdownRequested || m_bShutdownSeen )
		return;

	Assert( pNetPacket->CubData() > 0 );
	if ( !BHasFailed() )
	{
		std::lock_guard lock( m_mutexPendingCiphertext );
		m_bufPendingCiphertext.Put( pNetPacket->PubData(), pNetPacket->CubData() );
		m_cubRecvBacklog += pNetPacket->CubData();
	}
	QueueRunSSL();
}

bool COpenSSLConnection::BAsyncSend( const void *pubData, uint32 cubData )
{
	ZPROF_SCOPE( "COpenSSLConnection::BAsyncSend", Network );
	if ( m_bShutdownRequested )
	{
		static bool s_bReported = false;
		AssertMsg( std::exchange( s_bReported, true ), "COpenSSLConnection(%c%p) BAsyncSend after shutdown", GetRoleLetter(), this );
		return false;
	}
	if ( m_bShutdownSeen || cubData > INT32_MAX )
		return false;

	// TLS cannot send 0 bytes: SSL_write would return an error.
	if ( cubData == 0 )
		return true;

	auto pBuf = std::make_unique< CUtlBuffer >();
	pBuf->Put( pubData, cubData );
	if ( !pBuf->IsValid() )
		return false;

	// Count the buffer before it is queued, because a running pool thread may take it at once.
	m_nBuffersQueuedForSSL++;
	m_nWritesPending++;
	m_queuePendingWrites.PushItem( pBuf.release() );
	QueueRunSSL();
	return true;
}

bool COpenSSLConnection::BYieldingWaitForSendsToComplete( CJobMgr *pJobMgr, int64 cMicroSecTimeout )
{
	if ( m_nWritesPending == 0 )
		return true;
	if ( !BRunInFlight() && BHasEnded() )
		return false;

	CJob &job = GJobCur();
	m_listJobsToWakeOnSendsComplete.AddToTail( { job.GetJobID(), pJobMgr } );
	m_SendsTimeout.Schedule( cMicroSecTimeout );
	return job.BYieldingWaitForWorkItemCompletion();
}

void COpenSSLConnection::StartShutdown()
{
	m_bShutdownRequested = true;
	QueueRunSSL();
}

bool COpenSSLConnection::BAcceptsSends() const
{
	return !m_bShutdownRequested && !BHasEnded();
}

// After the peer's shutdown, waiting data can never be sent, so it does not count.
bool COpenSSLConnection::BHasPendingWork() const
{
	return BRunInFlight() || ( m_nWritesPending != 0 && !m_bShutdownSeen );
}

void COpenSSLConnection::QueueRunSSL()
{
	if ( BRunInFlight() )
	{
		m_nRunRequests++;
		return;
	}
	if ( m_pWorkThreadPool->BIsExiting() )
		return;

	ZPROF_SCOPE( "COpenSSLConnection::QueueRunSSL - actual", Network );
	m_nRunRequests = 0;
	CWorkItem *pWorkItem = new CWorkItemRunSSLConnection( this );
	if ( m_pWorkThreadPool->BHandOverWorkItem( pWorkItem ) )
		m_ulRunQueued = pWorkItem->GetSequenceNumber();
}

// The run counts as in flight until the last callback has returned. So work that a callback requests waits for the next
// run, and does not change the output buffers now.
void COpenSSLConnection::OnThreadedWorkItemCompleted( uint64 ulWorkItemID )
{
	ZPROF_SCOPE( "COpenSSLConnection::OnThreadedWorkItemCompleted", Network );
	DeliverPlaintext();
	DeliverCiphertext();
	ReportStateChanges();
	m_ulRunCompleted = ulWorkItemID;
	m_cubRecvBacklog = int64( m_bufPendingCiphertext.TellPut() ) + m_bufThreadCiphertext.GetBytesRemaining();
	if ( !m_ScheduledFreeLargeBuffers.BIsScheduled() )
		m_ScheduledFreeLargeBuffers.Schedule( k_cMicroSecLargeBufferKept );

	bool bWaitIsOver = m_nWritesPending == 0 || BHasEnded();
	if ( !BHasFailed() && m_nRunRequests > 0 )
		QueueRunSSL();
	if ( bWaitIsOver )
		WakeJobsWaitingOnSends();
}

void COpenSSLConnection::DeliverPlaintext()
{
	CUtlBuffer &buf = m_bufDecryptedRecvBuffer;
	if ( buf.TellPut() > 0 && m_pConnectionCallback )
		m_pConnectionCallback->RecvPlaintext( buf.Base(), buf.TellPut() );
	buf.Clear();
}

void COpenSSLConnection::DeliverCiphertext()
{
	CUtlBuffer &buf = m_bufEncryptedSendBuffer;
	std::string_view rest = buf.PeekRemaining();
	while ( !rest.empty() && m_pConnectionCallback )
	{
		std::string_view piece = rest.substr( 0, k_cubMaxExpectedMsgDataSize );
		m_pConnectionCallback->BSendEncryptedData( piece.data(), piece.size() );
		rest.remove_prefix( piece.size() );
	}

	buf.Clear();
	m_nWritesPending -= std::exchange( m_nWritesPendingInEncryptedBuffer, 0 );
}

// The run in flight uses the buffers. Its completion schedules this function again.
void COpenSSLConnection::FreeLargeBuffers()
{
	if ( BRunInFlight() )
		return;
	for ( CUtlBuffer *pBuf :
		{ &m_bufPendingCiphertext, &m_bufThreadCiphertext, &m_bufDecryptedRecvBuffer, &m_bufEncryptedSendBuffer } )
	{
		if ( pBuf->NumAllocated() > k_cubBufferKept && pBuf->GetBytesRemaining() == 0 )
			pBuf->Purge();
	}
}

// The owner may detach in each callback, so check m_pConnectionCallback before each call.
void COpenSSLConnection::ReportStateChanges()
{
	if ( m_bConnectionIsInit && !std::exchange( m_bHandshakeNotified, true ) && m_pConnectionCallback )
		m_pConnectionCallback->OnSSLHandshakeComplete();
	if ( BHasFailed() && m_pConnectionCallback )
		m_pConnectionCallback->HandleSSLFailure( m_eResultRunSSL );
	if ( m_bShutdownSeen && !std::exchange( m_bShutdownNotified, true ) && m_pConnectionCallback )
		m_pConnectionCallback->OnSSLShutdown();
}

// Jobs resume inside the loop. They may send and wait again, or release the session. So this takes the list first, and
// does not use the session after that.
void COpenSSLConnection::WakeJobsWaitingOnSends()
{
	bool bFailed = m_nWritesPending != 0;
	CUtlVector< JobWakeData_t > vecJobs;
	vecJobs.Swap( m_listJobsToWakeOnSendsComplete );
	for ( const JobWakeData_t &job : vecJobs )
		job.m_pJobMgr->BRouteWorkItemCompleted( job.m_JobID, bFailed, true, true );
}

void COpenSSLConnection::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "COpenSSLConnection", this, pchName );
	validator.ClaimMemory( this );
	ValidateOwned( m_listJobsToWakeOnSendsComplete, m_pSSLContext );
	m_queuePendingWrites.Validate( validator, "m_queuePendingWrites", [&]( CUtlBuffer *pBuf ) { ValidateOwned( pBuf ); } );
	if ( BRunInFlight() )
		return;

	ValidateOwned( m_bufPendingCiphertext, m_bufThreadCiphertext, m_listThreadBufDataToWrite );
	for ( CUtlBuffer *pBuf : m_listThreadBufDataToWrite )
		ValidateOwned( pBuf );
	ValidateOwned( m_bufDecryptedRecvBuffer, m_bufEncryptedSendBuffer );
}
