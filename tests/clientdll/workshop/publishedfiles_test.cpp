/*
 * Drives the client's remote storage interface against a scripted service and checks what both
 * sides end up with when files are shared, published, updated, listed, voted on and deleted. A
 * test typically prepares files and the service's behaviour first, issues an asynchronous call,
 * and waits on the game's pipe for the result that belongs to the returned call handle. It then
 * asks the service which messages arrived or what text lies behind a handle, so a result code
 * alone is seldom the whole proof. Where timing matters, a reply is held or muted before the call
 * is made and released once the competing event has happened. The default player is alice; bob
 * serves as the second account.
 */
#include "tests/clientdll/workshop/workshopfixture.h"

namespace
{
// The order counts: published details are expected to read "map,snow", a request is checked for
// "snow" at index 1, and the update test points at the second element to get a list of one.
const char *s_rgpchTags[] = { "map", "snow" };
const TagList_t k_tags = { s_rgpchTags, 2 };

// Blocks until the call has its result. "Title", "Text" and both tags are what later checks on the
// details compare with, so changing them here breaks those tests. An empty preview name is
// accepted, unlike the name of a file that does not exist.
PublishFileResult_t Publish( CPlayer &player, const char *pchFile, const char *pchPreview = "" )
{
	return player.m_game.WaitForResult< PublishFileResult_t >(
		player->PublishFile( 0, k_eRoot, pchFile, pchPreview, k_nGame, "Title", "Text", 0, &k_tags, 0 ) );
}

// App id 0 works on the files of the calling game. An id can be passed to try a different app,
// which the test on rights expects to be refused.
ShareFileResult_t ShareFile( CPlayer &player, const char *pchFile, AppId_t nAppID = 0 )
{
	return player.m_game.WaitForResult< ShareFileResult_t >( player->FileShare( nAppID, k_eRoot, pchFile ) );
}

// Committing uses the handle up. A second commit of the same handle returns 0 instead of a call,
// so there would be no result to wait for here; the test of that case calls the interface
// directly.
EResult Commit( CPlayer &player, uint64 hUpdate )
{
	return player.m_game.WaitForResult< UpdatePublishedFileResult_t >( player->CommitPublishedFileUpdate( 0, k_eRoot, hUpdate ) )
		.m_eResult;
}

// The flag and the result type belong together: true yields the larger record read here, false
// yields GetPublishedFileDetailsResultOld_t, which has another callback number and size.
GetPublishedFileDetailsResult_t Details( CPlayer &player, PublishedFileId_t nFileID )
{
	return player.m_game.WaitForResult< GetPublishedFileDetailsResult_t >( player->GetPublishedFileDetails( nFileID, true ) );
}
}  // namespace

class PublishedFile : public CWorkshopWorld
{};

// bob publishes from a host process and a machine of his own, so alice can get at the file through
// the service alone and not through a shared cache.
TEST_F( PublishedFile, AnotherUserFindsItSubscribesAndGetsItWithoutAsking )
{
	const std::string strFile = RandomFile( 1'200'000 );
	WriteWholeFile( HomePath( "source" ), strFile );
	// The lambda captures nothing and receives just a path, so the 1.2 million bytes travel to the
	// other process through a file on disk.
	RunHostProcess(
		[]( std::string strSource ) {
			const std::string strContents = ReadWholeFile( strSource );
			UseMachine( "bob" );
			CPlayer bob( "bob" );
			bob.Write( "map.bin", strContents );
			bob.Write( "map.jpg", "picture" );
			EXPECT_EQ( Publish( bob, "map.bin", "map.jpg" ).m_eResult, k_EResultOK );
			EXPECT_EQ( bob.FileState( "map.bin" ), k_ERemoteFileSyncStateInSync );
		},
		HomePath( "source" ) );

	CPlayer alice;
	Advance( 121 );
	const auto found = alice.m_game.WaitForResult< EnumeratePublishedWorkshopFilesResult_t >(
		alice->EnumeratePublishedWorkshopFiles( 0, 0, 0, 50, 7, &k_tags, NULL ) );
	// Stops the test on failure, because the next statement reads the first entry.
	ASSERT_EQ( found.m_cResults, 1 );
	const GetPublishedFileDetailsResult_t details = Details( alice, found.m_rgPublishedFileId[0] );
	EXPECT_STREQ( details.m_rgchTitle, "Title" );
	EXPECT_STREQ( details.m_rgchDescription, "Text" );
	EXPECT_STREQ( details.m_rgchTags, "map,snow" );
	EXPECT_EQ( details.m_idCreator.ToUint64(), Number( "get bob id" ) );
	// The preview's 7 bytes are the length of "picture".
	EXPECT_EQ( std::pair( details.m_cubFile, details.m_cubPreviewFile ), std::pair( 1'200'000, 7 ) );

	// No download is requested for the main file: subscribing sets it off, and its end is
	// announced on the ui pipe, not on that of the game.
	alice->SubscribePublishedFile( 0, details.m_nPublishedFileId );
	alice.m_ui.WaitFor< SubscribedFileDownloadEnded_t >();
	// Comparing inside EXPECT_TRUE keeps a failure from printing over a million random bytes.
	EXPECT_TRUE( ReadWholeFile( UGCPath( "referenced", details.m_hFile ) + "map.bin" ) == strFile );
	Download( alice, details.m_hPreviewFile );
	EXPECT_EQ( ReadUGC( alice, details.m_hPreviewFile ), "picture" );
}

