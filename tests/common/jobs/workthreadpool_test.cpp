/*
 * Tests the worker thread pool: running and dispatching items, output order, timeouts, growth,
 * refusals and shutdown. An item goes from AddWorkItem or BHandOverWorkItem to ThreadProcess on a
 * worker, then to the completed queue, from which the loop's thread dispatches it in BDispatch.
 * CWorkItemProbe records these steps, and CGate holds workers at a known point so that the tests
 * do not depend on timing. The fixture's destructor expects no item to be left alive, so
 * references must balance in each test.
 */
#include "common/jobs/workthreadpool.h"

#include "tests/support/files.h"
#include "tests/support/machine.h"
#include "tests/support/mainloop.h"
#include "tests/support/matchers.h"
#include "tests/support/patience.h"
#include "tests/support/process.h"
#include "tests/support/spewcapture.h"

#include <memory>
#include <random>
#include <thread>

using namespace std::chrono_literals;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

namespace
{
// Finds leaked items. It is atomic because a worker may drop the last reference.
std::atomic< int > s_cItemsAlive = 0;

class CWorkItemProbe : public CNamedWorkItem< "CWorkItemProbe" >
{
public:
	using Step_t = std::function< void( CWorkItemProbe &item ) >;

	explicit CWorkItemProbe( Step_t fnWork = {}, Step_t fnDispatch = {} ) : m_fnWork( fnWork ), m_fnDispatch( fnDispatch )
	{
		s_cItemsAlive++;
	}
	~CWorkItemProbe() override { s_cItemsAlive--; }

	bool ThreadProcess( CWorkThread *pThread ) override
	{
		m_cRuns++;
		m_strThreadName = pThread->GetName();
		if ( m_fnWork )
			m_fnWork( *this );
		return true;
	}

	// Through a copy, since the step may release this object.
	bool DispatchCompletedWorkItem( CJobMgr * ) override
	{
		m_cDispatches++;
		bool bJobExists = m_bJobExists;
		if ( Step_t fnDispatch = m_fnDispatch )
			fnDispatch( *this );
		return bJobExists;
	}

	using CWorkItem::Resubmit;

	int m_cRuns = 0;
	int m_cDispatches = 0;
	// The result of DispatchCompletedWorkItem; false makes the pool report that there was no job
	// to notify.
	bool m_bJobExists = true;
	std::string m_strThreadName;

private:
	Step_t m_fnWork;
	Step_t m_fnDispatch;
};

// Keeps the workers that come to it until it is opened.
class CGate
{
public:
	// Counts the worker before blocking it, so that a higher count means that it has come. One
	// Open lets all of them go, and the limit on the wait turns a forgotten Open into a failure
	// instead of a hang.
	CWorkItemProbe::Step_t Step()
	{
		return [this]( CWorkItemProbe & ) {
			m_cArrived++;
			EXPECT_TRUE( m_eventOpen.Wait( k_cMillisecondsPatience ) );
		};
	}
	void Open() { m_eventOpen.Set(); }

	std::atomic< int > m_cArrived = 0;

private:
	CThreadEvent m_eventOpen{ true };
};

// Can fail in two ways: with m_bMakes off it returns no thread, with m_bStarts off a thread whose
// Start fails. A thread copies m_bStarts when it is made, so a later change does not affect it.
class CThreadFactory final : public IWorkThreadFactory
{
public:
	class CThreadThatMayNotStart : public CWorkThread
	{
	public:
		CThreadThatMayNotStart( CWorkThreadPool *pPool, bool bStarts ) : CWorkThread( pPool ), m_bStarts( bStarts ) {}
		bool Start( uint32 cubStack ) override { return m_bStarts && CWorkThread::Start( cubStack ); }

	private:
		bool m_bStarts;
	};

	CWorkThread *CreateWorkerThread( CWorkThreadPool *pPool ) override
	{
		return m_bMakes ? new CThreadThatMayNotStart( pPool, m_bStarts ) : NULL;
	}

