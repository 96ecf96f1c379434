/*
 * Installs app 10, uninstalls it, and compares what is left on disk with what should be. The
 * fixture publishes one build and fills a folder outside the install before a test creates its
 * client. The flag given to Uninstall chooses between the app's own files and the whole folder,
 * and the tests with a forced install folder show where even the second choice has to stop. Others
 * uninstall during a download or a commit, which they stop by holding chunk requests or blocking a
 * rename.
 */
#include "tests/clientdll/update/updateworld.h"

#include <atomic>
#include <sys/resource.h>

namespace fs = std::filesystem;

class AppUninstall : public CUpdateWorld
{
protected:
	AppUninstall()
	{
		Publish( { { "bin/game", "1" }, { "maps/a/b", "2" }, { "saves/", "" }, { "cfg/user.cfg", "3" } },
			R"(flags={ "cfg/user.cfg"=1 })" );
		WriteTree( m_outside.Path(), k_outsideTree );
	}

	// Besides a file of the user's, this adds a link to a folder outside and a link to the install
	// folder itself. A removal that followed links would empty the first and go round in circles
	// in the second.
	void InstallWithLinks( CAppClient &client )
	{
		ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
		WriteWholeFile( InstallPath( "maps/mine" ), "4" );
		fs::create_directory_symlink( m_outside.Path(), InstallPath( "outside" ) );
		fs::create_directory_symlink( ".", InstallPath( "loop" ) );
	}

	const Tree_t k_outsideTree = { { "file", "5" }, { "empty/", "" } };
	CTempDir m_outside;
};

TEST_F( AppUninstall, KeepsTheUsersFilesAndFollowsNoLink )
{
	CAppClient client;
	InstallWithLinks( client );
	client.Uninstall( false );

	// The folder maps stays because the user's file is in it, while maps/a, bin and the empty
	// saves go.
	EXPECT_TRUE( HasTree( InstallPath(), { { "maps/mine", "4" }, { "cfg/user.cfg", "3" } } ) );
	EXPECT_TRUE( HasTree( m_outside.Path(), k_outsideTree ) );
	EXPECT_FALSE( fs::exists( BasePath( "tavokapps/appmanifest_10.acf" ) ) );
}

TEST_F( AppUninstall, RemovesTheWholeFolderAndFollowsNoLink )
{
	CAppClient client;
	InstallWithLinks( client );
	client.Uninstall( true );

	EXPECT_FALSE( fs::exists( InstallPath() ) );
	EXPECT_TRUE( HasTree( m_outside.Path(), k_outsideTree ) );
}

TEST_F( AppUninstall, TakesOnlyTheAppOutOfTheHomeFolder )
{
	WriteTree( HomePath( "mine" ), k_outsideTree );
	CAppClient client;
	client.Apps().ForceInstallDirOverride( HomePath().c_str() );
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	client.Uninstall( true );

	EXPECT_TRUE( HasTree( HomePath( "mine" ), k_outsideTree ) );
	for ( const char *pchName : { "bin", "maps", "saves", ".tavokapp" } )
		EXPECT_FALSE( fs::exists( HomePath( pchName ) ) ) << pchName;

	// Without its manifest, nothing says which files are the app's.
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	fs::remove_all( BasePath( "depotcache" ) );
	// Leftover events would otherwise answer the two waits below, which expect the start and then
	// the failure of this uninstall.
	client.TakeAll< AppEventStateChange_t >();
	EXPECT_EQ( client.Apps().UninstallApp( k_nApp, true ), k_EAppUpdateErrorNoError );
	EXPECT_EQ( client.WaitFor< AppEventStateChange_t >().m_eAppError, k_EAppUpdateErrorNoError );  // it has begun
	EXPECT_EQ( client.WaitFor< AppEventStateChange_t >().m_eAppError, k_EAppUpdateErrorMissingManifest );
	EXPECT_EQ( client.State(), k_EAppStateFullyInstalled );
	EXPECT_TRUE( HasTree( HomePath( "mine" ), k_outsideTree ) );
	EXPECT_TRUE( fs::exists( HomePath( "bin/game" ) ) );
}

// An operator who gave the folder of all servers by mistake would lose them.
TEST_F( AppUninstall, TakesOnlyTheAppOutOfAFolderWithAnotherInstall )
{
	Tree_t tree = { { "other/.tavokapp/appmanifest_20.acf", "" }, { "other/bin/game", "6" } };
	WriteTree( HomePath( "servers" ), tree );
	CAppClient client;
	client.Apps().ForceInstallDirOverride( HomePath( "servers" ).c_str() );
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	client.Uninstall( true );

	tree["cfg/user.cfg"] = "3";  // it may have been edited
	EXPECT_TRUE( HasTree( HomePath( "servers" ), tree ) );
}

