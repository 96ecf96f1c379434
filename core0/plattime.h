#pragma once

// Clocks and calendar conversions. Server time, time limits and dates are all computed from these clocks, so a test can
// move the whole system's time with Plat_MoveClocks.

#include "core0/platform.h"

#include <time.h>

// The cycle counter: nanoseconds on a clock that never goes back.
CORE0_INTERFACE uint64 Plat_Cycles();

// Cycles per second: g_ClockSpeed for arithmetic, g_dwClockSpeed for records that hold an integer.
CORE0_INTERFACE extern double g_ClockSpeed;
CORE0_INTERFACE extern uint32 g_dwClockSpeed;

// The last reading that a timer has accepted, and how many later readings in a row were smaller than that.
CORE0_INTERFACE extern uint64 g_ulLastCycleSample;
CORE0_INTERFACE extern int g_cBadCycleCountReceived;

// Seconds on a clock that never goes back. It starts above 1.0, because callers use 0.0 for "never".
CORE0_INTERFACE double Plat_FloatTime();

// Plat_FloatTime in whole milliseconds. It wraps after 49 days, so subtract two readings before comparing them.
CORE0_INTERFACE uint32 Plat_MSTime();

// Seconds since 1970, UTC.
CORE0_INTERFACE time_t Plat_time();

// These write to the caller's memory, so any thread may call them. They return ptm or pchBuffer, or NULL if the year does
// not fit.
CORE0_INTERFACE struct tm *Plat_localtime( const time_t *pTime, struct tm *ptm );
CORE0_INTERFACE struct tm *Plat_gmtime( const time_t *pTime, struct tm *ptm );
CORE0_INTERFACE char *Plat_ctime( const time_t *pTime, char *pchBuffer, int cubBuffer );  // at least 26 bytes
CORE0_INTERFACE time_t Plat_timegm( struct tm *ptm );                                     // -1 on failure

// The local time zone: its standard time in seconds west of UTC, and 1 if it ever has daylight saving time, else 0.
CORE0_INTERFACE int32 Plat_timezone();
CORE0_INTERFACE int32 Plat_daylight();

// For tests only. Moves every clock above forward by flStepSeconds (if negative: sets only the calendar back), and lets it
// run flFactor times as fast from then on; 0 stops the clocks. Threads still sleep and wait in real time.
CORE0_INTERFACE void Plat_MoveClocks( double flFactor, double flStepSeconds );
