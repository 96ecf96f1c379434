/*
 * Recomputes the chunk checksums of a changed PNG and passes the result to the shared decoding and
 * scaling. The work is done on a copy, as the input is const.
 */
#include "tests/fuzz/imagefuzz.h"

#include <arpa/inet.h>
#include <zlib.h>

static std::vector< std::string > Samples()
{
	return ImageSamples( 4,
		{ "pamtopng", "pamdepth 65535 | pamtopng", "pamtopnm | pnmtopng -interlace -compression=0",
			"pamtopnm | pamdepth 1 | pamdepth 255 | pnmtopng -transparent=black -gamma=.45",
			"pamtopnm | ppmtopgm | pamdepth 3 | pamtopng" } );
}

// Without this, hardly a change would get past the checksum of its chunk: length, type, data, CRC.
static void MendChecksums( std::vector< uint8 > &vecFile )
{
	constexpr size_t k_cubSignature = 8;
	constexpr size_t k_cubField = 4;
	for ( size_t iChunk = k_cubSignature; iChunk + 3 * k_cubField <= vecFile.size(); )
	{
		uint32 cubBigEndian;
		memcpy( &cubBigEndian, &vecFile[iChunk], k_cubField );
		const size_t cubChunkData = ntohl( cubBigEndian );
		// The loop condition leaves at least 12 bytes, so this cannot wrap below zero. In a 45
		// byte file, a first chunk with 13 data bytes has 45 - 8 - 12 = 25 to fit in, and the next
		// starts at 33.
		if ( cubChunkData > vecFile.size() - iChunk - 3 * k_cubField )
			return;

		uint8 *pubType = &vecFile[iChunk + k_cubField];
		// The CRC covers type and data but not the length.
		const uint32 unCRC = htonl( crc32( 0, pubType, k_cubField + cubChunkData ) );
		memcpy( pubType + k_cubField + cubChunkData, &unCRC, k_cubField );
		iChunk += 3 * k_cubField + cubChunkData;
	}
}

static bool BReadMended( const uint8 *pubData, uint32 cubData )
{
	std::vector< uint8 > vecFile( pubData, pubData + cubData );
	MendChecksums( vecFile );
	return BMakeThumbnail( vecFile.data(), vecFile.size() );
}

static CFuzzEntry s_entry( "png", Samples, BReadMended );
