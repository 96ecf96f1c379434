/*
 * Compares extracting a 1 MiB archive entry through the zip reader with running zlib's inflate
 * alone on the same content. Chunk_t prepares both compressed forms before the timing starts. Both
 * benchmarks write into its preallocated string and compare it with the original once, after the
 * loop.
 */
#include "bench/compare.h"
#include "common/zip/zipbuffer.h"
#include "common/zip/zipreader.h"
#include "common/zip/zlibstream.h"
#include "core0/dbg.h"
#include "core1/utlbuffer.h"
#include "tests/support/archives.h"

static constexpr uint32 k_cubChunk = 1 << 20;

// A chunk as an archive, and the same deflate data bare.
struct Chunk_t
{
	Chunk_t()
	{
		BCompressToZipArchive( m_strContent.data(), k_cubChunk, &m_bufArchive, NULL );
		ECompressDeflateRaw( m_strContent.data(), k_cubChunk, &m_bufDeflated, 6 );
	}

	void Check() const
	{
		if ( m_strRestored != m_strContent )
			Error( "The chunk was not restored\n" );
	}

	// Initialised before the constructor's body runs, which compresses it.
	std::string m_strContent = CompressibleBytes( k_cubChunk );
	std::string m_strRestored = std::string( k_cubChunk, '\0' );
	CUtlBuffer m_bufArchive, m_bufDeflated;
};

static void InflateAlone( benchmark::State &state )
{
	Chunk_t chunk;
	for ( auto _ : state )
	{
		CInflateStream stream;
		stream.SetInput( chunk.m_bufDeflated.Base(), chunk.m_bufDeflated.TellPut() );
		stream.SetOutput( chunk.m_strRestored.data(), k_cubChunk );
		// The whole input and room for the whole output are at hand, so Z_FINISH can do it in a
		// single call.
		inflate( &stream, Z_FINISH );
	}
	chunk.Check();
}

// All that the chunk store does for one chunk.
static void ExtractChunk( benchmark::State &state )
{
	Chunk_t chunk;
	const CUtlBuffer &buf = chunk.m_bufArchive;
	for ( auto _ : state )
	{
		// Opening, looking up the entry and closing are repeated each time, so their cost is part
		// of the result.
		ZipEntry_t entry;
		HZipArchive hArchive = ZipReaderOpen( buf.Base(), buf.TellPut(), k_EZipSourceMemory, NULL, false );
		ZipReaderGetEntry( hArchive, 0, &entry );
		ZipReaderExtract( hArchive, 0, chunk.m_strRestored.data(), entry.m_cubUncompressed, k_EZipSourceMemory );
		ZipReaderClose( hArchive );
	}
	chunk.Check();
}
BENCH_SHORT_AGAINST( "ZipReaderExtract 1 MB", ExtractChunk, "inflate alone", InflateAlone, 1.05 );
