#include "core0/threadtools.h"

#include "core0/dbg.h"
#include "core0/racedetector.h"
#include "core0/strtools.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <errno.h>
#include <limits.h>
#include <mutex>
#include <signal.h>
#include <thread>
#include <unistd.h>

namespace
{
constexpr uint32 k_cMillisecondsToTerminate = 1000;

std::atomic< pthread_t > s_threadMain = pthread_self();

// The thread's id, kept because asking for it is a system call. The child of a fork has a new id.
thread_local uint32 s_unThreadId = 0;
[[maybe_unused]] const int s_nForgetIdAtFork = pthread_atfork( NULL, NULL, [] { s_unThreadId = 0; } );

timespec DeadlineAfter( uint32 cMilliseconds )
{
	constexpr int k_nNanosecondsPerSecond = 1000000000;
	timespec deadline;
	clock_gettime( CLOCK_MONOTONIC, &deadline );
	int64 nNanoseconds = deadline.tv_nsec + cMilliseconds * int64( 1000000 );
	deadline.tv_sec += nNanoseconds / k_nNanosecondsPerSecond;
	deadline.tv_nsec = nNanoseconds % k_nNanosecondsPerSecond;
	return deadline;
}
}  // namespace

uint32 ThreadGetCurrentId()
{
	if ( s_unThreadId == 0 )
		s_unThreadId = gettid();
	return s_unThreadId;
}

bool ThreadIsThreadIdRunning( uint32 unThreadId )
{
	return tgkill( getpid(), unThreadId, 0 ) == 0;
}

bool ThreadInMainThread()
{
	return pthread_equal( s_threadMain, pthread_self() );
}

void DeclareMainThread()
{
	RaceDetector_Ignore( &s_threadMain, sizeof( s_threadMain ) );
	s_threadMain = pthread_self();
}

void ThreadSleep( uint32 cMilliseconds )
{
	if ( cMilliseconds == 0 )
		std::this_thread::yield();
	else
		std::this_thread::sleep_for( std::chrono::milliseconds( cMilliseconds ) );
}

CThreadEvent::CThreadEvent( bool bManualReset ) : m_bManualReset( bManualReset )
{
	// With the calendar clock, a wait would change its length when the user sets the time.
	pthread_condattr_t attributes;
	pthread_condattr_init( &attributes );
	pthread_condattr_setclock( &attributes, CLOCK_MONOTONIC );
	pthread_cond_init( &m_cond, &attributes );
	pthread_condattr_destroy( &attributes );
}

CThreadEvent::~CThreadEvent()
{
	pthread_cond_destroy( &m_cond );
}

// Signals while it holds the lock, because the woken thread may destroy the event at once.
void CThreadEvent::Set()
{
	std::lock_guard lock( m_mutex );
	m_bSet = true;
	if ( m_bManualReset )
		pthread_cond_broadcast( &m_cond );
	else
		pthread_cond_signal( &m_cond );
}

void CThreadEvent::Reset()
{
	std::lock_guard lock( m_mutex );
	m_bSet = false;
}

bool CThreadEvent::Wait( uint32 cMilliseconds )
{
	std::lock_guard lock( m_mutex );
	if ( cMilliseconds == k_cInfinite )
	{
		while ( !m_bSet )
			pthread_cond_wait( &m_cond, &m_mutex.m_mutex );
	}
	else if ( !m_bSet && cMilliseconds > 0 )
	{
		timespec deadline = DeadlineAfter( cMilliseconds );
		while ( !m_bSet && pthread_cond_timedwait( &m_cond, &m_mutex.m_mutex, &deadline ) == 0 )
			continue;
	}

	bool bWasSet = m_bSet;
	m_bSet = bWasSet && m_bManualReset;
	return bWasSet;
}

CThreadLocalBase::CThreadLocalBase()
{
	if ( pthread_key_create( &m_key, NULL ) != 0 )
		Error( "Out of thread-local slots\n" );
}

CThreadLocalBase::~CThreadLocalBase()
{
	pthread_key_delete( m_key );
}

void *CThreadLocalBase::Get() const
{
	return pthread_getspecific( m_key );
}

void CThreadLocalBase::Set( void *pv )
{
	pthread_setspecific( m_key, pv );
}

CThread::CThread()
{
	m_eventIdle.Set();
}

CThread::~CThread()
{
	AssertMsg( !IsThreadRunning(), "Thread '%s' is destroyed while it runs", m_rgchName );
	Join();
}

void CThread::SetName( const char *pchName )
{
	Q_strncpy( m_rgchName, pchName, sizeof( m_rgchName ) );
}

bool CThread::Start( uint32 cubStack )
{
	if ( !Join( 0 ) )
		return false;

	pthread_attr_t attributes;
	pthread_attr_init( &attributes );
	if ( cubStack != 0 )
		pthread_attr_setstacksize( &attributes, std::max< size_t >( cubStack, PTHREAD_STACK_MIN ) );

	m_eventIdle.Reset();
	m_bJoinable = pthread_create( &m_thread, &attributes, GetThreadProc(), this ) == 0;
	pthread_attr_destroy( &attributes );

	if ( m_bJoinable )
		m_eventStarted.Wait();
	else
		m_eventIdle.Set();
	return m_bJoinable;
}

bool CThread::Join( uint32 cMilliseconds )
{
	bool bSelf = m_unThreadId == ThreadGetCurrentId();
	if ( !m_eventIdle.Wait( bSelf ? 0 : cMilliseconds ) )
		return false;

	if ( m_bJoinable )
		pthread_join( m_thread, NULL );
	m_bJoinable = false;
	return true;
}

bool CThread::IsThreadRunning() const
{
	return !m_eventIdle.Wait( 0 );
}

void CThread::Terminate()
{
	if ( IsThreadRunning() )
		pthread_cancel( m_thread );
	if ( Join( k_cMillisecondsToTerminate ) )
		return;

	// The thread has not reached a blocking call. It ends with the process.
	pthread_detach( m_thread );
	m_bJoinable = false;
	m_eventIdle.Set();
}

CThread::ThreadProc_t CThread::GetThreadProc()
{
	return ThreadProc;
}

void *CThread::ThreadProc( void *pvThread )
{
	CThread *pThread = static_cast< CThread * >( pvThread );

	// A destructor, so that it also runs when Terminate unwinds this stack.
	struct SetAtEnd_t
	{
		CThreadEvent &m_event;
		~SetAtEnd_t() { m_event.Set(); }
	} setIdle{ pThread->m_eventIdle };

	char rgchSystemName[16];
	Q_strncpy( rgchSystemName, pThread->m_rgchName, sizeof( rgchSystemName ) );
	if ( rgchSystemName[0] )
		pthread_setname_np( pthread_self(), rgchSystemName );
	pThread->m_unThreadId = ThreadGetCurrentId();
	pThread->m_eventStarted.Set();

	if ( pThread->Init() )
	{
		pThread->Run();
		pThread->OnExit();
	}
	return NULL;
}
