#pragma once

// Jobs without a class of their own. Their functors may wait like any job, through GJobCur().

#include "common/jobs/job.h"

// Runs the functor as a job, at once. Takes over the caller's reference.
void StartFunctorJob( CJobMgr &jobMgr, CFunctor *pFunctor, const char *pchName );

// A group of functors that run side by side, each as a job, for a job that then waits for them all. Make it a
// member of that job.
//
//	for ( const CUtlString &strFile : vecFiles )
//		m_jobFuncs.Dispatch( CreateFunctor( YieldingUploadFile, strFile ) );
//	m_jobFuncs.WaitForAll();
class CJobFuncs
{
public:
	// At most that many at a time; 0 for no limit.
	explicit CJobFuncs( int cMaxActiveJobs );
	CJobFuncs( const CJobFuncs & ) = delete;
	CJobFuncs &operator=( const CJobFuncs & ) = delete;

	// Functors that have their job go on; those that still wait for one are released.
	~CJobFuncs();

	// From a job. Takes over the reference. Functors start in the order of these calls, the first in the manager's
	// next pass.
	void Dispatch( CFunctor *pFunctor );

	// Pauses the running job until the last functor has returned, however long that takes. One job at a time.
	void WaitForAll();

private:
	class CJobFuncsDispatchJob;
	struct JobFuncsData_t;

	JobFuncsData_t *m_pJobFuncsData;  // shared with the group's jobs
};
