#include "public/rtime.h"

#include "core0/clocale.h"
#include "core0/dbg.h"
#include "core0/plattime.h"
#include "core0/racedetector.h"
#include "core0/strtools.h"
#include "public/temptextbuffer.h"

#include <algorithm>
#include <optional>
#include <string_view>

namespace
{
constexpr RTime32 k_RTime32FirstValid = 10;
constexpr int k_cDaysPerWeek = 7;
constexpr uint32 k_cSecsPerWeek = k_cDaysPerWeek * 24 * 60 * 60;
constexpr size_t k_cchPatternValueMax = 63;

// Returns the fields from Plat_localtime or Plat_gmtime. Invalid times are excluded, because as a time_t they would be before
// 1970.
std::optional< tm > ToFields( RTime32 rtime, tm *( *pfnConvert )( const time_t *, tm * ) = Plat_localtime )
{
	time_t time = rtime;
	tm fields;
	if ( rtime > k_RTime32Infinite || !pfnConvert( &time, &fields ) )
		return std::nullopt;
	return fields;
}

// Negative times are invalid, including the -1 with which the C library reports a failure. So is a time after 2038, in 32-bit and
// 64-bit builds.
RTime32 FromTimeT( time_t time )
{
	return uint64( time ) > INT32_MAX ? k_RTime32Nil : time;
}

RTime32 FromUTCFields( tm fields )
{
	return FromTimeT( Plat_timegm( &fields ) );
}

RTime32 FromLocalFields( tm fields )
{
	fields.tm_isdst = -1;  // daylight saving time by the zone's rules for that date
	return FromTimeT( mktime( &fields ) );
}

// Returns the word for a value that is not a date, or NULL for a date.
const char *PchSpecialText( RTime32 rtime, const char *pchNil )
{
	if ( rtime == k_RTime32Nil )
		return pchNil;
	if ( rtime < k_RTime32FirstValid )
		return "Invalid time value";
	return rtime == k_RTime32Infinite ? "Infinite time value" : NULL;
}

const char *FormatFields( RTime32 rtime, tm *( *pfnConvert )(const time_t *, tm *), const char *pchFormat )
{
	if ( const char *pchSpecial = PchSpecialText( rtime, "NIL" ) )
		return pchSpecial;

	std::optional< tm > fields = ToFields( rtime, pfnConvert );
	if ( !fields )
		return "NIL";

	char *pchText = GetTempTextBuffer();
	strftime( pchText, GetTempTextBufferSize(), pchFormat, &*fields );
	return pchText;
}

RTime32 ParseAsUTC( const char *pchText, const char *pchFormat )
{
	tm fields = {};
	return strptime_l( pchText, pchFormat, &fields, CLocale() ) ? FromUTCFields( fields ) : k_RTime32Nil;
}

// Returns the number at the start of a short field, or 0.
int NumberIn( std::string_view field )
{
	char rgchField[8] = {};
	field.copy( rgchField, sizeof( rgchField ) - 1 );
	return Q_atoi( rgchField );
}

// Removes the first field from the text, and a separator in front of it if there is one.
int TakeNumber( std::string_view &text, std::string_view separators, size_t cchField )
{
	if ( !text.empty() && separators.find( text.front() ) != separators.npos )
		text.remove_prefix( 1 );

	std::string_view field = text.substr( 0, cchField );
	text.remove_prefix( field.size() );
	return NumberIn( field );
}

RTime32 AddToField( tm fields, int tm::*pnField, int64 nAmount )
{
	if ( __builtin_add_overflow( fields.*pnField, nAmount, &( fields.*pnField ) ) )
		return k_RTime32Nil;
	return FromLocalFields( fields );
}

// Day 0 means the last day of the previous month.
RTime32 Midnight( tm fields, int nMonthsLater, int nDay )
{
	fields.tm_mday = nDay;
	fields.tm_hour = fields.tm_min = fields.tm_sec = 0;
	return AddToField( fields, &tm::tm_mon, nMonthsLater );
}

RTime32 Midnight( RTime32 rtime, int nMonthsLater, int nDay )
{
	std::optional< tm > fields = ToFields( rtime );
	return fields ? Midnight( *fields, nMonthsLater, nDay ) : k_RTime32Nil;
}

RTime32 MidnightAfterDays( RTime32 rtime, int nDays )
{
	std::optional< tm > fields = ToFields( rtime );
	return fields ? Midnight( *fields, 0, fields->tm_mday + nDays ) : k_RTime32Nil;
}
}  // namespace

constinit std::atomic< RTime32 > CRTime::sm_rtimeCur = k_RTime32Nil;
const bool CRTime::sm_bSharedWithoutLock = ( RaceDetector_Ignore( &sm_rtimeCur, sizeof( sm_rtimeCur ) ), true );

