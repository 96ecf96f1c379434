#include "clientdll/content/builder/chunkfinder.h"

#include "clientdll/content/builder/buildersupport.h"
#include "common/jobs/workthreadpool.h"
#include "core1/checksum_adler.h"
#include "core1/convar.h"
#include "core1/filestream.h"

#include <algorithm>

namespace
{
ConVar s_cChunkFinderThreads( "@cChunkFinderThreads", "4", FCVAR_NONE, "Threads that compress the chunks of a depot build" );

constexpr int k_cSectionChunkersMax = 64;
constexpr size_t k_cQueuedSectionsPerChunker = 2;
constexpr uint32 k_cubReadBlock = 8 * 1024 * 1024;

// When the disk is slower than the compression, the chunkers wait instead of piling up more than this.
constexpr uint64 k_cubPostedWritesMax = 16 * 1024 * 1024;
}  // namespace

CChunkHashTable::CChunkHashTable( uint32 cBuckets, uint32 unMultiplier )
	: m_unBucketMask( cBuckets - 1 ), m_unMultiplier( unMultiplier ), m_rgunBucketUsed( new uint32[cBuckets / 32]() ),
	  m_rgiFirstEntry( new int[cBuckets]() )
{
	Assert( std::has_single_bit( cBuckets ) && cBuckets >= 32 );
}

void CChunkHashTable::Add( const KnownChunk_t &chunk )
{
	const uint32 iBucket = GetBucket( chunk.m_unCRC );
	m_vecEntries.AddToTail( Entry_t{ chunk, m_rgiFirstEntry[iBucket] } );
	m_rgiFirstEntry[iBucket] = m_vecEntries.Count();
	m_rgunBucketUsed[iBucket / 32] |= 1u << iBucket % 32;
}

class CChunkFinder::CWorker final : public CThread
{
public:
	CWorker( CChunkFinder &finder, void ( CChunkFinder::*pfnRun )() ) : m_finder( finder ), m_pfnRun( pfnRun ) {}

private:
	int Run() override
	{
		( m_finder.*m_pfnRun )();
		return 0;
	}

	CChunkFinder &m_finder;
	void ( CChunkFinder::*const m_pfnRun )();
};

// The reader's pass over one file. The buffer holds, in this order: the run, which is bytes that matched nothing and is
// always shorter than a chunk between steps; the window; and bytes that were read ahead.
class CChunkFinder::CFileScan
{
public:
	static uint32 GetBufferSize( uint32 cubChunk ) { return 2 * cubChunk + k_cubReadBlock; }

	CFileScan( CChunkFinder &finder, File_t &file, uint8 *pubBuffer )
		: m_finder( finder ), m_file( file ), m_cubChunk( finder.m_cubChunk ), m_pubBuffer( pubBuffer )
	{}

	// Returns the digest of the file, or nothing if it could not be read.
	std::optional< CSHA > Run()
	{
		if ( !m_reader.BOpen( m_file.m_strPath ) )
			return {};

		while ( BReadAhead() )
		{
			if ( m_iWindow == m_iEnd )
			{
				EndRun();
				CSHA sha;
				m_hash.Final();
				m_hash.GetHash( sha.m_rgubDigest );
				return sha;
			}

			if ( const KnownChunk_t *pMatch = SlideToMatch() )
			{
				EndRun();
				m_iWindow += pMatch->m_unOriginalSize;
				EndRun( pMatch );
				m_unSum.reset();
			}
			else if ( m_iWindow - m_iRun == m_cubChunk )
				EndRun();
		}
		return {};
	}

private:
	// Reads until the buffer has a whole window and one byte more, or the file ends.
	bool BReadAhead()
	{
		while ( !m_bEndOfFile && m_iEnd - m_iWindow <= m_cubChunk )
		{
			memmove( m_pubBuffer, m_pubBuffer + m_iRun, m_iEnd - m_iRun );
			m_iWindow -= m_iRun;
			m_iEnd -= m_iRun;
			m_iRun = 0;

			uint32 cubRead;
			if ( !m_reader.Read( m_pubBuffer + m_iEnd, k_cubReadBlock, &cubRead ) )
				return false;
			m_hash.Update( m_pubBuffer + m_iEnd, cubRead );
			m_iEnd += cubRead;
			m_bEndOfFile = cubRead < k_cubReadBlock;
		}
		return !m_finder.m_bStopping;
	}

	// Near the end of the file the window shrinks, so that a short last chunk is found too.
	uint32 GetWindowSize( uint32 iWindow ) const { return std::min( m_cubChunk, m_iEnd - iWindow ); }

