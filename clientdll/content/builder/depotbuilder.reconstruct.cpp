/*
 * Checks the chunks of a local store against their hashes, or rebuilds a depot's files from such a
 * store. Both kinds of work share a base item that holds the open store, the current chunk and the
 * depot key, and frees them when the job ends. The store is opened and the key fetched before a
 * chunk is unpacked. In a rebuild, the list of files comes from the served manifest and their
 * bytes from the local store; served chunks are only compared. Download callbacks leave their
 * result in a member, where the waiting job finds it.
 */
#include "clientdll/content/builder/depotbuilder.reconstruct.h"

#include "clientdll/cm/cminterface.h"
#include "clientdll/content/builder/buildersupport.h"
#include "clientdll/user/user.h"
#include "core1/fileio.h"
#include "core1/filestream.h"

namespace
{
// Two minutes, counted anew for each manifest or chunk that is waited for.
constexpr int64 k_cMicroSecFetchTimeout = 120'000'000;
// Sent with each chunk request, whatever the real size of the chunk.
constexpr uint32 k_cubChunkRequested = 1024 * 1024;
constexpr uint32 k_cubFreeChunkBuffer = 64 * 1024 * 1024;
}  // namespace

// Asserts with a message, and leaves the function with false.
#define REQUIRE( exp, ... )                                                                                                      \
	do                                                                                                                           \
	{                                                                                                                            \
		if ( !( exp ) )                                                                                                          \
		{                                                                                                                        \
			AssertMsg( false, __VA_ARGS__ );                                                                                     \
			return false;                                                                                                        \
		}                                                                                                                        \
	} while ( false )

CChunkStoreItem::CChunkStoreItem( CUser *pUser, AppId_t unAppID, const char *pchChunkStorePath )
	: CDepotBuilderItem( pUser ), m_strChunkStorePath( pchChunkStorePath ), m_unAppID( unAppID )
{}

void CChunkStoreItem::YieldingRun()
{
	m_eStatus = k_EDepotBuildStatusProcessingData;
	// The subclass supplies the work and reports by its result alone; the status is set only here
	// and by the job's destructor.
	SetOutcome( BYieldingProcessStore() );
}

// The item can outlive its job for as long as the handle stays open, so the store, the chunk data
// and the key are not left to the destructor. The whole allocation of the key's buffer is wiped,
// not just the bytes in use, and explicit_bzero is not optimized away.
void CChunkStoreItem::OnJobEnded()
{
	m_ChunkStore.Close();
	m_chunk.m_Data.Purge();
	if ( m_bufDepotKey.Base() )
		explicit_bzero( m_bufDepotKey.Base(), m_bufDepotKey.NumAllocated() );
}

// The key stays in a member because a rebuild needs it again, for the file names of the manifest
// and for the served chunks. Both callers have opened the store by then.
bool CChunkStoreItem::BYieldingGetDepotKey( DepotId_t unDepotID )
{
	if ( m_pUser->GetCMInterface().BYieldingGetDecryptionKeyForDepot( m_unAppID, unDepotID, &m_bufDepotKey ) != k_EResultOK )
		return false;
	m_ChunkStore.SetEncryptionKey( static_cast< const uint8 * >( m_bufDepotKey.Base() ), m_bufDepotKey.TellPut() );
	return true;
}

CVerifyChunkStore::CVerifyChunkStore( CUser *pUser, AppId_t unAppID, DepotId_t unDepotID, const char *pchChunkStorePath )
	: CChunkStoreItem( pUser, unAppID, pchChunkStorePath ), m_unDepotID( unDepotID )
{}

