#include "common/ipc/ipcserver.h"

#include "common/ipc/interfacemap.trace.h"
#include "common/ipc/peeraccount.h"
#include "common/ipc/pipes.h"
#include "common/ipc/pipewaiter.h"
#include "common/ipc/processpipe.h"
#include "common/ipc/workthreadpoolsignal.h"
#include "core0/process.h"
#include "core1/convar.h"

#include <mutex>

namespace
{
ConVar s_bAllowOtherAccountsOnPipe( "@bAllowOtherAccountsOnPipe", "0", FCVAR_NONE,
	"Lets every account of this machine connect to the engine, and so act as the account that runs it" );

constexpr int k_cPipeIndexBits = 16;
constexpr int k_iLastPipeIndex = ( 1 << k_cPipeIndexBits ) - 1;

constexpr int k_iMasterServerPipeIndex = 0;
constexpr uint16 k_usMasterPipeSerial = 1;

constexpr int64 k_cMicroSecBetweenClientChecks = 2'000'000;

constexpr HTavokPipe MakePipeHandle( uint16 usSerial, int iPipe )
{
	return uint32( usSerial ) << k_cPipeIndexBits | iPipe;
}

constexpr HTavokPipe k_hMasterPipe = MakePipeHandle( k_usMasterPipeSerial, k_iMasterServerPipeIndex );

// After the server's thread is told to stop, it may still finish one pass of the main loop. From then on a client's call runs
// on the client's own thread. This waits, so that the two never run at the same time.
void WaitForStoppingThread( CIPCServer &server, const CThread &thread )
{
	while ( !server.BThreadEnabled() && server.BThreadActive() && ThreadGetCurrentId() != thread.GetThreadId() )
		ThreadSleep( 1 );
}
}  // namespace

void CIPCServer::ResetPipeList()
{
	std::lock_guard lock( m_mutexPipeList );
	for ( CServerPipe *pServerPipe : m_ListPServerPipes )
		delete pServerPipe;
	m_ListPServerPipes.RemoveAll();
	Assert( k_iMasterServerPipeIndex == m_ListPServerPipes.AddToTail() );
	m_usNextPipeSerial = k_usMasterPipeSerial + 1;
}

void CIPCServer::Listen()
{
	CServerPipe *pMasterPipe = new CServerPipe( this, k_hMasterPipe );
	pMasterPipe->InitPipe( m_strServerName, m_bCrossSession, 0, 0, 0 );

	std::lock_guard lock( m_mutexPipeList );
	m_ListPServerPipes[k_iMasterServerPipeIndex] = pMasterPipe;
}

CServerPipe *CIPCServer::GetServerPipe( HTavokPipe hPipe )
{
	// A client's thread may be growing the list.
	std::lock_guard lock( m_mutexPipeList );
	const int iPipe = hPipe & k_iLastPipeIndex;
	CServerPipe *pServerPipe = m_ListPServerPipes.IsValidIndex( iPipe ) ? m_ListPServerPipes[iPipe] : NULL;
	return pServerPipe && pServerPipe->GetHandle() == hPipe ? pServerPipe : NULL;
}

CServerPipe *CIPCServer::CreateServerPipe()
{
	m_mutexPipeList.Lock();
	const int iPipe = m_ListPServerPipes.AddToTail();
	return m_ListPServerPipes[iPipe] = new CServerPipe( this, MakePipeHandle( m_usNextPipeSerial++, iPipe ) );
}

void CIPCServer::FinishAcceptedPipe( CServerPipe *pServerPipe )
{
	pServerPipe->GetSocketPipe().QueueWrites();
	m_mutexPipeList.Unlock();

	// The thread may be asleep on a set of descriptors that lacks the new one.
	if ( m_bThreadActive )
		CWorkThreadPoolSignal::Get().Signal();
}

void CIPCServer::ReleaseServerPipe( HTavokPipe hPipe )
{
	CServerPipe *pServerPipe = GetServerPipe( hPipe );
	if ( !pServerPipe || hPipe == k_hMasterPipe )
		return;

	m_ListPServerPipes.Free( hPipe & k_iLastPipeIndex );
	pServerPipe->PrepareRelease();
	delete pServerPipe;
}

void CIPCServer::ReleaseInProcessPipe( HTavokPipe hPipe )
{
	WaitForStoppingThread( *this, m_ThreadClient );
	std::lock_guard lock( m_mutexPipeList );
	if ( CServerPipe *pServerPipe = GetServerPipe( hPipe ) )
	{
		Assert( pServerPipe->BIsInProcessPipe() );
		ReleaseServerPipe( hPipe );
	}
}

