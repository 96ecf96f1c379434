#pragma once

// Text in fixed buffers and text as numbers. Writers take the buffer's whole size, cut what does not
// fit at size - 1 and always terminate; with a size of 0 they write nothing. Numbers have the "C"
// form whatever locale the host has set. Letters without regard to case means ASCII letters.

#include "core0/platform.h"

#include <string.h>

// Copying and joining.
CORE0_INTERFACE void Q_strncpy( char *pchDest, const char *pchSrc, int cubDest );
CORE0_INTERFACE void Q_strncat( char *pchDest, const char *pchSrc, int cubDest );  // joined text, cut to the buffer
inline int Q_strlen( const char *pch )
{
	return static_cast< int >( strlen( pch ) );
}

// Formatting. They answer the length of what was written.
CORE0_INTERFACE int Q_snprintf( char *pchDest, int cubDest, const char *pchFormat, ... ) PRINTF_FORMAT( 3, 4 );
CORE0_INTERFACE int Q_vsnprintf( char *pchDest, int cubDest, const char *pchFormat, va_list args ) PRINTF_FORMAT( 3, 0 );
CORE0_INTERFACE int Q_vsnprintfRet( char *pchDest, int cubDest, const char *pchFormat, va_list args, bool *pbTruncated )
	PRINTF_FORMAT( 3, 0 );

// The amount with a unit: "1.50 MB" for two digits and units of 1024. The text lives until the thread's
// next eight calls.
CORE0_INTERFACE const char *Q_pretifymem( double flAmount, int cDigits, bool bBinaryUnits );

// Comparing: 0 for equal, else the sign of the first difference. At most cch characters are looked at.
CORE0_INTERFACE int Q_strncmp( const char *pchA, const char *pchB, int cch );
CORE0_INTERFACE int Q_strnicmp( const char *pchA, const char *pchB, int cch );
CORE0_INTERFACE int Q_stricmp( const char *pchA, const char *pchB );

// Searching. NULL when it is not there; Q_strn... look at the first cch characters only.
CORE0_INTERFACE const char *Q_stristr( const char *pchText, const char *pchSearch );
CORE0_INTERFACE const char *Q_strnistr( const char *pchText, const char *pchSearch, int cch );
CORE0_INTERFACE const char *Q_strnchr( const char *pchText, char ch, int cch );
inline char *Q_stristr( char *pchText, const char *pchSearch )
{
	return const_cast< char * >( Q_stristr( static_cast< const char * >( pchText ), pchSearch ) );
}

// What follows the prefix, which must match in every letter; NULL when it does not.
CORE0_INTERFACE const char *StringAfterPrefix( const char *pchText, const char *pchPrefix );

// Changing in place.
inline int Q_tolower( int ch )
{
	return ch >= 'A' && ch <= 'Z' ? ch + ( 'a' - 'A' ) : ch;
}
CORE0_INTERFACE char *_strlwr( char *pchText );
CORE0_INTERFACE int Q_StrTrim( char *pchText );  // leading and trailing white space; answers the new length
CORE0_INTERFACE bool Q_StripPrecedingAndTrailingWhitespace( char *pchText );  // true when it changed

// The text with every occurrence replaced. False when the result was cut, which is then what fits.
CORE0_INTERFACE bool Q_StrSubst(
	const char *pchText, const char *pchFrom, const char *pchTo, char *pchDest, int cubDest, bool bCaseSensitive = false );

// The pieces between separators, each up to cubPiece - 1 characters, one behind the other in an array of
// cPieces rows. Empty pieces count. Answers how many there are, also when fewer fit.
CORE0_INTERFACE int Q_SplitString( const char *pchText, char chSeparator, char *pchPieces, int cubPiece, int cPieces );

// True for the domain itself and for hosts below it; a dot before the domain is not looked at.
CORE0_INTERFACE bool Q_URLContainsDomain( const char *pchURL, const char *pchDomain );

// Numbers from text: leading white space, a sign, digits. ppchEnd, where wanted, receives where reading
// stopped: the text's start when there was no number. Values beyond the type give its nearest limit.
CORE0_INTERFACE int32 Q_atoi( const char *pchText, const char **ppchEnd = NULL );
CORE0_INTERFACE double Q_atof( const char *pchText, const char **ppchEnd = NULL );
CORE0_INTERFACE uint64 Q_strtoui64( const char *pchText, const char **ppchEnd, int nBase );
CORE0_INTERFACE int64 Q_strtoi64( const char *pchText, const char **ppchEnd, int nBase );
CORE0_INTERFACE uint64 Q_wcstoui64( const wchar_t *pwchText, const wchar_t **ppwchEnd, int nBase );

// Two lower-case digits a byte; writes what fits whole. Reading takes either case and stops at the first
// pair that is none; answers how many bytes it wrote.
CORE0_INTERFACE void Q_binarytohex( const void *pvData, int cubData, char *pchDest, int cubDest );
CORE0_INTERFACE int Q_hextobinary( const char *pchHex, int cchHex, void *pvDest, int cubDest );

// Sorts with a context that the comparison receives first.
CORE0_INTERFACE void Q_qsort_s( void *pvBase, size_t cElements, size_t cubElement,
	int ( *pfnCompare )( void *, const void *, const void * ), void *pvContext );
