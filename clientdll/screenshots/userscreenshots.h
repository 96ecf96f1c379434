#pragma once

// A user's screenshot library. A game puts pictures in; the user interface lists them, and uploads or deletes them in
// batches:
//
//	ScreenshotHandle hShot = library.WriteScreenshot( gameID, pubRGB, cubRGB, 1920, 1080 );    ... ScreenshotSaved_t
//	library.SetLocation( gameID, hShot, "The harbour" );
//
//	library.StartBatch( gameID );
//	library.AddToBatch( hShot );
//	TavokAPICall_t hCall = library.UploadBatch( nPermissions );                                ... ScreenshotBatchResult_t
//
// Images and thumbnails are JPEG files in the cloud folder of a reserved app, g_AppIDScreenshots. They stay on this machine
// until they are uploaded. Before a recovery, the user interface loads that app's cloud cache. An upload first has the app's
// files evaluated, if that is due, to learn the names that other machines have used: it replaces none of their pictures.
//
//  - A handle stands for a game and a file name. It is never stored, and never given to another screenshot.
//  - The index (screenshotindex.h) is read when it is first needed. An index that cannot be read counts as empty, and is
//    renamed to "screenshots.vdf.bad" before the first save.
//  - The index and the pictures are replaced whole, so a kill or a full disk leaves no half-written file.
//  - All state belongs to one account, and is dropped when the user turns to another.
//
// Main-loop thread only.

#include "clientdll/screenshots/screenshotindex.h"
#include "clientdll/user/base/userpart.h"
#include "common/jobs/joblock.h"
#include "common/jobs/scheduledfunction.h"
#include "core1/utlhashmap.h"
#include "interfaces/iclientscreenshots.h"

class CAPIJobScreenshotAction;
class CUser;
class CUserRemoteStorage;

class CUserScreenshots final : public IClientScreenshots, public CUserPart
{
public:
	static constexpr int k_cMaxTaggedUsers = 32;
	static constexpr int k_cchMaxLocation = 255;  // the service's limit; the library only warns

	// For the user (userscreenshots.cpp). The destructor and OnAccountChanged end the library's jobs and run a pending save.
	explicit CUserScreenshots( CUser &user );
	~CUserScreenshots();
	void OnAccountChanged( CTavokID tavokIDFormer ) override;
	void OnFirstAccount() override { OnAccountChanged( CTavokID() ); }
	void Validate( CValidator &validator, const char *pchName );

	// Adding screenshots (userscreenshots.import.cpp). Both return 0 on failure, and leave the files to a job. They take a
	// game id that is not valid to mean the caller's app.
	ScreenshotHandle WriteScreenshot( CGameID gameID, const void *pvRGB, int32 cubRGB, int32 nWidth, int32 nHeight ) override;

	// The image is a JPEG, PNG or TGA file. The thumbnail is optional.
	ScreenshotHandle AddScreenshotToLibrary(
		CGameID gameID, const char *pchImage, const char *pchThumbnail, int32 nWidth, int32 nHeight ) override;

	// Takes back the files that the cloud cache knows and the index does not. Only the first call in a process searches.
	void RecoverOldScreenshots() override;

	// Requests, tags and locations (userscreenshots.cpp). A game id that is not valid means the caller's app. Changes are
	// saved after a second.
	void TriggerScreenshot( CGameID gameID ) override;
	void RequestScreenshotFromGame( AppId_t nAppID ) override;
	bool SetLocation( CGameID gameID, ScreenshotHandle hScreenshot, const char *pchLocation ) override;
	bool GetLocation( CGameID gameID, ScreenshotHandle hScreenshot, char *pchLocation, int32 cchLocation ) override;
	bool TagUser( CGameID gameID, ScreenshotHandle hScreenshot, CTavokID tavokID ) override;  // true also beyond the limit
	uint32 GetTaggedUserCount( CGameID gameID, ScreenshotHandle hScreenshot ) override;
	CTavokID GetTaggedUser( CGameID gameID, ScreenshotHandle hScreenshot, int32 iUser ) override;

	// For the user interface (userscreenshots.cpp). These take the game id as given. Changes are saved at once.
	uint32 GetNumGamesWithLocalScreenshots() override;
	CGameID GetGameWithLocalScreenshots( int32 iGame ) override;  // 0 for a game whose screenshots are all gone
	uint32 GetLocalScreenshotCount( CGameID gameID ) override;

	// Ask for the count first, which loads the index. Any pointer may be NULL.
	bool GetLocalScreenshot( CGameID gameID, int32 iScreenshot, ScreenshotHandle *phScreenshot, uint32 *pnWidth, uint32 *pnHeight,
		RTime32 *prtimeCreated, uint32 *pnPermissions, uint64 *phUploaded, char *pchCaption, int32 cchCaption,
		bool *pbSpoiler ) override;
	bool SetLocalScreenshotCaption( CGameID gameID, ScreenshotHandle hScreenshot, const char *pchCaption ) override;
	bool SetLocalScreenshotPrivacy( CGameID gameID, ScreenshotHandle hScreenshot, int32 nPermissions ) override;
	bool SetLocalScreenshotSpoiler( CGameID gameID, ScreenshotHandle hScreenshot, bool bSpoiler ) override;
	const char *GetShortcutDisplayName( CGameID gameID ) override;
	void SetShortcutDisplayName( CGameID gameID, const char *pchName ) override;  // ignored for a plain app

