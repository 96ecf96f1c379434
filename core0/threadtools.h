#pragma once

// Threads, locks, events and interlocked operations. To share a number between threads, prefer std::atomic. The
// interlocked functions are for plain integer fields, such as those in shared memory.

#include "core0/platform.h"

#include <pthread.h>

CORE0_INTERFACE uint32 ThreadGetCurrentId();
CORE0_INTERFACE bool ThreadIsThreadIdRunning( uint32 unThreadId );

// The thread that runs the main loop, once DeclareMainThread was called on it; before, the one that
// loaded the library.
CORE0_INTERFACE bool ThreadInMainThread();
CORE0_INTERFACE void DeclareMainThread();

CORE0_INTERFACE void ThreadSleep( uint32 cMilliseconds );

inline constexpr uint32 k_cInfinite = 0xFFFFFFFF;  // as a number of milliseconds: wait without a limit

// Each answers the new value, but for the exchanges, which answer the old one.
inline int32 ThreadInterlockedIncrement( int32 volatile *pn )
{
	return __atomic_add_fetch( pn, 1, __ATOMIC_SEQ_CST );
}
inline int32 ThreadInterlockedDecrement( int32 volatile *pn )
{
	return __atomic_sub_fetch( pn, 1, __ATOMIC_SEQ_CST );
}
inline int64 ThreadInterlockedIncrement64( int64 volatile *pn )
{
	return __atomic_add_fetch( pn, 1, __ATOMIC_SEQ_CST );
}
inline int64 ThreadInterlockedDecrement64( int64 volatile *pn )
{
	return __atomic_sub_fetch( pn, 1, __ATOMIC_SEQ_CST );
}
inline int64 ThreadInterlockedExchange64( int64 volatile *pn, int64 nValue )
{
	return __atomic_exchange_n( pn, nValue, __ATOMIC_SEQ_CST );
}
inline int64 ThreadInterlockedExchangeAdd64( int64 volatile *pn, int64 nValue )
{
	return __atomic_fetch_add( pn, nValue, __ATOMIC_SEQ_CST );
}

// Replaces two 32-bit words in one step if both still have their old values. Returns whether it did.
inline bool ThreadInterlockedAssignIf64(
	uint64 volatile *pun, uint32 unNewLow, uint32 unNewHigh, uint32 unOldLow, uint32 unOldHigh )
{
	uint64 ulOld = uint64( unOldHigh ) << 32 | unOldLow;
	return __atomic_compare_exchange_n(
		pun, &ulOld, uint64( unNewHigh ) << 32 | unNewLow, false, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST );
}

namespace TavokThreadTools
{
// Its owner may lock it again, and unlocks as often. A static one works before any initialiser has run and
// after every destructor.
class CORE0_INTERFACE CThreadMutex
{
public:
	constexpr CThreadMutex() = default;
	CThreadMutex( const CThreadMutex & ) = delete;
	CThreadMutex &operator=( const CThreadMutex & ) = delete;

	void Lock() { pthread_mutex_lock( &m_mutex ); }
	bool TryLock() { return pthread_mutex_trylock( &m_mutex ) == 0; }
	void Unlock() { pthread_mutex_unlock( &m_mutex ); }

	// For std::lock_guard.
	void lock() { Lock(); }
	bool try_lock() { return TryLock(); }
	void unlock() { Unlock(); }

private:
	friend class CThreadEvent;

	pthread_mutex_t m_mutex = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;
};

// Stands in for a mutex where a template's object belongs to one thread.
class CThreadNullMutex
{
public:
	void Lock() {}
	bool TryLock() { return true; }
	void Unlock() {}
	void lock() {}
	bool try_lock() { return true; }
	void unlock() {}
};

// Set lets one waiter through, now or later, and the event is clear again; with manual reset it
// lets all through until Reset.
class CORE0_INTERFACE CThreadEvent
{
public:
	explicit CThreadEvent( bool bManualReset = false );
	~CThreadEvent();
	CThreadEvent( const CThreadEvent & ) = delete;
	CThreadEvent &operator=( const CThreadEvent & ) = delete;

	void Set();
	void Reset();
	bool Wait( uint32 cMilliseconds = k_cInfinite );  // false when the time ran out

private:
	CThreadMutex m_mutex;
	pthread_cond_t m_cond;
	bool m_bManualReset;
	bool m_bSet = false;
};

// One pointer a thread, NULL until the thread sets it.
class CORE0_INTERFACE CThreadLocalBase
{
public:
	CThreadLocalBase();
	~CThreadLocalBase();
	CThreadLocalBase( const CThreadLocalBase & ) = delete;
	CThreadLocalBase &operator=( const CThreadLocalBase & ) = delete;

	void *Get() const;
	void Set( void *pv );

private:
	pthread_key_t m_key;
};

// A thread whose work is Run. One owner starts and joins it, and joins it before it is destroyed; after
// that it can be started again.
class CORE0_INTERFACE CThread
{
public:
	typedef void *( *ThreadProc_t )( void *pvThread );

	CThread();
	virtual ~CThread();
	CThread( const CThread & ) = delete;
	CThread &operator=( const CThread & ) = delete;

	void SetName( const char *pchName );  // up to 31 characters; the system shows the first 15
	const char *GetName() const { return m_rgchName; }

	virtual bool Start( uint32 cubStack = 0 );  // 0: the system's usual size. False when there is no thread

	// True once the thread has ended, or never began; 0 asks without waiting. From the thread itself: false.
	bool Join( uint32 cMilliseconds = k_cInfinite );
	bool IsThreadRunning() const;
	uint32 GetThreadId() const { return m_unThreadId; }

	// Ends the thread at its next blocking call, without OnExit. For the process's last moments.
	void Terminate();

	// The system has no such thing; they answer false.
	bool Suspend() { return false; }
	bool Resume() { return false; }

protected:
	virtual bool Init() { return true; }  // on the new thread before Run; false ends it
	virtual int Run() = 0;
	virtual void OnExit() {}  // on the thread after Run

	// What the new thread begins with. One that wraps it must call this class's.
	virtual ThreadProc_t GetThreadProc();

private:
	static void *ThreadProc( void *pvThread );

	char m_rgchName[32] = "";
	pthread_t m_thread = 0;
	uint32 m_unThreadId = 0;
	bool m_bJoinable = false;
	CThreadEvent m_eventStarted;
	mutable CThreadEvent m_eventIdle{ true };  // set while there is no thread, or it has ended
};
}  // namespace TavokThreadTools

using namespace TavokThreadTools;
