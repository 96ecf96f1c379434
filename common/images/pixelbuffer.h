#pragma once

// Uncompressed pictures in a CUtlBuffer: rows from top to bottom without padding. A pixel has the bytes red, green, blue
// and, in RGBA, alpha (255 is opaque). Width and height are passed beside the buffer. Every function that reads pixels
// checks them against the buffer: if they are not positive or the buffer holds fewer bytes, it fails and changes nothing.

#include "core0/platform.h"

class CUtlBuffer;

inline constexpr int k_cubPixelRGB = 3;
inline constexpr int k_cubPixelRGBA = 4;
inline constexpr int k_iChannelAlpha = 3;
inline constexpr uint8 k_ubAlphaOpaque = 255;

// The largest image that the decoders accept.
inline constexpr int k_nMaxImageSide = 16000;
inline constexpr int k_cubMaxImage = 100 * 1024 * 1024;

// Returns true if both sides are positive and the pixels take at most cubRoom bytes.
constexpr bool BPixelsFit( int nWidth, int nHeight, int cubPixel, int cubRoom )
{
	return nWidth > 0 && nHeight > 0 && int64( nWidth ) * nHeight <= cubRoom / cubPixel;
}

constexpr bool BIsDecodableImageSize( int nWidth, int nHeight, int cubPixel )
{
	return nWidth <= k_nMaxImageSide && nHeight <= k_nMaxImageSide && BPixelsFit( nWidth, nHeight, cubPixel, k_cubMaxImage );
}

// Returns true if the buffer holds that many pixels. Only bytes below the put position count: after writing pixels to
// Base(), call SeekPut.
bool BHoldsPixels( const CUtlBuffer &buf, int nWidth, int nHeight, int cubPixel );

// Replaces the contents of the buffer with that many uninitialised pixels, and returns them for the caller to fill.
// Returns NULL if the buffer cannot grow that far.
uint8 *AllocatePixels( CUtlBuffer &buf, int nWidth, int nHeight, int cubPixel );

// Blends RGBA pixels over a background colour 0x00BBGGRR. The buffer then holds RGB.
bool ConvertRGBAToRGBOverColor( CUtlBuffer &buf, int nWidth, int nHeight, uint32 unBackground );

// Convert RGB to opaque RGBA: in place, or into pubRGBA, which must have width x height x 4 bytes.
bool ExpandRGBBufferToRGBA( CUtlBuffer &buf, int nWidth, int nHeight );
bool ConvertRGBToRGBAImage( const CUtlBuffer &bufRGB, uint8 *pubRGBA, int nWidth, int nHeight );
