// Leaderboards, and the numbers about all players of a game.

#include "interfaces/iclientfriends.h"
#include "core1/interface.h"
#include "published/itavokclient.h"
#include "published/itavokuserstats.h"
#include "tests/clientdll/stats/statsworld.h"

namespace
{
// Makes asynchronous leaderboard calls read like synchronous ones: each helper starts a call and
// passes its call handle to WaitForResult(), which returns the result struct. The struct type must
// be the one that belongs to the call. Service() steers the service with text commands and reads
// back what it holds or was sent, so a test can compare both sides. The fixture for global stats
// works the same way and also copies out the history.
class Leaderboards : public CPlayingWorld
{
protected:
	// Looks a board up without creating it, so m_bFound is false for an unknown name.
	LeaderboardLookupResult_t Find( const char *pchName )
	{
		return m_game.WaitForResult< LeaderboardLookupResult_t >( Stats().FindLeaderboard( pchName ) );
	}

	LeaderboardScoreUploaded_t Upload( TavokLeaderboard_t hLeaderboard, int32 nScore, std::vector< int32 > vecDetails = {} )
	{
		// With KeepBest a worse score leaves the entry as it is and m_bScoreChanged false. Without
		// details the count is 0, and data() may then be null.
		return m_game.WaitForResult< LeaderboardScoreUploaded_t >( Stats().UploadLeaderboardScore(
			hLeaderboard, k_ELeaderboardUploadScoreMethodKeepBest, nScore, vecDetails.data(), vecDetails.size() ) );
	}

	EResult Attach( TavokLeaderboard_t hLeaderboard, UGCHandle_t hUGC )
	{
		return m_game.WaitForResult< LeaderboardUGCAttached_t >( Stats().AttachLeaderboardUGC( hLeaderboard, hUGC ) ).m_eResult;
	}
};

class GlobalStats : public CPlayingWorld
{
protected:
	EResult RequestDays( int32 cDays )
	{
		// The request names k_gameIDOfPipe, while the tests read the data back under k_gameID.
		// Both must lead to the same game.
		return m_game.WaitForResult< GlobalStatsFetched_t >( Stats().RequestGlobalStats( k_gameIDOfPipe, cDays ) ).m_eResult;
	}

	EResult RequestPercentages()
	{
		const TavokAPICall_t hCall = Stats().RequestGlobalAchievementPercentages( k_gameIDOfPipe );
		return m_game.WaitForResult< GlobalAchievementPercentagesFetched_t >( hCall ).m_eResult;
	}

	// T selects the overload, so it must fit the stat's type: int64 for kills, double for speed.
	template < class T = int64 >
	std::vector< T > History( const char *pchName, int cRoom = 100 )
	{
		std::vector< T > vecDays( cRoom );
		// The room goes in as bytes, but the return value counts elements, so the vector shrinks
		// to the days that are held. With 100 places and 4 days held the result has 4 elements.
		vecDays.resize( Stats().GetGlobalStatHistory( k_gameID, pchName, vecDays.data(), cRoom * sizeof( T ) ) );
		return vecDays;
	}
};
}  // namespace

