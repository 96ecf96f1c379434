#include "common/jobs/workthreadpool.h"
#include "common/log/logger.h"
#include "common/messages/netpacket.h"
#include "tests/common/net/encryptedchannel.h"
#include "tests/support/bytes.h"
#include "tests/support/machine.h"
#include "tests/support/matchers.h"
#include "tests/support/packets.h"
#include "tests/support/spewcapture.h"

#include <random>

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

namespace
{
// What the server answers to "digest" when it has received just these.
std::string DigestOf( const std::vector< std::string > &vecMessages )
{
	std::string strAll;
	for ( const std::string &strMessage : vecMessages )
	{
		const uint32 cubMessage = strMessage.size();
		strAll += BytesOf( &cubMessage, sizeof( cubMessage ) ) + strMessage;
	}
	return OutputOf( "sha256sum", strAll ).substr( 0, 64 );
}

// Notes how much had arrived when the end was reported.
class CCountingOwner : public CRecordingOwner
{
public:
	void ConnectionDisconnected( HConnection hConnection, EResult eResult ) override
	{
		CRecordingOwner::ConnectionDisconnected( hConnection, eResult );
		m_cMessagesAtEnd = m_cMessages;
	}

	size_t m_cMessagesAtEnd = 0;
};

// Reads as a session does.
class CUnpackingOwner : public CRecordingOwner
{
public:
	void RecvPkt( CNetPacket *pPacket ) override
	{
		m_receiver.RecvPkt( pPacket );
		m_cMessages++;
	}

	// Has the server send the packet, and answers the messages that it held.
	std::vector< std::string > Receive( EncryptedChannel_t &channel, const std::string &strPacket )
	{
		WriteWholeFile( channel.m_server.Path( "packet" ), strPacket );
		channel.m_server.Ask( "send @" + channel.m_server.Path( "packet" ) );
		EXPECT_TRUE( BAwaitMessages( channel.m_net, m_cMessages + 1 ) );

		std::vector< std::string > vecMessages;
		for ( const MsgPacketPtr_t &pMsg : m_receiver.Take() )
			vecMessages.push_back( BytesOf( *pMsg ) );
		return vecMessages;
	}

private:
	CRecordingReceiver m_receiver;
};

// Leaves messages in every place where they can wait: both sockets, the connection's queue, the filter's, and the pool.
void FillEveryQueue( EncryptedChannel_t &channel, CRecordingOwner &owner )
{
	const std::string strMessage = RandomBytes( 16 * 1024 );
	auto SendSome = [&] {
		for ( int i = 0; i < 4; i++ )
			owner.BSend( strMessage );
	};

	ASSERT_EQ( channel.Connect( owner ), "connected" );
	channel.m_server.Set( "reading=0" );
	ASSERT_TRUE( channel.m_net.BRunUntil( [&] {
		if ( !CNet::GetWorkThreadPool()->BHasPendingWork() )
			SendSome();
		return CNet::BHasQueuedSends( owner.m_hConnection );
	} ) );
	SendSome();
	ASSERT_TRUE( channel.m_net.BRunUntil( [] { return !CNet::GetWorkThreadPool()->BHasPendingWork(); } ) );
	channel.m_net.RunFrame();
	channel.m_server.Ask( "send-many 200 5a*100" );
	ASSERT_TRUE( owner.BAwaitMessages( channel.m_net, 1 ) );
	SendSome();
}
}  // namespace

TEST( NetFilterEncryption, MessagesOfEverySizePassASlowPeerWholeAndInOrder )
{
	std::vector< size_t > vecSizes = { 0, 1, 15, 16, 17, 65536, 1024 * 1024, k_cubMaxExpectedMsgDataSize - 1,
		k_cubMaxExpectedMsgDataSize };
	std::mt19937 random( 1 );
	while ( vecSizes.size() < 2000 )
		vecSizes.push_back( random() % ( 2u << random() % 17 ) );
	std::ranges::shuffle( vecSizes, random );

	EncryptedChannel_t channel( { "window=16384", "read-size=12000", "read-pause=0.2" } );
	CRecordingOwner owner;
	ASSERT_EQ( channel.Connect( owner ), "connected" );

	CSpewCapture spew;  // the cipher remarks on an empty message
	const std::string strBytes = RandomBytes( k_cubMaxExpectedMsgDataSize + vecSizes.size() );
	std::vector< std::string > vecSent;
	for ( size_t cubMessage : vecSizes )
	{
		ASSERT_TRUE( owner.BSend( vecSent.emplace_back( strBytes, vecSent.size(), cubMessage ) ) );
		if ( vecSent.size() % 10 == 0 )
			channel.m_net.RunFrame();
	}

	ASSERT_TRUE( owner.BAwaitMessages( channel.m_net, vecSent.size() ) );
	EXPECT_TRUE( owner.m_vecMessages == vecSent );
	EXPECT_EQ( channel.m_server.Ask( "digest" ), DigestOf( vecSent ) );
	EXPECT_EQ( channel.m_server.Get( "violations" ), 0 );
	EXPECT_EQ( owner.TakeEvents(), "" );
	EXPECT_THAT( spew.Take(), testing::ContainsRegex( "^([^\n]*PlaintextData[^\n]*\n)*$" ) );
}

