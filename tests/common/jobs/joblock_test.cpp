/*
 * Checks that a lock goes from job to job in the order in which they asked, and what becomes of
 * the line when a job or the lock itself is destroyed. The jobs of StartTaker log their names and
 * hold the lock until Finish completes their work item. A waiter becomes the holder at once but
 * runs in the next frame, so a Frame must come before its Finish.
 */
#include "tests/common/jobs/jobfixture.h"

#include "common/jobs/joblock.h"

using testing::HasSubstr;

class JobLock : public CJobFixture
{
protected:
	// Logs its name once it holds the lock, or that and '!' when it did not get it. Holds it until Finish.
	JobID_t StartTaker( CLock *pLock, const char *pchName )
	{
		auto fnRun = [=, this]( CJob &job ) {
			bool bAcquired = job.BYieldingAcquireLock( pLock );
			m_strLog += job.GetName() + std::string( bAcquired ? "" : "!" );
			EXPECT_EQ( job.GetStatusFlags(), bAcquired ? 0u : k_EJobStatusLockFailed );
			if ( bAcquired )
				std::ignore = job.BYieldingWaitForWorkItemCompletion();
		};
		return Start( fnRun, pchName );
	}

	void Finish( JobID_t jobID ) { m_jobMgr.BRouteWorkItemCompleted( jobID, false, true, true ); }

	CLock m_lock;
};

TEST_F( JobLock, PassesDownTheLineWithoutBeingFree )
{
	JobID_t a = StartTaker( &m_lock, "a" ), b = StartTaker( &m_lock, "b" ), c = StartTaker( &m_lock, "c" );
	EXPECT_STREQ( Job( b ).GetPauseReasonDescription(), CFormatBuffer< 64 >( "WOL: 0x%p", &m_lock ).Get() );
	// After an hour b and c are still in line: their waits for the lock have not timed out.
	Frame( 3600 * 1000000ll );

	Finish( a );
	// b owns the lock before it has run, so d, which asks only now, can't slip in and lines up
	// behind c.
	EXPECT_EQ( m_lock.GetJobLocking(), &Job( b ) );
	EXPECT_EQ( m_lock.GetWaitingCount(), 1u );
	JobID_t d = StartTaker( &m_lock, "d" );
	EXPECT_EQ( m_strLog, "a" );

	for ( JobID_t jobID : { b, c, d } )
	{
		Frame();
		Finish( jobID );
	}
	EXPECT_EQ( m_strLog, "abcd" );
	EXPECT_FALSE( m_lock.BIsLocked() );
}

TEST_F( JobLock, ADeletedJobLeavesTheLineWhereverItStands )
{
	const char *rgpchNames[] = { "a", "b", "c", "d" };
	for ( int iDeleted = 0; iDeleted < 4; iDeleted++ )
	{
		std::vector< JobID_t > vecJobs;
		for ( const char *pchName : rgpchNames )
			vecJobs.push_back( StartTaker( &m_lock, pchName ) );
		Delete( vecJobs[iDeleted] );
		vecJobs.erase( vecJobs.begin() + iDeleted );
		vecJobs.push_back( StartTaker( &m_lock, "e " ) );
		// Five jobs less the deleted one are four: one holds and three wait, even when the holder
		// a was deleted and b took over.
		EXPECT_EQ( m_lock.GetWaitingCount(), 3u );

		for ( JobID_t jobID : vecJobs )
		{
			Frame();
			Finish( jobID );
		}
	}
	EXPECT_EQ( m_strLog, "abcde acde abde abce " );
}

TEST_F( JobLock, AnEndingJobPassesItsLocksOnNewestFirst )
{
	CLock lockSecond;
	JobID_t jobID = Start( [&]( CJob &job ) {
		CScopedJobLock first( &m_lock ), second( &lockSecond );
		std::ignore = job.BYieldingWaitForWorkItemCompletion();
	} );
	JobID_t a = StartTaker( &m_lock, "a" ), b = StartTaker( &lockSecond, "b" );
	Delete( jobID );
	Frame();
	// b was started later but resumes first, because the deletion gives up lockSecond, the newer
	// lock, before m_lock.
	EXPECT_EQ( m_strLog, "ba" );
	Finish( a );
	Finish( b );
}

