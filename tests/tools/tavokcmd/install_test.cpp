// Installing, updating and uninstalling, from the command line down to the files.

#include "tests/tools/tavokcmd/installerfixture.h"

#include <regex>

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Key;

// Runs the real tavokcmd against the test service. A test publishes a build of app 10, and at
// times of app 20, runs a command, and compares the exit code, the output and the resulting files.
// A later Publish of the same app and branch is the newer build that the next update should bring.
class Install : public CInstallerTest
{
protected:
	// The -dir target exists before the first run, so a test that uninstalls and then wants to
	// install there again has to create it anew.
	Install() { fs::create_directory( "game" ); }

	static Run_t Update( const std::string &strOptions = "" )
	{
		return Tavokcmd( "-command update -game 10 -dir game " + strOptions );
	}

	// The results that most updates here are compared with: a first install, a change to an
	// existing install, and a run that finds nothing to do.
	const Run_t k_installed = Updated( "Installing 10:App 10 ..." );
	const Run_t k_updated = Updated( "Updating 10:App 10 ..." );
	const Run_t k_upToDate = Anonymous( 0, "Requesting appinfo update.\n10:App 10 is already up to date.\n" );

	// Some chunks occur twice: inside one file, and in two files.
	Tree_t m_tree = {
		{ "bin/server", RandomBytes( 3 * k_cubChunk + 1, 1 ) },
		{ "Maps/big one.map", RandomBytes( 40 * k_cubChunk, 2 ) },
		{ "Maps/copy.map", RandomBytes( 2 * k_cubChunk, 2 ) },
		{ "empty", "" },
		{ "nothing/", "" },
		{ "zeros", std::string( 5 * k_cubChunk, '\0' ) },
	};
};

TEST_F( Install, FetchesEachChunkOnceAndReportsOnce )
{
	const std::string strManifest = Publish( 10, m_tree );
	EXPECT_EQ( Update(), k_installed );
	EXPECT_TRUE( HasTree( "game", m_tree ) );
	// Repeated chunks must not be asked for twice. The server file has 4 chunks, the big map 40,
	// the copy shares its seed and so its first two chunks, and the zeros are one chunk five times
	// over: 45 different ones.
	EXPECT_EQ( RequestedChunks(), ChunksOf( strManifest ) );
	EXPECT_THAT( ReadTree( "game/.tavokapp" ), ElementsAre( Key( "appmanifest_10.acf" ) ) );

	// The two sums differ in kind: cubStored counts each different chunk once at its size on the
	// server, cubFiles counts the full length of each file, repeats included.
	uint64 cubStored = 0, cubFiles = 0;
	for ( const std::string &strDigest : ChunksOf( strManifest ) )
		cubStored += fs::file_size( GetService().Path( "depot/11/chunk/" + strDigest ) );
	for ( const auto &[strName, strContent] : m_tree )
		cubFiles += strContent.size();
	ASSERT_EQ( Service( "count ClientDPUpdateAppJobReport" ), "1" );
	// Pairs of field number and expected value. Fields 1 and 2 hold the app and its depot, 8 and 9
	// the two sums from above.
	const std::pair< int, uint64 > k_rgReport[] = { { 1, 10 }, { 2, 11 }, { 3, 4 }, { 4, 0 }, { 8, cubStored }, { 9, cubFiles } };
	for ( const auto &[nField, ulValue] : k_rgReport )
		EXPECT_EQ( Service( "field ClientDPUpdateAppJobReport 0 " + std::to_string( nField ) ), std::to_string( ulValue ) )
			<< "field " << nField;

	EXPECT_EQ( Service( "field ClientLogon 0 account" ),
		std::to_string( CTavokID( ~0u, k_EUniverseBeta, k_EAccountTypeAnonUser ).ToUint64() ) );
	EXPECT_EQ( Service( "count ClientGetDepotDecryptionKey" ), "1" );
	EXPECT_EQ( Service( "get violations" ), "0" );

	// With the record of earlier requests gone, the count of 0 below shows that an up-to-date run
	// makes no HTTP request.
	Service( "forget" );
	EXPECT_EQ( Update(), k_upToDate );
	EXPECT_EQ( Service( "http-count *" ), "0" );
	EXPECT_THAT( ReadTree( BasePath( "userdata" ) ), IsEmpty() );  // each anonymous run has another account
}

