#pragma once

// What the client knows about each cloud file of an app, and the file "remotecache.vdf" in which that is kept
// (docs/formats.md). Nothing here touches the user or the engine, so a work thread may use a list of its own.

#include "clientdll/cloud/remotestoragenames.h"
#include "core1/checksum_sha1.h"
#include "core1/utlhashmap.h"
#include "public/types/cloud.h"

class CUtlBuffer;

enum ERemoteFilePersistState : int32
{
	k_ERemoteFilePersistStatePersisted = 0,  // kept in the cloud
	k_ERemoteFilePersistStateForgotten = 1,  // kept on this machine only
	k_ERemoteFilePersistStateDeleted = 2,    // to be deleted in the cloud and on every machine
};

// The record of one file. Its app id is the redirected one. Never change the key of a record that is in a list.
struct RemoteFileCacheData_t : RemoteFileCacheKey_t
{
	bool operator==( const RemoteFileCacheData_t & ) const = default;

	bool BPersisted() const { return m_ePersistState == k_ERemoteFilePersistStatePersisted; }
	bool BForgotten() const { return m_ePersistState == k_ERemoteFilePersistStateForgotten; }
	bool BDeleted() const { return m_ePersistState == k_ERemoteFilePersistStateDeleted; }
	bool BKeptHere() const;  // forgotten, and the cloud has no copy
	bool BOnDisk() const { return m_LocalTimeStamp != 0; }
	bool BDescribes( const struct stat &status ) const;  // the local file still has the record's size and time
	bool BCloudIsNewer() const;                          // the file waits for a download, or is in conflict
	uint32 CubQuotaUsed() const;

	// A game has changed, forgotten or deleted the file. It now needs an upload; or it is in conflict, if another machine has
	// changed the cloud's copy.
	void MarkFileChangedLocally( ERemoteFilePersistState ePersistState );

	CSHA m_shaFile = {};          // of the local content when it was last read; all zero if it never was
	int64 m_LocalTimeStamp = 0;   // the local file's modification time when it was last seen; 0 if it is missing
	int64 m_TimeStamp = 0;        // when the local content was written, on the service's clock
	int64 m_RemoteTimeStamp = 0;  // the cloud copy's time stamp when it was last seen; 0 if there is none
	uint32 m_unFileSize = 0;
	uint32 m_unPlatformsToSync = k_ERemoteStoragePlatformAll;
	ERemoteFileSyncState m_eSyncState = k_ERemoteFileSyncStateInSync;
	ERemoteFilePersistState m_ePersistState = k_ERemoteFilePersistStatePersisted;

	// These are not saved.
	CSHA m_shaRemote = {};  // of the cloud's copy; all zero if that is unknown
	uint32 m_unRemoteFileSize = 0;
	bool m_bSyncing = false;  // the running job will transfer the file, so the file operations refuse it
};

// The records of one app, in the order in which games list them, and indexed by root and name. A pointer to a record is
// valid until the list changes; in a job, that means until the next wait.
class CRemoteFileList
{
public:
	CRemoteFileList() = default;
	CRemoteFileList( CRemoteFileList && ) = default;
	CRemoteFileList &operator=( CRemoteFileList && ) = default;
	CRemoteFileList MakeCopy() const;

	int Count() const { return m_vecFiles.Count(); }
	RemoteFileCacheData_t &operator[]( int i ) { return m_vecFiles[i]; }
	auto begin() { return m_vecFiles.begin(); }
	auto end() { return m_vecFiles.end(); }
	auto begin() const { return m_vecFiles.begin(); }
	auto end() const { return m_vecFiles.end(); }

	// These ignore the key's app id.
	RemoteFileCacheData_t *Find( const RemoteFileCacheKey_t &key );
	const RemoteFileCacheData_t *Find( const RemoteFileCacheKey_t &key ) const;
	void Remove( const RemoteFileCacheKey_t &key );  // the last record takes its place

	// Appends the record, unless the list has one of that root and name. Returns the one that is in the list.
	RemoteFileCacheData_t &AddIfAbsent( RemoteFileCacheData_t file );

	// Appends the records of a cache file. Returns false, with no change, if the file is missing or does not parse.
	bool BReadFile( AppId_t nAppID, const char *pchPath );
	bool BReadText( AppId_t nAppID, CUtlBuffer &bufText );
	[[nodiscard]] bool BWriteText( AppId_t nAppID, CUtlBuffer &bufText ) const;

	// Adds a record for each file below the default root's folder that has none. The record's state is Forgotten, so the file
	// stays on this machine only. Passes over temporary files that killed processes have left there. Blocks.
	void ScanDefaultRootForUnknownFiles( AppId_t nAppID, const char *pchFolder );

	// Another thread has turned `before`, an earlier state of this list, into `after`. This applies those changes, except to
	// records that were added, changed or removed here in the meantime.
	void ApplyChanges( const CRemoteFileList &before, const CRemoteFileList &after );

	void Validate( CValidator &validator, const char *pchName );

private:
	// The name is the record's own string, which stays in place when the record moves.
	struct IndexKey_t
	{
		explicit IndexKey_t( const RemoteFileCacheKey_t &key ) : m_eRoot( key.m_eFileRoot ), m_pchName( key.m_sFileName.Get() ) {}
		bool operator==( const IndexKey_t &other ) const
		{
			return m_eRoot == other.m_eRoot && !strcmp( m_pchName, other.m_pchName );
		}

		ERemoteStorageFileRoot m_eRoot;
		const char *m_pchName;
	};

	struct IndexHash_t
	{
		uint32 operator()( const IndexKey_t &key ) const { return HashFunctor< const char * >()( key.m_pchName ) + key.m_eRoot; }
	};

	CUtlVector< RemoteFileCacheData_t > m_vecFiles;
	CUtlHashMap< IndexKey_t, int, CDefEquals< IndexKey_t >, IndexHash_t > m_mapIndex;
};

struct RemoteFileAppData_t
{
	void Validate( CValidator &validator, const char *pchName ) { m_files.Validate( validator, pchName ); }

	bool m_bFileListReceived = false;  // the records have been compared with the cloud's list, and that is still current
	bool m_bFolderScanned = false;     // a synchronization has looked for files without a record
	CRemoteFileList m_files;
};

CSHA ComputeCloudFileDigest( const void *pvData, uint32 cubData );
CSHA FinishDigest( CSHA1 &sha1 );

// Takes digest, size and modification time from the file on disk. Returns false, with no change, unless that is a regular
// file that can be read. Blocks. Without bReadContent it does not, and the digest stays.
bool BDescribeLocalFile( const char *pchPath, RemoteFileCacheData_t *pFile, bool bReadContent = true );

// Updates the record if the file on the disk has changed. Without bReadContent, the next check reads the content, and decides
// whether the cloud must be told. Returns false if the record must be removed: the file is missing, and the cloud need not be
// told, or will list the file again.
[[nodiscard]] bool BValidateFile(
	RemoteFileCacheData_t *pFile, const char *pchPath, bool bReadContent, bool bFileListReceived, int64 cSecServerAhead );

// Creates the folders and replaces the file whole: after a kill or a failure it has its old or its new content.
[[nodiscard]] bool BReplaceCloudFile( const CUtlBuffer &buf, const char *pchPath );
