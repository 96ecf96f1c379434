// The protocol's rules, one packet at a time. The clocks stand still and the test plays the server, so every
// packet that the client sends, and every one that it does not, is known.

#include "common/log/logger.h"
#include "common/net/udpconnection.h"
#include "common/net/udpstats.h"
#include "core0/validator.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"
#include "tests/support/udppeer.h"

#include <gtest/gtest.h>
#include <map>
#include <poll.h>
#include <span>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;

namespace
{

// Drives a real client connection from a scripted server. Time moves through Pass alone, and a
// packet from m_server has been handled when the call that sends it returns, so a test can check
// messages, counters and replies on the next line. Many tests begin with Establish, after which
// both sides count on from number 3. Summaries give a packet's type, its own number and, after the
// slash, the number it acknowledges.
class UDPRules : public testing::Test
{
protected:
	UDPRules()
	{
		Plat_MoveClocks( 0, 0 );
		m_net.RunFrame();
	}
	~UDPRules() override { Plat_MoveClocks( 1, 0 ); }

	// A frame after each step, as the main loop would run.
	void Pass( int cMilliSec, int cMilliSecStep = 50 )
	{
		for ( ; cMilliSec > 0; cMilliSec -= cMilliSecStep )
		{
			// Goes a thousandth too far, 50.05 ms for 50, so that rounding cannot leave the sum
			// short of a limit. The excess stays below the margins used: Pass( 199 ) makes 199.2
			// ms, still under 200. The last step is shortened to what is left.
			Plat_MoveClocks( 0, std::min( cMilliSec, cMilliSecStep ) * 0.001001 );
			m_net.RunFrame();
		}
	}

	// Afterwards both sides go on with number 3, and nothing waits for an acknowledgement.
	void Establish()
	{
		m_server.Establish( m_owner );
		ASSERT_EQ( m_owner.TakeEvents(), "connected" );
		// The acknowledgement of the server's packet 2 is held back for 200 ms; letting that time
		// pass keeps it out of the test's own summaries.
		Pass( 250 );
		ASSERT_EQ( m_server.TakeSummary(), "ChallengeReq 1/0, Connect 2/1, ack 2" );
		m_stats.Mark();
	}

	void Search( std::span< CScriptedUDPServer > servers )
	{
		std::vector< netadr_t > vecAdrs;
		for ( CScriptedUDPServer &server : servers )
			vecAdrs.push_back( server.GetAddress() );
		m_owner.m_hConnection = CNet::AsyncConnect( k_EConnectionTypeUDP, &m_owner, vecAdrs.data(), vecAdrs.size(),
			k_uNetFlagNoIOCP, NULL, NULL, NULL, eNetQOSLevelMedium );
		for ( CScriptedUDPServer &server : servers )
			server.Serve( m_owner.m_hConnection );
	}

	void Ack( uint32 nSeq, uint8 nFlags = 0 )
	{
		// A datagram has no number of its own and this one has no content, so it changes nothing
		// but the acknowledged number. With k_nUDPPktFlagNack it asks for a resend as well.
		m_server.Send( { .m_nPktType = k_EUDPPktTypeDatagram, .m_nFlags = nFlags, .m_nSeqAcked = nSeq } );
	}

	// Three packets from number 3 on.
	void Fragment( uint32 nSeq, std::string_view payload, uint32 cubTotal )
	{
		m_server.Send( { .m_nPktType = k_EUDPPktTypeData,
						   .m_nSeqThis = nSeq,
						   .m_nPktsInMsg = 3,
						   .m_nMsgStartSeq = 3,
						   .m_cbMsgData = cubTotal },
			payload );
	}

	// The content is the number as text, so the recorded messages show the order of delivery. The
	// acknowledged number stays at 2, which leaves the client's own packets from 3 on
	// unacknowledged.
	void Data( uint32 nSeq ) { m_server.SendWhole( k_EUDPPktTypeData, nSeq, 2, std::to_string( nSeq ) ); }

