// Copies files, and creates, removes, copies and moves folders. Only the caller's paths are matched without regard to case. Below
// them, everything is opened by its exact name relative to the open folder. So a walk cannot go to a wrong place because of names
// that differ only in case, a backslash in a name, or a folder that is replaced by a link meanwhile.

#include "core1/fileio.h"

#include "core0/pathtools.h"
#include "core0/strtools.h"
#include "core1/filedescriptor.h"
#include "core1/pathmatch.h"
#include "public/core1/utlstring.h"

#include <algorithm>
#include <errno.h>
#include <fcntl.h>
#include <stdlib.h>
#include <string>
#include <sys/sendfile.h>
#include <vector>

static constexpr mode_t k_modeNewFolder = 0777;

// Each level of a walk keeps descriptors open, so the depth is limited.
static constexpr int k_cMaxLevels = 256;

static bool BSameFile( const struct stat &a, const struct stat &b )
{
	return a.st_dev == b.st_dev && a.st_ino == b.st_ino;
}

namespace
{

// An open folder, and the names that were in it then.
class CFolder
{
public:
	// The folder at which a walk begins.
	explicit CFolder( const char *pchPath ) : CFolder( NULL, CMatchedPath( pchPath ), 0 ) {}

	// A folder inside another. It cannot be opened if the walk is inside it already, or is too deep.
	CFolder( const CFolder *pParent, const char *pchName, int nOpenFlags );

	bool BIsRead() const { return m_bRead; }
	int Descriptor() const { return m_fd.Get(); }
	const CUtlVector< CUtlString > &Names() const { return m_vecNames; }
	bool BHas( const char *pchName ) const { return faccessat( Descriptor(), pchName, F_OK, AT_SYMLINK_NOFOLLOW ) == 0; }

	// Whether that folder is this one or one of those above it in the walk.
	bool BIsWithin( const CFolder &other ) const;

private:
	bool BReadNames();

	const CFolder *m_pParent;
	int m_cLevels;
	CFileDescriptor m_fd;
	struct stat m_status = {};
	CUtlVector< CUtlString > m_vecNames;
	bool m_bRead = false;
};

CFolder::CFolder( const CFolder *pParent, const char *pchName, int nOpenFlags )
	: m_pParent( pParent ), m_cLevels( pParent ? pParent->m_cLevels + 1 : 0 ),
	  m_fd( openat( pParent ? pParent->Descriptor() : AT_FDCWD, pchName, O_RDONLY | O_DIRECTORY | O_CLOEXEC | nOpenFlags ) )
{
	if ( !m_fd.BIsOpen() || fstat( m_fd.Get(), &m_status ) != 0 )
		return;
	if ( m_cLevels <= k_cMaxLevels && !( pParent && pParent->BIsWithin( *this ) ) )
		m_bRead = BReadNames();
}

bool CFolder::BReadNames()
{
	dirent **ppEntries;
	int cEntries = scandirat( m_fd.Get(), ".", &ppEntries, NULL, NULL );
	if ( cEntries < 0 )
		return false;
	for ( int i = 0; i < cEntries; i++ )
	{
		if ( BIsRealDirEntry( ppEntries[i]->d_name ) )
			m_vecNames.AddToTail( CUtlString( ppEntries[i]->d_name ) );
		free( ppEntries[i] );
	}
	free( ppEntries );
	return true;
}

bool CFolder::BIsWithin( const CFolder &other ) const
{
	return BSameFile( m_status, other.m_status ) || ( m_pParent && m_pParent->BIsWithin( other ) );
}

enum ELinks
{
	k_ELinksFollow,
	k_ELinksKeep,
};

}  // namespace

// One call moves less than 2 GB, and may move less than that.
static bool BSendAll( int fdTo, int fdFrom, int64 cubLeft )
{
	while ( cubLeft > 0 )
	{
		ssize_t cubSent = TEMP_FAILURE_RETRY( sendfile( fdTo, fdFrom, NULL, std::min< int64 >( cubLeft, SSIZE_MAX ) ) );
		if ( cubSent <= 0 )
			return false;
		cubLeft -= cubSent;
	}
	return true;
}

