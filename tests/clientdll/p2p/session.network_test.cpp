// Sessions between two processes, over libnice and the stand-in's signalling, STUN and relay.

#include "tests/clientdll/p2p/player.h"

#include "interfaces/iclientgameserver.h"
#include "tests/support/files.h"
#include "tests/support/trialsize.h"

namespace
{
constexpr int k_cubMiB = 1024 * 1024;
constexpr int k_rgnChannels[] = { 0, 7, -1 };

// Bob's game. It does what its parent says, and answers each line.
void RunBob( CTavokID idAlice )
{
	UseMachine( "bob" );
	CPlayer bob( "bob" );
	TellParent( "ready" );
	for ( std::string strLine; !( strLine = HearParent() ).empty(); TellParent( "done" ) )
	{
		int cPackets, cubPacket, cChannels, eSendType;
		if ( strLine == "greet" )
		{
			EXPECT_TRUE( bob.Send( idAlice, "I am back" ) );
		}
		else if ( strLine == "quit" )
		{
			bob.m_game.Release();
		}
		else if ( strLine == "start" )
		{
			std::destroy_at( &bob.m_game );
			std::construct_at( &bob.m_game, bob.m_ui.NewPipe( k_nGame ) );
		}
		else if ( strLine == "stay connected" )
		{
			Advance( 16 );
			EXPECT_FALSE( bob.m_game.BHasCallback( P2PSessionConnectionFailed_t::k_iCallback ) );
		}
		else if ( strLine == "accept" )
		{
			EXPECT_EQ( bob.m_game.WaitFor< P2PSessionIncoming_t >().m_tavokIDRemote, idAlice );
			EXPECT_TRUE( bob.Net().AcceptP2PSessionWithUser( idAlice ) );
		}
		else if ( sscanf( strLine.c_str(), "expect %d %d %d", &cPackets, &cubPacket, &cChannels ) == 3 )
		{
			for ( int i = 0; i < cPackets; i++ )
				ASSERT_TRUE( bob.Read( idAlice, k_rgnChannels[i % cChannels] ) == RandomBytes( cubPacket, i ) ) << i;
		}
		else if ( sscanf( strLine.c_str(), "echo %d %d", &cPackets, &eSendType ) == 2 )
		{
			for ( int i = 0; i < cPackets; i++ )
				EXPECT_TRUE( bob.Send( idAlice, bob.Read( idAlice ), EP2PSendType( eSendType ) ) );
		}
	}
}

class P2PBetweenProcesses : public testing::Test, public CWorld
{
protected:
	P2PBetweenProcesses() : CWorld( { "own-hosts=1" } ) { StartBob(); }

	void StartBob()
	{
		m_bob.emplace( []( CTavokID idAlice ) { RunBob( idAlice ); }, m_idAlice );
		ASSERT_EQ( m_bob->Hear(), "ready" );
	}

	// Bob follows the line while Alice does her part.
	void WithBob(
		const std::string &strLine, const std::function< void() > &fnAlice = [] {} )
	{
		m_bob->Tell( strLine );
		fnAlice();
		ASSERT_EQ( m_bob->Hear(), "done" );
	}

	void ExpectEchoes( const std::vector< std::string > &vecPackets, EP2PSendType eSendType )
	{
		WithBob( "echo " + std::to_string( vecPackets.size() ) + " " + std::to_string( eSendType ), [&] {
			for ( const std::string &strPacket : vecPackets )
			{
				ASSERT_TRUE( m_alice.Send( m_idBob, strPacket, eSendType ) );
				ASSERT_TRUE( m_alice.Read( m_idBob ) == strPacket ) << strPacket.size();
			}
		} );
	}

	void SendLargePackets( int cPackets )
	{
		WithBob( "expect " + std::to_string( cPackets ) + " 1048576 1", [&] {
			for ( int i = 0; i < cPackets; i++ )
				ASSERT_TRUE( m_alice.Send( m_idBob, RandomBytes( k_cubMiB, i ) ) );
		} );
	}

