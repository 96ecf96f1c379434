// What a game can read and set, and how achievements are shown.

#include "tests/clientdll/stats/statsworld.h"

#include <math.h>

using StatValues = CPlayingWorld;
using Achievements = CPlayingWorld;
using AchievementTexts = CStatsWorld;

// Before the game's request returns, the list is empty and a read fails with a warning, so these
// checks have to come before Request(). The stats were defined in the order kills, speed, coins,
// steps, Accuracy, which shows that the list below is sorted by name and not by id.
TEST_F( StatValues, AreListedByNameAndReadByType )
{
	Service( "stat 10 5 Accuracy type=AVGRATE default=\"0.5\"" );
	Service( "user-stat alice 10 kills 7" );
	EXPECT_EQ( Stats().GetNumStats( k_gameID ), 0u );
	EXPECT_THAT(
		WarningsOf( [&] { EXPECT_FALSE( m_game.Stat( "kills" ) ); } ), HasSubstr( "GetStat() failed, stats are not loaded" ) );
	ASSERT_EQ( m_game.Request(), k_EResultOK );

	std::vector< std::string > vecNames;
	// The loop runs one index past the end on purpose. The extra call yields the empty string that
	// closes the expected list.
	for ( uint32 i = 0; i <= Stats().GetNumStats( k_gameID ); i++ )
		vecNames.push_back( Stats().GetStatName( k_gameID, i ) );
	EXPECT_THAT( vecNames, ElementsAre( "Accuracy", "coins", "kills", "speed", "steps", "" ) );
	EXPECT_STREQ( Stats().GetAchievementName( k_gameID, 0 ), "COLLECTOR" );
	EXPECT_STREQ( Stats().GetAchievementName( k_gameID, -1 ), "" );
	// Names are matched without regard to case. An achievement's name is not a stat, so WINNER has
	// no valid type.
	EXPECT_EQ( Stats().GetStatType( k_gameID, "SPEED" ), k_ETavokUserStatTypeFLOAT );
	EXPECT_EQ( Stats().GetStatType( k_gameID, "WINNER" ), k_ETavokUserStatTypeINVALID );

	EXPECT_EQ( m_game.Stat( "KILLS" ), 7 );
	EXPECT_EQ( m_game.Stat< float >( "accuracy" ), 0.5f );
	int32 nKills = 0;
	// The value is compared only after the call has succeeded, because && stops at the first false
	// operand.
	EXPECT_TRUE( Stats().GetUserStat( m_idAlice, k_gameID, "kills", &nKills ) && nKills == 7 );
	// Stat() reads an int32 unless told otherwise, so the FLOAT stat is refused instead of being
	// converted.
	EXPECT_THAT( WarningsOf( [&] { EXPECT_FALSE( m_game.Stat( "speed" ) ); } ), HasSubstr( "stat speed is not of type INT" ) );
	EXPECT_THAT(
		WarningsOf( [&] { EXPECT_FALSE( m_game.Set( "kills", 8.0f ) ); } ), HasSubstr( "is not of type FLOAT or AVGRATE" ) );
	EXPECT_THAT( WarningsOf( [&] { EXPECT_FALSE( m_game.Stat( NULL ) ); } ), HasSubstr( "does not exist" ) );
}

