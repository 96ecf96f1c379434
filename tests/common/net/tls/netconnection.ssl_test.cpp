// Connections with k_uNetFlagSSL, against Python's TLS.

#include "common/messages/netpacket.h"
#include "common/net/tls/opensslconnection.h"
#include "tests/support/machine.h"
#include "tests/support/matchers.h"
#include "tests/support/network.h"
#include "tests/support/packets.h"
#include "tests/support/spewcapture.h"

#include <list>

using testing::ElementsAre;
using testing::StartsWith;

namespace
{
// Trusts the stand-in's authority, and notes the names of the certificate.
class CSSLOwner final : public CRecordingOwner, public INetSSLConnectionCallback
{
public:
	CSSLOwner( const CStandIn &server, COpenSSLContext *pContext, uint32 uNetFlags = 0 ) : m_pContext( pContext )
	{
		// Hands itself out as the callback while it is being constructed, so an owner must never
		// move or be copied afterwards.
		Connect( k_EConnectionTypeTCP, AddressOf( server ), k_uNetFlagSSL | uNetFlags, NULL, this );
	}

	COpenSSLContext *GetSSLContext() override { return m_pContext; }

	bool BVerifyCertificate( CNetConnection *, COpenSSLConnection *, const COpenSSLCertificate *pCertificate ) override
	{
		// Long enough for the main loop to come by and take the connection away.
		sm_cChecksBegun++;
		ThreadSleep( 2 );
		// The names are noted first, so a test can look at them even if the owner then turns the
		// certificate down.
		return pCertificate->BGetHostNames( m_vecNames ) && m_bAccepts;
	}

	// Shared by all owners and never set back, so it is only good for comparing with an earlier
	// value.
	static inline std::atomic< int > sm_cChecksBegun = 0;
	CUtlVector< CUtlString > m_vecNames;
	bool m_bAccepts = true;

private:
	// Borrowed from the fixture, which releases it after the owners have gone.
	COpenSSLContext *m_pContext;
};

class NetConnectionSSL : public testing::Test
{
protected:
	// The order matters: owners first, as the pool thread may still call them, then the network
	// with its sessions, then the context. Whatever session remained would keep the wrapper
	// initialized and be found by the last check.
	~NetConnectionSSL() override
	{
		WithdrawOwners();
		m_net.ShutDownNetwork();
		m_pContext->Release();
		EXPECT_FALSE( COpenSSLWrapper::BIsInitialized() ) << "a session is left";
	}

	CSSLOwner &Connect( uint32 uNetFlags = 0 )
	{
		CSSLOwner &owner = m_owners.emplace_back( m_server, m_pContext, uNetFlags );
		EXPECT_EQ( owner.AwaitEvents( m_net ), "connected" );
		return owner;
	}

	// With the handshake behind it.
	CSSLOwner &Establish()
	{
		// Being connected says only that TCP is up. An echo shows that the handshake has finished
		// as well.
		CSSLOwner &owner = Connect();
		EXPECT_TRUE( owner.BSend( "hello" ) && owner.BAwaitMessages( m_net, 1 ) );
		return owner;
	}

	// Returns while a certificate is being checked, with the other handshakes at whatever point they have reached.
	void BeginHandshakes( int cConnections )
	{
		// Owners that are already there count towards the number, so only the missing ones are
		// added.
		while ( int( m_owners.size() ) < cConnections )
			m_owners.emplace_back( m_server, m_pContext );
		auto connected = []( const CSSLOwner &owner ) { return CNet::BIsConnected( owner.m_hConnection ); };
		EXPECT_TRUE( m_net.BRunUntil( [&] { return std::ranges::all_of( m_owners, connected ); } ) );

		// Taken before the first send, since a check may begin at any time after it.
		int cChecksBefore = CSSLOwner::sm_cChecksBegun;
		for ( CSSLOwner &owner : m_owners )
			EXPECT_TRUE( owner.BSend( "hello" ) );
		// The condition is looked at once a frame, and a check takes little longer than 2 ms.
		// Short waits let this return while it is still going on.
		m_net.SetLongestWait( std::chrono::milliseconds( 1 ) );
		EXPECT_TRUE( m_net.BRunUntil( [&] { return CSSLOwner::sm_cChecksBegun > cChecksBefore; } ) );
	}

