#pragma once

#include "common/jobs/jobmgr.h"
#include "tests/support/mainloop.h"

// A job whose work is a lambda. What that captures by value is the job's, so it is freed with a deleted job too.
class CLambdaJob : public CJob
{
public:
	using Run_t = std::function< void( CJob &job ) >;

	CLambdaJob( CJobMgr &jobMgr, Run_t fnRun, const char *pchName = "CLambdaJob" )
		: CJob( jobMgr, pchName ), m_fnRun( std::move( fnRun ) )
	{}

	// In place of the limit of every wait; 0 for the usual ones.
	void SetPauseTimeout( uint64 cMicroSeconds ) { m_cMicroSecTimeout = cMicroSeconds; }
	uint64 GetPauseTimeoutMicroSec( EJobPauseReason ePauseReason ) override;

private:
	bool BYieldingRunJob( void * ) override;

	Run_t m_fnRun;
	uint64 m_cMicroSecTimeout = 0;
};

// The main loop with a job manager in it.
//
//	CJobLoop loop;
//	ASSERT_TRUE( loop.BRunJob( [&]( CJob &job ) { EXPECT_TRUE( job.BYieldingYield() ); } ) );
class CJobLoop : public CMainLoop
{
public:
	CJobLoop();

	CJobMgr &GetJobMgr() { return m_JobMgr; }

	// Runs the job until it first waits.
	JobID_t StartJob( CLambdaJob::Run_t fnRun, const char *pchName = "CLambdaJob" );

	// Steps until the job has ended. False when the loop's limit came first.
	bool BRunUntilEnded( JobID_t jobID );
	bool BRunJob( CLambdaJob::Run_t fnRun ) { return BRunUntilEnded( StartJob( std::move( fnRun ) ) ); }

private:
	CJobMgr m_JobMgr;
};
