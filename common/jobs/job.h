#pragma once

// A job is asynchronous work written as straight-line code. It runs on a stack of its own, on the main-loop
// thread, and is never interrupted: it runs until it calls an operation whose name begins with BYielding, and
// goes on from there when the job manager has what it waited for.
//
//	class CJobSaveNews : public CJob
//	{
//	public:
//		explicit CJobSaveNews( CJobMgr &jobMgr ) : CJob( jobMgr, "CJobSaveNews" ) {}
//
//	private:
//		bool BYieldingRunJob( void * ) override
//		{
//			SendNewsRequest( GetJobID() );  // the reply finds the job by this id
//			if ( !BYieldingWaitForMsg( &m_msgReply, k_EMsgClientNewsUpdate ) )
//				return false;
//			return BYieldingCallThreadFunc( &CJobSaveNews::ThreadWriteFile ) && m_bWritten;
//		}
//
//		void ThreadWriteFile() { m_bWritten = ...; }  // may block: the main loop goes on meanwhile
//
//		CProtoBufMsg< CMsgNews > m_msgReply;
//		bool m_bWritten = false;
//	};
//
//	( new CJobSaveNews( jobMgr ) )->StartJob();
//
// Whoever writes a job keeps five rules:
//
//  - A started job owns itself and is gone when its run returns, which may be before StartJob does. Others
//    remember its id, not its address, and ask CJobMgr::FindJob.
//  - Anything can happen during a wait. Look pointers and indices up again after each one.
//  - Any wait may be the last: a paused job can be deleted, as at log-off, and nothing on its stack is then
//    destroyed. What must be freed or released is a member, or a CJobLocal (joblocal.h).
//  - Every wait can fail. Look at its result.
//  - Keep no thread mutex or profiler scope across a wait, and give no address on the job's stack to another thread.
//
// To have a job started by a message, see jobtype.h; to take turns with other jobs, joblock.h.

#include "common/jobs/functor.h"
#include "common/messages/msg.h"
#include "core0/coroutine.h"
#include "core1/utllinkedlist.h"
#include "core1/utlmap.h"
#include "core1/utlvector.h"
#include "public/servertime.h"
#include "public/tavoktypes.h"

class CJob;
class CJobLocalBase;
class CJobMgr;
class CLock;
class CRTime;
class CWorkItem;
class CWorkThreadPool;
class IMsgNetPacket;
class IProtoBufMsg;
struct JobType_t;

enum EJobPauseReason : int
{
	k_EJobPauseReasonNone = 0,  // it runs, or has resumed the job that does
	k_EJobPauseReasonNotStarted = 1,
	k_EJobPauseReasonNetworkMsg = 2,
	k_EJobPauseReasonAsyncFileRead = 3,
	k_EJobPauseReasonAsyncFileWrite = 4,
	k_EJobPauseReasonSleepForTime = 5,
	k_EJobPauseReasonWaitingForLock = 6,
	k_EJobPauseReasonYield = 7,
	k_EJobPauseReasonAsyncOps = 8,
	k_EJobPauseReasonWorkItem = 9,
	k_EJobPauseReasonIOCPCompletion = 10,
	k_EJobPauseReasonSharedResourceHighPri = 11,
	k_EJobPauseReasonSharedResource = 12,
	k_EJobPauseReasonGenericContext = 13,
};

// What has gone wrong in a job's life. A job with any of these is entered in the manager's statistics.
enum EJobStatusFlag : uint32
{
	k_EJobStatusFailed = 0x01,        // its run answered false
	k_EJobStatusLockFailed = 0x02,    // it waited for a lock and did not get it
	k_EJobStatusLongRunning = 0x20,   // it kept the main loop for over 50 ms at a stretch
	k_EJobStatusMsgTimedOut = 0x40,   // a wait for a message timed out
	k_EJobStatusWaitTimedOut = 0x80,  // another wait did
};

// How long a wait may last, unless it is for a work thread or the job's class has its own limit.
constexpr uint32 k_cMicroSecJobPausedTimeout = 20000000;

// For a job that takes messages from any sender, and for a receiver that does not tell senders apart.
constexpr int k_nJobSenderAny = -1;

// What the manager needs to know of a packet to route it.
struct JobMsgInfo_t
{
	JobID_t m_JobIDSource = k_GIDNil;  // the sender's job, which may wait for an answer
	JobID_t m_JobIDTarget = k_GIDNil;  // the job that it is for
	EMsg m_EMsg = k_EMsgInvalid;
	EServerType m_eServerType = k_EServerTypeUnset;  // which job types it may start
};

