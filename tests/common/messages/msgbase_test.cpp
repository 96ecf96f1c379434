#include "common/log/logger.h"
#include "common/messages/msgbase.h"
#include "core1/convar.h"
#include "tests/support/matchers.h"
#include "tests/support/packets.h"
#include "tests/support/spewcapture.h"

using testing::HasSubstr;

namespace
{
#pragma pack( push, 1 )
struct MsgSample_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientChatMsg;
	uint64 m_ulFirst;
	uint64 m_ulSecond;
};

struct MsgEmpty_t
{
	static constexpr EMsg k_eMsg = k_EMsgDestJobFailed;
};

struct TransportHdr_t
{
	uint16 m_usMagic;
};
#pragma pack( pop )

// Stands for a message object: any three bytes.
struct Triple_t
{
	bool BReadFromBuffer( CUtlBuffer &buf )
	{
		buf.Get( m_rgch, 3 );
		return buf.IsValid();
	}
	char m_rgch[4] = {};
};

std::string BytesOf( const CMsgBase &msg )
{
	return ::BytesOf( msg.PubPkt(), msg.CubPkt() );
}

MsgPacketPtr_t SampleWithVarData( const std::string &strVarData )
{
	return ReceivePacket( PacketFromPython( "client( 799, bytes( 16 ) + " + strVarData + " )" ) );
}

class StructMsgDump : public testing::Test
{
protected:
	void SetUp() override { Switch( 1 ); }
	void TearDown() override { Switch( 0 ); }

	static void Switch( int nOn )
	{
		static_cast< ConVar * >( FindConCommandBase( "@bMsgErrorDump" ) )->SetValue( nOn );
		CLogger::ActivateLogGroup( k_ELogGroupNetwork, 5 * nOn, 0 );
	}

	// After a read that fails.
	std::string DumpOf( const std::string &strPacket )
	{
		MsgPacketPtr_t pPacket = ReceivePacket( PacketFromPython( strPacket ) );
		CClientMsg< MsgSample_t > msg( pPacket.get() );
		m_spew.Take();
		EXPECT_FALSE( msg.BSkipVarData( 5000 ) );
		return m_spew.Take();
	}

	CSpewCapture m_spew;
};
}  // namespace

TEST( StructMsg, BuildsTheBytesThatAServerExpects )
{
	CMsg< MsgEmpty_t > msgPlain;
	msgPlain.Hdr().m_jobIdTarget = 9;
	EXPECT_EQ( BytesOf( msgPlain ), PacketFromPython( "plain( 113, b'\\0', target = 9 )" ) );

	CClientMsg< MsgSample_t > msg;
	msg.Body().m_ulSecond = 5;
	msg.AddUintData< uint16 >( 0x0102 );
	msg.AddStrData( "" );
	msg.AddVarData( NULL, 0 );
	msg.AddStrData( std::string( 300, 'a' ).c_str() );
	msg.AddVarData( msg.PubVarData(), msg.CubVarData() );
	msg.Body().m_ulFirst = 4;
	EXPECT_EQ( BytesOf( msg ),
		PacketFromPython( "client( 799, struct.pack( '<QQ', 4, 5 ) + 2 * ( b'\\2\\1\\0' + b'a' * 300 + b'\\0' ) )" ) );
	EXPECT_EQ( msg.PubReadPos(), msg.PubVarData() );

	CSpewCapture spew;
	msg.ClearVarData();
	msg.AddStrData( NULL );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: pchIn" ) );
	EXPECT_EQ( msg.CubPkt(), 52u );
}

TEST( StructMsg, TakesAnyReserveAsAHint )
{
	CClientMsg< MsgSample_t > msg( k_EMsgClientChatMsg, UINT32_MAX - 40 );
	msg.AddStrData( "text" );
	EXPECT_EQ( BytesOf( msg ), PacketFromPython( "client( 799, bytes( 16 ) + b'text\\0' )" ) );
}

