/*
 * Moves the messages of networking sockets between two peers, over a shared UDP socket or a P2P
 * socket, with one reliable layer on top of both. A direct connection starts with a connect
 * request, a challenge, a connect and an accept; then data flows until one end sends a disconnect.
 * Reliable messages are numbered and stay in CReliablePacketQueue until the header of an arriving
 * packet acknowledges them, while unreliable ones carry sequence 0 and are sent once. Process lets
 * OnPacketArrived settle acknowledgement, order and duplicates before it handles a body. Several
 * checks compare socket states by size, so the order of ESNetSocketState matters.
 */
#include "clientdll/p2p/snetsocket.h"

#include "clientdll/engine/tavokengine.h"
#include "clientdll/p2p/clientnetworkingapi.h"
#include "clientdll/user/base/baseuser.h"
#include "common/crypto/crypto.h"
#include "core1/convar.h"
#include "core1/utlbuffer.h"
#include "core1/validate.h"
#include "public/callbacks/p2p.h"

namespace
{
// Limits one run of ResendDroppedPackets. At zero or less nothing is resent, and no packet is
// given up either, because this limit is tested first.
ConVar s_maxResendsPerFrame( "net_maxresendsperframe", "32" );

constexpr int k_cMaxQueuedPackets = 512;
constexpr int k_cMaxPacketsSentAtOnce = 128;  // further packets wait for the resend timer
constexpr int k_cMaxAttempts = 10;
constexpr int64 k_cMicroSecResend = 1000000;
constexpr int64 k_cMicroSecMinResendRun = 5000;
// Half of k_cMicroSecResend, so that an acknowledgement can normally reach the sender before it
// repeats the packet.
constexpr int64 k_cMicroSecAckDelay = 500000;
constexpr int k_cubConnectRequestPadding = 128;
// Compared with m_cubUnread, which counts k_cubPerWaitingMessage for each message beside its
// bytes, so a flood of empty messages reaches the limit too.
constexpr uint32 k_cubMaxUnread = 8 * 1024 * 1024;

// Hands each datagram to the API together with the listener it was opened for. It holds a plain
// reference and a plain pointer, so both objects must outlive the socket it is added to.
class CSNetSocketMsgHandler final : public CMsgHandler
{
public:
	CSNetSocketMsgHandler( CClientNetworkingAPI &api, CSNetListenSocket *pListener ) : m_api( api ), m_pListener( pListener ) {}

private:
	bool Process( const netadr_t &adrFrom, CMsgBuffer *pMsg ) override
	{
		m_api.OnDatagram( m_pListener, adrFrom, { pMsg->GetData(), size_t( pMsg->GetCurSize() ) } );
		return true;
	}

	CClientNetworkingAPI &m_api;
	CSNetListenSocket *const m_pListener;
};
}  // namespace

// The header travels as the raw bytes of the struct, so a change to its fields or their layout
// changes the wire format. A short buffer, another version or a type outside the known range makes
// this return false.
bool SNetMsgHeader_t::BRead( CUtlBuffer &buf )
{
	return buf.Get( this, sizeof( *this ) ) && m_unVersion == k_unVersion && m_eType >= k_ESNetMsgTypeConnectRequest &&
		m_eType <= k_ESNetMsgTypeAck;
}

CSNetMsgBuffer::CSNetMsgBuffer( const SNetMsgHeader_t &header )
{
	WriteLong( k_nMarkerSingle );
	WriteBuf( sizeof( header ), &header );
}

// Overwrites the number inside the finished message, behind the marker. This lets BuildMsg stay
// unaware of whether a message will be sent reliably.
void CSNetMsgBuffer::SetSequence( uint32 unSeq )
{
	memcpy( GetData() + sizeof( k_nMarkerSingle ) + offsetof( SNetMsgHeader_t, m_unSeq ), &unSeq, sizeof( unSeq ) );
}

std::unique_ptr< CSocket > OpenSNetUDPSocket(
	const char *pszName, int nPort, CClientNetworkingAPI &api, CSNetListenSocket *pListener )
{
	auto pSocket = std::make_unique< CSocket >( pszName, nPort );
	if ( !pSocket->BValid() )
		return NULL;

	pSocket->AddMsgHandler( new CSNetSocketMsgHandler( api, pListener ) );
	return pSocket;
}