// Each step changes the local file, the cloud or neither, and sharing must hand out the right text
// without a needless upload. The upload count at the end proves which steps transferred data.
TEST_F( PublishedFile, SharingUploadsOnlyWhatTheCloudLacks )
{
	CPlayer alice;
	// Follows the returned handle to the text stored behind it, so a share that succeeds with an
	// outdated handle is noticed too.
	auto SharedText = [&] { return Service( "ugc " + to_string( ShareFile( alice, "%a.txt" ).m_hFile ) + " text" ); };
	alice.Write( "%a.txt", "one" );
	EXPECT_EQ( SharedText(), "one" );
	// The percent sign is doubled in the cloud's name. Commands to the service therefore say
	// "%%a.txt", while calls to the client and paths on disk say "%a.txt".
	EXPECT_EQ( Service( "field ClientUFSShareFile 0 2" ), "%%a.txt" );
	EXPECT_EQ( SharedText(), "one" );
	EXPECT_EQ( Service( "count ClientUFSUploadFileRequest" ), "1" );

	alice.Write( "%a.txt", "two" );
	EXPECT_EQ( SharedText(), "two" );
	// The cloud loses the file without the client being told. Sharing must find that out and
	// upload again, although the local file is unchanged since the last upload.
	Service( "cloud-delete alice 10 \"%%a.txt\"" );
	EXPECT_EQ( SharedText(), "two" );

	// Writing to disk goes past the client's own write call, so the change can be found only by
	// looking at the file itself.
	WriteWholeFile( GamePath( "remote/%a.txt" ), "written by the game itself" );
	EXPECT_EQ( SharedText(), "written by the game itself" );
	EXPECT_EQ( alice.FileState( "%a.txt" ), k_ERemoteFileSyncStateInSync );

	// Now the cloud is ahead and the local file is unchanged, which is no conflict: the cloud's
	// version is shared and nothing is uploaded.
	PutInCloud( "%%a.txt", "elsewhere" );
	EXPECT_EQ( SharedText(), "elsewhere" );

	// The player has yet to choose between two saves.
	alice.Write( "%a.txt", "three" );
	// "three" was written without "elsewhere" having been downloaded, so both sides have moved on
	// from the last common state and neither may overwrite the other.
	alice.Reconnect();
	EXPECT_EQ( alice.Download(), k_EResultRemoteFileConflict );
	EXPECT_EQ( ShareFile( alice, "%a.txt" ).m_eResult, k_EResultRemoteFileConflict );
	// The four uploads are "one", "two", "two" again after the deletion, and the text the game
	// wrote. The repeated share of "one", the share of "elsewhere" and the conflict add none.
	EXPECT_EQ( Service( "count ClientUFSUploadFileRequest" ), "4" );
}

// A modder has published from his laptop since this computer's last synchronization.
TEST_F( PublishedFile, AFileThatHasChangedOnTwoComputersIsPublishedOnlyAfterThePlayerHasChosen )
{
	CPlayer alice;
	alice.Write( "map", "first" );
	const PublishedFileId_t nFileID = Publish( alice, "map" ).m_nPublishedFileId;
	// Makes a new request for every attempt, since a commit ends the life of its handle whatever
	// the result.
	auto Update = [&] {
		const uint64 hUpdate = alice->CreatePublishedFileUpdateRequest( 0, nFileID );
		alice->UpdatePublishedFileFile( hUpdate, "map" );
		return Commit( alice, hUpdate );
	};
	// Two questions in one: the inner command gives the content handle the item now has, the outer
	// one the text behind it. This shows what a subscriber would receive, which can differ from
	// what the cloud holds.
	auto WhatOthersGet = [&] {
		return Service( "ugc " + Service( "workshop-get " + to_string( nFileID ) + " handle" ) + " text" );
	};

	// A local change can come through the client or straight from the game, and both must be
	// recognised. The second round relies on the first having ended with both sides equal, so that
	// "laptop" again counts as a change in the cloud alone.
	for ( const std::string strText : { "written by the client", "written by the game itself" } )
	{
		SCOPED_TRACE( strText );
		PutInCloud( "map", "laptop" );
		EXPECT_EQ( Update(), k_EResultOK ) << "here it has not changed";
		EXPECT_EQ( WhatOthersGet(), "laptop" );

		// "written by the client" takes the first branch; "written by the game itself" does not
		// end in "client" and goes directly to disk.
		if ( strText.ends_with( "client" ) )
			alice.Write( "map", strText );
		else
			WriteWholeFile( GamePath( "remote/map" ), strText );
		// Updating, publishing and sharing each need the file in the cloud, so all three have to
		// stop at the conflict, and the laptop's version must survive them.
		EXPECT_EQ( Update(), k_EResultRemoteFileConflict );
		EXPECT_EQ( Publish( alice, "map" ).m_eResult, k_EResultRemoteFileConflict );
		EXPECT_EQ( ShareFile( alice, "map" ).m_eResult, k_EResultRemoteFileConflict );
		EXPECT_EQ( InCloud( "map" ), "laptop" );

		// Passing true keeps the local version: afterwards the item's text is strText and no
		// longer "laptop".
		EXPECT_EQ( alice.Resolve( true ), k_EResultOK );
		EXPECT_EQ( Update(), k_EResultOK );
		EXPECT_EQ( WhatOthersGet(), strText );
	}
}

