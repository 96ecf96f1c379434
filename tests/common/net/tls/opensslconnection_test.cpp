// Two sessions that talk to each other, with the test as the wire between them.

#include "common/net/tls/opensslconnection.h"

#include "common/jobs/workthreadpool.h"
#include "common/log/logger.h"
#include "core0/validator.h"
#include "tests/support/certificates.h"
#include "tests/support/files.h"
#include "tests/support/jobloop.h"
#include "tests/support/matchers.h"
#include "tests/support/packets.h"
#include "tests/support/spewcapture.h"

#include <deque>
#include <openssl/ssl.h>

using testing::ElementsAre;
using testing::HasSubstr;

namespace
{
// Twenty seconds, the default limit on a job's wait; the one impatient job passes 0 instead.
constexpr int64 k_cMicroSecPatience = 20000000;

// A session's owner, which notes all that it is told.
class CSessionOwner final : public ISSLConnectionCallback
{
public:
	// Without this the session could go on calling an owner that no longer exists.
	~CSessionOwner() { Leave(); }

	// Takes over the reference to the context.
	void Open( COpenSSLContext *pContext, CWorkThreadPool &pool )
	{
		// The assignment below resets every field, the session pointer included, so the old
		// session must be detached and released first. A test therefore sets m_fnVerify and
		// m_strLeaveAt after opening, never before.
		Leave();
		*this = CSessionOwner();
		m_pSession = new COpenSSLConnection( this, pContext->GetType(), pContext, &pool );
		pContext->Release();
	}

	// May run inside one of the session's own callbacks, by way of Note. A second call finds no
	// session and returns.
	void Leave()
	{
		if ( !m_pSession )
			return;
		// Detaching comes before the release because a run or a waiting job may still be using the
		// session after its owner has let go.
		m_pSession->DetachCallback( this );
		std::exchange( m_pSession, nullptr )->Release();
	}

	COpenSSLConnection *operator->() const { return m_pSession; }
	bool BSend( std::string_view plaintext ) { return m_pSession->BAsyncSend( plaintext.data(), plaintext.size() ); }

	// Cuts the bytes into packets: 10 bytes at a cubPacket of 7 arrive as 7 and 3. An empty string
	// sends no packet, and cubPacket must not be 0, or the loop would not advance.
	void Receive( std::string_view ciphertext, size_t cubPacket = 65536 )
	{
		// The session is tested before each packet because Exchange goes on delivering to an owner
		// that has left; those bytes are dropped.
		for ( size_t iByte = 0; m_pSession && iByte < ciphertext.size(); iByte += cubPacket )
		{
			std::string_view bytes = ciphertext.substr( iByte, cubPacket );
			CNetPacket *pPacket = CNetPacket::Alloc();
			pPacket->Init( k_hConnectionOfTests, bytes.data(), bytes.size() );
			m_pSession->RecvPkt( pPacket );
			// Gives up the test's own reference; the fixture's destructor checks that no packet
			// stays alive.
			pPacket->Release();
		}
	}

	// Leaves the buffer empty, so that no byte is carried twice.
	std::string TakeCiphertext() { return std::exchange( m_strCiphertext, {} ); }

	void RecvPlaintext( const void *pubData, uint32 cubData ) override
	{
		m_strPlaintext += BytesOf( pubData, cubData );
		Note( "plaintext" );
	}

	bool BSendEncryptedData( const void *pubData, uint32 cubData ) override
	{
		// However large a send was, a single call may not hand over more than this limit.
		EXPECT_LE( cubData, k_cubMaxExpectedMsgDataSize );
		m_strCiphertext += BytesOf( pubData, cubData );
		return true;
	}

	// A result other than k_EResultFail gets a name of its own, so a comparison of the events
	// shows it.
	void HandleSSLFailure( EResult eResult ) override { Note( eResult == k_EResultFail ? "failure" : "odd failure" ); }
	void OnSSLHandshakeComplete() override { Note( "handshake" ); }
	void OnSSLShutdown() override { Note( "shutdown" ); }
	// Not noted among the events. It is called on a thread of the pool, so what m_fnVerify touches
	// is shared with the test's thread.
	bool BVerifyCertificate( COpenSSLConnection *, const COpenSSLCertificate *pCert ) override { return m_fnVerify( *pCert ); }

