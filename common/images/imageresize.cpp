/*
 * Resamples a picture into a second, zeroed buffer and then swaps that buffer with the caller's.
 * Both public functions end in the same class template, which checks the source, completes the
 * requested size, places the picture between the bars and draws it. Every target pixel is mixed
 * from four source pixels, found through one pair of columns and one pair of rows. Premultiplied
 * pixels are converted to straight colours for the mixing and back afterwards. The drawing reads
 * the caller's buffer directly, so the swap has to come last.
 */
#include "common/images/imageresize.h"

#include "core0/dbg.h"
#include "core1/utlbuffer.h"
#include "core1/zprofscope.h"

#include <algorithm>
#include <array>

namespace
{
struct Size_t
{
	int m_nWidth;
	int m_nHeight;
};

// The position and size of the picture between the bars.
struct Placement_t
{
	int m_nLeft;
	int m_nTop;
	Size_t m_size;
};

// The two source columns, or rows, on both sides of a sample.
struct Neighbours_t
{
	int m_iFirst;
	int m_iSecond;
	double m_flShareOfSecond;
};

template < int cubPixel >
using Pixel_t = std::array< uint8, cubPixel >;

// The product is formed in 64 bits and clamped, so an extreme ratio gives INT32_MAX, which the
// size check then refuses, instead of wrapping round. For a 640 x 480 source and a new width of
// 200, the height is 480 * 200 / 640 = 150. The denominator must not be 0.
int Scale( int nLength, int nNumerator, int nDenominator )
{
	return std::clamp< int64 >( int64( nLength ) * nNumerator / nDenominator, 0, INT32_MAX );
}

// Replaces k_nKeepAspectRatio. If that is not possible, a side of the result is 0 or negative.
Size_t CompleteRequest( Size_t source, Size_t request )
{
	// If both sides are k_nKeepAspectRatio, this branch multiplies by -1, Scale clamps the width
	// to 0, and BResize refuses the size.
	if ( request.m_nWidth == k_nKeepAspectRatio )
		request.m_nWidth = Scale( source.m_nWidth, request.m_nHeight, source.m_nHeight );
	else if ( request.m_nHeight == k_nKeepAspectRatio )
		request.m_nHeight = Scale( source.m_nHeight, request.m_nWidth, source.m_nWidth );
	return request;
}

Placement_t PlaceBetweenBars( Size_t source, int nNewWidth, int nNewHeight )
{
	// Compares the aspect ratios without a division. For 400 x 200 in 100 x 100, 40000 > 20000:
	// the picture gets the full width, a height of 200 * 100 / 400 = 50, and 25 rows of bar above
	// and below. The scaled side never exceeds the new one, so no padding is negative.
	const bool bSourceIsWider = int64( source.m_nWidth ) * nNewHeight > int64( nNewWidth ) * source.m_nHeight;
	const int nNewContentWidth = bSourceIsWider ? nNewWidth : Scale( source.m_nWidth, nNewHeight, source.m_nHeight );
	const int nNewContentHeight = bSourceIsWider ? Scale( source.m_nHeight, nNewWidth, source.m_nWidth ) : nNewHeight;

	// An odd row or column goes to the bottom or the right.
	const int nPaddingTop = ( nNewHeight - nNewContentHeight ) / 2;
	const int nPaddingBottom = ( nNewHeight - nNewContentHeight + 1 ) / 2;
	const int nPaddingLeft = ( nNewWidth - nNewContentWidth ) / 2;
	const int nPaddingRight = ( nNewWidth - nNewContentWidth + 1 ) / 2;
	Assert( nPaddingTop + nPaddingBottom + nNewContentHeight == nNewHeight );
	Assert( nPaddingLeft + nPaddingRight + nNewContentWidth == nNewWidth );
	return { nPaddingLeft, nPaddingTop, { nNewContentWidth, nNewContentHeight } };
}

// Maps sample 4 of 8 in a source of 4 pixels to 4 * 3 / 8 = 1.5, which means pixels 1 and 2 with a
// share of 0.5. The limits to iLast matter for a source of one pixel, where both neighbours are
// pixel 0.
Neighbours_t FindNeighbours( int iSample, int cSamples, int nSourceLength )
{
	const int iLast = nSourceLength - 1;
	const float flPosition = float( double( iSample ) * iLast / cSamples );
	const int iBefore = int( flPosition );
	return { std::min( iBefore, iLast ), std::min( iBefore + 1, iLast ), double( flPosition ) - iBefore };
}

void DivideByAlpha( Pixel_t< k_cubPixelRGBA > &pixel )
{
	// Alpha 0 would divide by zero, so such a pixel becomes black. Colours are expected not to
	// exceed their alpha, which keeps the quotient within a byte: 64 at alpha 128 gives 127.
	const int nAlpha = pixel[k_iChannelAlpha];
	for ( int i = 0; i < k_iChannelAlpha; i++ )
		pixel[i] = nAlpha == 0 ? 0 : uint8( pixel[i] * k_ubAlphaOpaque / nAlpha );
}

void MultiplyByAlpha( Pixel_t< k_cubPixelRGBA > &pixel )
{
	for ( int i = 0; i < k_iChannelAlpha; i++ )
		pixel[i] = pixel[i] * pixel[k_iChannelAlpha] / k_ubAlphaOpaque;
}

template < int cubPixel, bool bPremultiplied >
class CResampler
{
public:
	static bool BResize( CUtlBuffer &buf, Size_t source, int *pnNewWidth, int *pnNewHeight )
	{
		ZPROF_SCOPE( "BResizeImageRGBA", TavokUI );
		// Also guarantees that both source sides are positive, which the divisions in Scale rely
		// on.
		if ( !BHoldsPixels( buf, source.m_nWidth, source.m_nHeight, cubPixel ) )
			return false;
		const auto [nNewWidth, nNewHeight] = CompleteRequest( source, { *pnNewWidth, *pnNewHeight } );
		if ( !BPixelsFit( nNewWidth, nNewHeight, cubPixel, k_cubMaxImage ) )
			return false;

		CUtlBuffer bufResized;
		uint8 *pubResized = AllocatePixels( bufResized, nNewWidth, nNewHeight, cubPixel );
		if ( !pubResized )
			return false;
		// These zeros are the bars; Draw writes nothing outside the picture's rectangle.
		memset( pubResized, 0, bufResized.TellPut() );
		CResampler( buf, source ).Draw( pubResized, nNewWidth, PlaceBetweenBars( source, nNewWidth, nNewHeight ) );

		buf.Swap( bufResized );
		*pnNewWidth = nNewWidth;
		*pnNewHeight = nNewHeight;
		return true;
	}

private:
	CResampler( const CUtlBuffer &buf, Size_t size ) : m_pubSource( static_cast< const uint8 * >( buf.Base() ) ), m_size( size )
	{}

