#include "clientdll/content/download/csinterface.rates.h"

#include "clientdll/cm/cminterface.h"
#include "clientdll/content/download/csinterface.internal.h"
#include "clientdll/engine/config/configstore.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "common/log/enum_names.h"
#include "common/messages/msgprotobuf.h"
#include "core1/convar.h"
#include "core1/validate.h"
#include "tavokmessages_clientserver.pb.h"

static ConVar s_cSecUploadDownloadRates( "@cSecUploadDownloadRates", "300" );

namespace
{
constexpr uint64 k_ulAggregateKey = 0;
constexpr int64 k_cMicroSecBetweenSaves = 30'000'000;

constexpr char k_pchRatesKey[] = "DownloadRates";
using ConfigKey_t = CFormatBuffer< 256 >;
}  // namespace

void DownloadTimer_t::TransferStart( const void *pRequest )
{
	AssertOrReturn( m_RequestMap.InvalidIndex() == m_RequestMap.Find( pRequest ) );
	if ( m_RequestMap.IsEmpty() )
		m_timeStart.SetToServerTime();
	m_RequestMap.InsertOrOverwrite( pRequest, m_listLRU.AddToTail( CSTime() ) );
}

void DownloadTimer_t::TransferComplete( const void *pRequest, uint32 cubReceived, bool bFailed, bool bAggregate )
{
	const int iRequest = m_RequestMap.Find( pRequest );
	AssertAsOrReturn(
		iRequest != m_RequestMap.InvalidIndex(), "DownloadTimer_t::TransferComplete - failed to find pRequest in m_RequestMap" );
	const CSTime timeStart = m_listLRU[m_RequestMap.Element( iRequest )];
	m_listLRU.Free( m_RequestMap.Element( iRequest ) );
	m_RequestMap.RemoveAt( iRequest );

	if ( !bFailed && bAggregate )
	{
		m_usTotal += m_timeStart.GetMicroSecsPassed();
		m_cubTotal += cubReceived;
		m_timeStart.SetToServerTime();
	}
	else if ( !bFailed )
	{
		AddInterval( { timeStart, CSTime(), cubReceived } );
	}
	CountSettledIntervals();
}

// The new interval ends later than all others. The intervals that it touches are merged into it.
void DownloadTimer_t::AddInterval( Interval_t interval )
{
	while ( !m_llCompletedRequests.IsEmpty() )
	{
		const Interval_t &previous = m_llCompletedRequests[m_llCompletedRequests.Tail()];
		if ( previous.m_timeEnd < interval.m_timeStart )
			break;
		interval.m_timeStart = std::min( interval.m_timeStart, previous.m_timeStart );
		interval.m_cubReceived += previous.m_cubReceived;
		m_llCompletedRequests.Free( m_llCompletedRequests.Tail() );
	}
	m_llCompletedRequests.AddToTail( interval );
}

void DownloadTimer_t::CountSettledIntervals()
{
	const CSTime timeOldestStart = m_listLRU.IsEmpty() ? CSTime() : m_listLRU[m_listLRU.Head()];
	while ( !m_llCompletedRequests.IsEmpty() && m_llCompletedRequests[m_llCompletedRequests.Head()].m_timeEnd <= timeOldestStart )
	{
		const Interval_t interval = m_llCompletedRequests.PopHead();
		m_usTotal += interval.m_timeEnd.LTime() - interval.m_timeStart.LTime();
		m_cubTotal += interval.m_cubReceived;
	}
}

void DownloadTimer_t::Validate( CValidator &validator, const char * )
{
	ValidateOwned( m_listLRU, m_RequestMap, m_llCompletedRequests );
}

void CDownloadRates::TransferStart( uint64 ulSourceKey, const void *pRequest )
{
	m_mapDownloadTimers.FindOrInsert( ulSourceKey ).TransferStart( pRequest );
	m_mapDownloadTimers.FindOrInsert( k_ulAggregateKey ).TransferStart( pRequest );
}

void CDownloadRates::TransferComplete( uint64 ulSourceKey, const void *pRequest, uint32 cubReceived, bool bFromOtherSession )
{
	if ( !m_ScheduledRateSave.BIsScheduled() && BUploadPeriodIsOver() )
		m_timeRateUploadPeriod.SetToServerTime();
	ScheduleSave();

	DownloadTimer_t *pTimer = m_mapDownloadTimers.FindElement( ulSourceKey );
	AssertAsOrReturn( pTimer, "CDepotDownloadMgr::TransferComplete - failed to find timer for this sourceID" );
	pTimer->TransferComplete( pRequest, cubReceived, cubReceived == 0 || bFromOtherSession, false );
	m_mapDownloadTimers.FindOrInsert( k_ulAggregateKey ).TransferComplete( pRequest, cubReceived, cubReceived == 0, true );
}

