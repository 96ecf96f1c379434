/*
 * Feeds arbitrary bytes to the binary reader of the package info cache. The sample is a file that
 * a cache with one package wrote itself, and a new cache reads each input, so nothing carries over
 * from one run to the next.
 */
#include "clientdll/apps/info/packageinfocache.h"
#include "core1/utlbuffer.h"
#include "tests/fuzz/fuzz.h"

#include <stdlib.h>

static std::vector< std::string > Samples()
{
	KeyValues kvPackage( "0", "name", "Base" );
	kvPackage.SetInt( "appids/0", 10 );
	kvPackage.SetInt( "depotids/0", 11 );
	CUtlBuffer bufPackage;
	// The buffer is handed over whole, with this four-byte number ahead of the binary tree.
	bufPackage.PutUnsignedInt( 1 );
	kvPackage.WriteAsBinary( bufPackage );

	CPackageInfoCache cache;
	if ( !cache.GetPackageInfo( 0, true )->BReplaceFromBuffer( bufPackage.PeekRemaining(), 5, CSHA() ) )
		abort();
	cache.SetLatestChangeNumber( 100, 7 );

	CUtlBuffer bufFile;
	cache.WriteToBuffer( bufFile, k_EUniversePublic );
	return { std::string( bufFile.PeekRemaining() ) };
}

static bool BReadCacheFile( const uint8 *pubData, uint32 cubData )
{
	CUtlBuffer buf( pubData, cubData, CUtlBuffer::READ_ONLY );
	return CPackageInfoCache().BReadFromBuffer( buf, k_EUniversePublic );
}

static CFuzzEntry s_entry( "packageinfocache", Samples, BReadCacheFile );
