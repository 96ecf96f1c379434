/*
 * Checks how the client downloads subscribed workshop files by itself, from learning about a
 * subscription to the finished file in the cache. Subscriptions are set up at the service; the
 * client hears of them through a periodic enumeration, which Enumerate sets off by moving the
 * clock, or through a notice that is pushed to it. Progress is followed on the ui pipe through the
 * callbacks for queued, started, paused and ended downloads. Holding the HTTP replies freezes
 * downloads midway until "http-clear", which gives the tests time to pause, cancel, or change the
 * account.
 */
#include "clientdll/workshop/subscribedfilemanager.h"
#include "core1/convar.h"
#include "interfaces/iclientconfigstore.h"
#include "tests/clientdll/workshop/workshopfixture.h"

#include <numeric>

namespace
{
using IDs_t = std::vector< PublishedFileId_t >;

// Empties the queue of this callback without waiting, so a later call reports only what has
// arrived since. The order is kept, and comparisons with IDRange depend on it.
template < class TCallback >
IDs_t TakeIDs( CClient &client )
{
	IDs_t vecIDs;
	for ( const TCallback &callback : client.TakeAll< TCallback >() )
		vecIDs.push_back( callback.m_nPublishedFileId );
	return vecIDs;
}

// Matches "workshop-fill", which numbers its items consecutively: 5 and 3 give 5, 6, 7.
IDs_t IDRange( PublishedFileId_t nFirst, int cIDs )
{
	IDs_t vecIDs( cIDs );
	std::iota( vecIDs.begin(), vecIDs.end(), nFirst );
	return vecIDs;
}

// The stored value is the reverse of the parameter: true writes 0. The 0 has to be written as
// well, since an app without the entry does not count as installed.
void MarkInstalled( CPlayer &player, AppId_t nAppID, bool bAutoUpdate = true )
{
	const std::string strKey = "Software\\Zorvo\\Tavok\\Apps\\" + to_string( nAppID ) + "\\DisableAutoUpdate";
	player.m_ui.Get( &IClientEngine::GetIClientConfigStore ).SetInt( k_EConfigStoreInstall, strKey.c_str(), !bAutoUpdate );
}

// Counts ended downloads, and a failed one ends too. Callers that need success have to look at the
// file or the size.
void WaitForDownloads( CPlayer &player, int cFiles = 1 )
{
	for ( int i = 0; i < cFiles; i++ )
		player.m_ui.WaitFor< SubscribedFileDownloadEnded_t >();
}
}  // namespace

class Subscriptions : public CWorkshopWorld
{
protected:
	// Subscriptions of an app without this setting are not fetched, so it has to be in place
	// before a player exists.
	Subscriptions() { Service( "app 10 common/workshop_visible=1" ); }

	// Lets the first enumeration of a session run, as far as the first request for the game.
	void Enumerate( CPlayer &player )
	{
		MarkInstalled( player, k_nGame );
		// Counted before the clock moves, so that requests of an earlier session or account cannot
		// be taken for the new one.
		const int cBefore = Number( "count ClientUCMEnumerateUserSubscribedFilesWithUpdates" );
		Advance( 121 );
		WaitForMessages( "ClientUCMEnumerateUserSubscribedFilesWithUpdates", cBefore + 1 );
		Settle();
	}

	// Creates an item of bob's and then points it at content that is already shared. The id stays
	// text because it goes back into further commands.
	std::string Publish( UGCHandle_t hUGC )
	{
		const std::string strID = Service( "workshop-item bob 10" );
		Service( "workshop-set " + strID + " handle=" + to_string( hUGC ) );
		return strID;
	}
};

