#include "common/images/jpegloader_common.h"

#include "tests/support/archives.h"
#include "tests/support/bytes.h"
#include "tests/support/files.h"
#include "tests/support/matchers.h"
#include "tests/support/pictures.h"
#include "tests/support/process.h"
#include "tests/support/spewcapture.h"

#include <optional>

using testing::HasSubstr;

namespace
{
// Sides that are no multiple of a JPEG block, nor of a byte of PNG pixels.
const Picture_t &SampleRGB()
{
	static const Picture_t s_picture = TestPicture( 67, 45, 3 );
	return s_picture;
}

std::string FileFrom( const std::string &strCommand, const Picture_t &picture = SampleRGB() )
{
	return OutputOf( strCommand, picture.ToNetpbm() );
}

// Into a buffer that has been used before.
template < class TDecoder, class... TRest >
std::optional< Picture_t > Decode( TDecoder pfnDecoder, std::string_view file, TRest... rest )
{
	CUtlBuffer buf;
	buf.PutString( "earlier contents" );
	int nWidth = 0;
	int nHeight = 0;
	if ( !pfnDecoder( Bytes( file ), file.size(), buf, &nWidth, &nHeight, rest... ) )
		return std::nullopt;
	return PictureIn( buf, nWidth, nHeight );
}

template < class TQuery >
std::pair< int, int > SizeBy( TQuery pfnQuery, std::string_view file )
{
	std::pair< int, int > size;
	EXPECT_TRUE( pfnQuery( Bytes( file ), file.size(), &size.first, &size.second ) );
	return size;
}

std::string Encode( const Picture_t &picture, int nQuality )
{
	CUtlBuffer buf;
	EXPECT_TRUE( ConvertRGBToJpegBuffer( &buf, nQuality, picture.m_nWidth, picture.m_nHeight, picture.View() ) );
	return AsString( static_cast< const uint8 * >( buf.Base() ), buf.TellPut() );
}

// With a chunk, whose type and data are given as a Python expression, behind the header.
std::string WithPNGChunk( const std::string &strPNG, const std::string &strChunk )
{
	return EvaluatePython( "( lambda c: data[:33] + ( len( c ) - 4 ).to_bytes( 4, 'big' ) + c + "
						   "zlib.crc32( c ).to_bytes( 4, 'big' ) + data[33:] )( " +
			strChunk + " )",
		strPNG );
}
}  // namespace

TEST( Jpeg, DecodesEveryKindAsDjpegDoes )
{
	for ( const char *pchOptions :
		{ "", "-sample 1x1", "-sample 2x1", "-grayscale", "-rgb", "-progressive", "-restart 1", "-arithmetic" } )
	{
		SCOPED_TRACE( pchOptions );
		const std::string strFile = FileFrom( std::string( "cjpeg " ) + pchOptions );
		const Picture_t expected = PictureFromCommand( "djpeg -rgb", strFile );
		EXPECT_EQ( SizeBy( BGetJpegImageSize, strFile ), std::pair( 67, 45 ) );
		EXPECT_EQ( Decode( ConvertJpegToRGB, strFile, nullptr ), expected );
		EXPECT_EQ( Decode( ConvertJpegToRGBA, strFile, nullptr ), expected.WithChannels( 4 ) );
	}
}

TEST( Jpeg, RefusesAFileCutAnywhereInSilence )
{
	CSpewCapture spew;
	for ( const char *pchCommand : { "cjpeg | wrjpgcom -comment 'a segment that is skipped'", "cjpeg -progressive" } )
	{
		const std::string strFile = FileFrom( pchCommand );
		ASSERT_TRUE( Decode( ConvertJpegToRGB, strFile, nullptr ) );
		for ( size_t cub = 0; cub < strFile.size(); cub++ )
		{
			int cubConsumed = -1;
			ASSERT_FALSE( Decode( ConvertJpegToRGB, strFile.substr( 0, cub ), &cubConsumed ) ) << cub;
			ASSERT_EQ( cubConsumed, 0 );
		}
	}
	EXPECT_EQ( spew.Take(), "" );
}

TEST( Jpeg, TellsWhereTheImageDataEnded )
{
	for ( int nSide = 1; nSide < 100; nSide++ )
	{
		const std::string strFile = Encode( TestPicture( nSide, nSide, 3 ), 90 );
		for ( const std::string &strTail : { std::string(), RandomBytes( 5000 ) } )
		{
			int cubConsumed = 0;
			ASSERT_TRUE( Decode( ConvertJpegToRGB, strFile + strTail, &cubConsumed ) );
			EXPECT_THAT( strFile.size() - cubConsumed, testing::AnyOf( 0u, 2u ) ) << nSide;
		}
	}
}

