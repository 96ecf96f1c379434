/*
 * Sends requests over pipes and parks the replies where the callers can keep pointing into them. A
 * call looks up its pipe by handle, holds a shared_ptr to it during the exchange, passes on any
 * debug text, and stores the reply in a list that belongs to the calling thread. m_mutex puts
 * interface calls in a row, while m_mutexLists covers lookups and changes of the lists, so a pipe
 * can be released while another thread waits on it. Where a call needs both, m_mutex comes first.
 * Polling for callbacks empties the thread's reply list again.
 */
#include "common/ipc/ipcclient.h"

#include "common/ipc/iipcserver.h"
#include "common/ipc/pipes.h"
#include "core0/process.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"

#include <deque>
#include <mutex>
#include <set>
#include <stdlib.h>
#include <string>

namespace
{
// The newest reply plus 2,000 older ones. The reply to a thread's call 1 survives calls 2 to 2001,
// and call 2002 drops it.
constexpr size_t k_cReplyBuffersPerThread = 2001;
constexpr size_t k_cchLongestDebugLine = 511;

// The profiler knows a scope by the address of its name, so each name is kept once and for good.
const char *GetProfilerScopeName( const char *pchInterface, const char *pchMethod )
{
	// Without a running profile this avoids the formatting, the lock and the growth of the set.
	if ( g_ZProfProfilesRunningCount == 0 )
		return "CIPCClient::CallInterfaceFunction";

	static constinit CThreadMutex s_mutex;
	// Never deleted, so the names outlast static destruction. A set does not move its elements on
	// insertion, so pointers handed out earlier stay valid.
	static std::set< std::string > &s_setNames = *new std::set< std::string >;

	char rgchName[128];
	Q_snprintf( rgchName, sizeof( rgchName ), "%s::%s", pchInterface, pchMethod );
	std::lock_guard lock( s_mutex );
	return s_setNames.insert( rgchName ).first->c_str();
}

// A game reads no configuration of the engine, so this is a variable of its environment.
bool BAllowsOtherAccounts()
{
	const char *pchAllow = getenv( "TavokAllowOtherAccountsOnPipe" );
	return pchAllow && Q_atoi( pchAllow ) != 0;
}

// The server needs the process id to notice when this process dies. The pipe works even if the hello fails.
void SayHello( CClientPipe &clientPipe )
{
	CUtlBuffer buf, bufRet;
	buf.PutUnsignedChar( k_EClientCommandConnectPipe );
	buf.PutUnsignedInt( k_unPipeProtocolVersion );
	buf.PutUnsignedInt( ThreadGetCurrentProcessId() );
	buf.PutUnsignedInt( ThreadGetCurrentId() );
	// The reply starts with the server's process id. If it equals ours, a loopback connection was
	// opened within one process.
	if ( clientPipe.BWriteAndReadResult( buf, bufRet ) && bufRet.GetUnsignedInt() == ThreadGetCurrentProcessId() )
		Msg( "IPC server is in my process - could/should be using an in process pipe\n" );
}
}  // namespace

// The latest replies that one thread has received. A reply stays where it is while others come and go.
class CIPCClient::CReplyBuffers
{
public:
	CUtlBuffer &Add()
	{
		if ( m_buffers.size() == k_cReplyBuffersPerThread )
			m_buffers.pop_front();
		return m_buffers.emplace_back();
	}

	void RemoveAll() { m_buffers.clear(); }

	void Validate( CValidator &validator, const char *pchName )
	{
		for ( CUtlBuffer &buf : m_buffers )
			buf.Validate( validator, pchName );
	}

private:
	// A deque, because adding at the back and removing at the front leave references to the other
	// elements valid. A vector would move them as it grows.
	std::deque< CUtlBuffer > m_buffers;
};

CIPCClient::CIPCClient( IIPCServer *pLocalIPCServer ) : m_pLocalIPCServer( pLocalIPCServer )
{
	// Fills index 0 with NULL, so the first pipe gets handle 1 and 0 can mean failure.
	// CountOpenPipes subtracts this element.
	m_ListPClientPipes.AddToTail();
	srand( time( NULL ) ^ reinterpret_cast< uintptr_t >( this ) );
}

CIPCClient::~CIPCClient()
{
	// The lists belong to the client, not to the threads: what an ended thread received stays
	// until here.
	for ( CReplyBuffers *pReplyBuffers : m_VecPVecFuncCallReturnBuffer )
		delete pReplyBuffers;
}

