/*
 * Exercises threads, events, locks, thread-local slots and lock-free containers with real threads.
 * CWaitingThread stands still until its event is set, which lets a test look at a running thread
 * without racing its end. OnThreads runs a function on several threads and returns after they have
 * ended, so results can be read without a lock afterwards.
 */
#include "core0/threadtools.h"

#include "core0/plattime.h"
#include "core0/tslist.h"

#include <functional>
#include <gtest/gtest.h>
#include <thread>

namespace
{
// Runs until it is let go, and writes down what was called.
class CWaitingThread : public CThread
{
public:
	CThreadEvent m_eventLetGo;
	bool m_bInitSucceeds = true;
	// Has no lock: the thread writes it, and the tests read it after Join or Terminate.
	std::string m_strCalls;

private:
	// A false result skips both Run and OnExit, as the second start below shows.
	bool Init() override
	{
		m_strCalls += "init ";
		return m_bInitSucceeds;
	}
	int Run() override
	{
		EXPECT_FALSE( ThreadInMainThread() );
		EXPECT_FALSE( Join() ) << "it must not wait for itself";
		m_eventLetGo.Wait();
		m_strCalls += "run ";
		return 0;
	}
	void OnExit() override { m_strCalls += "exit "; }
};

// The vector's destructor joins the threads before this returns, so work may refer to the caller's
// local variables.
void OnThreads( int cThreads, std::function< void( int ) > work )
{
	std::vector< std::jthread > vecThreads;
	for ( int i = 0; i < cThreads; i++ )
		vecThreads.emplace_back( work, i );
}
}  // namespace

TEST( Thread, RunsJoinsAndStartsAgain )
{
	CWaitingThread thread;
	thread.SetName( "a name that is longer than thirty-one characters" );
	EXPECT_EQ( strlen( thread.GetName() ), 31u );
	// A thread that was never started counts as ended.
	EXPECT_TRUE( thread.Join( 0 ) );
	EXPECT_TRUE( ThreadInMainThread() );

	ASSERT_TRUE( thread.Start() );
	EXPECT_FALSE( thread.Start() );
	EXPECT_TRUE( thread.IsThreadRunning() );
	EXPECT_TRUE( ThreadIsThreadIdRunning( thread.GetThreadId() ) );
	// The thread is held by its event, so both waits must time out.
	EXPECT_FALSE( thread.Join( 0 ) );
	EXPECT_FALSE( thread.Join( 10 ) );
	thread.m_eventLetGo.Set();
	EXPECT_TRUE( thread.Join() );
	EXPECT_FALSE( thread.IsThreadRunning() );

	thread.m_bInitSucceeds = false;
	// Start still reports success when Init fails, and the same object can run twice. The second
	// run adds just "init ".
	ASSERT_TRUE( thread.Start( 256 * 1024 ) );
	EXPECT_TRUE( thread.Join() );
	EXPECT_EQ( thread.m_strCalls, "init run exit init " );
}

TEST( Thread, TerminateEndsOneThatWaits )
{
	CWaitingThread thread;
	ASSERT_TRUE( thread.Start() );
	// Neither Run's end nor OnExit is reached.
	thread.Terminate();
	EXPECT_FALSE( thread.IsThreadRunning() );
	EXPECT_EQ( thread.m_strCalls, "init " );
	thread.m_eventLetGo.Set();  // its lock was given back
}

TEST( ThreadEvent, LetsOneThroughOrAllUntilReset )
{
	CThreadEvent event;
	event.Set();
	// An event is a flag and not a counter: two Sets let one Wait through, and the next times out.
	event.Set();
	EXPECT_TRUE( event.Wait( 0 ) );
	double flBefore = Plat_FloatTime();
	EXPECT_FALSE( event.Wait( 20 ) );
	EXPECT_GE( Plat_FloatTime() - flBefore, 0.02 );

	CThreadEvent eventManual( true );
	OnThreads( 4, [&]( int iThread ) {
		if ( iThread == 3 )
			eventManual.Set();
		// The long limit turns a lost wake-up into a failure instead of a hang.
		EXPECT_TRUE( eventManual.Wait( 60000 ) );
	} );
	eventManual.Reset();
	EXPECT_FALSE( eventManual.Wait( 0 ) );
}

TEST( ThreadMutex, StaysItsOwnersUntilTheLastUnlock )
{
	CThreadMutex mutex;
	auto BFreeForOthers = [&] {
		bool bFree;
		// Asks from another thread, because the owner itself could lock again. A lock it does get
		// is released at once.
		OnThreads( 1, [&]( int ) { bFree = std::unique_lock( mutex, std::try_to_lock ).owns_lock(); } );
		return bFree;
	};
	mutex.Lock();
	mutex.Lock();
	mutex.Unlock();
	EXPECT_FALSE( BFreeForOthers() );
	mutex.Unlock();
	EXPECT_TRUE( BFreeForOthers() );
}

TEST( ThreadLocal, HoldsOnePointerAThread )
{
	CThreadLocalBase slot;
	slot.Set( &slot );
	// The new thread starts with an empty slot, and its Set must not show in the caller's.
	OnThreads( 1, [&]( int iThread ) {
		EXPECT_EQ( slot.Get(), nullptr );
		slot.Set( &iThread );
	} );
	EXPECT_EQ( slot.Get(), &slot );
}

TEST( TSQueue, KeepsEachProducersOrder )
{
	constexpr int k_cProducers = 4;
	constexpr int k_cItems = 20000;
	CTSQueue< int > queue;
	OnThreads( k_cProducers + 1, [&]( int iThread ) {
		if ( iThread < k_cProducers )
		{
			for ( int i = 0; i < k_cItems; i++ )
				queue.PushItem( iThread * k_cItems + i );
			return;
		}

		// The last thread is the one consumer. Item 45000 is number 5000 of producer 2; as each
		// producer's numbers must arrive as 0, 1, 2 and so on, a lost, doubled or overtaken item
		// fails the comparison.
		int rgcSeen[k_cProducers] = {};
		for ( int i = 0; i < k_cProducers * k_cItems; i++ )
		{
			int nItem;
			while ( !queue.PopItem( &nItem ) )
				ThreadSleep( 0 );
			ASSERT_EQ( nItem % k_cItems, rgcSeen[nItem / k_cItems]++ );
		}
	} );
	EXPECT_EQ( queue.Count(), 0 );
}

// Few nodes that come and go all the time: a head is often the same again by the time of the exchange.
TEST( TSList, HandsEachNodeToOneThreadAtATime )
{
	struct Node_t : TSLNodeBase_t
	{
		// More than one holder means that Pop handed the same node out twice.
		std::atomic< int > m_cHolders = 0;
	} rgNodes[3];
	CTSListBase list;
	for ( Node_t &node : rgNodes )
		list.Push( &node );

	OnThreads( 4, [&]( int ) {
		for ( int i = 0; i < 100000; i++ )
		{
			Node_t *pNode = static_cast< Node_t * >( list.Pop() );
			// Other threads may hold all three nodes at this moment.
			if ( !pNode )
				continue;
			ASSERT_EQ( pNode->m_cHolders++, 0 );
			// Must come before Push, since another thread may pop the node right after it.
			pNode->m_cHolders--;
			list.Push( pNode );
		}
	} );

	EXPECT_EQ( list.Count(), 3 );
	// Detach takes the whole chain at once: three nodes, then null.
	EXPECT_EQ( list.Detach()->m_pNext->m_pNext->m_pNext, nullptr );
	EXPECT_EQ( list.Count(), 0 );
	EXPECT_EQ( list.Pop(), nullptr );
}
