// The sockets of the networking API: direct ones against bare UDP sockets and each other, and those to a user.

#include "tests/clientdll/p2p/player.h"

#include "clientdll/engine/tavokengine.h"
#include "clientdll/p2p/clientnetworkingapi.h"
#include "clientdll/user/base/baseuser.h"
#include "tests/clientdll/p2p/baresocket.h"
#include "tests/fixture/memorytransport.h"
#include "tests/support/files.h"
#include "tests/support/hexbytes.h"
#include "tests/support/spewcapture.h"

#include <random>

using testing::ElementsAre;
using testing::HasSubstr;

namespace
{
// The sixth byte of a datagram. The type is one byte wide because Raw writes as many bytes as its
// argument has. 8 is the first value without a meaning, and a test below sends it as such.
enum EType : uint8
{
	k_ERequest = 1,
	k_EChallenge,
	k_EConnect,
	k_EAccept,
	k_EData,
	k_EDisconnect,
	k_EAck,
};

// Gives the bytes of the value as they lie in memory. The static type decides how many there are,
// so callers cast where the width matters: Raw( uint64( 42 ) ) is eight bytes.
template < class T >
std::string Raw( T value )
{
	return AsString( reinterpret_cast< const uint8 * >( &value ), sizeof( value ) );
}

// The header is 4 bytes ff, one byte 01, one of type and four numbers of four bytes, 22 in all.
// The offsets in the tests come from this: a body starts at 22, and the data of a data message at
// 26, behind its length.
std::string Datagram( EType eType, uint32 hDest, uint32 hSource, uint32 unAck, uint32 unSeq, const std::string &strBody = "" )
{
	return HexBytes( "ffffffff 01" ) + Raw( eType ) + Raw( hDest ) + Raw( hSource ) + Raw( unAck ) + Raw( unSeq ) + strBody;
}

// The length stands in front of the data, so "bad" becomes 03000000 and three letters.
std::string DataBody( const std::string &strData )
{
	return Raw( uint32( strData.size() ) ) + strData;
}

// State changes that come before the wanted one are thrown away. A test that wants to see the
// whole sequence has to call TakeStates instead, and not wait on that player first.
SNetSocketStateChanged_t WaitForState( CPlayer &player, ESNetSocketState eState )
{
	for ( ;; )
	{
		if ( const auto changed = player.m_game.WaitFor< SNetSocketStateChanged_t >(); changed.m_eState == eState )
			return changed;
	}
}

// Empties the player's queue of state changes and keeps their order, so a second call sees only
// what is newer.
std::vector< int > TakeStates( CPlayer &player )
{
	std::vector< int > vecStates;
	for ( const auto &changed : player.m_game.TakeAll< SNetSocketStateChanged_t >() )
		vecStates.push_back( changed.m_eState );
	return vecStates;
}

// 1200 bytes are the most that SendDataOnSocket takes through the pipe. A longer message would
// report its full size in cubData, beyond the end of this buffer.
std::string Retrieve( CPlayer &player, SNetSocket_t hSocket )
{
	char rgchData[1200];
	uint32 cubData = 0;
	WaitUntil( [&] { return player.Net().RetrieveDataFromSocket( hSocket, rgchData, sizeof( rgchData ), &cubData ); }, "data" );
	return std::string( rgchData, cubData );
}

// With no place for any result, the call only tells whether the handle is known.
bool BExists( CPlayer &player, SNetSocket_t hSocket )
{
	return player.Net().GetSocketInfo( hSocket, NULL, NULL, NULL, NULL );
}

// Leads past the pipe straight to the API of the player's user. The tests use it inside OnEngine
// only.
CClientNetworkingAPI &APIOf( const CPlayer &player )
{
	return GTavokEngine().FindUser( player.m_ui.GetUser() )->GetClientNetworkingAPI();
}

// Each test has a server that listens on a UDP port of its own. The peers are either real clients
// or bare sockets, for which the test writes every datagram by hand.
class DirectSockets : public testing::Test, public CWorld
{
protected:
	// Another test may take a free port before this one does.
	DirectSockets()
	{
		// The temporary socket finds a free port and gives it back at the end of this statement.
		// If somebody else takes it before the listen socket is made, the handle is 0 and the loop
		// tries another port.
		for ( ; !m_hListen; m_hListen = m_server.Net().CreateListenSocket( 0, 0, m_adrServer.port, true ) )
			m_adrServer = CBareSocket().m_adr;
	}

	// Returns when the server has handled all that this socket has sent it.
	std::string AskForChallenge( CBareSocket &peer )
	{
		// 77 is the handle that a bare peer gives itself, and 1 the number of its first message.
		// The tests call this helper also as a barrier: the answer shows that the datagrams sent
		// before it have been handled.
		peer.SendTo( m_adrServer, Datagram( k_ERequest, 0, 77, 0, 1, std::string( 136, '\0' ) ) );
		return peer.WaitFor( k_EChallenge ).substr( 22 );
	}

