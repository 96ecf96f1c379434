#include "common/jobs/workthreadpool.h"
#include "core1/zprofscope.h"

namespace
{
constexpr uint32 k_cMillisecondsIdleWait = 50;
constexpr uint32 k_cMillisecondsBetweenPolls = 2;
constexpr int k_cPollsBeforeIdle = 3;
}  // namespace

CWorkThread::CWorkThread( CWorkThreadPool *pThreadPool, const char *pszName ) : m_pThreadPool( pThreadPool )
{
	SetName( pszName );
}

int CWorkThread::Run()
{
	CWorkThreadPool &pool = *m_pThreadPool;
	pool.m_cThreadsRunning++;
	OnStart();

	// A thread that counts as active is not woken for new items. So after it stops counting as active, it must check the queue
	// again.
	while ( !m_bExitRequested )
	{
		if ( pool.GetWorkItemsToProcessCount() > 0 )
		{
			WorkUntilIdle();
			continue;
		}
		ZPROF_SCOPE( "CWorkThread -- Sleep", Sleeping );
		pool.m_EventNewWorkItem.Wait( k_cMillisecondsIdleWait );
	}

	// Wakes the next sleeping thread, which must exit too.
	pool.m_EventNewWorkItem.Set();
	m_bFinished = true;
	pool.m_cThreadsRunning--;
	return 0;
}

void CWorkThread::WorkUntilIdle()
{
	m_pThreadPool->m_cActiveThreads++;
	DrainQueue();
	for ( int iPoll = 0; iPoll < k_cPollsBeforeIdle && m_pThreadPool->m_bPollForWork && !m_bExitRequested; iPoll++ )
	{
		{
			ZPROF_SCOPE( "CWorkThread -- Sleep", Sleeping );
			ThreadSleep( k_cMillisecondsBetweenPolls );
		}
		DrainQueue();
	}
	m_pThreadPool->m_cActiveThreads--;
}

void CWorkThread::DrainQueue()
{
	CWorkThreadPool &pool = *m_pThreadPool;
	CWorkItem *pWorkItem;
	while ( !m_bExitRequested && pool.m_WorkItemsToProcess.PopItem( &pWorkItem ) )
	{
		// However often the event was set, it wakes only one thread. So each thread wakes the next one.
		if ( pool.GetWorkItemsToProcessCount() > 0 && pool.m_cActiveThreads < int( pool.m_cThreadsRunning ) )
			pool.m_EventNewWorkItem.Set();

		Process( pWorkItem );
		if ( !pWorkItem->m_bResubmit || !pool.BResubmit( pWorkItem ) )
			pool.OnWorkItemCompleted( pWorkItem );
	}
}

void CWorkThread::Process( CWorkItem *pWorkItem )
{
	CWorkThreadPool &pool = *m_pThreadPool;
	pool.m_StatWaitTime.Update( std::max< int64 >( pWorkItem->m_stCreated.GetMicroSecsPassed(), 0 ) );
	if ( !pWorkItem->BBeginRun() )
		return;

	ZPROF_SCOPE( pWorkItem->GetThreadProcessName(), ThreadWorkItem );
	CCycleTimer timer;
	timer.MarkStart();
	bool bSucceeded = pWorkItem->ThreadProcess( this );
	pWorkItem->EndRun();
	timer.MarkEnd();

	pWorkItem->m_ulCyclesThreadProcess = timer.GetElapsedCycles();
	pool.m_StatExecutionTime.Update( timer.GetElapsedMicroSeconds() );
	if ( bSucceeded )
		pool.m_cWorkItemsSucceeded++;
	else if ( pWorkItem->m_bResubmit )
		pool.m_cWorkItemsResubmitted++;
	else
		pool.m_cWorkItemsFailed++;
}

void CWorkThread::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CWorkThread", this, pchName );
}
