#pragma once

#include "core0/platform.h"

// Shows whether another process has written a file: if two versions are equal, nobody has changed the file in between.
struct FileVersion_t
{
	bool operator==( const FileVersion_t & ) const = default;
	bool BExists() const { return m_ulInode != 0; }

	uint64 m_ulInode = 0;  // BReplaceFile changes it each time
	int64 m_nSeconds = 0;
	int64 m_nNanoseconds = 0;
};

FileVersion_t GetFileVersion( const char *pchPath );
