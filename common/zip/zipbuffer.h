#pragma once

// Shrinks a block of bytes and restores it: what messages, manifests and cloud files go through. Results and
// rules are those of common/zip/zip_helpers.h.

#include "common/zip/zip_helpers.h"

// Overwrites the buffer from its first byte with a ZIP archive of one deflated member, puts the put position
// behind it and answers the buffer's base. NULL, and an assertion, when the archive fits neither
// CubZipArchiveRoom nor what the buffer had allocated before. pcubWritten may be null.
void *BCompressToZipArchive( const void *pSrc, uint32 cubSrc, CUtlBuffer *pbufDest, uint32 *pcubWritten );

// Appends the content of a gzip member, a ZIP archive's first member or a zlib stream, told apart by their
// first bytes. Safe on any input, and never asserts. Discard the buffer on any answer but k_EResultOK.
EResult EDecompressBuffer( const void *pSrc, uint32 cubSrc, CUtlBuffer *pbufDest, uint32 cubMaxOut = k_cubDecompressMax );
bool BDecompressBuffer( const void *pSrc, uint32 cubSrc, CUtlBuffer *pbufDest );

// The same into the start of mem, which grows as needed. *pcubOut is set on success only.
bool BDecompressBufferToMemory( const void *pSrc, uint32 cubSrc, CUtlMemory< uint8 > &mem, uint32 *pcubOut );