	bool m_bMakes = true;
	bool m_bStarts = true;
};

class WorkThreadPool : public testing::Test
{
protected:
	WorkThreadPool() { m_loop.GetFrameFunctionMgr()->Register( &m_FrameFunction ); }

	~WorkThreadPool() override
	{
		// The order matters: workers at the gate must be let go before the shutdown can wait for
		// them, and the pool must drop its references before the count of living items means
		// anything.
		m_gate.Open();
		if ( m_pPool )
			m_pPool->ShutdownWorkThreads();
		m_pPool.reset();
		for ( CWorkItem *pItem : m_vecKept )
			pItem->Release();
		EXPECT_EQ( s_cItemsAlive, 0 );
		Plat_MoveClocks( 1, 0 );
	}

	// An item that the test holds on to.
	CWorkItemProbe *Make( CWorkItemProbe::Step_t fnWork = {} )
	{
		// The pool numbers its items from 1 in the order in which they are added, so
		// m_vecDispatched shows which were dispatched and when.
		auto noteDispatch = [this]( CWorkItemProbe &item ) { m_vecDispatched.push_back( item.GetSequenceNumber() ); };
		return m_vecKept.emplace_back( new CWorkItemProbe( fnWork, noteDispatch ) );
	}

	CWorkItemProbe *Add( CWorkItemProbe::Step_t fnWork = {} )
	{
		CWorkItemProbe *pItem = Make( fnWork );
		EXPECT_TRUE( m_pPool->AddWorkItem( pItem ) );
		return pItem;
	}

	// Returns when one more worker stands at the gate.
	CWorkItemProbe *Occupy( CGate &gate )
	{
		// Read before the item is added, or a quick worker could arrive unnoticed and the wait
		// below would fail.
		int cBefore = gate.m_cArrived;
		CWorkItemProbe *pItem = Add( gate.Step() );
		EXPECT_TRUE( BEventually( [&] { return gate.m_cArrived > cBefore; } ) );
		return pItem;
	}

	void AwaitIdle()
	{
		EXPECT_TRUE( BEventually( [&] { return !m_pPool->BHasPendingWork(); } ) );
	}

	// Lets everything run and be dispatched. The gate has to open first, since AwaitIdle would
	// otherwise lose patience with the workers held there.
	void Finish()
	{
		m_gate.Open();
		AwaitIdle();
		while ( m_pPool->GetCompletedWorkItemCount() > 0 )
			m_loop.RunFrame();
	}

	// Starts exactly this many threads at once, whereas after SetThreadCount the pool creates them
	// as items come in.
	void StartThreads( int cThreads )
	{
		for ( int iThread = 0; iThread < cThreads; iThread++ )
			m_pPool->AddWorkThread( new CWorkThread( m_pPool.get() ) );
		m_pPool->StartWorkThreads();
	}

	bool BDispatch( const CCycleTimer &budget ) { return m_pPool->BDispatchCompletedWorkItems( budget, NULL ); }

	CMainLoop m_loop;
	CFrameFunction< WorkThreadPool > m_FrameFunction{ "BDispatch", k_EFrameTypeRunUntilCompleted, this,
		&WorkThreadPool::BDispatch };
	CGate m_gate;
	CThreadFactory m_factory;
	std::unique_ptr< CWorkThreadPool > m_pPool = std::make_unique< CWorkThreadPool >( "Trial" );
	std::vector< CWorkItemProbe * > m_vecKept;
	std::vector< uint64 > m_vecDispatched;
};
}  // namespace

