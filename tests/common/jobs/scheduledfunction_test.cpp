/*
 * Checks when scheduled functions run, in which order, and what they may do meanwhile, such as
 * scheduling themselves again or destroying their owner. The fixture stops the clocks, and its
 * tests move server time by hand through BRunAfter, which calls the global manager directly. The
 * last test lets a real loop do this instead.
 */
#include "common/jobs/scheduledfunction.h"

#include "tests/support/mainloop.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <map>
#include <memory>
#include <random>

using testing::HasSubstr;

namespace
{
struct Timer_t
{
	void OnDue()
	{
		m_cRuns++;
		if ( m_fnOnDue )
			m_fnOnDue();
	}

	// Bound to this object's address, so a Timer_t must stay where it is while it is scheduled.
	CScheduledFunction< Timer_t > m_Scheduled{ this, &Timer_t::OnDue };
	int m_cRuns = 0;
	std::function< void() > m_fnOnDue;
};

// Time passes only when a test says so.
class ScheduledFunctions : public testing::Test
{
protected:
	ScheduledFunctions()
	{
		Plat_MoveClocks( 0, 0 );
		CSTime::UpdateServerTime( 1 );
		BRunAfter( 0 );
	}
	~ScheduledFunctions() override { Plat_MoveClocks( 1, 0 ); }

	// Moves server time on and runs what is due. True means that the budget ended with functions
	// still due.
	static bool BRunAfter( int cMicroSeconds )
	{
		CSTime::UpdateServerTime( cMicroSeconds );
		CCycleTimer budget;
		budget.MarkStart();
		budget.SetBudgetMicroSeconds( k_cMicroSecFrameFunctionBudget );
		return GScheduledFunctionMgr().BFrameFuncRun( budget );
	}
};
}  // namespace

// Few timers and few different times, so that list entries are used again and stale items meet them.
TEST_F( ScheduledFunctions, EachRunsOnceAtItsLastDueTimeAndInOrder )
{
	constexpr int k_cTimers = 40;
	std::unique_ptr< Timer_t > rgpTimers[k_cTimers];
	// The model to compare with: a timer has an entry exactly while it should be scheduled.
	std::map< int, uint64 > mapDue;
	uint64 ulDueOfLastRun = 0;
	int cRuns = 0;

	auto renew = [&]( int iTimer ) {
		// The old timer may still be scheduled. Its destruction has to cancel it, so the model
		// forgets it as well.
		mapDue.erase( iTimer );
		rgpTimers[iTimer] = std::make_unique< Timer_t >();
		rgpTimers[iTimer]->m_fnOnDue = [&, iTimer] {
			ASSERT_TRUE( mapDue.contains( iTimer ) );
			EXPECT_LE( mapDue[iTimer], CSTime::LServerTimeCur() );
			// Due times may repeat from one run to the next, but must not go back.
			EXPECT_GE( mapDue[iTimer], ulDueOfLastRun );
			ulDueOfLastRun = mapDue.extract( iTimer ).mapped();
			cRuns++;
		};
	};
	for ( int iTimer = 0; iTimer < k_cTimers; iTimer++ )
		renew( iTimer );

	std::mt19937 random( 1 );
	for ( int iStep = 0; iStep < 50000 && !HasFailure(); iStep++ )
	{
		int iTimer = random() % k_cTimers;
		CBaseScheduledFunction &scheduled = rgpTimers[iTimer]->m_Scheduled;
		EXPECT_EQ( scheduled.BIsScheduled(), mapDue.contains( iTimer ) );
		switch ( random() % 8 )
		{
		case 0:
			renew( iTimer );
			break;
		case 1:
			scheduled.Cancel();
			mapDue.erase( iTimer );
			EXPECT_EQ( scheduled.GetTimeDue().LTime(), 0 );
			break;
		case 2:
			EXPECT_FALSE( BRunAfter( random() % 6 ) );
			for ( auto [iWaiting, ulDue] : mapDue )
				EXPECT_GT( ulDue, CSTime::LServerTimeCur() ) << iWaiting;
			break;
		default:
			// Five of the eight cases come here, so a timer is often scheduled again before it was
			// due; only the last due time counts.
			mapDue[iTimer] = CSTime::LServerTimeCur() + random() % 30;
			scheduled.Schedule( mapDue[iTimer] - CSTime::LServerTimeCur() );
		}
	}
	// Makes sure that the checks in the callback really took place often.
	EXPECT_GT( cRuns, 5000 );
}

