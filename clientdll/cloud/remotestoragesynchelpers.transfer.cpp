// Downloading and uploading one file. A message is lost unless the job is waiting for it, so nothing here may wait for
// anything else between a request and the last message that answers it.

#include "clientdll/cloud/remotestoragesynchelpers.h"

#include "clientdll/cloud/cloudlog.h"
#include "clientdll/cloud/userremotestorage.h"
#include "clientdll/engine/tavokengine.h"
#include "common/jobs/jobthread.h"
#include "common/messages/msgprotobuf.h"
#include "common/zip/zipbuffer.h"
#include "core1/fileio.h"
#include "core1/pathmatch.h"
#include "tavokmessages_clientserver.pb.h"

static constexpr uint32 k_cubUploadChunk = 10240;
static constexpr uint32 k_cChunksPerHeartbeat = 12;

void CRemoteStorageSyncHelpers::ReportProgress( uint32 cubChunk, uint32 cubRaw, uint32 cubTransfer )
{
	if ( m_pProgressCallback )
		m_pProgressCallback->OnFileProgress( m_KeyCurrentFile.m_sFileName.Get(), cubChunk, cubRaw, cubTransfer );
}

// The step may use this object without a reference, because a job is not deleted while a thread runs its work.
void CRemoteStorageSyncHelpers::YieldingRunFileStep( auto fnStep )
{
	m_eThreadedFileResult = k_EThreadedFileOK;
	m_bThreadStepRunning = true;
	std::ignore = BYieldingRunOnThread( [fnStep] { return fnStep(), true; } );
	m_bThreadStepRunning = false;
}

// The console's records do not describe the disk.
bool CRemoteStorageSyncHelpers::BChangedOnDisk( const RemoteFileCacheData_t &file, const char *pchPath ) const
{
	struct stat status;
	return !Storage().BIsConsole() && PathMatchStat( pchPath, &status ) == 0 && !file.BDescribes( status );
}

EResult CRemoteStorageSyncHelpers::EYieldingDownloadFile( const RemoteFileCacheKey_t &key )
{
	if ( !BBeginFileOperation( key ) )
		return k_EResultInvalidParameter;
	if ( !Storage().BResolvePath( key, &m_sLocalPath ) )
	{
		Msg( "Failed to resolve path before download\n" );
		return k_EResultIOFailure;
	}

	CJobLocal< CProtoBufMsg< CMsgClientUFSDownloadRequest > > msgRequest( k_EMsgClientUFSDownloadRequest );
	CJobLocal< CProtoBufMsg< CMsgClientUFSDownloadResponse > > msgResponse;
	msgRequest->Body().set_app_id( key.m_nAppID );
	msgRequest->Body().set_file_name( GetRootedFileName().Get() );
	if ( !BYieldingAsk( *msgRequest, *msgResponse, k_EMsgClientUFSDownloadResponse ) )
		return k_EResultTimeout;

	const CMsgClientUFSDownloadResponse &response = msgResponse->Body();

	// The server need not keep the trace of a deletion, which the cloud's list may still show.
	const bool bNoTraceOfDeletion = response.eresult() == k_EResultFileNotFound && m_FileAtStart.BDeleted();
	if ( response.eresult() != k_EResultOK && !bNoTraceOfDeletion )
		return EResult( response.eresult() );

	// The response says whether the file is deleted. The record can say otherwise, because the cloud's list may be hours old.
	if ( response.is_explicit_delete() || bNoTraceOfDeletion )
	{
		if ( BChangedOnDisk( m_FileAtStart, m_sLocalPath ) )
			return k_EResultRemoteFileConflict;
		m_FileCacheData.m_ePersistState = k_ERemoteFilePersistStateDeleted;
		Storage().DeleteLocalFile( m_KeyCurrentFile );
		return k_EResultOK;
	}
	m_FileCacheData.m_ePersistState = k_ERemoteFilePersistStatePersisted;

	const EResult eReceived = EYieldingReceiveChunks( response );
	return eReceived == k_EResultOK ? EYieldingStoreDownload( response ) : eReceived;
}

