// Requests, stores and the service's notices: what the game reads must end up equal to what the service holds.

#include "clientdll/engine/tavokengine.h"
#include "clientdll/stats/userstats.h"
#include "clientdll/user/user.h"
#include "common/jobs/jobmgr.h"
#include "tests/clientdll/stats/statsworld.h"
#include "tests/fixture/blockedpool.h"

#include <filesystem>

using StatsRequest = CPlayingWorld;
using StatsAccounts = CPlayingWorld;
using StatsOffline = CStatsWorld;
using StatsOfGameProcess = CStatsWorld;

// Sets up stores whose reply is held back, for the tests in which something else happens while a
// store is under way. A test changes values through the game, starts a store, and uses Service()
// to hold, silence, refuse or release the exchange. It then compares the service's values with the
// game's. The waits between these steps matter, since the engine works on its own and a later
// change could otherwise join an earlier message.
class StatsStore : public CPlayingWorld
{
protected:
	// The reply to the first store is held back, so the job makes a second pass for "EXPLORER" after "release
	// ClientStoreUserStats2".
	void BeginTwoPasses()
	{
		// A failed ASSERT leaves just this helper and not the test that called it.
		ASSERT_EQ( m_game.Request(), k_EResultOK );
		Service( "once ClientStoreUserStats2 hold; usual" );
		m_game.Unlock( "WINNER" );
		Stats().StoreStats( k_gameID );
		// The first store must have reached the service before EXPLORER is unlocked. Otherwise
		// both achievements could go out in one message, and no second pass would be needed.
		WaitForMessages( "ClientStoreUserStats2" );
		m_game.Unlock( "EXPLORER" );
		Stats().StoreStats( k_gameID );
	}
};

namespace
{
// The answer comes twice, as the call's result and as a callback. The helper takes both, so that a
// later WaitFor() does not find the callback of this request.
EResult RequestOf( CGame &game, CTavokID tavokID, CGameID gameID = k_gameID )
{
	const auto result = game.WaitForResult< UserStatsFetched_t >( game.Stats().RequestUserStats( tavokID, gameID ) );
	EXPECT_EQ( result.m_tavokIDUser, tavokID );
	EXPECT_EQ( game.WaitFor< UserStatsFetched_t >().m_eResult, result.m_eResult );
	return result.m_eResult;
}

std::vector< std::string > TakeAnnouncements( CClient &client )
{
	// Takes the announcements off the client's queue and keeps their order, so a second call
	// returns those that came since.
	std::vector< std::string > vecNames;
	for ( const UserAchievementStored_t &stored : client.TakeAll< UserAchievementStored_t >() )
		vecNames.push_back( stored.m_szName );
	return vecNames;
}
}  // namespace

TEST_F( StatsRequest, TellsWhatIsHeldAndFollowsANewSchema )
{
	Service( "user-stat alice 10 kills 7" );
	Service( "user-stat alice 10 coins 3" );
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	// Field 3 is -1 as long as the client holds no schema.
	EXPECT_EQ( Service( "field ClientGetUserStats 0 3:signed" ), "-1" );
	// This value is not stored. It has to outlive the change of schema that follows.
	m_game.Set( "speed", 1.5f );

	Service( "drop-stat 10 coins" );
	Service( "stat 10 5 gems default=4" );
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	// The second request tells the checksum of the values held. The unsent speed has no part in
	// it, or it would differ from the service's own.
	EXPECT_EQ( Service( "field ClientGetUserStats 1 2" ), Service( "stats-crc alice 10" ) );
	EXPECT_EQ( Service( "field ClientGetUserStats 1 3" ), "8" );
	// The new schema keeps what both versions have, including the unsent speed. The added gems
	// starts at its default of 4, and the dropped coins can no longer be read.
	EXPECT_EQ( m_game.Stat( "kills" ), 7 );
	EXPECT_EQ( m_game.Stat< float >( "speed" ), 1.5f );
	EXPECT_EQ( m_game.Stat( "gems" ), 4 );
	EXPECT_FALSE( m_game.Stat( "coins" ) );
}

TEST_F( StatsRequest, AnAnswerAboutAnotherUserServesForTenSeconds )
{
	Service( "user-stat bob 10 kills 3" );
	Service( "unlock bob 10 WINNER at=1500000000" );
	EXPECT_EQ( RequestOf( m_game, m_idBob ), k_EResultOK );
	Service( "user-stat bob 10 kills 4" );
	// The message counts start anew here, so the "0" below shows that the second request was
	// answered without the service.
	Service( "forget" );
	EXPECT_EQ( RequestOf( m_game, m_idBob ), k_EResultOK );
	EXPECT_EQ( Service( "count ClientGetUserStats" ), "0" );

	// Eleven seconds are past the ten, so Bob's 4 is fetched now.
	Advance( 11 );
	EXPECT_EQ( RequestOf( m_game, m_idBob ), k_EResultOK );
	int32 nKills = 0;
	bool bAchieved = false;
	RTime32 rtUnlocked = 0;
	EXPECT_TRUE( Stats().GetUserStat( m_idBob, k_gameID, "kills", &nKills ) && nKills == 4 );
	EXPECT_TRUE( Stats().GetUserAchievement( m_idBob, k_gameID, "WINNER", &bAchieved, &rtUnlocked ) && bAchieved );
	EXPECT_EQ( rtUnlocked, 1500000000u );
	EXPECT_FALSE( m_game.Stat( "kills" ) ) << "Bob's values are not Alice's";
	// Another user's values are held in memory but get no file of their own.
	EXPECT_FALSE( std::filesystem::exists( ValuesFile( m_idBob ) ) );
	EXPECT_EQ( RequestOf( m_game, CTavokID( 5 ) ), k_EResultInvalidParameter );
}