TEST_F( Subscriptions, AreDownloadedForInstalledAppsEightAtATimeAndOnlyOnce )
{
	// Three apps with subscriptions, of which one qualifies: app 20 has automatic updates turned
	// off by the player, and app 30 does not show its workshop.
	Service( "app 20 common/workshop_visible=1" );
	Service( "app 30 common/workshop_visible=0" );
	Service( "package 10 apps={ 10 20 30 }" );
	const PublishedFileId_t nFirst = Number( "workshop-fill bob 10 250 subscriber=alice" );
	Service( "workshop-fill bob 20 1 subscriber=alice" );
	Service( "workshop-fill bob 30 1 subscriber=alice" );
	Service( "http /ugc/* hold=1" );
	{
		// The block ends this client, so the one created after it has to find out from disk what
		// was already downloaded.
		CPlayer alice;
		MarkInstalled( alice, 20, false );
		MarkInstalled( alice, 30 );
		Enumerate( alice );
		WaitUntil( [&] { return alice->GetSubscribedFileDownloadCount() > 0; } );
		WaitForMessages( "ClientUFSGetUGCDetails", 8 );
		Settle();
		// 250 subscriptions in pages of 100 need three requests, starting at 0, 100 and 200, all
		// for app 10.
		ASSERT_EQ( Service( "count ClientUCMEnumerateUserSubscribedFilesWithUpdates" ), "3" );
		for ( int i = 0; i < 3; i++ )
		{
			EXPECT_EQ( Service( "field ClientUCMEnumerateUserSubscribedFilesWithUpdates " + to_string( i ) + " 1" ), "10" );
			EXPECT_EQ( Service( "field ClientUCMEnumerateUserSubscribedFilesWithUpdates " + to_string( i ) + " 2" ),
				to_string( i * 100 ) );
		}
		EXPECT_EQ( Service( "count ClientUFSGetUGCDetails" ), "8" );
		// Every file is queued at once, but just eight are started.
		EXPECT_EQ( TakeIDs< SubscribedFileDownloadQueued_t >( alice.m_ui ), IDRange( nFirst, 250 ) );
		EXPECT_EQ( TakeIDs< SubscribedFileDownloadStarted_t >( alice.m_ui ), IDRange( nFirst, 8 ) );

		PublishedFileId_t nFileID;
		uint32 cubDownloaded, cubExpected;
		AppId_t nAppID;
		// Index 7 is the last running download and 8 is already out of range: files that wait for
		// a slot are not reported, whether asked for by index or by id. The expected 6 bytes are
		// the text "item 7".
		EXPECT_TRUE( alice->BGetSubscribedFileDownloadInfo( 7, &nFileID, &cubDownloaded, &cubExpected, &nAppID ) );
		EXPECT_EQ( std::tuple( nFileID, cubDownloaded, cubExpected, nAppID ), std::tuple( nFirst + 7, 0u, 6u, k_nGame ) );
		EXPECT_FALSE( alice->BGetSubscribedFileDownloadInfo( 8, &nFileID, &cubDownloaded, &cubExpected, &nAppID ) );
		EXPECT_FALSE( alice->BGetSubscribedFileDownloadInfo( nFirst + 8, &cubDownloaded, &cubExpected, &nAppID ) );

		alice->PauseSubscribedFileDownloadsForApp( 20 );
		EXPECT_THAT( TakeIDs< SubscribedFileDownloadPaused_t >( alice.m_ui ), IsEmpty() );
		// A pause covers the waiting files too, hence 250 callbacks and not eight. The running
		// transfers then stop without an end being announced, and no waiting file takes their
		// place.
		alice->PauseSubscribedFileDownloadsForApp( k_nGame );
		EXPECT_EQ( TakeIDs< SubscribedFileDownloadPaused_t >( alice.m_ui ), IDRange( nFirst, 250 ) );
		Service( "http-clear" );
		WaitUntil( [&] { return alice->GetSubscribedFileDownloadCount() == 0; } );
		EXPECT_THAT( TakeIDs< SubscribedFileDownloadEnded_t >( alice.m_ui ), IsEmpty() );
		EXPECT_EQ( Service( "count ClientUFSGetUGCDetails" ), "8" );

		alice->ResumeAllSubscribedFileDownloads();
		WaitForDownloads( alice, 250 );
		// The first eight are announced as started again, yet the service sees 250 requests for
		// 250 files, so none was fetched twice.
		EXPECT_EQ( TakeIDs< SubscribedFileDownloadStarted_t >( alice.m_ui ), IDRange( nFirst, 250 ) );
		EXPECT_EQ( Service( "http-count /ugc/*" ), "250" );
		// The client's own enumerations must not show up on the game's pipe as results it never
		// asked for.
		for ( int iCallback : { 1311, 1312, 1313, 1314 } )
			EXPECT_FALSE( alice.m_game.BHasCallback( iCallback ) );

		const UGCHandle_t hLast = Number( "workshop-get " + to_string( nFirst + 249 ) + " handle" );
		EXPECT_EQ(
			ReadWholeFile( UGCPath( "referenced", hLast ) + Service( "ugc " + to_string( hLast ) + " name" ) ), "item 249" );
	}

	// After a restart only the one new file travels. It is listed last, so its end is the end of everything.
	const PublishedFileId_t nNew = Number( "workshop-fill bob 10 1 subscriber=alice" );
	CPlayer alice;
	Enumerate( alice );
	WaitForDownloads( alice );
	EXPECT_THAT( TakeIDs< SubscribedFileDownloadQueued_t >( alice.m_ui ), ElementsAre( nNew ) );
	EXPECT_EQ( Service( "http-count /ugc/*" ), "251" );
}