	// Moves the window until it holds a known chunk. Returns NULL if the run is full or the buffer is used up first.
	const KnownChunk_t *SlideToMatch()
	{
		const uint32 iStop = std::min( m_iRun + m_cubChunk, m_bEndOfFile ? m_iEnd : m_iEnd - m_cubChunk );
		const CChunkHashTable &table = m_finder.m_hashTable;
		if ( table.IsEmpty() )
		{
			m_iWindow = iStop;
			return NULL;
		}

		if ( !m_unSum )
			Adler32Checksum( &m_unSum.emplace(), m_pubBuffer + m_iWindow, GetWindowSize( m_iWindow ) );

		// These loops run for each new byte of a build. Their state is local, so that it stays in registers.
		const uint32 cubChunk = m_cubChunk;
		const uint8 *const pubBuffer = m_pubBuffer;
		const uint32 iStopFullWindow = std::min( iStop, m_iEnd - std::min( m_iEnd, cubChunk ) );
		const KnownChunk_t *pMatch = NULL;
		uint32 unSum = *m_unSum;
		uint32 i = m_iWindow;
		auto BMatches = [&] { return table.BMayHold( unSum ) && ( pMatch = FindWindow( i, unSum ) ); };

		for ( ; i < iStopFullWindow && !BMatches(); i++ )
			Adler32RollWindow( &unSum, cubChunk, pubBuffer + i, pubBuffer + i + cubChunk );
		for ( ; !pMatch && i < iStop && !BMatches(); i++ )
			Adler32RollWindow( &unSum, m_iEnd - i - 1, pubBuffer + i, NULL );

		m_iWindow = i;
		m_unSum = unSum;
		return pMatch;
	}

	__attribute__( ( noinline ) ) const KnownChunk_t *FindWindow( uint32 iWindow, uint32 unSum )
	{
		// Over bytes that repeat, the same few sums come again and again. If one of them is a false positive, hashing a
		// whole window each time would take days; so a sum that has just failed is not tried again within this run.
		if ( unSum == m_unFalseSum )
			return NULL;

		Stats_t &stats = m_finder.m_stats;
		const uint32 cubWindow = GetWindowSize( iWindow );
		std::optional< CSHA > sha;
		const KnownChunk_t *pMatch = m_finder.m_hashTable.FindInBucket( unSum, [&]( const KnownChunk_t &chunk ) {
			if ( chunk.m_unCRC != unSum || chunk.m_unOriginalSize != cubWindow )
			{
				stats.m_cHashFalsePositives++;
				return false;
			}
			if ( !sha )
				sha = DigestOf( m_pubBuffer + iWindow, cubWindow );
			stats.m_cCRCFalsePositives += chunk.m_SHA != *sha;
			return chunk.m_SHA == *sha;
		} );
		if ( sha && !pMatch )
			m_unFalseSum = unSum;
		return pMatch;
	}

	// Makes a chunk of the bytes before the window.
	void EndRun( const KnownChunk_t *pMatch = NULL )
	{
		const uint32 cubRun = m_iWindow - m_iRun;
		if ( cubRun > 0 )
			m_finder.AddChunk( m_file, m_ulRunOffset, m_pubBuffer + m_iRun, cubRun, pMatch );
		m_ulRunOffset += cubRun;
		m_iRun = m_iWindow;
		m_unFalseSum.reset();
	}

	CChunkFinder &m_finder;
	File_t &m_file;
	const uint32 m_cubChunk;
	uint8 *const m_pubBuffer;

	CFileReader m_reader{ /* bUnbuffered */ true };
	CSHA1 m_hash;
	bool m_bEndOfFile = false;

	uint32 m_iRun = 0;
	uint32 m_iWindow = 0;
	uint32 m_iEnd = 0;
	uint64 m_ulRunOffset = 0;         // in the file
	std::optional< uint32 > m_unSum;  // of the window; after a match it must be computed anew
	std::optional< uint32 > m_unFalseSum;
};

CChunkFinder::CChunkFinder( uint32 cubChunk, const CChunkHashTable *pHashTable, const KnownChunkSet_t *pKnownChunks,
	KnownChunkSet_t *pNewChunks, const char *pchChunkOutputPath, DepotId_t unDepotID, bool bPreview, bool bForLocalCS )
	: m_cubChunk( cubChunk ), m_hashTable( *pHashTable ), m_knownChunks( *pKnownChunks ), m_bPreview( bPreview ),
	  m_bForLocalCS( bForLocalCS ), m_newChunks( *pNewChunks )
{
	AssertOrReturn( cubChunk > 0 && cubChunk <= k_cubChunkOriginalMax );
	if ( !bPreview )
	{
		const bool bOpen = m_ChunkStore.BOpenFileForWriting( pchChunkOutputPath, unDepotID, true );
		m_nStoreError = bOpen ? 0 : errno;
		AssertAs( bOpen, "m_ChunkStore.BOpenFileForWriting( pchChunkOutputPath, unDepotID, true )" );
		for ( int i = std::clamp( s_cChunkFinderThreads.GetInt(), 1, k_cSectionChunkersMax ); i > 0; i-- )
			m_cSectionChunkers += BStartThread( "CChunkFinder Chunker", &CChunkFinder::RunSectionChunker );
	}
	m_bHasReader = BStartThread( "CChunkFinder Reader", &CChunkFinder::RunReader );
}

