// The rules of a session. Its channels are in memory, so each story decides when and whether they connect.

#include "tests/clientdll/p2p/player.h"

#include "clientdll/engine/tavokengine.h"
#include "clientdll/p2p/clientnetworkingapi.h"
#include "clientdll/p2p/p2pnetworkingsession.h"
#include "clientdll/user/base/baseuser.h"
#include "core0/validator.h"
#include "tests/clientdll/engine/enginefixture.h"
#include "tests/fixture/memorytransport.h"
#include "tests/support/files.h"
#include "tests/support/hexbytes.h"
#include "tests/support/spewcapture.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace
{
// The ID is put together from the number alone, without MakeAccount, so the world has no account
// for it. Stranger( 1 ) is account 5001, and the same number gives the same user each time.
CTavokID Stranger( uint32 unAccount )
{
	return CTavokID( 5000 + unAccount, k_EUniverseBeta, k_EAccountTypeIndividual );
}

int CountChannels()
{
	// OnEngine must have run the lambda by the time it returns, since it writes to this local by
	// reference. The tests here touch channels only inside OnEngine.
	int cChannels = 0;
	OnEngine( [&] { cChannels = CMemoryChannel::Count(); } );
	return cChannels;
}

// The base classes are built before the members, so the world and the memory transport are in
// place when m_alice logs on, and they outlive her. Service plays the server's part, and
// CMemoryChannel plays the network's.
class P2PSession : public testing::Test, public CWorld, private CUseMemoryTransport
{
protected:
	// No request of the logon may still wait for its reply when a story moves the clocks.
	P2PSession() { Settle(); }

	// The bare peers belong to the fixture, not to Alice's client, so nobody else destroys them.
	// It happens in the destructor body, while m_alice and the world still exist.
	~P2PSession() override
	{
		OnEngine( [&] {
			for ( IP2PSocket *pPeer : m_vecPeers )
				g_pJingleWrapper->DestroySocket( pPeer, false );
		} );
	}

	// Field 1 is the receiver, 2 the sender, 3 the app and 4 the candidate. The bytes travel as
	// hex, so a test can also pass bytes that are no candidate. Settling before the return lets a
	// test check the result on its next line.
	void SendCandidateBytes( CTavokID idFrom, const std::string &strBytes )
	{
		Service( "send ClientP2PConnectionInfo 1=id:alice 2=u64:" + std::to_string( idFrom.ToUint64() ) +
			" 3=480 4=hex:" + Hex( strBytes ) );
		Settle();
	}

	// The address is the same each time, so two candidates differ only in the generation that the
	// caller chooses.
	void SendCandidate( CTavokID idFrom, uint32 unGeneration = 0 )
	{
		Candidate candidate = MakeCandidate( "10.0.0.7" );
		candidate.m_unGeneration = unGeneration;
		SendCandidateBytes( idFrom, BytesOf( candidate ) );
	}

	// Makes a connection whose other end is a bare socket, which then sends these datagrams.
	void ConnectAndReceive( CTavokID idPeer, const std::vector< std::string > &vecHexMessages )
	{
		// Accepting makes Alice's own channel, so that one is the last in the list at this moment.
		// A failed ASSERT leaves only this helper, and the test goes on.
		ASSERT_TRUE( m_alice.Net().AcceptP2PSessionWithUser( idPeer ) );
		OnEngine( [&] {
			// The peer's channel is added right behind Alice's. With an empty list before the
			// call, hers is At( 0 ) and the peer's At( 1 ); if both stay, a second call gets 2 and
			// 3.
			const int iOwn = CMemoryChannel::Count() - 1;
			IP2PSocket *pPeer =
				m_vecPeers.emplace_back( g_pJingleWrapper->CreateSocket( P2PSOCKET_MIXED, "", "", NULL, NULL, 0 ) );
			CMemoryChannel::Join( CMemoryChannel::At( iOwn ), CMemoryChannel::At( iOwn + 1 ) );
			for ( const std::string &strHex : vecHexMessages )
				pPeer->Send( HexBytes( strHex ).data(), HexBytes( strHex ).size(), P2PSOCKET_UDP, false );
			// What the peer has sent is handed over here, so all the messages reach Alice in one
			// go and in the order of the vector.
			CMemoryChannel::Exchange( CMemoryChannel::At( iOwn ), CMemoryChannel::At( iOwn + 1 ) );
		} );
	}

	// This must stay above m_alice, because members are built in the order of declaration and her
	// logon needs the account.
	const CTavokID m_idAlice = MakeAccount( *this, "alice" );
	CPlayer m_alice{ "alice" };
	std::vector< IP2PSocket * > m_vecPeers;
};
}  // namespace

