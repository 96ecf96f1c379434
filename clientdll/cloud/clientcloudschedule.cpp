#include "clientdll/cloud/clientcloudschedule.h"

#include "clientdll/cloud/userremotestorage.h"
#include "clientdll/engine/config/configstore.h"
#include "clientdll/user/user.h"
#include "common/log/enum_names.h"
#include "common/log/logger.h"
#include "common/settings/deployment.h"
#include "core1/zprofscope.h"
#include "public/rtime.h"

#define LogSchedule( nLevel, ... ) CLogger::Log( k_ELogGroupClient, k_ESpewMessage, nLevel, nLevel, "CUser::" __VA_ARGS__ )

static constexpr uint32 k_cSecDownloadThrottle = 30 * 60;
static constexpr uint32 k_cSecUploadThrottle = 4 * 60 * 60;
static constexpr uint32 k_cSecLongestPause = 8 * 60 * 60;

static AppId_t GetClientAppID()
{
	return g_AppIDClient.GetInt();
}

static uint32 CSecSince( RTime32 rtime )
{
	return CRTime::RTime32TimeCur() - rtime;
}

CClientCloudSchedule::CClientCloudSchedule( CUser &user )
	: CUserPart( user ), m_user( user ),
	  m_CallbackSyncedServer( user.GetHTavokUser(), this, &CClientCloudSchedule::OnRemoteStorageSyncedServer ),
	  m_CallbackSyncedClient( user.GetHTavokUser(), this, &CClientCloudSchedule::OnRemoteStorageSyncedClient ),
	  m_CallbackConflictResolution( user.GetHTavokUser(), this, &CClientCloudSchedule::OnRemoteStorageConflictResolution ),
	  m_CallbackStateEvaluated( user.GetHTavokUser(), this, &CClientCloudSchedule::OnRemoteStorageStateEvaluated ),
	  m_CallbackAppDataChanged( user.GetHTavokUser(), this, &CClientCloudSchedule::OnAppDataChanged )
{}

