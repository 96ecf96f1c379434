// The server's life and its thread. Pipes and requests are in ipcserver.pipes.cpp.

#include "common/ipc/ipcserver.h"

#include "common/ipc/interfacemap.trace.h"
#include "common/ipc/pipes.h"
#include "common/ipc/pipewaiter.h"
#include "common/ipc/workthreadpoolsignal.h"
#include "core0/coroutine.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"
#include "corestd/commandline.h"
#include "public/rtime.h"

#include <mutex>

namespace
{
CCommandLineParam s_paramSingleCore( "-single_core", "Force Tavok to run on your primary CPU only" );

void SetClocks()
{
	// Plat_FloatTime counts in seconds and CSTime takes microseconds: 2.5 becomes 2,500,000.
	CRTime::RefreshCurrentTime();
	CSTime::SetServerTimeCur( uint64( Plat_FloatTime() * std::micro::den ) );
}

void MarkProfilerFrame()
{
	if ( g_ZProfProfilesRunningCount == 0 )
		return;

	TavokZProf::CZProfile *pProfile = GetOrCreateThreadZProfile();
	if ( !pProfile->m_pchName )
		pProfile->m_pchName = "Tavok3 Client Engine";
	pProfile->MarkFrame();
}

bool BSleep( CPipeWaiter &waiter, uint32 cMilliseconds )
{
	ZPROF_SCOPE( "CIPCServer::Thread_MainLoop() -- Sleep", Sleeping );
	return waiter.BWait( cMilliseconds );
}
}  // namespace

CIPCServer::CIPCServer()
{
	// Creates element 0 of the list, into which Listen later puts the listening pipe.
	ResetPipeList();
	srand( time( NULL ) );
	m_JobMgr.RegisterFrameFunctions( m_FrameFunctionMgr );
	m_FrameFunctionMgr.Register( GScheduledFunctionMgr().GetFrameFunction() );
}

CIPCServer::~CIPCServer()
{
	// The thread has to end before the frame function is deregistered, because its main loop runs
	// the frame functions.
	CIPCServer::ShutdownIPC();
	m_FrameFunctionMgr.Deregister( GScheduledFunctionMgr().GetFrameFunction() );
	StopIPCLogging();
}

bool CIPCServer::InitIPC( const char *pchName, bool bCrossProcess, bool bCrossSession, bool bStartThread )
{
	const CUtlString strServerName = BuildIPCServerName( pchName, bCrossProcess );
	AssertAs( !m_bInitialized || ( m_bCrossProcess == bCrossProcess && m_bCrossSession == bCrossSession ),
		"error: InitIPC called on an initialized IPCServer with conflicting cross-process/session flag." );
	AssertAs( bCrossProcess || !bCrossSession, "error: IPCServer can't be cross user session but not cross process." );
	if ( m_bInitialized )
		return true;

	AssertAs( !m_ThreadClient.IsThreadRunning(), "m_ThreadClient.IsAlive() == false" );
	// Set before Listen and StartThread: Listen reads the name and the session flag, and the
	// thread may handle requests at once.
	m_strServerName = strServerName;
	m_bInitialized = true;
	m_bCrossProcess = bCrossProcess;
	m_bCrossSession = bCrossSession;
	SetClocks();

	if ( bCrossProcess )
		Listen();

	// StopThread leaves this false, so a restart must set it again. If it stays false, later calls
	// of StartThread fail too.
	m_bThreadEnabled = bStartThread;
	if ( bStartThread )
		StartThread();

	if ( IPCServerMapAndMutex_t *pServerMap = GetIPCServerMap() )
	{
		std::lock_guard lock( pServerMap->m_mutex );
		// The first server with a name keeps the entry. ShutdownIPC therefore removes the entry
		// only if it points to this server.
		if ( !pServerMap->m_Map.HasElement( m_strServerName ) )
			pServerMap->m_Map.Insert( m_strServerName, this );
	}
	return true;
}

void CIPCServer::ShutdownIPC()
{
	if ( IPCServerMapAndMutex_t *pServerMap = GetIPCServerMap() )
	{
		std::lock_guard lock( pServerMap->m_mutex );
		if ( pServerMap->m_Map.FindOrDefault( m_strServerName ) == this )
			pServerMap->m_Map.Remove( m_strServerName );
	}

	// The order matters: the thread uses the pipes and may schedule the client check again, so it
	// ends before the check is cancelled and the pipes are deleted.
	StopThread();
	m_ScheduledCheckClientProcesses.Cancel();
	ResetPipeList();
	m_bInitialized = false;
	m_bCrossProcess = false;
}

