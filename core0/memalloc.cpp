#include "core0/memalloc.h"

#include "core0/dbg.h"
#include "core0/threadtools.h"

#include <algorithm>
#include <malloc.h>
#include <mutex>
#include <stdlib.h>
#include <sys/mman.h>
#include <utility>

namespace
{
// The address sanitizer has to see every block end.
#if defined( __SANITIZE_ADDRESS__ )
constexpr bool k_bCacheLargeBlocks = false;
#else
constexpr bool k_bCacheLargeBlocks = true;
#endif

// At 32 bits the C library maps every block of half a mebibyte or more anew, and touching fresh pages costs more than
// encrypting them. Streams of large messages ask for the same sizes over and over, so a few such blocks are kept.
// No thread waits for another here: if the lock is taken, the C library allocates or frees the block.
//
// The blocks have no header of ours, because malloc_usable_size tells their size. So a block from malloc can be kept, and one
// from here can go to realloc or free. Up to 24 MiB are kept until the process ends.
class CLargeBlockCache
{
public:
	// Returns NULL if no kept block has a suitable size.
	void *Take( size_t cub )
	{
		if ( !BIsCachedSize( cub ) )
			return NULL;
		std::unique_lock lock( m_mutex, std::try_to_lock );
		if ( !lock )
			return NULL;

		for ( Block_t &block : m_rgBlocks )
		{
			if ( block.m_cub >= cub && block.m_cub / 2 < cub )
				return std::exchange( block, {} ).m_pv;
		}
		return NULL;
	}

	// Returns the block that the caller must free instead: none, an older one that made room, or pv itself.
	void *Keep( void *pv )
	{
		const size_t cub = malloc_usable_size( pv );
		if ( !BIsCachedSize( cub ) )
			return pv;
		std::unique_lock lock( m_mutex, std::try_to_lock );
		if ( !lock )
			return pv;

		Block_t *pSlot = std::ranges::find( m_rgBlocks, nullptr, &Block_t::m_pv );
		if ( pSlot == std::end( m_rgBlocks ) )
			pSlot = &m_rgBlocks[m_cEvictions++ % k_cBlocks];
		return std::exchange( *pSlot, { pv, cub } ).m_pv;
	}

private:
	struct Block_t
	{
		void *m_pv = NULL;
		size_t m_cub = 0;
	};

	static constexpr size_t k_cBlocks = 16;
	static constexpr size_t k_cubSmallest = 512 * 1024;
	static constexpr size_t k_cubLargest = 1536 * 1024;

	static bool BIsCachedSize( size_t cub ) { return k_bCacheLargeBlocks && cub >= k_cubSmallest && cub <= k_cubLargest; }

	CThreadMutex m_mutex;
	Block_t m_rgBlocks[k_cBlocks];
	size_t m_cEvictions = 0;
};

constinit CLargeBlockCache s_largeBlocks;

// A block of many mebibytes is filled as soon as it is made: a file, a message, an HTTP body. With small pages the page
// faults take several times as long as the copying. This is only advice; a kernel without huge pages ignores it.
void *WithHugePages( void *pv, size_t cub )
{
	constexpr size_t k_cubSmallest = 4 * 1024 * 1024;
	constexpr uintptr_t k_cubPage = 4096;
	if ( pv && cub >= k_cubSmallest )
	{
		// The whole of the block's mapping: one that is split in two cannot grow without a copy.
		const uintptr_t cubBefore = uintptr_t( pv ) % k_cubPage;
		madvise( static_cast< char * >( pv ) - cubBefore, cubBefore + malloc_usable_size( pv ), MADV_HUGEPAGE );
	}
	return pv;
}
}  // namespace

static constinit CMemAlloc s_memAlloc;
CMemAlloc *const g_pMemAllocTavok = &s_memAlloc;

static void *OrEnd( void *pv, size_t cub )
{
	if ( !pv )
		Error( "Out of memory: %zu bytes\n", cub );
	return pv;
}

// For a size of 0, malloc may return NULL, which callers would take for a failure. So this allocates at least one byte.
void *CMemAlloc::TryAlloc( size_t cub )
{
	void *pvCached = s_largeBlocks.Take( cub );
	return pvCached ? pvCached : WithHugePages( malloc( cub ? cub : 1 ), cub );
}

void *CMemAlloc::TryRealloc( void *pv, size_t cub )
{
	return pv ? WithHugePages( realloc( pv, cub ? cub : 1 ), cub ) : TryAlloc( cub );
}

void *CMemAlloc::Alloc( size_t cub )
{
	return OrEnd( TryAlloc( cub ), cub );
}

void *CMemAlloc::Realloc( void *pv, size_t cub )
{
	return OrEnd( TryRealloc( pv, cub ), cub );
}

void CMemAlloc::Free( void *pv )
{
	free( s_largeBlocks.Keep( pv ) );
}

void *CMemAlloc::Alloc( size_t cub, const char *, int )
{
	return Alloc( cub );
}

void *CMemAlloc::Realloc( void *pv, size_t cub, const char *, int )
{
	return Realloc( pv, cub );
}

void CMemAlloc::Free( void *pv, const char *, int )
{
	Free( pv );
}

MemoryStats_t CMemAlloc::GetStats() const
{
	const struct mallinfo2 info = mallinfo2();
	return { info.hblks, info.hblkhd, info.uordblks };
}

void CMemAlloc::DumpStats() const
{
	const struct mallinfo2 info = mallinfo2();
	Msg( "Heap: %zu bytes, of which %zu are in use and %zu are free\n", info.arena, info.uordblks, info.fordblks );
	Msg( "Mapped: %zu bytes in %zu blocks\n", info.hblkhd, info.hblks );
}
