/*
 * Tests the client end of the IPC pipes from two sides. PipeRoutes runs the same cases against a
 * real test server over three routes, so that sockets, a local server thread and serving on the
 * caller's own thread behave alike. ScriptedServer plays the server by hand over a raw socket and
 * so can send late, cut, misplaced or wrong frames. A client connects, gets a handle, and makes
 * calls or polls callbacks with it; a callback stays current until it is freed. The remaining
 * tests cover how long replies and pipes live, address checks, and the listening and waiting
 * classes underneath.
 */
#include "common/ipc/pipewaiter.h"
#include "common/ipc/processpipe.h"
#include "core0/validator.h"
#include "tests/common/ipc/testserver.h"
#include "tests/support/files.h"
#include "tests/support/machine.h"
#include "tests/support/ownprocess.h"
#include "tests/support/spewcapture.h"

#include <future>
#include <signal.h>
#include <sys/fsuid.h>

using namespace testing;

namespace
{
// The values also index k_rgpchRouteNames, so both have to keep the same order.
enum ERoute
{
	k_ERouteLoopback,
	k_ERouteInProcess,
	k_ERouteWithoutThread,
};

class PipeRoutes : public TestWithParam< ERoute >
{
protected:
	PipeRoutes()
	{
		// The server has to be up before the client connects. Only the loopback route goes through
		// a socket; for the others the client is given a pointer to the server object.
		m_server.InitIPC( k_pchTestPipe, GetParam() == k_ERouteLoopback, false, GetParam() != k_ERouteWithoutThread );
		m_hPipe = Connect();
	}

	HTavokPipe Connect() { return m_client.ConnectToServer( k_pchTestPipe, GetParam() == k_ERouteLoopback ); }