TEST_F( StatsRequest, ARefusalOfOwnStatsHoldsUntilTheConnectionEnds )
{
	// Result 15 reaches the game as k_EResultAccessDenied.
	Service( "once ClientGetUserStats reply ClientGetUserStatsResponse 2=15" );
	EXPECT_EQ( m_game.Request( k_gameID ), k_EResultAccessDenied );
	// The ten seconds of other users' answers do not apply here: after eleven the refusal still
	// stands, and the count stays at one message.
	Advance( 11 );
	EXPECT_EQ( RequestOf( m_game, m_idAlice ), k_EResultAccessDenied );
	EXPECT_EQ( Service( "count ClientGetUserStats" ), "1" );

	// The refusal belongs to the connection, so after a new logon the service is asked again.
	m_ui.LogOff();
	m_ui.LogOn( "alice" );
	EXPECT_EQ( m_game.Request( k_gameID ), k_EResultOK );
}

TEST_F( StatsRequest, FaultyRepliesAreReportedAndLeaveWhatWasHeld )
{
	CSpewCapture spew;
	// The reply reports success but has no schema, and the client holds none yet, so the request
	// must fail.
	Service( "once ClientGetUserStats reply ClientGetUserStatsResponse 2=1" );
	EXPECT_EQ( m_game.Request(), k_EResultFail );
	EXPECT_THAT( spew.Take(), HasSubstr( "Missing schema in server response" ) );

	ASSERT_EQ( m_game.Request(), k_EResultOK );
	// This time a schema is held. The unreadable one fails the request but must not replace it, so
	// kills can still be read.
	Service( "once ClientGetUserStats reply ClientGetUserStatsResponse 2=1 4=hex:00ff" );
	EXPECT_EQ( m_game.Request(), k_EResultFail );
	EXPECT_THAT( spew.Take(), HasSubstr( "Failed to init schema from server response" ) );
	EXPECT_EQ( m_game.Stat( "kills" ), 0 );

	// Each faulty part is skipped with a warning, and the request still succeeds: stat 77 does not
	// exist, stat 1 has no unlock times, and stat 8 comes with 31 times where 32 are due.
	Service( "once ClientGetUserStats reply ClientGetUserStatsResponse 2=1 3=9 5={ 1=77 2=1 } 5={ 1=8 2=1 } 6={ 1=1 2=u32:5*32 } "
			 "6={ 1=8 2=u32:5*31 }" );
	EXPECT_EQ( m_game.Request(), k_EResultOK );
	EXPECT_THAT( spew.Take(),
		testing::AllOf( HasSubstr( "Unexpected StatID 77" ), HasSubstr( "The Stat's type is actually 1" ),
			HasSubstr( "Incorrect number of unlock times for achievement [8]" ) ) );
	// The value 1 of stat 8 unlocks WINNER. As the block with 31 times was refused, its time is
	// not the 5 from there.
	EXPECT_EQ( m_game.UnlockTime( "WINNER" ), 1191999600u );
}

TEST_F( StatsRequest, KeepsTheUnlockTimeOfAnAchievementThatWasNotSentYet )
{
	Service( "unlock alice 10 EXPLORER at=1500000000" );
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	m_game.Unlock( "WINNER" );
	// The time is read back and not assumed, since the client sets it at the unlock.
	const RTime32 rtWinner = m_game.UnlockTime( "WINNER" );
	ASSERT_GT( rtWinner, 1500000000u );

	// The checksum is unchanged, so the reply has no values. Its block has a new time for EXPLORER, and none for WINNER.
	Service( "once ClientGetUserStats reply ClientGetUserStatsResponse 2=1 3=" + Service( "stats-crc alice 10" ) +
		" 6={ 1=8 2=u32:0 2=u32:1400000000 2=u32:0*30 }" );
	// The block counts 1 + 1 + 30 = 32 times. The 0 in WINNER's place means that the service has
	// none, and must not erase the time of the unsent unlock.
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	EXPECT_EQ( m_game.UnlockTime( "EXPLORER" ), 1400000000u );
	EXPECT_EQ( m_game.UnlockTime( "WINNER" ), rtWinner );
}

TEST_F( StatsRequest, TheLimitUnloadsTheOldestButNoUnsentChangesAndNoRunningGamesOwn )
{
	for ( const char *pchGame : { "20", "30" } )
		Service( std::string( "stat " ) + pchGame + " 1 kills" );
	const CGameID gameChanged = CGameID::FromAppID( 20 ), gameThird = CGameID::FromAppID( 30 );
	Stats().SetMaxStatsLoaded( 3 );
	EXPECT_EQ( m_game.Request( gameChanged ), k_EResultOK );
	// An unsent change must keep this set loaded, although it is the oldest.
	EXPECT_TRUE( Stats().SetStat( gameChanged, "kills", 5 ) );
	for ( CTavokID tavokID : { m_idBob, m_idAlice } )
	{
		// The sets need different ages, or it would be open which one is the oldest.
		Advance( 0.1 );
		EXPECT_EQ( RequestOf( m_game, tavokID ), k_EResultOK );
	}

	// This is the fourth set where three are allowed. Game 20 is the oldest but has unsent
	// changes, so Bob's goes, and Alice's for the first game stays.
	EXPECT_EQ( m_game.Request( gameThird ), k_EResultOK );
	EXPECT_EQ( m_game.WaitFor< UserStatsEvicted_t >().m_tavokIDUser, m_idBob );
	EXPECT_EQ( m_game.Stat( "kills" ), 0 );

	// With a limit of 1, Alice's set for the first game goes. Game 20 still stays for its unsent
	// kills, so the limit can be exceeded.
	Stats().SetMaxStatsLoaded( 1 );
	EXPECT_EQ( m_game.Request( gameThird ), k_EResultOK );
	EXPECT_EQ( m_game.WaitFor< UserStatsEvicted_t >().m_tavokIDUser, m_idAlice );
	EXPECT_EQ( Stats().GetNumStats( k_gameID ), 0u ) << "the schema goes with its last user";
	int32 nKills = 0;
	EXPECT_TRUE( Stats().GetStat( gameChanged, "kills", &nKills ) && nKills == 5 );

	// Two games run, and the first one loads another player's stats.
	CGame third( m_ui, gameThird.AppID() );
	{
		CSpewCapture spew;  // the engine minds that the games are its own process
		// The pipes are tied to their games here. In the evictions above, the first game's own set
		// could still be unloaded.
		m_game.Utils().SetAppIDForCurrentPipe( k_nApp, true );
		third.Utils().SetAppIDForCurrentPipe( gameThird.AppID(), true );
	}
	// Bob's set needs a place under the limit of 1. The third game's set has no unsent changes by
	// now and must stay because that game runs.
	EXPECT_EQ( RequestOf( m_game, m_idBob ), k_EResultOK );
	EXPECT_TRUE( third.Set( "kills", 1 ) );
}