TEST_F( AppUninstall, SparesAFolderThatItCannotSearchForOtherInstalls )
{
	std::string strDeep = "other";
	// The other install lies 301 folders deep, more than the 250 descriptors allowed below, so the
	// search fails before it gets there. An unfinished search has to count like a found install.
	for ( int i = 0; i < 300; i++ )
		strDeep += "/x";
	const Tree_t tree = { { strDeep + "/.tavokapp/appmanifest_20.acf", "" }, { strDeep + "/bin/game", "6" } };
	WriteTree( HomePath( "servers" ), tree );
	CAppClient client;
	client.Apps().ForceInstallDirOverride( HomePath( "servers" ).c_str() );
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );

	// The search keeps a descriptor open for each level.
	rlimit limit;
	ASSERT_EQ( getrlimit( RLIMIT_NOFILE, &limit ), 0 );
	// Only the soft limit changes, so it can be raised again without privileges. It holds for the
	// whole process and is therefore lowered just around the uninstall.
	const rlim_t cMax = std::exchange( limit.rlim_cur, 250 );
	ASSERT_EQ( setrlimit( RLIMIT_NOFILE, &limit ), 0 );
	client.Uninstall( true );
	limit.rlim_cur = cMax;
	ASSERT_EQ( setrlimit( RLIMIT_NOFILE, &limit ), 0 );
	EXPECT_TRUE( fs::exists( HomePath( "servers/" + strDeep + "/bin/game" ) ) );
}

TEST_F( AppUninstall, GivesUpAnUnfinishedInstallAlsoIfTheOtherAppsManifestIsLost )
{
	const Tree_t tree = { { "other", "6" } };
	WriteTree( HomePath( "source" ), tree );
	// Publish is bound to app 10, so app 20 is published directly.
	Service( "publish 20 \"" + HomePath( "source" ) + "\"" );
	CAppClient client;
	client.Apps().ForceInstallDirOverride( HomePath( "server" ).c_str() );
	EXPECT_EQ( client.Apps().InstallApp( 20, NULL, 0, false ), k_EAppUpdateErrorNoError );
	client.Apps().SetDownloadingEnabled( true );
	WaitUntil( [&] { return client.Apps().GetAppInstallState( 20 ) == k_EAppStateFullyInstalled; } );

	HoldChunksAfter( 1 );
	client.BeginInstall();
	client.WaitForStagedBytes( 1 );
	// Both apps lose their manifests here. App 10 has committed nothing yet, so its uninstall
	// still succeeds, unlike that of an installed app in a shared folder.
	fs::remove_all( BasePath( "depotcache" ) );
	client.Uninstall( true );
	EXPECT_EQ( ReadWholeFile( HomePath( "server/other" ) ), "6" );
}

TEST_F( AppUninstall, EndsARunningDownload )
{
	HoldChunksAfter( 1 );
	CAppClient client;
	client.BeginInstall();
	client.WaitForStagedBytes( 1 );
	client.Uninstall( true );

	// Uninstall does not empty the event queue, so the end of the cancelled job can still be taken
	// here.
	EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorCanceled );
	EXPECT_TRUE( HasTree( BasePath( "tavokapps" ), {} ) );
}

TEST_F( AppUninstall, RefusesANewInstallUntilItHasEnded )
{
	std::atomic< bool > bInCommit = false, bRefused = false;
	// The hook runs on the committing thread and stops it before the rename until the second
	// install has been refused.
	OnRename( [&]( const std::string &strFrom, const std::string & ) {
		if ( !strFrom.ends_with( "/staging/10" ) )
			return;
		bInCommit = true;
		EXPECT_TRUE( BWaitUntil( [&] { return bRefused.load(); } ) );
	} );

	// The uninstall waits for the end of the commit, and the app's state does not show it yet.
	CAppClient client;
	client.BeginInstall();
	WaitUntil( [&] { return bInCommit.load(); }, "the commit" );
	EXPECT_EQ( client.Apps().UninstallApp( k_nApp, true ), k_EAppUpdateErrorNoError );
	EXPECT_EQ( client.Apps().InstallApp( k_nApp, NULL, 0, false ), k_EAppUpdateErrorStillBusy );
	bRefused = true;
	client.WaitForState( k_EAppStateUninstalled );
	// The hook refers to local variables, so it has to be removed before they go.
	OnRename( {} );

	EXPECT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( fs::exists( InstallPath( "bin/game" ) ) );
}
