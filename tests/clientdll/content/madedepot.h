#pragma once

// Depots from tests/service/depot_maker.py, which shares no code with the library.

#include "clientdll/content/chunkdatastore.h"
#include "tests/support/bytes.h"
#include "tests/support/files.h"
#include "tests/support/process.h"

#include <map>

constexpr DepotId_t k_unDepot = 11;
constexpr uint32 k_cubTestChunk = 1000;
inline const std::string k_strDepotKey = RandomBytes( 32, 77 );

// Contents by name. "zeros" holds one chunk three times, and shares it with "Bin/Game".
inline const std::map< std::string, std::string > k_mapDepotFiles = {
	{ "Bin/Game", std::string( k_cubTestChunk, '\0' ) + RandomBytes( 2500, 1 ) },
	{ "Bin/_under", "sorts before letters only if names fold to lower case" },
	{ "empty", "" },
	{ "read me \xC3\xA4.txt", "abc" },
	{ "zeros", std::string( 3 * k_cubTestChunk, '\0' ) },
};

inline CSHA DigestOf( std::string_view data )
{
	CSHA sha;
	SHA1( Bytes( data ), data.size(), sha.m_rgubDigest );
	return sha;
}

inline CUtlBuffer BufferOver( std::string_view data )
{
	return data.empty() ? CUtlBuffer() : CUtlBuffer( data.data(), data.size(), CUtlBuffer::READ_ONLY );
}

// A chunk in its original form.
inline std::unique_ptr< ChunkData_t > MakeChunk( std::string_view data )
{
	auto pChunk = std::make_unique< ChunkData_t >();
	pChunk->m_SHA = DigestOf( data );
	pChunk->m_Index.m_uOriginalSize = data.size();
	pChunk->m_Data.EnsureCapacity( data.size() );
	data.copy( reinterpret_cast< char * >( pChunk->m_Data.Base() ), data.size() );
	return pChunk;
}

inline std::string DataOf( const ChunkData_t &chunk )
{
	return AsString( chunk.m_Data.Base(), chunk.m_Index.GetDataSize() );
}

inline bool BPost( CChunkDataStore &store, std::unique_ptr< ChunkData_t > pChunk )
{
	return store.BWriteChunkAsync( pChunk.get() ) && pChunk.release();
}

inline std::string RunDepotMaker( const std::string &strArguments )
{
	return OutputOf( std::string( k_pchPython ) + " " + SourcePath( "tests/service/depot_maker.py" ) + " " + strArguments +
		" key=" + Hex( k_strDepotKey ) );
}

// Manifest 7 and a chunk store of k_mapDepotFiles.
class CMadeDepot : public CTempDir
{
public:
	explicit CMadeDepot( const std::string &strOptions = "" )
	{
		for ( const auto &[strName, strContent] : k_mapDepotFiles )
			WriteWholeFile( Path( "source/" + strName ), strContent );
		RunDepotMaker( "make " + Path( "source " ) + Path( "out" ) + " depot=11 manifest-id=7 chunk-size=1000 " + strOptions );
	}

	const std::string m_strManifest = Path( "out/11_7.manifest" );
	const std::string m_strStore = Path( "out/11_depotcache_1.csd" );
	const std::string m_strIndex = Path( "out/11_depotcache_1.csm" );
};
