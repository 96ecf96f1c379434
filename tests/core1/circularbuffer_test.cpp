/*
 * Runs random writes and reads on a ring buffer beside a plain string that models it, and compares
 * bytes and fill level after each round. The generator has a fixed seed, so a failure repeats.
 */
#include "core1/circularbuffer.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <memory>
#include <random>

using RingPtr_t = std::unique_ptr< CCircularBuffer, decltype( []( CCircularBuffer *p ) { FreeCircularBuffer( p ); } ) >;

TEST( CircularBuffer, HoldsTheNewestBytesInOrder )
{
	std::mt19937 random( 1 );
	for ( int nSize : { 1, 4, 13 } )
	{
		RingPtr_t pRing( AllocateCircularBuffer( nSize ) );
		std::string sModel;
		for ( int iRound = 0; iRound < 10000; ++iRound )
		{
			// Most rounds ask for 0 to nSize bytes, every eighth for up to 3 * nSize - 1, which
			// overruns the ring.
			std::string sBytes( random() % ( iRound % 8 ? nSize + 1 : 3 * nSize ), '\0' );
			int cub = int( sBytes.size() );
			if ( random() % 2 )
			{
				std::ranges::generate( sBytes, std::ref( random ) );
				ASSERT_EQ( pRing->Write( sBytes.data(), cub ), cub );
				sModel += sBytes;
				// The oldest bytes give way: with size 4, "abc" followed by "de" leaves "bcde",
				// and Write still reports both bytes as taken.
				sModel.erase( 0, std::max( int( sModel.size() ) - nSize, 0 ) );
			}
			else
			{
				sBytes.resize( pRing->Read( sBytes.data(), cub ) );
				ASSERT_EQ( sBytes, sModel.substr( 0, cub ) );
				sModel.erase( 0, cub );
			}
			ASSERT_EQ( pRing->GetReadAvailable(), int( sModel.size() ) );
		}
	}
}

TEST( CircularBuffer, TakesNothingWithoutRoomOrLength )
{
	char rgch[4] = "abc";
	RingPtr_t pEmpty( AllocateCircularBuffer( 0 ) );
	EXPECT_EQ( pEmpty->Write( rgch, 3 ), 0 );
	EXPECT_EQ( pEmpty->Read( rgch, 3 ), 0 );

	RingPtr_t pRing( AllocateCircularBuffer( 4 ) );
	pRing->Write( rgch, 3 );
	EXPECT_EQ( pRing->Write( rgch, -1 ), 0 );
	EXPECT_EQ( pRing->Peek( rgch, -1 ), 0 );
	EXPECT_EQ( pRing->Advance( -1 ), 0 );
	EXPECT_EQ( pRing->Advance( 9 ), 3 );
}
