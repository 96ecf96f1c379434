/*
 * The condition is tested once by the job itself, then by BRun in each pass until it holds and the
 * event is signalled.
 */
#include "common/jobs/jobcondition.h"

CJobCondition::CJobCondition( CFrameFunctionMgr &frameFunctionMgr, std::function< bool() > fnCondition )
	: CBaseFrameFunction( "CJobCondition::BRun", k_EFrameTypeRunUntilCompleted ), m_fnCondition( std::move( fnCondition ) )
{
	frameFunctionMgr.Register( this );
}

void CJobCondition::YieldingWait()
{
	if ( m_fnCondition() )
		return;
	m_bWaiting = true;
	m_event.YieldingWait();
	// The wait may also end by its time limit, where BRun has not cleared the flag.
	m_bWaiting = false;
}

bool CJobCondition::BRun( const CCycleTimer & )
{
	if ( !m_bWaiting || !m_fnCondition() )
		return false;
	m_bWaiting = false;
	m_event.Signal();
	return true;
}
