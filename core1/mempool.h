#pragma once

#include "core0/platform.h"

class CValidator;

// Allocates many blocks of one size quickly. The pool takes them from large allocations ("blobs"), which it keeps until Clear.
// Blocks are 4-byte aligned only if their size is a multiple of 4. Not thread-safe.
class CMemoryPool
{
public:
	enum EGrowMode
	{
		GROW_NONE = 0,       // one blob, allocated at once; the pool never grows
		GROW_FAST = 1,       // blobs of 1, 2, 3... times nBlocksPerBlob
		GROW_SLOW = 2,       // every blob has nBlocksPerBlob blocks
		GROW_UNTIL_OUT = 3,  // as GROW_SLOW, but Alloc returns NULL if there is no memory; the other modes end the process
	};

	typedef void ( *ReportFunc_t )( const char *pchFormat, ... );

	// Sets the function that prints leaked blocks, for all pools. Without one, nothing is printed.
	static void SetErrorReportFunc( ReportFunc_t pfnReport );

	// nBlocksPerBlob is at least 1. nGrowMode is an EGrowMode.
	CMemoryPool( int nBlockSize, int nBlocksPerBlob, int nGrowMode = GROW_FAST );
	~CMemoryPool();
	CMemoryPool( const CMemoryPool & ) = delete;
	CMemoryPool &operator=( const CMemoryPool & ) = delete;

	// The memory is not cleared. Returns NULL if amount is larger than a block, or if the pool is full and cannot grow.
	void *Alloc() { return Alloc( m_BlockSize ); }
	void *Alloc( size_t amount );

	// Ignores NULL. Asserts, and does nothing, if the block is free already or does not belong to a pool.
	void Free( void *pMem );

	// Frees all memory, even of blocks that are still in use.
	void Clear();

	int Count() const { return m_BlocksAllocated; }
	int TotalCount() const { return m_TotalBlocks; }  // in use and free

	void ReportLeaks() const;
	void PrintStats() const;
	void Validate( CValidator &validator, const char *pchName );

private:
	// The blocks follow this header. In front of each block, one word marks it as free or in use.
	struct Blob_t
	{
		Blob_t *m_pNext;
	};

	void Init();
	void AddNewBlob();

	const int m_BlockSize;
	const int m_BlocksPerBlob;
	const int m_GrowMode;

	Blob_t *m_BlobHead;
	uint8 *m_pHeadOfFreeList;  // each free block begins with the address of the next one
	int m_BlocksAllocated;
	int m_PeakAlloc;
	int m_NumBlobs;
	int m_TotalBlocks;
};
