// Packets between two games, each with its own process and engine.

#include "bench/compare.h"
#include "clientdll/p2p/transport/channel.h"
#include "clientdll/p2p/transport/pseudotcp.h"
#include "core0/threadtools.h"
#include "interfaces/iclientnetworking.h"
#include "public/callbacks/p2p.h"
#include "tests/fixture/world.h"

#include <atomic>
#include <mutex>

namespace
{
constexpr AppId_t k_nGame = 480;
constexpr int k_cubLargePacket = 1024 * 1024;
constexpr int k_cLargePackets = 16;  // in one iteration

// The game keeps this many on their way, so the stream never runs dry. If it queued all at once, the time would be that of
// touching new memory.
constexpr int k_cLargePacketsAhead = 4;

constexpr int k_cubSmallPacket = 64;

// One process's game, connected to the other's.
class CGame
{
public:
	CGame( const char *pchAccount, CTavokID idPeer ) : m_idPeer( idPeer ) { m_ui.LogOn( pchAccount ); }

	void Send( int cubPacket, EP2PSendType eSendType )
	{
		m_net.SendP2PPacket( m_idPeer, m_vecPacket.data(), cubPacket, eSendType, 0 );
	}

	// Polls until a packet is there. A game that expects bulk data pauses between its looks.
	void Read( bool bPause )
	{
		uint32 cubPacket = 0;
		while ( !m_net.IsP2PPacketAvailable( &cubPacket, 0 ) )
		{
			if ( bPause )
				ThreadSleep( 1 );
		}
		m_net.ReadP2PPacket( m_vecPacket.data(), cubPacket, &cubPacket, NULL, 0 );
	}

	const CTavokID m_idPeer;
	CClient m_ui = CClient::Local();
	CClient m_game = m_ui.NewPipe( k_nGame );
	IClientNetworking &m_net = m_game.Get( &IClientEngine::GetIClientNetworking );
	std::vector< uint8 > m_vecPacket = std::vector< uint8 >( k_cubLargePacket );
};

// Answers every packet with a small one.
void RunReceiver( CTavokID idSender, bool bBulk )
{
	UseMachine( "receiver" );
	CGame game( "receiver", idSender );
	TellParent( "ready" );
	game.m_game.WaitFor< P2PSessionIncoming_t >();
	game.m_net.AcceptP2PSessionWithUser( idSender );
	for ( ;; )
	{
		game.Read( bBulk );
		game.Send( k_cubSmallPacket, k_EP2PSendTypeUnreliable );
	}
}

template < bool bBulk >
void BetweenGames( benchmark::State &state )
{
	auto MakeAccount = []( const char *pchCommand ) {
		return CTavokID( uint64( std::stoull( CWorld::Shared().Service( pchCommand ) ) ) );
	};
	const CTavokID idSender = MakeAccount( "account sender" ), idReceiver = MakeAccount( "account receiver" );
	CHostProcess receiver( []( CTavokID idPeer ) { RunReceiver( idPeer, bBulk ); }, idSender );
	receiver.Hear();

	CGame game( "sender", idReceiver );
	game.Send( k_cubSmallPacket, k_EP2PSendTypeReliable );
	game.Read( true );
	auto Exchange = [&] {
		for ( int i = 0; i < ( bBulk ? k_cLargePackets : 1 ); i++ )
		{
			game.Send( bBulk ? k_cubLargePacket : k_cubSmallPacket, bBulk ? k_EP2PSendTypeReliable : k_EP2PSendTypeUnreliable );
			game.Read( bBulk );
		}
	};

	for ( int i = 1; bBulk && i < k_cLargePacketsAhead; i++ )
		game.Send( k_cubLargePacket, k_EP2PSendTypeReliable );
	Exchange();
	for ( auto _ : state )
		Exchange();
}

// The pseudo-TCP on a channel with a thread of its own, and nothing else: no messages, queues or pipes.
class CBareStream final : private IP2PChannelListener, private IPseudoTcpNotify
{
public:
	~CBareStream() { m_pChannel->Release(); }

