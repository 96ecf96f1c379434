#pragma once

// Splits the text of a configuration file into words, quoted strings and single characters:
//
//	while ( ( pchText = ReadTextToken( pchText, rgchToken, sizeof( rgchToken ) ) ) )
//		...

#include "core0/platform.h"

struct CharacterSet
{
	bool BContains( char ch ) const { return m_rgbMember[uint8( ch )]; }

	bool m_rgbMember[256];
};

// Makes the set hold these characters and no others.
void BuildCharacterSet( CharacterSet *pSet, const char *pchMembers );

// Reads the next token. Returns the rest of the text, or NULL if there was no token left. A token is one of these:
//  - a string in double quotes, without the quotes
//  - one character of pBreaks, which by default are those in "{}()':"
//  - a word, which ends before one of these characters or before white space
//
// Control characters and bytes outside ASCII count as white space. "//" and "/* */" comments between tokens are skipped. A
// token that does not fit is cut.
const char *ReadTextToken(
	const char *pchData, char *pchToken, int cubToken, bool *pbWasQuoted = NULL, const CharacterSet *pBreaks = NULL );
