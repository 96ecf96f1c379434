// Comparing the records with the cloud's file list. syncaction.h has the rules.

#include "clientdll/cloud/ClientJobRemoteStorageSync.h"

#include "clientdll/cloud/cloudlog.h"
#include "clientdll/cm/cminterface.h"
#include "clientdll/user/base/clientmsg.h"
#include "clientdll/user/user.h"
#include "common/jobs/joblocal.h"
#include "common/log/enum_names.h"
#include "common/settings/deployment.h"
#include "core1/fileio.h"
#include "public/callbacks/cloud.h"
#include "tavokmessages_clientserver.pb.h"

using CloudFile_t = CMsgClientUFSGetFileListForAppResponse_File;

bool CClientJobRemoteStorageSync::BYieldingEvaluate()
{
	if ( !BYieldingMergeCloudList() )
		return false;

	for ( App_t &app : m_vecApps )
		YieldingEvaluateApp( app );
	return true;
}

bool CClientJobRemoteStorageSync::BYieldingMergeCloudList()
{
	CJobLocal< CProtoBufMsg< CMsgClientUFSGetFileListForApp > > msgRequest( k_EMsgClientUFSGetFileListForApp );
	for ( App_t &app : m_vecApps )
	{
		// A list stays current until the session ends, or the file server turns out to lack one of the files. Screenshots can
		// also be changed on the web.
		RemoteFileAppData_t &appData = m_storage.GetOrCreateAppData( app.m_nAppID );
		if ( BIsClientLogsAppID( app.m_nAppID ) )
			appData.m_bFileListReceived = true;
		else if ( app.m_nCommands > k_EAppSyncCommandInit )
			app.m_bListRequested = !appData.m_bFileListReceived || BIsScreenshotsAppID( app.m_nAppID ) ||
				app.BHas( k_EAppSyncCommandResolveConflict );
		if ( app.m_bListRequested )
			msgRequest->Body().add_apps_to_query( app.m_nAppID );
	}
	if ( msgRequest->Body().apps_to_query_size() == 0 )
		return true;

	// A damaged reply is treated like no reply. Otherwise the files that are missing in it would seem to be gone from the
	// cloud.
	CJobLocal< CProtoBufMsg< CMsgClientUFSGetFileListForAppResponse > > msgReply;
	IMsgNetPacket *pPacket = NULL;
	msgRequest->SetSourceJobID( GetJobID() );
	if ( !m_pUser->GetCMInterface().BSendProtoBufMsgIfLoggedOn( *msgRequest ) || !BYieldingWaitForMsg( &pPacket ) ||
		pPacket->GetEMsg() != k_EMsgClientUFSGetFileListForAppResponse || !BReadMsg( *msgReply, pPacket ) )
		return false;

	for ( const App_t &app : m_vecApps )
		m_storage.GetOrCreateAppData( app.m_nAppID ).m_bFileListReceived |= app.m_bListRequested;
	for ( const CloudFile_t &entry : msgReply->Body().files() )
	{
		BYieldingYieldIfTimeSliceUsed();
		YieldingAddCloudFile( entry );
	}
	return true;
}

// Makes the record describe the cloud's copy. This is for the console's OS type, whose records do not describe files on the
// disk.
static void TakeCloudState( RemoteFileCacheData_t &file, const CloudCopy_t &cloud )
{
	file.m_ePersistState = cloud.m_bDeleted ? k_ERemoteFilePersistStateDeleted : k_ERemoteFilePersistStatePersisted;
	file.m_RemoteTimeStamp = file.m_TimeStamp = file.m_LocalTimeStamp = cloud.m_TimeStamp;
	file.m_unFileSize = cloud.m_unFileSize;
	file.m_shaFile = cloud.m_sha;
	file.m_eSyncState = k_ERemoteFileSyncStateInSync;
}

// Returns false, after an assertion, for an entry that cannot be used.
bool CClientJobRemoteStorageSync::BReadKey( const CloudFile_t &entry, RemoteFileCacheKey_t *pKey ) const
{
	AssertAsOrReturn( entry.sha_file().size() == k_cubSHA1Hash, "Invalid SHA digest length", false );
	AssertAsOrReturn( BIsSyncingApp( entry.app_id() ), "false", false );
	AssertAs( int64( entry.time_stamp() ) > 0, "timeStampFile > 0" );

	ERemoteStorageFileRoot eRoot;
	const char *pchName;
	ParseRootedFileName( entry.file_name().c_str(), &eRoot, &pchName );
	AssertAsOrReturn( BIsUsableFileRoot( eRoot ),
		"eFileRoot > k_ERemoteStorageFileRootInvalid && eFileRoot < k_ERemoteStorageFileRootMax", false );
	*pKey = { entry.app_id(), eRoot, pchName };
	AssertAsOrReturn( pKey->m_sFileName.IsValid(), "cloudFilename.IsValid()", false );
	return true;
}

// Sees to it that the file has a record.
void CClientJobRemoteStorageSync::YieldingAddCloudFile( const CloudFile_t &entry )
{
	CJobLocal< RemoteFileCacheKey_t > key;
	if ( !BReadKey( entry, &*key ) )
		return;

	// The list keeps every deletion for good, also those of files that this machine never had.
	if ( entry.is_explicit_delete() && !m_storage.GetRemoteFileCacheData( *key ) && !m_storage.BIsOnDisk( *key ) )
		return;

	const CloudCopy_t cloud{ CSHA( reinterpret_cast< const uint8 * >( entry.sha_file().data() ) ), int64( entry.time_stamp() ),
		entry.raw_file_size(), entry.platforms_to_sync(), entry.is_explicit_delete() };
	m_mapCloudFiles.InsertOrOverwrite( *key, cloud );
	RemoteFileCacheData_t &file = m_storage.YieldingGetOrCreateRemoteFileCacheData( *key );
	if ( m_storage.BIsConsole() )
		TakeCloudState( file, cloud );
}

