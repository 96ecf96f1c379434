// Once the client has reason to doubt an app's files, the app is not up to date until they have been checked and mended.

#include "tests/clientdll/update/updateworld.h"

#include "core1/convar.h"

class DamagedApp : public CUpdateWorld
{
protected:
	// The damaged file keeps its size.
	DamagedApp()
	{
		Publish( m_tree );
		EXPECT_EQ( CAppClient().Install(), k_EAppUpdateErrorNoError );
		WriteWholeFile( InstallPath( "a" ), Chunks( { 902 } ) );
	}

	static void ForcePreload( AppId_t nAppID )
	{
		OnEngine( [=] { static_cast< ConVar * >( FindConCommandBase( "@bForcePreloadApp" ) )->SetValue( int( nAppID ) ); } );
	}

	const Tree_t m_tree = { { "a", Chunks( { 901 } ) } };
};

TEST_F( DamagedApp, IsNotUpToDateAfterAKilledRepair )
{
	CHostProcess victim( [] {
		CAppClient client;
		OnRename( []( const std::string &strFrom, const std::string & ) {
			if ( !strFrom.ends_with( "app10/a" ) )
				return;
			TellParent( "found" );
			HearParent();
		} );
		client.ValidateFiles();
	} );
	ASSERT_EQ( victim.Hear(), "found" );
	victim.Kill();

	CAppClient client;
	EXPECT_FALSE( client.Apps().BIsAppUpToDate( k_nApp ) );
	EXPECT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), m_tree ) );
}

TEST_F( DamagedApp, IsCheckedInFullAfterAPreload )
{
	CAppClient client;
	ForcePreload( k_nApp );
	client.Apps().MarkContentCorrupt( k_nApp, false );
	EXPECT_EQ( client.Install(), k_EAppUpdateErrorMissingDecryptionKey );

	ForcePreload( k_uAppIdInvalid );
	EXPECT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), m_tree ) );
}

TEST_F( DamagedApp, KeepsAFileThatCannotBeOpenedForLackOfResources )
{
	CAppClient client;
	ASSERT_EQ( client.ValidateFiles(), k_EAppUpdateErrorNoError );
	TakeFetchedChunks();
	for ( const int nError : { EMFILE, ENFILE, ENOMEM } )
	{
		FailOpen( "app10/a", nError );
		EXPECT_EQ( client.ValidateFiles(), k_EAppUpdateErrorDiskReadFailure ) << nError;
		EXPECT_TRUE( HasTree( InstallPath(), m_tree ) );
	}
	EXPECT_EQ( client.ValidateFiles(), k_EAppUpdateErrorNoError );
	EXPECT_EQ( TakeFetchedChunks(), Digests_t() );

	// A check that the app's state demands is repeated, but not at once.
	client.TakeAll< AppEventStateChange_t >();
	FailOpen( "app10/a", EMFILE );
	client.Apps().MarkContentCorrupt( k_nApp, false );
	EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorDiskReadFailure );
	Advance( 15 );
	EXPECT_EQ( client.State(), k_EAppStateFullyInstalled | k_EAppStateFilesCorrupt );
	Advance( 20 );
	EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorNoError );
	EXPECT_EQ( client.State(), k_EAppStateFullyInstalled );

	// A bad sector is mended by a new copy.
	FailOpen( "app10/a", EIO );
	EXPECT_EQ( client.ValidateFiles(), k_EAppUpdateErrorNoError );
	EXPECT_EQ( TakeFetchedChunks(), DigestsOf( { 901 } ) );
	EXPECT_TRUE( HasTree( InstallPath(), m_tree ) );
}

TEST_F( DamagedApp, IsNotCheckedAgainAtOnceIfItsBuildIsUnknown )
{
	Publish( m_tree, "branch=beta password=sesame" );
	CAppClient client;
	client.BeginUpdate();  // fetches the app info, which names the branch
	client.ChooseBranch( "beta" );
	client.Apps().MarkContentCorrupt( k_nApp, false );
	client.Apps().SetDownloadingEnabled( true );
	EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorInvalidContentConfiguration );

	Advance( 20 );
	EXPECT_FALSE( client.BHasCallback( AppEventStateChange_t::k_iCallback ) );
	client.Apps().BCacheBetaPassword( k_nApp, "beta", "sesame" );
	Advance( 11 );
	EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), m_tree ) );
}

TEST_F( DamagedApp, StaysPlayableIfItIsCheckedWhileItsBuildIsUnknown )
{
	Publish( m_tree, "branch=beta password=sesame" );
	CAppClient client;
	client.BeginUpdate();  // fetches the app info, which names the branch
	client.ChooseBranch( "beta" );
	EXPECT_EQ( client.ValidateFiles(), k_EAppUpdateErrorInvalidContentConfiguration );
	EXPECT_EQ( client.State(), k_EAppStateFullyInstalled );

	// The next update comes by itself.
	client.Apps().BCacheBetaPassword( k_nApp, "beta", "sesame" );
	EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorNoError );
	EXPECT_EQ( client.State(), k_EAppStateFullyInstalled );
}
