#include "common/net/net_misc.h"

#include "common/log/logger.h"
#include "common/net/net.h"
#include "core0/strtools.h"
#include "core1/convar.h"
#include "core1/filedescriptor.h"
#include "public/temptextbuffer.h"

#include <algorithm>
#include <climits>
#include <ifaddrs.h>
#include <netdb.h>
#include <netinet/in.h>
#include <unistd.h>

namespace
{
constexpr int k_cubSocketBuffer = 256 * 1024;
constexpr int k_cubSocketBufferLarge = 1024 * 1024;
constexpr uint16 k_cPortsInRange = 200;
constexpr int k_nErrorNetNameDeleted = -1;
constexpr int k_cMaxIPThisBox = 10;

ConVar s_nTCPLargeSendBufSizeMB( "@nTCPLargeSendBufSizeMB", "16" );

constexpr std::pair< int, const char * > k_rgSocketErrorNames[] = {
	{ ENOBUFS, "WSAENOBUFS" },
	{ k_nErrorNetNameDeleted, "ERROR_NETNAME_DELETED" },
	{ ENOTSOCK, "WSAENOTSOCK" },
	{ ECONNRESET, "WSACONNRESET" },
	{ ESHUTDOWN, "WSAESHUTDOWN" },
};

uint32 g_rgunIPThisBox[k_cMaxIPThisBox];
int g_cnIPThisBox = 0;
uint32 g_unPublicIPThisBox = 0;
uint32 g_unPrivateIPThisBox = 0;

int OpenSocket( EConnectionType eType )
{
	constexpr int k_nOptions = SOCK_NONBLOCK | SOCK_CLOEXEC;
	switch ( eType )
	{
	case k_EConnectionTypeTCP:
		return socket( AF_INET, SOCK_STREAM | k_nOptions, IPPROTO_TCP );
	case k_EConnectionTypeUDP:
		return socket( AF_INET, SOCK_DGRAM | k_nOptions, IPPROTO_UDP );
	}
	AssertFatal( false );
	errno = ESOCKTNOSUPPORT;
	return INVALID_SOCKET;
}

// If the range goes beyond port 65535, usEnd wraps around and no port is tried.
bool BBindToFreePort( int hSocket, uint32 unIP, uint16 usFirst, uint16 cPorts )
{
	uint16 usEnd = usFirst + cPorts;
	for ( uint16 usPort = usFirst; usPort < usEnd; usPort++ )
	{
		sockaddr_in adr;
		netadr_t( unIP, usPort ).ToSockadr( &adr );
		if ( bind( hSocket, reinterpret_cast< sockaddr * >( &adr ), sizeof( adr ) ) == 0 )
			return true;

		int nError = GetLastSocketError();
		if ( nError != EADDRINUSE )
		{
			CLogger::Log( k_ELogGroupNetwork, k_ESpewWarning, 2, 1, "CreateBoundSocket: ::bind returned error %s(%d)\n",
				GetSocketErrorName( nError ), nError );
			return false;
		}
	}
	CLogger::Log( k_ELogGroupNetwork, k_ESpewWarning, 2, 1,
		"CreateBoundSocket: ::bind couldn't find an open port between %u and %u\n", usFirst, uint16( usEnd - 1 ) );
	return false;
}

bool BBind( int hSocket, netadr_t adrWanted, uint32 uNetFlags, netadr_t *pAdrBound )
{
	bool bAnyAddress = adrWanted.ip == 0 || BIsLoopbackIP( adrWanted.ip );
	uint16 cPorts = uNetFlags & k_uNetFlagBindPortRange ? k_cPortsInRange : 1;
	if ( !BBindToFreePort( hSocket, bAnyAddress ? 0 : adrWanted.ip, adrWanted.port, cPorts ) )
		return false;

	if ( pAdrBound )
	{
		pAdrBound->SetFromSocket( hSocket );
		pAdrBound->ip = bAnyAddress ? k_unLoopbackIP : adrWanted.ip;
	}
	return true;
}

void SetSocketOption( int hSocket, int nOption, int nValue )
{
	int iRet = setsockopt( hSocket, SOL_SOCKET, nOption, &nValue, sizeof( nValue ) );
	Assert( 0 == iRet );
}

void SetBufferSizes( int hSocket, uint32 uNetFlags )
{
	ENetSizingMode eSizingMode = CNet::GetSizingMode();
	if ( eSizingMode != k_ENetSizingClient && eSizingMode != k_ENetSizingLarge )
		Assert( false );
	int cubRecv = eSizingMode == k_ENetSizingLarge ? k_cubSocketBufferLarge : k_cubSocketBuffer;
	int cubSend = cubRecv;
	if ( uNetFlags & k_uNetFlagLargeSendBuffer )
	{
		Assert( uNetFlags & k_uNetFlagNoIOCP );
		cubSend = std::clamp< int64 >( int64( s_nTCPLargeSendBufSizeMB.GetInt() ) << 20, 0, INT_MAX );
	}
	SetSocketOption( hSocket, SO_SNDBUF, cubSend );
	if ( !( uNetFlags & k_uNetFlagGrowingWindow ) )
		SetSocketOption( hSocket, SO_RCVBUF, cubRecv );
}

// Returns 0 if the address is not IPv4 or is NULL, as for a tunnel's interface.
uint32 IPOfSockAddr( const sockaddr *pSockAddr )
{
	netadr_t adr;
	return pSockAddr && adr.SetFromSockadr( pSockAddr ) ? adr.ip : 0;
}
}  // namespace

