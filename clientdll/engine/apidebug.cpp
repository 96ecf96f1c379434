/*
 * Builds one prefixed line of API advice, hands it to the engine if this process has one, and
 * prints it.
 */
#include "clientdll/engine/apidebug.h"

#include "clientdll/engine/tavokengine.h"

std::atomic< bool > g_bAPIDebuggingActive = false;
std::atomic< bool > g_bAPIDebuggingVerbose = false;

static void PRINTF_FORMAT( 2, 0 ) SpewAPILine( const char *pchPrefix, const char *pchFormat, va_list args )
{
	char szLine[4095];
	int cchPrefix = Q_snprintf( szLine, sizeof( szLine ), "%s", pchPrefix );
	// The 13-character prefix leaves 4,082 bytes, terminator included, for the text.
	Q_vsnprintf( szLine + cchPrefix, sizeof( szLine ) - cchPrefix, pchFormat, args );

	if ( g_pTavokEngine )
		g_pTavokEngine->SpewAPIDebugText( szLine );
	// Printed through "%s", because the finished text may itself contain percent signs.
	Msg( "%s", szLine );
}

bool APIInfo( const char *pchFormat, ... )
{
	va_list args;
	va_start( args, pchFormat );
	SpewAPILine( k_szAPIInfoPrefix, pchFormat, args );
	va_end( args );
	return true;
}

bool APIWarning( const char *pchFormat, ... )
{
	va_list args;
	va_start( args, pchFormat );
	SpewAPILine( k_szAPIWarningPrefix, pchFormat, args );
	va_end( args );
	return true;
}
