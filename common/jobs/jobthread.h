#pragma once

// Lets a job, or a helper that any job may call, have a blocking step done by another thread:
//
//	if ( !BYieldingRunOnThread( [this] { return BWriteReport( m_strPath ); } ) )
//		return false;

#include "common/jobs/joblocal.h"

// Runs a function on a thread of the job manager's pool while the running job waits, and returns its result. Returns false
// without running it if no thread is free within the job's time limit for work items; once it has begun, it may take as long
// as it needs. The function may use the job's members, but nothing on the job's stack, which includes a CJobLocal.
template < class TFunc >
[[nodiscard]] bool BYieldingRunOnThread( TFunc fnStep )
{
	struct CStep final : CFunctor
	{
		explicit CStep( TFunc fn ) : m_fn( std::move( fn ) ) {}
		void operator()() override { m_bSucceeded = m_fn(); }

		TFunc m_fn;
		bool m_bSucceeded = false;
	};

	// Ignore the result of the wait: it also fails if the time limit passes while the function runs. Even then the function has
	// run to its end, and its own result is returned.
	CStep *pStep = new CStep( std::move( fnStep ) );
	CJobLocal< CRefPtr< CStep > > pHeld( pStep );
	std::ignore = GJobCur().BYieldingCallThreadFunctor( pStep );
	return pStep->m_bSucceeded;
}
