// Candidates, and the sockets of the transport over channels in memory.

#include "tests/clientdll/p2p/player.h"

#include "clientdll/p2p/transport/messagebuffer.h"
#include "core0/plattime.h"
#include "tests/fixture/memorytransport.h"
#include "tests/support/files.h"
#include "tests/support/hexbytes.h"
#include "tests/support/spewcapture.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace
{
// Wire records hold zero bytes between their strings, so the length comes from size() and not from
// a terminator.
CUtlVector< Candidate > ReadBlob( const std::string &strBlob )
{
	return CandidatesFromBlob( { Bytes( strBlob ), strBlob.size() } );
}

// Drains the socket, calling GetMessage until it returns false. A second call therefore yields
// just what arrived in between, which the tests on unread data use to count messages in two steps.
std::vector< std::string > ReadAll( IP2PSocket *pSocket )
{
	std::vector< std::string > vecMessages;
	for ( CUtlVector< uint8 > vecMessage; pSocket->GetMessage( &vecMessage ); )
		vecMessages.push_back( AsString( vecMessage.Base(), vecMessage.Count() ) );
	return vecMessages;
}

// Hands back the socket's own result. The tests expect 0 for a datagram that could not go out, and
// the full length for stream data, even when it is merely queued.
int Send( IP2PSocket *pSocket, const std::string &strData, EP2PSocketType eType, bool bMoreToCome = false )
{
	return pSocket->Send( strData.data(), strData.size(), eType, bMoreToCome );
}

// Fixture that is both the holder of the sockets and their listener. Notifications end up as
// strings in m_vecEvents, so a test can compare their order as well as their content.
class P2PTransport : public testing::Test, public IP2PLocalCandidatesNotify
{
protected:
	P2PTransport() { m_wrapper.Init( this ); }
	// The sockets go before Shutdown. Destroying a connected one calls OnP2PStateChanged, which
	// still works here because the members outlive the destructor's body.
	~P2PTransport() override
	{
		for ( IP2PSocket *pSocket : m_vecSockets )
			m_wrapper.DestroySocket( pSocket, false );
		m_wrapper.Shutdown();
	}

	// Each socket is remembered, so a test that ends early through a failed ASSERT still has it
	// destroyed by the fixture.
	IP2PSocket *Create( EP2PSocketType eType, const netadr_t *pAdrSTUN = NULL, const netadr_t *pAdrRelay = NULL )
	{
		return m_vecSockets.emplace_back( m_wrapper.CreateSocket( eType, "here", "there", pAdrSTUN, pAdrRelay, 0 ) );
	}

	// The pointer leaves the list first, so the destructor cannot destroy the same socket again.
	void Destroy( IP2PSocket *pSocket, bool bSendGoodbye )
	{
		std::erase( m_vecSockets, pSocket );
		m_wrapper.DestroySocket( pSocket, bSendGoodbye );
	}

	// Counts back from the newest channel. After creating a first and then a second socket,
	// Channel( 1 ) belongs to the first and Channel( 0 ) to the second. Creating another socket
	// shifts both.
	static CMemoryChannel &Channel( int iFromEnd = 0 ) { return CMemoryChannel::At( CMemoryChannel::Count() - 1 - iFromEnd ); }
	static void Exchange() { CMemoryChannel::Exchange( Channel( 1 ), Channel( 0 ) ); }

	// Swaps the list for an empty one, so each call returns the events since the call before it.
	std::vector< std::string > ThinkAndTakeEvents()
	{
		m_wrapper.Think();
		return std::exchange( m_vecEvents, {} );
	}

	// The event is recorded before the hook runs, because the hook may destroy pSocket's like,
	// including the socket that is reporting.
	void NotifyLocalCandidate( IP2PSocket *, const Candidate &candidate ) override
	{
		m_vecEvents.push_back( candidate.m_pchAddress.Get() );
		m_fnOnCandidate();
	}

	// Written as old>new with the numbers of the enum: 0 is no connection, 1 direct and 2 relayed,
	// so "1>2" is a change from direct to relayed.
	void OnP2PStateChanged( IP2PSocket *, EP2PConnectionState eNewState, EP2PConnectionState eOldState ) override
	{
		m_vecEvents.push_back( std::to_string( eOldState ) + ">" + std::to_string( eNewState ) );
	}

	CP2PJingleWrapper m_wrapper{ CMemoryTransport::Create };
	std::vector< IP2PSocket * > m_vecSockets;
	std::vector< std::string > m_vecEvents;
	// Starts as a function that does nothing, since calling an empty std::function would throw.
	std::function< void() > m_fnOnCandidate = [] {};
};
}  // namespace

