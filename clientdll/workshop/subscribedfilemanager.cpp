#include "clientdll/workshop/subscribedfilemanager.h"

#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "clientdll/workshop/subscribedfilejobs.h"
#include "core0/system.h"
#include "core1/convar.h"
#include "core1/validate.h"
#include "public/callbacks/workshop.h"

ConVar g_bEnableSubscribedFileCache( "bEnableSubscribedFileCache", "1", FCVAR_TUNABLE );
static ConVar s_nMaxSimultaneous( "nSubscribedAutoDownloadMaxSimultaneous", "8", FCVAR_TUNABLE );

static constexpr int64 k_cMicroSecFirstEnumeration = 120'000'000;
static constexpr double k_flMicroSecPerHour = 3'600'000'000.0;

static CJob *FindJob( JobID_t jobID )
{
	return GTavokEngine().GetJobMgr().FindJob( jobID );
}

void CSubscribedFileManager::Reset()
{
	auto DeleteJob = []( JobID_t jobID ) {
		if ( CJob *pJob = FindJob( jobID ) )
			CJob::DeleteJob( pJob );
	};

	// The downloads are deleted, not asked to stop: the next account may want the same files, and needs the slots.
	DeleteJob( std::exchange( m_jobidEnumerate, k_GIDNil ) );
	for ( const auto &[nFileID, jobID] : m_mapRunningDownloads )
		DeleteJob( jobID );

	m_mapDownloadInfo.Purge();
	m_mapRunningDownloads.Purge();
	m_treeQueuedDownloads.Purge();
	m_treePausedDownloads.Purge();
	m_treeFailedDownloads.Purge();
	m_bEnumeratedOnce = false;
	m_mapEnumerateStartTimes.Purge();
	m_scheduleEnumerate.Cancel();
}

DEFINE_VALIDATE( CSubscribedFileManager, m_mapDownloadInfo, m_mapRunningDownloads, m_treeQueuedDownloads, m_treePausedDownloads,
	m_treeFailedDownloads, m_mapEnumerateStartTimes )

void CSubscribedFileManager::ScheduleFirstEnumeration()
{
	if ( m_jobidEnumerate == k_GIDNil && !m_bEnumeratedOnce )
		m_scheduleEnumerate.Schedule( k_cMicroSecFirstEnumeration );
}

void CSubscribedFileManager::StartEnumerateJob()
{
	if ( m_jobidEnumerate != k_GIDNil )
		return;

	CJob *pJob = NewJobEnumerateSubscribedFilesForInstalledApps( m_user );
	m_jobidEnumerate = pJob->GetJobID();
	pJob->StartJob();
}

void CSubscribedFileManager::OnAppEnumerated( AppId_t nAppID, RTime32 rtimeLatest )
{
	RTime32 &rtimeStart = m_mapEnumerateStartTimes.FindOrInsert( nAppID );
	rtimeStart = std::max( rtimeStart, rtimeLatest );
}

void CSubscribedFileManager::OnEnumerationFinished( bool bFailed )
{
	m_jobidEnumerate = k_GIDNil;
	m_bEnumeratedOnce = true;
	const float flHours = bFailed ? WeakRandomFloat( 1, 2 ) : WeakRandomFloat( 2, 4 );
	m_scheduleEnumerate.Schedule( int64( flHours * k_flMicroSecPerHour ) );

	// While the feature is off, nothing leaves the queue.
	while ( g_bEnableSubscribedFileCache.GetInt() != 0 && m_mapRunningDownloads.Count() < s_nMaxSimultaneous.GetInt() )
	{
		if ( !BStartQueuedDownload() )
			break;
	}
	RetryFailedDownloads();
}

void CSubscribedFileManager::QueueDownload( PublishedFileId_t nFileID, SubscribedFileDownloadInfo_t info )
{
	if ( g_bEnableSubscribedFileCache.GetInt() == 0 )
		return;

	m_mapDownloadInfo.InsertOrOverwrite( nFileID, info );
	RemoveFromTrees( nFileID );

	const int cMaxRunning = s_nMaxSimultaneous.GetInt();
	const bool bAtLimit = cMaxRunning > 0 && m_mapRunningDownloads.Count() >= cMaxRunning;

	// If the file's job was cancelled, or fetches an older version, the file waits for that job to end. Dropping it here
	// would lose it, because later enumerations list only newer changes.
	const CJobDownloadSubscribedFile *pRunning = FindDownloadJob( nFileID );
	const bool bNeedsAnotherJob = pRunning && !pRunning->BIsFetching( info.m_hContent );

	if ( !m_bEnumeratedOnce || bAtLimit || bNeedsAnotherJob )
	{
		m_treeQueuedDownloads.Insert( nFileID );
		m_user.PostCallbackToUI( SubscribedFileDownloadQueued_t{ nFileID, info.m_unAppID, info.m_cubFile } );
	}
	else if ( !m_mapRunningDownloads.HasElement( nFileID ) )
	{
		// The job may end, and call OnDownloadFinished, before StartJob returns.
		auto *pJob = new CJobDownloadSubscribedFile( m_user, nFileID, info );
		m_mapRunningDownloads.Insert( nFileID, pJob->GetJobID() );
		pJob->StartJob();
	}
}

