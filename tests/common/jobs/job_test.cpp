// The life of a job, its simple waits, and their time-outs.

#include "tests/common/jobs/jobfixture.h"
#include "tests/support/machine.h"

#include "common/jobs/jobfuncs.h"
#include "common/jobs/joblocal.h"
#include "core1/zprofscope.h"
#include "public/rtime.h"

#include <execinfo.h>
#include <sys/resource.h>

using testing::HasSubstr;
using Jobs = CJobFixture;

// A job runs inside Start up to its first wait, so nested starts make one job current within
// another. The checks of g_pJobCur show that the job beneath is put back when the nested one waits
// or ends.
TEST_F( Jobs, RunUntilTheyWaitAndAreGoneWhenTheyEnd )
{
	auto pOwned = std::make_shared< int >();
	JobID_t jobIDOuter = Start( [&, pOwned]( CJob &outer ) {
		// Uses only the fixture from outside, because the outer job has ended, and its locals with
		// it, by the time this one resumes.
		JobID_t jobIDInner = Start( [&]( CJob &inner ) {
			EXPECT_EQ( g_pJobCur, &inner );
			m_strLog += "inner ";
			inner.BYieldingYield();
			m_strLog += "inner again ";
		} );
		EXPECT_EQ( g_pJobCur, &outer );
		EXPECT_STREQ( Job( jobIDInner ).GetPauseReasonDescription(), "yielding" );

		EXPECT_FALSE( m_jobMgr.BHasJob( Start( []( CJob & ) {} ) ) );
		EXPECT_EQ( g_pJobCur, &outer );
		m_strLog += "outer ";
	} );
	EXPECT_EQ( g_pJobCur, nullptr );
	EXPECT_FALSE( m_jobMgr.BHasJob( jobIDOuter ) );
	EXPECT_EQ( pOwned.use_count(), 1 );

	Frame();
	EXPECT_EQ( m_strLog, "inner outer inner again " );
}

TEST_F( Jobs, GetTheirStartParameterOrStartInTheNextPass )
{
	struct CJobAppend : CJob
	{
		using CJob::CJob;
		bool BYieldingRunJob( void *pvLog ) override
		{
			*static_cast< std::string * >( pvLog ) += GetName();
			return true;
		}
	};
	( new CJobAppend( m_jobMgr ) )->StartJob( &m_strLog );
	( new CLambdaJob( m_jobMgr, [&]( CJob & ) { m_strLog += ", delayed"; } ) )->StartJobDelayed();
	// Started after the delayed job but logged before it, since StartJobDelayed leaves the first
	// run to the next pass.
	StartFunctorJob(
		m_jobMgr, CreateFunctor( [&]( const char *pch ) { m_strLog = m_strLog + pch + GJobCur().GetName(); }, ", " ), "functor" );
	CJob::DeleteJob( new CLambdaJob( m_jobMgr, [&]( CJob & ) { m_strLog += "never"; } ) );
	Frame();
	EXPECT_EQ( m_strLog, "unnamed job, functor, delayed" );
}

TEST_F( Jobs, ADeletedJobNeverGoesOn )
{
	auto pOwned = std::make_shared< int >();
	const std::function< bool( CJob & ) > rgfnWaits[] = {
		&CJob::BYieldingYield,
		&CJob::BYieldingSleepOneFrame,
		&CJob::BYieldingWaitForWorkItemCompletion,
		BWaitForAnyMsg,
		[]( CJob &job ) { return job.BYieldingWaitForSharedResource( true ); },
	};
	for ( const auto &fnWait : rgfnWaits )
	{
		Delete( Start( [&, pOwned]( CJob &job ) {
			fnWait( job );
			ADD_FAILURE();
		} ) );
	}
	EXPECT_EQ( pOwned.use_count(), 1 );
	// Seven hours is beyond the longest default limit among these waits, six hours for a work
	// item, so a time-out left behind by a deleted job would go off here.
	Frame( 7 * 3600 * 1000000ll );
}

