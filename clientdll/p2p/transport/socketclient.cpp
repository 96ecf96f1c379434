/*
 * Carries messages over one channel, as single datagrams, over a reliable pseudo-TCP stream, or
 * both. Outgoing stream messages get a length prefix and wait in a queue until FillStream can hand
 * them to the stream, whose segments leave through WritePseudoTcpPacket. Arriving packets are
 * sorted by OnReadPacket: datagrams go straight to the message queue, segments through the stream
 * and DrainStream. Think keeps the clock of the stream going and enforces the timeout. m_mutex
 * guards the stream and its queue, and the first reason given to Close ends the socket for good.
 */
#include "clientdll/p2p/transport/socketclient.h"

#include "core0/plattime.h"

#include <algorithm>
#include <endian.h>
#include <errno.h>
#include <mutex>

namespace
{
// Sent without a type byte even on a mixed socket, and compared with the whole packet before any
// type is looked at.
constexpr uint8 k_rgubGoodbye[] = { 0xBE, 0xEF, 0xFA, 0xCE };
constexpr int k_cGoodbyes = 3;  // nobody acknowledges them
constexpr int k_cubScratch = 16384;

// libnice ends a stream that has stood still for half a minute. So while nobody reads its messages, it still moves by a packet
// now and then, until twice k_cubMaxUnread waits.
constexpr uint32 k_cMillisecBetweenSips = 5000;

// The peer's first segment often comes before this end has chosen its pair. Losing our answer would cost a second.
constexpr int k_cMaxEarlySegments = 8;

// Indexed by the value of EP2PDisconnectReason, so the order must follow that enum.
constexpr const char *k_rgpchDisconnectReasons[] = {
	"k_eP2PDisconnectReasonNone",
	"k_eP2PDisconnectReasonLocalClose",
	"k_eP2PDisconnectReasonClosedByRemoteEnd",
	"k_eP2PDisconnectReasonBadTCPPacket",
	"k_eP2PDisconnectReasonTimeout",
	"k_eP2PDisconnectReasonNetworkError",
	"k_eP2PDisconnectReasonTCPConnectionAborted",
};

CUtlVector< uint8 > Concatenate( std::initializer_list< std::span< const uint8 > > pieces )
{
	size_t cubAll = 0;
	for ( std::span< const uint8 > piece : pieces )
		cubAll += piece.size();

	CUtlVector< uint8 > vecAll;
	vecAll.EnsureCapacity( cubAll );
	for ( std::span< const uint8 > piece : pieces )
		vecAll.AddCountToTail( piece.size(), piece.data() );
	return vecAll;
}

void CopyName( const CUtlString &strName, char *pchDest, uint32 cchDest )
{
	std::copy_n( strName.Get(), std::min< uint32 >( strName.Length() + 1, cchDest ), pchDest );
}
}  // namespace

SocketClient::SocketClient( EP2PSocketType eSocketType, const char *pchLocalName, const char *pchRemoteName )
	: m_eSocketType( eSocketType ), m_strLocalName( pchLocalName ), m_strRemoteName( pchRemoteName )
{}

SocketClient::~SocketClient()
{
	AssertAs( IsDead(), "m_bMarkedForDeletion" );
}

void SocketClient::Connect( IP2PTransport *pTransport, const netadr_t *pAdrSTUN, const netadr_t *pAdrRelay )
{
	AssertOrReturn( !m_pSocket );
	// The clock starts even without a transport, so such a socket still ends by its timeout if it
	// has one.
	m_msUnconnectedSince = Plat_MSTime();
	if ( !pTransport )
		return;

	m_pSocket = pTransport->CreateChannel( *this, pAdrSTUN, pAdrRelay );
	m_pSocket->Connect();
}

void SocketClient::AddRemoteCandidates( std::span< const Candidate > candidates )
{
	if ( m_pSocket && !IsDead() )
		m_pSocket->AddRemoteCandidates( candidates );
}

void SocketClient::Think()
{
	if ( IsDead() )
		return;

	std::lock_guard lock( m_mutex );
	// Zero means no timeout. With 10000, a socket that lost its channel at 5000 is closed by the
	// first Think from 15000 on.
	if ( !m_bChannelConnected && m_cMillisecTimeout != 0 && Plat_MSTime() - m_msUnconnectedSince >= m_cMillisecTimeout )
		return Close( false, k_eP2PDisconnectReasonTimeout );

	if ( m_pTCP )
	{
		// The clock may send repetitions or abort the stream. Draining comes here too because the
		// reader may have made room since the last segment, and nothing else would resume a
		// stopped stream.
		m_pTCP->NotifyClock();
		DrainStream();
		FillStream();
	}
}

