// What a game does with its files on one machine.

#include "tests/clientdll/cloud/cloudfixture.h"

#include "common/settings/registry.h"
#include "core0/system.h"

class CloudFiles : public CCloudWorld
{
protected:
	void PutGameFolderOn( const CSmallDisk &disk )
	{
		fs::create_directories( BasePath( "userdata/1001" ) );
		fs::create_directory_symlink( disk.Path(), BasePath( "userdata/1001/10" ) );
	}
};

namespace
{
std::string Resolve( const CPlayer &player, AppId_t nAppID, int nRoot )
{
	char rgchPath[1024] = "untouched";
	const bool bResolved = player->ResolvePath( nAppID, ERemoteStorageFileRoot( nRoot ), "a\\x", rgchPath, sizeof( rgchPath ) );
	EXPECT_EQ( bResolved, rgchPath[0] != '\0' );
	return rgchPath;
}

int32 Available( const CPlayer &player )
{
	uint32 cubTotal, cubAvailable;
	EXPECT_TRUE( player->GetQuota( 0, &cubTotal, &cubAvailable ) );
	return cubAvailable;
}
}  // namespace

TEST_F( CloudFiles, AreWrittenListedForgottenAndDeleted )
{
	CPlayer player;
	EXPECT_EQ( player.Write( "\\a\\b/one", "first" ), k_EResultOK );
	EXPECT_EQ( player.Write( "a/two", "second" ), k_EResultOK );
	EXPECT_EQ( player.Write( "three", "third", k_ERemoteStorageFileRootTavokUserBaseStorage ), k_EResultOK );
	EXPECT_EQ( player.List(), "a/b/one a/two three" );
	EXPECT_EQ( player->GetFileCount( 0, true ), 2 );
	EXPECT_EQ( ReadWholeFile( GamePath( "remote/a/b/one" ) ), "first" );
	EXPECT_EQ( ReadWholeFile( BasePath( "three" ) ), "third" );
	EXPECT_EQ( player.Read( "/a/b/one" ), "first" );
	EXPECT_NEAR( player->GetFileTimestamp( 0, k_eRoot, "a/two" ), player.m_ui.Utils().GetServerRealTime(), 30 );

	char rgchShort[4];
	EXPECT_EQ( player->FileRead( 0, k_eRoot, "a/b/one", rgchShort, sizeof( rgchShort ) ), 0 );

	EXPECT_TRUE( player->FileForget( 0, k_eRoot, "a/two" ) );
	EXPECT_TRUE( player->FileForget( 0, k_eRoot, "a/two" ) );
	EXPECT_FALSE( player->FilePersisted( 0, k_eRoot, "a/two" ) );
	EXPECT_EQ( player.Read( "a/two" ), "second" );
	EXPECT_EQ( player->FilePersist( 0, k_eRoot, "a/two" ), k_EResultOK );
	EXPECT_TRUE( player->FilePersisted( 0, k_eRoot, "a/two" ) );
	EXPECT_EQ( player->FilePersist( 0, k_eRoot, "absent" ), k_EResultFail );
	WriteWholeFile( GamePath( "remote/huge" ), "" );
	fs::resize_file( GamePath( "remote/huge" ), int64( 3 ) << 30 );
	EXPECT_EQ( player->FilePersist( 0, k_eRoot, "huge" ), k_EResultInvalidParameter );
	fs::remove( GamePath( "remote/huge" ) );

	EXPECT_TRUE( player->FileDelete( 0, k_eRoot, "a/b/one" ) );
	EXPECT_FALSE( player->FileDelete( 0, k_eRoot, "a/b/one" ) );
	EXPECT_EQ( player.List(), "a/two three" );
	EXPECT_FALSE( fs::exists( GamePath( "remote/a/b" ) ) );
	EXPECT_TRUE( player->FileDelete( 0, k_eRoot, "a/two" ) );
	EXPECT_TRUE( fs::is_empty( GamePath( "remote" ) ) );
}

