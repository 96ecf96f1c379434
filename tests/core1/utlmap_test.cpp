/*
 * Compares the red-black tree, CUtlMap and CUtlHashMap with standard containers under random
 * operations, and checks indices as closely as contents. CIndexModel predicts the index of each
 * new element, CTracked counts living elements, and BlackHeight verifies the tree's shape after
 * each step. The EveryMap tests run the same bodies on an ordered map, a hash map and a hash map
 * whose keys collide, so whatever they use must exist in both map types with the same meaning.
 */
#include "public/core1/utlmap.h"

#include "core1/utlhashmap.h"
#include "tests/core1/indexmodel.h"
#include "tests/core1/tracked.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <map>
#include <random>

using testing::ElementsAre;
using testing::HasSubstr;

// The subtree's number of black nodes on every path, or -1 when a rule of red-black trees is broken in it.
template < class Tree >
static int BlackHeight( const Tree &tree, typename Tree::IndexType_t i, typename Tree::IndexType_t iParent )
{
	if ( i == tree.InvalidIndex() )
		return 0;
	// A red node needs a black parent, so a red root is refused as well.
	bool bRedMisplaced = tree.IsRed( i ) && ( iParent == tree.InvalidIndex() || tree.IsRed( iParent ) );
	int nLeft = BlackHeight( tree, tree.LeftChild( i ), i );
	int nRight = BlackHeight( tree, tree.RightChild( i ), i );
	// Checking the parent link catches a rotation that set only one direction. A failure on the
	// right, -1, needs no test of its own, because it cannot equal a left height that is 0 or
	// more.
	if ( bRedMisplaced || tree.Parent( i ) != iParent || nLeft < 0 || nLeft != nRight )
		return -1;
	return nLeft + !tree.IsRed( i );
}

template < class I >
static void CompareTreeWithMultimap( uint32 unSeed )
{
	std::mt19937 random( unSeed );
	CUtlRBTree< CTracked, I, std::less< int > > tree;
	std::multimap< int, int > model;  // element to index
	CIndexModel indices;
	// Between 2 and 201 different keys for 400 steps: the narrow ranges produce many equal keys.
	int nKeyRange = 2 + random() % 200;

	for ( int nStep = 0; nStep < 400; nStep++ )
	{
		int nKey = random() % nKeyRange;
		auto [itFirst, itEnd] = model.equal_range( nKey );
		ASSERT_EQ( tree.HasElement( nKey ), itFirst != itEnd );
		// Among equal keys the oldest must be found. The multimap adds an equal key behind the
		// others, so its first match is the oldest too.
		ASSERT_EQ( tree.FindFirst( nKey ), itFirst != itEnd ? I( itFirst->second ) : tree.InvalidIndex() );

		// The tree swells and drains in turns, so that removals meet every shape.
		uint32 nInsertPercent = nStep / 100 % 2 ? 25 : 80;
		if ( random() % 300 == 0 )
		{
			tree.RemoveAll();
			model.clear();
			indices = {};
		}
		else if ( model.empty() || random() % 100 < nInsertPercent )
		{
			ASSERT_EQ( tree.Insert( nKey ), model.emplace( nKey, indices.Take() )->second );
		}
		else
		{
			auto it = std::next( model.begin(), random() % model.size() );
			tree.RemoveAt( it->second );
			indices.Release( it->second );
			model.erase( it );
		}

		ASSERT_GE( BlackHeight( tree, tree.Root(), tree.InvalidIndex() ), 0 );
		ASSERT_EQ( tree.Count(), int( model.size() ) );
		ASSERT_EQ( CTracked::Alive(), tree.Count() );
		ASSERT_EQ( Walk( tree.Slots() ), indices.InUse() );
		I i = tree.FirstInorder();
		I iBefore = tree.InvalidIndex();
		for ( auto [nElement, iExpected] : model )
		{
			ASSERT_TRUE( i == iExpected && tree[i] == nElement && tree.PrevInorder( i ) == iBefore );
			iBefore = std::exchange( i, tree.NextInorder( i ) );
		}
		ASSERT_EQ( i, tree.InvalidIndex() );
		ASSERT_EQ( iBefore, tree.LastInorder() );
	}
}