CRTime::CRTime() : m_rtime( RTime32TimeCur() )
{
	if ( m_rtime == k_RTime32Nil )
		m_rtime = RefreshCurrentTime();
}

RTime32 CRTime::RefreshCurrentTime()
{
	RTime32 rtimeNow = Plat_time();
	sm_rtimeCur.store( rtimeNow, std::memory_order_relaxed );
	return rtimeNow;
}

tm CRTime::LocalFields() const
{
	return ToFields( m_rtime ).value_or( tm() );
}

tm CRTime::GMTFields() const
{
	return ToFields( m_rtime, Plat_gmtime ).value_or( tm() );
}

const char *CRTime::FormatCTime( RTime32 rtime )
{
	if ( const char *pchSpecial = PchSpecialText( rtime, "Nil time value" ) )
		return pchSpecial;

	time_t time = rtime;
	char *pchTime = GetTempTextBuffer();
	if ( rtime > k_RTime32Infinite || !Plat_ctime( &time, pchTime, GetTempTextBufferSize() ) )
		return NULL;

	Assert( Q_strlen( pchTime ) == 25 );
	pchTime[strcspn( pchTime, "\n" )] = '\0';
	return pchTime;
}

const char *CRTime::FormatISO8601UTC( RTime32 rtime )
{
	return FormatFields( rtime, Plat_gmtime, "%Y-%m-%dT%H:%M:%SZ" );
}

const char *CRTime::FormatLocalDateTime( RTime32 rtime, bool bCompact, bool bDateOnly )
{
	if ( bCompact )
		return FormatFields( rtime, Plat_localtime, bDateOnly ? "%Y%m%d" : "%Y%m%d%H%M%S" );
	return FormatFields( rtime, Plat_localtime, bDateOnly ? "%Y-%m-%d" : "%Y-%m-%d %H:%M:%S" );
}

RTime32 CRTime::RTime32FromHTTPDate( const char *pchText )
{
	if ( RTime32 rtime = ParseAsUTC( pchText, "%a, %e %b %Y %H:%M:%S" ) )
		return rtime;
	return ParseAsUTC( pchText, "%a, %e-%b-%y %H:%M:%S" );
}

RTime32 CRTime::RTime32FromISO8601UTC( const char *pchText )
{
	return ParseAsUTC( pchText, "%Y-%m-%dT%H:%M:%SZ" );
}

RTime32 CRTime::RTime32FromLocalDateTime( const char *pchText )
{
	std::string_view text = pchText;
	tm fields = {};
	fields.tm_year = TakeNumber( text, "", 4 ) - k_nFirstYear;
	fields.tm_mon = TakeNumber( text, "-", 2 ) - 1;
	if ( text.size() < ( text.starts_with( '-' ) ? 3u : 2u ) )
		return k_RTime32Nil;

	fields.tm_mday = TakeNumber( text, "-", 2 );
	fields.tm_hour = TakeNumber( text, "T ", 2 );
	fields.tm_min = TakeNumber( text, ":", 2 );
	fields.tm_sec = TakeNumber( text, ":", 2 );
	return FromLocalFields( fields );
}

RTime32 CRTime::RTime32FromPattern( const char *pchPattern, const char *pchValue )
{
	std::string_view pattern = pchPattern;
	std::string_view value = std::string_view( pchValue ).substr( 0, k_cchPatternValueMax );
	if ( pattern.size() < 4 || pattern.size() != value.size() )
	{
		Assert( false );
		return k_RTime32Nil;
	}

	// Returns the part of the value at the place of the token in the pattern.
	auto Number = [&]( std::string_view token ) -> std::optional< int > {
		size_t ich = pattern.find( token );
		return ich == pattern.npos ? std::nullopt : std::optional( NumberIn( value.substr( ich, token.size() ) ) );
	};

	tm fields = {};
	if ( std::optional< int > nYear = Number( "YYYY" ) )
		fields.tm_year = *nYear - k_nFirstYear;
	else if ( std::optional< int > nYearOfCentury = Number( "YY" ) )
		fields.tm_year = 2000 + *nYearOfCentury - k_nFirstYear;
	else
		return k_RTime32Nil;

	fields.tm_mon = Number( "MM" ).value_or( 1 ) - 1;
	size_t ichMonthName = pattern.find( "Mnt" );
	int nNamedMonth = ichMonthName == pattern.npos ? k_cMonths : MonthFromName( pchValue + ichMonthName );
	if ( nNamedMonth != k_cMonths )
		fields.tm_mon = nNamedMonth;

	fields.tm_mday = Number( "DD" ).value_or( 0 );
	fields.tm_hour = Number( "hh" ).value_or( 0 );
	fields.tm_min = Number( "mm" ).value_or( 0 );
	fields.tm_sec = Number( "ss" ).value_or( 0 );

	std::optional< int > nZone = Number( "Z0000" );
	if ( !nZone )
		return FromLocalFields( fields );

	fields.tm_hour -= *nZone / 100;
	fields.tm_min -= *nZone % 100;
	return FromUTCFields( fields );
}

