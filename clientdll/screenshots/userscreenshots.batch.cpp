// Assembling a batch, and handing it to a job of screenshotactions.h.

#include "clientdll/screenshots/userscreenshots.h"

#include "clientdll/engine/tavokengine.h"
#include "clientdll/screenshots/screenshotactions.h"
#include "clientdll/user/user.h"

#include <algorithm>

bool CUserScreenshots::StartBatch( CGameID gameID )
{
	m_gameIDBatch = gameID;
	m_vecBatchHandles.RemoveAll();
	return true;
}

bool CUserScreenshots::AddToBatch( ScreenshotHandle hScreenshot )
{
	if ( !FindLocalScreenshot( m_gameIDBatch, hScreenshot ) )
		return false;

	m_vecBatchHandles.AddToTail( hScreenshot );
	return true;
}

TavokAPICall_t CUserScreenshots::UploadBatch( int32 nPermissions )
{
	if ( GetActionJob() )
		return k_uAPICallInvalid;

	LoadLocalScreenshotsFromFile();
	for ( ScreenshotHandle hScreenshot : m_vecBatchHandles )
	{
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
	if ( GetActionJob() || !std::ranges::all_of( m_vecBatchHandles, BExists ) )
		return k_uAPICallInvalid;
	return StartAction( new CAPIJobDeleteScreenshots( *this, bDeleteFromServer ) );
}

bool CUserScreenshots::CancelBatch()
{
	CAPIJobScreenshotAction *pJob = GetActionJob();
	if ( pJob )
		pJob->RequestCancel();
	return pJob != NULL;
}

TavokAPICall_t CUserScreenshots::StartAction( CAPIJobScreenshotAction *pJob )
{
	m_jobIDScreenshotAction = pJob->GetJobID();
	return m_user.StartAPIJob( pJob );
}

CAPIJobScreenshotAction *CUserScreenshots::GetActionJob() const
{
	if ( m_jobIDScreenshotAction == k_GIDNil )
		return NULL;
	return static_cast< CAPIJobScreenshotAction * >( GTavokEngine().GetJobMgr().FindJob( m_jobIDScreenshotAction ) );
}

void CUserScreenshots::SetLocalScreenshotServerID( CGameID gameID, const char *pchFile, uint64 hUploadedScreenshot )
{
	Assert( GJobCur().GetJobID() == m_jobIDScreenshotAction );
	if ( ScreenshotUploadData_t *pScreenshot = m_index.Find( gameID, pchFile ) )
	{
		pScreenshot->m_hUploadedScreenshot = hUploadedScreenshot;
		SaveLocalScreenshotsToFile();
	}
}
