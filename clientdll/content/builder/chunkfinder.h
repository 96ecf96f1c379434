#pragma once

// Cuts the files of a build into chunks so that as many as possible are chunks of the previous build. A window of the
// chunk size slides over each file, byte by byte, until its rolling sum and its SHA-1 are those of a known chunk. The
// bytes between two such matches become new chunks, which go into the build's chunk store.
//
//	CChunkFinder finder( cubChunk, &table, &knownChunks, &newChunks, pchStorePath, unDepotID, false, false );
//	finder.SetEncryptionKey( pubDepotKey, cubDepotKey );
//	finder.AddFile( pchPath );
//	while ( finder.BIsBusy() )
//		GJobCur().BYieldingSleepOneFrame();
//	for ( const CManifestChunkData &chunk : finder.GetFileChunks( pchPath ) )
//		...
//
// One thread reads the files and slides the window. It passes the new bytes through a short queue to the "section
// chunkers", threads that hash, compress and store them. So the memory in use does not depend on the files' sizes.

#include "clientdll/content/chunkdatastore.h"
#include "clientdll/content/contentmanifest.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <vector>

struct KnownChunk_t
{
	bool operator<( const KnownChunk_t &other ) const { return m_SHA < other.m_SHA; }

	CSHA m_SHA;
	uint32 m_unCRC = 0;  // the rolling sum
	uint32 m_unOriginalSize = 0;
};
static_assert( sizeof( KnownChunk_t ) == 28 );

using KnownChunkSet_t = CUtlRBTree< KnownChunk_t >;

// The known chunks by their rolling sum. It is asked once for each byte of new data, and nearly always in vain, so one
// bit for each bucket tells whether the bucket is empty. Those bits fit into the processor's cache; the buckets do not.
class CChunkHashTable
{
public:
	// cBuckets must be a power of two, and at least 32.
	CChunkHashTable( uint32 cBuckets, uint32 unMultiplier );

	// Add each chunk only once.
	void Add( const KnownChunk_t &chunk );

	bool IsEmpty() const { return m_vecEntries.IsEmpty(); }
	bool BMayHold( uint32 unCRC ) const
	{
		const uint32 iBucket = GetBucket( unCRC );
		return m_rgunBucketUsed[iBucket / 32] >> iBucket % 32 & 1;
	}

	// Returns the first chunk in the sum's bucket that the function accepts, or NULL.
	const KnownChunk_t *FindInBucket( uint32 unCRC, auto BAccept ) const
	{
		for ( int i = m_rgiFirstEntry[GetBucket( unCRC )]; i != 0; i = m_vecEntries[i - 1].m_iNext )
		{
			if ( BAccept( m_vecEntries[i - 1].m_chunk ) )
				return &m_vecEntries[i - 1].m_chunk;
		}
		return NULL;
	}

private:
	// Links count from 1; 0 ends a chain.
	struct Entry_t
	{
		KnownChunk_t m_chunk;
		int m_iNext;
	};

	uint32 GetBucket( uint32 unCRC ) const { return unCRC * m_unMultiplier & m_unBucketMask; }

	const uint32 m_unBucketMask;
	const uint32 m_unMultiplier;
	const std::unique_ptr< uint32[] > m_rgunBucketUsed;
	const std::unique_ptr< int[] > m_rgiFirstEntry;
	CUtlVector< Entry_t > m_vecEntries;
};

class CChunkFinder
{
public:
	// Starts the threads and opens the store. The table and both sets must outlive the finder, and belong to it while it
	// is busy; it fills pNewChunks. A preview has no store. With bForLocalCS the store also gets the known chunks.
	CChunkFinder( uint32 cubChunk, const CChunkHashTable *pHashTable, const KnownChunkSet_t *pKnownChunks,
		KnownChunkSet_t *pNewChunks, const char *pchChunkOutputPath, DepotId_t unDepotID, bool bPreview, bool bForLocalCS );

	// Abandons the files that are not done, and closes the store.
	~CChunkFinder();

	// An errno if the store could not be opened, or 0. No chunk can be kept then.
	int GetStoreError() const { return m_nStoreError; }

	// Call this before the first AddFile.
	void SetEncryptionKey( const uint8 *pubKey, uint32 cubKey ) { m_ChunkStore.SetEncryptionKey( pubKey, cubKey ); }

