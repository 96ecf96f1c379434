#pragma once

// Small helpers. The installer links none of the library's parts, so it cannot use theirs.

#include "core0/platform.h"

#include <string>

void mSleep( unsigned cMillisec );

// These follow links.
bool IsDir( const char *pchPath );
bool BSameDir( const std::string &strPath, const std::string &strOther );

// Returns the folder of the running program, or "." if the system does not tell.
std::string GetExeDir();

// Returns HOME or, without it, the home folder of the account; a service manager may leave the variable out. Empty if
// there is neither. The library chooses its folders in the same way.
std::string GetHomeDir();

// Locks a folder, which is created if need be, until this process ends in whatever way. Without bWait it returns false if
// another process has the lock. Where no such folder can be, it returns true: the work there will tell what is wrong.
bool BLockFolder( const std::string &strPath, bool bWait );

// Compares without regard to case.
bool BSameWord( const std::string &strWord, const char *pchOther );

// Writes "1.50 KiB", cut to the buffer. The unit of plain bytes is "iB".
void FormatSize( char *pchBuffer, unsigned cchBuffer, uint64 cubSize );