TEST_F( CloudFiles, ARefusedWriteSaysWhyAndChangesNothing )
{
	Service( "app 10 ufs={ quota=10 maxnumfiles=2 }" );
	CPlayer player;
	ASSERT_EQ( player.Write( "a", "1234" ), k_EResultOK );
	ASSERT_EQ( player.Write( "b", "1234" ), k_EResultOK );

	const struct
	{
		const char *m_pchName, *m_pchData;
		EResult m_eResult;
		const char *m_pchWarning;
	} rgCases[] = {
		{ "../a*", "x", k_EResultInvalidParameter,
			"( ../a* ) failed, the following characters cannot be in the filename: *:\"<>|" },
		{ "../../20/remote/a", "x", k_EResultInvalidParameter, "failed, file is not under the root" },
		{ "", "x", k_EResultInvalidParameter, "failed, invalid filename" },
		{ "a", "", k_EResultInvalidParameter, "failed, can't write 0 length file" },
		{ "a", "1234567", k_EResultLimitExceeded, "Quota exceeded, only 6 bytes available for file, tried to write 7" },
		{ "c", "1", k_EResultLimitExceeded, "Max files exceeded. Can only store 2 files, tried to store 3" },
	};
	CSpewCapture spew;
	player.m_game.Utils().SetAPIDebuggingActive( true, false );
	for ( const auto &test : rgCases )
	{
		EXPECT_EQ( player.Write( test.m_pchName, test.m_pchData ), test.m_eResult ) << test.m_pchWarning;
		EXPECT_THAT( spew.Take(), HasSubstr( test.m_pchWarning ) );
	}
	EXPECT_EQ( player.List() + player.Read( "a" ), "a b1234" );

	// A forgotten file counts as a file, but takes no quota. A deleted one does neither.
	EXPECT_EQ( player.Write( "a", "123456" ), k_EResultOK );
	EXPECT_EQ( Available( player ), 0 );
	EXPECT_TRUE( player->FileForget( 0, k_eRoot, "b" ) );
	EXPECT_EQ( Available( player ), 4 );
	EXPECT_EQ( player.Write( "b", "12345" ), k_EResultLimitExceeded );
	EXPECT_EQ( player.Write( "c", "1" ), k_EResultLimitExceeded );
	EXPECT_TRUE( player->FileDelete( 0, k_eRoot, "b" ) );
	EXPECT_EQ( player.Write( "c", "1" ), k_EResultOK );
	EXPECT_EQ( player.Write( "b", "1" ), k_EResultLimitExceeded );
}

TEST_F( CloudFiles, AnAppWithoutQuotaIsAnsweredAtOnce )
{
	Service( "app 10 ufs/quota=absent" );
	CPlayer player;
	EXPECT_EQ( player.Write( "a", "x" ), k_EResultLimitExceeded );
	EXPECT_EQ( player.State(), k_ERemoteStorageSyncStateDisabled );
	EXPECT_TRUE( player->HaveLatestFilesLocally( k_nGame ) );

	player.m_game.TakeCallbackIDs();
	EXPECT_FALSE( player->SynchronizeApp( 0, true, true ) );
	EXPECT_FALSE( player->ResolveSyncConflict( 0, true ) );
	player->EvaluateRemoteStorageSyncState( 0 );
	std::vector< int > vecIDs = player.m_game.TakeCallbackIDs();
	std::erase_if( vecIDs, []( int iCallback ) { return iCallback / 100 != 13; } );
	EXPECT_THAT( vecIDs, testing::ElementsAre( 1302, 1301, 1306, 1305 ) );
}

TEST_F( CloudFiles, AReservedAppMustBeNamed )
{
	CPlayer player;
	player.Load( 900004 );
	CClient library = player.m_ui.NewPipe( 900004 );
	IClientRemoteStorage &storage = library.Get( &IClientEngine::GetIClientRemoteStorage );
	EXPECT_EQ( storage.FileWrite( 0, k_eRoot, "a", "x", 1 ), k_EResultFail );
	EXPECT_EQ( storage.FileWrite( 900004, k_eRoot, "a", "x", 1 ), k_EResultOK );
	EXPECT_FALSE( storage.FileExists( 0, k_eRoot, "a" ) );
	EXPECT_EQ( storage.FilePersist( 0, k_eRoot, "a" ), k_EResultInvalidParameter );
	EXPECT_FALSE( storage.SynchronizeApp( 0, true, true ) );
}

