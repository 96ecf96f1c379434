#pragma once

// Scales the pixels in a buffer (pixelbuffer.h), with bilinear sampling:
//
//	int nNewWidth = 200, nNewHeight = k_nKeepAspectRatio;
//	if ( BResizeImageRGB( bufPixels, nWidth, nHeight, &nNewWidth, &nNewHeight ) )
//
// The picture keeps its aspect ratio. If the new size has another ratio, the picture is centred between bars, which are
// black in RGB and transparent in RGBA. The new width or the new height may be k_nKeepAspectRatio; it is then
// calculated, rounded down, and returned.
//
// The functions fail, and change nothing, if the buffer holds too few pixels, if the new width or height would be 0, or
// if the result would exceed k_cubMaxImage. If the buffer uses the caller's memory, it gets memory of its own.

#include "common/images/pixelbuffer.h"

inline constexpr int k_nKeepAspectRatio = -1;

bool BResizeImageRGB( CUtlBuffer &buf, int nWidth, int nHeight, int *pnNewWidth, int *pnNewHeight );

// With bPremultipliedAlpha the colours are divided by their alpha before sampling, and multiplied by it again afterwards.
bool BResizeImageRGBA( CUtlBuffer &buf, int nWidth, int nHeight, int *pnNewWidth, int *pnNewHeight, bool bPremultipliedAlpha );
