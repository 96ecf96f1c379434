// Reliable UDP against the service's stand-in, over real sockets and a bad network.

#include "common/net/clientkeymgr.h"
#include "common/net/net_misc.h"
#include "common/net/udpstats.h"
#include "core1/convar.h"
#include "tests/common/net/encryptedchannel.h"
#include "tests/support/machine.h"
#include "tests/support/matchers.h"
#include "tests/support/network.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;
using testing::ElementsAre;

namespace
{

class UDPService : public testing::Test
{
protected:
	explicit UDPService( const std::vector< std::string > &vecSettings = {} ) : m_server( "cm_udp", vecSettings ) {}

	~UDPService() override
	{
		SendRetries().Revert();
		// The first argument is the rate of the clocks and the second a jump in seconds: 1 and 0
		// mean normal speed from here on.
		Plat_MoveClocks( 1, 0 );
	}

	static ConVar &SendRetries() { return *static_cast< ConVar * >( FindConCommandBase( "@cUDPSendRetries" ) ); }

	// An eager server cuts the waits of a bad network from seconds to milliseconds by asking for resends all the
	// time. Each of those is a send, so the limit of eight has to go.
	void SpoilNetwork()
	{
		SendRetries().SetValue( 1000000 );
		m_server.Set( "eager=1" );
		m_relay.Set( "loss=10 repeat=5 swap=5" );
	}

	void Connect( INetFilterKeyCallback *pKeys = NULL )
	{
		m_owner.Connect( k_EConnectionTypeUDP, AddressOf( m_relay ), pKeys ? k_uNetFlagEncrypt : 0, pKeys );
		// A fatal assertion in a helper leaves the helper and not the test, which goes on without
		// a connection.
		ASSERT_EQ( m_owner.AwaitEvents( m_net ), "connected" );
	}

	HConnection Search( CRecordingOwner &owner, const std::vector< netadr_t > &vecAdrs )
	{
		m_net.RunFrame();  // or the search counts from the last frame, before the stand-ins were started
		return owner.m_hConnection = CNet::AsyncConnect( k_EConnectionTypeUDP, &owner, vecAdrs.data(), vecAdrs.size(),
				   k_uNetFlagNoIOCP, NULL, NULL, NULL, eNetQOSLevelMedium );
	}

	CStandIn m_server;
	// Has to be declared after m_server, since members are built in this order and the port is
	// read here.
	CStandIn m_relay{ "relay", { "to=" + std::to_string( m_server.GetPort() ) } };
	CNetFixture m_net;
	CRecordingOwner m_owner;
};

class UDPEncrypted : public UDPService
{
protected:
	UDPEncrypted() : UDPService( { "encrypted=1" } ) { PrepareEncryptionFor( m_server ); }

	CClientKeyMgr m_keys;
};

// 500 small ones, of one packet to three, and then one of the given size: behind that, no other could be queued.
std::vector< std::string > MixedMessages( size_t cubLast )
{
	std::vector< std::string > vecMessages;
	// From 1 byte for i = 0 to 2496 for i = 499. At 1164 bytes a packet the longest need three, as
	// two hold 2328.
	for ( unsigned i = 0; i < 500; i++ )
		vecMessages.push_back( RandomBytes( 1 + i * 5, i + 2 ) );
	vecMessages.push_back( RandomBytes( cubLast ) );
	return vecMessages;
}

}  // namespace

TEST_F( UDPService, EchoesMessagesAndDatagramsAndLeavesInGoodOrder )
{
	Connect();
	EXPECT_EQ( CNet::GetLocalAddress( m_owner.m_hConnection ).ip, k_unLoopbackIP );
	ASSERT_TRUE( m_owner.BSend( "message" ) );
	ASSERT_TRUE( CNet::BAsyncSendDatagram( m_owner.m_hConnection, "datagram", 8 ) );
	ASSERT_TRUE( m_owner.BAwaitMessages( m_net, 2 ) );
	EXPECT_THAT( m_owner.m_vecMessages, ElementsAre( "message", "datagram" ) );

	// The disconnect follows at once, while most of this message is still to be sent: 100000 /
	// 1164 makes 86 packets, and eight may be under way at a time. It has to arrive whole all the
	// same.
	ASSERT_TRUE( m_owner.BSend( RandomBytes( 100000 ) ) );
	CNet::AsyncDisconnect( m_owner.m_hConnection );
	EXPECT_EQ( m_owner.AwaitEvents( m_net ), "disconnected 1" );
	// 7 for "message", 8 for "datagram" and 100000 for the large one, so leaving cut nothing off.
	EXPECT_EQ( m_server.Get( "bytes" ), 100015 );

	Connect();
	m_server.Ask( "close" );
	EXPECT_EQ( m_owner.AwaitEvents( m_net ), "disconnected 38" );
	EXPECT_TRUE( m_net.BRunUntil( [&] { return m_server.Get( "open" ) == 0; } ) );
	EXPECT_EQ( m_server.Get( "violations" ), 0 );
}

