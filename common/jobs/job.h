#pragma once

// A job is asynchronous work written as straight-line code. It runs on a stack of its own, on the main-loop thread, and is never
// interrupted: it runs until it calls a function that pauses it, and goes on there when the awaited event has happened. Most such
// functions have "Yielding" in their names; in clientdll/content/, look for "Yld" too, and for comments that say so.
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
//  - Every wait can fail, except sleeping and yielding. Check its result.
//  - Keep no thread mutex or profiler scope across a wait, and give no address on the job's stack to another thread.
//
// To start a job when a message arrives, see jobtype.h. For locks between jobs, see joblock.h.

#include "common/jobs/functor.h"
#include "common/messages/msg.h"
#include "core0/coroutine.h"
#include "public/core1/utllinkedlist.h"
#include "public/core1/utlmap.h"
#include "public/core1/utlvector.h"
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
	k_EJobPauseReasonNone = 0,  // the job is running, or has resumed another job that is running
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
	k_EJobStatusFailed = 0x01,        // its run function returned false
	k_EJobStatusLockFailed = 0x02,    // it waited for a lock and did not get it
	k_EJobStatusLongRunning = 0x20,   // it ran for over 50 ms without pausing
	k_EJobStatusMsgTimedOut = 0x40,   // a wait for a message timed out
	k_EJobStatusWaitTimedOut = 0x80,  // a wait for anything else timed out
};

// The default time limit of a wait. See CJob::GetPauseTimeoutMicroSec.
constexpr uint32 k_cMicroSecJobPausedTimeout = 20000000;

// The sender filter that accepts every sender.
constexpr int k_nJobSenderAny = -1;

// What the manager needs to know of a packet to route it.
struct JobMsgInfo_t
{
	JobID_t m_JobIDSource = k_GIDNil;  // the sender's job, which may wait for an answer
	JobID_t m_JobIDTarget = k_GIDNil;  // the job that it is for
	EMsg m_EMsg = k_EMsgInvalid;
	EServerType m_eServerType = k_EServerTypeUnset;  // which job types it may start
};

// The running job, or NULL outside of jobs. If one job has started another, this is the inner one.
extern CJob *g_pJobCur;

// The running job. Asserts if there is none.
inline CJob &GJobCur()
{
	Assert( g_pJobCur != NULL );
	return *g_pJobCur;
}

class CJob
{
public:
	// Gives the job its id and registers it with the manager. The name is not copied: pass a literal.
	CJob( CJobMgr &jobMgr, const char *pchJobName = NULL );
	CJob( const CJob & ) = delete;
	CJob &operator=( const CJob & ) = delete;

	// Call exactly one of these, once. StartJob and StartJobFromMsg run the job now, until it first waits or ends;
	// another job may call them. StartJobDelayed lets the manager start the job in its next pass.
	void StartJob( void *pvStartParam = NULL );
	void StartJobFromMsg( IMsgNetPacket *pNetPacket, const JobMsgInfo_t &jobMsgInfo );
	void StartJobDelayed();

	// Deletes a job that is paused or was never started; its wait never returns. Blocks while a thread is running the
	// job's work item. For a running job it asserts, and deletes the job at its next wait.
	static void DeleteJob( CJob *pJob );

	JobID_t GetJobID() const { return m_JobID; }
	CJobMgr *GetJobMgr() const { return m_pJobMgr; }
	const char *GetName() const { return m_pchJobName ? m_pchJobName : "unnamed job"; }
	uint32 GetStatusFlags() const { return m_unStatusFlags; }  // EJobStatusFlag bits
	EJobPauseReason GetPauseReason() const { return m_ePauseReason; }
	const char *GetPauseReasonDescription() const;  // valid until the next call

	// The registered job type, if a message started this job. Otherwise NULL.
	const JobType_t *GetJobTypeRow() const { return m_pJobType; }
	void SetStartParam( void *pvStartParam );

	// The kind of process that the job serves. The base version asserts: override it if it is ever called.
	virtual EServerType GetJobType() const;

	// Reports the job's heap blocks to the memory validator. Override it in a class that owns more.
	virtual void Validate( CValidator &validator, const char *pchName );
	static void ValidateStatics( CValidator &validator );

