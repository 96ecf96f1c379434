/*
 * Runs an IPC server inside the test process and talks to it mostly over raw sockets, so that the
 * tests fix the exact bytes of requests and replies. The server works on a thread of its own; the
 * tests follow it through counters of main loops, sleeps, calls and released pipes, and wait for
 * these to move instead of trusting a fixed delay. Hooks and the interval are set before InitIPC
 * starts the thread. Changes to the account of the whole process or to its mounts happen in a
 * separate process.
 */
#include "common/jobs/workitem.h"
#include "core0/plattime.h"
#include "core1/convar.h"
#include "tests/common/ipc/testserver.h"
#include "tests/support/machine.h"
#include "tests/support/ownprocess.h"
#include "tests/support/process.h"
#include "tests/support/sharedmemory.h"
#include "tests/support/spewcapture.h"

#include <arpa/inet.h>
#include <sys/fsuid.h>
#include <sys/resource.h>

using namespace testing;

namespace
{
constexpr uid_t k_unOtherAccount = 65534;

// A fetch ends with a record whose three words are all zero.
const std::string k_strEndOfRun = '\2' + std::string( 12, '\0' );

std::string Hello( uint32 unProcessID, uint32 unVersion = 1 )
{
	return '\x09' + Word( unVersion ) + Word( unProcessID ) + Word( 77 );
}

// GoogleTest builds a new fixture for each test, so counters and handles start afresh. The first
// byte of a frame tells its kind: "\1" opens a call and its reply, "\2" asks for callbacks and
// opens a callback record, and "\7" is the server's word that callbacks are waiting.
class IPCServer : public Test
{
protected:
	IPCServer() { m_server.InitIPC( k_pchTestPipe, true, false, true ); }

	static CRawPipe Connect() { return CRawPipe::Connect( CTestServer::Address() ); }
	static bool BIsServed( CRawPipe &&client ) { return client.Exchange( "\6" ) == "\6"; }

	// Returns the records of one fetch.
	static std::vector< std::string > Fetch( CRawPipe &client )
	{
		client.Send( "\2" );
		std::vector< std::string > vecRecords;
		// value() throws if the connection has ended, so a lost pipe fails the test instead of
		// looping for ever.
		for ( std::string strRecord; ( strRecord = client.Read().value() ) != k_strEndOfRun; )
			vecRecords.push_back( strRecord );
		return vecRecords;
	}

	// The pass under way counts as the first, so a caller that needs one whole pass asks for two.
	void WaitForMainLoops( int cMainLoops )
	{
		const int cWanted = m_server.m_cMainLoops + cMainLoops;
		ASSERT_TRUE( BEventually( [&] { return m_server.m_cMainLoops >= cWanted; } ) );
	}

	// A thread that spins begins thousands of sleeps in each interval, and one that is idle about one.
	void ExpectThreadSleeps()
	{
		WaitForMainLoops( 2 );
		const int cSleepsBefore = m_server.m_cSleeps, cMainLoopsBefore = m_server.m_cMainLoops;
		WaitForMainLoops( 4 );
		// Three sleeps a pass leave room for a few extra wake-ups: four passes allow twelve.
		EXPECT_LE( m_server.m_cSleeps - cSleepsBefore, 3 * ( m_server.m_cMainLoops - cMainLoopsBefore ) );
	}

