// The part of a TLS session that runs on a pool thread. All calls of OpenSSL are here.

#include "common/net/tls/opensslconnection.h"

#include "common/log/logger.h"
#include "common/net/tls/opensslwrapper.internal.h"
#include "core1/zprofscope.h"

#include <algorithm>
#include <openssl/ssl.h>
#include <tuple>

namespace
{
// Limits of one run. Other sessions need the thread too, and the run's output is delivered only when it ends.
constexpr int k_cPassesPerRunMax = 51;
constexpr int k_cubOutputPerRunMax = 3 * 1024 * 1024;

// Small sends are joined up to this size, because each SSL_write creates a record.
constexpr int k_cubJoinedSendsMax = 31999;

constexpr int k_cubRecordMax = SSL3_RT_MAX_PLAIN_LENGTH;

void LogSSLError( char chRole, const void *pvSession, unsigned long ulError )
{
	CLogger::Log( k_ELogGroupNetwork, k_ESpewMessage, 4, 2, "COpenSSLConnection(%c%p) Error: %d - %s\n", chRole, pvSession,
		int( ulError ), COpenSSLErrorText( ulError ).Get() );
}
}  // namespace

void COpenSSLConnection::ThreadedRunSSL()
{
	ZPROF_SCOPE( "COpenSSLConnection::ThreadedRunSSL", Network );
	Assert( m_nWritesPendingInEncryptedBuffer == 0 && m_bufEncryptedSendBuffer.TellPut() == 0 );
	if ( !COpenSSLWrapper::BIsInitialized() )
	{
		AssertMsg( false, "Not running as OpenSSL is no longer initialized\n" );
		return;
	}

	bool bForceRequeue = false;
	for ( int cPasses = 1; !bForceRequeue && BThreadedRunPass(); cPasses++ )
		bForceRequeue = cPasses == k_cPassesPerRunMax || BThreadedOutputIsFull();

	if ( bForceRequeue )
		m_nRunRequests++;
	if ( m_bShutdownSeen )
		m_bufThreadCiphertext.Clear();
	Assert( bForceRequeue || m_bufThreadCiphertext.GetBytesRemaining() == 0 || m_eResultRunSSL != k_EResultOK );
}

bool COpenSSLConnection::BThreadedOutputIsFull() const
{
	return std::max( m_bufEncryptedSendBuffer.TellPut(), m_bufDecryptedRecvBuffer.TellPut() ) > k_cubOutputPerRunMax;
}

// Returns true if another pass may find more work.
bool COpenSSLConnection::BThreadedRunPass()
{
	if ( BHasEnded() )
		return false;

	// Each thread has one queue of errors. An old error of another session would look like an error of this one.
	ERR_clear_error();
	ThreadedTransferPendingWork();
	if ( BHasFailed() )
		return false;

	auto progress = [this] {
		return std::tuple( m_bufThreadCiphertext.GetBytesRemaining(), m_bufEncryptedSendBuffer.TellPut(), m_bConnectionIsInit );
	};
	auto before = progress();

	if ( m_bConnectionIsInit )
	{
		ThreadedPerformRead();
		ThreadedPerformWrite();
		ThreadedPerformShutdown();
	}
	else
	{
		ThreadedPerformInitialHandshake();
	}

	if ( SSL_get_shutdown( m_pSSL ) != 0 )
		m_bShutdownSeen = true;
	if ( BHasEnded() )
		return false;
	if ( progress() != before )
		return true;

	AssertMsg( SSL_want_read( m_pSSL ) && m_bufThreadCiphertext.GetBytesRemaining() == 0,
		"COpenSSLConnection(%c%p) made no progress: %s (%u in %d out)", GetRoleLetter(), this, SSL_state_string_long( m_pSSL ),
		m_bufThreadCiphertext.GetBytesRemaining(), m_bufEncryptedSendBuffer.TellPut() );
	return false;
}

// Takes new work only after the previous work is finished, because OpenSSL requires an interrupted SSL_write to be
// repeated with the same data.
void COpenSSLConnection::ThreadedTransferPendingWork()
{
	if ( m_bufThreadCiphertext.GetBytesRemaining() == 0 )
		ThreadedTakeCiphertext();
	if ( m_listThreadBufDataToWrite.IsEmpty() )
		ThreadedTakeWrites();
}

void COpenSSLConnection::ThreadedTakeCiphertext()
{
	m_bufThreadCiphertext.Clear();
	std::lock_guard lock( m_mutexPendingCiphertext );
	m_bufThreadCiphertext.Swap( m_bufPendingCiphertext );

	// There was not enough memory to store a packet.
	if ( !m_bufThreadCiphertext.IsValid() )
		m_eResultRunSSL = k_EResultFail;
}

bool COpenSSLConnection::BThreadedCiphertextIsPending()
{
	std::lock_guard lock( m_mutexPendingCiphertext );
	return m_bufPendingCiphertext.TellPut() > 0;
}

void COpenSSLConnection::ThreadedTakeWrites()
{
	CUtlBuffer *pLast = NULL;
	for ( CUtlBuffer *pBuf; m_queuePendingWrites.PopItem( &pBuf ); )
	{
		if ( !pLast || pBuf->TellPut() > k_cubJoinedSendsMax - pLast->TellPut() )
		{
			m_listThreadBufDataToWrite.AddToTail( pBuf );
			pLast = pBuf;
			continue;
		}
		pLast->Put( pBuf->Base(), pBuf->TellPut() );
		if ( !pLast->IsValid() )
			m_eResultRunSSL = k_EResultFail;
		delete pBuf;
		m_nBuffersQueuedForSSL--;
		m_nWritesPending--;
	}
}

