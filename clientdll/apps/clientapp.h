#pragma once

// The record of one app on this machine: its state, its folders, and which build is installed. It is kept in the app's
// library as "appmanifest_<app>.acf" (docs/formats.md). An app that is Uninstalled has no file and no folders; its
// record only holds the configuration for a later install.
//
// The application manager owns the records, and all users share them. A pointer to one stays valid until the engine shuts
// down. Main-loop thread only.

#include "clientdll/apps/appfolders.h"
#include "clientdll/apps/depotinfo.h"
#include "core1/KeyValues.h"
#include "public/servertime.h"
#include "public/types/apps.h"

class CDepotCollection;
class CUser;

// The bits of EAppState that say that a job is working on the app.
constexpr uint32 k_unAppStatesOfJobs =
	k_EAppStateUpdateRunning | k_EAppStateUninstalling | k_EAppStateBackupRunning | k_EAppStateUpdateMask;

// The bits of EAppState that say that the files on disk differ from the mounted depots.
constexpr uint32 k_unAppStatesOfDamage = k_EAppStateFilesMissing | k_EAppStateFilesCorrupt;

class CTavokClientApp
{
public:
	explicit CTavokClientApp( AppId_t nAppID );

	AppId_t GetAppID() const { return m_nAppID; }
	CUtlString GetAppName() const;  // "appid_10" until the app info has named it

	// The state, a set of EAppState bits. It is never empty, and Uninstalled always stands alone.

	uint32 GetState() const { return m_unState; }
	bool BHasAnyState( uint32 unStates ) const { return m_unState & unStates; }
	bool BIsInstalled() const { return !BHasAnyState( k_EAppStateUninstalled ); }  // in part or in full

	// Clears and then sets bits; a change that breaks the rule above is refused. Unless bQuiet is set, a change or a reason
	// is posted to every user as AppEventStateChange_t. Setting Committing or Uninstalling writes the file at once, so
	// that the next start knows if the process dies in that phase.
	void ModifyStateFlags(
		uint32 unSet, uint32 unClear, EAppUpdateError eReason = k_EAppUpdateErrorNoError, bool bQuiet = false );

	// Gives an Uninstalled app its folders and the state Update Required. Fails, and changes nothing, if the record cannot be
	// written there.
	[[nodiscard]] EAppUpdateError EBeginInstall( const CAppLibrary &library, const char *pchInstallFolder );

	// After a commit: the collection is now the installed build. Writes the file.
	void FinishUpdate( const CDepotCollection &collection );

	// Forgets folders, build and configuration, and deletes the record's file. It deletes no content.
	void SetUninstalled( EAppUpdateError eReason );

	// Whether the app has an uninstall job. Its state does not tell while that job still waits for another one to end.
	bool BHasUninstallJob() const { return m_cUninstallJobs > 0; }
	void OnUninstallJobCreated() { m_cUninstallJobs++; }
	void OnUninstallJobDeleted() { m_cUninstallJobs--; }

	// For a job that is deleted before its end. Clears the bits of jobs; a commit that was cut off leaves Files Corrupt, and
	// an uninstall leaves Update Paused. The same is done to a record that is read from disk.
	void SettleState();

	// Returns false, after logging why, if the file could not be written. Without a library it does nothing.
	bool WriteAppState();
	bool BHasUnsavedChanges() const { return m_bDirty; }

	// The folders. These return false and an empty path for an Uninstalled app.

	// As the disk spells it, because a library may have been copied from a disk where letter case does not count. A forced folder
	// stays as the host has named it.
	bool GetInstallDir( CUtlString *pstrFolder ) const;
	bool GetStagingFolder( CUtlString *pstrFolder ) const;
	bool GetTempFolder( CUtlString *pstrFolder ) const;
	bool GetPatchStateFile( DepotId_t unDepotID, CUtlString *pstrFile ) const;
	const CAppLibrary &GetLibrary() const { return m_library; }

	// This blocks. A job copies GetLibrary(), and calls the copy's RemoveStagingFolders on a work thread.
	void RemoveStagingFolders() const { m_library.RemoveStagingFolders( m_nAppID ); }

	// The installed build.

	const CUtlVector< DepotInfo_s > &GetMountedDepots() const { return m_vecMountedDepots; }
	uint64 GetSizeOnDisk() const { return m_cubSizeOnDisk; }
	const CUtlVector< CUtlString > &GetCustomExecutables() const { return m_vecCustomExecutables; }

	// The user's choices for the app, such as "BetaKey" and "language". Never NULL.
	KeyValues *GetUserConfig() const { return m_pkv; }

	// Copies the values of a tree into the configuration; an empty value removes its key. Returns whether anything changed.
	bool BMergeUserConfig( KeyValues &kvValues );

	// Updates.

	bool BFullValidateOnNextUpdate() const { return m_bFullValidateOnNextUpdate; }
	void SetFullValidateOnNextUpdate( bool bValidate );

	// The progress that the last update job has reported.
	const AppUpdateProgress_s &GetUpdateProgress() const { return m_updateProgress; }
	void SetUpdateProgress( const AppUpdateProgress_s &progress ) { m_updateProgress = progress; }

	// No update starts for that long; 0 ends the wait. The time is not saved.
	void SetNextUpdateAttempt( uint32 cSeconds );
	bool BNextUpdateAttemptHasCome() const { return m_stNextUpdateAttempt.GetMicroSecsPassed() >= 0; }

	// True if an update is required, and touches only depots that the app info marks "AllowAddRemoveWhileRunning".
	bool BCanUpdateWhileRunning( CUser *pUser ) const;

	// Fills a new record from the text of its file. Returns false if that is damaged, or of another app or universe.
	[[nodiscard]] bool BReadAppState( CUtlBuffer &bufText, const CAppLibrary &library, EUniverse eUniverse );

	// For a record that has been read. An app can come with its library from elsewhere, or come back with it after an uninstall:
	// from then on it counts as installed. An uninstall has turned its automatic updates off, so this turns them on again.
	void OnFoundInLibrary() const;

	void Validate( CValidator &validator, const char *pchName );

private:
	bool BWriteFile( uint32 unState ) const;  // after a failure, errno says why
	void StoreInstalledFlag( bool bInstalled ) const;

	const AppId_t m_nAppID;
	uint32 m_unState = k_EAppStateUninstalled;
	EUniverse m_eUniverse = k_EUniverseInvalid;
	CUtlString m_strName;  // from the file
	CAppLibrary m_library;
	CUtlString m_strInstallDir;
	CKeyValuesAutoDelete m_pkv;

	CUtlVector< DepotInfo_s > m_vecMountedDepots;
	uint64 m_cubSizeOnDisk = 0;
	CUtlVector< CUtlString > m_vecCustomExecutables;

	bool m_bFullValidateOnNextUpdate = false;
	AppUpdateProgress_s m_updateProgress;
	CSTime m_stNextUpdateAttempt{ 0 };
	int m_cUninstallJobs = 0;
	bool m_bDirty = false;
};

// "Update Required, Fully Installed"
CUtlString FormatAppState( uint32 unState );

// The key of an app's value in the install store, such as "DisableAutoUpdate".
CUtlString GetAppConfigStoreKey( AppId_t nAppID, const char *pchName );