	// Each before its destruction begins, since the pool thread may be calling it until then.
	void WithdrawOwners()
	{
		for ( ; !m_owners.empty(); m_owners.pop_back() )
			m_owners.back().Withdraw();
	}

	void DestroyConnections()
	{
		// The handle is exchanged for the invalid one before the call, so the owner is not left
		// with a connection that no longer exists.
		for ( ; !m_owners.empty(); m_owners.pop_front() )
			CNet::DestroyConnectionNow( std::exchange( m_owners.front().m_hConnection, k_hConnectionInvalid ) );
	}

	bool BAwaitCounter( const char *pchCounter, int64_t nValue )
	{
		// Exact, unlike a wait for a rising count, because "open" has to fall to 0.
		return m_net.BRunUntil( [&] { return m_server.Get( pchCounter ) == nValue; } );
	}

	CNetFixture m_net;
	CStandIn m_server{ "tls_echo" };
	COpenSSLContext *m_pContext = new COpenSSLContext( k_ESSLConnectionType_Client, k_ESSLCipherSuite_All, k_nSSLVerifyPeer, NULL,
		NULL, m_server.Path( "authority.pem" ).c_str(), NULL );
	// A list, because connections hold pointers to their owners and these must stay where they are
	// when others are added or removed.
	std::list< CSSLOwner > m_owners;
};

// The ways in which a connection can end under its session.
class NetConnectionSSLEnd : public NetConnectionSSL
{
protected:
	// Returns while large messages are under way in both directions.
	void BeginTransfer()
	{
		CSSLOwner &owner = Establish();
		const std::string strMessage = RandomBytes( 100000 );
		for ( int iMessage = 0; iMessage < 8; iMessage++ )
			EXPECT_TRUE( owner.BSend( strMessage ) );
		// The hello was the first message, so the second is the first large echo. The others are
		// then still on their way, and one more send keeps the outgoing side busy.
		EXPECT_TRUE( owner.BAwaitMessages( m_net, 2 ) && owner.BSend( strMessage ) );
	}
};
}  // namespace

TEST_F( NetConnectionSSL, MessagesComeBackWholeAndInOrder )
{
	std::vector< std::string > vecMessages;
	// With the 8-byte header, 16376 bytes fill a TLS record of 16384 exactly, and 16377 spill one
	// byte into the next. The other sizes mix tiny messages with the greatest one allowed.
	for ( size_t cub : { 1u, 16376u, 16377u, 100u, k_cubMaxExpectedMsgDataSize, 65536u, 3u, 1000000u } )
		vecMessages.push_back( RandomBytes( cub, cub ) );
	for ( unsigned iSmall = 0; iSmall < 1000; iSmall++ )
		vecMessages.push_back( RandomBytes( 1 + iSmall % 200, iSmall ) );

	for ( std::string strVersion : { "1.3", "1.2" } )
	{
		m_server.Set( "tls-version=" + strVersion );
		CSSLOwner &owner = Connect();
		for ( const std::string &strMessage : vecMessages )
			ASSERT_TRUE( owner.BSend( strMessage ) );
		ASSERT_TRUE( owner.BAwaitMessages( m_net, vecMessages.size() ) );

		EXPECT_TRUE( owner.m_vecMessages == vecMessages ) << strVersion;
		EXPECT_STREQ( owner.m_vecNames[0], "localhost" );
		// Makes sure that the version asked for was really negotiated, or both rounds might test
		// the same one.
		EXPECT_THAT( m_server.Ask( "cipher" ), StartsWith( "TLSv" + strVersion ) );
	}
	EXPECT_EQ( m_server.Get( "violations" ), 0 );
}