TEST_F( Subscriptions, LaterEnumerationsAskForChangesOnlyAndOldFilesAreLeftAlone )
{
	// One item was last changed long before the other. Both are listed, but just the recent one
	// may be queued. With push=0 no notice is sent, so the enumeration is the sole source.
	const std::string strOld = Service( "workshop-item bob 10 old updated=1000" );
	const std::string strUpdated = Service( "workshop-item bob 10 new updated=1400000000" );
	Service( "workshop-subscribe alice " + strOld + " time=1000 push=0" );
	Service( "workshop-subscribe alice " + strUpdated + " time=1000 push=0" );
	// The service claims 999 entries while two exist. Trusting the total would make the client ask
	// for page after page.
	Service( "amend ClientUCMEnumerateUserSubscribedFilesWithUpdatesResponse 3=999" );
	CPlayer alice;
	Enumerate( alice );
	WaitForDownloads( alice );
	EXPECT_THAT( TakeIDs< SubscribedFileDownloadQueued_t >( alice.m_ui ), ElementsAre( std::stoull( strUpdated ) ) );
	EXPECT_EQ(
		Service( "count ClientUCMEnumerateUserSubscribedFilesWithUpdates" ), "2" );  // the empty second page has ended the list

	// After a complete enumeration nothing is asked at 1.9 hours, and a new one has begun at 1.9 +
	// 2.2 = 4.1 hours.
	Advance( 1.9 * 3600 );
	Settle();
	EXPECT_EQ( Service( "count ClientUCMEnumerateUserSubscribedFilesWithUpdates" ), "2" );
	Advance( 2.2 * 3600 );
	WaitForMessages( "ClientUCMEnumerateUserSubscribedFilesWithUpdates", 3 );
	EXPECT_EQ( Service( "field ClientUCMEnumerateUserSubscribedFilesWithUpdates 0 3" ), "0" );
	// The later request starts from the newest change seen so far, where the first one started
	// from 0.
	EXPECT_EQ( Service( "field ClientUCMEnumerateUserSubscribedFilesWithUpdates 2 3" ), "1400000000" );
}

TEST_F( Subscriptions, NoticesStartAndCancelDownloadsAndReachTheGame )
{
	// Large enough to need several requests. The first is answered and the second held, so the
	// download is certainly under way when the subscription ends.
	const UGCHandle_t hUGC = Share( RandomFile( 3 * k_cubMiB ) );
	const std::string strID = Publish( hUGC );
	Service( "http /ugc/* after=1 hold=1" );
	CPlayer alice;
	CClient otherGame = alice.m_ui.NewPipe( k_nOtherGame );
	Enumerate( alice );

	Service( "workshop-subscribe alice " + strID );
	WaitForService( "http-count /ugc/*", "2" );
	Service( "workshop-unsubscribe alice " + strID );
	Service( "send 7368 1=u64:" + strID + " 2=10" );
	// The ui and the game concerned each get their own copy of the notices; the pipe of the other
	// game gets none.
	for ( CClient *pClient : { &alice.m_ui, &alice.m_game } )
	{
		EXPECT_EQ( to_string( pClient->WaitFor< PublishedFileSubscribedNotice_t >().m_nPublishedFileId ), strID );
		EXPECT_EQ( pClient->WaitFor< PublishedFileUnsubscribedNotice_t >().m_nAppID, k_nGame );
		EXPECT_EQ( to_string( pClient->WaitFor< PublishedFileDeletedNotice_t >().m_nPublishedFileId ), strID );
	}
	EXPECT_FALSE( otherGame.BHasCallback( PublishedFileSubscribedNotice_t::k_iCallback ) );
	Service( "http-clear" );
	WaitUntil( [&] { return alice->GetSubscribedFileDownloadCount() == 0; } );
	// No third request and no end callback: the download was cancelled, not completed.
	EXPECT_EQ( Service( "http-count /ugc/*" ), "2" );
	EXPECT_FALSE( alice.m_ui.BHasCallback( SubscribedFileDownloadEnded_t::k_iCallback ) );

	// Discards the callbacks of the first part, so that the check below sees just the effect of
	// the next notice.
	alice.m_ui.TakeCallbackIDs();
	Service( "send ClientUCMPublishedFileSubscribed 1=u64:5 2=10 3=u64:6" );
	alice.m_ui.WaitFor< PublishedFileSubscribedNotice_t >();
	EXPECT_FALSE( alice.m_ui.BHasCallback( SubscribedFileDownloadStarted_t::k_iCallback ) );  // it had no size
}

