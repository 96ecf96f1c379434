#include "public/rtime.h"

#include "core0/plattime.h"
#include "public/temptextbuffer.h"
#include "tests/support/commalocale.h"
#include "tests/support/matchers.h"
#include "tests/support/process.h"
#include "tests/support/spewcapture.h"

#include <functional>
#include <random>
#include <sstream>

using testing::HasSubstr;
using Lines_t = std::vector< std::string >;

static void SetZone( const char *pchZone )
{
	setenv( "TZ", pchZone, 1 );
	tzset();
}

static RTime32 Local( const char *pchText )
{
	return CRTime::RTime32FromLocalDateTime( pchText );
}

// What the date command, which inherits the zone, makes of each line.
static Lines_t Date( const std::string &strArguments, const Lines_t &inputs )
{
	std::string strInput;
	for ( const std::string &strLine : inputs )
		strInput += strLine + '\n';

	Lines_t outputs;
	std::istringstream stream( OutputOf( "LC_ALL=C date -f - " + strArguments, strInput ) );
	for ( std::string strLine; std::getline( stream, strLine ); )
		outputs.push_back( strLine );
	return outputs;
}

struct Zone_t
{
	const char *m_pchName;
	const char *m_pchOffsetInJanuary;
};

static void PrintTo( const Zone_t &zone, std::ostream *pStream )
{
	*pStream << zone.m_pchName;
}

