/*
 * Parses the input as a message stream twice, once in one piece and once in pieces of 5 bytes, and
 * aborts unless validity and collected messages agree. CCollector is the callback that gathers the
 * messages.
 */
#include "common/net/streamparser.h"
#include "core1/utlbuffer.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/spewcapture.h"

#include <stdlib.h>

using namespace std::string_literals;

namespace
{
struct CCollector final : IStreamParserMessageCallback
{
	void OnParsedMessage( const void *pubData, uint32 cubData ) override
	{
		m_vecMessages.emplace_back( static_cast< const char * >( pubData ), cubData );
	}

	bool BCut( const uint8 *pubData, uint32 cubData, uint32 cubPiece )
	{
		CUtlBuffer buf;
		// A stream of 12 bytes is fed as 5, 5 and 2. buf lives across the calls, so a message may
		// span pieces.
		for ( uint32 i = 0; i < cubData; i += cubPiece )
		{
			int cub = std::min( cubPiece, cubData - i );
			if ( !BParseStreamMessages( pubData + i, cub, buf, CTavok3StreamParser::Instance(), this, 16 ) )
				return false;
		}
		return true;
	}

	std::vector< std::string > m_vecMessages;
};

std::vector< std::string > Samples()
{
	// The length comes low byte first: \0\1\0\0 is 256, the number of 'y's that follow.
	return { "\1\0\0\0ZT01x\5\0\0\0ZT01hello\2\0\0\0ZT"s, "\0\1\0\0ZT01"s + std::string( 256, 'y' ) + "\2\0\0\0ZT01ab"s };
}

// How the stream is cut into reads must change nothing.
bool BReadStream( const uint8 *pubData, uint32 cubData )
{
	CSpewCapture spew;
	CCollector whole, pieces;
	bool bValid = whole.BCut( pubData, cubData, cubData );
	if ( pieces.BCut( pubData, cubData, 5 ) != bValid || pieces.m_vecMessages != whole.m_vecMessages )
		abort();
	return bValid;
}
}  // namespace

static CFuzzEntry s_entry( "streamparser", Samples, BReadStream );
