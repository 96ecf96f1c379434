// The operations on single files. pchFile is the name as the caller gave it and pchMethod the operation's, both for warnings.

#include "clientdll/cloud/userremotestorage.h"

#include "clientdll/cloud/cloudlog.h"
#include "clientdll/engine/tavokengine.h"
#include "core1/fileio.h"
#include "core1/pathmatch.h"
#include "core1/utlbuffer.h"
#include "public/rtime.h"

static void WarnFailed( const char *pchMethod, const char *pchFile, const char *pchReason )
{
	WarnGame( "CUserRemoteStorage::%s( %s ) failed, %s\n", pchMethod, pchFile ? pchFile : "", pchReason );
}

bool CUserRemoteStorage::BCheckName( const CRemoteStorageFilename &name, const char *pchFile, const char *pchMethod )
{
	if ( !name.BHasValidChars() )
		WarnFailed( pchMethod, pchFile, "the following characters cannot be in the filename: *:\"<>|" );
	else if ( !name.BHasValidPath() )
		WarnFailed( pchMethod, pchFile, "file is not under the root" );
	else if ( !name.IsValid() )
		WarnFailed( pchMethod, pchFile, "invalid filename" );
	return name.IsValid();
}

// Whether the file may have cubFile bytes in place of what it has now.
bool CUserRemoteStorage::BCheckQuota(
	const RemoteFileCacheKey_t &key, int64 cubFile, int32 cubToReport, const char *pchFile, const char *pchMethod )
{
	int32 cubTotal;
	int64 cubAllowed;
	GetQuotaInternal( key.m_nAppID, &cubTotal, &cubAllowed );
	if ( const RemoteFileCacheData_t *pFile = GetRemoteFileCacheData( key ) )
		cubAllowed += pFile->CubQuotaUsed();
	if ( cubFile <= cubAllowed )
		return true;

	WarnGame( "CUserRemoteStorage::%s( %s ) - Quota exceeded, only %d bytes available for file, tried to write %d\n", pchMethod,
		pchFile, int32( cubAllowed ), cubToReport );
	return false;
}

bool CUserRemoteStorage::BCheckFileCount( const RemoteFileCacheKey_t &key, const char *pchFile, const char *pchMethod )
{
	const RemoteFileCacheData_t *pFile = GetRemoteFileCacheData( key );
	const int cFiles = GetFileCount( key.m_nAppID, false ) + ( !pFile || pFile->BDeleted() );
	int64 cMaxFiles;
	GetCloudSetting( key.m_nAppID, "ufs/maxnumfiles", &cMaxFiles );
	if ( cFiles <= cMaxFiles )
		return true;

	WarnGame( "CUserRemoteStorage::%s( %s ) - Max files exceeded. Can only store %d files, tried to store %d\n", pchMethod,
		pchFile, int32( cMaxFiles ), cFiles );
	return false;
}

bool CUserRemoteStorage::BCheckNotSyncing( const RemoteFileCacheData_t *pFile, const char *pchFile, const char *pchMethod )
{
	if ( !pFile || !pFile->m_bSyncing )
		return true;

	WarnFailed( pchMethod, pchFile, "synchronizing" );
	return false;
}

// Returns NULL if the file has no record. If pchMethod is given, that also logs an API warning.
RemoteFileCacheData_t *CUserRemoteStorage::FindCallersFile(
	AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile, const char *pchMethod )
{
	if ( !BResolveCallingApp( &nAppID ) )
		return NULL;

	RemoteFileCacheData_t *pFile = GetRemoteFileCacheData( { nAppID, eRoot, pchFile } );
	if ( !pFile && pchMethod )
		WarnGame( "CUserRemoteStorage::%s( %s ) file not found\n", pchMethod, pchFile ? pchFile : "" );
	return pFile;
}

// Returns NULL, after a warning, for a file that is unknown, deleted or being transferred.
RemoteFileCacheData_t *CUserRemoteStorage::FindFileToChange(
	AppId_t *pnAppID, ERemoteStorageFileRoot eRoot, const char *pchFile, const char *pchMethod )
{
	if ( !BResolveCallingApp( pnAppID ) )
		return NULL;

	RemoteFileCacheData_t *pFile = GetRemoteFileCacheData( { *pnAppID, eRoot, pchFile } );
	if ( pFile && !pFile->BDeleted() )
		return BCheckNotSyncing( pFile, pchFile, pchMethod ) ? pFile : NULL;

	WarnFailed( pchMethod, pchFile, "unknown file" );
	return NULL;
}

