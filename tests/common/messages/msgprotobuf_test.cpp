#include "common/messages/msgprotobuf.h"
#include "tests/support/matchers.h"
#include "tests/support/packets.h"
#include "tests/support/process.h"
#include "tests/support/spewcapture.h"

#include "tavokmessages_base.pb.h"

using testing::HasSubstr;

// Any body will do, and this one has a number and bytes.
using CSampleMsg = CProtoBufMsg< CMsgMulti >;

// The first word in hexadecimal, then header and body as protoc reads them.
static std::string Decoded( const std::string &strPacket )
{
	uint32 rgunPrefix[2];
	memcpy( rgunPrefix, strPacket.data(), sizeof( rgunPrefix ) );
	char rgchFirstWord[16];
	snprintf( rgchFirstWord, sizeof( rgchFirstWord ), "%08x\n", rgunPrefix[0] );
	return rgchFirstWord + OutputOf( "protoc --decode_raw", strPacket.substr( 8, rgunPrefix[1] ) ) + "body\n" +
		OutputOf( "protoc --decode_raw", strPacket.substr( 8 + rgunPrefix[1] ) );
}

static std::string Serialized( const IProtoBufMsg &msg )
{
	std::string strPacket;
	EXPECT_EQ( msg.SerializeToString( &strPacket ), msg.CubSerialized() );
	return strPacket;
}

TEST( ProtoBufMsg, CarriesEveryHeaderFieldThereAndBack )
{
	CSampleMsg msg( EMsg( k_EMsgClientLogon | k_unEMsgProtoBufFlag ), CTavokID( 1 ), 2 );
	EXPECT_EQ( msg.GetEMsg(), k_EMsgClientLogon );
	msg.SetRoutingAppID( 3 );
	msg.SetSourceJobID( 10 );
	msg.SetTargetJobID( 11 );
	msg.SetTargetJobName( "Job.Name" );
	msg.SetEResult( EResult( 13 ) );
	msg.SetErrorMessage( "what went wrong" );
	msg.SetIP( 15 );
	msg.SetAuthAccountFlags( 16 );
	msg.SetTransportError( 17 );
	msg.SetMessageID( 18 );
	msg.SetPublisherID( 19 );
	msg.Body().set_size_unzipped( 300 );

	EXPECT_EQ( Decoded( Serialized( msg ) ),
		"8000158a\n1: 0x0000000000000001\n2: 2\n3: 3\n10: 0x000000000000000a\n11: 0x000000000000000b\n12: \"Job.Name\"\n"
		"13: 13\n14: \"what went wrong\"\n15: 15\n16: 16\n17: 17\n18: 18\n19: 19\nbody\n1: 300\n" );

	const CSampleMsg received( ReceivePacket( Serialized( msg ) ).get() );
	EXPECT_TRUE( received.BIsValid() && received.BHasTavokID() && received.BHasRoutingAppID() && received.BHasMessageID() );
	EXPECT_STREQ( received.GetErrorMessage(), "what went wrong" );
	EXPECT_EQ( received.GetEResult(), 13 );
	EXPECT_EQ( received.Body().size_unzipped(), 300u );
	EXPECT_EQ( Serialized( received ), Serialized( msg ) );
}

TEST( ProtoBufMsg, AbsentFieldsReadAsTheirDefaults )
{
	const CSampleMsg msg( ReceivePacket( PacketFromPython( "proto( 757 )" ) ).get() );
	EXPECT_TRUE( msg.BIsValid() );
	EXPECT_FALSE( msg.BHasTavokID() || msg.BHasRoutingAppID() || msg.BHasMessageID() );
	EXPECT_EQ( msg.GetSourceJobID(), k_GIDNil );
	EXPECT_EQ( msg.GetEResult(), k_EResultFail );
	EXPECT_EQ( msg.GetTransportError(), 1 );
	EXPECT_STREQ( msg.GetTargetJobName(), "" );
}