TEST( Jpeg, DecodesIntoACallersBlockThatIsLargeEnough )
{
	const std::string strFile = FileFrom( "cjpeg" );
	const std::string strExpected = PictureFromCommand( "djpeg", strFile ).WithChannels( 4 ).m_strPixels;
	auto BDecodeInto = [&]( std::string &strBlock, int cubOffered, int nFlags ) {
		CUtlBuffer buf( strBlock.data(), cubOffered, nFlags );
		int nWidth, nHeight;
		return ConvertJpegToRGBA( Bytes( strFile ), strFile.size(), buf, &nWidth, &nHeight, NULL );
	};

	CSpewCapture spew;
	const std::string strUntouched( strExpected.size() + 1, '#' );
	std::string strBlock = strUntouched;
	EXPECT_FALSE( BDecodeInto( strBlock, strExpected.size() - 1, 0 ) );
	EXPECT_FALSE( BDecodeInto( strBlock, strExpected.size(), CUtlBuffer::READ_ONLY ) );
	EXPECT_EQ( strBlock, strUntouched );
	EXPECT_TRUE( BDecodeInto( strBlock, strExpected.size(), 0 ) );
	EXPECT_EQ( strBlock, strExpected + '#' );
}

TEST( Jpeg, EncodesAsCjpegDoes )
{
	for ( const Picture_t &picture : { TestPicture( 1, 1, 3 ), SampleRGB(), TestPicture( 400, 300, 3 ) } )
	{
		for ( int nQuality : { 0, 50, 90, 100 } )
		{
			const std::string strOurs = Encode( picture, nQuality );
			const std::string strTheirs =
				FileFrom( "cjpeg -dct float -baseline -quality " + std::to_string( nQuality ), picture );
			EXPECT_EQ( PictureFromCommand( "djpeg", strOurs ), PictureFromCommand( "djpeg", strTheirs ) ) << nQuality;
			EXPECT_EQ( strOurs.size(), strTheirs.size() );
		}
	}
}

TEST( Jpeg, ReplacesAFileAndAppendsToABuffer )
{
	const Picture_t picture = TestPicture( 400, 300, 3 );
	CTempDir dir;
	const std::string strPath = dir.Path( "new/folder/shot.jpg" );
	for ( int nQuality : { 100, 20 } )
	{
		ASSERT_TRUE( ConvertRGBToJpegFile( strPath.c_str(), nQuality, 400, 300, picture.View() ) );
		EXPECT_EQ( ReadWholeFile( strPath ), Encode( picture, nQuality ) );
	}

	CUtlBuffer buf;
	buf.Put( "head", 4 );
	ASSERT_TRUE( ConvertRGBToJpegBuffer( &buf, 90, 400, 300, picture.View() ) );
	EXPECT_EQ( buf.PeekRemaining(), "head" + Encode( picture, 90 ) );
}

TEST( Jpeg, FailsUnlessAllOfItIsWritten )
{
	// One that fails in the middle, and one that is written in a single piece at the end.
	CSmallDisk disk;
	const Picture_t large = TestPicture( 800, 600, 3 );
	EXPECT_FALSE( ConvertRGBToJpegFile( disk.Path( "large.jpg" ).c_str(), 100, 800, 600, large.View() ) );
	EXPECT_FALSE( ConvertRGBToJpegFile( disk.Path( "small.jpg" ).c_str(), 90, 8, 8, large.View() ) );
	EXPECT_FALSE( ConvertRGBToJpegFile( disk.Path().c_str(), 90, 8, 8, large.View() ) );

	uint8 rgubBlock[100];
	CUtlBuffer bufFixed( rgubBlock, sizeof( rgubBlock ) );
	EXPECT_FALSE( ConvertRGBToJpegBuffer( &bufFixed, 90, 8, 8, large.View() ) );
}

