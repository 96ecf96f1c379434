// The two files of a chunk store. The encoding of a single chunk is in chunkdatastore.encoding.cpp.

#include "clientdll/content/chunkdatastore.h"

#include "clientdll/apps/applog.h"
#include "clientdll/content/asyncfileio.h"
#include "core0/threadtools.h"
#include "core1/fileio.h"
#include "core1/pathmatch.h"
#include "core1/validate.h"

#include <fcntl.h>
#include <sys/stat.h>

namespace
{
// Keeps a depot's chunks in two files, one with their stored bytes and one with an index of where
// each lies. Opening loads the index into m_mapIndex, which then answers the lookups. Writing is
// asynchronous: BWriteChunkAsync reserves a place at the end of the data and enters the chunk in
// the map, and ProcessCompletedWrites adds the index record once the data is written. The owner
// learns of failed writes from that function, or from Close, which waits for the rest.
constexpr uint32 k_unIndexMarker = 'T' | 'V' << 8 | 'C' << 16 | 'S' << 24;
constexpr uint32 k_unIndexVersion = 1;
constexpr uint32 k_unIndexFlagEncrypted = 1;
constexpr uint32 k_cMilliSecBeforeDeleting = 250;

#pragma pack( push, 4 )
struct IndexHead_t
{
	uint32 m_unMarker;
	uint32 m_unVersion;
	DepotId_t m_unDepotID;
	uint32 m_unFlags;
};

// Records go to and from the file as they lie in memory, with 20 bytes of digest and 16 of entry.
// Changing the layout without a new k_unIndexVersion would make BLoadIndex misread existing files.
struct IndexRecord_t
{
	CSHA m_SHA;
	ChunkIndexEntry_t m_Entry;
};
#pragma pack( pop )
static_assert( sizeof( IndexHead_t ) == 16 && sizeof( IndexRecord_t ) == 36 );

class CChunkWrite final : public CAsyncFileIOItem
{
public:
	CChunkWrite( const char *pchPath, uint64 ulOffset, ChunkData_t *pChunk )
		: CAsyncFileIOItem( NULL, pchPath, ulOffset, pChunk->m_Index.GetDataSize(), pChunk->m_Data.Base(), false ),
		  m_pChunk( pChunk )
	{}

	// Owns the chunk, and with it the buffer that is being written, until the item is deleted.
	std::unique_ptr< ChunkData_t > m_pChunk;
};

// -1 for anything but a regular file. If that could not be opened, errno still tells why.
int64 SizeOfFile( const CFileDescriptor &fd )
{
	struct stat status;
	return fd.BIsOpen() && fstat( fd.Get(), &status ) == 0 && S_ISREG( status.st_mode ) ? status.st_size : -1;
}

bool BLiesWithin( const ChunkIndexEntry_t &entry, int64 cubFile )
{
	// Subtracting instead of adding avoids an overflow with a damaged offset. In a file of 1,000
	// bytes, 100 bytes at offset 900 fit, but 101 do not.
	return cubFile >= 0 && entry.m_uOffset <= uint64( cubFile ) && entry.GetDataSize() <= cubFile - entry.m_uOffset;
}
}  // namespace

CChunkDataStore::CChunkDataStore() = default;

CChunkDataStore::~CChunkDataStore()
{
	Close();
}

void CChunkDataStore::BuildDataFileName( const char *pchFolder, DepotId_t unDepotID, uint32 unPart, CUtlString *pstrPath )
{
	// The folder "cache" with 12 and 3 gives "cache/12_depotcache_3.csd". Backslashes within the
	// folder are replaced as well.
	pstrPath->Format( "%s\\%u_depotcache_%u.csd", pchFolder, unDepotID, unPart );
	pstrPath->Replace( "\\", "/" );
}

