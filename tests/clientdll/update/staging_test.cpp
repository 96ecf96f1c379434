// Ways in which a staged file could reach its full size and still have a hole. The commit checks only sizes.

#include "clientdll/apps/appfolders.h"
#include "clientdll/apps/clientapp.h"
#include "clientdll/content/depotreconstructctx.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "tests/clientdll/update/updateworld.h"
#include "tests/support/files.h"
#include "tests/support/privileges.h"

#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;

class Staging : public CUpdateWorld
{};

TEST_F( Staging, AHalfWrittenFileThatWasDeletedOrCutIsWrittenAnew )
{
	Publish( { { "data", "first" } } );  // the user's licences are read at logon
	CAppClient client;
	const std::string strStaged = BasePath( "tavokapps/staging/10/data" );
	// The passes use chunks 10 to 13 and 20 to 23, so the second build shares none with the
	// installed one.
	for ( unsigned nFirst : { 10, 20 } )
	{
		const Tree_t tree = { { "data", Chunks( { nFirst, nFirst + 1, nFirst + 2, nFirst + 3 } ) } };
		Publish( tree );
		// Two of the four chunks are answered and the rest held, so the job cannot get past 2000
		// of 4000 staged bytes before it is paused.
		Service( "http /depot/*/chunk/* after=2 hold=1" );
		client.BeginUpdate();
		client.WaitForStagedBytes( 2 * k_cubChunk );
		client.Apps().ChangeAppPriority( k_nApp, k_EAppDownloadPriorityPaused );
		ASSERT_EQ( client.WaitForJob(), k_EAppUpdateErrorPaused );
		Service( "http-clear" );

		// In both cases the progress of the paused job no longer fits the file. An update that
		// relied on it would leave a hole, which HasTree finds by comparing contents.
		if ( nFirst == 10 )
			ASSERT_TRUE( std::filesystem::remove( strStaged ) );
		else
			std::filesystem::resize_file( strStaged, std::filesystem::file_size( strStaged ) - 1 );
		EXPECT_EQ( client.Update(), k_EAppUpdateErrorNoError );
		EXPECT_TRUE( HasTree( InstallPath(), tree ) );
	}
}

// The staged bytes would reach their total while another chunk is missing, or never.
TEST_F( Staging, OneDigestWithTwoSizesCannotBePlanned )
{
	CClient client = CClient::Global();
	OnEngine( [] {
		using DepotReconstructHelpers::eDownload;
		const CTavokClientApp app( k_nApp );
		CDepotReconstructCtx ctx( GTavokEngine().FindFirstClientUser()->GetDownloadManager(), app, NULL );
		const CSHA sha;
		ChangedFile_t file;
		// The third argument must stay the same for one digest: after 1000, a call with 999 is
		// refused. The fourth may differ, 501 after 500, so the two accepted calls give two
		// writes.
		EXPECT_TRUE( ctx.AddSHASourceInfo( &sha, eDownload, 1000, 500, &file, NULL ) );
		EXPECT_FALSE( ctx.AddSHASourceInfo( &sha, eDownload, 999, 500, &file, NULL ) );
		EXPECT_TRUE( ctx.AddSHASourceInfo( &sha, eDownload, 1000, 501, &file, NULL ) );
		EXPECT_EQ( ctx.GetLocation( sha ).nNumWrites, 2u );
	} );
}

// The links belong to another user of the machine, and the sticky bit of the folder above keeps them there.
TEST_F( Staging, AnUpdateEndsAtALinkThatCannotBeDeleted )
{
	Publish( TreeOfChunks( 2 ) );
	const CTempDir elsewhere;
	CAppClient client = [] {
		// The guard lives only as long as the lambda, so the client is made without privileges
		// while the chown calls below still have them.
		const CWithoutPrivileges unprivileged;
		return CAppClient();
	}();
	for ( const char *pchFolder : { "tavokapps/staging", "tavokapps/temp" } )
	{
		constexpr uid_t k_uidOther = 4001;
		const std::string strFolder = BasePath( pchFolder ), strLink = strFolder + "/10";
		fs::create_directories( strFolder );
		// In a folder with the sticky bit everyone may add entries, but only the owner of the
		// entry or of the folder, or a privileged process, may delete one.
		fs::permissions( strFolder, fs::perms( 01777 ) );
		fs::create_directory_symlink( elsewhere.Path(), strLink );
		ASSERT_EQ( chown( strFolder.c_str(), k_uidOther, -1 ), 0 );
		ASSERT_EQ( lchown( strLink.c_str(), k_uidOther, -1 ), 0 );

		EXPECT_EQ( client.Install(), k_EAppUpdateErrorDiskWriteFailure );
		EXPECT_NE( ContentLogText().find( strLink + ": Operation not permitted" ), std::string::npos );
		EXPECT_TRUE( fs::is_empty( elsewhere.Path() ) );
		fs::remove( strLink );
	}
	// Both folders still belong to the other user, so this success shows that the links alone made
	// the installs fail.
	EXPECT_EQ( client.Install(), k_EAppUpdateErrorNoError );
}

// Another user owns the folder above, whose sticky bit keeps the link there.
TEST( WorkFolder, ALinkThatCannotBeDeletedIsNotFollowed )
{
	if ( geteuid() != 0 )
		GTEST_SKIP() << "only root can act as two users";

	constexpr uid_t k_uidOther = 4001, k_uidVictim = 4002;
	const CTempDir folder;
	fs::permissions( folder.Path(), fs::perms( 0755 ) );
	WriteTree( folder.Path(), { { "mine/file", "mine" }, { "staging/", "" } } );
	fs::create_directory_symlink( folder.Path( "mine" ), folder.Path( "staging/10" ) );
	// The victim may delete in this folder, so a removal that followed the link would take
	// mine/file with it.
	ASSERT_EQ( chown( folder.Path( "mine" ).c_str(), k_uidVictim, -1 ), 0 );
	ASSERT_EQ( chown( folder.Path( "staging" ).c_str(), k_uidOther, -1 ), 0 );
	ASSERT_EQ( lchown( folder.Path( "staging/10" ).c_str(), k_uidOther, -1 ), 0 );
	fs::permissions( folder.Path( "staging" ), fs::perms( 01777 ) );

	const pid_t pid = fork();
	if ( pid == 0 )
	{
		if ( setresuid( k_uidVictim, k_uidVictim, k_uidVictim ) == 0 )
			BRemoveWorkFolder( folder.Path( "staging/10" ).c_str() );
		// _exit runs no destructors or exit handlers, so the child leaves the temporary folder and
		// the test's output to its parent.
		_exit( 0 );
	}
	EXPECT_EQ( waitpid( pid, NULL, 0 ), pid );
	EXPECT_TRUE( fs::exists( folder.Path( "mine/file" ) ) );
}
