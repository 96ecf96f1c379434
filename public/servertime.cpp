#include "public/servertime.h"

#include "core0/racedetector.h"

constexpr int k_cBackwardReadingsToAccept = 1000;

constinit std::atomic< uint64 > CSTime::sm_ulServerTimeCur = 0;
const bool CSTime::sm_bSharedWithoutLock = ( RaceDetector_Ignore( &sm_ulServerTimeCur, sizeof( sm_ulServerTimeCur ) ), true );

// Threads use these variables without a lock. If an update is lost, the result is only another recent reading.
uint64 SampleCycleCounter()
{
	constexpr std::memory_order relaxed = std::memory_order_relaxed;
	std::atomic_ref lastSample( g_ulLastCycleSample );
	std::atomic_ref cBackwardReadings( g_cBadCycleCountReceived );

	uint64 ulLast = lastSample.load( relaxed );
	uint64 ulNow = ReadCycleCounter();
	if ( int64( ulNow ) < int64( ulLast ) && ++cBackwardReadings < k_cBackwardReadingsToAccept )
		return ulLast;

	lastSample.store( ulNow, relaxed );
	cBackwardReadings.store( 0, relaxed );
	return ulNow;
}
