// The queue of synchronization commands, and what the records say about an app as a whole.

#include "clientdll/cloud/userremotestorage.h"

#include "clientdll/cloud/ClientJobRemoteStorageSync.h"
#include "clientdll/cloud/cloudlog.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "common/log/enum_names.h"
#include "public/callbacks/cloud.h"

static constexpr int64 k_cMicroSecGatherCommands = 100'000;

bool CUserRemoteStorage::BQueueAppCommand( AppId_t nAppID, int nCommands )
{
	m_mapQueuedAppCommands.FindOrInsert( nAppID ) |= nCommands;
	return ScheduleQueuedAppCommands();
}

bool CUserRemoteStorage::ScheduleQueuedAppCommands()
{
	if ( m_mapQueuedAppCommands.IsEmpty() )
		return false;

	const CTavokID tavokID = m_user.GetTavokID();
	AssertMsg( tavokID.BIndividualAccount(), "Attempting cloud sync with invalid user type %s",
		PchNameFromEAccountType( tavokID.GetEAccountType() ) );
	if ( !tavokID.BIndividualAccount() || GetSyncJob() )
		return false;

	if ( !m_ScheduledRunCommands.BIsScheduled() )
		m_ScheduledRunCommands.Schedule( k_cMicroSecGatherCommands );
	return true;
}

void CUserRemoteStorage::RunQueuedAppCommands()
{
	if ( GetSyncJob() || m_mapQueuedAppCommands.IsEmpty() )
		return;

	auto *pJob = new CClientJobRemoteStorageSync( &m_user );
	m_JobIDRemoteStorageSync = pJob->GetJobID();
	for ( int i : m_mapQueuedAppCommands.Slots() )
		pJob->AddAppSyncCommand( m_mapQueuedAppCommands.Key( i ), m_mapQueuedAppCommands.Element( i ) );
	m_mapQueuedAppCommands.Purge();
	pJob->StartJob();
}

// Returns NULL if no synchronization job is running.
CClientJobRemoteStorageSync *CUserRemoteStorage::GetSyncJob() const
{
	if ( m_JobIDRemoteStorageSync == k_GIDNil )
		return NULL;
	return static_cast< CClientJobRemoteStorageSync * >( GTavokEngine().GetJobMgr().FindJob( m_JobIDRemoteStorageSync ) );
}

void CUserRemoteStorage::OnSyncJobFinished()
{
	Assert( GJobCur().GetJobID() == m_JobIDRemoteStorageSync );
	ReleaseSyncJobState();
	ScheduleQueuedAppCommands();
}

void CUserRemoteStorage::AbortSyncJob()
{
	if ( CJob *pJob = GetSyncJob() )
		CJob::DeleteJob( pJob );
	ReleaseSyncJobState();
}

void CUserRemoteStorage::ReleaseSyncJobState()
{
	m_JobIDRemoteStorageSync = k_GIDNil;
	m_mapCachedPathRoots.RemoveAll();
	for ( auto &[nAppID, appData] : m_mapRemoteFileCacheData )
	{
		for ( RemoteFileCacheData_t &file : appData.m_files )
			file.m_bSyncing = false;
	}
}

bool CUserRemoteStorage::BIsAppSyncQueuedOrRunning( AppId_t nAppID ) const
{
	const CClientJobRemoteStorageSync *pJob = GetSyncJob();
	return m_mapQueuedAppCommands.HasElement( nAppID ) || ( pJob && pJob->BIsSyncingApp( nAppID ) );
}

bool CUserRemoteStorage::IsAppSyncInProgress( AppId_t nAppID )
{
	if ( nAppID == k_uAppIdInvalid )
		return !m_mapQueuedAppCommands.IsEmpty() || GetSyncJob();
	if ( BIsAppSyncQueuedOrRunning( nAppID ) || BIsAppSyncQueuedOrRunning( GetRemoteStorageAppID( nAppID ) ) )
		return true;

	for ( const auto &[nRedirectedAppID, nTargetAppID] : m_mapRedirectedAppIDs )
	{
		if ( nTargetAppID == nAppID && BIsAppSyncQueuedOrRunning( nRedirectedAppID ) )
			return true;
	}
	return false;
}

