#pragma once

#include "common/jobs/framefunction.h"
#include "common/jobs/job.h"
#include "common/jobs/jobstats.h"
#include "common/jobs/workthreadpool.h"
#include "core1/utlhashmap.h"
#include "core1/utlqueue.h"

// The scheduler of jobs. It knows every living job and what it waits for, and resumes the job when that happens or the
// wait times out. It does not own the jobs: whoever started them deletes the remaining ones before the manager is
// destroyed. Call it on the main loop only.
//
// A function that resumes a job runs that job until its next wait. The caller must expect any side effect, including
// the deletion of objects that it points to.
class CJobMgr
{
public:
	CJobMgr();
	~CJobMgr();
	CJobMgr( const CJobMgr & ) = delete;
	CJobMgr &operator=( const CJobMgr & ) = delete;

	// Makes the main loop run the jobs until this object is destroyed. frameFunctionMgr must outlive this object.
	void RegisterFrameFunctions( CFrameFunctionMgr &frameFunctionMgr );

	// Call it from a static initialiser, best through CJobTypeRegistration. *pJobType is not copied.
	static void RegisterJobType( const JobType_t *pJobType );

	// Returns NULL if the job has ended. The pointer is valid until any job runs.
	CJob *FindJob( JobID_t jobID ) const { return m_MapJob.FindOrDefault( jobID ); }
	bool BHasJob( JobID_t jobID ) const { return m_MapJob.HasElement( jobID ); }

	// Returns NULL unless the job exists and is paused for that reason. With bShouldExist, a missing job asserts.
	CJob *GetJobPausedFor( JobID_t jobID, EJobPauseReason ePauseReason, bool bShouldExist ) const;

	// Passes a message to the job that it targets, or else starts a job of the type registered for it; pvContext goes
	// to that type's factory. A reply to a job that has ended is dropped. Returns false if no job is responsible: the
	// caller then handles the message itself. The caller keeps its reference to the packet.
	bool BRouteMsgToJob(
		void *pvContext, IMsgNetPacket *pNetPacket, const JobMsgInfo_t &jobMsgInfo, int nSenderFilter = k_nJobSenderAny );

	// The two steps of BRouteMsgToJob. If the job is not waiting for a message, PassMsgToJob asserts and drops it.
	void PassMsgToJob( CJob &job, IMsgNetPacket *pNetPacket, const JobMsgInfo_t &jobMsgInfo );
	bool BLaunchJobFromNetworkMsg( void *pvContext, const JobMsgInfo_t &jobMsgInfo, IMsgNetPacket *pNetPacket );

	// Ends a job's BYieldingWaitForWorkItemCompletion: now with bResumeNow, else in the next pass. Returns false, and
	// with bShouldExist asserts, if the job is not in that wait. A job in BYieldingQueueAndWaitForWorkItem is resumed
	// only by its own item.
	bool BRouteWorkItemCompleted( JobID_t jobID, bool bFailed, bool bShouldExist, bool bResumeNow );

	// Each of these resumes the job if it is in the matching wait, and returns whether it did. A missing job asserts.
	bool BRouteAsyncFileReadCompleted( JobID_t jobID, uint32 unResult, uint32 unStatus );
	bool BRouteAsyncFileWriteCompleted( JobID_t jobID, uint32 unResult, uint32 unStatus );
	bool BRouteAsyncOpsCompleted( JobID_t jobID );
	bool BRouteIOCPCompleted( JobID_t jobID );

	// GetGenericContextForJob returns the pointer that the job passed to BYieldingWaitForGenericContext, or NULL if it
	// is not in that wait. BRouteGenericDataToJob ends the wait: now, or with bQueue in the next pass.
	void *GetGenericContextForJob( JobID_t jobID, CJob **ppJob ) const;
	void *GetGenericContextForJob( const CJob &job ) const;
	bool BRouteGenericDataToJob( JobID_t jobID, bool bQueue );
	bool BRouteGenericDataToJob( CJob &job, bool bQueue );

	// Raises a job that waits for a shared resource (a "fighting" job) from normal to high priority.
	bool BPromoteFightingJob( JobID_t jobID );
	bool BPromoteFightingJob( CJob &job );

	// Call this after shortening the time limit of a job that waits for a message. The next frame reads the limit
	// again.
	bool BRecheckJobTimeout( JobID_t jobID );

	// Resumes a job that waits for a message as if its time had run out. Returns false if there is no such job.
	bool BTimeOutWaitForMsg( JobID_t jobID );

