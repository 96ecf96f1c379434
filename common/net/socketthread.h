#pragma once

#include "core0/threadtools.h"
#include "core1/utlhashmap.h"

#include <atomic>

class CSocket;

// The thread that receives for every CSocket, from the first one's registration to the end of the process.
class CSocketThread
{
public:
	// Good to the very end: a socket may be destroyed after the thread has stopped.
	static CSocketThread &Instance();

	// For a valid socket. False when the system has no thread or descriptor to spare.
	bool AddSocket( CSocket *pSocket );

	// When this returns, the thread has let go of the socket and of its descriptor.
	void RemoveSocket( CSocket *pSocket );

	// No socket receives, comes or goes in between.
	void Lock() { m_mutex.Lock(); }
	void Unlock() { m_mutex.Unlock(); }

	// By descriptor. Only under the lock.
	const CUtlHashMap< int, CSocket * > &GetSocketList() const { return m_mapSockets; }

	// Setting it ends the thread for good.
	CThreadEvent &GetStopEvent() { return m_eventStop; }

	// Moves on every millisecond while there are sockets.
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

	CThreadMutex m_mutex;  // guards the next three
	CUtlHashMap< int, CSocket * > m_mapSockets;
	int m_hWaitDescriptor = -1;  // never changes once the thread runs
	bool m_bStarted = false;

	CSocketRunThread m_ThreadClient{ this };
	CThreadEvent m_eventStop;
	alignas( 8 ) std::atomic< double > m_flLoopStartTime;
};