TEST( ProtoBufMsg, ReplyGoesToTheJobThatAsked )
{
	const std::pair< const char *, const char * > k_rgCases[] = {
		{ "fixed64( 1, 5 ) + field( 2, 6 ) + field( 3, 440 ) + fixed64( 10, 7 ) + fixed64( 11, 9 ) + field( 18, 8 )",
			"800002c8\n1: 0x0000000000000005\n2: 6\n11: 0x0000000000000007\n18: 8\nbody\n" },
		{ "fixed64( 1, 0 ) + field( 2, 0 )", "800002c8\n11: 0xffffffffffffffff\nbody\n" },
	};

	CRecordingSender sender;
	for ( auto [pchHeader, pchReply] : k_rgCases )
	{
		const CSampleMsg request(
			ReceivePacket( PacketFromPython( "proto( 764, b'', " + std::string( pchHeader ) + " )" ) ).get() );
		const CSampleMsg reply( k_EMsgClientPingResponse, request );
		EXPECT_TRUE( reply.BAsyncSend( reply.GetHConnection() ) );

		const SentPacket_t sent = sender.Take().at( 0 );
		EXPECT_EQ( sent.m_eMsg, k_EMsgClientPingResponse );
		EXPECT_EQ( sent.m_hConnection, k_hConnectionOfTests );
		EXPECT_EQ( Decoded( sent.m_strBytes ), pchReply );
	}

	EXPECT_EQ(
		Decoded( Serialized( CSampleMsg( k_EMsgClientPing, CTavokID(), 0 ) ) ), "800002fc\n1: 0x0000000000000000\n2: 0\nbody\n" );
}

TEST( ProtoBufMsg, IsSentAtAnySizeAndAgainAfterAChange )
{
	CSampleMsg msg( k_EMsgClientHeartBeat );
	EXPECT_FALSE( msg.BAsyncSend( 3 ) ) << "there is no network yet";

	CRecordingSender sender;
	EXPECT_FALSE( msg.BAsyncSend( k_hConnectionInvalid ) );
	for ( int cubPacket : { 200, 2047, 2048, 100000 } )
	{
		const int cubBytes = cubPacket - ( cubPacket < 16384 ? 11 : 12 );
		msg.Body().set_message_body( std::string( cubBytes, 'b' ) );
		EXPECT_TRUE( msg.BAsyncSend( 3 ) && msg.BAsyncSendDatagram( 4 ) );

		const std::string strExpected = PacketFromPython( "proto( 703, field( 2, b'b' * " + std::to_string( cubBytes ) + " ) )" );
		const std::vector< SentPacket_t > vecSent = sender.Take();
		ASSERT_EQ( vecSent.size(), 2u );
		EXPECT_EQ( int( strExpected.size() ), cubPacket );
		EXPECT_TRUE( vecSent[0].m_strBytes == strExpected && !vecSent[0].m_bDatagram );
		EXPECT_TRUE( vecSent[1].m_strBytes == strExpected && vecSent[1].m_bDatagram );
	}
}

TEST( ProtoBufMsg, HandlerMaySendAnotherMessageFirst )
{
	struct CInterrupting final : IProtoBufMsg::IProtoBufSendHandler
	{
		bool BAsyncSend( EMsg eMsg, const uint8 *pubData, uint32 cubData ) override
		{
			return CSampleMsg( k_EMsgClientNOP ).BAsyncSend( 3 ) && PacketSender().BAsyncSend( eMsg, 3, pubData, cubData );
		}
		bool BAsyncSendDatagram( EMsg, const uint8 *, uint32 ) override { return false; }
	} handler;

	CRecordingSender sender;
	const CSampleMsg msg( k_EMsgClientHeartBeat );
	EXPECT_TRUE( msg.BAsyncSendInternal( handler ) );
	EXPECT_EQ( sender.Take().at( 1 ).m_strBytes, Serialized( msg ) );
}

TEST( ProtoBufMsg, WritesNothingIntoABufferThatIsTooSmall )
{
	CSampleMsg msg( k_EMsgClientHeartBeat );
	std::vector< uint8 > vecBuffer( msg.CubSerialized() + 2, 0xAA );
	msg.Body().set_size_unzipped( 300 );

	CSpewCapture spew;
	EXPECT_EQ( msg.SerializeToBuffer( vecBuffer.data(), vecBuffer.size() ), 0u );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: pEnd <= pubMsgBytes + cubBuffer" ) );
	EXPECT_THAT( vecBuffer, testing::Each( 0xAA ) );
	EXPECT_EQ( msg.SerializeToBuffer( NULL, 100 ), 0u );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: pBuffer" ) );

	vecBuffer.push_back( 0 );
	EXPECT_EQ( msg.SerializeToBuffer( vecBuffer.data(), vecBuffer.size() ), 11u );
	EXPECT_EQ( BytesOf( vecBuffer.data(), vecBuffer.size() ), PacketFromPython( "proto( 703, field( 1, 300 ) )" ) );
}

