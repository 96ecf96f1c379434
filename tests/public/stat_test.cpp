#include "public/stat.h"

#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <thread>

using CStat = CStatT< CThreadNullMutex >;

static void UpdateAll( CStat &stat, std::initializer_list< uint64 > values )
{
	for ( uint64 ulValue : values )
		stat.Update( ulValue );
}

TEST( Stat, KeepsAWindowButExtremesOfAllTime )
{
	CStat stat( 3 );
	UpdateAll( stat, { 5, 1, 9, 4 } );
	EXPECT_EQ( stat.GetCount(), 3u );
	EXPECT_EQ( stat.GetSum(), 14u );
	EXPECT_EQ( stat.GetAverage(), 4u );
	EXPECT_EQ( stat.GetLast(), 4u );
	EXPECT_EQ( stat.GetNewest(), 4u );
	EXPECT_EQ( stat.GetOldest(), 1u );
	EXPECT_EQ( stat.GetNewestMinusOldest(), 3u );

	UpdateAll( stat, { 6, 6, 6 } );
	EXPECT_EQ( stat.GetMin(), 1u );
	EXPECT_EQ( stat.GetMax(), 9u );

	stat.Init( 1 );
	UpdateAll( stat, { 7, 3, 5 } );
	EXPECT_EQ( stat.GetCount(), 2u );
	EXPECT_EQ( stat.GetMin(), 3u );
	EXPECT_EQ( stat.GetMax(), 7u );
}

TEST( Stat, WithoutARingRefusesSamplesAndAnswersZero )
{
	CSpewCapture spew;
	CStat stat( 0 );
	stat.Update( 7 );
	EXPECT_THAT( spew.Take(), testing::HasSubstr( "CStatT<T>::Update: called on class that was not initialized." ) );

	stat.Reset();
	for ( uint64 ulAnswer : { stat.GetCount(), stat.GetLast(), stat.GetAverage(), stat.GetAverageAboveThreshold(),
			  stat.GetPercentile( 50 ), stat.GetNewest(), stat.GetOldest(), stat.GetNewestMinusOldest() } )
		EXPECT_EQ( ulAnswer, 0u );
}

TEST( Stat, SamplesOfOneIntervalShareASlot )
{
	CStat stat;
	stat.InitWithInterval( 10, 1'000'000 );
	CSTime::UpdateServerTime( 1'000'001 );
	stat.Update( 100 );
	stat.Update( 20 );
	CSTime::UpdateServerTime( 1'000'000 );
	stat.Update( 3 );
	EXPECT_EQ( stat.GetCount(), 2u );
	EXPECT_EQ( stat.GetSum(), 103u );
}

TEST( Stat, ThresholdFollowsTheAverage )
{
	CStat stat( 3 );
	stat.SetThreshold( 10 );
	UpdateAll( stat, { 20, 5, 30 } );
	EXPECT_EQ( stat.GetAverageAboveThreshold(), 25u );

	// The ring has gone round with an average of 18.
	stat.Update( 90 );
	EXPECT_EQ( stat.GetAverageAboveThreshold(), 30u );
	stat.Update( 92 );
	EXPECT_EQ( stat.GetAverageAboveThreshold(), 61u );

	// A sample between the old threshold and the new one is replaced within its interval.
	stat.SetInterval( 1'000'000 );
	UpdateAll( stat, { 50, 1 } );
	EXPECT_EQ( stat.GetAverageAboveThreshold(), 92u );
}

TEST( Stat, PercentilesAreOfTheSamplesHeld )
{
	CStat stat( 8 );
	UpdateAll( stat, { 40, 30, 20, 10 } );
	for ( auto [nPercent, ulExpected] :
		{ std::pair{ -1, 10u }, { 0, 10u }, { 49, 20u }, { 50, 30u }, { 100, 40u }, { 999, 40u } } )
		EXPECT_EQ( stat.GetPercentile( nPercent ), ulExpected ) << nPercent;

	stat.Update( 5 );
	EXPECT_EQ( stat.GetPercentile( 0 ), 5u );

	stat.Reset();
	stat.Update( 77 );
	EXPECT_EQ( stat.GetPercentile( 50 ), 77u );
}

TEST( Stat, ThreadsLoseNoEvent )
{
	constexpr int k_cThreads = 8;
	constexpr int k_cEvents = 5000;
	CStatT< CThreadMutex > stat( k_cThreads * k_cEvents );

	std::vector< std::jthread > vecThreads;
	for ( int i = 0; i < k_cThreads; i++ )
	{
		vecThreads.emplace_back( [&] {
			for ( int iEvent = 0; iEvent < k_cEvents; iEvent++ )
			{
				stat.IncrementPending();
				stat.UpdatePending();
			}
		} );
	}
	vecThreads.clear();

	EXPECT_EQ( stat.GetCount(), uint64( k_cThreads * k_cEvents ) );
	EXPECT_EQ( stat.GetSum(), uint64( k_cThreads * k_cEvents ) );
	EXPECT_EQ( stat.GetPending(), 0u );
}

TEST( DecayingAverage, ASampleFadesToATenth )
{
	CDecayingAverage average;
	average.Init( 10 );
	average.AddSample( 100 );
	EXPECT_NEAR( average.m_flAverage, 18.887, 0.001 );

	for ( int i = 0; i < 11; i++ )
		average.AddSample( 0 );
	EXPECT_NEAR( average.m_flAverage, 1.8887, 0.0001 );
	EXPECT_EQ( average.m_flMax, 100 );
}
