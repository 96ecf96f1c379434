#include "clientdll/screenshots/screenshotindex.h"

#include "core1/utlbuffer.h"
#include "tests/support/spewcapture.h"

#include <gtest/gtest.h>
#include <sstream>

static constexpr CGameID k_indexedGameID( 10 );

static bool BRead( CScreenshotIndex &index, const std::string &strText )
{
	CUtlBuffer buf( strText.c_str(), strText.size(), CUtlBuffer::TEXT_BUFFER | CUtlBuffer::READ_ONLY );
	return index.BReadText( buf );
}

static std::string Written( const CScreenshotIndex &index )
{
	CUtlBuffer buf( 0, 0, CUtlBuffer::TEXT_BUFFER );
	EXPECT_TRUE( index.BWriteText( buf ) );
	return std::string( static_cast< const char * >( buf.Base() ), buf.TellPut() );
}

// The text without its quotes, and with single blanks.
static std::string Plain( std::string strText )
{
	std::erase( strText, '"' );
	std::string strPlain, strWord;
	for ( std::istringstream words( strText ); words >> strWord; )
		strPlain += ( strPlain.empty() ? "" : " " ) + strWord;
	return strPlain;
}

TEST( ScreenshotIndex, FillsInDefaultsAndWritesEachRecordUnderItsOwnGameInOrder )
{
	CScreenshotIndex index;
	ASSERT_TRUE( BRead( index, R"(screenshots { stray 1
		ShortcutNames { 7 First 7 Second }
		99 { 0 { filename 20/screenshots/b.jpg gameid 20 externalfilename /b.png }
			1 { filename 10/screenshots/z.jpg thumbnail t gameid 10 spoiler 1 location Here permissions 8 caption Hi creation 5
				width 3 height 4 hscreenshot 9223372036854775809 taggedusers { 0 76561197960265729 1 5 } }
			2 { filename 20/screenshots/a.jpg gameid 20 } } })" ) );

	const std::string strRest = "width 0 height 0 gameid 20 creation 0 caption permissions 2 hscreenshot 18446744073709551615 }";
	EXPECT_EQ( Plain( Written( index ) ),
		"screenshots { 20 { 0 { filename 20/screenshots/a.jpg thumbnail imported 1 " + strRest +
			" 1 { filename 20/screenshots/b.jpg thumbnail imported 0 externalfilename /b.png " + strRest +
			" } 10 { 0 { filename 10/screenshots/z.jpg thumbnail t imported 1 location Here"
			" taggedusers { 0 76561197960265729 1 5 } spoiler 1 width 3 height 4 gameid 10 creation 5 caption Hi permissions 8"
			" hscreenshot 9223372036854775809 } } shortcutnames { 7 First } }" );
}

TEST( ScreenshotIndex, KeepsAnyText )
{
	std::string strEveryByte;
	for ( int n = 1; n < 256; n++ )
		strEveryByte += char( n );

	for ( const std::string &strText : std::initializer_list< std::string >{ "5\" gun", "\"a\" }", "C:\\new\\table\\",
			  "two\nlines\r\n", "Grüße ✓", "007", " 12 ", "12", "+5", " 5", "-0", "-07", "-", "+", " ", "99999999999", "1.50",
			  "0x10", "{", "}", "[$X360]", "#include", "// no", strEveryByte, std::string( 1000, '"' ) } )
	{
		SCOPED_TRACE( strText.substr( 0, 20 ) );
		ScreenshotUploadData_t screenshot;
		screenshot.m_gameID = k_indexedGameID;
		screenshot.m_strFilename = "10/screenshots/a.jpg";
		screenshot.m_strCaption = screenshot.m_strLocation = screenshot.m_strExternalFilename = strText.c_str();
		CScreenshotIndex before, after;
		before.Insert( screenshot );
		before.SetDisplayName( k_indexedGameID, strText.c_str() );

		EXPECT_TRUE( BRead( after, Written( before ) ) );
		const ScreenshotUploadData_t *pRead = after.Find( k_indexedGameID, "a.jpg" );
		ASSERT_TRUE( pRead );
		for ( const char *pchRead : { pRead->m_strCaption.Get(), pRead->m_strLocation.Get(), pRead->m_strExternalFilename.Get(),
				  after.GetDisplayName( k_indexedGameID ) } )
			EXPECT_TRUE( pchRead == strText ) << std::string( pchRead ).substr( 0, 20 );
	}
}

TEST( ScreenshotIndex, AConditionDoesNotGiveACaptionAnotherText )
{
	CScreenshotIndex index;
	ASSERT_TRUE(
		BRead( index, "screenshots { 10 { 0 { filename 10/screenshots/a.jpg gameid 10 caption +7 [$X360] caption 5 } } }" ) );
	ASSERT_TRUE( index.Find( k_indexedGameID, "a.jpg" ) );
	EXPECT_STREQ( index.Find( k_indexedGameID, "a.jpg" )->m_strCaption, "5" );
}

TEST( ScreenshotIndex, AnEnormousCaptionCostsNoOtherValue )
{
	ScreenshotUploadData_t screenshot;
	screenshot.m_gameID = k_indexedGameID;
	screenshot.m_strFilename = "10/screenshots/a.jpg";
	screenshot.m_strCaption = std::string( 100'000, '"' ).c_str();
	screenshot.m_hUploadedScreenshot = 77;
	CScreenshotIndex before, after;
	before.Insert( screenshot );

	ASSERT_TRUE( BRead( after, Written( before ) ) && after.Find( k_indexedGameID, "a.jpg" ) );
	EXPECT_EQ( after.Find( k_indexedGameID, "a.jpg" )->m_hUploadedScreenshot, 77u );
}

TEST( ScreenshotIndex, TakesNothingFromATextThatIsCutOff )
{
	CSpewCapture spew;
	CScreenshotIndex index;
	EXPECT_FALSE( BRead( index, "screenshots { 10 { 0 { filename a gameid 10 } 1 { filen" ) );
	EXPECT_EQ( index.GetGameCount(), 0 );
}

TEST( ScreenshotIndex, AnEmptyFileRaisesNoAssertion )
{
	CSpewCapture spew;
	CScreenshotIndex index;
	CUtlBuffer bufEmpty( 0, 0, CUtlBuffer::TEXT_BUFFER );
	EXPECT_TRUE( index.BReadText( bufEmpty ) );
	EXPECT_EQ( spew.Take(), "" );
}