bool CUserRemoteStorage::BHasQuota( AppId_t nAppID )
{
	int32 cubTotal;
	int64 cubAvailable;
	return GetQuotaInternal( nAppID, &cubTotal, &cubAvailable ) && cubTotal > 0;
}

void CUserRemoteStorage::LoadLocalFileInfoCache( AppId_t nAppID )
{
	BQueueAppCommand( nAppID, k_EAppSyncCommandInit );
}

void CUserRemoteStorage::EvaluateRemoteStorageSyncState( AppId_t nAppID )
{
	if ( nAppID == k_uAppIdInvalid )
		nAppID = GTavokEngine().GetAppIDForCurrentPipe();

	if ( m_bScreenshotSyncStatusKnown && BIsScreenshotsAppID( nAppID ) )
		m_user.PostCallbackToUI( RemoteStorageAppSyncStatusCheck_t{ nAppID, k_EResultOK } );
	else if ( BHasQuota( nAppID ) )
		BQueueAppCommand( nAppID, k_EAppSyncCommandEval );
	else
		PostCloudCallback( nAppID, RemoteStorageAppSyncStatusCheck_t{ nAppID, k_EResultFail } );
}

bool CUserRemoteStorage::SynchronizeApp( AppId_t nAppID, bool bDownload, bool bUpload )
{
	if ( !BResolveCallingApp( &nAppID ) )
		return false;

	if ( !BHasQuota( nAppID ) )
	{
		if ( bUpload )
			PostCloudCallback( nAppID, RemoteStorageAppSyncedServer_t{ nAppID, k_EResultFail } );
		if ( bDownload )
			PostCloudCallback( nAppID, RemoteStorageAppSyncedClient_t{ nAppID, k_EResultFail } );
		return false;
	}

	if ( const AppId_t nTargetAppID = GetRemoteStorageAppID( nAppID ); nTargetAppID != nAppID )
		m_mapRedirectedAppIDs.InsertOrOverwrite( nAppID, nTargetAppID );

	// A direction added to a conflict resolution would change which side wins.
	if ( m_mapQueuedAppCommands.FindOrDefault( nAppID ) & k_EAppSyncCommandResolveConflict )
		return false;
	return BQueueAppCommand( nAppID, ( bDownload ? k_EAppSyncCommandDownload : 0 ) | ( bUpload ? k_EAppSyncCommandUpload : 0 ) );
}

bool CUserRemoteStorage::ResolveSyncConflict( AppId_t nAppID, bool bKeepLocal )
{
	if ( !BResolveCallingApp( &nAppID ) )
		return false;

	if ( !BHasQuota( nAppID ) )
	{
		PostCloudCallback( nAppID, RemoteStorageConflictResolution_t{ nAppID, k_EResultFail } );
		return false;
	}
	if ( m_mapQueuedAppCommands.HasElement( nAppID ) )
	{
		WarnGame( "ResolveSyncConflict failed because AppID %u is currently being sync'd", nAppID );
		return false;
	}
	return BQueueAppCommand(
		nAppID, k_EAppSyncCommandResolveConflict | ( bKeepLocal ? k_EAppSyncCommandUpload : k_EAppSyncCommandDownload ) );
}

static ERemoteStorageSyncState SummarizeFiles( const CRemoteFileList &files, ERemoteStoragePlatform ePlatform )
{
	bool bDownloads = false, bUploads = false;
	for ( const RemoteFileCacheData_t &file : files )
	{
		if ( !( file.m_unPlatformsToSync & ePlatform ) )
			continue;
		if ( file.m_eSyncState == k_ERemoteFileSyncStateConflict )
			return k_ERemoteStorageSyncStateConflict;
		bDownloads |= file.m_eSyncState == k_ERemoteFileSyncStateNeedsDownload;
		bUploads |= file.m_eSyncState == k_ERemoteFileSyncStateNeedsUpload;
	}

	if ( bDownloads )
		return bUploads ? k_ERemoteStorageSyncStateChangesBoth : k_ERemoteStorageSyncStateChangesOnServer;
	return bUploads ? k_ERemoteStorageSyncStateChangesLocal : k_ERemoteStorageSyncStateSynchronized;
}

