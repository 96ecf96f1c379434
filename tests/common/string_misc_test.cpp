/*
 * Checks three kinds of text helper: durations, build stamps of fourteen digits, and replacement
 * of placeholders by text or numbers. Odd input is shown to give a defined result or an assertion.
 */
#include "common/string_misc.h"

#include "public/core1/utlstring.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

TEST( StringMisc, WritesDurations )
{
	char rgchText[32];
	// 90061 is one day of 86400 seconds plus 3661, hence 1d 01:01:01; the days appear from one day
	// on.
	for ( auto [cSecs, pchExpected] : { std::pair{ 0, "00:00:00" }, { 3725, "01:02:05" }, { 86399, "23:59:59" },
			  { 90061, "1d 01:01:01" }, { INT_MAX, "24855d 03:14:07" } } )
	{
		FormatDuration( cSecs, rgchText, sizeof( rgchText ) );
		EXPECT_STREQ( rgchText, pchExpected );
	}

	FormatDuration( 3725, rgchText, 6 );
	EXPECT_STREQ( rgchText, "01:02" );

	CSpewCapture spew;
	FormatDuration( 1, NULL, 32 );
	EXPECT_THAT( spew.Take(), testing::HasSubstr( "Assertion Failed: pchBuffer" ) );
	FormatDuration( -1, rgchText, sizeof( rgchText ) );
	EXPECT_THAT( spew.Take(), testing::HasSubstr( "cSecs >= 0" ) );
}

TEST( StringMisc, StampsBuildDates )
{
	// An unknown month becomes 13, and missing parts of the date or time become zeros.
	const char *rgrgpchCases[][3] = {
		{ "Mar  5 2014", "07:08:09", "20140305070809" },
		{ "DEC 31 1999", "23:59", "19991231235900" },
		{ "Mrz  5 2014", "", "20141305000000" },
		{ "Jan", "01:02:03", "00000100010203" },
	};
	for ( auto [pchDate, pchTime, pchExpected] : rgrgpchCases )
	{
		char rgchStamp[16];
		MakeDateTimeStamp( pchDate, pchTime, rgchStamp, sizeof( rgchStamp ) );
		EXPECT_STREQ( rgchStamp, pchExpected );
	}
}

TEST( StringMisc, FillsInEveryOccurrence )
{
	CUtlString str( "$a $A $b $c $a" );
	// The inner call runs first and returns the string it changed, so calls can be nested.
	ReplaceSubstringWithInt( ReplaceSubstring( str, "$c", "text" ), "$a", INT_MIN );
	ReplaceSubstringWithUint( ReplaceSubstringWithInt( str, "$missing", 1 ), "$b", UINT_MAX );
	EXPECT_STREQ( str.Get(), "-2147483648 $A 4294967295 text -2147483648" );
}