void CClientCloudSchedule::Start()
{
	m_ScheduledSyncCloud.Schedule( 100'000 );
}

void CClientCloudSchedule::ScheduledSyncCloud()
{
	ZPROF_SCOPE( "CUser::ScheduledSyncCloud", ClientDLL );
	if ( !m_user.GetTavokID().BIndividualAccount() )
		return;
	PerformSyncCloud();
	if ( m_eLastSyncState == k_ERemoteStorageSyncStateInProgress )
		return Start();

	// A throttle still holds in its last second, so the next run comes one second after that.
	uint32 cSecToNextRun = k_cSecLongestPause;
	if ( CSecSince( m_rtimeLastUpload ) <= k_cSecUploadThrottle )
		cSecToNextRun = k_cSecUploadThrottle + 1 - CSecSince( m_rtimeLastUpload );
	if ( CSecSince( m_rtimeLastDownload ) <= k_cSecDownloadThrottle )
		cSecToNextRun = std::min( cSecToNextRun, k_cSecDownloadThrottle + 1 - CSecSince( m_rtimeLastDownload ) );
	m_ScheduledSyncCloud.Schedule( cSecToNextRun * 1'000'000ll );
}

void CClientCloudSchedule::PerformSyncCloud()
{
	const ERemoteStorageSyncState eState = m_user.GetRemoteStorage().GetRemoteStorageSyncState( GetClientAppID() );
	switch ( eState )
	{
	case k_ERemoteStorageSyncStateDisabled:
		break;

	case k_ERemoteStorageSyncStateInProgress:
		// An evaluation that is queued behind another one would find the next run in progress too, and so on without end.
		break;

	case k_ERemoteStorageSyncStateUnknown:
		LogSchedule( 3, "ScheduledSyncCloud() - evaluating sync state\n" );
		m_user.GetRemoteStorage().EvaluateRemoteStorageSyncState( GetClientAppID() );
		break;

	case k_ERemoteStorageSyncStateSynchronized:
		if ( m_eLastSyncState != eState )
			LogSchedule( 3, "ScheduledSyncCloud() - all sync'd up\n" );
		break;

	case k_ERemoteStorageSyncStateChangesOnServer:
	case k_ERemoteStorageSyncStateChangesLocal:
	case k_ERemoteStorageSyncStateChangesBoth:
		Transfer( eState != k_ERemoteStorageSyncStateChangesLocal, eState != k_ERemoteStorageSyncStateChangesOnServer );
		break;

	case k_ERemoteStorageSyncStateConflict:
		ResolveConflict();
		break;
	}
	m_eLastSyncState = eState;
}

// An upload that is due takes a throttled download along.
void CClientCloudSchedule::Transfer( bool bNeedsDownload, bool bNeedsUpload )
{
	const bool bUpload = bNeedsUpload && CSecSince( m_rtimeLastUpload ) > k_cSecUploadThrottle;
	const bool bDownload = bNeedsDownload && ( bUpload || CSecSince( m_rtimeLastDownload ) > k_cSecDownloadThrottle );

	const char *pchAction;
	if ( !bNeedsUpload )
		pchAction = bDownload ? "syncing cloud files locally" : "download throttled";
	else if ( !bNeedsDownload )
		pchAction = bUpload ? "syncing local files to cloud" : "upload throttled";
	else if ( bUpload )
		pchAction = "syncing bi-directionaly";
	else
		pchAction = bDownload ? "upload throttled, downloading only" : "upload/download throttled";
	LogSchedule( 3, "ScheduledSyncCloud() - %s\n", pchAction );

	if ( bDownload || bUpload )
		m_user.GetRemoteStorage().SynchronizeApp( GetClientAppID(), bDownload, bUpload );
}

void CClientCloudSchedule::ResolveConflict()
{
	RTime32 rtimeLocal, rtimeRemote;
	m_user.GetRemoteStorage().GetConflictingFileTimestamps( GetClientAppID(), &rtimeLocal, &rtimeRemote );
	const bool bAcceptLocal = rtimeLocal > rtimeRemote;
	LogSchedule( 2, "ScheduledSyncCloud() - conflict detected, accepting %s files\n", bAcceptLocal ? "local" : "remote" );
	m_user.GetRemoteStorage().ResolveSyncConflict( GetClientAppID(), bAcceptLocal );
}

void CClientCloudSchedule::OnRemoteStorageSyncedServer( RemoteStorageAppSyncedServer_t *pSynced )
{
	LogSchedule( 3, "OnRemoteStorageSyncedServer() - result %s\n", PchNameFromEResult( pSynced->m_eResult ) );
	m_rtimeLastUpload = CRTime::RTime32TimeCur();
}

void CClientCloudSchedule::OnRemoteStorageSyncedClient( RemoteStorageAppSyncedClient_t *pSynced )
{
	LogSchedule( 3, "OnRemoteStorageSyncedClient() - result %s\n", PchNameFromEResult( pSynced->m_eResult ) );
	m_rtimeLastDownload = CRTime::RTime32TimeCur();
	OnFilesDownloaded( pSynced->m_nAppID );
}

void CClientCloudSchedule::OnRemoteStorageConflictResolution( RemoteStorageConflictResolution_t *pResolution )
{
	LogSchedule( 2, "OnRemoteStorageConflictResolution() - result %s\n", PchNameFromEResult( pResolution->m_eResult ) );
	OnFilesDownloaded( pResolution->m_nAppID );
}

void CClientCloudSchedule::OnFilesDownloaded( AppId_t nAppID )
{
	if ( nAppID == GetClientAppID() )
		m_user.GetConfigStore().OnCloudFileDownloaded();
}

void CClientCloudSchedule::OnRemoteStorageStateEvaluated( RemoteStorageAppSyncStatusCheck_t *pCheck )
{
	LogSchedule( 3, "OnRemoteStorageStateEvaluated() - result %s\n", PchNameFromEResult( pCheck->m_eResult ) );
	if ( pCheck->m_nAppID == GetClientAppID() && pCheck->m_eResult == k_EResultOK )
		Start();
}

// At a machine's first logon the client's app has no info yet, so it has no quota and the first evaluation fails.
void CClientCloudSchedule::OnAppDataChanged( AppDataChanged_t *pChanged )
{
	if ( pChanged->m_nAppID == GetClientAppID() && m_user.BLoggedOn() && m_ScheduledSyncCloud.BIsScheduled() )
		Start();
}