TEST( NetFilterEncryption, EqualMessagesTravelInDifferentEnvelopes )
{
	EncryptedChannel_t channel;
	CRecordingOwner owner;
	ASSERT_EQ( channel.Connect( owner ), "connected" );
	owner.BSend( std::string( 100, 'x' ) );
	owner.BSend( std::string( 100, 'x' ) );
	ASSERT_TRUE( owner.BAwaitMessages( channel.m_net, 2 ) );

	const std::string strFirst = channel.m_server.AskBytes( "envelope 0" );
	EXPECT_EQ( strFirst.size(), 128u );
	EXPECT_NE( strFirst.substr( 0, 16 ), channel.m_server.AskBytes( "envelope 1" ).substr( 0, 16 ) );
}

TEST( NetFilterEncryption, WhatCannotBeDecryptedIsDroppedAlone )
{
	CLogger::ActivateLogGroup( k_ELogGroupCrypto, 4, 4 );
	EncryptedChannel_t channel;
	CRecordingOwner owner;
	ASSERT_EQ( channel.Connect( owner ), "connected" );

	CSpewCapture spew;
	for ( const char *pchEnvelope : { "00*15", "00*16", "00*33" } )
	{
		channel.m_server.Ask( std::string( "send-clear " ) + pchEnvelope );
		channel.m_server.Ask( "send " + CStandIn::Data( "next" ) );
		ASSERT_TRUE( owner.BAwaitMessages( channel.m_net, owner.m_cMessages + 1 ) );
		EXPECT_THAT( spew.Take(), HasSubstr( "failed to decrypt incoming data from " + channel.m_server.GetAddress() ) );
	}
	EXPECT_THAT( owner.m_vecMessages, ElementsAre( "next", "next", "next" ) );
	EXPECT_EQ( owner.TakeEvents(), "" );
}

TEST( NetFilterEncryption, EndIsReportedBehindTheLastMessage )
{
	EncryptedChannel_t channel;
	CCountingOwner owner;
	ASSERT_EQ( channel.Connect( owner ), "connected" );
	channel.m_server.Ask( "send-many 500 5a*3000" );
	channel.m_server.Ask( "close" );

	EXPECT_EQ( owner.AwaitEvents( channel.m_net ), "disconnected 38" );
	EXPECT_EQ( owner.m_cMessagesAtEnd, 500u );
}

TEST( NetFilterEncryption, OrderlyDisconnectWaitsForWhatWasHeldBack )
{
	EncryptedChannel_t channel( { "mode=record", "window=16384" } );
	CRecordingOwner owner;
	ASSERT_EQ( channel.Connect( owner ), "connected" );
	channel.m_server.Set( "reading=0" );

	std::vector< std::string > vecSent;
	for ( char ch = 'a'; ch <= 'z'; ch++ )
		owner.BSend( vecSent.emplace_back( 200000, ch ) );
	CNet::AsyncDisconnect( owner.m_hConnection );
	ASSERT_TRUE( channel.m_net.BRunUntil( [&] { return !CNet::BIsConnected( owner.m_hConnection ); } ) );
	EXPECT_TRUE( CNet::BHasQueuedSends( owner.m_hConnection ) );

	channel.m_server.Set( "reading=1" );
	EXPECT_EQ( owner.AwaitEvents( channel.m_net ), "disconnected 38" );
	EXPECT_EQ( channel.m_server.Ask( "digest" ), DigestOf( vecSent ) );
}

