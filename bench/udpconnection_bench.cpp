// The protocol lets eight packets travel in a round trip. Over a long way that ceiling is a matter of arithmetic.
// On loopback a round trip is whatever the peer takes, so there a bare socket measures it.

#include "bench/compare.h"
#include "common/net/udppacket.h"
#include "common/net/udpstats.h"
#include "core1/filedescriptor.h"
#include "tests/support/network.h"

#include <netinet/in.h>

namespace
{
constexpr int k_cMilliSecLongWay = 50;

constexpr uint32 WindowsPerRun( int cMilliSecRoundTrip )
{
	// Over the long way, 20 windows of 50 ms each make a run of one second.
	return cMilliSecRoundTrip > 0 ? 20 : 200;
}

// A run is a whole number of full datagrams, so no short packet ends it. With eight packets in a
// window, the long way has 20 * 8 = 160 of them and loopback 200 * 8 = 1,600.
constexpr uint32 BytesPerRun( int cMilliSecRoundTrip )
{
	return WindowsPerRun( cMilliSecRoundTrip ) * k_nMaxUnackedPkts * k_nMaxDatagramSize;
}

std::string SendCommand( int cMilliSecRoundTrip )
{
	return "send 5a*" + std::to_string( BytesPerRun( cMilliSecRoundTrip ) );
}

struct Connection_t
{
	// The relay is started in either case, but with a round trip of 0 the connection goes straight
	// to the server. For 50 ms the relay gets a delay of 25.
	explicit Connection_t( int cMilliSecRoundTrip )
		: m_relay(
			  "relay", { "to=" + std::to_string( m_server.GetPort() ), "delay=" + std::to_string( cMilliSecRoundTrip / 2 ) } )
	{
		m_owner.m_bKeepMessages = false;
		m_owner.Connect( k_EConnectionTypeUDP, AddressOf( cMilliSecRoundTrip > 0 ? m_relay : m_server ) );
		m_owner.AwaitEvents( m_net );
	}

	// The order of these members matters: the relay's arguments contain the server's port, so the
	// server has to be constructed first.
	CStandIn m_server{ "cm_udp", { "mode=sink" } };
	CStandIn m_relay;
	CNetFixture m_net;
	CRecordingOwner m_owner;
};

// A run ends as its last packet leaves. From the second run on the window is full at both ends of the measure.
template < int cMilliSecRoundTrip >
void SendInMainLoop( benchmark::State &state )
{
	Connection_t connection( cMilliSecRoundTrip );
	const std::string strMessage( BytesPerRun( cMilliSecRoundTrip ), 'Z' );
	auto BSendOnce = [&] {
		// bytes_sent is a global counter that goes on from run to run, so the goal is set relative
		// to its present value. It includes a header for each packet: a message of 160 datagrams
		// raises the goal by 160 times header plus payload.
		uint64 cubGoal = g_UDPConnectionStats.bytes_sent +
			strMessage.size() / k_nMaxDatagramSize * ( sizeof( UDPPktHdr_t ) + k_nMaxDatagramSize );
		return connection.m_owner.BSend( strMessage ) &&
			connection.m_net.BRunUntil( [&] { return g_UDPConnectionStats.bytes_sent >= cubGoal; } );
	};

	// This run outside the timing fills the window, so that the measured runs start from a steady
	// state.
	BSendOnce();
	for ( auto _ : state )
	{
		if ( !BSendOnce() )
			return state.SkipWithError( "not everything was sent" );
	}
}

template < int cMilliSecRoundTrip >
void ReceiveInMainLoop( benchmark::State &state )
{
	Connection_t connection( cMilliSecRoundTrip );
	auto BReceiveOnce = [&] {
		connection.m_server.Ask( SendCommand( cMilliSecRoundTrip ) );
		// The server sends a whole run as one message, so one more message means that the run is
		// complete.
		return connection.m_owner.BAwaitMessages( connection.m_net, connection.m_owner.m_cMessages + 1 );
	};

	BReceiveOnce();
	for ( auto _ : state )
	{
		if ( !BReceiveOnce() )
			return state.SkipWithError( "not everything arrived" );
	}
}

void WaitOutRoundTrips( benchmark::State &state )
{
	// 20 windows * 50 ms * 1000 gives 1,000,000 microseconds, the time that a run takes if each
	// window needs one round trip.
	for ( auto _ : state )
		usleep( WindowsPerRun( k_cMilliSecLongWay ) * k_cMilliSecLongWay * 1000 );
}

// The least that keeps the window turning where nothing is lost: blocking calls, no copies, no timers.
class CBareClient
{
public:
	static constexpr uint32 k_cPktsPerRun = WindowsPerRun( 0 ) * k_nMaxUnackedPkts;

	explicit CBareClient( const CStandIn &server )
	{
		sockaddr_in adr;
		AddressOf( server ).ToSockadr( &adr );
		const timeval limit = { .tv_sec = 10, .tv_usec = 0 };
		// With this limit a lost packet makes Receive throw after ten seconds instead of blocking
		// the benchmark for good.
		setsockopt( m_socket.Get(), SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof( limit ) );
		if ( connect( m_socket.Get(), reinterpret_cast< sockaddr * >( &adr ), sizeof( adr ) ) != 0 )
			throw std::runtime_error( "no way to the server" );

		// The handshake takes sequence numbers 1 and 2, which is why those are given as message
		// starts. The first word of the server's reply, combined with the mask, is the answer that
		// the connect packet must carry.
		SendNext( k_EUDPPktTypeChallengeReq, 0, 1, 1 );
		Receive();
		m_out.m_rgunPayload[0] = m_in.m_rgunPayload[0] ^ k_nConnectChallengeMask;
		SendNext( k_EUDPPktTypeConnect, sizeof( uint32 ), 2, 1 );
		Receive();
	}

