/*
 * Exercises the text mode of CUtlBuffer: numbers, formats, blanks, comments, tokens, tabs, line
 * ends and quoted strings. CTextWriter produces text and checks its terminator whenever the text
 * is taken, while CTextReader feeds a tight read-only copy to the parsing methods. The reading
 * tests look at the value returned, at what is left unread and at IsValid(), because a read can
 * deliver something and still flag an error. Number parsing is compared with the C library on
 * random strings.
 */
#include "core1/utlbuffer.h"

#include "core1/utlcharconversion.h"
#include "tests/support/commalocale.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <cmath>
#include <random>

using namespace std::literals;
using testing::HasSubstr;

namespace
{

// Reads a copy that has no terminator and no byte to spare, so that the sanitizer sees any look past the end.
class CTextReader : public CUtlBuffer
{
public:
	explicit CTextReader( std::string_view text ) : m_vecText( text.begin(), text.end() )
	{
		// The base is constructed before m_vecText, so the block can be attached only here, once
		// the copy exists.
		SetExternalBuffer( m_vecText.data(), int( text.size() ), int( text.size() ), TEXT_BUFFER | READ_ONLY );
	}

private:
	std::vector< char > m_vecText;
};

class CTextWriter : public CUtlBuffer
{
public:
	explicit CTextWriter( int nFlags = 0 ) : CUtlBuffer( 0, 1, TEXT_BUFFER | nFlags ) {}

	// Up to the terminator, which must be where the data ends.
	std::string Text() const
	{
		std::string sText = static_cast< const char * >( Base() );
		// A zero inside the data would make the string shorter than TellMaxPut(), and a missing
		// terminator would let it run on.
		EXPECT_EQ( int( sText.size() ), TellMaxPut() );
		return sText;
	}
};

}  // namespace

TEST( TextBuffer, WritesNumbersAsDigits )
{
	CTextWriter buf;
	buf.PutInt( -5 );
	buf.PutChar( ' ' );
	buf.PutUnsignedChar( 200 );
	buf.PutShort( -7 );
	buf.PutString( " " );
	// A null string adds nothing: the expected text has a single space between -7 and 65535.
	buf.PutString( NULL );
	buf.PutUnsignedShort( 65535 );
	buf.Printf( " %s ", "and" );
	buf.PutUint64( ~0ull );
	EXPECT_EQ( buf.Text(), "-5 200-7 65535 and 18446744073709551615" );

	// Seventeen significant digits identify any double, so the 18 written here must read back as
	// the same value. The list includes the smallest normal magnitude, a negative zero and
	// infinity.
	for ( double flValue : { 1.5, double( 0.1f ), 1e18, -0.0, 1e-5, -2.2250738585072014e-308, double( INFINITY ) } )
	{
		char rgchExpected[64];
		snprintf( rgchExpected, sizeof( rgchExpected ), "%.18g", flValue );
		buf.Clear();
		buf.PutDouble( flValue );
		EXPECT_EQ( buf.Text(), rgchExpected );
		EXPECT_EQ( buf.GetDouble(), flValue );
	}

	buf.Clear();
	// Printf cuts its output at 2047 characters. The digit stands at the right end of the 3000
	// wide field, so just padding is left.
	buf.Printf( "%3000d", 1 );
	EXPECT_EQ( buf.Text(), std::string( 2047, ' ' ) );
}

TEST( TextBuffer, IgnoresTheHostsDecimalComma )
{
	CCommaLocale locale;
	CTextWriter buf;
	buf.PutFloat( 1.5f );
	buf.Printf( " %.2f,5", 2.25 );
	EXPECT_EQ( buf.Text(), "1.5 2.25,5" );
	EXPECT_EQ( buf.GetFloat(), 1.5f );
	// The number ends before the comma, which stays unread as ordinary text. A parser that
	// followed a comma locale would stop at the point instead and yield 2.
	EXPECT_EQ( buf.GetDouble(), 2.25 );
	EXPECT_EQ( buf.PeekRemaining(), ",5" );
}