	// The implementation of CJob's waits. Jobs call the CJob functions.
	[[nodiscard]] bool BYieldingPauseJobForMsg( CJob &job, IMsgNetPacket **ppNetPacket, const JobMsgInfo_t **ppJobMsgInfo );
	bool BYieldingPauseJobForSleep( CJob &job, uint32 cMicrosecondsToSleep );
	bool BYieldingPauseJobForYield( CJob &job );
	bool BYieldingPauseJobForYieldLowPri( CJob &job );
	bool BYieldingPauseJobIfTimeSliceUsed( CJob &job, bool *pbYielded );
	[[nodiscard]] bool BYieldingPauseJobForSharedResource( CJob &job, bool bHighPriority );
	[[nodiscard]] bool BYieldingPauseJobForWorkItem( CJob &job );
	[[nodiscard]] bool BYieldingPauseJobForGenericContext( CJob &job, void *pvContext );
	[[nodiscard]] bool BYieldingPauseJobForAsyncOps( CJob &job );
	[[nodiscard]] bool BYieldingPauseJobForAsyncFileRead( CJob &job, uint32 *punResult, uint32 *punStatus );
	[[nodiscard]] bool BYieldingPauseJobForAsyncFileWrite( CJob &job, uint32 *punResult, uint32 *punStatus );
	[[nodiscard]] bool BYieldingPauseJobForIOCPCompletion( CJob &job );

	// The frame functions. Each runs at least one job that is due, and returns whether jobs remain in its queues.
	bool BFrameFuncRunSleepingJobs( const CCycleTimer &budget );  // also times waits out
	bool BFrameFuncRunFightingJobs( const CCycleTimer &budget );
	bool BFrameFuncRunUntilCompleted( const CCycleTimer &budget );  // yielding jobs, then finished work items
	bool BFrameFuncRunUntilCompletedLowPri( const CCycleTimer &budget );

	// The thread pool for the jobs' blocking work. It has one thread until SetThreadPoolSize allows more.
	void SetThreadPoolSize( int cThreads );
	bool QueueWorkItem( CWorkItem *pItem );  // false when the pool refuses it
	bool BHasPendingWorkItems();

	// Waits for the items that are running, and ends the threads. The pool refuses all later work.
	void ShutdownThreadPool() { m_WorkThreadPool.ShutdownWorkThreads(); }

	// Whether a job is ready to run in the next pass. The main loop must not sleep then.
	bool BHasReadyJobs() const { return !m_ListJobsYieldingRegPri.IsEmpty(); }

	int CountJobs() const { return m_MapJob.Count(); }
	int CountJobsInPauseReason( EJobPauseReason ePauseReason ) const;

	// The name is compared without regard to case.
	bool BJobExists( const char *pchJobName ) const;

	// True if the process may exit now. *pstrJobs gets the names of the jobs that prevent it, each followed by ";". A
	// job that waits for a file read or write does not prevent it.
	bool BAllJobsInterruptible( CUtlString *pstrJobs ) const;

	// Statistics by job name. A job is counted when it ends, if it has a status flag or profiling is on.
	void ProfileJobs( EJobProfileCommand eCommand, EJobProfileSortMode eSortMode );
	CUtlVector< JobStatsBucket_t > GetStatsBuckets() const;  // in the order that ProfileJobs last asked for
	const JobStats_t &GetStats() const { return m_stats; }
	int CountOrphanMessages( EMsg eMsg ) const { return m_mapOrphanMessages.FindOrDefault( eMsg ); }

	// Logs a table of the living jobs and returns their number.
	int DumpRunningJobs( int nConsoleLevel );
	void PrintJobCallStacks( const char *pchJobName, int cMaxJobs );
	void PrintJobCallStackByIndex( int iJob );

	void Validate( CValidator &validator, const char *pchName );
	static void ValidateStatics( CValidator &validator );

private:
	friend class CJob;
	friend class CLock;

	// The queues hold job ids, so deleting a job needs no search: its entry is dropped when it reaches the front.
	struct JobYielding_t
	{
		JobID_t m_JobID;
		uint32 m_unPass;  // the earliest pass in which the job may run
	};
	struct JobSleeping_t
	{
		JobID_t m_JobID;
		CSTime m_STimeWakeup;  // in the queues of fighting jobs: when the job was created
	};
	typedef CUtlQueue< JobYielding_t > YieldList_t;

