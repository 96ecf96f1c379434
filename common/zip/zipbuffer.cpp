/*
 * Moves whole blocks between memory and buffer objects, leaving the formats to the helpers.
 * Compression overwrites the buffer from its start, whereas decompression picks a helper by the
 * leading bytes and lets it append. The bool forms go through EDecompressBuffer with its default
 * limit.
 */
#include "common/zip/zipbuffer.h"

#include "core1/utlbuffer.h"

void *BCompressToZipArchive( const void *pSrc, uint32 cubSrc, CUtlBuffer *pbufDest, uint32 *pcubWritten )
{
	// If the buffer cannot grow, the archive may still fit.
	pbufDest->EnsureCapacity( CubZipArchiveRoom( cubSrc ) );
	// A room of 0 makes the call below fail instead of writing to read-only memory.
	uint32 cubRoom = pbufDest->IsReadOnly() ? 0 : pbufDest->NumAllocated();

	uint32 cubArchive;
	if ( !CompressToZipArchiveInMemory( pSrc, cubSrc, pbufDest->Base(), cubRoom, &cubArchive ) )
		return NULL;
	if ( pcubWritten )
		*pcubWritten = cubArchive;
	pbufDest->SeekPut( CUtlBuffer::SEEK_HEAD, cubArchive );
	return pbufDest->Base();
}

EResult EDecompressBuffer( const void *pSrc, uint32 cubSrc, CUtlBuffer *pbufDest, uint32 cubMaxOut )
{
	if ( !pSrc )
		return k_EResultFail;

	std::string_view input( static_cast< const char * >( pSrc ), cubSrc );
	if ( input.starts_with( "\x1F\x8B" ) )
		return EGunzipToBuffer( pSrc, cubSrc, pbufDest, cubMaxOut );
	if ( input.starts_with( "PK\x03\x04" ) )
		return EUnzipFirstMemberToBuffer( pSrc, cubSrc, pbufDest, cubMaxOut );
	if ( BBeginsLikeZlibStream( static_cast< const uint8 * >( pSrc ), cubSrc ) )
		return EInflateZlibToBufferLimited( pSrc, cubSrc, pbufDest, cubMaxOut );
	return k_EResultFail;
}

bool BDecompressBuffer( const void *pSrc, uint32 cubSrc, CUtlBuffer *pbufDest )
{
	return EDecompressBuffer( pSrc, cubSrc, pbufDest ) == k_EResultOK;
}

bool BDecompressBufferToMemory( const void *pSrc, uint32 cubSrc, CUtlMemory< uint8 > &mem, uint32 *pcubOut )
{
	CUtlBuffer buf;
	// The buffer borrows the allocation of mem, so its memory is reused. The second Swap has to
	// run after a failure too, or mem would lose its memory.
	buf.Swap( mem );
	buf.Clear();
	bool bSuccess = BDecompressBuffer( pSrc, cubSrc, &buf );
	if ( bSuccess )
		*pcubOut = buf.TellPut();
	buf.Swap( mem );
	return bSuccess;
}