TEST( P2PCandidate, HasItsWireFormAndReadsBackWithinLimits )
{
	const Candidate candidate = { "a", "udp", "10.0.0.1", 27015, 1.0f, "", "", "local", "eth0", 3, 4 };
	// Strings end in a zero byte and numbers are big-endian: port 27015 is 6987 and 1.0f is
	// 3f800000. The two lone 00 bytes are the empty strings. The 3 takes four bytes, the closing
	// NAT type one.
	const std::string strWire =
		HexBytes( "6100 75647000 31302e302e302e3100 6987 3f800000 00 00 6c6f63616c00 6574683000 00000003 04" );
	EXPECT_EQ( Hex( BytesOf( candidate ) ), Hex( strWire ) );
	EXPECT_TRUE( ReadBlob( strWire )[0] == candidate );

	// The last byte is optional: without it the NAT type reads as 0. A value out of range is
	// brought down, so C8, which is 200, reads as 9.
	const std::string strWithoutNATType = strWire.substr( 0, strWire.size() - 1 );
	EXPECT_EQ( ReadBlob( strWithoutNATType )[0].m_eNATType, 0 );
	EXPECT_EQ( ReadBlob( strWithoutNATType + "\xC8" )[0].m_eNATType, 9 );

	// An overlong address is cut to 1023 characters, and the record still parses.
	const CUtlVector< Candidate > vecLong = ReadBlob( BytesOf( MakeCandidate( std::string( 2000, 'x' ).c_str() ) ) );
	EXPECT_TRUE( vecLong[0] == MakeCandidate( std::string( 1023, 'x' ).c_str() ) );

	// A second record counts only when it lacks no more than its last byte.
	for ( size_t cubSecond = 0; cubSecond <= strWire.size(); cubSecond++ )
		EXPECT_EQ( ReadBlob( strWire + strWire.substr( 0, cubSecond ) ).Count(), cubSecond < strWire.size() - 1 ? 1 : 2 )
			<< cubSecond;
}

TEST( P2PMessageBuffer, CutsTheSameMessagesFromAnyPiecesAndRefusesAnOversizedLength )
{
	// Three messages of 5, 0 and 1 bytes, each behind a four-byte length, 18 bytes in all. The
	// empty one must come out as a message of its own and not be taken for the end of the data.
	const std::string strStream = HexBytes( "00000005 0102030405 00000000 00000001 ff" );
	for ( size_t cubPiece = 1; cubPiece <= strStream.size(); cubPiece++ )
	{
		CLengthPrefixedMessageBuffer buffer;
		// iPiece is a byte offset. With pieces of 4 the offsets are 0, 4, 8, 12 and 16, and
		// std::min cuts the last piece to 2 bytes.
		for ( size_t iPiece = 0; iPiece < strStream.size(); iPiece += cubPiece )
			ASSERT_TRUE( buffer.AddBytes( { Bytes( strStream ) + iPiece, std::min( cubPiece, strStream.size() - iPiece ) } ) );

		std::vector< std::string > vecMessages;
		for ( CUtlVector< uint8 > vecMessage; buffer.GetMessage( &vecMessage ); )
			vecMessages.push_back( Hex( AsString( vecMessage.Base(), vecMessage.Count() ) ) );
		EXPECT_THAT( vecMessages, ElementsAre( "0102030405", "", "ff" ) ) << cubPiece;
	}

	// 0x00100400, or 1049600 bytes, is the largest length taken. One more is refused on the four
	// length bytes alone, before any of the message has arrived.
	for ( auto [pchLength, bTaken] : { std::pair( "00100400", true ), { "00100401", false }, { "ffffffff", false } } )
		EXPECT_EQ( CLengthPrefixedMessageBuffer().AddBytes( { Bytes( HexBytes( pchLength ) ), 4 } ), bTaken ) << pchLength;
}