TEST_F( Subscriptions, AFileThatIsResumedBeforeItsJobHasStoppedIsCompleted )
{
	// With a single slot, the paused job still occupies it when its file is resumed. The file has
	// to be picked up again once that job has stopped, or it would never be completed.
	AddSetting( "nSubscribedAutoDownloadMaxSimultaneous", "1" );
	const std::string strFile = RandomFile( 3 * k_cubMiB );
	const UGCHandle_t hUGC = Share( strFile );
	Service( "workshop-subscribe alice " + Publish( hUGC ) + " push=0" );
	Service( "http /ugc/* hold=1" );
	CPlayer alice;
	Enumerate( alice );
	WaitForService( "http-count /ugc/*", "1" );
	alice->PauseAllSubscribedFileDownloads();
	alice->ResumeSubscribedFileDownloadsForApp( k_nGame );
	alice->GetSubscribedFileDownloadCount();  // the two calls above do not wait for the engine
	Service( "http-clear" );
	EXPECT_EQ( alice.m_ui.WaitFor< SubscribedFileDownloadEnded_t >().m_cubDownloaded, strFile.size() );
	EXPECT_TRUE( ReadWholeFile( UGCPath( "referenced", hUGC ) + "map.bin" ) == strFile );
}

// Unlike the case with one slot, here a resumed file could start at once while its old job is
// still stopping, and two jobs must not work on the same file.
TEST_F( Subscriptions, FilesThatAreResumedEarlyAreCompletedWhileSlotsAreFree )
{
	const std::string strFile = RandomFile( 3 * k_cubMiB );
	const UGCHandle_t rghUGC[] = { Share( strFile ), Share( strFile ) };
	Service( "http /ugc/* hold=1" );
	CPlayer alice;
	Enumerate( alice );
	for ( UGCHandle_t hUGC : rghUGC )
		Service( "workshop-subscribe alice " + Publish( hUGC ) );
	WaitForService( "http-count /ugc/*", "2" );

	// Two rounds for two files make four pause callbacks, while the number of downloads stays at
	// two.
	for ( int i = 0; i < 2; i++ )
	{
		alice->PauseAllSubscribedFileDownloads();
		alice->ResumeAllSubscribedFileDownloads();
	}
	EXPECT_EQ( alice->GetSubscribedFileDownloadCount(), 2 );
	EXPECT_EQ( TakeIDs< SubscribedFileDownloadPaused_t >( alice.m_ui ).size(), 4u );
	Service( "http-clear" );
	WaitForDownloads( alice, 2 );
	for ( UGCHandle_t hUGC : rghUGC )
		EXPECT_TRUE( ReadWholeFile( UGCPath( "referenced", hUGC ) + "map.bin" ) == strFile );
}

