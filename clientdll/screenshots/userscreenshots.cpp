// The library's life, its index file and handles, and the operations on single records.

#include "clientdll/screenshots/userscreenshots.h"

#include "clientdll/cloud/cloudlog.h"
#include "clientdll/cloud/userremotestorage.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/screenshots/screenshotactions.h"
#include "clientdll/user/user.h"
#include "common/settings/clientdirectories.h"
#include "common/settings/deployment.h"
#include "core0/pathtools.h"
#include "core1/fileio.h"
#include "core1/utlbuffer.h"
#include "core1/validate.h"

// A game sets a location and several tags in a row; one save then covers them all.
static constexpr int64 k_cMicroSecSaveDelay = 1'000'000;

// An estimate of the size that an image will have as a JPEG, in bytes for each 100 pixels.
static constexpr int k_cubEstimatePer100Pixels = 15;

// Copies nothing if the buffer is NULL or its size is not positive, so callers of the getters may
// leave a text out.
static void CopyOut( char *pchDest, int32 cchDest, const char *pchText )
{
	if ( pchDest && cchDest > 0 )
		Q_strncpy( pchDest, pchText, cchDest );
}

CUserScreenshots::CUserScreenshots( CUser &user ) : CUserPart( user ), m_user( user ) {}

CUserScreenshots::~CUserScreenshots()
{
	// A save that is still waiting for its delay would otherwise be lost with this object.
	EndJobsAndSave();
}

// Ends the jobs before saving, so that the index no longer changes under them. Also used when the
// account changes, while the index and its path still belong to the former account.
void CUserScreenshots::EndJobsAndSave()
{
	if ( CAPIJobScreenshotAction *pJob = GetActionJob() )
		pJob->Abort();
	// The loop looks at the tail each time and ends only because a deleted job takes its ID out of
	// m_vecFileJobs.
	while ( !m_vecFileJobs.IsEmpty() )
		CJob::DeleteJob( GTavokEngine().GetJobMgr().FindJob( m_vecFileJobs.Tail() ) );
	// Without a scheduled save there is nothing to write, and the index may never have been
	// loaded.
	if ( m_schedSaveLocalScreenshots.BIsScheduled() )
		SaveLocalScreenshotsToFile();
}

// The handle counter goes on, so that a handle of the former account finds nothing of the next one.
void CUserScreenshots::OnAccountChanged( CTavokID )
{
	// This must come first. The save uses m_strIndexPath as it was set at loading, so the records
	// go to the former account's file.
	EndJobsAndSave();
	m_index = CScreenshotIndex();
	// An empty path means "not loaded", so the next access reads the file of the new account.
	m_strIndexPath = "";
	m_bIndexUnreadable = false;
	m_mapScreenshotHandles.Purge();
	m_mapScreenshotCountToday.Purge();
	m_gameIDBatch = CGameID();
	m_vecBatchHandles.Purge();
}

void CUserScreenshots::GameHandles_t::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "GameHandles_t", this, pchName );
	ValidateOwned( m_mapHandles, m_mapFileNames );
}

DEFINE_VALIDATE( CUserScreenshots, m_index, m_strIndexPath, m_mapScreenshotHandles, m_mapScreenshotCountToday, m_vecBatchHandles,
	m_vecFileJobs )

CGameID CUserScreenshots::OrCallersGame( CGameID gameID )
{
	// A game may pass an invalid ID to mean itself. It is then identified by the pipe on which the
	// current call arrived.
	return gameID.IsValid() ? gameID : CGameID::FromAppID( GTavokEngine().GetAppIDForCurrentPipe() );
}

RemoteFileCacheKey_t CUserScreenshots::CloudKey( const CRemoteStorageFilename &name )
{
	// All screenshots are stored under one app's cloud folder. The game they belong to appears
	// only in the file name.
	return { AppId_t( g_AppIDScreenshots.GetInt() ), k_ERemoteStorageFileRootDefault, name };
}

CUserRemoteStorage &CUserScreenshots::Storage() const
{
	return m_user.GetRemoteStorage();
}

bool CUserScreenshots::BResolveCloudName( const char *pchName, CUtlString *pstrPath ) const
{
	return Storage().BResolvePath( g_AppIDScreenshots.GetInt(), k_ERemoteStorageFileRootDefault, pchName, pstrPath );
}