TEST_F( JobLock, AWaitThatWouldCloseACircleIsRefused )
{
	CSpewCapture spew;
	CLock rgLocks[3];
	for ( int i = 0; i < 3; i++ )
	{
		Start( [&, i]( CJob &job ) {
			CScopedJobLock own( &rgLocks[i] );
			// Lets each job take its own lock first. Then job 0 waits for lock 1 and job 1 for
			// lock 2, so job 2 is refused lock 0. Its end passes lock 2 to job 1, whose end passes
			// lock 1 to job 0.
			job.BYieldingYield();
			m_strLog += std::to_string( i ) + ( job.BYieldingAcquireLock( &rgLocks[( i + 1 ) % 3] ) ? " got " : " refused " );
		} );
	}
	Frame();
	EXPECT_THAT( m_strLog, testing::AllOf( HasSubstr( "2 refused" ), HasSubstr( "1 got" ), HasSubstr( "0 got" ) ) );
	EXPECT_EQ( spew.Take(), "Job (CLambdaJob) would deadlock if it waited on desired lock\n" );
}

TEST_F( JobLock, WaitersOfADestroyedLockFailWithoutTouchingIt )
{
	const std::function< void( CJob &, CLock * ) > rgfnBefore[] = {
		[]( CJob &, CLock * ) {},
		&CJob::ReleaseLock,  // the first waiter has it, but has not run yet
		&CJob::ReleaseLockWakingAllWaiters,
	};
	for ( const auto &fnBefore : rgfnBefore )
	{
		CSpewCapture spew;
		CLock *pLock = new CLock;
		JobID_t a = StartTaker( pLock, "a" );
		StartTaker( pLock, "b" );
		StartTaker( pLock, "c" );
		fnBefore( Job( a ), pLock );
		// Frees the lock before a waiter has resumed, so b must fail even where the lock had
		// already been passed to it.
		delete pLock;

		Frame();
		Finish( a );
		EXPECT_EQ( std::exchange( m_strLog, "" ), "ab!c!" );
		EXPECT_THAT( spew.Take(),
			testing::AllOf( HasSubstr( "Failed to get lock after waiting in b\n" ), HasSubstr( "GetJobLocking(): (null)" ),
				testing::Not( HasSubstr( "Assertion" ) ) ) );
	}
}

TEST_F( JobLock, AWaiterThatOwnsTheLockCanBeDeleted )
{
	auto pLock = std::make_shared< CLock >();
	JobID_t a = StartTaker( pLock.get(), "a" );
	JobID_t b = Start( [pLock]( CJob &job ) { std::ignore = job.BYieldingAcquireLock( pLock.get() ); } );
	// The job's function now has the last reference, so deleting b destroys the lock while a still
	// holds it.
	pLock.reset();
	Delete( b );
	Frame();
	Finish( a );
}

TEST_F( JobLock, AHolderKeepsItsPlaceInAnotherLineWhenItsLockIsDestroyed )
{
	auto pLock = std::make_unique< CLock >();
	JobID_t a = StartTaker( &m_lock, "a" );
	Start( [&]( CJob &job ) {
		m_strLog += job.BYieldingAcquireLock( pLock.get() ) && job.BYieldingAcquireLock( &m_lock ) ? "b" : "";
	} );
	JobID_t c = StartTaker( &m_lock, "c" );
	// Job b holds this lock while it waits for m_lock. Losing the one must not cost it its turn
	// for the other, between a and c.
	pLock.reset();
	Finish( a );
	Frame();
	EXPECT_EQ( m_strLog, "abc" );
	Finish( c );
}

TEST_F( JobLock, ResetWakesNobodyAndLeavesNoPointerBehind )
{
	CLock *pLock = new CLock;
	JobID_t a = StartTaker( pLock, "a" ), b = StartTaker( pLock, "b" );
	pLock->Reset();
	EXPECT_FALSE( pLock->BIsLocked() );
	EXPECT_EQ( pLock->GetWaitingCount(), 0u );
	delete pLock;

	Frame();
	EXPECT_EQ( m_strLog, "a" );
	Delete( a );
	// Reset left b paused with nothing to wake it, so it must be deleted by hand.
	Delete( b );
}

TEST_F( JobLock, TakingItTwiceHoldsItOnceAndIsAssertedOnce )
{
	CSpewCapture spew;
	Start( [&]( CJob &job ) {
		EXPECT_TRUE( job.BYieldingAcquireLock( &m_lock ) && job.BYieldingAcquireLock( &m_lock ) );
		EXPECT_THAT( spew.Take(), HasSubstr( "this != pLock->m_pJob" ) );
		EXPECT_TRUE( job.BYieldingAcquireLock( &m_lock ) );
		EXPECT_THAT( spew.Take(), testing::Not( HasSubstr( "Assertion" ) ) );

		// Three calls took the lock, yet one release frees it, as holds are not counted; a second
		// release is reported.
		job.ReleaseLock( &m_lock );
		EXPECT_FALSE( m_lock.BIsLocked() );
		job.ReleaseLock( &m_lock );
		EXPECT_THAT( spew.Take(), HasSubstr( "Job CLambdaJob trying to release lock it's not holding\n" ) );
	} );
}
