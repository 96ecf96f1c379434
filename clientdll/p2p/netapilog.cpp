/*
 * Keeps one log file for the whole process, shared by all holders through s_cHolders and s_pFile.
 * LogNetAPI tests that the file is open before it calls WriteNetAPILog, which relies on that and
 * does not test again. A warning is formatted whether or not the file is open, since it may also
 * go to the game.
 */
#include "clientdll/p2p/netapilog.h"

#include "clientdll/engine/tavokengine.h"
#include "common/settings/clientdirectories.h"
#include "core1/fileio.h"
#include "core1/pathmatch.h"
#include "corestd/commandline.h"
#include "public/rtime.h"

namespace
{
constexpr int k_cchLine = 512;

CCommandLineParam s_paramLogNetAPI( "-lognetapi", "logs all P2P networking info to log/netapi_log.txt" );

int s_cHolders;
FILE *s_pFile;
}  // namespace

CNetAPILogHolder::CNetAPILogHolder()
{
	// The count rises even on an early return, so that each destructor can lower it. The first
	// holder sees 0 and goes on; a second sees 1 and leaves.
	if ( s_cHolders++ > 0 || !s_paramLogNetAPI.BIsPresent() )
		return;

	BCreateDirectoryRecursive( CUtlStringBuilder( "%s/logs", GetUserBaseFolder() ) );
	s_pFile = PathMatchFopen( CUtlStringBuilder( "%s/logs/netapi_log.txt", GetUserBaseFolder() ), "wbe" );
	// If the file could not be opened, s_pFile is NULL and this does nothing.
	LogNetAPI( "Log file started at %s\n", CRTime::FormatLocalDateTime( RTime32( Plat_time() ) ) );
}

CNetAPILogHolder::~CNetAPILogHolder()
{
	if ( --s_cHolders == 0 && s_pFile )
		fclose( std::exchange( s_pFile, nullptr ) );
}

bool BIsNetAPILogOpen()
{
	return s_pFile != NULL;
}

void WriteNetAPILog( const char *pchFormat, ... )
{
	char szLine[k_cchLine];
	const long double flNow = g_pTavokEngine->GetServerTimeAsDouble();
	const int cchPrefix = Q_snprintf( szLine, sizeof( szLine ), "[%.2Lf] ", flNow );

	va_list args;
	va_start( args, pchFormat );
	Q_vsnprintf( szLine + cchPrefix, sizeof( szLine ) - cchPrefix, pchFormat, args );
	va_end( args );
	fputs( szLine, s_pFile );
}

void FlushNetAPILog()
{
	if ( s_pFile )
		fflush( s_pFile );
}

void LogNetAPIWarning( const char *pchFormat, ... )
{
	char szMessage[k_cchLine];
	va_list args;
	va_start( args, pchFormat );
	Q_vsnprintf( szMessage, sizeof( szMessage ), pchFormat, args );
	va_end( args );

	// Passed through "%s", so a percent sign in the finished message is not read as a format.
	LogNetAPI( "%s", szMessage );
	if ( g_bAPIDebuggingActive )
		APIWarning( "%s", szMessage );
}