// The names are matched to those on disk here, once. All later calls use them exactly.
bool CChunkDataStore::BSetPaths( const char *pchPath )
{
	const CPathString path( pchPath );
	if ( !path.BValid() )
		return false;
	m_strChunkDataFile = CMatchedPath( path.GetFullPath(), true ).Get();

	const std::string_view dataFile = m_strChunkDataFile.Get();
	// A dot counts only if no slash follows it: "/a/store.csd" becomes "/a/store.csm", and
	// "/a.b/store" becomes "/a.b/store.csm". A data file that already has the index's name is
	// refused at the end.
	const size_t iDot = dataFile.find_last_of( "./" );
	CUtlString strIndexFile( dataFile[iDot] == '.' ? dataFile.substr( 0, iDot ) : dataFile );
	strIndexFile += ".csm";
	m_strIndexFile = CMatchedPath( strIndexFile, true ).Get();
	return m_strIndexFile != m_strChunkDataFile;
}

bool CChunkDataStore::BOpenFileForReading( const char *pchPath, DepotId_t unDepotID, bool bIndexOnly )
{
	Close();
	if ( !BSetPaths( pchPath ) )
		return false;
	// With bIndexOnly the data file stays closed, so lookups work but BReadChunk fails.
	if ( !bIndexOnly )
		m_fdData.emplace( OpenFileExact( m_strChunkDataFile, O_RDONLY ) );
	if ( ( bIndexOnly || m_fdData->BIsOpen() ) && BLoadIndex( unDepotID, std::nullopt ) )
		return true;
	Close();
	return false;
}

// If the data file's size is given, entries that reach beyond it are left out.
bool CChunkDataStore::BLoadIndex( DepotId_t unDepotID, std::optional< int64 > cubDataFile )
{
	CUtlBuffer buf;
	IndexHead_t head;
	if ( !BLoadFileIntoBuffer( m_strIndexFile, buf, false ) )
		return false;
	if ( !buf.Get( &head, sizeof( head ) ) || head.m_unMarker != k_unIndexMarker || head.m_unVersion != k_unIndexVersion ||
		head.m_unDepotID != unDepotID )
	{
		errno = EINVAL;
		return false;
	}

	// The flag in the file replaces the one given to BOpenFileForWriting, so a continued store
	// stays as it was begun.
	m_bEncrypted = head.m_unFlags & k_unIndexFlagEncrypted;
	// An incomplete record at the end is ignored, because the read fails and ends the loop.
	for ( IndexRecord_t record; buf.Get( &record, sizeof( record ) ); )
	{
		// The first usable record of a digest wins. One that was left out does not block a later
		// one.
		if ( !BFindChunk( record.m_SHA ) && ( !cubDataFile || BLiesWithin( record.m_Entry, *cubDataFile ) ) )
			m_mapIndex.InsertOrOverwrite( record.m_SHA, record.m_Entry );
	}
	return true;
}

bool CChunkDataStore::BOpenFileForWriting( const char *pchPath, DepotId_t unDepotID, bool bEncrypted )
{
	Close();
	m_bEncrypted = bEncrypted;
	if ( !BSetPaths( pchPath ) || !BPrepareForWriting( unDepotID ) )
	{
		Close();
		return false;
	}
	// Comes last, because Close and BWriteChunkAsync take m_pFileIO as the sign that the store is
	// fully open for writing.
	m_pFileIO.reset( CreateAsyncFileIOHandler( NULL, NULL, 1 ) );
	m_pFileIO->SetLogFile( &GetContentLogFile() );
	return true;
}

bool CChunkDataStore::BPrepareForWriting( DepotId_t unDepotID )
{
	// A power cut can leave an empty index. That is no foreign store, so it starts anew.
	m_ulNextOffset = std::max< int64 >( GetFileSizeExact( m_strChunkDataFile ), 0 );
	// If the data file ends at 1,000, a record for 300 bytes at 800 is dropped, and the next chunk
	// still starts at 1,000.
	if ( GetFileSizeExact( m_strIndexFile ) > 0 && !BLoadIndex( unDepotID, m_ulNextOffset ) )
		return false;

	m_fdData.emplace( OpenFileExact( m_strChunkDataFile, O_RDWR | O_CREAT, 0600 ) );
	if ( SizeOfFile( *m_fdData ) < 0 || !BRewriteIndex( unDepotID ) )
		return false;
	// Opened after the rewrite, which makes sure that the file exists; there is no O_CREAT here.
	m_fdIndex.emplace( OpenFileExact( m_strIndexFile, O_WRONLY ) );
	return m_fdIndex->BIsOpen();
}

