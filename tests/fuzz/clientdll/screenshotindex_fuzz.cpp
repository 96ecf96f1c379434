/*
 * Reads arbitrary text as a screenshot index and checks that saving is stable. Whatever the first
 * index holds is written, read into a second index and written again, and both texts must be
 * equal. The input itself is not compared, since the same records can be spelled in more than one
 * way.
 */
#include "clientdll/screenshots/screenshotindex.h"
#include "core1/utlbuffer.h"
#include "tests/fuzz/fuzz.h"

#include <stdlib.h>

static std::vector< std::string > Samples()
{
	return { "screenshots { shortcutnames { } }",
		R"("screenshots" { "10" { "0" { "filename" "10/screenshots/b.jpg" "thumbnail" "10/screenshots/thumbnails/b.jpg"
			"imported" "0" "externalfilename" "C:\\b.png" "location" "a\nb" "taggedusers" { "0" "76561197960265729" } "spoiler" "1"
			"width" "64" "height" "48" "gameid" "10" "creation" "1368500000" "caption" "5\" gun" "permissions" "2"
			"hscreenshot" "18446744073709551615" } "1" { "filename" "10/screenshots/a.jpg" "gameid" "10" } }
			"shortcutnames" { "9223372041183297536" "Solitaire" } })" };
}

static bool BRead( CScreenshotIndex &index, const std::string &strText )
{
	CUtlBuffer buf( strText.c_str(), strText.size(), CUtlBuffer::TEXT_BUFFER | CUtlBuffer::READ_ONLY );
	return index.BReadText( buf );
}

static std::string Written( const CScreenshotIndex &index )
{
	CUtlBuffer buf( 0, 0, CUtlBuffer::TEXT_BUFFER );
	// Applies to a refused text too, because BReadIndex saves the index before it looks at the
	// result.
	if ( !index.BWriteText( buf ) )
		abort();
	return std::string( static_cast< const char * >( buf.Base() ), buf.TellPut() );
}

// A text that is refused leaves no record. What is accepted is saved in a form that reads back unchanged.
static bool BReadIndex( const uint8 *pubData, uint32 cubData )
{
	CScreenshotIndex index, again;
	const bool bRead = BRead( index, std::string( pubData, pubData + cubData ) );
	const std::string strSaved = Written( index );
	// The order matters: the second condition fills the other index, and the third one writes it.
	if ( ( !bRead && index.GetGameCount() != 0 ) || !BRead( again, strSaved ) || Written( again ) != strSaved )
		abort();
	return bRead;
}

static CFuzzEntry s_entry( "screenshotindex", Samples, BReadIndex );
