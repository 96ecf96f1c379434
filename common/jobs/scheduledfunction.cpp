/*
 * Runs one-shot timers from the main loop's frames. The manager keeps a list of the scheduled
 * timers and a heap of due times whose items refer to list entries. Schedule adds to both, while
 * Cancel takes the timer out of the list only. So the list decides what is live, and the heap what
 * is looked at next. BFrameFuncRun pops the due items and runs a timer only if its list entry and
 * due time still match.
 */
#include "common/jobs/scheduledfunction.h"

#include "core1/validate.h"
#include "core1/zprofscope.h"

#include <algorithm>

// Needs no constructor or destructor call, so timers can read it at any point of the process exit.
static constinit bool s_bMgrDestroyed = false;

void CBaseScheduledFunction::Schedule( int64 nMicroSeconds )
{
	Assert( nMicroSeconds >= 0 );
	// ScheduleFunction overwrites m_iScheduledItem, so the old list entry must be freed first.
	// Otherwise the list would keep a pointer that no Cancel can remove.
	Cancel();

	// The queue's times are unsigned, so a time before the origin would be in the far future.
	m_STimeDue.SetToServerTimePlus( std::max( nMicroSeconds, -int64( CSTime::LServerTimeCur() ) ) );
	if ( !s_bMgrDestroyed )
		GScheduledFunctionMgr().ScheduleFunction( this );
}

void CBaseScheduledFunction::Cancel()
{
	if ( BIsScheduled() )
		GScheduledFunctionMgr().UnscheduleFunction( this );
	m_STimeDue = CSTime( 0 );
}

CScheduledFunctionMgr &GScheduledFunctionMgr()
{
	static CScheduledFunctionMgr s_mgr;
	return s_mgr;
}

CScheduledFunctionMgr::CScheduledFunctionMgr()
	: m_FrameFunction(
		  "CScheduledFunctionMgr::BFrameFuncRun", k_EFrameTypeRunUntilCompleted, this, &CScheduledFunctionMgr::BFrameFuncRun )
{}

CScheduledFunctionMgr::~CScheduledFunctionMgr()
{
	// A timer that is destroyed later calls Cancel, which must then find it unscheduled and leave
	// the destroyed manager alone.
	for ( CBaseScheduledFunction *pBaseScheduledFunction : m_ListScheduledFunctions )
		pBaseScheduledFunction->m_iScheduledItem = CBaseScheduledFunction::k_iNotScheduled;
	s_bMgrDestroyed = true;
}

void CScheduledFunctionMgr::ScheduleFunction( CBaseScheduledFunction *pBaseScheduledFunction )
{
	pBaseScheduledFunction->m_iScheduledItem = m_ListScheduledFunctions.AddToTail( pBaseScheduledFunction );

	ScheduledItem_t scheduledItem = { uint64( pBaseScheduledFunction->m_STimeDue.LTime() ),
		pBaseScheduledFunction->m_iScheduledItem };
	Assert( scheduledItem.m_ulTime );
	m_QueueScheduledItems.Insert( scheduledItem );
	CheckThatFramesRun();
}

void CScheduledFunctionMgr::UnscheduleFunction( CBaseScheduledFunction *pBaseScheduledFunction )
{
	m_ListScheduledFunctions.Free( pBaseScheduledFunction->m_iScheduledItem );
	pBaseScheduledFunction->m_iScheduledItem = CBaseScheduledFunction::k_iNotScheduled;
}

void CScheduledFunctionMgr::CheckThatFramesRun()
{
	if ( m_STimeFirstScheduled.LTime() == 0 )
		m_STimeFirstScheduled.SetToServerTime();

	AssertMsg( m_bFrameFuncHasRun || m_STimeFirstScheduled.GetMicroSecsPassed() <= 0,
		"Relying on scheduled functions in a dll that doesn't run the scheduled function managers frame loop?" );
}

bool CScheduledFunctionMgr::BFrameFuncRun( const CCycleTimer &budget )
{
	ZPROF_SCOPE( "CScheduledFunctionMgr::BFrameFuncRun", ServerMain );
	m_bFrameFuncHasRun = true;

	uint64 ulNow = CSTime::LServerTimeCur();
	while ( m_QueueScheduledItems.BHasItemDue( ulNow ) )
	{
		RunUnlessStale( m_QueueScheduledItems.PopEarliest() );
		if ( budget.BBudgetExhausted() )
			return true;
	}
	return false;
}

void CScheduledFunctionMgr::RunUnlessStale( const ScheduledItem_t &scheduledItem )
{
	if ( !m_ListScheduledFunctions.IsValidIndex( scheduledItem.m_iScheduledFunction ) )
		return;

	CBaseScheduledFunction *pBaseScheduledFunction = m_ListScheduledFunctions[scheduledItem.m_iScheduledFunction];
	// If a timer due at 500 is moved to 800, the item for 500 finds 800 here and is dropped.
	if ( uint64( pBaseScheduledFunction->m_STimeDue.LTime() ) != scheduledItem.m_ulTime )
		return;

	Assert( pBaseScheduledFunction->m_iScheduledItem == scheduledItem.m_iScheduledFunction );
	// Comes before Run, because Run may schedule the timer again, which needs a new entry, or
	// destroy it, after which nothing may touch it.
	UnscheduleFunction( pBaseScheduledFunction );

	ZPROF_SCOPE( "pBaseScheduledFunction->Run()", ServerMain );
	pBaseScheduledFunction->Run();
}

DEFINE_VALIDATE( CScheduledFunctionMgr, m_QueueScheduledItems, m_ListScheduledFunctions )

// Starts at the end of the heap and moves up until the parent is earlier than the item.
void CScheduledFunctionMgr::CScheduleQueue::Insert( ScheduledItem_t item )
{
	int iHole = m_heap.AddToTail( item );
	// Adding 3 to the times 2, 5, 4: index 3 has parent 1, so 5 moves down; index 1 has parent 0,
	// and 2 stops the climb. The heap is then 2, 3, 4, 5.
	while ( iHole > 0 )
	{
		int iParent = ( iHole - 1 ) / 2;
		if ( m_heap[iParent].m_ulTime < item.m_ulTime )
			break;
		m_heap[iHole] = m_heap[iParent];
		iHole = iParent;
	}
	m_heap[iHole] = item;
}

// Moves the last item to the root, and from there down until no child is earlier.
CScheduledFunctionMgr::ScheduledItem_t CScheduledFunctionMgr::CScheduleQueue::PopEarliest()
{
	ScheduledItem_t earliest = m_heap[0];
	m_heap.FastRemove( 0 );

	for ( int iItem = 0, iChild = 1; iChild < m_heap.Count(); iItem = iChild, iChild = 2 * iItem + 1 )
	{
		// Takes the earlier child, so that after the swap it is above its sibling as well.
		if ( iChild + 1 < m_heap.Count() && m_heap[iChild + 1].m_ulTime < m_heap[iChild].m_ulTime )
			iChild++;
		if ( m_heap[iItem].m_ulTime <= m_heap[iChild].m_ulTime )
			break;
		std::swap( m_heap[iItem], m_heap[iChild] );
	}
	return earliest;
}

void CScheduledFunctionMgr::CScheduleQueue::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CScheduleQueue", this, pchName );
	ValidateOwned( m_heap );
}
