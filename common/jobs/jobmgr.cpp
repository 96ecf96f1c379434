// The table of jobs, the queues of those that are paused, and their time-outs.

#include "common/jobs/jobmgr.h"

#include "common/jobs/job.switch.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"

#include <algorithm>

namespace
{
constexpr uint32 k_cMilliSecMaxPoolBacklog = 100;

// How many jobs get a shared resource in one frame. Some of these places are reserved for jobs of high priority.
constexpr int k_cFightingTurns = 10;
constexpr int k_cFightingTurnsReserved = 5;
}  // namespace

CJobMgr::CJobMgr()
	: m_FrameFuncSleepingJobs( "CJobMgr::BFrameFuncRun", k_EFrameTypeRunOnce, this, &CJobMgr::BFrameFuncRunSleepingJobs ),
	  m_FrameFuncUntilCompleted(
		  "CJobMgr::BFrameFuncRunUntilCompleted", k_EFrameTypeRunUntilCompleted, this, &CJobMgr::BFrameFuncRunUntilCompleted ),
	  m_FrameFuncUntilCompletedLowPri( "CJobMgr::BFrameFuncRunUntilCompletedLowPri", k_EFrameTypeRunUntilCompletedLowPri, this,
		  &CJobMgr::BFrameFuncRunUntilCompletedLowPri ),
	  m_FrameFuncFightingJobs( "CJobMgr::BFrameFuncRun", k_EFrameTypeRunOnce, this, &CJobMgr::BFrameFuncRunFightingJobs ),
	  m_WorkThreadPool( "CJobMgr::m_WorkThreadPool" )
{
	m_WorkThreadPool.SetThreadCount( 1, NULL, k_EPoolGrowthWhenQueueLong );
}

CJobMgr::~CJobMgr()
{
	// The threads must stop before the members that their work items may use are destroyed.
	m_WorkThreadPool.ShutdownWorkThreads();
}

void CJobMgr::RegisterFrameFunctions( CFrameFunctionMgr &frameFunctionMgr )
{
	frameFunctionMgr.Register( &m_FrameFuncSleepingJobs );
	frameFunctionMgr.Register( &m_FrameFuncUntilCompleted );
	frameFunctionMgr.Register( &m_FrameFuncUntilCompletedLowPri );
	frameFunctionMgr.Register( &m_FrameFuncFightingJobs );
}

void CJobMgr::SetThreadPoolSize( int cThreads )
{
	m_WorkThreadPool.SetThreadCount( cThreads, NULL, k_EPoolGrowthEagerAtFirst );
	m_WorkThreadPool.SetMaxBacklogMS( k_cMilliSecMaxPoolBacklog );
}

bool CJobMgr::QueueWorkItem( CWorkItem *pItem )
{
	return m_WorkThreadPool.AddWorkItem( pItem );
}

bool CJobMgr::BHasPendingWorkItems()
{
	return m_WorkThreadPool.BHasPendingWork();
}

void CJobMgr::InsertJob( CJob &job )
{
	Assert( m_MapJob.Find( job.GetJobID() ) == m_MapJob.InvalidIndex() );
	m_MapJob.InsertOrOverwrite( job.GetJobID(), &job );
}

void CJobMgr::RemoveJob( CJob &job )
{
	Assert( job.m_pWaitingOnWorkItem == NULL );
	m_MapJob.Remove( job.GetJobID() );
	// The time-out map holds a pointer to the job, so its entry must go now. The yield lists, the
	// sleep queue and the shared resource queues hold only job IDs; their records may stay behind,
	// and are skipped when FindJob returns NULL.
	RemoveJobTimeout( job );
	CountCompletedJob( job );
}

void CJobMgr::AddJobToYieldList( YieldList_t &list, CJob &job )
{
	list.AddToTail( { job.GetJobID(), m_nCurrentYieldPass } );
}

// Lets the job run in the next pass, whatever it waits for.
void CJobMgr::AddDelayedJobToYieldList( CJob &job )
{
	AddJobToYieldList( m_ListJobsYieldingRegPri, job );
	// BResumeYieldingJobs only resumes jobs with this pause reason. It also makes a second
	// WakeupLockedJob for the same wait do nothing but assert.
	job.m_ePauseReason = k_EJobPauseReasonYield;
}

