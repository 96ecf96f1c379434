// Assembling a batch, and handing it to a job of screenshotactions.h.

#include "clientdll/screenshots/userscreenshots.h"

#include "clientdll/cloud/userremotestorage.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/screenshots/screenshotactions.h"
#include "clientdll/user/user.h"
#include "core1/fileio.h"

#include <algorithm>

// Fixes the game for all handles that follow. Handles of an earlier batch are dropped.
bool CUserScreenshots::StartBatch( CGameID gameID )
{
	m_gameIDBatch = gameID;
	m_vecBatchHandles.RemoveAll();
	return true;
}

bool CUserScreenshots::AddToBatch( ScreenshotHandle hScreenshot )
{
	// Handles are looked up within the batch's game only, so one that belongs to another game is
	// refused. The same handle can be added twice.
	if ( !FindLocalScreenshot( m_gameIDBatch, hScreenshot ) )
		return false;

	m_vecBatchHandles.AddToTail( hScreenshot );
	return true;
}

TavokAPICall_t CUserScreenshots::UploadBatch( int32 nPermissions )
{
	// Uploading and deleting share one job slot. While either runs, neither can be started.
	if ( GetActionJob() )
		return k_uAPICallInvalid;

	LoadLocalScreenshotsFromFile();
	for ( ScreenshotHandle hScreenshot : m_vecBatchHandles )
	{
		// AddToBatch has checked the handle, but the record may have been removed since then.
		ScreenshotUploadData_t *pScreenshot = FindLocalScreenshot( m_gameIDBatch, hScreenshot );
		if ( !pScreenshot )
			return k_uAPICallInvalid;
		pScreenshot->m_nPermissions = nPermissions;
	}
	m_schedSaveLocalScreenshots.Schedule( 0 );
	return StartAction( new CAPIJobUploadScreenshots( *this ) );
}

TavokAPICall_t CUserScreenshots::DeleteBatch( bool bDeleteFromServer )
{
	LoadLocalScreenshotsFromFile();
	auto BExists = [this]( ScreenshotHandle hScreenshot ) { return FindLocalScreenshot( m_gameIDBatch, hScreenshot ) != NULL; };
	// All handles are checked before the job is created, so one stale handle stops the whole batch
	// and nothing is deleted. An empty batch passes the check.
	if ( GetActionJob() || !std::ranges::all_of( m_vecBatchHandles, BExists ) )
		return k_uAPICallInvalid;
	return StartAction( new CAPIJobDeleteScreenshots( *this, bDeleteFromServer ) );
}

bool CUserScreenshots::CancelBatch()
{
	CAPIJobScreenshotAction *pJob = GetActionJob();
	// This only asks the job to stop. The result tells whether there was a job to ask, not whether
	// it has ended.
	if ( pJob )
		pJob->RequestCancel();
	return pJob != NULL;
}

TavokAPICall_t CUserScreenshots::StartAction( CAPIJobScreenshotAction *pJob )
{
	// The ID is stored before the job starts, since SetLocalScreenshotServerID expects the running
	// job to be the one noted here. The pointer is not used after the start.
	m_jobIDScreenshotAction = pJob->GetJobID();
	return m_user.StartAPIJob( pJob );
}

CAPIJobScreenshotAction *CUserScreenshots::GetActionJob() const
{
	if ( m_jobIDScreenshotAction == k_GIDNil )
		return NULL;
	// The job is looked up by its ID each time, because a stored pointer could outlive the job.
	return static_cast< CAPIJobScreenshotAction * >( GTavokEngine().GetJobMgr().FindJob( m_jobIDScreenshotAction ) );
}

void CUserScreenshots::SetLocalScreenshotServerID( CGameID gameID, const char *pchFile, uint64 hUploadedScreenshot )
{
	Assert( GJobCur().GetJobID() == m_jobIDScreenshotAction );
	// The record may have been removed while the job was waiting. Then there is nothing to update
	// or save.
	if ( ScreenshotUploadData_t *pScreenshot = m_index.Find( gameID, pchFile ) )
	{
		pScreenshot->m_hUploadedScreenshot = hUploadedScreenshot;
		SaveLocalScreenshotsToFile();
	}
}

// Gives a screenshot new names on this machine, and in the caller's copy of its record. Its handle stays. The caller holds
// m_lockFiles.
bool CUserScreenshots::BMoveToFreeName( ScreenshotUploadData_t *pCopy )
{
	const CGameID gameID = pCopy->m_gameID;
	// A copy is needed: GetFileName points into the string of pCopy, which is overwritten below,
	// while the old name is still needed to remove the record.
	const CUtlString strFormerFile = pCopy->GetFileName();
	const ScreenshotUploadData_t *pFormer = m_index.Find( gameID, strFormerFile );
	if ( !pFormer )
		return false;

	// Working on a copy leaves the index unchanged if a name cannot be found or a file cannot be
	// moved.
	ScreenshotUploadData_t moved = *pFormer;
	moved.m_hUploadedScreenshot = k_hUploadedScreenshotInvalid;  // the service shows nothing under the new name
	auto BMoveFile = [this]( const CRemoteStorageFilename &from, const CRemoteStorageFilename &to ) {
		CUtlString strFrom, strTo;
		return BResolveCloudName( from.Get(), &strFrom ) && BResolveCloudName( to.Get(), &strTo ) &&
			BRenameFile( strFrom, strTo );
	};

	// The image goes last: a thumbnail that is missing is made again.
	if ( !BAllocateScreenshotFilenames( &moved ) || !BMoveFile( pCopy->m_strThumbname, moved.m_strThumbname ) ||
		!BMoveFile( pCopy->m_strFilename, moved.m_strFilename ) )
		return false;

	// The handle is fetched under the old name first. Then both maps are switched to the new name,
	// so a handle that a game already holds leads to the moved screenshot.
	const ScreenshotHandle hScreenshot = GetScreenshotHandle( gameID, strFormerFile );
	GameHandles_t &handles = m_mapScreenshotHandles.FindOrInsert( gameID );
	handles.m_mapHandles.RemoveAt( handles.m_mapHandles.Find( strFormerFile ) );
	handles.m_mapHandles.InsertOrOverwrite( moved.GetFileName(), hScreenshot );
	handles.m_mapFileNames.InsertOrOverwrite( hScreenshot, moved.GetFileName() );

	// The cloud's next list brings these back, as the other machine's.
	Storage().RemoveRemoteFileCacheData( CloudKey( pCopy->m_strFilename ) );
	Storage().RemoveRemoteFileCacheData( CloudKey( pCopy->m_strThumbname ) );

	// From here on the old cloud names are gone from pCopy, so the cache entries had to be removed
	// before.
	pCopy->m_strFilename = moved.m_strFilename;
	pCopy->m_strThumbname = moved.m_strThumbname;
	// The list is sorted by name, so the record is taken out and inserted again, not renamed in
	// place. This makes pFormer invalid.
	m_index.BRemove( gameID, strFormerFile );
	m_index.Insert( std::move( moved ) );
	SaveLocalScreenshotsToFile();
	return true;
}
