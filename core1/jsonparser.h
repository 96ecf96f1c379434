#pragma once

// A push parser for JSON: it is fed text in pieces of any size and tells a callback what it recognises. The
// outermost value is an object or an array. Beyond the standard it takes "1." as a number, and block
// comments where the configuration allows them.
//
//	JSONParserConfig config;
//	JSONParserInitConfig( &config );
//	config.m_pfnCallback = OnValue;
//	JSONParser *pParser = JSONParserCreate( &config );
//	bool bParsed = JSONParserFeed( pParser, pchText, cchText ) && JSONParserDone( pParser );
//	JSONParserDestroy( pParser );

#include "core0/platform.h"

enum EJSONValueType
{
	k_EJSONValueNone = 0,
	k_EJSONValueArrayBegin = 1,
	k_EJSONValueArrayEnd = 2,
	k_EJSONValueObjectBegin = 3,
	k_EJSONValueObjectEnd = 4,
	k_EJSONValueInteger = 5,
	k_EJSONValueFloat = 6,
	k_EJSONValueNull = 7,
	k_EJSONValueTrue = 8,
	k_EJSONValueFalse = 9,
	k_EJSONValueString = 10,
	k_EJSONValueKey = 11,
};

enum EJSONError
{
	k_EJSONErrorNone = 0,
	k_EJSONErrorInvalidChar = 1,
	k_EJSONErrorInvalidKeyword = 2,
	k_EJSONErrorInvalidEscapeSequence = 3,
	k_EJSONErrorInvalidUnicodeSequence = 4,
	k_EJSONErrorInvalidNumber = 5,
	k_EJSONErrorNestingDepthReached = 6,
	k_EJSONErrorUnbalancedCollection = 7,
	k_EJSONErrorExpectedKey = 8,
	k_EJSONErrorExpectedColon = 9,
	k_EJSONErrorOutOfMemory = 10,
};

// What comes with a number, a string or a key; good during the callback only.
struct JSONValue_t
{
	int32 m_nInteger;       // one beyond 32 bits gives the nearest limit
	double m_flFloat;       // unless floats are handled manually
	const char *m_pchText;  // terminated, though "\u0000" also puts NULs inside; of a number, as it was written
	int m_cchText;
};

// nType is an EJSONValueType; pValue is NULL for those that say it all. Answering 0 stops the parser.
typedef int ( *JSONParserCallback_t )( void *pvContext, int nType, const JSONValue_t *pValue );

struct JSONParserConfig
{
	JSONParserCallback_t m_pfnCallback;  // NULL only checks the text
	void *m_pvContext;
	int m_nDepth;  // the deepest nesting; 0 is taken as 1, and below 0 there is no limit
	bool m_bAllowComments;
	bool m_bHandleFloatsManually;
	void *( *m_pfnAlloc )( size_t cub );  // may answer NULL; without both, malloc and free serve
	void ( *m_pfnFree )( void *pv );
};

struct JSONParser;

// No callback, depth 127, no comments, malloc and free.
void JSONParserInitConfig( JSONParserConfig *pConfig );

// A NULL configuration means those defaults. NULL when there is no memory. A parser is one allocation until a
// text nests deeper than 127 or has a value of 3500 characters.
JSONParser *JSONParserCreate( const JSONParserConfig *pConfig );
void JSONParserDestroy( JSONParser *pParser );

// Ready for another text, also after a failure.
bool JSONParserReset( JSONParser *pParser );

// False when the text is wrong or the callback stopped it, and from then on. ch is a byte, 0 to 255.
bool JSONParserFeedChar( JSONParser *pParser, int ch );

// A length below 0 reads up to the NUL. A given length may count the NUL, but nothing behind it.
bool JSONParserFeed( JSONParser *pParser, const char *pText, int nLength );

// Ends the text: true when it was one whole value, or nothing but white space and comments.
bool JSONParserDone( JSONParser *pParser );

// Stays k_EJSONErrorNone when the callback stopped the parser, for a comment that is not allowed and for a
// comma behind the outermost value.
EJSONError JSONParserLastError( const JSONParser *pParser );

// True for a text of nothing but blanks, tabs and line ends; false for NULL.
bool JSONParserIsWhiteSpaceString( const char *pText );
