#include "tests/clientdll/matchmaking/browserworld.h"

#include "clientdll/matchmaking/browser/serverlist.h"
#include "core1/convar.h"
#include "interfaces/iclientfriends.h"
#include "tests/support/files.h"
#include "tests/support/hostprocess.h"
#include "tests/support/trialsize.h"

#include <filesystem>
#include <set>
#include <thread>

using namespace std::literals;
namespace fs = std::filesystem;

class ServerLists : public CBrowserWorld
{
protected:
	// Adds one entry for each query port that the service names for strWhich, such as "0-1" or
	// "all". The connection port is 1 throughout, so the query port alone tells the entries apart.
	// Flag 1 puts an entry among the favorites and flag 2 in the history; the time comes back as
	// m_rtLastPlayed.
	void AddFavorites( const std::string &strWhich, uint32 unFlags = 1 )
	{
		for ( int nPort : Numbers( "queried-ports " + strWhich ) )
			MatchmakingOf( m_game ).AddFavoriteGame( k_nAppOverUDP, k_unLocalhost, 1, nPort, unFlags, 1700000000 );
	}
};

// With running clocks, but slow ones: a query has two seconds for its reply. A busy machine delays replies, so only a share of
// the pings must be exact.
TEST_F( ServerLists, AnInternetListAsksEveryServerOnceAtItsPace )
{
	// At 0.4 of normal speed the two seconds for a reply last five real ones. The service's delay
	// of 50 real milliseconds measures as 50 x 0.4 = 20, the ping that is expected below.
	Plat_MoveClocks( 0.4, 0 );
	Service( "queried 400 delay=50" );
	Service( "queried-set 0-399/10 silent=1" );
	// Pages of 150 split these 350 servers into 0-149, 150-299 and 300-349, so this master has to
	// be asked three times.
	Service( "master qv1 page=150 servers=0-349" );
	Service( "master qv2 servers=350-399" );
	Service( "master rdkf raw=hex:660a000000000000" );
	LoadMasters();

	ListReports_t reports;
	const double flStart = Plat_FloatTime();
	HServerListQuery hList = Begin( k_Internet, 0, reports, { { "map", "harbour" }, { "REGION", "0" }, { "secure", "1" } } );
	RunUntil( [&] { return !reports.m_vecResults.empty(); } );
	// The formula grants 84 queries without a wait and 83.4 a second for the rest: 316 / 83.4 is
	// about 3.8 seconds on the client's slowed clock. A list that ends sooner has ignored its
	// pace.
	EXPECT_GT( Plat_FloatTime() - flStart, ( 400 - 84 ) / 83.4 );
	EXPECT_THAT( reports.m_vecResults, ElementsAre( k_EServerListResponded ) );
	EXPECT_FALSE( m_browser.BServerQueryRefreshing( hList ) );

	const std::vector< int > vecPorts = Numbers( "queried-ports all" );
	// The silent servers are included: a server that does not answer is not asked a second time
	// within a pass.
	EXPECT_EQ( Numbers( "queried-counts all" ), std::vector< int >( 400, 1 ) );
	EXPECT_EQ( Service( "master-query 0 0 seed" ), "0.0.0.0:0" );
	// Each further query to a master starts from the last server of the page before. The last of
	// the three therefore carries server 299, the end of the second page, while the first carries
	// the zero address.
	EXPECT_EQ( Service( "master-query 0 -1 seed" ), "127.0.0.1:" + std::to_string( vecPorts[299] ) );
	// REGION is taken out of the filters and sent as the region; the other pairs are joined into
	// the filter text in their order.
	EXPECT_EQ(
		Service( "master-query 1 0 region" ) + Service( "master-query 1 0 filter" ), "0\\\\map\\\\harbour\\\\secure\\\\1" );

	std::set< uint16 > setReplied;
	int cExactPings = 0;
	for ( int iServer : reports.m_vecReplied )
	{
		const serveritem_t *pServer = m_browser.GetServerQueryItem( hList, iServer );
		setReplied.insert( pServer->m_NetAdr.m_usQueryPort );
		cExactPings += abs( pServer->m_cmsPing - 20 ) <= 5;
	}
	// Every tenth of the 400 servers is silent, which leaves 360 replies and 40 time-outs.
	EXPECT_EQ( setReplied.size(), 360u );
	EXPECT_GE( cExactPings, FromEnvironment( "TAVOK_EXACT_PINGS", 1 ) );
	EXPECT_EQ( reports.m_vecSilent.size(), 40u );
	for ( int iServer : reports.m_vecSilent )
		EXPECT_TRUE( m_browser.GetServerQueryItem( hList, iServer )->m_bUnanswered );
	EXPECT_EQ( Service( "get violations" ), "0" );
}

TEST_F( ServerLists, TheWindowGrowsByOneEachFrameUpToItsLimit )
{
	Service( "queried 60 silent=1" );
	LogOn();
	AddFavorites( "all" );
	ListReports_t reports;
	Begin( k_Favorites, 0, reports );
	// The pairs hold the frames to run and the queries then outstanding. The totals are 1, 3 and
	// 73 frames, and the window is one larger than the frames so far until it stops at 50. No
	// server replies, so nothing frees a place and the count at the service equals the window.
	for ( auto [cFrames, cOutstanding] : { std::pair( 1, 2u ), { 2, 4u }, { 70, 50u } } )
	{
		for ( int i = 0; i < cFrames; i++ )
			CClient::Engine().RunFrame();
		WaitForService( "queried-count all", std::to_string( cOutstanding ) );
	}
	// Passes the two seconds of the 50 outstanding queries. Their places go to the remaining 10
	// servers, which the second step lets time out in turn.
	Step( 2.1 );
	EXPECT_EQ( reports.m_vecSilent.size(), 50u );
	Step( 2.1 );
	EXPECT_THAT( reports.m_vecResults, ElementsAre( k_EServerListResponded ) );
}

