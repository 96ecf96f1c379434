#pragma once

// Reads ZIP archives: lists their entries, finds one by name, and extracts it into memory or onto the disk.
// Extraction does not compare a member's CRC; whoever must trust the content checks a digest of their own.
//
// Each call that can fail also leaves its result as the calling thread's most recent one.

#include "common/zip/ziparchive.h"

#include <time.h>

// The kinds in ZipEntry_t::m_unAttributes. Folder and link can stand together, and count as a folder then.
constexpr uint32 k_unZipAttributesFile = 0x8000;
constexpr uint32 k_unZipAttributesFolder = 0xC000;
constexpr uint32 k_unZipAttributesLink = 0xA000;

struct ZipEntry_t
{
	int32 m_nIndex;
	char m_szName[k_cchZipPathMax];  // as the archive has it, so not yet a path that is safe to write to
	uint32 m_unAttributes;
	time_t m_tAccess;
	time_t m_tCreate;
	time_t m_tModify;
	uint32 m_cubCompressed;
	uint32 m_cubUncompressed;
};

// NULL on failure. Memory must outlive the handle; a descriptor need not, and the archive begins at its position.
// The root folder, under which folders are created, ends in '/'; null or empty means the working folder.
HZipArchive ZipReaderOpen(
	const void *pvSource, uint32 cubSource, uint32 eSource, const char *pchRootFolder, bool bCreateFolders );

// Index -1 answers the number of entries in m_nIndex.
EZipResult ZipReaderGetEntry( HZipArchive hArchive, int32 iIndex, ZipEntry_t *pEntry );

// The first entry of that name, or k_EZipResultNotFound and index -1. Each output may be null.
EZipResult ZipReaderFindEntry( HZipArchive hArchive, const char *pchName, bool bIgnoreCase, int32 *piIndex, ZipEntry_t *pEntry );

// Into memory: each call delivers the member's next cubTarget bytes and answers k_EZipResultMore, also with the
// last of them; the call that finds nothing left answers k_EZipResultOK. Describing, finding or extracting
// another entry in between makes the member begin again. Data that is malformed, or less than the entry's size,
// answers k_EZipResultFlate.
//
// To a descriptor or a file name: the whole member, with its times. By name, a folder entry becomes a folder under
// the root folder, and a link entry a link, unless it could lead out of the root folder (k_EZipResultWrite).
EZipResult ZipReaderExtract( HZipArchive hArchive, int32 iIndex, void *pvTarget, uint32 cubTarget, uint32 eTarget );

EZipResult ZipReaderClose( HZipArchive hArchive );

// True for a null handle too.
bool BIsZipReaderHandle( HZipArchive hArchive );

// As much of the first member of an archive in memory as pvDest holds.
bool BUnzipFirstEntryToMemory( const void *pvZip, uint32 cubZip, void *pvDest, uint32 cubDest );

// Copies as much of a result's text as fits, terminated, and answers its whole length. pchBuf may be null.
uint32 DescribeZipReaderResult( uint32 unResult, char *pchBuf, uint32 cubBuf );
