#pragma once

// The serving side of the channel between processes, and the thread on which nearly all of an engine's work runs.
//
//	class CAdder : public CIPCServer
//	{
//		bool HandleInterfaceCall( CUtlBuffer &bufIn, CUtlBuffer &bufOut ) override
//		{
//			bufOut.PutUnsignedChar( k_EClientCommandInterface );
//			bufOut.PutInt( bufIn.GetInt() + 1 );
//			return true;
//		}
//	};
//	...
//	adder.InitIPC( "127.0.0.1:40000", true, false, true );
//	...
//	adder.ShutdownIPC();
//
// Every 50 ms the worker thread sets the clocks and calls BMainLoop. In between it sleeps until a pipe has a request, a
// pool has finished a work item or the network has data.
//
// - The server never waits for a client. A client that sends half a frame or stops reading holds up its own pipe only.
// - A pipe is released when its client says so, closes the connection or dies.
// - Request handlers run with the pipe list locked.
// - A derived class calls ShutdownIPC before its own members are destroyed, because the thread calls its overrides.
//
// ipcclient.h is the calling side, pipes.h has the two ends of a pipe, and ipcprotocol.h the bytes between them.

#include "common/ipc/iipcserver.h"
#include "common/jobs/jobmgr.h"
#include "common/jobs/scheduledfunction.h"
#include "public/core1/utllinkedlist.h"

#include <atomic>

class CDeadline;
class CPipeWaiter;

class CIPCServer : public IIPCServer
{
public:
	CIPCServer();
	~CIPCServer() override;

	const char *GetServerName() override { return m_strServerName.Get(); }
	bool BThreadEnabled() override { return m_bThreadEnabled; }
	bool BThreadActive() override { return m_bThreadActive; }
	void ServicePipes() override;
	bool HandleMessageOnPipe( HTavokPipe hPipe, CUtlBuffer &bufIn, CUtlBuffer &bufOut ) override;
	CServerPipe *CreateServerPipe() override;
	void FinishAcceptedPipe( CServerPipe *pServerPipe ) override;
	void ReleaseInProcessPipe( HTavokPipe hPipe ) override;
	IPCServerMapAndMutex_t *GetIPCServerMap() override { return NULL; }

	// The pipe whose request CIPCServer::HandleMessage is handling, or 0.
	virtual HTavokPipe GetCurrentServerPipe() { return m_hCurrentServerPipe; }

	// Names the server and enters it in the server map. With bCrossProcess it also listens on the address that belongs
	// to the name (processpipe.h); if that fails, only clients in this process can reach it. A second call changes
	// nothing. Always returns true. Requests may be handled before this returns.
	virtual bool InitIPC( const char *pchName, bool bCrossProcess, bool bCrossSession, bool bStartThread );

	// Stops the thread and deletes all pipes, without calling ReleaseServerPipe. InitIPC may be called again.
	virtual void ShutdownIPC();

	// Handles one request, whose command byte is next in bufIn. Returns true if bufOut is to be sent as the reply. An
	// override that has read a command byte it does not know steps back one byte and calls this one.
	virtual bool HandleMessage( HTavokPipe hPipe, CUtlBuffer &bufIn, CUtlBuffer &bufOut );

	// Runs one frame of the frame functions, and adds the cycles they took to the counters, which may be NULL. Returns
	// true if the frame's budget ended with work left.
	virtual bool BMainLoop( uint64 *pcCyclesOnce, uint64 *pcCyclesRepeated );

	// Handles k_EClientCommandInterface, after the command byte has been read. Returns as HandleMessage does.
	virtual bool HandleInterfaceCall( CUtlBuffer &bufIn, CUtlBuffer &bufOut ) = 0;

	virtual uint64 GetMainLoopSleepMicroseconds() { return k_cMicroSecFrameBudget; }

	// Closes and deletes a pipe. A handle that names none is ignored. The caller holds m_mutexPipeList.
	virtual void ReleaseServerPipe( HTavokPipe hPipe );

	// Returns false if the thread is disabled, runs already, or cannot be made.
	virtual bool StartThread();

	// Disables the thread and waits, without a limit, until it has ended. The pipes stay, and the calling thread becomes
	// the main thread. The caller must not hold m_mutexPipeList. On the worker thread itself this does not wait.
	void StopThread();

	// Returns NULL for a handle whose pipe is gone, even if a new pipe has taken its place in the list.
	CServerPipe *GetServerPipe( HTavokPipe hPipe );

	// The pipe whose request is being handled, also while an override of HandleMessage runs. Otherwise 0.
	HTavokPipe GetServicedPipe() const { return m_hServicedPipe; }

	CJobMgr &GetJobMgr() { return m_JobMgr; }
	CFrameFunctionMgr &GetFrameFunctionMgr() { return m_FrameFunctionMgr; }

	// Stops the thread for good before it walks the memory.
	void Validate( CValidator &validator, const char *pchName );

protected:
	// A further descriptor that ends the thread's sleep when it is readable, or -1. Asked before every sleep.
	virtual int GetNetworkWaitDescriptor() { return -1; }

	// Called on the worker thread when it starts, and on the thread that has stopped it. A server that runs beside the
	// engine in one process overrides this to do nothing.
	virtual void BecomeMainThread() { DeclareMainThread(); }

	// For a caller that holds m_mutexPipeList. The first element is the listening pipe, or NULL.
	const CUtlLinkedList< CServerPipe * > &GetServerPipes() const { return m_ListPServerPipes; }

	// Guards the list of pipes and the pipes in it.
	CThreadMutex m_mutexPipeList;

private:
	class CThreadClient : public CThread
	{
	public:
		explicit CThreadClient( CIPCServer &server );

	private:
		int Run() override;

		CIPCServer &m_server;
	};

	void Thread_MainLoop();
	void ServeUntil( const CDeadline &deadline, bool bWorkLeft, CPipeWaiter &waiter );

	bool BWatchPipes( CPipeWaiter &waiter );
	bool BServiceReadyPipes( const CPipeWaiter &waiter );
	void ServicePipe( CServerPipe *pServerPipe );
	void HandleRequest( CServerPipe *pServerPipe, CUtlBuffer &bufRequest );
	void AcceptConnection();
	void Listen();
	void HandleHello( HTavokPipe hPipe, CUtlBuffer &bufIn, CUtlBuffer &bufOut );
	void CheckClientProcesses();
	void ResetPipeList();
	CDeadline StartInterval();

	CScheduledFunction< CIPCServer > m_ScheduledCheckClientProcesses{ this, &CIPCServer::CheckClientProcesses };

	// The low 16 bits of a pipe's handle are its index here, and the high 16 bits a serial number. Element 0 is the
	// listening pipe, or NULL.
	CUtlLinkedList< CServerPipe * > m_ListPServerPipes;
	uint16 m_usNextPipeSerial = 0;
	std::atomic< bool > m_bAcceptPaused = false;  // accept has failed, say with EMFILE; the next ServicePipes tries again

	HTavokPipe m_hServicedPipe = k_hTavokPipeInvalid;
	HTavokPipe m_hCurrentServerPipe = k_hTavokPipeInvalid;

	std::atomic< bool > m_bThreadEnabled = true;
	std::atomic< bool > m_bThreadActive = false;
	CThreadClient m_ThreadClient{ *this };

	CFrameFunctionMgr m_FrameFunctionMgr;
	CJobMgr m_JobMgr;

	CUtlString m_strServerName;
	bool m_bInitialized = false;
	bool m_bCrossProcess = false;
	bool m_bCrossSession = false;
};
