/*
 * Checks what the job manager records and reports about its jobs: buckets by job name, overall
 * totals, counts by pause reason and printed dumps. The tests start small jobs, let frames pass
 * and then read the figures back from m_jobMgr. A job's run time is set by the microseconds given
 * to Compute, so exact figures can be expected.
 */
#include "tests/common/jobs/jobfixture.h"

#include "common/jobs/joblock.h"
#include "common/log/logger.h"

using testing::HasSubstr;

class JobStats : public CJobFixture
{
protected:
	void RunJob( const char *pchName, int cMicroSeconds = 0 )
	{
		Start( [=]( CJob & ) { Compute( cMicroSeconds ); }, pchName );
	}

	// "name count" for each bucket.
	std::string Buckets()
	{
		std::string strBuckets;
		for ( const JobStatsBucket_t &bucket : m_jobMgr.GetStatsBuckets() )
			strBuckets += bucket.m_rgchName + std::to_string( bucket.m_cJobs ) + ' ';
		return strBuckets;
	}
};

TEST_F( JobStats, WithoutAProfileOnlyJobsInTroubleAreEntered )
{
	struct CJobLate : CJob
	{
		using CJob::CJob;
		bool BYieldingRunJob( void * ) override
		{
			Compute( 60000 );
			return BWaitForAnyMsg( *this );
		}
	};
	// Longer than a bucket keeps: of these 70 characters the first 63 are expected back.
	const std::string strLongName( 70, 'n' );
	RunJob( "fine" );
	( new CJobLate( m_jobMgr, strLongName.c_str() ) )->StartJob();
	// By now the wait in CJobLate has timed out and the job has failed, so that one job raises all
	// five counters checked below, while "fine" gets no bucket.
	Frame( 30000000 );

	CUtlVector< JobStatsBucket_t > vecBuckets = m_jobMgr.GetStatsBuckets();
	ASSERT_EQ( vecBuckets.Count(), 1 );
	const JobStatsBucket_t &bucket = vecBuckets[0];
	EXPECT_EQ( bucket.m_rgchName, strLongName.substr( 0, 63 ) );
	EXPECT_THAT(
		std::vector( { bucket.m_cJobs, bucket.m_cFailed, bucket.m_cLongRunning, bucket.m_cTimeoutsNetMsg, bucket.m_cMultiTick } ),
		testing::Each( 1u ) );
	// The duration includes the wait, 30 seconds in all; the cycles cover just the 60,000
	// microseconds of Compute.
	EXPECT_EQ( bucket.m_usDurationSum, 30000000u );
	EXPECT_EQ( bucket.m_cCyclesSum / k_cCyclesPerMicroSecond, 60000u );

	const JobStats_t &stats = m_jobMgr.GetStats();
	EXPECT_EQ( std::tuple( stats.m_cJobsCompleted, stats.m_cJobsFailed, stats.m_cJobsResumed ), std::tuple( 2u, 1u, 3u ) );
	EXPECT_EQ( stats.m_usMaxJobMicroSec, 30000000u );

	// Settling the flagged jobs clears their buckets and the orphans, and does nothing when there are none.
	for ( int cOrphansLeft : { 0, 1 } )
	{
		// No job takes this message, so it becomes an orphan. The first report finds a flagged
		// bucket and clears the orphan too, leaving 0. In the second pass no bucket is flagged, so
		// the new orphan stays and 1 is left.
		BRoute( PlainMsg( 60000, 5 ) );
		m_jobMgr.ProfileJobs( k_EJobProfileCommandReportFlagged, k_EJobProfileSortByName );
		EXPECT_EQ( m_jobMgr.CountOrphanMessages( EMsg( 60000 ) ), cOrphansLeft );
		EXPECT_EQ( m_jobMgr.GetStatsBuckets()[0].m_cJobs, 0u );
	}
}

