#include "common/jobs/workthreadpool.h"
#include "common/log/logger.h"
#include "common/net/net_misc.h"
#include "common/net/netconnection.h"
#include "common/net/netfilter.encryption.h"
#include "common/net/udpstats.h"
#include "core1/filedescriptor.h"
#include "tests/common/net/blockingitem.h"
#include "tests/common/net/encryptedchannel.h"
#include "tests/support/bytes.h"
#include "tests/support/matchers.h"
#include "tests/support/packets.h"
#include "tests/support/spewcapture.h"

using namespace std::chrono_literals;
using testing::HasSubstr;

namespace
{
// Connects up to the point where the session key is to be made, and keeps the pool from making it.
void HoldUpKeyWork( EncryptedChannel_t &channel, CRecordingOwner &owner, CWorkItemBlock *pBlock )
{
	// The block has to leave the queue, and so occupy a worker, before the connection starts.
	// Otherwise the key work could be taken first and be done before the caller has set its scene.
	CWorkThreadPool &pool = *CNet::GetWorkThreadPool();
	ASSERT_TRUE( pool.AddWorkItem( pBlock ) );
	ASSERT_TRUE( channel.m_net.BRunUntil( [&] { return pool.GetWorkItemsToProcessCount() == 0; } ) );

	// A count of 1 now means that the key work is queued behind the running block. It stays there
	// until the caller unblocks pBlock.
	channel.StartConnect( owner );
	ASSERT_TRUE( channel.m_net.BRunUntil( [&] { return pool.GetWorkItemsToProcessCount() == 1; } ) );
}

// The packet is written as an expression, which PacketFromPython turns into bytes and
// CStandIn::Data into an argument of the command.
void SendClear( EncryptedChannel_t &channel, const char *pchPacket )
{
	channel.m_server.Ask( "send-clear " + CStandIn::Data( PacketFromPython( pchPacket ) ) );
}

constexpr const char *k_pchRequest = "plain( 1303, u32( 1 ) + u32( 1 ) )";
}  // namespace

TEST( NetFilterHandshake, AnswersBothVersionsWithAFreshKey )
{
	EncryptedChannel_t channel;
	std::string strKeyBefore( k_nSymmetricKeyLen, '\0' );
	for ( const char *pchVersion : { "version=0", "version=1" } )
	{
		channel.m_server.Set( pchVersion );
		CRecordingOwner owner;
		ASSERT_EQ( channel.Connect( owner ), "connected" );
		EXPECT_TRUE( CNet::BIsConnected( owner.m_hConnection ) );
		EXPECT_EQ( channel.m_server.AskBytes( "response" ).size(), 164u );

		const std::string strKey = channel.m_server.AskBytes( "session-key" );
		// std::exchange stores the new key and returns the one before it, so the second round
		// compares its key with that of the first.
		EXPECT_NE( strKey, std::exchange( strKeyBefore, strKey ) );
	}
	EXPECT_EQ( channel.m_server.Get( "violations" ), 0 );
}

