#include "common/ipc/pipes.h"

#include "common/ipc/iipcserver.h"
#include "common/ipc/peeraccount.h"
#include "common/ipc/pipewaiter.h"
#include "common/ipc/processpipe.h"
#include "core0/system.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"
#include "public/callbacks/utils.h"

#include <mutex>

namespace
{
constexpr uint32 k_cMillisecondsShortCall = 5000;
constexpr uint32 k_cMillisecondsLongCall = 180000;

// The command byte, the user, the callback's id and the size of its block.
constexpr int k_cubCallbackRecordHeader = 13;

// Returns the first byte of a frame, or 0 for an empty one.
uint8 GetCommand( const CUtlBuffer &buf )
{
	return buf.TellPut() > 0 ? *static_cast< const uint8 * >( buf.Base() ) : 0;
}

// The length matters: the reply to the hello has no command byte, and may begin with any value.
bool BIsBareCommand( const CUtlBuffer &buf, EClientCommand eCommand )
{
	return buf.TellPut() == 1 && GetCommand( buf ) == eCommand;
}
}  // namespace

CClientPipe::CClientPipe( IIPCServer *pLocalIPCServer )
	: m_pInternalPipe( new CCrossProcessPipe( pLocalIPCServer ) ), m_pLocalIPCServer( pLocalIPCServer )
{}

CClientPipe::~CClientPipe()
{
	if ( m_pInternalPipe != m_pSingleProcessPipe )
		delete m_pInternalPipe;
	delete m_pSingleProcessPipe;
}

bool CClientPipe::BConnect( const char *pchName )
{
	return m_pInternalPipe->BConnectToPipe( pchName );
}

bool CClientPipe::BIsServerTrusted() const
{
	return BIsPeerTrusted( m_pInternalPipe->GetPipeHandle() );
}

void CClientPipe::InitInProcess()
{
	m_pSingleProcessPipe = new CSingleProcessPipe( m_pLocalIPCServer );
}

void CClientPipe::ConnectToServerPipe( CServerPipe *pServerPipe )
{
	m_hServerPipe = pServerPipe->GetHandle();
	m_pSingleProcessPipe->Pair( pServerPipe->m_pSingleProcessPipe );
	delete std::exchange( m_pInternalPipe, m_pSingleProcessPipe );
}

// A server without a thread handles the requests of in-process pipes on the caller's thread, without frames.
bool CClientPipe::BIsServedDirectly() const
{
	return m_pInternalPipe == m_pSingleProcessPipe && m_pLocalIPCServer && !m_pLocalIPCServer->BThreadEnabled();
}

bool CClientPipe::BWriteAndReadResult( CUtlBuffer &bufIn, CUtlBuffer &bufOut, bool bLongCall, CUtlBuffer *pbufDebugText )
{
	Assert( &bufIn != &bufOut );
	Assert( 0 == bufOut.TellPut() );
	bufOut.Clear();

	std::lock_guard lock( m_mutex );
	if ( m_bReleased || m_bConnectionEnded )
		return false;
	if ( BIsServedDirectly() )
	{
		const bool bReplied = m_pLocalIPCServer->HandleMessageOnPipe( m_hServerPipe, bufIn, bufOut );
		PollNotifications();
		m_bServerDebugTextPending &= bReplied;
		if ( !bReplied )
			return false;
	}
	else if ( !BExchange( bufIn, bufOut, bLongCall ? k_cMillisecondsLongCall : k_cMillisecondsShortCall ) )
	{
		bufOut.Clear();
		return false;
	}

	// Read the text even if nobody wants it. Otherwise it would be read as the next reply.
	CUtlBuffer bufDebugText;
	if ( m_bServerDebugTextPending && BReadDebugText( bufDebugText ) && pbufDebugText )
		pbufDebugText->Swap( bufDebugText );
	return true;
}

bool CClientPipe::BExchange( CUtlBuffer &bufIn, CUtlBuffer &bufOut, uint32 cMillisecondsLimit )
{
	if ( m_bOutOfStep && !BGetBackInStep() )
		return false;
	AssertAsOrReturn( BWrite( bufIn ), "CClientPipe::BWriteAndReadResult: BWrite failed", false );

	CDeadline deadline( cMillisecondsLimit );
	if ( BReadResult( bufOut, deadline ) )
		return true;

	// A time-out has been reported already.
	AssertAs( m_bOutOfStep, "CClientPipe::BWriteAndReadResult: BReadResult failed" );
	if ( m_bOutOfStep && BIsBareCommand( bufIn, k_EClientCommandPing ) )
		m_cPingsUnanswered++;
	return false;
}

