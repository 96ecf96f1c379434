// Updates that fail or are cut off. Each must leave the old build or the new one, and must succeed when it is run again.

#include "tests/clientdll/update/updateworld.h"

#include "clientdll/apps/update/installfolder.h"
#include "tests/support/process.h"
#include "tests/support/spewcapture.h"
#include "tests/support/trialsize.h"

#include <atomic>
#include <fstream>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/wait.h>

namespace fs = std::filesystem;

namespace
{
// The changed files keep their sizes, so only a check of the contents tells the builds apart. A commit goes by name.
const Tree_t k_oldTree = { { "a", Chunks( { 1 } ) }, { "c", Chunks( { 2 } ) }, { "gone", Chunks( { 3 } ) } };
// Against the old build, "a" and "c" each swap their chunk, "gone" disappears and "b/added" comes
// in a folder of its own. An update from old to new therefore has to replace, delete and add, and
// it fetches the chunks 4, 5 and 6.
const Tree_t k_newTree = { { "a", Chunks( { 4 } ) }, { "b/added", Chunks( { 5 } ) }, { "c", Chunks( { 6 } ) } };

// Calls the function once, just before the first rename of a path with this ending.
void BeforeMoving( const std::string &strEnding, std::function< void() > fn )
{
	// The handler is called after this function has returned, so it keeps copies of the ending and
	// of the function.
	OnRename( [=]( const std::string &strFrom, const std::string & ) {
		// The ending is compared with the path that a file leaves. "staging/10/a" thus catches a
		// new file on its way in, "app10/a" an installed file on its way out, and "temp/10/a" an
		// old file on its way back.
		if ( !strFrom.ends_with( strEnding ) )
			return;
		OnRename( {} );
		fn();
	} );
}

// Installs a branch in a process of its own, and kills that at this point.
void KillBeforeMoving( const std::string &strEnding, const std::string &strBranch )
{
	// The function runs in another process and captures nothing, so the two strings are handed
	// over as arguments.
	CHostProcess victim(
		[]( std::string strMoving, std::string strBranch ) {
			CAppClient client;
			BeforeMoving( strMoving, [] {
				// The child reports that it has come to the rename and then waits for an answer
				// that the parent does not send. So the kill finds it with the earlier moves done
				// and this one not yet made.
				TellParent( "committing" );
				HearParent();
			} );
			client.ChooseBranch( strBranch );
			client.Install();
		},
		strEnding, strBranch );
	EXPECT_EQ( victim.Hear(), "committing" );
	victim.Kill();
}
}  // namespace

// The old build is published by a member's initializer, so it is on offer before the body of a
// test runs. A test that needs the new build as an update calls InstallOldAndPublishNew(),
// provokes a failure and mostly ends with ExpectRetryToSucceed(), which states exactly which
// chunks the second attempt had to fetch.
class UpdateFailure : public CUpdateWorld
{
protected:
	// The list of fetched chunks is emptied last, so whatever TakeFetchedChunks() returns later
	// belongs to the update and not to the first install.
	void InstallOldAndPublishNew( CAppClient &client )
	{
		ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
		Publish( k_newTree );
		TakeFetchedChunks();
	}

	// The argument tells what the failed attempt left behind. An empty list means that its staged
	// files were still good and only the commit was repeated, while { 4, 5, 6 } means that staging
	// began anew.
	void ExpectRetryToSucceed( CAppClient &client, const Digests_t &fetched )
	{
		TakeFetchedChunks();
		EXPECT_EQ( client.Install(), k_EAppUpdateErrorNoError );
		EXPECT_TRUE( HasTree( InstallPath(), k_newTree ) );
		EXPECT_EQ( TakeFetchedChunks(), fetched );
	}

	// The result is kept because two tests need it in the service's rules, to hold back or refuse
	// the manifest of just this build.
	const std::string m_strOldManifest = Publish( k_oldTree );
};

TEST_F( UpdateFailure, CommitThatCannotBeginChangesNothing )
{
	CAppClient client;
	InstallOldAndPublishNew( client );
	// The commit moves installed files aside into this folder. With a file of that name it cannot
	// be made, so the update fails after staging but before the first installed file has moved.
	WriteWholeFile( BasePath( "tavokapps/temp" ), "a file in place of the folder" );

	EXPECT_EQ( client.Update(), k_EAppUpdateErrorDiskWriteFailure );
	EXPECT_TRUE( HasTree( InstallPath(), k_oldTree ) );
	// The flags stand side by side: the old build still counts as installed, while the update is
	// begun but paused.
	EXPECT_EQ( client.State(),
		k_EAppStateFullyInstalled | k_EAppStateUpdateRequired | k_EAppStateUpdateStarted | k_EAppStateUpdatePaused );

	fs::remove( BasePath( "tavokapps/temp" ) );
	ExpectRetryToSucceed( client, {} );
}

TEST_F( UpdateFailure, CommitThatFailsHalfWayIsTakenBack )
{
	CAppClient client;
	InstallOldAndPublishNew( client );
	// This makes "b/added" a folder that is not empty, where the new build has a file of that
	// name. That one move fails, while the others can succeed and then have to be undone.
	WriteWholeFile( InstallPath( "b/added/in the way" ), "mine" );

	EXPECT_EQ( client.Update(), k_EAppUpdateErrorDiskWriteFailure );
	EXPECT_NE( ContentLogText().find( "unexpected install file locked" ), std::string::npos );
	// The three are the folder "b", the folder "added" and the file in it. So taking back the
	// commit neither deleted the user's file nor left anything else beside it.
	EXPECT_EQ( fs::remove_all( InstallPath( "b" ) ), 3u );
	EXPECT_TRUE( HasTree( InstallPath(), k_oldTree ) );
	ExpectRetryToSucceed( client, {} );
}

