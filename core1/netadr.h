#pragma once

// IPv4 endpoints, blocks and ranges. All numbers are in host order: the first number of the dotted
// form is an address's most significant byte.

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

// An address with a port. A fresh one is 0.0.0.0:0, of the type IP.
struct netadr_t
{
	constexpr netadr_t() = default;
	constexpr netadr_t( uint32 unIP, uint16 usPort ) : port( usPort ), ip( unIP ) {}

	// No address at all: the type None.
	void Clear();

	// Loopback and broadcast addresses are equal by their type alone; the type None equals nothing.
	bool operator==( const netadr_t &other ) const;

	// "10.0.0.1:27015", or without the port for bOnlyBase; "loopback", "broadcast" or "unknown" for the other types.
	void ToString( char *pchBuffer, uint32 cubBuffer, bool bOnlyBase = false ) const;

	// Reads "a.b.c.d" or "a.b.c.d:port", of each number the bits that fit. False, with 0.0.0.0:0, for text
	// that does not begin with a digit or has no dot. Fewer than four numbers give 0.0.0.0:0 too, but true.
	bool SetFromString( const char *pchAddress );

	// The same, or else "host" or "host:port". Blocks while the name is looked up, so it is for work
	// threads, any number of them at once. False, with 0.0.0.0:0, when the name has no IPv4 address.
	bool ResolveAndSetFromString( const char *pchAddress );

	void ToSockadr( sockaddr_in *pSockAddr ) const;

	// False, and cleared, for a family other than AF_INET.
	bool SetFromSockadr( const sockaddr *pSockAddr );

	// The socket's own end; 0.0.0.0:0 when it cannot be asked, cleared for a family other than AF_INET.
	void SetFromSocket( int hSocket );

	uint16 port = 0;
	uint32 ip = 0;
	ENetAdrType type = k_ENetAdrIP;
};
static_assert( sizeof( netadr_t ) == 12 );

// The addresses that share a prefix.
struct netblock_t
{
	// Reads "10.1.2.0/24" or, with trailing zeros left out, "10.1.2/24". Other text changes nothing.
	void SetFromString( const char *pchBlock );

	// The short form. Answers pchBuffer.
	char *ToString( char *pchBuffer, int cubBuffer ) const;

	uint32 ip = 0;
	uint32 mask = 0;
};

// The addresses from one to another.
struct iprange_t
{
	// Needs both texts. An end whose text is no dotted address keeps its value; missing numbers are 0.
	void SetFromStrings( const char *pchLow, const char *pchHigh );

	uint32 low = 0;
	uint32 high = 0;
};
