// From the command line to the logon, and the commands that need no content.

#include "tests/support/machine.h"
#include "tests/tools/tavokcmd/installerfixture.h"

using testing::HasSubstr;
using testing::StartsWith;

// Runs the installer as a child process against a test service and compares its exit code, output
// and errors. The tests go from refused arguments through the start script, the libraries and the
// logon to runs that change no content. Service() sets up accounts, apps and faults before a run,
// and afterwards tells what the installer has sent, so the order of these calls matters.
class Start : public CInstallerTest
{};

TEST_F( Start, RefusesABadCommandLineBeforeAnyConnection )
{
	// The folder exists, so its row can only be refused for the backslash.
	std::filesystem::create_directory( "back\\slash" );
	// These lines stand for -dir, -command and -game. The error about the folder thus shows that a
	// script alone can supply the command.
	WriteWholeFile( "bad.txt", "force_install_dir \"no such\"\napp_update 10\n" );
	// Option names heed the case and commands do not: -COMMAND is not seen, while UPDATE gets as
	// far as the missing game. A word that begins with a dash is no value, so "-command -game 10"
	// has no command.
	const std::pair< const char *, const char * > k_rgRows[] = {
		{ "anything", "No command specified.\n" },
		{ "-COMMAND list", "No command specified.\n" },
		{ "-command -game 10", "No command specified.\n" },
		{ "-command install", "Invalid command specified.\n" },
		{ "-command UPDATE", "No game specified.\n" },
		{ "-command uninstall -game -dir .", "Invalid game specified .\n" },
		{ "-command update -game 0", "Invalid game specified 0.\n" },
		{ "-command update -game ten", "Invalid game specified ten.\n" },
		{ "-command uninstall -game 10 -dir", "No install dir specified.\n" },
		{ "-command update -dir -game 10", "No install dir specified.\n" },
		{ "-command list -dir tavok.cfg", "'tavok.cfg' doesn't exist or isn't a directory.\n" },
		{ "-command update -game 10 -dir 'back\\slash'", "The install dir 'back\\slash' must not have a backslash.\n" },
		{ "-command list +runscript none.txt", "Unable to open 'none.txt'.\n" },
		{ "+runscript bad.txt", "'no such' doesn't exist or isn't a directory.\n" },
		{ "-command list -username alice", "No cached credential found for account alice.\n" },
		{ "-command list -username alice -password ''", "No cached credential found for account alice.\n" },
		{ "-command list -username '' -password secret", "No cached credential found for account .\n" },
	};
	for ( const auto &[pchArguments, pchError] : k_rgRows )
		EXPECT_EQ( Tavokcmd( pchArguments ), ( Run_t{ 1, "", pchError } ) ) << pchArguments;

	// Otherwise the app of the same id in the library would be changed.
	EXPECT_EQ( Tavokcmd( "-command uninstall -game 10 -dir '" + BuiltPath( "." ) + "'" ),
		( Run_t{ 1, "", "Please set the game install path to something other than the Tavok install folder\n" } ) );
	EXPECT_EQ( Service( "get connections" ), "0" );
}

TEST_F( Start, WithoutArgumentsShowsTheUsageAndTheScriptThatItNamesExists )
{
	const Run_t run = Tavokcmd( "", BuiltPath( "tavokcmd.sh" ) );
	EXPECT_EQ( run.m_nExitCode, 1 );
	EXPECT_THAT(
		run.m_strOutput, StartsWith( "Use: " + BuiltPath( "tavokcmd.sh" ) + " -command <command> [parameters] [flags]\n" ) );
}