TEST_F( StatsStore, OnlyAchievementsBreakTheFiveMinuteRule )
{
	// Before the values are loaded there is nothing to store, and the call is refused.
	EXPECT_FALSE( Stats().StoreStats( k_gameID ) );
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	// A store without changes succeeds and sends no message.
	EXPECT_EQ( m_game.Store(), k_EResultOK );
	EXPECT_EQ( Service( "count ClientStoreUserStats2" ), "0" );

	// Returns what the service holds after the store. Store() reports success even when the number
	// is kept back, so the result alone would not show it.
	auto StoreKills = [&]( int32 nKills ) {
		m_game.Set( "kills", nKills );
		EXPECT_EQ( m_game.Store(), k_EResultOK );
		return Service( "user-stat alice 10 kills" );
	};
	EXPECT_EQ( StoreKills( 1 ), "1" );
	// The 2 falls within five minutes of the first store and stays here.
	EXPECT_EQ( StoreKills( 2 ), "1" );
	// The achievement goes out at once and takes the current kills along.
	m_game.Unlock( "WINNER" );
	EXPECT_EQ( StoreKills( 3 ), "3" );
	EXPECT_THAT( TakeAnnouncements( m_ui ), ElementsAre( "WINNER" ) );
	// The five minutes count from the store with WINNER: at 200 seconds the 4 is kept back, at 301
	// the 5 goes out.
	Advance( 200 );
	EXPECT_EQ( StoreKills( 4 ), "3" );
	Advance( 101 );
	EXPECT_EQ( StoreKills( 5 ), "5" );
}

TEST_F( StatsOfGameProcess, AreStoredWhenTheProcessEnds )
{
	// The engine must outlive the game, so the client logs on here and the game runs in a process
	// of its own.
	CClient ui = CClient::Global();
	ui.LogOn( "alice" );
	CHostProcess process( [] {
		CClient client = CClient::Attach();
		CGame game( client );
		game.Utils().SetAppIDForCurrentPipe( k_nApp, true );
		ASSERT_EQ( game.Request(), k_EResultOK );
		game.Set( "kills", 1 );
		ASSERT_EQ( game.Store(), k_EResultOK );
		// No store follows this change. The engine has to send it when the process is gone, though
		// the last store was moments ago.
		game.Set( "kills", 2 );
		TellParent( "playing" );
		HearParent();
	} );
	// Without this message the kill could come before kills is set to 2.
	ASSERT_EQ( process.Hear(), "playing" );
	EXPECT_EQ( Service( "user-stat alice 10 kills" ), "1" );
	// A kill leaves the game no chance to run code of its own, so the store has to come from the
	// engine.
	process.Kill();
	WaitForService( "user-stat alice 10 kills", "2" );
}

TEST_F( StatsStore, TakesOverRevertedValuesAndKeepsWhatWasNotConfirmed )
{
	Service( "user-stat alice 10 coins 3" );
	// The service will refuse the 99, and its 3 must then replace the game's number. WINNER from
	// the same store is kept.
	Service( "refuse-stat 10 coins" );
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	m_game.Set( "coins", 99 );
	m_game.Unlock( "WINNER" );
	EXPECT_EQ( m_game.Store(), k_EResultInvalidParameter );
	EXPECT_EQ( m_game.Stat( "coins" ), 3 );

	// Without an answer the store ends in a timeout, and EXPLORER must count as not sent.
	Service( "once ClientStoreUserStats2 silence" );
	m_game.Unlock( "EXPLORER" );
	Stats().StoreStats( k_gameID );
	WaitForMessages( "ClientStoreUserStats2", 2 );
	AdvanceUntil( [&] { return m_game.BHasCallback( UserStatsCommitted_t::k_iCallback ); }, 40, 5 );
	EXPECT_EQ( m_game.WaitFor< UserStatsCommitted_t >().m_eResult, k_EResultTimeout );

	// Result 20 is another failure, so COLLECTOR is unconfirmed as well.
	Service( "once ClientStoreUserStats2 reply ClientStoreUserStatsResponse 2=20" );
	m_game.Unlock( "COLLECTOR" );
	EXPECT_EQ( m_game.Store(), EResult( 20 ) );
	// More than five minutes later one store carries both unconfirmed achievements.
	Advance( 301 );
	EXPECT_EQ( m_game.Store(), k_EResultOK );
	EXPECT_EQ( Service( "unlocked alice 10" ), "COLLECTOR EXPLORER WINNER" );
	// An achievement is announced once, however many stores it takes to reach the service.
	EXPECT_THAT( TakeAnnouncements( m_game ), ElementsAre( "WINNER", "EXPLORER", "COLLECTOR" ) );
}

