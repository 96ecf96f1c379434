#include "common/log/debugstats.h"

#include "common/crtalloc.h"
#include "core0/debugstats.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <map>
#include <thread>

typedef std::map< std::string, int64 > Counters_t;

static Counters_t ListedCounters()
{
	Counters_t counters;
	auto add = []( const char *pchName, int64 nValue, void *pvCounters ) {
		( *static_cast< Counters_t * >( pvCounters ) )[pchName] = nValue;
	};
	DebugStatsSystem()->ForEach( add, &counters );
	return counters;
}

TEST( DebugStat, CountsFromManyThreadsAndIsListedWhileItLives )
{
	{
		CDebugStat stat( "client/Test/Bytes" );
		stat.Set( UINT32_MAX );
		auto count = [&] {
			for ( int i = 0; i < 50000; i++ )
			{
				stat.Add( 7 );
				stat.Subtract( 5 );
				stat.Decrement();
			}
		};
		{
			std::jthread rgThreads[] = { std::jthread( count ), std::jthread( count ) };
		}
		stat.Increment();
		EXPECT_EQ( ListedCounters().at( "client/Test/Bytes" ), int64( UINT32_MAX ) + 100001 );
	}
	EXPECT_FALSE( ListedCounters().contains( "client/Test/Bytes" ) );
}

TEST( DebugStat, OneThatIsNotRegisteredCountsNothing )
{
	CSpewCapture spew;
	CDebugStat stat( NULL );
	EXPECT_THAT( spew.Take(), testing::HasSubstr( "Assertion Failed: m_pValue != __null" ) );
	stat.Set( 5 );
	stat.Increment();
	EXPECT_EQ( stat.Get(), 0 );
}

TEST( CrtAlloc, ZeroesItsBlockAndRefusesAProductThatOverflows )
{
	EXPECT_EQ( CrtAllocZeroed( SIZE_MAX / 2 + 2, 2, 0, __FILE__, __LINE__ ), nullptr );

	char *pch = static_cast< char * >( CrtAllocZeroed( 3, 100, 0, __FILE__, __LINE__ ) );
	EXPECT_EQ( std::string( pch, 300 ), std::string( 300, '\0' ) );
	CrtFree( pch, 0 );
}