TEST_F( Jobs, JobLocalsAreDestroyedOnceWhetherTheJobEndsOrIsDeleted )
{
	struct Logged_t
	{
		Logged_t( std::string *pstrLog, const char *pchName ) : m_pstrLog( pstrLog ), m_pchName( pchName ) {}
		~Logged_t() { *m_pstrLog += m_pchName; }
		std::string *m_pstrLog;
		const char *m_pchName;
	};
	// At the yield, early is already gone while outer and inner still live. The log thus shows
	// that an ending and a deletion both destroy these two, in reverse order of construction.
	auto fnBody = [&]( CJob &job ) {
		CJobLocal< Logged_t > outer( &m_strLog, "outer" );
		{
			CJobLocal< Logged_t > early( &m_strLog, "early " );
		}
		CJobLocal< Logged_t > inner( &m_strLog, "inner " );
		job.BYieldingYield();
	};

	Start( fnBody );
	Frame();
	EXPECT_EQ( std::exchange( m_strLog, "" ), "early inner outer" );

	CJob::DeleteJob( &Job( Start( fnBody ) ) );
	Frame();
	EXPECT_EQ( m_strLog, "early inner outer" );
}

// As when a job logs its own user off.
TEST_F( Jobs, ARunningJobIsDeletedAtItsNextWait )
{
	CSpewCapture spew;
	Start( [&]( CJob &outer ) {
		// The outer job is still running further up, so it can't be destroyed here: the call is
		// reported, and the deletion takes place at its next wait.
		Start( [&]( CJob & ) { CJob::DeleteJob( &outer ); } );
		m_strLog += "still here";
		outer.BYieldingYield();
		ADD_FAILURE();
	} );
	EXPECT_EQ( m_jobMgr.CountJobs(), 0 );
	EXPECT_EQ( m_strLog, "still here" );
	EXPECT_THAT( spew.Take(), HasSubstr( "called on running job CLambdaJob" ) );
	Frame();
}

// As when one of its members cancels a request, and the request's owner tells or deletes the job that waited for it.
TEST_F( Jobs, AJobThatIsBeingDeletedIsNeitherResumedNorDeletedAgain )
{
	struct CJobWithHook : CJob
	{
		using CJob::CJob;
		// Runs while the CJob part still exists, so a hook can use its ID and manager.
		// m_fnOnDestruction must be set before the job is deleted, as NULL is not checked for.
		~CJobWithHook() override { m_fnOnDestruction( *this ); }
		bool BYieldingRunJob( void * ) override
		{
			std::ignore = BYieldingWaitForWorkItemCompletion();
			ADD_FAILURE();
			return true;
		}
		void ( *m_fnOnDestruction )( CJob & ) = NULL;
	};
	// The first hook tries to complete the very wait in which the job was paused and must be
	// refused. The second deletes the job again, which must not start its destructor anew.
	void ( *const rgfnHooks[] )( CJob & ) = {
		[]( CJob &job ) { EXPECT_FALSE( job.GetJobMgr()->BRouteWorkItemCompleted( job.GetJobID(), true, false, true ) ); },
		[]( CJob &job ) { CJob::DeleteJob( &job ); },
	};

	CSpewCapture spew;
	for ( auto fnHook : rgfnHooks )
	{
		CJobWithHook *pJob = new CJobWithHook( m_jobMgr );
		pJob->m_fnOnDestruction = fnHook;
		pJob->StartJob();
		CJob::DeleteJob( pJob );
	}
	EXPECT_EQ( m_jobMgr.GetStats().m_cJobsCompleted, std::size( rgfnHooks ) );
}

#ifndef SANITIZED_BUILD
TEST_F( Jobs, AJobWithoutRoomForItsStackFailsWithoutRunning )
{
	SKIP_IF_EMULATED( "qemu ignores a limit on the address space" );

	// Leaves the next job its blocks of the heap, but no stack.
	Start( []( CJob & ) {} );
	Coroutine_ReleaseThreadMemory();

	rlimit limit;
	ASSERT_EQ( getrlimit( RLIMIT_AS, &limit ), 0 );
	// Only the soft limit drops to 0. The hard one stays, because a process without privileges
	// could not raise it again.
	const rlimit limitNone = { 0, limit.rlim_max };
	ASSERT_EQ( setrlimit( RLIMIT_AS, &limitNone ), 0 );
	// The stack has to be missed in the constructor, since the limit is restored before StartJob,
	// which then reports the failure.
	CJob *pJob = new CLambdaJob( m_jobMgr, []( CJob & ) { ADD_FAILURE(); } );
	ASSERT_EQ( setrlimit( RLIMIT_AS, &limit ), 0 );

	CSpewCapture spew;
	pJob->StartJob();
	EXPECT_THAT( spew.Take(), HasSubstr( "No memory for the stack of job CLambdaJob" ) );
	EXPECT_EQ( m_jobMgr.GetStats().m_cJobsFailed, 1u );
}
#endif

