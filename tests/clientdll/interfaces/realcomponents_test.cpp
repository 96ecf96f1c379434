// The road from a game to the real cloud storage, friends and stats. registry_test.cpp and ipc/wire_test.cpp take the same
// road to recording implementations.

#include "core0/memalloc.h"
#include "interfaces/iclientuserstats.h"
#include "public/callbacks/stats.h"
#include "tests/clientdll/cloud/cloudfixture.h"
#include "tests/support/bytes.h"
#include "tests/support/trialsize.h"

using RealComponents = CCloudWorld;

TEST_F( RealComponents, ServeAnOldGameWithItsOwnDeclarations )
{
	const std::string strBob = Service( "account bob" );
	Service( "leaderboard 10 laps" );
	Service( "score 1 bob 35 ugc=77" );
	CPlayer player;
	const auto ready = player.m_game.WaitForResult< LeaderboardEntriesReady_t >(
		player.m_game.Get( &IClientEngine::GetIClientUserStats )
			.DownloadLeaderboardEntries( 1, k_ELeaderboardDataRequestGlobal, 1, 1 ) );

	const CommandResult_t result = RunCommand( "env TavokAppId=10 " + BuiltPath( "old_game" ) + ' ' +
		BuiltPath( "tavokclient.so" ) + ' ' + std::to_string( ready.m_hEntries ) );
	ASSERT_EQ( result.m_nExitCode, 0 ) << result.m_strOutput;
	EXPECT_THAT( result.m_strOutput, HasSubstr( "user " + strBob + ", rank 1, score 35\n" ) );
	EXPECT_EQ( fs::file_size( GamePath( "remote/save" ) ), 5'000'000u );
}

// No callback poll comes between the reads, which would free the thread's replies.
TEST_F( RealComponents, LargeReadsDoNotPileUp )
{
	const int cubFile = FromEnvironment( "TAVOK_READ_MB", 10 ) * 1'000'000;
	CPlayer player;
	const std::string strFile = RandomBytes( cubFile );
	ASSERT_EQ( player.Write( "level", strFile ), k_EResultOK );

	std::string strRead( cubFile, '\0' );
	const uint64 cubBefore = g_pMemAllocTavok->GetStats().m_cubBlocks;
	for ( int i = 0; i < 30; i++ )
	{
		ASSERT_EQ( player->FileRead( 0, k_eRoot, "level", strRead.data(), cubFile ), cubFile );
		ASSERT_LT( g_pMemAllocTavok->GetStats().m_cubBlocks, cubBefore + 5ull * cubFile );
	}
	EXPECT_TRUE( strRead == strFile );
}
