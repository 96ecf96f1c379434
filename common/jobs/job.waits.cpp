// The waits that only involve the job manager. First come the functions that a job calls, then the manager's part of each. The
// frequent ones are inlined into a single function; job.switch.h explains why.

#include "common/jobs/job.switch.h"

#include "public/rtime.h"

constexpr uint64 k_cMicroSecTimeSlice = 10000;

[[gnu::flatten]] bool CJob::BYieldingSleepForTime( uint32 cMicrosecondsToSleep )
{
	return m_pJobMgr->BYieldingPauseJobForSleep( *this, cMicrosecondsToSleep );
}

// The limit is tested only before the sleep, so the job can wake up after it. With a limit of
// 5000000, 4990000 already passed and a sleep of 20000, it returns at about 5010000. False means
// either that the limit had passed, without a pause, or that the sleep itself failed.
bool CJob::BYieldingSleepUnlessExpired( uint32 cMicroSeconds, const CSTime &stStart, int64 cMicroSecondsLimit )
{
	return stStart.GetMicroSecsPassed() <= cMicroSecondsLimit && BYieldingSleepForTime( cMicroSeconds );
}

bool CJob::BYieldingSleepUnlessExpiredSeconds( uint32 cMicroSeconds, const CRTime &rtStart, int cSecondsLimit )
{
	return rtStart.CSecsPassed() <= cSecondsLimit && BYieldingSleepForTime( cMicroSeconds );
}

[[gnu::flatten]] bool CJob::BYieldingYield()
{
	return m_pJobMgr->BYieldingPauseJobForYield( *this );
}

bool CJob::BYieldingYieldIfTimeSliceUsed( bool *pbYielded )
{
	return m_pJobMgr->BYieldingPauseJobIfTimeSliceUsed( *this, pbYielded );
}

[[gnu::flatten]] bool CJob::BYieldingWaitForWorkItemCompletion()
{
	return m_pJobMgr->BYieldingPauseJobForWorkItem( *this );
}

bool CJob::BYieldingWaitForAsyncFileRead( uint32 *punResult, uint32 *punStatus )
{
	return m_pJobMgr->BYieldingPauseJobForAsyncFileRead( *this, punResult, punStatus );
}

bool CJob::BYieldingWaitForAsyncFileWrite( uint32 *punResult, uint32 *punStatus )
{
	return m_pJobMgr->BYieldingPauseJobForAsyncFileWrite( *this, punResult, punStatus );
}

bool CJob::BYieldingWaitForAsyncOps()
{
	return m_pJobMgr->BYieldingPauseJobForAsyncOps( *this );
}

bool CJob::BYieldingWaitForIOCompletion()
{
	return m_pJobMgr->BYieldingPauseJobForIOCPCompletion( *this );
}

bool CJob::BYieldingWaitForGenericContext( void *pvContext )
{
	return m_pJobMgr->BYieldingPauseJobForGenericContext( *this, pvContext );
}

bool CJob::BYieldingWaitForSharedResource( bool bHighPriority )
{
	return m_pJobMgr->BYieldingPauseJobForSharedResource( *this, bHighPriority );
}

// The packet arrives through m_pNetPacket, and taking it out leaves NULL there for the next wait.
// *ppJobMsgInfo points into the manager and not at a copy, so read it before the job waits again.
// If the pause fails, *ppNetPacket is NULL and *ppJobMsgInfo is not written.
bool CJobMgr::BYieldingPauseJobForMsg( CJob &job, IMsgNetPacket **ppNetPacket, const JobMsgInfo_t **ppJobMsgInfo )
{
	*ppNetPacket = NULL;
	if ( !PauseJob( job, k_EJobPauseReasonNetworkMsg ) )
		return false;

	Assert( m_pNetPacket );
	*ppNetPacket = std::exchange( m_pNetPacket, nullptr );
	*ppJobMsgInfo = &m_JobMsgInfo;
	return *ppNetPacket != NULL;
}

bool CJobMgr::BYieldingPauseJobForSleep( CJob &job, uint32 cMicrosecondsToSleep )
{
	Assert( cMicrosecondsToSleep < k_cMicroSecJobPausedTimeout );
	Assert( 0 != cMicrosecondsToSleep );
	// The record must be queued before the pause, because BResumeSleepingJobs finds the job only
	// through it.
	m_QueueJobSleeping.Push( job.GetJobID(), CSTime( CSTime::LServerTimeCur() + cMicrosecondsToSleep ) );
	return PauseJob( job, k_EJobPauseReasonSleepForTime );
}

