/*
 * Tests how CUtlMemory grows and shrinks, then CUtlVector, partly against std::vector with random
 * operations. Memory may be owned or a caller's array, and a caller's array must not be outgrown
 * or replaced. Bad indexes are expected to raise an assertion and leave the contents alone, while
 * sizes too large make the BTry calls return false and the plain calls end the process. CTracked's
 * live count and the recorded destruction order check element lifetimes.
 */
#include "public/core1/utlvector.h"

#include "public/core1/utlstring.h"
#include "tests/core1/tracked.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <array>
#include <random>

using testing::ElementsAre;
using testing::HasSubstr;

// The first four capacities of a vector that is filled one element at a time.
template < size_t cubElement >
static std::vector< int > Capacities( int nGrowSize = 0, int nInitSize = 0 )
{
	CUtlVector< std::array< char, cubElement > > vec( nGrowSize, nInitSize );
	std::vector< int > vecSeen;
	while ( vecSeen.size() < 4 )
	{
		vec.AddToTail();
		if ( vecSeen.empty() || vecSeen.back() != vec.NumAllocated() )
			vecSeen.push_back( vec.NumAllocated() );
	}
	return vecSeen;
}

TEST( UtlMemory, StartsAt32BytesAndDoublesOrSteps )
{
	EXPECT_THAT( Capacities< 1 >(), ElementsAre( 32, 64, 128, 256 ) );
	EXPECT_THAT( Capacities< 4 >(), ElementsAre( 8, 16, 32, 64 ) );
	// The first block covers at least 32 bytes: 12-byte elements need three of them, 36 bytes.
	EXPECT_THAT( Capacities< 12 >(), ElementsAre( 3, 6, 12, 24 ) );
	EXPECT_THAT( Capacities< 44 >(), ElementsAre( 1, 2, 4, 8 ) );
	// A grow size of 10 adds ten at a time, while 0 doubles from the initial size.
	EXPECT_THAT( Capacities< 4 >( 10 ), ElementsAre( 10, 20, 30, 40 ) );
	EXPECT_THAT( Capacities< 4 >( 0, 5 ), ElementsAre( 5, 10, 20, 40 ) );
}

TEST( UtlMemory, ShrinksOnlyOnSoundRequests )
{
	CUtlMemory< int > memory( 1, 16 );
	memory[3] = 7;
	CSpewCapture spew;
	memory.Purge( 20, true );
	EXPECT_THAT( spew.Take(), HasSubstr( "numElements <= m_nAllocationCount" ) );
	memory.Purge( -1, true );
	EXPECT_THAT( spew.Take(), HasSubstr( "numElements >= 0" ) );
	memory.Grow( -15 );
	EXPECT_THAT( spew.Take(), HasSubstr( "num > 0" ) );
	EXPECT_EQ( memory.NumAllocated(), 16 );

	// Index 3 is the last that fits in four elements, so its value must survive both shrinks, with
	// and without realloc.
	for ( auto [numElements, bRealloc] : { std::pair( 8, false ), std::pair( 4, true ) } )
	{
		memory.Purge( numElements, bRealloc );
		EXPECT_EQ( memory.NumAllocated(), numElements );
		EXPECT_EQ( memory[3], 7 );
	}
	memory.Purge( 0, false );
	EXPECT_EQ( memory.Base(), nullptr );
	EXPECT_EQ( spew.Take(), "" );
}

TEST( UtlMemory, LeavesACallersBlockAloneUntilConverted )
{
	const int rgn[] = { 1, 2, 3 };
	CUtlMemory< int > memory( 0, 100 );
	// From here the memory points at rgn, and since that array is const it becomes read-only.
	memory.SetExternalBuffer( rgn, 3 );
	EXPECT_TRUE( memory.IsReadOnly() );

	CSpewCapture spew;
	memory.Purge();
	memory.SetGrowSize( 4 );
	memory.EnsureCapacity( 4 );
	EXPECT_THAT( spew.Take(), testing::AllOf( HasSubstr( "!IsExternallyAllocated()" ), HasSubstr( "Assertion Failed: 0" ) ) );
	EXPECT_EQ( memory.Base(), rgn );
	EXPECT_EQ( memory.NumAllocated(), 3 );

	// Copies the three elements into an owned block. Grow size 0 means doubling, so asking for one
	// more gives 6.
	memory.ConvertToOwnedMemory( 0 );
	memory.Grow( 1 );
	EXPECT_EQ( memory.NumAllocated(), 6 );
	EXPECT_THAT( std::vector( memory.Base(), memory.Base() + 3 ), ElementsAre( 1, 2, 3 ) );
}

