// The engine as a whole: callbacks on their way to a host, what an idle engine costs, and what its lives leave behind.

#include "bench/compare.h"
#include "public/client_capi.h"
#include "clientdll/engine/tavokengine.h"
#include "core0/memalloc.h"
#include "public/callbacks/utils.h"
#include "tests/fixture/world.h"

#include <chrono>
#include <filesystem>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

using namespace std::chrono_literals;

namespace
{
constexpr int k_cCallbacks = 10000;
constexpr int k_cCallbacksPerFetch = 10;

CClient LogOn()
{
	CWorld::Shared().Service( "account alice" );
	CClient ui = CClient::Global();
	ui.LogOn( "alice" );
	CWorld::Shared().Settle();
	return ui;
}

double SecondsSince( std::chrono::steady_clock::time_point start )
{
	return std::chrono::duration< double >( std::chrono::steady_clock::now() - start ).count();
}

void DrainCallbacks( benchmark::State &state )
{
	CWorld::Shared();
	CClient ui = CClient::Local();
	for ( auto _ : state )
	{
		OnEngine( [] {
			for ( CellID_t unCellID = 0; unCellID < k_cCallbacks; unCellID++ )
				GTavokEngine().PostCallbackToAllUsers( CellIDChanged_t{ unCellID } );
		} );

		const auto start = std::chrono::steady_clock::now();
		CallbackMsg_t msg;
		for ( int cReceived = 0; cReceived < k_cCallbacks; )
		{
			if ( !Tavok_BGetCallback( ui.GetPipe(), &msg ) )
				continue;
			Tavok_FreeLastCallback( ui.GetPipe() );
			cReceived++;
		}
		state.SetIterationTime( SecondsSince( start ) );
	}
}

// A request of one byte; ten records, the end mark and the next notification as its reply. Each has a length before it.
void ExchangeOnBareSocket( benchmark::State &state )
{
	constexpr size_t k_cubRequest = 4 + 1;
	constexpr size_t k_cubReply = k_cCallbacksPerFetch * ( 4 + 13 + sizeof( CellIDChanged_t ) ) + ( 4 + 13 ) + ( 4 + 1 );

	int rgfd[2];
	socketpair( AF_UNIX, SOCK_STREAM, 0, rgfd );
	std::thread server( [&] {
		char rgch[k_cubReply] = {};
		while ( recv( rgfd[1], rgch, k_cubRequest, MSG_WAITALL ) > 0 )
			send( rgfd[1], rgch, k_cubReply, 0 );
	} );

	char rgch[k_cubReply] = {};
	for ( auto _ : state )
	{
		const auto start = std::chrono::steady_clock::now();
		for ( int iFetch = 0; iFetch < k_cCallbacks / k_cCallbacksPerFetch; iFetch++ )
		{
			send( rgfd[0], rgch, k_cubRequest, 0 );
			recv( rgfd[0], rgch, k_cubReply, MSG_WAITALL );
		}
		state.SetIterationTime( SecondsSince( start ) );
	}

	close( rgfd[0] );
	server.join();
	close( rgfd[1] );
}

// The processor time of all threads during half a second in which the host only waits.
void IdleWhileLoggedOn( benchmark::State &state )
{
	CClient ui = LogOn();
	for ( auto _ : state )
	{
		const clock_t start = clock();
		std::this_thread::sleep_for( 500ms );
		const double flSeconds = double( clock() - start ) / CLOCKS_PER_SEC;

		// Scaled up, so that one iteration fills a repetition.
		state.SetIterationTime( flSeconds * 1000 );
	}
}

void StepWithIdleUsers( benchmark::State &state )
{
	CWorld::Shared();
	CClient ui = CClient::Global();
	CStandIn owner( "raw_pipe_client", { "to=" + PipeAddress() } );
	for ( int iUser = 1; iUser < 1000; iUser++ )
		owner.Ask( "user local 1" );

	OnEngine( [&] {
		for ( auto _ : state )
		{
			const auto start = std::chrono::steady_clock::now();
			GTavokEngine().BMainLoop( NULL, NULL );
			state.SetIterationTime( SecondsSince( start ) );
		}
	} );
}

// A yardstick that is a limit and no measurement.
template < int k_cMilliseconds >
void FixedTime( benchmark::State &state )
{
	for ( auto _ : state )
		state.SetIterationTime( k_cMilliseconds / 1000.0 );
}

// The allocator keeps up to 16 freed blocks of about 1 MiB until the process ends. Afterwards all of them have one size, so
// that two counts of the memory in use can be compared.
void EvenOutKeptBlocks()
{
	constexpr size_t k_cubBlock = 1024 * 1024 - 32;  // counts the same whether or not the C library maps it on its own
	void *rgpBlocks[2 * 16];
	for ( void *&pBlock : rgpBlocks )
		pBlock = malloc( k_cubBlock );
	for ( void *pBlock : rgpBlocks )
		g_pMemAllocTavok->Free( pBlock );
}

struct Footprint_t
{
	static int CountEntries( const char *pchFolder )
	{
		return std::distance( std::filesystem::directory_iterator( pchFolder ), {} );
	}

