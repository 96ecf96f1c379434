/*
 * Checks the splitting of text into tokens by calling ReadTextToken until it returns NULL and
 * joining the results into one string to compare.
 */
#include "core1/characterset.h"

#include <gtest/gtest.h>

// Each token in angle brackets, or in quotes when it had them.
static std::string Tokens( const char *pchText, const CharacterSet *pBreaks = NULL )
{
	std::string sTokens;
	char rgchToken[8];
	bool bQuoted;
	while ( ( pchText = ReadTextToken( pchText, rgchToken, sizeof( rgchToken ), &bQuoted, pBreaks ) ) )
		sTokens += ( bQuoted ? "'" : "<" ) + std::string( rgchToken ) + ( bQuoted ? "'" : ">" );
	// The array starts uninitialized, so the reader has to empty it at the end of the text, even
	// when the text is NULL.
	EXPECT_STREQ( rgchToken, "" );
	return sTokens;
}

TEST( TextToken, SplitsWordsQuotesAndMarks )
{
	EXPECT_EQ( Tokens( "// note\nkey \"a {b}\" \"\"" ), "<key>'a {b}'''" );
	EXPECT_EQ( Tokens( "{a:b}(c)" ), "<{><a><:><b><}><(><c><)>" );
	EXPECT_EQ( Tokens( "a /*/ b **/ / c//d\xE9z" ), "<a></><c//d><z>" );
	EXPECT_EQ( Tokens( "a /* open" ), "<a>" );
	EXPECT_EQ( Tokens( "\"open" ), "'open'" );
	EXPECT_EQ( Tokens( NULL ), "" );

	CharacterSet breaks;
	BuildCharacterSet( &breaks, "=" );
	EXPECT_EQ( Tokens( "a:b=c", &breaks ), "<a:b><=><c>" );
}

TEST( TextToken, CutsLongTokensAndGoesOnBehindThem )
{
	std::string sLong( 5000, 'x' );
	EXPECT_EQ( Tokens( ( sLong + " \"" + sLong + "\" end" ).c_str() ), "<xxxxxxx>'xxxxxxx'<end>" );
}