TEST( StructMsg, ReadsFieldAfterFieldWithoutCopying )
{
	MsgPacketPtr_t pPacket = SampleWithVarData( "b'\\0seven77\\0eight888\\0\\7obj' + u32( 1234 )" );
	CClientMsg< MsgSample_t > msg( pPacket.get() );
	EXPECT_EQ( msg.PubPkt(), pPacket->PubData() );
	EXPECT_EQ( msg.GetHConnection(), k_hConnectionOfTests );

	char rgchText[8] = "x";
	EXPECT_TRUE( msg.BReadStr( rgchText, sizeof( rgchText ) ) );
	EXPECT_STREQ( rgchText, "" );
	EXPECT_TRUE( msg.BReadStr( rgchText, sizeof( rgchText ) ) );
	EXPECT_FALSE( msg.BReadStr( rgchText, sizeof( rgchText ) ) );
	EXPECT_FALSE( msg.BReadStr( rgchText, -1 ) );
	EXPECT_STREQ( rgchText, "seven77" );

	CUtlString strText;
	EXPECT_FALSE( msg.BReadStr( NULL ) );
	EXPECT_TRUE( msg.BReadStr( &strText ) );
	EXPECT_STREQ( strText, "eight888" );

	uint8 ubByte = 0;
	Triple_t object;
	EXPECT_TRUE( msg.BReadUint8Data( &ubByte ) && msg.BReadMessageObject( &object ) );
	EXPECT_EQ( ubByte, 7 );
	EXPECT_STREQ( object.m_rgch, "obj" );

	uint64 ulTooWide = 0;
	uint32 unLast = 0;
	EXPECT_FALSE( msg.BReadUintData( &ulTooWide ) );
	EXPECT_FALSE( msg.BSkipVarData( UINT32_MAX ) );
	EXPECT_TRUE( msg.BReadUintData( &unLast ) );
	EXPECT_EQ( unLast, 1234u );
	EXPECT_EQ( msg.CubReadRemaining(), 0 );
	EXPECT_FALSE( msg.BReadStr( &strText ) || msg.BReadMessageObject( &object ) );
}

TEST( StructMsg, StaysBeforeAFieldThatIsCutOff )
{
	MsgPacketPtr_t pPacket = SampleWithVarData( "b'ab'" );
	CClientMsg< MsgSample_t > msg( pPacket.get() );
	CUtlString strText;
	Triple_t object;
	EXPECT_FALSE( msg.BReadStr( &strText ) || msg.BReadMessageObject( &object ) );
	EXPECT_EQ( msg.CubReadRemaining(), 2 );
}

TEST( StructMsg, ShortPacketReadsAsIfZerosFollowed )
{
	MsgPacketPtr_t pPacket = ReceivePacket( PacketFromPython( "client( 799, b'\\5' )" ) );
	CSpewCapture spew;
	CClientMsg< MsgSample_t > msg( pPacket.get() );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: !cubPkt || ( cubPkt >= ( cubHdr + cubStruct ) )" ) );

	EXPECT_TRUE( msg.BIsTooShort() );
	EXPECT_EQ( uint64( msg.Body().m_ulFirst ), 5u );
	EXPECT_EQ( uint64( msg.Body().m_ulSecond ), 0u );
	EXPECT_EQ( msg.CubPkt(), 37u );
	EXPECT_EQ( msg.CubVarData(), 0u );

	uint8 ubByte;
	CUtlString strText;
	Triple_t object;
	EXPECT_FALSE( msg.BReadUint8Data( &ubByte ) || msg.BReadStr( &strText ) || msg.BReadMessageObject( &object ) );

	msg.AddStrData( "not for sending" );
	EXPECT_NE( spew.Take(), "" );
	EXPECT_EQ( msg.CubPkt(), 37u );
}