	// A priority queue of jobs, earliest time first.
	class CJobHeap
	{
	public:
		bool IsEmpty() const { return m_vecJobs.IsEmpty(); }
		const JobSleeping_t &Top() const { return m_vecJobs[0]; }
		void Push( JobID_t jobID, CSTime stWakeup );
		JobID_t Pop();
		void Validate( CValidator &validator, const char *pchName ) { m_vecJobs.Validate( validator, pchName ); }

	private:
		static bool BLater( const JobSleeping_t &a, const JobSleeping_t &b ) { return a.m_STimeWakeup > b.m_STimeWakeup; }

		CUtlVector< JobSleeping_t > m_vecJobs;
	};

	// Job ids count up in their low bits, so those bits are a good hash.
	struct JobHasFunctor_t
	{
		uint32 operator()( JobID_t jobID ) const { return uint32( jobID ); }
	};

	// Keyed by the address of the job's name, which is a string literal.
	typedef CUtlMap< const void *, JobStatsBucket_t > StatsBuckets_t;

	void InsertJob( CJob &job );
	void RemoveJob( CJob &job );
	void CountCompletedJob( CJob &job );
	void AccumulateStatsofJob( CJob &job );
	static JobStatsBucket_t &CountJobInBucket( StatsBuckets_t &mapBuckets, const CJob &job );

	// Returns false if the wait timed out.
	bool PauseJob( CJob &job, EJobPauseReason ePauseReason );
	bool BPauseJobForAsyncFile( CJob &job, EJobPauseReason ePauseReason, uint32 *punResult, uint32 *punStatus );
	bool BPassMsgToTarget( IMsgNetPacket *pNetPacket, const JobMsgInfo_t &jobMsgInfo, int nSenderFilter );
	bool BResumeJobPausedFor( JobID_t jobID, EJobPauseReason ePauseReason );

	void AddJobToYieldList( YieldList_t &list, CJob &job );
	void AddDelayedJobToYieldList( CJob &job );
	void WakeupLockedJob( CJob &job );

	bool BResumeSleepingJobs( const CCycleTimer &budget );
	bool BResumeYieldingJobs( YieldList_t &list, uint32 unPass, const CCycleTimer &budget );
	bool BResumeFightingJobQueues( const CCycleTimer &budget );
	bool BResumeFightingJobs( CJobHeap &queue, const CCycleTimer &budget, int *pcJobsLeft );

	void CheckForJobTimeouts( const CCycleTimer &budget );
	void CheckJobTimeout( CJob &job );
	void TimeOutJob( CJob &job );
	void CheckJobTimeoutBy( CJob &job, CSTime stLatest );
	void MoveJobTimeout( CJob &job, CSTime stNextCheck );
	void RemoveJobTimeout( CJob &job );

	CFrameFunction< CJobMgr > m_FrameFuncSleepingJobs;
	CFrameFunction< CJobMgr > m_FrameFuncUntilCompleted;
	CFrameFunction< CJobMgr > m_FrameFuncUntilCompletedLowPri;
	CFrameFunction< CJobMgr > m_FrameFuncFightingJobs;

	CUtlHashMap< JobID_t, CJob *, CDefEquals< JobID_t >, JobHasFunctor_t > m_MapJob;

	YieldList_t m_ListJobsYieldingRegPri;
	YieldList_t m_ListJobsYieldingLowPri;
	uint32 m_nCurrentYieldPass = 0;
	CJobHeap m_QueueJobSleeping;
	CJobHeap m_QueueJobFighting;  // jobs that wait for a shared resource
	CJobHeap m_QueueJobFightingHighPri;

	// When to check each job for a timeout next; at most one entry per job. An entry may be due too early but never too
	// late, so it need not be moved each time the job starts a new wait.
	CUtlMap< CSTime, CJob * > m_MapJobTimeouts;

	// The result of a wait. It is set just before the job is resumed, and the job reads it before anything else runs.
	bool m_bJobTimedOut = false;
	IMsgNetPacket *m_pNetPacket = NULL;
	JobMsgInfo_t m_JobMsgInfo;
	uint32 m_unAsyncFileResult = 0;
	uint32 m_unAsyncFileStatus = 0;

	CWorkThreadPool m_WorkThreadPool;

	JobStats_t m_stats;
	bool m_bProfiling = false;
	int m_cFlaggedJobsPending = 0;
	EJobProfileSortMode m_eProfileSortMode = k_EJobProfileSortByName;
	StatsBuckets_t m_mapStatsBucket;
	CUtlMap< EMsg, int > m_mapOrphanMessages;  // replies that came after their job had gone
};
