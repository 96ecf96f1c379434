/*
 * Decides when a server list may send its next query. BMaySend refills the ping tokens and clears
 * the byte count once a period has passed, then tests both; CountQuery charges both. The two are
 * separate so that a query which is allowed but then not sent costs nothing.
 */
#include "clientdll/matchmaking/browser/querypacer.h"

#include "common/settings/registrymanager.h"
#include "core0/strtools.h"

#include <algorithm>
#include <math.h>

namespace
{
constexpr double k_flMinRate = 2500;
constexpr double k_flDefaultRate = 7500;
constexpr double k_flPeriod = 0.1;
constexpr double k_flBytesPerQuery = 64;

double PingsPerMinuteAtRate( double flRate )
{
	return flRate < 5000 ? 500 : flRate < 8000 ? 1000 : flRate < 15000 ? 1500 : flRate < 25000 ? 3000 : 5000;
}

int MaxOutstandingAtRate( double flRate )
{
	// The lowest rate, 2500, gives trunc( 3.27 ) * 4 = 12 queries. The default of 7500 gives 9 * 8
	// = 72, which is cut to 50.
	const double flQueries = trunc( 170 * flRate / 1000 / 130 ) * ( flRate < 7000 ? 4 : 8 );
	return int( std::min( 50.0, flQueries ) );
}

double ReadSetting( const char *pchCafeName, const char *pchName, double flDefault )
{
	char szValue[32] = "";
	auto BRead = [&]( const char *pchValueName ) {
		return GetRegistryManager()->BGetValueStr(
			k_ERegKeyRootCurrentUser, "Software\\Zorvo\\Tavok", pchValueName, szValue, sizeof( szValue ) );
	};
	// An empty cafe value counts as absent, so the user's own setting is read next.
	return ( BRead( pchCafeName ) && szValue[0] ) || BRead( pchName ) ? Q_atof( szValue ) : flDefault;
}
}  // namespace

CQueryPacer::CQueryPacer( double flRate, double flPingsPerMinute )
	: m_flRate( std::max( k_flMinRate, flRate ) ),
	  m_flPingBudget( ( flPingsPerMinute > 0 ? flPingsPerMinute : PingsPerMinuteAtRate( m_flRate ) ) / 60 ),
	  m_cMaxOutstanding( MaxOutstandingAtRate( m_flRate ) )
{}

CQueryPacer CQueryPacer::FromRegistry()
{
	return CQueryPacer( ReadSetting( "CafeRate", "Rate", k_flDefaultRate ),
		ReadSetting( "CafeMaxServerBrowserPingsPerMin", "MaxServerBrowserPingsPerMin", 0 ) );
}

bool CQueryPacer::BMaySend( double flNow )
{
	if ( flNow - m_flPeriodStart > k_flPeriod )
	{
		// A budget below one query a second must still be able to save up a whole query.
		const double flMaxTokens = std::max( m_flPingBudget, 1.0 );
		m_flPingTokens = std::min( flMaxTokens, m_flPingTokens + ( flNow - m_flPeriodStart ) * m_flPingBudget );
		m_flBytesThisPeriod = 0;
		m_flPeriodStart = flNow;
	}

	const double flElapsed = flNow - m_flPeriodStart;
	// Right after a refill no time has elapsed, and the rate test would refuse even the first
	// query. At 7500 bytes a second, the second one must wait until 128 / 7500 = 0.017 seconds
	// into the period.
	return m_flPingTokens >= 1 && ( flElapsed <= 0 || k_flBytesPerQuery + m_flBytesThisPeriod <= m_flRate * flElapsed );
}

void CQueryPacer::CountQuery()
{
	m_flBytesThisPeriod += k_flBytesPerQuery;
	m_flPingTokens -= 1;
}
