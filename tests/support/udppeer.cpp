/*
 * Plays the server's end of a reliable-UDP connection. SendWhole builds a header, Send completes
 * it, and SendBytes passes the datagram straight to the client's router with the bound socket's
 * address as its sender. What the client sends arrives in that nonblocking socket, which
 * TakeHeaders drains. Serve or Establish has to name the connection first, because the default
 * destination id is made from it.
 */
#include "tests/support/udppeer.h"

#include "common/net/udpconnection.h"

#include <netinet/in.h>
#include <system_error>

std::string PacketBytes( const UDPPktHdr_t &hdr, std::string_view payload )
{
	return std::string( reinterpret_cast< const char * >( &hdr ), sizeof( hdr ) ).append( payload );
}

CScriptedUDPServer::CScriptedUDPServer( uint32 unIP )
	: m_socket( socket( AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0 ) )
{
	sockaddr_in adr;
	netadr_t( unIP, 0 ).ToSockadr( &adr );
	if ( bind( GetSocket(), reinterpret_cast< sockaddr * >( &adr ), sizeof( adr ) ) != 0 )
		throw std::system_error( errno, std::generic_category(), "bind" );
	// The bind asked for port 0, so the port that the system chose has to be read back.
	m_adr.SetFromSocket( GetSocket() );
}

void CScriptedUDPServer::Establish( CRecordingOwner &owner )
{
	// An earlier connection of the owner's is to fall silent now, not some frames later.
	CNet::DestroyConnectionNow( owner.m_hConnection );
	Serve( owner.Connect( k_EConnectionTypeUDP, m_adr ) );
	// Packet 1 acknowledges the client's packet 1, and the Accept is packet 2 and acknowledges its
	// packet 2. A test that goes on from here continues with number 3.
	SendWhole( k_EUDPPktTypeChallenge, 1, 1, std::string( sizeof( ConnectChallenge ), '\0' ) );
	SendWhole( k_EUDPPktTypeAccept, 2, 2 );
}

void CScriptedUDPServer::SendWhole( EUDPPktType eType, uint32 nSeq, uint32 nSeqAcked, std::string_view payload )
{
	UDPPktHdr_t hdr = {
		.m_nPktType = eType,
		.m_nSeqThis = nSeq,
		.m_nSeqAcked = nSeqAcked,
		.m_nPktsInMsg = 1,
		.m_nMsgStartSeq = nSeq,
		.m_cbMsgData = uint32( payload.size() ),
	};
	Send( hdr, payload );
}

void CScriptedUDPServer::Send( UDPPktHdr_t hdr, std::string_view payload )
{
	// Zero means "not given" for these three fields. Any other value stays, so a test can claim a
	// false size; a literal 0 has to go through PacketBytes and SendBytes.
	if ( hdr.m_cbPkt == 0 )
		hdr.m_cbPkt = payload.size();
	if ( hdr.m_nSrcConnectionID == 0 )
		hdr.m_nSrcConnectionID = k_nConnectionID;
	if ( hdr.m_nDstConnectionID == 0 )
		hdr.m_nDstConnectionID = m_hConnection << k_cConnectionIDShift;
	SendBytes( PacketBytes( hdr, payload ) );
}

void CScriptedUDPServer::SendBytes( std::string_view datagram )
{
	// In a block of exactly its size, so that the sanitizer sees a read past the end.
	std::vector< char > vecExact( datagram.begin(), datagram.end() );
	CUDPConnectionRouter().UDPRecvPkt( INVALID_SOCKET, m_adr, vecExact.data(), vecExact.size() );
}

std::vector< UDPPktHdr_t > CScriptedUDPServer::TakeHeaders()
{
	std::vector< UDPPktHdr_t > vecHeaders;
	// The buffer holds just the header, so recv drops the payload of each datagram. The loop ends
	// when nothing is waiting.
	for ( UDPPktHdr_t hdr; recv( GetSocket(), &hdr, sizeof( hdr ), 0 ) > 0; )
		vecHeaders.push_back( hdr );
	return vecHeaders;
}

std::string CScriptedUDPServer::TakeSummary()
{
	// The packet type is the index, so the names must keep the order of EUDPPktType.
	static constexpr const char *k_rgpchTypes[] = { "Invalid", "ChallengeReq", "Challenge", "Connect", "Accept", "Disconnect",
		"Data", "Datagram" };

	std::string strSummary;
	for ( const UDPPktHdr_t &hdr : TakeHeaders() )
	{
		if ( !strSummary.empty() )
			strSummary += ", ";
		// A Datagram packet without payload is a bare acknowledgement, so its own number is left
		// out: "ack 4", or "nack 4" with the flag set.
		if ( hdr.m_nPktType == k_EUDPPktTypeDatagram && hdr.m_cbPkt == 0 )
			strSummary += hdr.m_nFlags & k_nUDPPktFlagNack ? "nack " : "ack ";
		else
			strSummary += std::string( k_rgpchTypes[hdr.m_nPktType] ) + " " + std::to_string( hdr.m_nSeqThis ) + "/";
		strSummary += std::to_string( hdr.m_nSeqAcked );
	}
	return strSummary;
}
