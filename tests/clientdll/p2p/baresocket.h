#pragma once

// A UDP socket on a free port of the loopback network, with which a test plays a peer, a proxy or a firewall.

#include "core1/filedescriptor.h"
#include "core1/netadr.h"
#include "tests/fixture/client.h"

#include <gtest/gtest.h>
#include <netinet/in.h>

class CBareSocket
{
public:
	explicit CBareSocket( uint32 unIP = INADDR_LOOPBACK )
	{
		sockaddr_in adr;
		netadr_t( unIP, 0 ).ToSockadr( &adr );
		EXPECT_EQ( bind( m_socket.Get(), reinterpret_cast< sockaddr * >( &adr ), sizeof( adr ) ), 0 );
		m_adr.SetFromSocket( m_socket.Get() );
	}

	void SendTo( const netadr_t &adrTo, const std::string &strDatagram )
	{
		sockaddr_in adr;
		adrTo.ToSockadr( &adr );
		sendto(
			m_socket.Get(), strDatagram.data(), strDatagram.size(), 0, reinterpret_cast< sockaddr * >( &adr ), sizeof( adr ) );
	}

	// Empty if nothing waits.
	std::string Poll()
	{
		char rgchDatagram[2048];
		sockaddr adr;
		socklen_t cubAdr = sizeof( adr );
		const ssize_t cubDatagram = recvfrom( m_socket.Get(), rgchDatagram, sizeof( rgchDatagram ), MSG_DONTWAIT, &adr, &cubAdr );
		if ( cubDatagram <= 0 )
			return "";
		m_adrLastSender.SetFromSockadr( &adr );
		return std::string( rgchDatagram, cubDatagram );
	}

	// Waits for a datagram of the networking sockets' protocol, and skips those of other types.
	std::string WaitFor( uint8 eType )
	{
		std::string strDatagram;
		WaitUntil( [&] { return ( strDatagram = Poll() ).size() > 5 && uint8( strDatagram[5] ) == eType; }, "a datagram" );
		return strDatagram;
	}

	netadr_t m_adr;
	netadr_t m_adrLastSender;

private:
	CFileDescriptor m_socket{ socket( AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0 ) };
};