// Each row becomes a stat of its own, so one row's accepted value can't become the starting point
// of another row.
TEST_F( StatValues, KeepTheLimitsAndPermissionsOfTheSchema )
{
	struct Case_t
	{
		// Appended as it stands to the service's "stat" command.
		const char *m_pchKeys;
		// A double holds every int32 exactly, so one field serves both types. It is cast to the
		// stat's own type before use.
		double m_flValue;
		bool m_bAllowed;
	};
	// Without a default a stat starts at 0. The INT32_MIN rows guard the arithmetic of maxchange:
	// from 0 the change has no positive int32 counterpart, and from 2147483647 it is -4294967295,
	// which would wrap to a harmless 1 in 32 bits. With maxchange 1.5 a change of 1.9 passes and
	// -2.5 does not, as if only the whole part counted. NAN needs its own row because every
	// ordered comparison with it is false, so a plain test for "too large" would let it through.
	const Case_t rgCases[] = {
		{ "min=-5 max=5", 5, true },
		{ "min=-5 max=5", 6, false },
		{ "min=-5 max=5", -5, true },
		{ "min=-5 max=5", -6, false },
		{ "default=5 incrementonly=1", 5, true },
		{ "default=5 incrementonly=1", 4, false },
		{ "maxchange=10", -10, true },
		{ "maxchange=10", 11, false },
		{ "maxchange=10", INT32_MIN, false },
		{ "maxchange=10 default=2147483647", INT32_MIN, false },
		{ "type=FLOAT maxchange=\"1.5\"", 1.9, true },
		{ "type=FLOAT maxchange=\"1.5\"", -2.5, false },
		{ "type=FLOAT maxchange=\"1.5\"", 1e20, false },
		{ "type=FLOAT maxchange=\"1.5\"", NAN, false },
		{ "type=FLOAT max=\"2.5\"", 2.75, false },
		{ "type=FLOAT", INFINITY, false },
		{ "permission=1", 1, false },
		{ "platform_access=4", 1, true },
		{ "platform_access=3", 1, false },
	};
	// Ids from 20 up keep clear of the fixture's ids 1 to 4 and 8. The definitions must reach the
	// service before Request() fetches the schema.
	for ( size_t i = 0; i < std::size( rgCases ); i++ )
		Service( "stat 10 " + std::to_string( 20 + i ) + " case" + std::to_string( i ) + ' ' + rgCases[i].m_pchKeys );
	ASSERT_EQ( m_game.Request(), k_EResultOK );

	for ( size_t i = 0; i < std::size( rgCases ); i++ )
	{
		const Case_t &test = rgCases[i];
		SCOPED_TRACE( test.m_pchKeys + std::string( " to " ) + std::to_string( test.m_flValue ) );
		// T is deduced from the argument, so the same steps run for int32 and float. A refused
		// value must leave the old one in place, which also means that NAN is never compared with
		// itself here.
		auto Check = [&]< class T >( T value ) {
			const std::string strName = "case" + std::to_string( i );
			const T valueOld = m_game.Stat< T >( strName.c_str() ).value();
			EXPECT_EQ( m_game.Set( strName.c_str(), value ), test.m_bAllowed );
			EXPECT_EQ( m_game.Stat< T >( strName.c_str() ), test.m_bAllowed ? value : valueOld );
		};
		// The keys decide the type: a row that names FLOAT is set as a float, any other as an
		// int32.
		strstr( test.m_pchKeys, "FLOAT" ) ? Check( float( test.m_flValue ) ) : Check( int32( test.m_flValue ) );
	}
	// One above the max=1000 of the fixture's kills. The warning names both the current and the
	// refused value.
	EXPECT_THAT( WarningsOf( [&] { m_game.Set( "kills", 1001 ); } ),
		HasSubstr( "SetStat() failed, stat kills violated constraints (trying to go from 0 to 1001)" ) );
}

TEST_F( StatValues, AnAverageRateFadesAndNeverBecomesInfinite )
{
	Service( "stat 10 5 rate type=AVGRATE windowsize=9" );
	Service( "stat 10 6 windowless type=AVGRATE" );
	ASSERT_EQ( m_game.Request(), k_EResultOK );

	// 50 over a duration of 5 gives a rate of 10.
	EXPECT_TRUE( Stats().UpdateAvgRateStat( k_gameID, "rate", 50, 5 ) );
	EXPECT_EQ( m_game.Stat< float >( "rate" ), 10.0f );
	// A duration of 0 would mean a division by zero, so the call must fail. The next result also
	// shows that it left the rate alone.
	EXPECT_FALSE( Stats().UpdateAvgRateStat( k_gameID, "rate", 1, 0 ) );
	// The new session's rate is 20 / 10 = 2, and its duration exceeds the window of 9. The old
	// rate still keeps a weight of one hundredth: 0.01 * 10 + 0.99 * 2 = 2.08.
	EXPECT_TRUE( Stats().UpdateAvgRateStat( k_gameID, "rate", 20, 10 ) );
	EXPECT_FLOAT_EQ( m_game.Stat< float >( "rate" ).value(), 2.08f );
	// Fails for want of a window size; the next call fails because speed is a FLOAT and not an
	// AVGRATE.
	EXPECT_FALSE( Stats().UpdateAvgRateStat( k_gameID, "windowless", 1, 1 ) );
	EXPECT_FALSE( Stats().UpdateAvgRateStat( k_gameID, "speed", 1, 1 ) );
}

