#include "common/net/net.h"

#include "common/jobs/workitem.h"
#include "common/messages/packetsender.h"
#include "common/net/net_misc.h"
#include "common/net/tcpconnection.h"
#include "core0/memalloc.h"
#include "core0/validator.h"
#include "tests/common/net/slowdns.h"
#include "tests/support/machine.h"
#include "tests/support/matchers.h"
#include "tests/support/network.h"
#include "tests/support/spewcapture.h"

#include <filesystem>
#include <gtest/gtest.h>

using namespace std::chrono_literals;
using testing::HasSubstr;

namespace
{
// Stands for encryption that takes its time.
class CSlowWorkItem : public CNamedWorkItem< "CSlowWorkItem" >
{
public:
	explicit CSlowWorkItem( std::function< void() > fnDispatch ) : m_fnDispatch( std::move( fnDispatch ) ) {}

	bool ThreadProcess( CWorkThread * ) override
	{
		ThreadSleep( 10 );
		return true;
	}
	bool DispatchCompletedWorkItem( CJobMgr * ) override
	{
		m_fnDispatch();
		return true;
	}

private:
	std::function< void() > m_fnDispatch;
};

size_t CountOpenDescriptors()
{
	return std::distance( std::filesystem::directory_iterator( "/proc/self/fd" ), {} );
}

class Net : public testing::Test
{
protected:
	HConnection Connect( CRecordingOwner &owner )
	{
		owner.Connect( k_EConnectionTypeTCP, AddressOf( m_server ) );
		EXPECT_EQ( owner.AwaitEvents( m_net ), "connected" );
		return owner.m_hConnection;
	}

	CStandIn m_server{ "cm_tcp" };
	CNetFixture m_net;
	CRecordingOwner m_owner;
};
}  // namespace

TEST_F( Net, HandlesOfBothTypesComeFromOneSequence )
{
	HConnection hTCP = CNet::AllocateConnectionHandle( k_EConnectionTypeTCP );
	EXPECT_EQ( hTCP % 2, 1u );
	EXPECT_EQ( CNet::AllocateConnectionHandle( k_EConnectionTypeUDP ), hTCP + 3 );
	EXPECT_EQ( CNet::AllocateConnectionHandle( k_EConnectionTypeTCP ), hTCP + 4 );
}

TEST_F( Net, UnknownHandlesAreAnsweredInSilence )
{
	HConnection hGone = Connect( m_owner );
	ASSERT_TRUE( CNet::DestroyConnectionNow( hGone ) );
	for ( HConnection hConnection : { k_hConnectionInvalid, hGone, hGone + 1 } )
	{
		for ( auto pfn : { CNet::BIsValidConnection, CNet::BIsConnected, CNet::BIsSendBlocked, CNet::AsyncDisconnect,
				  CNet::ImmediateDisconnect, CNet::DestroyConnection, CNet::DestroyConnectionNow, CNet::BSetLingerOff } )
			EXPECT_FALSE( pfn( hConnection ) );
		EXPECT_FALSE( CNet::BAsyncSend( k_EMsgInvalid, hConnection, "x", 1 ) );
		EXPECT_FALSE( CNet::BAsyncUnbufferedSend(
			k_EMsgInvalid, hConnection, g_pMemAllocTavok->Alloc( 1 ), 1, CNet::CallbackDeleteOnCompletion() ) );
		EXPECT_EQ( CNet::GetRemoteAddress( hConnection ), netadr_t() );
		EXPECT_EQ( CNet::GetConnectionPriority( hConnection ), eNetQOSLevelMedium );
		EXPECT_EQ( CNet::GetDisconnectText( hConnection ), nullptr );
	}
}

