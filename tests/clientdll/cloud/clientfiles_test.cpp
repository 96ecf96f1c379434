// The client's own cloud files: the roaming configuration, the server favorites, and logs that the service asks for.

#include "tests/clientdll/cloud/cloudfixture.h"

#include "clientdll/engine/config/configstore.h"

#include <sys/stat.h>

using testing::AllOf;
using testing::Not;

namespace
{
constexpr char k_szFavorites[] = "serverbrowser_hist.vdf";

// The base fixture has already created alice and her package when this constructor runs. It adds
// only the client's own app, 900001, with room for 10 files, so that the cloud can hold files that
// belong to no game.
class ClientCloudFiles : public CCloudWorld
{
protected:
	ClientCloudFiles() { Service( "app 900001 ufs={ quota=1000000 maxnumfiles=10 }" ); }

	std::string ClientFileInCloud( const std::string &strName )
	{
		return Service( "cloud-file alice 900001 " + strName + " text" );
	}

	// Replaces the whole file in the cloud, as another machine would: afterwards the list there
	// has this one favorite under number 1, and no history.
	void PutFavorite( const std::string &strAddress )
	{
		Service( std::string( "cloud-put alice 900001 " ) + k_szFavorites + " kvtext:{ filters={ favorites={ 1={ address=\"" +
			strAddress + "\" } } } }" );
	}
};

// Asks for the state itself instead of waiting for a callback, so it also succeeds if the state
// was reached before the call.
void WaitForState( const CPlayer &player, ERemoteStorageSyncState eState )
{
	WaitUntil( [&] { return player->GetRemoteStorageSyncState( k_nClientApp ) == eState; }, "the state of the client's files" );
}

IClientConfigStore &Config( const CPlayer &player )
{
	return player.m_ui.Get( &IClientEngine::GetIClientConfigStore );
}

// The default makes a key that does not exist differ from one with an empty value.
std::string Roaming( const CPlayer &player, const char *pchKey )
{
	return Config( player ).GetString( k_EConfigStoreUserRoaming, pchKey, "(missing)" );
}

// Sets the value and flushes it at once. A test that needs a change which is not flushed yet calls
// SetString alone.
void SaveRoaming( const CPlayer &player, const char *pchKey, const char *pchValue )
{
	EXPECT_TRUE( Config( player ).SetString( k_EConfigStoreUserRoaming, pchKey, pchValue ) );
	EXPECT_TRUE( Config( player ).FlushToDisk( false ) );
}

// Reaches into the engine's own user object, so call it only inside OnEngine, as the callers here
// do.
CFavorites &Favorites()
{
	return GTavokEngine().FindFirstClientUser()->GetFavorites();
}

// Adds the server 10.0.0.N.
void AddFavorite( uint32 nHost, uint32 unFlags = k_EFavoriteFlagFavorite )
{
	OnEngine( [=] { Favorites().AddFavoriteGame( k_nGame, 0x0A000000 + nHost, 27015, 27016, unFlags, 1234 ); } );
}

// The count includes history entries as well as favorites. The player may be a temporary, because
// it lives until this call returns.
void WaitForFavorites( const CPlayer &player, int cFavorites )
{
	IClientMatchmaking &matchmaking = player.m_game.Get( &IClientEngine::GetIClientMatchmaking );
	WaitUntil( [&] { return matchmaking.GetFavoriteGameCount() == cFavorites; }, "the favorites" );
}

// Checks for the file before reading it, as the first save may still be ahead. The returned text
// is read anew, so it can be later than the text in which the address was found.
std::string WaitForSavedFavorite( const std::string &strAddress )
{
	const std::string strPath = BasePath( "userdata/1001/900001/remote/" ) + k_szFavorites;
	WaitUntil( [&] { return fs::exists( strPath ) && ReadWholeFile( strPath ).find( strAddress ) != std::string::npos; } );
	return ReadWholeFile( strPath );
}
}  // namespace

