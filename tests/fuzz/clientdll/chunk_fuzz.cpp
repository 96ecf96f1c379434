#include "clientdll/content/chunkdatastore.h"
#include "tests/fuzz/fuzz.h"
#include "tests/support/archives.h"
#include "tests/support/bytes.h"

#include <stdlib.h>

static constexpr std::string_view k_key = "a depot key of thirty-two bytes.";

static void Fill( CUtlMemory< uint8 > &mem, std::string_view data )
{
	mem.EnsureCapacity( data.size() );
	data.copy( reinterpret_cast< char * >( mem.Base() ), data.size() );
}

static std::vector< std::string > Samples()
{
	const std::string strText = CompressibleBytes( 3000 );
	ChunkData_t chunk;
	Fill( chunk.m_Data, strText );
	chunk.m_Index.m_uOriginalSize = strText.size();

	CChunkDataStore store;
	store.SetEncryptionKey( Bytes( k_key ), k_key.size() );
	if ( !store.CompressAndEncryptChunk( &chunk ) )
		abort();
	return { AsString( chunk.m_Data.Base(), chunk.m_Index.m_uStoredSize ),
		ZipFromPython( "z.writestr( entry( 'z', 0 ), data, zipfile.ZIP_DEFLATED )", strText ) };
}

// With the key, then without. A failure must leave the bytes for the next attempt.
static bool BReadChunk( const uint8 *pubData, uint32 cubData )
{
	const std::string strStored = AsString( pubData, cubData );
	CUtlMemory< uint8 > mem;
	Fill( mem, strStored );
	for ( int cubKey : { 32, 0 } )
	{
		CUtlBuffer bufKey;
		bufKey.Put( k_key.data(), cubKey );
		if ( CChunkDataStore::DecryptAndUnzipToBuffer( bufKey, 0, cubData, &mem ) )
			return true;
		if ( cubData > 0 && AsString( mem.Base(), cubData ) != strStored )
			abort();
	}
	return false;
}

static CFuzzEntry s_entry( "chunk", Samples, BReadChunk );