TEST_F( P2PSession, RefusesOversizedPacketsAndUnfitUsersWithoutConnecting )
{
	const CTavokID idServer( 7, k_EUniverseBeta, k_EAccountTypeGameServer ), idClan( 7, k_EUniverseBeta, k_EAccountTypeClan );
	// The order of the cases matters, because a session remembers its users. Each user is refused
	// first, while he has no status yet, and only then accepted: Stranger( 1 ) fails with 1201
	// bytes and passes with 1200. Type 2 takes 1048576 bytes, which is exactly 1 MiB, and type 3
	// refuses one byte more.
	const struct
	{
		CTavokID m_id;
		int m_cubPacket;
		int m_eSendType;
		bool m_bTaken;
	} k_rgCases[] = {
		{ Stranger( 1 ), 1201, 0, false },
		{ Stranger( 1 ), 1200, 0, true },
		{ Stranger( 2 ), 1201, 77, false },
		{ Stranger( 2 ), 1048577, 3, false },
		{ Stranger( 2 ), 1048576, 2, true },
		{ CTavokID(), 1, 2, false },
		{ idClan, 1, 2, false },
		{ idServer, 1, 2, true },
	};
	for ( const auto &testCase : k_rgCases )
	{
		// The distance from the start of the array is the index of the case, which a failure then
		// prints.
		SCOPED_TRACE( &testCase - k_rgCases );
		EXPECT_EQ( m_alice.Send( testCase.m_id, std::string( testCase.m_cubPacket, 'x' ), EP2PSendType( testCase.m_eSendType ) ),
			testCase.m_bTaken );
		// A refused packet must leave no trace of its user, while an accepted one makes a
		// connection at once.
		EXPECT_EQ( m_alice.GetStatus( testCase.m_id ).has_value(), testCase.m_bTaken );
	}
}

// Six users are dialled, four get a channel, and the fifth and sixth wait. The rest of the test
// shows the two ways to get past the limit: an attempt that ends, and a user whose request the
// game accepts.
TEST_F( P2PSession, RunsFourAttemptsAtOnceButNeverKeepsAWaitingUserWaiting )
{
	Plat_MoveClocks( 0, 0 );
	for ( uint32 unAccount = 1; unAccount <= 6; unAccount++ )
		m_alice.Send( Stranger( unAccount ), "hello" );
	EXPECT_EQ( CountChannels(), 4 );
	// A waiting user is reported as connecting although he has no channel yet, so the game can't
	// tell the two apart by this flag.
	EXPECT_TRUE( m_alice.GetStatus( Stranger( 5 ) )->m_bConnecting );
	Plat_MoveClocks( 1, 0 );

	// An attempt that is closed makes room for the oldest one that waits.
	m_alice.Net().CloseP2PSessionWithUser( Stranger( 1 ) );
	// Four of the five messages belong to the first four users. The fifth must name user 5, who
	// has waited longer than user 6.
	WaitForMessages( "ClientUDSP2PSessionStarted", 5 );
	EXPECT_EQ( Service( "field ClientUDSP2PSessionStarted -1 1" ), std::to_string( Stranger( 5 ).ToUint64() ) );

	// The candidate arrives before the game has accepted, so it has to be kept and fed to the
	// channel that the acceptance makes. Relaying is switched off in between, to show that the
	// setting counts when a channel is made.
	SendCandidate( Stranger( 7 ) );
	m_alice.Net().AllowP2PPacketRelay( false );
	m_alice.Net().AcceptP2PSessionWithUser( Stranger( 7 ) );
	OnEngine( [] {
		// The closed channel has left the list, so users 2 to 5 are at 0 to 3. User 7 is at 4
		// although four attempts are already running, and user 6 still waits. The channel at 3 is
		// older than the change of the relay setting and keeps its relay.
		ASSERT_EQ( CMemoryChannel::Count(), 5 );
		EXPECT_TRUE( CMemoryChannel::At( 3 ).m_bHasRelay && !CMemoryChannel::At( 4 ).m_bHasRelay );
		EXPECT_TRUE( CMemoryChannel::At( 4 ).m_vecRemoteCandidates == std::vector( { MakeCandidate( "10.0.0.7" ) } ) );
	} );
}

// A request from an unknown user makes a callback but no channel, so he can't cause a connection
// that the game hasn't agreed to.
TEST_F( P2PSession, AsksTheGameAboutAStrangerAndForgetsAnUnansweredRequest )
{
	SendCandidate( Stranger( 1 ) );
	EXPECT_EQ( m_alice.m_game.WaitFor< P2PSessionIncoming_t >().m_tavokIDRemote, Stranger( 1 ) );
	// The user interface is a pipe of the same client, and it must not hear of a request that is
	// meant for the game.
	EXPECT_FALSE( m_alice.m_ui.BHasCallback( P2PSessionIncoming_t::k_iCallback ) );
	EXPECT_EQ( CountChannels(), 0 );

	// Candidates that come together make one callback.
	Advance( 1.2 );
	Service( "batch { 5434 1=id:alice 2=u64:" + std::to_string( Stranger( 1 ).ToUint64() ) + " 3=480 4=hex:- }*3" );
	Settle();
	// WaitFor has already taken the callback of the first candidate, so the one left here stands
	// for all three of the batch.
	EXPECT_EQ( m_alice.m_game.TakeAll< P2PSessionIncoming_t >().size(), 1u );

	Advance( 17 );
	// After 17 seconds the request is forgotten together with its candidates. Accepting still
	// makes a channel, but it starts with none.
	m_alice.Net().AcceptP2PSessionWithUser( Stranger( 1 ) );
	OnEngine( [] { EXPECT_TRUE( CMemoryChannel::At( 0 ).m_vecRemoteCandidates.empty() ); } );
}

