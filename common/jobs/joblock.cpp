#include "common/jobs/joblock.h"

#include "common/jobs/job.switch.h"
#include "common/log/logger.h"

CLock::~CLock()
{
	WakeAllWaiters();
	Reset();
}

void CLock::Reset()
{
	while ( m_pJobToNotifyOnLockRelease )
		RemoveJobFromWaitQueue( m_pJobToNotifyOnLockRelease );
	if ( m_pJob )
		m_pJob->ClearLockHolder( this );
}

void CLock::AddJobToWaitQueue( CJob *pJob )
{
	if ( m_pJobWaitingQueueTail )
	{
		Assert( NULL == m_pJobWaitingQueueTail->m_pNextJobInLineForLock );
		m_pJobWaitingQueueTail->m_pNextJobInLineForLock = pJob;
	}
	else
	{
		Assert( NULL == m_pJobToNotifyOnLockRelease );
		m_pJobToNotifyOnLockRelease = pJob;
	}
	m_pJobWaitingQueueTail = pJob;
	m_unWaitingCount++;
	pJob->m_pWaitingOnLock = this;
}

// Every job that leaves the queue goes through this function. It is nearly always the first one.
void CLock::RemoveJobFromWaitQueue( CJob *pJob )
{
	CJob *pJobAhead = NULL;
	CJob **ppLink = &m_pJobToNotifyOnLockRelease;
	while ( *ppLink != pJob )
	{
		pJobAhead = *ppLink;
		ppLink = &pJobAhead->m_pNextJobInLineForLock;
	}

	*ppLink = std::exchange( pJob->m_pNextJobInLineForLock, nullptr );
	if ( m_pJobWaitingQueueTail == pJob )
		m_pJobWaitingQueueTail = pJobAhead;
	m_unWaitingCount--;
	pJob->m_pWaitingOnLock = NULL;
}

void CLock::WakeAllWaiters()
{
	while ( CJob *pJob = m_pJobToNotifyOnLockRelease )
	{
		RemoveJobFromWaitQueue( pJob );
		pJob->m_pJobMgr->WakeupLockedJob( *pJob );
	}
}

CScopedJobLock::CScopedJobLock( CLock *pLock ) : m_pLock( pLock )
{
	bool bAcquired = GJobCur().BYieldingAcquireLock( m_pLock );
	AssertAs( bAcquired, "GJobCur().BYieldingAcquireLock( m_pLock )" );
}

bool CJob::BYieldingAcquireLock( CLock *pLock )
{
	Assert( this == g_pJobCur );

	// Both errors are logged every time, but assert only once in a process.
	if ( m_pWaitingOnLock )
	{
		CLogger::Log(
			k_ELogGroupJob, k_ESpewWarning, 2, 1, "Job (%s) trying to wait on more than one lock at a time", GetName() );
		AssertOnce( m_pWaitingOnLock == NULL );
		return false;
	}
	if ( this == pLock->m_pJob )
	{
		CLogger::Log(
			k_ELogGroupJob, k_ESpewMessage, 2, 2, "Job (%s) is trying to take the same lock more than once", GetName() );
		AssertOnce( this != pLock->m_pJob );
		return true;
	}

	m_cLocksAcquired++;
	if ( !pLock->BIsLocked() )
	{
		TakeLock( pLock );
		return true;
	}
	if ( BWouldDeadlock( pLock ) )
	{
		CLogger::Log( k_ELogGroupJob, k_ESpewWarning, 2, 1, "Job (%s) would deadlock if it waited on desired lock\n", GetName() );
		return false;
	}
	return BYieldingWaitInLine( pLock );
}

// Returns whether waiting for the lock would be a deadlock. Each job waits for at most one lock, so the jobs that this one would
// wait for form a chain, which must not lead back to it.
bool CJob::BWouldDeadlock( const CLock *pLock ) const
{
	while ( pLock && pLock->m_pJob != this )
		pLock = pLock->m_pJob->m_pWaitingOnLock;
	return pLock != NULL;
}

