// What matching adds to opening a file. A path that is not there as written has its folder read, so making
// many files in one folder takes time that grows with the square of their number.

#include "bench/compare.h"
#include "core1/fileio.h"
#include "core1/pathmatch.h"
#include "tests/support/files.h"

#include <chrono>
#include <fcntl.h>
#include <unistd.h>

namespace
{

using OpenFunc_t = int ( * )( const char *, int, mode_t );

int PlainOpen( const char *pszPath, int nFlags, mode_t mode )
{
	return open( pszPath, nFlags, mode );
}

template < int cFiles >
const CTempDir &FolderOfFiles()
{
	static const struct CFilledDir : CTempDir
	{
		CFilledDir()
		{
			for ( int i = 0; i < cFiles; i++ )
				WriteWholeFile( Path( "Texture" + std::to_string( i ) + ".bin" ), "" );
		}
	} s_dir;
	return s_dir;
}

void OpenRepeatedly( benchmark::State &state, OpenFunc_t pfnOpen, const std::string &strPath, int nFlags )
{
	for ( auto _ : state )
	{
		if ( close( pfnOpen( strPath.c_str(), nFlags, 0600 ) ) != 0 )
			state.SkipWithError( "the file did not open" );
		if ( nFlags & O_CREAT )
			unlink( strPath.c_str() );
	}
}

template < OpenFunc_t pfnOpen >
void OpenAsWritten( benchmark::State &state )
{
	OpenRepeatedly( state, pfnOpen, FolderOfFiles< 100 >().Path( "Texture50.bin" ), O_RDONLY );
}

void OpenInOtherLetters( benchmark::State &state )
{
	OpenRepeatedly( state, PathMatchOpen, FolderOfFiles< 100 >().Path( "TEXTURE50.BIN" ), O_RDONLY );
}

template < OpenFunc_t pfnOpen, int cFiles >
void Create( benchmark::State &state )
{
	OpenRepeatedly( state, pfnOpen, FolderOfFiles< cFiles >().Path( "TextureNew.bin" ), O_WRONLY | O_CREAT );
}

int ExactOpen( const char *pszPath, int nFlags, mode_t mode )
{
	return OpenFileExact( pszPath, nFlags, mode );
}

// Fills an empty folder, as a download fills its staging folder.
template < OpenFunc_t pfnOpen >
void Create25000( benchmark::State &state )
{
	for ( auto _ : state )
	{
		CTempDir dir;
		const auto start = std::chrono::steady_clock::now();
		for ( int i = 0; i < 25000; i++ )
		{
			if ( close( pfnOpen( dir.Path( "Texture" + std::to_string( i ) ).c_str(), O_WRONLY | O_CREAT, 0600 ) ) != 0 )
				return state.SkipWithError( "the file did not open" );
		}
		state.SetIterationTime( std::chrono::duration< double >( std::chrono::steady_clock::now() - start ).count() );
	}
}

// The least that it takes to know that no name there differs in case only.
template < int cFiles >
void ReadFolder( benchmark::State &state )
{
	const std::string &strFolder = FolderOfFiles< cFiles >().Path();
	for ( auto _ : state )
	{
		DIR *pDir = opendir( strFolder.c_str() );
		while ( readdir( pDir ) )
			;
		closedir( pDir );
	}
}

}  // namespace

BENCH_AGAINST( "pathmatch open, as written", OpenAsWritten< PathMatchOpen >, "open", OpenAsWritten< PlainOpen >, k_flNoAim );
BENCH_AGAINST( "pathmatch open, other case, 100 files", OpenInOtherLetters, "open", OpenAsWritten< PlainOpen >, k_flNoAim );
BENCH_AGAINST( "pathmatch create among 100", (Create< PathMatchOpen, 100 >), "open", (Create< PlainOpen, 100 >), k_flNoAim );
BENCH_AGAINST(
	"pathmatch create among 25,000", (Create< PathMatchOpen, 25000 >), "open", (Create< PlainOpen, 25000 >), k_flNoAim );
BENCH_AGAINST( "pathmatch create among 25,000, its reading", (Create< PathMatchOpen, 25000 >), "readdir of the folder",
	ReadFolder< 25000 >, k_flNoAim );
BENCH_AGAINST(
	"exact names, create 25,000 files", Create25000< ExactOpen >, "open", Create25000< PlainOpen >, 1.5, k_EBenchClockManual );