bool CChunkDataStore::BRewriteIndex( DepotId_t unDepotID )
{
	CUtlBuffer buf;
	const IndexHead_t head = { k_unIndexMarker, k_unIndexVersion, unDepotID, m_bEncrypted ? k_unIndexFlagEncrypted : 0 };
	buf.Put( &head, sizeof( head ) );
	for ( const auto &entry : m_mapIndex )
	{
		const IndexRecord_t record = { entry.key, entry.elem };
		buf.Put( &record, sizeof( record ) );
	}
	// The next record goes here. With 3 entries that is 16 + 3 * 36 = 124.
	m_cubIndexFile = buf.TellPut();
	return buf.IsValid() && BReplaceFile( buf, m_strIndexFile );
}

// The position is the store's own, so a record that was only partly written is overwritten by the next one.
bool CChunkDataStore::BAppendToIndexFile( const ChunkData_t &chunk )
{
	const IndexRecord_t record = { chunk.m_SHA, chunk.m_Index };
	if ( pwrite( m_fdIndex->Get(), &record, sizeof( record ), m_cubIndexFile ) != sizeof( record ) )
		return false;
	m_cubIndexFile += sizeof( record );
	return true;
}

bool CChunkDataStore::Close()
{
	bool bAllWritten = true;
	if ( m_pFileIO )
	{
		// The order matters: finished writes still add their records through m_fdIndex, so the
		// descriptors are closed last. The paths are kept, as CloseAndDeleteFiles needs them
		// afterwards.
		m_pFileIO->WaitForPendingItems();
		ProcessCompletedWrites( true, &bAllWritten );
		bAllWritten &= m_pFileIO->BClose();
		m_pFileIO.reset();
		bAllWritten &= m_fdData->BClose();
		bAllWritten &= m_fdIndex->BClose();
	}
	m_fdData.reset();
	m_fdIndex.reset();
	m_mapIndex.Purge();
	return bAllWritten;
}

void CChunkDataStore::CloseAndDeleteFiles()
{
	Close();
	if ( m_strChunkDataFile.IsEmpty() )
		return;
	ThreadSleep( k_cMilliSecBeforeDeleting );
	// The index goes first. Should the data file remain, it has no records, and the store starts
	// anew.
	BDeleteFileExact( m_strIndexFile );
	BDeleteFileExact( m_strChunkDataFile );
}

bool CChunkDataStore::BFindChunk( const CSHA &sha, ChunkIndexEntry_t *pEntry ) const
{
	return BGetChunkByIndex( m_mapIndex.Find( sha ), pEntry, NULL );
}

bool CChunkDataStore::BGetChunkByIndex( int iChunk, ChunkIndexEntry_t *pEntry, CSHA *pSHA ) const
{
	if ( !m_mapIndex.IsValidIndex( iChunk ) )
		return false;
	if ( pEntry )
		*pEntry = m_mapIndex.Element( iChunk );
	if ( pSHA )
		*pSHA = m_mapIndex.Key( iChunk );
	return true;
}

bool CChunkDataStore::BReadChunk( ChunkData_t *pChunk ) const
{
	if ( !BFindChunk( pChunk->m_SHA, &pChunk->m_Index ) || !m_fdData )
		return false;

	const uint32 cubData = pChunk->m_Index.GetDataSize();
	// BOpenFileForReading does not compare the entries with the data file, so the range is checked
	// here, before memory is allocated for it.
	if ( cubData == 0 || cubData > k_cubChunkStoredMax || !BLiesWithin( pChunk->m_Index, SizeOfFile( *m_fdData ) ) )
		return false;
	return pChunk->m_Data.BTryEnsureCapacity( cubData ) &&
		pread( m_fdData->Get(), pChunk->m_Data.Base(), cubData, pChunk->m_Index.m_uOffset ) == ssize_t( cubData );
}

