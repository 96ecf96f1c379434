#pragma once

// A chunk store holds chunks of one depot in the form in which servers deliver them: zipped, then encrypted with the
// depot's key. Preloads, backups and depot builds are chunk stores. A store is two files (see docs/formats.md): the
// data file ".csd", to which chunks are only appended, and the index ".csm".
//
//	if ( !store.BOpenFileForWriting( pchPath, unDepotID, true ) )
//		return false;
//	if ( !store.BWriteChunkAsync( pChunk ) )
//		delete pChunk;
//	...
//	bool bAllWritten = true;
//	m_cubInFlight -= store.ProcessCompletedWrites( true, &bAllWritten );  // every frame
//
// A chunk enters the index file only after its bytes are written. So a store whose process was killed is still valid,
// and can be continued. The store never checks a chunk against its digest.
//
// A store is for one thread at a time, except where a function says otherwise.

#include "clientdll/content/depotkey.h"
#include "core1/checksum_sha1.h"
#include "core1/filedescriptor.h"
#include "core1/utlbuffer.h"
#include "core1/utlhashmap.h"
#include "public/core1/utlstring.h"
#include "public/tavoktypes.h"

#include <memory>
#include <optional>

class IAsyncFileIOHandler;

// No chunk is larger than these. Sizes in an index or a manifest are not checked: compare them before you allocate.
constexpr uint32 k_cubChunkOriginalMax = 64 * 1024 * 1024;
constexpr uint32 k_cubChunkStoredMax = k_cubChunkOriginalMax + 128 * 1024;

#pragma pack( push, 4 )
struct ChunkIndexEntry_t
{
	// The number of bytes in the data file, or in ChunkData_t::m_Data.
	uint32 GetDataSize() const { return m_uStoredSize ? m_uStoredSize : m_uOriginalSize; }

	uint64 m_uOffset = 0;        // in the data file
	uint32 m_uOriginalSize = 0;  // 0 if not known
	uint32 m_uStoredSize = 0;    // 0 if the bytes are the original ones, neither zipped nor encrypted
};
#pragma pack( pop )
static_assert( sizeof( ChunkIndexEntry_t ) == 16 );

struct ChunkData_t
{
	CSHA m_SHA;  // of the original bytes
	ChunkIndexEntry_t m_Index;
	CUtlMemory< uint8 > m_Data;  // may be larger than m_Index.GetDataSize()
};

class CChunkDataStore
{
public:
	CChunkDataStore();
	~CChunkDataStore();  // closes

	// The path of a store's data file: "FOLDER/DEPOT_depotcache_PART.csd".
	static void BuildDataFileName( const char *pchFolder, DepotId_t unDepotID, uint32 unPart, CUtlString *pstrPath );

	// Both take the data file's path, and first close what is open. They fail if the index belongs to another depot.
	// errno then tells the reason.
	//
	// With bIndexOnly the data file is not opened, and BReadChunk fails.
	[[nodiscard]] bool BOpenFileForReading( const char *pchPath, DepotId_t unDepotID, bool bIndexOnly = false );

	// Creates the store and its folders, or continues an existing store. bEncrypted applies only to a new one.
	[[nodiscard]] bool BOpenFileForWriting( const char *pchPath, DepotId_t unDepotID, bool bEncrypted );

	// Blocks until the posted writes are done. Returns false if one of those failed. The key and the name stay.
	bool Close();
	void CloseAndDeleteFiles();

	bool BIsOpenForWriting() const { return m_pFileIO != nullptr; }
	bool BIsEncrypted() const { return m_bEncrypted; }
	const char *GetDataFileName() const { return m_strChunkDataFile.Get(); }  // absolute

	// The index includes chunks whose write is posted. In a store that is open for reading, iChunk runs from 0 to the
	// count without gaps, in the order of writing. The outputs may be NULL.
	int GetChunkCount() const { return m_mapIndex.Count(); }
	bool BFindChunk( const CSHA &sha, ChunkIndexEntry_t *pEntry = NULL ) const;
	bool BGetChunkByIndex( int iChunk, ChunkIndexEntry_t *pEntry, CSHA *pSHA ) const;

	// Looks pChunk->m_SHA up, and fills in the index entry and the stored bytes. Blocks.
	[[nodiscard]] bool BReadChunk( ChunkData_t *pChunk ) const;

	// Takes over a chunk from `new` and returns true; or returns false, and the caller keeps it. Its offset must be 0,
	// and it must have bytes. A chunk that is in the store already is not written again, but counts as posted and retired
	// like any other.
	[[nodiscard]] bool BWriteChunkAsync( ChunkData_t *pChunk );

	// BWriteChunkAsync for a downloaded chunk, whose original size is not known. It takes the memory and leaves it empty.
	[[nodiscard]] bool BWriteStoredChunkAsync( const CSHA &sha, uint32 cubStored, CUtlMemory< uint8 > *pData );

	// Retires all finished writes, or at most one, and returns the sum of their data sizes. If one failed, its chunk is
	// removed from the index and *pbAllSucceeded becomes false; otherwise that flag is not touched. It may be NULL.
	uint64 ProcessCompletedWrites( bool bAll, bool *pbAllSucceeded );

	// Whether ProcessCompletedWrites has anything to retire. The main loop is woken when a write finishes.
	bool BHasCompletedWrites() const;

	// The data sizes of the chunks that are posted and not yet retired.
	uint64 GetPostedWriteBytes() const { return m_unPostedWriteBytes; }

	// The depot's key, for the two functions below.
	void SetEncryptionKey( const uint8 *pubKey, uint32 cubKey );

	// These convert a chunk between its original and its stored form, in place, and do nothing if it has that form
	// already. They fail without a key, unless the store was created without encryption. After a failure the chunk is
	// unchanged. Several threads may call them at once.
	[[nodiscard]] bool CompressAndEncryptChunk( ChunkData_t *pChunk ) const;
	[[nodiscard]] bool DecryptAndDecompressChunk( ChunkData_t *pChunk ) const;

	// Replaces cubStored stored bytes with the original ones, growing the memory, and returns their number. An empty key
	// skips the decryption. The size comes from the archive, so cubOriginalHint may be 0. On failure it returns 0 and leaves the
	// memory as it was, so that another key can be tried. Several threads may call it at once.
	[[nodiscard]] static uint32 DecryptAndUnzipToBuffer(
		const CUtlBuffer &bufKey, uint32 cubOriginalHint, uint32 cubStored, CUtlMemory< uint8 > *pData );

	void Validate( CValidator &validator, const char *pchName );

private:
	bool BSetPaths( const char *pchPath );
	bool BLoadIndex( DepotId_t unDepotID, std::optional< int64 > cubDataFile );
	bool BPrepareForWriting( DepotId_t unDepotID );
	bool BRewriteIndex( DepotId_t unDepotID );
	bool BAppendToIndexFile( const ChunkData_t &chunk );

	CUtlString m_strChunkDataFile;
	CUtlString m_strIndexFile;
	bool m_bEncrypted = true;
	CDepotKey m_key;
	CUtlHashMap< CSHA, ChunkIndexEntry_t > m_mapIndex;
	std::optional< CFileDescriptor > m_fdData;

	// These are in use while the store is open for writing.
	std::unique_ptr< IAsyncFileIOHandler > m_pFileIO;
	std::optional< CFileDescriptor > m_fdIndex;
	uint64 m_cubIndexFile = 0;
	uint64 m_ulNextOffset = 0;
	uint64 m_unPostedWriteBytes = 0;
	uint64 m_cubPostedDuplicates = 0;  // the part of m_unPostedWriteBytes that needs no write
};
