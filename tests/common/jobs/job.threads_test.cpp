// Work that jobs have done by threads, and by other jobs.

#include "tests/common/jobs/jobfixture.h"

#include "common/jobs/jobfuncs.h"
#include "common/jobs/jobthread.h"

#include <semaphore>
#include <thread>

using namespace std::chrono_literals;

namespace
{
// Keeps a worker inside a function for as long as the test wants.
struct Gate_t
{
	void Pass()
	{
		m_entered.release();
		m_open.acquire();
		m_bLeft = true;
	}

	std::binary_semaphore m_entered{ 0 };
	std::binary_semaphore m_open{ 0 };
	std::atomic< bool > m_bLeft = false;
};

class CWorkItemCount : public CNamedWorkItem< "CWorkItemCount" >
{
public:
	bool ThreadProcess( CWorkThread * ) override { return ++m_cRuns; }
	int m_cRuns = 0;
};

class CWorkItemAtGate : public CNamedWorkItem< "CWorkItemAtGate" >
{
public:
	explicit CWorkItemAtGate( Gate_t &gate ) : m_gate( gate ) {}

	bool ThreadProcess( CWorkThread * ) override
	{
		m_gate.Pass();
		return true;
	}

private:
	Gate_t &m_gate;
};

using ItemPtr_t = std::unique_ptr< CWorkItemCount, decltype( []( CWorkItem *pItem ) { pItem->Release(); } ) >;
}  // namespace

class JobThreads : public CJobFixture
{
protected:
	// A job whose function is on the pool's one thread when this returns.
	JobID_t StartAtGate( Result_t *pResult, uint64 cMicroSecTimeout = 0 )
	{
		JobID_t jobID = StartWait( pResult, [=, this]( CJob &job ) {
			static_cast< CLambdaJob & >( job ).SetPauseTimeout( cMicroSecTimeout );
			return job.BYieldingCallThreadFunctor( CreateFunctor( &Gate_t::Pass, &m_gate ) );
		} );
		m_gate.m_entered.acquire();
		return jobID;
	}

	// Until all that is queued has run and been dispatched. Server time stands still.
	void Drain()
	{
		while ( m_jobMgr.BHasPendingWorkItems() )
			std::this_thread::sleep_for( 1ms );
		Frame();
	}

	Gate_t m_gate;
	ItemPtr_t m_pItem{ new CWorkItemCount };
};

TEST_F( JobThreads, AMemberFunctionRunsOnAWorker )
{
	struct CJobAskThread : CJob
	{
		using CJob::CJob;
		void ThreadAsk() { m_threadId = std::this_thread::get_id(); }
		bool BYieldingRunJob( void * ) override
		{
			EXPECT_TRUE( BYieldingCallThreadFunc( &CJobAskThread::ThreadAsk ) );
			EXPECT_NE( m_threadId, std::this_thread::get_id() );
			return true;
		}
		std::thread::id m_threadId = std::this_thread::get_id();
	};
	( new CJobAskThread( m_jobMgr ) )->StartJob();
	Drain();
}

TEST_F( JobThreads, AnItemAnswersWhetherItRan )
{
	Result_t result;
	auto fnWait = [&]( CJob &job ) { return job.BYieldingQueueAndWaitForWorkItem( m_pItem.get() ); };
	StartWait( &result, fnWait );
	Drain();
	EXPECT_EQ( result, true );
	EXPECT_EQ( m_pItem->m_cRuns, 1 );
	EXPECT_EQ( m_pItem->GetRefCount(), 1 );

	m_pItem.reset( new CWorkItemCount );
	m_pItem->SetTimeout( -1 );
	StartWait( &result, fnWait );
	Drain();
	EXPECT_EQ( result, false );
	EXPECT_EQ( m_pItem->m_cRuns, 0 );
}

TEST_F( JobThreads, ARefusedFunctionFailsAtOnce )
{
	CSpewCapture spew;
	CWorkThreadPool pool( "closed" );
	pool.ShutdownWorkThreads();

	auto pBound = std::make_shared< int >();
	Result_t result;
	StartWait( &result, [&]( CJob &job ) { return job.BYieldingCallThreadFunctor( CreateFunctor( [pBound] {} ), &pool ); } );
	EXPECT_EQ( result, false );
	EXPECT_EQ( pBound.use_count(), 1 );
}

TEST_F( JobThreads, ATimedOutWaitEndsOnlyWhenTheFunctionHasLeft )
{
	Result_t result;
	JobID_t jobID = StartAtGate( &result, 1000 );
	Frame( 1001 );
	Frame( 1001 );
	ASSERT_EQ( result, std::nullopt );
	EXPECT_EQ( Job( jobID ).GetPauseReason(), k_EJobPauseReasonWorkItem );

	m_gate.m_open.release();
	Drain();
	EXPECT_EQ( result, false );
}

