#pragma once

// The thread on which all libnice agents run. The channels (nicechannel.cpp) post to it whatever they do to their agents, and
// the last of them must have been released before it is deleted.

#include "clientdll/p2p/transport/channel.h"
#include "clientdll/p2p/transport/libnice.h"
#include "core0/threadtools.h"

#include <atomic>
#include <functional>
#include <vector>

// Only for code that runs after the transport's thread has loaded the library.
inline const LibNice_t &Nice()
{
	return *GetLibNice();
}

// Calls a function on the transport's thread again and again, until it returns G_SOURCE_REMOVE or the timer is cancelled.
class CNiceTimer
{
public:
	~CNiceTimer() { Cancel(); }

	void Start( GMainContext *pContext, guint cMillisecInterval, GSourceFunc pfn, gpointer pvData )
	{
		Cancel();
		m_pSource = Nice().g_timeout_source_new( cMillisecInterval );
		Nice().g_source_set_callback( m_pSource, pfn, pvData, NULL );
		Nice().g_source_attach( m_pSource, pContext );
	}

	void Cancel()
	{
		if ( GSource *pSource = std::exchange( m_pSource, nullptr ) )
		{
			Nice().g_source_destroy( pSource );
			Nice().g_source_unref( pSource );
		}
	}

	bool BRuns() const { return m_pSource != NULL; }

private:
	GSource *m_pSource = NULL;
};

// Its thread loads libnice first, because that takes as long as a whole frame of the main loop may. Tasks wait meanwhile.
class CNiceTransport final : public IP2PTransport, private CThread
{
public:
	CNiceTransport() { SetName( "P2P Worker" ); }
	~CNiceTransport() override;

	using CThread::Start;
	IP2PChannel *CreateChannel( IP2PChannelListener &listener, const netadr_t *pAdrSTUN, const netadr_t *pAdrRelay ) override;

	// For tasks. NULL on a machine without libnice.
	GMainContext *GetContext() const { return m_pContext; }
	void OnChannelDeleted() { m_cChannels--; }

	// For a task. The descriptors that the thread waits for, which include all sockets of all agents.
	std::vector< GPollFD > ListDescriptors() const;

	// For a task. Returns whether any of these sockets has received something since it was last asked about. libnice tells
	// nobody when the peer has answered a check.
	static bool BHasHeard( std::span< const int > descriptors );

	// For any thread. Tasks run on the transport's thread, in order, and never inside a call of libnice.
	void Post( std::function< void() > fnTask );

private:
	int Run() override;
	void RunUntilStopped( const std::function< void() > &fnWait );
	void RunTasks();

	std::atomic< int > m_cChannels = 0;  // with those that are still closing
	bool m_bStopping = false;

	CThreadMutex m_mutexTasks;  // guards the next two
	std::vector< std::function< void() > > m_vecTasks;
	GMainContext *m_pContext = NULL;
	CThreadEvent m_eventTasks;  // wakes the thread if it has no context
};
