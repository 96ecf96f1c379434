#include "corestd/commandline.h"

#include <gtest/gtest.h>

TEST( CommandLine, BeginsAsThatOfTheProcess )
{
	EXPECT_TRUE( CommandLine()->BHasParm( program_invocation_name ) );
}

TEST( CommandLine, MatchesWholeWordsInAnyCase )
{
	const CCommandLineParam param( "-dev", "enables developer spew" );
	const std::pair< const char *, bool > rgCases[] = {
		{ "game -dev", true },
		{ "game\t-DEV -x", true },
		{ "game \"-dev\"", true },
		{ "game -developer x-dev", false },
		{ "game \"a -dev b\"", false },
		{ NULL, false },
	};
	for ( const auto &[pchCommandLine, bPresent] : rgCases )
	{
		CommandLine()->CreateCmdLine( pchCommandLine );
		EXPECT_EQ( param.BIsPresent(), bPresent ) << pchCommandLine;
	}
}

TEST( CommandLine, ForgetsAParameterWithItsObject )
{
	auto pFirst = std::make_unique< CCommandLineParam >( "-first", "one" );
	const CCommandLineParam second( "-second", "two" );
	EXPECT_STREQ( CCommandLineParam::FindHelp( "-first" ), "one" );
	pFirst.reset();
	EXPECT_EQ( CCommandLineParam::FindHelp( "-first" ), nullptr );
	EXPECT_STREQ( CCommandLineParam::FindHelp( "-second" ), "two" );
}
