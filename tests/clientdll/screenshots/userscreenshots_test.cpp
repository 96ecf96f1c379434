#include "clientdll/screenshots/userscreenshots.h"

#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "interfaces/iclientremotestorage.h"
#include "public/callbacks/billing.h"
#include "public/callbacks/cloud.h"
#include "tests/fixture/world.h"
#include "tests/support/files.h"
#include "tests/support/hexbytes.h"
#include "tests/support/matchers.h"
#include "tests/support/pictures.h"
#include "tests/support/spewcapture.h"
#include "tests/support/trialsize.h"

#include <filesystem>
#include <random>
#include <thread>

namespace fs = std::filesystem;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

namespace
{
constexpr AppId_t k_nLibraryApp = 900004;
constexpr CGameID k_gameID( 10 );
constexpr CGameID k_gameIDOfCaller;
constexpr CGameID k_gameIDShortcut( 0, k_EGameIDTypeShortcut, 0x80000001 );

using Counts_t = std::pair< int, int >;  // of a batch: all its screenshots, and those that succeeded
using Size_t = std::pair< int, int >;

// A path in the library's folder; 1001 is the first account.
std::string LibraryPath( const std::string &strName, int nAccount = 1001 )
{
	return BasePath( "userdata/" + std::to_string( nAccount ) + "/900004/" + strName );
}

// Smooth slopes, which JPEG keeps well. They differ from run to run.
Picture_t Scene( int nWidth, int nHeight )
{
	const int nShift = std::random_device()() % 56;
	Picture_t picture{ nWidth, nHeight, {} };
	for ( int y = 0; y < nHeight; y++ )
	{
		for ( int x = 0; x < nWidth; x++ )
			picture.m_strPixels.append( { char( x * 200 / nWidth + nShift ), char( y * 255 / nHeight ), char( 255 - nShift ) } );
	}
	return picture;
}

std::string AsJpeg( const Picture_t &picture )
{
	return OutputOf( "cjpeg", picture.ToNetpbm() );
}

Picture_t Decoded( const std::string &strPath )
{
	return PictureFromCommand( "djpeg", ReadWholeFile( strPath ) );
}

Size_t SizeOfJpeg( const std::string &strPath )
{
	const Picture_t picture = Decoded( strPath );
	return { picture.m_nWidth, picture.m_nHeight };
}

struct Listed_t
{
	ScreenshotHandle m_hScreenshot = 0;
	uint32 m_nWidth = 0, m_nHeight = 0, m_nPermissions = 0;
	RTime32 m_rtimeCreated = 0;
	uint64 m_hUploaded = 0;
	char m_rgchCaption[1024] = {};
	bool m_bSpoiler = false;
};

// A user interface that is logged on, and the game 10.
class CPhotographer
{
public:
	CPhotographer() { LogOn( "alice" ); }

	IClientScreenshots &UI() const { return m_ui.Get( &IClientEngine::GetIClientScreenshots ); }
	IClientScreenshots &Game() const { return m_game.Get( &IClientEngine::GetIClientScreenshots ); }
	IClientRemoteStorage &Storage() const { return m_ui.Get( &IClientEngine::GetIClientRemoteStorage ); }

	void LogOn( const std::string &strAccount )
	{
		m_ui.TakeCallbackIDs();
		m_ui.LogOn( strAccount );
		m_ui.WaitFor< LicensesUpdated_t >();
		Storage().LoadLocalFileInfoCache( k_nLibraryApp );
		WaitUntil( [&] { return !Storage().IsAppSyncInProgress( 0 ); }, "the library's cloud cache" );
	}

	ScreenshotHandle BeginWrite( const Picture_t &picture = Scene( 64, 48 ), CGameID gameID = k_gameIDOfCaller ) const
	{
		return Game().WriteScreenshot(
			gameID, picture.m_strPixels.data(), picture.m_strPixels.size(), picture.m_nWidth, picture.m_nHeight );
	}

	// These two wait until the game is told the expected result.
	ScreenshotHandle Write( const Picture_t &picture = Scene( 64, 48 ), EResult eExpected = k_EResultOK )
	{
		return Saved( BeginWrite( picture ), eExpected );
	}

	ScreenshotHandle Add( const std::string &strImage, const std::string &strThumbnail = "", EResult eExpected = k_EResultOK )
	{
		const std::string strImagePath = HomePath( "image" + std::to_string( ++m_cAdded ) );
		WriteWholeFile( strImagePath, strImage );
		if ( !strThumbnail.empty() )
			WriteWholeFile( strImagePath + "t", strThumbnail );
		return Saved(
			Game().AddScreenshotToLibrary( k_gameIDOfCaller, strImagePath.c_str(), ( strImagePath + "t" ).c_str(), 100, 10 ),
			eExpected );
	}

	Listed_t Listed( int i, CGameID gameID = k_gameID ) const
	{
		Listed_t l;
		UI().GetLocalScreenshotCount( gameID );
		EXPECT_TRUE( UI().GetLocalScreenshot( gameID, i, &l.m_hScreenshot, &l.m_nWidth, &l.m_nHeight, &l.m_rtimeCreated,
			&l.m_nPermissions, &l.m_hUploaded, l.m_rgchCaption, sizeof( l.m_rgchCaption ), &l.m_bSpoiler ) );
		return l;
	}

	int Count() const { return UI().GetLocalScreenshotCount( k_gameID ); }

	std::string Path( ScreenshotHandle hScreenshot, bool bThumbnail = false ) const
	{
		char rgchPath[1024];
		EXPECT_TRUE( UI().ResolvePath( k_gameID, hScreenshot, bThumbnail, rgchPath, sizeof( rgchPath ) ) );
		return rgchPath;
	}

	std::string Location( ScreenshotHandle hScreenshot ) const
	{
		char rgchLocation[512];
		EXPECT_TRUE( Game().GetLocation( k_gameIDOfCaller, hScreenshot, rgchLocation, sizeof( rgchLocation ) ) );
		return rgchLocation;
	}

	IClientScreenshots &Batch( std::initializer_list< ScreenshotHandle > handles, CGameID gameID = k_gameID ) const
	{
		UI().StartBatch( gameID );
		for ( ScreenshotHandle hScreenshot : handles )
			EXPECT_TRUE( UI().AddToBatch( hScreenshot ) );
		return UI();
	}

