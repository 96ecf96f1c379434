#include "common/ipc/framereader.h"

#include "core1/utlbuffer.h"
#include "tests/support/bytes.h"
#include "tests/support/files.h"

#include <gtest/gtest.h>

// Long frames are handed over with their block, and short ones are copied. Both must come out the same, also where a receive
// ends inside the next frame, and into a buffer that is not empty.
TEST( FrameReader, FramesOfAnyLengthComeOutWhole )
{
	std::vector< std::string > vecPayloads;
	std::string strStream;
	for ( FrameLength_t cub : { 65532, 65533, 1, 70000, 70000, 0, 131069, 300000, 5 } )
	{
		vecPayloads.push_back( RandomBytes( cub, vecPayloads.size() ) );
		strStream += AsString( reinterpret_cast< uint8 * >( &cub ), sizeof( cub ) ) + vecPayloads.back();
	}

	for ( auto [cubPiece, strBefore] :
		{ std::pair< size_t, std::string >( 3, "" ), { 5000, "" }, { SIZE_MAX, "" }, { SIZE_MAX, "x" } } )
	{
		CFrameReader reader;
		std::string_view unread = strStream;
		for ( const std::string &strPayload : vecPayloads )
		{
			while ( !reader.BHasFrame() )
			{
				std::span< uint8 > room = reader.GetRoom();
				size_t cub = unread.copy( reinterpret_cast< char * >( room.data() ), std::min( room.size(), cubPiece ) );
				ASSERT_GT( cub, 0u );
				reader.OnReceived( int( cub ) );
				unread.remove_prefix( cub );
			}

			uint8 ubCommand;
			ASSERT_TRUE( reader.BPeekCommand( &ubCommand ) );
			EXPECT_EQ( ubCommand, uint8( strPayload.c_str()[0] ) );

			CUtlBuffer buf;
			buf.Put( strBefore.data(), int( strBefore.size() ) );
			ASSERT_TRUE( reader.BTakeFrame( buf ) );
			EXPECT_EQ( size_t( buf.TellPut() ), strBefore.size() + strPayload.size() );
			EXPECT_TRUE( buf.PeekRemaining() == strBefore + strPayload )
				<< strPayload.size() << " bytes in pieces of " << cubPiece;
		}
	}
}
