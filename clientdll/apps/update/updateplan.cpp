/*
 * Plans one depot after the other: YieldingBuild makes a context, and YieldingPrepareDepot fills
 * it by listing the files to write, indexing the chunks of the depot's installed files by hash,
 * choosing a source for the chunks of the listed files, and preparing the staging folder. The
 * steps share m_failure: a step that fails sets it, and BShouldStop then keeps the staging step
 * and the next depots from starting. Only PreallocateFiles leaves the job's thread, and the job
 * waits for it. The contexts stay in the map after the build, so that GetTotals can sum their
 * counters.
 */
#include "clientdll/apps/update/updateplan.h"

#include "clientdll/apps/applog.h"
#include "clientdll/apps/update/filevalidator.h"
#include "clientdll/apps/update/installfolder.h"
#include "clientdll/content/contentmanifest.h"
#include "clientdll/content/depotreconstructctx.h"
#include "common/jobs/joblocal.h"
#include "core1/fileio.h"
#include "core1/validate.h"

using namespace DepotReconstructHelpers;
using FileList_t = CUtlVector< const CManifestFileMapping * >;
using ChunkList_t = CUtlVector< const CManifestChunkData * >;

// Whether the chunks, in the order of their offsets, follow each other from the file's first byte to its last.
static bool BChunksCoverFile( const ChunkList_t &vecChunks, const CManifestFileMapping &file )
{
	// Chunks of 100 and 50 bytes at the offsets 0 and 100 cover a file of 150 bytes. With the
	// second at 120 there is a gap, at 80 an overlap, and both give false. A file of 0 bytes
	// passes without chunks.
	uint64 unOffset = 0;
	for ( const CManifestChunkData *pChunk : vecChunks )
	{
		// An empty chunk would not move unOffset, so the offset test alone would let it through.
		if ( pChunk->m_ulOffset != unOffset || pChunk->m_unOriginalSize == 0 )
			return false;
		unOffset += pChunk->m_unOriginalSize;
	}
	return unOffset == file.GetSize();
}

static void AppendDepots( CUtlStringBuilder &strText, const CDepotCollection &build )
{
	for ( const DepotInfo_s &depot : build.GetDepots() )
		strText.AppendFormat( "%u (%llu),", depot.m_unDepotID, depot.m_gidManifest );
}

CUpdatePlan::CUpdatePlan( const UpdateContext_t &context, const CFileValidator &validator )
	: m_context( context ), m_validator( validator )
{}

// Defined here because the header only declares the classes that the unique_ptrs delete, and
// deleting needs their full types.
CUpdatePlan::~CUpdatePlan() = default;

void CUpdatePlan::Clear()
{
	m_mapReconstructCtx.RemoveAll();
}

UpdateFailure_t CUpdatePlan::YieldingBuild(
	CDepotDownloadMgr &downloads, const CTavokClientApp &app, const char *pchChunkStoreFolder )
{
	m_pInstallFolder = std::make_unique< CInstallFolder >( m_context.m_strInstallFolder );
	for ( const DepotInfo_s &depot : m_context.m_TargetDepots.GetDepots() )
	{
		if ( BShouldStop() )
			break;

		CDepotReconstructCtx *pCtx =
			new CDepotReconstructCtx( downloads, app, m_context.m_TargetDepots.GetManifest( depot.m_unDepotID ) );
		// The map owns the context before the first yield, so it is freed with the plan if the job
		// is deleted while it waits.
		m_mapReconstructCtx.InsertOrOverwrite( depot.m_unDepotID, std::unique_ptr< CDepotReconstructCtx >( pCtx ) );
		YieldingPrepareDepot( *pCtx, pchChunkStoreFolder );
	}
	m_pInstallFolder.reset();
	return m_failure;
}