	void Draw( uint8 *pubCanvas, int nCanvasWidth, Placement_t place ) const
	{
		for ( int y = 0; y < place.m_size.m_nHeight; y++ )
		{
			const Neighbours_t rows = FindNeighbours( y, place.m_size.m_nHeight, m_size.m_nHeight );
			uint8 *pubRow = pubCanvas + ( ( place.m_nTop + y ) * nCanvasWidth + place.m_nLeft ) * cubPixel;
			for ( int x = 0; x < place.m_size.m_nWidth; x++ )
			{
				const Pixel_t< cubPixel > pixel = Sample( FindNeighbours( x, place.m_size.m_nWidth, m_size.m_nWidth ), rows );
				memcpy( pubRow + x * cubPixel, pixel.data(), cubPixel );
			}
		}
	}

	Pixel_t< cubPixel > Sample( const Neighbours_t &columns, const Neighbours_t &rows ) const
	{
		const Pixel_t< cubPixel > topLeft = StraightPixelAt( columns.m_iFirst, rows.m_iFirst );
		const Pixel_t< cubPixel > topRight = StraightPixelAt( columns.m_iSecond, rows.m_iFirst );
		const Pixel_t< cubPixel > bottomLeft = StraightPixelAt( columns.m_iFirst, rows.m_iSecond );
		const Pixel_t< cubPixel > bottomRight = StraightPixelAt( columns.m_iSecond, rows.m_iSecond );
		const double flRight = columns.m_flShareOfSecond;
		const double flBottom = rows.m_flShareOfSecond;

		Pixel_t< cubPixel > pixel;
		for ( int i = 0; i < cubPixel; i++ )
		{
			// Mixes along the two rows first, then between them. With 100 and 200 above, 50 and 50
			// below, and shares of 0.25 and 0.5, the steps are 125, 50 and 87.5, stored as 87.
			const double flAbove = topLeft[i] + flRight * ( topRight[i] - topLeft[i] );
			const double flBelow = bottomLeft[i] + flRight * ( bottomRight[i] - bottomLeft[i] );

			// The conversion to float rounds values such as 127.99999999 up before uint8 cuts them off.
			pixel[i] = uint8( float( flAbove + flBottom * ( flBelow - flAbove ) ) );
		}
		// Uses the mixed alpha. It must be if constexpr, because MultiplyByAlpha does not accept a
		// pixel of three bytes.
		if constexpr ( bPremultiplied )
			MultiplyByAlpha( pixel );
		return pixel;
	}

	Pixel_t< cubPixel > StraightPixelAt( int x, int y ) const
	{
		Pixel_t< cubPixel > pixel;
		memcpy( pixel.data(), m_pubSource + ( y * m_size.m_nWidth + x ) * cubPixel, cubPixel );
		if constexpr ( bPremultiplied )
			DivideByAlpha( pixel );
		return pixel;
	}

	// Points into the caller's buffer and owns nothing.
	const uint8 *m_pubSource;
	Size_t m_size;
};
}  // namespace

bool BResizeImageRGB( CUtlBuffer &buf, int nWidth, int nHeight, int *pnNewWidth, int *pnNewHeight )
{
	return CResampler< k_cubPixelRGB, false >::BResize( buf, { nWidth, nHeight }, pnNewWidth, pnNewHeight );
}

bool BResizeImageRGBA( CUtlBuffer &buf, int nWidth, int nHeight, int *pnNewWidth, int *pnNewHeight, bool bPremultipliedAlpha )
{
	// Turns the runtime flag into a template argument, so the pixel loops do not test it.
	if ( bPremultipliedAlpha )
		return CResampler< k_cubPixelRGBA, true >::BResize( buf, { nWidth, nHeight }, pnNewWidth, pnNewHeight );
	return CResampler< k_cubPixelRGBA, false >::BResize( buf, { nWidth, nHeight }, pnNewWidth, pnNewHeight );
}
