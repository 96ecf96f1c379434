/*
 * Converts text between UTF-8, UTF-16 and UTF-32, and repairs, measures, trims and normalises
 * UTF-8. It all rests on the Decode overloads, which read one character, or give k_uchInvalid for
 * a wrong sequence, and advance the caller's pointer. Convert pairs a decoder with an encoder,
 * both chosen by the pointer types, while ReplaceCharacters edits a string in place by a predicate
 * on decoded characters. Source texts must be terminated, because the loops look for a NUL and
 * take no source length.
 */
#include "core0/unicode.h"

#include "core0/strtools.h"

#include <algorithm>
#include <bit>
#include <limits.h>
#include <stdlib.h>
#include <string>
#include <utf8proc.h>

namespace
{
// Lies above k_uchLast, so no valid character can equal it.
constexpr char32_t k_uchInvalid = 0xFFFFFFFF;
constexpr char32_t k_uchReplacement = '?';
constexpr char32_t k_uchLast = 0x10FFFF;
constexpr char32_t k_uchFirstBeyond16Bits = 0x10000;
constexpr char32_t k_uchHighSurrogates = 0xD800;
constexpr char32_t k_uchLowSurrogates = 0xDC00;
constexpr int k_cSurrogateBits = 10;
constexpr char32_t k_cSurrogates = 1 << k_cSurrogateBits;  // of each kind
constexpr int k_cMaxUnits = 4;                             // of one character, in any encoding

constexpr char32_t CharacterOrInvalid( char32_t uch )
{
	// The subtraction is unsigned, so one comparison tests both ends: 0xD800 to 0xDFFF give 0 to
	// 0x7FF, and anything smaller wraps to a huge number.
	bool bSurrogate = uch - k_uchHighSurrogates < 2 * k_cSurrogates;
	return uch > k_uchLast || bSurrogate ? k_uchInvalid : uch;
}

// The three decoders read one character or one invalid sequence, and move the pointer behind it. They never move past a
// terminator inside a sequence.
char32_t Decode( const char *&pch )
{
	// Refuses sequences longer than their character needs: C0 AF decodes to 0x2F, below the 0x80
	// that two bytes must reach.
	static constexpr char32_t k_rguchSmallest[] = { 0, 0, 0x80, 0x800, k_uchFirstBeyond16Bits };  // by length

	uint8 ubLead = *pch++;
	// The leading one bits give the length: 0xE2 is 11100010, so three bytes. A single one bit
	// marks a continuation byte without its lead.
	int cub = std::countl_one( ubLead );
	if ( cub == 0 )
		return ubLead;
	if ( cub == 1 || cub > k_cMaxUnits )
		return k_uchInvalid;

	// Keeps the lead's payload bits. E2 82 AC yields 0x2, then 0x82, then 0x20AC.
	char32_t uch = ubLead & ( 0x7F >> cub );
	for ( int i = 1; i < cub; i++ )
	{
		// The byte that does not fit is left unread, since it may begin the next character or be
		// the terminator.
		if ( ( *pch & 0xC0 ) != 0x80 )
			return k_uchInvalid;
		uch = uch << 6 | ( *pch++ & 0x3F );
	}
	return uch < k_rguchSmallest[cub] ? k_uchInvalid : CharacterOrInvalid( uch );
}

char32_t Decode( const char16_t *&pu16 )
{
	char32_t uchFirst = *pu16++;
	char32_t unHigh = uchFirst - k_uchHighSurrogates;
	// A low surrogate without a high one also comes here, and CharacterOrInvalid refuses it.
	if ( unHigh >= k_cSurrogates )
		return CharacterOrInvalid( uchFirst );

	char32_t unLow = *pu16 - k_uchLowSurrogates;
	if ( unLow >= k_cSurrogates )
		return k_uchInvalid;
	pu16++;
	// D83D DE00 gives 0x3D and 0x200, hence 0x10000 + 0xF600 = 0x1F600.
	return k_uchFirstBeyond16Bits + ( unHigh << k_cSurrogateBits | unLow );
}

char32_t Decode( const wchar_t *&pwch )
{
	return CharacterOrInvalid( *pwch++ );
}

// The three encoders return the number of units written.
int Encode( char32_t uch, char *pch )
{
	return utf8proc_encode_char( uch, reinterpret_cast< uint8 * >( pch ) );
}

int Encode( char32_t uch, char16_t *pu16 )
{
	if ( uch < k_uchFirstBeyond16Bits )
	{
		pu16[0] = uch;
		return 1;
	}
	pu16[0] = k_uchHighSurrogates + ( uch - k_uchFirstBeyond16Bits ) / k_cSurrogates;
	pu16[1] = k_uchLowSurrogates + ( uch - k_uchFirstBeyond16Bits ) % k_cSurrogates;
	return 2;
}

int Encode( char32_t uch, wchar_t *pwch )
{
	pwch[0] = uch;
	return 1;
}

// On failure, the target holds the characters that were converted before.
template < class TSrc, class TDest >
int Convert( const TSrc *pSrc, TDest *pDest, int cubDest, EStringConvertErrorPolicy ePolicy )
{
	// Without a target, the limit is the number of units whose size in bytes still fits the
	// returned int.
	const int cUnitsMax = ( pDest ? cubDest : INT_MAX ) / static_cast< int >( sizeof( TDest ) );
	if ( cUnitsMax <= 0 )
		return 0;

	int cUnits = 0;
	bool bSuccess = true;
	while ( *pSrc )
	{
		char32_t uch = Decode( pSrc );
		bool bWrong = uch == k_uchInvalid;
		if ( bWrong && ePolicy == k_EStringConvertErrorSkip )
			continue;

		TDest rgUnits[k_cMaxUnits];
		int cNew = Encode( bWrong ? k_uchReplacement : uch, rgUnits );
		// Strictly less, to leave one unit for the terminator: in 4 units "abc" fits, but "abcd"
		// fails at the "d". A character's units are written together or not at all.
		bSuccess = cNew < cUnitsMax - cUnits && !( bWrong && ePolicy == k_EStringConvertErrorFail );
		if ( !bSuccess )
			break;
		if ( pDest )
			std::copy_n( rgUnits, cNew, pDest + cUnits );
		cUnits += cNew;
	}
	if ( pDest )
		pDest[cUnits] = 0;
	return bSuccess ? ( cUnits + 1 ) * sizeof( TDest ) : 0;
}

// Replaces each character for which bReplace returns true by chInstead, or removes it if chInstead is NUL. Returns the number
// of such characters.
template < class TPredicate >
int ReplaceCharacters( char *pchText, TPredicate bReplace, char chInstead )
{
	int cReplaced = 0;
	// Reading and writing share the buffer. Each sequence has at least one byte and is replaced by
	// at most one, so the write position never passes the read position.
	char *pchWrite = pchText;
	for ( const char *pchRead = pchText; *pchRead; )
	{
		const char *pchCharacter = pchRead;
		if ( !bReplace( Decode( pchRead ) ) )
		{
			while ( pchCharacter < pchRead )
				*pchWrite++ = *pchCharacter++;
			continue;
		}
		cReplaced++;
		if ( chInstead )
			*pchWrite++ = chInstead;
	}
	*pchWrite = '\0';
	return cReplaced;
}

utf8proc_category_t Category( char32_t uch )
{
	// An invalid sequence counts as unassigned, so neither predicate below matches it: stripping
	// keeps such bytes, and trimming stops at them.
	return uch == k_uchInvalid ? UTF8PROC_CATEGORY_CN : utf8proc_category( uch );
}

bool BIsUnprintable( char32_t uch )
{
	constexpr std::u32string_view k_directionOverrides = U"\u202A\u202B\u202C\u202D\u202E\u2066\u2067\u2068\u2069";
	utf8proc_category_t eCategory = Category( uch );
	// Category CC includes tab and line feed, so these count as unprintable too. The direction
	// characters are listed singly because their category, CF, also holds characters that must
	// stay, such as the zero-width joiner.
	return eCategory == UTF8PROC_CATEGORY_CC || eCategory == UTF8PROC_CATEGORY_ZL || eCategory == UTF8PROC_CATEGORY_ZP ||
		k_directionOverrides.find( uch ) != k_directionOverrides.npos;
}

bool BLooksBlank( char32_t uch )
{
	// Letters and symbols by their category, but drawn as nothing: the Hangul fillers and the empty Braille cell.
	constexpr std::u32string_view k_fillers = U"\u115F\u1160\u3164\uFFA0\u2800";
	utf8proc_category_t eCategory = Category( uch );
	return eCategory == UTF8PROC_CATEGORY_ZS || eCategory == UTF8PROC_CATEGORY_CF || BIsUnprintable( uch ) ||
		k_fillers.find( uch ) != k_fillers.npos;
}

// Unicode's own normalisation keeps the scripts apart, however alike their letters are drawn.
char32_t LatinTwin( char32_t uch )
{
	// The two strings run in parallel, and a letter's index in one finds its twin in the other:
	// Cyrillic "Н" is at 8, as is "H". A new pair must go to the same place in both.
	struct Twins_t
	{
		std::u32string_view m_foreign;
		std::string_view m_latin;
	};
	static constexpr Twins_t k_rgTwins[] = {
		{ U"АВЕЅІЈКМНОРСТХУ", "ABESIJKMHOPCTXY" },  // Cyrillic
		{ U"аеѕіјорсхуԁһ", "aesijopcxydh" },
		{ U"ΑΒΕΖΗΙΚΜΝΟΡΤΥΧ", "ABEZHIKMNOPTYX" },  // Greek
		{ U"αικνορυ", "aikvopu" },
	};
	for ( const Twins_t &twins : k_rgTwins )
	{
		size_t i = twins.m_foreign.find( uch );
		if ( i != twins.m_foreign.npos )
			return twins.m_latin[i];
	}
	return uch;
}
}  // namespace

