// The stats and achievements of a game server's players.

#include "tests/clientdll/gameserver/serverworld.h"

#include "interfaces/iclientgameserverstats.h"
#include "public/callbacks/stats.h"

using namespace std::literals;

namespace
{
constexpr CGameID k_gameID = CGameID::FromAppID( k_nApp );

// Alice plays on the server and has 7 kills. Bob is not on the server.
struct PlayerStats : CServerWorld
{
	PlayerStats()
	{
		Service( "stat 480 1 kills permission=1" );
		Service( "stat 480 2 speed type=FLOAT permission=1" );
		Service( "stat 480 3 pace type=AVGRATE windowsize=10 permission=1" );
		Service( "stat 480 4 clicks permission=0" );
		Service( "achievement 480 5 0 WINNER permission=1" );
		Service( "achievement 480 5 1 LOSER permission=1" );
		Service( "user-stat alice 480 kills 7" );
		Service( "set players=approve" );
		m_host.Utils().SetAppIDForCurrentPipe( k_nApp, false );
		LogOn();
		Join( m_idAlice );
	}

	void Join( CTavokID tavokID )
	{
		BConnect( tavokID );
		m_host.WaitFor< GSUserApproved_t >();
	}

	// Bob comes with a session ticket. Returns his client.
	CClient JoinBob()
	{
		CClient client = CClient::Local();
		client.LogOn( "bob" );
		client.Utils().SetAppIDForCurrentPipe( k_nApp, false );
		WaitUntil( [&] { return client.User().BGameConnectTokensAvailable(); } );
		const std::string strTicket = TicketOf( client.User() );
		EXPECT_EQ( m_server.BeginAuthSession( DATA( strTicket ), m_idBob ), k_EBeginAuthSessionResultOK );
		EXPECT_EQ( m_host.WaitForBytes( 143 ), Wire( m_idBob, 0 ) );
		return client;
	}

	// Alice's kills are stored, and the line breaks before a reply comes. The script says what becomes of the store.
	void StoreAsTheLineBreaks( int32 cKills, const std::string &strScript )
	{
		Advance( 301 );  // stores are five minutes apart
		m_host.TakeCallbackIDs();
		m_stats.SetUserStat( m_idAlice, k_gameID, "kills", cKills );
		Service( "mute ClientStoreUserStatsResponse" );
		Service( "once ClientStoreUserStats2 " + strScript );
		m_stats.StoreUserStats( m_idAlice, k_gameID );
		m_host.WaitFor< TavokServersDisconnected_t >();
		Service( "unmute ClientStoreUserStatsResponse" );
	}

	EResult Fetch( CTavokID tavokID )
	{
		return m_host.WaitForResult< GameServerStatsFetched_t >( m_stats.RequestUserStats( tavokID, k_gameID ) ).m_eResult;
	}

	EResult Store( CTavokID tavokID )
	{
		return m_host.WaitForResult< GameServerStatsCommitted_t >( m_stats.StoreUserStats( tavokID, k_gameID ) ).m_eResult;
	}

	// -1 if the player's stats are not loaded.
	int32 Kills( CTavokID tavokID )
	{
		int32 cKills = 0;
		return m_stats.GetUserStat( tavokID, k_gameID, "kills", &cKills ) ? cKills : -1;
	}

	const CTavokID m_idAlice{ std::stoull( Service( "account alice" ) ) };
	const CTavokID m_idBob{ std::stoull( Service( "account bob" ) ) };
	IClientGameServerStats &m_stats = m_host.Get( &IClientEngine::GetIClientGameServerStats );
};
}  // namespace

