/*
 * Carries work items from the thread that queues them to a worker and back to the pool's owner. An
 * accepted item gets a number and enters the work queue, which may first add a thread. A finished
 * item enters the completed queue, directly or through a heap that restores the queueing order,
 * and the owner pops it there and dispatches it. m_WorkThreadMutex covers the numbering, the
 * thread list and the start of the shutdown; nested calls lock it again, so it must be recursive.
 * The workers must be joined before the remaining items are discarded.
 */
#include "common/jobs/workthreadpool.h"

#include "common/log/logger.h"
#include "core0/strtools.h"
#include "public/core1/utlstring.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"

constinit std::atomic< IWorkThreadPoolSignal * > g_pWorkThreadPoolSignal = NULL;

void WakeMainLoop()
{
	if ( IWorkThreadPoolSignal *pSignal = g_pWorkThreadPoolSignal )
		pSignal->Signal();
}

namespace
{
constexpr int k_cStatSamples = 100;
constexpr int k_cItemsPerThreadInLongQueue = 12;
constexpr int k_cThreadsAddedEagerly = 4;
constexpr int k_cThreadsAddedWithoutPause = 2;
constexpr uint64 k_cCyclesBetweenNewThreads = 250000 * k_cCyclesPerMicroSecond;
constexpr uint32 k_cMillisecondsToJoin = 10000;
constexpr uint64 k_cMicroSecondsPerMillisecond = 1000;

constexpr const char *k_pchNoResubmissionInOrder =
	"CWorkThreadPool can't support item auto resubmission when ensuring output ordering";

// The standard heap functions put the greatest element first, so this reversed order brings the
// lowest sequence number to the front.
bool BQueuedLater( const CWorkItem *pLeft, const CWorkItem *pRight )
{
	return pLeft->GetSequenceNumber() > pRight->GetSequenceNumber();
}

void ValidateWorkItem( CValidator &validator, CWorkItem *pWorkItem, const char *pchName )
{
	validator.ClaimMemory( pWorkItem );
	pWorkItem->Validate( validator, pchName );
}
}  // namespace

CWorkThreadPool::CWorkThreadPool( const char *pszThreadName )
	: m_StatExecutionTime( k_cStatSamples ), m_StatWaitTime( k_cStatSamples )
{
	Assert( pszThreadName );
	if ( pszThreadName )
		Q_strncpy( m_szThreadNamePrefix, pszThreadName, sizeof( m_szThreadNamePrefix ) );
}

CWorkThreadPool::~CWorkThreadPool()
{
	AssertMsg( ( m_bExiting || !m_bThreadsStarted ) && m_cThreadsRunning == 0,
		"CWorkThreadPool::~CWorkThreadPool(): Thread pool %s shutdown incorrectly.\n", m_szThreadNamePrefix );
	// A derived class is already destroyed here, and a worker still running would call the base
	// OnWorkItemCompleted. So the owner has to shut the pool down earlier; after that, this call
	// finds no threads.
	ShutdownWorkThreads();
	DiscardWorkItems( true );
}

void CWorkThreadPool::DiscardWorkItems( bool bReport )
{
	auto Discard = []( CWorkItem *pWorkItem ) {
		pWorkItem->LeavePool();
		pWorkItem->Release();
	};

	// Returns how many will be missed. Nobody waits for those of deleted jobs.
	auto DiscardAll = [=]( CTSQueue< CWorkItem * > &queue ) {
		int cMissed = 0;
		for ( CWorkItem *pWorkItem; queue.PopItem( &pWorkItem ); )
		{
			cMissed += bReport && !pWorkItem->m_bAbandoned;
			Discard( pWorkItem );
		}
		return cMissed;
	};

	if ( int cItems = DiscardAll( m_WorkItemsCompleted ) )
	{
		CLogger::Log( k_ELogGroupThreads, k_ESpewWarning, 2, 1,
			"CWorkThreadPool::~CWorkThreadPool: work complete queue not empty, %d items discarded.\n", cItems );
	}
	if ( int cItems = DiscardAll( m_WorkItemsToProcess ) )
	{
		CLogger::Log( k_ELogGroupThreads, k_ESpewWarning, 2, 1,
			"CWorkThreadPool::~CWorkThreadPool: work processing queue not empty: %d items discarded.\n", cItems );
	}
	for ( CWorkItem *pWorkItem : m_vecCompletedAndWaiting )
		Discard( pWorkItem );
	m_vecCompletedAndWaiting.Purge();
}

