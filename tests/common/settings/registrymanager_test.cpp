/*
 * Reads and writes values through full paths on the interface that GetRegistryManager returns, and
 * checks one against a direct read to show that both reach the same registry.
 */
#include "common/settings/registrymanager.h"
#include "tests/support/ownhome.h"

TEST( RegistryManager, AddressesTheLocalRegistrysValuesByPath )
{
	RunWithHome( CTempDir(), [] {
		IRegistryInterface *pRegistry = GetRegistryManager();
		char rgchValue[16];
		uint32 unValue = 0;
		EXPECT_TRUE( BSetRegistryValueStrByPath( pRegistry, "HKEY_CURRENT_USER\\A\\B\\Name", "text" ) );
		EXPECT_TRUE( BGetRegistryValueStr( k_ERegKeyRootCurrentUser, "A\\B", "Name", rgchValue, sizeof( rgchValue ) ) );
		EXPECT_STREQ( rgchValue, "text" );
		EXPECT_TRUE( BGetRegistryValueStrByPath( pRegistry, "HKCU\\A\\B\\Name", rgchValue, 3 ) );
		EXPECT_STREQ( rgchValue, "te" );

		EXPECT_TRUE( BSetRegistryValueUintByPath( pRegistry, "HKLM\\A\\Number", 42 ) );
		EXPECT_TRUE( BGetRegistryValueUintByPath( pRegistry, "HKLM\\A\\Number", &unValue ) );
		EXPECT_EQ( unValue, 42u );

		// A path that cannot be split fails and leaves the output alone, whereas a missing value
		// succeeds and sets it to 0.
		EXPECT_FALSE( BGetRegistryValueUintByPath( pRegistry, "NoBackslash", &unValue ) );
		EXPECT_EQ( unValue, 42u );
		EXPECT_TRUE( BGetRegistryValueUintByPath( pRegistry, "HKCU\\A\\Number", &unValue ) );
		EXPECT_EQ( unValue, 0u );
	} );
}