	CTestServer m_server;
};

TEST_F( IPCServer, RepliesToHelloAndPing )
{
	CRawPipe client = Connect();
	EXPECT_EQ( client.Exchange( Hello( getppid(), 2 ) ), std::string( 12, '\xFF' ) );

	// Offset 5 skips the code byte and the four bytes of the pipe handle. The rest must follow the
	// process id in the reply to the greeting.
	const std::string strThread = client.Exchange( k_strWhoServes )->substr( 5 );
	EXPECT_THAT(
		client.Exchange( Hello( getppid() ) ), Optional( AllOf( StartsWith( Word( getpid() ) + strThread ), SizeIs( 12 ) ) ) );
	EXPECT_EQ( client.Exchange( "\6" ), "\6" );
}

TEST_F( IPCServer, HandlesRequestsInOrderHoweverTheStreamIsCut )
{
	CRawPipe client = Connect();
	const std::string strRequests = Framed( Echo( "one" ) ) + Framed( WithDebugText( "two" ) ) + Framed( "\6" );
	for ( size_t cubPiece : { strRequests.size(), size_t( 1 ), size_t( 7 ) } )
	{
		for ( size_t iByte = 0; iByte < strRequests.size(); iByte += cubPiece )
		{
			client.Write( strRequests.substr( iByte, cubPiece ) );
			// A round trip on another connection separates the pieces in time, and shows that half
			// a request holds up nobody else.
			ASSERT_TRUE( BIsServed( Connect() ) );
		}
		// The echo gives the first frame and the ping the last; the three between them answer the
		// request with debug text.
		for ( const std::string &strFrame : { "\1one"s, "\x0A"s, "\1"s, "\x08two\0"s, "\6"s } )
			EXPECT_EQ( client.Read(), strFrame );
	}
}

TEST_F( IPCServer, SendsTenCallbacksAFetchAndAnnouncesTheRestOnce )
{
	CRawPipe client = Connect();
	// The announcement comes before the reply to the call. The next five callbacks bring no second
	// one, because nothing has been fetched yet.
	EXPECT_EQ( client.Exchange( PostCallbacks( 20 ) ), "\7" );
	EXPECT_EQ( client.Read(), "\1" );
	EXPECT_EQ( client.Exchange( PostCallbacks( 5 ) ), "\1" );

	const std::vector< std::string > vecFirst = Fetch( client );
	ASSERT_THAT( vecFirst, SizeIs( 10 ) );
	// The tenth record has index 9: its number is 1000 + 9, and the word 4 is the size of the
	// payload, which is the index again.
	EXPECT_EQ( vecFirst[9], '\2' + Word( 5 ) + Word( 1009 ) + Word( 4 ) + Word( 9 ) );
	// Of 25 callbacks 15 and then 5 remain after a fetch, and "\7" follows only while some remain.
	// The ping at the end would meet a stray one.
	EXPECT_EQ( client.Read(), "\7" );
	EXPECT_THAT( Fetch( client ), SizeIs( 10 ) );
	EXPECT_EQ( client.Read(), "\7" );
	EXPECT_THAT( Fetch( client ), SizeIs( 5 ) );
	EXPECT_EQ( client.Exchange( "\6" ), "\6" );

	CSpewCapture spew;
	EXPECT_THAT( Fetch( client ), IsEmpty() );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: false" ) );
}

TEST_F( IPCServer, EmptiesAQueueThatIsBothLongAndNeglected )
{
	CRawPipe longAndNeglected = Connect(), onlyNeglected = Connect();
	// 10001 is one more than the other pipe gets: only this queue is too long, while the moved
	// clock makes both pipes neglected.
	ASSERT_EQ( longAndNeglected.Exchange( PostCallbacks( 10001 ) ), "\7" );
	ASSERT_EQ( longAndNeglected.Read(), "\1" );
	ASSERT_EQ( onlyNeglected.Exchange( "\6" ), "\6" );
	Plat_MoveClocks( 1, 601 );
	WaitForMainLoops( 2 );

	ASSERT_EQ( onlyNeglected.Exchange( PostCallbacks( 10000 ) ), "\7" );
	ASSERT_EQ( onlyNeglected.Read(), "\1" );
	EXPECT_THAT( Fetch( onlyNeglected ), SizeIs( 10 ) );
	{
		CSpewCapture spew;
		// Posting is what empties the queue, and the three new callbacks go with the old ones. No
		// "\7" comes, because the first announcement has not been followed by a fetch.
		EXPECT_EQ( longAndNeglected.Exchange( PostCallbacks( 3 ) ), "\1" );
		EXPECT_THAT( spew.Take(), HasSubstr( "Emptying callback queue" ) );
	}
	// One record with a single zero byte as payload takes the place of the 10004 lost callbacks.
	EXPECT_THAT( Fetch( longAndNeglected ), ElementsAre( '\2' + Word( 5 ) + Word( 117 ) + Word( 1 ) + '\0' ) );
	EXPECT_EQ( longAndNeglected.Exchange( PostCallbacks( 1 ) ), "\7" );
}

// The low half of a handle names a place, and the high half goes up when the place is used again:
// 0x20001 is followed by 0x30001. The old handle finds nothing although its place is taken.
TEST_F( IPCServer, NeverResolvesTheHandleOfAReleasedPipe )
{
	CRawPipe first = Connect();
	EXPECT_EQ( WordAt( *first.Exchange( k_strWhoServes ), 1 ), 0x20001u );
	EXPECT_EQ( first.Exchange( "\5" ), std::nullopt );

	CRawPipe second = Connect();
	EXPECT_EQ( WordAt( *second.Exchange( k_strWhoServes ), 1 ), 0x30001u );
	EXPECT_NE( m_server.GetServerPipe( 0x30001 ), nullptr );
	for ( HTavokPipe hPipe : { 0x20001, 0x30002, 1, 0, -1 } )
		EXPECT_EQ( m_server.GetServerPipe( hPipe ), nullptr ) << hPipe;
}

// A socket closed by its peer stays readable, so a server that kept the pipe would wake again and
// again.
TEST_F( IPCServer, ReleasesAPipeThatIsClosedWithoutAWordAndSleepsAgain )
{
	CRawPipe client = Connect();
	ASSERT_EQ( client.Exchange( Hello( getppid() ) )->size(), 12u );
	client.Close();
	EXPECT_TRUE( BEventually( [&] { return m_server.m_cReleased == 1; } ) );
	ExpectThreadSleeps();
}

// The connections stay open here, as they do when a dead game's child has inherited them.
TEST_F( IPCServer, ReleasesThePipesOfClientsThatHaveDied )
{
	CChildProcess reaped( { "/bin/cat" } ), zombie( { "/bin/cat" } ), living( { "/bin/cat" } );
	CRawPipe rgClients[] = { Connect(), Connect(), Connect() };
	rgClients[0].Exchange( Hello( reaped.GetProcessId() ) );
	rgClients[1].Exchange( Hello( living.GetProcessId() ) );
	rgClients[2].Exchange( Hello( zombie.GetProcessId() ) );

	reaped.Kill();
	// The signal alone leaves a zombie, whose id still exists and would pass a check with kill(
	// id, 0 ). It has to count as dead all the same.
	kill( zombie.GetProcessId(), SIGKILL );
	EXPECT_EQ( rgClients[0].Read(), std::nullopt );
	EXPECT_EQ( rgClients[2].Read(), std::nullopt );
	EXPECT_EQ( rgClients[1].Exchange( "\6" ), "\6" );
}

TEST_F( IPCServer, AClientThatSendsNonsenseHoldsUpOnlyItself )
{
	// Two bytes are less than a length word, and 100 or 512 << 20 announce more than arrives, so
	// the server waits in silence. A length of zero leaves no command code, and "\7" is a code
	// that the server itself sends to clients; both are reported, and the pipe lives on.
	// 0x80000000 and 0xFFFFFFFF are negative as signed numbers and cost the client its pipe. In
	// the last case "\5" releases the pipe, and the "\6" behind it must do no harm.
	const struct
	{
		std::string m_strBytes;
		const char *m_pchReport;
		bool m_bReleased;
	} rgCases[] = {
		{ "\5\0"s, "", false },
		{ Word( 100 ) + "\1ehalf", "", false },
		{ Word( 512 << 20 ) + "\1e", "", false },
		{ Word( 0 ), "Unknown IPC command code", false },
		{ Framed( "\x63" ), "Unknown IPC command code", false },
		{ Framed( "\7" ), "Unknown IPC command code", false },
		{ Word( 0x80000000 ), "", true },
		{ Word( 0xFFFFFFFF ) + "\1e", "", true },
		{ Framed( "\5" ) + Framed( "\6" ), "", true },
	};

	CRawPipe bystander = Connect();
	std::vector< CRawPipe > vecHostile;
	for ( const auto &[strBytes, pchReport, bReleased] : rgCases )
	{
		SCOPED_TRACE( vecHostile.size() );
		CSpewCapture spew;
		const int cReleasedBefore = m_server.m_cReleased;
		CRawPipe &hostile = vecHostile.emplace_back( Connect() );
		ASSERT_EQ( hostile.Exchange( "\6" ), "\6" );
		hostile.Write( strBytes );

		WaitForMainLoops( 2 );
		EXPECT_EQ( bystander.Exchange( Echo( "x" ) ), "\1x" );
		EXPECT_EQ( m_server.m_cReleased - cReleasedBefore, bReleased );
		const std::string strSpew = spew.Take();
		EXPECT_TRUE( pchReport[0] ? strSpew.find( pchReport ) != strSpew.npos : strSpew.empty() ) << strSpew;
	}
	ExpectThreadSleeps();

	// The request of 100 bytes had received 6, "\1ehalf", and these 94 complete it.
	vecHostile[1].Write( std::string( 94, 'y' ) );
	EXPECT_EQ( vecHostile[1].Read(), "\1half" + std::string( 94, 'y' ) );
	EXPECT_EQ( vecHostile[3].Exchange( "\6" ), "\6" );
}

// The browser of the logged-on user posts to any port that a web page names, and the page chooses the body.
TEST_F( IPCServer, CutsOffWhoeverSpeaksHTTP )
{
	// Read as a little-endian length, "GET " is 0x20544547, or 542393671. ASCII letters never set
	// the top bit, so the rule for negative lengths alone would leave the server waiting for half
	// a gigabyte.
	for ( const char *pchMethod : { "GET", "HEAD", "POST", "PUT", "DELETE", "CONNECT", "OPTIONS", "TRACE", "PATCH", "PRI" } )
	{
		CRawPipe browser = Connect();
		browser.Write( pchMethod + " / HTTP/1.1\r\n"s );
		EXPECT_EQ( browser.Read(), std::nullopt ) << pchMethod;
	}
}

TEST_F( IPCServer, AClientThatDoesNotReadCostsOneReplyAndLosesNothing )
{
	constexpr uint32 k_cubMoreThanASocketHolds = 30000000;
	CRawPipe stopped = Connect();
	// Both requests are sent before anything is read. While the first reply cannot leave whole,
	// the second call stays unhandled, so the count remains 1 below; pings do not add to it.
	stopped.Write( Framed( LargeReply( k_cubMoreThanASocketHolds ) ) + Framed( Echo( "second" ) ) );
	ASSERT_TRUE( BEventually( [&] { return m_server.m_cCalls > 0; } ) );

	EXPECT_TRUE( BIsServed( Connect() ) );
	ExpectThreadSleeps();
	EXPECT_EQ( m_server.m_cCalls, 1 );

	EXPECT_TRUE( stopped.Read() == '\1' + std::string( k_cubMoreThanASocketHolds, 'x' ) );
	EXPECT_EQ( stopped.Read(), "\1second" );

	CSpewCapture spew;
	const int cReleasedBefore = m_server.m_cReleased;
	stopped.Send( LargeReply( k_cubMoreThanASocketHolds ) );
	ASSERT_TRUE( BEventually( [&] { return m_server.m_cCalls == 3; } ) );
	stopped.Close();
	EXPECT_TRUE( BEventually( [&] { return m_server.m_cReleased > cReleasedBefore; } ) );
}

TEST_F( IPCServer, KeepsItsMainLoopRunningWhileEightClientsCallWithoutPause )
{
	std::atomic< int > rgcCalls[8] = {};
	std::vector< std::jthread > vecClients;
	for ( std::atomic< int > &cCalls : rgcCalls )
	{
		// Each client keeps a second request on its way, so the server never finds the pipes empty.
		vecClients.emplace_back( [&cCalls]( std::stop_token stop ) {
			CRawPipe client = Connect();
			// Each Exchange sends a new request and reads the answer to the one before. The Read
			// after the loop takes the last answer.
			for ( client.Send( "\6" ); !stop.stop_requested(); cCalls++ )
				client.Exchange( "\6" );
			client.Read();
		} );
	}
	EXPECT_TRUE( BEventually( [&] { return std::ranges::all_of( rgcCalls, []( int cCalls ) { return cCalls > 100; } ); } ) );
	WaitForMainLoops( 10 );
}

TEST_F( IPCServer, ServesDescriptorsBeyond1024 )
{
	rlimit limit;
	getrlimit( RLIMIT_NOFILE, &limit );
	limit.rlim_cur = limit.rlim_max;
	ASSERT_EQ( setrlimit( RLIMIT_NOFILE, &limit ), 0 );
	// dup takes the lowest free number, so after 1100 copies new sockets get numbers above 1024,
	// the size of the set that select can watch.
	for ( int iDescriptor = 0; iDescriptor < 1100; iDescriptor++ )
		ASSERT_GE( dup( STDERR_FILENO ), 0 );

	for ( IIPCServer *pLocalServer : { static_cast< IIPCServer * >( &m_server ), static_cast< IIPCServer * >( NULL ) } )
	{
		CTestClient client( pLocalServer );
		const HTavokPipe hPipe = client.ConnectToServer( k_pchTestPipe, true );
		EXPECT_EQ( client.Call( hPipe, PostCallbacks( 2 ) ), "\1" );
		EXPECT_THAT( client.TakeCallbacks( hPipe ), SizeIs( 2 ) );
	}
}

TEST_F( IPCServer, SleepsWhileItHasNoDescriptorForAConnection )
{
	CRawPipe client( socket( AF_INET, SOCK_STREAM, 0 ) ), earlier = Connect();
	sockaddr address;
	socklen_t cubAddress = sizeof( address );
	ASSERT_EQ( earlier.Exchange( "\6" ), "\6" );
	getpeername( earlier.GetDescriptor(), &address, &cubAddress );
	WaitForMainLoops( 2 );

	CSpewCapture spew;
	rlimit limit;
	getrlimit( RLIMIT_NOFILE, &limit );
	// dup shows the lowest free number. A limit equal to it admits only smaller ones, which are
	// all taken: if 12 is free, 0 to 11 are in use.
	const int fdLowestFree = dup( STDERR_FILENO );
	close( fdLowestFree );
	const rlimit exhausted = { rlim_t( fdLowestFree ), limit.rlim_max };
	ASSERT_EQ( setrlimit( RLIMIT_NOFILE, &exhausted ), 0 );
	// The kernel completes the connection without accept. It stays pending and keeps the listening
	// socket readable, and the thread must sleep in spite of that.
	ASSERT_EQ( connect( client.GetDescriptor(), &address, cubAddress ), 0 );
	ExpectThreadSleeps();

	setrlimit( RLIMIT_NOFILE, &limit );
	EXPECT_THAT( spew.Take(), HasSubstr( "invalid fd returned from accept" ) );
	EXPECT_EQ( client.Exchange( "\6" ), "\6" );
}

// A socket belongs to the file-system account of the thread that makes it.
CRawPipe ConnectAs( uid_t unAccount )
{
	// setfsuid changes the calling thread alone, so the server's thread keeps its account. It
	// returns the previous account.
	const uid_t unBefore = setfsuid( unAccount );
	CRawPipe client = CRawPipe::Connect( CTestServer::Address() );
	setfsuid( unBefore );
	return client;
}

TEST_F( IPCServer, RefusesOtherAccountsUnlessASettingAllowsThem )
{
	if ( geteuid() != 0 )
		GTEST_SKIP() << "only root can act as another account";

	CSpewCapture spew;
	EXPECT_EQ( ConnectAs( k_unOtherAccount ).Read(), std::nullopt );
	EXPECT_THAT( spew.Take(), HasSubstr( "Refused an IPC connection: its other end belongs to account 65534." ) );

	// The kernel lists a closed socket as root's. Its request must not be served.
	m_server.StopThread();
	ConnectAs( k_unOtherAccount ).Send( Echo( "hit and run" ) );
	// With the thread stopped, the test does its work by hand after the client has closed. One
	// pass may only take in the connection; a second would then reach the request.
	m_server.ServicePipes();
	m_server.ServicePipes();
	EXPECT_EQ( m_server.m_cCalls, 0 );
	EXPECT_EQ( spew.Take(), "" ) << "the first refusal has been printed";

	m_server.ShutdownIPC();
	ASSERT_TRUE( static_cast< ConVar * >( FindConCommandBase( "@bAllowOtherAccountsOnPipe" ) )->SetValue( 1 ) );
	m_server.InitIPC( k_pchTestPipe, true, false, true );
	EXPECT_TRUE( BIsServed( ConnectAs( k_unOtherAccount ) ) );
}

TEST( IPCServerAccount, AdmitsItsOwnAccountAndRoot )
{
	if ( geteuid() != 0 )
		GTEST_SKIP() << "only root can act as another account";

	RunInOwnProcess( [] {
		// The server starts after this change and so runs as 65534. Root remains the saved
		// account, which allows ConnectAs( 0 ) and the return to root.
		ASSERT_EQ( seteuid( k_unOtherAccount ), 0 );
		CTestServer server;
		server.InitIPC( k_pchTestPipe, true, false, true );
		EXPECT_EQ( ConnectAs( k_unOtherAccount ).Exchange( "\6" ), "\6" );
		EXPECT_EQ( ConnectAs( 0 ).Exchange( "\6" ), "\6" );
		server.ShutdownIPC();
		ASSERT_EQ( seteuid( 0 ), 0 );
	} );
}

// Reading the lists of all sockets takes milliseconds, and every game waits meanwhile.
TEST( IPCServerAccount, IsFoundWithoutTheKernelsLists )
{
	SKIP_IF_EMULATED( "qemu does not pass on a question about one socket" );
	RunInOwnProcess( [] {
		UsePrivateSharedMemory();  // and so a mount namespace of its own
		// An empty file system over /proc hides the socket tables in /proc/net, so the client's
		// account must be found in another way.
		ASSERT_EQ( mount( "none", "/proc", "tmpfs", 0, NULL ), 0 );
		{
			CTestServer server;
			server.InitIPC( k_pchTestPipe, true, false, true );
			EXPECT_EQ( CRawPipe::Connect( CTestServer::Address() ).Exchange( "\6" ), "\6" );
		}
		umount( "/proc" );
	} );
}

TEST_F( IPCServer, AdmitsAClientWithAnIPv6Socket )
{
	const int fd = socket( AF_INET6, SOCK_STREAM, 0 );
	if ( fd < 0 )
		GTEST_SKIP() << "this kernel has no IPv6";

	const std::string strAddress = CTestServer::Address();
	const size_t iColon = strAddress.find( ':' );
	// An IPv4-mapped address lets an IPv6 socket reach the IPv4 listener. The kernel lists such a
	// client among the IPv6 sockets, so a search of the IPv4 list alone would miss it.
	sockaddr_in6 address = { AF_INET6, htons( std::stoi( strAddress.substr( iColon + 1 ) ) ), 0, {}, 0 };
	inet_pton( AF_INET6, ( "::ffff:" + strAddress.substr( 0, iColon ) ).c_str(), &address.sin6_addr );
	ASSERT_EQ( connect( fd, reinterpret_cast< sockaddr * >( &address ), sizeof( address ) ), 0 );
	EXPECT_TRUE( BIsServed( CRawPipe( fd ) ) );
}

TEST_F( IPCServer, IsInitialisedOnceAndCanStartAgainAfterShutdown )
{
	CSpewCapture spew;
	CRawPipe client = Connect();
	// A second InitIPC returns true and changes nothing. Another name passes silently, and only
	// the differing flag is reported.
	EXPECT_TRUE( m_server.InitIPC( "Other", true, false, true ) );
	EXPECT_EQ( spew.Take(), "" );
	EXPECT_TRUE( m_server.InitIPC( "Other", false, false, true ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "conflicting cross-process/session flag" ) );
	EXPECT_STREQ( m_server.GetServerName(), k_pchTestPipe );
	EXPECT_EQ( client.Exchange( "\6" ), "\6" );

	m_server.ShutdownIPC();
	EXPECT_EQ( client.Read(), std::nullopt );
	EXPECT_FALSE( m_server.BThreadActive() || m_server.BThreadEnabled() );
	EXPECT_TRUE( m_server.GetIPCServerMap()->m_Map.IsEmpty() );
	EXPECT_TRUE( ThreadInMainThread() );

	m_server.InitIPC( "Other", false, false, true );
	// Without the cross-process flag the name gets the process id in hex: process 255 would use
	// "Other-ff".
	EXPECT_EQ( m_server.GetServerName(), ( std::ostringstream() << "Other-" << std::hex << getpid() ).str() );
	CTestClient local( &m_server );
	EXPECT_EQ( WordAt( local.Call( local.ConnectToServer( "Other", false ), k_strWhoServes ), 1 ), 0x20001u );
}

TEST( IPCServerThread, ShutdownWaitsForARequestThatIsStillBeingHandled )
{
	CTestServer server;
	bool bFinished = false;
	server.m_fnBeforeCall = [&] {
		std::this_thread::sleep_for( 1500ms );
		bFinished = true;
	};
	server.InitIPC( k_pchTestPipe, true, false, true );
	CRawPipe client = CRawPipe::Connect( CTestServer::Address() );
	client.Send( Echo( "slow" ) );
	ASSERT_TRUE( BEventually( [&] { return server.m_cCalls == 1; } ) );

	server.ShutdownIPC();
	EXPECT_TRUE( bFinished );
	EXPECT_EQ( client.Read(), "\1slow" );
}

TEST( IPCServerThread, ClientsAreServedDirectlyOnlyOnceTheMainLoopHasEnded )
{
	CTestServer server;
	std::atomic< bool > bInMainLoop = false;
	// Holds the main loop until the thread is told to stop, and then 300 ms longer. The caller
	// below calls in that gap and has to wait for the loop to end, or the check in m_fnBeforeCall
	// fails.
	server.m_fnInMainLoop = [&] {
		bInMainLoop = true;
		while ( server.BThreadEnabled() )
			std::this_thread::sleep_for( 1ms );
		std::this_thread::sleep_for( 300ms );
		bInMainLoop = false;
	};
	server.m_fnBeforeCall = [&] { EXPECT_FALSE( bInMainLoop ); };
	server.InitIPC( k_pchTestPipe, false, false, true );
	CTestClient client( &server );
	const HTavokPipe hPipe = client.ConnectToServer( k_pchTestPipe, false );
	ASSERT_TRUE( BEventually( [&] { return bInMainLoop.load(); } ) );

	std::jthread caller( [&] {
		EXPECT_TRUE( BEventually( [&] { return !server.BThreadEnabled(); } ) );
		EXPECT_EQ( client.Call( hPipe, Echo( "x" ) ), "\1x" );
	} );
	server.StopThread();
}

// With an interval of an hour, only a wake-up can get anything done.
TEST( IPCServerThread, WakesForANewPipeAFinishedWorkItemAndShutdown )
{
	struct CItem final : CWorkItem
	{
		explicit CItem( std::atomic< bool > &bDispatched ) : m_bDispatched( bDispatched ) {}
		const char *GetDispatchCompletedName() const override { return "CItem"; }
		const char *GetThreadProcessName() const override { return "CItem"; }
		bool ThreadProcess( CWorkThread * ) override
		{
			// The delay gives the server thread time to go back to sleep, so that the finished
			// item has to wake it.
			std::this_thread::sleep_for( 50ms );
			return true;
		}
		bool DispatchCompletedWorkItem( CJobMgr * ) override { return m_bDispatched = true; }
		std::atomic< bool > &m_bDispatched;
	};

	CTestServer server;
	std::atomic< bool > bDispatched = false;
	server.m_cMicroSecInterval = 3600'000'000;
	CItem *pItem = new CItem( bDispatched );
	server.m_fnBeforeCall = [&] { EXPECT_TRUE( server.GetJobMgr().QueueWorkItem( pItem ) ); };
	server.InitIPC( k_pchTestPipe, false, false, true );
	ASSERT_TRUE( BEventually( [&] { return server.m_cSleeps > 0; } ) );

	CTestClient client( &server );
	EXPECT_TRUE( client.ReleasePipe( client.ConnectToServer( k_pchTestPipe, false ) ) );
	EXPECT_EQ( client.Call( client.ConnectToServer( k_pchTestPipe, false ), Echo( "x" ) ), "\1x" );
	EXPECT_TRUE( BEventually( [&] { return bDispatched.load(); } ) );
	// The wake-ups have served pipes and the work item without a further main loop, which is not
	// due for an hour.
	EXPECT_EQ( server.m_cMainLoops, 1 );

	server.ShutdownIPC();
	pItem->Release();
}
}  // namespace