void CWorkThreadPool::SetThreadCount( int cThreads, IWorkThreadFactory *pFactory, int eGrowthMode )
{
	std::lock_guard lock( m_WorkThreadMutex );
	m_cMaxThreads = std::max( cThreads, 1 );
	m_pWorkThreadFactory = pFactory;
	m_eGrowthMode = eGrowthMode;
	m_bAutoCreateThreads = true;
	// From here on the destructor expects a shutdown, even if no item was queued and no thread
	// exists.
	m_bThreadsStarted = true;
}

uint32 CWorkThreadPool::SetMaxBacklogMS( uint32 cMilliseconds )
{
	std::lock_guard lock( m_WorkThreadMutex );
	uint64 cMicroSecondsBefore = std::exchange( m_cMaxBacklogMicroseconds, cMilliseconds * k_cMicroSecondsPerMillisecond );
	return cMicroSecondsBefore / k_cMicroSecondsPerMillisecond;
}

void CWorkThreadPool::SetPollForWork( bool bPollForWork )
{
	// Items queued during polling did not set the event, so it is set once when polling ends, for
	// items that may still wait.
	if ( m_bPollForWork.exchange( bPollForWork ) && !bPollForWork )
		m_EventNewWorkItem.Set();
}

int CWorkThreadPool::GetThreadCount() const
{
	std::lock_guard lock( m_WorkThreadMutex );
	return m_WorkThreads.Count();
}

uint64 CWorkThreadPool::GetBacklogMicroseconds() const
{
	int cThreads = GetThreadCount();
	// With an average of 2000 microseconds, 30 queued items and 4 threads, this gives 15000.
	// Having no threads gives 0 and avoids the division.
	return cThreads ? m_StatExecutionTime.GetAverage() * GetWorkItemsToProcessCount() / cThreads : 0;
}

bool CWorkThreadPool::AddWorkItem( CWorkItem *pWorkItem )
{
	// BAccept uses up one reference even when it refuses the item, so the caller's own is
	// untouched.
	pWorkItem->AddRef();
	return BAccept( pWorkItem, false );
}

bool CWorkThreadPool::BHandOverWorkItem( CWorkItem *pWorkItem )
{
	return BAccept( pWorkItem, true );
}

// Takes over one reference. An item that is still queued is refused. It can store only one sequence number, so an ordered pool
// would wait forever for the old one.
bool CWorkThreadPool::BAccept( CWorkItem *pWorkItem, bool bHandedOver )
{
	if ( pWorkItem->BEnterPool( bHandedOver ) )
	{
		if ( BQueue( pWorkItem ) )
			return true;
		// Only for an item that entered just now. One that BEnterPool refused is still on its
		// earlier trip, and its state must stay.
		pWorkItem->LeavePool();
	}
	pWorkItem->Release();
	return false;
}

