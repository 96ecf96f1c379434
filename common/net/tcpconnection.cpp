/*
 * Sends and receives over TCP, either as framed messages or as a plain stream of bytes.
 * BPollConnection drives each connection: it completes a pending connect, reads a limited number
 * of times, writes what is queued and updates what the main loop waits for. Received bytes go
 * straight to the owner or are first assembled into messages, while sends pass through
 * m_sendQueue. Errors set m_bRecvEnded or m_bSendEnded and report a disconnect, so the object is
 * not deleted in the middle of its own call. GlobalInit must succeed before the first connection
 * is created.
 */
#include "common/net/tcpconnection.h"

#include "common/log/debugstats.h"
#include "common/log/logger.h"
#include "common/net/net.h"
#include "common/net/net_misc.h"
#include "common/net/netfilter.h"
#include "common/net/udpsocket.h"
#include "core0/memalloc.h"
#include "core1/convar.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

bool CTCPConnection::sm_bInitialized = false;
// Create inserts each connection and Destroy removes it. The values are plain pointers, so
// removing an entry does not free the connection.
CUtlHashMap< HConnection, CTCPConnection * > CTCPConnection::sm_THashPTCPConnection;

namespace
{
// Bounds the time that one busy connection can take from the others in a poll.
constexpr int k_cMaxReadsPerPoll = 24;
constexpr int k_cMaxConnectionsDumped = 250;

// A peer that acknowledges nothing for so long is gone. The system would try for a quarter of an hour.
constexpr int k_cMilliSecUnacknowledgedMax = 60'000;

// A connection is backlogged if this many bytes are waiting to be sent. Such connections are closed only if all
// connections together have more than k_cubBacklogOfAllMax bytes waiting.
constexpr int64 k_cubBacklogged = 1024 * 1024;
constexpr int64 k_cubBacklogOfAllMax = 96 * 1024 * 1024;

// The socket is not read while more than this waits for decryption. TCP then makes the peer send more slowly.
constexpr int64 k_cubRecvBacklogMax = 16 * 1024 * 1024;

// With TLS, the frames are inside the encrypted stream.
constexpr uint32 k_uNetFlagsUnframedSend = k_uNetFlagRawStream | k_uNetFlagRawStreamSend | k_uNetFlagSSL;
// Separate from the mask for sending, because a stream can be raw in one direction and framed in
// the other.
constexpr uint32 k_uNetFlagsUnframedRecv = k_uNetFlagRawStream | k_uNetFlagRawStreamRecv | k_uNetFlagSSL;

ConVar s_cSecBacklogAllowed( "@net_backlog_time_allowed_sec", "5" );
ConVar s_cubBacklogAllowed( "@net_backlog_bytes_allowed", "12000000" );

// Configuration files may set these two; nothing reads them.
ConVar s_bLoopback( "@net_loopback", "1" );
ConVar s_cMaxOutstandingSendThreadItem( "@MaxOutstandingSendThreadItem", "1000" );

// Counts payloads without their frame headers, before the queue takes them. RecvBytes counts what
// recv returned, including frame headers, so the two differ for the same framed traffic.
CDebugStat s_statSentBytes( "client/TCPConnection/SentBytes" );
CDebugStat s_statRecvBytes( "client/TCPConnection/RecvBytes" );
}  // namespace

void CTCPConnection::GlobalInit( ENetSizingMode eSizingMode, CFrameFunctionMgr *pFrameFunctionMgr )
{
	ZPROF_SCOPE( "CTCPConnection::GlobalInit()", ServerMain );
	if ( sm_bInitialized )
		return;

	CNet::Init( eSizingMode, pFrameFunctionMgr );
	// Without a manager, only CNet is set up and sm_bInitialized stays false. A later call with a
	// manager then runs CNet::Init again and completes the work.
	if ( !pFrameFunctionMgr )
		return;
	pFrameFunctionMgr->RegisterStatic(
		BFrameFuncRunConnections, "CTCPConnection::BFrameFuncRunConnections", k_EFrameTypeRunUntilCompleted );
	sm_bInitialized = true;
}