CChunkFinder::~CChunkFinder()
{
	{
		std::lock_guard lock( m_mutex );
		m_bStopping = true;
	}
	m_wakeReader.notify_all();
	m_wakeChunker.notify_all();
	for ( const auto &pThread : m_vecThreads )
		pThread->Join();
}

bool CChunkFinder::BStartThread( const char *pchName, void ( CChunkFinder::*pfnRun )() )
{
	CWorker &thread = *m_vecThreads.emplace_back( std::make_unique< CWorker >( *this, pfnRun ) );
	thread.SetName( pchName );
	return thread.Start();
}

bool CChunkFinder::AddFile( const char *pchFullLocalPath )
{
	std::lock_guard lock( m_mutex );
	if ( m_mapFiles.FindElement( pchFullLocalPath ) )
		return false;

	auto *pFile = new File_t;
	pFile->m_strPath = pchFullLocalPath;
	m_mapFiles.InsertOrOverwrite( pFile->m_strPath.Get(), std::unique_ptr< File_t >( pFile ) );
	if ( m_bHasReader )
	{
		m_cPendingFiles++;
		m_queueFiles.push_back( pFile );
		m_wakeReader.notify_one();
	}
	return true;
}

bool CChunkFinder::BIsBusy()
{
	if ( m_cPendingFiles > 0 )
		return true;

	std::lock_guard lock( m_mutex );
	m_ChunkStore.ProcessCompletedWrites( true, &m_bAllStored );
	return m_ChunkStore.GetPostedWriteBytes() > 0;
}

void CChunkFinder::RunReader()
{
	CUtlMemory< uint8 > buffer;
	const bool bHasBuffer = buffer.BTryEnsureCapacity( CFileScan::GetBufferSize( m_cubChunk ) );

	std::unique_lock lock( m_mutex );
	for ( ;; )
	{
		m_wakeReader.wait( lock, [this] { return m_bStopping || !m_queueFiles.empty(); } );
		if ( m_bStopping )
			return;
		File_t &file = *m_queueFiles.front();
		m_queueFiles.pop_front();

		lock.unlock();
		errno = bHasBuffer ? 0 : ENOMEM;
		const std::optional< CSHA > sha = bHasBuffer ? CFileScan( *this, file, buffer.Base() ).Run() : std::nullopt;
		const int nError = sha ? 0 : errno;
		lock.lock();
		file.m_sha = sha;
		file.m_nReadError = nError;
		FinishTask( file );
	}
}

// On the reader. Appends a chunk to the file; unless it is a match, a section chunker fills in its digest and sum.
void CChunkFinder::AddChunk( File_t &file, uint64 ulOffset, const uint8 *pubData, uint32 cubData, const KnownChunk_t *pMatch )
{
	m_stats.m_cCurrent++;
	m_stats.m_cMatched += pMatch != NULL;
	const KnownChunk_t known = pMatch ? *pMatch : KnownChunk_t();

	std::unique_lock lock( m_mutex );
	const int iChunk = file.m_vecChunks.AddToTail( CManifestChunkData{ known.m_SHA, known.m_unCRC, ulOffset, cubData, 0 } );
	if ( pMatch && ( !BBelongsInStore( known.m_SHA ) || m_ChunkStore.BFindChunk( known.m_SHA ) ) )
	{
		m_cubProcessed += cubData;
		return;
	}
	file.m_cUnfinishedTasks++;
	lock.unlock();

	Section_t section = { &file, iChunk, pMatch != NULL, std::make_unique< ChunkData_t >() };
	section.m_pData->m_SHA = known.m_SHA;
	section.m_pData->m_Index.m_uOriginalSize = cubData;
	section.m_pData->m_Data.EnsureCapacity( cubData );
	memcpy( section.m_pData->m_Data.Base(), pubData, cubData );
	if ( m_cSectionChunkers == 0 )
		return ProcessSection( section );

	lock.lock();
	m_wakeReader.wait(
		lock, [this] { return m_bStopping || m_queueSections.size() < k_cQueuedSectionsPerChunker * m_cSectionChunkers; } );
	m_queueSections.push_back( std::move( section ) );
	m_wakeChunker.notify_one();
}