	void SendRun()
	{
		// nSeqStart stays fixed while m_nSeqSent grows. In the first run it is 3, and the loop
		// ends when m_nSeqSent is 1602, after 1,600 packets.
		for ( uint32 nSeqStart = m_nSeqSent + 1; m_nSeqSent + 1 < nSeqStart + k_cPktsPerRun; )
		{
			// With 2 acknowledged, packets 3 to 10 may leave; then the client has to receive until
			// the acknowledged number rises. The run does not wait for its last window, which the
			// next run takes over.
			if ( m_nSeqSent < m_in.m_hdr.m_nSeqAcked + k_nMaxUnackedPkts )
				SendNext( k_EUDPPktTypeData, k_nMaxDatagramSize, nSeqStart, k_cPktsPerRun );
			else
				Receive();
		}
	}

	void ReceiveRun()
	{
		for ( uint32 cPkts = 1; cPkts <= k_cPktsPerRun; cPkts++ )
		{
			Receive();
			// An acknowledgement after every fourth packet reaches the server before its window of
			// eight is used up. As 1,600 is a multiple of four, the last packet of a run is
			// acknowledged too. These packets take no sequence number of their own.
			if ( cPkts % ( k_nMaxUnackedPkts / 2 ) == 0 )
				Send( { .m_nPktType = k_EUDPPktTypeDatagram } );
		}
	}

private:
	struct Packet_t
	{
		UDPPktHdr_t m_hdr;
		uint32 m_rgunPayload[k_nMaxDatagramSize / sizeof( uint32 )] = {};
	};

	void SendNext( EUDPPktType eType, uint16 cubPayload, uint32 nSeqStart, uint32 cPkts )
	{
		Send( { .m_cbPkt = cubPayload,
			.m_nPktType = eType,
			.m_nSeqThis = ++m_nSeqSent,
			.m_nPktsInMsg = cPkts,
			.m_nMsgStartSeq = nSeqStart,
			.m_cbMsgData = cPkts * cubPayload } );
	}

	void Send( const UDPPktHdr_t &hdr )
	{
		// The caller's header lacks what depends on the connection's state. Filling it in here
		// lets every packet, data included, acknowledge what has been received so far.
		m_out.m_hdr = hdr;
		m_out.m_hdr.m_nDstConnectionID = m_in.m_hdr.m_nSrcConnectionID;
		m_out.m_hdr.m_nSeqAcked = m_nSeqReceived;
		send( m_socket.Get(), &m_out, sizeof( hdr ) + hdr.m_cbPkt, 0 );
	}

	void Receive()
	{
		if ( recv( m_socket.Get(), &m_in, sizeof( m_in ), 0 ) <= 0 )
			throw std::runtime_error( "the server is silent" );
		// The maximum keeps the acknowledged number from going back when a packet with a lower
		// sequence number comes in.
		m_nSeqReceived = std::max( m_nSeqReceived, uint32( m_in.m_hdr.m_nSeqThis ) );
	}

	CFileDescriptor m_socket{ socket( AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0 ) };
	Packet_t m_in;
	Packet_t m_out;
	uint32 m_nSeqSent = 0;
	uint32 m_nSeqReceived = 0;
};

void SendFromBareSocket( benchmark::State &state )
{
	CStandIn server( "cm_udp", { "mode=sink" } );
	CBareClient client( server );
	client.SendRun();
	for ( auto _ : state )
		client.SendRun();
}

void ReceiveOnBareSocket( benchmark::State &state )
{
	CStandIn server( "cm_udp", { "mode=sink" } );
	CBareClient client( server );
	for ( auto _ : state )
	{
		// SendCommand( 0 ) asks for exactly the k_cPktsPerRun full datagrams that ReceiveRun
		// counts; a different amount would leave packets over or make it wait in vain.
		server.Ask( SendCommand( 0 ) );
		client.ReceiveRun();
	}
}

// About 1.11 times the baseline's time, which is nine tenths of its speed.
constexpr double k_flAim = 1 / 0.9;
}  // namespace

BENCH_AGAINST( "reliable UDP send, no delay", SendInMainLoop< 0 >, "8 packets a round trip on a bare socket", SendFromBareSocket,
	k_flAim, k_EBenchClockWall );
BENCH_AGAINST( "reliable UDP receive, no delay", ReceiveInMainLoop< 0 >, "8 packets a round trip on a bare socket",
	ReceiveOnBareSocket, k_flAim, k_EBenchClockWall );
BENCH_AGAINST( "reliable UDP send, 50 ms round trip", SendInMainLoop< k_cMilliSecLongWay >, "8 packets every 50 ms",
	WaitOutRoundTrips, k_flAim, k_EBenchClockWall );
BENCH_AGAINST( "reliable UDP receive, 50 ms round trip", ReceiveInMainLoop< k_cMilliSecLongWay >, "8 packets every 50 ms",
	WaitOutRoundTrips, k_flAim, k_EBenchClockWall );