// 40 candidates of generation 1 and 31 of generation 2 make 71. The newest 32 are the last one of
// generation 1 and all 31 of generation 2, so the boundary lies between index 0 and 1.
TEST_F( P2PSession, KeepsTheNewest32CandidatesOfARequest )
{
	// The text ends in "}*", so the caller adds the number of repetitions.
	auto Message = []( uint32 unGeneration ) {
		Candidate candidate = MakeCandidate( "10.0.0.7" );
		candidate.m_unGeneration = unGeneration;
		return " { 5434 1=id:alice 2=u64:" + std::to_string( Stranger( 1 ).ToUint64() ) +
			" 3=480 4=hex:" + Hex( BytesOf( candidate ) ) + " }*";
	};
	Service( "batch" + Message( 1 ) + "40" + Message( 2 ) + "31" );
	Settle();
	m_alice.Net().AcceptP2PSessionWithUser( Stranger( 1 ) );
	OnEngine( [] {
		const std::vector< Candidate > &vecCandidates = CMemoryChannel::At( 0 ).m_vecRemoteCandidates;
		ASSERT_EQ( vecCandidates.size(), 32u );
		EXPECT_EQ( vecCandidates[0].m_unGeneration, 1u );
		EXPECT_EQ( vecCandidates[1].m_unGeneration, 2u );
	} );
}

// Two directions are tested. Bob's client refuses a request for app 999, which he isn't running,
// and Alice's client hears such a refusal for app 570, which only her second pipe runs.
TEST_F( P2PSession, RefusesForAnAppThatIsNotRunningAndHearsSuchARefusal )
{
	const CTavokID idBob = MakeAccount( *this, "bob" );
	CPlayer bob( "bob" );
	CClient otherGame = m_alice.m_ui.NewPipe( 570 );
	IClientNetworking &net = otherGame.Get( &IClientEngine::GetIClientNetworking );
	net.SendP2PPacket( idBob, "x", 1, k_EP2PSendTypeReliable, 0 );

	Service( "@bob send ClientP2PConnectionInfo 1=id:bob 2=id:alice 3=999 4=hex:00" );
	WaitForMessages( "ClientP2PConnectionFailInfo" );
	// The refusal goes back to Alice and names the app in its header. Field 4 holds the error, the
	// same 1 that is sent to Alice below and arrives there as k_EP2PSessionErrorNotRunningApp.
	EXPECT_EQ( Service( "field ClientP2PConnectionFailInfo 0 1" ) + " " +
			Service( "field ClientP2PConnectionFailInfo 0 header.3" ) + " " + Service( "field ClientP2PConnectionFailInfo 0 4" ),
		std::to_string( m_idAlice.ToUint64() ) + " 999 1" );

	Service( "@alice send ClientP2PConnectionFailInfo 1=id:alice 2=id:bob 3=570 4=1" );
	const auto failed = otherGame.WaitFor< P2PSessionConnectionFailed_t >();
	EXPECT_EQ( failed.m_tavokIDRemote, idBob );
	EXPECT_EQ( failed.m_eSessionError, k_EP2PSessionErrorNotRunningApp );

	P2PSessionStatus_t status;
	// The user stays known after the failure, but the packet that waited for him is dropped from
	// the queue.
	EXPECT_TRUE( net.GetP2PSessionState( idBob, &status ) );
	EXPECT_EQ( status.m_cPacketsQueued, 0 );
	EXPECT_EQ( status.m_cubQueued, 0 );
	// The failure belongs to app 570, so the game with app 480 must not get it.
	EXPECT_FALSE( m_alice.m_game.BHasCallback( P2PSessionConnectionFailed_t::k_iCallback ) );
}

