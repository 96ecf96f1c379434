#include "common/jobs/jobevent.h"

#include "common/jobs/jobmgr.h"

void CJobEvent::YieldingWait( uint32 cMicroSecondsMax )
{
	CJob &job = GJobCur();
	m_pJobMgr = job.GetJobMgr();
	m_JobID = job.GetJobID();
	m_ScheduledTimeout.Schedule( cMicroSecondsMax );

	// The job's own time limit ends the wait like a signal.
	std::ignore = job.BYieldingWaitForWorkItemCompletion();
	m_pJobMgr = NULL;
	m_ScheduledTimeout.Cancel();
}

void CJobEvent::Signal()
{
	// The waiting job may have been deleted.
	CJobMgr *pJobMgr = std::exchange( m_pJobMgr, nullptr );
	if ( pJobMgr )
		pJobMgr->BRouteWorkItemCompleted( m_JobID, false, false, false );
}
