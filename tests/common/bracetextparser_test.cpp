#include "common/bracetextparser.h"

#include <gtest/gtest.h>

// Writes down what it is told: "a( b=c )a", and "!" for an error. Some keys make it stop.
class CTracingParser : public CBraceTextParser
{
public:
	// The block has room for the text and one byte, which is no terminator.
	bool BParse( const std::string &strText )
	{
		std::vector< char > vecText( strText.size() + 1, '"' );
		strText.copy( vecText.data(), strText.size() );
		m_strTrace.clear();
		return Parse( vecText.data(), strText.size() );
	}

	std::string m_strTrace;

private:
	bool OnBeginBlock( const char *pchKey ) override { return BTrace( pchKey + std::string( "( " ) ); }
	bool OnEndBlock( const char *pchKey ) override { return BTrace( std::string( ")" ) + pchKey + ' ' ); }
	bool OnKeyValue( const char *pchKey, const char *pchValue ) override
	{
		m_bError = !strcmp( pchKey, "last" );
		return BTrace( pchKey + std::string( "=" ) + pchValue + ' ' );
	}
	void OnParseError() override { m_strTrace += '!'; }

	bool BTrace( const std::string &strEvent )
	{
		m_strTrace += strEvent;
		return !strEvent.starts_with( "stop" ) && strEvent != ")halt ";
	}
};

TEST( BraceTextParser, TellsWhatItMeets )
{
	const struct
	{
		const char *m_pchText;
		const char *m_pchTrace;
		bool m_bResult;
	} rgCases[] = {
		{ "", "", true },
		{ R"("a" { "b" "c" "d" { } })", "a( b=c d( )d )a ", true },
		{ "\"a\" \"b\" // \"x\" \"y\"\n //\n\t\"c\"\"\" //", "a=b c= ", true },
		{ R"("a\"b" "\\\n//" "}" "{")", R"(a"b=\n// }={ )", true },
		{ R"("a" })", "a=} ", true },
		{ R"("a" "b" } rest)", "a=b ", true },
		{ R"("last" "b" "c" "d")", "last=b ", true },
		{ R"("a" "b" word "c")", "a=b !", true },
		{ R"("a" "b" /)", "a=b !", true },
		{ R"("a" word)", "!", false },
		{ R"("a" "unended)", "!", false },
		{ R"("a" "unended\)", "!", false },
		{ R"("a" {"b" "c" })", "a( !", false },
		{ R"("a" { "b" "c")", "a( b=c ", false },
		{ R"("a" {)", "a( ", false },
		{ R"("a")", "", false },
		{ R"("" "b")", "", false },
		{ R"({ "a" "b" })", "", false },
		{ R"("stop" "b" "c" "d")", "stop=b ", false },
		{ R"("stop" { "c" "d" })", "stop( ", false },
		{ R"("halt" { } "c" "d")", "halt( )halt ", false },
	};
	CTracingParser parser;
	for ( const auto &[pchText, pchTrace, bResult] : rgCases )
	{
		EXPECT_EQ( parser.BParse( pchText ), bResult ) << pchText;
		EXPECT_EQ( parser.m_strTrace, pchTrace ) << pchText;
	}
	EXPECT_TRUE( parser.Parse( NULL, 0 ) );
}

TEST( BraceTextParser, RefusesMoreThanAHundredLevels )
{
	auto Nested = []( int cLevels ) {
		std::string strOpen, strClose;
		for ( int i = 0; i < cLevels; i++ )
		{
			strOpen += "\"k\" { ";
			strClose += "} ";
		}
		return strOpen + strClose;
	};
	CTracingParser parser;
	EXPECT_TRUE( parser.BParse( Nested( 100 ) ) );
	EXPECT_FALSE( parser.BParse( Nested( 101 ) ) );
	EXPECT_FALSE( parser.BParse( Nested( 1000000 ) ) );
}
