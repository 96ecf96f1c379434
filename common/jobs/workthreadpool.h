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
#include "public/core1/utlvector.h"
#include "public/stat.h"

class CWorkThreadPool;

// A worker thread. Derive from it to give items per-thread state: CWorkItem::ThreadProcess receives the thread.
class CWorkThread : public CThread
{
public:
	// The pool replaces the name when it starts the thread.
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
	// Returns a new thread that is not started yet, or NULL. The pool owns it. Called on the thread that queues an
	// item.
	virtual CWorkThread *CreateWorkerThread( CWorkThreadPool *pThreadPool ) = 0;

protected:
	~IWorkThreadFactory() = default;
};

// Wakes the main loop when there is something to dispatch.
class IWorkThreadPoolSignal
{
public:
	// Called on a worker, once for each item, after the item is ready for its dispatch.
	virtual void Signal() = 0;

protected:
	~IWorkThreadPoolSignal() = default;
};

// Shared by all pools; NULL while no main loop runs. Shut the pools down before destroying the object.
extern std::atomic< IWorkThreadPoolSignal * > g_pWorkThreadPoolSignal;

// From any thread that has something for the main loop. Does nothing while none runs.
void WakeMainLoop();

// When a pool that is below its limit adds a thread.
enum EPoolGrowthMode : int
{
	k_EPoolGrowthWhenQueueLong = 0,  // 12 items wait for each thread
	k_EPoolGrowthWhenAllBusy = 1,    // the new item would find no idle thread
	k_EPoolGrowthEagerAtFirst = 2,   // when all are busy up to 4 threads, then when the queue is long
};

// Threads are created one by one as items need them, and stay until the shutdown. Only the owner's thread may dispatch,
// shut down and destroy the pool. Any thread may call the other functions.
class CWorkThreadPool
{
public:
	explicit CWorkThreadPool( const char *pszThreadName );  // up to 31 characters
	virtual ~CWorkThreadPool();                             // logs and releases the remaining items
	CWorkThreadPool( const CWorkThreadPool & ) = delete;
	CWorkThreadPool &operator=( const CWorkThreadPool & ) = delete;

	// Sets the maximum number of threads (at least 1); it does not start or stop any. Without a factory they are plain
	// CWorkThreads. After the second thread, the pool adds at most one every 250 ms.
	void SetThreadCount( int cThreads, IWorkThreadFactory *pFactory = NULL, int eGrowthMode = k_EPoolGrowthWhenQueueLong );

	// In every growth mode, the pool adds a thread when the queued work would take longer than this. 0 turns that off.
	// Returns the previous limit.
	uint32 SetMaxBacklogMS( uint32 cMilliseconds );

	// Makes the pool dispatch items in queueing order instead of completion order. Call it before the first item.
	void SetEnsureOutputOrder( bool bEnsureOutputOrder ) { m_bEnsureOutputOrder = bEnsureOutputOrder; }

	// With true, queueing an item does not wake a worker: the workers poll the queue.
	void SetPollForWork( bool bPollForWork );

	// Queues the item. The pool adds a reference and releases it just before the dispatch, so the caller must keep its
	// own until then. Releasing it earlier cancels the dispatch, but not the work.
	//
	// Returns false if the shutdown has begun, no thread can be created, or the item is still queued.
	bool AddWorkItem( CWorkItem *pWorkItem );

	// Like AddWorkItem, but takes over the caller's reference. The pool releases it after the dispatch, or at once if
	// it refuses the item.
	bool BHandOverWorkItem( CWorkItem *pWorkItem );

	// Dispatches completed items until the budget is used up, but at least one. Returns true if more are waiting.
	bool BDispatchCompletedWorkItems( const CCycleTimer &budget, CJobMgr *pJobMgr );

	// True while items wait for a thread or run. Once it is false, every queued item is ready for its dispatch.
	bool BHasPendingWork() const { return GetWorkItemsToProcessCount() > 0 || m_cActiveThreads > 0; }

	int GetWorkItemsToProcessCount() const { return m_WorkItemsToProcess.Count(); }
	int GetCompletedWorkItemCount() const { return m_WorkItemsCompleted.Count(); }
	int GetThreadCount() const;
	int GetActiveThreadCount() const { return m_cActiveThreads; }
	uint64 GetAverageExecutionMicroseconds() const { return m_StatExecutionTime.GetAverage(); }

	// An estimate of how long the queued items will take, from the average of the last 100.
	uint64 GetBacklogMicroseconds() const;

	// Lets each thread finish the item that it is running, and joins it. Items that wait stay in the queue.
	void ShutdownWorkThreads();
	bool BIsExiting() const { return m_bExiting; }

	// After the shutdown, releases the items that are left. The destructor does that too, and reports them. An owner whose
	// items nobody waits for any more calls this without a report.
	void DiscardWorkItems( bool bReport );

	// An alternative to SetThreadCount, for threads that the caller creates. The pool owns them, and deletes a thread
	// that fails to start.
	int AddWorkThread( CWorkThread *pThread );
	bool StartWorkThread( CWorkThread *pThread, int iIndex );
	void StartWorkThreads();

	void Validate( CValidator &validator, const char *pchName );

protected:
	virtual bool BNeedsMoreThreads();                          // called with m_WorkThreadMutex held
	virtual void OnWorkItemCompleted( CWorkItem *pWorkItem );  // on the worker

private:
	friend class CWorkThread;

	bool BAccept( CWorkItem *pWorkItem, bool bHandedOver );
	bool BQueue( CWorkItem *pWorkItem );
	bool BResubmit( CWorkItem *pWorkItem );
	void GrowIfNeeded();
	void CompleteInOrder( CWorkItem *pWorkItem );
	void Dispatch( CWorkItem *pWorkItem, CJobMgr *pJobMgr );
	void JoinAndDelete( CWorkThread *pWorkThread );

	char m_szThreadNamePrefix[32] = "";

	CTSQueue< CWorkItem * > m_WorkItemsToProcess;
	CTSQueue< CWorkItem * > m_WorkItemsCompleted;
	uint64 m_ulLastDispatchedSequenceNumber = 0;

	bool m_bEnsureOutputOrder = false;
	CThreadMutex m_MutexOrderedCompletion;               // guards the next two
	CUtlVector< CWorkItem * > m_vecCompletedAndWaiting;  // finished before their turn; a heap by sequence number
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
	std::atomic< int > m_cActiveThreads = 0;  // threads that will check the queue again before they sleep
	std::atomic< bool > m_bExiting = false;
	std::atomic< bool > m_bPollForWork = false;

	std::atomic< uint32 > m_cWorkItemsSucceeded = 0;
	std::atomic< uint32 > m_cWorkItemsFailed = 0;
	std::atomic< uint32 > m_cWorkItemsResubmitted = 0;
	CStatT< CThreadMutex > m_StatExecutionTime;  // both in microseconds
	CStatT< CThreadMutex > m_StatWaitTime;
};