// Gives the item its number and queues it under one lock. So items run in the order of their numbers, and no item is added after
// the shutdown.
bool CWorkThreadPool::BQueue( CWorkItem *pWorkItem )
{
	std::unique_lock lock( m_WorkThreadMutex );
	Assert( !m_bExiting );
	if ( m_bExiting )
		return false;
	AssertMsg( !m_bEnsureOutputOrder || !pWorkItem->m_bResubmit, "%s", k_pchNoResubmissionInOrder );

	GrowIfNeeded();
	int cThreads = m_WorkThreads.Count();
	if ( cThreads == 0 )
	{
		AssertMsg( false, "Failed to create first worker thread in AddWorkItem()" );
		return false;
	}

	// The refusals all come before this point. A number given to an item that is then refused
	// would leave a gap, and CompleteInOrder would never get past it.
	pWorkItem->m_ulSequenceNumber = ++m_ulLastSequenceNumber;
	m_WorkItemsToProcess.PushItem( pWorkItem );
	lock.unlock();

	// The item is queued before the count is read. A thread that still counts as active will look
	// at the queue again, so the event is needed only if some thread is not active.
	if ( !m_bPollForWork && m_cActiveThreads < cThreads )
	{
		ZPROF_SCOPE( "SetEvent()", ServerMain );
		m_EventNewWorkItem.Set();
	}
	return true;
}

// Queues the item again. If that is not possible, the item completes, because its job waits for it, and an ordered pool would
// wait forever for its number.
bool CWorkThreadPool::BResubmit( CWorkItem *pWorkItem )
{
	pWorkItem->m_bResubmit = false;
	AssertMsg( !m_bEnsureOutputOrder, "%s", k_pchNoResubmissionInOrder );

	// Held across the test and BQueue, which locks it again, so that no shutdown can begin in
	// between and trip the assertion in BQueue.
	std::lock_guard lock( m_WorkThreadMutex );
	return !m_bEnsureOutputOrder && !m_bExiting && BQueue( pWorkItem );
}

void CWorkThreadPool::GrowIfNeeded()
{
	int cThreads = m_WorkThreads.Count();
	if ( !m_bAutoCreateThreads || cThreads >= m_cMaxThreads || !BNeedsMoreThreads() )
		return;
	if ( cThreads >= k_cThreadsAddedWithoutPause && ReadCycleCounter() < m_ulNextThreadCreateCycles )
		return;

	CWorkThread *pThread = m_pWorkThreadFactory ? m_pWorkThreadFactory->CreateWorkerThread( this ) : new CWorkThread( this );
	if ( pThread )
		StartWorkThread( pThread, AddWorkThread( pThread ) );
	// Set after a failure too, so a pool that has two or more threads does not try again for every
	// item.
	m_ulNextThreadCreateCycles = ReadCycleCounter() + k_cCyclesBetweenNewThreads;
}

bool CWorkThreadPool::BNeedsMoreThreads()
{
	int cThreads = m_WorkThreads.Count();
	if ( cThreads == 0 )
		return true;
	if ( m_cMaxBacklogMicroseconds != 0 && GetBacklogMicroseconds() > m_cMaxBacklogMicroseconds )
		return true;

	int cQueued = GetWorkItemsToProcessCount();
	bool bQueueLong = cQueued >= k_cItemsPerThreadInLongQueue * cThreads;
	// The new item is not in the queue yet. With 4 threads, 3 active and 1 queued, the queued item
	// takes the last idle thread, and 4 >= 4 asks for another one.
	bool bAllBusy = m_cActiveThreads + cQueued >= cThreads;
	switch ( m_eGrowthMode )
	{
	case k_EPoolGrowthWhenQueueLong:
		return bQueueLong;
	case k_EPoolGrowthWhenAllBusy:
		return bAllBusy;
	case k_EPoolGrowthEagerAtFirst:
		return cThreads < k_cThreadsAddedEagerly ? bAllBusy : bQueueLong;
	default:
		Assert( false );
		return true;
	}
}

int CWorkThreadPool::AddWorkThread( CWorkThread *pThread )
{
	Assert( pThread );
	std::lock_guard lock( m_WorkThreadMutex );
	return pThread ? m_WorkThreads.AddToTail( pThread ) : m_WorkThreads.InvalidIndex();
}

