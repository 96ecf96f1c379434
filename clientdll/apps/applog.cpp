/*
 * Turns a printf-style call into one formatted line in one of two static log files, with both
 * public functions handing their va_list to the same helper.
 */
#include "clientdll/apps/applog.h"

#include "common/log/logfile.h"
#include "common/log/loggroups.h"
#include "public/core1/utlstring.h"

namespace
{
constexpr int k_nLogLevel = 3;

CLogFile s_logAppInfo( "appinfo_log", k_ELogGroupClient, 256 * 1024, k_nLogLevel );
CLogFile s_logContent( "content_log", k_ELogGroupContent, 128 * 1024, k_nLogLevel );

// The 0 says that the arguments come as a va_list, so only the format string itself can be checked
// here.
PRINTF_FORMAT( 2, 0 ) void WriteLine( CLogFile &log, const char *pchFormat, va_list args )
{
	CUtlString strLine;
	strLine.FormatV( pchFormat, args );
	log.Log( strLine, true );
}
}  // namespace

void AppInfoLog( const char *pchFormat, ... )
{
	va_list args;
	va_start( args, pchFormat );
	WriteLine( s_logAppInfo, pchFormat, args );
	va_end( args );
}

void ContentLog( const char *pchFormat, ... )
{
	va_list args;
	va_start( args, pchFormat );
	WriteLine( s_logContent, pchFormat, args );
	va_end( args );
}

CLogFile &GetContentLogFile()
{
	return s_logContent;
}