TEST_F( CloudFiles, TheFirstRuleForThisSystemMovesARoot )
{
	const char *rgpchRules[] = {
		"root=WinMyDocuments os=macos useinstead=MacHome",
		R"(root=WinMyDocuments os=linux26 oscompare="<" useinstead=GameInstall)",
		R"(root=winmydocuments os=linux useinstead=TavokUserBaseStorage addpath="My\\Games")",
		"root=WinMyDocuments os=linux useinstead=Default",
		R"(root=WinAppDataLocal os=win7 oscompare="<" useinstead=Default)",
		"root=Default os=linux useinstead=TavokUserBaseStorage",
		"root=MacHome os=amiga useinstead=GameInstall",
		R"(root=MacHome os=linux oscompare=">" useinstead=GameInstall)",
		"root=MacHome os=linux useinstead=Nowhere",
		"root=MacHome os=linux useinstead=Default",
	};
	for ( size_t i = 0; i < std::size( rgpchRules ); i++ )
		Service( "app 10 ufs/rootoverrides/" + std::to_string( i ) + "={ " + rgpchRules[i] + " }" );
	Service( "app 20 ufs/appidredirect=10" );
	CPlayer player;
	EXPECT_EQ( Resolve( player, k_nGame, 0 ), GamePath( "remote/a/x" ) );
	EXPECT_EQ( Resolve( player, 0, 0 ), BasePath( "userdata/1001/a/x" ) );
	EXPECT_EQ( Resolve( player, k_nGame, 2 ), BasePath( "My/Games/a/x" ) );
	EXPECT_EQ( Resolve( player, k_nOtherGame, 2 ), BasePath( "My/Games/a/x" ) );

	CSpewCapture spew;
	EXPECT_EQ( Resolve( player, k_nGame, 6 ), GamePath( "remote/a/x" ) );
	EXPECT_THAT( spew.Take(), testing::ContainsRegex( "osTypeTarget.*Bad oscompare value for app 10.*eOverrideRoot" ) );
	for ( auto [nRoot, pchText] :
		{ std::pair( 3, "Windows only" ), { 9, "Windows only" }, { 13, "OSX only" }, { 14, "Invalid eFileRoot" } } )
	{
		EXPECT_EQ( Resolve( player, k_nGame, nRoot ), "" );
		EXPECT_THAT( spew.Take(), HasSubstr( pchText ) );
	}

	Service( "app 10 ufs/rootoverrides/2/addpath=Moved" );
	Service( "announce" );
	WaitUntil( [&] { return Resolve( player, k_nGame, 2 ) == BasePath( "Moved/a/x" ); } );
}

TEST_F( CloudFiles, TheSwitchesDisableGamesButNotTheClient )
{
	Service( "app 900001 ufs={ quota=100000 maxnumfiles=10 }" );
	SetCommandLine( "-tcp -cybercafe" );
	CPlayer player;
	EXPECT_EQ( player.State(), k_ERemoteStorageSyncStateUnknown );
	player->SetCloudEnabledForApp( 0, false );
	EXPECT_EQ( player.State(), k_ERemoteStorageSyncStateDisabled );
	EXPECT_TRUE( player->IsCloudEnabledForApp( k_nOtherGame ) );

	player->SetCloudEnabledForAccount( false );
	EXPECT_EQ( player->GetRemoteStorageSyncState( k_nOtherGame ), k_ERemoteStorageSyncStateDisabled );
	EXPECT_NE( player->GetRemoteStorageSyncState( k_nClientApp ), k_ERemoteStorageSyncStateDisabled );

	player->SetCloudEnabledForAccount( true );
	ASSERT_TRUE( player.m_ui.User().BIsCyberCafe() );
	EXPECT_TRUE( player->IsCloudEnabledForAccount() );
	for ( uint32 unSwitch : { 0, 1 } )
	{
		BSetRegistryValueUint( k_ERegKeyRootCurrentUser, "Software\\Zorvo\\Tavok\\Cafe", "CloudEnabled", unSwitch );
		EXPECT_EQ( player->IsCloudEnabledForAccount(), unSwitch == 1 );
	}
}

