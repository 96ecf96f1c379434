// The steps of a pass. Whatever waits, waits in ProcessIO, which moves all chunks in flight one stage further.

#include "clientdll/content/depotreconstruct.h"

#include "clientdll/apps/applog.h"
#include "clientdll/content/asyncfileio.h"
#include "clientdll/content/contentmanifest.h"
#include "clientdll/engine/tavokengine.h"
#include "common/jobs/joblocal.h"
#include "common/settings/deployment.h"
#include "core1/fileio.h"
#include "core1/validate.h"

#include <fcntl.h>

namespace
{
ConVar s_cIOThreads( "@DepotReconstructionNumIOThreads", "1", FCVAR_NONE, "Threads that read and write the chunks of an update" );
ConVar s_cSecProgressTimeout( "@DepotDownloadProgressTimeout", "120", FCVAR_NONE, "Seconds that an update may make no progress" );

// The job's IO cache counts a chunk by its packed size until it is unpacked. Without this second limit, content that
// packs very well could fill the cache, and then grow to any multiple of it.
constexpr uint64 k_cubToUnpackMax = 32 * 1024 * 1024;

constexpr uint64 k_nProgressScale = 1024;

void Wipe( CUtlBuffer &bufKey )
{
	if ( bufKey.TellMaxPut() > 0 )
		explicit_bzero( bufKey.Base(), bufKey.TellMaxPut() );
	bufKey.Clear();
}
}  // namespace

CDepotReconstruct::CDepotReconstruct( IAppUpdateDepotsJob *pAppUpdateJob, CDepotReconstructCtx *pCtx )
	: m_pAppUpdateJob( pAppUpdateJob ), m_pCtx( pCtx ),
	  m_conditionHasResults( GTavokEngine().GetFrameFunctionMgr(), [this] { return BHasResults(); } )
{
	if ( BSettingListsID( g_FallbackDepotID, pCtx->GetDepotID() ) )
	{
		uint8 rgubKey[CDepotKey::k_cubKey];
		const char *pchHex = g_FallbackDepotKey.GetString();
		if ( Q_hextobinary( pchHex, Q_strlen( pchHex ), rgubKey, sizeof( rgubKey ) ) == sizeof( rgubKey ) )
			m_keyFallback.Put( rgubKey, sizeof( rgubKey ) );
		explicit_bzero( rgubKey, sizeof( rgubKey ) );
	}
	AttachToDecryptPool();
}

CDepotReconstruct::~CDepotReconstruct()
{
	m_pAppUpdateJob = NULL;
	m_pCtx->UnregisterDownloadHandler( this );
	DetachFromDecryptPool();
	if ( m_pFileIO )
		std::ignore = BCloseStagedFiles();
	Wipe( m_key );
	Wipe( m_keyFallback );
}

void CDepotReconstruct::SetKey( const CUtlBuffer &bufKey )
{
	Wipe( m_key );
	m_key.Put( bufKey.Base(), bufKey.TellMaxPut() );
}

// The format names the step that has failed. Only the first error is kept, and none once the job is cancelled.
void CDepotReconstruct::SetError( EAppUpdateError eError, const char *pchFormat, ... )
{
	if ( BShouldStop() )
		return;

	char rgchStep[256];
	va_list args;
	va_start( args, pchFormat );
	Q_vsnprintf( rgchStep, sizeof( rgchStep ), pchFormat, args );
	va_end( args );

	m_eError = eError;
	m_strError.Format( "Failed updating depot %u while %s", m_pCtx->GetDepotID(), rgchStep );
}

bool CDepotReconstruct::BShouldStop() const
{
	return m_eError != k_EAppUpdateErrorNoError || m_pAppUpdateJob->BIsCancelled();
}

