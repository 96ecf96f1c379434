#include "core1/netadr.h"

#include "core0/dbg.h"
#include "core0/strtools.h"
#include "core0/threadtools.h"

#include <bit>
#include <netdb.h>
#include <netinet/in.h>
#include <stdio.h>
#include <stdlib.h>

namespace
{
constexpr int k_cOctets = 4;
constexpr int k_cchHostMax = 256;

// The numbers in "a.b.c.d:port". Those that cannot be read are 0.
struct DottedAddress_t
{
	explicit DottedAddress_t( const char *pchText )
	{
		int a = 0, b = 0, c = 0, d = 0, nPort = 0;
		m_cNumbers = sscanf( pchText, "%d.%d.%d.%d:%d", &a, &b, &c, &d, &nPort );
		for ( uint8 ubOctet : { a, b, c, d } )
			m_unIP = ( m_unIP << 8 ) | ubOctet;
		m_usPort = nPort;
	}

	int m_cNumbers;
	uint32 m_unIP = 0;
	uint16 m_usPort;
};

// A host name may begin with a digit too: "1.example".
bool BLooksDotted( const char *pchText )
{
	if ( !pchText || pchText[0] < '0' || pchText[0] > '9' || !strchr( pchText, '.' ) )
		return false;
	const char chBehind = pchText[strspn( pchText, "0123456789.-" )] | 0x20;
	return chBehind < 'a' || chBehind > 'z';
}

int Octet( uint32 unIP, int iOctet )
{
	return ( unIP >> ( 8 * ( k_cOctets - 1 - iOctet ) ) ) & 0xFF;
}

// The first cOctets numbers of the dotted form.
struct DottedText_t
{
	explicit DottedText_t( uint32 unIP, int cOctets = k_cOctets )
	{
		int cch = 0;
		for ( int i = 0; i < cOctets; i++ )
			cch += Q_snprintf( m_rgch + cch, sizeof( m_rgch ) - cch, i ? ".%i" : "%i", Octet( unIP, i ) );
	}

	char m_rgch[sizeof( "255.255.255.255" )];
};
}  // namespace

void netadr_t::Clear()
{
	*this = netadr_t();
	type = k_ENetAdrNone;
}

bool netadr_t::operator==( const netadr_t &other ) const
{
	if ( type != other.type )
		return false;
	if ( type == k_ENetAdrIP )
		return ip == other.ip && port == other.port;
	return type == k_ENetAdrLoopback || type == k_ENetAdrBroadcast;
}

void netadr_t::ToString( char *pchBuffer, uint32 cubBuffer, bool bOnlyBase ) const
{
	if ( type == k_ENetAdrLoopback )
		Q_strncpy( pchBuffer, "loopback", cubBuffer );
	else if ( type == k_ENetAdrBroadcast )
		Q_strncpy( pchBuffer, "broadcast", cubBuffer );
	else if ( type != k_ENetAdrIP )
		Q_strncpy( pchBuffer, "unknown", cubBuffer );
	else if ( bOnlyBase )
		Q_strncpy( pchBuffer, DottedText_t( ip ).m_rgch, cubBuffer );
	else
		Q_snprintf( pchBuffer, cubBuffer, "%s:%i", DottedText_t( ip ).m_rgch, port );
}

bool netadr_t::SetFromString( const char *pchAddress )
{
	*this = netadr_t();
	if ( !BLooksDotted( pchAddress ) )
		return false;

	DottedAddress_t dotted( pchAddress );
	if ( dotted.m_cNumbers >= k_cOctets )
		*this = netadr_t( dotted.m_unIP, dotted.m_usPort );
	return true;
}

bool netadr_t::ResolveAndSetFromString( const char *pchAddress )
{
	if ( !pchAddress )
		return false;
	if ( SetFromString( pchAddress ) )
		return true;

	char rgchHost[k_cchHostMax];
	Q_strncpy( rgchHost, pchAddress, sizeof( rgchHost ) );
	char *pchColon = strchr( rgchHost, ':' );
	if ( pchColon )
		*pchColon = '\0';

	if ( ThreadInMainThread() )
		Msg( "about to perform blocking dns call from the main thread.  consider refactoring.\n" );

	addrinfo hints = {};
	hints.ai_family = AF_INET;
	addrinfo *pResults;
	if ( getaddrinfo( rgchHost, NULL, &hints, &pResults ) != 0 )
		return false;

	SetFromSockadr( pResults->ai_addr );
	freeaddrinfo( pResults );
	if ( pchColon )
		port = Q_atoi( pchColon + 1 );
	return true;
}

void netadr_t::ToSockadr( sockaddr_in *pSockAddr ) const
{
	*pSockAddr = {};
	pSockAddr->sin_family = AF_INET;
	pSockAddr->sin_port = htons( port );

	if ( type == k_ENetAdrIP )
		pSockAddr->sin_addr.s_addr = htonl( ip );
	else if ( type == k_ENetAdrLoopback )
		pSockAddr->sin_addr.s_addr = htonl( INADDR_LOOPBACK );
	else if ( type == k_ENetAdrBroadcast )
		pSockAddr->sin_addr.s_addr = htonl( INADDR_BROADCAST );
}

bool netadr_t::SetFromSockadr( const sockaddr *pSockAddr )
{
	// Copied, since callers hold either structure.
	sockaddr_in inet;
	memcpy( &inet, pSockAddr, sizeof( inet ) );
	if ( inet.sin_family != AF_INET )
	{
		Clear();
		return false;
	}

	*this = netadr_t( ntohl( inet.sin_addr.s_addr ), ntohs( inet.sin_port ) );
	return true;
}

void netadr_t::SetFromSocket( int hSocket )
{
	*this = netadr_t();

	sockaddr address = {};
	socklen_t cubAddress = sizeof( address );
	if ( getsockname( hSocket, &address, &cubAddress ) == 0 )
		SetFromSockadr( &address );
}

void netblock_t::SetFromString( const char *pchBlock )
{
	char rgchAddress[17];
	uint cPrefixBits;
	if ( !pchBlock || sscanf( pchBlock, "%16[^/]/%u", rgchAddress, &cPrefixBits ) != 2 )
		return;

	ip = DottedAddress_t( rgchAddress ).m_unIP;
	mask = cPrefixBits ? 0xFFFFFFFF << ( ( 32 - cPrefixBits ) % 32 ) : 0;
}

char *netblock_t::ToString( char *pchBuffer, int cubBuffer ) const
{
	int cOctets = k_cOctets;
	while ( cOctets > 1 && Octet( ip, cOctets - 1 ) == 0 )
		cOctets--;

	Q_snprintf( pchBuffer, cubBuffer, "%s/%i", DottedText_t( ip, cOctets ).m_rgch, std::countl_one( mask ) );
	return pchBuffer;
}

void iprange_t::SetFromStrings( const char *pchLow, const char *pchHigh )
{
	if ( !pchLow || !pchHigh )
		return;

	if ( BLooksDotted( pchLow ) )
		low = DottedAddress_t( pchLow ).m_unIP;
	if ( BLooksDotted( pchHigh ) )
		high = DottedAddress_t( pchHigh ).m_unIP;
}