TEST_F( UpdateFailure, AFileThatCannotBePutBackCountsAsMissing )
{
	CAppClient client;
	InstallOldAndPublishNew( client );
	WriteWholeFile( InstallPath( "b/added/in the way" ), "mine" );
	// The blocked "b/added" forces the commit to be undone, and undoing it moves the old "a" from
	// the temp folder back. The file vanishes just before that move, so neither build's "a" can be
	// relied on and the state has to say that files are missing.
	BeforeMoving( "temp/10/a", [] { fs::remove( BasePath( "tavokapps/temp/10/a" ) ); } );

	EXPECT_NE( client.Update(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( client.State() & k_EAppStateFilesMissing );
}

// New folders are moved as a whole, also behind a link. Two depots may spell one in different ways.
TEST_F( UpdateFailure, NewFoldersAreTakenBackWithAllThatTheyHold )
{
	// This adds a second depot to the app, whose old build already has the first depot with
	// k_oldTree.
	Publish( { { "data/old", Chunks( { 7 } ) } }, "depot=12" );
	CAppClient client;
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	const CTempDir otherFolder;
	fs::rename( InstallPath( "data/old" ), otherFolder.Path( "old" ) );
	fs::remove( InstallPath( "data" ) );
	// The user has moved "data" elsewhere and left a link. New files below "data" must end up
	// behind the link, and undoing must remove them there without touching the link or the file
	// "old".
	fs::create_directory_symlink( otherFolder.Path(), InstallPath( "data" ) );

	Publish( { { "a", Chunks( { 4 } ) }, { "New/Inner/x", Chunks( { 5 } ) }, { "New/empty/", "" } } );
	// The folder is spelled "New/Inner" in one depot and "new/inner" and ".\\New" in the other.
	// They must become one folder, and it takes the first depot's spelling: "new/inner/z" is
	// expected below as "New/Inner/z".
	Publish( { { "data/old", Chunks( { 7 } ) }, { "data/new/inner/y", Chunks( { 6 } ) }, { "new/inner/z", Chunks( { 8 } ) },
				 { ".\\New/w", Chunks( { 10 } ) }, { "zone", Chunks( { 9 } ) } },
		"depot=12" );
	TakeFetchedChunks();
	// A folder with a file in it blocks the new file "zone", so the commit fails and has to undo
	// its moves.
	WriteWholeFile( InstallPath( "zone/in the way" ), "mine" );
	EXPECT_EQ( client.Update(), k_EAppUpdateErrorDiskWriteFailure );
	EXPECT_EQ( TakeFetchedChunks(), DigestsOf( { 4, 5, 6, 8, 9, 10 } ) );
	EXPECT_EQ( fs::remove_all( InstallPath( "zone" ) ), 2u );
	EXPECT_TRUE( HasTree( otherFolder.Path(), { { "old", Chunks( { 7 } ) } } ) );
	// This removes the link and not the folder behind it. What is left must equal k_oldTree, so
	// "New" is gone along with its empty subfolder.
	fs::remove( InstallPath( "data" ) );
	EXPECT_TRUE( HasTree( InstallPath(), k_oldTree ) );

	fs::create_directory_symlink( otherFolder.Path(), InstallPath( "data" ) );
	EXPECT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	// The failed commit has put the new files back into staging, so the second attempt downloads
	// nothing.
	EXPECT_EQ( TakeFetchedChunks(), Digests_t() );
	EXPECT_TRUE( HasTree( otherFolder.Path(), { { "old", Chunks( { 7 } ) }, { "new/inner/y", Chunks( { 6 } ) } } ) );
	fs::remove( InstallPath( "data" ) );
	EXPECT_TRUE( HasTree( InstallPath(),
		{ { "a", Chunks( { 4 } ) }, { "New/Inner/x", Chunks( { 5 } ) }, { "New/Inner/z", Chunks( { 8 } ) }, { "New/empty/", "" },
			{ "New/w", Chunks( { 10 } ) }, { "zone", Chunks( { 9 } ) } } ) );
}

TEST_F( UpdateFailure, LostStagedFileOrFolderStartsTheUpdateAnew )
{
	CAppClient client;
	InstallOldAndPublishNew( client );
	// The three rounds lose a single file, a folder and, with the empty string, the whole staging
	// folder of the app.
	for ( const char *pchLost : { "/c", "/b", "" } )
	{
		// Moving "gone" aside is part of the commit, so the loss comes after staging was complete.
		// The update must notice it, undo what it has moved and end as canceled, and the next
		// round has to stage again before it can get this far.
		BeforeMoving( "app10/gone", [=] { fs::remove_all( BasePath( "tavokapps/staging/10" ) + pchLost ); } );
		EXPECT_EQ( client.Update(), k_EAppUpdateErrorCanceled ) << pchLost;
		EXPECT_TRUE( HasTree( InstallPath(), k_oldTree ) );
	}
	ExpectRetryToSucceed( client, DigestsOf( { 4, 5, 6 } ) );
}

TEST_F( UpdateFailure, FirstInstallNoticesALostStagedFile )
{
	Publish( k_newTree );
	CAppClient client;
	// The install folder cannot be created below a file, so the install fails with its staging
	// complete. That gives the test a finished staging folder from which it can then take "c".
	WriteWholeFile( BasePath( "tavokapps/common" ), "a file in place of the folder" );
	EXPECT_EQ( client.Install(), k_EAppUpdateErrorDiskWriteFailure );

	fs::remove( BasePath( "tavokapps/common" ) );
	fs::remove( BasePath( "tavokapps/staging/10/c" ) );
	// The attempt that finds the gap ends as canceled and does not fill it. The one after it
	// fetches the whole build again, not just chunk 6.
	EXPECT_EQ( client.Install(), k_EAppUpdateErrorCanceled );
	ExpectRetryToSucceed( client, DigestsOf( { 4, 5, 6 } ) );
}

TEST_F( UpdateFailure, PauseDoesNotStopACommit )
{
	CAppClient client;
	InstallOldAndPublishNew( client );
	std::atomic< bool > bInCommit = false, bPaused = false;
	// Two flags fix the order. The job's thread reports that the commit has begun and waits in the
	// middle of a move until the main thread has paused the app, so the pause cannot come before
	// or after the commit.
	BeforeMoving( "staging/10/a", [&] {
		bInCommit = true;
		EXPECT_TRUE( BWaitUntil( [&] { return bPaused.load(); } ) );
	} );

	client.BeginUpdate();
	WaitUntil( [&] { return bInCommit.load(); } );
	client.Apps().ChangeAppPriority( k_nApp, k_EAppDownloadPriorityPaused );
	bPaused = true;
	// The job reports the pause although the commit ran to its end, so the error alone does not
	// tell which build is on the disk.
	EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorPaused );
	EXPECT_TRUE( HasTree( InstallPath(), k_newTree ) );
	EXPECT_TRUE( client.Apps().BIsAppUpToDate( k_nApp ) );
}

TEST_F( UpdateFailure, BadChunkIsNeverInstalled )
{
	CAppClient client;
	InstallOldAndPublishNew( client );
	// The rule damages the chunks on their way to the client. They fail their check, and the
	// update ends with a connection error because no good copy can be had.
	Service( "http /depot/*/chunk/* flip=100" );

	EXPECT_EQ( client.Update(), k_EAppUpdateErrorNoConnection );
	EXPECT_TRUE( HasTree( InstallPath(), k_oldTree ) );
	EXPECT_FALSE( client.Apps().BIsAppUpToDate( k_nApp ) );

	// The schedule tries again by itself, but not at once.
	Advance( 20 );
	// The retry is due after more than 20 and at most 31 on the test's clock. The service is
	// mended in between, so the retry is the first attempt that can succeed.
	EXPECT_FALSE( client.BHasCallback( AppEventStateChange_t::k_iCallback ) );
	Service( "http-clear" );
	Advance( 11 );
	WaitUntil( [&] { return client.State() == k_EAppStateFullyInstalled; } );
	EXPECT_TRUE( HasTree( InstallPath(), k_newTree ) );
}

TEST_F( UpdateFailure, AFirstInstallOutlastsAMissingManifest )
{
	CAppClient client;
	Service( "http /depot/*/manifest/* hold=1" );
	client.BeginInstall();
	// The clock may move only when the manifest is the one thing still awaited. Otherwise the
	// timeout could come from the request for the key.
	WaitForService( "http-count /depot/*/manifest/*", "1" );
	WaitForMessages( "ClientGetDepotDecryptionKey" );
	Settle();  // the depot's key has come
	// The app falls back to "update required" and not to "uninstalled", so the schedule can finish
	// the install by itself once the service answers again.
	AdvanceUntil( [&] { return client.State() == k_EAppStateUpdateRequired; }, 300, 10 );

	EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorConnectionTimeout );
	Settle();
	EXPECT_EQ( Service( "count ClientDPUpdateAppJobReport" ), "0" );
	Service( "http-clear" );
	AdvanceUntil( [&] { return client.State() == k_EAppStateFullyInstalled; }, 60 );
}