EResult CRemoteStorageSyncHelpers::EYieldingReceiveChunks( const CMsgClientUFSDownloadResponse &response )
{
	ReportProgress( 0, response.raw_file_size(), response.file_size() );
	CJobLocal< CProtoBufMsg< CMsgClientUFSFileChunk > > msgChunk;
	const CMsgClientUFSFileChunk &chunk = msgChunk->Body();
	for ( uint32 cubHeld = 0; cubHeld < response.file_size(); cubHeld += chunk.data().size() )
	{
		if ( !BYieldingWaitForReply( *msgChunk, k_EMsgClientUFSDownloadChunk ) )
			return k_EResultTimeout;
		if ( chunk.sha_file().size() != k_cubSHA1Hash || chunk.sha_file() != response.sha_file() ||
			chunk.file_start() != cubHeld || chunk.data().size() > response.file_size() - cubHeld )
			return k_EResultFail;

		m_bufThreadFileBuffer.Put( chunk.data().data(), chunk.data().size() );
		if ( !m_bufThreadFileBuffer.IsValid() )
			return k_EResultFail;
		ReportProgress( chunk.data().size(), response.raw_file_size(), response.file_size() );
	}
	return k_EResultOK;
}

EResult CRemoteStorageSyncHelpers::EYieldingStoreDownload( const CMsgClientUFSDownloadResponse &response )
{
	AssertAsOrReturn( response.sha_file().size() == k_cubSHA1Hash, "Invalid SHA digest size", k_EResultFail );
	m_FileCacheData.m_shaFile = CSHA( reinterpret_cast< const uint8 * >( response.sha_file().data() ) );
	m_FileCacheData.m_unFileSize = response.raw_file_size();
	m_FileCacheData.m_TimeStamp = response.time_stamp();
	m_FileCacheData.m_LocalTimeStamp = response.time_stamp() - Storage().CSecServerAhead();

	YieldingRunFileStep( [this] { ThreadedWriteFile(); } );
	if ( m_eThreadedFileResult == k_EThreadedFileChangedOnDisk )
		return k_EResultRemoteFileConflict;
	if ( m_eThreadedFileResult == k_EThreadedFileDamaged )
		return k_EResultDataCorrupted;

	const bool bWritten = m_eThreadedFileResult == k_EThreadedFileOK;
	AssertMsg( bWritten, "Failed to write file after download (%u)\n", m_eThreadedFileResult );
	return bWritten ? k_EResultOK : k_EResultIOFailure;
}

void CRemoteStorageSyncHelpers::ThreadedWriteFile()
{
	const uint32 cubRaw = m_FileCacheData.m_unFileSize, cubHeld = m_bufThreadFileBuffer.TellPut();
	if ( cubRaw != cubHeld )
	{
		AssertAs( cubRaw > cubHeld, "m_FileCacheData.m_unFileSize > (uint)m_bufThreadFileBuffer.TellPut()" );

		CUtlBuffer bufRaw;
		if ( !bufRaw.EnsureCapacity( cubRaw ) )
		{
			m_eThreadedFileResult = k_EThreadedFileIOFailed;
			return;
		}
		if ( EDecompressBuffer( m_bufThreadFileBuffer.Base(), cubHeld, &bufRaw, cubRaw ) != k_EResultOK ||
			uint32( bufRaw.TellPut() ) != cubRaw )
		{
			m_eThreadedFileResult = k_EThreadedFileDamaged;
			return;
		}
		m_bufThreadFileBuffer.Swap( bufRaw );
	}

	// A console's files have no digest, which is sent as zero bytes.
	if ( m_FileCacheData.m_shaFile != CSHA() &&
		m_FileCacheData.m_shaFile != ComputeCloudFileDigest( m_bufThreadFileBuffer.Base(), m_bufThreadFileBuffer.TellPut() ) )
	{
		m_eThreadedFileResult = k_EThreadedFileDamaged;
		return;
	}

	// Checked last, because this step may have waited for a thread for minutes.
	if ( BChangedOnDisk( m_FileAtStart, m_sLocalPath ) )
		m_eThreadedFileResult = k_EThreadedFileChangedOnDisk;
	else if ( BReplaceCloudFile( m_bufThreadFileBuffer, m_sLocalPath ) )
		BSetFileTime( m_sLocalPath, m_FileCacheData.m_LocalTimeStamp );
	else
		m_eThreadedFileResult = k_EThreadedFileIOFailed;
}

