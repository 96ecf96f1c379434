/*
 * Measures what a screenshot costs its caller, and how loading and saving the screenshot index
 * grows with its size. WriteOneScreenshot clocks a single WriteScreenshot call, on the engine's
 * side or through the client's proxy, then waits for the library and deletes the picture before
 * the next round. EncodeWithLibjpeg compresses the same pixels as a yardstick. LoadAndSaveIndex
 * saves a generated index once and then reads and rewrites that file, with the same number of
 * entries per iteration whatever the index size.
 */
#include "bench/compare.h"
#include "clientdll/cloud/remotefilecache.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/screenshots/userscreenshots.h"
#include "clientdll/user/user.h"
#include "core1/fileio.h"
#include "tests/fixture/world.h"
#include "tests/support/files.h"
#include "tests/support/pictures.h"

#include <chrono>
#include <jpeglib.h>

namespace
{
constexpr int k_nWidth = 1920, k_nHeight = 1080;
constexpr CGameID k_gameID = CGameID::FromAppID( 4600 );

// Made once and shared by both sides: 1920 * 1080 * 3 = 6,220,800 bytes. The benchmarks fetch it
// before their loops, so that making it is not timed.
const std::string &Pixels()
{
	static const std::string s_strPixels = TestPicture( k_nWidth, k_nHeight, 3 ).m_strPixels;
	return s_strPixels;
}

// Times the call: as the main loop spends it, or as a game sees it, with the pixels' way through the pipe. The files are
// written later, on a work thread. Each screenshot is deleted again, so that every call finds the same library.
template < bool bThroughPipe >
void WriteOneScreenshot( benchmark::State &state )
{
	CWorld::Shared();
	CClient ui = CClient::Local();
	IClientScreenshots &proxy = ui.Get( &IClientEngine::GetIClientScreenshots );
	const std::string &strPixels = Pixels();
	for ( auto _ : state )
	{
		ScreenshotHandle hScreenshot = 0;
		// The clock runs inside the lambda, so in the direct case the switch to the engine's
		// thread is not counted.
		auto Write = [&]( IClientScreenshots &library ) {
			const auto start = std::chrono::steady_clock::now();
			hScreenshot = library.WriteScreenshot( k_gameID, strPixels.data(), strPixels.size(), k_nWidth, k_nHeight );
			state.SetIterationTime( std::chrono::duration< double >( std::chrono::steady_clock::now() - start ).count() );
		};
		if ( bThroughPipe )
			Write( proxy );
		else
			OnEngine( [&] { Write( GTavokEngine().FindUser( ui.GetUser() )->GetCUser()->GetScreenshots() ); } );

		// The picture has to be announced before it is deleted, and the deletion has to be
		// finished before the next call is timed; hence the two waits.
		ui.WaitFor< ScreenshotAdded_t >();
		proxy.StartBatch( k_gameID );
		proxy.AddToBatch( hScreenshot );
		ui.WaitForResult< ScreenshotBatchResult_t >( proxy.DeleteBatch( false ) );
	}
}

void EncodeWithLibjpeg( benchmark::State &state )
{
	const std::string &strPixels = Pixels();
	// As large as the raw pixels, so that libjpeg has no reason to allocate a larger output buffer
	// of its own.
	std::vector< uint8 > vecJpeg( strPixels.size() );
	for ( auto _ : state )
	{
		const auto start = std::chrono::steady_clock::now();
		jpeg_error_mgr errors;
		jpeg_compress_struct codec;
		codec.err = jpeg_std_error( &errors );
		jpeg_create_compress( &codec );
		// Set again in each round, because libjpeg stores the size of the finished picture in
		// cubJpeg.
		uint8 *pubJpeg = vecJpeg.data();
		unsigned long cubJpeg = vecJpeg.size();
		jpeg_mem_dest( &codec, &pubJpeg, &cubJpeg );
		codec.image_width = k_nWidth;
		codec.image_height = k_nHeight;
		codec.input_components = 3;
		// jpeg_set_defaults chooses its settings from the colour space, so this comes before it.
		// The quality comes after it, or the defaults would replace it.
		codec.in_color_space = JCS_RGB;
		jpeg_set_defaults( &codec );
		jpeg_set_quality( &codec, 90, TRUE );
		jpeg_start_compress( &codec, TRUE );
		while ( codec.next_scanline < codec.image_height )
		{
			// Row 2 starts at byte 2 * 1920 * 3 = 11,520. The cast is needed because libjpeg takes
			// rows as non-const, though compressing only reads them. jpeg_write_scanlines advances
			// next_scanline, which ends the loop at 1080.
			auto *pubRow = reinterpret_cast< uint8 * >( const_cast< char * >( &strPixels[codec.next_scanline * k_nWidth * 3] ) );
			jpeg_write_scanlines( &codec, &pubRow, 1 );
		}
		jpeg_finish_compress( &codec );
		jpeg_destroy_compress( &codec );
		state.SetIterationTime( std::chrono::duration< double >( std::chrono::steady_clock::now() - start ).count() );
	}
}

bool BSave( const CScreenshotIndex &index, const std::string &strPath )
{
	CUtlBuffer bufText( 0, 1024, CUtlBuffer::TEXT_BUFFER );
	return index.BWriteText( bufText ) && BReplaceCloudFile( bufText, strPath.c_str() );
}

// One iteration loads and saves 5,000 screenshots, in one index or in several. All are of one game, which is the worst case.
template < int cScreenshots >
void LoadAndSaveIndex( benchmark::State &state )
{
	CScreenshotIndex original;
	for ( int i = 0; i < cScreenshots; i++ )
	{
		// The number makes the names distinct; with 20 characters and a null, they fit into the
		// 32.
		const CFormatBuffer< 32 > file( "2020-01-01_%05d.jpg", i );
		ScreenshotUploadData_t screenshot;
		screenshot.m_gameID = k_gameID;
		screenshot.m_strFilename = ScreenshotCloudName( k_gameID, file, false ).Get();
		screenshot.m_strThumbname = ScreenshotCloudName( k_gameID, file, true ).Get();
		// The quotation marks make the text format escape the caption when writing and undo that
		// when reading.
		screenshot.m_strCaption = "A view of the \"harbour\"";
		original.Insert( screenshot );
	}

	CTempDir folder;
	const std::string strPath = folder.Path( "screenshots.vdf" );
	bool bOK = BSave( original, strPath );
	for ( auto _ : state )
	{
		// 5000 / 500 gives ten passes and 5000 / 5000 gives one. A size that does not divide 5,000
		// would make the sides unequal.
		for ( int i = 0; i < 5000 / cScreenshots; i++ )
		{
			CScreenshotIndex index;
			CUtlBuffer bufText;
			// After a failure the remaining passes do nothing, and the benchmark is marked as
			// failed after the loop.
			bOK = bOK && BLoadFileIntoBuffer( strPath.c_str(), bufText, true ) && index.BReadText( bufText ) &&
				BSave( index, strPath );
		}
	}
	if ( !bOK )
		state.SkipWithError( "the index was not loaded and saved" );
}
}  // namespace

BENCH_AGAINST(
	"WriteScreenshot, 1920 x 1080", WriteOneScreenshot< false >, "libjpeg alone", EncodeWithLibjpeg, 2.0, k_EBenchClockManual );
BENCH_AGAINST( "WriteScreenshot through a pipe", WriteOneScreenshot< true >, "libjpeg alone", EncodeWithLibjpeg, k_flNoAim,
	k_EBenchClockManual );
BENCH_AGAINST( "Screenshot index of 5,000, load and save", LoadAndSaveIndex< 5000 >, "ten of 500", LoadAndSaveIndex< 500 >, 2.0 );