TEST_F( NetConnectionSSL, ARawStreamHasNoFramesInside )
{
	m_server.Set( "framed=0" );
	CSSLOwner &owner = Connect( k_uNetFlagRawStream | k_uNetFlagRawStreamSend );
	ASSERT_TRUE( owner.BSend( "bare" ) && owner.BAwaitMessages( m_net, 1 ) );
	EXPECT_EQ( m_server.AskBytes( "message 0" ), "bare" );
	EXPECT_THAT( owner.m_vecMessages, ElementsAre( "bare" ) );
}

TEST_F( NetConnectionSSL, NothingIsSentToAServerThatFailsTheCheck )
{
	for ( std::string strCertificate : { "unknown-authority", "expired", "good" } )
	{
		m_server.Set( "certificate=" + strCertificate );
		CSSLOwner &owner = Connect();
		// The first two certificates are accepted by the owner and must fail in the context's own
		// check. The good one passes there and is refused by the owner, so either check alone is
		// enough to stop the connection.
		owner.m_bAccepts = strCertificate != "good";
		// The message is taken before the handshake has decided anything. It must wait there, and
		// the count at the end shows that it never left.
		EXPECT_TRUE( owner.BSend( "secret" ) );
		EXPECT_THAT( owner.AwaitEvents( m_net ), StartsWith( "disconnected" ) ) << strCertificate;
	}
	EXPECT_EQ( m_server.Get( "messages" ), 0 );
}

TEST_F( NetConnectionSSL, BytesThatAreNotTLSEndIt )
{
	// A server that heard the alert might be the first to close.
	m_server.Set( "reading=0" );
	CSSLOwner &owner = Connect();
	EXPECT_TRUE( owner.BSend( "unread" ) && BAwaitCounter( "handshakes", 1 ) );
	// Goes onto the socket without encryption, in the middle of a session. The 1 below shows that
	// this side ended it, where a close by the server would give 38.
	m_server.Ask( "write-clear " + CStandIn::Data( "HTTP/1.1 400 Bad Request\r\n" ) );
	EXPECT_EQ( owner.AwaitEvents( m_net ), "disconnected 1" );
	EXPECT_THAT( owner.m_vecMessages, ElementsAre() );
}

TEST_F( NetConnectionSSL, DisconnectingSendsTheNoticeOfClosing )
{
	CSSLOwner &owner = Establish();

	// With the clocks stopped the connection waits for its session, however busy the machine is.
	Plat_MoveClocks( 0, 0 );
	EXPECT_TRUE( owner.BSend( "last" ) );
	CNet::AsyncDisconnect( owner.m_hConnection );
	// The notice must come behind the queued message, which is checked below once the clocks run
	// again.
	EXPECT_TRUE( BAwaitCounter( "close-notifies", 1 ) );
	Plat_MoveClocks( 1, 0 );

	EXPECT_EQ( m_server.AskBytes( "message -1" ), "last" );
	EXPECT_THAT( owner.AwaitEvents( m_net ), StartsWith( "disconnected" ) );
}

TEST_F( NetConnectionSSL, DisconnectingDoesNotWaitForAHandshakeThatNeverEnds )
{
	m_server.Set( "stall=hello" );
	CSSLOwner &owner = Connect();
	// The server has seen the client's hello and does not go on, so the session cannot finish and
	// its notice of closing can never be sent.
	EXPECT_TRUE( owner.BSend( "never" ) && BAwaitCounter( "hellos", 1 ) );
	CNet::AsyncDisconnect( owner.m_hConnection );
	EXPECT_TRUE( BAwaitCounter( "ended", 1 ) );
	EXPECT_THAT( owner.AwaitEvents( m_net ), StartsWith( "disconnected" ) );
}

