#include "clientdll/apps/info/packageinfocache.h"
#include "tests/clientdll/apps/appsworld.h"

namespace
{
class AppInfo : public CAppsWorld
{};

std::string LinesInLog( const std::string &strText )
{
	return RunCommand( "grep -c '" + strText + "' " + BasePath( "logs/appinfo_log.txt" ) ).m_strOutput;
}

// With the product-info protocol, and with the older one.
class BothProtocols : public CAppsWorld, public testing::WithParamInterface< bool >
{
protected:
	BothProtocols() { Service( GetParam() ? "set pics=1" : "set pics=0" ); }

	std::string ChangeListID() const { return GetParam() ? "8901" : "866"; }
	std::string AppRequestID() const { return GetParam() ? "8903" : "840"; }
	std::string PackageRequestID() const { return GetParam() ? "8903" : "833"; }
};
INSTANTIATE_TEST_SUITE_P( AppInfo, BothProtocols, testing::Bool(), []( auto info ) { return info.param ? "Pics" : "Older"; } );

TEST_P( BothProtocols, LicensesAreAnnouncedAfterTheInfoOfAllTheirApps )
{
	Service( "set per-response=1" );
	Service( "app 20" );
	Service( "package 100 apps={ 20 10 30 }" );
	Service( "amend ClientLicenseList 2={ 1=0 } 2={ 1=100 } 2={ 1=101 }" );  // the service knows neither app 30 nor package 101
	CClient ui = CClient::Global();
	ui.LogOn( "alice" );
	WaitUntil( [&] { return ui.BHasCallback( LicensesUpdated_t::k_iCallback ); } );

	std::vector< int > vecIDs = ui.TakeCallbackIDs();
	std::erase_if( vecIDs, []( int iCallback ) { return iCallback != 125 && iCallback != 1001 && iCallback != 1003; } );
	ASSERT_GE( vecIDs.size(), 4u );
	EXPECT_THAT( std::vector( vecIDs.end() - 4, vecIDs.end() ), ElementsAre( 1001, 1001, 1003, 125 ) );
	EXPECT_EQ( AppValue( ui, 10, "common/name" ), "A Game" );
	EXPECT_EQ( AppValue( ui, 20, "name" ), "App 20" );
	EXPECT_EQ( AppValue( ui, 30, "name" ), "[-1]" );

	Settle();
	Service( "forget" );
	Advance( 60 );
	Settle();
	EXPECT_EQ( Service( "count " + AppRequestID() ), "0" );

	// The log tells only of apps that a host has asked for. A large library would fill it at each start.
	const std::string strUnknown = "The service does not know app 30";
	EXPECT_EQ( LinesInLog( strUnknown ), "0\n" );
	RefreshApp( ui, 30 );
	EXPECT_EQ( LinesInLog( strUnknown ), "1\n" );
}

TEST_P( BothProtocols, APackageThatBecomesKnownLaterIsAnnouncedWithItsApps )
{
	Service( "amend ClientLicenseList 2={ 1=0 } 2={ 1=100 } 2={ 1=101 }" );
	CClient ui = StartAlice();
	Settle();
	Service( "app 20" );
	Service( "package 101 apps={ 20 }" );

	Advance( 601 );
	ui.WaitFor< LicensesUpdated_t >();
	EXPECT_EQ( AppValue( ui, 20, "name" ), "App 20" );
}

TEST_P( BothProtocols, AChangeIsFetchedAfterTheNextChangeList )
{
	CClient ui = StartAlice();
	Settle();
	ui.TakeCallbackIDs();
	Service( "app 10 common/name=Renamed" );
	Service( "app 77" );  // of no interest to this client

	Advance( 601 );
	EXPECT_EQ( ui.WaitFor< AppDataChanged_t >().m_nAppID, 10u );
	EXPECT_EQ( ui.WaitFor< AppInfoUpdateComplete_t >().m_cAppsUpdated, 1u );
	EXPECT_EQ( AppValue( ui, 10, "name" ), "Renamed" );
	EXPECT_EQ( AppValue( ui, 77, "name" ), "[-1]" );

	// Without a list of what has changed, everything is asked for.
	Service( "app 10 common/name=Again" );
	Service( "set oldest-change=1000" );
	Advance( 601 );
	WaitUntil( [&] { return AppValue( ui, 10, "name" ) == "Again"; } );

	// A package gains an app. The older protocol tells of that with the licenses, which stay the same.
	Settle();
	ui.TakeCallbackIDs();
	Service( "app 20" );
	Service( "package 100 apps={ 10 20 }" );
	if ( GetParam() )
		Advance( 601 );
	else
		Service( "licence alice 100" );
	ui.WaitFor< LicensesUpdated_t >();
	EXPECT_EQ( AppValue( ui, 20, "name" ), "App 20" );
}

TEST_P( BothProtocols, ARestartTakesTheCacheFilesAndAsksOnlyForChanges )
{
	const auto RunUntilStored = []( int nChangeNumber ) {
		CClient ui = StartAlice();
		IClientConfigStore &store = ui.Get( &IClientEngine::GetIClientConfigStore );
		WaitUntil( [&] { return store.GetInt( k_EConfigStoreUserLocal, "AppInfoChangeNumber", 0 ) == nChangeNumber; } );
	};
	const std::string strChangeNumber = Service( "get change-number" );
	RunHostProcess( RunUntilStored, std::stoi( strChangeNumber ) );
	Service( "forget" );

	CClient ui = CClient::Global();
	EXPECT_EQ( AppValue( ui, 10, "config/installdir" ), "game" );
	ui.LogOn( "alice" );
	ui.WaitFor< LicensesUpdated_t >();
	Settle();
	EXPECT_TRUE( ui.User().BIsSubscribedApp( 10 ) );
	EXPECT_EQ( Service( "field " + ChangeListID() + " 0 1" ), strChangeNumber );
	EXPECT_EQ( Service( "count " + AppRequestID() ), "0" );
	EXPECT_EQ( Service( "count " + PackageRequestID() ), "0" );
}

TEST_F( AppInfo, DamagedCacheFilesCountAsEmptyAndAreReplaced )
{
	RunHostProcess( [] { StartAlice(); } );
	const std::string strApps = ReadWholeFile( BasePath( "appcache/appinfo.vdf" ) );
	const std::string strPackages = ReadWholeFile( BasePath( "appcache/packageinfo.vdf" ) );
	EXPECT_EQ( strApps.substr( 0, 16 ), std::string( "TVIA\1\0\0\0\2\0\0\0\12\0\0\0", 16 ) );
	EXPECT_EQ( strPackages.substr( 0, 16 ), std::string( "TVIP\1\0\0\0\2\0\0\0\0\0\0\0", 16 ) );

	const std::string strShow = SourcePath( "tests/service/show.py" ) + ' ' + BasePath( "appcache/" );
	EXPECT_THAT( OutputOf( strShow + "appinfo.vdf" ), HasSubstr( "\"installdir\"\t\t\"game\"" ) );
	EXPECT_THAT( OutputOf( strShow + "packageinfo.vdf" ), HasSubstr( "\"depotids\"\n" ) );

	const auto CheckEveryDamage = []( auto cache, const std::string &strFile ) {
		const auto BRead = [&]( const std::string &strBytes, EUniverse eUniverse = k_EUniverseBeta ) {
			CUtlBuffer buf( strBytes.data(), strBytes.size(), CUtlBuffer::READ_ONLY );
			return cache.BReadFromBuffer( buf, eUniverse );
		};
		EXPECT_TRUE( BRead( strFile ) );
		EXPECT_FALSE( BRead( strFile, k_EUniversePublic ) );
		for ( size_t cub = 1; cub < strFile.size(); cub++ )
			EXPECT_FALSE( BRead( strFile.substr( 0, cub ) ) ) << cub;
		for ( size_t iMarkerVersionOrSize : { 0, 4, 19 } )
			EXPECT_FALSE( BRead( std::string( strFile ).replace( iMarkerVersionOrSize, 1, "\xFF" ) ) ) << iMarkerVersionOrSize;
	};
	CheckEveryDamage( CAppInfoCache(), strApps );
	CheckEveryDamage( CPackageInfoCache(), strPackages );

	WriteWholeFile( BasePath( "appcache/appinfo.vdf" ), strApps.substr( 0, strApps.size() - 1 ) );
	WriteWholeFile( BasePath( "appcache/packageinfo.vdf" ), "TVIP" );
	CClient ui = CClient::Global();
	EXPECT_EQ( AppValue( ui, 10, "name" ), "[-1]" );
	ui.LogOn( "alice" );
	ui.WaitFor< LicensesUpdated_t >();
	EXPECT_EQ( ReadWholeFile( BasePath( "appcache/appinfo.vdf" ) ), strApps );
}

TEST_F( AppInfo, AnAnonymousUserGetsItsPackageWithoutALicenseList )
{
	Service( "package 900001 apps={ 900001 10 }" );
	CClient client = CClient::Local( k_EAccountTypeAnonUser );
	client.LogOnAnonymously();
	client.WaitFor< LicensesUpdated_t >();
	EXPECT_EQ( AppValue( client, 10, "subscribed" ), "1" );
	EXPECT_EQ( Service( "field PICSChangesSinceRequest 0 1" ), "0" );

	uint32 unOwnership = 0, eReleaseState = 0;
	EXPECT_TRUE( AppManagerOf( client ).GetAppStateInfo( 10, &unOwnership, &eReleaseState ) );
	EXPECT_EQ( unOwnership, k_EAppOwernshipFlagsOwnsLicense | k_EAppOwernshipFlagsFreeLicense );
}

TEST_F( AppInfo, ThePackageOfAGuestPassIsAskedFor )
{
	CClient ui = StartAlice();
	Settle();
	Service( "forget" );
	Service( "send ClientUpdateGuestPassesList struct u32:1 u32:0 u32:1 kv:{ MessageObject={ GID=u64:2 PackageID=200 } }" );
	WaitForMessages( "PICSProductInfoRequest" );
	EXPECT_EQ( Service( "field PICSProductInfoRequest 0 1[0].1" ), "200" );
}

TEST_F( AppInfo, ATokenOpensTheFullInfoOnceTheAppIsOwned )
{
	Service( "app 10 token=4711" );
	Service( "app 20 token=4712 config/installdir=secret" );
	CClient ui = StartAlice();
	EXPECT_EQ( AppValue( ui, 10, "config/installdir" ), "game" );

	EXPECT_EQ( RefreshApp( ui, 20 ).m_EResult, k_EResultOK );
	EXPECT_EQ( AppValue( ui, 20, "name" ), "App 20" );
	EXPECT_EQ( AppValue( ui, 20, "config/installdir" ), "[0]" );

	// A denied token is not asked for again, and an equal digest saves the second request.
	Service( "forget" );
	EXPECT_EQ( RefreshApp( ui, 20 ).m_cAppsUpdated, 0u );
	EXPECT_EQ( Service( "count PICSProductInfoRequest" ), "1" );
	EXPECT_EQ( Service( "field PICSProductInfoRequest 0 2[0].3" ), "1" );
	EXPECT_EQ( Service( "count PICSAccessTokenRequest" ), "0" );
	EXPECT_EQ( LinesInLog( "The service gives this account no access token for app 20" ), "2\n" );

	Service( "package 200 apps={ 20 }" );
	Service( "licence alice 200" );
	WaitUntil( [&] { return AppValue( ui, 20, "config/installdir" ) == "secret"; } );
	EXPECT_EQ( Service( "field PICSProductInfoRequest -1 2[0].2" ), "4712" );

	// The same when a package that is owned gains an app.
	Service( "app 30 token=4713 config/installdir=secret" );
	RefreshApp( ui, 30 );
	EXPECT_EQ( AppValue( ui, 30, "config/installdir" ), "[0]" );
	Service( "package 200 apps={ 20 30 }" );
	Advance( 601 );
	WaitUntil( [&] { return AppValue( ui, 30, "config/installdir" ) == "secret"; } );
}

TEST_F( AppInfo, TheOlderProtocolNamesTheSectionsHeldAndKeepsThoseLeftOut )
{
	Service( "set pics=0" );
	CClient ui = StartAlice();
	Settle();
	Service( "once ClientAppInfoRequest reply ClientAppInfoResponse 1={ 1=10 2=99 3={ 1=2 2=kv:{ common={ name=Renamed } } } }" );
	RefreshApp( ui, 10 );
	EXPECT_EQ( Service( "field ClientAppInfoRequest -1 1[0].2" ), std::to_string( 1 << 1 | 1 << 2 | 1 << 4 | 1 << 7 ) );
	EXPECT_EQ( Service( "field ClientAppInfoRequest -1 1[0].3#" ), "3" );
	EXPECT_EQ( AppValue( ui, 10, "name" ), "Renamed" );
	EXPECT_EQ( AppValue( ui, 10, "config/installdir" ), "game" );

	Service( "app 10 config/installdir=pushed" );
	Service( "announce" );
	WaitUntil( [&] { return AppValue( ui, 10, "config/installdir" ) == "pushed"; } );
}

TEST_F( AppInfo, InfoThatDoesNotFitItsEnvelopeIsIgnored )
{
	CClient ui = StartAlice();
	Settle();
	for ( const char *pchTree : { "appinfo={ appid=11 change_number=99 common={ name=Wrong } }",
			  "appinfo={ appid=10 change_number=98 common={ name=Wrong } }",
			  "other={ appid=10 change_number=99 common={ name=Wrong } }" } )
	{
		Service( "forget" );
		Service( "once PICSProductInfoRequest reply PICSProductInfoResponse 1={ 1=10 2=99 4=hex:ab*20 } 5=1" );
		Service(
			std::string( "once PICSProductInfoRequest reply PICSProductInfoResponse 1={ 1=10 2=99 4=hex:ab*20 5=kvtext:{ " ) +
			pchTree + " } }" );
		EXPECT_EQ( RefreshApp( ui, 10 ).m_cAppsUpdated, 0u ) << pchTree;
		EXPECT_EQ( AppValue( ui, 10, "name" ), "A Game" );
		Settle();
		EXPECT_EQ( Service( "count PICSProductInfoRequest" ), "3" );  // the last one finds that the info held is the right one
	}
}

TEST_F( AppInfo, WhatAnAnswerLeavesOutIsAskedForAgainAtOnce )
{
	CClient ui = StartAlice();
	AppId_t nAppID = 20;
	for ( const char *pchFault : {
			  "once PICSProductInfoRequest reply PICSProductInfoResponse 5=1",           // no metadata
			  "once PICSProductInfoRequest usual; usual",                                // the metadata comes twice
			  "after 1 8903 reply PICSProductInfoResponse",                              // no info
			  "after 1 8903 reply PICSProductInfoResponse 3={ 1=23 2=99 4=hex:ab*20 }",  // info without its content
		  } )
	{
		Settle();
		const std::string strID = std::to_string( nAppID );
		Service( pchFault );
		Service( "app " + strID );
		Service( "package " + strID + " apps={ " + strID + " }" );
		Service( "licence alice " + strID );
		Settle();
		EXPECT_TRUE( ui.User().BIsSubscribedApp( nAppID++ ) ) << pchFault;
	}
}

TEST_F( AppInfo, AJobThatWasRunningDoesNotAnswerALaterRequest )
{
	CClient ui = StartAlice();
	Settle();
	ui.TakeCallbackIDs();
	Service( "forget" );
	Service( "app 20" );
	Service( "once PICSProductInfoRequest hold; usual" );

	const AppId_t rgnAppIDs[] = { 10, 20 };
	AppsOf( ui ).RequestAppInfoUpdate( &rgnAppIDs[0], 1, true );
	WaitForMessages( "PICSProductInfoRequest" );
	AppsOf( ui ).RequestAppInfoUpdate( &rgnAppIDs[1], 1, true );
	Service( "release PICSProductInfoRequest" );
	EXPECT_EQ( ui.WaitFor< AppInfoUpdateComplete_t >().m_cAppsUpdated, 1u );
	EXPECT_EQ( AppValue( ui, 20, "name" ), "App 20" );
	Settle();
	EXPECT_THAT( ui.TakeAll< AppInfoUpdateComplete_t >(), IsEmpty() );
}

TEST_F( AppInfo, ARequestIsTriedThreeTimesThirtySecondsApart )
{
	CClient ui = StartAlice();
	Settle();
	ui.TakeCallbackIDs();
	Service( "forget" );
	Service( "on PICSProductInfoRequest reply PICSProductInfoResponse hex:12ff" );

	const AppId_t nAppID = 10;
	AppsOf( ui ).RequestAppInfoUpdate( &nAppID, 1, true );
	CSpewCapture spew;
	for ( int cTried = 1; cTried < 3; cTried++ )
	{
		Settle();
		Advance( 15 );
		Settle();
		EXPECT_EQ( Service( "count PICSProductInfoRequest" ), std::to_string( cTried ) );
		EXPECT_FALSE( ui.BHasCallback( AppInfoUpdateComplete_t::k_iCallback ) );
		Advance( 16 );
	}
	EXPECT_EQ( ui.WaitFor< AppInfoUpdateComplete_t >().m_EResult, k_EResultFail );
	Advance( 31 );
	Settle();
	EXPECT_EQ( Service( "count PICSProductInfoRequest" ), "3" );
}

TEST_F( AppInfo, AChangeListThatKeepsFailingDoesNotHoldUpTheInfo )
{
	Service( "on PICSChangesSinceRequest reply PICSChangesSinceResponse hex:12ff" );
	CSpewCapture spew;
	CClient ui = CClient::Global();
	ui.LogOn( "alice" );
	WaitForMessages( "PICSChangesSinceRequest" );
	Settle();

	Advance( 31 );
	ui.WaitFor< LicensesUpdated_t >();
	Advance( 31 );
	WaitForMessages( "PICSChangesSinceRequest", 2 );
}

TEST_F( AppInfo, AChangeListDropsATokenThatIsNoLongerNeeded )
{
	Service( "app 10 token=4711" );
	CClient ui = StartAlice();
	Settle();

	// The change is not newer than the info held.
	Service( "once PICSChangesSinceRequest reply PICSChangesSinceResponse 1=99 5={ 1=10 2=1 3=0 }" );
	Service( "forget" );
	Advance( 601 );
	WaitForMessages( "PICSChangesSinceRequest" );
	Settle();
	OnEngine( [] { EXPECT_EQ( GTavokEngine().GetAppInfoCache().FindAppData( 10 )->GetAccessToken(), 0u ); } );
}

TEST_F( AppInfo, ANewLogonDoesNotWaitForTheLostAnswerOfTheLastOne )
{
	Service( "once PICSProductInfoRequest silence" );
	CClient ui = CClient::Global();
	ui.LogOn( "alice" );
	WaitForMessages( "PICSProductInfoRequest" );
	ui.LogOff();

	const AppId_t nAppID = 10;
	EXPECT_FALSE( AppsOf( ui ).RequestAppInfoUpdate( &nAppID, 1, true ) );
	ui.LogOn( "alice" );
	ui.WaitFor< LicensesUpdated_t >();
	for ( const AppInfoUpdateComplete_t &complete : ui.TakeAll< AppInfoUpdateComplete_t >() )
		EXPECT_EQ( complete.m_EResult, k_EResultOK );
}

TEST_F( AppInfo, ValuesComeFromTheSectionsTheLicensesAndTheUser )
{
	Service( R"(licence alice 100 7=64 8="DE")" );
	Service( R"(app 10 common/multiplayer=1 extended/GuideURL="http://guide" config/launch/0/executable=run)" );
	const CGameID gameIDMod( 10, k_EGameIDTypeMod, 0x80000001 );
	Service( "app 20 common/multiplayer=1 common/gameid=\"" + std::to_string( gameIDMod.ToUint64() ) + '"' );
	CClient ui = StartAlice();
	RefreshApp( ui, 20 );
	ui.User().SetLanguage( "german" );

	const std::tuple< AppId_t, const char *, const char * > rgCases[] = {
		{ 10, "COMMON/Name", "A Game" },
		{ 10, "config/launch/0/executable", "run" },
		{ 10, "config/launch", "[0]" },
		{ 10, "ufs/quota", "[0]" },
		{ 10, "nosuch/name", "[0]" },
		{ 10, NULL, "[0]" },
		{ 10, "subscribed", "1" },
		{ 10, "installed", "0" },
		{ 10, "lv", "1" },
		{ 10, "purchasecountry", "DE" },
		{ 10, "language", "german" },
		{ 10, "appinstalldir", "[0]" },
		{ 20, "subscribed", "[0]" },
		{ 99, "name", "[-1]" },
		{ 0, "name", "[-1]" },
	};
	for ( const auto &[nAppID, pchKey, pchExpected] : rgCases )
		EXPECT_EQ( AppValue( ui, nAppID, pchKey ), pchExpected ) << nAppID << ' ' << ( pchKey ? pchKey : "NULL" );

	char szValue[64];
	EXPECT_EQ( AppsOf( ui ).GetAppData( 10, "name", szValue, 4 ), 7 );
	EXPECT_STREQ( szValue, "A G" );
	EXPECT_TRUE( ui.User().BGetGuideURL( 10, szValue, sizeof( szValue ) ) );
	EXPECT_STREQ( szValue, "http://guide" );

	EXPECT_EQ( AppsOf( ui ).GetInternalAppIDFromGameID( CGameID::FromAppID( 5 ) ), 5u );
	EXPECT_EQ( AppsOf( ui ).GetInternalAppIDFromGameID( gameIDMod ), 20u );
	EXPECT_EQ( AppsOf( ui ).GetInternalAppIDFromGameID( CGameID( 10, k_EGameIDTypeMod, 0x80000002 ) ), 0u );
	AppId_t rgnAppIDs[4] = {};
	EXPECT_EQ( AppsOf( ui ).GetAllOwnedMultiplayerApps( rgnAppIDs, 4 ), 1 );
	EXPECT_EQ( rgnAppIDs[0], 10u );

	uint8 rgubSection[256];
	const int32 cubSection =
		AppsOf( ui ).GetAppDataSection( 10, k_EAppInfoSectionConfig, rgubSection, sizeof( rgubSection ), false );
	EXPECT_STREQ(
		CKeyValuesAutoDelete( KeyValues::CreateFromBinary( rgubSection, cubSection ) )->GetString( "installdir" ), "game" );
	EXPECT_EQ( AppsOf( ui ).GetAppDataSection( 10, k_EAppInfoSectionConfig, rgubSection, 3, false ), cubSection );
	EXPECT_EQ( AppsOf( ui ).GetAppDataSection( 10, k_EAppInfoSectionUFS, rgubSection, 3, false ), 0 );

	CSpewCapture spew;
	RunCommand( "app_info_print 10" );
	EXPECT_THAT( spew.Take(), HasSubstr( "http://guide" ) );
}

TEST_F( AppInfo, TheOlderLibrarySuppliesSectionsThatAreNotHeld )
{
	std::filesystem::create_symlink( BuiltPath( "standins/libtavok.so" ), "libtavok.so" );
	CClient ui = StartAlice();
	EXPECT_TRUE( RefreshApp( ui, 10 ).m_bTavok2CDDBChanged );

	uint8 rgubSection[64];
	const int32 cubSection =
		AppsOf( ui ).GetAppDataSection( 7, k_EAppInfoSectionCommon, rgubSection, sizeof( rgubSection ), false );
	EXPECT_STREQ(
		CKeyValuesAutoDelete( KeyValues::CreateFromBinary( rgubSection, cubSection ) )->GetString( "name" ), "Old Game" );
	EXPECT_EQ( AppsOf( ui ).GetAppDataSection( 8, k_EAppInfoSectionCommon, rgubSection, sizeof( rgubSection ), false ), 0 );
}

TEST_F( AppInfo, OverridesOutlastAnswersAndNeverReachTheCacheFile )
{
	const std::string strFile = BasePath( "config/appinfo_overrides.vdf" );
	WriteWholeFile( strFile, "overrides { 10 { common { name Overridden } } 55 { common { name Local } } }" );
	CClient ui = StartAlice();
	Settle();
	EXPECT_EQ( AppValue( ui, 10, "name" ), "Overridden" );
	EXPECT_EQ( AppValue( ui, 10, "type" ), "game" );
	EXPECT_EQ( AppValue( ui, 55, "name" ), "Local" );
	EXPECT_THAT( ReadWholeFile( BasePath( "appcache/appinfo.vdf" ) ), Not( HasSubstr( "Overridden" ) ) );
	EXPECT_TRUE( AppsOf( ui ).BReloadLocalAppInfoOverrides() );

	std::filesystem::remove( strFile );
	EXPECT_FALSE( AppsOf( ui ).BReloadLocalAppInfoOverrides() );
	EXPECT_EQ( AppValue( ui, 10, "name" ), "A Game" );
	EXPECT_EQ( AppValue( ui, 55, "name" ), "[-1]" );
}

TEST_F( AppInfo, BillingDescribesPackages )
{
	Service( "package 100 apps={ 20 10 } name=Bundle billingtype=3 status=2 value0=7 value2=9 requiresshipping=1" );
	CClient ui = StartAlice();
	IClientBilling &billing = ui.Get( &IClientEngine::GetIClientBilling );

	char rgch[256];
	EXPECT_EQ( billing.GetPackageName( 100, rgch, 7 ), 7 );
	EXPECT_STREQ( rgch, "Bundle" );
	EXPECT_EQ( billing.GetPackageName( 100, rgch, 6 ), 7 );
	EXPECT_STREQ( rgch, "" );
	EXPECT_EQ( billing.GetPackageName( 101, rgch, 7 ), 0 );
	const int32 cubTree = billing.GetPackageExtendedInfo( 100, rgch, sizeof( rgch ), false );
	EXPECT_STREQ( CKeyValuesAutoDelete( KeyValues::CreateFromBinary( rgch, cubTree ) )->GetString( "name" ), "Bundle" );

	uint32 rgun[8] = {};
	bool bShipping = false, bFlag = true;
	const auto BGetInfo = [&]( PackageId_t unPackageID ) {
		return billing.GetPackageInfo(
			unPackageID, &rgun[0], &rgun[1], &rgun[2], &rgun[3], &rgun[4], &rgun[5], &rgun[6], &rgun[7], &bShipping, &bFlag );
	};
	EXPECT_TRUE( BGetInfo( 100 ) );
	EXPECT_THAT( rgun, ElementsAre( 2, 1, 3, 1, 2, 7, 0, 9 ) );
	EXPECT_TRUE( bShipping && !bFlag );

	// Asking about a package has it fetched.
	Service( "package 101" );
	EXPECT_FALSE( BGetInfo( 101 ) );
	WaitUntil( [&] { return BGetInfo( 101 ); } );

	AppId_t rgnIDs[3] = {};
	EXPECT_EQ( billing.GetAppsInPackage( 100, rgnIDs, 3, false, false ), 3u );
	EXPECT_THAT( rgnIDs, ElementsAre( 10, 20, 11 ) );
	EXPECT_EQ( billing.GetAppsInPackage( 100, rgnIDs, 2, false, false ), uint32( -1 ) );
	EXPECT_EQ( billing.GetAppsInPackage( 100, rgnIDs, 2, false, true ), 1u );

	CSpewCapture spew;
	RunCommand( "licenses_print3" );
	const std::string strPrinted = spew.Take();
	EXPECT_THAT( strPrinted, HasSubstr( "License Bundle (100):\n - State   : Active - Created : " ) );
	EXPECT_THAT( strPrinted, HasSubstr( " - Apps    : 10, 20,  (2 in total)\n - Depots   : 11,  (1 in total)\n" ) );
}
}  // namespace
