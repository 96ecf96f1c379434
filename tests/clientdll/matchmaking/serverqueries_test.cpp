// Queries to single servers, and what the browser makes of the datagrams that it gets.

#include "tests/clientdll/matchmaking/browserworld.h"

#include "interfaces/iclientgameserver.h"
#include "tests/support/trialsize.h"

class ServerQueries : public CBrowserWorld
{
protected:
	ServerQueries() { Step( 0 ); }

	uint16 NewServer( const std::string &strProperties ) { return PortOf( Numbers( "queried 1 " + strProperties ).at( 0 ) ); }

	template < class TResponse >
	QueryReports_t Ask(
		HServerSimpleQuery ( IClientMatchmakingServers::*pfnBegin )( uint32, uint16, TResponse * ), uint16 usPort )
	{
		QueryReports_t reports;
		EXPECT_EQ( std::invoke( pfnBegin, m_browser, k_unLocalhost, usPort, &reports ), 1 );
		RunUntil( [&] { return reports.m_bEnded; } );
		return reports;
	}

	serveritem_t Ping( uint16 usPort ) { return Ask( &IClientMatchmakingServers::BeginSimplePingQuery, usPort ).m_server; }
	auto Players( uint16 usPort ) { return Ask( &IClientMatchmakingServers::BeginSimplePlayersQuery, usPort ).m_vecReports; }
	auto Rules( uint16 usPort ) { return Ask( &IClientMatchmakingServers::BeginSimpleRulesQuery, usPort ).m_vecReports; }
};

TEST_F( ServerQueries, DetailsAreReadInEachFormat )
{
	// Name, connection port (0 for the query port), folder, app, players, limit, bots, password, secure, version, tags.
	const std::pair< const char *, const char * > k_rgCases[] = {
		{ "game-port=7 folder=GAME tags=coop app=70000", "N 7 game 70000 2 16 0 0 1 1023 coop" },
		{ "flags=-1 app=40000 players=200 max-players=255 bots=128", "N 0 game 40000 200 255 128 0 1 1023 " },
		{ "flags=0x40 spectator-port=8 spectator-name=TV", "TV 8 game 1010 2 16 0 0 1 1023 " },
		{ "flags=0x40 spectator-port=8", "N 8 game 1010 2 16 0 0 1 1023 " },
		{ "raw=hex:49114e00000000f203021000706c808000", "N 0  1010 2 16 0 0 1 0 " },
		{ "app=65001 game-port=7 tags=coop version=12a.4", "N 0 game 65001 2 16 0 0 1 12 " },
		{ "raw=hex:6d004e0000000082102f646c01008000", "N 0  101 130 16 0 1 0 0 " },
		{ "layout=m mod=1 bots=1 form=bzip2", "N 0 game 101 2 16 1 0 1 0 " },
		{ "raw=hex:49114e00", "N 0  4294967295 -1 -1 -1 0 1 0 " },
	};
	for ( auto [pchProperties, pchExpected] : k_rgCases )
	{
		const uint16 usPort = NewServer( std::string( "name=N " ) + pchProperties );
		const serveritem_t item = Ping( usPort );
		const uint16 usConnectionPort = item.m_NetAdr.m_usConnectionPort;
		std::ostringstream stream;
		stream << item.m_szServerName << ' ' << ( usConnectionPort == usPort ? 0 : usConnectionPort ) << ' ' << item.m_szGameDir
			   << ' ' << item.m_nAppID << ' ' << item.m_cPlayers << ' ' << item.m_cMaxPlayers << ' ' << item.m_cBots << ' '
			   << item.m_bPassword << ' ' << item.m_bSecure << ' ' << item.m_nServerVersion << ' ' << item.m_szTags;
		EXPECT_EQ( stream.str(), pchExpected ) << pchProperties;
		EXPECT_EQ( item.m_NetAdr.m_usQueryPort, usPort );
	}
	EXPECT_EQ( Service( "get violations" ), "0" );
}