void CJobMgr::WakeupLockedJob( CJob &job )
{
	Assert( job.m_ePauseReason == k_EJobPauseReasonWaitingForLock );
	if ( job.m_ePauseReason == k_EJobPauseReasonWaitingForLock )
		AddDelayedJobToYieldList( job );
}

bool CJobMgr::BFrameFuncRunUntilCompleted( const CCycleTimer &budget )
{
	// The pass gets the old number and the counter moves on before any job runs. In pass 7, a job
	// that yields again is stamped 8 and stays in the list for the next call.
	bool bMoreJobs = BResumeYieldingJobs( m_ListJobsYieldingRegPri, m_nCurrentYieldPass++, budget );

	ZPROF_SCOPE( "CJobMgr -- Dispatch completed work items", Jobs );
	bool bMoreItems = m_WorkThreadPool.BDispatchCompletedWorkItems( budget, this );
	m_stats.m_cJobsAtLastFrameFunc = CountJobs();

	// Jobs that were resumed by their work items may have made other jobs ready.
	return bMoreJobs || bMoreItems || !m_ListJobsYieldingRegPri.IsEmpty();
}

bool CJobMgr::BFrameFuncRunUntilCompletedLowPri( const CCycleTimer &budget )
{
	// Both lists share one counter, so a record may be several passes old when its list gets its
	// turn.
	return BResumeYieldingJobs( m_ListJobsYieldingLowPri, m_nCurrentYieldPass++, budget );
}

// A job that yields during a pass gets the number of the next pass, so no job runs twice in one call.
bool CJobMgr::BResumeYieldingJobs( YieldList_t &list, uint32 unPass, const CCycleTimer &budget )
{
	ZPROF_SCOPE( "CJobMgr::BResumeYieldingJobs", Jobs );
	// The signed difference keeps the order when the counter wraps: a record stamped 0xFFFFFFFF in
	// pass 0 gives -1 and runs. New records go to the tail, so the first one that is too new ends
	// the pass.
	while ( !list.IsEmpty() && int32( list.Element( list.Head() ).m_unPass - unPass ) <= 0 )
	{
		// The record is removed before the job runs, since the job may yield again or be deleted
		// while it runs.
		CJob *pJob = FindJob( list.PopHead().m_JobID );
		if ( !pJob )
			continue;

		bool bYielding = pJob->GetPauseReason() == k_EJobPauseReasonYield;
		AssertAs( bYielding, "m_MapJob[iJob]->GetPauseReason() == k_EJobPauseReasonYield" );
		if ( bYielding )
			pJob->ResumeJob();
		// Tested after the job has run, so even a spent budget lets one job make progress in each
		// call.
		if ( budget.BBudgetExhausted() )
			break;
	}
	return !list.IsEmpty();
}

bool CJobMgr::BFrameFuncRunSleepingJobs( const CCycleTimer &budget )
{
	ZPROF_SCOPE( "CJobMgr::BFrameFuncRunSleepingJobs", Jobs );
	bool bMoreJobs = BResumeSleepingJobs( budget );
	CheckForJobTimeouts( budget );
	m_stats.m_cJobsAtLastFrameFunc = CountJobs();
	return bMoreJobs;
}

bool CJobMgr::BResumeSleepingJobs( const CCycleTimer &budget )
{
	while ( !m_QueueJobSleeping.IsEmpty() && m_QueueJobSleeping.Top().m_STimeWakeup <= CSTime() )
	{
		CJob *pJob = FindJob( m_QueueJobSleeping.Pop() );
		if ( !pJob )
			continue;

		bool bSleeping = pJob->GetPauseReason() == k_EJobPauseReasonSleepForTime;
		AssertAs( bSleeping, "m_MapJob[iJob]->GetPauseReason() == k_EJobPauseReasonSleepForTime" );
		if ( bSleeping )
			pJob->ResumeJob();
		if ( budget.BBudgetExhausted() )
			break;
	}
	return !m_QueueJobSleeping.IsEmpty();
}