void CUpdatePlan::YieldingPrepareDepot( CDepotReconstructCtx &ctx, const char *pchChunkStoreFolder )
{
	const DepotId_t unDepotID = ctx.m_pTargetManifest->GetDepotID();
	if ( !ctx.BInitChunkStoresAndPaths( pchChunkStoreFolder ) )
	{
		m_failure = UpdateFailure(
			k_EAppUpdateErrorUnspecified, "Failed to initialize depotID %u \"%s\"", unDepotID, pchChunkStoreFolder );
		return;
	}

	YieldingBuildChangedFileList( ctx );
	// A depot without changed files needs no chunk sources, but it still goes through the staging
	// step, which writes its patch state.
	if ( !ctx.m_vecChangedFiles.IsEmpty() )
	{
		YieldingBuildInstalledChunkMap( unDepotID );
		YieldingPlanChunkSources( ctx );
		// The next depot must find only the chunks of its own installed files.
		m_mapInstalledChunks.Purge();
	}

	// A preload writes only into the depot cache.
	if ( !BShouldStop() && !m_context.m_job.BIsPreloading() )
		YieldingPrepareStaging( ctx );
}

void CUpdatePlan::YieldingBuildChangedFileList( CDepotReconstructCtx &ctx )
{
	for ( const CManifestFileMapping *pFile : ctx.m_pTargetManifest->GetFileMappings() )
	{
		if ( BMustWriteFile( pFile ) )
			ctx.AddChangedFile( pFile );
		GJobCur().BYieldingYieldIfTimeSliceUsed();
	}
}

bool CUpdatePlan::BMustWriteFile( const CManifestFileMapping *pNewFile )
{
	if ( m_context.m_TargetDepots.FindFileMapping( pNewFile ) != pNewFile )
		return false;  // a later depot has the same path
	// A user config file that is already in the install folder is kept, even if the target build
	// has other content for it.
	if ( ( pNewFile->GetFlags() & k_EDepotFileFlagUserConfig ) &&
		BEntryExists( m_pInstallFolder->FindPath( pNewFile->GetName() ) ) )
		return false;

	// In a first install, the validation has looked for the target build's files, but not for its folders.
	if ( !m_context.BHasInstalledBuild() )
		return pNewFile->BIsDirectory() || !m_validator.BIsIntact( pNewFile );

	// The same content in both builds is not enough: a file that is damaged or missing on disk
	// must be written again.
	const CManifestFileMapping *pOldFile = m_context.m_ActiveDepots.FindFileMapping( pNewFile );
	return !pOldFile || pOldFile->m_SHAContent != pNewFile->m_SHAContent || !m_validator.BIsIntact( pOldFile );
}

void CUpdatePlan::YieldingBuildInstalledChunkMap( DepotId_t unDepotID )
{
	CJobLocal< FileList_t > vecFiles;
	m_context.m_ActiveDepots.GetDepotFileMappings( unDepotID, &*vecFiles );
	for ( const CManifestFileMapping *pFile : *vecFiles )
	{
		// Chunks are copied out of these files later, so the content on disk must be what the
		// manifest says. User config files are left out even if they are intact now.
		if ( ( pFile->GetFlags() & ( k_EDepotFileFlagDirectory | k_EDepotFileFlagUserConfig ) ) ||
			!m_validator.BIsIntact( pFile ) )
			continue;
		// If several files hold the same chunk, the last one becomes its source. Any would do, as
		// the hash is the same.
		for ( const CManifestChunkData &chunk : pFile->m_vecChunks )
			m_mapInstalledChunks.InsertOrOverwrite( chunk.m_SHA, pFile );
		GJobCur().BYieldingYieldIfTimeSliceUsed();
	}
}