void CTCPConnection::GlobalShutdown()
{
	for ( int i : sm_THashPTCPConnection.Indices() )
		CNet::DestroyNetConnection( sm_THashPTCPConnection.Element( i ) );
	sm_THashPTCPConnection.Purge();
	sm_bInitialized = false;
}

// Does nothing, because CNet polls the connections.
bool CTCPConnection::BFrameFuncRunConnections( const CCycleTimer & )
{
	ZPROF_SCOPE( "CTCPConnection::BFrameFuncRunConnections", Network );
	return false;
}

CTCPConnection::CTCPConnection()
{
	AssertMsg( sm_bInitialized, "CTCPConnection not initialized, was GlobalInit called?" );
}

CTCPConnection::~CTCPConnection()
{
	CloseSocket();
	// Only a message that is still being assembled is freed here. The pointer is null once a
	// complete message has been passed on.
	g_pMemAllocTavok->Free( m_pubMsgIncoming );
}

CTCPConnection *CTCPConnection::Create( const ConnectionSetup_t &setup )
{
	CTCPConnection *pTCPConnection = new CTCPConnection;
	pTCPConnection->Init( setup );

	AssertMsg( sm_bInitialized, "CTCPConnection not initialized, was Init called?" );
	Assert( 0 != pTCPConnection->GetHConnection() );
	// Handles must be unique. Overwriting an entry would leave the older connection alive, but
	// Find could no longer reach it.
	AssertAs( !Find( setup.m_hConnection ), "PvRecordFind( unKey ) == NULL" );
	sm_THashPTCPConnection.InsertOrOverwrite( setup.m_hConnection, pTCPConnection );
	if ( setup.m_uNetFlags & k_uNetFlagNoIOCP )
		pTCPConnection->AddToPolling();
	return pTCPConnection;
}

void CTCPConnection::Destroy()
{
	// Must mirror the condition in Create. The connection leaves the polling before it is deleted,
	// so no later poll can reach freed memory.
	if ( m_uNetFlags & k_uNetFlagNoIOCP )
		RemoveFromPolling();
	CTCPConnection *pvRemove = Find( m_hConnection );
	Assert( pvRemove );
	sm_THashPTCPConnection.Remove( m_hConnection );
	// The caller must not touch the connection after this.
	delete this;
}

void CTCPConnection::DestroyAllForOwner( const netadr_t &adrLocal )
{
	ZPROF_SCOPE( "CTCPConnection::DestroyAllForOwner", Network );
	for ( int i : sm_THashPTCPConnection.Indices() )
	{
		CTCPConnection *pConnection = sm_THashPTCPConnection.Element( i );
		if ( pConnection->m_adrLocal == adrLocal )
			CNet::DestroyNetConnection( pConnection );
	}
}

void CTCPConnection::DumpConnections()
{
	int cDumped = 0;
	for ( const auto &[hConnection, pConnection] : sm_THashPTCPConnection )
	{
		// The count is compared before it is incremented, so 250 connections are printed and the
		// 251st ends the dump. With exactly 250, the loop finishes and the normal total follows.
		if ( cDumped++ == k_cMaxConnectionsDumped )
		{
			CLogger::Log( k_ELogGroupNetwork, k_ESpewMessage, 2, 2,
				"Stopping rendering after 250 connections.  (%d total connections exist.)\n", GetConnectionCount() );
			return;
		}
		CLogger::Log( k_ELogGroupNetwork, k_ESpewMessage, 2, 2,
			"hConnection: %x.  Local addr: %s.  Remote addr: %s.  Socket: %x.  Mode: %d.  State: %d.  "
			"Millisec since last recv: %d.\n",
			hConnection, NetAdrToString( pConnection->m_adrLocal ), NetAdrToString( pConnection->m_adrRemote ),
			pConnection->m_hSocket, pConnection->m_EConnectionMode, pConnection->m_EConnectionState,
			int( pConnection->m_timeLastRecv.GetMicroSecsPassed() / 1000 ) );
	}
	CLogger::Log( k_ELogGroupNetwork, k_ESpewMessage, 2, 2, "%d total TCP connections exist.\n", GetConnectionCount() );
}

