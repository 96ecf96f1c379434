// The three ways into the library, each with its job: a game's pixels, a game's files, and files that the index has lost.

#include "clientdll/screenshots/userscreenshots.h"

#include "clientdll/cloud/cloudlog.h"
#include "clientdll/cloud/userremotestorage.h"
#include "clientdll/screenshots/screenshotfiles.h"
#include "clientdll/user/base/clientjob.h"
#include "clientdll/user/user.h"
#include "common/images/pixelbuffer.h"
#include "common/jobs/joblocal.h"
#include "core0/pathtools.h"
#include "core1/fileio.h"
#include "public/rtime.h"

// The library knows these jobs, and deletes them when it turns to another account.
class CClientJobScreenshotFiles : public CClientJob
{
protected:
	// Puts the job on the library's list as soon as it is constructed, before StartJob, so the
	// library can end it at any point of its life. The destructor takes it off again, so the list
	// holds no id of a job that is gone.
	CClientJobScreenshotFiles( CUserScreenshots &library, const char *pchName )
		: CClientJob( &library.m_user, pchName ), m_library( library )
	{
		m_library.m_vecFileJobs.AddToTail( GetJobID() );
	}
	~CClientJobScreenshotFiles() override { m_library.m_vecFileJobs.FindAndRemove( GetJobID() ); }

	void PostSaved( const ScreenshotAdded_t &added, EResult eResult )
	{
		// Only a game id of the plain app type has an app to notify. For other types, the result
		// reaches the user interface at most.
		const CGameID gameID = added.m_gameID;
		if ( gameID.GetType() == k_EGameIDTypeApp )
			m_pUser->PostCallbackToApp( gameID.AppID(), ScreenshotSaved_t{ added.m_hScreenshot, eResult } );
	}

	CUserScreenshots &m_library;
};

class CClientJobWriteScreenshot final : public CClientJobScreenshotFiles
{
public:
	CClientJobWriteScreenshot(
		CUserScreenshots &library, CRefPtr< CWorkItemThreadedWriteScreenshot > pItem, const ScreenshotAdded_t &added )
		: CClientJobScreenshotFiles( library, "CClientJobWriteScreenshot" ), m_pItem( std::move( pItem ) ), m_added( added )
	{}

private:
	// If the job is deleted early, say because the game has quit, the item holds the only copy of the picture.
	~CClientJobWriteScreenshot() override
	{
		// Reached without BFinish when the job was deleted during one of its waits. The files are
		// then written here, on the calling thread and without the lock, and no callback is
		// posted. The record leaves the library if that write fails too.
		if ( !m_bFinished )
			BFinish( m_pItem->ThreadProcess( NULL ) );
	}

	bool BYieldingRunClientJob() override
	{
		// The lock comes first, so the item is queued only when no other job is creating or
		// deleting pictures. If the lock or the queue fails, the item counts as not run, and
		// BFinish removes the record.
		const bool bWritten =
			BFinish( BYieldingAcquireLock( &m_library.m_lockFiles ) && BYieldingQueueAndWaitForWorkItem( m_pItem ) );
		if ( bWritten )
			m_pUser->PostCallbackToUI( m_added );
		// The game hears of either outcome, while the user interface hears only of a screenshot
		// that exists.
		PostSaved( m_added, bWritten ? k_EResultOK : k_EResultIOFailure );
		return true;
	}

	// Returns whether both files were written. If not, the record leaves the library.
	bool BFinish( bool bItemHasRun )
	{
		// Set before the outcome is known, so that the destructor does not write the picture a
		// second time after a failure.
		m_bFinished = true;
		if ( bItemHasRun && m_pItem->m_bSuccess )
			return true;

		// The library finds records by game and bare file name, so the folders are cut from the
		// full path.
		m_library.RemoveLocalScreenshot( m_added.m_gameID, Q_UnqualifiedFileName( m_pItem->m_strImagePath ) );
		return false;
	}

	const CRefPtr< CWorkItemThreadedWriteScreenshot > m_pItem;
	const ScreenshotAdded_t m_added;
	bool m_bFinished = false;
};

// After a failure the record stays, and an upload tries the import again.
class CClientJobImportScreenshot final : public CClientJobScreenshotFiles
{
public:
	CClientJobImportScreenshot( CUserScreenshots &library, const ScreenshotAdded_t &added )
		: CClientJobScreenshotFiles( library, "CClientJobImportScreenshot" ), m_added( added )
	{}

private:
	bool BYieldingRunClientJob() override
	{
		// True means only that an import was tried. The user interface is therefore told of the
		// screenshot even if the import failed, because the record stays in the library.
		if ( m_library.BYieldingEnsureScreenshotImported( m_added.m_gameID, m_added.m_hScreenshot ) )
			m_pUser->PostCallbackToUI( m_added );

		// Looked up only now, because the record may have been moved or removed during the waits
		// above. A record that is gone is reported to the game as a failure.
		const ScreenshotUploadData_t *pScreenshot = m_library.FindLocalScreenshot( m_added.m_gameID, m_added.m_hScreenshot );
		PostSaved( m_added, pScreenshot && pScreenshot->m_bImported ? k_EResultOK : k_EResultFail );
		return true;
	}

