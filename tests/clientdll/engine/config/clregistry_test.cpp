/*
 * Checks how a scope, an account number and a name become a registry key and value name, and that
 * values written through these paths are read back under the same account only. The first test
 * looks at the path text alone; the second stores real values in a temporary home.
 */
#include "clientdll/engine/config/clregistry.h"
#include "tests/support/bytes.h"
#include "tests/support/matchers.h"
#include "tests/support/ownhome.h"
#include "tests/support/spewcapture.h"

using testing::HasSubstr;

static std::string Built( EClientRegScope eScope, int32 nAccountID, const std::string &strName )
{
	char rgchKey[k_cubClientRegPath], rgchName[k_cubClientRegPath];
	if ( !BBuildClientRegPath( eScope, nAccountID, strName.c_str(), rgchKey, rgchName ) )
		return "refused";
	return std::string( rgchKey ) + '|' + rgchName;
}

TEST( ClientRegistry, PlacesNamesUnderTheirScope )
{
	EXPECT_EQ( Built( k_EClientRegScopeInstall, 0, "Name" ), "Software\\Zorvo\\Tavok|Name" );
	EXPECT_EQ( Built( k_EClientRegScopeUser, 5, "Key/Name" ), "Software\\Zorvo\\Tavok\\Users\\5\\Key|Name" );
	// The account number is printed with its sign, and a trailing separator leaves the value name
	// empty.
	EXPECT_EQ( Built( k_EClientRegScopeUser, INT32_MIN, "Key\\" ), "Software\\Zorvo\\Tavok\\Users\\-2147483648\\Key|" );
	// The path is cut, not refused: the key takes 20 characters and the bar 1, so 490 of the 600
	// n's remain.
	EXPECT_EQ( Built( k_EClientRegScopeInstall, 0, std::string( 600, 'n' ) ).size(), 511u );

	CSpewCapture spew;
	// An account number in the install scope only asserts and is then ignored, whereas an unknown
	// scope yields no path.
	EXPECT_EQ( Built( k_EClientRegScopeInstall, 5, "Name" ), "Software\\Zorvo\\Tavok|Name" );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: 0 == nAccountID" ) );
	EXPECT_EQ( Built( EClientRegScope( 2 ), 0, "Name" ), "refused" );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: false" ) );

	// A forward slash alone does not count as a separator here.
	EXPECT_FALSE( BSplitRegPath( "no/backslash", NULL, NULL ) );
}

TEST( ClientRegistry, KeepsEachAccountsValuesApart )
{
	RunWithHome( CTempDir(), [] {
		EXPECT_TRUE( BSetClientRegValueStr( k_EClientRegScopeInstall, 0, "Language", "finnish" ) );
		EXPECT_TRUE( BSetClientRegValueUint( k_EClientRegScopeUser, 5, "UI/Scale", 150 ) );
		EXPECT_TRUE( BSetClientRegValueBin( k_EClientRegScopeUser, 6, "UI/Layout", Bytes( "abc" ), 3 ) );

		char rgchText[16];
		// With no buffer, this only asks whether the value lies at the plain path in the local
		// machine root.
		EXPECT_TRUE( BGetRegistryValueStr( k_ERegKeyRootLocalMachine, "Software\\Zorvo\\Tavok", "Language", NULL, 0 ) );
		EXPECT_TRUE( BGetClientRegValueStr( k_EClientRegScopeInstall, 0, "Language", rgchText, sizeof( rgchText ) ) );
		EXPECT_STREQ( rgchText, "finnish" );

		uint32 unScale = 100;
		// Account 6 has no such value, so unScale must keep its preset 100. Account 5 finds what
		// it wrote with the other kind of slash.
		BGetClientRegValueUint( k_EClientRegScopeUser, 6, "UI\\Scale", &unScale );
		EXPECT_EQ( unScale, 100u );
		BGetClientRegValueUint( k_EClientRegScopeUser, 5, "UI\\Scale", &unScale );
		EXPECT_EQ( unScale, 150u );

		uint8 rgubLayout[3];
		uint32 cubLayout = sizeof( rgubLayout );
		EXPECT_TRUE( BGetClientRegValueBin( k_EClientRegScopeUser, 6, "UI/Layout", rgubLayout, &cubLayout ) );
		EXPECT_EQ( AsString( rgubLayout ), "abc" );
	} );
}
