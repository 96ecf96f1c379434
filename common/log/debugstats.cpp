#include "common/log/debugstats.h"

#include "core0/dbg.h"
#include "core0/debugstats.h"

CDebugStat::CDebugStat( const char *pchName ) : m_pValue( DebugStatsSystem()->RegisterDebugStat( pchName ) )
{
	Assert( m_pValue != __null );
}

CDebugStat::~CDebugStat()
{
	if ( m_pValue )
		Assert( DebugStatsSystem()->DeregisterDebugStat( m_pValue ) );
}