TEST_F( Leaderboards, AreFoundOrCreatedAndTakeScoresAndFiles )
{
	// A plain lookup must not create the board, which is why it comes before the call that does.
	EXPECT_FALSE( Find( "laps" ).m_bFound );
	const auto created = m_game.WaitForResult< LeaderboardLookupResult_t >(
		Stats().FindOrCreateLeaderboard( "laps", k_ELeaderboardSortMethodAscending, k_ELeaderboardDisplayTypeSeconds ) );
	ASSERT_TRUE( created.m_bFound );
	const TavokLeaderboard_t hLaps = created.m_hLeaderboard;
	EXPECT_EQ( Service( "field ClientLBSFindOrCreateLB -1 header.3" ), "10" );
	EXPECT_STREQ( Stats().GetLeaderboardName( hLaps ), "laps" );
	EXPECT_EQ( Stats().GetLeaderboardSortMethod( hLaps ), k_ELeaderboardSortMethodAscending );
	EXPECT_EQ( Stats().GetLeaderboardDisplayType( hLaps ), k_ELeaderboardDisplayTypeSeconds );

	Service( "score 1 bob 50" );
	EXPECT_EQ( Find( "laps" ).m_hLeaderboard, hLaps );
	EXPECT_EQ( Stats().GetLeaderboardEntryCount( hLaps ), 1 );
	// The board sorts ascending, so lower is better. Bob has 50 and 60 comes second; 70 is worse
	// than 60 and changes nothing; 40 passes Bob, from rank 2 to rank 1.
	EXPECT_EQ( Upload( hLaps, 60 ).m_nRankNew, 2 );
	EXPECT_FALSE( Upload( hLaps, 70 ).m_bScoreChanged );
	const LeaderboardScoreUploaded_t best = Upload( hLaps, 40, { 1, 2 } );
	EXPECT_TRUE( best.m_bSuccess && best.m_bScoreChanged && best.m_nScore == 40 );
	EXPECT_TRUE( best.m_nRankNew == 1 && best.m_nRankPrevious == 2 );
	EXPECT_EQ( Stats().GetLeaderboardEntryCount( hLaps ), 2 );
	EXPECT_EQ( Attach( hLaps, 77 ), k_EResultOK );
	// The service answers with rank, score, details and file. The details 1 and 2 stand as
	// little-endian 32-bit numbers, hence 01000000 and 02000000.
	EXPECT_EQ( Service( "score 1 alice" ), "1 40 0100000002000000 77" );

	// Result 25 in the reply must fail the upload and also print a warning that names the board.
	Service( "once ClientLBSSetScore reply ClientLBSSetScoreResponse 1=25" );
	EXPECT_THAT( WarningsOf( [&] { EXPECT_FALSE( Upload( hLaps, 1 ).m_bSuccess ); } ),
		HasSubstr( "rate limit has been exceeded for leaderboard laps" ) );
}

TEST_F( Leaderboards, AHandleThatWasNotFoundSendsNothing )
{
	// The service has this board, but the client has not looked it up, so handle 1 is unknown to
	// it. The refused upload still completes and gives back the handle and score that were passed
	// in.
	Service( "leaderboard 10 laps" );
	const LeaderboardScoreUploaded_t refused = Upload( 1, 5 );
	EXPECT_TRUE( !refused.m_bSuccess && refused.m_hLeaderboard == 1 && refused.m_nScore == 5 );
	EXPECT_EQ( Attach( 1, 77 ), k_EResultInvalidParameter );
	EXPECT_THAT( WarningsOf( [&] { EXPECT_STREQ( Stats().GetLeaderboardName( 1 ), "" ); } ),
		HasSubstr( "Unknown leaderboard handle 1 passed to GetLeaderboardName()" ) );
	// A message needs time to arrive, so the counts are read after Settle(). The two answers are
	// joined, and "00" means none of either kind.
	Settle();
	EXPECT_EQ( Service( "count ClientLBSSetScore" ) + Service( "count ClientLBSSetUGC" ), "00" );

	// The number in the reply is signed and the handle is an unsigned 64-bit value. -2 must be
	// sign-extended to 18446744073709551614 and not end up as 4294967294.
	Service( "once ClientLBSFindOrCreateLB reply ClientLBSFindOrCreateLBResponse 1=1 2=-2" );
	EXPECT_EQ( Find( "far" ).m_hLeaderboard, uint64( -2 ) );
}

