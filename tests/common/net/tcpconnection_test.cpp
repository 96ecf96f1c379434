#include "common/net/tcpconnection.h"

#include "common/log/logger.h"
#include "common/messages/netpacket.h"
#include "common/net/clientkeymgr.h"
#include "common/net/net_misc.h"
#include "core1/convar.h"
#include "tests/support/bytes.h"
#include "tests/support/matchers.h"
#include "tests/support/network.h"
#include "tests/support/spewcapture.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <numeric>

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

namespace
{
// Builds the eight bytes in front of a payload: the length as it lies in memory, then the magic.
// Other lengths and magics than the real ones make the bad headers.
std::string Header( uint32 cubPayload, std::string_view magic = "ZT01" )
{
	return AsString( reinterpret_cast< const uint8 * >( &cubPayload ), sizeof( cubPayload ) ) + std::string( magic );
}

std::string Frame( const std::string &strPayload )
{
	return Header( strPayload.size() ) + strPayload;
}

std::string Joined( const std::vector< std::string > &vecPieces )
{
	return std::accumulate( vecPieces.begin(), vecPieces.end(), std::string() );
}

std::string SHA256Of( std::string_view data )
{
	// The tool prints the digest as 64 hex digits and then a file name, which is cut off.
	return OutputOf( "sha256sum", data ).substr( 0, 64 );
}

// The process's own end of a connection.
int FindSocket( const netadr_t &adrLocal )
{
	// Each entry is named after a descriptor number. Its local address is compared with the wanted
	// one, which works because no two connections here share a local address.
	for ( const auto &entry : std::filesystem::directory_iterator( "/proc/self/fd" ) )
	{
		const int hSocket = std::stoi( entry.path().filename() );
		netadr_t adr;
		adr.SetFromSocket( hSocket );
		if ( adr == adrLocal )
			return hSocket;
	}
	return INVALID_SOCKET;
}

// Members are destroyed in reverse order, so m_owner goes before the network it is connected
// through, and the server outlives both.
class TCP : public testing::Test
{
protected:
	// The tests look for texts of this log group in m_spew, so its output has to be switched on
	// before anything connects.
	TCP() { CLogger::ActivateLogGroup( k_ELogGroupNetwork, 4, 4 ); }

	void Connect( CRecordingOwner &owner, uint32 uNetFlags = 0 )
	{
		// The client can count as connected before the server has accepted. Waiting for the
		// server's counter makes sure that a following write, close or reset command finds this
		// connection.
		int64_t cBefore = m_server.Get( "connections" );
		owner.Connect( k_EConnectionTypeTCP, AddressOf( m_server ), uNetFlags );
		ASSERT_EQ( owner.AwaitEvents( m_net ), "connected" );
		ASSERT_TRUE( BAwaitCounter( "connections", cBefore + 1 ) );
	}

	// Connects m_owner, and answers the other end.
	int ConnectToBareSocket()
	{
		netadr_t adrListen;
		// adrListen goes in as the address to bind and comes back as the one really bound, which
		// m_owner then connects to.
		int hListen = CreateBoundSocket( k_EConnectionTypeTCP, &adrListen, 0, &adrListen, true );
		EXPECT_EQ( listen( hListen, 1 ), 0 );
		m_owner.Connect( k_EConnectionTypeTCP, adrListen );
		EXPECT_EQ( m_owner.AwaitEvents( m_net ), "connected" );

		int hAccepted = INVALID_SOCKET;
		EXPECT_TRUE( m_net.BRunUntil( [&] { return ( hAccepted = accept( hListen, NULL, NULL ) ) >= 0; } ) );
		// Closing the listener leaves the accepted socket open. That one belongs to the caller,
		// who closes it or hands it on.
		CloseSocketIfValid( hListen );
		return hAccepted;
	}

	bool BAwaitCounter( const char *pchName, int64_t nValue )
	{
		// A counter may pass the value between two looks, so anything at or above it ends the
		// wait.
		return m_net.BRunUntil( [&] { return m_server.Get( pchName ) >= nValue; } );
	}

	// Each piece arrives in a read of its own.
	void ServerWrites( const std::vector< std::string > &vecPieces )
	{
		std::string strCommand = "write";
		for ( const std::string &strPiece : vecPieces )
			strCommand += " " + CStandIn::Data( strPiece );
		m_server.Ask( strCommand );
	}