// Reads the next frame that is not a notification. Every failure is a callback for the host, and a time-out sets m_bOutOfStep.
bool CClientPipe::BReadResult( CUtlBuffer &bufRet, CDeadline &deadline )
{
	do
	{
		bufRet.Clear();
		if ( !BWait( deadline ) )
		{
			AssertAs( false, "Stalled cross-thread pipe" );
			m_bOutOfStep = true;
			QueuePipeFailure();
			return false;
		}
		if ( !m_pInternalPipe->BRead( bufRet ) )
		{
			AssertAs( false, "bRet" );
			OnConnectionEnded();
			return false;
		}
		AssertAs( bufRet.TellPut() > 0, "bufRet.TellPut() >= sizeof(uint8)" );
	} while ( BTakeNotification( bufRet ) );
	return true;
}

bool CClientPipe::BReadDebugText( CUtlBuffer &buf )
{
	m_bServerDebugTextPending = false;
	CDeadline deadline( k_cMillisecondsLongCall );
	return BReadResult( buf, deadline );
}

// A debugger may have stopped the process for the whole wait, so under one the wait is repeated once.
bool CClientPipe::BWait( CDeadline &deadline )
{
	if ( m_pInternalPipe->BWait( deadline.GetMillisecondsLeft(), true ) )
		return true;
	if ( !Plat_IsInDebugSession() )
		return false;

	deadline.Restart();
	return m_pInternalPipe->BWait( deadline.GetMillisecondsLeft(), true );
}

bool CClientPipe::BWrite( CUtlBuffer &buf )
{
	if ( m_pInternalPipe->BWrite( buf ) )
		return true;
	OnConnectionEnded();
	return false;
}

bool CClientPipe::BWriteCommand( EClientCommand eCommand )
{
	CUtlBuffer buf;
	buf.PutUnsignedChar( eCommand );
	return BWrite( buf );
}

bool CClientPipe::BTakeNotification( const CUtlBuffer &buf )
{
	if ( BIsBareCommand( buf, k_EClientCommandCallbacksPending ) )
		m_bCallbacksPending = true;
	else if ( BIsBareCommand( buf, k_EClientCommandDebugTextPending ) )
		m_bServerDebugTextPending = true;
	else
		return false;
	return true;
}

// Takes the notifications that have arrived while no request was outstanding. Never waits.
void CClientPipe::PollNotifications()
{
	uint8 ubCommand;
	while ( m_pInternalPipe->BPeekCommand( &ubCommand ) &&
		( ubCommand == k_EClientCommandCallbacksPending || ubCommand == k_EClientCommandDebugTextPending ) )
	{
		CUtlBuffer bufRet;
		AssertOrReturn( m_pInternalPipe->BRead( bufRet ) );
		BTakeNotification( bufRet );
	}
}

// After a time-out, the reply to the abandoned request may still come, or never: the server does not reply to every
// request. So replies cannot be counted. But the server handles requests in order and replies to every ping, so whatever
// comes before the reply to the latest ping is stale.
bool CClientPipe::BGetBackInStep()
{
	// If the write fails, the loop reads what is left and fails at the end of the stream.
	AssertAs( BWriteCommand( k_EClientCommandPing ), "CClientPipe::BWriteAndReadResult: BWrite failed" );
	m_cPingsUnanswered++;

	CDeadline deadline( k_cMillisecondsLongCall );
	CUtlBuffer buf;
	while ( m_cPingsUnanswered > 0 )
	{
		if ( !BReadResult( buf, deadline ) )
			return false;

		// The records of an abandoned fetch have left the server's queue, so they are kept.
		if ( BIsBareCommand( buf, k_EClientCommandPing ) )
			m_cPingsUnanswered--;
		else if ( GetCommand( buf ) == k_EClientCommandCallback && buf.TellPut() >= k_cubCallbackRecordHeader )
			BQueueCallbackRecord( buf );
	}
	m_bOutOfStep = false;
	m_bServerDebugTextPending = false;
	return true;
}