TEST( ProtoBufMsg, ForwardingLeavesThePacketAsOthersReadIt )
{
	const std::string strOriginal = PacketFromPython( "proto( 757, field( 1, 6 ) )" );
	MsgPacketPtr_t pPacket = ReceivePacket( strOriginal );
	CSampleMsg msg( pPacket.get() );
	msg.SetEMsg( k_EMsgClientNOP );
	msg.SetSessionID( 4 );
	EXPECT_EQ( Serialized( msg ), PacketFromPython( "proto( 765, field( 1, 6 ), field( 2, 4 ) )" ) );
	EXPECT_EQ( BytesOf( *pPacket ), strOriginal );

	pPacket->SetTargetJobID( 9 );  // which moves its bytes
	EXPECT_EQ( Serialized( msg ), PacketFromPython( "proto( 765, field( 1, 6 ), field( 2, 4 ) + fixed64( 11, 9 ) )" ) );
}

TEST( ProtoBufMsg, IsBoundToOnePacketAfterAnother )
{
	MsgPacketPtr_t pFirst = ReceivePacket( PacketFromPython( "proto( 757, field( 1, 6 ) )" ) );
	MsgPacketPtr_t pSecond = ReceivePacket( PacketFromPython( "proto( 758, field( 2, b'second' ) )" ), true, 9 );

	CSampleMsg msg;
	const CMsgMulti &body = msg.Body();
	msg.InitFromPacket( pFirst.get() );
	EXPECT_EQ( pFirst->GetRefCount(), 2 );
	msg.InitFromPacket( pSecond.get() );
	EXPECT_EQ( pFirst->GetRefCount(), 1 );

	IMsgNetPacket *pHeldByMsgAlone = pSecond.get();
	pSecond.reset();
	msg.InitFromPacket( pHeldByMsgAlone );
	EXPECT_EQ( msg.GetEMsg(), k_EMsgGSApprove );
	EXPECT_EQ( msg.GetHConnection(), 9u );
	EXPECT_FALSE( body.has_size_unzipped() );
	EXPECT_EQ( body.message_body(), "second" );
}

TEST( ProtoBufMsg, SaysWhenAPacketWasOfNoUse )
{
	CSpewCapture spew;
	CSampleMsg msg( ReceivePacket( PacketFromPython( "proto( 757, field( 1, 6 ) + b'\\x12\\x7f' )" ) ).get() );
	EXPECT_FALSE( msg.BIsValid() );
	EXPECT_THAT( spew.Take(), HasSubstr( "Failed parsing ProtoBuf body CMsgMulti out of message: k_EMsgClientLoggedOff(757)" ) );
	EXPECT_EQ( msg.Body().size_unzipped(), 6u );

	msg.InitFromPacket( ReceivePacket( PacketFromPython( "client( 757, field( 1, 6 ) )" ) ).get() );
	EXPECT_FALSE( msg.BIsValid() );
	EXPECT_THAT( spew.Take(), HasSubstr( "pNetPacket->GetEMsgFormatType() == k_EMsgFormatTypeProtocolBuffer" ) );
	EXPECT_EQ( Serialized( msg ), PacketFromPython( "proto( 0 )" ) );

	MsgPacketPtr_t pPacket = ReceivePacket( PacketFromPython( "proto( 757, b'', field( 2, 4 ) )" ) );
	msg.InitFromPacket( pPacket.get() );
	EXPECT_TRUE( msg.BIsValid() );
	pPacket->GetCNetPacket()->Truncate( 9 );
	msg.InitFromPacket( pPacket.get() );
	EXPECT_FALSE( msg.BIsValid() );
	EXPECT_EQ( spew.Take(), "" );
}