TEST_F( NetConnectionSSL, TheServersLastMessageComesBeforeTheEnd )
{
	CSSLOwner &owner = Establish();

	// The connection waits for its session only so long, and a busy machine may need longer.
	Plat_MoveClocks( 0, 0 );
	m_server.Ask( "send 2a*1000000" );
	m_server.Ask( "close" );
	// An end that comes too early stops the wait as well, so that a lost message fails the test
	// without a long delay.
	EXPECT_TRUE( m_net.BRunUntil( [&] { return owner.m_cMessages == 2 || owner.BHasEvents(); } ) );
	Plat_MoveClocks( 1, 0 );

	// 2a is the code of the asterisk.
	EXPECT_TRUE( owner.m_vecMessages.back() == std::string( 1000000, '*' ) );
	EXPECT_THAT( owner.AwaitEvents( m_net ), StartsWith( "disconnected" ) );
}

TEST_F( NetConnectionSSL, ABadFrameInsideEndsItAndNothingBehindItArrives )
{
	using namespace std::string_literals;
	CSpewCapture spew;
	CSSLOwner &owner = Establish();
	// The first write holds a good frame and a bad header, the second a sound frame. Only what
	// lies before the bad header may arrive.
	m_server.Ask( "write " + CStandIn::Data( "\4\0\0\0ZT01good\4\0\0\0HTTP"s ) + " " + CStandIn::Data( "\4\0\0\0ZT01more"s ) );
	EXPECT_THAT( owner.AwaitEvents( m_net ), StartsWith( "disconnected" ) );
	EXPECT_THAT( owner.m_vecMessages, ElementsAre( "hello", "good" ) );
	EXPECT_THAT( spew.Take(), testing::HasSubstr( "invalid packet header" ) );
}

TEST_F( NetConnectionSSL, HundredsAreDestroyedAtOnceInTheirHandshakes )
{
	m_server.Set( "stall=certificate" );
	BeginHandshakes( BEmulated() ? 200 : 500 );  // 500 would take the emulator a minute
	DestroyConnections();
	// The server sees every socket closed, which shows that no connection was left behind by a
	// handshake cut short.
	EXPECT_TRUE( BAwaitCounter( "open", 0 ) );
}

TEST_F( NetConnectionSSLEnd, DestroyedInHandshakeAndTransfer )
{
	// Destroying or withdrawing empties the list, so the transfer that follows starts with a new
	// owner.
	BeginHandshakes( 4 );
	DestroyConnections();
	BeginTransfer();
	DestroyConnections();
	EXPECT_TRUE( BAwaitCounter( "open", 0 ) );
}

TEST_F( NetConnectionSSLEnd, OwnerWithdrawsInHandshakeAndTransfer )
{
	BeginHandshakes( 4 );
	// Here the connections are not destroyed by the test. Losing the owner has to be enough to end
	// them.
	WithdrawOwners();
	BeginTransfer();
	WithdrawOwners();
	EXPECT_TRUE( BAwaitCounter( "open", 0 ) );
}

TEST_F( NetConnectionSSLEnd, NetworkShutsDownInHandshakeAndTransfer )
{
	// The network shuts down only once, so both states must exist together. The owner of the
	// transfer stays in the list, and three more join it to make four. The transfer comes first,
	// as its waits would let the handshakes finish.
	BeginTransfer();
	BeginHandshakes( 4 );
	m_net.ShutDownNetwork();
	EXPECT_TRUE( BAwaitCounter( "open", 0 ) );
}

#ifndef SANITIZED_BUILD
TEST( NetConnectionSSLUnderHelgrind, EndsWithoutARace )
{
	SKIP_IF_EMULATED( "valgrind does not run under qemu" );
	// Runs the three tests of that fixture again under valgrind's race detector. A test added to
	// or taken from the fixture changes this number.
	EXPECT_EQ( CountPassedUnderHelgrind( "NetConnectionSSLEnd.*" ), 3 );
}
#endif