TEST_F( P2PTransport, ReportsCandidatesInOrderAndEachChangeOfStateOnce )
{
	// An address with port 0 counts as no relay at all, while the STUN address with a port is
	// passed on.
	const netadr_t adrSTUN( 0x0A000001, 3478 ), adrWithoutPort( 0x0A000001, 0 );
	IP2PSocket *pSocket = Create( P2PSOCKET_UDP, &adrSTUN, &adrWithoutPort );
	EXPECT_TRUE( Channel().m_bHasSTUN && !Channel().m_bHasRelay );
	EXPECT_EQ( pSocket->GetRemoteAddress(), netadr_t() );

	// Nothing is reported until Think. The state changes between the two candidates, yet "0>1"
	// comes after both of them.
	Channel().m_listener.OnChannelMessage( MakeCandidate( "10.0.0.1" ) );
	Channel().SetState( k_EP2PConnectionStateDirect );
	Channel().m_listener.OnChannelMessage( MakeCandidate( "10.0.0.2" ) );
	EXPECT_THAT( ThinkAndTakeEvents(), ElementsAre( "10.0.0.1", "10.0.0.2", "0>1" ) );
	EXPECT_TRUE( pSocket->BConnectionDescriptionChanged() );

	// Setting the same state again is no change: no event follows, and the description flag, true
	// a moment ago, is now false.
	Channel().SetState( k_EP2PConnectionStateDirect );
	EXPECT_THAT( ThinkAndTakeEvents(), IsEmpty() );
	EXPECT_FALSE( pSocket->BConnectionDescriptionChanged() );

	Channel().SetState( k_EP2PConnectionStateRelayed );
	EXPECT_THAT( ThinkAndTakeEvents(), ElementsAre( "1>2" ) );
	Channel().SetState( k_EP2PConnectionStateNone );
	EXPECT_THAT( ThinkAndTakeEvents(), ElementsAre( "2>0" ) );
	EXPECT_STREQ( pSocket->GetConnectionDescription(), "[ no best connection set ]" );
	Channel().SetState( k_EP2PConnectionStateDirect );
	EXPECT_THAT( ThinkAndTakeEvents(), ElementsAre( "0>1" ) );

	// Destroying a connected socket reports the loss at once, so the event is there without
	// another Think.
	Destroy( pSocket, false );
	EXPECT_THAT( m_vecEvents, ElementsAre( "1>0" ) );
}

TEST_F( P2PTransport, AHolderMayDestroyAndCreateSocketsFromANotification )
{
	// Two sockets with two waiting candidates each, four notifications in all if nothing
	// intervened.
	for ( const char *pchAddress : { "10.0.0.1", "10.0.0.2" } )
	{
		Create( P2PSOCKET_UDP );
		Channel().m_listener.OnChannelMessage( MakeCandidate( pchAddress ) );
		Channel().m_listener.OnChannelMessage( MakeCandidate( "10.0.0.9" ) );
	}
	// Runs inside Think, in the middle of the first notification, and destroys the reporting
	// socket along with the other one. The three remaining candidates must vanish with their
	// sockets. The new socket has none, so the hook runs once.
	m_fnOnCandidate = [&] {
		while ( !m_vecSockets.empty() )
			Destroy( m_vecSockets[0], true );
		Create( P2PSOCKET_UDP );
	};
	EXPECT_THAT( ThinkAndTakeEvents(), ElementsAre( "10.0.0.1" ) );
	EXPECT_EQ( CMemoryChannel::Count(), 1 );
}