bool CWorkThreadPool::StartWorkThread( CWorkThread *pThread, int iIndex )
{
	std::lock_guard lock( m_WorkThreadMutex );
	if ( pThread->IsThreadRunning() )
		return true;

	pThread->SetName( CFormatBuffer< 64 >( "%s:%d", m_szThreadNamePrefix, iIndex ) );
	if ( pThread->Start() )
		return true;

	CLogger::Log( k_ELogGroupThreads, k_ESpewError, 1, 1, "CWorkThreadPool::StartWorkThread: Thread creation failed.\n" );
	m_WorkThreads.FindAndRemove( pThread );
	delete pThread;
	return false;
}

void CWorkThreadPool::StartWorkThreads()
{
	std::lock_guard lock( m_WorkThreadMutex );
	m_bThreadsStarted = true;
	if ( m_WorkThreads.IsEmpty() )
	{
		CLogger::Log( k_ELogGroupThreads, k_ESpewWarning, 2, 1,
			"CWorkThreadPool::StartWorkThreads: called with no threads in the pool, this is probably a bug.\n" );
		return;
	}

	m_bExiting = false;
	// A thread that cannot start leaves the list, so the index advances only on success.
	for ( int iThread = 0; iThread < m_WorkThreads.Count(); )
	{
		if ( StartWorkThread( m_WorkThreads[iThread], iThread ) )
			iThread++;
	}
	// Stops waiting if no thread is alive to raise the count. The lock is held meanwhile, so a
	// worker must not need it before it is counted.
	while ( m_cThreadsRunning == 0 && std::ranges::any_of( m_WorkThreads, &CThread::IsThreadRunning ) )
		ThreadSleep( 1 );
}

// The owner's thread may dispatch and free the item as soon as it is pushed, so nothing here reads
// it afterwards.
void CWorkThreadPool::OnWorkItemCompleted( CWorkItem *pWorkItem )
{
	if ( m_bEnsureOutputOrder )
		CompleteInOrder( pWorkItem );
	else
		m_WorkItemsCompleted.PushItem( pWorkItem );

	// Signal only after queueing. Otherwise the main loop could wake up, find nothing, and sleep for a frame.
	WakeMainLoop();
}

void CWorkThreadPool::CompleteInOrder( CWorkItem *pWorkItem )
{
	std::lock_guard lock( m_MutexOrderedCompletion );
	CUtlVector< CWorkItem * > &heap = m_vecCompletedAndWaiting;
	heap.AddToTail( pWorkItem );
	std::ranges::push_heap( heap, BQueuedLater );

	// If 4 was the last and 6 finishes, it waits in the heap. When 5 finishes, the loop passes on
	// 5 and then 6. Doing so under the lock keeps two workers from mixing up the order.
	while ( !heap.IsEmpty() && heap[0]->m_ulSequenceNumber == m_ulLastCompletedSequenceNumber + 1 )
	{
		std::ranges::pop_heap( heap, BQueuedLater );
		m_ulLastCompletedSequenceNumber++;
		m_WorkItemsCompleted.PushItem( heap.Tail() );
		heap.Remove( heap.Count() - 1 );
	}
}

bool CWorkThreadPool::BDispatchCompletedWorkItems( const CCycleTimer &budget, CJobMgr *pJobMgr )
{
	CWorkItem *pWorkItem;
	while ( m_WorkItemsCompleted.PopItem( &pWorkItem ) )
	{
		// Read before LeavePool, after which a holder of another reference may queue the item
		// again and change the field.
		bool bHandedOver = pWorkItem->m_bHandedOver;
		pWorkItem->LeavePool();
		if ( !bHandedOver && pWorkItem->Release() == 0 )
			continue;

		Dispatch( pWorkItem, pJobMgr );
		if ( bHandedOver )
			pWorkItem->Release();
		if ( budget.BBudgetExhausted() )
			break;
	}
	return GetCompletedWorkItemCount() > 0;
}