	// The peer's next number is 3.
	SNetSocket_t ConnectBare( CBareSocket &peer )
	{
		// The challenge is fetched while the argument is built, so the request goes out before the
		// connect. They carry the numbers 1 and 2. The body is the peer's user ID, here 42,
		// followed by the challenge.
		peer.SendTo( m_adrServer, Datagram( k_EConnect, 0, 77, 0, 2, Raw( uint64( 42 ) ) + AskForChallenge( peer ) ) );
		const auto accepted = WaitForState( m_server, k_ESNetSocketStateConnected );
		EXPECT_EQ( accepted.m_hListenSocket, m_hListen );
		EXPECT_EQ( accepted.m_tavokIDRemote.ToUint64(), 42u );
		// The answer is addressed to handle 77, names the server's new handle, acknowledges number
		// 2 and is itself number 1.
		EXPECT_EQ( Hex( peer.WaitFor( k_EAccept ).substr( 0, 22 ) ), Hex( Datagram( k_EAccept, 77, accepted.m_hSocket, 2, 1 ) ) );
		// Without this the server would go on repeating its answer. An acknowledgement uses up no
		// number of its own, hence the 0.
		peer.SendTo( m_adrServer, Datagram( k_EAck, accepted.m_hSocket, 77, 1, 0 ) );
		return accepted.m_hSocket;
	}

	CPlayer m_server;
	netadr_t m_adrServer;
	// It must start at 0, because the loop in the constructor runs until it is something else.
	SNetListenSocket_t m_hListen = 0;
};

// A kind-2 payload from Bob, as the service delivers it.
std::string TrackerPayload(
	uint64 ulListenKey, uint64 ulBobsKey, const std::string &strBlob, int cubClaimed = -1, uint32 unBob = 1002 )
{
	// The fields before the blob take 49 bytes: 2 for the kind, four times 8, 13 filler bytes and
	// 2 for the size of the blob. The test of malformed messages is built on this sum. With -1 the
	// size is the true one, and any other cubClaimed is written as it is.
	const CTavokID idBob( unBob, k_EUniverseBeta, k_EAccountTypeIndividual );
	return Raw( uint16( 2 ) ) + Raw( uint64( 0 ) ) + Raw( idBob ) + Raw( ulListenKey ) + Raw( ulBobsKey ) +
		std::string( 13, '\1' ) + Raw( uint16( cubClaimed < 0 ? strBlob.size() : cubClaimed ) ) + strBlob;
}

// Here the connections come through the service instead of over UDP. Introduce delivers the
// message that announces a caller, and a memory channel stands for the connection to him.
class IntroducedSockets : public testing::Test, public CWorld, private CUseMemoryTransport
{
protected:
	// The upper half is the port of the listen socket below, the lower half the app. Adding 1
	// therefore addresses another app on the same port.
	static constexpr uint64 k_ulListenKey = uint64( 7 ) << 32 | k_nGame;

	void Introduce( std::string strPayload, uint32 cubClaimed = 0 )
	{
		// The true length has to be read before the payload is padded to the fixed 1450 bytes of
		// the message. 0 means that the claimed length is the true one.
		const std::string strLength = std::to_string( cubClaimed ? cubClaimed : strPayload.size() );
		strPayload.resize( 1450 );
		Service( "send ClientP2PIntroducerMessage struct u64:0 u32:2 hex:" + Hex( strPayload ) + " u32:" + strLength );
		Settle();
	}

	const CTavokID m_idAlice = MakeAccount( *this, "alice" );
	CPlayer m_alice{ "alice" };
	// The false forbids relaying, which the sockets accepted here take over.
	const SNetListenSocket_t m_hListen = m_alice.Net().CreateListenSocket( 7, 0, 0, false );
};
}  // namespace