void SocketClient::SetTimeout( uint32 cMilliseconds )
{
	std::lock_guard lock( m_mutex );
	m_cMillisecTimeout = cMilliseconds;
	m_msUnconnectedSince = Plat_MSTime();
}

void SocketClient::Close( bool bSendGoodbye, EP2PDisconnectReason eReason )
{
	EP2PDisconnectReason eOpen = k_eP2PDisconnectReasonNone;
	// The first caller wins, on whichever thread. After a goodbye from the peer, a local close
	// changes no reason and sends nothing back.
	if ( !m_eDisconnectReason.compare_exchange_strong( eOpen, eReason ) || !bSendGoodbye || !m_bChannelConnected )
		return;

	for ( int i = 0; i < k_cGoodbyes; i++ )
		m_pSocket->SendPacket( k_rgubGoodbye );
}

void SocketClient::Destroy()
{
	// Close has to come first. A second call finds no channel and does nothing.
	AssertAs( IsDead(), "m_bMarkedForDeletion" );
	if ( m_pSocket )
		m_pSocket->Release();
	m_pSocket = NULL;
	m_pTCP.reset();
}

int SocketClient::SendWithHeader(
	std::span< const uint8 > header, std::span< const uint8 > data, EP2PSocketType eSocketSendType, bool bMoreToCome )
{
	if ( IsDead() )
		return 0;

	Assert( m_eSocketType == eSocketSendType || m_eSocketType == P2PSOCKET_MIXED );
	const int cubMessage = header.size() + data.size();
	if ( eSocketSendType != P2PSOCKET_UDP )
	{
		// The stream path queues the message whole and reports its full size at once, even if
		// nothing can leave yet. GetUnsent shows the backlog.
		SendOnStream( header, data, bMoreToCome );
		return cubMessage;
	}

	// A datagram that the channel cannot carry goes over the stream. The peer reads both kinds from one queue.
	const int nResult = SendPacket( P2PSOCKET_UDP, header, data );
	// The second call takes the stream branch, so this cannot recurse further.
	if ( nResult == -EILSEQ && m_eSocketType == P2PSOCKET_MIXED )
		return SendWithHeader( header, data, P2PSOCKET_TCP, false );

	m_cubSent += cubMessage + ( m_eSocketType == P2PSOCKET_MIXED );
	return std::max( nResult, 0 );
}

int SocketClient::SendPacket( EP2PSocketType ePacketType, std::span< const uint8 > header, std::span< const uint8 > data )
{
	// Looks like a passing obstacle, so that WritePseudoTcpPacket does not abort the stream over
	// it.
	if ( !m_pSocket )
		return -EWOULDBLOCK;

	const uint8 ubType = ePacketType;
	// A mixed socket puts one type byte in front: 10 bytes of payload leave as 11. The other kinds
	// send the payload bare, as both ends know what it is.
	return m_pSocket->SendPacket( Concatenate( { { &ubType, m_eSocketType == P2PSOCKET_MIXED ? 1u : 0u }, header, data } ) );
}

void SocketClient::SendOnStream( std::span< const uint8 > header, std::span< const uint8 > data, bool bMoreToCome )
{
	// The length is big-endian and does not count itself: a header of 2 and data of 3 bytes give
	// the prefix 5 and 9 bytes on the stream.
	const uint32 unPrefix = htobe32( header.size() + data.size() );
	Outgoing_t outgoing;
	outgoing.m_vecBytes = Concatenate( { { reinterpret_cast< const uint8 * >( &unPrefix ), sizeof( unPrefix ) }, header, data } );
	outgoing.m_bMoreToCome = bMoreToCome;

	std::lock_guard lock( m_mutex );
	// The fixed charge makes many tiny messages count as well. FillStream must subtract exactly
	// the same sum.
	m_cubUnsent += outgoing.m_vecBytes.Count() + k_cubPerWaitingMessage;
	m_queueSendStream.AddToTail( std::move( outgoing ) );
	FillStream();
}