TEST( TextBuffer, KeepsATerminatorWhereThereIsRoom )
{
	char rgch[5] = "....";
	// The buffer is told of three bytes, so the fourth dot reveals a write beyond them. "ab"
	// leaves byte 2 for the terminator; 'c' then takes that byte, and the array reads "abc."
	// without an error.
	CUtlBuffer buf( rgch, 3, CUtlBuffer::TEXT_BUFFER );
	EXPECT_STREQ( rgch, "" );
	buf.PutString( "ab" );
	EXPECT_STREQ( rgch, "ab" );
	buf.PutChar( 'c' );
	EXPECT_STREQ( rgch, "abc." );
	EXPECT_TRUE( buf.IsValid() );

	CUtlBuffer bufOwned( 0, 0, CUtlBuffer::TEXT_BUFFER );
	bufOwned.EnsureCapacity( 10 );
	EXPECT_STREQ( static_cast< const char * >( bufOwned.Base() ), "" );
}

// Value and length of every kind of number, in random strings of the pieces that numbers are made of.
TEST( TextBuffer, ReadsNumbersAsTheCLibraryDoes )
{
	// The long numbers lie on both sides of the limits of signed 32-bit, unsigned 32-bit and
	// unsigned 64-bit integers. The pieces 308 and 400 can follow an "e" and so reach or pass the
	// range of a double.
	const char *rgpchPieces[] = { " ", "\n", "-", "+", "0", "1", "9", "0x", "X", "f", "e", "E", ".", "inf", "g", "308", "400",
		"2147483647", "2147483648", "4294967295", "4294967296", "18446744073709551615", "18446744073709551616", "ffffffff" };
	// The fixed seed gives the same strings in each run, so a failure can be repeated.
	std::mt19937 random( 1 );
	for ( int iRound = 0; iRound < 50000; ++iRound )
	{
		std::string sText;
		for ( int cPieces = 1 + random() % 5; cPieces > 0; --cPieces )
			sText += rgpchPieces[random() % std::size( rgpchPieces )];

		// Compares the value, the number of characters consumed and the error state. Text without
		// a number must give 0, leave the position where it was and still count as valid, as the C
		// functions then set the end pointer to the start.
		auto BAgree = [&]( auto pfnGet, auto pfnReference, auto... base ) {
			char *pchEnd;
			decltype( ( std::declval< CTextReader >().*pfnGet )() ) expected = pfnReference( sText.c_str(), &pchEnd, base... );
			CTextReader buf( sText );
			return ( buf.*pfnGet )() == expected && buf.TellGet() == pchEnd - sText.c_str() && buf.IsValid();
		};
		// strtol saturates at the limits of long, which match those of a 32-bit getter only if
		// long has 32 bits. With a 64-bit long, 2147483648 would be held whole and narrowed to a
		// negative number, where the getter must give 2147483647.
		if constexpr ( sizeof( long ) == sizeof( int32 ) )
		{
			ASSERT_TRUE( BAgree( &CUtlBuffer::GetInt, strtol, 10 ) ) << sText;
			ASSERT_TRUE( BAgree( &CUtlBuffer::GetIntHex, strtol, 16 ) ) << sText;
			ASSERT_TRUE( BAgree( &CUtlBuffer::GetUnsignedInt, strtoul, 10 ) ) << sText;
		}
		ASSERT_TRUE( BAgree( &CUtlBuffer::GetUint64, strtoull, 10 ) ) << sText;
		ASSERT_TRUE( BAgree( &CUtlBuffer::GetDouble, strtod ) ) << sText;
	}

	CTextReader buf( "257 65537 0.1" );
	// The small getters keep the low bits and do not saturate: 257 is 256 + 1 and 65537 is 65536 +
	// 1, so both give 1.
	EXPECT_EQ( buf.GetUnsignedChar(), 1 );
	EXPECT_EQ( buf.GetShort(), 1 );
	EXPECT_EQ( buf.GetChar(), ' ' );
	EXPECT_EQ( buf.GetFloat(), 0.1f );
	EXPECT_TRUE( buf.IsValid() );
	// Nothing is left to read here, which is an error, unlike text that merely holds no number.
	EXPECT_EQ( buf.GetInt(), 0 );
	EXPECT_FALSE( buf.IsValid() );
}

