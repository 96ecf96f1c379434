// Backups and retail installers, and installs from them.

#include "clientdll/apps/backup/diskset.h"
#include "core1/KeyValues.h"
#include "tests/clientdll/engine/enginefixture.h"
#include "tests/clientdll/update/updateworld.h"

namespace fs = std::filesystem;
using testing::IsEmpty;

namespace
{
// Also the smallest disk size that BuildBackup accepts: RefusesBadRequests tries one byte less.
constexpr uint64 k_cubMiB = 1 << 20;

// The files of a disk set, without the indexes.
std::vector< std::string > FilesOf( const std::string &strFolder )
{
	std::vector< std::string > vecNames;
	for ( const auto &[strName, strContents] : ReadTree( strFolder ) )
	{
		// ReadTree marks folders with a trailing slash, so both these and the .csm indexes drop
		// out.
		if ( !strName.ends_with( ".csm" ) && !strName.ends_with( '/' ) )
			vecNames.push_back( strName );
	}
	return vecNames;
}

// The values of a description at these paths, with blanks between them; "-" for a missing one.
std::string Described( const std::string &strDisk, std::initializer_list< const char * > paths )
{
	KeyValues kv( "" );
	// Must be set before loading. Otherwise an escaped quote, as in the name The "Game", would end
	// the value early.
	kv.SetUsesEscapeSequences( true );
	EXPECT_TRUE( kv.LoadFromBuffer( "sku.sis", ReadWholeFile( strDisk + "/sku.sis" ).c_str() ) );
	EXPECT_STREQ( kv.GetName(), "sku" );

	std::string strValues;
	for ( const char *pchPath : paths )
		strValues += ( strValues.empty() ? "" : " " ) + std::string( kv.GetString( pchPath, "-" ) );
	return strValues;
}

// A running backup also posts statuses with k_EResultPending. They are dropped here until one with
// a final result arrives.
AppBackupStatus_t WaitForOutcome( CClient &client )
{
	for ( ;; )
	{
		if ( const auto status = client.WaitFor< AppBackupStatus_t >(); status.m_eResult != k_EResultPending )
			return status;
	}
}

// Backups and installers are written to the one folder m_strSet, and Restore() installs from it. A
// second build in the same test therefore meets the files of the first, which several tests depend
// on.
class Backup : public CUpdateWorld
{
protected:
	// For backups that are expected to start. A refused one has no outcome to wait for, so tests
	// of refusals call BuildBackup directly.
	AppBackupStatus_t BackUp( CAppClient &client, uint64 cubDisk = k_cubMiB )
	{
		EXPECT_TRUE( client.Apps().BuildBackup( k_nApp, cubDisk, m_strSet.c_str() ) );
		return WaitForOutcome( client );
	}

	// Writes the project file anew and starts the build without waiting for it. True means only
	// that the build began: a missing manifest, for example, shows up later in WaitForOutcome().
	// The keys go in as they stand, so a test can also pass broken text.
	bool BBeginInstaller( CAppClient &client, const std::string &strKeys, const char *pchBranch = "public" )
	{
		WriteWholeFile( HomePath( "project" ), "SKU { appID 10 NonPublicBuild 1 " + strKeys + " }" );
		return client.Apps().BuildInstaller( HomePath( "project" ).c_str(), m_strSet.c_str(), pchBranch, "" );
	}

	EAppUpdateError Restore( CAppClient &client )
	{
		// Drops the state changes of earlier jobs, so that they can't be mistaken for those of the
		// restore.
		client.TakeAll< AppEventStateChange_t >();
		EXPECT_EQ( client.Apps().RestoreApp( k_nApp, 0, m_strSet.c_str() ), 0u );
		// Some tests switch downloading off before they get here, and the restore job needs it on.
		client.Apps().SetDownloadingEnabled( true );
		return client.WaitForJob();
	}

	static std::string Log() { return ReadWholeFile( BasePath( "logs/backup_log.txt" ) ); }

	const std::string m_strSet = HomePath( "set" );
	// Names the same depot twice. The description must still list it once, which
	// AnInstallerIsBuiltFromDownloadsOnce checks with "11 -".
	const std::string k_strDepot11 = "included_depots { a 11 b 11 }";
};
}  // namespace

