#pragma once

#include "core0/platform.h"

class CValidator;

// Hands out blocks of one size from large allocations, the blobs, which it keeps until it is cleared. The
// block freed last is handed out first. Sizes are not rounded: blocks are 4-byte aligned when their size is
// a multiple of 4. It has no lock.
class CMemoryPool
{
public:
	enum EGrowMode
	{
		GROW_NONE = 0,       // one blob, made at once
		GROW_FAST = 1,       // each blob is one unit larger than the last
		GROW_SLOW = 2,       // one unit a blob
		GROW_UNTIL_OUT = 3,  // the same, but without memory Alloc answers NULL; the other modes end the process
	};

	typedef void ( *ReportFunc_t )( const char *pchFormat, ... );

	// Who is told about blocks that were never freed, in any pool. At first nobody is.
	static void SetErrorReportFunc( ReportFunc_t pfnReport );

	// nBlocksPerBlob is the unit of growth, at least 1.
	CMemoryPool( int nBlockSize, int nBlocksPerBlob, int nGrowMode = GROW_FAST );
	~CMemoryPool();
	CMemoryPool( const CMemoryPool & ) = delete;
	CMemoryPool &operator=( const CMemoryPool & ) = delete;

	// Not cleared. NULL for more than a block's size, and when the pool is used up and cannot grow.
	void *Alloc() { return Alloc( m_BlockSize ); }
	void *Alloc( size_t amount );

	// Ignores NULL. A block that is free already, or was never handed out, is reported and left alone.
	void Free( void *pMem );

	// Frees every blob, with the blocks that are still out, and says nothing about them.
	void Clear();

	int Count() const { return m_BlocksAllocated; }
	int TotalCount() const { return m_TotalBlocks; }  // in use and free

	void ReportLeaks() const;
	void PrintStats() const;
	void Validate( CValidator &validator, const char *pchName );

private:
	// Followed by the blocks, each behind a word that marks it as free or in use.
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
	uint8 *m_pHeadOfFreeList;  // a free block begins with the address of the next
	int m_BlocksAllocated;
	int m_PeakAlloc;
	int m_NumBlobs;
	int m_TotalBlocks;
};
