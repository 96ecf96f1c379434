// Write streams. They write in place, because a second copy would double the room that a large save needs.

#include "clientdll/cloud/userremotestorage.h"

#include "clientdll/cloud/cloudlog.h"
#include "clientdll/engine/tavokengine.h"
#include "common/ids/gid.h"
#include "core1/filedescriptor.h"
#include "core1/fileio.h"
#include "core1/pathmatch.h"
#include "core1/validateptr.h"

#include <fcntl.h>
#include <memory>

struct CUserRemoteStorage::CFileWriteStreamRequest
{
	// A chunk that fails is taken back, so the file holds exactly the accepted chunks.
	bool BAppend( const void *pvData, uint32 cubData )
	{
		if ( lseek( m_file.Get(), m_cubWritten, SEEK_SET ) < 0 || !BWriteWholeToDescriptor( m_file.Get(), pvData, cubData ) )
		{
			std::ignore = ftruncate( m_file.Get(), m_cubWritten );
			return false;
		}
		m_sha1.Update( static_cast< const uint8 * >( pvData ), cubData );
		m_cubWritten += cubData;
		return true;
	}

	void Validate( CValidator &validator, const char *pchName )
	{
		CValidateScope scope( validator, "CFileWriteStreamRequest", this, pchName );
		ValidateObj( m_key );
		ValidateObj( m_sPath );
	}

	RemoteFileCacheKey_t m_key;  // with the caller's app id
	CUtlString m_sPath;
	HTavokPipe m_hPipe;
	CFileDescriptor m_file;
	CSHA1 m_sha1 = {};
	int64 m_cubWritten = 0;
};

CUserRemoteStorage::CFileWriteStreamRequest *CUserRemoteStorage::FindStream(
	FileWriteStreamHandle_t hStream, const char *pchMethod )
{
	CFileWriteStreamRequest *pStream = m_mapFileWriteStreamRequests.FindOrDefault( hStream );
	if ( !pStream )
		WarnGame( "CUserRemoteStorage::%s( %llu ) - No file write stream found\n", pchMethod, hStream );
	return pStream;
}

FileWriteStreamHandle_t CUserRemoteStorage::FileWriteStreamOpen(
	AppId_t nAppID, ERemoteStorageFileRoot eRoot, const char *pchFile )
{
	if ( !BResolveCallingApp( &nAppID ) )
		return k_GIDNil;

	const RemoteFileCacheKey_t key{ nAppID, eRoot, pchFile };
	CUtlString sPath;
	if ( !BCheckName( key.m_sFileName, pchFile, __func__ ) || !BResolvePath( key, &sPath ) ||
		!BCheckFileCount( key, pchFile, __func__ ) || !BCheckNotSyncing( GetRemoteFileCacheData( key ), pchFile, __func__ ) )
		return k_GIDNil;

	BCreateParentDirectories( sPath );
	const int fd = PathMatchOpen( sPath, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, S_IRUSR | S_IWUSR );
	if ( fd < 0 )
		return k_GIDNil;

	const FileWriteStreamHandle_t hStream = GenerateGID();
	m_mapFileWriteStreamRequests.Insert(
		hStream, new CFileWriteStreamRequest{ key, sPath, GTavokEngine().GetCurrentServerPipe(), CFileDescriptor( fd ) } );
	return hStream;
}

EResult CUserRemoteStorage::FileWriteStreamWriteChunk( FileWriteStreamHandle_t hStream, const void *pvData, int32 cubData )
{
	CFileWriteStreamRequest *pStream = FindStream( hStream, __func__ );
	if ( !pStream )
		return k_EResultFileNotFound;

	const char *pchFile = pStream->m_key.m_sFileName.Get();
	if ( !BCheckQuota( pStream->m_key, pStream->m_cubWritten + cubData, cubData, pchFile, __func__ ) )
	{
		FileWriteStreamCancel( hStream );
		return k_EResultLimitExceeded;
	}
	if ( pStream->BAppend( pvData, cubData ) )
		return k_EResultOK;

	WarnGame( "CUserRemoteStorage::FileWriteStreamWriteChunk( %s ) - Failed to write file to disk\n", pchFile );
	return k_EResultFail;
}

EResult CUserRemoteStorage::FileWriteStreamClose( FileWriteStreamHandle_t hStream )
{
	CFileWriteStreamRequest *pStream = FindStream( hStream, __func__ );
	if ( !pStream )
		return k_EResultFileNotFound;

	const bool bWithinLimit = BCheckFileCount( pStream->m_key, pStream->m_key.m_sFileName.Get(), __func__ );
	if ( !bWithinLimit || !pStream->m_file.BClose() )
	{
		FileWriteStreamCancel( hStream );
		return bWithinLimit ? k_EResultIOFailure : k_EResultLimitExceeded;
	}

	RecordLocalWrite( pStream->m_key, pStream->m_sPath, pStream->m_cubWritten, FinishDigest( pStream->m_sha1 ) );
	m_mapFileWriteStreamRequests.Remove( hStream );
	delete pStream;
	return k_EResultOK;
}

EResult CUserRemoteStorage::FileWriteStreamCancel( FileWriteStreamHandle_t hStream )
{
	const std::unique_ptr< CFileWriteStreamRequest > pStream( FindStream( hStream, __func__ ) );
	if ( !pStream )
		return k_EResultFileNotFound;

	m_mapFileWriteStreamRequests.Remove( hStream );
	DeleteLocalFile( pStream->m_key );
	return k_EResultOK;
}

void CUserRemoteStorage::CancelFileWriteStreams( AppId_t nAppID )
{
	for ( int i : m_mapFileWriteStreamRequests.Indices() )
	{
		CFileWriteStreamRequest *pStream = m_mapFileWriteStreamRequests.Element( i );
		if ( nAppID != k_uAppIdInvalid && pStream->m_key.m_nAppID != nAppID )
			continue;

		m_mapFileWriteStreamRequests.RemoveAt( i );
		delete pStream;
	}
}

// A game that has crashed leaves its streams behind.
bool CUserRemoteStorage::BIsStreamOpen( const RemoteFileCacheKey_t &key )
{
	CUtlString sPath;
	if ( m_mapFileWriteStreamRequests.IsEmpty() || !BResolvePath( key, &sPath ) )
		return false;

	for ( const auto &[hStream, pStream] : m_mapFileWriteStreamRequests )
	{
		if ( pStream->m_sPath == sPath && GTavokEngine().GetServerPipe( pStream->m_hPipe ) )
			return true;
	}
	return false;
}

void CUserRemoteStorage::ValidateStreams( CValidator &validator )
{
	ValidateObj( m_mapFileWriteStreamRequests );
	for ( auto &[hStream, pStream] : m_mapFileWriteStreamRequests )
		ValidatePtr( pStream );
}