// The app is larger than what may be in flight, so parts fill up while reads wait.
TEST_F( Backup, SpansManyDisksAndRestoresWithoutDownloadingAChunk )
{
	// Both files under bin share this content. The backup thus processes 36 + 1 + 1 = 38 MiB but
	// writes only 37, since equal chunks are stored once.
	const std::string strRepeated = RandomBytes( k_cubMiB, 2 );
	const Tree_t tree = { { "big", RandomBytes( 36 * k_cubMiB ) }, { "bin/a", strRepeated }, { "bin/b", strRepeated },
		{ "empty", "" }, { "saves/", "" } };
	// Chunks of 1 MiB are as large as a disk, so every disk takes exactly one.
	const std::string strManifest = Publish( tree, "chunk-size=1048576" );
	CAppClient client;
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );

	const AppBackupStatus_t status = BackUp( client );
	ASSERT_EQ( status.m_eResult, k_EResultOK ) << Log();
	EXPECT_EQ( status.m_nAppID, k_nApp );
	EXPECT_EQ( uint64( status.m_unBytesToProcess ), 38 * k_cubMiB );
	EXPECT_EQ( uint64( status.m_unBytesProcessed ), 38 * k_cubMiB );
	EXPECT_EQ( uint64( status.m_unTotalBytesWritten ) / k_cubMiB, 37u );
	EXPECT_EQ( client.State(), k_EAppStateFullyInstalled );

	// Each of the 37 disks holds one part and its own sku.sis.
	EXPECT_EQ( FilesOf( m_strSet ).size(), 2u * 37 );
	EXPECT_EQ( Described( m_strSet + "/Disk_2", { "name", "disk", "disks", "backup", "contenttype", "apps/0", "depots/0" } ),
		"App 10 2 37 1 3 10 11" );
	// The first disk's description already knows the size of the part on the last disk, so
	// descriptions can't be completed before all parts are written.
	EXPECT_EQ( Described( m_strSet + "/Disk_1", { "manifests/11", "chunkstores/11/37" } ),
		strManifest + " " + std::to_string( fs::file_size( m_strSet + "/Disk_37/11_depotcache_37.csd" ) ) );

	client.Uninstall( true );
	// With the cache gone too, the chunks can come only from the disk set or from the service. The
	// empty list of fetched chunks then rules out the service.
	fs::remove_all( BasePath( "depotcache" ) );
	TakeFetchedChunks();
	EXPECT_EQ( Restore( client ), k_EAppUpdateErrorNoError ) << ContentLogText();
	EXPECT_TRUE( HasTree( InstallPath(), tree ) );
	EXPECT_THAT( TakeFetchedChunks(), IsEmpty() );
}

// The file flagged as configuration is left out of the backup, so its chunk is the one thing that
// a restore has to download.
TEST_F( Backup, OnlyTheUsersConfigurationIsDownloadedForARestore )
{
	const Tree_t tree = { { "cfg", Chunks( { 1 } ) }, { "game", Chunks( { 2, 3 } ) } };
	Publish( tree, "flags={ cfg=1 }" );
	CAppClient client;
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	// Without this change the test couldn't tell the published defaults from the user's version.
	// The backup succeeds in spite of it, and the restore brings back the defaults.
	WriteWholeFile( InstallPath( "cfg" ), "changed by the user" );
	ASSERT_EQ( BackUp( client ).m_eResult, k_EResultOK );

	client.Uninstall( true );
	TakeFetchedChunks();
	EXPECT_EQ( Restore( client ), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), tree ) );
	EXPECT_EQ( TakeFetchedChunks(), DigestsOf( { 1 } ) );
}

