// Calls through a real engine, beside the same bytes on a bare socket.

#include "bench/compare.h"
#include "common/ipc/sharedmemstream.h"
#include "tests/fixture/world.h"
#include "tests/support/rawpipe.h"

#include <list>
#include <mutex>
#include <sys/socket.h>
#include <thread>

namespace
{
// Split evenly among the calling processes, so it has to be a multiple of their number: 2000 / 8
// gives 250 calls each. A remainder would be dropped, and the two sides would no longer do equal
// work.
constexpr int k_cCallsPerIteration = 2000;

// The frames of a scalar call, with their lengths.
constexpr int k_cubRequest = 4 + 10;
constexpr int k_cubReply = 4 + 5;

// Replies until the peer closes.
void ServeBare( int fd )
{
	char rgubFrames[k_cubRequest] = {};
	// MSG_WAITALL gathers a whole request of 14 bytes even if the stream delivers it in pieces. A
	// closed peer gives 0 and an error gives -1; both end the loop.
	while ( recv( fd, rgubFrames, k_cubRequest, MSG_WAITALL ) > 0 )
		send( fd, rgubFrames, k_cubReply, MSG_NOSIGNAL );
}

void ExchangeBare( int fd )
{
	char rgubFrames[k_cubRequest] = {};
	for ( int i = 0; i < k_cCallsPerIteration; i++ )
	{
		// The reply is awaited before the next request goes out, so this measures round trips and
		// not throughput.
		send( fd, rgubFrames, k_cubRequest, MSG_NOSIGNAL );
		recv( fd, rgubFrames, k_cubReply, MSG_WAITALL );
	}
}

void ExchangeOnSocketPair( benchmark::State &state )
{
	int rgfd[2];
	socketpair( AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, rgfd );
	const CRawPipe serverEnd( rgfd[0] );
	const std::jthread server( ServeBare, rgfd[0] );
	// Declared after the thread, so that it is destroyed first. ServeBare returns when its peer
	// closes, and the thread's destructor waits for that; in the opposite order the join would not
	// end.
	const CRawPipe clientEnd( rgfd[1] );
	for ( auto _ : state )
		ExchangeBare( rgfd[1] );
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
	// All processes are told before the first is heard, so their shares overlap in time. Telling
	// and hearing in one loop would run them one after another.
	const auto RunOnce = [&] {
		for ( CHostProcess &process : listProcesses )
			process.Tell( "go" );
		for ( CHostProcess &process : listProcesses )
			process.Hear();
	};
	// An untimed round: its answers come only after the callers have started and connected, which
	// keeps that cost out of the measurement.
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
		// The client is attached once and kept for all rounds. An empty message ends the loop;
		// "done" is sent after each finished share.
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
			ExchangeBare( clientEnd.GetDescriptor() );
	};

	// Listening starts before the caller process does, so that its Connect finds a listener.
	// Accept then waits for it.
	CRawPipe listener = CRawPipe::Listen( OwnLoopbackAddress() );
	std::list< CHostProcess > listCallers;
	listCallers.emplace_back( Caller, OwnLoopbackAddress() );
	const CRawPipe serverEnd = listener.Accept();
	const std::jthread server( ServeBare, serverEnd.GetDescriptor() );
	RunProcesses( state, listCallers );
}

void PutAndGetRecord( benchmark::State &state )
{
	CWorld::Shared();
	CSharedMemStream stream( "Bench", 1024, 20 );
	char rgubRecord[20] = {};
	for ( auto _ : state )
		benchmark::DoNotOptimize(
			stream.Put( rgubRecord, sizeof( rgubRecord ) ) + stream.Get( rgubRecord, sizeof( rgubRecord ) ) );
}

void LockTwice( benchmark::State &state )
{
	std::mutex mutex;
	for ( auto _ : state )
	{
		// The guard is released at the end of each pass; held across both, the second lock would
		// block on its own thread. No other thread uses the mutex, so it is never contended.
		for ( int i = 0; i < 2; i++ )
			std::lock_guard lock( mutex );
	}
}
}  // namespace

BENCH_AGAINST(
	"2,000 scalar calls in the process", CallInProcess, "a bare socket pair", ExchangeOnSocketPair, 1.5, k_EBenchClockWall );
BENCH_AGAINST( "2,000 scalar calls from another process", CallFromOtherProcesses< 1 >, "a bare loopback connection",
	ExchangeOnLoopback, 1.5, k_EBenchClockWall );
BENCH_AGAINST( "2,000 scalar calls from eight processes", CallFromOtherProcesses< 8 >, "one process", CallFromOtherProcesses< 1 >,
	1.0, k_EBenchClockWall );
BENCH_SHORT_AGAINST( "CSharedMemStream Put and Get of 20 bytes", PutAndGetRecord, "two locks of a mutex", LockTwice, k_flNoAim );
