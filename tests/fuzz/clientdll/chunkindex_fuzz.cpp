#include "clientdll/content/chunkdatastore.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/bytes.h"
#include "tests/support/files.h"

#include <stdlib.h>

static constexpr DepotId_t k_unDepot = 11;
static constexpr uint32 k_cubChunk = 100;

static const CTempDir &Folder()
{
	static const CTempDir s_dir;
	return s_dir;
}

static std::vector< std::string > Samples()
{
	CChunkDataStore store;
	if ( !store.BOpenFileForWriting( Folder().Path( "s.csd" ).c_str(), k_unDepot, true ) )
		abort();
	for ( uint8 i = 0; i < 4; i++ )
	{
		auto *pChunk = new ChunkData_t;
		pChunk->m_SHA.m_rgubDigest[0] = i;
		pChunk->m_Index.m_uStoredSize = k_cubChunk;
		pChunk->m_Data.EnsureCapacity( k_cubChunk );
		memset( pChunk->m_Data.Base(), i, k_cubChunk );
		if ( !store.BWriteChunkAsync( pChunk ) )
			abort();
	}
	store.Close();
	return { ReadWholeFile( Folder().Path( "s.csm" ) ) };
}

static bool BReadIndex( const uint8 *pubData, uint32 cubData )
{
	WriteWholeFile( Folder().Path( "s.csm" ), AsString( pubData, cubData ) );
	CChunkDataStore store;
	if ( !store.BOpenFileForReading( Folder().Path( "s.csd" ).c_str(), k_unDepot ) )
		return false;

	ChunkData_t chunk;
	for ( int i = 0; i < store.GetChunkCount(); i++ )
	{
		if ( !store.BGetChunkByIndex( i, NULL, &chunk.m_SHA ) )
			abort();
		if ( store.BReadChunk( &chunk ) && chunk.m_Index.m_uOffset > 4 * k_cubChunk - chunk.m_Index.GetDataSize() )
			abort();
	}
	return true;
}

static CFuzzEntry s_entry( "chunkindex", Samples, BReadIndex );