	std::string m_strPlaintext;
	std::string m_strCiphertext;
	std::vector< std::string > m_vecEvents;
	std::string m_strLeaveAt;  // an event
	std::function< bool( const COpenSSLCertificate & ) > m_fnVerify = []( const COpenSSLCertificate & ) { return true; };

private:
	void Note( const char *pchEvent )
	{
		m_vecEvents.push_back( pchEvent );
		// The event is noted before leaving, so the last event an owner hears is still in its
		// list.
		if ( m_strLeaveAt == pchEvent )
			Leave();
	}

	COpenSSLConnection *m_pSession = NULL;
};

// The lengths in the headers of the records.
std::vector< int > RecordSizes( std::string_view ciphertext )
{
	// A TLS record starts with five bytes, the last two of which hold the length of the rest, high
	// byte first: 0x40 0x11 gives 16401. The text must consist of whole records, since each length
	// is used to step to the next header. The casts keep a negative char from spoiling the sum.
	std::vector< int > vecSizes;
	for ( ; !ciphertext.empty(); ciphertext.remove_prefix( SSL3_RT_HEADER_LENGTH + vecSizes.back() ) )
		vecSizes.push_back( uint8( ciphertext[3] ) << 8 | uint8( ciphertext[4] ) );
	return vecSizes;
}

// Gives each test a client and a server that are open but not yet connected, on one pool of two
// threads. Work runs on the pool, but its results reach the owners only when FinishRuns dispatches
// them, so a test decides when callbacks come and when ciphertext crosses. A test that needs other
// settings opens either side again.
class OpenSSLConnection : public testing::Test
{
protected:
	OpenSSLConnection()
	{
		m_pool.SetThreadCount( 2, NULL, k_EPoolGrowthWhenAllBusy );
		// The trust store must be written before the contexts are made, as they load it while
		// being constructed.
		WriteWholeFile( m_strTrustStore, m_authority.PEM() );
		OpenClient();
		OpenServer( m_certificate );
	}

	~OpenSSLConnection() override
	{
		// The order matters: the owners leave, the runs still under way are finished, and only
		// then do the threads stop. After that no packet and no context should be left, and since
		// OpenSSL stays set up as long as a context lives, a leaked session shows here too.
		m_client.Leave();
		m_server.Leave();
		FinishRuns();
		m_pool.ShutdownWorkThreads();
		FreeReleasedPackets();
		EXPECT_EQ( CNetPacket::GetLivePacketCount(), 0 );
		EXPECT_FALSE( COpenSSLWrapper::BIsInitialized() ) << "a session or a context is left";
	}

	COpenSSLContext *NewContext( ESSLConnectionType eType, uint8 nVerifyFlags, const CTestCertificate *pOwn )
	{
		// Strings returned by value here live until the constructor has returned. Without pOwn the
		// context has no certificate of its own.
		return new COpenSSLContext( eType, k_ESSLCipherSuite_All, nVerifyFlags, pOwn ? pOwn->PEM().c_str() : NULL,
			pOwn ? pOwn->KeyPEM().c_str() : NULL, m_strTrustStore.c_str(), NULL );
	}

	void OpenClient( uint8 nVerifyFlags = k_nSSLVerifyPeer, const CTestCertificate *pOwn = NULL )
	{
		m_client.Open( NewContext( k_ESSLConnectionType_Client, nVerifyFlags, pOwn ), m_pool );
	}

	void OpenServer( const CTestCertificate &own, uint8 nVerifyFlags = k_nSSLVerifyNone, int nVersion = TLS1_3_VERSION )
	{
		COpenSSLContext *pContext = NewContext( k_ESSLConnectionType_Server, nVerifyFlags, &own );
		// Caps the version before the session is made from the context, so that TLS1_2_VERSION
		// keeps the handshake from reaching 1.3.
		SSL_CTX_set_max_proto_version( pContext->GetSSLCtx(), nVersion );
		m_server.Open( pContext, m_pool );
	}