TEST_F( ServerLists, AReplyThatWaitsWhileTheGameIsBusyIsNotOverdue )
{
	Service( "queried 2" );
	LogOn();
	AddFavorites( "all" );
	ListReports_t reports;
	// Holds the game inside a report until both queries are out, then lets more than their two
	// seconds pass. The second reply has arrived by then, but no frame could handle it. If it were
	// judged by the time at which it is handled, that server would be reported as silent.
	reports.m_fnOnReport = [&]( HServerListQuery, ListReports_t::EReport ) {
		WaitForService( "queried-count all", "2" );
		MoveClocks( 2.1 );
		MoveClocks( 0.001 );  // by now the socket thread has read the other reply
	};
	Begin( k_Favorites, 0, reports );
	RunUntil( [&] { return !reports.m_vecResults.empty(); } );
	EXPECT_EQ( reports.m_vecReplied.size(), 2u );
	EXPECT_THAT( reports.m_vecSilent, IsEmpty() );
}

TEST_F( ServerLists, SilentMastersAreAskedThreeTimesEachAndThenTheListEnds )
{
	Service( "master qv2 silent=1" );
	Service( "master qv2 silent=1" );
	LoadMasters();
	Step( 0 );

	ListReports_t reports;
	HServerListQuery hList = Begin( k_Internet, k_nAppOverUDP, reports );
	// Each step outlasts the wait for a master's reply. The first master gets its queries 1 to 3,
	// the first repeated number is the step in which its last one runs out, and the second master
	// follows with 4 to 6. The last step leaves the second master's final query unanswered as
	// well.
	for ( const char *pchQueries : { "2", "3", "3", "4", "5", "6", "6" } )
	{
		Step( 3.1 );
		WaitForService( "master-count all", pchQueries );
	}
	EXPECT_EQ( Service( "master-count 0" ), "3" );

	// The finder, which is not installed, gets 12 seconds.
	Step( 11.9 );
	EXPECT_TRUE( m_browser.BServerQueryRefreshing( hList ) );
	Step( 0.2 );
	Step( 0 );
	EXPECT_THAT( reports.m_vecResults, ElementsAre( k_EServerListNoneListed ) );
	EXPECT_FALSE( m_browser.BServerQueryRefreshing( hList ) );
}

TEST_F( ServerLists, AnAppIsListedByTheMastersOfItsTypeAndAnEmptyListingEndsIt )
{
	Service( "queried 1 name=Old layout=m" );
	Service( "queried 1 name=Usual" );
	Service( "queried 1 name=Other app=1020" );
	Service( "queried 1 name=Relay flags=0xC1 spectator-port=27020 spectator-name=TV" );
	Service( "master qv1 servers=0" );
	Service( "master qv2 servers=1-3" );
	Service( "master rdkf raw=hex:660a000000000000" );
	// Makes app 5000 a mod of app 150, whose servers the qv1 master lists.
	Service( "app 5000 common={ gameid=\"" + std::to_string( CGameID( 150, k_EGameIDTypeMod, ~0u ).ToUint64() ) + "\" }" );
	Service( "package 5000 apps={ 5000 }" );
	Service( "licence alice 5000" );
	LoadMasters();
	LogOn();

	// A mod has the masters of its game.
	ListNames( k_Internet, 5000 );
	EXPECT_THAT( ListNames( k_Internet, 150 ), ElementsAre( "Old" ) );
	EXPECT_THAT( ListNames( k_Internet, k_nAppOverUDP ), UnorderedElementsAre( "Usual", "Relay" ) );
	// The third record is "Other", which replied for app 1020. It keeps its place in the list but
	// is not among the names reported for this app.
	EXPECT_EQ( m_browser.GetServerQueryItemCount( m_hList ), 3 );
	// The three counts are joined as text: two queries to qv1, for the mod and for its game, one
	// to qv2 and none to rdkf.
	EXPECT_EQ( Service( "master-count 0" ) + Service( "master-count 1" ) + Service( "master-count 2" ), "210" );

	EXPECT_THAT( ListNames( k_Internet, 900023 ), IsEmpty() );
	EXPECT_EQ( m_nResult, k_EServerListNoneListed );
	Service( "master-set all raw=hex:660a000000000000" );
	// App 0 is not bound to one type of master, and the list still has to end as "none listed"
	// when every listing is empty.
	EXPECT_THAT( ListNames( k_Internet, 0 ), IsEmpty() );
	EXPECT_EQ( m_nResult, k_EServerListNoneListed );

	Service( "master-set 1 raw=hex:- servers=3" );
	// A spectator list shows the relay of a server instead of the server itself, so the same reply
	// now gives the spectator name and, as the connection port, the spectator port.
	EXPECT_THAT( ListNames( k_Spectator, k_nAppOverUDP ), ElementsAre( "TV" ) );
	EXPECT_EQ( m_browser.GetServerQueryItem( m_hList, 0 )->m_NetAdr.m_usConnectionPort, 27020 );
}

TEST_F( ServerLists, ALastPageWithOnlyTheEndMarkerDoesNotCutThePassShort )
{
	Service( "queried 2 silent=1" );
	Service( "master qv2 page=1" );
	LoadMasters();
	Step( 0 );

	ListReports_t reports;
	HServerListQuery hList = Begin( k_Internet, k_nAppOverUDP, reports );
	WaitForService( "master-count 0", "1" );
	// The master may change only after the first query has reached it, or the first page would be
	// empty too. As it is, page one lists one server and page two none.
	Service( "master-set 0 raw=hex:660a000000000000" );
	RunUntil( [&] { return Service( "master-count 0" ) == "2"; } );
	WaitUntil( [&] {
		Step( 0.5 );
		return !reports.m_vecResults.empty();
	} );
	EXPECT_THAT( reports.m_vecResults, ElementsAre( k_EServerListResponded ) );
	// The server of the first page must get its full time and be reported. If the empty page ended
	// the pass, this report would be lost.
	EXPECT_EQ( reports.m_vecSilent.size(), 1u );
	EXPECT_FALSE( m_browser.BServerQueryRefreshing( hList ) );
}

