/*
 * Checks how a chunk finder cuts a new file: old chunks are reused at whatever offset they now
 * lie, and the bytes between them become new chunks of at most the chunk size. CRun does a whole
 * run in its constructor, from describing the old chunks to waiting until the finder is idle. It
 * checks offsets, digests and sums there, so the tests compare only a string such as "100 99+ 100"
 * and the two other results.
 */
#include "clientdll/content/builder/chunkfinder.h"

#include "clientdll/content/builder/buildersupport.h"
#include "core1/checksum_adler.h"
#include "tests/fixture/client.h"
#include "tests/support/bytes.h"
#include "tests/support/files.h"

#include <gtest/gtest.h>

namespace
{
// One run of a finder over one file, against the chunks of an older version.
class CRun
{
public:
	CRun( uint32 cubChunk, std::string_view old, const std::string &strNew, const std::string &strStore )
	{
		// The last piece may be shorter: 340 bytes in chunks of 100 give 100, 100, 100 and 40.
		for ( size_t i = 0; i < old.size(); i += cubChunk )
			m_known.InsertIfAbsent( Describe( old.substr( i, cubChunk ) ) );
		for ( const KnownChunk_t &chunk : m_known )
			m_table.Add( chunk );

		const std::string strPath = m_folder.Path( "file" );
		WriteWholeFile( strPath, strNew );
		CChunkFinder finder( cubChunk, &m_table, &m_known, &m_new, strStore.c_str(), 11, strStore.empty(), false );
		finder.SetEncryptionKey( Bytes( std::string( 32, 'k' ) ), 32 );
		finder.AddFile( strPath.c_str() );
		finder.AddFile( "/no/such/file" );
		WaitUntil( [&] { return !finder.BIsBusy(); } );

		CSHA sha;
		EXPECT_FALSE( finder.BGetFileSHA( "/no/such/file", &sha ) );
		EXPECT_TRUE( finder.BGetFileSHA( strPath.c_str(), &sha ) && sha == Describe( strNew ).m_SHA );

		uint64 ulOffset = 0;
		for ( const CManifestChunkData &chunk : finder.GetFileChunks( strPath.c_str() ) )
		{
			// Describes the new content at the running offset, so a gap, an overlap or a wrong
			// order among the chunks fails here.
			const KnownChunk_t expected = Describe( std::string_view( strNew ).substr( ulOffset, chunk.m_unOriginalSize ) );
			EXPECT_TRUE( chunk.m_ulOffset == ulOffset && chunk.m_SHA == expected.m_SHA && chunk.m_unCRC == expected.m_unCRC );
			ulOffset += chunk.m_unOriginalSize;
			m_strCuts += ( m_strCuts.empty() ? "" : " " ) + std::to_string( chunk.m_unOriginalSize );
			m_strCuts += m_new.HasElement( expected ) ? "+" : "";
		}
		m_cFalseSums = finder.GetCRCFalsePositiveCount();
		m_bStoreFailed = finder.BHasStoreFailed();
	}

	std::string m_strCuts;  // the sizes of the chunks, with '+' after a new one
	uint32 m_cFalseSums = 0;
	bool m_bStoreFailed = false;

private:
	static KnownChunk_t Describe( std::string_view data )
	{
		KnownChunk_t chunk = { DigestOf( Bytes( data ), data.size() ), 0, uint32( data.size() ) };
		Adler32Checksum( &chunk.m_unCRC, Bytes( data ), data.size() );
		return chunk;
	}

	CTempDir m_folder;
	CChunkHashTable m_table{ 1024, 15485863 };
	KnownChunkSet_t m_known, m_new;
};
}  // namespace

TEST( ChunkFinder, FindsKnownChunksWhereverTheyHaveMoved )
{
	const std::string strOld = RandomBytes( 340 );
	const std::string a = strOld.substr( 0, 100 ), b = strOld.substr( 100, 100 ), tail = strOld.substr( 300 );
	auto New = []( size_t cub ) { return RandomBytes( cub, 2 ); };
	const std::pair< std::string, const char * > k_rgCases[] = {
		{ strOld, "100 100 100 40" },
		{ New( 10 ) + strOld, "10+ 100 100 100 40" },
		{ strOld.substr( 1 ), "99+ 100 100 40" },
		{ b + New( 99 ) + a, "100 99+ 100" },
		{ b + New( 100 ) + a, "100 100+ 100" },
		{ b + New( 201 ) + a + "x", "100 100+ 100+ 1+ 100 1+" },
		{ New( 30 ) + tail, "30+ 40" },
		{ New( 190 ) + tail, "100+ 90+ 40" },
		{ tail + a, "40 100" },  // the window misses a short chunk here, but its digest is known
		{ New( 1 ), "1+" },
	};
	const CTempDir output;
	for ( const auto &[strNew, pchCuts] : k_rgCases )
	{
		EXPECT_EQ( CRun( 100, strOld, strNew, output.Path( "11.csd" ) ).m_strCuts, pchCuts );
		EXPECT_EQ( CRun( 100, strOld, strNew, "" ).m_strCuts, pchCuts ) << "as a preview";
	}
}

// The reader takes 8 MiB at a time.
TEST( ChunkFinder, SlidesAcrossTheEndOfABlock )
{
	constexpr uint32 k_cubChunk = 4 << 20;
	const std::string strOld = RandomBytes( 2 * k_cubChunk );
	EXPECT_EQ( CRun( k_cubChunk, strOld, strOld, "" ).m_strCuts, "4194304 4194304" );
	// The insertion moves the next old chunk to 4194307, so it ends at 8388611, three bytes beyond
	// the block's end at 8388608.
	EXPECT_EQ( CRun( k_cubChunk, strOld, strOld.substr( 0, k_cubChunk ) + "abc" + strOld + "z", "" ).m_strCuts,
		"4194304 3+ 4194304 4194304 1+" );
}

TEST( ChunkFinder, AFalseSumIsNotHashedAtEveryByte )
{
	// Both have the same sum.
	const std::string strPlain( 3000, 5 );
	// The plain sums agree, as 6 + 3 + 6 = 5 + 5 + 5. So do the weighted ones: 6 * 1000 + 3 * 999
	// + 6 * 998 and 5 * 1000 + 5 * 999 + 5 * 998 are both 14985.
	const std::string strOld = std::string( "\6\3\6" ) + strPlain.substr( 0, 997 );
	const CRun run( 1000, strOld, strPlain, "" );
	EXPECT_EQ( run.m_strCuts, "1000+ 1000+ 1000+" );
	// The window has the false sum at all of its 2001 positions, but only one is counted for each
	// chunk of 1000 bytes.
	EXPECT_EQ( run.m_cFalseSums, 3u );
}

TEST( ChunkFinder, AFullDiskLeavesTheFileWithoutChunks )
{
	const CSmallDisk disk;
	// Nothing is known here, so all 20 chunks are new and have to be stored. Random bytes do not
	// shrink when compressed.
	const CRun run( 10000, "", RandomBytes( 200000 ), disk.Path( "11.csd" ) );
	EXPECT_EQ( run.m_strCuts, "" );
	EXPECT_TRUE( run.m_bStoreFailed );
}
