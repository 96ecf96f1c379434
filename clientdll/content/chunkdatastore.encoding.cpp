// The stored form of a chunk: a ZIP archive with one member, inside an AES envelope. The work is done in scratch memory,
// and the caller's memory is written only once nothing can fail any more.

#include "clientdll/content/chunkdatastore.h"

#include "common/crypto/crypto.h"
#include "common/zip/zip_helpers.h"

namespace
{
// Usual chunks have 1 MiB. Scratch memory that a far larger one has grown is not kept.
constexpr int k_cubScratchKept = 4 * 1024 * 1024;

// Lends the calling thread's scratch buffers, empty. Keeping them saves the page faults of a fresh block for each chunk.
class CScratch
{
public:
	~CScratch()
	{
		for ( CUtlBuffer *pBuf : { &m_bufArchive, &m_bufResult } )
			pBuf->NumAllocated() > k_cubScratchKept ? pBuf->Purge() : pBuf->Clear();
	}

	CUtlBuffer &m_bufArchive = s_rgBuffers[0];
	CUtlBuffer &m_bufResult = s_rgBuffers[1];

private:
	static inline thread_local CUtlBuffer s_rgBuffers[2];
};

uint8 *BaseOf( CUtlBuffer &buf )
{
	return static_cast< uint8 * >( buf.Base() );
}

// Returns cubResult, or 0 if the memory cannot grow.
uint32 CopyResult( const void *pubResult, uint32 cubResult, CUtlMemory< uint8 > *pData )
{
	if ( cubResult == 0 || !pData->BTryEnsureCapacity( cubResult ) )
		return 0;
	memcpy( pData->Base(), pubResult, cubResult );
	return cubResult;
}

// Like CopyResult, but swaps the two memory blocks, without a copy, if the result fills more than half of its block.
uint32 MoveResult( CUtlBuffer &bufResult, CUtlMemory< uint8 > *pData )
{
	const int cubResult = bufResult.TellPut();
	if ( cubResult <= bufResult.NumAllocated() / 2 || pData->IsExternallyAllocated() )
		return CopyResult( bufResult.Base(), cubResult, pData );
	bufResult.Swap( *pData );
	return cubResult;
}

// Encode and Decode return the new size, or 0 on failure. Without a key they only compress or decompress.
uint32 Encode( const uint8 *pubKey, uint32 cubOriginal, CUtlMemory< uint8 > *pData )
{
	if ( cubOriginal == 0 || cubOriginal > k_cubChunkOriginalMax || cubOriginal > uint32( pData->Count() ) )
		return 0;

	CScratch scratch;
	const uint32 cubRoom = cubOriginal + cubOriginal / 1000 + 1024;
	if ( !scratch.m_bufArchive.EnsureCapacity( CCrypto::GetSymmetricEncryptedSize( cubRoom ) ) )
		return 0;
	uint8 *pubArchive = BaseOf( scratch.m_bufArchive );
	uint32 cubArchive;
	if ( !CompressToZipArchiveInMemory( pData->Base(), cubOriginal, pubArchive, cubRoom, &cubArchive ) )
		return 0;

	uint32 cubStored = pubKey ? CCrypto::GetSymmetricEncryptedSize( cubArchive ) : cubArchive;
	if ( pubKey && !CCrypto::SymmetricEncrypt( pubArchive, cubArchive, pubArchive, &cubStored, pubKey, CDepotKey::k_cubKey ) )
		return 0;
	return CopyResult( pubArchive, cubStored, pData );
}

uint32 Decode( const uint8 *pubKey, uint32 cubOriginalHint, uint32 cubStored, CUtlMemory< uint8 > *pData )
{
	if ( cubStored == 0 || cubStored > k_cubChunkStoredMax || cubStored > uint32( pData->Count() ) )
		return 0;

	CScratch scratch;
	const uint8 *pubArchive = pData->Base();
	uint32 cubArchive = cubStored;
	if ( pubKey )
	{
		if ( !scratch.m_bufArchive.EnsureCapacity( cubStored ) ||
			!CCrypto::SymmetricDecrypt(
				pData->Base(), cubStored, BaseOf( scratch.m_bufArchive ), &cubArchive, pubKey, CDepotKey::k_cubKey ) )
			return 0;
		pubArchive = BaseOf( scratch.m_bufArchive );
	}

	// A block that grew while it is filled would be copied.
	if ( cubOriginalHint > uint32( scratch.m_bufResult.NumAllocated() ) && cubOriginalHint <= k_cubScratchKept )
	{
		scratch.m_bufResult.Purge();
		if ( !scratch.m_bufResult.EnsureCapacity( cubOriginalHint ) )
			return 0;
	}
	if ( EUnzipFirstMemberToBuffer( pubArchive, cubArchive, &scratch.m_bufResult, k_cubChunkOriginalMax ) != k_EResultOK )
		return 0;
	return MoveResult( scratch.m_bufResult, pData );
}
}  // namespace

void CChunkDataStore::SetEncryptionKey( const uint8 *pubKey, uint32 cubKey )
{
	AssertOrReturn( cubKey > 0 );
	m_key.Set( pubKey, cubKey );
}

bool CChunkDataStore::CompressAndEncryptChunk( ChunkData_t *pChunk ) const
{
	ChunkIndexEntry_t &index = pChunk->m_Index;
	if ( index.m_uStoredSize == 0 && ( m_key.Get() || !m_bEncrypted ) )
		index.m_uStoredSize = Encode( m_bEncrypted ? m_key.Get() : NULL, index.m_uOriginalSize, &pChunk->m_Data );
	return index.m_uStoredSize != 0;
}

bool CChunkDataStore::DecryptAndDecompressChunk( ChunkData_t *pChunk ) const
{
	ChunkIndexEntry_t &index = pChunk->m_Index;
	if ( index.m_uStoredSize == 0 )
		return true;
	if ( m_bEncrypted && !m_key.Get() )
		return false;

	const uint32 cubOriginal =
		Decode( m_bEncrypted ? m_key.Get() : NULL, index.m_uOriginalSize, index.m_uStoredSize, &pChunk->m_Data );
	if ( cubOriginal == 0 )
		return false;
	Assert( index.m_uOriginalSize == 0 || index.m_uOriginalSize == cubOriginal );
	index.m_uOriginalSize = cubOriginal;
	index.m_uStoredSize = 0;
	return true;
}

uint32 CChunkDataStore::DecryptAndUnzipToBuffer(
	const CUtlBuffer &bufKey, uint32 cubOriginalHint, uint32 cubStored, CUtlMemory< uint8 > *pData )
{
	CDepotKey key;
	key.Set( bufKey.Base(), bufKey.TellMaxPut() );
	return key.Get() || bufKey.TellMaxPut() == 0 ? Decode( key.Get(), cubOriginalHint, cubStored, pData ) : 0;
}