// The item may be gone when its dispatch returns: the job that it resumes releases it.
void CWorkThreadPool::Dispatch( CWorkItem *pWorkItem, CJobMgr *pJobMgr )
{
	m_ulLastDispatchedSequenceNumber = pWorkItem->m_ulSequenceNumber;
	pWorkItem->m_bDispatched = true;

	// The profiler scope can outlast the item, so the name has to be a literal that does not
	// belong to the item.
	ZPROF_SCOPE( pWorkItem->GetDispatchCompletedName(), ServerMain );
	if ( pWorkItem->DispatchCompletedWorkItem( pJobMgr ) )
		return;

	CLogger::Log( k_ELogGroupThreads, k_ESpewWarning, 2, 1,
		"Work Item for Work Pool %s completed but job no longer existed to notify\n", m_szThreadNamePrefix );
	AssertMsg( false, "Work Item for Work Pool %s completed but job no longer existed to notify", m_szThreadNamePrefix );
}

// Takes the threads out of the list, and joins them without holding the lock. An item that is still running may need the lock to
// queue another one.
void CWorkThreadPool::ShutdownWorkThreads()
{
	CUtlVector< CWorkThread * > vecThreads;
	{
		std::lock_guard lock( m_WorkThreadMutex );
		m_bExiting = true;
		vecThreads.Swap( m_WorkThreads );
	}

	// All threads are told before the first join, so that they finish side by side.
	for ( CWorkThread *pWorkThread : vecThreads )
	{
		pWorkThread->m_bExitRequested = true;
		pWorkThread->OnExitRequested();
	}
	for ( CWorkThread *pWorkThread : vecThreads )
		JoinAndDelete( pWorkThread );

	Assert( m_WorkThreads.Count() == 0 && m_cThreadsRunning == (uint32) 0 );
}

void CWorkThreadPool::JoinAndDelete( CWorkThread *pWorkThread )
{
	m_EventNewWorkItem.Set();
	// The time limit only sets how often the message appears. The wait goes on until the thread
	// ends, because a running worker still uses the pool.
	while ( !pWorkThread->Join( k_cMillisecondsToJoin ) )
	{
		Plat_OutputDebugString( CFormatBuffer< 128 >(
			"Thread \"%s\" (ID %d) failed to shut down", pWorkThread->GetName(), pWorkThread->GetThreadId() ) );
	}
	AssertMsg( pWorkThread->m_bFinished, "pWorkThread->m_bFinished is false but thread is not running" );
	delete pWorkThread;
}

// The workers go on during the walk, but the locks keep them away from the items in the queues.
void CWorkThreadPool::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CWorkThreadPool", this, pchName );
	// Locking both in one step avoids a deadlock with code that takes them in another order.
	std::scoped_lock lock( m_WorkThreadMutex, m_MutexOrderedCompletion );

	ValidateOwned( m_WorkThreads );
	for ( CWorkThread *pWorkThread : m_WorkThreads )
	{
		validator.ClaimMemory( pWorkThread );
		pWorkThread->Validate( validator, "m_WorkThreads[ iWorkThread ]" );
	}

	// Walks from the last queue to the first. Items move the other way, so none is claimed twice.
	auto validateQueued = [&]( CWorkItem *pWorkItem ) { ValidateWorkItem( validator, pWorkItem, "pNode->pNext->elem" ); };
	m_WorkItemsCompleted.Validate( validator, "m_WorkItemsCompleted", validateQueued );
	ValidateOwned( m_vecCompletedAndWaiting );
	for ( CWorkItem *pWorkItem : m_vecCompletedAndWaiting )
		ValidateWorkItem( validator, pWorkItem, "m_vecCompletedAndWaiting.Element( j )" );
	m_WorkItemsToProcess.Validate( validator, "m_WorkItemsToProcess", validateQueued );

	ValidateOwned( m_StatExecutionTime, m_StatWaitTime );
}
