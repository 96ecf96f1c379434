#pragma once

// Files and folders by path. A path may be relative and may use either kind of slash. It is normalised with CPathString
// first, unless a comment says "as given". Its letters may differ in case from the names on disk (see pathmatch.h).
// Every function blocks, and may be called from any thread.
//
// Looking for a name that does not exist reads its whole folder. Code that creates many files uses the functions with
// "Exact" in their name.

#include "core0/platform.h"
#include "public/core1/utlvector.h"

#include <string_view>
#include <time.h>

class CUtlBuffer;
class CUtlString;
class CValidator;
struct dirent;

constexpr int MAX_UNICODE_PATH_IN_UTF8 = 16384;

// A normalised path: absolute, with single forward slashes, and without "." and "..". It is empty if the input was NULL
// or too long.
class CPathString
{
public:
	// A relative path starts at the base folder, or without one at the current folder.
	explicit CPathString( const char *pchPath, const char *pchBaseDirectory = NULL );
	CPathString( const CPathString &other );
	CPathString &operator=( const CPathString &other );
	~CPathString();

	const char *GetFullPath() const { return m_pchPath; }
	bool BValid() const { return m_pchPath != NULL; }

	// Converted on first use.
	const wchar_t *GetWidePath();
	void PrecomputeWidePath();

	virtual void Validate( CValidator &validator, const char *pchName );

private:
	char *m_pchPath = NULL;
	wchar_t *m_pwchPath = NULL;
};

// Replaces the buffer's contents with the whole file (less than 2 GB) and makes it a text or binary buffer. A NUL is
// stored after the data but not counted.
bool BLoadFileIntoBuffer( const char *pchPath, CUtlBuffer &buffer, bool bText );

// Fills the buffers in order, each to its capacity. Returns false if the file ends first.
bool BLoadFileIntoBuffers( const char *pchPath, const CUtlVector< CUtlBuffer * > &vecBuffers );

// Writes at the descriptor's position. Returns false, with errno set, unless every byte was written.
[[nodiscard]] bool BWriteWholeToDescriptor( int fd, const void *pvData, uint32 cubData );

// These overwrite the file in place with the buffers' contents, and create missing folders. They return false unless
// every byte was written; the file may then be truncated. For files that must survive a crash, use BReplaceFile.
[[nodiscard]] bool BWriteBufferToFile( const CUtlBuffer &buffer, const char *pchPath, bool bFlush = false );
[[nodiscard]] bool BWriteBuffersToFile( const CUtlVector< CUtlBuffer * > &vecBuffers, const char *pchPath, bool bFlush = false );

// Replaces a file atomically, by writing a new file and renaming it (see filereplacement.h). Readers see the old or the new
// contents even if this process is killed, and a failure keeps the old file. If the folder is not writable, the file is
// overwritten in place instead.
//
// A symbolic link is followed and stays a link. An existing file keeps its permissions; a new one gets mode 0600. The
// folder must exist. If two threads replace the same file at once, one of the two contents stays.
[[nodiscard]] bool BReplaceFile( const CUtlBuffer &buffer, const char *pchPath );

// These follow links, and return false or 0 if the path does not exist.
bool BFileExists( const char *pchPath );  // of any kind, a folder too
bool BDirectoryExists( const char *pchPath );
bool BIsSameFile( const char *pchPath, const char *pchOther );  // or the same folder
int64 GetFileSizeByPath( const char *pchPath );                 // -1 for anything but a regular file
int64 GetFileModificationTime( const char *pchPath );
int64 GetFileChangeTime( const char *pchPath );
bool BFileIsReadOnly( const char *pchPath );           // nobody may write it
bool BFileIsExecutable( const char *pchPath );         // somebody may run it
uint32 GetFileSystemBlockSize( const char *pchPath );  // 512 if unknown

// The free bytes available to this user on the path's file system; the path is used as given. A failure asserts.
bool BGetFreeDiskSpace( const char *pchPath, uint64 *pcubFree );

// These create the file and its parent folders if they are missing.
[[nodiscard]] bool BCreateFileIfMissing( const char *pchPath );
[[nodiscard]] bool BSetFileSize( const char *pchPath, int64 cubSize );

bool BMakeFileWritable( const char *pchPath );
bool BSetFileTime( const char *pchPath, time_t time );  // of access and of modification
[[nodiscard]] bool BRenameFile( const char *pchFrom, const char *pchTo );
bool BUnlinkFile( const char *pchPath );  // false also if the file does not exist
bool BDeleteFile( const char *pchPath );  // also a read-only file; true if the file does not exist afterwards

// Copies a regular file; the paths are used as given. A new target gets the source's permissions. If the copy fails
// part-way, the target is deleted. Copying a file onto itself fails.
[[nodiscard]] bool BCopyFile( const char *pchFrom, const char *pchTo, bool bFailIfExists );

// Not implemented on this platform: these assert and fail.
bool BMoveFile( const char *pchFrom, const char *pchTo );
int GetFileSystemType( const char *pchPath );

// These also return true if a file or folder of that name already exists.
bool BCreateDirectory( const char *pchPath );
bool BCreateDirectoryRecursive( const char *pchPath );
bool BCreateParentDirectories( const char *pchPath );