TEST_F( Leaderboards, DownloadedEntriesStayReadable )
{
	Service( "leaderboard 10 laps" );
	Service( "many-scores 1 5" );
	// The details are 14 bytes: the whole 32-bit numbers 1, 2 and 3, and two bytes left over. The
	// rest does not count, so m_cDetails is 3 below.
	Service( "score 1 bob 35 details=hex:0100000002000000030000000400 ugc=77" );
	const TavokLeaderboard_t hLaps = Find( "laps" ).m_hLeaderboard;
	const auto range = m_game.WaitForResult< LeaderboardEntriesReady_t >(
		Stats().DownloadLeaderboardEntries( hLaps, k_ELeaderboardDataRequestGlobal, 2, 4 ) );
	// Alice has no score on this board, so the list of two users brings one entry.
	const CTavokID rgUsers[] = { m_idAlice, m_idBob };
	const auto listed =
		m_game.WaitForResult< LeaderboardEntriesReady_t >( Stats().DownloadLeaderboardEntriesForUsers( hLaps, rgUsers, 2 ) );
	EXPECT_TRUE( range.m_hEntries == 1 && range.m_cEntries == 3 && range.m_hLeaderboard == hLaps );
	EXPECT_TRUE( listed.m_hEntries == 2 && listed.m_cEntries == 1 );

	LeaderboardEntryRecord_t entry;
	int32 rgnDetails[2] = {};
	// The first download is read after the second has completed. Its range starts at rank 2, so
	// index 1 is rank 3, which is Bob. With room for two details, two are copied, while m_cDetails
	// still tells the full number.
	ASSERT_TRUE( Stats().GetDownloadedLeaderboardEntry( range.m_hEntries, 1, &entry, rgnDetails, 2 ) );
	EXPECT_TRUE( entry.m_tavokIDUser == m_idBob && entry.m_nGlobalRank == 3 && entry.m_nScore == 35 && entry.m_hUGC == 77 );
	EXPECT_EQ( entry.m_cDetails, 3 );
	IClientFriends &friends = m_game.Get( &IClientEngine::GetIClientFriends );
	// The name may arrive later than the entries, so the test polls for it. The std::string makes
	// this a comparison of text and not of pointers.
	WaitUntil( [&] { return friends.GetFriendPersonaName( m_idBob ) == std::string( "bob" ); } );
	EXPECT_THAT( rgnDetails, ElementsAre( 1, 2 ) );
	EXPECT_TRUE( Stats().GetDownloadedLeaderboardEntry( listed.m_hEntries, 0, &entry, NULL, 0 ) );
	// None of these may reach an entry: handle 0, a handle not given out yet, one that would
	// become 1 if cut to 32 bits, an index equal to the count of 3, and a negative index.
	for ( auto [hEntries, iEntry] : { std::pair( 0ull, 0 ), { 3, 0 }, { 1ull << 32 | 1, 0 }, { 1, 3 }, { 1, -1 } } )
		EXPECT_FALSE( Stats().GetDownloadedLeaderboardEntry( hEntries, iEntry, &entry, NULL, 0 ) );

	// A list of 100 users is taken, and one of 101 is refused at once with call handle 0. A single
	// account of another type, here a game server, refuses the whole list.
	std::vector< CTavokID > vecUsers( 101, m_idBob );
	EXPECT_EQ( Stats().DownloadLeaderboardEntriesForUsers( hLaps, vecUsers.data(), 101 ), 0u );
	EXPECT_NE( Stats().DownloadLeaderboardEntriesForUsers( hLaps, vecUsers.data(), 100 ), 0u );
	vecUsers[1].SetEAccountType( k_EAccountTypeGameServer );
	EXPECT_EQ( Stats().DownloadLeaderboardEntriesForUsers( hLaps, vecUsers.data(), 2 ), 0u );
}

