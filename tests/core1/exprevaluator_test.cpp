/*
 * Checks an evaluator for expressions of numbers and symbols joined by !, && and ||. GetSymbol
 * decides the symbols and records them in s_sAsked, which shows what was asked and in which order.
 * Warnings are captured and compared with the malformed text that caused them.
 */
#include "core1/exprevaluator.h"

#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

namespace
{

std::string s_sAsked;

// Symbols that begin with T hold.
int GetSymbol( const char *pchSymbol )
{
	s_sAsked += pchSymbol;
	return pchSymbol[1] == 'T';
}

bool BHolds( const std::string &sExpression )
{
	bool bResult = false;
	EXPECT_TRUE( EvaluateExpression( &bResult, sExpression.c_str(), GetSymbol ) );
	return bResult;
}

}  // namespace

TEST( Expression, BindsFromTheLeft )
{
	CSpewCapture spew;
	for ( const char *pchTrue : { "$T", "!$F", "!!$T_1", "007", "(0||1)", " $T && ! $F ]", "1||(0&&0)", "0&&0||1", "!(1&&0)&&1",
			  "(0]||1", "1]&&0", "99999999999999999999" } )
		EXPECT_TRUE( BHolds( pchTrue ) ) << pchTrue;
	// && and || rank equally, so "1||0&&0" is (1||0)&&0 and false, where C would give true. A ]
	// ends the expression at the top level but closes an open bracket like ).
	for ( const char *pchFalse : { "$F", "!$T", "000", "1||0&&0", "!(0||1)", "!1&&1", "((1)&&(0" } )
		EXPECT_FALSE( BHolds( pchFalse ) ) << pchFalse;
	EXPECT_EQ( spew.Take(), "" );

	s_sAsked.clear();
	BHolds( "$T||$T&&($F&&$X)" );
	// Both sides are evaluated even when the left one settles the result, so callbacks run for
	// each symbol.
	EXPECT_EQ( s_sAsked, "$T$T$F$X" );
}

TEST( Expression, WarnsOfMalformedTextAndGoesOn )
{
	struct
	{
		std::string m_sText;
		bool m_bResult;
		const char *m_pchWarning;
	} const rgCases[] = {
		{ "", false, "Bad expression token: " },
		{ "$T&&", false, "Bad expression token: " },
		{ "$T||]", true, "Bad expression token: ]" },
		{ "$T& &$F", true, "Bad expression token: &  " },
		{ "$T&", true, "Bad expression token: & " },
		{ "x||1", true, "Bad expression token: x" },
		{ "$" + std::string( 126, 'T' ), false, "Bad expression token: $" },
	};
	// A missing operand counts as false, so "$T&&" is false and "$T||]" stays true.
	CSpewCapture spew;
	for ( const auto &test : rgCases )
	{
		EXPECT_EQ( BHolds( test.m_sText ), test.m_bResult ) << test.m_sText;
		EXPECT_THAT( spew.Take(), testing::HasSubstr( test.m_pchWarning ) );
	}
	EXPECT_TRUE( BHolds( "$" + std::string( 125, 'T' ) ) );

	bool bUntouched = true;
	EXPECT_FALSE( EvaluateExpression( &bUntouched, NULL, GetSymbol ) );
	EXPECT_TRUE( bUntouched );
}

TEST( Expression, NestsUpToALimit )
{
	CSpewCapture spew;
	for ( char chOpen : { '(', '!' } )
	{
		EXPECT_TRUE( BHolds( std::string( 256, chOpen ) + "1" ) );
		EXPECT_EQ( spew.Take(), "" );
		for ( int cLevels : { 257, 1000000 } )
		{
			// One level too many makes the whole result false, although 1|| alone would hold.
			// Without a limit, a million levels could exhaust the stack of a recursive parser.
			EXPECT_FALSE( BHolds( "1||" + std::string( cLevels, chOpen ) + "1" ) );
			EXPECT_EQ( spew.Take(), "Expression is nested deeper than 256 levels\n" );
		}
	}
}

TEST( Expression, KeepsNoStateBetweenCalls )
{
	bool bResult = false;
	// The callback evaluates another expression while the outer one is half done. A shared read
	// position or nesting count would be overwritten here.
	EvaluateExpression( &bResult, "!$A&&!$B", []( const char * ) -> int { return BHolds( "1&&0" ); } );
	EXPECT_TRUE( bResult );
}