TEST_F( P2PTransport, DiesAfterItsTimeoutWithoutAConnection )
{
	Plat_MoveClocks( 0, 0 );
	// Created first, so that Channel() below means the channel of pSocket. A timeout of 0 means
	// none: this socket goes 130 seconds unconnected and lives.
	IP2PSocket *pPatient = Create( P2PSOCKET_UDP );
	pPatient->SetTimeout( 0 );
	IP2PSocket *pSocket = Create( P2PSOCKET_UDP );
	// Think has to run between moving the clock and asking, so that the socket gets to notice the
	// time.
	auto BDeadAfter = [&]( double flSeconds ) {
		Plat_MoveClocks( 0, flSeconds );
		m_wrapper.Think();
		return pSocket->IsDead();
	};

	EXPECT_FALSE( BDeadAfter( 14.9 ) );
	Channel().SetState( k_EP2PConnectionStateDirect );
	EXPECT_FALSE( BDeadAfter( 100 ) );
	// Losing the connection starts the wait afresh. The socket survives another 14.9 seconds and
	// dies at 15.1, although it is already far older than that.
	Channel().SetState( k_EP2PConnectionStateNone );
	EXPECT_FALSE( BDeadAfter( 14.9 ) );
	EXPECT_TRUE( BDeadAfter( 0.2 ) );
	EXPECT_STREQ( pSocket->GetDisconnectReasonString(), "k_eP2PDisconnectReasonTimeout" );
	EXPECT_FALSE( pPatient->IsDead() );
}

TEST_F( P2PTransport, AMixedSocketCarriesBothKindsWhicheverEndConnectsFirst )
{
	IP2PSocket *pFirst = Create( P2PSOCKET_MIXED ), *pSecond = Create( P2PSOCKET_MIXED );
	const std::string strLarge = RandomBytes( CLengthPrefixedMessageBuffer::k_cubMaxMessage );
	// Before there is a connection the stream queues its data and reports all of it as taken,
	// while a datagram is lost and returns 0. The 5 bytes counted as sent are the datagram's type
	// byte and its four letters.
	EXPECT_EQ( Send( pFirst, strLarge, P2PSOCKET_TCP ), int( strLarge.size() ) );
	EXPECT_EQ( Send( pFirst, "lost", P2PSOCKET_UDP ), 0 );
	EXPECT_EQ( pFirst->GetBytesTransferred( k_EP2PDirectionSent ), 5u );

	// The second end answers the handshake before its own channel is connected. No clock has to run for that.
	Channel( 1 ).SetState( k_EP2PConnectionStateDirect );
	Exchange();
	EXPECT_FALSE( pFirst->BIsWritable() || pFirst->CanSend() );
	Channel( 0 ).SetState( k_EP2PConnectionStateDirect );
	Exchange();
	EXPECT_TRUE( pFirst->BIsWritable() );

	WaitUntil( [&] { return m_wrapper.Think(), Exchange(), pSecond->BIsDataAvailable(); } );
	// Compared inside EXPECT_TRUE, so a failure does not print the whole large message.
	EXPECT_TRUE( ReadAll( pSecond ) == std::vector( { strLarge } ) );
	EXPECT_TRUE( pFirst->CanSend() );

	// The type byte keeps a datagram from being taken for a goodbye.
	EXPECT_EQ( Send( pSecond, HexBytes( "beefface" ), P2PSOCKET_UDP ), 5 );
	Exchange();
	// The message is 4 bytes long, so ReadMessage overwrites "1234" and leaves "567" alone. The
	// limit of 7 spares the terminator, which the comparison as a string needs.
	char rgchLarger[8] = "1234567";
	EXPECT_TRUE( pFirst->ReadMessage( rgchLarger, 7 ) );
	EXPECT_EQ( rgchLarger, HexBytes( "beefface" ) + "567" );
}

TEST_F( P2PTransport, WhatNobodyReadsMakesTheStreamWaitAndDropsDatagrams )
{
	IP2PSocket *pSender = Create( P2PSOCKET_MIXED ), *pReceiver = Create( P2PSOCKET_MIXED );
	CMemoryChannel::Join( Channel( 1 ), Channel( 0 ) );
	const std::string strMiB( 1024 * 1024, 'x' );
	// Twice what the receiver will hold unread, so about half has to wait at the sender.
	for ( int i = 0; i < 20; i++ )
		Send( pSender, strMiB, P2PSOCKET_TCP );

	auto Pump = [&] {
		m_wrapper.Think();
		Exchange();
		return pReceiver->GetBytesTransferred( k_EP2PDirectionReceived );
	};
	WaitUntil( [&] { return Pump() > 10 * strMiB.size(); } );
	// Gives the stream time to fill up and come to a standstill, so that cubBefore is taken at
	// rest.
	for ( int iFrame = 0; iFrame < 500; iFrame++, ThreadSleep( 1 ) )
		Pump();

	// libnice would end a stream that stands still for half a minute.
	const uint64 cubBefore = Pump();
	Plat_MoveClocks( 1, 6 );
	WaitUntil( [&] { return Pump() > cubBefore + 1000; } );

	Send( pSender, "dropped", P2PSOCKET_UDP );
	Exchange();
	// Ten messages now and ten after the room is freed make up the twenty of the stream, which
	// shows that the datagram was not kept.
	EXPECT_EQ( ReadAll( pReceiver ).size(), 10u );
	size_t cMoreRead = 0;
	// Reading belongs to the loop: each message taken makes room for more of the stream to arrive.
	WaitUntil( [&] { return Pump(), ( cMoreRead += ReadAll( pReceiver ).size() ) >= 10; } );
	EXPECT_EQ( cMoreRead, 10u );
}