TEST_F( WorkThreadPool, ItemRunsOnAWorkerAndIsDispatchedByTheOwner )
{
	// Even with a count of 0 the first item gets a worker.
	m_pPool->SetThreadCount( 0 );
	EXPECT_EQ( m_pPool->GetThreadCount(), 0 );
	CWorkItemProbe *pItem = Occupy( m_gate );
	EXPECT_TRUE( pItem->BIsRunning() );
	EXPECT_TRUE( m_pPool->BHasPendingWork() );

	m_gate.Open();
	AwaitIdle();
	// The worker is through, but dispatching is left to a frame on the loop's thread.
	EXPECT_EQ( pItem->m_cDispatches, 0 );
	m_loop.RunFrame();
	EXPECT_THAT( m_vecDispatched, ElementsAre( 1 ) );
	EXPECT_EQ( pItem->m_strThreadName, "Trial:0" );
	EXPECT_FALSE( pItem->BFailed() || pItem->BIsRunning() );
	// The pool has let go of the item; the reference left is the test's.
	EXPECT_EQ( pItem->GetRefCount(), 1 );
	EXPECT_STREQ( pItem->GetThreadProcessName(), "CWorkItemProbe::ThreadProcess" );
	EXPECT_STREQ( pItem->GetDispatchCompletedName(), "CWorkItemProbe::DispatchCompleted" );
}

TEST_F( WorkThreadPool, WhoHoldsAnItemDecidesWhetherItIsDispatched )
{
	m_pPool->SetThreadCount( 1 );
	Occupy( m_gate );
	std::string strDispatched;

	auto *pCancelled = new CWorkItemProbe( {}, [&]( CWorkItemProbe & ) { strDispatched += "cancelled "; } );
	m_pPool->AddWorkItem( pCancelled );
	// Gives up the creator's reference while the item still waits behind the gate. Only the pool
	// holds it now, so it must go without being dispatched.
	pCancelled->Release();

	m_pPool->AddWorkItem( new CWorkItemProbe( {}, [&]( CWorkItemProbe &item ) {
		// A result of 0 shows that the pool no longer holds the item, which is thus destroyed
		// within its own dispatch.
		EXPECT_EQ( item.Release(), 0 );
		strDispatched += "released ";
	} ) );
	// Passes the creator's reference to the pool, and the item is dispatched all the same.
	m_pPool->BHandOverWorkItem( new CWorkItemProbe( {}, [&]( CWorkItemProbe & ) { strDispatched += "handed over"; } ) );

	Finish();
	EXPECT_EQ( strDispatched, "released handed over" );
	// The one left is the item from the gate, which m_vecKept holds.
	EXPECT_EQ( s_cItemsAlive, 1 );
}

TEST_F( WorkThreadPool, ExhaustedBudgetStillDispatchesOne )
{
	m_pPool->SetThreadCount( 1 );
	Add();
	Add();
	AwaitIdle();

	// This timer has no budget, yet each call must dispatch one item, or a busy loop would get
	// nowhere. True says that more are waiting.
	EXPECT_TRUE( BDispatch( CCycleTimer() ) );
	EXPECT_THAT( m_vecDispatched, ElementsAre( 1 ) );
	EXPECT_FALSE( BDispatch( CCycleTimer() ) );
	EXPECT_THAT( m_vecDispatched, ElementsAre( 1, 2 ) );
}

TEST_F( WorkThreadPool, ItemsThatNobodyReceivesAreReported )
{
	struct CWorkItemOfNoJob : CNamedWorkItem< "CWorkItemOfNoJob" >
	{
		bool ThreadProcess( CWorkThread * ) override { return true; }
	};

	CSpewCapture spew;
	m_pPool->SetThreadCount( 1 );
	// May be set after the item is queued, because only the dispatch reads it, and that happens
	// later on this thread.
	Add()->m_bJobExists = false;
	m_pPool->BHandOverWorkItem( new CWorkItemOfNoJob );
	Add();
	Finish();
	EXPECT_THAT( spew.Take(),
		AllOf( HasSubstr( "Work Item for Work Pool Trial completed but job no longer existed to notify" ),
			HasSubstr( "got a work item with no job ID" ) ) );
	// Number 2 went to CWorkItemOfNoJob, which does not note its dispatch. Number 1 was noted
	// before it returned false.
	EXPECT_THAT( m_vecDispatched, ElementsAre( 1, 3 ) );
}

