#pragma once

// Threads, locks, events and interlocked operations. To share a number between threads, prefer std::atomic. The
// interlocked functions are for plain integer fields, such as those in shared memory.

#include "core0/platform.h"

#include <pthread.h>

CORE0_INTERFACE uint32 ThreadGetCurrentId();
CORE0_INTERFACE bool ThreadIsThreadIdRunning( uint32 unThreadId );

// The main thread is the one that last called DeclareMainThread, which the main loop does. Until the first such call, it
// is the thread that loaded the library.
CORE0_INTERFACE bool ThreadInMainThread();
CORE0_INTERFACE void DeclareMainThread();

CORE0_INTERFACE void ThreadSleep( uint32 cMilliseconds );

inline constexpr uint32 k_cInfinite = 0xFFFFFFFF;  // as a number of milliseconds: wait without a limit

// Increment and Decrement return the new value. Exchange and ExchangeAdd return the old value.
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
// A recursive mutex: a thread that holds it may lock it again, and must unlock it as often. A static CThreadMutex can be
// used before other static objects are constructed and after they are destroyed.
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

// A mutex that does nothing. Pass it to a template that locks, when only one thread uses the object.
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

// Lets threads wait until another thread calls Set. Each Set wakes one waiting thread, or the next one to wait. With
// bManualReset, Set wakes all waiting threads, and Wait returns at once until Reset is called.
class CORE0_INTERFACE CThreadEvent
{
public:
	explicit CThreadEvent( bool bManualReset = false );
	~CThreadEvent();
	CThreadEvent( const CThreadEvent & ) = delete;
	CThreadEvent &operator=( const CThreadEvent & ) = delete;

	void Set();
	void Reset();
	bool Wait( uint32 cMilliseconds = k_cInfinite );  // false if the time ran out

private:
	CThreadMutex m_mutex;
	pthread_cond_t m_cond;
	bool m_bManualReset;
	bool m_bSet = false;
};

// A pointer that has its own value in each thread. It is NULL until the thread sets it.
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

// A thread that executes Run of a derived class:
//
//	thread.SetName( "Scanner" );
//	if ( thread.Start() )
//		...
//	thread.Join();  // always before the object is destroyed
//
// One other thread owns it, and calls Start and Join. After Join, the thread can be started again.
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

	// A stack size of 0 means the system's default. Returns false if the system has no room for another thread.
	virtual bool Start( uint32 cubStack = 0 );

	// Waits until the thread has ended. Returns true if it has ended or was never started, and false if the time ran out
	// or the thread calls this on itself. Join( 0 ) does not wait.
	bool Join( uint32 cMilliseconds = k_cInfinite );
	bool IsThreadRunning() const;
	uint32 GetThreadId() const { return m_unThreadId; }

	// Ends the thread at its next blocking call, without calling OnExit. Use it only while the process is ending.
	void Terminate();

	// Linux cannot suspend a single thread, so both return false.
	bool Suspend() { return false; }
	bool Resume() { return false; }

protected:
	// The new thread calls these three in this order. If Init returns false, it ends without the other two.
	virtual bool Init() { return true; }
	virtual int Run() = 0;
	virtual void OnExit() {}

	// The function that the new thread starts with. An override must return one that calls this class's function.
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
