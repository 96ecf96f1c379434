#pragma once

// The job that installs, updates, repairs or validates one app. The app manager runs one at a time. Its stages, with the
// bits that they set in the app's state, which is all that hosts see of it:
//
//	Reconfiguring         chooses the target build, fetches manifests and keys   clientjobupdatedepots.targets.cpp
//	Validating            finds out which installed files are intact             filevalidator.h
//	Adding Files          takes files from a retail installer's discs            clientjobupdatedepots.files.cpp
//	Preallocating         plans where each chunk comes from                      updateplan.h
//	Downloading, Staging  writes the changed files into the staging folder       clientdll/content/depotreconstruct.h
//	Committing            moves them into the install folder                     updatecommitter.h
//
// Every failure is a call of Cancel. The stages then return, and the result decides what happens to the app (k_rgJobEnds).
//
// The process may be killed, or the job deleted, at any moment. These rules keep a wrong tree from counting as up to date:
//
//  - Until the commit, installed files stay as they are, damaged ones too. Files Corrupt stays set until the commit has replaced
//    those, because a quick check would accept them.
//  - Update Started in the record says that the staging folder and the patch state files agree. A job resumes only then;
//    otherwise it deletes them first.
//  - Committing is in the record before the first file moves, and the new build's manifests only after the last.

#include "clientdll/apps/appfolders.h"
#include "clientdll/apps/update/diskwritethrottle.h"
#include "clientdll/apps/update/filevalidator.h"
#include "clientdll/apps/update/updatecommitter.h"
#include "clientdll/apps/update/updateplan.h"
#include "clientdll/content/download/csinterface.h"
#include "clientdll/user/base/clientjob.h"
#include "common/jobs/jobevent.h"
#include "core1/KeyValues.h"
#include "public/types/apps.h"

class CDepotReconstruct;

class CAppUpdateDepotsJob final : public CClientJob, public IAppUpdateDepotsJob, public IDepotDownloadCallbackHandler
{
public:
	// Sets Update Running. With a restore folder the chunks come from the backup in it. Only the user's configuration files,
	// which a backup leaves out, are downloaded.
	CAppUpdateDepotsJob( CUser &user, CTavokClientApp &app, bool bWaitForRetailInstallFiles, const char *pchRestoreFolder );

	// Asks the job to end with this result. The first result stays, except that k_EAppUpdateErrorCanceled replaces any.
	void Cancel( EAppUpdateError eError, const char *pchDetails );

	AppUpdateProgress_s GetUpdateProgress() const;

	// For a retail installer. It calls BNeedsFile for each file of its discs, to learn whether to copy the file into the
	// install folder, and BAddFileOnDisk for each file that it has copied. EndWaitForRetailInstallFiles returns the total size
	// of the copied files.
	bool BNeedsFile( const char *pchPath, uint64 cubFile, DepotId_t unDepotID );
	bool BAddFileOnDisk( const char *pchPath, uint64 cubFile, DepotId_t unDepotID, const CSHA &sha );
	uint64 EndWaitForRetailInstallFiles();

	void Validate( CValidator &validator, const char *pchName ) override;

	// IAppUpdateDepotsJob
	bool BIsCancelled() const override { return m_eUpdateError != k_EAppUpdateErrorNoError; }
	bool BIsPausing() const override;
	bool BIsPreloading() const override { return m_eTransfer == k_ETransferPreload; }
	bool BIsRestoring() const override { return m_eTransfer == k_ETransferRestore; }
	void AddIOCacheBytes( uint32 uBytes ) override { m_throttle.Add( uBytes ); }
	void RemoveIOCacheBytes( uint32 uBytes ) override;
	uint32 GetFreeIOCacheBytes() override { return m_throttle.GetFreeBytes(); }

	// IDepotDownloadCallbackHandler. The job itself asks only for manifests.
	void OnDepotManifestReceived( EResult eResult, CManifestResponseData *pResponse, const char *pchServer ) override;
	uint32 GetFreeChunkBufferSize() override { return 64 << 20; }

private:
	// An app with none of these bits has nothing on disk but its record.
	static constexpr uint32 k_unAppStatesWithContent =
		k_EAppStateFullyInstalled | k_EAppStateFilesMissing | k_EAppStateUpdateStarted;