TEST( TextBuffer, ScansByAFormat )
{
	int nA = 0, nB = 0;
	uint uC = 0, uHex = 0;
	float flD = 0;
	char ch = 0, rgchWord[8];
	CTextReader buf( "3,-4 7 0x1F 2.5  x word" );
	// The space before %c skips both blanks in the text; without it %c would store a blank instead
	// of 'x'.
	EXPECT_EQ( buf.Scanf( "%d,%i%u%x%f %c%s", &nA, &nB, &uC, &uHex, &flD, &ch, rgchWord ), 7 );
	EXPECT_EQ( std::tie( nA, nB, uC, uHex, flD, ch ), std::tuple( 3, -4, 7u, 31u, 2.5f, 'x' ) );
	EXPECT_STREQ( rgchWord, "word" );
	EXPECT_TRUE( buf.IsValid() );

	CTextReader bufOther( "3;4" );
	// Scanning stops at the first mismatch and leaves the ';' unread, so that the next format can
	// begin with it.
	EXPECT_EQ( bufOther.Scanf( "%d,%d", &nA, &nB ), 1 );
	EXPECT_EQ( bufOther.PeekRemaining(), ";4" );
	// The number is stored and counted, but the trailing space in the format then meets the end of
	// the data and flags an error.
	EXPECT_EQ( bufOther.Scanf( ";%d ", &nA ), 1 );
	EXPECT_FALSE( bufOther.IsValid() );

	CSpewCapture spew;
	long long llValue;
	EXPECT_EQ( CTextReader( "1" ).Scanf( "%lld", &llValue ), 0 );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: 0" ) );
}

TEST( TextBuffer, SkipsWhiteSpaceAndCommentsUpToTheEnd )
{
	CTextReader buf( " \t\v// note\n/x \xA0 // end" );
	// The result is an offset from the read position, not a count of blanks: starting at 1, two
	// blanks are passed and the comment begins at 3.
	EXPECT_EQ( buf.PeekWhiteSpace( 1 ), 3 );
	EXPECT_TRUE( buf.PeekStringMatch( 3, "// n", 4 ) );
	EXPECT_FALSE( buf.EatCPPComment() );
	buf.EatWhiteSpace();
	EXPECT_TRUE( buf.EatCPPComment() );
	EXPECT_FALSE( buf.EatCPPComment() );
	// The comment took its newline along, so two characters on lies just behind "/x". A single
	// slash starts no comment.
	buf.SeekGet( CUtlBuffer::SEEK_CURRENT, 2 );
	buf.EatWhiteSpace();
	// The byte 0xA0 is not white space here, whatever the host's character set says.
	EXPECT_EQ( buf.GetChar(), '\xA0' );
	buf.EatWhiteSpace();
	// Seven characters are compared where six are left. Peeking past the end fails without
	// flagging an error.
	EXPECT_FALSE( buf.PeekStringMatch( 0, "// ends", 7 ) );
	EXPECT_TRUE( buf.IsValid() );
	// A comment that is ended by the end of the data is still eaten and reported, but the buffer
	// is invalid afterwards.
	EXPECT_TRUE( buf.EatCPPComment() );
	EXPECT_FALSE( buf.IsValid() );

	CTextReader bufBlank( " \t\n" );
	EXPECT_EQ( bufBlank.PeekStringLength(), 1 );
	bufBlank.EatWhiteSpace();
	EXPECT_FALSE( bufBlank.IsValid() );
}

TEST( TextBuffer, ReadsWordsAndLines )
{
	char rgch[4];
	CTextReader buf( "  abcdef ghi " );
	// Six letters and a terminator; the leading blanks are not counted.
	EXPECT_EQ( buf.PeekStringLength(), 7 );
	// The word is cut to fit, yet consumed whole, so the next call reads "ghi" and not the rest of
	// "abcdef".
	EXPECT_FALSE( buf.GetString( rgch, 3 ) );
	EXPECT_STREQ( rgch, "ab" );
	EXPECT_TRUE( buf.GetString( rgch, 4 ) );
	EXPECT_STREQ( rgch, "ghi" );
	EXPECT_FALSE( buf.GetString( rgch, 4 ) );
	EXPECT_STREQ( rgch, "" );

	std::vector< std::string > vecLines;
	// Blank lines and indentation are skipped, and a zero byte ends a line as a newline does.
	// Unlike GetString, GetLine keeps what does not fit for the next call: "efghi" comes as "efg"
	// and "hi".
	for ( CTextReader bufLines( "\n\n  a\r\nb\0c d\nefghi"sv ); bufLines.GetLine( rgch, sizeof( rgch ) ); )
		vecLines.push_back( rgch );
	EXPECT_THAT( vecLines, testing::ElementsAre( "a", "b", "c d", "efg", "hi" ) );
}