TEST_F( Install, WithoutAFolderUsesTheLibraryAndLeavesOtherAppsAlone )
{
	Publish( 10, m_tree, "installdir=first" );
	Publish( 20, { { "old", "1" } }, R"(name="Second Dedicated Server")" );
	Service( R"(app 20 config/contenttype="3")" );
	EXPECT_EQ( Tavokcmd( "-command update -game 20" ), Updated( "Installing 20:Second Dedicated Server ..." ) );

	// App 20 now has a newer build, but the next command is for app 10, so the folder of app 20
	// must still hold "old" afterwards.
	Publish( 20, { { "new", "2" } } );
	EXPECT_EQ( Tavokcmd( "-command update -game 10" ), k_installed );
	EXPECT_TRUE( HasTree( BasePath( "tavokapps/common/first" ), m_tree ) );
	EXPECT_TRUE( HasTree( BasePath( "tavokapps/common/app20" ), { { "old", "1" } } ) );
	// App 10 is installed by now as well, yet the list is expected to name app 20 alone.
	EXPECT_EQ( Tavokcmd( "-command list" ), Anonymous( 0, "20: Second Dedicated Server, Installed\n" ) );

	// The run for the other app has paused this one.
	EXPECT_EQ( Tavokcmd( "-command update -game 20" ), Updated( "Updating 20:Second Dedicated Server ..." ) );
	EXPECT_TRUE( HasTree( BasePath( "tavokapps/common/app20" ), { { "new", "2" } } ) );

	// The operator's shell names the app for the server that he runs from it. The installer is not that server.
	Publish( 20, { { "newer", "3" } } );
	EXPECT_EQ( Tavokcmd( "-command update -game 20", "TavokAppId=20 " + BuiltPath( "tavokcmd" ) ).m_nExitCode, 0 );
	EXPECT_TRUE( HasTree( BasePath( "tavokapps/common/app20" ), { { "newer", "3" } } ) );

	EXPECT_EQ( Tavokcmd( "-command uninstall -game 10" ),
		Anonymous( 0, "Uninstalling 10:App 10 ...\nApp uninstalled successfully.\n" ) );
	EXPECT_FALSE( fs::exists( BasePath( "tavokapps/common/first" ) ) );
}

// The same app is installed twice, and each folder has its own record. An update or an uninstall
// in one must not touch the build in the other.
TEST_F( Install, TwoFoldersOfOneAppKeepTheirOwnBuilds )
{
	fs::create_directory( "other" );
	Publish( 10, m_tree );
	EXPECT_EQ( Update(), k_installed );
	EXPECT_EQ( Tavokcmd( "-command update -game 10 -dir other" ), k_installed );

	const Tree_t first = m_tree;
	// One flipped bit is enough to make a different build. The copy in "first" was taken before it
	// and is what the other folder must keep.
	m_tree["Maps/big one.map"][100] ^= 1;
	Publish( 10, m_tree );
	EXPECT_EQ( Update(), k_updated );
	EXPECT_TRUE( HasTree( "other", first ) );

	EXPECT_EQ( Tavokcmd( "-command uninstall -game 10 -dir other" ).m_nExitCode, 0 );
	EXPECT_FALSE( fs::exists( "other" ) );
	EXPECT_TRUE( HasTree( "game", m_tree ) );
}

TEST_F( Install, TheUninstallOfAnotherAppInTheFolderKeepsSharedAndEditedFiles )
{
	// App 10 shares "both", "logs/" and "server.cfg" with app 20, while "own.cfg" belongs to app
	// 10 alone. Both config files are edited later, so the test covers an edited file that is
	// shared and one that is not.
	const Tree_t first = { { "first", "1" }, { "both", "3" }, { "logs/", "" }, { "server.cfg", "default" },
		{ "own.cfg", "default" } };
	Publish( 10, first );
	Publish( 20, { { "second", "2" }, { "both", "3" }, { "logs/sample", "4" }, { "server.cfg", "default" } } );
	EXPECT_EQ( Update(), k_installed );
	EXPECT_EQ( Tavokcmd( "-command update -game 20 -dir game" ), Updated( "Installing 20:App 20 ..." ) );
	WriteWholeFile( "game/server.cfg", "edited by the operator" );
	WriteWholeFile( "game/own.cfg", "edited too" );
	EXPECT_EQ( Tavokcmd( "-command uninstall -game 20 -dir game" ).m_nExitCode, 0 );

	// A plain update compares builds and not file contents, so the edited files do not cause a
	// download.
	EXPECT_EQ( Update(), k_upToDate );
	EXPECT_TRUE( HasTree( "game",
		{ { "first", "1" }, { "both", "3" }, { "logs/", "" }, { "server.cfg", "edited by the operator" },
			{ "own.cfg", "edited too" } } ) );
	// With the last app gone nothing is shared any more, and the whole folder goes, edited files
	// included.
	EXPECT_EQ( Tavokcmd( "-command uninstall -game 10 -dir game" ).m_nExitCode, 0 );
	EXPECT_FALSE( fs::exists( "game" ) );
}