	// Dispatches until the pool has nothing left; answers whether it had anything.
	bool FinishRuns()
	{
		bool bAny = false;
		// Both are asked because a run that the workers have finished still counts until it is
		// dispatched, and dispatching it can start the next one for data queued meanwhile.
		while ( m_pool.BHasPendingWork() || m_pool.GetCompletedWorkItemCount() > 0 )
		{
			bAny = true;
			m_pool.BDispatchCompletedWorkItems( CCycleTimer(), &m_loop.GetJobMgr() );
			ThreadSleep( 1 );
		}
		return bAny;
	}

	// Carries ciphertext both ways until both sides are silent.
	void Exchange( size_t cubPacket = 65536 )
	{
		// Runs are finished first to collect what earlier sends produced. If the last FinishRuns
		// had work, that may have made new ciphertext, so another round follows; if it had none,
		// nothing is left to carry.
		do
		{
			FinishRuns();
			m_server.Receive( m_client.TakeCiphertext(), cubPacket );
			m_client.Receive( m_server.TakeCiphertext(), cubPacket );
		} while ( FinishRuns() );
	}

	void Connect()
	{
		m_client->StartHandshake();
		Exchange();
	}

	// The client's hello and the server's answer.
	void BeginHandshake()
	{
		// Stops with the server's answer handed to the client but the client's run not dispatched,
		// so a caller can act in the middle of the handshake.
		m_client->StartHandshake();
		FinishRuns();
		m_server.Receive( m_client.TakeCiphertext() );
		FinishRuns();
		m_client.Receive( m_server.TakeCiphertext() );
	}

	// The answer appears in *pbSent.
	JobID_t StartWaitingForSends( std::optional< bool > *pbSent, int64 cMicroSecTimeout = k_cMicroSecPatience )
	{
		// The job runs at once up to its first wait, so a result known immediately is there on
		// return. An empty *pbSent means the job still waits, and the variable must outlive it.
		return m_loop.StartJob( [=, this]( CJob & ) {
			*pbSent = m_client->BYieldingWaitForSendsToComplete( &m_loop.GetJobMgr(), cMicroSecTimeout );
		} );
	}

	CJobLoop m_loop;
	CWorkThreadPool m_pool{ "TLS" };
	// The order of these members counts: the path comes from m_dir, and m_certificate is signed by
	// m_authority.
	CTempDir m_dir;
	std::string m_strTrustStore = m_dir.Path( "trust.pem" );
	CTestCertificate m_authority{ { { "Authority" } } };
	CTestCertificate m_certificate{ { { "cm.example" } }, &m_authority };
	CSessionOwner m_client;
	CSessionOwner m_server;
};
}  // namespace

TEST_F( OpenSSLConnection, CarriesEverySendInOrderHoweverTheCiphertextIsCut )
{
	struct Case_t
	{
		int m_nVersion;
		size_t m_cubPacket;
		std::vector< size_t > m_vecSends;
	};
	// Packets of one byte split even the record headers, while 20000000 bytes hold a whole round.
	// A record carries at most 16384 bytes of plaintext, so 16385 needs two, and
	// k_cubMaxExpectedMsgDataSize + 1 cannot leave in one callback.
	const Case_t rgCases[] = {
		{ TLS1_3_VERSION, 1, { 1, 0, 300 } },
		{ TLS1_2_VERSION, 7, { 0, 16384, 16385, 5 } },
		{ TLS1_3_VERSION, 65536, { 3, k_cubMaxExpectedMsgDataSize + 1, 40000, 4000000, 8 } },
		{ TLS1_2_VERSION, 20000000, { 4000000, 100, 4000000 } },
	};
	for ( const Case_t &test : rgCases )
	{
		OpenClient();
		OpenServer( m_certificate, k_nSSLVerifyNone, test.m_nVersion );

		// Each once before the handshake, which the first send starts, and once after it.
		std::string strSent;
		for ( int iRound = 0; iRound < 2; iRound++ )
		{
			for ( size_t cub : test.m_vecSends )
			{
				// The total so far is passed along, so that two sends of 4000000 bytes are asked
				// for with different numbers; with equal contents, a swap would go unseen.
				std::string strData = RandomBytes( cub, strSent.size() );
				EXPECT_TRUE( m_client.BSend( strData ) && m_server.BSend( strData ) );
				strSent += strData;
			}
			Exchange( test.m_cubPacket );
		}
		// Compared inside EXPECT_TRUE, so a mismatch does not print megabytes.
		EXPECT_TRUE( m_server.m_strPlaintext == strSent && m_client.m_strPlaintext == strSent ) << test.m_cubPacket;
		EXPECT_FALSE( m_client->BHasPendingWork() || m_server->BHasPendingWork() );
	}
}

