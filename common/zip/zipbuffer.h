#pragma once

// Compresses and decompresses blocks in memory: messages, manifests and cloud files. The results are those of
// common/zip/zip_helpers.h.

#include "common/zip/zip_helpers.h"

// Replaces the contents of the buffer with a ZIP archive that has one deflated member, and returns the start of the
// buffer's memory. If the buffer cannot grow far enough, asserts and returns NULL. pcubWritten may be NULL.
void *BCompressToZipArchive( const void *pSrc, uint32 cubSrc, CUtlBuffer *pbufDest, uint32 *pcubWritten );

// Decompresses gzip, zlib or the first member of a ZIP archive, recognised by the first bytes, and appends the result.
// Safe with untrusted data. After a failure the buffer may hold part of the result.
EResult EDecompressBuffer( const void *pSrc, uint32 cubSrc, CUtlBuffer *pbufDest, uint32 cubMaxOut = k_cubDecompressMax );
bool BDecompressBuffer( const void *pSrc, uint32 cubSrc, CUtlBuffer *pbufDest );

// Like BDecompressBuffer, but replaces the contents of mem, which grows as needed. Sets *pcubOut only on success.
bool BDecompressBufferToMemory( const void *pSrc, uint32 cubSrc, CUtlMemory< uint8 > &mem, uint32 *pcubOut );