HTavokPipe CIPCClient::ConnectToServer( const char *pchName, bool bGlobal )
{
	std::shared_ptr< CClientPipe > pClientPipe = std::make_shared< CClientPipe >( m_pLocalIPCServer );
	// Tried first, because a pipe within the process needs neither the hello nor the check of the
	// server's account.
	if ( !BConnectInProcess( *pClientPipe, BuildIPCServerName( pchName, bGlobal ) ) )
	{
		if ( !pClientPipe->BConnect( pchName ) )
			return k_hTavokPipeInvalid;
		SayHello( *pClientPipe );
		if ( !BAllowsOtherAccounts() && !pClientPipe->BIsServerTrusted() )
			return k_hTavokPipeInvalid;
	}

	// Locked only now, since connecting and the hello may wait for the server. The index in the
	// list becomes the handle.
	std::lock_guard lock( m_mutexLists );
	return m_ListPClientPipes.AddToTail( std::move( pClientPipe ) );
}

bool CIPCClient::BConnectInProcess( CClientPipe &clientPipe, const char *pchFullName )
{
	IPCServerMapAndMutex_t *pServerMap = m_pLocalIPCServer ? m_pLocalIPCServer->GetIPCServerMap() : NULL;
	if ( !pServerMap )
		return false;
	// The map's lock ends with this statement, before CreateServerPipe takes the lock of the
	// server's pipe list.
	if ( std::lock_guard lock( pServerMap->m_mutex ); !pServerMap->m_Map.HasElement( pchFullName ) )
		return false;

	// CIPCServer returns from this with its pipe list locked, and FinishAcceptedPipe unlocks it.
	// Its thread therefore cannot see the pipe half connected, and no path between the two may
	// return early.
	CServerPipe *pServerPipe = m_pLocalIPCServer->CreateServerPipe();
	clientPipe.InitInProcess();
	pServerPipe->ConnectInProcess( &clientPipe );
	clientPipe.ConnectToServerPipe( pServerPipe );
	m_pLocalIPCServer->FinishAcceptedPipe( pServerPipe );
	return true;
}

bool CIPCClient::ReleasePipe( HTavokPipe hPipe )
{
	const std::shared_ptr< CClientPipe > pClientPipe = GetClientPipe( hPipe );
	if ( !pClientPipe )
		return false;

	// Raised before the pipe leaves the list, so CountOpenPipes cannot report 0 while Release
	// still runs. With one pipe open it gives 1, briefly 2, then 1 during Release, and 0 at the
	// end.
	m_cPipesBeingReleased++;
	const bool bRemoved = BRemovePipe( hPipe, pClientPipe.get() );
	if ( bRemoved )
		pClientPipe->Release();
	m_cPipesBeingReleased--;
	return bRemoved;
}

bool CIPCClient::BPingPipe( HTavokPipe hPipe )
{
	const std::shared_ptr< CClientPipe > pClientPipe = GetClientPipe( hPipe );
	if ( !pClientPipe )
		return false;

	CUtlBuffer buf, bufRet;
	buf.PutUnsignedChar( k_EClientCommandPing );
	if ( pClientPipe->BWriteAndReadResult( buf, bufRet, false ) && bufRet.TellPut() == 1 &&
		bufRet.GetUnsignedChar() == k_EClientCommandPing )
		return true;

	BRemovePipe( hPipe, pClientPipe.get() );
	return false;
}

// Returns false if another thread has removed the pipe first. The handle may name a new pipe by then.
bool CIPCClient::BRemovePipe( HTavokPipe hPipe, const CClientPipe *pClientPipe )
{
	std::lock_guard lock( m_mutexLists );
	// The caller's shared_ptr keeps the old pipe alive, so a new pipe cannot have the same
	// address. GetClientPipe locks m_mutexLists again, which needs a recursive mutex.
	if ( GetClientPipe( hPipe ).get() != pClientPipe )
		return false;

	m_ListPClientPipes.Free( hPipe );
	return true;
}

std::shared_ptr< CClientPipe > CIPCClient::GetClientPipe( HTavokPipe hPipe ) const
{
	std::lock_guard lock( m_mutexLists );
	return m_ListPClientPipes.IsValidIndex( hPipe ) ? m_ListPClientPipes[hPipe] : NULL;
}

int CIPCClient::CountOpenPipes() const
{
	std::lock_guard lock( m_mutexLists );
	return m_ListPClientPipes.Count() - 1 + m_cPipesBeingReleased;
}

