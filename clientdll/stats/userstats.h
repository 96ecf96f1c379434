#pragma once

// Stats, achievements and leaderboards. A client user owns one CUserStats for its games, and a game server owns one for
// its players. It belongs to the main loop.
//
// A game's session, as the game sees it:
//
//	pStats->RequestCurrentStats( gameID );          ... UserStatsFetched_t
//	pStats->SetStat( gameID, "Kills", 12 );         // changes memory only
//	pStats->SetAchievement( gameID, "FirstBlood" );
//	pStats->StoreStats( gameID );                   ... UserAchievementStored_t, UserStatsCommitted_t
//
// A store saves the changes on disk before it sends them. What the service does not confirm is sent again after the next
// logon. If the process ends before that, the game's next request merges it with the service's values and stores the result;
// so a game can also be played offline.
//
// Rules for whoever adds to it:
//
//  - An invalid game id means the app of the calling pipe.
//  - The user's own values are filed under k_TavokIDLocalUser. One user object serves several accounts in turn, so
//    those values note their account, and FindUserGameStats hides them while the session has another one.
//  - Only a stats request replaces or unloads schemas and values, and requests run one at a time. Any other job must
//    look them up again after each wait.
//  - Misuse by a game returns false, 0 or "", and prints a warning if API debugging is on.
//
// The data is in statsschema.h (a game's definition), usergamestats.h (one user's values) and globalstats.h (numbers
// about all players). statscache.h has the files. Each group of methods below names its source file.

#include "clientdll/engine/internalcallbacks.h"
#include "clientdll/user/base/userpart.h"
#include "public/core1/utllinkedlist.h"
#include "public/core1/utlmap.h"
#include "interfaces/iclientgameserverstats.h"
#include "interfaces/iclientuserstats.h"
#include "public/callbacks/session.h"
#include "public/callbacks/stats.h"
#include "public/servertime.h"

#include <memory>
#include <optional>
#include <span>

class CBaseAPIJob;
class CBaseUser;
class CLock;
class ClGlobalStat;
class ClUserGameStats;
class ClUserGameStatsSchema;
class ClUserStat;
class CMsgClientLBSFindOrCreateLBResponse;
class CMsgClientStatsUpdated;
class CStatsCache;
class KeyValues;
struct AchievementLookupAndPctInfo_t;

class CUserStats final : public IClientUserStats, public IClientGameServerStats, public CUserPart
{
public:
	// The owner's jobs must have been killed before the destructor runs. It saves the user's own values of every game.
	explicit CUserStats( CBaseUser &owner );
	virtual ~CUserStats();
	void Validate( CValidator &validator, const char *pchName );

	// Fetching a user's stats (userstats.request.cpp). Without a connection, a request for the user's own succeeds if the game's
	// schema is on disk, and one for somebody else's if they are loaded. In offline mode, the schema is enough for both.
	bool RequestCurrentStats( CGameID gameID ) override;
	TavokAPICall_t RequestUserStats( CTavokID tavokID, CGameID gameID ) override;

	// Beyond this many sets of values, a request unloads those that were used longest ago. 0 means no limit.
	void SetMaxStatsLoaded( uint32 cMax ) override { m_cMaxStatsLoaded = cMax; }

	// Sending changes (userstats.store.cpp). Unless an achievement has changed, one store in five minutes is sent; the others
	// report success and leave the changes for later.
	bool StoreStats( CGameID gameID ) override;
	TavokAPICall_t StoreUserStats( CTavokID tavokID, CGameID gameID ) override;
	bool ResetAllStats( CGameID gameID, bool bAchievementsToo ) override;

	// For the owner, when a game ends, or a player leaves or is denied. bForce lifts the five-minute rule. Returns false if the
	// stats are not loaded or the owner may not store them; a game server must call it before it changes the player's record.
	bool StartStoreStatsJob( CTavokID tavokID, CGameID gameID, bool bForce, bool bExplicitReset );

	// Listing a game's schema, in the order of the names (userstats.values.cpp). A string is valid until the next request ends.
	uint32 GetNumStats( CGameID gameID ) override;
	const char *GetStatName( CGameID gameID, uint32 iStat ) override;
	ETavokUserStatType GetStatType( CGameID gameID, const char *pchName ) override;
	uint32 GetNumAchievements( CGameID gameID ) override;
	const char *GetAchievementName( CGameID gameID, uint32 iAchievement ) override;

