#pragma once

// Deflate and its three wrappings (zlib, gzip, a ZIP archive of one member), for a caller that knows which
// one it has. common/zip/zipbuffer.h takes whichever comes.
//
// Output is appended at the buffer's put position, and what was appended before a failure stays there. The
// buffer grows as data really comes, never by a size that the input claims. Any thread may call. The results:
//
//   k_EResultOK
//   k_EResultFail               malformed or truncated data, or no memory
//   k_EResultInvalidParameter   bytes at a null pointer, or a level above 9
//   k_EResultLimitExceeded      more content than cubMaxOut, or than a buffer over the caller's memory holds
//   k_EResultDataCorrupted      the content disagrees with its checksum or its stated size

#include "core1/utlmemory.h"
#include "public/tavoktypes.h"

class CUtlBuffer;

// The limit of the forms that take none: the most that a buffer can count.
constexpr uint32 k_cubDecompressMax = 0x7FFFFFFF;

// Levels run from 0 (stored) to 9 (smallest).
EResult ECompressDeflateRaw( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf, uint32 nLevel );
EResult ECompressDeflateZlib( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf, uint32 nLevel );
EResult ECompressGzip( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf, uint32 nLevel );

// The result for an unsupported compression method: asserts and returns k_EResultFail.
EResult ECompressionNotSupported();

// A limit of 0 refuses every stream, an empty one too. Bytes behind the stream's end are ignored.
EResult EInflateRawToBuffer( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf, uint32 cubMaxOut );
EResult EInflateZlibToBufferLimited( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf, uint32 cubMaxOut );
EResult EInflateZlibToBuffer( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf );

// Whether the first two bytes name deflate and pass their own check.
bool BBeginsLikeZlibStream( const uint8 *pubData, uint32 cubData );

// Where the deflate data of a gzip member begins, and what the input's last eight bytes say of the content.
// Each output may be null.
bool BParseGzipHeader( const uint8 *pData, uint32 cubData, uint32 *pcubHeader, uint32 *pcubUncompressed, uint32 *pCRC );

// Exactly one member that is not empty: an empty one, or anything behind the first, counts as corruption.
EResult EGunzipToBuffer( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf, uint32 cubMaxOut );

// True for a well-formed gzip member that holds no bytes.
bool BIsEmptyGzip( const void *pSrc, uint32 cubSrc );

// The member of the archive's first directory entry, whatever its name. Every kind of damage, a wrong CRC
// too, is k_EResultFail, and after any failure the put position is where it was.
EResult EUnzipFirstMemberToBuffer( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf, uint32 cubMaxOut );

// Writes a ZIP archive whose one member, "z", is the source deflated, and answers pDest. An archive that does
// not fit is reported by an assertion and answers NULL. pcubWritten may be null.
void *CompressToZipArchiveInMemory( const void *pSrc, uint32 cubSrc, void *pDest, uint32 cubDest, uint32 *pcubWritten );

// The same at the start of mem, after growing it to CubZipArchiveRoom.
void *CompressToZipArchiveUtlMemory( const void *pSrc, uint32 cubSrc, CUtlMemory< uint8 > &mem, uint32 *pcubWritten );

// Enough room for the archive of any cubSrc bytes, even if they do not compress.
int CubZipArchiveRoom( uint32 cubSrc );

// The archive's first member, which must be deflated, as a gzip member. Nothing is compressed again.
bool BConvertZipToGzip( const void *pSrc, uint32 cubSrc, CUtlBuffer *pBuf );
