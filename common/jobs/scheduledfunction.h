#pragma once

// Timers that call a method once after a delay. Use them only on the main loop's thread.
//
//	CScheduledFunction< CThing > m_ScheduledFlush{ this, &CThing::Flush };
//	...
//	m_ScheduledFlush.Schedule( 500000 );

#include "common/jobs/framefunction.h"
#include "public/core1/utllinkedlist.h"

// A timer. It runs once, in the first frame in which the server time has reached the due time. Run may schedule the timer again,
// or destroy it. A timer that is destroyed before it is due never runs.
class CBaseScheduledFunction
{
public:
	CBaseScheduledFunction() = default;
	virtual ~CBaseScheduledFunction() { Cancel(); }
	CBaseScheduledFunction( const CBaseScheduledFunction & ) = delete;
	CBaseScheduledFunction &operator=( const CBaseScheduledFunction & ) = delete;

	virtual void Run() = 0;

	// Starts the timer, or changes its due time. With 0, it may run in the same frame, but not during this call. Timers that are
	// due at the same time run in any order.
	void Schedule( int64 nMicroSeconds );
	void Cancel();

	bool BIsScheduled() const { return m_iScheduledItem != k_iNotScheduled; }
	CSTime GetTimeDue() const { return m_STimeDue; }  // 0 after Cancel

private:
	friend class CScheduledFunctionMgr;

	static constexpr int k_iNotScheduled = -1;

	int m_iScheduledItem = k_iNotScheduled;  // the index in the manager's list
	CSTime m_STimeDue;
};

// A timer that calls a method of T. It is usually a member of T.
template < class T >
class CScheduledFunction : public CBaseScheduledFunction
{
public:
	using Func_t = void ( T::* )();

	CScheduledFunction( T *pObj, Func_t func ) : m_pObj( pObj ), m_Func( func ) {}

	void Run() override
	{
		if ( m_pObj && m_Func )
			( m_pObj->*m_Func )();
	}

private:
	T *m_pObj;
	Func_t m_Func;
};

// Runs all timers of the process. The main loop registers its frame function.
class CScheduledFunctionMgr
{
public:
	CBaseFrameFunction *GetFrameFunction() { return &m_FrameFunction; }

	// Runs all timers that are due, and those that they schedule for now. Returns true if the budget ran out before.
	bool BFrameFuncRun( const CCycleTimer &budget );

	void Validate( CValidator &validator, const char *pchName );

private:
	friend class CBaseScheduledFunction;
	friend CScheduledFunctionMgr &GScheduledFunctionMgr();

	// When a timer is cancelled or changed, its old item stays in the queue, because searching for it would be slow. At its time,
	// the item is ignored, because the timer is no longer in the list or has another due time.
	struct ScheduledItem_t
	{
		uint64 m_ulTime;
		int m_iScheduledFunction;
	};

	// A binary heap with the earliest item at its root.
	class CScheduleQueue
	{
	public:
		bool BHasItemDue( uint64 ulNow ) const { return !m_heap.IsEmpty() && m_heap[0].m_ulTime <= ulNow; }
		void Insert( ScheduledItem_t item );
		ScheduledItem_t PopEarliest();
		void Validate( CValidator &validator, const char *pchName );

	private:
		CUtlVector< ScheduledItem_t > m_heap;
	};

	CScheduledFunctionMgr();
	~CScheduledFunctionMgr();

	void ScheduleFunction( CBaseScheduledFunction *pBaseScheduledFunction );
	void UnscheduleFunction( CBaseScheduledFunction *pBaseScheduledFunction );
	void RunUnlessStale( const ScheduledItem_t &scheduledItem );
	void CheckThatFramesRun();

	CFrameFunction< CScheduledFunctionMgr > m_FrameFunction;
	bool m_bFrameFuncHasRun = false;
	CSTime m_STimeFirstScheduled{ 0 };
	CScheduleQueue m_QueueScheduledItems;
	CUtlLinkedList< CBaseScheduledFunction * > m_ListScheduledFunctions;
};

// Created on the first call. Timers may outlive it at the end of the process, but then never run.
CScheduledFunctionMgr &GScheduledFunctionMgr();