TEST_F( Install, TheUpdateOfAnotherAppInTheFolderKeepsSharedFiles )
{
	Publish( 10, { { "first", "1" }, { "both", "3" }, { "logs/", "" } } );
	Publish( 20, { { "second", "2" }, { "both", "3" }, { "logs/", "" }, { "old", "4" } } );
	EXPECT_EQ( Update(), k_installed );
	EXPECT_EQ( Tavokcmd( "-command update -game 20 -dir game" ), Updated( "Installing 20:App 20 ..." ) );

	// The new build drops "both", "logs/" and "old". App 10 still has the first two, so "old" is
	// the one that may be deleted.
	Publish( 20, { { "second", "5" } } );
	EXPECT_EQ( Tavokcmd( "-command update -game 20 -dir game" ), Updated( "Updating 20:App 20 ..." ) );
	EXPECT_TRUE( HasTree( "game", { { "first", "1" }, { "both", "3" }, { "logs/", "" }, { "second", "5" } } ) );
}

// The depot cache is gone, as in a new container.
TEST_F( Install, WithoutItsManifestAnAppLosesNothingToAnotherInTheFolder )
{
	const std::string strOther = " -game 20 -dir game";
	const Run_t k_updatedOther = Updated( "Updating 20:App 20 ..." );
	Publish( 10, { { "first", "1" }, { "server.cfg", "default" } } );
	Publish( 20, { { "second", "2" }, { "map", "3" } } );
	EXPECT_EQ( Update(), k_installed );
	EXPECT_EQ( Tavokcmd( "-command update" + strOther ), Updated( "Installing 20:App 20 ..." ) );
	WriteWholeFile( "game/server.cfg", "edited by the operator" );

	// "map" is still expected although the new build of app 20 lacks it. Without the manifest of
	// app 10 the update cannot tell whether that app owns the file, so it must leave it.
	Tree_t tree = { { "first", "1" }, { "server.cfg", "edited by the operator" }, { "second", "4" }, { "map", "3" } };
	fs::remove_all( BasePath( "depotcache" ) );
	Publish( 20, { { "second", "4" } } );
	EXPECT_EQ( Tavokcmd( "-command update" + strOther ), k_updatedOther );
	// The uninstall meets the same gap, and here it refuses as a whole instead of deleting files
	// that app 10 may need.
	EXPECT_EQ( Tavokcmd( "-command uninstall" + strOther ),
		Anonymous( 1, "Uninstalling 20:App 20 ...\nUninstallation failed: Missing manifest\n", WhereTheLogsAre() ) );
	EXPECT_TRUE( HasTree( "game", tree ) );
	EXPECT_EQ( Update(), k_upToDate );
	EXPECT_TRUE( HasTree( "game", tree ) );

	// An update brings the manifest back. The failed uninstall has left the other app as it was.
	Publish( 10, { { "first", "5" }, { "server.cfg", "default" } } );
	EXPECT_EQ( Update(), k_updated );
	EXPECT_EQ( Tavokcmd( "-command update" + strOther ),
		Anonymous( 0, "Requesting appinfo update.\n20:App 20 is already up to date.\n" ) );
	EXPECT_EQ( Tavokcmd( "-command uninstall" + strOther ).m_nExitCode, 0 );
	// "second" is gone, since app 20 owned it. "map" stays because the current build of neither
	// app names it, and the edited config stays because its published content did not change.
	EXPECT_TRUE( HasTree( "game", { { "first", "5" }, { "server.cfg", "edited by the operator" }, { "map", "3" } } ) );
}

// The library's own refresh after the logon learns only that the package has changed, and ends before the app's info comes.
TEST_F( Install, WaitsForTheInfoOfAnAppThatIsNewerThanTheCache )
{
	// This run fills the cache before the app is published, so what the cache knows is out of date
	// afterwards.
	EXPECT_EQ( Tavokcmd( "-command list" ).m_nExitCode, 0 );
	Publish( 10, m_tree );
	// The first two requests get their answer at once and later ones after a pause of 300. The
	// update has to wait for the late answer instead of judging the app by the old info.
	Service( "once PICSProductInfoRequest usual" );
	Service( "once PICSProductInfoRequest usual" );
	Service( "on PICSProductInfoRequest pause 300; usual" );
	EXPECT_EQ( Update(), k_installed );
}