TEST_F( DirectSockets, ConnectExchangeDataAndPartInGoodOrder )
{
	uint32 unIP = 0;
	uint16 usPort = 0;
	EXPECT_TRUE( m_server.Net().GetListenSocketInfo( m_hListen, &unIP, &usPort ) );
	EXPECT_EQ( netadr_t( unIP, usPort ), m_adrServer );
	// The port is in use by the first listen socket, so no second one is made and the handle is 0.
	EXPECT_EQ( m_server.Net().CreateListenSocket( 0, 0, usPort, true ), 0u );

	CPlayer client;
	const SNetSocket_t hClient = client.Net().CreateConnectionSocket( unIP, usPort, 0 );
	const SNetSocket_t hServer = WaitForState( m_server, k_ESNetSocketStateConnected ).m_hSocket;
	EXPECT_TRUE( m_server.Net().SendDataOnSocket( hServer, "welcome", 7, true ) );
	// The server's message can be read only after the client is connected, so the state changes
	// checked next are complete.
	EXPECT_EQ( Retrieve( client, hClient ), "welcome" );
	EXPECT_THAT( TakeStates( client ), ElementsAre( 10, 15, 1 ) );
	EXPECT_EQ( client.Net().GetSocketConnectionType( hClient ), k_ESNetSocketConnectionTypeNone );

	const std::string strData = RandomBytes( 1201 );
	// 1201 bytes are one too many. The random content makes it visible if the wrong bytes arrive.
	EXPECT_FALSE( client.Net().SendDataOnSocket( hClient, strData.data(), 1201, true ) );
	EXPECT_TRUE( client.Net().SendDataOnSocket( hClient, strData.data(), 1200, false ) );

	uint8 rgubSmall[10];
	uint32 cubData = 0;
	SNetSocket_t hFrom = 0;
	WaitUntil( [&] { return m_server.Net().IsDataAvailable( m_hListen, &cubData, &hFrom ); } );
	// The message is cut to the ten bytes of the buffer, but its size is reported as 1200. The
	// rest can't be fetched later, as the check after it shows.
	EXPECT_TRUE( m_server.Net().RetrieveData( m_hListen, rgubSmall, sizeof( rgubSmall ), &cubData, &hFrom ) );
	EXPECT_EQ( std::pair( cubData, hFrom ), std::pair( 1200u, hServer ) );
	EXPECT_EQ( AsString( rgubSmall ), strData.substr( 0, 10 ) );
	EXPECT_FALSE( m_server.Net().IsDataAvailable( m_hListen, &cubData, &hFrom ) );

	// A game that ends takes leave for its sockets.
	client.m_game.Release();
	WaitForState( m_server, k_ESNetSocketStateClosedByRemote );
	EXPECT_FALSE( BExists( m_server, hServer ) );
	// The game's own pipe is gone, so the handle is looked up through the pipe of the user
	// interface.
	WaitUntil( [&] {
		return !client.m_ui.Get( &IClientEngine::GetIClientNetworking ).GetSocketInfo( hClient, NULL, NULL, NULL, NULL );
	} );
}

TEST_F( DirectSockets, AChallengeHoldsForOneAddressAndTellsNothingAboutOthers )
{
	CBareSocket first( INADDR_LOOPBACK + 1 ), second( INADDR_LOOPBACK + 2 );
	const std::string strChallenge = AskForChallenge( first );
	std::string strDerived = strChallenge;
	// The two addresses differ only in their last byte, 2 against 3, and 2 ^ 3 is 1. If the
	// address were simply mixed into the challenge by XOR, turning this bit would give the
	// challenge of the second address.
	strDerived[0] ^= 2 ^ 3;
	for ( const std::string &strGuess : { strChallenge, strDerived, std::string() } )
		second.SendTo( m_adrServer, Datagram( k_EConnect, 0, 77, 0, 2, Raw( uint64( 42 ) ) + strGuess ) );

	// Once this is answered, the three guesses have been handled, so an empty list of states means
	// that they were refused and aren't just late.
	AskForChallenge( second );
	EXPECT_THAT( TakeStates( m_server ), ElementsAre() );
	ConnectBare( second );
}

// Two sources are tested: a stranger who knows the right handles but has another address, and the
// true peer with damaged, repeated and badly ordered datagrams.
TEST_F( DirectSockets, DeliverOnlyWellFormedDataFromThePeerOnceAndInOrder )
{
	CBareSocket peer, stranger;
	const SNetSocket_t hSocket = ConnectBare( peer );
	m_server.Net().SendDataOnSocket( hSocket, "unheard", 7, true );
	// This takes the first copy off the peer's socket and leaves it unacknowledged, so the copy
	// found at the end must be a repetition.
	peer.WaitFor( k_EData );

	stranger.SendTo( m_adrServer, Datagram( k_EData, hSocket, 77, 0, 3, DataBody( "forged" ) ) );
	// An acknowledgement of 99 would cover the message "unheard", which would then not be
	// repeated.
	stranger.SendTo( m_adrServer, Datagram( k_EAck, hSocket, 77, 99, 0 ) );
	stranger.SendTo( m_adrServer, Datagram( k_EAccept, hSocket, 77, 99, 3, Raw( uint64( 1 ) ) ) );
	stranger.SendTo( m_adrServer, Datagram( k_EDisconnect, hSocket, 77, 0, 0 ) );
	AskForChallenge( stranger );

	// The cuts end after the four bytes ff, one byte before the end of the header, inside the
	// length, and one byte before the end of the data, which is complete at 29. The altered byte 4
	// is the 01 behind the ff.
	const std::string strGood = Datagram( k_EData, hSocket, 77, 0, 0, DataBody( "bad" ) );
	for ( const std::string &strDatagram : {
			  strGood.substr( 0, 4 ),
			  strGood.substr( 0, 21 ),
			  strGood.substr( 0, 24 ),
			  strGood.substr( 0, 28 ),
			  std::string( strGood ).replace( 4, 1, "\2" ),
			  Datagram( EType( 8 ), hSocket, 77, 99, 0 ),
			  Datagram( k_EData, hSocket, 77, 0, 0, Raw( 0xFFFFFFFFu ) + "bad" ),
			  Datagram( k_EData, hSocket + 1, 77, 0, 0, DataBody( "bad" ) ),
			  Datagram( k_EData, hSocket, 77, 0, 4, DataBody( "early" ) ),
			  Datagram( k_EData, hSocket, 77, 0, 3, DataBody( "first" ) ),
			  Datagram( k_EData, hSocket, 77, 0, 3, DataBody( "again" ) ),
			  Datagram( k_EData, hSocket, 77, 0, 4, DataBody( "second" ) ),
		  } )
		peer.SendTo( m_adrServer, strDatagram );
	// The next number is 3. "early" carries 4 and is dropped, not kept for later, because the 4
	// that is delivered is "second". "again" repeats number 3 and is dropped as well.
	EXPECT_EQ( Retrieve( m_server, hSocket ), "first" );
	EXPECT_EQ( Retrieve( m_server, hSocket ), "second" );

	// Nobody has acknowledged the server's message.
	Advance( 1.1 );
	EXPECT_EQ( peer.WaitFor( k_EData ).substr( 26 ), "unheard" );
}