TEST_F( ServerLists, AnnouncedMastersReplaceThoseOfTheFileAndAreAskedInTurn )
{
	Service( "queried 2" );
	Service( "master gms silent=1" );
	const std::string strSecond = Service( "master gms" );
	LogOn();

	ListReports_t reports;
	Begin( k_Internet, k_nAppOverUDP, reports );
	// The first announced master is silent, so the list has to give it up before it asks the
	// second.
	while ( Service( "master-count 1" ) == "0" )
		Step( 1 );  // a longer one too many would also end the queries of the listed servers
	RunUntil( [&] { return !reports.m_vecResults.empty(); } );
	EXPECT_EQ( reports.m_vecReplied.size(), 2u );

	// A shutdown saves the list, and the client's next life loads its own.
	const std::string strFile = CMasterServerList::GetInstalledFileName().Get();
	Plat_MoveClocks( 1, 0 );
	m_game.Release();
	m_ui.Release();
	// The last client to go takes the master list with it. The announced addresses are written to
	// the installed file first, and that file is removed so that it does not feed a later test.
	EXPECT_FALSE( g_MasterServerList.BLoaded() );
	EXPECT_THAT( ReadWholeFile( strFile ), HasSubstr( strSecond ) );
	fs::remove( strFile );

	// The announced addresses must be gone from memory as well: after a fresh load no type may
	// still have one.
	g_MasterServerList.Load( MasterFile().c_str(), {} );
	for ( int iMaster = 0; iMaster < CMasterServerList::k_cMasterTypes; iMaster++ )
		EXPECT_FALSE( g_MasterServerList.GetFirstAddress( iMaster ) );
}

TEST_F( ServerLists, MastersThatAreAnnouncedAfterTheFirstListServeTheNext )
{
	Service( "queried 1" );
	Service( "master gms" );
	LoadMasters();
	ListReports_t reports;
	// This list begins before the logon, when no master has been announced yet. It must not keep
	// the later list from using the ones that the logon brings.
	Begin( k_Internet, k_nAppOverUDP, reports );
	LogOn();
	EXPECT_THAT( ListNames( k_Internet, k_nAppOverUDP ), ElementsAre( "Server 0" ) );
}

TEST_F( ServerLists, AListThatIsUnderWayAtTheLogonKeepsItsMasters )
{
	Service( "queried 9" );
	// One server a page makes the listing take eight round trips, so the list is still under way
	// when the logon announces another master.
	Service( "master qv2 page=1 servers=0-7" );
	Service( "master gms servers=8" );
	LoadMasters();
	ListReports_t reports;
	HServerListQuery hList = Begin( k_Internet, k_nAppOverUDP, reports );
	LogOn();
	// Checks the premise: a list that had already ended would prove nothing.
	ASSERT_THAT( reports.m_vecResults, IsEmpty() );
	EXPECT_THAT( ListNames( k_Internet, k_nAppOverUDP ), ElementsAre( "Server 8" ) );
	RunUntil( [&] { return !reports.m_vecResults.empty(); } );
	// Servers 0-7 all come from the old master. Had the list changed masters halfway, pages would
	// be missing or server 8 would have been added.
	EXPECT_EQ( m_browser.GetServerQueryItemCount( hList ), 8 );
}

TEST_F( ServerLists, AStaleFileIsCompletedByTheFinderUnlessItIsReadOnly )
{
	const std::string strText = R"("MasterServers" { "qv1" { "x" { "addr" "10.9.9.9:1" } "y" { "addr" "10.1.1.0:27010" } }
		"gms" { "0" { "addr" "10.8.8.8:1" } } })";
	WriteWholeFile( MasterFile(), strText );
	// Comes after the write, which would make the file new again. At eight days the file counts as
	// stale.
	fs::last_write_time( MasterFile(), fs::file_time_type::clock::now() - 24h * 8 );
	fs::permissions( MasterFile(), fs::perms::owner_read );
	g_MasterServerList.Load( MasterFile().c_str(), {} );
	// A read-only file is taken as it is: its age does not matter, and only a type without
	// addresses, such as type 1, still needs the finder. SaveAndUnload must leave its text
	// untouched.
	EXPECT_FALSE( g_MasterServerList.BNeedsRefresh( 0 ) );
	EXPECT_TRUE( g_MasterServerList.BNeedsRefresh( 1 ) );
	g_MasterServerList.SaveAndUnload();
	EXPECT_EQ( ReadWholeFile( MasterFile() ), strText );

	fs::create_symlink( BuiltPath( "standins/libtavok.so" ), HomePath( "libtavok.so" ) );
	setenv( "STANDIN_NO_INTERFACE", "1", 1 );
	m_game.Release();
	m_ui.Release();
	CClient ui = CClient::Local();
	// A change of permissions leaves the write time alone, so the file is still eight days old.
	// Now that it can be written, its age counts and type 0 needs a refresh too.
	fs::permissions( MasterFile(), fs::perms::owner_read | fs::perms::owner_write );
	g_MasterServerList.Load( MasterFile().c_str(), {} );
	EXPECT_TRUE( g_MasterServerList.BNeedsRefresh( 0 ) );
	WaitUntil( [] {
		g_MasterServerList.PollMasterServerFinder();
		return !g_MasterServerList.BNeedsRefresh( 0 ) && !g_MasterServerList.BNeedsRefresh( 2 );
	} );

	const std::string strSaved = ReadWholeFile( MasterFile() );
	for ( const char *pchPart : { "10.9.9.9:1", "10.1.1.20:27010", "10.1.5.24:27010", "\"gms\"" } )
		EXPECT_THAT( strSaved, HasSubstr( pchPart ) );
	// The first and the last position are the same when the address is not written twice. The
	// "gms" section stays, but its old address does not.
	EXPECT_EQ( strSaved.find( "10.1.1.0:" ), strSaved.rfind( "10.1.1.0:" ) );
	EXPECT_EQ( strSaved.find( "10.8.8.8" ), strSaved.npos );
}

