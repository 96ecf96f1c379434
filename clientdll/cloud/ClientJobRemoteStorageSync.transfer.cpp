// The download and upload phases. A timeout ends the transfers of the whole phase. Any other failure ends those of its app,
// unless the cloud's copy of a single file is missing or damaged.

#include "clientdll/cloud/ClientJobRemoteStorageSync.h"

#include "clientdll/cloud/cloudlog.h"
#include "common/jobs/joblocal.h"
#include "common/log/enum_names.h"
#include "public/callbacks/cloud.h"

#include <algorithm>

bool CClientJobRemoteStorageSync::BYieldingLogOnUFS()
{
	CJobLocal< CUtlVector< AppId_t > > vecAppsToWrite;
	for ( const App_t &app : m_vecApps )
	{
		if ( app.BWants( k_EUpload ) )
			vecAppsToWrite->AddToTail( app.m_nAppID );
	}
	return m_syncHelpers.BYieldingLogOn( *vecAppsToWrite );
}

bool CClientJobRemoteStorageSync::BYieldingTransferFiles( EDirection eDirection )
{
	if ( std::ranges::all_of( m_vecApps, [=]( const App_t &app ) { return app.GetQueue( eDirection ).IsEmpty(); } ) )
		return true;

	const bool bConnected = BYieldingLogOnUFS();
	EResult eResult = bConnected ? k_EResultOK : k_EResultNoConnection;
	for ( const App_t &app : m_vecApps )
	{
		// The evaluation has already posted the callback of an app with nothing to transfer.
		if ( app.GetQueue( eDirection ).IsEmpty() )
			continue;
		if ( !bConnected )
		{
			CloudLog( "[AppID %u] %s failed, couldn't connect", app.m_nAppID, PchNameFromDirection( eDirection ) );
			PostTransferResult( app.m_nAppID, eDirection, eResult );

			// Whoever has asked for the resolution waits for this callback only.
			if ( app.BHas( k_EAppSyncCommandResolveConflict ) )
				ReportTransfers( app, eDirection, eResult );
			continue;
		}

		uint32 cFiles = 0;
		m_TransferProgressInfo = { app.m_nAppID, eDirection == k_EUpload };
		if ( eResult != k_EResultTimeout )
			eResult = eDirection == k_EUpload ? EYieldingUploadApp( app, &cFiles ) : EYieldingDownloadApp( app, &cFiles );
		NoteTransfers();

		CloudLog( "[AppID %u] %s complete, result %s", app.m_nAppID, PchNameFromDirection( eDirection ),
			PchNameFromEResult( eResult ) );
		ReportTransfers( app, eDirection, eResult, eResult == k_EResultOK ? cFiles : 0 );
	}
	return eResult == k_EResultOK;
}

// A queued file may have no record any more: two apps of one run can share their files, and the first may have deleted it.
EResult CClientJobRemoteStorageSync::EYieldingDownloadApp( const App_t &app, uint32 *pcFiles )
{
	for ( const RemoteFileCacheKey_t &key : app.m_vecFilesToDownload )
	{
		if ( const RemoteFileCacheData_t *pFile = m_storage.GetRemoteFileCacheData( key ) )
			m_TransferProgressInfo.m_uTotalBytesToTransfer += pFile->m_unRemoteFileSize;
	}

	EResult eResultOfApp = k_EResultOK;
	for ( const RemoteFileCacheKey_t &key : app.m_vecFilesToDownload )
	{
		const RemoteFileCacheData_t *pFile = m_storage.GetRemoteFileCacheData( key );
		if ( !pFile )
			continue;

		m_TransferProgressInfo.m_cubCountedForFile = pFile->m_unRemoteFileSize;
		const EResult eResult = m_syncHelpers.EYieldingDownloadFile( key );
		OnFileDone( key, "Download", eResult, pcFiles );
		if ( eResult == k_EResultFileNotFound )  // not there yet, or deleted since it was listed: only a new list tells
			m_storage.GetOrCreateAppData( app.m_nAppID ).m_bFileListReceived = false;
		if ( eResult == k_EResultFileNotFound || eResult == k_EResultDataCorrupted )
			eResultOfApp = eResult;  // this says nothing about the other files
		else if ( eResult != k_EResultOK )
			return eResult;
	}
	return eResultOfApp;
}