	// The counters of mishaps that have grown since they were last taken, as in "bad 2, dup 1".
	struct Mishaps_t
	{
		void Mark() { Take(); }
		std::string Take()
		{
			const UDPConnectionStats_t &stats = g_UDPConnectionStats;
			const std::pair< const char *, uint64 > rgNow[] = { { "bad", stats.bad_pkts_recv },
				{ "unknown", stats.unknown_conn_pkts_recv }, { "dup", stats.dup_pkts_recv }, { "missed", stats.missed_pkts_recv },
				{ "resent", stats.pkts_resent }, { "failed", stats.msgs_sent_failed },
				{ "connectionless", stats.m_cConnectionlessPkts }, { "foreign", stats.m_cForeignPkts } };

			std::string strGrown;
			for ( auto [pchName, cNow] : rgNow )
			{
				// Stores the new value while comparing. The counters belong to the process, so the
				// first call yields whatever earlier tests left, and Mark throws that away.
				if ( uint64 cGrowth = cNow - std::exchange( m_mapLast[pchName], cNow ) )
					strGrown += ( strGrown.empty() ? "" : ", " ) + std::string( pchName ) + " " + std::to_string( cGrowth );
			}
			return strGrown;
		}

		std::map< std::string, uint64 > m_mapLast;
	};

	CNetFixture m_net;
	CScriptedUDPServer m_server;
	CRecordingOwner m_owner;
	Mishaps_t m_stats;
};

std::string Challenge( uint32 nValue, uint32 cMilliSecPenalty = 0 )
{
	ConnectChallenge challenge = { nValue, cMilliSecPenalty };
	return std::string( reinterpret_cast< const char * >( &challenge ), sizeof( challenge ) );
}

}  // namespace

TEST_F( UDPRules, RouterSortsOutWhatIsNoPacketOfAConnection )
{
	Establish();
	auto Stray = []( UDPPktHdr_t hdr ) { return PacketBytes( hdr ); };
	const std::string strData = Stray( { .m_nPktType = k_EUDPPktTypeData } );
	// Several rows stand on both sides of a limit: flags 7 and 8, sizes 12583008 and 12583009,
	// packet counts 10811 and 10812. The count follows from the size: 12583008 / 1164 rounded up
	// is 10811. A Disconnect or an empty datagram for an unknown connection adds to none of these
	// counters.
	const std::pair< std::string, const char * > rgCases[] = {
		{ "", "bad 1" },
		{ "\xFF\xFF\xFF", "bad 1" },
		{ "\xFF\xFF\xFF\xFF", "connectionless 1" },
		{ "ZQKW", "bad 1" },
		{ "ZQKW" + strData.substr( 4 ), "foreign 1" },
		{ "ZU02" + strData.substr( 4 ), "bad 1" },
		{ "ZU01" + strData.substr( 4 ), "unknown 1" },
		{ strData.substr( 0, 35 ), "bad 1" },
		{ Stray( { .m_nPktType = EUDPPktType( 8 ) } ), "bad 1" },
		{ Stray( { .m_nFlags = 7 } ), "unknown 1" },
		{ Stray( { .m_nFlags = 8 } ), "bad 1" },
		{ Stray( { .m_nPktsInMsg = 10811, .m_cbMsgData = 12583008 } ), "unknown 1" },
		{ Stray( { .m_nPktsInMsg = 10812 } ), "bad 1" },
		{ Stray( { .m_cbMsgData = 12583009 } ), "bad 1" },
		{ Stray( { .m_nPktType = k_EUDPPktTypeDisconnect } ), "" },
		{ Stray( { .m_nPktType = k_EUDPPktTypeDatagram } ), "" },
		{ Stray( { .m_nPktType = k_EUDPPktTypeDatagram, .m_cbMsgData = 1 } ), "unknown 1" },
	};
	for ( const auto &[strDatagram, pchCounted] : rgCases )
	{
		m_server.SendBytes( strDatagram );
		EXPECT_EQ( m_stats.Take(), pchCounted ) << testing::PrintToString( strDatagram );
	}
}

TEST_F( UDPRules, OnlyThePeerIsHeardButItMayChangeItsPort )
{
	Establish();
	CScriptedUDPServer stranger( 0x7F000002 ), otherPort;
	stranger.Serve( m_owner.m_hConnection );
	otherPort.Serve( m_owner.m_hConnection );

	stranger.SendWhole( k_EUDPPktTypeData, 3, 2, "another address" );
	m_server.Send( { .m_nPktType = k_EUDPPktTypeDisconnect, .m_nSrcConnectionID = 77, .m_nSeqThis = 3 } );
	EXPECT_EQ( m_stats.Take(), "bad 2" );

	// Number 3 is still free, because the two refused packets did not use it up. From here on the
	// client sends to the new port.
	otherPort.SendWhole( k_EUDPPktTypeData, 3, 2, "moved" );
	EXPECT_THAT( m_owner.m_vecMessages, ElementsAre( "moved" ) );
	m_owner.BSend( "x" );
	EXPECT_EQ( otherPort.TakeSummary(), "Data 3/3" );
	EXPECT_EQ( m_owner.TakeEvents(), "" );
}

