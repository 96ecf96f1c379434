#include "clientdll/cloud/remotefilecache.h"

#include "core1/KeyValues.h"
#include "core1/fileio.h"
#include "core1/pathmatch.h"
#include "core1/utlbuffer.h"
#include "core1/validate.h"

#include <algorithm>

uint32 RemoteFileCacheData_t::CubQuotaUsed() const
{
	if ( !BPersisted() )
		return 0;
	return m_eSyncState == k_ERemoteFileSyncStateNeedsDownload ? m_unRemoteFileSize : m_unFileSize;
}

bool RemoteFileCacheData_t::BKeptHere() const
{
	return BForgotten() && m_eSyncState == k_ERemoteFileSyncStateInSync;
}

bool RemoteFileCacheData_t::BDescribes( const struct stat &status ) const
{
	return status.st_mtime == m_LocalTimeStamp && status.st_size == m_unFileSize;
}

bool RemoteFileCacheData_t::BCloudIsNewer() const
{
	return m_eSyncState == k_ERemoteFileSyncStateNeedsDownload || m_eSyncState == k_ERemoteFileSyncStateConflict;
}

void RemoteFileCacheData_t::MarkFileChangedLocally( ERemoteFilePersistState ePersistState )
{
	const bool bDeletedInCloud = BDeleted() && m_eSyncState == k_ERemoteFileSyncStateNeedsDownload;
	m_eSyncState = BCloudIsNewer() && !bDeletedInCloud ? k_ERemoteFileSyncStateConflict : k_ERemoteFileSyncStateNeedsUpload;
	m_ePersistState = ePersistState;
}

CRemoteFileList CRemoteFileList::MakeCopy() const
{
	CRemoteFileList copy;
	copy.m_vecFiles.EnsureCapacity( Count() );
	for ( const RemoteFileCacheData_t &file : m_vecFiles )
		copy.AddIfAbsent( file );
	return copy;
}

const RemoteFileCacheData_t *CRemoteFileList::Find( const RemoteFileCacheKey_t &key ) const
{
	const int *piFile = m_mapIndex.FindElement( IndexKey_t( key ) );
	return piFile ? &m_vecFiles[*piFile] : NULL;
}

RemoteFileCacheData_t *CRemoteFileList::Find( const RemoteFileCacheKey_t &key )
{
	return const_cast< RemoteFileCacheData_t * >( std::as_const( *this ).Find( key ) );
}

RemoteFileCacheData_t &CRemoteFileList::AddIfAbsent( RemoteFileCacheData_t file )
{
	if ( RemoteFileCacheData_t *pListed = Find( file ) )
		return *pListed;

	const int iFile = m_vecFiles.AddToTail( std::move( file ) );
	m_mapIndex.InsertOrOverwrite( IndexKey_t( m_vecFiles[iFile] ), iFile );
	return m_vecFiles[iFile];
}

void CRemoteFileList::Remove( const RemoteFileCacheKey_t &key )
{
	const int iFile = m_mapIndex.FindOrDefault( IndexKey_t( key ), -1 );
	if ( iFile < 0 )
		return;

	*m_mapIndex.FindElement( IndexKey_t( m_vecFiles.Tail() ) ) = iFile;
	m_mapIndex.Remove( IndexKey_t( key ) );
	m_vecFiles.FastRemove( iFile );
}

void CRemoteFileList::ApplyChanges( const CRemoteFileList &before, const CRemoteFileList &after )
{
	CRemoteFileList merged;
	for ( const RemoteFileCacheData_t &file : m_vecFiles )
	{
		const RemoteFileCacheData_t *pBefore = before.Find( file );
		const RemoteFileCacheData_t *pNewest = pBefore && *pBefore == file ? after.Find( file ) : &file;
		if ( pNewest )
			merged.AddIfAbsent( *pNewest );
	}
	for ( const RemoteFileCacheData_t &file : after )
	{
		if ( !before.Find( file ) )
			merged.AddIfAbsent( file );
	}
	*this = std::move( merged );
}

DEFINE_VALIDATE( CRemoteFileList, m_vecFiles, m_mapIndex )

static RemoteFileCacheData_t ReadRecord( AppId_t nAppID, KeyValues &section )
{
	RemoteFileCacheData_t file{ { nAppID, ERemoteStorageFileRoot( section.GetInt( "root" ) ), section.GetName() } };
	file.m_unFileSize = section.GetInt( "size" );
	file.m_TimeStamp = section.GetUint64( "time" );
	file.m_LocalTimeStamp = section.GetUint64( "localtime" );
	if ( file.m_LocalTimeStamp == 0 )
		file.m_LocalTimeStamp = file.m_TimeStamp;
	file.m_RemoteTimeStamp = section.GetUint64( "remotetime" );
	file.m_unPlatformsToSync = section.GetInt( "platformstosync2", -1 );

	const char *pchSHA = section.GetString( "sha" );
	Q_hextobinary( pchSHA, Q_strlen( pchSHA ), file.m_shaFile.m_rgubDigest, k_cubSHA1Hash );

	// Older clients wrote "remotedeletescheduled".
	file.m_ePersistState = ERemoteFilePersistState( section.GetInt( "persiststate", section.GetInt( "remotedeletescheduled" ) ) );

	const int nSyncState = section.GetInt( "syncstate", k_ERemoteFileSyncStateNeedsUpload );
	const bool bKnownState = nSyncState >= k_ERemoteFileSyncStateInSync && nSyncState <= k_ERemoteFileSyncStateConflict;
	AssertAs( bKnownState, "false" );
	file.m_eSyncState = bKnownState ? ERemoteFileSyncState( nSyncState ) : k_ERemoteFileSyncStateNeedsUpload;
	return file;
}