// Tries only the first address and ignores the count. True means that the attempt has begun;
// BPollConnection finds out later whether it succeeded.
bool CTCPConnection::BAsyncConnect( const netadr_t *pAdrs, int, const netadr_t *pAdrLocal, uint32 uNetFlags )
{
	Assert( k_EConnectionStateUnconnected == m_EConnectionState );
	Assert( INVALID_SOCKET == m_hSocket );
	SetAddresses( pAdrs[0], *pAdrLocal );
	// If these were still set from an earlier connection, UpdateWatch would ignore the new socket
	// and BReadOnce would not read it.
	m_bRecvEnded = false;
	m_bSendEnded = false;

	// Whether the connection is polled was decided in Create, so that flag is carried over even if
	// the caller leaves it out.
	uNetFlags |= m_uNetFlags & k_uNetFlagNoIOCP;
	m_hSocket =
		CreateBoundSocket( k_EConnectionTypeTCP, &m_adrLocal, uNetFlags, &m_adrLocal, !( uNetFlags & k_uNetFlagUnboundSocket ) );
	if ( m_hSocket == INVALID_SOCKET )
		return false;
	m_bOwnsSocket = true;
	m_EConnectionState = k_EConnectionStateConnecting;

	// The owners of the other streams have time limits of their own.
	if ( !( m_uNetFlags & k_uNetFlagsUnframedSend ) )
		SetTCPOption( TCP_USER_TIMEOUT, k_cMilliSecUnacknowledgedMax );

	// Such a connection would never be polled.
	if ( !( uNetFlags & k_uNetFlagNoIOCP ) )
	{
		Assert( false );
		return false;
	}

	sockaddr_in adrRemote;
	m_adrRemote.ToSockadr( &adrRemote );
	// EINPROGRESS is the normal answer of a socket that does not block: the handshake continues in
	// the background.
	if ( connect( m_hSocket, reinterpret_cast< sockaddr * >( &adrRemote ), sizeof( adrRemote ) ) != 0 && errno != EINPROGRESS )
		return false;
	// The state is already Connecting, so this makes the main loop wait for writability, which
	// signals the end of the handshake.
	UpdateWatch();
	return true;
}

void CTCPConnection::InitFromAcceptedSocket( int hSocket, const netadr_t &adrRemote )
{
	CNetConnection::InitFromAcceptedSocket( hSocket, adrRemote );
	// Turns off Nagle's algorithm, which would hold back a small message while earlier data is
	// unacknowledged. The base class must have stored the socket before this.
	SetTCPOption( TCP_NODELAY, 1 );
	CNet::WatchSocket( m_hSocket );
	m_pConnectionCallback->OnTransportReady( m_hConnection, &m_adrRemote, &m_adrLocal );
}

void CTCPConnection::OnConnectionSucceeded()
{
	SetTCPOption( TCP_NODELAY, 1 );
	CNetConnection::OnConnectionSucceeded();
}

void CTCPConnection::SetTCPOption( int nOption, int nValue )
{
	int iRet = setsockopt( m_hSocket, IPPROTO_TCP, nOption, &nValue, sizeof( nValue ) );
	// A failure is only asserted. The connection goes on without the option.
	Assert( 0 == iRet );
}

bool CTCPConnection::BIsOpen() const
{
	// A disconnecting connection still counts as open, because its queued data must go out and the
	// peer may still be sending.
	return m_EConnectionState == k_EConnectionStateConnected || m_EConnectionState == k_EConnectionStateDisconnecting;
}

bool CTCPConnection::BIsRecvBacklogged()
{
	return CubRecvBacklog() > k_cubRecvBacklogMax;
}

