/*
 * Turns functors into jobs, singly or as a group with a limit. Dispatch starts a job or, at the
 * limit, parks the functor; the destructor of a group's job starts the next parked one and wakes
 * the job in WaitForAll once none is active. The counts and the list live in a reference-counted
 * block, which outlives the CJobFuncs object while jobs of the group exist.
 */
#include "common/jobs/jobfuncs.h"

#include "common/jobs/jobmgr.h"

#include <tuple>

// Calls a functor, whose reference it owns.
class CFunctorJob : public CJob
{
public:
	CFunctorJob( CJobMgr &jobMgr, CFunctor *pFunctor, const char *pchName ) : CJob( jobMgr, pchName ), m_pFunctor( pFunctor ) {}

protected:
	~CFunctorJob() override { m_pFunctor->Release(); }

	bool BYieldingRunJob( void * ) override
	{
		( *m_pFunctor )();
		return true;
	}

private:
	CFunctor *m_pFunctor;
};

void StartFunctorJob( CJobMgr &jobMgr, CFunctor *pFunctor, const char *pchName )
{
	( new CFunctorJob( jobMgr, pFunctor, pchName ) )->StartJob();
}

struct CJobFuncs::JobFuncsData_t : CRefCount
{
	int m_cActiveJobs = 0;
	int m_cMaxActiveJobs = 0;
	CUtlLinkedList< CFunctor * > m_listWaiting;
	JobID_t m_JobIDWaiting = k_GIDNil;  // the job in WaitForAll
};

// Counts as active in its group while it exists. So if it is deleted before its end, WaitForAll still returns.
class CJobFuncs::CJobFuncsDispatchJob final : public CFunctorJob
{
public:
	static void Start( CJobMgr &jobMgr, CFunctor *pFunctor, JobFuncsData_t *pJobFuncsData )
	{
		( new CJobFuncsDispatchJob( jobMgr, pFunctor, pJobFuncsData ) )->StartJobDelayed();
	}

private:
	CJobFuncsDispatchJob( CJobMgr &jobMgr, CFunctor *pFunctor, JobFuncsData_t *pJobFuncsData )
		: CFunctorJob( jobMgr, pFunctor, "CJobFuncsDispatchJob" ), m_pJobFuncsData( pJobFuncsData )
	{
		m_pJobFuncsData->AddRef();
		m_pJobFuncsData->m_cActiveJobs++;
	}

	~CJobFuncsDispatchJob() override
	{
		Assert( m_pJobFuncsData->m_cActiveJobs );
		m_pJobFuncsData->m_cActiveJobs--;
		// This must come before the test for zero. With a limit of 1 and one parked functor, the
		// count goes from 1 to 0 and back to 1 in the new job's constructor, so WaitForAll is not
		// woken early.
		if ( !m_pJobFuncsData->m_listWaiting.IsEmpty() )
			Start( *GetJobMgr(), m_pJobFuncsData->m_listWaiting.PopHead(), m_pJobFuncsData );
		if ( m_pJobFuncsData->m_cActiveJobs == 0 )
			GetJobMgr()->BRouteWorkItemCompleted( m_pJobFuncsData->m_JobIDWaiting, false, false, false );
		m_pJobFuncsData->Release();
	}

	JobFuncsData_t *m_pJobFuncsData;
};

CJobFuncs::CJobFuncs( int cMaxActiveJobs ) : m_pJobFuncsData( new JobFuncsData_t )
{
	m_pJobFuncsData->m_cMaxActiveJobs = cMaxActiveJobs;
}

CJobFuncs::~CJobFuncs()
{
	// Jobs still active share this list, so emptying it also keeps their destructors from starting
	// more.
	while ( !m_pJobFuncsData->m_listWaiting.IsEmpty() )
		m_pJobFuncsData->m_listWaiting.PopHead()->Release();
	m_pJobFuncsData->Release();
}

void CJobFuncs::Dispatch( CFunctor *pFunctor )
{
	JobFuncsData_t &data = *m_pJobFuncsData;
	// Jobs count from their creation, not from their first run. With a limit of 2, a third call
	// parks its functor even if the first two have not begun.
	if ( data.m_cMaxActiveJobs > 0 && data.m_cActiveJobs >= data.m_cMaxActiveJobs )
		data.m_listWaiting.AddToTail( pFunctor );
	else
		CJobFuncsDispatchJob::Start( *GJobCur().GetJobMgr(), pFunctor, &data );
}

void CJobFuncs::WaitForAll()
{
	m_pJobFuncsData->m_JobIDWaiting = GJobCur().GetJobID();
	while ( m_pJobFuncsData->m_cActiveJobs > 0 )
		std::ignore = GJobCur().BYieldingWaitForWorkItemCompletion();  // after a timeout, wait again
	m_pJobFuncsData->m_JobIDWaiting = k_GIDNil;
}