TEST_F( StatsStore, OutOfDateLeadsToAMergeAndASecondStore )
{
	ASSERT_EQ( m_game.Request( k_gameID ), k_EResultOK );
	// The service changes behind the client's back, so the store below is made from old values and
	// is refused as out of date.
	Service( "unlock alice 10 EXPLORER at=1500000000" );
	m_game.Unlock( "WINNER" );
	EXPECT_EQ( m_game.Store(), k_EResultOK );

	// One Store() of the game covers the refused message, the merge and the second message.
	// EXPLORER came by the merge, so it is not announced as earned here.
	EXPECT_EQ( Service( "count ClientStoreUserStats2" ), "2" );
	EXPECT_EQ( Service( "unlocked alice 10" ), "EXPLORER WINNER" );
	EXPECT_EQ( m_game.Unlocked(), "EXPLORER WINNER" );
	EXPECT_THAT( TakeAnnouncements( m_game ), ElementsAre( "WINNER" ) );
}

TEST_F( StatsStore, ChangesNoticesAndAResetWhileAStoreWaits )
{
	// Compares both sides directly, so the check holds whatever the values are at that moment.
	// value() throws if a stat cannot be read.
	auto ExpectEqualToService = [&] {
		for ( const char *pchStat : { "kills", "coins", "steps" } )
			EXPECT_EQ(
				std::to_string( m_game.Stat( pchStat ).value() ), Service( std::string( "user-stat alice 10 " ) + pchStat ) );
		EXPECT_EQ( m_game.Unlocked(), Service( "unlocked alice 10" ) );
	};
	// The notices below change the service's values while a store is held. With this setting the
	// held store is still taken afterwards and not refused as out of date.
	Service( "set check-crc=0" );
	ASSERT_EQ( m_game.Request(), k_EResultOK );

	Service( "once ClientStoreUserStats2 hold; usual" );
	m_game.Set( "kills", 5 );
	m_game.Unlock( "WINNER" );
	Stats().StoreStats( k_gameID );
	WaitForMessages( "ClientStoreUserStats2" );

	// The notices overwrite a number that was not sent, but not an achievement.
	m_game.Set( "kills", 6 );
	m_game.Set( "coins", 1 );
	Service( "user-stat alice 10 coins 40 push=1" );
	Service( "unlock alice 10 EXPLORER push=1" );
	// There is one callback for each notice. Both must have been worked in before the values are
	// compared.
	for ( int i = 0; i < 2; i++ )
		EXPECT_EQ( m_game.WaitFor< UserStatsFetched_t >().m_tavokIDUser, m_idAlice );
	EXPECT_EQ( m_game.Stat( "coins" ), 40 );
	EXPECT_EQ( m_game.Unlocked(), "EXPLORER WINNER" );
	EXPECT_THAT( TakeAnnouncements( m_game ), ElementsAre( "WINNER", "EXPLORER" ) );

	m_game.Unlock( "COLLECTOR" );
	EXPECT_EQ( m_game.Store(), k_EResultOK ) << "joins the store that waits";
	EXPECT_EQ( Service( "count ClientStoreUserStats2" ), "1" );
	// The next hold must be in place before the release, as the second pass follows at once.
	Service( "once ClientStoreUserStats2 hold; usual" );
	Service( "release ClientStoreUserStats2" );
	EXPECT_EQ( m_game.WaitFor< UserStatsCommitted_t >().m_eResult, k_EResultOK );
	WaitForMessages( "ClientStoreUserStats2", 2 );
	// The second pass is held, so the service has the 5 of the first pass.
	EXPECT_EQ( Service( "user-stat alice 10 kills" ), "5" );

	// Muting the response lets the service take the second pass while the client goes on waiting
	// for its confirmation.
	Service( "mute ClientStoreUserStatsResponse" );
	Service( "release ClientStoreUserStats2" );
	Service( "unmute ClientStoreUserStatsResponse" );
	ExpectEqualToService();

	// The service has taken the second pass, but its confirmation is still on the way. "kills" can fall only with the flag.
	EXPECT_TRUE( Stats().ResetAllStats( k_gameID, true ) );
	EXPECT_EQ( m_game.WaitFor< UserStatsCommitted_t >().m_eResult, k_EResultOK );
	// Supplies the confirmation that was muted, for the store with index 1. The reset can then go
	// out as the third message.
	Service( "answer ClientStoreUserStats2 1 821 2=1" );
	WaitForMessages( "ClientStoreUserStats2", 3 );
	Settle();
	// Field 5 is the flag that lets numbers fall. It is 0 in the second store and 1 in the third,
	// so the reset must not slip into the pass that was already out.
	EXPECT_EQ( Service( "field ClientStoreUserStats2 1 5" ) + Service( "field ClientStoreUserStats2 2 5" ), "01" );
	EXPECT_EQ( Service( "user-stats alice 10" ), "1=0 3=0 8=0" );
	ExpectEqualToService();
	EXPECT_THAT( m_game.TakeAll< UserStatsCommitted_t >(), IsEmpty() ) << "further passes report nothing";
}

TEST_F( StatsStore, AFurtherPassThatFailsIsRepeatedAfterTheNextRequest )
{
	BeginTwoPasses();
	// The first pass is answered as usual, so this refusal meets the second, and EXPLORER stays
	// behind.
	Service( "once ClientStoreUserStats2 reply ClientStoreUserStatsResponse 2=20" );
	Service( "release ClientStoreUserStats2" );
	WaitForMessages( "ClientStoreUserStats2", 2 );
	Settle();
	EXPECT_EQ( Service( "unlocked alice 10" ), "WINNER" );

	Advance( 301 );
	// The reply has the same checksum and no values. The request brings nothing new, yet the
	// changes that were left must go out after it.
	Service( "once ClientGetUserStats reply ClientGetUserStatsResponse 2=1 3=" + Service( "stats-crc alice 10" ) );
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	WaitForService( "unlocked alice 10", "EXPLORER WINNER" );
}