bool CClientPipe::BGetCallback( CallbackMsg_t *pCallbackMsg )
{
	std::lock_guard lock( m_mutex );
	if ( m_bReleased )
		return false;
	if ( m_QueueCallbackMsg.IsEmpty() && !m_bConnectionEnded )
		FetchCallbacks();
	if ( m_QueueCallbackMsg.IsEmpty() )
		return false;

	*pCallbackMsg = m_QueueCallbackMsg.Head();
	return true;
}

// Fetches callbacks if the server has announced any.
void CClientPipe::FetchCallbacks()
{
	if ( m_bOutOfStep )
	{
		// Every failure is a callback, so a poll that kept trying a silent server would never let the host's loop end.
		const bool bFirstTry = m_bCallbacksPending && m_cPingsUnanswered == 0;
		const bool bFrameArrived = m_pInternalPipe->BPeekCommand( NULL ) && m_pInternalPipe->BWait( 0, false );
		if ( ( !bFirstTry && !bFrameArrived ) || !BGetBackInStep() )
			return;
	}
	if ( !m_bCallbacksPending )
		PollNotifications();
	if ( !std::exchange( m_bCallbacksPending, false ) )
	{
		// A read would not wait, and yet there is no frame. A host that waits for a result may never call, only poll.
		if ( m_pInternalPipe->BWait( 0, false ) && !m_pInternalPipe->BPeekCommand( NULL ) )
			OnConnectionEnded();
		return;
	}

	ZPROF_SCOPE( "CClientPipe::BGetCallback - RequestFromEngine", ClientDLL );
	AssertAsOrReturn( BWriteCommand( k_EClientCommandCallback ), "m_pInternalPipe->BWrite( buf )" );

	CDeadline deadline( k_cMillisecondsLongCall );
	CUtlBuffer bufRet;
	while ( BReadResult( bufRet, deadline ) && BQueueCallbackRecord( bufRet ) )
		continue;
}

// Returns false for the record that ends a run.
bool CClientPipe::BQueueCallbackRecord( CUtlBuffer &bufRecord )
{
	AssertAs( bufRecord.GetUnsignedChar() == k_EClientCommandCallback, "bufRet.GetUint8() == k_EClientCommandCallback" );
	const HTavokUser hUser = bufRecord.GetInt();
	const int32 iCallback = bufRecord.GetInt();
	const int32 cubParam = bufRecord.GetInt();
	if ( hUser == 0 && iCallback == 0 && cubParam == 0 )
		return false;

	const std::string_view param = bufRecord.PeekRemaining();
	m_QueueCallbackMsg.Add( hUser, iCallback, param.data(), std::min< int64 >( cubParam, param.size() ) );
	return true;
}

void CClientPipe::FreeLastCallback()
{
	std::lock_guard lock( m_mutex );
	if ( !m_QueueCallbackMsg.IsEmpty() )
		m_QueueCallbackMsg.RemoveHead();
}

// Tells the host only once: it may go on calling in every frame, or call while it handles that very callback.
void CClientPipe::OnConnectionEnded()
{
	if ( !std::exchange( m_bConnectionEnded, true ) )
		QueuePipeFailure();
}

void CClientPipe::QueuePipeFailure()
{
	const IPCPipeFailure_t failure{ IPCPipeFailure_t::k_EFailurePipeFail };
	m_QueueCallbackMsg.Add( k_hTavokUserInvalid, failure.k_iCallback, &failure, sizeof( failure ) );
}

void CClientPipe::Release()
{
	std::lock_guard lock( m_mutex );
	m_bReleased = true;
	if ( m_pLocalIPCServer && !m_pLocalIPCServer->BThreadEnabled() )
	{
		m_pLocalIPCServer->ReleaseInProcessPipe( m_hServerPipe );
		return;
	}

	// This is every game process: its own engine was never started. The server notices the closed connection.
	if ( m_pLocalIPCServer && !m_pLocalIPCServer->BThreadActive() )
		return;

	// The server does not reply; it closes. Notifications may still arrive before that.
	AssertAsOrReturn( BWriteCommand( k_EClientCommandReleasePipe ), "pClientPipe->BWrite( buf )" );
	CDeadline deadline( k_cMillisecondsShortCall );
	CUtlBuffer buf;
	while ( !deadline.BHasPassed() && BWait( deadline ) && m_pInternalPipe->BRead( buf ) )
		buf.Clear();
}

void CClientPipe::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CClientPipe", this, pchName );
	std::lock_guard lock( m_mutex );
	ValidateOwned( m_QueueCallbackMsg, m_pInternalPipe );
}