TEST( UtlRBTree, AgreesWithStdMultimapAndStaysBalanced )
{
	// A failed ASSERT leaves only the helper function, so the loop itself has to stop at the first
	// bad seed.
	for ( uint32 unSeed = 0; unSeed < 400 && !HasFailure(); unSeed++ )
	{
		SCOPED_TRACE( unSeed );
		(unSeed % 2 ? CompareTreeWithMultimap< int > : CompareTreeWithMultimap< uint16 >)( unSeed );
		EXPECT_EQ( CTracked::Alive(), 0 );
	}
}

TEST( UtlRBTree, KeepsOneOfEachWhenAsked )
{
	CUtlRBTree< int > tree;
	// The keys 1, 2 and 3 get the indices 0, 1 and 2. Inserting 2 and 1 again must return their
	// old indices, which is n - 1 as well.
	for ( int n : { 1, 2, 3, 2, 1 } )
		EXPECT_EQ( tree.InsertIfAbsent( n ), n - 1 );
	EXPECT_THAT( Walk( tree ), ElementsAre( 1, 2, 3 ) );
	// Inserted in rising order, the keys would form a chain with 1 on top. A rotation makes 2 the
	// root with two red children.
	EXPECT_EQ( tree[tree.Root()], 2 );
	EXPECT_TRUE( tree.IsRed( tree.Find( 1 ) ) && tree.IsRed( tree.Find( 3 ) ) );
}

TEST( UtlRBTree, ReportsIndicesThatNameNoElement )
{
	CUtlRBTree< int > tree;
	tree.Insert( 1 );
	tree.RemoveAt( tree.Insert( 2 ) );
	CSpewCapture spew;
	for ( int i : { -1, -7, 1, 2 } )
	{
		tree.RemoveAt( i );
		EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: IsValidIndex( elem )" ) );
		EXPECT_EQ( tree.NextInorder( i ), -1 );
	}
	// Slot 1 was freed once and is handed out once, so the refused removals did not free it again.
	EXPECT_EQ( tree.Insert( 3 ), 1 );
	EXPECT_EQ( tree.Insert( 4 ), 2 );
	EXPECT_THAT( Walk( tree ), ElementsAre( 1, 3, 4 ) );
}

TEST( UtlRBTree, EndsTheProcessWhenSmallIndicesRunOut )
{
	CUtlRBTree< int, uint16 > tree;
	// Fills the indices 0 to 0xFFFE, each equal to its key. The value 0xFFFF stays reserved for
	// the invalid index, so one more element ends the process.
	for ( int n = 0; n < 0xFFFF; n++ )
		tree.Insert( n );
	EXPECT_EQ( tree.Find( 0xFFFE ), 0xFFFE );
	EXPECT_DEATH( tree.Insert( 0 ), "overflow!" );
}

TEST( UtlMap, TakesAnOrderingFunctionOnce )
{
	CUtlMap< int, int, int, bool ( * )( const int &, const int & ) > map;
	CSpewCapture spew;
	EXPECT_EQ( map.Find( 1 ), -1 );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: m_LessFunc" ) );

	map.SetLessFunc( []( const int &lhs, const int &rhs ) { return lhs > rhs; } );
	// The second function is refused with an assertion. The walk confirms it: the keys 2, 3 and 1
	// have the indices 0, 1 and 2, and the order 1, 0, 2 is the descending one of the first
	// function.
	map.SetLessFunc( []( const int &lhs, const int &rhs ) { return lhs < rhs; } );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: 0" ) );
	for ( int nKey : { 2, 3, 1 } )
		map.Insert( nKey );
	EXPECT_THAT( Walk( map.Indices() ), ElementsAre( 1, 0, 2 ) );
}

