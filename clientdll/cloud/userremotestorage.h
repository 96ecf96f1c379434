#pragma once

// A user's cloud files. A game reads and writes them on the local disk, at once; a job later brings the disk and the cloud
// into line, when somebody asks for it:
//
//	storage.LoadLocalFileInfoCache( nAppID );                  ... RemoteStorageAppCacheLoaded_t
//	storage.SynchronizeApp( nAppID, true, false );             ... RemoteStorageAppSyncedClient_t
//	storage.FileWrite( nAppID, k_ERemoteStorageFileRootDefault, "slot1.sav", pvSave, cubSave );
//	storage.SynchronizeApp( nAppID, false, true );             ... RemoteStorageAppSyncedServer_t
//
// Each file has a record (remotefilecache.h), and the operations know only files that have one. A game's first question loads
// its app's records, unless a job has done so. From then on the records in memory are the authority.
//
//  - An app's limits are in the section "ufs" of its info. Without "quota" and "maxnumfiles" it can store nothing.
//  - App id 0 means the app of the calling pipe, except where a comment says "as given".
//  - With "ufs/appidredirect" an app uses another app's files. Records and folders go by that redirected id; limits,
//    commands and callbacks go by the caller's.
//  - Every file is replaced whole: after a kill or a failure it has its old or its new content.
//  - All state belongs to one account, and is dropped when the user turns to another.
//  - On the console's OS type the client keeps no cache file, and takes its records from the cloud's list.
//
// Main-loop thread only. ClientJobRemoteStorageSync.h has the job, syncaction.h what it does with a file, and
// remotestoragesynchelpers.h the transfers.

#include "clientdll/cloud/remotefilecache.h"
#include "clientdll/engine/internalcallbacks.h"
#include "clientdll/user/base/userpart.h"
#include "common/jobs/scheduledfunction.h"
#include "interfaces/clientremotestorageforwards.h"
#include "public/callbacks/apps.h"
#include "public/callbacks/session.h"

class CClientJobRemoteStorageSync;
class CSubscribedFileManager;
class CUser;
class CUserWorkshop;

// What a synchronization job is to do for an app. Every command loads the app's cache first.
enum EAppSyncCommand : int
{
	k_EAppSyncCommandInit = 1,  // report the load
	k_EAppSyncCommandEval = 2,  // compare with the cloud's list, and report that
	k_EAppSyncCommandUpload = 4,
	k_EAppSyncCommandDownload = 8,
	k_EAppSyncCommandResolveConflict = 16,  // with Upload the local files win, with Download the cloud's
};

class CUserRemoteStorage final : public CClientRemoteStorageForwards< CUserRemoteStorage >, public CUserPart
{
public:
	static constexpr uint32 k_cubMaxFileWrite = 100 * 1024 * 1024;

	explicit CUserRemoteStorage( CUser &user );
	~CUserRemoteStorage();

	// For the user (userremotestorage.cpp).

	// Deletes the running synchronization job, and releases its files. It posts no further callback.
	void AbortSyncJob();
	void Validate( CValidator &validator, const char *pchName );

	// The switches are kept in the roaming configuration. Only GetRemoteStorageSyncState heeds them.
	bool IsCloudEnabledForAccount() override;
	void SetCloudEnabledForAccount( bool bEnabled ) override;
	bool IsCloudEnabledForApp( AppId_t nAppID ) override;
	void SetCloudEnabledForApp( AppId_t nAppID, bool bEnabled ) override;

	// Both numbers are signed: less than 0 is available when the quota is overdrawn. Returns false if the app has no quota.
	bool GetQuota( AppId_t nAppID, uint32 *pcubTotal, uint32 *pcubAvailable ) override;

	// Files (userremotestorage.files.cpp). A file that waits for its transfer in a running job cannot be changed. If that is
	// a download, the file cannot be read either, or the game would go on from the older state.

	// Content that equals a persisted file's is not written again. An empty file is refused.
	EResult FileWrite(
		AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile, const void *pvData, int32 cubData ) override;

