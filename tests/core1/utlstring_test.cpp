/*
 * Tests the one-pointer CUtlString, the CUtlStringBuilder that keeps short text inside itself, the
 * fixed format buffers and the encoding converter. Typed tests run operations that both string
 * classes share against the same expectations. Several tests pass a string pieces of its own text,
 * because a call may overwrite or move the block it is still reading. Failure cases capture the
 * spew and check which text is left.
 */
#include "public/core1/utlstring.h"

#include "core1/strautoconvert.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <random>

using testing::HasSubstr;

TEST( UtlString, TreatsNullAsEmpty )
{
	static_assert( sizeof( CUtlString ) == sizeof( char * ) );
	const char *pchNone = NULL;
	CUtlString str = "text";
	str = pchNone;
	str += pchNone;
	str.AppendFormat( "%s", "" );
	EXPECT_STREQ( str.Get(), "" );
	EXPECT_TRUE( str.IsEmpty() && str == "" && str == pchNone && str == CUtlString() );
	EXPECT_EQ( str.IndexOf( "" ), 0 );
	EXPECT_EQ( str.IndexOf( "a" ), -1 );
	EXPECT_EQ( str.Trim() + str.RemoveWhitespace() + str.Replace( "a", "b" ), 0 );
}

TEST( UtlString, CopiesMovesAndComparesBytes )
{
	CUtlString str( "abcdef", 3 );
	CUtlString strCopy = str;
	EXPECT_NE( strCopy.Get(), str.Get() );
	const char *pchBlock = str;
	CUtlString strMoved = std::move( str );
	EXPECT_EQ( strMoved.Get(), pchBlock );
	EXPECT_TRUE( str.IsEmpty() );

	EXPECT_TRUE( strCopy == strMoved && "abc" == strCopy && strCopy != "ABC" );
	// Bytes compare as unsigned: 'B' (0x42) sorts before 'a' (0x61) and 0xC3 after it, where a
	// signed char would be negative. The moved-from str is empty and sorts first.
	EXPECT_TRUE( "B" < strCopy && strCopy < "\xC3\xA4" && str < strCopy );
}

TEST( UtlString, TakesSourcesInsideItself )
{
	CUtlString str = "one two three";
	const char *pchBlock = str;
	str.Set( pchBlock );
	EXPECT_EQ( str.Get(), pchBlock );
	str.Set( str.Get() + 4 );
	EXPECT_EQ( str, "two three" );
	str.SetDirect( str, 6 );
	EXPECT_EQ( str, "two th" );
	str.SetDirect( str.Get() + 1, 2 );
	str += str;
	EXPECT_EQ( str, "wowo" );
	// Both o's in "wowo" become the old whole text, giving w+wowo+w+wowo, so the replacement must
	// not change while it is being read.
	str.Replace( "o", str );
	EXPECT_EQ( str, "wwowowwowo" );
}

TEST( UtlString, IsSetInPlaceWhateverTheLength )
{
	CUtlString str;
	for ( const char *pchValue : { "a name of the usual length", "short", "a name that is longer than all the others", "" } )
	{
		str.SetInPlace( pchValue );
		EXPECT_EQ( str, pchValue );
	}
}

TEST( UtlString, WritesBytesAsHex )
{
	const uint8 rgub[] = { 0x00, 0xAB, 0x7F };
	CUtlString str = "old";
	// The flag selects appending. Zero bytes leave "old" in place even without it.
	str.BinaryToHex( false, rgub, 0 );
	str.BinaryToHex( true, rgub, 2 );
	EXPECT_EQ( str, "old00ab" );
	str.BinaryToHex( false, rgub, 3 );
	CSpewCapture spew;
	str.BinaryToHex( false, NULL, 3 );
	EXPECT_THAT( spew.Take(), HasSubstr( "pbInput != NULL" ) );
	EXPECT_EQ( str, "00ab7f" );
}

template < class String >
class EveryString : public testing::Test
{};
using StringKinds_t = testing::Types< CUtlString, CUtlStringBuilder >;
TYPED_TEST_SUITE( EveryString, StringKinds_t );

