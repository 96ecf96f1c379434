#include "common/ipc/framereader.h"
#include "core1/utlbuffer.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/rawpipe.h"

#include <algorithm>
#include <stdlib.h>

namespace
{
std::vector< std::string > Samples()
{
	return {
		Framed( '\x09' + Word( 1 ) + Word( 4242 ) + Word( 4243 ) ) + Framed( "\6" ) + Framed( "" ) + Framed( "\5" ),
		Framed( '\1' + std::string( 9000, 'x' ) ) + Framed( "\2" ),
	};
}

// Feeds the stream in pieces of at most cubPiece bytes, and returns the frames that came out, framed again.
std::string Reassemble( const uint8 *pubData, uint32 cubData, uint32 cubPiece )
{
	CFrameReader reader;
	std::string strFrames;
	for ( uint32 iByte = 0; iByte < cubData && !reader.BIsNextFrameTooLong(); )
	{
		// Memory follows the bytes that have come, whatever length a frame claims.
		const std::span< uint8 > room = reader.GetRoom();
		if ( room.empty() || room.size() > 4 * iByte + 8192 )
			abort();

		const uint32 cub = std::min< size_t >( { room.size(), cubPiece, cubData - iByte } );
		memcpy( room.data(), pubData + iByte, cub );
		reader.OnReceived( cub );
		iByte += cub;

		while ( reader.BHasFrame() )
		{
			uint8 ubCommand;
			CUtlBuffer buf;
			if ( !reader.BPeekCommand( &ubCommand ) || !reader.BTakeFrame( buf ) )
				abort();
			strFrames += Framed( std::string( buf.PeekRemaining() ) );
			if ( ubCommand != buf.GetUnsignedChar() )
				abort();
		}
	}
	return strFrames;
}

// The frames must be the stream's own bytes, however it is cut into reads.
bool BReadFrames( const uint8 *pubData, uint32 cubData )
{
	const std::string strFrames = Reassemble( pubData, cubData, cubData );
	const std::string_view stream( reinterpret_cast< const char * >( pubData ), cubData );
	if ( !stream.starts_with( strFrames ) || Reassemble( pubData, cubData, 3 ) != strFrames )
		abort();
	return strFrames.size() == cubData;
}
}  // namespace

static CFuzzEntry s_entry( "pipeframes", Samples, BReadFrames );
