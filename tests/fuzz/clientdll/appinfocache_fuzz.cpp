#include "clientdll/apps/info/appinfocache.h"
#include "core1/utlbuffer.h"
#include "tests/fuzz/fuzz.h"

#include <stdlib.h>

static std::string Written( const CAppInfoCache &cache )
{
	CUtlBuffer buf;
	cache.WriteToBuffer( buf, k_EUniversePublic );
	return std::string( buf.PeekRemaining() );
}

static std::vector< std::string > Samples()
{
	CAppInfoCache cache;
	std::vector< std::string > vecSamples = { Written( cache ) };

	const char *pchInfo = "appinfo { appid 10 change_number 5 common { name Game } depots { 11 { manifests { public 1100 } } } }";
	if ( !cache.GetAppData( 10 )->BReplaceFromText( pchInfo, 5, CSHA() ) )
		abort();
	cache.GetAppData( 20 )->SetUnknownToService();
	vecSamples.push_back( Written( cache ) );
	return vecSamples;
}

// A file that is refused leaves no record, and one that is accepted can be written again.
static bool BReadCacheFile( const uint8 *pubData, uint32 cubData )
{
	CUtlBuffer buf( pubData, cubData, CUtlBuffer::READ_ONLY );
	CAppInfoCache cache;
	const bool bRead = cache.BReadFromBuffer( buf, k_EUniversePublic );
	if ( !bRead && !cache.GetApps().IsEmpty() )
		abort();

	Written( cache );
	return bRead;
}

static CFuzzEntry s_entry( "appinfocache", Samples, BReadCacheFile );
