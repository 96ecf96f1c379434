#include "core1/fileversion.h"

#include "core1/pathmatch.h"

FileVersion_t GetFileVersion( const char *pchPath )
{
	struct stat status;
	if ( PathMatchStat( pchPath, &status ) != 0 )
		return {};
	return { status.st_ino, status.st_mtim.tv_sec, status.st_mtim.tv_nsec };
}
