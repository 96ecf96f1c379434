// The life of an update job: its pipeline, and what its result means for the app.

#include "clientdll/apps/update/clientjobupdatedepots.h"

#include "clientdll/apps/applicationmanager.h"
#include "clientdll/apps/applog.h"
#include "clientdll/apps/update/installfolder.h"
#include "clientdll/apps/userappmanager.h"
#include "clientdll/cm/cminterface.h"
#include "clientdll/content/chunkdatastore.h"
#include "clientdll/content/contentmanifest.h"
#include "clientdll/content/depotreconstruct.h"
#include "clientdll/content/depotreconstructctx.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "common/jobs/joblocal.h"
#include "common/log/enum_names.h"
#include "common/messages/msgprotobuf.h"
#include "core1/fileio.h"
#include "core1/validate.h"
#include "public/rtime.h"
#include "tavokmessages_clientserver.pb.h"

#include <algorithm>
#include <filesystem>

namespace
{
// With less room than this, a failed write is reported as a full disk.
constexpr uint64 k_cubDiskNearlyFull = 32 << 20;

// A preload begins a new chunk store once the last one has this size.
constexpr int64 k_cubPreloadStoreMax = 512 << 20;

constexpr uint32 k_cSecUntilDamagedChunkIsRetried = 300;
constexpr uint32 k_cSecUntilFailedCheckIsRepeated = 30;

// What becomes of the app after each result. Any other result pauses the update until the user asks for it again. If the job
// was only to check the files, the check is repeated after a while.
struct JobEnd_t
{
	EAppUpdateError m_eResult;
	bool m_bKeepStaging = false;
	bool m_bPause = false;
	uint32 m_cSecUntilRetry = 0;
	bool m_bOnlyWaits = false;  // for its turn, the player or the service
};

constexpr JobEnd_t k_rgJobEnds[] = {
	{ .m_eResult = k_EAppUpdateErrorNoError },
	// Update Paused was set with the request, and may be cleared by now.
	{ .m_eResult = k_EAppUpdateErrorPaused, .m_bKeepStaging = true, .m_bOnlyWaits = true },
	{ .m_eResult = k_EAppUpdateErrorCanceled, .m_bPause = true },
	{ .m_eResult = k_EAppUpdateErrorSuspended, .m_bKeepStaging = true, .m_bOnlyWaits = true },
	{ .m_eResult = k_EAppUpdateErrorCorruptGameFiles, .m_bKeepStaging = true },
	{ .m_eResult = k_EAppUpdateErrorAppRunning, .m_bKeepStaging = true },
	{ .m_eResult = k_EAppUpdateErrorNoConnection, .m_bKeepStaging = true, .m_cSecUntilRetry = 30, .m_bOnlyWaits = true },
	{ .m_eResult = k_EAppUpdateErrorConnectionTimeout, .m_bKeepStaging = true, .m_cSecUntilRetry = 30, .m_bOnlyWaits = true },
	{ .m_eResult = k_EAppUpdateErrorNoContentServers, .m_bKeepStaging = true, .m_cSecUntilRetry = 30, .m_bOnlyWaits = true },
	{ .m_eResult = k_EAppUpdateErrorMissingDecryptionKey, .m_bKeepStaging = true, .m_cSecUntilRetry = 300 },
	{ .m_eResult = k_EAppUpdateErrorMissingConfiguration, .m_bKeepStaging = true, .m_cSecUntilRetry = 300, .m_bOnlyWaits = true },
};

JobEnd_t GetJobEnd( EAppUpdateError eResult, bool bUpdateRequired )
{
	const JobEnd_t *pEnd = std::ranges::find( k_rgJobEnds, eResult, &JobEnd_t::m_eResult );
	if ( pEnd != std::end( k_rgJobEnds ) )
		return *pEnd;
	return { .m_eResult = eResult,
		.m_bKeepStaging = true,
		.m_bPause = bUpdateRequired,
		.m_cSecUntilRetry = bUpdateRequired ? 0 : k_cSecUntilFailedCheckIsRepeated };
}

// What a complete backup lacks.
bool BOnlyUserConfigIsUnfinished( const CDepotReconstructCtx &ctx )
{
	return std::ranges::all_of( ctx.m_vecChangedFiles, []( const ChangedFile_t &changedFile ) {
		return changedFile.unBytesWritten == changedFile.pFile->GetSize() ||
			( changedFile.pFile->GetFlags() & k_EDepotFileFlagUserConfig );
	} );
}

CUtlString ChoosePreloadStore( DepotId_t unDepotID )
{
	CUtlString strFolder, strDataFile;
	CApplicationManager::GetDepotCacheFolder( &strFolder );
	for ( uint32 unPart = 1;; unPart++ )
	{
		CChunkDataStore::BuildDataFileName( strFolder, unDepotID, unPart, &strDataFile );
		if ( GetFileSizeExact( strDataFile ) < k_cubPreloadStoreMax )
			return strDataFile;
	}
}
}  // namespace