TEST_F( ServerLists, AListFromTheSessionCorrectsPlayerCountsAndMaySendASurvey )
{
	LoadMasters();
	LogOn();
	EXPECT_THAT( ListNames( k_Internet, k_nAppOverCM ), IsEmpty() );
	EXPECT_EQ( m_nResult, k_EServerListNoneListed );

	Service( "queried 1 app=480 players=20 bots=2 max-players=32" );
	Service( "once ClientGMSServerQuery reply GMSClientServerQueryResponse 1={ 1=0x7F000001 2=" + std::to_string( PortOf( 0 ) ) +
		" 3=10 }" );
	ASSERT_THAT( ListNames( k_Internet, k_nAppOverCM ), ElementsAre( "Server 0" ) );
	// The service knows of 10 players and the server has 2 bots, so the claimed 20 becomes 10 + 2
	// = 12.
	EXPECT_EQ( m_browser.GetServerQueryItem( m_hList, 0 )->m_cPlayers, 12 );

	// The stand-in's servers all have one address, so the records get their pings by hand.
	ConVar &percent = *static_cast< ConVar * >( FindConCommandBase( "ServerBrowserPingSurveySubmitPct" ) );
	// Percentage, distinct addresses, and surveys sent so far. A setting of 0 sends none, 101 is
	// above any percentage that could be drawn, and nine addresses are one too few.
	for ( auto [nPercent, cAddresses, pchSurveys] : { std::tuple( 0, 10, "0" ), { 101, 9, "0" }, { 101, 10, "1" } } )
	{
		percent.SetValue( nPercent );
		ListReports_t reports;
		CServerList *pList = static_cast< CServerList * >( Begin( k_Internet, k_nAppOverCM, reports ) );
		// Runs once more than there are addresses, so the last record wraps round to the first
		// address under another port. That address then has two pings, 60 and 40. The loop relies
		// on an empty list, in which record i is the one just added.
		for ( int i = 0; i <= cAddresses; i++ )
		{
			pList->AddServer( { k_unLocalhost + i % cAddresses, uint16( 9 + i ) } );
			pList->GetServer( i )->m_cmsPing = i == 0 ? 60 : 40;
		}
		m_browser.StopServerQuery( pList );
		m_browser.ReleaseServerQuery( pList );
		Settle();
		EXPECT_EQ( Service( "count ClientOGSGameServerPingSample" ), pchSurveys );
	}
	// The first address has the mean (60 + 40) / 2 = 50 and the variance (10 x 10 + 10 x 10) / 2 =
	// 100. Both records count as one of the ten entries.
	EXPECT_EQ( Fields( 5581, { "2", "3#", "3[0].2", "3[0].3" } ), "480|10|50|100" );
}

TEST_F( ServerLists, AListEndsAtThirtyThousandRecords )
{
	Service( "list-unserved 30000 app=480" );
	LoadMasters();
	LogOn();
	ListReports_t reports;
	HServerListQuery hList = Begin( k_Internet, k_nAppOverCM, reports );
	RunUntil( [&] { return m_browser.GetServerQueryItemCount( hList ) > 0; } );
	Step( 0 );
	// Three seconds are far too short to ask 30,000 servers at the browser's pace, so the list
	// must have ended because it was full.
	Step( 3 );
	EXPECT_THAT( reports.m_vecResults, ElementsAre( k_EServerListResponded ) );
	EXPECT_FALSE( m_browser.BServerQueryRefreshing( hList ) );
}

TEST_F( ServerLists, FavoritesHistoryAndFriendsNameTheirServers )
{
	Service( "queried 4" );
	LogOn();
	AddFavorites( "0-1", 1 );
	AddFavorites( "1-2", 2 );
	EXPECT_THAT( ListNames( k_Favorites, 0 ), UnorderedElementsAre( "Server 0", "Server 1" ) );
	EXPECT_THAT(
		ListNames( &IClientMatchmakingServers::BeginHistoryServerQuery, 0 ), UnorderedElementsAre( "Server 1", "Server 2" ) );

	// A released list lasts until the next frame.
	m_browser.ReleaseServerQuery( m_hList );
	EXPECT_EQ( m_browser.GetServerQueryItem( m_hList, 1 )->m_rtLastPlayed, 1700000000u );
	// The history has two records, so index 2 is out of range. The caller still gets a record to
	// read, one with a zero address.
	EXPECT_EQ( m_browser.GetServerQueryItem( m_hList, 2 )->m_NetAdr.m_unIP, 0u );
	Step( 0 );
	EXPECT_EQ( m_browser.GetServerQueryItemCount( m_hList ), 0 );

	// Carol's server has not told its query port.
	m_game.Get( &IClientEngine::GetIClientFriends ).SetPersonaState( k_EPersonaStateOnline );
	Settle();
	for ( auto [strFriend, strQueryPort] : { std::pair( "bob"s, "65535"s ), { "carol", "0" } } )
	{
		Service( "account " + strFriend );
		Service( "friends alice " + strFriend );
		// Both friends play on server 3. Bob's 65535 stands for a query port shared with the game
		// port, so the query goes to the port in field 5. Carol's 0 leaves nothing to ask, and her
		// entry adds no record.
		Service( "send ClientPersonaState 1=0x115 2={ 1=id:" + strFriend +
			" 2=1 3=1010 4=0x7F000001 5=" + std::to_string( PortOf( 3 ) ) + " 20=" + strQueryPort + " 56=u64:1010 }" );
	}
	Settle();
	EXPECT_THAT( ListNames( &IClientMatchmakingServers::BeginFriendsServerQuery, 0 ), ElementsAre( "Server 3" ) );
	EXPECT_EQ( m_browser.GetServerQueryItemCount( m_hList ), 1 );
}