TEST_F( UDPRules, PacketsOutOfPlaceUseUpTheirNumberAndNothingElse )
{
	Establish();
	// Has to wait for 3, 4 and 5. Each of these is refused, yet must count as received, or 6 would
	// stay held back.
	Data( 6 );
	m_server.SendWhole( k_EUDPPktTypeInvalid, 3, 2 );
	m_server.SendWhole( k_EUDPPktTypeData, 4, 2, "" );
	m_server.SendWhole( k_EUDPPktTypeAccept, 5, 2 );
	EXPECT_EQ( m_stats.Take(), "bad 3" );
	EXPECT_THAT( m_owner.m_vecMessages, ElementsAre( "6" ) );
	EXPECT_EQ( m_owner.TakeEvents(), "" );
}

TEST_F( UDPRules, TornPacketsAreMendedByTheirResend )
{
	m_server.Serve( m_owner.Connect( k_EConnectionTypeUDP, m_server.GetAddress() ) );
	m_stats.Mark();
	// Three bytes are too few for a challenge. The packet is refused without using up number 1, so
	// the whole one can come later under the same number.
	m_server.SendWhole( k_EUDPPktTypeChallenge, 1, 1, "abc" );
	Pass( 3000 );
	EXPECT_EQ( m_server.TakeSummary(), "ChallengeReq 1/0, ChallengeReq 1/0" );
	m_server.SendWhole( k_EUDPPktTypeChallenge, 1, 1, Challenge( 1 ) );
	m_server.SendWhole( k_EUDPPktTypeAccept, 2, 2 );

	m_server.Send( { .m_cbPkt = 2000,
					   .m_nPktType = k_EUDPPktTypeData,
					   .m_nSeqThis = 3,
					   .m_nPktsInMsg = 1,
					   .m_nMsgStartSeq = 3,
					   .m_cbMsgData = 2000 },
		"short" );
	Data( 3 );
	EXPECT_EQ( m_stats.Take(), "bad 2, resent 1" );
	EXPECT_THAT( m_owner.m_vecMessages, ElementsAre( "3" ) );
}

TEST_F( UDPRules, MessagesAreCutAtThePacketSize )
{
	Establish();
	for ( size_t cub : { 0, 1, 1164, 1165 } )
		ASSERT_TRUE( m_owner.BSend( std::string( cub, 'x' ) ) );

	std::vector< std::array< uint32, 4 > > vecShapes;
	for ( const UDPPktHdr_t &hdr : m_server.TakeHeaders() )
		vecShapes.push_back( { hdr.m_cbPkt, hdr.m_nMsgStartSeq, hdr.m_nPktsInMsg, hdr.m_cbMsgData } );
	EXPECT_THAT( vecShapes,
		ElementsAre( ElementsAre( 0, 3, 1, 0 ), ElementsAre( 1, 4, 1, 1 ), ElementsAre( 1164, 5, 1, 1164 ),
			ElementsAre( 1164, 6, 2, 1165 ), ElementsAre( 1, 6, 2, 1165 ) ) );
}