	void Connect()
	{
		ASSERT_TRUE( m_alice.Send( m_idBob, RandomBytes( 5, 0 ) ) );
		WithBob( "accept" );
		WithBob( "expect 1 5 1" );
	}

	void CloseAndWaitForReport( int cReports = 1 )
	{
		ASSERT_TRUE( m_alice.Net().CloseP2PSessionWithUser( m_idBob ) );
		WaitForService( "@alice count ClientUDSP2PSessionEnded", std::to_string( cReports ) );
	}

	const CTavokID m_idAlice = MakeAccount( *this, "alice" );
	const CTavokID m_idBob = MakeAccount( *this, "bob" );
	CPlayer m_alice{ "alice" };
	std::optional< CHostProcess > m_bob;
};
}  // namespace

// The full size is TAVOK_P2P_MEGABYTES=50.
TEST_F( P2PBetweenProcesses, DeliversQueuedUnreliableAndLargePacketsInOrderAndReportsTheBytes )
{
	// The queue takes packets while it holds at most 1 MiB.
	constexpr int k_cQueued = 1025;
	for ( int i = 0; i < k_cQueued; i++ )
		ASSERT_TRUE( m_alice.Send(
			m_idBob, RandomBytes( 1024, i ), i % 2 ? k_EP2PSendTypeUnreliable : k_EP2PSendTypeReliable, k_rgnChannels[i % 3] ) );
	EXPECT_FALSE( m_alice.Send( m_idBob, "too many" ) );
	EXPECT_TRUE( m_alice.Send( m_idBob, "never sent", k_EP2PSendTypeUnreliableNoQueue ) );
	EXPECT_EQ( m_alice.GetStatus( m_idBob )->m_cPacketsQueued, k_cQueued );

	WithBob( "accept" );
	WithBob( "expect 1025 1024 3" );
	const P2PSessionStatus_t status = *m_alice.GetStatus( m_idBob );
	EXPECT_TRUE( status.m_bConnectionActive && !status.m_bConnecting && !status.m_bUsingRelay && status.m_usRemotePort );
	EXPECT_EQ( status.m_cubQueued, 0 );

	ExpectEchoes( { RandomBytes( 1200 ), "", "\xBE\xEF\xFA\xCE" }, k_EP2PSendTypeUnreliable );
	const int cubEchoed = 1201 + 1 + 5;
	const int cLarge = FromEnvironment( "TAVOK_P2P_MEGABYTES", 6 );
	SendLargePackets( cLarge );

	CloseAndWaitForReport();
	const int cubQueued = k_cQueued * 1024 + 342 * 1 + 683 * 5;
	EXPECT_EQ( Service( "@alice field ClientUDSP2PSessionEnded -1 7" ),
		std::to_string( cubQueued + cubEchoed + cLarge * ( k_cubMiB + 1 ) ) );
	EXPECT_EQ( Service( "@alice field ClientUDSP2PSessionEnded -1 6" ), std::to_string( cubEchoed ) );
	EXPECT_EQ( Service( "@alice field ClientUDSP2PSessionEnded -1 8" ), "0" );
	EXPECT_NE( Service( "@alice field ClientUDSP2PSessionEnded -1 10" ), "0" );
	EXPECT_EQ( Service( "@alice field ClientUDSP2PSessionStarted -1 1" ), std::to_string( m_idBob.ToUint64() ) );
	EXPECT_FALSE( m_alice.m_game.BHasCallback( P2PSessionConnectionFailed_t::k_iCallback ) );
	m_bob->Join();
}

TEST_F( P2PBetweenProcesses, GoesThroughTheRelayWhenThereIsNoOtherWay )
{
	Service( "set candidates=relay" );
	Connect();
	EXPECT_TRUE( m_alice.GetStatus( m_idBob )->m_bUsingRelay );

	// No size may come back padded.
	ExpectEchoes( { "a", "ab", "abc", "abcd", RandomBytes( 1200 ) }, k_EP2PSendTypeUnreliable );
	SendLargePackets( 1 );
	EXPECT_GT( std::stoi( Service( "get relayed" ) ), k_cubMiB / 1400 );

	CloseAndWaitForReport();
	EXPECT_EQ( Service( "@alice field ClientUDSP2PSessionEnded -1 7" ), "0" );
	EXPECT_EQ( Service( "@alice field ClientUDSP2PSessionEnded -1 8" ), std::to_string( 6 + 1215 + k_cubMiB + 1 ) );
	EXPECT_EQ( Service( "@alice field ClientUDSP2PSessionEnded -1 9" ), "1215" );
	m_bob->Join();
}