// The game itself writes the map. The cloud gets it, but the line breaks before the cloud says so, and the modder clicks again.
TEST_F( PublishedFile, AnUploadThatIsRepeatedAfterABreakOfTheLineIsNoConflictWithItself )
{
	CPlayer alice;
	alice.Write( "map", "first" );
	EXPECT_EQ( Publish( alice, "map" ).m_eResult, k_EResultOK );

	WriteWholeFile( GamePath( "remote/map" ), "second" );
	// Together these two commands let the data arrive and hide that fact: the first chunk is
	// handled as usual before the connection drops, and the later question whether the upload is
	// finished gets no answer.
	Service( "mute ClientUFSUploadFileFinished" );
	Service( "once ClientUFSUploadFileChunk usual; drop" );
	const TavokAPICall_t hCall = alice->FileShare( 0, k_eRoot, "map" );
	// No reply will come to end the call, so the clock has to be moved until it gives up.
	AdvanceUntil( [&] { return BCompleted( alice.m_game, hCall ); }, 60, 5 );
	EXPECT_EQ( alice.m_game.WaitForResult< ShareFileResult_t >( hCall ).m_eResult, k_EResultTimeout );
	// The client reports a timeout although the cloud already has "second". Its own record still
	// says "first".
	EXPECT_EQ( InCloud( "map" ), "second" );

	Service( "unmute ClientUFSUploadFileFinished" );
	// Compared with "first", both sides have changed, which would look like a conflict. The
	// contents are equal, though, so publishing must go through.
	EXPECT_EQ( Publish( alice, "map" ).m_eResult, k_EResultOK );

	// He takes the change back. Other computers see only by a later time stamp that the file has changed again.
	const uint64 timeSecond = std::stoull( InCloud( "map", "time" ) );
	EXPECT_EQ( alice.Write( "map", "first" ), k_EResultOK );
	EXPECT_EQ( Publish( alice, "map" ).m_eResult, k_EResultOK );
	EXPECT_EQ( InCloud( "map" ), "first" );
	EXPECT_GT( std::stoull( InCloud( "map", "time" ) ), timeSecond );
}

// The request is held after the client has decided to send "one" and before the upload is over.
// The end of that upload must not mark the newer "second" as synchronised.
TEST_F( PublishedFile, AFileThatIsWrittenWhileItIsBeingSharedStillNeedsAnUpload )
{
	CPlayer alice;
	alice.Write( "a", "one" );
	Service( "once ClientUFSUploadFileRequest hold; usual" );
	const TavokAPICall_t hCall = alice->FileShare( 0, k_eRoot, "a" );
	// Without this wait the write could come before the upload has begun, and "second" would be
	// the text that is sent.
	WaitForMessages( "ClientUFSUploadFileRequest" );
	EXPECT_EQ( alice.Write( "a", "second" ), k_EResultOK );
	Service( "release ClientUFSUploadFileRequest" );
	EXPECT_EQ( alice.m_game.WaitForResult< ShareFileResult_t >( hCall ).m_eResult, k_EResultOK );
	EXPECT_EQ( InCloud( "a" ), "one" );

	// Sharing succeeded for the old text, so the file still counts as changed, and a normal upload
	// brings the new one.
	EXPECT_EQ( alice.FileState( "a" ), k_ERemoteFileSyncStateNeedsUpload );
	EXPECT_EQ( alice.Upload(), k_EResultOK );
	EXPECT_EQ( InCloud( "a" ), "second" );
}

// The upload has a connection of its own, which outlives the session. It ends while the service has yet to accept bob.
TEST_F( PublishedFile, AnUploadIsNotSharedByThePersonWhoLogsOnMeanwhile )
{
	CPlayer player;
	player.Write( "a", "text" );
	Service( "once ClientUFSUploadFileRequest hold; usual" );
	const TavokAPICall_t hCall = player->FileShare( 0, k_eRoot, "a" );
	WaitForMessages( "ClientUFSUploadFileRequest" );

	player.m_ui.LogOff();
	// Holding bob's logon opens a gap in which alice's session is over and his is not yet
	// accepted; the upload is made to end within that gap.
	Service( "once ClientLogon hold; usual" );
	player.m_ui.BeginLogOn( "bob" );
	// alice's logon was the first message of this kind, so bob's is the second.
	WaitForMessages( "ClientLogon", 2 );
	Service( "release ClientUFSUploadFileRequest" );
	WaitForService( "cloud-file alice 10 a text", "text" );
	// Gives the client a chance to handle the finished upload before bob is let in.
	WaitForFrame();
	Service( "release ClientLogon" );
	// The text did reach alice's cloud, but the sharing step belongs to a session that is gone. It
	// must not be sent under bob's name, hence the timeout and the count of 0.
	EXPECT_EQ( player.m_game.WaitForResult< ShareFileResult_t >( hCall ).m_eResult, k_EResultTimeout );
	EXPECT_EQ( Service( "count ClientUFSShareFile" ), "0" );
}

