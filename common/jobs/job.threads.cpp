// Runs work of a job on other threads. The rule for all of it: while a thread runs the job's work item, the job neither continues
// nor is destroyed.

#include "common/jobs/job.h"

#include "common/jobs/job.switch.h"

namespace
{
constexpr uint32 k_cMilliSecBlockingStep = 25;

// The generic contexts 0 and 1 are marks; any other is an object.
constexpr uintptr_t k_unLastMarkContext = 1;

class CJobThreadFuncWorkItem final : public CNamedWorkItem< "CJobThreadFuncWorkItem" >
{
public:
	// Takes over the functor's reference.
	CJobThreadFuncWorkItem( JobID_t jobID, CFunctor *pFunctor ) : CNamedWorkItem( jobID ), m_pFunctor( pFunctor ) {}
	~CJobThreadFuncWorkItem() override { m_pFunctor->Release(); }

	bool ThreadProcess( CWorkThread * ) override
	{
		( *m_pFunctor )();
		return true;
	}

private:
	CFunctor *m_pFunctor;
};
}  // namespace

bool CJob::BYieldingCallThreadFunc( void ( CJob::*pFunc )(), CWorkThreadPool *pPool )
{
	return BYieldingCallThreadFunctor( CreateFunctor( pFunc, this ), pPool );
}

bool CJob::BYieldingCallThreadFunctor( CFunctor *pFunctor, CWorkThreadPool *pPool )
{
	AssertNotOnJobStack( pFunctor );
	return BYieldingRunWorkItem( new CJobThreadFuncWorkItem( GetJobID(), pFunctor ), pPool );
}

bool CJob::BYieldingQueueAndWaitForWorkItem( CWorkItem *pItem, CWorkThreadPool *pPool )
{
	AssertNotOnJobStack( pItem );
	if ( pItem->GetJobID() == k_GIDNil )
		pItem->SetJobID( GetJobID() );
	Assert( pItem->GetJobID() == GetJobID() );

	pItem->AddRef();
	return BYieldingRunWorkItem( pItem, pPool );
}

bool CJob::BYieldingRunWorkItem( CWorkItem *pItem, CWorkThreadPool *pPool )
{
	Assert( this == g_pJobCur );
	Assert( m_pWaitingOnWorkItem == NULL );

	m_pWaitingOnWorkItem = pItem;
	bool bQueued = pPool ? pPool->AddWorkItem( pItem ) : m_pJobMgr->QueueWorkItem( pItem );
	bool bSucceeded = bQueued && BYieldingWaitForDispatch( pItem );
	std::exchange( m_pWaitingOnWorkItem, nullptr )->Release();
	return bSucceeded;
}

bool CJob::BYieldingWaitForDispatch( CWorkItem *pItem )
{
	if ( m_pJobMgr->PauseJob( *this, k_EJobPauseReasonWorkItem ) && pItem->BDispatched() )
		return !pItem->BFailed() && !( m_unFlags & k_EOptionWorkItemFailed );

	// The wait has timed out. No thread starts the item any more. If a thread has started it already, it wakes the job at the
	// end.
	if ( pItem->BIsQueued() )
		pItem->Expire();
	while ( pItem->BIsRunning() )
		m_pJobMgr->PauseJob( *this, k_EJobPauseReasonWorkItem );
	pItem->m_bAbandoned = true;
	return false;
}

void CJob::WaitForThreadFuncWorkItemBlocking()
{
	AssertMsg( uintptr_t( m_pvGenericContext ) <= k_unLastMarkContext,
		"CJob::WaitForThreadFuncWorkItemBlocking job %s will leak generic heap object", GetName() );

	CWorkItem *pItem = std::exchange( m_pWaitingOnWorkItem, nullptr );
	if ( !pItem )
		return;
	AssertMsg( m_ePauseReason == k_EJobPauseReasonWorkItem || m_ePauseReason == k_EJobPauseReasonYield,
		"CJob::WaitForThreadFuncWorkItemBlocking job %s has unexpected work item state", GetName() );

	if ( pItem->BIsQueued() )
		pItem->Expire();
	while ( pItem->BIsRunning() )
		ThreadSleep( k_cMilliSecBlockingStep );
	pItem->m_bAbandoned = true;
	pItem->Release();
}