TEST_F( UDPRules, EightPacketsTravelAtATime )
{
	Establish();
	// Numbers 3 to 12, of which the window lets 3 to 10 out.
	for ( int i = 0; i < 10; i++ )
		m_owner.BSend( "x" );
	EXPECT_EQ( m_server.TakeHeaders().size(), 8u );

	Ack( 11 );  // never sent
	EXPECT_EQ( m_server.TakeSummary(), "" );
	Pass( 40 );
	Ack( 3 );
	EXPECT_EQ( m_server.TakeSummary(), "Data 11/2" );
	m_net.RunFrame();
	EXPECT_NEAR( g_UDPConnectionStats.micro_sec_max_latency, 40000, 100 );

	m_server.SendWhole( k_EUDPPktTypeData, 3, 4, "carries an acknowledgement" );
	EXPECT_EQ( m_server.TakeSummary(), "Data 12/3" );

	// When the owner gives the connection up, nothing waits any longer.
	m_owner.BSend( std::string( 10 * 1164, 'x' ) );
	m_owner.BSend( "logoff" );
	// Packets 5 to 12 still fill the window, so the Disconnect queues behind the data: 13 to 22
	// for the large message, 23 for the small one and 24 for itself. Destroying the connection
	// sends all of them at once, window or not.
	CNet::BStartDisconnect( m_owner.m_hConnection );
	EXPECT_EQ( m_server.TakeSummary(), "" );
	CNet::DestroyConnectionNow( m_owner.m_hConnection );
	EXPECT_EQ( m_server.TakeSummary(),
		"Data 13/3, Data 14/3, Data 15/3, Data 16/3, Data 17/3, Data 18/3, Data 19/3, Data 20/3, Data 21/3, Data 22/3, "
		"Data 23/3, Disconnect 24/3" );
}

TEST_F( UDPRules, AcknowledgesTheFourthAtOnceAndFewerAfterADelay )
{
	Establish();
	for ( uint32 nSeq : { 3, 4, 5 } )
		Data( nSeq );
	EXPECT_EQ( m_server.TakeSummary(), "" );
	Data( 6 );
	EXPECT_EQ( m_server.TakeSummary(), "ack 6" );

	Data( 7 );
	Pass( 199 );
	EXPECT_EQ( m_server.TakeSummary(), "" );
	Pass( 1 );
	EXPECT_EQ( m_server.TakeSummary(), "ack 7" );

	// A repeat suggests that the acknowledgement was lost, so it is sent again without delay.
	Data( 7 );
	EXPECT_EQ( m_server.TakeSummary(), "ack 7" );
	EXPECT_EQ( m_stats.Take(), "dup 1" );

	Data( 8 );
	m_owner.BSend( "answer" );
	Pass( 1000 );
	EXPECT_EQ( m_server.TakeSummary(), "Data 3/8" );
}

TEST_F( UDPRules, HoldsEarlyPacketsAndAsksOnceForWhatIsMissing )
{
	Establish();
	// 3 is missing, so the others are held. 2 is the last number received in order, which is what
	// the request names.
	for ( uint32 nSeq : { 11, 5, 4, 5 } )
		Data( nSeq );
	Pass( 249 );
	EXPECT_EQ( m_server.TakeSummary(), "" );
	Pass( 251 );
	EXPECT_EQ( m_server.TakeSummary(), "nack 2" );
	EXPECT_THAT( m_owner.m_vecMessages, IsEmpty() );

	Data( 3 );
	EXPECT_THAT( m_owner.m_vecMessages, ElementsAre( "3", "4", "5" ) );
	m_stats.Mark();
	// Counted from the last number in order, 11 was nine ahead of 2 and kept, while 15 is ten
	// ahead of 5. It is dropped, and the request goes out at once.
	Data( 15 );  // too far ahead to be kept
	EXPECT_EQ( m_server.TakeSummary(), "nack 5" );
	EXPECT_EQ( m_stats.Take(), "missed 1" );

	for ( uint32 nSeq : { 6, 7, 8, 9, 10, 12, 13, 14 } )
		Data( nSeq );
	EXPECT_EQ( m_owner.m_vecMessages.size(), 12u );
	EXPECT_EQ( m_owner.m_vecMessages.back(), "14" );
}

TEST_F( UDPRules, NegativeAcknowledgementRepeatsTheFirstMessageOnly )
{
	Establish();
	m_owner.BSend( std::string( 3000, 'x' ) );
	m_owner.BSend( "second" );
	m_server.TakeHeaders();

	Pass( 1000 );
	// Acknowledges 3 and asks for what follows it. The repeat covers 4 and 5 and restarts their
	// three seconds; 6 keeps its own time and is resent 3000 ms after its first send, 4 and 5 a
	// second later.
	Ack( 3, k_nUDPPktFlagNack );
	EXPECT_EQ( m_server.TakeSummary(), "Data 4/2, Data 5/2" );
	Pass( 2000 );
	EXPECT_EQ( m_server.TakeSummary(), "Data 6/2" );
	Pass( 1000 );
	EXPECT_EQ( m_server.TakeSummary(), "Data 4/2, Data 5/2" );
}

