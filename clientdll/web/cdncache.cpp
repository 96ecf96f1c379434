/*
 * Downloads images, keeps the files in memory and converts them to RGBA on request. RequestImage
 * adds an entry to m_vecCDNFiles, whose index is the handle, and starts a download. Process polls
 * the downloads and gives those that have ended to FinishDownload, which sets the entry's state
 * and runs its callback. m_mapCDNFiles leads from type and path to the handle, so a known image is
 * not fetched again. Images on a configured server need SetCDNServer before they are requested,
 * while the blank avatars come from local files.
 */
#include "clientdll/web/cdncache.h"

#include "clientdll/engine/tavokengine.h"
#include "common/images/jpegloader_common.h"
#include "common/images/tgaloader.h"
#include "common/net/http/http.h"
#include "common/net/http/httpclient.cache.h"
#include "common/net/http/httpclient.h"
#include "core0/pathtools.h"
#include "core1/checksum_md5.h"
#include "core1/fileio.h"
#include "core1/validate.h"
#include "core1/zprofscope.h"

#include <algorithm>

namespace
{
// In microseconds: 1 ms from a request to the first poll, then 20 ms from one poll to the next.
constexpr int64 k_cMicroSecFirstPoll = 1000;
constexpr int64 k_cMicroSecBetweenPolls = 20000;

// When no download is left, a list with a larger capacity than this is freed. It grows when there are many downloads at once,
// as at logon.
constexpr int k_cMaxIdleListCapacity = 4;

// The blank name serves as a key in m_mapCDNFiles. The file behind it is found through m_nSide,
// such as "graphics/avatar_32blank.tga".
struct AvatarSize_t
{
	int m_nSide;
	const char *m_pchBlankName;
	const char *m_pchPathFormat;
};

// By EAvatarSize.
constexpr AvatarSize_t k_rgAvatarSizes[] = {
	{ 32, "blank_avatar_32x32.tga", "images/avatars/%.2s/%s.jpg" },
	{ 64, "blank_avatar_64x64.tga", "images/avatars/%.2s/%s_medium.jpg" },
	{ 184, "blank_avatar_184x184.tga", "images/avatars/%.2s/%s_full.jpg" },
};

const AvatarSize_t &DescribeAvatarSize( EAvatarSize eSize )
{
	// Values outside the enum fall back to small, which keeps the index inside the table.
	return k_rgAvatarSizes[eSize == k_EAvatarSizeMedium || eSize == k_EAvatarSizeFull ? eSize : k_EAvatarSizeSmall];
}

CFormatBuffer< 1024 > AvatarPath( const uint8 rgubHash[k_cubAvatarHash], EAvatarSize eSize )
{
	// Two hex digits for each of the 20 bytes and a terminator, 41 characters.
	char rgchHash[2 * k_cubAvatarHash + 1];
	Q_binarytohex( rgubHash, k_cubAvatarHash, rgchHash, sizeof( rgchHash ) );
	// The hash is passed twice: its first two digits name the folder, the whole of it the file. A
	// medium avatar whose hash starts with ab12 is at "images/avatars/ab/ab12..._medium.jpg".
	return CFormatBuffer< 1024 >( DescribeAvatarSize( eSize ).m_pchPathFormat, rgchHash, rgchHash );
}

// The pixels of a TGA file; none if it does not decode.
struct TGAPixels_t
{
	TGAPixels_t( const uint8 *pubFile, int cubFile )
	{
		uint8 *pubRGBA = NULL;
		// On success the array that LoadTGA allocated passes to m_pubRGBA, which frees it.
		if ( LoadTGA( cubFile, pubFile, &pubRGBA, &m_cubRGBA, &m_nWidth, &m_nHeight ) )
			m_pubRGBA.reset( pubRGBA );
	}

	std::unique_ptr< uint8[] > m_pubRGBA;
	int m_cubRGBA = 0;
	int m_nWidth = 0;
	int m_nHeight = 0;
};

// Copies everything or nothing. In a larger destination, the bytes past the source stay as they
// were.
bool BCopyIfItFits( uint8 *pubDest, int cubDest, const uint8 *pubSource, int cubSource )
{
	if ( cubDest < cubSource )
		return false;
	memcpy( pubDest, pubSource, cubSource );
	return true;
}
}  // namespace