TEST_F( Install, AScriptInstallsAnOwnedAppFromACDN )
{
	Service( "account alice" );
	Service( "sources cdn" );
	Publish( 10, m_tree, "owner=alice" );
	// The script logs in, names the folder and updates with "validate". Nothing is installed yet,
	// so the output says "Installing" and not "Validating".
	WriteWholeFile( "script.txt", "login alice secret\nforce_install_dir game\napp_update 10 validate\n" );

	EXPECT_EQ( Tavokcmd( "+runscript script.txt" ),
		Session( "with account alice", 0, "Requesting appinfo update.\nInstalling 10:App 10 ...\nUp to date.\n" ) );
	EXPECT_TRUE( HasTree( "game", m_tree ) );
	EXPECT_EQ( Service( "get violations" ), "0" );
}

TEST_F( Install, FollowsBranchesAndTheirPasswords )
{
	const Tree_t open = { { "file", "open" } }, closed = { { "file", "closed" } };
	Publish( 10, m_tree );
	Publish( 10, open, "branch=open" );
	Publish( 10, closed, "branch=closed password=sesame" );

	// A wrong password leads back to the public branch. That build is already installed, so the
	// run changes nothing and differs from an up-to-date one just by the message.
	Run_t refused = k_upToDate;
	refused.m_strErrors = "Invalid beta password, using public branch instead.\n";
	// The steps share one folder and their order matters: each starts from the branch that the one
	// before has left. The fourth also shows that the case of a branch name is ignored, and the
	// last that a run without -beta returns to the public branch.
	const std::tuple< const char *, Run_t, const Tree_t & > k_rgSteps[] = {
		{ "-beta none",
			Updated( "Installing 10:App 10 ...", "There is no beta named 'none' for this app, using public branch instead.\n" ),
			m_tree },
		{ "-beta closed -beta_password wrong", refused, m_tree },
		{ "-beta closed -beta_password sesame", k_updated, closed },
		{ "-beta OPEN", k_updated, open },
		{ "-beta closed", k_updated, closed },  // the password was kept
		{ "", k_updated, m_tree },
	};
	for ( const auto &[pchOptions, run, tree] : k_rgSteps )
	{
		EXPECT_EQ( Update( pchOptions ), run ) << pchOptions;
		EXPECT_TRUE( HasTree( "game", tree ) ) << pchOptions;
	}

	// Another server has joined the package, and its info is still on its way.
	Service( "app 20" );
	Service( "package 900001 apps={ 10 20 }" );
	for ( const std::string strRequest : { "PICSChangesSinceRequest", "PICSProductInfoRequest" } )
		Service( "on " + strRequest + " pause 150; usual" );
	// The answers about the changed package come late. The run must wait for them and still find
	// the branch, not fall back or fail.
	EXPECT_EQ( Update( "-beta open" ), k_updated );
	EXPECT_TRUE( HasTree( "game", open ) );
}

TEST_F( Install, FailsWhileItsBranchIsClosed )
{
	Publish( 10, m_tree, "branch=closed password=sesame" );
	EXPECT_EQ( Update( "-beta closed -beta_password sesame" ), k_installed );

	m_tree["bin/server"][0] ^= 1;
	Publish( 10, m_tree, "branch=closed password=changed" );
	// The run offers the password kept from the first install, "sesame", which no longer opens the
	// branch. No public build was published either, so nothing is left to install, and the update
	// fails.
	EXPECT_EQ( Update( "-beta closed" ),
		Anonymous( 1, "Requesting appinfo update.\nUpdating 10:App 10 ...\nUpdate failed: Invalid content configuration\n",
			WhereTheLogsAre() ) );

	EXPECT_EQ( Update( "-beta closed -beta_password changed" ), k_updated );
	EXPECT_TRUE( HasTree( "game", m_tree ) );
}

TEST_F( Install, VerifyAllFetchesOnlyTheFilesThatAreDamaged )
{
	Publish( 10, m_tree );
	EXPECT_EQ( Update(), k_installed );
	Service( "forget" );
	EXPECT_EQ( Update( "-verify_all" ), Updated( "Validating 10:App 10 ..." ) );
	// Undamaged files are checked on disk alone, so a full verification of them fetches nothing.
	EXPECT_THAT( RequestedChunks(), IsEmpty() );

	// The bit is flipped for writing the damaged file and then flipped back, so m_tree again
	// describes the good files for the comparison below.
	m_tree["bin/server"][k_cubChunk] ^= 1;
	WriteTree( "game", m_tree );
	m_tree["bin/server"][k_cubChunk] ^= 1;
	fs::remove( "game/zeros" );
	// A plain update notices neither the changed byte nor the missing file. Both need -verify_all.
	EXPECT_EQ( Update(), k_upToDate );
	EXPECT_EQ( Update( "-verify_all" ), Updated( "Validating 10:App 10 ..." ) );
	EXPECT_TRUE( HasTree( "game", m_tree ) );
	// The damaged file is fetched whole, and its 3 * k_cubChunk + 1 bytes make 4 chunks. The
	// missing file of zeros repeats a single chunk, which adds 1.
	EXPECT_EQ( RequestedChunks().size(), 4u + 1u );
}

