// Comparing the records with the cloud's file list. Digests show whether two copies differ. Which side has changed shows in
// the record's state, and in whether the cloud's time stamp is still the one that was last seen; clocks are never compared.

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
		// A list stays current for as long as the session lasts. Screenshots can also be changed on the web. In a conflict the
		// player is shown the time of the cloud's copy, and a record takes that from the list only while it is in conflict.
		RemoteFileAppData_t &appData = m_storage.GetOrCreateAppData( app.m_nAppID );
		if ( BIsClientLogsAppID( app.m_nAppID ) )
			appData.m_bFileListReceived = true;
		else if ( app.m_nCommands > k_EAppSyncCommandInit )
			app.m_bListRequested = !appData.m_bFileListReceived || BIsScreenshotsAppID( app.m_nAppID ) ||
				app.BHas( k_EAppSyncCommandResolveConflict ) ||
				std::ranges::count( appData.m_files, k_ERemoteFileSyncStateConflict, &RemoteFileCacheData_t::m_eSyncState ) > 0;
		if ( app.m_bListRequested )
			msgRequest->Body().add_apps_to_query( app.m_nAppID );
	}
	if ( msgRequest->Body().apps_to_query_size() == 0 )
		return true;

	// A damaged reply counts as none: the files that it lacks would be taken for gone.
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
		YieldingMergeCloudFile( entry );
	}
	return true;
}

static ERemoteFilePersistState GetPersistState( const CloudFile_t &entry )
{
	return entry.is_explicit_delete() ? k_ERemoteFilePersistStateDeleted : k_ERemoteFilePersistStatePersisted;
}

static CSHA GetDigest( const CloudFile_t &entry )
{
	return CSHA( reinterpret_cast< const uint8 * >( entry.sha_file().data() ) );
}

// For the console's OS type.
static void TakeCloudState( RemoteFileCacheData_t &clientFile, const CloudFile_t &entry )
{
	clientFile.m_ePersistState = GetPersistState( entry );
	clientFile.m_RemoteTimeStamp = clientFile.m_TimeStamp = clientFile.m_LocalTimeStamp = entry.time_stamp();
	clientFile.m_unFileSize = entry.raw_file_size();
	clientFile.m_shaFile = GetDigest( entry );
	clientFile.m_eSyncState = k_ERemoteFileSyncStateInSync;
}