void CUpdatePlan::YieldingPlanChunkSources( CDepotReconstructCtx &ctx )
{
	CJobLocal< ChunkList_t > vecChunks;
	for ( ChangedFile_t &changedFile : ctx.m_vecChangedFiles )
	{
		changedFile.pFile->GetChunksSortedByOffset( *vecChunks );
		if ( !BChunksCoverFile( *vecChunks, *changedFile.pFile ) )
		{
			m_failure = UpdateFailure( k_EAppUpdateErrorUnspecified, "Chunk offset mismatch for file %s when recreating depot!",
				changedFile.pFile->GetName() );
			return;
		}

		for ( const CManifestChunkData *pChunk : *vecChunks )
		{
			// The order of preference is chunk store, installed file, download. A chunk that is
			// both in a store and in an installed file is read from the store, and pSourceFile
			// stays NULL.
			const bool bInStore = ctx.FindChunkInStores( &pChunk->m_SHA ) != NULL;
			const CManifestFileMapping *pSourceFile = bInStore ? NULL : m_mapInstalledChunks.FindOrDefault( pChunk->m_SHA );
			const ESourceLocation eLocation = bInStore ? eChunkStore : pSourceFile ? eFile : eDownload;

			// Counted once for each place in a file, whatever the source: a chunk of 1000 bytes
			// that is used twice adds 2000.
			ctx.m_cbBytesToStage += pChunk->m_unOriginalSize;
			if ( !ctx.AddSHASourceInfo( &pChunk->m_SHA, eLocation, pChunk->m_unOriginalSize, pChunk->m_unCompressedSize,
					 &changedFile, pSourceFile ) )
			{
				m_failure = UpdateFailure( k_EAppUpdateErrorUnspecified, "Failed to plan file %s", changedFile.pFile->GetName() );
				return;
			}
		}
		GJobCur().BYieldingYieldIfTimeSliceUsed();
	}
}

void CUpdatePlan::YieldingPrepareStaging( CDepotReconstructCtx &ctx )
{
	// The staged files are taken over only if the state file can be read and is then confirmed.
	// Otherwise the depot is prepared afresh, even in an update that resumes.
	if ( !m_context.m_bResuming || !ctx.BLoadPatchState() || !ctx.BYieldingConfirmPatchState() )
	{
		// If the process dies from here on, the staged files may no longer be what an older state file says.
		ctx.DeletePatchState();

		// PreallocateFiles counts whole file sizes instead of chunks. Both sums agree, because
		// BChunksCoverFile has accepted each changed file, so the processed count can reach this
		// total.
		m_unPreallocatingBytesTotal += ctx.m_cbBytesToStage;
		if ( !GJobCur().BYieldingCallThreadFunctor( CreateFunctor( &CUpdatePlan::PreallocateFiles, this, &ctx ) ) )
			m_failure = { k_EAppUpdateErrorUnspecified, "No details" };
	}

	if ( !BShouldStop() && !ctx.BWritePatchState() )
	{
		m_failure =
			UpdateFailure( k_EAppUpdateErrorDiskWriteFailure, "Failed to write patch state file for depotID %u \"%s\": %m",
				ctx.m_pTargetManifest->GetDepotID(), ctx.m_strPatchStateFile.Get() );
	}
}

// This reserves no space. Chunks overwrite what another build has left in a staged file, but they never shorten it. That build
// may also have had a folder where this one has a file, or the reverse. A new update has no staged file yet.
void CUpdatePlan::PreallocateFiles( const CDepotReconstructCtx *pCtx )
{
	for ( const ChangedFile_t &changedFile : pCtx->m_vecChangedFiles )
	{
		if ( m_context.m_job.BIsCancelled() )
			return;

		const CManifestFileMapping &file = *changedFile.pFile;
		m_unPreallocatingBytesProcessed += file.GetSize();
		if ( !m_context.m_bResuming && !file.BIsDirectory() )
			continue;

		const CUtlString strPath = file.GetPathIn( m_context.m_strStagingFolder );
		if ( file.BIsDirectory() )
		{
			// The first attempt fails if a file has the folder's path. Deleting that file makes
			// room for the second attempt.
			if ( !BCreateDirectoryRecursiveExact( strPath ) && BDeleteFileExact( strPath ) )
				BCreateDirectoryRecursiveExact( strPath );
			continue;
		}

		const int64 cubStaged = GetFileSizeExact( strPath );
		if ( cubStaged < 0 && BEntryExists( strPath ) )
			BRemoveDirectoryRecursive( strPath );
		// Only a longer file must go: of 500 staged bytes, a new file of 300 would keep the last
		// 200. The test for more than 0 comes first, since the cast would turn a negative size
		// into a huge one.
		if ( cubStaged > 0 && uint64( cubStaged ) > file.GetSize() && !BDeleteFileExact( strPath ) )
		{
			m_failure = UpdateFailure(
				k_EAppUpdateErrorNotEnoughDiskSpace, "Failed to delete file \"%s\" (%lld bytes): %m", strPath.Get(), cubStaged );
			return;
		}
	}
}