TEST_F( Subscriptions, ANewVersionFollowsTheRunningDownloadButTheSameVersionDoesNot )
{
	const UGCHandle_t hOld = Share( "old" ), hNew = Share( "new" );
	Service( "http /ugc/* hold=1" );
	CPlayer alice;
	Enumerate( alice );
	// Waiting for the notice first makes sure the client has dealt with it, so an empty list means
	// that nothing was queued.
	auto Announce = [&]( UGCHandle_t hUGC ) {
		Service( "send ClientUCMPublishedFileSubscribed 1=u64:5 2=10 3=u64:" + to_string( hUGC ) + " 4=3" );
		alice.m_ui.WaitFor< PublishedFileSubscribedNotice_t >();
		return TakeIDs< SubscribedFileDownloadQueued_t >( alice.m_ui );
	};
	// The returned list is ignored, but taking it clears the queue for the comparisons that
	// follow.
	Announce( hOld );
	WaitForService( "http-count /ugc/*", "1" );
	// The item id is 5 each time and the handle decides: the same handle adds nothing, a different
	// one is queued behind the running download.
	EXPECT_THAT( Announce( hOld ), IsEmpty() );
	EXPECT_THAT( Announce( hNew ), ElementsAre( 5 ) );

	Service( "http-clear" );
	WaitForDownloads( alice, 2 );
	EXPECT_EQ( ReadWholeFile( UGCPath( "referenced", hNew ) + "map.bin" ), "new" );
}

TEST_F( Subscriptions, AGameThatIsInstalledLaterGetsItsOlderSubscriptionsToo )
{
	// The later enumeration must keep a start time per game. With a common one, app 10 would move
	// it to 1500000000, and the item of app 20, changed at 1400000000, would be missed.
	Service( "app 20 common/workshop_visible=1" );
	const std::string strOlder = Service( "workshop-item bob 20 map updated=1400000000" );
	const std::string strNewer = Service( "workshop-item bob 10 map updated=1500000000" );
	for ( const std::string &strID : { strOlder, strNewer } )
		Service( "workshop-subscribe alice " + strID + " time=1400000000 push=0" );
	CPlayer alice;
	Enumerate( alice );
	WaitForDownloads( alice );

	MarkInstalled( alice, 20 );
	Advance( 4.1 * 3600 );
	EXPECT_EQ( to_string( alice.m_ui.WaitFor< SubscribedFileDownloadEnded_t >().m_nPublishedFileId ), strOlder );
	EXPECT_EQ( Service( "field ClientUCMEnumerateUserSubscribedFilesWithUpdates 1 3" ), "1500000000" );
}

TEST_F( Subscriptions, AFailedEnumerationIsRepeatedWithinTwoHoursAndEndsNoPause )
{
	Service( "app 20 common/workshop_visible=1" );
	const PublishedFileId_t nUnlisted = Number( "workshop-fill bob 20 1 subscriber=alice" );
	const PublishedFileId_t nPaused = Number( "workshop-fill bob 10 1 subscriber=alice" );
	// Hits the request for app 20, which was marked first. The failure must not keep app 10 from
	// being asked next.
	Service(
		"once ClientUCMEnumerateUserSubscribedFilesWithUpdates reply ClientUCMEnumerateUserSubscribedFilesResponse 1=1" );  // a
																															// reply
																															// of
																															// another
																															// kind
	Service( "http /ugc/* hold=1" );
	CPlayer alice;
	MarkInstalled( alice, 20 );
	Enumerate( alice );
	WaitForMessages( "ClientUCMEnumerateUserSubscribedFilesWithUpdates", 2 );
	alice.m_ui.WaitFor< SubscribedFileDownloadStarted_t >();
	alice->PauseAllSubscribedFileDownloads();
	EXPECT_EQ( alice.m_ui.WaitFor< SubscribedFileDownloadPaused_t >().m_nPublishedFileId, nPaused );
	Service( "http-clear" );
	WaitUntil( [&] { return alice->GetSubscribedFileDownloadCount() == 0; } );
	// Removes the earlier callbacks, so that the last check counts new starts alone.
	alice.m_ui.TakeCallbackIDs();

	// A failed enumeration comes round sooner than a complete one: not yet after 0.9 hours, but
	// within 0.9 + 1.1 = 2.0 hours.
	Advance( 0.9 * 3600 );
	Settle();
	EXPECT_EQ( Service( "count ClientUCMEnumerateUserSubscribedFilesWithUpdates" ), "2" );
	Advance( 1.1 * 3600 );
	WaitForDownloads( alice );
	Settle();
	// The failed request recorded no start time, so it is repeated from 0. The paused file stays
	// paused although an enumeration has run again.
	EXPECT_EQ( Service( "field ClientUCMEnumerateUserSubscribedFilesWithUpdates 2 3" ), "0" );
	EXPECT_THAT( TakeIDs< SubscribedFileDownloadStarted_t >( alice.m_ui ), ElementsAre( nUnlisted ) );
}

