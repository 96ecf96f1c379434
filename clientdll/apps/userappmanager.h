#pragma once

// IClientAppManager: installs, updates, validates, launches and uninstalls apps for one user.
//
//	appManager.InstallApp( nAppID, NULL, 0, false );
//	... AppEventStateChange_t for each step, until the state is Fully Installed alone; GetUpdateInfo for the progress
//
// An operation only changes an app's state and its place in the schedule. The schedule is a list of apps, and each frame
// starts an update job for the first one that needs work and may start. One such job runs at a time.
//
//  - "Evaluating" an app compares its mounted depots with the build that the user should have, and sets or clears Update
//    Required. Until the user's licenses are complete, nothing is evaluated and no job starts: the depots of a package
//    that is not known yet would count as not owned, and would be deleted.
//  - A host takes an AppEventStateChange_t with Fully Installed alone for "finished". So a change that leads to that state
//    while work is still to come is made quietly.
//  - Unless a comment says otherwise, an app that is not installed gives false, 0 or k_EAppUpdateErrorNotInstalled.
//
// Each group of methods names its source file. Main-loop thread only.

#include "clientdll/apps/depotinfo.h"
#include "clientdll/user/base/userpart.h"
#include "core1/KeyValues.h"
#include "public/core1/utlmap.h"
#include "public/core1/utlstring.h"
#include "interfaces/iclientappmanager.h"
#include "public/servertime.h"

#include <vector>

class CAppUpdateDepotsJob;
class CBackupAppJob;
class CMsgClientGetAppBetaPasswordsResponse;
class CTavokClientApp;
class CUser;

class CUserAppManager final : public IClientAppManager, public CUserPart
{
public:
	explicit CUserAppManager( CUser &user );

	// Installing and launching (userappmanager.cpp).

	// Without a folder name, the app info's is used. bLegacy makes the job wait for files from retail discs. An app that
	// is installed already only moves to the front of the schedule. One that is being uninstalled is still busy.
	EAppUpdateError InstallApp( AppId_t nAppID, const char *pchFolderName, uint32 iBaseFolder, bool bLegacy ) override;
	uint32 RestoreApp( AppId_t nAppID, uint32 iBaseFolder, const char *pchBackupFolder ) override;
	EAppUpdateError UninstallApp( AppId_t nAppID, bool bRemoveInstallFolder ) override;
	uint32 LaunchApp( AppId_t nAppID, uint32 iLaunchEntry, const char *pchArguments ) override;  // an EAppUpdateError
	bool ShutdownApp( AppId_t nAppID, bool bForce ) override;  // only asks the game; false if it has no pipe
	void SetAppRunning( AppId_t nAppID, bool bRunning );

	// An app's state.

	EAppState GetAppInstallState( AppId_t nAppID ) override;
	EAppState GetUpdateInfo( AppId_t nAppID, AppUpdateProgress_s *pProgress ) override;
	bool BIsAppUpToDate( AppId_t nAppID ) override;  // false if the build that the user should have cannot be told
	bool GetAppSizeOnDisk( AppId_t nAppID, uint64 *pcubOnDisk, uint64 *pcubDepots ) override;
	uint32 GetAppInstallDir( AppId_t nAppID, char *pchPath, int32 cchPath ) override;  // 0 and "" if it does not fit
	bool IsAppDlcInstalled( AppId_t nAppID, AppId_t nDLCAppID ) override;
	bool SetContentLocked( AppId_t nAppID, bool bLocked ) override;
	bool StartValidatingApp( AppId_t nAppID ) override;
	bool MarkContentCorrupt( AppId_t nAppID, bool bOnlyMissingFiles ) override;

	// EAppOwernshipFlags and EAppReleaseState, for any app with info.
	bool GetAppStateInfo( AppId_t nAppID, uint32 *punOwnership, uint32 *peReleaseState ) override;

	// The two lists return how many ids they wrote. An app depends on the app that its info names as its parent.
	uint32 GetNumInstalledApps() override;
	uint32 GetInstalledApps( AppId_t *pnAppIDs, int32 cMaxAppIDs ) override;
	uint32 GetDependentApps( AppId_t nAppID, AppId_t *pnAppIDs, int32 cMaxAppIDs ) override;
	AppId_t GetAppDependency( AppId_t nAppID ) override;

