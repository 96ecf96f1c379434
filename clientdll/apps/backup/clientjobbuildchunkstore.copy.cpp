// Copies the chunks of one depot into its parts. Reads run ahead on the file IO threads. The job takes them one by one, has
// each checked and packed on a work thread, and hands it to the open part.
//
// A full part is replaced only when a chunk needs room. So a finished read can always be taken, and no part is empty
// unless its depot is.

#include "clientdll/apps/backup/clientjobbuildchunkstore.h"

#include "clientdll/apps/userappmanager.internal.h"
#include "clientdll/content/asyncfileio.h"
#include "clientdll/content/contentmanifest.h"
#include "common/crypto/crypto.h"
#include "common/jobs/joblocal.h"
#include "core1/fileio.h"

namespace
{
constexpr uint64 k_cubInFlightMax = 32 * 1024 * 1024;

// A backup may lack this share of its bytes. A retail installer must be complete.
constexpr uint64 k_nPercentFailuresTolerated = 5;

bool BMatchesDigest( const ChunkData_t &chunk )
{
	CSHA sha;
	CCrypto::GenerateSHA1Digest( chunk.m_Data.Base(), chunk.m_Index.m_uOriginalSize, sha.m_rgubDigest );
	return sha == chunk.m_SHA;
}

bool BUnpacksToItsDigest( const CChunkDataStore &store, const ChunkData_t &chunk )
{
	ChunkData_t copy{ .m_SHA = chunk.m_SHA, .m_Index = chunk.m_Index, .m_Data = {} };
	if ( !copy.m_Data.BTryEnsureCapacity( chunk.m_Index.m_uStoredSize ) )
		return false;
	memcpy( copy.m_Data.Base(), chunk.m_Data.Base(), chunk.m_Index.m_uStoredSize );
	return store.DecryptAndDecompressChunk( &copy ) && BMatchesDigest( copy );
}
}  // namespace

class CBackupAppJob::CChunkRead final : public CAsyncFileIOItem
{
public:
	CChunkRead( const CManifestChunkData &record, const char *pchFile, uint64 ulOffset, const ChunkIndexEntry_t &sizes )
		: CAsyncFileIOItem( NULL, pchFile, ulOffset, sizes.GetDataSize(), NULL, true ), m_cubOriginal( record.m_unOriginalSize )
	{
		m_pChunk->m_SHA = record.m_SHA;
		m_pChunk->m_Index = sizes;
		if ( m_cubData <= k_cubChunkStoredMax && m_pChunk->m_Data.BTryEnsureCapacity( m_cubData ) )
			m_pubBuffer = m_pChunk->m_Data.Base();
	}

	std::unique_ptr< ChunkData_t > m_pChunk = std::make_unique< ChunkData_t >();
	const uint32 m_cubOriginal;  // what the chunk counts in the status

	// ThreadProcessChunkData sets these.
	bool m_bCorrupt = false;  // the installed file has other bytes than its manifest says
	bool m_bProcessed = false;
};

void CBackupAppJob::YieldingCopyDepotChunks( const CContentManifest &manifest )
{
	m_nStorePart = 0;
	m_setChunksTaken.RemoveAll();
	OpenNextDiskStore();
	if ( BIsPending() && m_contents.m_bInstaller &&
		!m_DepotCacheIndex.BOpenFileForReading( GetDepotCacheStore(), m_unCurrentDepotID, true ) )
		Fail( k_EResultFail, "Failed to open chunkstore %s for reading: %m", GetDepotCacheStore().Get() );

	for ( const CManifestFileMapping *pFile : manifest.GetFileMappings() )
	{
		if ( BIsPending() && BIsCopied( *pFile ) )
			YieldingCopyFile( *pFile );
	}
	while ( BIsPending() && m_pFileIO->GetPendingItemCount() > 0 )
		YieldingProcessCompletedIO();

	YieldingFinishDiskStore();
	m_DepotCacheIndex.Close();
}

// The installed copy of a user's configuration, or of a path that a later depot overrides, has other bytes.
bool CBackupAppJob::BIsCopied( const CManifestFileMapping &file ) const
{
	if ( file.BIsDirectory() )
		return false;
	return m_contents.m_bInstaller ||
		( !( file.GetFlags() & k_EDepotFileFlagUserConfig ) && m_DepotCollection.FindFileMapping( &file ) == &file );
}