// WALKER is tied to steps with the bounds 5 and 100, and changes travel both ways: the stat can
// unlock the achievement, and clearing or unlocking the achievement moves the stat.
TEST_F( Achievements, AndTheirProgressStatsFollowEachOther )
{
	Service( "user-stat alice 10 steps 150" );
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	EXPECT_EQ( m_game.Unlocked(), "WALKER" ) << "the fetched value has reached the goal";

	// Clearing takes steps back from 150 to the lower bound 5. A value left at the goal would
	// contradict the cleared achievement.
	EXPECT_TRUE( Stats().ClearAchievement( k_gameID, "walker" ) );
	EXPECT_EQ( m_game.Stat( "steps" ), 5 );
	// One step short of the goal, so nothing unlocks yet.
	m_game.Set( "steps", 99 );
	EXPECT_EQ( m_game.Unlocked(), "-" );
	m_game.Set( "steps", 100 );
	// Falling below the goal again doesn't take the achievement away.
	m_game.Set( "steps", 50 );
	EXPECT_EQ( m_game.Unlocked(), "WALKER" );

	// Steps is below the goal before the unlock, so the 100 read afterwards comes from Unlock()
	// itself.
	Stats().ClearAchievement( k_gameID, "WALKER" );
	m_game.Unlock( "WALKER" );
	EXPECT_EQ( m_game.Stat( "steps" ), 100 );
}

TEST_F( Achievements, TheLastUnlockedIsTheLatestThatIsStillHeld )
{
	Service( "achievement 10 8 4 GRANTED permission=1" );
	// EXPLORER is unlocked first but carries the later time, so the order of the commands can't
	// pass for the order of the times.
	Service( "unlock alice 10 EXPLORER at=1500000000" );
	Service( "unlock alice 10 COLLECTOR at=1400000000" );
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	EXPECT_EQ( m_game.UnlockTime( "EXPLORER" ), 1500000000u );
	// The schema's permission keeps the game from unlocking GRANTED, and kills is a stat, not an
	// achievement.
	EXPECT_FALSE( m_game.Unlock( "GRANTED" ) );
	EXPECT_FALSE( m_game.Unlock( "kills" ) );

	EXPECT_TRUE( m_game.Unlock( "WINNER" ) );
	EXPECT_EQ( Stats().GetNumAchievedAchievements( k_gameID ), 3u );
	EXPECT_STREQ( Stats().GetLastAchievementUnlocked( k_gameID ), "WINNER" );
	// With WINNER gone, the answer falls back to the latest time among those still held:
	// 1500000000 beats 1400000000.
	Stats().ClearAchievement( k_gameID, "WINNER" );
	EXPECT_STREQ( Stats().GetLastAchievementUnlocked( k_gameID ), "EXPLORER" );
	EXPECT_EQ( m_game.UnlockTime( "WINNER" ), 0u );
}

// Builds on CStatsWorld, since the schema and the app's manifest have to be in place before a
// client starts.
TEST_F( AchievementTexts, ComeInTheAppsLanguageOrTheUsersOrInEnglish )
{
	Service( "achievement 10 8 0 WINNER display={ hidden=1 name={ english=Winner german=Sieger french=Vainqueur } "
			 "desc={ english=Win german=Siege } hint={ english=Run } }" );
	WriteWholeFile( BasePath( "tavokapps/appmanifest_10.acf" ),
		"AppState { appid 10 universe 2 state 4 installdir game UserConfig { language french } }" );
	CClient ui = CClient::Local();
	ui.LogOn( "alice" );
	ui.User().SetLanguage( "german" );
	CGame game( ui );
	ASSERT_EQ( game.Request(), k_EResultOK );
	// A std::string can't be made from a null pointer, so the lambda relies on an empty string for
	// unknown keys.
	auto Text = [&]( const char *pchKey, bool bAppLanguageFirst = true ) -> std::string {
		return game.Stats().GetAchievementDisplayAttribute( k_gameID, "WINNER", pchKey, bAppLanguageFirst );
	};

	// The name exists in all three languages, so the flag alone decides between the app's French
	// and the user's German. The desc has no French and falls to German; the hint has English
	// only.
	EXPECT_EQ( Text( "name" ), "Vainqueur" );
	EXPECT_EQ( Text( "name", false ), "Sieger" );
	EXPECT_EQ( Text( "desc" ), "Siege" );
	EXPECT_EQ( Text( "hint" ), "Run" );
	EXPECT_EQ( Text( "hidden" ), "1" );
	EXPECT_EQ( Text( "other" ) + Text( NULL ), "" );
	EXPECT_STREQ( game.Stats().GetAchievementDisplayAttribute( k_gameID, "EXPLORER", "name", false ), "" );
}

