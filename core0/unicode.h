#pragma once

// UTF-8, UTF-16 and UTF-32. wchar_t is a UTF-32 unit here. Converters terminate their output and answer
// the size of all of it, terminator included, in BYTES; with a NULL target they only measure, and
// 0 means that the text could not be converted or did not fit.

#include "core0/platform.h"

#include <uchar.h>

// What becomes of a sequence that encodes no character.
enum EStringConvertErrorPolicy
{
	k_EStringConvertErrorReplace = 0,  // a question mark for each
	k_EStringConvertErrorSkip = 1,     // left out
	k_EStringConvertErrorFail = 2,     // the conversion fails
};

CORE0_INTERFACE int Q_UTF8ToUTF32(
	const char *pchSrc, wchar_t *pwchDest, int cubDest, EStringConvertErrorPolicy ePolicy = k_EStringConvertErrorReplace );
CORE0_INTERFACE int Q_UTF32ToUTF8(
	const wchar_t *pwchSrc, char *pchDest, int cubDest, EStringConvertErrorPolicy ePolicy = k_EStringConvertErrorReplace );
CORE0_INTERFACE int Q_UTF32ToUTF16(
	const wchar_t *pwchSrc, char16_t *pu16Dest, int cubDest, EStringConvertErrorPolicy ePolicy = k_EStringConvertErrorReplace );
CORE0_INTERFACE int Q_UTF16ToUTF32(
	const char16_t *pu16Src, wchar_t *pwchDest, int cubDest, EStringConvertErrorPolicy ePolicy = k_EStringConvertErrorReplace );

// Makes the text valid UTF-8 in place; it never grows, and to fail is to become empty.
// Answers how many sequences were wrong.
CORE0_INTERFACE int Q_UnicodeRepair( char *pchText, EStringConvertErrorPolicy ePolicy = k_EStringConvertErrorReplace );

// The number of characters in a UTF-8 string.
CORE0_INTERFACE int Q_UnicodeLength( const char *pchText );

// Where character number cCharacters begins, or the text's end.
CORE0_INTERFACE char *Q_UnicodeAdvance( char *pchText, int cCharacters );

// Also takes what only looks blank: no-break and zero-width spaces, direction marks and their like.
// True when the text changed.
CORE0_INTERFACE bool Q_AggressiveStripPrecedingAndTrailingWhitespace( char *pchText );

// Takes out control characters, line separators and what overrides the direction of writing.
// True when the text changed.
CORE0_INTERFACE bool Q_StripUnprintable( char *pchText );

// Maps what looks alike to one spelling, so that a word is found whatever letters it is written with.
class CORE0_INTERFACE CStringNormalization
{
public:
	// Full-width and styled letters, accents, invisible characters, and Greek and Cyrillic twins of Latin
	// letters. False when the text is no UTF-8 or the result does not fit; the target is then empty.
	static bool Normalize( bool bFoldCase, const char *pchSrc, char *pchDest, int cubDest );
};
