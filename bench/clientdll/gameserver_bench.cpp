// A full game server under the queries of many server browsers.

#include "bench/compare.h"
#include "core1/filedescriptor.h"
#include "core1/netadr.h"
#include "interfaces/iclientgameserver.h"
#include "tests/fixture/world.h"

#include <netinet/in.h>
#include <thread>

using namespace std::literals;

namespace
{
constexpr uint32 k_cAddresses = 20000;
constexpr uint32 k_unFirstAddress = 0x7F100001;
constexpr uint32 k_cPlayers = 300;
constexpr char k_szPlayerName[] = "a player's name";

// The replies of the server that QueryGameServer sets up.
constexpr size_t k_cubChallengeReply = 9;
constexpr size_t k_cubInfoReply = 39;
constexpr size_t k_cubPlayersReply = 6 + 255 * ( 9 + sizeof( k_szPlayerName ) );

class CUDP
{
public:
	// Bound to a free port on every address.
	CUDP()
	{
		const sockaddr_in adr = { .sin_family = AF_INET, .sin_port = 0, .sin_addr = {}, .sin_zero = {} };
		const timeval patience = { 10, 0 };
		if ( bind( Get(), reinterpret_cast< const sockaddr * >( &adr ), sizeof( adr ) ) == 0 )
			m_adr.SetFromSocket( Get() );
		setsockopt( Get(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof( patience ) );
	}

	int Get() const { return m_socket.Get(); }
	uint16 GetPort() const { return m_adr.port; }

	// Sends from any loopback address, so that one socket stands for all browsers.
	void SendFrom( uint32 unIP, uint16 usPortTo, std::string_view request )
	{
		sockaddr_in adrTo;
		netadr_t( INADDR_LOOPBACK, usPortTo ).ToSockadr( &adrTo );
		iovec data = { const_cast< char * >( request.data() ), request.size() };
		alignas( cmsghdr ) char rgchControl[CMSG_SPACE( sizeof( in_pktinfo ) )] = {};
		msghdr msg = { &adrTo, sizeof( adrTo ), &data, 1, rgchControl, sizeof( rgchControl ), 0 };

		cmsghdr *pControl = CMSG_FIRSTHDR( &msg );
		pControl->cmsg_len = CMSG_LEN( sizeof( in_pktinfo ) );
		pControl->cmsg_level = IPPROTO_IP;
		pControl->cmsg_type = IP_PKTINFO;
		reinterpret_cast< in_pktinfo * >( CMSG_DATA( pControl ) )->ipi_spec_dst.s_addr = htonl( unIP );
		sendmsg( Get(), &msg, 0 );
	}

private:
	CFileDescriptor m_socket{ socket( AF_INET, SOCK_DGRAM, 0 ) };
	netadr_t m_adr;
};

// Each address asks for the info, for a challenge and for the players, and waits for each reply.
void Browse( benchmark::State &state, uint16 usPort )
{
	CUDP browser;
	char rgchReply[8192];
	auto BAsk = [&]( uint32 unIP, std::string_view request, size_t cubExpected ) {
		browser.SendFrom( unIP, usPort, request );
		return size_t( recv( browser.Get(), rgchReply, sizeof( rgchReply ), 0 ) ) == cubExpected;
	};
	auto BBrowseFrom = [&]( uint32 unIP ) {
		if ( !BAsk( unIP, "\xFF\xFF\xFF\xFFTKalder Engine Query\0"sv, k_cubInfoReply ) ||
			!BAsk( unIP, "\xFF\xFF\xFF\xFFU\xFF\xFF\xFF\xFF"sv, k_cubChallengeReply ) )
			return false;
		rgchReply[4] = 'U';
		return BAsk( unIP, { rgchReply, k_cubChallengeReply }, k_cubPlayersReply );
	};

	for ( auto _ : state )
	{
		for ( uint32 unIP = k_unFirstAddress; unIP < k_unFirstAddress + k_cAddresses; unIP++ )
		{
			if ( !BBrowseFrom( unIP ) )
				return state.SkipWithError( "a reply is missing or has another size" );
		}
	}
}

void QueryGameServer( benchmark::State &state )
{
	CWorld::Shared();
	CClient host = CClient::Local( k_EAccountTypeAnonGameServer );
	IClientGameServer &server = host.Get( &IClientEngine::GetIClientGameServer );
	const uint16 usPort = CUDP().GetPort();
	server.InitGameServer( 0, 27015, usPort, 0, 480, "1" );
	server.SetServerName( "Harbour" );
	for ( uint32 unPlayer = 1; unPlayer <= k_cPlayers; unPlayer++ )
	{
		const CTavokID tavokID( unPlayer, k_EUniverseBeta, k_EAccountTypeIndividual );
		server._GSSendTavok3UserConnect( tavokID, 0, "token", 5 );
		server.BUpdateUserData( tavokID, k_szPlayerName, unPlayer );
	}
	server.EnableHeartbeats( true );
	WaitForFrame();
	Browse( state, usPort );
}

// Replies with zeros of the game server's sizes. An empty datagram ends it.
void QueryBareEcho( benchmark::State &state )
{
	CUDP server;
	std::jthread thread( [&] {
		static const char s_rgchZeros[k_cubPlayersReply] = {};
		char rgchRequest[2048];
		sockaddr_in adr;
		socklen_t cubAdr = sizeof( adr );
		while (
			recvfrom( server.Get(), rgchRequest, sizeof( rgchRequest ), 0, reinterpret_cast< sockaddr * >( &adr ), &cubAdr ) > 0 )
		{
			const size_t cubReply = rgchRequest[4] == 'T' ? k_cubInfoReply
				: rgchRequest[8]                          ? k_cubChallengeReply
														  : k_cubPlayersReply;
			sendto( server.Get(), s_rgchZeros, cubReply, 0, reinterpret_cast< sockaddr * >( &adr ), cubAdr );
		}
	} );
	Browse( state, server.GetPort() );
	server.SendFrom( INADDR_LOOPBACK, server.GetPort(), "" );
}
}  // namespace

BENCH_AGAINST( "server queries, 20,000 addresses", QueryGameServer, "bare UDP echo", QueryBareEcho, 3.0, k_EBenchClockWall );