EResult CUserRemoteStorage::FileWrite(
	AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile, const void *pvData, int32 cubData )
{
	if ( !BResolveCallingApp( &nAppID ) )
		return k_EResultFail;
	return FileWriteInternal( { nAppID, eRoot, pchFile }, pchFile, k_EContentToWrite, pvData, cubData );
}

EResult CUserRemoteStorage::FilePersist( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile )
{
	if ( !BResolveCallingApp( &nAppID ) )
		return k_EResultInvalidParameter;

	const RemoteFileCacheKey_t key{ nAppID, eRoot, pchFile };
	if ( BIsConsole() && !BIsScreenshotsAppID( nAppID ) )
		return FileWriteInternal( key, pchFile, k_EContentSized, NULL, 0 );
	if ( !BCheckName( key.m_sFileName, pchFile, "FileWrite" ) )
		return k_EResultInvalidParameter;

	// Reading anything but a regular file, or a huge one, could block the main loop.
	CUtlString sPath;
	CUtlBuffer bufFile;
	const int64 cubFile = BResolvePath( key, &sPath ) ? GetFileSizeByPath( sPath ) : -1;
	if ( cubFile > k_cubMaxFileWrite )
		return FileWriteInternal( key, pchFile, k_EContentRead, NULL, std::min< int64 >( cubFile, UINT32_MAX ) );
	if ( cubFile < 0 || !BLoadFileIntoBuffer( sPath, bufFile, false ) )
		return k_EResultFail;
	return FileWriteInternal( key, pchFile, k_EContentRead, bufFile.Base(), bufFile.TellPut() );
}

EResult CUserRemoteStorage::FileTouch( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile, bool bCreateRecord )
{
	if ( !BResolveCallingApp( &nAppID ) )
		return k_EResultInvalidParameter;

	const RemoteFileCacheKey_t key{ nAppID, eRoot, pchFile };
	CUtlString sPath;
	if ( !BCheckName( key.m_sFileName, pchFile, "FileWrite" ) || !BResolvePath( key, &sPath ) )
		return k_EResultInvalidParameter;

	const RemoteFileCacheData_t *pFile = GetRemoteFileCacheData( key );
	if ( !BCheckNotSyncing( pFile, pchFile, "FileWrite" ) )
		return k_EResultBusy;
	if ( pFile || bCreateRecord )
		RecordLocalWrite( key, sPath, 0, CSHA() );
	return k_EResultOK;
}

EResult CUserRemoteStorage::FileWriteInternal(
	const RemoteFileCacheKey_t &key, const char *pchFile, EContentSource eSource, const void *pvData, uint32 cubData )
{
	constexpr char k_szMethod[] = "FileWrite";
	if ( cubData > k_cubMaxFileWrite )
	{
		WarnFailed( k_szMethod, pchFile,
			CFormatBuffer< 80 >( "cubData (%u) is larger than the maximum allowed (%u)", cubData, k_cubMaxFileWrite ) );
		return k_EResultInvalidParameter;
	}

	CUtlString sPath;
	if ( !BCheckName( key.m_sFileName, pchFile, k_szMethod ) || !BResolvePath( key, &sPath ) )
		return k_EResultInvalidParameter;

	const RemoteFileCacheData_t *pFile = GetRemoteFileCacheData( key );
	CSHA sha;
	if ( eSource == k_EContentSized )
	{
		cubData = std::clamp< int64 >( GetFileSizeByPath( sPath ), 0, UINT32_MAX );
	}
	else if ( !pvData || cubData == 0 )
	{
		WarnFailed( k_szMethod, pchFile, "can't write 0 length file" );
		return k_EResultInvalidParameter;
	}
	else
	{
		sha = ComputeCloudFileDigest( pvData, cubData );
		struct stat status;
		if ( pFile && pFile->BPersisted() && pFile->m_shaFile == sha && PathMatchStat( sPath, &status ) == 0 &&
			pFile->BDescribes( status ) )
			return k_EResultOK;
	}

	if ( !BCheckQuota( key, cubData, cubData, pchFile, k_szMethod ) || !BCheckFileCount( key, pchFile, k_szMethod ) )
		return k_EResultLimitExceeded;
	if ( !BCheckNotSyncing( pFile, pchFile, k_szMethod ) )
		return k_EResultBusy;

	if ( eSource == k_EContentToWrite )
	{
		CUtlBuffer bufData;
		bufData.SetExternalBuffer( const_cast< void * >( pvData ), cubData, cubData );
		if ( !BReplaceCloudFile( bufData, sPath ) )
		{
			WarnGame( "CUserRemoteStorage::FileWrite( %s ) failed to write file to disk\n", pchFile );
			return k_EResultIOFailure;
		}
	}

	RecordLocalWrite( key, sPath, cubData, sha );
	return k_EResultOK;
}