	Counts_t Result( TavokAPICall_t hCall )
	{
		const auto result = m_ui.WaitForResult< ScreenshotBatchResult_t >( hCall );
		return { result.m_cTotal, result.m_cSucceeded };
	}

	Counts_t Upload( std::initializer_list< ScreenshotHandle > handles ) { return Result( Batch( handles ).UploadBatch( 8 ) ); }

	CClient m_ui = CClient::Global();
	CClient m_game = m_ui.NewPipe( k_gameID.AppID() );

private:
	ScreenshotHandle Saved( ScreenshotHandle hScreenshot, EResult eExpected )
	{
		const auto saved = m_game.WaitFor< ScreenshotSaved_t >();
		EXPECT_EQ( saved.m_hScreenshot, hScreenshot );
		EXPECT_EQ( saved.m_eResult, eExpected );
		return hScreenshot;
	}

	int m_cAdded = 0;
};

class Screenshots : public testing::Test, public CWorld
{
protected:
	Screenshots()
	{
		for ( const char *pchCommand : { "app 10", "app 900004 ufs={ quota=100000000 maxnumfiles=100 }",
				  "package 10 apps={ 10 900004 }", "account alice", "licence alice 10", "account bob", "licence bob 10" } )
			Service( pchCommand );
	}

	void TearDown() override { EXPECT_EQ( Service( "get violations" ), "0" ); }

	std::string OnService( uint64 hUploaded, const std::string &strWhat )
	{
		return Service( "screenshot " + std::to_string( hUploaded ) + " " + strWhat );
	}

	std::string InCloud() { return Service( "cloud-list alice 900004" ); }
};
}  // namespace

TEST_F( Screenshots, AGameInAnotherProcessWritesAnImageAndAThumbnail )
{
	CPhotographer alice;
	const Picture_t scene = Scene( 1920, 1080 );
	WriteWholeFile( HomePath( "pixels" ), scene.m_strPixels );
	RunHostProcess( [] {
		CClient game = CClient::Attach( 10 );
		const std::string strPixels = ReadWholeFile( HomePath( "pixels" ) );
		IClientScreenshots &library = game.Get( &IClientEngine::GetIClientScreenshots );
		EXPECT_EQ( library.WriteScreenshot( k_gameIDOfCaller, strPixels.data(), strPixels.size(), 1920, 1080 ), 1u );
		EXPECT_EQ( game.WaitFor< ScreenshotSaved_t >().m_eResult, k_EResultOK );
		EXPECT_FALSE( game.BHasCallback( ScreenshotAdded_t::k_iCallback ) );
	} );

	const auto added = alice.m_ui.WaitFor< ScreenshotAdded_t >();
	EXPECT_EQ( added.m_gameID, k_gameID );
	EXPECT_EQ( Size_t( added.m_nWidth, added.m_nHeight ), Size_t( 1920, 1080 ) );
	EXPECT_FALSE( alice.m_ui.BHasCallback( ScreenshotSaved_t::k_iCallback ) );

	const std::string strImage = alice.Path( 1 ), strThumbnail = alice.Path( 1, true );
	EXPECT_THAT( strImage, testing::MatchesRegex( ".*/userdata/1001/900004/remote/10/screenshots/20..-..-.._00001.jpg" ) );
	EXPECT_EQ( SizeOfJpeg( strThumbnail ), Size_t( 200, 112 ) );
	EXPECT_EQ( alice.UI().GetSizeOnDisk( k_gameID, 1 ), fs::file_size( strImage ) + fs::file_size( strThumbnail ) );
	auto BClose = []( uint8 a, uint8 b ) { return abs( a - b ) <= 6; };
	EXPECT_TRUE( std::ranges::equal( Decoded( strImage ).m_strPixels, scene.m_strPixels, BClose ) );
}

TEST_F( Screenshots, BadArgumentsAreRefusedWithoutUsingAName )
{
	CPhotographer alice;
	const char rgchPixels[12] = {};
	for ( auto [cub, nWidth, nHeight] :
		{ std::tuple( 11, 2, 2 ), { 0, 2, 2 }, { 12, 0, 2 }, { 12, -2, -2 }, { 12, 65536, 65536 } } )
		EXPECT_EQ( alice.Game().WriteScreenshot( k_gameID, rgchPixels, cub, nWidth, nHeight ), 0u );
	for ( const char *pchImage : { (const char *)NULL, "", "/no/such/file" } )
		EXPECT_EQ( alice.Game().AddScreenshotToLibrary( k_gameID, pchImage, NULL, 1, 1 ), 0u );
	EXPECT_FALSE( alice.Game().SetLocation( k_gameID, 1, "nowhere" ) );
	EXPECT_EQ( alice.UI().GetNumGamesWithLocalScreenshots(), 0u );

	const ScreenshotHandle hShot = alice.Write();
	EXPECT_THAT( alice.Path( hShot ), EndsWith( "_00001.jpg" ) );
	EXPECT_THAT( alice.Path( 0, true ), EndsWith( "/10/screenshots/thumbnails/" ) );
	EXPECT_TRUE( alice.Game().GetLocation( k_gameID, hShot, NULL, 0 ) );
	EXPECT_FALSE( alice.UI().SetLocalScreenshotCaption( CGameID( 20 ), hShot, "of another game" ) );
}

TEST_F( Screenshots, MisuseIsReportedOnlyUnderAPIDebugging )
{
	CPhotographer alice;
	const ScreenshotHandle hShot = alice.Write();
	const std::string strLong( 256, 'l' );
	for ( int i = 0; i < 32; i++ )
		alice.Game().TagUser( k_gameID, hShot, CTavokID( uint64( 1 ) ) );

	for ( bool bDebugging : { false, true } )
	{
		CSpewCapture spew;
		alice.m_game.Utils().SetAPIDebuggingActive( bDebugging, false );
		alice.Game().AddScreenshotToLibrary( k_gameID, "/no/such/file", NULL, 1, 1 );
		alice.Game().TagUser( k_gameID, hShot, CTavokID( uint64( 77 ) ) );
		alice.Game().SetLocation( k_gameID, hShot, strLong.c_str() );
		EXPECT_EQ( alice.Location( hShot ), strLong );

		const std::string strSpew = spew.Take();
		for ( const char *pchWarning :
			{ "does not exist at location /no/such/file", "user 77 will not be tagged", "max length is 255" } )
			EXPECT_EQ( strSpew.find( pchWarning ) != std::string::npos, bDebugging ) << pchWarning;
	}
}