bool CIPCServer::BMainLoop( uint64 *pcCyclesOnce, uint64 *pcCyclesRepeated )
{
	return m_FrameFunctionMgr.BRunFrame( pcCyclesOnce, pcCyclesRepeated );
}

bool CIPCServer::StartThread()
{
	// The exchange lets one of several simultaneous callers through. The flag is up before the
	// thread exists, and is taken back below if Start fails.
	if ( !m_bThreadEnabled || m_bThreadActive.exchange( true ) )
		return false;

	if ( m_ThreadClient.Start() )
		return true;
	m_bThreadActive = false;
	return false;
}

// The thread is never terminated: it would leave locks held and objects half changed.
void CIPCServer::StopThread()
{
	// Read before the thread is disabled, because the loop clears the flag itself on its way out.
	const bool bWasActive = m_bThreadActive;
	m_bThreadEnabled = false;
	// Wakes the thread, which might otherwise sleep until its interval ends.
	if ( bWasActive )
		CWorkThreadPoolSignal::Get().Signal();

	if ( m_ThreadClient.Join() && bWasActive )
		BecomeMainThread();
}

CIPCServer::CThreadClient::CThreadClient( CIPCServer &server ) : m_server( server )
{
	SetName( "CIPCServer::m_ThreadClient" );
}

int CIPCServer::CThreadClient::Run()
{
	srand( time( NULL ) ^ reinterpret_cast< uintptr_t >( &m_server ) );
	m_server.Thread_MainLoop();
	return 0;
}

void CIPCServer::Thread_MainLoop()
{
	BecomeMainThread();
	g_pWorkThreadPoolSignal = &CWorkThreadPoolSignal::Get();

	CPipeWaiter waiter;
	while ( m_bThreadEnabled )
	{
		// Started before the work, so the work counts towards the interval: after 20 ms of a 50 ms
		// interval, ServeUntil has 30 ms left.
		const CDeadline deadline = StartInterval();
		MarkProfilerFrame();
		SetClocks();
		ServicePipes();
		const bool bWorkLeft = BMainLoop( NULL, NULL );
		ServeUntil( deadline, bWorkLeft, waiter );
	}

	g_pWorkThreadPoolSignal = NULL;
	Coroutine_ReleaseThreadMemory();
	// Must come last. Once this is false, WaitForStoppingThread lets clients' threads run request
	// handlers themselves.
	m_bThreadActive = false;
}

CDeadline CIPCServer::StartInterval()
{
	// From microseconds to whole milliseconds: 50,000 gives 50, and anything below 1,000 gives 0.
	return CDeadline( GetMainLoopSleepMicroseconds() / 1000 );
}

// Between two steps of the main loop, handles requests, finished work items and network data as soon as they arrive.
void CIPCServer::ServeUntil( const CDeadline &deadline, bool bWorkLeft, CPipeWaiter &waiter )
{
	CWorkThreadPoolSignal &signal = CWorkThreadPoolSignal::Get();
	while ( m_bThreadEnabled && !deadline.BHasPassed() )
	{
		// A frame function that ran after the job manager's may have woken a job.
		bWorkLeft |= BWatchPipes( waiter ) || m_JobMgr.BHasReadyJobs();
		// BWatchPipes has cleared the waiter, so both descriptors are added again in each round. A
		// negative one is left out.
		for ( int fd : { signal.GetDescriptor(), GetNetworkWaitDescriptor() } )
		{
			if ( fd >= 0 )
				waiter.BAdd( fd );
		}

		// With work left this only polls, and the loop goes on even if nothing is ready. Otherwise
		// a wait that ends with nothing ready has used up the interval.
		if ( !BSleep( waiter, bWorkLeft ? 0 : deadline.GetMillisecondsLeft() ) && !bWorkLeft )
			return;

		// Cleared before the finished work is handled, so a signal that arrives meanwhile stays
		// set and ends the next wait.
		if ( waiter.BIsReady( signal.GetDescriptor() ) )
			signal.Clear();
		BServiceReadyPipes( waiter );
		bWorkLeft = m_FrameFunctionMgr.BRunUntilCompletedPass();
	}
}

void CIPCServer::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CIPCServer", this, pchName );
	// Must precede the lock below: the thread takes m_mutexPipeList in its loop, so waiting for it
	// with the lock held could deadlock.
	StopThread();

	std::lock_guard lock( m_mutexPipeList );
	ValidateOwned( m_ListPServerPipes );
	for ( CServerPipe *pServerPipe : m_ListPServerPipes )
	{
		validator.ClaimMemory( pServerPipe );
		if ( pServerPipe )
			pServerPipe->Validate( validator, "m_ListPServerPipes" );
	}
	ValidateOwned( m_FrameFunctionMgr, m_JobMgr, m_strServerName );
}