// A socket is nearly always writable, so the main loop waits for that only while data is waiting to be sent. While
// reading is paused, completed decryption wakes the main loop, not the socket.
void CTCPConnection::UpdateWatch()
{
	bool bAwaitsWritable = m_EConnectionState == k_EConnectionStateConnecting || BHasQueuedSends();
	bool bAwaitsReadable = !m_bRecvPaused;
	bool bChanged = bAwaitsWritable != m_bAwaitsWritable || bAwaitsReadable != m_bAwaitsReadable;
	// After EndReceiving the socket is no longer watched, and must not be watched again. The two
	// members change only together with the watch, so a change that is skipped here is noticed
	// again by the next call.
	if ( !bChanged || m_hSocket == INVALID_SOCKET || m_bRecvEnded )
		return;

	m_bAwaitsWritable = bAwaitsWritable;
	m_bAwaitsReadable = bAwaitsReadable;
	CNet::WatchSocket( m_hSocket, bAwaitsWritable, bAwaitsReadable );
}

// Returns true if the socket was readable or the filter sent something. The order of the steps
// matters, because each one may change the state that the next one checks.
bool CTCPConnection::BPollConnection()
{
	ZPROF_SCOPE( "CTCPConnection::BPollConnection", Network );
	if ( !( m_uNetFlags & k_uNetFlagNoIOCP ) )
		return false;
	Assert( m_pConnectionCallback );
	Assert( m_hConnection != 0xdddddddd );
	m_timeLastPoll.SetToServerTime();

	bool bReadable, bWritable, bException;
	CUDPSocket::BSelect( m_hSocket, &bReadable, &bWritable, &bException );
	// Must come before the test for writability, because a failed connect makes a socket writable
	// too.
	if ( bException )
	{
		if ( m_EConnectionState == k_EConnectionStateConnecting )
			OnConnectFailure( k_EResultInvalidState );
		else
			EndReceiving( k_EResultInvalidState );
		return false;
	}

	// Comes before the reads, because BReadOnce reads only from an open connection. Data that
	// arrived right behind the handshake is then read in the same poll.
	if ( bWritable && m_EConnectionState == k_EConnectionStateConnecting )
		OnConnectionSucceeded();

	// Evaluated anew in each poll, and only once before the reads, so one poll can still exceed
	// the limit by what it reads. Without readable data there is no pause, and the socket stays
	// watched.
	m_bRecvPaused = bReadable && BIsRecvBacklogged();
	for ( int cReads = 0; bReadable && !m_bRecvPaused && cReads < k_cMaxReadsPerPoll; cReads++ )
	{
		if ( !BReadOnce() )
			break;
	}

	if ( bWritable )
		OnWritable();
	bool bFilterSent = m_pNetFilter && m_pNetFilter->BFlushSends();
	// Completes a disconnect that had to wait for queued data. It follows both flushes, so it can
	// act in the same poll that empties the queues.
	if ( m_EConnectionState == k_EConnectionStateDisconnecting )
		BShutDownSendingWhenFlushed();
	UpdateWatch();
	return bReadable || bFilterSent;
}

bool CTCPConnection::BReadOnce()
{
	// Checked before every read, because the owner may have started a disconnect, or an error may
	// have ended receiving, during the previous one.
	if ( !BIsOpen() || m_bRecvEnded )
		return false;
	// The buffer is allocated at the first read, so a connection that never receives needs none.
	if ( !m_memRecv.Base() )
		m_memRecv.EnsureCapacity( m_cubRecvChunk );

	// New bytes go behind the incomplete header that the last read left. If 5 bytes were kept,
	// recv writes from offset 5 and has 5 bytes less room.
	ssize_t cubRead =
		recv( m_hSocket, m_memRecv.Base() + m_cubRecvBufferKept, m_memRecv.NumAllocated() - m_cubRecvBufferKept, MSG_DONTWAIT );
	if ( cubRead > 0 )
		return BOnDataArrived( cubRead );

	// Zero bytes mean that the peer has shut down its sending side, not that there is no data at
	// the moment.
	if ( cubRead == 0 )
	{
		CLogger::Log(
			k_ELogGroupNetwork, k_ESpewMessage, 4, 4, "Disconnecting connection because ::recv() returned zero bytes\n" );
		EndReceiving( k_EResultRemoteDisconnect );
	}
	else if ( errno != EAGAIN && errno != EINTR )
	{
		// Logged first, because the calls inside EndReceiving could replace the error code that is
		// reported.
		LogSocketError( "CTCPConnection::BPollConnection", "recv" );
		EndReceiving( k_EResultNoConnection );
	}
	return false;
}

