// Installs, updates and validations that nothing interrupts.

#include "tests/clientdll/update/updateworld.h"

#include "clientdll/apps/update/diskwritethrottle.h"
#include "clientdll/apps/userappmanager.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "core1/checksum_sha1.h"
#include "core1/convar.h"

namespace fs = std::filesystem;

class AppUpdate : public CUpdateWorld
{};

TEST_F( AppUpdate, FirstInstallFetchesEachChunkOnceAndReports )
{
	// Distinct contents are chunk 1, chunk 2 and the three bytes of data/short, so three requests
	// are enough for 4003 bytes of files. Chunk 1 repeats within one file and chunk 2 across two.
	const Tree_t tree = { { "bin/game", Chunks( { 1, 2, 1 } ) }, { "copy", Chunks( { 2 } ) }, { "data/short", "abc" },
		{ "empty", "" }, { "saves/", "" } };
	const std::string strManifest = Publish( tree );
	CAppClient client;

	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), tree ) );
	EXPECT_FALSE( fs::exists( BasePath( "tavokapps/staging" ) ) );

	std::vector< uint32 > vecPhases;
	// Only the update bits are kept, and states without any are skipped. The comparison therefore
	// fixes the order of the phases, and also that none is reported twice.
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
	EXPECT_GT( uint64( progress.m_cbDownloadTotal ), 2 * k_cubChunk );
	EXPECT_EQ( uint64( progress.m_cbDownloadDone ), uint64( progress.m_cbDownloadTotal ) );

	Settle();
	ASSERT_EQ( Service( "count ClientDPUpdateAppJobReport" ), "1" );
	// The value 4003 is the size of the installed files: 3000 for bin/game, 1000 for copy and 3
	// for data/short.
	const std::pair< const char *, uint64 > k_rgFields[] = { { "1", k_nApp }, { "2", k_unDepot },
		{ "3", k_EAppStateFullyInstalled }, { "4", 0 }, { "8", uint64( progress.m_cbDownloadTotal ) }, { "9", 4003 },
		{ "10", 4003 }, { "11", k_EAppStateUpdateRequired } };
	for ( const auto &[pchField, ulValue] : k_rgFields )
		EXPECT_EQ( Service( std::string( "field ClientDPUpdateAppJobReport 0 " ) + pchField ), std::to_string( ulValue ) )
			<< "field " << pchField;
	// Both sides are multisets, so a chunk requested twice fails as surely as a missing one.
	EXPECT_EQ( TakeFetchedChunks(), ChunksOf( strManifest ) );
}

TEST_F( AppUpdate, UpdateFetchesOnlyNewChunks )
{
	const std::string strFlags = R"(flags={ "user.cfg"=1 })";
	Publish( { { "big", Chunks( { 1, 2, 3, 4 } ) }, { "from", Chunks( { 5, 6 } ) }, { "old/deep/er/gone", Chunks( { 7 } ) },
				 { "same", Chunks( { 8 } ) }, { "user.cfg", "first" }, { "v1.cfg", "of the old build" } },
		R"(flags={ "user.cfg"=1 "v1.cfg"=2 })" );
	CAppClient client;
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	TakeFetchedChunks();
	WriteTree( InstallPath(), { { "user.cfg", "edited" }, { "mine", "no manifest has this" } } );

	// In the chunked files only 20 and 21 are new. Chunk 6 moves from the end of one file into
	// another, and the rest is already installed where it belongs.
	Tree_t tree = { { "big", Chunks( { 1, 20, 3, 4 } ) }, { "from", Chunks( { 5 } ) }, { "new/to", Chunks( { 21, 6 } ) },
		{ "same", Chunks( { 8 } ) }, { "user.cfg", "second" } };
	Publish( tree, strFlags );
	ASSERT_EQ( client.Update(), k_EAppUpdateErrorNoError );

	// The edited file survives through its flag 1, mine because no manifest lists it, and v1.cfg
	// through its flag 2 although the new build has dropped it.
	tree["user.cfg"] = "edited";
	tree["mine"] = "no manifest has this";
	tree["v1.cfg"] = "of the old build";
	EXPECT_TRUE( HasTree( InstallPath(), tree ) );
	// The new contents of user.cfg are not among these, since a file that is kept needs no
	// request.
	EXPECT_EQ( TakeFetchedChunks(), DigestsOf( { 20, 21 } ) );
	EXPECT_EQ( client.State(), k_EAppStateFullyInstalled );
	EXPECT_FALSE( fs::exists( BasePath( "tavokapps/temp" ) ) );
}

