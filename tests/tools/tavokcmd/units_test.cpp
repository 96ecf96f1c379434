// The installer's parts that need no library.

#include "tests/support/files.h"
#include "tools/tavokcmd/commandline.h"
#include "tools/tavokcmd/enum2string.h"
#include "tools/tavokcmd/flatstubs.h"
#include "tools/tavokcmd/modulescanner.h"
#include "tools/tavokcmd/script.h"
#include "tools/tavokcmd/utils.h"
#include "tests/support/process.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

using Words_t = std::vector< std::string >;

// Calls the installer's helpers directly, without a service: the command line, the translation of
// scripts, the texts, the home folder, the stubs and the search in a loaded module. Tables and
// loops pair inputs with results, including those just past a limit. MakeCommandLine() passes
// pointers into the caller's strings, which outlive the object, while the array of pointers ends
// with the call.
static CCommandLine MakeCommandLine( Words_t &vecArguments )
{
	std::vector< char * > vecArgv;
	for ( std::string &strArgument : vecArguments )
		vecArgv.push_back( strArgument.data() );
	return CCommandLine( vecArgv.size(), vecArgv.data() );
}

TEST( CommandLine, TakesTheValueOfTheFirstOccurrenceOnly )
{
	// The first -beta is followed by another option, so it has no value, and the later "-beta c"
	// does not make up for that. "+1" is no value either, because it begins with a plus.
	Words_t vecArguments = { "-game", "-beta", "-dir", "a", "-dir", "b", "-beta", "c", "-n", "12x", "-plus", "+1", "-last" };
	CCommandLine commandLine = MakeCommandLine( vecArguments );

	EXPECT_STREQ( commandLine.ParmValue( "-dir" ), "a" );
	for ( const char *pchName : { "-game", "-beta", "-plus", "-last", "-DIR" } )
		EXPECT_STREQ( commandLine.ParmValue( pchName, "default" ), "default" ) << pchName;
	// A number is read as far as its digits go, so "12x" gives 12 and "a" gives 0. The default is
	// only for an option without a value.
	EXPECT_EQ( commandLine.ParmValue( "-n", 7 ), 12 );
	EXPECT_EQ( commandLine.ParmValue( "-dir", 7 ), 0 );
	EXPECT_EQ( commandLine.ParmValue( "-last", 7 ), 7 );
}

TEST( CommandLine, GrowsWithoutMovingItsStrings )
{
	Words_t vecArguments = { "tavokcmd", "-dir", "a" };
	CCommandLine commandLine = MakeCommandLine( vecArguments );
	const char *pchDir = commandLine.ParmValue( "-dir" );
	// Three words are there already, so the word "999" lands at index 999, and 1000 is the first
	// index past the end.
	for ( int iParm = 3; iParm < 1000; iParm++ )
		commandLine.AddParm( std::to_string( iParm ).c_str() );

	// This compares addresses, not text: a pointer handed out earlier must stay valid while the
	// list grows.
	EXPECT_EQ( commandLine.ParmValue( "-dir" ), pchDir );
	EXPECT_EQ( commandLine.FindParm( "999" ), 999 );
	EXPECT_EQ( commandLine.GetParm( 1000 ), nullptr );
}

