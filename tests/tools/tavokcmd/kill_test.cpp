// The installer is killed at random points of its work on the disk, and then run again. Each test repeats its story until
// it has made a number of kills. For a long run of 200 kills with other points:
//
//	TAVOK_KILLS=40 TAVOK_KILL_SEED=$RANDOM ctest --preset release -R tavokcmd/Killed

#include "tests/tools/tavokcmd/installerfixture.h"

#include "tests/support/trialsize.h"

#include <random>
#include <signal.h>

namespace fs = std::filesystem;

class Killed : public CInstallerTest
{
protected:
	static constexpr int k_cFiles = 6;
	static constexpr int k_cChunksPerFile = 4;

	// Begins a round with a new app, which in every other round lies in the library. Returns false after the last round.
	bool BNextRound()
	{
		m_nAppID += 10;
		const std::string strApp = std::to_string( m_nAppID );
		const bool bInLibrary = m_nAppID % 20 == 0;
		m_strFolder = bInLibrary ? BasePath( "tavokapps/common/app" + strApp ) : "game" + strApp;
		m_strStaging = bInLibrary ? BasePath( "tavokapps/staging" ) : m_strFolder + "/.tavokapp/staging";
		m_strTarget = " -game " + strApp + ( bInLibrary ? "" : " -dir " + m_strFolder );
		if ( !bInLibrary )
			fs::create_directory( m_strFolder );
		m_strStory.clear();

		const int cKills = FromEnvironment( "TAVOK_KILLS", 2 );
		EXPECT_LT( ++m_cRounds, 10 * cKills ) << "the kills do not hit";
		return m_cKills < cKills && !HasFailure();
	}

	// Every file changes and keeps its size, so only a check of the content tells two builds apart. Each build also has
	// folders of its own.
	Tree_t PublishBuild( const std::string &strOptions = "" )
	{
		const std::string strOwn = "Only" + std::to_string( ++m_cBuilds );
		Tree_t tree = { { strOwn + "/file", "x" }, { strOwn + "/Inner/file", "y" }, { strOwn + "/Inner/empty/", "" } };
		for ( int iFile = 0; iFile < k_cFiles; iFile++ )
			tree["data/" + std::to_string( iFile )] = RandomBytes( k_cChunksPerFile * k_cubChunk, m_cBuilds * k_cFiles + iFile );
		Publish( m_nAppID, tree, strOptions );
		return tree;
	}

	void KillInDownload( const std::string &strCommand ) { Kill( strCommand, "WRITE", k_cFiles * k_cChunksPerFile ); }

	// Renames and removals are mostly those of the commit and of the clearing up, and some of state files and caches.
	void KillAtChange( const std::string &strCommand, int cChanges ) { Kill( strCommand, "CHANGE", cChanges ); }

	void ExpectToFinish( const Tree_t &tree, const std::string &strOptions = "" )
	{
		const Run_t run = Tavokcmd( "-command update" + m_strTarget + strOptions );
		EXPECT_EQ( run.m_nExitCode, 0 ) << m_strStory << run.m_strOutput;
		EXPECT_EQ( run.m_strErrors, "" ) << m_strStory;
		EXPECT_TRUE( HasTree( m_strFolder, tree ) ) << m_strStory << run.m_strOutput;
	}

	// The digests that the patch state file lists as written: after a head of 24 bytes, one at the start of every 24.
	Digests_t ReadFinishedChunks() const
	{
		const std::string strPath =
			m_strStaging + "/state_" + std::to_string( m_nAppID ) + '_' + std::to_string( m_nAppID + 1 ) + ".patch";
		const std::string strState = ReadWholeFile( strPath );
		Digests_t digests;
		for ( size_t iRecord = 24; iRecord + 24 <= strState.size(); iRecord += 24 )
			digests.insert( CStandIn::Data( strState.substr( iRecord, 20 ) ) );
		return digests;
	}

	int m_nAppID = 0;
	std::string m_strFolder;
	std::string m_strTarget;  // the options that name the round's app and folder
	std::string m_strStory;   // the round's killed runs, for the report of a failure

private:
	// A run that ends before the chosen point counts as no kill.
	void Kill( const std::string &strCommand, const std::string &strKind, int nLatest )
	{
		const std::string strPoint = "TAVOK_KILL_AT_" + strKind + '=' + std::to_string( 1 + m_random() % nLatest );
		const Run_t run = Tavokcmd( "-command " + strCommand + m_strTarget,
			strPoint + " LD_PRELOAD=" + BuiltPath( "libkill_at.so" ) + " ASAN_OPTIONS=$ASAN_OPTIONS:verify_asan_link_order=0 " +
				BuiltPath( "tavokcmd" ) );
		m_strStory += '\n' + strPoint + ' ' + strCommand + m_strTarget + '\n' + run.m_strOutput;
		EXPECT_THAT( run.m_nExitCode, testing::AnyOf( 0, 128 + SIGKILL ) ) << m_strStory << run.m_strErrors;
		m_cKills += run.m_nExitCode != 0;
	}

	std::string m_strStaging;
	int m_cBuilds = 0;
	int m_cRounds = 0;
	int m_cKills = 0;
	std::mt19937 m_random{ uint32( FromEnvironment( "TAVOK_KILL_SEED", 1 ) ) };
};

TEST_F( Killed, ADownloadGoesOnWhereItStopped )
{
	size_t cSaved = 0;
	while ( BNextRound() )
	{
		const Tree_t tree = PublishBuild();
		KillInDownload( "update" );
		const Digests_t finished = ReadFinishedChunks();
		cSaved += finished.size();

		Service( "forget" );
		ExpectToFinish( tree );
		for ( const std::string &strDigest : RequestedChunks() )
			EXPECT_FALSE( finished.contains( strDigest ) ) << m_strStory;
	}
	EXPECT_GT( cSaved, 0u );
}

TEST_F( Killed, AFirstInstallLeavesNothingOfAnAbandonedBuild )
{
	while ( BNextRound() )
	{
		PublishBuild();
		KillInDownload( "update" );
		PublishBuild();
		KillAtChange( "update", 20 );
		KillInDownload( "update" );
		ExpectToFinish( PublishBuild() );
	}
}

TEST_F( Killed, AnUpdateEndsWithTheNewBuild )
{
	while ( BNextRound() )
	{
		ExpectToFinish( PublishBuild() );
		const Tree_t tree = PublishBuild();
		KillAtChange( "update", 40 );
		KillAtChange( "update", 40 );
		ExpectToFinish( tree );
	}
}

TEST_F( Killed, AChangeOfBranchCanBeTakenBack )
{
	while ( BNextRound() )
	{
		const Tree_t tree = PublishBuild();
		ExpectToFinish( tree );
		PublishBuild( "branch=test" );
		KillAtChange( "update -beta test", 30 );
		ExpectToFinish( tree );
	}
}

TEST_F( Killed, AnUninstallCanBeFinishedOrTakenBack )
{
	for ( int iRound = 0; BNextRound(); iRound++ )
	{
		const Tree_t tree = PublishBuild();
		ExpectToFinish( tree );
		KillAtChange( "uninstall", 15 );

		if ( iRound % 3 == 2 && fs::exists( m_strFolder ) )
		{
			ExpectToFinish( tree );
			continue;
		}
		const Run_t run = Tavokcmd( "-command uninstall" + m_strTarget );  // fails if the first run was far enough
		EXPECT_TRUE( HasTree( m_strFolder, {} ) ) << m_strStory << run.m_strOutput << run.m_strErrors;
	}
}
