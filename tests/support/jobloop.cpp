/*
 * Runs lambdas as jobs within the main loop. A started job is known by its id alone, and has ended
 * once the manager no longer has that id.
 */
#include "tests/support/jobloop.h"

#include "common/ids/gid.h"

uint64 CLambdaJob::GetPauseTimeoutMicroSec( EJobPauseReason ePauseReason )
{
	return m_cMicroSecTimeout ? m_cMicroSecTimeout : CJob::GetPauseTimeoutMicroSec( ePauseReason );
}

bool CLambdaJob::BYieldingRunJob( void * )
{
	m_fnRun( *this );
	return true;
}

CJobLoop::CJobLoop()
{
	InitGIDSystem( 0 );
	m_JobMgr.RegisterFrameFunctions( *GetFrameFunctionMgr() );
}

JobID_t CJobLoop::StartJob( CLambdaJob::Run_t fnRun, const char *pchName )
{
	CJob *pJob = new CLambdaJob( m_JobMgr, std::move( fnRun ), pchName );
	// Taken before the start, because a job that never waits may already be deleted when StartJob
	// returns.
	JobID_t jobID = pJob->GetJobID();
	pJob->StartJob();
	return jobID;
}

bool CJobLoop::BRunUntilEnded( JobID_t jobID )
{
	return BRunUntil( [&] { return !m_JobMgr.BHasJob( jobID ); } );
}