UpdateTotals_t CUpdatePlan::GetTotals() const
{
	UpdateTotals_t totals;
	for ( const auto &[unDepotID, pCtx] : m_mapReconstructCtx )
	{
		totals.m_cbToDownload += pCtx->m_cbBytesToDownload;
		totals.m_cbDownloaded += pCtx->m_cbBytesDownloaded;
		totals.m_cbToRetrieveFromStore += pCtx->m_cbBytesToRetrieveFromStore;
		totals.m_cbRetrievedFromStore += pCtx->m_cbBytesRetrievedFromStore;
		totals.m_cbToRetrieveFromFiles += pCtx->m_cbBytesToRetrieveFromFiles;
		totals.m_cbRetrievedFromFiles += pCtx->m_cbBytesRetrievedFromFiles;
		totals.m_cbToStage += pCtx->m_cbBytesToStage;
		totals.m_cbStaged += pCtx->m_cbBytesStaged;
	}
	return totals;
}

void CUpdatePlan::LogTotals( AppId_t nAppID ) const
{
	const UpdateTotals_t totals = GetTotals();
	ContentLog( "Starting update AppID %u: download %llu/%llu, store %llu/%llu, reuse %llu/%llu, stage %llu/%llu", nAppID,
		totals.m_cbDownloaded, totals.m_cbToDownload, totals.m_cbRetrievedFromStore, totals.m_cbToRetrieveFromStore,
		totals.m_cbRetrievedFromFiles, totals.m_cbToRetrieveFromFiles, totals.m_cbStaged, totals.m_cbToStage );
	// Nothing to stage does not mean that the builds are equal. A target build that only drops
	// files or adds empty ones gets here too, so the manifests of both are logged.
	if ( totals.m_cbToStage > 0 )
		return;

	CUtlStringBuilder strLine( "No changes detected, active: " );
	AppendDepots( strLine, m_context.m_ActiveDepots );
	strLine.Append( " target: " );
	AppendDepots( strLine, m_context.m_TargetDepots );
	ContentLog( "%s", strLine.Get() );
}

void CUpdatePlan::LogChangesForRunningApp() const
{
	FileList_t vecOldFiles;
	m_context.m_ActiveDepots.GetAllFileMappings( &vecOldFiles );
	for ( const CManifestFileMapping *pOldFile : vecOldFiles )
	{
		const CManifestFileMapping *pNewFile = m_context.m_TargetDepots.FindFileMapping( pOldFile );
		if ( pNewFile && pNewFile->m_SHAContent != pOldFile->m_SHAContent )
			ContentLog( "Changing existing file \"%s\"", pOldFile->GetName() );
	}
	for ( const CManifestFileMapping *pOldFile : vecOldFiles )
	{
		if ( !m_context.m_TargetDepots.FindFileMapping( pOldFile ) )
			ContentLog( "Deleting existing file \"%s\"", pOldFile->GetName() );
	}
}

void CUpdatePlan::Validate( CValidator &validator, const char * )
{
	ValidateOwned( m_mapReconstructCtx, m_mapInstalledChunks );
}