TEST_F( UDPRules, EachPacketHasEightSendsAndThenTheReportIsWritten )
{
	Establish();
	m_owner.BSend( std::string( 10 * 1164, 'x' ) );
	m_owner.BSend( "second" );
	Pass( 21000 );
	Ack( 10 );  // the whole window, which had no send left
	Data( 5 );
	m_server.TakeHeaders();
	m_stats.Mark();

	Pass( 23950 );
	EXPECT_EQ( m_owner.TakeEvents(), "" );
	Pass( 50 );
	EXPECT_EQ( m_owner.TakeEvents(), "disconnected 37" );
	// Numbers 11 to 13 went out when the window opened, with eight sends of their own. Three
	// packets with seven repeats each make 21.
	EXPECT_THAT( m_stats.Take(), HasSubstr( "resent 21, failed 1" ) );
	EXPECT_STREQ( CNet::GetDisconnectText( m_owner.m_hConnection ),
		"CUDPConnection::OnFailedSend() failure info\n"
		"  pending unsent: 0, unacked sent: 3, our seq sent: 13\n"
		"  message pending type 6, packets 10, seq [3, 12], first unacked: 11, size 11640\n"
		"  message pending type 6, packets 1, seq [13, 13], first unacked: 13, size 6\n"
		"  message received seq: 5, size 37\n" );
}

TEST_F( UDPRules, UnansweredConnectFails )
{
	m_owner.Connect( k_EConnectionTypeUDP, m_server.GetAddress() );
	EXPECT_FALSE( m_owner.BSend( "too early" ) );
	Pass( 60000 );
	EXPECT_EQ( m_server.TakeHeaders().size(), 8u );
	EXPECT_EQ( m_owner.TakeEvents(), "failed 35" );
}

TEST_F( UDPRules, BacklogEndsTheConnectionEvenFromInsideADelivery )
{
	struct CAnsweringOwner : CRecordingOwner
	{
		void RecvPkt( CNetPacket * ) override { m_vecSent.push_back( BSend( std::string( 100 * 1164, 'x' ) ) ); }
		std::vector< bool > m_vecSent;
	} owner;
	m_server.Establish( owner );
	ASSERT_TRUE( owner.BSend( std::string( ( 1801 + 8 ) * 1164, 'x' ) ) );

	CSpewCapture spew;
	CLogger::ActivateLogGroup( k_ELogGroupNetwork, 2, 2 );
	// The large message left 1801 packets waiting behind the eight under way. 5 and 4 are held
	// until 3 comes, and then delivery starts for all. The first answer raises the backlog to
	// 1901, the second is refused and ends the connection, and the third message is not handed
	// over: m_vecSent has two entries.
	for ( uint32 nSeq : { 5, 4, 3 } )
		Data( nSeq );
	EXPECT_THAT( owner.m_vecSent, ElementsAre( true, false ) );
	EXPECT_EQ( owner.TakeEvents(), "connected, disconnected 37" );
	EXPECT_THAT( CNet::GetDisconnectText( owner.m_hConnection ), HasSubstr( "  too far behind sending packets\n" ) );

	Pass( 30000 );
	EXPECT_EQ( owner.TakeEvents(), "" );
	EXPECT_EQ( spew.Take(), "Connection is behind sending UDP packets (1901 pending), closing\n" );
}

TEST_F( UDPRules, BlackHoleNeitherSendsNorHears )
{
	Establish();
	ASSERT_TRUE( CNet::Test_FakeConnectionTimeout( m_owner.m_hConnection ) );
	m_owner.BSend( "x" );
	Data( 3 );
	Data( 1 );
	Pass( 24000 );
	EXPECT_EQ( m_server.TakeSummary(), "" );
	EXPECT_EQ( m_owner.m_cMessages, 0u );
	EXPECT_EQ( m_stats.Take(), "resent 7, failed 1" );
	EXPECT_THAT(
		CNet::GetDisconnectText( m_owner.m_hConnection ), HasSubstr( "  forced to disconnect via black hole command\n" ) );
}