bool CVerifyChunkStore::BYieldingProcessStore()
{
	if ( !m_ChunkStore.BOpenFileForReading( m_strChunkStorePath, m_unDepotID ) )
	{
		Msg( "Failed to open chunk store \"%s\"\n", m_strChunkStorePath.Get() );
		return false;
	}
	if ( !BYieldingGetDepotKey( m_unDepotID ) )
	{
		Msg( "Failed to get encryption key for depotID %u\n", m_unDepotID );
		return false;
	}

	bool bAllGood = true;
	m_cEntries = m_ChunkStore.GetChunkCount();
	// The counter is also the index. Each turn puts the hash of the next chunk into m_chunk, where
	// BVerifyChunk expects it, and the loop ends when there is no chunk at the index.
	for ( ; m_ChunkStore.BGetChunkByIndex( m_cEntriesDone, NULL, &m_chunk.m_SHA ); m_cEntriesDone++ )
	{
		// With &= the call is made even after an earlier failure, so one run reports each bad
		// chunk. A short-circuiting && would skip the rest.
		bAllGood &= BVerifyChunk();
		GJobCur().BYieldingYieldIfTimeSliceUsed();
	}
	Msg( "Finished verify chunk store \"%s\" \n", m_strChunkStorePath.Get() );
	return bAllGood;
}

bool CVerifyChunkStore::BVerifyChunk()
{
	// A reference, so the messages below show the entry as it is after the chunk has been read,
	// not as it was for the previous one.
	const ChunkIndexEntry_t &entry = m_chunk.m_Index;
	const bool bRead = m_ChunkStore.BReadChunk( &m_chunk );
	if ( !bRead || !m_ChunkStore.DecryptAndDecompressChunk( &m_chunk ) )
	{
		Msg( "Failed to %s chunk %s ( entry %u of %u, offset %llu, size %u).\n", bRead ? "unpack" : "read",
			HexOfDigest( m_chunk.m_SHA ).Get(), m_cEntriesDone, m_cEntries, entry.m_uOffset, entry.m_uStoredSize );
		return false;
	}

	// Unpacking without an error is not enough: the hash is taken over the unpacked bytes and must
	// equal the one under which the store lists the chunk.
	const CSHA sha = DigestOf( m_chunk.m_Data.Base(), entry.m_uOriginalSize );
	if ( sha != m_chunk.m_SHA )
		Msg( "SHA mismatch for chunk %s ( entry %u of %u, offset %llu, size %u, got SHA %s ).\n",
			HexOfDigest( m_chunk.m_SHA ).Get(), m_cEntriesDone, m_cEntries, entry.m_uOffset, entry.m_uOriginalSize,
			HexOfDigest( sha ).Get() );
	return sha == m_chunk.m_SHA;
}

// NULL and an empty folder both mean the current one. The full path is worked out here, not in the
// job, so a later change of the working directory has no effect.
CDepotReconstructBuild::CDepotReconstructBuild(
	CUser *pUser, AppId_t unAppID, const char *pchManifestPath, const char *pchChunkStorePath, const char *pchFolder )
	: CChunkStoreItem( pUser, unAppID, pchChunkStorePath ), m_strManifestPath( pchManifestPath ),
	  m_strFolder( CPathString( pchFolder && pchFolder[0] ? pchFolder : "." ).GetFullPath() )
{}

void CDepotReconstructBuild::OnJobEnded()
{
	// Must come before the members are cleared. Otherwise a late response could fill them again,
	// or reach an item that has been freed.
	m_pUser->GetDownloadManager().RemoveCallbackHandler( this );
	m_pReceivedManifest = NULL;
	m_pReceivedChunk = NULL;
	CChunkStoreItem::OnJobEnded();
}

void CDepotReconstructBuild::OnDepotChunkDataReceived( EResult eResult, CChunkResponseData *pChunk, const char * )
{
	// A late answer to an earlier request has another hash and is ignored. A failed answer is not
	// recorded either, so the job then waits until its time is up.
	if ( eResult == k_EResultOK && pChunk && pChunk->m_SHA == m_shaRequested )
		m_pReceivedChunk = pChunk;
}

void CDepotReconstructBuild::OnDepotManifestReceived( EResult eResult, CManifestResponseData *pManifest, const char * )
{
	// Accepts only the very manifest that the local file names, by depot and by manifest ID.
	if ( eResult == k_EResultOK && pManifest && m_LocalManifest.BIs( pManifest->m_unDepotID, pManifest->m_gidManifest ) )
		m_pReceivedManifest = pManifest;
}