TEST_F( UpdateFailure, AFirstInstallThatFailsLeavesNothingAndNoReport )
{
	// The test never supplies the password, so the client cannot learn which build the branch has.
	// Unlike a timeout, this makes the first install give up: the app is uninstalled again and no
	// folder or file stays below "tavokapps".
	Publish( k_newTree, "branch=closed password=sesame" );
	CAppClient client;
	client.ChooseBranch( "closed" );
	EXPECT_EQ( client.Install(), k_EAppUpdateErrorInvalidContentConfiguration );
	EXPECT_EQ( client.State(), k_EAppStateUninstalled );
	EXPECT_TRUE( HasTree( BasePath( "tavokapps" ), {} ) );
	Settle();
	EXPECT_EQ( Service( "count ClientDPUpdateAppJobReport" ), "0" );
}

// The depot cache is gone, as with a container that was made anew, and the service has dropped the old build.
TEST_F( UpdateFailure, LostManifestOfTheInstalledBuildIsNoObstacle )
{
	CAppClient client;
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	fs::remove_all( BasePath( "depotcache" ) );
	Service( "http /depot/*/manifest/" + m_strOldManifest + "/* status=404" );
	// "c" is the same in both builds and "gone" is dropped by the new one. Without the old
	// manifest the client can find out the first by reading the file, but not the second.
	Tree_t tree = { { "a", Chunks( { 4 } ) }, { "c", Chunks( { 2 } ) } };
	Publish( tree );
	TakeFetchedChunks();

	client.BeginUpdate();
	WaitForService( "http-count /depot/*/manifest/" + m_strOldManifest + "/*", "1" );
	AdvanceUntil( [&] { return client.State() == k_EAppStateFullyInstalled; }, 300, 10 );
	// Only the chunk of "a" is fetched, since "c" was recognised by its contents on the disk.
	EXPECT_EQ( TakeFetchedChunks(), DigestsOf( { 4 } ) );
	tree["gone"] = Chunks( { 3 } );  // nothing tells that the app has brought this file
	EXPECT_TRUE( HasTree( InstallPath(), tree ) );
}