	// Returns 0 unless the whole file fits.
	int32 FileRead( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile, void *pvData, int32 cubData ) override;

	// For a file that the caller has put on the disk itself. FilePersist reads it and applies the limits; FileTouch does neither.
	EResult FilePersist( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile ) override;
	EResult FileTouch( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile, bool bCreateRecord ) override;

	// Both remove the cloud's copy at the next upload. A forgotten file stays on every machine; a deleted one on none.
	bool FileForget( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile ) override;
	bool FileDelete( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile ) override;

	// Has the next download fetch the file again.
	bool FileFetch( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile ) override;
	bool SetSyncPlatforms( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile, int32 nPlatforms ) override;

	// These return 0 or false for a file without a record.
	bool FileExists( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile ) override;
	bool FilePersisted( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile ) override;
	int32 GetFileSize( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile ) override;
	int64 GetFileTimestamp( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile ) override;
	uint32 GetSyncPlatforms( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile ) override;
	ERemoteFileSyncState EGetFileSyncState( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile ) override;
	bool BIsFileSyncing( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile ) override;

	// The files that are not deleted. The name is "" for a bad index, and is valid until the records change.
	int32 GetFileCount( AppId_t nAppID, bool bDefaultRootOnly ) override;
	const char *GetFileNameAndSize(
		AppId_t nAppID, int32 iFile, ERemoteStorageFileRoot *peRoot, int32 *pcubFile, bool bDefaultRootOnly ) override;

	// Write streams (userremotestorage.stream.cpp). The file and its record stay as they are until the stream is closed.
	// Cancelling drops what was written, and so does exceeding a limit. A chunk that could not be written may be tried again.
	FileWriteStreamHandle_t FileWriteStreamOpen( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile ) override;
	EResult FileWriteStreamWriteChunk( FileWriteStreamHandle_t hStream, const void *pvData, int32 cubData ) override;
	EResult FileWriteStreamClose( FileWriteStreamHandle_t hStream ) override;
	EResult FileWriteStreamCancel( FileWriteStreamHandle_t hStream ) override;

	void CancelFileWriteStreams( AppId_t nAppID );  // 0: of all apps
	bool BIsStreamOpen( const RemoteFileCacheKey_t &key );

	// Synchronization (userremotestorage.sync.cpp). Commands are queued, and one job runs all that have gathered within
	// 100 ms. A command that is queued while a job runs returns false, but is carried out by the next job.
	void LoadLocalFileInfoCache( AppId_t nAppID ) override;  // app id as given
	void EvaluateRemoteStorageSyncState( AppId_t nAppID ) override;
	bool SynchronizeApp( AppId_t nAppID, bool bDownload, bool bUpload ) override;
	bool ResolveSyncConflict( AppId_t nAppID, bool bKeepLocal ) override;

	// On the console's OS type, drops the transfers that are pending. Elsewhere it returns false.
	bool ResetFileRequestState( AppId_t nAppID ) override;

	// These take the app id as given. For IsAppSyncInProgress, 0 means any app.
	ERemoteStorageSyncState GetRemoteStorageSyncState( AppId_t nAppID ) override;
	bool IsAppSyncInProgress( AppId_t nAppID ) override;
	bool HaveLatestFilesLocally( AppId_t nAppID ) override;
	bool GetConflictingFileTimestamps( AppId_t nAppID, RTime32 *prtimeLocal, RTime32 *prtimeRemote ) override;

	// While this is set, an evaluation of the screenshot library succeeds at once, without a job.
	void SetScreenshotSyncStatusKnown( bool bKnown ) { m_bScreenshotSyncStatusKnown = bKnown; }
	bool BIsScreenshotSyncStatusKnown() const { return m_bScreenshotSyncStatusKnown; }

	// Paths (userremotestorage.paths.cpp). These take the app id as given.

	// These use the name as it is, and do not check it. They return false if the root does not exist on this machine.
	bool ResolvePath( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile, char *pchPath, int32 cchPath ) override;
	bool BResolvePath( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile, CUtlString *psPath );
	bool BResolvePath( const RemoteFileCacheKey_t &key, CUtlString *psPath );