TEST_F( OpenSSLConnection, JoinsSmallSendsIntoOneWrite )
{
	// TLS 1.3 adds to each record one byte for the content type and a tag of 16 bytes.
	constexpr int k_cubOverhead = 17;
	Connect();

	// The first keeps the session busy, or at least undispatched, so that the others are found together.
	m_client.BSend( "a" );
	// Waits for the worker without dispatching, so the sends below queue up behind the first.
	while ( m_pool.BHasPendingWork() )
		ThreadSleep( 1 );
	// 15999 and 16000 join into a write of 31999, which becomes records of 16384 and 15615. Two
	// sends of 16000 would make 32000 and stay apart, while the last 16000 takes the single byte
	// with it.
	for ( size_t cub : { 15999, 16000, 16000, 16000, 1 } )
		m_client.BSend( std::string( cub, 'b' ) );
	FinishRuns();

	std::vector< int > vecSizes = RecordSizes( m_client.m_strCiphertext );
	for ( int &cub : vecSizes )
		cub -= k_cubOverhead;
	EXPECT_THAT( vecSizes, ElementsAre( 1, 16384, 31999 - 16384, 16000, 16001 ) );
}

TEST_F( OpenSSLConnection, DeliversPlaintextBeforeTheHandshakeThatCameWithIt )
{
	// The send starts the handshake and is held until the client can encrypt. It then reaches the
	// server together with the end of the handshake, so an owner must be ready for plaintext
	// before OnSSLHandshakeComplete.
	m_client.BSend( "early" );
	Exchange();
	EXPECT_THAT( m_server.m_vecEvents, ElementsAre( "plaintext", "handshake" ) );
	EXPECT_STREQ( m_client->GetCipherName(), "TLS_AES_256_GCM_SHA384" );
	EXPECT_EQ( m_client->GetCipherBits(), 256 );
}

TEST_F( OpenSSLConnection, APeerIsVerifiedOnlyByItsChainAndTheOwnerTogether )
{
	CTestCertificate stranger( { { "Stranger" } } );
	CTestCertificate untrusted( { { "cm.example" } }, &stranger );
	struct Case_t
	{
		const CTestCertificate *m_pServer;
		uint8 m_nVerifyFlags;
		bool m_bOwnerAccepts;
		const char *m_pchEvent;
		bool m_bVerified;
	};
	// With k_nSSLVerifyNone a bad chain or a refusal by the owner only leaves the peer unverified;
	// with k_nSSLVerifyPeer either one ends the handshake.
	const Case_t rgCases[] = {
		{ &m_certificate, k_nSSLVerifyNone, true, "handshake", true },
		{ &m_certificate, k_nSSLVerifyNone, false, "handshake", false },
		{ &untrusted, k_nSSLVerifyNone, true, "handshake", false },
		{ &m_certificate, k_nSSLVerifyPeer, true, "handshake", true },
		{ &m_certificate, k_nSSLVerifyPeer, false, "failure", false },
		{ &untrusted, k_nSSLVerifyPeer, true, "failure", false },
	};
	for ( const Case_t &test : rgCases )
	{
		SCOPED_TRACE( &test - rgCases );
		OpenClient( test.m_nVerifyFlags );
		OpenServer( *test.m_pServer );
		CUtlVector< CUtlString > vecNames;
		// Fills vecNames only when asked, which shows below that the owner is not consulted about
		// a chain that has already failed.
		m_client.m_fnVerify = [&]( const COpenSSLCertificate &cert ) {
			return cert.BGetHostNames( vecNames ) && test.m_bOwnerAccepts;
		};
		Connect();

		EXPECT_EQ( m_client.m_vecEvents.at( 0 ), test.m_pchEvent );
		EXPECT_EQ( m_client->BIsPeerVerified(), test.m_bVerified );
		EXPECT_STREQ(
			vecNames.IsEmpty() ? "not asked" : vecNames[0].Get(), test.m_pServer == &untrusted ? "not asked" : "cm.example" );
		// This server asked for no certificate, so it has nobody to verify.
		EXPECT_FALSE( m_server->BIsPeerVerified() );
	}
}

