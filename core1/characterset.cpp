/*
 * Cuts text into tokens without changing it. ReadTextToken skips blanks and comments, finds the
 * end of a quoted string or word, copies the token out and returns the place to continue from. The
 * caller passes that pointer back in until it gets NULL.
 */
#include "core1/characterset.h"

#include <algorithm>
#include <string.h>

namespace
{

constexpr CharacterSet MakeCharacterSet( const char *pchMembers )
{
	CharacterSet set = {};
	for ( ; *pchMembers; ++pchMembers )
		set.m_rgbMember[uint8( *pchMembers )] = true;
	return set;
}

constexpr CharacterSet k_defaultBreaks = MakeCharacterSet( "{}()':" );

// True for the terminator too.
bool BIsBlank( char ch )
{
	// As int8, bytes from 0x80 up are negative and so count as blank.
	return int8( ch ) <= ' ';
}

// Where the next token begins, or the text's end.
const char *SkipBlanksAndComments( const char *pch )
{
	for ( ;; )
	{
		// The terminator is blank too, so without the first test the loop would run past the end
		// of the text.
		if ( *pch != '\0' && BIsBlank( *pch ) )
			++pch;
		else if ( pch[0] == '/' && pch[1] == '/' )
			pch += strcspn( pch, "\n" );
		else if ( pch[0] == '/' && pch[1] == '*' )
		{
			const char *pchClose = strstr( pch + 2, "*/" );
			pch = pchClose ? pchClose + 2 : pch + strlen( pch );
		}
		else
			return pch;
	}
}

const char *FindEndOfWord( const char *pch, const CharacterSet &breaks )
{
	if ( breaks.BContains( *pch ) )
		return pch + 1;
	while ( !BIsBlank( *pch ) && !breaks.BContains( *pch ) )
		++pch;
	return pch;
}

void StoreToken( const char *pchBegin, const char *pchEnd, char *pchToken, int cubToken )
{
	if ( cubToken > 0 )
		*std::copy_n( pchBegin, std::min< ptrdiff_t >( pchEnd - pchBegin, cubToken - 1 ), pchToken ) = '\0';
}

}  // namespace

void BuildCharacterSet( CharacterSet *pSet, const char *pchMembers )
{
	if ( pSet && pchMembers )
		*pSet = MakeCharacterSet( pchMembers );
}

const char *ReadTextToken( const char *pchData, char *pchToken, int cubToken, bool *pbWasQuoted, const CharacterSet *pBreaks )
{
	const char *pchBegin = SkipBlanksAndComments( pchData ? pchData : "" );
	bool bQuoted = *pchBegin == '"';
	if ( pbWasQuoted )
		*pbWasQuoted = bQuoted;

	if ( bQuoted )
	{
		++pchBegin;
		const char *pchEnd = pchBegin + strcspn( pchBegin, "\"" );
		StoreToken( pchBegin, pchEnd, pchToken, cubToken );
		// A string without a closing quote runs to the end of the text. Even an empty string ""
		// returns a pointer here, so it counts as a token.
		return *pchEnd == '"' ? pchEnd + 1 : pchEnd;
	}

	const char *pchEnd = *pchBegin ? FindEndOfWord( pchBegin, pBreaks ? *pBreaks : k_defaultBreaks ) : pchBegin;
	StoreToken( pchBegin, pchEnd, pchToken, cubToken );
	return pchEnd != pchBegin ? pchEnd : NULL;
}