TEST_F( JobStats, AProfileEntersEveryJobAndSortsAsAsked )
{
	m_jobMgr.ProfileJobs( k_EJobProfileCommandStart, k_EJobProfileSortByName );
	// Counts and costs are chosen so that each sort gives another order: c has 3 runs and 300
	// microseconds, B 1 run and 1000, a 2 runs and about 10.
	for ( int i = 0; i < 3; i++ )
		RunJob( "c", 100 );
	RunJob( "B", 1000 );
	RunJob( "a", 10 );

	// The time that a deleted job lay paused is not time that it ran.
	JobID_t jobID = Start( &CJob::BYieldingYield, "a" );
	// Charged to the yielding job, these 5000 microseconds would put a ahead of B in the sort by
	// cycles.
	Compute( 5000 );
	Delete( jobID );

	m_jobMgr.ProfileJobs( k_EJobProfileCommandStop, k_EJobProfileSortByName );
	// Runs after the profile has stopped, so d must not appear in any list below.
	RunJob( "d" );
	EXPECT_EQ( Buckets(), "a2 B1 c3 " );
	m_jobMgr.ProfileJobs( k_EJobProfileCommandReport, k_EJobProfileSortByCount );
	EXPECT_EQ( Buckets(), "c3 a2 B1 " );
	m_jobMgr.ProfileJobs( k_EJobProfileCommandReport, k_EJobProfileSortByCycles );
	EXPECT_EQ( Buckets(), "B1 c3 a2 " );
	m_jobMgr.ProfileJobs( k_EJobProfileCommandClear, k_EJobProfileSortByName );
	EXPECT_EQ( Buckets(), "a0 B0 c0 " );
}

TEST_F( JobStats, TellsWhatTheLivingJobsWaitFor )
{
	CLock lock;
	uint32 unResult, unStatus;
	JobID_t jobIDReader =
		Start( [&]( CJob &job ) { std::ignore = job.BYieldingWaitForAsyncFileRead( &unResult, &unStatus ); }, "Reader" );
	CUtlString strJobs;
	EXPECT_TRUE( m_jobMgr.BAllJobsInterruptible( &strJobs ) );

	for ( int i = 0; i < 3; i++ )
	{
		// The first taker gets the lock and sleeps with it; the other two stand in line, which
		// gives the 2 jobs counted below.
		Start(
			[&]( CJob &job ) { std::ignore = job.BYieldingAcquireLock( &lock ) && job.BYieldingSleepForTime( 1000 ); }, "Taker" );
		Frame( 100 );
	}
	EXPECT_FALSE( m_jobMgr.BAllJobsInterruptible( &strJobs ) );
	EXPECT_STREQ( strJobs.Get(), "Taker;Taker;Taker;" );
	// A name has to match as a whole, but in either case.
	EXPECT_TRUE( m_jobMgr.BJobExists( "TAKER" ) );
	EXPECT_FALSE( m_jobMgr.BJobExists( "Take" ) );
	EXPECT_EQ( m_jobMgr.CountJobsInPauseReason( k_EJobPauseReasonWaitingForLock ), 2 );

	CSpewCapture spew;
	CLogger::ActivateLogGroup( k_ELogGroupConsole, 1, 1 );
	EXPECT_EQ( m_jobMgr.DumpRunningJobs( 1 ), 4 );
	// The takers started 100 apart and are now 300, 200 and 100 old, so their average is 200; the
	// reader is 300 old.
	EXPECT_THAT( spew.Take(),
		testing::ContainsRegex(
			" name +count .*\n +Taker +3 +200 +1 +2 +0 +0 +1 +2 +0 +0 \n +Reader +1 +300 +0 +0 +0 +1 +0 +0 +0 +0 \n"
			"JobMgr ThreadPoolStats: Num Threads 0, Active: 0, Queue 0, Backlog 0ms, AvgTime 0.00ms\n" ) );

	m_jobMgr.PrintJobCallStacks( "nobody", 5 );
	EXPECT_EQ( spew.Take(), "" );
	m_jobMgr.PrintJobCallStacks( "taker", 1 );
	EXPECT_THAT( spew.Take(), HasSubstr( "test_common" ) );

	CValidator validator;
	m_jobMgr.Validate( validator, "m_jobMgr" );
	EXPECT_TRUE( validator.IsClaimed( &Job( jobIDReader ) ) );
	EXPECT_EQ( spew.Take(), "" );

	Delete( jobIDReader );
	// The takers sleep one after another, each holding the lock, so it takes a frame for each to
	// end them before the lock they refer to goes away.
	for ( int i = 0; i < 3; i++ )
		Frame( 1000 );
}
