/*
 * Finds the optional configuration file and turns its lines into overrides of the server list and
 * the universe. Load opens the first candidate that exists and gives ParseLine one line at a time.
 * Whatever a line does not set keeps its earlier value.
 */
#include "clientdll/engine/config/clientconfig.h"

#include "clientdll/engine/tavokengine.h"
#include "common/log/enum_names.h"
#include "common/settings/deployment.h"
#include "core0/pathtools.h"
#include "core1/characterset.h"
#include "core1/pathmatch.h"

#include <limits.h>
#include <stdlib.h>

namespace
{
constexpr int k_cubMaxLine = 1024;

FILE *OpenConfigFile( const char *pchInstallPath )
{
	// The "e" in the mode closes the file in programs that this process starts.
	if ( FILE *pFile = PathMatchFopen( "tavok.cfg", "re" ) )
		return pFile;

	const char *pchNamed = getenv( "TAVOK_CLIENT_CONFIG_FILE" );
	if ( FILE *pFile = pchNamed ? PathMatchFopen( pchNamed, "re" ) : NULL )
		return pFile;

	char szPath[PATH_MAX];
	// Cuts the last part off the install path: "/opt/client" leads to "/opt/tavok.cfg".
	Q_ExtractFilePath( pchInstallPath, szPath, sizeof( szPath ) );
	Q_strncat( szPath, "tavok.cfg", sizeof( szPath ) );
	return PathMatchFopen( szPath, "re" );
}

bool BListHasIP( const ConVar &list, uint32 unIP )
{
	for ( std::string_view entry : Q_SplitString( list.GetString(), ';' ) )
	{
		// Only the address is compared, not the port. Entries that do not parse are passed over.
		netadr_t adr;
		if ( adr.SetFromString( CUtlString( entry ) ) && adr.ip == unIP )
			return true;
	}
	return false;
}

// The older protocol named no universe: it followed from the directory servers that the file listed.
EUniverse GetUniverseOfDirectoryServers( const char *pchList )
{
	for ( std::string_view text : Q_SplitString( pchList + strspn( pchList, " \t\"" ), ' ' ) )
	{
		const CUtlString strEntry( text );
		int nNumber;
		netadr_t adr;
		if ( sscanf( strEntry, "%*d.%*d.%*d.%*d:%d", &nNumber ) != 1 || !adr.SetFromString( strEntry ) )
			break;

		if ( BListHasIP( g_DirectoryServersBeta, adr.ip ) )
			return k_EUniverseBeta;
		if ( BListHasIP( g_DirectoryServersInternal, adr.ip ) )
			return k_EUniverseInternal;
	}
	return k_EUniverseInvalid;
}
}  // namespace

void ClientConfig_t::Load( const char *pchInstallPath )
{
	FILE *pFile = OpenConfigFile( pchInstallPath );
	if ( !pFile )
		return;

	char szLine[k_cubMaxLine];
	while ( fgets( szLine, sizeof( szLine ), pFile ) )
	{
		// Also right for a last line without a line end, where it overwrites the terminator with
		// itself.
		szLine[strcspn( szLine, "\n" )] = '\0';
		ParseLine( szLine );
	}
	fclose( pFile );
}

void ClientConfig_t::ParseLine( const char *pchLine )
{
	char szKey[k_cubMaxLine];
	char szToken[k_cubMaxLine];
	const char *pchAfterKey = ReadTextToken( pchLine, szKey, sizeof( szKey ) );
	// The second token is the sign between key and value; the next read overwrites it. pchValue
	// then points at the raw text behind the sign, which two of the keys below use instead of the
	// token.
	const char *pchValue = pchAfterKey ? ReadTextToken( pchAfterKey, szToken, sizeof( szToken ) ) : NULL;
	if ( !pchValue || !ReadTextToken( pchValue, szToken, sizeof( szToken ) ) )
		return;

	if ( Q_stricmp( szKey, "CMForce" ) == 0 )
	{
		// emplace starts a new list, so a later line replaces the earlier one instead of adding to
		// it.
		CTavokEngine::ParseServerAddressList( szToken, m_vecCMOverride.emplace() );
	}
	else if ( Q_stricmp( szKey, "Universe" ) == 0 )
	{
		if ( EUniverse eUniverse = EUniverseFromName( pchValue + strspn( pchValue, " \t" ) ) )
			m_eUniverse = eUniverse;
	}
	else if ( Q_stricmp( szKey, "GeneralDirectoryServer_FindServerIPAddrPorts" ) == 0 )
	{
		if ( EUniverse eUniverse = GetUniverseOfDirectoryServers( pchValue ) )
			m_eUniverse = eUniverse;
	}
}