TEST( UtlMap, PutsEqualKeysBehindOlderOnes )
{
	CUtlMap< int, char > map;
	// Insert keeps equal keys, and the three entries for 2 must come out in the order in which
	// they went in.
	for ( auto [nKey, ch] : { std::pair( 2, 'b' ), { 2, 'c' }, { 3, 'e' }, { 1, 'a' }, { 2, 'd' } } )
		map.Insert( nKey, ch );
	std::string text;
	for ( const auto &[nKey, ch] : map )
		text += ch;
	EXPECT_EQ( text, "abcde" );
	EXPECT_EQ( map.Element( map.FindFirst( 2 ) ), 'b' );
}

TEST( UtlMap, DictionariesIgnoreCaseAndOwnTheirNames )
{
	CUtlDict< int > dict;
	char rgchName[] = "beta";
	int i = dict.Insert( rgchName, 1 );
	// The dictionary holds its own copy of the name, so changing the array must not affect the
	// key.
	rgchName[0] = 'z';
	dict.Insert( "Gamma", 2 );
	// By character codes 'G' comes before 'b'; with case ignored, "beta" is first.
	EXPECT_EQ( dict.FirstInorder(), i );
	EXPECT_EQ( dict.InsertOrOverwrite( "BETA", 3 ), i );
	// Overwriting replaces the spelling of the key along with the value, but keeps the index.
	EXPECT_EQ( dict.Key( i ), "BETA" );
	EXPECT_EQ( dict.FindOrDefault( "Beta" ), 3 );
}

// The ordered map and the hash map are called alike.
struct Ordered_t
{
	template < class K, class V >
	using Map_t = CUtlMap< K, V >;
};
struct Hashed_t
{
	template < class K, class V >
	using Map_t = CUtlHashMap< K, V >;
};
struct Colliding_t
{
	struct CBadHash
	{
		// With one hash for each key, only the comparison of keys can tell entries apart, which
		// puts the handling of collisions under full load.
		uint32 operator()( const auto & ) const { return 0xFFFFFFFF; }
	};
	template < class K, class V >
	using Map_t = CUtlHashMap< K, V, CDefEquals< K >, CBadHash >;
};

template < class Kind >
class EveryMap : public testing::Test
{};
using MapKinds_t = testing::Types< Ordered_t, Hashed_t, Colliding_t >;
TYPED_TEST_SUITE( EveryMap, MapKinds_t );

TYPED_TEST( EveryMap, AgreesWithStdMap )
{
	std::mt19937 random( 2 );
	typename TypeParam::template Map_t< uint64, CTracked > map;
	std::map< uint64, std::pair< int, int > > model;  // key to index and value
	CIndexModel indices;
	for ( int nStep = 0; nStep < 20000; nStep++ )
	{
		// There are 400 possible keys, many of which differ in the upper 32 bits alone, so a hash
		// or comparison that dropped that half would mix them up.
		uint64 ulKey = uint64( random() % 20 ) << 32 | random() % 20;
		auto it = model.find( ulKey );
		bool bPresent = it != model.end();
		ASSERT_EQ( map.Find( ulKey ), bPresent ? it->second.first : -1 );
		ASSERT_EQ( map.FindOrDefault( ulKey, -1 ), bPresent ? it->second.second : -1 );

		// Of 3000 values, 0 purges and 1 removes all, 998 remove one key and 2000 insert or
		// overwrite.
		uint32 nChoice = random() % 3000;
		if ( nChoice < 2 )
		{
			nChoice ? map.RemoveAll() : map.Purge();
			model.clear();
			indices = {};
		}
		else if ( nChoice < 1000 )
		{
			ASSERT_EQ( map.Remove( ulKey ), bPresent );
			if ( bPresent )
				indices.Release( it->second.first );
			model.erase( ulKey );
		}
		else
		{
			// A key that is present keeps its index; a new one takes the index the model predicts.
			int i = bPresent ? it->second.first : indices.Take();
			if ( nChoice % 2 )
				ASSERT_EQ( map.InsertOrOverwrite( ulKey, nStep ), i );
			else
				ASSERT_EQ( std::exchange( map.FindOrInsert( ulKey ), nStep ), bPresent ? it->second.second : 0 );
			model[ulKey] = { i, nStep };
		}
		ASSERT_EQ( map.Count(), int( model.size() ) );
		ASSERT_EQ( CTracked::Alive(), map.Count() );
	}

	// Each entry seen is taken out of the model, so an entry that the walk skips is left over for
	// the last check. The const view makes the loop use the const iterators.
	for ( const auto &[ulKey, value] : std::as_const( map ) )
		EXPECT_EQ( model.extract( ulKey ).mapped().second, value );
	EXPECT_TRUE( model.empty() );
}

