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

TEST_F( DamagedApp, IsNotUpToDateAfterAKilledValidation )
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
