/*
 * Feeds texts to the JSON parser and compares the events it reports, written as one short string,
 * with the expected ones. The fixture holds the configuration, which a test may alter before it
 * calls Create or Parse, and the string that the Record callback appends to. Parse runs each text
 * through one parser twice, and Finish collects the events or the error after each pass. Some
 * tests swap the callback or the allocator to reach refusals and memory limits.
 */
#include "core1/jsonparser.h"

#include "tests/support/commalocale.h"

#include <gtest/gtest.h>
#include <memory>

using namespace std::literals;

namespace
{

using ParserPtr_t = std::unique_ptr< JSONParser, void ( * )( JSONParser * ) >;

class JSON : public testing::Test
{
protected:
	JSON()
	{
		JSONParserInitConfig( &m_config );
		m_config.m_pfnCallback = Record;
		m_config.m_pvContext = &m_sEvents;
		m_config.m_bAllowComments = true;
	}

	ParserPtr_t Create() { return ParserPtr_t( JSONParserCreate( &m_config ), JSONParserDestroy ); }

	// The events, or "error N". The text is fed whole and then, after a reset, byte by byte: both must agree.
	std::string Parse( std::string_view text )
	{
		ParserPtr_t pParser = Create();
		JSONParserFeed( pParser.get(), text.data(), int( text.size() ) );
		std::string sWhole = Finish( pParser.get() );
		JSONParserReset( pParser.get() );
		for ( char ch : text )
			JSONParserFeedChar( pParser.get(), uint8( ch ) );
		EXPECT_EQ( Finish( pParser.get() ), sWhole );
		return sWhole;
	}

	std::string Finish( JSONParser *pParser )
	{
		// Takes the events and leaves the string empty, so the second pass does not add to those
		// of the first.
		std::string sEvents = std::exchange( m_sEvents, "" );
		return JSONParserDone( pParser ) ? sEvents : Error( JSONParserLastError( pParser ) );
	}

	static std::string Error( EJSONError eError ) { return "error " + std::to_string( eError ); }

	static int Record( void *pvEvents, int nType, const JSONValue_t *pValue )
	{
		std::string &sEvents = *static_cast< std::string * >( pvEvents );
		// The event type picks its letter by position: type 5 gives 'i', type 11 gives 'k'.
		// Strings and keys also show the character just past their text, which has to be the
		// terminating zero.
		sEvents += "?[]{}idNTFsk"[nType];
		if ( nType == k_EJSONValueInteger )
			sEvents += "(" + std::to_string( pValue->m_nInteger ) + ")";
		else if ( nType == k_EJSONValueFloat )
			sEvents += "(" + std::to_string( pValue->m_flFloat ) + ")";
		else if ( pValue )
			sEvents += "(" + std::string( pValue->m_pchText, pValue->m_cchText ) + pValue->m_pchText[pValue->m_cchText] + ")";
		return 1;
	}

	JSONParserConfig m_config;
	std::string m_sEvents;
};

int s_cAllocationsLeft;
int s_cBlocks;

void *LimitedAlloc( size_t cub )
{
	// Refuses once the budget is used up: with 1 left the first call succeeds and the second
	// returns NULL.
	if ( s_cAllocationsLeft-- <= 0 )
		return NULL;
	++s_cBlocks;
	return malloc( cub );
}

void CountedFree( void *pv )
{
	--s_cBlocks;
	free( pv );
}

}  // namespace

