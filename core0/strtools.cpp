#include "core0/strtools.h"

#include "core0/clocale.h"

#include <algorithm>
#include <iterator>
#include <limits.h>
#include <math.h>
#include <stdio.h>
#include <stdlib.h>
#include <wchar.h>

namespace
{
// While one of these exists, the calling thread does not see the host's locale.
class CLocaleScope
{
public:
	CLocaleScope() = default;
	~CLocaleScope() { uselocale( m_localeBefore ); }

private:
	locale_t m_localeBefore = uselocale( CLocale() );
};

// The string, cut to cchMax characters.
std::string_view Leading( const char *pchText, int cchMax )
{
	return std::string_view( pchText, strnlen( pchText, std::max( cchMax, 0 ) ) );
}

// Calls one of the C library's parsers, whose end pointer is not const.
template < class TChar, class TParser, class... TArgs >
auto ParseNumber( TParser pfnParse, const TChar *pchText, const TChar **ppchEnd, TArgs... args )
{
	return pfnParse( pchText, const_cast< TChar ** >( ppchEnd ), args..., CLocale() );
}
}  // namespace

void Q_strncpy( char *pchDest, const char *pchSrc, int cubDest )
{
	if ( cubDest <= 0 )
		return;
	size_t cch = strnlen( pchSrc, cubDest - 1 );
	memmove( pchDest, pchSrc, cch );
	pchDest[cch] = '\0';
}

void Q_strncat( char *pchDest, const char *pchSrc, int cubDest )
{
	if ( cubDest <= 0 )
		return;
	int cchDest = strnlen( pchDest, cubDest - 1 );
	Q_strncpy( pchDest + cchDest, pchSrc, cubDest - cchDest );
}

int Q_snprintf( char *pchDest, int cubDest, const char *pchFormat, ... )
{
	va_list args;
	va_start( args, pchFormat );
	int cch = Q_vsnprintf( pchDest, cubDest, pchFormat, args );
	va_end( args );
	return cch;
}

int Q_vsnprintf( char *pchDest, int cubDest, const char *pchFormat, va_list args )
{
	return Q_vsnprintfRet( pchDest, cubDest, pchFormat, args, NULL );
}

int Q_vsnprintfRet( char *pchDest, int cubDest, const char *pchFormat, va_list args, bool *pbTruncated )
{
	CLocaleScope locale;
	int cchWhole = vsnprintf( pchDest, std::max( cubDest, 0 ), pchFormat, args );
	if ( pbTruncated )
		*pbTruncated = cchWhole < 0 || cchWhole >= cubDest;
	if ( cubDest <= 0 )
		return 0;

	int cchWritten = std::clamp( cchWhole, 0, cubDest - 1 );
	pchDest[cchWritten] = '\0';
	return cchWritten;
}

int Q_vasprintf( char **ppchText, const char *pchFormat, va_list args )
{
	CLocaleScope locale;
	int cch = vasprintf( ppchText, pchFormat, args );
	if ( cch < 0 )
		*ppchText = NULL;
	return cch;
}

const char *Q_pretifymem( double flAmount, int cDigits, bool bBinaryUnits )
{
	static constexpr const char *k_rgpchUnits[] = { "bytes", "KB", "MB", "GB", "TB" };
	static thread_local char s_rgrgchTexts[8][48];
	static thread_local uint s_cCalls;

	double flStep = bBinaryUnits ? 1024.0 : 1000.0;
	size_t iUnit = 0;
	for ( ; fabs( flAmount ) >= flStep && iUnit + 1 < std::size( k_rgpchUnits ); iUnit++ )
		flAmount /= flStep;

	auto &rgchText = s_rgrgchTexts[s_cCalls++ % std::size( s_rgrgchTexts )];
	Q_snprintf( rgchText, sizeof( rgchText ), "%.*f %s", iUnit == 0 ? 0 : std::max( cDigits, 0 ), flAmount, k_rgpchUnits[iUnit] );
	return rgchText;
}

int Q_strncmp( const char *pchA, const char *pchB, int cch )
{
	return strncmp( pchA, pchB, std::max( cch, 0 ) );
}

int Q_strnicmp( const char *pchA, const char *pchB, int cch )
{
	for ( int i = 0; i < cch; i++ )
	{
		int chA = Q_tolower( static_cast< uint8 >( pchA[i] ) );
		int chB = Q_tolower( static_cast< uint8 >( pchB[i] ) );
		if ( chA != chB || chA == '\0' )
			return chA - chB;
	}
	return 0;
}

int Q_stricmp( const char *pchA, const char *pchB )
{
	return Q_strnicmp( pchA, pchB, INT_MAX );
}

const char *Q_stristr( const char *pchText, const char *pchSearch )
{
	return Q_strnistr( pchText, pchSearch, INT_MAX );
}

// Looks no further than the match, so that searching a long text line by line stays linear.
const char *Q_strnistr( const char *pchText, const char *pchSearch, int cch )
{
	int cchSearch = Q_strlen( pchSearch );
	if ( cchSearch == 0 )
		return pchText;

	int chFirst = Q_tolower( pchSearch[0] );
	for ( int i = 0; cch - i >= cchSearch && pchText[i] != '\0'; i++ )
	{
		if ( Q_tolower( pchText[i] ) == chFirst && Q_strnicmp( pchText + i, pchSearch, cchSearch ) == 0 )
			return pchText + i;
	}
	return NULL;
}

