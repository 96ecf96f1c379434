// From a studio's folder to the service and back: configurations, builds, local content servers, chunk stores.

#include "clientdll/content/builder/depotbuilder.h"

#include "clientdll/content/builder/depotbuilder.build.h"
#include "tests/clientdll/builder/builderworld.h"
#include "tests/support/machine.h"
#include "tests/support/trialsize.h"

#include <fstream>
#include <sstream>
#include <sys/stat.h>

namespace fs = std::filesystem;

// A wildcard's star and question mark become ".*" and ".", and characters with a meaning in a
// regex are escaped. Of the two opening braces only the one before a digit is escaped, since it
// would start a repeat count.
TEST( DepotConfig, WildcardsAndAttributeWords )
{
	const std::pair< const char *, const char * > k_rgWildcards[] = { { "a*b?.txt", R"(a.*b.\.txt)" },
		{ "x(1)+[y]", R"(x\(1\)\+\[y])" }, { "^$|\\", R"(\^\$\|\\)" }, { "game{2}{x}", R"(game\{2}{x})" }, { "", "" } };
	char rgchRegex[32];
	for ( const auto &[pchWildcard, pchRegex] : k_rgWildcards )
	{
		ConvertWildcardStringToRegexString( pchWildcard, rgchRegex, sizeof( rgchRegex ) );
		EXPECT_STREQ( rgchRegex, pchRegex );
	}
	// Four bytes hold three characters and the final null. The second star needs two more
	// characters, so it is dropped whole: half of it would leave ".*.", which demands at least one
	// character.
	ConvertWildcardStringToRegexString( "**", rgchRegex, 4 );
	EXPECT_STREQ( rgchRegex, ".*" );

	// Case does not matter, but a space does: " hidden" is an unknown word and adds nothing, which
	// leaves 0x08 for "readonly". In 0x27, "executable" is 0x20 and the three other known words
	// make up 0x07.
	const std::pair< const char *, uint32 > k_rgAttributes[] = { { "", 0 }, { "ReadOnly,HIDDEN", 0x18 },
		{ "readonly, hidden", 0x08 }, { "userconfig,x,versionedconfig,encrypted,executable", 0x27 }, { "unhidden", 0 } };
	for ( const auto &[pchWords, unFlags] : k_rgAttributes )
		EXPECT_EQ( CDepotBuilder::ParseFileAttributes( pchWords ), unFlags ) << pchWords;
}

class DepotBuilder : public CBuilderTest
{
protected:
	// The names that a configuration puts into the depot, each with its flags in hex: "bin\a:20 bin\x:40".
	std::string Listing( const std::string &strEntries )
	{
		// A failed build gives its log instead of a listing, so the same method serves the tests
		// that look for an error message.
		const Built_t built = m_studio.Build( k_EDepotBuildFlagListFilesOnly, "", 0, strEntries );
		if ( !built.BCompleted() )
			return built.m_strLog;

		std::istringstream lines( ReadWholeFile( "out/11_preview.manifest.txt" ) );
		std::string strListing;
		for ( std::string strLine; getline( lines, strLine ); )
		{
			std::string strSize, strChunks, strDigest, strFlags, strName;
			// Only lines with five fields and an all-zero digest count as entries, which skips the
			// header. The digests are zero because a build that only lists does not hash the
			// files. A name with a space would be cut at the space.
			if ( std::istringstream( strLine ) >> strSize >> strChunks >> strDigest >> strFlags >> strName &&
				strDigest == std::string( 40, '0' ) )
				strListing += ( strListing.empty() ? "" : " " ) + strName + ':' + strFlags;
		}
		return strListing;
	}

