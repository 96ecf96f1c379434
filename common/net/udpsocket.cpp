#include "common/net/udpsocket.h"

#include "common/log/debugstats.h"
#include "common/log/logger.h"
#include "common/net/net.h"
#include "common/net/net_misc.h"
#include "common/net/udpstats.h"
#include "core0/memalloc.h"

#include <errno.h>
#include <netinet/in.h>
#include <poll.h>

namespace
{
CDebugStat s_statSentBytes( "client/UDPSocket/SentBytes" );
CDebugStat s_statRecvBytes( "client/UDPSocket/RecvBytes" );
CDebugStat s_statSentPacket( "client/UDPSocket/SentPacket" );
CDebugStat s_statRecvPacket( "client/UDPSocket/RecvPacket" );

void CountSent( int cubPkt )
{
	g_UDPConnectionStats.pkts_sent++;
	g_UDPConnectionStats.bytes_sent += cubPkt;
	s_statSentPacket.Increment();
	s_statSentBytes.Add( cubPkt );
}

void CountReceived( int cubPkt )
{
	g_UDPConnectionStats.pkts_recv++;
	g_UDPConnectionStats.pkts_processed++;
	g_UDPConnectionStats.bytes_recv += cubPkt;
	s_statRecvPacket.Increment();
	s_statRecvBytes.Add( cubPkt );
}

// A descriptor that is not an open socket counts as idle. Otherwise the frame function would be called again and again.
bool BMeansIdle( int nError )
{
	return nError == EAGAIN || nError == EBADF || nError == ENOTSOCK;
}
}  // namespace

bool CUDPSocket::BSendTo( int hSocket, const netadr_t &adrTo, const void *pubPkt, int cubPkt )
{
	sockaddr_in adr;
	adrTo.ToSockadr( &adr );
	if ( sendto( hSocket, pubPkt, cubPkt, MSG_DONTWAIT | MSG_NOSIGNAL, reinterpret_cast< sockaddr * >( &adr ), sizeof( adr ) ) <
		0 )
	{
		int nError = GetLastSocketError();
		CLogger::Log( k_ELogGroupNetwork, k_ESpewMessage, 4, 3, "UDPSocket::BSend received error %d (%s) from WSASendTo\n",
			nError, GetSocketErrorName( nError ) );
		return false;
	}
	CountSent( cubPkt );
	return true;
}

bool CUDPSocket::BSend( int hSocket, bool, const netadr_t *pAdrTo, void *pubPkt, int cubPkt )
{
	bool bSent = BSendTo( hSocket, *pAdrTo, pubPkt, cubPkt );
	g_pMemAllocTavok->Free( pubPkt );
	return bSent;
}

bool CUDPSocket::BReceivePackets( int hSocket, IUDPSocketCallback *pCallback, int cMaxPackets )
{
	for ( int cReceived = 0; cReceived < cMaxPackets; cReceived++ )
	{
		uint8 rgubPkt[k_cubRecvBuffer];
		sockaddr_in adr;
		socklen_t cubAdr = sizeof( adr );
		ssize_t cubPkt =
			recvfrom( hSocket, rgubPkt, sizeof( rgubPkt ), MSG_DONTWAIT, reinterpret_cast< sockaddr * >( &adr ), &cubAdr );
		if ( cubPkt < 0 )
			return cReceived > 0 || !BMeansIdle( GetLastSocketError() );

		netadr_t adrFrom;
		adrFrom.SetFromSockadr( reinterpret_cast< sockaddr * >( &adr ) );
		CountReceived( cubPkt );
		CNet::ExemptRunFromHistory();
		pCallback->UDPRecvPkt( hSocket, adrFrom, rgubPkt, cubPkt );
	}
	return true;
}

bool CUDPSocket::BIsReadable( int hSocket )
{
	bool bReadable;
	BSelect( hSocket, &bReadable, NULL, NULL );
	return bReadable;
}

bool CUDPSocket::BSelect( int hSocket, bool *pbRead, bool *pbWrite, bool *pbError )
{
	pollfd request = { hSocket, POLLIN | POLLOUT | POLLPRI, 0 };
	int nEvents = hSocket != INVALID_SOCKET && poll( &request, 1, 0 ) > 0 ? request.revents & ~POLLNVAL : 0;
	if ( pbRead )
		*pbRead = nEvents & ( POLLIN | POLLHUP | POLLERR );
	if ( pbWrite )
		*pbWrite = nEvents & ( POLLOUT | POLLERR );
	if ( pbError )
		*pbError = nEvents & POLLPRI;
	return nEvents != 0;
}
