// Manifests, chunk stores and asynchronous writes, each beside the least that its work could cost.

#include "bench/compare.h"
#include "clientdll/content/asyncfileio.h"
#include "clientdll/content/chunkdatastore.h"
#include "clientdll/content/contentmanifest.h"
#include "common/crypto/crypto.h"
#include "common/zip/zipbuffer.h"
#include "content_manifest.pb.h"
#include "core0/threadtools.h"
#include "tests/support/files.h"

#include <fcntl.h>

namespace
{
constexpr int k_cManyFiles = 100'000;
constexpr uint32 k_cubChunk = 1 << 20;
// At 1 MiB each, this makes the 1 GiB that the chunk store benchmark names.
constexpr uint32 k_cChunks = 1024;
constexpr uint64 k_cubInFlightMax = 32 << 20;  // what a backup allows itself

const CUtlBuffer s_bufKey( "a depot key of thirty-two bytes.", 32, CUtlBuffer::READ_ONLY );

// Each combination of arguments has its own static manifest, built on the first call and kept, so
// the returned reference stays valid. Callers fetch it outside the timed part, or the building
// would be measured too.
template < int cFiles, bool bEncrypted >
const CUtlBuffer &PackedManifest()
{
	static CContentManifest s_manifest;
	if ( !s_manifest.BIsFinalized() )
	{
		for ( int i = 0; i < cFiles; i++ )
		{
			// The files spread over 200 folders: number 12345 becomes Level145\Texture012345.bin.
			const CUtlStringBuilder strName( "Game\\Materials\\Level%03d\\Texture%06d.bin", i % 200, i );
			const CSHA sha = CContentManifest::GetNameDigest( std::to_string( i ) );
			Assert( s_manifest.AddChunk( s_manifest.AddFile( strName, 1000 + i, 0, sha ), sha, i, 0, 1000 + i, 500 ) );
		}
		// The key has to be set before the manifest is finalized, as both name benchmarks expect
		// encrypted names in the packed form.
		if ( bEncrypted )
			s_manifest.SetEncryptionKey( s_bufKey );
		Assert( s_manifest.BFinalizeManifest( k_nManifestVersion, NULL ) );
	}
	return s_manifest.GetSerializedManifest( k_nManifestVersion );
}

void Load( benchmark::State &state, CContentManifest &manifest, const CUtlBuffer &bufPacked )
{
	// A load that yields no files counts as a failure, so that it can't pass for a fast one.
	if ( !manifest.BLoadFromCompressedBuffer( bufPacked.Base(), bufPacked.TellPut(), NULL ) ||
		manifest.GetFileMappings().IsEmpty() )
		state.SkipWithError( "the manifest did not load" );
}

// Clear names are the slower case: each is checked and hashed.
template < int cFiles >
void LoadManifests( benchmark::State &state )
{
	const CUtlBuffer &bufPacked = PackedManifest< cFiles, false >();
	for ( auto _ : state )
	{
		// Both sizes load 100,000 files per iteration, once or ten times, so a ratio above 1 shows
		// a cost that grows faster than the number of files.
		for ( int i = 0; i < k_cManyFiles / cFiles; i++ )
		{
			CContentManifest manifest;
			Load( state, manifest, bufPacked );
		}
	}
}

void InflateAndParse( benchmark::State &state )
{
	const CUtlBuffer &bufPacked = PackedManifest< k_cManyFiles, false >();
	for ( auto _ : state )
	{
		CUtlBuffer buf;
		BDecompressBuffer( bufPacked.Base(), bufPacked.TellPut(), &buf );
		std::string_view files = buf.PeekRemaining();
		// The parser takes the whole view as one message, so the tag, the four bytes after it and
		// the last eight bytes of the buffer must go. The file count below confirms that the cut
		// was right.
		files.remove_prefix( files.find( "MFIL" ) + 8 );
		files.remove_suffix( 8 );
		ContentManifestFiles msg;
		if ( !msg.ParseFromArray( files.data(), files.size() ) || msg.files_size() != k_cManyFiles )
			state.SkipWithError( "the files did not parse" );
	}
}

void DecryptNames( benchmark::State &state )
{
	CContentManifest manifest;
	manifest.SetEncryptionKey( s_bufKey );
	const CUtlBuffer &bufPacked = PackedManifest< k_cManyFiles, true >();
	for ( auto _ : state )
	{
		// Decrypting changes the manifest itself, so every iteration needs a freshly loaded one,
		// and the load stays out of the timing.
		state.PauseTiming();
		Load( state, manifest, bufPacked );
		state.ResumeTiming();
		if ( !manifest.BDecryptFilenames() || manifest.GetFileMappings().IsEmpty() )
			state.SkipWithError( "the names did not decrypt" );
	}
}

// The least that DecryptNames must do. The results go to a local buffer and the manifest keeps its
// encrypted names, so one load serves all iterations.
void DecodeAndDecryptOnly( benchmark::State &state )
{
	CContentManifest manifest;
	Load( state, manifest, PackedManifest< k_cManyFiles, true >() );
	for ( auto _ : state )
	{
		for ( const CManifestFileMapping *pFile : manifest.GetFileMappings() )
		{
			uint8 rgubName[128];
			// Goes in as the capacity and comes out as the decoded length, which the decryption
			// then takes as its input size. The decryption works in place.
			uint32 cubName = sizeof( rgubName );
			if ( !CCrypto::Base64Decode( pFile->GetName(), rgubName, &cubName, false ) ||
				!CCrypto::SymmetricDecrypt(
					rgubName, cubName, rgubName, &cubName, static_cast< const uint8 * >( s_bufKey.Base() ), 32 ) )
				state.SkipWithError( "a name did not decrypt" );
		}
	}
}

// Both writers get each chunk in a block of its own, as a download delivers it.
std::unique_ptr< ChunkData_t > ReceivedChunk( uint32 iChunk )
{
	static const std::string s_strBytes = RandomBytes( k_cubChunk );
	auto pChunk = std::make_unique< ChunkData_t >();
	// All chunks share the same bytes, so the index in the digest is what tells them apart.
	memcpy( pChunk->m_SHA.m_rgubDigest, &iChunk, sizeof( iChunk ) );
	pChunk->m_Index.m_uStoredSize = k_cubChunk;
	pChunk->m_Data.EnsureCapacity( k_cubChunk );
	memcpy( pChunk->m_Data.Base(), s_strBytes.data(), k_cubChunk );
	return pChunk;
}

bool BWriteToStore( const CTempDir &dir )
{
	CChunkDataStore store;
	bool bWritten = store.BOpenFileForWriting( dir.Path( "s.csd" ).c_str(), 11, true );
	for ( uint32 i = 0; i < k_cChunks && bWritten; i++ )
	{
		// The write may finish after this step of the loop, so the store is given the chunk
		// itself, not a borrowed pointer.
		bWritten = store.BWriteChunkAsync( ReceivedChunk( i ).release() );
		// Completed writes are collected at least once per chunk. It sleeps only when none has
		// finished and more than 32 MiB are posted, so a 33rd waiting chunk is what makes it
		// pause.
		while ( store.ProcessCompletedWrites( true, &bWritten ) == 0 && store.GetPostedWriteBytes() > k_cubInFlightMax )
			ThreadSleep( 1 );
	}
	// Close comes first so that it also runs after a failed write.
	return store.Close() && bWritten;
}

bool BWritePlainly( const CTempDir &dir )
{
	CFileDescriptor fd( open( dir.Path( "s.csd" ).c_str(), O_WRONLY | O_CREAT, 0600 ) );
	for ( uint32 i = 0; i < k_cChunks; i++ )
	{
		if ( write( fd.Get(), ReceivedChunk( i )->m_Data.Base(), k_cubChunk ) != k_cubChunk )
			return false;
	}
	return fd.BClose();
}

// 50,000 files in all, cFilesInFolder to a folder.
template < int cFilesInFolder >
bool BWriteSmallFiles( const CTempDir &dir )
{
	// Static because all items point to this one buffer, which must stay alive until the last
	// write is done.
	static char s_rgchContent[] = "small";
	const std::unique_ptr< IAsyncFileIOHandler > pIO( CreateAsyncFileIOHandler( NULL, dir.Path().c_str(), 1 ) );
	bool bWritten = true;
	for ( int i = 0; i < 50'000; i++ )
	{
		// With 50,000 to a folder everything lands in Folder0; with 5,000 the files fill Folder0
		// to Folder9, and file 12345 goes to Folder2.
		const CUtlStringBuilder strName( "Folder%d\\File%d", i / cFilesInFolder, i );
		bWritten &=
			pIO->BPostAsyncItem( new CAsyncFileIOItem( NULL, strName, 0, sizeof( s_rgchContent ), s_rgchContent, false ) );
	}
	// Waiting first means that the null which ends the next loop stands for all items collected,
	// not for writes still under way.
	pIO->WaitForPendingItems();
	while ( const std::unique_ptr< CAsyncFileIOItem > pItem{ pIO->GetCompletedItem() } )
		bWritten &= pItem->m_eResult == k_EFileIOErrorNone;
	return bWritten;
}

template < bool ( *pfnWrite )( const CTempDir & ) >
void InNewFolder( benchmark::State &state )
{
	for ( auto _ : state )
	{
		// A new folder each time makes every iteration create its files instead of overwriting old
		// ones. Deleting them is kept out of the timing.
		auto pDir = std::make_unique< CTempDir >();
		if ( !pfnWrite( *pDir ) )
			state.SkipWithError( "a write failed" );
		state.PauseTiming();
		pDir.reset();
		state.ResumeTiming();
	}
}
}  // namespace

BENCH_AGAINST( "manifest load, 100,000 files", LoadManifests< k_cManyFiles >, "inflate and parse", InflateAndParse, 3.0 );
BENCH_AGAINST( "manifest load, one of 100,000", LoadManifests< k_cManyFiles >, "ten of 10,000", LoadManifests< 10'000 >, 2.0 );
BENCH_AGAINST( "manifest names, 100,000 decrypted", DecryptNames, "Base64 and AES", DecodeAndDecryptOnly, 3.0 );
// Wall time, because much of the work is waiting for the disk or happens away from the calling
// thread, where its processor time would not show it.
BENCH_AGAINST(
	"chunk store, 1 GiB written", InNewFolder< BWriteToStore >, "write", InNewFolder< BWritePlainly >, 1.3, k_EBenchClockWall );
BENCH_AGAINST( "async writes, 50,000 files in a folder", InNewFolder< BWriteSmallFiles< 50'000 > >, "in ten folders",
	InNewFolder< BWriteSmallFiles< 5'000 > >, 2.0, k_EBenchClockWall );