EResult CRemoteStorageSyncHelpers::EYieldingUploadFile(
	const RemoteFileCacheKey_t &key, PFNFileFilter pfnFilter, void *pvContext )
{
	if ( !BBeginFileOperation( key ) )
		return k_EResultInvalidParameter;

	const char *pchFile = m_KeyCurrentFile.m_sFileName.Get();
	if ( !Storage().BResolvePath( key, &m_sLocalPath ) )
	{
		AssertMsg( false, "Failed to resolve path for '%s' for upload\n", pchFile );
		return k_EResultIOFailure;
	}
	const int64 cSecServerAhead = Storage().CSecServerAhead();
	YieldingRunFileStep( [=, this] { ThreadedReadFile( pfnFilter, pvContext, cSecServerAhead ); } );
	if ( m_eThreadedFileResult != k_EThreadedFileOK )
	{
		AssertMsg( false, "Failed to read file '%s' for upload (%u)\n", pchFile, m_eThreadedFileResult );
		return k_EResultIOFailure;
	}

	// Other machines recognize new content by its later time stamp. If the content is the same, the service may keep the old
	// time stamp.
	const bool bNewContent = m_FileCacheData.m_shaFile != m_FileCacheData.m_shaRemote;
	m_FileCacheData.m_TimeStamp = bNewContent ? std::max( m_FileCacheData.m_TimeStamp, m_FileCacheData.m_RemoteTimeStamp + 1 )
											  : m_FileCacheData.m_RemoteTimeStamp;
	m_FileCacheData.m_ePersistState = k_ERemoteFilePersistStatePersisted;

	CJobLocal< CProtoBufMsg< CMsgClientUFSUploadFileRequest > > msgRequest( k_EMsgClientUFSUploadFileRequest );
	CJobLocal< CProtoBufMsg< CMsgClientUFSUploadFileResponse > > msgResponse;
	CMsgClientUFSUploadFileRequest &request = msgRequest->Body();
	request.set_app_id( m_KeyCurrentFile.m_nAppID );
	request.set_file_name( GetRootedFileName().Get() );
	request.set_sha_file( m_FileCacheData.m_shaFile.m_rgubDigest, k_cubSHA1Hash );
	request.set_file_size( m_bufThreadFileBuffer.TellPut() );
	request.set_raw_file_size( m_FileCacheData.m_unFileSize );
	request.set_time_stamp( m_FileCacheData.m_TimeStamp );
	request.set_platforms_to_sync( m_FileCacheData.m_unPlatformsToSync );
	if ( !BYieldingAsk( *msgRequest, *msgResponse, k_EMsgClientUFSUploadFileResponse ) )
		return k_EResultTimeout;
	if ( msgResponse->Body().sha_file() != request.sha_file() )
		return k_EResultFail;

	// "Duplicate" means that the server has this content already.
	const EResult eAnswer = EResult( msgResponse->Body().eresult() );
	if ( eAnswer != k_EResultOK )
		return eAnswer == k_EResultDuplicateRequest ? k_EResultOK : eAnswer;

	const EResult eResult = EYieldingSendChunks( *msgResponse );
	m_cChunksSinceHeartbeat = 0;
	return eResult;
}