TEST_F( Jobs, MisuseIsReported )
{
	const std::pair< CLambdaJob::Run_t, const char * > rgCases[] = {
		{ []( CJob &job ) { job.StartJob(); }, "CJob::StartJob() called twice on job CLambdaJob" },
		{ []( CJob & ) { END_DO_NOT_YIELD(); }, "Could not pop a Do Not Yield guard" },
		{ []( CJob & ) { BEGIN_DO_NOT_YIELD(); }, "Job ending with 1 open Do Not Yields" },
		{ []( CJob &job ) {
			 // The report names the file this macro stands in, so the expected text must change if
			 // the file moves. The line number after the colon is left out of it.
			 BEGIN_DO_NOT_YIELD();
			 job.BYieldingYield();
			 END_DO_NOT_YIELD();
		 },
			"Yielding while in a BEGIN_DO_NOT_YIELD() block declared at tests/common/jobs/job_test.cpp:" },
		{ []( CJob &job ) { job.BYieldingSleepForTime( 0 ); }, "0 != cMicrosecondsToSleep" },
		{ []( CJob &job ) { job.ReleaseNetPacket( NULL ); }, "a CNetPacket it doesn't own" },
		{ []( CJob & ) { CJob::AssertNotOnJobStack( __builtin_frame_address( 0 ) ); }, "an object on the current stack" },
		{ []( CJob &job ) {
			 // Server time must stand still while a job runs: the wait compares it with the time
			 // at which the job was switched in.
			 CSTime::UpdateServerTime( 1 );
			 job.BYieldingYield();
		 },
			"m_STimeSwitched.LTime() == CSTime::LServerTimeCur()" },
	};
	CSpewCapture spew;
	for ( const auto &[fnRun, pchReport] : rgCases )
	{
		Start( fnRun );
		Frame();
		EXPECT_THAT( spew.Take(), HasSubstr( pchReport ) );
	}
}

TEST_F( Jobs, SleepersWakeInTheOrderOfTheirTimes )
{
	for ( uint32 cMicroSeconds : { 300, 19999999, 100, 200 } )
	{
		Start( [=, this]( CJob &job ) {
			EXPECT_TRUE( job.BYieldingSleepForTime( cMicroSeconds ) );
			m_strLog += std::to_string( cMicroSeconds ) + ' ';
		} );
	}
	Frame( 99 );
	EXPECT_EQ( m_strLog, "" );
	// Brings the time to 99 + 201 = 300, so the sleeper of 300 wakes exactly when it is due, in
	// one frame with those of 100 and 200.
	Frame( 201 );
	EXPECT_EQ( m_strLog, "100 200 300 " );
	Frame( 60000000 );
	EXPECT_EQ( m_strLog, "100 200 300 19999999 " );
}

TEST_F( Jobs, PollingEndsOnceTheLimitHasPassed )
{
	int cSleeps = 0;
	Start( [&]( CJob &job ) {
		CSTime stStart;
		// Asked at 0, 10, 20 and 30 microseconds it sleeps, as 30 has reached the limit but not
		// passed it. At 40 it returns false at once, which makes four sleeps.
		while ( job.BYieldingSleepUnlessExpired( 10, stStart, 30 ) )
			cSleeps++;

		RTime32 rtNow = CRTime::RTime32TimeCur();
		EXPECT_FALSE( job.BYieldingSleepUnlessExpiredSeconds( 10, CRTime( rtNow - 6 ), 5 ) );
		EXPECT_TRUE( job.BYieldingSleepUnlessExpiredSeconds( 10, CRTime( rtNow - 5 ), 5 ) );
	} );
	for ( int i = 0; i < 5; i++ )
		Frame( 10 );
	EXPECT_EQ( cSleeps, 4 );
}

