#include "clientdll/web/cdncache.h"

#include "clientdll/engine/tavokengine.h"
#include "tests/fixture/world.h"
#include "tests/support/matchers.h"
#include "tests/support/pictures.h"
#include "tests/support/spewcapture.h"

#include <filesystem>

using testing::ElementsAre;
using testing::IsEmpty;

namespace
{
// Where the media host has the pictures of the beta universe.
const std::string k_strFolder = "/tavokcommunity/beta/";

// A component that asks for images. It notes each callback as "data1 data2 image success".
class CRequester
{
public:
	int Request( const std::string &strPath, ECDNRequestType eType = k_ECDNRequestTypeCommunity )
	{
		int iImage = 0;
		OnEngine( [&] { iImage = GTavokEngine().GetCDNCache().RequestImage( eType, strPath.c_str(), OnLoaded, this, 7, 8 ); } );
		return iImage;
	}

	std::vector< std::string > TakeCalls()
	{
		std::vector< std::string > vecCalls;
		OnEngine( [&] { vecCalls.swap( m_vecCalls ); } );
		return vecCalls;
	}

	static void OnLoaded( void *pOwner, uint64 ulUserData1, uint64 ulUserData2, int iImage, bool bSuccess )
	{
		static_cast< CRequester * >( pOwner )->m_vecCalls.push_back(
			CFormatBuffer< 64 >( "%llu %llu %d %d", ulUserData1, ulUserData2, iImage, bSuccess ).Get() );
	}

private:
	std::vector< std::string > m_vecCalls;
};

class ImageCache : public testing::Test, public CWorld
{
protected:
	static CCDNCache &Cache() { return GTavokEngine().GetCDNCache(); }

	void Serve( const std::string &strPattern, const std::string &strFile, const std::string &strOptions = "" )
	{
		Service( "http " + strPattern + " body=hex:" + CStandIn::Data( strFile ) + ' ' + strOptions );
	}

	static void WaitForImage( int iImage )
	{
		WaitUntil( [&] {
			bool bEnded = false;
			OnEngine( [&] { bEnded = Cache().BImageLoadedOrPending( iImage ); } );
			return bEnded;
		} );
	}

	// As a game reads it. Without pixels if it cannot be read.
	Picture_t Read( int iImage )
	{
		uint32 nWidth = 1, nHeight = 1;
		const bool bSized = m_client.Utils().GetImageSize( iImage, &nWidth, &nHeight );
		std::string strPixels( nWidth * nHeight * 4, '\0' );
		EXPECT_FALSE( m_client.Utils().GetImageRGBA(
			iImage, std::string( 1 << 18, '\0' ).data(), bSized ? strPixels.size() - 1 : 1 << 18 ) );
		EXPECT_EQ( m_client.Utils().GetImageRGBA( iImage, strPixels.data(), strPixels.size() ), bSized );
		return { int( nWidth ), int( nHeight ), strPixels };
	}

	CClient m_client = CClient::Local();
	CRequester m_requester;
};
}  // namespace

TEST_F( ImageCache, AvatarsComeByHashAndSizeAsRGBA )
{
	const std::string strJpeg = OutputOf( "cjpeg", TestPicture( 64, 64, 3 ).ToNetpbm() );
	Serve( k_strFolder + "images/avatars/*", strJpeg );
	const uint8 rgubHash[k_cubAvatarHash] = { 0xAB, 1 };
	for ( EAvatarSize eSize : { k_EAvatarSizeSmall, k_EAvatarSizeMedium, k_EAvatarSizeFull } )
	{
		int iImage = 0;
		OnEngine( [&] {
			EXPECT_EQ( Cache().FindAvatarImage( rgubHash, eSize ), 0 );
			iImage = Cache().RequestAvatarImage( rgubHash, eSize, CRequester::OnLoaded, &m_requester, 5 );
			EXPECT_EQ( Cache().FindAvatarImage( rgubHash, eSize ), iImage );
		} );
		WaitForImage( iImage );
		EXPECT_EQ( Read( iImage ), PictureFromCommand( "djpeg", strJpeg ).WithChannels( 4 ) );
	}

	EXPECT_THAT( m_requester.TakeCalls(), ElementsAre( "5 0 1 1", "5 1 2 1", "5 2 3 1" ) );
	const std::string strStem = k_strFolder + "images/avatars/ab/ab01" + std::string( 36, '0' );
	EXPECT_EQ( Service( "http-paths *" ), strStem + ".jpg " + strStem + "_medium.jpg " + strStem + "_full.jpg" );
}

TEST_F( ImageCache, AHashOfZerosIsTheBlankAvatarFromDisk )
{
	std::filesystem::copy( BuiltPath( "graphics" ), HomePath( "graphics" ) );
	const uint8 rgubZeros[k_cubAvatarHash] = {};
	for ( auto [eSize, strSide] :
		{ std::pair( k_EAvatarSizeSmall, "32" ), { k_EAvatarSizeMedium, "64" }, { k_EAvatarSizeFull, "184" } } )
	{
		int iImage = 0;
		OnEngine( [&, eSize = eSize] { iImage = Cache().FindAvatarImage( rgubZeros, eSize ); } );
		const std::string strFile = ReadWholeFile( HomePath( std::string( "graphics/avatar_" ) + strSide + "blank.tga" ) );
		EXPECT_EQ( Read( iImage ), PictureFromCommand( "tgatoppm", strFile ).WithChannels( 4 ) );
		EXPECT_EQ( Read( iImage ).m_nWidth, atoi( strSide ) );
	}
	EXPECT_EQ( Service( "http-count *" ), "0" );
}

