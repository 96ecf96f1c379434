/*
 * Runs the input through the JSON parser, comments allowed, while CheckValue looks at the values
 * it reports. An input is accepted when both JSONParserFeed and the closing JSONParserDone
 * succeed.
 */
#include "core1/jsonparser.h"
#include "tests/fuzz/fuzz.h"

#include <stdlib.h>

static std::vector< std::string > Samples()
{
	return { R"({"a": [1, -2.5e+3, true, false, null], /* note */ "b\n": {"c": "\u00e9\uD83D\uDE00"}})",
		"[\"" + std::string( 3490, 'x' ) + "\"]", std::string( 126, '[' ) + std::string( 126, ']' ) };
}

static int CheckValue( void *, int, const JSONValue_t *pValue )
{
	// Length and terminator must agree: the character right behind m_cchText has to be the NUL.
	// Calls without a value pass.
	if ( pValue && pValue->m_pchText[pValue->m_cchText] != '\0' )
		abort();
	return 1;
}

static bool BReadJSON( const uint8 *pubData, uint32 cubData )
{
	JSONParserConfig config;
	JSONParserInitConfig( &config );
	config.m_pfnCallback = CheckValue;
	config.m_nDepth = -1;
	config.m_bAllowComments = true;
	JSONParser *pParser = JSONParserCreate( &config );
	bool bParsed = JSONParserFeed( pParser, reinterpret_cast< const char * >( pubData ), cubData ) && JSONParserDone( pParser );
	JSONParserDestroy( pParser );
	return bParsed;
}

static CFuzzEntry s_entry( "json", Samples, BReadJSON );
