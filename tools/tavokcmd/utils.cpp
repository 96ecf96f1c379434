#include "tools/tavokcmd/utils.h"

#include <filesystem>
#include <stdio.h>
#include <strings.h>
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

std::string GetExeDir()
{
	std::error_code error;
	const std::filesystem::path exe = std::filesystem::read_symlink( "/proc/self/exe", error );
	return exe.has_parent_path() ? exe.parent_path() : ".";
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