bool CRemoteFileList::BReadFile( AppId_t nAppID, const char *pchPath )
{
	CUtlBuffer bufText;
	return BLoadFileIntoBuffer( pchPath, bufText, true ) && BReadText( nAppID, bufText );
}

bool CRemoteFileList::BReadText( AppId_t nAppID, CUtlBuffer &bufText )
{
	// No name has a backslash. Without escape sequences the reader would take a DEL in a name for the escape character.
	KeyValues cache( "cache" );
	cache.SetUsesEscapeSequences( true );
	if ( !cache.LoadFromBuffer( "cache", bufText ) )
		return false;

	for ( KeyValues *pSection = cache.GetFirstSectionKey(); pSection; pSection = pSection->GetNextSectionKey() )
	{
		if ( CRemoteStorageFilename( pSection->GetName() ).IsValid() )
			AddIfAbsent( ReadRecord( nAppID, *pSection ) );
	}
	return true;
}

// This runs on the main loop, and building a KeyValues tree first would take several times as long. A valid name has no
// quote and no backslash, so nothing needs escaping.
bool CRemoteFileList::BWriteText( AppId_t nAppID, CUtlBuffer &bufText ) const
{
	auto Put = [&]( const auto &text ) { bufText.Put( text.Get(), text.Length() ); };
	Put( CFormatBuffer< 32 >( "\"%u\"\n{\n", nAppID ) );
	for ( const RemoteFileCacheData_t &file : m_vecFiles )
	{
		char rgchSHA[2 * k_cubSHA1Hash + 1];
		Q_binarytohex( file.m_shaFile.m_rgubDigest, k_cubSHA1Hash, rgchSHA, sizeof( rgchSHA ) );
		Put( CFormatBuffer< 1024 >( "\t\"%s\"\n\t{\n"
									"\t\t\"root\"\t\t\"%d\"\n"
									"\t\t\"size\"\t\t\"%d\"\n"
									"\t\t\"localtime\"\t\t\"%llu\"\n"
									"\t\t\"time\"\t\t\"%llu\"\n"
									"\t\t\"remotetime\"\t\t\"%llu\"\n"
									"\t\t\"sha\"\t\t\"%s\"\n"
									"\t\t\"syncstate\"\t\t\"%d\"\n"
									"\t\t\"persiststate\"\t\t\"%d\"\n"
									"\t\t\"platformstosync2\"\t\t\"%d\"\n\t}\n",
			file.m_sFileName.Get(), file.m_eFileRoot, file.m_unFileSize, file.m_LocalTimeStamp, file.m_TimeStamp,
			file.m_RemoteTimeStamp, rgchSHA, file.m_eSyncState, file.m_ePersistState, file.m_unPlatformsToSync ) );
	}
	bufText.Put( "}\n", 2 );
	return bufText.IsValid();
}

namespace
{
// Whether this is a name like "NAME.DIGITS.tmp". A process that is killed inside BReplaceFile may leave such a file.
bool BLooksLikeReplacement( std::string_view name )
{
	constexpr std::string_view k_suffix = ".tmp";
	if ( !name.ends_with( k_suffix ) )
		return false;

	name.remove_suffix( k_suffix.size() );
	const size_t iDot = name.find_last_not_of( "0123456789" );
	return iDot != name.npos && name[iDot] == '.' && iDot + 1 < name.size();
}

class CFolderScan
{
public:
	CFolderScan( CRemoteFileList &files, AppId_t nAppID, const char *pchRoot )
		: m_files( files ), m_nAppID( nAppID ), m_pchRoot( pchRoot )
	{}

