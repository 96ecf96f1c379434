#pragma once

// The last stage of an update: moves the staged files into the install folder, and the files that they replace or make
// obsolete into the temp folder. Each move is recorded once it has happened, and Recover takes back exactly those.
//
//	committer.AddFile( pFile );  // for each staged file
//	committer.Commit();
//	if ( !committer.BSucceeded() )
//		committer.Recover();
//
// Commit and Recover block, and may run on a work thread. If the process dies in between, the app's state Committing makes
// the next update check every file (CTavokClientApp::SettleState), and RemoveFilesOfInterruptedCommit finds the rest.

#include "clientdll/apps/update/updatecontext.h"

#include <atomic>
#include <string>
#include <unordered_set>

class CInstallFolder;

class CUpdateCommitter
{
public:
	explicit CUpdateCommitter( const UpdateContext_t &context ) : m_context( context ) {}

	void AddFile( const CManifestFileMapping *pFile );

	// A cancel of the job stops this before the next file, unless it is a pause.
	void Commit();
	bool BSucceeded() const { return m_bSuccess; }

	// Restores the install folder and the staging folder as far as that is possible, and deletes the temp folder. It may be
	// called twice, or without a Commit.
	void Recover();

	// These are final after Recover.
	UpdateFailure_t GetFailure() const;
	bool BInstalledFilesMissing() const { return m_bFilesMissing; }
	bool BStagedFileLost() const { return m_bStagedFileLost; }  // so the patch state is wrong, and the update must start anew

	// These may be called during the commit.
	uint64 GetBytesTotal() const { return m_unComittingBytesTotal; }
	uint64 GetBytesProcessed() const { return m_unComittingBytesProcessed; }

	// For the start of an update. Deletes the files that killed commits have added to the install folder. They are in no
	// installed manifest, so neither a validation nor an update to another build would ever remove them. A first install keeps
	// the added files that its build has. It also keeps the list of all added files until a commit has succeeded. This blocks.
	void RemoveFilesOfInterruptedCommit() const;

	// Deletes the added files that the list names, except those of the build to keep and of other apps. This blocks.
	static void RemoveAddedFiles( const char *pchList, const char *pchInstallFolder, const CDepotCollection &buildToKeep,
		const CFilesOfOtherApps &otherApps );

	void Validate( CValidator &validator, const char *pchName );

private:
	struct FileMove_t
	{
		void Validate( CValidator &validator, const char *pchName );

		const CManifestFileMapping *m_pFile = NULL;
		CUtlString m_strOldPath = {};  // if set, a file has left this path for the temp folder, or an empty folder was removed
		CUtlString m_strNewPath = {};  // if set, the staged file has been moved here, or the folder is new
	};

	bool BFoldersAreSet() const;
	bool BPrepareStagingFolder();
	void PruneStagingFolder() const;
	bool BUpdateInstallFolder();
	bool BWriteListOfAddedFiles( CInstallFolder &folder );
	bool BIsInNewFolder( const CManifestFileMapping &file ) const;
	bool BCommitFile( FileMove_t &move, CInstallFolder &folder );
	bool BReplaceByStagedFile( FileMove_t &move, const CUtlString &strInstalled );
	bool BIsObsolete( const CManifestFileMapping &file ) const;
	bool BRemoveObsoleteFiles( CInstallFolder &folder );
	bool BCheckStagedFile( const CManifestFileMapping &file );
	void TakeBackStagedFile( const FileMove_t &move );
	void RestoreInstalledFile( const FileMove_t &move );

	bool BMayContinue();
	bool BFail( UpdateFailure_t failure );  // returns false; only the first failure is kept

	const UpdateContext_t &m_context;

	CUtlVector< FileMove_t > m_vecCommitFiles;
	CUtlVector< FileMove_t > m_vecRemovedFiles;
	std::unordered_set< std::string > m_setNewFolders;  // staging paths of folders that were moved as a whole

	bool m_bNewInstallFolder = false;
	bool m_bSuccess = false;
	bool m_bFilesMissing = false;
	bool m_bStagedFileLost = false;
	UpdateFailure_t m_failure;

	uint64 m_unComittingBytesTotal = 0;
	std::atomic< uint64 > m_unComittingBytesProcessed = 0;
};
