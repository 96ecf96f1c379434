/*
 * Exercises KeyValues trees: path lookup, value conversion, ownership, copying, comparing,
 * merging, checksums and the matching of requirements. Many tests parse a short text with Tree(),
 * act on the result and compare the one-line form from Show(), where order, nesting and the
 * spelling of names count. Show() puts quotes around narrow text but not around integers, so a
 * value that changed its kind shows up as well. In the table-driven tests each row builds its own
 * trees, except in the conversion table, where one node passes through all rows.
 */
#include "core0/validator.h"
#include "tests/core1/keyvalues_trees.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <functional>
#include <math.h>

using testing::HasSubstr;

TEST( KeyValues, FindsAndCreatesPaths )
{
	KeyValues root( "r", "value", "a text on the heap" );
	// An empty or null path names the node itself, even when creation is asked for.
	EXPECT_EQ( root.FindKey( "" ), &root );
	EXPECT_EQ( root.FindKey( nullptr, true ), &root );
	EXPECT_EQ( root.FindKey( "a name that nobody has used" ), nullptr );
	EXPECT_EQ( root.FindKey( "value/r" ), nullptr );

	// Empty path parts are skipped, so a trailing or doubled slash leads to the same place and
	// adds no unnamed level.
	KeyValues *pB = root.FindKey( "a/b", true );
	EXPECT_EQ( root.FindKey( "a/b/" ), pB );
	root.FindKey( "a//c", true );
	// A key holds either a value or children: creating x below "value" drops the heap text and
	// turns the key into a section.
	root.FindKey( "value/x", true );
	EXPECT_EQ( Show( &root ), "r{value{x{}} a{b{} {c{}}}}" );
}

TEST( KeyValues, MatchesNamesInAnyCaseAndKeepsEachSpelling )
{
	// The same name arrives in two spellings. Lookups ignore case, yet each tree must go on
	// showing the spelling it was created with, also after a write under another one.
	KeyValues first( "r", "Content-Type", 1 ), second( "r", "CONTENT-TYPE", 2 );
	first.SetInt( "content-type", 3 );
	EXPECT_EQ( Show( &first ), "r{Content-Type=3}" );
	EXPECT_EQ( Show( &second ), "r{CONTENT-TYPE=2}" );
	EXPECT_EQ( second.GetInt( "cOnTeNt-TyPe" ), 2 );

	CKeyValuesSymbol symbol( "content-TYPE" );
	EXPECT_EQ( second.GetInt( symbol ), 2 );
	second.SetString( symbol, "x" );
	EXPECT_EQ( second.GetDataType( symbol.Get() ), KeyValues::TYPE_STRING );
	EXPECT_EQ( second.FindKey( 0 ), &second );
}

TEST( KeyValues, LiteralNamesAreNoPaths )
{
	// FindLiteralKey takes its argument as one name: a slash does not split it, and the empty
	// string names a child instead of the node itself.
	KeyValues root( "r" );
	EXPECT_EQ( root.FindLiteralKey( "a/b", false ), nullptr );
	root.FindLiteralKey( "A/b", true )->SetInt( 1 );
	root.FindLiteralKey( "", true )->SetInt( 2 );
	EXPECT_EQ( root.FindLiteralKey( "a/B", true ), root.FindLiteralKey( "a/b" ) );
	EXPECT_EQ( Show( &root ), "r{A/b=1 =2}" );

	root.Clear();
	// Two million slashes are still a single name, so the tree gains just one level.
	root.FindLiteralKey( std::string( 2 << 20, '/' ).c_str(), true );
	EXPECT_EQ( DepthOf( &root ), 1 );
}

TEST( KeyValues, RefusesToCreateATooDeepPath )
{
	KeyValues root( "r" );
	// Paths may create at most 256 levels. One level more is refused as a whole: no part of the
	// path stays behind, and SetString on it drops its text.
	EXPECT_EQ( root.FindKey( Repeat( "a/", 257 ).c_str(), true ), nullptr );
	root.SetString( Repeat( "a/", 257 ).c_str(), "a text on the heap" );
	EXPECT_TRUE( root.IsEmpty() );
	EXPECT_NE( root.FindKey( Repeat( "a/", 256 ).c_str(), true ), nullptr );
	EXPECT_EQ( DepthOf( &root ), 256 );
}