	// Base folders; CApplicationManager explains them.

	int32 GetNumInstallBaseFolders() override;
	int32 GetInstallBaseFolder( int32 iBaseFolder, char *pchPath, int32 cchPath ) override;
	int32 AddInstallBaseFolder( const char *pchPath ) override;
	bool RemoveInstallBaseFolder( int32 iBaseFolder ) override;
	uint64 GetFreeDiskSpace( int32 iBaseFolder ) override;
	void ForceInstallDirOverride( const char *pchPath ) override;

	// Operations that this platform does not offer.

	uint32 ConvertFromTavok2( AppId_t, const char * ) override { return k_EAppUpdateErrorNotInstalled; }
	bool RemoveAppDependencies( AppId_t ) override { return false; }
	bool GetDownloadStats( AppDownloadStats_s * ) override { return false; }
	bool AddTavok2Update( AppId_t ) override { return false; }
	bool RemoveTavok2Update( AppId_t ) override { return false; }
	bool StalledTavok2Update( AppId_t ) override { return false; }

	// Which build the user gets (userappmanager.builds.cpp). All of this works before the app is installed.

	// Merges binary KeyValues into the app's configuration. An empty value removes its key. "BetaKey" chooses the branch.
	bool SetAppConfig( AppId_t nAppID, const uint8 *pubConfig, int32 cubConfig, bool bUnused ) override;
	int32 GetAppConfigValue( AppId_t nAppID, const char *pchKey, char *pchValue, int32 cchValue ) override;

	// Replaces the list by the depots that the user owns and that suit this machine and the configuration, which may be
	// NULL. Returns false without app info, if the user does not own the app, if a manifest cannot be resolved, and if no depot
	// is left: a build without depots would delete the whole app. pvecOwned (optional) saves time if it is called for many apps.
	using OwnedIDs_t = std::vector< uint32 >;  // from CUserAppInfo::GetOwnedAppsAndDepots
	[[nodiscard]] bool BuildDepotDependency(
		AppId_t nAppID, KeyValues *pkvConfig, CUtlVector< DepotInfo_s > *pvecDepots, const OwnedIDs_t *pvecOwned = NULL );

	// Whether every depot of the DLC that suits this machine is mounted in the app.
	bool BAreDlcDepotsMounted( AppId_t nAppID, AppId_t nDLCAppID );

	bool BCacheBetaPassword( AppId_t nAppID, const char *pchBranch, const char *pchPassword ) override;  // if it fits
	bool BIsCachedBetaPasswordValid( AppId_t nAppID, const char *pchBranch ) override;
	bool BRequestBetaPasswords( AppId_t nAppID ) override;  // AppBetaPasswordsReceived_t follows
	void RecvAppBetaPasswords( const CMsgClientGetAppBetaPasswordsResponse &response );
	bool BHasLocalContentServer() override { return GetLocalContentServer()[0] != '\0'; }

	// The schedule (userappmanager.schedule.cpp).

	bool ChangeAppPriority( AppId_t nAppID, EAppDownloadPriority ePriority ) override;
	bool SetDownloadingEnabled( bool bEnabled ) override;
	bool BIsDownloadingEnabled() override { return m_bDownloadingEnabled; }
	AppId_t GetDownloadingAppID() override { return m_entryOfJob.m_nAppID; }

	void EvaluateApp( AppId_t nAppID, const OwnedIDs_t *pvecOwned = NULL );
	void EvaluateAllApps();
	void OnLicensesComplete();  // evaluates all apps, and drops what another account has scheduled

	// The first app in the schedule whose job is running or could start now, or 0.
	AppId_t GetNextAppToUpdate();

	// For the update job. It calls OnUpdateJobFinished once, after it has cleared its bits of the app's state.
	void OnUpdateJobFinished( AppId_t nAppID );

	// False for a failure that repeats the app's last one without a byte downloaded.
	bool BShouldReportUpdateResult( AppId_t nAppID, EAppUpdateError eResult, uint64 cubDownloaded );