TEST_F( Start, NamesTheLibraryThatIsMissing )
{
	const auto Missing = []( const std::string &strLibrary ) {
		return Run_t{ 1, "",
			"Unable to get Tavok3 factory.\n" + strLibrary + ": cannot open shared object file: No such file or directory\n" };
	};
	// The copy has no libraries beside it, and the error must name the full path where the first
	// one was expected.
	const std::string strProgram = HomePath( "tavokcmd" );
	std::filesystem::copy( BuiltPath( "tavokcmd" ), strProgram );
	EXPECT_EQ( Tavokcmd( "-command list", strProgram ), Missing( HomePath( "tavokclient.so" ) ) );

	// With these two in place the loader gets one step further and reports the next dependency, by
	// its bare name.
	for ( const char *pchLibrary : { "tavokclient.so", "libcore0_s.so" } )
		std::filesystem::create_symlink( BuiltPath( pchLibrary ), HomePath( pchLibrary ) );
	EXPECT_EQ( Tavokcmd( "-command list", strProgram ), Missing( "libcorestd_s.so" ) );
}

TEST_F( Start, FindsTheInstallerAfterACopyWithoutLinks )
{
	const std::string strScript = HomePath( "copy/bin/tavokcmd" );
	std::filesystem::create_directories( HomePath( "copy/bin" ) );
	std::filesystem::copy( BuiltPath( "tavokcmd.sh" ), strScript );
	// If timeout has to end a script that hangs, it returns 124, which cannot pass for 127, the
	// shell's code for a command that was not found.
	const Run_t runAlone = Tavokcmd( "-command list", "timeout 60 " + strScript );
	EXPECT_EQ( runAlone.m_nExitCode, 127 );
	EXPECT_THAT( runAlone.m_strErrors, HasSubstr( HomePath( "copy/bin/../lib/tavok/tavokcmd" ) + ": not found" ) );

	std::filesystem::create_directory( HomePath( "copy/lib" ) );
	std::filesystem::create_symlink( BuiltPath( "." ), HomePath( "copy/lib/tavok" ) );
	EXPECT_EQ( Tavokcmd( "-command list", strScript ), Anonymous( 0, "" ) );
}

TEST_F( Start, RunsOnAMachineWithoutLibNice )
{
	// The loader finds this empty file first, so a program or library that needs libnice would not load.
	WriteWholeFile( HomePath( "libraries/libnice.so.10" ), "" );
	// The former value stays behind the new folder, so that the other libraries are still found.
	const std::string strEnvironment = "LD_LIBRARY_PATH=" + HomePath( "libraries" ) + ":$LD_LIBRARY_PATH ";
	EXPECT_EQ( Tavokcmd( "-command list", strEnvironment + BuiltPath( "tavokcmd" ) ), Anonymous( 0, "" ) );
}

TEST_F( Start, TellsWhyALogonFailed )
{
	// The account needs a password and a code, so each row fails one step later: at the password,
	// at the absent code, and at the wrong code K8.
	Service( "account alice guard-code=K7" );
	const std::pair< const char *, std::string > k_rgRows[] = {
		{ "-password wrong", "Logon failed: Invalid Password\n" + WhereTheLogsAre() },
		{ "-password secret", "Tavok Guard has rejected the connection. An access code has been sent to your email address.\n" },
		{ "-password secret -tavok_guard_code K8", "Logon failed: Invalid Login Auth Code\n" + WhereTheLogsAre() },
	};
	for ( const auto &[pchArguments, strError] : k_rgRows )
	{
		EXPECT_EQ( Tavokcmd( std::string( "-command list -username alice " ) + pchArguments ),
			( Run_t{ 1, "Logging on Tavok with account alice ...\n", strError } ) );
	}
}

TEST_F( Start, HidesSecretsFromProcessListings )
{
	SKIP_IF_EMULATED( "the listing shows the emulator's own copy of the arguments" );
	// Without an answer to its logon the installer keeps waiting, so its arguments can be read
	// while it runs.
	Service( "on ClientLogon silence" );
	// Each mask is as long as its value: six letters for "secret", two for "K7". The second
	// -password is masked too, although "-again" looks like an option.
	CChildProcess installer( { BuiltPath( "tavokcmd" ), "-command", "list", "-password", "secret", "-tavok_guard_code", "K7",
		"-beta_password", "beta", "-username", "alice", "-password", "-again" } );
	WaitForMessages( "ClientLogon" );

	EXPECT_THAT( OutputOf( "tr '\\0' ' ' </proc/" + std::to_string( installer.GetProcessId() ) + "/cmdline" ),
		HasSubstr( "-password xxxxxx -tavok_guard_code xx -beta_password xxxx -username alice -password xxxxxx" ) );
	// The service still gets the real password, so the masking must not reach the value that the
	// logon uses.
	EXPECT_EQ( Service( "field ClientLogon 0 51" ), "secret" );
}