TEST_F( UDPRules, FragmentsStayWithinTheirMessage )
{
	CSpewCapture spew;
	Establish();
	// 15 bytes against a claimed total of 4. With the first part refused, the two after it count
	// as bad as well.
	Fragment( 3, "longer than all", 4 );
	Fragment( 4, "a", 4 );
	Fragment( 5, "b", 4 );
	EXPECT_EQ( m_stats.Take(), "bad 3" );
	EXPECT_THAT( m_owner.m_vecMessages, IsEmpty() );

	Establish();
	Fragment( 3, "abc", 4 );
	// 3 + 2 bytes exceed the total of 4 by one. The client breaks off the connection and does not
	// cut the message.
	Fragment( 4, "de", 4 );
	EXPECT_THAT( spew.Take(), HasSubstr( "would exceed initially allocated buffer" ) );
	EXPECT_EQ( m_server.TakeSummary(), "Disconnect 3/4" );

	Establish();
	Fragment( 3, "abc", 4 );
	Data( 4 );
	EXPECT_EQ( m_server.TakeSummary(), "Disconnect 3/4" );
	EXPECT_THAT( m_owner.m_vecMessages, IsEmpty() );
}

TEST_F( UDPRules, DatagramsTravelOutsideTheSequence )
{
	Establish();
	// A datagram is accepted with both sizes equal and at most 1164, one packet and number 0. The
	// five calls before the last each break one of these rules.
	auto Datagram = [&]( size_t cub, uint32 cubClaimed, uint32 cPkts = 1, uint32 nSeq = 0 ) {
		m_server.Send(
			{ .m_nPktType = k_EUDPPktTypeDatagram, .m_nSeqThis = nSeq, .m_nPktsInMsg = cPkts, .m_cbMsgData = cubClaimed },
			std::string( cub, 'd' ) );
	};
	Datagram( 1165, 1165 );
	Datagram( 5, 6 );
	Datagram( 5, 4 );
	Datagram( 5, 5, 2 );
	Datagram( 5, 5, 1, 3 );
	Datagram( 1164, 1164 );
	EXPECT_EQ( m_stats.Take(), "bad 5" );
	EXPECT_THAT( m_owner.m_vecMessages, ElementsAre( std::string( 1164, 'd' ) ) );

	CNet::SetConnectionPriority( m_owner.m_hConnection, eNetQOSLevelHigh );
	ASSERT_TRUE( CNet::BAsyncSendDatagram( m_owner.m_hConnection, "x", 1 ) );
	CNet::SetConnectionPriority( m_owner.m_hConnection, eNetQOSLevelLow );
	ASSERT_TRUE( CNet::BAsyncSendDatagram( m_owner.m_hConnection, "y", 1 ) );
	// Ten seconds without an acknowledgement: a datagram is not resent, so two headers are all
	// there is.
	Pass( 10000 );
	std::vector< UDPPktHdr_t > vecSent = m_server.TakeHeaders();
	ASSERT_EQ( vecSent.size(), 2u );
	EXPECT_EQ( vecSent[0].m_nFlags, 2 );
	EXPECT_EQ( vecSent[1].m_nFlags, 4 );
}

TEST_F( UDPRules, OnlyAServerAdoptsThePriorityOfItsPeer )
{
	struct CPriorityOwner : CRecordingOwner
	{
		void OnConnectionNotify( HConnection, int nNew, int nOld ) override { m_vecChanges.emplace_back( nOld, nNew ); }
		std::vector< std::pair< int, int > > m_vecChanges;
	} owner;
	auto Signal = [&]( uint8 nFlags ) { m_server.Send( { .m_nPktType = k_EUDPPktTypeData, .m_nFlags = nFlags } ); };

	m_server.Establish( owner );
	Signal( k_nUDPPktFlagQOSHigh );
	EXPECT_EQ( CNet::GetConnectionPriority( owner.m_hConnection ), eNetQOSLevelMedium );

	// Nothing listens, so a connect has to give the server's end its socket and its peer.
	const HConnection hAccepted = CNet::AllocateConnectionHandle( k_EConnectionTypeUDP );
	const netadr_t adrAny;
	CUDPConnection::Create( { hAccepted, k_EConnectionModeServer, &owner, k_uNetFlagNoIOCP } )
		->BAsyncConnect( &m_server.GetAddress(), 1, &adrAny, k_uNetFlagNoIOCP );
	m_server.Serve( hAccepted );
	Signal( 0 );
	// Both flags at once count as high: the level goes from 2 to 3, and the low flag alone then
	// takes it to 1.
	Signal( k_nUDPPktFlagQOSHigh | k_nUDPPktFlagQOSLow );
	Signal( k_nUDPPktFlagQOSLow );
	EXPECT_THAT( g_UDPConnectionStats.m_rgcAcceptedByPriority, ElementsAre( 1, 0, 0 ) );

	CNet::DestroyConnectionNow( hAccepted );
	EXPECT_THAT( g_UDPConnectionStats.m_rgcAcceptedByPriority, ElementsAre( 0, 0, 0 ) );
	EXPECT_THAT( owner.m_vecChanges, ElementsAre( Pair( 0, 2 ), Pair( 2, 3 ), Pair( 3, 1 ), Pair( 1, 0 ) ) );
}