// The socket is opened by port alone; unIP is only recorded in m_adrLocal. The key has to be
// filled before the socket is registered, since GetChallenge depends on it.
bool CSNetListenSocket::BBind( CClientNetworkingAPI &api, uint32 unIP, uint16 usPort )
{
	m_pSocket = OpenSNetUDPSocket( "SNetAPI listen", usPort, api, this );
	if ( !m_pSocket || !CCrypto::GenerateRandomBlock( m_rgubChallengeKey, sizeof( m_rgubChallengeKey ) ) )
		return false;

	m_pSocket->RegisterWithSocketThread();
	m_adrLocal = netadr_t( unIP, usPort );
	return true;
}

// Computes the challenge from the address and the listener's key, so nothing has to be remembered
// for a client that has only asked. The same IP gets the same number as long as the key stays. The
// port is not included.
uint32 CSNetListenSocket::GetChallenge( const netadr_t &adr ) const
{
	uint8 rgubDigest[k_cubSHA1Hash] = {};
	CCrypto::GenerateHMAC( reinterpret_cast< const uint8 * >( &adr.ip ), sizeof( adr.ip ), m_rgubChallengeKey,
		sizeof( m_rgubChallengeKey ), rgubDigest );

	uint32 unChallenge;
	memcpy( &unChallenge, rgubDigest, sizeof( unChallenge ) );
	return unChallenge;
}

// Acknowledges the connect request, which takes it out of the client's queue and ends its resends.
// The challenge itself is not queued: if it is lost, the client's request stays unacknowledged and
// is sent again.
void CSNetListenSocket::SendChallenge( const netadr_t &adrTo, const SNetMsgHeader_t &request )
{
	CSNetMsgBuffer msgBuffer( { .m_eType = k_ESNetMsgTypeChallenge,
		.m_unDestID = request.m_unSourceID,
		.m_unSourceID = request.m_unDestID,
		.m_unAck = request.m_unSeq } );
	msgBuffer.WriteLong( GetChallenge( adrTo ) );
	m_pSocket->SendMessage( adrTo, &msgBuffer );
}

void CSNetListenSocket::ChangeAcceptedFrom( uint32 unIP, int nChange )
{
	// An entry goes away when its count returns to zero, so the map does not keep addresses that
	// have no accepted sockets left. After +1, +1 and -1 an address still has an entry with 1;
	// another -1 removes it.
	if ( ( m_mapAcceptedByIP.FindOrInsert( unIP ) += nChange ) == 0 )
		m_mapAcceptedByIP.Remove( unIP );
}

DEFINE_VALIDATE( CSNetListenSocket, m_pSocket, m_mapAcceptedByIP )

bool CReliablePacketQueue::BSend( CSNetMsgBuffer &msgBuffer )
{
	// A refused packet must not use up a sequence number, because the peer ignores everything
	// behind a gap.
	if ( m_queuePackets.Count() > k_cMaxQueuedPackets )
	{
		if ( g_bAPIDebuggingActive )
			APIWarning( "SendMsg() failed, more that %d packets queued for send. Discarding packet\n", k_cMaxQueuedPackets );
		return false;
	}

	Packet_t packet;
	packet.m_unSeq = m_unNextSeq++;
	msgBuffer.SetSequence( packet.m_unSeq );
	// The count does not include the new packet: with 127 waiting it goes out at once, with 128 it
	// is only queued.
	if ( m_queuePackets.Count() < k_cMaxPacketsSentAtOnce )
		m_socket.Transmit( msgBuffer.GetBytes() );

	packet.m_vecBytes.SetFromArray( msgBuffer.GetData(), msgBuffer.GetCurSize() );
	m_queuePackets.AddToTail( std::move( packet ) );
	if ( !m_ResendTimer.BIsScheduled() )
		m_ResendTimer.Schedule( k_cMicroSecResend );
	return true;
}

