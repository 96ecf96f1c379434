// The built library from outside, as a host meets it.

#include "tests/support/files.h"
#include "tests/support/matchers.h"
#include "tests/support/process.h"

#include <algorithm>
#include <filesystem>

using testing::HasSubstr;

static std::string Host( const std::string &strLibrary, const std::string &strArguments )
{
	return BuiltPath( "dlopen_host" ) + ' ' + BuiltPath( strLibrary ) + ' ' + strArguments;
}

TEST( Exports, AreTheDeclaredEntryPointsAndNothingElse )
{
	const std::string strDeclared = OutputOf( "( echo CreateInterface; echo TavokRealPath; grep -oE '(Tavok|Breakpad)_\\w+\\(' " +
		SourcePath( "public/client_capi.h" ) + " ) | tr -d '(' | sort -u" );
	EXPECT_EQ(
		OutputOf( "nm --dynamic --defined-only --just-symbols " + BuiltPath( "tavokclient.so" ) + " | sort" ), strDeclared );
	EXPECT_EQ( std::ranges::count( strDeclared, '\n' ), 2 + 31 + 5 );
}

TEST( Exports, AnUnknownInterfaceIsRefused )
{
	EXPECT_EQ( OutputOf( Host( "tavokclient.so", "counter Counter001" ) ), "1 none\n" );
}

TEST( Exports, ARegisteredInterfaceIsHandedOutByItsExactName )
{
	EXPECT_EQ( OutputOf( Host( "tavokclient_with_counter.so", "counter Counter001" ) ), "0 41 42\n" );
	EXPECT_EQ( OutputOf( Host( "tavokclient_with_counter.so", "counter counter001" ) ), "1 none\n" );
}

TEST( Exports, RealPathMatchesCaseAndSearchesOnlyBelowTheProductsFolder )
{
	CTempDir home;
	WriteWholeFile( home.Path( "Install/Games/Save" ), "" );
	WriteWholeFile( home.Path( "install/games/save" ), "" );
	auto RealPath = [&]( const std::string &strEnvironment ) {
		std::string strHost = Host( "tavokclient.so", "realpath " + home.Path( "INSTALL/GAMES/SAVE" ) );
		return OutputOf( strEnvironment + " HOME=" + home.Path() + ' ' + strHost + " 2>&1" );
	};
	EXPECT_EQ( RealPath( "" ), home.Path( "install/games/save\n" ) );

	std::filesystem::create_directory( home.Path( ".tavok" ) );
	std::filesystem::create_symlink( "../Install", home.Path( ".tavok/tavok" ) );
	EXPECT_EQ( RealPath( "" ), home.Path( "Install/Games/Save\n" ) );

	// Without a debugger, a watched path is only printed.
	std::string strTrace = RealPath( "DBG_PATHMATCH=" + home.Path( "install/games/save" ) );
	EXPECT_THAT( strTrace, HasSubstr( "Breaking '" + home.Path( "INSTALL/GAMES/SAVE" ) + "' in '" ) );
	EXPECT_THAT( strTrace, HasSubstr( "(0) Descend: " + home.Path( "Install/games/SAVE, (/games/SAVE), true\n" ) ) );
	EXPECT_THAT( strTrace, HasSubstr( "\t(0) comparing Games with games\n" ) );
	EXPECT_THAT( strTrace, HasSubstr( "' -> '" + home.Path( "Install/Games/Save'\n" ) ) );
}
