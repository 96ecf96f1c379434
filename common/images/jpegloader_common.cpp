/*
 * Finds out the format by trying to read a JPEG header, then a PNG header, and hands everything
 * else to the TGA loader. The first header that can be read decides: if the decoding fails
 * afterwards, no other format is tried.
 */
#include "common/images/jpegloader_common.h"

#include "common/images/tgaloader.h"
#include "core1/utlbuffer.h"

#include <memory>

static bool BConvertTGAToRGBA( const uint8 *pubData, int cubData, CUtlBuffer &buf, int *pnWidth, int *pnHeight )
{
	uint8 *pubRGBA;
	int cubRGBA;
	if ( !LoadTGA( cubData, pubData, &pubRGBA, &cubRGBA, pnWidth, pnHeight ) )
		return false;

	// Takes over the array from LoadTGA, so that it is also freed when AllocatePixels fails.
	const std::unique_ptr< uint8[] > pubOwned( pubRGBA );
	uint8 *pubPixels = AllocatePixels( buf, *pnWidth, *pnHeight, k_cubPixelRGBA );
	if ( !pubPixels )
		return false;
	memcpy( pubPixels, pubRGBA, cubRGBA );
	return true;
}

// TGA files have no signature, so TGA is tried last.
static bool BConvertPNGOrTGAToRGBA( const uint8 *pubData, int cubData, CUtlBuffer &buf, int *pnWidth, int *pnHeight )
{
	if ( BGetPNGImageSize( pubData, cubData, pnWidth, pnHeight ) )
		return ConvertPNGToRGBA( pubData, cubData, buf, pnWidth, pnHeight );
	return BConvertTGAToRGBA( pubData, cubData, buf, pnWidth, pnHeight );
}

bool ConvertImageDataToRGB( const uint8 *pubData, int cubData, CUtlBuffer &buf, int *pnWidth, int *pnHeight )
{
	constexpr uint32 k_unWhite = 0xFFFFFF;
	if ( BGetJpegImageSize( pubData, cubData, pnWidth, pnHeight ) )
		return ConvertJpegToRGB( pubData, cubData, buf, pnWidth, pnHeight, NULL );
	// PNG and TGA are decoded to RGBA first, because the blending needs their alpha; the second
	// step then shrinks the same buffer to RGB.
	return BConvertPNGOrTGAToRGBA( pubData, cubData, buf, pnWidth, pnHeight ) &&
		ConvertRGBAToRGBOverColor( buf, *pnWidth, *pnHeight, k_unWhite );
}

bool ConvertImageDataToRGBA( const uint8 *pubData, int cubData, CUtlBuffer &buf, int *pnWidth, int *pnHeight )
{
	if ( BGetJpegImageSize( pubData, cubData, pnWidth, pnHeight ) )
		return ConvertJpegToRGBA( pubData, cubData, buf, pnWidth, pnHeight, NULL );
	return BConvertPNGOrTGAToRGBA( pubData, cubData, buf, pnWidth, pnHeight );
}