// An acknowledgement covers all numbers up to its own: with 5, 6 and 7 queued, 6 leaves only 7.
// One that removes nothing is ignored, so old and repeated acknowledgements do no harm and do not
// reset the attempts.
void CReliablePacketQueue::OnAck( uint32 unAck )
{
	const int cPacketsBefore = m_queuePackets.Count();
	while ( !IsEmpty() && m_queuePackets.Element( m_queuePackets.Head() ).m_unSeq <= unAck )
		m_queuePackets.Remove( m_queuePackets.Head() );
	if ( m_queuePackets.Count() == cPacketsBefore )
		return;

	// The peer is alive. It had to drop the packets behind a gap, so their earlier attempts say nothing against it.
	for ( Packet_t &packet : m_queuePackets )
		packet.m_cAttempts = 1;
	// A give-up may already be scheduled from an earlier run, which then did not restart the
	// resend timer. The call below does so if packets are left.
	m_GiveUpTimer.Cancel();
	ResendDroppedPackets();
}

// Walks the queue from its oldest packet, resends what is due and stops at the first packet that
// is not. That packet sets the next run: if it was sent 0.7 s ago, the timer gets 0.3 s, but never
// less than k_cMicroSecMinResendRun.
void CReliablePacketQueue::ResendDroppedPackets()
{
	int64 cMicroSecToNextRun = k_cMicroSecResend;
	int cResendsLeft = s_maxResendsPerFrame.GetInt();
	for ( Packet_t &packet : m_queuePackets )
	{
		if ( cResendsLeft-- <= 0 )
			break;

		const int64 cMicroSecToDue = k_cMicroSecResend - packet.m_timeLastSent.GetMicroSecsPassed();
		if ( cMicroSecToDue > 0 )
		{
			cMicroSecToNextRun = cMicroSecToDue;
			break;
		}
		// From a count of 1 a packet gets nine resends, and the queue gives up when the last one
		// has also waited its second. This goes through a timer because OnAck calls this function
		// too, and its caller goes on using the socket and its state.
		if ( packet.m_cAttempts >= k_cMaxAttempts )
			return m_GiveUpTimer.Schedule( 0 );

		LogNetAPI( "P2P socket resending dropped packet %d, %d bytes, attempt %d\n", packet.m_unSeq, packet.m_vecBytes.Count(),
			packet.m_cAttempts );
		packet.m_cAttempts++;
		packet.m_timeLastSent.SetToServerTime();
		// The stored bytes go out unchanged, with the acknowledgement number from when they were
		// built. The peer's OnAck tolerates such an old number.
		m_socket.Transmit( packet.m_vecBytes );
	}
	if ( !IsEmpty() )
		m_ResendTimer.Schedule( std::max( cMicroSecToNextRun, k_cMicroSecMinResendRun ) );
}

// The queue is emptied before the socket hears of the failure, so no timer of this queue is left
// to touch a socket that is on its way out.
void CReliablePacketQueue::GiveUp()
{
	Reset();
	m_socket.OnReliableSendFailed();
}

void CReliablePacketQueue::Reset()
{
	m_queuePackets.RemoveAll();
	m_ResendTimer.Cancel();
	m_GiveUpTimer.Cancel();
	// Numbering starts at 1, since 0 marks an unreliable message.
	m_unNextSeq = 1;
}

// Starts the handshake from the client's side. The request is reliable, so it is repeated until
// the challenge acknowledges it, and a server that stays silent ends in OnReliableSendFailed. The
// padding makes the request larger than the challenge that answers it.
void CSNetSocket::ConnectDirect( CSocket &udpSocket, const netadr_t &adrRemote )
{
	m_pSocket = &udpSocket;
	m_adrRemote = adrRemote;

	const uint8 rgubPadding[k_cubConnectRequestPadding] = {};
	CSNetMsgBuffer msgBuffer = BuildMsg( k_ESNetMsgTypeConnectRequest );
	msgBuffer.WriteInt64( m_api.GetUser().GetTavokID().ToUint64() );
	msgBuffer.WriteBuf( sizeof( rgubPadding ), rgubPadding );
	SendMsg( msgBuffer );
	SetState( k_ESNetSocketStateConnecting );
}