void CUserScreenshots::LoadLocalScreenshotsFromFile()
{
	// The path doubles as the flag that the index is loaded. It is set before the file is read, so
	// a missing or broken file is not tried again at each call.
	if ( !m_strIndexPath.IsEmpty() )
		return;

	m_strIndexPath.Format(
		"%s/userdata/%u/%u/screenshots.vdf", GetUserBaseFolder(), Storage().GetAccountID(), g_AppIDScreenshots.GetInt() );

	CUtlBuffer bufText;
	const bool bRead = BLoadFileIntoBuffer( m_strIndexPath, bufText, true ) && m_index.BReadText( bufText );
	// A file that does not exist is normal for a new library. Only one that is there but could not
	// be read or parsed is marked, so that the next save puts it aside.
	m_bIndexUnreadable = !bRead && BFileExists( m_strIndexPath );
}

// A failure is silent: the next save writes everything again.
void CUserScreenshots::SaveLocalScreenshotsToFile()
{
	// This save covers all changes so far, so a scheduled one is no longer needed.
	m_schedSaveLocalScreenshots.Cancel();
	// Saving an index that was never loaded would replace the user's file with an almost empty
	// one.
	AssertAsOrReturn( !m_strIndexPath.IsEmpty(), "m_bLoadedLocalScreenshotsFromFile" );

	// The unreadable file is the only place that has the captions, tags and service ids of the older screenshots.
	if ( m_bIndexUnreadable && BFileExists( m_strIndexPath ) &&
		!BRenameFile( m_strIndexPath, CUtlStringBuilder( "%s.bad", m_strIndexPath.Get() ) ) )
		return;
	// Reached only if the bad file has been renamed or is gone, so later saves do not rename the
	// good file that is written now.
	m_bIndexUnreadable = false;

	CUtlBuffer bufText( 0, 1024, CUtlBuffer::TEXT_BUFFER );
	// The text is complete in memory before the file is replaced, so a failure to write it out
	// leaves the old file in place.
	if ( m_index.BWriteText( bufText ) )
		std::ignore = BReplaceCloudFile( bufText, m_strIndexPath );
}

// Returns the handle of a file name and makes one on first use. Both maps are filled together,
// since handles are resolved through m_mapFileNames and names through m_mapHandles.
ScreenshotHandle CUserScreenshots::GetScreenshotHandle( CGameID gameID, const char *pchFile )
{
	GameHandles_t &handles = m_mapScreenshotHandles.FindOrInsert( gameID );
	ScreenshotHandle &hScreenshot = handles.m_mapHandles.FindOrInsert( pchFile );
	// A new map entry holds 0, which therefore is no valid handle. The counter is raised before
	// use: at 7, the next handle is 8.
	if ( hScreenshot == 0 )
	{
		hScreenshot = ++m_unNextScreenshotHandle;
		handles.m_mapFileNames.InsertOrOverwrite( hScreenshot, pchFile );
	}
	return hScreenshot;
}

const char *CUserScreenshots::GetFileNameForHandle( CGameID gameID, ScreenshotHandle hScreenshot ) const
{
	const GameHandles_t *pHandles = m_mapScreenshotHandles.FindElement( gameID );
	const CUtlString *pstrFile = pHandles ? pHandles->m_mapFileNames.FindElement( hScreenshot ) : NULL;
	// An unknown game or handle gives "", which CScreenshotIndex::Find turns into NULL. Callers
	// thus need only one check.
	return pstrFile ? pstrFile->Get() : "";
}

// Only a loaded index gives out handles, so a caller with a handle need not load it.
ScreenshotUploadData_t *CUserScreenshots::FindLocalScreenshot( CGameID gameID, ScreenshotHandle hScreenshot )
{
	// The handle leads to a file name and the name to the record, so a handle stays usable when
	// records move within their list. The pointer is valid only until the next insertion or
	// removal.
	return m_index.Find( gameID, GetFileNameForHandle( gameID, hScreenshot ) );
}

void CUserScreenshots::RemoveLocalScreenshot( CGameID gameID, const char *pchFile )
{
	// The handle keeps its file name, but no longer finds a record. Nothing is saved if there was
	// no such record.
	if ( m_index.BRemove( gameID, pchFile ) )
		SaveLocalScreenshotsToFile();
}

