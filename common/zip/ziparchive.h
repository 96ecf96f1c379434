#pragma once

// Types of both the ZIP reader (common/zip/zipreader.h) and the ZIP writer (common/zip/zipwriter.h). They report every
// failure as an EZipResult; they do not log or assert.

#include "core0/platform.h"

// Says what a pvSource or pvTarget argument is.
enum EZipSource : uint32
{
	k_EZipSourceDescriptor = 1,  // an open file descriptor, converted by PvFromZipDescriptor
	k_EZipSourceFileName = 2,
	k_EZipSourceMemory = 3,
	k_EZipSourceFolder = 4,  // not supported: the writer returns k_EZipResultFailed
};

inline void *PvFromZipDescriptor( int fd )
{
	return reinterpret_cast< void * >( intptr_t( fd ) );
}

inline int ZipDescriptorFromPv( const void *pv )
{
	return static_cast< int >( reinterpret_cast< intptr_t >( pv ) );
}

// System errors use bits 8 to 15, the caller's errors bits 16 to 23, and internal errors bits 24 to 31.
enum EZipResult : uint32
{
	k_EZipResultOK = 0,
	k_EZipResultRecent = 1,  // never returned; stands for this thread's last result in DescribeZip...Result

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

// An archive that is open for reading or writing. A handle is for one thread at a time. Calls with a NULL handle return
// k_EZipResultArgs. A reader's handle in a call of the writer, or the reverse, returns k_EZipResultWrongMode.
struct ZipArchive_t;
using HZipArchive = ZipArchive_t *;

// The maximum size of a member's name, a root folder or a link's target, with the terminator.
constexpr uint32 k_cchZipPathMax = 4096;