TEST( Jpeg, EncodesNoPixelsThatAreNotThere )
{
	CTempDir dir;
	const std::string strPath = dir.Path( "shot.jpg" );
	WriteWholeFile( strPath, "the earlier picture" );
	CUtlBuffer buf;
	for ( auto [nWidth, nHeight] : { std::pair( 67, 46 ), { 0, 45 }, { -67, -45 }, { 65536, 65536 } } )
	{
		EXPECT_FALSE( ConvertRGBToJpegFile( strPath.c_str(), 90, nWidth, nHeight, SampleRGB().View() ) );
		EXPECT_FALSE( ConvertRGBToJpegBuffer( &buf, 90, nWidth, nHeight, SampleRGB().View() ) );
	}
	EXPECT_EQ( ReadWholeFile( strPath ), "the earlier picture" );

	// Wider than the format allows, which the codec finds out.
	EXPECT_FALSE( ConvertRGBToJpegBuffer( &buf, 90, 70000, 1, TestPicture( 70000, 1, 3 ).View() ) );
}

TEST( PNG, DecodesEveryKindAsNetpbmDoes )
{
	const struct
	{
		const char *m_pchCommand;
		int m_cChannelsGiven;
		int m_nColorType;
		int m_cBits;
	} k_rgKinds[] = {
		{ "pamtopng", 3, 2, 8 },
		{ "pamtopng", 4, 6, 8 },
		{ "pnmtopng -interlace", 3, 2, 8 },
		{ "pamdepth 65535 | pamtopng", 4, 6, 16 },
		{ "pamdepth 3 | pamdepth 255 | pnmtopng", 3, 3, 8 },
		{ "pamdepth 1 | pamdepth 255 | pnmtopng -interlace -transparent=black", 3, 3, 4 },
		{ "ppmtopgm | pamdepth 1 | pamtopng", 3, 0, 1 },
		{ "ppmtopgm | pamdepth 15 | pamtopng", 3, 0, 4 },
		{ "ppmtopgm | pamdepth 3 | pamtopng -transparent=black", 3, 0, 2 },
		{ "ppmtopgm | pamdepth 65535 | pamtopng", 3, 0, 16 },
		{ "pamchannel -tupletype GRAYSCALE_ALPHA 2 3 | pamtopng", 4, 4, 8 },
	};
	CSpewCapture spew;
	for ( const auto &kind : k_rgKinds )
	{
		SCOPED_TRACE( kind.m_pchCommand );
		const std::string strFile = FileFrom( kind.m_pchCommand, TestPicture( 67, 45, kind.m_cChannelsGiven ) );
		ASSERT_EQ( strFile[24], kind.m_cBits );
		ASSERT_EQ( strFile[25], kind.m_nColorType );

		const bool bGrey = kind.m_nColorType % 4 == 0;
		const std::string strJudge =
			std::string( "pngtopam -alphapam | pamdepth 255" ) + ( bGrey ? " | pamchannel 0 0 0 1" : "" );
		EXPECT_EQ( SizeBy( BGetPNGImageSize, strFile ), std::pair( 67, 45 ) );
		EXPECT_EQ( Decode( ConvertPNGToRGBA, strFile ), PictureFromCommand( strJudge, strFile ) );
	}
	EXPECT_EQ( spew.Take(), "" );
}

TEST( PNG, RefusesADamagedFileAndSaysWhy )
{
	CSpewCapture spew;
	std::string strFile = FileFrom( "pamtopng", TestPicture( 9, 7, 4 ) );
	for ( size_t cub = 0; cub < strFile.size(); cub++ )
	{
		ASSERT_FALSE( Decode( ConvertPNGToRGBA, strFile.substr( 0, cub ) ) ) << cub;
		ASSERT_EQ( spew.Take(), cub < 8 ? "" : "PNG load error read past the end of the data\n" );
	}

	strFile[19] ^= 1;
	EXPECT_FALSE( Decode( ConvertPNGToRGBA, strFile ) );
	EXPECT_EQ( spew.Take(), "PNG load error IHDR: CRC error\n" );
}

TEST( PNG, WarnsOfABadChunkButNeverInflatesText )
{
	CSpewCapture spew;
	const std::string strFile = FileFrom( "pamtopng" );
	EXPECT_EQ( Decode( ConvertImageDataToRGB, WithPNGChunk( strFile, "b'zTXtkey\\0\\0not deflated'" ) ), SampleRGB() );
	EXPECT_EQ( spew.Take(), "" );
	EXPECT_EQ( Decode( ConvertPNGToRGBA, WithPNGChunk( strFile, "b'tRNS?'" ) ), SampleRGB().WithChannels( 4 ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "PNG load error tRNS" ) );
}

