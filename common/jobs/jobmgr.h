#pragma once

#include "common/jobs/framefunction.h"
#include "common/jobs/job.h"
#include "common/jobs/jobstats.h"
#include "common/jobs/workthreadpool.h"
#include "core1/utlhashmap.h"
#include "core1/utlqueue.h"

// The scheduler of an engine's jobs: it knows every living job and what each waits for, and resumes it when that
// has come or the wait has lasted too long. It owns none of them: their owners delete those that are left before
// it goes. It belongs to the main-loop thread.
//
// Whatever resumes a job runs that job until its next wait, so the caller must be ready for anything a job does.
class CJobMgr
{
public:
	CJobMgr();
	~CJobMgr();
	CJobMgr( const CJobMgr & ) = delete;
	CJobMgr &operator=( const CJobMgr & ) = delete;

	// Has the main loop run the jobs, until this object goes. The frame function manager must outlive it.
	void RegisterFrameFunctions( CFrameFunctionMgr &frameFunctionMgr );

	// From static initialisers, best through CJobTypeRegistration. The row is kept by address.
	static void RegisterJobType( const JobType_t *pJobType );

	// NULL when the job is gone. The pointer is good until the next time any job runs.
	CJob *FindJob( JobID_t jobID ) const { return m_MapJob.FindOrDefault( jobID ); }
	bool BHasJob( JobID_t jobID ) const { return m_MapJob.HasElement( jobID ); }

	// NULL too when it is paused for something else. With bShouldExist, a job that is gone is reported.
	CJob *GetJobPausedFor( JobID_t jobID, EJobPauseReason ePauseReason, bool bShouldExist ) const;

	// Every receiver offers its messages here first, and handles itself those that answer false. A message goes to
	// the job that it names, or else starts a job of its registered type, whose factory gets the context. A reply to
	// a job that is gone is swallowed. The caller keeps its reference to the packet.
	bool BRouteMsgToJob(
		void *pvContext, IMsgNetPacket *pNetPacket, const JobMsgInfo_t &jobMsgInfo, int nSenderFilter = k_nJobSenderAny );

	// Its two halves. A message for a job that waits for none is reported and dropped.
	void PassMsgToJob( CJob &job, IMsgNetPacket *pNetPacket, const JobMsgInfo_t &jobMsgInfo );
	bool BLaunchJobFromNetworkMsg( void *pvContext, const JobMsgInfo_t &jobMsgInfo, IMsgNetPacket *pNetPacket );

	// Ends a job's wait for a work item, at once or in the next pass. False when no such job waits for one, which
	// is reported with bShouldExist. A job that has queued an item itself waits for that item alone.
	bool BRouteWorkItemCompleted( JobID_t jobID, bool bFailed, bool bShouldExist, bool bResumeNow );

	// Each resumes the job if it waits for that, and answers whether it did. A job that is gone is reported.
	bool BRouteAsyncFileReadCompleted( JobID_t jobID, uint32 unResult, uint32 unStatus );
	bool BRouteAsyncFileWriteCompleted( JobID_t jobID, uint32 unResult, uint32 unStatus );
	bool BRouteAsyncOpsCompleted( JobID_t jobID );
	bool BRouteIOCPCompleted( JobID_t jobID );

	// The context that a job waits with, else NULL; and the end of that wait, with bQueue in the next pass.
	void *GetGenericContextForJob( JobID_t jobID, CJob **ppJob ) const;
	void *GetGenericContextForJob( const CJob &job ) const;
	bool BRouteGenericDataToJob( JobID_t jobID, bool bQueue );
	bool BRouteGenericDataToJob( CJob &job, bool bQueue );

	// Gives high priority to a job that waits for a shared resource without it.
	bool BPromoteFightingJob( JobID_t jobID );
	bool BPromoteFightingJob( CJob &job );

	// Has the next frame ask a job that waits for a message for its limit again: call it after shortening that.
	bool BRecheckJobTimeout( JobID_t jobID );