void COpenSSLConnection::ThreadedPerformInitialHandshake()
{
	ZPROF_SCOPE( "COpenSSLConnection::ThreadedPerformInitialHandshake", Network );
	Assert( !m_bConnectionIsInit );
	int nRet = SSL_do_handshake( m_pSSL );
	ThreadedHandleSSLError( nRet );
	if ( BHasFailed() )
		return;
	if ( !SSL_is_init_finished( m_pSSL ) )
	{
		CLogger::Log( k_ELogGroupNetwork, k_ESpewMessage, 4, 4,
			"COpenSSLConnection(%c%p) waiting in connect: %s (last err = %d)\n", GetRoleLetter(), this,
			SSL_state_string_long( m_pSSL ), SSL_get_error( m_pSSL, nRet ) );
		return;
	}

	// The result is also X509_V_OK if the peer has no certificate.
	m_bPeerVerified = SSL_get_verify_result( m_pSSL ) == X509_V_OK && SSL_get0_peer_certificate( m_pSSL );

	// The owner reads BIsPeerVerified only once. So if the peer renegotiates with a bad certificate, the session must
	// end.
	if ( m_bPeerVerified )
		SSL_set_verify( m_pSSL, SSL_get_verify_mode( m_pSSL ) | SSL_VERIFY_PEER, NULL );

	const SSL_CIPHER *pCipher = SSL_get_current_cipher( m_pSSL );
	m_nCipherBits = SSL_CIPHER_get_bits( pCipher, NULL );
	m_pszCipher = pCipher ? SSL_CIPHER_get_name( pCipher ) : "<invalid>";
	m_bConnectionIsInit = true;
	CLogger::Log( k_ELogGroupNetwork, k_ESpewMessage, 4, 4,
		"COpenSSLConnection(%c%p) established to %s peer using %d-bit cipher %s\n", GetRoleLetter(), this,
		m_bPeerVerified ? "verified" : "UNVERIFIED", m_nCipherBits, m_pszCipher );
}

// Plaintext is never longer than its ciphertext. So the buffer grows once for all waiting ciphertext, and not for each
// record.
void COpenSSLConnection::ThreadedPerformRead()
{
	ZPROF_SCOPE( "COpenSSLConnection::ThreadedPerformRead", Network );
	CUtlBuffer &buf = m_bufDecryptedRecvBuffer;
	for ( ;; )
	{
		int cubWaiting = std::min( m_bufThreadCiphertext.GetBytesRemaining(), k_cubOutputPerRunMax );
		bool bHasRoom = buf.NumAllocated() - buf.TellPut() >= k_cubRecordMax;
		if ( !bHasRoom && !buf.CheckPut( cubWaiting + k_cubRecordMax ) )
		{
			m_eResultRunSSL = k_EResultFail;
			return;
		}

		int nRet = SSL_read( m_pSSL, static_cast< char * >( buf.Base() ) + buf.TellPut(), buf.NumAllocated() - buf.TellPut() );
		if ( nRet <= 0 )
			return ThreadedHandleSSLError( nRet );
		buf.SeekPut( CUtlBuffer::SEEK_CURRENT, nRet );
	}
}

void COpenSSLConnection::ThreadedPerformWrite()
{
	ZPROF_SCOPE( "COpenSSLConnection::ThreadedPerformWrite", Network );
	while ( !m_listThreadBufDataToWrite.IsEmpty() && !BHasFailed() )
	{
		CUtlBuffer *pBuf = m_listThreadBufDataToWrite.Element( m_listThreadBufDataToWrite.Head() );
		int res = SSL_write( m_pSSL, pBuf->Base(), pBuf->TellPut() );
		if ( res <= 0 )
		{
			ThreadedHandleSSLError( res );
			break;
		}

		Assert( res == pBuf->TellPut() );
		m_nWritesPendingInEncryptedBuffer++;
		m_nBuffersQueuedForSSL--;
		delete m_listThreadBufDataToWrite.PopHead();
	}

	// The sink accepts all data. A write can be incomplete only during a renegotiation, until the peer has responded.
	if ( !BHasFailed() && SSL_get_shutdown( m_pSSL ) == 0 )
		Assert( m_listThreadBufDataToWrite.Count() == 0 || SSL_want_read( m_pSSL ) );
}

// Closes the session when nothing is left to do, or when the peer has closed it. During the handshake, OpenSSL would
// report an error, so a session that is closed so early never reports a shutdown.
void COpenSSLConnection::ThreadedPerformShutdown()
{
	bool bOwnerIsDone = m_bShutdownRequested && m_nBuffersQueuedForSSL == 0 && !BThreadedCiphertextIsPending();
	bool bPeerIsDone = SSL_get_shutdown( m_pSSL ) == SSL_RECEIVED_SHUTDOWN;
	if ( !( bOwnerIsDone || bPeerIsDone ) || BHasFailed() || SSL_in_init( m_pSSL ) )
		return;

	// 0 means that the peer has not closed its side yet. That is not needed.
	if ( int nRet = SSL_shutdown( m_pSSL ); nRet < 0 )
		ThreadedHandleSSLError( nRet );
}

void COpenSSLConnection::ThreadedHandleSSLError( int nRet )
{
	if ( nRet > 0 )
		return;

	int nError = SSL_get_error( m_pSSL, nRet );
	if ( nError == SSL_ERROR_NONE || nError == SSL_ERROR_WANT_READ || nError == SSL_ERROR_WANT_WRITE ||
		nError == SSL_ERROR_ZERO_RETURN )
		return;

	LogSSLError( GetRoleLetter(), this, nError );
	while ( unsigned long ulError = ERR_get_error() )
		LogSSLError( GetRoleLetter(), this, ulError );
	m_eResultRunSSL = k_EResultFail;
}
