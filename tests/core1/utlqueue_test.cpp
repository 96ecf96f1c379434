/*
 * Checks CUtlQueue against std::deque with seeded random operations, then pins down item numbers,
 * ring capacity and refused removals. Items are addressed by numbers that run on from the head and
 * wrap past INT32_MAX to 0, not by offsets. CTracked's live count is compared with the queue's
 * count, so an item leaked or destroyed twice shows up.
 */
#include "core1/utlqueue.h"

#include "tests/core1/tracked.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <deque>
#include <random>

using testing::ElementsAre;
using testing::HasSubstr;

static void CompareWithDeque( uint32 unSeed )
{
	std::mt19937 random( unSeed );
	CUtlQueue< CTracked > queue;
	queue.SetAllowUnstableRemoval( true );
	std::deque< int > model;
	for ( int nStep = 0; nStep < 300; nStep++ )
	{
		int nPlace = random() % std::max< size_t >( model.size(), 1 );
		// Numbers wrap, so the sum is done unsigned and masked: head INT32_MAX with place 1 gives
		// 0.
		int i = ( uint32( queue.Head() ) + nPlace ) & INT32_MAX;
		switch ( model.empty() ? 0 : random() % 7 )
		{
		case 0:
		case 1:
			queue.AddToTail( nStep );
			model.push_back( nStep );
			break;
		case 2:
			// The argument refers into the queue itself, so it has to survive a reallocation by
			// the very call that reads it.
			queue.AddToHead( queue.Element( i ) );
			ASSERT_EQ( queue.Element( i ), model[nPlace] );  // also after growth
			model.push_front( int( model[nPlace] ) );
			break;
		case 3:
			queue.AddToTail( queue.Element( i ) );
			model.push_back( int( model[nPlace] ) );
			break;
		case 4:
			ASSERT_EQ( queue.PopHead(), model.front() );
			model.pop_front();
			break;
		case 5:
			queue.Remove( i );
			model.erase( model.begin() + nPlace );
			break;
		case 6:
			queue.EnsureCapacity( nStep % 50 == 0 ? 5 * queue.Count() : 0 );
			break;
		}
		ASSERT_EQ( Walk( queue ), std::vector( model.begin(), model.end() ) );
		ASSERT_EQ( queue.Count(), int( model.size() ) );
		ASSERT_EQ( CTracked::Alive(), queue.Count() );
	}
}

TEST( UtlQueue, AgreesWithStdDeque )
{
	for ( uint32 unSeed = 0; unSeed < 200 && !HasFailure(); unSeed++ )
	{
		SCOPED_TRACE( unSeed );
		CompareWithDeque( unSeed );
		EXPECT_EQ( CTracked::Alive(), 0 );
	}
}

TEST( UtlQueue, NumbersWrapAndTheRingDoubles )
{
	CUtlQueue< int > queue;
	EXPECT_EQ( queue.Capacity(), 0 );
	EXPECT_EQ( queue.AddToHead( 1 ), 0 );
	EXPECT_EQ( queue.AddToHead( 2 ), INT32_MAX );
	EXPECT_EQ( queue.Previous( 0 ), INT32_MAX );
	EXPECT_EQ( queue.Previous( INT32_MAX ), -1 );
	while ( queue.Count() < 8 )
		queue.AddToTail( 0 );
	EXPECT_EQ( queue.Capacity(), 8 );
	// Two head insertions and six tail ones fill the numbers INT32_MAX and 0 to 6, so the ninth
	// item becomes 7 and doubles the ring.
	EXPECT_EQ( queue.AddToTail( 3 ), 7 );
	EXPECT_EQ( queue.Capacity(), 16 );
	queue.EnsureCapacity( 100 );
	EXPECT_EQ( queue.Capacity(), 128 );

	CUtlQueue< int > queueMoved = std::move( queue );
	EXPECT_THAT( Walk( queueMoved ), ElementsAre( 2, 1, 0, 0, 0, 0, 0, 0, 3 ) );
	EXPECT_TRUE( queue.IsEmpty() );
	EXPECT_DEATH( queue.EnsureCapacity( INT32_MAX ), "Out of memory" );
}

TEST( UtlQueue, RefusesWhatItCannotRemove )
{
	CUtlQueue< CTracked > queue;
	CSpewCapture spew;
	EXPECT_EQ( queue.PopHead(), 0 );
	EXPECT_THAT( spew.Take(), HasSubstr( "!IsEmpty()" ) );

	for ( int n : { 1, 2, 3 } )
		queue.AddToTail( n );
	queue.Remove( 1 );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: m_bAllowUnstableRemoval" ) );
	for ( int i : { -1, 3, INT32_MAX } )
	{
		queue.Remove( i );
		EXPECT_THAT( spew.Take(), HasSubstr( "IsValidIndex" ) );
	}
	// Numbers 0 to 2 are in use. Removing number 1 was refused without the unstable flag, but the
	// tail may go.
	queue.Remove( queue.Tail() );
	EXPECT_THAT( Walk( queue ), ElementsAre( 1, 2 ) );
}