	// What CJob's waits are made of, for the running job only.
	bool BYieldingPauseJobForMsg( CJob &job, IMsgNetPacket **ppNetPacket, const JobMsgInfo_t **ppJobMsgInfo );
	bool BYieldingPauseJobForSleep( CJob &job, uint32 cMicrosecondsToSleep );
	bool BYieldingPauseJobForYield( CJob &job );
	bool BYieldingPauseJobForYieldLowPri( CJob &job );
	bool BYieldingPauseJobIfTimeSliceUsed( CJob &job, bool *pbYielded );
	bool BYieldingPauseJobForSharedResource( CJob &job, bool bHighPriority );
	bool BYieldingPauseJobForWorkItem( CJob &job );
	bool BYieldingPauseJobForGenericContext( CJob &job, void *pvContext );
	bool BYieldingPauseJobForAsyncOps( CJob &job );
	bool BYieldingPauseJobForAsyncFileRead( CJob &job, uint32 *punResult, uint32 *punStatus );
	bool BYieldingPauseJobForAsyncFileWrite( CJob &job, uint32 *punResult, uint32 *punStatus );
	bool BYieldingPauseJobForIOCPCompletion( CJob &job );

	// The frame functions. Each runs at least one job that is due, and answers whether its queues still hold any.
	bool BFrameFuncRunSleepingJobs( const CCycleTimer &budget );  // also times waits out
	bool BFrameFuncRunFightingJobs( const CCycleTimer &budget );
	bool BFrameFuncRunUntilCompleted( const CCycleTimer &budget );  // yielding jobs, then finished work items
	bool BFrameFuncRunUntilCompletedLowPri( const CCycleTimer &budget );

	// The pool of the jobs' blocking work. It has one thread until the engine says how many it may have.
	void SetThreadPoolSize( int cThreads );
	bool QueueWorkItem( CWorkItem *pItem );  // false when the pool refuses it
	bool BHasPendingWorkItems();

	// Names are compared without regard to case.
	int CountJobs() const { return m_MapJob.Count(); }
	int CountJobsInPauseReason( EJobPauseReason ePauseReason ) const;
	bool BJobExists( const char *pchJobName ) const;

	// Lists the others, each name followed by ";". A job that waits for a file to be read or written is not among them.
	bool BAllJobsInterruptible( CUtlString *pstrJobs ) const;

	// Ended jobs are entered in the bucket of their name when they have a status flag or a profile runs.
	void ProfileJobs( EJobProfileCommand eCommand, EJobProfileSortMode eSortMode );
	CUtlVector< JobStatsBucket_t > GetStatsBuckets() const;  // in the order that ProfileJobs last asked for
	const JobStats_t &GetStats() const { return m_stats; }
	int CountOrphanMessages( EMsg eMsg ) const { return m_mapOrphanMessages.FindOrDefault( eMsg ); }

	// Logs a table of the living jobs and answers their number.
	int DumpRunningJobs( int nConsoleLevel );
	void PrintJobCallStacks( const char *pchJobName, int cMaxJobs );
	void PrintJobCallStackByIndex( int iJob );

	void Validate( CValidator &validator, const char *pchName );
	static void ValidateStatics( CValidator &validator );

private:
	friend class CJob;
	friend class CLock;

	// Queues name their jobs by id, so a deleted job need not be searched for: its record is dropped at the front.
	struct JobYielding_t
	{
		JobID_t m_JobID;
		uint32 m_unPass;  // it runs in no earlier pass
	};
	struct JobSleeping_t
	{
		JobID_t m_JobID;
		CSTime m_STimeWakeup;  // among fighting jobs, when the job was made
	};
	typedef CUtlQueue< JobYielding_t > YieldList_t;

	// Earliest first.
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

	// Ids count up in their low bits, which is all that a table needs.
	struct JobHasFunctor_t
	{
		uint32 operator()( JobID_t jobID ) const { return uint32( jobID ); }
	};

	// A name is a literal, so its address stands for it.
	typedef CUtlMap< const void *, JobStatsBucket_t > StatsBuckets_t;

	void InsertJob( CJob &job );
	void RemoveJob( CJob &job );
	void CountCompletedJob( CJob &job );
	void AccumulateStatsofJob( CJob &job );
	static JobStatsBucket_t &CountJobInBucket( StatsBuckets_t &mapBuckets, const CJob &job );

	// False when the wait timed out.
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

	// When to look at a job next; at most one entry a job. An entry may be due too early, never too late, so it
	// stays where it is while the job goes from one wait to the next.
	CUtlMap< CSTime, CJob * > m_MapJobTimeouts;

	// What a resume hands to the wait that it ends. That takes it before anything else can run.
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