TEST_F( GlobalStats, EveryCallCompletesWithoutAConnection )
{
	Service( "leaderboard 10 laps" );
	// While the link is up, the client gets the schema and learns of board 1. The calls below then
	// fail for want of a connection and not because the handle is unknown.
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	ASSERT_TRUE( m_game.WaitForResult< LeaderboardLookupResult_t >( Stats().FindLeaderboard( "laps" ) ).m_bFound );
	m_ui.LogOff();

	// The calls start before time moves, so they wait side by side. Each has to complete, since a
	// game waits for its result, but they end differently: a timeout for the file, no connection
	// for the global stats.
	const TavokAPICall_t hFind = Stats().FindLeaderboard( "laps" );
	const TavokAPICall_t hDownload = Stats().DownloadLeaderboardEntries( 1, k_ELeaderboardDataRequestGlobal, 1, 2 );
	const TavokAPICall_t hUpload = Stats().UploadLeaderboardScore( 1, k_ELeaderboardUploadScoreMethodKeepBest, 1, NULL, 0 );
	const TavokAPICall_t hAttach = Stats().AttachLeaderboardUGC( 1, 77 );
	const TavokAPICall_t hPlayers = Stats().GetNumberOfCurrentPlayers();
	const TavokAPICall_t hGlobal = Stats().RequestGlobalStats( k_gameID, 0 );
	Stats().RequestCurrentStats( k_gameIDOfPipe );
	AdvanceUntil( [&] { return m_game.BHasCallback( UserStatsFetched_t::k_iCallback ); }, 200, 20 );

	EXPECT_EQ( m_game.WaitFor< UserStatsFetched_t >().m_eResult, k_EResultOK ) << "the schema is held";
	EXPECT_FALSE( m_game.WaitForResult< LeaderboardLookupResult_t >( hFind ).m_bFound );
	EXPECT_EQ( m_game.WaitForResult< LeaderboardEntriesReady_t >( hDownload ).m_hEntries, 0u );
	EXPECT_FALSE( m_game.WaitForResult< LeaderboardScoreUploaded_t >( hUpload ).m_bSuccess );
	EXPECT_EQ( m_game.WaitForResult< LeaderboardUGCAttached_t >( hAttach ).m_eResult, k_EResultTimeout );
	EXPECT_FALSE( m_game.WaitForResult< CurrentPlayerCountResult_t >( hPlayers ).m_bSuccess );
	EXPECT_EQ( m_game.WaitForResult< GlobalStatsFetched_t >( hGlobal ).m_eResult, k_EResultNoConnection );
}

TEST_F( GlobalStats, ThePlayerCountIsAskedOnceInFiveMinutes )
{
	auto Players = [&]( TavokAPICall_t hCall ) {
		const auto result = m_game.WaitForResult< CurrentPlayerCountResult_t >( hCall );
		return std::pair( result.m_bSuccess, result.m_cPlayers );
	};
	// Result 2 is a failure. Its count of 5 is passed on but not kept, for the next call asks the
	// service again.
	Service( "once ClientGetNumberOfCurrentPlayersDP reply ClientGetNumberOfCurrentPlayersDPResponse 1=2 2=5" );
	EXPECT_EQ( Players( Stats().GetNumberOfCurrentPlayers() ), std::pair( false, 5 ) );

	Service( "player-count 10 42" );
	// The list is built before the loop body runs, so both calls are under way before either is
	// waited for. They share one message, which makes 2 with the failed one.
	for ( TavokAPICall_t hCall : { Stats().GetNumberOfCurrentPlayers(), Stats().GetNumberOfCurrentPlayers() } )
		EXPECT_EQ( Players( hCall ), std::pair( true, 42 ) );
	EXPECT_EQ( Service( "count ClientGetNumberOfCurrentPlayersDP" ), "2" );

	Service( "player-count 10 43" );
	// After 200 seconds the 42 still serves. Another 102 make 302, past the 300 of the rule, and
	// the new number is fetched.
	Advance( 200 );
	EXPECT_EQ( Players( Stats().GetNumberOfCurrentPlayers() ), std::pair( true, 42 ) );
	Advance( 102 );
	EXPECT_EQ( Players( Stats().GetNumberOfCurrentPlayers() ), std::pair( true, 43 ) );
}