TEST_F( UDPRules, EveryEndIsToldOnceThoughPacketsWereUnacknowledged )
{
	struct Case_t
	{
		bool m_bClientLeaves;
		EUDPPktType m_eAnswer;
		uint32 m_nSeqAcked;
		const char *m_pchSent;
		const char *m_pchEvents;
	};
	// The reason depends on whether the client's own Disconnect, number 4, was acknowledged: if so
	// it is 1, even if a Disconnect brings the acknowledgement. If the peer ends the connection
	// without that, it is 38.
	const Case_t rgCases[] = {
		{ true, k_EUDPPktTypeDatagram, 4, "Data 3/2, Disconnect 4/2", "disconnected 1" },
		{ true, k_EUDPPktTypeDisconnect, 4, "Data 3/2, Disconnect 4/2", "disconnected 1" },
		{ true, k_EUDPPktTypeDisconnect, 2, "Data 3/2, Disconnect 4/2", "disconnected 38" },
		{ false, k_EUDPPktTypeDisconnect, 2, "Data 3/2, ack 3", "disconnected 38" },
	};
	for ( const Case_t &c : rgCases )
	{
		Establish();
		m_owner.BSend( "x" );
		if ( c.m_bClientLeaves )
			CNet::BStartDisconnect( m_owner.m_hConnection );
		for ( int cRepeats = 0; cRepeats < 2; cRepeats++ )
			m_server.SendWhole( c.m_eAnswer, c.m_eAnswer == k_EUDPPktTypeDatagram ? 0 : 3, c.m_nSeqAcked );

		// Longer than the 24 seconds of the resends, so a packet left in the queue would show up
		// in the summary or as a failure.
		Pass( 30000, 1000 );
		EXPECT_EQ( m_server.TakeSummary(), c.m_pchSent );
		EXPECT_EQ( m_owner.TakeEvents(), c.m_pchEvents );
	}
}

TEST_F( UDPRules, SearchTakesTheFirstOfTheFastestOnceNobodyCanBeatIt )
{
	CScriptedUDPServer rgServers[5];
	Search( rgServers );
	EXPECT_EQ( rgServers[3].TakeSummary(), "ChallengeReq 1/0" );
	EXPECT_EQ( rgServers[4].TakeSummary(), "" );

	rgServers[0].SendWhole( k_EUDPPktTypeChallenge, 1, 1, Challenge( 10, 40 ) );
	// Taken as a signed number this penalty would be negative and win.
	rgServers[3].SendWhole( k_EUDPPktTypeChallenge, 1, 1, Challenge( 13, 0x80000000 ) );
	Pass( 5 );
	EXPECT_EQ( rgServers[4].TakeSummary(), "ChallengeReq 1/0" );
	Pass( 15, 5 );
	// Both answers arrive after 20 ms without a penalty, ahead of the 40 of server 0. Server 2 is
	// heard first, but server 1 stands before it in the list and wins the tie.
	rgServers[2].SendWhole( k_EUDPPktTypeChallenge, 1, 1, Challenge( 12 ) );
	rgServers[1].SendWhole( k_EUDPPktTypeChallenge, 1, 1, Challenge( 11 ) );

	// The last was pinged 5 ms late, and has that much longer.
	Pass( 4 );
	EXPECT_EQ( rgServers[1].TakeSummary(), "ChallengeReq 1/0" );
	// The fifth server was pinged at 5 ms and could equal 20 until 25, so the choice falls now.
	Pass( 1 );
	EXPECT_EQ( rgServers[1].TakeSummary(), "Connect 1/1" );
	rgServers[1].SendWhole( k_EUDPPktTypeAccept, 2, 1 );
	EXPECT_EQ( m_owner.TakeEvents(), "connected" );
	EXPECT_EQ( CNet::GetRemoteAddress( m_owner.m_hConnection ), rgServers[1].GetAddress() );
}

