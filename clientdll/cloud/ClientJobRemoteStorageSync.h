#pragma once

// The job that carries out the queued commands of CUserRemoteStorage, for several apps at once. A user has one at a time.
//
//	load each app's records, and check them against the disk       .cache.cpp
//	merge the cloud's file list, and decide what each file needs   .evaluate.cpp
//	download, then upload                                          .transfer.cpp
//	write the cache files
//
// Every command is answered with its callback (public/callbacks/cloud.h), and every decision goes to the cloud log. Games go
// on with their file operations while the job waits, so it holds keys, and looks a record up again after each wait.

#include "clientdll/cloud/remotestoragesynchelpers.h"
#include "clientdll/cloud/syncaction.h"
#include "clientdll/cloud/userremotestorage.h"
#include "clientdll/user/base/clientjob.h"
#include "common/jobs/scheduledfunction.h"

class CMsgClientUFSGetFileListForAppResponse_File;

class CClientJobRemoteStorageSync final : public CClientJob, private CRemoteStorageSyncHelpers::ISyncProgressCallback
{
public:
	explicit CClientJobRemoteStorageSync( CUser *pUser );

	// Call this once for each app, before the start. The commands are EAppSyncCommand bits.
	void AddAppSyncCommand( AppId_t nAppID, int nCommands );
	bool BIsSyncingApp( AppId_t nAppID ) const;

	// The job then ends as after a break of the line to the file server. What is left waits for the next job.
	void StopTransfers() { m_syncHelpers.CloseUFSConnection(); }

	// Writes the cache file of the app whose files are being transferred. Without it, if the client is cut off, the next save
	// would be a conflict.
	void NoteTransfers();

	uint64 GetPauseTimeoutMicroSec( EJobPauseReason ePauseReason ) override;
	void Validate( CValidator &validator, const char *pchName ) override;

private:
	using Keys_t = CUtlVector< RemoteFileCacheKey_t >;  // with the command's app id, not the redirected one

	enum EDirection
	{
		k_EDownload,
		k_EUpload,
	};

	struct App_t
	{
		bool BHas( EAppSyncCommand eCommand ) const { return m_nCommands & eCommand; }
		bool BWants( EDirection eDirection ) const
		{
			return BHas( eDirection == k_EUpload ? k_EAppSyncCommandUpload : k_EAppSyncCommandDownload );
		}
		const Keys_t &GetQueue( EDirection eDirection ) const
		{
			return eDirection == k_EUpload ? m_vecFilesToUpload : m_vecFilesToDownload;
		}
		void Validate( CValidator &validator, const char *pchName );

		AppId_t m_nAppID;
		int m_nCommands;
		bool m_bListRequested = false;
		Keys_t m_vecFilesToDownload = {};
		Keys_t m_vecFilesToUpload = {};  // also those to be deleted or forgotten
	};

	// ClientJobRemoteStorageSync.cpp
	bool BYieldingRunClientJob() override;
	void YieldingInitCaches();
	bool BYieldingSynchronize();
	void ReportFailure( const App_t &app );
	void ReportTransfers( const App_t &app, EDirection eDirection, EResult eResult, uint32 cFiles = 0 );
	void PostTransferResult( AppId_t nAppID, EDirection eDirection, EResult eResult, uint32 cFiles = 0 );
	static const char *PchNameFromDirection( EDirection eDirection ) { return eDirection == k_EUpload ? "Upload" : "Download"; }

	// ClientJobRemoteStorageSync.cache.cpp
	void YieldingLoadRemoteCache( AppId_t nAppID );

	// ClientJobRemoteStorageSync.evaluate.cpp
	[[nodiscard]] bool BYieldingEvaluate();
	[[nodiscard]] bool BYieldingMergeCloudList();
	bool BReadKey( const CMsgClientUFSGetFileListForAppResponse_File &entry, RemoteFileCacheKey_t *pKey ) const;
	void YieldingAddCloudFile( const CMsgClientUFSGetFileListForAppResponse_File &entry );
	void YieldingEvaluateApp( App_t &app );
	template < class TVisit >
	void YieldingForEachFile( const App_t &app, TVisit Visit );
	void QueueFile( App_t &app, const RemoteFileCacheKey_t &key, RemoteFileCacheData_t &file );
	void ReportEvaluation( const App_t &app, bool bConflict );

	// ClientJobRemoteStorageSync.transfer.cpp
	[[nodiscard]] bool BYieldingTransferFiles( EDirection eDirection );
	[[nodiscard]] bool BYieldingLogOnUFS();
	EResult EYieldingDownloadApp( const App_t &app, uint32 *pcFiles );
	EResult EYieldingUploadApp( const App_t &app, uint32 *pcFiles );
	void OnFileDone( const RemoteFileCacheKey_t &key, const char *pchOperation, EResult eResult, uint32 *pcFiles );
	void OnFileProgress( const char *pchFile, uint32 cubChunk, uint32 cubRaw, uint32 cubTransfer ) override;

	CUserRemoteStorage &m_storage;
	CRemoteStorageSyncHelpers m_syncHelpers;
	CUtlVector< App_t > m_vecApps;                                 // in the order of their commands
	CUtlMap< RemoteFileCacheKey_t, CloudCopy_t > m_mapCloudFiles;  // what the cloud has listed in this run

	CScheduledFunction< CClientJobRemoteStorageSync > m_ScheduledNote{ this, &CClientJobRemoteStorageSync::NoteTransfers };

	// The progress of the app whose files are being transferred, in uncompressed bytes.
	struct
	{
		AppId_t m_nAppID = k_uAppIdInvalid;
		bool m_bUploading = false;
		uint64 m_uTotalBytesToTransfer = 0;
		uint64 m_uBytesTransferred = 0;
		uint32 m_cubCountedForFile = 0;  // what the total includes for the current file
	} m_TransferProgressInfo;
};