TEST_F( JobThreads, AFunctionThatHasBegunCountsHoweverLongItTakes )
{
	for ( bool bSucceeds : { true, false } )
	{
		Result_t result, resultQueued;
		auto StartStep = [&]( Result_t *pResult, auto fnStep ) {
			StartWait( pResult, [=]( CJob &job ) {
				static_cast< CLambdaJob & >( job ).SetPauseTimeout( 1000 );
				return BYieldingRunOnThread( fnStep );
			} );
		};
		StartStep( &result, [=, this] { return m_gate.Pass(), bSucceeds; } );
		m_gate.m_entered.acquire();
		StartStep( &resultQueued, [] { return true; } );

		Frame( 1001 );
		EXPECT_EQ( resultQueued, false );
		ASSERT_EQ( result, std::nullopt );
		m_gate.m_open.release();
		Drain();
		EXPECT_EQ( result, bSucceeds );
	}
}

TEST_F( JobThreads, AnItemThatWasGivenUpNeitherRunsNorEndsALaterWait )
{
	Result_t resultAtGate, result;
	StartAtGate( &resultAtGate );
	JobID_t jobID = StartWait( &result, [&]( CJob &job ) {
		static_cast< CLambdaJob & >( job ).SetPauseTimeout( 1000 );
		EXPECT_FALSE( job.BYieldingQueueAndWaitForWorkItem( m_pItem.get() ) );
		return job.BYieldingWaitForWorkItemCompletion();
	} );
	Frame( 1001 );
	m_gate.m_open.release();
	Drain();
	EXPECT_EQ( m_pItem->m_cRuns, 0 );
	ASSERT_EQ( result, std::nullopt );
	Delete( jobID );
}

TEST_F( JobThreads, ALateItemDoesNotEndTheWaitForTheNextOne )
{
	Gate_t gateOfSecond;
	auto pFirst = AdoptRef( new CWorkItemAtGate( m_gate ) );
	auto pSecond = AdoptRef( new CWorkItemAtGate( gateOfSecond ) );
	auto BQueueAndWait = [&]( CJob &job, CWorkItem *pItem ) {
		pItem->SetJobID( job.GetJobID() );
		return m_jobMgr.QueueWorkItem( pItem ) && job.BYieldingWaitForWorkItemCompletion();
	};

	Result_t result;
	StartWait( &result, [&]( CJob &job ) {
		static_cast< CLambdaJob & >( job ).SetPauseTimeout( 1000 );
		EXPECT_FALSE( BQueueAndWait( job, pFirst ) );
		return BQueueAndWait( job, pSecond );
	} );
	Frame( 1001 );
	m_gate.m_open.release();
	gateOfSecond.m_entered.acquire();
	Frame();
	EXPECT_TRUE( pFirst->BDispatched() );
	EXPECT_EQ( result, std::nullopt );

	gateOfSecond.m_open.release();
	Drain();
	EXPECT_EQ( result, true );
}

TEST_F( JobThreads, ATimedOutItemIsRefusedWhileQueuedAndRunsOnceItHasLeftThePool )
{
	Result_t resultAtGate, result;
	StartAtGate( &resultAtGate );
	StartWait( &result, [&]( CJob &job ) {
		static_cast< CLambdaJob & >( job ).SetPauseTimeout( 1000 );
		EXPECT_FALSE( job.BYieldingQueueAndWaitForWorkItem( m_pItem.get() ) );
		EXPECT_FALSE( job.BYieldingQueueAndWaitForWorkItem( m_pItem.get() ) );
		m_strLog = "refused";
		job.BYieldingSleepForTime( 500 );
		return job.BYieldingQueueAndWaitForWorkItem( m_pItem.get() );
	} );
	Frame( 1001 );
	EXPECT_EQ( m_strLog, "refused" );

	m_gate.m_open.release();
	Drain();
	Frame( 500 );
	Drain();
	EXPECT_EQ( result, true );
	EXPECT_EQ( m_pItem->m_cRuns, 1 );
}

TEST_F( JobThreads, AnItemCanBeUsedASecondTime )
{
	auto pItem = AdoptRef( new CWorkItemAtGate( m_gate ) );
	JobID_t jobID = Start( [&]( CJob &job ) {
		for ( int i = 0; i < 2; i++ )
			m_strLog += job.BYieldingQueueAndWaitForWorkItem( pItem ) ? "ran " : "failed ";
	} );
	m_gate.m_entered.acquire();
	m_gate.m_open.release();
	while ( m_jobMgr.BHasPendingWorkItems() )
		std::this_thread::sleep_for( 1ms );
	Frame();
	EXPECT_EQ( m_strLog, "ran " );

	// The first dispatch must not count for the second run.
	m_gate.m_entered.acquire();
	EXPECT_FALSE( m_jobMgr.BRouteWorkItemCompleted( jobID, false, false, true ) );
	m_gate.m_open.release();
	Drain();
	EXPECT_EQ( m_strLog, "ran ran " );
}

