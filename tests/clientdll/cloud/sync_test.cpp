// Synchronization: between machines, between accounts, across restarts, and with a server that misbehaves.

#include "tests/clientdll/cloud/cloudfixture.h"

#include "common/jobs/workitem.h"
#include "core0/threadtools.h"
#include "core0/validator.h"
#include "tests/fixture/frameprobe.h"
#include "tests/support/machine.h"
#include "tests/support/silentport.h"
#include "tests/support/trialsize.h"

#include <fstream>

class CloudSync : public CCloudWorld
{};

namespace
{
// Keeps every thread of the job manager's pool busy while it lives, so that a job stays in its wait for a work item.
class CPoolBlocker
{
public:
	CPoolBlocker()
	{
		// The flag must be up before the first item is queued, since an item that finds it down
		// ends at once and frees its thread. Each item holds one thread, so this blocks a pool of
		// up to 256.
		s_bBlocked = true;
		OnEngine( [] {
			for ( int i = 0; i < 256; i++ )
				GTavokEngine().GetJobMgr().QueueWorkItem( AdoptRef( new CItem ) );
		} );
	}
	// Lowering the flag lets the items end by themselves; nothing here waits for them.
	~CPoolBlocker() { s_bBlocked = false; }

private:
	class CItem : public CNamedWorkItem< "CPoolBlocker" >
	{
		bool ThreadProcess( CWorkThread * ) override
		{
			return BWaitUntil( [] { return !s_bBlocked; } );
		}
		bool DispatchCompletedWorkItem( CJobMgr * ) override { return true; }
	};

	// One flag serves all blockers, so two of them must not overlap: the end of the first would
	// free the pool for both.
	static inline std::atomic< bool > s_bBlocked;
};

// The size tells which generation a save is, so a mixed or cut one can be recognized.
constexpr size_t k_cubFirstSave = 150'000;

// Generation 7 has 150'007 bytes, made with 8 as the second argument of RandomBytes, so both
// length and content depend on the generation.
std::string SaveOfGeneration( size_t nGeneration )
{
	return RandomBytes( k_cubFirstSave + nGeneration, nGeneration + 1 );
}

// Takes the generation from the length, 150'007 - 150'000 = 7, and builds that save again to
// compare. The length is tested first because the unsigned subtraction would wrap for a shorter
// text such as "(missing)".
bool BIsWholeSave( const std::string &strSave )
{
	return strSave.size() >= k_cubFirstSave && strSave == SaveOfGeneration( strSave.size() - k_cubFirstSave );
}

// Reads the largest resident size that the process has had so far, which Linux gives in kB behind
// the label VmHWM. It does not fall when memory is freed, so only the difference between two
// readings says something about the work between them.
int64 PeakMemoryKB()
{
	std::ifstream status( "/proc/self/status" );
	std::string strWord;
	while ( status >> strWord && strWord != "VmHWM:" )
		;
	status >> strWord;
	return std::stoll( strWord );
}
}  // namespace