	// Whether the process may end without waiting for this job.
	virtual bool BIsInterruptible() const { return m_unFlags & k_EOptionInterruptible; }

	// The time limit of a wait: six hours for work items, completion ports and shared resources, otherwise 20 seconds.
	// The manager calls this again at least every 10 seconds of the wait. Sleeping, yielding and waiting for a lock
	// have no limit.
	virtual uint64 GetPauseTimeoutMicroSec( EJobPauseReason ePauseReason );

	// The BYielding functions pause the job, so only the running job may call them: on itself, or from a helper as
	// GJobCur().BYielding...(). Each returns false if its wait timed out.

	// Waits for the next message whose target is this job's id. A message that arrives while the job waits for anything
	// else is lost, so call this directly after sending. A keep-alive message only restarts the time limit.
	//
	// The job holds the packet until it ends or calls ReleaseNetPacket. After a timeout the packet is NULL. If the
	// peer's job ended without answering, this returns false and the packet is that notice.
	[[nodiscard]] bool BYieldingWaitForMsg( IMsgNetPacket **ppNetPacket );

	// Waits for the next message and reads it into a CProtoBufMsg, CClientMsg or CMsg. Asserts and returns false if the
	// message has another id or service method, or is a protobuf message that does not parse.
	[[nodiscard]] bool BYieldingWaitForMsg( IProtoBufMsg *pMsg, EMsg eMsg );
	[[nodiscard]] bool BYieldingWaitForMsg( IProtoBufMsg *pMsg, EMsg eMsg, const char *pchServiceMethod );
	[[nodiscard]] bool BYieldingWaitForMsg( CMsgBase_t< ExtendedClientMsgHdr_t > *pMsg, EMsg eMsg );
	[[nodiscard]] bool BYieldingWaitForMsg( CMsgBase_t< MsgHdr_t > *pMsg, EMsg eMsg );

	// Waits for cPackets messages and stores them in the order of arrival. Returns true if all arrived. Unfilled slots
	// are NULL.
	[[nodiscard]] bool BYieldingWaitForMsgs( uint32 *pcReceived, int cPackets, IMsgNetPacket **rgpNetPackets );

	// Forwards a received request to hConnection under this job's id, waits for the reply, and sends that reply to the
	// original sender.
	[[nodiscard]] bool BYieldingForwardMsgAndReply( CMsgBase_t< MsgHdr_t > *pMsg, HConnection hConnection );

	// Sleeps for more than 0 and less than k_cMicroSecJobPausedTimeout of server time. Always returns true.
	bool BYieldingSleepForTime( uint32 cMicrosecondsToSleep );
	bool BYieldingSleepOneFrame() { return BYieldingSleepForTime( 1 ); }

	// For polling loops. Sleeps and returns true; or returns false at once if more than the limit has passed since the
	// start time.
	[[nodiscard]] bool BYieldingSleepUnlessExpired( uint32 cMicroSeconds, const CSTime &stStart, int64 cMicroSecondsLimit );
	[[nodiscard]] bool BYieldingSleepUnlessExpiredSeconds( uint32 cMicroSeconds, const CRTime &rtStart, int cSecondsLimit );

	// Lets the other ready jobs run first. Always returns true.
	bool BYieldingYield();

	// For long loops. If the job has run for 10 ms, pauses it until the main loop has nothing more urgent to do. Always
	// returns true.
	bool BYieldingYieldIfTimeSliceUsed( bool *pbYielded = NULL );

	// Runs the item on a thread of pPool (NULL: the manager's pool) and waits for it. The caller keeps its reference.
	// Also returns false if the pool refuses the item, or the item's own timeout passes before a thread takes it.
	//
	// After a timeout the item is not running and will not run later, but it may still be in the pool's queue. It can
	// be used again once CWorkItem::BIsQueued is false; until then it is refused.
	[[nodiscard]] bool BYieldingQueueAndWaitForWorkItem( CWorkItem *pItem, CWorkThreadPool *pPool = NULL );