void CIPCServer::ServicePipes()
{
	WaitForStoppingThread( *this, m_ThreadClient );
	const CDeadline deadline = StartInterval();
	m_bAcceptPaused = false;

	// Without the deadline, a few clients that call in a loop would keep the main loop from ever running.
	CPipeWaiter waiter;
	bool bBusy;
	do
	{
		const bool bRequestWaits = BWatchPipes( waiter );
		bBusy = ( waiter.BWait( 0 ) || bRequestWaits ) && BServiceReadyPipes( waiter );
	} while ( bBusy && !deadline.BHasPassed() );
}

// Fills the waiter with what each pipe waits for. Returns true if a pipe holds a whole request already, which no wait
// would show.
bool CIPCServer::BWatchPipes( CPipeWaiter &waiter )
{
	std::lock_guard lock( m_mutexPipeList );
	waiter.Clear();

	bool bRequestWaits = false;
	for ( CServerPipe *pServerPipe : m_ListPServerPipes )
	{
		if ( !pServerPipe || ( pServerPipe->GetHandle() == k_hMasterPipe && m_bAcceptPaused ) )
			continue;

		CSocketPipe &socket = pServerPipe->GetSocketPipe();
		if ( socket.GetWaitHandle() >= 0 )
			waiter.BAdd( socket.GetWaitHandle(), socket.BHasQueuedWrites() );
		bRequestWaits |= socket.BHasFrame() && !socket.BHasQueuedWrites();
	}
	return bRequestWaits;
}

// One pass: at most one new connection, and at most one request from each pipe. Returns true if anything happened.
bool CIPCServer::BServiceReadyPipes( const CPipeWaiter &waiter )
{
	std::lock_guard lock( m_mutexPipeList );
	bool bBusy = false;
	for ( int iPipe : m_ListPServerPipes.Slots() )
	{
		CServerPipe *pServerPipe = m_ListPServerPipes[iPipe];
		if ( !pServerPipe )
			continue;

		CSocketPipe &socket = pServerPipe->GetSocketPipe();
		if ( !waiter.BIsReady( socket.GetWaitHandle() ) && ( !socket.BHasFrame() || socket.BHasQueuedWrites() ) )
			continue;

		bBusy = true;
		if ( iPipe == k_iMasterServerPipeIndex )
			AcceptConnection();
		else
			ServicePipe( pServerPipe );
	}
	return bBusy;
}

// A client can read the account's tokens and start programs in its name, so only that account and root may connect.
void CIPCServer::AcceptConnection()
{
	const bool bListFull = m_ListPServerPipes.Count() > k_iLastPipeIndex;
	IProcessPipe *pPipe = bListFull ? NULL : m_ListPServerPipes[k_iMasterServerPipeIndex]->Accept();

	// A connection that cannot be accepted keeps the listening socket readable, and the thread would never sleep.
	m_bAcceptPaused = !pPipe;
	if ( !pPipe || !( s_bAllowOtherAccountsOnPipe.GetBool() || BIsPeerTrusted( pPipe->GetPipeHandle() ) ) )
	{
		delete pPipe;
		return;
	}

	CServerPipe *pServerPipe = CreateServerPipe();
	pServerPipe->SetInternalPipe( pPipe );
	FinishAcceptedPipe( pServerPipe );
}

// A pipe's next request is not read until its last reply has left, so a client that does not read costs one reply's memory.
void CIPCServer::ServicePipe( CServerPipe *pServerPipe )
{
	CSocketPipe &socket = pServerPipe->GetSocketPipe();
	m_hServicedPipe = pServerPipe->GetHandle();

	bool bConnected = true;
	if ( socket.BHasQueuedWrites() )
		bConnected = socket.BFlush();
	else if ( !socket.BHasFrame() )
		bConnected = socket.BReceiveWithoutWaiting();

	CUtlBuffer bufRequest;
	const bool bHasRequest = bConnected && socket.BHasFrame() && !socket.BHasQueuedWrites();
	if ( bHasRequest && socket.BRead( bufRequest ) )
		HandleRequest( pServerPipe, bufRequest );
	else if ( bHasRequest || !bConnected )
		ReleaseServerPipe( m_hServicedPipe );

	m_hServicedPipe = k_hTavokPipeInvalid;
}

// Everything that the request makes the server write on this pipe leaves in one send.
void CIPCServer::HandleRequest( CServerPipe *pServerPipe, CUtlBuffer &bufRequest )
{
	const HTavokPipe hPipe = pServerPipe->GetHandle();
	pServerPipe->GetSocketPipe().HoldWrites();

	CUtlBuffer bufRet;
	const bool bHasReply = HandleMessage( hPipe, bufRequest, bufRet );
	if ( !GetServerPipe( hPipe ) )
		return;

	bool bWritten = !bHasReply || pServerPipe->WriteResult( bufRet );
	if ( bHasReply && bWritten )
		pServerPipe->SendDebugText();
	else
		pServerPipe->DiscardDebugText();

	bWritten &= pServerPipe->GetSocketPipe().BFlush();
	AssertAs( bWritten, "pServerPipe->WriteResult( bufRet )" );
}

