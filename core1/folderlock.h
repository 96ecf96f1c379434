#pragma once

#include "core1/filedescriptor.h"

// Makes processes that share a file take turns. Hold one while the file's latest state is read, changed and written back, or
// a change that another process saves in between is lost:
//
//	CFolderLock lock( pchPath );
//	if ( GetFileVersion( pchPath ) != m_version )
//		MergeFile( pchPath );
//	return BReplaceFile( buffer, pchPath );
//
// It locks the file's folder, because BReplaceFile puts a new file in place of the old one. The folder must exist. Only other
// holders of such a lock are kept out, not those who just read or write.
class CFolderLock
{
public:
	// Waits for another holder, but no longer than a quarter of a second: a process that hangs must not stop the others. After
	// that, and where the file system has no locks, it returns without the lock.
	explicit CFolderLock( const char *pchPath );

private:
	CFileDescriptor m_folder;
};
