// The arithmetic of server records and of the pacer, and the layout of the records that games read.

#include "clientdll/matchmaking/browser/querypacer.h"
#include "clientdll/matchmaking/browser/serverinfo.h"
#include "clientdll/matchmaking/browser/serverrecords.h"
#include "public/callbacks/matchmaking.h"
#include "tests/support/recordreader.h"

#include <gtest/gtest.h>

// With three samples the outlier drops out: of 90, 10 and 20 the closest two are 10 and 20, so the
// ping is 15. When both gaps are equal, as in 10, 50, 90, the slower pair counts and gives 70.
// Only the last three samples matter, so the leading 12 has no effect. A time-out and a sample
// above 3000 both weigh 2000, hence (100 + 2000) / 2 = 1050.
TEST( ServerRecords, ThePingIsTheMeanOfTheClosestTwoOfThreeSamples )
{
	// A negative sample stands for a time-out.
	const std::pair< std::vector< int >, int > k_rgCases[] = { { { 40 }, 40 }, { { 30, 50 }, 40 }, { { 90, 10, 20 }, 15 },
		{ { 10, 50, 90 }, 70 }, { { 12, 10, 90, 20 }, 15 }, { { 40, 40 }, 39 }, { { 3000 }, 3000 }, { { 3001 }, 2000 },
		{ { -1 }, 2000 }, { { 100, -1 }, 1050 } };
	for ( const auto &[vecSamples, cmsExpected] : k_rgCases )
	{
		serverlist_serveritem_t server;
		// The extra half millisecond keeps the sample off a whole number, so that a rounding error
		// in the seconds cannot turn 40 into 39 when the value is cut to an integer.
		for ( int cmsSample : vecSamples )
			cmsSample < 0 ? server.ApplyTimeOut() : server.ApplyReply( {}, false, ( cmsSample + 0.5 ) / 1000 );
		EXPECT_EQ( server.m_cmsPing, cmsExpected ) << testing::PrintToString( vecSamples );
	}
}

// The yardstick is the service's count plus the bots. With 14 + 2 = 16 a claim of 20 is cut to 16,
// while 15 + 2 = 17 is close enough to let it stand. A full server is believed from one
// authenticated player on. With -1 nothing is corrected, and a claim below the number of bots is
// raised to it.
TEST( ServerRecords, PlayersBeyondTheServicesCountAreNotBelieved )
{
	// Players, bots, limit, authenticated players; the players shown.
	const int k_rgCases[][5] = { { 20, 2, 32, -1, 20 }, { 20, 2, 32, 15, 20 }, { 20, 2, 32, 14, 16 }, { 20, 2, 32, 0, 2 },
		{ 20, 2, 20, 1, 20 }, { 25, 2, 20, 1, 20 }, { 20, 2, 20, 0, 2 }, { 2, 5, 32, 9, 5 }, { -1, -1, -1, -1, 0 } };
	for ( auto [cPlayers, cBots, cMaxPlayers, cAuthPlayers, cExpected] : k_rgCases )
	{
		serverlist_serveritem_t server;
		// Has to be set before ApplyReply, which judges the reply's player count by it.
		server.m_nAuthPlayers = cAuthPlayers;
		server.ApplyReply(
			{ .m_cPlayers = cPlayers, .m_cMaxPlayers = cMaxPlayers, .m_cBots = cBots, .m_szVersion = "1.0/2.5", .m_tavokID = {} },
			false, 0 );
		EXPECT_EQ( server.m_cPlayers, cExpected ) << cPlayers << " with " << cAuthPlayers;
		EXPECT_EQ( server.m_nServerVersion, 25 );
	}
}