uint32 CDepotReconstructBuild::GetFreeChunkBufferSize()
{
	// A constant is enough, since the job asks for one chunk at a time.
	return k_cubFreeChunkBuffer;
}

bool CDepotReconstructBuild::BYieldingFetchCurrentDepotManifest()
{
	if ( !m_pUser->GetDownloadManager().BRequestManifest( m_LocalManifest.GetDepotID(), m_LocalManifest.GetManifestGID(), this ) )
		return false;
	REQUIRE( BYieldingWaitUntil( [this] { return m_pReceivedManifest != NULL; }, k_cMicroSecFetchTimeout ),
		"Timed out waiting on response for CDepotBuilder::BYieldingFetchCurrentDepotManifest" );
	return true;
}

bool CDepotReconstructBuild::BYieldingFetchDepotChunkData( const CSHA &sha )
{
	// Both members must be set before the request. A chunk that came after its wait had timed out
	// may still be held here, and it would end the new wait at once with the wrong data.
	m_shaRequested = sha;
	m_pReceivedChunk = NULL;

	CJobLocal< CUtlVector< ChunkRequest_t > > vecRequests;
	vecRequests->AddToTail( ChunkRequest_t{ sha, k_cubChunkRequested } );
	REQUIRE( m_pUser->GetDownloadManager().BRequestChunks( m_LocalManifest.GetDepotID(), *vecRequests, this ),
		"Request failed for CDepotBuilder::BYieldingFetchDepotChunkData" );
	REQUIRE( BYieldingWaitUntil( [this] { return m_pReceivedChunk != NULL; }, k_cMicroSecFetchTimeout ),
		"Timed out waiting on response for CDepotBuilder::BYieldingFetchDepotChunkData" );
	return true;
}

bool CDepotReconstructBuild::BYieldingProcessStore()
{
	// Comes first because the depot ID and the manifest ID for all later steps are taken from this
	// file.
	REQUIRE( m_LocalManifest.BThreadedLoadFromFile( m_strManifestPath, NULL ), "Invalid manifest file %s, failed to deserialize.",
		m_strManifestPath.Get() );
	REQUIRE( m_ChunkStore.BOpenFileForReading( m_strChunkStorePath, m_LocalManifest.GetDepotID() ),
		"Invalid content store file %s", m_strChunkStorePath.Get() );

	// A folder whose path was too long is empty, and the files would go to the root.
	if ( m_strFolder.IsEmpty() || !BYieldingGetDepotKey( m_LocalManifest.GetDepotID() ) )
		return false;
	AssertAsOrReturn( BYieldingFetchCurrentDepotManifest(), "pManifestData", false );

	// Decrypting fails on a name that would lead out of the folder.
	CContentManifest &manifest = *m_pReceivedManifest->m_pManifest;
	// Only a check: if the counts differ, the work goes on with the served manifest.
	AssertAs( manifest.GetFileMappingCount() == m_LocalManifest.GetFileMappingCount(),
		"pManifestFromServer->GetFileMappingCount() == manifest->GetFileMappingCount()" );
	// The key has to be set before the names are decrypted, and the names decrypted before
	// BYieldingRecreateDepot makes paths of them. The lambda holds the manifest by reference;
	// m_pReceivedManifest keeps it alive during the wait.
	manifest.SetEncryptionKey( m_bufDepotKey );
	REQUIRE( BYieldingRunOnThread( [&manifest] { return manifest.BDecryptFilenames(); } ), "Failed to decrypt filenames" );
	return BYieldingRecreateDepot( manifest );
}