	int m_cThreads = CountEntries( "/proc/self/task" );
	int m_cDescriptors = CountEntries( "/proc/self/fd" );
	int64 m_cubMemory = g_pMemAllocTavok->GetStats().m_cubBlocks + g_pMemAllocTavok->GetStats().m_cubUntracked;
};

// Times one life: start, logon and shutdown. Fails if twenty of them leave more behind than the first.
void LiveTwentyTimes( benchmark::State &state )
{
	// Two counts of the same state differ by up to 40 KB.
	constexpr int64 k_cubTolerance = 64 * 1024;
	constexpr int k_cLives = 20;

	CWorld::Shared();  // its programs end with the thread that has started them
	for ( auto _ : state )
	{
		// The C library keeps freed blocks for a thread, and counts them as in use until the thread ends.
		std::thread( [] { LogOn(); } ).join();
		std::this_thread::sleep_for( 10ms );  // the kernel lists a joined thread for a moment longer
		EvenOutKeptBlocks();
		const Footprint_t first;

		const auto start = std::chrono::steady_clock::now();
		std::thread( [] {
			for ( int iLife = 0; iLife < k_cLives; iLife++ )
				CClient::Global().LogOn( "alice" );
		} ).join();
		state.SetIterationTime( SecondsSince( start ) );

		std::this_thread::sleep_for( 10ms );
		EvenOutKeptBlocks();
		const Footprint_t last;
		if ( last.m_cThreads > first.m_cThreads || last.m_cDescriptors > first.m_cDescriptors ||
			last.m_cubMemory > first.m_cubMemory + k_cubTolerance )
		{
			state.SkipWithError(
				CUtlStringBuilder( "grown by %d threads, %d descriptors and %lld bytes", last.m_cThreads - first.m_cThreads,
					last.m_cDescriptors - first.m_cDescriptors, last.m_cubMemory - first.m_cubMemory ) );
		}
	}
}

void LiveOnce( benchmark::State &state )
{
	LogOn();
	for ( auto _ : state )
	{
		const auto start = std::chrono::steady_clock::now();
		CClient::Global().LogOn( "alice" );
		state.SetIterationTime( SecondsSince( start ) * 20 );
	}
}
}  // namespace

BENCH_AGAINST( "drain 10,000 callbacks", DrainCallbacks, "bare socket", ExchangeOnBareSocket, 2.0, k_EBenchClockManual );
BENCH_AGAINST(
	"engine: processor time in 500 s idle", IdleWhileLoggedOn, "500 s", FixedTime< 500000 >, 0.01, k_EBenchClockManual );
BENCH_AGAINST(
	"engine: a step with 1,000 idle users", StepWithIdleUsers, "the users' budget", FixedTime< 20 >, 1.0, k_EBenchClockManual );
BENCH_AGAINST(
	"engine: 20 lives, nothing left behind", LiveTwentyTimes, "one life, times 20", LiveOnce, k_flNoAim, k_EBenchClockManual );