TEST_F( StatsStore, AFurtherPassGoesOutInTheNextSession )
{
	BeginTwoPasses();
	{
		// With the disk blocked, the job cannot reach its second pass before the link is gone.
		// When the scope ends, the disk is free and the pass is left for the next logon.
		CBlockedPool disk;
		Service( "release ClientStoreUserStats2" );
		Settle();
		Service( "drop" );
		m_ui.WaitFor< TavokServersDisconnected_t >();
	}
	m_ui.LogOn( "alice" );
	WaitForService( "unlocked alice 10", "EXPLORER WINNER" );
}

TEST_F( StatsStore, WhatAnOutageHasHeldBackIsSentAfterTheNextLogon )
{
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	// The link ends on the store itself, so the service has not taken WINNER.
	Service( "once ClientStoreUserStats2 drop" );
	m_game.Unlock( "WINNER" );
	Stats().StoreStats( k_gameID );
	m_ui.WaitFor< TavokServersDisconnected_t >();
	m_ui.LogOn( "alice" );
	// The game does not call StoreStats() again; the logon is enough.
	WaitForService( "unlocked alice 10", "WINNER" );
	Settle();
	AdvanceUntil( [&] { return m_game.BHasCallback( UserStatsCommitted_t::k_iCallback ); }, 40, 5 );
	// Old callbacks are cleared, so that the next wait finds the result of the store made offline.
	m_game.TakeCallbackIDs();

	m_ui.LogOff();
	m_game.Unlock( "EXPLORER" );
	Stats().StoreStats( k_gameID );
	AdvanceUntil( [&] { return m_game.BHasCallback( UserStatsCommitted_t::k_iCallback ); }, 40, 5 );
	// The game is told of the failure, but EXPLORER remains marked for sending.
	EXPECT_EQ( m_game.WaitFor< UserStatsCommitted_t >().m_eResult, k_EResultNoConnection );

	// Another computer has been busy meanwhile, and a request waits for the same logon.
	Service( "user-stat alice 10 kills 20" );
	Service( "unlock alice 10 COLLECTOR" );
	Stats().RequestCurrentStats( k_gameIDOfPipe );
	// The request has to be under way before the logon, so that it and the kept changes meet in
	// the same session.
	WaitForFrame();
	m_ui.LogOn( "alice" );
	WaitForService( "unlocked alice 10", "COLLECTOR EXPLORER WINNER" );
	m_game.WaitFor< UserStatsFetched_t >();
	// The merge brings the other computer's kills and COLLECTOR, and keeps the EXPLORER from here.
	EXPECT_EQ( m_game.Stat( "kills" ), 20 );
	EXPECT_EQ( m_game.Unlocked(), "COLLECTOR EXPLORER WINNER" );
}

// The service has taken the first store, but its confirmation was lost with the link. So the next store is out of date.
TEST_F( StatsStore, WhatAnOutageHasHeldBackIsSentEvenIfTheServiceHasNewerValues )
{
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	// The service takes the store, but its answer does not come back, so the client must go on
	// treating WINNER as unsent.
	Service( "mute ClientStoreUserStatsResponse" );
	m_game.Unlock( "WINNER" );
	Stats().StoreStats( k_gameID );
	WaitForMessages( "ClientStoreUserStats2" );
	Service( "unmute ClientStoreUserStatsResponse" );
	Service( "drop" );
	m_ui.WaitFor< TavokServersDisconnected_t >();

	m_game.Unlock( "EXPLORER" );
	Stats().StoreStats( k_gameID );
	m_ui.LogOn( "alice" );
	WaitForService( "unlocked alice 10", "EXPLORER WINNER" );
}

// A notice makes the store that is on its way out of date, and the request that follows has nothing new to bring.
TEST_F( StatsStore, AnAchievementCrossesANoticeAndIsSentAgain )
{
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	Service( "once ClientStoreUserStats2 hold; usual" );
	m_game.Unlock( "WINNER" );
	Stats().StoreStats( k_gameID );
	WaitForMessages( "ClientStoreUserStats2" );
	Service( "user-stat alice 10 kills 5 push=1" );
	// The notice has to be worked in before the store is released, or the two would not cross.
	m_game.WaitFor< UserStatsFetched_t >();
	Service( "release ClientStoreUserStats2" );
	WaitForService( "unlocked alice 10", "WINNER" );
}

TEST_F( StatsStore, ANoticeAboutStatsThatAreNotLoadedIsIgnored )
{
	// The notice sets stat 1, which is kills, to 9.
	const std::string strNotice =
		"send ClientStatsUpdated 1=u64:" + std::to_string( m_idAlice.ToUint64() ) + " 2=u64:10 3=5 4={ 1=1 2=9 }";
	Service( strNotice );
	Settle();
	EXPECT_FALSE( m_game.BHasCallback( UserStatsFetched_t::k_iCallback ) );
	// Values from such a notice must not reach the disk either, where a later start could take
	// them for a full set.
	EXPECT_FALSE( std::filesystem::exists( ValuesFile( m_idAlice ) ) );

	ASSERT_EQ( m_game.Request(), k_EResultOK );
	// The same notice works once the stats are loaded. This shows that it was ignored before for
	// its timing and not for its content.
	Service( strNotice );
	m_game.WaitFor< UserStatsFetched_t >();
	EXPECT_EQ( m_game.Stat( "kills" ), 9 );
}