TEST_F( DirectSockets, DropDataBehind8MiBThatTheGameHasNotRead )
{
	CBareSocket peer;
	const SNetSocket_t hSocket = ConnectBare( peer );
	auto Receive = [&]( uint32 unSeq, const std::string &strData ) {
		// OnDatagram expects a datagram without its leading ffffffff. It is called directly
		// because 1 MiB doesn't fit into one UDP datagram.
		const std::string strDatagram = Datagram( k_EData, hSocket, 77, 0, unSeq, DataBody( strData ) ).substr( 4 );
		OnEngine( [&] { APIOf( m_server ).OnDatagram( NULL, peer.m_adr, { Bytes( strDatagram ), strDatagram.size() } ); } );
	};
	// One byte of room is enough to take a message away and learn its size. The result is 0 if
	// there is none.
	auto TakeSize = [&] {
		char chFirst;
		uint32 cubData = 0;
		m_server.Net().RetrieveDataFromSocket( hSocket, &chFirst, 1, &cubData );
		return cubData;
	};

	constexpr uint32 k_cubMiB = 1024 * 1024;
	// The numbers 3 to 10 bring eight messages of 1 MiB, which fills the limit.
	for ( uint32 unSeq = 3; unSeq <= 10; unSeq++ )
		Receive( unSeq, std::string( k_cubMiB, 'x' ) );
	Receive( 11, "repeated" );
	Receive( 0, "lost" );
	EXPECT_EQ( TakeSize(), k_cubMiB );
	// The message was dropped the first time without using up its number, so a repetition is taken
	// as soon as there is room. This is what lets a reliable sender get through in the end.
	Receive( 11, "repeated" );
	// Seven large messages are left, then the 8 bytes of "repeated", then nothing. "lost" has the
	// number 0, isn't sent again, and doesn't appear.
	for ( uint32 cubExpected : { k_cubMiB, k_cubMiB, k_cubMiB, k_cubMiB, k_cubMiB, k_cubMiB, k_cubMiB, 8u, 0u } )
		EXPECT_EQ( TakeSize(), cubExpected );
}

TEST_F( DirectSockets, AcceptAThousandFromOneAddressAndStillHearOthers )
{
	CBareSocket greedy, other( INADDR_LOOPBACK + 1 );
	// The challenge is good for more than one connection, so the same datagram can be sent again
	// and again.
	const std::string strConnect = Datagram( k_EConnect, 0, 77, 0, 2, Raw( uint64( 42 ) ) + AskForChallenge( greedy ) );
	for ( int i = 0; i < 11; i++ )
	{
		for ( int j = 0; j < 100; j++ )
			greedy.SendTo( m_adrServer, strConnect );
		// Waiting after each hundred lets the server catch up, so that the system's receive buffer
		// doesn't overflow. It also shows that another address still gets its answer.
		AskForChallenge( other );
	}
	const auto vecAccepted = m_server.m_game.TakeAll< SNetSocketStateChanged_t >();
	// 11 times 100 are 1100 attempts, of which the last hundred are refused.
	ASSERT_EQ( vecAccepted.size(), 1000u );
	// The limit counts for each address, so another one can still connect.
	ConnectBare( other );

	// One that goes makes room for one more.
	m_server.Net().DestroySocket( vecAccepted[0].m_hSocket, false );
	greedy.SendTo( m_adrServer, strConnect );
	greedy.SendTo( m_adrServer, strConnect );
	AskForChallenge( other );
	// One place is free and two attempts are made, so exactly one succeeds.
	EXPECT_EQ( std::ranges::count( TakeStates( m_server ), k_ESNetSocketStateConnected ), 1 );
}