TEST_F( Jobs, YieldersRunOnceAPassAndWithinTheBudget )
{
	for ( char chJob : { 'a', 'b', 'c' } )
	{
		Start( [=, this]( CJob &job ) {
			for ( int i = 0; i < 2; i++ )
			{
				job.BYieldingYield();
				m_strLog += chJob;
			}
		} );
	}
	EXPECT_TRUE( m_jobMgr.BFrameFuncRunUntilCompleted( Budget() ) );
	EXPECT_EQ( m_strLog, "abc" );
	// Even a budget of 0 lets one job run, so the line moves on; b and c keep their turns for the
	// next pass.
	EXPECT_TRUE( m_jobMgr.BFrameFuncRunUntilCompleted( Budget( 0 ) ) );
	EXPECT_EQ( m_strLog, "abca" );
	EXPECT_FALSE( m_jobMgr.BFrameFuncRunUntilCompleted( Budget() ) );
	EXPECT_EQ( m_strLog, "abcabc" );
}

TEST_F( Jobs, AUsedTimeSliceYieldsToEverythingElse )
{
	Start( [&]( CJob &job ) {
		bool bYielded = true;
		Compute( 10000 );
		EXPECT_TRUE( job.BYieldingYieldIfTimeSliceUsed( &bYielded ) );
		EXPECT_FALSE( bYielded );
		// The slice is 10000 microseconds. The first call found it just reached and did not yield;
		// a little more time makes the next one yield.
		Compute( 1 );
		EXPECT_TRUE( job.BYieldingYieldIfTimeSliceUsed( &bYielded ) );
		EXPECT_TRUE( bYielded );
		m_strLog += "long";

		Compute( 50000 );
		job.BYieldingYield();
		EXPECT_EQ( job.GetStatusFlags(), 0u );
		Compute( 50001 );
		job.BYieldingYield();
		EXPECT_EQ( job.GetStatusFlags(), k_EJobStatusLongRunning );
	} );
	Start( [&]( CJob &job ) {
		// This job yields twice before it logs, yet comes before "long", which was started first
		// and has yielded once: a used-up slice puts a job behind the plain yielders.
		job.BYieldingYield();
		job.BYieldingYield();
		m_strLog += "short ";
	} );
	for ( int i = 0; i < 3; i++ )
		Frame();
	EXPECT_EQ( m_strLog, "short long" );
}

TEST_F( Jobs, EachWaitTimesOutJustAfterItsLimit )
{
	constexpr int64 k_cShort = 20000000, k_cLong = 6 * 3600 * 1000000ll;
	const struct
	{
		std::function< bool( CJob & ) > m_fnWait;
		const char *m_pchReason;
		int64 m_cLimit;
		uint32 m_unFlag;
	} rgCases[] = {
		{ BWaitForAnyMsg, "netmsg", k_cShort, k_EJobStatusMsgTimedOut },
		{ &CJob::BYieldingWaitForAsyncOps, "async ops", k_cShort, k_EJobStatusWaitTimedOut },
		{ []( CJob &job ) { return job.BYieldingWaitForGenericContext( NULL ); }, "generic context", k_cShort,
			k_EJobStatusWaitTimedOut },
		{ &CJob::BYieldingWaitForWorkItemCompletion, "work item", k_cLong, k_EJobStatusWaitTimedOut },
		{ &CJob::BYieldingWaitForIOCompletion, "iocp completion", k_cLong, k_EJobStatusWaitTimedOut },
	};
	for ( const auto &wait : rgCases )
	{
		SCOPED_TRACE( wait.m_pchReason );
		JobID_t jobID = Start( [&]( CJob &job ) {
			EXPECT_FALSE( wait.m_fnWait( job ) );
			EXPECT_EQ( job.GetStatusFlags(), wait.m_unFlag );
		} );
		EXPECT_STREQ( Job( jobID ).GetPauseReasonDescription(), wait.m_pchReason );
		// At exactly the limit the job still waits. One microsecond more ends the wait, and in
		// that same frame the job resumes with false and runs to its end.
		Frame( wait.m_cLimit );
		EXPECT_TRUE( m_jobMgr.BHasJob( jobID ) );
		Frame( 1 );
		EXPECT_FALSE( m_jobMgr.BHasJob( jobID ) );
	}
	EXPECT_EQ( m_jobMgr.GetStats().m_cJobsTimedOut, std::size( rgCases ) );
}