TEST_F( ServerQueries, PlayersAndRulesComeAfterAChallenge )
{
	EXPECT_THAT( Players( NewServer( "" ) ), ElementsAre( "player 0,0,0.5", "player 1,10,1.5", "done" ) );
	EXPECT_THAT( Rules( PortOf( 0 ) ), ElementsAre( "rule_0=value 0", "rule_1=value 1", "done" ) );
	EXPECT_EQ( Service( "queried-count 0" ), "4" );
	EXPECT_EQ( Players( NewServer( "players=200 challenge=0 form=nine parts=4" ) ).size(), 201u );
	EXPECT_THAT( Rules( NewServer( "raw=hex:45ff7f6100006200630064" ) ), ElementsAre( "b=c", "done" ) );

	// The reply of the other query ends this one too.
	CSpewCapture spew;
	EXPECT_THAT( Players( PortOf( 2 ) ), ElementsAre( "silent" ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "m_pRulesResponseTarget" ) );
}

TEST_F( ServerQueries, ACancelledQueryReportsNothingMore )
{
	const uint16 usPort = NewServer( "" );
	QueryReports_t cancelledAtOnce, cancelledInReport;
	m_browser.CancelSimpleQuery( m_browser.BeginSimplePingQuery( k_unLocalhost, usPort, &cancelledAtOnce ) );
	const HServerSimpleQuery hQuery = m_browser.BeginSimplePlayersQuery( k_unLocalhost, usPort, &cancelledInReport );
	cancelledInReport.m_fnOnReport = [&] { m_browser.CancelSimpleQuery( hQuery ); };
	RunUntil( [&] { return !cancelledInReport.m_vecReports.empty(); } );
	for ( HServerSimpleQuery hUnknown : { 0, -1, hQuery, 99 } )
		m_browser.CancelSimpleQuery( hUnknown );
	Step( 3 );
	EXPECT_THAT( cancelledAtOnce.m_vecReports, IsEmpty() );
	EXPECT_EQ( cancelledInReport.m_vecReports.size(), 1u );
}

TEST_F( ServerQueries, StrangersAndHiddenGamesAreNotHeard )
{
	Service( "queried 4 wrong-port=1" );
	Service( "queried-set 3 wrong-port=0 layout=m folder=MARLOW" );
	Service( "master qv2 wrong-port=1" );
	LoadMasters();
	LogOn();
	MatchmakingOf( m_game ).AddFavoriteGame( 0, k_unLocalhost, 1, PortOf( 0 ), 1, 0 );

	ListReports_t favorites, internet;
	QueryReports_t rgQueries[4];
	Begin( k_Favorites, 0, favorites );
	HServerListQuery hInternet = Begin( k_Internet, k_nAppOverUDP, internet );
	m_browser.BeginSimplePingQuery( k_unLocalhost, PortOf( 0 ), &rgQueries[0] );
	m_browser.BeginSimplePlayersQuery( k_unLocalhost, PortOf( 1 ), &rgQueries[1] );
	m_browser.BeginSimpleRulesQuery( k_unLocalhost, PortOf( 2 ), &rgQueries[2] );
	m_browser.BeginSimplePingQuery( k_unLocalhost, PortOf( 3 ), &rgQueries[3] );
	RunUntil( [&] { return Service( "queried-count all" ) + Service( "master-count 0" ) == "51"; } );
	Service( "queried-noise 0-2 50 wrong-port=1" );
	Service( "master-noise 0 50 wrong-port=1" );

	// Replies of the master itself that hold no record.
	Service( "master-send 0 hex:ffffffff66" );
	Service( "master-send 0 hex:ffffffff660a" );

	// This reply comes after all of the above.
	QueryReports_t last;
	m_browser.BeginSimplePingQuery( k_unLocalhost, NewServer( "delay=50" ), &last );
	RunUntil( [&] { return last.m_bEnded; } );
	Step( 2.1 );
	for ( const QueryReports_t &query : rgQueries )
		EXPECT_THAT( query.m_vecReports, ElementsAre( "silent" ) );
	EXPECT_EQ( Service( "queried-counts 1-2" ), "1 1" );
	EXPECT_THAT( favorites.m_vecSilent, ElementsAre( 0 ) );
	EXPECT_EQ( m_browser.GetServerQueryItemCount( hInternet ), 0 );

	Step( 1 );
	WaitForService( "master-count 0", "2" );
	EXPECT_THAT( internet.m_vecResults, IsEmpty() );
}