TEST_F( StatsStore, ResetSparesAchievementsUnlessAsked )
{
	// The default differs from both 0 and the current 7, so the result shows which value the reset
	// takes.
	Service( "stat 10 3 coins default=50" );
	Service( "user-stat alice 10 coins 7" );
	Service( "unlock alice 10 WINNER" );
	EXPECT_FALSE( Stats().ResetAllStats( k_gameID, false ) );
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	EXPECT_TRUE( Stats().ResetAllStats( k_gameID, false ) );
	EXPECT_EQ( m_game.WaitFor< UserStatsCommitted_t >().m_eResult, k_EResultOK );
	// Coins is back at its default of 50, and 8=1 is WINNER, which was spared.
	EXPECT_EQ( Service( "user-stats alice 10" ), "3=50 8=1" );
}

TEST_F( StatsStore, SurvivesARequestThatReplacesTheValuesDuringItsSave )
{
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	// The values change at the service before the store is sent. With this setting it does not
	// refuse the store for that.
	Service( "set check-crc=0" );
	for ( const char *pchStat : { "kills", "coins", "speed" } )
		Service( std::string( "user-stat alice 10 " ) + pchStat + " 9" );
	// A new stat changes the schema too, so the reply replaces both the schema and the values that
	// the job began with.
	Service( "stat 10 5 gems" );
	{
		// The store saves before it sends. While the disk is blocked the job stands in that save,
		// and the request can replace the values under it.
		CBlockedPool disk;
		m_game.Unlock( "WINNER" );
		Stats().StoreStats( k_gameID );
		Stats().RequestCurrentStats( k_gameIDOfPipe );
		WaitUntil( [&] { return m_game.Stat( "kills" ) == 9; } );
		// No store has gone out, so the replacement did come during the save.
		EXPECT_EQ( Service( "count ClientStoreUserStats2" ), "0" );
	}
	EXPECT_STREQ( m_game.WaitFor< UserAchievementStored_t >().m_szName, "WINNER" );
	WaitForService( "unlocked alice 10", "WINNER" );

	// Validate() walks the engine's own structures, so it is run through OnEngine().
	OnEngine( [] {
		CValidator validator;
		GTavokEngine().FindFirstClientUser()->UserStats()->Validate( validator, "stats" );
	} );
}

TEST_F( StatsStore, ARequestThatReplacesTheValuesStartsNoSecondStoreBesideTheFirst )
{
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	Service( "set check-crc=0" );
	Service( "once ClientStoreUserStats2 hold; usual" );
	m_game.Unlock( "WINNER" );
	Stats().StoreStats( k_gameID );
	WaitForMessages( "ClientStoreUserStats2" );

	for ( const char *pchStat : { "kills", "coins", "speed" } )
		Service( std::string( "user-stat alice 10 " ) + pchStat + " 9" );
	// The reply replaces the values while WINNER is unsent. That alone would be a reason to store,
	// but a store is already waiting.
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	EXPECT_EQ( m_game.Stat( "kills" ), 9 );
	// A second store would need a moment to arrive, so the count is read after Settle().
	Settle();
	EXPECT_EQ( Service( "count ClientStoreUserStats2" ), "1" );
	Service( "release ClientStoreUserStats2" );
	// The held store was made before the values changed. A second message may follow it, but not
	// run beside it.
	WaitForMessages( "ClientStoreUserStats2", 2 );
	EXPECT_EQ( Service( "unlocked alice 10" ), "WINNER" );
}

TEST_F( StatsAccounts, TheNextAccountGetsNothingOfTheFormer )
{
	ASSERT_EQ( m_game.Request( k_gameID ), k_EResultOK );
	m_game.Unlock( "WINNER" );
	m_game.Set( "kills", 9 );
	m_ui.LogOff();

	// This store waits for a logon, and the one that comes is Bob's.
	Stats().StoreStats( k_gameID );
	// The announcement shows that the store has begun for Alice. COLLECTOR comes after it and
	// belongs to her as well.
	m_game.WaitFor< UserAchievementStored_t >();
	m_game.Unlock( "COLLECTOR" );
	m_ui.LogOn( "bob" );
	EXPECT_NE( m_game.WaitFor< UserStatsCommitted_t >().m_eResult, k_EResultOK );
	// Until Bob's own stats are requested, reading, unlocking and storing are refused, so nothing
	// can land in the wrong account.
	EXPECT_FALSE( m_game.Stat( "kills" ) || m_game.Unlock( "EXPLORER" ) || Stats().StoreStats( k_gameID ) );

	ASSERT_EQ( m_game.Request( k_gameID ), k_EResultOK );
	EXPECT_EQ( m_game.Unlocked(), "-" );
	m_game.Unlock( "EXPLORER" );
	EXPECT_EQ( m_game.Store(), k_EResultOK );
	// Stat 8 is 2, the bit of EXPLORER. Alice's WINNER would add 1, and her kills would show as
	// stat 1.
	EXPECT_EQ( Service( "user-stats bob 10" ), "8=2" );
	// The only store was Bob's, so Alice's changes were not sent in his session.
	EXPECT_EQ( Service( "count ClientStoreUserStats2" ), "1" );

	m_ui.LogOff();
	m_ui.LogOn( "alice" );
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	// The game has not called Store() for her again. Her changes were kept and go out after the
	// request.
	EXPECT_EQ( m_game.WaitFor< UserStatsCommitted_t >().m_eResult, k_EResultOK );
	EXPECT_EQ( Service( "unlocked alice 10" ), "COLLECTOR WINNER" );
	EXPECT_EQ( Service( "user-stat alice 10 kills" ), "9" );
	EXPECT_EQ( Service( "user-stats bob 10" ), "8=2" );
}

