// The wrappers. They differ only in which of their paths may name a file that does not exist yet.

#include "core1/pathmatch.h"

#include <fcntl.h>
#include <string.h>
#include <sys/mount.h>
#include <unistd.h>

// Marks a path that has to name something already there. The CMatchedPath is a temporary that
// lives until the end of the full expression using it, so it outlasts the system call in each
// return statement below. Keep the match inside the call's argument list.
static CMatchedPath Existing( const char *pszPath )
{
	return CMatchedPath( pszPath, false );
}

// For calls that create the name they are given, so a path without a file behind it is a normal
// case here.
static CMatchedPath MaybeNew( const char *pszPath )
{
	return CMatchedPath( pszPath, true );
}

// Looks for 'w', 'a' or '+' anywhere in the mode. So "r" and "rb" give false, while "w", "ab" and
// "r+" give true. The mode must not be NULL, because strpbrk reads it.
static CMatchedPath ForMode( const char *pszPath, const char *pszMode )
{
	return CMatchedPath( pszPath, strpbrk( pszMode, "wa+" ) != NULL );
}

static CMatchedPath ForFlags( const char *pszPath, int nFlags )
{
	// The access mode is a field, not a set of bits, and O_RDONLY is 0 on Linux, so it has to be
	// masked and compared. For example, O_WRONLY | O_CREAT | O_TRUNC leaves O_WRONLY, which gives
	// true.
	return CMatchedPath( pszPath, ( nFlags & O_ACCMODE ) != O_RDONLY );
}

FILE *PathMatchFopen( const char *pszPath, const char *pszMode )
{
	return fopen( ForMode( pszPath, pszMode ), pszMode );
}

FILE *PathMatchFopen64( const char *pszPath, const char *pszMode )
{
	return fopen64( ForMode( pszPath, pszMode ), pszMode );
}

FILE *PathMatchFreopen( const char *pszPath, const char *pszMode, FILE *pStream )
{
	return freopen( ForMode( pszPath, pszMode ), pszMode, pStream );
}

// The mode is a fixed parameter here, unlike in open itself. It has an effect only when the flags
// make open create a file.
int PathMatchOpen( const char *pszPath, int nFlags, mode_t mode )
{
	return open( ForFlags( pszPath, nFlags ), nFlags, mode );
}

int PathMatchOpen64( const char *pszPath, int nFlags, mode_t mode )
{
	return open64( ForFlags( pszPath, nFlags ), nFlags, mode );
}

int PathMatchCreat( const char *pszPath, mode_t mode )
{
	return creat( MaybeNew( pszPath ), mode );
}

int PathMatchCreat64( const char *pszPath, mode_t mode )
{
	return creat64( MaybeNew( pszPath ), mode );
}

int PathMatchAccess( const char *pszPath, int nMode )
{
	return access( Existing( pszPath ), nMode );
}

int PathMatchStat( const char *pszPath, struct stat *pStat )
{
	return stat( Existing( pszPath ), pStat );
}

int PathMatchLstat( const char *pszPath, struct stat *pStat )
{
	return lstat( Existing( pszPath ), pStat );
}

// As with scandir itself, the caller frees each entry and then the array.
int PathMatchScandir( const char *pszPath, dirent ***pppEntries, int ( *pfnFilter )( const dirent * ),
	int ( *pfnCompare )( const dirent **, const dirent ** ) )
{
	return scandir( Existing( pszPath ), pppEntries, pfnFilter, pfnCompare );
}

// The returned DIR does not need the path any more, so it outlives the temporary.
DIR *PathMatchOpendir( const char *pszPath )
{
	return opendir( Existing( pszPath ) );
}

int PathMatchChmod( const char *pszPath, mode_t mode )
{
	return chmod( Existing( pszPath ), mode );
}

int PathMatchChown( const char *pszPath, uid_t owner, gid_t group )
{
	return chown( Existing( pszPath ), owner, group );
}

int PathMatchLchown( const char *pszPath, uid_t owner, gid_t group )
{
	return lchown( Existing( pszPath ), owner, group );
}

int PathMatchUnlink( const char *pszPath )
{
	return unlink( Existing( pszPath ) );
}

int PathMatchRmdir( const char *pszPath )
{
	return rmdir( Existing( pszPath ) );
}

int PathMatchUtime( const char *pszPath, const utimbuf *pTimes )
{
	return utime( Existing( pszPath ), pTimes );
}

int PathMatchUtimes( const char *pszPath, const timeval rgTimes[2] )
{
	return utimes( Existing( pszPath ), rgTimes );
}

int PathMatchMkdir( const char *pszPath, mode_t mode )
{
	return mkdir( MaybeNew( pszPath ), mode );
}

int PathMatchMkfifo( const char *pszPath, mode_t mode )
{
	return mkfifo( MaybeNew( pszPath ), mode );
}

int PathMatchMknod( const char *pszPath, mode_t mode, dev_t device )
{
	return mknod( MaybeNew( pszPath ), mode, device );
}

// Each path gets its own match, and both temporaries live until rename returns.
int PathMatchRename( const char *pszOld, const char *pszNew )
{
	return rename( Existing( pszOld ), MaybeNew( pszNew ) );
}

int PathMatchLink( const char *pszExisting, const char *pszNew )
{
	return link( Existing( pszExisting ), MaybeNew( pszNew ) );
}

int PathMatchSymlink( const char *pszTarget, const char *pszLink )
{
	return symlink( Existing( pszTarget ), MaybeNew( pszLink ) );
}

int PathMatchMount( const char *pszSource, const char *pszTarget, const char *pszType, unsigned long ulFlags, const void *pvData )
{
	return mount( Existing( pszSource ), Existing( pszTarget ), pszType, ulFlags, pvData );
}

// The unnamed int stands where glibc's __xstat takes a structure version. It is ignored.
int PathMatchXstat( int, const char *pszPath, struct stat *pStat )
{
	return PathMatchStat( pszPath, pStat );
}

int PathMatchLxstat( int, const char *pszPath, struct stat *pStat )
{
	return PathMatchLstat( pszPath, pStat );
}

// Calls stat64 directly, because PathMatchStat fills a different structure type.
int PathMatchXstat64( int, const char *pszPath, struct stat64 *pStat )
{
	return stat64( Existing( pszPath ), pStat );
}

int PathMatchLxstat64( int, const char *pszPath, struct stat64 *pStat )
{
	return lstat64( Existing( pszPath ), pStat );
}