TYPED_TEST( EveryString, Replaces )
{
	// Matches are taken from left to right without overlap, and the result isn't scanned again:
	// "aaaaa" with "aa" to "a" makes two replacements plus the leftover a, "aaa". An empty or null
	// pattern matches nothing, while a null replacement deletes the match.
	static constexpr struct
	{
		const char *m_pchText, *m_pchFrom, *m_pchTo;
		bool m_bCaseless;
		int m_cReplaced;
		const char *m_pchResult;
	} k_rgCases[] = {
		{ "banana", "a", "bb", false, 3, "bbbnbbnbb" },
		{ "banana", "a", "<a long text>", false, 3, "b<a long text>n<a long text>n<a long text>" },
		{ "a long text, a long text!", "a long text", "x", false, 2, "x, x!" },
		{ "an", "an", "", false, 1, "" },
		{ "banana", "an", NULL, false, 2, "ba" },
		{ "aaaaa", "aa", "a", false, 2, "aaa" },
		{ "aAa", "A", "x", false, 1, "axa" },
		{ "aAa", "A", "x", true, 3, "xxx" },
		{ "text", "", "x", false, 0, "text" },
		{ "text", NULL, "x", true, 0, "text" },
		{ "text", "texts", "x", true, 0, "text" },
	};
	for ( const auto &[pchText, pchFrom, pchTo, bCaseless, cReplaced, pchResult] : k_rgCases )
	{
		TypeParam str;
		str.Set( pchText );
		EXPECT_EQ( bCaseless ? str.ReplaceCaseless( pchFrom, pchTo ) : str.Replace( pchFrom, pchTo ), cReplaced ) << pchText;
		EXPECT_STREQ( str, pchResult );
		EXPECT_EQ( size_t( str.Length() ), strlen( pchResult ) );
	}
}

TYPED_TEST( EveryString, DropsWhitespace )
{
	TypeParam str;
	str.Set( " \t\xC3\xA0 la\nmode \r\n" );
	// Trim returns the length left, RemoveWhitespace the number of bytes removed. Byte 0xA0 ends a
	// UTF-8 character here and must not be taken for a Latin-1 no-break space.
	EXPECT_EQ( str.Trim(), 10 );
	EXPECT_EQ( str.IndexOf( "la" ), 3 );
	EXPECT_EQ( str.RemoveWhitespace(), 2 );
	EXPECT_STREQ( str, "\xC3\xA0lamode" );

	str.Set( "   " );
	EXPECT_EQ( str.Trim(), 0 );
	EXPECT_TRUE( str.IsEmpty() );
}

TYPED_TEST( EveryString, FormatsAnyLengthAlsoFromItself )
{
	for ( int cch : { 1, 13, 14, 509, 510, 511, 512, 100000 } )
	{
		std::string text( cch, 'x' );
		TypeParam str;
		EXPECT_EQ( str.Format( "%s", text.c_str() ), cch );
		EXPECT_EQ( str.Format( "<%s>", str.Get() ), cch + 2 );
		// AppendFormat returns the length added, not the total: one digit plus the cch + 2
		// characters already held.
		EXPECT_EQ( str.AppendFormat( "%d%s", 7, str.Get() ), cch + 3 );
		EXPECT_EQ( str.Get(), "<" + text + ">7<" + text + ">" );
	}
}

TYPED_TEST( EveryString, KeepsItsTextWhenFormattingFails )
{
	// A lone surrogate has no multibyte form, so %ls fails after a literal a that must not reach
	// the string.
	const wchar_t rgwchNoCharacter[] = { 0xD800, 0 };
	CSpewCapture spew;
	TypeParam str;
	str.Set( "old" );
	EXPECT_LT( str.Format( "a%ls", rgwchNoCharacter ), 0 );
	EXPECT_LT( str.AppendFormat( "a%ls", rgwchNoCharacter ), 0 );
	EXPECT_STREQ( str, "old" );
}

TEST( UtlStringBuilder, KeepsAShortStringInItselfAndGrowsWithSlack )
{
	constexpr uint32 k_cchInline = sizeof( void * ) == 4 ? 15 : 23;
	const std::string strFull( k_cchInline, 'x' );
	CUtlStringBuilder builder( "%s", strFull.c_str() );
	EXPECT_EQ( static_cast< const void * >( builder.Get() ), &builder );
	EXPECT_EQ( builder.Get(), strFull );
	EXPECT_FALSE( builder.SetLength( k_cchInline + 1 ) );
	builder.AppendChar( '!' );
	EXPECT_EQ( builder.Capacity(), sizeof( void * ) == 4 ? 56u : 68u );

	EXPECT_EQ( builder.PrepareBuffer( k_cchInline + 1, true, 100 ), strFull + "!" );
	EXPECT_EQ( builder.Capacity(), 100u );
	builder.PrepareBuffer( 3000000, false, 3000000 );
	EXPECT_EQ( builder.Capacity(), 4000000u );

	builder.Set( "back inside" );
	CSpewCapture spew;
	EXPECT_STREQ( builder.PrepareBuffer( 4, true, 4 ), "back" );
	EXPECT_THAT( spew.Take(), HasSubstr( "nMinCapacity > Capacity()" ) );
	EXPECT_EQ( builder.Capacity(), k_cchInline );

	// An empty result is reported and leaves the old text in place.
	EXPECT_EQ( builder.Format( "%s", "" ), 0 );
	EXPECT_THAT( spew.Take(), HasSubstr( "len > 0 || HasError()" ) );
	EXPECT_STREQ( builder, "back" );
}