bool CTCPConnection::BOnDataArrived( int cubNew )
{
	ZPROF_SCOPE( "CTCPConnection::OnDataArrived", Network );
	s_statRecvBytes.Add( cubNew );
	if ( !( m_uNetFlags & k_uNetFlagsUnframedRecv ) )
		return BAppendToIncomingMessage( cubNew );

	// A read that leaves room in the buffer has emptied the socket.
	const bool bMayHaveMore = cubNew == m_memRecv.NumAllocated();
	// The bytes stay in m_memRecv, which the next read overwrites. The NULL says that no buffer is
	// handed over with them.
	NotifyOwnerOfRecv( m_memRecv.Base(), cubNew, NULL );
	return bMayHaveMore;
}

// Returns true if the socket should be read again in this frame. That is only so in the middle of a large message.
// Otherwise, a flood of small messages could keep the main loop busy.
bool CTCPConnection::BAppendToIncomingMessage( int cubNew )
{
	ZPROF_SCOPE( "CTCPConnection::AppendToIncomingMessage", Network );
	// Adds the kept header bytes to the new ones and resets their count: 5 kept and 100 new give
	// 105 bytes from the start of the buffer. BBeginIncomingMessage sets the count again if the
	// header is still incomplete.
	std::span< const uint8 > input( m_memRecv.Base(), std::exchange( m_cubRecvBufferKept, 0 ) + cubNew );
	for ( bool bDelivered = false; !input.empty(); bDelivered = true )
	{
		if ( bDelivered )
			CNet::ExemptRunFromHistory();
		if ( !m_pubMsgIncoming && !BBeginIncomingMessage( input ) )
			return false;
		// The input is used up here. With a 4096-byte buffer, a 10000-byte message and its 8-byte
		// header take reads of 4096, 4096 and 1816 bytes. The first two return true and ask for
		// another read; the third completes the message and returns false.
		if ( !BFillIncomingMessage( input ) )
			return !bDelivered;

		// Clearing the member before the call means that the destructor will not free a buffer
		// that has been passed on, and that the next round begins with a header.
		uint8 *pubMsg = std::exchange( m_pubMsgIncoming, nullptr );
		NotifyOwnerOfRecv( pubMsg, m_cubMsgIncomingRecv, pubMsg );
	}
	return false;
}

// Reads a message's header. Returns false if it is damaged or incomplete; an incomplete header is kept for the next
// read.
bool CTCPConnection::BBeginIncomingMessage( std::span< const uint8 > &input )
{
	int cubMsg;
	const uint8 *pubMsgStart;
	if ( !m_pStreamParser->BIsValidMsgType( input.data(), input.size(), &cubMsg, &pubMsgStart ) )
	{
		CLogger::LogWithNetAdr( k_ELogGroupNetwork, k_ESpewMessage, 4, 4, &m_adrRemote,
			"CTCPConnection stream parser indicates an error.  Disconnecting.\n" );
		EndReceiving( k_EResultInvalidState );
		return false;
	}

	if ( cubMsg == 0 )
	{
		ZPROF_SCOPE( "CTCPConnection::AppendToIncomingMessage (repost)", Network );
		// The incomplete header may lie at the end of the buffer. Moving it to the front leaves
		// the rest of the buffer free for the next read. The areas can overlap, so memcpy would
		// not do.
		memmove( m_memRecv.Base(), input.data(), input.size() );
		m_cubRecvBufferKept = input.size();
		return false;
	}

	// Applies on top of the parser's own limit, before any memory is allocated. A negative size
	// turns into a huge unsigned one and is refused as well.
	if ( uint32( cubMsg ) > k_cubMaxMsgNetworkSize )
	{
		AssertMsg( false, "CTCPConnection: message size %d exceeds max size of %d, received from %s, disconnecting", cubMsg,
			k_cubMaxMsgNetworkSize, NetAdrToString( m_adrRemote ) );
		EndReceiving( k_EResultInvalidState );
		return false;
	}

	// Holds only the payload at its announced size. The header is skipped in the input below and
	// is not copied.
	m_pubMsgIncoming = static_cast< uint8 * >( g_pMemAllocTavok->Alloc( cubMsg ) );
	m_cubMsgIncomingAlloc = cubMsg;
	m_cubMsgIncomingRecv = 0;
	input = input.subspan( pubMsgStart - input.data() );
	return true;
}

