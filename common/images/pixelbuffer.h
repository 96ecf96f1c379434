#pragma once

// Pictures as plain pixels in a CUtlBuffer: rows from top to bottom with nothing between them, each pixel red,
// green, blue and, in RGBA, alpha (255 is opaque). The size travels beside the buffer and is never taken on
// trust: whoever reads pixels fails, and changes nothing, unless both sides are positive and the bytes are there.

#include "core0/platform.h"

class CUtlBuffer;

inline constexpr int k_cubPixelRGB = 3;
inline constexpr int k_cubPixelRGBA = 4;
inline constexpr int k_iChannelAlpha = 3;
inline constexpr uint8 k_ubAlphaOpaque = 255;

// What a decoder accepts, both bounds included.
inline constexpr int k_nMaxImageSide = 16000;
inline constexpr int k_cubMaxImage = 100 * 1024 * 1024;

// Whether there is at least one pixel, and all of them take at most cubRoom bytes.
constexpr bool BPixelsFit( int nWidth, int nHeight, int cubPixel, int cubRoom )
{
	return nWidth > 0 && nHeight > 0 && int64( nWidth ) * nHeight <= cubRoom / cubPixel;
}

constexpr bool BIsDecodableImageSize( int nWidth, int nHeight, int cubPixel )
{
	return nWidth <= k_nMaxImageSide && nHeight <= k_nMaxImageSide && BPixelsFit( nWidth, nHeight, cubPixel, k_cubMaxImage );
}

// Only the buffer's data counts, not its spare room: pixels copied to Base() need a SeekPut behind them.
bool BHoldsPixels( const CUtlBuffer &buf, int nWidth, int nHeight, int cubPixel );

// Empties the buffer and makes it hold that many pixels, which the caller fills in. NULL when there is no room.
uint8 *AllocatePixels( CUtlBuffer &buf, int nWidth, int nHeight, int cubPixel );

// Blends RGBA over a background of 0x00BBGGRR, and leaves RGB in its place.
bool ConvertRGBAToRGBOverColor( CUtlBuffer &buf, int nWidth, int nHeight, uint32 unBackground );

// RGB to opaque RGBA: in place, or into the caller's width x height x 4 bytes.
bool ExpandRGBBufferToRGBA( CUtlBuffer &buf, int nWidth, int nHeight );
bool ConvertRGBToRGBAImage( const CUtlBuffer &bufRGB, uint8 *pubRGBA, int nWidth, int nHeight );