TEST_F( PlayerStats, TheServerChangesWhatTheSchemaGivesItOfThoseWhoPlayOnIt )
{
	Service( "unlock alice 480 LOSER" );
	ASSERT_EQ( Fetch( m_idAlice ), k_EResultOK );
	EXPECT_EQ( Kills( m_idAlice ), 7 );
	EXPECT_TRUE( m_stats.SetUserStat( m_idAlice, k_gameID, "kills", 9 ) );
	EXPECT_TRUE( m_stats.SetUserStat( m_idAlice, k_gameID, "speed", 2.5f ) );
	EXPECT_TRUE( m_stats.UpdateUserAvgRateStat( m_idAlice, k_gameID, "pace", 40, 10 ) );
	EXPECT_TRUE( m_stats.SetUserAchievement( m_idAlice, k_gameID, "WINNER" ) );
	EXPECT_TRUE( m_stats.ClearUserAchievement( m_idAlice, k_gameID, "LOSER" ) );
	EXPECT_FALSE( m_stats.SetUserStat( m_idAlice, k_gameID, "clicks", 1 ) );

	float flSpeed = 0;
	bool bAchieved = false;
	RTime32 rtUnlocked = 0;
	EXPECT_TRUE( m_stats.GetUserStat( m_idAlice, k_gameID, "speed", &flSpeed ) && flSpeed == 2.5f );
	EXPECT_TRUE( m_stats.GetUserAchievement( m_idAlice, k_gameID, "WINNER", &bAchieved, &rtUnlocked ) && bAchieved );
	EXPECT_EQ( Store( m_idAlice ), k_EResultOK );
	EXPECT_EQ( Service( "user-stat alice 480 kills" ), "9" );
	EXPECT_EQ( std::stof( Service( "user-stat alice 480 pace" ) ), 4.0f );
	EXPECT_EQ( Service( "unlocked alice 480" ), "WINNER" );

	ASSERT_EQ( Fetch( m_idBob ), k_EResultOK );
	EXPECT_FALSE( m_stats.SetUserStat( m_idBob, k_gameID, "kills", 1 ) );
	EXPECT_EQ( Store( m_idBob ), k_EResultAccessDenied );
}

TEST_F( PlayerStats, ChangesAreStoredWhenAPlayerLeavesByEitherCall )
{
	const CClient bob = JoinBob();
	for ( CTavokID tavokID : { m_idAlice, m_idBob } )
	{
		Fetch( tavokID );
		EXPECT_TRUE( m_stats.SetUserStat( tavokID, k_gameID, "kills", 12 ) );
	}
	m_server.SendUserDisconnect( m_idAlice );
	m_server.EndAuthSession( m_idBob );
	WaitForService( "user-stat alice 480 kills", "12" );
	WaitForService( "user-stat bob 480 kills", "12" );
}

// The server stores now and then, and most of these stores are held back. Then the players' clients end before the game does.
TEST_F( PlayerStats, WhatTheServerHasAcceptedIsStoredBeforeAPlayerIsDenied )
{
	const CTavokID idCarol = Player( 7 );
	CClient bob = JoinBob();
	Join( idCarol );
	for ( CTavokID tavokID : { m_idAlice, m_idBob, idCarol } )
	{
		Fetch( tavokID );
		for ( int32 cKills : { 1995, 2100, 2228 } )
		{
			EXPECT_TRUE( m_stats.SetUserStat( tavokID, k_gameID, "kills", cKills ) );
			EXPECT_EQ( Store( tavokID ), k_EResultOK );
		}
		EXPECT_EQ( Service( "user-stat " + Decimal( tavokID ) + " 480 kills" ), "1995" );
	}

	Service( "user-stat bob 480 clicks 50" );  // the last that his client has stored
	bob.LogOff();
	WaitForService( "user-stat bob 480 kills", "2228" );
	Service( "@server send GSDeny 1=u64:" + Decimal( idCarol ) + " 2=3" );
	WaitForService( "user-stat " + Decimal( idCarol ) + " 480 kills", "2228" );

	// The game answers a kick in its next frame, and the service then takes the player for gone.
	Service( "forget" );
	Service( "server-kick alice 3" );
	m_host.WaitFor< GSUserKicked_t >();
	WaitForFrame();
	m_server.SendUserDisconnect( m_idAlice );
	WaitForMessages( "GSDisconnectNotice" );
	EXPECT_THAT( Service( "log" ), testing::ContainsRegex( "5466 .*901" ) ) << "the store comes before the notice";
	EXPECT_EQ( Service( "user-stat alice 480 kills" ), "2228" );

	m_server.SendUserDisconnect( idCarol );
	m_server.EndAuthSession( m_idBob );
	Settle( "@server" );
	EXPECT_EQ( Service( "count ClientStoreUserStats2" ), "1" ) << "what is stored is not sent again";
}