TEST_F( ClientCloudFiles, RoamingSettingsFollowTheAccountToAnotherMachine )
{
	AddAccount( "bob" );
	// The other machine needs a process of its own, and must be chosen before the player is
	// created. It logs on a second time to get its settings into the cloud.
	RunHostProcess( [] {
		UseMachine( "second" );
		CPlayer player;
		WaitForState( player, k_ERemoteStorageSyncStateSynchronized );
		SaveRoaming( player, "theirs", "cloud" );
		player.Reconnect();
		player.m_ui.WaitFor< RemoteStorageAppSyncedServer_t >();
	} );

	// The first logon on this machine: the change is made before the cloud's copy is here.
	Service( "once ClientUFSGetFileListForApp hold; usual" );
	// Without loading the game's cache, the constructor returns as soon as the licences are there,
	// while the client's file list is still held back.
	CPlayer player( "alice", false );
	SaveRoaming( player, "mine", "local" );
	// The count covers all requests so far: the other machine logged on twice, so the third one
	// belongs to this session.
	WaitForMessages( "ClientUFSGetFileListForApp", 3 );
	Service( "release ClientUFSGetFileListForApp" );
	EXPECT_EQ( player.m_ui.WaitFor< RemoteStorageAppSyncedClient_t >().m_cFilesTransferred, 1u );
	// The downloaded file is merged with the early change: "cloud" from the other machine and
	// "local" from this one. If either side replaced the other, one half would read "(missing)".
	EXPECT_EQ( Roaming( player, "theirs" ) + Roaming( player, "mine" ), "cloudlocal" );

	// The same client now serves another account, which must neither see alice's settings nor, as
	// the empty list at the end shows, upload them as its own.
	player.Reconnect( "bob" );
	WaitForState( player, k_ERemoteStorageSyncStateSynchronized );
	EXPECT_EQ( Roaming( player, "theirs" ), "(missing)" );
	player.Reconnect( "alice" );
	player.m_ui.WaitFor< RemoteStorageAppSyncedServer_t >();
	EXPECT_THAT( ClientFileInCloud( "sharedconfig.vdf" ), AllOf( HasSubstr( "theirs" ), HasSubstr( "mine" ) ) );
	EXPECT_EQ( Service( "cloud-list bob 900001" ), "-" );
}

TEST_F( ClientCloudFiles, AnOfflineChangeBeforeTheCacheIsLoadedKeepsTheOtherSettings )
{
	// Leaves a settings file with "old" on this machine's disk, which the offline session has to
	// find.
	RunHostProcess( [] {
		CPlayer player;
		WaitForState( player, k_ERemoteStorageSyncStateSynchronized );
		SaveRoaming( player, "old", "kept" );
	} );

	// A CPlayer would wait for licences after a logon, so this test uses a bare client.
	CClient ui = CClient::Global();
	ui.Utils().SetOfflineMode( true );
	// Login, change and flush happen in one call on the engine, so the change comes before the
	// cache is reported as loaded. If the flush wrote only what is in memory, "old" would be lost.
	OnEngine( [] {
		CUser &user = *GTavokEngine().FindFirstClientUser();
		user.SetLoginInformation( "alice", "secret", false );
		IClientConfigStore &store = user.GetConfigStore();
		store.SetString( k_EConfigStoreUserRoaming, "new", "added" );
		store.FlushToDisk( false );
	} );
	ui.WaitFor< RemoteStorageAppCacheLoaded_t >();

	IClientConfigStore &store = ui.Get( &IClientEngine::GetIClientConfigStore );
	EXPECT_STREQ( store.GetString( k_EConfigStoreUserRoaming, "old", "" ), "kept" );
	EXPECT_STREQ( store.GetString( k_EConfigStoreUserRoaming, "new", "" ), "added" );
}

TEST_F( ClientCloudFiles, AChangeDuringTheTransferSurvivesAChangeOfAccounts )
{
	AddAccount( "bob" );
	CPlayer player;
	WaitForState( player, k_ERemoteStorageSyncStateSynchronized );
	SaveRoaming( player, "first", "1" );
	// Holding the upload keeps the transfer open while the second value is set.
	Service( "once ClientUFSUploadFileRequest hold; usual" );
	player->SynchronizeApp( k_nClientApp, false, true );
	WaitForMessages( "ClientUFSUploadFileRequest" );
	// Not flushed on purpose: the change exists only in memory when the accounts change, and has
	// to reach alice's file, not bob's.
	EXPECT_TRUE( Config( player ).SetString( k_EConfigStoreUserRoaming, "second", "2" ) );

	player.Reconnect( "bob" );
	WaitForState( player, k_ERemoteStorageSyncStateSynchronized );
	EXPECT_EQ( Roaming( player, "second" ), "(missing)" );
	player.Reconnect( "alice" );
	player.m_ui.WaitFor< RemoteStorageAppSyncedServer_t >();
	EXPECT_EQ( Roaming( player, "first" ) + Roaming( player, "second" ), "12" );
}