// The MD5 gives the map a key of fixed size for paths of any length. It is taken over the exact
// bytes, so paths that differ in case are different images. The type is part of the key too, so
// one path can stand for two images.
CCDNCache::CDNLookup::CDNLookup( ECDNRequestType eType, const char *pchPath ) : m_requestType( eType )
{
	MD5Context_t context;
	MD5Init( &context );
	MD5Update( &context, reinterpret_cast< const uint8 * >( pchPath ), Q_strlen( pchPath ) );
	MD5Final( m_pathMD5.data(), &context );
}

CCDNCache::CCDNCache()
{
	// Takes up index 0, so that real handles start at 1 and the default that FindImage gets for an
	// unknown path means no image.
	m_vecCDNFiles.AddToTail();
}

CCDNCache::~CCDNCache() = default;

void CCDNCache::SetCDNServer( ECDNRequestType eType, const char *pchServerAddress, const char *pchPathPrefix )
{
	// Both maps are set together, and MakeRequest depends on that. New values affect later
	// requests; images that are already known keep their entries.
	m_mapCDNServerAddresses.InsertOrOverwrite( eType, pchServerAddress );
	m_mapCDNRequestPath.InsertOrOverwrite( eType, pchPathPrefix );
}

void CCDNCache::Shutdown()
{
	// The poll is cancelled before the lists it works on are emptied. Callbacks of unfinished
	// downloads are dropped without being called. Handles start at 1 again afterwards, so an old
	// one could then name a different image.
	m_ScheduledProcess.Cancel();
	m_vecInFlightHTTPRequests.Purge();
	m_mapCDNFiles.Purge();
	m_vecCDNFiles.Purge();
	m_vecCDNFiles.AddToTail();
	m_bBlankAvatarsLoaded = false;
}

int CCDNCache::FindImage( ECDNRequestType eType, const char *pchPath ) const
{
	return m_mapCDNFiles.FindOrDefault( CDNLookup( eType, pchPath ) );
}

int CCDNCache::FindAvatarImage( const uint8 rgubHash[k_cubAvatarHash], EAvatarSize eSize )
{
	// This has to come before the lookup, because it creates the entries of the blank avatars. If
	// a blank file could not be loaded, its lookup gives 0.
	LoadBlankAvatars();
	if ( std::count( rgubHash, rgubHash + k_cubAvatarHash, 0 ) == k_cubAvatarHash )
		return FindImage( k_ECDNRequestTypeCommunity, DescribeAvatarSize( eSize ).m_pchBlankName );
	return FindImage( k_ECDNRequestTypeCommunity, AvatarPath( rgubHash, eSize ) );
}

int CCDNCache::RequestAvatarImage(
	const uint8 rgubHash[k_cubAvatarHash], EAvatarSize eSize, PFNCDNFileLoaded pfnCallback, void *pOwner, uint64 ulUserData )
{
	LoadBlankAvatars();
	return RequestImage( k_ECDNRequestTypeCommunity, AvatarPath( rgubHash, eSize ), pfnCallback, pOwner, ulUserData, eSize );
}

int CCDNCache::RequestImage( ECDNRequestType eType, const char *pchPath, PFNCDNFileLoaded pfnCallback, void *pOwner,
	uint64 ulUserData1, uint64 ulUserData2 )
{
	const CDNFileLoadedCallback_t callback = { pOwner, ulUserData1, ulUserData2, pfnCallback };
	if ( int iImage = FindImage( eType, pchPath ) )
	{
		// A failed image takes this path too: its callback gets bSuccess false, and no new request
		// is sent. For an image that is still waiting, the new callback is dropped.
		if ( BImageLoadedOrPending( iImage ) )
			CallBack( iImage, callback );
		return iImage;
	}

	// The entry is made before the request, so that a request that cannot be built is remembered
	// as failed as well.
	const int iImage = AddImage( eType, pchPath );
	const CRefPtr< CHTTPClientRequest > pRequest = MakeRequest( eType, pchPath );
	if ( !pRequest )
	{
		m_vecCDNFiles[iImage].m_eState = k_EImageStateFailed;
		CallBack( iImage, callback );
		return iImage;
	}

	// The callback is kept with the image and not with the download. An image has room for one.
	m_vecCDNFiles[iImage].m_callback = callback;
	m_vecInFlightHTTPRequests.AddToTail( { AdoptRef( GTavokEngine().GetHTTPClient()->SendRequest( pRequest, false ) ), iImage } );
	m_ScheduledProcess.Schedule( k_cMicroSecFirstPoll );
	return iImage;
}