TEST_F( PlayerStats, TheLimitUnloadsOnlyAPlayerWithoutUnsentChanges )
{
	m_stats.SetMaxStatsLoaded( 1 );
	Fetch( m_idAlice );
	m_stats.SetUserStat( m_idAlice, k_gameID, "kills", 9 );
	Fetch( m_idBob );
	Fetch( Player( 7 ) );
	EXPECT_THAT( m_host.TakeAllBytes( UserStatsEvicted_t::k_iCallback ), ElementsAre( Wire( m_idBob ) ) );
	EXPECT_EQ( Kills( m_idBob ), -1 );

	m_server.SendUserDisconnect( m_idAlice );
	WaitForService( "user-stat alice 480 kills", "9" );
}

// The line breaks for a moment, and Alice's own client stores meanwhile. The server hears nothing of that, and counts on.
TEST_F( PlayerStats, AStoreThatIsOutOfDateIsMergedAndSentAgain )
{
	auto StoreKills = [&]( int32 cKills ) {
		EXPECT_TRUE( m_stats.SetUserStat( m_idAlice, k_gameID, "kills", cKills ) );
		return Store( m_idAlice );
	};
	Fetch( m_idAlice );
	EXPECT_EQ( StoreKills( 9 ), k_EResultOK );
	Service( "drop" );
	m_host.WaitFor< TavokServersDisconnected_t >();
	Service( "user-stat alice 480 clicks 50" );
	LogOn();
	for ( int32 cKills : { 14, 17, 20 } )  // the first two are held back, and the third is out of date
	{
		Advance( 101 );
		EXPECT_EQ( StoreKills( cKills ), k_EResultOK );
	}
	WaitForService( "user-stat alice 480 kills", "20" );
	EXPECT_EQ( Service( "user-stat alice 480 clicks" ), "50" );
	EXPECT_EQ( Kills( m_idAlice ), 20 );

	// Another server has changed the same number.
	Advance( 301 );
	Service( "user-stat alice 480 kills 110" );
	EXPECT_EQ( StoreKills( 25 ), k_EResultOK );
	WaitUntil( [&] { return Kills( m_idAlice ) == 110; } );
	Settle();
	EXPECT_EQ( Service( "user-stat alice 480 kills" ), "110" );
}

// Alice's own client stores at the same time, so the server's store is out of date.
TEST_F( PlayerStats, ChangesOfAPlayerWhoHasLeftSurviveNewerValues )
{
	Fetch( m_idAlice );
	m_stats.SetUserStat( m_idAlice, k_gameID, "kills", 9 );
	m_stats.SetUserAchievement( m_idAlice, k_gameID, "WINNER" );
	Service( "user-stat alice 480 clicks 50" );
	Service( "unlock alice 480 LOSER" );
	m_server.SendUserDisconnect( m_idAlice );
	WaitForService( "user-stat alice 480 kills", "9" );
	EXPECT_EQ( Service( "user-stat alice 480 clicks" ), "50" );
	EXPECT_EQ( Service( "unlocked alice 480" ), "LOSER WINNER" );
	EXPECT_EQ( Kills( m_idAlice ), 9 );

	// She leaves while a store that the game has asked for is on its way.
	Join( m_idAlice );
	m_stats.SetUserStat( m_idAlice, k_gameID, "kills", 10 );
	Service( "user-stat alice 480 clicks 60" );
	Service( "forget" );
	Service( "once ClientStoreUserStats2 hold; usual" );
	Advance( 301 );  // stores are five minutes apart
	m_stats.StoreUserStats( m_idAlice, k_gameID );
	WaitForMessages( "ClientStoreUserStats2" );
	m_server.SendUserDisconnect( m_idAlice );
	Service( "release ClientStoreUserStats2" );
	WaitForService( "user-stat alice 480 kills", "10" );

	// A notice has brought the newer values before the service refuses the store.
	Join( m_idAlice );
	m_stats.SetUserStat( m_idAlice, k_gameID, "kills", 11 );
	Service( "forget" );
	Service( "once ClientStoreUserStats2 hold; usual" );
	m_server.SendUserDisconnect( m_idAlice );
	WaitForMessages( "ClientStoreUserStats2" );
	Service( "user-stat alice 480 clicks 70 push=1" );
	Settle();
	Service( "release ClientStoreUserStats2" );
	WaitForService( "user-stat alice 480 kills", "11" );
}

