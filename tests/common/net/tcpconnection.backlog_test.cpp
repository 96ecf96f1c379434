// A peer that sends faster than the client decrypts must be slowed down, not buffered.

#include "common/jobs/workthreadpool.h"
#include "common/net/tls/opensslwrapper.h"
#include "core0/debugstats.h"
#include "tests/common/net/blockingitem.h"
#include "tests/common/net/encryptedchannel.h"
#include "tests/support/httpfixture.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace
{
constexpr int64 k_cubMiB = 1024 * 1024;
// Must stay well above the 20 MiB that ExpectReadingPauses allows, or a client that never pauses
// would pass merely because the data ran out.
constexpr int k_cMiBSent = 24;

int64 CubReadFromSockets()
{
	int64 cubRead = 0;
	// The callback captures nothing, so the result travels through the void pointer. It stays 0 if
	// no counter of that name is found.
	DebugStatsSystem()->ForEach(
		[]( const char *pchName, int64 nValue, void *pcubRead ) {
			if ( strcmp( pchName, "client/TCPConnection/RecvBytes" ) == 0 )
				*static_cast< int64 * >( pcubRead ) = nValue;
		},
		&cubRead );
	return cubRead;
}

// Stops all decryption, has the server start to send, and expects the client to read about 16 MiB and then sleep.
void ExpectReadingPauses( CMainLoop &loop, const std::function< void() > &fnStartSending )
{
	// The block has to be in the pool before the server starts, or some data would be decrypted
	// and make room for more reading.
	auto pBlock = AdoptRef( new CWorkItemBlock );
	ASSERT_TRUE( CNet::GetWorkThreadPool()->AddWorkItem( pBlock ) );
	const int64 cubBefore = CubReadFromSockets();
	fnStartSending();
	// From here to Unblock the checks are EXPECT and not ASSERT, since an early return would leave
	// the pool blocked.
	EXPECT_TRUE( loop.BRunUntil( [&] { return CubReadFromSockets() - cubBefore > 15 * k_cubMiB; } ) );

	// A loop that an unread socket keeps waking would run thousands of frames.
	const int cFramesBefore = loop.GetFrameCount();
	loop.RunFor( 500ms );
	EXPECT_LT( loop.GetFrameCount() - cFramesBefore, 500 );
	EXPECT_LT( CubReadFromSockets() - cubBefore, 20 * k_cubMiB );
	// Decryption resumes, and the callers then check that all 24 MiB still arrive, so that the
	// pause has lost nothing.
	pBlock->Unblock();
}

// 24 * 4 = 96 messages of 262144 bytes, a quarter of a MiB each, make 24 MiB.
const std::string k_strSendMany = "send-many " + std::to_string( k_cMiBSent * 4 ) + " 5a*262144";

// Accepts in its own callback whatever certificate it is shown, while the context still verifies
// the peer against the server's authority. Its reference keeps the context alive for as long as
// the owner exists.
class CTrustingOwner final : public CRecordingOwner, public INetSSLConnectionCallback
{
public:
	explicit CTrustingOwner( const CStandIn &server )
		: m_pContext( AdoptRef( new COpenSSLContext( k_ESSLConnectionType_Client, k_ESSLCipherSuite_All, k_nSSLVerifyPeer, NULL,
			  NULL, server.Path( "authority.pem" ).c_str(), NULL ) ) )
	{}

	COpenSSLContext *GetSSLContext() override { return m_pContext; }
	bool BVerifyCertificate( CNetConnection *, COpenSSLConnection *, const COpenSSLCertificate * ) override { return true; }

private:
	CRefPtr< COpenSSLContext > m_pContext;
};
}  // namespace

TEST( TCPReceiveBacklog, PausesAnEncryptedChannel )
{
	EncryptedChannel_t channel;
	CRecordingOwner owner;
	owner.m_bKeepMessages = false;
	ASSERT_EQ( channel.Connect( owner ), "connected" );

	ExpectReadingPauses( channel.m_net, [&] { channel.m_server.Ask( k_strSendMany ); } );
	EXPECT_TRUE( channel.m_net.BRunUntil( [&] { return owner.m_cubReceived == k_cMiBSent * k_cubMiB; } ) );
}

TEST( TCPReceiveBacklog, PausesATLSConnection )
{
	CNetFixture net;
	CStandIn server( "tls_echo" );
	CTrustingOwner owner( server );
	owner.m_bKeepMessages = false;
	owner.Connect( k_EConnectionTypeTCP, AddressOf( server ), k_uNetFlagSSL, NULL, &owner );
	ASSERT_EQ( owner.AwaitEvents( net ), "connected" );
	// The echo proves that the handshake is over. It could not finish once the pool is blocked.
	ASSERT_TRUE( owner.BSend( "hello" ) && owner.BAwaitMessages( net, 1 ) );

	// The echoed hello is already counted here, so the total is compared with this start and not
	// with zero.
	const uint64 cubBefore = owner.m_cubReceived;
	ExpectReadingPauses( net, [&] { server.Ask( k_strSendMany ); } );
	EXPECT_TRUE( net.BRunUntil( [&] { return owner.m_cubReceived == cubBefore + k_cMiBSent * k_cubMiB; } ) );
}

TEST( TCPReceiveBacklog, PausesAnHTTPSDownload )
{
	CStandIn server( "http_server", { "tls=1" } );
	CHTTPFixture http( { .m_strTrustStore = server.Path( "authority.pem" ) } );
	CHTTPClient client( http.GetFrameFunctionMgr(), 30, NULL, 0, 1, NULL, CNet::GetWorkThreadPool() );

	const std::string strLength = std::to_string( k_cMiBSent * k_cubMiB );
	// The headers go out at once, while the body waits for the release that is asked for below.
	Route( server, "/a", "HTTP/1.1 200 OK\r\nContent-Length: " + strLength + "\r\n\r\n", "wait 5a*" + strLength );
	HTTPHandle_t pHandle = AdoptRef( client.SendRequest( NewHTTPRequest( SecureURLOf( server, "/a" ) ), false ) );
	// The headers need decryption too, so they must be in before the pool is blocked.
	ASSERT_TRUE( http.BRunUntil( [&] { return pHandle->AccessResponse()->GetStatusCode() == 200; } ) );

	ExpectReadingPauses( http, [&] { server.Ask( "release" ); } );
	EXPECT_EQ( int64( BodyOf( http.Await( pHandle ) ).size() ), k_cMiBSent * k_cubMiB );
}