int CreateBoundSocket( EConnectionType eType, const netadr_t *pAdrBind, uint32 uNetFlags, netadr_t *pAdrBound, bool bBind )
{
	int hSocket = OpenSocket( eType );
	if ( hSocket < 0 )
	{
		int nError = GetLastSocketError();
		CLogger::Log( k_ELogGroupNetwork, k_ESpewWarning, 2, 1, "CreateBoundSocket: failed to create socket, error %s(%d)\n",
			GetSocketErrorName( nError ), nError );
		return INVALID_SOCKET;
	}

	if ( bBind && !BBind( hSocket, *pAdrBind, uNetFlags, pAdrBound ) )
	{
		close( hSocket );
		return INVALID_SOCKET;
	}

	SetBufferSizes( hSocket, uNetFlags );
	if ( eType == k_EConnectionTypeTCP )
		SetSocketOption( hSocket, SO_KEEPALIVE, 1 );
	return hSocket;
}

int CreateUnboundSocket( EConnectionType eType, uint32 uNetFlags )
{
	return CreateBoundSocket( eType, NULL, uNetFlags, NULL, false );
}

void CloseSocketIfValid( int hSocket )
{
	if ( hSocket != INVALID_SOCKET )
		close( hSocket );
}

int GetLastSocketError()
{
	return errno;
}

const char *GetSocketErrorName( int nError )
{
	for ( const auto &[nKnown, pchName] : k_rgSocketErrorNames )
	{
		if ( nKnown == nError )
			return pchName;
	}
	return "[no name available]";
}

bool BIsConnectionResetError( int nError )
{
	return nError == ENETRESET || nError == ECONNABORTED || nError == ECONNRESET || nError == k_nErrorNetNameDeleted;
}

bool BIsNotSocketError( int nError )
{
	return nError == ENOTSOCK;
}

void RefreshIPThisBox()
{
	g_cnIPThisBox = 0;
	ifaddrs *pInterfaces;
	if ( getifaddrs( &pInterfaces ) != 0 )
	{
		g_rgunIPThisBox[g_cnIPThisBox++] = k_unLoopbackIP;
		return;
	}

	for ( const ifaddrs *pEntry = pInterfaces; pEntry && g_cnIPThisBox < k_cMaxIPThisBox; pEntry = pEntry->ifa_next )
	{
		if ( uint32 unIP = IPOfSockAddr( pEntry->ifa_addr ) )
			g_rgunIPThisBox[g_cnIPThisBox++] = unIP;
	}
	freeifaddrs( pInterfaces );
}

int GetIPThisBoxCount()
{
	return g_cnIPThisBox;
}

uint32 GetIPThisBox( int iIP )
{
	Assert( 0 != g_cnIPThisBox );
	Assert( iIP < g_cnIPThisBox );
	return iIP >= 0 && iIP < g_cnIPThisBox ? g_rgunIPThisBox[iIP] : 0;
}

bool BIsIPThisBox( uint32 unIP )
{
	return BIsLoopbackIP( unIP ) || std::count( g_rgunIPThisBox, g_rgunIPThisBox + g_cnIPThisBox, unIP ) > 0;
}

