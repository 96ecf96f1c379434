/*
 * Checks a scheduler that gives all its items one fixed delay and hands them back as pairs of
 * numbers, first come, first served.
 */
#include "common/jobs/scheduler.h"

#include "tests/support/matchers.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

static std::vector< std::pair< uint32, uint32 > > DueAfter( CScheduler &scheduler, int32 cMicroSeconds )
{
	CSTime::UpdateServerTime( cMicroSeconds );
	std::vector< std::pair< uint32, uint32 > > vecDue;
	// Starts at 1 so that the check after the loop shows PopNextDueItem setting it to 0 when
	// nothing is due.
	uint32 unSecond = 1;
	for ( uint32 unFirst; ( unFirst = scheduler.PopNextDueItem( &unSecond ) ) != CScheduler::k_unNothingDue; )
		vecDue.emplace_back( unFirst, unSecond );
	EXPECT_EQ( unSecond, 0u );
	return vecDue;
}

TEST( Scheduler, ItemsFallDueAfterTheDelayInTheirOrder )
{
	CScheduler scheduler( 200000 );
	EXPECT_THAT( DueAfter( scheduler, 0 ), IsEmpty() );
	scheduler.Schedule( 9, 90 );
	scheduler.Schedule( 1, 10 );
	EXPECT_THAT( DueAfter( scheduler, 199999 ), IsEmpty() );

	scheduler.Schedule( 5, 50 );
	// Now 200,000 microseconds have passed for the first two items; 5 came in a microsecond ago
	// and has 199,999 to go.
	EXPECT_THAT( DueAfter( scheduler, 1 ), ElementsAre( Pair( 9, 90 ), Pair( 1, 10 ) ) );
	EXPECT_THAT( DueAfter( scheduler, 1000000 ), ElementsAre( Pair( 5, 50 ) ) );
}