TEST_F( GlobalStats, AchievementsAreWalkedFromTheMostCommon )
{
	// Names match without regard to case. UNKNOWN is not in the schema and is left out, though its
	// 99 would put it first.
	Service( "percentage 10 winner 12.5" );
	Service( "percentage 10 WALKER 80" );
	Service( "percentage 10 COLLECTOR 1" );
	Service( "percentage 10 UNKNOWN 99" );
	Service( "unlock alice 10 WINNER" );
	// The percentages belong to the achievements of the schema, and that is not loaded before the
	// stats request.
	EXPECT_EQ( RequestPercentages(), k_EResultInvalidState );
	ASSERT_EQ( m_game.Request(), k_EResultOK );

	auto Walk = [&] {
		std::string strWalk;
		// Seven bytes hold six letters and the terminator, so COLLECTOR must come out cut to
		// COLLEC.
		char szName[7];
		float flPercent;
		bool bAchieved;
		// A negative index ends the walk, even at the first call when no percentages are held.
		// Otherwise the index is the cursor for the next call.
		for ( int32 i = Stats().GetMostAchievedAchievementInfo( k_gameID, szName, sizeof( szName ), &flPercent, &bAchieved );
			  i >= 0;
			  i = Stats().GetNextMostAchievedAchievementInfo( k_gameID, i, szName, sizeof( szName ), &flPercent, &bAchieved ) )
			strWalk += std::string( szName ) + ( bAchieved ? "+" : "-" ) + testing::PrintToString( flPercent ) + ' ';
		return strWalk;
	};
	EXPECT_EQ( Walk(), "" );
	EXPECT_EQ( RequestPercentages(), k_EResultOK );
	// The order runs from 80 down to 0. EXPLORER has no percentage at the service and is listed
	// last with 0; the plus marks what Alice has unlocked.
	const std::string strWalk = "WALKER-80 WINNER+12.5 COLLEC-1 EXPLOR-0 ";
	EXPECT_EQ( Walk(), strWalk );
	float flPercent = 0;
	EXPECT_TRUE( Stats().GetAchievementAchievedPercent( k_gameID, "Winner", &flPercent ) && flPercent == 12.5f );
	EXPECT_FALSE( Stats().GetAchievementAchievedPercent( k_gameID, "UNKNOWN", &flPercent ) );

	CSpewCapture spew;
	m_ui.Utils().SetOfflineMode( true );
	// A server error, an empty body and a text with unclosed braces each fail the request. The
	// walk after them must still give the percentages from before.
	for ( const char *pchRule : { "status=500", "body=\"\"", "body=\"a { b {\"" } )
	{
		Service( std::string( "http /ITavokUserStats/* " ) + pchRule );
		EXPECT_EQ( RequestPercentages(), k_EResultFail ) << pchRule;
	}
	EXPECT_EQ( Walk(), strWalk );
	// In offline mode the request's header must permit a cache to answer with a copy that has
	// expired.
	EXPECT_EQ( Service( "http-field /ITavokUserStats/* -1 header.Cache-Control" ), "max-stale=111600" );
}