TEST_F( UDPRules, SearchTakesAPenaltyThatIsCutShortForNone )
{
	CScriptedUDPServer rgServers[2];
	Search( rgServers );
	CSpewCapture spew;
	rgServers[0].SendWhole( k_EUDPPktTypeChallenge, 1, 1, Challenge( 10, 1 ) );
	// Seven bytes of eight: the penalty of 50 is cut short and counts as none, so this server has
	// 0 against 1 and wins.
	rgServers[1].SendWhole( k_EUDPPktTypeChallenge, 1, 1, Challenge( 11, 50 ).substr( 0, 7 ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "cubPkt >= ( cubHdr + cubStruct )" ) );

	Pass( 5 );
	EXPECT_EQ( rgServers[1].TakeSummary(), "ChallengeReq 1/0, Connect 1/1" );
}

TEST_F( UDPRules, SearchHearsNothingButAnswersToItsPings )
{
	CScriptedUDPServer rgServers[5];
	Search( rgServers );
	m_server.Serve( m_owner.m_hConnection );
	m_stats.Mark();

	// Six strays: two from a server that is not in the list, one from a server not yet pinged,
	// then a wrong number and two wrong types from a pinged one.
	m_server.SendWhole( k_EUDPPktTypeChallenge, 1, 1, Challenge( 1 ) );
	m_server.SendWhole( k_EUDPPktTypeAccept, 1, 1 );
	rgServers[4].SendWhole( k_EUDPPktTypeChallenge, 1, 1, Challenge( 1 ) );
	rgServers[0].SendWhole( k_EUDPPktTypeChallenge, 2, 1, Challenge( 1 ) );
	rgServers[0].SendWhole( k_EUDPPktTypeAccept, 1, 1 );
	rgServers[0].SendWhole( k_EUDPPktTypeDatagram, 0, 1 );
	EXPECT_EQ( m_stats.Take(), "bad 6" );

	// A search without an answer ends after five seconds and does not repeat its pings.
	Pass( 4950 );
	EXPECT_EQ( m_owner.TakeEvents(), "" );
	Pass( 50 );
	EXPECT_EQ( m_owner.TakeEvents(), "failed 35" );
	EXPECT_EQ( rgServers[4].TakeSummary(), "ChallengeReq 1/0" );
	EXPECT_STREQ( CNet::GetDisconnectText( m_owner.m_hConnection ),
		"CUDPConnection::OnFailedSend() failure info\n  pending unsent: 0, unacked sent: 0, our seq sent: 0\n" );
}

TEST_F( UDPRules, SearchEndsWithItsConnection )
{
	CScriptedUDPServer rgServers[2];
	Search( rgServers );
	CNet::CloseSocket( m_owner.m_hConnection );
	Pass( 6000 );
	EXPECT_EQ( m_owner.TakeEvents(), "" );
}

TEST_F( UDPRules, LatePacketDoesNotKeepTheMainLoopAwake )
{
	Establish();
	netadr_t adrClient( 0x7F000001, CNet::GetLocalAddress( m_owner.m_hConnection ).port );
	// Sent past the scripted server's helpers, so the packet stays unread in the client's socket.
	CUDPSocket::BSendTo( m_server.GetSocket(), adrClient, "late", 4 );
	pollfd wait = { CNet::GetWaitDescriptor(), POLLIN, 0 };
	EXPECT_EQ( poll( &wait, 1, 5000 ), 1 );

	CNet::DestroyConnectionNow( m_owner.m_hConnection );
	EXPECT_EQ( poll( &wait, 1, 0 ), 0 );
	EXPECT_EQ( g_UDPConnectionStats.connections_udp, 0u );
}

TEST_F( UDPRules, ValidationClaimsEachBlockOnce )
{
	Establish();
	m_owner.BSend( "pending" );
	// Together with the unacknowledged message this leaves three kinds of state: a packet sent, a
	// message begun, and number 5 held back because 4 is missing.
	Fragment( 3, "abc", 9 );
	Fragment( 5, "ghi", 9 );

	CValidator validator;
	CNet::ValidateStatics( validator );
	EXPECT_TRUE( validator.IsClaimed( CNet::GetNetConnection( m_owner.m_hConnection ) ) );
}