static void MergeStates( RemoteFileCacheData_t &clientFile, const CloudFile_t &entry )
{
	// The folder scan lists what it finds as forgotten. A file of that name which another machine has put in the cloud must not
	// replace this one, so this one now counts as a new file.
	if ( clientFile.BForgotten() && clientFile.BNeverInCloud() )
	{
		clientFile.m_ePersistState = k_ERemoteFilePersistStatePersisted;
		clientFile.m_eSyncState = k_ERemoteFileSyncStateNeedsUpload;
	}

	const int64 timeStampFile = entry.time_stamp();
	if ( clientFile.m_shaFile == GetDigest( entry ) && clientFile.m_ePersistState == GetPersistState( entry ) )
	{
		AssertAs( clientFile.m_unFileSize > 0 || entry.raw_file_size() == 0, "clientFile.m_unFileSize > 0" );
		clientFile.m_eSyncState = k_ERemoteFileSyncStateInSync;
		clientFile.m_RemoteTimeStamp = timeStampFile;
		return;
	}

	switch ( clientFile.m_eSyncState )
	{
	case k_ERemoteFileSyncStateNeedsUpload:
		if ( entry.is_explicit_delete() && clientFile.BForgotten() )
		{
			clientFile.m_eSyncState = k_ERemoteFileSyncStateNeedsDownload;
			clientFile.m_ePersistState = k_ERemoteFilePersistStateDeleted;
		}
		else if ( !( entry.is_explicit_delete() && clientFile.BPersisted() ) && clientFile.m_RemoteTimeStamp != timeStampFile )
		{
			clientFile.m_eSyncState = k_ERemoteFileSyncStateConflict;
			clientFile.m_RemoteTimeStamp = timeStampFile;
		}
		break;

	case k_ERemoteFileSyncStateConflict:
		clientFile.m_RemoteTimeStamp = timeStampFile;
		break;

	default:
		Assert( timeStampFile >= clientFile.m_RemoteTimeStamp );
		clientFile.m_eSyncState = k_ERemoteFileSyncStateNeedsDownload;
		clientFile.m_ePersistState = GetPersistState( entry );
	}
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

// The cloud's list keeps every deletion for good. Most have been carried out here long ago, or concern files that this machine
// never had. Asking the file server about each of them would hold up the start of a game that deletes many files.
bool CClientJobRemoteStorageSync::BIsOldDeletion( const CloudFile_t &entry, const RemoteFileCacheKey_t &key ) const
{
	if ( !entry.is_explicit_delete() )
		return false;
	const RemoteFileCacheData_t *pFile = m_storage.GetRemoteFileCacheData( key );
	return pFile ? pFile->BNeverInCloud() : !m_storage.BIsOnDisk( key );
}

void CClientJobRemoteStorageSync::YieldingMergeCloudFile( const CloudFile_t &entry )
{
	CJobLocal< RemoteFileCacheKey_t > key;
	if ( !BReadKey( entry, &*key ) || BIsOldDeletion( entry, *key ) )
		return;

	RemoteFileCacheData_t &clientFile = m_storage.YieldingGetOrCreateRemoteFileCacheData( *key );
	m_mapCloudFiles.InsertOrOverwrite( *key, entry.time_stamp() );
	if ( m_storage.BIsConsole() )
		TakeCloudState( clientFile, entry );
	else
		MergeStates( clientFile, entry );

	clientFile.m_unRemoteFileSize = entry.raw_file_size();
	clientFile.m_unRemotePlatformsToSync = entry.platforms_to_sync();
	if ( clientFile.m_eSyncState == k_ERemoteFileSyncStateInSync ||
		clientFile.m_eSyncState == k_ERemoteFileSyncStateNeedsDownload )
		clientFile.m_unPlatformsToSync = entry.platforms_to_sync();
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

// For a persisted file that the cloud no longer lists, because another machine or the service has dropped it. A local change
// puts it back. Returns false if this machine has no copy either; the record is then gone.
bool CClientJobRemoteStorageSync::BKeepFileGoneFromCloud( const RemoteFileCacheKey_t &key, RemoteFileCacheData_t &file )
{
	if ( file.m_eSyncState == k_ERemoteFileSyncStateNeedsUpload || file.m_eSyncState == k_ERemoteFileSyncStateConflict )
	{
		file.m_eSyncState = k_ERemoteFileSyncStateNeedsUpload;
		return true;
	}
	if ( !m_storage.BIsOnDisk( key ) )
	{
		m_storage.RemoveRemoteFileCacheData( key );
		return false;
	}
	file.m_eSyncState = k_ERemoteFileSyncStateInSync;
	file.m_ePersistState = k_ERemoteFilePersistStateForgotten;
	return true;
}

void CClientJobRemoteStorageSync::YieldingEvaluateApp( App_t &app )
{
	bool bConflict = false;
	YieldingForEachFile( app, [&]( const RemoteFileCacheKey_t &key, RemoteFileCacheData_t &file ) {
		const bool bGone = app.m_bListRequested && file.BPersisted() && !m_mapCloudFiles.HasElement( key );
		if ( bGone && !BKeepFileGoneFromCloud( key, file ) )
			return;
		if ( app.BHas( k_EAppSyncCommandResolveConflict ) )
			ResolveFile( app, key, file );
		bConflict |= file.m_eSyncState == k_ERemoteFileSyncStateConflict;
	} );

	// A game's files belong together, so one conflict holds back all of them.
	if ( !bConflict )
		YieldingForEachFile(
			app, [&]( const RemoteFileCacheKey_t &key, RemoteFileCacheData_t &file ) { QueueFile( app, key, file ); } );
	ReportEvaluation( app, bConflict );
}

// Lets the chosen side win for every file that is not in sync, whether it is in conflict or not.
void CClientJobRemoteStorageSync::ResolveFile( const App_t &app, const RemoteFileCacheKey_t &key, RemoteFileCacheData_t &file )
{
	if ( file.m_eSyncState == k_ERemoteFileSyncStateInSync )
		return;

	const bool bUseLocal = app.BHas( k_EAppSyncCommandUpload );
	const char *pchFile = key.m_sFileName.Get(), *pchUseLocal = PchNameFromBool( bUseLocal );
	CloudLog(
		"[AppID %u] Resolving file %s from state %d, bUseLocal = %s", app.m_nAppID, pchFile, file.m_eSyncState, pchUseLocal );

	if ( !bUseLocal )
	{
		const bool bInCloud = m_mapCloudFiles.HasElement( key );
		file.m_eSyncState = bInCloud ? k_ERemoteFileSyncStateNeedsDownload : k_ERemoteFileSyncStateInSync;
		file.m_ePersistState = bInCloud ? k_ERemoteFilePersistStatePersisted : k_ERemoteFilePersistStateForgotten;
		file.m_unPlatformsToSync = file.m_unRemotePlatformsToSync;
		if ( !bInCloud )
			CloudLog( "[AppID %u] File %s does not exist remotely and bUseLocal = %s. Setting local version forgotten instead",
				app.m_nAppID, pchFile, pchUseLocal );
		return;
	}

	// The upload replaces the copy that is listed now, and must get a later time stamp than that one.
	file.m_RemoteTimeStamp = m_mapCloudFiles.FindOrDefault( key, file.m_RemoteTimeStamp );
	const bool bDeletedElsewhere = file.BDeleted() && file.m_eSyncState == k_ERemoteFileSyncStateNeedsDownload;
	file.m_eSyncState = k_ERemoteFileSyncStateNeedsUpload;

	if ( m_storage.BIsOnDisk( key ) )
	{
		if ( bDeletedElsewhere )
			file.m_ePersistState = k_ERemoteFilePersistStatePersisted;
		return;
	}

	// The client resolves its own conflicts unasked, so there a missing file must not cost the cloud's copy.
	if ( app.m_nAppID != AppId_t( g_AppIDClient.GetInt() ) )
	{
		file.m_ePersistState = k_ERemoteFilePersistStateForgotten;
		return;
	}
	file.m_ePersistState = k_ERemoteFilePersistStatePersisted;
	file.m_eSyncState = k_ERemoteFileSyncStateNeedsDownload;
	CloudLog( "[AppID %u] File %s is not on disk and bUseLocal = %s. Using remote version instead", app.m_nAppID, pchFile,
		pchUseLocal );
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