TEST_F( ClientCloudFiles, SettingsThatAnotherMachineHasSavedMeanwhileAreTakenOver )
{
	CPlayer player;
	WaitForState( player, k_ERemoteStorageSyncStateSynchronized );
	SaveRoaming( player, "mine", "1" );
	player->SynchronizeApp( k_nClientApp, false, true );
	player.m_ui.WaitFor< RemoteStorageAppSyncedServer_t >();

	// Another machine's version replaces the file while this client is connected. The client
	// notices only when it compares again, so the connection is dropped and comes back without a
	// logoff.
	Service( "cloud-put alice 900001 sharedconfig.vdf kvtext:{ UserRoamingConfigStore={ mine=1 theirs=2 } }" );
	Service( "drop" );
	player.m_ui.WaitFor< TavokServersDisconnected_t >();
	Advance( 22 );
	player.m_ui.WaitFor< TavokServersConnected_t >();
	// Checks that ended with another result are skipped. Only a successful one shows that the
	// lists were compared.
	while ( player.m_ui.WaitFor< RemoteStorageAppSyncStatusCheck_t >().m_eResult != k_EResultOK )
		;
	player.m_ui.WaitFor< RemoteStorageAppSyncedClient_t >();
	player.WaitUntilIdle();
	// Saving once more shows that the new file was loaded into memory too: a store with the old
	// contents would write "theirs" out of the file again.
	SaveRoaming( player, "later", "3" );
	EXPECT_EQ( Roaming( player, "mine" ) + Roaming( player, "theirs" ) + Roaming( player, "later" ), "123" );
	EXPECT_THAT( ReadWholeFile( BasePath( "userdata/1001/900001/remote/sharedconfig.vdf" ) ), HasSubstr( "theirs" ) );
}

TEST_F( ClientCloudFiles, TransfersWaitForTheirThrottlesAndTheNewerSideWinsAConflict )
{
	CPlayer player;
	auto Write = [&]( const char *pchText ) {
		return player->FileWrite( k_nClientApp, k_eRoot, "a", pchText, strlen( pchText ) );
	};
	// After this, the client's next look at its files is far away.
	auto WaitUntilCompared = [&] {
		while ( player.m_ui.WaitFor< RemoteStorageAppSyncStatusCheck_t >().m_eResult != k_EResultOK )
			;
		Settle();
		Advance( 1 );
		player.WaitUntilIdle();
	};
	auto LogOnAgainAndFind = [&]( ERemoteStorageSyncState eState ) {
		player.Reconnect();
		WaitUntilCompared();
		EXPECT_EQ( player->GetRemoteStorageSyncState( k_nClientApp ), eState );
	};
	// Brackets the moment of a transfer. For 30 minutes it moves 28 ahead, expects nothing, then
	// moves 3 more and expects the callback by minute 31. Each call counts from where the clock
	// stands.
	auto ExpectTransferAfter = [&]( int cMinutes, int iCallback ) {
		Advance( ( cMinutes - 2 ) * 60 );
		player.WaitUntilIdle();
		EXPECT_FALSE( player.m_ui.BHasCallback( iCallback ) );
		Advance( 3 * 60 );
		player.m_ui.WaitForBytes( iCallback );
	};

	// The first transfer in each direction does not have to wait: after the next logon both sides
	// are in sync already.
	WaitUntilCompared();
	ASSERT_EQ( Write( "one" ), k_EResultOK );
	Service( "cloud-put alice 900001 b one" );
	LogOnAgainAndFind( k_ERemoteStorageSyncStateSynchronized );

	// Two different files have changed, one on each side, so this is no conflict, and both
	// transfers are now due at their own times.
	ASSERT_EQ( Write( "two" ), k_EResultOK );
	Service( "cloud-put alice 900001 b two" );
	LogOnAgainAndFind( k_ERemoteStorageSyncStateChangesBoth );
	ExpectTransferAfter( 30, RemoteStorageAppSyncedClient_t::k_iCallback );
	EXPECT_EQ( ClientFileInCloud( "a" ), "one" );
	// This call starts at minute 31, so the upload is expected between minutes 238 and 241 after
	// the comparison, about four hours.
	ExpectTransferAfter( 209, RemoteStorageAppSyncedServer_t::k_iCallback );
	EXPECT_EQ( ClientFileInCloud( "a" ), "two" );

	// Both sides now change the same file. A cloud time 1000 seconds before the local one lets
	// "wins" stay, and 1000 seconds after it brings "theirs". The state is in sync right after the
	// logon, though the last upload was only minutes ago, so a conflict does not wait for the
	// throttle.
	for ( bool bCloudIsNewer : { false, true } )
	{
		ASSERT_EQ( Write( bCloudIsNewer ? "loses" : "wins" ), k_EResultOK );
		const int64 timeCloud = player->GetFileTimestamp( k_nClientApp, k_eRoot, "a" ) + ( bCloudIsNewer ? 1000 : -1000 );
		Service( "cloud-put alice 900001 a theirs time=" + std::to_string( timeCloud ) );
		LogOnAgainAndFind( k_ERemoteStorageSyncStateSynchronized );
		EXPECT_EQ( ClientFileInCloud( "a" ), bCloudIsNewer ? "theirs" : "wins" );
		EXPECT_EQ( ReadWholeFile( BasePath( "userdata/1001/900001/remote/a" ) ), ClientFileInCloud( "a" ) );
	}
}

