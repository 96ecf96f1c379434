/*
 * Parses the input as KeyValues text with escape sequences on, and writes the resulting tree out
 * again.
 */
#include "core1/KeyValues.h"
#include "core1/utlbuffer.h"
#include "tests/fuzz/fuzz.h"

static std::vector< std::string > Samples()
{
	return {
		"\"AppState\"\n{\n\t\"appid\"\t\t\"440\"\n\t\"UserConfig\"\n\t{\n\t\t\"path\"\t\t\"C:\\\\a \\\"b\\\"\"\n\t}\n}\n",
		"\xEF\xBB\xBF// note\nr [$LINUX] { a 1 a 2 [$POSIX&&!($OSX||0)] a = [$1] { b = x } c [$WIN32] { } } s [$OSX] { } t { }",
	};
}

static bool BRead( const uint8 *pubData, uint32 cubData )
{
	if ( cubData == 0 )
		return false;
	CUtlBuffer buf( pubData, cubData, CUtlBuffer::READ_ONLY | CUtlBuffer::TEXT_BUFFER );
	KeyValues tree( "" );
	tree.SetUsesEscapeSequences( true );
	bool bRead = tree.LoadFromBuffer( "fuzz", buf );
	CUtlBuffer bufOut;
	// WriteAsText stands first so that a tree from a failed load is written as well; with bRead in
	// front, && would skip it.
	return tree.WriteAsText( bufOut, true ) && bRead;
}

static CFuzzEntry s_entry( "keyvalues_text", Samples, BRead );
