/*
 * Draws blocks from memory pools and checks how a pool grows, lays out its blocks, reuses them and
 * reports misuse and leaks. In the growth test blocks are filled with their own number, so that an
 * overlap would show in their content. Messages are caught by CSpewCapture, whose Take has to run
 * between the steps so that each message is tied to its cause.
 */
#include "core1/mempool.h"

#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

using testing::HasSubstr;

TEST( MemoryPool, GrowsAsItsModeSays )
{
	const struct
	{
		int m_nGrowMode;
		int m_cGiven;
		int m_cTotal;
	} rgCases[] = {
		{ CMemoryPool::GROW_NONE, 20, 20 },
		{ CMemoryPool::GROW_FAST, 61, 20 + 40 + 60 },
		{ CMemoryPool::GROW_SLOW, 61, 80 },
		{ CMemoryPool::GROW_UNTIL_OUT, 61, 80 },
	};
	for ( const auto &test : rgCases )
	{
		CMemoryPool pool( 10, 20, test.m_nGrowMode );
		std::vector< void * > vecBlocks;
		// 61 requests are one more than three blobs of 20 hold, so steady growth needs a fourth
		// (80), while blobs of 20, 40 and 60 give 120.
		for ( int i = 0; i < 61; i++ )
		{
			if ( void *pvBlock = pool.Alloc() )
				vecBlocks.push_back( memset( pvBlock, i, 10 ) );
		}
		EXPECT_EQ( pool.Count(), test.m_cGiven );
		EXPECT_EQ( pool.TotalCount(), test.m_cTotal );

		for ( int i = 0; i < std::ssize( vecBlocks ); i++ )
		{
			EXPECT_EQ( std::string( static_cast< char * >( vecBlocks[i] ), 10 ), std::string( 10, i ) );
			pool.Free( vecBlocks[i] );
		}
		EXPECT_EQ( pool.Count(), 0 );
		EXPECT_EQ( pool.Alloc(), vecBlocks.back() );
	}
}

TEST( MemoryPool, BlocksAreNotRoundedButHoldALink )
{
	// A block of 2 bytes is widened to hold a pointer; the next block starts one more pointer
	// further on, which is 18 bytes for a size of 10 with 8-byte pointers.
	for ( auto [cubBlock, cubUsable] : { std::pair( 10, 10 ), std::pair( 2, int( sizeof( void * ) ) ) } )
	{
		CMemoryPool pool( cubBlock, 8 );
		EXPECT_EQ( pool.Alloc( cubUsable + 1 ), nullptr );
		char *pchFirst = static_cast< char * >( pool.Alloc( cubUsable ) );
		EXPECT_EQ( pool.Alloc(), pchFirst + cubUsable + sizeof( void * ) );
	}
}

TEST( MemoryPool, ABlockFreedTwiceIsHandedOutOnce )
{
	CSpewCapture spew;
	CMemoryPool pool( 16, 4 );
	void *pvBlock = pool.Alloc();
	pool.Free( pvBlock );
	pool.Free( NULL );
	EXPECT_EQ( spew.Take(), "" );
	pool.Free( pvBlock );
	EXPECT_THAT( spew.Take(), HasSubstr( "k_nMemPoolMagic_InUse" ) );
	// If the block were linked into the free list twice, both calls would return it.
	EXPECT_NE( pool.Alloc(), pool.Alloc() );
	EXPECT_EQ( pool.Count(), 2 );
}

TEST( MemoryPool, ABlobBeyondAllMemoryIsNullOrTheEnd )
{
	EXPECT_EQ( CMemoryPool( 1 << 16, 1 << 16, CMemoryPool::GROW_UNTIL_OUT ).Alloc(), nullptr );
	EXPECT_DEATH(
		( SpewOutputFunc( NULL ), CMemoryPool( 1 << 16, 1 << 16, CMemoryPool::GROW_SLOW ).Alloc() ), "Assertion Failed: pBlob" );
}

TEST( MemoryPool, TellsItsUseAndItsLeaks )
{
	CSpewCapture spew;
	CMemoryPool::SetErrorReportFunc( Warning );
	{
		CMemoryPool pool( 24, 128 );
		pool.Alloc();
		pool.Clear();
		pool.Alloc();
		pool.Free( pool.Alloc() );
		pool.PrintStats();
		EXPECT_EQ( spew.Take(), "Block size: 24 bytes\tAlloc'd: 1 (peak: 2)\tNum blobs: 1 (3.00 KB)\n" );
	}
	// The destructor reports the leak, so the function is reset only after the pool's scope has
	// ended.
	CMemoryPool::SetErrorReportFunc( NULL );
	EXPECT_EQ( spew.Take(), "Memory leak: mempool blocks left in memory: 1\n" );
}
