#pragma once

// Reads and writes true-colour TGA files with 24 or 32 bits per pixel, plain or run-length encoded. For other kinds of
// TGA files the readers print a message and fail. Note that they take the byte count before the data. The pointers for
// width, height and byte count may be NULL.

#include "core0/platform.h"

// Reads only the header. Also succeeds for an image that is too large to decode.
bool BGetTGAImageSize( int cubData, const uint8 *pubData, int *pnWidth, int *pnHeight );

// Decodes to RGBA, within the limits of pixelbuffer.h. The caller frees *ppubRGBA with delete[]. After a failure
// *ppubRGBA is unchanged.
bool LoadTGA( int cubData, const uint8 *pubData, uint8 **ppubRGBA, int *pcubRGBA, int *pnWidth, int *pnHeight );

// Writes a plain file with 32 bits per pixel. The pixels must already be in the file's order: blue, green, red, alpha,
// and the bottom row first. Returns false if not everything could be written.
bool WriteTGA( const char *pchFileName, const uint8 *pubPixels, int nWidth, int nHeight );

// Return the little-endian number at the cursor, and move the cursor past it. They do not check for the end of the data.
int16 ReadLittleInt16( const uint8 *&pubCursor );
int32 ReadLittleInt32( const uint8 *&pubCursor );