// The running job, the innermost when one has started another; NULL outside of jobs.
extern CJob *g_pJobCur;

// For code that only jobs may call.
inline CJob &GJobCur()
{
	Assert( g_pJobCur != NULL );
	return *g_pJobCur;
}

class CJob
{
public:
	// The job has its id and is known to the manager from here on. The name is not copied: give a literal.
	CJob( CJobMgr &jobMgr, const char *pchJobName = NULL );
	CJob( const CJob & ) = delete;
	CJob &operator=( const CJob & ) = delete;

	// A job is started once, in one of three ways. The first two run it until it first waits or ends, also from
	// inside another job; the third leaves that to the manager's next pass.
	void StartJob( void *pvStartParam = NULL );
	void StartJobFromMsg( IMsgNetPacket *pNetPacket, const JobMsgInfo_t &jobMsgInfo );
	void StartJobDelayed();

	// Ends a job that is paused or was never started; its wait never returns. While its work item is on a
	// thread, this blocks until the item has left. A job that is running is reported, and deleted at its next wait.
	static void DeleteJob( CJob *pJob );

	JobID_t GetJobID() const { return m_JobID; }
	CJobMgr *GetJobMgr() const { return m_pJobMgr; }
	const char *GetName() const { return m_pchJobName ? m_pchJobName : "unnamed job"; }
	uint32 GetStatusFlags() const { return m_unStatusFlags; }  // of EJobStatusFlag
	EJobPauseReason GetPauseReason() const { return m_ePauseReason; }
	const char *GetPauseReasonDescription() const;  // good until the next call

	// The row that a message started the job by; NULL for any other job.
	const JobType_t *GetJobTypeRow() const { return m_pJobType; }
	void SetStartParam( void *pvStartParam );

	// The kind of process that the job serves. A class that is asked has to say.
	virtual EServerType GetJobType() const;

	// Claims what the job owns. A class with blocks of its own adds them.
	virtual void Validate( CValidator &validator, const char *pchName );
	static void ValidateStatics( CValidator &validator );

	// Whether the process may end without waiting for this job.
	virtual bool BIsInterruptible() const { return m_unFlags & k_EOptionInterruptible; }

	// The limit of a wait: six hours for work items, completion ports and shared resources, else 20 seconds. It is
	// asked again at least every 10 seconds of the wait. Sleeping, yielding and waiting for a lock have none.
	virtual uint64 GetPauseTimeoutMicroSec( EJobPauseReason ePauseReason );

	// The operations from here to the locks pause the job, so only the running job calls them: on itself, or from
	// a helper as GJobCur().BYielding...(). Each answers false when its wait timed out.

	// Waits for the next message whose target is this job's id. One that comes while the job waits for anything else
	// is lost, so wait straight after sending. A keep-alive is not handed over, and starts the limit anew.
	// The packet is the job's until it ends or calls ReleaseNetPacket; NULL after a time-out. False, with the
	// packet, when the other side's job ended without an answer.
	bool BYieldingWaitForMsg( IMsgNetPacket **ppNetPacket );

	// The same into a CProtoBufMsg, a CClientMsg or a CMsg. A message of another id, or for another service
	// method, is reported and answers false; so does a protobuf message that cannot be read.
	bool BYieldingWaitForMsg( IProtoBufMsg *pMsg, EMsg eMsg );
	bool BYieldingWaitForMsg( IProtoBufMsg *pMsg, EMsg eMsg, const char *pchServiceMethod );
	bool BYieldingWaitForMsg( CMsgBase_t< ExtendedClientMsgHdr_t > *pMsg, EMsg eMsg );
	bool BYieldingWaitForMsg( CMsgBase_t< MsgHdr_t > *pMsg, EMsg eMsg );

	// Several in the order of their arrival; true when all came. The slots behind the last one are NULL.
	bool BYieldingWaitForMsgs( uint32 *pcReceived, int cPackets, IMsgNetPacket **rgpNetPackets );

	// Sends a received request on under this job's id, and the reply back to where the request came from.
	bool BYieldingForwardMsgAndReply( CMsgBase_t< MsgHdr_t > *pMsg, HConnection hConnection );

	// More than 0 and less than k_cMicroSecJobPausedTimeout, in server time.
	bool BYieldingSleepForTime( uint32 cMicrosecondsToSleep );
	bool BYieldingSleepOneFrame() { return BYieldingSleepForTime( 1 ); }

	// For polling loops: false, without sleeping, once more than the limit has passed since the start.
	bool BYieldingSleepUnlessExpired( uint32 cMicroSeconds, const CSTime &stStart, int64 cMicroSecondsLimit );
	bool BYieldingSleepUnlessExpiredSeconds( uint32 cMicroSeconds, const CRTime &rtStart, int cSecondsLimit );