	// The user's own values (userstats.values.cpp). Names match without regard to case. After a failure, a game gets 0.
	bool GetStat( CGameID gameID, const char *pchName, int32 *pnValue ) override;
	bool GetStat( CGameID gameID, const char *pchName, float *pflValue ) override;
	bool SetStat( CGameID gameID, const char *pchName, int32 nValue ) override;
	bool SetStat( CGameID gameID, const char *pchName, float flValue ) override;
	bool UpdateAvgRateStat( CGameID gameID, const char *pchName, float flCount, double flSessionLength ) override;
	bool GetAchievement( CGameID gameID, const char *pchName, bool *pbAchieved, RTime32 *prtUnlocked ) override;
	bool SetAchievement( CGameID gameID, const char *pchName ) override;
	bool ClearAchievement( CGameID gameID, const char *pchName ) override;
	uint32 GetNumAchievedAchievements( CGameID gameID ) override;
	const char *GetLastAchievementUnlocked( CGameID gameID ) override;

	// Any user's values (userstats.values.cpp). The schema says of each stat whether the user's client or a game server
	// may set it. prtUnlocked may be NULL.
	bool GetUserStat( CTavokID tavokID, CGameID gameID, const char *pchName, int32 *pnValue ) override;
	bool GetUserStat( CTavokID tavokID, CGameID gameID, const char *pchName, float *pflValue ) override;
	bool SetUserStat( CTavokID tavokID, CGameID gameID, const char *pchName, int32 nValue ) override;
	bool SetUserStat( CTavokID tavokID, CGameID gameID, const char *pchName, float flValue ) override;
	bool UpdateUserAvgRateStat(
		CTavokID tavokID, CGameID gameID, const char *pchName, float flCount, double flSessionLength ) override;
	bool GetUserAchievement(
		CTavokID tavokID, CGameID gameID, const char *pchName, bool *pbAchieved, RTime32 *prtUnlocked ) override;
	bool SetUserAchievement( CTavokID tavokID, CGameID gameID, const char *pchName ) override;
	bool ClearUserAchievement( CTavokID tavokID, CGameID gameID, const char *pchName ) override;

	// How achievements are shown (userstats.icons.cpp). nIcon is 1 for the achieved icon, 2 for the unachieved one, and
	// anything else for the current one. If GetAchievementIcon returns 0, UserAchievementIconFetched_t follows.
	int32 GetAchievementIcon( CGameID gameID, const char *pchName, int32 nIcon ) override;
	const char *GetAchievementDisplayAttribute(
		CGameID gameID, const char *pchName, const char *pchKey, bool bAppLanguageFirst ) override;
	bool IndicateAchievementProgress( CGameID gameID, const char *pchName, uint32 unProgress, uint32 unProgressMax ) override;

	// Leaderboards of the calling pipe's app (userstats.leaderboards.cpp). Handles are valid as long as this object lives.
	TavokAPICall_t FindOrCreateLeaderboard(
		const char *pchName, ELeaderboardSortMethod eSortMethod, ELeaderboardDisplayType eDisplayType ) override;
	TavokAPICall_t FindLeaderboard( const char *pchName ) override;
	const char *GetLeaderboardName( TavokLeaderboard_t hLeaderboard ) override;
	int32 GetLeaderboardEntryCount( TavokLeaderboard_t hLeaderboard ) override;
	ELeaderboardSortMethod GetLeaderboardSortMethod( TavokLeaderboard_t hLeaderboard ) override;
	ELeaderboardDisplayType GetLeaderboardDisplayType( TavokLeaderboard_t hLeaderboard ) override;
	TavokAPICall_t DownloadLeaderboardEntries(
		TavokLeaderboard_t hLeaderboard, ELeaderboardDataRequest eRequest, int32 nRangeStart, int32 nRangeEnd ) override;
	TavokAPICall_t DownloadLeaderboardEntriesForUsers(  // 0 for more than 100 users, or an id that is not a person's
		TavokLeaderboard_t hLeaderboard, const CTavokID *prgUsers, int32 cUsers ) override;
	bool GetDownloadedLeaderboardEntry( TavokLeaderboardEntries_t hEntries, int32 iEntry, LeaderboardEntryRecord_t *pEntry,
		int32 *pnDetails, int32 cDetailsMax ) override;
	TavokAPICall_t UploadLeaderboardScore( TavokLeaderboard_t hLeaderboard, ELeaderboardUploadScoreMethod eMethod, int32 nScore,
		const int32 *pnDetails, int32 cDetails ) override;
	TavokAPICall_t AttachLeaderboardUGC( TavokLeaderboard_t hLeaderboard, UGCHandle_t hUGC ) override;

