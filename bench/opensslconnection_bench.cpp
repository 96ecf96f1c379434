// What a session adds to OpenSSL's own work on a download: the copy out of the socket's buffer, the way to the
// pool and back, and its memory.

#include "bench/compare.h"
#include "common/jobs/workthreadpool.h"
#include "common/messages/netpacket.h"
#include "common/net/tls/opensslconnection.h"
#include "tests/support/certificates.h"
#include "tests/support/files.h"
#include "tests/support/mainloop.h"

#include <openssl/ssl.h>

namespace
{
constexpr size_t k_cubResponse = 1024 * 1024;
constexpr size_t k_cubSocketRead = 65536;

// OpenSSL alone, between two memory BIOs.
class CBareSession
{
public:
	// With a certificate it plays the server, without one the client.
	explicit CBareSession( const CTestCertificate *pOfServer = NULL )
		: m_pContext( new COpenSSLContext( pOfServer ? k_ESSLConnectionType_Server : k_ESSLConnectionType_Client,
			  k_ESSLCipherSuite_All, k_nSSLVerifyNone, pOfServer ? pOfServer->PEM().c_str() : NULL,
			  pOfServer ? pOfServer->KeyPEM().c_str() : NULL, NULL, NULL ) ),
		  m_pSSL( SSL_new( m_pContext->GetSSLCtx() ) )
	{
		// The SSL object now owns both BIOs, and SSL_free frees them with it.
		SSL_set_bio( m_pSSL, BIO_new( BIO_s_mem() ), BIO_new( BIO_s_mem() ) );
		( pOfServer ? SSL_set_accept_state : SSL_set_connect_state )( m_pSSL );
		// This cannot finish yet, so the result is not looked at. A client leaves its first
		// message in the write BIO, while a server finds nothing to read. The rest of the
		// handshake happens inside SSL_read_ex, as Receive brings the other side's messages.
		SSL_do_handshake( m_pSSL );
	}
	~CBareSession()
	{
		SSL_free( m_pSSL );
		m_pContext->Release();
	}

	// Answers how much plaintext there was.
	size_t Receive( std::string_view ciphertext )
	{
		BIO_write( SSL_get_rbio( m_pSSL ), ciphertext.data(), ciphertext.size() );
		char rgchRecord[SSL3_RT_MAX_PLAIN_LENGTH];
		size_t cubAll = 0;
		// Each call gives at most one record. The loop ends when no whole record is left; the
		// beginning of a cut one stays inside OpenSSL until the next piece completes it.
		for ( size_t cub; SSL_read_ex( m_pSSL, rgchRecord, sizeof( rgchRecord ), &cub ); )
			cubAll += cub;
		return cubAll;
	}

	void Send( std::string_view plaintext ) { SSL_write( m_pSSL, plaintext.data(), plaintext.size() ); }

	// Good until the next call.
	std::string_view TakeCiphertext()
	{
		m_strCiphertext.resize( BIO_pending( SSL_get_wbio( m_pSSL ) ) );
		BIO_read( SSL_get_wbio( m_pSSL ), m_strCiphertext.data(), m_strCiphertext.size() );
		return m_strCiphertext;
	}

private:
	COpenSSLContext *m_pContext;
	SSL *m_pSSL;
	std::string m_strCiphertext;
};

// A session with its pool and main loop, whose ciphertext goes straight to the server.
class CPooledSession final : public ISSLConnectionCallback
{
public:
	explicit CPooledSession( CBareSession &server ) : m_server( server )
	{
		m_pool.SetThreadCount( 1 );
		m_loop.GetFrameFunctionMgr()->Register( &m_FrameFunction );
		COpenSSLContext *pContext =
			new COpenSSLContext( k_ESSLConnectionType_Client, k_ESSLCipherSuite_All, k_nSSLVerifyNone, NULL, NULL, NULL, NULL );
		m_pSession = new COpenSSLConnection( this, pContext->GetType(), pContext, &m_pool );
		// Gives up the reference that came with new. From here on the context lives by the
		// session's own.
		pContext->Release();
		m_pSession->StartHandshake();
	}
	~CPooledSession()
	{
		// The order matters: first the pending work comes to its end, then the threads stop, and
		// only then is the session released, so that no thread can still be using it.
		Finish();
		m_pool.ShutdownWorkThreads();
		m_pSession->Release();
	}

	void Receive( std::string_view ciphertext )
	{
		CNetPacket *pPacket = CNetPacket::Alloc();
		pPacket->Init( 1, ciphertext.data(), ciphertext.size() );
		m_pSession->RecvPkt( pPacket );
		pPacket->Release();
	}