TEST_F( UpdateFailure, ASlowManifestOfTheInstalledBuildIsWaitedFor )
{
	Service( "sources cs cs" );
	CAppClient client;
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	fs::remove_all( BasePath( "depotcache" ) );
	// Of the requests for the old manifest one is refused and the others get no answer until the
	// rules are cleared. One refusal must not make the client give up while another request may
	// still bring the manifest.
	const std::string strManifest = "/depot/*/manifest/" + m_strOldManifest + "/*";
	Service( "http " + strManifest + " hold=1" );
	Service( "http " + strManifest + " status=404 times=1" );
	WriteWholeFile( InstallPath( "c" ), "edited" );
	Publish( { { "a", Chunks( { 4 } ) }, { "c", Chunks( { 2 } ) } } );

	client.BeginUpdate();
	WaitForService( "http-count " + strManifest, "3" );
	Advance( 20 );
	Service( "http-clear" );
	EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorNoError );
	// "c" has chunk 2 in both builds. With the old manifest at hand the update sees no change and
	// leaves the user's edit alone; without it, the file would have been compared with the new
	// build and replaced.
	EXPECT_TRUE( HasTree( InstallPath(), { { "a", Chunks( { 4 } ) }, { "c", "edited" } } ) );
}

TEST_F( UpdateFailure, BytesThatAreRefusedWhenTheirFileIsClosedAreStagedAgain )
{
	CAppClient client;
	InstallOldAndPublishNew( client );
	// An error on closing means that bytes already written may be lost. The staged files are then
	// not reused, so the retry fetches 4, 5 and 6 again.
	FailClose( "staging/10/c" );
	EXPECT_EQ( client.Update(), k_EAppUpdateErrorDiskWriteFailure );
	EXPECT_TRUE( HasTree( InstallPath(), k_oldTree ) );
	ExpectRetryToSucceed( client, DigestsOf( { 4, 5, 6 } ) );
}

// The small disks must exist before the world has threads.
struct SmallDisks_t
{
	CSmallDisk m_libraryDisk;
	CSmallDisk m_installDisk;
};

// The disks are the first base class, so they are constructed before the world and destroyed after
// it. The constructor then links "tavokapps" to one disk and its "common" folder to the other.
// Staged and installed files thus lie on different file systems, where a rename cannot work and a
// commit has to copy.
class FullDisk : public SmallDisks_t, public CUpdateWorld
{
protected:
	FullDisk()
	{
		fs::create_directories( BasePath() );
		fs::create_directory_symlink( m_libraryDisk.Path(), BasePath( "tavokapps" ) );
		fs::create_directory_symlink( m_installDisk.Path(), m_libraryDisk.Path( "common" ) );
	}
};

TEST_F( FullDisk, StagingStopsAndResumes )
{
	Publish( TreeOfChunks( 30 ) );
	// The filler leaves too little room to stage 30 chunks. Once it is deleted, the same client
	// can complete the install.
	WriteWholeFile( m_libraryDisk.Path( "filler" ), std::string( 40'000, 'x' ) );
	CAppClient client;
	EXPECT_EQ( client.Install(), k_EAppUpdateErrorNotEnoughDiskSpace );
	EXPECT_FALSE( fs::exists( InstallPath() ) );

	fs::remove( m_libraryDisk.Path( "filler" ) );
	EXPECT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), TreeOfChunks( 30 ) ) );
}

TEST_F( FullDisk, CommitAcrossFileSystemsKeepsTheOldBuild )
{
	Publish( k_oldTree );
	CAppClient client;
	// Staging lies on the other disk and succeeds, so the lack of space shows only when the commit
	// copies the files over.
	m_installDisk.Fill();
	EXPECT_EQ( client.Install(), k_EAppUpdateErrorNotEnoughDiskSpace );
	EXPECT_FALSE( fs::exists( InstallPath() ) );
	fs::remove( m_installDisk.Path( "filler" ) );
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );

	Tree_t tree = TreeOfChunks( 20 );
	// Besides adding files, the update replaces "a" and deletes "c" and "gone", so a failed copy
	// has something of the old build to put back.
	tree["a"] = Chunks( { 40 } );
	Publish( tree );
	m_installDisk.Fill();
	EXPECT_EQ( client.Update(), k_EAppUpdateErrorNotEnoughDiskSpace );
	EXPECT_TRUE( HasTree( InstallPath(), k_oldTree ) );

	fs::remove( m_installDisk.Path( "filler" ) );
	TakeFetchedChunks();
	EXPECT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), tree ) );
	// The staged files outlive the failed copy, so the second attempt only has to commit.
	EXPECT_EQ( TakeFetchedChunks(), Digests_t() );
}

TEST_F( FullDisk, AnUninstallThatMayDeleteNothingIsAFailure )
{
	Publish( k_oldTree );
	CAppClient client;
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	OutputOf( "mount -o remount,ro " + m_installDisk.Path() + " && mount -o remount,ro " + m_libraryDisk.Path() );
	client.TakeAll< AppEventStateChange_t >();
	// The call merely starts the uninstall. Its outcome comes later with a state change, which is
	// why the success here does not contradict the failure below.
	EXPECT_EQ( client.Apps().UninstallApp( k_nApp, true ), k_EAppUpdateErrorNoError );

	AppEventStateChange_t change;
	// Changes that come before the end are skipped. The app ends up as uninstalled even though its
	// files are still there, and the error in that change is the only sign of it.
	do
		change = client.WaitFor< AppEventStateChange_t >();
	while ( !( change.m_eNewState & k_EAppStateUninstalled ) );
	EXPECT_EQ( change.m_eAppError, k_EAppUpdateErrorDiskWriteFailure );
	EXPECT_TRUE( HasTree( InstallPath(), k_oldTree ) );
}