TEST_F( JobThreads, AStrayCompletionDoesNotLetTheJobRunBesideItsFunction )
{
	Result_t result;
	EXPECT_FALSE( m_jobMgr.BRouteWorkItemCompleted( StartAtGate( &result ), true, false, true ) );
	EXPECT_EQ( result, std::nullopt );
	m_gate.m_open.release();
	Drain();
	EXPECT_EQ( result, true );
}

TEST_F( JobThreads, AStrayCompletionForTheNextPassDoesNotStandInForTheRealOne )
{
	Result_t result;
	JobID_t jobID = StartAtGate( &result );
	m_gate.m_open.release();
	while ( m_jobMgr.BHasPendingWorkItems() )
		std::this_thread::sleep_for( 1ms );

	// From a job in the very pass that ends with the item's dispatch.
	Start( [&]( CJob &job ) {
		job.BYieldingYield();
		m_jobMgr.BRouteWorkItemCompleted( jobID, true, false, false );
	} );
	Frame();
	EXPECT_EQ( result, true );
}

TEST_F( JobThreads, DeletingWaitsForARunningFunctionAndCancelsAQueuedOne )
{
	Result_t result;
	JobID_t jobIDRunning = StartAtGate( &result );
	auto pcRuns = std::make_shared< int >();
	Delete(
		Start( [&]( CJob &job ) { std::ignore = job.BYieldingCallThreadFunctor( CreateFunctor( [pcRuns] { ++*pcRuns; } ) ); } ) );
	Delete( Start( [&]( CJob &job ) { std::ignore = job.BYieldingQueueAndWaitForWorkItem( m_pItem.get() ); } ) );

	std::jthread opener( [&] {
		std::this_thread::sleep_for( 100ms );
		m_gate.m_open.release();
	} );
	Delete( jobIDRunning );
	EXPECT_TRUE( m_gate.m_bLeft );

	Drain();
	EXPECT_EQ( *pcRuns + m_pItem->m_cRuns, 0 );
	EXPECT_EQ( pcRuns.use_count(), 1 );
	EXPECT_EQ( m_pItem->GetRefCount(), 1 );
}

TEST_F( JobThreads, NobodyMissesTheWorkOfADeletedJob )
{
	CSpewCapture spew;
	{
		CJobMgr jobMgr;
		CJob *pJob = new CLambdaJob( jobMgr,
			[&]( CJob &job ) { std::ignore = job.BYieldingCallThreadFunctor( CreateFunctor( &Gate_t::Pass, &m_gate ) ); } );
		pJob->StartJob();
		m_gate.m_entered.acquire();
		m_gate.m_open.release();
		CJob::DeleteJob( pJob );
	}
	EXPECT_EQ( spew.Take(), "" );
}

class JobGroup : public CJobFixture
{
protected:
	// Logs its start and its end, and sleeps in between.
	void YieldingWork( char chName, const std::shared_ptr< int > & )
	{
		m_strLog += chName;
		GJobCur().BYieldingSleepForTime( chName );
		m_strLog += toupper( chName );
	}

	JobID_t StartGroup( int cMaxActiveJobs, std::string_view names )
	{
		return Start( [=, this, pGroup = std::make_shared< CJobFuncs >( cMaxActiveJobs )]( CJob &job ) {
			for ( char chName : names )
				pGroup->Dispatch( CreateFunctor( &JobGroup::YieldingWork, this, chName, m_pBound ) );
			static_cast< CLambdaJob & >( job ).SetPauseTimeout( 20000000 );
			pGroup->WaitForAll();
			m_strLog += '.';
		} );
	}

	std::string RunOut()
	{
		for ( int i = 0; i < 10; i++ )
			Frame( 15000000 );
		return std::exchange( m_strLog, "" );
	}

	std::shared_ptr< int > m_pBound = std::make_shared< int >();
};

TEST_F( JobGroup, RunsAtMostSoManyAtATimeAndIsWaitedForHoweverLong )
{
	StartGroup( 2, "abcde" );
	EXPECT_EQ( RunOut(), "abABcdCDeE." );
	StartGroup( 0, "abcde" );
	EXPECT_EQ( RunOut(), "abcdeABCDE." );
	StartGroup( 2, "" );
	EXPECT_EQ( m_strLog, "." );
	EXPECT_EQ( m_pBound.use_count(), 1 );
}

TEST_F( JobGroup, ItsJobsOutliveItAndItsWaitingFunctorsDoNot )
{
	JobID_t jobID = StartGroup( 2, "abcde" );
	Frame();
	Delete( jobID );
	EXPECT_EQ( RunOut(), "abAB" );
	EXPECT_EQ( m_pBound.use_count(), 1 );
}
