#include "common/net/net_misc.h"

#include "common/net/udpsocket.h"
#include "common/net/udpstats.h"
#include "core1/filedescriptor.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <ifaddrs.h>
#include <netinet/in.h>
#include <optional>
#include <poll.h>
#include <sys/resource.h>

using testing::HasSubstr;

namespace
{
// While it is set, this is the machine's list of interfaces; with NULL the list cannot be had.
std::optional< ifaddrs * > s_pretendedInterfaces;

int GetOption( int hSocket, int nOption )
{
	int nValue = -1;
	socklen_t cubValue = sizeof( nValue );
	getsockopt( hSocket, SOL_SOCKET, nOption, &nValue, &cubValue );
	return nValue;
}

bool BAwaitReadable( int hSocket )
{
	pollfd request = { hSocket, POLLIN, 0 };
	return poll( &request, 1, 60000 ) == 1;
}

struct CDatagramRecorder final : IUDPSocketCallback
{
	void UDPRecvPkt( int, const netadr_t &adrFrom, const void *pPkt, int cubPkt ) override
	{
		m_adrFrom = adrFrom;
		m_vecDatagrams.emplace_back( static_cast< const char * >( pPkt ), cubPkt );
	}
	void OnFatalUDPError( int, int ) override { ADD_FAILURE(); }

	netadr_t m_adrFrom;
	std::vector< std::string > m_vecDatagrams;
};
}  // namespace

int getifaddrs( ifaddrs **ppList ) noexcept
{
	if ( !s_pretendedInterfaces )
		return reinterpret_cast< decltype( &getifaddrs ) >( dlsym( RTLD_NEXT, "getifaddrs" ) )( ppList );
	*ppList = *s_pretendedInterfaces;
	return *ppList ? 0 : -1;
}

void freeifaddrs( ifaddrs *pList ) noexcept
{
	if ( !s_pretendedInterfaces )
		reinterpret_cast< decltype( &freeifaddrs ) >( dlsym( RTLD_NEXT, "freeifaddrs" ) )( pList );
}

TEST( OwnAddresses, FirstTenAreFoundBehindATunnel )
{
	RefreshIPThisBox();
	EXPECT_GE( GetIPThisBoxCount(), 1 );

	// One without an address, one of IPv6, one with 0.0.0.0, 127.0.0.1, and then 10.0.0.4 and on.
	sockaddr_in rgAddresses[15];
	ifaddrs rgEntries[15] = {};
	for ( uint32 i = 1; i < std::size( rgEntries ); i++ )
	{
		constexpr uint32 k_rgunFirst[] = { 0, 0, 0, k_unLoopbackIP };
		netadr_t( i < std::size( k_rgunFirst ) ? k_rgunFirst[i] : 0x0A000000 + i, 0 ).ToSockadr( &rgAddresses[i] );
		rgEntries[i].ifa_addr = reinterpret_cast< sockaddr * >( &rgAddresses[i] );
		rgEntries[i - 1].ifa_next = &rgEntries[i];
	}
	rgAddresses[1].sin_family = AF_INET6;

	s_pretendedInterfaces = rgEntries;
	RefreshIPThisBox();
	InitPublicAndPrivateIPThisBox();
	ASSERT_EQ( GetIPThisBoxCount(), 10 );
	EXPECT_STREQ( IPToString( GetIPThisBox( 9 ) ), "10.0.0.12" );
	EXPECT_STREQ( IPToString( GetPrivateIPThisBox() ), "10.0.0.4" );
	EXPECT_TRUE( BIsIPThisBox( k_unLoopbackIP ) && BIsIPThisBox( 0x0A00000C ) );
	EXPECT_FALSE( BIsIPThisBox( 0x0A00000D ) );

	s_pretendedInterfaces = nullptr;
	RefreshIPThisBox();
	s_pretendedInterfaces.reset();
	EXPECT_EQ( GetIPThisBoxCount(), 1 );
	EXPECT_EQ( GetIPThisBox( 0 ), k_unLoopbackIP );
}

TEST( DottedQuads, AreReadAndClassified )
{
	EXPECT_EQ( IPFromString( "10.1.2.3" ), 0x0A010203u );
	for ( const char *pchBad : { "", "10.1", "10.1.2.", "a.b.c.d" } )
		EXPECT_EQ( IPFromString( pchBad ), 0u ) << pchBad;
	EXPECT_EQ( IPFromStringOrHostName( "localhost" ), k_unLoopbackIP );

	for ( const char *pchPrivate : { "10.255.0.1", "172.16.0.0", "172.31.255.255", "192.168.1.1" } )
		EXPECT_TRUE( BIsPrivateIP( IPFromString( pchPrivate ) ) ) << pchPrivate;
	for ( const char *pchPublic : { "11.0.0.0", "172.15.255.255", "172.32.0.1", "192.169.0.0", "127.0.0.1" } )
		EXPECT_FALSE( BIsPrivateIP( IPFromString( pchPublic ) ) ) << pchPublic;
}