TEST( NetFilterHandshake, AttacksEndInOneFailureAndAClosedConnection )
{
	// Also expected for a second request and for a short result: in those rows, too, message 1305
	// is the one that is refused.
	constexpr const char *k_pchEarlyResult = "invalid message (msg type/1st 4 bytes 1305) from during encryption handshake";
	constexpr const char *k_pchInvalidRequest = "invalid message (msg type/1st 4 bytes 1303)";
	// Each row is applied on top of the normal settings. Version 4294967295 has all 32 bits set:
	// read as a signed number it would be -1 and pass as older than 1, so the row demands an
	// unsigned comparison.
	const struct
	{
		const char *m_pchSettings;
		EResult m_eResult;
		// Rows without a report leave this empty, which HasSubstr finds in any output, so they
		// check the result alone.
		const char *m_pchReport = "";
		// Sent by the test once the server has the connection. It is for the silent row, where the
		// server sends no request of its own.
		const char *m_pchPacket = NULL;
	} k_rgAttacks[] = {
		{ "handshake=result-first", k_EResultInvalidState, k_pchEarlyResult },
		{ "handshake=result-early", k_EResultInvalidState, k_pchEarlyResult },
		{ "handshake=second-request", k_EResultInvalidState, k_pchEarlyResult },
		{ "handshake=short-request", k_EResultInvalidState, k_pchInvalidRequest },
		{ "handshake=short-result", k_EResultInvalidState, k_pchEarlyResult },
		{ "handshake=wrong-message", k_EResultInvalidState, "invalid message (msg type/1st 4 bytes 1304)" },
		{ "handshake=silent", k_EResultInvalidState, k_pchInvalidRequest, "proto( 1303, bytes( 12 ) + u32( 1 ) + u32( 1 ) )" },
		{ "handshake=close", k_EResultRemoteDisconnect },
		{ "version=2", k_EResultInvalidProtocol, "host has newer protocol version (2) than ours (1), can't connect" },
		{ "version=4294967295", k_EResultInvalidProtocol, "newer protocol version" },
		{ "universe=0", k_EResultEncryptionFailure, "Failed to get public key for universe Invalid," },
		{ "universe=2", k_EResultEncryptionFailure, "Failed to get public key for universe Beta," },
		{ "universe=5", k_EResultEncryptionFailure, "Failed to get public key for universe Unknown," },
		{ "universe=4294967295", k_EResultEncryptionFailure, "Failed to get public key for universe Unknown," },
		{ "result=2", k_EResultHandshakeFailed },
		{ "handshake=result-first result=2", k_EResultHandshakeFailed },
	};

	EncryptedChannel_t channel;
	channel.m_net.SetLongestWait( 2ms );
	CSpewCapture spew;
	int cConnections = 0;
	for ( const auto &attack : k_rgAttacks )
	{
		SCOPED_TRACE( attack.m_pchSettings );
		// One server serves all rows and keeps its settings, so those of the previous row have to
		// be undone first.
		channel.m_server.Set( "handshake=normal version=1 universe=1 result=1" );
		channel.m_server.Set( attack.m_pchSettings );
		CRecordingOwner owner;
		channel.StartConnect( owner );
		// The server counts connections over all rows, hence the running total. Waiting for it
		// also makes sure that there is a connection to send the packet on.
		ASSERT_TRUE( channel.BAwaitCounter( "connections", ++cConnections ) );
		if ( attack.m_pchPacket )
			SendClear( channel, attack.m_pchPacket );

		const CNetConnection *pConnection = CNet::GetNetConnection( owner.m_hConnection );
		ASSERT_TRUE(
			channel.m_net.BRunUntil( [&] { return pConnection->GetConnectionState() == k_EConnectionStateUnconnected; } ) );
		// A few more milliseconds give a second event the time to show up. The comparison below is
		// with the whole record, so a repeated failure would not match.
		channel.m_net.RunFor( 5ms );
		EXPECT_EQ( owner.TakeEvents(), "failed " + std::to_string( attack.m_eResult ) );
		EXPECT_EQ( owner.m_cMessages, 0u );
		EXPECT_FALSE( owner.BSend( "password" ) );
		EXPECT_THAT( spew.Take(), HasSubstr( attack.m_pchReport ) );
	}
	// Checked once for all rows: none of the refused sends may have reached the server as a
	// message.
	EXPECT_EQ( channel.m_server.Get( "messages" ), 0 );
}

// The first request's key must neither count as the answer to the second nor replace the agreed one later.
TEST( NetFilterHandshake, OnlyTheLatestRequestIsAnswered )
{
	EncryptedChannel_t channel( { "handshake=silent" } );
	CRecordingOwner owner;
	channel.StartConnect( owner );
	ASSERT_TRUE( channel.BAwaitCounter( "open", 1 ) );

	// Both requests go out with one command, so that the second can arrive while the key for the
	// first is still being made.
	const std::string strRequest = CStandIn::Data( PacketFromPython( k_pchRequest ) );
	channel.m_server.Ask( "send-clear " + strRequest + " " + strRequest );
	ASSERT_TRUE( channel.m_net.BRunUntil( [&] { return channel.m_server.Get( "responses" ) > 0; } ) );
	// A response has been sent, but the server has not confirmed it with message 1305 yet, so the
	// owner may not send.
	EXPECT_FALSE( owner.BSend( "too early" ) );

	SendClear( channel, "plain( 1305, u32( 1 ) )" );
	ASSERT_EQ( owner.AwaitEvents( channel.m_net ), "connected" );
	// The server sends the text back, and it comes out readable only if both ends hold the same
	// key.
	owner.BSend( "in time" );
	ASSERT_TRUE( owner.BAwaitMessages( channel.m_net, 1 ) );
	EXPECT_THAT( owner.m_vecMessages, testing::ElementsAre( "in time" ) );
	// Counted at the very end, so that a late response to the first request would be noticed as
	// well.
	EXPECT_EQ( channel.m_server.Get( "responses" ), 1 );
}