void InitPublicAndPrivateIPThisBox()
{
	if ( g_cnIPThisBox == 0 )
		return;

	// Linux lists 127.0.0.1 first.
	uint32 *const pEnd = g_rgunIPThisBox + g_cnIPThisBox;
	const uint32 *pFound = std::find_if_not( g_rgunIPThisBox, pEnd, BIsLoopbackIP );
	const uint32 unIP = pFound != pEnd ? *pFound : k_unLoopbackIP;
	if ( g_unPublicIPThisBox == 0 )
		g_unPublicIPThisBox = unIP;
	if ( g_unPrivateIPThisBox == 0 )
		g_unPrivateIPThisBox = unIP;
}

void SetPublicIPThisBox( uint32 unIP )
{
	Assert( 0 == g_unPublicIPThisBox || unIP == g_unPublicIPThisBox );
	g_unPublicIPThisBox = unIP;
}

void SetPrivateIPThisBox( uint32 unIP )
{
	Assert( 0 == g_unPrivateIPThisBox || unIP == g_unPrivateIPThisBox );
	g_unPrivateIPThisBox = unIP;
}

uint32 GetLocalIPTowards( const netadr_t &adrRemote )
{
	// To connect a UDP socket sends nothing, but makes the system choose the local address.
	const CFileDescriptor probe( OpenSocket( k_EConnectionTypeUDP ) );
	sockaddr_in adr;
	adrRemote.ToSockadr( &adr );
	if ( !probe.BIsOpen() || connect( probe.Get(), reinterpret_cast< sockaddr * >( &adr ), sizeof( adr ) ) != 0 )
		return 0;

	netadr_t adrLocal;
	adrLocal.SetFromSocket( probe.Get() );
	return adrLocal.ip;
}

uint32 GetPublicIPThisBox()
{
	return g_unPublicIPThisBox;
}

uint32 GetPrivateIPThisBox()
{
	return g_unPrivateIPThisBox;
}

char *GetHostNameThisBox( char *pchName, int cchName )
{
	char rgchName[HOST_NAME_MAX + 1] = "";
	bool bHasName = gethostname( rgchName, sizeof( rgchName ) ) == 0 && rgchName[0];
	if ( !bHasName )
		Assert( g_cnIPThisBox > 0 );
	Q_strncpy( pchName, bHasName ? rgchName : IPToString( g_rgunIPThisBox[0] ), cchName );
	return pchName;
}

bool BIsLoopbackIP( uint32 unIP )
{
	return unIP == k_unLoopbackIP;
}

bool BIsPrivateIP( uint32 unIP )
{
	return ( unIP & 0xFF000000 ) == 0x0A000000 || ( unIP & 0xFFF00000 ) == 0xAC100000 || ( unIP & 0xFFFF0000 ) == 0xC0A80000;
}

uint32 IPFromString( const char *psz )
{
	uint32 a, b, c, d;
	if ( sscanf( psz, "%u.%u.%u.%u", &a, &b, &c, &d ) != 4 )
		return 0;
	return ( a << 24 ) + ( b << 16 ) + ( c << 8 ) + d;
}

const char *IPToString( uint32 unIP )
{
	return FormatTempText( "%d.%d.%d.%d", uint8( unIP >> 24 ), uint8( unIP >> 16 ), uint8( unIP >> 8 ), uint8( unIP ) );
}

const char *IPToHostNameOrString( uint32 unIP )
{
	return IPToString( unIP );
}

uint32 ResolveHostNameToIP( const char *pszHost )
{
	addrinfo hints = {};
	hints.ai_family = AF_INET;
	hints.ai_socktype = SOCK_STREAM;
	hints.ai_protocol = IPPROTO_TCP;
	addrinfo *pResults;
	if ( getaddrinfo( pszHost, NULL, &hints, &pResults ) != 0 )
		return 0;

	uint32 unIP = IPOfSockAddr( pResults->ai_addr );
	freeaddrinfo( pResults );
	return unIP;
}

uint32 IPFromStringOrHostName( const char *psz )
{
	uint32 unIP = IPFromString( psz );
	return unIP ? unIP : ResolveHostNameToIP( psz );
}

const char *NetAdrToString( const netadr_t &adr )
{
	char *pchText = GetTempTextBuffer();
	adr.ToString( pchText, GetTempTextBufferSize() );
	return pchText;
}