// A bad chunk ends only its file. A file that cannot be opened ends the whole work.
bool CDepotReconstructBuild::BYieldingRecreateDepot( const CContentManifest &manifest )
{
	bool bAllWritten = true;
	for ( const CManifestFileMapping *pFile : manifest.GetFileMappings() )
	{
		CJobLocal< CUtlString > strPath( pFile->GetPathIn( m_strFolder ) );
		if ( pFile->BIsDirectory() )
			bAllWritten &= BCreateDirectoryRecursive( *strPath );
		else
		{
			CJobLocal< CFileWriter > writer;
			// Done before the chunks are looked at, so a file without chunks is opened as well.
			REQUIRE( writer->BSetFile( *strPath ), "Failed to open file %s for writing!", strPath->Get() );
			bAllWritten &= BYieldingRecreateFile( *pFile, *strPath, *writer );
		}
		GJobCur().BYieldingYieldIfTimeSliceUsed();
	}
	return bAllWritten;
}

// Writes the chunks one after the other without seeking, so in order of offset they must cover the
// file with no gap and no overlap. Chunks of 100 and 50 bytes need the offsets 0 and 100 and a
// file size of 150. A file of size 0 has no chunks and succeeds.
bool CDepotReconstructBuild::BYieldingRecreateFile( const CManifestFileMapping &file, const char *pchPath, CFileWriter &writer )
{
	CJobLocal< CUtlVector< const CManifestChunkData * > > vecChunks;
	file.GetChunksSortedByOffset( *vecChunks );

	uint64 ulOffset = 0;
	for ( const CManifestChunkData *pChunk : *vecChunks )
	{
		REQUIRE( pChunk->m_ulOffset == ulOffset, "Chunk offset mismatch for file %s when recreating depot!", pchPath );
		m_chunk.m_SHA = pChunk->m_SHA;
		REQUIRE( m_ChunkStore.BReadChunk( &m_chunk ), "Chunk missing for file %s when recreating depot!", pchPath );

		const uint32 cubChunk = pChunk->m_unOriginalSize;
		// The order of the tests matters. The hash reads cubChunk bytes, a number from the
		// manifest, so the unpacked size must be known to equal it first.
		REQUIRE( m_ChunkStore.DecryptAndDecompressChunk( &m_chunk ) && m_chunk.m_Index.m_uOriginalSize == cubChunk &&
				DigestOf( m_chunk.m_Data.Base(), cubChunk ) == pChunk->m_SHA,
			"Chunk mismatch for file %s when recreating depot!", pchPath );

		// Returns nothing: a served chunk that is absent or different raises an assert, and the
		// file is still written from the local store. This downloads each chunk, so a rebuild
		// takes as long as fetching the depot piece by piece.
		YieldingCheckServedChunk( *pChunk );
		if ( !writer.Write( m_chunk.m_Data.Base(), cubChunk ) )
			return false;
		ulOffset += cubChunk;
	}
	// Finds chunks missing at the end of the file, which the offset test in the loop cannot
	// notice.
	REQUIRE( ulOffset == file.GetSize(), "Chunk missing for file %s when recreating depot!", pchPath );
	return true;
}

void CDepotReconstructBuild::YieldingCheckServedChunk( const CManifestChunkData &chunk )
{
	AssertAs( BYieldingFetchDepotChunkData( chunk.m_SHA ),
		"BYieldingFetchDepotChunkData( pManifestFromServer->GetDepotID(), pChunkData->m_SHA, &pChunkFromCS )" );
	// Moved out of the member, so the data is freed on return and does not stay until the next
	// request. It is NULL if the fetch failed, and the check below then leaves.
	const CRefPtr< CChunkResponseData > pChunkFromCS = std::move( m_pReceivedChunk );
	AssertOrReturn( pChunkFromCS );

	CUtlMemory< uint8 > &data = pChunkFromCS->m_BufData;
	// Unpacks in place: the buffer holds the packed bytes before the call and the original ones
	// after it. A result of 0 counts as failure and is tested before anything is hashed.
	const uint32 cubOriginal =
		CChunkDataStore::DecryptAndUnzipToBuffer( m_bufDepotKey, chunk.m_unOriginalSize, pChunkFromCS->m_cubData, &data );
	AssertAs( cubOriginal > 0 && DigestOf( data.Base(), cubOriginal ) == chunk.m_SHA,
		"0 == Q_memcmp( shaCS.m_digest, pChunkData->m_SHA.m_shaDigest, k_cubSHA1Hash )" );
}