class CalendarAgainstDate : public testing::TestWithParam< Zone_t >
{
protected:
	void SetUp() override
	{
		// A zone that is not installed would pass as UTC on both sides.
		SetZone( GetParam().m_pchName );
		ASSERT_EQ( Date( "+%z", { "2013-01-15" } ), Lines_t{ GetParam().m_pchOffsetInJanuary } );

		// Times from 1975 to 2035, and every fifth hour of a leap year.
		std::mt19937 random( 1 );
		for ( int i = 0; i < 1000; i++ )
			m_vecTimes.push_back( 160'000'000 + random() % 1'900'000'000 );
		for ( RTime32 rtime = 1'325'376'000; rtime < 1'356'998'400; rtime += 5 * 60 * 60 )
			m_vecTimes.push_back( rtime );
	}

	// When the clocks change, a local time of these hours may exist twice or not at all.
	void DropSmallHours()
	{
		std::erase_if( m_vecTimes, []( RTime32 rtime ) { return CRTime( rtime ).GetLocalHour() < 4; } );
	}

	Lines_t Ours( const std::function< std::string( RTime32 ) > &fnText ) const
	{
		Lines_t lines;
		for ( RTime32 rtime : m_vecTimes )
			lines.push_back( fnText( rtime ) );
		return lines;
	}

	Lines_t ByDate( const std::string &strArguments ) const
	{
		return Date( strArguments, Ours( []( RTime32 rtime ) { return '@' + std::to_string( rtime ); } ) );
	}

	void ExpectReadBack( const std::string &strArguments, const std::function< RTime32( const char * ) > &fnParse ) const
	{
		std::vector< RTime32 > vecRead;
		for ( const std::string &strText : ByDate( strArguments ) )
			vecRead.push_back( fnParse( strText.c_str() ) );
		EXPECT_EQ( vecRead, m_vecTimes ) << strArguments;
	}

	// The format turns each time into a phrase, which date then works out.
	void ExpectCalculation( const std::string &strPhrase, const std::function< RTime32( RTime32 ) > &fnCalculate ) const
	{
		EXPECT_EQ( Ours( [&]( RTime32 rtime ) { return std::to_string( fnCalculate( rtime ) ); } ),
			Date( "+%s", ByDate( "'+" + strPhrase + "'" ) ) )
			<< strPhrase;
	}

	std::vector< RTime32 > m_vecTimes;
};

INSTANTIATE_TEST_SUITE_P( Zones, CalendarAgainstDate,
	testing::Values( Zone_t{ "UTC", "+0000" }, Zone_t{ "America/New_York", "-0500" }, Zone_t{ "Australia/Sydney", "+1100" },
		Zone_t{ "Asia/Kolkata", "+0530" } ) );

TEST_P( CalendarAgainstDate, Writes )
{
	auto LocalForm = [&]( bool bCompact, bool bDateOnly ) {
		return Ours( [=]( RTime32 rtime ) { return CRTime::FormatLocalDateTime( rtime, bCompact, bDateOnly ); } );
	};
	EXPECT_EQ( LocalForm( false, false ), ByDate( "'+%F %T'" ) );
	EXPECT_EQ( LocalForm( false, true ), ByDate( "+%F" ) );
	EXPECT_EQ( LocalForm( true, false ), ByDate( "+%Y%m%d%H%M%S" ) );
	EXPECT_EQ( LocalForm( true, true ), ByDate( "+%Y%m%d" ) );
	EXPECT_EQ( Ours( CRTime::FormatCTime ), ByDate( "+%c" ) );
	EXPECT_EQ( Ours( CRTime::FormatISO8601UTC ), ByDate( "-u +%FT%TZ" ) );
}

TEST_P( CalendarAgainstDate, TellsFields )
{
	auto LocalFields = []( RTime32 rtime ) {
		CRTime time( rtime );
		return FormatTempText( "%d %02d %03d %02d %d %02d:%02d:%02d", time.GetLocalYear(), time.GetLocalMonth() + 1,
			time.GetLocalDayOfYear() + 1, time.GetLocalDayOfMonth(), time.GetLocalDayOfWeek(), time.GetLocalHour(),
			time.GetLocalMinute(), time.GetLocalSecond() );
	};
	auto GMTFields = []( RTime32 rtime ) {
		CRTime time( rtime );
		return FormatTempText( "%d %02d %03d %02d %d %02d:%02d:%02d", time.GetGMTYear(), time.GetGMTMonth() + 1,
			time.GetGMTDayOfYear() + 1, time.GetGMTDayOfMonth(), time.GetGMTDayOfWeek(), time.GetGMTHour(), time.GetGMTMinute(),
			time.GetGMTSecond() );
	};
	EXPECT_EQ( Ours( LocalFields ), ByDate( "'+%Y %m %j %d %w %T'" ) );
	EXPECT_EQ( Ours( GMTFields ), ByDate( "-u '+%Y %m %j %d %w %T'" ) );
}

TEST_P( CalendarAgainstDate, Reads )
{
	ExpectReadBack( "-u '+%a, %d %b %Y %T GMT'", CRTime::RTime32FromHTTPDate );
	ExpectReadBack( "-u '+%A, %d-%b-%y %T GMT'", CRTime::RTime32FromHTTPDate );
	ExpectReadBack( "-u +%FT%TZ", CRTime::RTime32FromISO8601UTC );

	// A zone in the value counts in every season, whatever the local zone is.
	auto WithZone = std::bind_front( CRTime::RTime32FromPattern, "DD Mnt YYYY hh:mm:ss Z0000" );
	ExpectReadBack( "'+%d %b %Y %T %z'", WithZone );
	ExpectReadBack( "-u '+%d %b %Y %T %z'", WithZone );

	DropSmallHours();
	for ( const char *pchForm : { "'+%F %T'", "+%FT%T", "+%Y%m%d%H%M%S" } )
		ExpectReadBack( pchForm, Local );
	ExpectReadBack( "+%S%M%H.%d%m%Y", std::bind_front( CRTime::RTime32FromPattern, "ssmmhh.DDMMYYYY" ) );
}

TEST_P( CalendarAgainstDate, Counts )
{
	ExpectCalculation( "%F", CRTime::StartOfDay );
	ExpectCalculation( "%F 1 day", CRTime::StartOfNextDay );
	ExpectCalculation( "%Y-%m-01", CRTime::StartOfMonth );
	ExpectCalculation( "%Y-%m-01 1 month", CRTime::StartOfNextMonth );
	ExpectCalculation( "%Y-%m-01 1 month 1 day ago", CRTime::LastDayOfMonth );
	ExpectCalculation( "%Y-%m-01 2 months 1 day ago", CRTime::LastDayOfNextMonth );
	ExpectCalculation( "%Y-%m-28", []( RTime32 rtime ) { return CRTime::DayOfMonth( rtime, 28 ); } );
	ExpectCalculation(
		"%Y-%m-01 14 months 1 day ago", []( RTime32 rtime ) { return CRTime::DayOfMonthAfterMonths( 31, rtime, 13 ); } );

	DropSmallHours();
	auto Add = []( int nAmount, ETimeUnit eUnit ) {
		return [=]( RTime32 rtime ) { return CRTime::RTime32DateAdd( rtime, nAmount, eUnit ); };
	};
	ExpectCalculation( "%F %T 86400 seconds", Add( 86400, k_ETimeUnitSecond ) );
	ExpectCalculation( "%F %T 2 days", Add( 48 * 60, k_ETimeUnitMinute ) );
	ExpectCalculation( "%F %T 1 day ago", Add( -24, k_ETimeUnitHour ) );
	ExpectCalculation( "%F %T 100 days", Add( 100, k_ETimeUnitDay ) );
	ExpectCalculation( "%F %T 3 weeks ago", Add( -3, k_ETimeUnitWeek ) );
	ExpectCalculation( "%F %T 1 year", Add( 1, k_ETimeUnitYear ) );
	ExpectCalculation( "%F %T 1 month", []( RTime32 rtime ) { return CRTime::AddMonths( rtime, 1 ); } );
}

TEST( RTime, NowStandsStillBetweenRefreshes )
{
	Plat_MoveClocks( 0, 0 );
	CRTime start;
	EXPECT_EQ( start.GetRTime32(), RTime32( Plat_time() ) );

	Plat_MoveClocks( 0, 90 );
	EXPECT_EQ( CRTime(), start );
	CRTime::RefreshCurrentTime();
	EXPECT_EQ( start.CSecsPassed(), 90 );
	EXPECT_EQ( CRTime( start.GetRTime32() + 100 ).CSecsPassed(), -10 );
}

TEST( RTime, WritesWordsForWhatIsNoDate )
{
	SetZone( "UTC" );
	const struct
	{
		RTime32 m_rtime;
		const char *m_pchCTime;
		const char *m_pchLocal;
	} rgCases[] = {
		{ k_RTime32Nil, "Nil time value", "NIL" },
		{ 1, "Invalid time value", "Invalid time value" },
		{ 9, "Invalid time value", "Invalid time value" },
		{ 10, "Thu Jan  1 00:00:10 1970", "1970-01-01 00:00:10" },
		{ k_RTime32Infinite, "Infinite time value", "Infinite time value" },
		{ 0x80000000, NULL, "NIL" },
	};
	for ( const auto &test : rgCases )
	{
		EXPECT_STREQ( CRTime( test.m_rtime ).Render(), test.m_pchCTime );
		EXPECT_STREQ( CRTime::FormatLocalDateTime( test.m_rtime ), test.m_pchLocal );
	}
}

TEST( RTime, WhatFailsOrLeavesTheCalendarIsNil )
{
	SetZone( "Europe/Berlin" );
	for ( const char *pchText : { "", "0", "tomorrow at noon", "2013-02", "2013-02-1", "1969-06-01T00:00:00Z",
			  "2040-01-01T00:00:00Z", "Wed, 31 Dec 1969 23:59:59 GMT", "Sun, 01 Jan 2040 00:00:00 GMT", "Sun, 06 Nov 1994" } )
	{
		EXPECT_EQ( CRTime::RTime32FromHTTPDate( pchText ), k_RTime32Nil ) << pchText;
		EXPECT_EQ( CRTime::RTime32FromISO8601UTC( pchText ), k_RTime32Nil ) << pchText;
		EXPECT_EQ( Local( pchText ), k_RTime32Nil ) << pchText;
	}
	EXPECT_EQ( CRTime::RTime32FromPattern( "YYYYMMDD", "20400101" ), k_RTime32Nil );
	EXPECT_EQ( CRTime::RTime32FromPattern( "YYYYMMDDZ0000", "20400101+0000" ), k_RTime32Nil );
	EXPECT_EQ( CRTime::RTime32FromPattern( "hh:mm", "12:30" ), k_RTime32Nil );

	for ( int nUnit = k_ETimeUnitSecond; nUnit <= k_ETimeUnitYear; nUnit++ )
	{
		for ( int nAmount : { INT_MIN, INT_MAX } )
			EXPECT_EQ( CRTime::RTime32DateAdd( Local( "2013-02-14 10:10:10" ), nAmount, ETimeUnit( nUnit ) ), k_RTime32Nil );
	}
	EXPECT_EQ( CRTime::StartOfNextMonth( k_RTime32Infinite ), k_RTime32Nil );
	EXPECT_EQ( CRTime::StartOfDay( 0xFFFFFFFF ), k_RTime32Nil );
}

TEST( RTime, ReadsShortFormsAndReportsMisuse )
{
	SetZone( "Europe/Berlin" );
	const RTime32 rtime = 1'330'729'200;
	EXPECT_EQ( Local( "2012-03-03" ), rtime );
	EXPECT_EQ( Local( "20120303" ), rtime );
	EXPECT_EQ( Local( "2012-03-03 01" ), rtime + 3600 );
	EXPECT_EQ( CRTime::RTime32FromPattern( "DD Mnt YY", "03 mar 12" ), rtime );
	EXPECT_EQ( CRTime::RTime32FromPattern( "DD MM Mnt YY", "03 03 xyz 12" ), rtime );
	EXPECT_EQ( CRTime::RTime32DateAdd( rtime, -1, k_ETimeUnitForever ), k_RTime32Infinite );

	CSpewCapture spew;
	EXPECT_EQ( CRTime::RTime32FromPattern( "YYYYMMDD", "201203030" ), k_RTime32Nil );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: false" ) );
	EXPECT_EQ( CRTime::RTime32DateAdd( rtime, 1, k_ETimeUnitNone ), rtime );
	EXPECT_THAT( spew.Take(), HasSubstr( "Bad flag in RTime32DateAdd" ) );
	EXPECT_EQ( CRTime::DayOfMonth( rtime, 32 ), Local( "2012-03-31" ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "nDay < 32" ) );
}

TEST( RTime, ReadsHTTPDatesWhateverTheHostsLanguage )
{
	CCommaLocale locale;
	EXPECT_EQ( CRTime::RTime32FromHTTPDate( "Tue, 06 Dec 1994 08:49:37 GMT" ), 786'703'777u );
	EXPECT_EQ( CRTime::RTime32FromHTTPDate( "Tuesday, 06-Dec-94 08:49:37 GMT" ), 786'703'777u );
}

TEST( RTime, ADayWithoutMidnightBeginsAtOne )
{
	SetZone( "America/Sao_Paulo" );
	EXPECT_STREQ( CRTime::FormatLocalDateTime( CRTime::StartOfDay( Local( "2012-10-21 12:00" ) ) ), "2012-10-21 01:00:00" );
}

TEST( RTime, FindsTheLargestUnitThatChanged )
{
	SetZone( "Europe/Berlin" );
	const struct
	{
		RTime32 m_rtimeEarly;
		uint32 m_cSecsLater;
		ETimeUnit m_eUnit;
		bool m_bWeekChanged;
	} rgCases[] = {
		{ Local( "2013-02-14 10:00:00" ), 0, k_ETimeUnitNone, false },
		{ Local( "2013-02-14 10:00:00" ), 59, k_ETimeUnitSecond, false },
		{ Local( "2013-02-14 10:00:59" ), 1, k_ETimeUnitMinute, false },
		{ Local( "2013-02-14 10:59:59" ), 1, k_ETimeUnitHour, false },
		{ Local( "2013-10-27 01:30:00" ) + 3600, 3600, k_ETimeUnitHour, false },  // 02:30 twice
		{ Local( "2013-02-10 00:00:00" ), 7 * 86400 - 1, k_ETimeUnitDay, false },
		{ Local( "2013-02-16 23:59:59" ), 1, k_ETimeUnitWeek, true },
		{ Local( "2013-02-11 10:00:00" ), 7 * 86400, k_ETimeUnitWeek, true },
		{ Local( "2013-02-11 10:00:00" ), 8 * 86400, k_ETimeUnitWeek, true },
		{ Local( "2013-02-28 23:59:59" ), 1, k_ETimeUnitMonth, false },
		{ Local( "2011-12-31 23:59:59" ), 1, k_ETimeUnitYear, true },
		{ k_RTime32Infinite, 1, k_ETimeUnitForever, false },
	};
	for ( const auto &test : rgCases )
	{
		SCOPED_TRACE( CRTime::FormatLocalDateTime( test.m_rtimeEarly ) );
		RTime32 rtimeLate = test.m_rtimeEarly + test.m_cSecsLater;
		for ( auto [rtime1, rtime2] : { std::pair{ test.m_rtimeEarly, rtimeLate }, { rtimeLate, test.m_rtimeEarly } } )
		{
			bool bWeekChanged = false;
			EXPECT_EQ( CRTime::LargestUnitChanged( rtime1, rtime2, &bWeekChanged ), test.m_eUnit );
			EXPECT_EQ( bWeekChanged, test.m_bWeekChanged );
		}
	}
}

TEST( RTime, KnowsLeapYearsAndWeeks )
{
	static_assert( CRTime::BIsLeapYear( 2000 ) && CRTime::BIsLeapYear( 2012 ) );
	static_assert( !CRTime::BIsLeapYear( 2100 ) && !CRTime::BIsLeapYear( 2013 ) );

	SetZone( "Europe/Berlin" );
	EXPECT_EQ( CRTime( Local( "2013-01-01" ) ).GetLocalWeekOfYear(), 0 );
	EXPECT_EQ( CRTime( Local( "2013-01-01" ) ).GetGMTWeekOfYear(), 51 );
	EXPECT_EQ( CRTime( Local( "2011-01-01" ) ).GetLocalWeekOfYear(), -1 );  // a Saturday
}
