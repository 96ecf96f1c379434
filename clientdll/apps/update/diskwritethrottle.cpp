/*
 * Counts added bytes twice: as held in memory until Remove takes them off, and as written within a
 * time window. GetFreeBytes turns both counts into the room that a caller may fill, and measures
 * the rate on the way. Add refuses nothing, so the limits hold only as far as callers ask for room
 * first.
 */
#include "clientdll/apps/update/diskwritethrottle.h"

#include "common/log/debugstats.h"
#include "core0/dbg.h"
#include "core1/convar.h"
#include "public/rtime.h"

#include <algorithm>

static ConVar s_cInstallCacheQuotaMB( "@cInstallCacheQuotaMB", "64", FCVAR_TUNABLE );
static ConVar s_flMaxDiskQueueLength( "@MaxDiskQueueLength", "5.0", FCVAR_TUNABLE );

static CDebugStat s_statCacheSize( "client/CAppUpdateDepotsJob/IOCurrentCacheSize" );
static CDebugStat s_statWriteRate( "client/CAppUpdateDepotsJob/IOCacheWriteRate" );
static CDebugStat s_statWriteRateLimit( "client/CAppUpdateDepotsJob/IOCacheWriteRateLimit" );

static constexpr uint32 k_cMiBQuotaMin = 32;
static constexpr uint32 k_cMiBQuotaMax = 4095;  // the most that fits 32 bits
static constexpr uint64 k_cubPerSecondLimitMax = 256 << 20;
static constexpr int k_cSecWindowMax = 3;

// A setting of 10 gives 32 MiB. A negative one becomes a huge unsigned number and gives 4095 MiB.
CDiskWriteThrottle::CDiskWriteThrottle()
	: m_cubQuota( std::clamp< uint32 >( s_cInstallCacheQuotaMB.GetInt(), k_cMiBQuotaMin, k_cMiBQuotaMax ) << 20 ),
	  m_cubPerSecondLimit( m_cubQuota ), m_rtWindowStart( CRTime().GetRTime32() )
{}

void CDiskWriteThrottle::Add( uint32 uBytes )
{
	m_uIOCurrentCacheSize += uBytes;
	m_cubWrittenInWindow += uBytes;
	s_statCacheSize.Set( m_uIOCurrentCacheSize );
}

void CDiskWriteThrottle::Remove( uint32 uBytes )
{
	Assert( uBytes <= m_uIOCurrentCacheSize );
	m_uIOCurrentCacheSize -= uBytes;
	s_statCacheSize.Set( m_uIOCurrentCacheSize );
}

uint32 CDiskWriteThrottle::GetFreeBytes()
{
	const uint32 cubPerSecond = MeasureWriteRate();
	// Add can push the size past the quota, and the unsigned subtraction below would then wrap
	// around.
	if ( m_uIOCurrentCacheSize > m_cubQuota || cubPerSecond > m_cubPerSecondLimit )
		return 0;
	return m_cubQuota - m_uIOCurrentCacheSize;
}

// Returns 0 during the window's first second, and if the rate limit is off.
uint32 CDiskWriteThrottle::MeasureWriteRate()
{
	const int32 cSeconds = CRTime( m_rtWindowStart ).CSecsPassed();
	if ( cSeconds <= 0 || s_flMaxDiskQueueLength.GetFloat() <= 0 )
		return 0;

	const uint32 cubPerSecond = m_cubWrittenInWindow / cSeconds;
	s_statWriteRate.Set( cubPerSecond );

	// Raise the limit, and forget the older half of the window.
	if ( cSeconds > k_cSecWindowMax )
	{
		m_cubPerSecondLimit = std::min( uint64( m_cubPerSecondLimit ) * 9 / 8, k_cubPerSecondLimitMax );
		// With 200 MiB in 4 seconds, the start moves up by 2 seconds and 100 MiB remain, so the
		// measured rate stays at 50 MiB a second.
		m_rtWindowStart += cSeconds / 2;
		m_cubWrittenInWindow /= 2;
		s_statWriteRateLimit.Set( m_cubPerSecondLimit );
	}
	return cubPerSecond;
}