TEST_F( OpenSSLConnection, AServerMayAskForACertificateOrInsistOnOne )
{
	const std::tuple< uint8, const CTestCertificate *, const char * > rgCases[] = {
		{ k_nSSLVerifyPeer, NULL, "handshake" },
		{ k_nSSLVerifyRequirePeerCert, NULL, "failure" },
		{ k_nSSLVerifyRequirePeerCert, &m_certificate, "handshake" },
	};
	for ( auto [nVerifyFlags, pOfClient, pchEvent] : rgCases )
	{
		OpenClient( k_nSSLVerifyPeer, pOfClient );
		OpenServer( m_certificate, nVerifyFlags );
		Connect();
		// Only the server's events count here: in TLS 1.3 the client completes its handshake
		// before the server has judged the client's certificate.
		EXPECT_EQ( m_server.m_vecEvents.at( 0 ), pchEvent );
		EXPECT_EQ( m_server->BIsPeerVerified(), pOfClient != NULL );
	}
}

TEST_F( OpenSSLConnection, RefusesAChainOfMoreThanTen )
{
	// The server finds the rest of its chain in the trust store.
	std::deque< CTestCertificate > chain;
	std::string strTrusted = m_authority.PEM();
	for ( int nDepth = 1; nDepth <= 10; nDepth++ )
	{
		// The issuer is looked up before the new element is added, so each certificate is signed
		// by the one before it. A deque does not move its elements as it grows, which keeps that
		// pointer good.
		chain.emplace_back( CertificateNames_t{ { std::to_string( nDepth ) } }, chain.empty() ? &m_authority : &chain.back() );
		strTrusted += chain.back().PEM();
	}
	WriteWholeFile( m_strTrustStore, strTrusted );

	CSpewCapture spew;
	CLogger::ActivateLogGroup( k_ELogGroupNetwork, 4, 4 );
	// With the authority on top, 9 issued certificates make a chain of 10, which passes, and 10
	// make 11. Depth counts from 0 at the server's own, so the eleventh is reported at depth 10.
	for ( int cIssued : { 9, 10 } )
	{
		OpenClient( k_nSSLVerifyNone );
		OpenServer( chain[cIssued - 1] );
		Connect();
		EXPECT_EQ( m_client->BIsPeerVerified(), cIssued == 9 );
	}
	EXPECT_THAT( spew.Take(), HasSubstr( "verify error:num=22:certificate chain too long:depth=10:/O=Tavok/CN=Authority\n" ) );
}