// Callbacks are stored just for images in flight, so those are the ones to search. The download
// itself goes on, and its image is stored as usual.
void CCDNCache::RemoveCallbacksForObject( void *pOwner )
{
	for ( const PendingWebRequest_t &download : m_vecInFlightHTTPRequests )
	{
		CDNFileLoadedCallback_t &callback = m_vecCDNFiles[download.m_iCDNFile].m_callback;
		if ( callback.m_pOwner == pOwner )
			callback = {};
	}
}

void CCDNCache::ForgetFailedImages()
{
	for ( int i : m_mapCDNFiles.Indices() )
	{
		// The path is forgotten but the entry in m_vecCDNFiles stays. Old handles therefore remain
		// valid and still report failure, while the next request for the path gets a new entry.
		if ( m_vecCDNFiles[m_mapCDNFiles.Element( i )].m_eState == k_EImageStateFailed )
			m_mapCDNFiles.RemoveAt( i );
	}
}

CCDNCache::EImageFormat CCDNCache::FormatOfPath( const char *pchPath )
{
	const char *pchExtension = Q_GetFileExtension( pchPath );
	if ( !pchExtension )
		return k_EImageFormatUnreadable;
	// A search for a substring that ignores case, so extensions such as "JPG" or "jpg?v=2" count
	// as JPEG.
	if ( Q_stristr( pchExtension, "jpg" ) || Q_stristr( pchExtension, "jpeg" ) )
		return k_EImageFormatJPEG;
	return Q_stristr( pchExtension, "tga" ) ? k_EImageFormatTGA : k_EImageFormatUnreadable;
}

int CCDNCache::AddImage( ECDNRequestType eType, const char *pchPath )
{
	// The new entry starts out as waiting. Adding it may move the whole vector, so a reference to
	// an element must not be kept across this call.
	const int iImage = m_vecCDNFiles.AddToTail();
	m_vecCDNFiles[iImage].m_eImageFormat = FormatOfPath( pchPath );
	m_mapCDNFiles.InsertOrOverwrite( CDNLookup( eType, pchPath ), iImage );
	return iImage;
}

void CCDNCache::LoadBlankAvatars()
{
	// The flag is set before the files are read, so a missing file is not looked for again until
	// Shutdown clears it. The other sizes load regardless.
	if ( std::exchange( m_bBlankAvatarsLoaded, true ) )
		return;

	for ( const AvatarSize_t &size : k_rgAvatarSizes )
	{
		CUtlBuffer bufFile;
		if ( !BLoadFileIntoBuffer( CFormatBuffer< 256 >( "graphics/avatar_%dblank.tga", size.m_nSide ), bufFile, false ) )
			continue;
		const TGAPixels_t pixels( static_cast< const uint8 * >( bufFile.Base() ), bufFile.TellPut() );
		if ( !pixels.m_pubRGBA )
			continue;

		const int iImage = AddImage( k_ECDNRequestTypeCommunity, size.m_pchBlankName );
		CDNFile_t &image = m_vecCDNFiles[iImage];
		image.m_eState = k_EImageStateStored;
		// Replaces the TGA format that AddImage derived from the blank name. The data is already
		// decoded, and GetImageRGBA must copy it as it is.
		image.m_eImageFormat = k_EImageFormatRGBA;
		image.m_nWidth = pixels.m_nWidth;
		image.m_nHeight = pixels.m_nHeight;
		image.m_vecData.AddCountToTail( pixels.m_cubRGBA, pixels.m_pubRGBA.get() );
	}
}