TEST_F( AppUpdate, FindsFilesWhoseNamesChangeCase )
{
	Publish( { { "Bin/Same", Chunks( { 1 } ) }, { "Bin/Changed", Chunks( { 2 } ) }, { "Bin/Gone", Chunks( { 3 } ) } } );
	CAppClient client;
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	// Only the case differs from app10, so the update has to find this folder instead of making a
	// second one.
	const std::string strRenamed = BasePath( "tavokapps/common/APP10" );
	fs::rename( InstallPath(), strRenamed );

	Publish( { { "bin/same", Chunks( { 1 } ) }, { "bin/changed", Chunks( { 4 } ) }, { "bin/new", Chunks( { 5 } ) } } );
	ASSERT_EQ( client.Update(), k_EAppUpdateErrorNoError );
	TakeFetchedChunks();
	ASSERT_EQ( client.ValidateFiles(), k_EAppUpdateErrorNoError );

	EXPECT_FALSE( fs::exists( InstallPath() ) );
	// An untouched file keeps its old spelling, a rewritten one takes that of the new build, and
	// both stay in the existing folder Bin.
	EXPECT_TRUE( HasTree(
		strRenamed, { { "Bin/Same", Chunks( { 1 } ) }, { "Bin/changed", Chunks( { 4 } ) }, { "Bin/new", Chunks( { 5 } ) } } ) );
	EXPECT_EQ( TakeFetchedChunks(), Digests_t() );

	client.Uninstall( false );
	EXPECT_FALSE( fs::exists( strRenamed ) );
}

TEST_F( AppUpdate, AFileAndAFolderMayChangePlaces )
{
	Publish( { { "game", Chunks( { 1 } ) }, { "maps/old/a", Chunks( { 2 } ) }, { "maps/b", Chunks( { 3 } ) } } );
	CAppClient client;
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );

	// Chunk 1 is in the old file game, whose path must become a folder, while the folder maps must
	// be emptied and removed before a file can take its name.
	const Tree_t tree = { { "game/bin/game", Chunks( { 1 } ) }, { "game/data", Chunks( { 4 } ) }, { "maps", Chunks( { 5 } ) } };
	Publish( tree );
	ASSERT_EQ( client.Update(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), tree ) );
	EXPECT_EQ( client.State(), k_EAppStateFullyInstalled );
}

// As two mappings of a depot, or two depots, may give it. Each new folder is moved with all that it holds.
TEST_F( AppUpdate, AFolderMayHaveTwoNames )
{
	fs::create_directories( InstallPath() );
	// The paths .\bin and bin name one folder. The second call publishes depot 12 of the same app,
	// whose bin/.\maps is the folder bin/maps.
	Publish( { { ".\\bin/a", Chunks( { 1 } ) }, { "bin/b", Chunks( { 2 } ) } } );
	Publish( { { "bin/c", Chunks( { 3 } ) }, { "bin/.\\maps/d", Chunks( { 4 } ) } }, "depot=12" );
	CAppClient client;
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	Tree_t tree = { { "bin/a", Chunks( { 1 } ) }, { "bin/b", Chunks( { 2 } ) }, { "bin/c", Chunks( { 3 } ) },
		{ "bin/maps/d", Chunks( { 4 } ) } };
	EXPECT_TRUE( HasTree( InstallPath(), tree ) );

	Publish( { { ".\\bin/a", Chunks( { 1 } ) }, { ".\\bin/new/e", Chunks( { 5 } ) }, { "bin/b", Chunks( { 6 } ) },
		{ "bin/new/f", Chunks( { 7 } ) } } );
	tree["bin/b"] = Chunks( { 6 } );
	tree["bin/new/e"] = Chunks( { 5 } );
	tree["bin/new/f"] = Chunks( { 7 } );
	EXPECT_EQ( client.Update(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), tree ) );

	TakeFetchedChunks();
	EXPECT_EQ( client.ValidateFiles(), k_EAppUpdateErrorNoError );
	EXPECT_EQ( TakeFetchedChunks(), Digests_t() );
}

