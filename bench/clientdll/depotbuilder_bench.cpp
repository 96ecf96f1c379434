// Depot builds through the real pipe, against the stand-in service. TAVOK_DEPOT_MB=1024 gives the full size. How much an
// insertion sends and how much memory a build takes is checked in tests/clientdll/builder/.

#include "bench/compare.h"
#include "tests/clientdll/builder/studio.h"
#include "tests/support/trialsize.h"

#include <fcntl.h>
#include <filesystem>
#include <openssl/sha.h>
#include <thread>
#include <zlib.h>

namespace
{
constexpr int k_cThreads = 4;  // the default of "@cChunkFinderThreads"
constexpr int k_nZlibLevel = 6;
constexpr size_t k_cubChunk = 1 << 20;
constexpr size_t k_cubFile = 8 << 20;
constexpr DepotId_t k_unDepotUnchanged = 7000;

// Writes the files on first use. They shrink by about a quarter.
const std::vector< std::string > &Files()
{
	static const std::vector< std::string > s_vecPaths = [] {
		CWorld::Shared().Service( "account studio" );
		std::vector< std::string > vecPaths;
		for ( int iFile = 0; iFile < FromEnvironment( "TAVOK_DEPOT_MB", 256 ) / 8; iFile++ )
		{
			std::string strData = RandomBytes( k_cubFile, iFile + 1 );
			for ( char &ch : strData )
				ch &= 0x3F;
			WriteWholeFile( vecPaths.emplace_back( HomePath( "content/" + std::to_string( iFile ) ) ), strData );
		}
		return vecPaths;
	}();
	return s_vecPaths;
}

CClient LogOn()
{
	Files();
	CClient client = CClient::Local();
	client.LogOn( "studio" );
	return client;
}

void ReadFile( const std::string &strPath, std::vector< uint8 > &vecData )
{
	const int fd = open( strPath.c_str(), O_RDONLY );
	if ( read( fd, vecData.data(), k_cubFile ) != ssize_t( k_cubFile ) )
		abort();
	close( fd );
}

// Without the upload, the service refuses the finished manifest. With it, the time is mostly the stand-in's own: it
// decrypts, unzips and hashes each chunk on one thread.
template < bool bUpload >
void FirstBuild( benchmark::State &state )
{
	static DepotId_t s_unDepotID = bUpload ? 7100 : 7200;
	const CClient client = LogOn();
	for ( auto _ : state )
	{
		CWorld::Shared().Service( bUpload ? "amend 5804" : "amend 5804 1=25" );
		const Built_t built = CStudio( client, ++s_unDepotID ).Build();
		if ( built.BCompleted() != bUpload || built.m_cChunks != Files().size() * k_cubFile / k_cubChunk )
			state.SkipWithError( built.m_strLog.c_str() );

		state.PauseTiming();
		std::filesystem::remove_all( "out" );
		CWorld::Shared().Service( "amend 5804" );
		CWorld::Shared().Service( "forget" );
		state.ResumeTiming();
	}
}

void DeflateOnThreads( benchmark::State &state )
{
	const std::vector< std::string > &vecFiles = Files();
	for ( auto _ : state )
	{
		std::atomic< size_t > iNextFile = 0;
		auto Work = [&] {
			std::vector< uint8 > vecData( k_cubFile ), vecPacked( compressBound( k_cubChunk ) );
			for ( size_t iFile; ( iFile = iNextFile++ ) < vecFiles.size(); )
			{
				ReadFile( vecFiles[iFile], vecData );
				for ( size_t i = 0; i < k_cubFile; i += k_cubChunk )
				{
					uLongf cubPacked = vecPacked.size();
					compress2( vecPacked.data(), &cubPacked, &vecData[i], k_cubChunk, k_nZlibLevel );
				}
			}
		};
		std::jthread rgThreads[k_cThreads];
		for ( std::jthread &thread : rgThreads )
			thread = std::jthread( Work );
	}
}

void UnchangedBuild( benchmark::State &state )
{
	const CClient client = LogOn();
	const CStudio studio( client, k_unDepotUnchanged );
	static const bool s_bHasBaseline = studio.Build().BCompleted();
	for ( auto _ : state )
	{
		if ( !s_bHasBaseline || !studio.Build().m_bReused )
			state.SkipWithError( "the manifest was not reused" );
	}
}

void ReadAndHash( benchmark::State &state )
{
	const std::vector< std::string > &vecFiles = Files();
	std::vector< uint8 > vecData( k_cubFile );
	for ( auto _ : state )
	{
		for ( const std::string &strPath : vecFiles )
		{
			uint8 rgubDigest[SHA_DIGEST_LENGTH];
			ReadFile( strPath, vecData );
			SHA1( vecData.data(), k_cubFile, rgubDigest );
			for ( size_t i = 0; i < k_cubFile; i += k_cubChunk )
			{
				SHA1( &vecData[i], k_cubChunk, rgubDigest );
				benchmark::DoNotOptimize( adler32( 0, &vecData[i], k_cubChunk ) );
			}
		}
	}
}
}  // namespace

// Each repetition is a single build.
static CComparison s_firstBuild( { 3, 1e-6 }, "depot, first build up to the upload", FirstBuild< false >, "zlib on 4 threads",
	DeflateOnThreads, 1.3, k_EBenchClockWall );
static CComparison s_firstUpload( { 1, 1e-6 }, "depot, first build with the upload", FirstBuild< true >, "zlib on 4 threads",
	DeflateOnThreads, k_flNoAim, k_EBenchClockWall );
static CComparison s_unchanged( { 5, 1e-6 }, "depot, build without changes", UnchangedBuild, "read, SHA-1 twice, Adler-32",
	ReadAndHash, 1.5, k_EBenchClockWall );