// bob's cloud has a newer save than this machine.
TEST_F( PublishedFile, AnUploadDoesNotTouchTheCloudOfThePersonWhoLogsOnWhileItConnects )
{
	CPlayer player;
	player.Write( "a", "alice" );
	Service( "set cloud=swallow" );
	// No message reaches the service while its cloud swallows the connection, so a growing number
	// of connections is the sign that the upload has begun.
	const int cBefore = CountTCPConnections();
	const TavokAPICall_t hCall = player->FileShare( 0, k_eRoot, "a" );
	WaitUntil( [=] { return CountTCPConnections() > cBefore; } );

	player.Reconnect( "bob" );
	// bob has a file of the same name. If the waiting upload went on under his account, it would
	// replace "elsewhere" in his cloud.
	player.Write( "a", "bob" );
	Service( "cloud-put bob 10 a elsewhere" );
	Service( "set cloud=open" );
	EXPECT_EQ( player.m_game.WaitForResult< ShareFileResult_t >( hCall ).m_eResult, k_EResultConnectionFailed );
	EXPECT_EQ( Service( "cloud-file bob 10 a text" ), "elsewhere" );
}

TEST_F( PublishedFile, NothingIsPublishedWithoutItsFilesOrTheRightToPublish )
{
	CPlayer alice;
	alice.Write( "a", "text" );
	// A failed share must also leave an invalid handle, so that a caller who looks at the handle
	// alone is not misled.
	const ShareFileResult_t missing = ShareFile( alice, "missing" );
	EXPECT_EQ( missing.m_eResult, k_EResultFileNotFound );
	EXPECT_EQ( missing.m_hFile, k_UGCHandleInvalid );
	EXPECT_EQ( ShareFile( alice, "a", 900004 ).m_eResult, k_EResultFail );

	// The two refusals surface differently: one in the query about the file is passed on as
	// k_EResultAccessDenied, while one at the cloud login becomes k_EResultConnectionFailed.
	Service( "once ClientUFSGetSingleFileInfo reply ClientUFSGetSingleFileInfoResponse 1=15" );
	EXPECT_EQ( Publish( alice, "a" ).m_eResult, k_EResultAccessDenied );
	Service( "once ClientUFSLoginRequest reply ClientUFSLoginResponse 1=15" );
	EXPECT_EQ( Publish( alice, "a" ).m_eResult, k_EResultConnectionFailed );
	const PublishFileResult_t noPreview = Publish( alice, "a", "missing" );
	EXPECT_EQ( noPreview.m_eResult, k_EResultFileNotFound );
	EXPECT_EQ( noPreview.m_nPublishedFileId, k_PublishedFileIdInvalid );

	// This pipe belongs to another app and is refused in two ways: creating an update returns a
	// nil handle at once, whereas publishing returns a call that ends with k_EResultFail.
	CClient reserved = alice.m_ui.NewPipe( 900005 );
	IClientRemoteStorage &storage = reserved.Get( &IClientEngine::GetIClientRemoteStorage );
	EXPECT_EQ( storage.CreatePublishedFileUpdateRequest( 0, 1 ), k_GIDNil );
	EXPECT_EQ( reserved.WaitForResult< PublishFileResult_t >( storage.PublishFile( 0, k_eRoot, "a", "", 10, "", "", 0, NULL, 0 ) )
				   .m_eResult,
		k_EResultFail );

	// The account is limited at the service first, and a new session then makes the client learn
	// of it.
	Service( "account alice limited=1" );
	alice.Reconnect();
	Settle();
	EXPECT_EQ( Publish( alice, "a" ).m_eResult, k_EResultInsufficientPrivilege );
	EXPECT_EQ( alice->CreatePublishedFileUpdateRequest( 0, 1 ), k_GIDNil );
	// Covers the whole test: every attempt above failed before a publish message was sent.
	EXPECT_EQ( Service( "count ClientUCMPublishFile" ), "0" );
}