	// Answers how many mebibytes were accepted.
	size_t SendUntilRefused( CRecordingOwner &owner, size_t cMost )
	{
		size_t cSent = 0;
		// The count is tested first, so no more than cMost sends are tried. The refused one is not
		// counted.
		while ( cSent < cMost && owner.BSend( m_strMiB ) )
			cSent++;
		return cSent;
	}

	const std::string m_strMiB = RandomBytes( 1024 * 1024 );
	CStandIn m_server{ "cm_tcp", { "window=16384" } };
	CSpewCapture m_spew;
	CNetFixture m_net;
	CRecordingOwner m_owner;

private:
	// Runs after each test body while m_spew still exists, so an assertion that was only logged
	// makes the test fail as well.
	void TearDown() override { EXPECT_THAT( m_spew.Take(), testing::Not( HasSubstr( "Assertion Failed" ) ) ); }
};
}  // namespace

TEST_F( TCP, ConnectsEchoesAndEndsInOrder )
{
	HConnection hConnection = m_owner.Connect( k_EConnectionTypeTCP, AddressOf( m_server ) );
	EXPECT_EQ( CNet::GetConnectionType( hConnection ), k_EConnectionTypeTCP );
	// Connecting only starts here. The event needs a frame of the main loop, and until then a send
	// is refused.
	EXPECT_FALSE( m_owner.BHasEvents() );
	EXPECT_FALSE( m_owner.BSend( "too early" ) );

	ASSERT_EQ( m_owner.AwaitEvents( m_net ), "connected" );
	EXPECT_TRUE( CNet::BIsConnected( hConnection ) );
	EXPECT_EQ( CNet::GetRemoteAddress( hConnection ), AddressOf( m_server ) );
	EXPECT_EQ( CNet::GetLocalAddress( hConnection ).ip, k_unLoopbackIP );
	EXPECT_NE( CNet::GetLocalAddress( hConnection ).port, 0 );

	EXPECT_TRUE( m_owner.BSend( "one" ) && m_owner.BSend( "two" ) );
	ASSERT_TRUE( m_owner.BAwaitMessages( m_net, 2 ) );
	EXPECT_THAT( m_owner.m_vecMessages, ElementsAre( "one", "two" ) );

	EXPECT_TRUE( CNet::AsyncDisconnect( hConnection ) );
	EXPECT_EQ( m_owner.AwaitEvents( m_net ), "disconnected 38" );
	EXPECT_FALSE( m_owner.BSend( "too late" ) );
	// The handle outlives the connection's end, so that the reason can still be asked for.
	EXPECT_TRUE( CNet::BIsValidConnection( hConnection ) );
	EXPECT_STREQ( CNet::GetDisconnectText( hConnection ), "TCP disconnect\n" );
}

TEST_F( TCP, FlagsChooseFramesForEachDirection )
{
	struct Case_t
	{
		uint32 m_uNetFlags;
		std::string m_strOnWire;
		std::string m_strReceived;
	};
	// The raw flag drops frames both ways, and the Send and Recv flags each for one direction.
	// With k_uNetFlagRawStream, ping leaves as its bare 4 bytes and the owner gets all 12 bytes of
	// the framed pong; with the Send flag alone, the frame around pong is still parsed away.
	const Case_t rgCases[] = {
		{ 0, Frame( "ping" ), "pong" },
		{ k_uNetFlagRawStream, "ping", Frame( "pong" ) },
		{ k_uNetFlagRawStreamSend, "ping", "pong" },
		{ k_uNetFlagRawStreamRecv | k_uNetFlagUnboundSocket, Frame( "ping" ), Frame( "pong" ) },
	};

	// The server must not parse frames itself, or it could not show the exact bytes on the wire.
	m_server.Set( "framed=0 mode=record" );
	for ( const Case_t &test : rgCases )
	{
		SCOPED_TRACE( test.m_uNetFlags );
		CRecordingOwner owner;
		Connect( owner, test.m_uNetFlags );
		// The server counts over all connections, so every case waits for one more than before.
		int64_t cBefore = m_server.Get( "messages" );
		owner.BSend( "ping" );
		ServerWrites( { Frame( "pong" ) } );
		ASSERT_TRUE( BAwaitCounter( "messages", cBefore + 1 ) && owner.BAwaitMessages( m_net, 1 ) );
		EXPECT_EQ( m_server.AskBytes( "message -1" ), test.m_strOnWire );
		EXPECT_THAT( owner.m_vecMessages, ElementsAre( test.m_strReceived ) );
	}
}

