#include "tests/clientdll/update/updateworld.h"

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
	client.Uninstall( true );
	EXPECT_TRUE( HasTree( HomePath( "mine" ), k_outsideTree ) );
	EXPECT_TRUE( fs::exists( HomePath( "bin/game" ) ) );
}

TEST_F( AppUninstall, EndsARunningDownload )
{
	HoldChunksAfter( 1 );
	CAppClient client;
	client.BeginInstall();
	client.WaitForStagedBytes( 1 );
	client.Uninstall( true );

	EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorCanceled );
	EXPECT_TRUE( HasTree( BasePath( "tavokapps" ), {} ) );
}
