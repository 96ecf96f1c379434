/*
 * Converts between time_t and the packed local time of ZIP records, in both directions through a
 * calendar tm.
 */
#include "common/zip/zipformat.h"

// The calendar counts years from 1900, DOS from 1980.
static constexpr int k_nDosFirstYear = 80;

uint32 DosTimeFromTime( time_t time )
{
	tm calendar;
	if ( !localtime_r( &time, &calendar ) || calendar.tm_year < k_nDosFirstYear )
		return k_unDosTimeFirst;
	// 13:45:31 on 2024-03-05 has year 44, month 3 and day 5, so the date is 0x5865, the time
	// 0x6DAF, and the seconds come back as 30.
	uint32 unDate = ( calendar.tm_year - k_nDosFirstYear ) << 9 | ( calendar.tm_mon + 1 ) << 5 | calendar.tm_mday;
	uint32 unTimeOfDay = calendar.tm_hour << 11 | calendar.tm_min << 5 | calendar.tm_sec / 2;
	return unDate << 16 | unTimeOfDay;
}

tm CalendarFromDosTime( uint32 unDosTime )
{
	auto Bits = [unDosTime]( int iFirst, int cBits ) { return int( unDosTime >> iFirst & ( ( 1u << cBits ) - 1 ) ); };

	tm calendar = {};
	calendar.tm_sec = Bits( 0, 5 ) * 2;
	calendar.tm_min = Bits( 5, 6 );
	calendar.tm_hour = Bits( 11, 5 );
	calendar.tm_mday = Bits( 16, 5 );
	calendar.tm_mon = Bits( 21, 4 ) - 1;
	calendar.tm_year = Bits( 25, 7 ) + k_nDosFirstYear;
	// Lets mktime find out whether daylight saving applies, which the packed form does not tell.
	calendar.tm_isdst = -1;
	return calendar;
}

time_t TimeFromDosTime( uint32 unDosTime )
{
	tm calendar = CalendarFromDosTime( unDosTime );
	// After 2038 mktime fails at 32 bits. The 64-bit build does the same.
	int64 nTime = mktime( &calendar );
	return nTime > INT32_MAX ? -1 : nTime;
}