void CUserScreenshots::TriggerScreenshot( CGameID gameID )
{
	m_user.PostCallbackToAll( ScreenshotTriggered_t{ OrCallersGame( gameID ) } );
}

void CUserScreenshots::RequestScreenshotFromGame( AppId_t nAppID )
{
	// Only the given app gets this request, while ScreenshotTriggered_t goes to all.
	m_user.PostCallbackToApp( nAppID, GameScreenshotRequest_t{} );
}

bool CUserScreenshots::SetLocation( CGameID gameID, ScreenshotHandle hScreenshot, const char *pchLocation )
{
	ScreenshotUploadData_t *pScreenshot = FindLocalScreenshot( OrCallersGame( gameID ), hScreenshot );
	if ( !pScreenshot )
		return false;

	pScreenshot->m_strLocation = pchLocation;
	if ( pScreenshot->m_strLocation.Length() > k_cchMaxLocation )
	{
		WarnGame( "ITavokScreenshots::SetLocation - location '%s' longer than allowed and will be truncated, max length is %d\n",
			pchLocation, k_cchMaxLocation );
	}
	// The record in memory changes at once, and only the file lags behind.
	m_schedSaveLocalScreenshots.Schedule( k_cMicroSecSaveDelay );
	return true;
}

bool CUserScreenshots::GetLocation( CGameID gameID, ScreenshotHandle hScreenshot, char *pchLocation, int32 cchLocation )
{
	const ScreenshotUploadData_t *pScreenshot = FindLocalScreenshot( OrCallersGame( gameID ), hScreenshot );
	if ( pScreenshot )
		CopyOut( pchLocation, cchLocation, pScreenshot->m_strLocation );
	// The result tells whether the screenshot exists. An empty location is also a success.
	return pScreenshot != NULL;
}

bool CUserScreenshots::TagUser( CGameID gameID, ScreenshotHandle hScreenshot, CTavokID tavokID )
{
	ScreenshotUploadData_t *pScreenshot = FindLocalScreenshot( OrCallersGame( gameID ), hScreenshot );
	if ( !pScreenshot )
		return false;

	// At the limit the tag is dropped with a warning, but the call still returns true, because the
	// screenshot was found. A user who is tagged twice takes up two places.
	if ( pScreenshot->m_vecTaggedUsers.Count() < k_cMaxTaggedUsers )
	{
		pScreenshot->m_vecTaggedUsers.AddToTail( tavokID );
	}
	else
	{
		WarnGame( "ITavokScreenshots::TagUser - user %d will not be tagged, maximum number of tags is %d\n",
			tavokID.GetAccountID(), k_cMaxTaggedUsers );
	}
	m_schedSaveLocalScreenshots.Schedule( k_cMicroSecSaveDelay );
	return true;
}

uint32 CUserScreenshots::GetTaggedUserCount( CGameID gameID, ScreenshotHandle hScreenshot )
{
	const ScreenshotUploadData_t *pScreenshot = FindLocalScreenshot( OrCallersGame( gameID ), hScreenshot );
	return pScreenshot ? pScreenshot->m_vecTaggedUsers.Count() : 0;
}

CTavokID CUserScreenshots::GetTaggedUser( CGameID gameID, ScreenshotHandle hScreenshot, int32 iUser )
{
	const ScreenshotUploadData_t *pScreenshot = FindLocalScreenshot( OrCallersGame( gameID ), hScreenshot );
	// An unknown screenshot and an index out of range, including a negative one, both give an
	// empty ID.
	return pScreenshot && pScreenshot->m_vecTaggedUsers.IsValidIndex( iUser ) ? pScreenshot->m_vecTaggedUsers[iUser] : CTavokID();
}

uint32 CUserScreenshots::GetNumGamesWithLocalScreenshots()
{
	LoadLocalScreenshotsFromFile();
	// Games whose screenshots have all been deleted still count, so GetGameWithLocalScreenshots
	// can give an invalid ID for some numbers below this count.
	return m_index.GetGameCount();
}

CGameID CUserScreenshots::GetGameWithLocalScreenshots( int32 iGame )
{
	LoadLocalScreenshotsFromFile();
	const ScreenshotList_t *pList = m_index.GetListOfGame( iGame );
	// The game's ID is taken from its first record, so a game with an empty list yields an invalid
	// ID. Callers should skip it and go on.
	return pList && !pList->IsEmpty() ? pList->Element( 0 ).m_gameID : CGameID();
}