// On success the store owns the chunk and may have deleted it already. On failure it still belongs
// to the caller.
bool CChunkDataStore::BWriteChunkAsync( ChunkData_t *pChunk )
{
	const uint32 cubData = pChunk->m_Index.GetDataSize();
	if ( !m_pFileIO || pChunk->m_Index.m_uOffset != 0 || cubData == 0 || cubData > uint32( pChunk->m_Data.Count() ) )
		return false;

	if ( BFindChunk( pChunk->m_SHA ) )
	{
		// The bytes count as posted although nothing is written, and the next
		// ProcessCompletedWrites reports them as done. The caller's totals thus add up.
		delete pChunk;
		m_cubPostedDuplicates += cubData;
		m_unPostedWriteBytes += cubData;
		return true;
	}

	auto *pWrite = new CChunkWrite( m_strChunkDataFile, m_ulNextOffset, pChunk );
	if ( !m_pFileIO->BPostAsyncItem( pWrite ) )
	{
		// Without this, deleting the item would also delete the chunk, which the caller keeps on
		// failure.
		pWrite->m_pChunk.release();
		delete pWrite;
		return false;
	}
	// The chunk can still be used after posting, since its item lives until ProcessCompletedWrites
	// takes it. Being in the map at once, the chunk is recognized if it is posted again before it
	// is written.
	pChunk->m_Index.m_uOffset = m_ulNextOffset;
	m_mapIndex.InsertOrOverwrite( pChunk->m_SHA, pChunk->m_Index );
	m_ulNextOffset += cubData;
	m_unPostedWriteBytes += cubData;
	return true;
}

bool CChunkDataStore::BWriteStoredChunkAsync( const CSHA &sha, uint32 cubStored, CUtlMemory< uint8 > *pData )
{
	auto *pChunk = new ChunkData_t;
	pChunk->m_SHA = sha;
	pChunk->m_Index.m_uStoredSize = cubStored;
	// The caller's memory is taken over here, and is not given back if the write cannot be posted.
	pChunk->m_Data.Swap( *pData );
	if ( BWriteChunkAsync( pChunk ) )
		return true;
	delete pChunk;
	return false;
}

uint64 CChunkDataStore::ProcessCompletedWrites( bool bAll, bool *pbAllSucceeded )
{
	uint64 cubRetired = std::exchange( m_cubPostedDuplicates, 0 );
	while ( CAsyncFileIOItem *pItem = m_pFileIO ? m_pFileIO->GetCompletedItem() : NULL )
	{
		const std::unique_ptr< CChunkWrite > pWrite( static_cast< CChunkWrite * >( pItem ) );
		// Failed writes count too, as they are no longer pending.
		cubRetired += pWrite->m_cubData;
		if ( pWrite->m_eResult != k_EFileIOErrorNone || !BAppendToIndexFile( *pWrite->m_pChunk ) )
		{
			// The chunk can now be posted again. The flag is only ever cleared, so the caller must
			// set it to true beforehand.
			m_mapIndex.Remove( pWrite->m_pChunk->m_SHA );
			if ( pbAllSucceeded )
				*pbAllSucceeded = false;
		}
		if ( !bAll )
			break;
	}
	m_unPostedWriteBytes -= cubRetired;
	return cubRetired;
}

bool CChunkDataStore::BHasCompletedWrites() const
{
	return m_cubPostedDuplicates > 0 || ( m_pFileIO && m_pFileIO->BHasCompletedItem() );
}

DEFINE_VALIDATE( CChunkDataStore, m_strChunkDataFile, m_strIndexFile, m_mapIndex, m_pFileIO )
