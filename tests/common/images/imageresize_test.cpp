#include "common/images/imageresize.h"

#include "tests/support/matchers.h"
#include "tests/support/pictures.h"
#include "tests/support/process.h"

namespace
{
Picture_t ResizeRGB( const Picture_t &source, int nNewWidth, int nNewHeight )
{
	CUtlBuffer buf = source.View();
	EXPECT_TRUE( BResizeImageRGB( buf, source.m_nWidth, source.m_nHeight, &nNewWidth, &nNewHeight ) );
	return PictureIn( buf, nNewWidth, nNewHeight );
}

Picture_t ResizeRGBA( const Picture_t &source, int nNewWidth, int nNewHeight, bool bPremultiplied )
{
	CUtlBuffer buf = source.View();
	EXPECT_TRUE( BResizeImageRGBA( buf, source.m_nWidth, source.m_nHeight, &nNewWidth, &nNewHeight, bPremultiplied ) );
	return PictureIn( buf, nNewWidth, nNewHeight );
}

// Every sample of a 40 x 30 picture is its four neighbours, weighted by nearness.
constexpr const char *k_pchResample = R"(
import array, sys
single = lambda value: array.array('f', [value])[0]
width, height = map(int, sys.argv[1:])
data = sys.stdin.buffer.read()
for y in (single(row * 29 / height) for row in range(height)):
    for x in (single(column * 39 / width) for column in range(width)):
        near = [(i, j) for i in (int(x), int(x) + 1) for j in (int(y), int(y) + 1)]
        for channel in range(4):
            value = sum((1 - abs(x - i)) * (1 - abs(y - j)) * data[(j * 40 + i) * 4 + channel] for i, j in near)
            sys.stdout.buffer.write(bytes([int(single(value))]))
)";

Picture_t White( int nWidth, int nHeight )
{
	return { nWidth, nHeight, std::string( nWidth * nHeight * 3, '\xFF' ) };
}
}  // namespace

TEST( ImageResize, KeepsTheAspectRatioBetweenBars )
{
	const struct
	{
		int m_rgnSource[2], m_rgnRequest[2], m_rgnResult[2], m_rgnCorner[2], m_rgnContent[2];
	} k_rgCases[] = {
		{ { 400, 300 }, { 200, -1 }, { 200, 150 }, { 0, 0 }, { 200, 150 } },
		{ { 400, 300 }, { -1, 600 }, { 800, 600 }, { 0, 0 }, { 800, 600 } },
		{ { 400, 300 }, { 200, 200 }, { 200, 200 }, { 0, 25 }, { 200, 150 } },
		{ { 300, 400 }, { 201, 200 }, { 201, 200 }, { 25, 0 }, { 150, 200 } },
		{ { 192, 108 }, { 200, -1 }, { 200, 112 }, { 0, 0 }, { 199, 112 } },
		{ { 1000, 1 }, { 100, 50 }, { 100, 50 }, { 0, 25 }, { 100, 0 } },
		{ { 1, 1 }, { 3, 4 }, { 3, 4 }, { 0, 0 }, { 3, 3 } },
	};
	for ( const auto &[source, request, result, corner, content] : k_rgCases )
	{
		Picture_t expected = { result[0], result[1], std::string( result[0] * result[1] * 3, '\0' ) };
		for ( int y = corner[1]; y < corner[1] + content[1]; y++ )
			std::fill_n( &expected.m_strPixels[( y * result[0] + corner[0] ) * 3], content[0] * 3, '\xFF' );
		EXPECT_EQ( ResizeRGB( White( source[0], source[1] ), request[0], request[1] ), expected );
	}
}

TEST( ImageResize, SamplesAsThePlainFormulaDoes )
{
	const Picture_t source = TestPicture( 40, 30, 4 );
	for ( int nNewWidth : { 12, 40, 92 } )
	{
		const int nNewHeight = nNewWidth * 3 / 4;
		const std::string strSize = ' ' + std::to_string( nNewWidth ) + ' ' + std::to_string( nNewHeight );
		const std::string strCommand = std::string( k_pchPython ) + " -c \"" + k_pchResample + '"' + strSize;
		const Picture_t expected = { nNewWidth, nNewHeight, OutputOf( strCommand, source.m_strPixels ) };
		EXPECT_EQ( ResizeRGBA( source, nNewWidth, k_nKeepAspectRatio, false ), expected );
		EXPECT_EQ( ResizeRGB( source.WithChannels( 3 ), nNewWidth, k_nKeepAspectRatio ), expected.WithChannels( 3 ) );
	}
}

TEST( ImageResize, SamplesPremultipliedColoursAsStraightOnes )
{
	// Opaque red beside green of alpha 51, and beside nothing: the second sample lies half way.
	EXPECT_EQ( ResizeRGBA( PictureOf( 2, 1, { 255, 0, 0, 255, 0, 51, 0, 51 } ), 2, 1, true ),
		PictureOf( 2, 1, { 255, 0, 0, 255, 76, 76, 0, 153 } ) );
	EXPECT_EQ( ResizeRGBA( PictureOf( 2, 1, { 255, 0, 0, 255, 9, 9, 9, 0 } ), 2, 1, true ),
		PictureOf( 2, 1, { 255, 0, 0, 255, 63, 0, 0, 127 } ) );
}

TEST( ImageResize, RefusesAndChangesNothing )
{
	const Picture_t source = TestPicture( 1, 16000, 4 );
	const int k_rgrgnCases[][4] = {
		{ 0, 10, 5, 5 },
		{ -10, -10, 5, 5 },
		{ 2, 16000, 5, 5 },  // more pixels than there are
		{ 10, 10, -1, -1 },
		{ 10, 10, 0, 5 },
		{ 10, 10, -2, -1 },
		{ 1000, 1, 100, -1 },  // no row would be left
		{ 1, 16000, 200, -1 },
		{ 1, 16000, INT32_MAX, -1 },
		{ 10, 10, 65536, 65536 },
		{ 10, 10, 6400, 5462 },
	};
	for ( const auto &[nWidth, nHeight, nWantedWidth, nWantedHeight] : k_rgrgnCases )
	{
		CUtlBuffer buf = source.View();
		int nNewWidth = nWantedWidth;
		int nNewHeight = nWantedHeight;
		EXPECT_FALSE( BResizeImageRGB( buf, nWidth, nHeight, &nNewWidth, &nNewHeight ) ) << nWidth << " to " << nWantedWidth;
		EXPECT_FALSE( BResizeImageRGBA( buf, nWidth, nHeight, &nNewWidth, &nNewHeight, true ) );
		EXPECT_EQ( std::pair( nNewWidth, nNewHeight ), std::pair( nWantedWidth, nWantedHeight ) );
		EXPECT_EQ( buf.PeekRemaining(), source.m_strPixels );
	}
}