TEST_F( Screenshots, ATriggerReachesAllPipesAndARequestOnlyTheGame )
{
	CPhotographer alice;
	alice.Game().TriggerScreenshot( k_gameIDOfCaller );
	alice.UI().RequestScreenshotFromGame( 10 );
	EXPECT_EQ( alice.m_ui.WaitFor< ScreenshotTriggered_t >().m_gameID, k_gameID );
	alice.m_game.WaitFor< ScreenshotTriggered_t >();
	alice.m_game.WaitFor< GameScreenshotRequest_t >();
	EXPECT_FALSE( alice.m_ui.BHasCallback( GameScreenshotRequest_t::k_iCallback ) );
}

TEST_F( Screenshots, EverythingSurvivesAQuitRightAfterTheLastCall )
{
	static constexpr char k_szText[] = "5\" gun \\ \"Grüße\"\nsecond line";
	RunHostProcess( [] {
		CPhotographer alice;
		const ScreenshotHandle hFirst = alice.Write();
		alice.UI().SetLocalScreenshotCaption( k_gameID, hFirst, k_szText );
		alice.UI().SetLocalScreenshotPrivacy( k_gameID, hFirst, 4 );
		alice.UI().SetLocalScreenshotSpoiler( k_gameID, hFirst, true );
		alice.UI().SetShortcutDisplayName( k_gameIDShortcut, k_szText );
		alice.UI().SetShortcutDisplayName( k_gameID, "a plain app has none" );
		alice.Game().SetLocation( k_gameIDOfCaller, hFirst, "+5" );
		for ( int i = 0; i < 33; i++ )
			EXPECT_TRUE( alice.Game().TagUser( k_gameIDOfCaller, hFirst, CTavokID( uint64( 100 + i ) ) ) );

		// No frame passes between these calls and the user's end, so their jobs are deleted while they wait.
		OnEngine( [&] {
			CUser &user = *GTavokEngine().FindUser( alice.m_ui.GetUser() )->GetCUser();
			const Picture_t scene = Scene( 64, 48 );
			for ( int i = 0; i < 2; i++ )
			{
				CUserScreenshots &library = user.GetScreenshots();
				library.SetLocation(
					k_gameID, library.WriteScreenshot( k_gameID, scene.m_strPixels.data(), 64 * 48 * 3, 64, 48 ), k_szText );
			}
			user.KillDependentJobs();
		} );
	} );

	CPhotographer alice;
	ASSERT_EQ( alice.Count(), 3 );
	const Listed_t first = alice.Listed( 0 ), last = alice.Listed( 2 );
	EXPECT_STREQ( first.m_rgchCaption, k_szText );
	EXPECT_TRUE( first.m_bSpoiler && first.m_nPermissions == 4 && first.m_hUploaded == k_hUploadedScreenshotInvalid );
	EXPECT_EQ( alice.UI().GetTaggedUserCount( k_gameID, first.m_hScreenshot ), 32u );
	EXPECT_EQ( alice.UI().GetTaggedUser( k_gameID, first.m_hScreenshot, 31 ).ToUint64(), 131u );
	EXPECT_EQ( alice.UI().GetTaggedUser( k_gameID, first.m_hScreenshot, 32 ).ToUint64(), 0u );
	EXPECT_STREQ( alice.UI().GetShortcutDisplayName( k_gameIDShortcut ), k_szText );
	EXPECT_STREQ( alice.UI().GetShortcutDisplayName( k_gameID ), "" );
	EXPECT_EQ( alice.Location( first.m_hScreenshot ), "+5" );
	EXPECT_EQ( alice.Location( last.m_hScreenshot ), k_szText );
	EXPECT_EQ( SizeOfJpeg( alice.Path( last.m_hScreenshot ) ), Size_t( 64, 48 ) );
}

TEST_F( Screenshots, ANameIsNotReusedWhileARecordOrAFileHasIt )
{
	RunHostProcess( [] {
		CPhotographer alice;
		const ScreenshotHandle hRecordOnly = alice.Write(), hThumbnailOnly = alice.Write();
		fs::remove( alice.Path( hRecordOnly ) );
		fs::remove( alice.Path( hRecordOnly, true ) );
		alice.Result( alice.Batch( { hThumbnailOnly } ).DeleteBatch( false ) );
		WriteWholeFile( alice.Path( hThumbnailOnly, true ), "left over" );
	} );

	CPhotographer alice;
	const std::string strOld = alice.Path( alice.Listed( 0 ).m_hScreenshot ), strNew = alice.Path( alice.Write() );
	auto DateOf = []( const std::string &strPath ) { return strPath.substr( 0, strPath.rfind( '_' ) ); };
	EXPECT_THAT( strNew, EndsWith( DateOf( strNew ) == DateOf( strOld ) ? "_00003.jpg" : "_00001.jpg" ) );

	alice.m_ui.LogOff();
	Advance( 25 * 3600 );
	EXPECT_THAT( alice.Path( alice.Write() ), EndsWith( "_00001.jpg" ) );
}

TEST_F( Screenshots, AnUnreadableIndexIsSetAsideBeforeTheFirstSave )
{
	const std::string strCut = "screenshots { 10 { 0 { gameid 10 caption precious";
	WriteWholeFile( LibraryPath( "screenshots.vdf" ), strCut );
	CSpewCapture spew;
	CPhotographer alice;
	EXPECT_EQ( alice.Count(), 0 );
	for ( const char *pchCaption : { "first", "second" } )
		alice.UI().SetLocalScreenshotCaption( k_gameID, alice.Write(), pchCaption );
	EXPECT_EQ( ReadWholeFile( LibraryPath( "screenshots.vdf.bad" ) ), strCut );
	EXPECT_THAT( ReadWholeFile( LibraryPath( "screenshots.vdf" ) ), HasSubstr( "second" ) );
}

