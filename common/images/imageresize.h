#pragma once

// Scales the pixels in a buffer (pixelbuffer.h) by bilinear sampling. The picture keeps its aspect ratio: it lies
// in the middle of the new size, between bars of zero bytes, which are black in RGB and transparent in RGBA.
//
// One of *pnNewWidth and *pnNewHeight may be -1, and becomes the length that keeps the ratio, rounded down. The
// result lies in new memory of the buffer's own, so a caller's block under it is only read. False, with nothing
// changed, when the buffer lacks pixels, a side would be 0, or the result would exceed k_cubMaxImage.

#include "common/images/pixelbuffer.h"

inline constexpr int k_nKeepAspectRatio = -1;

bool BResizeImageRGB( CUtlBuffer &buf, int nWidth, int nHeight, int *pnNewWidth, int *pnNewHeight );

// Premultiplied colours are sampled as straight ones, and multiplied by their new alpha afterwards.
bool BResizeImageRGBA( CUtlBuffer &buf, int nWidth, int nHeight, int *pnNewWidth, int *pnNewHeight, bool bPremultipliedAlpha );