	const ScreenshotAdded_t m_added;
};

class CClientJobFindScreenshots final : public CClientJobScreenshotFiles
{
public:
	explicit CClientJobFindScreenshots( CUserScreenshots &library )
		: CClientJobScreenshotFiles( library, "CClientJobFindScreenshots" )
	{}

private:
	static constexpr int k_cFilesPerFrame = 100;

	bool BYieldingRunClientJob() override
	{
		BYieldingYield();
		CJobLocal< CUtlString > strRoot;
		// An empty name resolves to the root folder of the screenshots app. Its subfolders are
		// named after game ids in decimal.
		if ( !m_library.BResolveCloudName( "", &*strRoot ) )
			return false;

		for ( CJobLocal< CDirIterator > it( strRoot->Get(), "*" ); it->BNextFile(); BYieldingYieldIfTimeSliceUsed() )
		{
			// A name that does not start with a number, such as "." or "..", parses as 0 and is
			// passed over.
			const uint64 ulGameID = Q_strtoui64( it->CurrentFileName(), NULL, 10 );
			if ( it->BCurrentIsDir() && ulGameID != 0 )
				YieldingRecoverGame( CGameID( ulGameID ) );
		}
		return true;
	}

	void YieldingRecoverGame( CGameID gameID )
	{
		CJobLocal< CUtlString > strThumbnails;
		// An empty file name gives the game's thumbnail folder. Searching the thumbnails is
		// enough, since BRecoverScreenshot turns down a screenshot that lacks either file.
		if ( !m_library.BResolveCloudName( ScreenshotCloudName( gameID, "", true ), &*strThumbnails ) )
			return;

		// The pattern "*.jpg" would miss a name with a second dot.
		int cFiles = 0;
		for ( CJobLocal< CDirIterator > it( strThumbnails->Get(), "*" ); it->BNextFile(); cFiles++ )
		{
			const char *pchExtension = Q_GetFileExtension( it->CurrentFileName() );
			const bool bJpeg = !it->BCurrentIsDir() && pchExtension && !Q_stricmp( pchExtension, "jpg" );
			// Sleeps for a frame after each image that had to be read, and also at every hundredth
			// directory entry, whatever its kind. With 250 entries and nothing to recover, it
			// sleeps at entries 0, 100 and 200.
			if ( ( bJpeg && m_library.BRecoverScreenshot( gameID, it->CurrentFileName() ) ) || cFiles % k_cFilesPerFrame == 0 )
				BYieldingSleepOneFrame();
			else
				BYieldingYieldIfTimeSliceUsed();
		}
	}
};

// Names a new record, whose game id is set: today's date, and the game's next number that nothing uses yet.
bool CUserScreenshots::BAllocateScreenshotFilenames( ScreenshotUploadData_t *pScreenshot )
{
	// The index must be loaded before the search below, or names it already holds would look free.
	LoadLocalScreenshotsFromFile();
	const RTime32 rtimeNow = CRTime::RTime32TimeCur();
	// The exchange stores the new time and yields the former one. On a new day all counters are
	// dropped, since the date in the name already keeps the days apart.
	if ( CRTime::StartOfDay( rtimeNow ) != CRTime::StartOfDay( std::exchange( m_rtimeScreenshotCountDay, rtimeNow ) ) )
		m_mapScreenshotCountToday.RemoveAll();

	CUtlString strRoot;
	if ( !BResolveCloudName( "", &strRoot ) )
		return false;

	// A name is taken if the cloud storage knows it or if a file lies on disk under it. Either one
	// alone is enough, as a file on disk may be unknown to the cloud cache.
	auto BIsTaken = [&]( const CRemoteStorageFilename &name ) {
		return Storage().FileExists( CloudKey( name ).m_nAppID, k_ERemoteStorageFileRootDefault, name.Get() ) ||
			BFileExists( CUtlStringBuilder( "%s%s", strRoot.Get(), name.Get() ) );
	};
	const CGameID gameID = pScreenshot->m_gameID;
	const CUtlString strDate = CRTime::FormatLocalDateTime( rtimeNow, false, true );
	// A reference into the map, so each number tried is used up even if the caller fails later.
	// With the counter at 2 and number 3 on disk, the loop tries 3, takes 4 and leaves the counter
	// at 4. Two screenshots added in quick succession thus get different names before either file
	// is written.
	int &nNumber = m_mapScreenshotCountToday.FindOrInsert( gameID );
	for ( ;; )
	{
		const CFormatBuffer< 64 > file( "%s_%05d.jpg", strDate.Get(), ++nNumber );
		pScreenshot->m_strFilename = ScreenshotCloudName( gameID, file, false ).Get();
		pScreenshot->m_strThumbname = ScreenshotCloudName( gameID, file, true ).Get();
		if ( !m_index.Find( gameID, file ) && !BIsTaken( pScreenshot->m_strFilename ) &&
			!BIsTaken( pScreenshot->m_strThumbname ) )
			return true;
	}
}

