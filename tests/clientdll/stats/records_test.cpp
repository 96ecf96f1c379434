#include "public/callbacks/stats.h"
#include "public/types/stats.h"
#include "tests/support/recordreader.h"

#include <gtest/gtest.h>

namespace
{
constexpr uint64 k_ulGame = 0x800000010100000A;
constexpr CTavokID k_idUser( 76561197960265729 );
}  // namespace

TEST( StatsRecords, HaveTheLayoutThatGamesExpect )
{
	const std::string strGame = "game=9223372041166520330", strUser = "user=76561197960265729";
	EXPECT_EQ(
		ReadAsGame( UserStatsFetched_t{ .m_ulGameID = k_ulGame, .m_eResult = k_EResultTimeout, .m_tavokIDUser = k_idUser } ),
		strGame + " result=16 " + strUser );
	EXPECT_EQ(
		ReadAsGame( UserStatsCommitted_t{ .m_ulGameID = k_ulGame, .m_eResult = k_EResultTimeout } ), strGame + " result=16" );
	EXPECT_EQ(
		ReadAsGame( UserAchievementStored_t{
			.m_ulGameID = k_ulGame, .m_bGroupAchievement = true, .m_szName = { 'W' }, .m_unProgress = 2, .m_unProgressMax = 3 } ),
		strGame + " group=1 name=W progress=2 max=3" );
	EXPECT_EQ( ReadAsGame( LeaderboardLookupResult_t{ .m_hLeaderboard = 5, .m_bFound = true } ), "leaderboard=5 found=1" );
	EXPECT_EQ( ReadAsGame( LeaderboardEntriesReady_t{ .m_hLeaderboard = 5, .m_hEntries = 6, .m_cEntries = 7 } ),
		"leaderboard=5 entries=6 count=7" );
	EXPECT_EQ( ReadAsGame( LeaderboardScoreUploaded_t{
				   .m_bSuccess = true, .m_hLeaderboard = 5, .m_nScore = -6, .m_nRankNew = 7, .m_nRankPrevious = 8 } ),
		"success=1 leaderboard=5 score=-6 changed=0 rank=7 previous=8" );
	EXPECT_EQ( ReadAsGame( CurrentPlayerCountResult_t{ .m_bSuccess = true, .m_cPlayers = 42 } ), "success=1 players=42" );
	EXPECT_EQ( ReadAsGame( UserStatsEvicted_t{ .m_tavokIDUser = k_idUser } ), strUser );
	EXPECT_EQ( ReadAsGame( UserAchievementIconFetched_t{
				   .m_ulGameID = k_ulGame, .m_szName = { 'W' }, .m_bAchieved = true, .m_iImage = 9 } ),
		strGame + " name=W achieved=1 image=9" );
	EXPECT_EQ( ReadAsGame( GlobalAchievementPercentagesFetched_t{ .m_ulGameID = k_ulGame, .m_eResult = k_EResultFail } ),
		strGame + " result=2" );
	EXPECT_EQ(
		ReadAsGame( LeaderboardUGCAttached_t{ .m_eResult = k_EResultFail, .m_hLeaderboard = 5 } ), "result=2 leaderboard=5" );
	EXPECT_EQ( ReadAsGame( GlobalStatsFetched_t{ .m_ulGameID = k_ulGame, .m_eResult = k_EResultFail } ), strGame + " result=2" );
	EXPECT_EQ(
		ReadAsGame( GameServerStatsFetched_t{ .m_eResult = k_EResultFail, .m_tavokIDUser = k_idUser } ), "result=2 " + strUser );
	EXPECT_EQ( ReadAsGame( GameServerStatsCommitted_t{ .m_eResult = k_EResultFail, .m_tavokIDUser = k_idUser } ),
		"result=2 " + strUser );
	EXPECT_EQ( ReadAsGame( "leaderboard-entry",
				   LeaderboardEntryRecord_t{
					   .m_tavokIDUser = k_idUser, .m_nGlobalRank = 2, .m_nScore = 3, .m_cDetails = 4, .m_hUGC = 5 } ),
		strUser + " rank=2 score=3 details=4 ugc=5" );
}
