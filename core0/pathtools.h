#pragma once

// Paths as text. Only the current folder, the program's own path and the home folder come from the system; nothing
// here checks whether a file exists. Slashes and backslashes both separate names.
//
// Functions that write to a buffer take its whole size. If the result does not fit, they return false and leave the
// buffer empty.

#include "core0/platform.h"

inline bool PathSeparator( char ch )
{
	return ch == '/' || ch == '\\';
}

CORE0_INTERFACE bool Q_IsAbsolutePath( const char *pchPath );

// Makes a path absolute: a relative one starts at pchBase, or without a base at the current folder. Resolves "." and "..", but no
// links, and writes '/' between the names. ".." at the root stays at the root. A last slash is kept.
CORE0_INTERFACE bool Q_MakeAbsolutePath( char *pchDest, int cubDest, const char *pchPath, const char *pchBase = NULL );

// Resolves "." and ".." and puts single '/' between the names. A first and a last slash stay. Unlike
// Q_MakeAbsolutePath it fails if ".." leads above the path's start, so it can guard names that come from outside.
CORE0_INTERFACE bool V_FixupPathName( char *pchDest, int cubDest, const char *pchPath );

// Removes the last name in place: "a/b/c" and "a/b/c/" become "a/b/", and "a" becomes "". Returns false if there is no name.
CORE0_INTERFACE bool Q_StripLastDir( char *pchPath );

CORE0_INTERFACE void Q_FixSlashes( char *pchPath, char chSeparator = '/' );
CORE0_INTERFACE void V_FixDoubleSlashes( char *pchPath );  // replaces each run of slashes by one

// Copies the folder with its last slash. Returns false, with an empty string, if the path has no slash.
CORE0_INTERFACE bool Q_ExtractFilePath( const char *pchPath, char *pchDest, int cubDest );

// Returns the part of pchPath after its last slash.
CORE0_INTERFACE const char *Q_UnqualifiedFileName( const char *pchPath );

// Returns the part of pchPath after the last dot of the file's name, or NULL if the name has no dot.
CORE0_INTERFACE const char *Q_GetFileExtension( const char *pchPath );

// Writes the path of the running program.
CORE0_INTERFACE bool PLAT_GetExecutablePath( char *pchDest, int cubDest );

// Writes the user's home folder: HOME, or the folder of the account where HOME is not set or empty, as for a daemon.
CORE0_INTERFACE bool Plat_GetHomeFolder( char *pchDest, int cubDest );
