#pragma once

// The images that the service publishes over HTTP, such as avatars and achievement icons. The engine has one cache.
// A component asks for an image and passes its handle on to a game, which reads the pixels through IClientUtils.
//
//	int iImage = cache.FindAvatarImage( rgubHash, k_EAvatarSizeMedium );
//	if ( !cache.BImageLoadedOrPending( iImage ) )
//		cache.RequestAvatarImage( rgubHash, k_EAvatarSizeMedium, &OnAvatarLoaded, this, friendID.ToUint64() );
//
//  - A handle is valid until the engine shuts down; 0 is no image. Nothing is evicted.
//  - A failed download is not retried before ForgetFailedImages, so a game may ask for an image in every frame.
//  - An owner calls RemoveCallbacksForObject before it is destroyed.
//  - Only JPEG and TGA images can be read. They are kept as files, and decoded at every call of GetImageRGBA.

#include "common/jobs/scheduledfunction.h"
#include "core1/refcount.h"
#include "public/core1/utlmap.h"
#include "public/core1/utlstring.h"

#include <array>

class CHTTPClientRequest;
class CHTTPRequestHandle;

enum ECDNRequestType : int32
{
	k_ECDNRequestTypeCommunity = 0,  // a path on the server of SetCDNServer
	k_ECDNRequestTypeAbsoluteURL = 2,
};

// Any other value counts as small.
enum EAvatarSize : int32
{
	k_EAvatarSizeSmall = 0,   // 32 x 32
	k_EAvatarSizeMedium = 1,  // 64 x 64
	k_EAvatarSizeFull = 2,    // 184 x 184
};

inline constexpr int k_cubAvatarHash = 20;

using PFNCDNFileLoaded = void ( * )( void *pOwner, uint64 ulUserData1, uint64 ulUserData2, int iImage, bool bSuccess );

class CCDNCache
{
public:
	CCDNCache();
	~CCDNCache();

	// These return 0 for an image that nobody has requested. A hash of zeros names the blank avatar, which is read from
	// "graphics/" in the working directory.
	int FindImage( ECDNRequestType eType, const char *pchPath ) const;
	int FindAvatarImage( const uint8 rgubHash[k_cubAvatarHash], EAvatarSize eSize );

	// These start the download unless the image is known, and return its handle. The callback runs when the download ends,
	// or before returning if it has ended already. While a download is under way, further requesters get no callback.
	// For an avatar, ulUserData2 is the size.
	int RequestImage( ECDNRequestType eType, const char *pchPath, PFNCDNFileLoaded pfnCallback, void *pOwner, uint64 ulUserData1,
		uint64 ulUserData2 );
	int RequestAvatarImage(
		const uint8 rgubHash[k_cubAvatarHash], EAvatarSize eSize, PFNCDNFileLoaded pfnCallback, void *pOwner, uint64 ulUserData );
	void RemoveCallbacksForObject( void *pOwner );

	// From now on, a request for an image whose download has failed starts a new one, with a new handle.
	void ForgetFailedImages();

	// True once the image's download has ended, also if it has failed.
	bool BImageLoadedOrPending( int iImage ) const;

	// GetImageSize writes zeros when it fails. GetImageRGBA needs at least width x height x 4 bytes.
	bool GetImageSize( int iImage, uint32 *pnWidth, uint32 *pnHeight );
	bool GetImageRGBA( int iImage, uint8 *pubDest, int cubDest );

	// For the engine. The prefix is empty or ends with a slash. Shutdown frees all images.
	void SetCDNServer( ECDNRequestType eType, const char *pchServerAddress, const char *pchPathPrefix );
	void Shutdown();
	void Validate( CValidator &validator, const char *pchName );

private:
	enum EImageState
	{
		k_EImageStateWaiting,
		k_EImageStateStored,
		k_EImageStateFailed,
	};

	enum EImageFormat
	{
		k_EImageFormatUnreadable,
		k_EImageFormatJPEG,
		k_EImageFormatTGA,
		k_EImageFormatRGBA,  // the blank avatars, which are kept decoded
	};

	struct CDNFileLoadedCallback_t
	{
		void *m_pOwner = NULL;
		uint64 m_ulUserData1 = 0;
		uint64 m_ulUserData2 = 0;
		PFNCDNFileLoaded m_pfnCallback = NULL;
	};

	struct CDNFile_t
	{
		void Validate( CValidator &validator, const char *pchName ) { m_vecData.Validate( validator, pchName ); }

		EImageState m_eState = k_EImageStateWaiting;
		EImageFormat m_eImageFormat = k_EImageFormatUnreadable;
		int m_nWidth = 0;  // both are 0 until they have been read
		int m_nHeight = 0;
		CUtlVector< uint8 > m_vecData;
		CDNFileLoadedCallback_t m_callback;  // of the first requester, while the image is waiting
	};

	struct CDNLookup
	{
		CDNLookup( ECDNRequestType eType, const char *pchPath );
		auto operator<=>( const CDNLookup & ) const = default;

		ECDNRequestType m_requestType;
		std::array< uint8, 16 > m_pathMD5;
	};

	struct PendingWebRequest_t
	{
		CRefPtr< CHTTPRequestHandle > m_pHandle;
		int m_iCDNFile;
	};

	static EImageFormat FormatOfPath( const char *pchPath );

	bool BIsValidImage( int iImage ) const { return iImage > 0 && iImage < m_vecCDNFiles.Count(); }
	int AddImage( ECDNRequestType eType, const char *pchPath );
	void LoadBlankAvatars();
	CRefPtr< CHTTPClientRequest > MakeRequest( ECDNRequestType eType, const char *pchPath ) const;
	void Process();
	void FinishDownload( const PendingWebRequest_t &download );
	void CallBack( int iImage, CDNFileLoadedCallback_t callback ) const;

	CUtlVector< CDNFile_t > m_vecCDNFiles;  // by handle; element 0 is unused
	CUtlMap< CDNLookup, int > m_mapCDNFiles;
	CUtlMap< ECDNRequestType, CUtlString > m_mapCDNServerAddresses;
	CUtlMap< ECDNRequestType, CUtlString > m_mapCDNRequestPath;
	CUtlVector< PendingWebRequest_t > m_vecInFlightHTTPRequests;  // oldest first
	CScheduledFunction< CCDNCache > m_ScheduledProcess{ this, &CCDNCache::Process };
	bool m_bBlankAvatarsLoaded = false;
};