TEST_F( ScheduledFunctions, OneThatSchedulesItselfAtOnceRunsUntilTheBudgetEnds )
{
	Timer_t timer;
	timer.m_fnOnDue = [&] {
		// Each run uses up 1.1 ms. After four runs, 4.4 ms, the budget still lasts; after the
		// fifth, 5.5 ms, it is spent.
		Plat_MoveClocks( 0, 0.0011 );
		timer.m_Scheduled.Schedule( 0 );
	};
	timer.m_Scheduled.Schedule( 0 );
	EXPECT_EQ( timer.m_cRuns, 0 );
	EXPECT_TRUE( BRunAfter( 0 ) );
	EXPECT_EQ( timer.m_cRuns, 5 );
}

TEST_F( ScheduledFunctions, OneMayDestroyItsOwner )
{
	struct Doomed_t
	{
		// Destroys m_Scheduled while it is being run, so the manager must not touch it after this
		// call.
		void OnDue() { m_pOwner->reset(); }
		std::unique_ptr< Doomed_t > *m_pOwner;
		CScheduledFunction< Doomed_t > m_Scheduled{ this, &Doomed_t::OnDue };
	};
	std::unique_ptr< Doomed_t > pDoomed( new Doomed_t{ &pDoomed } );
	pDoomed->m_Scheduled.Schedule( 10 );
	BRunAfter( 10 );
	EXPECT_FALSE( pDoomed );
}

TEST_F( ScheduledFunctions, NegativeDelayIsReportedAndDueAtOnce )
{
	CSpewCapture spew;
	Timer_t timer;
	for ( int64 nMicroSeconds : { int64( -1 ), int64( INT64_MIN ) } )
	{
		timer.m_Scheduled.Schedule( nMicroSeconds );
		EXPECT_THAT( spew.Take(), HasSubstr( "nMicroSeconds >= 0" ) );
		// Moves no time, so a run here shows that the negative delay was taken as 0.
		BRunAfter( 0 );
	}
	EXPECT_EQ( timer.m_cRuns, 2 );
}

// Needs a manager that no other test has made.
TEST( ScheduledFunctionsDeathTest, ProcessWithoutFramesIsToldAndItsTimersMayOutliveTheManager )
{
	// This style runs the test program anew for the child, which therefore starts without a
	// manager.
	GTEST_FLAG_SET( death_test_style, "threadsafe" );
	auto scheduleAndExit = [] {
		SpewOutputFunc( NULL );
		static Timer_t s_timer;
		// Exit handlers run in reverse order. Registered ahead of the first Schedule, this one
		// runs after the end of what that call sets up, but while s_timer still exists.
		atexit( [] { s_timer.m_Scheduled.Schedule( 1 ); } );
		CSTime::SetServerTimeCur( 1 );
		s_timer.m_Scheduled.Schedule( 1 );
		CSTime::UpdateServerTime( 1 );
		s_timer.m_Scheduled.Schedule( 1 );
		exit( 0 );
	};
	EXPECT_EXIT( scheduleAndExit(), testing::ExitedWithCode( 0 ), "Relying on scheduled functions in a dll" );
}

TEST( ScheduledFunctionsOnTheLoop, FollowTheClock )
{
	CMainLoop loop;
	Timer_t soon, tomorrow;
	soon.m_Scheduled.Schedule( 20000 );
	// A day is 86,400,000,000 microseconds, too many for 32 bits.
	tomorrow.m_Scheduled.Schedule( 86400 * int64( 1000000 ) );
	ASSERT_TRUE( loop.BRunUntil( [&] { return soon.m_cRuns == 1; } ) );
	EXPECT_EQ( tomorrow.m_cRuns, 0 );

	Plat_MoveClocks( 1, 86400 );
	loop.RunFrame();
	EXPECT_EQ( tomorrow.m_cRuns, 1 );
}
