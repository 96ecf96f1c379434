#pragma once

// The two ends of a pipe. CIPCClient owns the client ends and CIPCServer the server ends; processpipe.h moves their
// frames, and ipcprotocol.h lists what the frames hold.
//
// The client sends one request at a time and waits for its reply. The server never pushes callbacks. It queues them
// and sends a one-byte notification, and the client fetches them, at most ten at a time.

#include "common/ipc/ipcprotocol.h"
#include "core0/threadtools.h"
#include "public/core1/utllinkedlist.h"
#include "public/core1/utlstring.h"
#include "public/core1/utlvector.h"
#include "public/callbacks/callback.h"
#include "public/servertime.h"

class CDeadline;
class CServerPipe;
class CSingleProcessPipe;
class CSocketPipe;
class CUtlBuffer;
class IIPCServer;
class IProcessPipe;

// Callbacks, oldest first. The queue owns their parameter blocks.
class CCallbackQueue
{
public:
	~CCallbackQueue() { RemoveAll(); }

	int Count() const { return m_list.Count(); }
	bool IsEmpty() const { return m_list.IsEmpty(); }
	const CallbackMsg_t &Head() const { return m_list[m_list.Head()]; }

	void Add( HTavokUser hUser, int32 iCallback, const void *pubParam, int32 cubParam );  // copies the block
	void RemoveHead();
	void RemoveAll();

	void Validate( CValidator &validator, const char *pchName );

private:
	CUtlLinkedList< CallbackMsg_t > m_list;
};

// Any thread may use a client end once it is connected; the threads take turns.
class CClientPipe
{
public:
	explicit CClientPipe( IIPCServer *pLocalIPCServer );
	~CClientPipe();
	CClientPipe( const CClientPipe & ) = delete;
	CClientPipe &operator=( const CClientPipe & ) = delete;

	// Connects to the server that listens under the name.
	[[nodiscard]] bool BConnect( const char *pchName );

	// Any account of the machine may have listened there first. Only a server that has answered has an owner that can be told.
	[[nodiscard]] bool BIsServerTrusted() const;

	// An in-process pipe is made in three steps: InitInProcess, CServerPipe::ConnectInProcess, ConnectToServerPipe.
	void InitInProcess();
	void ConnectToServerPipe( CServerPipe *pServerPipe );

	// Sends bufIn and waits for the reply: 180 s with bLongCall, else 5 s. On failure bufOut is empty and an
	// IPCPipeFailure_t is queued. The pipe stays usable after a time-out; a reply that comes late is dropped. Once the
	// connection has ended, further calls fail at once, without a report or callback.
	//
	// With pbufDebugText, it also receives the frame of debug text that followed the reply, if there was one.
	[[nodiscard]] bool BWriteAndReadResult(
		CUtlBuffer &bufIn, CUtlBuffer &bufOut, bool bLongCall = true, CUtlBuffer *pbufDebugText = NULL );

	// Returns the oldest callback, which stays queued until FreeLastCallback. Asks the server only if it has announced some.
	[[nodiscard]] bool BGetCallback( CallbackMsg_t *pCallbackMsg );
	void FreeLastCallback();

	// Has the server release its end, and waits up to 5 s for that. A thread that still holds this end fails its
	// calls and polls afterwards, without touching the local server, which may be gone.
	void Release();

	void Validate( CValidator &validator, const char *pchName );

private:
	friend class CServerPipe;

	bool BIsServedDirectly() const;
	bool BExchange( CUtlBuffer &bufIn, CUtlBuffer &bufOut, uint32 cMillisecondsLimit );
	bool BReadResult( CUtlBuffer &bufRet, CDeadline &deadline );
	bool BReadDebugText( CUtlBuffer &buf );
	bool BWait( CDeadline &deadline );
	bool BWrite( CUtlBuffer &buf );
	bool BWriteCommand( EClientCommand eCommand );
	bool BTakeNotification( const CUtlBuffer &buf );
	void PollNotifications();