	void Validate( CValidator &validator, const char *pchName );

	// The update and uninstall jobs (userappmanager.jobs.cpp).

	void CancelUpdateJob( EAppUpdateError eError, const char *pchDetails );  // does nothing if none is running

	// A retail installer offers the files of its discs to the app's update job.
	bool BNeedsFile( AppId_t nAppID, const char *pchFile, uint64 cubFile, DepotId_t unDepotID ) override;
	bool BAddFileOnDisk( AppId_t nAppID, const char *pchFile, uint64 cubFile, DepotId_t unDepotID, SHADigest_t sha ) override;
	uint64 FinishAddingFiles( AppId_t nAppID ) override;

	// Backups and retail installers (userappmanager.backup.cpp). One is built at a time, and AppBackupStatus_t reports on it.

	bool BuildBackup( AppId_t nAppID, uint64 cubDisk, const char *pchFolder ) override;
	bool BuildInstaller(
		const char *pchProjectFile, const char *pchFolder, const char *pchBranch, const char *pchPassword ) override;
	bool CancelBackup() override;
	void OnBackupJobFinished() { m_pBackupJob = NULL; }

private:
	struct ScheduleEntry_t
	{
		bool operator==( const ScheduleEntry_t & ) const = default;
		void Validate( CValidator &validator, const char *pchName ) { m_strRestoreFolder.Validate( validator, pchName ); }

		AppId_t m_nAppID = k_uAppIdInvalid;
		bool m_bLegacy = false;
		CUtlString m_strRestoreFolder = {};
	};

	// userappmanager.cpp
	void OnAccountChanged( CTavokID ) override {}  // OnLicensesComplete drops what belongs to the former account
	void Shutdown() override;
	EAppUpdateError ScheduleInstall( const ScheduleEntry_t &entry, const char *pchFolderName, uint32 iBaseFolder );

	// userappmanager.builds.cpp
	CKeyValuesAutoDelete MakeDepotFilter( KeyValues *pkvConfig );
	bool BHasBuild( const CTavokClientApp &app );  // for the user, with the app's configuration

	// userappmanager.schedule.cpp
	void RunFrame() override;
	bool BHasUpdateJob( AppId_t nAppID ) const { return m_pUpdateJob && m_entryOfJob.m_nAppID == nAppID; }
	bool BMayStartUpdate( const CTavokClientApp &app );
	bool BUpdatesAutomatically( const CTavokClientApp &app );
	int FindEntry( AppId_t nAppID ) const;
	void RemoveEntry( AppId_t nAppID );
	void MoveEntry( AppId_t nAppID, int iTo );
	void PutFirst( CTavokClientApp &app );
	void RefreshSchedule();
	void CancelUpdateJobIfOutdated();

	// userappmanager.jobs.cpp
	void StartUpdateJob( CTavokClientApp &app, const ScheduleEntry_t &entry );
	EAppUpdateError StartUninstallJob( CTavokClientApp &app, bool bRemoveInstallFolder );
	void RefreshUpdateProgress( CTavokClientApp &app );  // from the running update job, which is this app's

	// userappmanager.backup.cpp
	void CancelBackupJob( EResult eResult );  // does nothing if none is running

	CUser &m_user;
	CKeyValuesAutoDelete m_pkvClientConfig;  // what a depot's "config" is matched against

	CUtlVector< ScheduleEntry_t > m_vecSchedule;
	uint32 m_unAccountID = 0;  // of the person whose schedule this is; 0 until one has logged on
	CSTime m_stNextRefresh{ 0 };
	bool m_bDownloadingEnabled = true;

	CAppUpdateDepotsJob *m_pUpdateJob = NULL;
	ScheduleEntry_t m_entryOfJob;  // as it was when m_pUpdateJob started; empty without a job
	CBackupAppJob *m_pBackupJob = NULL;

	CUtlMap< AppId_t, EAppUpdateError > m_mapLastDownloadError;
	CUtlVector< AppId_t > m_vecRunningApps;  // those that this user has marked App Running
};
