// Write streams. The file changes only when its stream is closed. A game that dies while it saves leaves the old save, and the
// next synchronization does not replace the cloud's copy by half a file.

#include "clientdll/cloud/userremotestorage.h"

#include "clientdll/cloud/cloudlog.h"
#include "clientdll/engine/tavokengine.h"
#include "common/ids/gid.h"
#include "core1/fileio.h"
#include "core1/filereplacement.h"
#include "core1/validate.h"

#include <memory>

struct CUserRemoteStorage::CFileWriteStreamRequest
{
	// A chunk that fails is taken back, so the file holds exactly the accepted chunks.
	bool BAppend( const void *pvData, uint32 cubData )
	{
		const int fd = m_file.GetDescriptor();
		if ( lseek( fd, m_cubWritten, SEEK_SET ) < 0 || !BWriteWholeToDescriptor( fd, pvData, cubData ) )
		{
			std::ignore = ftruncate( fd, m_cubWritten );
			return false;
		}
		m_sha1.Update( static_cast< const uint8 * >( pvData ), cubData );
		m_cubWritten += cubData;
		return true;
	}

	void Validate( CValidator &validator, const char *pchName )
	{
		CValidateScope scope( validator, "CFileWriteStreamRequest", this, pchName );
		ValidateOwned( m_key, m_sPath );
	}

	RemoteFileCacheKey_t m_key;  // with the caller's app id
	CUtlString m_sPath;
	HTavokPipe m_hPipe;
	CFileReplacement m_file;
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
	std::unique_ptr< CFileWriteStreamRequest > pStream(
		new CFileWriteStreamRequest{ key, sPath, GTavokEngine().GetCurrentServerPipe(), CFileReplacement( sPath ) } );
	if ( !pStream->m_file.BIsOpen() )
		return k_GIDNil;

	const FileWriteStreamHandle_t hStream = GenerateGID();
	m_mapFileWriteStreamRequests.Insert( hStream, pStream.release() );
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
	if ( !bWithinLimit || !pStream->m_file.BCommit() )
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
	return k_EResultOK;
}

template < class TMatch >
void CUserRemoteStorage::CancelStreams( TMatch BMatches )
{
	for ( int i : m_mapFileWriteStreamRequests.Indices() )
	{
		CFileWriteStreamRequest *pStream = m_mapFileWriteStreamRequests.Element( i );
		if ( !BMatches( *pStream ) )
			continue;

		m_mapFileWriteStreamRequests.RemoveAt( i );
		delete pStream;
	}
}

void CUserRemoteStorage::CancelFileWriteStreams( AppId_t nAppID )
{
	CancelStreams( [=]( const auto &stream ) { return nAppID == k_uAppIdInvalid || stream.m_key.m_nAppID == nAppID; } );
}

void CUserRemoteStorage::OnPipeReleased( HTavokPipe hPipe )
{
	CancelStreams( [=]( const auto &stream ) { return stream.m_hPipe == hPipe; } );
}

bool CUserRemoteStorage::BIsStreamOpen( const RemoteFileCacheKey_t &key )
{
	CUtlString sPath;
	if ( m_mapFileWriteStreamRequests.IsEmpty() || !BResolvePath( key, &sPath ) )
		return false;

	for ( const auto &[hStream, pStream] : m_mapFileWriteStreamRequests )
	{
		if ( pStream->m_sPath == sPath )
			return true;
	}
	return false;
}

void CUserRemoteStorage::ValidateStreams( CValidator &validator )
{
	ValidateOwned( m_mapFileWriteStreamRequests );
	for ( auto &[hStream, pStream] : m_mapFileWriteStreamRequests )
		ValidateOwned( pStream );
}
