#include "clientdll/cloud/cloudlog.h"

#include "common/log/logfile.h"
#include "common/log/loggroups.h"
#include "core0/strtools.h"

static CLogFile s_logCloud( "cloud_log", k_ELogGroupCloud, 0x20000, 3 );

void CloudLog( const char *pchFormat, ... )
{
	char rgchLine[256];
	va_list args;
	va_start( args, pchFormat );
	Q_vsnprintf( rgchLine, sizeof( rgchLine ), pchFormat, args );
	va_end( args );
	s_logCloud.Log( rgchLine );
}

void CloudLogAndFlush( const char *pchLine )
{
	s_logCloud.Log( pchLine, true );
}