TEST( ImageData, RecognisesEachFormat )
{
	CSpewCapture spew;
	const std::string strJpeg = FileFrom( "cjpeg" );
	const Picture_t fromJpeg = PictureFromCommand( "djpeg", strJpeg );
	EXPECT_EQ( Decode( ConvertImageDataToRGB, strJpeg ), fromJpeg );
	EXPECT_EQ( Decode( ConvertImageDataToRGBA, strJpeg ), fromJpeg.WithChannels( 4 ) );

	const Picture_t translucent = PictureOf( 3, 1, { 16, 32, 48, 255, 16, 32, 48, 0, 0, 100, 255, 128 } );
	const Picture_t overWhite = PictureOf( 3, 1, { 16, 32, 48, 255, 255, 255, 127, 177, 255 } );
	for ( const char *pchCommand : { "pamtopng", "pamtotga -rgb" } )
	{
		const std::string strFile = FileFrom( pchCommand, translucent );
		EXPECT_EQ( Decode( ConvertImageDataToRGBA, strFile ), translucent ) << pchCommand;
		EXPECT_EQ( Decode( ConvertImageDataToRGB, strFile ), overWhite ) << pchCommand;
	}
	EXPECT_EQ( spew.Take(), "" );
}

TEST( ImageData, RefusesWhatIsNoImage )
{
	CSpewCapture spew;
	CUtlBuffer buf;
	int nWidth, nHeight;
	const std::string strJpeg = FileFrom( "cjpeg" );
	EXPECT_FALSE( ConvertImageDataToRGB( NULL, 100, buf, &nWidth, &nHeight ) );
	EXPECT_FALSE( ConvertImageDataToRGB( Bytes( strJpeg ), 0, buf, &nWidth, &nHeight ) );
	EXPECT_FALSE( ConvertImageDataToRGBA( Bytes( strJpeg ), -1, buf, &nWidth, &nHeight ) );
	EXPECT_FALSE( Decode( ConvertImageDataToRGB, strJpeg.substr( 0, strJpeg.size() - 50 ) ) );
	EXPECT_EQ( spew.Take(), "" );

	EXPECT_FALSE( Decode( ConvertImageDataToRGB, "a text that is longer than any header" ) );
	EXPECT_EQ( spew.Take(), "LoadTGA: Only type 2 and 10 targa RGB images supported\n" );
}

TEST( ImageData, KeepsToTheLimits )
{
	const struct
	{
		const char *m_pchCommand;
		bool m_bDecoded;
	} k_rgCases[] = {
		{ "pgmmake 1 16000 1 | cjpeg", true },
		{ "pgmmake 1 16001 1 | cjpeg", false },
		{ "pgmmake 1 6400 5461 | cjpeg", true },
		{ "pgmmake 1 6400 5462 | cjpeg", false },
		{ "pbmmake 1 16000 | pnmtopng", true },
		{ "pbmmake 1 16001 | pnmtopng", false },
		{ "pbmmake 5120 5120 | pnmtopng", true },
		{ "pbmmake 5120 5121 | pnmtopng", false },
		{ "ppmmake red 16000 1 | pamtotga -rgb", true },
		{ "ppmmake red 16001 1 | pamtotga -rgb", false },
	};
	for ( const auto &test : k_rgCases )
	{
		const std::string strFile = OutputOf( test.m_pchCommand );
		CUtlBuffer buf;
		int nWidth = 0;
		int nHeight = 0;
		EXPECT_EQ( ConvertImageDataToRGBA( Bytes( strFile ), strFile.size(), buf, &nWidth, &nHeight ), test.m_bDecoded )
			<< test.m_pchCommand;
		EXPECT_THAT( test.m_pchCommand, HasSubstr( std::to_string( nWidth ) + ' ' + std::to_string( nHeight ) ) );
	}
}

TEST( Jpeg, RefusesMoreThanAHundredScans )
{
	// The file has ten scans. Each further one is the header of the last scan again, without any data.
	const std::string strFile = FileFrom( "cjpeg -progressive" );
	const std::string strEmptyScan = strFile.substr( strFile.rfind( "\xFF\xDA" ), 10 );
	auto WithScans = [&]( int cScans ) {
		std::string strLonger = strFile;
		for ( int i = 10; i < cScans; i++ )
			strLonger.insert( strLonger.size() - 2, strEmptyScan );
		return strLonger;
	};
	EXPECT_TRUE( Decode( ConvertJpegToRGB, WithScans( 100 ), nullptr ) );
	EXPECT_FALSE( Decode( ConvertJpegToRGB, WithScans( 101 ), nullptr ) );
}
