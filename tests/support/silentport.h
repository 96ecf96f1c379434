#pragma once

#include "core1/filedescriptor.h"

#include <netinet/in.h>
#include <stdexcept>
#include <string>
#include <sys/socket.h>

// A port on loopback that answers no connect, as if it were behind a firewall: a listener whose queue is full.
class CSilentPort
{
public:
	CSilentPort()
	{
		auto *pAddress = reinterpret_cast< sockaddr * >( &m_address );
		socklen_t cubAddress = sizeof( m_address );
		if ( bind( m_listener.Get(), pAddress, cubAddress ) != 0 || listen( m_listener.Get(), 0 ) != 0 ||
			getsockname( m_listener.Get(), pAddress, &cubAddress ) != 0 || connect( m_filler.Get(), pAddress, cubAddress ) != 0 )
			throw std::runtime_error( "no silent port" );
	}

	std::string Get() const { return std::to_string( ntohs( m_address.sin_port ) ); }

private:
	const CFileDescriptor m_listener{ socket( AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0 ) };
	const CFileDescriptor m_filler{ socket( AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0 ) };
	sockaddr_in m_address = { AF_INET, 0, { htonl( INADDR_LOOPBACK ) }, {} };
};