	static std::string Mapping( const std::string &strLocal, const std::string &strDepot, bool bRecursive = false )
	{
		return R"("FileMapping" { "LocalPath" ")" + strLocal + R"(" "DepotPath" ")" + strDepot +
			( bRecursive ? R"(" "Recursive" "true" })" : "\" }" );
	}

	static std::string Exclusion( const std::string &strPath ) { return R"("FileExclusion" ")" + strPath + '"'; }

	// Builds m_tree, and lets the user download it and have its key.
	std::string BuildAndLicense()
	{
		WriteTree( "content", m_tree );
		const std::string strManifest = std::to_string( m_studio.Build().m_gidManifest );
		Service( "package 50 apps={ 10 } depots={ 11 }" );
		Service( "licence alice 50" );
		return "out/11_" + strManifest + ".manifest";
	}

	// Lets the service publish a file "a" with these options, and recreates that depot in the folder "copy".
	bool BRecreatesPublished( const std::string &strOptions )
	{
		// The manifest and the store come from the service and not from a build, so the options
		// can give them names and sizes that do not fit the content.
		WriteWholeFile( "source/a", "text" );
		const std::string strManifest = Service( "publish 10 " + HomePath( "source" ) + " owner=alice " + strOptions );
		Service( "save-manifest " + strManifest + ' ' + HomePath( "m.manifest" ) );
		Service( "save-chunk-store " + strManifest + ' ' + HomePath( "store.csd" ) );
		return m_studio.BCompletes( m_studio->ReconstructDepotFromManifestAndChunks( "m.manifest", "store.csd", "copy", 10 ) );
	}

	static void Install()
	{
		// An existing folder is no error, so a second call updates the game that the first one has
		// installed.
		fs::create_directory( "game" );
		fs::create_directory( "player" );
		for ( const char *pchFile : { "tavok.cfg", "tavok_dev.cfg" } )
			fs::copy( pchFile, "player", fs::copy_options::skip_existing );
		// The installer is a process of its own. Its home is the "player" folder, so what it keeps
		// there is still present at the next call.
		const CommandResult_t run = RunCommand( "cd player && HOME=$PWD exec timeout 300 " + BuiltPath( "tavokcmd" ) +
			" -command update -game 10 -dir " + HomePath( "game" ) + " 2>&1" );
		EXPECT_EQ( run.m_nExitCode, 0 ) << run.m_strOutput;
	}

	static constexpr const char *k_pchStore = "out/11_depotcache_0.csd";

	// Some chunks occur twice: inside one file, and in two files.
	Tree_t m_tree = {
		{ "bin/server", RandomBytes( 3 * k_cubChunk + 1, 1 ) },
		{ "Maps/big one.map", RandomBytes( 10 * k_cubChunk, 2 ) },
		{ "Maps/copy.map", RandomBytes( 2 * k_cubChunk, 2 ) },
		{ "empty", "" },
		{ "nothing/", "" },
		{ "zeros", std::string( 5 * k_cubChunk, '\0' ) },
	};
	// The server has 3 full chunks and one of a single byte, the big map 10, its copy 2 and the
	// zeros 5, which makes 21. The copy repeats two chunks of the big map and the zeros are one
	// chunk five times, so 4 + 10 + 1 = 15 are distinct.
	static constexpr uint32 k_cChunks = 21;
	static constexpr int k_cDistinctChunks = 15;
};