TEST( UtlMemory, NeverWrapsASize )
{
	CUtlMemory< int > memory( 0, 8 );
	EXPECT_FALSE( memory.BTryGrow( INT32_MAX ) );
	// 0x40000001 ints take 0x100000004 bytes, which would wrap to 4 in 32 bits and look like a
	// tiny request.
	EXPECT_FALSE( memory.BTryEnsureCapacity( 0x40000001 ) );
	EXPECT_EQ( memory.NumAllocated(), 8 );

	CUtlVector< int > vec;
	vec.AddToTail( 1 );
	EXPECT_DEATH( vec.AddCountToTail( INT32_MAX ), "Out of memory" );
	EXPECT_DEATH( vec.EnsureCapacity( 0x40000001 ), "Out of memory" );
}

TEST( UtlVector, AgreesWithStdVector )
{
	std::mt19937 random( 1 );
	CUtlVector< CTracked > vec;
	std::vector< int > model;
	for ( int nStep = 0; nStep < 20000; nStep++ )
	{
		int nValue = random() % 50;
		// iPlace can equal the size, which is a valid place to insert. cRun is cut to the elements
		// behind it, so removals stay in range.
		int iPlace = random() % ( model.size() + 1 );
		int cBehind = model.size() - iPlace;
		int cRun = std::min< int >( cBehind, random() % 4 );
		switch ( random() % 8 )
		{
		case 0:
			ASSERT_EQ( vec.AddToTail( nValue ), int( model.size() ) );
			model.push_back( nValue );
			break;
		case 1:
			ASSERT_EQ( vec.InsertBefore( iPlace, nValue ), iPlace );
			model.insert( model.begin() + iPlace, nValue );
			break;
		case 2:
			ASSERT_EQ( vec.InsertCountBefore( iPlace, 3, std::array< CTracked, 3 >{ nValue, 1, 2 }.data() ), iPlace );
			model.insert( model.begin() + iPlace, { nValue, 1, 2 } );
			break;
		case 3:
			vec.RemoveCount( iPlace, cRun );
			model.erase( model.begin() + iPlace, model.begin() + iPlace + cRun );
			break;
		case 4:
			if ( cBehind == 0 )
				break;
			// FastRemove fills the hole with the last element instead of shifting the rest, hence
			// the model's copy from back().
			vec.FastRemove( iPlace );
			model[iPlace] = model.back();
			model.pop_back();
			break;
		case 5:
		{
			auto it = std::ranges::find( model, nValue );
			ASSERT_EQ( vec.FindAndRemove( nValue ), it != model.end() );
			if ( it != model.end() )
				model.erase( it );
			break;
		}
		case 6:
			vec.InsertBefore( iPlace );
			model.insert( model.begin() + iPlace, 0 );
			break;
		case 7:
			// Lets 6 of 50 values through: SetCount often cuts the vector down, and frequent cuts
			// would keep it short.
			if ( nValue > 5 )
				break;
			vec.SetCount( iPlace + nValue );
			model.resize( iPlace + nValue );
			break;
		}
		ASSERT_EQ( Walk( vec ), model );
		ASSERT_EQ( CTracked::Alive(), vec.Count() );
	}
	vec.Purge();
	EXPECT_EQ( CTracked::Alive(), 0 );
}

TEST( UtlVector, RefusesPlacesOutsideIt )
{
	CUtlVector< int > vec;
	vec.AddCountToTail( 2 );
	CSpewCapture spew;
	// With two elements, 2 is still a place to insert, so 3 is the first refused one.
	for ( int elem : { -1, 3, INT32_MAX, INT32_MIN } )
	{
		EXPECT_EQ( vec.InsertBefore( elem, 1 ), -1 );
		EXPECT_EQ( vec.InsertCountBefore( elem, 2 ), -1 );
		EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: (elem == Count()) || IsValidIndex(elem)" ) );
		vec.Remove( elem );
		vec.FastRemove( elem );
		EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: IsValidIndex(elem)" ) );
		// For INT32_MAX the sum elem + num would overflow an int, yet the request must still be
		// refused.
		vec.RemoveCount( elem, 1 );
		EXPECT_THAT( spew.Take(), HasSubstr( elem < 0 ? "elem >= 0" : "elem + num <= Count()" ) );
	}
	EXPECT_EQ( vec.AddCountToTail( -1 ), -1 );
	EXPECT_THAT( Walk( vec ), ElementsAre( 0, 0 ) );
}

