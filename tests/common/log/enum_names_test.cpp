#include "common/log/enum_names.h"

#include "core0/system.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

using testing::HasSubstr;

TEST( EnumNames, TheFirstRowOfAValueNamesIt )
{
	EXPECT_STREQ( PchNameFromEResult( k_EResultOK ), "OK" );
	EXPECT_STREQ( PchNameFromEPersonaState( EPersonaState( 5 ) ), "Looking to Trade" );
	EXPECT_STREQ( PchNameFromEAppType( EAppType( 0x80000000 ) ), "depotonly" );
	EXPECT_STREQ( PchNameFromECDNProviders( ECDNProvidersFromName( "teliasonera" ) ), "qwest" );
}

TEST( EnumNames, AValueWithoutARowIsReportedAndNotValid )
{
	CSpewCapture spew;
	EXPECT_STREQ( PchNameFromEResult( EResult( 4 ) ), "Unknown" );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: Missing String for EResult (4)" ) );
	EXPECT_STREQ( PchNameFromEAppState( EAppState( k_EAppStateUninstalled | k_EAppStateUpdateRequired ) ), "Unknown" );
	EXPECT_THAT( spew.Take(), HasSubstr( "Missing String for EAppState (3)" ) );

	EXPECT_TRUE( BIsValidEHTTPStatusCode( EHTTPStatusCode( 307 ) ) );
	EXPECT_FALSE( BIsValidEHTTPStatusCode( EHTTPStatusCode( 306 ) ) );
	EXPECT_FALSE( BIsValidEUniverse( k_EUniverseMax ) );
	EXPECT_EQ( spew.Take(), "" );
}

TEST( EnumNames, ParsesWholeTextsInAnyCase )
{
	EXPECT_EQ( EUniverseFromName( "PUBLIC" ), k_EUniversePublic );
	for ( const char *pchName : std::initializer_list< const char * >{ "Publics", "Pub", "", NULL } )
		EXPECT_EQ( EUniverseFromName( pchName ), k_EUniverseInvalid );

	EXPECT_EQ( EFileIOErrorFromName( "?" ), 1 );
	EXPECT_EQ( EOSTypeFromName( "?" ), -1 );
	EXPECT_EQ( EPurchaseStatusFromName( "?" ), 2 );
	EXPECT_EQ( EAccountServedFromName( "?" ), 6 );
}

// A text that stood twice in one table would parse to the wrong value.
TEST( EnumNames, EveryNameParsesBack )
{
	auto ExpectRoundTrips = []( auto pfnValid, auto pfnName, auto pfnParse ) {
		using Enum_t = decltype( pfnParse( "" ) );
		for ( int32 i = -512; i < 512 + 32; i++ )
		{
			Enum_t eValue = Enum_t( i < 512 ? i : 1u << ( i - 512 ) );
			if ( pfnValid( eValue ) )
			{
				EXPECT_EQ( pfnParse( pfnName( eValue ) ), eValue ) << pfnName( eValue );
			}
		}
	};
#define ON_PARSER( EType, eDefault ) ExpectRoundTrips( BIsValid##EType, PchNameFrom##EType, EType##FromName );
#include "public/enums/all.inc"
}

TEST( EnumNames, NamesAddressesAndRemapsIndexes )
{
	EXPECT_STREQ( PchNameFromIP( 0x7F000001 ), "127.0.0.1" );

	for ( auto [unMerged, unUnmerged] : { std::pair{ 0, 0 }, { 6, 6 }, { 7, 8 }, { 22, 23 } } )
	{
		EXPECT_EQ( RemapIndexSkippingSeven( unMerged ), unUnmerged );
		EXPECT_EQ( RemapIndexMergingSeven( unUnmerged ), unMerged );
	}
	EXPECT_EQ( RemapIndexMergingSeven( 7 ), 6 );
	EXPECT_EQ( RemapIndexSkippingSeven( 23 ), -1 );
	EXPECT_EQ( RemapIndexMergingSeven( 24 ), -1 );
}

TEST( EnumNames, TheBaseLibraryNamesThisSystemAsTheTableDoes )
{
	for ( int nOSType = k_EOSTypeLinux; nOSType <= k_EOSTypeLinux32; nOSType++ )
		EXPECT_STREQ( GetNameFromOSType( nOSType ), PchNameFromEOSType( EOSType( nOSType ) ) );
	EXPECT_STREQ( GetNameFromOSType( k_EOSTypeLinux32 + 1 ), "unknown" );
}
