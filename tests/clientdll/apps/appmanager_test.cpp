// The app manager without its jobs: downloading is off, and an installed app is a record that the test has written.

#include "clientdll/apps/depotcollection.h"
#include "clientdll/content/contentmanifest.h"
#include "public/callbacks/utils.h"
#include "tests/clientdll/apps/appsworld.h"

#include <unistd.h>

namespace fs = std::filesystem;

namespace
{
// The tests treat states as sets of bits. The values compared below make fully installed 4 and
// update required 2, so an installed app is 4 and an outdated one is 6. Uninstalled is 1, a bit of
// its own rather than zero.
constexpr uint32 k_unInstalled = k_EAppStateFullyInstalled;
constexpr uint32 k_unOutdated = k_EAppStateFullyInstalled | k_EAppStateUpdateRequired;

std::string RecordPath( AppId_t nAppID, const std::string &strLibrary = BasePath( "tavokapps" ) )
{
	return strLibrary + "/appmanifest_" + std::to_string( nAppID ) + ".acf";
}

// A record whose depot has the next id after the app's, and the manifest 1100.
std::string RecordText( AppId_t nAppID, uint32 unState, const std::string &strFolder )
{
	// For app 10 and state 6 this gives depot 11 with manifest 1100 and `state 6` in decimal. The
	// folder is in quotes, so a name with spaces stays one value.
	return CUtlStringBuilder(
		R"(AppState { appid %u universe 2 state %u installdir "%s" size 30 depots { %u { manifest 1100 size 40 } } })", nAppID,
		unState, strFolder.c_str(), nAppID + 1 )
		.Get();
}

// Tests write the record before they create a client or add the library that holds it, because
// that is when records are read. The install folder is stored as an absolute path.
void WriteRecord( AppId_t nAppID, uint32 unState = k_unInstalled, const std::string &strFolder = "game" )
{
	WriteWholeFile( RecordPath( nAppID ), RecordText( nAppID, unState, BasePath( "tavokapps/common/" + strFolder ) ) );
}

std::string InstallDir( const CClient &client, AppId_t nAppID )
{
	// The buffer starts as zeros, so a call that writes nothing gives an empty string here. Tests
	// use that to see that an app has no folder.
	char szPath[1024] = {};
	AppManagerOf( client ).GetAppInstallDir( nAppID, szPath, sizeof( szPath ) );
	return szPath;
}

bool BSetConfig( const CClient &client, AppId_t nAppID, const char *pchKey, const char *pchValue )
{
	// SetAppConfig takes binary KeyValues with an explicit length, so the pair is serialized first
	// and TellPut gives the number of bytes written.
	CUtlBuffer buf;
	KeyValues( "config", pchKey, pchValue ).WriteAsBinary( buf );
	return AppManagerOf( client ).SetAppConfig( nAppID, static_cast< const uint8 * >( buf.Base() ), buf.TellPut(), false );
}

void OnApp( AppId_t nAppID, const std::function< void( CTavokClientApp & ) > &fn )
{
	// The application is dereferenced without a check, so a caller must first make sure that the
	// manager knows the app, through a record or an install.
	OnEngine( [&] { fn( *GTavokEngine().GetApplicationManager().GetApplication( nAppID ) ); } );
}

// "11:1100 12:1200", or "none".
std::string TargetBuild( AppId_t nAppID )
{
	// Every entry starts with a space, and so does `none`, because the last line cuts off the
	// first character. The cut relies on a successful build that lists at least one depot: substr(
	// 1 ) throws on an empty string.
	std::string strBuild;
	OnUser( [&]( CUser &user ) {
		// The pointer is null for an app that the manager does not hold, such as 99 in one test.
		// The build is then asked for without a user config.
		const CTavokClientApp *pApp = GTavokEngine().GetApplicationManager().GetApplication( nAppID );
		CUtlVector< DepotInfo_s > vecDepots;
		if ( !user.GetAppManager().BuildDepotDependency( nAppID, pApp ? pApp->GetUserConfig() : NULL, &vecDepots ) )
			strBuild = " none";
		for ( const DepotInfo_s &depot : vecDepots )
			strBuild += CUtlStringBuilder( " %u:%llu%s", depot.m_unDepotID, depot.m_gidManifest, depot.m_bLocal ? "L" : "" );
	} );
	return strBuild.substr( 1 );
}

// Returns 0 when no app is due, which the tests use to tell an idle schedule from a waiting one.
AppId_t NextToUpdate()
{
	AppId_t nAppID = 0;
	OnUser( [&]( CUser &user ) { nAppID = user.GetAppManager().GetNextAppToUpdate(); } );
	return nAppID;
}

class AppManager : public CAppsWorld
{};

TEST_F( AppManager, InstallingMakesARecordThatOutlastsTheProcess )
{
	Service( "app 20" );
	Service( "package 100 apps={ 10 20 }" );
	// The first half runs in a process of its own. What the second half finds can therefore come
	// only from what was saved, not from memory.
	RunHostProcess( [] {
		CClient ui = StartAlice();
		IClientAppManager &manager = AppManagerOf( ui );
		EXPECT_TRUE( BSetConfig( ui, 10, "language", "a \"quoted\" \\ value" ) );
		EXPECT_EQ( manager.GetAppInstallState( 10 ), k_EAppStateUninstalled );
		EXPECT_EQ( manager.GetNumInstalledApps(), 0u );

		// The three calls differ in one point at a time: an app without configuration, a base
		// folder index that does not exist, and a valid request. The valid one moves app 10 from
		// state 1 to 2, since nothing has been downloaded yet.
		EXPECT_EQ( manager.InstallApp( 99, "x", 0, false ), k_EAppUpdateErrorMissingConfiguration );
		EXPECT_EQ( manager.InstallApp( 10, NULL, 1, false ), k_EAppUpdateErrorInvalidInstallPath );
		EXPECT_EQ( manager.InstallApp( 10, NULL, 0, false ), k_EAppUpdateErrorNoError );
		const auto change = ui.WaitFor< AppEventStateChange_t >();
		EXPECT_THAT( ( std::array{ change.m_nAppID, change.m_eOldState, change.m_eNewState } ), ElementsAre( 10, 1, 2 ) );
		// Installing an app again succeeds but does not move it: the second process still finds
		// the folder `game`, not `elsewhere`.
		EXPECT_EQ( manager.InstallApp( 10, "elsewhere", 0, false ), k_EAppUpdateErrorNoError );

		// A folder name must be one plain path component. `GAME` is refused for another reason: it
		// differs only in case from the folder that app 10 already has.
		for ( const char *pchName : { "", ".", "..", "../out", "a\\b", "/tmp", "GAME" } )
			EXPECT_EQ( manager.InstallApp( 20, pchName, 0, false ), k_EAppUpdateErrorInvalidInstallPath ) << pchName;
		EXPECT_TRUE( manager.SetContentLocked( 10, true ) );
	} );

	CClient ui = StartAlice();
	IClientAppManager &manager = AppManagerOf( ui );
	IClientConfigStore &store = ui.Get( &IClientEngine::GetIClientConfigStore );
	EXPECT_EQ( manager.GetAppInstallState( 10 ), k_EAppStateUpdateRequired | k_EAppStateLocked );
	EXPECT_EQ( InstallDir( ui, 10 ), BasePath( "tavokapps/common/game" ) );
	EXPECT_EQ( AppValue( ui, 10, "appinstalldir" ), InstallDir( ui, 10 ) );
	EXPECT_EQ( AppValue( ui, 10, "language" ), "a \"quoted\" \\ value" );
	EXPECT_EQ( store.GetInt( k_EConfigStoreInstall, "Software\\Zorvo\\Tavok\\Apps\\10\\Installed", -1 ), 1 );
	// Eight bytes cannot hold the path, and the call then reports 0 instead of a shortened length.
	char szShort[8] = "";
	EXPECT_EQ( manager.GetAppInstallDir( 10, szShort, sizeof( szShort ) ), 0u );

	// Uninstalling removes the record and the user's settings, so the language falls back to
	// `english`. It also leaves DisableAutoUpdate at 1 in the install store, which matters when
	// the app later returns with a library.
	OnApp( 10, []( CTavokClientApp &app ) { app.SetUninstalled( k_EAppUpdateErrorMissingManifest ); } );
	EXPECT_EQ( ui.WaitFor< AppEventStateChange_t >().m_eAppError, k_EAppUpdateErrorMissingManifest );
	EXPECT_FALSE( fs::exists( RecordPath( 10 ) ) );
	EXPECT_EQ( AppValue( ui, 10, "language" ), "english" );
	EXPECT_EQ( store.GetInt( k_EConfigStoreInstall, "Software\\Zorvo\\Tavok\\Apps\\10\\DisableAutoUpdate", -1 ), 1 );
}

TEST_F( AppManager, AnAppThatIsNotInstalledRefusesEverything )
{
	CClient ui = StartAlice();
	IClientAppManager &manager = AppManagerOf( ui );
	EXPECT_EQ( manager.UninstallApp( 10, true ), k_EAppUpdateErrorNotInstalled );
	EXPECT_EQ( manager.LaunchApp( 10, 0, "" ), k_EAppUpdateErrorNotInstalled );
	EXPECT_EQ( manager.ConvertFromTavok2( 10, "" ), k_EAppUpdateErrorNotInstalled );

	AppDownloadStats_s stats;
	// The last entry fails because of its data, not because the app is missing, since a config can
	// be set before an install. Its four bytes end before the string `cut` gets its terminating
	// zero.
	const bool rgbResults[] = { manager.ShutdownApp( 10, false ), manager.GetAppSizeOnDisk( 10, NULL, NULL ),
		manager.SetContentLocked( 10, true ), manager.BIsAppUpToDate( 10 ), manager.StartValidatingApp( 10 ),
		manager.MarkContentCorrupt( 10, true ), manager.ChangeAppPriority( 10, k_EAppDownloadPriorityFirst ),
		manager.RemoveAppDependencies( 10 ), manager.GetDownloadStats( &stats ), manager.AddTavok2Update( 10 ),
		manager.RemoveTavok2Update( 10 ), manager.StalledTavok2Update( 10 ), manager.BuildBackup( 10, 1 << 30, "backup" ),
		manager.SetAppConfig( 10, reinterpret_cast< const uint8 * >( "\0cut" ), 4, false ) };
	EXPECT_THAT( rgbResults, testing::Each( false ) );

	// The total starts at 5 to show that GetUpdateInfo clears the structure even when there is no
	// update to describe.
	AppUpdateProgress_s progress = { .m_cbDownloadTotal = 5 };
	EXPECT_EQ( manager.GetUpdateInfo( 10, &progress ), k_EAppStateUninstalled );
	EXPECT_EQ( uint64( progress.m_cbDownloadTotal ), 0u );
	EXPECT_EQ( manager.GetDownloadingAppID(), 0u );
	EXPECT_EQ( InstallDir( ui, 10 ), "" );
}

TEST_F( AppManager, RecordsAreSettledOrPassedOverWhenTheyAreRead )
{
	// Reading drops the bits of work that died with the process. In the third row, 0x400506 loses
	// 0x400000, 0x100 and 0x400 and gains 0x80 for corrupt files, which leaves 0x086. The fourth
	// row lacks the installed bit 4, so there is nothing to check and only 0x002 stays. In the
	// last two rows, bit 1 wins over bit 4, and an empty state counts as uninstalled.
	const std::pair< uint32, uint32 > rgStates[] = {
		{ 0x000044, 0x004 },  // the game was running
		{ 0x300506, 0x406 },  // downloading resumes
		{ 0x400506, 0x086 },  // a commit was cut off: check all files, and start afresh
		{ 0x400502, 0x002 },  // the same in a first install
		{ 0x020104, 0x004 },  // a validation was cut off; the wish for it is kept apart
		{ 0x000804, 0x204 },  // an uninstall was cut off
		{ 0x000005, 0x001 },
		{ 0x000000, 0x001 },
	};
	for ( AppId_t nAppID = 100; const auto &[unStored, unExpected] : rgStates )
		WriteRecord( nAppID++, unStored );
	// These records break one rule at a time: the file name and the app id disagree, the text is
	// cut off, the universe differs, and the folder name is `..`. The record of 205 is accepted,
	// but only the last part of `/etc` is used, below the library's own common folder.
	WriteWholeFile( RecordPath( 200 ), RecordText( 201, 4, "other" ) );
	WriteWholeFile( RecordPath( 202 ), RecordText( 202, 4, "cut" ).substr( 0, 70 ) );
	WriteWholeFile( RecordPath( 203 ), "AppState { appid 203 universe 1 state 4 installdir public }" );
	WriteWholeFile( RecordPath( 204 ), RecordText( 204, 4, "/home/.." ) );
	WriteWholeFile( RecordPath( 205 ), RecordText( 205, 4, "/etc" ) );

	CSpewCapture spew;
	CClient ui = CClient::Global();
	// This loop must count up from 100 over the same table as the writing loop, or the ids and the
	// expected states no longer match.
	for ( AppId_t nAppID = 100; const auto &[unStored, unExpected] : rgStates )
		EXPECT_EQ( AppManagerOf( ui ).GetAppInstallState( nAppID++ ), unExpected ) << std::hex << unStored;

	AppId_t rgnAppIDs[8] = {};
	// Apps 106 and 107 settled as uninstalled, so six of the eight table rows remain, and 205
	// makes seven. The eighth slot keeps its zero.
	EXPECT_EQ( AppManagerOf( ui ).GetInstalledApps( rgnAppIDs, 8 ), 7u );
	EXPECT_THAT( rgnAppIDs, ElementsAre( 100, 101, 102, 103, 104, 105, 205, 0 ) );
	EXPECT_EQ( InstallDir( ui, 205 ), BasePath( "tavokapps/common/etc" ) );
	RunCommand( "app_status" );
	EXPECT_THAT( spew.Take(), HasSubstr( "AppID 102 (appid_102): Update Required, Fully Installed, Files Corrupt\n" ) );
}

TEST_F( AppManager, ACommitIsOnDiskAtOnceAndIsSettledWhenItsJobGoes )
{
	WriteRecord( 10, k_unOutdated | k_EAppStateUpdateStarted );
	CClient ui = CClient::Global();
	OnApp( 10, []( CTavokClientApp &app ) {
		// The first argument sets bits and the second clears them. Neither setting the uninstalled
		// bit nor clearing the whole state gets through, so the app stays at 0x406. Uninstalling
		// goes through SetUninstalled instead.
		app.ModifyStateFlags( k_EAppStateUninstalled, 0 );
		app.ModifyStateFlags( 0, app.GetState() );
		EXPECT_EQ( app.GetState(), 0x406u );

		// 0x406 with 0x100 and 0x400000 is 0x400506, which the record must hold in decimal as
		// 4195590 as soon as the call returns. If the process dies during the commit, the next
		// reading can then tell that files may be half replaced.
		app.ModifyStateFlags( k_EAppStateUpdateRunning | k_EAppStateCommitting, 0 );
		EXPECT_THAT( ReadWholeFile( RecordPath( 10 ) ), HasSubstr( std::to_string( 0x400506 ) ) );
		// Settling in memory gives the same 0x086 that reading such a record gives, so a job that
		// vanishes and a process that vanishes end alike.
		app.SettleState();
		EXPECT_EQ( app.GetState(), k_unOutdated | k_EAppStateFilesCorrupt );
	} );
	EXPECT_EQ( ui.TakeAll< AppEventStateChange_t >().size(), 1u );
}

TEST_F( AppManager, AnInstalledAppFollowsItsBranchButOnlyWithCompleteLicenses )
{
	WriteRecord( 10 );
	Service( R"(app 10 depots/11/manifests={ public="1101" old="1100" })" );
	// The first product info request is held back, and later ones are answered as usual. This
	// opens a window in which the user is logged on but the licenses cannot yet be judged, and the
	// app must not change its state there.
	Service( "once PICSProductInfoRequest hold; usual" );
	CClient ui = CClient::Global();
	IClientAppManager &manager = AppManagerOf( ui );
	manager.SetDownloadingEnabled( false );
	ui.LogOn( "alice" );
	WaitForMessages( "PICSProductInfoRequest" );
	EXPECT_TRUE( manager.BIsAppUpToDate( 10 ) );

	Service( "release PICSProductInfoRequest" );
	ui.WaitFor< LicensesUpdated_t >();
	// The record has manifest 1100 and the public branch now names 1101, so the app turns from 4
	// to 6.
	EXPECT_EQ( ui.WaitFor< AppEventStateChange_t >().m_eNewState, k_unOutdated );
	EXPECT_FALSE( manager.BIsAppUpToDate( 10 ) );

	// A host would take a callback with this state for the end of an update.
	BSetConfig( ui, 10, "BetaKey", "OLD" );
	EXPECT_TRUE( manager.BIsAppUpToDate( 10 ) );
	EXPECT_THAT( ui.TakeAll< AppEventStateChange_t >(), IsEmpty() );

	// Choosing the public branch by name leaves no BetaKey value behind: the length is 0. The
	// build is 1101 again, so the app is outdated once more.
	BSetConfig( ui, 10, "BetaKey", "Public" );
	char szValue[8];
	EXPECT_EQ( manager.GetAppConfigValue( 10, "BetaKey", szValue, sizeof( szValue ) ), 0 );
	EXPECT_EQ( manager.GetAppInstallState( 10 ), k_unOutdated );

	// The branch returns to the manifest that is on disk, and the update requirement goes away
	// without a download.
	Service( R"(app 10 depots/11/manifests/public="1100")" );
	RefreshApp( ui, 10 );
	EXPECT_EQ( manager.GetAppInstallState( 10 ), k_unInstalled );

	// Without the license no depot is left. That must not look like a build that removes every file.
	Service( "revoke alice 100" );
	ui.WaitFor< LicensesUpdated_t >();
	EXPECT_EQ( manager.GetAppInstallState( 10 ), k_unInstalled );
	EXPECT_FALSE( manager.BIsAppUpToDate( 10 ) );
}

TEST_F( AppManager, AnAppWaitsForTheAccountThatOwnsIt )
{
	// Bob has another game that shares a depot with this one. A build of that depot alone would delete the others.
	Service( "account bob" );
	Service( R"(app 10 depots/99/manifests/public="9900")" );
	Service( "app 98" );
	Service( "package 200 apps={ 98 } depots={ 99 }" );
	Service( "licence bob 200" );
	// The corrupt flag makes the app due although its manifest is current, so the schedule depends
	// on the account alone in the steps below.
	WriteRecord( 10, k_unInstalled | k_EAppStateFilesCorrupt );
	CClient ui = StartAlice();
	AppManagerOf( ui ).ChangeAppPriority( 10, k_EAppDownloadPriorityFirst );
	EXPECT_EQ( NextToUpdate(), 10u );

	// For bob the next app is 0 and the build is `none`, although he owns depot 99, because he
	// does not own app 10. With alice the same record becomes due again, with depot 11 alone.
	const std::pair< const char *, AppId_t > rgLogons[] = { { "bob", 0 }, { "alice", 10 } };
	for ( const auto &[pchAccount, nExpected] : rgLogons )
	{
		ui.LogOff();
		ui.LogOn( pchAccount );
		ui.WaitFor< LicensesUpdated_t >();
		Advance( 1 );
		EXPECT_EQ( NextToUpdate(), nExpected ) << pchAccount;
		EXPECT_EQ( TargetBuild( 10 ), nExpected ? "11:1100" : "none" ) << pchAccount;
	}
}

TEST_F( AppManager, ANewBuildIsNoticedWhenAnotherUserFetchesTheInfo )
{
	WriteRecord( 10 );
	Service( "package 900001 apps={ 900001 }" );
	// The order of these two clients matters. If alice came first, she would fetch the info
	// herself, and the case of a build noticed through another user's fetch would go untested.
	CClient anonymous = CClient::Local( k_EAccountTypeAnonUser );  // its frames come first, so it runs the jobs
	CClient alice = CClient::Local();
	anonymous.LogOnAnonymously();
	AppManagerOf( anonymous ).SetDownloadingEnabled( false );
	AppManagerOf( alice ).SetDownloadingEnabled( false );
	alice.LogOn( "alice" );
	alice.WaitFor< LicensesUpdated_t >();
	// The first fetches must be finished before the branch changes. Otherwise they could already
	// bring 1101, and the later refresh would have nothing new to find.
	Settle();

	Service( R"(app 10 depots/11/manifests/public="1101")" );
	Advance( 601 );
	EXPECT_EQ( alice.WaitFor< AppEventStateChange_t >().m_eNewState, k_unOutdated );
}

TEST_F( AppManager, AnAppThatComesWithItsLibraryIsListedInTheStoreAndUpdated )
{
	Service( R"(app 10 depots/11/manifests/public="1101")" );
	CClient ui = StartAlice();
	IClientAppManager &manager = AppManagerOf( ui );
	IClientConfigStore &store = ui.Get( &IClientEngine::GetIClientConfigStore );
	// The second pass starts from what the uninstall left in the store, including
	// DisableAutoUpdate at 1. The returning app must still be updated, so that leftover must not
	// count as the user's choice.
	for ( const char *pchTime : { "new here", "after an uninstall" } )
	{
		SCOPED_TRACE( pchTime );
		// The record is written again in each pass because SetUninstalled deletes it. Its manifest
		// 1100 is behind the public 1101, which makes the app due.
		WriteWholeFile( RecordPath( 10, HomePath( "disk/tavokapps" ) ), RecordText( 10, k_unInstalled, "game" ) );
		EXPECT_EQ( manager.AddInstallBaseFolder( HomePath( "disk" ).c_str() ), 1 );
		EXPECT_EQ( store.GetInt( k_EConfigStoreInstall, "Software\\Zorvo\\Tavok\\Apps\\10\\Installed", -1 ), 1 );
		Advance( 1 );
		EXPECT_EQ( NextToUpdate(), 10u );

		// The app has to go first: a base folder that still holds an app refuses to be removed.
		OnApp( 10, []( CTavokClientApp &app ) { app.SetUninstalled( k_EAppUpdateErrorNoError ); } );
		EXPECT_TRUE( manager.RemoveInstallBaseFolder( 1 ) );
		Advance( 1 );
		EXPECT_EQ( NextToUpdate(), 0u );
	}
}

// An operator's image of a server can hold a game and this setting.
TEST_F( AppManager, AutomaticUpdatesThatAreTurnedOffStayOffWhenTheAppComesWithItsLibrary )
{
	CClient ui = StartAlice();
	// The setting is stored before the library is added and without an earlier uninstall. That is
	// the difference from the test above, where the value 1 was left by SetUninstalled and is
	// overridden.
	ui.Get( &IClientEngine::GetIClientConfigStore )
		.SetInt( k_EConfigStoreInstall, "Software\\Zorvo\\Tavok\\Apps\\10\\DisableAutoUpdate", 1 );
	WriteWholeFile( RecordPath( 10, HomePath( "disk/tavokapps" ) ), RecordText( 10, k_unInstalled, "game" ) );
	EXPECT_EQ( AppManagerOf( ui ).AddInstallBaseFolder( HomePath( "disk" ).c_str() ), 1 );
	// Marking the files corrupt succeeds and would normally make the app due, so the 0 below comes
	// from the setting and not from a lack of work.
	EXPECT_TRUE( AppManagerOf( ui ).MarkContentCorrupt( 10, false ) );
	Advance( 1 );
	EXPECT_EQ( NextToUpdate(), 0u );
}

TEST_F( AppManager, ABuildHasTheOwnedDepotsThatSuitTheMachine )
{
	// Each depot tests one filter. Depot 12 is for another system, 13 needs German, 14 is marked
	// NoContentDLC, 15 is missing from the package, and 16 has no public manifest. That leaves 11
	// by default. The manifest of 13 is 2^64 - 2, which would be damaged by a signed or 32-bit
	// conversion.
	Service( R"(app 10 depots={ 11={ manifests={ beta="1101" local="1102" broken="11x" } })"
			 R"( 12={ config={ oslist="windows" } manifests={ public="1200" } })"
			 R"( 13={ config={ oslist="macos,linux" language=german } manifests={ public="18446744073709551614" } })"
			 R"( 14={ NoContentDLC=1 manifests={ public="1400" } } 15={ manifests={ public="1500" } })"
			 R"( 16={ manifests={ beta="1601" } } branches={ beta={ buildid=2 } } })" );
	Service( "package 100 depots={ 11 12 13 14 16 }" );
	CClient ui = StartAlice();
	EXPECT_EQ( TargetBuild( 10 ), "11:1100" );
	EXPECT_EQ( TargetBuild( 99 ), "none" );

	BSetConfig( ui, 10, "language", "german" );
	// A depot without a manifest for the chosen branch uses its public one, as 13 does under
	// `beta`, while 16 appears there only. An unknown branch falls back completely. `11x` is not a
	// number, and it fails the whole build instead of dropping depot 11 or falling back.
	const std::pair< const char *, const char * > rgBranches[] = {
		{ "beta", "11:1101 13:18446744073709551614 16:1601" },
		{ "nosuch", "11:1100 13:18446744073709551614" },
		{ "broken", "none" },
		{ "local", "11:1100 13:18446744073709551614" },
	};
	for ( const auto &[pchBranch, pchExpected] : rgBranches )
	{
		BSetConfig( ui, 10, "BetaKey", pchBranch );
		EXPECT_EQ( TargetBuild( 10 ), pchExpected ) << pchBranch;
	}

	EXPECT_FALSE( AppManagerOf( ui ).BHasLocalContentServer() );
	// BetaKey is still `local` from the last row, which gave 1100 while no content server was set.
	// With one set, depot 11 takes its local manifest 1102 and is marked `L`, and depot 13 keeps
	// its public manifest.
	OnEngine( [] { static_cast< ConVar * >( FindConCommandBase( "@LocalContentServer" ) )->SetValue( "127.0.0.1" ); } );
	EXPECT_TRUE( AppManagerOf( ui ).BHasLocalContentServer() );
	EXPECT_EQ( TargetBuild( 10 ), "11:1102L 13:18446744073709551614" );
}

TEST_F( AppManager, AProtectedBranchNeedsItsPassword )
{
	WriteWholeFile( HomePath( "build/file" ), "content" );
	// Publishing returns the id of the new manifest, which the build is compared with once the
	// password is known.
	const std::string strBeta = Service( "publish 10 " + HomePath( "build" ) + " owner=alice branch=beta password=sesame" );
	Service( "publish 10 " + HomePath( "build" ) + " owner=alice branch=staff password=staffonly" );
	Service( "beta-password 10 staff staffonly" );
	Service( R"(beta-password 10 "..\\x" evil)" );
	CClient ui = StartAlice();
	IClientAppManager &manager = AppManagerOf( ui );
	BSetConfig( ui, 10, "BetaKey", "beta" );
	// Without the password the build fails as a whole. It does not fall back to the public branch,
	// as an unknown branch name would.
	EXPECT_EQ( TargetBuild( 10 ), "none" );

	// A wrong password, a null one and the public branch are all refused, and none of them leaves
	// a cached entry. Branch names ignore case, so caching for `BETA` opens `beta`.
	EXPECT_FALSE( manager.BCacheBetaPassword( 10, "beta", "wrong" ) );
	EXPECT_FALSE( manager.BCacheBetaPassword( 10, "beta", NULL ) );
	EXPECT_FALSE( manager.BCacheBetaPassword( 10, "public", "sesame" ) );
	EXPECT_FALSE( manager.BIsCachedBetaPasswordValid( 10, "beta" ) );
	EXPECT_TRUE( manager.BCacheBetaPassword( 10, "BETA", "sesame" ) );
	EXPECT_TRUE( manager.BIsCachedBetaPasswordValid( 10, "beta" ) );
	EXPECT_EQ( TargetBuild( 10 ), "11:" + strBeta );

	// The passwords arrive later, with the callback. One of them belongs to a branch name with a
	// backslash, the character that separates keys in store paths. The saved config must not gain
	// a key `..` from it.
	EXPECT_TRUE( manager.BRequestBetaPasswords( 10 ) );
	EXPECT_EQ( ui.WaitFor< AppBetaPasswordsReceived_t >().m_nAppID, 10u );
	EXPECT_TRUE( manager.BIsCachedBetaPasswordValid( 10, "staff" ) );
	// The client is released before the file is read, so the check sees the config as it stands
	// after shutdown. The branch name `staff` is in it, but the text `sesame` is not.
	ui.Release();
	const std::string strConfig = ReadWholeFile( BasePath( "config/config.vdf" ) );
	EXPECT_THAT(
		strConfig, testing::AllOf( HasSubstr( "\"staff\"" ), Not( HasSubstr( "sesame" ) ), Not( HasSubstr( "\"..\"" ) ) ) );
}

TEST_F( AppManager, TheScheduleFollowsPrioritiesStatesAndDelays )
{
	for ( AppId_t nAppID : { 20, 30, 40 } )
		WriteRecord( nAppID, k_unInstalled, std::to_string( nAppID ) );
	Service( "package 100 apps={ 10 20 30 40 }" );
	CClient ui = StartAlice();
	IClientAppManager &manager = AppManagerOf( ui );
	EXPECT_FALSE( manager.BIsDownloadingEnabled() );
	ui.Get( &IClientEngine::GetIClientConfigStore )
		.SetInt( k_EConfigStoreInstall, "Software\\Zorvo\\Tavok\\Apps\\20\\DisableAutoUpdate", 1 );
	// The second argument chooses the flag: true marks files as missing, false as corrupt. App 20
	// has automatic updates off, so only 30 becomes due.
	manager.MarkContentCorrupt( 20, true );
	manager.MarkContentCorrupt( 30, false );
	EXPECT_EQ( manager.GetAppInstallState( 20 ), k_unInstalled | k_EAppStateFilesMissing );
	EXPECT_EQ( manager.GetAppInstallState( 30 ), k_unInstalled | k_EAppStateFilesCorrupt );
	Advance( 1 );
	EXPECT_EQ( NextToUpdate(), 30u );

	// Older callbacks are dropped first, so the emptiness check below speaks only of the
	// validation request.
	ui.TakeCallbackIDs();
	EXPECT_TRUE( manager.StartValidatingApp( 40 ) );
	EXPECT_EQ( NextToUpdate(), 40u );
	EXPECT_THAT( ui.TakeAll< AppEventStateChange_t >(), IsEmpty() );

	// The last column is the head of the queue after the step. An explicit priority brings in app
	// 20 although its automatic updates are off. Moving the head up changes nothing, and pausing
	// 30 takes it out, which leaves 20 before 40.
	const std::tuple< AppId_t, EAppDownloadPriority, AppId_t > rgSteps[] = {
		{ 20, k_EAppDownloadPriorityFirst, 20 },  // 20 40 30
		{ 20, k_EAppDownloadPriorityUp, 20 },
		{ 20, k_EAppDownloadPriorityDown, 40 },  // 40 20 30
		{ 30, k_EAppDownloadPriorityUp, 40 },    // 40 30 20
		{ 40, k_EAppDownloadPriorityLast, 30 },  // 30 20 40
		{ 30, k_EAppDownloadPriorityPaused, 20 },
	};
	for ( const auto &[nAppID, ePriority, nExpected] : rgSteps )
	{
		EXPECT_TRUE( manager.ChangeAppPriority( nAppID, ePriority ) );
		EXPECT_EQ( NextToUpdate(), nExpected ) << nAppID << ' ' << ePriority;
	}
	EXPECT_TRUE( ui.WaitFor< AppEventStateChange_t >().m_eNewState & k_EAppStateUpdatePaused );

	// Now all three are blocked for different reasons: 20 waits for 300 seconds, 40 is locked and
	// 30 is paused. After 301 seconds only 20 is free again.
	OnApp( 20, []( CTavokClientApp &app ) { app.SetNextUpdateAttempt( 300 ); } );
	manager.SetContentLocked( 40, true );
	EXPECT_FALSE( manager.StartValidatingApp( 40 ) );
	EXPECT_EQ( NextToUpdate(), 0u );
	Advance( 301 );
	EXPECT_EQ( NextToUpdate(), 20u );

	ui.TakeCallbackIDs();
	// Giving a paused app the first place also lifts its pause, and no state callback is sent for
	// that.
	manager.ChangeAppPriority( 30, k_EAppDownloadPriorityFirst );
	EXPECT_EQ( NextToUpdate(), 30u );
	EXPECT_THAT( ui.TakeAll< AppEventStateChange_t >(), IsEmpty() );
	// App 10 has no record yet. Restoring it is a request by the user, so it goes ahead of 30.
	EXPECT_EQ( manager.RestoreApp( 10, 0, "backup" ), k_EAppUpdateErrorNoError );
	EXPECT_EQ( NextToUpdate(), 10u );
}

TEST_F( AppManager, ARepeatedFailureWithoutProgressIsReportedOnce )
{
	CClient ui = CClient::Global();
	// The rows build on each other. Error 7 is reported, its repeat with 0 bytes is not, and one
	// downloaded byte makes it count again. A different error is reported at once, and success,
	// error 0, is reported even when it repeats.
	const std::tuple< int, uint64, bool > rgResults[] = { { 7, 0, true }, { 7, 0, false }, { 7, 1, true }, { 6, 0, true },
		{ 0, 0, true }, { 0, 0, true } };
	OnUser( [&]( CUser &user ) {
		for ( const auto &[nError, cubDownloaded, bExpected] : rgResults )
			EXPECT_EQ(
				user.GetAppManager().BShouldReportUpdateResult( 10, EAppUpdateError( nError ), cubDownloaded ), bExpected );
	} );
}

TEST_F( AppManager, DlcIsInstalledWhenItIsOwnedAndItsDepotsAreMounted )
{
	// The record of app 10 mounts depot 11, which belongs to DLC 21, but not depot 12, which
	// belongs to 22. App 23 is listed without being owned. The uneven spaces in the list must not
	// disturb the count of 3.
	Service( R"(app 10 extended/dlc="21, 22,23" depots={ 11={ dlcappid=21 })"
			 R"( 12={ dlcappid=22 AllowAddRemoveWhileRunning=1 manifests={ public="1200" } } })" );
	Service( "app 21 common={ name=Maps parent=10 }" );
	Service( "app 22 common={ releasestate=prerelease parent=10 }" );
	Service( "package 100 apps={ 10 21 22 } depots={ 11 12 }" );
	WriteRecord( 10 );
	WriteRecord( 21, k_unInstalled, "maps" );
	CClient ui = StartAlice();
	IClientApps &apps = AppsOf( ui );
	EXPECT_EQ( apps.GetDLCCount( 10 ), 3 );

	AppId_t nDLC = 0;
	bool bAvailable = false;
	char szName[8];
	EXPECT_TRUE( apps.BGetDLCDataByIndex( 10, 0, &nDLC, &bAvailable, szName, sizeof( szName ) ) );
	EXPECT_TRUE( nDLC == 21 && bAvailable );
	// The buffer was not initialized, so comparing all eight bytes shows that the rest after
	// `Maps` is filled with zeros.
	EXPECT_THAT( szName, ElementsAre( 'M', 'a', 'p', 's', 0, 0, 0, 0 ) );
	EXPECT_TRUE( apps.BGetDLCDataByIndex( 10, 1, &nDLC, &bAvailable, szName, sizeof( szName ) ) );
	EXPECT_TRUE( nDLC == 22 && !bAvailable );
	EXPECT_FALSE( apps.BGetDLCDataByIndex( 10, 3, &nDLC, &bAvailable, szName, sizeof( szName ) ) );

	EXPECT_TRUE( apps.BIsDlcInstalled( 10, 21 ) );
	EXPECT_FALSE( AppManagerOf( ui ).IsAppDlcInstalled( 10, 22 ) );
	EXPECT_FALSE( apps.BIsDlcInstalled( 10, 23 ) );
	EXPECT_EQ( AppManagerOf( ui ).GetAppDependency( 22 ), 10u );
	EXPECT_EQ( AppManagerOf( ui ).GetDependentApps( 10, &nDLC, 1 ), 1u );
	EXPECT_EQ( nDLC, 21u );

	// The missing depot may be added while the game runs. A new manifest for the other may not.
	OnUser( []( CUser &user ) { user.GetAppManager().SetAppRunning( 10, true ); } );
	Advance( 1 );
	AppManagerOf( ui ).ChangeAppPriority( 10, k_EAppDownloadPriorityFirst );
	EXPECT_EQ( NextToUpdate(), 10u );
	// In the first change depot 12 may no longer be added to a running game. In the second it may,
	// but depot 11 moves from 1100 to 1101, and that one change holds back the whole update.
	for ( std::string strChange :
		{ "12/AllowAddRemoveWhileRunning=0", "12/AllowAddRemoveWhileRunning=1 depots/11/manifests/public=1101" } )
	{
		Service( "app 10 depots/" + strChange );
		RefreshApp( ui, 10 );
		EXPECT_EQ( NextToUpdate(), 0u ) << strChange;
	}
}

// The library may come from a disk where letter case does not count.
TEST_F( AppManager, ALaunchedGameRunsInItsFolderAndMarksTheApp )
{
	// The folder on disk and the record differ in case. The space, the quote and the dollar sign
	// would each change the command if the path went through a shell unquoted.
	const std::string strFolder = BasePath( "tavokapps/common/It's $X" );
	WriteRecord( 10, k_unInstalled, "it's $x" );
	WriteRecord( 20, k_unOutdated, "outdated" );
	// The script writes under a temporary name and then renames it, so the test cannot read a
	// half-written `out`. It runs until `out` is deleted, which lets the test decide when the game
	// ends.
	WriteWholeFile(
		strFolder + "/bin/run", "#!/bin/sh\necho \"$@\" > out.tmp; mv out.tmp out; while [ -e out ]; do sleep 0.05; done\n" );
	fs::permissions( strFolder + "/bin/run", fs::perms::owner_all );
	fs::create_symlink( "/bin/true", strFolder + "/link" );
	Service( R"(app 10 extended/DisableOverlay=1 config/launch={ 0={ executable="Bin/Run" arguments="-a" workingdir=bin })"
			 R"( 1={ executable="/bin/true" } 2={ executable=link } 3={ executable=bin } 4={ executable=missing } })" );
	CClient ui = StartAlice();
	IClientAppManager &manager = AppManagerOf( ui );
	// Entries 1 to 4 are an absolute path, a link that leads out of the folder, a directory and a
	// missing file. Entry 5 does not exist. The answer is the same for all of them, so nothing
	// outside the app's folder is started.
	for ( uint32 iEntry = 1; iEntry <= 5; iEntry++ )
		EXPECT_EQ( manager.LaunchApp( 10, iEntry, NULL ), k_EAppUpdateErrorMissingExecutable ) << iEntry;
	EXPECT_EQ( manager.LaunchApp( 20, 0, NULL ), k_EAppUpdateErrorUpdateRequired );

	EXPECT_EQ( manager.LaunchApp( 10, 0, "-b" ), k_EAppUpdateErrorNoError );
	WaitUntil( [&] { return fs::exists( strFolder + "/bin/out" ); } );
	// The arguments of the launch entry come before those of the caller. The file lies in `bin`
	// because the working directory is taken relative to the install folder.
	EXPECT_EQ( ReadWholeFile( strFolder + "/bin/out" ), "-a -b\n" );
	EXPECT_EQ( manager.GetAppInstallState( 10 ), k_unInstalled | k_EAppStateAppRunning );
	EXPECT_EQ( manager.LaunchApp( 10, 0, NULL ), k_EAppUpdateErrorAppRunning );
	EXPECT_EQ( manager.UninstallApp( 10, true ), k_EAppUpdateErrorAppRunning );

	fs::remove( strFolder + "/bin/out" );
	WaitUntil( [&] { return manager.GetAppInstallState( 10 ) == k_unInstalled; } );

	// This is the second way in which an app counts as running: a process that was not launched
	// here attaches and names the app for its pipe. It stays until the shutdown callback that
	// ShutdownApp causes.
	CHostProcess game( [] {
		CClient client = CClient::Attach( 10 );
		client.Utils().SetAppIDForCurrentPipe( 10, true );
		TellParent( "attached" );
		client.WaitFor< TavokShutdown_t >();
	} );
	// Waiting for the message ensures that the app id has been set before the state is checked.
	game.Hear();
	EXPECT_EQ( manager.GetAppInstallState( 10 ), k_unInstalled | k_EAppStateAppRunning );
	EXPECT_EQ( manager.UninstallApp( 10, true ), k_EAppUpdateErrorAppRunning );
	EXPECT_TRUE( manager.ShutdownApp( 10, false ) );
	game.Join();
	WaitUntil( [&] { return manager.GetAppInstallState( 10 ) == k_unInstalled; } );
}

TEST_F( AppManager, AnInstallScriptInsideTheAppGoesToTheOutsideService )
{
	fs::create_symlink( BuiltPath( "standins/tavokservice.so" ), "tavokservice.so" );
	WriteRecord( 10 );
	WriteRecord( 20, k_unInstalled, "other" );
	WriteWholeFile( BasePath( "tavokapps/common/game/script.vdf" ), "AB" );
	Service( R"(app 10 install/InstallScript="script.vdf")" );
	// This path climbs out of app 20's folder into that of app 10. The file exists, so a refusal
	// can only be due to where it lies.
	Service( R"(app 20 install/InstallScript="../game/script.vdf")" );
	Service( "package 100 apps={ 10 20 }" );
	CClient ui = StartAlice();

	// With a count of 2 the list is 99 and 10, and the app that is not installed does no harm. A
	// count of 3 adds app 20, and its outside path makes the call fail. In the recorded call, 41
	// 42 00 is the script text `AB` with a zero byte added.
	const AppId_t rgnAppIDs[] = { 99, 10, 20 };
	EXPECT_TRUE( ui.User().RunInstallScript( rgnAppIDs, 2, "", "", false ) );
	EXPECT_THAT( ReadWholeFile( "tavokservice_calls.txt" ), testing::ContainsRegex( "1 41 .*414200" ) );
	EXPECT_FALSE( ui.User().RunInstallScript( rgnAppIDs, 3, "", "", false ) );
}

TEST_F( AppManager, BaseFoldersAreKeptAndHoldTheirApps )
{
	RunHostProcess( [] {
		CClient ui = StartAlice();
		IClientAppManager &manager = AppManagerOf( ui );
		WriteWholeFile( HomePath( "file" ), "" );
		EXPECT_EQ( manager.AddInstallBaseFolder( "first" ), 1 );
		EXPECT_EQ( manager.AddInstallBaseFolder( "second/" ), 2 );
		// `./first/` is the folder already added, written differently, so paths are compared after
		// they are normalized. A regular file and an empty path are refused too.
		for ( const char *pchPath : { "./first/", "client", "file", "" } )
			EXPECT_EQ( manager.AddInstallBaseFolder( pchPath ), -1 ) << pchPath;
		EXPECT_EQ( manager.InstallApp( 10, NULL, 2, false ), k_EAppUpdateErrorNoError );
		// Index 0 is the main library, 2 holds app 10, and -1 and 3 are out of range. Folder 1 is
		// empty, so it can go, and the second folder then moves from index 2 to 1.
		for ( int iFolder : { -1, 0, 2, 3 } )
			EXPECT_FALSE( manager.RemoveInstallBaseFolder( iFolder ) ) << iFolder;
		EXPECT_TRUE( manager.RemoveInstallBaseFolder( 1 ) );
	} );

	CClient ui = CClient::Global();
	IClientAppManager &manager = AppManagerOf( ui );
	char szPath[1024];
	EXPECT_EQ( manager.GetNumInstallBaseFolders(), 2 );
	// The returned length counts the terminating zero, and the stored path has lost the trailing
	// slash it was added with.
	EXPECT_EQ( manager.GetInstallBaseFolder( 1, szPath, sizeof( szPath ) ), int( HomePath( "second" ).size() ) + 1 );
	EXPECT_EQ( szPath, HomePath( "second" ) );
	EXPECT_EQ( manager.GetInstallBaseFolder( 2, szPath, sizeof( szPath ) ), 0 );
	EXPECT_GT( manager.GetFreeDiskSpace( 1 ), 0u );
	EXPECT_EQ( manager.GetFreeDiskSpace( 2 ), 0u );
	EXPECT_EQ( InstallDir( ui, 10 ), HomePath( "second/tavokapps/common/game" ) );
}

TEST_F( AppManager, AForcedFolderHasRecordsOfItsOwn )
{
	WriteRecord( 10 );
	// The record claims another install folder. Under a forced folder that claim is ignored, and
	// the app lies in the forced folder itself.
	WriteWholeFile( RecordPath( 10, HomePath( "moved/.tavokapp" ) ), RecordText( 10, k_unInstalled, "/where/it/was" ) );
	Service( R"(app 10 depots/11/manifests/public="1101")" );
	CClient ui = StartAlice();
	IClientAppManager &manager = AppManagerOf( ui );
	const auto BMayDeleteFolder = [] {
		bool bMay = false;
		OnApp( 10,
			[&]( CTavokClientApp &app ) { bMay = GTavokEngine().GetApplicationManager().BMayDeleteWholeInstallFolder( app ); } );
		return bMay;
	};
	{
		CSpewCapture spew;
		// The client's own install path is refused with a message, and the ordinary library stays
		// in use, so its one record is still counted.
		manager.ForceInstallDirOverride( ui.Utils().GetInstallPath() );
		EXPECT_THAT( spew.Take(), HasSubstr( "Please set the game install path to something other than" ) );
		EXPECT_EQ( manager.GetNumInstalledApps(), 1u );
	}

	manager.ForceInstallDirOverride( "moved/" );
	EXPECT_EQ( InstallDir( ui, 10 ), HomePath( "moved" ) );
	EXPECT_EQ( manager.GetAppInstallState( 10 ), k_unOutdated );
	EXPECT_TRUE( BMayDeleteFolder() );

	// A new forced folder starts without apps, although both the ordinary library and `moved` have
	// a record of app 10. Uninstalling must also remove the `.tavokapp` folder, or `server` would
	// not be empty.
	manager.ForceInstallDirOverride( "server" );
	EXPECT_EQ( manager.GetNumInstalledApps(), 0u );
	EXPECT_EQ( manager.InstallApp( 10, NULL, 0, false ), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( fs::exists( RecordPath( 10, HomePath( "server/.tavokapp" ) ) ) );
	OnApp( 10, []( CTavokClientApp &app ) { app.SetUninstalled( k_EAppUpdateErrorNoError ); } );
	EXPECT_TRUE( fs::is_empty( HomePath( "server" ) ) );

	// The link leads to the home folder itself. With it, as with `.`, deleting the whole install
	// folder would take far more than the game, so the resolved target has to be checked and not
	// just the name.
	fs::create_directory_symlink( HomePath(), HomePath( "link" ) );
	for ( const char *pchFolder : { ".", "client", "link" } )
	{
		manager.ForceInstallDirOverride( pchFolder );
		EXPECT_EQ( manager.InstallApp( 10, NULL, 0, false ), k_EAppUpdateErrorNoError );
		EXPECT_FALSE( BMayDeleteFolder() ) << pchFolder;
	}

	// A regular file stands in the middle of this path, so the folder cannot be created and the
	// install must report that.
	manager.ForceInstallDirOverride( "tavok.cfg/below a file" );
	EXPECT_EQ( manager.InstallApp( 10, NULL, 0, false ), k_EAppUpdateErrorInvalidInstallPath );
}

TEST( AppLibrary, RemovesOnlyTheWorkFilesOfOneApp )
{
	const CTempDir dir;
	const CAppLibrary library = CAppLibrary::OfInstallFolder( dir.Path().c_str() );
	// Each name comes close to those of app 10 without matching: another id that starts with 10, a
	// missing depot number, a longer extension, and a depot number with a letter. Comparing
	// prefixes alone would delete them.
	const char *const rgpchKept[] = { "staging/100/a", "staging/state_100_11.patch", "staging/state_10_.patch",
		"staging/state_10_11.patch.bak", "staging/state_10_1x.patch" };
	for ( const char *pchName : rgpchKept )
		WriteWholeFile( dir.Path( ".tavokapp/" ) + pchName, "" );
	for ( const char *pchName : { "staging/10/a/b", "temp/10/a", "staging/state_10_11.patch" } )
		WriteWholeFile( dir.Path( ".tavokapp/" ) + pchName, "" );

	// A library without a folder is a valid object, and the call on it must leave the files alone.
	CAppLibrary().RemoveStagingFolders( 10 );
	library.RemoveStagingFolders( 10 );
	EXPECT_FALSE( fs::exists( dir.Path( ".tavokapp/temp" ) ) );
	// fs::remove returns true only if the file was there, so this line checks and clears at once.
	// What remains is empty folders, which the call for app 100 then removes up to the install
	// folder.
	for ( const char *pchName : rgpchKept )
		EXPECT_TRUE( fs::remove( dir.Path( ".tavokapp/" ) + pchName ) ) << pchName;

	library.RemoveStagingFolders( 100 );
	EXPECT_TRUE( fs::is_empty( dir.Path() ) );
}

// The depot cache lies beside the program, so tests that run side by side share it. Each uses manifest ids of its own.
class DepotCollection : public CAppsWorld
{
protected:
	~DepotCollection() override
	{
		// The client is released first, so that it is gone before its cached manifest files are
		// deleted.
		m_ui.Release();
		for ( const std::string &strFile : m_vecFiles )
			fs::remove( strFile );
	}

	// Sizes are the names' lengths.
	DepotInfo_s AddManifest( DepotId_t unDepotID, std::initializer_list< const char * > names, const CUtlBuffer *pbufKey = NULL )
	{
		// The process id fills the upper 32 bits and the number of manifests so far the lower
		// ones. Process 5 gives its third manifest 5 * 2^32 + 2 = 21474836482. The count grows
		// because every call adds a file name below.
		const GID_t gidManifest = GID_t( getpid() ) << 32 | m_vecFiles.size();
		CContentManifest built;
		built.SetDepotID( unDepotID );
		built.SetManifestGID( gidManifest );
		// A name that contains `drm` also gets the custom executable flag, which the record test
		// looks for later.
		for ( const char *pchName : names )
			built.AddFile( pchName, strlen( pchName ), strstr( pchName, "drm" ) ? k_EDepotFileFlagCustomExecutable : 0u, CSHA() );
		if ( pbufKey )
			built.SetEncryptionKey( *pbufKey );
		EXPECT_TRUE( built.BFinalizeManifest( k_nManifestVersion, NULL ) );

		// A loaded manifest has no key.
		CContentManifest *pManifest = new CContentManifest;
		const CUtlBuffer &buf = built.GetSerializedManifest( k_nManifestVersion );
		EXPECT_TRUE( pManifest->BLoadFromCompressedBuffer( buf.Base(), buf.TellMaxPut(), NULL ) );
		// The manager is handed the raw pointer, and nothing here deletes it.
		GTavokEngine().GetApplicationManager().AddCachedManifest( pManifest );

		CUtlString strFolder;
		CApplicationManager::GetDepotCacheFolder( &strFolder );
		// The names are kept in the order of the calls, and one test relies on that when it picks
		// files by index.
		m_vecFiles.push_back( CUtlStringBuilder( "%s/%u_%llu.manifest", strFolder.Get(), unDepotID, gidManifest ).Get() );
		return { unDepotID, gidManifest };
	}

	static CUtlVector< DepotInfo_s > ListOf( std::initializer_list< DepotInfo_s > depots )
	{
		CUtlVector< DepotInfo_s > vecDepots;
		vecDepots.SetFromArray( depots.begin(), depots.size() );
		return vecDepots;
	}

	CClient m_ui = StartAlice();
	std::vector< std::string > m_vecFiles;
};

TEST_F( DepotCollection, TheLaterDepotWinsAPathAndTheBuildCanBeMounted )
{
	AppManagerOf( m_ui ).InstallApp( 10, NULL, 0, false );
	OnUser( [&]( CUser &user ) {
		// The first depot has 1 + 6 + 7 = 14 bytes and the second 6 + 2 = 8, which makes 22.
		// `Shared` and `SHARED` are one path, so only 16 bytes in four files reach the disk.
		const DepotInfo_s first = AddManifest( 11, { "a", "Shared", "bin\\drm" } );
		const DepotInfo_s second = AddManifest( 12, { "SHARED", "bb" } );
		CDepotCollection collection;
		ASSERT_TRUE( collection.BInit( &user, ListOf( { first, second } ), true, NULL ) );
		EXPECT_STREQ(
			collection.FindFileMapping( collection.GetManifest( 11 )->FindFileMapping( "shared" ) )->GetName(), "SHARED" );
		// A mapping that belongs to no manifest of the collection is not found, rather than being
		// matched by chance.
		EXPECT_EQ( collection.FindFileMapping( &std::as_const( *std::make_unique< CManifestFileMapping >() ) ), nullptr );

		CUtlVector< const CManifestFileMapping * > vecFiles;
		EXPECT_EQ( collection.GetAllFileMappings( &vecFiles ), 16u );
		EXPECT_EQ( vecFiles.Count(), 4 );
		// The list is extended and not cleared. Depot 11 keeps `a` and `bin\drm`, 1 + 7 = 8 bytes,
		// so the count goes from 4 to 6. Depot 13 is not in the collection and adds nothing.
		EXPECT_EQ( collection.GetDepotFileMappings( 11, &vecFiles ), 8u );
		EXPECT_EQ( collection.GetDepotFileMappings( 13, &vecFiles ), 0u );
		EXPECT_EQ( vecFiles.Count(), 6 );

		CTavokClientApp &app = *GTavokEngine().GetApplicationManager().GetApplication( 10 );
		app.FinishUpdate( collection );
		// The collection is shut down before the sizes are read, so the app must have taken over
		// what it needs.
		collection.Shutdown();
		uint64 cubOnDisk = 0, cubDepots = 0;
		EXPECT_TRUE( user.GetAppManager().GetAppSizeOnDisk( 10, &cubOnDisk, &cubDepots ) );
		EXPECT_THAT( ( std::array{ cubOnDisk, cubDepots } ), ElementsAre( 16, 22 ) );

		const std::string strRecord = ReadWholeFile( RecordPath( 10 ) );
		CUtlBuffer bufRecord( strRecord.data(), strRecord.size(), CUtlBuffer::READ_ONLY | CUtlBuffer::TEXT_BUFFER );
		// A fresh object reads the text back, so the depots and the custom executable it shows
		// were really written to the record.
		CTavokClientApp reread( 10 );
		ASSERT_TRUE( reread.BReadAppState( bufRecord, app.GetLibrary(), k_EUniverseBeta ) );
		EXPECT_EQ( reread.GetState(), k_unInstalled );
		EXPECT_TRUE( BListsDepot( reread.GetMountedDepots(), first ) && BListsDepot( reread.GetMountedDepots(), second ) );
		ASSERT_EQ( reread.GetCustomExecutables().Count(), 1 );
		EXPECT_STREQ( reread.GetCustomExecutables()[0], "bin\\drm" );
	} );
}

TEST_F( DepotCollection, AFailureNamesTheManifestAndHoldsNothing )
{
	OnUser( [&]( CUser &user ) {
		CApplicationManager &manager = GTavokEngine().GetApplicationManager();
		CUtlBuffer bufKey;
		bufKey.Put( RandomBytes( 32 ).data(), 32 );
		const DepotInfo_s good = AddManifest( 11, { "a" } );
		const DepotInfo_s empty = AddManifest( 12, {} );
		const DepotInfo_s encrypted = AddManifest( 13, { "b" }, &bufKey );
		EXPECT_TRUE( manager.BWriteCachedManifests( NULL ) );

		// The second row has a valid manifest id under the wrong depot, so both numbers must
		// match. The others are an unknown manifest, one without files, and one whose key the user
		// does not have yet.
		const std::pair< DepotInfo_s, const char * > rgFailures[] = {
			{ { 14, 1 }, "No cached manifest" },
			{ { 14, good.m_gidManifest }, "No cached manifest" },
			{ empty, "No files found in manifest" },
			{ encrypted, "Failed to decrypt manifest" },
		};
		CDepotCollection collection;
		CUtlString strError;
		// The same collection is used throughout, with a good depot ahead of the bad one. Anything
		// left over from a failed round would disturb the next, and the successful start at the
		// end shows that none of it stays.
		for ( const auto &[depot, pchError] : rgFailures )
		{
			EXPECT_FALSE( collection.BInit( &user, ListOf( { good, depot } ), true, &strError ) );
			EXPECT_STREQ( strError, CUtlStringBuilder( "%s %u_%llu", pchError, depot.m_unDepotID, depot.m_gidManifest ) );
		}

		// The manifests have left memory, so the files count now.
		fs::copy_file( m_vecFiles[1], m_vecFiles[0], fs::copy_options::overwrite_existing );
		EXPECT_EQ( manager.GetCachedManifest( 11, good.m_gidManifest ), nullptr );
		// Only the key was missing: once the user has it, the manifest that failed above loads,
		// and its file name is readable.
		user.SetDepotDecryptionKey( 13, bufKey );
		EXPECT_TRUE( collection.BInit( &user, ListOf( { encrypted } ), true, NULL ) );
		EXPECT_STREQ( collection.GetManifest( 13 )->GetFileMappings()[0]->GetName(), "b" );
		collection.Shutdown();
	} );
}
}  // namespace