TEST( QueryPacer, TheLimitsFollowFromTheRate )
{
	// Rate, pings a minute; the largest window, the queries of a minute.
	const int k_rgCases[][4] = { { 2000, 0, 12, 500 }, { 5000, 0, 24, 1000 }, { 7500, 0, 50, 1000 }, { 7500, 600, 50, 600 },
		{ 8000, 0, 50, 1500 }, { 15000, 0, 50, 3000 }, { 25000, 0, 50, 5000 }, { 7500, 30, 50, 30 } };
	for ( auto [nRate, cPingsPerMinute, cWindow, cQueriesExpected] : k_rgCases )
	{
		CQueryPacer pacer( nRate, cPingsPerMinute );
		int cQueries = 0;
		// 3840 frames at 64 a second make exactly one minute, and also leave the window time to
		// reach its limit.
		for ( int nFrame = 0; nFrame < 3840; nFrame++ )
		{
			pacer.GrowWindow();
			for ( ; pacer.BMaySend( 100 + nFrame / 64.0 ); cQueries++ )
				pacer.CountQuery();
		}
		EXPECT_EQ( pacer.GetWindow(), cWindow ) << nRate;
		EXPECT_NEAR( cQueries, cQueriesExpected, cQueriesExpected / 60 + 2 ) << nRate;
	}

	// Within a period the bytes count: 2,500 a second allow one query in 26 ms and two in 52.
	CQueryPacer pacer( 2500, 6000 );
	// 2,500 x 0.026 makes 65 bytes a query, so the second one has to wait for 130 bytes, at 52 ms.
	// The 6000 pings a minute, one in 10 ms, are too many to be the limit here.
	ASSERT_TRUE( pacer.BMaySend( 100 ) );
	pacer.CountQuery();
	EXPECT_FALSE( pacer.BMaySend( 100.051 ) );
	EXPECT_TRUE( pacer.BMaySend( 100.052 ) );
}

TEST( MatchmakingRecords, HaveTheLayoutThatGamesExpect )
{
	constexpr CTavokID idLobby( 0x100000001 ), idUser( 0x200000002 );
	const std::string strLobby = "lobby=4294967297", strUser = "user=8589934594";
	EXPECT_EQ( ReadAsGame( LobbyEnter_t{ idLobby, 3, true, {}, k_EChatRoomEnterResponseError } ),
		strLobby + " flags=3 locked=1 response=5" );
	EXPECT_EQ( ReadAsGame( LobbyDataUpdate_t{ idLobby, idUser, true } ), strLobby + " " + strUser + " success=1" );
	EXPECT_EQ(
		ReadAsGame( LobbyChatUpdate_t{ idLobby, idUser, CTavokID( 3 ), 2 } ), strLobby + " " + strUser + " by=3 change=2" );
	EXPECT_EQ( ReadAsGame( LobbyChatMsg_t{ idLobby, idUser, k_EChatEntryTypeChatMsg, 7 } ),
		strLobby + " " + strUser + " type=1 chat=7" );
	EXPECT_EQ( ReadAsGame( LobbyGameServerSet_t{ idLobby, CTavokID( 3 ), 4, 5 } ), strLobby + " server=3 ip=4 port=5" );
	EXPECT_EQ( ReadAsGame( LobbyMatchList_t{ 3 } ), "count=3" );
	EXPECT_EQ( ReadAsGame( LobbyCreated_t{ k_EResultTimeout, idLobby } ), "result=16 " + strLobby );
	EXPECT_EQ( ReadAsGame( FriendLobbyFound_t{ idUser, idLobby, 1, 2 } ), strUser + " " + strLobby + " index=1 count=2" );

	// The numbers differ from field to field, so that a shifted or swapped field shows in the
	// text. The fields that are not set here must read as 0.
	const serveritem_t server = { .m_NetAdr = { 1, 2, 3 },
		.m_cmsPing = 4,
		.m_bHadSuccessfulResponse = true,
		.m_szGameDir = "dir",
		.m_szMap = "map",
		.m_szGameDescription = "game",
		.m_nAppID = 5,
		.m_cPlayers = 6,
		.m_cMaxPlayers = 7,
		.m_cBots = 8,
		.m_bSecure = true,
		.m_rtLastPlayed = 9,
		.m_nServerVersion = 10,
		.m_szServerName = "name",
		.m_szTags = "tags",
		.m_tavokID = idUser };
	EXPECT_EQ( ReadAsGame( "server-item", server ),
		"port=1 query=2 ip=3 ping=4 replied=1 unanswered=0 dir=dir map=map game=game app=5 players=6 limit=7 bots=8 password=0 "
		"secure=1 played=9 version=10 name=name tags=tags id=8589934594" );
}