TEST_F( DirectSockets, GiveUpAfterTenSendsAndQueueAtMost513 )
{
	CBareSocket silent;
	const SNetSocket_t hConnecting = m_server.Net().CreateConnectionSocket( silent.m_adr.ip, silent.m_adr.port, 99 );
	// Data is refused until the socket is connected, and isn't kept for later.
	EXPECT_FALSE( m_server.Net().SendDataOnSocket( hConnecting, "x", 1, true ) );
	CBareSocket peer;
	const SNetSocket_t hConnected = ConnectBare( peer );
	// A barrier: after it the server has seen the peer's acknowledgement, so the queue starts
	// empty.
	AskForChallenge( peer );

	int cTaken = 0;
	while ( cTaken < 600 && m_server.Net().SendDataOnSocket( hConnected, "x", 1, true ) )
		cTaken++;
	// The peer acknowledges nothing, so the loop runs until the queue is full. The bound of 600
	// ends it if there is no limit.
	EXPECT_EQ( cTaken, 513 );

	// 11 steps of 1.05 seconds are 11.55, enough for ten sends that are a second apart. The two
	// sockets give up on their own, in either order.
	for ( int i = 0; i < 11; i++ )
		Advance( 1.05 );
	EXPECT_THAT(
		TakeStates( m_server ), testing::UnorderedElementsAre( k_ESNetSocketStateConnectTimeout, k_ESNetSocketStateLost ) );
	int cRequests = 0;
	while ( !silent.Poll().empty() )
		cRequests++;
	EXPECT_EQ( cRequests, 10 );

	EXPECT_TRUE( m_server.Net().DestroyListenSocket( m_hListen, true ) );
	// The socket that the game made itself isn't a child of the listen socket and stays, even
	// though its attempt has failed.
	EXPECT_TRUE( BExists( m_server, hConnecting ) && !BExists( m_server, hConnected ) );
}