TEST( TextBuffer, FindsTextBetweenDelimiters )
{
	CTextReader bufSearched( "data end more" );
	EXPECT_TRUE( bufSearched.GetToken( "END" ) );
	// A search that fails leaves the read position where it was.
	EXPECT_FALSE( bufSearched.GetToken( "more " ) );
	EXPECT_EQ( bufSearched.PeekRemaining(), " more" );

	// The start mark is matched without regard to case, and a blank in it stands for a run of
	// blanks. A token that is too long is cut to six characters, but reading resumes behind the
	// end mark. If a mark is missing, the position returns to where it began, before any blanks
	// that were skipped.
	struct
	{
		const char *m_pchText, *m_pchStart, *m_pchToken, *m_pchRest;
	} const rgCases[] = {
		{ " [ value ]!", "[", "value", "!" },
		{ "KEY  = v]!", "key =", "v", "!" },
		{ "too long]!", NULL, "too lo", "!" },
		{ "[ ]!", "[", "", "!" },
		{ " (x]", "[", "", " (x]" },
		{ "[x", "[", "", "[x" },
		{ "[ ", "[", "", "[ " },
	};
	for ( const auto &test : rgCases )
	{
		SCOPED_TRACE( test.m_pchText );
		CTextReader buf( test.m_pchText );
		char rgch[7] = "stale";
		// An empty token also returns false, so "[ ]!" differs from a failure only in that the
		// position moves on.
		EXPECT_EQ( buf.ParseToken( test.m_pchStart, "]", rgch, sizeof( rgch ) ), *test.m_pchToken != '\0' );
		EXPECT_STREQ( rgch, test.m_pchToken );
		EXPECT_EQ( buf.PeekRemaining(), test.m_pchRest );
	}
}

TEST( TextBuffer, IndentsEachNewLine )
{
	for ( int nFlags : { 0, int( CUtlBuffer::AUTO_TABS_DISABLED ) } )
	{
		CTextWriter buf( nFlags );
		// Tabs are written before the next text and not along with the newline, so the level that
		// counts is the one in force when that text arrives. The quote after the second PushTab
		// gets two tabs, and the 1 after PopTab gets one. The start of the buffer gets none.
		buf.PushTab();
		buf.PutString( "a\nb\n" );
		buf.PushTab();
		buf.PutDelimitedString( GetNoEscConversion(), "c\n" );
		buf.PutChar( '\n' );
		buf.PopTab();
		buf.PutInt( 1 );
		EXPECT_EQ( buf.Text(), nFlags ? "a\nb\n\"c\n\"\n1" : "a\n\tb\n\t\t\"c\n\t\t\"\n\t1" );
	}
}

TEST( TextBuffer, ConvertsLineEndsAndCarriesPositionsOver )
{
	CTextWriter bufLF, bufCRLF( CUtlBuffer::CONTAINS_CRLF ), bufBack;
	bufLF.PutString( "a\nb\rc\n" );
	// Position 2 is the 'b'. One newline before it gains a byte, so it becomes 3, and the end
	// moves from 6 to 8 for two newlines. The lone "\r" is left alone.
	bufLF.SeekGet( CUtlBuffer::SEEK_HEAD, 2 );
	ASSERT_TRUE( bufLF.ConvertCRLF( bufCRLF ) );
	EXPECT_EQ( bufCRLF.Text(), "a\r\nb\rc\r\n" );
	EXPECT_EQ( bufCRLF.TellGet(), 3 );
	EXPECT_EQ( bufCRLF.TellPut(), 8 );

	ASSERT_TRUE( bufCRLF.ConvertCRLF( bufBack ) );
	EXPECT_EQ( bufBack.Text(), bufLF.Text() );
	EXPECT_EQ( bufBack.TellGet(), 2 );
	EXPECT_EQ( bufBack.TellPut(), 6 );
	// Both buffers have the same kind of line end, so there is nothing to convert and the call
	// returns false.
	EXPECT_FALSE( bufLF.ConvertCRLF( bufBack ) );

	char rgch[7];
	CUtlBuffer bufSmall( rgch, sizeof( rgch ), CUtlBuffer::TEXT_BUFFER | CUtlBuffer::CONTAINS_CRLF );
	// The converted text needs 8 bytes and the block has 7.
	EXPECT_FALSE( bufLF.ConvertCRLF( bufSmall ) );
}