void CBackupAppJob::YieldingCopyFile( const CManifestFileMapping &file )
{
	CJobLocal< CUtlVector< const CManifestChunkData * > > vecChunks;
	file.GetChunksSortedByOffset( *vecChunks );
	for ( const CManifestChunkData *pChunk : *vecChunks )
	{
		if ( m_setChunksTaken.HasElement( pChunk->m_SHA ) )
		{
			m_status.m_unBytesProcessed += pChunk->m_unOriginalSize;
			continue;
		}

		while ( BIsPending() && m_unBytesProcessing + m_ChunkStore.GetPostedWriteBytes() > k_cubInFlightMax )
			YieldingProcessCompletedIO();
		if ( !BIsPending() )
			return;
		m_setChunksTaken.Insert( pChunk->m_SHA );
		PostRead( file, *pChunk );
	}
	BYieldingYieldIfTimeSliceUsed();
}

void CBackupAppJob::PostRead( const CManifestFileMapping &file, const CManifestChunkData &chunk )
{
	std::unique_ptr< CChunkRead > pRead;
	if ( !m_contents.m_bInstaller )
	{
		const ChunkIndexEntry_t sizes = { .m_uOriginalSize = chunk.m_unOriginalSize };
		pRead = std::make_unique< CChunkRead >( chunk, file.GetName(), chunk.m_ulOffset, sizes );
	}
	else if ( ChunkIndexEntry_t entry; m_DepotCacheIndex.BFindChunk( chunk.m_SHA, &entry ) )
	{
		const ChunkIndexEntry_t sizes = { .m_uStoredSize = entry.m_uStoredSize };
		pRead = std::make_unique< CChunkRead >( chunk, m_DepotCacheIndex.GetDataFileName(), entry.m_uOffset, sizes );
	}
	else
		return Fail( k_EResultDiskFull, "Failed to get chunk index from %s ", m_DepotCacheIndex.GetDataFileName() );

	const uint32 cubRead = pRead->m_cubData;
	if ( !pRead->m_pubBuffer || !m_pFileIO->BPostAsyncItem( pRead.get() ) )
		return Fail( k_EResultIOFailure, "Failed to post chunk for reading from %s ", pRead->m_strFileName.Get() );
	pRead.release();
	m_unBytesProcessing += cubRead;
}

// Handles at most one finished read, and all finished writes. If there is neither, it first sleeps for up to one frame.
void CBackupAppJob::YieldingProcessCompletedIO()
{
	BYieldingYieldIfTimeSliceUsed();
	m_conditionReadOrWriteDone.YieldingWait();

	CJobLocal< std::unique_ptr< CChunkRead > > pRead( static_cast< CChunkRead * >( m_pFileIO->GetCompletedItem() ) );
	if ( CChunkRead *pTaken = pRead->get() )
	{
		m_unBytesProcessing -= pTaken->m_cubData;
		m_status.m_unBytesProcessed += pTaken->m_cubOriginal;
		if ( pTaken->m_eResult != k_EFileIOErrorNone )
			DropChunk( *pTaken, "read" );
		else if ( BIsPending() )
			YieldingWriteChunk( *pTaken );
	}
	m_status.m_unTotalBytesWritten += RetireWrites();
	PostStatusIfDue();
}

void CBackupAppJob::YieldingWriteChunk( CChunkRead &read )
{
	m_pReadInWork = &read;
	const bool bHasRun = BYieldingCallThreadFunc( &CBackupAppJob::ThreadProcessChunkData );
	m_pReadInWork = NULL;

	CTavokClientApp *pApp = FindInstalledApp( m_contents.m_nAppID );
	if ( read.m_bCorrupt && pApp )
		pApp->ModifyStateFlags( k_EAppStateFilesCorrupt, 0 );
	if ( !bHasRun || !read.m_bProcessed )
		return DropChunk( read, "process" );

	if ( m_cubStoreSpaceLeft <= 0 )
	{
		YieldingFinishDiskStore();
		OpenNextDiskStore();
	}
	if ( !BIsPending() )
		return;

	m_cubStoreSpaceLeft -= read.m_pChunk->m_Index.m_uStoredSize;
	if ( !m_ChunkStore.BWriteChunkAsync( read.m_pChunk.get() ) )
		return Fail( k_EResultDiskFull, "Failed to post write to chunkstore %s", m_ChunkStore.GetDataFileName() );
	read.m_pChunk.release();
}