TEST_F( UDPService, ReceivesTheLargestMessage )
{
	m_owner.Connect( k_EConnectionTypeUDP, AddressOf( m_server ) );
	ASSERT_EQ( m_owner.AwaitEvents( m_net ), "connected" );
	// 5a is 'Z' and 21 is '!', so the message has 12583007 + 1 = 12583008 bytes. The router's test
	// in udpconnection_test.cpp accepts that size and refuses one byte more.
	m_server.Ask( "send 5a*12583007+21" );
	ASSERT_TRUE( m_owner.BAwaitMessages( m_net, 1 ) );
	// Compared inside EXPECT_TRUE, because a failing EXPECT_EQ would print strings of twelve
	// megabytes.
	EXPECT_TRUE( m_owner.m_vecMessages[0] == std::string( 12583007, 'Z' ) + "!" );
}

TEST_F( UDPService, MessagesCrossABadNetworkWholeOnceAndInOrder )
{
	Connect();
	SpoilNetwork();
	std::vector< std::string > vecMessages = MixedMessages( 6 * 1024 * 1024 );
	for ( const std::string &strMessage : vecMessages )
		ASSERT_TRUE( m_owner.BSend( strMessage ) );

	ASSERT_TRUE( m_net.BRunUntil( [&] { return m_owner.m_cMessages >= vecMessages.size() || m_owner.BHasEvents(); }, 300s ) );
	// Time for a surplus copy to arrive: the wait above ends with the last message expected, and a
	// repeated one could still come after it.
	m_net.RunFor( 100ms );
	EXPECT_EQ( m_owner.TakeEvents(), "" );
	EXPECT_TRUE( m_owner.m_vecMessages == vecMessages );
	EXPECT_EQ( m_server.Get( "messages" ), 501 );
	EXPECT_EQ( m_server.Get( "violations" ), 0 );
	for ( const char *pchMishap : { "dropped", "repeated", "swapped" } )
		EXPECT_GT( m_relay.Get( pchMishap ), 500 ) << pchMishap;
}

// With the protocol's own times and limit, on clocks that run fast.
TEST_F( UDPService, LostPacketsOfTheSetUpAreSentAgain )
{
	Plat_MoveClocks( 3, 0 );
	m_relay.Set( "drop-up=1 drop-down=1" );
	Connect();
	// With one packet lost each way, the first ping does not reach the server and the answer to
	// the second is lost. The third brings the server's count to 2, and still there may be just
	// one connection.
	EXPECT_GE( m_server.Get( "pings" ), 2 );
	EXPECT_EQ( m_server.Get( "connections" ), 1 );
}

TEST_F( UDPService, TotalLossFailsAfter24SecondsWithAReport )
{
	Connect();
	m_relay.Set( "loss=100" );
	Plat_MoveClocks( 0, 0 );
	m_net.RunFrame();
	ASSERT_TRUE( m_owner.BSend( "small" ) );
	ASSERT_TRUE( m_owner.BSend( std::string( 20000, 'x' ) ) );

	double flStart = Plat_FloatTime();
	while ( !m_owner.BHasEvents() && Plat_FloatTime() < flStart + 60 )
	{
		Plat_MoveClocks( 0, 0.05 );
		m_net.RunFrame();
	}
	// A packet is sent eight times, three seconds apart, and given up three seconds after the
	// last: 8 * 3 = 24.
	EXPECT_NEAR( Plat_FloatTime() - flStart, 24.2, 0.3 );
	EXPECT_EQ( m_owner.TakeEvents(), "disconnected 37" );
	// Number 3 carries the small message and 4 to 21 the other, as 20000 / 1164 makes 18 packets.
	// Of these 19, eight went out, up to number 10, and 11 were left.
	EXPECT_STREQ( CNet::GetDisconnectText( m_owner.m_hConnection ),
		"CUDPConnection::OnFailedSend() failure info\n"
		"  pending unsent: 11, unacked sent: 8, our seq sent: 10\n"
		"  message pending type 6, packets 1, seq [3, 3], first unacked: 3, size 5\n"
		"  message pending type 6, packets 18, seq [4, 21], first unacked: 4, size 20000\n" );
}