	void Gather() { m_pChannel->Connect(); }
	void ConnectTo( const CBareStream &peer )
	{
		WaitUntil( [&] { return peer.m_bHasCandidate.load(); } );
		m_pChannel->AddRemoteCandidates( { &peer.m_candidate, 1 } );
	}

	// Sends more bytes, and runs the timers.
	void Run( uint64 cubMore = 0 )
	{
		std::lock_guard lock( m_mutex );
		m_cubToSend += cubMore;
		m_pTCP->Connect();
		m_pTCP->NotifyClock();
		Fill();
	}

	std::atomic< bool > m_bConnected = false;
	std::atomic< uint64 > m_cubReceived = 0;

private:
	void Fill()
	{
		for ( uint32 cubTaken = 1; m_cubToSend > 0 && cubTaken > 0; m_cubToSend -= cubTaken )
			cubTaken = m_pTCP->Send( { m_rgubData, size_t( std::min< uint64 >( m_cubToSend, sizeof( m_rgubData ) ) ) }, false );
	}

	void OnChannelMessage( const Candidate &candidate ) override
	{
		if ( !m_bHasCandidate )
			m_candidate = candidate;
		m_bHasCandidate = true;
	}

	void OnChannelStateChanged( const ChannelState_t &state ) override { m_bConnected = state.m_bConnected; }
	void OnPseudoTcpOpen() override {}
	void OnPseudoTcpClosed() override {}

	EWriteResult WritePseudoTcpPacket( std::span< const uint8 > segment ) override
	{
		m_pChannel->SendPacket( segment );
		return k_EWriteResultWritten;
	}

	void OnReadPacket( std::span< const uint8 > segment ) override
	{
		std::lock_guard lock( m_mutex );
		if ( !m_pTCP->NotifyPacket( segment ) )
			return;
		while ( const uint32 cubRead = m_pTCP->Recv( m_rgubData ) )
			m_cubReceived += cubRead;
		Fill();
	}

	const std::unique_ptr< IP2PTransport > m_pTransport = CreateNiceTransport();
	IP2PChannel *const m_pChannel = m_pTransport->CreateChannel( *this, NULL, NULL );
	Candidate m_candidate;
	std::atomic< bool > m_bHasCandidate = false;
	CThreadMutex m_mutex;
	const std::unique_ptr< CPseudoTcp > m_pTCP = CPseudoTcp::Create( *this, 0 );
	uint64 m_cubToSend = 0;
	uint8 m_rgubData[16384] = {};
};

void BarePseudoTcp( benchmark::State &state )
{
	CBareStream sender, receiver;
	sender.Gather();
	receiver.Gather();
	sender.ConnectTo( receiver );
	receiver.ConnectTo( sender );
	WaitUntil( [&] { return sender.m_bConnected && receiver.m_bConnected; } );

	uint64 cubSent = 0;
	auto Transfer = [&]( uint64 cubMore ) {
		sender.Run( cubMore );
		for ( cubSent += cubMore; receiver.m_cubReceived < cubSent; ThreadSleep( 1 ) )
		{
			sender.Run();
			receiver.Run();
		}
	};
	Transfer( k_cubLargePacket );
	for ( auto _ : state )
		Transfer( k_cLargePackets * k_cubLargePacket );
}

void OneStepOfTheMainLoop( benchmark::State &state )
{
	for ( auto _ : state )
		ThreadSleep( 50 );
}
}  // namespace

BENCH_AGAINST(
	"reliable P2P packets of 1 MiB, direct", BetweenGames< true >, "bare pseudo-TCP", BarePseudoTcp, 1 / 0.7, k_EBenchClockWall );
BENCH_AGAINST( "a small P2P packet there and back", BetweenGames< false >, "one step of 50 ms", OneStepOfTheMainLoop, 0.1,
	k_EBenchClockWall );