TEST_F( StatsAccounts, ARequestThatWaitsForALogonFetchesForWhoeverLogsOn )
{
	Service( "user-stat alice 10 kills 1" );
	Service( "user-stat bob 10 kills 2" );
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	m_ui.LogOff();
	Stats().RequestCurrentStats( k_gameIDOfPipe );
	// The engine must have taken up the request before Bob logs on, or it would simply be a
	// request made by him.
	WaitForFrame();
	m_ui.LogOn( "bob" );
	EXPECT_EQ( m_game.WaitFor< UserStatsFetched_t >().m_tavokIDUser, m_idBob );
	EXPECT_EQ( m_game.Stat( "kills" ), 2 );
}

TEST_F( StatsAccounts, ARequestWhoseReplyIsLostFetchesForWhoeverLogsOn )
{
	Service( "user-stat bob 10 kills 2" );
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	Service( "once ClientGetUserStats silence" );
	Stats().RequestCurrentStats( k_gameIDOfPipe );
	// This is the second request after the one above. Once it has arrived, its reply can no longer
	// come.
	WaitForMessages( "ClientGetUserStats", 2 );
	m_ui.LogOff();
	m_ui.LogOn( "bob" );
	Settle();
	// The wait for the silenced reply must first run out. The request is then made anew for Bob.
	AdvanceUntil( [&] { return m_game.BHasCallback( UserStatsFetched_t::k_iCallback ); }, 200, 10 );
	EXPECT_EQ( m_game.WaitFor< UserStatsFetched_t >().m_tavokIDUser, m_idBob );
	EXPECT_EQ( m_game.Stat( "kills" ), 2 );
}

// Until the service has accepted the password, the session has no account.
TEST_F( StatsAccounts, ALogonWithAPasswordInterruptsNoGame )
{
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	m_ui.LogOff();
	// The rule stays in force, so it holds both logons below until they are released together.
	Service( "on ClientLogon hold; usual" );
	m_ui.BeginLogOn( "alice" );
	WaitForMessages( "ClientLogon", 2 );
	// With the logon still open, the game can go on with the stats it had loaded.
	EXPECT_TRUE( m_game.Unlock( "WINNER" ) );

	CClient second = CClient::Local();
	second.BeginLogOn( "bob" );
	CGame secondGame( second );
	WaitForMessages( "ClientLogon", 3 );
	// Both requests are made before either session has an account, and each must end up with its
	// own.
	for ( const CGame *pGame : { &m_game, &secondGame } )
		pGame->Stats().RequestCurrentStats( k_gameIDOfPipe );
	WaitForFrame();
	Service( "release ClientLogon" );

	EXPECT_EQ( m_game.WaitFor< UserStatsFetched_t >().m_tavokIDUser, m_idAlice );
	// Alice's values were loaded again by the request, and the unsent WINNER must still be there.
	EXPECT_EQ( m_game.Unlocked(), "WINNER" );
	EXPECT_EQ( secondGame.WaitFor< UserStatsFetched_t >().m_tavokIDUser, m_idBob );
	EXPECT_TRUE( secondGame.Unlock( "EXPLORER" ) );
	EXPECT_EQ( m_game.Store(), k_EResultOK );
	EXPECT_EQ( secondGame.Store(), k_EResultOK );
	EXPECT_EQ( Service( "unlocked alice 10" ), "WINNER" );
	EXPECT_EQ( Service( "unlocked bob 10" ), "EXPLORER" );
}

// The player has gone on at another computer, and this one has his older values on the disk.
TEST_F( StatsAccounts, AGameWaitsForASlowLogon )
{
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	Service( "user-stat alice 10 coins 50" );
	Service( "on ClientLogon hold; usual" );
	Service( "drop" );
	// The test waits for the loss of the link, so that the request meets a session without a
	// connection.
	m_ui.WaitFor< TavokServersDisconnected_t >();
	Stats().RequestCurrentStats( k_gameIDOfPipe );
	// For thirty seconds the logon stays open. An answer from the disk in that time would give the
	// game the old coins.
	for ( int nSecond = 0; nSecond < 30; nSecond++ )
		Advance( 1 );
	// Without an action the command ends the rule, so that later logons are not held.
	Service( "on ClientLogon" );
	Service( "release ClientLogon" );
	AdvanceUntil( [&] { return m_game.BHasCallback( UserStatsFetched_t::k_iCallback ); }, 60 );
	EXPECT_EQ( m_game.Stat( "coins" ), 50 );
}

// Alice's values are on the disk. For Bob there is only the game's schema.
TEST_F( StatsAccounts, APlayerMayBeginWithoutAConnection )
{
	// The wait has to cover the time after which a request without a connection is answered from
	// the disk.
	auto RequestOffline = [&] {
		m_ui.LogOff();
		Stats().RequestCurrentStats( k_gameIDOfPipe );
		AdvanceUntil( [&] { return m_game.BHasCallback( UserStatsFetched_t::k_iCallback ); }, 200, 10 );
		EXPECT_EQ( m_game.WaitFor< UserStatsFetched_t >().m_eResult, k_EResultOK );
	};
	// This request puts the schema and Alice's values on the disk. Without it the offline requests
	// would have nothing to load.
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	RequestOffline();

	m_ui.LogOn( "bob" );
	RequestOffline();
	// Bob has no stored values, yet he can earn an achievement with the schema alone.
	EXPECT_TRUE( m_game.Unlock( "WINNER" ) );

	m_ui.LogOn( "bob" );
	// The first request online must merge the service's values with WINNER and not drop it.
	EXPECT_EQ( m_game.Request(), k_EResultOK );
	EXPECT_EQ( m_game.Store(), k_EResultOK );
	EXPECT_EQ( Service( "unlocked bob 10" ), "WINNER" );
}