// Having sent to somebody counts as consent, and it outlasts the timeout and the end of the
// connection. Only the game's own close takes it back.
TEST_F( P2PSession, TimesOutAndLetsThatUserReturnWithoutAsking )
{
	m_alice.Send( Stranger( 1 ), "hello" );
	OnEngine( [] {
		// The test speaks for the channel here: each candidate reported to the listener must go
		// out as one message, in this order.
		CMemoryChannel::At( 0 ).m_listener.OnChannelMessage( MakeCandidate( "10.0.0.1" ) );
		CMemoryChannel::At( 0 ).m_listener.OnChannelMessage( MakeCandidate( "198.51.100.1", "stun" ) );
	} );
	WaitForMessages( "ClientP2PConnectionInfo", 2 );
	EXPECT_EQ( Service( "bytes ClientP2PConnectionInfo 0 4" ), Hex( BytesOf( MakeCandidate( "10.0.0.1" ) ) ) );

	// 16 seconds are just more than the 15 that a session gives an attempt.
	Advance( 16 );
	EXPECT_EQ( m_alice.m_game.WaitFor< P2PSessionConnectionFailed_t >().m_eSessionError, k_EP2PSessionErrorTimeout );
	Advance( 106 );
	WaitForMessages( "ClientUDSP2PSessionEnded" );
	EXPECT_EQ( Service( "field ClientUDSP2PSessionEnded 0 4" ) + " " + Service( "field ClientUDSP2PSessionEnded 0 5" ), "4 7" );
	EXPECT_EQ( CountChannels(), 0 );

	SendCandidate( Stranger( 1 ) );
	// The channel is there without any AcceptP2PSessionWithUser, and the game isn't asked again.
	EXPECT_EQ( CountChannels(), 1 );
	EXPECT_FALSE( m_alice.m_game.BHasCallback( P2PSessionIncoming_t::k_iCallback ) );

	// After the game's own close the user is a stranger again.
	EXPECT_TRUE( m_alice.Net().CloseP2PSessionWithUser( Stranger( 1 ) ) );
	// The first close has removed the user, so the second finds nothing to close and says so.
	EXPECT_FALSE( m_alice.Net().CloseP2PSessionWithUser( Stranger( 1 ) ) );
	SendCandidate( Stranger( 1 ) );
	EXPECT_TRUE( m_alice.m_game.BHasCallback( P2PSessionIncoming_t::k_iCallback ) );
}

// The first byte of a message gives its form. 00 is followed by data for channel 0, and 01 by a
// channel number of four bytes, lowest first, and then the data. "01 07000000 b1b2b3" is thus
// three bytes for channel 7. Dropped are the unknown form 02 and the two messages whose channel
// number is cut short.
TEST_F( P2PSession, SortsPacketsByChannelAndDropsMalformedOnes )
{
	ConnectAndReceive( Stranger( 1 ), { "02 aa", "01", "01 000000", "01 07000000 b1b2b3", "00 a1", "01 00000000 a2", "00" } );
	// Both forms can address channel 0, and their packets keep the order of arrival. The last is
	// the lone "00", a valid packet without data.
	for ( const char *pchExpected : { "a1", "a2", "" } )
		EXPECT_EQ( Hex( m_alice.Read( Stranger( 1 ) ) ), pchExpected );

	uint8 rgubSmall[2];
	uint32 cubPacket = 0;
	CTavokID idSender;
	EXPECT_FALSE( m_alice.Net().IsP2PPacketAvailable( &cubPacket, 0 ) );
	// A buffer that is too small still gets the packet: two bytes are copied, the size reported is
	// the full 3, and the remainder is lost, as the check for channel 7 shows.
	EXPECT_TRUE( m_alice.Net().ReadP2PPacket( rgubSmall, sizeof( rgubSmall ), &cubPacket, &idSender, 7 ) );
	EXPECT_EQ( cubPacket, 3u );
	EXPECT_EQ( Hex( AsString( rgubSmall ) ), "b1b2" );
	EXPECT_FALSE( m_alice.Net().IsP2PPacketAvailable( &cubPacket, 7 ) );

	m_alice.Send( Stranger( 1 ), "\xC1", k_EP2PSendTypeUnreliable, 7 );
	// The channel sees the same form that is read above, with one more byte 00 in front.
	OnEngine( [] { EXPECT_THAT( CMemoryChannel::At( 0 ).TakeSent(), testing::Contains( HexBytes( "00 01 07000000 c1" ) ) ); } );

	// An empty message ends its own connection, and the next one is still read.
	ConnectAndReceive( Stranger( 2 ), { "" } );
	ConnectAndReceive( Stranger( 3 ), { "00 d1" } );
	EXPECT_EQ( Hex( m_alice.Read( Stranger( 3 ) ) ), "d1" );
	EXPECT_TRUE( m_alice.GetStatus( Stranger( 1 ) ) && !m_alice.GetStatus( Stranger( 2 ) ) );
}

