/*
 * Three threads keep swapping large blocks for new ones and mark both ends of each, so a block
 * that two threads hold at once shows up as a foreign byte.
 */
#include "core0/memalloc.h"

#include <gtest/gtest.h>
#include <malloc.h>
#include <random>
#include <thread>

// Large blocks pass through a cache that all threads share.
TEST( MemAlloc, LargeBlockIsWholeAndHasOneOwner )
{
	auto Churn = []( uint8 ubOwner ) {
		std::mt19937 random( ubOwner );
		std::pair< uint8 *, size_t > rgHeld[8] = {};
		for ( int iRound = 0; iRound < 300; iRound++ )
		{
			auto &[pub, cub] = rgHeld[random() % std::size( rgHeld )];
			EXPECT_TRUE( !pub || ( pub[0] == ubOwner && pub[cub - 1] == ubOwner ) );
			g_pMemAllocTavok->Free( pub );

			cub = 400'000 + random() % 1'300'000;
			pub = static_cast< uint8 * >( g_pMemAllocTavok->Alloc( cub ) );
			ASSERT_GE( malloc_usable_size( pub ), cub );
			pub[0] = pub[cub - 1] = ubOwner;
		}
		// The blocks still held end in the C library's free, which must therefore accept them;
		// slots still null are ignored.
		for ( auto [pub, cub] : rgHeld )
			free( pub );
	};

	std::jthread rgThreads[] = { std::jthread( Churn, 1 ), std::jthread( Churn, 2 ), std::jthread( Churn, 3 ) };
}