bool CJobMgr::BFrameFuncRunFightingJobs( const CCycleTimer &budget )
{
	ZPROF_SCOPE( "CJobMgr::BFrameFuncRunFightingJobs", Jobs );
	bool bMoreJobs = BResumeFightingJobQueues( budget );
	m_stats.m_cJobsAtLastFrameFunc = CountJobs();
	return bMoreJobs;
}

bool CJobMgr::BResumeFightingJobQueues( const CCycleTimer &budget )
{
	int cJobsLeft = k_cFightingTurns;
	BResumeFightingJobs( m_QueueJobFightingHighPri, budget, &cJobsLeft );
	// The regular queue gets five turns less the ones that high priority jobs took. After three of
	// those, 10 - 3 - 5 leaves two; after five or more nothing is left, and a negative count also
	// ends the loop at once.
	cJobsLeft -= k_cFightingTurnsReserved;
	// The high priority queue is tested last, because a job resumed from the regular queue may
	// have added to it.
	return BResumeFightingJobs( m_QueueJobFighting, budget, &cJobsLeft ) || !m_QueueJobFightingHighPri.IsEmpty();
}

// A promoted job is in both queues. So it is normal to find a record whose job now waits for something else.
bool CJobMgr::BResumeFightingJobs( CJobHeap &queue, const CCycleTimer &budget, int *pcJobsLeft )
{
	while ( *pcJobsLeft > 0 && !queue.IsEmpty() )
	{
		CJob *pJob = FindJob( queue.Pop() );
		if ( !pJob )
			continue;

		EJobPauseReason ePauseReason = pJob->GetPauseReason();
		// Both reasons are accepted in both queues, because a promoted job may be reached first
		// through its old record in the regular queue. Only a job that is resumed uses up a turn;
		// outdated records cost none.
		if ( ePauseReason == k_EJobPauseReasonSharedResourceHighPri || ePauseReason == k_EJobPauseReasonSharedResource )
		{
			--*pcJobsLeft;
			pJob->ResumeJob();
		}
		if ( budget.BBudgetExhausted() )
			break;
	}
	return !queue.IsEmpty();
}

bool CJobMgr::BPromoteFightingJob( JobID_t jobID )
{
	CJob *pJob = FindJob( jobID );
	return pJob && BPromoteFightingJob( *pJob );
}

bool CJobMgr::BPromoteFightingJob( CJob &job )
{
	if ( job.m_ePauseReason != k_EJobPauseReasonSharedResource )
		return false;
	// The old record stays in the regular queue. The same creation time is used as key, so
	// promoted jobs rank by age among the others. The changed pause reason makes a second
	// promotion during this wait return false.
	m_QueueJobFightingHighPri.Push( job.GetJobID(), job.m_STimeCreated );
	job.m_ePauseReason = k_EJobPauseReasonSharedResourceHighPri;
	return true;
}

void CJobMgr::CJobHeap::Push( JobID_t jobID, CSTime stWakeup )
{
	m_vecJobs.AddToTail( { jobID, stWakeup } );
	// A standard heap keeps its greatest element on top. Ordering by later time turns this round,
	// so Top is the earliest: of 30, 10 and 20 it is 10.
	std::ranges::push_heap( m_vecJobs, BLater );
}

JobID_t CJobMgr::CJobHeap::Pop()
{
	JobID_t jobID = Top().m_JobID;
	// Moves the top record to the end of the vector, where it can be removed without shifting the
	// others. The ID must be read before this.
	std::ranges::pop_heap( m_vecJobs, BLater );
	m_vecJobs.Remove( m_vecJobs.Count() - 1 );
	return jobID;
}

void CJobMgr::CheckForJobTimeouts( const CCycleTimer &budget )
{
	ZPROF_SCOPE( "CJobMgr::CheckForJobTimeouts", Jobs );
	while ( !m_MapJobTimeouts.IsEmpty() )
	{
		int iFirst = m_MapJobTimeouts.FirstInorder();
		// The map is sorted by the time of the next check, so when the first entry is not due,
		// none is.
		if ( m_MapJobTimeouts.Key( iFirst ) > CSTime() )
			return;
		CheckJobTimeout( *m_MapJobTimeouts.Element( iFirst ) );
		if ( budget.BBudgetExhausted() )
			return;
	}
}

