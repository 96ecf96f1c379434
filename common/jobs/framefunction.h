#pragma once

// Frame functions: callbacks that the main loop calls in every frame. Use them only on the main loop's thread.
//
//	CFrameFunction< CThing > m_FrameFunction{ "CThing::BFrameFuncRun", k_EFrameTypeRunOnce, this, &CThing::BFrameFuncRun };
//	...
//	pFrameFunctionMgr->Register( &m_FrameFunction );

#include "public/core1/utlvector.h"
#include "public/servertime.h"

class CFrameFunctionMgr;

enum EFrameType : int
{
	k_EFrameTypeRunOnce = 0,                  // called once in each frame
	k_EFrameTypeRunUntilCompleted = 1,        // called again while one of them has work left and the frame has time
	k_EFrameTypeRunUntilCompletedLowPri = 2,  // like the type before, but only once that type has no work left
	k_EFrameTypeMax = 3,
};

inline constexpr uint64 k_cMicroSecFrameFunctionBudget = 5000;
inline constexpr uint64 k_cMicroSecFrameBudget = 50000;

// A callback of the main loop. Its destructor deregisters it. It may be destroyed during its own call.
class CBaseFrameFunction
{
public:
	CBaseFrameFunction( const char *pchName, EFrameType eFrameType );
	virtual ~CBaseFrameFunction();
	CBaseFrameFunction( const CBaseFrameFunction & ) = delete;
	CBaseFrameFunction &operator=( const CBaseFrameFunction & ) = delete;

	// Does some work. Returns true if there is more to do. It must stop by itself when the budget is exhausted.
	virtual bool BRun( const CCycleTimer &budget ) = 0;

	// Whether the manager owns this object.
	virtual bool BIsStatic() const = 0;

	void SetName( const char *pchName );  // for the profiler; up to 63 characters
	const char *GetName() const { return m_rgchName; }
	bool BIsRegistered() const { return m_pFrameFunctionMgr != NULL; }

	void RecordRunTime( uint32 unMicroSec );

	// Whether at least two of the last five calls took longer than this. A single slow call may have another cause, such as a
	// busy machine.
	bool BRunHistoryExceeds( uint32 unMicroSec ) const;

private:
	friend class CFrameFunctionMgr;

	const EFrameType m_eFrameType;
	char m_rgchName[64] = "";
	uint32 m_rgunMicroSecRunHistory[5] = {};
	uint32 m_iHistory = 0;  // the entry that the next call overwrites
	CFrameFunctionMgr *m_pFrameFunctionMgr = NULL;
};

// A frame function that calls a method of T. It is usually a member of T.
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

// Calls the frame functions of each type in the order of their registration. During its call, a function may register and
// deregister any function. A new one of the same type is then called in the same pass.
class CFrameFunctionMgr
{
public:
	using StaticFunc_t = bool ( * )( const CCycleTimer &budget );

	CFrameFunctionMgr() = default;
	~CFrameFunctionMgr();  // all others than the static ones must be deregistered before
	CFrameFunctionMgr( const CFrameFunctionMgr & ) = delete;
	CFrameFunctionMgr &operator=( const CFrameFunctionMgr & ) = delete;

	void Register( CBaseFrameFunction *pFrameFunction );
	void Deregister( CBaseFrameFunction *pFrameFunction );

	// Registers a plain function, which stays until the manager is destroyed.
	void RegisterStatic( StaticFunc_t pfn, const char *pchName, EFrameType eFrameType );

	// Calls each function of one type once. Returns true if any of them has work left. Adds the elapsed cycles to
	// *pcCyclesElapsed.
	bool BRunFrameFunctions( EFrameType eFrameType, uint64 *pcCyclesElapsed = NULL );

	// Calls each function of the type "until completed" once and, if none of them has work left, each of the low-priority type.
	bool BRunUntilCompletedPass( uint64 *pcCyclesElapsed = NULL );

	// Runs a whole frame. Set the server time before. Returns true if the frame's budget ran out before the work was done.
	bool BRunFrame( uint64 *pcCyclesRunOnce = NULL, uint64 *pcCyclesUntilCompleted = NULL );

	// A frame function calls this if it has a good reason to be slow, such as incoming data. BRunHistoryExceeds then ignores this
	// call.
	void SkipHistoryForCurrentRun() { m_bSkipHistoryForCurrentRun = true; }

	void Validate( CValidator &validator, const char *pchName );

private:
	// The position of a running pass. Deregister corrects it when a function before it is removed.
	struct Pass_t
	{
		EFrameType m_eFrameType;
		Pass_t *m_pOuter;  // the pass whose function started this one
		int m_iNext = 0;
		CBaseFrameFunction *m_pRunning = NULL;  // NULL if it was deregistered during its call
	};

	bool BRunNext( Pass_t &pass );

	CUtlVector< CBaseFrameFunction * > m_VecPFrameFunction[k_EFrameTypeMax];
	Pass_t *m_pPass = NULL;
	bool m_bSkipHistoryForCurrentRun = false;
};