TEST( UtlVector, StaysInsideACallersArray )
{
	int rgn[] = { 0, 0, 99 };
	CUtlVector< int > vec( rgn, 2 );
	vec.AddToTail( 1 );
	CSpewCapture spew;
	// One slot of two is left, so a request for two is refused whole and the next single addition
	// still fits.
	EXPECT_EQ( vec.AddCountToTail( 2 ), -1 );
	EXPECT_EQ( vec.AddToTail( 2 ), 1 );
	EXPECT_EQ( vec.AddToTail( 3 ), -1 );
	EXPECT_EQ( vec.InsertBefore( 0, 3 ), -1 );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: 0" ) );
	EXPECT_THAT( rgn, ElementsAre( 1, 2, 99 ) );

	// The source lies in the vector itself, so the 2 must be carried to the front within the
	// caller's array.
	vec.SetFromArray( &vec[1], 1 );
	EXPECT_EQ( vec.Base(), rgn );
	EXPECT_THAT( Walk( vec ), ElementsAre( 2 ) );
}

TEST( UtlVector, ReportsAndSurvivesASourceInsideIt )
{
	CUtlVector< CTracked > vec( 1 );  // every insertion moves the block
	vec.AddToTail( 1 );
	vec.AddToTail( 2 );
	CSpewCapture spew;
	vec.AddToTail( vec[0] );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: (&src < Base()) || (&src >= (Base() + Count()) )" ) );
	vec.InsertBefore( 0, vec[1] );
	EXPECT_THAT( Walk( vec ), ElementsAre( 2, 1, 2, 1 ) );
	// After the report the vector still doubles to 2,1,2,1,2,1,2,1, and the next call takes three
	// from index 3: 1,2,1.
	vec.AddVectorToTail( vec );
	EXPECT_THAT( spew.Take(), HasSubstr( "&src != this" ) );
	vec.SetFromArray( &vec[3], 3 );
	EXPECT_THAT( spew.Take(), HasSubstr( "!pArray ||" ) );
	EXPECT_THAT( Walk( vec ), ElementsAre( 1, 2, 1 ) );
	EXPECT_EQ( CTracked::Alive(), 3 );
}

TEST( UtlVector, DestroysFromLastToFirst )
{
	std::vector< int > vecOrder;
	{
		CUtlVector< std::shared_ptr< void > > vec;
		// shared_ptr runs its deleter even for a null pointer, so an element records its number
		// when destroyed.
		for ( int i = 0; i < 5; i++ )
			vec.AddToTail( std::shared_ptr< void >( nullptr, [&, i]( void * ) { vecOrder.push_back( i ); } ) );
		// Destroys 2, then 1, and leaves 0, 3, 4 for the destructor, which goes 4, 3, 0.
		vec.RemoveCount( 1, 2 );
	}
	EXPECT_THAT( vecOrder, ElementsAre( 2, 1, 4, 3, 0 ) );
}

TEST( UtlVector, MovesAndCopiesOnPurpose )
{
	static_assert( !std::is_copy_constructible_v< CUtlVector< int > > );
	CUtlVector< CUtlVector< std::unique_ptr< int > > > vecRows;
	CUtlVector< std::unique_ptr< int > > vecRow;
	vecRow.AddToTail( std::make_unique< int >( 5 ) );
	vecRows.AddToTail( std::move( vecRow ) );
	EXPECT_TRUE( vecRow.IsEmpty() );
	vecRow = std::move( vecRows[0] );
	EXPECT_EQ( *vecRow.Tail(), 5 );

	CCopyableUtlVector< CTracked > vecFirst, vecSecond;
	vecFirst.AddToTail( 1 );
	vecSecond.AddToTail( 9 );
	// Assignment replaces the 9 with a copy of the 1, so the later change to vecFirst doesn't
	// show.
	vecSecond = vecFirst;
	vecFirst[0] = 2;
	EXPECT_THAT( Walk( vecSecond ), ElementsAre( 1 ) );
	EXPECT_EQ( CTracked::Alive(), 2 );
}

TEST( UtlVector, ClaimsWhatItsElementsOwn )
{
	CUtlVector< CUtlString > vecNames;
	vecNames.AddToTail( "name" );
	CValidator validator;
	vecNames.Validate( validator, "vecNames" );
	EXPECT_TRUE( validator.IsClaimed( vecNames.Base() ) );
	EXPECT_TRUE( validator.IsClaimed( vecNames[0].Get() ) );
}
