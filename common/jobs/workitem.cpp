#include "common/jobs/workitem.h"

#include "common/jobs/jobmgr.h"

static_assert( std::atomic< CSTime >::is_always_lock_free );

static constinit std::atomic< uint32 > s_nEpoch = 0;

uint32 CWorkItem::StartEpoch()
{
	return ++s_nEpoch;
}

bool CWorkItem::BEnterPool( bool bHandedOver )
{
	if ( m_bQueued.exchange( true ) )
		return false;
	m_nEpoch = s_nEpoch;
	m_bHandedOver = bHandedOver;
	m_bDispatched = m_bAbandoned = false;
	return true;
}

void CWorkItem::LeavePool()
{
	m_stTimeout.store( CSTime( 0 ), std::memory_order_relaxed );
	m_bQueued.store( false, std::memory_order_release );
}

void CWorkItem::SetJobID( JobID_t jobID )
{
	Assert( jobID != k_GIDNil );
	m_JobID = jobID;
}

bool CWorkItem::DispatchCompletedWorkItem( CJobMgr *pJobMgr )
{
	if ( m_bAbandoned )
		return true;
	if ( !pJobMgr || m_JobID == k_GIDNil )
	{
		AssertMsg( false, "CWorkItem::DispatchCompletedWorkItem: got a work item with no job ID" );
		return true;
	}

	const CJob *pJob = pJobMgr->FindJob( m_JobID );
	bool bGivenUp = pJob && m_nEpoch < pJob->m_nOldestAwaitedEpoch;
	return bGivenUp || pJobMgr->BRouteWorkItemCompleted( m_JobID, m_bFailed, false, true );
}

// The thread that gives up an item writes the time-out and then reads m_bRunning; the worker writes m_bRunning and then
// reads the time-out. All four are sequentially consistent, so at least one of the two sees what the other wrote.
void CWorkItem::Expire()
{
	constexpr CSTime k_stLongAgo( -1 );
	RaceDetector_Ignore( &m_stTimeout, sizeof( m_stTimeout ) );
	m_stTimeout = k_stLongAgo;
}

bool CWorkItem::BIsRunning() const
{
	if ( m_bRunning )
		return true;
	RaceDetector_HappensAfter( &m_bRunning );
	return false;
}

bool CWorkItem::BBeginRun()
{
	m_bRunning = true;
	CSTime stTimeout = m_stTimeout;
	m_bFailed = stTimeout.LTime() != 0 && stTimeout.GetMicroSecsPassed() > 0;
	if ( m_bFailed )
		EndRun();
	return !m_bFailed;
}

void CWorkItem::EndRun()
{
	RaceDetector_HappensBefore( &m_bRunning );
	m_bRunning = false;
}