	// Numbers about all players (userstats.global.cpp). Except for the player count, they need the game's schema:
	// request the stats first.
	TavokAPICall_t GetNumberOfCurrentPlayers() override;
	TavokAPICall_t RequestGlobalAchievementPercentages( CGameID gameID ) override;
	bool GetAchievementAchievedPercent( CGameID gameID, const char *pchName, float *pflPercent ) override;
	TavokAPICall_t RequestGlobalStats( CGameID gameID, int32 cHistoryDays ) override;
	bool GetGlobalStat( CGameID gameID, const char *pchName, int64 *plValue ) override;
	bool GetGlobalStat( CGameID gameID, const char *pchName, double *pflValue ) override;

	// These walk the achievements from the most common to the rarest. Each returns the value for the next call, or -1 at the end.
	int32 GetMostAchievedAchievementInfo(
		CGameID gameID, char *pchName, int32 cchName, float *pflPercent, bool *pbAchieved ) override;
	int32 GetNextMostAchievedAchievementInfo(
		CGameID gameID, int32 iPrevious, char *pchName, int32 cchName, float *pflPercent, bool *pbAchieved ) override;

	// These write one value for each day, today's first, and return how many.
	int32 GetGlobalStatHistory( CGameID gameID, const char *pchName, int64 *plValues, int32 cubValues ) override;
	int32 GetGlobalStatHistory( CGameID gameID, const char *pchName, double *pflValues, int32 cubValues ) override;

	// For the job of the service's notice that stats have changed (userstats.store.cpp).
	void YieldingOnStatsUpdated( const CMsgClientStatsUpdated &update );

private:
	class CAPIJobDownloadLeaderboardEntries;
	class CAPIJobGetNumberOfCurrentPlayers;
	class CAPIJobRequestGlobalAchievementPercentages;
	class CAPIJobRequestGlobalStats;
	class CAPIJobRequestUserStats;
	class CAPIJobSetLeaderboardUGC;
	class CAPIJobStoreUserStats;
	class CAPIJobUploadLeaderboardScore;
	class CClientJobPrecacheAchievementIcons;
	class CClientJobSaveStats;

	struct CachedResponsesKey_t
	{
		auto operator<=>( const CachedResponsesKey_t & ) const = default;

		CTavokID m_tavokID;
		CGameID m_gameID;
	};

	struct CachedResponsesValue_t
	{
		EResult m_eResult = k_EResultFail;
		CSTime m_stRecorded;
	};

	struct Leaderboard_t
	{
		void Validate( CValidator &validator, const char *pchName ) { m_sName.Validate( validator, pchName ); }

		CUtlString m_sName;
		int32 m_cEntries = 0;
		ELeaderboardSortMethod m_eSortMethod = k_ELeaderboardSortMethodNone;
		ELeaderboardDisplayType m_eDisplayType = k_ELeaderboardDisplayTypeNone;
	};

	struct DownloadedLBEntry_t
	{
		void Validate( CValidator &validator, const char *pchName ) { m_Details.Validate( validator, pchName ); }

		LeaderboardEntryRecord_t m_record;
		CUtlVector< int32 > m_Details;
	};

	struct DownloadedLBData_t
	{
		void Validate( CValidator &validator, const char *pchName ) { m_vecEntries.Validate( validator, pchName ); }

		CUtlVector< DownloadedLBEntry_t > m_vecEntries;
	};

	struct CurrentPlayers_t
	{
		int32 m_cPlayers = 0;
		RTime32 m_rtFetched = 0;
	};

	void OnAccountChanged( CTavokID ) override {}  // each set of values knows its account, and goes back to its file

	// userstats.cpp. A lookup that fails warns under the name of the caller's operation, unless that name is NULL.
	static CGameID OrCallersGame( CGameID gameID );
	CTavokID ToFiledID( CTavokID tavokID ) const;
	CTavokID ToRealID( CTavokID tavokID ) const;
	ClUserGameStatsSchema *FindSchema( CGameID gameID ) const;
	ClUserGameStats *FindUserGameStats( CGameID gameID, CTavokID tavokID, const char *pchAPIName = NULL ) const;
	ClUserStat *FindStat( CGameID gameID, CTavokID tavokID, const char *pchName, const char *pchAPIName ) const;
	ClUserStat *FindAchievementStat(
		CGameID gameID, CTavokID tavokID, const char *pchName, int32 *pnBit, const char *pchAPIName ) const;
	bool BUserAllowedToSetField( CTavokID tavokID, const KeyValues *pkvField, const char *pchName ) const;
	bool BMayStoreForPlayer( CTavokID tavokID ) const;
	CTavokID GetAccountOfCombinedFile() const;
	int CountLoadedUserGameStats() const;
	void EnforceMaxStatsLoaded( const ClUserGameStatsSchema *pKeepSchema, const ClUserGameStats *pKeepStats );
	void UnloadUserGameStats( CGameID gameID, CTavokID tavokID );
	void OnServersDisconnected( TavokServersDisconnected_t *pDisconnected );