const char *Q_strnchr( const char *pchText, char ch, int cch )
{
	for ( int i = 0; i < cch && pchText[i] != '\0'; i++ )
	{
		if ( pchText[i] == ch )
			return pchText + i;
	}
	return NULL;
}

const char *StringAfterPrefix( const char *pchText, const char *pchPrefix )
{
	size_t cchPrefix = strlen( pchPrefix );
	return strncmp( pchText, pchPrefix, cchPrefix ) == 0 ? pchText + cchPrefix : NULL;
}

char *_strlwr( char *pchText )
{
	for ( char *pch = pchText; *pch; pch++ )
		*pch = Q_tolower( *pch );
	return pchText;
}

int Q_StrTrim( char *pchText )
{
	const char *pchBegin = pchText;
	while ( Q_isspace( *pchBegin ) )
		pchBegin++;

	int cch = Q_strlen( pchBegin );
	while ( cch > 0 && Q_isspace( pchBegin[cch - 1] ) )
		cch--;

	Q_strncpy( pchText, pchBegin, cch + 1 );
	return cch;
}

bool Q_StripPrecedingAndTrailingWhitespace( char *pchText )
{
	int cchBefore = Q_strlen( pchText );
	return Q_StrTrim( pchText ) != cchBefore;
}

bool Q_StrSubst( const char *pchText, const char *pchFrom, const char *pchTo, char *pchDest, int cubDest, bool bCaseSensitive )
{
	if ( cubDest <= 0 )
		return false;

	int cchDest = 0;
	auto BAppend = [&]( std::string_view piece ) {
		size_t cchCopied = piece.copy( pchDest + cchDest, cubDest - 1 - cchDest );
		cchDest += cchCopied;
		pchDest[cchDest] = '\0';
		return cchCopied == piece.size();
	};

	while ( *pchFrom )
	{
		const char *pchFound = bCaseSensitive ? strstr( pchText, pchFrom ) : Q_stristr( pchText, pchFrom );
		if ( !pchFound )
			break;
		if ( !BAppend( std::string_view( pchText, pchFound ) ) || !BAppend( pchTo ) )
			return false;
		pchText = pchFound + strlen( pchFrom );
	}
	return BAppend( pchText );
}

std::vector< std::string_view > Q_SplitString( std::string_view text, char chSeparator )
{
	std::vector< std::string_view > vecPieces;
	while ( !text.empty() )
	{
		std::string_view piece = text.substr( 0, text.find( chSeparator ) );
		if ( !piece.empty() )
			vecPieces.push_back( piece );
		text.remove_prefix( std::min( piece.size() + 1, text.size() ) );
	}
	return vecPieces;
}

int32 Q_atoi( const char *pchText, const char **ppchEnd )
{
	return std::clamp< int64 >( ParseNumber( strtoll_l, pchText, ppchEnd, 10 ), INT32_MIN, INT32_MAX );
}

double Q_atof( const char *pchText, const char **ppchEnd )
{
	return ParseNumber( strtod_l, pchText, ppchEnd );
}

uint64 Q_strtoui64( const char *pchText, const char **ppchEnd, int nBase )
{
	return ParseNumber( strtoull_l, pchText, ppchEnd, nBase );
}

int64 Q_strtoi64( const char *pchText, const char **ppchEnd, int nBase )
{
	return ParseNumber( strtoll_l, pchText, ppchEnd, nBase );
}

uint64 Q_wcstoui64( const wchar_t *pwchText, const wchar_t **ppwchEnd, int nBase )
{
	return ParseNumber( wcstoull_l, pwchText, ppwchEnd, nBase );
}

void Q_binarytohex( const void *pvData, int cubData, char *pchDest, int cubDest )
{
	static constexpr char k_rgchDigits[] = "0123456789abcdef";
	if ( cubDest <= 0 )
		return;

	const uint8 *pubData = static_cast< const uint8 * >( pvData );
	int cub = std::min( cubData, ( cubDest - 1 ) / 2 );
	for ( int i = 0; i < cub; i++ )
	{
		*pchDest++ = k_rgchDigits[pubData[i] >> 4];
		*pchDest++ = k_rgchDigits[pubData[i] & 0xF];
	}
	*pchDest = '\0';
}

int Q_hextobinary( const char *pchHex, int cchHex, void *pvDest, int cubDest )
{
	uint8 *pubDest = static_cast< uint8 * >( pvDest );
	int cub = 0;
	for ( std::string_view hex = Leading( pchHex, cchHex ); hex.size() >= 2 && cub < cubDest; hex.remove_prefix( 2 ) )
	{
		int nHigh = Q_HexDigitValue( hex[0] );
		int nLow = Q_HexDigitValue( hex[1] );
		if ( nHigh < 0 || nLow < 0 )
			break;
		pubDest[cub++] = nHigh << 4 | nLow;
	}
	return cub;
}

void Q_qsort_s( void *pvBase, size_t cElements, size_t cubElement, int ( *pfnCompare )( void *, const void *, const void * ),
	void *pvContext )
{
	if ( cElements < 2 )
		return;

	// qsort_r passes the context as the last argument.
	auto compare = [=]( const void *pvA, const void *pvB ) { return pfnCompare( pvContext, pvA, pvB ); };
	auto callCompare = []( const void *pvA, const void *pvB, void *pvCompare ) {
		return ( *static_cast< decltype( compare ) * >( pvCompare ) )( pvA, pvB );
	};
	qsort_r( pvBase, cElements, cubElement, callCompare, &compare );
}