// A server that is asked may say anything, and what it says is reported. A master's noise is left to the fuzzing entry,
// because the browser would query the random addresses in it.
TEST_F( ServerQueries, NoiseAndCutRepliesEndEachQueryOnce )
{
	CSpewCapture spew;
	Service( "queried 3" );
	for ( int nRound = 0; nRound < FromEnvironment( "TAVOK_NOISE_ROUNDS", 40 ); nRound++ )
	{
		Service(
			"queried-set all challenge=0 " + ( nRound % 2 ? "silent=1" : "silent=0 cut=" + std::to_string( nRound % 40 + 1 ) ) );
		QueryReports_t rgQueries[3];
		int cEnds = 0;
		for ( QueryReports_t &query : rgQueries )
			query.m_fnOnReport = [&] { cEnds += query.m_bEnded; };

		const int cQueriesBefore = Numbers( "queried-count all" )[0];
		m_browser.BeginSimplePingQuery( k_unLocalhost, PortOf( 0 ), &rgQueries[0] );
		m_browser.BeginSimplePlayersQuery( k_unLocalhost, PortOf( 1 ), &rgQueries[1] );
		m_browser.BeginSimpleRulesQuery( k_unLocalhost, PortOf( 2 ), &rgQueries[2] );
		WaitUntil( [&] { return Numbers( "queried-count all" )[0] >= cQueriesBefore + 3; } );
		Service( "queried-noise all 20 seed=" + std::to_string( nRound ) );
		Step( 2.1 );

		// A details reply without any port ends its query without a report.
		EXPECT_TRUE( rgQueries[1].m_bEnded && rgQueries[2].m_bEnded );
		EXPECT_EQ( cEnds, 2 + rgQueries[0].m_bEnded );
	}
}

TEST_F( ServerQueries, OurOwnGameServerIsFoundAndQueried )
{
	Plat_MoveClocks( 1, 0 );
	CClient host = CClient::Local( k_EAccountTypeAnonGameServer );
	IClientGameServer &server = host.Get( &IClientEngine::GetIClientGameServer );

	// Another test may take the free port first.
	uint16 usQueryPort = 0;
	WaitUntil( [&] {
		{
			CSocket socket( "free port", -1 );
			socket.SendMessage( netadr_t( k_unLocalhost, 9 ) );
			usQueryPort = socket.GetLocalAddress().port;
		}
		return server.InitGameServer( 0, 27015, usQueryPort, 0, k_nAppOverCM, "1.2.3" );
	} );
	server.SetProduct( "harbour" );
	server.SetModDir( "harbour" );
	server.SetGameDescription( "Harbour Wars" );
	server.SetServerName( "Our Own" );
	server.SetMapName( "docks" );
	server.SetMaxPlayerCount( 200 );
	server.SetGameTags( "coop" );
	server.SetKeyValue( "gravity", "800" );
	server.BUpdateUserData( server.CreateUnauthenticatedUserConnection(), "Robot", 7 );
	server.LogOnAnonymous();
	host.WaitFor< TavokServersConnected_t >();
	server.EnableHeartbeats( true );
	server.ForceHeartbeat();
	WaitForService( "get listed-servers", "1" );

	LoadMasters();
	LogOn();
	ASSERT_THAT( ListNames( k_Internet, k_nAppOverCM ), ElementsAre( "Our Own" ) );
	const serveritem_t listed = *m_browser.GetServerQueryItem( m_hList, 0 );
	EXPECT_EQ( listed.m_NetAdr.m_usConnectionPort, 27015 );
	EXPECT_EQ( listed.m_cMaxPlayers, 200 );
	EXPECT_EQ( listed.m_nServerVersion, 123 );
	EXPECT_EQ( listed.m_tavokID, server.GetTavokID() );
	EXPECT_STREQ( listed.m_szTags, "coop" );

	EXPECT_STREQ( Ping( usQueryPort ).m_szMap, "docks" );
	EXPECT_THAT( Players( usQueryPort ), ElementsAre( testing::StartsWith( "Robot,7," ), "done" ) );
	EXPECT_THAT( Rules( usQueryPort ), ElementsAre( "gravity=800", "done" ) );
}