	// Answers how much plaintext there was since the last call.
	size_t Finish()
	{
		// The plaintext is counted while the loop runs, since BFrameFuncDispatch hands out the
		// pool's finished work there. Taking the count also sets it back to zero for the next
		// response.
		m_loop.BRunUntil( [this] { return !m_pSession->BHasPendingWork(); } );
		return std::exchange( m_cubPlaintext, 0 );
	}

private:
	bool BFrameFuncDispatch( const CCycleTimer &budget )
	{
		// Frees the released packets in every frame. As Finish runs within the timed part, this is
		// counted as a cost of the session.
		CNetPacket::ProcessDeferredDeletes();
		return m_pool.BDispatchCompletedWorkItems( budget, NULL );
	}

	void RecvPlaintext( const void *, uint32 cubData ) override { m_cubPlaintext += cubData; }
	bool BSendEncryptedData( const void *pubData, uint32 cubData ) override
	{
		// What the server writes in answer waits in its BIO until somebody calls TakeCiphertext.
		m_server.Receive( { static_cast< const char * >( pubData ), cubData } );
		return true;
	}
	void HandleSSLFailure( EResult ) override {}
	void OnSSLHandshakeComplete() override {}
	void OnSSLShutdown() override {}
	bool BVerifyCertificate( COpenSSLConnection *, const COpenSSLCertificate * ) override { return true; }

	// Must outlive this object, whose destructor still runs the loop and may send.
	CBareSession &m_server;
	CMainLoop m_loop;
	CWorkThreadPool m_pool{ "TLS" };
	// Declared after the loop and the pool, and so destroyed before them.
	CFrameFunction< CPooledSession > m_FrameFunction{ "CPooledSession::BFrameFuncDispatch", k_EFrameTypeRunUntilCompleted, this,
		&CPooledSession::BFrameFuncDispatch };
	COpenSSLConnection *m_pSession;
	size_t m_cubPlaintext = 0;
};

// Only the client's side is timed. It is handed each response in the pieces in which a socket gives it, and
// answers the amount of plaintext.
template < class TReceive >
void Download( benchmark::State &state, CBareSession &server, TReceive fnReceive )
{
	const std::string strResponse = RandomBytes( k_cubResponse );
	for ( auto _ : state )
	{
		state.PauseTiming();
		server.Send( strResponse );
		// Points into the server's own buffer, which stays as it is until the next TakeCiphertext.
		// Receiving on the server's side does not touch it.
		std::string_view rest = server.TakeCiphertext();
		state.ResumeTiming();

		size_t cubPlaintext = 0;
		// 1 MiB of plaintext makes sixteen full pieces, and the records' overhead a short
		// seventeenth. That one goes in below with bLast set, when the pooled session waits for
		// its work and answers the whole amount at once.
		for ( ; rest.size() > k_cubSocketRead; rest.remove_prefix( k_cubSocketRead ) )
			cubPlaintext += fnReceive( rest.substr( 0, k_cubSocketRead ), false );
		if ( cubPlaintext + fnReceive( rest, true ) != k_cubResponse )
			return state.SkipWithError( "the response did not arrive whole" );
	}
}

void DownloadThroughSession( benchmark::State &state )
{
	CTestCertificate certificate( { { "cm.example" } } );
	CBareSession server( &certificate );
	CPooledSession client( server );
	// The handshake by turns: the first Finish gets the client's opening message to the server,
	// Receive brings the server's answer, and the second Finish sends the client's reply. Whatever
	// the server writes after that leaves with the first response.
	client.Finish();
	client.Receive( server.TakeCiphertext() );
	client.Finish();

	Download( state, server, [&]( std::string_view piece, bool bLast ) {
		client.Receive( piece );
		return bLast ? client.Finish() : 0;
	} );
}

void DownloadThroughOpenSSL( benchmark::State &state )
{
	CTestCertificate certificate( { { "cm.example" } } );
	CBareSession server( &certificate );
	CBareSession client;
	// The same three steps by hand, as nothing carries the bytes between two bare sessions.
	server.Receive( client.TakeCiphertext() );
	client.Receive( server.TakeCiphertext() );
	server.Receive( client.TakeCiphertext() );

	Download( state, server, [&]( std::string_view piece, bool ) { return client.Receive( piece ); } );
}
}  // namespace

BENCH_AGAINST( "TLS session, 1 MiB received", DownloadThroughSession, "SSL_read alone", DownloadThroughOpenSSL, k_flNoAim );
