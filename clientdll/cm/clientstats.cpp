#include "clientdll/cm/clientstats.h"

#include "clientdll/cm/cminterface.h"
#include "common/messages/msgprotobuf.h"
#include "core0/system.h"
#include "core1/convar.h"
#include "core1/validate.h"
#include "public/rtime.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
ConVar s_cSecUploadRate( "ClientStatsUploadRateSeconds", "10" );

// How the service wants values of one kind combined while they wait for the upload.
enum EClientStatAggregateMethod
{
	k_EAggregateLatest = 0,
	k_EAggregateSum = 1,
	k_EAggregateEvent = 2,  // summed too
	k_EAggregateKeepAll = 3,
};
}  // namespace

// Each request replaces the one before. Only the low 16 bits of its numbers count.
void CClientStats::RecvMsgClientRequestedClientStats( const CMsgClientRequestedClientStats &body )
{
	for ( ClientStat_t &stat : m_rgClientStats )
		stat.m_bUpload = false;

	for ( const auto &request : body.stats_to_send() )
	{
		const uint16 iStat = request.client_stat();
		if ( iStat >= k_EClientStatMax )
			continue;
		m_rgClientStats[iStat].m_bUpload = true;
		m_rgClientStats[iStat].m_eAggregation = request.stat_aggregate_method();
	}
}

void CClientStats::AddClientStat( EClientStat eClientStat, int32 nDelta )
{
	AssertOrReturn( eClientStat >= 0 && eClientStat < k_EClientStatMax );
	ClientStat_t &stat = m_rgClientStats[eClientStat];
	stat.m_llTotal += nDelta;
	if ( nDelta == 0 || !stat.m_bUpload )
		return;

	m_vecClientStatsChanges.AddToTail( { eClientStat, stat.m_llTotal, CRTime::RTime32TimeCur() } );
	ScheduleUploadClientStats();
}

void CClientStats::AddClientStat2( EClientStat eClientStat, int64 llValue, AppId_t nAppID, CellID_t nCellID, DepotId_t nDepotID )
{
	AssertOrReturn( eClientStat >= 0 && eClientStat < k_EClientStatMax );
	if ( m_rgClientStats[eClientStat].m_bUpload )
		AggregateClientStat( { eClientStat, llValue, CRTime::RTime32TimeCur(), nCellID, nDepotID, nAppID } );
}

void CClientStats::AggregateClientStat( const ClientStat2Detail_t &detail )
{
	ClientStat2Detail_t *pFound = std::ranges::find_if( m_vecClientStatsChanges, [&]( const ClientStat2Detail_t &waiting ) {
		return waiting.m_eClientStat == detail.m_eClientStat && waiting.m_nCellID == detail.m_nCellID &&
			waiting.m_nDepotID == detail.m_nDepotID && waiting.m_nAppID == detail.m_nAppID;
	} );
	if ( pFound == m_vecClientStatsChanges.end() )
	{
		m_vecClientStatsChanges.AddToTail( detail );
		ScheduleUploadClientStats();
		return;
	}

	switch ( const int eAggregation = m_rgClientStats[detail.m_eClientStat].m_eAggregation )
	{
	case k_EAggregateLatest:
		*pFound = detail;
		break;
	case k_EAggregateSum:
	case k_EAggregateEvent:
		pFound->m_llValue = uint64( pFound->m_llValue ) + uint64( detail.m_llValue );  // a caller's values may overflow
		break;
	case k_EAggregateKeepAll:
		m_vecClientStatsChanges.AddToTail( detail );
		break;
	default:
		AssertMsg( false, "Unrecognized client stat aggregation method %d", eAggregation );
	}
}

void CClientStats::ScheduleUploadClientStats()
{
	if ( !m_ScheduledUploadClientStats.BIsScheduled() )
		m_ScheduledUploadClientStats.Schedule( int64( s_cSecUploadRate.GetInt() * 1e6 * WeakRandomFloat( 0.5f, 1.5f ) ) );
}

void CClientStats::ScheduledUploadClientStats()
{
	ZPROF_SCOPE( "CCMInterface::ScheduledUploadClientStats", ClientDLL );
	if ( m_vecClientStatsChanges.IsEmpty() )
		return;
	if ( !m_session.BLoggedOn() )
	{
		ScheduleUploadClientStats();
		return;
	}

	CProtoBufMsg< CMsgClientStat2 > msg( k_EMsgClientStat2 );
	for ( const ClientStat2Detail_t &detail : m_vecClientStatsChanges )
	{
		if ( !m_rgClientStats[detail.m_eClientStat].m_bUpload )
			continue;

		auto &sent = *msg.Body().add_stat_detail();
		sent.set_client_stat( detail.m_eClientStat );
		sent.set_ll_value( detail.m_llValue );
		sent.set_time_of_day( detail.m_rtimeOfDay );
		if ( detail.m_nCellID != k_uCellIDInvalid )
			sent.set_cell_id( detail.m_nCellID );
		if ( detail.m_nDepotID != k_uDepotIdInvalid )
			sent.set_depot_id( detail.m_nDepotID );
		if ( detail.m_nAppID != k_uAppIdInvalid )
			sent.set_app_id( detail.m_nAppID );
	}
	m_session.BSendProtoBufMsg( msg );
	m_vecClientStatsChanges.RemoveAll();
}

DEFINE_VALIDATE( CClientStats, m_vecClientStatsChanges )