// With TAVOK_BIG_FILE_MIB=2100 the file is larger than 2 GiB, and the test needs twice that much memory.
TEST_F( FullDisk, ABigFileIsInstalledOnceTheSecondDiskHasRoom )
{
	const int cMiB = FromEnvironment( "TAVOK_BIG_FILE_MIB", 40 );  // from 32 on, the free space does not tell that it is full
	const auto Resize = []( const CSmallDisk &disk, int cMiBDisk ) {
		OutputOf( "mount -o remount,size=" + std::to_string( cMiBDisk ) + "m " + disk.Path() );
	};
	// With the default of 40, staging gets 41 MiB and the install disk 40 MiB. The file has 40 MiB
	// and 7 bytes, so it can be staged but not copied until the second disk grows by one MiB.
	Resize( m_libraryDisk, cMiB + 1 );
	Resize( m_installDisk, cMiB );
	Publish( k_oldTree );
	CAppClient client;
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );

	const CTempDir source;
	// Seeking past the start leaves a hole, so the source takes hardly any space. The cast matters
	// for big values: 2100 << 20 is 2,202,009,600, which is more than an int can hold.
	std::ofstream( source.Path( "big" ) ).seekp( int64( cMiB ) << 20 ) << "the end";
	Service( "publish 10 \"" + source.Path() + '"' );
	EXPECT_EQ( client.Update(), k_EAppUpdateErrorNotEnoughDiskSpace );
	EXPECT_TRUE( HasTree( InstallPath(), k_oldTree ) );

	Resize( m_installDisk, cMiB + 1 );
	EXPECT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	// The comparison runs in a program of its own, so the test need not hold the file in memory.
	// It also finds files left over from the old build.
	EXPECT_EQ( OutputOf( "diff -rq " + source.Path() + " " + InstallPath() + " && echo equal" ), "equal\n" );
}

TEST_F( FullDisk, AKillDuringAFirstInstallAcrossFileSystemsLeavesNoHalfFile )
{
	Publish( k_oldTree, "flags={ c=1 }" );
	// A copy to another disk is written under this temporary name and renamed at the end. The kill
	// comes just before that rename, so "c" itself must not exist yet.
	KillBeforeMoving( "/c.tavokcopy", "public" );
	EXPECT_FALSE( fs::exists( InstallPath( "c" ) ) );
	EXPECT_EQ( CAppClient().Install(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), k_oldTree ) );
}

// A container may mount a single file, which can be neither renamed nor deleted. Neither can what a network disk keeps of a
// deleted file that a program still has open.
TEST_F( FullDisk, AFileThatIsMountedByItselfIsOverwritten )
{
	Publish( k_oldTree );
	CAppClient client;
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );

	const CTempDir host;
	WriteTree( host.Path(), { { "a", k_oldTree.at( "a" ) }, { "open", "" } } );
	WriteTree( BasePath( "tavokapps/temp/10" ), { { "open", "" } } );
	const std::string strMounted = InstallPath( "a" ), strOpen = BasePath( "tavokapps/temp/10/open" );
	// Renaming or deleting a mount point fails with EBUSY, so the update has to write the new
	// bytes into the existing file. The second mount plays a leftover in the temp folder that
	// cannot be cleared away and must not stop the update.
	ASSERT_EQ( mount( host.Path( "a" ).c_str(), strMounted.c_str(), NULL, MS_BIND, NULL ), 0 );
	ASSERT_EQ( mount( host.Path( "open" ).c_str(), strOpen.c_str(), NULL, MS_BIND, NULL ), 0 );

	Publish( k_newTree );
	EXPECT_EQ( client.Update(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), k_newTree ) );
	// The host's file has the new contents, which shows that the update wrote through the mount.
	EXPECT_EQ( ReadWholeFile( host.Path( "a" ) ), k_newTree.at( "a" ) );
}

