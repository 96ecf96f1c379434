#include "common/messages/msg.h"

#include "core1/validate.h"
#include "core1/zprofscope.h"
#include "public/temptextbuffer.h"

#include <algorithm>
#include <ranges>
#include <vector>

namespace
{
constinit MsgInfo_t s_rgMsgInfo[] = {
#define MSG( eName, nId, nFlags, serverType ) { eName, #eName, nFlags, k_EServerType##serverType },
#include "common/messages/emsg_table.inc"
#undef MSG
};

struct StatsLine_t
{
	const MsgInfo_t *m_pInfo;
	uint32 m_cSent;
	uint64 m_cubSent;
	uint64 m_ulSortKey;
};

void PrintStatsRule()
{
	Msg( "----- ---------------------------------------------- ---------- -------------- ---------- -------\n" );
}

void PrintStatsLine( const StatsLine_t &line, uint64 ulSortKeyTotal )
{
	uint32 cubPerSend = line.m_cSent ? line.m_cubSent / line.m_cSent : 0;
	double flPercent = ulSortKeyTotal ? line.m_ulSortKey * 100.0 / ulSortKeyTotal : 0.0;
	Msg( "%5u %-46s %10u %14llu %10u %6.1f%%\n", line.m_pInfo->m_eMsg, line.m_pInfo->m_pchMsgName, line.m_cSent, line.m_cubSent,
		cubPerSend, flPercent );
}
}  // namespace

// Never destroyed, because other threads may still look up names while the process exits.
CMessageList *GMessageList()
{
	static CMessageList *const g_theMessageList = new CMessageList( s_rgMsgInfo, std::size( s_rgMsgInfo ) );
	return g_theMessageList;
}

const char *PchMsgNameFromEMsg( uint32 eMsg )
{
	const char *pchName;
	GMessageList()->GetMessageFlags( eMsg, &pchName );
	return pchName;
}

const char *MsgHdr_t::PchMsgName() const
{
	return PchMsgNameFromEMsg( m_EMsg );
}

const char *MsgHdr_t::GetHeaderDescription() const
{
	return FormatTempText( "msg %s, job source %llu, job target %llu", PchMsgName(), m_jobIdSource, m_jobIdTarget );
}

const char *ExtendedClientMsgHdr_t::PchMsgName() const
{
	return PchMsgNameFromEMsg( m_EMsg );
}

const char *ExtendedClientMsgHdr_t::GetHeaderDescription() const
{
	return FormatTempText( "client msg %s, job source %llu, job target %llu, TavokID %s", PchMsgName(), m_jobIdSource,
		m_jobIdTarget, m_tavokId.FormatText() );
}

CMessageList::CMessageList( MsgInfo_t *pInfos, int cInfos )
{
	for ( int i = 0; i < cInfos; i++ )
	{
		MsgInfo_t *&pInfo = m_mapInfos.FindOrInsert( pInfos[i].m_eMsg );
		AssertMsg( !pInfo, "duplicate hash for %s (colliding with %s)- needs to be renamed \n", pInfos[i].m_pchMsgName,
			pInfo->m_pchMsgName );
		pInfo = &pInfos[i];
	}
}

uint32 CMessageList::GetMessageFlags( uint32 eMsg, const char **ppchName, int *peServerType ) const
{
	ZPROF_SCOPE( "GetMessageFlags", ServerMain );
	const MsgInfo_t *pInfo = m_mapInfos.FindOrDefault( eMsg );
	if ( ppchName )
		*ppchName = pInfo ? pInfo->m_pchMsgName : "Unknown";
	if ( !pInfo )
		return 0;

	if ( peServerType )
		*peServerType = pInfo->m_eServerType;
	return pInfo->m_nFlags;
}

void CMessageList::TrackSend( uint32 eMsg, uint32 cubBytes )
{
	MsgInfo_t *pInfo = m_mapInfos.FindOrDefault( eMsg );
	if ( !pInfo )
		return;

	pInfo->m_cSent++;
	pInfo->m_cubSent += cubBytes;
	if ( m_bSinceResetStats )
	{
		pInfo->m_cSentSinceReset++;
		pInfo->m_cubSentSinceReset += cubBytes;
	}
}

void CMessageList::EnableSinceResetStats( bool bEnable )
{
	m_bSinceResetStats = bEnable;
	if ( !bEnable )
		return;

	for ( auto &[eMsg, pInfo] : m_mapInfos )
	{
		pInfo->m_cSentSinceReset = 0;
		pInfo->m_cubSentSinceReset = 0;
	}
}

void CMessageList::PrintStats( bool bShowAll, bool bByCount, bool bSinceReset ) const
{
	std::vector< StatsLine_t > vecLines;
	uint64 ulSortKeyTotal = 0;
	for ( const auto &[eMsg, pInfo] : m_mapInfos )
	{
		uint32 cSent = bSinceReset ? pInfo->m_cSentSinceReset : pInfo->m_cSent;
		uint64 cubSent = bSinceReset ? pInfo->m_cubSentSinceReset : pInfo->m_cubSent;
		if ( cSent == 0 && !bShowAll )
			continue;
		vecLines.push_back( { pInfo, cSent, cubSent, bByCount ? cSent : cubSent } );
		ulSortKeyTotal += vecLines.back().m_ulSortKey;
	}
	std::ranges::stable_sort( vecLines, {}, &StatsLine_t::m_ulSortKey );

	Msg( "EMsg  MessageName                                    Times Sent     Bytes Sent    PerSend       %%\n" );
	PrintStatsRule();
	for ( const StatsLine_t &line : std::views::reverse( vecLines ) )
		PrintStatsLine( line, ulSortKeyTotal );
	PrintStatsRule();
}

DEFINE_VALIDATE( CMessageList, m_mapInfos )
