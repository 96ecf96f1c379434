#pragma once

// Takes blocking work off the main loop. Any thread queues an item, a worker runs it, and the pool's owner
// dispatches it from a frame function.
//
//	CWorkThreadPool m_pool{ "CThing Hash" };
//	m_pool.SetThreadCount( 4, NULL, k_EPoolGrowthWhenQueueLong );
//	m_pool.BHandOverWorkItem( new CWorkItemHashFile( pchPath ) );
//	return m_pool.BDispatchCompletedWorkItems( budget, NULL );  // each frame
//	m_pool.ShutdownWorkThreads();                               // before it is destroyed

#include "common/jobs/workitem.h"
#include "core0/tslist.h"
#include "core1/utlvector.h"
#include "public/stat.h"

class CWorkThreadPool;

// A worker. A subclass adds what its items need once a thread; ThreadProcess is handed the thread.
class CWorkThread : public CThread
{
public:
	// The pool names it anew when it starts it.
	explicit CWorkThread( CWorkThreadPool *pThreadPool, const char *pszName = "" );

	virtual void Validate( CValidator &validator, const char *pchName );

protected:
	int Run() override;

	virtual void OnStart() {}          // on this thread, before its first item
	virtual void OnExitRequested() {}  // on the thread that shuts the pool down; an item may still be running

	CWorkThreadPool *const m_pThreadPool;

private:
	friend class CWorkThreadPool;

	void WorkUntilIdle();
	void DrainQueue();
	void Process( CWorkItem *pWorkItem );

	std::atomic< bool > m_bExitRequested = false;
	bool m_bFinished = false;
};

class IWorkThreadFactory
{
public:
	// A new thread that is not started, for the pool to own; or NULL. Called on the thread that queues an item.
	virtual CWorkThread *CreateWorkerThread( CWorkThreadPool *pThreadPool ) = 0;

protected:
	~IWorkThreadFactory() = default;
};

// How the main loop learns that there is something to dispatch.
class IWorkThreadPoolSignal
{
public:
	// Called on a worker, once for each item, after the item is ready for its dispatch.
	virtual void Signal() = 0;

protected:
	~IWorkThreadPoolSignal() = default;
};

// For all pools; NULL while no main loop runs. Shut the pools down before the object goes away.
extern std::atomic< IWorkThreadPoolSignal * > g_pWorkThreadPoolSignal;

// When a pool that is below its limit adds a thread.
enum EPoolGrowthMode : int
{
	k_EPoolGrowthWhenQueueLong = 0,  // 12 items wait for each thread
	k_EPoolGrowthWhenAllBusy = 1,    // the new item would find no idle thread
	k_EPoolGrowthEagerAtFirst = 2,   // when all are busy up to 4 threads, then when the queue is long
};

// Threads come one by one as items need them, and stay until the shutdown. Dispatch, shutdown and destruction
// belong to the owner's thread; everything else may be called from any.
class CWorkThreadPool
{
public:
	explicit CWorkThreadPool( const char *pszThreadName );  // up to 31 characters
	virtual ~CWorkThreadPool();                             // reports and releases the items that are left
	CWorkThreadPool( const CWorkThreadPool & ) = delete;
	CWorkThreadPool &operator=( const CWorkThreadPool & ) = delete;

	// Lets the pool make up to that many threads, but at least one; without a factory they are plain ones.
	// Starts and stops none. Beyond the second, at most one is added in 250 ms.
	void SetThreadCount( int cThreads, IWorkThreadFactory *pFactory = NULL, int eGrowthMode = k_EPoolGrowthWhenQueueLong );

	// A longer backlog adds a thread in every mode; 0 is no limit. Answers the limit before.
	uint32 SetMaxBacklogMS( uint32 cMilliseconds );

	// Items are dispatched in the order of their queueing, not of their completion. Set it before the first item.
	void SetEnsureOutputOrder( bool bEnsureOutputOrder ) { m_bEnsureOutputOrder = bEnsureOutputOrder; }

	// Queueing wakes nobody; workers look for items by themselves.
	void SetPollForWork( bool bPollForWork );

	// Queues the item under a reference of the pool's own, which ends just before the dispatch. So the caller keeps
	// one until then, or releases it to cancel the dispatch (though not the work).
	// False, with the item untouched, once the shutdown has begun or when no thread can be had.
	bool AddWorkItem( CWorkItem *pWorkItem );