// A limit on the size of files kills a process in the middle of a copy.
TEST( MoveToAnotherDisk, GivesAFileItsNameOnceItIsComplete )
{
	const CTempDir source;
	const CSmallDisk disk;
	const std::string strFrom = source.Path( "config" ), strTo = disk.Path( "config" ), strContents = RandomBytes( 20'000 );
	WriteWholeFile( strFrom, strContents );
	fs::permissions( strFrom, fs::perms( 0750 ) );

	// The limit must not hit the test program itself, so a child process makes the move. It leaves
	// with _exit() to skip the cleanup that belongs to the parent.
	const pid_t pid = fork();
	if ( pid == 0 )
	{
		// Writing past 10,000 of the 20,000 bytes raises SIGXFSZ. That signal would also dump
		// core, which the first limit prevents.
		const rlimit noCore = {}, halfAFile = { 10'000, 10'000 };
		setrlimit( RLIMIT_CORE, &noCore );
		setrlimit( RLIMIT_FSIZE, &halfAFile );
		_exit( BMoveFileExact( strFrom.c_str(), strTo.c_str() ) );
	}
	int nStatus = 0;
	ASSERT_EQ( waitpid( pid, &nStatus, 0 ), pid );
	EXPECT_EQ( WTERMSIG( nStatus ), SIGXFSZ );
	EXPECT_FALSE( fs::exists( strTo ) );

	// A folder now has the target's name, so the copy can be made but not renamed. The disk must
	// then hold nothing but that folder: the half copy of the killed child and the copy of this
	// attempt are both gone.
	fs::create_directory( strTo );
	EXPECT_FALSE( BMoveFileExact( strFrom.c_str(), strTo.c_str() ) );
	EXPECT_EQ( ReadTree( disk.Path() ), Tree_t( { { "config/", "" } } ) );
	fs::remove( strTo );

	EXPECT_TRUE( BMoveFileExact( strFrom.c_str(), strTo.c_str() ) );
	EXPECT_EQ( ReadTree( disk.Path() ), Tree_t( { { "config", strContents } } ) );
	EXPECT_EQ( fs::status( strTo ).permissions(), fs::perms( 0750 ) );
	EXPECT_FALSE( fs::exists( strFrom ) );
}

// The file that was about to move, and whether the user then goes back to the old branch.
class KilledCommit : public CUpdateWorld, public testing::WithParamInterface< std::tuple< const char *, bool > >
{};

// The kill hits the first new file going in, a changed and a deleted file going out, or a late new
// file. Each is tried with both branches, which makes eight runs.
INSTANTIATE_TEST_SUITE_P( At, KilledCommit,
	testing::Combine( testing::Values( "staging/10/a", "app10/c", "app10/gone", "staging/10/last" ), testing::Bool() ) );

TEST_P( KilledCommit, NextUpdateEndsWithExactlyOneBuild )
{
	const auto [pchMoving, bBack] = GetParam();
	Tree_t oldTree = k_oldTree, newTree = k_newTree;
	// What is a file in one build is a folder in the other, for "file" as well as "folder". The
	// commit has to clear the old one before the new one fits, and going back has to do the same
	// in reverse.
	oldTree.merge( Tree_t{ { "file", Chunks( { 7 } ) }, { "folder/x", Chunks( { 8 } ) }, { "last", Chunks( { 9 } ) } } );
	newTree.merge( Tree_t{ { "file/x", Chunks( { 7 } ) }, { "folder", Chunks( { 8 } ) }, { "last", Chunks( { 10 } ) } } );
	Publish( oldTree );
	Publish( newTree, "branch=beta" );
	// The temporary client is gone at the end of this statement, before the other process opens
	// the same library.
	ASSERT_EQ( CAppClient().Install(), k_EAppUpdateErrorNoError );

	KillBeforeMoving( pchMoving, "beta" );

	CAppClient client;
	EXPECT_FALSE( client.Apps().BIsAppUpToDate( k_nApp ) );
	client.ChooseBranch( bBack ? "public" : "beta" );
	EXPECT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), bBack ? oldTree : newTree ) );
}

class InterruptedInstall : public CUpdateWorld
{
protected:
	// Returns the chunks that have been staged.
	Digests_t StageAndPause( CAppClient &client, int cChunks )
	{
		// The service holds back further chunks, so the download stands still at a known point and
		// the pause always finds the same amount staged. Releasing them at the end lets the next
		// download run.
		HoldChunksAfter( cChunks );
		client.BeginUpdate();
		client.WaitForStagedBytes( cChunks * k_cubChunk );
		client.Apps().ChangeAppPriority( k_nApp, k_EAppDownloadPriorityPaused );
		EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorPaused );
		return ReleaseChunks();
	}
};

TEST_F( InterruptedInstall, AnotherBuildTakesNoStagedFileOfTheFirst )
{
	Publish( { { "file", Chunks( { 10 } ) }, { "folder/x", Chunks( { 11 } ) }, { "Name", Chunks( { 1 } ) },
		{ "old/file", Chunks( { 2 } ) }, { "old/folder/", "" }, { "shrinks", Chunks( { 3, 4, 5 } ) },
		{ "tail", Chunks( { 6, 7 } ) } } );
	CAppClient client;
	// Eight of the nine chunks are staged, so nearly every file of the first build has left
	// something behind. In the next build "file" and "folder" swap kinds, "Name" changes its case,
	// "shrinks" goes from three chunks to one, and the rest is dropped.
	StageAndPause( client, 8 );

	const Tree_t tree = { { "file/x", Chunks( { 12 } ) }, { "folder", Chunks( { 13 } ) }, { "name", Chunks( { 8 } ) },
		{ "shrinks", Chunks( { 9 } ) } };
	Publish( tree );
	EXPECT_EQ( client.Update(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), tree ) );
}

// A new folder is moved with all that it holds.
TEST_F( InterruptedInstall, ANewFolderBringsNoStagedFileOfAnotherBuild )
{
	Publish( TreeOfChunks( 1 ) );
	CAppClient client;
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	Tree_t tree = TreeOfChunks( 1 );
	tree["maps/a"] = tree["maps/b"] = Chunks( { 2, 3 } );
	Publish( tree );
	// One chunk of "maps/a" or "maps/b" is staged now. The next build has a "maps" folder too,
	// without these files, and as the installed app has none, the folder is moved whole. Anything
	// still in it would come along.
	StageAndPause( client, 1 );

	tree = TreeOfChunks( 1 );
	tree["maps/c/d"] = Chunks( { 4 } );
	Publish( tree );
	EXPECT_EQ( client.Update(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), tree ) );
}

TEST_F( InterruptedInstall, FoundFilesAreCheckedAgainstTheNewerBuild )
{
	// The file is there before the install and fits the first build but not the second. What the
	// first run found out about it must not be carried over, or chunk 4 would be missing.
	WriteTree( InstallPath(), { { "found", Chunks( { 1 } ) } } );
	Publish( { { "found", Chunks( { 1 } ) }, { "other", Chunks( { 2, 3 } ) } } );
	CAppClient client;
	StageAndPause( client, 1 );

	const Tree_t tree = { { "found", Chunks( { 4 } ) }, { "other", Chunks( { 2, 3 } ) } };
	Publish( tree );
	EXPECT_EQ( client.Update(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), tree ) );
}