TEST_F( Install, AVerificationWithoutContentServersLeavesTheFilesAsTheyAre )
{
	// "damaged!" has 8 characters like "original", so a comparison of sizes would miss it. The
	// edited script differs in size too.
	Tree_t edited = { { "server.sh", "edited by the operator" }, { "data", "damaged!" } };
	Publish( 10, { { "server.sh", "original" }, { "data", "original" } } );
	EXPECT_EQ( Update(), k_installed );
	WriteTree( "game", edited );
	// The list of content servers fails, so the verification can find the differences but has
	// nowhere to fetch the right content from. It must not delete or cut the files first.
	Service( "http /serverlist/* status=503" );
	EXPECT_EQ( Update( "-verify_all" ),
		Anonymous(
			1, "Requesting appinfo update.\nValidating 10:App 10 ...\nUpdate failed: No connection\n", WhereTheLogsAre() ) );
	EXPECT_TRUE( HasTree( "game", edited ) );

	// The damaged file has the right size, so the next run must know that a full check is due.
	Service( "http-clear" );
	EXPECT_EQ( Update(), k_updated );
	EXPECT_TRUE( HasTree( "game", { { "server.sh", "original" }, { "data", "original" } } ) );
}

TEST_F( Install, DepotsThatSpellAFolderDifferentlyShareIt )
{
	// The same steps run against a folder given with -dir and against the library's own folder.
	const std::pair< std::string, std::string > k_rgTargets[] = { { "-game 10 -dir game", "game" },
		{ "-game 10", BasePath( "tavokapps/common/app10" ) } };
	for ( const auto &[strTarget, strFolder] : k_rgTargets )
	{
		SCOPED_TRACE( strTarget );
		Publish( 10, { { "Game/bin/server", "1" } } );
		Publish( 10, { { "game/Bin/maps.txt", "2" } }, "depot=12" );
		EXPECT_EQ( Tavokcmd( "-command update " + strTarget ), k_installed );
		// Depot 11 spells the folder "Game/bin" and depot 12 "game/Bin". Both files must end up
		// under the first spelling, since two folders that differ in case would be separate ones
		// here.
		EXPECT_TRUE( HasTree( strFolder, { { "Game/bin/server", "1" }, { "Game/bin/maps.txt", "2" } } ) );

		Publish( 10, { { "Game/bin/client", "3" } } );
		// The server file moves from depot 11 to depot 12 and changes its spelling on the way. The
		// update must not take its absence from depot 11 as a reason to delete what depot 12 now
		// brings.
		Publish( 10, { { "game/Bin/server", "4" }, { "game/Bin/new/maps.txt", "2" } }, "depot=12" );
		EXPECT_EQ( Tavokcmd( "-command update " + strTarget ), k_updated );
		EXPECT_TRUE(
			HasTree( strFolder, { { "Game/bin/client", "3" }, { "Game/bin/server", "4" }, { "Game/bin/new/maps.txt", "2" } } ) );
	}
}

TEST_F( Install, RedrawsOneProgressLine )
{
	Publish( 10, { { "file", RandomBytes( 2 * k_cubChunk ) } } );
	// One chunk is served and the next is held back, so the download of two chunks stands at 50%
	// until http-clear.
	Service( "http /depot/*/chunk/* after=1 hold=1" );
	WriteWholeFile( "output.txt", "" );
	// The path of tavokcmd is passed as $0. With exec the program replaces the shell, so Wait
	// returns the exit code of tavokcmd itself.
	CChildProcess installer(
		{ "/bin/sh", "-c", "exec \"$0\" -command update -game 10 -dir game >output.txt", BuiltPath( "tavokcmd" ) } );

	const std::string strHalf = R"(Downloading, progress: 50\.00% \(4\.[0-9]{2} KiB / 8\.[0-9]{2} KiB\))";
	// A redraw returns to the start of the line, covers the old text with spaces, returns again
	// and writes the new text. The text "Downloading, progress: 50.00% (4.01 KiB / 8.02 KiB)" has
	// 51 characters, hence 51 spaces.
	const std::regex redrawn( strHalf + "\r {51}\r" + strHalf );
	WaitUntil( [&] { return std::regex_search( ReadWholeFile( "output.txt" ), redrawn ); }, "the progress line" );
	Service( "http-clear" );
	EXPECT_EQ( installer.Wait(), 0 );
	EXPECT_THAT( ReadWholeFile( "output.txt" ), HasSubstr( ")\nUp to date.\n" ) );
}

