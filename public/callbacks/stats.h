#pragma once

// Callback records of stats, achievements and leaderboards.

#include "public/tavokid.h"

// The size of an achievement's name in a record. A longer name is cut.
inline constexpr int k_cchAchievementName = 128;

#pragma pack( push, 4 )

// A user's stats have been requested and can now be read, or the service has changed them.
struct UserStatsFetched_t
{
	static constexpr int k_iCallback = 1101;
	uint64 m_ulGameID = 0;
	EResult m_eResult = EResult( 0 );
	alignas( 4 ) CTavokID m_tavokIDUser;
};
static_assert( sizeof( UserStatsFetched_t ) == 20 );

// A store has ended. With k_EResultInvalidParameter, the service has put some stats back to their former values.
struct UserStatsCommitted_t
{
	static constexpr int k_iCallback = 1102;
	uint64 m_ulGameID = 0;
	EResult m_eResult = EResult( 0 );
};
static_assert( sizeof( UserStatsCommitted_t ) == 12 );

// An achievement was unlocked, if both progress numbers are 0. Otherwise the game reports progress towards it.
struct UserAchievementStored_t
{
	static constexpr int k_iCallback = 1103;
	uint64 m_ulGameID = 0;
	bool m_bGroupAchievement = false;
	char m_szName[k_cchAchievementName] = {};
	uint8 m_rgubPadding[3] = {};
	uint32 m_unProgress = 0;
	uint32 m_unProgressMax = 0;
};
static_assert( sizeof( UserAchievementStored_t ) == 148 );

// The result of FindLeaderboard and FindOrCreateLeaderboard.
struct LeaderboardLookupResult_t
{
	static constexpr int k_iCallback = 1104;
	TavokLeaderboard_t m_hLeaderboard = 0;
	bool m_bFound = false;
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( LeaderboardLookupResult_t ) == 12 );

// The result of a download of entries. All zeros means that the service did not reply.
struct LeaderboardEntriesReady_t
{
	static constexpr int k_iCallback = 1105;
	TavokLeaderboard_t m_hLeaderboard = 0;
	TavokLeaderboardEntries_t m_hEntries = 0;  // for GetDownloadedLeaderboardEntry
	int32 m_cEntries = 0;
};
static_assert( sizeof( LeaderboardEntriesReady_t ) == 20 );

// The result of UploadLeaderboardScore.
struct LeaderboardScoreUploaded_t
{
	static constexpr int k_iCallback = 1106;
	bool m_bSuccess = false;
	uint8 m_rgubPadding1[3] = {};
	TavokLeaderboard_t m_hLeaderboard = 0;
	int32 m_nScore = 0;
	bool m_bScoreChanged = false;
	uint8 m_rgubPadding2[3] = {};
	int32 m_nRankNew = 0;
	int32 m_nRankPrevious = 0;
};
static_assert( sizeof( LeaderboardScoreUploaded_t ) == 28 );

// The result of GetNumberOfCurrentPlayers.
struct CurrentPlayerCountResult_t
{
	static constexpr int k_iCallback = 1107;
	bool m_bSuccess = false;
	uint8 m_rgubPadding[3] = {};
	int32 m_cPlayers = 0;
};
static_assert( sizeof( CurrentPlayerCountResult_t ) == 8 );

// A user's stats were dropped from memory to keep the limit of SetMaxStatsLoaded. They can be requested again.
struct UserStatsEvicted_t
{
	static constexpr int k_iCallback = 1108;
	alignas( 4 ) CTavokID m_tavokIDUser;
};
static_assert( sizeof( UserStatsEvicted_t ) == 8 );

// Follows a call of GetAchievementIcon that returned 0.
struct UserAchievementIconFetched_t
{
	static constexpr int k_iCallback = 1109;
	uint64 m_ulGameID = 0;
	char m_szName[k_cchAchievementName] = {};
	bool m_bAchieved = false;  // which of the achievement's two icons this is
	uint8 m_rgubPadding[3] = {};
	int32 m_iImage = 0;  // 0 if there is no such icon
};
static_assert( sizeof( UserAchievementIconFetched_t ) == 144 );

// The result of RequestGlobalAchievementPercentages.
struct GlobalAchievementPercentagesFetched_t
{
	static constexpr int k_iCallback = 1110;
	uint64 m_ulGameID = 0;
	EResult m_eResult = EResult( 0 );
};
static_assert( sizeof( GlobalAchievementPercentagesFetched_t ) == 12 );

// The result of AttachLeaderboardUGC.
struct LeaderboardUGCAttached_t
{
	static constexpr int k_iCallback = 1111;
	EResult m_eResult = EResult( 0 );
	TavokLeaderboard_t m_hLeaderboard = 0;
};
static_assert( sizeof( LeaderboardUGCAttached_t ) == 12 );

// The result of RequestGlobalStats.
struct GlobalStatsFetched_t
{
	static constexpr int k_iCallback = 1112;
	uint64 m_ulGameID = 0;
	EResult m_eResult = EResult( 0 );
};
static_assert( sizeof( GlobalStatsFetched_t ) == 12 );

// A game server gets this in place of UserStatsFetched_t.
struct GameServerStatsFetched_t
{
	static constexpr int k_iCallback = 1800;
	EResult m_eResult = EResult( 0 );
	alignas( 4 ) CTavokID m_tavokIDUser;
};
static_assert( sizeof( GameServerStatsFetched_t ) == 12 );

// The result of a game server's StoreUserStats.
struct GameServerStatsCommitted_t
{
	static constexpr int k_iCallback = 1801;
	EResult m_eResult = EResult( 0 );
	alignas( 4 ) CTavokID m_tavokIDUser;
};
static_assert( sizeof( GameServerStatsCommitted_t ) == 12 );

#pragma pack( pop )
