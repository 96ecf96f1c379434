// Installs, updates and validations that nothing interrupts.

#include "tests/clientdll/update/updateworld.h"

#include "core1/checksum_sha1.h"

namespace fs = std::filesystem;

class AppUpdate : public CUpdateWorld
{};

TEST_F( AppUpdate, FirstInstallFetchesEachChunkOnceAndReports )
{
	const Tree_t tree = { { "bin/game", Chunks( { 1, 2, 1 } ) }, { "copy", Chunks( { 2 } ) }, { "data/short", "abc" },
		{ "empty", "" }, { "saves/", "" } };
	const std::string strManifest = Publish( tree );
	CAppClient client;

	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError ) << ContentLogText();
	EXPECT_TRUE( HasTree( InstallPath(), tree ) );
	EXPECT_FALSE( fs::exists( BasePath( "tavokapps/staging" ) ) );

	std::vector< uint32 > vecPhases;
	for ( uint32 unState : client.m_vecStates )
	{
		if ( unState & k_EAppStateUpdateMask )
			vecPhases.push_back( unState & k_EAppStateUpdateMask );
	}
	EXPECT_EQ( vecPhases,
		( std::vector< uint32 >{ k_EAppStateReconfiguring, k_EAppStatePreallocating, k_EAppStateDownloading | k_EAppStateStaging,
			k_EAppStateCommitting } ) );
	EXPECT_EQ( client.m_vecStates.back(), k_EAppStateFullyInstalled );

	AppUpdateProgress_s progress;
	client.Apps().GetUpdateInfo( k_nApp, &progress );
	EXPECT_GT( progress.m_cbDownloadTotal, 2 * k_cubChunk );
	EXPECT_EQ( uint64( progress.m_cbDownloadDone ), uint64( progress.m_cbDownloadTotal ) );

	Settle();
	ASSERT_EQ( Service( "count 1625" ), "1" );
	const std::pair< const char *, uint64 > k_rgFields[] = { { "1", k_nApp }, { "2", k_unDepot },
		{ "3", k_EAppStateFullyInstalled }, { "4", 0 }, { "8", uint64( progress.m_cbDownloadTotal ) }, { "9", 4003 },
		{ "10", 4003 }, { "11", k_EAppStateUpdateRequired } };
	for ( const auto &[pchField, ulValue] : k_rgFields )
		EXPECT_EQ( Service( std::string( "field 1625 0 " ) + pchField ), std::to_string( ulValue ) ) << "field " << pchField;
	EXPECT_EQ( TakeFetchedChunks(), ChunksOf( strManifest ) );
}