TEST_F( InterruptedInstall, AnUninstallRemovesWhatAKilledCommitHasMoved )
{
	Tree_t userTree = { { "empty/", "" }, { "mine", "1" } };
	WriteTree( InstallPath(), userTree );
	Publish( { { "bin/added", Chunks( { 1 } ) }, { "cfg", "2" }, { "last", Chunks( { 2 } ) } }, "flags={ cfg=1 }" );
	KillBeforeMoving( "staging/10/last", "public" );
	EXPECT_TRUE( fs::exists( InstallPath( "bin/added" ) ) );
	// "cfg" came with the build but has been edited since, so it stays like the user's own files.
	// "bin/added" must go together with its folder, although the commit that brought it never
	// ended.
	userTree["cfg"] = "edited";
	WriteWholeFile( InstallPath( "cfg" ), "edited" );

	CAppClient().Uninstall( true );
	EXPECT_TRUE( HasTree( InstallPath(), userTree ) );
}

// Three runs are killed: in the commit, in the download, and in the commit again.
TEST_F( InterruptedInstall, NothingStaysOfABuildThatIsGivenUpLater )
{
	fs::create_directories( InstallPath() );  // so the commit moves each file by itself
	Publish( { { "added", Chunks( { 1 } ) }, { "last", Chunks( { 2 } ) } } );
	KillBeforeMoving( "staging/10/last", "public" );

	Publish( { { "added", Chunks( { 1 } ) }, { "last", Chunks( { 2, 3 } ) } } );
	HoldChunksAfter( 1 );
	CHostProcess victim( [] {
		CAppClient client;
		client.BeginUpdate();
		client.WaitForStagedBytes( k_cubChunk );
		TellParent( "downloading" );
		HearParent();
	} );
	EXPECT_EQ( victim.Hear(), "downloading" );
	victim.Kill();
	// The limit on chunks is the service's and outlives the killed client. Without this the third
	// run would wait forever for its download.
	ReleaseChunks();
	KillBeforeMoving( "staging/10/last", "public" );
	EXPECT_TRUE( HasTree( InstallPath(), { { "added", Chunks( { 1 } ) } } ) );

	// The user copies the library to a disk where letter case does not count, and back.
	const std::string strRenamed = BasePath( "tavokapps/common/APP10" );
	fs::rename( InstallPath(), strRenamed );
	const Tree_t tree = { { "last", Chunks( { 4 } ) } };
	Publish( tree );
	EXPECT_EQ( CAppClient().Update(), k_EAppUpdateErrorNoError );
	// "added" is in neither the last build nor any that was fully installed, yet it must be
	// deleted, so its record has to survive all three kills. The folder must also be found under
	// its new spelling, and not be created a second time.
	EXPECT_TRUE( HasTree( strRenamed, tree ) );
}

TEST_F( InterruptedInstall, DepotThatComesBackDoesNotTrustItsOldPatchState )
{
	const Tree_t tree = TreeOfChunks( 4 );
	Publish( tree );
	Publish( { { "data", Chunks( { 5, 6, 7, 8 } ) } }, "depot=12" );
	Service( "app 10 depots/12/config/oslist=other" );
	CAppClient client;
	StageAndPause( client, 3 );

	// The two depots change places, so the staged files of the first are no longer wanted while
	// its saved progress says that three of its four chunks are done. When it comes back, that
	// progress must not make the client skip chunks that are no longer there.
	Service( "app 10 depots/11/config/oslist=other depots/12/config/oslist=linux" );
	StageAndPause( client, 3 );

	Service( "app 10 depots/11/config/oslist=linux depots/12/config/oslist=other" );
	EXPECT_EQ( client.Update(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), tree ) );
}

class Preload : public CUpdateWorld
{};

TEST_F( Preload, CompletePreloadInstallsWithoutADownload )
{
	const std::string strManifest = Publish( k_newTree );
	// The service refuses the key. The client then downloads the whole build in encrypted form,
	// but can neither decrypt nor install it.
	Service( "on ClientGetDepotDecryptionKey reply ClientGetDepotDecryptionKeyResponse 1=15" );
	CAppClient client;
	EXPECT_EQ( client.Install(), k_EAppUpdateErrorMissingDecryptionKey );
	EXPECT_TRUE( client.State() & k_EAppStateEncrypted );
	EXPECT_FALSE( fs::exists( InstallPath() ) );
	EXPECT_EQ( TakeFetchedChunks(), ChunksOf( strManifest ) );

	// A rule without a reply brings back the normal answer. The client asks again by itself after
	// more than 200 and at most 301 on the test's clock.
	Service( "on ClientGetDepotDecryptionKey" );
	Advance( 200 );
	EXPECT_FALSE( client.BHasCallback( AppEventStateChange_t::k_iCallback ) );
	Advance( 101 );
	EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), k_newTree ) );
	EXPECT_EQ( TakeFetchedChunks(), Digests_t() );
}

TEST_F( Preload, InterruptedPreloadIsCompletedByTheInstall )
{
	Publish( TreeOfChunks( 10 ) );
	Service( "on ClientGetDepotDecryptionKey reply ClientGetDepotDecryptionKeyResponse 1=15" );
	HoldChunksAfter( 4 );
	CAppClient client;
	client.BeginInstall();
	AppUpdateProgress_s progress;
	WaitUntil( [&] {
		client.Apps().GetUpdateInfo( k_nApp, &progress );
		return progress.m_cbDownloadDone > 4 * k_cubChunk;  // a stored chunk is a little larger
	} );
	client.Apps().ChangeAppPriority( k_nApp, k_EAppDownloadPriorityPaused );
	EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorPaused );
	const Digests_t preloaded = ReleaseChunks();

	Service( "on ClientGetDepotDecryptionKey" );
	EXPECT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), TreeOfChunks( 10 ) ) );
	// Chunks fetched without the key are kept and decrypted later, so the install must not ask for
	// them a second time.
	EXPECT_TRUE( FetchedOnce( preloaded ) );
}