TEST( NetFilterHandshake, FailsAtTheSeventeenthRequest )
{
	EncryptedChannel_t channel( { "handshake=silent" } );
	CRecordingOwner owner;
	channel.StartConnect( owner );
	ASSERT_TRUE( channel.BAwaitCounter( "open", 1 ) );

	const std::string strSendRequest = "send-clear " + CStandIn::Data( PacketFromPython( k_pchRequest ) );
	for ( int cRequests = 1; cRequests <= 16; cRequests++ )
	{
		channel.m_server.Ask( strSendRequest );
		// Waiting for each response keeps a request from overtaking the one before it, so that
		// exactly 16 are answered before the one that must fail.
		ASSERT_TRUE( channel.BAwaitCounter( "responses", cRequests ) );
	}

	CSpewCapture spew;
	channel.m_server.Ask( strSendRequest );
	// A seventeenth response ends the wait too, so a missing limit shows up at once as a wrong
	// event.
	ASSERT_TRUE( channel.m_net.BRunUntil( [&] { return owner.BHasEvents() || channel.m_server.Get( "responses" ) > 16; } ) );
	EXPECT_EQ( owner.TakeEvents(), "failed " + std::to_string( k_EResultInvalidState ) );
}

TEST( NetFilterHandshake, EndsTwentySecondsAfterTheLastWord )
{
	CLogger::ActivateLogGroup( k_ELogGroupNetwork, 4, 4 );
	EncryptedChannel_t channel( { "handshake=silent" } );
	channel.m_net.SetLongestWait( 2ms );
	CSpewCapture spew;
	Plat_MoveClocks( 0, 0 );

	// The first round hears nothing from the server. The second gets a request after 15 seconds,
	// which must start the 20 seconds anew: measured from the start, 15 + 19.99 = 34.99 seconds
	// would be far too late.
	for ( bool bRequest : { false, true } )
	{
		const uint64 cTimeoutsBefore = g_UDPConnectionStats.m_cHandshakeTimeouts;
		CRecordingOwner owner;
		channel.StartConnect( owner );
		// The counter goes on over both rounds: 1 + false is 1, 1 + true is 2.
		ASSERT_TRUE( channel.BAwaitCounter( "connections", 1 + bRequest ) );
		channel.m_net.RunFrame();
		if ( bRequest )
		{
			Plat_MoveClocks( 0, 15 );
			SendClear( channel, k_pchRequest );
			ASSERT_TRUE( channel.BAwaitCounter( "responses", 1 ) );
		}

		Plat_MoveClocks( 0, 19.99 );
		channel.m_net.RunFrame();
		EXPECT_EQ( owner.TakeEvents(), "" );
		// 19.99 + 0.02 = 20.01 seconds, just past the limit that the previous step stayed below.
		Plat_MoveClocks( 0, 0.02 );
		channel.m_net.RunFrame();
		EXPECT_EQ( owner.TakeEvents(), "failed 16" );
		EXPECT_THAT( spew.Take(), HasSubstr( "CNetFilter: outgoing connection timed out during Encryption, closing\n" ) );
		EXPECT_EQ( g_UDPConnectionStats.m_cHandshakeTimeouts, cTimeoutsBefore + 1 );
	}

	// Once connected, the limit no longer applies: 60 seconds pass without an event.
	channel.m_server.Set( "handshake=normal" );
	CRecordingOwner owner;
	ASSERT_EQ( channel.Connect( owner ), "connected" );
	Plat_MoveClocks( 1, 60 );
	channel.m_net.RunFor( 10ms );
	EXPECT_EQ( owner.TakeEvents(), "" );
}

TEST( NetFilterHandshake, FailsWhenThePoolIsBusyForTenSeconds )
{
	auto pBlock = AdoptRef( new CWorkItemBlock );
	EncryptedChannel_t channel;
	CRecordingOwner owner;
	HoldUpKeyWork( channel, owner, pBlock );
	// The frame has to run while the key work is still held up, so that it finds 11 seconds gone
	// by. Unblocking first could let the key be finished in time.
	Plat_MoveClocks( 1, 11 );
	channel.m_net.RunFrame();
	pBlock->Unblock();

	EXPECT_EQ( owner.AwaitEvents( channel.m_net ), "failed 23" );
	EXPECT_EQ( channel.m_server.Get( "responses" ), 0 );
}

