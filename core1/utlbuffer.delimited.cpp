// CUtlBuffer's quoted strings.

#include "core1/utlbuffer.h"

#include "core0/dbg.h"
#include "core1/utlcharconversion.h"

#include <algorithm>
#include <string>

namespace
{

// Returns the character that an escape stands for, and the length of the escape. FindConversion needs a terminated string, so it
// gets a copy of the text.
char ReadEscape( const CUtlCharConversion &conv, std::string_view text, int *pcchUsed )
{
	*pcchUsed = 0;
	// Limits the copy to the longest possible escape, so that a long text is not copied for each
	// one.
	text = text.substr( 0, conv.MaxConversionLength() );
	return text.empty() ? '\0' : conv.FindConversion( std::string( text ).c_str(), pcchUsed );
}

// Returns the number of characters before the next one that may begin an escape or the delimiter.
int CountPlainChars( const CUtlCharConversion &conv, std::string_view text )
{
	// Compares only the first character of the delimiter. With a longer delimiter this may stop
	// too early, so the caller must still test for all of it.
	auto itSpecial = std::ranges::find_if( text, [chEscape = conv.GetEscapeChar(), chQuote = conv.GetDelimiter()[0]]( char ch ) {
		return ch == chEscape || ch == chQuote;
	} );
	return int( itSpecial - text.begin() );
}

}  // namespace

void CUtlBuffer::PutDelimitedChar( const CUtlCharConversion *pConv, char c )
{
	const char *pchReplacement = IsText() && pConv ? pConv->GetConversionString( c ) : NULL;
	if ( !pchReplacement )
	{
		PutChar( c );
		return;
	}
	// An escape is the escape character followed by the table's replacement. If the table maps a
	// newline to "n" and escapes with a backslash, the newline is written as those two characters.
	PutChar( pConv->GetEscapeChar() );
	Put( pchReplacement, pConv->GetConversionLength( c ) );
}

void CUtlBuffer::PutDelimitedString( const CUtlCharConversion *pConv, const char *pString )
{
	if ( !IsText() || !pConv )
	{
		PutString( pString );
		return;
	}

	PutIndentation();
	Put( pConv->GetDelimiter(), pConv->GetDelimiterLength() );
	for ( const char *pch = pString ? pString : ""; *pch; )
	{
		// Collects the longest run that needs no escape, so that it is written in one call.
		const char *pchPlain = pch;
		while ( *pch && !pConv->GetConversionString( *pch ) )
			++pch;
		PutText( { pchPlain, pch } );
		if ( *pch )
			PutDelimitedChar( pConv, *pch++ );
	}
	PutIndentation();
	Put( pConv->GetDelimiter(), pConv->GetDelimiterLength() );
}

char CUtlBuffer::GetDelimitedCharInternal( const CUtlCharConversion *pConv )
{
	char c = GetChar();
	if ( c != pConv->GetEscapeChar() )
		return c;
	int cchUsed;
	// GetChar has already consumed the escape character, so the remaining text starts just behind
	// it. If nothing follows, the result is 0 and the length is 0.
	c = ReadEscape( *pConv, PeekRemaining(), &cchUsed );
	m_Get += cchUsed;
	return c;
}

char CUtlBuffer::GetDelimitedChar( const CUtlCharConversion *pConv )
{
	return IsText() && pConv ? GetDelimitedCharInternal( pConv ) : GetChar();
}

void CUtlBuffer::GetDelimitedString( const CUtlCharConversion *pConv, char *pString, int nMaxChars )
{
	if ( !IsText() || !pConv )
	{
		GetString( pString, nMaxChars );
		return;
	}
	if ( nMaxChars < 0 )
		return;
	if ( !IsValid() )
	{
		pString[0] = '\0';
		return;
	}

	Assert( pConv && pConv->GetDelimiterLength() > 0 );
	std::string_view delimiter( pConv->GetDelimiter(), pConv->GetDelimiterLength() );
	EatWhiteSpace();
	if ( !IsValid() || !PeekRemaining().starts_with( delimiter ) )
		return;
	m_Get += delimiter.size();

	// Keeps one character for the terminator, so nMaxChars 1 leaves no room for text.
	int cchRoom = ( nMaxChars == 0 ? INT32_MAX : nMaxChars ) - 1;
	while ( IsValid() )
	{
		std::string_view rest = PeekRemaining();
		int cchPlain = CountPlainChars( *pConv, rest );
		int cchKept = int( rest.copy( pString, std::min( cchPlain, cchRoom ) ) );
		pString += cchKept;
		cchRoom -= cchKept;
		// Moves past the whole run, including what did not fit. With nMaxChars 4 and the run
		// "abcdef", 3 characters are copied and the position moves by 6.
		m_Get += cchPlain;
		if ( rest.substr( cchPlain ).starts_with( delimiter ) )
		{
			m_Get += delimiter.size();
			break;
		}

		// Reached at an escape, at a character that only resembles the delimiter's start, or at
		// the end of the data. At the end, GetChar sets the get error, which stops the loop and
		// keeps c out of the result.
		char c = GetDelimitedCharInternal( pConv );
		if ( IsValid() && cchRoom > 0 )
		{
			*pString++ = c;
			--cchRoom;
		}
	}
	*pString = '\0';
}

int CUtlBuffer::PeekDelimitedStringLength( const CUtlCharConversion *pConv, bool bActualSize )
{
	if ( !IsText() || !pConv )
		return PeekStringLength();

	std::string_view delimiter( pConv->GetDelimiter(), pConv->GetDelimiterLength() );
	std::string_view quoted = PeekRemaining().substr( PeekWhiteSpace( 0 ) );
	if ( !quoted.starts_with( delimiter ) )
		return 0;

	int cchYielded = 0;
	std::string_view rest = quoted.substr( delimiter.size() );
	// Each pass consumes one decoded character, which takes 1 + cchEscape bytes.
	for ( ; !rest.empty() && !rest.starts_with( delimiter ); ++cchYielded )
	{
		int cchEscape = 0;
		if ( rest[0] == pConv->GetEscapeChar() )
			ReadEscape( *pConv, rest.substr( 1 ), &cchEscape );
		rest.remove_prefix( 1 + cchEscape );
	}
	// If a quoted a, escaped newline and b take 6 bytes with their quotes, the decoded result is 3
	// + 1 = 4 and the other is 5 + 1 + 1 = 7. The closing delimiter is counted even if the data
	// ends before it.
	return ( bActualSize ? cchYielded : int( quoted.size() - rest.size() + delimiter.size() ) ) + 1;
}