// TAVOK_DEPOT_MB=300 gives the full size.
TEST_F( DepotBuilder, TheInstallerGetsWhatWasBuiltAndAnInsertionTravelsAlone )
{
	Service( "set upload-chunk-size=1048576" );
	std::string &strBig = m_tree["Maps/huge.map"] = RandomBytes( size_t( FromEnvironment( "TAVOK_DEPOT_MB", 10 ) ) << 20, 3 );
	m_tree["Maps/twin.map"] = m_tree["Maps/big one.map"];

	// The studio's tool is a process of its own.
	auto BuildAndSetLive = [&] {
		WriteTree( "content", m_tree );
		RunHostProcess( [] {
			CClient tool = CClient::Attach();
			const CStudio studio( tool );
			// The order matters: the build ID can be read once the registration has completed, the
			// build is then made under that ID, and finishing the app build comes last.
			const HDepotBuild hRegister = studio->RegisterAppBuild( 10, false, "nightly" );
			ASSERT_TRUE( studio.BCompletes( hRegister ) );
			const uint32 unBuildID = studio->GetRegisteredBuildID( hRegister );
			// The attribute has to survive the whole way to the player, where the installed server
			// is checked for its execute permission.
			const Built_t built = studio.Build( k_EDepotBuildFlagMakePublic, "", unBuildID,
				std::string( CStudio::k_pchEverything ) +
					R"("FileProperties" { "LocalPath" "bin/*" "Attributes" "executable" })" );
			ASSERT_TRUE( built.BCompleted() ) << built.m_strLog;
			EXPECT_TRUE( studio.BCompletes( studio->FinishAppBuild( 10, unBuildID, "", true, 0 ) ) );
		} );
	};

	BuildAndSetLive();
	EXPECT_EQ( Service( "app-build 1 description" ), "nightly" );
	EXPECT_EQ( Service( "field ClientMDSUploadManifestRequest 0 4" ), "1" );
	Install();
	EXPECT_TRUE( HasTree( "game", m_tree ) );
	EXPECT_EQ( access( "game/bin/server", X_OK ), 0 );

	// Ten bytes at the front move all the old chunks of the huge map by ten. A fixed grid would
	// make each of them new, but the finder meets them at their new offsets, so only the ten
	// inserted bytes are uploaded, as one chunk.
	const int64 cUploaded = Counter( "uploaded-chunks" );
	strBig.insert( 0, "0123456789" );
	m_tree.erase( "zeros" );
	fs::remove( "content/zeros" );
	BuildAndSetLive();
	EXPECT_EQ( Counter( "uploaded-chunks" ), cUploaded + 1 );
	EXPECT_THAT( m_studio.ReadLog(), HasSubstr( R"(]: Changed: ".\Maps\huge.map" )" ) );
	// The size is that of five chunks: 5 * 4096 = 20480 bytes, or 20 kB.
	EXPECT_THAT( m_studio.ReadLog(), HasSubstr( "]: Removed: .\\zeros (20 kB)\n" ) );
	EXPECT_THAT( m_studio.ReadLog(), HasSubstr( "Summary: 0 files added, 1 files changed, 1 files removed" ) );

	// Clears what the service has recorded, so the chunk count below covers the second
	// installation alone. That one also has to delete the removed file, or the trees would differ.
	Service( "forget" );
	Install();
	EXPECT_TRUE( HasTree( "game", m_tree ) );
	EXPECT_EQ( Service( "http-count /depot/*/chunk/*" ), "1" );
	WaitForService( "get upload-open", "0" );
}

// The first mapping names the server ".\bin\server", and the second "bin\server".
TEST_F( DepotBuilder, AFileThatTwoMappingsNameDifferentlyIsPublishedOnce )
{
	const std::string strMappings = CStudio::k_pchEverything + Mapping( "bin/*", "bin" );
	for ( const char *pchVersion : { "1", "2" } )
	{
		// The second round has a baseline to compare with and a game to update, so both names of
		// the server must lead to the same file there too.
		m_tree["bin/server"] = pchVersion;
		WriteTree( "content", m_tree );
		const Built_t built = m_studio.Build( 0, "", 0, strMappings );
		ASSERT_TRUE( built.BCompleted() ) << built.m_strLog;
		Service( "set-live 10 " + std::to_string( built.m_gidManifest ) );
		Install();
		EXPECT_TRUE( HasTree( "game", m_tree ) );
	}

	WriteWholeFile( "content/linux/server", "another server" );
	// Here two different local files claim the name bin\server. That is an error, while one file
	// reached through two mappings is not.
	EXPECT_THAT( m_studio.Build( 0, "", 0, strMappings + Mapping( "linux/*", "bin" ) ).m_strLog,
		HasSubstr( "Error! Colliding file mapping of \"" + HomePath( "content/bin/server" ) + "\" and \"" +
			HomePath( "content/linux/server" ) + "\"." ) );
}

TEST_F( DepotBuilder, ReportsBaselineReuseAndPreviews )
{
	WriteTree( "content", m_tree );
	Service( "set upload-zip-bits=1 upload-piece=100 upload-heartbeats=3" );
	const Built_t first = m_studio.Build();
	ASSERT_TRUE( first.BCompleted() ) << first.m_strLog;
	EXPECT_EQ( std::tuple( first.m_cChunks, first.m_cMatched, first.m_gidBaseline, first.m_bReused ),
		std::tuple( k_cChunks, 0u, GID_t( 0 ), false ) );
	// The chunk count of the build includes repeats, but a repeated chunk is uploaded once: 15 of
	// the 21.
	EXPECT_EQ( Counter( "uploaded-chunks" ), k_cDistinctChunks );
	EXPECT_THAT( first.m_strLog, HasSubstr( R"(]: Added  : ".\nothing" 0 kB ,Flags: 64)" ) );
	const std::string strManifest = std::to_string( first.m_gidManifest );
	EXPECT_EQ( Service( "manifests 11" ), strManifest );
	EXPECT_THAT( ReadWholeFile( "out/11_" + strManifest + ".manifest.txt" ), HasSubstr( "big one.map" ) );

	// Nothing has changed, so all 21 chunks match the first manifest, which is the baseline and is
	// also handed out again as the result.
	const Built_t second = m_studio.Build();
	EXPECT_EQ( std::tuple( second.m_cMatched, second.m_gidBaseline, second.m_gidManifest, second.m_bReused ),
		std::tuple( k_cChunks, first.m_gidManifest, first.m_gidManifest, true ) );
	EXPECT_THAT( second.m_strLog, HasSubstr( "Success! Previous manifest (" + strManifest + ") reused" ) );
	EXPECT_THAT( second.m_strLog, Not( HasSubstr( "no baseline" ) ) );  // the first build's log is gone

	// Without a baseline even unchanged content matches nothing, and the build still completes.
	const Built_t fresh = m_studio.Build( k_EDepotBuildFlagNoBaseline );
	EXPECT_EQ( std::tuple( fresh.BCompleted(), fresh.m_cMatched, fresh.m_gidBaseline ), std::tuple( true, 0u, GID_t( 0 ) ) );

	// New bytes between known chunks.
	WriteWholeFile( "content/Maps/big one.map", m_tree["Maps/big one.map"].insert( 2 * k_cubChunk, "new" ) );
	// With the folder gone, whatever is in it later was written by the previews. The service
	// forgets its messages for the same reason: a manifest request counted below could only come
	// from a preview.
	fs::remove_all( "out" );
	Service( "forget" );
	const Built_t preview = m_studio.Build( k_EDepotBuildFlagPreview );
	EXPECT_TRUE( preview.BCompleted() );
	// The three bytes are inserted at a chunk boundary, so they form the one new chunk and leave
	// the 15 distinct old ones whole.
	EXPECT_THAT( preview.m_strLog, HasSubstr( "Found 1 new chunks (15 old ones existed) for depot 11" ) );
	EXPECT_TRUE( m_studio.Build( k_EDepotBuildFlagPreview, "served" ).BCompleted() );
	EXPECT_EQ( ReadTree( "out" ).size(), 2u );  // the log and the summary
	EXPECT_FALSE( fs::exists( "served" ) );
	EXPECT_EQ( Service( "count ClientMDSUploadManifestRequest" ), "0" );
}

TEST_F( DepotBuilder, ListsWhatTheConfigurationNames )
{
	WriteTree( "content",
		{ { "a.dll", "1" }, { "a.pdb", "22" }, { "x/b.dll", "3" }, { "x/b.pdb", "4" }, { "y/c.txt", "5" }, { "g{2}/d", "6" },
			{ "one/same", "" }, { "two/same", "" }, { "two/B.DLL", "7" } } );
	const std::string strDlls = Mapping( "*.dll", "bin", true );
	// A recursive mapping lists the folders it passes even if no file in them matches, as
	// "bin\y:40" shows. Excluding three folders keeps the expected listings short.
	const std::string strFewFolders = Exclusion( "one" ) + Exclusion( "t?o" ) + Exclusion( "g{2}" );
	const std::pair< std::string, std::string > k_rgCases[] = {
		{ Mapping( "*", "d" ), R"(d\a.dll:0 d\a.pdb:0)" },
		{ Mapping( "x\\*.pdb", "d//e" ) + Mapping( "missing/*", "d" ), R"(d\e\b.pdb:0)" },
		{ Mapping( "g{2}/*", "d" ), R"(d\d:0)" },
		{ strDlls + strFewFolders, R"(bin\a.dll:0 bin\x:40 bin\x\b.dll:0 bin\y:40)" },
		{ strDlls + strFewFolders + Exclusion( "x/*" ) + Exclusion( "./y" ), R"(bin\a.dll:0 bin\x:40)" },
		{ Mapping( "x/*", "d" ) + Exclusion( "*.pdb" ), R"(d\b.dll:0)" },
		{ Mapping( "a.dll", "d" ) + Mapping( "*.dll", "d" ), R"(d\a.dll:0)" },
		{ Mapping( "one/*", "d" ) + Mapping( "two/same", "d" ), R"(d\same:0)" },
		{ Mapping( "*.dll", "." ) + Mapping( "x/*", "x" ) + Mapping( "x/b.*", "./X" ), R"(.\a.dll:0 x\b.dll:0 x\b.pdb:0)" },
		{ Mapping( "a.*", "d" ) + R"("fileproperties" { "LocalPath" "a.*" "Attributes" "hidden" } "FileProperties" { }
			"FileProperties" { "LocalPath" "*.dll" "Attributes" "executable" } "FileProperties" { "LocalPath" "*" })",
			R"(d\a.dll:30 d\a.pdb:10)" },
	};
	for ( const auto &[strEntries, strListing] : k_rgCases )
		EXPECT_EQ( Listing( strEntries ), strListing ) << strEntries;

	// The names d\b.dll and d\B.DLL collide, because depot names are compared without regard to
	// case.
	EXPECT_THAT( Listing( Mapping( "x/*", "d" ) + Mapping( "two/*", "d" ) ), HasSubstr( "Error! Colliding file mapping of" ) );
	EXPECT_THAT( Listing( Mapping( "*", "" ) ), HasSubstr( "ERROR! Invalid or duplicate file name \\a.dll" ) );
	EXPECT_THAT( Listing( Mapping( "x/", "d" ) ), HasSubstr( "ERROR! Failed building filelist for build group." ) );
	// None of the listings above has needed a connection to the service for uploads.
	EXPECT_EQ( Counter( "upload-connections" ), 0 );

	// Links are followed, but not in a circle. A pipe becomes an empty file, and is never opened.
	fs::create_directory_symlink( "../x", "content/y/link" );
	fs::create_directory_symlink( "..", "content/y/up" );
	// The link "up" leads to the content folder, which contains "y" and so the link itself. It is
	// listed as a folder but not entered.
	EXPECT_EQ( Listing( Mapping( "y/*.dll", "d", true ) ), R"(d\link:40 d\link\b.dll:0 d\up:40)" );
	ASSERT_EQ( mkfifo( "content/pipe", 0600 ), 0 );
	// Opening a pipe for reading blocks until somebody writes to it, so a build that tried would
	// not complete.
	EXPECT_TRUE( m_studio.Build().BCompleted() );
}

TEST_F( DepotBuilder, ABuildInTheFolderOfItsContentLeavesItsOwnFilesOut )
{
	WriteTree( "content", m_tree );
	// The output goes beside the configuration, so the log and the chunk store land inside the
	// content. If the second build took them for content, it would see a change and could not
	// reuse the manifest.
	WriteWholeFile( "content/depot.vdf", std::string( R"("DepotBuild" { "DepotID" "11" )" ) + CStudio::k_pchEverything + " }" );
	for ( bool bAgain : { false, true } )
	{
		const HDepotBuild hBuild = m_studio->InitializeDepotBuildForConfigFile( "content/depot.vdf", "", "" );
		ASSERT_TRUE( m_studio->StartBuild( hBuild, EDepotBuildFlags( 0 ), "", 0 ) );
		EXPECT_TRUE( m_studio.BCompletes( hBuild ) ) << ReadWholeFile( "content/depot_build_11.log" );

		GID_t gidBaseline, gidManifest;
		bool bReused;
		EXPECT_TRUE( m_studio->GetManifestGIDs( hBuild, &gidBaseline, &gidManifest, &bReused ) );
		EXPECT_EQ( bReused, bAgain );
		m_studio->CloseDepotBuildHandle( hBuild );
	}
}

TEST_F( DepotBuilder, AnUnreadableFolderFailsTheListing )
{
	SKIP_IF_EMULATED( "seteuid signals every thread, and qemu then mixes up their thread-local storage" );
	WriteTree( "content", { { "a", "1" }, { "locked/b", "2" } } );
	fs::create_directory( "out" );
	// The user "nobody" must be able to pass through the folders on the way to the content, and to
	// write into "out".
	for ( const char *pchPath : { "..", ".", "content", "out" } )
		fs::permissions( pchPath, fs::perms::all );

	// No folder is locked to root, so the build runs as "nobody".
	auto LogOfListing = [&]( const std::string &strEntries ) {
		const HDepotBuild hBuild = m_studio.Initialize( strEntries );
		// The handle is made, and the log read, under the user's own ID. The wait for the build
		// has to stay inside the switch, or the folder could still be read as root. A user other
		// than root keeps its ID, since the lock works on it anyway.
		const uid_t uid = geteuid();
		EXPECT_EQ( seteuid( uid == 0 ? 65534 : uid ), 0 );
		m_studio->StartBuild( hBuild, k_EDepotBuildFlagListFilesOnly, "", 0 );
		m_studio.BCompletes( hBuild );
		EXPECT_EQ( seteuid( uid ), 0 );
		return m_studio.Finish( hBuild ).m_strLog;
	};

	// With 0444 the names can be listed, but not the sizes.
	for ( int nMode : { 0, 0444 } )
	{
		fs::permissions( "content/locked", fs::perms( nMode ) );
		EXPECT_THAT( LogOfListing( CStudio::k_pchEverything ),
			testing::AllOf( HasSubstr( "Failed to read folder \"" + HomePath( "content/locked" ) + "\": Permission denied." ),
				HasSubstr( "ERROR! Failed building filelist" ) ) );
	}
	// The folder is still locked here. An excluded folder is not read, so it causes no error and
	// only "a" is left.
	EXPECT_THAT( LogOfListing( CStudio::k_pchEverything + Exclusion( "locked" ) ), HasSubstr( "Summary: 1 files added" ) );
	// Without this, a user other than root could not delete the folder's content afterwards.
	fs::permissions( "content/locked", fs::perms::owner_all );
}

TEST_F( DepotBuilder, LogsAtMostAThousandChangesOfAKind )
{
	// The names all have four digits, so their order as text is also their order as numbers.
	// Exactly 1000 files are still logged in full, and "2000" is then the one that falls off the
	// end.
	for ( int i = 1000; i < 2000; i++ )
		WriteWholeFile( "content/" + std::to_string( i ), "" );
	EXPECT_THAT( m_studio.Build( k_EDepotBuildFlagListFilesOnly ).m_strLog, Not( HasSubstr( "not all" ) ) );

	WriteWholeFile( "content/2000", "" );
	const std::string strLog = m_studio.Build( k_EDepotBuildFlagListFilesOnly ).m_strLog;
	EXPECT_THAT( strLog, HasSubstr( R"(Added  : ".\1999")" ) );
	EXPECT_THAT( strLog, Not( HasSubstr( R"(Added  : ".\2000")" ) ) );
	EXPECT_THAT( strLog, HasSubstr( "... not all added files listed above (1000/1001)" ) );
}

TEST_F( DepotBuilder, RefusesABadConfiguration )
{
	// A path of this length is refused with the same message as a missing one, instead of being
	// cut to a shorter path that names something else.
	const std::string strTooLong( 2048, 'x' );
	const std::pair< std::string, const char * > k_rgCases[] = {
		{ R"("FileMapping" { "DepotPath" "." })", "Invalid FileMapping for depot 11, LocalPath not set." },
		{ R"("FileMapping" { "LocalPath" "*" })", "Invalid FileMapping for depot 11, DepotPath not set." },
		{ Mapping( strTooLong, "." ), "Invalid FileMapping for depot 11, LocalPath not set." },
		{ Exclusion( "a" ), "Invalid FileExclusion for depot 11, LocalPath not set." },
		{ Exclusion( strTooLong ), "Invalid FileExclusion for depot 11, LocalPath not set." },
	};
	for ( const auto &[strEntries, pchLine] : k_rgCases )
	{
		// A handle of 0 means failure. The reason is in the log, which is written although there
		// is no build.
		EXPECT_EQ( m_studio.Initialize( strEntries ), 0u ) << strEntries;
		EXPECT_THAT( m_studio.ReadLog(), HasSubstr( pchLine ) );
	}
	{
		// What the lost quote hides could be the exclusion of the source code.
		CSpewCapture spew;
		EXPECT_EQ( m_studio.Initialize( CStudio::k_pchEverything + std::string( R"( "FileExclusion" "*.pdb)" ) ), 0u );
		EXPECT_THAT( m_studio.ReadLog(), HasSubstr( "ERROR! KeyValues Error" ) );
		EXPECT_THAT( spew.Take(), HasSubstr( "Error while parsing text" ) );
	}
	EXPECT_EQ( CStudio( m_ui, 0 ).Initialize(), 0u );
	EXPECT_EQ( m_studio->InitializeDepotBuildForConfigFile( "missing.vdf", "", "" ), 0u );

	// The caller's content root wins, and the output goes beside the configuration.
	WriteWholeFile( "scripts/12.vdf", R"("x" { "DepotID" "12" "ContentRoot" "own" })" );
	// The outermost block may have another name than "DepotBuild": here it is "x".
	EXPECT_NE( m_studio->InitializeDepotBuildForConfigFile( "scripts/12.vdf", "other", "" ), 0u );
	EXPECT_THAT(
		ReadWholeFile( "scripts/depot_build_12.log" ), HasSubstr( "content root is \"" + HomePath( "other" ) + "\"\n" ) );
}

TEST_F( DepotBuilder, HandlesKnowTheirKindAndClosingOneStopsNothing )
{
	WriteTree( "content", m_tree );
	// The answer is held back, so the registration is certainly still running while its status is
	// checked. When it is released, it reports a failure.
	Service( "once ClientMDSRegisterAppBuild hold; reply ClientMDSRegisterAppBuildResponse 1=15" );
	const HDepotBuild hRegister = m_studio->RegisterAppBuild( 10, false, "" );
	const HDepotBuild hBuild = m_studio.Initialize();
	// Registrations and builds draw their handles from one sequence, so a handle's number does not
	// tell its kind. The calls have to check it, as the two refusals below show.
	EXPECT_EQ( std::pair( hRegister, hBuild ), std::pair( 1u, 2u ) );
	EXPECT_EQ( m_studio.StatusOf( hRegister ), k_EDepotBuildStatusUploading );
	EXPECT_EQ( m_studio.StatusOf( hBuild ), k_EDepotBuildStatusInitialized );
	EXPECT_EQ( m_studio.Initialize(), 0u );  // one build of a depot at a time

	uint32 cChunks, cMatched;
	EXPECT_FALSE( m_studio->StartBuild( hRegister, EDepotBuildFlags( 0 ), "", 0 ) );
	EXPECT_FALSE( m_studio->BGetChunkCounts( hRegister, &cChunks, &cMatched ) );
	WaitForMessages( "ClientMDSRegisterAppBuild" );
	Service( "release ClientMDSRegisterAppBuild" );
	EXPECT_FALSE( m_studio.BCompletes( hRegister ) );
	EXPECT_EQ( m_studio->GetRegisteredBuildID( hRegister ), 0u );

	// A build goes on without its handle.
	Service( "once ClientMDSInitDepotBuildRequest hold; usual" );
	// The held answer keeps the build from ending early, so it is running both when it is started
	// again and when its handle is closed.
	EXPECT_TRUE( m_studio->StartBuild( hBuild, EDepotBuildFlags( 0 ), "", 0 ) );
	{
		CSpewCapture spew;
		EXPECT_FALSE( m_studio->StartBuild( hBuild, k_EDepotBuildFlagPreview, "", 0 ) );
		EXPECT_THAT( spew.Take(), HasSubstr( "already started" ) );
	}
	EXPECT_TRUE( m_studio->CloseDepotBuildHandle( hBuild ) );
	EXPECT_FALSE( m_studio->CloseDepotBuildHandle( hBuild ) );
	EXPECT_EQ( m_studio.StatusOf( hBuild ), k_EDepotBuildStatusInvalid );
	WaitForMessages( "ClientMDSInitDepotBuildRequest" );
	Service( "release ClientMDSInitDepotBuildRequest" );
	// The handle is gone and can no longer be asked for a status, so the log is the only sign that
	// the build has succeeded.
	WaitUntil( [&] { return m_studio.ReadLog().find( "Success! New manifest" ) != std::string::npos; } );
}

TEST_F( DepotBuilder, AFileThatChangesItsSizeOrGoesFailsTheBuild )
{
	// The first round shortens the file and the second removes it. Only the removal has a system
	// error to add to the message.
	for ( const std::string strReason : { "", ": No such file or directory" } )
	{
		CSpewCapture spew;
		Service( "forget" );
		WriteTree( "content", m_tree );
		// The request is sent after the files have been listed and before they are cut into
		// chunks. Holding its answer gives a moment in which the listed size of "zeros", 20480
		// bytes, can be made wrong.
		Service( "once ClientMDSInitDepotBuildRequest hold; usual" );
		const HDepotBuild hBuild = m_studio.Start();
		WaitForMessages( "ClientMDSInitDepotBuildRequest" );
		if ( strReason.empty() )
			fs::resize_file( "content/zeros", 7 );
		else
			fs::remove( "content/zeros" );
		Service( "release ClientMDSInitDepotBuildRequest" );
		EXPECT_THAT( m_studio.Finish( hBuild ).m_strLog,
			HasSubstr( "ERROR! Failed to find all chunks for " + HomePath( "content/zeros" ) + strReason + "\n" ) );
		EXPECT_EQ( spew.Take().find( "BGetFileSHA" ) != std::string::npos, !strReason.empty() );
		// The failure comes before the manifest is sent, so the service learns nothing of a
		// half-read version.
		EXPECT_EQ( Service( "count ClientMDSUploadManifestRequest" ), "0" );
	}
}

TEST_F( DepotBuilder, LaysOutALocalContentServer )
{
	WriteTree( "content", m_tree );
	const Built_t first = m_studio.Build( 0, "served" );
	ASSERT_TRUE( first.BCompleted() ) << first.m_strLog;
	// The folder has one file for each distinct chunk, so 15 and not 21.
	EXPECT_THAT( first.m_strLog, HasSubstr( "15 files checked, 15 files updated" ) );
	EXPECT_EQ( Service( "field ClientMDSUploadDepotChunks 0 3" ), "1" );
	EXPECT_EQ( Service( "field ClientMDSUploadDepotChunks 0 2[0].4" ), "absent" );

	// Known chunks are stored again if the store has gone, and a file of the wrong size is replaced.
	const Tree_t served = ReadTree( "served/depot/11/chunk" );
	fs::resize_file( "served/depot/11/chunk/" + served.begin()->first, 5 );
	// The baseline still knows the chunks, but their data went with the store. The build has to
	// make them again in order to replace the shortened file.
	fs::remove_all( "out" );
	EXPECT_THAT( m_studio.Build( 0, "served" ).m_strLog, HasSubstr( "15 files checked, 1 files updated" ) );

	// The service's own folder is a static web server's view of a depot. With these files in it, the installer succeeds.
	const std::string strManifest = std::to_string( first.m_gidManifest );
	EXPECT_EQ( ReadWholeFile( "served/depot/11/manifest/" + strManifest + "/5" ),
		ReadWholeFile( "out/11_" + strManifest + ".manifest" ) );
	fs::create_directories( GetService().Path( "depot" ) );
	fs::copy( "served/depot", GetService().Path( "depot" ), fs::copy_options::recursive | fs::copy_options::overwrite_existing );
	Service( "set-live 10 " + strManifest );
	Install();
	EXPECT_TRUE( HasTree( "game", m_tree ) );

	WriteWholeFile( "blocked", "a file where the folder should be" );
	// A build that has been asked for a local content server fails if it cannot write one.
	EXPECT_THAT( m_studio.Build( 0, "blocked" ).m_strLog, HasSubstr( "ERROR! Failed writing chunks to local CS." ) );
}

TEST_F( DepotBuilder, VerifiesAChunkStoreAndRecreatesTheFiles )
{
	const std::string strManifest = BuildAndLicense();
	auto BRecreates = [&]( const char *pchFolder ) {
		return m_studio.BCompletes(
			m_studio->ReconstructDepotFromManifestAndChunks( strManifest.c_str(), k_pchStore, pchFolder, 10 ) );
	};
	EXPECT_TRUE( m_studio.BCompletes( m_studio->VerifyChunkStore( 10, 11, k_pchStore ) ) );

	// Two at once do not take each other's downloads.
	const HDepotBuild hOther = m_studio->ReconstructDepotFromManifestAndChunks( strManifest.c_str(), k_pchStore, "other", 10 );
	EXPECT_TRUE( BRecreates( "copy" ) );
	EXPECT_TRUE( m_studio.BCompletes( hOther ) );
	EXPECT_TRUE( HasTree( "copy", m_tree ) );
	EXPECT_TRUE( HasTree( "other", m_tree ) );

	// The last chunk is cut off. Which one that is depends on the threads that have compressed the chunks.
	CSpewCapture spew;
	const std::string strStore = ReadWholeFile( k_pchStore );
	// One missing byte is enough to make the chunk at the end of the store unreadable.
	fs::resize_file( k_pchStore, strStore.size() - 1 );
	EXPECT_FALSE( BRecreates( "cut" ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Chunk missing for file" ) );

	// The index also gives two chunks each other's digest.
	std::string strIndex = ReadWholeFile( "out/11_depotcache_0.csm" );
	// The digests are 20 bytes long. The first lies at 16 to 35 and the second at 52 to 71, so the
	// entries are 36 bytes apart.
	std::swap_ranges( &strIndex[16], &strIndex[36], &strIndex[52] );
	WriteWholeFile( "out/11_depotcache_0.csm", strIndex );
	EXPECT_FALSE( m_studio.BCompletes( m_studio->VerifyChunkStore( 10, 11, k_pchStore ) ) );
	// The check does not stop at the first bad chunk: it reports both swapped entries and then the
	// one that was cut off, since the store is still short.
	EXPECT_THAT( spew.Take(),
		testing::ContainsRegex(
			"SHA mismatch for chunk .*entry 0 of 15.*entry 1 of 15.*Failed to read chunk .*entry 14 of 15" ) );

	// A file ends at its first bad chunk, and that could be the one that is cut off.
	WriteWholeFile( k_pchStore, strStore );
	EXPECT_FALSE( BRecreates( "damaged" ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Chunk mismatch for file" ) );
	// No wrong bytes are written: what is there of a file is the beginning of the right content.
	// The entries all exist, even those whose chunks are bad.
	for ( const auto &[strName, strContent] : ReadTree( "damaged" ) )
		EXPECT_TRUE( m_tree.at( strName ).starts_with( strContent ) ) << strName;
	EXPECT_EQ( ReadTree( "damaged" ).size(), m_tree.size() );

	EXPECT_FALSE( m_studio.BCompletes( m_studio->VerifyChunkStore( 10, 12, k_pchStore ) ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Failed to open chunk store" ) );
}

TEST_F( DepotBuilder, AServedNameCannotLeaveTheFolder )
{
	CSpewCapture spew;
	EXPECT_FALSE( BRecreatesPublished( R"(rename={ "a"="..\\escaped" })" ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Failed to decrypt filenames" ) );
	// From the folder "copy" the name would lead to "escaped" in the folder of the test.
	EXPECT_FALSE( fs::exists( "escaped" ) );
}

TEST_F( DepotBuilder, AFileThatItsChunksDoNotCoverFailsTheReconstruction )
{
	CSpewCapture spew;
	// The text has 4 bytes, so a size of 4 is the true one and shows that the option alone does no
	// harm. With 5, the last byte belongs to no chunk.
	EXPECT_TRUE( BRecreatesPublished( R"(resize={ "a"=4 })" ) );
	EXPECT_FALSE( BRecreatesPublished( R"(resize={ "a"=5 })" ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Chunk missing for file" ) );
}

TEST_F( DepotBuilder, ADamagedStoreIsNotUploadedButDeleted )
{
	WriteTree( "content", m_tree );
	// The manifest is refused after the store has been written and before any chunk is sent. That
	// leaves a store for the next build to find.
	Service( "amend ClientMDSUploadManifestResponse 1=25" );
	EXPECT_FALSE( m_studio.Build().BCompleted() );
	Service( "amend ClientMDSUploadManifestResponse" );
	// The size stays the same and the index is untouched, so only reading the chunks can reveal
	// the damage.
	WriteWholeFile( k_pchStore, std::string( fs::file_size( k_pchStore ), 'x' ) );

	EXPECT_FALSE( m_studio.Build().BCompleted() );
	EXPECT_EQ( Service( "count ClientMDSUploadDepotChunks" ), "0" );
	EXPECT_FALSE( fs::exists( k_pchStore ) );
	// With the bad store deleted, the next build makes a new one and completes without help.
	EXPECT_TRUE( m_studio.Build().BCompleted() );
}

TEST_F( DepotBuilder, AStoreThatCannotBeOpenedFailsTheBuildBeforeTheChunking )
{
	WriteTree( "content", m_tree );
	WriteWholeFile( "out/11_depotcache_0.csm", "not an index" );
	CSpewCapture spew;
	const Built_t built = m_studio.Build();
	EXPECT_FALSE( built.BCompleted() );
	// The log has no line about new chunks, which shows that the build ended before it had cut up
	// the content.
	EXPECT_THAT( built.m_strLog, testing::AllOf( HasSubstr( "_0.csd\": Invalid argument." ), Not( HasSubstr( "new chunks" ) ) ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "BOpenFileForWriting" ) );
}

// TAVOK_DEPOT_MB=1024 gives the full size: 1 GiB, then 4 GiB.
TEST_F( DepotBuilder, PeakMemoryDoesNotGrowWithTheSize )
{
#ifdef SANITIZED_BUILD
	GTEST_SKIP() << "a sanitizer keeps freed memory";
#endif
	SKIP_IF_EMULATED( "the emulator's own memory would be measured" );
	Service( "set upload-chunk-size=1048576" );

	// A quarter of each megabyte is noise, so a build that kept the stored chunks would grow too.
	auto PeakKilobytesOfBuilding = [&]( int cMegabytes ) {
		fs::create_directory( "content" );
		std::ofstream file( "content/big" );
		// The seeds of the two sizes do not overlap, so the second build meets no noise of the
		// first. With 48 they are 48 to 142 in steps of 2, and the larger file starts at 193.
		for ( int i = 0; i < cMegabytes; i++ )
			file << RandomBytes( 256 << 10, cMegabytes + i * 2 ) << std::string( 768 << 10, '\0' );
		// The stream buffers its output, so the end of the file might be missing if the build
		// began earlier.
		file.close();

		EXPECT_TRUE( m_studio.Build( k_EDepotBuildFlagNoBaseline ).BCompleted() );
		Service( "forget" );
		const std::string strStatus = ReadWholeFile( "/proc/self/status" );
		// VmHWM is the highest memory use of the process so far and does not fall again. The small
		// size therefore has to be measured first.
		return std::stoi( strStatus.substr( strStatus.find( "VmHWM:" ) + 6 ) );
	};
	const int cMegabytes = FromEnvironment( "TAVOK_DEPOT_MB", 48 );
	const int cKilobytesSmall = PeakKilobytesOfBuilding( cMegabytes );
	const int cKilobytesLarge = PeakKilobytesOfBuilding( 4 * cMegabytes + 1 );
	printf( "peak memory: %d kB, then %d kB\n", cKilobytesSmall, cKilobytesLarge );
	// By default the files have 48 and 193 MiB. The 145 MiB between them hold about 36 MiB of
	// noise, so a build that kept its compressed chunks would exceed the 32 MiB allowed here.
	EXPECT_LT( cKilobytesLarge, cKilobytesSmall + 32 * 1024 );
}