	// Runs a member function of this job on a pool thread and waits for it. The job stays paused, so the function may
	// use the job's members without a lock. Fails like BYieldingQueueAndWaitForWorkItem.
	template < class TJob >
	[[nodiscard]] bool BYieldingCallThreadFunc( void ( TJob::*pFunc )(), CWorkThreadPool *pPool = NULL )
	{
		return BYieldingCallThreadFunc( static_cast< void ( CJob::* )() >( pFunc ), pPool );
	}
	[[nodiscard]] bool BYieldingCallThreadFunc( void ( CJob::*pFunc )(), CWorkThreadPool *pPool = NULL );

	// Runs a functor on a pool thread and waits for it. Takes over the caller's reference to the functor.
	[[nodiscard]] bool BYieldingCallThreadFunctor( CFunctor *pFunctor, CWorkThreadPool *pPool = NULL );

	// Waits until CJobMgr::BRouteWorkItemCompleted is called with this job's id, and returns false if that call reports
	// failure. A component that works with callbacks uses this to let a job wait for it. The dispatch of a work item
	// that has this job's id makes that call too.
	//
	// A timeout gives up all work items that were queued before it: they cannot end a later wait of this job.
	[[nodiscard]] bool BYieldingWaitForWorkItemCompletion();

	// Each of these waits for the matching CJobMgr::BRoute... call.
	[[nodiscard]] bool BYieldingWaitForAsyncFileRead( uint32 *punResult, uint32 *punStatus );
	[[nodiscard]] bool BYieldingWaitForAsyncFileWrite( uint32 *punResult, uint32 *punStatus );
	[[nodiscard]] bool BYieldingWaitForAsyncOps();
	[[nodiscard]] bool BYieldingWaitForIOCompletion();
	[[nodiscard]] bool BYieldingWaitForGenericContext( void *pvContext );

	// Waits for a turn. The manager gives out a few turns each frame, oldest job first. Also returns false if the job's
	// last work item failed.
	[[nodiscard]] bool BYieldingWaitForSharedResource( bool bHighPriority );

	// Waits for the lock and returns true if the job holds it. Taking a lock twice is allowed; one release frees it.
	// Returns false at once if waiting would deadlock, and later if the lock is destroyed or released with
	// ReleaseLockWakingAllWaiters.
	[[nodiscard]] bool BYieldingAcquireLock( CLock *pLock );

	// ReleaseLock passes the lock to the next job in line. ReleaseLockWakingAllWaiters makes the wait of every job in
	// line fail. When a job ends, the locks that it still holds are passed on.
	void ReleaseLock( CLock *pLock );
	void ReleaseLockWakingAllWaiters( CLock *pLock );

	// Sets the sender from which this job accepts messages. It applies only where the caller of CJobMgr::BRouteMsgToJob
	// names a sender.
	void SetWaitingOnMessageFrom( int nSender ) { m_nSenderFilter = nSender; }

	// The job keeps a reference to every packet that it received, until it ends. A job that receives many packets
	// should release each one after use.
	void AddPacketToJob( IMsgNetPacket *pNetPacket, JobID_t idSource );
	void ReleaseNetPacket( IMsgNetPacket *pNetPacket );

	// A remote job that sent this job a message is a "dependent": it is assumed to wait for an answer. When this job
	// ends, each remaining dependent is sent k_EMsgDestJobFailed. So remove a dependent after answering it.
	void AddJobDependentOnUs( JobID_t jobID, HConnection hConnection );
	void RemoveJobDependentOnUs( JobID_t jobID );

	// Sends a packet that begins with this header. Called from a job, it also removes the packet's target job from that
	// job's dependents.
	static bool BJobAsyncSend( const MsgHdr_t *pubMsg, uint32 cubMsg, HConnection hConnection );

	// Use these through BEGIN_DO_NOT_YIELD and END_DO_NOT_YIELD.
	void PushDoNotYieldGuard( const char *pchLocation ) { m_stackDoNotYieldGuards.AddToHead( pchLocation ); }
	void PopDoNotYieldGuard();
	int GetDoNotYieldDepth() const { return m_stackDoNotYieldGuards.Count(); }

	// Asserts if the address lies on the running job's stack.
	static void AssertNotOnJobStack( const void *pObj );