// The second store joins the first, and reports success. Then Alice's own client stores before it is sent.
TEST_F( PlayerStats, ChangesWhoseStoreHasReportedSuccessSurviveNewerValues )
{
	Fetch( m_idAlice );
	Service( "once ClientStoreUserStats2 hold; usual" );
	Service( "once ClientStoreUserStats2 hold; usual" );
	m_stats.SetUserStat( m_idAlice, k_gameID, "kills", 9 );
	m_stats.StoreUserStats( m_idAlice, k_gameID );
	WaitForMessages( "ClientStoreUserStats2" );
	m_stats.SetUserStat( m_idAlice, k_gameID, "kills", 10 );
	EXPECT_EQ( Store( m_idAlice ), k_EResultOK );
	Service( "release ClientStoreUserStats2" );
	WaitForMessages( "ClientStoreUserStats2", 2 );
	Service( "user-stat alice 480 clicks 50" );
	Service( "release ClientStoreUserStats2" );
	WaitForService( "user-stat alice 480 kills", "10" );

	// A store that is held back has reported success too. Then the game requests the stats again, and the line breaks.
	Settle();
	m_stats.SetUserStat( m_idAlice, k_gameID, "kills", 11 );
	EXPECT_EQ( Store( m_idAlice ), k_EResultOK );
	Service( "user-stat alice 480 clicks 60" );
	Advance( 11 );  // the service's last reply is reused for ten seconds
	EXPECT_EQ( Fetch( m_idAlice ), k_EResultOK );
	EXPECT_EQ( Kills( m_idAlice ), 11 );
	Settle();
	EXPECT_EQ( Service( "user-stat alice 480 kills" ), "10" ) << "a request does not lift the five minutes between stores";

	m_host.TakeCallbackIDs();
	Service( "drop" );
	m_host.WaitFor< TavokServersDisconnected_t >();
	Service( "user-stat alice 480 clicks 70" );
	m_server.LogOnAnonymous();
	WaitForService( "user-stat alice 480 kills", "11" );
	EXPECT_EQ( Service( "user-stat alice 480 clicks" ), "70" );

	// This time the store is held back while another, for an achievement, is on its way.
	Settle();
	Service( "forget" );
	Service( "once ClientStoreUserStats2 hold; usual" );
	m_stats.SetUserAchievement( m_idAlice, k_gameID, "WINNER" );
	m_stats.StoreUserStats( m_idAlice, k_gameID );
	WaitForMessages( "ClientStoreUserStats2" );
	m_stats.SetUserStat( m_idAlice, k_gameID, "kills", 12 );
	EXPECT_EQ( Store( m_idAlice ), k_EResultOK );
	Service( "release ClientStoreUserStats2" );
	WaitForService( "unlocked alice 480", "WINNER" );
	Settle();
	Service( "user-stat alice 480 clicks 80" );
	Advance( 11 );
	EXPECT_EQ( Fetch( m_idAlice ), k_EResultOK );
	EXPECT_EQ( Kills( m_idAlice ), 12 );
}

// The server knows the game's schema from Alice. The line breaks just as it asks for the stats of a player who has joined.
TEST_F( PlayerStats, ARequestThatDoesNotReachTheServiceFailsForAPlayerWithoutValues )
{
	Fetch( m_idAlice );
	const CTavokID idCarol = Player( 7 );
	Join( idCarol );
	m_host.TakeCallbackIDs();
	Service( "once ClientGetUserStats drop" );
	const TavokAPICall_t hCall = m_stats.RequestUserStats( idCarol, k_gameID );
	m_host.WaitFor< TavokServersDisconnected_t >();
	m_server.LogOnAnonymous();
	AdvanceUntil( [&] { return m_host.BHasCallback( GameServerStatsFetched_t::k_iCallback ); }, 200, 10 );
	EXPECT_EQ( m_host.WaitForResult< GameServerStatsFetched_t >( hCall ).m_eResult, k_EResultTimeout );

	EXPECT_EQ( Fetch( idCarol ), k_EResultOK );
	EXPECT_TRUE( m_stats.SetUserStat( idCarol, k_gameID, "kills", 1 ) );
}

