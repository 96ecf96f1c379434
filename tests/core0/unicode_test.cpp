/*
 * Converts between the three Unicode encodings and cleans up text, with Python as the independent
 * judge for whole ranges and random noise, and with literals for single rules. Converted makes the
 * usual two calls, one for the size and one for the text. RunPython passes bytes through a pipe
 * and returns what the expression makes of them.
 */
#include "core0/unicode.h"

#include "tests/support/files.h"
#include "tests/support/process.h"

#include <gtest/gtest.h>

// The first call, without a target, returns the size in bytes including the terminator; the second
// must fill just that. Returning the pointer makes the string end at the first terminator.
template < class TDest, class TSrc >
static std::basic_string< TDest > Converted( int ( *pfnConvert )( const TSrc *, TDest *, int, EStringConvertErrorPolicy ),
	const TSrc *pSrc, EStringConvertErrorPolicy ePolicy = k_EStringConvertErrorReplace )
{
	int cub = pfnConvert( pSrc, NULL, 0, ePolicy );
	std::vector< TDest > vecResult( cub / sizeof( TDest ) );
	EXPECT_EQ( pfnConvert( pSrc, vecResult.data(), cub, ePolicy ), cub );
	return vecResult.data();
}

// The expression sees the input as data and must yield bytes. It stands in a shell's double
// quotes, so its own strings need single ones.
static std::string RunPython( const std::string &strExpression, std::string_view input )
{
	std::string strProgram = "import sys; data = sys.stdin.buffer.read(); sys.stdout.buffer.write(" + strExpression + ")";
	return OutputOf( k_pchPython + ( " -c \"" + strProgram + '"' ), input );
}

TEST( Unicode, EveryCharacterConvertsAsInPythonAndBack )
{
	std::wstring wstrAll;
	// Zero would end the string, and surrogates are not characters by themselves.
	for ( wchar_t wch = 1; wch <= 0x10FFFF; wch++ )
	{
		if ( wch < 0xD800 || wch > 0xDFFF )
			wstrAll += wch;
	}

	std::string strUTF8 = Converted( Q_UTF32ToUTF8, wstrAll.c_str() );
	std::u16string strUTF16 = Converted( Q_UTF32ToUTF16, wstrAll.c_str() );
	EXPECT_TRUE( Converted( Q_UTF8ToUTF32, strUTF8.c_str() ) == wstrAll );
	EXPECT_TRUE( Converted( Q_UTF16ToUTF32, strUTF16.c_str() ) == wstrAll );

	CTempDir dir;
	WriteWholeFile( dir.Path( "all" ), strUTF8 );
	// Python's decode is strict here, so a single wrong byte of UTF-8 makes it fail.
	std::string strJudged = RunPython( "open('" + dir.Path( "all" ) + "', 'rb').read().decode().encode('utf-16-le')", "" );
	EXPECT_TRUE( strJudged == std::string_view( reinterpret_cast< const char * >( strUTF16.data() ), 2 * strUTF16.size() ) );
}

TEST( Unicode, RepairKeepsOfNoiseWhatPythonKeeps )
{
	std::string strNoise = RandomBytes( 50000 );
	// The repair works on a terminated string and would stop at the first zero.
	std::erase( strNoise, '\0' );
	std::string strJudged = RunPython( "data.decode(errors='ignore').encode()", strNoise );

	EXPECT_GT( Q_UnicodeRepair( strNoise.data(), k_EStringConvertErrorSkip ), 0 );
	EXPECT_TRUE( strNoise.c_str() == strJudged );
}

TEST( Unicode, WrongSequencesFollowThePolicy )
{
	// Too long a form, a surrogate, beyond the last character, cut short, and no beginning.
	for ( const char *pchWrong : { "a\xC0\xAFz", "a\xED\xA0\x80z", "a\xF4\x90\x80\x80z", "a\xE2\x82z", "a\x80z" } )
	{
		// A wrong sequence gives one "?" however many bytes it has.
		EXPECT_EQ( Converted( Q_UTF8ToUTF32, pchWrong ), L"a?z" );
		EXPECT_EQ( Converted( Q_UTF8ToUTF32, pchWrong, k_EStringConvertErrorSkip ), L"az" );
		EXPECT_EQ( Q_UTF8ToUTF32( pchWrong, NULL, 0, k_EStringConvertErrorFail ), 0 );
	}
	// A low surrogate without a high one, and a high one at the end of the text.
	EXPECT_EQ( Converted( Q_UTF16ToUTF32, u"\xDC00z\xD800" ), L"?z?" );
}

TEST( Unicode, ATargetTooSmallFailsWithWholeCharacters )
{
	char rgch[4];
	// "€" takes three bytes, so with "a" and the terminator five are needed. The two bytes left
	// must not get part of it.
	EXPECT_EQ( Q_UTF32ToUTF8( L"a€", rgch, sizeof( rgch ) ), 0 );
	EXPECT_STREQ( rgch, "a" );
}

TEST( Unicode, StripsWhatCannotBeSeen )
{
	char rgchName[] = "\u00A0\u200B\u3164 é\u202E\x07 €x\u200E\u3000";
	EXPECT_TRUE( Q_AggressiveStripPrecedingAndTrailingWhitespace( rgchName ) );
	// The direction override and the bell stand between letters, where trimming the ends does not
	// reach.
	EXPECT_TRUE( Q_StripUnprintable( rgchName ) );
	EXPECT_STREQ( rgchName, "é €x" );
	EXPECT_FALSE( Q_AggressiveStripPrecedingAndTrailingWhitespace( rgchName ) );
	// Four characters in seven bytes: 2 + 1 + 3 + 1.
	EXPECT_EQ( Q_UnicodeLength( rgchName ), 4 );
	EXPECT_STREQ( Q_UnicodeAdvance( rgchName, 3 ), "x" );
	// Advancing beyond the end stops at the terminator.
	EXPECT_STREQ( Q_UnicodeAdvance( rgchName, 9 ), "" );

	char rgchBlank[] = " \u200B ";
	EXPECT_TRUE( Q_AggressiveStripPrecedingAndTrailingWhitespace( rgchBlank ) );
	EXPECT_STREQ( rgchBlank, "" );
}

TEST( Unicode, NormalizeSeesThroughDisguises )
{
	char rgch[16];
	// Full-width letters, accents, an invisible space, Cyrillic and Greek look-alikes and a
	// mathematical letter. The first takes 21 bytes, more than the buffer, but the limit is for
	// the result.
	for ( const char *pchDisguised : { "Ｓｕｐｐｏｒｔ", "Śüppört", "Sup\u200Bport", "\u0405u\u0440p\u03BFrt", "𝐒upport" } )
	{
		EXPECT_TRUE( CStringNormalization::Normalize( false, pchDisguised, rgch, sizeof( rgch ) ) );
		EXPECT_STREQ( rgch, "Support" ) << pchDisguised;
	}
	// The flag folds case. The accent goes, but the Korean syllable must not stay split into its
	// parts.
	EXPECT_TRUE( CStringNormalization::Normalize( true, "ÄB한", rgch, sizeof( rgch ) ) );
	EXPECT_STREQ( rgch, "ab한" );

	// Invalid UTF-8, and 16 characters that leave no room for the terminator.
	for ( const char *pchRefused : { "a\xFF", "sixteen letters." } )
	{
		EXPECT_FALSE( CStringNormalization::Normalize( false, pchRefused, rgch, sizeof( rgch ) ) );
		EXPECT_STREQ( rgch, "" );
	}
}