TEST_F( AppUpdate, AFileWithTwoNamesMayLoseOne )
{
	const Tree_t tree = { { "bin/a", Chunks( { 1 } ) }, { "b", Chunks( { 2 } ) }, { "empty/", "" } };
	Publish( { { "bin/a", Chunks( { 1 } ) }, { ".\\bin/a", Chunks( { 1 } ) }, { "b", Chunks( { 2 } ) },
		{ ".\\b", Chunks( { 2 } ) }, { "empty/", "" }, { ".\\empty/", "" } } );
	CAppClient client;
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	// Each entry loses one of its names, bin/a the spelling with the dot and the others the plain
	// one. Deleting what the new manifest no longer lists must spare what it still lists by the
	// other name, so the tree stays the same.
	Publish( { { "bin/a", Chunks( { 1 } ) }, { ".\\b", Chunks( { 2 } ) }, { ".\\empty/", "" } } );
	EXPECT_EQ( client.Update(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), tree ) );
}

class AppValidation : public CUpdateWorld, public testing::WithParamInterface< const char * >
{};

INSTANTIATE_TEST_SUITE_P( Threads, AppValidation, testing::Values( "0", "2" ) );

TEST_P( AppValidation, FetchesExactlyTheDamagedFiles )
{
	AddSetting( "@cFileValidationThreads", GetParam() );
	const Tree_t tree = { { "flipped", Chunks( { 1, 2 } ) }, { "good", Chunks( { 3, 2 } ) }, { "longer", Chunks( { 4 } ) },
		{ "missing", Chunks( { 5 } ) }, { "empty", "" } };
	Publish( tree );
	CAppClient client;
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	TakeFetchedChunks();
	client.TakeAll< CAppValidationComplete >();

	std::string strFlipped = tree.at( "flipped" );
	// Flips one bit in chunk 2 and leaves the size alone, so that only reading the file can show
	// the damage.
	strFlipped.back() ^= 1;
	WriteTree( InstallPath(), { { "flipped", strFlipped }, { "longer", tree.at( "longer" ) + "x" } } );
	fs::remove( InstallPath( "missing" ) );
	ASSERT_EQ( client.ValidateFiles(), k_EAppUpdateErrorNoError );

	EXPECT_TRUE( HasTree( InstallPath(), tree ) );
	// Chunk 1 is fetched again although the flip did not touch it, so a file that fails the check
	// does not serve as a source for its own repair.
	EXPECT_EQ( TakeFetchedChunks(), DigestsOf( { 1, 4, 5 } ) );  // the good file supplies chunk 2
	// The app must not count as fully installed between the validation and the repair, hence
	// exactly one such state.
	EXPECT_EQ( std::ranges::count( client.m_vecStates, k_EAppStateFullyInstalled ), 1 );
	EXPECT_EQ( client.m_vecStates.back(), k_EAppStateFullyInstalled );
	for ( const char *pchLine : { R"("flipped" (content))", R"("longer" (size))", R"("missing" (missing))" } )
		EXPECT_NE( ContentLogText().find( pchLine ), std::string::npos ) << pchLine;

	const CAppValidationComplete result = client.WaitFor< CAppValidationComplete >();
	EXPECT_TRUE( result.m_bFinished );
	// The five files hold 2000 + 2000 + 1000 + 1000 + 0 = 6000 bytes. The failed ones, flipped,
	// longer and missing, count with their sizes in the manifest: 2000 + 1000 + 1000 = 4000. The
	// unary plus passes a value instead of a reference to the member.
	EXPECT_EQ( std::tuple( +result.m_TotalFilesValidated, +result.m_TotalFilesFailed ), std::tuple( 5u, 3u ) );
	EXPECT_EQ( std::tuple( +result.m_TotalBytesValidated, +result.m_TotalBytesFailed ), std::tuple( 6000ull, 4000ull ) );
}

TEST_F( AppUpdate, FirstInstallKeepsTheGoodFilesThatItFinds )
{
	const Tree_t tree = { { "good", Chunks( { 1 } ) }, { "stale", Chunks( { 2 } ) }, { "saves/", "" } };
	Publish( tree );
	// The stale file has the right size and the wrong contents, so a check of sizes alone would
	// keep it.
	WriteTree( HomePath( "server" ), { { "good", Chunks( { 1 } ) }, { "stale", Chunks( { 3 } ) } } );
	CAppClient client;
	client.Apps().ForceInstallDirOverride( HomePath( "server" ).c_str() );

	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( HomePath( "server" ), tree ) );
	EXPECT_EQ( TakeFetchedChunks(), DigestsOf( { 2 } ) );
}