// Returns NULL for a kind of image that has no server.
CRefPtr< CHTTPClientRequest > CCDNCache::MakeRequest( ECDNRequestType eType, const char *pchPath ) const
{
	if ( eType == k_ECDNRequestTypeAbsoluteURL )
		return AdoptRef( new CHTTPClientRequest( k_EHTTPMethodGET, pchPath ) );

	const CUtlString *pstrServer = m_mapCDNServerAddresses.FindElement( eType );
	const CUtlString *pstrPrefix = m_mapCDNRequestPath.FindElement( eType );
	AssertAs( pstrServer, "m_mapCDNServerAddresses.HasElement( item.m_requestType )" );
	// SetCDNServer fills both maps, so a missing prefix also tells that there is no server.
	AssertAsOrReturn( pstrPrefix, "m_mapCDNRequestPath.HasElement( item.m_requestType )", nullptr );
	// The prefix "public/" and the path "images/a.jpg" give "/public/images/a.jpg".
	const CUtlStringBuilder strURL( "/%s%s", pstrPrefix->Get(), pchPath );
	return AdoptRef( new CHTTPClientRequest( k_EHTTPMethodGET, pstrServer->Get(), strURL, false ) );
}

void CCDNCache::Process()
{
	ZPROF_SCOPE( "CCDNCache::Process", TavokUI );

	// By index, because a callback may request further images.
	for ( int iDownload = 0; iDownload < m_vecInFlightHTTPRequests.Count(); )
	{
		if ( !m_vecInFlightHTTPRequests[iDownload].m_pHandle->BIsCompleted() )
		{
			iDownload++;
			continue;
		}
		// The download is copied and taken off the list before its callback runs, since a callback
		// that requests an image adds to this list and may move its elements. The index stays,
		// because the next download has moved into the free place.
		const PendingWebRequest_t download = m_vecInFlightHTTPRequests[iDownload];
		m_vecInFlightHTTPRequests.Remove( iDownload );
		FinishDownload( download );
	}

	// This check follows the loop so that it also sees downloads that callbacks have just started.
	if ( !m_vecInFlightHTTPRequests.IsEmpty() )
		m_ScheduledProcess.Schedule( k_cMicroSecBetweenPolls );
	else if ( m_vecInFlightHTTPRequests.NumAllocated() > k_cMaxIdleListCapacity )
		m_vecInFlightHTTPRequests.Purge();
}

void CCDNCache::FinishDownload( const PendingWebRequest_t &download )
{
	const CHTTPClientResponse &response = *download.m_pHandle->AccessResponse();
	const CUtlBuffer &bufBody = response.GetBody();
	// An empty body or a status other than 200 counts as a failure, even if the transfer itself
	// succeeded.
	const bool bSuccess =
		download.m_pHandle->BSucceeded() && response.GetStatusCode() == k_EHTTPStatusCode200OK && bufBody.TellPut() > 0;

	CDNFile_t &image = m_vecCDNFiles[download.m_iCDNFile];
	// The state is set before the check below, because GetImageSize refuses an image that is not
	// stored.
	image.m_eState = bSuccess ? k_EImageStateStored : k_EImageStateFailed;
	if ( bSuccess )
		image.m_vecData.AddCountToTail( bufBody.TellPut(), static_cast< const uint8 * >( bufBody.Base() ) );

	// A hotel's network answers every request with its own page until the user has signed in there. The disk cache may have
	// stored that page.
	uint32 nWidth, nHeight;
	// A page in place of an image has no readable size. Files of other formats cannot be checked
	// this way and are stored as they came.
	if ( bSuccess && image.m_eImageFormat != k_EImageFormatUnreadable && !GetImageSize( download.m_iCDNFile, &nWidth, &nHeight ) )
	{
		image.m_eState = k_EImageStateFailed;
		image.m_vecData.Purge();
		// Without this, a request after ForgetFailedImages could get the same page from the disk
		// cache again.
		download.m_pHandle->AccessClient()->GetRequestCache()->DeleteCachedResponseForRequest( download.m_pHandle );
	}
	// The callback is taken out of the entry before it runs. It may request images and so move
	// m_vecCDNFiles, which is why the image reference is not used after this.
	CallBack( download.m_iCDNFile, std::exchange( image.m_callback, {} ) );
}

