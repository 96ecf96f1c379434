#pragma once

// Conversions between UTF-8, UTF-16 and UTF-32 (wchar_t). The four converters return the size of their output in BYTES,
// including the terminator, or 0 if the text could not be converted or did not fit. With a NULL target they only return the
// size that the result needs:
//
//	int cub = Q_UTF8ToUTF32( pchText, NULL, 0 );

#include "core0/platform.h"

#include <uchar.h>

// What to do with bytes that are not valid in their encoding.
enum EStringConvertErrorPolicy
{
	k_EStringConvertErrorReplace = 0,  // write a question mark for each invalid sequence
	k_EStringConvertErrorSkip = 1,     // leave them out
	k_EStringConvertErrorFail = 2,     // fail
};

CORE0_INTERFACE int Q_UTF8ToUTF32(
	const char *pchSrc, wchar_t *pwchDest, int cubDest, EStringConvertErrorPolicy ePolicy = k_EStringConvertErrorReplace );
CORE0_INTERFACE int Q_UTF32ToUTF8(
	const wchar_t *pwchSrc, char *pchDest, int cubDest, EStringConvertErrorPolicy ePolicy = k_EStringConvertErrorReplace );
CORE0_INTERFACE int Q_UTF32ToUTF16(
	const wchar_t *pwchSrc, char16_t *pu16Dest, int cubDest, EStringConvertErrorPolicy ePolicy = k_EStringConvertErrorReplace );
CORE0_INTERFACE int Q_UTF16ToUTF32(
	const char16_t *pu16Src, wchar_t *pwchDest, int cubDest, EStringConvertErrorPolicy ePolicy = k_EStringConvertErrorReplace );

// Makes a string valid UTF-8 in place, which never makes it longer. Returns the number of invalid sequences. With
// k_EStringConvertErrorFail, an invalid string becomes empty.
CORE0_INTERFACE int Q_UnicodeRepair( char *pchText, EStringConvertErrorPolicy ePolicy = k_EStringConvertErrorReplace );

// The number of characters in a UTF-8 string.
CORE0_INTERFACE int Q_UnicodeLength( const char *pchText );

// Returns the place behind the first cCharacters characters, or the end of the string if it is shorter.
CORE0_INTERFACE char *Q_UnicodeAdvance( char *pchText, int cCharacters );

// Removes white space at both ends, including invisible characters such as no-break spaces, zero-width spaces and
// direction marks. Returns whether the string has changed.
CORE0_INTERFACE bool Q_AggressiveStripPrecedingAndTrailingWhitespace( char *pchText );

// Removes control characters, line separators and characters that override the writing direction. Returns whether the
// string has changed.
CORE0_INTERFACE bool Q_StripUnprintable( char *pchText );

// Replaces letters that look alike by one spelling, so that a word filter also finds disguised words.
class CORE0_INTERFACE CStringNormalization
{
public:
	// Replaces full-width letters, letters in special styles, and Greek and Cyrillic letters that look like Latin ones.
	// Removes accents and invisible characters. Returns false, with an empty target, if the text is not valid UTF-8 or the
	// result does not fit.
	static bool Normalize( bool bFoldCase, const char *pchSrc, char *pchDest, int cubDest );
};