TEST_F( Jobs, ALimitIsThatOfThePresentWait )
{
	// A sleep outlasts the message wait before it, and a short limit follows a long one.
	CLambdaJob *pJob = new CLambdaJob( m_jobMgr, [&]( CJob &job ) {
		// Counted in microseconds from the start, the first message comes at 15000000, so the
		// sleep lasts until 34000000. The frame at 25000000 is past 20000000, where the first wait
		// would have timed out, and must not disturb the sleep. The second message comes at
		// 34000000, and the last wait then ends by its own limit of 1000 instead of the usual
		// 20000000.
		EXPECT_TRUE( BWaitForAnyMsg( job ) );
		EXPECT_TRUE( job.BYieldingSleepForTime( 19000000 ) );
		EXPECT_TRUE( BWaitForAnyMsg( job ) );
		pJob->SetPauseTimeout( 1000 );
		EXPECT_FALSE( BWaitForAnyMsg( job ) );
	} );
	pJob->StartJob();
	Frame( 15000000 );
	BRoute( PlainMsg( 900, pJob->GetJobID() ) );
	Frame( 10000000 );
	Frame( 9000000 );
	BRoute( PlainMsg( 900, pJob->GetJobID() ) );
	Frame( 1001 );
}

TEST_F( Jobs, AShortenedLimitCountsAtOnceWhenRecheckedAndElseWithinTenSeconds )
{
	JobID_t rgJobIDs[2];
	for ( JobID_t &jobID : rgJobIDs )
	{
		jobID = Start( []( CJob &job ) { EXPECT_FALSE( BWaitForAnyMsg( job ) ); } );
		// The wait has already begun with its usual limit, so the shorter one has no effect until
		// the job's time-out is looked at again.
		static_cast< CLambdaJob & >( Job( jobID ) ).SetPauseTimeout( 1 );
	}
	EXPECT_TRUE( m_jobMgr.BRecheckJobTimeout( rgJobIDs[0] ) );
	Frame( 2 );
	EXPECT_FALSE( m_jobMgr.BRecheckJobTimeout( rgJobIDs[0] ) );
	EXPECT_TRUE( m_jobMgr.BHasJob( rgJobIDs[1] ) );
	// Makes 10000000 microseconds in all. The second job must be gone now, or the fixture's
	// destructor finds it.
	Frame( 9999998 );
}

TEST_F( Jobs, ATimeOutIsNotPassedOnToAJobThatTheLateOneResumes )
{
	Result_t result;
	JobID_t jobIDLate = Start( [&]( CJob &job ) {
		EXPECT_FALSE( BWaitForAnyMsg( job ) );
		// StartWait runs first, being an argument, so its job is already waiting when the message
		// is routed. That job resumes on top of one that has just timed out and must still see its
		// own wait succeed.
		BRoute( PlainMsg( 900, StartWait( &result, BWaitForAnyMsg ) ) );
	} );
	Frame( 20000001 );
	EXPECT_FALSE( m_jobMgr.BHasJob( jobIDLate ) );
	EXPECT_EQ( result, true );
}

TEST_F( Jobs, CompletionsReachOnlyTheMatchingWait )
{
	JobID_t jobID = Start( [&]( CJob &job ) {
		uint32 unResult = 0, unStatus = 0;
		EXPECT_TRUE( job.BYieldingWaitForAsyncFileRead( &unResult, &unStatus ) );
		EXPECT_EQ( std::pair( unResult, unStatus ), std::pair( 1u, 2u ) );
		EXPECT_TRUE( job.BYieldingWaitForAsyncFileWrite( &unResult, &unStatus ) );
		EXPECT_EQ( std::pair( unResult, unStatus ), std::pair( 3u, 4u ) );
		EXPECT_TRUE( job.BYieldingWaitForAsyncOps() );
		EXPECT_TRUE( job.BYieldingWaitForIOCompletion() );
		EXPECT_FALSE( job.BYieldingWaitForWorkItemCompletion() );
		EXPECT_TRUE( job.BYieldingWaitForWorkItemCompletion() );
		EXPECT_TRUE( job.BYieldingWaitForGenericContext( &m_strLog ) );
	} );
	EXPECT_FALSE( m_jobMgr.BRouteAsyncFileWriteCompleted( jobID, 8, 9 ) );
	EXPECT_FALSE( m_jobMgr.BRouteWorkItemCompleted( jobID, false, false, true ) );
	EXPECT_FALSE( m_jobMgr.BRouteWorkItemCompleted( k_GIDNil, false, false, true ) );
	EXPECT_EQ( m_jobMgr.GetGenericContextForJob( Job( jobID ) ), nullptr );

	// The calls from here to the first work item resume the job at once, and it stands in its next
	// wait when they return. They must therefore keep the order of the waits above.
	EXPECT_TRUE( m_jobMgr.BRouteAsyncFileReadCompleted( jobID, 1, 2 ) );
	EXPECT_TRUE( m_jobMgr.BRouteAsyncFileWriteCompleted( jobID, 3, 4 ) );
	EXPECT_TRUE( m_jobMgr.BRouteAsyncOpsCompleted( jobID ) );
	EXPECT_TRUE( m_jobMgr.BRouteIOCPCompleted( jobID ) );
	EXPECT_TRUE( m_jobMgr.BRouteWorkItemCompleted( jobID, true, true, true ) );
	// With false as the last argument the job is not run within the call: it is left as a yielder
	// and resumes, with true, in the next frame.
	EXPECT_TRUE( m_jobMgr.BRouteWorkItemCompleted( jobID, false, true, false ) );
	EXPECT_EQ( Job( jobID ).GetPauseReason(), k_EJobPauseReasonYield );
	Frame();
	EXPECT_EQ( m_jobMgr.GetGenericContextForJob( jobID, NULL ), &m_strLog );
	EXPECT_TRUE( m_jobMgr.BRouteGenericDataToJob( jobID, false ) );

	CSpewCapture spew;
	EXPECT_FALSE( m_jobMgr.BRouteWorkItemCompleted( jobID, false, true, true ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "BRouteWorkItemCompleted called for a job that could not be found!" ) );
}