// On a work thread, because packing a chunk can take longer than a frame.
void CBackupAppJob::ThreadProcessChunkData()
{
	CChunkRead &read = *m_pReadInWork;
	if ( m_contents.m_bInstaller )
	{
		read.m_bProcessed = BUnpacksToItsDigest( m_ChunkStore, *read.m_pChunk );
		return;
	}
	read.m_bCorrupt = !BMatchesDigest( *read.m_pChunk );
	read.m_bProcessed = !read.m_bCorrupt && m_ChunkStore.CompressAndEncryptChunk( read.m_pChunk.get() );
}

void CBackupAppJob::DropChunk( const CChunkRead &read, const char *pchFailedStep )
{
	Log( "Failed to %s data from \"%s\" (%u bytes @ %llu), dropping chunk", pchFailedStep, read.m_strFileName.Get(),
		read.m_cubData, read.m_ulOffset );
	m_status.m_unBytesFailed += read.m_cubOriginal;

	const uint64 cubTolerated = m_contents.m_bInstaller ? 0 : m_status.m_unBytesToProcess * k_nPercentFailuresTolerated / 100;
	if ( BIsPending() && m_status.m_unBytesFailed > cubTolerated )
		Fail( k_EResultIOFailure, "Too many read failures (%llu bytes)", m_status.m_unBytesFailed );
}

// Returns the bytes of the writes that have finished since the last call.
uint64 CBackupAppJob::RetireWrites()
{
	bool bAllWritten = true;
	const uint64 cubRetired = m_ChunkStore.ProcessCompletedWrites( true, &bAllWritten );
	if ( !bAllWritten )
		Fail( k_EResultDiskFull, "Failed to write to chunkstore %s", m_ChunkStore.GetDataFileName() );
	return cubRetired;
}

void CBackupAppJob::OpenNextDiskStore()
{
	if ( !BIsPending() )
		return;

	m_cubStoreSpaceLeft = m_diskSet.ChooseDiskForPart();
	const CUtlString strDisk = m_diskSet.GetDiskFolder( m_diskSet.GetCurrentDisk() );
	if ( !BCreateDirectoryRecursive( strDisk ) )
		return Fail( k_EResultDiskFull, "Failed to create output folder %s: %m", strDisk.Get() );

	CUtlString strDataFile;
	CChunkDataStore::BuildDataFileName( strDisk, m_unCurrentDepotID, ++m_nStorePart, &strDataFile );
	if ( !m_ChunkStore.BOpenFileForWriting( strDataFile, m_unCurrentDepotID, true ) )
		return Fail( k_EResultDiskFull, "Failed to open chunkstore %s for writing: %m", strDataFile.Get() );

	CUtlBuffer bufKey;
	if ( !m_pUser->BGetDepotDecryptionKey( m_unCurrentDepotID, &bufKey ) )
		return Fail( k_EResultDiskFull, "Failed to get decryption key for depot %u", m_unCurrentDepotID );
	m_ChunkStore.SetEncryptionKey( static_cast< const uint8 * >( bufKey.Base() ), bufKey.TellMaxPut() );
	explicit_bzero( bufKey.Base(), bufKey.TellMaxPut() );
	Log( "Opened new backup disk store %s", strDataFile.Get() );
}

void CBackupAppJob::YieldingFinishDiskStore()
{
	while ( m_ChunkStore.GetPostedWriteBytes() > 0 )
	{
		m_conditionWriteDone.YieldingWait();
		m_status.m_unTotalBytesWritten += RetireWrites();
	}

	if ( !m_ChunkStore.Close() )
		Fail( k_EResultDiskFull, "Failed to write to chunkstore %s", m_ChunkStore.GetDataFileName() );
	if ( !BIsPending() )
		return;

	const uint64 cubDataFile = GetFileSizeExact( m_ChunkStore.GetDataFileName() );
	m_diskSet.AddPart( m_unCurrentDepotID, m_nStorePart, cubDataFile );
	Log( "Finished writing backup disk store %s (%u MB)", m_ChunkStore.GetDataFileName(), uint32( cubDataFile >> 20 ) );
}
