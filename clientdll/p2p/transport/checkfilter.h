#pragma once

// Keeps strangers out of a channel. libnice delivers packets only from addresses with which it has exchanged a connectivity
// check, but in our compatibility mode it answers a check with any user name, and it lets nobody look at a packet first.
// So the kernel does: a filter on the channel's sockets drops every check, bare or wrapped by the relay, that does not
// begin with the user name of one of the channel's candidates. Only the peer has been told those.

#include "core1/netadr.h"
#include "public/core1/utlvector.h"

#include <array>
#include <span>
#include <string_view>

// Checks share the port with the data, and have no mark: a check is whatever begins with two zero bits and has, in its third
// and fourth byte, the length of what follows its 20-byte header.
bool BLooksLikeCheck( std::span< const uint8 > packet );

class CCheckFilter
{
public:
	static constexpr size_t k_cchUsername = 16;

	// Takes a new socket, which stays its owner's, and drops what it has received so far.
	void Guard( int fdSocket );

	void Admit( std::string_view svUsername );

private:
	struct Socket_t
	{
		int m_fd;
		netadr_t m_adr;
	};

	void Attach( const Socket_t &socket ) const;

	CUtlVector< Socket_t > m_vecSockets;
	CUtlVector< std::array< uint32, k_cchUsername / 4 > > m_vecUsernames;  // as a filter loads them
};