TEST_F( ClientCloudFiles, AreComparedOnlyOnceWhileAGamesFilesAreInTransfer )
{
	CPlayer player;
	WaitForState( player, k_ERemoteStorageSyncStateSynchronized );
	ASSERT_EQ( player.Write( "a", "x" ), k_EResultOK );
	// Drops the callbacks so far, so that the count at the end covers only this comparison.
	player.m_ui.TakeCallbackIDs();

	Service( "once ClientUFSUploadFileRequest hold; usual" );
	// Both start in one call on the engine, so the client's comparison meets the game's transfer.
	OnEngine( [] {
		CUserRemoteStorage &storage = GTavokEngine().FindFirstClientUser()->GetRemoteStorage();
		storage.EvaluateRemoteStorageSyncState( k_nClientApp );
		storage.SynchronizeApp( k_nGame, false, true );
	} );
	WaitForMessages( "ClientUFSUploadFileRequest" );
	// One second in five steps gives the client several chances to compare again while the upload
	// is held.
	for ( int i = 0; i < 5; i++ )
		Advance( 0.2 );
	Service( "release ClientUFSUploadFileRequest" );
	player.WaitUntilIdle();
	EXPECT_EQ( player.m_ui.TakeAll< RemoteStorageAppSyncStatusCheck_t >().size(), 1u );
}

TEST_F( ClientCloudFiles, FavoritesAddedAtAnyMomentJoinThoseInTheCloud )
{
	PutFavorite( "10.0.0.1:27016" );
	Service( "once ClientUFSDownloadRequest hold; usual" );
	CPlayer player( "alice", false );
	// Both flags put this server into the favorites and into the history, before the cloud's list
	// has arrived.
	AddFavorite( 2, k_EFavoriteFlagFavorite | k_EFavoriteFlagHistory );

	WaitForMessages( "ClientUFSDownloadRequest" );
	// This one is added while the download is under way, the other moment at which a change could
	// get lost.
	AddFavorite( 3 );
	Advance( 2 );
	Service( "release ClientUFSDownloadRequest" );
	WaitForSavedFavorite( "10.0.0.3" );

	OnEngine( [] { Favorites().RemoveFavoriteGame( k_nGame, 0x0A000003, 27015, 27016, k_EFavoriteFlagFavorite ); } );
	AddFavorite( 4 );
	player.m_ui.User().SetSelfAsPrimaryChatDestination();
	std::string strSaved = WaitForSavedFavorite( "10.0.0.4" );
	// Without blanks and quotes, each brace is one character, which a dot in the pattern matches.
	std::erase_if( strSaved, []( char ch ) { return isspace( ch ) || ch == '"'; } );
	EXPECT_THAT( strSaved,
		testing::MatchesRegex( "filters.favorites.1.name10.0.0.1:27016.*2.name10.0.0.2.*"
							   "3.name10.0.0.4:27016address10.0.0.4:27016lastplayed1234appID10..history.2.name10.0.0.2.*" ) );

	player.Reconnect();
	player.m_ui.WaitFor< RemoteStorageAppSyncedServer_t >();
	EXPECT_THAT( ClientFileInCloud( k_szFavorites ), AllOf( HasSubstr( "10.0.0.1" ), HasSubstr( "10.0.0.4" ) ) );

	// A change that was saved is not applied again over another machine's list.
	PutFavorite( "10.0.0.5:27016" );
	// Long enough for the next download, which comes about 30 minutes after the last.
	Advance( 31 * 60 );
	player.Reconnect();
	AddFavorite( 6 );
	EXPECT_THAT( WaitForSavedFavorite( "10.0.0.6" ), AllOf( HasSubstr( "10.0.0.5" ), Not( HasSubstr( "10.0.0.4" ) ) ) );
}

