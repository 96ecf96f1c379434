#pragma once

// Statistics of the client that the service may ask for, such as the number of connections to peers. Only the kinds that it
// has asked for are uploaded, a few seconds after a change and only while the session is logged on.
//
//	pUser->GetCMInterface().GetClientStats().AddClientStat( k_EClientStatP2PConnectionsDirect, +1 );

#include "common/jobs/scheduledfunction.h"
#include "public/core1/utlvector.h"
#include "public/types/session.h"

class CCMInterface;
class CMsgClientRequestedClientStats;

class CClientStats
{
public:
	explicit CClientStats( CCMInterface &session ) : m_session( session ) {}

	// Moves a running total.
	void AddClientStat( EClientStat eClientStat, int32 nDelta );
	// Reports one value. The three ids may each be their "invalid" constant.
	void AddClientStat2( EClientStat eClientStat, int64 llValue, AppId_t nAppID, CellID_t nCellID, DepotId_t nDepotID );

	void RecvMsgClientRequestedClientStats( const CMsgClientRequestedClientStats &body );

	void Validate( CValidator &validator, const char *pchName );

private:
	struct ClientStat_t
	{
		int64 m_llTotal = 0;
		bool m_bUpload = false;
		uint16 m_eAggregation = 0;
	};

	// A value that waits for its upload. An id that is "invalid" is not sent.
	struct ClientStat2Detail_t
	{
		EClientStat m_eClientStat;
		int64 m_llValue;
		RTime32 m_rtimeOfDay;
		CellID_t m_nCellID = k_uCellIDInvalid;
		DepotId_t m_nDepotID = k_uDepotIdInvalid;
		AppId_t m_nAppID = k_uAppIdInvalid;
	};

	void AggregateClientStat( const ClientStat2Detail_t &detail );
	void ScheduleUploadClientStats();
	void ScheduledUploadClientStats();

	CCMInterface &m_session;
	ClientStat_t m_rgClientStats[k_EClientStatMax];
	CUtlVector< ClientStat2Detail_t > m_vecClientStatsChanges;
	CScheduledFunction< CClientStats > m_ScheduledUploadClientStats{ this, &CClientStats::ScheduledUploadClientStats };
};