	// For debugging: calls a function on the job's stack, even if the job is paused. NULL prints the job's call stack.
	void RunOnJobStack( void ( *pfn )() );
	static void PrintJobCallStack();

protected:
	// Protected because a job is destroyed only when its run function returns, or by DeleteJob.
	virtual ~CJob();

	// The job's run function; override one. StartJob and StartJobDelayed call BYieldingRunJob, StartJobFromMsg calls
	// BYieldingRunJobFromMsg. Returning false only counts the job as failed in the statistics.
	virtual bool BYieldingRunJob( void *pvStartParam );
	virtual bool BYieldingRunJobFromMsg( IMsgNetPacket *pNetPacket );

	// Makes Validate include an object that lives as long as the job.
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
	friend class CWorkItem;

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
	[[nodiscard]] bool BYieldingWaitForStructMsg( CMsgBase_t< THeader > *pMsg, EMsg eMsg, const char *pchMismatchFormat );
	void FailDependentJobs();

	[[nodiscard]] bool BYieldingRunWorkItem( CWorkItem *pItem, CWorkThreadPool *pPool );  // takes over a reference
	[[nodiscard]] bool BYieldingWaitForDispatch( CWorkItem *pItem );
	void WaitForThreadFuncWorkItemBlocking();

	bool BWouldDeadlock( const CLock *pLock ) const;
	[[nodiscard]] bool BYieldingWaitInLine( CLock *pLock );
	void ReportLockNotObtained( const void *pvLock, const CJob *pHolder );
	void TakeLock( CLock *pLock );
	void ClearLockHolder( CLock *pLock );
	void PassLockToJob( CJob *pNewJob, CLock *pLock );
	void LeaveLockLine();
	void ReleaseAllLocks();

	uint32 m_unFlags = 0;  // EOption bits
	JobID_t m_JobID;
	HCoroutine m_hCoroutine;
	void *m_pvStartParam = NULL;
	uint32 m_unStatusFlags = 0;
	uint32 m_cLocksAcquired = 0;
	uint32 m_cLockWaits = 0;
	EJobPauseReason m_ePauseReason = k_EJobPauseReasonNotStarted;

	CSTime m_STimeCreated;
	CSTime m_STimeSwitched;      // when the job was last resumed; server time does not move until it pauses
	uint64 m_ulCyclesSlice = 0;  // running: the cycle counter at the resume; paused: how long it last ran
	uint64 m_ulCyclesTotal = 0;
	CJob *m_pJobPrev = NULL;  // the job that resumed this one
	int m_iTimeout = -1;      // index into CJobMgr::m_MapJobTimeouts

	int m_nSenderFilter = k_nJobSenderAny;
	CUtlMap< JobID_t, HConnection > m_mapJobsDependentOnUs;

	CUtlVector< CLock * > m_vecLocks;  // in the order of taking
	CLock *m_pWaitingOnLock = NULL;
	CJob *m_pNextJobInLineForLock = NULL;

	CWorkItem *m_pWaitingOnWorkItem = NULL;  // holds a reference
	uint32 m_nOldestAwaitedEpoch = 0;        // work items queued in an earlier epoch were given up; see CWorkItem::StartEpoch
	void *m_pvGenericContext = NULL;

	CJobMgr *m_pJobMgr;
	CJobLocalBase *m_pInnermostLocal = NULL;
	CUtlLinkedList< IMsgNetPacket * > m_ListNetPackets;  // oldest first
	const JobType_t *m_pJobType = NULL;
	const char *m_pchJobName;
	CUtlLinkedList< const char * > m_stackDoNotYieldGuards;  // innermost first
	CUtlLinkedList< ObjectToValidate_t > m_ListOfObjectsToAutoValidate;
};

// Put these around job code that must not pause. A wait between them asserts.
#define BEGIN_DO_NOT_YIELD() GJobCur().PushDoNotYieldGuard( __FILE__ ":" DO_NOT_YIELD_LINE( __LINE__ ) )
#define END_DO_NOT_YIELD() GJobCur().PopDoNotYieldGuard()

#define DO_NOT_YIELD_LINE( nLine ) DO_NOT_YIELD_TEXT( nLine )
#define DO_NOT_YIELD_TEXT( nLine ) #nLine