TEST_F( StatsOffline, WhatWasEarnedSurvivesAKillAndMergesWithTheService )
{
	// The first process leaves the schema and Alice's values on the disk for the one that starts
	// offline.
	RunHostProcess( [] {
		CClient ui = CClient::Local();
		ui.LogOn( "alice" );
		ASSERT_EQ( CGame( ui ).Request(), k_EResultOK );
	} );

	Service( "set tcp=refuse" );
	CHostProcess offline(
		[]( CTavokID tavokID ) {
			CClient ui = CClient::Local();
			StartOffline( ui, tavokID );
			CGame game( ui );
			ASSERT_EQ( game.Request(), k_EResultOK );
			game.Set( "kills", 50 );
			game.Set( "speed", 2.5f );
			game.Unlock( "WINNER" );
			game.Stats().StoreStats( k_gameID );
			game.WaitFor< UserAchievementStored_t >();

			// The first store still waits for a connection, so this one only joins it.
			const std::string strSaved = ReadWholeFile( ValuesFile( tavokID ) );
			game.Unlock( "COLLECTOR" );
			game.Stats().StoreStats( k_gameID );
			WaitUntil( [&] { return ReadWholeFile( ValuesFile( tavokID ) ) != strSaved; } );
			// The time goes to the parent after the save, so the kill cannot come before COLLECTOR
			// is on the disk.
			TellParent( std::to_string( game.UnlockTime( "COLLECTOR" ) ) );
			HearParent();
		},
		m_idAlice );
	const RTime32 rtCollector = std::stoul( offline.Hear() );
	offline.Kill();

	Service( "set tcp=open" );
	// Meanwhile the service has a lower kills, an achievement of its own, and an earlier time for
	// WINNER.
	Service( "user-stat alice 10 kills 20" );
	Service( "unlock alice 10 EXPLORER at=1500000000" );
	Service( "unlock alice 10 WINNER at=1400000000" );
	CClient ui = CClient::Local();
	ui.LogOn( "alice" );
	CGame game( ui );
	game.Stats().RequestCurrentStats( k_gameIDOfPipe );
	WaitUntil( [&] { return game.BHasCallback( UserStatsCommitted_t::k_iCallback ); } );

	std::vector< int > vecIDs = game.TakeCallbackIDs();
	// Only the numbers from 1100 to 1199 are kept. The three must come once and in this order, so
	// a repeated callback fails the test.
	std::erase_if( vecIDs, []( int iCallback ) { return iCallback / 100 != 11; } );
	EXPECT_THAT( vecIDs, ElementsAre( 1101, 1103, 1102 ) );
	EXPECT_EQ( Service( "count ClientStoreUserStats2" ), "1" );
	// Unsent numbers win over the service's, so kills is 50 and not 20. 1075838976 is the bit
	// pattern of the float 2.5, and 11 is 1 + 2 + 8 for WINNER, EXPLORER and COLLECTOR.
	EXPECT_EQ( Service( "user-stats alice 10" ), "1=50 2=1075838976 8=11" );
	EXPECT_EQ( game.Stat( "kills" ), 50 );
	EXPECT_EQ( game.Stat< float >( "speed" ), 2.5f );
	EXPECT_EQ( game.Unlocked(), Service( "unlocked alice 10" ) );
	// Where both sides have the achievement, the service's time counts. COLLECTOR is new to the
	// service and keeps the time from the offline game.
	EXPECT_EQ( game.UnlockTime( "WINNER" ), 1400000000u );
	EXPECT_EQ( game.UnlockTime( "EXPLORER" ), 1500000000u );
	EXPECT_EQ( game.UnlockTime( "COLLECTOR" ), rtCollector );
}

// Leaves an achievement on the disk that the service has not got.
static void UnlockBeforeARestart()
{
	// A process of its own makes sure that the test later starts with what is on the disk. There
	// is no StoreStats(), so the unlock alone must reach it.
	RunHostProcess( [] {
		CClient ui = CClient::Local();
		ui.LogOn( "alice" );
		CGame game( ui );
		ASSERT_EQ( game.Request(), k_EResultOK );
		game.Unlock( "WINNER" );
	} );
}

TEST_F( StatsOffline, ChangesOutliveTheLossOfTheSchemaFile )
{
	UnlockBeforeARestart();
	// The schema file is cut to 40 bytes and can no longer be read. The file with the values is
	// left alone.
	WriteWholeFile( SchemaFile(), ReadWholeFile( SchemaFile() ).substr( 0, 40 ) );

	CSpewCapture spew;
	CClient ui = CClient::Local();
	ui.LogOn( "alice" );
	CGame game( ui );
	ASSERT_EQ( game.Request(), k_EResultOK );
	EXPECT_THAT( spew.Take(), HasSubstr( "CUserStats::LoadStatsFromDisk( 10 ) failed to deserialize stats file" ) );
	// The schema comes from the service again, and the unsent WINNER is still found on the disk.
	EXPECT_EQ( game.Unlocked(), "WINNER" );
}

TEST_F( StatsOffline, ChangesOutliveARequestWhileTheDiskIsBusy )
{
	UnlockBeforeARestart();

	CClient ui = CClient::Local();
	ui.LogOn( "alice" );
	CGame game( ui );
	// The start must be over before the disk is blocked, so that just the load for the request is
	// held up.
	Settle();
	{
		CBlockedPool disk;
		game.Stats().RequestCurrentStats( k_gameIDOfPipe );
		// 16 steps of 5 seconds make 80. However long the disk takes, the request must not finish
		// without the changes that are stored there.
		for ( int i = 0; i < 16; i++ )
			Advance( 5 );
	}
	EXPECT_EQ( game.WaitFor< UserStatsFetched_t >().m_eResult, k_EResultOK );
	EXPECT_EQ( game.Unlocked(), "WINNER" );
}
