#pragma once

// Decodes image files in memory to pixels (pixelbuffer.h), and encodes pixels as JPEG. It is safe with untrusted files:
// damaged files, and images larger than k_nMaxImageSide or k_cubMaxImage, are refused. Any thread may call.
//
// A decoder replaces the contents of its buffer with the pixels. If the buffer uses the caller's memory, that must be
// large enough, and must not hold the file itself. After a failure the buffer and the size are undefined.

#include "common/images/pixelbuffer.h"

// Decodes a JPEG, PNG or TGA file. The RGB form blends transparent pixels over white.
bool ConvertImageDataToRGB( const uint8 *pubData, int cubData, CUtlBuffer &buf, int *pnWidth, int *pnHeight );
bool ConvertImageDataToRGBA( const uint8 *pubData, int cubData, CUtlBuffer &buf, int *pnWidth, int *pnHeight );

// These read only the header. They also succeed for an image that is too large to decode.
bool BGetJpegImageSize( const uint8 *pubData, int cubData, int *pnWidth, int *pnHeight );
bool BGetPNGImageSize( const uint8 *pubData, int cubData, int *pnWidth, int *pnHeight );

// *pcubConsumed becomes the size of the image data, or 0 after a failure; the pointer may be NULL. The 2-byte end marker
// may or may not be counted, so cubData can be larger by 2 even if nothing follows the image.
bool ConvertJpegToRGB( const uint8 *pubData, int cubData, CUtlBuffer &buf, int *pnWidth, int *pnHeight, int *pcubConsumed );
bool ConvertJpegToRGBA( const uint8 *pubData, int cubData, CUtlBuffer &buf, int *pnWidth, int *pnHeight, int *pcubConsumed );

// Decodes every colour type and depth; 16-bit channels keep their high byte. Prints a warning that says what is wrong
// with a damaged file.
bool ConvertPNGToRGBA( const uint8 *pubData, int cubData, CUtlBuffer &buf, int *pnWidth, int *pnHeight );

// Write a baseline JPEG with a quality from 0 to 100. The first replaces the file and creates missing folders; the second
// appends to the buffer. If not everything could be written, they return false, and the incomplete data stays.
bool ConvertRGBToJpegFile( const char *pchFileName, int nQuality, int nWidth, int nHeight, const CUtlBuffer &bufRGB );
bool ConvertRGBToJpegBuffer( CUtlBuffer *pbufOut, int nQuality, int nWidth, int nHeight, const CUtlBuffer &bufRGB );
