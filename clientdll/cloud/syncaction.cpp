#include "clientdll/cloud/syncaction.h"

// Without a digest, as a console's saves have none, the content is unknown.
static bool BSameContent( const RemoteFileCacheData_t &file, const CloudCopy_t *pCloud )
{
	return pCloud && !pCloud->m_bDeleted && file.BOnDisk() && file.m_shaFile == pCloud->m_sha && pCloud->m_sha != CSHA();
}

// Whether the cloud's copy is the one that the record describes. Time stamps are only compared for equality, because machines'
// clocks differ.
static bool BKnown( const RemoteFileCacheData_t &file, const CloudCopy_t &cloud )
{
	return !file.BCloudIsNewer() && file.m_RemoteTimeStamp == cloud.m_TimeStamp;
}

ECloudCopyState GetCloudCopyState( const RemoteFileCacheData_t &file, const CloudCopy_t *pCloud )
{
	if ( !pCloud )
		return k_ECloudNotListed;
	if ( pCloud->m_bDeleted )
		return k_ECloudDeleted;

	return BKnown( file, *pCloud ) || BSameContent( file, pCloud ) ? k_ECloudAsBefore : k_ECloudChanged;
}

static ELocalFileState GetLocalFileState( const RemoteFileCacheData_t &file, const CloudCopy_t *pCloud )
{
	if ( file.BDeleted() && file.m_eSyncState != k_ERemoteFileSyncStateNeedsDownload )
		return k_ELocalDeleted;
	if ( file.BForgotten() )
		return file.BKeptHere() ? k_ELocalKeptHere : k_ELocalForgotten;

	const bool bChanged =
		file.m_eSyncState == k_ERemoteFileSyncStateNeedsUpload || file.m_eSyncState == k_ERemoteFileSyncStateConflict;

	// SetSyncPlatforms changes a file without changing its content. A cloud copy that this machine has not seen yet brings
	// platforms of its own, and those count.
	const bool bSame =
		BSameContent( file, pCloud ) && ( file.m_unPlatformsToSync == pCloud->m_unPlatformsToSync || !BKnown( file, *pCloud ) );
	if ( bChanged && !bSame )
		return k_ELocalChanged;
	return file.BOnDisk() ? k_ELocalUnchanged : k_ELocalMissing;
}

SyncAction_t GetNextAction( const RemoteFileCacheData_t &file, const CloudCopy_t *pCloud )
{
	return k_rgSyncActions[GetLocalFileState( file, pCloud )][GetCloudCopyState( file, pCloud )];
}

SyncAction_t GetChosenAction( const RemoteFileCacheData_t &file, const CloudCopy_t *pCloud, bool bKeepLocal )
{
	if ( file.m_eSyncState == k_ERemoteFileSyncStateNeedsDownload && !( bKeepLocal && file.BOnDisk() ) )
		return { file.m_eSyncState, file.m_ePersistState };
	if ( bKeepLocal )
		return file.BOnDisk() && !file.BForgotten() ? k_syncUpload : k_syncForget;
	return pCloud && !pCloud->m_bDeleted ? k_syncDownload : k_syncKeepHere;
}

bool BTakeAction( RemoteFileCacheData_t *pFile, const SyncAction_t &action, const CloudCopy_t *pCloud )
{
	if ( action == k_syncNoRecord || ( action == k_syncKeepHere && !pFile->BOnDisk() ) )
		return false;

	pFile->m_eSyncState = action.m_eSyncState;
	pFile->m_ePersistState = action.m_ePersistState;
	if ( action == k_syncKeepHere )
	{
		pFile->m_RemoteTimeStamp = 0;
		pFile->m_shaRemote = CSHA();
	}
	else if ( pCloud )
	{
		pFile->m_RemoteTimeStamp = pCloud->m_TimeStamp;
		pFile->m_shaRemote = pCloud->m_bDeleted ? CSHA() : pCloud->m_sha;
		pFile->m_unRemoteFileSize = pCloud->m_unFileSize;
		if ( action == k_syncNothing || action == k_syncDownload )
			pFile->m_unPlatformsToSync = pCloud->m_unPlatformsToSync;
	}
	return true;
}