TEST_F( ClientCloudFiles, TheFavoritesAreListedAfterARestartAndWhenAnotherMachineHasChangedThem )
{
	PutFavorite( "10.0.0.1:27016" );
	RunHostProcess( [] { WaitForFavorites( CPlayer(), 1 ); } );

	// Now the file is on the disk already, so nothing is downloaded.
	CPlayer player;
	WaitForFavorites( player, 1 );

	// The new file has two history entries and no favorite. A count of 2 means that it replaced
	// the old list, as merging would give 3.
	Service( std::string( "cloud-put alice 900001 " ) + k_szFavorites +
		R"( kvtext:{ filters={ history={ 1={ address="10.0.0.2:27016" } 2={ address="10.0.0.3:27016" } } } })" );
	Advance( 31 * 60 );
	player.Reconnect();
	WaitForFavorites( player, 2 );
}

TEST_F( ClientCloudFiles, AFavoriteThatIsAddedInTheLastSecondIsListedAfterARestart )
{
	// The process ends right after the call, without waiting for a save, so the favorite has to be
	// written on the way out.
	RunHostProcess( [] {
		CPlayer player;
		WaitForState( player, k_ERemoteStorageSyncStateSynchronized );
		AddFavorite( 1 );
	} );
	WaitForFavorites( CPlayer(), 1 );
}

TEST_F( ClientCloudFiles, ALogRequestUploadsOnlyTheUsersOwnRegularLogs )
{
	CTempDir shared;
	AddSetting( "@LogUploadSourceFolder", shared.Path() );
	WriteWholeFile( shared.Path( "game.log" ), "new log" );
	WriteWholeFile( shared.Path( "game.log.last" ), "old log" );
	WriteWholeFile( shared.Path( "secret" ), "secret" );
	// The link has a log's name but leads to another file, and opening a pipe for reading can
	// block until somebody writes. Neither may be uploaded.
	fs::create_symlink( shared.Path( "secret" ), shared.Path( "link.log" ) );
	ASSERT_EQ( mkfifo( shared.Path( "fifo.log" ).c_str(), 0600 ), 0 );
	WriteWholeFile( shared.Path( "huge.log" ), "" );
	// One byte above the limit. Resizing sets the length without writing the contents.
	fs::resize_file( shared.Path( "huge.log" ), CUserRemoteStorage::k_cubMaxFileWrite + 1 );

	CPlayer player;
	// Two equal requests arrive together, and are answered by one report.
	Service( "batch { 768 7=0x400000 } { 768 7=0x400000 }" );
	EXPECT_EQ( player.m_ui.WaitFor< RemoteStorageAppSyncedServer_t >().m_eResult, k_EResultOK );
	Settle( "@alice" );
	EXPECT_EQ( Service( "count ClientSentLogs" ), "1" );
	EXPECT_EQ( Service( "cloud-file alice 900005 %TavokUserBaseStorage%logs/game.log text" ), "new log" );
	EXPECT_THAT( Service( "cloud-list alice 900005" ),
		AllOf( HasSubstr( "logs/game.log.last" ), HasSubstr( "logs/cloud_log.txt" ), Not( HasSubstr( "link" ) ),
			Not( HasSubstr( "fifo" ) ), Not( HasSubstr( "secret" ) ) ) );
	EXPECT_FALSE( fs::exists( BasePath( "userdata/1001/900005" ) ) );
	EXPECT_FALSE( fs::exists( BasePath( "logs/huge.log" ) ) );

	// The same value in the answer to a logon also starts an upload, hence the second report.
	Service( "amend ClientLogOnResponse 6=0x400000" );
	player.Reconnect();
	WaitForMessages( "ClientSentLogs", 2 );
}
