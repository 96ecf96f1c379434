// Ways in which a staged file could reach its full size and still have a hole. The commit checks only sizes.

#include "clientdll/apps/clientapp.h"
#include "clientdll/content/depotreconstructctx.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "tests/clientdll/update/updateworld.h"

class Staging : public CUpdateWorld
{};

TEST_F( Staging, AHalfWrittenFileThatWasDeletedOrCutIsWrittenAnew )
{
	Publish( { { "data", "first" } } );  // the user's licences are read at logon
	CAppClient client;
	const std::string strStaged = BasePath( "tavokapps/staging/10/data" );
	for ( unsigned nFirst : { 10, 20 } )
	{
		const Tree_t tree = { { "data", Chunks( { nFirst, nFirst + 1, nFirst + 2, nFirst + 3 } ) } };
		Publish( tree );
		Service( "http /depot/*/chunk/* after=2 hold=1" );
		client.BeginUpdate();
		client.WaitForStagedBytes( 2 * k_cubChunk );
		client.Apps().ChangeAppPriority( k_nApp, k_EAppDownloadPriorityPaused );
		ASSERT_EQ( client.WaitForJob(), k_EAppUpdateErrorPaused );
		Service( "http-clear" );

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
		EXPECT_TRUE( ctx.AddSHASourceInfo( &sha, eDownload, 1000, 500, &file, NULL ) );
		EXPECT_FALSE( ctx.AddSHASourceInfo( &sha, eDownload, 999, 500, &file, NULL ) );
		EXPECT_TRUE( ctx.AddSHASourceInfo( &sha, eDownload, 1000, 501, &file, NULL ) );
		EXPECT_EQ( ctx.GetLocation( sha ).nNumWrites, 2u );
	} );
}
