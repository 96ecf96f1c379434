// Calls and callbacks through a real engine, beside the same bytes on a bare socket.

#include "bench/compare.h"
#include "clientdll/engine/client_capi.h"
#include "clientdll/engine/tavokengine.h"
#include "common/ipc/sharedmemstream.h"
#include "public/callbacks/utils.h"
#include "tests/fixture/world.h"
#include "tests/support/rawpipe.h"

#include <list>
#include <mutex>
#include <sys/socket.h>
#include <thread>

namespace
{
constexpr int k_cCallsPerIteration = 2000;
constexpr int k_cCallbacks = 10000;

// The frames of one exchange, with their lengths.
struct Exchange_t
{
	int m_cubRequest;
	int m_cubReply;
};
constexpr Exchange_t k_scalarCall = { 4 + 10, 4 + 5 };
constexpr Exchange_t k_fetch = { 4 + 1, 10 * ( 4 + 13 + sizeof( TavokAPICallCompleted_t ) ) + ( 4 + 13 ) + ( 4 + 1 ) };

// Replies until the peer closes.
void ServeBare( int fd, Exchange_t exchange )
{
	char rgubFrames[512] = {};
	while ( recv( fd, rgubFrames, exchange.m_cubRequest, MSG_WAITALL ) > 0 )
		send( fd, rgubFrames, exchange.m_cubReply, MSG_NOSIGNAL );
}

void ExchangeBare( int fd, Exchange_t exchange, int cTimes )
{
	char rgubFrames[512] = {};
	for ( int i = 0; i < cTimes; i++ )
	{
		send( fd, rgubFrames, exchange.m_cubRequest, MSG_NOSIGNAL );
		recv( fd, rgubFrames, exchange.m_cubReply, MSG_WAITALL );
	}
}

void ExchangeOnSocketPair( benchmark::State &state, Exchange_t exchange, int cTimes )
{
	int rgfd[2];
	socketpair( AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, rgfd );
	const CRawPipe serverEnd( rgfd[0] );
	const std::jthread server( ServeBare, rgfd[0], exchange );
	const CRawPipe clientEnd( rgfd[1] );
	for ( auto _ : state )
		ExchangeBare( rgfd[1], exchange, cTimes );
}

void Call( IClientUtils &utils, int cTimes )
{
	for ( int i = 0; i < cTimes; i++ )
		benchmark::DoNotOptimize( utils.GetConnectedUniverse() );
}

void CallInProcess( benchmark::State &state )
{
	CWorld::Shared();
	const CClient client = CClient::Global();
	for ( auto _ : state )
		Call( client.Utils(), k_cCallsPerIteration );
}

// In each iteration, every process does its share when it is told to, and says when it is done.
void RunProcesses( benchmark::State &state, std::list< CHostProcess > &listProcesses )
{
	const auto RunOnce = [&] {
		for ( CHostProcess &process : listProcesses )
			process.Tell( "go" );
		for ( CHostProcess &process : listProcesses )
			process.Hear();
	};
	RunOnce();
	for ( auto _ : state )
		RunOnce();
	for ( CHostProcess &process : listProcesses )
		process.Join();
}

template < int cProcesses >
void CallFromOtherProcesses( benchmark::State &state )
{
	const auto Caller = []( int cCalls ) {
		const CClient client = CClient::Attach();
		for ( ; !HearParent().empty(); TellParent( "done" ) )
			Call( client.Utils(), cCalls );
	};

	CWorld::Shared();
	const CClient master = CClient::Global();
	std::list< CHostProcess > listCallers;
	for ( int i = 0; i < cProcesses; i++ )
		listCallers.emplace_back( Caller, k_cCallsPerIteration / cProcesses );
	RunProcesses( state, listCallers );
}

void ExchangeOnLoopback( benchmark::State &state )
{
	const auto Caller = []( std::string strAddress ) {
		const CRawPipe clientEnd = CRawPipe::Connect( strAddress );
		for ( ; !HearParent().empty(); TellParent( "done" ) )
			ExchangeBare( clientEnd.GetDescriptor(), k_scalarCall, k_cCallsPerIteration );
	};

	CRawPipe listener = CRawPipe::Listen( OwnLoopbackAddress() );
	std::list< CHostProcess > listCallers;
	listCallers.emplace_back( Caller, OwnLoopbackAddress() );
	const CRawPipe serverEnd = listener.Accept();
	const std::jthread server( ServeBare, serverEnd.GetDescriptor(), k_scalarCall );
	RunProcesses( state, listCallers );
}

void DrainCallbacks( benchmark::State &state )
{
	CWorld::Shared();
	const CClient client = CClient::Global();
	for ( auto _ : state )
	{
		state.PauseTiming();
		OnEngine( [] {
			for ( int i = 0; i < k_cCallbacks; i++ )
				GTavokEngine().PostCallbackToAllUsers( TavokAPICallCompleted_t() );
		} );
		state.ResumeTiming();

		CallbackMsg_t callback;
		for ( int cDrained = 0; cDrained < k_cCallbacks; )
		{
			if ( !Tavok_BGetCallback( client.GetPipe(), &callback ) )
				continue;
			cDrained += callback.m_iCallback == TavokAPICallCompleted_t::k_iCallback;
			Tavok_FreeLastCallback( client.GetPipe() );
		}
	}
}

void PutAndGetRecord( benchmark::State &state )
{
	CWorld::Shared();
	CSharedMemStream stream( "Bench", 1024, 20 );
	char rgubRecord[20] = {};
	for ( auto _ : state )
		benchmark::DoNotOptimize( stream.Put( rgubRecord, sizeof( rgubRecord ) ) + stream.Get( rgubRecord, sizeof( rgubRecord ) ) );
}

void LockTwice( benchmark::State &state )
{
	std::mutex mutex;
	for ( auto _ : state )
	{
		for ( int i = 0; i < 2; i++ )
			std::lock_guard lock( mutex );
	}
}
}  // namespace

BENCH_AGAINST(
	"2,000 scalar calls in the process", CallInProcess, "a bare socket pair",
	[]( benchmark::State &state ) { ExchangeOnSocketPair( state, k_scalarCall, k_cCallsPerIteration ); }, 1.5, k_EBenchClockWall );
BENCH_AGAINST( "2,000 scalar calls from another process", CallFromOtherProcesses< 1 >, "a bare loopback connection",
	ExchangeOnLoopback, 1.5, k_EBenchClockWall );
BENCH_AGAINST( "2,000 scalar calls from eight processes", CallFromOtherProcesses< 8 >, "one process", CallFromOtherProcesses< 1 >,
	1.0, k_EBenchClockWall );
BENCH_AGAINST(
	"Draining 10,000 callbacks", DrainCallbacks, "a bare socket pair",
	[]( benchmark::State &state ) { ExchangeOnSocketPair( state, k_fetch, k_cCallbacks / 10 ); }, 2.0, k_EBenchClockWall );
BENCH_SHORT_AGAINST( "CSharedMemStream Put and Get of 20 bytes", PutAndGetRecord, "two locks of a mutex", LockTwice, k_flNoAim );
