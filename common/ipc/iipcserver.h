#pragma once

// What a client needs of a server in its own process. That server may be part of the outside service library, so the
// order of the virtual functions and the layout of the map must not change.

#include "common/ipc/ipcprotocol.h"
#include "core0/threadtools.h"
#include "public/core1/utlmap.h"
#include "public/tavoktypes.h"

class CServerPipe;
class CUtlBuffer;
class IIPCServer;

// The servers of this process by their full names, which compare byte for byte.
struct IPCServerMapAndMutex_t
{
	void Validate( CValidator &validator, const char *pchName );

	CUtlMap< CUtlString, IIPCServer * > m_Map;
	CThreadMutex m_mutex;
};

// Returns the full name of a server: the plain name if other processes can reach the server, and otherwise the name
// followed by this process's id, as in "Tavok3Master-1a2b". The result is cut to 63 characters.
CUtlString BuildIPCServerName( const char *pchName, bool bCrossProcess );

class IIPCServer
{
public:
	virtual const char *GetServerName() = 0;  // the full name; empty before the server is initialised

	// A server without an enabled thread works on its clients' threads: they call ServicePipes, HandleMessageOnPipe and
	// ReleaseInProcessPipe. The thread is active while it runs its loop.
	virtual bool BThreadEnabled() = 0;
	virtual bool BThreadActive() = 0;

	// Accepts connections and handles requests until none is left or one main-loop interval has passed. Never waits.
	virtual void ServicePipes() = 0;

	// Handles one request on the calling thread. Returns false if the request has no reply.
	virtual bool HandleMessageOnPipe( HTavokPipe hPipe, CUtlBuffer &bufIn, CUtlBuffer &bufOut ) = 0;

	// Returns a new, unconnected pipe, and leaves the server's pipe list locked. The caller connects the pipe and
	// passes it to FinishAcceptedPipe on the same thread, which unlocks the list.
	virtual CServerPipe *CreateServerPipe() = 0;
	virtual void FinishAcceptedPipe( CServerPipe *pServerPipe ) = 0;

	virtual void ReleaseInProcessPipe( HTavokPipe hPipe ) = 0;

	// Returns NULL if the server takes no in-process pipes.
	virtual IPCServerMapAndMutex_t *GetIPCServerMap() = 0;

	virtual ~IIPCServer() = default;
};
