// Whatever one client does on its pipe, the engine goes on serving the others and its session.

#include "tests/fixture/world.h"
#include "tests/support/matchers.h"
#include "tests/support/rawpipe.h"
#include "tests/support/spewcapture.h"

#include <algorithm>
#include <chrono>
#include <list>
#include <sys/fsuid.h>
#include <sys/resource.h>

using namespace testing;
using namespace std::chrono_literals;

namespace
{
constexpr int k_nMsgHeartbeat = 703;

// IClientUtils::GetConnectedUniverse, as the raw client takes it for a call and for a frame.
constexpr const char *k_pchCall = "call 4 0 1453";
const std::string k_strCallFrame = "u8:1 u8:4 u32:0 u32:1453";

class HostilePipe : public Test, public CWorld
{
protected:
	HostilePipe() : CWorld( { "heartbeat=1" } )
	{
		Service( "account alice" );
		m_ui.LogOn( "alice" );
		m_bystander.Ask( "hello" );
		m_strUniverse = m_bystander.Ask( k_pchCall );
		m_usualLatency = MeasureLatency();
	}

	// The time that the quickest quarter of a run of calls stays within. A busy machine delays some calls; an engine that
	// lets one client hold up another delays them all.
	std::chrono::microseconds MeasureLatency()
	{
		std::chrono::microseconds rgLatencies[40];
		for ( std::chrono::microseconds &latency : rgLatencies )
		{
			const auto start = std::chrono::steady_clock::now();
			EXPECT_EQ( m_bystander.Ask( k_pchCall ), m_strUniverse );
			latency = std::chrono::duration_cast< std::chrono::microseconds >( std::chrono::steady_clock::now() - start );
		}
		std::ranges::sort( rgLatencies );
		return rgLatencies[std::size( rgLatencies ) / 4];
	}

	CStandIn &NewClient() { return m_listClients.emplace_back( "raw_pipe_client" ); }

	void ExpectOthersAreServed()
	{
		// A call that had to wait for the next step of the main loop would take 50 ms. The factor is for slow machines, and the
		// wait for those that are busy right now. An engine that one client holds up stays slow.
		WaitUntil( [&] { return MeasureLatency() < 25ms + 20 * m_usualLatency; }, "prompt replies" );
		EXPECT_TRUE( m_ui.User().BLoggedOn() );

		const int cHeartbeats = std::stoi( Service( "count " + std::to_string( k_nMsgHeartbeat ) ) );
		Advance( 1 );
		WaitForMessages( k_nMsgHeartbeat, cHeartbeats + 1 );
	}

	CClient m_ui = CClient::Global();
	CStandIn m_bystander{ "raw_pipe_client" };
	std::string m_strUniverse;
	std::chrono::microseconds m_usualLatency;
	std::list< CStandIn > m_listClients;
};

TEST_F( HostilePipe, NonsenseCostsOnlyItsSenderThePipe )
{
	const struct
	{
		const char *m_pchNonsense;
		const char *m_pchReply;  // NULL for none
		const char *m_pchPingAfterwards;
	} rgCases[] = {
		{ "write u32:0", NULL, "ok" },
		{ "frame u8:99", NULL, "ok" },
		{ "frame u8:1", "01", "ok" },
		{ "frame u8:1 u8:1 u32:77 u32:1", "01", "ok" },
		{ "frame u8:1 u8:14 u32:1 u32:1", NULL, "ok" },
		{ "write u32:4294967295", NULL, "closed" },
	};

	CSpewCapture spew;
	NewClient().Ask( "write u32:100 u8:1" );
	ExpectOthersAreServed();

	CStandIn &hostile = NewClient();
	for ( const auto &[pchNonsense, pchReply, pchPingAfterwards] : rgCases )
	{
		SCOPED_TRACE( pchNonsense );
		hostile.Ask( pchNonsense );
		if ( pchReply )
		{
			EXPECT_EQ( hostile.Ask( "read" ), pchReply );
		}
		EXPECT_EQ( hostile.Ask( "ping" ), pchPingAfterwards );
		ExpectOthersAreServed();
	}
}

TEST_F( HostilePipe, AClientThatNeverReadsIsNotServedFurther )
{
	CSpewCapture spew;

	// IClientUtils::GetImageRGBA, whose reply is as large as the buffer that the caller names.
	NewClient().Ask( "flood u8:1 u8:4 u32:0 u32:1463 u32:1 u32:100000" );
	ExpectOthersAreServed();

	m_listClients.clear();
	ExpectOthersAreServed();
	m_ui.Release();
}

TEST_F( HostilePipe, ElevenHundredIdleConnectionsDoNoHarm )
{
	rlimit limit;
	getrlimit( RLIMIT_NOFILE, &limit );
	limit.rlim_cur = limit.rlim_max;
	ASSERT_EQ( setrlimit( RLIMIT_NOFILE, &limit ), 0 );

	// In steps, because connections beyond the listening socket's backlog take a second each.
	CStandIn &crowd = NewClient();
	for ( int cConnections = 0; cConnections < 1100; cConnections += 100 )
	{
		crowd.Ask( "crowd 100" );
		crowd.Ask( "connect" );
		ASSERT_EQ( crowd.Ask( k_pchCall ), m_strUniverse );
	}
	ExpectOthersAreServed();
}

TEST_F( HostilePipe, HeartbeatsGoOutWhileEightClientsCallWithoutPause )
{
	for ( int iClient = 0; iClient < 8; iClient++ )
		NewClient().Ask( "loop " + k_strCallFrame );
	for ( int iHeartbeat = 0; iHeartbeat < 3; iHeartbeat++ )
		ExpectOthersAreServed();
	for ( CStandIn &client : m_listClients )
		EXPECT_GT( std::stoi( client.Ask( "stop" ) ), 0 );
}

TEST_F( HostilePipe, AnotherAccountCannotAttachToTheUser )
{
	// A socket belongs to the file-system account of the thread that makes it.
	CSpewCapture spew;
	setfsuid( 65534 );
	CRawPipe intruder = CRawPipe::Connect( PipeAddress() );
	setfsuid( 0 );

	EXPECT_EQ( intruder.Exchange( "\3\2" ), std::nullopt );
	EXPECT_THAT( spew.Take(), HasSubstr( "other end belongs to account 65534" ) );
	ExpectOthersAreServed();
}
}  // namespace