// The icon for the locked state is held back and the one for the unlocked state is missing, which
// covers a slow and a failed download in one story.
TEST_F( Achievements, CallbacksWaitForTheIconEvenIfItFails )
{
	Service( "achievement 10 9 0 TEAM group=1 display={ icon=won.jpg icon_gray=open.jpg }" );
	Service( "http */images/apps/10/open.jpg hold=1" );
	Service( "http */images/apps/10/won.jpg status=404" );
	ASSERT_EQ( m_game.Request(), k_EResultOK );

	// 5 of 5 is no longer progress, so the call is refused. The two valid calls below queue one
	// callback each.
	EXPECT_FALSE( Stats().IndicateAchievementProgress( k_gameID, "TEAM", 5, 5 ) );
	EXPECT_TRUE( Stats().IndicateAchievementProgress( k_gameID, "TEAM", 1, 5 ) );
	EXPECT_TRUE( Stats().IndicateAchievementProgress( k_gameID, "TEAM", 2, 5 ) );
	EXPECT_EQ( Stats().GetAchievementIcon( k_gameID, "team", 0 ), 0 );
	// The progress calls and the icon query all want the same picture, yet it is requested once.
	WaitForService( "http-count */open.jpg", "1" );
	EXPECT_FALSE( m_game.BHasCallback( UserAchievementStored_t::k_iCallback ) );

	Service( "http-release" );
	const auto icon = m_game.WaitFor< UserAchievementIconFetched_t >();
	uint32 nWidth = 0, nHeight = 0;
	EXPECT_TRUE( m_game.Utils().GetImageSize( icon.m_iImage, &nWidth, &nHeight ) && nWidth == 64 );
	// The callback repeats the spelling of the query, not that of the schema.
	EXPECT_STREQ( icon.m_szName, "team" );
	EXPECT_EQ( Stats().GetAchievementIcon( k_gameID, "TEAM", 2 ), icon.m_iImage );
	// Both progress callbacks were held back for the icon, and they arrive in the order of the
	// calls.
	for ( uint32 unProgress : { 1, 2 } )
	{
		const auto progress = m_ui.WaitFor< UserAchievementStored_t >();
		EXPECT_TRUE( progress.m_bGroupAchievement && progress.m_unProgress == unProgress && progress.m_unProgressMax == 5 );
	}

	// TEAM's picture answers 404 and WINNER has none in its schema. Either way a callback with
	// image 0 follows, so a waiting game isn't left hanging.
	for ( const char *pchWithoutIcon : { "TEAM", "WINNER" } )
	{
		EXPECT_EQ( Stats().GetAchievementIcon( k_gameID, pchWithoutIcon, 1 ), 0 );
		const auto missing = m_game.WaitFor< UserAchievementIconFetched_t >();
		EXPECT_TRUE( missing.m_bAchieved && missing.m_iImage == 0 );
	}
}

TEST_F( Achievements, UnlockingDownloadsBothIconsWhichMayOutliveTheUser )
{
	Service( "achievement 10 8 0 WINNER display={ icon=won.jpg icon_gray=open.jpg }" );
	Service( "http */images/apps/* hold=1" );
	ASSERT_EQ( m_game.Request(), k_EResultOK );
	m_game.Unlock( "WINNER" );
	// Both pictures are requested, although the achievement is already unlocked. They stay on hold
	// while the users change below.
	WaitForService( "http-count */images/apps/10/*", "2" );
	EXPECT_FALSE( Stats().IndicateAchievementProgress( k_gameID, "WINNER", 1, 2 ) );
	EXPECT_EQ( m_game.Store(), k_EResultOK );

	// Created before Alice's client goes, so that a client exists throughout.
	CClient other = CClient::Local();
	m_game.Release();
	m_ui.Release();
	Service( "http-release" );
	other.LogOn( "bob" );
	CGame game( other );
	ASSERT_EQ( game.Request(), k_EResultOK );
	WaitUntil( [&] { return game.Stats().GetAchievementIcon( k_gameID, "WINNER", 1 ) != 0; } );
	// Alice's unlock must not be announced to Bob's game, even though her downloads finish during
	// his session.
	EXPECT_THAT( game.TakeAll< UserAchievementStored_t >(), IsEmpty() );
}