// Callers hold m_mutex. The conditions are tested in each round because Send can call back into
// this object and close it.
void SocketClient::FillStream()
{
	while ( !m_queueSendStream.IsEmpty() && m_bStreamOpen && m_bChannelConnected && !IsDead() )
	{
		Outgoing_t &outgoing = m_queueSendStream.Element( m_queueSendStream.Head() );
		const auto rest = std::span< const uint8 >( outgoing.m_vecBytes ).subspan( outgoing.m_cubTaken );
		// While another message waits behind this one, a part-filled segment is held back so that
		// both can share it.
		const uint32 cubTaken = m_pTCP->Send( rest, outgoing.m_bMoreToCome || m_queueSendStream.Count() > 1 );
		outgoing.m_cubTaken += cubTaken;
		// The stream is full. If it took 600 of 1000 bytes, the message stays at the head and goes
		// on from byte 600 next time.
		if ( cubTaken < rest.size() )
			return;
		m_cubUnsent -= outgoing.m_vecBytes.Count() + k_cubPerWaitingMessage;
		m_queueSendStream.Remove( m_queueSendStream.Head() );
	}
}

// Callers hold m_mutex. Bytes left in the stream shrink the window that the peer may fill, so not
// reading is what slows the peer down.
void SocketClient::DrainStream()
{
	uint8 rgubScratch[k_cubScratch];
	for ( ;; )
	{
		const uint64 cubUnread = m_messages.GetUnread();
		// Below the limit it reads until the stream is empty. From the limit on it takes at most
		// one packet's worth per 5000 ms, and at twice the limit nothing.
		const bool bFull = cubUnread >= m_messages.k_cubMaxUnread;
		if ( cubUnread >= 2 * m_messages.k_cubMaxUnread || ( bFull && Plat_MSTime() - m_msLastDrained < k_cMillisecBetweenSips ) )
			return;

		const uint32 cubRead = m_pTCP->Recv( { rgubScratch, size_t( bFull ? CPseudoTcp::k_cubMaxPacket : k_cubScratch ) } );
		if ( cubRead == 0 )
			return;
		m_msLastDrained = Plat_MSTime();
		if ( !m_messages.AddBytes( { rgubScratch, cubRead } ) )
			return Close( true, k_eP2PDisconnectReasonBadTCPPacket );
	}
}

auto SocketClient::WritePseudoTcpPacket( std::span< const uint8 > segment ) -> EWriteResult
{
	if ( !m_bChannelConnected )
	{
		if ( m_vecEarlySegments.Count() < k_cMaxEarlySegments )
			m_vecEarlySegments[m_vecEarlySegments.AddToTail()].SetFromArray( segment.data(), segment.size() );
		// Segments beyond the eighth are dropped but reported as written. To the stream they are
		// lost on the way, and it repeats them.
		return k_EWriteResultWritten;
	}

	const int nResult = SendPacket( P2PSOCKET_TCP, {}, segment );
	if ( nResult > 0 )
		m_cubSent += nResult;

	// A segment that could not be sent just now counts as lost on the way.
	if ( nResult > 0 || nResult == -EWOULDBLOCK || nResult == -EINPROGRESS )
		return k_EWriteResultWritten;

	// Any other error is taken as lasting: it is reported as a positive number, and the result
	// makes libnice abort the stream.
	OnSocketError( -nResult );
	return k_EWriteResultFailed;
}

void SocketClient::OnReadPacket( std::span< const uint8 > packet )
{
	if ( std::ranges::equal( packet, k_rgubGoodbye ) )
		return Close( false, k_eP2PDisconnectReasonClosedByRemoteEnd );
	if ( IsDead() )
		return;

	m_cubReceived += packet.size();
	EP2PSocketType packetType = m_eSocketType;
	if ( m_eSocketType == P2PSOCKET_MIXED )
	{
		// Without a first byte there is no type to read.
		if ( packet.empty() )
			return;
		packetType = EP2PSocketType( packet.front() );
		AssertOrReturn( packetType == P2PSOCKET_UDP || packetType == P2PSOCKET_TCP );
		packet = packet.subspan( 1 );
	}

	if ( packetType == P2PSOCKET_UDP )
		m_messages.AddDatagram( packet );
	else
		OnSegment( packet );
}

void SocketClient::OnSegment( std::span< const uint8 > segment )
{
	std::lock_guard lock( m_mutex );
	// The first segment can arrive before the channel reports that it is connected, so the stream
	// may have to be made here.
	if ( !BEnsureStream() )
		return;
	if ( !m_pTCP->NotifyPacket( segment ) )
		return Close( true, k_eP2PDisconnectReasonBadTCPPacket );

	// The segment may have brought data to read, or acknowledged some and so made room for waiting
	// messages.
	DrainStream();
	FillStream();
}

