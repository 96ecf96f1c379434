#pragma once

// Text in fixed buffers and text as numbers. Writers take the buffer's whole size, cut what does not
// fit at size - 1 and always terminate; with a size of 0 they write nothing. Numbers have the "C"
// form whatever locale the host has set. Letters without regard to case means ASCII letters.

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

// Formatting. They answer the length of what was written.
CORE0_INTERFACE int Q_snprintf( char *pchDest, int cubDest, const char *pchFormat, ... ) PRINTF_FORMAT( 3, 4 );
CORE0_INTERFACE int Q_vsnprintf( char *pchDest, int cubDest, const char *pchFormat, va_list args ) PRINTF_FORMAT( 3, 0 );
CORE0_INTERFACE int Q_vsnprintfRet( char *pchDest, int cubDest, const char *pchFormat, va_list args, bool *pbTruncated )
	PRINTF_FORMAT( 3, 0 );

// Into a block of the text's size, which the caller frees. As vasprintf: -1 on failure; the text is then NULL.
CORE0_INTERFACE int Q_vasprintf( char **ppchText, const char *pchFormat, va_list args ) PRINTF_FORMAT( 2, 0 );

// The amount with a unit: "1.50 MB" for two digits and units of 1024. The text lives until the thread's
// next eight calls.
CORE0_INTERFACE const char *Q_pretifymem( double flAmount, int cDigits, bool bBinaryUnits );

// Blank, tab, line ends, form feed and vertical tab, in any locale.
constexpr bool Q_isspace( int ch )
{
	return ch == ' ' || ( ch >= '\t' && ch <= '\r' );
}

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
constexpr int Q_tolower( int ch )
{
	return ch >= 'A' && ch <= 'Z' ? ch + ( 'a' - 'A' ) : ch;
}
CORE0_INTERFACE char *_strlwr( char *pchText );
CORE0_INTERFACE int Q_StrTrim( char *pchText );  // leading and trailing white space; answers the new length
CORE0_INTERFACE bool Q_StripPrecedingAndTrailingWhitespace( char *pchText );  // true when it changed

// The text with every occurrence replaced. False when the result was cut, which is then what fits.
CORE0_INTERFACE bool Q_StrSubst(
	const char *pchText, const char *pchFrom, const char *pchTo, char *pchDest, int cubDest, bool bCaseSensitive = false );

// The pieces between separators, as views of the text. Empty pieces are left out.
CORE0_INTERFACE std::vector< std::string_view > Q_SplitString( std::string_view text, char chSeparator );

// Numbers from text: leading white space, a sign, digits. ppchEnd, where wanted, receives where reading
// stopped: the text's start when there was no number. Values beyond the type give its nearest limit;
// a minus before an unsigned number negates it in two's complement.
CORE0_INTERFACE int32 Q_atoi( const char *pchText, const char **ppchEnd = NULL );
CORE0_INTERFACE double Q_atof( const char *pchText, const char **ppchEnd = NULL );
CORE0_INTERFACE uint64 Q_strtoui64( const char *pchText, const char **ppchEnd, int nBase );
CORE0_INTERFACE int64 Q_strtoi64( const char *pchText, const char **ppchEnd, int nBase );
CORE0_INTERFACE uint64 Q_wcstoui64( const wchar_t *pwchText, const wchar_t **ppwchEnd, int nBase );

// Two lower-case digits a byte; writes what fits whole. Reading takes either case and stops at the first
// pair that is none; answers how many bytes it wrote.
CORE0_INTERFACE void Q_binarytohex( const void *pvData, int cubData, char *pchDest, int cubDest );
CORE0_INTERFACE int Q_hextobinary( const char *pchHex, int cchHex, void *pvDest, int cubDest );

// 0 to 15, or -1 for what is no hexadecimal digit.
constexpr int Q_HexDigitValue( char ch )
{
	if ( ch >= '0' && ch <= '9' )
		return ch - '0';
	int chLower = Q_tolower( ch );
	return chLower >= 'a' && chLower <= 'f' ? chLower - 'a' + 10 : -1;
}

// Sorts with a context that the comparison receives first.
CORE0_INTERFACE void Q_qsort_s( void *pvBase, size_t cElements, size_t cubElement,
	int ( *pfnCompare )( void *, const void *, const void * ), void *pvContext );