TEST( UtlStringBuilder, AgreesWithStdStringOnPiecesOfItself )
{
	std::mt19937 random( 4 );
	for ( int nRound = 0; nRound < 300; nRound++ )
	{
		CUtlStringBuilder builder;
		std::string model;
		for ( int nStep = 0; nStep < 40; nStep++ )
		{
			builder.AppendChar( 'A' + nStep );
			model += 'A' + nStep;
			// The character just added keeps the model non-empty for the modulo. substr cuts the
			// piece at the end of the text, so piece.size() stays inside the builder's text too.
			size_t iPiece = random() % model.size();
			std::string piece = model.substr( iPiece, random() % 40 );
			bool bAppend = random() % 5 != 0;
			if ( bAppend )
				builder.Append( builder.Get() + iPiece, piece.size() );
			else
				builder.SetDirect( builder.Get() + iPiece, piece.size() );
			model = bAppend ? model + piece : piece;
			ASSERT_EQ( builder.Get(), model );
			ASSERT_EQ( builder.Length(), model.size() );
		}
	}
}

TEST( UtlStringBuilder, HandsItsBlockOver )
{
	CUtlStringBuilder builder( "short" );
	uint32 nLength, nCapacity;
	// The text sits inside the builder, so Detach has to hand out a separate block, which then
	// belongs to the caller.
	char *pchBlock = builder.Detach( &nLength, &nCapacity );
	EXPECT_STREQ( pchBlock, "short" );
	EXPECT_TRUE( nLength == 5 && nCapacity == 5 && builder.IsEmpty() );

	builder.Set( "a text that needs a block" );
	// Passes the block back with a length of 4, dropping the t: "shor" plus "tened" gives
	// "shortened".
	builder.Attach( pchBlock, 4 );
	CUtlStringBuilder builderMoved = std::move( builder );
	EXPECT_EQ( builderMoved.Get(), pchBlock );
	builderMoved.Append( "tened" );
	EXPECT_STREQ( builderMoved, "shortened" );
}

TEST( UtlStringBuilder, TakesNothingAfterAnErrorUntilCleared )
{
	CUtlStringBuilder builder( "a text that needs a block" );
	CSpewCapture spew;
	// 25 characters plus UINT32_MAX - 3 would wrap to 21 in 32 bits. The builder enters its error
	// state instead.
	builder.Append( "x", UINT32_MAX - 3 );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: Error State on string being set." ) );

	builder.Set( "a" );
	builder.Append( "b" );
	// Clear doesn't end the error state; ClearError below does.
	builder.Clear();
	builder.Attach( strdup( "c" ), 1 );
	EXPECT_EQ( builder.Format( "d" ) + builder.AppendFormat( "e" ) + builder.Trim() + builder.RemoveWhitespace(), 0 );
	EXPECT_TRUE( builder.HasError() && builder.IsEmpty() && !builder.Access() && !builder.Detach() );
	EXPECT_STREQ( builder, "" );
	EXPECT_EQ( spew.Take(), "" );

	builder.ClearError();
	builder.Append( "again" );
	EXPECT_STREQ( builder, "again" );
	EXPECT_EQ( builder.PrepareBuffer( 0, false, 0x80000000 ), nullptr );
	EXPECT_THAT( spew.Take(), HasSubstr( "nMinCapacity <= k_nMaxStringSize" ) );
}

TEST( FormatBuffer, CutsAndTerminates )
{
	EXPECT_STREQ( CFormatBuffer< 32 >( "%s %d", "app", 440 ), "app 440" );
	// 32 bytes hold 31 characters and the terminator, and Length reports what was kept, not the 40
	// asked for.
	CFormatBuffer< 32 > cut( "%040d", 0 );
	EXPECT_EQ( cut.Get(), std::string( 31, '0' ) );
	EXPECT_EQ( cut.Length(), 31 );
	EXPECT_EQ( CLargeFormatBuffer( "%09000d", 0 ).Get(), std::string( 8191, '0' ) );
}

TEST( StrAutoConvert, ReachesEveryEncodingFromEveryOther )
{
	// U+1F600 takes four UTF-8 bytes, a surrogate pair in UTF-16 and one UTF-32 unit. The wide
	// literals stand for UTF-32, so wchar_t has to have 32 bits here.
	auto Check = []( auto *pText ) {
		CStrAutoConvert text( pText );
		EXPECT_EQ( std::u16string( text.ToUTF16() ), u"a\u00E4\U0001F600" );
		EXPECT_STREQ( text.ToUTF8(), "a\u00E4\U0001F600" );
		EXPECT_STREQ( text.ToUTF32(), L"a\u00E4\U0001F600" );
	};
	Check( "a\u00E4\U0001F600" );
	Check( u"a\u00E4\U0001F600" );
	Check( L"a\u00E4\U0001F600" );

	// 0xFF can't occur in UTF-8. By default it becomes a question mark; in the failing mode the
	// conversion returns null.
	EXPECT_STREQ( CStrAutoConvert( "a\xFF" ).ToUTF32(), L"a?" );
	EXPECT_EQ( CStrAutoConvert( "a\xFF", k_EStringConvertErrorFail ).ToUTF16(), nullptr );
}
