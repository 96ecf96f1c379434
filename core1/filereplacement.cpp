#include "core1/filereplacement.h"

#include "core0/pathtools.h"
#include "core0/threadtools.h"
#include "core1/fileio.h"
#include "core1/pathmatch.h"
#include "core1/utlbuffer.h"

#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <stdlib.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <tuple>
#include <unistd.h>

static constexpr int k_nCreateFlags = O_WRONLY | O_CREAT | O_CLOEXEC;
static constexpr mode_t k_modePrivate = S_IRUSR | S_IWUSR;

// The number only makes the name unique.
static CUtlString ReplacementPath( const char *pchPath, uint64 ulNumber )
{
	return CUtlStringBuilder( "%s.%llu.tmp", pchPath, ulNumber ).Get();
}

// Gives a file the owner and permissions of the file that it will replace, if there is one. Failures are ignored, because only
// root may change an owner, and some file systems store neither.
static void InheritAccess( int fdNew, const char *pchOldPath )
{
	struct stat old;
	if ( stat( pchOldPath, &old ) != 0 )
		return;
	std::ignore = fchown( fdNew, old.st_uid, old.st_gid );
	fchmod( fdNew, old.st_mode & ACCESSPERMS );
}

// Resolves links. If a link's target does not exist, creates it as an empty file. Returns NULL if that fails.
static const char *FileBehindLinks( const char *pchPath, char ( &rgchResolved )[PATH_MAX] )
{
	if ( realpath( pchPath, rgchResolved ) )
		return rgchResolved;

	struct stat status;
	if ( lstat( pchPath, &status ) != 0 || !S_ISLNK( status.st_mode ) )
		return pchPath;
	CFileDescriptor empty( open( pchPath, k_nCreateFlags, k_modePrivate ) );
	return realpath( pchPath, rgchResolved );
}

int CFileReplacement::Open( const char *pchPath )
{
	CPathString path( pchPath );
	CMatchedPath matched( path.GetFullPath(), true );
	char rgchResolved[PATH_MAX];
	m_strTarget = FileBehindLinks( matched, rgchResolved );
	if ( m_strTarget.IsEmpty() )
		return -1;

	const int fd = OpenBeside();
	if ( fd >= 0 )
	{
		InheritAccess( fd, m_strTarget );
		return fd;
	}
	if ( errno != EACCES && errno != EPERM && errno != EROFS )
		return -1;
	m_strBeside.Clear();
	return open( m_strTarget, k_nCreateFlags | O_TRUNC, k_modePrivate );
}

// The new version is locked while it is written. RemoveAbandonedReplacements, in whatever process, deletes only files that
// nobody has locked.
int CFileReplacement::OpenBeside()
{
	for ( uint64 ulNumber = ThreadGetCurrentId();; ulNumber++ )
	{
		m_strBeside = ReplacementPath( m_strTarget, ulNumber );
		const int fd = open( m_strBeside, k_nCreateFlags | O_EXCL, k_modePrivate );
		if ( fd < 0 && errno != EEXIST )
			return -1;
		if ( fd < 0 )
			continue;

		// Before it was locked, the file may have been taken for an abandoned one. Some file systems have no locks.
		struct stat status;
		const bool bBeingDeleted = flock( fd, LOCK_EX | LOCK_NB ) != 0 && errno == EWOULDBLOCK;
		const bool bDeleted = lstat( m_strBeside, &status ) != 0 && errno == ENOENT;
		if ( !bBeingDeleted && !bDeleted )
			return fd;
		close( fd );
	}
}

bool CFileReplacement::BCommit()
{
	// Some file systems record a rename long before the contents, and a power loss in between leaves an empty file. This sends
	// the contents on their way. Waiting for the disk would hold up the main loop, at times by 100 ms.
	std::ignore = sync_file_range( m_file.Get(), 0, 0, SYNC_FILE_RANGE_WRITE );
	if ( m_strBeside.IsEmpty() )
		return m_file.BClose();

	// Some file systems report a failed write only when the file is closed. Closing a duplicate asks them, and keeps the lock.
	CFileDescriptor duplicate( fcntl( m_file.Get(), F_DUPFD_CLOEXEC, 0 ) );
	if ( !duplicate.BClose() || rename( m_strBeside, m_strTarget ) != 0 )
		return false;
	m_strBeside.Clear();
	return true;
}

CFileReplacement::~CFileReplacement()
{
	if ( BIsOpen() && !m_strBeside.IsEmpty() )
		unlink( m_strBeside );
}

bool BReplaceFile( const CUtlBuffer &buffer, const char *pchPath )
{
	CFileReplacement file( pchPath );
	return file.BIsOpen() && BWriteWholeToDescriptor( file.GetDescriptor(), buffer.Base(), buffer.TellPut() ) && file.BCommit();
}

static void DeleteUnlessLocked( const char *pchPath )
{
	const CPathString path( pchPath );
	const CMatchedPath matched( path.GetFullPath() );
	const CFileDescriptor file( open( matched, O_WRONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC ) );
	if ( !file.BIsOpen() || flock( file.Get(), LOCK_EX | LOCK_NB ) != 0 )
		return;

	// Just before the lock, this file may have been committed, and its name may have passed to the next one.
	struct stat locked, named;
	if ( fstat( file.Get(), &locked ) == 0 && lstat( matched, &named ) == 0 && locked.st_dev == named.st_dev &&
		locked.st_ino == named.st_ino )
		unlink( matched );
}

void RemoveAbandonedReplacements( const char *pchPath )
{
	const int cchBeforeNumber = Q_strlen( Q_UnqualifiedFileName( pchPath ) ) + 1;
	for ( CDirIterator it( CUtlStringBuilder( "%s.*.tmp", pchPath ) ); it.BNextFile(); )
	{
		const uint64 ulNumber = strtoull( it.CurrentFileName() + cchBeforeNumber, NULL, 10 );
		if ( ulNumber > 0 )
			DeleteUnlessLocked( ReplacementPath( pchPath, ulNumber ) );
	}
}