TEST( NetFilterHandshake, FailsWhenTheResponseCannotBeSent )
{
	auto pBlock = AdoptRef( new CWorkItemBlock );
	EncryptedChannel_t channel;
	CRecordingOwner owner;
	HoldUpKeyWork( channel, owner, pBlock );
	// The socket goes away after the key work was queued but before it is done, so the failure is
	// met when the finished response is to be sent.
	CNet::CloseSocket( owner.m_hConnection );
	pBlock->Unblock();

	EXPECT_EQ( owner.AwaitEvents( channel.m_net ), "failed 37" );
}

TEST( NetFilterHandshake, RefusedConnectionIsAFailureNotADisconnect )
{
	netadr_t adrOfNobody;
	// Holding the bound socket keeps the port from going to another process, which might accept
	// the connection.
	const CFileDescriptor keepsThePort( CreateBoundSocket( k_EConnectionTypeTCP, &adrOfNobody, 0, &adrOfNobody, true ) );
	CNetFixture net;
	CRecordingOwner owner;
	owner.Connect( k_EConnectionTypeTCP, adrOfNobody, k_uNetFlagEncrypt, &g_ClientKeyMgr );
	EXPECT_EQ( owner.AwaitEvents( net ), "failed 3" );
}

// Nothing listens, so the accepting side's half is tried on a connection to a peer that plays the client.
TEST( NetFilterHandshake, AcceptsOnlyASessionKeyOfTheRightSize )
{
	// Both sizes start as the room in the arrays. They are passed by pointer, so that
	// RSAGenerateKeys can replace them with the real lengths.
	ClientKey_t publicKey = { {}, sizeof( publicKey.m_rgubKey ) }, privateKey = publicKey;
	ASSERT_TRUE(
		CCrypto::RSAGenerateKeys( publicKey.m_rgubKey, &publicKey.m_cubKey, privateKey.m_rgubKey, &privateKey.m_cubKey ) );
	CStandIn peer( "cm_tcp", { "mode=record" } );
	CNetFixture net;
	CSpewCapture spew;
	CRecordingOwner owner;

	auto Offer = [&]( const std::string &strSessionKey ) {
		uint8 rgubBlock[128];
		uint32 cubBlock = sizeof( rgubBlock );
		CCrypto::RSAEncrypt(
			Bytes( strSessionKey ), strSessionKey.size(), rgubBlock, &cubBlock, publicKey.m_rgubKey, publicKey.m_cubKey );

		// The filter is added before the network runs, so it is in place when the connection is
		// established. The key is handed over only after that, because accepting it sends a reply.
		CNetConnection *pConnection = CNet::GetNetConnection( owner.Connect( k_EConnectionTypeTCP, AddressOf( peer ) ) );
		CNetFilterEncryption *pFilter = new CNetFilterEncryption;
		pConnection->AddNetFilter( pFilter );
		net.BRunUntil( [&] { return pConnection->GetConnectionState() == k_EConnectionStateConnected; } );
		pFilter->AcceptSessionKey( &privateKey, rgubBlock );
		return owner.AwaitEvents( net );
	};

	EXPECT_EQ( Offer( RandomBytes( 31 ) ), "failed 37" );
	// This assertion fails only if bRet is true and the size differs, so the report shows that the
	// length was the reason and not the decryption.
	EXPECT_THAT( spew.Take(), HasSubstr( "== cubSessionKey || !bRet" ) );

	const std::string strSessionKey = RandomBytes( k_nSymmetricKeyLen );
	ASSERT_EQ( Offer( strSessionKey ), "connected" );
	owner.BSend( "welcome" );
	// Two messages in all, the result and "welcome". As the result is message 0, the refused offer
	// has sent nothing.
	ASSERT_TRUE( net.BRunUntil( [&] { return peer.Get( "messages" ) == 2; } ) );
	EXPECT_EQ( peer.AskBytes( "message 0" ), PacketFromPython( "plain( 1305, u32( 1 ) )" ) );

	// Opening the envelope with the offered key, outside the filter, proves that this very key is
	// in use.
	const std::string strEnvelope = peer.AskBytes( "message 1" );
	uint8 rgubOpened[16];
	uint32 cubOpened = sizeof( rgubOpened );
	ASSERT_TRUE( CCrypto::SymmetricDecrypt(
		Bytes( strEnvelope ), strEnvelope.size(), rgubOpened, &cubOpened, Bytes( strSessionKey ), k_nSymmetricKeyLen ) );
	EXPECT_EQ( AsString( rgubOpened, cubOpened ), "welcome" );
}