// There a packet borrows its bytes from the socket's buffer.
TEST( NetFilterEncryption, WorksOverReliableUDP )
{
	EncryptedChannel_t channel( {}, k_EConnectionTypeUDP );
	CRecordingOwner owner;
	ASSERT_EQ( channel.Connect( owner ), "connected" );

	std::vector< std::string > vecSent;
	for ( size_t cubMessage : { 1, 100, 1131, 1164, 50000, 7 } )
		owner.BSend( vecSent.emplace_back( RandomBytes( cubMessage ) ) );
	ASSERT_TRUE( owner.BAwaitMessages( channel.m_net, vecSent.size() ) );

	const std::string &strDatagram = vecSent.emplace_back( RandomBytes( 1000 ) );
	EXPECT_TRUE( CNet::BAsyncSendDatagram( owner.m_hConnection, strDatagram.data(), strDatagram.size() ) );
	ASSERT_TRUE( owner.BAwaitMessages( channel.m_net, vecSent.size() ) );
	EXPECT_EQ( owner.m_vecMessages, vecSent );
	EXPECT_EQ( channel.m_server.Get( "datagrams" ), 1 );
}

TEST( NetFilterEncryption, DatagramWhoseEnvelopeWouldNotFitIsRefusedAlone )
{
	EncryptedChannel_t channel( {}, k_EConnectionTypeUDP );
	CRecordingOwner owner;
	ASSERT_EQ( channel.Connect( owner ), "connected" );

	CSpewCapture spew;
	const std::string strLongest = RandomBytes( 1135 );
	EXPECT_FALSE( CNet::BAsyncSendDatagram( owner.m_hConnection, ( strLongest + "x" ).data(), strLongest.size() + 1 ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "datagram of 1136 bytes is too long to be encrypted" ) );

	EXPECT_TRUE( CNet::BAsyncSendDatagram( owner.m_hConnection, strLongest.data(), strLongest.size() ) );
	ASSERT_TRUE( channel.m_net.BRunUntil( [&] { return owner.m_cMessages > 0 || owner.BHasEvents(); } ) );
	EXPECT_EQ( owner.TakeEvents(), "" );
	EXPECT_THAT( owner.m_vecMessages, ElementsAre( strLongest ) );
}

TEST( NetFilterEncryption, CarriesMultiMessagesOfEveryFormAndCompression )
{
	const std::string strParts = "[ proto( 751, field( 1, 1 ), field( 2, 77 ) ), client( 767, b'friend' * 200 ), proto( 768 ), "
								 "proto( 780, b'licence' * 200 ), client( 783 ) ]";
	const std::vector< std::string > vecParts = PacketsFromPython( strParts );
	const std::vector< std::string > vecMultis =
		PacketsFromPython( "[ multi( form, parts( *p[:3], multi( form, parts( *p[3:] ), compress ) ), compress ) for p in [ " +
			strParts + " ] for form in FORMS for compress in COMPRESSIONS ]" );
	ASSERT_EQ( vecMultis.size(), 8u );

	EncryptedChannel_t channel;
	CUnpackingOwner owner;
	ASSERT_EQ( channel.Connect( owner ), "connected" );
	for ( const std::string &strMulti : vecMultis )
		EXPECT_EQ( owner.Receive( channel, strMulti ), vecParts );
}