bool CJobMgr::BYieldingPauseJobForYield( CJob &job )
{
	AddJobToYieldList( m_ListJobsYieldingRegPri, job );
	return PauseJob( job, k_EJobPauseReasonYield );
}

bool CJobMgr::BYieldingPauseJobForYieldLowPri( CJob &job )
{
	AddJobToYieldList( m_ListJobsYieldingLowPri, job );
	return PauseJob( job, k_EJobPauseReasonYield );
}

bool CJobMgr::BYieldingPauseJobIfTimeSliceUsed( CJob &job, bool *pbYielded )
{
	Assert( &job == g_pJobCur );
	// The division drops fractions and the comparison is strict, so 10000 microseconds still fit
	// in the slice and 10001 do not.
	bool bUsed = ( ReadCycleCounter() - job.m_ulCyclesSlice ) / k_cCyclesPerMicroSecond > k_cMicroSecTimeSlice;
	if ( pbYielded )
		*pbYielded = bUsed;
	// An unused slice is a success without a pause. *pbYielded was set before the pause, so it
	// stays true even if the pause then fails.
	return !bUsed || BYieldingPauseJobForYieldLowPri( job );
}

// The queue is keyed by the time the job was created, not by when it began to wait. So a job that
// fails to get the resource and waits again keeps its rank by age. Being resumed is not enough for
// success: the work item failure flag also makes the result false.
bool CJobMgr::BYieldingPauseJobForSharedResource( CJob &job, bool bHighPriority )
{
	( bHighPriority ? m_QueueJobFightingHighPri : m_QueueJobFighting ).Push( job.GetJobID(), job.m_STimeCreated );
	EJobPauseReason ePauseReason = bHighPriority ? k_EJobPauseReasonSharedResourceHighPri : k_EJobPauseReasonSharedResource;
	return PauseJob( job, ePauseReason ) && !( job.m_unFlags & CJob::k_EOptionWorkItemFailed );
}

bool CJobMgr::BYieldingPauseJobForWorkItem( CJob &job )
{
	if ( PauseJob( job, k_EJobPauseReasonWorkItem ) )
		return !( job.m_unFlags & CJob::k_EOptionWorkItemFailed );
	// The pause ended without a completion, for example by a time-out, and the work item may still
	// be running. The new epoch separates work from before this point from what the job waits for
	// next.
	job.m_nOldestAwaitedEpoch = CWorkItem::StartEpoch();
	return false;
}

bool CJobMgr::BYieldingPauseJobForGenericContext( CJob &job, void *pvContext )
{
	// Set before the pause, so that the job can be matched by its context while it waits. It is
	// cleared on both outcomes, or a later lookup could match a context that this job no longer
	// waits for.
	job.m_pvGenericContext = pvContext;
	bool bRouted = PauseJob( job, k_EJobPauseReasonGenericContext );
	job.m_pvGenericContext = NULL;
	return bRouted;
}

bool CJobMgr::BYieldingPauseJobForAsyncOps( CJob &job )
{
	return PauseJob( job, k_EJobPauseReasonAsyncOps );
}

bool CJobMgr::BYieldingPauseJobForIOCPCompletion( CJob &job )
{
	return PauseJob( job, k_EJobPauseReasonIOCPCompletion );
}

bool CJobMgr::BYieldingPauseJobForAsyncFileRead( CJob &job, uint32 *punResult, uint32 *punStatus )
{
	return BPauseJobForAsyncFile( job, k_EJobPauseReasonAsyncFileRead, punResult, punStatus );
}

bool CJobMgr::BYieldingPauseJobForAsyncFileWrite( CJob &job, uint32 *punResult, uint32 *punStatus )
{
	return BPauseJobForAsyncFile( job, k_EJobPauseReasonAsyncFileWrite, punResult, punStatus );
}

// The result and status travel through two members of the manager, so they are copied as soon as
// the job resumes, before another file operation can replace them. On failure *punStatus is 0 and
// *punResult keeps the caller's old value.
bool CJobMgr::BPauseJobForAsyncFile( CJob &job, EJobPauseReason ePauseReason, uint32 *punResult, uint32 *punStatus )
{
	*punStatus = 0;
	if ( !PauseJob( job, ePauseReason ) )
		return false;
	*punResult = m_unAsyncFileResult;
	*punStatus = m_unAsyncFileStatus;
	return true;
}
