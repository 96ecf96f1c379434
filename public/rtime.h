#pragma once

#include "public/tavoktypes.h"

#include <atomic>
#include <compare>
#include <time.h>

// A date and time in whole seconds, with conversions to and from strings and calendar fields. The current time is a cached value,
// which the main loop refreshes in each iteration. Any thread may call these functions.
//
// Valid times lie between 1970 and k_RTime32Infinite. Parsers and calculations return k_RTime32Nil if they fail, or if the
// argument or the result is outside that range.
class CRTime
{
public:
	CRTime();  // the current time
	explicit constexpr CRTime( RTime32 rtime ) : m_rtime( rtime ) {}

	RTime32 GetRTime32() const { return m_rtime; }
	auto operator<=>( const CRTime & ) const = default;

	// Negative if the time is in the future.
	int32 CSecsPassed() const { return RTime32TimeCur() - m_rtime; }

	// Needs no system call. Returns 0 until the first refresh or the first CRTime().
	static RTime32 RTime32TimeCur() { return sm_rtimeCur.load( std::memory_order_relaxed ); }
	static RTime32 RefreshCurrentTime();

	// These return a string in one of the thread's temporary text buffers (public/temptextbuffer.h). k_RTime32Nil,
	// k_RTime32Infinite and the values 1 to 9 give words instead of a date. An invalid time gives "NIL", except that Render and
	// FormatCTime return NULL.
	const char *Render() const { return FormatCTime( m_rtime ); }
	static const char *FormatCTime( RTime32 rtime );       // local: "Sun Nov  6 08:49:37 1994"
	static const char *FormatISO8601UTC( RTime32 rtime );  // "1994-11-06T08:49:37Z"

	// "1994-11-06 08:49:37", or "19941106084937" with bCompact.
	static const char *FormatLocalDateTime( RTime32 rtime, bool bCompact = false, bool bDateOnly = false );

	// Reads "Sun, 06 Nov 1994 08:49:37" and "Sunday, 06-Nov-94 08:49:37" as UTC, and ignores any text behind it.
	static RTime32 RTime32FromHTTPDate( const char *pchText );
	static RTime32 RTime32FromISO8601UTC( const char *pchText );

	// Reads every form that FormatLocalDateTime writes, also with a "T" instead of the blank.
	static RTime32 RTime32FromLocalDateTime( const char *pchText );

	// Reads a value by a pattern of the same length: "DD Mnt YY" reads "03 mar 12". The tokens are YYYY or YY (one of them is
	// required), MM or Mnt, DD, hh, mm, ss, and Z0000 for a time zone such as "+0530". Without a zone, the time is local.
	static RTime32 RTime32FromPattern( const char *pchPattern, const char *pchValue );

	// Seconds are added as elapsed time. All other units are added to the local date and clock, so that a day later has the same
	// time of day. A day that does not exist moves into the next month: one month after 31 January is a day in March.
	static RTime32 RTime32DateAdd( RTime32 rtime, int nAmount, ETimeUnit eUnit );
	static RTime32 AddMonths( RTime32 rtime, int nMonths ) { return RTime32DateAdd( rtime, nMonths, k_ETimeUnitMonth ); }

	// These return the local midnight at which the day begins.
	static RTime32 StartOfDay( RTime32 rtime );
	static RTime32 StartOfNextDay( RTime32 rtime );
	static RTime32 StartOfMonth( RTime32 rtime );
	static RTime32 LastDayOfMonth( RTime32 rtime );
	static RTime32 StartOfNextMonth( RTime32 rtime );
	static RTime32 LastDayOfNextMonth( RTime32 rtime );

	// Like those above, for day nDay (1 to 31) of the month, or its last day if the month is shorter.
	static RTime32 DayOfMonth( RTime32 rtime, int nDay );
	static RTime32 DayOfMonthAfterMonths( int nDay, RTime32 rtime, int nMonths );

	// Returns the largest unit of the local calendar in which the two times differ. *pbWeekChanged tells whether they are in
	// different weeks, which begin on Sunday, because a new month need not begin a new week. For an invalid time, returns
	// k_ETimeUnitForever and leaves *pbWeekChanged as it is.
	static ETimeUnit LargestUnitChanged( RTime32 rtime1, RTime32 rtime2, bool *pbWeekChanged );

	static constexpr bool BIsLeapYear( int nYear ) { return ( nYear % 4 == 0 && nYear % 100 != 0 ) || nYear % 400 == 0; }

	// Returns 0 to 11 if the string begins with "Jan" to "Dec" in any case, else k_cMonths.
	static int MonthFromName( const char *pchText );
	static constexpr int k_cMonths = 12;

	// Months, days of the year and days of the week count from 0 (January, Sunday), days of the month from 1.
	// For an invalid time, the year is 1900 and every other field is 0.
	int GetLocalYear() const { return LocalFields().tm_year + k_nFirstYear; }
	int GetLocalMonth() const { return LocalFields().tm_mon; }
	int GetLocalWeekOfYear() const { return WeekOfYear( LocalFields() ); }
	int GetLocalDayOfYear() const { return LocalFields().tm_yday; }
	int GetLocalDayOfMonth() const { return LocalFields().tm_mday; }
	int GetLocalDayOfWeek() const { return LocalFields().tm_wday; }
	int GetLocalHour() const { return LocalFields().tm_hour; }
	int GetLocalMinute() const { return LocalFields().tm_min; }
	int GetLocalSecond() const { return LocalFields().tm_sec; }

	int GetGMTYear() const { return GMTFields().tm_year + k_nFirstYear; }
	int GetGMTMonth() const { return GMTFields().tm_mon; }
	int GetGMTWeekOfYear() const { return WeekOfYear( GMTFields() ); }
	int GetGMTDayOfYear() const { return GMTFields().tm_yday; }
	int GetGMTDayOfMonth() const { return GMTFields().tm_mday; }
	int GetGMTDayOfWeek() const { return GMTFields().tm_wday; }
	int GetGMTHour() const { return GMTFields().tm_hour; }
	int GetGMTMinute() const { return GMTFields().tm_min; }
	int GetGMTSecond() const { return GMTFields().tm_sec; }

private:
	static constexpr int k_nFirstYear = 1900;  // of struct tm

	tm LocalFields() const;
	tm GMTFields() const;
	static int WeekOfYear( const tm &fields ) { return ( fields.tm_yday - fields.tm_wday - 1 ) / 7; }

	static std::atomic< RTime32 > sm_rtimeCur;
	static const bool sm_bSharedWithoutLock;  // its initializer calls RaceDetector_Ignore

	RTime32 m_rtime;
};