TEST_F( TCP, MessagesAreWholeWhereverReadsCutThem )
{
	const std::vector< std::string > vecMessages = { "a", "second", RandomBytes( 100'000 ), "tail", "end" };
	std::string strStream;
	for ( const std::string &strMessage : vecMessages )
		strStream += Frame( strMessage );

	// Inside the first header twice, behind it, inside the third header, and inside the last payload.
	std::vector< std::string > vecPieces;
	size_t iStart = 0;
	// The frames start at 0, 9 and 23. Cuts at 3 and 5 fall into the first header, 8 ends it, and
	// 28 falls into the third header, which covers bytes 23 to 30.
	for ( size_t iCut : std::initializer_list< size_t >{ 3, 5, 8, 28, strStream.size() - 1, strStream.size() } )
	{
		vecPieces.push_back( strStream.substr( iStart, iCut - iStart ) );
		iStart = iCut;
	}

	// With 65536 a read can take a small piece whole. With 11 the large frame of 100,008 bytes
	// needs more than nine thousand reads, and nearly all headers are met at odd places.
	for ( int cubChunk : { 65536, 11 } )
	{
		CRecordingOwner owner;
		Connect( owner );
		ASSERT_TRUE( CNet::SetRecvChunkSize( owner.m_hConnection, cubChunk ) );
		ServerWrites( vecPieces );
		ASSERT_TRUE( owner.BAwaitMessages( m_net, vecMessages.size() ) );
		EXPECT_TRUE( owner.m_vecMessages == vecMessages ) << cubChunk;
	}
}

TEST_F( TCP, BadHeaderEndsTheConnectionAndNothingBehindItArrives )
{
	// Two limits apply one after the other. 0x1800001 fails the first, as does 0xFFFFFFFF, which
	// is reported as -1; 0x1800000 passes it and fails the second, of 12583008 bytes, and 12583009
	// is the smallest length beyond that one.
	const std::pair< std::string, const char * > rgCases[] = {
		{ Header( 4, "HTTP" ), "invalid packet header (1st 8 bytes: 0x0400000048545450, 8 bytes recv'd so far)" },
		{ Header( 4, "\xAD\xBA\xBA\xAB" ), "old packet header from out-of-date Tavok build" },
		{ Header( 0x1800001 ), "too-large cbMessageSize in message header (25165825 bytes" },
		{ Header( 0xFFFFFFFF ), "too-large cbMessageSize in message header (-1 bytes" },
		{ Header( 0x1800000 ), "message size 25165824 exceeds max size of 12583008, received from 127.0.0.1:" },
		{ Header( 12583009 ), "message size 12583009 exceeds max size" },
	};
	for ( const auto &[strHeader, pchReport] : rgCases )
	{
		CRecordingOwner owner;
		Connect( owner );

		// The first read ends with the bad header, and the next would find a sound frame.
		std::string strFirstRead = Frame( "good" ) + strHeader;
		// A frame of 12 bytes and a header of 8 make a first read of 20 bytes. The good message in
		// front of the bad header must still be delivered.
		CNet::SetRecvChunkSize( owner.m_hConnection, strFirstRead.size() );
		ServerWrites( { strFirstRead + Frame( "smuggled" ) } );
		EXPECT_EQ( owner.AwaitEvents( m_net ), "disconnected 11" );
		EXPECT_THAT( owner.m_vecMessages, ElementsAre( "good" ) );
		EXPECT_THAT( m_spew.Take(), HasSubstr( pchReport ) );
	}
}

TEST_F( TCP, FrameOfLengthZeroStallsTheStream )
{
	Connect( m_owner );
	ServerWrites( { Frame( "" ) + Frame( "behind" ) } );
	m_server.Ask( "close" );
	// The end comes from the server's close and not from the parser, which would give 11 as for a
	// bad header. The frame behind is neither delivered nor reported.
	EXPECT_EQ( m_owner.AwaitEvents( m_net ), "disconnected 38" );
	EXPECT_EQ( m_owner.m_cMessages, 0u );
}

TEST_F( TCP, OwnerHearsOfEachEndOnce )
{
	// The expected numbers differ by who ends it: 38 for a peer that closes, 3 for a reset, and 1
	// for the three calls that end it on this side.
	const std::pair< std::function< void( HConnection ) >, const char * > rgCases[] = {
		{ [&]( HConnection ) { m_server.Ask( "close" ); }, "disconnected 38" },
		{ [&]( HConnection ) { m_server.Ask( "reset" ); }, "disconnected 3" },
		{ CNet::ImmediateDisconnect, "disconnected 1" },
		{ CNet::NotifyDisconnect, "disconnected 1" },
		{ CNet::Test_FakeConnectionTimeout, "disconnected 1" },
	};
	for ( const auto &[fnEnd, pchEvents] : rgCases )
	{
		CRecordingOwner owner;
		Connect( owner );
		fnEnd( owner.m_hConnection );
		// Even the immediate ways only queue the event, so the owner is never called back from
		// inside its own call.
		EXPECT_FALSE( owner.BHasEvents() );
		EXPECT_EQ( owner.AwaitEvents( m_net ), pchEvents );

		// Ending a connection that has already ended must be harmless and silent. The 30 ms give a
		// second event the time to show up.
		CNet::ImmediateDisconnect( owner.m_hConnection );
		CNet::AsyncDisconnect( owner.m_hConnection );
		m_net.RunFor( 30ms );
		EXPECT_EQ( owner.TakeEvents(), "" );
		// Each end must also reach the server, so that no socket stays open on this side.
		EXPECT_TRUE( BAwaitCounter( "ended", m_server.Get( "connections" ) ) );
	}
}

TEST_F( TCP, RefusedConnectCountsAsConnectedUntilItsFirstRead )
{
	netadr_t adrNobodyListens;
	// Bound but never put into listening, the socket keeps its port from being taken by others
	// while connects to it are refused.
	int hSocket = CreateBoundSocket( k_EConnectionTypeTCP, &adrNobodyListens, 0, &adrNobodyListens, true );
	m_owner.Connect( k_EConnectionTypeTCP, adrNobodyListens );
	// The two events may arrive together or in separate waits. Joining them gives the same text
	// either way.
	std::string strEvents = m_owner.AwaitEvents( m_net );
	if ( strEvents == "connected" )
		strEvents += ", " + m_owner.AwaitEvents( m_net );
	EXPECT_EQ( strEvents, "connected, disconnected 3" );
	// 111 is ECONNREFUSED on Linux. No peer address can be had for a connection that never came
	// about, hence the missing name.
	EXPECT_THAT( m_spew.Take(), HasSubstr( "BPollConnection: recv returned error 111 ([no name available]), disconnecting" ) );
	CloseSocketIfValid( hSocket );
}

TEST_F( TCP, SendIntoAResetConnectionFails )
{
	Connect( m_owner );
	m_server.Ask( "reset" );

	// No frame runs, so a send is the first to learn of it.
	for ( int cTries = 0; cTries < 10000 && m_owner.BSend( "x" ); cTries++ )
		usleep( 1000 );
	// Sends succeed until the reset has arrived, so the loop above tries for at least ten seconds
	// before it gives up. Once one send has failed, the next must fail too.
	EXPECT_FALSE( m_owner.BSend( "x" ) );
	// 37 stands for an end found by sending, unlike the 3 that a read reports for the same reset.
	EXPECT_EQ( m_owner.AwaitEvents( m_net ), "disconnected 37" );
	EXPECT_THAT( m_spew.Take(), HasSubstr( "BInternalAsyncSend:: WSASend returned error" ) );
	// The sum over all connections must drop back to zero, or lost connections would use up the
	// allowance that the others share.
	EXPECT_EQ( CTCPSendQueue::GetOutstandingBytesOfAll(), 0 );
}

TEST_F( TCP, APeerThatAcknowledgesNothingIsGivenUpAfterAMinute )
{
	m_server.Set( "mode=sink reading=0" );
	Connect( m_owner );
	// The option belongs to the socket, which the connection does not hand out, so it is looked up
	// by its address.
	const int hSocket = FindSocket( CNet::GetLocalAddress( m_owner.m_hConnection ) );
	int cMilliSec = 0;
	socklen_t cub = sizeof( cMilliSec );
	ASSERT_EQ( getsockopt( hSocket, IPPROTO_TCP, TCP_USER_TIMEOUT, &cMilliSec, &cub ), 0 );
	EXPECT_EQ( cMilliSec, 60'000 );

	cMilliSec = 100;
	// After the real value of 60 seconds has been checked, a tenth of a second takes its place to
	// keep the test short.
	ASSERT_EQ( setsockopt( hSocket, IPPROTO_TCP, TCP_USER_TIMEOUT, &cMilliSec, sizeof( cMilliSec ) ), 0 );
	// Data has to be outstanding for the timeout to run. As the peer reads nothing, what does not
	// fit its window stays unacknowledged.
	SendUntilRefused( m_owner, 8 );
	EXPECT_EQ( m_owner.AwaitEvents( m_net ), "disconnected 3" );
}

TEST_F( TCP, SendsOfEverySizeSurviveASlowPeerBothWays )
{
	m_server.Set( "read-size=9973" );
	Connect( m_owner );

	// The 2000 extra bytes let a message of the greatest size start at any i up to 1999 and still
	// have its full length.
	const std::string strPool = RandomBytes( k_cubMaxExpectedMsgDataSize + 2000 );
	std::vector< std::string > vecSent;
	for ( size_t i = 0; i < 2000; i++ )
	{
		// Messages 5, 705 and 1405 have the greatest size. Of the others every tenth may reach
		// 70,000 bytes and the rest 300: i = 3 gives 1 + 23757 % 300 = 58, and i = 10 gives 1 +
		// 79190 % 70000 = 9191. The leading 1 keeps a message from being empty, which would stall
		// the stream.
		size_t cub = i % 700 == 5 ? k_cubMaxExpectedMsgDataSize : 1 + i * 7919 % ( i % 10 ? 300 : 70'000 );
		vecSent.push_back( strPool.substr( i, cub ) );
		ASSERT_TRUE( m_owner.BSend( vecSent.back() ) );
		// Fifteen of sixteen sends happen without a frame between them, so that messages pile up
		// in the queue while echoes wait to be read.
		if ( i % 16 == 0 )
			m_net.RunFrame();
	}
	ASSERT_TRUE( m_owner.BAwaitMessages( m_net, vecSent.size() ) );
	EXPECT_TRUE( m_owner.m_vecMessages == vecSent );

	// One byte too many fails this send alone. Nothing of it may reach the wire, and the
	// connection stays usable.
	EXPECT_FALSE( m_owner.BSend( std::string_view( strPool ).substr( 0, k_cubMaxExpectedMsgDataSize + 1 ) ) );
	EXPECT_THAT( m_spew.Take(), HasSubstr( "data size of 6291457 bytes exceeds max of 6291456, failing send" ) );
	EXPECT_TRUE( CNet::BIsConnected( m_owner.m_hConnection ) );
}

TEST_F( TCP, OrderlyDisconnectFlushesWhatAStalledPeerHadNotTaken )
{
	m_server.Set( "framed=0 mode=record reading=0" );
	Connect( m_owner, k_uNetFlagRawStream );
	EXPECT_FALSE( CNet::BIsSendBlocked( m_owner.m_hConnection ) );

	// The empty piece adds no bytes to a raw stream, but its send must succeed and must not hold
	// up the pieces behind it.
	std::vector< std::string > vecSent = { m_strMiB, "", "short", RandomBytes( 3 * m_strMiB.size(), 2 ), "last" };
	for ( const std::string &strPiece : vecSent )
		EXPECT_TRUE( m_owner.BSend( strPiece ) );
	CNet::AsyncDisconnect( m_owner.m_hConnection );
	ASSERT_TRUE( m_net.BRunUntil( [&] { return !CNet::BIsConnected( m_owner.m_hConnection ); } ) );
	// To the owner the connection is over, yet its data is still queued. The disconnected event
	// comes only when the queue has drained.
	EXPECT_TRUE( CNet::BIsSendBlocked( m_owner.m_hConnection ) && CNet::BHasQueuedSends( m_owner.m_hConnection ) );

	// The main loop sleeps while it waits for the peer.
	int cFramesBefore = m_net.GetFrameCount();
	m_net.RunFor( 200ms );
	// Fewer than 50 frames in 200 ms means that the loop is not kept awake by a socket that cannot
	// be written.
	EXPECT_LT( m_net.GetFrameCount() - cFramesBefore, 50 );

	m_server.Set( "reading=1" );
	EXPECT_EQ( m_owner.AwaitEvents( m_net ), "disconnected 38" );
	// The digest covers every byte in order, so a lost, doubled or swapped piece would change it.
	EXPECT_EQ( m_server.Ask( "stream-digest" ), SHA256Of( Joined( vecSent ) ) );
	EXPECT_EQ( CTCPSendQueue::GetOutstandingBytesOfAll(), 0 );
}

TEST_F( TCP, OrderlyDisconnectAlsoFlushesWhatTheFilterHoldsBack )
{
	CStandIn server( "cm_tcp", { "encrypted=1", "mode=record", "window=16384" } );
	ExecConVarConfigFile( server.Path( "tavok_dev.cfg" ).c_str() );
	CClientKeyMgr keyMgr;
	m_owner.Connect( k_EConnectionTypeTCP, AddressOf( server ), k_uNetFlagEncrypt, &keyMgr );
	ASSERT_EQ( m_owner.AwaitEvents( m_net ), "connected" );

	server.Set( "reading=0" );
	ASSERT_EQ( SendUntilRefused( m_owner, 6 ), 6u );
	ASSERT_TRUE( m_owner.BSend( "last" ) );
	CNet::AsyncDisconnect( m_owner.m_hConnection );
	ASSERT_TRUE( m_net.BRunUntil( [&] { return !CNet::BIsConnected( m_owner.m_hConnection ); } ) );
	// More than 6 MiB were accepted, but less than 2 MiB of them are in the send queue. The rest
	// waits in front of it, so a flush that watched the queue alone would end too early.
	EXPECT_LT( CTCPSendQueue::GetOutstandingBytesOfAll(), int64( 2 * m_strMiB.size() ) );

	server.Set( "reading=1" );
	EXPECT_EQ( m_owner.AwaitEvents( m_net ), "disconnected 38" );
	// Six messages of a MiB and the last one.
	EXPECT_EQ( server.Get( "messages" ), 7 );
	EXPECT_EQ( server.AskBytes( "message -1" ), "last" );
}

TEST_F( TCP, BacklogCostsOnlyThoseFarOrLongBehind )
{
	m_server.Set( "mode=sink reading=0" );
	CRecordingOwner slightlyBehind, upToDate, farBehind;
	for ( CRecordingOwner *pOwner : { &m_owner, &slightlyBehind, &upToDate, &farBehind } )
		Connect( *pOwner );

	// Far beyond one connection's allowance, but all together stay within theirs.
	ASSERT_EQ( SendUntilRefused( m_owner, 80 ), 80u );
	ASSERT_EQ( SendUntilRefused( slightlyBehind, 4 ), 4u );
	// The refusal depends on both sums. m_owner took 80 MiB while the total was within its limit;
	// now that it is exceeded, a single connection is cut off at 12 to 16 MiB.
	EXPECT_THAT( SendUntilRefused( farBehind, 30 ), testing::AllOf( testing::Ge( 12u ), testing::Le( 16u ) ) );
	// A small message must not slip in after a refused one, or the peer would see a stream with a
	// piece missing.
	EXPECT_FALSE( farBehind.BSend( "behind a gap" ) );
	EXPECT_EQ( farBehind.AwaitEvents( m_net ), "disconnected 25" );
	EXPECT_THAT( m_spew.Take(), HasSubstr( "seconds, self-destructing.\n" ) );

	// Three more that are within their allowance bring the sum past the limit again.
	CRecordingOwner rgOthers[3];
	for ( CRecordingOwner &other : rgOthers )
	{
		Connect( other );
		// With 80 and 4 MiB already queued, these 24 bring it to 108 MiB, though each of the three
		// stays below the 12 MiB at which farBehind could be refused.
		ASSERT_EQ( SendUntilRefused( other, 8 ), 8u );
	}

	// Moves the clocks 6 seconds ahead at their normal rate. Being behind by little is then no
	// longer excused, because it has lasted too long.
	Plat_MoveClocks( 1, 6 );
	m_net.RunFrame();
	EXPECT_TRUE( upToDate.BSend( "fine" ) );
	EXPECT_FALSE( slightlyBehind.BSend( "for too long" ) );
	EXPECT_EQ( slightlyBehind.AwaitEvents( m_net ), "disconnected 25" );
	// m_owner has by far the most queued but sends nothing in this part, and it hears of no end.
	// upToDate has nothing queued, so the total does not count against it.
	EXPECT_FALSE( m_owner.BHasEvents() || upToDate.BHasEvents() );
}

TEST_F( TCP, RawBytesThatAnOwnerKeepsOutliveTheNextRead )
{
	struct CKeeper : CRecordingOwner
	{
		void RecvPkt( CNetPacket *pPacket ) override
		{
			// The packet is only lent for the call. This reference makes it the keeper's too, and
			// the loop at the end of the test releases it.
			pPacket->AddRef();
			m_vecPackets.push_back( pPacket );
			CRecordingOwner::RecvPkt( pPacket );
		}
		std::vector< CNetPacket * > m_vecPackets;
	} keeper;

	Connect( keeper, k_uNetFlagRawStream );
	ServerWrites( { "first", "other" } );
	ASSERT_TRUE( keeper.BAwaitMessages( m_net, 2 ) );
	// Both pieces have five bytes, so a read buffer that was used again would show "other" here.
	EXPECT_EQ( AsString( keeper.m_vecPackets[0]->PubData(), keeper.m_vecPackets[0]->CubData() ), "first" );

	int cLive = CNetPacket::GetLivePacketCount();
	for ( CNetPacket *pPacket : keeper.m_vecPackets )
		pPacket->Release();
	// The keeper held the last references, so two packets must go. The count is awaited, as it
	// need not fall within Release itself.
	EXPECT_TRUE( m_net.BRunUntil( [&] { return CNetPacket::GetLivePacketCount() <= cLive - 2; } ) );
}

TEST_F( TCP, SocketsEndTheMainLoopsWait )
{
	Connect( m_owner );
	// A loop that the sockets did not wake would now sleep for up to an hour. Each round trip of a
	// MiB needs many wakeups, for writing as well as for reading.
	m_net.SetLongestWait( 1h );
	auto start = std::chrono::steady_clock::now();
	for ( size_t cSent = 1; cSent <= 3; cSent++ )
	{
		m_owner.BSend( m_strMiB );
		ASSERT_TRUE( m_owner.BAwaitMessages( m_net, cSent ) );
	}
	EXPECT_LT( std::chrono::steady_clock::now() - start, 50s );
}

TEST_F( TCP, UrgentDataEndsTheConnection )
{
	int hPeer = ConnectToBareSocket();
	ASSERT_EQ( send( hPeer, "!", 1, MSG_OOB ), 1 );
	// 11 is also what a bad header gives: urgent data counts as a breach of the protocol and is
	// not skipped.
	EXPECT_EQ( m_owner.AwaitEvents( m_net ), "disconnected 11" );
	CloseSocketIfValid( hPeer );
}

TEST_F( TCP, AcceptedSocketIsReadyAtOnceAndFoundByItsLocalAddress )
{
	struct CAcceptor : CRecordingOwner
	{
		void OnTransportReady( HConnection, const netadr_t *, const netadr_t *pAdrLocal ) override { m_adrLocal = *pAdrLocal; }
		netadr_t m_adrLocal;
	} acceptor;

	int hAccepted = ConnectToBareSocket();
	ASSERT_NE( hAccepted, INVALID_SOCKET );
	// What the client calls its remote address is the accepted socket's local one, and the
	// acceptor must report just that.
	const netadr_t adrListen = CNet::GetRemoteAddress( m_owner.m_hConnection );

	// The handle has to exist before Create, which takes it among the parameters. The client's
	// local address is passed on as that of the peer.
	acceptor.m_hConnection = CNet::AllocateConnectionHandle( k_EConnectionTypeTCP );
	CTCPConnection::Create(
		{ acceptor.m_hConnection, k_EConnectionModeServer, &acceptor, k_uNetFlagNoIOCP, NULL, CTavok3StreamParser::Instance() } )
		->InitFromAcceptedSocket( hAccepted, CNet::GetLocalAddress( m_owner.m_hConnection ) );
	// No frame has run since the call, so OnTransportReady must have come from inside
	// InitFromAcceptedSocket.
	EXPECT_EQ( acceptor.m_adrLocal, adrListen );
	m_owner.BSend( "hello" );
	ASSERT_TRUE( acceptor.BAwaitMessages( m_net, 1 ) );

	CTCPConnection::DumpConnections();
	// Both ends live in this process, hence two connections.
	EXPECT_THAT( m_spew.Take(), testing::ContainsRegex( "Mode: 2.  State: 2.*2 total TCP connections exist" ) );
	// Only the acceptor has adrListen as its local address. The client's end survives the call and
	// learns of it as a close by its peer.
	CTCPConnection::DestroyAllForOwner( adrListen );
	EXPECT_FALSE( CNet::BIsValidConnection( acceptor.m_hConnection ) );
	EXPECT_EQ( m_owner.AwaitEvents( m_net ), "disconnected 38" );
}