// The file at pchPath has new content, and is to be kept in the cloud.
void CUserRemoteStorage::RecordLocalWrite( const RemoteFileCacheKey_t &key, const char *pchPath, uint32 cubFile, const CSHA &sha )
{
	// The cache file need not be written if the next load will notice the change: that takes a persisted file with another
	// size or time, or one that needs an upload anyway.
	const int64 timeModified = GetFileModificationTime( pchPath );
	const RemoteFileCacheData_t *pFormer = GetRemoteFileCacheData( key );
	const bool bLoadWillNotice = pFormer && pFormer->BPersisted() &&
		( pFormer->m_unFileSize != cubFile || pFormer->m_LocalTimeStamp != timeModified ||
			pFormer->m_eSyncState == k_ERemoteFileSyncStateNeedsUpload );

	RemoteFileCacheData_t &file = FindOrAddRecord( key );
	file.m_LocalTimeStamp = timeModified;
	file.m_TimeStamp = file.m_LocalTimeStamp + CSecServerAhead();
	file.m_unFileSize = cubFile;
	file.m_shaFile = sha;
	file.MarkFileChangedLocally( k_ERemoteFilePersistStatePersisted );
	if ( !bLoadWillNotice )
		WriteRemoteCacheFile( key.m_nAppID );
}

int32 CUserRemoteStorage::FileRead(
	AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile, void *pvData, int32 cubData )
{
	if ( !BResolveCallingApp( &nAppID ) )
		return 0;

	const RemoteFileCacheKey_t key{ nAppID, eRoot, pchFile };
	CUtlString sPath;
	if ( !BResolvePath( key, &sPath ) )
		return 0;

	const RemoteFileCacheData_t *pRemoteFile = GetRemoteFileCacheData( key );
	if ( !pRemoteFile )
		WarnFailed( "FileRead", pchFile, "unknown file" );
	if ( !pRemoteFile || ( pRemoteFile->BCloudIsNewer() && !BCheckNotSyncing( pRemoteFile, pchFile, "FileRead" ) ) )
		return 0;

	CUtlBuffer buf;
	if ( !BLoadFileIntoBuffer( sPath, buf, false ) )
	{
		WarnFailed( "FileRead", pchFile, "couldn't find file on disk" );
		return 0;
	}
	if ( buf.TellPut() > cubData )
	{
		WarnGame( "CUserRemoteStorage::FileRead( %s ) failed, %d byte buffer passed in is too small for %d byte file", pchFile,
			cubData, buf.TellPut() );
		return 0;
	}

	AssertAs( uint32( buf.TellPut() ) == pRemoteFile->m_unFileSize, "buf.TellPut() == (int)pRemoteFile->m_unFileSize" );
	std::copy_n( static_cast< const uint8 * >( buf.Base() ), buf.TellPut(), static_cast< uint8 * >( pvData ) );
	return buf.TellPut();
}

bool CUserRemoteStorage::FileForget( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile )
{
	RemoteFileCacheData_t *pFile = FindFileToChange( &nAppID, eRoot, pchFile, "FileForget" );
	if ( !pFile || pFile->BForgotten() )
		return pFile != NULL;

	pFile->MarkFileChangedLocally( k_ERemoteFilePersistStateForgotten );
	WriteRemoteCacheFile( nAppID );
	return true;
}

bool CUserRemoteStorage::FileDelete( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile )
{
	RemoteFileCacheData_t *pFile = FindFileToChange( &nAppID, eRoot, pchFile, "FileDelete" );
	if ( !pFile )
		return false;

	const RemoteFileCacheKey_t key{ nAppID, eRoot, pchFile };
	if ( !DeleteLocalFile( key ) )
	{
		WarnFailed( "FileDelete", pchFile, "could not find file on disk" );
		return false;
	}

	if ( pFile->BKeptHere() )
	{
		RemoveRemoteFileCacheData( key );
	}
	else
	{
		pFile->m_LocalTimeStamp = 0;
		pFile->MarkFileChangedLocally( k_ERemoteFilePersistStateDeleted );
	}
	WriteRemoteCacheFile( nAppID );
	return true;
}