// Takes the lowest queued id that has no job. Returns false if there is none.
bool CSubscribedFileManager::BStartQueuedDownload()
{
	for ( PublishedFileId_t nFileID : m_treeQueuedDownloads )
	{
		if ( !m_mapRunningDownloads.HasElement( nFileID ) )
		{
			QueueDownload( nFileID, GetInfo( nFileID ) );
			return true;
		}
	}
	return false;
}

void CSubscribedFileManager::OnDownloadFinished( PublishedFileId_t nFileID, bool bFailed )
{
	m_mapRunningDownloads.Remove( nFileID );
	if ( bFailed && !m_treeQueuedDownloads.HasElement( nFileID ) )  // a newer version may be in the queue
		m_treeFailedDownloads.Insert( nFileID );
	BStartQueuedDownload();
}

void CSubscribedFileManager::RetryFailedDownloads()
{
	for ( int i : m_treeFailedDownloads.Slots() )
	{
		const PublishedFileId_t nFileID = m_treeFailedDownloads[i];
		QueueDownload( nFileID, GetInfo( nFileID ) );
	}
}

void CSubscribedFileManager::RemoveFromTrees( PublishedFileId_t nFileID )
{
	for ( auto *pTree : { &m_treeQueuedDownloads, &m_treePausedDownloads, &m_treeFailedDownloads } )
		pTree->Remove( nFileID );
}

void CSubscribedFileManager::CancelDownload( PublishedFileId_t nFileID )
{
	RemoveFromTrees( nFileID );
	if ( CJobDownloadSubscribedFile *pJob = FindDownloadJob( nFileID ) )
		pJob->Cancel();
}

bool CSubscribedFileManager::BIsPaused( PublishedFileId_t nFileID, UGCHandle_t hContent ) const
{
	return m_treePausedDownloads.HasElement( nFileID ) && GetInfo( nFileID ).m_hContent == hContent;
}

void CSubscribedFileManager::PauseDownload( PublishedFileId_t nFileID )
{
	CancelDownload( nFileID );
	m_treePausedDownloads.Insert( nFileID );
	m_user.PostCallbackToUI( SubscribedFileDownloadPaused_t{ nFileID, GetInfo( nFileID ).m_unAppID } );
}

void CSubscribedFileManager::PauseDownloads( std::optional< AppId_t > nAppID )
{
	CUtlVector< PublishedFileId_t > vecFileIDs;
	for ( const auto &[nFileID, jobID] : m_mapRunningDownloads )
		vecFileIDs.AddToTail( nFileID );
	for ( const auto *pTree : { &m_treeQueuedDownloads, &m_treeFailedDownloads } )
	{
		for ( PublishedFileId_t nFileID : *pTree )
		{
			if ( !m_mapRunningDownloads.HasElement( nFileID ) )
				vecFileIDs.AddToTail( nFileID );
		}
	}

	for ( PublishedFileId_t nFileID : vecFileIDs )
	{
		if ( !nAppID || GetInfo( nFileID ).m_unAppID == *nAppID )
			PauseDownload( nFileID );
	}
}

void CSubscribedFileManager::ResumeDownloads( std::optional< AppId_t > nAppID )
{
	for ( int i : m_treePausedDownloads.Slots() )
	{
		const PublishedFileId_t nFileID = m_treePausedDownloads[i];
		if ( !nAppID || GetInfo( nFileID ).m_unAppID == *nAppID )
			QueueDownload( nFileID, GetInfo( nFileID ) );
	}
}

bool CSubscribedFileManager::BGetSubscribedFileDownloadInfo(
	int32 iDownload, PublishedFileId_t *pnFileID, uint32 *pcubDownloaded, uint32 *pcubExpected, AppId_t *pnAppID ) const
{
	int32 iCurrent = 0;
	for ( int i : m_mapRunningDownloads.Slots() )
	{
		if ( iCurrent++ != iDownload )
			continue;

		const PublishedFileId_t nFileID = m_mapRunningDownloads.Key( i );
		const bool bFound = BGetSubscribedFileDownloadInfo( nFileID, pcubDownloaded, pcubExpected, pnAppID );
		if ( bFound && pnFileID )
			*pnFileID = nFileID;
		return bFound;
	}
	return false;
}

bool CSubscribedFileManager::BGetSubscribedFileDownloadInfo(
	PublishedFileId_t nFileID, uint32 *pcubDownloaded, uint32 *pcubExpected, AppId_t *pnAppID ) const
{
	const CJobDownloadSubscribedFile *pJob = FindDownloadJob( nFileID );
	if ( !pJob )
		return false;

	if ( pcubDownloaded )
		*pcubDownloaded = pJob->GetBytesDownloaded();
	if ( pcubExpected )
		*pcubExpected = pJob->GetBytesExpected();
	if ( pnAppID )
		*pnAppID = pJob->GetAppID();
	return true;
}

const SubscribedFileDownloadInfo_t &CSubscribedFileManager::GetInfo( PublishedFileId_t nFileID ) const
{
	return m_mapDownloadInfo.Element( m_mapDownloadInfo.Find( nFileID ) );
}

CJobDownloadSubscribedFile *CSubscribedFileManager::FindDownloadJob( PublishedFileId_t nFileID ) const
{
	return static_cast< CJobDownloadSubscribedFile * >( FindJob( m_mapRunningDownloads.FindOrDefault( nFileID, k_GIDNil ) ) );
}