	// Declared before the client, the server is destroyed after it, so the client's pointer stays
	// valid while its pipes are closed.
	CTestServer m_server;
	CTestClient m_client{ GetParam() == k_ERouteLoopback ? NULL : &m_server };
	HTavokPipe m_hPipe;
};

constexpr const char *k_rgpchRouteNames[] = { "Loopback", "InProcess", "WithoutThread" };
INSTANTIATE_TEST_SUITE_P(, PipeRoutes, Values( k_ERouteLoopback, k_ERouteInProcess, k_ERouteWithoutThread ),
	[]( const auto &info ) { return k_rgpchRouteNames[info.param]; } );

TEST_P( PipeRoutes, CarryCallsOfAnySize )
{
	// The last size is tiny and follows three million bytes, so anything left over from a long
	// reply would show.
	for ( size_t cub : { 0, 1, 4089, 4090, 4091, 70000, 3000000, 2 } )
	{
		const std::string strBytes = RandomBytes( cub, cub );
		EXPECT_TRUE( m_client.Call( m_hPipe, Echo( strBytes ) ) == '\1' + strBytes ) << cub;
	}
	EXPECT_EQ( m_client.TakeIPCCallCount(), 8u );
	// Taking the count also sets it back to zero.
	EXPECT_EQ( m_client.TakeIPCCallCount(), 0u );

	// The reply carries the id of the serving thread at offset 5. It equals the caller's only
	// where the server has no thread of its own.
	const bool bServedOnThisThread = WordAt( m_client.Call( m_hPipe, k_strWhoServes ), 5 ) == ThreadGetCurrentId();
	EXPECT_EQ( bServedOnThisThread, GetParam() == k_ERouteWithoutThread );
}

TEST_P( PipeRoutes, DeliverCallbacksInOrderAndKeepEachUntilItIsFreed )
{
	EXPECT_THAT( m_client.TakeCallbacks( m_hPipe ), IsEmpty() );
	// A second pipe of the same client shows that callbacks belong to the pipe they were posted
	// on.
	const HTavokPipe hOtherPipe = Connect();
	m_client.Call( m_hPipe, PostCallbacks( 25 ) );

	CallbackMsg_t first, again;
	ASSERT_TRUE( m_client.BGetCallback( m_hPipe, &first ) );
	// Nothing was freed in between, so the second get returns the same callback at the same
	// address. A call made meanwhile must not disturb it, and the loop below still finds all 25,
	// the first included.
	ASSERT_TRUE( m_client.BGetCallback( m_hPipe, &again ) );
	EXPECT_EQ( again.m_pubParam, first.m_pubParam );
	EXPECT_EQ( m_client.Call( m_hPipe, Echo( "between" ) ), "\1between" );

	std::vector< std::string > vecExpected;
	for ( int iCallback = 0; iCallback < 25; iCallback++ )
		vecExpected.push_back( Word( 5 ) + Word( 1000 + iCallback ) + Word( iCallback ) );
	EXPECT_EQ( m_client.TakeCallbacks( m_hPipe ), vecExpected );
	EXPECT_THAT( m_client.TakeCallbacks( hOtherPipe ), IsEmpty() );
}

TEST_P( PipeRoutes, HandDebugTextOverLineByLine )
{
	const std::string strLong( 600, 'x' );
	// Lines keep their line end, and an empty line counts as one. In the last case the first line,
	// longer than 511 characters, is cut there and loses the rest with its line end, while the
	// final text without a line end comes through at its full 600.
	const std::pair< std::string, std::vector< std::string > > rgCases[] = {
		{ "one\ntwo\n", { "one\n", "two\n" } },
		{ "one\n\ntwo", { "one\n", "\n", "two" } },
		{ "", {} },
		{ strLong + "\n" + strLong, { strLong.substr( 0, 511 ), strLong } },
	};
	for ( const auto &[strText, vecLines] : rgCases )
	{
		EXPECT_EQ( m_client.Call( m_hPipe, WithDebugText( strText ) ), "\1" );
		// The exchange empties the list, so each case sees its own lines only.
		EXPECT_EQ( std::exchange( m_client.m_vecDebugLines, {} ), vecLines );
	}
}

TEST_P( PipeRoutes, ReleaseTheServerEndBeforeReturningAndReuseTheHandle )
{
	EXPECT_EQ( m_hPipe, 1 );
	EXPECT_EQ( Connect(), 2 );
	EXPECT_TRUE( m_client.BPingPipe( m_hPipe ) );
	// This callback is left untaken on purpose: the pipe that later gets the same handle must not
	// deliver it.
	m_client.Call( m_hPipe, PostCallbacks( 1 ) );

	EXPECT_TRUE( m_client.ReleasePipe( m_hPipe ) );
	// Checked without waiting, since the server must have let go of its end by the time the
	// release returns.
	EXPECT_EQ( m_server.m_cReleased, 1 );
	EXPECT_EQ( m_client.CountOpenPipes(), 1 );
	// The released handle, zero, a negative one, the first that was never given out, and one far
	// out of range. Each must be refused with a message.
	for ( HTavokPipe hPipe : { m_hPipe, 0, -1, 3, INT32_MAX } )
	{
		CSpewCapture spew;
		// The three are joined by "or", so each one has to return false for the next to run.
		EXPECT_FALSE( m_client.ReleasePipe( hPipe ) || m_client.BPingPipe( hPipe ) || m_client.IsValidHTavokPipe( hPipe ) );
		EXPECT_THAT( m_client.TakeCallbacks( hPipe ), IsEmpty() );
		EXPECT_EQ( m_client.Call( hPipe, Echo( "x" ) ), "" );
		EXPECT_THAT( spew.Take(), HasSubstr( "Invalid pipe handle specified" ) );
	}
	EXPECT_EQ( Connect(), m_hPipe );
	EXPECT_THAT( m_client.TakeCallbacks( m_hPipe ), IsEmpty() );
}

TEST_P( PipeRoutes, ServeSeveralThreadsWhilePipesComeAndGo )
{
	std::vector< std::jthread > vecThreads;
	// The suffix makes a std::string, which leaves out the terminator; a plain literal would start
	// a fourth thread.
	for ( char chThread : "abc"s )
	{
		vecThreads.emplace_back( [this, chThread] {
			for ( int iRound = 0; iRound < 30; iRound++ )
			{
				const HTavokPipe hOwnPipe = Connect();
				const std::string strBytes( iRound, chThread );
				EXPECT_EQ( m_client.Call( hOwnPipe, Echo( strBytes ) ), '\1' + strBytes );
				// All three threads use this pipe at once, and each must get its own reply back.
				EXPECT_EQ( m_client.Call( m_hPipe, Echo( strBytes ) ), '\1' + strBytes );
				EXPECT_THAT( m_client.TakeCallbacks( m_hPipe + 1 + iRound % 3 ), IsEmpty() );  // often another thread's
				EXPECT_TRUE( m_client.ReleasePipe( hOwnPipe ) );
			}
		} );
	}
	// Destroying the threads joins them, so the 3 * 30 releases are complete before they are
	// counted.
	vecThreads.clear();
	EXPECT_EQ( m_server.m_cReleased, 90 );
}

// A signal ends a blocking send or receive early, even with SA_RESTART.
TEST_P( PipeRoutes, KeepLargeFramesWholeUnderSignals )
{
	SKIP_IF_EMULATED( "after a signal handler, qemu 7 gives a thread the thread-local storage of another" );
	struct sigaction action = {};
	// An empty handler is needed because the default action of this signal ends the process. No
	// flags are set, so an interrupted system call is not restarted for the caller.
	action.sa_handler = []( int ) {};
	sigaction( SIGUSR1, &action, NULL );
	// Sends the signal to the calling thread about every 200 microseconds. When the test ends, the
	// destructor asks it to stop and joins it.
	std::jthread timer( [caller = pthread_self()]( std::stop_token stop ) {
		for ( ; !stop.stop_requested(); std::this_thread::sleep_for( 200us ) )
			pthread_kill( caller, SIGUSR1 );
	} );

	const std::string strBytes = RandomBytes( 3000000 );
	for ( int iCall = 0; iCall < 5; iCall++ )
		EXPECT_TRUE( m_client.Call( Connect(), Echo( strBytes ) ) == '\1' + strBytes );
}

TEST_P( PipeRoutes, ClaimEachBlockOnceInAMemoryWalk )
{
	m_client.Call( m_hPipe, PostCallbacks( 15 ) );
	CallbackMsg_t callback;
	// The callback is not freed, so the client still holds its block when the walk begins.
	ASSERT_TRUE( m_client.BGetCallback( m_hPipe, &callback ) );

	CValidator validator;
	// Client and server report to one validator, so a block that both claimed would show up.
	m_client.Validate( validator, "client" );
	m_server.Validate( validator, "server" );
	EXPECT_TRUE( validator.IsClaimed( callback.m_pubParam ) );
	// After the walk no server thread is active, also on the routes that serve on another thread.
	EXPECT_FALSE( m_server.BThreadActive() );
}

TEST( IPCClient, KeepsAThreadsRepliesForTwoThousandCallsOrUntilItsPollFindsNothing )
{
	CTestServer server;
	server.InitIPC( k_pchTestPipe, false, false, false );
	CTestClient client( &server );
	const HTavokPipe hPipe = client.ConnectToServer( k_pchTestPipe, false );
	// Asks the client for the blocks it still owns and looks for this address, without reading
	// what it points to. That matters because the block may be gone by then.
	const auto BIsKept = [&]( const void *pvReply ) {
		CValidator validator;
		client.Validate( validator, "client" );
		return validator.IsClaimed( pvReply );
	};

	// The client keeps the reply and hands out a reference. It stays readable through the next
	// 2000 calls of this thread.
	const CUtlBuffer &bufFirst = client.CallForBuffer( hPipe, Echo( "first" ) );
	const void *pvFirst = bufFirst.Base();
	for ( int iCall = 0; iCall < 2000; iCall++ )
		client.Call( hPipe, Echo( "later" ) );
	// A poll that finds nothing frees the replies of the polling thread alone, so from another
	// thread it must not touch this one's.
	std::jthread( [&] { client.TakeCallbacks( hPipe ); } ).join();
	EXPECT_EQ( ContentsOf( bufFirst ), "\1first" );

	// This is call 2001 after the first, which drops the first reply. The poll below runs on the
	// thread that owns the last reply and frees it too.
	const void *pvLast = client.CallForBuffer( hPipe, Echo( "last" ) ).Base();
	EXPECT_FALSE( BIsKept( pvFirst ) );
	EXPECT_TRUE( BIsKept( pvLast ) );
	client.TakeCallbacks( hPipe );
	EXPECT_FALSE( BIsKept( pvLast ) );
}

// The test plays the server. What it sends ahead of a request waits in the socket, so only the hello needs a thread.
class ScriptedServer : public Test
{
protected:
	CRawPipe Connect( uint32 unServerProcessID = 0x1234 )
	{
		// The client waits for the answer to its hello, so it connects on another thread while
		// this one accepts and answers.
		auto connecting =
			std::async( std::launch::async, [&] { return m_client.ConnectToServer( m_strAddress.c_str(), true ); } );
		CRawPipe server = m_listener.Accept();
		// The hello is 13 bytes: the command 9, the number 1, the process id and one more word.
		// The answer is three words without a command byte, the server's process id first.
		EXPECT_THAT( server.Read(), Optional( AllOf( StartsWith( '\x09' + Word( 1 ) + Word( getpid() ) ), SizeIs( 13 ) ) ) );
		server.Send( Word( unServerProcessID ) + Word( 1 ) + Word( 2 ) );
		m_hPipe = connecting.get();
		return server;
	}