EAppUpdateError CDepotReconstruct::UpdateDepot()
{
	if ( !BInitStaging() )
		return m_eError;

	RequestDownloads( "starting download" );
	for ( const ChangedFile_t &changedFile : m_pCtx->m_vecChangedFiles )
	{
		if ( BShouldStop() )
			break;
		ProcessFile( *changedFile.pFile );
	}
	while ( m_pCtx->m_cbBytesStaged < m_pCtx->m_cbBytesToStage && !BShouldStop() )
		ProcessIO();

	m_pCtx->UnregisterDownloadHandler( this );
	FinishStaging();
	return m_eError;
}

bool CDepotReconstruct::BInitStaging()
{
	if ( m_pCtx->m_StagingPath.Get()[0] != '/' )
		SetError( k_EAppUpdateErrorMissingConfiguration, "getting staging path" );
	else if ( m_key.TellMaxPut() != CDepotKey::k_cubKey )
		SetError( k_EAppUpdateErrorMissingDecryptionKey, "start staging" );
	else if ( !BCreateDirectoryRecursiveExact( m_pCtx->m_StagingPath ) )
		SetError( k_EAppUpdateErrorDiskWriteFailure, "creating staging path: %m" );
	else
	{
		m_pFileIO = CreateFileIO();
		m_pFileIO->SetLogFile( &GetContentLogFile() );
	}
	return m_pFileIO != nullptr;
}

std::unique_ptr< IAsyncFileIOHandler > CDepotReconstruct::CreateFileIO()
{
	return std::unique_ptr< IAsyncFileIOHandler >(
		CreateAsyncFileIOHandler( m_pCtx->m_InstallPath, m_pCtx->m_StagingPath, s_cIOThreads.GetInt() ) );
}

void CDepotReconstruct::RequestDownloads( const char *pchStep )
{
	if ( !BShouldStop() && !m_pCtx->BRequestDownloads( this ) )
		SetError( k_EAppUpdateErrorNoConnection, "%s", pchStep );
}

// Starts the reads of the file's local chunks, at the pace that memory and the download allow.
void CDepotReconstruct::ProcessFile( const CManifestFileMapping &file )
{
	CJobLocal< CUtlVector< const CManifestChunkData * > > vecChunks;
	file.GetChunksSortedByOffset( *vecChunks );

	uint64 ulOffset = 0;
	for ( const CManifestChunkData *pChunk : *vecChunks )
	{
		AssertMsg( pChunk->m_ulOffset == ulOffset, "Chunk offset mismatch for file %s when recreating depot!", file.GetName() );
		CLocationInfo *pInfo = m_pCtx->FindLocation( &pChunk->m_SHA );
		if ( !pInfo || pChunk->m_ulOffset != ulOffset )
			return SetError( k_EAppUpdateErrorUnspecified, "getting chunk info" );
		ulOffset += pChunk->m_unOriginalSize;

		if ( !pInfo->BAwaitsLocalRead() )
			continue;
		PostLocalRead( pChunk->m_SHA, *pInfo );

		while ( !BShouldStop() && ( GetFreeChunkBufferSize() == 0 || BLocalReadsAheadOfDownload() ) )
			ProcessIO();
		if ( BShouldStop() )
			return;
	}
	GJobCur().BYieldingYieldIfTimeSliceUsed();
}

// Local reads are faster than the download. If they ran ahead, they would fill the IO cache and leave the line idle.
bool CDepotReconstruct::BLocalReadsAheadOfDownload() const
{
	const uint64 cubToRetrieve = m_pCtx->m_cbBytesToRetrieveFromFiles + m_pCtx->m_cbBytesToRetrieveFromStore;
	const uint64 cubRetrieved = m_pCtx->m_cbBytesRetrievedFromFiles + m_pCtx->m_cbBytesRetrievedFromStore;
	if ( m_pCtx->m_cbBytesDownloaded >= m_pCtx->m_cbBytesToDownload || cubToRetrieve == 0 )
		return false;
	return cubRetrieved * k_nProgressScale / cubToRetrieve >
		m_pCtx->m_cbBytesDownloaded * k_nProgressScale / m_pCtx->m_cbBytesToDownload;
}

