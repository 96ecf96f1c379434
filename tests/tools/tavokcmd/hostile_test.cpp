// A content server, or somebody on the line to it, sends what the publisher never made.

#include "tests/tools/tavokcmd/installerfixture.h"

namespace fs = std::filesystem;
using testing::HasSubstr;

class HostileContent : public CInstallerTest
{
protected:
	HostileContent()
	{
		// A refused manifest is only asked for again, so this limit is what ends the update. A good one must come within it.
		AddSetting( "@csecManifestDownloadTimeout", "10" );
		fs::create_directories( "outside/a/b/game" );
	}

	// Expects that the client fetches a URL of this kind, fails, logs why, and leaves no file in or around the install folder.
	void ExpectRefusal( const std::string &strKind, const std::string &strError, const std::string &strLogged = "" )
	{
		Service( "forget" );
		EXPECT_EQ( Update(),
			Anonymous(
				1, "Requesting appinfo update.\n" + m_strStart + "\nUpdate failed: " + strError + '\n', WhereTheLogsAre() ) );
		EXPECT_THAT( ReadWholeFile( BasePath( "logs/content_log.txt" ) ), HasSubstr( strLogged ) );
		EXPECT_NE( Service( "http-count /depot/11/" + strKind + "/*" ), "0" );
		for ( const auto &[strName, strContents] : ReadTree( "outside" ) )
			EXPECT_TRUE( strName == "a/b/game/" || strName.starts_with( "a/b/game/.tavokapp/" ) ) << strName;
		m_strStart = "Updating 10:App 10 ...";  // the next run goes on with this install
	}

	void ExpectManifestRefusal( const std::string &strLogged = "Received an invalid manifest" )
	{
		ExpectRefusal( "manifest", "Connection timeout", strLogged );
	}

	static Run_t Update() { return Tavokcmd( "-command update -game 10 -dir outside/a/b/game" ); }

	// Serves these bytes for the manifest of the app.
	void ServeManifest( const std::string &strBytes )
	{
		Service( "http /depot/11/manifest/* body=hex:" + CStandIn::Data( strBytes ) );
	}

	std::string ReadManifest( const std::string &strManifest )
	{
		Service( "save-manifest " + strManifest + " \"" + HomePath( "manifest" ) + '"' );
		return ReadWholeFile( "manifest" );
	}

	std::string m_strStart = "Installing 10:App 10 ...";
	const Tree_t k_tree = { { "a.txt", RandomBytes( 3 * k_cubChunk ) } };
};

TEST_F( HostileContent, ANameThatLeavesTheFolderIsRefused )
{
	Service( "http /depot/11/manifest/* delay=500" );  // comes after the depot's key, so that its names are read at once
	for ( const std::string &strOptions :
		{ std::string( R"(rename={ "a.txt"="..\\..\\x" })" ), "rename={ \"a.txt\"=\"" + HomePath( "outside/x\" }" ) } )
	{
		SCOPED_TRACE( strOptions );
		Publish( 10, k_tree, strOptions );
		ExpectManifestRefusal( "Failed to decrypt received manifest 11_" );
		Publish( 10, k_tree, strOptions + " encrypt-names=0" );
		ExpectManifestRefusal();
	}
}

TEST_F( HostileContent, AManifestWithoutTheServicesSignatureIsRefused )
{
	for ( const char *pchOptions : { "signature=none", "signature=wrong" } )
	{
		SCOPED_TRACE( pchOptions );
		Publish( 10, k_tree, pchOptions );
		ExpectManifestRefusal();
	}
}

TEST_F( HostileContent, AServerThatLacksTheManifestIsAskedUntilTheTimeIsUp )
{
	Publish( 10, k_tree );
	Service( "http /depot/11/manifest/* status=404" );
	ExpectManifestRefusal( "Received 404" );
}

TEST_F( HostileContent, AGoodManifestOfAnotherDepotOrBuildIsRefused )
{
	const std::string rgstrOthers[] = { Publish( 20, k_tree, "encrypt-names=0" ), Publish( 10, k_tree ) };
	Publish( 10, k_tree );
	for ( const std::string &strOther : rgstrOthers )
	{
		ServeManifest( ReadManifest( strOther ) );
		ExpectManifestRefusal();
	}
}

// The manifest's own tests cut it at every length; each run here waits for the time limit.
TEST_F( HostileContent, ACutManifestIsRefusedAndNotKept )
{
	const std::string strWhole = ReadManifest( Publish( 10, k_tree ) );
	for ( size_t cub : { size_t( 0 ), size_t( 1 ), strWhole.size() / 2, strWhole.size() - 1 } )
	{
		SCOPED_TRACE( cub );
		ServeManifest( strWhole.substr( 0, cub ) );
		ExpectManifestRefusal( cub == 0 ? "" : "Received an invalid manifest" );
	}

	Service( "http-clear" );
	EXPECT_EQ( Update(), Updated( m_strStart ) );
	EXPECT_TRUE( HasTree( "outside/a/b/game", k_tree ) );
}

TEST_F( HostileContent, ABadChunkEndsTheUpdateAndIsNotKept )
{
	const std::string strManifest = Publish( 10, k_tree );
	const std::string strChunkPath = GetService().Path( "depot/11/chunk/" + *ChunksOf( strManifest ).begin() );
	const std::string strChunk = ReadWholeFile( strChunkPath );

	for ( const std::string &strCommand : { "spoil-chunk " + strManifest + " wrong-bytes",
			  "spoil-chunk " + strManifest + " huge-size", std::string( "http /depot/*/chunk/* flip=2000" ) } )
	{
		SCOPED_TRACE( strCommand );
		Service( strCommand );
		ExpectRefusal( "chunk", "No connection" );
		WriteWholeFile( strChunkPath, strChunk );
	}

	Service( "http-clear" );
	EXPECT_EQ( Update(), Updated( m_strStart ) );
	EXPECT_TRUE( HasTree( "outside/a/b/game", k_tree ) );
}

TEST_F( HostileContent, AServerWithDamagedFilesIsLeftForAnother )
{
	const Tree_t tree = { { "a.txt", RandomBytes( 100 * k_cubChunk ) } };
	Publish( 10, tree );
	for ( const std::string strSources : { "cs cdn", "cdn cs cs" } )
	{
		SCOPED_TRACE( strSources );
		fs::remove_all( "outside/a/b/game" );
		fs::create_directory( "outside/a/b/game" );
		Service( "sources " + strSources );
		Service( "http /depot/*/chunk/* site=source1 flip=100" );
		EXPECT_EQ( Update(), Updated( m_strStart ) );
		EXPECT_TRUE( HasTree( "outside/a/b/game", tree ) );
		EXPECT_NE( Service( "http-count /depot/*/chunk/* site=source1" ), "0" );
		Service( "http-clear" );
	}
}
