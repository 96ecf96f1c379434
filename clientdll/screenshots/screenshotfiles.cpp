/*
 * Produces a screenshot's JPEG image and thumbnail, either from raw pixels or from a game's own
 * picture files, and checks JPEGs. For raw pixels, BEncode must succeed first, because it fills
 * the two buffers that ThreadProcess later writes to disk. An import does all its work in
 * ThreadProcess, image before thumbnail, since the thumbnail may be scaled from the finished image
 * and the fit check uses the size that BMakeImage stored. Both work items report their result in
 * m_bSuccess, not through the return value of ThreadProcess.
 */
#include "clientdll/screenshots/screenshotfiles.h"

#include "clientdll/cloud/remotefilecache.h"
#include "clientdll/screenshots/screenshotindex.h"
#include "common/images/imageresize.h"
#include "common/images/jpegloader_common.h"
#include "core1/fileio.h"

#include <cmath>

namespace
{
constexpr int k_nThumbnailWidth = 200;
constexpr int k_nQualityImage = 90;
constexpr int k_nQualityThumbnail = 95;
constexpr int k_nQualityThumbnailOfThumbnail = 100;
constexpr int k_cubMaxUpload = 10 * 1024 * 1024;
constexpr int k_cubJpegEndMarker = 2;

const uint8 *BytesOf( const CUtlBuffer &buf )
{
	return static_cast< const uint8 * >( buf.Base() );
}

// Reading anything but a regular file, such as a named pipe, could block for ever.
bool BLoadPicture( const char *pchPath, CUtlBuffer &bufFile )
{
	// An empty path, such as that of an external thumbnail the game did not give, fails here
	// before the disk is touched.
	return *pchPath && GetFileSizeByPath( pchPath ) >= 0 && BLoadFileIntoBuffer( pchPath, bufFile, false );
}

bool BGetJpegSize( const CUtlBuffer &bufFile, int32 *pnWidth, int32 *pnHeight )
{
	return BGetJpegImageSize( BytesOf( bufFile ), bufFile.TellPut(), pnWidth, pnHeight );
}

// bufRGB holds the scaled pixels afterwards.
bool BEncodeThumbnail( CUtlBuffer *pbufJpeg, int nQuality, int nWidth, int nHeight, CUtlBuffer &bufRGB )
{
	// The resize replaces the height placeholder with the real height, which the encoder then
	// needs. An image of 1280x1024 becomes 200x160.
	int nNewWidth = k_nThumbnailWidth, nNewHeight = k_nKeepAspectRatio;
	return BResizeImageRGB( bufRGB, nWidth, nHeight, &nNewWidth, &nNewHeight ) &&
		ConvertRGBToJpegBuffer( pbufJpeg, nQuality, nNewWidth, nNewHeight, bufRGB );
}
}  // namespace

bool CWorkItemThreadedWriteScreenshot::BEncode( const void *pvRGB, int32 cubRGB, int32 nWidth, int32 nHeight )
{
	// The full image has to be encoded first, because making the thumbnail scales the pixels in
	// the buffer. After a failure the item must not be run: ThreadProcess does not check whether
	// both buffers were filled.
	CUtlBuffer bufRGB( pvRGB, cubRGB, CUtlBuffer::READ_ONLY );
	return ConvertRGBToJpegBuffer( &m_bufImage, k_nQualityImage, nWidth, nHeight, bufRGB ) &&
		BEncodeThumbnail( &m_bufThumbnail, k_nQualityThumbnail, nWidth, nHeight, bufRGB );
}

// A second call does nothing after a success.
bool CWorkItemThreadedWriteScreenshot::ThreadProcess( CWorkThread * )
{
	if ( !m_bSuccess )
		m_bSuccess = BReplaceCloudFile( m_bufImage, m_strImagePath ) && BReplaceCloudFile( m_bufThumbnail, m_strThumbnailPath );
	return true;
}

bool CWorkItemThreadedEnsureScreenshotImported::ThreadProcess( CWorkThread * )
{
	// Each step runs only if the ones before it did not settle the matter, so files that exist are
	// neither read nor replaced. The game's own thumbnail is preferred to one scaled from the
	// image.
	m_bSuccess = ( BFileExists( m_strImagePath ) || BMakeImage() ) &&
		( BFileExists( m_strThumbnailPath ) || BMakeThumbnailFromExternal() || BMakeThumbnailFromImage() );
	return true;
}

