/*
 * Drives the string functions at the edges of their contracts: buffers of any small size, numbers
 * at and beyond their range, text without a terminator and a host locale with a decimal comma.
 * Expected results are mostly worked out from the buffer size or written as literals.
 */
#include "core0/strtools.h"

#include "tests/support/matchers.h"
#include "tests/support/commalocale.h"
#include "tests/support/spewcapture.h"

#include <string>

using testing::ElementsAre;
using testing::HasSubstr;

// Wraps the va_list form, so that a test can call it with plain arguments and get the truncation
// flag back.
PRINTF_FORMAT( 3, 4 ) static bool BTruncates( char *pchDest, int cubDest, const char *pchFormat, ... )
{
	bool bTruncated;
	va_list args;
	va_start( args, pchFormat );
	Q_vsnprintfRet( pchDest, cubDest, pchFormat, args, &bTruncated );
	va_end( args );
	return bTruncated;
}

TEST( StrTools, WritersCutAndTerminateAtEverySize )
{
	const std::string strWhole = "abcdef";
	// From room for the terminator alone to more than the 7 bytes that "abcdef" needs. With cub 4
	// the writers must leave "abc".
	for ( int cub = 1; cub < 10; cub++ )
	{
		SCOPED_TRACE( cub );
		std::string strExpected = strWhole.substr( 0, cub - 1 );
		std::vector< char > vecBuffer( cub );
		char *pch = vecBuffer.data();

		Q_strncpy( pch, "abcdef", cub );
		EXPECT_EQ( pch, strExpected );
		Q_strncpy( pch, "abc", cub );
		Q_strncat( pch, "def", cub );
		EXPECT_EQ( pch, strExpected );
		// The result is the length that was kept, unlike C's snprintf, which returns the length it
		// would have needed.
		EXPECT_EQ( Q_snprintf( pch, cub, "ab%sf", "cde" ), std::ssize( strExpected ) );
		EXPECT_EQ( pch, strExpected );
		EXPECT_EQ( BTruncates( pch, cub, "%s", "abcdef" ), strExpected != strWhole );
		// "x" finds "X", because case is ignored unless the last argument asks for it.
		EXPECT_EQ( Q_StrSubst( "aXf", "x", "bcde", pch, cub ), strExpected == strWhole );
		EXPECT_EQ( pch, strExpected );

		Q_binarytohex( "\xAB\xCD\xEF", 3, pch, cub );
		// A byte's two digits are written together or not at all: cub 4 has room for three
		// characters but gets "ab".
		EXPECT_EQ( pch, strWhole.substr( 0, ( cub - 1 ) / 2 * 2 ) );
	}
}

TEST( StrTools, WritersLeaveABufferWithoutRoomAlone )
{
	// A negative size must not turn into a huge unsigned one.
	for ( int cub : { 0, -1 } )
	{
		char ch = 'x';
		Q_strncpy( &ch, "a", cub );
		Q_strncat( &ch, "a", cub );
		Q_binarytohex( "a", 1, &ch, cub );
		EXPECT_EQ( Q_snprintf( &ch, cub, "a" ), 0 );
		EXPECT_FALSE( Q_StrSubst( "a", "a", "b", &ch, cub ) );
		EXPECT_EQ( ch, 'x' );
	}
}

TEST( StrTools, NumbersIgnoreTheHostsLocale )
{
	CCommaLocale locale;
	char rgch[32];
	Q_snprintf( rgch, sizeof( rgch ), "%.2f", 2.5 );
	EXPECT_STREQ( rgch, "2.50" );
	EXPECT_EQ( Q_atof( "2.9" ), 2.9 );
	EXPECT_EQ( Q_atof( "2,9" ), 2.0 );
	EXPECT_STREQ( Q_pretifymem( 1536, 1, true ), "1.5 KB" );

	CSpewCapture spew;
	Msg( "%.1f ", 0.5 );
	AssertMsg( false, "%.1f", 1.5 );
	EXPECT_THAT( spew.Take(), testing::AllOf( HasSubstr( "0.5 " ), HasSubstr( "Assertion Failed: 1.5" ) ) );

	snprintf( rgch, sizeof( rgch ), "%.1f", 2.5 );
	EXPECT_STREQ( rgch, "2,5" ) << "the host keeps its locale";
}

