// A reconstruction pass over a chunk store in the page cache: reading, the decrypt pool, and writing.

#include "bench/compare.h"
#include "common/crypto/crypto.h"
#include "tests/clientdll/content/reconstructrun.h"
#include "tests/support/files.h"

#include <fcntl.h>
#include <thread>

namespace
{
constexpr DepotId_t k_unDepot = 11;
// The length counts the 32 characters without the terminating null. The store is written with this
// key and the reconstruction reads with it, so both must use the same one.
const CUtlBuffer s_bufKey( "a depot key of thirty-two bytes.", 32, CUtlBuffer::READ_ONLY );

CSHA DigestOf( const CUtlMemory< uint8 > &data, uint32 cubData )
{
	CSHA sha;
	CCrypto::GenerateSHA1Digest( data.Base(), cubData, sha.m_rgubDigest );
	return sha;
}

// A manifest and a store. Each file is one chunk, which packs to a little over half its size.
class CStoredDepot : public CTempDir
{
public:
	CStoredDepot( int cFiles, uint32 cubFile )
	{
		std::string strContents = RandomBytes( cubFile );
		// Only the low four bits of each byte stay random, which is what lets the compressor halve
		// the data. Fully random bytes would not shrink.
		for ( char &ch : strContents )
			ch &= 0x0F;

		m_manifest.SetDepotID( k_unDepot );
		m_store.SetEncryptionKey( static_cast< const uint8 * >( s_bufKey.Base() ), s_bufKey.TellMaxPut() );
		const std::string strStore = Path( "11_depotcache_1.csd" );
		bool bMade = m_store.BOpenFileForWriting( strStore.c_str(), k_unDepot, true );
		for ( int i = 0; i < cFiles; i++ )
		{
			// The file's number replaces the first four bytes, which gives each chunk a digest of
			// its own; otherwise all files would have the same content. This needs a cubFile of at
			// least 4.
			memcpy( strContents.data(), &i, sizeof( i ) );
			bMade &= BAddFile( std::to_string( i ), strContents );
		}
		// The store is closed before it is opened again for reading. Failures of the loop above
		// are collected in bMade and end the process here, since no stage could run on a partial
		// depot.
		if ( !bMade || !m_store.Close() || !m_store.BOpenFileForReading( strStore.c_str(), k_unDepot ) ||
			!m_manifest.BFinalizeManifest( k_nManifestVersion, NULL ) )
			abort();
	}