TEST_F( Preload, LostKeyReplyIsRetriedAndStartsNoPreload )
{
	Publish( k_oldTree );
	Publish( { { "more", Chunks( { 9 } ) } }, "depot=12" );
	Service( "app 10 depots/12/config/oslist=other" );
	CAppClient client;
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	// The second depot becomes wanted only now, so the update needs a key that the first install
	// did not ask for.
	Service( "app 10 depots/12/config/oslist=linux" );
	TakeFetchedChunks();

	CSpewCapture spew;
	Service( "once ClientGetDepotDecryptionKey silence" );
	client.BeginUpdate();
	WaitForMessages( "ClientGetDepotDecryptionKey" );
	AdvanceUntil( [&] { return !( client.State() & k_EAppStateUpdateRunning ); }, 60 );
	EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorConnectionTimeout );
	EXPECT_NE( spew.Take().find( "Couldn't get decryption key for depot: 12" ), std::string::npos );
	// A reply that never came is not a refusal. The app must not be marked as encrypted and no
	// chunk may be fetched, unlike when the service denies the key.
	EXPECT_FALSE( client.State() & k_EAppStateEncrypted );
	EXPECT_EQ( TakeFetchedChunks(), Digests_t() );

	Advance( 15 );
	EXPECT_FALSE( client.BHasCallback( AppEventStateChange_t::k_iCallback ) );
	Advance( 16 );
	EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorNoError );
	EXPECT_EQ( ReadWholeFile( InstallPath( "more" ) ), Chunks( { 9 } ) );
}

// Another user keeps the engine alive while the updating one goes.
class UserGoes : public UpdateFailure
{
protected:
	// Lets the user go while a thread of its job is about to move this file.
	void ReleaseWhileMoving( CAppClient &client, const std::string &strMoving, const std::function< void() > &fnBegin )
	{
		std::atomic< bool > bMoving = false;
		BeforeMoving( strMoving, [&] {
			bMoving = true;
			// The job's thread stays inside the move until the log shows that the job was
			// canceled. So the release below takes effect in the middle of the commit and not
			// before or after it.
			EXPECT_TRUE( BWaitUntil( [] { return ContentLogText().find( "canceled: Shutdown" ) != std::string::npos; } ) );
		} );
		Settle();
		// The service forgets the messages so far, so the later count of job reports covers only
		// what the interrupted job and its successor send.
		Service( "forget" );
		fnBegin();
		WaitUntil( [&] { return bMoving.load(); } );
		client.Release();
	}

	// The schedule must start the job by itself.
	void ExpectNextUserToReach( const Tree_t &tree )
	{
		CAppClient client;
		EXPECT_EQ( Service( "count ClientDPUpdateAppJobReport" ), "0" );
		// No install or update is requested here. Allowing downloads is enough, provided that the
		// interrupted work was recorded so that the schedule takes it up.
		client.Apps().SetDownloadingEnabled( true );
		EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorNoError );
		EXPECT_TRUE( HasTree( InstallPath(), tree ) );
	}

	CClient m_otherUser = CClient::Local();
};

TEST_F( UserGoes, DuringARepairWhichIsTakenBack )
{
	CAppClient client;
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	WriteWholeFile( InstallPath( "a" ), Chunks( { 9 } ) );
	WriteWholeFile( InstallPath( "c" ), Chunks( { 9 } ) );
	// The damaged "a" is about to be moved out when the user goes. The next user's job has to mend
	// both files, although the first check never came to its end.
	ReleaseWhileMoving( client, "app10/a", [&] { client.Apps().StartValidatingApp( k_nApp ); } );
	ExpectNextUserToReach( k_oldTree );
}

TEST_F( UserGoes, DuringDownload )
{
	Publish( TreeOfChunks( 10 ) );
	HoldChunksAfter( 4 );
	CAppClient client;
	client.BeginInstall();
	client.WaitForStagedBytes( 4 * k_cubChunk );
	client.Release();

	const Digests_t staged = ReleaseChunks();
	ExpectNextUserToReach( TreeOfChunks( 10 ) );
	EXPECT_TRUE( FetchedOnce( staged ) );
}

TEST_F( UserGoes, DuringCommitWhichIsTakenBack )
{
	CAppClient client;
	InstallOldAndPublishNew( client );
	// "b" is new, so the folder moves as a whole and the path ends with the folder's name and not
	// with "b/added".
	ReleaseWhileMoving( client, "staging/10/b", [&] { client.BeginUpdate(); } );
	EXPECT_TRUE( HasTree( InstallPath(), k_oldTree ) );

	ExpectNextUserToReach( k_newTree );
	// The list was last emptied before the interrupted update, so it covers both attempts. The
	// second user commits what the first one had staged.
	EXPECT_EQ( TakeFetchedChunks(), DigestsOf( { 4, 5, 6 } ) );
}

TEST_F( UserGoes, DuringCommitWhichIsFinished )
{
	CAppClient client;
	// There is no install folder yet, so the commit is a single rename of the whole staging
	// folder. Once that is made nothing is left to undo, and the app counts as installed although
	// its user has gone.
	ReleaseWhileMoving( client, "staging/10", [&] { client.BeginInstall(); } );

	EXPECT_EQ( CAppClient().State(), k_EAppStateFullyInstalled );
	EXPECT_TRUE( HasTree( InstallPath(), k_oldTree ) );
}