// Copies the message's bytes from the input. Returns true if the message is complete.
bool CTCPConnection::BFillIncomingMessage( std::span< const uint8 > &input )
{
	ZPROF_SCOPE( "CTCPConnection::AppendToIncomingMessage (copy)", Network );
	// Takes no more than the message still lacks. If 120 bytes are missing and 300 are there, 120
	// are copied and 180 stay for the next message.
	int cubTaken = std::min< int >( input.size(), m_cubMsgIncomingAlloc - m_cubMsgIncomingRecv );
	memcpy( m_pubMsgIncoming + m_cubMsgIncomingRecv, input.data(), cubTaken );
	m_cubMsgIncomingRecv += cubTaken;

	const uint8 *pubMsgEnd;
	if ( !m_pStreamParser->BIsCompleteMsg( m_pubMsgIncoming, m_cubMsgIncomingRecv, m_cubMsgIncomingAlloc, &pubMsgEnd ) )
		return false;

	// If the message ends before its announced size, the rest belongs to the next message.
	int cubBeyond = std::min< int >( m_pubMsgIncoming + m_cubMsgIncomingRecv - pubMsgEnd, cubTaken );
	// Suppose 100 bytes were announced, the last 50 were just copied, and the parser finds the end
	// at 80. Then cubBeyond is 20, the message shrinks to 80 bytes and the input advances by only
	// 30. The limit of cubTaken is needed because bytes from earlier reads cannot be given back.
	m_cubMsgIncomingRecv -= cubBeyond;
	input = input.subspan( cubTaken - cubBeyond );
	return true;
}

void CTCPConnection::NotifyOwnerOfRecv( const void *pubData, uint32 cubData, void *pubNetworkBuffer )
{
	ZPROF_SCOPE( "CTCPConnection::NotifyOwnerOfRecv", Network );
	DeliverBytes( pubData, cubData, pubNetworkBuffer );
}

// NotifyDisconnect closes the connection in a later frame. Until then, nothing more may be received, for example after
// a damaged header.
void CTCPConnection::EndReceiving( EResult eReason )
{
	// Later errors are ignored, so the owner hears of the first reason only.
	if ( std::exchange( m_bRecvEnded, true ) )
		return;
	// A socket that the peer has closed stays readable, and would wake the main loop again and
	// again until it is closed.
	CNet::UnwatchSocket( m_hSocket );
	NotifyDisconnect( eReason );
}