void CRemoteStorageSyncHelpers::ThreadedReadFile( PFNFileFilter pfnFilter, void *pvContext, int64 cSecServerAhead )
{
	CUtlBuffer &buf = m_bufThreadFileBuffer;
	const int64 timeModified = GetFileModificationTime( m_sLocalPath );
	if ( !BLoadFileIntoBuffer( m_sLocalPath, buf, false ) )
		m_eThreadedFileResult = k_EThreadedFileIOFailed;
	else if ( pfnFilter && !pfnFilter( buf, pvContext ) )
		m_eThreadedFileResult = k_EThreadedFileFilterRefused;
	if ( m_eThreadedFileResult != k_EThreadedFileOK )
		return;

	// Size and time do not show a second write within one second, and the server refuses a file with a stale digest.
	// Hashing costs a fiftieth of zipping.
	const CSHA sha = ComputeCloudFileDigest( buf.Base(), buf.TellPut() );
	if ( sha != m_FileCacheData.m_shaFile || timeModified != m_FileCacheData.m_LocalTimeStamp )
		m_FileCacheData.m_TimeStamp = timeModified + cSecServerAhead;
	m_FileCacheData.m_shaFile = sha;
	m_FileCacheData.m_unFileSize = buf.TellPut();
	m_FileCacheData.m_LocalTimeStamp = timeModified;

	CUtlBuffer bufZipped;
	if ( buf.TellPut() > 0 && BCompressToZipArchive( buf.Base(), buf.TellPut(), &bufZipped, NULL ) &&
		bufZipped.TellPut() < buf.TellPut() )
		buf.Swap( bufZipped );
}

EResult CRemoteStorageSyncHelpers::EYieldingSendChunks( const IProtoBufMsg &msgResponse )
{
	CJobLocal< CProtoBufMsg< CMsgClientUFSFileChunk > > msgChunk( k_EMsgClientUFSUploadFileChunk, msgResponse );
	CJobLocal< CProtoBufMsg< CMsgClientUFSTransferHeartbeat > > msgHeartbeat;
	msgChunk->Body().set_sha_file( m_FileCacheData.m_shaFile.m_rgubDigest, k_cubSHA1Hash );

	const uint32 cubTotal = m_bufThreadFileBuffer.TellPut();
	ReportProgress( 0, m_FileCacheData.m_unFileSize, cubTotal );
	for ( uint32 cubSent = 0; cubSent < cubTotal; )
	{
		const uint32 cubChunk = std::min( cubTotal - cubSent, k_cubUploadChunk );
		msgChunk->Body().set_file_start( cubSent );
		msgChunk->Body().set_data( static_cast< const uint8 * >( m_bufThreadFileBuffer.Base() ) + cubSent, cubChunk );
		cubSent += cubChunk;

		// The chunk answers the server's job. A heartbeat from that job lists it as waiting for us again.
		GJobCur().RemoveJobDependentOnUs( msgChunk->GetTargetJobID() );

		// The server answers a chunk that names our job. Waiting for that keeps the upload from piling up in memory.
		const bool bAwaitHeartbeat = ++m_cChunksSinceHeartbeat == k_cChunksPerHeartbeat && cubSent < cubTotal;
		msgChunk->SetSourceJobID( bAwaitHeartbeat ? GJobCur().GetJobID() : k_GIDNil );
		if ( !msgChunk->BAsyncSend( m_hConnectionUFS ) )
			return k_EResultTimeout;
		ReportProgress( cubChunk, m_FileCacheData.m_unFileSize, cubTotal );
		if ( !bAwaitHeartbeat )
			continue;

		if ( !BYieldingWaitForReply( *msgHeartbeat, k_EMsgClientUFSTransferHeartbeat ) )
		{
			CloudLog( "[AppID %u] Upload timed out waiting for heartbeat uploading file %s after %d bytes were sent",
				m_KeyCurrentFile.m_nAppID, m_KeyCurrentFile.m_sFileName.Get(), cubSent );
			return k_EResultTimeout;
		}
		m_cChunksSinceHeartbeat = 0;
	}

	CJobLocal< CProtoBufMsg< CMsgClientUFSUploadFileFinished > > msgFinished;
	return BYieldingWaitForReply( *msgFinished, k_EMsgClientUFSUploadFileFinished ) ? EResult( msgFinished->Body().eresult() )
																					: k_EResultTimeout;
}