TEST_F( PublishedFile, AVideoIsNamedByItsWatchPage )
{
	CPlayer alice;
	alice.Write( "still.jpg", "picture" );
	const std::string strPage = "http://video.example/watch?v=";
	auto FromURL = [&]( const std::string &strURL ) {
		return alice->PublishVideoFromURL( 0, k_eRoot, strURL.c_str(), "still.jpg", k_nGame, "Title", "", 0, NULL );
	};
	// Refused at once, with no call to wait for: an empty id, an empty id followed by a parameter,
	// an id of 15 characters, and a page on another host.
	for ( const std::string &strURL :
		{ strPage, strPage + "&a", strPage + "123456789012345", std::string( "http://other.example/watch?v=a" ) } )
		EXPECT_EQ( FromURL( strURL ), k_uAPICallInvalid ) << strURL;

	// The id "a-b_5678901234" has 14 characters and is accepted. It ends at the "&", so "&t=5" is
	// missing from the address stored with the item.
	const auto video = alice.m_game.WaitForResult< PublishFileResult_t >( FromURL( strPage + "a-b_5678901234&t=5" ) );
	const GetPublishedFileDetailsResult_t details = Details( alice, video.m_nPublishedFileId );
	EXPECT_EQ( details.m_rgchURL, strPage + "a-b_5678901234" );
	EXPECT_EQ( details.m_unFileType, 4u );

	Service( "once ClientUFSGetSingleFileInfo reply ClientUFSGetSingleFileInfoResponse 1=15" );  // the preview has a second try
	const TavokAPICall_t hCall = alice->PublishVideo( 0, 2, "channel", "clip", k_eRoot, "still.jpg", k_nGame, "", "", 0, NULL );
	EXPECT_EQ( alice.m_game.WaitForResult< PublishFileResult_t >( hCall ).m_eResult, k_EResultOK );
	// Messages are counted from 0, and -1 picks the latest, which here is the one sent by
	// PublishVideo.
	for ( auto [pchField, pchValue] :
		{ std::pair( "2", "still.jpg" ), { "12.size", "0" }, { "13", "2" }, { "14", "channel" }, { "15", "clip" } } )
		EXPECT_EQ( Service( std::string( "field ClientUCMPublishFile -1 " ) + pchField ), pchValue );
}

// An update carries just the fields that were set, so the description stays "Text" when the title
// alone changes.
TEST_F( PublishedFile, AnUpdateChangesWhatWasSetAndIsCommittedOnce )
{
	CPlayer alice;
	alice.Write( "a", "first" );
	const PublishedFileId_t nFileID = Publish( alice, "a" ).m_nPublishedFileId;

	uint64 hUpdate = alice->CreatePublishedFileUpdateRequest( 0, nFileID );
	EXPECT_TRUE( alice->UpdatePublishedFileTitle( hUpdate, "New" ) );
	EXPECT_EQ( Commit( alice, hUpdate ), k_EResultOK );
	// Called directly because a used handle gives 0, not a call that could be waited for.
	EXPECT_EQ( alice->CommitPublishedFileUpdate( 0, k_eRoot, hUpdate ), 0u );
	GetPublishedFileDetailsResult_t details = Details( alice, nFileID );
	EXPECT_STREQ( details.m_rgchTitle, "New" );
	EXPECT_STREQ( details.m_rgchDescription, "Text" );

	alice.Write( "b", "second" );
	alice.Write( "b.jpg", "jpg" );
	const TagList_t oneTag = { s_rgpchTags + 1, 1 };
	hUpdate = alice->CreatePublishedFileUpdateRequest( 0, nFileID );
	alice->UpdatePublishedFileFile( hUpdate, "b" );
	alice->UpdatePublishedFilePreviewFile( hUpdate, "b.jpg" );
	alice->UpdatePublishedFileDescription( hUpdate, "More" );
	alice->UpdatePublishedFileSetChangeDescription( hUpdate, "Why" );
	alice->UpdatePublishedFileVisibility( hUpdate, 2 );
	alice->UpdatePublishedFileURL( hUpdate, "http://a.example" );
	// Setting the tags to NULL afterwards must not wipe the list, so "snow" is still expected.
	// Clearing the requests of the other game must leave this one alive too.
	alice->UpdatePublishedFileTags( hUpdate, &oneTag );
	alice->UpdatePublishedFileTags( hUpdate, NULL );
	alice->ClearPublishFileUpdateRequests( k_nOtherGame );
	EXPECT_EQ( Commit( alice, hUpdate ), k_EResultOK );
	details = Details( alice, nFileID );
	// The sizes are those of "second", 6 bytes, and "jpg", 3 bytes.
	EXPECT_EQ( std::tuple( details.m_cubFile, details.m_cubPreviewFile, details.m_nVisibility ), std::tuple( 6, 3, 2 ) );
	EXPECT_STREQ( details.m_rgchTitle, "New" );
	EXPECT_STREQ( details.m_rgchDescription, "More" );
	EXPECT_STREQ( details.m_rgchURL, "http://a.example" );
	EXPECT_STREQ( details.m_rgchTags, "snow" );
	EXPECT_EQ( Service( "field ClientUCMUpdatePublishedFile -1 15" ), "Why" );

	hUpdate = alice->CreatePublishedFileUpdateRequest( 0, nFileID );
	alice->UpdatePublishedFileFile( hUpdate, "missing" );
	EXPECT_EQ( Commit( alice, hUpdate ), k_EResultFileNotFound );
	EXPECT_EQ( Commit( alice, alice->CreatePublishedFileUpdateRequest( 0, k_PublishedFileIdInvalid ) ), k_EResultFileNotFound );
	// Just the two successful commits were sent. The missing file and the invalid id ended with an
	// error inside the client.
	EXPECT_EQ( Service( "count ClientUCMUpdatePublishedFile" ), "2" );

	// Clearing for the request's own game does drop it, and its handle is refused from then on.
	hUpdate = alice->CreatePublishedFileUpdateRequest( 0, nFileID );
	alice->ClearPublishFileUpdateRequests( k_nGame );
	EXPECT_FALSE( alice->UpdatePublishedFileTitle( hUpdate, "Late" ) );
}