TEST_F( PlayerStats, AnOutdatedStoreIsNotRepeatedWithoutNewerValues )
{
	Fetch( m_idAlice );
	m_stats.SetUserStat( m_idAlice, k_gameID, "kills", 9 );
	Service( "user-stat alice 480 clicks 50" );
	Service( "forget" );
	Service( "on ClientGetUserStats reply ClientGetUserStatsResponse 2=20" );
	m_server.SendUserDisconnect( m_idAlice );
	WaitForMessages( "ClientGetUserStats" );
	for ( int i = 0; i < 5; i++ )
		Settle();
	EXPECT_EQ( Service( "count ClientStoreUserStats2" ) + " " + Service( "count ClientGetUserStats" ), "1 1" );
}

TEST_F( PlayerStats, ChangesOfAPlayerWhoLeavesDuringAnOutageAreStoredAfterIt )
{
	Fetch( m_idAlice );
	m_stats.SetUserStat( m_idAlice, k_gameID, "kills", 9 );
	Service( "set tcp=refuse udp=swallow" );
	Service( "drop" );
	m_host.WaitFor< TavokServersDisconnected_t >();
	m_server.SendUserDisconnect( m_idAlice );
	Advance( 15 );  // the store has given up
	Service( "set tcp=open udp=open" );
	m_server.LogOnAnonymous();
	WaitForService( "user-stat alice 480 kills", "9" );

	// This time the link breaks just after the store was sent, and is back before the store gives up.
	Join( m_idAlice );
	m_stats.SetUserStat( m_idAlice, k_gameID, "kills", 10 );
	Service( "once ClientStoreUserStats2 drop" );
	m_host.TakeCallbackIDs();
	m_server.SendUserDisconnect( m_idAlice );
	m_host.WaitFor< TavokServersDisconnected_t >();
	m_server.LogOnAnonymous();
	WaitForService( "user-stat alice 480 kills", "10" );
}

TEST_F( PlayerStats, AfterAnOutageANumberHoldsOnlyIfTheServiceHasOneThatItWasCountedFrom )
{
	Fetch( m_idAlice );

	// The server's store comes first, and its reply is lost. Then Alice's own client stores, and the server counts on.
	StoreAsTheLineBreaks( 9, "usual; drop" );
	Service( "user-stat alice 480 clicks 50" );
	m_stats.SetUserStat( m_idAlice, k_gameID, "kills", 15 );
	m_server.LogOnAnonymous();
	WaitForService( "user-stat alice 480 kills", "15" );
	EXPECT_EQ( Service( "user-stat alice 480 clicks" ), "50" );

	// Her own client comes first, and the server's store is lost.
	StoreAsTheLineBreaks( 20, "drop" );
	Service( "user-stat alice 480 clicks 60" );
	m_server.LogOnAnonymous();
	WaitForService( "user-stat alice 480 kills", "20" );
	EXPECT_EQ( Service( "user-stat alice 480 clicks" ), "60" );

	// She has gone on at another server.
	StoreAsTheLineBreaks( 25, "drop" );
	Service( "user-stat alice 480 kills 110" );
	m_server.LogOnAnonymous();
	WaitUntil( [&] { return Kills( m_idAlice ) == 110; } );
	Settle();
	EXPECT_EQ( Service( "user-stat alice 480 kills" ), "110" );
}

TEST_F( PlayerStats, AnOldGameAsksForOneAchievementOfAPlayerWhoIsNotDenied )
{
	Service( "unlock alice 480 WINNER" );
	for ( const char *pchName : { "WINNER", "LOSER", static_cast< const char * >( NULL ) } )
	{
		EXPECT_TRUE( m_server._BGetUserAchievementStatus( m_idAlice, pchName ) );
		const auto status = m_host.WaitFor< GSUserAchievementStatus_t >();
		EXPECT_EQ( status.m_TavokID, m_idAlice );
		EXPECT_STREQ( status.m_rgchAchievement, pchName ? pchName : "" );
		EXPECT_EQ( status.m_bAchieved, status.m_rgchAchievement == "WINNER"s );
	}

	Service( "server-kick alice 5" );
	m_host.WaitFor< GSUserKicked_t >();
	EXPECT_TRUE( m_server._BGetUserAchievementStatus( m_idAlice, "WINNER" ) );
	EXPECT_TRUE( m_server._BGetUserAchievementStatus( m_idBob, "WINNER" ) );
	Settle();
	Advance( 1 );
	Settle();
	EXPECT_FALSE( m_host.BHasCallback( GSUserAchievementStatus_t::k_iCallback ) );
}