void SocketClient::OnChannelStateChanged( const ChannelState_t &state )
{
	std::lock_guard lock( m_mutex );
	m_adrRemote = state.m_adrRemote;
	// After a loss, m_bRelayed keeps the value of the last connection.
	if ( state.m_bConnected )
		m_bRelayed = state.m_bRelayed;

	// The flag must change before OpenStream runs, or the early segments would be stored again
	// instead of sent. Repeated reports of the same state skip this block.
	if ( m_bChannelConnected.exchange( state.m_bConnected ) != state.m_bConnected )
	{
		// Each loss of the connection gives the channel the full timeout to come back.
		m_msUnconnectedSince = Plat_MSTime();
		if ( state.m_bConnected )
			OpenStream();
		OnWritableChanged();
	}
	SetConnectionDescription( state.m_strDescription.IsEmpty() ? "[ no best connection set ]" : state.m_strDescription.Get() );
}

// The stream needs libnice, so it is made on the transport's thread: the main loop must not wait for that library to load.
bool SocketClient::BEnsureStream()
{
	if ( !m_pTCP && m_eSocketType != P2PSOCKET_UDP )
		m_pTCP = CPseudoTcp::Create( *this, m_eSocketType == P2PSOCKET_MIXED ? sizeof( EP2PSocketType ) : 0 );
	return m_pTCP != NULL;
}

void SocketClient::OpenStream()
{
	if ( IsDead() || !BEnsureStream() )
		return;

	// The list is emptied first and its segments go out in their order. After a reconnection it is
	// usually empty, Connect has no effect, and FillStream resumes the queue.
	for ( const CUtlVector< uint8 > &vecSegment : std::exchange( m_vecEarlySegments, {} ) )
		WritePseudoTcpPacket( vecSegment );
	m_pTCP->Connect();
	FillStream();
}

void SocketClient::OnPseudoTcpOpen()
{
	// This runs inside a call of the stream, which must not be entered again, so the queue is not
	// filled here. The code that made the call does it afterwards.
	m_bStreamOpen = true;
	OnWritableChanged();
}

void SocketClient::OnPseudoTcpClosed()
{
	// The goodbye spares the peer from waiting for a timeout.
	Close( true, k_eP2PDisconnectReasonTCPConnectionAborted );
}

bool SocketClient::ReadMessage( void *pvDest, uint32 cubDest )
{
	CUtlVector< uint8 > vecMessage;
	if ( !GetMessage( &vecMessage ) )
		return false;

	// A longer message is cut without a sign: 100 bytes read into 60 give the first 60 and true.
	std::copy_n( vecMessage.Base(), std::min< uint32 >( cubDest, vecMessage.Count() ), static_cast< uint8 * >( pvDest ) );
	return true;
}

bool SocketClient::BIsWritable() const
{
	// A socket for datagrams alone has no stream to wait for.
	return !IsDead() && m_bChannelConnected && ( m_eSocketType == P2PSOCKET_UDP || m_bStreamOpen );
}

bool SocketClient::CanSend() const
{
	std::lock_guard lock( m_mutex );
	// Unlike BIsWritable, this does not ask whether the stream is open, but whether earlier
	// messages still wait for it.
	return !IsDead() && m_bChannelConnected && m_queueSendStream.IsEmpty();
}

uint64 SocketClient::GetUnsent() const
{
	std::lock_guard lock( m_mutex );
	return m_cubUnsent;
}

netadr_t SocketClient::GetRemoteAddress() const
{
	std::lock_guard lock( m_mutex );
	return m_adrRemote;
}

const char *SocketClient::GetDisconnectReasonString() const
{
	// Being unsigned, a negative value would fail the range test as well.
	const uint32 iReason = m_eDisconnectReason;
	return iReason < std::size( k_rgpchDisconnectReasons ) ? k_rgpchDisconnectReasons[iReason] : "[ unknown reason ]";
}

uint64 SocketClient::GetBytesTransferred( EP2PDirection eDirection ) const
{
	if ( eDirection == k_EP2PDirectionSent )
		return m_cubSent;
	return eDirection == k_EP2PDirectionReceived ? m_cubReceived.load() : 0;
}

void SocketClient::CopyLocalName( char *pchDest, uint32 cchDest ) const
{
	CopyName( m_strLocalName, pchDest, cchDest );
}

void SocketClient::CopyRemoteName( char *pchDest, uint32 cchDest ) const
{
	CopyName( m_strRemoteName, pchDest, cchDest );
}