TEST_F( P2PSession, KeepsALimitedAmountThatTheGameDoesNotRead )
{
	ConnectAndReceive( Stranger( 1 ), {} );
	// The marker "read" follows the large packet on channel 0. Once it has been read, the large
	// packet has been handled too, whether kept or dropped. Its length is given as 5 because the
	// text begins with a zero byte, at which strlen would stop.
	auto Receive = [&]( const std::string &strHeader ) {
		const std::string strPacket = HexBytes( strHeader ) + std::string( 1024 * 1024, 'x' );
		OnEngine( [&] {
			m_vecPeers[0]->Send( strPacket.data(), strPacket.size(), P2PSOCKET_UDP, false );
			m_vecPeers[0]->Send( "\0read", 5, P2PSOCKET_UDP, false );
			CMemoryChannel::Exchange( CMemoryChannel::At( 0 ), CMemoryChannel::At( 1 ) );
		} );
		EXPECT_EQ( m_alice.Read( Stranger( 1 ) ), "read" );
	};
	// One byte of room is enough, since reading a packet removes all of it.
	auto CountPackets = [&]( int nChannel ) {
		char chFirst;
		uint32 cubPacket;
		int cPackets = 0;
		while ( m_alice.Net().ReadP2PPacket( &chFirst, 1, &cubPacket, NULL, nChannel ) )
			cPackets++;
		return cPackets;
	};

	for ( int i = 0; i < 20; i++ )
		Receive( "01 07000000" );
	// Of 20 packets of 1 MiB the first 16 are kept, and the other four are dropped without ending
	// the connection.
	EXPECT_EQ( CountPackets( 7 ), 16 );

	// What has been read makes room. A channel that never held anything is not open.
	for ( const char *pchHeader : { "01 07000000", "01 08000000", "01 09000000" } )
	{
		for ( int i = 0; i < 16; i++ )
			Receive( pchHeader );
	}
	// By the time the packets for channel 9 come there is no room left, so none is kept and the
	// channel was never opened. Closing channel 7 throws its packets away, and the next packet for
	// channel 9 fits: the count is 1, not 17.
	EXPECT_FALSE( m_alice.Net().CloseP2PChannelWithUser( Stranger( 1 ), 9 ) );
	EXPECT_TRUE( m_alice.Net().CloseP2PChannelWithUser( Stranger( 1 ), 7 ) );
	Receive( "01 09000000" );
	EXPECT_EQ( CountPackets( 9 ), 1 );
}

// Nothing is exchanged while the loop runs, so all that is taken stays unsent: 256 packets of 1
// MiB fill the limit.
TEST_F( P2PSession, RefusesReliablePacketsWhile256MegabytesAreUnsent )
{
	ConnectAndReceive( Stranger( 1 ), {} );
	const std::string strMiB( 1024 * 1024, 'x' );
	int cTaken = 0;

	// Not through the pipe, which would take long for so much.
	OnEngine( [&] {
		CP2PNetworkingSession &session =
			GTavokEngine().FindUser( m_alice.m_ui.GetUser() )->GetClientNetworkingAPI().GetOrCreateP2PSession( k_nGame );
		// The bound of 300 ends the loop even if no limit holds.
		while ( cTaken < 300 && session.SendP2PPacket( Stranger( 1 ), strMiB.data(), strMiB.size(), k_EP2PSendTypeReliable, 0 ) )
			cTaken++;
	} );
	EXPECT_EQ( cTaken, 256 );
	// The pipe reaches the same session as the direct calls, so even seven bytes are refused now.
	// Unreliable packets aren't subject to this limit.
	EXPECT_FALSE( m_alice.Send( Stranger( 1 ), "refused" ) );
	EXPECT_TRUE( m_alice.Send( Stranger( 1 ), "unreliable", k_EP2PSendTypeUnreliable ) );

	// Each round lets the channel carry some of the data away, until there is room for a reliable
	// packet again.
	WaitUntil( [&] {
		OnEngine( [] { CMemoryChannel::Exchange( CMemoryChannel::At( 0 ), CMemoryChannel::At( 1 ) ); } );
		return m_alice.Send( Stranger( 1 ), "taken again" );
	} );
}

// "beefface" is the message with which a peer says goodbye. The socket can't be used after it, but
// packets that came before it still belong to the game.
TEST_F( P2PSession, ReplacesASocketToWhichThePeerSaidGoodbyeAndKeepsWhatHadArrived )
{
	const std::string strLarge( 5 * 1024 * 1024, 'x' );
	ConnectAndReceive( Stranger( 1 ), { "00" + Hex( strLarge ), "01 07000000 b1", "00 a2" } );
	EXPECT_TRUE( m_alice.GetStatus( Stranger( 1 ) )->m_bConnectionActive );
	OnEngine( [] { CMemoryChannel::At( 0 ).Receive( HexBytes( "beefface" ) ); } );
	// The goodbye alone starts nothing. It takes the next packet to the user to make a new
	// attempt, in which that packet waits as the only one queued.
	EXPECT_FALSE( m_alice.GetStatus( Stranger( 1 ) )->m_bConnecting );

	m_alice.Send( Stranger( 1 ), "are you back?" );
	EXPECT_TRUE( m_alice.GetStatus( Stranger( 1 ) )->m_bConnecting );
	EXPECT_EQ( m_alice.GetStatus( Stranger( 1 ) )->m_cPacketsQueued, 1 );
	// EXPECT_EQ would print both strings of 5 MiB on a failure.
	EXPECT_TRUE( m_alice.Read( Stranger( 1 ) ) == strLarge );
	EXPECT_EQ( Hex( m_alice.Read( Stranger( 1 ) ) ), "a2" );
	EXPECT_EQ( Hex( m_alice.Read( Stranger( 1 ), 7 ) ), "b1" );
}

