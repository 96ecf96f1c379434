#pragma once

// The callback records of cloud synchronization. Each goes to the user interface and, unless a comment says otherwise, to
// the pipes of its app.

#include "public/tavoktypes.h"

#pragma pack( push, 4 )

// A download of an app's files has ended.
struct RemoteStorageAppSyncedClient_t
{
	static constexpr int k_iCallback = 1301;
	AppId_t m_nAppID = 0;
	EResult m_eResult = k_EResultNone;
	uint32 m_cFilesTransferred = 0;  // 0 after a failure
};
static_assert( sizeof( RemoteStorageAppSyncedClient_t ) == 12 );

// An upload of an app's files has ended.
struct RemoteStorageAppSyncedServer_t
{
	static constexpr int k_iCallback = 1302;
	AppId_t m_nAppID = 0;
	EResult m_eResult = k_EResultNone;
	uint32 m_cFilesTransferred = 0;  // uploaded, deleted or forgotten; 0 after a failure
};
static_assert( sizeof( RemoteStorageAppSyncedServer_t ) == 12 );

// A chunk of a file has been sent or received. Each file is announced first, with a chunk of 0 bytes.
struct RemoteStorageAppTransferProgress_t
{
	static constexpr int k_iCallback = 1303;
	char m_rgchFileName[260] = {};
	AppId_t m_nAppID = 0;
	uint32 m_cubThisChunk = 0;      // counted as uncompressed bytes
	double m_dPercentComplete = 0;  // of all the app's files in this direction
	bool m_bUploading = false;
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( RemoteStorageAppTransferProgress_t ) == 280 );

// LoadLocalFileInfoCache has ended. For the user interface only.
struct RemoteStorageAppCacheLoaded_t
{
	static constexpr int k_iCallback = 1304;
	AppId_t m_nAppID = 0;
	EResult m_eResult = k_EResultNone;
};
static_assert( sizeof( RemoteStorageAppCacheLoaded_t ) == 8 );

// EvaluateRemoteStorageSyncState has ended. GetRemoteStorageSyncState tells what it found.
struct RemoteStorageAppSyncStatusCheck_t
{
	static constexpr int k_iCallback = 1305;
	AppId_t m_nAppID = 0;
	EResult m_eResult = k_EResultNone;
};
static_assert( sizeof( RemoteStorageAppSyncStatusCheck_t ) == 8 );

// ResolveSyncConflict has ended.
struct RemoteStorageConflictResolution_t
{
	static constexpr int k_iCallback = 1306;
	AppId_t m_nAppID = 0;
	EResult m_eResult = k_EResultNone;
};
static_assert( sizeof( RemoteStorageConflictResolution_t ) == 8 );

#pragma pack( pop )