// True means that the queue has accepted the data, not that the peer has received it or that it
// has left this machine.
bool CTCPConnection::BInternalAsyncSend( const void *pubData, uint32 cubData, bool bAsDatagram )
{
	ZPROF_SCOPE( "CTCPConnection::BInternalAsyncSend", Network );
	Assert( !bAsDatagram );

	// A filter may still send queued messages while the connection is disconnecting.
	if ( !BIsOpen() || m_bSendEnded || !BCheckBacklog() )
		return false;
	Assert( cubData <= k_cubMaxMsgNetworkSize );
	Assert( INVALID_SOCKET != m_hSocket );
	s_statSentBytes.Add( cubData );

	// Only the payload size is given; the magic number comes from the member's default value.
	StreamFrameHeader_t header{ cubData };
	size_t cubHeader = m_uNetFlags & k_uNetFlagsUnframedSend ? 0 : sizeof( header );
	// Header and payload go to the queue in one call, so no other send can come between them.
	if ( !m_sendQueue.BSend( m_hSocket, { reinterpret_cast< const uint8 * >( &header ), cubHeader },
			 { static_cast< const uint8 * >( pubData ), cubData } ) )
	{
		OnSendError();
		return false;
	}
	// If the socket did not take everything, the main loop must now wait until it is writable.
	UpdateWatch();
	return true;
}

bool CTCPConnection::BAsyncUnbufferedSend( const void *pubData, uint32 cubData, IUnbufferedSendCallback *pCallback )
{
	bool bSSL = m_uNetFlags & k_uNetFlagSSL;
	AssertMsg( bSSL || m_EConnectionState != k_EConnectionStateConnected, "CTCPConnection::BAsyncUnbufferedSend not implemented without IOCP!" );
	bool bSent = bSSL && BAsyncSend( pubData, cubData, false );
	// The callback runs before this function returns, after success as well as failure. The caller
	// must be prepared for that.
	pCallback->OnUnbufferedSendComplete( m_hConnection, bSent ? k_EResultOK : k_EResultIOFailure, pubData );
	return bSent;
}

// Closes the connection if all connections together have too many unsent bytes, and this one is far or long behind.
bool CTCPConnection::BCheckBacklog()
{
	int64 cubOutstanding = m_sendQueue.GetOutstandingBytes();
	// The clock restarts while less than 1 MiB is waiting, so it measures how long the connection
	// has been continuously behind, as seen by its sends.
	if ( cubOutstanding < k_cubBacklogged )
		m_timeBacklogStart.SetToServerTime();

	int64 cubOfAll = CTCPSendQueue::GetOutstandingBytesOfAll();
	if ( cubOfAll <= k_cubBacklogOfAllMax )
		return true;
	int cSecBacklogged = m_timeBacklogStart.GetMicroSecsPassed() / k_cMicroSecPerSecond;
	// With the default settings, a connection with 2,000,000 bytes waiting for 3 seconds may
	// continue. It is closed once the backlog has lasted 5 seconds, or sooner if more than
	// 12,000,000 bytes are waiting.
	if ( cSecBacklogged < s_cSecBacklogAllowed.GetInt() && cubOutstanding <= s_cubBacklogAllowed.GetInt() )
		return true;

	AssertMsgOnce( false,
		"CTCPConnection::BInternalAsyncSend(): Outstanding sends has reached %lld bytes.  Connection %d to %s with %d "
		"outstanding bytes self-destructing. Backlogged for %d seconds.",
		cubOfAll, m_hConnection, NetAdrToString( m_adrRemote ), int( cubOutstanding ), cSecBacklogged );
	CLogger::LogWithNetAdr( k_ELogGroupNetwork, k_ESpewMessage, 4, 3, &m_adrRemote,
		"CTCPConnection::BInternalAsyncSend(): Outstanding sends has reached %lld bytes.  Connection %d to %s with %d "
		"outstanding bytes, backlogged for %d seconds, self-destructing.\n",
		cubOfAll, m_hConnection, NetAdrToString( m_adrRemote ), int( cubOutstanding ), cSecBacklogged );
	EndSending( k_EResultLimitExceeded );
	return false;
}

bool CTCPConnection::BHasQueuedSends() const
{
	// Data held by the filter counts too. Otherwise a disconnect could shut down the sending side
	// before the filter has passed on its last bytes.
	return m_sendQueue.BHasUnsent() || ( m_pNetFilter && m_pNetFilter->BHasQueuedSends() );
}