int Q_UTF8ToUTF32( const char *pchSrc, wchar_t *pwchDest, int cubDest, EStringConvertErrorPolicy ePolicy )
{
	return Convert( pchSrc, pwchDest, cubDest, ePolicy );
}

int Q_UTF32ToUTF8( const wchar_t *pwchSrc, char *pchDest, int cubDest, EStringConvertErrorPolicy ePolicy )
{
	return Convert( pwchSrc, pchDest, cubDest, ePolicy );
}

int Q_UTF32ToUTF16( const wchar_t *pwchSrc, char16_t *pu16Dest, int cubDest, EStringConvertErrorPolicy ePolicy )
{
	return Convert( pwchSrc, pu16Dest, cubDest, ePolicy );
}

int Q_UTF16ToUTF32( const char16_t *pu16Src, wchar_t *pwchDest, int cubDest, EStringConvertErrorPolicy ePolicy )
{
	return Convert( pu16Src, pwchDest, cubDest, ePolicy );
}

int Q_UnicodeRepair( char *pchText, EStringConvertErrorPolicy ePolicy )
{
	// NUL tells ReplaceCharacters to remove the sequence, which serves both skipping and failing.
	char chInstead = ePolicy == k_EStringConvertErrorReplace ? k_uchReplacement : '\0';
	int cWrong = ReplaceCharacters(
		pchText, []( char32_t uch ) { return uch == k_uchInvalid; }, chInstead );
	// The text is emptied only after the count is complete, so the caller still learns how many
	// sequences were wrong.
	if ( cWrong > 0 && ePolicy == k_EStringConvertErrorFail )
		pchText[0] = '\0';
	return cWrong;
}

