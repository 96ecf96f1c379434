#pragma once

// Keeps the files that the user has subscribed to in the disk cache, without anybody asking. It learns of them in two ways:
// from the service's notices, and from an enumeration for all installed apps, which runs two minutes after the first logon
// and then every few hours.
//
//	QueueDownload ─> queued ─> running ─> ended
//	                   └─────────┴─> paused ─> QueueDownload again
//
//  - Queued files start by ascending id, as download slots come free, but none before the first enumeration has ended.
//  - A cancelled download keeps its slot until its job has ended. If the file is resumed meanwhile, it waits in the queue.
//  - A download that fails is queued again after the next logon, and after the next enumeration.
//  - The user interface is told of each step (public/callbacks/workshop.h). Nothing of this state is stored.
//
// Main-loop thread only.

#include "common/jobs/scheduledfunction.h"
#include "public/core1/utlmap.h"
#include "public/core1/utlrbtree.h"
#include "public/tavoktypes.h"

#include <optional>

class CJobDownloadSubscribedFile;
class CUser;
class ConVar;

extern ConVar g_bEnableSubscribedFileCache;

struct SubscribedFileDownloadInfo_t
{
	UGCHandle_t m_hContent;
	uint32 m_cubFile;
	AppId_t m_unAppID;
};

class CSubscribedFileManager
{
public:
	explicit CSubscribedFileManager( CUser &user ) : m_user( user ) {}

	// Call after each logon. Does nothing once an enumeration has begun.
	void ScheduleFirstEnumeration();

	// Deletes the jobs and forgets everything, for another account. It posts no callback.
	void Reset();

	// Starts or queues the file, even if it was paused.
	void QueueDownload( PublishedFileId_t nFileID, SubscribedFileDownloadInfo_t info );
	void CancelDownload( PublishedFileId_t nFileID );

	// Call after each logon, because most downloads fail for want of a connection.
	void RetryFailedDownloads();

	// The bodies of the IClientRemoteStorage methods of the same names. A pause does not concern files that are subscribed to
	// later. App ids are taken as given.
	void PauseSubscribedFileDownloadsForApp( AppId_t nAppID ) { PauseDownloads( nAppID ); }
	void ResumeSubscribedFileDownloadsForApp( AppId_t nAppID ) { ResumeDownloads( nAppID ); }
	void PauseAllSubscribedFileDownloads() { PauseDownloads( std::nullopt ); }
	void ResumeAllSubscribedFileDownloads() { ResumeDownloads( std::nullopt ); }

	// Also for IClientRemoteStorage: the downloads that are running now. Any output may be NULL.
	int32 GetSubscribedFileDownloadCount() const { return m_mapRunningDownloads.Count(); }
	bool BGetSubscribedFileDownloadInfo(
		int32 iDownload, PublishedFileId_t *pnFileID, uint32 *pcubDownloaded, uint32 *pcubExpected, AppId_t *pnAppID ) const;
	bool BGetSubscribedFileDownloadInfo(
		PublishedFileId_t nFileID, uint32 *pcubDownloaded, uint32 *pcubExpected, AppId_t *pnAppID ) const;

	void Validate( CValidator &validator, const char *pchName );

	// The rest is for the jobs.

	// An enumeration asks only for an app's changes since this time: the latest that a complete list had, or 0 before the first.
	RTime32 GetEnumerateStartTime( AppId_t nAppID ) const { return m_mapEnumerateStartTimes.FindOrDefault( nAppID ); }
	void OnAppEnumerated( AppId_t nAppID, RTime32 rtimeLatest );
	void OnEnumerationFinished( bool bFailed );
	bool BIsPaused( PublishedFileId_t nFileID, UGCHandle_t hContent ) const;
	void OnDownloadFinished( PublishedFileId_t nFileID, bool bFailed );

private:
	void StartEnumerateJob();
	bool BStartQueuedDownload();
	void PauseDownloads( std::optional< AppId_t > nAppID );  // without an app id, of all apps
	void ResumeDownloads( std::optional< AppId_t > nAppID );
	void PauseDownload( PublishedFileId_t nFileID );
	void RemoveFromTrees( PublishedFileId_t nFileID );
	const SubscribedFileDownloadInfo_t &GetInfo( PublishedFileId_t nFileID ) const;
	CJobDownloadSubscribedFile *FindDownloadJob( PublishedFileId_t nFileID ) const;

	CUser &m_user;

	// Every file that is in one of the other containers has an entry in m_mapDownloadInfo. It is in one of the trees at most.
	CUtlMap< PublishedFileId_t, SubscribedFileDownloadInfo_t > m_mapDownloadInfo;
	CUtlMap< PublishedFileId_t, JobID_t > m_mapRunningDownloads;
	CUtlRBTree< PublishedFileId_t > m_treeQueuedDownloads;
	CUtlRBTree< PublishedFileId_t > m_treePausedDownloads;
	CUtlRBTree< PublishedFileId_t > m_treeFailedDownloads;

	JobID_t m_jobidEnumerate = k_GIDNil;
	bool m_bEnumeratedOnce = false;
	CUtlMap< AppId_t, RTime32 > m_mapEnumerateStartTimes;
	CScheduledFunction< CSubscribedFileManager > m_scheduleEnumerate{ this, &CSubscribedFileManager::StartEnumerateJob };
};