	// The same for an item that nobody waits for. The caller's reference becomes the pool's, which releases it
	// after the dispatch, or at once when it refuses the item.
	bool BHandOverWorkItem( CWorkItem *pWorkItem );

	// Dispatches until the budget is exhausted, but at least one item. True when completed items are left.
	bool BDispatchCompletedWorkItems( const CCycleTimer &budget, CJobMgr *pJobMgr );

	// Items wait or run. Once it is false, all that were queued are ready for their dispatch.
	bool BHasPendingWork() const { return GetWorkItemsToProcessCount() > 0 || m_cActiveThreads > 0; }

	int GetWorkItemsToProcessCount() const { return m_WorkItemsToProcess.Count(); }
	int GetCompletedWorkItemCount() const { return m_WorkItemsCompleted.Count(); }
	int GetThreadCount() const;
	int GetActiveThreadCount() const { return m_cActiveThreads; }
	uint64 GetAverageExecutionMicroseconds() const { return m_StatExecutionTime.GetAverage(); }

	// How long the waiting items will take, going by the last 100.
	uint64 GetBacklogMicroseconds() const;

	// Lets each thread finish the item that it is running, and joins it. Items that wait stay in the queue.
	void ShutdownWorkThreads();
	bool BIsExiting() const { return m_bExiting; }

	// For threads that are made in advance, in place of SetThreadCount. The pool owns them, and deletes one that
	// does not start.
	int AddWorkThread( CWorkThread *pThread );
	bool StartWorkThread( CWorkThread *pThread, int iIndex );
	void StartWorkThreads();

	void Validate( CValidator &validator, const char *pchName );

protected:
	virtual bool BNeedsMoreThreads();                          // under m_WorkThreadMutex
	virtual void OnWorkItemCompleted( CWorkItem *pWorkItem );  // on the worker

private:
	friend class CWorkThread;

	bool BQueue( CWorkItem *pWorkItem );
	bool BResubmit( CWorkItem *pWorkItem );
	void GrowIfNeeded();
	void CompleteInOrder( CWorkItem *pWorkItem );
	void Dispatch( CWorkItem *pWorkItem, CJobMgr *pJobMgr );
	void JoinAndDelete( CWorkThread *pWorkThread );
	void DiscardWorkItems();

	char m_szThreadNamePrefix[32] = "";

	CTSQueue< CWorkItem * > m_WorkItemsToProcess;
	CTSQueue< CWorkItem * > m_WorkItemsCompleted;
	uint64 m_ulLastDispatchedSequenceNumber = 0;

	bool m_bEnsureOutputOrder = false;
	CThreadMutex m_MutexOrderedCompletion;               // guards the next two
	CUtlVector< CWorkItem * > m_vecCompletedAndWaiting;  // done ahead of their turn; a heap, lowest number first
	uint64 m_ulLastCompletedSequenceNumber = 0;

	mutable CThreadMutex m_WorkThreadMutex;  // guards this group; never held while waiting for a worker to end
	CUtlVector< CWorkThread * > m_WorkThreads;
	uint64 m_ulLastSequenceNumber = 0;
	bool m_bThreadsStarted = false;
	bool m_bAutoCreateThreads = false;
	int m_cMaxThreads = 0;
	IWorkThreadFactory *m_pWorkThreadFactory = NULL;
	int m_eGrowthMode = k_EPoolGrowthWhenQueueLong;
	uint64 m_cMaxBacklogMicroseconds = 0;
	uint64 m_ulNextThreadCreateCycles = 0;

	CThreadEvent m_EventNewWorkItem;
	std::atomic< uint32 > m_cThreadsRunning = 0;
	std::atomic< int > m_cActiveThreads = 0;  // those that will look at the queue again before they sleep
	std::atomic< bool > m_bExiting = false;
	std::atomic< bool > m_bPollForWork = false;

	std::atomic< uint32 > m_cWorkItemsSucceeded = 0;
	std::atomic< uint32 > m_cWorkItemsFailed = 0;
	std::atomic< uint32 > m_cWorkItemsResubmitted = 0;
	CStatT< CThreadMutex > m_StatExecutionTime;  // both in microseconds
	CStatT< CThreadMutex > m_StatWaitTime;
};