TYPED_TEST( EveryMap, LetsALoopRemoveTheEntryAtHand )
{
	typename TypeParam::template Map_t< uint32, int > map;
	for ( uint32 nKey = 0; nKey < 100; nKey++ )
		map.Insert( nKey );
	// The loop removes the entry it stands on and must still reach the rest. Keys went in from 0
	// upwards, so index and key are equal, and 1, 34 and 67 are those that leave 1 when divided by
	// 33.
	for ( int i : map.Indices() )
	{
		if ( map.Key( i ) % 33 != 1 )
			map.RemoveAt( i );
	}
	EXPECT_THAT( Walk( map.Indices() ), ElementsAre( 1, 34, 67 ) );
}

TYPED_TEST( EveryMap, CopiesItsOwnValuesWhileGrowing )
{
	typename TypeParam::template Map_t< int, CUtlString > map;
	map.InsertOrOverwrite( 0, "text" );
	for ( int nKey = 1; nKey < 100; nKey++ )
		map.InsertOrOverwrite( nKey, map.Element( 0 ) );
	// Key and value both refer to the entry that is being overwritten.
	map.InsertOrOverwrite( map.Key( 99 ), map.Element( 99 ) );
	EXPECT_EQ( map.FindOrDefault( 99 ), "text" );
}

TYPED_TEST( EveryMap, FindsTextsMovesAndClaims )
{
	typename TypeParam::template Map_t< CUtlString, CUtlVector< int > > mapSource, map;
	mapSource.FindOrInsert( "key" ).AddToTail( 1 );
	map.Insert( "dropped" );
	// Move assignment must discard the old entry "dropped", so the count is 1 and not 2.
	map = std::move( mapSource );
	EXPECT_FALSE( mapSource.HasElement( "key" ) );
	EXPECT_EQ( map.Count(), 1 );
	// Unlike in the dictionary, CUtlString keys are compared with regard to case.
	EXPECT_EQ( map.FindElement( "KEY" ), nullptr );

	char rgchKey[] = "key";
	ASSERT_EQ( map.Find( rgchKey ), 0 );
	CValidator validator;
	map.Validate( validator, "map" );
	// Validating the map must claim the memory that its keys and values own.
	EXPECT_TRUE( validator.IsClaimed( map.Key( 0 ).Get() ) );
	EXPECT_TRUE( validator.IsClaimed( map.Element( 0 ).Base() ) );
}

TEST( UtlHashMap, WalksInOrderOfInsertionAndRefusesFreeIndices )
{
	CUtlHashMap< uint32, int > map;
	std::vector< uint32 > vecInserted, vecSeen;
	// Keys fall from 1000 to 10, so a walk sorted by key would be exposed. The 100 entries take
	// the indices 0 to 99.
	for ( uint32 nKey = 1000; nKey > 0; nKey -= 10 )
		vecInserted.push_back( map.Key( map.Insert( nKey ) ) );
	for ( auto &[nKey, nValue] : map )
		vecSeen.push_back( nKey );
	EXPECT_EQ( vecSeen, vecInserted );

	map.RemoveAt( 5 );
	CSpewCapture spew;
	map.RemoveAt( 5 );
	EXPECT_THAT( spew.Take(), HasSubstr( "IsValidIndex" ) );
	EXPECT_EQ( map.Insert( 1 ), 5 );
	// Index 5 was reused once, and the refused second removal did not offer it again, so the next
	// entry gets a new index.
	EXPECT_EQ( map.Insert( 2 ), 100 );
}