// A favorite that was down is asked again too.
TEST_F( ServerLists, ARefreshListsNoServerTwice )
{
	Service( "queried 2 app=480" );
	Service( "queried-set 1 silent=1" );
	LoadMasters();
	LogOn();
	AddFavorites( "all" );
	// A standing reply, because the refresh asks the service again and has to get the same two
	// servers.
	Service( "on ClientGMSServerQuery reply GMSClientServerQueryResponse 1={ 1=0x7F000001 2=" + std::to_string( PortOf( 0 ) ) +
		" } 1={ 1=0x7F000001 2=" + std::to_string( PortOf( 1 ) ) + " }" );
	for ( auto [pfnBegin, nAppID] : { std::pair( k_Favorites, AppId_t( 0 ) ), { k_Internet, k_nAppOverCM } } )
	{
		// The previous round ended with this server awake.
		Service( "queried-set 1 silent=1" );
		ListReports_t reports;
		HServerListQuery hList = Begin( pfnBegin, nAppID, reports );
		RunUntil( [&] { return reports.m_vecReplied.size() == 1 && m_browser.GetServerQueryItemCount( hList ) == 2; } );
		Step( 1 );
		Step( 2.1 );
		Step( 0 );
		ASSERT_THAT( reports.m_vecResults, ElementsAre( k_EServerListResponded ) );
		ASSERT_EQ( reports.m_vecSilent.size(), 1u );
		const int iSilent = reports.m_vecSilent[0];
		EXPECT_TRUE( m_browser.GetServerQueryItem( hList, iSilent )->m_bUnanswered );

		Service( "queried-set 1 silent=0" );
		m_browser.RequeryServerQuery( hList );
		RunUntil( [&] { return reports.m_vecResults.size() == 2; } );
		EXPECT_EQ( m_browser.GetServerQueryItemCount( hList ), 2 );
		// One reply from the first pass and two from the refresh, in which the silent server
		// answers as well.
		EXPECT_EQ( reports.m_vecReplied.size(), 3u );
		EXPECT_FALSE( m_browser.GetServerQueryItem( hList, iSilent )->m_bUnanswered );

		// A game that asks for one server twice in a row gets one reply, and the server stays usable.
		m_browser.RequeryServerQueryItem( hList, iSilent );
		m_browser.RequeryServerQueryItem( hList, iSilent );
		RunUntil( [&] { return reports.m_vecResults.size() == 3; } );
		EXPECT_EQ( reports.m_vecReplied.size(), 4u );
		EXPECT_FALSE( m_browser.GetServerQueryItem( hList, iSilent )->m_bUnanswered );
		m_browser.ReleaseServerQuery( hList );
	}
}

TEST_F( ServerLists, ARefreshAsksTheKnownServersEvenIfTheServiceListsNone )
{
	Service( "queried 3 app=480" );
	LoadMasters();
	LogOn();
	ListReports_t reports;
	HServerListQuery hList = Begin( k_Internet, k_nAppOverCM, reports );
	RunUntil( [&] { return !reports.m_vecResults.empty(); } );
	ASSERT_EQ( reports.m_vecReplied.size(), 3u );

	Service( "queried-set all silent=1" );
	// Only the refresh gets this empty list. The three known servers are asked nonetheless, so the
	// list stays open until they time out and ends as "responded", not as "none listed".
	Service( "once ClientGMSServerQuery reply GMSClientServerQueryResponse" );
	m_browser.RequeryServerQuery( hList );
	Settle();
	Step( 0 );
	EXPECT_TRUE( m_browser.BServerQueryRefreshing( hList ) );
	WaitUntil( [&] {
		Step( 1 );
		return reports.m_vecResults.size() == 2;
	} );
	EXPECT_THAT( reports.m_vecResults, ElementsAre( k_EServerListResponded, k_EServerListResponded ) );
	EXPECT_EQ( reports.m_vecSilent.size(), 3u );
}

// The service's list comes after the server's reply, which was judged by the count of the first list.
TEST_F( ServerLists, ARefreshJudgesPlayersByTheNewCount )
{
	Service( "queried 1 app=480 players=20 max-players=32" );
	LoadMasters();
	LogOn();
	const std::string strReply = "reply GMSClientServerQueryResponse 1={ 1=0x7F000001 2=" + std::to_string( PortOf( 0 ) ) + " 3=";
	Service( "once ClientGMSServerQuery " + strReply + "0 }" );
	// The hold delays the second count until the release below, so that the server's own reply
	// arrives first.
	Service( "once ClientGMSServerQuery hold; " + strReply + "20 }" );
	ListReports_t reports;
	HServerListQuery hList = Begin( k_Internet, k_nAppOverCM, reports );
	RunUntil( [&] { return !reports.m_vecResults.empty(); } );
	// The service counted nobody and there are no bots, so nothing is left of the claimed 20.
	EXPECT_EQ( m_browser.GetServerQueryItem( hList, 0 )->m_cPlayers, 0 );

	m_browser.RequeryServerQuery( hList );
	RunUntil( [&] { return reports.m_vecReplied.size() == 2; } );
	Service( "release ClientGMSServerQuery" );
	RunUntil( [&] { return reports.m_vecResults.size() == 2; } );
	EXPECT_EQ( m_browser.GetServerQueryItem( hList, 0 )->m_cPlayers, 20 );
	// The first pass, the refresh, and one more query because the new count of 20 changes what may
	// be shown.
	EXPECT_EQ( reports.m_vecReplied.size(), 3u );

	// A count that changes nothing is no reason to ask the server twice.
	Service( "once ClientGMSServerQuery hold; " + strReply + "21 }" );
	m_browser.RequeryServerQuery( hList );
	RunUntil( [&] { return reports.m_vecReplied.size() == 4; } );
	Service( "release ClientGMSServerQuery" );
	RunUntil( [&] { return reports.m_vecResults.size() == 3; } );
	EXPECT_EQ( reports.m_vecReplied.size(), 4u );
}