TEST_F( PublishedFile, AnUpdateThatIsCommittedBeforeTheFirstLogonWaitsForIt )
{
	const PublishedFileId_t nFileID = Number( "workshop-fill alice 10 1" );
	// Plain pipes replace CPlayer here, because the request has to be created and committed before
	// anybody logs on.
	CClient ui = CClient::Global();
	CClient game = ui.NewPipe( k_nGame );
	IClientRemoteStorage &storage = game.Get( &IClientEngine::GetIClientRemoteStorage );
	const uint64 hUpdate = storage.CreatePublishedFileUpdateRequest( 0, nFileID );
	EXPECT_TRUE( storage.UpdatePublishedFileTitle( hUpdate, "New" ) );
	const TavokAPICall_t hCall = storage.CommitPublishedFileUpdate( 0, k_eRoot, hUpdate );
	ui.LogOn( "alice" );
	EXPECT_EQ( game.WaitForResult< UpdatePublishedFileResult_t >( hCall ).m_eResult, k_EResultOK );
}

// The session waits for the list of available services, and so does the call.
TEST_F( PublishedFile, AnUpdateThatIsCommittedBeforeTheFirstLogonIsNotForTheSecondPerson )
{
	const PublishedFileId_t nFileID = Number( "workshop-fill alice 10 1" );
	// Keeps alice's session from becoming ready, so the commit is still waiting when she logs off.
	// Once bob's session is complete, the call must have ended with a timeout instead of being
	// sent for him.
	Service( "mute 5501" );
	CClient ui = CClient::Global();
	CClient game = ui.NewPipe( k_nGame );
	IClientRemoteStorage &storage = game.Get( &IClientEngine::GetIClientRemoteStorage );
	const TavokAPICall_t hCall =
		storage.CommitPublishedFileUpdate( 0, k_eRoot, storage.CreatePublishedFileUpdateRequest( 0, nFileID ) );
	ui.LogOn( "alice" );
	ui.LogOff();
	Service( "unmute 5501" );
	ui.LogOn( "bob" );
	EXPECT_EQ( game.WaitForResult< UpdatePublishedFileResult_t >( hCall ).m_eResult, k_EResultTimeout );
	EXPECT_EQ( Service( "count ClientUCMUpdatePublishedFile" ), "0" );
}

TEST_F( PublishedFile, DetailsAreCutToTheirFields )
{
	const std::string strID =
		Service( "workshop-item bob 10 text title=" + std::string( 300, 't' ) + " description=" + std::string( 500, 'd' ) );
	const PublishedFileId_t nFileID = std::stoull( strID );
	CPlayer alice;
	const auto old =
		alice.m_game.WaitForResult< GetPublishedFileDetailsResultOld_t >( alice->GetPublishedFileDetails( nFileID, false ) );
	// Of 300 and 500 characters the old record keeps 128 and 256; the newer one has room for the
	// whole description.
	EXPECT_EQ( old.m_rgchTitle, std::string( 128, 't' ) );
	EXPECT_EQ( old.m_rgchDescription, std::string( 256, 'd' ) );
	EXPECT_EQ( Details( alice, nFileID ).m_rgchDescription, std::string( 500, 'd' ) );

	// The lengths are chosen around the limit: 1000 + 1 + 23 = 1024 characters still fit. Adding
	// "c" changes nothing but the truncation flag. With a second tag of 25 characters the sum is
	// 1026, so that tag is left out, the comma before it stays, and "c" is not added although it
	// would fit.
	const std::string a( 1000, 'a' ), b( 23, 'b' );
	const std::tuple< std::string, std::string, bool > k_rgCases[] = {
		{ a + " " + b, a + "," + b, false },
		{ a + " " + b + " c", a + "," + b, true },
		{ a + " " + b + "bb c", a + ",", true },
	};
	for ( const auto &[strTags, strJoined, bTruncated] : k_rgCases )
	{
		Service( "workshop-set " + strID + " tags={ " + strTags + " }" );
		const GetPublishedFileDetailsResult_t details = Details( alice, nFileID );
		EXPECT_EQ( details.m_rgchTags, strJoined );
		EXPECT_EQ( details.m_bTagsTruncated, bTruncated );
	}

	// Even a failed answer names the id that was asked for, so the caller can tell which item is
	// unknown.
	const GetPublishedFileDetailsResult_t unknown = Details( alice, 5 );
	EXPECT_EQ( std::pair( unknown.m_eResult, unknown.m_nPublishedFileId ), std::pair( k_EResultFileNotFound, 5ull ) );
}