TEST_F( CloudFiles, AStreamGetsItsRecordWhenItIsClosed )
{
	Service( "app 10 ufs={ quota=10 maxnumfiles=2 }" );
	CPlayer player;
	EXPECT_EQ( player->FileWriteStreamOpen( 0, k_eRoot, "../a" ), k_GIDNil );

	const FileWriteStreamHandle_t hFirst = player->FileWriteStreamOpen( 0, k_eRoot, "dir/a" );
	const FileWriteStreamHandle_t hOneTooMany = player->FileWriteStreamOpen( 0, k_eRoot, "c" );
	EXPECT_EQ( player.WriteChunk( hFirst, "12" ), k_EResultOK );
	EXPECT_EQ( player.WriteChunk( hFirst, "34" ), k_EResultOK );
	EXPECT_EQ( player.List(), "" );
	EXPECT_EQ( player->FileWriteStreamClose( hFirst ), k_EResultOK );
	EXPECT_EQ( player->FileWriteStreamClose( hFirst ), k_EResultFileNotFound );
	EXPECT_EQ( player.Read( "dir/a" ), "1234" );

	const FileWriteStreamHandle_t hTooLarge = player->FileWriteStreamOpen( 0, k_eRoot, "b" );
	EXPECT_EQ( player.WriteChunk( hTooLarge, "123456" ), k_EResultOK );
	EXPECT_EQ( player.WriteChunk( hTooLarge, "7" ), k_EResultLimitExceeded );
	EXPECT_EQ( player->FileWriteStreamCancel( hTooLarge ), k_EResultFileNotFound );
	EXPECT_FALSE( fs::exists( GamePath( "remote/b" ) ) );

	EXPECT_EQ( player.Write( "b", "x" ), k_EResultOK );
	EXPECT_EQ( player->FileWriteStreamClose( hOneTooMany ), k_EResultLimitExceeded );
	EXPECT_FALSE( fs::exists( GamePath( "remote/c" ) ) );
	EXPECT_EQ( player->FileWriteStreamOpen( 0, k_eRoot, "c" ), k_GIDNil );

	const FileWriteStreamHandle_t hCancelled = player->FileWriteStreamOpen( 0, k_eRoot, "b" );
	EXPECT_EQ( player.WriteChunk( hCancelled, "y" ), k_EResultOK );
	EXPECT_EQ( player->FileWriteStreamCancel( hCancelled ), k_EResultOK );
	EXPECT_EQ( player.Read( "b" ), "x" );
	EXPECT_EQ( player.List(), "dir/a b" );
	EXPECT_EQ( std::distance( fs::directory_iterator( GamePath( "remote" ) ), {} ), 2 );
}

