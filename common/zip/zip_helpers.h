#pragma once

// Compresses and decompresses deflate data in a known format: raw, zlib, gzip, or a ZIP archive with one member. If the format is
// not known, use EDecompressBuffer (common/zip/zipbuffer.h).
//
// The output is appended at the buffer's put position, and stays there after a failure. The buffer grows with the actual data,
// never by a size that the input claims. Any thread may call these functions. The results:
//
//   k_EResultOK
//   k_EResultFail               malformed or truncated data, or no memory
//   k_EResultInvalidParameter   a NULL pointer with a size, or a level above 9
//   k_EResultLimitExceeded      the content is larger than cubMaxOut, or than the caller's memory under the buffer
//   k_EResultDataCorrupted      the content does not match its checksum or its size field

#include "core1/utlmemory.h"
#include "public/tavoktypes.h"

class CUtlBuffer;

// The limit of the functions without cubMaxOut: the largest size of a buffer.
constexpr uint32 k_cubDecompressMax = 0x7FFFFFFF;

// Levels run from 0 (stored) to 9 (smallest).
EResult ECompressDeflateRaw( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf, uint32 nLevel );
EResult ECompressDeflateZlib( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf, uint32 nLevel );
EResult ECompressGzip( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf, uint32 nLevel );

// The result for an unsupported compression method: asserts and returns k_EResultFail.
EResult ECompressionNotSupported();

// With a limit of 0, these fail even for an empty stream. Bytes behind the end of the stream are ignored.
EResult EInflateRawToBuffer( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf, uint32 cubMaxOut );
EResult EInflateZlibToBufferLimited( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf, uint32 cubMaxOut );
EResult EInflateZlibToBuffer( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf );

// Whether the first two bytes are a valid zlib header.
bool BBeginsLikeZlibStream( const uint8 *pubData, uint32 cubData );

// Returns the size of a gzip header, and the size and CRC of the content from the last eight bytes of the input. Each output
// pointer may be NULL. Returns false if the data is not a gzip member.
bool BParseGzipHeader( const uint8 *pData, uint32 cubData, uint32 *pcubHeader, uint32 *pcubUncompressed, uint32 *pCRC );

// The input must be exactly one gzip member with content. An empty member, or bytes behind the member, give
// k_EResultDataCorrupted.
EResult EGunzipToBuffer( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf, uint32 cubMaxOut );

// Whether the data is a valid gzip member without content.
bool BIsEmptyGzip( const void *pSrc, uint32 cubSrc );

// Extracts the first member of an archive. Any damage gives k_EResultFail, even a wrong CRC. After a failure, the put position is
// the same as before.
EResult EUnzipFirstMemberToBuffer( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf, uint32 cubMaxOut );

// Writes a ZIP archive with one member, "z", that contains the compressed source. Returns pDest. If the archive does not fit,
// asserts and returns NULL. pcubWritten may be NULL.
void *CompressToZipArchiveInMemory( const void *pSrc, uint32 cubSrc, void *pDest, uint32 cubDest, uint32 *pcubWritten );

// Like CompressToZipArchiveInMemory, but writes to the start of mem, which first grows to CubZipArchiveRoom.
void *CompressToZipArchiveUtlMemory( const void *pSrc, uint32 cubSrc, CUtlMemory< uint8 > &mem, uint32 *pcubWritten );

// Returns a size that is large enough for the archive of any cubSrc bytes, even if they cannot be compressed.
int CubZipArchiveRoom( uint32 cubSrc );

// Converts the first member of an archive to gzip, without compressing it again. The member must be compressed with deflate.
bool BConvertZipToGzip( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf );
