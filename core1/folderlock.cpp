#include "core1/folderlock.h"

#include "core0/pathtools.h"
#include "core0/threadtools.h"
#include "core1/pathmatch.h"

#include <errno.h>
#include <fcntl.h>
#include <limits.h>
#include <sys/file.h>

static int OpenFolderOf( const char *pchPath )
{
	char rgchFolder[PATH_MAX];
	if ( !Q_ExtractFilePath( pchPath, rgchFolder, sizeof( rgchFolder ) ) )
		return -1;
	return PathMatchOpen( rgchFolder, O_RDONLY | O_DIRECTORY | O_CLOEXEC );
}

CFolderLock::CFolderLock( const char *pchPath ) : m_folder( OpenFolderOf( pchPath ) )
{
	constexpr int k_cAttempts = 250;
	for ( int i = 0; i < k_cAttempts && m_folder.BIsOpen(); i++ )
	{
		if ( flock( m_folder.Get(), LOCK_EX | LOCK_NB ) == 0 || errno != EWOULDBLOCK )
			return;
		ThreadSleep( 1 );
	}
}