TEST_F( Net, MisuseIsReported )
{
	struct Case_t
	{
		uint32 m_unIP;
		uint32 m_uNetFlags;
		const char *m_pchReport;
	};
	constexpr Case_t rgCases[] = {
		{ 0, k_uNetFlagNoIOCP, "somebody is trying to connect to invalid IP 0.0.0.0." },
		{ k_unLoopbackIP, 0, "IOCP only supported in server build; you must pass flag k_uNetFlagNoIOCP" },
		{ k_unLoopbackIP, k_uNetFlagUnboundSocket, "Unbound socket cannot be used with IOCP" },
		{ k_unLoopbackIP, k_uNetFlagNoIOCP | k_uNetFlagEncrypt, "Assertion Failed: pKeyCallback" },
		{ k_unLoopbackIP, k_uNetFlagNoIOCP | k_uNetFlagAuthenticate, "Authenticated connections only supported in server build" },
		{ k_unLoopbackIP, k_uNetFlagNoIOCP | k_uNetFlagSSL, "Must pass a INetSSLConnectionCallback if using SSL" },
		{ k_unLoopbackIP, k_uNetFlagNoIOCP | k_uNetFlagRawStream | k_uNetFlagEncrypt, "Cannot use encryption with raw stream" },
	};

	CSpewCapture spew;
	for ( const Case_t &test : rgCases )
	{
		netadr_t adr( test.m_unIP, m_server.GetPort() );
		CNet::DestroyConnectionNow( CNet::AsyncConnectDefaultParser( k_EConnectionTypeTCP, &m_owner, &adr, test.m_uNetFlags ) );
		EXPECT_THAT( spew.Take(), HasSubstr( test.m_pchReport ) );
	}
	EXPECT_EQ( CNet::GetConnectionCount( k_EConnectionTypeTCP ), 0 );

	EXPECT_FALSE( CNet::BAsyncSendDatagram( Connect( m_owner ), "x", 1 ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "k_EConnectionTypeUDP == GetConnectionType( hConnection )" ) );
}

TEST_F( Net, ConnectThatCannotStartLeavesNothingBehind )
{
	CSpewCapture spew;
	size_t cDescriptors = CountOpenDescriptors();
	netadr_t adrTaken = AddressOf( m_server );
	EXPECT_EQ( CNet::AsyncConnect(
				   k_EConnectionTypeTCP, &m_owner, &adrTaken, 1, k_uNetFlagNoIOCP, NULL, NULL, &adrTaken, eNetQOSLevelHigh ),
		k_hConnectionInvalid );
	EXPECT_THAT( spew.Take(), HasSubstr( "couldn't find an open port" ) );

	m_net.RunFor( 20ms );
	EXPECT_FALSE( m_owner.BHasEvents() );
	EXPECT_EQ( CNet::GetConnectionCount( k_EConnectionTypeTCP ), 0 );
	EXPECT_EQ( CountOpenDescriptors(), cDescriptors );
}

TEST_F( Net, EndsWaitForQueuedWorkAndWhatThatQueues )
{
	for ( auto pfnEnd : { CNet::AsyncDisconnect, CNet::ImmediateDisconnect, CNet::DestroyConnection } )
	{
		CRecordingOwner owner;
		HConnection hConnection = Connect( owner );
		bool bSent = false;
		CNet::BQueueWorkItem(
			new CSlowWorkItem( [&] { CNet::BQueueWorkItem( new CSlowWorkItem( [&] { bSent = owner.BSend( "late" ); } ) ); } ) );
		EXPECT_TRUE( pfnEnd( hConnection ) );
		ASSERT_TRUE( m_net.BRunUntil( [&] { return !CNet::BIsConnected( hConnection ); } ) );
		EXPECT_TRUE( bSent );
	}
}

TEST_F( Net, DestroyRightBehindADisconnectTellsNobody )
{
	HConnection hConnection = Connect( m_owner );
	CNet::ImmediateDisconnect( hConnection );
	CNet::DestroyConnection( hConnection );
	ASSERT_TRUE( m_net.BRunUntil( [&] { return !CNet::BIsValidConnection( hConnection ) && m_server.Get( "ended" ) == 1; } ) );
	EXPECT_EQ( m_owner.TakeEvents(), "" );
}

TEST_F( Net, OwnerMayGoAwayInTheMiddleOfARead )
{
	struct CQuitter final : CRecordingOwner
	{
		explicit CQuitter( int &cCalls ) : m_cCalls( cCalls ) {}
		void RecvPkt( CNetPacket * ) override
		{
			m_cCalls++;
			delete this;
		}
		int &m_cCalls;
	};

	int cCalls = 0;
	CQuitter *pQuitter = new CQuitter( cCalls );
	HConnection hConnection = Connect( *pQuitter );
	EXPECT_FALSE( CNet::BRemoveConnectionCallback( hConnection, &m_owner ) );
	ASSERT_TRUE( m_net.BRunUntil( [&] { return m_server.Get( "connections" ) == 1; } ) );
	m_server.Ask( "send-many 1000 abcd" );
	m_server.Ask( "close" );
	ASSERT_TRUE( m_net.BRunUntil( [&] { return !CNet::BIsValidConnection( hConnection ); } ) );
	EXPECT_EQ( cCalls, 1 );
}