TEST( StrTools, ParsersSayWhereTheyStoppedAndSaturate )
{
	const char *pchEnd;
	// The leading zero does not mean octal, which would give -10.
	EXPECT_EQ( Q_atoi( " -012x", &pchEnd ), -12 );
	EXPECT_STREQ( pchEnd, "x" );
	// Without digits the end goes back to the very start, before the blank.
	EXPECT_EQ( Q_atoi( " x", &pchEnd ), 0 );
	EXPECT_STREQ( pchEnd, " x" );
	EXPECT_EQ( Q_atoi( "99999999999" ), INT32_MAX );
	EXPECT_EQ( Q_strtoi64( "-99999999999999999999", NULL, 10 ), INT64_MIN );
	// One below the maximum, so a parser that saturates too early is noticed.
	EXPECT_EQ( Q_strtoui64( "18446744073709551614", NULL, 10 ), UINT64_MAX - 1 );
	EXPECT_EQ( Q_wcstoui64( L"1ffffffff", NULL, 16 ), 0x1FFFFFFFFull );

	uint8 rgub[3] = {};
	// Stops at the first pair that is not hex and leaves the third byte alone.
	EXPECT_EQ( Q_hextobinary( "aB0fzz11", 8, rgub, 3 ), 2 );
	EXPECT_THAT( rgub, ElementsAre( 0xAB, 0x0F, 0 ) );
	EXPECT_EQ( Q_hextobinary( "010203", 6, rgub, 1 ), 1 );
	// The fifth digit has no partner and is dropped.
	EXPECT_EQ( Q_hextobinary( "010203", 5, rgub, 3 ), 2 );
	EXPECT_EQ( Q_hextobinary( "01", 100, rgub, 3 ), 1 );
}

TEST( StrTools, ComparesAndSearchesWithinTheirLimits )
{
	EXPECT_EQ( Q_stricmp( "Config", "cONFIG" ), 0 );
	EXPECT_LT( Q_stricmp( "a", "B" ), 0 );
	// Bytes compare as unsigned; as a signed char, 0xC3 would come before "z".
	EXPECT_GT( Q_stricmp( "\xC3", "z" ), 0 );
	// These two differ in the same bit as the two cases of a letter, but are not letters.
	EXPECT_NE( Q_stricmp( "[", "{" ), 0 );
	EXPECT_EQ( Q_strnicmp( "abX", "ABy", 2 ), 0 );

	// The block ends with its last character, so a search that reads past its limit leaves the
	// allocation.
	const std::vector< char > vecUnterminated = { 'a', 'A', 'B', '\r' };
	const char *pch = vecUnterminated.data();
	EXPECT_EQ( Q_strnistr( pch, "ab", 4 ), pch + 1 );
	// The match at index 1 needs three characters, and the limit allows two.
	EXPECT_EQ( Q_strnistr( pch, "ab", 2 ), nullptr );
	EXPECT_EQ( Q_strnistr( pch, "\r\n", 4 ), nullptr );
	EXPECT_EQ( Q_strnchr( pch, 'B', 3 ), pch + 2 );
	EXPECT_EQ( Q_strnchr( pch, '\n', 4 ), nullptr );
	EXPECT_EQ( Q_stristr( "ab", "abc" ), nullptr );

	EXPECT_STREQ( StringAfterPrefix( "/path/x", "/path" ), "/x" );
	EXPECT_EQ( StringAfterPrefix( "/Path/x", "/path" ), nullptr );
}

TEST( StrTools, TrimsReplacesSplitsAndSorts )
{
	char rgch[32] = " \t a b\r\n";
	EXPECT_EQ( Q_StrTrim( rgch ), 3 );
	EXPECT_STREQ( rgch, "a b" );
	EXPECT_FALSE( Q_StripPrecedingAndTrailingWhitespace( rgch ) );

	// The inserted "aa" is not searched again, which would never end.
	EXPECT_TRUE( Q_StrSubst( "aAa", "a", "aa", rgch, sizeof( rgch ), true ) );
	EXPECT_STREQ( rgch, "aaAaa" );
	EXPECT_TRUE( Q_StrSubst( "abc", "", "x", rgch, sizeof( rgch ) ) );
	EXPECT_STREQ( rgch, "abc" );

	EXPECT_THAT( Q_SplitString( ";a=1;; b;", ';' ), ElementsAre( "a=1", " b" ) );

	int rgn[] = { 2, 3, 1 };
	// Reaches the comparison as its context; -1 turns the order round.
	int nSign = -1;
	auto compare = []( void *pvSign, const void *pvA, const void *pvB ) {
		return *static_cast< int * >( pvSign ) * ( *static_cast< const int * >( pvA ) - *static_cast< const int * >( pvB ) );
	};
	Q_qsort_s( rgn, 3, sizeof( int ), compare, &nSign );
	EXPECT_THAT( rgn, ElementsAre( 3, 2, 1 ) );
}

TEST( StrTools, AmountsGetTheirUnitAndSeveralLiveAtOnce )
{
	// The three results are read after the last call, so they cannot share one buffer. The flag
	// chooses the step: 1023 is still below 1024, while 1000 is a full KB in decimal units.
	const char *rgpch[] = { Q_pretifymem( 1023, 2, true ), Q_pretifymem( 1000, 2, false ),
		Q_pretifymem( 3.0 * ( 1 << 29 ), 1, true ) };
	EXPECT_STREQ( rgpch[0], "1023 bytes" );
	EXPECT_STREQ( rgpch[1], "1.00 KB" );
	EXPECT_STREQ( rgpch[2], "1.5 GB" );
}