TEST_F( GlobalStats, TheHistoryMovesWithTheServicesDay )
{
	// The total lies above the 32-bit range, so a value narrowed on its way would show.
	Service( "global-stat 10 kills 5000000000" );
	Service( "global-stat 10 kills 7 day=998" );
	Service( "global-stat 10 speed 2.5" );
	Service( "global-stat 10 speed 0.25 day=1000" );
	EXPECT_EQ( RequestDays( 4 ), k_EResultInvalidState );
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	int64 lTotal = 0;
	double flTotal = 0;
	EXPECT_FALSE( Stats().GetGlobalStat( k_gameID, "kills", &lTotal ) );

	EXPECT_EQ( RequestDays( 4 ), k_EResultOK );
	EXPECT_TRUE( Stats().GetGlobalStat( k_gameID, "kills", &lTotal ) && lTotal == 5'000'000'000 );
	EXPECT_TRUE( Stats().GetGlobalStat( k_gameID, "speed", &flTotal ) && flTotal == 2.5 );
	// The overloads do not convert: speed is a floating-point stat and cannot be read as an
	// integer.
	EXPECT_FALSE( Stats().GetGlobalStat( k_gameID, "speed", &lTotal ) );
	// The newest day comes first. The service is at day 1000, so the 7 of day 998 stands at index
	// 2.
	EXPECT_THAT( History( "kills" ), ElementsAre( 0, 0, 7, 0 ) );
	EXPECT_THAT( History< double >( "speed", 2 ), ElementsAre( 0.25, 0 ) );

	// Day 1001 stands twice in this reply.
	Service( "once ClientUGSGetGlobalStats reply ClientUGSGetGlobalStatsResponse 1=1 2=u32:5 3=1001 4={ 1=1001 2={ 1=2 2=1 } } "
			 "4={ 1=1001 2={ 1=1 2=9 } }" );
	EXPECT_EQ( RequestDays( 1 ), k_EResultOK );
	// The request names day 1000 and 4 days, which is what the first answer left here, and not the
	// single day of this call.
	EXPECT_EQ(
		Service( "field ClientUGSGetGlobalStats -1 4" ) + ' ' + Service( "field ClientUGSGetGlobalStats -1 5" ), "1000 4" );
	// The later block for a day replaces the earlier one as a whole, so day 1001 has kills 9 and
	// speed 0. The window stays 4 days long, and day 997 drops out.
	EXPECT_THAT( History( "kills" ), ElementsAre( 9, 0, 0, 7 ) );
	EXPECT_THAT( History< double >( "speed", 2 ), ElementsAre( 0, 0.25 ) );

	// The day jumps so far that no held day stays in the window. The 90 days are cut to 60 before
	// sending, and 60 zeros are left.
	Service( "once ClientUGSGetGlobalStats reply ClientUGSGetGlobalStatsResponse 1=1 2=u32:5 3=2000000000" );
	EXPECT_EQ( RequestDays( 90 ), k_EResultOK );
	EXPECT_EQ( Service( "field ClientUGSGetGlobalStats -1 2" ), "60" );
	EXPECT_EQ( History( "kills" ), std::vector< int64 >( 60 ) );
}

using OldGame = CStatsWorld;

TEST_F( OldGame, ReadsStatsAndShortEntriesThroughItsOwnVersion )
{
	Service( "leaderboard 10 laps" );
	Service( "score 1 bob 35 ugc=77" );
	// The account logs on in this process, and the game attaches to the same client from its own.
	CClient ui = CClient::Global();
	ui.LogOn( "alice" );
	RunHostProcess( [] {
		CClient game = CClient::Attach( k_nApp );
		// Both interfaces are asked for by their older version strings, so the calls below run
		// through the older interface classes.
		auto *pClient = static_cast< ITavokClient012 * >( CreateInterface( ITavokClient012::k_pchInterfaceVersion, NULL ) );
		auto *pStats = static_cast< ITavokUserStats005 * >(
			pClient->GetITavokGenericInterface( game.GetUser(), game.GetPipe(), ITavokUserStats005::k_pchInterfaceVersion ) );
		pStats->RequestCurrentStats();
		game.WaitFor< UserStatsFetched_t >();
		EXPECT_TRUE( pStats->SetStat( "kills", 3 ) && pStats->StoreStats() );
		game.WaitFor< UserStatsCommitted_t >();

		// Board 1 is downloaded without a lookup before it; the entries do not need one.
		const auto ready = game.WaitForResult< LeaderboardEntriesReady_t >(
			pStats->DownloadLeaderboardEntries( 1, k_ELeaderboardDataRequestGlobal, 1, 1 ) );
		// The second element is a guard. Bob's entry has file 77, so a write that goes past the
		// short entry would change the guard from its initial state.
		ShortLeaderboardEntry_t rgEntries[2];
		EXPECT_TRUE( pStats->GetDownloadedLeaderboardEntry( ready.m_hEntries, 0, &rgEntries[0], NULL, 0 ) );
		EXPECT_EQ( rgEntries[0].m_nScore, 35 );
		EXPECT_EQ( rgEntries[1].m_tavokIDUser, CTavokID() ) << "the file's handle must not be written behind the entry";
	} );
	EXPECT_EQ( Service( "user-stat alice 10 kills" ), "3" );
}
