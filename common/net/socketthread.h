#pragma once

#include "core0/threadtools.h"
#include "core1/utlhashmap.h"

#include <atomic>

class CSocket;

// The thread that receives for every CSocket. It starts when the first socket registers, and runs until the process
// ends.
class CSocketThread
{
public:
	// Valid until the process ends, because a socket may be destroyed after the thread has stopped.
	static CSocketThread &Instance();

	// Starts to receive for the socket, which must be valid. Returns false if the system cannot create the thread or a
	// descriptor.
	bool AddSocket( CSocket *pSocket );

	// After this returns, the thread no longer uses the socket or its descriptor.
	void RemoveSocket( CSocket *pSocket );

	// While locked, no socket receives, and none is added or removed.
	void Lock() { m_mutex.Lock(); }
	void Unlock() { m_mutex.Unlock(); }

	// The sockets by descriptor. Use it only while locked.
	const CUtlHashMap< int, CSocket * > &GetSocketList() const { return m_mapSockets; }

	// Set this event to stop the thread. It cannot be started again.
	CThreadEvent &GetStopEvent() { return m_eventStop; }

	// The time at which the thread last looked for datagrams. While there are sockets, it is at most a few milliseconds
	// old.
	double GetLoopStartTime() const { return m_flLoopStartTime; }

	void Validate( CValidator &validator, const char *pchName );

private:
	class CSocketRunThread final : public CThread
	{
	public:
		explicit CSocketRunThread( CSocketThread *pParentSocket ) : m_pParentSocket( pParentSocket ) {}

	private:
		int Run() override;

		CSocketThread *const m_pParentSocket;
	};

	CSocketThread();

	bool BStart();
	void Stop();
	void Loop();
	bool BHasSockets();
	void WaitAndReceive();

	CThreadMutex m_mutex;  // guards the next three members
	CUtlHashMap< int, CSocket * > m_mapSockets;
	int m_hWaitDescriptor = -1;  // never changes once the thread runs
	bool m_bStarted = false;

	CSocketRunThread m_ThreadClient{ this };
	CThreadEvent m_eventStop;
	alignas( 8 ) std::atomic< double > m_flLoopStartTime;
};
