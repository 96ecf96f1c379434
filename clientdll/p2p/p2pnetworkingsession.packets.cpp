// A game's packets on their way to the socket and from it. The socket is read when the game looks for a packet, until one of the
// wanted channel has come. So a packet never waits for a frame, and a peer that sends faster than the game reads has to wait.

#include "clientdll/p2p/p2pnetworkingsession.h"

#include "clientdll/p2p/netapilog.h"

#include <algorithm>

namespace
{
constexpr uint32 k_cubMaxUnreliable = 1200;
constexpr uint32 k_cubMaxReliable = 1024 * 1024;
constexpr int32 k_cubMaxQueued = 1024 * 1024;

// A peer can keep its connection alive and never read. While this much waits for it, reliable packets are refused.
constexpr uint64 k_cubMaxUnsent = 256 * 1024 * 1024;

// The game reads the packets of one channel at a time. The packets of other channels are kept until they reach these sizes;
// further ones are dropped. A channel keeps more than a socket does, so a game that reads all its channels loses no packet that
// has come during a pause.
constexpr uint32 k_cubMaxUnreadOfChannel = 16 * 1024 * 1024;
constexpr uint32 k_cubMaxUnread = 32 * 1024 * 1024;

// The first byte of a packet. After the second kind comes an int32 channel; then the payload follows.
enum EPacketType : uint8
{
	k_EPacketTypeChannelZero = 0,
	k_EPacketTypeWithChannel = 1,
};

constexpr uint32 k_cubLongHeader = sizeof( EPacketType ) + sizeof( int32 );

bool BIsReliable( EP2PSendType eSendType )
{
	return eSendType == k_EP2PSendTypeReliable || eSendType == k_EP2PSendTypeReliableBuffered;
}

// Warns if the result is false.
bool BMaySend( CTavokID tavokIDRemote, uint32 cubData, EP2PSendType eSendType )
{
	const EAccountType eType = tavokIDRemote.GetEAccountType();
	if ( BIsReliable( eSendType ) && cubData > k_cubMaxReliable )
	{
		LogNetAPIWarning( "SendP2PPacket( %s ) failed sending %d byte reliable packet, which is more than the max of %d bytes.\n",
			tavokIDRemote.FormatText(), cubData, k_cubMaxReliable );
	}
	else if ( !BIsReliable( eSendType ) && cubData > k_cubMaxUnreliable )
	{
		LogNetAPIWarning( "SendP2PPacket( %s ) failed sending %d byte UDP packet, which is more than the max of %d bytes "
						  "(any larger will be dropped by some routers).\n",
			tavokIDRemote.FormatText(), cubData, k_cubMaxUnreliable );
	}
	else if ( !tavokIDRemote.IsValid() )
	{
		LogNetAPIWarning( "SendP2PPacket( %s ) failed, invalid tavokID", tavokIDRemote.FormatText() );
	}
	else if ( !tavokIDRemote.BIndividualAccount() && eType != k_EAccountTypeGameServer && eType != k_EAccountTypeAnonGameServer )
	{
		LogNetAPIWarning(
			"SendP2PPacket( %s ) failed, tavokIDRemote must be a user or a game server", tavokIDRemote.FormatText() );
	}
	else
	{
		return true;
	}
	return false;
}
}  // namespace

// Fills in the channel and the header's size from the bytes, which are not empty.
bool CP2PNetworkingSession::BParseP2PPacketHeader( Packet_t &packet )
{
	const CUtlVector< uint8 > &vecBytes = packet.m_vecBytes;
	if ( vecBytes[0] == k_EPacketTypeChannelZero )
	{
		packet.m_cubHeader = sizeof( EPacketType );
		return true;
	}
	if ( vecBytes[0] == k_EPacketTypeWithChannel && uint32( vecBytes.Count() ) >= k_cubLongHeader )
	{
		packet.m_cubHeader = k_cubLongHeader;
		memcpy( &packet.m_nChannel, vecBytes.Base() + sizeof( EPacketType ), sizeof( packet.m_nChannel ) );
		return true;
	}

	LogNetAPIWarning(
		"ReadP2PPacket() failed, unknown packet type %d received (%d bytes)\n", int8( vecBytes[0] ), vecBytes.Count() );
	return false;
}

bool CP2PNetworkingSession::SendP2PPacket(
	CTavokID tavokIDRemote, const void *pvData, uint32 cubData, EP2PSendType eSendType, int nChannel )
{
	if ( !BMaySend( tavokIDRemote, cubData, eSendType ) )
		return false;

	P2PConnection_t &connection = GetOrCreateP2PConnection( tavokIDRemote );
	connection.m_treeOpenChannels.InsertIfAbsent( nChannel );
	if ( BIsReliable( eSendType ) && connection.GetUnsent() >= k_cubMaxUnsent )
	{
		LogNetAPIWarning( "SendP2PPacket( %s ) failed, %llu unsent bytes exceeds max of %llu\n", tavokIDRemote.FormatText(),
			connection.GetUnsent(), k_cubMaxUnsent );
		return false;
	}

	const std::span payload( static_cast< const uint8 * >( pvData ), cubData );
	if ( !connection.BIsWritable() )
		return eSendType == k_EP2PSendTypeUnreliableNoQueue || BQueuePacket( connection, nChannel, payload );

	FlushQueuedSends( connection, BIsReliable( eSendType ) );
	SendP2PPacketOnConnection( connection, nChannel, payload, eSendType );
	return true;
}