TEST_F( Install, AFolderThatCannotBeWrittenIsRefusedAndTheLogTellsWhy )
{
	CSmallDisk disk;
	// The disk becomes read-only before the first run, so not even the app's record can be
	// written. That is the file the log is expected to name.
	OutputOf( "mount -o remount,ro " + disk.Path() );
	Publish( 10, m_tree );
	EXPECT_EQ( Tavokcmd( "-command update -game 10 -dir " + disk.Path() ),
		Anonymous( 1, "Requesting appinfo update.\nInstalling 10:App 10 ...\n",
			"Installation failed: Invalid install path\n" + WhereTheLogsAre() ) );
	EXPECT_THAT( ReadWholeFile( BasePath( "logs/content_log.txt" ) ),
		HasSubstr( disk.Path( ".tavokapp/appmanifest_10.acf: Read-only file system" ) ) );
}

TEST_F( Install, AnUpdateThatCannotBeStagedNamesTheFileAndTheReason )
{
	CSmallDisk disk;
	const std::string strUpdate = "-command update -game 10 -dir " + disk.Path();
	Publish( 10, { { "file", "old" } } );
	EXPECT_EQ( Tavokcmd( strUpdate ), k_installed );

	// The first install needed a writable disk. The remount makes it read-only and also larger, so
	// that it is not a lack of space that stops the update.
	OutputOf( "mount -o remount,ro,size=64m " + disk.Path() );
	Publish( 10, { { "file", "new" } } );
	EXPECT_EQ( Tavokcmd( strUpdate ),
		Anonymous( 1, "Requesting appinfo update.\nUpdating 10:App 10 ...\nUpdate failed: Disk IO failure\n",
			"\nFailed to write patch state file for depotID 11 \"" + disk.Path( ".tavokapp/staging/state_10_11.patch" ) +
				"\": Read-only file system\n" + WhereTheLogsAre() ) );
}

TEST_F( Install, AFailedUpdateNamesTheFileAndTheReason )
{
	Publish( 10, m_tree );
	const std::string strFile = "game/" + m_tree.begin()->first;
	// A folder now stands where the app's first file belongs. The file inside keeps it from being
	// an empty folder that could simply be replaced.
	WriteWholeFile( strFile + "/in the way", "mine" );
	EXPECT_EQ( Update(),
		Anonymous( 1, "Requesting appinfo update.\nInstalling 10:App 10 ...\nUpdate failed: Disk IO failure\n",
			"\nFile commit failed: unexpected install file locked \"" + HomePath( strFile ) + "\": Is a directory\n" +
				WhereTheLogsAre() ) );
}

TEST_F( Install, ASecondRunForTheSameFolderWaitsForTheFirst )
{
	const Digests_t chunks = ChunksOf( Publish( 10, m_tree ) );
	// The runs must exclude each other for a folder given with -dir and for the library's folder.
	// The second pass installs into another place, so it downloads everything again.
	for ( const std::string strOptions : { " -game 10 -dir game", " -game 10" } )
	{
		SCOPED_TRACE( strOptions );
		Service( "forget" );
		// The first run stops after one chunk and so keeps the folder busy while the second
		// starts.
		Service( "http /depot/*/chunk/* after=1 hold=1" );
		const std::vector< std::string > vecUpdate = { "/bin/sh", "-c", "exec \"$0\" -command update" + strOptions,
			BuiltPath( "tavokcmd" ) };
		CChildProcess first( vecUpdate );
		WaitUntil( [&] { return !RequestedChunks().empty(); }, "the download" );
		CChildProcess second( vecUpdate );
		EXPECT_EQ( second.ReadLine(), "Waiting for another tavokcmd that works on this folder ..." );
		// Listing does not wait: it returns while the first run is still held in its download.
		EXPECT_EQ( Tavokcmd( "-command list" + strOptions ).m_nExitCode, 0 );

		Service( "http-clear" );
		EXPECT_EQ( first.Wait(), 0 );
		while ( second.ReadLine() != "10:App 10 is already up to date." )
			continue;
		EXPECT_EQ( second.Wait(), 0 );
		// Both runs together asked for the chunks of one install, so the second found the work
		// done and fetched nothing.
		EXPECT_EQ( RequestedChunks(), chunks );
	}
	EXPECT_TRUE( HasTree( "game", m_tree ) );
	EXPECT_TRUE( HasTree( BasePath( "tavokapps/common/app10" ), m_tree ) );
}