	bool BIsOnDisk( const RemoteFileCacheKey_t &key );

	// Below the default root, also removes the folders that this leaves empty. Returns true if there is no such file afterwards.
	bool DeleteLocalFile( const RemoteFileCacheKey_t &key );

	ERemoteStorageFileRoot ERemoteStorageFileRootFromName( const char *pchName ) override;
	const char *PchNameFromERemoteStorageFileRoot( ERemoteStorageFileRoot eRoot ) override;
	ERemoteStoragePlatform GetLocalStoragePlatform() const;
	bool BIsConsole() const;

	// Records, for jobs and other components (userremotestorage.cpp). These take the app id as given, and redirect it.

	// Add this to a file's modification time to get a record's m_TimeStamp.
	static int64 CSecServerAhead();

	// Replaces 0 by the app of the calling pipe. Returns false if that is a reserved app.
	static bool BResolveCallingApp( AppId_t *pnAppID );
	AppId_t GetRemoteStorageAppID( AppId_t nAppID ) const;

	// NULL until the app's cache has been loaded.
	RemoteFileAppData_t *GetAppData( AppId_t nAppID );
	RemoteFileAppData_t &GetOrCreateAppData( AppId_t nAppID );

	// For a game's questions: loads the cache file first, unless that has been done. Returns NULL if there is none.
	RemoteFileAppData_t *LoadAppData( AppId_t nAppID );

	// The pointer is valid until the app's records change. A new record describes the local file, if there is one; the job
	// waits while a thread reads that.
	RemoteFileCacheData_t *GetRemoteFileCacheData( const RemoteFileCacheKey_t &key );
	RemoteFileCacheData_t &YieldingGetOrCreateRemoteFileCacheData( const RemoteFileCacheKey_t &key );
	void RemoveRemoteFileCacheData( const RemoteFileCacheKey_t &key );

	// Call this after records were changed or removed. A failure is silent. An app that never had a record gets no file.
	void WriteRemoteCacheFile( AppId_t nAppID );
	CUtlString GetRemoteCacheFilePath( AppId_t nAppID ) const;

	// The account whose folders are used. It changes later than the session's, and stays during an anonymous logon.
	uint32 GetAccountID() const;

	// Posts to the user interface and to the app.
	void PostCloudCallback( AppId_t nAppID, const CTavokCallback &callback );

	// The last thing that the synchronization job calls.
	void OnSyncJobFinished();

	// The user's workshop serves the other methods of IClientRemoteStorage (clientdll/workshop/userworkshop.h).
	CUserWorkshop &GetWorkshop() const;
	CSubscribedFileManager &GetSubscribedFileManager() const;

private:
	struct CFileWriteStreamRequest;

	// The root that an app's info puts in the place of another on this platform, and a folder below it.
	struct FileRootOverride_t
	{
		void Validate( CValidator &validator, const char *pchName ) { m_sPath.Validate( validator, pchName ); }

		ERemoteStorageFileRoot m_eRoot;
		CUtlString m_sPath = {};
		bool m_bMissing = false;  // only another system has this root, and that has been said
	};
	using AppRoot_t = std::pair< AppId_t, ERemoteStorageFileRoot >;  // the app id is the redirected one

	// How the content of a file reaches FileWriteInternal.
	enum EContentSource
	{
		k_EContentToWrite,  // in memory, to be written
		k_EContentRead,     // in memory, and on the disk already
		k_EContentSized,    // on the disk; only its size is taken
	};