// Two bare sockets stand between client and server. Each side knows only the one it talks to, and
// the test decides what happens to each datagram in between.
TEST_F( DirectSockets, CarryTenThousandMessagesThroughALossyProxy )
{
	CPlayer client;
	CBareSocket towardsClient, towardsServer, stranger;
	const SNetSocket_t hClient = client.Net().CreateConnectionSocket( towardsClient.m_adr.ip, towardsClient.m_adr.port, 0 );
	// The handshake passes through undamaged: the request and its challenge, then the connect and
	// its acceptance. The proxy learns the client's address from what it receives.
	for ( auto [eAsk, eAnswer] : { std::pair( k_ERequest, k_EChallenge ), { k_EConnect, k_EAccept } } )
	{
		towardsServer.SendTo( m_adrServer, towardsClient.WaitFor( eAsk ) );
		towardsClient.SendTo( towardsClient.m_adrLastSender, towardsServer.WaitFor( eAnswer ) );
	}
	const SNetSocket_t hServer = WaitForState( m_server, k_ESNetSocketStateConnected ).m_hSocket;
	WaitForState( client, k_ESNetSocketStateConnected );

	// The protocol repeats once a second, so this takes an hour of server time. To get through that, the story runs the
	// timers itself, and hands the datagrams over without the socket thread.
	OnEngine( [&] {
		// The fixed seed gives the same series of random numbers on each run.
		std::mt19937 random( 1 );
		auto Deliver = []( CPlayer &to, const CBareSocket &from, const std::string &strDatagram ) {
			// The four bytes ff are skipped, as OnDatagram expects. The sender is given as an
			// address, so that a stranger's datagram can be handed over in the same way.
			APIOf( to ).OnDatagram( NULL, from.m_adr, { Bytes( strDatagram ) + 4, strDatagram.size() - 4 } );
		};
		auto Forward = [&]( CBareSocket &in, CBareSocket &out, CPlayer &to ) {
			std::vector< std::string > vecDatagrams;
			for ( std::string strDatagram; !( strDatagram = in.Poll() ).empty(); )
			{
				// Out of 100 values, 20 lose the datagram, 10 double it and 70 pass it on once.
				// The last five of those also put it in front of the latest one, so that two
				// change places.
				const int nFate = random() % 100;
				vecDatagrams.insert( vecDatagrams.end() - ( nFate >= 95 && !vecDatagrams.empty() ),
					nFate < 20       ? 0
						: nFate < 30 ? 2
									 : 1,
					strDatagram );
			}
			// The receiver knows its partner by the address of the socket on its own side, so the
			// datagrams must appear to come from there.
			for ( const std::string &strDatagram : vecDatagrams )
				Deliver( to, out, strDatagram );
		};

		for ( uint32 cSent = 0, cReceived = 0, cSteps = 0; cReceived < 10000; cSteps++ )
		{
			// The limit ends the test if the connection gets stuck, and the message then tells how
			// far it came. The ASSERT leaves only this lambda.
			ASSERT_LT( cSteps, 50000u ) << cReceived;
			// Each message is its own index. The counter goes up only when the message is taken,
			// so a full queue just delays it to the next step.
			while ( cSent < 10000 && APIOf( client ).SendDataOnSocket( hClient, &cSent, sizeof( cSent ), true ) )
				cSent++;
			Forward( towardsClient, towardsServer, m_server );
			Forward( towardsServer, towardsClient, client );

			// The first two numbers went to the handshake, so message n has the number n + 3. This
			// is exactly the next one the server waits for, and only the address gives it away.
			Deliver( m_server, stranger, Datagram( k_EData, hServer, hClient, 0, cReceived + 3, DataBody( "fake" ) ) );
			// cSent + 2 is the number of the last message sent. If the client believed this, it
			// would stop repeating messages that got lost.
			Deliver( client, stranger, Datagram( k_EAck, hClient, hServer, cSent + 2, 0 ) );
			Deliver( client, stranger, Datagram( k_EDisconnect, hClient, hServer, 0, 0 ) );
			// Reading stops when there is nothing more. A lost, doubled or exchanged message would
			// break the series here.
			for ( uint32 unValue, cubValue;
				  APIOf( m_server ).RetrieveDataFromSocket( hServer, &unValue, sizeof( unValue ), &cubValue ); )
				ASSERT_EQ( unValue, cReceived++ );

			CCycleTimer budget;
			budget.MarkStart();
			budget.SetBudgetMicroSeconds( 60'000'000 );
			// The time moves first, then the timers that have become due run. The generous budget
			// of 60 seconds keeps them from being cut off.
			CSTime::UpdateServerTime( 500'000 );
			GScheduledFunctionMgr().BFrameFuncRun( budget );
		}
	} );
	// No new state on either side means that the stranger's disconnects were ignored and that
	// neither gave up.
	EXPECT_THAT( TakeStates( client ), ElementsAre() );
	EXPECT_THAT( TakeStates( m_server ), ElementsAre() );
}

TEST_F( DirectSockets, AHandleIsNeverZeroAndNeverComesBackSoon )
{
	// Listen sockets share the serial, and are the cheapest to make.
	EXPECT_TRUE( m_server.Net().DestroyListenSocket( m_hListen, false ) );
	// 0x10002 are 65538 rounds, more than there are values in 16 bits, so the serial has to wrap
	// and must pass over 0.
	for ( int i = 0; i < 0x10002; i++ )
	{
		const SNetListenSocket_t hListen = m_server.Net().CreateListenSocket( 1, 0, 0, true );
		ASSERT_TRUE( hListen != 0 && hListen <= 0xFFFF );
		// Checked in the first round only: the handle destroyed just before must not belong to the
		// new socket. Much later a number may come back.
		ASSERT_TRUE( i > 0 || !m_server.Net().DestroyListenSocket( m_hListen, false ) );
		ASSERT_TRUE( m_server.Net().DestroyListenSocket( hListen, false ) );
	}
}

TEST_F( IntroducedSockets, AcceptOnlyWellFormedCandidatesForTheirAppAndPort )
{
	const std::string strCandidate = BytesOf( MakeCandidate( "10.0.0.7" ) );
	// The cases build on each other. Each has its own key, except that one repeats the 1 of "good"
	// after that socket was destroyed: a key counts once, even when its socket is gone. The size
	// 1402 with its 49 bytes in front makes 1451, one more than the message holds, and 48 is one
	// byte short of the header.
	const struct
	{
		const char *m_pchName;
		std::string m_strPayload;
		uint32 m_cubClaimed;
		int m_cCandidatesFed;  // -1 if no socket is made
		const char *m_pchSpew = "";
	} k_rgCases[] = {
		{ "good", TrackerPayload( k_ulListenKey, 1, strCandidate + strCandidate ), 0, 2 },
		{ "cut candidate", TrackerPayload( k_ulListenKey, 2, strCandidate + strCandidate.substr( 0, 25 ) ), 0, 1 },
		{ "wrong blob size", TrackerPayload( k_ulListenKey, 3, strCandidate, 9 ), 0, 0, "m_usCandidateBlobSize" },
		{ "other app", TrackerPayload( k_ulListenKey + 1, 4, strCandidate ), 0, -1 },
		{ "key of a closed socket", TrackerPayload( k_ulListenKey, 1, strCandidate ), 0, -1 },
		{ "longer than the message", TrackerPayload( k_ulListenKey, 5, strCandidate, 1402 ), 1451, -1 },
		{ "cut header", TrackerPayload( k_ulListenKey, 6, "" ), 48, -1 },
		{ "cut kind", HexBytes( "0000" ), 1, -1 },
		{ "nack", HexBytes( "0100" ), 34, -1 },
		{ "unknown kind", HexBytes( "0900" ), 49, -1, "unexpected introducer message 9" },
	};
	for ( const auto &testCase : k_rgCases )
	{
		SCOPED_TRACE( testCase.m_pchName );
		CSpewCapture spew;
		Introduce( testCase.m_strPayload, testCase.m_cubClaimed );
		const std::string strSpew = spew.Take();
		// A case without expected text must print nothing at all.
		EXPECT_TRUE( *testCase.m_pchSpew ? strSpew.find( testCase.m_pchSpew ) != strSpew.npos : strSpew.empty() ) << strSpew;
		OnEngine( [&] {
			// -1 tells a refused message from a socket that was made but got no candidate, which
			// gives 0.
			EXPECT_EQ( CMemoryChannel::Count() ? int( CMemoryChannel::At( 0 ).m_vecRemoteCandidates.size() ) : -1,
				testCase.m_cCandidatesFed );
		} );
		if ( testCase.m_cCandidatesFed >= 0 )
		{
			// The socket has to go, so that the next case finds no channel and At( 0 ) is its own.
			EXPECT_TRUE( m_alice.Net().DestroySocket(
				WaitForState( m_alice, k_ESNetSocketStateRemoteCandidatesReceived ).m_hSocket, false ) );
		}
	}
}

TEST_F( IntroducedSockets, AcceptAFewFromOneUserWhileTheyAreConnecting )
{
	// The lambda is mutable and keeps its own counter, so each call uses a fresh key. A repeated
	// one would be refused for that reason alone.
	auto Dial = [&, ulKey = uint64( 0 )]( uint32 unUser, int cTimes ) mutable {
		for ( int i = 0; i < cTimes; i++ )
			Introduce( TrackerPayload( k_ulListenKey, ++ulKey, "", -1, unUser ) );
		int cSockets = 0;
		OnEngine( [&] { cSockets = CMemoryChannel::Count(); } );
		return cSockets;
	};
	// Of ten attempts by one user eight are accepted. A second user isn't held up by them.
	EXPECT_EQ( Dial( 1002, 10 ), 8 );
	EXPECT_EQ( Dial( 1003, 1 ), 9 );

	OnEngine( [] { CMemoryChannel::At( 0 ).SetState( k_EP2PConnectionStateDirect ); } );
	WaitForState( m_alice, k_ESNetSocketStateConnected );
	// One of the eight is connected and no longer counts, so of two more attempts one fits: 9 and
	// 1 are 10.
	EXPECT_EQ( Dial( 1002, 2 ), 10 );
}

TEST_F( IntroducedSockets, KeepEarlyDataIgnoreUDPAndSurviveADisconnectInsideTheirTimer )
{
	Introduce( TrackerPayload( k_ulListenKey, 1, "" ) );
	const SNetSocket_t hSocket = WaitForState( m_alice, k_ESNetSocketStateRemoteCandidatesReceived ).m_hSocket;
	OnEngine( [&] {
		EXPECT_FALSE( CMemoryChannel::At( 0 ).m_bHasRelay );
		// The state and the messages come in one go, before the socket has had a chance to act on
		// the state. The empty message and "abc" are shorter than a header. There is no handshake
		// on this path, so the first data has the number 1.
		CMemoryChannel::At( 0 ).SetState( k_EP2PConnectionStateRelayed );
		for ( const std::string &strMessage :
			{ std::string(), std::string( "abc" ), Datagram( k_EData, 0, 9, 0, 1, DataBody( "early" ) ) } )
			CMemoryChannel::At( 0 ).Receive( strMessage );

		uint32 cubData;
		// The data is there but held back until the socket itself is connected. Retrieve gets it
		// afterwards.
		EXPECT_FALSE( APIOf( m_alice ).IsDataAvailableOnSocket( hSocket, &cubData ) );
		// The handle is right, but the datagram comes over UDP, while this socket listens to its
		// channel alone. If it counted, "early" could not be read.
		const std::string strForged = Datagram( k_EDisconnect, hSocket, 9, 0, 0 ).substr( 4 );
		APIOf( m_alice ).OnDatagram( NULL, netadr_t(), { Bytes( strForged ), strForged.size() } );
	} );
	EXPECT_EQ( Retrieve( m_alice, hSocket ), "early" );
	EXPECT_EQ( m_alice.Net().GetSocketConnectionType( hSocket ), k_ESNetSocketConnectionTypeRelay );

	OnEngine( [&] {
		// The disconnect and further data are handed over together, so the socket meets the data
		// when it is already closing.
		CMemoryChannel::At( 0 ).Receive( Datagram( k_EDisconnect, 0, 9, 0, 0 ) );
		CMemoryChannel::At( 0 ).Receive( Datagram( k_EData, 0, 9, 0, 0, DataBody( "late" ) ) );
	} );
	WaitForState( m_alice, k_ESNetSocketStateClosedByRemote );
	EXPECT_FALSE( BExists( m_alice, hSocket ) );
}

// The peer acknowledges one message and is silent for 11.55 seconds. That must not count as lost,
// unlike ten sends without an answer.
TEST_F( IntroducedSockets, StayConnectedWhileTheirGameOnlySends )
{
	Introduce( TrackerPayload( k_ulListenKey, 1, "" ) );
	const SNetSocket_t hSocket = WaitForState( m_alice, k_ESNetSocketStateRemoteCandidatesReceived ).m_hSocket;
	OnEngine( [] { CMemoryChannel::At( 0 ).SetState( k_EP2PConnectionStateDirect ); } );
	WaitForState( m_alice, k_ESNetSocketStateConnected );

	EXPECT_TRUE( m_alice.Net().SendDataOnSocket( hSocket, "news", 4, true ) );
	OnEngine( [] { CMemoryChannel::At( 0 ).Receive( Datagram( k_EAck, 0, 9, 1, 0 ) ); } );
	for ( int i = 0; i < 11; i++ )
		Advance( 1.05 );
	EXPECT_THAT( TakeStates( m_alice ), ElementsAre() );
}

TEST( SocketsToAUser, ConnectOverTheNetworkSayGoodbyeAndShareOneLog )
{
	CWorld world( { "own-hosts=1" } );
	// This has to be set before the players are made, since their clients start with it.
	SetCommandLine( "-tcp -lognetapi" );
	const CTavokID idAlice = MakeAccount( world, "alice" ), idBob = MakeAccount( world, "bob" );
	// The optional lets Alice's client end in the middle of the test, while Bob's goes on.
	std::optional< CPlayer > alice( "alice" );
	CPlayer bob( "bob" );
	// An ID that names nobody gives no socket, so the handle is 0.
	EXPECT_EQ( alice->Net().CreateP2PConnectionSocket( CTavokID(), 7, 60, true ), 0u );

	const SNetListenSocket_t hListen = bob.Net().CreateListenSocket( 7, 0, 0, true );
	const SNetSocket_t hAlice = alice->Net().CreateP2PConnectionSocket( idBob, 7, 60, true );
	const auto accepted = WaitForState( bob, k_ESNetSocketStateConnected );
	EXPECT_EQ( std::pair( accepted.m_hListenSocket, accepted.m_tavokIDRemote ), std::pair( hListen, idAlice ) );
	bob.Net().SendDataOnSocket( accepted.m_hSocket, "hello", 5, true );
	EXPECT_EQ( Retrieve( *alice, hAlice ), "hello" );
	// Nothing has waited on Alice's state changes before, so the whole sequence is still there.
	// Having read "hello" shows that it is complete.
	EXPECT_THAT( TakeStates( *alice ), ElementsAre( 10, 11, 12, 1 ) );
	EXPECT_EQ( alice->Net().GetSocketConnectionType( hAlice ), k_ESNetSocketConnectionTypeDirect );

	// The client ends right after the socket is destroyed. Bob must still hear of it, so the
	// goodbye has to leave at once.
	EXPECT_TRUE( alice->Net().DestroySocket( hAlice, true ) );
	alice.reset();
	WaitForState( bob, k_ESNetSocketStateClosedByRemote );
	WaitUntil( [&] { return !BExists( bob, accepted.m_hSocket ); } );

	// Nobody listens on this port.
	bob.Net().CreateP2PConnectionSocket( idAlice, 8, 5, true );
	// The attempt was given 5 seconds. When they are over, it ends in the same state as a
	// connection that the peer has closed.
	Advance( 5.1 );
	WaitForState( bob, k_ESNetSocketStateClosedByRemote );
	bob.Net().DestroyListenSocket( hListen, false );
	EXPECT_THAT( ReadWholeFile( BasePath( "logs/netapi_log.txt" ) ),
		testing::AllOf(
			HasSubstr( "] Log file started at " ), HasSubstr( "disconnected due to k_eP2PDisconnectReasonTimeout\n" ) ) );
}

// The two sockets agree in user, port and app, so only something of their own can keep them apart.
// Bob greets each accepted socket once; if both greetings went to the same socket of Alice's, the
// other Retrieve would get nothing.
TEST( SocketsToAUser, TwoToTheSamePortAreTwoConnections )
{
	CWorld world( { "own-hosts=1" } );
	const CTavokID idBob = MakeAccount( world, "bob" );
	MakeAccount( world, "alice" );
	CPlayer alice( "alice" ), bob( "bob" );
	bob.Net().CreateListenSocket( 7, 0, 0, true );
	const SNetSocket_t hFirst = alice.Net().CreateP2PConnectionSocket( idBob, 7, 60, true );
	const SNetSocket_t hSecond = alice.Net().CreateP2PConnectionSocket( idBob, 7, 60, true );
	for ( int i = 0; i < 2; i++ )
	{
		WaitForState( alice, k_ESNetSocketStateConnected );
		const SNetSocket_t hAccepted = WaitForState( bob, k_ESNetSocketStateConnected ).m_hSocket;
		bob.Net().SendDataOnSocket( hAccepted, "hello", 5, true );
	}
	EXPECT_EQ( Retrieve( alice, hFirst ), "hello" );
	EXPECT_EQ( Retrieve( alice, hSecond ), "hello" );
}
