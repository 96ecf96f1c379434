/*
 * Checks, allocates and converts pixels in a CUtlBuffer. The conversions work in place, so their
 * direction matters: shrinking to RGB goes from the first pixel to the last, growing to RGBA from
 * the last to the first. Afterwards the size of the data is set to match the new format.
 */
#include "common/images/pixelbuffer.h"

#include "core1/utlbuffer.h"
#include "core1/zprofscope.h"

#include <algorithm>

// Sets the size of the data in the buffer, without changing its bytes.
static void KeepFirstBytes( CUtlBuffer &buf, int cub )
{
	buf.CopyBuffer( buf.Base(), cub );
}

bool BHoldsPixels( const CUtlBuffer &buf, int nWidth, int nHeight, int cubPixel )
{
	return BPixelsFit( nWidth, nHeight, cubPixel, std::min( buf.TellMaxPut(), buf.NumAllocated() ) );
}

uint8 *AllocatePixels( CUtlBuffer &buf, int nWidth, int nHeight, int cubPixel )
{
	// The limit of INT32_MAX keeps the int product below from overflowing.
	if ( buf.IsReadOnly() || !BPixelsFit( nWidth, nHeight, cubPixel, INT32_MAX ) )
		return NULL;

	const int cubPixels = nWidth * nHeight * cubPixel;
	buf.Clear();
	if ( !buf.EnsureCapacity( cubPixels ) )
		return NULL;
	// Makes the pixels count for BHoldsPixels, although the caller has yet to fill them.
	buf.SeekPut( CUtlBuffer::SEEK_HEAD, cubPixels );
	return static_cast< uint8 * >( buf.Base() );
}

// Uses integers, so that a colour blended over itself does not change.
static uint8 Blend( uint32 unFront, uint32 unBack, uint32 unAlpha )
{
	// The weights add up to 255: front 200 over back 255 at alpha 128 gives (25600 + 32385) / 255
	// = 227.
	return ( unAlpha * unFront + ( k_ubAlphaOpaque - unAlpha ) * unBack ) / k_ubAlphaOpaque;
}

bool ConvertRGBAToRGBOverColor( CUtlBuffer &buf, int nWidth, int nHeight, uint32 unBackground )
{
	if ( buf.IsReadOnly() || !BHoldsPixels( buf, nWidth, nHeight, k_cubPixelRGBA ) )
		return false;

	const int cPixels = nWidth * nHeight;
	uint8 *pubPixels = static_cast< uint8 * >( buf.Base() );
	for ( int iPixel = 0; iPixel < cPixels; iPixel++ )
	{
		const uint8 *pubFrom = pubPixels + iPixel * k_cubPixelRGBA;
		uint8 *pubTo = pubPixels + iPixel * k_cubPixelRGB;
		// Read before the writes below. The target, at 3 bytes per pixel, never gets ahead of the
		// source, at 4, so no unread pixel is overwritten.
		const uint8 ubAlpha = pubFrom[k_iChannelAlpha];
		// Red is the lowest byte of the background colour.
		pubTo[0] = Blend( pubFrom[0], uint8( unBackground ), ubAlpha );
		pubTo[1] = Blend( pubFrom[1], uint8( unBackground >> 8 ), ubAlpha );
		pubTo[2] = Blend( pubFrom[2], uint8( unBackground >> 16 ), ubAlpha );
	}
	KeepFirstBytes( buf, cPixels * k_cubPixelRGB );
	return true;
}

bool ExpandRGBBufferToRGBA( CUtlBuffer &buf, int nWidth, int nHeight )
{
	if ( buf.IsReadOnly() || !BHoldsPixels( buf, nWidth, nHeight, k_cubPixelRGB ) ||
		!BPixelsFit( nWidth, nHeight, k_cubPixelRGBA, INT32_MAX ) )
		return false;

	const int cubRGBA = nWidth * nHeight * k_cubPixelRGBA;
	// Comes before Base() is read below, because growing may move the memory.
	if ( !buf.EnsureCapacity( cubRGBA ) )
		return false;
	ConvertRGBToRGBAImage( buf, static_cast< uint8 * >( buf.Base() ), nWidth, nHeight );
	KeepFirstBytes( buf, cubRGBA );
	return true;
}

bool ConvertRGBToRGBAImage( const CUtlBuffer &bufRGB, uint8 *pubRGBA, int nWidth, int nHeight )
{
	ZPROF_SCOPE( "ConvertRGBToRGBAImage", TavokUI );
	if ( !BHoldsPixels( bufRGB, nWidth, nHeight, k_cubPixelRGB ) )
		return false;

	// Goes from the last pixel to the first, so that both pictures may start at the same address.
	const uint8 *pubRGB = static_cast< const uint8 * >( bufRGB.Base() );
	// The test happens before the decrement, so the unsigned index covers the last pixel down to 0
	// and then stops.
	for ( size_t iPixel = nWidth * nHeight; iPixel-- > 0; )
	{
		const uint8 *pubFrom = pubRGB + iPixel * k_cubPixelRGB;
		// The copy is needed in place: pixel 1 is read from bytes 3 to 5 and written to bytes 4 to
		// 7.
		const uint8 rgubPixel[] = { pubFrom[0], pubFrom[1], pubFrom[2], k_ubAlphaOpaque };
		memcpy( pubRGBA + iPixel * k_cubPixelRGBA, rgubPixel, k_cubPixelRGBA );
	}
	return true;
}
