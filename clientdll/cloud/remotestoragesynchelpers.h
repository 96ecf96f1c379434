#pragma once

// The client of the cloud file server (UFS). A job keeps one as a member, and moves files through it one at a time:
//
//	if ( !m_syncHelpers.BYieldingLogOn( { &key.m_nAppID, 1 } ) )
//		return k_EResultConnectionFailed;
//	EResult eResult = m_syncHelpers.EYieldingUploadFile( key );
//	if ( eResult == k_EResultOK )
//		m_syncHelpers.UpdateCacheAfterDelete();
//
//  - While the job waits for a message, its GetPauseTimeoutMicroSec must return GetReplyTimeoutMicroSec.
//  - The file must have a record; without one the result is k_EResultInvalidParameter.
//  - Nothing is retried. No reply, a damaged one and a lost connection all give k_EResultTimeout. The connection may be closed
//    then, so call BYieldingLogOn again before the next file.
//  - Files are read, zipped and written on a work thread. One whole file is in memory at a time.

#include "clientdll/cloud/remotefilecache.h"
#include "common/jobs/job.h"
#include "common/jobs/jobevent.h"
#include "common/messages/connectioncallback.h"
#include "core1/utlbuffer.h"
#include "public/tavokid.h"

#include <algorithm>
#include <span>

class CMsgClientUFSDownloadResponse;
class CUser;
class CUserRemoteStorage;

class CRemoteStorageSyncHelpers final : private IConnectionCallback
{
public:
	class ISyncProgressCallback
	{
	public:
		// Called with a chunk of 0 bytes at the start of a file, and then for each chunk. cubChunk and cubTransfer count the
		// bytes that travel, which are fewer than cubRaw if the file is zipped. It must not wait.
		virtual void OnFileProgress( const char *pchFile, uint32 cubChunk, uint32 cubRaw, uint32 cubTransfer ) = 0;

	protected:
		~ISyncProgressCallback() = default;
	};

	// Sees the whole file before an upload, on the work thread. Returning false refuses the file.
	using PFNFileFilter = bool ( * )( CUtlBuffer &bufFile, void *pvContext );

	explicit CRemoteStorageSyncHelpers( CUser &user, ISyncProgressCallback *pProgressCallback = NULL );
	~CRemoteStorageSyncHelpers();

	// Connects and logs on for the apps whose files will be written. Returns true at once if the connection is up already.
	[[nodiscard]] bool BYieldingLogOn( std::span< const AppId_t > apps );
	void CloseUFSConnection();

	// Replaces the local file, or deletes it if the cloud says so. If the file no longer fits its record, it stays, and the
	// result is k_EResultRemoteFileConflict. If the cloud's copy is damaged, nothing changes, and the result is
	// k_EResultDataCorrupted.
	[[nodiscard]] EResult EYieldingDownloadFile( const RemoteFileCacheKey_t &key );

	// A file that cannot be read, or that the filter refuses, asserts and gives k_EResultIOFailure.
	[[nodiscard]] EResult EYieldingUploadFile(
		const RemoteFileCacheKey_t &key, PFNFileFilter pfnFilter = NULL, void *pvContext = NULL );

	// Removes the cloud's copy. If the record says "deleted", the other machines will delete theirs too.
	[[nodiscard]] EResult EYieldingDeleteFile( const RemoteFileCacheKey_t &key );

	// Call this after each of the three operations that has succeeded. It marks the file as in sync, or removes its record
	// if the file is gone. A file that was changed during the operation keeps its state.
	void UpdateCacheAfterDelete();

	// The wait for a reply grows with the chunks that the server has yet to acknowledge.
	uint64 GetReplyTimeoutMicroSec() const { return std::max( m_cChunksSinceHeartbeat / 2, 1u ) * 10'000'000ull; }

	void Validate( CValidator &validator, const char *pchName );

private:
	enum EThreadedFileResult
	{
		k_EThreadedFileOK = 0,
		k_EThreadedFileDamaged = 1,
		k_EThreadedFileIOFailed = 2,
		k_EThreadedFileFilterRefused = 3,
		k_EThreadedFileChangedOnDisk = 4,
	};

	// remotestoragesynchelpers.cpp
	void ConnectSucceeded( HConnection hConnection ) override;
	void ConnectFailed( HConnection hConnection, EResult eResult ) override;
	void ConnectionDisconnected( HConnection hConnection, EResult eResult ) override;
	void RecvPkt( CNetPacket *pPacket ) override;
	void OnConnectEnded( HConnection hConnection );
	void DestroyConnection();
	[[nodiscard]] bool BYieldingConnect();
	[[nodiscard]] bool BYieldingAsk( IProtoBufMsg &msgRequest, IProtoBufMsg &msgReply, EMsg eReply );
	[[nodiscard]] bool BYieldingWaitForReply( IProtoBufMsg &msgReply, EMsg eReply );
	bool BBeginFileOperation( const RemoteFileCacheKey_t &key );
	RemoteFileCacheData_t *FindCurrentFile() const;
	CUtlString GetRootedFileName() const;
	CUserRemoteStorage &Storage() const;

	// remotestoragesynchelpers.transfer.cpp
	bool BChangedOnDisk() const;
	EResult EYieldingReceiveChunks( const CMsgClientUFSDownloadResponse &response );
	EResult EYieldingStoreDownload( const CMsgClientUFSDownloadResponse &response );
	EResult EYieldingSendChunks( const IProtoBufMsg &msgResponse );
	void YieldingRunFileStep( auto fnStep );
	void ThreadedWriteFile();
	void ThreadedReadFile( PFNFileFilter pfnFilter, void *pvContext, int64 cSecServerAhead );
	void ReportProgress( uint32 cubChunk, uint32 cubRaw, uint32 cubTransfer );

	CUser &m_user;
	ISyncProgressCallback *const m_pProgressCallback;
	CTavokID m_TavokID;  // who is logged on to the file server

	HConnection m_hConnectionUFS = k_hConnectionInvalid;
	bool m_bConnectingUFS = false;
	CJobEvent m_eventConnectEnded;
	JobID_t m_JobIDWaiting = k_GIDNil;  // the job that waits for a reply, if one does
	uint32 m_cChunksSinceHeartbeat = 0;

	RemoteFileCacheKey_t m_KeyCurrentFile;
	RemoteFileCacheData_t m_FileAtStart;  // the file's record when the operation began

	bool m_bThreadStepRunning = false;

	// While a thread step runs, these belong to it.
	RemoteFileCacheData_t m_FileCacheData;  // what the record is to become
	CUtlString m_sLocalPath;
	CUtlBuffer m_bufThreadFileBuffer;
	EThreadedFileResult m_eThreadedFileResult = k_EThreadedFileOK;
};
