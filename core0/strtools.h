#pragma once

// Strings in fixed buffers, and conversions between strings and numbers.
//
//  - Functions that write take the buffer's whole size. They cut a string that is too long and always terminate it. With
//    a size of 0 they write nothing.
//  - Numbers have a decimal point, whatever locale the host program has set.
//  - Where case is ignored, it is ignored for ASCII letters only.

#include "core0/platform.h"

#include <string.h>
#include <string_view>
#include <vector>

// Copying and joining.
CORE0_INTERFACE void Q_strncpy( char *pchDest, const char *pchSrc, int cubDest );
CORE0_INTERFACE void Q_strncat( char *pchDest, const char *pchSrc, int cubDest );  // joined text, cut to the buffer
inline int Q_strlen( const char *pch )
{
	return static_cast< int >( strlen( pch ) );
}

// Formatting. These return the length of the string in the buffer, which may have been cut.
CORE0_INTERFACE int Q_snprintf( char *pchDest, int cubDest, const char *pchFormat, ... ) PRINTF_FORMAT( 3, 4 );
CORE0_INTERFACE int Q_vsnprintf( char *pchDest, int cubDest, const char *pchFormat, va_list args ) PRINTF_FORMAT( 3, 0 );
CORE0_INTERFACE int Q_vsnprintfRet( char *pchDest, int cubDest, const char *pchFormat, va_list args, bool *pbTruncated )
	PRINTF_FORMAT( 3, 0 );

// Formats into a new block, which the caller frees. Returns the length, or -1 on failure; *ppchText is then NULL.
CORE0_INTERFACE int Q_vasprintf( char **ppchText, const char *pchFormat, va_list args ) PRINTF_FORMAT( 2, 0 );

// Returns an amount with its unit, such as "1.50 MB" for two digits and units of 1024. The string lasts until the thread
// has called this function eight more times.
CORE0_INTERFACE const char *Q_pretifymem( double flAmount, int cDigits, bool bBinaryUnits );

// Blank, tab, line ends, form feed and vertical tab, in any locale.
constexpr bool Q_isspace( int ch )
{
	return ch == ' ' || ( ch >= '\t' && ch <= '\r' );
}

// Comparing: 0 if the strings are equal, else negative or positive by their order. cch is the most characters to compare.
CORE0_INTERFACE int Q_strncmp( const char *pchA, const char *pchB, int cch );
CORE0_INTERFACE int Q_strnicmp( const char *pchA, const char *pchB, int cch );
CORE0_INTERFACE int Q_stricmp( const char *pchA, const char *pchB );

// Searching. These return NULL if nothing is found. cch is the most characters to search.
CORE0_INTERFACE const char *Q_stristr( const char *pchText, const char *pchSearch );
CORE0_INTERFACE const char *Q_strnistr( const char *pchText, const char *pchSearch, int cch );
CORE0_INTERFACE const char *Q_strnchr( const char *pchText, char ch, int cch );
inline char *Q_stristr( char *pchText, const char *pchSearch )
{
	return const_cast< char * >( Q_stristr( static_cast< const char * >( pchText ), pchSearch ) );
}

// Returns the rest of the string after the prefix, or NULL if the string does not begin with the prefix in its exact case.
CORE0_INTERFACE const char *StringAfterPrefix( const char *pchText, const char *pchPrefix );

// Changing in place.
constexpr int Q_tolower( int ch )
{
	return ch >= 'A' && ch <= 'Z' ? ch + ( 'a' - 'A' ) : ch;
}
CORE0_INTERFACE char *_strlwr( char *pchText );
CORE0_INTERFACE int Q_StrTrim( char *pchText );  // removes white space at both ends, returns the new length
CORE0_INTERFACE bool Q_StripPrecedingAndTrailingWhitespace( char *pchText );  // returns whether the string has changed

// Copies the text with every pchFrom replaced by pchTo. Returns false if the result did not fit and was cut.
CORE0_INTERFACE bool Q_StrSubst(
	const char *pchText, const char *pchFrom, const char *pchTo, char *pchDest, int cubDest, bool bCaseSensitive = false );

// Returns the pieces between the separators, as views of the text. Empty pieces are left out.
CORE0_INTERFACE std::vector< std::string_view > Q_SplitString( std::string_view text, char chSeparator );

// Reading numbers: white space, a sign, digits. *ppchEnd receives the place behind the number, or the start of the string if
// there is no number. A value outside the type's range gives the nearest limit. "-1" read as an unsigned number gives the
// largest value.
CORE0_INTERFACE int32 Q_atoi( const char *pchText, const char **ppchEnd = NULL );
CORE0_INTERFACE double Q_atof( const char *pchText, const char **ppchEnd = NULL );
CORE0_INTERFACE uint64 Q_strtoui64( const char *pchText, const char **ppchEnd, int nBase );
CORE0_INTERFACE int64 Q_strtoi64( const char *pchText, const char **ppchEnd, int nBase );
CORE0_INTERFACE uint64 Q_wcstoui64( const wchar_t *pwchText, const wchar_t **ppwchEnd, int nBase );

// Bytes as hexadecimal digits, two for each byte. Q_binarytohex writes lower-case digits, and as many whole bytes as fit.
// Q_hextobinary reads both cases, stops at the first pair that is not hexadecimal, and returns the number of bytes written.
CORE0_INTERFACE void Q_binarytohex( const void *pvData, int cubData, char *pchDest, int cubDest );
CORE0_INTERFACE int Q_hextobinary( const char *pchHex, int cchHex, void *pvDest, int cubDest );

// Returns 0 to 15, or -1 if the character is not a hexadecimal digit.
constexpr int Q_HexDigitValue( char ch )
{
	if ( ch >= '0' && ch <= '9' )
		return ch - '0';
	int chLower = Q_tolower( ch );
	return chLower >= 'a' && chLower <= 'f' ? chLower - 'a' + 10 : -1;
}

// Sorts like qsort. pfnCompare receives pvContext as its first argument.
CORE0_INTERFACE void Q_qsort_s( void *pvBase, size_t cElements, size_t cubElement,
	int ( *pfnCompare )( void *, const void *, const void * ), void *pvContext );