void CChunkFinder::RunSectionChunker()
{
	std::unique_lock lock( m_mutex );
	for ( ;; )
	{
		m_wakeChunker.wait( lock, [this] { return m_bStopping || !m_queueSections.empty(); } );
		if ( m_bStopping )
			return;
		Section_t section = std::move( m_queueSections.front() );
		m_queueSections.pop_front();
		m_wakeReader.notify_one();

		lock.unlock();
		ProcessSection( section );
		lock.lock();
	}
}

void CChunkFinder::ProcessSection( Section_t &section )
{
	ChunkData_t &data = *section.m_pData;
	KnownChunk_t chunk = { data.m_SHA, 0, data.m_Index.m_uOriginalSize };
	if ( !section.m_bMatched )
	{
		data.m_SHA = chunk.m_SHA = DigestOf( data.m_Data.Base(), chunk.m_unOriginalSize );
		Adler32Checksum( &chunk.m_unCRC, data.m_Data.Base(), chunk.m_unOriginalSize );
	}

	std::unique_lock lock( m_mutex );
	if ( !section.m_bMatched )
	{
		CManifestChunkData &record = section.m_pFile->m_vecChunks[section.m_iChunk];
		record.m_SHA = chunk.m_SHA;
		record.m_unCRC = chunk.m_unCRC;
		if ( !m_knownChunks.HasElement( chunk ) )
			m_newChunks.InsertIfAbsent( chunk );
	}

	if ( BBelongsInStore( chunk.m_SHA ) && !m_ChunkStore.BFindChunk( chunk.m_SHA ) &&
		!m_setChunksBeingStored.HasElement( chunk.m_SHA ) )
	{
		m_setChunksBeingStored.Insert( chunk.m_SHA );
		lock.unlock();
		StoreChunk( std::move( section.m_pData ) );
		lock.lock();
		m_setChunksBeingStored.Remove( chunk.m_SHA );
	}
	m_cubProcessed += chunk.m_unOriginalSize;
	FinishTask( *section.m_pFile );
}

// A failure needs no report: the chunk is then missing from the store, which GetFileChunks notices.
void CChunkFinder::StoreChunk( std::unique_ptr< ChunkData_t > pChunk )
{
	if ( !m_ChunkStore.CompressAndEncryptChunk( pChunk.get() ) )
		return;

	std::unique_lock lock( m_mutex );
	if ( m_ChunkStore.BWriteChunkAsync( pChunk.get() ) )
		pChunk.release();
	m_ChunkStore.ProcessCompletedWrites( true, &m_bAllStored );
	while ( m_ChunkStore.GetPostedWriteBytes() > k_cubPostedWritesMax && !m_bStopping )
	{
		lock.unlock();
		ThreadSleep( 1 );
		lock.lock();
		m_ChunkStore.ProcessCompletedWrites( true, &m_bAllStored );
	}
}

bool CChunkFinder::BBelongsInStore( const CSHA &sha ) const
{
	return !m_bPreview && ( m_bForLocalCS || !m_knownChunks.HasElement( KnownChunk_t{ sha } ) );
}

// With the mutex held.
void CChunkFinder::FinishTask( File_t &file )
{
	if ( --file.m_cUnfinishedTasks > 0 || --m_cPendingFiles > 0 )
		return;
	WakeMainLoop();
}

const CChunkFinder::File_t *CChunkFinder::FindReadFile( const char *pchFullLocalPath ) const
{
	const std::unique_ptr< File_t > *ppFile = m_mapFiles.FindElement( pchFullLocalPath );
	return ppFile && ( *ppFile )->m_sha ? ppFile->get() : NULL;
}

int CChunkFinder::GetReadError( const char *pchFullLocalPath ) const
{
	const std::unique_ptr< File_t > *ppFile = m_mapFiles.FindElement( pchFullLocalPath );
	return ppFile ? ( *ppFile )->m_nReadError : 0;
}

bool CChunkFinder::BGetFileSHA( const char *pchFullLocalPath, CSHA *pDigest ) const
{
	const File_t *pFile = FindReadFile( pchFullLocalPath );
	if ( pFile )
		*pDigest = *pFile->m_sha;
	return pFile != NULL;
}

CUtlVector< CManifestChunkData > CChunkFinder::GetFileChunks( const char *pchFullLocalPath ) const
{
	auto BIsSafe = [this]( const CManifestChunkData &chunk ) {
		return !BBelongsInStore( chunk.m_SHA ) || m_ChunkStore.BFindChunk( chunk.m_SHA );
	};

	CUtlVector< CManifestChunkData > vecChunks;
	const File_t *pFile = FindReadFile( pchFullLocalPath );
	if ( pFile && std::all_of( pFile->m_vecChunks.begin(), pFile->m_vecChunks.end(), BIsSafe ) )
		vecChunks.AddVectorToTail( pFile->m_vecChunks );
	return vecChunks;
}
