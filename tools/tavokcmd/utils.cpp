#include "tools/tavokcmd/utils.h"

#include <errno.h>
#include <fcntl.h>
#include <filesystem>
#include <pwd.h>
#include <stdio.h>
#include <stdlib.h>
#include <strings.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

void mSleep( unsigned cMillisec )
{
	usleep( cMillisec * 1000 );
}

bool IsDir( const char *pchPath )
{
	std::error_code error;
	return std::filesystem::is_directory( pchPath, error );
}

bool BSameDir( const std::string &strPath, const std::string &strOther )
{
	std::error_code error;
	return std::filesystem::equivalent( strPath, strOther, error );
}

std::string GetExeDir()
{
	std::error_code error;
	const std::filesystem::path exe = std::filesystem::read_symlink( "/proc/self/exe", error );
	return exe.has_parent_path() ? exe.parent_path() : ".";
}

std::string GetHomeDir()
{
	if ( const char *pchHome = getenv( "HOME" ); pchHome && *pchHome )
		return pchHome;
	const passwd *pAccount = getpwuid( getuid() );
	return pAccount ? pAccount->pw_dir : "";
}

bool BLockFolder( const std::string &strPath, bool bWait )
{
	for ( ;; )
	{
		mkdir( strPath.c_str(), 0700 );
		const int hFolder = open( strPath.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC );
		if ( hFolder < 0 )
			return true;

		const bool bLocked = flock( hFolder, bWait ? LOCK_EX : LOCK_EX | LOCK_NB ) == 0;
		const int nError = errno;

		// The process that had the lock may have deleted the folder. Then somebody else can lock a new one.
		struct stat info;
		const bool bDeleted = fstat( hFolder, &info ) == 0 && info.st_nlink == 0;
		if ( bLocked && !bDeleted )
			return true;

		close( hFolder );
		if ( !bLocked && nError != EINTR )
			return nError != EWOULDBLOCK;
	}
}

bool BSameWord( const std::string &strWord, const char *pchOther )
{
	return strcasecmp( strWord.c_str(), pchOther ) == 0;
}

void FormatSize( char *pchBuffer, unsigned cchBuffer, uint64 cubSize )
{
	static constexpr const char *k_rgpchUnits[] = { "iB", "KiB", "MiB", "GiB", "TiB", "PiB" };

	long double flSize = cubSize;
	size_t iUnit = 0;
	for ( ; flSize >= 1024 && iUnit + 1 < std::size( k_rgpchUnits ); iUnit++ )
		flSize /= 1024;
	snprintf( pchBuffer, cchBuffer, "%.2Lf %s", flSize, k_rgpchUnits[iUnit] );
}