int Q_UnicodeLength( const char *pchText )
{
	int cCharacters = 0;
	// An invalid sequence counts as one character, as it does in Q_UnicodeAdvance, so the results
	// of the two can be combined.
	for ( ; *pchText; cCharacters++ )
		Decode( pchText );
	return cCharacters;
}

char *Q_UnicodeAdvance( char *pchText, int cCharacters )
{
	const char *pch = pchText;
	for ( int i = 0; i < cCharacters && *pch; i++ )
		Decode( pch );
	return pchText + ( pch - pchText );
}

bool Q_AggressiveStripPrecedingAndTrailingWhitespace( char *pchText )
{
	// Become the start of the first visible character and the end of the last one. Blanks between
	// them are kept.
	const char *pchBegin = NULL;
	const char *pchEnd = NULL;
	const char *pch = pchText;
	while ( *pch )
	{
		const char *pchCharacter = pch;
		if ( BLooksBlank( Decode( pch ) ) )
			continue;
		pchBegin = pchBegin ? pchBegin : pchCharacter;
		pchEnd = pch;
	}

	// If nothing is visible, both pointers are still NULL, the length is 0 and the text becomes
	// empty.
	int cchKept = pchEnd - pchBegin;
	Q_strncpy( pchText, pchBegin ? pchBegin : "", cchKept + 1 );
	return cchKept != pch - pchText;
}

bool Q_StripUnprintable( char *pchText )
{
	return ReplaceCharacters( pchText, BIsUnprintable, '\0' ) > 0;
}

bool CStringNormalization::Normalize( bool bFoldCase, const char *pchSrc, char *pchDest, int cubDest )
{
	// COMPAT turns full-width and styled letters into plain ones. STRIPMARK drops accents and
	// needs COMPOSE or DECOMPOSE beside it.
	int nOptions = UTF8PROC_NULLTERM | UTF8PROC_COMPAT | UTF8PROC_COMPOSE | UTF8PROC_STRIPMARK | UTF8PROC_IGNORE;
	if ( bFoldCase )
		nOptions |= UTF8PROC_CASEFOLD;

	uint8 *pubMapped = NULL;
	// With NULLTERM the length argument is ignored. The library allocates the result, which must
	// be released with free, and returns a negative number on invalid UTF-8.
	auto cubMapped = utf8proc_map( reinterpret_cast< const uint8 * >( pchSrc ), 0, &pubMapped, utf8proc_option_t( nOptions ) );
	std::wstring wstrLatin;
	// The size is tested first, because after an error there is no mapped text to read.
	for ( const char *pch = reinterpret_cast< char * >( pubMapped ); cubMapped > 0 && *pch; )
		wstrLatin += LatinTwin( Decode( pch ) );
	free( pubMapped );

	// An empty result still succeeds, since the converter counts the terminator and returns 1.
	if ( cubMapped >= 0 && Q_UTF32ToUTF8( wstrLatin.c_str(), pchDest, cubDest ) > 0 )
		return true;
	Q_strncpy( pchDest, "", cubDest );
	return false;
}