TEST_F( Install, ADownloadOutlivesTheLogonServer )
{
	Publish( 10, m_tree );
	Service( "http /depot/*/chunk/* after=1 hold=1" );
	CChildProcess installer( { BuiltPath( "tavokcmd" ), "-tcp", "-command", "update", "-game", "10", "-dir", "game" } );
	WaitUntil( [&] { return !RequestedChunks().empty(); }, "the download" );
	// New connections are refused before the present one is reset. In the other order the client
	// could reconnect in between.
	Service( "set tcp=refuse udp=refuse" );
	Service( "reset" );

	// The first attempt to reconnect comes after 22 seconds at the latest.
	const std::string strLog = BasePath( "logs/connection_log.txt" );
	// The held chunks are released after a reconnect has failed, so the rest of the download
	// surely runs without the logon server.
	WaitUntil( [&] { return ReadWholeFile( strLog ).find( "ConnectFailed(" ) != std::string::npos; }, "a failed attempt" );
	Service( "http-clear" );
	EXPECT_EQ( installer.Wait(), 0 );
	EXPECT_TRUE( HasTree( "game", m_tree ) );
}

TEST_F( Install, AFirstInstallThatLosesTheLineGoesOnInTheNextRunOrLeavesNothing )
{
	// Breaks an install in the middle: the service answers four info requests, then drops the
	// connection and refuses new ones. The cache is removed first, since cached info would change
	// how many requests the client makes. Afterwards the service accepts connections again.
	const auto LoseTheLine = [&] {
		fs::remove_all( BasePath( "appcache" ) );
		Service( "after 4 PICSProductInfoRequest usual; set tcp=refuse; drop" );  // the library itself asks four times
		const Run_t run = Update( "-tcp" );
		EXPECT_EQ( run.m_nExitCode, 1 );
		EXPECT_THAT( run.m_strOutput, HasSubstr( "Installing 10:App 10 ...\n" ) );
		EXPECT_THAT( run.m_strOutput, HasSubstr( "Update failed: No connection\n" ) );
		Service( "set tcp=open" );
	};
	Publish( 10, m_tree );
	LoseTheLine();
	// The broken run has left a record of the app, so the next run reports an update although no
	// build was ever complete.
	EXPECT_EQ( Update(), k_updated );
	EXPECT_TRUE( HasTree( "game", m_tree ) );

	const Run_t k_uninstalled = Anonymous( 0, "Uninstalling 10:App 10 ...\nApp uninstalled successfully.\n" );
	EXPECT_EQ( Tavokcmd( "-command uninstall -game 10 -dir game" ), k_uninstalled );
	// The uninstall has removed the folder, and the second broken install needs it again.
	fs::create_directory( "game" );
	LoseTheLine();
	// An install that did not finish can still be uninstalled, and no folder is left over.
	EXPECT_EQ( Tavokcmd( "-command uninstall -game 10 -dir game" ), k_uninstalled );
	EXPECT_FALSE( fs::exists( "game" ) );
}

// Another user of the machine has made the folder, and a studio publishes a record of an app.
TEST_F( Install, APreparedFolderLeadsNowhereElse )
{
	const Tree_t outside = { { "folder/file", "mine" }, { "record", "\"mine\" { }" } };
	WriteTree( "outside", outside );
	// Both working folders of app 10 are links to a folder outside. Staging or clearing through
	// them would change or delete "mine".
	for ( const char *pchName : { "staging", "temp" } )
	{
		fs::create_directories( std::string( "game/.tavokapp/" ) + pchName );
		fs::create_directory_symlink( HomePath( "outside/folder" ), std::string( "game/.tavokapp/" ) + pchName + "/10" );
	}
	fs::create_symlink( HomePath( "outside/record" ), "game/.tavokapp/appmanifest_10.acf" );

	Tree_t tree = m_tree;
	// The build carries a file in the installer's own folder, spelled in another case, that would
	// pass for the record of app 20. The checks below expect m_tree without it and a single
	// record, that of app 10.
	tree[".TavokApp/appmanifest_20.acf"] = "a record";
	Publish( 10, tree );
	// The linked record is not taken as that of an existing install, or this would report an
	// update.
	EXPECT_EQ( Update(), k_installed );
	EXPECT_TRUE( HasTree( "game", m_tree ) );
	EXPECT_THAT( ReadTree( "game/.tavokapp" ), ElementsAre( Key( "appmanifest_10.acf" ) ) );
	EXPECT_TRUE( HasTree( "outside", outside ) );
}