TEST( Script, TranslatesEachLine )
{
	// The loop adds 61 words to the first two, which makes 63. In the table a 64th word is still
	// read, and a 65th is dropped.
	std::string strManyTokens = "app_update 7";
	for ( int cTokens = 2; cTokens < 63; cTokens++ )
		strManyTokens += " x";

	// A quote closes a word only before a blank or the end of the line, so "a"b c" is the single
	// word a"b c. A quote that is never closed stays in the text. One word too many voids
	// set_tavok_guard_code, but costs login only its guard code.
	const std::pair< std::string, Words_t > k_rgRows[] = {
		{ "", {} },
		{ " \t\r\n", {} },
		{ "quit now", {} },
		{ "login", {} },
		{ "login ANONYMOUS secret", {} },
		{ "\xEF\xBB\xBFlogin alice\r\n", { "-username", "alice" } },
		{ "LOGIN alice\r\n", { "-username", "alice" } },
		{ "login alice a b", { "-username", "alice", "-password", "a", "-tavok_guard_code", "b" } },
		{ "login alice a b c", { "-username", "alice", "-password", "a" } },
		{ R"(login "a  b" "c" d")", { "-username", "a  b", "-password", "c", "-tavok_guard_code", "d\"" } },
		{ R"(login "a"b c" "")", { "-username", "a\"b c", "-password", "" } },
		{ R"(login " a ")", { "-username", " a " } },
		{ "login \"a b\n", { "-username", "\"a b" } },
		{ "login \"", { "-username", "\"" } },
		{ "\vset_tavok_guard_code\fX", { "-tavok_guard_code", "X" } },
		{ "set_tavok_guard_code X Y", {} },
		{ "force_install_dir \"/my games\"", { "-dir", "/my games" } },
		{ "force_install_dir /my games", {} },
		{ "app_update", {} },
		{ "app_update 7 Validate -BETA b -betapassword p",
			{ "-command", "update", "-game", "7", "-verify_all", "-beta", "b", "-beta_password", "p" } },
		{ "app_update 7 -beta validate other -betapassword", { "-command", "update", "-game", "7", "-beta", "validate" } },
		{ strManyTokens + " -validate", { "-command", "update", "-game", "7", "-verify_all" } },
		{ strManyTokens + " x -validate", { "-command", "update", "-game", "7" } },
	};
	for ( const auto &[strLine, vecParms] : k_rgRows )
		EXPECT_EQ( TranslateScriptLine( strLine ), vecParms ) << strLine;
}

TEST( Texts, NameResultsErrorsAndStates )
{
	// The loop starts one below the first code with a text and ends one above the last, so both
	// limits are checked as well as the gap at 4.
	for ( int nResult = -1; nResult <= 77; nResult++ )
	{
		const bool bHasText = nResult >= 1 && nResult <= 76 && nResult != 4;
		EXPECT_EQ( EResult2String( EResult( nResult ) ) != std::string( "Invalid EResult" ), bHasText ) << nResult;
	}
	for ( int nError = -1; nError <= 30; nError++ )
	{
		const bool bHasText = nError >= 0 && nError <= 29 && nError != 5 && nError != 25 && nError != 26;
		EXPECT_EQ( EAppUpdateError2String( EAppUpdateError( nError ) ) != std::string( "Invalid EAppUpdateError" ), bHasText )
			<< nError;
	}
	EXPECT_STREQ( EResult2String( EResult( 2 ) ), "Failure" );
	EXPECT_STREQ( EAppUpdateError2String( EAppUpdateError( 2 ) ), "Paused" );
	EXPECT_STREQ( EAppUpdateError2String( EAppUpdateError( 10 ) ), "Missing content" );

	// Both states have the bits 0x106 in common, so the text has to depend on the higher ones.
	EXPECT_STREQ( AppState2String( 0x320506 ), "Downloading" );
	EXPECT_STREQ( AppState2String( 0x840106 ), "Installed" );
	EXPECT_STREQ( AppState2String( 0 ), "Unknown state" );
}

TEST( Texts, SizesHaveBinaryUnits )
{
	// The unit changes at exactly 1024. PiB is the last one, so 1 << 60 stays at 1024.00 PiB.
	const std::pair< uint64, const char * > k_rgRows[] = { { 0, "0.00 iB" }, { 1023, "1023.00 iB" }, { 1024, "1.00 KiB" },
		{ 1536, "1.50 KiB" }, { 5ull << 30, "5.00 GiB" }, { 1ull << 60, "1024.00 PiB" } };
	for ( const auto &[cubSize, pchText] : k_rgRows )
	{
		char szText[16];
		FormatSize( szText, sizeof( szText ), cubSize );
		EXPECT_STREQ( szText, pchText );
	}
}