TEST( StructMsg, IsPointedAtOnePacketAfterAnother )
{
	MsgPacketPtr_t pShort = ReceivePacket( PacketFromPython( "client( 799 )" ) );
	MsgPacketPtr_t pWhole = SampleWithVarData( "b'abc'" );
	CSpewCapture spew;

	CClientMsg< MsgSample_t > msg( k_EMsgToReceive );
	EXPECT_EQ( msg.GetEMsg(), k_EMsgInvalid );
	msg.SetFromPacket( pShort.get() );
	const std::string strReport = spew.Take();
	EXPECT_THAT( strReport, HasSubstr( "Assertion Failed: !m_cubPkt || ( m_cubPkt >= ( m_cubMsgHdr + m_cubStruct ) )" ) );
	EXPECT_THAT( strReport, testing::Not( HasSubstr( "constructed to be sent" ) ) );

	msg.SetFromPacket( pWhole.get() );
	EXPECT_EQ( spew.Take(), "" );
	EXPECT_FALSE( msg.BIsTooShort() );
	EXPECT_EQ( msg.CubReadRemaining(), 3 );

	CClientMsg< MsgEmpty_t > msgForSending;
	msgForSending.SetFromPacket( pWhole.get() );
	EXPECT_THAT( spew.Take(), HasSubstr( "Message k_EMsgDestJobFailed constructed to be sent but was received instead." ) );
	EXPECT_EQ( msgForSending.GetEMsg(), k_EMsgClientChatMsg );
}

TEST( StructMsg, ServesAHeaderWithoutAMessageId )
{
	const uint8 rgubDatagram[19] = { 1, 2, 3 };
	CStructMsg< TransportHdr_t, MsgSample_t > msg( rgubDatagram, sizeof( rgubDatagram ), 2 );
	EXPECT_EQ( int( msg.Hdr().m_usMagic ), 0x0201 );
	EXPECT_EQ( uint64( msg.Body().m_ulFirst ), 3u );
	EXPECT_EQ( msg.CubVarData(), 1u );
}

TEST_F( StructMsgDump, ShowsHeaderBodyAndVariableData )
{
	EXPECT_EQ( DumpOf( "client( 799, b'0123456789abcdef' + b'%s\\nABCDEFGHIJKLMNOPQ', 1, 2, 0x0110000100000005 )" ),
		"Packet dump: raw size 72, header size 36, body size 16, var size 20\n"
		"Header dump: client msg k_EMsgClientChatMsg, job source 2, job target 1, TavokID [U:1:5]\n"
		"Struct dump: 16 bytes\n"
		"30 31 32 33 34 35 36 37 38 39 61 62 63 64 65 66 ; 0123456789abcdef\n"
		"VarData dump: 20 bytes\n"
		"25 73 0A 41 42 43 44 45 46 47 48 49 4A 4B 4C 4D  ; .s.ABCDEFGHIJKLM\n"
		"4E 4F 50 51  ; NOPQ\n" );

	EXPECT_THAT( DumpOf( "client( 799, b'A' )" ), testing::EndsWith( "Struct dump: 16 bytes\n41 ; A\nVarData dump: 0 bytes\n" ) );

	const std::string strLong = DumpOf( "client( 799, bytes( 16 ) + b'v' * 2000 )" );
	EXPECT_THAT( strLong, HasSubstr( "VarData dump: 1024 bytes\n" ) );
	EXPECT_EQ( std::ranges::count( strLong, '\n' ), 5 + 1024 / 16 );
}

TEST_F( StructMsgDump, ShowsOnlyTheSizesOfSecrets )
{
	for ( int eMsg : { 701, 731, 803, 5465, 5409, 5401, 5461, 5213, 779, 5428, 5432, 715, 742, 5410, 909 } )
	{
		EXPECT_EQ( DumpOf( "client( " + std::to_string( eMsg ) + ", b'password' * 3 )" ),
			"Packet dump: raw size 60, header size 36, body size 16, var size 8\n"
			"Struct dump: 16 bytes\n"
			"VarData dump: 8 bytes\n" );
	}
}

TEST_F( StructMsgDump, IsOffByDefault )
{
	static_cast< ConVar * >( FindConCommandBase( "@bMsgErrorDump" ) )->Revert();
	EXPECT_EQ( DumpOf( "client( 799, bytes( 16 ) )" ), "" );
}