// Inserts the record and schedules the save. Returns the callback that announces the screenshot.
ScreenshotAdded_t CUserScreenshots::AddRecord( ScreenshotUploadData_t screenshot )
{
	// Built before the insertion, because the record is moved into the index and must not be read
	// afterwards.
	const ScreenshotAdded_t added{ GetScreenshotHandle( screenshot.m_gameID, screenshot.GetFileName() ), screenshot.m_gameID,
		screenshot.m_rtimeCreated, screenshot.m_nWidth, screenshot.m_nHeight };
	m_index.Insert( std::move( screenshot ) );
	m_schedSaveLocalScreenshots.Schedule( 0 );
	return added;
}

ScreenshotHandle CUserScreenshots::WriteScreenshot( CGameID gameID, const void *pvRGB, int32 cubRGB, int32 nWidth, int32 nHeight )
{
	// Nothing has been allocated or recorded yet, so bad input leaves the library unchanged.
	if ( !pvRGB || !BPixelsFit( nWidth, nHeight, k_cubPixelRGB, cubRGB ) )
		return 0;

	ScreenshotUploadData_t screenshot;
	screenshot.m_gameID = OrCallersGame( gameID );
	screenshot.m_nWidth = nWidth;
	screenshot.m_nHeight = nHeight;
	screenshot.m_rtimeCreated = CRTime::RTime32TimeCur();
	// The picture comes from pixels, so there is no file of the game's to import later. If the
	// write fails, the job removes the whole record.
	screenshot.m_bImported = true;

	auto pItem = AdoptRef( new CWorkItemThreadedWriteScreenshot );
	// The names must be allocated first, since both paths are built from them. The pixels are
	// encoded before this method returns, so the job works from the item and not from the game's
	// buffer. The record is added only after all of this has succeeded.
	if ( !BAllocateScreenshotFilenames( &screenshot ) ||
		!BResolveCloudName( screenshot.m_strFilename.Get(), &pItem->m_strImagePath ) ||
		!BResolveCloudName( screenshot.m_strThumbname.Get(), &pItem->m_strThumbnailPath ) ||
		!pItem->BEncode( pvRGB, cubRGB, nWidth, nHeight ) )
		return 0;

	const ScreenshotAdded_t added = AddRecord( std::move( screenshot ) );
	( new CClientJobWriteScreenshot( *this, std::move( pItem ), added ) )->StartJob();
	return added.m_hScreenshot;
}

ScreenshotHandle CUserScreenshots::AddScreenshotToLibrary(
	CGameID gameID, const char *pchImage, const char *pchThumbnail, int32 nWidth, int32 nHeight )
{
	if ( !pchImage || !*pchImage )
		return 0;
	if ( !BFileExists( pchImage ) )
	{
		WarnGame( "ITavokScreenshots::AddScreenshotToLibrary - screenshot does not exist at location %s\n", pchImage );
		return 0;
	}

	ScreenshotUploadData_t screenshot;
	screenshot.m_gameID = OrCallersGame( gameID );
	screenshot.m_strExternalFilename = pchImage;
	screenshot.m_strExternalThumbname = pchThumbnail;
	screenshot.m_nWidth = nWidth;
	screenshot.m_nHeight = nHeight;
	// The record carries the time of the game's file, while the new file name carries today's
	// date. The two can differ for an older picture.
	screenshot.m_rtimeCreated = GetFileModificationTime( pchImage );
	if ( !BAllocateScreenshotFilenames( &screenshot ) )
		return 0;

	const ScreenshotAdded_t added = AddRecord( std::move( screenshot ) );
	( new CClientJobImportScreenshot( *this, added ) )->StartJob();
	return added.m_hScreenshot;
}

