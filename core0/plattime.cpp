#include "core0/plattime.h"

#include "core0/racedetector.h"
#include "core0/strtools.h"

#include <algorithm>
#include <atomic>
#include <mutex>

namespace
{
constexpr int64 k_nNanosecondsPerSecond = 1000000000;
constexpr double k_flFirstFloatTime = 1.0;

int64 ReadClock( clockid_t clock )
{
	timespec now;
	clock_gettime( clock, &now );
	return now.tv_sec * k_nNanosecondsPerSecond + now.tv_nsec;
}

// How far a test has moved this process's clocks ahead of the real ones. As long as no test has, reading a clock takes no lock.
class CClockLead
{
public:
	CClockLead() { RaceDetector_Ignore( &m_bMoved, sizeof( m_bMoved ) ); }

	int64 Read( clockid_t clock )
	{
		if ( !m_bMoved.load( std::memory_order_relaxed ) )
			return ReadClock( clock );

		std::lock_guard lock( m_mutex );
		int64 nMonotonic = ReadClock( CLOCK_MONOTONIC );
		return ( clock == CLOCK_MONOTONIC ? nMonotonic : ReadClock( clock ) - m_nCalendarSetBack ) + LeadAt( nMonotonic );
	}

	void Move( double flFactor, double flStepSeconds )
	{
		std::lock_guard lock( m_mutex );
		int64 nNow = ReadClock( CLOCK_MONOTONIC );
		int64 nStep = static_cast< int64 >( flStepSeconds * k_nNanosecondsPerSecond );
		m_nLeadWhenMoved = LeadAt( nNow ) + std::max< int64 >( nStep, 0 );
		m_nCalendarSetBack -= std::min< int64 >( nStep, 0 );
		m_nWhenMoved = nNow;
		m_flFactor = flFactor;
		m_bMoved = true;
	}

private:
	int64 LeadAt( int64 nMonotonic ) const
	{
		int64 nSince = nMonotonic - m_nWhenMoved;
		return m_nLeadWhenMoved + static_cast< int64 >( nSince * m_flFactor ) - nSince;
	}

	std::atomic< bool > m_bMoved = false;
	std::mutex m_mutex;
	double m_flFactor = 1.0;
	int64 m_nWhenMoved = ReadClock( CLOCK_MONOTONIC );
	int64 m_nLeadWhenMoved = 0;
	int64 m_nCalendarSetBack = 0;
};

// This library is initialized before those that use it.
CClockLead s_clockLead;
const uint64 s_ulCyclesAtLoad = Plat_Cycles();

// Guards the C library's time zone variables, which every call of tzset writes.
std::mutex s_mutexZone;
}  // namespace

constinit double g_ClockSpeed = k_nNanosecondsPerSecond;
constinit uint32 g_dwClockSpeed = k_nNanosecondsPerSecond;
constinit uint64 g_ulLastCycleSample = 0;
constinit int g_cBadCycleCountReceived = 0;

uint64 Plat_Cycles()
{
	return s_clockLead.Read( CLOCK_MONOTONIC );
}

double Plat_FloatTime()
{
	return k_flFirstFloatTime + static_cast< int64 >( Plat_Cycles() - s_ulCyclesAtLoad ) / double( k_nNanosecondsPerSecond );
}

uint32 Plat_MSTime()
{
	return static_cast< uint32 >( static_cast< uint64 >( Plat_FloatTime() * 1000 ) );
}

time_t Plat_time()
{
	return s_clockLead.Read( CLOCK_REALTIME ) / k_nNanosecondsPerSecond;
}

struct tm *Plat_localtime( const time_t *pTime, struct tm *ptm )
{
	std::lock_guard lock( s_mutexZone );
	return localtime_r( pTime, ptm );
}

struct tm *Plat_gmtime( const time_t *pTime, struct tm *ptm )
{
	std::lock_guard lock( s_mutexZone );
	return gmtime_r( pTime, ptm );
}

char *Plat_ctime( const time_t *pTime, char *pchBuffer, int cubBuffer )
{
	struct tm fields;
	char rgchText[26];
	bool bSuccess = Plat_localtime( pTime, &fields ) && asctime_r( &fields, rgchText );
	Q_strncpy( pchBuffer, bSuccess ? rgchText : "", cubBuffer );
	return bSuccess ? pchBuffer : NULL;
}

time_t Plat_timegm( struct tm *ptm )
{
	std::lock_guard lock( s_mutexZone );
	return timegm( ptm );
}

int32 Plat_timezone()
{
	std::lock_guard lock( s_mutexZone );
	tzset();
	return timezone;
}

int32 Plat_daylight()
{
	std::lock_guard lock( s_mutexZone );
	tzset();
	return daylight;
}

void Plat_MoveClocks( double flFactor, double flStepSeconds )
{
	s_clockLead.Move( std::max( flFactor, 0.0 ), flStepSeconds );
}
