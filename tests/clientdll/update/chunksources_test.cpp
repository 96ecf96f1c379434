// Updates whose chunks are not where the plan expects them.

#include "tests/clientdll/update/updateworld.h"
#include "tests/support/bytes.h"
#include "tests/support/matchers.h"

using testing::HasSubstr;

// Each test publishes a tree, sets rules for how the servers answer chunk requests or damages
// local copies, and then compares the job's result with the chunks that were really fetched. Rules
// and settings are in place before the job that they affect begins.
class ChunkSources : public CUpdateWorld
{};

TEST_F( ChunkSources, AnInstalledChunkThatHasChangedIsDownloaded )
{
	Publish( { { "game", Chunks( { 1, 2, 3 } ) } } );
	CAppClient client;
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	TakeFetchedChunks();

	// The size stays, so only the chunk's digest shows the change.
	WriteWholeFile( InstallPath( "game" ), Chunks( { 1, 9, 3 } ) );
	// Chunks 1 and 3 have only moved and are reused from the installed file. Chunk 2 should be
	// there too, but 9 has taken its place, so it is fetched along with the new chunk 4.
	const Tree_t tree = { { "game", Chunks( { 3, 2, 1, 4 } ) } };
	Publish( tree );

	EXPECT_EQ( client.Update(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), tree ) );
	EXPECT_EQ( TakeFetchedChunks(), DigestsOf( { 2, 4 } ) );
	EXPECT_THAT( ContentLogText(), HasSubstr( "from \"game\" (SHA mismatch) failed" ) );
}

TEST_F( ChunkSources, AnUpdateWithoutProgressTimesOut )
{
	Publish( { { "game", Chunks( { 1 } ) } } );
	Service( "http /depot/*/chunk/* hold=1" );
	AddSetting( "@DepotDownloadProgressTimeout", "5" );
	CAppClient client;
	client.BeginInstall();
	// The request must be pending before time moves on, or the test would not measure a stalled
	// download.
	WaitForService( "http-count /depot/*/chunk/*", "1" );

	AdvanceUntil( [&] { return !( client.State() & k_EAppStateUpdateRunning ); }, 8 );
	EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorConnectionTimeout );
	EXPECT_THAT( ContentLogText(), HasSubstr( "Failed updating depot 11 while waiting for progress" ) );
}

TEST_F( ChunkSources, AnUpdateEndsIfOneServerDamagesAChunkAndTheOthersLackIt )
{
	Publish( TreeOfChunks( 3 ) );
	Service( "sources cs cdn" );
	// The first source damages what it sends and the second has nothing, so neither can complete
	// the update. It must end instead of switching between them forever.
	Service( "http /depot/*/chunk/* site=source1 flip=100" );
	Service( "http /depot/*/chunk/* site=source2 status=404" );
	CAppClient client;
	client.BeginInstall();
	client.WaitForState( k_EAppStateDownloading );

	AdvanceUntil( [&] { return !( client.State() & k_EAppStateUpdateRunning ); }, 300, 2 );
	EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorSuspended );
}

TEST_F( ChunkSources, AnUpdateFindsTheGoodServerBehindManyThatDamageEverything )
{
	Publish( TreeOfChunks( 1 ) );
	Service( "sources cs cs cs cs cs cs cs" );
	// Sources 1 to 6 send damaged chunks, which leaves the seventh as the good one.
	for ( int nSource = 1; nSource <= 6; nSource++ )
		Service( "http /depot/*/chunk/* flip=100 site=source" + std::to_string( nSource ) );
	// Starting with a single source forces the client to bring in others as each one fails.
	AddSetting( "@cMaxInitialDownloadSources", "1" );

	EXPECT_EQ( CAppClient().Install(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), TreeOfChunks( 1 ) ) );
}

TEST_F( ChunkSources, AfterTheLastServerHasSentADamagedChunkThereIsANewServerList )
{
	Publish( TreeOfChunks( 1 ) );
	Service( "sources cs proxy" );
	// The damage is limited by times=1, so the retry after the wait gets good data.
	Service( "http /depot/*/chunk/* flip=100 times=1" );
	CAppClient client;
	EXPECT_EQ( client.Install(), k_EAppUpdateErrorNoConnection );

	Advance( 31 );
	EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), TreeOfChunks( 1 ) ) );
}

TEST_F( ChunkSources, AChunkThatAllServersDamageIsAskedForLessAndLessOften )
{
	Publish( TreeOfChunks( 1 ) );
	Service( "sources cs cs cs" );
	Service( "http /depot/*/chunk/* flip=100" );
	CAppClient client;
	EXPECT_EQ( client.Install(), k_EAppUpdateErrorNoConnection );
	// Each of the three servers was asked once before the client gave up.
	EXPECT_EQ( Service( "http-count /depot/*/chunk/*" ), "3" );

	// The retry makes one more request, not another round of three.
	Advance( 31 );
	EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorSuspended );
	// The next wait is much longer: nothing happens up to 299, and at 301 the fifth request has
	// been made.
	Advance( 299 );
	EXPECT_EQ( Service( "http-count /depot/*/chunk/*" ), "4" );
	Advance( 2 );
	EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorSuspended );
	EXPECT_EQ( Service( "http-count /depot/*/chunk/*" ), "5" );
}

TEST_F( ChunkSources, AFlippedChunkInTheDepotCacheIsDownloadedAgain )
{
	const Tree_t tree = { { "game", Chunks( { 1, 2, 3, 1 } ) }, { "empty", "" } };
	const std::string strManifest = Publish( tree );
	// Without the key the chunks are still downloaded into the depot cache, but nothing can be
	// installed.
	Service( "on ClientGetDepotDecryptionKey reply ClientGetDepotDecryptionKeyResponse 1=15" );
	CAppClient client;

	EXPECT_EQ( client.Install(), k_EAppUpdateErrorMissingDecryptionKey );
	EXPECT_EQ( TakeFetchedChunks(), ChunksOf( strManifest ) );
	EXPECT_TRUE( HasTree( InstallPath(), {} ) );

	// The store holds the chunks in the order of their arrival. The index begins with the first one's digest.
	std::string strStore = ReadWholeFile( BasePath( "depotcache/11_depotcache_1.csd" ) );
	// Flips one bit inside the first stored chunk.
	strStore[500] ^= 1;
	WriteWholeFile( BasePath( "depotcache/11_depotcache_1.csd" ), strStore );
	// The digest is 20 bytes long and starts at offset 16 of the index. It is read from there
	// because the order of arrival, and so the damaged chunk, can differ between runs.
	const std::string strFlipped = Hex( ReadWholeFile( BasePath( "depotcache/11_depotcache_1.csm" ) ).substr( 16, 20 ) );

	Service( "on ClientGetDepotDecryptionKey" );
	// Prompts the client to take up the failed job again, now that the key request is answered
	// normally.
	client.Apps().ChangeAppPriority( k_nApp, k_EAppDownloadPriorityFirst );
	EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorNoError ) << ContentLogText();
	EXPECT_TRUE( HasTree( InstallPath(), tree ) );
	// The undamaged chunks come from the cache, so just one is fetched.
	EXPECT_EQ( TakeFetchedChunks(), Digests_t{ strFlipped } );
}
