#pragma once

// The process's allocator. It uses the C library's heap, so free() may release its blocks, and Free() may release a
// block of malloc, strdup or vasprintf. To save calls to the kernel, up to 16 freed blocks of about 1 MiB are kept
// for later allocations.

#include "core0/platform.h"

// The memory that the whole process has in use. The C library counts only the large blocks, which it maps one by one.
struct MemoryStats_t
{
	uint64 m_cBlocks;       // large blocks
	uint64 m_cubBlocks;     // their total size
	uint64 m_cubUntracked;  // the total size of all other blocks
};

class CORE0_INTERFACE CMemAlloc
{
public:
	// These never return NULL. If there is no memory, they print an error and end the process.
	void *Alloc( size_t cub );
	void *Realloc( void *pv, size_t cub );

	// These return NULL if there is no memory, and TryRealloc then leaves the old block as it is. Use them where the
	// program can go on without the memory, for instance because the size came from a file or from the network.
	void *TryAlloc( size_t cub );
	void *TryRealloc( void *pv, size_t cub );

	void Free( void *pv );

	// These also take the caller's source file and line, for a tool that counts memory by owner.
	void *Alloc( size_t cub, const char *pchFile, int nLine );
	void *Realloc( void *pv, size_t cub, const char *pchFile, int nLine );
	void Free( void *pv, const char *pchFile, int nLine );

	MemoryStats_t GetStats() const;
	void DumpStats() const;  // prints the state of the C library's heap with Msg
};

CORE0_INTERFACE extern CMemAlloc *const g_pMemAllocTavok;
