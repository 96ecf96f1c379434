#pragma once

// The two jobs of CSubscribedFileManager. Each reports its end to the manager, unless it is deleted first.

#include "clientdll/user/base/clientjob.h"
#include "clientdll/workshop/subscribedfilemanager.h"

class CUGCDownloadHelper;

// Asks the service for the subscriptions that are new or updated since the last time, and queues those that are not cached.
CJob *NewJobEnumerateSubscribedFilesForInstalledApps( CUser &user );

// Brings one file into the disk cache.
class CJobDownloadSubscribedFile final : public CClientJob
{
public:
	CJobDownloadSubscribedFile( CUser &user, PublishedFileId_t nFileID, const SubscribedFileDownloadInfo_t &info );

	// The job stops when it can, and does not tell the user interface of its end.
	void Cancel();

	// False once the job is cancelled.
	bool BIsFetching( UGCHandle_t hContent ) const { return !m_bCancelled && m_info.m_hContent == hContent; }

	AppId_t GetAppID() const { return m_info.m_unAppID; }
	uint32 GetBytesDownloaded() const;
	uint32 GetBytesExpected() const;

private:
	~CJobDownloadSubscribedFile() override { ReleaseHelper(); }
	bool BYieldingRunClientJob() override;
	void ReleaseHelper();

	const PublishedFileId_t m_ulPublishedFileId;
	const SubscribedFileDownloadInfo_t m_info;
	CUGCDownloadHelper *m_pDownloadHelper;  // held for as long as the manager lists the job
	bool m_bCancelled = false;
};
