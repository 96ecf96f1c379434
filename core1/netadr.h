#pragma once

// IPv4 addresses with ports, blocks of addresses, and ranges. All numbers are in host byte order: 10.0.0.1 is 0x0A000001.

#include "core0/platform.h"

struct sockaddr;
struct sockaddr_in;

enum ENetAdrType
{
	k_ENetAdrNone = 0,
	k_ENetAdrLoopback = 1,
	k_ENetAdrBroadcast = 2,
	k_ENetAdrIP = 3,
};

// Room for "255.255.255.255:65535".
inline constexpr int k_cchNetAdrMax = 22;

// An address with a port. The default is 0.0.0.0:0 of the type IP.
struct netadr_t
{
	constexpr netadr_t() = default;
	constexpr netadr_t( uint32 unIP, uint16 usPort ) : port( usPort ), ip( unIP ) {}

	// Sets the type None, which means that there is no address.
	void Clear();

	// All loopback addresses are equal, and so are all broadcast addresses. The type None is never equal to anything.
	bool operator==( const netadr_t &other ) const;

	// Writes "10.0.0.1:27015", or "10.0.0.1" with bOnlyBase. Other types give "loopback", "broadcast" or "unknown".
	void ToString( char *pchBuffer, uint32 cubBuffer, bool bOnlyBase = false ) const;

	// Reads "a.b.c.d" or "a.b.c.d:port". Returns false, with 0.0.0.0:0, if the text does not begin with a digit or has no dot.
	// Fewer than four numbers also give 0.0.0.0:0, but the function then returns true. A number that is too large is cut to its
	// lower bits.
	bool SetFromString( const char *pchAddress );

	// Like SetFromString, but also looks up "host" or "host:port". The look-up blocks, so call this on worker threads only. Any
	// number of threads may call it at once. Returns false, with 0.0.0.0:0, if the name has no IPv4 address.
	bool ResolveAndSetFromString( const char *pchAddress );

	void ToSockadr( sockaddr_in *pSockAddr ) const;

	// If the family is not AF_INET, clears the address and returns false.
	bool SetFromSockadr( const sockaddr *pSockAddr );

	// Sets the socket's local address. If the system does not know it, the result is 0.0.0.0:0. If the socket's family is not
	// AF_INET, the address is cleared.
	void SetFromSocket( int hSocket );

	uint16 port = 0;
	uint32 ip = 0;
	ENetAdrType type = k_ENetAdrIP;
};
static_assert( sizeof( netadr_t ) == 12 );

// A block of addresses that begin with the same bits.
struct netblock_t
{
	// Reads "10.1.2.0/24", or "10.1.2/24" without the zeros at the end. Ignores any other text.
	void SetFromString( const char *pchBlock );

	// Writes the short form, "10.1.2/24". Returns pchBuffer.
	char *ToString( char *pchBuffer, int cubBuffer ) const;

	uint32 ip = 0;
	uint32 mask = 0;
};

// A range of addresses, from low to high.
struct iprange_t
{
	// Does nothing if either string is NULL. If one string is not a dotted address, that end of the range keeps its value.
	// Missing numbers count as 0.
	void SetFromStrings( const char *pchLow, const char *pchHigh );

	uint32 low = 0;
	uint32 high = 0;
};
