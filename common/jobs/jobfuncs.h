#pragma once

// Runs functions as jobs, without a class for each. Such a function may wait like any job, with GJobCur().
// Nothing in the product calls this unit.

#include "common/jobs/job.h"

// Runs the functor as a job at once, until it first waits. Takes over the caller's reference.
void StartFunctorJob( CJobMgr &jobMgr, CFunctor *pFunctor, const char *pchName );

// Runs a group of functors, each as its own job, so that another job can wait for all of them. Make it a member of that job:
//
//	for ( const CUtlString &strFile : vecFiles )
//		m_jobFuncs.Dispatch( CreateFunctor( YieldingUploadFile, strFile ) );
//	m_jobFuncs.WaitForAll();
class CJobFuncs
{
public:
	// cMaxActiveJobs is the largest number that runs at the same time, or 0 for no limit.
	explicit CJobFuncs( int cMaxActiveJobs );
	CJobFuncs( const CJobFuncs & ) = delete;
	CJobFuncs &operator=( const CJobFuncs & ) = delete;

	// Functors that have started go on. The others never run, and are released.
	~CJobFuncs();

	// Call this from a job. Takes over the caller's reference. The functors start in the order of these calls, and not before the
	// job manager's next pass.
	void Dispatch( CFunctor *pFunctor );

	// Pauses the running job until all functors have returned, without a time limit. Only one job at a time may wait.
	void WaitForAll();

private:
	class CJobFuncsDispatchJob;
	struct JobFuncsData_t;

	JobFuncsData_t *m_pJobFuncsData;  // shared with the group's jobs
};
