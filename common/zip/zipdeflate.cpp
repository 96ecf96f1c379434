/*
 * Runs zlib's raw deflate from a read callback to a flush callback, one input block and one output
 * buffer at a time, until the stream ends, the encoder fails or a flush is refused.
 */
#include "common/zip/zipdeflate.h"

#include "common/zip/zipformat.h"
#include "common/zip/zlibstream.h"

#include <algorithm>

static constexpr int k_nLevelLastFast = 2;
static constexpr int k_nLevelBest = 8;

uint64 DeflateState_t::Compress( uint16 *pusMemberFlags )
{
	if ( m_nLevel < 1 || m_nLevel > k_nLevelBest )
	{
		m_pchError = "bad pack level";
		return 0;
	}
	// Levels 3 to 7 set neither flag.
	if ( m_nLevel <= k_nLevelLastFast )
		*pusMemberFlags |= k_usZipFlagDeflatedFast;
	else if ( m_nLevel == k_nLevelBest )
		*pusMemberFlags |= k_usZipFlagDeflatedBest;

	CDeflateStream stream( m_nLevel, k_nZlibWindowRaw );
	uint8 rgubInput[16384];
	bool bInputEnded = false;
	uint64 cubFlushed = 0;
	for ( int nStatus = Z_OK; nStatus != Z_STREAM_END; )
	{
		if ( stream.avail_in == 0 && !bInputEnded )
		{
			// A read error of -1 is raised to 0, so it finishes the stream just as the normal end
			// of the data does.
			stream.SetInput( rgubInput, std::max( m_pfnRead( m_pvParam, rgubInput, sizeof( rgubInput ) ), 0 ) );
			bInputEnded = stream.avail_in == 0;
		}

		stream.SetOutput( m_output.data(), m_output.size() );
		nStatus = deflate( &stream, bInputEnded ? Z_FINISH : Z_NO_FLUSH );
		if ( nStatus < 0 )
		{
			m_pchError = zError( nStatus );
			break;
		}

		const uint32 cubProduced = m_output.size() - stream.avail_out;
		uint32 cubPending = cubProduced;
		if ( cubPending > 0 )
			m_pfnFlush( m_pvParam, m_output.data(), &cubPending );
		// A refused block is not counted in the result, and m_pchError stays as it was.
		if ( cubPending > 0 )
			break;
		cubFlushed += cubProduced;
	}
	return cubFlushed;
}