CAppUpdateDepotsJob::CAppUpdateDepotsJob(
	CUser &user, CTavokClientApp &app, bool bWaitForRetailInstallFiles, const char *pchRestoreFolder )
	: CClientJob( &user ), m_app( app ), m_library( app.GetLibrary() ), m_pkv( app.GetUserConfig()->MakeCopy() ),
	  m_eStartState( app.GetState() ), m_strRestoreFolder( pchRestoreFolder ),
	  m_eTransfer( m_strRestoreFolder.IsEmpty() ? k_ETransferUpdate : k_ETransferRestore ),
	  m_bFullValidation( app.BFullValidateOnNextUpdate() ), m_bWaitForRetailInstallFiles( bWaitForRetailInstallFiles )
{
	app.GetInstallDir( &m_context.m_strInstallFolder );
	app.GetStagingFolder( &m_context.m_strStagingFolder );
	app.GetTempFolder( &m_context.m_strTempFolder );
	m_context.m_strListOfAddedFiles = m_library.GetListOfAddedFiles( app.GetAppID() );
	app.ModifyStateFlags( k_EAppStateUpdateRunning, 0 );
}

// When its user goes, the job is deleted in the middle of any stage. No work item of the job is running by now.
CAppUpdateDepotsJob::~CAppUpdateDepotsJob()
{
	if ( m_bHasReleasedApp )
		return;

	m_eUpdateError = k_EAppUpdateErrorUnspecified;
	m_validator.JoinThreads();
	m_pCurrentReconstructor.reset();
	m_pUser->GetDownloadManager().RemoveCallbackHandler( this );

	// Settling a state with Committing would throw the download away.
	if ( m_app.BHasAnyState( k_EAppStateCommitting ) )
	{
		if ( !m_committer.BSucceeded() )
			m_committer.Recover();
		EndCommit();
		if ( m_committer.BSucceeded() )
			m_library.RemoveStagingFolders( m_app.GetAppID() );
	}

	m_app.SettleState();
	ReleaseApp();
}

bool CAppUpdateDepotsJob::BYieldingRunClientJob()
{
	YieldingRunPipeline();
	m_pUser->GetDownloadManager().RemoveCallbackHandler( this );

	// A first install that only waits goes on later. One that has failed is forgotten.
	const bool bHasContent = m_app.BHasAnyState( k_unAppStatesWithContent );
	if ( bHasContent || GetJobEnd( m_eUpdateError, true ).m_bOnlyWaits )
	{
		YieldingApplyResult();
		m_app.SetUpdateProgress( GetUpdateProgress() );
		m_app.WriteAppState();
		if ( bHasContent )
			SendUpdateReport();
	}
	else
	{
		YieldingRemoveStagingFolders();
		m_app.SetUninstalled( m_eUpdateError );
	}

	ReleaseApp();
	AssertAs( m_throttle.GetBytesHeld() == 0, "m_uIOCurrentCacheSize == 0" );
	return true;
}

