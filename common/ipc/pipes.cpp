// The callback queue and the server end. The client end is in pipes.client.cpp.

#include "common/ipc/pipes.h"

#include "common/ipc/processpipe.h"
#include "core0/memalloc.h"
#include "core0/process.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"
#include "public/callbacks/utils.h"

namespace
{
// A queue that has grown to this many slots gives its memory back when it runs empty.
constexpr int k_cQueueSlotsWorthFreeing = 33;

// Keeps a fetch short. The client drains a longer queue over several polls.
constexpr int k_cCallbacksPerFetch = 10;

// A client that is beyond both limits is taken to have stopped fetching.
constexpr int k_cMostCallbacksUnfetched = 10000;
// Ten minutes. The queue length and this time must both be exceeded before anything is dropped.
constexpr int64 k_cMicroSecLongestWithoutFetch = 600'000'000;

// The header takes 1 + 4 + 4 + 4 = 13 bytes, which is the size the client expects before the
// block. The buffer is cleared first, so one buffer can serve a whole run of records.
void PutCallbackRecord( CUtlBuffer &buf, const CallbackMsg_t &callback )
{
	buf.Clear();
	buf.PutUnsignedChar( k_EClientCommandCallback );
	buf.PutInt( callback.m_hTavokUser );
	buf.PutInt( callback.m_iCallback );
	buf.PutInt( callback.m_cubParam );
	buf.Put( callback.m_pubParam, callback.m_cubParam );
}

// Returns the name as the kernel keeps it, cut to 15 characters. Empty if there is no such process.
CUtlString GetNameOfProcess( uint32 unProcessID )
{
	char rgchName[16] = "";
	if ( FILE *pFile = fopen( CFormatBuffer< 32 >( "/proc/%u/comm", unProcessID ), "re" ) )
	{
		// The scan set keeps names with spaces whole. If nothing can be read, the array stays
		// empty, so the result needs no check.
		std::ignore = fscanf( pFile, "%15[^\n]", rgchName );
		fclose( pFile );
	}
	return rgchName;
}
}  // namespace

// The queue owns a copy of the block until RemoveHead frees it, so a message copied from the head
// must not be used after that. A null block or a size of zero or less still queues the callback,
// but without a block.
void CCallbackQueue::Add( HTavokUser hUser, int32 iCallback, const void *pubParam, int32 cubParam )
{
	CallbackMsg_t callback{ hUser, iCallback };
	if ( pubParam && cubParam > 0 )
	{
		callback.m_pubParam = static_cast< uint8 * >( memcpy( g_pMemAllocTavok->Alloc( cubParam ), pubParam, cubParam ) );
		callback.m_cubParam = cubParam;
	}
	m_list.AddToTail( callback );
}

// The queue must not be empty; callers check this first.
void CCallbackQueue::RemoveHead()
{
	g_pMemAllocTavok->Free( m_list.PopHead().m_pubParam );
	if ( m_list.IsEmpty() && m_list.NumAllocated() >= k_cQueueSlotsWorthFreeing )
		m_list.Purge();
}

void CCallbackQueue::RemoveAll()
{
	while ( !IsEmpty() )
		RemoveHead();
}

void CCallbackQueue::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CCallbackQueue", this, pchName );
	ValidateOwned( m_list );
	for ( const CallbackMsg_t &callback : m_list )
		validator.ClaimMemory( callback.m_pubParam );
}

CServerPipe::CServerPipe( IIPCServer *pServer, HTavokPipe hPipe )
	: m_pInternalPipe( new CCrossProcessPipe( pServer ) ), m_hPipe( hPipe ), m_pLocalIPCServer( pServer )
{}

CServerPipe::~CServerPipe()
{
	// This has to come before the next delete, because it compares the two pointers to avoid
	// freeing the in-process pipe twice.
	SetInternalPipe( NULL );
	delete m_pSingleProcessPipe;
}

void CServerPipe::InitPipe(
	const char *pchName, bool bCrossSession, uint32 unClientProcessID, uint32 unClientThreadID, uint32 unCookie )
{
	m_unClientProcessID = unClientProcessID;
	m_strProcessName = GetNameOfProcess( unClientProcessID );
	m_pInternalPipe->BCreatePipe( pchName, bCrossSession, unClientProcessID, unClientThreadID, unCookie );
}

IProcessPipe *CServerPipe::Accept()
{
	IProcessPipe *pPipe = NULL;
	if ( m_pInternalPipe->Accept( &pPipe ) )
		AssertAs( pPipe, "Accept returned true but returned a NULL pipe" );
	return pPipe;
}

// Takes ownership of the new pipe and deletes the old one, unless that is the in-process pipe,
// which the destructor frees.
void CServerPipe::SetInternalPipe( IProcessPipe *pPipe )
{
	if ( m_pInternalPipe != m_pSingleProcessPipe )
		delete m_pInternalPipe;
	m_pInternalPipe = pPipe;
}

// The client must have run InitInProcess already, since its in-process pipe is paired here. Its
// ConnectToServerPipe must come later, since that reads the pipe made here.
void CServerPipe::ConnectInProcess( CClientPipe *pClientPipe )
{
	m_pSingleProcessPipe = new CSingleProcessPipe( m_pLocalIPCServer );
	m_pSingleProcessPipe->Pair( pClientPipe->m_pSingleProcessPipe );
	SetInternalPipe( m_pSingleProcessPipe );
	m_unClientProcessID = ThreadGetCurrentProcessId();
}

