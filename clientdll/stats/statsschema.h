#pragma once

// One game's definition of its stats and achievements, and the values of every user who is loaded for that game.
// The service sends the definition as a KeyValues tree:
//
//	"version"  "3"
//	"stats"
//	{
//		"1"  { "type" "INT"  "name" "Kills"  "max" "9999"  "incrementonly" "1" }
//		"2"  { "type" "ACHIEVEMENTS"  "bits"  { "0"  { "name" "Veteran"  "display" { ... }  "progress" { ... } } } }
//	}
//
// Every stat has an id and a 32-bit value. An achievement is one bit of a stat of an achievement type. Its "progress" block,
// if it has one, ties it to a numeric stat: reaching "max_val" unlocks the achievement.
//
// The tables here point into the tree, and so do the values' records. Nothing changes the tree after it was loaded.

#include "clientdll/stats/globalstats.h"
#include "core1/KeyValues.h"
#include "core1/utlhashmap.h"
#include "public/tavokid.h"

#include <memory>
#include <span>

class ClUserGameStats;

inline constexpr int k_cBitsPerStat = 32;

constexpr bool BIsFloatStatType( ETavokUserStatType eType )
{
	return eType == k_ETavokUserStatTypeFLOAT || eType == k_ETavokUserStatTypeAVGRATE;
}

constexpr bool BIsNumericStatType( ETavokUserStatType eType )
{
	return eType == k_ETavokUserStatTypeINT || BIsFloatStatType( eType );
}

constexpr bool BIsAchievementStatType( ETavokUserStatType eType )
{
	return eType == k_ETavokUserStatTypeACHIEVEMENTS || eType == k_ETavokUserStatTypeGROUPACHIEVEMENTS;
}

// The value of "permission" in the section of a stat or an achievement: who may set it.
enum EStatPermission : int32
{
	k_EStatPermissionClient = 0,
	k_EStatPermissionGameServer = 1,
	k_EStatPermissionOfficialGameServer = 2,
};

EStatPermission GetStatPermission( const KeyValues *pkvField );  // NULL counts as an empty section

struct StatDefinition_t
{
	KeyValues *m_pkvStat = NULL;
	ETavokUserStatType m_eType = k_ETavokUserStatTypeINVALID;  // any number, if the loader has refused the stat
};

struct AchievementLookupInfo_t
{
	const char *m_pchName = "";
	uint16 m_nStatID = 0;
	int32 m_nBit = 0;
};

// An achievement that follows a numeric stat.
struct ProgressRef_t
{
	AchievementLookupInfo_t m_achievement;
	KeyValues *m_pkvAchievement;
	KeyValues *m_pkvProgress;
	const char *m_pchOperand;  // the numeric stat's name
};

class ClUserGameStatsSchema
{
public:
	using UserMap_t = CUtlMap< CTavokID, std::unique_ptr< ClUserGameStats > >;

	ClUserGameStatsSchema();
	~ClUserGameStatsSchema();

	// Replaces the definition. The users keep their values, except those of stats that no longer exist. If the buffer holds
	// no schema, this asserts, returns false and changes nothing. A faulty stat or achievement asserts and is left out.
	[[nodiscard]] bool InitFromBuffer( CUtlBuffer &buf, bool bText );

	KeyValues *GetKV() const { return m_pkvSchema; }
	int32 GetVersion() const { return m_pkvSchema->GetInt( "version", -1 ); }

	// Lookups. Names match without regard to case, and NULL matches nothing. Only numeric stats have names.
	const StatDefinition_t *FindStatDefinition( uint16 nStatID ) const { return m_mapStats.FindElement( uint32( nStatID ) ); }
	bool BGetStatIDByName( const char *pchName, uint16 *pnStatID ) const;
	bool BFindAchievement( const char *pchName, uint16 *pnStatID, int32 *pnBit ) const;

	// Both lists are in the order of the names. They are sorted on first use, because most games never ask for them and
	// sorting would take as long as all the rest of loading.
	std::span< const char *const > GetStatNames();
	std::span< const AchievementLookupInfo_t > GetAchievements();

	// By the id of the numeric stat. A stat has one entry for each achievement that follows it.
	const CUtlMap< uint16, ProgressRef_t > &GetProgressRefs() const { return m_mapProgressRefs; }

	// The loaded users. FindUserGameStats counts as a use of the values, which delays their unloading.
	const UserMap_t &GetUsers() const { return m_mapUserGameStats; }
	ClUserGameStats *FindUserGameStats( CTavokID tavokID ) const;
	void SetUserGameStats( CTavokID tavokID, std::unique_ptr< ClUserGameStats > pStats );  // deletes the user's former values
	void RemoveUserGameStats( CTavokID tavokID );

	CGlobalStats &GetGlobalStats() { return m_globalStats; }
	CAchievementPercentages &GetPercentages() { return m_percentages; }

	void Validate( CValidator &validator, const char *pchName );

private:
	struct CaselessName_t
	{
		uint32 operator()( const char *pch ) const { return MurmurHash3_32( pch, strlen( pch ), k_nMurmurHashMapSeed, true ); }
		bool operator()( const char *pchLeft, const char *pchRight ) const { return Q_stricmp( pchLeft, pchRight ) == 0; }
	};

	template < class T >
	using NameMap_t = CUtlHashMap< const char *, T, CaselessName_t, CaselessName_t >;

	void BuildTables( KeyValues &kvStats );
	void AddStat( KeyValues &kvStat, CUtlVector< ProgressRef_t > &vecProgress );
	void AddAchievements( uint16 nStatID, KeyValues &kvStat, CUtlVector< ProgressRef_t > &vecProgress );
	void AddProgressRef( ProgressRef_t ref );

	CKeyValuesAutoDelete m_pkvSchema;
	CUtlHashMap< uint32, StatDefinition_t > m_mapStats;
	NameMap_t< uint16 > m_mapStatsNames;
	NameMap_t< AchievementLookupInfo_t > m_mapAchievementNames;
	CUtlMap< uint16, ProgressRef_t > m_mapProgressRefs;

	CUtlVector< const char * > m_vecStatNames;  // empty until it is asked for
	CUtlVector< AchievementLookupInfo_t > m_vecAchievements;
	bool m_bAchievementsSorted = false;

	UserMap_t m_mapUserGameStats;
	CGlobalStats m_globalStats;
	CAchievementPercentages m_percentages;
};