TEST_F( Start, AnAnonymousUserListsTheFreeServersByProductInfo )
{
	Service( "set pics=0" );
	// Only app 10 passes every test of the list. App 11 fails because the name is compared with
	// its case, app 12 because its content type is not 3, and app 13 because no package of this
	// user holds it.
	Service( R"(app 10 common/name="Free Dedicated Server" config/contenttype="3")" );
	Service( R"(app 11 common/name="Free dedicated server" config/contenttype="3")" );
	Service( R"(app 12 common/name="A Game With Dedicated Server" config/contenttype="1")" );
	Service( R"(app 13 common/name="Paid Dedicated Server" config/contenttype="3")" );
	Service( "package 900001 apps={ 10 11 12 }" );

	EXPECT_EQ( Tavokcmd( "-command List" ), Anonymous( 0, "10: Free Dedicated Server, Not installed\n" ) );
	EXPECT_NE( Service( "count PICSProductInfoRequest" ), "0" );
	EXPECT_EQ( Service( "count ClientAppInfoRequest" ), "0" );
	EXPECT_EQ( Service( "count ClientLogOff" ), "1" );
	EXPECT_EQ( Service( "get violations" ), "0" );
}

TEST_F( Start, ListsTheServersBesideAPackageWithoutInfo )
{
	Service( "account alice" );
	Service( R"(app 13 common/name="Paid Dedicated Server" config/contenttype="3")" );
	Service( "package 5 apps={ 13 }" );
	// Package 5 comes last, so app 13 is listed only if the list gets past the two licences before
	// it.
	Service( "amend ClientLicenseList 2={ 1=0 } 2={ 1=2147483647 } 2={ 1=5 }" );  // the second is a placeholder

	EXPECT_EQ( Tavokcmd( "-command list -username alice -password secret" ),
		Session( "with account alice", 0, "13: Paid Dedicated Server, Not installed\n" ) );
}

TEST_F( Start, ListsAServerReleasedSinceTheLastRunUnlessTheServiceIsSilent )
{
	const std::string strOld = "10: Old Dedicated Server, Not installed\n", strNew = "11: New Dedicated Server, Not installed\n";
	Service( R"(app 10 common/name="Old Dedicated Server" config/contenttype="3")" );
	Service( "package 900001 apps={ 10 }" );
	EXPECT_EQ( Tavokcmd( "-command list" ), Anonymous( 0, strOld ) );

	Service( R"(app 11 common/name="New Dedicated Server" config/contenttype="3")" );
	Service( "package 900001 apps={ 10 11 }" );
	// The list waits for at most 15 seconds, counted in frames, and then makes do with the cached
	// info. So this run still succeeds, but without app 11.
	Service( "on PICSProductInfoRequest silence" );
	EXPECT_EQ( Tavokcmd( "-command list" ), Anonymous( 0, strOld ) );
	// Late answers must be waited for. The list asks a second time after the first answer, as app
	// 11 is new to the package as well.
	Service( "on PICSProductInfoRequest pause 150; usual" );
	EXPECT_EQ( Tavokcmd( "-command list" ), Anonymous( 0, strOld + strNew ) );
}

TEST_F( Start, AScriptLogsOnAndTheCommandLineOverridesIt )
{
	Service( R"(account alice password="open sesame" guard-code=K7)" );
	Service( R"(app 13 common/name="Paid Dedicated Server" config/contenttype="3")" );
	Service( "package 5 apps={ 13 }" );
	Service( "licence alice 5" );
	// The last line stands for "-command update -game 13". The first occurrence of an option
	// counts, so the words of the script must come after those of the command line for "list" to
	// win. The lines also try a remark, CRLF ends, a quoted blank and a last line without an end.
	WriteWholeFile( "script.txt", "// a remark\r\nset_tavok_guard_code K7\r\nlogin alice \"open sesame\"\r\napp_update 13" );

	EXPECT_EQ( Tavokcmd( "+runscript script.txt -command list" ),
		Session( "with account alice", 0, "13: Paid Dedicated Server, Not installed\n" ) );
}

