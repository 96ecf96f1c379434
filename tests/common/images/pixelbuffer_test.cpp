/*
 * Converts small RGB and RGBA pixel arrays and compares the bytes that the buffer holds
 * afterwards. Two of the conversions rewrite a CUtlBuffer in place and so need a writable one; the
 * third reads the buffer and fills the caller's array. A refused call must leave the data as it
 * was.
 */
#include "common/images/pixelbuffer.h"

#include "tests/support/bytes.h"
#include "tests/support/matchers.h"
#include "tests/support/pictures.h"

TEST( PixelBuffer, BlendsOverAColour )
{
	const uint8 rgubRGBA[] = { 1, 2, 3, 255, 1, 2, 3, 0, 200, 100, 0, 128 };
	const uint8 rgubExpected[] = { 1, 2, 3, 10, 20, 250, 105, 60, 124 };
	CUtlBuffer buf;
	buf.Put( rgubRGBA, sizeof( rgubRGBA ) );
	// The colour has red in its lowest byte: red 10, green 20, blue 250. For the last pixel red
	// becomes (200 * 128 + 10 * 127) / 255 = 105.4, and the fraction is dropped.
	ASSERT_TRUE( ConvertRGBAToRGBOverColor( buf, 3, 1, 250 << 16 | 20 << 8 | 10 ) );
	EXPECT_EQ( buf.PeekRemaining(), AsString( rgubExpected ) );
}

TEST( PixelBuffer, WhiteOverWhiteIsWhiteAtEveryAlpha )
{
	CUtlBuffer buf;
	for ( uint32 unAlpha = 0; unAlpha < 256; unAlpha++ )
		buf.PutUnsignedInt( unAlpha << 24 | 0xFFFFFF );
	ASSERT_TRUE( ConvertRGBAToRGBOverColor( buf, 16, 16, 0xFFFFFF ) );
	EXPECT_EQ( buf.PeekRemaining(), std::string( 256 * 3, '\xFF' ) );
}

TEST( PixelBuffer, AddsAlphaInPlaceAndElsewhere )
{
	const Picture_t picture = TestPicture( 31, 9, 3 );
	CUtlBuffer buf;
	buf.Put( picture.m_strPixels.data(), picture.m_strPixels.size() );

	uint8 rgubRGBA[31 * 9 * 4];
	ASSERT_TRUE( ConvertRGBToRGBAImage( buf, rgubRGBA, 31, 9 ) );
	EXPECT_EQ( AsString( rgubRGBA ), picture.WithChannels( 4 ).m_strPixels );
	// The same buffer is converted again, so the call above must not have consumed or changed it.
	ASSERT_TRUE( ExpandRGBBufferToRGBA( buf, 31, 9 ) );
	EXPECT_EQ( PictureIn( buf, 31, 9 ), picture.WithChannels( 4 ) );
}

TEST( PixelBuffer, TouchesNoPixelsThatAreNotThere )
{
	// The room behind the data does not count.
	CUtlBuffer buf( 0, 1000 );
	buf.Put( "eleven byte", 11 );
	// 2 by 2 RGB pixels take 12 bytes, one more than there are. 65536 * 65536 is 2^32, which wraps
	// to 0 in 32 bits and would then look like an empty picture.
	for ( auto [nWidth, nHeight] :
		{ std::pair( 2, 2 ), { 0, 1 }, { 1, -1 }, { -1, -1 }, { 65536, 65536 }, { INT32_MAX, INT32_MAX } } )
	{
		uint8 rgubRGBA[16];
		EXPECT_FALSE( ConvertRGBAToRGBOverColor( buf, nWidth, nHeight, 0 ) );
		EXPECT_FALSE( ExpandRGBBufferToRGBA( buf, nWidth, nHeight ) );
		EXPECT_FALSE( ConvertRGBToRGBAImage( buf, rgubRGBA, nWidth, nHeight ) );
	}
	EXPECT_EQ( buf.PeekRemaining(), "eleven byte" );

	CUtlBuffer bufConstant( "in constant memory", 18, CUtlBuffer::READ_ONLY );
	EXPECT_FALSE( ConvertRGBAToRGBOverColor( bufConstant, 1, 1, 0 ) );
	EXPECT_FALSE( ExpandRGBBufferToRGBA( bufConstant, 1, 1 ) );
}
