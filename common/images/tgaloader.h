#pragma once

// True-colour TGA files of 24 or 32 bits a pixel, plain or run-length encoded. The readers take the byte count
// before the data, and say on the console why a file of another kind is refused. Their pointers for the width, the
// height and the byte count may be NULL.

#include "core0/platform.h"

// Reads the header alone, and also tells a size that cannot be decoded.
bool BGetTGAImageSize( int cubData, const uint8 *pubData, int *pnWidth, int *pnHeight );

// Decodes to RGBA within the limits of pixelbuffer.h, in a new array that the caller frees with delete[].
// A failure leaves *ppubRGBA alone.
bool LoadTGA( int cubData, const uint8 *pubData, uint8 **ppubRGBA, int *pcubRGBA, int *pnWidth, int *pnHeight );

// A plain file of 32 bits a pixel. The pixels go into it as they are, so they must be in its order: blue, green,
// red, alpha, and the bottom row first. False unless all of it was written.
bool WriteTGA( const char *pchFileName, const uint8 *pubPixels, int nWidth, int nHeight );

// For walking a file's fields: each answers the little-endian number at the cursor, and moves the cursor behind it.
// The caller knows that the bytes are there.
int16 ReadLittleInt16( const uint8 *&pubCursor );
int32 ReadLittleInt32( const uint8 *&pubCursor );