// A refresh does not ask the masters again, so a server that the list forgets would never come back.
TEST_F( ServerLists, ARefreshAsksAllThatHaveEverReplied )
{
	Service( "queried 3" );
	Service( "master qv2" );
	LoadMasters();
	Step( 0 );  // stops the clocks, so that no late reply counts as silence
	ListReports_t reports;
	HServerListQuery hList = Begin( k_Internet, k_nAppOverUDP, reports );
	// Waits for the end of the pass and empties the collected replies, so that each call counts
	// one pass. A requery has to come first, or it returns at once with nothing.
	auto CountReplies = [&] {
		RunUntil( [&] { return !m_browser.BServerQueryRefreshing( hList ); } );
		return std::exchange( reports.m_vecReplied, {} ).size();
	};
	ASSERT_EQ( CountReplies(), 3u );
	// Cuts a refresh short before a frame has run, once by another refresh and once by a stop.
	// Servers that were still waiting to be asked must remain known to the next refresh.
	for ( auto pfnInterrupt : { &IClientMatchmakingServers::RequeryServerQuery, &IClientMatchmakingServers::StopServerQuery } )
	{
		m_browser.RequeryServerQuery( hList );
		( m_browser.*pfnInterrupt )( hList );
		m_browser.RequeryServerQuery( hList );
		EXPECT_EQ( CountReplies(), 3u );
	}

	Service( "queried-set 0 skip=1" );
	m_browser.RequeryServerQuery( hList );
	// Server 0 has had one query from the first pass, one from each round of the loop and now this
	// one, four in all. Only when the ignored query has arrived may the clocks move, so that it
	// alone runs out.
	RunUntil( [&] { return reports.m_vecReplied.size() == 2 && Service( "queried-count 0" ) == "4"; } );
	Step( 2.1 );
	EXPECT_EQ( CountReplies(), 2u );
	m_browser.RequeryServerQuery( hList );
	EXPECT_EQ( CountReplies(), 3u );
}

TEST_F( ServerLists, AStoppedListStaysStoppedWhenAPageComesLate )
{
	Service( "queried 1" );
	Service( "master qv2 silent=1" );
	LoadMasters();
	Step( 0 );
	ListReports_t reports;
	HServerListQuery hList = Begin( k_Internet, k_nAppOverUDP, reports );
	WaitForService( "master-count 0", "1" );
	m_browser.StopServerQuery( hList );
	Service( "master-send 0 hex:ffffffff660a7f0000010009" );

	// This reply comes after the page.
	QueryReports_t last;
	m_browser.BeginSimplePingQuery( k_unLocalhost, PortOf( 0 ), &last );
	RunUntil( [&] { return last.m_bEnded; } );
	EXPECT_FALSE( m_browser.BServerQueryRefreshing( hList ) );
	EXPECT_EQ( m_browser.GetServerQueryItemCount( hList ), 0 );
	// The single result is that of the stop; the late page adds neither a record nor a second
	// report.
	EXPECT_THAT( reports.m_vecResults, ElementsAre( k_EServerListResponded ) );
}

// Other tests' servers may answer the broadcast too.
TEST_F( ServerLists, ALANListTakesEveryReplyForTwoSeconds )
{
	// The process id tells this server from those of other runs that hear the same broadcast.
	const std::string strName = "LAN" + std::to_string( getpid() );
	Service( "queried 1 lan=1 flags=0xC1 spectator-port=27020 name=" + strName );
	Step( 0 );

	ListReports_t reports;
	HServerListQuery hList = m_browser.BeginLANServerQuery( 7, &reports );
	auto NameOf = [&]( int iServer ) { return m_browser.GetServerQueryItem( hList, iServer )->m_szServerName; };
	// One server makes two records, one for the game and one for its spectator port, both under
	// the same name.
	RunUntil( [&] { return std::ranges::count( reports.m_vecReplied, strName, NameOf ) == 2; } );
	Step( 1.9 );
	EXPECT_THAT( reports.m_vecResults, IsEmpty() );
	Step( 0.2 );
	EXPECT_THAT( reports.m_vecResults, ElementsAre( k_EServerListResponded ) );

	// A refresh updates both records. The server's second reply, to the query that follows the broadcast, changes nothing.
	reports.m_vecReplied.clear();
	m_browser.RequeryServerQuery( hList );
	RunUntil( [&] { return std::ranges::count( reports.m_vecReplied, strName, NameOf ) == 2; } );
	WaitUntil( [&] {
		Step( 0.5 );
		return reports.m_vecResults.size() == 2;
	} );
	EXPECT_EQ( std::ranges::count( reports.m_vecReplied, strName, NameOf ), 2 );
	int cRecords = 0;
	for ( int iServer = 0; iServer < m_browser.GetServerQueryItemCount( hList ); iServer++ )
		cRecords += NameOf( iServer ) == strName;
	EXPECT_EQ( cRecords, 2 );
}