// The fields must be set before BuildMsg, which takes the peer's socket ID and the acknowledgement
// from them. The client's request had number 1 and its connect 2, so the accept acknowledges 2 and
// the next reliable packet expected is 3.
void CSNetSocket::AcceptDirect(
	CSocket &udpSocket, const netadr_t &adrRemote, CTavokID tavokIDRemote, const SNetMsgHeader_t &connect )
{
	m_pSocket = &udpSocket;
	m_adrRemote = adrRemote;
	m_TavokIDRemote = tavokIDRemote;
	m_unRemoteSocketID = connect.m_unSourceID;
	m_unLastRecvSeq = connect.m_unSeq;
	SetState( k_ESNetSocketStateConnected );

	CSNetMsgBuffer msgBuffer = BuildMsg( k_ESNetMsgTypeAccept );
	msgBuffer.WriteInt64( m_api.GetUser().GetTavokID().ToUint64() );
	SendMsg( msgBuffer );
}

// After a reliable disconnect the socket lingers until its queue is empty, which OnPacketArrived
// notices, or until the queue gives up. Either way it ends as closed.
void CSNetSocket::SendDisconnect( bool bReliable )
{
	if ( m_eState > k_ESNetSocketStateDisconnecting )
		return;

	LogNetAPI( "sending disconnect message for socket #%d, vport: %d\n", m_hSocket, m_unVirtualPort );
	CSNetMsgBuffer msgBuffer = BuildMsg( k_ESNetMsgTypeDisconnect );
	if ( bReliable )
		SendMsg( msgBuffer );
	else
		SendUnreliable( msgBuffer );
	SetState( k_ESNetSocketStateDisconnecting );
}

// Keeps a state that already lies at or beyond closed, so an earlier reason for the end survives.
// Resetting the queue and cancelling the timers matters, because Transmit has no socket to use
// afterwards. The UDP socket is only forgotten, as it was merely borrowed.
void CSNetSocket::Close( bool bSendGoodbye )
{
	if ( m_eState < k_ESNetSocketStateClosed )
		SetState( k_ESNetSocketStateClosed );
	if ( m_pP2PSocket )
		g_pJingleWrapper->DestroySocket( m_pP2PSocket, bSendGoodbye );

	m_pP2PSocket = NULL;
	m_pSocket = NULL;
	m_queueIncoming.RemoveAll();
	m_ReliableQueue.Reset();
	m_StateCheckTimer.Cancel();
	m_AckTimer.Cancel();
}

// The game gets a callback only for a real change, so setting the same state twice is harmless.
// Fields that the callback reports, such as m_TavokIDRemote, must be set before.
void CSNetSocket::SetState( ESNetSocketState eState )
{
	if ( std::exchange( m_eState, eState ) != eState )
		OnSocketConnectionStateUpdated();
}

void CSNetSocket::OnSocketConnectionStateUpdated()
{
	CBaseUser &user = m_api.GetUser();
	user.PostCallbackToPipe(
		m_owner.m_hPipe, SNetSocketStateChanged_t{ m_hSocket, m_owner.m_hListenSocket, m_TavokIDRemote, m_eState } );

	if ( BIsDirect() )
	{
		LogNetAPI( "OnSocketConnectionStateUpdated( #%d, %d ) %s, %d -> %s, %s\n", m_hSocket, m_eState,
			user.GetTavokID().FormatText(), m_hSocket, AddressToText( m_adrRemote ).Get(), m_TavokIDRemote.FormatText() );
	}
	else
	{
		LogNetAPI( "OnSocketConnectionStateUpdated( #%d, %d ) %s, %llu -> %s, %llu\n", m_hSocket, m_eState,
			user.GetTavokID().FormatText(), m_ulLocalKey, m_TavokIDRemote.FormatText(), m_ulRemoteKey );
	}
}

ESNetSocketConnectionType CSNetSocket::GetConnectionType() const
{
	if ( !m_pP2PSocket || !m_pP2PSocket->BIsReadable() )
		return k_ESNetSocketConnectionTypeNone;
	return m_pP2PSocket->BIsRelayed() ? k_ESNetSocketConnectionTypeRelay : k_ESNetSocketConnectionTypeDirect;
}