// The deletes go first, to make room in the quota.
EResult CClientJobRemoteStorageSync::EYieldingUploadApp( const App_t &app, uint32 *pcFiles )
{
	CJobLocal< Keys_t > vecUploads;
	for ( const RemoteFileCacheKey_t &key : app.m_vecFilesToUpload )
	{
		const RemoteFileCacheData_t *pFile = m_storage.GetRemoteFileCacheData( key );
		if ( !pFile )
			continue;

		if ( pFile->BPersisted() )
		{
			vecUploads->AddToTail( key );
			m_TransferProgressInfo.m_uTotalBytesToTransfer += pFile->m_unFileSize;
		}
		else if ( pFile->BDeleted() || pFile->BForgotten() )
		{
			const char *pchOperation = pFile->BDeleted() ? "Delete" : "Forget";
			const EResult eResult = m_syncHelpers.EYieldingDeleteFile( key );
			OnFileDone( key, pchOperation, eResult, pcFiles );
			if ( eResult != k_EResultOK )
				return eResult;
		}
		else
		{
			AssertMsg( false, "Unknown m_ePersistState" );
		}
	}

	for ( const RemoteFileCacheKey_t &key : *vecUploads )
	{
		const RemoteFileCacheData_t *pFile = m_storage.GetRemoteFileCacheData( key );
		m_TransferProgressInfo.m_cubCountedForFile = pFile ? pFile->m_unFileSize : 0;
		const EResult eResult = m_syncHelpers.EYieldingUploadFile( key );
		OnFileDone( key, "Upload", eResult, pcFiles );
		if ( eResult != k_EResultOK )
			return eResult;
	}
	return k_EResultOK;
}

void CClientJobRemoteStorageSync::OnFileDone(
	const RemoteFileCacheKey_t &key, const char *pchOperation, EResult eResult, uint32 *pcFiles )
{
	if ( eResult == k_EResultOK )
	{
		m_syncHelpers.UpdateCacheAfterDelete();
		if ( !m_ScheduledNote.BIsScheduled() )
			m_ScheduledNote.Schedule( 1'000'000 );  // not for each of thousands of files
		++*pcFiles;
	}
	CloudLog( "[AppID %u] %s %s for file %s", key.m_nAppID, pchOperation, PchNameFromEResult( eResult ), key.m_sFileName.Get() );
}

void CClientJobRemoteStorageSync::NoteTransfers()
{
	m_ScheduledNote.Cancel();
	m_storage.WriteRemoteCacheFile( m_TransferProgressInfo.m_nAppID );
}

void CClientJobRemoteStorageSync::OnFileProgress( const char *pchFile, uint32 cubChunk, uint32 cubRaw, uint32 cubTransfer )
{
	// The file can be larger than its record said, as after FileTouch.
	auto &info = m_TransferProgressInfo;
	if ( cubRaw > info.m_cubCountedForFile )
		info.m_uTotalBytesToTransfer += cubRaw - std::exchange( info.m_cubCountedForFile, cubRaw );

	RemoteStorageAppTransferProgress_t progress;
	Q_strncpy( progress.m_rgchFileName, pchFile, sizeof( progress.m_rgchFileName ) );
	progress.m_nAppID = info.m_nAppID;
	progress.m_bUploading = info.m_bUploading;
	progress.m_cubThisChunk = cubTransfer != 0 ? uint64( cubChunk ) * cubRaw / cubTransfer : 0;

	info.m_uBytesTransferred = std::min( info.m_uBytesTransferred + progress.m_cubThisChunk, info.m_uTotalBytesToTransfer );
	if ( info.m_uTotalBytesToTransfer != 0 )
		progress.m_dPercentComplete = info.m_uBytesTransferred * 100.0 / info.m_uTotalBytesToTransfer;
	m_storage.PostCloudCallback( info.m_nAppID, progress );
}
