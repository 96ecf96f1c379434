// A game's call through adapter, proxy, pipe and dispatcher, against the same bytes on a bare socket pair. The methods are
// ones with which the engine has next to no work, so that the road itself is measured.

#include "bench/compare.h"
#include "clientdll/interfaces/adapterregistry.h"
#include "published/itavokuser.h"
#include "published/itavokutils.h"
#include "tests/fixture/world.h"

#include <malloc.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace
{
constexpr int k_cub5MB = 5 * 1000 * 1000;
constexpr int k_cub100MB = 100 * 1000 * 1000;

// What frame and call add to the arguments and to the results, in bytes.
constexpr int k_cubAroundArguments = 4 + 10;
constexpr int k_cubAroundResults = 4 + 1 + 5;

// The 32-bit C library maps every block of half a mebibyte or more anew. The 64-bit one learns to reuse blocks of up to
// 32 MiB, so without this a call of 5 MB would get no fresh memory there.
struct FreshMemory_t
{
	FreshMemory_t() { mallopt( M_MMAP_THRESHOLD, 512 * 1024 ); }
	~FreshMemory_t() { mallopt( M_MMAP_THRESHOLD, sizeof( void * ) == 8 ? 32 * 1024 * 1024 : 512 * 1024 ); }
};

class CGame
{
public:
	~CGame() { ReleaseAdaptersOfPipe( m_client.GetPipe() ); }

	template < class Interface >
	Interface &Get()
	{
		return *static_cast< Interface * >(
			GetOrCreateAdapter( m_client.GetUser(), m_client.GetPipe(), Interface::k_pchInterfaceVersion, NULL ) );
	}

private:
	FreshMemory_t m_freshMemory;
	CWorld &m_world = CWorld::Shared();
	CClient m_client = CClient::Local();
};

void CallGetter( benchmark::State &state )
{
	CGame game;
	ITavokUser &user = game.Get< ITavokUser >();
	for ( auto _ : state )
		benchmark::DoNotOptimize( user.GetTavokID() );
}

// The user is not logged on, so the key is not looked at.
template < int k_cub >
void SendBytes( benchmark::State &state )
{
	CGame game;
	ITavokUser008 &user = game.Get< ITavokUser008 >();
	const std::string strKey( k_cub, 'a' );
	for ( auto _ : state )
		user.InitiateGameConnection( NULL, 0, CTavokID(), CGameID( 480 ), 0, 0, false, strKey.data(), k_cub );
}

// There is no such call, but the whole buffer comes back all the same.
template < int k_cub >
void FetchBytes( benchmark::State &state )
{
	CGame game;
	ITavokUtils &utils = game.Get< ITavokUtils >();
	std::string strResult( k_cub, 'a' );
	for ( auto _ : state )
		utils.GetAPICallResult( 1, strResult.data(), k_cub, 1, NULL );
}

bool BReceiveIntoFreshMemory( int fd, int cub )
{
	if ( char rgchSmall[256]; cub <= int( sizeof( rgchSmall ) ) )
		return recv( fd, rgchSmall, cub, MSG_WAITALL ) == cub;

	// Not from malloc, which may find the last iteration's block in its heap.
	void *pvData = mmap( NULL, cub, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0 );
	const bool bReceived = recv( fd, pvData, cub, MSG_WAITALL ) == cub;
	munmap( pvData, cub );
	return bReceived;
}

template < int k_cubArguments, int k_cubResults >
void Exchange( benchmark::State &state )
{
	const std::string strRequest( k_cubAroundArguments + k_cubArguments, 'a' ),
		strReply( k_cubAroundResults + k_cubResults, 'a' );
	int rgfd[2];
	socketpair( AF_UNIX, SOCK_STREAM, 0, rgfd );
	std::thread server( [&] {
		while ( BReceiveIntoFreshMemory( rgfd[1], int( strRequest.size() ) ) )
			send( rgfd[1], strReply.data(), strReply.size(), 0 );
	} );
	for ( auto _ : state )
	{
		send( rgfd[0], strRequest.data(), strRequest.size(), 0 );
		BReceiveIntoFreshMemory( rgfd[0], int( strReply.size() ) );
	}

	close( rgfd[0] );
	server.join();
	close( rgfd[1] );
}
}  // namespace

BENCH_SHORT_AGAINST( "interface getter", CallGetter, "bare exchange", Exchange< 0, 8 >, 1.5, k_EBenchClockWall );
BENCH_AGAINST( "interface 5 MB in", SendBytes< k_cub5MB >, "bare exchange", Exchange< k_cub5MB, 4 >, 2.0, k_EBenchClockWall );
BENCH_AGAINST( "interface 5 MB out", FetchBytes< k_cub5MB >, "bare exchange", Exchange< 16, k_cub5MB >, 2.0, k_EBenchClockWall );
BENCH_AGAINST(
	"interface 100 MB in", SendBytes< k_cub100MB >, "bare exchange", Exchange< k_cub100MB, 4 >, 2.0, k_EBenchClockWall );
BENCH_AGAINST(
	"interface 100 MB out", FetchBytes< k_cub100MB >, "bare exchange", Exchange< 16, k_cub100MB >, 2.0, k_EBenchClockWall );