bool CUserScreenshots::BYieldingEnsureScreenshotImported( CGameID gameID, ScreenshotHandle hScreenshot )
{
	ScreenshotUploadData_t *pScreenshot = FindLocalScreenshot( gameID, hScreenshot );
	if ( !pScreenshot )
		return false;

	CJobLocal< CRefPtr< CWorkItemThreadedEnsureScreenshotImported > > pItem(
		AdoptRef( new CWorkItemThreadedEnsureScreenshotImported ) );
	CWorkItemThreadedEnsureScreenshotImported &item = **pItem;
	// The paths are copied into the item before the first wait, because pScreenshot may not
	// outlive it.
	item.m_strExternalImagePath = pScreenshot->m_strExternalFilename;
	item.m_strExternalThumbnailPath = pScreenshot->m_strExternalThumbname;
	if ( !BResolveCloudName( pScreenshot->m_strFilename.Get(), &item.m_strImagePath ) ||
		!BResolveCloudName( ScreenshotCloudName( gameID, pScreenshot->GetFileName(), true ), &item.m_strThumbnailPath ) )
		return false;

	CJob &job = GJobCur();
	if ( !job.BYieldingAcquireLock( &m_lockFiles ) )
		return false;

	// During either wait the record may be moved or removed.
	const bool bStillThere = FindLocalScreenshot( gameID, hScreenshot ) != NULL;
	// A record that vanished while this job waited for the lock gets no files. Otherwise pictures
	// would appear that no record names.
	const bool bImported = bStillThere && job.BYieldingQueueAndWaitForWorkItem( &item ) && item.m_bSuccess;
	pScreenshot = FindLocalScreenshot( gameID, hScreenshot );
	if ( bImported && pScreenshot )
	{
		pScreenshot->m_bImported = true;
		// A size that the item did not determine leaves the game's own figures in place.
		if ( item.m_nWidth > 0 )
			pScreenshot->m_nWidth = item.m_nWidth;
		if ( item.m_nHeight > 0 )
			pScreenshot->m_nHeight = item.m_nHeight;
	}
	// Released here and not left to the end of the job, because the caller goes on working after
	// this returns.
	job.ReleaseLock( &m_lockFiles );
	return bStillThere;
}

void CUserScreenshots::RecoverOldScreenshots()
{
	static bool s_bSearched = false;
	// The search job compares files with the index but does not load it, so that has to happen
	// before the job starts.
	LoadLocalScreenshotsFromFile();
	if ( !std::exchange( s_bSearched, true ) )
		( new CClientJobFindScreenshots( *this ) )->StartJob();
}

// Returns true if it had to read the image.
bool CUserScreenshots::BRecoverScreenshot( CGameID gameID, const char *pchFile )
{
	ScreenshotUploadData_t screenshot;
	screenshot.m_gameID = gameID;
	screenshot.m_strFilename = ScreenshotCloudName( gameID, pchFile, false ).Get();
	screenshot.m_strThumbname = ScreenshotCloudName( gameID, pchFile, true ).Get();
	if ( strcmp( screenshot.GetFileName(), pchFile ) != 0 )
		return false;  // no cloud file can have this name

	const bool bInLibrary = m_index.Find( gameID, pchFile ) != NULL;
	const RemoteFileCacheKey_t keyImage = CloudKey( screenshot.m_strFilename );
	const RemoteFileCacheKey_t keyThumbnail = CloudKey( screenshot.m_strThumbname );
	for ( const RemoteFileCacheKey_t *pKey : { &keyImage, &keyThumbnail } )
	{
		const RemoteFileCacheData_t *pFile = Storage().GetRemoteFileCacheData( *pKey );
		if ( !pFile )
			return false;

		// A file that waits for an upload was left by a batch that broke off, unless a batch is at work on it now.
		if ( pFile->m_eSyncState == k_ERemoteFileSyncStateNeedsUpload && !( bInLibrary && GetActionJob() ) )
			Storage().FileForget( pKey->m_nAppID, pKey->m_eFileRoot, pKey->m_sFileName.Get() );
	}

	CUtlString strImage, strThumbnail;
	// For a screenshot in the index, the check of the sync states above was all there was to do. A
	// lost one is taken back only if both of its files are on disk.
	if ( bInLibrary || !Storage().BResolvePath( keyImage, &strImage ) || !Storage().BResolvePath( keyThumbnail, &strThumbnail ) ||
		!BFileExists( strImage ) || !BFileExists( strThumbnail ) )
		return false;
	// Nothing is recovered from an unreadable image, but the caller must still pause for the time
	// that the read took.
	if ( !BGetJpegFileSize( strImage, &screenshot.m_nWidth, &screenshot.m_nHeight ) )
		return true;

	screenshot.m_rtimeCreated = Storage().GetFileTimestamp( keyImage.m_nAppID, keyImage.m_eFileRoot, keyImage.m_sFileName.Get() );
	const ScreenshotAdded_t added = AddRecord( std::move( screenshot ) );
	SaveLocalScreenshotsToFile();
	m_user.PostCallbackToUI( added );
	return true;
}