int CRTime::MonthFromName( const char *pchText )
{
	static constexpr const char *k_rgpchMonths[k_cMonths] = { "Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep",
		"Oct", "Nov", "Dec" };

	auto BMatches = [=]( const char *pchMonth ) { return Q_strnicmp( pchText, pchMonth, 3 ) == 0; };
	return std::ranges::find_if( k_rgpchMonths, BMatches ) - k_rgpchMonths;
}

RTime32 CRTime::RTime32DateAdd( RTime32 rtime, int nAmount, ETimeUnit eUnit )
{
	std::optional< tm > fields = ToFields( rtime );
	if ( !fields )
		return k_RTime32Nil;

	switch ( eUnit )
	{
	case k_ETimeUnitSecond:
		return AddToField( *fields, &tm::tm_sec, nAmount );
	case k_ETimeUnitMinute:
		return AddToField( *fields, &tm::tm_min, nAmount );
	case k_ETimeUnitHour:
		return AddToField( *fields, &tm::tm_hour, nAmount );
	case k_ETimeUnitDay:
		return AddToField( *fields, &tm::tm_mday, nAmount );
	case k_ETimeUnitWeek:
		return AddToField( *fields, &tm::tm_mday, int64( nAmount ) * k_cDaysPerWeek );
	case k_ETimeUnitMonth:
		return AddToField( *fields, &tm::tm_mon, nAmount );
	case k_ETimeUnitYear:
		return AddToField( *fields, &tm::tm_year, nAmount );
	case k_ETimeUnitForever:
		return k_RTime32Infinite;
	default:
		AssertMsg( false, "Bad flag in RTime32DateAdd" );
		return rtime;
	}
}

RTime32 CRTime::StartOfDay( RTime32 rtime )
{
	return MidnightAfterDays( rtime, 0 );
}

RTime32 CRTime::StartOfNextDay( RTime32 rtime )
{
	return MidnightAfterDays( rtime, 1 );
}

RTime32 CRTime::StartOfMonth( RTime32 rtime )
{
	return Midnight( rtime, 0, 1 );
}

RTime32 CRTime::LastDayOfMonth( RTime32 rtime )
{
	return Midnight( rtime, 1, 0 );
}

RTime32 CRTime::StartOfNextMonth( RTime32 rtime )
{
	return Midnight( rtime, 1, 1 );
}

RTime32 CRTime::LastDayOfNextMonth( RTime32 rtime )
{
	return Midnight( rtime, 2, 0 );
}

RTime32 CRTime::DayOfMonth( RTime32 rtime, int nDay )
{
	return DayOfMonthAfterMonths( nDay, rtime, 0 );
}

RTime32 CRTime::DayOfMonthAfterMonths( int nDay, RTime32 rtime, int nMonths )
{
	Assert( nDay > 0 );
	Assert( nDay < 32 );

	// If the month does not have this day, the result is in the next month.
	RTime32 rtimeDay = Midnight( rtime, nMonths, nDay );
	if ( rtimeDay == k_RTime32Nil || CRTime( rtimeDay ).GetLocalDayOfMonth() == nDay )
		return rtimeDay;
	return Midnight( rtimeDay, 0, 0 );
}

ETimeUnit CRTime::LargestUnitChanged( RTime32 rtime1, RTime32 rtime2, bool *pbWeekChanged )
{
	auto [rtimeEarly, rtimeLate] = std::minmax( rtime1, rtime2 );
	std::optional< tm > early = ToFields( rtimeEarly );
	std::optional< tm > late = ToFields( rtimeLate );
	if ( !early || !late )
		return k_ETimeUnitForever;

	bool bDayChanged = early->tm_yday != late->tm_yday;
	*pbWeekChanged = rtimeLate - rtimeEarly > k_cSecsPerWeek || ( bDayChanged && late->tm_wday <= early->tm_wday );

	if ( early->tm_year != late->tm_year )
		return k_ETimeUnitYear;
	if ( early->tm_mon != late->tm_mon )
		return k_ETimeUnitMonth;
	if ( *pbWeekChanged )
		return k_ETimeUnitWeek;
	if ( bDayChanged )
		return k_ETimeUnitDay;
	if ( early->tm_hour != late->tm_hour || early->tm_isdst != late->tm_isdst )
		return k_ETimeUnitHour;
	if ( early->tm_min != late->tm_min )
		return k_ETimeUnitMinute;
	return early->tm_sec != late->tm_sec ? k_ETimeUnitSecond : k_ETimeUnitNone;
}
