/*
 * Tests CUtlLinkedList, in which an element keeps its index while its links change. The first test
 * applies random operations to the list and to a std::deque of index and element pairs;
 * CIndexModel predicts which index the list hands out next, and CTracked counts the living
 * elements. The other tests cover nodes outside the chain, invalid indices, removal within a loop,
 * moving, and running out of indices.
 */
#include "public/core1/utllinkedlist.h"

#include "tests/core1/indexmodel.h"
#include "tests/core1/tracked.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <deque>
#include <random>

using testing::ElementsAre;
using testing::HasSubstr;

TEST( UtlLinkedList, AgreesWithStdDeque )
{
	std::mt19937 random( 3 );
	CUtlLinkedList< CTracked > list;
	std::deque< std::pair< int, int > > model;  // index and element
	CIndexModel indices;
	for ( int nStep = 0; nStep < 20000; nStep++ )
	{
		// The maximum avoids a division by zero. For an empty model the iterator is not used, as
		// case 0 is then forced.
		auto it = model.begin() + random() % std::max< size_t >( model.size(), 1 );
		switch ( model.empty() ? 0 : random() % 9 )
		{
		case 0:
			ASSERT_EQ( list.AddToTail( nStep ), model.emplace_back( indices.Take(), nStep ).first );
			break;
		case 1:
			// The argument refers to an element of the same list, so it must survive if adding a
			// node moves the storage.
			ASSERT_EQ( list.AddToHead( list[it->first] ), indices.Take() );
			model.emplace_front( list.Head(), int( it->second ) );
			break;
		case 2:
		{
			int i = indices.Take();
			ASSERT_EQ( list.InsertBefore( it->first, nStep ), i );
			model.emplace( it, i, nStep );
			break;
		}
		case 3:
			list.LinkToTail( it->first );
			std::rotate( it, it + 1, model.end() );
			break;
		case 4:
			list.LinkToHead( it->first );
			std::rotate( model.begin(), it, it + 1 );
			break;
		case 5:
		// Removal has two cases so that three of the nine choices add and three remove, which lets
		// the size wander instead of growing steadily.
		case 6:
			list.Free( it->first );
			indices.Release( it->first );
			model.erase( it );
			break;
		case 7:
			ASSERT_EQ( list.PopHead(), model.front().second );
			indices.Release( model.front().first );
			model.pop_front();
			break;
		case 8:
			// Clearing is made rare, or the list would stay short.
			if ( random() % 100 != 0 )
				break;
			list.RemoveAll();
			model.clear();
			indices = {};
			break;
		}

		ASSERT_EQ( list.Count(), int( model.size() ) );
		ASSERT_EQ( CTracked::Alive(), list.Count() );
		ASSERT_EQ( Walk( list.Slots() ), indices.InUse() );
		int i = list.Head();
		int iBefore = list.InvalidIndex();
		for ( auto [iExpected, nElement] : model )
		{
			// One walk forwards checks both directions, since each node's Previous must be the
			// node just left.
			ASSERT_TRUE( i == iExpected && list[i] == nElement && list.Previous( i ) == iBefore );
			iBefore = std::exchange( i, list.Next( i ) );
		}
		ASSERT_EQ( i, list.InvalidIndex() );
		ASSERT_EQ( iBefore, list.Tail() );
	}
}

TEST( UtlLinkedList, OwnsNodesThatAreNotLinked )
{
	{
		CUtlLinkedList< CTracked > list;
		int i = list.AddToTail( 1 );
		list.Unlink( i );
		// Unlinking a node twice does no harm: it still owns its slot and element.
		list.Unlink( i );
		EXPECT_TRUE( list.IsValidIndex( i ) && !list.IsInList( i ) && list.IsEmpty() );
		EXPECT_EQ( list.Next( i ), -1 );
		list.LinkToTail( list.Alloc() );
		EXPECT_THAT( Walk( list ), ElementsAre( 0 ) );
		// The unlinked element is alive as well, and the list's destructor must destroy it too.
		EXPECT_EQ( CTracked::Alive(), 2 );
	}
	EXPECT_EQ( CTracked::Alive(), 0 );
}

TEST( UtlLinkedList, NeverFreesASlotTwice )
{
	CUtlLinkedList< CTracked > list;
	list.AddToTail( 1 );
	list.Free( list.AddToTail( 2 ) );
	CSpewCapture spew;
	// Slot 1 has been freed, slot 2 was never handed out, and -1 is the invalid index.
	for ( int i : { 1, 2, -1 } )
	{
		for ( auto pfn : { &decltype( list )::Free, &decltype( list )::Unlink, &decltype( list )::LinkToTail } )
		{
			( list.*pfn )( i );
			EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: IsValidIndex(elem)" ) );
		}
		EXPECT_EQ( list.Next( i ), -1 );
		EXPECT_THAT( spew.Take(), HasSubstr( "CUtlLinkedList::Next: invalid index " + std::to_string( i ) ) );
	}
	EXPECT_EQ( list.InsertBefore( 1, 5 ), -1 );
	// The freed slot comes back once and is followed by a new one. Had a refused Free put slot 1
	// among the free ones again, the second call would return 1 too.
	EXPECT_EQ( list.AddToTail( 3 ), 1 );
	EXPECT_EQ( list.AddToTail( 4 ), 2 );
	EXPECT_THAT( Walk( list ), ElementsAre( 1, 3, 4 ) );
}

TEST( UtlLinkedList, FindsFreesInALoopAndMoves )
{
	CUtlLinkedList< int, int64 > list;
	for ( int n : { 1, 2, 3, 4, 3, 6 } )
		list.AddToTail( n );
	EXPECT_TRUE( list.FindAndRemove( 3 ) );
	EXPECT_FALSE( list.FindAndRemove( 5 ) );
	EXPECT_THAT( Walk( list ), ElementsAre( 1, 2, 4, 3, 6 ) );
	// The loop frees the element it stands on, so the walk must not depend on that element
	// afterwards.
	for ( int64 i : list.Indices() )
	{
		if ( list[i] % 2 == 0 )
			list.Free( i );
	}
	auto listMoved = std::move( list );
	EXPECT_THAT( Walk( listMoved ), ElementsAre( 1, 3 ) );
	// The list that was moved from is usable and starts again at index 0.
	EXPECT_EQ( list.AddToTail(), 0 );
}

TEST( UtlLinkedList, EndsTheProcessWhenIndicesRunOut )
{
	CUtlLinkedList< int, uint8 > list;
	// These elements take the indices 0 to 254. The one value left, 255, is what -1 becomes in
	// eight bits, so it cannot name an element.
	while ( list.Count() < 255 )
		list.AddToTail();
	EXPECT_DEATH( list.AddToTail(), "CUtlLinkedList overflow!" );
}