void CAppUpdateDepotsJob::YieldingRunPipeline()
{
	YieldingReconfigure();
	if ( BIsCancelled() )
		return;

	YieldingValidateFiles();
	if ( BIsCancelled() || !m_app.BHasAnyState( k_EAppStateUpdateRequired ) )
		return;

	YieldingWaitForRetailInstallFiles();
	if ( BIsCancelled() )
		return;

	YieldingStartUpdate();
	if ( BIsCancelled() )
		return;

	YieldingUpdateDepots();
	if ( BIsCancelled() )
		return;

	CancelUnlessReadyToCommit();
	if ( BIsCancelled() )
		return;

	YieldingCommitFiles();
}

// Makes the plan. From its end on, an interrupted update can be resumed.
void CAppUpdateDepotsJob::YieldingStartUpdate()
{
	// Another user of the machine may have made the record, and a link in place of the staging folder.
	std::error_code error;
	m_context.m_bResuming = m_app.BHasAnyState( k_EAppStateUpdateStarted ) &&
		!std::filesystem::is_symlink( m_context.m_strStagingFolder.Get(), error );
	if ( m_context.m_bResuming )
	{
		// A depot that has left the build may come back later, when other depots have overwritten its staged files.
		m_library.RemovePatchStateFiles( m_app.GetAppID(), m_vecTargetDepots );
	}
	else
	{
		m_app.ModifyStateFlags( BIsPreloading() ? 0 : k_EAppStatePreallocating, 0 );
		YieldingRemoveStagingFolders();
		if ( const char *pchStaging = m_context.m_strStagingFolder; !BRemoveWorkFolder( pchStaging ) )
			Cancel( UpdateFailure( k_EAppUpdateErrorDiskWriteFailure, "Failed to delete staging folder %s: %m", pchStaging ) );
	}

	CJobLocal< CUtlString > strChunkStoreFolder( m_strRestoreFolder );
	if ( m_strRestoreFolder.IsEmpty() )
		CApplicationManager::GetDepotCacheFolder( &*strChunkStoreFolder );
	if ( const UpdateFailure_t failure = m_plan.YieldingBuild( m_pUser->GetDownloadManager(), m_app, *strChunkStoreFolder ) )
		Cancel( failure );

	m_app.ModifyStateFlags( 0, k_EAppStatePreallocating );
	if ( BIsCancelled() )
		return;

	m_totalsAtStart = m_totals = m_plan.GetTotals();
	const bool bDownloading = m_totals.m_cbDownloaded < m_totals.m_cbToDownload;
	const bool bStaging = m_totals.m_cbStaged < m_totals.m_cbToStage && !BIsPreloading();
	m_app.ModifyStateFlags( k_EAppStateUpdateStarted, 0 );
	m_app.ModifyStateFlags( ( bDownloading ? k_EAppStateDownloading : 0 ) | ( bStaging ? k_EAppStateStaging : 0 ), 0 );
	m_plan.LogTotals( m_app.GetAppID() );
	m_app.WriteAppState();
}

void CAppUpdateDepotsJob::YieldingUpdateDepots()
{
	m_rtUpdateStart = CRTime().GetRTime32();
	for ( const auto &[unDepotID, pCtx] : m_plan.GetDepots() )
	{
		if ( !BIsCancelled() )
			YieldingUpdateDepot( *pCtx );
	}

	m_totals = m_plan.GetTotals();
	m_app.ModifyStateFlags( 0, k_EAppStateDownloading | k_EAppStateStaging );
	m_app.SetUpdateProgress( GetUpdateProgress() );
}

void CAppUpdateDepotsJob::YieldingUpdateDepot( CDepotReconstructCtx &ctx )
{
	EAppUpdateError eResult = YieldingRunPass( ctx );

	// A backup that lacks more than the user's configuration waits for its next disk.
	if ( eResult == k_EAppUpdateErrorNoError && !BIsCancelled() && BIsRestoring() && ctx.m_cbBytesStaged < ctx.m_cbBytesToStage &&
		BOnlyUserConfigIsUnfinished( ctx ) )
	{
		m_eTransfer = k_ETransferUpdate;
		eResult = YieldingRunPass( ctx );
		m_eTransfer = k_ETransferRestore;
	}

	ctx.CloseChunkStores();
	if ( eResult != k_EAppUpdateErrorNoError )
		Cancel( eResult, m_pCurrentReconstructor->GetErrorText() );

	// A server keeps sending damaged chunks, and would be asked for them again at once.
	if ( eResult == k_EAppUpdateErrorSuspended )
		m_app.SetNextUpdateAttempt( k_cSecUntilDamagedChunkIsRetried );
	m_pCurrentReconstructor.reset();
}