// Every message carries the newest acknowledgement, so one built for another purpose can spare a
// separate ack: SendAck then finds nothing new to tell.
CSNetMsgBuffer CSNetSocket::BuildMsg( ESNetMsgType eType )
{
	m_unLastAckSent = m_unLastRecvSeq;
	return CSNetMsgBuffer(
		{ .m_eType = eType, .m_unDestID = m_unRemoteSocketID, .m_unSourceID = m_hSocket, .m_unAck = m_unLastRecvSeq } );
}

int CSNetSocket::Transmit( std::span< const uint8 > datagram )
{
	if ( m_pP2PSocket )
		return m_pP2PSocket->Send( datagram.data(), datagram.size(), P2PSOCKET_UDP, true );

	CMsgBuffer msgBuffer;
	msgBuffer.WriteBuf( datagram.size(), datagram.data() );
	return m_pSocket->SendMessage( m_adrRemote, &msgBuffer );
}

// True means that the message was queued, not that it has arrived. It is false when the queue is
// full.
bool CSNetSocket::SendMsg( CSNetMsgBuffer &msgBuffer )
{
	LogNetAPI( "--> reliable send on socket #%d, %d bytes\n", m_hSocket, msgBuffer.GetCurSize() );
	return m_ReliableQueue.BSend( msgBuffer );
}

bool CSNetSocket::SendUnreliable( const CSNetMsgBuffer &msgBuffer )
{
	const int cubSent = Transmit( msgBuffer.GetBytes() );
	if ( BIsDirect() )
		return cubSent > 0;

	LogNetAPI( "--> P2P send on socket #%d, %d bytes\n", m_hSocket, msgBuffer.GetCurSize() );
	if ( cubSent < msgBuffer.GetCurSize() )
	{
		LogNetAPI( "--> P2P send failed on socket #%d, sent %d / %d bytes\n", m_hSocket, cubSent, msgBuffer.GetCurSize() );
		LogNetAPI( "--> P2P socket read/write/dead/reason %d/%d/%d/%s\n", m_pP2PSocket->BIsReadable(),
			m_pP2PSocket->BIsWritable(), m_pP2PSocket->IsDead(), m_pP2PSocket->GetDisconnectReasonString() );
	}
	return cubSent > 0;
}

void CSNetSocket::SendAck()
{
	if ( m_unLastAckSent != m_unLastRecvSeq )
		SendUnreliable( BuildMsg( k_ESNetMsgTypeAck ) );
}

// Called when a reliable packet has run out of attempts. The state tells the game at which stage
// the peer fell silent: during the handshake, while disconnecting or in between.
void CSNetSocket::OnReliableSendFailed()
{
	if ( BIsConnecting() )
		SetState( k_ESNetSocketStateConnectTimeout );
	else if ( m_eState == k_ESNetSocketStateDisconnecting )
		SetState( k_ESNetSocketStateClosed );
	else if ( !BHasFailed() )
		SetState( k_ESNetSocketStateLost );

	// The socket stays until the game destroys it, unless the game has gone.
	if ( !m_api.GetUser().BHasServerPipe( m_owner.m_hPipe ) )
		m_api.QueueSocketForDestroy( m_hSocket );
}

bool CSNetSocket::BSendData( const void *pvData, uint32 cubData, bool bReliable )
{
	if ( m_eState != k_ESNetSocketStateConnected )
	{
		LogNetAPIWarning( "CClientNetworkingAPI::SendDataOnSocket( #%d ) failed, socket not connected (current state: %d)\n",
			m_hSocket, m_eState );
		return false;
	}
	if ( cubData > k_cubMaxSNetData )
	{
		LogNetAPIWarning( "SendDataOnSocket( #%d ) failed sending %d byte UDP packet, which is more than the max of %d bytes "
						  "(any larger will be dropped by some routers).\n",
			m_hSocket, cubData, k_cubMaxSNetData );
		return false;
	}

	CSNetMsgBuffer msgBuffer = BuildMsg( k_ESNetMsgTypeData );
	msgBuffer.WriteLong( cubData );
	msgBuffer.WriteBuf( cubData, pvData );
	return bReliable ? SendMsg( msgBuffer ) : SendUnreliable( msgBuffer );
}

