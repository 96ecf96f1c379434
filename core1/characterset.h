#pragma once

// Words, quoted strings and single marks from configuration text.

#include "core0/platform.h"

struct CharacterSet
{
	bool BContains( char ch ) const { return m_rgbMember[uint8( ch )]; }

	bool m_rgbMember[256];
};

// Makes the set hold these characters and no others.
void BuildCharacterSet( CharacterSet *pSet, const char *pchMembers );

// Reads the next token and answers where the text goes on, or NULL when no token is left. A token is the
// text between double quotes, one character of pBreaks (by default those of "{}()':"), or a word that ends
// at one of them or at a blank. Control characters and bytes outside ASCII are blanks, and comments of both
// C++ kinds between tokens are skipped. What exceeds cubToken - 1 characters is read but not stored.
const char *ReadTextToken(
	const char *pchData, char *pchToken, int cubToken, bool *pbWasQuoted = NULL, const CharacterSet *pBreaks = NULL );
