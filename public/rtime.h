#pragma once

#include "public/tavoktypes.h"

#include <atomic>
#include <compare>
#include <time.h>

// A time of the calendar in whole seconds, and all conversions between such times, calendar fields and text.
// "Now" is a cached value that the main loop refreshes once an iteration. Any thread may call anything here.
//
// The calendar reaches from 1970 to k_RTime32Infinite. A parser or a calculation that fails, or whose
// argument or result lies outside, answers k_RTime32Nil.
class CRTime
{
public:
	CRTime();  // now
	explicit constexpr CRTime( RTime32 rtime ) : m_rtime( rtime ) {}

	RTime32 GetRTime32() const { return m_rtime; }
	auto operator<=>( const CRTime & ) const = default;

	// Negative while the time lies ahead.
	int32 CSecsPassed() const { return RTime32TimeCur() - m_rtime; }

	// Without a system call; 0 until the first refresh or the first CRTime().
	static RTime32 RTime32TimeCur() { return sm_rtimeCur.load( std::memory_order_relaxed ); }
	static RTime32 RefreshCurrentTime();

	// Texts stand in the thread's temporary text buffers. Nil, infinite and the values 1 to 9 give words in place
	// of a date; a time outside the calendar gives "NIL", but NULL from Render and FormatCTime.
	const char *Render() const { return FormatCTime( m_rtime ); }
	static const char *FormatCTime( RTime32 rtime );       // local: "Sun Nov  6 08:49:37 1994"
	static const char *FormatISO8601UTC( RTime32 rtime );  // "1994-11-06T08:49:37Z"

	// "1994-11-06 08:49:37", or compact "19941106084937".
	static const char *FormatLocalDateTime( RTime32 rtime, bool bCompact = false, bool bDateOnly = false );

	// "Sun, 06 Nov 1994 08:49:37" or "Sunday, 06-Nov-94 08:49:37", as UTC whatever follows.
	static RTime32 RTime32FromHTTPDate( const char *pchText );
	static RTime32 RTime32FromISO8601UTC( const char *pchText );

	// Every form of FormatLocalDateTime; a "T" may stand for the blank.
	static RTime32 RTime32FromLocalDateTime( const char *pchText );

	// A value that is laid out like the pattern, and as long: "DD Mnt YY" reads "03 mar 12". The tokens are YYYY
	// or YY (one is needed), MM or Mnt, DD, hh, mm, ss, and Z0000 for a zone such as "+0530". Without a zone the
	// time is local.
	static RTime32 RTime32FromPattern( const char *pchPattern, const char *pchValue );

	// Seconds are added as they pass, the other units on the local wall clock. What overflows is carried:
	// 31 January and a month is in March.
	static RTime32 RTime32DateAdd( RTime32 rtime, int nAmount, ETimeUnit eUnit );
	static RTime32 AddMonths( RTime32 rtime, int nMonths ) { return RTime32DateAdd( rtime, nMonths, k_ETimeUnitMonth ); }

	// Each is the local midnight with which the day begins.
	static RTime32 StartOfDay( RTime32 rtime );
	static RTime32 StartOfNextDay( RTime32 rtime );
	static RTime32 StartOfMonth( RTime32 rtime );
	static RTime32 LastDayOfMonth( RTime32 rtime );
	static RTime32 StartOfNextMonth( RTime32 rtime );
	static RTime32 LastDayOfNextMonth( RTime32 rtime );

	// The same for a day from 1 to 31; the month's last day when it has fewer.
	static RTime32 DayOfMonth( RTime32 rtime, int nDay );
	static RTime32 DayOfMonthAfterMonths( int nDay, RTime32 rtime, int nMonths );

	// The largest unit of the local calendar in which the two differ; weeks begin on Sunday. A new month need not
	// be a new week, so that is told apart. k_ETimeUnitForever, and the flag untouched, outside the calendar.
	static ETimeUnit LargestUnitChanged( RTime32 rtime1, RTime32 rtime2, bool *pbWeekChanged );

	static constexpr bool BIsLeapYear( int nYear ) { return ( nYear % 4 == 0 && nYear % 100 != 0 ) || nYear % 400 == 0; }

	// 0 to 11 for a text that begins with "Jan" to "Dec" in any letter case; else k_cMonths.
	static int MonthFromName( const char *pchText );
	static constexpr int k_cMonths = 12;

	// Months, days of the year and days of the week count from 0 (January, Sunday), days of the month from 1.
	// Outside the calendar every field is 0, and the year 1900.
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
	static const bool sm_bSharedWithoutLock;  // its initialiser tells the race detector

	RTime32 m_rtime;
};
