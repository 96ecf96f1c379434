#pragma once

// Writes ZIP archives to memory or a file. An archive has at most 65,535 members and 4 GiB; further members are refused
// with k_EZipResultFailed. For a single block, see BCompressToZipArchive.
// Nothing in the product calls this unit.

#include "common/zip/ziparchive.h"

// Returns NULL on failure. An existing file is emptied. In memory, the archive can have at most cubTarget - 1 bytes; if
// pvTarget is NULL, the writer allocates the memory, and frees it in ZipWriterClose.
HZipArchive ZipWriterCreate( void *pvTarget, uint32 cubTarget, uint32 eTarget );

// Adds a file or a block of memory, which must not be empty. From a descriptor, adds the whole file, not only the part after
// the current position. Backslashes in the name become slashes. After a failure, other members can still be added, unless
// the target memory is full.
EZipResult ZipWriterAdd( HZipArchive hArchive, const char *pchName, const void *pvSource, uint32 cubSource, uint32 eSource );

// Finishes the archive and returns the memory that holds it. Nothing can be added afterwards. The outputs may be NULL.
EZipResult ZipWriterGetMemory( HZipArchive hArchive, void **ppvData, uint32 *pcubData );

// Finishes the archive and frees the handle. The archive is complete only if this returns k_EZipResultOK.
EZipResult ZipWriterClose( HZipArchive hArchive );

// Also returns true for NULL.
bool BIsZipWriterHandle( HZipArchive hArchive );

// Copies the text of a result, cut to the buffer, and returns its full length. pchBuf may be NULL.
uint32 DescribeZipWriterResult( uint32 unResult, char *pchBuf, uint32 cubBuf );

// Returns true if the name ends with the extension of a compressed file, such as ".zip". The writer stores such members
// without compressing them again.
bool BIsPrecompressedName( const char *pchName );