TEST_F( Backup, ToleratesFivePercentOfBadBytes )
{
	// 38 + 1 + 1 = 40 chunks of 1000 bytes. Two of them go bad below, which is 2000 of 40000 bytes
	// and so exactly five percent.
	const Tree_t tree = { { "big", RandomBytes( 38 * k_cubChunk ) }, { "changed", Chunks( { 2 } ) },
		{ "gone", Chunks( { 3 } ) } };
	Publish( tree );
	CAppClient client;
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	client.Apps().SetDownloadingEnabled( false );

	// The size stays at 1000 bytes, so the file can be read but its content doesn't match. The
	// removed file fails earlier, at the read, and the log tells the two cases apart.
	WriteWholeFile( InstallPath( "changed" ), Chunks( { 9 } ) );
	fs::remove( InstallPath( "gone" ) );
	RunConsoleLine( "log_callbacks 1012" );
	CSpewCapture spew;
	const AppBackupStatus_t status = BackUp( client );
	EXPECT_EQ( status.m_eResult, k_EResultOK );
	EXPECT_EQ( uint64( status.m_unBytesFailed ), 2 * k_cubChunk );
	EXPECT_THAT( spew.Take(), HasSubstr( "Callback AppBackupStatus (1012):\n- m_nAppID = 10\n- m_eResult = 1\n" ) );
	EXPECT_THAT( Log(), HasSubstr( "Failed to process data from \"changed\" (1000 bytes @ 0), dropping chunk" ) );
	EXPECT_THAT( Log(), HasSubstr( "Failed to read data from \"gone\" (1000 bytes @ 0), dropping chunk" ) );

	// The changed file has marked the app, which now needs an update first.
	EXPECT_EQ( client.State(), k_EAppStateFullyInstalled | k_EAppStateFilesCorrupt );
	EXPECT_FALSE( client.Apps().BuildBackup( k_nApp, k_cubMiB, m_strSet.c_str() ) );
	EXPECT_THAT( Log(), HasSubstr( "App not ready for backup (appID 10)" ) );

	client.Uninstall( true );
	TakeFetchedChunks();
	// The dropped chunks are missing from the set. The restore reports this and doesn't quietly
	// download them.
	EXPECT_EQ( Restore( client ), k_EAppUpdateErrorWaitingForDisk );
	EXPECT_THAT( TakeFetchedChunks(), IsEmpty() );
}

TEST_F( Backup, AFailureDeletesItsPartsAndNoOthers )
{
	// 37 + 3 = 40 chunks. Losing the three of "gone" means 3000 of 40000 bytes, or 7.5 percent,
	// which is above the tolerated five.
	Publish( { { "big", RandomBytes( 37 * k_cubChunk ) }, { "gone", Chunks( { 2, 3, 4 } ) } } );
	CAppClient client;
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );
	// Depot 110 starts with the same digits as depot 11, so a cleanup that compared only the
	// beginning of the name would delete this part as well.
	WriteWholeFile( m_strSet + "/Disk_1/110_depotcache_1.csd", "of another depot" );
	// A leftover of the same depot, with a number and disk that the new backup doesn't use. It has
	// to go too, or it would mix with the new set.
	WriteWholeFile( m_strSet + "/Disk_2/11_depotcache_7.csd", "of an earlier backup" );

	// A folder in the place of sku.sis makes writing the description fail at a point where parts
	// already exist. The disks are large enough for everything to fit on the first.
	fs::create_directories( m_strSet + "/Disk_1/sku.sis" );
	EXPECT_EQ( BackUp( client, 100 * k_cubMiB ).m_eResult, k_EResultDiskFull );
	EXPECT_THAT( FilesOf( m_strSet ), ElementsAre( "Disk_1/110_depotcache_1.csd" ) );

	// The obstacle must go first, so that the second failure comes from the unreadable file alone.
	fs::remove( m_strSet + "/Disk_1/sku.sis" );
	fs::remove( InstallPath( "gone" ) );
	EXPECT_EQ( BackUp( client, 100 * k_cubMiB ).m_eResult, k_EResultIOFailure );
	EXPECT_THAT( Log(), HasSubstr( "Too many read failures (3000 bytes)" ) );
	EXPECT_THAT( FilesOf( m_strSet ), ElementsAre( "Disk_1/110_depotcache_1.csd" ) );
	// Unlike a file with changed content, a missing one doesn't mark the app as corrupt here.
	EXPECT_EQ( client.State(), k_EAppStateFullyInstalled );
}

