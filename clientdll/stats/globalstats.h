#pragma once

// What the service knows about all players of a game: totals of its stats, day by day, and how common each achievement is. The
// game's ClUserGameStatsSchema owns these values, and keeps them when its definition is replaced.

#include "public/core1/utlmap.h"
#include "public/core1/utlvector.h"
#include "public/tavoktypes.h"

#include <span>

class CMsgClientUGSGetGlobalStats;
class CMsgClientUGSGetGlobalStatsResponse;
class KeyValues;
struct AchievementLookupInfo_t;

class ClGlobalStat
{
public:
	using Data_t = int64;  // for a FLOAT stat, the bits of a double

	void Validate( CValidator &validator, const char *pchName ) { m_vecHistory.Validate( validator, pchName ); }

	Data_t m_total = 0;
	CUtlVector< Data_t > m_vecHistory;  // element 0 is the newest day; days past the end have the value 0
};

class CGlobalStats
{
public:
	static constexpr int k_cMaxHistoryDays = 60;

	// Writes into the request which values are cached, so that the reply can leave them out.
	void DescribeCache( CMsgClientUGSGetGlobalStats &request ) const;

	// Moves the history to the reply's current day, and overwrites the values that the reply carries.
	void ApplyReply( const CMsgClientUGSGetGlobalStatsResponse &reply, int32 cHistoryDaysRequested );

	// NULL if no reply has carried the stat.
	const ClGlobalStat *Find( uint16 nStatID ) const { return m_mapGlobalStats.FindElement( nStatID ); }

	int GetDaysCached() const { return m_nGlobalStatsDaysCached; }  // the most that were ever requested
	ClGlobalStat::Data_t GetHistoryValue( const ClGlobalStat &stat, int cDaysAgo ) const;

	void Validate( CValidator &validator, const char *pchName ) { m_mapGlobalStats.Validate( validator, pchName ); }

private:
	void ShiftToDay( uint32 unNewDay );
	void SetValue( int32 nStatID, uint32 unDayID, ClGlobalStat::Data_t data );

	CUtlMap< uint16, ClGlobalStat > m_mapGlobalStats;
	RTime32 m_rtGlobalStatsLastRequested = 0;  // the service's time stamp of the last reply
	int32 m_nGlobalStatsDaysCached = 0;
	uint32 m_nGlobalStatsFirstDayCached = 0;  // the service's number of the day in history element 0
};

struct AchievementLookupAndPctInfo_t
{
	void Validate( CValidator &validator, const char *pchName ) { m_strName.Validate( validator, pchName ); }

	CUtlString m_strName;
	float m_flPercent = 0;
};

class CAchievementPercentages
{
public:
	// Rebuilds the list from the achievements, which are sorted by name. One that the reply leaves out has 0 percent.
	// pkvReported is the reply's list of "name" and "percent", or NULL.
	void Rebuild( std::span< const AchievementLookupInfo_t > achievements, KeyValues *pkvReported );

	// The most common achievement first.
	std::span< const AchievementLookupAndPctInfo_t > GetList() const { return m_vecAchievementsByGlobalPercentage; }

	void Validate( CValidator &validator, const char *pchName )
	{
		m_vecAchievementsByGlobalPercentage.Validate( validator, pchName );
	}

private:
	CUtlVector< AchievementLookupAndPctInfo_t > m_vecAchievementsByGlobalPercentage;
};