TEST_F( Net, OwnerMayDestroyTheConnectionThatIsPolledNext )
{
	struct CRival : CRecordingOwner
	{
		void RecvPkt( CNetPacket *pPacket ) override
		{
			CNet::DestroyConnectionNow( m_hVictim );
			CRecordingOwner::RecvPkt( pPacket );
		}
		HConnection m_hVictim = k_hConnectionInvalid;
	} rival;

	CRecordingOwner third;
	Connect( rival );
	rival.m_hVictim = Connect( m_owner );
	Connect( third );
	EXPECT_TRUE( rival.BSend( "x" ) && third.BSend( "y" ) );
	EXPECT_TRUE( rival.BAwaitMessages( m_net, 1 ) && third.BAwaitMessages( m_net, 1 ) );
	EXPECT_EQ( CNet::GetConnectionCount( k_EConnectionTypeTCP ), 2 );
}

TEST_F( Net, MessagesGoOutThroughTheNetworkWhileItRuns )
{
	HConnection hConnection = Connect( m_owner );
	EXPECT_TRUE( PacketSender().BAsyncSend( k_EMsgMulti, hConnection, "abc", 3 ) );
	EXPECT_TRUE( m_owner.BAwaitMessages( m_net, 1 ) );
	m_net.ShutDownNetwork();
	EXPECT_FALSE( PacketSender().BAsyncSend( k_EMsgMulti, hConnection, "abc", 3 ) );
}

TEST_F( Net, JobsResolveNamesSideBySide )
{
	const std::pair< const char *, netadr_t > rgCases[] = {
		{ "localhost:27017", { k_unLoopbackIP, 27017 } },
		{ "localhost", { k_unLoopbackIP, 0 } },
		{ "10.1.2.3:80", { 0x0A010203, 80 } },
		{ "no..such..name:80", {} },
		{ "", { 1, 1 } },
	};

	size_t cAnswered = 0;
	for ( int iRound = 0; iRound < 8; iRound++ )
	{
		for ( const auto &test : rgCases )
		{
			m_net.StartJob( [&]( CJob & ) {
				netadr_t adr( 1, 1 );
				CNet::YieldingHostStringToNetAdr( test.first, &adr );
				EXPECT_EQ( adr, test.second ) << test.first;
				cAnswered++;
			} );
		}
	}
	EXPECT_TRUE( m_net.BRunUntil( [&] { return cAnswered == 8 * std::size( rgCases ); } ) );

	char rgchName[256] = "?", rgchTooShort[2] = "?";
	ASSERT_TRUE( m_net.BRunJob( [&]( CJob & ) {
		CNet::YieldingIPAddrToHostName( k_unLoopbackIP, rgchName, sizeof( rgchName ) );
		CNet::YieldingIPAddrToHostName( k_unLoopbackIP, rgchTooShort, sizeof( rgchTooShort ) );
	} ) );
	EXPECT_EQ( ResolveHostNameToIP( rgchName ), k_unLoopbackIP );
	EXPECT_STREQ( rgchTooShort, "" );
}

TEST_F( Net, JobMayBeDeletedWhileItsNameIsLookedUp )
{
	CJob *pJob = NULL;
	m_net.StartJob( [&]( CJob &job ) {
		pJob = &job;
		netadr_t adr;
		CNet::YieldingHostStringToNetAdr( "localhost", &adr );
		ADD_FAILURE();
	} );
	CJob::DeleteJob( pJob );
	m_net.RunFor( 20ms );
}

