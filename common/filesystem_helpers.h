#pragma once

// Load and save whole files and KeyValues trees through the caller's file system interface. For files on the local disk,
// use core1/fileio.h.
// Nothing in the product calls this unit.

#include "core0/platform.h"

class CUtlBuffer;
class KeyValues;

typedef void *FileHandle_t;

// The meaning of a path id is up to the file system, for example a search path. It may be NULL.
class IFileSystemAccess
{
public:
	// Return the number of bytes read or written. Close cannot report an error, so Write must count only bytes that are
	// really stored.
	virtual int Read( void *pvDest, int cubDest, FileHandle_t hFile ) = 0;
	virtual int Write( const void *pvData, int cubData, FileHandle_t hFile ) = 0;

	// Takes a mode of fopen. Returns NULL on failure.
	virtual FileHandle_t Open( const char *pchFileName, const char *pchMode, const char *pchPathID ) = 0;
	virtual void Close( FileHandle_t hFile ) = 0;

	virtual void Seek( FileHandle_t hFile, int nOffset, int nWhence ) = 0;
	virtual uint32 Tell( FileHandle_t hFile ) = 0;
	virtual uint32 Size( FileHandle_t hFile ) = 0;

protected:
	~IFileSystemAccess() = default;
};

// Replaces the contents of the buffer with the whole file, and makes it a text or binary buffer. A NUL that does not count
// follows the last byte. If the file can be opened but not read completely, the buffer is empty afterwards.
bool LoadFileIntoBuffer(
	IFileSystemAccess *pFileSystem, const char *pchFileName, CUtlBuffer &buffer, bool bText, const char *pchPathID = NULL );

// Replaces the file with the contents of the buffer. Returns false if not every byte was written.
bool SaveFileIntoBuffer(
	IFileSystemAccess *pFileSystem, const char *pchFileName, const CUtlBuffer &buffer, const char *pchPathID = NULL );

// Like KeyValues::LoadFromFile and SaveToFile, but fail without an assertion if an argument is NULL.
bool LoadKeyValuesFromFile(
	IFileSystemAccess *pFileSystem, const char *pchFileName, KeyValues *pTree, const char *pchPathID = NULL );
bool SaveKeyValuesToFile( IFileSystemAccess *pFileSystem, const char *pchFileName, const KeyValues *pTree,
	const char *pchPathID = NULL, bool bAllPeers = false, bool bLowerCaseNames = false );