	// The relative folder is empty or ends with a slash.
	void ScanFolder( const char *pchRelative )
	{
		// A link can lead back to a folder that is being scanned.
		const CUtlStringBuilder sFolder( "%s/%s", m_pchRoot, pchRelative );
		struct stat status;
		if ( PathMatchStat( sFolder, &status ) != 0 || m_vecAncestors.HasElement( { status.st_dev, status.st_ino } ) )
			return;

		m_vecAncestors.AddToTail( { status.st_dev, status.st_ino } );
		for ( CDirIterator it( sFolder, "*" ); it.BNextFile(); )
		{
			CUtlStringBuilder sEntry( "%s%s", pchRelative, it.CurrentFileName() );
			if ( sEntry.Length() > CRemoteStorageFilename::k_cchMax || strchr( sEntry, '\\' ) )
				continue;
			if ( it.BCurrentIsDir() )
				ScanFolder( CUtlStringBuilder( "%s/", sEntry.Get() ) );
			else
				ScanFile( sEntry );
		}
		m_vecAncestors.Remove( m_vecAncestors.Count() - 1 );
	}

private:
	void ScanFile( const char *pchRelative )
	{
		const CUtlStringBuilder sPath( "%s/%s", m_pchRoot, pchRelative );
		RemoteFileCacheData_t file{ { m_nAppID, k_ERemoteStorageFileRootDefault, pchRelative } };
		if ( !file.m_sFileName.IsValid() || m_files.Find( file ) || BLooksLikeReplacement( pchRelative ) ||
			!BDescribeLocalFile( sPath, &file ) )
			return;

		file.m_TimeStamp = file.m_LocalTimeStamp;
		file.m_ePersistState = k_ERemoteFilePersistStateForgotten;
		m_files.AddIfAbsent( std::move( file ) );
	}

	CRemoteFileList &m_files;
	const AppId_t m_nAppID;
	const char *const m_pchRoot;
	CUtlVector< std::pair< dev_t, ino_t > > m_vecAncestors;
};
}  // namespace

void CRemoteFileList::ScanDefaultRootForUnknownFiles( AppId_t nAppID, const char *pchFolder )
{
	CFolderScan( *this, nAppID, pchFolder ).ScanFolder( "" );
}

CSHA FinishDigest( CSHA1 &sha1 )
{
	CSHA sha;
	sha1.Final();
	sha1.GetHash( sha.m_rgubDigest );
	return sha;
}

CSHA ComputeCloudFileDigest( const void *pvData, uint32 cubData )
{
	CSHA1 sha1;
	sha1.Update( static_cast< const uint8 * >( pvData ), cubData );
	return FinishDigest( sha1 );
}

bool BDescribeLocalFile( const char *pchPath, RemoteFileCacheData_t *pFile, bool bReadContent )
{
	// The time is taken first, so that a write during the hashing shows as a change at the next check.
	struct stat status;
	CSHA1 sha1;
	if ( PathMatchStat( pchPath, &status ) != 0 || !S_ISREG( status.st_mode ) || status.st_size >= INT32_MAX ||
		( bReadContent && !sha1.HashFile( pchPath ) ) )
		return false;

	if ( bReadContent )
		pFile->m_shaFile = FinishDigest( sha1 );
	pFile->m_unFileSize = status.st_size;
	pFile->m_LocalTimeStamp = status.st_mtime;
	return true;
}

static void OnNewContent( RemoteFileCacheData_t *pFile, int64 cSecServerAhead )
{
	pFile->m_TimeStamp = pFile->m_LocalTimeStamp + cSecServerAhead;
	if ( !pFile->BKeptHere() )
		pFile->MarkFileChangedLocally( pFile->BDeleted() ? k_ERemoteFilePersistStatePersisted : pFile->m_ePersistState );
}

bool BValidateFile(
	RemoteFileCacheData_t *pFile, const char *pchPath, bool bReadContent, bool bFileListReceived, int64 cSecServerAhead )
{
	struct stat status;
	if ( PathMatchStat( pchPath, &status ) == 0 )
	{
		// A file that the game has deleted can be back: the player restored it, or the client was killed after a download.
		const bool bIsBack = pFile->BDeleted() && pFile->m_eSyncState != k_ERemoteFileSyncStateNeedsDownload;
		if ( pFile->BDescribes( status ) && !bIsBack )
			return true;

		const CSHA shaBefore = pFile->m_shaFile;
		if ( BDescribeLocalFile( pchPath, pFile, bReadContent ) )
		{
			// A copied file has another time, but nothing that the cloud lacks.
			if ( pFile->m_shaFile != shaBefore || bIsBack )
				OnNewContent( pFile, cSecServerAhead );
			if ( !bReadContent )
			{
				pFile->m_TimeStamp = pFile->m_LocalTimeStamp + cSecServerAhead;
				pFile->m_LocalTimeStamp = 1;  // no file has this time, so the next check reads the content
			}
			return true;
		}
		AssertMsg( false, "Unable to load file even though BFileExits returned true" );
	}

	// The file is missing. If the cloud has yet to hear that the game wants that, the record stays.
	pFile->m_LocalTimeStamp = 0;
	if ( !pFile->BPersisted() )
		return pFile->m_eSyncState == k_ERemoteFileSyncStateNeedsUpload || pFile->m_eSyncState == k_ERemoteFileSyncStateConflict;

	// If the cloud has the file, but its list is still to come, that list will bring the record back.
	if ( !bFileListReceived || pFile->m_RemoteTimeStamp == 0 )
		return false;
	pFile->m_eSyncState = k_ERemoteFileSyncStateNeedsDownload;
	return true;
}

bool BReplaceCloudFile( const CUtlBuffer &buf, const char *pchPath )
{
	return BCreateParentDirectories( pchPath ) && BReplaceFile( buf, pchPath );
}
