// From the command line to the logon, and the commands that need no content.

#include "tests/support/machine.h"
#include "tests/tools/tavokcmd/installerfixture.h"

using testing::HasSubstr;
using testing::StartsWith;

class Start : public CInstallerTest
{};

TEST_F( Start, RefusesABadCommandLineBeforeAnyConnection )
{
	WriteWholeFile( "bad.txt", "force_install_dir \"no such\"\napp_update 10\n" );
	const std::pair< const char *, const char * > k_rgRows[] = {
		{ "anything", "No command specified.\n" },
		{ "-COMMAND list", "No command specified.\n" },
		{ "-command -game 10", "No command specified.\n" },
		{ "-command install", "Invalid command specified.\n" },
		{ "-command UPDATE", "No game specified.\n" },
		{ "-command uninstall -game -dir .", "Invalid game specified .\n" },
		{ "-command update -game 0", "Invalid game specified 0.\n" },
		{ "-command update -game ten", "Invalid game specified ten.\n" },
		{ "-command list -dir tavok.cfg", "'tavok.cfg' doesn't exist or isn't a directory.\n" },
		{ "-command list +runscript none.txt", "Unable to open 'none.txt'.\n" },
		{ "+runscript bad.txt", "'no such' doesn't exist or isn't a directory.\n" },
		{ "-command list -username alice", "No cached credential found for account alice.\n" },
	};
	for ( const auto &[pchArguments, pchError] : k_rgRows )
		EXPECT_EQ( Tavokcmd( pchArguments ), ( Run_t{ 1, "", pchError } ) ) << pchArguments;
	EXPECT_EQ( Service( "get connections" ), "0" );
}

TEST_F( Start, WithoutArgumentsShowsTheUsageAndTheScriptThatItNamesExists )
{
	const Run_t run = Tavokcmd( "", BuiltPath( "tavokcmd.sh" ) );
	EXPECT_EQ( run.m_nExitCode, 1 );
	EXPECT_THAT(
		run.m_strOutput, StartsWith( "Use: " + BuiltPath( "tavokcmd.sh" ) + " -command <command> [parameters] [flags]\n" ) );
}

TEST_F( Start, SaysSoWhenTheLibraryIsMissing )
{
	std::filesystem::copy( BuiltPath( "tavokcmd" ), HomePath( "tavokcmd" ) );
	EXPECT_EQ( Tavokcmd( "-command list", HomePath( "tavokcmd" ) ), ( Run_t{ 1, "", "Unable to get Tavok3 factory.\n" } ) );
}

TEST_F( Start, TellsWhyALogonFailed )
{
	Service( "account alice guard-code=K7" );
	const std::pair< const char *, const char * > k_rgRows[] = {
		{ "-password wrong", "Logon failed: Invalid Password\n" },
		{ "-password secret", "Tavok Guard has rejected the connection. An access code has been sent to your email address.\n" },
		{ "-password secret -tavok_guard_code K8", "Logon failed: Invalid Login Auth Code\n" },
	};
	for ( const auto &[pchArguments, pchError] : k_rgRows )
	{
		EXPECT_EQ( Tavokcmd( std::string( "-command list -username alice " ) + pchArguments ),
			( Run_t{ 1, "Logging on Tavok with account alice ...\n", pchError } ) );
	}
}

TEST_F( Start, HidesSecretsFromProcessListings )
{
	SKIP_IF_EMULATED( "the listing shows the emulator's own copy of the arguments" );
	Service( "on 5514 silence" );
	CChildProcess installer( { BuiltPath( "tavokcmd" ), "-command", "list", "-password", "secret", "-tavok_guard_code", "K7",
		"-beta_password", "beta", "-username", "alice", "-password", "-again" } );
	WaitForMessages( 5514 );

	EXPECT_THAT( OutputOf( "tr '\\0' ' ' </proc/" + std::to_string( installer.GetProcessId() ) + "/cmdline" ),
		HasSubstr( "-password xxxxxx -tavok_guard_code xx -beta_password xxxx -username alice -password xxxxxx" ) );
	EXPECT_EQ( Service( "field 5514 0 51" ), "secret" );
}