TEST_F( AppUpdate, RunningAppIsNotChanged )
{
	Publish( TreeOfChunks( 1 ) );
	CAppClient client;
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	auto SetRunning = []( bool bRunning ) {
		OnEngine( [=] { GTavokEngine().FindFirstClientUser()->GetAppManager().SetAppRunning( k_nApp, bRunning ); } );
	};

	Publish( TreeOfChunks( 2 ) );
	// With all chunks held, the job is still downloading when the app starts to run.
	HoldChunksAfter( 0 );
	client.BeginUpdate();
	client.WaitForState( k_EAppStateDownloading );
	SetRunning( true );
	ReleaseChunks();
	EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorAppRunning );
	EXPECT_TRUE( HasTree( InstallPath(), TreeOfChunks( 1 ) ) );

	// The test starts no second job, as the end of the app is enough. Chunk 2 is requested once
	// over both jobs, so the second uses what the first has fetched.
	SetRunning( false );
	EXPECT_EQ( client.WaitForJob(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), TreeOfChunks( 2 ) ) );
	EXPECT_EQ( TakeFetchedChunks(), DigestsOf( { 2 } ) );
}

TEST_F( AppUpdate, FilesFromRetailDiscsAreNotDownloaded )
{
	const Tree_t tree = { { "disc/a", Chunks( { 1 } ) }, { "b", Chunks( { 2 } ) } };
	Publish( tree );
	CAppClient client;
	IClientAppManager &apps = client.Apps();
	client.BeginInstall( true );
	client.WaitForState( k_EAppStateAddingFiles );

	// Paths match whatever their case, doubled separators or leading dot, but the size and the
	// depot must be exact.
	EXPECT_TRUE( apps.BNeedsFile( k_nApp, "./Disc//A", k_cubChunk, k_unDepot ) );
	EXPECT_FALSE( apps.BNeedsFile( k_nApp, "disc/a", k_cubChunk + 1, k_unDepot ) );
	EXPECT_FALSE( apps.BNeedsFile( k_nApp, "disc/a", k_cubChunk, k_unDepot + 1 ) );

	const std::string &strContents = tree.at( "disc/a" );
	SHADigest_t sha;
	WriteWholeFile( InstallPath( "disc/a" ), strContents );
	// The digest is computed only afterwards, so this call has to refuse a file whose path and
	// size are right.
	EXPECT_FALSE( apps.BAddFileOnDisk( k_nApp, "disc/a", k_cubChunk, k_unDepot, sha ) );
	SHA1( reinterpret_cast< const uint8 * >( strContents.data() ), strContents.size(), sha.m_rgubDigest );
	EXPECT_TRUE( apps.BAddFileOnDisk( k_nApp, ".\\disc\\a", k_cubChunk, k_unDepot, sha ) );
	EXPECT_FALSE( apps.BNeedsFile( k_nApp, "disc/a", k_cubChunk, k_unDepot ) );
	EXPECT_EQ( apps.FinishAddingFiles( k_nApp ), k_cubChunk );

	ASSERT_EQ( client.WaitForJob(), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), tree ) );
	EXPECT_EQ( TakeFetchedChunks(), DigestsOf( { 2 } ) );
}

TEST_F( AppUpdate, WriteThrottleKeepsItsQuotaAndRaisesItsRate )
{
	constexpr uint32 k_cubMiB = 1 << 20;
	CAppClient client;
	// Quotas are kept between 32 and 4095 MiB. The upper end is the most that fits 32 bits: 4095 *
	// 2^20 is 4293918720, while 4096 * 2^20 would wrap to 0. The last pass leaves 64 MiB for the
	// throttle below.
	for ( const auto &[pchSetting, cMiB] : { std::pair( "31", 32u ), { "4095", 4095u }, { "4096", 4095u }, { "64", 64u } } )
	{
		OnEngine( [&, pchSetting = pchSetting, cMiB = cMiB] {
			static_cast< ConVar * >( FindConCommandBase( "@cInstallCacheQuotaMB" ) )->SetValue( pchSetting );
			EXPECT_EQ( CDiskWriteThrottle().GetFreeBytes(), cMiB * k_cubMiB ) << pchSetting;
		} );
	}

	CDiskWriteThrottle throttle;
	throttle.Add( 2000 * k_cubMiB );
	EXPECT_EQ( throttle.GetFreeBytes(), 0u );
	// This leaves 10 MiB outstanding, so 64 - 10 = 54 MiB are free once the rate allows it.
	throttle.Remove( 1990 * k_cubMiB );
	Advance( 1 );
	EXPECT_EQ( throttle.GetFreeBytes(), 0u );  // there is room, but the rate is too high
	AdvanceUntil( [&] { return throttle.GetFreeBytes() == 54 * k_cubMiB; }, 15 );
}