bool CUserRemoteStorage::FileFetch( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile )
{
	RemoteFileCacheData_t *pFile = FindCallersFile( nAppID, eRoot, pchFile );
	if ( !pFile || pFile->m_bSyncing )
		return false;

	pFile->m_eSyncState = k_ERemoteFileSyncStateNeedsDownload;
	return true;
}

bool CUserRemoteStorage::SetSyncPlatforms( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile, int32 nPlatforms )
{
	RemoteFileCacheData_t *pFile = FindFileToChange( &nAppID, eRoot, pchFile, "SetSyncPlatforms" );
	if ( !pFile )
		return false;
	if ( pFile->BCloudIsNewer() )
	{
		WarnFailed( "SetSyncPlatforms", pchFile, "must sync remote changes before setting platform state" );
		return false;
	}

	if ( std::exchange( pFile->m_unPlatformsToSync, nPlatforms ) != uint32( nPlatforms ) )
	{
		pFile->MarkFileChangedLocally( pFile->m_ePersistState );
		WriteRemoteCacheFile( nAppID );  // the next load could not notice this change
	}
	return true;
}

bool CUserRemoteStorage::FileExists( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile )
{
	const RemoteFileCacheData_t *pFile = FindCallersFile( nAppID, eRoot, pchFile );
	return pFile && !pFile->BDeleted();
}

bool CUserRemoteStorage::FilePersisted( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile )
{
	const RemoteFileCacheData_t *pFile = FindCallersFile( nAppID, eRoot, pchFile );
	return pFile && pFile->BPersisted();
}

int32 CUserRemoteStorage::GetFileSize( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile )
{
	const RemoteFileCacheData_t *pFile = FindCallersFile( nAppID, eRoot, pchFile, "GetFileSize" );
	return pFile ? pFile->m_unFileSize : 0;
}

int64 CUserRemoteStorage::GetFileTimestamp( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile )
{
	const RemoteFileCacheData_t *pFile = FindCallersFile( nAppID, eRoot, pchFile, "GetFileTimestamp" );
	return pFile ? pFile->m_TimeStamp : 0;
}

uint32 CUserRemoteStorage::GetSyncPlatforms( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile )
{
	const RemoteFileCacheData_t *pFile = FindCallersFile( nAppID, eRoot, pchFile, "GetSyncPlatforms" );
	return pFile ? pFile->m_unPlatformsToSync : 0;
}

ERemoteFileSyncState CUserRemoteStorage::EGetFileSyncState( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile )
{
	const RemoteFileCacheData_t *pFile = FindCallersFile( nAppID, eRoot, pchFile );
	return pFile ? pFile->m_eSyncState : k_ERemoteFileSyncStateInvalid;
}

bool CUserRemoteStorage::BIsFileSyncing( AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile )
{
	const RemoteFileCacheData_t *pFile = FindCallersFile( nAppID, eRoot, pchFile );
	return pFile && pFile->m_bSyncing;
}

static bool BIsListed( const RemoteFileCacheData_t &file, bool bDefaultRootOnly )
{
	return !file.BDeleted() && ( !bDefaultRootOnly || file.m_eFileRoot == k_ERemoteStorageFileRootDefault );
}

int32 CUserRemoteStorage::GetFileCount( AppId_t nAppID, bool bDefaultRootOnly )
{
	const RemoteFileAppData_t *pAppData = BResolveCallingApp( &nAppID ) ? LoadAppData( nAppID ) : NULL;
	if ( !pAppData )
		return 0;
	return std::ranges::count_if( pAppData->m_files, [=]( const auto &file ) { return BIsListed( file, bDefaultRootOnly ); } );
}

const char *CUserRemoteStorage::GetFileNameAndSize(
	AppId_t nAppID, int32 iFile, ERemoteStorageFileRoot *peRoot, int32 *pcubFile, bool bDefaultRootOnly )
{
	if ( !BResolveCallingApp( &nAppID ) )
		return "";

	*peRoot = k_ERemoteStorageFileRootInvalid;
	*pcubFile = 0;
	const RemoteFileAppData_t *pAppData = LoadAppData( nAppID );
	if ( !pAppData )
		return "";

	int iListed = 0;
	for ( const RemoteFileCacheData_t &file : pAppData->m_files )
	{
		if ( BIsListed( file, bDefaultRootOnly ) && iListed++ == iFile )
		{
			*peRoot = file.m_eFileRoot;
			*pcubFile = file.m_unFileSize;
			return file.m_sFileName.Get();
		}
	}
	WarnGame( "CUserRemoteStorage::GetFileNameAndSize( %d ) failed, invalid index\n", iFile );
	return "";
}