bool CIPCServer::HandleMessageOnPipe( HTavokPipe hPipe, CUtlBuffer &bufIn, CUtlBuffer &bufOut )
{
	WaitForStoppingThread( *this, m_ThreadClient );
	std::lock_guard lock( m_mutexPipeList );
	m_hServicedPipe = hPipe;
	const bool bHasReply = HandleMessage( hPipe, bufIn, bufOut );
	m_hServicedPipe = k_hTavokPipeInvalid;

	if ( CServerPipe *pServerPipe = GetServerPipe( hPipe ) )
		bHasReply ? pServerPipe->SendDebugText() : pServerPipe->DiscardDebugText();
	return bHasReply;
}

bool CIPCServer::HandleMessage( HTavokPipe hPipe, CUtlBuffer &bufIn, CUtlBuffer &bufOut )
{
	CServerPipe *pServerPipe = GetServerPipe( hPipe );
	m_hCurrentServerPipe = hPipe;
	SetIPCSpewCaller( hPipe, pServerPipe ? pServerPipe->GetProcessName() : "unknown" );

	bool bHasReply = false;
	switch ( bufIn.GetUnsignedChar() )
	{
	case k_EClientCommandInterface:
		bHasReply = HandleInterfaceCall( bufIn, bufOut );
		break;
	case k_EClientCommandCallback:
		if ( pServerPipe )
			pServerPipe->SerializeCallbacks();
		break;
	case k_EClientCommandReleasePipe:
		ReleaseServerPipe( hPipe );
		break;
	case k_EClientCommandPing:
		bufOut.PutUnsignedChar( k_EClientCommandPing );
		bHasReply = true;
		break;
	case k_EClientCommandConnectPipe:
		HandleHello( hPipe, bufIn, bufOut );
		bHasReply = true;
		break;
	default:
		AssertAs( false, "Unknown IPC command code" );
	}

	m_hCurrentServerPipe = k_hTavokPipeInvalid;
	return bHasReply;
}

void CIPCServer::HandleHello( HTavokPipe hPipe, CUtlBuffer &bufIn, CUtlBuffer &bufOut )
{
	if ( !m_ScheduledCheckClientProcesses.BIsScheduled() )
		m_ScheduledCheckClientProcesses.Schedule( k_cMicroSecBetweenClientChecks );
	if ( bufIn.GetUnsignedInt() != k_unPipeProtocolVersion )
	{
		for ( int iField = 0; iField < 3; iField++ )
			bufOut.PutUnsignedInt( UINT32_MAX );
		return;
	}

	const uint32 unClientProcessID = bufIn.GetUnsignedInt();
	const uint32 unClientThreadID = bufIn.GetUnsignedInt();
	bufOut.PutUnsignedInt( ThreadGetCurrentProcessId() );
	bufOut.PutUnsignedInt( ThreadGetCurrentId() );
	if ( unClientProcessID == ThreadGetCurrentProcessId() )
		Msg( "IPC client is in my process, could/should be using an in-process pipe.\n" );
	AssertAs( hPipe != k_hMasterPipe, "connectpipe should occur on the client pipe, not the master pipe" );

	if ( CServerPipe *pServerPipe = GetServerPipe( hPipe ) )
	{
		// The process id tells this server from others, and unlike the object's address it is no secret.
		const uint32 unCookie = hPipe ^ ThreadGetCurrentProcessId();
		pServerPipe->InitPipe( NULL, m_bCrossSession, unClientProcessID, unClientThreadID, unCookie );
		bufOut.PutUnsignedInt( unCookie );
	}
}

// The kernel closes a dead client's connection, unless a child of that client has inherited it. This finds those pipes.
void CIPCServer::CheckClientProcesses()
{
	m_ScheduledCheckClientProcesses.Schedule( k_cMicroSecBetweenClientChecks );

	std::lock_guard lock( m_mutexPipeList );
	uint32 unLastActive = 0;
	for ( CServerPipe *pServerPipe : m_ListPServerPipes )
	{
		const uint32 unProcessID = pServerPipe ? pServerPipe->GetClientProcessID() : 0;
		if ( unProcessID == 0 || unProcessID == unLastActive || unProcessID == ThreadGetCurrentProcessId() )
			continue;

		if ( !ThreadIsProcessActive( unProcessID ) )
		{
			// Releasing changes the list, so further dead clients wait for the next frame.
			ReleaseServerPipe( pServerPipe->GetHandle() );
			m_ScheduledCheckClientProcesses.Schedule( 1 );
			return;
		}
		unLastActive = unProcessID;
	}
}