uint32 CUserScreenshots::GetLocalScreenshotCount( CGameID gameID )
{
	LoadLocalScreenshotsFromFile();
	const ScreenshotList_t *pList = m_index.GetLocalScreenshotsForGame( gameID );
	return pList ? pList->Count() : 0;
}

bool CUserScreenshots::GetLocalScreenshot( CGameID gameID, int32 iScreenshot, ScreenshotHandle *phScreenshot, uint32 *pnWidth,
	uint32 *pnHeight, RTime32 *prtimeCreated, uint32 *pnPermissions, uint64 *phUploaded, char *pchCaption, int32 cchCaption,
	bool *pbSpoiler )
{
	// The index is not loaded here. Until a call such as GetLocalScreenshotCount has done so, no
	// game is found and the result is false.
	const ScreenshotList_t *pList = m_index.GetLocalScreenshotsForGame( gameID );
	if ( !pList || !pList->IsValidIndex( iScreenshot ) )
		return false;

	// Each output is optional, and a NULL pointer skips it.
	auto Store = []( auto *pDest, auto value ) {
		if ( pDest )
			*pDest = value;
	};
	const ScreenshotUploadData_t &screenshot = pList->Element( iScreenshot );
	// This is where a record gets its handle if it has none yet. The position in the list may
	// shift with insertions and removals, while the handle stays.
	Store( phScreenshot, GetScreenshotHandle( gameID, screenshot.GetFileName() ) );
	Store( pnWidth, screenshot.m_nWidth );
	Store( pnHeight, screenshot.m_nHeight );
	Store( prtimeCreated, screenshot.m_rtimeCreated );
	Store( pnPermissions, screenshot.m_nPermissions );
	Store( phUploaded, screenshot.m_hUploadedScreenshot );
	Store( pbSpoiler, screenshot.m_bSpoiler );
	CopyOut( pchCaption, cchCaption, screenshot.m_strCaption );
	return true;
}

bool CUserScreenshots::SetLocalScreenshotCaption( CGameID gameID, ScreenshotHandle hScreenshot, const char *pchCaption )
{
	ScreenshotUploadData_t *pScreenshot = FindLocalScreenshot( gameID, hScreenshot );
	if ( !pScreenshot )
		return false;

	pScreenshot->m_strCaption = pchCaption;
	// Saved at once, unlike a location or a tag, which waits for the delay.
	SaveLocalScreenshotsToFile();
	return true;
}

bool CUserScreenshots::SetLocalScreenshotPrivacy( CGameID gameID, ScreenshotHandle hScreenshot, int32 nPermissions )
{
	ScreenshotUploadData_t *pScreenshot = FindLocalScreenshot( gameID, hScreenshot );
	if ( !pScreenshot )
		return false;

	pScreenshot->m_nPermissions = nPermissions;
	SaveLocalScreenshotsToFile();
	return true;
}

bool CUserScreenshots::SetLocalScreenshotSpoiler( CGameID gameID, ScreenshotHandle hScreenshot, bool bSpoiler )
{
	ScreenshotUploadData_t *pScreenshot = FindLocalScreenshot( gameID, hScreenshot );
	// std::exchange stores the new value and returns the old one, so the file is written only if
	// the flag really changed. Setting it to the same value still returns true.
	if ( pScreenshot && std::exchange( pScreenshot->m_bSpoiler, bSpoiler ) != bSpoiler )
		SaveLocalScreenshotsToFile();
	return pScreenshot != NULL;
}

const char *CUserScreenshots::GetShortcutDisplayName( CGameID gameID )
{
	LoadLocalScreenshotsFromFile();
	return m_index.GetDisplayName( gameID );
}

void CUserScreenshots::SetShortcutDisplayName( CGameID gameID, const char *pchName )
{
	LoadLocalScreenshotsFromFile();
	// Names are kept only for games that are not plain apps. An empty name cannot erase a stored
	// one, and an unchanged name causes no save.
	if ( gameID.GetType() == k_EGameIDTypeApp || !pchName || !*pchName || !strcmp( m_index.GetDisplayName( gameID ), pchName ) )
		return;

	m_index.SetDisplayName( gameID, pchName );
	SaveLocalScreenshotsToFile();
}

