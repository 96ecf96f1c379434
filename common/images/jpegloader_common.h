#pragma once

// Image files in memory to pixels (pixelbuffer.h), and pixels to JPEG. The files may come from anywhere: a
// damaged one, or one beyond k_nMaxImageSide or k_cubMaxImage, is refused. Nothing is kept between calls, and any
// thread may make them.
//
// A decoder replaces what its buffer held by exactly the pixels; over a caller's block it decodes straight into
// that, and fails when it is too small. So the file must not lie in that buffer. After a failure the buffer and
// the size hold nothing of use.

#include "common/images/pixelbuffer.h"

// JPEG, else PNG, else TGA, by the first header that is recognised. In RGB, what was transparent is blended over white.
bool ConvertImageDataToRGB( const uint8 *pubData, int cubData, CUtlBuffer &buf, int *pnWidth, int *pnHeight );
bool ConvertImageDataToRGBA( const uint8 *pubData, int cubData, CUtlBuffer &buf, int *pnWidth, int *pnHeight );

// These read the header alone, and also tell a size that is too large to decode.
bool BGetJpegImageSize( const uint8 *pubData, int cubData, int *pnWidth, int *pnHeight );
bool BGetPNGImageSize( const uint8 *pubData, int cubData, int *pnWidth, int *pnHeight );

// pcubConsumed, which may be NULL, tells where the image data ended, and is 0 after a failure. It may or may
// not count the end marker: a file with nothing behind its picture has 0 or 2 bytes left over.
bool ConvertJpegToRGB( const uint8 *pubData, int cubData, CUtlBuffer &buf, int *pnWidth, int *pnHeight, int *pcubConsumed );
bool ConvertJpegToRGBA( const uint8 *pubData, int cubData, CUtlBuffer &buf, int *pnWidth, int *pnHeight, int *pcubConsumed );

// Every colour type and depth; channels of 16 bits keep their high byte. What is wrong with a file is a warning.
bool ConvertPNGToRGBA( const uint8 *pubData, int cubData, CUtlBuffer &buf, int *pnWidth, int *pnHeight );

// A baseline JPEG of quality 0 to 100: in place of the file, whose folders are made, or at the buffer's put
// position. False unless all of it was written; the part that was stays there.
bool ConvertRGBToJpegFile( const char *pchFileName, int nQuality, int nWidth, int nHeight, const CUtlBuffer &bufRGB );
bool ConvertRGBToJpegBuffer( CUtlBuffer *pbufOut, int nQuality, int nWidth, int nHeight, const CUtlBuffer &bufRGB );
