#pragma once

// The stats files of one user object, under the base folder. All but the installed schema are binary KeyValues.
//
//	appcache/stats/UserGameStatsSchema_GAME.bin      a game's schema
//	appcache/stats/UserGameStats_ACCOUNT_GAME.bin    an account's values, with the changes that the service has not confirmed
//	config/GAME_stats.vdf                            a schema that was installed with the game, as text; only read
//
// Older clients kept the values in a section "stats" of the values file, or kept the schema in that file too, with the
// values in a section "cache". Both layouts are still read.
//
// The functions that yield are for jobs, and do their file access on a work thread. A file is replaced in one step, so a
// kill or a full disk leaves the old one whole.

#include "common/jobs/joblock.h"
#include "public/tavokid.h"

#include <memory>

class ClUserGameStats;
class ClUserGameStatsSchema;

class CStatsCache
{
public:
	// Returns the cached schema, or else the installed one, or else the one in the account's values file. NULL if there is none.
	std::unique_ptr< ClUserGameStatsSchema > YieldingLoadStatsFromDisk( CGameID gameID, CTavokID tavokIDAccount );

	// Files the account's saved values in the schema as the local user's, and returns them. NULL if there are none. The
	// schema must outlive the wait.
	ClUserGameStats *YieldingLoadUserGameStatsFromDisk( CGameID gameID, ClUserGameStatsSchema &schema, CTavokID tavokIDAccount );

	// These save the local user's values, if the schema holds any, in the file of their own account. A failure asserts.
	// YieldingSaveStatsToDisk copies the schema and the values before its first wait, so they may be deleted meanwhile.
	void YieldingSaveStatsToDisk( CGameID gameID, const ClUserGameStatsSchema &schema, bool bWriteSchema );
	static void SaveStatsToDisk( CGameID gameID, const ClUserGameStatsSchema &schema );

private:
	std::unique_ptr< ClUserGameStatsSchema > YieldingLoadCombinedFile( CGameID gameID, CTavokID tavokIDAccount );

	// Saves take turns in the order of their start. Otherwise an older state could be written over a newer one.
	CLock m_lockSave;
};