TEST_F( WorkThreadPool, ItemPastItsTimeoutFailsWithoutRunning )
{
	m_pPool->SetThreadCount( 1 );
	CWorkItemProbe *pBegun = Occupy( m_gate );
	CWorkItemProbe *pLate = Make();
	CWorkItemProbe *pJustInTime = Make();
	pLate->SetTimeout( 999 );
	pJustInTime->SetTimeout( 1000 );
	m_pPool->AddWorkItem( pLate );
	m_pPool->AddWorkItem( pJustInTime );
	CWorkItemProbe *pExpired = Add();

	pExpired->Expire();
	// Already running, so expiry comes too late: it completes and does not count as failed.
	pBegun->Expire();
	// At 1000 the timeout of 999 has passed, while that of 1000 is just reached and still counts
	// as in time.
	CSTime::UpdateServerTime( 1000 );
	Finish();

	// Items that failed are dispatched as well, in their turn.
	EXPECT_THAT( m_vecDispatched, ElementsAre( 1, 2, 3, 4 ) );
	for ( CWorkItemProbe *pItem : m_vecKept )
	{
		bool bTimedOut = pItem == pLate || pItem == pExpired;
		EXPECT_EQ( pItem->BFailed(), bTimedOut );
		EXPECT_EQ( pItem->m_cRuns, bTimedOut ? 0 : 1 );
	}
}

// As a job is deleted: it expires its item, waits while that runs, and is gone.
TEST_F( WorkThreadPool, ExpiredItemThatIsNotRunningNeverStarts )
{
	m_pPool->SetThreadCount( 1 );
	std::mt19937 random( 1 );
	int cRounds = RUNNING_ON_VALGRIND ? 200 : 20000;
	for ( int iRound = 0; iRound < cRounds && !HasFailure(); iRound++ )
	{
		// Shared with the item's step, so the flag is still there if a worker gets to the item
		// after this round.
		auto pbOwnerGone = std::make_shared< bool >( false );
		auto *pItem = new CWorkItemProbe( [=]( CWorkItemProbe & ) { EXPECT_FALSE( *pbOwnerGone ); } );
		m_pPool->AddWorkItem( pItem );
		// Up to 499 short pauses make the expiry fall now before, now during and now after the
		// moment when the worker takes the item.
		for ( int cSpins = random() % 500; cSpins > 0 && m_pPool->GetWorkItemsToProcessCount() > 0; cSpins-- )
			__builtin_ia32_pause();

		pItem->Expire();
		// Once Expire has returned and the item is not running, it must not start any more. If it
		// did, the step would find the flag set.
		while ( pItem->BIsRunning() )
			ThreadSleep( 0 );
		*pbOwnerGone = true;
		pItem->Release();
	}
	Finish();
}

TEST_F( WorkThreadPool, ResubmittedItemGoesRoundAgainUnlessOrderForbids )
{
	auto runThrice = []( CWorkItemProbe &item ) {
		// m_cRuns goes up before the step, so the first two runs resubmit and the third ends it.
		if ( item.m_cRuns < 3 )
			item.Resubmit();
	};
	m_pPool->SetThreadCount( 1 );
	CWorkItemProbe *pItem = Add( runThrice );
	Finish();
	// Each round takes a new number, and only the last is dispatched: once, as 3.
	EXPECT_THAT( m_vecDispatched, ElementsAre( 3 ) );
	EXPECT_EQ( pItem->GetRefCount(), 1 );

	CSpewCapture spew;
	m_pPool->ShutdownWorkThreads();
	m_pPool = std::make_unique< CWorkThreadPool >( "Ordered" );
	m_pPool->SetThreadCount( 1 );
	m_pPool->SetEnsureOutputOrder( true );
	Add( runThrice );
	Add();
	Finish();
	EXPECT_THAT( spew.Take(), HasSubstr( "can't support item auto resubmission" ) );
	// The new pool counts from 1 again. With output order on, the resubmission is refused and the
	// item is dispatched as 1.
	EXPECT_THAT( m_vecDispatched, ElementsAre( 3, 1, 2 ) );
}