TEST( HomeDir, IsThatOfTheAccountWithoutTheVariable )
{
	setenv( "HOME", "/elsewhere", 1 );
	EXPECT_EQ( GetHomeDir(), "/elsewhere" );
	// An empty HOME must count as none. The plus turns each lambda into a plain function pointer,
	// which gives both the same type for the list.
	for ( auto fnClear : { +[] { setenv( "HOME", "", 1 ); }, +[] { unsetenv( "HOME" ); } } )
	{
		fnClear();
		EXPECT_EQ( GetHomeDir() + '\n', OutputOf( "getent passwd \"$( id -u )\" | cut -d: -f6" ) );
	}
}

TEST( FlatStubsDeathTest, AMissingExportEndsTheProgram )
{
	// The C library loads but lacks this export. The call ends its process, so it runs in a child,
	// whose error output must name the export.
	stubs::SetLibrary( dlopen( "libc.so.6", RTLD_LAZY ) );
	EXPECT_EXIT( stubs::Tavok_CreateTavokPipe(), testing::ExitedWithCode( 1 ), "Tavok_CreateTavokPipe" );
}

TEST( ModuleScanner, FindsSymbolsAndPatternsOfALoadedModule )
{
	CTempDir dir;
	// Stripping removes the full symbol table but keeps the dynamic one. So dlsym() works on both
	// files, while FindSymbol() is expected to succeed only on the whole one.
	OutputOf( "cp '" + BuiltPath( "libcorestd_s.so" ) + "' " + dir.Path( "whole.so" ) );
	OutputOf( "strip -o " + dir.Path( "stripped.so" ) + ' ' + dir.Path( "whole.so" ) );

	for ( const std::string strName : { "whole.so", "stripped.so" } )
	{
		void *hModule = dlopen( dir.Path( strName ).c_str(), RTLD_LAZY );
		ASSERT_TRUE( hModule ) << dlerror();
		auto *pubFunction = static_cast< uint8 * >( dlsym( hModule, "_Z11CommandLinev" ) );
		Dl_info info;
		ASSERT_TRUE( dladdr( pubFunction, &info ) );

		// The scanner must find the module from the handle of dlopen() as well as from an address
		// inside it.
		for ( void *pvHint : { hModule, static_cast< void * >( pubFunction ) } )
		{
			const CModuleScanner scanner( pvHint );
			EXPECT_EQ( scanner.FindSymbol( "_Z11CommandLinev" ), strName == "whole.so" ? pubFunction : nullptr );
			EXPECT_EQ( scanner.FindSymbol( "NoSuchSymbol" ), nullptr );

			std::string strMask( 64, 'x' );
			std::vector< uint8 > vecPattern( pubFunction, pubFunction + strMask.size() );
			// One byte is made wrong. With "x" at its place in the mask nothing may match, and
			// with "?" the byte is ignored and the pattern is found.
			vecPattern[3] ^= 0xFF;
			EXPECT_EQ( scanner.FindSignature( vecPattern.data(), strMask.c_str() ), nullptr );
			strMask[3] = '?';
			const uint8 *pubFound = scanner.FindSignature( vecPattern.data(), strMask.c_str() );
			ASSERT_TRUE( pubFound );  // may lie before the function: a page that two segments share is mapped twice
			EXPECT_EQ( memcmp( pubFound, pubFunction, strMask.size() ), 0 );
			// A mask of nothing but "?" fits anywhere, so the result is where the search begins:
			// the module's base. An empty mask finds nothing.
			EXPECT_EQ( scanner.FindSignature( vecPattern.data(), "???" ), info.dli_fbase );
			EXPECT_EQ( scanner.FindSignature( vecPattern.data(), "" ), nullptr );
			EXPECT_EQ( CModuleScanner( NULL ).FindSignature( vecPattern.data(), "?" ), nullptr );
		}
	}
}