TEST_F( Backup, RefusesBadRequests )
{
	Publish( { { "game", Chunks( { 1 } ) } } );
	CAppClient client;
	// Refused because the app isn't installed yet; the same call with valid arguments needs the
	// installation below.
	EXPECT_FALSE( client.Apps().BuildBackup( k_nApp, k_cubMiB, m_strSet.c_str() ) );
	ASSERT_EQ( client.Install(), k_EAppUpdateErrorNoError );

	EXPECT_FALSE( client.Apps().BuildBackup( k_nApp, k_cubMiB - 1, m_strSet.c_str() ) );
	EXPECT_FALSE( client.Apps().BuildBackup( k_nApp, k_cubMiB, "" ) );
	EXPECT_FALSE( client.Apps().BuildInstaller( "no such file", m_strSet.c_str(), "public", "" ) );
	EXPECT_FALSE( BBeginInstaller( client, k_strDepot11, "" ) );
	EXPECT_FALSE( BBeginInstaller( client, k_strDepot11 + " disk_size_mb 0" ) );
	{
		// Keeps the parser's complaints out of the test's output, and ends with the block.
		const CSpewCapture parserErrors;
		EXPECT_FALSE( BBeginInstaller( client, "unclosed {" ) );
	}
	EXPECT_FALSE( client.Apps().CancelBackup() );

	// These requests are well formed, so the build starts and fails only once the depots are
	// looked up.
	const std::tuple< std::string, const char *, const char * > k_rgUnresolved[] = {
		{ "included_depots { a 12 }", "public", "Missing depot config for depot 12" },
		{ k_strDepot11, "beta", "Missing manifest for depot 11, beta \"beta\" " },
		{ "", "public", "Backup failed for AppID 10 (Invalid State)" },
	};
	// The log keeps growing over the three rounds. Each expected text is different, so an earlier
	// message can't satisfy a later check.
	for ( const auto &[strKeys, pchBranch, pchLogged] : k_rgUnresolved )
	{
		ASSERT_TRUE( BBeginInstaller( client, strKeys, pchBranch ) );
		EXPECT_EQ( WaitForOutcome( client ).m_eResult, k_EResultInvalidState );
		EXPECT_THAT( Log(), HasSubstr( pchLogged ) );
	}
	EXPECT_EQ( client.State(), k_EAppStateFullyInstalled );
	// Although three builds have started, none got far enough to create the folder.
	EXPECT_FALSE( fs::exists( m_strSet ) );
}