TEST_F( P2PTransport, TheStreamTakesNothingMoreWhileTwiceTheLimitIsUnread )
{
	IP2PSocket *pSender = Create( P2PSOCKET_MIXED ), *pReceiver = Create( P2PSOCKET_MIXED );
	CMemoryChannel::Join( Channel( 1 ), Channel( 0 ) );
	// Given straight to the receiver's channel as one datagram, type byte first. It is taken whole
	// despite its size, and from then on the stream has no room.
	Channel().Receive( char( P2PSOCKET_UDP ) + std::string( 2 * CLengthPrefixedMessageBuffer::k_cubMaxUnread, 'x' ) );
	Send( pSender, "waits", P2PSOCKET_TCP );
	auto Pump = [&] {
		m_wrapper.Think();
		Exchange();
	};
	// Five steps of 6 seconds make 30 seconds in which "waits" must neither arrive nor be lost.
	for ( int i = 0; i < 5; i++ )
	{
		Plat_MoveClocks( 1, 6 );
		Pump();
	}
	EXPECT_EQ( ReadAll( pReceiver ).size(), 1u );
	WaitUntil( [&] { return Pump(), pReceiver->BIsDataAvailable(); } );
	EXPECT_THAT( ReadAll( pReceiver ), ElementsAre( "waits" ) );
}

TEST_F( P2PTransport, HoldsSmallMessagesBackOnlyWhenMoreIsToCome )
{
	for ( bool bMoreToCome : { false, true } )
	{
		IP2PSocket *pSocket = Create( P2PSOCKET_TCP );
		Create( P2PSOCKET_TCP );
		CMemoryChannel::Join( Channel( 1 ), Channel( 0 ) );
		for ( int i = 0; i < 10; i++ )
			Send( pSocket, "small", P2PSOCKET_TCP, bMoreToCome );
		// Taken from the sender's channel before any Exchange, so the count shows what the calls
		// to Send put out by themselves.
		const size_t cPackets = Channel( 1 ).TakeSent().size();
		EXPECT_TRUE( bMoreToCome ? cPackets <= 1 : cPackets == 10 ) << cPackets;
	}
}

