#pragma once

// What the ZIP reader (common/zip/zipreader.h) and the writer (common/zip/zipwriter.h) share: the kinds of source,
// the results and the handle. Neither logs or asserts; every outcome is a result.

#include "core0/platform.h"

// Where an archive or a member comes from, or goes to. It says what the pointer beside it means.
enum EZipSource : uint32
{
	k_EZipSourceDescriptor = 1,  // an open descriptor, made a pointer by PvFromZipDescriptor
	k_EZipSourceFileName = 2,
	k_EZipSourceMemory = 3,
	k_EZipSourceFolder = 4,  // known to the writer only, which refuses it
};

inline void *PvFromZipDescriptor( int fd )
{
	return reinterpret_cast< void * >( intptr_t( fd ) );
}

inline int ZipDescriptorFromPv( const void *pv )
{
	return static_cast< int >( reinterpret_cast< intptr_t >( pv ) );
}

// Bits 8 to 15 are for failures of the system, 16 to 23 for the caller's, 24 to 31 for the module's own.
enum EZipResult : uint32
{
	k_EZipResultOK = 0,
	k_EZipResultRecent = 1,  // never answered: asks for the text of this thread's most recent result

	k_EZipResultNoDuplicate = 0x100,
	k_EZipResultNoFile = 0x200,
	k_EZipResultNoMemory = 0x300,
	k_EZipResultWrite = 0x400,
	k_EZipResultNotFound = 0x500,
	k_EZipResultMore = 0x600,
	k_EZipResultCorrupt = 0x700,
	k_EZipResultRead = 0x800,

	k_EZipResultArgs = 0x10000,
	k_EZipResultNotMemory = 0x20000,
	k_EZipResultMemorySize = 0x30000,
	k_EZipResultFailed = 0x40000,
	k_EZipResultEnded = 0x50000,
	k_EZipResultMisSize = 0x60000,
	k_EZipResultPartialUnzip = 0x70000,
	k_EZipResultWrongMode = 0x80000,

	k_EZipResultNotInited = 0x1000000,
	k_EZipResultSeek = 0x2000000,
	k_EZipResultNoChange = 0x4000000,
	k_EZipResultFlate = 0x5000000,
};

// An archive that is being read or written. One thread at a time may use it; different handles are independent.
// A null handle answers k_EZipResultArgs, one of the other kind k_EZipResultWrongMode.
struct ZipArchive_t;
using HZipArchive = ZipArchive_t *;

// Of a member's name, a root folder or a link's target, with the terminator.
constexpr uint32 k_cchZipPathMax = 4096;
