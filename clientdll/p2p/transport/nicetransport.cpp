/*
 * Runs a GLib main context on a thread of its own and executes there the functions that other
 * threads post. Run alternates between emptying the task queue and waiting: in an iteration of the
 * context if libnice has loaded, on an event if not. The context polls through a function that
 * also notes which descriptors became readable, for BHasHeard. The destructor posts the stop as a
 * task, and the loop still goes on until no channel is left.
 */
#include "clientdll/p2p/transport/nicetransport.h"

#include <mutex>
#include <poll.h>
#include <set>

// The descriptors that have had something to read, until BHasHeard is asked about them.
static thread_local std::set< int > t_setHeard;

static gint PollAndListen( GPollFD *pDescriptors, guint cDescriptors, gint cMillisecTimeout )
{
	static_assert( sizeof( GPollFD ) == sizeof( pollfd ) && offsetof( GPollFD, revents ) == offsetof( pollfd, revents ) );
	const int cReady = poll( reinterpret_cast< pollfd * >( pDescriptors ), cDescriptors, cMillisecTimeout );
	// After a timeout (0) or an error (-1) the span is empty, so no revents is read that poll did
	// not fill in.
	for ( const GPollFD &descriptor : std::span( pDescriptors, cReady > 0 ? cDescriptors : 0 ) )
	{
		if ( descriptor.revents & POLLIN )
			t_setHeard.insert( descriptor.fd );
	}
	return cReady;
}

CNiceTransport::~CNiceTransport()
{
	// The flag is a plain bool, so the thread that reads it must also set it. Posting also ends
	// the wait.
	Post( [this] { m_bStopping = true; } );
	Join();
	if ( m_pContext )
		Nice().g_main_context_unref( m_pContext );
}

std::vector< GPollFD > CNiceTransport::ListDescriptors() const
{
	gint cMillisecTimeout;
	// The first query has no room for results and just returns how many there are; the second
	// fills the vector.
	std::vector< GPollFD > vecDescriptors( Nice().g_main_context_query( m_pContext, G_MAXINT, &cMillisecTimeout, NULL, 0 ) );
	Nice().g_main_context_query( m_pContext, G_MAXINT, &cMillisecTimeout, vecDescriptors.data(), vecDescriptors.size() );
	return vecDescriptors;
}

bool CNiceTransport::BHasHeard( std::span< const int > descriptors )
{
	bool bHeard = false;
	// No early exit: each descriptor must be erased, or a later call would report old news.
	for ( int fd : descriptors )
		bHeard |= t_setHeard.erase( fd ) > 0;
	return bHeard;
}

void CNiceTransport::Post( std::function< void() > fnTask )
{
	// Run sets m_pContext under this lock too, so a task posted earlier is found by the first
	// RunTasks.
	std::lock_guard lock( m_mutexTasks );
	m_vecTasks.push_back( std::move( fnTask ) );
	if ( m_pContext )
		Nice().g_main_context_wakeup( m_pContext );
	else
		m_eventTasks.Set();
}

int CNiceTransport::Run()
{
	if ( !GetLibNice() )
	{
		RunUntilStopped( [this] { m_eventTasks.Wait(); } );
		return 0;
	}

	{
		std::lock_guard lock( m_mutexTasks );
		m_pContext = Nice().g_main_context_new();
	}
	Nice().g_main_context_set_poll_func( m_pContext, PollAndListen );
	Nice().g_main_context_push_thread_default( m_pContext );
	RunUntilStopped( [this] { Nice().g_main_context_iteration( m_pContext, TRUE ); } );

	// A dropped agent frees some of its memory from the context.
	while ( Nice().g_main_context_iteration( m_pContext, FALSE ) )
		continue;
	Nice().g_main_context_pop_thread_default( m_pContext );
	return 0;
}

void CNiceTransport::RunUntilStopped( const std::function< void() > &fnWait )
{
	for ( RunTasks(); !m_bStopping || m_cChannels > 0; RunTasks() )
		fnWait();
}

void CNiceTransport::RunTasks()
{
	std::vector< std::function< void() > > vecTasks;
	{
		// The tasks run after the lock is released, so they may call Post; what they add waits for
		// the next round.
		std::lock_guard lock( m_mutexTasks );
		vecTasks.swap( m_vecTasks );
	}
	for ( const auto &fnTask : vecTasks )
		fnTask();
}

std::unique_ptr< IP2PTransport > CreateNiceTransport()
{
	auto pTransport = std::make_unique< CNiceTransport >();
	if ( !pTransport->Start() )
		return NULL;
	return pTransport;
}