TEST( KeyValues, BuildsAndWalksLists )
{
	// Values and sections alternate here, so each walk has to step over the other kind to get from
	// a to b and from s to t.
	auto pTree = Tree( "a 1 s {} b 2 t {}" );
	EXPECT_STREQ( pTree->GetFirstValueKey()->GetNextValueKey()->GetName(), "b" );
	EXPECT_STREQ( pTree->GetFirstSectionKey()->GetNextSectionKey()->GetName(), "t" );
	EXPECT_EQ( pTree->FindKey( "b" )->GetNextValueKey(), nullptr );
	// A key without children is not empty as long as it holds a value; the static form also
	// accepts the null that a failed lookup gives.
	EXPECT_FALSE( pTree->FindKey( "a" )->IsEmpty() );
	EXPECT_TRUE( KeyValues::IsEmpty( pTree->FindKey( "missing" ) ) );

	// RemoveSubKey only unlinks the node, so the holder must own it from here on. Detach() later
	// gives it up to b, whose own value 2 is lost when it gets a child.
	CKeyValuesAutoDelete pRemoved( pTree->FindKey( "s" ) );
	pTree->RemoveSubKey( pRemoved );
	EXPECT_EQ( Show( pRemoved ), "s{}" );
	pTree->SetUsesEscapeSequences( true, true );
	EXPECT_TRUE( pTree->FindKey( "a" )->CreatePeerKey( "peer" )->BUsesEscapeSequences() );
	// CreateKey does not look for an existing name: a second "a" is appended at the end, while
	// CreatePeerKey inserts right behind its node.
	EXPECT_TRUE( pTree->CreateKey( "a" )->BUsesEscapeSequences() );
	pTree->FindKey( "b" )->AddSubKey( pRemoved.Detach() );
	EXPECT_EQ( Show( pTree ), "r{a=1 peer{} b{s{}} t{} a{}}" );
}

TEST( KeyValues, NumbersNewKeys )
{
	auto pTree = Tree( "3 x 7 x" );
	// The new name is one above the highest number in use: after 3 and 7 comes 8.
	KeyValues *pEighth = pTree->CreateNewKey();
	EXPECT_STREQ( pEighth->GetName(), "8" );
	pTree->RemoveSubKey( pEighth );
	pEighth->DeleteThis();
	// The next number is remembered rather than counted anew: with 8 gone the highest is 7 again,
	// but the new key is still 9. Clear() starts over at 0.
	EXPECT_STREQ( pTree->CreateNewKey()->GetName(), "9" );

	pTree->Clear();
	pTree->CreateNewKey();
	pTree->CreateNewKey();
	EXPECT_EQ( Show( pTree ), "r{0{} 1{}}" );
	// A name that is no number counts as 0, so the next one is 1, whereas an empty tree starts
	// with 0.
	EXPECT_STREQ( Tree( "word x" )->CreateNewKey()->GetName(), "1" );
}

