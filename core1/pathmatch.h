#pragma once

// Finds files whose names differ in case from the path that was asked for. Game content often names files in another case than
// they have on disk, and this file system distinguishes case. So call the C library's file functions through the wrappers
// below. They first search for the name as it is on disk. If there is none, the C library gets the path unchanged and sets errno
// as usual.
//
// The cost: one more system call if the path exists as written, else a search in its folder. If the environment variable
// DBG_PATHMATCH is set, each search is printed to standard error. Only ASCII letters match in both cases. Any thread may call.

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

// For k_EPathMatchLowered and k_EPathMatchChanged, *ppszOut receives the path as it is on disk, else NULL. If the path fits into
// pszOutBuf it is stored there, else in a new block that the caller frees. With bAllowBasenameMismatch, the last name need not
// exist; it then stays as the caller has written it.
EPathMatch pathmatch( const char *pszIn, char **ppszOut, bool bAllowBasenameMismatch, char *pszOutBuf, size_t cubOutBuf );

// Like realpath, but finds the path in any case. The result is cut to the buffer, which has 1 to 4096 bytes. Returns NULL on
// failure.
extern "C" __attribute__( ( visibility( "default" ) ) ) char *TavokRealPath(
	const char *pszPath, char *pszResolvedPath, size_t cubResolvedPath );

// The path as it is on disk, or the caller's path if no other exists. The caller's string must outlive this object.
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

// Each function is named after the C library's function that it calls, with the same arguments and the same result.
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

// Older forms of stat and lstat. nVersion is ignored, because the C library has only one version of the record left.
int PathMatchXstat( int nVersion, const char *pszPath, struct stat *pStat );
int PathMatchLxstat( int nVersion, const char *pszPath, struct stat *pStat );
int PathMatchXstat64( int nVersion, const char *pszPath, struct stat64 *pStat );
int PathMatchLxstat64( int nVersion, const char *pszPath, struct stat64 *pStat );