TEST_F( CloudSync, SavesDeletesAndForgetsReachASecondMachine )
{
	CPlayer first;
	const std::string strText( 300'000, 't' );
	ASSERT_EQ( first.Write( "dir/text", strText ), k_EResultOK );
	// The leading percent sign is part of the name. In messages it is doubled, so the service
	// lists this file as "%%stream".
	const FileWriteStreamHandle_t hStream = first->FileWriteStreamOpen( 0, k_eRoot, "%stream" );
	ASSERT_EQ( first.WriteChunk( hStream, RandomBytes( 50'000 ) ), k_EResultOK );
	ASSERT_EQ( first->FileWriteStreamClose( hStream ), k_EResultOK );
	ASSERT_EQ( first.Write( "base", "x", k_ERemoteStorageFileRootTavokUserBaseStorage ), k_EResultOK );
	ASSERT_EQ( first.Write( "windows", "x" ), k_EResultOK );
	// The file is uploaded like the others, but a machine with another platform must not fetch it;
	// the second machine checks that below.
	ASSERT_TRUE( first->SetSyncPlatforms( 0, k_eRoot, "windows", k_ERemoteStoragePlatformWindows ) );
	const int64 timeWritten = first->GetFileTimestamp( 0, k_eRoot, "dir/text" );

	EXPECT_TRUE( first->SynchronizeApp( 0, false, true ) );
	EXPECT_EQ( first.m_game.WaitFor< RemoteStorageAppSyncedServer_t >().m_cFilesTransferred, 4u );
	EXPECT_EQ( first.State(), k_ERemoteStorageSyncStateSynchronized );
	EXPECT_EQ( Service( "cloud-list alice 10" ), "%%stream %TavokUserBaseStorage%base dir/text windows" );
	// 300'000 equal letters shrink to almost nothing when they are compressed. Random bytes do
	// not, and so they are sent at their full 50'000.
	EXPECT_LT( std::stoi( InCloud( "dir/text", "sent-size" ) ), 1000 );
	EXPECT_EQ( InCloud( "%%stream", "sent-size" ), "50000" );
	WaitForService( "get cloud-open", "0" );
	// One connection has carried all four files, and it was closed when the job ended.
	EXPECT_EQ( Service( "get cloud-connections" ), "1" );
	// He logs off first because a logon at the second machine would throw this session out.
	first.m_ui.LogOff();

	RunHostProcess(
		[]( int64 timeWritten ) {
			UseMachine( "second" );
			CPlayer second;
			EXPECT_EQ( second.Evaluate(), k_EResultOK );
			EXPECT_EQ( second.State(), k_ERemoteStorageSyncStateChangesOnServer );
			EXPECT_EQ( second.Download(), k_EResultOK );
			EXPECT_EQ( second.State(), k_ERemoteStorageSyncStateSynchronized );
			EXPECT_EQ( second.Read( "dir/text" ), std::string( 300'000, 't' ) );
			EXPECT_EQ( second.Read( "%stream" ), RandomBytes( 50'000 ) );
			EXPECT_EQ( ReadWholeFile( BasePath( "base" ) ), "x" );
			EXPECT_FALSE( fs::exists( GamePath( "remote/windows" ) ) );
			EXPECT_EQ( second->GetFileTimestamp( 0, k_eRoot, "dir/text" ), timeWritten );

			const auto vecProgress = second.m_game.TakeAll< RemoteStorageAppTransferProgress_t >();
			EXPECT_TRUE( std::ranges::is_sorted( vecProgress, {}, &RemoteStorageAppTransferProgress_t::m_dPercentComplete ) );
			// Progress begins with a report of no bytes and ends at exactly 100 percent, without
			// ever going back.
			EXPECT_EQ( vecProgress.at( 0 ).m_cubThisChunk, 0u );
			EXPECT_EQ( vecProgress.back().m_dPercentComplete, 100.0 );

			// A deletion leaves a mark in the cloud that other machines obey, whereas a forgotten
			// file vanishes from the cloud and stays on their disks. The rest of the test follows
			// both back to the first machine.
			EXPECT_TRUE( second->FileDelete( 0, k_eRoot, "dir/text" ) );
			EXPECT_TRUE( second->FileForget( 0, k_eRoot, "%stream" ) );
			EXPECT_EQ( second.Upload(), k_EResultOK );
		},
		timeWritten );
	EXPECT_EQ( InCloud( "dir/text" ) + " " + InCloud( "%%stream" ), "deleted absent" );

	first.LogOn( "alice" );
	EXPECT_EQ( first.State(), k_ERemoteStorageSyncStateUnknown );
	EXPECT_EQ( first.Download(), k_EResultOK );
	EXPECT_EQ( first.Read( "dir/text" ), "(missing)" );
	// The directory has become empty through the deletion and goes with its last file.
	EXPECT_FALSE( fs::exists( GamePath( "remote/dir" ) ) );
	EXPECT_EQ( first.Read( "%stream" ), RandomBytes( 50'000 ) );
	EXPECT_FALSE( first->FilePersisted( 0, k_eRoot, "%stream" ) );
}

TEST_F( CloudSync, AConflictHoldsAllFilesBackUntilItIsResolved )
{
	CPlayer player;
	ASSERT_EQ( player.Write( "a", "common" ), k_EResultOK );
	ASSERT_EQ( player.Upload(), k_EResultOK );

	for ( bool bKeepLocal : { true, false } )
	{
		// Each round gives both machines a different "a" that grew from the same version. The file
		// named after the round exists only here and conflicts with nothing, which shows whether a
		// conflict holds back files that have no part in it.
		SCOPED_TRACE( bKeepLocal );
		const std::string strOther = bKeepLocal ? "first" : "second";
		player.m_ui.LogOff();
		RunHostProcess(
			[]( std::string strOther ) {
				UseMachine( "second" );
				CPlayer second;
				EXPECT_EQ( second.Download(), k_EResultOK );
				EXPECT_EQ( second.Write( "a", "theirs " + strOther ), k_EResultOK );
				EXPECT_EQ( second.Upload(), k_EResultOK );
			},
			strOther );
		ASSERT_EQ( player.Write( "a", "mine " + strOther ), k_EResultOK );
		ASSERT_EQ( player.Write( strOther, "new" ), k_EResultOK );
		player.LogOn( "alice" );

		player->SynchronizeApp( 0, true, true );
		// The command covers both directions, and each reports the conflict by its own callback.
		EXPECT_EQ( player.Result< RemoteStorageAppSyncedServer_t >(), k_EResultRemoteFileConflict );
		EXPECT_EQ( player.Result< RemoteStorageAppSyncedClient_t >(), k_EResultRemoteFileConflict );
		EXPECT_EQ( player.State(), k_ERemoteStorageSyncStateConflict );
		EXPECT_FALSE( player->HaveLatestFilesLocally( k_nGame ) );
		EXPECT_FALSE( player->SetSyncPlatforms( 0, k_eRoot, "a", 1 ) );
		EXPECT_EQ( InCloud( strOther ), "absent" );

		RTime32 rtimeLocal, rtimeRemote;
		EXPECT_TRUE( player->GetConflictingFileTimestamps( k_nGame, &rtimeLocal, &rtimeRemote ) );
		EXPECT_EQ( rtimeLocal, player->GetFileTimestamp( 0, k_eRoot, "a" ) );
		EXPECT_EQ( std::to_string( rtimeRemote ), InCloud( "a", "time" ) );

		EXPECT_EQ( player.Resolve( bKeepLocal ), k_EResultOK );
		EXPECT_FALSE( player.m_game.BHasCallback( 1301 ) || player.m_game.BHasCallback( 1302 ) );
		EXPECT_EQ( player.State(), k_ERemoteStorageSyncStateSynchronized );
		EXPECT_EQ( player.Read( "a" ), ( bKeepLocal ? "mine " : "theirs " ) + strOther );
		EXPECT_EQ( InCloud( "a" ), player.Read( "a" ) );
		EXPECT_EQ( player.Read( strOther ), "new" );
		// Keeping the local side uploads the new file along with "a". Choosing the cloud only
		// settles the conflict, and the new file stays here for a later upload.
		EXPECT_EQ( InCloud( strOther ), bKeepLocal ? "new" : "absent" );
	}
}

TEST_F( CloudSync, NothingIsReplacedFromAComputerThatThePersonHasLeft )
{
	CPlayer player;

	// He logs on at the other computer while the file server is still busy with this request.
	for ( const std::string strRequest : { "ClientUFSDeleteFileRequest", "ClientUFSDownloadRequest" } )
	{
		SCOPED_TRACE( strRequest );
		for ( const char *pchName : { "first", "deleted", "written" } )
			PutInCloud( pchName, "\"level 1\"" );
		player.Reconnect();
		ASSERT_EQ( player.Download(), k_EResultOK );
		// The content differs in each round, so there is something to download in both. Without
		// it, the second round might send no download request that could be held.
		PutInCloud( "theirs", strRequest );
		player.Reconnect();
		// Two files are deleted so that one deletion still waits behind the held request when the
		// session ends.
		for ( const char *pchName : { "first", "deleted" } )
			ASSERT_TRUE( player->FileDelete( 0, k_eRoot, pchName ) );
		ASSERT_EQ( player.Write( "written", "level 2" ), k_EResultOK );

		// Requests from the download above and from the previous round would otherwise satisfy the
		// wait below.
		Service( "forget" );
		Service( "once " + strRequest + " hold; usual" );
		player->SynchronizeApp( 0, true, true );
		WaitForMessages( strRequest );
		RunHostProcess( [] {
			UseMachine( "second" );
			CPlayer second;
			EXPECT_EQ( second.Download(), k_EResultOK );
			for ( const char *pchName : { "deleted", "written" } )
				EXPECT_EQ( second.Write( pchName, "level 3" ), k_EResultOK );
			EXPECT_EQ( second.Upload(), k_EResultOK );
		} );
		EXPECT_EQ( player.m_ui.WaitFor< TavokServersDisconnected_t >().m_eResult, k_EResultLoggedInElsewhere );
		// The answer is released only after the session has ended. The job must not take it as
		// leave to go on with its other files, for the second machine has saved "level 3" in the
		// meantime.
		Service( "release " + strRequest );
		EXPECT_NE( player.ResultAfterTimeout< RemoteStorageAppSyncedServer_t >(), k_EResultOK );
		EXPECT_EQ( InCloud( "deleted" ) + ", " + InCloud( "written" ), "level 3, level 3" );

		player.LogOn( "alice" );
		// Both machines have changed the same files by now, so the next logon finds a conflict and
		// does not upload over "level 3".
		EXPECT_EQ( player.Upload(), k_EResultRemoteFileConflict );
		EXPECT_EQ( player.Resolve( false ), k_EResultOK );
		EXPECT_EQ( player.Read( "deleted" ) + ", " + player.Read( "written" ), "level 3, level 3" );
	}
}

TEST_F( CloudSync, AResolutionAlsoSettlesFilesThatOnlyTheCloudHasChanged )
{
	CPlayer player;
	for ( bool bKeepLocal : { true, false } )
	{
		SCOPED_TRACE( bKeepLocal );
		for ( const char *pchName : { "changed", "deleted" } )
			ASSERT_EQ( player.Write( pchName, "mine" ), k_EResultOK );
		ASSERT_EQ( player.Upload(), k_EResultOK );

		// The cloud's copy is dated 1000 seconds ahead, as if the other machine's clock were fast.
		const int64 timeTheirs = std::stoll( InCloud( "changed", "time" ) ) + 1000;
		PutInCloud( "changed", "theirs time=" + std::to_string( timeTheirs ) );
		// With explicit=1 the service records a deletion by the player; explicit=0 stands for a
		// file that was merely forgotten.
		Service( "cloud-delete alice 10 deleted explicit=1" );
		EXPECT_EQ( player.Resolve( bKeepLocal ), k_EResultOK );

		EXPECT_EQ( player.Read( "changed" ) + " " + player.Read( "deleted" ), bKeepLocal ? "mine mine" : "theirs (missing)" );
		EXPECT_EQ( InCloud( "changed" ) + " " + InCloud( "deleted" ), bKeepLocal ? "mine mine" : "theirs deleted" );
		// The bool adds 1 when the local side is kept: the copy that replaces theirs must get a
		// later time than theirs, even though this machine's clock is about 1000 seconds behind
		// it.
		EXPECT_GE( std::stoll( InCloud( "changed", "time" ) ), timeTheirs + bKeepLocal );
	}
}

TEST_F( CloudSync, ADownloadFollowsTheFileServerWhenTheListIsOutOfDate )
{
	for ( const char *pchName : { "revived", "deleted" } )
		PutInCloud( pchName, "old" );
	CPlayer player;
	ASSERT_EQ( player.Download(), k_EResultOK );
	PutInCloud( "deleted", "newer" );
	Service( "cloud-delete alice 10 revived explicit=1" );
	player.Reconnect();
	// The list fetched here says that "revived" is deleted and that "deleted" has new content. The
	// next two commands turn both around, so a download that trusted the list would do the
	// opposite of what the cloud now holds.
	ASSERT_EQ( player.Evaluate(), k_EResultOK );

	PutInCloud( "revived", "new" );
	Service( "cloud-delete alice 10 deleted explicit=1" );
	EXPECT_EQ( player.Download(), k_EResultOK );
	EXPECT_EQ( player.List(), "revived" );
	EXPECT_EQ( player.Read( "revived" ), "new" );
}

TEST_F( CloudSync, EachPairOfChangesHasItsOutcome )
{
	// Both sides start from the same "old" version; the table says what each then does to it and
	// what must come of that. A write here outweighs a deletion there, for no content is lost by
	// it. A deletion here against a write there is a conflict, which the player decides.
	const struct
	{
		std::string m_strHere, m_strThere;
		ERemoteFileSyncState m_eState;
		bool m_bPersisted;
	} rgCases[] = {
		{ "none", "none", k_ERemoteFileSyncStateInSync, true },
		{ "none", "write", k_ERemoteFileSyncStateNeedsDownload, true },
		{ "none", "delete", k_ERemoteFileSyncStateNeedsDownload, false },
		{ "none", "forget", k_ERemoteFileSyncStateInSync, false },
		{ "write", "none", k_ERemoteFileSyncStateNeedsUpload, true },
		{ "write", "write", k_ERemoteFileSyncStateConflict, true },
		{ "write", "same", k_ERemoteFileSyncStateInSync, true },
		{ "write", "delete", k_ERemoteFileSyncStateNeedsUpload, true },
		{ "write", "forget", k_ERemoteFileSyncStateNeedsUpload, true },
		{ "forget", "delete", k_ERemoteFileSyncStateInSync, false },
		{ "delete", "write", k_ERemoteFileSyncStateConflict, false },
		{ "edit", "none", k_ERemoteFileSyncStateNeedsUpload, true },
		{ "lose", "none", k_ERemoteFileSyncStateNeedsDownload, true },
	};
	for ( const auto &test : rgCases )
		PutInCloud( test.m_strHere + "-" + test.m_strThere, "old" );
	CPlayer player;
	ASSERT_EQ( player.Download(), k_EResultOK );

	for ( const auto &[strHere, strThere, eState, bPersisted] : rgCases )
	{
		const std::string strName = strHere + "-" + strThere;
		if ( strHere == "write" )
			player.Write( strName, "mine" );
		else if ( strHere == "forget" )
			player->FileForget( 0, k_eRoot, strName.c_str() );
		else if ( strHere == "delete" )
			player->FileDelete( 0, k_eRoot, strName.c_str() );
		else if ( strHere == "edit" )
			WriteWholeFile( GamePath( "remote/" + strName ), "edited" );
		else if ( strHere == "lose" )
			fs::remove( GamePath( "remote/" + strName ) );

		// "same" puts the very content in the cloud that is written here, with other platforms.
		// Equal content is in sync, although both sides have changed the file.
		if ( strThere == "write" || strThere == "same" )
			PutInCloud( strName, strThere == "same" ? "mine platforms=8" : "theirs" );
		else if ( strThere != "none" )
			Service( "cloud-delete alice 10 " + strName + ( strThere == "delete" ? " explicit=1" : " explicit=0" ) );
	}
	// This file is in no record, so nothing tells whether it descends from the cloud's copy.
	// Different content must then count as a conflict.
	WriteWholeFile( GamePath( "remote/unknown" ), "mine" );
	PutInCloud( "unknown", "theirs" );

	player.Reconnect();
	ASSERT_EQ( player.Evaluate(), k_EResultOK );
	for ( const auto &[strHere, strThere, eState, bPersisted] : rgCases )
	{
		const std::string strName = strHere + "-" + strThere;
		EXPECT_EQ( player.FileState( strName.c_str() ), eState ) << strName;
		EXPECT_EQ( player->FilePersisted( 0, k_eRoot, strName.c_str() ), bPersisted ) << strName;
	}
	EXPECT_EQ( player.FileState( "unknown" ), k_ERemoteFileSyncStateConflict );
}

TEST_F( CloudSync, CommandsGatherAndAFileInTransferIsLocked )
{
	// App 20 now keeps its files with app 10, so both ids lead to the same records and the same
	// directory.
	Service( "app 20 ufs/appidredirect=10" );
	CPlayer player;
	ASSERT_EQ( player->FileWrite( k_nOtherGame, k_eRoot, "a", "x", 1 ), k_EResultOK );
	WriteWholeFile( GamePath( "remote/touched" ), "unread" );
	ASSERT_EQ( player->FileTouch( 0, k_eRoot, "touched", true ), k_EResultOK );
	ASSERT_EQ( player->FileTouch( 0, k_eRoot, "untouched", false ), k_EResultOK );

	Service( "on ClientUFSUploadFileRequest hold; usual" );
	// Both commands are given within one call on the engine, before the job can go far. They must
	// become one job in both directions, which the single file list and the log line at the end
	// confirm. A resolution is refused while that job is there.
	OnEngine( [] {
		CUserRemoteStorage &storage = GTavokEngine().FindFirstClientUser()->GetRemoteStorage();
		EXPECT_TRUE( storage.SynchronizeApp( k_nOtherGame, true, false ) );
		EXPECT_TRUE( storage.SynchronizeApp( k_nOtherGame, false, true ) );
		EXPECT_FALSE( storage.ResolveSyncConflict( k_nOtherGame, true ) );
	} );
	WaitForMessages( "ClientUFSUploadFileRequest" );
	EXPECT_EQ( player.State(), k_ERemoteStorageSyncStateInProgress );
	EXPECT_TRUE( player->BIsFileSyncing( 0, k_eRoot, "a" ) );
	// During its upload the file may be read but not written, deleted or opened as a stream. Other
	// files are not locked, so "b" can be saved and goes up with the command given below.
	EXPECT_EQ( player.Write( "a", "y" ), k_EResultBusy );
	EXPECT_EQ( player.Read( "a" ), "x" );
	EXPECT_FALSE( player->FileDelete( 0, k_eRoot, "a" ) );
	EXPECT_EQ( player->FileWriteStreamOpen( 0, k_eRoot, "a" ), k_GIDNil );
	EXPECT_EQ( player.Write( "b", "later" ), k_EResultOK );
	player->SynchronizeApp( k_nOtherGame, false, true );

	// A block that the memory walk claims twice is an assertion, which fails the test.
	OnEngine( [] {
		CUserRemoteStorage &storage = GTavokEngine().FindFirstClientUser()->GetRemoteStorage();
		const FileWriteStreamHandle_t hStream = storage.FileWriteStreamOpen( k_nGame, k_eRoot, "stream" );
		CValidator validator;
		storage.Validate( validator, "storage" );
		GTavokEngine().GetJobMgr().Validate( validator, "jobs" );
		EXPECT_TRUE( validator.IsClaimed( storage.GetRemoteFileCacheData( { k_nGame, k_eRoot, "a" } )->m_sFileName.Get() ) );
		storage.FileWriteStreamCancel( hStream );
	} );

	// The rule must go before the held request is released, or the requests for "b" and "touched"
	// would be held as well.
	Service( "on ClientUFSUploadFileRequest" );
	Service( "release ClientUFSUploadFileRequest" );
	player.WaitUntilIdle();
	EXPECT_EQ( Service( "cloud-list alice 10" ), "a b touched" );
	EXPECT_EQ( InCloud( "touched" ), "unread" );
	EXPECT_EQ( Service( "count ClientUFSGetFileListForApp" ), "1" );
	// The login, the cache file and the log name the app that was commanded, 20, although the
	// files are app 10's.
	EXPECT_EQ( Service( "field ClientUFSLoginRequest 0 3" ), "20" );
	EXPECT_THAT( ReadWholeFile( GamePath( "remotecache.vdf" ) ), testing::StartsWith( "\"20\"" ) );
	EXPECT_THAT( ReadWholeFile( BasePath( "logs/cloud_log.txt" ) ), HasSubstr( "[AppID 20] Starting sync (up and down)" ) );
}

TEST_F( CloudSync, AFileThatIsWrittenDuringItsUploadStillNeedsOne )
{
	CPlayer player;
	ASSERT_EQ( player.Write( "a", "x" ), k_EResultOK );
	// The stream is opened before the transfer begins, since a file in transfer refuses a new one.
	const FileWriteStreamHandle_t hStream = player->FileWriteStreamOpen( 0, k_eRoot, "a" );
	ASSERT_EQ( player.WriteChunk( hStream, "first" ), k_EResultOK );

	Service( "once ClientUFSUploadFileRequest hold; usual" );
	player->SynchronizeApp( 0, false, true );
	WaitForMessages( "ClientUFSUploadFileRequest" );
	ASSERT_EQ( player.WriteChunk( hStream, "second" ), k_EResultOK );
	// Closing the stream gives the file its new content while "x" is still on its way. The upload
	// of "x" succeeds, but it must not mark the newer content as uploaded.
	ASSERT_EQ( player->FileWriteStreamClose( hStream ), k_EResultOK );
	Service( "release ClientUFSUploadFileRequest" );
	EXPECT_EQ( player.Result< RemoteStorageAppSyncedServer_t >(), k_EResultOK );
	EXPECT_EQ( player.State(), k_ERemoteStorageSyncStateChangesLocal );

	player.Reconnect();
	EXPECT_EQ( player.Upload(), k_EResultOK );
	EXPECT_EQ( InCloud( "a" ), "firstsecond" );
}

TEST_F( CloudSync, ADownloadLeavesAFileAloneThatAGameIsWriting )
{
	RunHostProcess( [] {
		CPlayer player;
		EXPECT_EQ( player.Write( "a", "old" ), k_EResultOK );
		EXPECT_EQ( player.Upload(), k_EResultOK );
	} );

	PutInCloud( "a", "theirs" );
	CPlayer player;
	CHostProcess game( [] {
		CClient client = CClient::Attach( k_nGame );
		TellParent( "attached" );
		// The child waits here until the parent has the job in its wait for the file list, so the
		// stream is opened when the sync has already begun. The words that are exchanged serve
		// only to keep the order.
		HearParent();
		EXPECT_NE( client.Get( &IClientEngine::GetIClientRemoteStorage ).FileWriteStreamOpen( 0, k_eRoot, "a" ), k_GIDNil );
		TellParent( "open" );
		HearParent();
	} );
	ASSERT_EQ( game.Hear(), "attached" );
	Service( "once ClientUFSGetFileListForApp hold; usual" );
	player->SynchronizeApp( 0, true, false );
	WaitForMessages( "ClientUFSGetFileListForApp", 2 );  // the first process has asked once
	game.Tell( "save" );
	ASSERT_EQ( game.Hear(), "open" );
	const FileWriteStreamHandle_t hStream = player->FileWriteStreamOpen( 0, k_eRoot, "a" );
	ASSERT_EQ( player.WriteChunk( hStream, "mine" ), k_EResultOK );
	Service( "release ClientUFSGetFileListForApp" );
	// A file left alone because it is being written is no failure of the download. Once the stream
	// is closed, "mine" and "theirs" stand against each other as a conflict.
	EXPECT_EQ( player.Result< RemoteStorageAppSyncedClient_t >(), k_EResultOK );
	EXPECT_EQ( player->FileWriteStreamClose( hStream ), k_EResultOK );
	EXPECT_EQ( player.Read( "a" ), "mine" );
	EXPECT_EQ( player.FileState( "a" ), k_ERemoteFileSyncStateConflict );

	// A stream that a crash has left open keeps nothing back.
	game.Kill();
	EXPECT_EQ( player.Resolve( false ), k_EResultOK );
	EXPECT_EQ( player.Read( "a" ), "theirs" );
}

TEST_F( CloudSync, AChangeOnTheDiskDoesNotReplaceANewerCloudFile )
{
	PutInCloud( "a", "theirs" );
	CPlayer player;
	ASSERT_EQ( player.Evaluate(), k_EResultOK );
	// The client has noted that "a" should be downloaded and has no local copy in its records. The
	// file appears behind its back, so the upload has to look at the disk again to find the
	// conflict.
	WriteWholeFile( GamePath( "remote/a" ), "mine" );
	EXPECT_EQ( player.Upload(), k_EResultRemoteFileConflict );
	EXPECT_EQ( InCloud( "a" ), "theirs" );

	RTime32 rtimeLocal, rtimeRemote;
	EXPECT_TRUE( player->GetConflictingFileTimestamps( k_nGame, &rtimeLocal, &rtimeRemote ) );
	EXPECT_EQ( std::to_string( rtimeRemote ), InCloud( "a", "time" ) );
}

TEST_F( CloudSync, ASaveThatIsCutOffInTheMiddleOfAStreamReplacesNeitherCopy )
{
	CHostProcess client( [] {
		CPlayer player;
		EXPECT_EQ( player.Write( "a", "old save" ), k_EResultOK );
		EXPECT_EQ( player.Upload(), k_EResultOK );
		// The stream is never closed, and "new" must therefore not show under the name "a" at any
		// time.
		EXPECT_EQ( player.WriteChunk( player->FileWriteStreamOpen( 0, k_eRoot, "a" ), "new" ), k_EResultOK );
		TellParent( "saving" );
		HearParent();
	} );
	ASSERT_EQ( client.Hear(), "saving" );
	client.Kill();

	CPlayer player;
	EXPECT_EQ( player.Upload(), k_EResultOK );
	EXPECT_EQ( player.Read( "a" ) + ", " + InCloud( "a" ), "old save, old save" );
	// Only "a" itself remains in the directory; what the interrupted stream had written is cleared
	// away by the next client.
	EXPECT_EQ( std::distance( fs::directory_iterator( GamePath( "remote" ) ), {} ), 1 );
}

TEST_F( CloudSync, ADownloadDoesNotReplaceWhatAGameHasWrittenMeanwhile )
{
	CPlayer player;
	for ( const std::string strChange : { "cloud-put alice 10 a theirs", "cloud-delete alice 10 a explicit=1" } )
	{
		SCOPED_TRACE( strChange );
		PutInCloud( "a", "old" );
		player.Reconnect();
		ASSERT_EQ( player.Download(), k_EResultOK );
		Service( strChange );
		player.Reconnect();

		Service( "forget" );
		Service( "once ClientUFSDownloadRequest hold; usual" );
		player->SynchronizeApp( 0, true, false );
		WaitForMessages( "ClientUFSDownloadRequest" );
		// While its replacement is on the way, the outdated content is not handed to a game.
		EXPECT_NE( player.Read( "a" ), "old" );
		// The job compared the file before it sent its request, so it must look again before it
		// replaces or removes the file. The loop tries both, once with new content from the cloud
		// and once with a deletion.
		WriteWholeFile( GamePath( "remote/a" ), "mine" );
		Service( "release ClientUFSDownloadRequest" );
		EXPECT_EQ( player.Result< RemoteStorageAppSyncedClient_t >(), k_EResultRemoteFileConflict );
		EXPECT_EQ( ReadWholeFile( GamePath( "remote/a" ) ), "mine" );
		EXPECT_EQ( player.Resolve( true ), k_EResultOK );
		EXPECT_EQ( InCloud( "a" ), "mine" );
	}
}

TEST_F( CloudSync, ADownloadThatWaitsForAThreadDoesNotReplaceWhatAGameWritesMeanwhile )
{
	PutInCloud( "a", "old" );
	CPlayer player;
	ASSERT_EQ( player.Download(), k_EResultOK );
	PutInCloud( "a", "theirs" );
	player.Reconnect();

	Service( "forget" );
	Service( "once ClientUFSDownloadRequest hold; usual" );
	player->SynchronizeApp( 0, true, false );
	WaitForMessages( "ClientUFSDownloadRequest" );
	// Older progress reports are thrown away, so that the loop below sees only those of the chunks
	// sent after the release.
	player.m_game.TakeAll< RemoteStorageAppTransferProgress_t >();
	{
		CPoolBlocker blocker;
		Service( "release ClientUFSDownloadRequest" );
		// A report without bytes may come before the content. The first one with bytes shows that
		// the download has arrived and the job is about to need a thread.
		while ( player.m_game.WaitFor< RemoteStorageAppTransferProgress_t >().m_cubThisChunk == 0 )
			;
		// The empty call gives the job one more turn on the engine to reach its wait for a thread.
		// The file changes only after that, so a check made before the wait would come too early
		// to notice.
		OnEngine( [] {} );
		WriteWholeFile( GamePath( "remote/a" ), "mine" );
	}
	EXPECT_EQ( player.Result< RemoteStorageAppSyncedClient_t >(), k_EResultRemoteFileConflict );
	EXPECT_EQ( ReadWholeFile( GamePath( "remote/a" ) ), "mine" );
}

TEST_F( CloudSync, OnlyNewContentCountsAsAChangeOnTheDiskAndKeepsItsTime )
{
	// Both files get this time. For "copied" it is the only difference, and that must not count as
	// a change; "edited" also has other content.
	const auto timeOfEdit = fs::file_time_type::clock::now() - std::chrono::hours( 24 );
	RunHostProcess( [] {
		CPlayer player;
		for ( const char *pchName : { "copied", "edited" } )
			EXPECT_EQ( player.Write( pchName, "old" ), k_EResultOK );
		EXPECT_EQ( player.Upload(), k_EResultOK );
	} );
	WriteWholeFile( GamePath( "remote/edited" ), "mine" );
	for ( const char *pchName : { "copied", "edited" } )
	{
		PutInCloud( pchName, "theirs" );
		fs::last_write_time( GamePath( "remote/" ) + pchName, timeOfEdit );
	}

	CPlayer player;
	ASSERT_EQ( player.Evaluate(), k_EResultOK );
	EXPECT_EQ( player.FileState( "copied" ), k_ERemoteFileSyncStateNeedsDownload );
	EXPECT_EQ( player.FileState( "edited" ), k_ERemoteFileSyncStateConflict );

	// The player is shown both times, and chooses by them.
	RTime32 rtimeLocal, rtimeRemote;
	EXPECT_TRUE( player->GetConflictingFileTimestamps( k_nGame, &rtimeLocal, &rtimeRemote ) );
	// The local time comes from the file itself, 24 * 3600 = 86'400 seconds back, give or take a
	// minute. The cast keeps the subtraction from being done in unsigned numbers.
	EXPECT_NEAR( double( rtimeRemote ) - rtimeLocal, 24 * 3600, 60 );
}

TEST_F( CloudSync, ADeletionIsNoWorkForAMachineWithoutTheFile )
{
	PutInCloud( "a", "old" );
	Service( "cloud-delete alice 10 a explicit=1" );
	CPlayer player;
	ASSERT_EQ( player.Evaluate(), k_EResultOK );
	// The cloud remembers a deletion, but this machine has never had the file. Nothing is left to
	// do, so the state is synchronized and no request goes to the file server.
	EXPECT_EQ( player.State(), k_ERemoteStorageSyncStateSynchronized );
	EXPECT_EQ( player.Download(), k_EResultOK );
	EXPECT_EQ( Service( "count ClientUFSDownloadRequest" ), "0" );
}

TEST_F( CloudSync, AFileThatIsLostBeforeItsFirstUploadIsNotAskedFor )
{
	PutInCloud( "theirs", "x" );
	CPlayer player;
	ASSERT_EQ( player.Evaluate(), k_EResultOK );
	ASSERT_EQ( player.Write( "lost", "x" ), k_EResultOK );
	// The file is gone before the cloud has heard of it. Its record must simply disappear: asking
	// the file server for it would make the download fail.
	fs::remove( GamePath( "remote/lost" ) );
	EXPECT_EQ( player.Download(), k_EResultOK );
	EXPECT_EQ( player.List(), "theirs" );
}

TEST_F( CloudSync, ASaveThatIsLostDuringAConflictComesFromTheCloud )
{
	PutInCloud( "a", "theirs" );
	CPlayer player;
	ASSERT_EQ( player.Evaluate(), k_EResultOK );
	ASSERT_EQ( player.Write( "a", "mine" ), k_EResultOK );
	// With "mine" gone there is nothing left to lose on this side, so the conflict turns into a
	// plain download.
	fs::remove( GamePath( "remote/a" ) );
	EXPECT_EQ( player.Download(), k_EResultOK );
	EXPECT_EQ( player.Read( "a" ), "theirs" );
}

// The next file is still on its way. He then plays on without the service.
TEST_F( CloudSync, AnUploadThatIsCutOffIsNoConflictWithOneself )
{
	AddAccount( "bob" );
	for ( const std::string strEnd : { "closed", "killed", "killed in the next app", "left to bob" } )
	{
		SCOPED_TRACE( strEnd );
		Service( "forget" );
		// The first upload request gets its usual answer and later ones get none. The first file
		// thus reaches the cloud while the job hangs on the second.
		Service( "after 1 ClientUFSUploadFileRequest silence" );
		CHostProcess client(
			[]( std::string strEnd ) {
				CPlayer player;
				// The second file belongs to the same app or to the next one, so that the break
				// falls either within a job or after the first app's job has finished.
				const AppId_t nNextApp = strEnd == "killed in the next app" ? k_nOtherGame : k_nGame;
				EXPECT_EQ( player.Write( strEnd, "level 1" ), k_EResultOK );
				EXPECT_EQ( player->FileWrite( nNextApp, k_eRoot, ( strEnd + " next" ).c_str(), "x", 1 ), k_EResultOK );
				OnEngine( [=] {
					for ( AppId_t nAppID : { k_nGame, nNextApp } )
						GTavokEngine().FindFirstClientUser()->GetRemoteStorage().SynchronizeApp( nAppID, false, true );
				} );
				// The child goes on once both requests have been seen, which is when "level 1" is
				// in the cloud.
				HearParent();

				if ( strEnd == "killed" )
					Advance( 1 );
				else if ( strEnd == "left to bob" )
					player.Reconnect( "bob" );
				TellParent( "ready" );
				HearParent();
			},
			strEnd );
		WaitForMessages( "ClientUFSUploadFileRequest", 2 );
		client.Tell( "uploading" );
		ASSERT_EQ( client.Hear(), "ready" );
		// A killed client has no chance to write its records on the way out, while the others
		// leave by the ordinary path.
		if ( strEnd.starts_with( "killed" ) )
			client.Kill();
		else
			client.Join();

		RunHostProcess(
			[]( std::string strEnd ) {
				CPlayer player;
				EXPECT_EQ( player.Write( strEnd, "level 2" ), k_EResultOK );
				// The cloud holds "level 1", which came from this machine. If the client had lost
				// track of that, its own save would look like another machine's and "level 2"
				// would end in a conflict.
				EXPECT_EQ( player.Upload(), k_EResultOK );
			},
			strEnd );
		EXPECT_EQ( InCloud( strEnd ), "level 2" );
	}
}

TEST_F( CloudSync, ACloudSaveThatWasChosenButNotDownloadedIsNotReplaced )
{
	RunHostProcess( [] {
		CPlayer player;
		EXPECT_EQ( player.Write( "a", "old" ), k_EResultOK );
		EXPECT_EQ( player.Upload(), k_EResultOK );
		EXPECT_EQ( player.Write( "a", "mine" ), k_EResultOK );
	} );
	PutInCloud( "a", "theirs" );
	// The file list still arrives, so the conflict is found, but each login to the file server is
	// turned away. The choice of the cloud's copy is made and then cannot be carried out.
	Service( "on ClientUFSLoginRequest reply ClientUFSLoginResponse 1=15" );
	RunHostProcess( [] {
		CPlayer player;
		EXPECT_EQ( player.Upload(), k_EResultRemoteFileConflict );
		EXPECT_EQ( player.Resolve( false ), k_EResultNoConnection );
	} );
	Service( "on ClientUFSLoginRequest" );

	WriteWholeFile( GamePath( "remote/a" ), "played on" );
	CPlayer player;
	// The earlier choice must not have marked the cloud's version as known here. Otherwise the
	// file that was played on would pass as its successor and replace "theirs".
	EXPECT_EQ( player.Upload(), k_EResultRemoteFileConflict );
	EXPECT_EQ( InCloud( "a" ), "theirs" );
}

TEST_F( CloudSync, TheOnlyFileOfAGameIsForgottenWithItsRecord )
{
	RunHostProcess( [] {
		CPlayer player;
		EXPECT_EQ( player.Write( "a", "old" ), k_EResultOK );
		EXPECT_EQ( player.Upload(), k_EResultOK );
		EXPECT_TRUE( player->FileDelete( 0, k_eRoot, "a" ) );
		// This leaves the app without any record, and the empty list must be saved too. From a
		// cache file of before, the next client would still know "a" and could see a conflict in
		// the cloud's new copy.
		EXPECT_EQ( player.Upload(), k_EResultOK );
	} );

	PutInCloud( "a", "theirs" );
	CPlayer player;
	EXPECT_EQ( player.Download(), k_EResultOK );
	EXPECT_EQ( player.Read( "a" ), "theirs" );
}

TEST_F( CloudSync, ASaveThatWasNeverInTheCloudIsNotReplacedAfterARestart )
{
	RunHostProcess( [] {
		CPlayer player;
		// This save gives the app a cache file, while the two files below are written to the disk
		// without the client's knowledge and have no record in it.
		EXPECT_EQ( player.Write( "settings", "x" ), k_EResultOK );
		for ( const char *pchName : { "a", "same" } )
			WriteWholeFile( GamePath( "remote/" ) + pchName, "mine" );
	} );

	PutInCloud( "a", "theirs" );
	PutInCloud( "same", "mine" );
	CPlayer player;
	EXPECT_EQ( player.Download(), k_EResultRemoteFileConflict );
	EXPECT_EQ( player.FileState( "a" ), k_ERemoteFileSyncStateConflict );
	// Without a record the content decides: equal bytes are in sync, different ones are a
	// conflict.
	EXPECT_EQ( player.FileState( "same" ), k_ERemoteFileSyncStateInSync );
	EXPECT_EQ( player.Read( "a" ), "mine" );
}

TEST_F( CloudSync, TheScreenshotLibraryIsEvaluatedOncePerSession )
{
	CPlayer player;
	// The text is the number of lists asked for so far. The second evaluation must do without a
	// request, and the third comes after a new logon and may ask again.
	for ( const char *pchListsAsked : { "1", "1", "2" } )
	{
		if ( *pchListsAsked == '2' )
			player.Reconnect();
		player->EvaluateRemoteStorageSyncState( 900004 );
		RemoteStorageAppSyncStatusCheck_t check;
		// Status checks of other apps may arrive in between and are passed over.
		while ( check.m_nAppID != 900004 )
			check = player.m_ui.WaitFor< RemoteStorageAppSyncStatusCheck_t >();
		EXPECT_EQ( check.m_eResult, k_EResultOK );
		EXPECT_EQ( Service( "count ClientUFSGetFileListForApp" ), pchListsAsked );
	}
}

TEST_F( CloudSync, OneAccountsFilesNeverReachTheNext )
{
	AddAccount( "bob" );
	CPlayer player;
	ASSERT_EQ( player.Write( "a", "alice" ), k_EResultOK );
	const FileWriteStreamHandle_t hStream = player->FileWriteStreamOpen( 0, k_eRoot, "stream" );
	player.Reconnect();
	// A new logon of the same account keeps the stream usable; the change to another account
	// further down ends it.
	EXPECT_EQ( player.WriteChunk( hStream, "alice" ), k_EResultOK );

	// One job is in the middle of an upload, and the command for another waits.
	Service( "once ClientUFSUploadFileRequest silence" );
	player->SynchronizeApp( 0, false, true );
	WaitForMessages( "ClientUFSUploadFileRequest" );
	player->SynchronizeApp( 0, true, true );
	player.Reconnect( "bob" );
	// The connection closes although the upload was never answered, so the jobs of the first
	// account have ended with its session.
	WaitForService( "get cloud-open", "0" );

	EXPECT_EQ( player.List(), "" );
	EXPECT_EQ( player->FileWriteStreamClose( hStream ), k_EResultFileNotFound );
	player.Load();
	EXPECT_EQ( player.Write( "b", "bob" ), k_EResultOK );
	EXPECT_EQ( player.Upload(), k_EResultOK );
	// The first list is "b" and the second is "-", which stands for an empty one: the interrupted
	// upload has left nothing behind.
	EXPECT_EQ( Service( "cloud-list bob 10" ) + Service( "cloud-list alice 10" ), "b-" );
	// The three entries are remotecache.vdf, the directory "remote" and "remote/b".
	EXPECT_EQ( std::distance( fs::recursive_directory_iterator( BasePath( "userdata/1002/10" ) ), {} ), 3 );
	EXPECT_THAT( ReadWholeFile( BasePath( "userdata/1002/10/remotecache.vdf" ) ), testing::Not( HasSubstr( "\"a\"" ) ) );

	player.Reconnect( "alice" );
	EXPECT_EQ( player.Upload(), k_EResultOK );
	EXPECT_EQ( player.List(), "a" );
	EXPECT_EQ( Service( "cloud-list alice 10" ), "a" );
}

TEST_F( CloudSync, AGameSeesItsSavesBeforeTheClientHasSynchronized )
{
	RunHostProcess( [] {
		CPlayer player;
		for ( const char *pchName : { "changed", "copied", "deleted", "revived", "restored", "lost" } )
			EXPECT_EQ( player.Write( pchName, "old" ), k_EResultOK );
		EXPECT_EQ( player.Upload(), k_EResultOK );
		for ( const char *pchName : { "deleted", "revived", "restored" } )
			EXPECT_TRUE( player->FileDelete( 0, k_eRoot, pchName ) );
		EXPECT_EQ( player.Write( "revived", "newer" ), k_EResultOK );

		// A client that is killed after the player has taken the cloud's copy leaves this.
		WriteWholeFile( GamePath( "remote/restored" ), "old" );
		fs::remove( GamePath( "remote/lost" ) );

		// The cache file keeps the first digest; most likely size and time still fit it.
		EXPECT_EQ( player.Write( "twice", "one" ), k_EResultOK );
		EXPECT_EQ( player.Write( "twice", "two" ), k_EResultOK );
		EXPECT_EQ( player.Write( "changed", "newer" ), k_EResultOK );
		WriteWholeFile( GamePath( "remote/unknown" ), "x" );
	} );

	// A backup program gives a file another time. That is no change, so what another machine does with the file holds.
	fs::last_write_time( GamePath( "remote/copied" ), fs::file_time_type::clock::now() - std::chrono::hours( 24 ) );
	PutInCloud( "copied", "theirs" );

	CPlayer player( "alice", false );
	// "deleted" and "lost" are not on the disk, and "unknown" has no record yet, so none of the
	// three is shown.
	EXPECT_EQ( player.List(), "changed copied revived restored twice" );
	EXPECT_EQ( player.Read( "changed" ) + player.Read( "restored" ), "newerold" );
	EXPECT_NEAR( player->GetFileTimestamp( 0, k_eRoot, "copied" ), time( NULL ) - 24 * 3600, 60 );
	EXPECT_EQ( player.Write( "new", "x" ), k_EResultOK );
	EXPECT_EQ( player.Upload(), k_EResultOK );
	EXPECT_EQ( player.Download(), k_EResultOK );
	EXPECT_EQ( player.Read( "copied" ), "theirs" );
	// "lost" has been fetched again and "unknown" was found by the scan. The scan lists it as
	// forgotten, which is why the cloud's list below does not have it.
	EXPECT_EQ( player.List(), "changed copied lost revived restored twice new unknown" );
	EXPECT_EQ( Service( "cloud-list alice 10" ), "changed copied lost new restored revived twice" );
	EXPECT_EQ( InCloud( "changed" ) + InCloud( "revived" ) + InCloud( "twice" ) + InCloud( "deleted" ), "newernewertwodeleted" );
}

TEST_F( CloudSync, AChangeThatShowsInNeitherSizeNorTimeSurvivesARestart )
{
	RunHostProcess( [] {
		CPlayer player;
		for ( const char *pchName : { "a", "b" } )
			EXPECT_EQ( player.Write( pchName, "one" ), k_EResultOK );
		EXPECT_EQ( player.Upload(), k_EResultOK );

		const fs::file_time_type timeOfFirst = fs::last_write_time( GamePath( "remote/a" ) );
		WriteWholeFile( GamePath( "remote/a" ), "two" );
		// "one" and "two" have the same length and the time is put back, so neither shows the
		// change. What FilePersist learns about the content must reach the cache file, as must the
		// platforms of "b", whose content stays the same.
		fs::last_write_time( GamePath( "remote/a" ), timeOfFirst );
		EXPECT_EQ( player->FilePersist( 0, k_eRoot, "a" ), k_EResultOK );
		EXPECT_TRUE( player->SetSyncPlatforms( 0, k_eRoot, "b", k_ERemoteStoragePlatformLinux ) );
	} );

	// The temporary player is gone at the end of this statement, before the cloud is looked at.
	EXPECT_EQ( CPlayer().Upload(), k_EResultOK );
	EXPECT_EQ( InCloud( "a" ), "two" );
	EXPECT_EQ( InCloud( "b", "platforms" ), std::to_string( k_ERemoteStoragePlatformLinux ) );
}

TEST_F( CloudSync, ALargeFileWithoutARecordDoesNotHoldUpTheMainLoop )
{
	PutInCloud( "large", "x" );
	CPlayer player;
	WriteWholeFile( GamePath( "remote/large" ), "y" );
	// Resizing makes 268'435'456 bytes without writing them, but a digest has to read them all. If
	// that were done on the main loop, it would show as a frame far above the limit of 0.05
	// seconds.
	fs::resize_file( GamePath( "remote/large" ), 256 << 20 );
	CFrameProbe probe;
	EXPECT_EQ( player.Evaluate(), k_EResultOK );
	EXPECT_LT( probe.TakeLongest(), 0.05 );
	EXPECT_EQ( player.FileState( "large" ), k_ERemoteFileSyncStateConflict );
	EXPECT_EQ( player->GetFileSize( 0, k_eRoot, "large" ), 256 << 20 );
}

TEST_F( CloudSync, ALocalFileIsNotTakenForMissingWhileNoThreadIsFreeToReadIt )
{
	PutInCloud( "a", "theirs" );
	CPlayer player;
	WriteWholeFile( GamePath( "remote/a" ), "mine" );
	fs::resize_file( GamePath( "remote/a" ), 256 << 20 );
	Service( "once ClientUFSGetFileListForApp hold; usual" );
	player->EvaluateRemoteStorageSyncState( 0 );
	WaitForMessages( "ClientUFSGetFileListForApp" );
	CFrameProbe probe;
	{
		CPoolBlocker blocker;
		Service( "release ClientUFSGetFileListForApp" );
		Settle();
		// Time moves on by 3 * 15 = 45 seconds while no thread can read the file. The evaluation
		// must neither give up nor treat the unread file as missing, since then the cloud's copy
		// would be due to replace it.
		for ( int i = 0; i < 3; i++ )
			Advance( 15 );
	}
	EXPECT_EQ( player.Result< RemoteStorageAppSyncStatusCheck_t >(), k_EResultOK );
	EXPECT_LT( probe.TakeLongest(), 0.05 );
	EXPECT_EQ( player.FileState( "a" ), k_ERemoteFileSyncStateConflict );
}

// The full size is TAVOK_CLOUD_HASH_MB=200.
TEST_F( CloudSync, SavesWrittenWhileTheCacheIsCheckedAreKept )
{
	CPlayer player;
	ASSERT_EQ( player.Write( "large", "x" ), k_EResultOK );
	ASSERT_EQ( player.Write( "changed", "old" ), k_EResultOK );
	// Forgotten, the file still has to be read when the cache is checked, but it costs no upload
	// later.
	ASSERT_TRUE( player->FileForget( 0, k_eRoot, "large" ) );
	const int32 cubLarge = FromEnvironment( "TAVOK_CLOUD_HASH_MB", 8 ) << 20;
	fs::resize_file( GamePath( "remote/large" ), cubLarge );
	{
		CPoolBlocker blocker;
		player->LoadLocalFileInfoCache( k_nGame );
		Advance( 1 );
		// These saves fall between the start of the check and its result. The check knows only the
		// older state and must not put it back over them.
		EXPECT_EQ( player.Write( "changed", "newer" ), k_EResultOK );
		EXPECT_EQ( player.Write( "new", "x" ), k_EResultOK );
	}
	// Counting starts with "large", "changed" and "new". The loop goes on saving for as long as
	// the check runs, up to 100 files, so some saves may meet the moment when its result is taken
	// over.
	int cFiles = 3;
	for ( ; player->IsAppSyncInProgress( k_nGame ) && cFiles < 100; cFiles++ )
		EXPECT_EQ( player.Write( "save" + std::to_string( cFiles ), "x" ), k_EResultOK );
	player.WaitUntilIdle();

	EXPECT_EQ( player->GetFileCount( 0, false ), cFiles );
	EXPECT_EQ( player->GetFileSize( 0, k_eRoot, "large" ), cubLarge );
	EXPECT_EQ( player.Upload(), k_EResultOK );
	// Names are counted by the spaces between them, plus one. "large" is forgotten and missing
	// there: "changed new" gives 1 + 1 = 2 for three local files.
	EXPECT_EQ( std::ranges::count( Service( "cloud-list alice 10" ), ' ' ) + 1, cFiles - 1 );
	EXPECT_EQ( InCloud( "changed" ), "newer" );
}

TEST_F( CloudSync, WaitsForAsLongAsNoThreadIsFree )
{
	PutInCloud( "theirs", "x" );
	CPlayer player( "alice", false );
	player.WaitUntilIdle();
	{
		CPoolBlocker blocker;
		player->SynchronizeApp( 0, true, false );
		// 5 * 15 = 75 seconds pass without a free thread. That wait is this machine's own delay
		// and must not count as a timeout of the transfer.
		for ( int i = 0; i < 5; i++ )
			Advance( 15 );
	}
	EXPECT_EQ( player.Result< RemoteStorageAppSyncedClient_t >(), k_EResultOK );
	EXPECT_EQ( player.Read( "theirs" ), "x" );
}

// The full size is TAVOK_CLOUD_KILLS=100.
TEST_F( CloudSync, AKillLeavesEverySaveOldOrNew )
{
	static constexpr const char *k_rgpchSaves[] = { "a", "b", "dir/c" };
	const int cKills = FromEnvironment( "TAVOK_CLOUD_KILLS", 5 );
	for ( int iKill = 0; iKill <= cKills; iKill++ )
	{
		CHostProcess game(
			[]( int iKill ) {
				CPlayer player;
				for ( const char *pchSave : k_rgpchSaves )
				{
					// The first run has no saves yet. Each later one examines what the kill before
					// it has left on the disk.
					if ( iKill > 0 && !BIsWholeSave( player.Read( pchSave ) ) )
						return TellParent( std::string( "damaged: " ) + pchSave );
				}

				// Every other run only saves. The others spend most of their time in transfers.
				for ( size_t nGeneration = iKill * 1000;; nGeneration++ )
				{
					for ( const char *pchSave : k_rgpchSaves )
						player.Write( pchSave, SaveOfGeneration( nGeneration ) );
					// The first generation of each run is uploaded in any case, so the cloud holds
					// all three saves when it is checked. Resolving in favour of this side works
					// even if the last kill has left the records behind the cloud.
					if ( nGeneration % 1000 == 0 || iKill % 2 == 0 )
						player.Resolve( true );
					TellParent( "saved" );
				}
			},
			iKill );
		ASSERT_EQ( game.Hear(), "saved" );
		// Even runs are killed after a number of further chunks, odd ones after a short sleep, and
		// the point shifts with each run. Run 2 waits for 1 + 14 = 15 more chunks, run 6 for 1 +
		// 42 % 40 = 3, and run 3 sleeps for 21.
		if ( iKill % 2 == 0 )
			WaitForMessages(
				"ClientUFSUploadFileChunk", std::stoi( Service( "count ClientUFSUploadFileChunk" ) ) + 1 + iKill * 7 % 40 );
		else
			ThreadSleep( iKill * 7 % 40 );
		game.Kill();

		// The cloud is held to the same rule as the disk: an upload cut off halfway must leave the
		// previous version whole.
		for ( const char *pchSave : k_rgpchSaves )
			ASSERT_TRUE( BIsWholeSave( CStandIn::BytesOf( InCloud( pchSave, "bytes" ) ) ) ) << pchSave;
	}

	CPlayer player;
	EXPECT_EQ( player.List(), "a b dir/c" );

	// A kill between the two steps that give a new version its name leaves one file.
	EXPECT_LE( std::distance( fs::recursive_directory_iterator( GamePath( "" ) ), {} ), 6 + cKills + 1 );
}

// The full size is TAVOK_CLOUD_LARGEST_MB=100.
TEST_F( CloudSync, EveryTwelfthChunkButTheLastWaitsForAHeartbeat )
{
	CPlayer player;
	const size_t cubLargest = size_t( FromEnvironment( "TAVOK_CLOUD_LARGEST_MB", 3 ) ) << 20;
	// 122'880 bytes are exactly twelve chunks, so the twelfth is the last and waits for nothing.
	// One byte more makes thirteen, and the twelfth then has to wait.
	for ( size_t cubFile : { size_t( 0 ), size_t( 10240 * 12 ), size_t( 10240 * 12 + 1 ), cubLargest } )
	{
		SCOPED_TRACE( cubFile );
		const std::string strData = RandomBytes( cubFile );
		// An empty save is made by closing a stream to which nothing was written.
		if ( cubFile == 0 )
			ASSERT_EQ( player->FileWriteStreamClose( player->FileWriteStreamOpen( 0, k_eRoot, "a" ) ), k_EResultOK );
		else
			ASSERT_EQ( player.Write( "a", strData ), k_EResultOK );
		Service( "forget" );
		ASSERT_EQ( player.Upload(), k_EResultOK );

		// Rounds up: (122'881 + 10'239) / 10'240 = 13, while an empty file gives 0 and sends no
		// chunk at all.
		const int cChunks = ( cubFile + 10239 ) / 10240;
		ASSERT_EQ( Service( "count ClientUFSUploadFileChunk" ), std::to_string( cChunks ) );
		for ( int iChunk = 0; iChunk < std::min( cChunks, 400 ); iChunk++ )
		{
			// A chunk that wants an answer names its job as the source, and the others leave that
			// field at the nil id. So the field shows where the upload waits.
			const bool bNamesJob =
				Service( "field ClientUFSUploadFileChunk " + std::to_string( iChunk ) + " source" ) != std::to_string( k_GIDNil );
			EXPECT_EQ( bNamesJob, iChunk % 12 == 11 && iChunk != cChunks - 1 ) << iChunk;
		}

		// Without the local copy the download has to fetch the file again, which proves that the
		// chunks were put together in the right order.
		fs::remove( GamePath( "remote/a" ) );
		ASSERT_EQ( player.Download(), k_EResultOK );
		// Compared as a bool, so that a failure does not print megabytes of random bytes.
		EXPECT_TRUE( ReadWholeFile( GamePath( "remote/a" ) ) == strData );
	}

	// The size is judged before the name, and before any byte is read.
	OnEngine( [] {
		CUserRemoteStorage &storage = GTavokEngine().FindFirstClientUser()->GetRemoteStorage();
		// The limit is 100 * 1'048'576 = 104'857'600 bytes, and this is one more. The text behind
		// the pointer has only one character, so the call has to return before it reads.
		EXPECT_EQ( storage.FileWrite( k_nGame, k_eRoot, "a", "x", 104'857'601 ), k_EResultInvalidParameter );
	} );
}

TEST_F( CloudSync, AFailedUploadIsReportedAndRepeatedByTheNextJob )
{
	const struct
	{
		const char *m_pchFault, *m_pchRepair;
		EResult m_eResult;
		int m_nLastMsg = 0, m_cLastMsgs = 1;  // after these, the job waits in vain
	} rgCases[] = {
		{ "once ClientUFSGetFileListForApp reply ClientUFSGetFileListForAppResponse 1={ 1=10 2=other } cut=2", "forget",
			k_EResultFail },
		{ "set cloud=refuse", "set cloud=open", k_EResultNoConnection },
		{ "once ClientUFSLoginRequest reply ClientUFSLoginResponse 1=15", "forget", k_EResultNoConnection },
		{ "amend ClientUFSUploadFileResponse 2=hex:00*20", "amend ClientUFSUploadFileResponse", k_EResultFail },
		{ "once ClientUFSUploadFileRequest reply DestJobFailed struct", "forget", k_EResultTimeout },
		{ "once ClientUFSUploadFileRequest silence", "forget", k_EResultTimeout, 5202 },
		{ "after 3 5204 drop", "forget", k_EResultTimeout, 5204, 4 },
		{ "mute ClientUFSTransferHeartbeat", "unmute ClientUFSTransferHeartbeat", k_EResultTimeout, 5204, 12 },
		{ "amend ClientUFSUploadFileFinished 1=25", "amend ClientUFSUploadFileFinished", k_EResultLimitExceeded },
	};
	CPlayer player;
	// 200'000 random bytes make 20 chunks. The twelfth is therefore not the last, and the case
	// without heartbeats gets stuck there.
	ASSERT_EQ( player.Write( "a", RandomBytes( 200'000 ) ), k_EResultOK );
	ASSERT_EQ( player.Write( "b", "not tried" ), k_EResultOK );
	for ( const auto &test : rgCases )
	{
		SCOPED_TRACE( test.m_pchFault );
		CSpewCapture spew;
		Service( "forget" );
		Service( test.m_pchFault );
		player->SynchronizeApp( 0, false, true );
		// For these cases the client's clock has to be moved on, but only after the message that
		// is never answered. Moved earlier, the time would run out at some other step.
		if ( test.m_nLastMsg != 0 )
		{
			WaitForMessages( test.m_nLastMsg, test.m_cLastMsgs );
			EXPECT_EQ( player.ResultAfterTimeout< RemoteStorageAppSyncedServer_t >( 200 ), test.m_eResult );
		}
		else
		{
			EXPECT_EQ( player.Result< RemoteStorageAppSyncedServer_t >(), test.m_eResult );
		}
		EXPECT_EQ( player.FileState( "a" ), k_ERemoteFileSyncStateNeedsUpload );
		// A failure ends the upload, so "b" must not be tried behind it, and "a" stays due for the
		// next job.
		EXPECT_EQ( InCloud( "b" ), "absent" );
		Service( test.m_pchRepair );
	}

	// The last attempt has left the content at the server.
	Service( "forget" );
	EXPECT_EQ( player.Upload(), k_EResultOK );
	// The content of "a" is there already and is not sent again. The one chunk belongs to "b".
	EXPECT_EQ( Service( "count ClientUFSUploadFileChunk" ), "1" );

	// A resolution is also reported as one.
	ASSERT_EQ( player.Write( "a", "more" ), k_EResultOK );
	Service( "set cloud=refuse" );
	EXPECT_EQ( player.Resolve( true ), k_EResultNoConnection );
	EXPECT_EQ( player.Result< RemoteStorageAppSyncedServer_t >(), k_EResultNoConnection );

	// In offline mode each of the commands fails at once, including a resolution.
	player.m_ui.Utils().SetOfflineMode( true );
	EXPECT_EQ( player.Evaluate(), k_EResultFail );
	EXPECT_EQ( player.Download(), k_EResultFail );
	EXPECT_EQ( player.Resolve( true ), k_EResultFail );
}

TEST_F( CloudSync, AFileServerBehindAFirewallIsSoonGivenUp )
{
	const CSilentPort port;
	CPlayer player;
	ASSERT_EQ( player.Write( "a", "x" ), k_EResultOK );
	Service( "send ClientServerList 1={ 1=21 2=0x7F000001 3=" + port.Get() + " }" );
	// The client must have taken over the new server address before the command, or the job would
	// connect to the usual server.
	Settle();
	const int cBefore = CountTCPConnections();
	player->SynchronizeApp( 0, false, true );
	// Time may move on only when the attempt to connect has begun. It then has to be given up
	// within 30 seconds.
	WaitUntil( [&] { return CountTCPConnections() > cBefore; }, "the attempt to connect" );
	EXPECT_EQ( player.ResultAfterTimeout< RemoteStorageAppSyncedServer_t >( 30 ), k_EResultNoConnection );
}

TEST_F( CloudSync, ABrokenDownloadKeepsTheOldSaveAndDoesNotDisturbTheNextApp )
{
	PutInCloud( "a", "old" );
	Service( "cloud-put alice 20 other text" );
	CPlayer player;
	ASSERT_EQ( player.Download(), k_EResultOK );
	PutInCloud( "a", "hex:ab*300000" );
	player.Reconnect();
	ASSERT_EQ( player.Evaluate(), k_EResultOK );

	auto DownloadBoth = [&] {
		// The other app's file is removed each time, so that its download has real work to do
		// after the broken one.
		fs::remove( BasePath( "userdata/1001/20/remote/other" ) );
		OnEngine( [] {
			for ( AppId_t nAppID : { k_nGame, k_nOtherGame } )
				GTavokEngine().FindFirstClientUser()->GetRemoteStorage().SynchronizeApp( nAppID, true, false );
		} );
	};
	for ( const std::string strFault : { "wrong-digest", "gap", "short-digest", "oversize" } )
	{
		SCOPED_TRACE( strFault );
		CSpewCapture spew;
		Service( "cloud-spoil alice 10 a " + strFault );
		DownloadBoth();
		EXPECT_EQ( player.Result< RemoteStorageAppSyncedClient_t >(), k_EResultFail );
		// A transfer that does not fit its announced size or digest must fail before the old file
		// is touched.
		EXPECT_EQ( player.Read( "a" ), "old" );
		EXPECT_EQ( ReadWholeFile( BasePath( "userdata/1001/20/remote/other" ) ), "text" );
	}

	// A timeout ends the whole phase.
	Service( "cloud-spoil alice 10 a stall" );
	Service( "forget" );
	DownloadBoth();
	WaitForMessages( "ClientUFSDownloadRequest" );
	EXPECT_EQ( player.ResultAfterTimeout< RemoteStorageAppSyncedClient_t >(), k_EResultTimeout );
	EXPECT_EQ( player.m_ui.TakeAll< RemoteStorageAppSyncedClient_t >().back().m_eResult, k_EResultTimeout );
	// One request in all: after the timeout the other app's file is not asked for, since the same
	// server would let it wait just as long.
	EXPECT_EQ( Service( "count ClientUFSDownloadRequest" ), "1" );
	EXPECT_EQ( player.Read( "a" ), "old" );
}

TEST_F( CloudSync, TheLateReplyToADownloadDoesNotFailTheUploadAfterIt )
{
	PutInCloud( "theirs", "x" );
	CPlayer player;
	ASSERT_EQ( player.Write( "mine", "y" ), k_EResultOK );
	Service( "once ClientUFSDownloadRequest hold; usual" );
	Service( "once ClientUFSUploadFileRequest hold; usual" );
	player->SynchronizeApp( 0, true, true );
	WaitForMessages( "ClientUFSDownloadRequest" );
	// The wait for the download runs out, and the job goes on to its upload.
	Advance( 30 );
	WaitForMessages( "ClientUFSUploadFileRequest" );
	// The late answer arrives first, while the job waits for the answer to its upload request. It
	// must be recognized as belonging to the earlier request and be dropped.
	Service( "release ClientUFSDownloadRequest" );
	Service( "release ClientUFSUploadFileRequest" );
	EXPECT_EQ( player.Result< RemoteStorageAppSyncedClient_t >(), k_EResultTimeout );
	EXPECT_EQ( player.Result< RemoteStorageAppSyncedServer_t >(), k_EResultOK );
	EXPECT_EQ( InCloud( "mine" ), "y" );
}

TEST_F( CloudSync, ADamagedDownloadChangesNothingUntilThePlayerDecides )
{
	CPlayer player;
	for ( const std::string strFault : { "wrong-byte", "bad-zip", "damaged" } )
	{
		SCOPED_TRACE( strFault );
		for ( const char *pchName : { "here", "nowhere" } )
			PutInCloud( strFault + pchName, "\"level 3\"" );
		player.Reconnect();
		ASSERT_EQ( player.Download(), k_EResultOK );

		// One file keeps its older copy and the other has none, so damage must neither replace the
		// first nor leave a broken second.
		fs::remove( GamePath( "remote/" + strFault + "nowhere" ) );
		for ( const char *pchName : { "here", "nowhere" } )
		{
			PutInCloud( strFault + pchName, "\"level 4\"" );
			Service( "cloud-spoil alice 10 " + strFault + pchName + " " + strFault );
		}
		PutInCloud( "sound", strFault );
		player.Reconnect();
		EXPECT_EQ( player.Download(), k_EResultDataCorrupted );
		// An upload after the damage has nothing to send. The old "level 3" must not pass for a
		// change and replace "level 4".
		EXPECT_EQ( player.Upload(), k_EResultOK );
		EXPECT_EQ( player.Read( strFault + "here" ) + ", " + player.Read( "sound" ), "level 3, " + strFault );
		EXPECT_FALSE( fs::exists( GamePath( "remote/" + strFault + "nowhere" ) ) );
		EXPECT_EQ( InCloud( strFault + "here" ) + ", " + InCloud( strFault + "nowhere" ), "level 4, level 4" );

		ASSERT_EQ( player.Write( strFault + "here", "level 5" ), k_EResultOK );
		// The player has played on from "level 3" without having seen "level 4", so his save may
		// not replace it unasked.
		EXPECT_EQ( player.Upload(), k_EResultRemoteFileConflict );
		EXPECT_EQ( player.Resolve( true ), k_EResultOK );
		EXPECT_EQ( InCloud( strFault + "here" ) + ", " + InCloud( strFault + "nowhere" ), "level 5, level 4" );
		// Lifts the last fault. The file without a local copy can now be downloaded, and the next
		// round starts with nothing pending.
		Service( "cloud-spoil alice 10 " + strFault + "nowhere none" );
		EXPECT_EQ( player.Download(), k_EResultOK );
	}
}

TEST_F( CloudSync, AConsolesSavesAreDownloadedAlthoughTheyHaveNoDigest )
{
	Service( "amend ClientUFSDownloadResponse 5=hex:00*20" );
	Service( "amend ClientUFSDownloadChunk 1=hex:00*20" );
	CPlayer player;
	for ( const std::string strSave : { "level 1", "level 2" } )
	{
		PutInCloud( "console", "\"" + strSave + "\"" );
		// The answer is amended again in each round because it carries the time of the new save.
		// Both saves have the same length and no digest, so only that time tells that the second
		// one is new.
		Service( "amend ClientUFSGetFileListForAppResponse 1={ 1=10 2=\"console\" 3=hex:00*20 4=" + InCloud( "console", "time" ) +
			" 5=7 7=15 }" );
		player.Reconnect();
		EXPECT_EQ( player.Download(), k_EResultOK );
		EXPECT_EQ( player.Read( "console" ), strSave );
	}
}

TEST_F( CloudSync, ASaveThatTheServiceDropsAfterItsListStaysOnThisMachine )
{
	for ( const char *pchName : { "a", "b" } )
		PutInCloud( pchName, "old" );
	CPlayer player;
	ASSERT_EQ( player.Download(), k_EResultOK );
	for ( const char *pchName : { "a", "b" } )
		PutInCloud( pchName, "newer" );
	player.Reconnect();
	ASSERT_EQ( player.Evaluate(), k_EResultOK );
	// The client already has its list, which promises a newer "a". With explicit=0 the file is
	// dropped without being a deletion by the player, so the copy here must stay.
	Service( "cloud-delete alice 10 a explicit=0" );
	EXPECT_EQ( player.Download(), k_EResultFileNotFound );
	// The second attempt succeeds, so the missing file does not make each later download fail.
	EXPECT_EQ( player.Download(), k_EResultOK );
	EXPECT_EQ( player.Read( "a" ) + ", " + player.Read( "b" ), "old, newer" );
	EXPECT_EQ( player.State(), k_ERemoteStorageSyncStateSynchronized );
}

TEST_F( CloudSync, ASaveThatTheFileServerLacksYetIsFetchedLaterAndNeverReplacedUnasked )
{
	for ( const char *pchName : { "a", "b" } )
		PutInCloud( pchName, "old" );
	CPlayer player;
	ASSERT_EQ( player.Download(), k_EResultOK );

	for ( bool bPlaysAllTheSame : { false, true } )
	{
		SCOPED_TRACE( bPlaysAllTheSame );
		// The first round replaces "old" by "level 2", the second "level 2" by "level 3".
		const std::string strBefore = player.Read( "a" ), strNewer = bPlaysAllTheSame ? "level 3" : "level 2";
		for ( const char *pchName : { "a", "b" } )
			PutInCloud( pchName, "\"" + strNewer + "\"" );
		player.Reconnect();
		Service( "once ClientUFSDownloadRequest reply ClientUFSDownloadResponse 1=" + std::to_string( k_EResultFileNotFound ) );
		EXPECT_EQ( player.Download(), k_EResultFileNotFound );
		// The request for "a" is the one that fails. "b" is fetched all the same, and "a" keeps
		// its former content.
		EXPECT_EQ( player.Read( "a" ) + ", " + player.Read( "b" ), strBefore + ", " + strNewer );

		// Until the next list, nobody knows whether the save is late or was deleted.
		EXPECT_EQ( player.State(), k_ERemoteStorageSyncStateUnknown );
		EXPECT_FALSE( player->HaveLatestFilesLocally( k_nGame ) );
		if ( bPlaysAllTheSame )
		{
			ASSERT_EQ( player.Write( "a", "mine" ), k_EResultOK );
			// He has saved over a file whose newer version he never received. The upload must stop
			// here, although that version could not be fetched.
			EXPECT_EQ( player.Upload(), k_EResultRemoteFileConflict );
			EXPECT_EQ( player.State(), k_ERemoteStorageSyncStateConflict );
			EXPECT_EQ( InCloud( "a" ), strNewer );
			EXPECT_EQ( player.Resolve( false ), k_EResultOK );
		}
		else
		{
			EXPECT_EQ( player.Evaluate(), k_EResultOK );
			EXPECT_EQ( player.State(), k_ERemoteStorageSyncStateChangesOnServer );
			EXPECT_EQ( player.Download(), k_EResultOK );
		}
		EXPECT_EQ( player.Read( "a" ), strNewer );
		EXPECT_EQ( player.State(), k_ERemoteStorageSyncStateSynchronized );
	}
}

TEST_F( CloudSync, ADeletionIsCarriedOutAlthoughTheFileServerHasNoTraceOfIt )
{
	for ( const char *pchName : { "a", "b", "c" } )
		PutInCloud( pchName, "old" );
	CPlayer player;
	ASSERT_EQ( player.Download(), k_EResultOK );
	for ( const std::string strName : { "a", "b" } )
		Service( "cloud-delete alice 10 " + strName + " explicit=1" );
	player.Reconnect();
	ASSERT_EQ( player.Evaluate(), k_EResultOK );

	WriteWholeFile( GamePath( "remote/b" ), "edited" );
	Service( "once ClientUFSDownloadRequest reply ClientUFSDownloadResponse 1=" + std::to_string( k_EResultFileNotFound ) );
	// The list has announced the deletions, so a file server that knows nothing of "a" only
	// confirms that it is gone, and the result is a success.
	EXPECT_EQ( player.Download(), k_EResultOK );
	// "b" was edited after the evaluation. A deletion made elsewhere must not destroy that, so the
	// file stays and counts as a local change.
	EXPECT_EQ( player.Read( "a" ) + ", " + player.Read( "b" ) + ", " + player.Read( "c" ), "(missing), edited, old" );
	EXPECT_EQ( player.State(), k_ERemoteStorageSyncStateChangesLocal );
}

TEST_F( CloudSync, ACloudCopyForWhichThereIsNoMemoryIsKept )
{
#ifndef __SANITIZE_ADDRESS__
	GTEST_SKIP() << "only the address sanitizer can limit an allocation";
#endif
	// Compressed, the 60'000'000 equal bytes are a small transfer. Only unpacking them needs a
	// block above the limit of 50 MB set below.
	PutInCloud( "a", "hex:ab*60000000 zip=1" );
	const char *pchOptions = getenv( "ASAN_OPTIONS" );
	// The options take effect when a process starts, so they are set for the child and not for
	// this one. Those that were set before stay in front.
	setenv( "ASAN_OPTIONS",
		( std::string( pchOptions ? pchOptions : "" ) + ":max_allocation_size_mb=50:allocator_may_return_null=1" ).c_str(), 1 );
	RunHostProcess( [] {
		CPlayer player;
		CSpewCapture spew;
		EXPECT_EQ( player.Download(), k_EResultIOFailure );
		// The download has failed for want of memory and left no file here. The upload must not
		// take that for a deletion and remove the cloud's copy.
		EXPECT_EQ( player.Upload(), k_EResultOK );
	} );
	EXPECT_EQ( InCloud( "a", "size" ), "60000000" );
}

TEST_F( CloudSync, HostileEntriesOfTheListArePassedOver )
{
	for ( const char *pchName : { "../../escape", "%GameInstall%..\\\\escape", "%Nope%a", "a:b", "short", "sound" } )
		PutInCloud( pchName, "x" );
	Service( "cloud-spoil alice 10 short short-digest" );
	for ( const char *pchName : { "%WinMyDocuments%a", "%WinMyDocuments%c", "b" } )
		Service( std::string( "cloud-put alice 20 " ) + pchName + " x" );
	CPlayer player;

	CSpewCapture spew;
	EXPECT_EQ( player.Download(), k_EResultOK );
	// The other five are dropped for their path, their root, a character or the length of their
	// digest, and none of them keeps "sound" from arriving.
	EXPECT_EQ( player.List(), "sound" );
	EXPECT_THAT(
		spew.Take(), testing::AllOf( HasSubstr( "cloudFilename.IsValid()" ), HasSubstr( "Invalid SHA digest length" ) ) );

	// A file that has no place on this machine is not asked for, and holds up no other. That is said once.
	player.m_ui.TakeCallbackIDs();
	for ( int i = 0; i < 2; i++ )
	{
		player->SynchronizeApp( k_nOtherGame, true, false );
		EXPECT_EQ( player.m_ui.WaitFor< RemoteStorageAppSyncedClient_t >().m_eResult, k_EResultOK );
		player.WaitUntilIdle();
	}
	const std::string strSpew = spew.Take(), strNoPlace = "Windows only path root";
	EXPECT_THAT( strSpew, HasSubstr( strNoPlace ) );
	// The first and the last place are the same, so the message came once, although there were two
	// files and two jobs.
	EXPECT_EQ( strSpew.find( strNoPlace ), strSpew.rfind( strNoPlace ) );
	EXPECT_EQ( ReadWholeFile( BasePath( "userdata/1001/20/remote/b" ) ), "x" );
	// One request was for "sound" and one for "b" of the other app. The second round of the loop
	// needed none.
	EXPECT_EQ( Service( "count ClientUFSDownloadRequest" ), "2" );

	// The file server can start no job, as the session's server could.
	ASSERT_EQ( player.Write( "b", "x" ), k_EResultOK );
	// The message goes to the client over the file server's connection just before the usual
	// answer. The upload must still succeed, and the balance must not change.
	Service( "once ClientUFSUploadFileRequest send ClientWalletInfoUpdate 1=1 2=500 3=1; usual" );
	EXPECT_EQ( player.Upload(), k_EResultOK );
	bool bHasWallet;
	MoneyAmount_t balance;
	player.m_ui.User().BGetWalletBalance( &bHasWallet, &balance );
	EXPECT_NE( balance.m_nAmount, 500 );
}

TEST_F( CloudSync, AJobOutlivesItsCallerButNotItsUser )
{
	CPlayer player;
	Service( "on ClientUFSUploadFileRequest hold; usual" );
	CHostProcess game( [] {
		CClient client = CClient::Attach( k_nGame );
		IClientRemoteStorage &storage = client.Get( &IClientEngine::GetIClientRemoteStorage );
		storage.FileWrite( 0, k_eRoot, "a", "saved", 5 );
		storage.FileWriteStreamOpen( 0, k_eRoot, "left open" );
		storage.SynchronizeApp( 0, false, true );
		HearParent();
	} );
	WaitForMessages( "ClientUFSUploadFileRequest" );
	// The game that gave the command dies with a stream still open. The job belongs to the user,
	// who is still logged on through the player, and so it runs to its end.
	game.Kill();
	Service( "release ClientUFSUploadFileRequest" );
	EXPECT_EQ( player.Result< RemoteStorageAppSyncedServer_t >(), k_EResultOK );
	EXPECT_EQ( InCloud( "a" ), "saved" );

	ASSERT_EQ( player.Write( "a", "again" ), k_EResultOK );
	player->SynchronizeApp( 0, false, true );
	WaitForMessages( "ClientUFSUploadFileRequest", 2 );
	// The rule still holds the second request, so the job is in the middle of its upload when the
	// last pipes are released. With the user gone it must end and close its connection.
	player.m_game.Release();
	player.m_ui.Release();
	WaitForService( "get cloud-open", "0" );
}

// The full size is TAVOK_CLOUD_SYNC_MB=1000.
TEST_F( CloudSync, MemoryDoesNotGrowWithTheAmountTransferred )
{
#ifdef SANITIZED_BUILD
	GTEST_SKIP() << "the sanitizer holds freed memory back";
#endif
	SKIP_IF_EMULATED( "the peak is the emulator's" );

	// The files are smaller than the blocks that the allocator keeps for later, which would take 24 MB to level off.
	constexpr size_t k_cubFile = 256 * 1024;
	CPlayer player;
	// Four files of 256 KB make one MB. The contents depend on the number of files, so the second,
	// larger round replaces the names of the first with new content and uploads them all.
	auto RoundTrip = [&]( int cMB ) {
		const int cFiles = cMB * 4;
		auto RunJob = [&]( bool bUpload ) {
			player->SynchronizeApp( 0, !bUpload, bUpload );
			// Callbacks are taken out during the wait, because a queue of unread progress reports
			// would itself grow with the amount transferred. The wait gives up after a while,
			// hence the loop for long jobs.
			while ( !BWaitUntil( [&] {
				player.m_ui.TakeCallbackIDs();
				player.m_game.TakeCallbackIDs();
				return !player->IsAppSyncInProgress( 0 );
			} ) )
				;
			EXPECT_EQ( player.State(), k_ERemoteStorageSyncStateSynchronized );
		};
		for ( int i = 0; i < cFiles; i++ )
			ASSERT_EQ( player.Write( std::to_string( i ), RandomBytes( k_cubFile, cFiles + i ) ), k_EResultOK );
		RunJob( true );
		// With the directory gone, each file has to be downloaded again.
		fs::remove_all( GamePath( "remote" ) );
		RunJob( false );
		EXPECT_EQ( fs::file_size( GamePath( "remote/" + std::to_string( cFiles - 1 ) ) ), k_cubFile );
	};

	// A small round first brings the buffers and pools to their usual size, so that only growth
	// beyond that is measured.
	RoundTrip( 4 );
	const int64 nPeakBefore = PeakMemoryKB();
	RoundTrip( FromEnvironment( "TAVOK_CLOUD_SYNC_MB", 32 ) );
	printf( "peak: %lld KB, then %lld KB\n", nPeakBefore, PeakMemoryKB() );
	// The reading is in KB, so this allows 16 MB. By default 32 MB go each way, and a client that
	// kept them in memory would exceed it.
	EXPECT_LT( PeakMemoryKB() - nPeakBefore, 16 * 1024 );
}