TEST_F( OpenSSLConnection, NamesTheServerButNeitherPortNorAddress )
{
	// A port and a final dot are cut off. An address yields no name, but "10.example" only begins
	// like one and is kept.
	const std::pair< const char *, std::string > rgCases[] = {
		{ "cm.example", "cm.example" },
		{ "cm.example.:8443", "cm.example" },
		{ "10.example", "10.example" },
		{ "10.0.0.1:443", "" },
		{ "[::1]:443", "" },
		{ "", "" },
	};
	for ( const auto &[pchHost, strExpected] : rgCases )
	{
		// Tells a callback that never ran from a hello without a name, which gives an empty
		// string.
		std::string strSeen = "no hello";
		// SSL_get_servername returns null when the hello names nobody, and a std::string must not
		// be assigned from null.
		auto noteName = []( SSL *pSSL, int *, void *pvSeen ) {
			*static_cast< std::string * >( pvSeen ) = SSL_get_servername( pSSL, TLSEXT_NAMETYPE_host_name ) ?: "";
			return SSL_TLSEXT_ERR_OK;
		};
		COpenSSLContext *pContext = NewContext( k_ESSLConnectionType_Server, k_nSSLVerifyNone, &m_certificate );
		SSL_CTX_set_tlsext_servername_callback( pContext->GetSSLCtx(), +noteName );
		SSL_CTX_set_tlsext_servername_arg( pContext->GetSSLCtx(), &strSeen );
		m_server.Open( pContext, m_pool );

		OpenClient();
		m_client->SetServerName( pchHost );
		Connect();
		EXPECT_EQ( strSeen, strExpected ) << pchHost;
	}
}

TEST_F( OpenSSLConnection, SendsWaitWhileTheServerNegotiatesAnew )
{
	// Static because the info callback takes no argument of the caller's, so its lambda has
	// nowhere else to put the pointer.
	static SSL *s_pServerSSL;
	COpenSSLContext *pContext = NewContext( k_ESSLConnectionType_Server, k_nSSLVerifyNone, &m_certificate );
	// TLS 1.3 has no renegotiation.
	SSL_CTX_set_max_proto_version( pContext->GetSSLCtx(), TLS1_2_VERSION );
	// Forces a full second handshake, in which the server's certificate comes again; the count of
	// 2 below depends on it.
	SSL_CTX_set_options( pContext->GetSSLCtx(), SSL_OP_NO_SESSION_RESUMPTION_ON_RENEGOTIATION );
	SSL_CTX_set_info_callback(
		pContext->GetSSLCtx(), []( const SSL *pSSL, int, int ) { s_pServerSSL = const_cast< SSL * >( pSSL ); } );
	m_server.Open( pContext, m_pool );

	int cChecks = 0;
	m_client.m_fnVerify = [&]( const COpenSSLCertificate & ) { return ++cChecks; };
	Connect();

	// The server's wish goes out with its next send, and the client has answered it before its own.
	ASSERT_EQ( SSL_renegotiate( s_pServerSSL ), 1 );
	m_server.BSend( "before" );
	FinishRuns();
	m_client.Receive( m_server.TakeCiphertext() );
	FinishRuns();
	m_client.BSend( "during" );
	FinishRuns();
	// The client's new hello is out but unanswered, so "during" has to wait.
	EXPECT_TRUE( m_client->BHasPendingWork() );

	Exchange();
	EXPECT_EQ( cChecks, 2 );
	EXPECT_EQ( m_client.m_strPlaintext, "before" );
	EXPECT_EQ( m_server.m_strPlaintext, "during" );
	// The second handshake is not announced to the owner again.
	EXPECT_THAT( m_client.m_vecEvents, ElementsAre( "handshake", "plaintext" ) );
	EXPECT_FALSE( m_client->BHasPendingWork() );
}

TEST_F( OpenSSLConnection, ClosesBehindItsLastSendAndThePeerAnswers )
{
	Connect();
	// Large enough to need many writes, all of which must go out before the notice of closing.
	std::string strLast = RandomBytes( 4000000 );
	m_client.BSend( strLast );
	m_client.BSend( "!" );
	m_client->StartShutdown();
	{
		CSpewCapture spew;
		EXPECT_FALSE( m_client.BSend( "late" ) );
		EXPECT_THAT( spew.Take(), HasSubstr( "BAsyncSend after shutdown" ) );
	}
	EXPECT_FALSE( m_client.BSend( "reported once" ) );
	FinishRuns();
	// The server has received nothing yet, so the client hears of the shutdown once its own notice
	// is out, without waiting for an answer.
	EXPECT_THAT( m_client.m_vecEvents, ElementsAre( "handshake", "shutdown" ) );

	// Bytes after the notice of closing must be ignored rather than taken for a broken record.
	m_server.Receive( m_client.TakeCiphertext() + std::string( 100000, 'x' ) );
	FinishRuns();
	EXPECT_TRUE( m_server.m_strPlaintext == strLast + "!" );
	EXPECT_EQ( m_server.m_vecEvents.back(), "shutdown" );
	// The handshake's bytes were taken by Connect, so this one record is the server's answer.
	EXPECT_EQ( RecordSizes( m_server.m_strCiphertext ).size(), 1u );
	EXPECT_TRUE( m_server->BConnectionHasShutdown() );
	EXPECT_FALSE( m_server.BSend( "late" ) || m_server->BHasPendingWork() || m_client->BHasPendingWork() );
}