EAppUpdateError CAppUpdateDepotsJob::YieldingRunPass( CDepotReconstructCtx &ctx )
{
	const DepotId_t unDepotID = ctx.m_pTargetManifest->GetDepotID();
	m_pCurrentReconstructor = std::make_unique< CDepotReconstruct >( this, &ctx );
	if ( CUtlBuffer bufKey; m_pUser->BGetDepotDecryptionKey( unDepotID, &bufKey ) )
		m_pCurrentReconstructor->SetKey( bufKey );
	m_throttle = CDiskWriteThrottle();

	if ( !BIsPreloading() )
		return BIsRestoring() ? m_pCurrentReconstructor->RestoreFromChunkStores() : m_pCurrentReconstructor->UpdateDepot();
	if ( ctx.m_cbBytesDownloaded >= ctx.m_cbBytesToDownload )
		return k_EAppUpdateErrorNoError;

	CJobLocal< CUtlString > strDataFile( ChoosePreloadStore( unDepotID ) );
	return m_pCurrentReconstructor->PreloadDepotToChunkStore( *strDataFile );
}

void CAppUpdateDepotsJob::CancelUnlessReadyToCommit()
{
	if ( BIsPreloading() )
		return Cancel( k_EAppUpdateErrorMissingDecryptionKey, "Finished preloading" );
	if ( !BAllBytesStaged() )
		return Cancel( BIsRestoring() ? k_EAppUpdateErrorWaitingForDisk : k_EAppUpdateErrorUnspecified, "No details" );
	if ( !m_app.BHasAnyState( k_EAppStateAppRunning ) )
		return;
	if ( !m_app.BCanUpdateWhileRunning( m_pUser ) )
		return Cancel( k_EAppUpdateErrorAppRunning, "App is running" );

	ContentLog( "Applying DLC update for running app %u", m_app.GetAppID() );
	m_plan.LogChangesForRunningApp();
}

void CAppUpdateDepotsJob::YieldingCommitFiles()
{
	for ( const auto &[unDepotID, pCtx] : m_plan.GetDepots() )
	{
		for ( const ChangedFile_t &changedFile : pCtx->m_vecChangedFiles )
			m_committer.AddFile( changedFile.pFile );
	}

	// Setting the bit writes the record. Without that, a kill in the commit would go unnoticed.
	m_app.ModifyStateFlags( k_EAppStateCommitting, 0 );
	if ( m_app.BHasUnsavedChanges() )
		Cancel( k_EAppUpdateErrorDiskWriteFailure, "Failed to write app state file" );
	else
		YieldingRunBlocking( CreateFunctor( &CUpdateCommitter::Commit, &m_committer ) );

	if ( !m_committer.BSucceeded() )
		YieldingRunBlocking( CreateFunctor( &CUpdateCommitter::Recover, &m_committer ) );
	EndCommit();
	if ( !m_committer.BSucceeded() )
		Cancel( m_committer.GetFailure() );
}

void CAppUpdateDepotsJob::EndCommit()
{
	m_app.ModifyStateFlags( m_committer.BInstalledFilesMissing() ? k_EAppStateFilesMissing : 0, k_EAppStateCommitting );
	if ( m_committer.BSucceeded() )
	{
		m_app.FinishUpdate( m_context.m_TargetDepots );
		BDeleteFileExact( m_context.m_strListOfAddedFiles );
	}
	else if ( m_committer.BStagedFileLost() )
		m_library.RemovePatchStateFiles( m_app.GetAppID() );
}