TEST_F( ImageCache, OnlyJPEGAndTGAThatArrivedWholeCanBeRead )
{
	const Picture_t picture = TestPicture( 9, 5, 3 );
	const std::string strTGA = OutputOf( "ppmtotga -rgb", picture.ToNetpbm() );
	const struct
	{
		const char *m_pchPath;
		std::string m_strFile;
		const char *m_pchOptions;
		bool m_bStored;
		Picture_t m_picture;
	} rgCases[] = {
		{ "a.TGA", strTGA, "", true, picture.WithChannels( 4 ) },
		{ "b.png", OutputOf( "pnmtopng", picture.ToNetpbm() ), "", true, {} },
		{ "c.tga/none", strTGA, "", true, {} },
		{ "d.jpeg", "no picture", "", false, {} },
		{ "e.tga", strTGA, "status=404", false, {} },
		{ "f.tga", "", "", false, {} },
	};

	for ( const auto &test : rgCases )
	{
		SCOPED_TRACE( test.m_pchPath );
		Serve( k_strFolder + test.m_pchPath, test.m_strFile, test.m_pchOptions );
		const int iImage = m_requester.Request( test.m_pchPath );
		WaitForImage( iImage );
		EXPECT_EQ( Read( iImage ), test.m_picture );

		// A later requester is told at once, and nothing is fetched again.
		EXPECT_EQ( m_requester.Request( test.m_pchPath ), iImage );
		const std::string strCall = "7 8 " + std::to_string( iImage ) + ( test.m_bStored ? " 1" : " 0" );
		EXPECT_THAT( m_requester.TakeCalls(), ElementsAre( strCall, strCall ) );
	}
	EXPECT_EQ( Service( "http-count *" ), "6" );

	for ( int iInvalid : { -1, 0, 7 } )
		EXPECT_EQ( Read( iInvalid ), Picture_t() );
}

TEST_F( ImageCache, TheLogonPageOfAHotelsNetworkIsNotKeptAsAPicture )
{
	// The disk cache takes a page of this age for fresh.
	const std::string strPath = k_strFolder + "a.jpg";
	Serve( strPath, "<html>Please log on</html>", R"(header="Last-Modified: Wed, 01 Jan 2020 00:00:00 GMT")" );
	WaitForImage( m_requester.Request( "a.jpg" ) );
	EXPECT_THAT( m_requester.TakeCalls(), ElementsAre( "7 8 1 0" ) );

	const std::string strJpeg = OutputOf( "cjpeg", TestPicture( 8, 8, 3 ).ToNetpbm() );
	Serve( strPath, strJpeg );
	OnEngine( [] { Cache().ForgetFailedImages(); } );
	const int iImage = m_requester.Request( "a.jpg" );
	WaitForImage( iImage );
	EXPECT_EQ( Read( iImage ), PictureFromCommand( "djpeg", strJpeg ).WithChannels( 4 ) );
}

TEST_F( ImageCache, OnlyTheFirstRequesterOfAWaitingImageIsCalledAndOnlyIfItIsStillThere )
{
	Serve( "*", "bytes", "hold=1" );
	CRequester second, leaving;
	const int iShared = m_requester.Request( "shared.png" );
	const int iOrphan = leaving.Request( "http://" + Service( "address main" ) + "/orphan.png", k_ECDNRequestTypeAbsoluteURL );
	EXPECT_EQ( second.Request( "shared.png" ), iShared );
	OnEngine( [&] { Cache().RemoveCallbacksForObject( &leaving ); } );
	WaitForService( "http-count *", "2" );
	EXPECT_EQ( Read( iShared ), Picture_t() );

	Service( "http-release" );
	WaitForImage( iShared );
	WaitForImage( iOrphan );
	EXPECT_THAT( m_requester.TakeCalls(), ElementsAre( "7 8 1 1" ) );
	EXPECT_THAT( second.TakeCalls(), IsEmpty() );
	EXPECT_THAT( leaving.TakeCalls(), IsEmpty() );
}

TEST_F( ImageCache, ACallbackMayRequestManyMoreImages )
{
	Serve( "*", "bytes" );
	OnEngine( [&] {
		auto RequestMore = []( void *pOwner, uint64, uint64, int, bool ) {
			for ( int i = 0; i < 50; i++ )
				static_cast< CRequester * >( pOwner )->Request( std::to_string( i ) );
		};
		Cache().RequestImage( k_ECDNRequestTypeCommunity, "first", RequestMore, &m_requester, 0, 0 );
	} );
	for ( int iImage = 1; iImage <= 51; iImage++ )
		WaitForImage( iImage );
	EXPECT_EQ( m_requester.TakeCalls().size(), 50u );
}

TEST_F( ImageCache, AKindWithoutAServerFailsAtOnce )
{
	CSpewCapture spew;
	m_requester.Request( "icon.jpg", ECDNRequestType( 1 ) );
	EXPECT_THAT( spew.Take(), testing::HasSubstr( "m_mapCDNServerAddresses.HasElement( item.m_requestType )" ) );
	EXPECT_THAT( m_requester.TakeCalls(), ElementsAre( "7 8 1 0" ) );
}
