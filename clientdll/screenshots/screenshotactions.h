#pragma once

// The jobs behind UploadBatch and DeleteBatch. Each works on copies of the batch's records, because the library goes on
// serving calls while the job waits. A screenshot that fails does not stop the batch.

#include "clientdll/cloud/remotestoragesynchelpers.h"
#include "clientdll/screenshots/screenshotindex.h"
#include "clientdll/user/base/clientjob.h"

class CUserScreenshots;

class CAPIJobScreenshotAction : public CAPIJob
{
public:
	// The job stops before its next screenshot.
	void RequestCancel() { m_bCancelRequested = true; }

	// Completes the call with what has been done so far, and deletes the job.
	void Abort();

	void Validate( CValidator &validator, const char *pchName ) override;

protected:
	// Copies the library's batch, all of whose records must exist.
	CAPIJobScreenshotAction( CUserScreenshots &library, const char *pchName );
	~CAPIJobScreenshotAction() override;

	void PostBatchResult();

	// Waits up to 20 seconds for the logon, and as long again for the reply.
	[[nodiscard]] bool BYieldingAsk( IProtoBufMsg &msgRequest, IProtoBufMsg &msgReply, EMsg eReply );

	CUserScreenshots &m_library;
	ScreenshotList_t m_vecScreenshots;
	int32 m_cSucceeded = 0;
	bool m_bCancelRequested = false;
};

// For each screenshot: puts image and thumbnail into the cloud, then registers them with the service. If a step fails, the
// files leave the cloud again, unless an earlier upload has published them.
class CAPIJobUploadScreenshots final : public CAPIJobScreenshotAction, private CRemoteStorageSyncHelpers::ISyncProgressCallback
{
public:
	explicit CAPIJobUploadScreenshots( CUserScreenshots &library );

	uint64 GetPauseTimeoutMicroSec( EJobPauseReason eReason ) override
	{
		return eReason == k_EJobPauseReasonNetworkMsg ? m_syncHelpers.GetReplyTimeoutMicroSec()
													  : CAPIJob::GetPauseTimeoutMicroSec( eReason );
	}
	void Validate( CValidator &validator, const char *pchName ) override;

private:
	bool BYieldingRunAPIJob() override;
	void OnFileProgress( const char *pchFile, uint32 cubChunk, uint32 cubRaw, uint32 cubTransfer ) override;
	[[nodiscard]] bool BYieldingLearnCloudNames();
	[[nodiscard]] bool BYieldingLogOn();

	// These work on the current screenshot.
	ScreenshotUploadData_t &Current() { return m_vecScreenshots[m_iCurrent]; }
	void YieldingProcessScreenshot();
	void BeginFiles();
	[[nodiscard]] bool BYieldingUploadScreenshot( uint64 *phUploaded );
	[[nodiscard]] bool BPersistFile( const RemoteFileCacheKey_t &key, bool *pbNeedsUpload );
	bool BCloudHasAnotherPicture();
	[[nodiscard]] bool BYieldingMoveToFreeName();
	[[nodiscard]] bool BYieldingUploadScreenshotFile( const RemoteFileCacheKey_t &key, ScreenshotUploadData_t *pMeasured );
	[[nodiscard]] bool BYieldingAddScreenshot( uint64 *phUploaded );
	bool BIsPublished();
	void YieldingRevertScreenshotFileUpload( const RemoteFileCacheKey_t &key );
	void ForgetFile( const RemoteFileCacheKey_t &key );
	void PostProgress();

	CRemoteStorageSyncHelpers m_syncHelpers;
	int32 m_iCurrent = 0;
	int32 m_cFailed = 0;
	RemoteFileCacheKey_t m_keyImage;
	RemoteFileCacheKey_t m_keyThumbnail;
	uint32 m_cubDone = 0;  // of the current image and thumbnail
	uint32 m_cubTotal = 0;
};

// For each screenshot: deletes it on the service if that is wanted, then its files and its record.
class CAPIJobDeleteScreenshots final : public CAPIJobScreenshotAction
{
public:
	CAPIJobDeleteScreenshots( CUserScreenshots &library, bool bDeleteFromServer );

private:
	bool BYieldingRunAPIJob() override;
	[[nodiscard]] EResult EYieldingDeleteFromServer( const ScreenshotUploadData_t &screenshot );
	[[nodiscard]] EResult EYieldingDeleteLocally( const ScreenshotUploadData_t &screenshot );

	const bool m_bDeleteFromServer;
};