// Generations 0x0107 and 0x0108 differ in the low byte only and belong to the same socket of the
// peer. 0x0208 differs in the byte above it, which means that he has made a new socket, so Alice
// must replace hers as well.
TEST_F( P2PSession, MakesANewSocketWhenItsPeerHasDoneSo )
{
	ConnectAndReceive( Stranger( 1 ), {} );
	OnEngine( [] { g_pJingleWrapper->Think(); } );
	SendCandidate( Stranger( 1 ), 0x0107 );
	SendCandidateBytes( Stranger( 1 ), "cut" );
	SendCandidate( Stranger( 1 ), 0x0108 );
	OnEngine( [] { EXPECT_EQ( CMemoryChannel::At( 0 ).m_vecRemoteCandidates.size(), 3u ); } );
	EXPECT_TRUE( m_alice.GetStatus( Stranger( 1 ) )->m_bConnectionActive );

	// Both candidates of the new one are for the same socket.
	SendCandidate( Stranger( 1 ), 0x0208 );
	SendCandidate( Stranger( 1 ), 0x0208 );
	// Alice's old channel is gone and the bare peer has moved down to 0, so her new one is at 1. A
	// second replacement for the second candidate would leave just one candidate here.
	OnEngine( [] { EXPECT_EQ( CMemoryChannel::At( 1 ).m_vecRemoteCandidates.size(), 2u ); } );
	EXPECT_TRUE( m_alice.GetStatus( Stranger( 1 ) )->m_bConnecting );
}

// The count of messages rises by one at each step that is tested, from 1 to 7. Wherever the peer's
// candidate comes twice, only the first one may cause a repeat.
TEST_F( P2PSession, SendsItsCandidatesAgainWhenThePeerIsFirstHeardOrBackAfterAFailure )
{
	m_alice.Send( Stranger( 1 ), "hello" );
	OnEngine( [] { CMemoryChannel::At( 0 ).m_listener.OnChannelMessage( MakeCandidate( "10.0.0.1" ) ); } );
	WaitForMessages( "ClientP2PConnectionInfo" );
	Service( "send ClientP2PConnectionFailInfo 1=id:alice 2=u64:" + std::to_string( Stranger( 1 ).ToUint64() ) + " 3=480 4=1" );
	EXPECT_EQ( m_alice.m_game.WaitFor< P2PSessionConnectionFailed_t >().m_eSessionError, k_EP2PSessionErrorNotRunningApp );

	Advance( 13 );
	SendCandidate( Stranger( 1 ) );
	SendCandidate( Stranger( 1 ) );
	EXPECT_EQ( Service( "count ClientP2PConnectionInfo" ), "2" );
	EXPECT_EQ( Service( "bytes ClientP2PConnectionInfo 1 4" ), Hex( BytesOf( MakeCandidate( "10.0.0.1" ) ) ) );

	// The 15 seconds of the session begin anew, and so do the 20 of the socket.
	Advance( 8 );
	// 13 and 8 seconds make 21, which is beyond both limits if they are counted from the first
	// packet.
	EXPECT_TRUE( m_alice.GetStatus( Stranger( 1 ) )->m_bConnecting );
	EXPECT_FALSE( m_alice.m_game.BHasCallback( P2PSessionConnectionFailed_t::k_iCallback ) );

	// A friend who was not logged on has never got them, so they are sent again when he is first heard.
	m_alice.Send( Stranger( 2 ), "hello" );
	// The channel of Stranger( 2 ) is the second one, since that of Stranger( 1 ) is still
	// connecting at 0.
	OnEngine( [] { CMemoryChannel::At( 1 ).m_listener.OnChannelMessage( MakeCandidate( "10.0.0.2" ) ); } );
	WaitForMessages( "ClientP2PConnectionInfo", 3 );
	SendCandidate( Stranger( 2 ) );
	SendCandidate( Stranger( 2 ) );
	EXPECT_EQ( Service( "count ClientP2PConnectionInfo" ), "4" );
	EXPECT_EQ( Service( "bytes ClientP2PConnectionInfo 3 4" ), Hex( BytesOf( MakeCandidate( "10.0.0.2" ) ) ) );

	// He leaves, and the candidates of the next socket are sent while he is not logged on either.
	OnEngine( [] { CMemoryChannel::At( 1 ).Receive( HexBytes( "beefface" ) ); } );
	m_alice.Send( Stranger( 2 ), "are you back?" );
	// The new socket has taken the place of the old one, so it is at 1 again.
	OnEngine( [] { CMemoryChannel::At( 1 ).m_listener.OnChannelMessage( MakeCandidate( "10.0.0.3" ) ); } );
	WaitForMessages( "ClientP2PConnectionInfo", 5 );
	SendCandidate( Stranger( 2 ) );
	EXPECT_EQ( Service( "count ClientP2PConnectionInfo" ), "6" );

	// His client ends before ours has answered his request, and he begins again with a new socket.
	SendCandidate( Stranger( 2 ), 0x0107 );
	SendCandidate( Stranger( 2 ), 0x0107 );
	EXPECT_EQ( Service( "count ClientP2PConnectionInfo" ), "7" );
}