	// Lets the other jobs that are ready run first.
	bool BYieldingYield();

	// For long loops. After 10 ms of running, the job pauses until the main loop has nothing more urgent to do.
	bool BYieldingYieldIfTimeSliceUsed( bool *pbYielded = NULL );

	// Runs the item on a thread of the pool, or of the manager's pool. The caller keeps its reference. False too
	// when the pool refused the item or its own time-out came before a thread took it. Whatever the answer, the
	// item's work is not running then and will not run later.
	bool BYieldingQueueAndWaitForWorkItem( CWorkItem *pItem, CWorkThreadPool *pPool = NULL );

	// The same for a member function of this job, which has the job's members to itself meanwhile,
	template < class TJob >
	bool BYieldingCallThreadFunc( void ( TJob::*pFunc )(), CWorkThreadPool *pPool = NULL )
	{
		return BYieldingCallThreadFunc( static_cast< void ( CJob::* )() >( pFunc ), pPool );
	}
	bool BYieldingCallThreadFunc( void ( CJob::*pFunc )(), CWorkThreadPool *pPool = NULL );

	// and for a functor, whose reference the call takes over.
	bool BYieldingCallThreadFunctor( CFunctor *pFunctor, CWorkThreadPool *pPool = NULL );

	// Waits until somebody calls CJobMgr::BRouteWorkItemCompleted with the job's id; false when that says "failed".
	// This is how a component that works by callbacks lets a job wait for it.
	bool BYieldingWaitForWorkItemCompletion();

	// Each waits for the manager's route of the same name.
	bool BYieldingWaitForAsyncFileRead( uint32 *punResult, uint32 *punStatus );
	bool BYieldingWaitForAsyncFileWrite( uint32 *punResult, uint32 *punStatus );
	bool BYieldingWaitForAsyncOps();
	bool BYieldingWaitForIOCompletion();
	bool BYieldingWaitForGenericContext( void *pvContext );

	// Waits for one of the few turns that the manager gives out each frame, oldest job first. False too when the
	// job's last work item failed.
	bool BYieldingWaitForSharedResource( bool bHighPriority );

	// True when the job holds the lock afterwards, also when it held it before; one release frees it. False at
	// once when waiting would deadlock, and after the wait when the lock was given up or destroyed meanwhile.
	bool BYieldingAcquireLock( CLock *pLock );

	// The first passes the lock to the next in line. The second fails the wait of everybody in line. Locks that a
	// job still holds at its end are passed on.
	void ReleaseLock( CLock *pLock );
	void ReleaseLockWakingAllWaiters( CLock *pLock );

	// A receiver that tells senders apart passes this job the messages of this sender only.
	void SetWaitingOnMessageFrom( int nSender ) { m_nSenderFilter = nSender; }

	// The job holds a reference to every packet it got. One that receives many lets go of each when done with it.
	void AddPacketToJob( IMsgNetPacket *pNetPacket, JobID_t idSource );
	void ReleaseNetPacket( IMsgNetPacket *pNetPacket );

	// Whoever sent this job a message from a job of theirs is a dependent, and is taken to wait for an answer.
	// Answering removes it; those that are left when the job ends are sent k_EMsgDestJobFailed.
	void AddJobDependentOnUs( JobID_t jobID, HConnection hConnection );
	void RemoveJobDependentOnUs( JobID_t jobID );

	// Sends a packet that begins with this header. From inside a job it counts as the answer to its target.
	static bool BJobAsyncSend( const MsgHdr_t *pubMsg, uint32 cubMsg, HConnection hConnection );

	// Behind BEGIN_DO_NOT_YIELD and END_DO_NOT_YIELD.
	void PushDoNotYieldGuard( const char *pchLocation ) { m_stackDoNotYieldGuards.AddToHead( pchLocation ); }
	void PopDoNotYieldGuard();
	int GetDoNotYieldDepth() const { return m_stackDoNotYieldGuards.Count(); }

	// Reports an address on the running job's stack.
	static void AssertNotOnJobStack( const void *pObj );

	// For debugging: runs a function on top of the job's stack, also of a paused one. NULL prints its call stack.
	void RunOnJobStack( void ( *pfn )() );
	static void PrintJobCallStack();

protected:
	// Only the end of the run and DeleteJob destroy a job.
	virtual ~CJob();

	// The job's work: the first for StartJob and StartJobDelayed, the second for a message. False counts it as failed.
	virtual bool BYieldingRunJob( void *pvStartParam );
	virtual bool BYieldingRunJobFromMsg( IMsgNetPacket *pNetPacket );

