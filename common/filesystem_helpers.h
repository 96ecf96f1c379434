#pragma once

// Whole files and KeyValues trees, through a file system that the caller brings. For files on the
// machine's own disk there is core1/fileio.h.

#include "core0/platform.h"

class CUtlBuffer;
class KeyValues;

typedef void *FileHandle_t;

// A path id names a search path of the file system's own; it may be NULL.
class IFileSystemAccess
{
public:
	// They answer how many bytes they moved. Close has no way to fail, so Write counts only what is stored.
	virtual int Read( void *pvDest, int cubDest, FileHandle_t hFile ) = 0;
	virtual int Write( const void *pvData, int cubData, FileHandle_t hFile ) = 0;

	// The mode is that of fopen. NULL on failure.
	virtual FileHandle_t Open( const char *pchFileName, const char *pchMode, const char *pchPathID ) = 0;
	virtual void Close( FileHandle_t hFile ) = 0;

	virtual void Seek( FileHandle_t hFile, int nOffset, int nWhence ) = 0;
	virtual uint32 Tell( FileHandle_t hFile ) = 0;
	virtual uint32 Size( FileHandle_t hFile ) = 0;

protected:
	~IFileSystemAccess() = default;
};

// Reads the whole file in place of what the buffer held, and makes that a text or a binary one. A NUL follows
// the last byte without being counted. The buffer is empty when the file opened but could not be read whole.
bool LoadFileIntoBuffer(
	IFileSystemAccess *pFileSystem, const char *pchFileName, CUtlBuffer &buffer, bool bText, const char *pchPathID = NULL );

// Replaces the file by all that was put into the buffer. False unless every byte was written.
bool SaveFileIntoBuffer(
	IFileSystemAccess *pFileSystem, const char *pchFileName, const CUtlBuffer &buffer, const char *pchPathID = NULL );

// KeyValues::LoadFromFile and SaveToFile for arguments that may be missing, which is a failure and no report.
bool LoadKeyValuesFromFile(
	IFileSystemAccess *pFileSystem, const char *pchFileName, KeyValues *pTree, const char *pchPathID = NULL );
bool SaveKeyValuesToFile( IFileSystemAccess *pFileSystem, const char *pchFileName, const KeyValues *pTree,
	const char *pchPathID = NULL, bool bAllPeers = false, bool bLowerCaseNames = false );