	// Sends a request that the script leaves unanswered and waits for it to time out. The failure
	// callback is taken here too, so later polls in the test start clean. The pipe stays open but
	// now has an answer outstanding.
	void TimeOut( const std::string &strRequest )
	{
		CSpewCapture spew;
		CBufferOf buf( strRequest );
		CUtlBuffer bufRet;
		EXPECT_FALSE( m_client.GetClientPipe( m_hPipe )->BWriteAndReadResult( buf, bufRet, false ) );
		EXPECT_THAT( spew.Take(), HasSubstr( "Stalled cross-thread pipe" ) );
		EXPECT_THAT( m_client.TakeCallbacks( m_hPipe ), ElementsAre( k_strPipeFailed ) );
	}

	// One callback as the answer to a poll: command 2, user, callback number, size and data. A
	// record of zeros ends the answer.
	static std::string Record( uint32 hUser, uint32 iCallback, const std::string &strBlock )
	{
		return Framed( '\2' + Word( hUser ) + Word( iCallback ) + Word( strBlock.size() ) + strBlock );
	}

	// The listener is built from this address, so the address has to be declared first.
	const std::string m_strAddress = OwnLoopbackAddress();
	CRawPipe m_listener = CRawPipe::Listen( m_strAddress );
	CTestClient m_client;
	HTavokPipe m_hPipe = 0;
};

TEST_F( ScriptedServer, HelloReplyMayBeginLikeANotification )
{
	// Stored low byte first, these ids begin with 07 and 0A, which are also the commands of
	// notifications. The first frame after the hello must be taken as its answer whatever it
	// begins with.
	for ( uint32 unServerProcessID : { 0x1207, 0x120A } )
	{
		CRawPipe server = Connect( unServerProcessID );
		server.Send( "\1reply" );
		EXPECT_EQ( m_client.Call( m_hPipe, "\1call" ), "\1reply" );
	}
}

TEST_F( ScriptedServer, NotificationsAreNeverTakenForTheReply )
{
	CRawPipe server = Connect();
	// Two notifications come before the reply, and debug text after it. The call has to pass over
	// the first two and still deliver the text.
	server.Write( Framed( "\x0A" ) + Framed( "\7" ) + Framed( "\1reply" ) + Framed( "\x08text\0"s ) );
	EXPECT_EQ( m_client.Call( m_hPipe, "\1call" ), "\1reply" );
	EXPECT_THAT( m_client.m_vecDebugLines, ElementsAre( "text" ) );

	// Sizes that the frames do not bear out are cut to what is there.
	server.Write( Framed( '\2' + Word( 1 ) + Word( 2 ) + Word( 5000 ) + "ab" ) +
		Framed( '\2' + Word( 3 ) + Word( 4 ) + Word( -1 ) + "ab" ) + Record( 0, 0, "" ) );
	// The size of 5000 is cut to the two bytes present, and the negative size gives no data at
	// all.
	EXPECT_THAT( m_client.TakeCallbacks( m_hPipe ), ElementsAre( Word( 1 ) + Word( 2 ) + "ab", Word( 3 ) + Word( 4 ) ) );
	EXPECT_EQ( server.Read(), "\1call" );
	EXPECT_EQ( server.Read(), "\2" );
}

// Any account can listen on the port before the client runs.
TEST_F( ScriptedServer, AServerOfAnotherAccountGetsNoCallsUnlessTheEnvironmentAllowsIt )
{
	if ( geteuid() != 0 )
		GTEST_SKIP() << "only root can act as another account";

	// The file system user and the environment variable would affect later tests, so the change is
	// kept to a separate process.
	RunInOwnProcess( [this] {
		setfsuid( 65534 );  // the owner of the sockets that this thread makes
		CSpewCapture spew;
		// Connect has already seen the hello, so the client gets that far. It then closes the
		// socket and returns no handle.
		EXPECT_EQ( Connect().Read(), std::nullopt );
		EXPECT_EQ( m_hPipe, 0 );

		setenv( "TavokAllowOtherAccountsOnPipe", "1", true );
		CRawPipe server = Connect();
		server.Send( "\1reply" );
		EXPECT_EQ( m_client.Call( m_hPipe, "\1call" ), "\1reply" );
		setfsuid( 0 );
	} );
}

TEST_F( ScriptedServer, ALateReplyIsNotGivenToTheNextCall )
{
	CRawPipe server = Connect();
	server.Write( Framed( "\x0A" ) + Word( 5 ) + "\1la" );  // neither a notification nor half a frame lifts the time limit
	TimeOut( "\1slow" );

	// These two bytes complete the late reply of five. The client sends a ping after the timeout,
	// and what arrives before the ping's answer belongs to the abandoned call: the late reply and
	// debug text are dropped, but the callback is kept. The reply after the ping is the one for
	// the new call.
	server.Write( "te" + Framed( "\x08text\0"s ) + Record( 1, 2, "kept" ) + Framed( "\6" ) + Framed( "\1right" ) );
	EXPECT_EQ( m_client.Call( m_hPipe, "\1next" ), "\1right" );
	EXPECT_THAT( m_client.TakeCallbacks( m_hPipe ), ElementsAre( Word( 1 ) + Word( 2 ) + "kept" ) );
	EXPECT_THAT( m_client.m_vecDebugLines, IsEmpty() );
	for ( const char *pchRequest : { "\1slow", "\6", "\1next" } )
		EXPECT_EQ( server.Read(), pchRequest );
}

TEST_F( ScriptedServer, APollGetsBackInStepAfterAnAbandonedPing )
{
	CRawPipe server = Connect();
	TimeOut( "\6" );

	// The first 6 answers the abandoned ping and the second answers the ping sent to get back in
	// step. Only then does the client ask for callbacks, so it reads the records as such.
	server.Write( Framed( "\6" ) + Framed( "\7" ) + Framed( "\6" ) + Record( 1, 2, "x" ) + Record( 0, 0, "" ) );
	EXPECT_THAT( m_client.TakeCallbacks( m_hPipe ), ElementsAre( Word( 1 ) + Word( 2 ) + "x" ) );
	for ( const char *pchRequest : { "\6", "\6", "\2" } )
		EXPECT_EQ( server.Read(), pchRequest );
}

TEST_F( ScriptedServer, PollsEndWhenAStalledServerDies )
{
	CRawPipe server = Connect();
	TimeOut( "\1slow" );
	// The frame announces 100 bytes and brings 5 before the connection ends, so the poll must not
	// wait for the rest.
	server.Write( Framed( "\7" ) + Word( 100 ) + "\1half" );
	server.Close();

	CSpewCapture spew;
	CallbackMsg_t callback;
	// TimeOut has already taken one failure callback. The end of the connection brings another,
	// and after it is freed the polls find nothing.
	ASSERT_TRUE( m_client.BGetCallback( m_hPipe, &callback ) );
	EXPECT_EQ( callback.m_iCallback, 117 );
	m_client.FreeLastCallback( m_hPipe );
	EXPECT_FALSE( m_client.BGetCallback( m_hPipe, &callback ) );
}

TEST_F( ScriptedServer, AWrongReplyToAPingClosesThePipe )
{
	CRawPipe server = Connect();
	// The suffix keeps the zero byte, so the answer is two bytes long. A ping accepts exactly one
	// byte, 6.
	server.Send( "\6\0"s );
	EXPECT_FALSE( m_client.BPingPipe( m_hPipe ) );
	EXPECT_FALSE( m_client.IsValidHTavokPipe( m_hPipe ) );
	EXPECT_EQ( server.Read(), "\6" );
	EXPECT_EQ( server.Read(), std::nullopt );
}

TEST_F( ScriptedServer, ABrokenPipeFailsEveryCallAndTellsTheHostOnce )
{
	CSpewCapture spew;
	// The connection ends between frames, inside a frame, or after a length that no frame can
	// have.
	for ( const std::string &strLastBytes : { ""s, Word( 100 ) + "\1half", Word( 0xFFFFFFFF ) + "\1" } )
	{
		CRawPipe server = Connect();
		server.Write( strLastBytes );
		server.Close();

		EXPECT_EQ( m_client.Call( m_hPipe, "\1call" ), "" );
		// The socket is already closed, so either the write or the read may be the first to
		// notice.
		EXPECT_THAT( spew.Take(), AnyOf( HasSubstr( "BReadResult failed" ), HasSubstr( "BWrite failed" ) ) );

		// A host may call, and so fail again, while it handles the callback. Its loop must end all the same.
		CallbackMsg_t callback;
		ASSERT_TRUE( m_client.BGetCallback( m_hPipe, &callback ) );
		EXPECT_EQ( m_client.Call( m_hPipe, "\1call" ), "" );
		// The callback from above was not freed, so it is returned again. The second failure adds
		// no further callback and prints nothing.
		EXPECT_THAT( m_client.TakeCallbacks( m_hPipe ), ElementsAre( k_strPipeFailed ) );
		EXPECT_EQ( spew.Take(), "" );
	}
}

// A game that waits for the result of an asynchronous call often makes no other call meanwhile.
TEST_F( ScriptedServer, AHostThatOnlyPollsIsToldOnceThatTheServerHasEnded )
{
	CRawPipe server = Connect();
	server.Write( Framed( "\7" ) + Record( 1, 2, "last" ) + Record( 0, 0, "" ) );
	EXPECT_THAT( m_client.TakeCallbacks( m_hPipe ), ElementsAre( Word( 1 ) + Word( 2 ) + "last" ) );
	// The announcement was used up by the first poll. Without a new one a poll must come back
	// empty and not wait for an answer that the script never sends.
	EXPECT_THAT( m_client.TakeCallbacks( m_hPipe ), IsEmpty() );

	server.Close();
	EXPECT_THAT( m_client.TakeCallbacks( m_hPipe ), ElementsAre( k_strPipeFailed ) );
	EXPECT_THAT( m_client.TakeCallbacks( m_hPipe ), IsEmpty() );
}

// The owner of a local server destroys it when no pipe is open, whatever other threads are doing with theirs.
TEST( IPCClient, APipeCountsAsOpenUntilItNoLongerUsesTheLocalServer )
{
	auto pServer = std::make_unique< CTestServer >();
	std::promise< void > mayReply;
	// Holds the server inside a call until the promise is kept. It is set before InitIPC, because
	// that starts the thread which uses it.
	pServer->m_fnBeforeCall = [future = mayReply.get_future().share()] { future.wait(); };
	pServer->InitIPC( k_pchTestPipe, false, false, true );

	CTestClient client( pServer.get() );
	const HTavokPipe hPipe = client.ConnectToServer( k_pchTestPipe, false );
	// This reference keeps the pipe object alive after its release, like a thread that looked it
	// up just before.
	const std::shared_ptr< CClientPipe > pHeldByAnotherThread = client.GetClientPipe( hPipe );

	// The release has to wait for the call.
	std::thread caller( [&] { EXPECT_EQ( client.Call( hPipe, Echo( "x" ) ), "\1x" ); } );
	// Waits until the server has begun the call; otherwise the release could come first and the
	// call would fail.
	EXPECT_TRUE( BEventually( [&] { return pServer->m_cCalls == 1; } ) );
	std::thread releaser( [&] { EXPECT_TRUE( client.ReleasePipe( hPipe ) ); } );
	// The handle is refused at once, but the pipe still counts as open while the call uses the
	// server.
	EXPECT_TRUE( BEventually( [&] { return !client.IsValidHTavokPipe( hPipe ); } ) );
	EXPECT_EQ( client.CountOpenPipes(), 1 );

	mayReply.set_value();
	caller.join();
	releaser.join();
	EXPECT_EQ( client.CountOpenPipes(), 0 );
	// With the count at zero the server may go. The held pipe must then fail both operations
	// without touching it.
	pServer.reset();

	CBufferOf bufRequest( Echo( "late" ) );
	CUtlBuffer bufReply;
	CallbackMsg_t callback;
	EXPECT_FALSE( pHeldByAnotherThread->BWriteAndReadResult( bufRequest, bufReply ) );
	EXPECT_FALSE( pHeldByAnotherThread->BGetCallback( &callback ) );
}

TEST( IPCClient, CallsAreRightAgainAfterARequestThatGetsNoReply )
{
	CTestServer server;
	server.InitIPC( k_pchTestPipe, true, false, true );
	CTestClient client;
	const HTavokPipe hPipe = client.ConnectToServer( k_pchTestPipe, true );
	{
		CSpewCapture spew;
		CBufferOf buf( k_strNoReply );
		CUtlBuffer bufRet;
		// The server is alive but never answers this one, so it times out and the pipe is out of
		// step.
		EXPECT_FALSE( client.GetClientPipe( hPipe )->BWriteAndReadResult( buf, bufRet, false ) );
	}
	EXPECT_EQ( client.Call( hPipe, Echo( "a" ) ), "\1a" );
	// Debug text that comes with a later call is delivered again; only what belonged to the
	// abandoned request is dropped.
	EXPECT_EQ( client.Call( hPipe, WithDebugText( "b" ) ), "\1" );
	EXPECT_THAT( client.m_vecDebugLines, ElementsAre( "b" ) );
}

TEST( IPCClient, RefusesNamesThatAreNoAddressAndFailsQuietlyWhenNobodyListens )
{
	CTestClient client;
	CSpewCapture spew;
	for ( const char *pchName : { "127.0.0.1:1023", "127.0.0.1", "0.0.0.0:57343", "localhost:57343", "Other" } )
	{
		EXPECT_EQ( client.ConnectToServer( pchName, true ), 0 );
		EXPECT_THAT( spew.Take(), HasSubstr( "invalid name/address:port string provided to BSetIpPortFromName "s + pchName ) );
	}
	EXPECT_EQ( client.ConnectToServer( OwnLoopbackAddress( 1024 ).c_str(), true ), 0 );
	EXPECT_EQ( spew.Take(), "" );
	EXPECT_EQ( client.CountOpenPipes(), 0 );
}

TEST( CrossProcessPipe, ListensOnAFreePortIfItsOwnIsTakenAndPublishesIt )
{
	const std::string strTaken = OwnLoopbackAddress();
	const CRawPipe squatter = CRawPipe::Listen( strTaken );
	// The environment variable named after the pipe gives the address to listen on, and afterwards
	// holds the one really used.
	setenv( k_pchTestPipe, strTaken.c_str(), true );

	CCrossProcessPipe listener( NULL );
	EXPECT_FALSE( listener.BCreatePipe( NULL, false, 0, 0, 0 ) );
	ASSERT_TRUE( listener.BCreatePipe( k_pchTestPipe, false, 0, 0, 0 ) );
	const std::string strPublished = getenv( k_pchTestPipe );
	// Only the port may change; everything up to the colon stays the same.
	EXPECT_THAT( strPublished, AllOf( Ne( strTaken ), StartsWith( strTaken.substr( 0, strTaken.find( ':' ) + 1 ) ) ) );

	IProcessPipe *pAccepted = NULL;
	// With no client waiting, accepting returns at once, so it is repeated below until the
	// connection has arrived.
	EXPECT_FALSE( listener.Accept( &pAccepted ) );
	const CRawPipe client = CRawPipe::Connect( strPublished );
	EXPECT_TRUE( BEventually( [&] { return listener.Accept( &pAccepted ); } ) );
	// An accepted pipe belongs to the caller.
	delete pAccepted;
}

TEST( PipeWaiter, IsASetOfDescriptors )
{
	int rgfdQuiet[2], rgfdClosed[2];
	ASSERT_TRUE( pipe( rgfdQuiet ) == 0 && pipe( rgfdClosed ) == 0 );
	// With its write end closed, a pipe is at its end and its read end counts as ready. The other
	// pipe has a writer but no data, so it stays quiet.
	close( rgfdClosed[1] );

	CPipeWaiter waiter;
	// The quiet descriptor is added twice but counted once.
	for ( int fd : { rgfdQuiet[0], rgfdClosed[0], rgfdQuiet[0] } )
		waiter.BAdd( fd );
	EXPECT_EQ( waiter.Count(), 2 );
	EXPECT_TRUE( waiter.BWait( 0 ) );
	EXPECT_FALSE( waiter.BIsReady( rgfdQuiet[0] ) );

	// Removing the first entry must not lose or mix up the one behind it.
	waiter.BRemove( rgfdQuiet[0] );
	EXPECT_TRUE( waiter.BWait( 0 ) && waiter.BIsReady( rgfdClosed[0] ) );
	waiter.BRemove( rgfdClosed[0] );
	EXPECT_FALSE( waiter.BWait( 1 ) );

	CSpewCapture spew;
	// Both calls return true and are reported, yet neither changes the set.
	EXPECT_TRUE( waiter.BRemove( 2000 ) && waiter.BAdd( -1 ) );
	EXPECT_THAT( spew.Take(), AllOf( HasSubstr( "CPipeWaiter::BRemove(2000) -- not present" ), HasSubstr( "fd >= 0" ) ) );
	EXPECT_EQ( waiter.Count(), 0 );
}
}  // namespace