// A goodbye with unread packets is the hard case: the connection has to stay for the game's sake,
// yet must not report its failure again.
TEST_F( P2PSession, TellsTheGameOnceThatAPeerHasLeft )
{
	ConnectAndReceive( Stranger( 1 ), { "00 a1", "00 a2" } );
	OnEngine( [] { CMemoryChannel::At( 0 ).Receive( HexBytes( "beefface" ) ); } );
	AdvanceUntil( [&] { return m_alice.m_game.BHasCallback( P2PSessionConnectionFailed_t::k_iCallback ); }, 60, 4 );

	// It reads what he had sent only now.
	EXPECT_EQ( Hex( m_alice.Read( Stranger( 1 ) ) ), "a1" );
	// This empties the queue of callbacks, so the check below sees only what comes during the next
	// 20 seconds.
	m_alice.m_game.TakeCallbackIDs();
	for ( int i = 0; i < 5; i++ )
		Advance( 4 );
	EXPECT_FALSE( m_alice.m_game.BHasCallback( P2PSessionConnectionFailed_t::k_iCallback ) );
	// The second packet has been left unread through the whole wait, and it is still there.
	EXPECT_EQ( Hex( m_alice.Read( Stranger( 1 ) ) ), "a2" );
}

// Connections whose peer has left must not count among the four attempts.
TEST_F( P2PSession, ConnectsToSomebodyElseAtOnceAfterFourPeersHaveLeft )
{
	for ( uint32 unAccount = 1; unAccount <= 4; unAccount++ )
	{
		ConnectAndReceive( Stranger( unAccount ), {} );
		// ConnectAndReceive has just added a pair, so the last but one is Alice's own side.
		OnEngine( [] { CMemoryChannel::At( CMemoryChannel::Count() - 2 ).Receive( HexBytes( "beefface" ) ); } );
	}
	m_alice.Send( Stranger( 5 ), "hello" );
	// Four pairs make eight channels, and the ninth shows that user 5 didn't have to wait.
	EXPECT_EQ( CountChannels(), 9 );
}

// A connection that is lost has 15 seconds to come back. After its failure a new packet and a sign
// of the peer begin a new attempt, which must not inherit the time that has already passed.
TEST_F( P2PSession, GivesANewSocketItsFullTimeToConnect )
{
	ConnectAndReceive( Stranger( 1 ), {} );
	OnEngine( [] {
		g_pJingleWrapper->Think();
		CMemoryChannel::At( 0 ).SetState( k_EP2PConnectionStateNone );
	} );
	Advance( 16 );
	EXPECT_EQ( m_alice.m_game.WaitFor< P2PSessionConnectionFailed_t >().m_eSessionError, k_EP2PSessionErrorTimeout );
	Advance( 90 );

	// The peer's first candidate clears the error, and the limits count again.
	m_alice.Send( Stranger( 1 ), "are you back?" );
	SendCandidate( Stranger( 1 ) );
	// After 8 seconds the packet is still queued and there is no error. With the next 16 it is 24,
	// and the attempt fails like any other.
	Advance( 8 );
	EXPECT_FALSE( m_alice.m_game.BHasCallback( P2PSessionConnectionFailed_t::k_iCallback ) );
	ASSERT_TRUE( m_alice.GetStatus( Stranger( 1 ) ) );
	EXPECT_EQ( m_alice.GetStatus( Stranger( 1 ) )->m_cPacketsQueued, 1 );
	Advance( 16 );
	EXPECT_TRUE( m_alice.m_game.BHasCallback( P2PSessionConnectionFailed_t::k_iCallback ) );
}

// The session belongs to the account and not to the logon: Alice finds hers again after logging
// off and on, while Carol must not inherit it. A listen socket made by the game outlives both
// changes.
TEST_F( P2PSession, EndsWhenAnotherAccountLogsOn )
{
	const SNetListenSocket_t hListen = m_alice.Net().CreateListenSocket( 1, 0, 0, true );
	m_alice.Send( Stranger( 1 ), "this is Alice" );
	m_alice.m_ui.LogOff();
	m_alice.m_ui.LogOn( "alice" );
	EXPECT_TRUE( m_alice.GetStatus( Stranger( 1 ) ) );

	MakeAccount( *this, "carol" );
	m_alice.m_ui.LogOff();
	m_alice.m_ui.LogOn( "carol" );
	EXPECT_FALSE( m_alice.GetStatus( Stranger( 1 ) ) );

	uint32 unIP;
	uint16 usPort;
	EXPECT_TRUE( m_alice.Net().GetListenSocketInfo( hListen, &unIP, &usPort ) );
}