// Visits the files that the app has now, except those that a game removes while the job lets others run.
template < class TVisit >
void CClientJobRemoteStorageSync::YieldingForEachFile( const App_t &app, TVisit Visit )
{
	CJobLocal< Keys_t > vecKeys;
	for ( const RemoteFileCacheData_t &file : m_storage.GetOrCreateAppData( app.m_nAppID ).m_files )
		vecKeys->AddToTail( { app.m_nAppID, file.m_eFileRoot, file.m_sFileName } );

	for ( const RemoteFileCacheKey_t &key : *vecKeys )
	{
		BYieldingYieldIfTimeSliceUsed();
		if ( RemoteFileCacheData_t *pFile = m_storage.GetRemoteFileCacheData( key ) )
			Visit( key, *pFile );
	}
}

void CClientJobRemoteStorageSync::YieldingEvaluateApp( App_t &app )
{
	const bool bResolve = app.BHas( k_EAppSyncCommandResolveConflict ), bKeepLocal = app.BHas( k_EAppSyncCommandUpload );
	bool bConflict = false;
	YieldingForEachFile( app, [&]( const RemoteFileCacheKey_t &key, RemoteFileCacheData_t &file ) {
		const CloudCopy_t *pCloud = m_mapCloudFiles.FindElement( key );
		if ( app.m_bListRequested && !BTakeAction( &file, GetNextAction( file, pCloud ), pCloud ) )
			return m_storage.RemoveRemoteFileCacheData( key );

		// The chosen side wins for every file that is not in sync, whether it is in conflict or not.
		if ( bResolve && file.m_eSyncState != k_ERemoteFileSyncStateInSync )
		{
			CloudLog( "[AppID %u] Resolving file %s from state %d, bUseLocal = %s", app.m_nAppID, key.m_sFileName.Get(),
				file.m_eSyncState, PchNameFromBool( bKeepLocal ) );
			if ( !BTakeAction( &file, GetChosenAction( file, pCloud, bKeepLocal ), pCloud ) )
				return m_storage.RemoveRemoteFileCacheData( key );
		}
		bConflict |= file.m_eSyncState == k_ERemoteFileSyncStateConflict;
	} );

	// A game's files belong together, so one conflict holds back all of them.
	if ( !bConflict )
		YieldingForEachFile(
			app, [&]( const RemoteFileCacheKey_t &key, RemoteFileCacheData_t &file ) { QueueFile( app, key, file ); } );
	ReportEvaluation( app, bConflict );
}

// Logs what the file needs, and queues it if the app's commands allow that.
void CClientJobRemoteStorageSync::QueueFile( App_t &app, const RemoteFileCacheKey_t &key, RemoteFileCacheData_t &file )
{
	const char *pchFile = key.m_sFileName.Get();
	CUtlString sPath;
	auto Need = [&]( const char *pchAction, EAppSyncCommand eCommand, Keys_t &vecQueue ) {
		CloudLog( "[AppID %u] Need to %s file %s", app.m_nAppID, pchAction, pchFile );
		if ( !app.BHas( eCommand ) )
			return;
		vecQueue.AddToTail( key );
		file.m_bSyncing = true;
	};

	if ( file.m_eSyncState == k_ERemoteFileSyncStateInSync )
		CloudLog( "[AppID %u] File is in sync %s", app.m_nAppID, pchFile );
	else if ( file.m_eSyncState == k_ERemoteFileSyncStateConflict )
		CloudLog( "[AppID %u] Sync conflict for file %s", app.m_nAppID, pchFile );
	else if ( file.m_eSyncState == k_ERemoteFileSyncStateNeedsUpload )
		Need( file.BPersisted()   ? "upload"
				: file.BDeleted() ? "delete"
								  : "forget",
			k_EAppSyncCommandUpload, app.m_vecFilesToUpload );
	else if ( m_storage.BIsStreamOpen( key ) )  // its close makes this a conflict
		CloudLog( "[AppID %u] Skipping download of file %s that is being written", app.m_nAppID, pchFile );
	else if ( ( file.m_unPlatformsToSync & m_storage.GetLocalStoragePlatform() ) && m_storage.BResolvePath( key, &sPath ) )
		Need( file.BDeleted() ? "locally delete" : "download", k_EAppSyncCommandDownload, app.m_vecFilesToDownload );
	else
		CloudLog( "[AppID %u] Skipping download of file %s to our platform", app.m_nAppID, pchFile );
}

// Posts the callbacks of the commands that need no transfer.
void CClientJobRemoteStorageSync::ReportEvaluation( const App_t &app, bool bConflict )
{
	if ( app.BHas( k_EAppSyncCommandEval ) )
	{
		CloudLog( "[AppID %u] Eval complete", app.m_nAppID );
		m_storage.PostCloudCallback( app.m_nAppID, RemoteStorageAppSyncStatusCheck_t{ app.m_nAppID, k_EResultOK } );
		if ( BIsScreenshotsAppID( app.m_nAppID ) )
			m_storage.SetScreenshotSyncStatusKnown( true );
	}

	for ( EDirection eDirection : { k_EUpload, k_EDownload } )
	{
		if ( !app.BWants( eDirection ) || !app.GetQueue( eDirection ).IsEmpty() )
			continue;
		CloudLog( "[AppID %u] %s %s in build list", app.m_nAppID, PchNameFromDirection( eDirection ),
			bConflict ? "failed due to conflicts" : "complete" );
		ReportTransfers( app, eDirection, bConflict ? k_EResultRemoteFileConflict : k_EResultOK );
	}
}
