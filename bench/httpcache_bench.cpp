// A disk cache of 5,000 files of 8 KB, all in the system's page cache, beside the bare system calls that its work needs.

#include "bench/compare.h"
#include "common/net/http/httpclient.cache.h"
#include "tests/support/httpfixture.h"

#include <dirent.h>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

namespace
{

constexpr int k_cFiles = 5000;
constexpr int k_cubBody = 8 * 1024;

// "only-if-cached" asks for an answer from the cache or none at all, so even a miss does not go
// out to the network.
HTTPRequest_t RequestFor( int iFile )
{
	HTTPRequest_t pRequest = NewHTTPRequest( "http://media.example/avatars/" + std::to_string( iFile ) + ".jpg" );
	pRequest->SetRequestHeaderValue( "Cache-Control", "only-if-cached" );
	return pRequest;
}

struct FilledCache_t
{
	// Fills the folder through the client's own cache code, so the files have the form that it
	// reads later. No server takes part: each request gets an invented response, is marked as
	// succeeded and is dispatched as if it had just arrived.
	FilledCache_t()
	{
		CHTTPFixture http( { .m_strCacheDirectory = m_folder.Path() } );
		http.RunFrame();
		std::string strBody = RandomBytes( k_cubBody );
		for ( int iFile = 0; iFile < k_cFiles; iFile++ )
		{
			HTTPHandle_t pHandle = AdoptRef( new CHTTPRequestHandle( RequestFor( iFile ), &http.Client() ) );
			CHTTPClientResponse &response = *pHandle->AccessResponse();
			response.SetStatusCode( k_EHTTPStatusCode200OK );
			// Fresh for a day, so that no entry expires while the benchmarks run.
			response.SetResponseHeaderValue( "Cache-Control", "public, max-age=86400" );
			for ( const char *pchName : { "Date", "Server", "Content-Type", "ETag", "Last-Modified", "Accept-Ranges" } )
				response.SetResponseHeaderValue( pchName, "a value of the usual length" );
			response.BSetDecodedBodyData( strBody.data(), strBody.size() );
			pHandle->SetSucceeded( true );
			pHandle->DispatchRequest();
		}
		http.Fetch( RequestFor( k_cFiles - 1 ) );  // waits behind the writes

		// Runs after the last write, so the list is complete. OpenAndRead takes its paths from it.
		for ( const auto &entry : std::filesystem::recursive_directory_iterator( m_folder.Path() ) )
		{
			if ( entry.is_regular_file() )
				m_vecPaths.push_back( entry.path() );
		}
	}

	CTempDir m_folder;
	std::vector< std::string > m_vecPaths;
};

// Filled by whichever benchmark runs first, and shared by the rest. Each of them calls this before
// its timed loop.
const FilledCache_t &FilledCache()
{
	static const FilledCache_t s_cache;
	return s_cache;
}

void Scan( benchmark::State &state )
{
	const char *pchFolder = FilledCache().m_folder.Path().c_str();
	// A new object each time, because one that is already initialized would have no reason to read
	// the folder again.
	for ( auto _ : state )
		CHTTPRequestCache( pchFolder, 80, NULL ).BInitializeIfNeeded();
}

// Counts the files below a folder, going down into its subfolders. Each name is opened relative to
// its parent's descriptor, and AT_FDCWD starts from the working directory.
int CountFiles( int fdParent, const char *pchFolder )
{
	int cFiles = 0;
	// The stream takes over the descriptor, so closedir closes both.
	DIR *pFolder = fdopendir( openat( fdParent, pchFolder, O_RDONLY | O_DIRECTORY ) );
	while ( const dirent *pEntry = readdir( pFolder ) )
	{
		struct stat status;
		// Skipping names with a leading dot leaves out "." and "..", without which the recursion
		// would not end.
		if ( pEntry->d_name[0] != '.' && fstatat( dirfd( pFolder ), pEntry->d_name, &status, 0 ) == 0 )
			cFiles += S_ISDIR( status.st_mode ) ? CountFiles( dirfd( pFolder ), pEntry->d_name ) : 1;
	}
	closedir( pFolder );
	return cFiles;
}

void ReadDirAndStat( benchmark::State &state )
{
	const char *pchFolder = FilledCache().m_folder.Path().c_str();
	for ( auto _ : state )
	{
		if ( CountFiles( AT_FDCWD, pchFolder ) != k_cFiles )
			state.SkipWithError( "files are missing" );
	}
}

// One request at a time, from making it to its completion in the main loop.
template < bool bHit >
void LookUp( benchmark::State &state )
{
	const std::string &strFolder = FilledCache().m_folder.Path();
	CHTTPFixture http( { .m_strCacheDirectory = strFolder } );
	// One request before the loop, so that the start of the cache is not timed with the first
	// lookup.
	http.Fetch( RequestFor( 0 ) );
	int cAsked = 0;
	for ( auto _ : state )
	{
		// Hits go round the files 0 to 4999. Misses add 5,000 and ask for 5000 to 9999, names that
		// were never stored.
		HTTPHandle_t pHandle = http.Fetch( RequestFor( cAsked++ % k_cFiles + ( bHit ? 0 : k_cFiles ) ) );
		// One test for both cases: a body of 8,192 bytes has to be there for a hit and must not be
		// there for a miss.
		if ( ( pHandle->AccessResponse()->GetBody().TellPut() == k_cubBody ) != bHit )
			state.SkipWithError( "the wrong answer" );
	}
}

void OpenAndRead( benchmark::State &state )
{
	const std::vector< std::string > &vecPaths = FilledCache().m_vecPaths;
	// Twice the body leaves room for what is stored beside it, so a single read can take in the
	// whole file.
	char rgchFile[2 * k_cubBody];
	int cAsked = 0;
	for ( auto _ : state )
	{
		int fd = open( vecPaths[cAsked++ % vecPaths.size()].c_str(), O_RDONLY );
		if ( read( fd, rgchFile, sizeof( rgchFile ) ) < k_cubBody )
			state.SkipWithError( "a short file" );
		close( fd );
	}
}

}  // namespace

BENCH_AGAINST( "HTTP cache: start with 5,000 files", Scan, "readdir and stat", ReadDirAndStat, k_flNoAim );
BENCH_AGAINST( "HTTP cache: hit, processor time", LookUp< true >, "open and read", OpenAndRead, k_flNoAim );
BENCH_AGAINST( "HTTP cache: hit, latency", LookUp< true >, "open and read", OpenAndRead, k_flNoAim, k_EBenchClockWall );
BENCH_AGAINST( "HTTP cache: miss, processor time", LookUp< false >, "a hit", LookUp< true >, k_flNoAim );