TEST_F( Jobs, ASharedResourceGoesToFewJobsAFrameOldestFirst )
{
	auto startFighter = [&]( char chName, bool bHighPriority ) {
		CSTime::UpdateServerTime( 1 );
		return Start( [=, this]( CJob &job ) {
			EXPECT_TRUE( job.BYieldingWaitForSharedResource( bHighPriority ) );
			m_strLog += chName;
		} );
	};
	JobID_t jobIDPromoted = startFighter( 'P', false );
	for ( char chName : { 'x', 'y', 'z' } )
		startFighter( chName, false );
	for ( char chName = 'A'; chName <= 'L'; chName++ )
		startFighter( chName, true );
	// P began before A to L, so once promoted it goes ahead of them: its age counts, not the
	// moment of its promotion.
	EXPECT_TRUE( m_jobMgr.BPromoteFightingJob( jobIDPromoted ) );
	EXPECT_FALSE( m_jobMgr.BPromoteFightingJob( jobIDPromoted ) );

	// Of the 13 high-priority jobs, ten are served in the first frame. The second serves the other
	// three but only two of low priority, which leaves z for the third.
	for ( const char *pchExpected : { "PABCDEFGHI", "JKLxy", "z" } )
	{
		Frame();
		EXPECT_EQ( std::exchange( m_strLog, "" ), pchExpected );
	}
}

TEST_F( Jobs, APausedJobsCallStackLeadsIntoItsOwnCode )
{
	static void *s_pvCallerOfRun;
	static bool s_bFound;
	s_bFound = false;
	JobID_t jobID = Start( []( CJob &job ) {
		// An address in the code that called this function. Finding it in the trace below shows
		// that the trace leads from the pause back through the job's own frames.
		s_pvCallerOfRun = __builtin_return_address( 0 );
		EXPECT_TRUE( job.BYieldingYield() );
	} );
	Job( jobID ).RunOnJobStack( [] {
		void *rgpvFrames[32];
		s_bFound = std::count( rgpvFrames, rgpvFrames + backtrace( rgpvFrames, 32 ), s_pvCallerOfRun ) > 0;
	} );
	EXPECT_TRUE( s_bFound );
	Frame();
}

TEST_F( Jobs, TheProfilerSeesTheOutermostJob )
{
	static const char s_rgchOuter[] = "outer";
	TavokZProf::CZProfile *pProfile = GetOrCreateThreadZProfile();
	g_ZProfProfilesRunningCount = pProfile->m_cEnabled = 1;
	// The inner job has another name, so a node of its own would show here as a different address.
	Start( [&]( CJob & ) { Start( [&]( CJob & ) { EXPECT_EQ( pProfile->m_pCurrentNode->GetNameAddress(), s_rgchOuter ); } ); },
		s_rgchOuter );
	EXPECT_EQ( pProfile->m_pCurrentNode, pProfile->m_pRoot );
	g_ZProfProfilesRunningCount = pProfile->m_cEnabled = 0;
}