void CServerPipe::PrepareRelease()
{
	m_pInternalPipe->PrepareRelease();
}

// The cast is unchecked, so the current pipe must really be a CSocketPipe.
CSocketPipe &CServerPipe::GetSocketPipe() const
{
	return *static_cast< CSocketPipe * >( m_pInternalPipe );
}

bool CServerPipe::WriteResult( CUtlBuffer &bufRet )
{
	return m_pInternalPipe->BWrite( bufRet );
}

// Only the first text of a batch is announced. The rest is collected without terminators until
// SendDebugText sends it as one frame.
void CServerPipe::AddDebugText( const char *pchText )
{
	// Once text is announced, the client waits for it.
	if ( !pchText || !pchText[0] )
		return;

	if ( !std::exchange( m_bDebugTextPendingSent, true ) )
	{
		CUtlBuffer buf;
		buf.PutUnsignedChar( k_EClientCommandDebugTextPending );
		Assert( m_pInternalPipe->BWrite( buf, false ) );
	}
	m_vecDebugText.AddCountToTail( Q_strlen( pchText ), pchText );
}

// Must follow the reply to the request, because the client takes the first frame that is not a
// notification as its reply and the next one as the text.
void CServerPipe::SendDebugText()
{
	if ( m_vecDebugText.IsEmpty() )
		return;

	CUtlBuffer buf;
	buf.PutUnsignedChar( k_EClientCommandDebugText );
	buf.Put( m_vecDebugText.Base(), m_vecDebugText.Count() );
	buf.PutChar( '\0' );
	Assert( m_pInternalPipe->BWrite( buf, false ) );
	DiscardDebugText();
}

// Sends nothing, so a client that has seen the announcement and then gets its reply would still
// wait for the text.
void CServerPipe::DiscardDebugText()
{
	m_bDebugTextPendingSent = false;
	m_vecDebugText.RemoveAll();
}

void CServerPipe::PostCallback( HTavokUser hUser, int32 iCallback, const void *pubParam, int32 cubParam )
{
	Assert( pubParam != NULL );
	Assert( cubParam > 0 );
	CheckPostingThread();
	if ( m_bCallbackQueueFlushed )
		return;

	m_QueueCallbackMsg.Add( hUser, iCallback, pubParam, cubParam );
	// A pipe whose callbacks have never been fetched has a zero time here and is not flushed.
	if ( m_QueueCallbackMsg.Count() > k_cMostCallbacksUnfetched && m_timeLastCallbackFetch.LTime() != 0 &&
		m_timeLastCallbackFetch.GetMicroSecsPassed() > k_cMicroSecLongestWithoutFetch )
	{
		Assert( !"Emptying callback queue because client didn't process them in a timely manner" );
		m_QueueCallbackMsg.RemoveAll();
		// Further callbacks are dropped until the next fetch, so the failure stays the only entry
		// in the queue.
		m_bCallbackQueueFlushed = true;

		const IPCPipeFailure_t failure{ IPCPipeFailure_t::k_EFailureFlushedCallbackQueue };
		m_QueueCallbackMsg.Add( hUser, failure.k_iCallback, &failure, sizeof( failure ) );
	}
	AnnounceCallbacks();
}

void CServerPipe::SerializeCallbacks()
{
	ZPROF_SCOPE( "CServerPipe::SerializeCallbacks()", ClientDLL );
	CheckPostingThread();
	m_timeLastCallbackFetch.SetToServerTime();
	// Both flags are reset before sending: posting works again after a flush, and the rest of a
	// long queue can be announced below.
	m_bCallbackQueueFlushed = false;
	m_bCallbacksPendingSent = false;

	// A client fetches only after an announcement.
	AssertAs( !m_QueueCallbackMsg.IsEmpty(), "false" );

	CUtlBuffer buf;
	// With 25 callbacks queued, three fetches send 10, 10 and 5, and the first two end with a new
	// announcement.
	for ( int cSent = 0; cSent < k_cCallbacksPerFetch && !m_QueueCallbackMsg.IsEmpty(); cSent++ )
	{
		PutCallbackRecord( buf, m_QueueCallbackMsg.Head() );
		Assert( m_pInternalPipe->BWrite( buf ) );
		m_QueueCallbackMsg.RemoveHead();
	}

	// A record of zeros ends the run.
	PutCallbackRecord( buf, CallbackMsg_t() );
	Assert( m_pInternalPipe->BWrite( buf, true ) );

	if ( !m_QueueCallbackMsg.IsEmpty() )
		AnnounceCallbacks();
}

// At most one announcement is sent between two fetches, however many callbacks are posted.
void CServerPipe::AnnounceCallbacks()
{
	if ( std::exchange( m_bCallbacksPendingSent, true ) )
		return;

	CUtlBuffer buf;
	buf.PutUnsignedChar( k_EClientCommandCallbacksPending );
	Assert( m_pInternalPipe->BWrite( buf, false ) );
}

// The queue has no lock, so all callbacks must come from one thread.
void CServerPipe::CheckPostingThread()
{
	// The first thread that posts or fetches becomes the one that all later calls are checked
	// against.
	if ( m_dwThreadID == 0 )
		m_dwThreadID = ThreadGetCurrentId();
	Assert( m_dwThreadID == ThreadGetCurrentId() );
}

DEFINE_VALIDATE( CServerPipe, m_QueueCallbackMsg, m_vecDebugText, m_strProcessName, m_pInternalPipe )