TEST_F( WorkThreadPool, OrderedPoolHoldsBackWhatFinishesEarly )
{
	m_pPool->SetEnsureOutputOrder( true );
	StartThreads( 3 );
	CGate gateSecond;
	Occupy( m_gate );
	Occupy( gateSecond );

	// One thread is left, so the third item is through when the fourth runs.
	CGate gateFourth;
	Add();
	Occupy( gateFourth );
	// The third item is done but held back behind the first two, so it does not count as completed
	// yet.
	EXPECT_EQ( m_pPool->GetCompletedWorkItemCount(), 0 );

	m_gate.Open();
	EXPECT_TRUE( m_loop.BRunUntil( [&] { return !m_vecDispatched.empty(); } ) );
	// The second still stands at its gate and holds back the two behind it.
	EXPECT_THAT( m_vecDispatched, ElementsAre( 1 ) );

	gateFourth.Open();
	gateSecond.Open();
	Finish();
	EXPECT_THAT( m_vecDispatched, ElementsAre( 1, 2, 3, 4 ) );
}

TEST_F( WorkThreadPool, OrderedPoolKeepsOrderAmongManyProducersAndWorkers )
{
	constexpr int k_cProducers = 3;
	const int cItems = RUNNING_ON_VALGRIND ? 5000 : 100000;
	m_pPool->SetEnsureOutputOrder( true );
	m_pPool->SetThreadCount( 4, NULL, k_EPoolGrowthWhenAllBusy );
	while ( m_pPool->GetThreadCount() < 4 )
	{
		// Holds one more worker in each round, so that the next item finds all of them busy and
		// the pool grows. The clock is moved because growth may have to pause for a quarter of a
		// second.
		Occupy( m_gate );
		Plat_MoveClocks( 1, 0.25 );
	}
	Finish();

	uint64 ulLast = m_vecDispatched.size();
	const uint64 ulEnd = ulLast + cItems;
	int rgiLastOfProducer[k_cProducers] = { -1, -1, -1 };
	int cOutOfOrder = 0;
	auto produce = [&]( int iProducer ) {
		std::mt19937 random( iProducer );
		// Producer 1 hands over items 1, 4, 7 and so on, so the three share the range without
		// overlap.
		for ( int iItem = iProducer; iItem < cItems; iItem += k_cProducers )
		{
			// About one item in 50 sleeps for up to 499 microseconds, which lets later items
			// overtake it on other workers.
			auto work = [cMicroSeconds = random() % 50 == 0 ? random() % 500 : 0](
							CWorkItemProbe & ) { std::this_thread::sleep_for( std::chrono::microseconds( cMicroSeconds ) ); };
			auto check = [&, iProducer, iItem]( CWorkItemProbe &item ) {
				bool bNextOfProducer = std::exchange( rgiLastOfProducer[iProducer], iItem ) < iItem;
				// Runs on the loop's thread, so the counters need no lock. ++ulLast stands in the
				// first condition and is therefore evaluated for each item, even one that is out
				// of order.
				cOutOfOrder += item.GetSequenceNumber() != ++ulLast || !bNextOfProducer || item.m_cRuns != 1;
			};
			m_pPool->BHandOverWorkItem( new CWorkItemProbe( work, check ) );
		}
	};
	// The threads are joined when this array goes out of scope, before the variables that they
	// refer to.
	std::jthread rgProducers[k_cProducers] = { std::jthread( produce, 0 ), std::jthread( produce, 1 ),
		std::jthread( produce, 2 ) };

	EXPECT_TRUE( m_loop.BRunUntil( [&] { return ulLast == ulEnd; }, 5min ) );
	EXPECT_EQ( cOutOfOrder, 0 );
	m_pPool->ShutdownWorkThreads();
	EXPECT_EQ( m_pPool->GetThreadCount(), 0 );
}

#ifndef SANITIZED_BUILD
TEST( WorkThreadPoolUnderHelgrind, HasNoRace )
{
	SKIP_IF_EMULATED( "valgrind does not run under qemu" );
	// The filter matches two tests that begin with Ordered, one with Expired and one with Shut.
	// Renaming or adding such a test changes the 4.
	EXPECT_EQ( CountPassedUnderHelgrind( "WorkThreadPool.Ordered*:WorkThreadPool.Expired*:WorkThreadPool.Shut*" ), 4 );
}
#endif