TEST_F( CloudFiles, AFullDiskLeavesSavesAndTheirListAsTheyWere )
{
	CSmallDisk disk;
	PutGameFolderOn( disk );
	CPlayer player;
	ASSERT_EQ( player.Write( "a", "old" ), k_EResultOK );
	ASSERT_EQ( player.Write( "b", "old" ), k_EResultOK );
	ASSERT_EQ( player.Upload(), k_EResultOK );
	const std::string strCache = ReadWholeFile( GamePath( "remotecache.vdf" ) );

	// Part of the second chunk fits into the page of the first.
	const std::string strChunk = RandomBytes( 10000 );
	const FileWriteStreamHandle_t hStream = player->FileWriteStreamOpen( 0, k_eRoot, "stream" );
	EXPECT_EQ( player.WriteChunk( hStream, "head" ), k_EResultOK );
	disk.Fill();
	EXPECT_EQ( player.WriteChunk( hStream, strChunk ), k_EResultFail );
	EXPECT_EQ( player.Write( "a", "new" ), k_EResultIOFailure );

	PutInCloud( "b", "new" );
	player.Reconnect();
	{
		CSpewCapture spew;
		EXPECT_EQ( player.Download(), k_EResultIOFailure );
		EXPECT_THAT( spew.Take(), HasSubstr( "Failed to write file after download (2)" ) );
	}
	EXPECT_EQ( player.Upload(), k_EResultOK );
	EXPECT_EQ( player.Read( "a" ) + player.Read( "b" ) + InCloud( "a" ) + InCloud( "b" ), "oldoldoldnew" );
	EXPECT_EQ( ReadWholeFile( GamePath( "remotecache.vdf" ) ), strCache );

	fs::remove( disk.Path( "filler" ) );
	EXPECT_EQ( player.WriteChunk( hStream, strChunk ), k_EResultOK );
	EXPECT_EQ( player->FileWriteStreamClose( hStream ), k_EResultOK );
	EXPECT_EQ( player.Read( "stream" ), "head" + strChunk );
	EXPECT_EQ( player.Download(), k_EResultOK );
	EXPECT_EQ( player.Read( "b" ), "new" );
}

TEST_F( CloudFiles, ASaveThatAPlayerHasRemovedIsWrittenAgain )
{
	CPlayer player;
	ASSERT_EQ( player.Write( "settings", "default" ), k_EResultOK );
	fs::remove( GamePath( "remote/settings" ) );
	EXPECT_EQ( player.Write( "settings", "default" ), k_EResultOK );
	EXPECT_EQ( player.Read( "settings" ), "default" );
}

TEST_F( CloudFiles, AFileThatCannotBeDeletedStaysInTheCloudToo )
{
	CSmallDisk disk;
	PutGameFolderOn( disk );
	CPlayer player;
	ASSERT_EQ( player.Write( "a", "save" ), k_EResultOK );
	ASSERT_EQ( player.Upload(), k_EResultOK );

	OutputOf( "mount -o remount,ro " + disk.Path() );
	EXPECT_FALSE( player->FileDelete( 0, k_eRoot, "a" ) );
	EXPECT_EQ( player.Upload(), k_EResultOK );
	EXPECT_EQ( player.Read( "a" ) + InCloud( "a" ), "savesave" );
}

TEST_F( CloudFiles, AConsoleTakesItsRecordsFromTheCloudAndKeepsNoCacheFile )
{
	Test_SetOSType( k_EOSTypePS3 );
	PutInCloud( "a", "cloud" );
	CPlayer player;
	EXPECT_EQ( player.Evaluate(), k_EResultOK );
	EXPECT_EQ( player.State(), k_ERemoteStorageSyncStateSynchronized );
	EXPECT_EQ( player->GetFileSize( 0, k_eRoot, "a" ), 5 );

	EXPECT_TRUE( player->FileFetch( 0, k_eRoot, "a" ) );
	EXPECT_EQ( player.Download(), k_EResultOK );
	EXPECT_EQ( ReadWholeFile( BasePath( "tavok/remote/a" ) ), "cloud" );

	WriteWholeFile( BasePath( "tavok/remote/b" ), "persisted" );
	EXPECT_EQ( player->FilePersist( 0, k_eRoot, "b" ), k_EResultOK );
	EXPECT_EQ( player.Upload(), k_EResultOK );
	EXPECT_EQ( InCloud( "b" ), "persisted" );

	EXPECT_EQ( player.Write( "c", "dropped" ), k_EResultOK );
	EXPECT_TRUE( player->FileForget( 0, k_eRoot, "a" ) );
	EXPECT_TRUE( player->ResetFileRequestState( 0 ) );
	EXPECT_EQ( player.List(), "a b" );
	EXPECT_TRUE( player->FilePersisted( 0, k_eRoot, "a" ) );
	EXPECT_FALSE( fs::exists( GamePath( "remotecache.vdf" ) ) );
}