TEST_F( JSON, TellsWhatItReads )
{
	EXPECT_EQ( Parse( R"( {"a": 1, "b" : [true, false ,null, "x y", {}, []], "": {"c": -2}} )" ),
		"{k(a\0)i(1)k(b\0)[TFNs(x y\0){}[]]k(\0){k(c\0)i(-2)}}"s );
	EXPECT_EQ(
		Parse( "[0,-0,10 ,2147483647,-2147483648,99999999999]" ), "[i(0)i(0)i(10)i(2147483647)i(-2147483648)i(2147483647)]" );
	EXPECT_EQ( Parse( "[0.5,-1.25E+2,25e-1\n,1.,1.e2]" ), "[d(0.500000)d(-125.000000)d(2.500000)d(1.000000)d(100.000000)]" );
	EXPECT_EQ( Parse( R"(["\"\\\/\b\f\n\r\t", "\u0000\u007f\u0080\u00e9\u20AC\uD83D\uDE00 é"])" ),
		"[s(\"\\/\b\f\n\r\t\0)s(\0\x7F\u0080é€😀 é\0)]"s );
	EXPECT_EQ( Parse( R"(/**/{/**/"a"/***/:/* / */[/**/1/**/,/**/1.5/**/,tru/**/]/**/,/**/"b":nul/**/}/**/)" ),
		"{k(a\0)[i(1)d(1.500000)T]k(b\0)N}"s );
	EXPECT_EQ( Parse( " /* nothing */ " ), "" );
}

TEST_F( JSON, IgnoresTheHostsDecimalComma )
{
	CCommaLocale locale;
	// to_string writes the host's decimal separator, so the expected text is built with it too and
	// only the parser's reading is tested.
	EXPECT_EQ( Parse( "[1.5,2]" ), "[d(" + std::to_string( 1.5 ) + ")i(2)]" );
}

TEST_F( JSON, NamesWhatIsWrong )
{
	// Texts such as "[" or an open string break no rule while they are read; the error shows only
	// when JSONParserDone finds them unfinished. The sv suffix keeps the zero inside the last text
	// of the first group.
	const std::pair< EJSONError, std::vector< std::string_view > > rgCases[] = {
		{ k_EJSONErrorInvalidChar,
			{ "1", "\"a\"", "[1,]", "[1 2]", "[][]", "[\"\t\"]", "[\"\1\"]", "[\"\\\1\"]", "[1./**/]", "[//]", "[1,\0]"sv } },
		{ k_EJSONErrorInvalidKeyword, { "[tru]", "[fAlse]", "[nu/**/]" } },
		{ k_EJSONErrorInvalidEscapeSequence, { R"(["\q"])", R"(["\U0041"])" } },
		{ k_EJSONErrorInvalidUnicodeSequence,
			{ R"(["\u12g4"])", R"(["\uDC00"])", R"(["\uD800x"])", R"(["\uD800\n"])", R"(["\uD800\u0041"])",
				R"(["\uD800\uD800"])" } },
		{ k_EJSONErrorInvalidNumber, { "[01]", "[0e5]", "[-]", "[1e]", "[1e+]", "[1.5.]", "[1e5/**/]" } },
		{ k_EJSONErrorUnbalancedCollection, { "]", "[", "[}", "[1}", "{\"a\":1]", "[]]", "[x]", "[\"open", "[]/* open" } },
		{ k_EJSONErrorExpectedKey, { "{1}", "{\"a\":1,}" } },
		{ k_EJSONErrorExpectedColon, { "{\"a\"}", "{\"a\",1}" } },
	};
	for ( const auto &[eError, vecTexts] : rgCases )
	{
		for ( std::string_view text : vecTexts )
			EXPECT_EQ( Parse( text ), Error( eError ) ) << text;
	}
}

TEST_F( JSON, SomeRefusalsHaveNoCodeAndAllStick )
{
	auto ExpectRefused = [this]( const char *pchText ) {
		ParserPtr_t pParser = Create();
		EXPECT_FALSE( JSONParserFeed( pParser.get(), pchText, -1 ) ) << pchText;
		EXPECT_EQ( JSONParserLastError( pParser.get() ), k_EJSONErrorNone );
		// A blank is allowed here in valid text, so its refusal shows that the parser stays
		// failed.
		EXPECT_FALSE( JSONParserFeedChar( pParser.get(), ' ' ) );
		EXPECT_FALSE( JSONParserDone( pParser.get() ) );
	};
	ExpectRefused( "[1],2" );
	m_config.m_bAllowComments = false;
	ExpectRefused( "[/**/]" );
	m_config.m_pfnCallback = []( void *, int, const JSONValue_t * ) { return 0; };
	ExpectRefused( "[]" );
}

