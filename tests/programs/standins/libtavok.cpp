// Stands in for the older protocol's library. It shares no code with the client: its interface is a table of plain
// functions at fixed positions. Environment variables change it:
//
//	STANDIN_NO_INTERFACE   "_f" returns NULL, which leaves only the two plain exports
//	STANDIN_STUCK          counting servers never returns

#include <atomic>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#define EXPORT extern "C" __attribute__( ( visibility( "default" ) ) )

namespace
{
// The ticket is the key, backwards.
int GetTicket(
	void *, const char *pchKey, uint32_t cubKey, char *pchTicket, uint32_t cubTicket, uint32_t *pcubWritten, char *pError )
{
	if ( cubTicket < cubKey )
	{
		const int32_t nError = 25;
		memcpy( pError, &nError, sizeof( nError ) );
		strcpy( pError + 12, "buffer too small" );
		return nError;
	}
	for ( uint32_t i = 0; i < cubKey; i++ )
		pchTicket[i] = pchKey[cubKey - 1 - i];
	*pcubWritten = cubKey;
	return 0;
}

int GetVersion( void *, int *pnFirst, int *pnVersion, void * )
{
	*pnFirst = 1;
	*pnVersion = 4711;
	return 1;
}

// The first question finds the search still running.
int CountServers( void *, int eServerType )
{
	while ( getenv( "STANDIN_STUCK" ) )
	{
		fclose( fopen( "standin_is_stuck", "w" ) );
		usleep( 10000 );
	}
	static std::atomic< bool > s_bSearched = false;
	return s_bSearched.exchange( true ) ? 10 + eServerType : -1;
}

int GetServer( void *, int eServerType, int iServer, char *pchAddress, int cchAddress )
{
	snprintf( pchAddress, cchAddress, "10.0.%d.%d:27010", eServerType, iServer );
	return 0;
}

// The older catalogue knows app 7 alone.
int GetAppDataSection(
	void *, uint32_t unAppID, void ( *pfnAddValue )( void *, const char *, const char * ), void *pTree, void * )
{
	if ( unAppID == 7 )
		pfnAddValue( pTree, "name", "Old Game" );
	return 1;
}

int HasCatalogueChanged( void *, int *pnChanged, void * )
{
	*pnChanged = 1;
	return 1;
}

int GetCachedCellID( void *, uint32_t *punCellID, uint32_t *punPingTime, void * )
{
	*punCellID = 17;
	*punPingTime = 40;
	return 1;
}
}  // namespace

EXPORT void *_f( const char *pchVersion )
{
	static void *s_rgpfnOperations[150];
	s_rgpfnOperations[98] = reinterpret_cast< void * >( GetTicket );
	s_rgpfnOperations[129] = reinterpret_cast< void * >( GetVersion );
	s_rgpfnOperations[135] = reinterpret_cast< void * >( GetAppDataSection );
	s_rgpfnOperations[136] = reinterpret_cast< void * >( CountServers );
	s_rgpfnOperations[137] = reinterpret_cast< void * >( GetServer );
	s_rgpfnOperations[147] = reinterpret_cast< void * >( HasCatalogueChanged );
	s_rgpfnOperations[149] = reinterpret_cast< void * >( GetCachedCellID );

	static void *s_pObject = s_rgpfnOperations;
	return strcmp( pchVersion, "Tavok006" ) == 0 && !getenv( "STANDIN_NO_INTERFACE" ) ? &s_pObject : NULL;
}

EXPORT int TavokFindServersNumServers( int eServerType )
{
	return 20 + eServerType;
}

EXPORT int TavokFindServersIterateServer( int eServerType, int iServer, char *pchAddress, int cchAddress )
{
	snprintf( pchAddress, cchAddress, "10.1.%d.%d:27010", eServerType, iServer );
	return 0;
}