// The memory of the packets that wait for the peer, here and in the socket.
uint64 CP2PNetworkingSession::P2PConnection_t::GetUnsent() const
{
	const uint64 cubQueued = m_cubQueuedBytes + uint64( m_vecQueuedSends.Count() ) * k_cubPerWaitingMessage;
	return cubQueued + ( m_pP2PSocket ? m_pP2PSocket->GetUnsent() : 0 );
}

// The limit is tested before the packet is counted, so the largest packet always fits an empty queue.
bool CP2PNetworkingSession::BQueuePacket( P2PConnection_t &connection, int nChannel, std::span< const uint8 > payload )
{
	if ( connection.m_cubQueuedBytes > k_cubMaxQueued )
	{
		LogNetAPIWarning( "SendP2PPacket( %s ) failed, %d queued bytes exceeds max of %d\n",
			connection.m_tavokIDRemote.FormatText(), connection.m_cubQueuedBytes, k_cubMaxQueued );
		return false;
	}

	Packet_t packet;
	packet.m_nChannel = nChannel;
	packet.m_vecBytes.SetFromArray( payload.data(), payload.size() );
	connection.m_cubQueuedBytes += payload.size();
	connection.m_vecQueuedSends.AddToTail( std::move( packet ) );
	LogNetAPI( "SendP2PPacket() queued packet to send to tavokID %s\n", connection.m_tavokIDRemote.FormatText() );
	return true;
}

void CP2PNetworkingSession::FlushQueuedSends( P2PConnection_t &connection, bool bMoreToCome )
{
	for ( const Packet_t &packet : connection.m_vecQueuedSends )
	{
		const bool bHoldBack = bMoreToCome || &packet != &connection.m_vecQueuedSends.Tail();
		SendP2PPacketOnConnection( connection, packet.m_nChannel, packet.GetPayload(),
			bHoldBack ? k_EP2PSendTypeReliableBuffered : k_EP2PSendTypeReliable );
	}
	connection.m_vecQueuedSends.Purge();
	connection.m_cubQueuedBytes = 0;
}

void CP2PNetworkingSession::SendP2PPacketOnConnection(
	P2PConnection_t &connection, int nChannel, std::span< const uint8 > payload, EP2PSendType eSendType )
{
	uint8 rgubHeader[k_cubLongHeader] = { nChannel == 0 ? k_EPacketTypeChannelZero : k_EPacketTypeWithChannel };
	memcpy( rgubHeader + sizeof( EPacketType ), &nChannel, sizeof( nChannel ) );
	const std::span< const uint8 > header( rgubHeader, nChannel == 0 ? sizeof( EPacketType ) : k_cubLongHeader );

	const int cubSent = connection.m_pP2PSocket->SendWithHeader(
		header, payload, BIsReliable( eSendType ) ? P2PSOCKET_TCP : P2PSOCKET_UDP, eSendType == k_EP2PSendTypeReliableBuffered );
	connection.m_timeLastAccess = connection.m_timeLastSendCall = CSTime();
	connection.GetCurrentTraffic().m_cubSent += header.size() + payload.size();
	LogNetAPI( "SendP2PPacketOnConnection() for %s, sent %d bytes\n", connection.m_tavokIDRemote.FormatText(), cubSent );
}

// Moves one message from the socket to its channel. Returns false if there is none, or if an empty one has closed the connection
// and deleted its record.
bool CP2PNetworkingSession::BReadIncomingPacket( P2PConnection_t &connection, std::optional< int > nChannelWanted )
{
	Packet_t packet;
	if ( !connection.m_pP2PSocket || !connection.m_pP2PSocket->GetMessage( &packet.m_vecBytes ) )
		return false;

	if ( packet.m_vecBytes.IsEmpty() )
	{
		LogNetAPIWarning( "ReadP2PPacket() failed, empty packet received - closing connection\n" );
		CloseP2PSessionWithUser( connection.m_tavokIDRemote, true );
		return false;
	}

	connection.m_timeLastAccess.SetToServerTime();
	if ( connection.m_eP2PSessionError == k_EP2PSessionErrorTimeout && !connection.m_pP2PSocket->IsDead() )
		connection.m_eP2PSessionError = k_EP2PSessionErrorNone;
	if ( !BParseP2PPacketHeader( packet ) )
		return true;

	LogNetAPI( "ReadIncomingPackets() for %s read %d bytes\n", connection.m_tavokIDRemote.FormatText(),
		int( packet.GetPayload().size() ) );
	const uint32 cubPacket = packet.m_vecBytes.Count();
	connection.GetCurrentTraffic().m_cubRecv += cubPacket;

	const Channel_t *pKnown = connection.m_mapIncomingPackets.FindElement( packet.m_nChannel );
	const bool bFull = connection.m_cubUnread >= k_cubMaxUnread || ( pKnown && pKnown->m_cubUnread >= k_cubMaxUnreadOfChannel );
	if ( bFull && packet.m_nChannel != nChannelWanted )
		return true;

	connection.m_treeOpenChannels.InsertIfAbsent( packet.m_nChannel );
	Channel_t &channel = connection.m_mapIncomingPackets.FindOrInsert( packet.m_nChannel );
	channel.m_cubUnread += cubPacket + k_cubPerWaitingMessage;
	connection.m_cubUnread += cubPacket + k_cubPerWaitingMessage;
	channel.m_queuePackets.AddToTail( std::move( packet ) );
	return true;
}

