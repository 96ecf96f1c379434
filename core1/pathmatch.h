#pragma once

// Content and code do not agree on the case of file names, and the file system cares. So every call that
// takes a path goes through a wrapper here, which first looks for the name as it is on disk. A path that
// matches nothing reaches the C library unchanged, and the error is the library's own.
//
// A path that exists as written costs one more system call. One that does not exist, as that of a new file,
// costs a reading of its folder. With DBG_PATHMATCH in the environment the search is printed to the error
// output. Letters are ASCII letters. Any thread may call.

#include <dirent.h>
#include <stdio.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <utime.h>

enum EPathMatch
{
	k_EPathMatchUnchanged = 0,  // exists as written
	k_EPathMatchLowered = 1,    // exists in lower case
	k_EPathMatchChanged = 2,    // found by reading folders
	k_EPathMatchFailed = 3,
};

// *ppszOut is the path as it is on disk when that is lowered or changed, else NULL. It lies in pszOutBuf if
// it fits; if not, the caller frees it. With bAllowBasenameMismatch the last component may be missing, and
// then keeps the caller's letters.
EPathMatch pathmatch( const char *pszIn, char **ppszOut, bool bAllowBasenameMismatch, char *pszOutBuf, size_t cubOutBuf );

// realpath of the matched path, cut to the buffer, which has 1 to 4096 bytes. NULL on any failure.
extern "C" __attribute__( ( visibility( "default" ) ) ) char *TavokRealPath(
	const char *pszPath, char *pszResolvedPath, size_t cubResolvedPath );

// The matched path, or the caller's own where there is no other; that must outlive this object.
class CMatchedPath
{
public:
	explicit CMatchedPath( const char *pszPath, bool bMayBeNew = false );
	~CMatchedPath();
	CMatchedPath( const CMatchedPath & ) = delete;
	CMatchedPath &operator=( const CMatchedPath & ) = delete;

	const char *Get() const { return m_pszMatch ? m_pszMatch : m_pszPath; }
	operator const char *() const { return Get(); }

private:
	const char *m_pszPath;
	char *m_pszMatch;
	char m_rgchBuffer[512];
};

// Each is the C library's function of that name, with its arguments and its result.
FILE *PathMatchFopen( const char *pszPath, const char *pszMode );
FILE *PathMatchFopen64( const char *pszPath, const char *pszMode );
FILE *PathMatchFreopen( const char *pszPath, const char *pszMode, FILE *pStream );
int PathMatchOpen( const char *pszPath, int nFlags, mode_t mode = 0 );
int PathMatchOpen64( const char *pszPath, int nFlags, mode_t mode = 0 );
int PathMatchCreat( const char *pszPath, mode_t mode );
int PathMatchCreat64( const char *pszPath, mode_t mode );
int PathMatchAccess( const char *pszPath, int nMode );
int PathMatchStat( const char *pszPath, struct stat *pStat );
int PathMatchLstat( const char *pszPath, struct stat *pStat );
int PathMatchScandir( const char *pszPath, dirent ***pppEntries, int ( *pfnFilter )( const dirent * ),
	int ( *pfnCompare )( const dirent **, const dirent ** ) );
DIR *PathMatchOpendir( const char *pszPath );
int PathMatchChmod( const char *pszPath, mode_t mode );
int PathMatchChown( const char *pszPath, uid_t owner, gid_t group );
int PathMatchLchown( const char *pszPath, uid_t owner, gid_t group );
int PathMatchUnlink( const char *pszPath );
int PathMatchRmdir( const char *pszPath );
int PathMatchUtime( const char *pszPath, const utimbuf *pTimes );
int PathMatchUtimes( const char *pszPath, const timeval rgTimes[2] );
int PathMatchMkdir( const char *pszPath, mode_t mode );
int PathMatchMkfifo( const char *pszPath, mode_t mode );
int PathMatchMknod( const char *pszPath, mode_t mode, dev_t device );
int PathMatchRename( const char *pszOld, const char *pszNew );
int PathMatchLink( const char *pszExisting, const char *pszNew );
int PathMatchSymlink( const char *pszTarget, const char *pszLink );  // the target is matched from the current folder
int PathMatchMount(
	const char *pszSource, const char *pszTarget, const char *pszType, unsigned long ulFlags, const void *pvData );

// stat and lstat with the version of the record, of which the C library has only one left.
int PathMatchXstat( int nVersion, const char *pszPath, struct stat *pStat );
int PathMatchLxstat( int nVersion, const char *pszPath, struct stat *pStat );
int PathMatchXstat64( int nVersion, const char *pszPath, struct stat64 *pStat );
int PathMatchLxstat64( int nVersion, const char *pszPath, struct stat64 *pStat );