ERemoteStorageSyncState CUserRemoteStorage::GetRemoteStorageSyncState( AppId_t nAppID )
{
	AssertAs( nAppID != k_uAppIdInvalid, "nAppId != k_uAppIdInvalid" );
	int64 cubQuota;
	if ( GetCloudSetting( nAppID, "ufs/quota", &cubQuota ) >= 0 && cubQuota == 0 )
		return k_ERemoteStorageSyncStateDisabled;

	// The switches are in the roaming configuration, which asks for the state of the client's own app.
	if ( !BIsClientUIAppID( nAppID ) && ( !IsCloudEnabledForAccount() || !IsCloudEnabledForApp( nAppID ) ) )
		return k_ERemoteStorageSyncStateDisabled;

	const RemoteFileAppData_t *pAppData = GetAppData( nAppID );
	if ( !pAppData )
		return k_ERemoteStorageSyncStateUnknown;
	if ( IsAppSyncInProgress( nAppID ) )
		return k_ERemoteStorageSyncStateInProgress;
	if ( !pAppData->m_bFileListReceived )
		return k_ERemoteStorageSyncStateUnknown;
	return SummarizeFiles( pAppData->m_files, GetLocalStoragePlatform() );
}

bool CUserRemoteStorage::HaveLatestFilesLocally( AppId_t nAppID )
{
	int64 cubQuota;
	if ( GetCloudSetting( nAppID, "ufs/quota", &cubQuota ) < 0 )
		return false;
	if ( cubQuota == 0 )
		return true;

	const RemoteFileAppData_t *pAppData = GetAppData( nAppID );
	return pAppData && std::ranges::none_of( pAppData->m_files, &RemoteFileCacheData_t::BCloudIsNewer );
}

bool CUserRemoteStorage::GetConflictingFileTimestamps( AppId_t nAppID, RTime32 *prtimeLocal, RTime32 *prtimeRemote )
{
	*prtimeLocal = *prtimeRemote = 0;
	const RemoteFileAppData_t *pAppData = GetAppData( nAppID );
	if ( !pAppData )
		return false;

	Assert( nAppID != k_uAppIdInvalid );
	const CRemoteFileList &files = pAppData->m_files;
	const auto pConflict = std::ranges::find( files, k_ERemoteFileSyncStateConflict, &RemoteFileCacheData_t::m_eSyncState );
	if ( pConflict == files.end() || IsAppSyncInProgress( nAppID ) )
		return false;

	*prtimeLocal = pConflict->m_TimeStamp;
	*prtimeRemote = pConflict->m_RemoteTimeStamp;
	return true;
}

bool CUserRemoteStorage::ResetFileRequestState( AppId_t nAppID )
{
	RemoteFileAppData_t *pAppData = BResolveCallingApp( &nAppID ) && BIsConsole() ? GetAppData( nAppID ) : NULL;
	if ( !pAppData )
		return false;

	CRemoteFileList &files = pAppData->m_files;
	for ( int i = files.Count() - 1; i >= 0; i-- )
	{
		RemoteFileCacheData_t &file = files[i];
		const bool bNeedsUpload = file.m_eSyncState == k_ERemoteFileSyncStateNeedsUpload;
		const bool bNeedsDownload = file.m_eSyncState == k_ERemoteFileSyncStateNeedsDownload;
		if ( bNeedsUpload && file.BPersisted() )
		{
			files.Remove( file );
		}
		else if ( ( bNeedsUpload && file.BForgotten() ) || ( bNeedsDownload && file.BPersisted() ) )
		{
			file.m_eSyncState = k_ERemoteFileSyncStateInSync;
			file.m_ePersistState = k_ERemoteFilePersistStatePersisted;
		}
	}
	return true;
}
