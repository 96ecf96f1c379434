#pragma once

// Reads ZIP archives: lists the entries, finds them by name, and extracts them to memory or files.
//
//	HZipArchive hZip = ZipReaderOpen( pchPath, 0, k_EZipSourceFileName, "/tmp/out/", true );
//	ZipEntry_t entry;
//	if ( ZipReaderFindEntry( hZip, "readme.txt", true, NULL, &entry ) == k_EZipResultOK )
//		ZipReaderExtract( hZip, entry.m_nIndex, pchTarget, 0, k_EZipSourceFileName );
//	ZipReaderClose( hZip );
//
// Extraction does not check a member's CRC. To detect changed data, compare a digest of your own. To unpack a single block
// in memory, use common/zip/zipbuffer.h.
// Nothing in the product calls this unit.

#include "common/zip/ziparchive.h"

#include <time.h>

// Values of ZipEntry_t::m_unAttributes. An entry can have the bits of both folder and link, and is then a folder.
constexpr uint32 k_unZipAttributesFile = 0x8000;
constexpr uint32 k_unZipAttributesFolder = 0xC000;
constexpr uint32 k_unZipAttributesLink = 0xA000;

struct ZipEntry_t
{
	int32 m_nIndex;
	char m_szName[k_cchZipPathMax];  // as in the archive: not safe as a path, it may contain ".."
	uint32 m_unAttributes;
	time_t m_tAccess;
	time_t m_tCreate;
	time_t m_tModify;
	uint32 m_cubCompressed;
	uint32 m_cubUncompressed;
};

// Returns NULL on failure. An archive in memory must outlive the handle. A descriptor is duplicated, and the archive starts
// at its current position. With bCreateFolders, extraction creates missing folders below pchRootFolder, which must end
// with '/'; NULL or "" means the working folder.
HZipArchive ZipReaderOpen(
	const void *pvSource, uint32 cubSource, uint32 eSource, const char *pchRootFolder, bool bCreateFolders );

// Describes an entry. For index -1, m_nIndex becomes the number of entries.
EZipResult ZipReaderGetEntry( HZipArchive hArchive, int32 iIndex, ZipEntry_t *pEntry );

// Finds the first entry with the name. If there is none, returns k_EZipResultNotFound, and the index is -1. piIndex and
// pEntry may be NULL.
EZipResult ZipReaderFindEntry( HZipArchive hArchive, const char *pchName, bool bIgnoreCase, int32 *piIndex, ZipEntry_t *pEntry );

// To memory: each call copies the next cubTarget bytes of the entry and returns k_EZipResultMore, even if these are the last
// ones. When nothing is left, a call returns k_EZipResultOK. Any call about another entry restarts the extraction. If the
// data is damaged or shorter than the entry's size, returns k_EZipResultFlate.
//
// To a descriptor or file name: writes the whole entry and sets its times. With a file name, a folder entry creates a folder
// below the root folder, and a link entry creates a symbolic link. A link that could lead out of the root folder is
// refused with k_EZipResultWrite.
EZipResult ZipReaderExtract( HZipArchive hArchive, int32 iIndex, void *pvTarget, uint32 cubTarget, uint32 eTarget );

EZipResult ZipReaderClose( HZipArchive hArchive );

// Also returns true for NULL.
bool BIsZipReaderHandle( HZipArchive hArchive );

// Extracts the first entry of an archive in memory, at most cubDest bytes.
bool BUnzipFirstEntryToMemory( const void *pvZip, uint32 cubZip, void *pvDest, uint32 cubDest );

// Copies the text of a result, cut to the buffer, and returns its full length. pchBuf may be NULL.
uint32 DescribeZipReaderResult( uint32 unResult, char *pchBuf, uint32 cubBuf );