// The same user has left an update that seems to have been cut off.
TEST_F( Install, APreparedUpdateLeadsNowhereElse )
{
	const Tree_t outside = { { "staged", "mine" }, { "list", "mine" } };
	WriteTree( "outside", outside );
	fs::create_directories( "game/.tavokapp/staging" );
	fs::create_directory_symlink( HomePath( "outside" ), "game/.tavokapp/staging/10" );
	fs::create_directories( "game/.tavokapp/temp" );
	fs::create_symlink( HomePath( "outside/list" ), "game/.tavokapp/temp/10.added" );
	// The state says that an update is due and has started, so the run has cause to resume from
	// the staging folder and the list, both of which are links to the outside.
	WriteWholeFile( "game/.tavokapp/appmanifest_10.acf",
		"AppState { appid 10 universe 2 installdir game state " +
			std::to_string( k_EAppStateUpdateRequired | k_EAppStateUpdateStarted ) + " }" );

	Publish( 10, m_tree );
	EXPECT_EQ( Update().m_nExitCode, 0 );
	EXPECT_TRUE( HasTree( "game", m_tree ) );
	EXPECT_TRUE( HasTree( "outside", outside ) );
}

// The list of a killed commit names a file behind a link.
TEST_F( Install, APreparedListDeletesNothingElsewhere )
{
	const Tree_t outside = { { "file", "mine" } };
	WriteTree( "outside", outside );
	fs::create_directory_symlink( HomePath( "outside" ), "game/link" );
	// Each name in the list ends with a zero byte. The length of 16 is given because the text
	// would otherwise stop at the first zero, after 9 characters, and "stray" would be lost.
	WriteTree( "game/.tavokapp/temp", { { "10.added", std::string( "link\\file\0stray\0", 16 ) } } );
	WriteWholeFile( "game/stray", "of an abandoned build" );

	Publish( 10, m_tree );
	EXPECT_EQ( Update(), k_installed );
	// That "stray" is gone proves that the list was read and obeyed. The entry before it leads
	// through the link, and its file must survive.
	EXPECT_FALSE( fs::exists( "game/stray" ) );
	EXPECT_TRUE( HasTree( "outside", outside ) );
}

TEST_F( Install, RefusesToUpdateALockedApp )
{
	Publish( 10, m_tree );
	EXPECT_EQ( Update(), k_installed );
	const std::string strRecord = "game/.tavokapp/appmanifest_10.acf";
	const std::regex state( R"(("state"\s+")4")" );
	// "$01" is the two-digit form of group 1, followed by the new value 20. Written as "$120" it
	// would be read as group 12.
	const std::string strLocked = std::regex_replace( ReadWholeFile( strRecord ), state, "$0120\"" );  // 4 and 16
	EXPECT_THAT( strLocked, HasSubstr( "\"20\"" ) );
	WriteWholeFile( strRecord, strLocked );
	// The lock does not matter while there is nothing to change. It counts below, for a
	// verification and for a newer build.
	EXPECT_EQ( Update(), k_upToDate );

	const Run_t refused = Anonymous( 1, "Requesting appinfo update.\n", "The content of 10:App 10 is locked.\n" );
	EXPECT_EQ( Update( "-verify_all" ), refused );
	Publish( 10, { { "new", "1" } } );
	EXPECT_EQ( Update(), refused );
	EXPECT_TRUE( HasTree( "game", m_tree ) );
}

TEST_F( Install, OutOfDiskFailsAndTheNextRunFinishes )
{
	CSmallDisk disk;
	const std::string strUpdate = "-command update -game 10 -dir " + disk.Path();
	const Tree_t first = { { "file", RandomBytes( 2 * k_cubChunk, 1 ) } };
	Publish( 10, first );
	// The disk is full before the first run, so the install fails at its start, with no update
	// begun. Once the filler is gone the same command succeeds.
	disk.Fill();
	EXPECT_EQ( Tavokcmd( strUpdate ),
		Anonymous( 1, "Requesting appinfo update.\nInstalling 10:App 10 ...\n",
			"Installation failed: Not enough disk space\n" + WhereTheLogsAre() ) );
	fs::remove( disk.Path( "filler" ) );
	EXPECT_EQ( Tavokcmd( strUpdate ), k_installed );

	// Twenty chunks do not fit on the small disk, while the two of the first build did. The failed
	// update must leave that build complete.
	Publish( 10, { { "file", RandomBytes( 20 * k_cubChunk, 2 ) } } );
	const Run_t run = Tavokcmd( strUpdate );
	EXPECT_EQ( run.m_nExitCode, 1 );
	EXPECT_THAT( run.m_strOutput, HasSubstr( "Update failed: Not enough disk space\n" ) );
	EXPECT_TRUE( HasTree( disk.Path(), first ) );

	// More room is all that the next run needs to finish the update. The expected file can be made
	// again below because the same size and seed give the same bytes.
	OutputOf( "mount -o remount,size=64m " + disk.Path() );
	EXPECT_EQ( Tavokcmd( strUpdate ), k_updated );
	EXPECT_TRUE( HasTree( disk.Path(), { { "file", RandomBytes( 20 * k_cubChunk, 2 ) } } ) );
}
