#pragma once

// What a synchronization does with one cloud file. If one side has changed since the last synchronization, the other side
// follows. If both have changed, a file beats a deletion, and two files are a question to the player.
//
// The table below decides. The functions see only the file's record and the cloud's copy. The action is stored as the record's
// two states, so the next synchronization can do what this one could not.

#include "clientdll/cloud/remotefilecache.h"

struct SyncAction_t
{
	bool operator==( const SyncAction_t & ) const = default;

	ERemoteFileSyncState m_eSyncState;
	ERemoteFilePersistState m_ePersistState;
};

// clang-format off
constexpr SyncAction_t
	k_syncNothing    = { k_ERemoteFileSyncStateInSync,        k_ERemoteFilePersistStatePersisted },
	k_syncKeepHere   = { k_ERemoteFileSyncStateInSync,        k_ERemoteFilePersistStateForgotten },  // on this machine only
	k_syncNoRecord   = { k_ERemoteFileSyncStateInSync,        k_ERemoteFilePersistStateDeleted },
	k_syncDownload   = { k_ERemoteFileSyncStateNeedsDownload, k_ERemoteFilePersistStatePersisted },
	k_syncDeleteHere = { k_ERemoteFileSyncStateNeedsDownload, k_ERemoteFilePersistStateDeleted },
	k_syncUpload     = { k_ERemoteFileSyncStateNeedsUpload,   k_ERemoteFilePersistStatePersisted },
	k_syncForget     = { k_ERemoteFileSyncStateNeedsUpload,   k_ERemoteFilePersistStateForgotten },  // drop the cloud's copy
	k_syncDelete     = { k_ERemoteFileSyncStateNeedsUpload,   k_ERemoteFilePersistStateDeleted },    // for all machines
	k_syncAsk        = { k_ERemoteFileSyncStateConflict,      k_ERemoteFilePersistStatePersisted },
	k_syncAskForget  = { k_ERemoteFileSyncStateConflict,      k_ERemoteFilePersistStateForgotten },
	k_syncAskDelete  = { k_ERemoteFileSyncStateConflict,      k_ERemoteFilePersistStateDeleted };

enum ELocalFileState { k_ELocalUnchanged, k_ELocalMissing, k_ELocalChanged, k_ELocalKeptHere, k_ELocalForgotten, k_ELocalDeleted };
enum ECloudCopyState { k_ECloudAsBefore, k_ECloudChanged, k_ECloudDeleted, k_ECloudNotListed };

constexpr SyncAction_t k_rgSyncActions[][4] = {
	//                 the cloud's copy is
	// here it is      as before       changed          deleted           not listed
	/* unchanged */  { k_syncNothing,  k_syncDownload,  k_syncDeleteHere, k_syncKeepHere },
	/* missing   */  { k_syncDownload, k_syncDownload,  k_syncNoRecord,   k_syncNoRecord },
	/* changed   */  { k_syncUpload,   k_syncAsk,       k_syncUpload,     k_syncUpload },
	/* kept here */  { k_syncNothing,  k_syncAsk,       k_syncKeepHere,   k_syncKeepHere },
	/* forgotten */  { k_syncForget,   k_syncAskForget, k_syncKeepHere,   k_syncKeepHere },
	/* deleted   */  { k_syncDelete,   k_syncAskDelete, k_syncNoRecord,   k_syncNoRecord },
};
// clang-format on

// A file as the service describes it. A deletion leaves an entry.
struct CloudCopy_t
{
	CSHA m_sha;
	int64 m_TimeStamp = 0;
	uint32 m_unFileSize = 0;
	uint32 m_unPlatformsToSync = k_ERemoteStoragePlatformAll;
	bool m_bDeleted = false;
};

// pCloud is NULL for a file that the cloud does not list.
ECloudCopyState GetCloudCopyState( const RemoteFileCacheData_t &file, const CloudCopy_t *pCloud );
SyncAction_t GetNextAction( const RemoteFileCacheData_t &file, const CloudCopy_t *pCloud );

// Returns the action for a file that is not in sync, after the player has chosen a side.
//
// With bKeepLocal, the local file is uploaded. If it was deleted or forgotten here, the cloud's copy is deleted. If it is only
// missing here, it is still downloaded.
//
// Without bKeepLocal, the cloud's copy is downloaded. If the cloud has none, a file that has changed here stays.
SyncAction_t GetChosenAction( const RemoteFileCacheData_t &file, const CloudCopy_t *pCloud, bool bKeepLocal );

// Makes the action the record's. Returns false if the record is to be removed.
[[nodiscard]] bool BTakeAction( RemoteFileCacheData_t *pFile, const SyncAction_t &action, const CloudCopy_t *pCloud );