TEST_F( P2PBetweenProcesses, SurvivesAKilledPeerAndConnectsToItAgain )
{
	Connect();
	m_bob->Kill();
	EXPECT_TRUE( m_alice.Send( m_idBob, RandomBytes( k_cubMiB ) ) );
	AdvanceUntil( [&] { return !m_alice.GetStatus( m_idBob ); }, 200, 30 );
	WaitForService( "@alice count ClientUDSP2PSessionEnded", "1" );

	// Nobody answers now.
	EXPECT_TRUE( m_alice.Send( m_idBob, "anybody there?" ) );
	AdvanceUntil( [&] { return m_alice.m_game.BHasCallback( P2PSessionConnectionFailed_t::k_iCallback ); }, 40, 4 );
	EXPECT_EQ( m_alice.m_game.WaitFor< P2PSessionConnectionFailed_t >().m_eSessionError, k_EP2PSessionErrorTimeout );
	CloseAndWaitForReport( 2 );

	StartBob();
	Connect();
	ExpectEchoes( { "again" }, k_EP2PSendTypeReliable );
	m_bob->Join();
}

TEST_F( P2PBetweenProcesses, HearsAPeerThatComesBackAtOnceAfterACrash )
{
	Connect();
	m_bob->Kill();
	StartBob();
	WithBob( "greet" );
	EXPECT_EQ( m_alice.Read( m_idBob ), "I am back" );
	ExpectEchoes( { "so I see" }, k_EP2PSendTypeReliable );
	m_bob->Join();
}

TEST_F( P2PBetweenProcesses, HearsAPeerWhoseGameStartsAfterARefusal )
{
	WithBob( "quit" );
	EXPECT_TRUE( m_alice.Send( m_idBob, "anybody there?" ) );
	EXPECT_EQ( m_alice.m_game.WaitFor< P2PSessionConnectionFailed_t >().m_eSessionError, k_EP2PSessionErrorNotRunningApp );
	WithBob( "start" );
	WithBob( "greet" );
	EXPECT_EQ( m_alice.Read( m_idBob ), "I am back" );
	WithBob( "stay connected" );
	m_bob->Join();
}

TEST( P2PWithAGameServer, AnAnonymousServerAnswersAPlayer )
{
	CWorld world( { "own-hosts=1" } );
	const CTavokID idAlice = MakeAccount( world, "alice" );
	CHostProcess server(
		[]( CTavokID idPlayer ) {
			UseMachine( "server" );
			CClient host = CClient::Local( k_EAccountTypeAnonGameServer );
			host.Get( &IClientEngine::GetIClientGameServer ).LogOnAnonymous();
			host.WaitFor< TavokServersConnected_t >();
			CClient game = host.NewPipe( k_nGame );
			IClientNetworking &net = game.Get( &IClientEngine::GetIClientNetworking );
			TellParent( std::to_string( host.Get( &IClientEngine::GetIClientGameServer ).GetTavokID().ToUint64() ) );

			EXPECT_EQ( game.WaitFor< P2PSessionIncoming_t >().m_tavokIDRemote, idPlayer );
			EXPECT_TRUE( net.SendP2PPacket( idPlayer, "welcome", 7, k_EP2PSendTypeReliable, 0 ) );
			HearParent();
		},
		idAlice );
	const CTavokID idServer( uint64( std::stoull( server.Hear() ) ) );

	CPlayer alice( "alice" );
	ASSERT_TRUE( alice.Send( idServer, "may I come in?" ) );
	EXPECT_EQ( alice.Read( idServer ), "welcome" );
	server.Tell( "quit" );
	server.Join();
}