bool CSNetSocket::BIsDataAvailable( uint32 *pcubMsgSize )
{
	PumpP2PSocket();
	if ( m_queueIncoming.IsEmpty() )
		return false;

	*pcubMsgSize = m_queueIncoming.Element( m_queueIncoming.Head() ).Count();
	return true;
}

// Removes the message even if it does not fit; the rest of it is lost. A message of 100 bytes read
// into 64 copies 64, still reports 100, and takes 200 off m_cubUnread, exactly what
// OnReceiveDataMsg added.
bool CSNetSocket::BRetrieveData( void *pvDest, uint32 cubDest, uint32 *pcubMsgSize )
{
	const double flPreviousRetrieveTime = std::exchange( m_flLastRetrieveTime, g_pTavokEngine->GetServerTimeAsDouble() );
	if ( !BIsDataAvailable( pcubMsgSize ) )
		return false;

	const uint32 cubMsg = *pcubMsgSize;
	if ( cubMsg > cubDest )
	{
		LogNetAPIWarning( "RetrieveDataFromSocket( #%d ) %d bytes buffer too small, %d bytes in message - message truncated\n",
			m_hSocket, cubDest, cubMsg );
	}
	std::copy_n( m_queueIncoming.PopHead().Base(), std::min( cubDest, cubMsg ), static_cast< uint8 * >( pvDest ) );
	m_cubUnread -= cubMsg + k_cubPerWaitingMessage;

	if ( m_queueIncoming.IsEmpty() )
		LogNetAPI( "<-- P2P read on socket #%d, %d bytes\n", m_hSocket, cubMsg );
	else
		LogNetAPI( "<-- P2P read on socket #%d, %d bytes, %d more pckts to retrieve, prev retrieve [%.2f]\n", m_hSocket, cubMsg,
			m_queueIncoming.Count(), flPreviousRetrieveTime );
	return true;
}

void CSNetSocket::OnUDPDatagram( const netadr_t &adrFrom, const SNetMsgHeader_t &header, CUtlBuffer &body )
{
	// A server with several interfaces may answer the handshake from another one than was asked.
	const bool bHandshakeAnswer =
		BIsConnecting() && ( header.m_eType == k_ESNetMsgTypeChallenge || header.m_eType == k_ESNetMsgTypeAccept );
	// Other packets from a foreign address are dropped. The connect still goes to the address
	// first asked; only OnAccept adopts the one that answered.
	if ( BIsDirect() && ( adrFrom == m_adrRemote || bHandshakeAnswer ) )
		Process( adrFrom, header, body );
}

void CSNetSocket::Process( const netadr_t &adrFrom, const SNetMsgHeader_t &header, CUtlBuffer &body )
{
	// After false nothing here may touch the socket, since OnPacketArrived may just have had it
	// destroyed.
	if ( !OnPacketArrived( header ) )
		return;

	switch ( header.m_eType )
	{
	case k_ESNetMsgTypeChallenge:
		return OnChallenge( body );
	case k_ESNetMsgTypeAccept:
		return OnAccept( adrFrom, header, body );
	case k_ESNetMsgTypeData:
		return OnReceiveDataMsg( body );
	case k_ESNetMsgTypeDisconnect:
		return OnDisconnectMsg();
	default:
		return;
	}
}

