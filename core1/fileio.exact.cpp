// Files by exact name. Each function tries its system call first and creates folders only if that fails, so the usual
// case costs one call.

#include "core1/fileio.h"

#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

static constexpr mode_t k_modeNewFolder = 0777;

// Call it after a failure. Returns true if the cause was a missing parent folder, and that folder exists now.
static bool BCreateMissingParent( std::string_view path )
{
	if ( errno != ENOENT )
		return false;
	size_t iSlash = path.rfind( '/', path.find_last_not_of( '/' ) );
	return iSlash != path.npos && BCreateDirectoryRecursiveExact( std::string( path.substr( 0, iSlash ) ).c_str() );
}

bool BCreateDirectoryRecursiveExact( const char *pchPath )
{
	auto BMake = [=] { return mkdir( pchPath, k_modeNewFolder ) == 0; };
	if ( BMake() || ( BCreateMissingParent( pchPath ) && BMake() ) )
		return true;

	struct stat status;
	return errno == EEXIST && stat( pchPath, &status ) == 0 && S_ISDIR( status.st_mode );
}

int OpenFileExact( const char *pchPath, int nFlags, uint32 unMode )
{
	auto Open = [=] { return open( pchPath, nFlags | O_CLOEXEC, unMode ); };
	int fd = Open();
	return fd < 0 && ( nFlags & O_CREAT ) && BCreateMissingParent( pchPath ) ? Open() : fd;
}

bool BRenameFileExact( const char *pchFrom, const char *pchTo )
{
	if ( rename( pchFrom, pchTo ) == 0 )
		return true;

	// ENOENT can also mean that the source is missing, which must not leave new folders behind.
	struct stat status;
	return errno == ENOENT && lstat( pchFrom, &status ) == 0 && BCreateMissingParent( pchTo ) && rename( pchFrom, pchTo ) == 0;
}

bool BDeleteFileExact( const char *pchPath )
{
	return unlink( pchPath ) == 0 || errno == ENOENT || errno == ENOTDIR;
}

int64 GetFileSizeExact( const char *pchPath )
{
	struct stat status;
	return stat( pchPath, &status ) == 0 && S_ISREG( status.st_mode ) ? status.st_size : -1;
}
