#include "public/servertime.h"

#include <bit>
#include <gtest/gtest.h>
#include <thread>

TEST( ServerTime, MovesOnlyWhenTheLoopMovesIt )
{
	CSTime::SetServerTimeCur( 5'000'000'000 );
	CSTime stStart;
	Plat_MoveClocks( 1, 60 );
	EXPECT_EQ( CSTime(), stStart );
	EXPECT_EQ( stStart.GetMicroSecsPassed(), 0 );

	CSTime stDue;
	stDue.SetToServerTimePlus( 10'000'000 );
	EXPECT_EQ( stDue.GetMicroSecsPassed(), -10'000'000 );
	EXPECT_LT( stStart, stDue );
	stDue.SetToServerTimePlus( -1 );
	EXPECT_EQ( stDue.GetMicroSecsPassed(), 1 );

	CSTime::UpdateServerTime( -5 );
	EXPECT_EQ( CSTime().LTime(), 4'999'999'995 );
	EXPECT_EQ( stStart.GetMicroSecsPassed(), -5 );
}

TEST( ServerTime, NoReaderSeesHalfAnUpdate )
{
	CSTime::SetServerTimeCur( 0 );
	std::jthread writer( []( std::stop_token stop ) {
		for ( uint64 ulHalf = 0; !stop.stop_requested(); ulHalf = uint32( ulHalf + 1 ) )
			CSTime::SetServerTimeCur( ulHalf << 32 | ulHalf );
	} );

	while ( CSTime::LServerTimeCur() == 0 )
		std::this_thread::yield();
	for ( int i = 0; i < 2'000'000; i++ )
	{
		uint64 ulNow = CSTime::LServerTimeCur();
		ASSERT_EQ( ulNow >> 32, uint32( ulNow ) );
	}
}

TEST( CycleTimer, MeasuresAndBudgetsAlsoOverHours )
{
	ASSERT_EQ( g_ClockSpeed, k_cCyclesPerMicroSecond * 1e6 );
	Plat_MoveClocks( 0, 0 );

	for ( uint64 cSeconds : { 1, 24 * 60 * 60 } )
	{
		CCycleTimer timer;
		timer.MarkStart();
		timer.SetBudgetMicroSeconds( cSeconds * 1'000'000 );

		Plat_MoveClocks( 0, cSeconds - 0.25 );
		EXPECT_FALSE( timer.BBudgetExhausted() );
		Plat_MoveClocks( 0, 0.25 );
		EXPECT_TRUE( timer.BBudgetExhausted() );

		timer.MarkEnd();
		EXPECT_EQ( timer.GetElapsedMicroSeconds(), cSeconds * 1'000'000 );
	}
}

TEST( CycleTimer, ACounterThatWentBackNeverEndsABudgetEarly )
{
	// The counter cannot be set back, so the timer is given a start that lies ahead of it.
	Plat_MoveClocks( 0, 0 );
	const uint64 rgulStartEndLimit[] = { ReadCycleCounter() + 500'000 * k_cCyclesPerMicroSecond, 0, 0 };
	CCycleTimer timer = std::bit_cast< CCycleTimer >( rgulStartEndLimit );
	timer.SetBudgetMicroSeconds( 5000 );

	for ( int i = 0; i < 10; i++ )
		EXPECT_FALSE( timer.BBudgetExhausted() );

	timer.MarkEnd();
	EXPECT_EQ( timer.GetElapsedCycles(), 1u );
}

TEST( CycleTimer, SamplesStandStillUntilTheThousandthBackwardReading )
{
	uint64 ulAhead = g_ulLastCycleSample = ReadCycleCounter() + 3600 * uint64( g_ClockSpeed );
	for ( int i = 0; i < 999; i++ )
		ASSERT_EQ( SampleCycleCounter(), ulAhead );

	uint64 ulAccepted = SampleCycleCounter();
	EXPECT_LT( ulAccepted, ulAhead );
	EXPECT_EQ( g_ulLastCycleSample, ulAccepted );
	EXPECT_EQ( g_cBadCycleCountReceived, 0 );
}
