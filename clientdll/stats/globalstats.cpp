/*
 * Keeps a game's global stat values and achievement percentages in the form in which they are
 * queried. A reply first moves every history to the service's current day and only then stores its
 * values, because a value's place in the history is its distance from that day. DescribeCache
 * reports the time stamp and the days held from earlier replies, so the next request builds on
 * them. The achievement list is rebuilt from scratch each time and ends up ordered by percentage.
 */
#include "clientdll/stats/globalstats.h"

#include "clientdll/stats/statsschema.h"
#include "tavokmessages_clientserver.pb.h"

#include <algorithm>
#include <math.h>

// This day number stands for the total of all time.
static constexpr uint32 k_unDayIDTotal = 0;

void CGlobalStats::DescribeCache( CMsgClientUGSGetGlobalStats &request ) const
{
	request.set_time_last_requested( m_rtGlobalStatsLastRequested );
	request.set_first_day_cached( m_nGlobalStatsFirstDayCached );
	request.set_days_cached( m_nGlobalStatsDaysCached );
}

void CGlobalStats::ApplyReply( const CMsgClientUGSGetGlobalStatsResponse &reply, int32 cHistoryDaysRequested )
{
	m_rtGlobalStatsLastRequested = reply.timestamp();
	// The number of days never falls, so a later request for fewer days does not shrink what
	// counts as cached.
	m_nGlobalStatsDaysCached = std::max( m_nGlobalStatsDaysCached, cHistoryDaysRequested );
	if ( m_nGlobalStatsDaysCached != 0 )
		ShiftToDay( reply.day_current() );

	// Of a day that the reply lists twice, only the last entry counts.
	CUtlMap< uint32, const CMsgClientUGSGetGlobalStatsResponse::Day * > mapDays;
	for ( const auto &day : reply.days() )
		mapDays.InsertOrOverwrite( day.day_id(), &day );
	for ( const auto &[unDayID, pDay] : mapDays )
	{
		for ( const auto &stat : pDay->stats() )
			SetValue( stat.stat_id(), unDayID, stat.data() );
	}
}

void CGlobalStats::ShiftToDay( uint32 unNewDay )
{
	AssertOrReturn( unNewDay >= m_nGlobalStatsFirstDayCached );
	// If the first cached day is 100 and the new one is 103, three days have passed: a full
	// history is cut to its newest 57 values and three elements go in front. A gap of 60 days or
	// more pushes out all old values.
	const int cDaysPassed = std::min< uint32 >( unNewDay - m_nGlobalStatsFirstDayCached, k_cMaxHistoryDays );
	m_nGlobalStatsFirstDayCached = unNewDay;

	for ( auto &[nStatID, stat] : m_mapGlobalStats )
	{
		if ( stat.m_vecHistory.IsEmpty() )
			continue;
		stat.m_vecHistory.SetCount( std::min( stat.m_vecHistory.Count(), k_cMaxHistoryDays - cDaysPassed ) );
		stat.m_vecHistory.InsertCountBefore( 0, cDaysPassed );
	}
}

void CGlobalStats::SetValue( int32 nStatID, uint32 unDayID, ClGlobalStat::Data_t data )
{
	// The map's key has 16 bits, so a larger id would be cut down and land on another stat.
	AssertAsOrReturn( nStatID >= 0 && nStatID < 0xFFFF, "stat.stat_id() < 0xFFFF" );
	ClGlobalStat &stat = m_mapGlobalStats.FindOrInsert( nStatID );
	if ( unDayID == k_unDayIDTotal )
	{
		stat.m_total = data;
		return;
	}

	AssertAsOrReturn( unDayID <= m_nGlobalStatsFirstDayCached, "unDayID <= unDayZero" );
	const uint32 cDaysAgo = m_nGlobalStatsFirstDayCached - unDayID;
	if ( cDaysAgo >= k_cMaxHistoryDays )
		return;
	// With day 100 as the newest, a value for day 97 goes to element 3, and the history grows to
	// at least four elements. Day 40 would be 60 days ago and was dropped above.
	stat.m_vecHistory.SetCount( std::max< int >( stat.m_vecHistory.Count(), cDaysAgo + 1 ) );
	stat.m_vecHistory[cDaysAgo] = data;
}

ClGlobalStat::Data_t CGlobalStats::GetHistoryValue( const ClGlobalStat &stat, int cDaysAgo ) const
{
	AssertAsOrReturn( m_rtGlobalStatsLastRequested != 0, "Global stats not initialized, so we shouldn't be here", 0 );
	return stat.m_vecHistory.IsValidIndex( cDaysAgo ) ? stat.m_vecHistory[cDaysAgo] : 0;
}

void CAchievementPercentages::Rebuild( std::span< const AchievementLookupInfo_t > achievements, KeyValues *pkvReported )
{
	auto &vecList = m_vecAchievementsByGlobalPercentage;
	vecList.RemoveAll();
	for ( const AchievementLookupInfo_t &achievement : achievements )
		vecList.AddToTail( { achievement.m_pchName } );

	for ( KeyValues *pkv = pkvReported ? pkvReported->GetFirstSubKey() : NULL; pkv; pkv = pkv->GetNextKey() )
	{
		const char *pchName = pkv->GetString( "name", NULL );
		if ( !pchName )
			continue;
		// The binary search relies on the list still being in caseless name order, so the sort by
		// percentage has to come last.
		auto *pEntry = std::ranges::lower_bound( vecList, pchName, CCaselessLess(),
			[]( const AchievementLookupAndPctInfo_t &entry ) { return entry.m_strName.Get(); } );
		if ( pEntry == vecList.end() || Q_stricmp( pEntry->m_strName, pchName ) != 0 )
			continue;

		// The sort below needs numbers that can be compared.
		const float flPercent = pkv->GetFloat( "percent" );
		pEntry->m_flPercent = isnan( flPercent ) ? 0 : flPercent;
	}

	// A stable sort keeps achievements with equal percentages in name order.
	std::ranges::stable_sort( vecList, std::greater(), &AchievementLookupAndPctInfo_t::m_flPercent );
}