	CContentManifest m_manifest;
	CChunkDataStore m_store;

private:
	bool BAddFile( const std::string &strName, const std::string &strContents )
	{
		const uint32 cub = strContents.size();
		auto *pChunk = new ChunkData_t;
		pChunk->m_Data.EnsureCapacity( cub );
		memcpy( pChunk->m_Data.Base(), strContents.data(), cub );
		pChunk->m_Index.m_uOriginalSize = cub;
		// Taken from the plain bytes, before they are packed, so a reader has to decompress a
		// chunk before it compares digests. The file gets the same digest, because its one chunk
		// is the whole file.
		pChunk->m_SHA = DigestOf( pChunk->m_Data, cub );

		CManifestFileMapping *pFile = m_manifest.AddFile( strName.c_str(), cub, 0, pChunk->m_SHA );
		m_store.ProcessCompletedWrites( true, NULL );
		// The order matters: AddChunk reads m_uStoredSize, so it has to follow the compression.
		// The first failure skips the rest.
		return m_store.CompressAndEncryptChunk( pChunk ) &&
			m_manifest.AddChunk( pFile, pChunk->m_SHA, 0, 0, cub, pChunk->m_Index.m_uStoredSize ) &&
			m_store.BWriteChunkAsync( pChunk );
	}
};

// Success takes more than a missing error: the staged bytes must add up to the manifest's total,
// which is 10,000,000 for 50,000 files of 200 bytes.
bool BReconstruct( const CStoredDepot &depot, const std::string &strFolder )
{
	bool bStaged = false;
	RunAsJob( [&] {
		CRestoringJobState job;
		CWholeDepotPlan plan( depot.m_manifest, depot.Path(), strFolder + "/staging" );
		CDepotReconstruct reconstruct( &job, &plan.m_ctx );
		reconstruct.SetKey( s_bufKey );
		bStaged = plan.m_ctx.BWritePatchState() && reconstruct.RestoreFromChunkStores() == k_EAppUpdateErrorNoError &&
			plan.m_ctx.m_cbBytesStaged == depot.m_manifest.GetTotalSize();
	} );
	return bStaged;
}

bool BUnpackOnFourThreads( const CStoredDepot &depot, const std::string &strFolder )
{
	std::atomic< int > iNext = 0;
	std::atomic< bool > bAllWritten = true;
	auto fnLoop = [&] {
		ChunkData_t chunk;
		// The atomic increment hands each index to one thread. A thread stops at its first index
		// past the end: with 256 chunks, the four threads are refused 256 to 259.
		for ( int i; depot.m_store.BGetChunkByIndex( i = iNext++, NULL, &chunk.m_SHA ); )
		{
			const CFileDescriptor fd( open( ( strFolder + '/' + std::to_string( i ) ).c_str(), O_WRONLY | O_CREAT, 0600 ) );
			// A reference, because BReadChunk has yet to run: a copy made here would keep the
			// value from before the read.
			const uint32 &cub = chunk.m_Index.m_uOriginalSize;
			if ( !depot.m_store.BReadChunk( &chunk ) || !depot.m_store.DecryptAndDecompressChunk( &chunk ) ||
				DigestOf( chunk.m_Data, cub ) != chunk.m_SHA || write( fd.Get(), chunk.m_Data.Base(), cub ) != ssize_t( cub ) )
				bAllWritten = false;
		}
	};
	// The array lives in the loop's own scope, so the threads are joined when the loop ends,
	// before bAllWritten is read. Declared outside the loop, they would still be writing when the
	// result is taken.
	for ( std::jthread rgThreads[4]; std::jthread & thread : rgThreads )
		thread = std::jthread( fnLoop );
	return bAllWritten;
}

// Built on first use and kept for each pair of arguments, so stages with equal sizes read the same
// store. Stage asks for it before its loop, which leaves the building untimed.
template < int cFiles, uint32 cubFile >
const CStoredDepot &Depot()
{
	static const CStoredDepot s_depot( cFiles, cubFile );
	return s_depot;
}

template < auto pfnStage, int cFiles, uint32 cubFile, int cRuns = 1 >
void Stage( benchmark::State &state )
{
	CWorld::Shared();
	const CClient client = CClient::Local();
	const CStoredDepot &depot = Depot< cFiles, cubFile >();
	for ( auto _ : state )
	{
		// Fresh folders for each iteration, so that no run meets the files of an earlier one.
		// Deleting them is kept out of the time by the pause below.
		auto rgFolders = std::make_unique< CTempDir[] >( cRuns );
		for ( int i = 0; i < cRuns; i++ )
		{
			if ( !pfnStage( depot, rgFolders[i].Path() ) )
				state.SkipWithError( "a chunk was not staged" );
		}
		state.PauseTiming();
		rgFolders.reset();
		state.ResumeTiming();
	}
}
}  // namespace

BENCH_AGAINST( "decrypt pool, 256 MiB staged", (Stage< BReconstruct, 256, 1 << 20 >), "a loop on four threads",
	(Stage< BUnpackOnFourThreads, 256, 1 << 20 >), 1.3, k_EBenchClockWall );
BENCH_AGAINST( "staging 50,000 small files", (Stage< BReconstruct, 50'000, 200 >), "a loop on four threads",
	(Stage< BUnpackOnFourThreads, 50'000, 200 >), 3.0, k_EBenchClockWall );
// Ten runs of 5,000 files write as many files as one run of 50,000, so a cost that grows faster
// than the number of files in a folder shows up as a difference.
BENCH_AGAINST( "staging 50,000 files in a folder", (Stage< BReconstruct, 50'000, 200 >), "ten times 5,000",
	(Stage< BReconstruct, 5'000, 200, 10 >), 2.0, k_EBenchClockWall );
