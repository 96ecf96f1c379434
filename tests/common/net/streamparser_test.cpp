/*
 * Checks how BParseStreamMessages cuts a byte stream into messages, each framed by a four-byte
 * little-endian length and the bytes ZT01. CCutter feeds it piece by piece through one lasting
 * buffer and collects what comes back. The tests cover cuts at many places, bad input, stalls and
 * a buffer without room.
 */
#include "common/net/streamparser.h"

#include "core1/utlbuffer.h"
#include "tests/support/bytes.h"
#include "tests/support/files.h"
#include "tests/support/spewcapture.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

namespace
{
constexpr int k_cubKeepMax = 1024;

struct CCutter final : IStreamParserMessageCallback
{
	bool BFeed( std::string_view data )
	{
		return BParseStreamMessages( Bytes( data ), data.size(), m_buf, CTavok3StreamParser::Instance(), this, k_cubKeepMax );
	}
	void OnParsedMessage( const void *pubData, uint32 cubData ) override
	{
		m_vecMessages.emplace_back( static_cast< const char * >( pubData ), cubData );
	}

	CUtlBuffer m_buf;
	std::vector< std::string > m_vecMessages;
};
}  // namespace

TEST( StreamParser, CutsTheSameMessagesFromPiecesOfAnySize )
{
	const std::vector< std::string > vecMessages = { "x", RandomBytes( 0x1234 ), "\0end"s };
	const std::string strStream =
		"\1\0\0\0ZT01"s + vecMessages[0] + "\x34\x12\0\0ZT01"s + vecMessages[1] + "\4\0\0\0ZT01"s + vecMessages[2];

	// The frames take 9, 4668 and 12 bytes, so pieces of 9 end exactly behind the first frame,
	// 4680 cuts the third header, and 10000 delivers everything at once.
	for ( size_t cubPiece : { 1, 2, 7, 8, 9, 10, 4000, 4680, 10000 } )
	{
		CCutter cutter;
		for ( size_t i = 0; i < strStream.size(); i += cubPiece )
			ASSERT_TRUE( cutter.BFeed( strStream.substr( i, cubPiece ) ) );
		EXPECT_TRUE( cutter.m_vecMessages == vecMessages ) << cubPiece;
		EXPECT_EQ( cutter.m_buf.TellPut(), 0 );
		// Collecting the 4660-byte message from small pieces takes more than this, so the room
		// must be given back afterwards.
		EXPECT_LE( cutter.m_buf.NumAllocated(), k_cubKeepMax );
	}
}

TEST( StreamParser, GivesUpOnABadHeaderAndOnAnEndlessStall )
{
	CSpewCapture spew;
	CCutter bad;
	EXPECT_FALSE( bad.BFeed( "\1\0\0\0ZT01xGET / HTTP"s ) );
	EXPECT_EQ( bad.m_vecMessages, std::vector{ "x"s } );

	CCutter stalled;
	// A length of zero is not refused at once, but it holds back the sound frame behind it.
	EXPECT_TRUE( stalled.BFeed( "\0\0\0\0ZT01\1\0\0\0ZT01x"s ) );
	EXPECT_FALSE( stalled.BFeed( std::string( CTavok3StreamParser::k_cubMaxPayload, 'x' ) ) );
	EXPECT_TRUE( stalled.m_vecMessages.empty() );
}

TEST( StreamParser, GivesUpOnBytesThatItCannotKeep )
{
	CSpewCapture spew;
	uint8 rgubRoom[16];
	CUtlBuffer bufThatCannotGrow( rgubRoom, sizeof( rgubRoom ) );
	CCutter cutter;
	// Header and payload take 8 + 32 = 40 bytes, against 16 bytes of room.
	const std::string strFrame = "\x20\0\0\0ZT01"s + std::string( 0x20, 'x' );
	EXPECT_FALSE( BParseStreamMessages(
		Bytes( strFrame ), strFrame.size(), bufThatCannotGrow, CTavok3StreamParser::Instance(), &cutter, k_cubKeepMax ) );
}