bool CDownloadRates::BUploadPeriodIsOver() const
{
	return BIsUnset( m_timeRateUploadPeriod ) || WholeSecondsSince( m_timeRateUploadPeriod ) > s_cSecUploadDownloadRates.GetInt();
}

void CDownloadRates::ScheduleSave()
{
	if ( !m_ScheduledRateSave.BIsScheduled() )
		m_ScheduledRateSave.Schedule( k_cMicroSecBetweenSaves );
}

// Saves repeat until an upload has been tried. The next transfer starts them again.
void CDownloadRates::OnSaveDue()
{
	SaveDownloadRates();
	if ( BUploadPeriodIsOver() )
	{
		if ( m_pUser->BLoggedOn() )
			return UploadDownloadRates();
		m_timeRateUploadPeriod.SetToServerTime();
	}
	ScheduleSave();
}

void CDownloadRates::SaveDownloadRates()
{
	CConfigStore &store = m_pUser->GetConfigStore();
	store.RemoveKey( k_EConfigStoreUserLocal, k_pchRatesKey );
	for ( const auto &[ulSourceKey, timer] : m_mapDownloadTimers )
	{
		if ( timer.m_cubTotal == 0 )
			continue;

		// The type is checked because the key may come from a damaged file.
		const auto eType =
			EContentDownloadSourceType( ulSourceKey >> 32 <= k_EContentDownloadSourceTypeProxy ? ulSourceKey >> 32 : 0 );
		const int cSeconds = timer.m_usTotal / k_cMicroSecPerSecond;
		LogDownloadDetail( "(%s,%d) Saving download rate info %s, %d sec (%.2f Mbps)\n",
			PchNameFromEContentDownloadSourceType( eType ), int32( ulSourceKey ), Q_pretifymem( timer.m_cubTotal, 0, true ),
			cSeconds, timer.m_usTotal ? timer.m_cubTotal * 8.0 / timer.m_usTotal : 0.0 );
		store.SetUint64(
			k_EConfigStoreUserLocal, ConfigKey_t( "%s\\%llu\\bytes", k_pchRatesKey, ulSourceKey ), timer.m_cubTotal );
		store.SetInt( k_EConfigStoreUserLocal, ConfigKey_t( "%s\\%llu\\seconds", k_pchRatesKey, ulSourceKey ), cSeconds );
	}
}

void CDownloadRates::LoadDownloadRates()
{
	if ( !m_mapDownloadTimers.IsEmpty() )
		return;

	CConfigStore &store = m_pUser->GetConfigStore();
	for ( int iKey = 0, cKeys = store.GetSubKeyCount( k_EConfigStoreUserLocal, k_pchRatesKey ); iKey < cKeys; iKey++ )
	{
		const char *pchName = store.GetSubKeyName( k_EConfigStoreUserLocal, k_pchRatesKey, iKey );
		const int cSeconds = store.GetInt( k_EConfigStoreUserLocal, ConfigKey_t( "%s\\%s\\seconds", k_pchRatesKey, pchName ), 0 );
		DownloadTimer_t &timer = m_mapDownloadTimers.FindOrInsert( Q_strtoui64( pchName, NULL, 10 ) );
		timer.m_cubTotal = store.GetUint64( k_EConfigStoreUserLocal, ConfigKey_t( "%s\\%s\\bytes", k_pchRatesKey, pchName ), 0 );
		timer.m_usTotal = std::max( cSeconds, 0 ) * k_cMicroSecPerSecond;
		ScheduleSave();
	}
}

// Totals of less than a second say nothing about a source, and are dropped. If the message cannot be sent, all stay.
void CDownloadRates::UploadDownloadRates()
{
	CProtoBufMsg< CMsgDownloadRateStatistics > msg( k_EMsgClientDownloadRateStatistics );
	msg.Body().set_cell_id( GTavokEngine().GetCellID() );
	for ( const auto &[ulSourceKey, timer] : m_mapDownloadTimers )
	{
		if ( timer.m_cubTotal == 0 || timer.m_usTotal < k_cMicroSecPerSecond )
			continue;
		CMsgDownloadRateStatistics::StatsInfo &stats = *msg.Body().add_stats();
		stats.set_source_type( ulSourceKey >> 32 );
		stats.set_source_id( uint32( ulSourceKey ) );
		stats.set_seconds( timer.m_usTotal / k_cMicroSecPerSecond );
		stats.set_bytes( timer.m_cubTotal );
	}
	if ( msg.Body().stats_size() > 0 && !m_pUser->GetCMInterface().BSendProtoBufMsg( msg ) )
		return;

	for ( auto &[ulSourceKey, timer] : m_mapDownloadTimers )
		timer.m_usTotal = timer.m_cubTotal = 0;
	SaveDownloadRates();
	m_timeRateUploadPeriod.SetToServerTime();
}

DEFINE_VALIDATE( CDownloadRates, m_mapDownloadTimers )