TEST_F( Subscriptions, TheLateReplyAboutOneGameIsNotTakenForThatAboutTheNext )
{
	Service( "app 20 common/workshop_visible=1" );
	Service( "workshop-fill bob 20 1 subscriber=alice" );
	const PublishedFileId_t nSecond = Number( "workshop-fill bob 10 1 subscriber=alice" );
	// Given twice because each command covers one request: the first is for app 20, the second for
	// app 10.
	Service( "once ClientUCMEnumerateUserSubscribedFilesWithUpdates hold; usual" );
	Service( "once ClientUCMEnumerateUserSubscribedFilesWithUpdates hold; usual" );
	CPlayer alice;
	MarkInstalled( alice, 20 );
	Enumerate( alice );
	WaitForMessages( "ClientUCMEnumerateUserSubscribedFilesWithUpdates" );
	// Long enough for the client to give up on app 20 and go on to app 10, while the old reply is
	// still to come.
	Advance( 30 );
	WaitForMessages( "ClientUCMEnumerateUserSubscribedFilesWithUpdates", 2 );
	EXPECT_EQ( Service( "field ClientUCMEnumerateUserSubscribedFilesWithUpdates 1 1" ), "10" );
	// Frees both replies. Just the item of app 10 may be queued; taking the late reply for the
	// current one would bring in that of app 20.
	Service( "release ClientUCMEnumerateUserSubscribedFilesWithUpdates" );
	WaitForDownloads( alice );
	Settle();
	EXPECT_THAT( TakeIDs< SubscribedFileDownloadQueued_t >( alice.m_ui ), ElementsAre( nSecond ) );
}

TEST_F( Subscriptions, AFailedDownloadIsTriedAgainAfterTheNextLogonAndTheNextEnumeration )
{
	const UGCHandle_t hUGC = Share( "map" );
	CPlayer alice;
	Enumerate( alice );
	Service( "http /ugc/* status=503" );
	Service( "workshop-subscribe alice " + Publish( hUGC ) );
	// The download ends with a failure, which this wait accepts as well.
	WaitForDownloads( alice );
	// A new logon brings the second attempt, and it fails in the same way.
	alice.Reconnect();
	WaitForDownloads( alice );
	EXPECT_EQ( Service( "http-count /ugc/*" ), "2" );

	alice->PauseAllSubscribedFileDownloads();
	alice.m_ui.WaitFor< SubscribedFileDownloadPaused_t >();
	// The next enumeration would normally try a failed file again, but a paused one has to be left
	// alone, so the count stays at 2.
	Advance( 4.1 * 3600 );
	WaitForMessages( "ClientUCMEnumerateUserSubscribedFilesWithUpdates", 2 );
	Settle();
	EXPECT_EQ( Service( "http-count /ugc/*" ), "2" );
	alice->ResumeAllSubscribedFileDownloads();
	WaitForDownloads( alice );

	// The attempt after resuming failed as well. From here on the service answers properly, and
	// the following enumeration completes the file.
	Service( "http-clear" );
	Advance( 4.1 * 3600 );
	WaitForDownloads( alice );
	EXPECT_EQ( ReadWholeFile( UGCPath( "referenced", hUGC ) + "map.bin" ), "map" );
}

TEST_F( Subscriptions, AGameSharesTheDownloadAndALeftOverNeverReplacesTheCachedFile )
{
	const UGCHandle_t hUGC = Share( "whole" );
	const std::string strID = Publish( hUGC );
	Service( "http /ugc/* hold=1" );
	CPlayer alice;
	Enumerate( alice );
	Service( "workshop-subscribe alice " + strID );
	WaitForService( "http-count /ugc/*", "1" );
	// The game asks for content that is already being downloaded. Both requests are served by one
	// transfer, as the count of 1 at the end shows.
	const TavokAPICall_t hCall = alice->UGCDownload( hUGC, true, 0 );
	Service( "http-clear" );
	EXPECT_EQ( alice.m_game.WaitForResult< DownloadUGCResult_t >( hCall ).m_eResult, k_EResultOK );
	WaitForDownloads( alice );
	EXPECT_EQ( ReadUGC( alice, hUGC ), "whole" );

	// A partial file lies beside the finished one when the item is announced again. The cached
	// file must win: the full 5 bytes are reported, nothing is fetched, and "wh" does not replace
	// "whole".
	WriteWholeFile( UGCPath( "download", hUGC ) + "map.bin.download", "wh" );
	Service( "send ClientUCMPublishedFileSubscribed 1=u64:" + strID + " 2=10 3=u64:" + to_string( hUGC ) + " 4=5" );
	EXPECT_EQ( alice.m_ui.WaitFor< SubscribedFileDownloadEnded_t >().m_cubDownloaded, 5u );
	EXPECT_EQ( ReadWholeFile( UGCPath( "referenced", hUGC ) + "map.bin" ), "whole" );
	EXPECT_EQ( Service( "http-count /ugc/*" ), "1" );
}