TEST( NetFilterEncryption, OutlivesBadMultiMessages )
{
	const struct
	{
		const char *m_pchPacket;
		size_t m_cDelivered;
		const char *m_pchReport;
	} k_rgCases[] = {
		{ "form( parts( a, a, a )[:-1] )", 2, "claims to be larger than remaining data" },
		{ "form( parts( a, a ) + b'xyz' )", 2, "claims to be larger than remaining data" },
		{ "form( zlib.compress( parts( a ) ), len( a ) + 3 )", 0, "Assertion Failed: false" },
		{ "form( gzip_member( parts( a ) ), len( a ) + 5 )", 0, "Assertion Failed: false" },
		{ "with_ratio( form, 151 if form is struct_multi else 251, a )", 1, "compression ratio is suspect" },
		{ "form( bytes( 1000000 ), 2**30 + 1 )", 0, "very large (1073741825)" },
		{ "form( parts( a, nested( form, 2000, a ), a ) )", 2, "nested more than 8 deep" },
		{ "form( parts( a, u32( PROTOBUF_FLAG | 703 ) + u32( 1 ), a ) )", 2, "" },
		{ "u32( PROTOBUF_FLAG | 1 ) + u32( 5000 ) + a", 0, "" },
	};
	const std::string strSound = PacketFromPython( "proto( 702 )" );

	EncryptedChannel_t channel;
	CUnpackingOwner owner;
	ASSERT_EQ( channel.Connect( owner ), "connected" );
	CSpewCapture spew;
	for ( const auto &test : k_rgCases )
	{
		SCOPED_TRACE( test.m_pchPacket );
		for ( const std::string &strPacket : PacketsFromPython(
				  "[ " + std::string( test.m_pchPacket ) + " for form in FORMS for a in [ proto( 701, bytes( 999 ) ) ] ]" ) )
		{
			EXPECT_EQ( owner.Receive( channel, strPacket ).size(), test.m_cDelivered );
			EXPECT_THAT( spew.Take(), HasSubstr( test.m_pchReport ) );
			EXPECT_THAT( owner.Receive( channel, strSound ), ElementsAre( strSound ) );
		}
	}
	EXPECT_EQ( owner.TakeEvents(), "" );
}

TEST( NetFilterEnd, OwnerWithdrawsAtEveryStepOfTheHandshake )
{
	EncryptedChannel_t channel;
	channel.m_net.SetLongestWait( 1ms );
	for ( bool bAtOnce : { false, true } )
	{
		// The last of these gets through the whole handshake.
		bool bConnected = false;
		for ( int cSteps = 0; !bConnected; cSteps += 1 + cSteps / 8 )
		{
			auto pOwner = std::make_unique< CRecordingOwner >();
			channel.StartConnect( *pOwner );
			for ( int iStep = 0; iStep < cSteps && !pOwner->BHasEvents(); iStep++ )
				channel.m_net.Step();

			bConnected = pOwner->BHasEvents();
			ASSERT_EQ( pOwner->TakeEvents(), bConnected ? "connected" : "" );
			if ( bAtOnce )
				CNet::DestroyConnectionNow( pOwner->m_hConnection );
		}
	}

	ASSERT_TRUE( channel.m_net.BRunUntil( [] { return CNet::GetConnectionCount( k_EConnectionTypeTCP ) == 0; } ) );
	Plat_MoveClocks( 1, 30 );  // no time limit may be left behind
	channel.m_net.RunFrame();
}

TEST( NetFilterEnd, OwnerWithdrawsInMidTraffic )
{
	EncryptedChannel_t channel( { "mode=sink", "window=16384" } );
	for ( bool bAtOnce : { false, true } )
	{
		channel.m_server.Set( "reading=1" );
		auto pOwner = std::make_unique< CRecordingOwner >();
		FillEveryQueue( channel, *pOwner );
		if ( bAtOnce )
			CNet::DestroyConnectionNow( pOwner->m_hConnection );
		pOwner.reset();
		ASSERT_TRUE( channel.m_net.BRunUntil( [] { return CNet::GetConnectionCount( k_EConnectionTypeTCP ) == 0; } ) );
	}

	channel.m_net.ShutDownNetwork();
	FreeReleasedPackets();
	EXPECT_EQ( CNetPacket::GetLivePacketCount(), 0 );
}

TEST( NetFilterEnd, NetworkShutsDownInMidTrafficAndInMidHandshake )
{
	EncryptedChannel_t channel( { "mode=sink", "window=16384" } );
	CRecordingOwner busyOwner;
	FillEveryQueue( channel, busyOwner );

	CRecordingOwner rgOwners[6];
	for ( CRecordingOwner &owner : rgOwners )
	{
		channel.StartConnect( owner );
		channel.m_net.Step();
	}
	channel.m_net.ShutDownNetwork();

	EXPECT_EQ( busyOwner.TakeEvents(), "" );
	EXPECT_FALSE( busyOwner.BSend( "too late" ) );
	FreeReleasedPackets();
	EXPECT_EQ( CNetPacket::GetLivePacketCount(), 0 );
}

#ifndef SANITIZED_BUILD
TEST( NetFilterUnderHelgrind, EndsWithoutARace )
{
	SKIP_IF_EMULATED( "valgrind does not run under qemu" );
	EXPECT_EQ( CountPassedUnderHelgrind( "NetFilterEnd.*" ), 3 );
}
#endif