	// Has Validate walk an object that lives as long as the job.
	template < class T >
	void AddObjectToAutoValidate( T *pObject, const char *pchName )
	{
		auto pfnValidate = []( void *pv, CValidator &validator, const char *pch ) {
			static_cast< T * >( pv )->Validate( validator, pch );
		};
		m_ListOfObjectsToAutoValidate.AddToTail( { pfnValidate, pObject, pchName } );
	}

private:
	friend class CJobLocalBase;
	friend class CJobMgr;
	friend class CLock;

	enum EOption : uint32
	{
		k_EOptionStartedFromMsg = 1 << 0,
		k_EOptionWorkItemFailed = 1 << 1,
		k_EOptionDeleteWhenPaused = 1 << 2,
		k_EOptionInterruptible = 1 << 3,
	};

	struct ObjectToValidate_t
	{
		void ( *m_pfnValidate )( void *pvObject, CValidator &validator, const char *pchName );
		void *m_pvObject;
		const char *m_pchName;
	};

	static void RunCoroutine( void *pvJob );
	void CheckNotStarted() const;
	void ResumeJob();  // the job may be gone afterwards
	void RefuseResume();
	bool BContinueProfiled();
	void Pause( EJobPauseReason ePauseReason );
	void EndSlice();
	void ReportBadPause() const;

	template < class THeader >
	bool BYieldingWaitForStructMsg( CMsgBase_t< THeader > *pMsg, EMsg eMsg, const char *pchMismatchFormat );
	void FailDependentJobs();

	bool BYieldingRunWorkItem( CWorkItem *pItem, CWorkThreadPool *pPool );  // takes over a reference
	bool BYieldingWaitForDispatch( CWorkItem *pItem );
	void WaitForThreadFuncWorkItemBlocking();

	bool BWouldDeadlock( const CLock *pLock ) const;
	bool BYieldingWaitInLine( CLock *pLock );
	void ReportLockNotObtained( const void *pvLock, const CJob *pHolder );
	void TakeLock( CLock *pLock );
	void ClearLockHolder( CLock *pLock );
	void PassLockToJob( CJob *pNewJob, CLock *pLock );
	void LeaveLockLine();
	void ReleaseAllLocks();

	uint32 m_unFlags = 0;  // of EOption
	JobID_t m_JobID;
	HCoroutine m_hCoroutine;
	void *m_pvStartParam = NULL;
	uint32 m_unStatusFlags = 0;
	uint32 m_cLocksAcquired = 0;
	uint32 m_cLockWaits = 0;
	EJobPauseReason m_ePauseReason = k_EJobPauseReasonNotStarted;

	CSTime m_STimeCreated;
	CSTime m_STimeSwitched;      // of the last resume, so also of the last pause
	uint64 m_ulCyclesSlice = 0;  // while it runs, when it was resumed; while it is paused, how long it ran
	uint64 m_ulCyclesTotal = 0;
	CJob *m_pJobPrev = NULL;  // the job that resumed this one
	int m_iTimeout = -1;      // its entry among the manager's time-outs

	int m_nSenderFilter = k_nJobSenderAny;
	CUtlMap< JobID_t, HConnection > m_mapJobsDependentOnUs;

	CUtlVector< CLock * > m_vecLocks;  // in the order of taking
	CLock *m_pWaitingOnLock = NULL;
	CJob *m_pNextJobInLineForLock = NULL;

	CWorkItem *m_pWaitingOnWorkItem = NULL;  // holds a reference
	void *m_pvGenericContext = NULL;

	CJobMgr *m_pJobMgr;
	CJobLocalBase *m_pInnermostLocal = NULL;
	CUtlLinkedList< IMsgNetPacket * > m_ListNetPackets;  // oldest first
	const JobType_t *m_pJobType = NULL;
	const char *m_pchJobName;
	CUtlLinkedList< const char * > m_stackDoNotYieldGuards;  // innermost first
	CUtlLinkedList< ObjectToValidate_t > m_ListOfObjectsToAutoValidate;
};

// Brackets code of a job that relies on nothing else running meanwhile. A wait between the two is reported.
#define BEGIN_DO_NOT_YIELD() GJobCur().PushDoNotYieldGuard( __FILE__ ":" DO_NOT_YIELD_LINE( __LINE__ ) )
#define END_DO_NOT_YIELD() GJobCur().PopDoNotYieldGuard()

#define DO_NOT_YIELD_LINE( nLine ) DO_NOT_YIELD_TEXT( nLine )
#define DO_NOT_YIELD_TEXT( nLine ) #nLine