// No machine makes two real delays equal to the millisecond, so the clocks stand and the servers add the times.
TEST_F( UDPService, OfServersAt40And20And20MillisecondsTheSecondIsChosen )
{
	CStandIn first( "cm_udp", { "load=40" } ), second( "cm_udp", { "load=20" } ), third( "cm_udp", { "load=20" } );
	Plat_MoveClocks( 0, 0 );
	uint64 cPktsBefore = g_UDPConnectionStats.pkts_recv;
	Search( m_owner, { AddressOf( first ), AddressOf( second ), AddressOf( third ) } );
	ASSERT_TRUE( m_net.BRunUntil( [&] { return g_UDPConnectionStats.pkts_recv == cPktsBefore + 3; } ) );

	// Slow clocks leave a busy machine enough time for the rest of the set-up.
	Plat_MoveClocks( 0.1, 0 );
	EXPECT_EQ( m_owner.AwaitEvents( m_net ), "connected" );
	// Second and third tie at 20, and the order of the addresses decides.
	EXPECT_THAT( std::vector( { first.Get( "connections" ), second.Get( "connections" ), third.Get( "connections" ) } ),
		ElementsAre( 0, 1, 0 ) );
}

TEST_F( UDPService, SearchTakesTheNearServerAndNoIntruder )
{
	CStandIn far( "cm_udp", { "delay=3000", "intruder=accept,challenge,data,datagram,disconnect" } );
	m_server.Set( "delay=20" );
	HConnection hConnection = Search( m_owner, { AddressOf( far ), AddressOf( m_server ) } );
	ASSERT_EQ( m_owner.AwaitEvents( m_net ), "connected" );
	EXPECT_EQ( CNet::GetRemoteAddress( hConnection ), AddressOf( m_server ) );

	ASSERT_TRUE( m_owner.BSend( "hello" ) );
	ASSERT_TRUE( m_owner.BAwaitMessages( m_net, 1 ) );
	EXPECT_THAT( m_owner.m_vecMessages, ElementsAre( "hello" ) );
	EXPECT_EQ( m_server.Get( "violations" ), 0 );
}

// As a session connects: to the best of several, and with its flags.
TEST_F( UDPEncrypted, ChannelFollowsASearchAndCrossesABadNetwork )
{
	CStandIn deaf( "cm_udp", { "answer=none" } );
	const netadr_t rgAdrs[] = { AddressOf( deaf ), AddressOf( m_relay ) };
	constexpr uint32 k_uNetFlags = k_uNetFlagNoIOCP | k_uNetFlagBindPortRange | k_uNetFlagEncrypt | k_uNetFlagUnboundSocket;
	m_net.RunFrame();  // as in Search
	m_owner.m_hConnection =
		CNet::AsyncConnect( k_EConnectionTypeUDP, &m_owner, rgAdrs, 2, k_uNetFlags, &m_keys, NULL, NULL, eNetQOSLevelMedium );
	ASSERT_EQ( m_owner.AwaitEvents( m_net ), "connected" );
	EXPECT_EQ( m_server.Get( "handshakes" ), 1 );

	ASSERT_TRUE( CNet::BAsyncSendDatagram( m_owner.m_hConnection, "datagram", 8 ) );
	ASSERT_TRUE( m_owner.BAwaitMessages( m_net, 1 ) );
	// Emptied here so that the comparison with vecMessages below holds. The owner's count of
	// messages goes on, hence the extra 1 in the later wait.
	EXPECT_THAT( std::exchange( m_owner.m_vecMessages, {} ), ElementsAre( "datagram" ) );

	SpoilNetwork();
	std::vector< std::string > vecMessages = MixedMessages( 100000 );
	for ( const std::string &strMessage : vecMessages )
		ASSERT_TRUE( m_owner.BSend( strMessage ) );
	ASSERT_TRUE( m_owner.BAwaitMessages( m_net, 1 + vecMessages.size() ) );
	EXPECT_TRUE( m_owner.m_vecMessages == vecMessages );
	EXPECT_EQ( m_server.Get( "violations" ), 0 );
}