void CCDNCache::CallBack( int iImage, CDNFileLoadedCallback_t callback ) const
{
	const bool bSuccess = m_vecCDNFiles[iImage].m_eState == k_EImageStateStored;
	if ( callback.m_pfnCallback )
		callback.m_pfnCallback( callback.m_pOwner, callback.m_ulUserData1, callback.m_ulUserData2, iImage, bSuccess );
}

bool CCDNCache::BImageLoadedOrPending( int iImage ) const
{
	return BIsValidImage( iImage ) && m_vecCDNFiles[iImage].m_eState != k_EImageStateWaiting;
}

bool CCDNCache::GetImageSize( int iImage, uint32 *pnWidth, uint32 *pnHeight )
{
	*pnWidth = *pnHeight = 0;
	if ( !BIsValidImage( iImage ) || m_vecCDNFiles[iImage].m_eState != k_EImageStateStored )
		return false;

	CDNFile_t &image = m_vecCDNFiles[iImage];
	// The size is read from the file at the first call and then kept. If it cannot be read, both
	// stay 0 and the next call tries again.
	if ( image.m_nWidth == 0 && image.m_nHeight == 0 )
	{
		const CUtlVector< uint8 > &vecFile = image.m_vecData;
		int nWidth = 0, nHeight = 0;
		if ( ( image.m_eImageFormat == k_EImageFormatJPEG &&
				 BGetJpegImageSize( vecFile.Base(), vecFile.Count(), &nWidth, &nHeight ) ) ||
			( image.m_eImageFormat == k_EImageFormatTGA &&
				BGetTGAImageSize( vecFile.Count(), vecFile.Base(), &nWidth, &nHeight ) ) )
		{
			image.m_nWidth = nWidth;
			image.m_nHeight = nHeight;
		}
	}
	*pnWidth = image.m_nWidth;
	*pnHeight = image.m_nHeight;
	return image.m_nWidth != 0 && image.m_nHeight != 0;
}

bool CCDNCache::GetImageRGBA( int iImage, uint8 *pubDest, int cubDest )
{
	ZPROF_SCOPE( "CCDNCache::GetImageRGBA", TavokUI );
	if ( !BIsValidImage( iImage ) || cubDest < 1 || m_vecCDNFiles[iImage].m_eState != k_EImageStateStored )
		return false;

	CDNFile_t &image = m_vecCDNFiles[iImage];
	const CUtlVector< uint8 > &vecData = image.m_vecData;
	switch ( image.m_eImageFormat )
	{
	case k_EImageFormatRGBA:
	{
		ZPROF_SCOPE( "CCDNCache Copy", TavokUI );
		return BCopyIfItFits( pubDest, cubDest, vecData.Base(), vecData.Count() );
	}
	case k_EImageFormatJPEG:
	{
		// A buffer that is too small is the game's mistake. The decoder would assert on it.
		uint32 nWidth, nHeight;
		// The size comes from the file's header, before anything is decoded. An image of 184 x 184
		// needs 184 * 184 * 4 = 135424 bytes.
		if ( !GetImageSize( iImage, &nWidth, &nHeight ) || !BPixelsFit( nWidth, nHeight, k_cubPixelRGBA, cubDest ) )
			return false;
		CUtlBuffer bufDest( pubDest, cubDest );
		return ConvertJpegToRGBA( vecData.Base(), vecData.Count(), bufDest, &image.m_nWidth, &image.m_nHeight, NULL );
	}
	case k_EImageFormatTGA:
	{
		// Decoded into a temporary array first, so pubDest is not touched if decoding fails or the
		// pixels do not fit.
		const TGAPixels_t pixels( vecData.Base(), vecData.Count() );
		return pixels.m_pubRGBA && BCopyIfItFits( pubDest, cubDest, pixels.m_pubRGBA.get(), pixels.m_cubRGBA );
	}
	default:
		// An image of another format can be stored and have called back with success, yet it has
		// no pixels to give.
		return false;
	}
}

DEFINE_VALIDATE(
	CCDNCache, m_vecCDNFiles, m_mapCDNFiles, m_mapCDNServerAddresses, m_mapCDNRequestPath, m_vecInFlightHTTPRequests )