static bool BCopyFileAt( int fdFromFolder, const char *pchFrom, int fdToFolder, const char *pchTo, bool bFailIfExists )
{
	// Without O_NONBLOCK, opening a named pipe would wait for its other end.
	constexpr int k_nFlags = O_NONBLOCK | O_CLOEXEC;
	CFileDescriptor from( openat( fdFromFolder, pchFrom, O_RDONLY | k_nFlags ) );
	struct stat source;
	if ( !from.BIsOpen() || fstat( from.Get(), &source ) != 0 || !S_ISREG( source.st_mode ) )
		return false;

	// The target is cut only afterwards: it may be the source under another name.
	int nCreate = bFailIfExists ? O_CREAT | O_EXCL : O_CREAT;
	CFileDescriptor to( openat( fdToFolder, pchTo, O_WRONLY | nCreate | k_nFlags, source.st_mode & ACCESSPERMS ) );
	struct stat target;
	if ( !to.BIsOpen() || fstat( to.Get(), &target ) != 0 || !S_ISREG( target.st_mode ) || BSameFile( source, target ) )
		return false;

	if ( BSendAll( to.Get(), from.Get(), source.st_size ) && ftruncate( to.Get(), source.st_size ) == 0 && to.BClose() )
		return true;

	const int nError = errno;
	unlinkat( fdToFolder, pchTo, 0 );
	errno = nError;
	return false;
}

bool BCopyFile( const char *pchFrom, const char *pchTo, bool bFailIfExists )
{
	return BCopyFileExact( CMatchedPath( pchFrom ), CMatchedPath( pchTo, true ), bFailIfExists );
}

bool BCopyFileExact( const char *pchFrom, const char *pchTo, bool bFailIfExists )
{
	return BCopyFileAt( AT_FDCWD, pchFrom, AT_FDCWD, pchTo, bFailIfExists );
}

static bool BMakeFolder( const char *pchPath )
{
	return PathMatchMkdir( pchPath, k_modeNewFolder ) == 0 || errno == EEXIST;
}

// Returns the length of the part of an absolute path that exists, or 0 if only the root does. The search for one folder goes
// through all those above it. So this does not search for every level, but halves the levels in question each time.
static size_t ExistingLength( const std::string &strPath )
{
	const auto BExists = [&]( size_t cch ) { return PathMatchAccess( strPath.substr( 0, cch ).c_str(), F_OK ) == 0; };
	if ( BExists( strPath.size() ) )
		return strPath.size();

	std::vector< size_t > vecParents;
	for ( size_t iSlash = 0; ( iSlash = strPath.find( '/', iSlash + 1 ) ) != strPath.npos; )
		vecParents.push_back( iSlash );
	const auto itMissing = std::partition_point( vecParents.begin(), vecParents.end(), BExists );
	return itMissing == vecParents.begin() ? 0 : *std::prev( itMissing );
}

// The path is absolute and has no slash at its end.
static bool BMakeFolders( std::string strPath )
{
	// Only the part that exists can have another letter case on disk.
	size_t cchMade = ExistingLength( strPath );
	strPath.replace( 0, cchMade, CMatchedPath( strPath.substr( 0, cchMade ).c_str() ) );

	// Another thread may create the same folders.
	bool bMade = true;
	while ( bMade && cchMade < strPath.size() )
	{
		cchMade = std::min( strPath.find( '/', cchMade + 1 ), strPath.size() );
		bMade = mkdir( strPath.substr( 0, cchMade ).c_str(), k_modeNewFolder ) == 0 || errno == EEXIST;
	}
	return bMade;
}

// Without a slash at its end, behind which the name of a new folder would not be matched as new.
static std::string FullFolderPath( const char *pchPath )
{
	std::string strPath = CPathString( pchPath ).GetFullPath();
	if ( strPath.size() > 1 && strPath.back() == '/' )
		strPath.pop_back();
	return strPath;
}