TEST_F( UDPEncrypted, LastWordsArriveBeforeTheEnd )
{
	Connect( &m_keys );
	m_server.Ask( "send " + CStandIn::Data( "goodbye" ) );
	m_server.Ask( "close" );
	// No frame runs between this event and the check of the messages, so the goodbye must have
	// been delivered by the time the end was reported.
	EXPECT_EQ( m_owner.AwaitEvents( m_net ), "disconnected 38" );
	EXPECT_THAT( m_owner.m_vecMessages, ElementsAre( "goodbye" ) );
}

TEST_F( UDPEncrypted, RefusedHandshakeEndsTheConnectionInGoodOrder )
{
	m_server.Set( "result=2" );
	m_owner.Connect( k_EConnectionTypeUDP, AddressOf( m_server ), k_uNetFlagEncrypt, &m_keys );
	EXPECT_EQ( m_owner.AwaitEvents( m_net ), "failed 36" );
	EXPECT_TRUE( m_net.BRunUntil( [&] { return m_server.Get( "disconnects" ) == 1; } ) );
	m_net.RunFor( 100ms );
	EXPECT_EQ( m_owner.TakeEvents(), "" );
}

namespace
{

// Leaves connections in every state that holds something: searching, connecting, and in the middle of large
// messages both ways, with packets held and a message on the pool.
class UDPInterrupted : public UDPEncrypted
{
protected:
	void GetBusy()
	{
		Connect( &m_keys );
		SpoilNetwork();
		m_server.Ask( "send 5a*2000000" );
		ASSERT_TRUE( m_owner.BSend( std::string( 500000, 'x' ) ) );
		uint64 cPktsBefore = g_UDPConnectionStats.pkts_recv;
		// 2000000 bytes make some 1700 packets, so after a hundred the message is still far from
		// whole.
		ASSERT_TRUE( m_net.BRunUntil( [&] { return g_UDPConnectionStats.pkts_recv > cPktsBefore + 100; } ) );

		// However slow the machine, these two are not to time out by themselves.
		Plat_MoveClocks( 0, 0 );
		Search( m_searching, { AddressOf( m_deaf ), AddressOf( m_deaf ) } );
		m_connecting.Connect( k_EConnectionTypeUDP, AddressOf( m_deaf ) );
		// No frame runs after this, so the caller interrupts while the message is still on its
		// way.
		ASSERT_TRUE( m_owner.BSend( std::string( 500000, 'x' ) ) );
	}

	// Past every time-out that was running.
	void ExpectSilence()
	{
		// Thirty jumps of a second exceed the 24 seconds after which unacknowledged packets end a
		// connection.
		for ( int cSeconds = 0; cSeconds < 30; cSeconds++ )
		{
			Plat_MoveClocks( 1, 1 );
			m_net.RunFrame();
		}
		EXPECT_EQ( m_owner.TakeEvents() + m_searching.TakeEvents() + m_connecting.TakeEvents(), "" );
		// The server's large message was cut off and must not be handed over in part.
		EXPECT_EQ( m_owner.m_cMessages, 0u );
	}

	CStandIn m_deaf{ "cm_udp", { "answer=none" } };
	CRecordingOwner m_searching;
	CRecordingOwner m_connecting;
};

}  // namespace

TEST_F( UDPInterrupted, ByShutdown )
{
	GetBusy();
	m_net.ShutDownNetwork();
	EXPECT_EQ( g_UDPConnectionStats.connections_udp, 0u );
	ExpectSilence();
}

TEST_F( UDPInterrupted, ByOwnersThatWithdraw )
{
	GetBusy();
	for ( CRecordingOwner *pOwner : { &m_owner, &m_searching, &m_connecting } )
		pOwner->Withdraw();
	EXPECT_TRUE( m_net.BRunUntil( [] { return CNet::GetConnectionCount( k_EConnectionTypeUDP ) == 0; } ) );
	ExpectSilence();
}

#ifndef SANITIZED_BUILD
TEST( UDPUnderHelgrind, InterruptionsHaveNoRace )
{
	SKIP_IF_EMULATED( "valgrind does not run under qemu" );
	// The pattern matches the two tests above; if that fixture gets another test, the number here
	// has to follow.
	EXPECT_EQ( CountPassedUnderHelgrind( "UDPInterrupted.*" ), 2 );
}
#endif