TEST( QuotedString, EveryCharacterSurvivesTheEscapes )
{
	CTextWriter buf;
	buf.PutDelimitedString( GetCStringConversion(), "say \"\n\t\v\b\r\f\a\\?'" );
	buf.PutDelimitedString( GetNoEscConversion(), "say \"\\\n" );
	buf.PutDelimitedString( GetNoEscConversion(), NULL );
	// Without escapes the inner quote is written bare. A null string becomes an empty pair of
	// quotes.
	EXPECT_EQ( buf.Text(), R"("say \"\n\t\v\b\r\f\a\\\?\'""say "\)"s + "\n\"\"\"" );

	std::string sAll;
	// Zero is left out because it would end the string, which leaves 255 characters and a
	// terminator.
	for ( int ch = 1; ch < 256; ++ch )
		sAll += char( ch );
	for ( bool bText : { true, false } )
	{
		char rgch[256];
		buf.SetBufferType( bText, false );
		buf.Clear();
		buf.PutDelimitedString( GetCStringConversion(), sAll.c_str() );
		EXPECT_EQ( buf.PeekDelimitedStringLength( GetCStringConversion(), true ), 256 );
		buf.GetDelimitedString( GetCStringConversion(), rgch, sizeof( rgch ) );
		EXPECT_EQ( rgch, sAll );
		EXPECT_EQ( buf.GetBytesRemaining(), 0 );
	}
}

TEST( QuotedString, ReadsWhatIsCutOrMalformed )
{
	const CUtlCharConversion *pEscapes = GetCStringConversion(), *pPlain = GetNoEscConversion();
	// Both lengths include a terminator. In the first row three characters are yielded, which
	// makes 4, and six are taken up with the quotes, which makes 7; the leading blank is not
	// counted. A missing closing quote is counted as if it were there, so "abc takes up 6. The
	// array holds four characters, but a longer string is still consumed up to its closing quote.
	struct
	{
		const CUtlCharConversion *m_pConv;
		const char *m_pchText, *m_pchRead;
		const char *m_pchRest;  // NULL for a get error
		int m_cchYielded, m_cchTakenUp;
	} const rgCases[] = {
		{ pEscapes, R"( "a\tb"!)", "a\tb", "!", 4, 7 },
		{ pEscapes, R"("a\qb"!)", "a", "!", 5, 7 },
		{ pEscapes, R"("abcd\"f"!)", "abcd", "!", 7, 10 },
		{ pEscapes, R"("abc)", "abc", NULL, 4, 6 },
		{ pEscapes, R"("a\)", "a", NULL, 3, 5 },
		{ pEscapes, "abc", "old", "abc", 0, 0 },
		{ pEscapes, "  ", "old", NULL, 0, 0 },
		{ pPlain, R"("a\n\"!)", R"(a\n\)", "!", 5, 7 },
		{ pPlain, "\"a\x7Fz\"!", "a", "!", 4, 6 },
	};
	for ( const auto &test : rgCases )
	{
		SCOPED_TRACE( test.m_pchText );
		CTextReader buf( test.m_pchText );
		EXPECT_EQ( buf.PeekDelimitedStringLength( test.m_pConv, true ), test.m_cchYielded );
		EXPECT_EQ( buf.PeekDelimitedStringLength( test.m_pConv, false ), test.m_cchTakenUp );
		// The old content shows whether the call wrote at all: without an opening quote it must
		// stay.
		char rgch[5] = "old";
		buf.GetDelimitedString( test.m_pConv, rgch, sizeof( rgch ) );
		EXPECT_STREQ( rgch, test.m_pchRead );
		EXPECT_EQ( buf.IsValid(), test.m_pchRest != NULL );
		EXPECT_EQ( buf.PeekRemaining(), test.m_pchRest ? test.m_pchRest : "" );
	}
}

TEST( QuotedString, TakesATableWithLongerMarks )
{
	CSpewCapture spew;
	// '<' appears twice on purpose. The second row raises the assertion and wins, so "&lt" is
	// written and not "&xx".
	const ConversionArray_t rgRows[] = { { '<', "xx" }, { '&', "am" }, { '<', "lt" } };
	CUtlCharConversion conv( '&', "''", 3, rgRows );
	EXPECT_THAT( spew.Take(), HasSubstr( "info.m_pReplacementString == 0" ) );

	CTextWriter bufOut;
	bufOut.PutDelimitedString( &conv, "it's <&" );
	EXPECT_EQ( bufOut.Text(), "''it's &lt&am''" );

	char rgch[16];
	CTextReader bufIn( bufOut.Text() + "&lt" );
	// A size of 0 means no limit, so the array must be large enough for the whole string.
	bufIn.GetDelimitedString( &conv, rgch, 0 );
	EXPECT_STREQ( rgch, "it's <&" );
	// Escapes are also decoded outside the marks.
	EXPECT_EQ( bufIn.GetDelimitedChar( &conv ), '<' );
}