	// Until a screenshot is imported, its path is that of the game's own file. Handle 0 gives the game's folder.
	bool ResolvePath( CGameID gameID, ScreenshotHandle hScreenshot, bool bThumbnail, char *pchPath, int32 cchPath ) override;
	uint32 GetSizeOnDisk( CGameID gameID, ScreenshotHandle hScreenshot ) override;   // image and thumbnail
	uint32 GetSizeInCloud( CGameID gameID, ScreenshotHandle hScreenshot ) override;  // an estimate, before a conversion
	bool IsPersisted( CGameID gameID, ScreenshotHandle hScreenshot ) override;

	// Batches (userscreenshots.batch.cpp). One upload or deletion runs at a time; it leaves the batch as it is. Starting
	// one returns k_uAPICallInvalid while another runs, and if a screenshot of the batch is gone.
	bool StartBatch( CGameID gameID ) override;
	bool AddToBatch( ScreenshotHandle hScreenshot ) override;
	TavokAPICall_t UploadBatch( int32 nPermissions ) override;
	TavokAPICall_t DeleteBatch( bool bDeleteFromServer ) override;
	bool CancelBatch() override;  // takes effect before the next screenshot

private:
	friend class CAPIJobDeleteScreenshots;
	friend class CAPIJobScreenshotAction;
	friend class CAPIJobUploadScreenshots;
	friend class CClientJobFindScreenshots;
	friend class CClientJobImportScreenshot;
	friend class CClientJobScreenshotFiles;
	friend class CClientJobWriteScreenshot;

	// The handles of one game, in both directions.
	struct GameHandles_t
	{
		void Validate( CValidator &validator, const char *pchName );

		CUtlHashMap< CUtlString, ScreenshotHandle > m_mapHandles;
		CUtlHashMap< ScreenshotHandle, CUtlString > m_mapFileNames;
	};

	// userscreenshots.cpp. A pchFile is a file name without folders.
	static CGameID OrCallersGame( CGameID gameID );
	static RemoteFileCacheKey_t CloudKey( const CRemoteStorageFilename &name );
	CUserRemoteStorage &Storage() const;
	bool BResolveCloudName( const char *pchName, CUtlString *pstrPath ) const;
	bool BResolvePath( CGameID gameID, ScreenshotHandle hScreenshot, bool bThumbnail, CUtlString *pstrPath );
	void EndJobsAndSave();
	void LoadLocalScreenshotsFromFile();
	void SaveLocalScreenshotsToFile();
	ScreenshotHandle GetScreenshotHandle( CGameID gameID, const char *pchFile );             // makes one if there is none
	const char *GetFileNameForHandle( CGameID gameID, ScreenshotHandle hScreenshot ) const;  // "" if there is none
	ScreenshotUploadData_t *FindLocalScreenshot( CGameID gameID, ScreenshotHandle hScreenshot );
	void RemoveLocalScreenshot( CGameID gameID, const char *pchFile );

	// userscreenshots.import.cpp
	bool BAllocateScreenshotFilenames( ScreenshotUploadData_t *pScreenshot );
	ScreenshotAdded_t AddRecord( ScreenshotUploadData_t screenshot );
	bool BRecoverScreenshot( CGameID gameID, const char *pchFile );

	// Makes the image and the thumbnail if they are missing. True means that this was tried: m_bImported tells the outcome.
	[[nodiscard]] bool BYieldingEnsureScreenshotImported( CGameID gameID, ScreenshotHandle hScreenshot );

	// userscreenshots.batch.cpp
	TavokAPICall_t StartAction( CAPIJobScreenshotAction *pJob );
	CAPIJobScreenshotAction *GetActionJob() const;
	void SetLocalScreenshotServerID( CGameID gameID, const char *pchFile, uint64 hUploadedScreenshot );
	[[nodiscard]] bool BMoveToFreeName( ScreenshotUploadData_t *pCopy );

	CUser &m_user;

	CScreenshotIndex m_index;
	CUtlString m_strIndexPath;        // empty until the index is loaded; a save never goes to another account's file
	bool m_bIndexUnreadable = false;  // the file at that path must be set aside before a save

	CUtlMap< CGameID, GameHandles_t > m_mapScreenshotHandles;
	ScreenshotHandle m_unNextScreenshotHandle = 0;  // the last one given out

	CUtlMap< CGameID, int > m_mapScreenshotCountToday;  // the last number used in a file name
	RTime32 m_rtimeScreenshotCountDay = 0;

	CGameID m_gameIDBatch;
	CUtlVector< ScreenshotHandle > m_vecBatchHandles;
	JobID_t m_jobIDScreenshotAction = k_GIDNil;  // the running upload or deletion
	CUtlVector< JobID_t > m_vecFileJobs;         // the jobs that write, import and find; oldest first

	// A job holds this while it creates or deletes pictures. So an upload or a deletion that follows a new screenshot at
	// once waits for its files, and no two threads write one file.
	CLock m_lockFiles;

	CScheduledFunction< CUserScreenshots > m_schedSaveLocalScreenshots{ this, &CUserScreenshots::SaveLocalScreenshotsToFile };
};
