// Loading an app's records and checking them against the disk. Both steps run on a work thread, on a copy of the records.

#include "clientdll/cloud/ClientJobRemoteStorageSync.h"

#include "common/jobs/jobthread.h"
#include "core1/pathmatch.h"

#include <memory>

namespace
{
struct RemoteFileCacheDataInfo_t
{
	void ThreadReadRemoteCacheFile( bool bLoaded );
	void ThreadValidateRemoteCache();
	bool BValidateFile( RemoteFileCacheData_t *pFile ) const;
	void ResolveRoots( CUserRemoteStorage &storage, AppId_t nAppID );

	AppId_t m_nStorageAppID = k_uAppIdInvalid;
	CUtlString m_sCacheFilePath;
	CUtlString m_rgsRootPaths[k_ERemoteStorageFileRootMax];  // each ends with a slash; empty if unresolved
	bool m_bFileListReceived = false;
	int64 m_cSecServerAhead = 0;

	CRemoteFileList m_filesBefore;  // from memory, or from the cache file
	CRemoteFileList m_filesFound;   // m_filesBefore and the files that the folder scan found; empty without a scan
	CRemoteFileList m_filesAfter;
	bool m_bChanged = false;
};

// Without a cache file, the folder may not belong to this app, so it is not scanned. If the records have been loaded already,
// the records in memory are used, and not those of the file.
void RemoteFileCacheDataInfo_t::ThreadReadRemoteCacheFile( bool bLoaded )
{
	AssertAs( m_nStorageAppID != k_uAppIdInvalid, "unAppIDRedirect != k_uAppIdInvalid" );
	CRemoteFileList files;
	if ( !files.BReadFile( m_nStorageAppID, m_sCacheFilePath ) )
		return;

	if ( !bLoaded )
		m_filesBefore = std::move( files );
	m_filesFound = m_filesBefore.MakeCopy();
	m_filesFound.ScanDefaultRootForUnknownFiles( m_nStorageAppID, m_rgsRootPaths[k_ERemoteStorageFileRootDefault] );
}

void RemoteFileCacheDataInfo_t::ResolveRoots( CUserRemoteStorage &storage, AppId_t nAppID )
{
	bool rgbTried[k_ERemoteStorageFileRootMax] = {};
	for ( const RemoteFileCacheData_t &file : m_filesBefore )
	{
		const ERemoteStorageFileRoot eRoot = file.m_eFileRoot;
		AssertAs( BIsUsableFileRoot( eRoot ), "data.m_eFileRoot >= 0 && data.m_eFileRoot < k_ERemoteStorageFileRootMax" );
		if ( BIsUsableFileRoot( eRoot ) && !std::exchange( rgbTried[eRoot], true ) )
			storage.BResolvePath( nAppID, eRoot, "", &m_rgsRootPaths[eRoot] );
	}
}

void RemoteFileCacheDataInfo_t::ThreadValidateRemoteCache()
{
	m_bChanged = m_filesFound.Count() > m_filesBefore.Count();
	for ( const RemoteFileCacheData_t &listed : m_bChanged ? m_filesFound : m_filesBefore )
	{
		RemoteFileCacheData_t file = listed;
		const bool bKeep = BValidateFile( &file );
		m_bChanged |= !bKeep || file != listed;
		if ( bKeep )
			m_filesAfter.AddIfAbsent( std::move( file ) );
	}
}

// A file whose root does not exist on this machine stays as it is.
bool RemoteFileCacheDataInfo_t::BValidateFile( RemoteFileCacheData_t *pFile ) const
{
	if ( !BIsUsableFileRoot( pFile->m_eFileRoot ) || m_rgsRootPaths[pFile->m_eFileRoot].IsEmpty() )
		return true;

	const CUtlStringBuilder sPath( "%s%s", m_rgsRootPaths[pFile->m_eFileRoot].Get(), pFile->m_sFileName.Get() );
	return ::BValidateFile( pFile, sPath, true, m_bFileListReceived, m_cSecServerAhead );
}
}  // namespace

void CClientJobRemoteStorageSync::YieldingLoadRemoteCache( AppId_t nAppID )
{
	if ( m_storage.BIsConsole() )
	{
		m_storage.GetOrCreateAppData( nAppID );
		return;
	}

	// On the heap, because another thread must not use the job's stack.
	CJobLocal< std::unique_ptr< RemoteFileCacheDataInfo_t > > pOwnedInfo( new RemoteFileCacheDataInfo_t );
	RemoteFileCacheDataInfo_t *pInfo = pOwnedInfo->get(), &info = *pInfo;

	const RemoteFileAppData_t *pLoaded = m_storage.GetAppData( nAppID );
	const bool bLoaded = pLoaded != NULL;
	if ( pLoaded )
	{
		info.m_filesBefore = pLoaded->m_files.MakeCopy();
		info.m_bFileListReceived = pLoaded->m_bFileListReceived;
	}
	if ( !pLoaded || !pLoaded->m_bFolderScanned )
	{
		info.m_nStorageAppID = m_storage.GetRemoteStorageAppID( nAppID );
		info.m_sCacheFilePath = m_storage.GetRemoteCacheFilePath( nAppID );
		m_storage.BResolvePath(
			nAppID, k_ERemoteStorageFileRootDefault, "", &info.m_rgsRootPaths[k_ERemoteStorageFileRootDefault] );
		std::ignore = BYieldingRunOnThread( [=] { return pInfo->ThreadReadRemoteCacheFile( bLoaded ), true; } );
	}

	info.ResolveRoots( m_storage, nAppID );
	info.m_cSecServerAhead = m_storage.CSecServerAhead();
	std::ignore = BYieldingRunOnThread( [=] { return pInfo->ThreadValidateRemoteCache(), true; } );

	// A file operation during the waits may have changed records, or have loaded the cache file itself.
	RemoteFileAppData_t *pAppData = m_storage.GetAppData( nAppID );
	if ( !pAppData )
		m_storage.GetOrCreateAppData( nAppID ).m_files = std::move( info.m_filesAfter );
	else if ( info.m_bChanged )
		pAppData->m_files.ApplyChanges( info.m_filesBefore, info.m_filesAfter );
	m_storage.GetOrCreateAppData( nAppID ).m_bFolderScanned = true;
}