TEST_F( Backup, AnInstallerIsBuiltFromDownloadsOnce )
{
	const Tree_t tree = { { "cfg", "defaults" }, { "game", Chunks( { 1, 2, 1 } ) } };
	const std::string strManifest = Publish( tree, "flags={ cfg=1 }" );
	CAppClient client;

	// The first round downloads every chunk. The second finds them in the depot cache and must
	// fetch nothing.
	for ( const Digests_t &fetched : { ChunksOf( strManifest ), Digests_t() } )
	{
		ASSERT_TRUE( BBeginInstaller( client, k_strDepot11 + " name Gold" ) );
		const AppBackupStatus_t status = WaitForOutcome( client );
		ASSERT_EQ( status.m_eResult, k_EResultOK ) << Log();
		// 8 bytes of "defaults" plus three chunks of 1000. The repeated chunk counts twice here,
		// although it is downloaded once.
		EXPECT_EQ( uint64( status.m_unBytesProcessed ), 3008u );
		EXPECT_EQ( TakeFetchedChunks(), fetched );
		EXPECT_THAT( FilesOf( m_strSet ), ElementsAre( "Disk_1/11_depotcache_1.csd", "Disk_1/sku.sis" ) );
		EXPECT_EQ( Described( m_strSet + "/Disk_1", { "name", "backup", "depots/0", "depots/1" } ), "Gold 0 11 -" );
	}

	// Leaves the set as the only local source. Nothing is fetched afterwards, so an installer,
	// unlike a backup, includes the configuration file.
	fs::remove_all( BasePath( "depotcache" ) );
	EXPECT_EQ( Restore( client ), k_EAppUpdateErrorNoError );
	EXPECT_TRUE( HasTree( InstallPath(), tree ) );
	EXPECT_THAT( TakeFetchedChunks(), IsEmpty() );

	// A new build, of which the client has not heard yet.
	client.Apps().SetDownloadingEnabled( false );
	const std::string strNewManifest = Publish( { { "game", Chunks( { 3 } ) } } );
	// The build has to ask for fresh app info. With what the client knew before, the description
	// would name the old manifest.
	ASSERT_TRUE( BBeginInstaller( client, k_strDepot11 ) );
	ASSERT_EQ( WaitForOutcome( client ).m_eResult, k_EResultOK ) << Log();
	EXPECT_EQ( Described( m_strSet + "/Disk_1", { "manifests/11" } ), strNewManifest );

	// No installer is built from old info while the service can't tell.
	CSpewCapture spew;
	Publish( { { "game", Chunks( { 4 } ) } } );
	// Spoils a single reply, so the build can't learn the current manifest and must fail instead
	// of using the one it knows.
	Service( "once PICSProductInfoRequest reply PICSProductInfoResponse hex:12ff" );
	ASSERT_TRUE( BBeginInstaller( client, k_strDepot11 ) );
	// BHasCallback only looks, so the status is still there for WaitForOutcome().
	AdvanceUntil( [&] { return client.BHasCallback( AppBackupStatus_t::k_iCallback ); }, 20 );
	EXPECT_EQ( WaitForOutcome( client ).m_eResult, k_EResultInvalidState );
}

TEST_F( Backup, AnInstallerWithAChunkOfAnotherSizeEndsAndFails )
{
	Publish( { { "game", RandomBytes( 100 * k_cubChunk ) } } );
	// One bad chunk in a hundred is well under the five percent that a backup of installed files
	// tolerates. An installer fails all the same, and its parts are deleted.
	Service( "http /depot/*/chunk/* cut=16 times=1" );
	CAppClient client;

	ASSERT_TRUE( BBeginInstaller( client, k_strDepot11 ) );
	EXPECT_EQ( WaitForOutcome( client ).m_eResult, k_EResultIOFailure );
	EXPECT_THAT( FilesOf( m_strSet ), IsEmpty() );
}

TEST_F( Backup, EndsWhenCancelledOrWhenItsUserGoes )
{
	Publish( { { "game", Chunks( { 1 } ) } } );
	CAppClient observer;
	ASSERT_EQ( observer.Install(), k_EAppUpdateErrorNoError );
	TakeFetchedChunks();
	// The held download keeps the build running for as long as the checks below need it.
	Service( "http /depot/*/chunk/* hold=1" );

	CAppClient client;
	ASSERT_TRUE( BBeginInstaller( client, k_strDepot11 ) );
	WaitForService( "http-count /depot/*/chunk/*", "1" );
	// One build at a time: neither the same client nor another one can start a second.
	EXPECT_FALSE( BBeginInstaller( client, k_strDepot11 ) );
	EXPECT_FALSE( observer.Apps().BuildBackup( k_nApp, k_cubMiB, m_strSet.c_str() ) );
	// The observer sees the running flag even though the other client started the build.
	EXPECT_EQ( observer.State(), k_EAppStateFullyInstalled | k_EAppStateBackupRunning );

	EXPECT_TRUE( client.Apps().CancelBackup() );
	EXPECT_EQ( WaitForOutcome( observer ).m_eResult, k_EResultCanceled );
	EXPECT_EQ( observer.State(), k_EAppStateFullyInstalled );

	ASSERT_TRUE( BBeginInstaller( client, k_strDepot11 ) );
	// Makes sure that the second build is under way before its client is released.
	EXPECT_EQ( observer.WaitFor< AppBackupStatus_t >().m_eResult, k_EResultPending );
	client.Release();
	EXPECT_EQ( WaitForOutcome( observer ).m_eResult, k_EResultNoConnection );
	EXPECT_EQ( observer.State(), k_EAppStateFullyInstalled );

	// Lifts the hold. The last backup then shows that neither ending left the app blocked.
	Service( "http-clear" );
	EXPECT_EQ( BackUp( observer ).m_eResult, k_EResultOK );
}

