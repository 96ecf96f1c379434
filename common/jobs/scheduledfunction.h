#pragma once

// One-shot timers in server time. Main-loop thread only.
//
//	CScheduledFunction< CThing > m_ScheduledFlush{ this, &CThing::Flush };
//	...
//	m_ScheduledFlush.Schedule( 500000 );

#include "common/jobs/framefunction.h"
#include "core1/utllinkedlist.h"

// Runs once, in the first frame whose server time has reached the due time. It is idle again by then, so Run may
// schedule it anew, or destroy it. One that is destroyed while scheduled never runs.
class CBaseScheduledFunction
{
public:
	CBaseScheduledFunction() = default;
	virtual ~CBaseScheduledFunction() { Cancel(); }
	CBaseScheduledFunction( const CBaseScheduledFunction & ) = delete;
	CBaseScheduledFunction &operator=( const CBaseScheduledFunction & ) = delete;

	virtual void Run() = 0;

	// Replaces an earlier due time. With 0 it may still run in this frame, but never inside this call.
	// Functions that are due at the same time run in no particular order.
	void Schedule( int64 nMicroSeconds );
	void Cancel();

	bool BIsScheduled() const { return m_iScheduledItem != k_iNotScheduled; }
	CSTime GetTimeDue() const { return m_STimeDue; }  // 0 after Cancel

private:
	friend class CScheduledFunctionMgr;

	static constexpr int k_iNotScheduled = -1;

	int m_iScheduledItem = k_iNotScheduled;  // its entry in the manager's list
	CSTime m_STimeDue;
};

// A member of T that calls one of T's functions.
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

// Keeps the scheduled functions of the process in the order of their due times. Whoever runs the main loop
// registers its frame function.
class CScheduledFunctionMgr
{
public:
	CBaseFrameFunction *GetFrameFunction() { return &m_FrameFunction; }

	// Runs what is due, also what becomes due by that. True when the budget stopped it.
	bool BFrameFuncRun( const CCycleTimer &budget );

	void Validate( CValidator &validator, const char *pchName );

private:
	friend class CBaseScheduledFunction;
	friend CScheduledFunctionMgr &GScheduledFunctionMgr();

	// Nobody searches the queue for the item of a function that was cancelled or moved. It stays until its time
	// comes, and is then known as stale by a list entry that is gone or has another due time.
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

// Lives from the first call until the process ends. Functions may outlive it; they are idle from then on.
CScheduledFunctionMgr &GScheduledFunctionMgr();
