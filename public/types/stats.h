#pragma once

// What the interfaces of stats and leaderboards return.

#include "public/tavokid.h"

#pragma pack( push, 4 )

struct DownloadedLeaderboardEntry_t
{
	alignas( 4 ) CTavokID m_tavokIDUser;
	int32 m_nGlobalRank = 0;
	int32 m_nScore = 0;
	int32 m_cDetails = 0;
	UGCHandle_t m_hUGC = 0;  // the file attached to the score
};
static_assert( sizeof( DownloadedLeaderboardEntry_t ) == 28 );
using LeaderboardEntryRecord_t = DownloadedLeaderboardEntry_t;

// The entry as versions 005 to 007 of the user-stats interface know it.
struct ShortLeaderboardEntry_t
{
	alignas( 4 ) CTavokID m_tavokIDUser;
	int32 m_nGlobalRank = 0;
	int32 m_nScore = 0;
	int32 m_cDetails = 0;
};
static_assert( sizeof( ShortLeaderboardEntry_t ) == 20 );

#pragma pack( pop )