TEST_F( ServerLists, AGameMayStopRequeryOrReleaseInsideEachReport )
{
	Service( "queried 6" );
	Service( "queried-set 0-2 silent=1" );
	Service( "master qv2" );
	LoadMasters();
	Step( 0 );

	using Action_t = void ( IClientMatchmakingServers::* )( HServerListQuery );
	const Action_t pfnStop = &IClientMatchmakingServers::StopServerQuery,
				   pfnRequery = &IClientMatchmakingServers::RequeryServerQuery,
				   pfnRelease = &IClientMatchmakingServers::ReleaseServerQuery;
	for ( auto eWhen : { ListReports_t::k_EReplied, ListReports_t::k_ENoReply, ListReports_t::k_EDone } )
	{
		for ( Action_t pfnAction : { pfnStop, pfnRequery, pfnRelease } )
		{
			SCOPED_TRACE( std::to_string( eWhen ) +
				( pfnAction == pfnStop            ? " stop"
						: pfnAction == pfnRequery ? " requery"
												  : "" ) );
			ListReports_t reports;
			int cActions = 0;
			size_t cRepliesBefore = 0;
			reports.m_fnOnReport = [&]( HServerListQuery hList, auto eReport ) {
				// A frame inside a report is part of the trial: the browser must bear being
				// entered again from its own callback.
				CClient::Engine().RunFrame();
				// A requery brings further reports of the same kind, so without the count it would
				// start itself over and over. Stop and release need no such guard, since no report
				// of that kind may follow them; the check for one action relies on this.
				if ( eReport != eWhen || ( pfnAction == pfnRequery && cActions > 0 ) )
					return;
				cActions++;
				cRepliesBefore = reports.m_vecReplied.size();
				std::invoke( pfnAction, m_browser, hList );
			};

			// The clocks move only when all replies that can come have come.
			const int cQueriesBefore = Numbers( "queried-count all" )[0];
			HServerListQuery hList = Begin( k_Internet, k_nAppOverUDP, reports );
			if ( eWhen != ListReports_t::k_EReplied )
			{
				// All six queries must be out and the three replies in before the step, which then
				// makes exactly the silent servers overdue.
				RunUntil(
					[&] { return reports.m_vecReplied.size() == 3 && Numbers( "queried-count all" )[0] >= cQueriesBefore + 6; } );
				Step( 2.1 );
			}
			RunUntil( [&] { return cActions > 0 && !m_browser.BServerQueryRefreshing( hList ); } );
			Step( 2.1 );

			const bool bInLastReport = eWhen == ListReports_t::k_EDone;
			EXPECT_EQ( cActions, 1 );
			// A report of the end counts itself. A requery adds the end of its own pass, a stop
			// adds one only if the list had not ended yet, and a release adds none. In the last
			// report, for example, a requery gives 2 and a stop 1.
			EXPECT_EQ( reports.m_vecResults.size(),
				size_t( bInLastReport + ( pfnAction == pfnRequery || ( pfnAction == pfnStop && !bInLastReport ) ) ) );
			// The requery asks only servers that have replied before: after one reply there is one
			// more, after three there are three more. The silent ones are not asked again, so
			// their number below does not grow.
			EXPECT_EQ( reports.m_vecReplied.size(), cRepliesBefore * ( pfnAction == pfnRequery ? 2 : 1 ) );
			EXPECT_EQ( reports.m_vecSilent.size(), size_t( bInLastReport ? 3 : eWhen == ListReports_t::k_ENoReply ) );
			m_browser.ReleaseServerQuery( hList );
		}
	}
}

TEST_F( ServerLists, ListsThatBeginEachOtherDoNotHoldTheFrameAndAShutdownMayComeFromAReport )
{
	ListReports_t reports;
	// Each list is empty and ends at once, and its report begins the next. A frame that also ran
	// the lists begun during it would never return, so one frame may bring just one result.
	reports.m_fnOnReport = [&]( HServerListQuery hList, auto ) {
		m_browser.ReleaseServerQuery( hList );
		Begin( k_Favorites, 0, reports );
	};
	Begin( k_Favorites, 0, reports );
	CClient::Engine().RunFrame();
	EXPECT_EQ( reports.m_vecResults.size(), 1u );

	HServerListQuery hOther = m_browser.BeginLANServerQuery( 0, NULL );
	// Both clients go while the browser is still in the middle of a report. The other list, which
	// has no one to report to, must end with them.
	reports.m_fnOnReport = [&]( HServerListQuery, auto ) {
		m_game.Release();
		m_ui.Release();
	};
	CClient::Engine().RunFrame();
	EXPECT_EQ( reports.m_vecResults.size(), 2u );
	EXPECT_FALSE( m_browser.BServerQueryRefreshing( hOther ) );
}

TEST_F( ServerLists, TheFirstVersionRestartsOneListOfEachKind )
{
	struct OldReports_t final : ITavokMatchmakingServerListResponse_v001
	{
		void OnServerReplied( int32 ) override { m_strReports += "r"; }
		void OnServerNoReply( int32 ) override { m_strReports += "n"; }
		void OnListRefreshDone( int32 nResult ) override { m_strReports += std::to_string( nResult ); }
		std::string m_strReports;
	} first, second;

	Service( "queried 2" );
	LogOn();
	AddFavorites( "all" );
	auto RunList = [&] { RunUntil( [&] { return !m_browser.BServerQueryRefreshingByKind( k_EServerListFavorites ); } ); };
	// There is one list for each kind, so the second call takes over the list of the first, and
	// later reports go to the second object alone.
	for ( OldReports_t *pReports : { &first, &second } )
	{
		m_browser.BeginServerQueryByKind( k_EServerListFavorites, 0, NULL, 0, pReports );
		RunList();
	}
	m_browser.RequeryServerQueryItemByKind( k_EServerListFavorites, 1 );
	RunList();
	EXPECT_EQ( m_browser.GetServerQueryItemCountByKind( k_EServerListFavorites ), 2 );
	EXPECT_STREQ( m_browser.GetServerQueryItemByKind( k_EServerListFavorites, 1 )->m_szMap, "harbour" );

	m_browser.RequeryServerQueryByKind( k_EServerListFavorites );
	m_browser.StopServerQueryByKind( k_EServerListFavorites );
	// The second object sees two replies and an end, then one reply and an end for the single
	// server, then only the end that the stop reports, because no frame ran after the requery.
	EXPECT_EQ( first.m_strReports + " " + second.m_strReports, "rr0 rr0r00" );
	// Values that are no kind of list give an empty count.
	for ( int32 eType : { -1, 0, 6 } )
		EXPECT_EQ( m_browser.GetServerQueryItemCountByKind( eType ), 0 );
}