TEST_F( Subscriptions, TurningTheFeatureOffDuringAnEnumerationStartsNothing )
{
	Service( "on ClientUCMEnumerateUserSubscribedFilesWithUpdates hold; usual" );
	CPlayer alice;
	Enumerate( alice );
	// Queued while the enumeration is still waiting for its reply, so there is a file that would
	// be started as soon as it finishes.
	Service( "send ClientUCMPublishedFileSubscribed 1=u64:5 2=10 3=u64:6 4=7" );
	EXPECT_EQ( alice.m_ui.WaitFor< SubscribedFileDownloadQueued_t >().m_cubFile, 7u );
	// Switched off between the queueing and the reply; when the enumeration ends, the client has
	// to look at the setting again.
	OnEngine( [] { g_bEnableSubscribedFileCache.SetValue( 0 ); } );
	Service( "release ClientUCMEnumerateUserSubscribedFilesWithUpdates" );
	Settle();
	EXPECT_EQ( alice->GetSubscribedFileDownloadCount(), 0 );
}

TEST_F( Subscriptions, TheNextAccountInheritsNothing )
{
	const PublishedFileId_t nFirst = Number( "workshop-fill bob 10 12 subscriber=alice" );
	const UGCHandle_t hCommon = Number( "workshop-get " + to_string( nFirst ) + " handle" );
	// bob shares one of alice's twelve subscriptions, so the same content must be fetched and
	// stored for each account separately.
	Service( "workshop-subscribe bob " + to_string( nFirst ) + " push=0" );
	CPlayer player;
	Download( player, Share( "for alice" ) );
	const uint64 hUpdate = player->CreatePublishedFileUpdateRequest( 0, nFirst );
	Service( "http /ugc/* hold=1" );
	Enumerate( player );
	// One request for the file downloaded above and eight for the subscriptions that fill the
	// slots.
	WaitForMessages( "ClientUFSGetUGCDetails", 9 );

	// Logging on again as the same person keeps the downloads; the change to bob is what must drop
	// them.
	player.Reconnect( "alice" );
	EXPECT_EQ( player->GetSubscribedFileDownloadCount(), 8 );
	player->PauseAllSubscribedFileDownloads();
	player.Reconnect( "bob" );
	// alice's paused files must not come back to life under bob, and neither her cached files nor
	// her open update request may be visible to him.
	player->ResumeAllSubscribedFileDownloads();
	EXPECT_EQ( player->GetSubscribedFileDownloadCount(), 0 );
	EXPECT_EQ( player->GetCachedUGCCount(), 0 );
	EXPECT_FALSE( player->UpdatePublishedFileTitle( hUpdate, "title" ) );

	Service( "http-clear" );
	Enumerate( player );
	WaitForDownloads( player );
	// bob's first enumeration starts from 0 and not from the time that alice's had reached.
	EXPECT_EQ( Service( "@bob field ClientUCMEnumerateUserSubscribedFilesWithUpdates 0 3" ), "0" );
	EXPECT_EQ( Service( "@bob count ClientUFSGetUGCDetails" ), "1" );
	EXPECT_THAT( TakeIDs< SubscribedFileDownloadStarted_t >( player.m_ui ), ElementsAre( nFirst ) );
	EXPECT_TRUE( fs::exists( UGCPath( "referenced", hCommon, 1002 ) + "data.vdf" ) );
	// Two entries, one of them data.vdf, leave no room for files brought over from alice.
	EXPECT_EQ( ReadTree( BasePath( "userdata/1002/ugc/referenced" ) ).size(), 2u );
}