	// Queues a file. Returns false, and does nothing, if this path was added before.
	bool AddFile( const char *pchFullLocalPath );

	// False once every file is done, well or badly, and its chunks are on disk. The main loop is woken at that moment.
	bool BIsBusy();
	uint64 GetProcessedBytes() const { return m_cubProcessed; }

	// The remaining functions are for a finder that is not busy.

	// Whether chunks are missing because they could not be written, as on a full disk.
	bool BHasStoreFailed() const { return !m_bAllStored; }

	// An errno if the file could not be read, or 0.
	int GetReadError( const char *pchFullLocalPath ) const;

	// The SHA-1 of a whole file. Returns false if the file was not added or could not be read.
	bool BGetFileSHA( const char *pchFullLocalPath, CSHA *pDigest ) const;

	// A file's chunks in the order of their offsets, without gaps. Empty if the file could not be read, or if the store
	// lacks a chunk that it should hold: a build must fail rather than publish a hole.
	CUtlVector< CManifestChunkData > GetFileChunks( const char *pchFullLocalPath ) const;

	uint32 GetCurrentChunkCount() const { return m_stats.m_cCurrent; }  // of all files; a repeated chunk counts each time
	uint32 GetMatchedChunkCount() const { return m_stats.m_cMatched; }  // how many of them the previous build has
	uint32 GetHashFalsePositiveCount() const { return m_stats.m_cHashFalsePositives; }  // same bucket, other sum or size
	uint32 GetCRCFalsePositiveCount() const { return m_stats.m_cCRCFalsePositives; }    // same sum and size, other SHA-1

private:
	class CFileScan;
	class CWorker;

	struct File_t
	{
		CUtlString m_strPath;
		std::optional< CSHA > m_sha;
		int m_nReadError = 0;
		CUtlVector< CManifestChunkData > m_vecChunks;
		int m_cUnfinishedTasks = 1;  // the reading, and each section that is under way
	};

	// The bytes of one chunk on their way to the store.
	struct Section_t
	{
		File_t *m_pFile = NULL;
		int m_iChunk = 0;
		bool m_bMatched = false;  // the digest is filled in already
		std::unique_ptr< ChunkData_t > m_pData;
	};

	// Only the reader writes these.
	struct Stats_t
	{
		uint32 m_cCurrent = 0;
		uint32 m_cMatched = 0;
		uint32 m_cHashFalsePositives = 0;
		uint32 m_cCRCFalsePositives = 0;
	};

	bool BStartThread( const char *pchName, void ( CChunkFinder::*pfnRun )() );
	void RunReader();
	void RunSectionChunker();

	void AddChunk( File_t &file, uint64 ulOffset, const uint8 *pubData, uint32 cubData, const KnownChunk_t *pMatch );
	void ProcessSection( Section_t &section );
	void StoreChunk( std::unique_ptr< ChunkData_t > pChunk );
	bool BBelongsInStore( const CSHA &sha ) const;
	void FinishTask( File_t &file );
	const File_t *FindReadFile( const char *pchFullLocalPath ) const;

	const uint32 m_cubChunk;
	const CChunkHashTable &m_hashTable;
	const KnownChunkSet_t &m_knownChunks;
	const bool m_bPreview;
	const bool m_bForLocalCS;

	std::vector< std::unique_ptr< CWorker > > m_vecThreads;
	bool m_bHasReader = false;
	size_t m_cSectionChunkers = 0;  // without any, the reader does their work
	std::atomic< bool > m_bStopping = false;
	std::atomic< int > m_cPendingFiles = 0;
	std::atomic< uint64 > m_cubProcessed = 0;
	Stats_t m_stats;

	std::mutex m_mutex;  // guards everything below, and the files' records
	std::condition_variable m_wakeReader;
	std::condition_variable m_wakeChunker;
	CUtlHashMap< const char *, std::unique_ptr< File_t > > m_mapFiles;  // a key is its file's own string
	std::deque< File_t * > m_queueFiles;
	std::deque< Section_t > m_queueSections;
	KnownChunkSet_t &m_newChunks;
	CUtlRBTree< CSHA > m_setChunksBeingStored;
	CChunkDataStore m_ChunkStore;
	bool m_bAllStored = true;
	int m_nStoreError = 0;
};
