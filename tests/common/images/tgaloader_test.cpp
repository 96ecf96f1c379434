/*
 * Feeds the targa loader with files from the Netpbm tools and with files built byte by byte, and
 * reads the writer's output back with the same tools. Header() builds the 18 bytes before the
 * pixels, and Load() turns the loader's output arguments into a Picture_t, or nothing on failure.
 * The loader returns RGBA with the top row first, while the file holds blue before red and, unless
 * the descriptor says otherwise, the bottom row first. The writer does no such reordering, so its
 * caller has to.
 */
#include "common/images/tgaloader.h"

#include "tests/support/archives.h"
#include "tests/support/bytes.h"
#include "tests/support/files.h"
#include "tests/support/matchers.h"
#include "tests/support/pictures.h"
#include "tests/support/process.h"
#include "tests/support/spewcapture.h"

#include <optional>

namespace
{
constexpr int k_nPlain = 2;
constexpr int k_nRunLength = 10;
constexpr int k_nTopRowFirst = 0x20;

std::string Header( int nType, int nWidth, int nHeight, int cBits, int nDescriptor = 0 )
{
	std::string strHeader = Patched( std::string( 18, '\0' ), 2, nType, 1 );
	// Width and height are neighbouring 16-bit little-endian fields, so one 32-bit value at offset
	// 12 sets both. Depth and descriptor share the two bytes at 16 in the same way.
	strHeader = Patched( strHeader, 12, nWidth | nHeight << 16 );
	return Patched( strHeader, 16, cBits | nDescriptor << 8, 2 );
}

std::optional< Picture_t > Load( std::string_view file )
{
	Picture_t picture;
	uint8 *pubRGBA = NULL;
	int cubRGBA = 0;
	if ( !LoadTGA( file.size(), Bytes( file ), &pubRGBA, &cubRGBA, &picture.m_nWidth, &picture.m_nHeight ) )
		return std::nullopt;
	// The loader allocates the pixels with new[] and leaves them to its caller, so they are copied
	// before they are freed.
	picture.m_strPixels = AsString( pubRGBA, cubRGBA );
	delete[] pubRGBA;
	return picture;
}
}  // namespace

TEST( TGA, ReadsWhatNetpbmWritesAndNoPartOfIt )
{
	for ( int cChannels : { 3, 4 } )
	{
		for ( const char *pchCommand : { "pamtotga -rgb -norle", "pamtotga -rgb", "pamtotga -rgb -name=identified" } )
		{
			SCOPED_TRACE( pchCommand );
			const Picture_t picture = TestPicture( 33, 7, cChannels );
			const std::string strFile = OutputOf( pchCommand, picture.ToNetpbm() );
			EXPECT_EQ( Load( strFile ), picture.WithChannels( 4 ) );
			// A file cut anywhere must be refused, whether in the header, the optional name or the
			// last pixel.
			for ( size_t cub = 0; cub < strFile.size(); cub++ )
				ASSERT_FALSE( Load( strFile.substr( 0, cub ) ) ) << cub;
		}
	}
}

TEST( TGA, PacketsRunAcrossRowsInEitherRowOrder )
{
	// Three of one pixel, two different ones, and a run that is longer than the picture.
	const std::string strPackets = std::string( "\202cba1" ) + "\001fed2ihg3" + "\377lkj4";
	// Octal 202 is a run of 3, 001 announces 2 separate pixels, and 377 is a run of 128. The
	// picture has 6 pixels, so only one of the 128 is used. The first run fills row one and half
	// of row two.
	EXPECT_EQ(
		Load( Header( k_nRunLength, 2, 3, 32, k_nTopRowFirst ) + strPackets ), Picture_t( 2, 3, "abc1abc1abc1def2ghi3jkl4" ) );
	EXPECT_EQ( Load( Header( k_nRunLength, 2, 3, 32 ) + strPackets ), Picture_t( 2, 3, "ghi3jkl4abc1def2abc1abc1" ) );
	EXPECT_EQ( Load( Header( k_nPlain, 1, 2, 32, k_nTopRowFirst ) + "cba1fed2" ), Picture_t( 1, 2, "abc1def2" ) );
}