TEST_F( OpenSSLConnection, ClosingInTheHandshakeIsNoFailure )
{
	m_client->StartHandshake();
	m_client->StartShutdown();
	Exchange();
	// Neither a handshake, a shutdown nor a failure is reported, though the session takes no more
	// sends.
	EXPECT_THAT( m_client.m_vecEvents, ElementsAre() );
	EXPECT_FALSE( m_client->BHasPendingWork() || m_client->BConnectionHasShutdown() || m_client->BAcceptsSends() );
}

TEST_F( OpenSSLConnection, AnAlteredRecordFailsItForGood )
{
	Connect();
	for ( const char *pchText : { "sound", "altered" } )
	{
		// Finishing the runs after each send puts the two texts into separate records.
		m_server.BSend( pchText );
		FinishRuns();
	}
	// The last byte belongs to the authentication tag of the second record, so the first still
	// decrypts.
	m_server.m_strCiphertext.back() ^= 1;

	CSpewCapture spew;
	CLogger::ActivateLogGroup( k_ELogGroupNetwork, 4, 4 );
	m_client.Receive( m_server.TakeCiphertext() );
	FinishRuns();
	EXPECT_THAT( spew.Take(), AllOf( HasSubstr( "bad record mac" ), Not( HasSubstr( "Assertion" ) ) ) );
	EXPECT_EQ( m_client.m_strPlaintext, "sound" );
	EXPECT_FALSE( m_client->BAcceptsSends() );

	std::optional< bool > bSent;
	m_client.BSend( "never" );
	StartWaitingForSends( &bSent );
	FinishRuns();
	// With nothing queued, a sound session would answer true; a failed one must not.
	EXPECT_EQ( bSent, false );
	EXPECT_THAT( m_client.m_vecEvents, ElementsAre( "handshake", "plaintext", "failure", "failure" ) );
}

TEST_F( OpenSSLConnection, JobsWaitUntilTheirSendsAreOut )
{
	std::optional< bool > bNothingToSend, bImpatient, bFirst, bSecond;
	// Nothing is queued, so the job ends inside StartJob, before any dispatching.
	StartWaitingForSends( &bNothingToSend );
	EXPECT_EQ( bNothingToSend, true );

	m_client.BSend( "held until the handshake is over" );
	// A timeout of 0 ends the wait but not the send, which stays queued for the two jobs below.
	ASSERT_TRUE( m_loop.BRunUntilEnded( StartWaitingForSends( &bImpatient, 0 ) ) );
	EXPECT_EQ( bImpatient, false );

	StartWaitingForSends( &bFirst );
	StartWaitingForSends( &bSecond );
	FinishRuns();
	// The hello has gone out, but nobody has carried it to the server, so the send is still held.
	EXPECT_FALSE( bFirst.has_value() );
	Exchange();
	EXPECT_EQ( bFirst, true );
	EXPECT_EQ( bSecond, true );
}

TEST_F( OpenSSLConnection, AJobThatSendsAgainOnWakingWaitsAgain )
{
	Connect();
	std::vector< size_t > vecRecordsOut;
	// Each wake must belong to the job's latest send: with the ciphertext left untaken, the record
	// count on waking is 1, then 2, then 3.
	m_loop.StartJob( [&]( CJob & ) {
		while ( vecRecordsOut.size() < 3 && m_client.BSend( "piece" ) &&
			m_client->BYieldingWaitForSendsToComplete( &m_loop.GetJobMgr(), k_cMicroSecPatience ) )
			vecRecordsOut.push_back( RecordSizes( m_client.m_strCiphertext ).size() );
	} );
	FinishRuns();
	EXPECT_THAT( vecRecordsOut, ElementsAre( 1, 2, 3 ) );
}