uint32 CDepotReconstruct::GetFreeChunkBufferSize()
{
	const uint32 cubFree = m_pAppUpdateJob->GetFreeIOCacheBytes();
	return m_cubToUnpack < k_cubToUnpackMax ? cubFree : 0;
}

bool CDepotReconstruct::BHasResults() const
{
	return m_pFileIO ? BHasDecryptedChunks() || m_pFileIO->BHasCompletedItem() : m_PreloadChunkStore.BHasCompletedWrites();
}

// Takes what the threads have finished. If that is nothing, it sleeps until there is something, or for one frame.
void CDepotReconstruct::ProcessIO()
{
	bool bProgress = BHasDecryptedChunks();
	if ( bProgress )
		DispatchDecryptedChunks();
	for ( ; BTakeCompletedFileIO(); bProgress = true )
		GJobCur().BYieldingYieldIfTimeSliceUsed();
	PublishPoolStats();

	if ( !m_pAppUpdateJob->BIsRestoring() )
		RequestDownloads( "updating download" );

	if ( bProgress )
	{
		m_stLastProgress.SetToServerTime();
		GJobCur().BYieldingYieldIfTimeSliceUsed();
		return;
	}
	if ( BTimedOut() )
		SetError( k_EAppUpdateErrorConnectionTimeout, "waiting for progress" );
	m_conditionHasResults.YieldingWait();
}

bool CDepotReconstruct::BTimedOut() const
{
	return m_stLastProgress.GetMicroSecsPassed() / k_cMicroSecPerSecond > s_cSecProgressTimeout.GetInt();
}

// Waits for the chunks in flight. If all is staged then, it adds the files and folders that have no chunks.
void CDepotReconstruct::FinishStaging()
{
	m_pFileIO->FinishRequests();
	while ( !m_pFileIO->BAllRequestsFinished() || m_nOutstandingWorkItems > 0 )
		ProcessIO();
	if ( !BCloseStagedFiles() )
		SetError( k_EAppUpdateErrorDiskWriteFailure, "closing staged files" );
	if ( m_pCtx->m_cbBytesStaged < m_pCtx->m_cbBytesToStage )
		return;

	for ( const ChangedFile_t &changedFile : m_pCtx->m_vecChangedFiles )
	{
		if ( BShouldStop() )
			return;
		AssertAs( changedFile.unBytesWritten == changedFile.pFile->GetSize(),
			"vecChangedFiles[iFile].unBytesWritten == pFile->GetSize()" );
		CreateIfEmpty( *changedFile.pFile );
		GJobCur().BYieldingYieldIfTimeSliceUsed();
	}
}

// If bytes are refused only now, the patch state lists chunks that are lost. The next run must not trust it.
bool CDepotReconstruct::BCloseStagedFiles()
{
	const bool bAllWritten = m_pFileIO->BClose();
	m_pFileIO.reset();
	if ( !bAllWritten )
		m_pCtx->DeletePatchState();
	return bAllWritten;
}

void CDepotReconstruct::CreateIfEmpty( const CManifestFileMapping &file )
{
	if ( file.GetSize() != 0 )
		return;

	const CUtlString strPath = file.GetPathIn( m_pCtx->m_StagingPath );
	if ( file.BIsDirectory() )
	{
		if ( !BCreateDirectoryRecursiveExact( strPath ) )
			SetError( k_EAppUpdateErrorDiskWriteFailure, "creating app folder \"%s\": %m", strPath.Get() );
	}
	else if ( !CFileDescriptor( OpenFileExact( strPath, O_RDWR | O_CREAT | O_TRUNC ) ).BClose() )
		SetError( k_EAppUpdateErrorDiskWriteFailure, "creating empty file \"%s\": %m", strPath.Get() );
}

DEFINE_VALIDATE( CDepotReconstruct, m_PreloadChunkStore, m_key, m_keyFallback, m_strError, m_pFileIO )
