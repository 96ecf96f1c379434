#pragma once

// Removes an app from the disk, once no other job works on it. It cannot be cancelled, and ends with the state Uninstalled
// even if some file could not be deleted. Only if a manifest is lost that tells which files may go, it changes nothing, and
// reports k_EAppUpdateErrorMissingManifest.

#include "clientdll/apps/appfolders.h"
#include "clientdll/apps/depotcollection.h"
#include "clientdll/user/base/clientjob.h"

class CTavokClientApp;

class CAppUninstallJob final : public CClientJob
{
public:
	// Without bRemoveInstallFolder, the user's own files and the app's configuration files stay. The flag is ignored for
	// an install that was never finished, and for a folder that holds more than the app, such as the home folder or another
	// install. Files that another app in the same folder also has always stay.
	CAppUninstallJob( CUser &user, CTavokClientApp &app, bool bRemoveInstallFolder );

private:
	~CAppUninstallJob() override;
	bool BYieldingRunClientJob() override;
	bool BChooseFilesToDelete();

	// These run on a work thread.
	void LookForOtherInstalls();
	void DeleteFiles();
	void DeleteWholeFolder() const;
	void DeleteManifestFiles() const;

	CTavokClientApp &m_app;
	const AppId_t m_nAppID;
	bool m_bRemoveInstallFolder;
	bool m_bUninstalling = false;  // this job has set that bit of the app's state

	CAppLibrary m_library;
	CUtlString m_strInstallFolder;
	bool m_bFolderIsShared = false;
	CDepotCollection m_InstalledDepots;  // unless the whole folder goes
	CFilesOfOtherApps m_OtherApps;
};