// The entry may belong to an earlier wait, so the job's present time limit is checked.
void CJobMgr::CheckJobTimeout( CJob &job )
{
	// Removing the entry first lets the loop in CheckForJobTimeouts advance on every path. A job
	// that still has time left gets a new entry below.
	RemoveJobTimeout( job );
	EJobPauseReason ePauseReason = job.GetPauseReason();
	if ( ePauseReason == k_EJobPauseReasonNone || !BCanTimeOut( ePauseReason ) )
		return;

	uint64 cMicroSecPaused = job.m_STimeSwitched.GetMicroSecsPassed();
	uint64 cMicroSecLimit = job.GetPauseTimeoutMicroSec( ePauseReason );
	// With a limit of 10 seconds and 4 passed, the next check is derived from the remaining 6. The
	// comparison also keeps the unsigned subtraction from wrapping below zero.
	if ( cMicroSecPaused <= cMicroSecLimit )
		return CheckJobTimeoutBy( job, NextTimeoutCheck( cMicroSecLimit - cMicroSecPaused ) );
	TimeOutJob( job );
}

// Ends the wait at once, however much time is left. Returns false, and changes nothing, if the job
// does not exist or is not waiting for a message.
bool CJobMgr::BTimeOutWaitForMsg( JobID_t jobID )
{
	CJob *pJob = GetJobPausedFor( jobID, k_EJobPauseReasonNetworkMsg, false );
	if ( pJob )
		TimeOutJob( *pJob );
	return pJob != NULL;
}

void CJobMgr::TimeOutJob( CJob &job )
{
	// The pause reason must be read and the flags set before ResumeJob, because the job looks at
	// its outcome when it runs. It may also be deleted by then, so nothing touches it after that
	// call.
	job.m_unStatusFlags |=
		job.GetPauseReason() == k_EJobPauseReasonNetworkMsg ? k_EJobStatusMsgTimedOut : k_EJobStatusWaitTimedOut;
	m_stats.m_cJobsTimedOut++;
	m_bJobTimedOut = true;
	job.ResumeJob();
}

void CJobMgr::MoveJobTimeout( CJob &job, CSTime stNextCheck )
{
	RemoveJobTimeout( job );
	// The job remembers the index of its entry, so the entry can be removed without a search.
	// Removing the old one first keeps it to one entry for each job.
	job.m_iTimeout = m_MapJobTimeouts.Insert( stNextCheck, &job );
}

void CJobMgr::RemoveJobTimeout( CJob &job )
{
	// The index is reset along with the removal, so a repeated call does nothing and cannot remove
	// an entry that has since reused the index.
	if ( job.m_iTimeout != m_MapJobTimeouts.InvalidIndex() )
		m_MapJobTimeouts.RemoveAt( std::exchange( job.m_iTimeout, m_MapJobTimeouts.InvalidIndex() ) );
}

// Unlike BTimeOutWaitForMsg, this only brings the check forward. CheckJobTimeout still compares
// the time paused with the job's present limit, and the wait goes on if some is left.
bool CJobMgr::BRecheckJobTimeout( JobID_t jobID )
{
	CJob *pJob = GetJobPausedFor( jobID, k_EJobPauseReasonNetworkMsg, false );
	if ( pJob )
		CheckJobTimeoutBy( *pJob, CSTime() );
	return pJob != NULL;
}

void CJobMgr::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CJobMgr", this, pchName );
	ValidateOwned( m_MapJob );
	for ( auto &[jobID, pJob] : m_MapJob )
	{
		// The cast gives the address of the complete object, which is where its allocation starts,
		// even if CJob is not at the beginning of the derived class.
		validator.ClaimMemory( dynamic_cast< void * >( pJob ) );
		pJob->Validate( validator, "pJob" );
	}
	ValidateOwned( m_mapStatsBucket, m_QueueJobFighting, m_QueueJobFightingHighPri, m_ListJobsYieldingRegPri,
		m_ListJobsYieldingLowPri, m_MapJobTimeouts, m_QueueJobSleeping, m_WorkThreadPool, m_mapOrphanMessages );
}
