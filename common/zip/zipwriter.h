#pragma once

// Writes a ZIP archive into memory or a file, a member at a time. An archive holds at most 65,535 members and
// 4 GiB; a member beyond that is refused with k_EZipResultFailed.
//
// Each call that can fail also leaves its result as the calling thread's most recent one.

#include "common/zip/ziparchive.h"

// NULL on failure. A file is created or emptied. Memory of cubTarget bytes holds an archive of one byte less; with
// a null pvTarget the writer allocates it, and frees it when it is closed.
HZipArchive ZipWriterCreate( void *pvTarget, uint32 cubTarget, uint32 eTarget );

// Adds a whole file, wherever a descriptor stands, or memory that is not empty. Backslashes in the name become
// slashes. A member that fails is not listed and the archive goes on, except that memory which has run full takes
// no more members.
EZipResult ZipWriterAdd( HZipArchive hArchive, const char *pchName, const void *pvSource, uint32 cubSource, uint32 eSource );

// Ends the archive, and may be asked again. Each output may be null.
EZipResult ZipWriterGetMemory( HZipArchive hArchive, void **ppvData, uint32 *pcubData );

// Ends the archive and frees the handle. Only k_EZipResultOK means that the archive is whole.
EZipResult ZipWriterClose( HZipArchive hArchive );

// True for a null handle too.
bool BIsZipWriterHandle( HZipArchive hArchive );

// Copies as much of a result's text as fits, terminated, and answers its whole length. pchBuf may be null.
uint32 DescribeZipWriterResult( uint32 unResult, char *pchBuf, uint32 cubBuf );

// Whether the name's ending shows compressed content. Such a member is stored, any other deflated.
bool BIsPrecompressedName( const char *pchName );
