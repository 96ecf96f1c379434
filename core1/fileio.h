#pragma once

// Files and folders by path. A path may be relative and may have either kind of slash, unless a function
// says "as given"; its letters may differ in case from the names on disk (pathmatch.h). Everything here
// may be called from any thread, and blocks.

#include "core0/platform.h"
#include "core1/utlvector.h"

#include <string_view>
#include <time.h>

class CUtlBuffer;
class CUtlString;
class CValidator;
struct dirent;

constexpr int MAX_UNICODE_PATH_IN_UTF8 = 16384;

// A path made absolute, with single forward slashes and without "." and "..". Empty when there was no
// path or it is too long.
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

// Reads the whole file, of less than 2 GB, in place of what the buffer held, and makes that a text or a
// binary one. A NUL follows the last byte without being counted.
bool BLoadFileIntoBuffer( const char *pchPath, CUtlBuffer &buffer, bool bText );

// Fills one buffer after the other to its capacity; false when the file ends before that.
bool BLoadFileIntoBuffers( const char *pchPath, const CUtlVector< CUtlBuffer * > &vecBuffers );

// Writes at the descriptor's position. False, with errno set, unless the system took every byte.
bool BWriteWholeToDescriptor( int fd, const void *pvData, uint32 cubData );

// Replace the file, in place, by all that was put into the buffers; missing folders are made. False unless
// the system took every byte: the file may then be cut short.
bool BWriteBufferToFile( const CUtlBuffer &buffer, const char *pchPath, bool bFlush = false );
bool BWriteBuffersToFile( const CUtlVector< CUtlBuffer * > &vecBuffers, const char *pchPath, bool bFlush = false );

// For state files: whoever reads the file meanwhile, or after this process was killed, finds it whole, old or
// new, and a failure leaves the old one. Only in a folder that this user cannot write is it changed in place.
// A link stays a link and the file keeps its permissions; a new one is for this user alone. Its folder must
// exist. One thread at a time for each file.
bool BReplaceFile( const CUtlBuffer &buffer, const char *pchPath );

// Removes what processes have left beside the file that were killed while they replaced it. The path is not that of a link.
void RemoveAbandonedReplacements( const char *pchPath );

// Questions. All follow links, and answer false or 0 for what is not there.
bool BFileExists( const char *pchPath );  // of any kind, a folder too
bool BDirectoryExists( const char *pchPath );
int64 GetFileSizeByPath( const char *pchPath );  // -1 for anything but a regular file
int64 GetFileModificationTime( const char *pchPath );
int64 GetFileChangeTime( const char *pchPath );
bool BFileIsReadOnly( const char *pchPath );           // nobody may write it
bool BFileIsExecutable( const char *pchPath );         // somebody may run it
uint32 GetFileSystemBlockSize( const char *pchPath );  // 512 when it cannot be told

// Bytes that this user may still write there; the path as given. A failure is reported.
bool BGetFreeDiskSpace( const char *pchPath, uint64 *pcubFree );

// Both make the file, and the folders above it, when they are missing.
bool BCreateFileIfMissing( const char *pchPath );
bool BSetFileSize( const char *pchPath, int64 cubSize );

bool BMakeFileWritable( const char *pchPath );
bool BSetFileTime( const char *pchPath, time_t time );  // of access and of modification
bool BRenameFile( const char *pchFrom, const char *pchTo );
bool BUnlinkFile( const char *pchPath );  // one try
bool BDeleteFile( const char *pchPath );  // also a read-only one; true when it is gone, or never was there

// Copies a regular file; the paths as given. A new target gets the source's permissions. A target that could
// not be written whole is deleted. A file is never copied onto itself.
bool BCopyFile( const char *pchFrom, const char *pchTo, bool bFailIfExists );

// This platform has neither: they report that, and fail.
bool BMoveFile( const char *pchFrom, const char *pchTo );
int GetFileSystemType( const char *pchPath );

// True also when something of that name is there already.
bool BCreateDirectory( const char *pchPath );
bool BCreateDirectoryRecursive( const char *pchPath );
bool BCreateParentDirectories( const char *pchPath );

bool BRemoveDirectory( const char *pchPath );  // an empty one

// Removes what it can, read-only or not; true when the folder itself is gone. Links inside are removed and
// never followed. The root and a relative path are refused: what is deleted never depends on the current folder.
bool BRemoveDirectoryRecursive( const char *pchPath );

// Copies over what the target holds already, and stops at the first failure. What a link leads to is
// copied; a link that leads nowhere or in a circle is a failure, and so is a target inside the source.
bool BCopyDirectoryRecursive( const char *pchFrom, const char *pchTo );

// Puts a folder in the target's place; the paths as given. Where a rename cannot do that, the target is
// emptied, the source is copied, links as links, and removed once the copy is whole. Both stay untouched
// when the source is no folder or one lies inside the other, by whatever links or mounts they are named.
bool BMoveDirectory( const char *pchFrom, const char *pchTo );

// The sum of the files' sizes.
int64 GetDirectorySize( const char *pchPath, bool bRecursive );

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

	// Steps to the next entry, at first to the first; false when there is none, and the folder is let go.
	bool BNextFile();

	// Of a link they tell what it leads to: all 0 when it leads nowhere.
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

// Makes a new empty file that only this user can read, in TMPDIR or "/tmp". The caller removes it.
bool BGetTempFilePath( CUtlString *pstrPath );

// The number in the file's first line, or 0. A relative name is also looked for beside the running program.
uint32 ReadAppIDFromFile( const char *pchFileName );

// Local time as the host's locale writes it; a time of 0 or less means now. Either buffer may be NULL.
// False when a text does not fit.
bool BFormatLocalDateTime(
	time_t time, char *pchDate, int cubDate, char *pchTime, int cubTime, bool bShowSeconds, bool bShortDate );
bool BFormatLocalDate( time_t time, char *pchDate, int cubDate, bool bShortDate );
bool BFormatLocalTime( time_t time, char *pchTime, int cubTime, bool bShowSeconds );
