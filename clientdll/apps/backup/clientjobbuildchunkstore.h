#pragma once

// The job that writes a disk set (diskset.h), from which CUserAppManager::RestoreApp installs without downloading chunks.
//
//  - A backup reads the chunks from an app's installed files, checks them, and packs them anew.
//  - A retail installer is built from a project file. Its chunks are downloaded into the depot cache, checked, and copied
//    as they are. The app need not be installed.
//
//	auto *pJob = new CBackupAppJob( pUser );
//	if ( pJob->BInitBackup( pApp, cubDisk, pchFolder ) )
//		pJob->StartJob();  // AppBackupStatus_t reports the progress, and finally the result
//	else
//		CJob::DeleteJob( pJob );
//
// The first result that is stored is final, and every loop stops when there is a result. A job that fails deletes what it has
// written. Its log is "logs/backup_log.txt".

#include "clientdll/apps/backup/diskset.h"
#include "clientdll/apps/depotcollection.h"
#include "clientdll/content/chunkdatastore.h"
#include "clientdll/content/download/csinterface.h"
#include "clientdll/user/base/clientjob.h"
#include "common/jobs/jobcondition.h"
#include "public/callbacks/apps.h"

class CManifestChunkData;
class CTavokClientApp;

class CBackupAppJob final : public CClientJob, public IDepotDownloadCallbackHandler
{
public:
	explicit CBackupAppJob( CUser *pUser );

	// Call one of these before starting the job. They set the app's state Backup Running until the job is destroyed.
	[[nodiscard]] bool BInitBackup( CTavokClientApp *pApp, uint64 cubDisk, const char *pchFolder );
	[[nodiscard]] bool BInitInstaller(
		const char *pchProjectFile, const char *pchFolder, const char *pchBetaBranch, const char *pchBetaPassword );

	// Stores the job's result, unless it has one.
	void Cancel( EResult eResult );

	void Validate( CValidator &validator, const char *pchName ) override;

private:
	class CChunkRead;

	// Tells the app manager. A job that is deleted before its end fails with k_EResultNoConnection.
	~CBackupAppJob() override;

	void OnDepotChunkDataReceived( EResult eResult, CChunkResponseData *pChunk, const char *pchSourceHost ) override;
	void OnDepotManifestReceived( EResult eResult, CManifestResponseData *pManifest, const char *pchSourceHost ) override;
	uint32 GetFreeChunkBufferSize() override;

	// clientjobbuildchunkstore.cpp: the course of the job.
	bool BIsPending() const { return m_status.m_eResult == k_EResultPending; }
	static void Log( const char *pchFormat, ... ) PRINTF_FORMAT( 1, 2 );
	void Fail( EResult eResult, const char *pchFormat, ... ) PRINTF_FORMAT( 3, 4 );
	void MarkAppBusy( CTavokClientApp &app );
	bool BYieldingRunClientJob() override;
	void YieldingGetManifestsAndKeys();
	void YieldingRequestManifest( const DepotInfo_s &depot );
	void YieldingGetKey( DepotId_t unDepotID );
	void YieldingBuildChunkStores();
	void DeleteParts();
	void Finish();
	void PostStatus();
	void PostStatusIfDue();

	// clientjobbuildchunkstore.installer.cpp: the steps that only a retail installer needs.
	bool BLoadProject( const char *pchProjectFile, KeyValues &kvProject );
	void YieldingResolveInstallerDepots();
	KeyValues *YieldingGetDepotsSection();
	void ResolveInstallerDepot( KeyValues *pkvDepots, DepotInfo_s *pDepot );
	CUtlString GetDepotCacheStore() const;
	void YieldingFillDepotCache( const CContentManifest &manifest );
	void YieldingRequestMissingChunks( const CContentManifest &manifest );

	// clientjobbuildchunkstore.copy.cpp: the road of the chunks into the parts.
	void YieldingCopyDepotChunks( const CContentManifest &manifest );
	bool BIsCopied( const CManifestFileMapping &file ) const;
	void YieldingCopyFile( const CManifestFileMapping &file );
	void PostRead( const CManifestFileMapping &file, const CManifestChunkData &chunk );
	void YieldingProcessCompletedIO();
	void YieldingWriteChunk( CChunkRead &read );
	void ThreadProcessChunkData();
	void DropChunk( const CChunkRead &read, const char *pchFailedStep );
	uint64 RetireWrites();
	void OpenNextDiskStore();
	void YieldingFinishDiskStore();

	enum EPhase
	{
		k_EPhaseNotStarted,
		k_EPhasePreparing,
		k_EPhaseWriting,  // the parts of an earlier build are gone
		k_EPhaseFinished,
	};

	EPhase m_ePhase = k_EPhaseNotStarted;
	bool m_bHasMarkedApp = false;  // with Backup Running
	AppBackupStatus_t m_status{ .m_eResult = k_EResultPending };
	CSTime m_stLastStatus;

	CDiskSet m_diskSet;
	CDiskSet::Contents_t m_contents;
	CDepotCollection m_DepotCollection;
	CUtlString m_strInstallFolder;  // of a backup
	CUtlString m_strBetaBranch;     // of a retail installer
	CUtlString m_strBetaPassword;

	int m_cManifestsPending = 0;
	int m_cChunksPending = 0;

	// The depot that is being written.
	DepotId_t m_unCurrentDepotID = k_uDepotIdInvalid;
	uint32 m_nStorePart = 0;
	int64 m_cubStoreSpaceLeft = 0;
	CChunkDataStore m_ChunkStore;       // the open part, or the depot cache's store while that is being filled
	CChunkDataStore m_DepotCacheIndex;  // where a retail installer's chunks lie
	CUtlHashMap< CSHA, bool > m_setChunksTaken;

	std::unique_ptr< IAsyncFileIOHandler > m_pFileIO;
	uint64 m_unBytesProcessing = 0;    // of the reads that are posted and not yet handled
	CChunkRead *m_pReadInWork = NULL;  // the argument of ThreadProcessChunkData
	CJobCondition m_conditionWriteDone;
	CJobCondition m_conditionReadOrWriteDone;
};