// A lost wake-up costs the 50 ms after which a worker or the loop looks by itself: 15 s and more over these rounds.
TEST_F( WorkThreadPool, NobodySleepsWhileThereIsWork )
{
	constexpr int k_cRounds = 300;
	StartThreads( 3 );
	Occupy( m_gate );
	m_loop.SetLongestWait( 1min );

	auto start = std::chrono::steady_clock::now();
	// The item at m_gate is not dispatched until Finish, so the rounds alone take the count from 2
	// to 600. It also occupies one of the three workers and leaves just the two that a round
	// needs.
	for ( size_t cDispatched = 2; cDispatched <= 2 * k_cRounds; cDispatched += 2 )
	{
		// The first ends only when the second has run beside it.
		CGate gate;
		Add( gate.Step() );
		Add( [&]( CWorkItemProbe & ) { gate.Open(); } );
		ASSERT_TRUE( m_loop.BRunUntil( [&] { return m_vecDispatched.size() == cDispatched; } ) );
	}
	EXPECT_LT( std::chrono::steady_clock::now() - start, 50s );
	Finish();
}

TEST_F( WorkThreadPool, SignalComesOnceForEachItemAndAfterIt )
{
	struct Signal_t final : IWorkThreadPoolSignal
	{
		// Reads the completed count from within the signal: it includes the item only if that was
		// queued first. No frame runs before both are done, hence 1 and then 2.
		void Signal() override { m_vecCompleted.push_back( m_pPool->GetCompletedWorkItemCount() ); }
		CWorkThreadPool *m_pPool;
		std::vector< int > m_vecCompleted;
	} signal;
	signal.m_pPool = m_pPool.get();
	g_pWorkThreadPoolSignal = &signal;

	m_pPool->SetThreadCount( 1 );
	Add();
	Add();
	Finish();
	EXPECT_THAT( signal.m_vecCompleted, ElementsAre( 1, 2 ) );
}

TEST_F( WorkThreadPool, PollingWorkersFindItemsByThemselves )
{
	m_pPool->SetPollForWork( true );
	m_pPool->SetThreadCount( 1 );
	// Adds one item at a time, so that the worker has run out of work before the next one comes.
	for ( size_t cItems = 1; cItems <= 3; cItems++ )
	{
		Add();
		Finish();
		EXPECT_EQ( m_vecDispatched.size(), cItems );
	}
}

TEST_F( WorkThreadPool, GrowsByALongQueue )
{
	m_pPool->SetThreadCount( 2, NULL, k_EPoolGrowthWhenQueueLong );
	Occupy( m_gate );
	for ( int iItem = 0; iItem < 12; iItem++ )
		Add( m_gate.Step() );
	// One item is held and 12 wait, which is not yet enough; the 13th in line brings the second
	// thread.
	EXPECT_EQ( m_pPool->GetThreadCount(), 1 );
	Add( m_gate.Step() );
	EXPECT_EQ( m_pPool->GetThreadCount(), 2 );

	Plat_MoveClocks( 1, 1 );
	for ( int iItem = 0; iItem < 50; iItem++ )
		Add();
	// However long the queue, the pool stays within the limit of 2.
	EXPECT_EQ( m_pPool->GetThreadCount(), 2 );
	Finish();
}

