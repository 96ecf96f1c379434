#include "bench/bareswitch.h"
#include "bench/compare.h"
#include "tests/support/jobloop.h"

// A job that does nothing but wait, again and again.
class CWaitingJob
{
public:
	explicit CWaitingJob( bool ( CJob::*pfnWait )() )
		: m_jobID( m_loop.StartJob( [pfnWait]( CJob &job ) {
			  for ( ;; )
				  ( job.*pfnWait )();
		  } ) )
	{}
	~CWaitingJob() { CJob::DeleteJob( GetJobMgr().FindJob( m_jobID ) ); }

	CJobMgr &GetJobMgr() { return m_loop.GetJobMgr(); }
	JobID_t GetJobID() const { return m_jobID; }

private:
	CJobLoop m_loop;
	JobID_t m_jobID;
};

static void BareSwitchesAndClock( benchmark::State &state )
{
	CBareCoroutine coroutine;
	for ( auto _ : state )
	{
		benchmark::DoNotOptimize( ReadCycleCounter() );
		coroutine.SwitchThereAndBack();
		benchmark::DoNotOptimize( ReadCycleCounter() );
	}
}

// All of a wait: finding the job by its id, the switches, the accounting and the time-out.
static void ResumeAndPause( benchmark::State &state )
{
	CWaitingJob job( &CJob::BYieldingWaitForWorkItemCompletion );
	for ( auto _ : state )
		job.GetJobMgr().BRouteWorkItemCompleted( job.GetJobID(), false, true, true );
}
BENCH_SHORT_AGAINST( "job resume and pause", ResumeAndPause, "two bare switches, two clock readings", BareSwitchesAndClock, 1.5 );

static void CreateRunAndEnd( benchmark::State &state )
{
	CJobLoop loop;
	for ( auto _ : state )
		loop.StartJob( []( CJob & ) {} );
}
BENCHMARK( CreateRunAndEnd )->Name( "job create, run and end" );
