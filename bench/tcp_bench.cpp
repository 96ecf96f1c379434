/*
 * Measures the TCP connection in two ways: how long the longest main-loop frame gets while a peer
 * refuses to read, and how fast 64 MiB arrive through the main loop compared with blocking recv
 * calls. The peer is a CStandIn steered by text settings and commands, and its counters tell when
 * a connection is open or all messages have arrived. Both receive benchmarks ask for the same
 * stream, so the peer's work is alike on both sides.
 */
#include "bench/compare.h"
#include "core1/filedescriptor.h"
#include "tests/support/network.h"

#include <netinet/in.h>

using namespace std::chrono_literals;

namespace
{
constexpr size_t k_cubMiB = 1024 * 1024;
constexpr size_t k_cMiBPerRun = 64;

// Sends a mebibyte in every frame, without asking whether the connection is blocked.
class CRecklessSender : public CRecordingOwner
{
public:
	bool BFrameFuncSend( const CCycleTimer & )
	{
		// The result of BSend adds 0 or 1, so a refused message is not counted and the total grows
		// by at most one a call.
		m_cMiBSent += BSend( m_strMiB );
		return false;
	}

	const std::string m_strMiB = RandomBytes( k_cubMiB );
	size_t m_cMiBSent = 0;
};

// From the first send into a peer that reads nothing, until the peer has taken up reading and caught up.
void LongestFrameWhilePeerStalls( benchmark::State &state )
{
	CStandIn server( "cm_tcp", { "mode=sink", "reading=0" } );
	CNetFixture net;
	net.SetLongestWait( 1ms );
	CRecklessSender sender;
	sender.Connect( k_EConnectionTypeTCP, AddressOf( server ) );

	CFrameFunction frameFunction( "CRecklessSender", k_EFrameTypeRunOnce, &sender, &CRecklessSender::BFrameFuncSend );
	net.GetFrameFunctionMgr()->Register( &frameFunction );
	bool bSent = net.BRunUntil( [&] { return sender.m_cMiBSent == k_cMiBPerRun; } );
	// A 65th message could carry the peer's count past 64, and the test for exactly 64 below might
	// then never hold.
	net.GetFrameFunctionMgr()->Deregister( &frameFunction );

	server.Set( "reading=1" );
	if ( !bSent || !net.BRunUntil( [&] { return server.Get( "messages" ) == k_cMiBPerRun; } ) )
		state.SkipWithError( "not everything arrived" );
	// The stall happens once, before this loop; each iteration reports that same longest frame.
	for ( auto _ : state )
		state.SetIterationTime( std::chrono::duration< double >( net.GetLongestFrame() ).count() );
}

void FrameFunctionBudget( benchmark::State &state )
{
	for ( auto _ : state )
		state.SetIterationTime( k_cMicroSecFrameFunctionBudget * 1e-6 );
}

void AskForStream( CStandIn &server )
{
	// With the constants above the command reads "send-many 64 5a*1048576".
	server.Ask( "send-many " + std::to_string( k_cMiBPerRun ) + " 5a*" + std::to_string( k_cubMiB ) );
}

void ReceiveRawInMainLoop( benchmark::State &state )
{
	CStandIn server( "cm_tcp", { "framed=0" } );
	CNetFixture net;
	CRecordingOwner owner;
	owner.m_bKeepMessages = false;
	owner.Connect( k_EConnectionTypeTCP, AddressOf( server ), k_uNetFlagRawStream );
	// Waiting until both ends know of the connection keeps the time for connecting out of the
	// measurement.
	net.BRunUntil( [&] { return owner.BHasEvents() && server.Get( "open" ) == 1; } );

	for ( auto _ : state )
	{
		owner.m_cubReceived = 0;
		AskForStream( server );
		if ( !net.BRunUntil( [&] { return owner.m_cubReceived == k_cMiBPerRun * k_cubMiB; } ) )
			return state.SkipWithError( "not everything arrived" );
	}
}

void ReceiveWithBlockingReads( benchmark::State &state )
{
	CStandIn server( "cm_tcp", { "framed=0" } );
	CFileDescriptor client( socket( AF_INET, SOCK_STREAM, 0 ) );

	// The size that the library asks for. It keeps the system from growing the window, which costs both sides alike.
	int cubSocketBuffer = 256 * 1024;
	// This must come before connect, because the TCP handshake fixes the window scale.
	setsockopt( client.Get(), SOL_SOCKET, SO_RCVBUF, &cubSocketBuffer, sizeof( cubSocketBuffer ) );

	sockaddr_in adr;
	AddressOf( server ).ToSockadr( &adr );
	if ( connect( client.Get(), reinterpret_cast< sockaddr * >( &adr ), sizeof( adr ) ) != 0 )
		return state.SkipWithError( "no connection" );
	while ( server.Get( "open" ) == 0 )
		usleep( 1000 );

	std::vector< char > vecBuffer( 64 * 1024 );
	for ( auto _ : state )
	{
		AskForStream( server );
		// recv may return any part of the buffer, so the bytes still due are counted down. The
		// count is unsigned and reaches zero only because the peer sends exactly what was asked
		// for.
		for ( size_t cubLeft = k_cMiBPerRun * k_cubMiB; cubLeft > 0; )
		{
			ssize_t cubRead = recv( client.Get(), vecBuffer.data(), vecBuffer.size(), 0 );
			if ( cubRead <= 0 )
				return state.SkipWithError( "not everything arrived" );
			cubLeft -= cubRead;
		}
	}
}
}  // namespace

BENCH_AGAINST( "TCP longest frame while a peer stalls", LongestFrameWhilePeerStalls, "a frame function's budget",
	FrameFunctionBudget, 1.0, k_EBenchClockManual );
BENCH_AGAINST( "TCP raw receive of 64 MiB", ReceiveRawInMainLoop, "blocking recv", ReceiveWithBlockingReads, k_flNoAim );
