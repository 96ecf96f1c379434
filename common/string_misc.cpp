#include "common/string_misc.h"

#include "core0/dbg.h"
#include "core0/strtools.h"
#include "public/core1/utlstring.h"
#include "public/rtime.h"

#include <stdio.h>

constexpr int k_cSecsPerMinute = 60;
constexpr int k_cSecsPerHour = 60 * k_cSecsPerMinute;
constexpr int k_cSecsPerDay = 24 * k_cSecsPerHour;

void FormatDuration( int cSecs, char *pchBuffer, int cubBuffer )
{
	AssertOrReturn( pchBuffer );
	Assert( cSecs >= 0 );

	char rgchDays[8] = "";
	if ( cSecs >= k_cSecsPerDay )
		Q_snprintf( rgchDays, sizeof( rgchDays ), "%dd ", cSecs / k_cSecsPerDay );

	Q_snprintf( pchBuffer, cubBuffer, "%s%02d:%02d:%02d", rgchDays, cSecs % k_cSecsPerDay / k_cSecsPerHour,
		cSecs % k_cSecsPerHour / k_cSecsPerMinute, cSecs % k_cSecsPerMinute );
}

static int NumberAt( const char *pchText, int ich )
{
	return ich < Q_strlen( pchText ) ? Q_atoi( pchText + ich ) : 0;
}

void MakeDateTimeStamp( const char *pchDate, const char *pchTime, char *pchOut, int cubOut )
{
	constexpr int k_ichDay = 4;  // in "Mar  5 2014"
	constexpr int k_ichYear = 7;

	int nHour = 0;
	int nMinute = 0;
	int nSecond = 0;
	sscanf( pchTime, "%02d:%02d:%02d", &nHour, &nMinute, &nSecond );

	Q_snprintf( pchOut, cubOut, "%04d%02d%02d%02d%02d%02d", NumberAt( pchDate, k_ichYear ), CRTime::MonthFromName( pchDate ) + 1,
		NumberAt( pchDate, k_ichDay ), nHour, nMinute, nSecond );
}

CUtlString &ReplaceSubstring( CUtlString &str, const char *pchTarget, const char *pchReplacement )
{
	str.Replace( pchTarget, pchReplacement );
	return str;
}

static CUtlString &ReplaceSubstringWithNumber( CUtlString &str, const char *pchTarget, int64 nValue )
{
	if ( str.IndexOf( pchTarget ) == -1 )
		return str;

	char rgchNumber[28];
	Q_snprintf( rgchNumber, sizeof( rgchNumber ), "%lld", nValue );
	return ReplaceSubstring( str, pchTarget, rgchNumber );
}

CUtlString &ReplaceSubstringWithInt( CUtlString &str, const char *pchTarget, int nValue )
{
	return ReplaceSubstringWithNumber( str, pchTarget, nValue );
}

CUtlString &ReplaceSubstringWithUint( CUtlString &str, const char *pchTarget, uint32 unValue )
{
	return ReplaceSubstringWithNumber( str, pchTarget, unValue );
}