TEST_F( ServerLists, TheBrowserForgetsAReleasedUserAndServesTheNext )
{
	Service( "queried 1" );
	Service( "on ClientGMSServerQuery silence" );
	LoadMasters();
	LogOn();
	AddFavorites( "all" );
	ListReports_t reports;
	HServerListQuery hList = Begin( k_Internet, k_nAppOverCM, reports );
	Step( 0 );

	// The service never answers the query, so the list is still open here. The release must drop
	// it without a report to the game.
	m_game.Release();
	EXPECT_THAT( reports.m_vecResults, IsEmpty() );
	Step( 0 );
	EXPECT_FALSE( m_browser.BServerQueryRefreshing( hList ) );
	EXPECT_THAT( ListNames( k_Favorites, 0 ), IsEmpty() );

	EXPECT_FALSE( CClient::Engine().GetIClientMatchmakingServers( m_ui.GetUser(), m_ui.GetPipe(), "OTHER_VERSION" ) );
	// Another client gets the same browser object, now bound to its own user, and can list the
	// favorite that came back empty just before.
	EXPECT_EQ( &BrowserOf( m_ui ), &m_browser );
	EXPECT_THAT( ListNames( k_Favorites, 0 ), ElementsAre( "Server 0" ) );
}

TEST_F( ServerLists, OtherThreadsMayReleaseTheirPipesWhileFramesRun )
{
	Service( "on ClientGMSServerQuery silence" );
	LoadMasters();
	LogOn();
	m_game.Release();

	// Starts at eight instead of counting up, so that the loop below cannot end before the threads
	// have begun. It is declared before the threads, whose destructors join them while it still
	// exists.
	std::atomic< int > cWorking = 8;
	std::vector< std::jthread > vecThreads;
	for ( int i = 0; i < 8; i++ )
	{
		vecThreads.emplace_back( [&] {
			for ( int nRound = 0; nRound < 10; nRound++ )
			{
				// Each round makes a pipe, fetches and uses interfaces through it, and then
				// releases the user before the pipe. Meanwhile the main thread runs frames over
				// lists that the silent service keeps open.
				HTavokPipe hPipe;
				CClient::Engine().CreatePipeToUser( m_ui.GetUser(), &hPipe );
				CClient::Engine().GetIClientMatchmakingServers(
					m_ui.GetUser(), hPipe, IClientMatchmakingServers::k_pchInterfaceVersion );
				CClient::Engine().GetIClientUser( m_ui.GetUser(), hPipe, "" )->BLoggedOn();
				CClient::Engine().ReleaseUser( hPipe, m_ui.GetUser() );
				CClient::Engine().BReleaseTavokPipe( hPipe );
			}
			cWorking--;
		} );
	}

	ListReports_t reports;
	while ( cWorking > 0 )
	{
		HServerListQuery hList = Begin( k_Internet, k_nAppOverCM, reports );
		CClient::Engine().RunFrame();
		m_browser.ReleaseServerQuery( hList );
	}
}

// A game normally has no engine of its own: it attaches to the desktop client's, and its browser calls that over the pipe.
TEST( ServerListsOfAnAttachedGame, ComeFromTheSessionAndFromTheMasters )
{
	CWorld world;
	const std::string strMasterFile = HomePath( "MasterServer2.vdf" );
	world.Service( "account alice" );
	world.Service( "queried 1 name=OverUDP" );
	world.Service( "master qv2 servers=0" );
	world.Service( "master-file " + strMasterFile );
	world.Service( "queried 1 name=OverCM app=480" );
	world.Service( "on ClientGMSServerQuery reply GMSClientServerQueryResponse 1={ 1=0x7F000001 2=" +
		world.Service( "queried-ports 1" ) + " }" );
	CClient ui = CClient::Global();
	ui.LogOn( "alice" );
	world.Settle();

	// The game runs in a process of its own, with its own g_MasterServerList. It can share no
	// variables with the test, so the file's path is handed over as an argument.
	RunHostProcess(
		[]( std::string strMasterFile ) {
			CClient game = CClient::Attach( k_nAppOverCM );
			IClientMatchmakingServers &browser = BrowserOf( game );
			Plat_MoveClocks( 0.2, 0 );  // a query has two seconds for its reply, and a busy machine needs more

			// The file names only one type of master, so the frames ask the finder for the others.
			g_MasterServerList.Load( strMasterFile.c_str(), {} );
			// The two apps take the two ways to a list: the first through the desktop client's
			// session, the second through the master in the file.
			for ( auto [nAppID, pchName] : { std::pair( k_nAppOverCM, "OverCM" ), { k_nAppOverUDP, "OverUDP" } } )
			{
				ListReports_t reports;
				MatchMakingKeyValuePair_t *pFilters = NULL;
				HServerListQuery hList = browser.BeginInternetServerQuery( nAppID, &pFilters, 0, &reports );
				WaitUntil( [&] {
					CClient::Engine().RunFrame();
					return !reports.m_vecResults.empty();
				} );
				EXPECT_STREQ( browser.GetServerQueryItem( hList, 0 )->m_szServerName, pchName );
				browser.ReleaseServerQuery( hList );
			}
			// Without a directory in front, the path would begin with /config; the attached game
			// has to know where the client is installed.
			EXPECT_THAT( CMasterServerList::GetInstalledFileName().Get(), testing::Not( testing::StartsWith( "/config" ) ) );
		},
		strMasterFile );
}
