#include "common/messages/msgbuffer.h"
#include "tests/support/packets.h"
#include "tests/support/spewcapture.h"

#include <gtest/gtest.h>
#include <thread>

TEST( MsgBuffer, WritesAndReadsLittleEndianFields )
{
	const float flValue = 1.5f;
	CMsgBuffer buf;
	buf.WriteLong( -1 );
	buf.WriteByte( 200 );
	buf.WriteShort( 0x1FFFE );
	buf.WriteInt64( 0x0102030405060708 );
	buf.WriteString( "text" );
	buf.WriteString( NULL );
	buf.WriteBuf( 3, NULL );
	buf.WriteBuf( sizeof( flValue ), &flValue );
	EXPECT_EQ( BytesOf( buf.GetData(), buf.GetCurSize() ),
		PacketFromPython( "struct.pack( '<iBHQ6sf', -1, 200, 0xFFFE, 0x0102030405060708, b'text', 1.5 )" ) );

	EXPECT_EQ( buf.ReadLong(), -1 );
	buf.PushReadPosition();
	EXPECT_EQ( buf.ReadByte(), 200 );
	buf.PopReadPosition();
	EXPECT_EQ( buf.ReadByte(), 200 );
	EXPECT_EQ( buf.ReadShort(), 0xFFFE );
	EXPECT_EQ( buf.ReadInt64(), 0x0102030405060708u );
	EXPECT_STREQ( buf.ReadString(), "text" );
	EXPECT_STREQ( buf.ReadString(), "" );
	EXPECT_EQ( buf.ReadFloat(), 1.5f );
	EXPECT_FALSE( buf.BIsBadRead() );
}

TEST( MsgBuffer, ReadPastTheEndStaysAndLeavesAMark )
{
	CMsgBuffer buf;
	buf.WriteByte( 7 );
	char rgchOut[2] = { 'x', 'x' };
	EXPECT_EQ( buf.ReadBuf( -1, rgchOut ), -1 );
	EXPECT_TRUE( buf.BIsBadRead() );
	EXPECT_EQ( buf.ReadBuf( INT32_MAX, rgchOut ), -1 );
	EXPECT_EQ( buf.ReadBuf( 2, rgchOut ), -1 );
	EXPECT_EQ( rgchOut[0], 'x' );
	EXPECT_EQ( buf.ReadShort(), -1 );
	EXPECT_EQ( buf.ReadLong(), -1 );
	EXPECT_EQ( buf.ReadInt64(), 0u );
	EXPECT_EQ( buf.ReadFloat(), 0.0f );
	EXPECT_EQ( buf.ReadByte(), 7 );
	EXPECT_EQ( buf.ReadByte(), -1 );

	buf.PushReadPosition();
	buf.Clear();
	buf.PopReadPosition();
	EXPECT_FALSE( buf.BIsBadRead() );
	EXPECT_EQ( buf.GetCurSize() + buf.GetReadCount() + buf.GetData()[0], 0 );
}

TEST( MsgBuffer, DropsAWriteThatDoesNotFit )
{
	CSpewCapture spew;
	CMsgBuffer buf( "query", Warning );
	buf.WriteBuf( -5, "abc" );
	EXPECT_EQ( spew.Take(), "CMsgBuffer(query), no room for -5 bytes, 0 / 8192 already in use\n" );

	for ( int i = 0; i < 8191; i++ )
		buf.WriteByte( 'a' );
	buf.WriteShort( 1 );
	buf.WriteByte( 'z' );
	buf.WriteByte( 1 );
	EXPECT_EQ( spew.Take(),
		"CMsgBuffer(query), no room for 2 bytes, 8191 / 8192 already in use\n"
		"CMsgBuffer(query), no room for 1 bytes, 8192 / 8192 already in use\n" );

	EXPECT_EQ( buf.ReadString(), std::string( 8191, 'a' ) );
	EXPECT_FALSE( buf.BIsBadRead() );
	EXPECT_EQ( buf.ReadByte(), 'z' );
}

TEST( MsgBuffer, TextIsLeftAloneByOtherThreads )
{
	CMsgBuffer buf;
	buf.WriteBuf( 4, "ab\377c" );
	const char *pchFirst = buf.ReadString();
	EXPECT_FALSE( buf.BIsBadRead() );

	std::thread( [&buf] { EXPECT_STREQ( buf.ReadString(), "c" ); } ).join();
	EXPECT_TRUE( buf.BIsBadRead() );
	EXPECT_STREQ( pchFirst, "ab" );
}