// Before the import, the picture exists only as the game's own file. Afterwards, or if the game
// gave no such file, the path is that of the library's copy.
bool CUserScreenshots::BResolvePath( CGameID gameID, ScreenshotHandle hScreenshot, bool bThumbnail, CUtlString *pstrPath )
{
	const ScreenshotUploadData_t *pScreenshot = FindLocalScreenshot( gameID, hScreenshot );
	if ( pScreenshot && !pScreenshot->m_bImported )
	{
		*pstrPath = bThumbnail ? pScreenshot->m_strExternalThumbname : pScreenshot->m_strExternalFilename;
		// The external thumbnail is optional. Without one, the path is where the library's
		// thumbnail will be.
		if ( !pstrPath->IsEmpty() )
			return true;
	}
	// An unknown handle has an empty file name, so this resolves the folder and not a file.
	return BResolveCloudName( ScreenshotCloudName( gameID, GetFileNameForHandle( gameID, hScreenshot ), bThumbnail ), pstrPath );
}

bool CUserScreenshots::ResolvePath( CGameID gameID, ScreenshotHandle hScreenshot, bool bThumbnail, char *pchPath, int32 cchPath )
{
	CUtlString strPath;
	const bool bResolved = BResolvePath( gameID, hScreenshot, bThumbnail, &strPath );
	CopyOut( pchPath, cchPath, strPath );
	return bResolved;
}

uint32 CUserScreenshots::GetSizeOnDisk( CGameID gameID, ScreenshotHandle hScreenshot )
{
	uint32 cubTotal = 0;
	for ( bool bThumbnail : { false, true } )
	{
		CUtlString strPath;
		// A negative size means that there is no regular file at the path, and it counts as 0. An
		// image without a thumbnail thus still gets its own size.
		if ( BResolvePath( gameID, hScreenshot, bThumbnail, &strPath ) )
			cubTotal += std::max< int64 >( GetFileSizeByPath( strPath ), 0 );
	}
	return cubTotal;
}

uint32 CUserScreenshots::GetSizeInCloud( CGameID gameID, ScreenshotHandle hScreenshot )
{
	const uint32 cubOnDisk = GetSizeOnDisk( gameID, hScreenshot );
	const ScreenshotUploadData_t *pScreenshot = FindLocalScreenshot( gameID, hScreenshot );
	// An imported screenshot is already stored in its final form, so its size needs no estimate.
	if ( !pScreenshot || pScreenshot->m_bImported || pScreenshot->m_strExternalFilename.IsEmpty() )
		return cubOnDisk;

	const char *pchExtension = Q_GetFileExtension( pScreenshot->m_strExternalFilename );
	// A game's JPEG is copied as it is if it can be, so its size stays. Other formats are
	// converted and usually shrink.
	if ( pchExtension && ( !Q_stricmp( pchExtension, "jpg" ) || !Q_stricmp( pchExtension, "jpeg" ) ) )
		return cubOnDisk;

	// The width and height are the game's claim, and may be anything.
	const int64 cPixels = std::clamp< int64 >( int64( pScreenshot->m_nWidth ) * pScreenshot->m_nHeight, 0, INT64_MAX / 100 );
	// An image of 1920x1080 has 2,073,600 pixels, which gives 311,040 bytes. The clamp above keeps
	// the product within int64 even for the largest claimed sizes, and turns a negative one into
	// 0.
	const int64 cubEstimate = cPixels * k_cubEstimatePer100Pixels / 100;
	// The estimate is used only if it lowers the size, so it also fits into uint32. Unknown sizes
	// of -1 by -1 give 1 pixel and an estimate of 0, and the size on disk is returned.
	return cubEstimate > 0 && cubEstimate < cubOnDisk ? cubEstimate : cubOnDisk;
}

bool CUserScreenshots::IsPersisted( CGameID gameID, ScreenshotHandle hScreenshot )
{
	// Only the image is asked about, not the thumbnail. The name comes from the handle alone, so
	// this does not need the record.
	const CUtlString strName = ScreenshotCloudName( gameID, GetFileNameForHandle( gameID, hScreenshot ), false );
	return Storage().FilePersisted( g_AppIDScreenshots.GetInt(), k_ERemoteStorageFileRootDefault, strName );
}
