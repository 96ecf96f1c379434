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
#include <sys/sendfile.h>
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

// Opens a new file without a name in the target's folder. The system deletes it when it is closed, unless it has got a name. Not
// every file system can do this. The descriptor can be read too, because BCopyBeside may need the contents.
static int OpenNameless( const char *pchTarget )
{
	const CUtlString strFolder( pchTarget, Q_UnqualifiedFileName( pchTarget ) - pchTarget );
	return open( strFolder, O_RDWR | O_TMPFILE | O_CLOEXEC, k_modePrivate );
}

int CFileReplacement::Open( const char *pchPath )
{
	CPathString path( pchPath );
	CMatchedPath matched( path.GetFullPath(), true );
	char rgchResolved[PATH_MAX];
	m_strTarget = FileBehindLinks( matched, rgchResolved );
	if ( m_strTarget.IsEmpty() )
		return -1;

	int fd = OpenNameless( m_strTarget );
	if ( fd < 0 )
		fd = CreateBeside();
	if ( fd >= 0 )
	{
		InheritAccess( fd, m_strTarget );
		return fd;
	}
	if ( errno != EACCES && errno != EPERM && errno != EROFS )
		return -1;
	m_bInPlace = true;
	return open( m_strTarget, k_nCreateFlags | O_TRUNC, k_modePrivate );
}

// Calls the function with a name beside the old file until that name is free. Returns the function's result.
template < class TMake >
int CFileReplacement::MakeBeside( TMake Make )
{
	for ( uint64 ulNumber = ThreadGetCurrentId();; ulNumber++ )
	{
		CUtlString strPath = ReplacementPath( m_strTarget, ulNumber );
		const int nResult = Make( strPath.Get() );
		if ( nResult >= 0 )
			m_strBeside = std::move( strPath );
		if ( nResult >= 0 || errno != EEXIST )
			return nResult;
	}
}

int CFileReplacement::CreateBeside()
{
	return MakeBeside( []( const char *pchPath ) { return open( pchPath, k_nCreateFlags | O_EXCL, k_modePrivate ); } );
}

// Gives the nameless file a name beside the old one.
bool CFileReplacement::BLinkBeside()
{
	const CFormatBuffer< 32 > nameless( "/proc/self/fd/%d", m_file.Get() );
	auto Link = [&]( const char *pchPath ) { return linkat( AT_FDCWD, nameless, AT_FDCWD, pchPath, AT_SYMLINK_FOLLOW ); };
	return MakeBeside( Link ) == 0;
}

// For machines without /proc, and file systems that have nameless files but cannot link them.
bool CFileReplacement::BCopyBeside()
{
	CFileDescriptor copy( CreateBeside() );
	if ( !copy.BIsOpen() )
		return false;

	InheritAccess( copy.Get(), m_strTarget );
	off_t nOffset = 0;
	ssize_t cubSent;
	do
		cubSent = TEMP_FAILURE_RETRY( sendfile( copy.Get(), m_file.Get(), &nOffset, INT_MAX ) );
	while ( cubSent > 0 );
	return cubSent == 0 && copy.BClose();
}

bool CFileReplacement::BCommit()
{
	// Some file systems record a rename long before the contents, and a power loss in between leaves an empty file. This sends
	// the contents on their way. Waiting for the disk would hold up the main loop, at times by 100 ms.
	std::ignore = sync_file_range( m_file.Get(), 0, 0, SYNC_FILE_RANGE_WRITE );
	if ( m_bInPlace )
		return m_file.BClose();

	const bool bNamed = !m_strBeside.IsEmpty() || BLinkBeside() || BCopyBeside();
	if ( !bNamed || !m_file.BClose() || rename( m_strBeside, m_strTarget ) != 0 )
		return false;
	m_strBeside.Clear();
	return true;
}

CFileReplacement::~CFileReplacement()
{
	if ( !m_strBeside.IsEmpty() )
		unlink( m_strBeside );
}

bool BReplaceFile( const CUtlBuffer &buffer, const char *pchPath )
{
	CFileReplacement file( pchPath );
	return file.BIsOpen() && BWriteWholeToDescriptor( file.GetDescriptor(), buffer.Base(), buffer.TellPut() ) && file.BCommit();
}
