#pragma once

// Clocks and calendar conversions. Everything here that runs can be moved by a trial, and all of it
// together: server time, time-outs and the calendar follow from these clocks.

#include "core0/platform.h"

#include <time.h>

// The cycle counter: nanoseconds that never go back, whatever the processor does.
CORE0_INTERFACE uint64 Plat_Cycles();

// Cycles a second. The double for arithmetic, the integer for records.
CORE0_INTERFACE extern double g_ClockSpeed;
CORE0_INTERFACE extern uint32 g_dwClockSpeed;

// The last reading that a timer accepted, and how many in a row since then went backwards.
CORE0_INTERFACE extern uint64 g_ulLastCycleSample;
CORE0_INTERFACE extern int g_cBadCycleCountReceived;

// Seconds that never go back. Begins above 1.0, since 0.0 means "never" to its callers.
CORE0_INTERFACE double Plat_FloatTime();

// Plat_FloatTime in whole milliseconds. It wraps after 49 days, so subtract two readings before comparing them.
CORE0_INTERFACE uint32 Plat_MSTime();

// Seconds since 1970, UTC.
CORE0_INTERFACE time_t Plat_time();

// Re-entrant: the caller owns the fields, and gets them back. NULL when the time has no calendar form.
CORE0_INTERFACE struct tm *Plat_localtime( const time_t *pTime, struct tm *ptm );
CORE0_INTERFACE struct tm *Plat_gmtime( const time_t *pTime, struct tm *ptm );
CORE0_INTERFACE char *Plat_ctime( const time_t *pTime, char *pchBuffer, int cubBuffer );  // 26 bytes and more
CORE0_INTERFACE time_t Plat_timegm( struct tm *ptm );                                     // -1 on failure

// Of the local zone: standard time's seconds west of UTC; whether it has daylight-saving rules at all.
CORE0_INTERFACE int32 Plat_timezone();
CORE0_INTERFACE int32 Plat_daylight();

// For trials only: from now on every clock above runs that many times as fast, after a step forward.
// A factor of 0 stops them. Waits and sleeps of threads keep the machine's time.
CORE0_INTERFACE void Plat_MoveClocks( double flFactor, double flStepSeconds );
