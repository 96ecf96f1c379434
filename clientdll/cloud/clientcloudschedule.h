#pragma once

// The client keeps files of its own in the cloud: the roaming configuration and the server favorites. No game starts or ends
// for them, so this timer synchronizes them: after each logon, and from then on at most one download in 30 minutes and one
// upload in 4 hours. In a conflict the newer side wins.

#include "clientdll/engine/internalcallbacks.h"
#include "clientdll/user/base/userpart.h"
#include "common/jobs/scheduledfunction.h"
#include "public/callbacks/apps.h"
#include "public/callbacks/cloud.h"
#include "public/types/cloud.h"

class CUser;

class CClientCloudSchedule final : public CUserPart
{
public:
	explicit CClientCloudSchedule( CUser &user );

	// Start schedules a run in 100 ms, and every run schedules the next.
	void Start();

private:
	// The throttles of one account must not hold back the first download of the next.
	void OnAccountChanged( CTavokID ) override { m_rtimeLastUpload = m_rtimeLastDownload = k_RTime32Nil; }
	void OnSignedOut() override { m_ScheduledSyncCloud.Cancel(); }

	void ScheduledSyncCloud();
	void PerformSyncCloud();
	void Transfer( bool bNeedsDownload, bool bNeedsUpload );
	void ResolveConflict();
	void OnFilesDownloaded( AppId_t nAppID );

	void OnRemoteStorageSyncedServer( RemoteStorageAppSyncedServer_t *pSynced );
	void OnRemoteStorageSyncedClient( RemoteStorageAppSyncedClient_t *pSynced );
	void OnRemoteStorageConflictResolution( RemoteStorageConflictResolution_t *pResolution );
	void OnRemoteStorageStateEvaluated( RemoteStorageAppSyncStatusCheck_t *pCheck );
	void OnAppDataChanged( AppDataChanged_t *pChanged );

	CUser &m_user;

	// These are set by the transfers of any app, and by failed ones too.
	RTime32 m_rtimeLastUpload = k_RTime32Nil;
	RTime32 m_rtimeLastDownload = k_RTime32Nil;
	ERemoteStorageSyncState m_eLastSyncState = k_ERemoteStorageSyncStateUnknown;

	CScheduledFunction< CClientCloudSchedule > m_ScheduledSyncCloud{ this, &CClientCloudSchedule::ScheduledSyncCloud };
	CInternalCallback< CClientCloudSchedule, RemoteStorageAppSyncedServer_t > m_CallbackSyncedServer;
	CInternalCallback< CClientCloudSchedule, RemoteStorageAppSyncedClient_t > m_CallbackSyncedClient;
	CInternalCallback< CClientCloudSchedule, RemoteStorageConflictResolution_t > m_CallbackConflictResolution;
	CInternalCallback< CClientCloudSchedule, RemoteStorageAppSyncStatusCheck_t > m_CallbackStateEvaluated;
	CInternalCallback< CClientCloudSchedule, AppDataChanged_t > m_CallbackAppDataChanged;
};