bool BCreateDirectory( const char *pchPath )
{
	return BMakeFolder( FullFolderPath( pchPath ).c_str() );
}

bool BCreateDirectoryRecursive( const char *pchPath )
{
	std::string strPath = FullFolderPath( pchPath );
	return !strPath.empty() && BMakeFolders( strPath );
}

bool BCreateParentDirectories( const char *pchPath )
{
	std::string strPath = CPathString( pchPath ).GetFullPath();
	return !strPath.empty() && BMakeFolders( strPath.substr( 0, strPath.rfind( '/' ) ) );
}

bool BRemoveDirectory( const char *pchPath )
{
	BMakeFileWritable( pchPath );
	return PathMatchRmdir( CPathString( pchPath ).GetFullPath() ) == 0;
}

static void RemoveContents( const CFolder &folder )
{
	if ( !folder.BIsRead() )
		return;

	// It is the folder's write permission that lets a name go, not the file's.
	struct stat status;
	if ( fstat( folder.Descriptor(), &status ) == 0 && !( status.st_mode & S_IWUSR ) )
		fchmod( folder.Descriptor(), status.st_mode | S_IWUSR );

	for ( const CUtlString &strName : folder.Names() )
	{
		// Takes links too, wherever they lead; only a real folder is left.
		if ( unlinkat( folder.Descriptor(), strName.Get(), 0 ) == 0 )
			continue;
		RemoveContents( CFolder( &folder, strName.Get(), O_NOFOLLOW ) );
		unlinkat( folder.Descriptor(), strName.Get(), AT_REMOVEDIR );
	}
}

// Never the root, and never a path whose meaning depends on the current folder.
static bool BMayEmptyFolder( const char *pchPath )
{
	return FullFolderPath( pchPath ).size() > 1 && Q_IsAbsolutePath( pchPath );
}

bool BRemoveDirectoryRecursive( const char *pchPath )
{
	if ( !BMayEmptyFolder( pchPath ) )
		return false;

	std::string strPath = FullFolderPath( pchPath );
	CMatchedPath path( strPath.c_str() );
	RemoveContents( CFolder( path ) );
	return rmdir( path ) == 0;
}

// Returns the name for an entry of the source in the target folder. If the target already had the name in another case, that
// spelling is used, unless the source also has an entry with that spelling.
static const char *NameInTarget( const CFolder &from, const CFolder &to, const char *pchName )
{
	if ( to.BHas( pchName ) )
		return pchName;
	for ( const CUtlString &strOld : to.Names() )
	{
		if ( Q_stricmp( strOld.Get(), pchName ) == 0 && !from.BHas( strOld.Get() ) )
			return strOld.Get();
	}
	return pchName;
}

static bool BCopyLink( const CFolder &from, const char *pchFrom, const CFolder &to, const char *pchTo )
{
	std::string strTarget( PATH_MAX, '\0' );
	return readlinkat( from.Descriptor(), pchFrom, strTarget.data(), strTarget.size() ) > 0 &&
		symlinkat( strTarget.c_str(), to.Descriptor(), pchTo ) == 0;
}

static bool BCopyContents( const CFolder &from, const CFolder &to, ELinks eLinks );

static bool BCopyEntry( const CFolder &from, const char *pchFrom, const CFolder &to, ELinks eLinks )
{
	struct stat status;
	if ( fstatat( from.Descriptor(), pchFrom, &status, eLinks == k_ELinksKeep ? AT_SYMLINK_NOFOLLOW : 0 ) != 0 )
		return false;

	const char *pchTo = NameInTarget( from, to, pchFrom );
	if ( S_ISLNK( status.st_mode ) )
		return BCopyLink( from, pchFrom, to, pchTo );
	if ( !S_ISDIR( status.st_mode ) )
		return BCopyFileAt( from.Descriptor(), pchFrom, to.Descriptor(), pchTo, false );

	mkdirat( to.Descriptor(), pchTo, k_modeNewFolder );
	return BCopyContents( CFolder( &from, pchFrom, 0 ), CFolder( &to, pchTo, 0 ), eLinks );
}