TEST_F( PublishedFile, ListsHoldFiftyEntriesAndTellTheTotal )
{
	// The service may send 60 entries per page, more than the 50 a result record holds, so the
	// client has to cut the list and still report the total of 70.
	Service( "set workshop-page=60" );
	const PublishedFileId_t nFirst = Number( "workshop-fill alice 10 70 subscriber=alice" );
	CPlayer alice;
	// The first argument is there just to select the result type. All lists start at index 2, so
	// their last entry, number 49, is the item nFirst + 2 + 49 = nFirst + 51.
	auto Check = [&]< class TResult >( TResult, TavokAPICall_t hCall ) {
		SCOPED_TRACE( TResult::k_iCallback );
		const TResult list = alice.m_game.WaitForResult< TResult >( hCall );
		EXPECT_EQ( std::tuple( list.m_eResult, list.m_cResults, list.m_cTotalResults ), std::tuple( k_EResultOK, 50, 70u ) );
		EXPECT_EQ( list.m_rgPublishedFileId[49], nFirst + 51 );
		return list;
	};
	const CTavokID idAlice( Number( "get alice id" ) );
	Check( EnumerateUserPublishedFilesResult_t(), alice->EnumerateUserPublishedFiles( 0, 2, 0 ) );
	Check( EnumerateUserSharedWorkshopFilesResult_t(), alice->EnumerateUserSharedWorkshopFiles( 0, idAlice, 2, NULL, &k_tags ) );
	EXPECT_NE(
		Check( EnumerateUserSubscribedFilesResult_t(), alice->EnumerateUserSubscribedFiles( 0, 2 ) ).m_rgrtimeSubscribed[49],
		0u );
	Check( EnumerateUserSubscribedFilesResult_t(), alice->EnumerateUserSubscribedFilesWithUpdates( 0, 2, 99 ) );
	EXPECT_EQ( Service( "field ClientUCMEnumerateUserSubscribedFilesWithUpdates 0 3" ), "99" );
	EXPECT_EQ( Service( "field ClientUCMGetPublishedFilesForUser 0 4[1]" ), "snow" );

	// One entry more than a record can hold is refused by the client itself, as the count of 0
	// requests shows.
	const TavokAPICall_t hTooMany = alice->EnumeratePublishedWorkshopFiles( 0, 0, 0, 51, 0, NULL, NULL );
	EXPECT_EQ( alice.m_game.WaitForResult< EnumeratePublishedWorkshopFilesResult_t >( hTooMany ).m_eResult, k_EResultFail );
	EXPECT_EQ( Service( "count CREEnumeratePublishedFiles" ), "0" );
}

TEST_F( PublishedFile, VotesActionsUnsubscribingAndDeletingReachTheService )
{
	const PublishedFileId_t nFileID = Number( "workshop-fill alice 10 1 subscriber=alice" );
	// bob votes for the item and alice, below, against it. That gives one vote each way and a
	// score of 0.5.
	Service( "workshop-vote bob " + to_string( nFileID ) + " 1" );
	CPlayer alice;
	CClient &game = alice.m_game;
	EXPECT_EQ( game.WaitForResult< UpdateUserPublishedItemVoteResult_t >( alice->UpdateUserPublishedItemVote( nFileID, false ) )
				   .m_nPublishedFileId,
		nFileID );
	EXPECT_EQ( game.WaitForResult< GetUserPublishedItemVoteDetailsResult_t >( alice->GetUserPublishedItemVoteDetails( nFileID ) )
				   .m_nVote,
		2 );
	const auto summary = game.WaitForResult< GetCREItemVoteSummaryResult_t >( alice->GetCREItemVoteSummary( nFileID ) );
	EXPECT_EQ( std::tuple( summary.m_cVotesFor, summary.m_cVotesAgainst, summary.m_flScore ), std::tuple( 1, 1, 0.5f ) );
	EXPECT_EQ( game.WaitForResult< EnumeratePublishedWorkshopFilesResult_t >(
					   alice->EnumeratePublishedWorkshopFiles( 0, 0, 0, 1, 0, NULL, NULL ) )
				   .m_rgflScore[0],
		0.5f );
	// The reply is well formed but speaks of item 5. The client must look for the id it asked
	// about and not simply take the first entry.
	Service( "once CREItemVoteSummary reply CREItemVoteSummaryResponse 1=1 2={ 1=u64:5 2=9 }" );
	EXPECT_EQ( game.WaitForResult< GetCREItemVoteSummaryResult_t >( alice->GetCREItemVoteSummary( nFileID ) ).m_eResult,
		k_EResultFileNotFound );

	EXPECT_EQ(
		game.WaitForResult< SetUserPublishedFileActionResult_t >( alice->SetUserPublishedFileAction( 0, nFileID, 1 ) ).m_nAction,
		1 );
	const auto acted = game.WaitForResult< EnumeratePublishedFilesByUserActionResult_t >(
		alice->EnumeratePublishedFilesByUserAction( 0, 1, 0 ) );
	EXPECT_EQ( acted.m_rgPublishedFileId[0], nFileID );
	EXPECT_NE( acted.m_rgrtimeOfAction[0], 0u );

	// Waiting for each result makes sure the service has handled the request before it is asked
	// about its state.
	game.WaitForResult< UnsubscribePublishedFileResult_t >( alice->UnsubscribePublishedFile( 0, nFileID ) );
	EXPECT_EQ( Service( "workshop-subscriptions alice" ), "-" );
	game.WaitForResult< DeletePublishedFileResult_t >( alice->DeletePublishedFile( nFileID ) );
	EXPECT_EQ( Service( "workshop-get " + to_string( nFileID ) + " title" ), "absent" );
}

