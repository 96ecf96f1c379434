#pragma once

// What the entries for JPEG, PNG and TGA share.

#include "common/images/imageresize.h"
#include "common/images/jpegloader_common.h"
#include "core0/dbg.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/pictures.h"
#include "tests/support/process.h"

// One small picture, as each of the commands writes it.
inline std::vector< std::string > ImageSamples( int cChannels, std::initializer_list< const char * > commands )
{
	std::vector< std::string > vecSamples;
	for ( const char *pchCommand : commands )
		vecSamples.push_back( OutputOf( pchCommand, TestPicture( 21, 17, cChannels ).ToNetpbm() ) );
	return vecSamples;
}

// The road of an imported screenshot: recognised, decoded, and scaled to a thumbnail.
inline bool BMakeThumbnail( const uint8 *pubData, uint32 cubData )
{
	CUtlBuffer buf;
	int nWidth, nHeight;
	if ( !ConvertImageDataToRGB( pubData, cubData, buf, &nWidth, &nHeight ) )
		return false;
	if ( buf.TellPut() != nWidth * nHeight * k_cubPixelRGB )
		Error( "%d bytes for %d x %d pixels\n", buf.TellPut(), nWidth, nHeight );

	int nNewWidth = 12;
	int nNewHeight = 9;
	return BResizeImageRGB( buf, nWidth, nHeight, &nNewWidth, &nNewHeight );
}
