// The last steps of a build. The manifest always goes to the service, which gives it an id and signs it. The chunks go
// there too, or else into the folder of a local content server, laid out like the paths of download requests.

#include "clientdll/content/builder/depotbuilder.build.h"

#include "clientdll/content/builder/buildersupport.h"
#include "common/log/enum_names.h"
#include "core1/fileio.h"
#include "core1/pathmatch.h"
#include "public/rtime.h"

#include <fcntl.h>

namespace
{
constexpr int k_cSecBetweenProgressLines = 5;
constexpr int k_cWriteAttempts = 3;

constexpr int64 k_cMicroSecWithoutProgress = 1'800'000'000;
constexpr uint32 k_cMicroSecBetweenAttempts = 15'000'000;
}  // namespace

struct CDepotBuild::LocalCSSync_t
{
	// As it is spelled on disk. The folder gets a file for each chunk, so only the "Exact" functions are fast enough.
	CUtlString m_strChunkFolder;
	ManifestChunkSet_t m_setChunks;
	ChunkData_t m_chunk;
	uint32 m_cChecked = 0;
	uint32 m_cWritten = 0;
	uint64 m_cubWritten = 0;
};

// After a failure the files that were written stay, and the next build continues with the rest.
bool CDepotBuild::BYieldingSyncLocalContentServer()
{
	BUILDER_LOG( Progress, "Syncing local content server...\n" );
	if ( !m_ChunkStore.BOpenFileForReading( GetChunkStorePath(), m_uDepotID ) )
		return BFail( "ERROR! Failed opening chunk store \"%s\": %m.", GetChunkStorePath().Get() );

	CJobLocal< LocalCSSync_t > sync;
	sync->m_strChunkFolder.Format( "%s\\depot\\%u\\chunk", m_strLocalCSPath.Get(), m_uDepotID );
	if ( !BCreateDirectoryRecursive( sync->m_strChunkFolder ) )
		return BFail( "ERROR! Failed to create LCS folder \"%s\": %m.", sync->m_strChunkFolder.Get() );
	sync->m_strChunkFolder = CMatchedPath( CPathString( sync->m_strChunkFolder ).GetFullPath() ).Get();

	m_Manifest.GetUniqueChunks( sync->m_setChunks );
	CRTime rtLastLine;
	for ( const CManifestChunkData *pChunk : sync->m_setChunks )
	{
		if ( rtLastLine.CSecsPassed() > k_cSecBetweenProgressLines )
		{
			BUILDER_LOG(
				Progress, "Checked %u chunks, updated %u MB...\n", sync->m_cChecked, uint32( sync->m_cubWritten >> 20 ) );
			rtLastLine = CRTime();
		}
		if ( !BSyncLocalChunk( pChunk->m_SHA, *sync ) )
			return false;
		sync->m_cChecked++;
		GJobCur().BYieldingYieldIfTimeSliceUsed();
	}

	Log( "Local content server sync complete, %u files checked, %u files updated (%llu bytes).", sync->m_cChecked,
		sync->m_cWritten, sync->m_cubWritten );
	return true;
}

// A file of the right size counts as the right file.
bool CDepotBuild::BSyncLocalChunk( const CSHA &sha, LocalCSSync_t &sync )
{
	ChunkIndexEntry_t entry;
	if ( !m_ChunkStore.BFindChunk( sha, &entry ) )
		return BFail( "ERROR! Failed to read chunk from \"%s\".", m_ChunkStore.GetDataFileName() );

	const CUtlString strName = HexOfDigest( sha );
	const CManifestChunkData *pOldChunk = m_BaselineManifest.FindChunkBySHA( sha );
	if ( pOldChunk && pOldChunk->m_unCompressedSize != entry.m_uStoredSize )
		return BFail( "ERROR! Compressed LCS chunk size mismatch SHA %s, old %u, new %u", strName.Get(),
			pOldChunk->m_unCompressedSize, entry.m_uStoredSize );

	const CUtlStringBuilder strPath( "%s/%s", sync.m_strChunkFolder.Get(), strName.Get() );
	for ( int cAttempts = 0; GetFileSizeExact( strPath ) != entry.m_uStoredSize; cAttempts++ )
	{
		if ( cAttempts == k_cWriteAttempts )
			return BFail(
				"ERROR! Too many retries writing local CS file \"%s\" (%u bytes).", strPath.Get(), entry.m_uStoredSize );
		if ( !BWriteLocalChunk( sha, strPath, sync ) )
			return false;
	}
	return true;
}

bool CDepotBuild::BWriteLocalChunk( const CSHA &sha, const char *pchPath, LocalCSSync_t &sync )
{
	BDeleteFileExact( pchPath );
	sync.m_chunk.m_SHA = sha;
	if ( !m_ChunkStore.BReadChunk( &sync.m_chunk ) )
		return BFail( "ERROR! Failed to read LCS chunk from \"%s\".", m_ChunkStore.GetDataFileName() );

	CFileDescriptor fd( OpenFileExact( pchPath, O_WRONLY | O_CREAT | O_TRUNC ) );
	if ( !fd.BIsOpen() )
		return BFail( "ERROR! Failed to open local CS file \"%s\": %m.", pchPath );

	const uint32 cubStored = sync.m_chunk.m_Index.m_uStoredSize;
	if ( !BWriteWholeToDescriptor( fd.Get(), sync.m_chunk.m_Data.Base(), cubStored ) || !fd.BClose() )
		return BFail( "ERROR! Failed to write local CS file \"%s\" (%u bytes): %m.", pchPath, cubStored );

	sync.m_cWritten++;
	sync.m_cubWritten += cubStored;
	return true;
}