void CAppUpdateDepotsJob::YieldingApplyResult()
{
	const JobEnd_t end = GetJobEnd( m_eUpdateError, m_app.BHasAnyState( k_EAppStateUpdateRequired ) );
	if ( !end.m_bKeepStaging )
		YieldingRemoveStagingFolders();
	if ( end.m_cSecUntilRetry > 0 )
		m_app.SetNextUpdateAttempt( end.m_cSecUntilRetry );

	// If nothing has arrived although the client is logged on, the service may lack this app's content. The app goes to the end
	// of the schedule, because each further attempt would interrupt the next app's job.
	if ( end.m_eResult == k_EAppUpdateErrorConnectionTimeout && m_pUser->BLoggedOn() &&
		m_totals.m_cbDownloaded == m_totalsAtStart.m_cbDownloaded )
		m_pUser->GetAppManager().ChangeAppPriority( m_app.GetAppID(), k_EAppDownloadPriorityLast );

	// A cancel that came during the last wait is too late to count.
	m_eUpdateError = end.m_eResult;
	m_app.ModifyStateFlags( end.m_bPause ? k_EAppStateUpdatePaused : 0,
		k_EAppStateUpdateStopping | k_EAppStateUpdateRunning | ( end.m_bKeepStaging ? 0 : k_EAppStateUpdateStarted ),
		end.m_eResult );
}

void CAppUpdateDepotsJob::SendUpdateReport()
{
	const uint64 cbDownloaded = m_totals.m_cbDownloaded - m_totalsAtStart.m_cbDownloaded;
	if ( !m_pUser->GetAppManager().BShouldReportUpdateResult( m_app.GetAppID(), m_eUpdateError, cbDownloaded ) )
		return;

	CProtoBufMsg< CMsgClientUpdateAppJobReport > msg( k_EMsgClientDPUpdateAppJobReport );
	CMsgClientUpdateAppJobReport &report = msg.Body();
	report.set_app_id( m_app.GetAppID() );
	for ( const DepotInfo_s &depot : m_context.m_TargetDepots.GetDepots() )
		report.add_depot_ids( depot.m_unDepotID );
	report.set_start_app_state( m_eStartState );
	report.set_app_state( m_app.GetState() );
	report.set_job_app_error( m_eUpdateError );
	report.set_error_details( BIsCancelled() ? m_strUpdateError.Get() : "" );
	report.set_job_duration( m_rtUpdateStart ? std::max( CRTime( m_rtUpdateStart ).CSecsPassed(), 1 ) : 0 );
	report.set_files_validation_failed( m_validator.GetFilesFailed() );
	report.set_bytes_downloaded( cbDownloaded );
	report.set_bytes_staged( m_totals.m_cbStaged - m_totalsAtStart.m_cbStaged );
	report.set_bytes_comitted( m_committer.GetBytesProcessed() );
	m_pUser->GetCMInterface().BSendProtoBufMsgIfLoggedOn( msg );
}

void CAppUpdateDepotsJob::ReleaseApp()
{
	m_plan.Clear();
	m_context.m_TargetDepots.Shutdown();
	m_context.m_ActiveDepots.Shutdown();
	m_context.m_OtherApps.Shutdown();
	for ( GID_t gidManifest : m_vecHeldManifests )
		GTavokEngine().GetApplicationManager().ReleaseCachedManifest( gidManifest );

	m_bHasReleasedApp = true;
	m_pUser->GetAppManager().OnUpdateJobFinished( m_app.GetAppID() );
}

void CAppUpdateDepotsJob::YieldingRemoveStagingFolders()
{
	YieldingRunBlocking( CreateFunctor( &CAppLibrary::RemoveStagingFolders, &m_library, m_app.GetAppID() ) );
}

// Runs file work on a pool thread while the job waits. Takes over the functor.
void CAppUpdateDepotsJob::YieldingRunBlocking( CFunctor *pFunctor )
{
	if ( !BYieldingCallThreadFunctor( pFunctor ) )
		Cancel( k_EAppUpdateErrorUnspecified, "No details" );
}

