/*
 * Checks that a job's wait on an event is ended by a signal or by its time limit, and that the
 * event can be signalled after its waiting job was deleted.
 */
#include "common/jobs/jobevent.h"

#include "tests/support/jobloop.h"

#include <gtest/gtest.h>

TEST( JobEvent, ASignalOrTheTimeEndsOneWait )
{
	CJobLoop loop;
	CJobEvent event;
	// Nobody waits yet, and the signal is not kept for the first wait.
	event.Signal();

	int cWaitsEnded = 0;
	const JobID_t jobID = loop.StartJob( [&]( CJob & ) {
		event.YieldingWait( UINT32_MAX );
		cWaitsEnded++;
		event.YieldingWait( 1000 );
		cWaitsEnded++;
	} );
	EXPECT_FALSE( loop.GetJobMgr().BHasReadyJobs() );

	// Two signals before the job has run end one wait; the second wait ends by its limit.
	event.Signal();
	event.Signal();
	EXPECT_EQ( cWaitsEnded, 0 );
	EXPECT_TRUE( loop.GetJobMgr().BHasReadyJobs() );
	EXPECT_TRUE( loop.BRunUntilEnded( jobID ) );
	EXPECT_EQ( cWaitsEnded, 2 );
}

TEST( JobEvent, OutlivesAJobThatIsDeletedWhileItWaits )
{
	CJobLoop loop;
	CJobEvent event;
	CJob::DeleteJob( loop.GetJobMgr().FindJob( loop.StartJob( [&]( CJob & ) { event.YieldingWait(); } ) ) );
	event.Signal();
	EXPECT_FALSE( loop.GetJobMgr().BHasReadyJobs() );
}
