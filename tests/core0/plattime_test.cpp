/*
 * Stops, shifts and speeds up the clocks and compares how far each has moved, then checks the time
 * zone functions. Moved clocks and a changed TZ would disturb other tests, so both run in their
 * own process.
 */
#include "core0/plattime.h"

#include "core0/threadtools.h"
#include "tests/support/ownprocess.h"

TEST( PlatTime, AllClocksMoveTogether )
{
	RunInOwnProcess( [] {
		Plat_MoveClocks( 0, 0 );
		uint64 ulCycles = Plat_Cycles();
		double flTime = Plat_FloatTime();
		time_t timeCalendar = Plat_time();
		EXPECT_GT( flTime, 1.0 );
		ThreadSleep( 5 );
		EXPECT_EQ( Plat_Cycles(), ulCycles );

		Plat_MoveClocks( 0, 3600 );
		EXPECT_EQ( Plat_Cycles() - ulCycles, 3600 * g_ClockSpeed );
		EXPECT_NEAR( Plat_FloatTime() - flTime, 3600, 1e-6 );
		EXPECT_NEAR( Plat_time() - timeCalendar, 3600, 1 );

		// The calendar goes back to 3600 - 7200 = -3600, while the running time keeps its 3600.
		Plat_MoveClocks( 0, -7200 );
		EXPECT_NEAR( Plat_FloatTime() - flTime, 3600, 1e-6 );
		EXPECT_NEAR( Plat_time() - timeCalendar, -3600, 1 );

		// At 10000 times the speed, 10 ms of sleep count as 100 s: 3600 + 100 = 3700.
		Plat_MoveClocks( 10000, 0 );
		ThreadSleep( 10 );
		Plat_MoveClocks( 1, 0 );
		EXPECT_GE( Plat_FloatTime() - flTime, 3700 );
	} );
}

TEST( PlatTime, KnowsTheLocalZone )
{
	RunInOwnProcess( [] {
		setenv( "TZ", "EST5EDT,M3.2.0,M11.1.0", 1 );
		EXPECT_EQ( Plat_timezone(), 5 * 3600 );
		EXPECT_NE( Plat_daylight(), 0 );

		// In July the zone is 4 hours behind, not the standard 5.
		const time_t timeSummer = 1310000000;
		char rgchText[26];
		EXPECT_STREQ( Plat_ctime( &timeSummer, rgchText, sizeof( rgchText ) ), "Wed Jul  6 20:53:20 2011\n" );
		struct tm fields;
		EXPECT_EQ( Plat_timegm( Plat_gmtime( &timeSummer, &fields ) ), timeSummer );
		EXPECT_EQ( Plat_timegm( Plat_localtime( &timeSummer, &fields ) ), timeSummer - 4 * 3600 );
	} );
}