	void FetchCallbacks();
	bool BQueueCallbackRecord( CUtlBuffer &bufRecord );
	bool BGetBackInStep();
	void OnConnectionEnded();
	void QueuePipeFailure();

	IProcessPipe *m_pInternalPipe;                    // the transport in use
	CSingleProcessPipe *m_pSingleProcessPipe = NULL;  // NULL unless the pipe is in-process
	HTavokPipe m_hServerPipe = k_hTavokPipeInvalid;   // of an in-process pipe: the handle of its server end
	IIPCServer *m_pLocalIPCServer;

	CThreadMutex m_mutex;
	CCallbackQueue m_QueueCallbackMsg;
	bool m_bReleased = false;
	bool m_bConnectionEnded = false;

	// Notifications that have come and have not been acted on.
	bool m_bCallbacksPending = false;
	bool m_bServerDebugTextPending = false;

	// A wait has timed out, so frames that belong to an abandoned request may still come. See BGetBackInStep.
	bool m_bOutOfStep = false;
	int m_cPingsUnanswered = 0;
};

// Belongs to its server's thread. The outside service library makes server ends of its own, into which ConnectInProcess
// writes, so the order and the sizes of the members must not change.
class CServerPipe
{
public:
	CServerPipe( IIPCServer *pServer, HTavokPipe hPipe );
	~CServerPipe();
	CServerPipe( const CServerPipe & ) = delete;
	CServerPipe &operator=( const CServerPipe & ) = delete;

	HTavokPipe GetHandle() const { return m_hPipe; }
	uint32 GetClientProcessID() const { return m_unClientProcessID; }      // 0 until the client has said hello
	const char *GetProcessName() const { return m_strProcessName.Get(); }  // empty for an in-process pipe
	bool BIsInProcessPipe() const { return m_pSingleProcessPipe != NULL; }

	// Queues a copy of a callback. If more than 10,000 are queued and the client has not fetched for ten minutes, the
	// queue is replaced by one IPCPipeFailure_t, and callbacks are dropped until the next fetch.
	void PostCallback( HTavokUser hUser, int32 iCallback, const void *pubParam, int32 cubParam );

	// Collects text that goes to the client after the reply. Call it only while a request of this pipe is handled.
	void AddDebugText( const char *pchText );

	// The rest is for CIPCServer and CIPCClient.

	// With a name, makes this the listening end. Without one, records who the client is.
	void InitPipe( const char *pchName, bool bCrossSession, uint32 unClientProcessID, uint32 unClientThreadID, uint32 unCookie );

	// On the listening end: returns the transport of a pending connection, or NULL. SetInternalPipe takes it over.
	IProcessPipe *Accept();
	void SetInternalPipe( IProcessPipe *pPipe );
	void ConnectInProcess( CClientPipe *pClientPipe );
	void PrepareRelease();

	// Only for an end that was made by this module's server, whose transports are all of this class.
	CSocketPipe &GetSocketPipe() const;

	[[nodiscard]] bool WriteResult( CUtlBuffer &bufRet );
	void SerializeCallbacks();  // the reply to a fetch

	// Debug text can only follow a reply. The server sends it after a request that has one, and otherwise discards it.
	void SendDebugText();
	void DiscardDebugText();

	void Validate( CValidator &validator, const char *pchName );

private:
	friend class CClientPipe;

	void CheckPostingThread();
	void AnnounceCallbacks();

	IProcessPipe *m_pInternalPipe;
	CSingleProcessPipe *m_pSingleProcessPipe = NULL;
	HTavokPipe m_hPipe;
	CSTime m_timeLastCallbackFetch;
	uint32 m_unClientProcessID = 0;
	uint32 m_dwThreadID = 0;  // the thread that first posted or sent callbacks
	CUtlString m_strProcessName;
	bool m_bCallbackQueueFlushed = false;
	bool m_bCallbacksPendingSent = false;
	bool m_bDebugTextPendingSent = false;
	IIPCServer *m_pLocalIPCServer;
	CCallbackQueue m_QueueCallbackMsg;
	CUtlVector< char > m_vecDebugText;  // without a terminator
};