// Handles the two numbers of a header. Returns false if the body is to be dropped.
bool CSNetSocket::OnPacketArrived( const SNetMsgHeader_t &header )
{
	// The acknowledgement counts even if the body is dropped below, so a full receive queue does
	// not hold up our own sends.
	m_ReliableQueue.OnAck( header.m_unAck );
	if ( m_eState == k_ESNetSocketStateDisconnecting && m_ReliableQueue.IsEmpty() )
	{
		LogNetAPI( "OnPacketArrived() received disconnecting message for socket #%d, destroying\n", m_hSocket );
		SetState( k_ESNetSocketStateClosed );
		m_api.DestroySocket( m_hSocket, false );
		return false;
	}

	// If the message is reliable, its sender will repeat it.
	if ( header.m_eType == k_ESNetMsgTypeData && m_cubUnread >= k_cubMaxUnread )
		return false;

	if ( header.m_unSeq == 0 )
		return true;
	// Only the next number is taken: after 7, 8 is accepted, 9 is ignored until 8 has come, and 7
	// or less is a duplicate. The sum is made in 64 bits so that it cannot wrap.
	if ( header.m_unSeq > uint64( m_unLastRecvSeq ) + 1 )
	{
		LogNetAPI( "OnPacketArrived() received bad packet for socket #%d, ignoring\n", m_hSocket );
		return false;
	}

	// A timer that runs is not put off, or a steady stream would never be acknowledged.
	if ( !m_AckTimer.BIsScheduled() )
		m_AckTimer.Schedule( k_cMicroSecAckDelay );
	if ( header.m_unSeq > m_unLastRecvSeq )
	{
		m_unLastRecvSeq = header.m_unSeq;
		return true;
	}

	// The sender has missed our acknowledgement.
	LogNetAPI( "OnPacketArrived() received duplicate packet %d on socket #%d, ignoring\n", header.m_unSeq, m_hSocket );
	// Makes SendAck see something untold again. With 7 received and 5 repeated this becomes 4,
	// which differs from 7, so the timer sends an acknowledgement of 7.
	m_unLastAckSent = header.m_unSeq - 1;
	return false;
}

// Returns the number unchanged in a connect message. A repeated request can bring a second
// challenge, which is ignored because the state has moved on.
void CSNetSocket::OnChallenge( CUtlBuffer &body )
{
	const uint32 unChallenge = body.GetUnsignedInt();
	if ( !body.IsValid() || m_eState != k_ESNetSocketStateConnecting )
		return;

	SetState( k_ESNetSocketStateChallengeReceived );
	CSNetMsgBuffer msgBuffer = BuildMsg( k_ESNetMsgTypeConnect );
	msgBuffer.WriteInt64( m_api.GetUser().GetTavokID().ToUint64() );
	msgBuffer.WriteLong( unChallenge );
	SendMsg( msgBuffer );
}

void CSNetSocket::OnAccept( const netadr_t &adrFrom, const SNetMsgHeader_t &header, CUtlBuffer &body )
{
	const CTavokID tavokIDRemote( body.GetUint64() );
	if ( !body.IsValid() || m_eState != k_ESNetSocketStateChallengeReceived )
		return;

	m_TavokIDRemote = tavokIDRemote;
	m_adrRemote = adrFrom;
	m_unRemoteSocketID = header.m_unSourceID;
	SetState( k_ESNetSocketStateConnected );
}

// OnPacketArrived has already counted the packet as received, so a reliable message discarded here
// is not repeated.
void CSNetSocket::OnReceiveDataMsg( CUtlBuffer &body )
{
	if ( m_eState != k_ESNetSocketStateConnected )
		return LogNetAPI( "OnReceiveDataMsg() on socket #%d discarding message, not connected\n", m_hSocket );

	const uint32 cubData = body.GetUnsignedInt();
	// The length comes from the peer, so it is checked against the bytes that really follow before
	// memory is reserved for it.
	if ( !body.IsValid() || cubData > uint32( body.GetBytesRemaining() ) )
		return;

	CUtlVector< uint8 > vecData;
	vecData.SetCount( cubData );
	body.Get( vecData.Base(), cubData );
	m_cubUnread += cubData + k_cubPerWaitingMessage;
	m_queueIncoming.AddToTail( std::move( vecData ) );
}

void CSNetSocket::OnDisconnectMsg()
{
	LogNetAPI( "received disconnect message for for socket #%d, vport: %d\n", m_hSocket, m_unVirtualPort );

	// The peer's socket waits for this, and the timer will not run any more.
	SendAck();
	// If this end was disconnecting too, the result is a plain close; otherwise the game learns
	// that the peer ended it. The state is set before the socket is destroyed, so that Close finds
	// it final and leaves it.
	SetState( m_eState >= k_ESNetSocketStateDisconnecting ? k_ESNetSocketStateClosed : k_ESNetSocketStateClosedByRemote );
	m_api.DestroySocket( m_hSocket, false );
}

DEFINE_VALIDATE( CSNetSocket, m_ReliableQueue, m_queueIncoming )