	// clientjobupdatedepots.cpp
	~CAppUpdateDepotsJob() override;
	bool BYieldingRunClientJob() override;
	void YieldingRunPipeline();
	void YieldingStartUpdate();
	void YieldingUpdateDepots();
	void YieldingUpdateDepot( CDepotReconstructCtx &ctx );
	EAppUpdateError YieldingRunPass( CDepotReconstructCtx &ctx );
	void CancelUnlessReadyToCommit();
	void YieldingCommitFiles();
	void EndCommit();
	void YieldingApplyResult();
	void SendUpdateReport();
	void ReleaseApp();
	void Cancel( const UpdateFailure_t &failure ) { Cancel( failure.m_eError, failure.m_strDetails ); }
	void YieldingRemoveStagingFolders();
	void YieldingRunBlocking( CFunctor *pFunctor );
	bool BAllBytesStaged() const { return m_totals.m_cbStaged == m_totalsAtStart.m_cbToStage; }

	// clientjobupdatedepots.targets.cpp
	void YieldingReconfigure();
	bool BYieldingWaitForAppInfo();
	void YieldingBuildTargetDepots();
	void YieldingRequestDepots( const CUtlVector< DepotInfo_s > &vecDepots, bool bKeysOptional );
	void YieldingRequestManifest( const DepotInfo_s &depot );
	void YieldingRequestDepotKey( DepotId_t unDepotID, bool bOptional );
	void YieldingWaitForManifests();
	bool BOnlyInstalledBuildIsGone() const;

	// clientjobupdatedepots.files.cpp
	void YieldingValidateFiles();
	void ApplyValidationResult( bool bFullyInstalled );
	void YieldingWaitForRetailInstallFiles();
	const CManifestFileMapping *FindOfferedFile( const char *pchPath, uint64 cubFile, DepotId_t unDepotID );

	CTavokClientApp &m_app;
	const CAppLibrary m_library;       // a copy, for work threads
	const CKeyValuesAutoDelete m_pkv;  // the app's configuration when the job was created
	const uint32 m_eStartState;
	bool m_bHasReleasedApp = false;

	std::atomic< EAppUpdateError > m_eUpdateError = k_EAppUpdateErrorNoError;
	CUtlString m_strUpdateError;

	enum ETransfer
	{
		k_ETransferUpdate,   // chunks from the depot cache, installed files and servers go into the staging folder
		k_ETransferPreload,  // chunks from servers go into the depot cache, because a depot's key is not released yet
		k_ETransferRestore,  // chunks from a backup go into the staging folder
	};
	CUtlString m_strRestoreFolder;  // of the backup, or empty
	ETransfer m_eTransfer;

	CUtlVector< DepotInfo_s > m_vecTargetDepots;
	CUtlVector< GID_t > m_vecMissingManifests;  // requested, and not yet received
	CUtlVector< GID_t > m_vecHeldManifests;     // found in the cache; the references keep them from being read twice
	CJobEvent m_eventManifestReceived;

	UpdateContext_t m_context{ *this };
	CFileValidator m_validator{ m_context };
	CUpdatePlan m_plan{ m_context, m_validator };
	CUpdateCommitter m_committer{ m_context };
	CDiskWriteThrottle m_throttle;
	std::unique_ptr< CDepotReconstruct > m_pCurrentReconstructor;

	bool m_bFullValidation;

	bool m_bWaitForRetailInstallFiles;
	bool m_bAcceptsRetailFiles = true;  // until the plan is made
	CSTime m_stLastRetailFile;
	uint64 m_cbRetailBytesAdded = 0;
	uint32 m_cRetailFilesAdded = 0;

	RTime32 m_rtUpdateStart = 0;  // 0 until the plan is made
	UpdateTotals_t m_totalsAtStart;
	UpdateTotals_t m_totals;  // as of the end of the transfer
};