// What is left behind or freed twice shows under the sanitizers.
TEST( KeyValues, DeletesLongDeepAndCircularTrees )
{
	// Half a million levels and as many peers would exhaust the stack if deletion used one call
	// frame per node.
	CKeyValuesAutoDelete pRoot( new KeyValues( "r" ) );
	KeyValues *pPeer = pRoot, *pChild = pRoot;
	for ( int i = 0; i < 500'000; i++ )
	{
		pPeer = pPeer->CreatePeerKey( "peer" );
		pChild = pChild->CreateKey( "child" );
	}
	EXPECT_EQ( DepthOf( pRoot ), 500'000 );
	// Closes the peers into a ring. The delete at the end of the scope has to notice that it is
	// back at the root and not free it again.
	pPeer->SetNextKey( pRoot );
}

TEST( KeyValues, ConvertsEveryKind )
{
	constexpr auto k_eOK = k_EConversionOK, k_eBad = k_EConversionNotANumber;
	const struct
	{
		// Stores the row's value; the other fields are what each getter must then return when its
		// default is 9 or "default".
		std::function< void( KeyValues & ) > m_set;
		int m_nInt;
		// Status and number are separate answers: "12abc" gives 12 from its leading digits but
		// still reports that it is not a number.
		EConversionStatus m_eIntStatus;
		// Narrower values widen by their kind: the int -1 passes through 32 unsigned bits and
		// gives UINT32_MAX, while the float -1.5 is cut to -1 and fills all 64 bits.
		uint64 m_ulUint64;
		float m_flFloat;
		// Narrow text is true for "TRUE" in any case, but wide text only for the lower-case
		// spelling. Otherwise a number other than zero makes it true.
		bool m_bBool;
		const char *m_pchString;
		const wchar_t *m_pwchString;
	} rgCases[] = {
		{ []( KeyValues &kv ) { kv.SetString( "12abc" ); }, 12, k_eBad, 12, 12, true, "12abc", L"12abc" },
		{ []( KeyValues &kv ) { kv.SetString( "2.5" ); }, 2, k_eBad, 2, 2.5, true, "2.5", L"2.5" },
		{ []( KeyValues &kv ) { kv.SetString( nullptr ); }, 9, k_eBad, 9, 9, false, "", L"" },
		{ []( KeyValues &kv ) { kv.SetString( "TRUE" ); }, 0, k_eBad, 0, 0, true, "TRUE", L"TRUE" },
		{ []( KeyValues &kv ) { kv.SetString( "grüße 😀" ); }, 0, k_eBad, 0, 0, false, "grüße 😀", L"grüße 😀" },
		{ []( KeyValues &kv ) { kv.SetWString( L"TRUE" ); }, 0, k_eBad, 0, 0, false, "TRUE", L"TRUE" },
		{ []( KeyValues &kv ) { kv.SetWString( L"true" ); }, 0, k_eBad, 0, 0, true, "true", L"true" },
		{ []( KeyValues &kv ) { kv.SetWString( L"5000000000" ); }, INT32_MAX, k_eOK, 5000000000, 0, true, "5000000000",
			L"5000000000" },
		{ []( KeyValues &kv ) { kv.SetInt( -1 ); }, -1, k_eOK, UINT32_MAX, -1, true, "-1", L"-1" },
		{ []( KeyValues &kv ) { kv.SetFloat( -1.5 ); }, -1, k_eOK, UINT64_MAX, -1.5, true, "-1.500000", L"-1.500000" },
		{ []( KeyValues &kv ) { kv.SetUint64( 5 ); }, 5, k_eOK, 5, 5, true, "5", L"5" },
		{ []( KeyValues &kv ) { kv.SetPtr( (void *)16 ); }, 16, k_eOK, 16, 0, true, "16", L"16" },
		{ []( KeyValues &kv ) {
			 // Read as an integer, the first channel is the lowest byte: 1 + 2 * 256 = 0x201.
			 kv.SetColor( { 1, 2, 0, 0 } );
		 },
			0x201, k_eOK, 0x201, 0, true, "default", L"default" },
		{ []( KeyValues &kv ) { kv.SetBinary( "42\0x", 4 ); }, 42, k_eOK, 42, 42, true, "42", L"default" },
		{ []( KeyValues &kv ) { kv.SetBinary( NULL, 0 ); }, 9, k_eBad, 9, 9, false, "", L"default" },
		{ []( KeyValues &kv ) { kv.Clear(); }, 9, k_eBad, 9, 0, false, "default", L"default" },
	};
	// One node serves all rows, so every setter must also release or overwrite whatever kind the
	// row before left in it.
	KeyValues node( "n" );
	for ( const auto &test : rgCases )
	{
		test.m_set( node );
		SCOPED_TRACE( Show( &node ) );
		// Starts with a status that no row expects, so a getter that fails to write it is caught.
		EConversionStatus eStatus = k_EConversionNoKey;
		EXPECT_EQ( node.GetInt( {}, 9, &eStatus ), test.m_nInt );
		EXPECT_EQ( eStatus, test.m_eIntStatus );
		EXPECT_EQ( node.GetUint64( {}, 9 ), test.m_ulUint64 );
		EXPECT_EQ( node.GetFloat( {}, 9 ), test.m_flFloat );
		EXPECT_EQ( node.GetBool(), test.m_bBool );
		EXPECT_STREQ( node.GetString( {}, "default" ), test.m_pchString );
		// GetString may have replaced the stored number by its text, so the value is set again to
		// let GetWString start from the original kind.
		test.m_set( node );
		EXPECT_STREQ( node.GetWString( {}, L"default" ), test.m_pwchString );
	}
}

TEST( KeyValues, GivesTheDefaultWhereItCannotAnswer )
{
	// 2^32 is the smallest value that needs a 33rd bit, so it cannot become an int32.
	KeyValues root( "r", "big", uint64( 1 ) << 32 );
	EConversionStatus eStatus = k_EConversionOK;
	EXPECT_TRUE( root.GetBool( "missing", true, &eStatus ) );
	EXPECT_EQ( eStatus, k_EConversionNoKey );
	EXPECT_EQ( root.GetString( "missing", NULL ), nullptr );
	EXPECT_EQ( root.GetPtr( "missing", &root ), &root );
	// The default is for a missing key; a key of another kind gives null here.
	EXPECT_EQ( root.GetPtr( "big", &root ), nullptr );

	// This text is too long for the conversion to narrow characters. The caller gets the default
	// and the stored wide text stays as it was.
	root.SetWString( "long", std::wstring( 512, L'x' ).c_str() );
	EXPECT_STREQ( root.GetString( "long", "default" ), "default" );
	EXPECT_EQ( root.GetDataType( "long" ), KeyValues::TYPE_WSTRING );

	CSpewCapture spew;
	// An oversized uint64 gives the default and a message, unlike the text "5000000000" in the
	// conversion table, which is clamped to INT32_MAX.
	EXPECT_EQ( root.GetInt( "big", 7 ), 7 );
	EXPECT_THAT( spew.Take(), HasSubstr( "can't convert uint64 to int32 (data loss)" ) );
	EXPECT_EQ( GetIntFromString( "12", 7, NULL ), 12 );
	EXPECT_THAT( spew.Take(), HasSubstr( "GetIntFromString() did not get correct peCS parameter" ) );
}

TEST( KeyValues, OnlyGetStringTurnsANumberIntoText )
{
	KeyValues root( "r", "a", 12345, "b", 42 );
	char rgch[4] = "old";
	// A missing key leaves the buffer untouched and still returns true; the root, which has
	// children but no value, returns false.
	EXPECT_TRUE( root.GetStringIntoBuffer( "missing", rgch, sizeof( rgch ) ) );
	EXPECT_STREQ( rgch, "old" );
	EXPECT_FALSE( root.GetStringIntoBuffer( {}, rgch, sizeof( rgch ) ) );
	// The text is cut to three characters plus the terminator, and the key keeps its integer.
	// GetString on b, in contrast, stores the text '42' in the node.
	EXPECT_TRUE( root.GetStringIntoBuffer( "a", rgch, sizeof( rgch ) ) );
	EXPECT_STREQ( rgch, "123" );
	root.GetString( "b" );
	EXPECT_EQ( Show( &root ), "r{a=12345 b='42'}" );
}

TEST( KeyValues, ReadsColoursAndBytes )
{
	// Each channel is cut to a whole number and then to its low byte: 128.9 gives 128 and 256
	// gives 0. Channels without a number keep the default, and 258 sets just the first one, to 2.
	auto pTree = Tree( "full \"255 128.9 256 1\" half \"1 2\" int 258" );
	const Color colorDefault = { 9, 9, 9, 9 };
	EXPECT_EQ( pTree->GetColor( "full", colorDefault ), ( Color{ 255, 128, 0, 1 } ) );
	EXPECT_EQ( pTree->GetColor( "half", colorDefault ), ( Color{ 1, 2, 9, 9 } ) );
	EXPECT_EQ( pTree->GetColor( "int", colorDefault ), ( Color{ 2, 9, 9, 9 } ) );
	EXPECT_EQ( pTree->GetColor( "missing", colorDefault ), colorDefault );

	CUtlBuffer buf;
	// Old content shows whether the read replaces the buffer or appends to it: only the four new
	// bytes may remain.
	buf.PutString( "old" );
	pTree->SetBinary( "bytes", "a\0bc", 4 );
	EXPECT_FALSE( pTree->GetBinaryIntoBuffer( "full", buf ) );
	EXPECT_TRUE( pTree->GetBinaryIntoBuffer( "bytes", buf ) );
	EXPECT_EQ( BytesOf( buf ), std::string( "a\0bc", 4 ) );
	char rgch[4];
	// Binary data is copied past its inner zero byte, and the last place in the buffer is kept for
	// a terminator.
	EXPECT_TRUE( pTree->GetStringIntoBuffer( "bytes", rgch, sizeof( rgch ) ) );
	EXPECT_EQ( std::string( rgch, 4 ), std::string( "a\0b\0", 4 ) );
}

TEST( KeyValues, KeepsShortTextsInTheNode )
{
	KeyValues node( "n" );
	// True if the address lies inside the node object itself, so the text needs no block of its
	// own. The limit is seven narrow or three wide characters, each plus a terminator.
	auto BInNode = [&]( const void *pv ) { return pv >= &node && pv < &node + 1; };
	node.SetString( "1234567" );
	EXPECT_TRUE( BInNode( node.GetString() ) );
	node.SetString( "12345678" );
	EXPECT_FALSE( BInNode( node.GetString() ) );
	node.SetWString( L"123" );
	EXPECT_TRUE( BInNode( node.GetWString() ) );
	node.SetWString( L"1234" );
	EXPECT_FALSE( BInNode( node.GetWString() ) );
}

TEST( KeyValues, TakesANewValueFromTheOneItReplaces )
{
	auto pTree = Tree( "a { b \"the text of a grandchild\" }" );
	KeyValues &a = *pTree->FindKey( "a" );
	// The new text belongs to the child that this call deletes, so it must be copied before the
	// old content is freed. The following calls do the same with pointers into the middle of the
	// node's own value.
	a.SetString( a.GetString( "b" ) );
	a.SetString( a.GetString() + 4 );
	EXPECT_STREQ( a.GetString(), "text of a grandchild" );
	a.SetWString( a.GetWString() + 5 );
	a.SetBinary( a.GetString(), 15 );
	a.SetBinary( a.GetString() + 3, 12 );
	// Creating "below" removes the value of a, which is also the text being stored.
	pTree->SetString( "a/below", a.GetString() );
	EXPECT_EQ( Show( pTree ), "r{a{below='a grandchild'}}" );

	a.SetString( "its own/value" );
	// The path is the node's own value: making the first level drops that value while "value" has
	// yet to be read from it.
	a.FindKey( a.GetString(), true );
	EXPECT_EQ( Show( pTree ), "r{a{its own{value{}}}}" );
}

TEST( KeyValues, CopiesAreDeepAndWithoutPeers )
{
	auto pTree = Tree( "s { text \"a text on the heap\" } peer 1" );
	pTree->SetWString( "s/wide", L"wide text" );
	pTree->SetBinary( "s/bytes", "abc", 3 );
	pTree->SetUint64( "s/big", 1ULL << 40 );
	pTree->SetUsesEscapeSequences( true, true );
	CKeyValuesAutoDelete pCopy( pTree->FindKey( "s" )->MakeCopy() );
	// Frees the original first, so a copy that shared a name or value with it would now read freed
	// memory.
	pTree.Assign( NULL );
	EXPECT_EQ( Show( pCopy ), "s{text='a text on the heap' wide=5:wide text bytes=9:abc big=7:1099511627776}" );
	EXPECT_TRUE( pCopy->FindKey( "big" )->BUsesEscapeSequences() );

	auto pTwice = Tree( "a 1 b 2" );
	// Source and target are the same list, which grows during the copy; only the two keys present
	// at the start may be copied.
	pTwice->CopySubKeysTo( pTwice );
	EXPECT_EQ( Show( pTwice ), "r{a=1 b=2 a=1 b=2}" );
}

TEST( KeyValues, AssignsFromAnywhereInItsOwnTree )
{
	const struct
	{
		// The source may be the target itself, its descendant, its peer or its parent. The target
		// takes over the source's name too and loses the peers behind it, except when it is
		// assigned to itself.
		const char *m_pchSource, *m_pchResult;
	} rgCases[] = {
		{ "a", "r{a{b{c='a long text'}} peer='another text'}" },
		{ "a/b", "r{b{c='a long text'}}" },
		{ "a/b/c", "r{c='a long text'}" },
		{ "peer", "r{peer='another text'}" },
		{ "", "r{r{a{b{c='a long text'}} peer='another text'}}" },
	};
	for ( const auto &test : rgCases )
	{
		auto pTree = Tree( "a { b { c \"a long text\" } } peer \"another text\"" );
		*pTree->FindKey( "a" ) = *pTree->FindKey( test.m_pchSource );
		EXPECT_EQ( Show( pTree ), test.m_pchResult );
	}
}

TEST( KeyValues, ComparesValuesButNoNames )
{
	// Only values, their kind and their order of nesting are compared; names may differ at every
	// level.
	EXPECT_TRUE( Tree( "a 1 s { x y }" )->IsEqual( Tree( "b 1 t { z y }" ) ) );
	for ( const char *pchOther : { "a 1", "a 1 b x c 3", "a 2 b x", "a 1 b X", "a 1 b {}" } )
		EXPECT_FALSE( Tree( "a 1 b x" )->IsEqual( Tree( pchOther ) ) ) << pchOther;

	KeyValues a( "a" ), b( "b" );
	EXPECT_FALSE( a.IsEqual( NULL ) );
	a.SetFloat( NAN );
	// NaN differs from itself, so even a node compared with itself must have its value looked at.
	EXPECT_FALSE( a.IsEqual( &a ) );
	a.SetUint64( 1 );
	// Both numbers have the same low 32 bits, so comparing them as int would call them equal.
	b.SetUint64( 1 + ( 1ULL << 32 ) );
	EXPECT_FALSE( a.IsEqual( &b ) );

	CSpewCapture spew;
	a.SetColor( { 1, 1, 1, 1 } );
	b.SetColor( { 2, 2, 2, 2 } );
	EXPECT_TRUE( a.IsEqual( &b ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: false" ) );
}

TEST( KeyValues, MakesDifferences )
{
	const struct
	{
		// Keys found only in the older tree come first with their old value, then those new or
		// changed in the newer one. "a 1 b 2" against "a 1 c 3" thus gives c=3 b=2.
		const char *m_pchNewer, *m_pchOlder, *m_pchDiff;
	} rgCases[] = {
		{ "a 1 b x", "a 1 b x", "r{}" },
		{ "a 1 b 2", "a 1 c 3", "r{c=3 b=2}" },
		{ "new 9 a 1", "a 1", "r{new=9}" },
		{ "a 1", "a 1 gone { x 2 }", "r{gone{x=2}}" },
		{ "s { a 1 b new } t 5", "s { a 1 b old } t {}", "r{s{b='new'} t=5}" },
	};
	for ( const auto &test : rgCases )
		EXPECT_EQ( Show( CKeyValuesAutoDelete( Tree( test.m_pchNewer )->MakeDiff( Tree( test.m_pchOlder ) ) ) ), test.m_pchDiff );

	KeyValues newer( "n" ), older( "o" );
	newer.SetPtr( (void *)16 );
	older.SetPtr( NULL );
	EXPECT_EQ( newer.MakeDiff( NULL ), nullptr );
	EXPECT_EQ( Show( CKeyValuesAutoDelete( newer.MakeDiff( &newer ) ) ), "n{}" );
	EXPECT_EQ( Show( CKeyValuesAutoDelete( newer.MakeDiff( &older ) ) ), "n=16" );
}

TEST( KeyValues, Merges )
{
	const struct
	{
		// Names match in any case and keep the target's spelling, and "a/b" is one name. Values
		// are merged before sections, which puts v ahead of t in the third row; a value that
		// becomes a section moves to the end.
		const char *m_pchTarget, *m_pchSource, *m_pchMerged;
	} rgCases[] = {
		{ "sub 7 x 5", "x 1 sub { y 2 }", "r{x=1 sub{y=2}}" },
		{ "s { keep 1 y 1 }", "s { y 2 z 3 }", "r{s{keep=1 y=2 z=3}}" },
		{ "s { y 1 } last 1", "t {} s 4 v 5", "r{s=4 last=1 v=5 t{}}" },
		{ "Accept old a/b 1", "ACCEPT new a/b 2", "r{Accept='new' a/b=2}" },
	};
	for ( const auto &test : rgCases )
	{
		auto pTarget = Tree( test.m_pchTarget );
		pTarget->MergeFrom( Tree( test.m_pchSource ) );
		pTarget->MergeFrom( NULL );
		EXPECT_EQ( Show( pTarget ), test.m_pchMerged );
	}
}

TEST( KeyValues, SortsOneLevel )
{
	// Case is ignored, otherwise B and C would come before a. The children of B keep their order
	// because sorting does not descend.
	auto pTree = Tree( "C 1 B { z 1 y 2 } a 3" );
	pTree->SortSubKeys();
	EXPECT_EQ( Show( pTree ), "r{a=3 B{z=1 y=2} C=1}" );
}

TEST( KeyValues, ChecksumsLowerCaseNamesAndValuesAsText )
{
	// Together the digits 1 to 9, whose CRC-32 is the well-known check value.
	auto pTree = Tree( "2 34 5 { 6 \"789\" }" );
	// Tree() names its root "r", so the name is changed to supply the first digit; names and
	// values then feed the checksum in tree order.
	pTree->SetName( "1" );
	EXPECT_EQ( pTree->ComputeCRC32(), 0xCBF43926 );
	// Computing the checksum has a side effect: the integer 34 is now stored as text.
	EXPECT_EQ( pTree->GetDataType( "2" ), KeyValues::TYPE_STRING );
	EXPECT_EQ( Tree( "KEY v" )->ComputeCRC32(), Tree( "key v" )->ComputeCRC32() );
	EXPECT_NE( Tree( "key V" )->ComputeCRC32(), Tree( "key v" )->ComputeCRC32() );
}

TEST( KeyValues, FindsDuplicateNames )
{
	// The name a occurs twice but under different parents, which is no duplicate.
	auto pTree = Tree( "a 1 b { a 2 } c/d 3" );
	EXPECT_EQ( pTree->FindDuplicateKeyName(), nullptr );
	// An empty name is reported although it occurs only once.
	pTree->FindKey( "b" )->CreateKey( "" );
	EXPECT_STREQ( pTree->FindDuplicateKeyName(), "" );
	// The children of the first s are searched before s is compared with its peer, and the later
	// spelling is returned.
	EXPECT_STREQ( Tree( "s { x 1 X 2 } s 3" )->FindDuplicateKeyName(), "X" );
}

TEST( KeyValues, ClaimsEachBlockOnce )
{
	auto pTree = Tree( "a 1 s { text \"a text on the heap\" b 2 }" );
	KeyValues *pPeer = pTree->CreatePeerKey( "peer" );
	// Separate validators keep the claims of the two runs apart.
	CValidator withPeers, alone;
	pTree->Validate( withPeers, "tree" );
	// With these flags the node and its peers stay unclaimed, but its descendants and their heap
	// texts are claimed.
	pTree->Validate( alone, "tree", true, false );
	EXPECT_TRUE( withPeers.IsClaimed( pPeer ) );
	EXPECT_FALSE( alone.IsClaimed( pPeer ) );
	EXPECT_FALSE( alone.IsClaimed( pTree ) );
	EXPECT_TRUE( alone.IsClaimed( pTree->FindKey( "s/b" ) ) );
	EXPECT_TRUE( alone.IsClaimed( pTree->GetString( "s/text" ) ) );
}

TEST( KeyValues, MatchesRequirements )
{
	// The longest token that can match has 63 characters; one of 64 on either side fails the whole
	// match, even if a later token would fit.
	const std::string strLongest( 63, 'x' ), strTooLong( 64, 'x' );
	const struct
	{
		// Commas separate tokens and spaces around them are dropped, so "german english" is one
		// token and differs from "german". One matching pair is enough: ">5" is met by the 8 in
		// "3,8".
		std::string m_strRequired, m_strActual;
		bool m_bMet;
	} rgCases[] = {
		{ "", "", true },
		{ " , ", "a", false },
		{ "!german", " ", false },
		{ "windows,macos", "linux", false },
		{ "windows,, Linux", "LINUX", true },
		{ "!german", "german", false },
		{ "!german", "german english", true },
		{ "<10", "9", true },
		{ "<10", "10", false },
		{ ">10", "10", false },
		{ ">5", "3,8", true },
		{ strLongest, strLongest, true },
		{ strTooLong + ",a", "a", false },
		{ "a", strTooLong + ",a", false },
	};
	for ( const auto &test : rgCases )
	{
		KeyValues required( "r", "key", test.m_strRequired.c_str() ), actual( "a", "key", test.m_strActual.c_str() );
		EXPECT_EQ( KeyValuesMatchTokens( &required, &actual ), test.m_bMet ) << test.m_strRequired << " / " << test.m_strActual;
	}

	// Sections among the requirements are ignored, and a required name with a slash is looked up
	// as a path in the actual tree.
	EXPECT_TRUE( KeyValuesMatchTokens( Tree( "skipped { x 1 } a/b 5" ), Tree( "a { b 5 }" ) ) );
	// Every required key must be met, and a negation is not met by a key that is absent.
	EXPECT_FALSE( KeyValuesMatchTokens( Tree( "met 1 missing !x" ), Tree( "met 1" ) ) );
}