TEST( DiskSet, APartGoesOnTheFirstDiskWithRoom )
{
	const struct
	{
		// The disk's capacity, and the bytes that another program's file already takes up on
		// Disk_1.
		uint64 m_cubDisk, m_cubOnFirstDisk;
		uint32 m_nChosen;
		// How large the part may become. In the second row 20 MiB - (4 MiB - 1) leaves 16 MiB + 1,
		// and the first disk is used. One byte less in the third row sends the part to the empty
		// second disk. The last row has 1400 MiB free but allows 1008, so a part has an upper
		// limit of its own. An empty disk is taken even if it is smaller than 16 MiB, as in the
		// first row.
		uint64 m_cubAllowance;
	} k_rgCases[] = {
		{ k_cubMiB, 0, 1, k_cubMiB },
		{ 20 * k_cubMiB, 4 * k_cubMiB - 1, 1, 16 * k_cubMiB + 1 },
		{ 20 * k_cubMiB, 4 * k_cubMiB, 2, 20 * k_cubMiB },
		{ 4400 * k_cubMiB, 3000 * k_cubMiB, 1, 1008 * k_cubMiB },
	};
	for ( const auto &test : k_rgCases )
	{
		const CTempDir folder;
		WriteWholeFile( folder.Path( "Disk_1/other/data" ), "" );
		// Sets the length without writing the data, which matters for the row with 3000 MiB.
		fs::resize_file( folder.Path( "Disk_1/other/data" ), test.m_cubOnFirstDisk );
		CDiskSet diskSet( folder.Path().c_str(), test.m_cubDisk );
		// Has to come before GetCurrentDisk(), since this call makes the choice.
		EXPECT_EQ( diskSet.ChooseDiskForPart(), test.m_cubAllowance );
		EXPECT_EQ( diskSet.GetCurrentDisk(), test.m_nChosen );
	}
}

TEST( DiskSet, TheDescriptionKeepsOtherAppsAndReplacesItsOwnParts )
{
	const CTempDir folder;
	// Every build uses a new CDiskSet, so whatever survives from an earlier one was read back from
	// the folder. Part sizes are 100 times the number of parts, which tells later which build an
	// entry came from.
	auto fnBuild = [&]( AppId_t nAppID, GID_t gidManifest, uint32 cParts ) {
		CDiskSet diskSet( folder.Path().c_str(), k_cubMiB );
		for ( uint32 nPart = 1; nPart <= cParts; nPart++ )
			diskSet.AddPart( nAppID + 1, nPart, 100 * cParts );
		CDiskSet::Contents_t contents;
		contents.m_strName = "The \"Game\"";
		contents.m_nAppID = nAppID;
		contents.m_vecDepots.AddToTail( { nAppID + 1, gidManifest } );
		EXPECT_TRUE( diskSet.BWriteDescription( contents ) );
	};
	fnBuild( 10, 5, 2 );
	// Above the largest signed 64-bit number, so a manifest id written as signed would come out
	// negative.
	fnBuild( 20, 0xFEDCBA9876543210, 3 );
	// Replaces the first build of app 10: part 1 shrinks from 200 to 100, part 2 disappears and
	// the manifest changes from 5 to 6. The entries of app 20 have to stay as they were.
	fnBuild( 10, 6, 1 );

	const std::string strDisk = folder.Path( "Disk_1" );
	EXPECT_EQ( Described( strDisk, { "name" } ), "The \"Game\"" );
	EXPECT_EQ( Described( strDisk, { "apps/0", "apps/1", "apps/2", "depots/0", "depots/1" } ), "10 20 - 11 21" );
	EXPECT_EQ( Described( strDisk, { "manifests/11", "manifests/21" } ), "6 18364758544493064720" );
	EXPECT_EQ( Described( strDisk, { "chunkstores/11/1", "chunkstores/11/2", "chunkstores/21/3" } ), "100 - 300" );
}
