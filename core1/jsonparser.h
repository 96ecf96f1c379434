#pragma once

// A JSON parser that takes its text in pieces of any size and calls a function for each value. To get a whole tree instead, use
// KeyValues::CreateFromJSON. The outermost value must be an object or an array. In addition to the standard, the parser accepts
// "1." as a number and, if the configuration allows it, block comments.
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

// The value of a number, a string or a key. It is valid only during the callback.
struct JSONValue_t
{
	int32 m_nInteger;       // a number beyond 32 bits gives the nearest limit
	double m_flFloat;       // not set if m_bHandleFloatsManually
	const char *m_pchText;  // terminated, but may also contain NULs ("\u0000"). For a number, its text in the file
	int m_cchText;
};

// nType is an EJSONValueType. pValue is NULL for types without a value, such as k_EJSONValueTrue. Return 0 to stop the parser.
typedef int ( *JSONParserCallback_t )( void *pvContext, int nType, const JSONValue_t *pValue );

struct JSONParserConfig
{
	JSONParserCallback_t m_pfnCallback;  // if NULL, the parser only checks the text
	void *m_pvContext;
	int m_nDepth;  // the deepest nesting, at least 1; a negative value means no limit
	bool m_bAllowComments;
	bool m_bHandleFloatsManually;
	void *( *m_pfnAlloc )( size_t cub );  // may return NULL. If both functions are NULL, malloc and free are used
	void ( *m_pfnFree )( void *pv );
};

struct JSONParser;

// Sets the defaults: no callback, a depth of 127, no comments, malloc and free.
void JSONParserInitConfig( JSONParserConfig *pConfig );

// A NULL configuration means the defaults. Returns NULL if there is no memory. The parser allocates more memory only for texts
// with a nesting deeper than 127 or a value of 3500 characters or more.
JSONParser *JSONParserCreate( const JSONParserConfig *pConfig );
void JSONParserDestroy( JSONParser *pParser );

// Prepares the parser for another text, also after a failure.
bool JSONParserReset( JSONParser *pParser );

// Returns false if the text is invalid or the callback has stopped the parser. All later calls then fail too, until
// JSONParserReset. ch is a byte, 0 to 255.
bool JSONParserFeedChar( JSONParser *pParser, int ch );

// Like JSONParserFeedChar for a whole piece of text. If nLength is negative, the text ends at its NUL. nLength may include one
// NUL at the end.
bool JSONParserFeed( JSONParser *pParser, const char *pText, int nLength );

// Call this at the end of the text. Returns true if the text was one complete value, or only white space and comments.
bool JSONParserDone( JSONParser *pParser );

// Returns what was wrong with the text. Three failures have no code and give k_EJSONErrorNone: the callback has stopped the
// parser, a comment is not allowed, or a comma follows the outermost value.
EJSONError JSONParserLastError( const JSONParser *pParser );

// Returns whether the string consists only of blanks, tabs and line ends. Returns false for NULL.
bool JSONParserIsWhiteSpaceString( const char *pText );