// More than a query: if the socket is writable, it sends queued data first, and reports a block
// only if some of it remains. A send error in here can therefore end sending.
bool CTCPConnection::BIsSendBlocked()
{
	if ( m_sendQueue.GetOutstandingSends() == 0 )
		return false;

	bool bWritable;
	CUDPSocket::BSelect( m_hSocket, NULL, &bWritable, NULL );
	if ( bWritable )
		OnWritable();
	return !bWritable || m_sendQueue.BHasUnsent();
}

void CTCPConnection::OnWritable()
{
	if ( !m_sendQueue.BOnWritable( m_hSocket ) )
		OnSendError();
}

void CTCPConnection::OnSendError()
{
	// Must come before EndSending, which clears the queue whose counts are logged.
	LogSocketError( "CTCPConnection::BInternalAsyncSend:", "WSASend" );
	EndSending( k_EResultIOFailure );
}

void CTCPConnection::EndSending( EResult eReason )
{
	// Refuses further sends until the disconnect takes effect. What was queued is dropped, but
	// receiving is not stopped here.
	m_bSendEnded = true;
	m_sendQueue.Clear();
	NotifyDisconnect( eReason );
}

void CTCPConnection::LogSocketError( const char *pchWhere, const char *pchCall ) const
{
	int nError = GetLastSocketError();
	CLogger::LogWithNetAdr( k_ELogGroupNetwork, k_ESpewMessage, 4, 4, &m_adrRemote,
		"%s: %s returned %s %d (%s), disconnecting TCP connection. %d sends, %lld bytes outstanding %s\n", pchWhere, pchCall,
		nError ? "error" : "normal disconnect", nError, GetSocketErrorName( nError ), m_sendQueue.GetOutstandingSends(),
		m_sendQueue.GetOutstandingBytes(), "on this connection." );
}

bool CTCPConnection::BStartDisconnect()
{
	// Only a connected socket can begin an orderly disconnect, so a second call returns false.
	if ( m_EConnectionState != k_EConnectionStateConnected )
		return false;
	m_EConnectionState = k_EConnectionStateDisconnecting;
	return BShutDownSendingWhenFlushed();
}

// Shuts down the sending side. The peer then closes the connection after it has read everything.
bool CTCPConnection::BShutDownSendingWhenFlushed()
{
	// Also returns true while data is still queued. BPollConnection then calls this again until
	// the queues are empty.
	if ( m_bSendEnded || BHasQueuedSends() )
		return true;
	// Set before the call, so that shutdown runs at most once for a connection, even if it fails.
	m_bSendEnded = true;
	return shutdown( m_hSocket, SHUT_WR ) == 0;
}

void CTCPConnection::CloseSocket()
{
	ZPROF_SCOPE( "CTCPConnection::CloseSocket()", ServerMain );
	m_sendQueue.Clear();
	// The next socket is not watched for writability yet. If this stayed true, UpdateWatch would
	// see no change during a new connect, and its completion would go unnoticed.
	m_bAwaitsWritable = false;
	CNetConnection::CloseSocket();
}

bool CTCPConnection::SetRecvChunkSize( int cubChunk )
{
	if ( cubChunk <= 0 )
		return false;
	// BReadOnce allocates the buffer only once, so a new size has no effect after the first read.
	m_cubRecvChunk = cubChunk;
	return true;
}

bool CTCPConnection::Test_FakeConnectionTimeout()
{
	BSetLingerOff();
	CNet::ImmediateDisconnect( m_hConnection );
	return true;
}

void CTCPConnection::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CTCPConnection", this, pchName );
	CNetConnection::Validate( validator, pchName );
	ValidateOwned( m_memRecv, m_sendQueue, m_pubMsgIncoming );
}

void CTCPConnection::ValidateStatics( CValidator &validator )
{
	ValidateOwned( sm_THashPTCPConnection );
	for ( const auto &[hConnection, pConnection] : sm_THashPTCPConnection )
	{
		// Create allocates each connection separately, so claiming the map's own memory does not
		// cover them.
		validator.ClaimMemory( pConnection );
		pConnection->Validate( validator, "pTCPConnection" );
	}
}