bool CJob::BYieldingWaitInLine( CLock *pLock )
{
	Assert( NULL == m_pNextJobInLineForLock );
	pLock->AddJobToWaitQueue( this );
	m_cLockWaits++;
	Pause( k_EJobPauseReasonWaitingForLock );

	// The lock may have been destroyed during the wait. It surely exists only if this job now holds it, or is still in its queue.
	if ( !m_vecLocks.IsEmpty() && m_vecLocks.Tail() == pLock )
		return true;

	const CJob *pHolder = m_pWaitingOnLock ? pLock->GetJobLocking() : NULL;
	LeaveLockLine();
	ReportLockNotObtained( pLock, pHolder );
	return false;
}

void CJob::ReportLockNotObtained( const void *pvLock, const CJob *pHolder )
{
	m_unStatusFlags |= k_EJobStatusLockFailed;
	CLogger::Log( k_ELogGroupJob, k_ESpewWarning, 1, 1, "Failed to get lock after waiting in %s\n", GetName() );

	const char *pchHolder = pHolder ? pHolder->GetName() : "(null)";
	if ( m_vecLocks.IsEmpty() )
	{
		CLogger::Log( k_ELogGroupJob, k_ESpewWarning, 1, 1,
			"m_vecLocks.Count(): %d, this: 0x%p, pLock->GetJobLocking(): %s (0x%p)\n", 0, this, pchHolder, pHolder );
		return;
	}
	CLogger::Log( k_ELogGroupJob, k_ESpewWarning, 1, 1,
		"m_vecLocks.Count(): %d, m_vecLocks[0]: (0x%p), pLock: 0x%p, this: 0x%p, pLock->GetJobLocking(): %s (0x%p)\n",
		m_vecLocks.Count(), m_vecLocks[0], pvLock, this, pchHolder, pHolder );
}

void CJob::ReleaseLock( CLock *pLock )
{
	Assert( pLock );
	if ( !pLock )
		return;

	// Does not read the lock, which may have been destroyed.
	Assert( m_vecLocks.HasElement( pLock ) );
	if ( !m_vecLocks.HasElement( pLock ) )
	{
		CLogger::Log( k_ELogGroupJob, k_ESpewError, 1, 1, "Job %s trying to release lock it's not holding\n", GetName() );
		return;
	}

	if ( CJob *pNewJob = pLock->m_pJobToNotifyOnLockRelease )
		PassLockToJob( pNewJob, pLock );
	else
		ClearLockHolder( pLock );
}

void CJob::ReleaseLockWakingAllWaiters( CLock *pLock )
{
	Assert( pLock->BIsLocked() );
	Assert( pLock->m_pJob == this );
	if ( pLock->m_pJob != this )
		return;

	pLock->WakeAllWaiters();
	ClearLockHolder( pLock );
}

// Passes the lock to the next job. That job holds it from now on, although it only runs in the job manager's next pass.
void CJob::PassLockToJob( CJob *pNewJob, CLock *pLock )
{
	Assert( pNewJob->GetPauseReason() == k_EJobPauseReasonWaitingForLock );
	Assert( pNewJob->m_pWaitingOnLock == pLock );
	Assert( pLock->m_unWaitingCount > 0 );

	pLock->RemoveJobFromWaitQueue( pNewJob );
	ClearLockHolder( pLock );
	pNewJob->TakeLock( pLock );
	pNewJob->m_pJobMgr->WakeupLockedJob( *pNewJob );
}

void CJob::TakeLock( CLock *pLock )
{
	Assert( !m_vecLocks.HasElement( pLock ) );
	Assert( !pLock->BIsLocked() );
	pLock->m_pJob = this;
	pLock->m_STimeLocked.SetToServerTime();
	m_vecLocks.AddToTail( pLock );
}

void CJob::ClearLockHolder( CLock *pLock )
{
	Assert( pLock->GetJobLocking() == this );
	pLock->m_pJob = NULL;
	m_vecLocks.FindAndRemove( pLock );
}

void CJob::LeaveLockLine()
{
	if ( m_pWaitingOnLock )
		m_pWaitingOnLock->RemoveJobFromWaitQueue( this );
}

void CJob::ReleaseAllLocks()
{
	while ( !m_vecLocks.IsEmpty() )
		ReleaseLock( m_vecLocks.Tail() );
}