bool CWorkItemThreadedEnsureScreenshotImported::BMakeImage()
{
	CUtlBuffer bufFile, bufRGB, bufJpeg;
	if ( !BLoadPicture( m_strExternalImagePath, bufFile ) )
		return false;
	// A picture that is no JPEG, or whose copy could not be written, goes on to be decoded and
	// encoded anew.
	if ( BGetJpegSize( bufFile, &m_nWidth, &m_nHeight ) && BReplaceCloudFile( bufFile, m_strImagePath ) )
		return true;

	return ConvertImageDataToRGB( BytesOf( bufFile ), bufFile.TellPut(), bufRGB, &m_nWidth, &m_nHeight ) &&
		ConvertRGBToJpegBuffer( &bufJpeg, k_nQualityImage, m_nWidth, m_nHeight, bufRGB ) &&
		BReplaceCloudFile( bufJpeg, m_strImagePath );
}

bool CWorkItemThreadedEnsureScreenshotImported::BMakeThumbnailFromExternal() const
{
	CUtlBuffer bufFile;
	if ( !BLoadPicture( m_strExternalThumbnailPath, bufFile ) )
		return false;
	// A thumbnail that does not fit, or could not be copied, is still used as the source for
	// scaling.
	return ( BFitsAsThumbnail( bufFile ) && BReplaceCloudFile( bufFile, m_strThumbnailPath ) ) ||
		BWriteScaledThumbnail( bufFile, k_nQualityThumbnailOfThumbnail );
}

bool CWorkItemThreadedEnsureScreenshotImported::BMakeThumbnailFromImage() const
{
	CUtlBuffer bufFile;
	return BLoadPicture( m_strImagePath, bufFile ) && BWriteScaledThumbnail( bufFile, k_nQualityThumbnail );
}

// Whether the file is a JPEG of the right width, whose aspect ratio differs from the image's by less than 2.
bool CWorkItemThreadedEnsureScreenshotImported::BFitsAsThumbnail( const CUtlBuffer &bufFile ) const
{
	int32 nWidth, nHeight;
	// The checks of both heights also guard the divisions below. m_nHeight is 0 if the library's
	// image existed, and then the game's thumbnail is scaled, not copied.
	if ( !BGetJpegSize( bufFile, &nWidth, &nHeight ) || nWidth != k_nThumbnailWidth || nHeight <= 0 || m_nHeight <= 0 )
		return false;
	// For an image of 1920x1080 (ratio 1.78), a thumbnail of 200x112 (1.79) fits, but one of
	// 200x50 (4.0) is off by 2.22 and does not.
	return std::fabs( float( double( nWidth ) / nHeight - double( m_nWidth ) / m_nHeight ) ) < 2;
}

bool CWorkItemThreadedEnsureScreenshotImported::BWriteScaledThumbnail( const CUtlBuffer &bufFile, int nQuality ) const
{
	CUtlBuffer bufRGB, bufJpeg;
	int nWidth, nHeight;
	return ConvertImageDataToRGB( BytesOf( bufFile ), bufFile.TellPut(), bufRGB, &nWidth, &nHeight ) &&
		BEncodeThumbnail( &bufJpeg, nQuality, nWidth, nHeight, bufRGB ) && BReplaceCloudFile( bufJpeg, m_strThumbnailPath );
}

bool BGetJpegFileSize( const char *pchPath, int32 *pnWidth, int32 *pnHeight )
{
	CUtlBuffer bufFile;
	return BLoadPicture( pchPath, bufFile ) && BGetJpegSize( bufFile, pnWidth, pnHeight );
}

bool BValidateScreenshotJpeg( CUtlBuffer &bufFile, void *pvScreenshot )
{
	CUtlBuffer bufRGB;
	int nWidth, nHeight, cubConsumed;
	// The size is tested first, so that a file that is too large is not decoded. Exactly
	// 10,485,760 bytes still pass.
	if ( bufFile.TellPut() > k_cubMaxUpload ||
		!ConvertJpegToRGB( BytesOf( bufFile ), bufFile.TellPut(), bufRGB, &nWidth, &nHeight, &cubConsumed ) )
		return false;

	// The size is stored as soon as the picture decodes, so the record may be changed even if the
	// bytes left over make the result false.
	if ( auto *pScreenshot = static_cast< ScreenshotUploadData_t * >( pvScreenshot ) )
	{
		pScreenshot->m_nWidth = nWidth;
		pScreenshot->m_nHeight = nHeight;
	}

	const int cubLeft = bufFile.TellPut() - cubConsumed;
	Assert( cubLeft == 0 || cubLeft == k_cubJpegEndMarker );
	// A JPEG closes with a marker of two bytes, which the decoder may leave unread. Of 5000 bytes,
	// 4998 consumed leave 2 and pass.
	return cubLeft <= k_cubJpegEndMarker;
}