// Returns the channel, or NULL if no packet waits there.
auto CP2PNetworkingSession::LookForPackets( int iConnection, int nChannel ) -> Channel_t *
{
	if ( !m_mapP2PConnections.IsValidIndex( iConnection ) )
		return NULL;

	P2PConnection_t &connection = *m_mapP2PConnections.Element( iConnection );
	connection.m_timeLastReadCall.SetToServerTime();
	do
	{
		Channel_t *pChannel = connection.m_mapIncomingPackets.FindElement( nChannel );
		if ( pChannel && !pChannel->m_queuePackets.IsEmpty() )
			return pChannel;
	} while ( BReadIncomingPacket( connection, nChannel ) );
	return NULL;
}

bool CP2PNetworkingSession::IsP2PPacketAvailable( uint32 *pcubMsgSize, int nChannel )
{
	for ( int iConnection : m_mapP2PConnections.Indices() )
	{
		if ( const Channel_t *pChannel = LookForPackets( iConnection, nChannel ) )
		{
			*pcubMsgSize = pChannel->m_queuePackets.Element( pChannel->m_queuePackets.Head() ).GetPayload().size();
			m_iLastAvailableConnection = iConnection;
			return true;
		}
	}
	return false;
}

bool CP2PNetworkingSession::ReadP2PPacket(
	void *pvDest, uint32 cubDest, uint32 *pcubMsgSize, CTavokID *pTavokIDRemote, int nChannel )
{
	*pcubMsgSize = 0;
	*pTavokIDRemote = CTavokID();
	auto BReadFrom = [&]( int iConnection ) {
		Channel_t *pChannel = LookForPackets( iConnection, nChannel );
		if ( !pChannel )
			return false;

		const Packet_t packet = pChannel->m_queuePackets.PopHead();
		const uint32 cubUnread = packet.m_vecBytes.Count() + k_cubPerWaitingMessage;
		pChannel->m_cubUnread -= cubUnread;
		m_mapP2PConnections.Element( iConnection )->m_cubUnread -= cubUnread;
		*pcubMsgSize = packet.GetPayload().size();
		*pTavokIDRemote = m_mapP2PConnections.Key( iConnection );
		if ( *pcubMsgSize > cubDest )
			LogNetAPIWarning(
				"ReadP2PPacket() %d bytes buffer too small, %d bytes in message - message truncated\n", cubDest, *pcubMsgSize );
		std::copy_n( packet.GetPayload().data(), std::min( cubDest, *pcubMsgSize ), static_cast< uint8 * >( pvDest ) );
		return true;
	};

	if ( BReadFrom( m_iLastAvailableConnection ) )
	{
		m_iLastAvailableConnection = -1;
		return true;
	}
	for ( int iConnection : m_mapP2PConnections.Indices() )
	{
		if ( BReadFrom( iConnection ) )
			return true;
	}
	return false;
}

bool CP2PNetworkingSession::CloseP2PChannelWithUser( CTavokID tavokIDRemote, int nChannel )
{
	if ( !BIsValidOrWarn( tavokIDRemote, "CloseP2PChannelWithUser" ) )
		return false;

	P2PConnection_t *pConnection = FindConnection( tavokIDRemote );
	if ( !pConnection || !pConnection->m_treeOpenChannels.Remove( nChannel ) )
		return false;

	LogNetAPI( "CloseP2PChannelWithUser() for %s channel=%d\n", tavokIDRemote.FormatText(), nChannel );
	if ( const Channel_t *pChannel = pConnection->m_mapIncomingPackets.FindElement( nChannel ) )
		pConnection->m_cubUnread -= pChannel->m_cubUnread;
	pConnection->m_mapIncomingPackets.Remove( nChannel );
	CUtlVector< Packet_t > &vecQueued = pConnection->m_vecQueuedSends;
	vecQueued.SetCount( std::ranges::remove( vecQueued, nChannel, &Packet_t::m_nChannel ).begin() - vecQueued.begin() );

	if ( pConnection->m_treeOpenChannels.IsEmpty() )
		CloseP2PSessionWithUser( tavokIDRemote, false );
	return true;
}