static bool BCopyContents( const CFolder &from, const CFolder &to, ELinks eLinks )
{
	// A copy into a folder inside the source would never end.
	if ( !from.BIsRead() || !to.BIsRead() || to.BIsWithin( from ) )
		return false;
	return std::ranges::all_of(
		from.Names(), [&]( const CUtlString &strName ) { return BCopyEntry( from, strName.Get(), to, eLinks ); } );
}

static bool BCopyTree( const CFolder &from, const std::string &strTo, ELinks eLinks )
{
	return from.BIsRead() && BMakeFolders( strTo ) && BCopyContents( from, CFolder( strTo.c_str() ), eLinks );
}

// Whether a folder is the outer one or inside it, even if it does not exist yet. Also returns true if that cannot be determined.
// Links, mounts and case give a folder many paths, so this compares device and inode numbers. Both paths are absolute.
static bool BContains( const std::string &strOuter, const std::string &strInner )
{
	struct stat outer;
	if ( PathMatchStat( strOuter.c_str(), &outer ) != 0 )
		return false;

	std::string strLevel = CMatchedPath( strInner.substr( 0, ExistingLength( strInner ) ).c_str() ).Get();
	struct stat level;
	struct stat below = {};
	for ( strLevel += '/'; stat( strLevel.c_str(), &level ) == 0; strLevel += "../" )
	{
		if ( BSameFile( level, outer ) )
			return true;
		if ( BSameFile( level, below ) )
			return false;  // the root is its own parent
		below = level;
	}
	return true;
}

static bool BIsFolderPath( const char *pchPath )
{
	return pchPath && *pchPath && !FullFolderPath( pchPath ).empty();
}

bool BCopyDirectoryRecursive( const char *pchFrom, const char *pchTo )
{
	if ( !BIsFolderPath( pchFrom ) || !BIsFolderPath( pchTo ) )
		return false;
	std::string strFrom = FullFolderPath( pchFrom );
	std::string strTo = FullFolderPath( pchTo );
	return !BContains( strFrom, strTo ) && BCopyTree( CFolder( strFrom.c_str() ), strTo, k_ELinksFollow );
}

bool BMoveDirectory( const char *pchFrom, const char *pchTo )
{
	if ( !BIsFolderPath( pchFrom ) || !BIsFolderPath( pchTo ) )
		return false;
	if ( PathMatchRename( pchFrom, pchTo ) == 0 )
		return true;
	if ( !BMayEmptyFolder( pchFrom ) || !BMayEmptyFolder( pchTo ) )
		return false;

	std::string strFrom = FullFolderPath( pchFrom );
	std::string strTo = FullFolderPath( pchTo );
	CMatchedPath source( strFrom.c_str() );
	CFolder from( source );
	if ( !from.BIsRead() || BContains( strFrom, strTo ) || BContains( strTo, strFrom ) )
		return false;

	RemoveContents( CFolder( strTo.c_str() ) );
	if ( !BCopyTree( from, strTo, k_ELinksKeep ) )
		return false;
	RemoveContents( from );
	rmdir( source );
	return true;
}

static int64 SizeOfContents( const CFolder &folder, bool bRecursive )
{
	int64 cubTotal = 0;
	for ( const CUtlString &strName : folder.Names() )
	{
		struct stat status;
		if ( fstatat( folder.Descriptor(), strName.Get(), &status, 0 ) != 0 )
			continue;
		if ( !S_ISDIR( status.st_mode ) )
			cubTotal += status.st_size;
		else if ( bRecursive )
			cubTotal += SizeOfContents( CFolder( &folder, strName.Get(), 0 ), true );
	}
	return cubTotal;
}

int64 GetDirectorySize( const char *pchPath, bool bRecursive )
{
	return SizeOfContents( CFolder( CPathString( pchPath ).GetFullPath() ), bRecursive );
}
