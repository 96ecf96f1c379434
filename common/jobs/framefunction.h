#pragma once

// Frame functions are how periodic work gets time on the main loop. Main-loop thread only.
//
//	CFrameFunction< CThing > m_FrameFunction{ "CThing::BFrameFuncRun", k_EFrameTypeRunOnce, this, &CThing::BFrameFuncRun };
//	...
//	pFrameFunctionMgr->Register( &m_FrameFunction );

#include "core1/utlvector.h"
#include "public/servertime.h"

class CFrameFunctionMgr;

enum EFrameType : int
{
	k_EFrameTypeRunOnce = 0,                  // once a frame
	k_EFrameTypeRunUntilCompleted = 1,        // again and again, while one of them has work left and the frame lasts
	k_EFrameTypeRunUntilCompletedLowPri = 2,  // the same, but only when those of the kind before have nothing left
	k_EFrameTypeMax = 3,
};

inline constexpr uint64 k_cMicroSecFrameFunctionBudget = 5000;
inline constexpr uint64 k_cMicroSecFrameBudget = 50000;

// A named callback of the main loop. It leaves its manager when it is destroyed, which may happen inside its own call.
class CBaseFrameFunction
{
public:
	CBaseFrameFunction( const char *pchName, EFrameType eFrameType );
	virtual ~CBaseFrameFunction();
	CBaseFrameFunction( const CBaseFrameFunction & ) = delete;
	CBaseFrameFunction &operator=( const CBaseFrameFunction & ) = delete;

	// Nothing interrupts it: it stops by itself once the budget is exhausted, and answers true when work is left.
	virtual bool BRun( const CCycleTimer &budget ) = 0;

	// Whether the manager owns it.
	virtual bool BIsStatic() const = 0;

	void SetName( const char *pchName );  // up to 63 characters; the profiler shows it
	const char *GetName() const { return m_rgchName; }
	bool BIsRegistered() const { return m_pFrameFunctionMgr != NULL; }

	void RecordRunTime( uint32 unMicroSec );

	// Whether at least two of the last five calls took longer. One slow call alone may be the machine's fault.
	bool BRunHistoryExceeds( uint32 unMicroSec ) const;

private:
	friend class CFrameFunctionMgr;

	const EFrameType m_eFrameType;
	char m_rgchName[64] = "";
	uint32 m_rgunMicroSecRunHistory[5] = {};
	uint32 m_iHistory = 0;  // the entry that the next call overwrites
	CFrameFunctionMgr *m_pFrameFunctionMgr = NULL;
};

// A member of T that calls one of T's functions.
template < class T >
class CFrameFunction : public CBaseFrameFunction
{
public:
	using Func_t = bool ( T::* )( const CCycleTimer &budget );

	CFrameFunction( const char *pchName, EFrameType eFrameType, T *pObj, Func_t func )
		: CBaseFrameFunction( pchName, eFrameType ), m_pObj( pObj ), m_Func( func )
	{}

	bool BRun( const CCycleTimer &budget ) override { return ( m_pObj->*m_Func )( budget ); }
	bool BIsStatic() const override { return false; }

private:
	T *m_pObj;
	Func_t m_Func;
};

// Holds the frame functions by kind and calls them in the order of their registration. A function may register
// and deregister any function while it runs; one that is added to the running kind is called in the same pass.
class CFrameFunctionMgr
{
public:
	using StaticFunc_t = bool ( * )( const CCycleTimer &budget );

	CFrameFunctionMgr() = default;
	~CFrameFunctionMgr();  // all but the static functions must have left
	CFrameFunctionMgr( const CFrameFunctionMgr & ) = delete;
	CFrameFunctionMgr &operator=( const CFrameFunctionMgr & ) = delete;

	void Register( CBaseFrameFunction *pFrameFunction );
	void Deregister( CBaseFrameFunction *pFrameFunction );

	// A free function, for as long as the manager lives.
	void RegisterStatic( StaticFunc_t pfn, const char *pchName, EFrameType eFrameType );

	// One pass over one kind. True when a function has work left. The cycles that it took are added to the counter.
	bool BRunFrameFunctions( EFrameType eFrameType, uint64 *pcCyclesElapsed = NULL );

	// One pass of the functions that run until completed and, if they are through, one of those of low priority.
	bool BRunUntilCompletedPass( uint64 *pcCyclesElapsed = NULL );

	// A whole frame, after server time was set for it. True when the frame's budget ended it, and not the work.
	bool BRunFrame( uint64 *pcCyclesRunOnce = NULL, uint64 *pcCyclesUntilCompleted = NULL );

	// From inside a call that is slow for a good reason, such as data that came in: keeps it out of the history.
	void SkipHistoryForCurrentRun() { m_bSkipHistoryForCurrentRun = true; }

	void Validate( CValidator &validator, const char *pchName );

private:
	// Where a pass stands, so that Deregister can keep it in step.
	struct Pass_t
	{
		EFrameType m_eFrameType;
		Pass_t *m_pOuter;  // the pass whose function started this one
		int m_iNext = 0;
		CBaseFrameFunction *m_pRunning = NULL;  // NULL once it has left
	};

	bool BRunNext( Pass_t &pass );

	CUtlVector< CBaseFrameFunction * > m_VecPFrameFunction[k_EFrameTypeMax];
	Pass_t *m_pPass = NULL;
	bool m_bSkipHistoryForCurrentRun = false;
};