TEST_F( Net, SocketHasOneOwner )
{
	struct COwner : ISocketOwnerCallback
	{
	} first, second;

	HConnection hSocketOwner = CNet::AllocateConnectionHandle( k_EConnectionTypeUDP );
	EXPECT_TRUE( CNet::BAddSocketOwnerCallback( hSocketOwner, &first ) );

	CSpewCapture spew;
	EXPECT_FALSE( CNet::BAddSocketOwnerCallback( hSocketOwner, &second ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: !pvCallbackCur" ) );
	EXPECT_EQ( CNet::GetSocketOwnerCallback( hSocketOwner ), &first );
	EXPECT_TRUE( CNet::BRemoveSocketOwnerCallback( hSocketOwner ) );
	EXPECT_FALSE( CNet::BRemoveSocketOwnerCallback( hSocketOwner ) );
}

// Connections in every state, with sends queued, messages half read, ends on their way and names being looked up.
TEST( NetShutdown, LeavesNothingBehindAtAnyMoment )
{
	CStandIn server( "cm_tcp", { "mode=mirror" } );
	const std::string strLarge = RandomBytes( 800'000 );
	size_t cDescriptors = 0;
	for ( int cFrames : { 0, 1, 2, 5 } )
	{
		SCOPED_TRACE( cFrames );
		CNetFixture net;
		net.SetLongestWait( 1ms );
		CRecordingOwner rgOwners[5];
		for ( CRecordingOwner &owner : rgOwners )
		{
			owner.Connect( k_EConnectionTypeTCP, AddressOf( server ) );
			ASSERT_EQ( owner.AwaitEvents( net ), "connected" );
			ASSERT_TRUE( owner.BSend( strLarge ) );
		}
		CNet::AsyncDisconnect( rgOwners[0].m_hConnection );
		CNet::ImmediateDisconnect( rgOwners[1].m_hConnection );
		rgOwners[2].Withdraw();
		rgOwners[3].Connect( k_EConnectionTypeTCP, AddressOf( server ) );

		netadr_t adrResolved;
		net.StartJob( [&]( CJob & ) { CNet::YieldingHostStringToNetAdr( "localhost:1", &adrResolved ); } );
		for ( int iFrame = 0; iFrame < cFrames; iFrame++ )
			net.Step();

		CValidator validator;
		CNet::ValidateStatics( validator );
		EXPECT_TRUE( validator.IsClaimed( CTCPConnection::Find( rgOwners[4].m_hConnection ) ) );

		// The shutdown waits half a second for a look-up, and a busy machine may need longer.
		Plat_MoveClocks( 0, 0 );
		net.ShutDownNetwork();
		Plat_MoveClocks( 1, 0 );
		EXPECT_EQ( rgOwners[1].TakeEvents(), "disconnected 1" );
		EXPECT_EQ( rgOwners[4].TakeEvents(), "" );
		EXPECT_EQ( adrResolved, netadr_t( k_unLoopbackIP, 1 ) );
		EXPECT_EQ( CNet::GetConnectionCount( k_EConnectionTypeTCP ), 0 );
		EXPECT_EQ( CTCPSendQueue::GetOutstandingBytesOfAll(), 0 );
		EXPECT_FALSE( rgOwners[4].BSend( "x" ) );
		net.RunFrame();

		if ( cFrames == 0 )
			cDescriptors = CountOpenDescriptors();
		EXPECT_EQ( CountOpenDescriptors(), cDescriptors );
	}
}

// The system's resolver cannot be interrupted. Without a network it can take half a minute.
TEST( NetShutdown, DoesNotWaitForASlowLookup )
{
	CSlowDNS dns;
	CNetFixture net;
	netadr_t adr( 1, 1 );
	net.StartJob( [&]( CJob & ) { CNet::YieldingHostStringToNetAdr( k_pchSlowHost, &adr ); } );
	ASSERT_TRUE( net.BRunUntil( [&] { return dns.BBlocksALookup(); } ) );

	net.ShutDownNetwork();
	EXPECT_TRUE( dns.BBlocksALookup() );
	EXPECT_EQ( adr, netadr_t() );
}

// One lookup at a time: helgrind cannot see the locks inside the C library's resolver.
#ifndef SANITIZED_BUILD
TEST( NetShutdown, HasNoRace )
{
	SKIP_IF_EMULATED( "valgrind does not run under qemu" );
	EXPECT_EQ( CountPassedUnderHelgrind( "NetShutdown.Leaves*:Net.Ends*:Net.OwnerMay*:Net.JobMay*" ), 5 );
}
#endif