TEST_F( P2PTransport, BadInputCostsThatSocketAndNoOther )
{
	const struct
	{
		const char *m_pchPacket;
		EP2PDisconnectReason m_eReason;
		const char *m_pchSpew = "";
	} k_rgCases[] = {
		{ "", k_eP2PDisconnectReasonNone },
		{ "02 00", k_eP2PDisconnectReasonNone, "packetType == P2PSOCKET_UDP || packetType == P2PSOCKET_TCP" },
		{ "beefface", k_eP2PDisconnectReasonClosedByRemoteEnd }, { "01", k_eP2PDisconnectReasonBadTCPPacket },
		{ "01 00000009 00000000 00000000 0000 0000 00000000 00000000",
			k_eP2PDisconnectReasonBadTCPPacket },  // another conversation
		{ "01 00000000 00000000 00000000 0004 0000 00000000 00000000", k_eP2PDisconnectReasonTCPConnectionAborted },  // a reset
	};
	// Lives through every case and is checked at the end. Being the oldest, it does not disturb
	// the channel numbers of the pairs.
	IP2PSocket *pBystander = Create( P2PSOCKET_MIXED );
	for ( const auto &testCase : k_rgCases )
	{
		SCOPED_TRACE( testCase.m_pchPacket );
		IP2PSocket *pPeer = Create( P2PSOCKET_MIXED ), *pSocket = Create( P2PSOCKET_MIXED );
		CMemoryChannel::Join( Channel( 1 ), Channel( 0 ) );

		CSpewCapture spew;
		Channel().Receive( HexBytes( testCase.m_pchPacket ) );
		EXPECT_THAT( spew.Take(), HasSubstr( testCase.m_pchSpew ) );
		EXPECT_EQ( pSocket->GetDisconnectReason(), testCase.m_eReason );
		EXPECT_FALSE( pSocket->BIsDataAvailable() );

		// A socket that ends by its own choice says goodbye.
		Exchange();
		// Relies on the order of the enum: the reasons above ClosedByRemoteEnd are those the
		// socket found itself. One closed by a goodbye does not answer with another.
		EXPECT_EQ( pPeer->IsDead(), testCase.m_eReason > k_eP2PDisconnectReasonClosedByRemoteEnd );
	}

	IP2PSocket *pPeer = Create( P2PSOCKET_TCP ), *pSocket = Create( P2PSOCKET_TCP );
	CMemoryChannel::Join( Channel( 1 ), Channel( 0 ) );
	// The sender does not check the limit, the receiver does. It ends with a bad packet, and its
	// goodbye reaches the sender within the same Exchange.
	Send( pPeer, std::string( CLengthPrefixedMessageBuffer::k_cubMaxMessage + 1, 'x' ), P2PSOCKET_TCP );
	Exchange();
	EXPECT_EQ( pSocket->GetDisconnectReason(), k_eP2PDisconnectReasonBadTCPPacket );
	EXPECT_EQ( pPeer->GetDisconnectReason(), k_eP2PDisconnectReasonClosedByRemoteEnd );
	EXPECT_FALSE( pBystander->IsDead() );
}

TEST_F( P2PTransport, OnlyALastingSendErrorEndsTheStream )
{
	for ( auto [nError, bDies] : { std::pair( EWOULDBLOCK, false ), { ENETUNREACH, true } } )
	{
		IP2PSocket *pSocket = Create( P2PSOCKET_TCP );
		Create( P2PSOCKET_TCP );
		CMemoryChannel::Join( Channel( 1 ), Channel( 0 ) );
		// Set after Join, so the connection already stands and the error meets the data.
		// EWOULDBLOCK is a passing condition, ENETUNREACH is not, and the socket is dead as soon
		// as Send returns.
		Channel( 1 ).m_nSendError = nError;
		Send( pSocket, "hello", P2PSOCKET_TCP );
		EXPECT_EQ( pSocket->IsDead(), bDies ) << nError;
	}
}

TEST( P2PWrapper, WithoutATransportSocketsTimeOutAndInitIsCounted )
{
	static int s_cAsked;
	// The counter is static so that the lambda needs no capture. Init succeeds even though the
	// factory returns null.
	CP2PJingleWrapper wrapper( []() -> std::unique_ptr< IP2PTransport > { return s_cAsked++, nullptr; } );
	EXPECT_TRUE( wrapper.Init( NULL ) && wrapper.Init( NULL ) );
	// One Shutdown against two Inits leaves the wrapper running, so the next Init does not ask the
	// factory again. The three Inits are matched by three Shutdowns in all.
	wrapper.Shutdown();
	wrapper.Init( NULL );
	EXPECT_EQ( s_cAsked, 1 );

	IP2PSocket *pSocket = wrapper.CreateSocket( P2PSOCKET_MIXED, "here", "there", NULL, NULL, 0 );
	// With no transport beneath it the socket still takes every call: the datagram is dropped, the
	// stream byte is queued, and the usual 15 seconds end it.
	pSocket->AddRemoteCandidate( MakeCandidate( "10.0.0.1" ) );
	pSocket->ConnectToRemoteCandidates();
	EXPECT_EQ( Send( pSocket, "a", P2PSOCKET_UDP ), 0 );
	EXPECT_EQ( Send( pSocket, "a", P2PSOCKET_TCP ), 1 );
	Plat_MoveClocks( 1, 15 );
	wrapper.Think();
	EXPECT_EQ( pSocket->GetDisconnectReason(), k_eP2PDisconnectReasonTimeout );

	wrapper.DestroySocket( pSocket, true );
	wrapper.Shutdown();
	wrapper.Shutdown();
}
