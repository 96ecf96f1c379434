#pragma once

// The process's allocator. Its blocks are the C library's: free() takes them, and Free() takes what
// malloc, strdup or vasprintf made. Up to 16 freed blocks of about a mebibyte are kept for the next who asks.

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
	// Never NULL: when there is no memory they say so and end the process.
	void *Alloc( size_t cub );
	void *Realloc( void *pv, size_t cub );

	// The same for a caller that has a way on without the memory: NULL, and the old block stays.
	void *TryAlloc( size_t cub );
	void *TryRealloc( void *pv, size_t cub );

	void Free( void *pv );

	// With the place that asks, for whoever counts blocks by owner.
	void *Alloc( size_t cub, const char *pchFile, int nLine );
	void *Realloc( void *pv, size_t cub, const char *pchFile, int nLine );
	void Free( void *pv, const char *pchFile, int nLine );

	MemoryStats_t GetStats() const;
	void DumpStats() const;  // prints the state of the C library's heap with Msg
};

CORE0_INTERFACE extern CMemAlloc *const g_pMemAllocTavok;