TEST_F( WorkThreadPool, GrowsEagerlyUpToFourWithPausesAfterTheSecond )
{
	Plat_MoveClocks( 0, 0 );
	m_pPool->SetThreadCount( 8, NULL, k_EPoolGrowthEagerAtFirst );
	Occupy( m_gate );
	Occupy( m_gate );

	// Seconds to move on, and the threads expected then. 0.249 s after the second thread is too
	// early; 0.002 more makes 0.251, and the third starts. The fourth needs another quarter of a
	// second, and 9 s bring no fifth.
	const std::pair< double, int > rgThreadsAfterSeconds[] = { { 0.249, 2 }, { 0.002, 3 }, { 0, 3 }, { 0.251, 4 }, { 9, 4 } };
	for ( auto [flSeconds, cThreads] : rgThreadsAfterSeconds )
	{
		Plat_MoveClocks( 0, flSeconds );
		Add( m_gate.Step() );
		EXPECT_EQ( m_pPool->GetThreadCount(), cThreads );
	}
	// Three items are waiting already; 48 more make the queue long enough for a fifth thread, but
	// no sixth.
	for ( int iItem = 0; iItem < 48; iItem++ )
		Add( m_gate.Step() );
	EXPECT_EQ( m_pPool->GetThreadCount(), 5 );
	Finish();
}

TEST_F( WorkThreadPool, GrowsByItsBacklog )
{
	Plat_MoveClocks( 0, 0 );
	m_pPool->SetThreadCount( 2 );
	EXPECT_EQ( m_pPool->SetMaxBacklogMS( 70 ), 0u );
	EXPECT_EQ( m_pPool->SetMaxBacklogMS( 100 ), 70u );
	EXPECT_EQ( m_pPool->GetBacklogMicroseconds(), 0u );
	// The clocks stand still otherwise, so this item sets the average run time to 50 ms.
	Add( []( CWorkItemProbe & ) { Plat_MoveClocks( 0, 0.0500005 ); } );
	Occupy( m_gate );

	for ( int iItem = 0; iItem < 3; iItem++ )
		Add();
	// Three waiting items at 50 ms make 150,000 microseconds. When the third was added, the
	// backlog was 100 ms and not above the limit; the fourth finds 150 ms, and the pool grows.
	EXPECT_EQ( m_pPool->GetBacklogMicroseconds(), 150000u );
	EXPECT_EQ( m_pPool->GetThreadCount(), 1 );
	Add();
	EXPECT_EQ( m_pPool->GetThreadCount(), 2 );
	Finish();
}

TEST_F( WorkThreadPool, RefusesItemsThatNoThreadWouldRun )
{
	CSpewCapture spew;
	CWorkItemProbe *pItem = Make();
	auto expectRefusal = [&]( const char *pchReport ) {
		// A refused AddWorkItem leaves the reference with the caller, as the count of 1 below
		// shows. BHandOverWorkItem has to release a refused item itself, or the destructor's count
		// would find it alive.
		EXPECT_FALSE( m_pPool->AddWorkItem( pItem ) );
		EXPECT_FALSE( m_pPool->BHandOverWorkItem( new CWorkItemProbe ) );
		EXPECT_THAT( spew.Take(), HasSubstr( pchReport ) );
		EXPECT_EQ( pItem->GetRefCount(), 1 );
		EXPECT_EQ( m_pPool->GetThreadCount(), 0 );
	};
	expectRefusal( "Failed to create first worker thread in AddWorkItem()" );

	m_pPool->SetThreadCount( 1, &m_factory );
	m_factory.m_bMakes = false;
	expectRefusal( "Failed to create first worker thread in AddWorkItem()" );

	m_factory.m_bMakes = true;
	m_factory.m_bStarts = false;
	expectRefusal( "CWorkThreadPool::StartWorkThread: Thread creation failed.\n" );

	m_factory.m_bStarts = true;
	EXPECT_TRUE( m_pPool->AddWorkItem( pItem ) );
	Finish();
	// Still number 1, since refused items use up no number.
	EXPECT_THAT( m_vecDispatched, ElementsAre( 1 ) );

	m_pPool->ShutdownWorkThreads();
	expectRefusal( "!m_bExiting" );
}