	// userstats.request.cpp
	void StartRefetch( CTavokID tavokID, CGameID gameID, uint32 unCRCRefused, const CBaseAPIJob &jobStore );
	std::optional< EResult > FindServerStatsRequestResponse( CTavokID tavokID, CGameID gameID ) const;

	// userstats.store.cpp
	void OnServersConnected( TavokServersConnected_t *pConnected );
	void YieldingSaveOwnValues( CGameID gameID );
	void ResumeStore( CGameID gameID, ClUserGameStats &values );

	// userstats.values.cpp. T is int32 or float.
	template < class T >
	bool BGetStatValue( CTavokID tavokID, CGameID gameID, const char *pchName, T *pValue );
	template < class T >
	bool BSetStatValue( CTavokID tavokID, CGameID gameID, const char *pchName, T value );

	// userstats.icons.cpp
	void PrecacheAchievementIcons( CGameID gameID, const char *pchName );
	void AnnounceUnlockedAchievements( CGameID gameID, const ClUserStat &stat, uint32 unBits );
	int32 RequestAchievementIcon( CGameID gameID, KeyValues *pkvAchievement, bool bAchieved,
		const UserAchievementStored_t *pStored, const UserAchievementIconFetched_t *pIcon );
	void OnAchievementIconReady( int32 iImage, bool bAvailable );

	// userstats.leaderboards.cpp
	LeaderboardLookupResult_t OnLeaderboardFound( const CMsgClientLBSFindOrCreateLBResponse &reply );
	const Leaderboard_t *FindKnownLeaderboard( TavokLeaderboard_t hLeaderboard, const char *pchAPIName ) const;

	// userstats.global.cpp. T is int64 or double.
	std::span< const AchievementLookupAndPctInfo_t > GetPercentages( CGameID gameID, const char *pchAPIName ) const;
	int32 GetAchievementInfoByRank(
		CGameID gameID, int64 iRank, char *pchName, int32 cchName, float *pflPercent, bool *pbAchieved, const char *pchAPIName );
	const ClGlobalStat *FindGlobalStat(
		CGameID gameID, const char *pchName, ETavokUserStatType eType, const char *pchAPIName ) const;
	template < class T >
	bool BGetGlobalTotal( CGameID gameID, const char *pchName, T *pValue );
	template < class T >
	int32 GetGlobalHistory( CGameID gameID, const char *pchName, T *pValues, int32 cubValues, const char *pchAPIName );

	CBaseUser &m_owner;
	CInternalCallback< CUserStats, TavokServersConnected_t > m_CallbackServersConnected;
	CInternalCallback< CUserStats, TavokServersDisconnected_t > m_CallbackServersDisconnected;
	const std::unique_ptr< CStatsCache > m_pCache;

	CUtlMap< CGameID, std::unique_ptr< ClUserGameStatsSchema > > m_mapStatsSchema;
	uint32 m_cMaxStatsLoaded = 100;
	CUtlMap< CachedResponsesKey_t, CachedResponsesValue_t > m_mapServerStatsRequestResponses;
	const std::unique_ptr< CLock > m_pLockStatsRequest;

	// Callbacks that wait for the download of an icon, by image handle.
	CUtlMap< int32, UserAchievementStored_t > m_mapAchievementStoreCallbacks;
	CUtlMap< int32, UserAchievementIconFetched_t > m_mapIconReadyCallbacks;

	CUtlMap< TavokLeaderboard_t, Leaderboard_t > m_mapLeaderboards;
	CUtlLinkedList< DownloadedLBData_t > m_listDownloadedLeaderboardData;  // by entries handle; element 0 is unused

	CUtlMap< CGameID, CurrentPlayers_t > m_mapCurrentPlayers;
	const std::unique_ptr< CLock > m_pLockCurrentPlayers;
};