TEST_F( Screenshots, AFullDiskKeepsTheIndexAndLeavesNoCutPicture )
{
	CSmallDisk disk;
	fs::create_directories( BasePath( "userdata/1001" ) );
	fs::create_directory_symlink( disk.Path(), BasePath( "userdata/1001/900004" ) );
	CPhotographer alice;
	const ScreenshotHandle hGood = alice.Write();
	alice.UI().SetLocalScreenshotCaption( k_gameID, hGood, "before" );

	const Picture_t noise{ 400, 400, RandomBytes( 400 * 400 * 3 ) };
	EXPECT_FALSE( fs::exists( alice.Path( alice.Write( noise, k_EResultIOFailure ) ) ) );
	EXPECT_EQ( alice.Count(), 1 );
	alice.Add( AsJpeg( noise ), "", k_EResultFail );
	EXPECT_EQ( std::ranges::distance( fs::directory_iterator( alice.Path( 0 ) ) ), 2 ) << "one image, and the thumbnails";

	disk.Fill();
	alice.UI().SetLocalScreenshotCaption( k_gameID, hGood, "after" );
	EXPECT_THAT( ReadWholeFile( LibraryPath( "screenshots.vdf" ) ), HasSubstr( "\"before\"" ) );
}

// TAVOK_SCREENSHOT_KILLS=100 is the full size.
TEST_F( Screenshots, KillsLeaveAWholeIndexAndWholePictures )
{
	for ( int i = FromEnvironment( "TAVOK_SCREENSHOT_KILLS", 3 ); i > 0; i-- )
	{
		CHostProcess client( [] {
			CPhotographer alice;
			const Picture_t picture = TestPicture( 640, 480, 3 );
			const std::string strJpeg = AsJpeg( picture ), strSource = HomePath( "source.jpg" ), strCaption( 3000, 'c' );
			WriteWholeFile( strSource, strJpeg );
			alice.UI().SetLocalScreenshotCaption( k_gameID, alice.Write(), "first" );
			for ( TellParent( "busy" );; )
			{
				alice.Game().AddScreenshotToLibrary( k_gameID, strSource.c_str(), NULL, 640, 480 );
				alice.UI().SetLocalScreenshotCaption( k_gameID, alice.BeginWrite( picture ), strCaption.c_str() );
			}
		} );
		client.Hear();
		std::this_thread::sleep_for( std::chrono::microseconds( std::random_device()() % 60'000 ) );  // picks the moment
		client.Kill();
	}

	for ( const fs::path &path : fs::recursive_directory_iterator( LibraryPath( "remote" ) ) )
		EXPECT_TRUE( path.extension() != ".jpg" || ReadWholeFile( path ).ends_with( "\xFF\xD9" ) ) << path;
	CPhotographer alice;
	EXPECT_STREQ( alice.Listed( 0 ).m_rgchCaption, "first" );
	EXPECT_FALSE( fs::exists( LibraryPath( "screenshots.vdf.bad" ) ) );
}

TEST_F( Screenshots, AnImportCopiesWhatFitsAndConvertsTheRest )
{
	CPhotographer alice;
	const std::string strJpeg = AsJpeg( Scene( 400, 200 ) );
	const std::tuple< Size_t, bool, Size_t > rgThumbnails[] = { { { 200, 100 }, true, { 200, 100 } },
		{ { 200, 51 }, true, { 200, 51 } }, { { 200, 50 }, false, { 200, 50 } }, { { 201, 201 }, false, { 200, 200 } } };
	for ( auto [given, bCopied, stored] : rgThumbnails )
	{
		const std::string strThumbnail = AsJpeg( Scene( given.first, given.second ) );
		const ScreenshotHandle hShot = alice.Add( strJpeg, strThumbnail );
		EXPECT_TRUE( ReadWholeFile( alice.Path( hShot ) ) == strJpeg );
		EXPECT_EQ( ReadWholeFile( alice.Path( hShot, true ) ) == strThumbnail, bCopied ) << given.second;
		EXPECT_EQ( SizeOfJpeg( alice.Path( hShot, true ) ), stored );
	}
	EXPECT_EQ( alice.Listed( 0 ).m_nWidth, 400u ) << "the measured size replaces the game's";

	const Picture_t transparent{ 40, 20, std::string( 40 * 20 * 4, '\0' ) };
	const ScreenshotHandle hPNG = alice.Add( OutputOf( "pamtopng", transparent.ToNetpbm() ), "not a picture" );
	EXPECT_EQ( Decoded( alice.Path( hPNG ) ), ( Picture_t{ 40, 20, std::string( 40 * 20 * 3, '\xFF' ) } ) );
	EXPECT_EQ( SizeOfJpeg( alice.Path( hPNG, true ) ), Size_t( 200, 100 ) );
}

TEST_F( Screenshots, AFailedImportIsReportedAndAnUploadTriesItAgain )
{
	CPhotographer alice;
	const ScreenshotHandle hShot = alice.Add( std::string( 1000, '?' ), "", k_EResultFail );
	EXPECT_EQ( alice.m_ui.WaitFor< ScreenshotAdded_t >().m_hScreenshot, hShot );
	const std::string strSource = alice.Path( hShot );
	EXPECT_EQ( strSource, HomePath( "image1" ) );
	EXPECT_EQ( alice.UI().GetSizeInCloud( k_gameID, hShot ), 150u ) << "an estimate for 100 x 10 pixels";
	EXPECT_EQ( alice.Upload( { hShot } ), Counts_t( 1, 0 ) );

	WriteWholeFile( strSource, AsJpeg( Scene( 64, 48 ) ) );
	EXPECT_EQ( alice.Upload( { hShot } ), Counts_t( 1, 1 ) );
	EXPECT_EQ( alice.m_ui.WaitFor< ScreenshotUploaded_t >().m_nWidth, 64 );
	EXPECT_EQ( alice.Result( alice.UI().DeleteBatch( true ) ), Counts_t( 1, 1 ) );
	EXPECT_FALSE( fs::exists( strSource ) );
}

TEST_F( Screenshots, ABatchUploadsFilesAndMetadataAndPassesOverAnOversizedImage )
{
	CPhotographer alice;
	const ScreenshotHandle hFirst = alice.Write( TestPicture( 640, 480, 3 ) ), hHuge = alice.Write();
	WriteWholeFile( alice.Path( hHuge ), ReadWholeFile( alice.Path( hHuge ) ) + std::string( 12'000'000, '\0' ) );
	const std::string strCaption( 600, 'c' );
	alice.UI().SetLocalScreenshotCaption( k_gameID, hFirst, strCaption.c_str() );
	alice.UI().SetLocalScreenshotSpoiler( k_gameID, hFirst, true );
	alice.Game().SetLocation( k_gameIDOfCaller, hFirst, "harbour" );
	alice.Game().TagUser( k_gameIDOfCaller, hFirst, CTavokID( uint64( 77 ) ) );

	CSpewCapture spew;
	EXPECT_EQ( alice.Upload( { hFirst, hHuge, alice.BeginWrite() } ), Counts_t( 3, 2 ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "for upload (3)" ) );

	const auto vecUploaded = alice.m_ui.TakeAll< ScreenshotUploaded_t >();
	ASSERT_EQ( vecUploaded.size(), 2u );
	const uint64 hUploaded = vecUploaded[0].m_hUploadedScreenshot;
	EXPECT_EQ( vecUploaded[0].m_rgchCaption, strCaption.substr( 0, 560 ) );
	EXPECT_EQ( alice.Listed( 0 ).m_hUploaded, hUploaded );
	EXPECT_THAT( ReadWholeFile( LibraryPath( "screenshots.vdf" ) ), HasSubstr( std::to_string( hUploaded ) ) );
	EXPECT_TRUE( HexBytes( OnService( hUploaded, "image" ) ) == ReadWholeFile( alice.Path( hFirst ) ) );
	EXPECT_TRUE( HexBytes( OnService( hUploaded, "thumbnail" ) ) == ReadWholeFile( alice.Path( hFirst, true ) ) );
	const std::pair< const char *, std::string > rgFields[] = { { "1", "10" }, { "5", "640" }, { "6", "480" }, { "7", "8" },
		{ "8", strCaption }, { "9", "absent" }, { "10.1", "location" }, { "10.2", "harbour" }, { "11", "77" }, { "12", "1" } };
	for ( const auto &[pchField, strValue] : rgFields )
		EXPECT_EQ( OnService( hUploaded, pchField ), strValue ) << pchField;
	EXPECT_EQ( OnService( vecUploaded[1].m_hUploadedScreenshot, "10" ), "absent" );
	EXPECT_EQ( Service( "cloud-file alice 900004 " + OnService( hUploaded, "2" ) + " platforms" ), "0" );
	EXPECT_TRUE( alice.UI().IsPersisted( k_gameID, hFirst ) && !alice.UI().IsPersisted( k_gameID, hHuge ) );

	double flBefore = 0;
	for ( const ScreenshotUploadProgress_t &progress : alice.m_ui.TakeAll< ScreenshotUploadProgress_t >() )
	{
		const double flBatch = progress.m_dBatchProgress;
		EXPECT_GE( flBatch, std::exchange( flBefore, flBatch ) );
		EXPECT_EQ( progress.m_cFailed, flBatch > 0.66 );
	}
	EXPECT_TRUE( flBefore > 0.7 && flBefore <= 1 ) << flBefore;
}

TEST_F( Screenshots, AShortcutIsUploadedUnderItsName )
{
	CPhotographer alice;
	alice.UI().SetShortcutDisplayName( k_gameIDShortcut, "Solitaire" );
	const ScreenshotHandle hShot = alice.BeginWrite( Scene( 64, 48 ), k_gameIDShortcut );
	EXPECT_EQ( alice.Result( alice.Batch( { hShot }, k_gameIDShortcut ).UploadBatch( 2 ) ), Counts_t( 1, 1 ) );
	EXPECT_EQ( Service( "field ClientUCMAddScreenshot -1 9" ) + " " + Service( "field ClientUCMAddScreenshot -1 1" ),
		"Solitaire absent" );
	EXPECT_EQ( alice.UI().GetGameWithLocalScreenshots( 0 ), k_gameIDShortcut );
	EXPECT_FALSE( alice.m_ui.BHasCallback( ScreenshotSaved_t::k_iCallback ) );
}

TEST_F( Screenshots, AFailedUploadIsTakenBackUnlessTheScreenshotIsPublished )
{
	CPhotographer alice;
	const ScreenshotHandle hShot = alice.Write();
	for ( const char *pchFault : { "once ClientUFSLoginRequest reply ClientUFSLoginResponse 1=15",
			  "once ClientUFSUploadFileRequest reply ClientUFSUploadFileResponse 1=25",
			  "after 1 5202 reply ClientUFSUploadFileResponse 1=25",
			  "once ClientUCMAddScreenshot reply ClientUCMAddScreenshotResponse 1=15" } )
	{
		Service( pchFault );
		EXPECT_EQ( alice.Upload( { hShot } ), Counts_t( 1, 0 ) ) << pchFault;
		EXPECT_EQ( InCloud(), "-" ) << pchFault;
		EXPECT_FALSE( alice.UI().IsPersisted( k_gameID, hShot ) ) << pchFault;
	}

	Service( "after 1 7301 reply ClientUCMAddScreenshotResponse 1=15" );
	EXPECT_EQ( alice.Upload( { hShot, hShot } ), Counts_t( 2, 1 ) );
	Service( "once ClientUCMAddScreenshot reply ClientUCMAddScreenshotResponse 1=15" );
	EXPECT_EQ( alice.Upload( { hShot } ), Counts_t( 1, 0 ) );
	EXPECT_TRUE( alice.UI().IsPersisted( k_gameID, hShot ) );
	for ( const char *pchFile : { "image", "thumbnail" } )
		EXPECT_NE( OnService( alice.Listed( 0 ).m_hUploaded, pchFile ), "absent" );
}

TEST_F( Screenshots, OneBatchRunsAtATimeAndACancelledOneStopsAfterItsScreenshot )
{
	CPhotographer alice;
	EXPECT_FALSE( alice.UI().CancelBatch() );
	EXPECT_EQ( alice.Upload( {} ), Counts_t( 0, 0 ) );

	Service( "once ClientUCMAddScreenshot hold; usual" );
	const TavokAPICall_t hCall = alice.Batch( { alice.Write(), alice.Write() } ).UploadBatch( 2 );
	WaitForMessages( "ClientUCMAddScreenshot" );
	EXPECT_EQ( alice.UI().UploadBatch( 2 ), k_uAPICallInvalid );
	EXPECT_EQ( alice.UI().DeleteBatch( true ), k_uAPICallInvalid );
	EXPECT_TRUE( alice.UI().CancelBatch() );
	Service( "release ClientUCMAddScreenshot" );
	EXPECT_EQ( alice.Result( hCall ), Counts_t( 2, 1 ) );
	EXPECT_EQ( alice.Result( alice.UI().UploadBatch( 2 ) ), Counts_t( 2, 2 ) );
	EXPECT_EQ( Service( "count ClientUFSUploadFileRequest" ), "4" ) << "no file is sent twice";
}

TEST_F( Screenshots, DeletingAsksTheServiceOnlyAboutUploadedOnesAndOnlyIfWanted )
{
	CPhotographer alice;
	const ScreenshotHandle hRefused = alice.Write(), hGone = alice.Write(), hPlain = alice.Write(), hKept = alice.Write();
	EXPECT_EQ( alice.Upload( { hRefused, hGone, hPlain, hKept } ), Counts_t( 4, 4 ) );
	const std::string strRemaining =
		std::to_string( alice.Listed( 0 ).m_hUploaded ) + " " + std::to_string( alice.Listed( 3 ).m_hUploaded );
	Service( "screenshot-delete " + std::to_string( alice.Listed( 1 ).m_hUploaded ) );

	Service( "once ClientUCMDeleteScreenshot reply ClientUCMDeleteScreenshotResponse 1=15" );
	const ScreenshotHandle hFresh = alice.BeginWrite();
	EXPECT_EQ( alice.Result( alice.Batch( { hRefused, hGone, hPlain, hFresh } ).DeleteBatch( true ) ), Counts_t( 4, 3 ) );
	for ( const ScreenshotDeleted_t &deleted : alice.m_ui.TakeAll< ScreenshotDeleted_t >() )
	{
		const bool bRefused = deleted.m_hScreenshot == hRefused;
		EXPECT_EQ( deleted.m_eResult, bRefused ? 15 : 1 );
		EXPECT_EQ( fs::exists( alice.Path( deleted.m_hScreenshot ) ), bRefused );
		EXPECT_EQ( fs::exists( alice.Path( deleted.m_hScreenshot, true ) ), bRefused );
	}
	EXPECT_EQ( alice.UI().DeleteBatch( true ), k_uAPICallInvalid ) << "the batch names screenshots that are gone";
	EXPECT_EQ( alice.UI().UploadBatch( 2 ), k_uAPICallInvalid );

	EXPECT_EQ( alice.Result( alice.Batch( { hRefused, hKept } ).DeleteBatch( false ) ), Counts_t( 2, 2 ) );
	EXPECT_EQ( Service( "count ClientUCMDeleteScreenshot" ), "3" );
	EXPECT_EQ( Service( "screenshot-list alice" ), strRemaining );
	EXPECT_EQ( alice.UI().GetNumGamesWithLocalScreenshots(), 1u );
	EXPECT_EQ( alice.UI().GetGameWithLocalScreenshots( 0 ), CGameID() );
}

TEST_F( Screenshots, OnceDeletedOnTheServiceTheyAreNoCloudFilesAnyMore )
{
	Service( "app 900004 ufs/maxnumfiles=4" );
	CPhotographer alice;
	EXPECT_EQ( alice.Upload( { alice.Write(), alice.Write() } ), Counts_t( 2, 2 ) );
	auto DeleteFirst = [&] { return alice.Result( alice.Batch( { alice.Listed( 0 ).m_hScreenshot } ).DeleteBatch( true ) ); };
	EXPECT_EQ( DeleteFirst(), Counts_t( 1, 1 ) );
	EXPECT_EQ( alice.Upload( { alice.Write() } ), Counts_t( 1, 1 ) ) << "there is room again";

	EXPECT_EQ( DeleteFirst(), Counts_t( 1, 1 ) );
	Service( "send ClientScreenshotsChanged" );
	Settle();
	alice.m_ui.TakeCallbackIDs();
	alice.Storage().EvaluateRemoteStorageSyncState( k_nLibraryApp );
	alice.m_ui.WaitFor< RemoteStorageAppSyncStatusCheck_t >();
	EXPECT_EQ( alice.Storage().GetFileCount( k_nLibraryApp, false ), 2 );
}

TEST_F( Screenshots, DeletingInOfflineModeDoesNotAskTheService )
{
	CPhotographer alice;
	EXPECT_EQ( alice.Upload( { alice.Write() } ), Counts_t( 1, 1 ) );
	alice.m_ui.Utils().SetOfflineMode( true );
	EXPECT_EQ( alice.Result( alice.UI().DeleteBatch( true ) ), Counts_t( 1, 1 ) );
	EXPECT_EQ( alice.Count(), 0 );
	EXPECT_EQ( Service( "count ClientUCMDeleteScreenshot" ), "0" );
}

TEST_F( Screenshots, EachBatchHasOneResultWhenTheServiceIsSilentOrGone )
{
	CPhotographer alice;
	const ScreenshotHandle hPublished = alice.Write(), hLocal = alice.Write();
	alice.Upload( { hPublished } );
	auto ResultAfterTimeout = [&]( TavokAPICall_t hCall ) {
		bool bFailed;
		AdvanceUntil( [&] { return alice.m_ui.Utils().IsAPICallCompleted( hCall, &bFailed ); }, 90, 5 );
		return alice.Result( hCall );
	};

	Service( "on ClientUCMAddScreenshot silence" );
	Service( "on ClientUCMDeleteScreenshot silence" );
	TavokAPICall_t hCall = alice.Batch( { hLocal } ).UploadBatch( 2 );
	WaitForMessages( "ClientUCMAddScreenshot", 2 );
	Advance( 30 );  // one step, because the files are now taken back
	EXPECT_EQ( alice.Result( hCall ), Counts_t( 1, 0 ) );
	EXPECT_THAT( ReadWholeFile( BasePath( "logs/cloud_log.txt" ) ), HasSubstr( "metadata finished with result Timeout" ) );

	hCall = alice.Batch( { hPublished } ).DeleteBatch( true );
	WaitForMessages( "ClientUCMDeleteScreenshot" );
	EXPECT_EQ( ResultAfterTimeout( hCall ), Counts_t( 1, 0 ) );
	EXPECT_EQ( alice.m_ui.WaitFor< ScreenshotDeleted_t >().m_eResult, k_EResultFail );

	alice.m_ui.LogOff();
	EXPECT_EQ( ResultAfterTimeout( alice.UI().DeleteBatch( true ) ), Counts_t( 1, 0 ) );
	EXPECT_EQ( ResultAfterTimeout( alice.Batch( { hLocal } ).UploadBatch( 2 ) ), Counts_t( 1, 0 ) );
	EXPECT_EQ( alice.Count(), 2 );
}

TEST_F( Screenshots, ALateReplyIsNotTakenForTheNextScreenshots )
{
	CPhotographer alice;
	const ScreenshotHandle hFirst = alice.Write(), hSecond = alice.Write(), hThird = alice.Write();
	auto HoldUntilTheNextIsAsked = [&]( int nMsg, int cBefore ) {
		WaitForMessages( nMsg, cBefore + 1 );
		Advance( 30 );
		WaitForMessages( nMsg, cBefore + 2 );
		Service( "release " + std::to_string( nMsg ) );
	};

	Service( "once ClientUCMAddScreenshot hold; usual" );
	Service( "once ClientUCMAddScreenshot hold; usual" );
	TavokAPICall_t hCall = alice.Batch( { hFirst, hSecond } ).UploadBatch( 2 );
	HoldUntilTheNextIsAsked( 7301, 0 );
	EXPECT_EQ( alice.Result( hCall ), Counts_t( 2, 1 ) );
	EXPECT_NE( OnService( alice.Listed( 1 ).m_hUploaded, "image" ), "absent" );

	Service( "once ClientUFSUploadFileRequest hold; usual" );
	const int cBefore = std::stoi( Service( "count ClientUFSUploadFileRequest" ) );
	hCall = alice.Batch( { hFirst, hThird } ).UploadBatch( 2 );
	HoldUntilTheNextIsAsked( 5202, cBefore );
	EXPECT_EQ( alice.Result( hCall ), Counts_t( 2, 1 ) );

	Service( "once ClientUCMDeleteScreenshot hold; reply ClientUCMDeleteScreenshotResponse 1=1" );
	Service( "once ClientUCMDeleteScreenshot hold; reply ClientUCMDeleteScreenshotResponse 1=15" );
	hCall = alice.Batch( { hSecond, hThird } ).DeleteBatch( true );
	HoldUntilTheNextIsAsked( 7309, 0 );
	EXPECT_EQ( alice.Result( hCall ), Counts_t( 2, 0 ) );
	EXPECT_EQ( alice.Count(), 3 );
}

TEST_F( Screenshots, ANoticeOfChangesMakesTheNextEvaluationAskAgain )
{
	CPhotographer alice;
	auto ListsAfterEvaluation = [&] {
		alice.Storage().EvaluateRemoteStorageSyncState( k_nLibraryApp );
		while ( alice.m_ui.WaitFor< RemoteStorageAppSyncStatusCheck_t >().m_nAppID != k_nLibraryApp )
			continue;
		return std::stoi( Service( "count ClientUFSGetFileListForApp" ) );
	};
	const int cLists = ListsAfterEvaluation();
	EXPECT_EQ( ListsAfterEvaluation(), cLists );
	Service( "send ClientScreenshotsChanged" );
	Settle();
	EXPECT_EQ( ListsAfterEvaluation(), cLists + 1 );
}

TEST_F( Screenshots, RecoveryTakesBackPairsOfImageAndThumbnail )
{
	const std::string strJpeg = AsJpeg( Scene( 64, 48 ) );
	for ( const char *pchName : { "10/screenshots/a.b.jpg", "10/screenshots/thumbnails/a.b.jpg", "10/screenshots/alone.jpg",
			  "10/screenshots/thumbnails/orphan.jpg", "10/screenshots/c.png", "10/screenshots/thumbnails/c.png",
			  "10/screenshots/thumbnails/broken.jpg", "0/screenshots/d.jpg", "0/screenshots/thumbnails/d.jpg",
			  "10/screenshots/0.jpg", "10/screenshots/thumbnails/0.jpg" } )
		WriteWholeFile( LibraryPath( "remote/" ) + pchName, strJpeg );
	WriteWholeFile( LibraryPath( "remote/10/screenshots/broken.jpg" ), "no picture" );
	WriteWholeFile( LibraryPath( "remotecache.vdf" ), "900004 { }" );  // with it, loading the cache scans the folder
	CPhotographer alice;
	for ( const char *pchName : { "10/screenshots/uncached.jpg", "10/screenshots/thumbnails/uncached.jpg" } )
		WriteWholeFile( LibraryPath( "remote/" ) + pchName, strJpeg );

	alice.UI().RecoverOldScreenshots();
	for ( int i = 0; i < 2; i++ )
		EXPECT_EQ( alice.m_ui.WaitFor< ScreenshotAdded_t >().m_nHeight, 48 );
	WaitForFrame();
	EXPECT_EQ( alice.UI().GetNumGamesWithLocalScreenshots(), 1u );
	ASSERT_EQ( alice.Count(), 2 );
	EXPECT_THAT( alice.Path( alice.Listed( 1 ).m_hScreenshot ), EndsWith( "/a.b.jpg" ) );
	EXPECT_EQ( alice.Upload( { alice.Listed( 1 ).m_hScreenshot } ), Counts_t( 1, 1 ) );
}

TEST_F( Screenshots, TheNextAccountInheritsNothing )
{
	CPhotographer client;
	const ScreenshotHandle hAlices = client.Write();
	client.m_ui.LogOff();
	client.LogOn( "alice" );
	EXPECT_EQ( client.Listed( 0 ).m_hScreenshot, hAlices ) << "the same account keeps its handles";

	Service( "once ClientUFSUploadFileRequest silence" );
	const TavokAPICall_t hUpload = client.Batch( { hAlices, hAlices } ).UploadBatch( 2 );
	WaitForMessages( "ClientUFSUploadFileRequest" );
	client.m_ui.LogOff();
	client.Game().SetLocation( k_gameIDOfCaller, hAlices, "alice's place" );
	client.LogOn( "bob" );
	bool bFailed;
	EXPECT_TRUE( client.m_ui.Utils().IsAPICallCompleted( hUpload, &bFailed ) );
	EXPECT_FALSE( client.UI().CancelBatch() );
	EXPECT_EQ( client.UI().GetNumGamesWithLocalScreenshots(), 0u );
	EXPECT_EQ( client.Result( client.UI().UploadBatch( 2 ) ), Counts_t( 0, 0 ) );

	const ScreenshotHandle hBobs = client.Write();
	EXPECT_FALSE( client.UI().SetLocalScreenshotCaption( k_gameID, hAlices, "through an old handle" ) );
	EXPECT_EQ( client.Upload( { hBobs } ), Counts_t( 1, 1 ) );
	EXPECT_TRUE( HexBytes( OnService( client.Listed( 0 ).m_hUploaded, "image" ) ) == ReadWholeFile( client.Path( hBobs ) ) );
	EXPECT_EQ( Service( "count ClientUCMAddScreenshot" ), "1" );
	EXPECT_THAT( ReadWholeFile( LibraryPath( "screenshots.vdf", 1002 ) ), Not( HasSubstr( "alice" ) ) );

	client.m_ui.LogOff();
	client.LogOn( "alice" );
	EXPECT_EQ( client.Count(), 1 );
	EXPECT_EQ( client.Location( client.Listed( 0 ).m_hScreenshot ), "alice's place" );
}

TEST_F( Screenshots, AnUploadLeavesAnotherMachinesPictureOfTheSameNameAlone )
{
	CPhotographer alice;
	const ScreenshotHandle hShot = alice.Write();
	const std::string strName = fs::path( alice.Path( hShot ) ).filename();

	// The client sees by the time stamp, in whole seconds, that the cloud has another picture.
	fs::last_write_time( alice.Path( hShot ), fs::file_time_type::clock::now() - std::chrono::hours( 1 ) );
	alice.m_ui.LogOff();
	auto UploadFromLaptop = [] {
		RunHostProcess( [] {
			UseMachine( "laptop" );
			CPhotographer laptop;
			EXPECT_EQ( laptop.Upload( { laptop.Write( Scene( 66, 48 ) ) } ), Counts_t( 1, 1 ) );
		} );
	};
	UploadFromLaptop();
	const uint64 hLaptops = std::stoull( Service( "screenshot-list alice" ) );
	const std::string strLaptops = OnService( hLaptops, "image" );

	alice.LogOn( "alice" );
	alice.Storage().EvaluateRemoteStorageSyncState( k_nLibraryApp );
	while ( alice.m_ui.WaitFor< RemoteStorageAppSyncStatusCheck_t >().m_nAppID != k_nLibraryApp )
		continue;
	alice.UI().SetLocalScreenshotCaption( k_gameID, hShot, "mine" );
	EXPECT_EQ( alice.Upload( { hShot } ), Counts_t( 1, 1 ) );
	const Listed_t listed = alice.Listed( 0 );
	EXPECT_EQ( listed.m_hScreenshot, hShot );
	EXPECT_STREQ( listed.m_rgchCaption, "mine" );
	EXPECT_EQ( alice.Count(), 1 );
	EXPECT_THAT( alice.Path( hShot ), Not( EndsWith( strName ) ) );
	EXPECT_TRUE( HexBytes( OnService( listed.m_hUploaded, "image" ) ) == ReadWholeFile( alice.Path( hShot ) ) );
	EXPECT_TRUE( HexBytes( OnService( listed.m_hUploaded, "thumbnail" ) ) == ReadWholeFile( alice.Path( hShot, true ) ) );
	EXPECT_TRUE( OnService( hLaptops, "image" ) == strLaptops );

	// The player deletes this picture on the web site, and the laptop's next one gets its name. Then she uploads it again.
	Service( "screenshot-delete " + std::to_string( listed.m_hUploaded ) );
	alice.m_ui.LogOff();
	UploadFromLaptop();
	const std::string strAllOfLaptop = Service( "screenshot-list alice" ), strFilesOfLaptop = InCloud();
	EXPECT_THAT( strFilesOfLaptop, HasSubstr( fs::path( alice.Path( hShot ) ).filename().string() ) );

	alice.LogOn( "alice" );
	Service( "once ClientUCMAddScreenshot reply ClientUCMAddScreenshotResponse 1=15" );
	EXPECT_EQ( alice.Upload( { hShot } ), Counts_t( 1, 0 ) );
	EXPECT_EQ( InCloud(), strFilesOfLaptop );
	EXPECT_EQ( alice.Upload( { hShot } ), Counts_t( 1, 1 ) );
	EXPECT_TRUE( HexBytes( OnService( alice.Listed( 0 ).m_hUploaded, "image" ) ) == ReadWholeFile( alice.Path( hShot ) ) );

	EXPECT_EQ( alice.Result( alice.UI().DeleteBatch( true ) ), Counts_t( 1, 1 ) );
	EXPECT_EQ( Service( "screenshot-list alice" ), strAllOfLaptop );
}

TEST_F( Screenshots, TwoMachinesNeverShareANameInTheCloud )
{
	RunHostProcess( [] {
		CPhotographer desktop;
		EXPECT_EQ( desktop.Upload( { desktop.Write( Scene( 64, 48 ) ) } ), Counts_t( 1, 1 ) );
		desktop.m_ui.LogOff();
		desktop.Write( Scene( 65, 48 ) );
	} );
	RunHostProcess( [] {
		UseMachine( "laptop" );
		CPhotographer laptop;
		EXPECT_EQ( laptop.Upload( { laptop.Write( Scene( 66, 48 ) ) } ), Counts_t( 1, 1 ) );
	} );

	// After a restart, the second picture is known only from its folder.
	CPhotographer desktop;
	EXPECT_EQ( desktop.Upload( { desktop.Listed( 1 ).m_hScreenshot } ), Counts_t( 1, 1 ) );
	EXPECT_EQ( std::ranges::count( Service( "screenshot-list alice" ), ' ' ), 2 );
	for ( int i = 0; i < 2; i++ )
	{
		const Listed_t shot = desktop.Listed( i );
		EXPECT_TRUE( HexBytes( OnService( shot.m_hUploaded, "image" ) ) == ReadWholeFile( desktop.Path( shot.m_hScreenshot ) ) );
	}
}
