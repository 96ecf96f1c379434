#pragma once

// The calling side of the channel between processes: it opens pipes to named servers and carries calls over them.
//
//	HTavokPipe hPipe = client.ConnectToServer( k_pchEnginePipeName, true );
//	CUtlBuffer &bufRet = client.CallInterfaceFunction( hPipe, bufRequest, "IClientUtils", "GetAppID" );
//	...
//	CallbackMsg_t callback;
//	while ( client.BGetCallback( hPipe, &callback ) )
//	{
//		...
//		client.FreeLastCallback( hPipe );
//	}
//	client.ReleasePipe( hPipe );
//
// Any thread may call, and may release a pipe that another thread is using. Handles count from 1, and the handle of a
// released pipe is given out again. ipcserver.h is the serving side.

#include "common/ipc/ipcprotocol.h"
#include "core0/threadtools.h"
#include "core1/utlbuffer.h"
#include "public/core1/utllinkedlist.h"
#include "public/core1/utlvector.h"
#include "public/callbacks/callback.h"

#include <atomic>
#include <memory>

class CClientPipe;
class IIPCServer;

class CIPCClient
{
public:
	explicit CIPCClient( IIPCServer *pLocalIPCServer = NULL );
	virtual ~CIPCClient();  // closes the pipes that are left

	// Receives the debug text that a server sent with a reply, one line at a time, on the thread that made the call.
	virtual void SpewDebugText( const char * ) {}

	// Returns 0 if nobody listens, or only an account that is neither this one nor root. If the local server's map has the name
	// (see BuildIPCServerName), the pipe is an in-process pipe to the local server; otherwise it is a loopback connection.
	HTavokPipe ConnectToServer( const char *pchName, bool bGlobal );

	// Returns false for a handle that is not open. Waits up to 5 s for the server to let go.
	bool ReleasePipe( HTavokPipe hPipe );

	// Returns true if the server replies within 5 s. Otherwise the pipe is closed and its handle becomes invalid.
	bool BPingPipe( HTavokPipe hPipe );

	// Sends a request and waits up to 180 s for the reply. A client makes one call at a time, over all its pipes. If the
	// call fails the reply is empty, and the pipe has an IPCPipeFailure_t for the host.
	//
	// The reply belongs to the calling thread, so strings can be returned where they lie. It lasts until that thread has
	// made 2,000 more calls or BGetCallback returns false on it. Purge a reply into which nothing points any more.
	CUtlBuffer &CallInterfaceFunction(
		HTavokPipe hPipe, CUtlBuffer &bufRequest, const char *pchInterface, const char *pchMethod );

	// Returns the pipe's oldest callback, and the same one again until FreeLastCallback is called.
	bool BGetCallback( HTavokPipe hPipe, CallbackMsg_t *pCallbackMsg );
	void FreeLastCallback( HTavokPipe hPipe );

	bool IsValidHTavokPipe( HTavokPipe hPipe ) const { return GetClientPipe( hPipe ) != NULL; }

	// A pipe counts until its ReleasePipe returns. At 0, no pipe uses the local server any more.
	int CountOpenPipes() const;

	// Returns the number of interface calls since the last time it was asked.
	uint32 TakeIPCCallCount() { return m_cIPCCalls.exchange( 0 ); }

	// For requests other than interface calls. Returns NULL for a handle that is not open.
	std::shared_ptr< CClientPipe > GetClientPipe( HTavokPipe hPipe ) const;

	void Validate( CValidator &validator, const char *pchName );

protected:
	// The server of this process that in-process pipes lead to, or NULL. It must outlive the pipes opened while it is set.
	IIPCServer *m_pLocalIPCServer;

private:
	class CReplyBuffers;

	bool BConnectInProcess( CClientPipe &clientPipe, const char *pchFullName );
	bool BRemovePipe( HTavokPipe hPipe, const CClientPipe *pClientPipe );
	void SpewDebugTextByLine( CUtlBuffer &bufDebugText );
	CReplyBuffers &GetReplyBuffersOfThread();

	// Held for the whole of an interface call.
	CThreadMutex m_mutex;
	std::atomic< uint32 > m_cIPCCalls = 0;
	std::atomic< int > m_cPipesBeingReleased = 0;

	// Guards the two containers below. It is never held while a thread waits for a server.
	mutable CThreadMutex m_mutexLists;
	CUtlLinkedList< std::shared_ptr< CClientPipe > > m_ListPClientPipes;  // by handle; element 0 is NULL
	CUtlVector< CReplyBuffers * > m_VecPVecFuncCallReturnBuffer;          // one for each thread that has made a call

	CThreadLocalBase m_ReplyBuffersOfThread;
};