bool BRemoveDirectory( const char *pchPath );  // the folder must be empty

// Deletes a folder with its contents, including read-only files, and continues after errors. Returns true if the folder
// is gone. Links inside are deleted, never followed. It refuses "/" and relative paths, so what is deleted never
// depends on the current folder.
bool BRemoveDirectoryRecursive( const char *pchPath );

// Copies a folder's contents over whatever the target holds, and stops at the first failure. Links are followed. A
// broken or circular link is a failure, and so is a target inside the source.
[[nodiscard]] bool BCopyDirectoryRecursive( const char *pchFrom, const char *pchTo );

// Renames a folder; the paths are used as given. If a rename is not possible, it empties the target, copies the source
// (links as links) and then deletes the source. That fallback changes nothing and fails if a path is relative, the
// source is not a folder, or one folder lies inside the other, even through links or mounts.
[[nodiscard]] bool BMoveDirectory( const char *pchFrom, const char *pchTo );

// The sum of the files' sizes.
int64 GetDirectorySize( const char *pchPath, bool bRecursive );

// The "Exact" functions pass the path to the system as given and never search for other spellings, so their cost does
// not grow with the folder. They are for folders whose names the caller controls, such as a download's staging folder.
// Once a file exists, every other function here finds it by the same path without a search.

// Like open(), and returns the descriptor or -1. Adds O_CLOEXEC. With O_CREAT it also creates missing parent folders.
[[nodiscard]] int OpenFileExact( const char *pchPath, int nFlags, uint32 unMode = 0700 );

// Replaces an existing target, and creates the target's missing parent folders.
[[nodiscard]] bool BRenameFileExact( const char *pchFrom, const char *pchTo );

[[nodiscard]] bool BCopyFileExact( const char *pchFrom, const char *pchTo, bool bFailIfExists );  // see BCopyFile

bool BCreateDirectoryRecursiveExact( const char *pchPath );  // true if the folder exists afterwards
bool BDeleteFileExact( const char *pchPath );                // true if the file does not exist afterwards
int64 GetFileSizeExact( const char *pchPath );               // -1 for anything but a regular file

// False for "." and "..".
inline bool BIsRealDirEntry( std::string_view name )
{
	return name != "." && name != "..";
}

// The entries of one folder that match a pattern, in DESCENDING alphabetical order, without "." and "..".
// The names are those that were there at construction.
//
//	for ( CDirIterator it( pchFolder, "*.vdf" ); it.BNextFile(); )
//		Load( it.CurrentFileName() );
//
// Case does not matter. "*" and "*.*" match every name, '?' one character, and '*' runs to the first
// occurrence of the character after it and no further: "*.txt" does not match "a.b.txt". Something must be
// left for a '*' at the end: "a*" does not match "a".
class CDirIterator
{
public:
	explicit CDirIterator( const char *pchSearchPath );  // folder, slash, pattern
	CDirIterator( const char *pchDirectory, const char *pchPattern );
	~CDirIterator();
	CDirIterator( const CDirIterator & ) = delete;
	CDirIterator &operator=( const CDirIterator & ) = delete;

	// Moves to the next entry; call it once before reading the first. At the end it closes the folder and returns
	// false.
	bool BNextFile();

	// For a link, size, times and kind are those of its target. They are 0 if the link is broken.
	const char *CurrentFileName() const;
	int64 CurrentFileLength() const { return m_current.m_cubSize; }
	int64 CurrentFileWriteTime() const { return m_current.m_timeModified; }
	int64 CurrentFileCreateTime() const { return m_current.m_timeChanged; }  // the last change of its status
	bool BCurrentIsDir() const { return m_current.m_bDirectory; }
	bool BCurrentIsRealEntry() const;

private:
	struct Status_t
	{
		int64 m_cubSize;
		int64 m_timeModified;
		int64 m_timeChanged;
		bool m_bDirectory;
	};

	void DirFindFirst( const char *pchSearchPath );
	void DirFindNext();
	void DirFindClose();

	int m_fdDirectory = -1;
	dirent **m_ppEntries = NULL;  // ascending
	int m_cEntries = 0;
	int m_iCurrent = 0;  // counts down from m_cEntries
	Status_t m_current = {};
};

// Creates an empty file with mode 0600 in TMPDIR or "/tmp", and stores its path. The caller deletes the file.
bool BGetTempFilePath( CUtlString *pstrPath );

// Returns the number in the file's first line, or 0. A relative name is also looked for in the program's folder.
uint32 ReadAppIDFromFile( const char *pchFileName );

// Formats a time in the local time zone and the host's locale; 0 or less means now. Either buffer may be NULL. Returns
// false if a string does not fit.
bool BFormatLocalDateTime(
	time_t time, char *pchDate, int cubDate, char *pchTime, int cubTime, bool bShowSeconds, bool bShortDate );
bool BFormatLocalDate( time_t time, char *pchDate, int cubDate, bool bShortDate );
bool BFormatLocalTime( time_t time, char *pchTime, int cubTime, bool bShowSeconds );
