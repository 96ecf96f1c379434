/*
 * Measures what it costs to pass a work item to a pool thread and get it back, against a bare
 * hand-over of a flag between two threads. CHandOver serves both sides: as the baseline itself,
 * and as the signal through which the pool wakes the measuring thread. ThroughPool dispatches the
 * finished item directly, while ThroughPoolAndLoop leaves that to a frame function of the main
 * loop.
 */
#include "bench/compare.h"
#include "common/jobs/workthreadpool.h"
#include "tests/support/mainloop.h"

#include <condition_variable>
#include <thread>

namespace
{
// One direction of a hand-over between two threads.
class CHandOver final : public IWorkThreadPoolSignal
{
public:
	void Signal() override
	{
		{
			std::lock_guard lock( m_mutex );
			// The flag remembers a signal that comes before the other thread waits. Two signals
			// before one Wait count as one.
			m_bSignalled = true;
		}
		m_condition.notify_one();
	}

	void Wait()
	{
		std::unique_lock lock( m_mutex );
		// The exchange tests and clears the flag under the lock, so each signal ends one wait and
		// a spurious wake-up ends none.
		m_condition.wait( lock, [this] { return std::exchange( m_bSignalled, false ); } );
	}

private:
	std::mutex m_mutex;
	std::condition_variable m_condition;
	bool m_bSignalled = false;
};

void BareHandOver( benchmark::State &state )
{
	CHandOver there, back;
	std::jthread worker( [&] {
		// The worker makes as many rounds as the timed loop below; otherwise one side would wait
		// forever, and the jthread could not be joined.
		for ( auto cLeft = state.max_iterations; cLeft > 0; cLeft-- )
		{
			there.Wait();
			back.Signal();
		}
	} );
	for ( auto _ : state )
	{
		there.Signal();
		back.Wait();
	}
}

// A pool of one thread, as channel encryption has it, and items that do nothing.
class CEchoPool
{
public:
	CEchoPool()
	{
		m_pool.SetThreadCount( 1 );
		m_pool.SetEnsureOutputOrder( true );
	}
	~CEchoPool() { m_pool.ShutdownWorkThreads(); }

	void Send()
	{
		// Counting up here and down in DispatchCompletedWorkItem leaves the worker thread out of
		// it, so a plain int is enough.
		m_cUnderWay++;
		m_pool.BHandOverWorkItem( new CWorkItemEcho( m_cUnderWay ) );
	}
	bool BDispatch( const CCycleTimer &budget ) { return m_pool.BDispatchCompletedWorkItems( budget, NULL ); }
	bool BAllBack() const { return m_cUnderWay == 0; }

private:
	class CWorkItemEcho : public CNamedWorkItem< "CWorkItemEcho" >
	{
	public:
		explicit CWorkItemEcho( int &cUnderWay ) : m_cUnderWay( cUnderWay ) {}
		bool ThreadProcess( CWorkThread * ) override { return true; }
		bool DispatchCompletedWorkItem( CJobMgr * ) override
		{
			m_cUnderWay--;
			return true;
		}

	private:
		int &m_cUnderWay;
	};

	CWorkThreadPool m_pool{ "Echo" };
	int m_cUnderWay = 0;
};

void ThroughPool( benchmark::State &state )
{
	CHandOver back;
	g_pWorkThreadPoolSignal = &back;
	{
		CEchoPool pool;
		for ( auto _ : state )
		{
			pool.Send();
			back.Wait();
			pool.BDispatch( CCycleTimer() );
		}
	}
	// The inner block has shut the pool down by now, so no worker can still signal through the
	// pointer to the local object.
	g_pWorkThreadPoolSignal = NULL;
}

template < int cItemsAtOnce >
void ThroughPoolAndLoop( benchmark::State &state )
{
	CMainLoop loop;
	CEchoPool pool;
	CFrameFunction< CEchoPool > dispatch( "CEchoPool::BDispatch", k_EFrameTypeRunUntilCompleted, &pool, &CEchoPool::BDispatch );
	loop.GetFrameFunctionMgr()->Register( &dispatch );
	// A batch counts as cItemsAtOnce iterations, so the reported time is per item.
	while ( state.KeepRunningBatch( cItemsAtOnce ) )
	{
		for ( int iItem = 0; iItem < cItemsAtOnce; iItem++ )
			pool.Send();
		loop.BRunUntil( [&] { return pool.BAllBack(); } );
	}
}
}  // namespace

BENCH_AGAINST( "work item there and back", ThroughPool, "condition variable", BareHandOver, 1.5, k_EBenchClockWall );
BENCH_AGAINST( "work item through the main loop", ThroughPoolAndLoop< 1 >, "condition variable", BareHandOver, k_flNoAim,
	k_EBenchClockWall );
BENCHMARK( ThroughPoolAndLoop< 1000 > )->Name( "work item, 1,000 at once" )->UseRealTime();