TEST_F( P2PSession, CountsItsDirectAndRelayedConnectionsInTheClientStatistics )
{
	Service( "send ClientRequestedClientStats 1={ 1=0 2=1 } 1={ 1=1 2=1 } 1={ 1=2 2=1 }" );
	Settle();
	Plat_MoveClocks( 0, 0 );
	ConnectAndReceive( Stranger( 1 ), {} );
	OnEngine( [] {
		// Think runs once in each state, so that the direct connection is noticed before the
		// relayed one replaces it.
		g_pJingleWrapper->Think();
		CMemoryChannel::At( 0 ).SetState( k_EP2PConnectionStateRelayed );
		g_pJingleWrapper->Think();
	} );
	m_alice.Net().CloseP2PSessionWithUser( Stranger( 1 ) );
	Plat_MoveClocks( 1, 0 );

	// Each record is "statistic:total". 0 counts the direct connections, 1 the relayed ones, and 2 both.
	Advance( 15 );
	WaitForMessages( "ClientStat2" );
	std::string strRecords;
	for ( int i = 0, cRecords = std::stoi( Service( "field ClientStat2 0 1#" ) ); i < cRecords; i++ )
	{
		const std::string strField = "field ClientStat2 0 1[" + std::to_string( i ) + "].";
		strRecords += Service( strField + "1" ) + ":" + Service( strField + "2:signed" ) + " ";
	}
	// Connecting directly raises 2 and 0 to one. The change to a relay lowers 0 and raises 1,
	// while 2 stays the same and gets no record. Closing lowers 1 and 2 to zero.
	EXPECT_EQ( strRecords, "2:1 0:1 0:0 1:1 1:0 2:0 " );
}

// Channel 1 holds two packets and channel 2 holds three. Closing channel 2 therefore leaves two
// queued, and closing channel 1, the last, ends the connection. Channel 3 was never used, so it
// can't be closed.
TEST_F( P2PSession, ClosingAChannelDropsItsPacketsAndTheLastOneEndsTheConnection )
{
	for ( int nChannel : { 1, 2, 1, 2, 2 } )
		m_alice.Send( Stranger( 1 ), "1234", k_EP2PSendTypeReliable, nChannel );
	EXPECT_FALSE( m_alice.Net().CloseP2PChannelWithUser( Stranger( 1 ), 3 ) );
	EXPECT_TRUE( m_alice.Net().CloseP2PChannelWithUser( Stranger( 1 ), 2 ) );
	EXPECT_EQ( m_alice.GetStatus( Stranger( 1 ) )->m_cPacketsQueued, 2 );

	EXPECT_TRUE( m_alice.Net().CloseP2PChannelWithUser( Stranger( 1 ), 1 ) );
	EXPECT_FALSE( m_alice.GetStatus( Stranger( 1 ) ) );
	WaitForMessages( "ClientUDSP2PSessionEnded" );
}

// The session begins with its first use, not with the pipe, so the first dump finds nothing
// although the game is running. It ends with the last pipe of app 480; the pipe of the user
// interface doesn't keep it alive.
TEST_F( P2PSession, LivesAsLongAsAPipeOfItsAppAndShowsInTheConsole )
{
	// The capture has to exist before the command runs, because it collects what is printed from
	// then on.
	auto Dump = [] {
		CSpewCapture spew;
		RunConsoleLine( "p2p_info" );
		return spew.Take();
	};
	EXPECT_THAT( Dump(), HasSubstr( "library hasn't been initialized" ) );

	// This pipe has to be open before m_game is released, or the session would end in between.
	CClient secondPipe = m_alice.m_ui.NewPipe( k_nGame );
	m_alice.Send( Stranger( 1 ), "hello" );
	SendCandidate( Stranger( 2 ) );
	m_alice.m_game.Release();
	// The one queued send is "hello", which makes the 5 bytes. The connection has no error, so no
	// reason for a disconnect may be shown.
	EXPECT_THAT( Dump(),
		AllOf( HasSubstr( "  app 480:\n    connection to " + std::string( Stranger( 1 ).FormatText() ) ),
			HasSubstr( "no info received from remote end\n      queued sends: 1\n      queued bytes: 5\n" ),
			Not( HasSubstr( "disconnect reason" ) ) ) );

	// A block that is claimed twice asserts.
	OnEngine( [&] {
		CValidator validator;
		GTavokEngine().FindUser( secondPipe.GetUser() )->GetClientNetworkingAPI().Validate( validator, "networking" );
	} );

	secondPipe.Release();
	WaitForMessages( "ClientUDSP2PSessionEnded" );
	EXPECT_THAT( Dump(), HasSubstr( "library hasn't been initialized" ) );
}