TEST_F( JSON, LimitsNesting )
{
	auto Nested = []( int cLevels ) { return std::string( cLevels, '[' ) + std::string( cLevels, ']' ); };
	for ( int nDepth : { m_config.m_nDepth, 0, 1, 128, 1000 } )
	{
		m_config.m_nDepth = nDepth;
		// A depth of 0 acts like 1. The events of brackets are the same brackets, so the input
		// serves as the expected output.
		int cLevels = std::max( nDepth, 1 );
		EXPECT_EQ( Parse( Nested( cLevels ) ), Nested( cLevels ) );
		EXPECT_EQ( Parse( Nested( cLevels + 1 ) ), Error( k_EJSONErrorNestingDepthReached ) );
	}
	m_config.m_nDepth = -1;
	EXPECT_EQ( Parse( Nested( 100000 ) ), Nested( 100000 ) );
}

TEST_F( JSON, AllocatesOnlyForLongValuesAndDeepNesting )
{
	m_config.m_pfnAlloc = LimitedAlloc;
	m_config.m_pfnFree = CountedFree;
	m_config.m_nDepth = -1;
	auto ParseWith = [this]( int cAllocations, const std::string &sText ) {
		s_cAllocationsLeft = cAllocations;
		return Parse( sText );
	};
	auto ArrayOfString = []( int cch ) { return "[\"" + std::string( cch, 'x' ) + "\"]"; };
	// Creating the parser takes the one allocation. 3499 characters and a terminator fit without
	// another, 3500 need a second block, and with two allowed that block must last through both
	// passes of Parse.
	EXPECT_EQ( ParseWith( 1, ArrayOfString( 3499 ) ), "[s(" + std::string( 3499, 'x' ) + "\0)]"s );
	EXPECT_EQ( ParseWith( 1, ArrayOfString( 3500 ) ), Error( k_EJSONErrorOutOfMemory ) );
	EXPECT_EQ( ParseWith( 2, ArrayOfString( 50000 ) ), "[s(" + std::string( 50000, 'x' ) + "\0)]"s );
	EXPECT_EQ( ParseWith( 2, std::string( 256, '[' ) ), Error( k_EJSONErrorOutOfMemory ) );

	m_config.m_nDepth = 128;
	s_cAllocationsLeft = 1;
	// A fixed depth of 128 needs more than one block to start with; the one already obtained must
	// be freed when the next is refused.
	EXPECT_EQ( Create(), nullptr );
	EXPECT_EQ( s_cBlocks, 0 );
}

TEST_F( JSON, HandsFloatsOverAsTextOnRequest )
{
	m_config.m_bHandleFloatsManually = true;
	m_config.m_pfnCallback = []( void *pvEvents, int, const JSONValue_t *pValue ) {
		*static_cast< std::string * >( pvEvents ) += pValue ? pValue->m_pchText : "";
		return 1;
	};
	EXPECT_EQ( Parse( "[ -1.50E+3 ]" ), "-1.50E+3" );
}

TEST_F( JSON, TakesALengthThatCountsTheTerminator )
{
	ParserPtr_t pParser( JSONParserCreate( NULL ), JSONParserDestroy );
	// sizeof counts 4, three characters and the zero; a zero at the very end is accepted.
	EXPECT_TRUE( JSONParserFeed( pParser.get(), "[1]", sizeof( "[1]" ) ) );
	EXPECT_TRUE( JSONParserDone( pParser.get() ) );
	EXPECT_TRUE( JSONParserIsWhiteSpaceString( " \t\r\n" ) );
	EXPECT_FALSE( JSONParserIsWhiteSpaceString( " \f" ) );
}