TEST( BoundSocket, TakesTheNextFreePortOnlyWithARange )
{
	netadr_t adrTaken( k_unLoopbackIP, 0 );
	CFileDescriptor first( CreateBoundSocket( k_EConnectionTypeUDP, &adrTaken, 0, &adrTaken, true ) );
	ASSERT_NE( adrTaken.port, 0 );
	EXPECT_EQ( adrTaken.ip, k_unLoopbackIP );

	netadr_t adrNext;
	CFileDescriptor second( CreateBoundSocket( k_EConnectionTypeUDP, &adrTaken, k_uNetFlagBindPortRange, &adrNext, true ) );
	EXPECT_TRUE( adrNext.port > adrTaken.port && adrNext.port < adrTaken.port + 200 );

	const std::string strPort = std::to_string( adrTaken.port );
	const std::tuple< netadr_t, uint32, std::string > rgFailures[] = {
		{ adrTaken, 0, "couldn't find an open port between " + strPort + " and " + strPort },
		{ { 0, 65400 }, k_uNetFlagBindPortRange, "couldn't find an open port between 65400 and 63" },
		{ { IPFromString( "192.0.2.77" ), 0 }, k_uNetFlagBindPortRange, "::bind returned error [no name available](99)" },
	};
	CSpewCapture spew;
	for ( const auto &[adr, uNetFlags, strReport] : rgFailures )
	{
		EXPECT_EQ( CreateBoundSocket( k_EConnectionTypeUDP, &adr, uNetFlags, NULL, true ), INVALID_SOCKET );
		EXPECT_THAT( spew.Take(), HasSubstr( strReport ) );
	}
}

TEST( BoundSocket, NeverBlocksAndIsNotInherited )
{
	CFileDescriptor socket( CreateUnboundSocket( k_EConnectionTypeTCP, k_uNetFlagNoIOCP | k_uNetFlagLargeSendBuffer ) );
	EXPECT_TRUE( fcntl( socket.Get(), F_GETFL ) & O_NONBLOCK );
	EXPECT_TRUE( fcntl( socket.Get(), F_GETFD ) & FD_CLOEXEC );
	EXPECT_EQ( GetOption( socket.Get(), SO_KEEPALIVE ), 1 );

	// The system limits and then doubles what it is asked for, so another socket shows what to expect.
	CFileDescriptor judge( ::socket( AF_INET, SOCK_STREAM, 0 ) );
	for ( auto [nOption, cub] : { std::pair( SO_SNDBUF, 16 << 20 ), std::pair( SO_RCVBUF, 256 << 10 ) } )
	{
		setsockopt( judge.Get(), SOL_SOCKET, nOption, &cub, sizeof( cub ) );
		EXPECT_EQ( GetOption( socket.Get(), nOption ), GetOption( judge.Get(), nOption ) );
	}
}

TEST( UDPSocket, CarriesAndCountsDatagramsOnADescriptorOfAnySize )
{
	rlimit limit;
	getrlimit( RLIMIT_NOFILE, &limit );
	limit.rlim_cur = std::max< rlim_t >( limit.rlim_cur, 2048 );
	ASSERT_EQ( setrlimit( RLIMIT_NOFILE, &limit ), 0 );

	netadr_t adrSender, adrReceiver;
	CFileDescriptor sender( CreateBoundSocket( k_EConnectionTypeUDP, &adrSender, 0, &adrSender, true ) );
	CFileDescriptor low( CreateBoundSocket( k_EConnectionTypeUDP, &adrReceiver, 0, &adrReceiver, true ) );
	CFileDescriptor receiver( fcntl( low.Get(), F_DUPFD_CLOEXEC, 2000 ) );

	CDatagramRecorder recorder;
	bool bRead, bWrite, bError;
	EXPECT_TRUE( CUDPSocket::BSelect( receiver.Get(), &bRead, &bWrite, &bError ) );
	EXPECT_TRUE( !bRead && bWrite && !bError );
	EXPECT_FALSE( CUDPSocket::BReceivePackets( receiver.Get(), &recorder ) );
	EXPECT_FALSE( CUDPSocket::BReceivePackets( INVALID_SOCKET, &recorder ) );
	CFileDescriptor noSocket( open( "/dev/null", O_RDONLY | O_CLOEXEC ) );
	EXPECT_FALSE( CUDPSocket::BReceivePackets( noSocket.Get(), &recorder ) );

	uint64 cubSentBefore = g_UDPConnectionStats.bytes_sent, cubReceivedBefore = g_UDPConnectionStats.bytes_recv;
	const std::string strTooLong( 3000, 'x' );
	EXPECT_TRUE( CUDPSocket::BSend( sender.Get(), false, &adrReceiver, strdup( "owned" ), 5 ) );
	EXPECT_TRUE( CUDPSocket::BSendTo( sender.Get(), adrReceiver, "", 0 ) );
	EXPECT_TRUE( CUDPSocket::BSendTo( sender.Get(), adrReceiver, strTooLong.data(), strTooLong.size() ) );
	EXPECT_FALSE( CUDPSocket::BSend( INVALID_SOCKET, false, &adrReceiver, strdup( "lost" ), 4 ) );
	while ( recorder.m_vecDatagrams.size() < 3 )
		ASSERT_TRUE( BAwaitReadable( receiver.Get() ) && CUDPSocket::BReceivePackets( receiver.Get(), &recorder ) );

	EXPECT_THAT( recorder.m_vecDatagrams, testing::ElementsAre( "owned", "", strTooLong.substr( 0, 2048 ) ) );
	EXPECT_EQ( recorder.m_adrFrom, adrSender );
	EXPECT_EQ( g_UDPConnectionStats.bytes_sent - cubSentBefore, 3005u );
	EXPECT_EQ( g_UDPConnectionStats.bytes_recv - cubReceivedBefore, 2053u );
}
