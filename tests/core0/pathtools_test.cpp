/*
 * Feeds path functions tables of input and expected output, and checks the buffer left behind as
 * well as the returned bool. A result that does not fit, or a path that is refused, must give
 * false and an empty string, so that no caller goes on with half a path. The last test changes
 * HOME for the process it runs in.
 */
#include "core0/pathtools.h"

#include "tests/support/process.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <stdlib.h>

TEST( PathTools, MakesPathsAbsolute )
{
	const std::string strHere = std::filesystem::current_path();
	const struct
	{
		const char *m_pchPath;
		const char *m_pchBase;
		std::string m_strResult;
	} rgCases[] = {
		{ "/a/./b//c/../d", "/ignored", "/a/b/d" },
		{ "b\\c\\", "/a/", "/a/b/c/" },
		{ "../../../x", "/a", "/x" },
		{ "..", "/a", "/" },
		{ "", "/a", "/a" },
		{ "..b/...", "/a", "/a/..b/..." },
		{ "x", NULL, strHere + "/x" },
		{ "x", "sub", strHere + "/sub/x" },
	};
	for ( const auto &test : rgCases )
	{
		// Just the result and its terminator: "/a/b/d" gets 7 bytes and must fit, and the second
		// call gets 6 and must fail.
		std::vector< char > vecResult( test.m_strResult.size() + 1 );
		EXPECT_TRUE( Q_MakeAbsolutePath( vecResult.data(), vecResult.size(), test.m_pchPath, test.m_pchBase ) );
		EXPECT_EQ( vecResult.data(), test.m_strResult );

		// A cut path would name another file.
		EXPECT_FALSE( Q_MakeAbsolutePath( vecResult.data(), vecResult.size() - 1, test.m_pchPath, test.m_pchBase ) );
		EXPECT_STREQ( vecResult.data(), "" );
	}
}

TEST( PathTools, NormalisesNamesAndRefusesThoseThatLeaveTheirRoot )
{
	// NULL: refused.
	const std::pair< const char *, const char * > rgCases[] = { { "a\\.\\b//c", "a/b/c" }, { "/a/../b/", "/b/" }, { "a/..", "" },
		{ "", "" }, { "..a/b..", "..a/b.." }, { "..", NULL }, { "/..", NULL }, { "a/../../a", NULL }, { "..\\a", NULL },
		{ "1234567", "1234567" }, { "12345678", NULL }, { "12345678/../a", "a" } };
	for ( const auto &[pchPath, pchResult] : rgCases )
	{
		// Room for seven characters and a terminator. "12345678" is refused, but "12345678/../a"
		// passes, since the limit holds for the result and not for what ".." takes away.
		char rgchResult[8];
		EXPECT_EQ( V_FixupPathName( rgchResult, sizeof( rgchResult ), pchPath ), pchResult != NULL ) << pchPath;
		EXPECT_STREQ( rgchResult, pchResult ? pchResult : "" ) << pchPath;
	}
}

TEST( PathTools, StripsOneFolderAtATime )
{
	char rgchPath[] = "a/b\\c/";
	// The separator at the end goes with its folder and the one before it stays, so the next call
	// finds the same form again.
	for ( const char *pchRest : { "a/b\\", "a/", "" } )
	{
		EXPECT_TRUE( Q_StripLastDir( rgchPath ) );
		EXPECT_STREQ( rgchPath, pchRest );
	}
	EXPECT_FALSE( Q_StripLastDir( rgchPath ) );
}

TEST( PathTools, FixesSlashesAndSplitsOffTheName )
{
	char rgchPath[] = "//a\\/b\\c.txt";
	// The mixed pair "\/" has to shrink to one separator too, or "/a//b" would come out below.
	V_FixDoubleSlashes( rgchPath );
	EXPECT_STREQ( Q_UnqualifiedFileName( rgchPath ), "c.txt" );
	Q_FixSlashes( rgchPath );
	EXPECT_STREQ( rgchPath, "/a/b/c.txt" );

	char rgchFolder[8];
	EXPECT_TRUE( Q_ExtractFilePath( rgchPath, rgchFolder, sizeof( rgchFolder ) ) );
	EXPECT_STREQ( rgchFolder, "/a/b/" );
	EXPECT_FALSE( Q_ExtractFilePath( "c.txt", rgchFolder, sizeof( rgchFolder ) ) );
	EXPECT_STREQ( rgchFolder, "" );
}

TEST( PathTools, FindsTheProgramAndNotTheLibrary )
{
	char rgchPath[4096];
	ASSERT_TRUE( PLAT_GetExecutablePath( rgchPath, sizeof( rgchPath ) ) );
	EXPECT_STREQ( Q_UnqualifiedFileName( rgchPath ), "test_core0" );
}

TEST( PathTools, AProcessWithoutHOMEHasItsAccountsHomeFolder )
{
	char rgchFolder[4096];
	setenv( "HOME", "/home/of/mine", true );
	ASSERT_TRUE( Plat_GetHomeFolder( rgchFolder, sizeof( rgchFolder ) ) );
	EXPECT_STREQ( rgchFolder, "/home/of/mine" );
	EXPECT_FALSE( Plat_GetHomeFolder( rgchFolder, 5 ) );
	EXPECT_STREQ( rgchFolder, "" );

	// The sixth field of the account's entry is its home folder. The output keeps its line end,
	// hence the "\n" added in the comparisons.
	std::string strOfAccount = OutputOf( "getent passwd $(id -u) | cut -d: -f6" );
	// An empty HOME counts like a missing one.
	setenv( "HOME", "", true );
	ASSERT_TRUE( Plat_GetHomeFolder( rgchFolder, sizeof( rgchFolder ) ) );
	EXPECT_EQ( rgchFolder + std::string( "\n" ), strOfAccount );
	unsetenv( "HOME" );
	ASSERT_TRUE( Plat_GetHomeFolder( rgchFolder, sizeof( rgchFolder ) ) );
	EXPECT_EQ( rgchFolder + std::string( "\n" ), strOfAccount );
}