TEST_F( PublishedFile, EveryCallEndsWithOneResultWhenTheServiceIsSilentOrAway )
{
	CPlayer alice;
	alice.Write( "a", "text" );
	// With "a" in the cloud beforehand, sharing and publishing have nothing to upload and get as
	// far as the requests that are silenced below.
	ASSERT_EQ( alice.Upload(), k_EResultOK );
	const int k_rgnRequests[] = { 5226, 5232, 7311, 7313, 7315, 7317, 7319, 7321, 7323, 7325, 7360, 7364, 7366, 7378, 8503, 8507,
		8509, 8511 };
	for ( int nMsg : k_rgnRequests )
		Service( "on " + to_string( nMsg ) + " silence" );

	// In the first round alice is logged on and gets no answers; in the second she is logged off,
	// and the same calls must end with the other result.
	for ( EResult eExpected : { k_EResultTimeout, k_EResultNotLoggedOn } )
	{
		// The initialisers run in order, so all the calls are pending together before the first is
		// checked. The numbers and sizes are written out to pin the binary layout that games rely
		// on; a changed record makes GetAPICallResult fail here.
		const struct
		{
			TavokAPICall_t m_hCall;
			int m_iCallback;
			int m_cubResult;
		} k_rgCalls[] = {
			{ alice->FileShare( 0, k_eRoot, "a" ), 1307, 12 },
			{ alice->UGCDownload( 1, false, 0 ), 1308, 32 },
			{ alice->PublishFile( 0, k_eRoot, "a", "", 10, "", "", 0, NULL, 0 ), 1309, 12 },
			{ alice->GetPublishedFileDetails( 1, false ), 1310, 1740 },
			{ alice->DeletePublishedFile( 1 ), 1311, 12 },
			{ alice->EnumerateUserPublishedFiles( 0, 0, 0 ), 1312, 412 },
			{ alice->SubscribePublishedFile( 0, 1 ), 1313, 4 },
			{ alice->EnumerateUserSubscribedFiles( 0, 0 ), 1314, 612 },
			{ alice->EnumerateUserSubscribedFilesWithUpdates( 0, 0, 0 ), 1314, 612 },
			{ alice->UnsubscribePublishedFile( 0, 1 ), 1315, 4 },
			{ alice->CommitPublishedFileUpdate( 0, k_eRoot, alice->CreatePublishedFileUpdateRequest( 0, 1 ) ), 1316, 12 },
			{ alice->UGCDownload( 2, true, 0 ), 1317, 288 },
			{ alice->GetPublishedFileDetails( 1, true ), 1318, 9744 },
			{ alice->EnumeratePublishedWorkshopFiles( 0, 0, 0, 50, 0, NULL, NULL ), 1319, 612 },
			{ alice->GetCREItemVoteSummary( 1 ), 1320, 28 },
			{ alice->UpdateUserPublishedItemVote( 1, true ), 1324, 12 },
			{ alice->GetUserPublishedItemVoteDetails( 1 ), 1325, 16 },
			{ alice->EnumerateUserSharedWorkshopFiles( 0, CTavokID(), 0, NULL, NULL ), 1326, 412 },
			{ alice->SetUserPublishedFileAction( 0, 1, 0 ), 1327, 16 },
			{ alice->EnumeratePublishedFilesByUserAction( 0, 0, 0 ), 1328, 616 },
		};
		for ( int nMsg : k_rgnRequests )
			WaitForMessages( nMsg );

		for ( const auto &call : k_rgCalls )
		{
			SCOPED_TRACE( call.m_iCallback );
			AdvanceUntil( [&] { return BCompleted( alice.m_game, call.m_hCall ); }, 90, 5 );
			// The records differ in type but begin with a 32-bit result code, so they can be read
			// as plain integers: 1740 bytes give 435 of them, and the first is compared.
			std::vector< int32 > vecRecord( call.m_cubResult / 4 );
			bool bFailed;
			EXPECT_TRUE( alice.m_game.Utils().GetAPICallResult(
				call.m_hCall, vecRecord.data(), call.m_cubResult, call.m_iCallback, &bFailed ) );
			EXPECT_EQ( vecRecord[0], eExpected );
		}
		// One completion callback per call, neither lost nor sent twice.
		EXPECT_EQ( alice.m_game.TakeAllBytes( 703 ).size(), std::size( k_rgCalls ) );
		if ( eExpected == k_EResultTimeout )
			alice.m_ui.LogOff();
	}
}