TEST_F( WorkThreadPool, PreparedThreadsThatDoNotStartAreDropped )
{
	CSpewCapture spew;
	m_pPool->StartWorkThreads();
	EXPECT_THAT( spew.Take(), HasSubstr( "called with no threads in the pool" ) );

	m_factory.m_bStarts = false;
	m_pPool->AddWorkThread( m_factory.CreateWorkerThread( m_pPool.get() ) );
	m_pPool->StartWorkThreads();
	EXPECT_EQ( m_pPool->GetThreadCount(), 0 );

	// One thread that cannot start is prepared along with two that can; it alone must be dropped.
	m_pPool->AddWorkThread( m_factory.CreateWorkerThread( m_pPool.get() ) );
	StartThreads( 2 );
	EXPECT_EQ( m_pPool->GetThreadCount(), 2 );
	EXPECT_THAT( spew.Take(), HasSubstr( "Thread creation failed" ) );
}

TEST_F( WorkThreadPool, ShutdownWaitsForAnItemThatQueuesAnother )
{
	CSpewCapture spew;
	m_pPool->SetThreadCount( 1 );
	bool bRefused = false;
	CWorkItemProbe *pItem = Add( [&]( CWorkItemProbe & ) {
		// Stays on the worker until the shutdown has begun, so that the item it hands over comes
		// too late and is refused.
		EXPECT_TRUE( BEventually( [&] { return m_pPool->BIsExiting(); } ) );
		bRefused = !m_pPool->BHandOverWorkItem( new CWorkItemProbe );
	} );
	// The worker must have taken the item before the shutdown begins, or it might not run at all.
	ASSERT_TRUE( BEventually( [&] { return pItem->BIsRunning(); } ) );

	m_pPool->ShutdownWorkThreads();
	EXPECT_TRUE( bRefused );
	// An item that ended during the shutdown can still be dispatched afterwards.
	m_loop.RunFrame();
	EXPECT_THAT( m_vecDispatched, ElementsAre( 1 ) );
}

TEST_F( WorkThreadPool, DestructionStopsTheThreadsAndReleasesWhatIsLeft )
{
	struct ThreadThatOpensGate_t : CWorkThread
	{
		ThreadThatOpensGate_t( CWorkThreadPool *pPool, CGate &gate ) : CWorkThread( pPool ), m_gate( gate ) {}
		// Lets the worker go when the pool asks it to exit; otherwise the destruction below would
		// have to wait for a gate that nobody opens.
		void OnExitRequested() override { m_gate.Open(); }
		CGate &m_gate;
	};
	m_pPool->AddWorkThread( new ThreadThatOpensGate_t( m_pPool.get(), m_gate ) );
	m_pPool->StartWorkThreads();
	Add();
	Occupy( m_gate );
	for ( int iItem = 0; iItem < 3; iItem++ )
		m_pPool->BHandOverWorkItem( new CWorkItemProbe );

	CSpewCapture spew;
	// Destroyed without ShutdownWorkThreads. The first item and the one from the gate are
	// completed but not dispatched, which gives the 2 discarded; the 3 handed over were still
	// waiting.
	m_pPool.reset();
	EXPECT_THAT( spew.Take(),
		AllOf( HasSubstr( "Thread pool Trial shutdown incorrectly" ),
			HasSubstr( "work complete queue not empty, 2 items discarded" ),
			HasSubstr( "work processing queue not empty: 3 items discarded" ) ) );
	// The pool has released the three that were handed to it; the test still holds the other two.
	EXPECT_EQ( s_cItemsAlive, 2 );
}

TEST_F( WorkThreadPool, ValidationClaimsEachItemThatItHoldsOnce )
{
	m_pPool->SetEnsureOutputOrder( true );
	StartThreads( 2 );
	// Puts an item in each place where the pool can hold one: the first is completed, the third is
	// done but held back by the second at the gate, and the fifth waits because both workers are
	// held.
	CWorkItemProbe *pCompleted = Add();
	Occupy( m_gate );
	CWorkItemProbe *pHeldBack = Add();
	Occupy( m_gate );
	CWorkItemProbe *pWaiting = Add();

	CValidator validator;
	m_pPool->Validate( validator, "m_pPool" );
	for ( CWorkItem *pItem : { pCompleted, pHeldBack, pWaiting } )
		EXPECT_TRUE( validator.IsClaimed( pItem ) ) << pItem->GetSequenceNumber();
	Finish();
}
