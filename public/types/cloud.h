#pragma once

// What the interfaces of cloud storage and published files take and return.

#include "public/tavoktypes.h"

// How the local copy of one file stands to the copy in the cloud.
enum ERemoteFileSyncState : int32
{
	k_ERemoteFileSyncStateInvalid = 0,
	k_ERemoteFileSyncStateInSync = 1,
	k_ERemoteFileSyncStateNeedsDownload = 2,
	k_ERemoteFileSyncStateNeedsUpload = 3,
	k_ERemoteFileSyncStateConflict = 4,
};

// How all the files of one app stand to the cloud.
enum ERemoteStorageSyncState : int32
{
	k_ERemoteStorageSyncStateDisabled = 0,
	k_ERemoteStorageSyncStateUnknown = 1,
	k_ERemoteStorageSyncStateSynchronized = 2,
	k_ERemoteStorageSyncStateInProgress = 3,
	k_ERemoteStorageSyncStateChangesOnServer = 4,
	k_ERemoteStorageSyncStateChangesLocal = 5,
	k_ERemoteStorageSyncStateChangesBoth = 6,
	k_ERemoteStorageSyncStateConflict = 7,
};

// The bits of SetSyncPlatforms: the platforms on which a file is synchronized.
enum ERemoteStoragePlatform : uint32
{
	k_ERemoteStoragePlatformNone = 0,
	k_ERemoteStoragePlatformWindows = 1,
	k_ERemoteStoragePlatformMacOS = 2,
	k_ERemoteStoragePlatformPS3 = 4,
	k_ERemoteStoragePlatformLinux = 8,
	k_ERemoteStoragePlatformAll = 0xFFFFFFFF,
};

// Which arguments of UpdatePublishedFile count. Only version 005 of the remote-storage interface has that method.
struct PublishedFileUpdateFlags_t
{
	bool m_bUpdateFile = false;
	bool m_bUpdatePreviewFile = false;
	bool m_bUpdateTitle = false;
	bool m_bUpdateDescription = false;
	bool m_bUpdateVisibility = false;
	bool m_bUpdateTags = false;
};
static_assert( sizeof( PublishedFileUpdateFlags_t ) == 6 );
