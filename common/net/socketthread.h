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

	// Held while a socket receives.
	CThreadMutex &GetMutex() { return m_mutex; }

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

	CThreadMutex m_mutex;                        // guards the next three
	CUtlHashMap< int, CSocket * > m_mapSockets;  // by descriptor
	int m_hWaitDescriptor = -1;                  // never changes once the thread runs
	bool m_bStarted = false;

	CSocketRunThread m_ThreadClient{ this };
	CThreadEvent m_eventStop;
	alignas( 8 ) std::atomic< double > m_flLoopStartTime;
};