TEST_F( OpenSSLConnection, NobodyWaitsForASendThatCanNoLongerGoOut )
{
	// The length is given because the bytes include zeros, at which a plain C string would end.
	const std::string strCloseNotify( "\x15\3\3\0\2\1\0", 7 );
	std::optional< bool > bSent;
	m_client.BSend( "held" );
	StartWaitingForSends( &bSent );
	m_client.Receive( strCloseNotify );
	FinishRuns();
	EXPECT_EQ( bSent, false );
	EXPECT_FALSE( m_client->BHasPendingWork() );

	// No run is left that would wake a job that comes only now.
	bSent.reset();
	StartWaitingForSends( &bSent );
	EXPECT_EQ( bSent, false );

	OpenClient();
	bSent.reset();
	m_client.BSend( "held" );
	StartWaitingForSends( &bSent );
	// The job is suspended in a call on a session whose owner lets go, and must still get its
	// answer.
	m_client.Leave();
	FinishRuns();
	EXPECT_EQ( bSent, false );
}

TEST_F( OpenSSLConnection, AnOwnerThatLeavesInACallbackHearsNoMore )
{
	const std::vector< std::string > vecAll = { "plaintext", "handshake", "shutdown" };
	for ( auto itLast = vecAll.begin(); itLast != vecAll.end(); ++itLast )
	{
		OpenClient();
		OpenServer( m_certificate );
		m_server.m_strLeaveAt = *itLast;

		// The server gets the end of the handshake, the message and the notice of closing in one packet.
		m_client.BSend( "hello" );
		// The send above has already started the handshake, so StartHandshake is called here a
		// second time and must not begin another.
		BeginHandshake();
		m_client->StartShutdown();
		Exchange();
		// The end is exclusive, so leaving at "handshake" expects "plaintext" and "handshake".
		EXPECT_EQ( m_server.m_vecEvents, std::vector( vecAll.begin(), itLast + 1 ) );
	}
}

TEST_F( OpenSSLConnection, DetachingWaitsForTheCertificateCheck )
{
	CThreadEvent eventEntered;
	std::atomic< bool > bReturned = false;
	// The flag is set as the check's last act, after a pause long enough for a Leave that did not
	// wait to return first. It is atomic because two threads use it.
	m_client.m_fnVerify = [&]( const COpenSSLCertificate & ) {
		eventEntered.Set();
		ThreadSleep( 100 );
		return bReturned = true;
	};
	BeginHandshake();
	eventEntered.Wait();
	m_client.Leave();
	EXPECT_TRUE( bReturned );

	FinishRuns();
	EXPECT_THAT( m_client.m_vecEvents, ElementsAre() );
	// BeginHandshake took the hello, so ciphertext found here would have been sent after the owner
	// left.
	EXPECT_EQ( m_client.m_strCiphertext, "" );
}

TEST_F( OpenSSLConnection, AValidationWalkClaimsNothingTwice )
{
	// A held message gives the walk a queue to visit, and finishing the runs keeps the workers off
	// the session meanwhile.
	m_client.BSend( "held" );
	FinishRuns();
	CValidator validator;
	m_client->Validate( validator, "m_client" );
	EXPECT_TRUE( validator.IsClaimed( m_client.operator->() ) );
}

TEST_F( OpenSSLConnection, LeavesNothingBehindWhenThePoolHasShutDown )
{
	m_pool.ShutdownWorkThreads();
	m_client->StartHandshake();
	// A run that can never start must not count as pending, or whoever waits for it would wait
	// forever. The fixture's destructor then checks that the refused send and packet left nothing
	// alive, and shuts the pool down a second time.
	EXPECT_FALSE( m_client->BHasPendingWork() );
	m_client.BSend( "never" );
	m_client.Receive( "never" );
}