void CAppUpdateDepotsJob::Cancel( EAppUpdateError eError, const char *pchDetails )
{
	if ( !BIsCancelled() || eError == k_EAppUpdateErrorCanceled )
	{
		m_strUpdateError = pchDetails;
		uint64 cubFree;
		const bool bDiskFull = eError == k_EAppUpdateErrorDiskWriteFailure &&
			BGetFreeSpaceForFolder( m_context.m_strInstallFolder, &cubFree ) && cubFree < k_cubDiskNearlyFull;
		m_eUpdateError = bDiskFull ? k_EAppUpdateErrorNotEnoughDiskSpace : eError;

		ContentLog( "Update job for app %u canceled: %s (%s)", m_app.GetAppID(), m_strUpdateError.Get(),
			PchNameFromEAppUpdateError( eError ) );
		if ( eError == k_EAppUpdateErrorDiskReadFailure || eError == k_EAppUpdateErrorDiskWriteFailure )
			Warning( "\n%s\n", m_strUpdateError.Get() );  // the installer may have a line open
		m_app.ModifyStateFlags( k_EAppStateUpdateStopping, 0 );
	}

	if ( eError == k_EAppUpdateErrorCorruptGameFiles )
		m_app.ModifyStateFlags( k_EAppStateFilesCorrupt, 0 );
	if ( eError == k_EAppUpdateErrorPaused )
		m_app.ModifyStateFlags( k_EAppStateUpdatePaused, 0 );
}

bool CAppUpdateDepotsJob::BIsPausing() const
{
	const EAppUpdateError eError = m_eUpdateError;
	return eError == k_EAppUpdateErrorPaused || eError == k_EAppUpdateErrorSuspended;
}

AppUpdateProgress_s CAppUpdateDepotsJob::GetUpdateProgress() const
{
	// The plan's sums are incomplete until the transfer starts.
	const UpdateTotals_t totals = m_rtUpdateStart ? m_plan.GetTotals() : UpdateTotals_t();

	AppUpdateProgress_s progress;
	progress.m_rtStart = m_rtUpdateStart;
	progress.m_eResult = m_eUpdateError;
	progress.m_cbDownloadTotal = totals.m_cbToRetrieveFromStore + totals.m_cbToDownload;
	progress.m_cbDownloadDone = totals.m_cbToRetrieveFromStore + totals.m_cbDownloaded;

	auto SetPhase = [&]( uint64 cbDone, uint64 cbTotal ) {
		progress.m_cbPhaseDone = cbDone;
		progress.m_cbPhaseTotal = cbTotal;
	};
	if ( m_app.BHasAnyState( k_EAppStateValidating ) )
		SetPhase( m_validator.GetBytesProcessed(), m_validator.GetBytesTotal() );
	else if ( m_app.BHasAnyState( k_EAppStatePreallocating ) )
		SetPhase( m_plan.GetPreallocatingBytesProcessed(), m_plan.GetPreallocatingBytesTotal() );
	else if ( m_app.BHasAnyState( k_EAppStateCommitting ) )
		SetPhase( m_committer.GetBytesProcessed(), m_committer.GetBytesTotal() );
	else if ( m_app.BHasAnyState( k_EAppStateStaging ) )
		SetPhase( totals.m_cbStaged, totals.m_cbToStage );
	return progress;
}

void CAppUpdateDepotsJob::RemoveIOCacheBytes( uint32 uBytes )
{
	m_throttle.Remove( uBytes );
	m_pUser->GetDownloadManager().OnChunkBufferFreed();
}

void CAppUpdateDepotsJob::Validate( CValidator &validator, const char *pchName )
{
	CClientJob::Validate( validator, pchName );
	ValidateOwned( m_strUpdateError, m_strRestoreFolder, m_vecTargetDepots, m_vecMissingManifests, m_vecHeldManifests, m_context,
		m_validator );

	// A work thread may be changing these.
	if ( GetPauseReason() == k_EJobPauseReasonWorkItem )
		return;
	ValidateOwned( m_plan, m_committer );
	if ( m_pCurrentReconstructor )
		ValidateOwned( *m_pCurrentReconstructor );
}