	// userremotestorage.cpp
	void OnAccountChanged( CTavokID tavokIDFormer ) override;
	void OnFirstAccount() override { OnAccountChanged( CTavokID() ); }
	void LoadAccount() override;
	void OnSignedOut() override { NoteTransfers(); }
	void Shutdown() override;
	void NoteTransfers();
	void OnTavokServersDisconnected( TavokServersDisconnected_t *pDisconnected );
	void OnAppDataChanged( AppDataChanged_t *pChanged );
	int32 GetCloudSetting( AppId_t nAppID, const char *pchKey, int64 *pnValue ) const;
	bool GetQuotaInternal( AppId_t nAppID, int32 *pcubTotal, int64 *pcubAvailable );
	RemoteFileCacheData_t &FindOrAddRecord( const RemoteFileCacheKey_t &key );

	// userremotestorage.files.cpp
	RemoteFileCacheData_t *FindCallersFile(
		AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile, const char *pchMethod = NULL );
	RemoteFileCacheData_t *FindFileToChange(
		AppId_t *pnAppID, ERemoteStorageFileRoot eRoot, const char *pchFile, const char *pchMethod );
	EResult FileWriteInternal(
		const RemoteFileCacheKey_t &key, const char *pchFile, EContentSource eSource, const void *pvData, uint32 cubData );
	static bool BCheckName( const CRemoteStorageFilename &name, const char *pchFile, const char *pchMethod );
	bool BCheckQuota(
		const RemoteFileCacheKey_t &key, int64 cubFile, int32 cubToReport, const char *pchFile, const char *pchMethod );
	bool BCheckFileCount( const RemoteFileCacheKey_t &key, const char *pchFile, const char *pchMethod );
	static bool BCheckNotSyncing( const RemoteFileCacheData_t *pFile, const char *pchFile, const char *pchMethod );
	void RecordLocalWrite( const RemoteFileCacheKey_t &key, const char *pchPath, uint32 cubFile, const CSHA &sha );

	// userremotestorage.stream.cpp
	void OnPipeReleased( HTavokPipe hPipe ) override;  // cancels the streams of a process that has ended
	CFileWriteStreamRequest *FindStream( FileWriteStreamHandle_t hStream, const char *pchMethod );
	template < class TMatch >
	void CancelStreams( TMatch BMatches );
	void ValidateStreams( CValidator &validator );

	// userremotestorage.sync.cpp
	bool BHasQuota( AppId_t nAppID );
	bool BQueueAppCommand( AppId_t nAppID, int nCommands );
	bool ScheduleQueuedAppCommands();
	void RunQueuedAppCommands();
	CClientJobRemoteStorageSync *GetSyncJob() const;
	bool BIsAppSyncQueuedOrRunning( AppId_t nAppID ) const;
	void ReleaseSyncJobState();

	// userremotestorage.paths.cpp
	bool BGetRootPath( AppId_t nAppID, ERemoteStorageFileRoot eRoot, CUtlString *psPath );
	FileRootOverride_t &GetFileRootOverride( AppId_t nAppID, ERemoteStorageFileRoot eRoot );

	CUser &m_user;

	CUtlMap< AppId_t, RemoteFileAppData_t > m_mapRemoteFileCacheData;                            // by redirected app id
	CUtlMap< FileWriteStreamHandle_t, CFileWriteStreamRequest * > m_mapFileWriteStreamRequests;  // owned
	CUtlMap< AppRoot_t, FileRootOverride_t > m_mapFileRootOverrides;
	CUtlMap< AppRoot_t, CUtlString > m_mapCachedPathRoots;  // emptied after every job

	CUtlMap< AppId_t, int > m_mapQueuedAppCommands;     // EAppSyncCommand bits; storage order is the order of arrival
	CUtlMap< AppId_t, AppId_t > m_mapRedirectedAppIDs;  // the apps that were synchronized under another id, and that id
	JobID_t m_JobIDRemoteStorageSync = k_GIDNil;
	bool m_bScreenshotSyncStatusKnown = false;

	CScheduledFunction< CUserRemoteStorage > m_ScheduledRunCommands{ this, &CUserRemoteStorage::RunQueuedAppCommands };
	CInternalCallback< CUserRemoteStorage, TavokServersDisconnected_t > m_CallbackServersDisconnected;
	CInternalCallback< CUserRemoteStorage, AppDataChanged_t > m_CallbackAppDataChanged;
};