CUtlBuffer &CIPCClient::CallInterfaceFunction(
	HTavokPipe hPipe, CUtlBuffer &bufRequest, const char *pchInterface, const char *pchMethod )
{
	std::lock_guard lock( m_mutex );
	ZPROF_SCOPE( GetProfilerScopeName( pchInterface, pchMethod ), IPC );
	m_cIPCCalls++;

	CUtlBuffer bufRet, bufDebugText;
	const std::shared_ptr< CClientPipe > pClientPipe = GetClientPipe( hPipe );
	// A bad handle or a failed exchange still runs on to the end, where an empty reply is stored,
	// so the returned reference is valid in every case.
	AssertAs( pClientPipe, "Invalid pipe handle specified" );
	if ( pClientPipe && pClientPipe->BWriteAndReadResult( bufRequest, bufRet, true, &bufDebugText ) &&
		bufDebugText.TellPut() > 0 )
		SpewDebugTextByLine( bufDebugText );

	// Only now, because the host's hook for debug text may poll for callbacks, which frees the thread's replies.
	CUtlBuffer &bufKept = GetReplyBuffersOfThread().Add();
	bufKept.Swap( bufRet );
	return bufKept;
}

void CIPCClient::SpewDebugTextByLine( CUtlBuffer &bufDebugText )
{
	// The condition also reads the command byte, and the text starts right after it.
	AssertAs(
		bufDebugText.GetUnsignedChar() == k_EClientCommandDebugText, "bufDebugText.GetUint8() == k_EClientCommandDebugText" );

	std::string_view text = bufDebugText.PeekRemaining();
	text = text.substr( 0, text.find( '\0' ) );
	while ( !text.empty() )
	{
		// Every line but the last is cut to the limit.
		const size_t cchLine = std::min( text.find( '\n' ), text.size() - 1 ) + 1;
		// The newline belongs to its line. "ab\ncd" gives min( 2, 4 ) + 1 = 3 characters, then
		// "cd" has no newline and gives min( npos, 1 ) + 1 = 2, which is all that is left.
		const bool bLast = cchLine == text.size();
		SpewDebugText( CUtlString( text.substr( 0, bLast ? cchLine : std::min( cchLine, k_cchLongestDebugLine ) ) ) );
		// Removes the whole line, not just the part that was passed on, so the cut-off end is
		// dropped instead of appearing as a line of its own.
		text.remove_prefix( cchLine );
	}
}

CIPCClient::CReplyBuffers &CIPCClient::GetReplyBuffersOfThread()
{
	CReplyBuffers *pReplyBuffers = static_cast< CReplyBuffers * >( m_ReplyBuffersOfThread.Get() );
	if ( !pReplyBuffers )
	{
		pReplyBuffers = new CReplyBuffers;
		m_ReplyBuffersOfThread.Set( pReplyBuffers );
		std::lock_guard lock( m_mutexLists );
		m_VecPVecFuncCallReturnBuffer.AddToTail( pReplyBuffers );
	}
	return *pReplyBuffers;
}

bool CIPCClient::BGetCallback( HTavokPipe hPipe, CallbackMsg_t *pCallbackMsg )
{
	const std::shared_ptr< CClientPipe > pClientPipe = GetClientPipe( hPipe );
	if ( !pClientPipe )
		return false;
	// An invalid handle has returned above and left the replies alone. An empty queue frees the
	// thread's replies from all pipes, not just from this one.
	if ( pClientPipe->BGetCallback( pCallbackMsg ) )
		return true;

	// The host has finished a frame, so it is done with the strings that its calls returned.
	if ( void *pvReplyBuffers = m_ReplyBuffersOfThread.Get() )
		static_cast< CReplyBuffers * >( pvReplyBuffers )->RemoveAll();
	return false;
}

void CIPCClient::FreeLastCallback( HTavokPipe hPipe )
{
	if ( const std::shared_ptr< CClientPipe > pClientPipe = GetClientPipe( hPipe ) )
		pClientPipe->FreeLastCallback();
}

void CIPCClient::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CIPCClient", this, pchName );
	// Waits for a running interface call to finish. Taking both locks in one step cannot deadlock
	// with a call that holds the first and wants the second.
	std::scoped_lock lock( m_mutex, m_mutexLists );

	ValidateOwned( m_ListPClientPipes );
	for ( const std::shared_ptr< CClientPipe > &pClientPipe : m_ListPClientPipes )
	{
		if ( pClientPipe )
			pClientPipe->Validate( validator, "m_ListPClientPipes" );
	}

	ValidateOwned( m_VecPVecFuncCallReturnBuffer );
	for ( CReplyBuffers *pReplyBuffers : m_VecPVecFuncCallReturnBuffer )
	{
		validator.ClaimMemory( pReplyBuffers );
		pReplyBuffers->Validate( validator, "m_VecPVecFuncCallReturnBuffer" );
	}
}