TEST_F( Start, DoesNotWaitForAServiceThatHasTakenTheSessionAway )
{
	Service( "account alice" );
	// A silent service would let the list go on with cached info. A lost session must end the run
	// at once with exit code 1 instead.
	Service( "on PICSProductInfoRequest log-off 6" );
	EXPECT_EQ( Tavokcmd( "-command list -username alice -password secret" ),
		( Run_t{ 1,
			"Logging on Tavok with account alice ...\nLogged on\nWaiting for licenses update...\n"
			"Disconnected from Tavok: Logged In Elsewhere\n",
			"" } ) );
}

TEST_F( Start, WaitsUntilThePasswordIsRememberedAndThenNeedsNone )
{
	const uint64 ulTavokID = std::stoull( Service( "account alice" ) );
	// The key is held back, so that the test can first see the installer wait and then send it by
	// hand.
	Service( "mute ClientNewLoginKey" );
	CChildProcess installer(
		{ BuiltPath( "tavokcmd" ), "-command", "list", "-username", "alice", "-password", "secret", "-remember_password" } );
	while ( installer.ReadLine() != "Waiting for credentials to cache." )
		;
	Service( R"(send ClientNewLoginKey 1=1 2="0123456789abcdefghi")" );
	// This is the next line after the wait, so the arrival of the key is what ended it.
	EXPECT_EQ( installer.ReadLine(), "Logging off" );
	EXPECT_EQ( installer.Wait(), 0 );

	Service( "account alice login-key=0123456789abcdefghi" );
	EXPECT_EQ( Tavokcmd( "-command list -username alice" ), Session( "with account alice", 0, "" ) );
	// Message 1 is the second logon. It carries no password, so the remembered key must have been
	// used.
	EXPECT_EQ( Service( "field ClientLogon 1 51" ), "absent" );
	// The lower 32 bits of the id are the account number. The first logon leaves it 0, and the
	// second one knows it. The instance starts at bit 32, so adding 1 << 32 raises it by one.
	EXPECT_EQ( uint32( std::stoull( Service( "field ClientLogon 0 account" ) ) ), 0u );
	EXPECT_EQ( std::stoull( Service( "field ClientLogon 1 account" ) ), ulTavokID + ( 1ull << 32 ) );  // with instance 2

	// The key is still muted.
	EXPECT_EQ( Tavokcmd( "-command list -username alice -password secret -remember_password" ),
		Session( "with account alice", 0, "Waiting for credentials to cache.\n",
			"The service has sent no login key, so the password is not remembered.\n" ) );
}

TEST_F( Start, RefusesAppsThatItCannotWorkOn )
{
	EXPECT_EQ( Tavokcmd( "-command uninstall -game 77" ), Anonymous( 1, "", "This app (77:Unknown App) isn't installed\n" ) );
	// The second run must ask the service again instead of keeping the first answer, so the log
	// gains one line with each update. The uninstall before asks for no app info and adds none.
	for ( const char *pchRuns : { "1\n", "2\n" } )
	{
		// An unknown app has no build on any branch. That alone is no failure: the run goes on
		// with the public branch until the library refuses the install.
		EXPECT_EQ( Tavokcmd( "-command update -game 77" ),
			Anonymous( 1, "Requesting appinfo update.\nInstalling 77:Unknown App ...\n",
				"There is no beta named 'Public' for this app, using public branch instead.\n"
				"Installation failed: Missing configuration\n" +
					WhereTheLogsAre() ) );
		EXPECT_EQ( RunCommand( "grep -c 'The service does not know app 77' " + BasePath( "logs/appinfo_log.txt" ) ).m_strOutput,
			pchRuns );
	}
}