TEST( TGA, RefusesOtherKindsWithAMessage )
{
	const char *pchType = "LoadTGA: Only type 2 and 10 targa RGB images supported\n";
	const char *pchDepth = "Texture_LoadTGA: Only 32 or 24 bit images supported (no colormaps)\n";
	// The third case sets the byte at offset 1, which announces a colour map, and is refused
	// although the depth is 24. A header of 17 bytes is refused without a message.
	const std::pair< std::string, const char * > rgCases[] = {
		{ Header( 1, 1, 1, 24 ) + "rgb", pchType },
		{ Header( k_nPlain, 1, 1, 16 ) + "rgb", pchDepth },
		{ Patched( Header( k_nPlain, 1, 1, 24 ), 1, 1, 1 ) + "rgb", pchDepth },
		{ Header( 1, 1, 1, 24 ).substr( 0, 17 ), "" },
	};
	CSpewCapture spew;
	for ( const auto &[strFile, pchMessage] : rgCases )
	{
		EXPECT_FALSE( BGetTGAImageSize( strFile.size(), Bytes( strFile ), NULL, NULL ) );
		EXPECT_EQ( spew.Take(), pchMessage );
		EXPECT_FALSE( Load( strFile ) );
		EXPECT_EQ( spew.Take(), pchMessage );
	}
}

TEST( TGA, TellsASizeThatItDoesNotDecode )
{
	const std::string strEndlessRuns( 1 << 20, '\xFF' );
	for ( auto [nWidth, nHeight] : { std::pair( 0, 5 ), { 5, 0 }, { 1, 16001 }, { 5120, 5121 }, { 65535, 32767 } } )
	{
		// A 24-bit run packet takes 4 bytes and gives up to 128 pixels, so 2^20 bytes cover
		// 33554432. That is enough for 5120 by 5121, so this size is refused for itself and not
		// for lack of data.
		const std::string strFile = Header( k_nRunLength, nWidth, nHeight, 24 ) + strEndlessRuns;
		std::pair< int, int > size;
		EXPECT_TRUE( BGetTGAImageSize( strFile.size(), Bytes( strFile ), &size.first, &size.second ) );
		EXPECT_EQ( size, std::pair( nWidth, nHeight ) );
		EXPECT_FALSE( Load( strFile ) );
	}

	const std::string strLargest = Header( k_nRunLength, 5120, 5120, 24 ) + strEndlessRuns;
	uint8 *pubRGBA = NULL;
	// The byte count and both dimensions are optional outputs.
	EXPECT_TRUE( LoadTGA( strLargest.size(), Bytes( strLargest ), &pubRGBA, NULL, NULL, NULL ) );
	delete[] pubRGBA;
}

TEST( TGA, WritesWhatNetpbmReads )
{
	const Picture_t picture = TestPicture( 300, 7, 4 );
	// WriteTGA stores the pixels as they come, so the picture is turned upside down and its red
	// and blue are swapped first.
	const Picture_t inFileOrder = PictureFromCommand( "pamflip -topbottom | pamchannel 2 1 0 3", picture.ToNetpbm() );
	CTempDir dir;
	ASSERT_TRUE( WriteTGA( dir.Path( "a.tga" ).c_str(), Bytes( inFileOrder.m_strPixels ), 300, 7 ) );

	const std::string strFile = ReadWholeFile( dir.Path( "a.tga" ) );
	EXPECT_EQ( strFile.substr( 0, 18 ), Header( k_nPlain, 300, 7, 32 ) );
	EXPECT_EQ( PictureFromCommand( "tgatoppm", strFile ), picture.WithChannels( 3 ) );
	EXPECT_EQ( PictureFromCommand( "tgatoppm -alphaout=-", strFile ), PictureFromCommand( "pamchannel 3", picture.ToNetpbm() ) );
}

TEST( TGA, WritingFailsUnlessAllOfItIsWritten )
{
	CSmallDisk disk;
	const std::string strPixels( 65536 * 4, 'x' );
	EXPECT_FALSE( WriteTGA( disk.Path( "missing/a.tga" ).c_str(), Bytes( strPixels ), 1, 1 ) );
	// The null device accepts whatever is written, so this failure has to come from the width:
	// 65536 does not fit in a 16-bit field.
	EXPECT_FALSE( WriteTGA( "/dev/null", Bytes( strPixels ), 65536, 1 ) );
	EXPECT_FALSE( WriteTGA( disk.Path( "large.tga" ).c_str(), Bytes( strPixels ), 256, 256 ) );
	EXPECT_FALSE( WriteTGA( disk.Path( "small.tga" ).c_str(), Bytes( strPixels ), 1, 1 ) );
}

TEST( TGA, ACursorReadsSignedLittleEndianFields )
{
	const uint8 rgubFields[] = { 0xFE, 0xFF, 0x01, 0x02, 0x03, 0x04 };
	const uint8 *pubCursor = rgubFields;
	EXPECT_EQ( ReadLittleInt16( pubCursor ), -2 );
	// The first read moved the cursor by 2, so this value starts at an offset that is not a
	// multiple of 4.
	EXPECT_EQ( ReadLittleInt32( pubCursor ), 0x04030201 );
	EXPECT_EQ( pubCursor, std::end( rgubFields ) );
}