bool CDepotBuild::BYieldingUploadManifestAndChunks()
{
	AssertAsOrReturn( m_Manifest.BIsFinalized(), "New manifest not finalized for upload", false );

	// The service may need no chunk at all.
	if ( !m_ChunkStore.BOpenFileForReading( GetChunkStorePath(), m_uDepotID ) )
		Log( "Warning! Failed to open chunk store file %s", GetChunkStorePath().Get() );

	GID_t gidManifest;
	uint64 cubUploaded = 0;
	if ( !BYieldingUploadWithRetries( &gidManifest, &cubUploaded ) )
		return BFail( "ERROR! Failed to upload new manifest and chunks." );
	if ( !BYieldingKeepFinalManifest( gidManifest ) )
		return false;

	if ( m_bPreviousManifestReused )
		Log( "Success! Previous manifest (%llu) reused, no chunks uploaded.", gidManifest );
	else
		Log( "Success! New manifest (%llu) created and new chunks (%llu kB) uploaded.", gidManifest,
			KilobytesRoundedUp( cubUploaded ) );
	return true;
}

// Call this after a failed request. It returns true when it is time to try again, and false if the service has refused, or could
// not be reached for half an hour. So a break of the line does not cost a whole night's upload.
bool CDepotBuild::BYieldingWaitToTryAgain( CSTime &stLastProgress )
{
	m_MDSInterface.YieldingCloseConnection();
	if ( !m_MDSInterface.BHasConnectionFailed() )
		return false;

	BUILDER_LOG( Important, "Chunks transfer stalled, retrying ...\n" );
	if ( m_MDSInterface.BHasUploadProgress() )
	{
		stLastProgress.SetToServerTime();
		return true;
	}
	return GJobCur().BYieldingSleepUnlessExpired( k_cMicroSecBetweenAttempts, stLastProgress, k_cMicroSecWithoutProgress );
}

// Each attempt begins with the manifest, so it sends only the chunks that the service still lacks.
bool CDepotBuild::BYieldingUploadWithRetries( GID_t *pgidManifest, uint64 *pcubUploaded )
{
	CSTime stLastProgress;
	bool bRetry = false;
	bool bUploaded;
	do
	{
		uint64 cubAttempt;
		bUploaded = m_MDSInterface.BYieldingUploadNewDepotVersion( &m_Manifest, &m_ChunkStore, m_bMakePublic, BIsForLocalCS(),
			m_unBuildID, &cubAttempt, pgidManifest, &m_bPreviousManifestReused );
		*pcubUploaded += cubAttempt;

		// The service may have stored the new manifest before the connection was lost. At the next attempt it then reports that
		// the previous manifest was reused, although it means the new one.
		if ( bRetry )
			m_bPreviousManifestReused &= *pgidManifest == GetBaselineManifestGID();
		bRetry = true;
	} while ( !bUploaded && BYieldingWaitToTryAgain( stLastProgress ) );
	return bUploaded;
}

bool CDepotBuild::BYieldingKeepFinalManifest( GID_t gidManifest )
{
	CSTime stLastProgress;
	EResult eResult;
	do
		eResult = m_MDSInterface.EYieldingFetchDepotManifest( m_uDepotID, gidManifest, &m_FinalManifest );
	while ( eResult != k_EResultOK && BYieldingWaitToTryAgain( stLastProgress ) );
	if ( eResult != k_EResultOK )
		return BFail( "ERROR! Failed download final manifest (%s)", PchNameFromEResult( eResult ) );
	if ( !m_FinalManifest.BIs( m_uDepotID, gidManifest ) || !m_FinalManifest.BAreFilenamesEncrypted() )
		return BFail( "ERROR! Received invalid manifest file" );
	return BYieldingRunOnThread( [this] { return BWriteFinalManifest(); } );
}

bool CDepotBuild::BWriteFinalManifest()
{
	const GID_t gidManifest = m_FinalManifest.GetManifestGID();
	CUtlStringBuilder strPath( "%s/%u_%llu.manifest", m_strOutputFolder.Get(), m_uDepotID, gidManifest );
	if ( !m_FinalManifest.BSaveToFile( strPath ) )
		return BFail( "ERROR! Failed write manifest file %s: %m", strPath.Get() );

	if ( BIsForLocalCS() )
	{
		BUILDER_LOG( Progress, "Writing manifest to local content server...\n" );
		const CUtlStringBuilder strServedPath(
			"%s\\depot\\%u\\manifest\\%llu\\%u", m_strLocalCSPath.Get(), m_uDepotID, gidManifest, k_nManifestVersion );
		if ( !BWriteBufferToFile( m_FinalManifest.GetSerializedManifest( k_nManifestVersion ), strServedPath ) )
			return BFail( "ERROR! Failed copy manifest file \"%s\" to local CS: %m", strServedPath.Get() );
	}

	// The summary is only for people to read. The depot is complete without it.
	strPath.Append( ".txt" );
	m_FinalManifest.SetEncryptionKey( m_bufDepotKey );
	(void)m_FinalManifest.BDecryptFilenames();
	(void)m_FinalManifest.BWriteTextSummary( strPath );
	return true;
}
