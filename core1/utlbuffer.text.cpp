// The text functions of CUtlBuffer: numbers, words, lines and line ends. They read directly from the buffer, never beyond the
// data, and do not depend on the locale.

#include "core1/utlbuffer.h"

#include "core0/dbg.h"
#include "core0/strtools.h"

#include <algorithm>
#include <charconv>
#include <limits>
#include <string>

namespace
{

constexpr int k_cubPrintfMax = 2048;
constexpr int k_cchNumberMax = 27;
constexpr int k_cFloatDigits = 18;

bool BEqualIgnoringCase( char chA, char chB )
{
	return Q_tolower( chA ) == Q_tolower( chB );
}

// Returns the first offset from nOffset on that is not white space, or the end of the text.
size_t SkipWhiteSpace( std::string_view text, size_t nOffset = 0 )
{
	while ( nOffset < text.size() && Q_isspace( text[nOffset] ) )
		++nOffset;
	return nOffset;
}

// "0x" is a prefix only before a digit, or before the point of a fraction.
bool BHasHexPrefix( const char *pch, const char *pchEnd, bool bFraction )
{
	if ( pchEnd - pch <= 2 || pch[0] != '0' || Q_tolower( pch[1] ) != 'x' )
		return false;
	return Q_HexDigitValue( pch[2] ) >= 0 || ( bFraction && pch[2] == '.' );
}

// Read the number behind a sign like strtol, strtoul and strtod, but with text that need not be terminated. Both functions return
// the end of the number.
template < std::integral T >
const char *ReadDigits( const char *pch, const char *pchEnd, bool bNegative, int nBase, T *pValue )
{
	using Limits = std::numeric_limits< T >;
	if ( nBase == 16 && BHasHexPrefix( pch, pchEnd, false ) )
		pch += 2;

	uint64 nMagnitude = 0;
	std::from_chars_result result = std::from_chars( pch, pchEnd, nMagnitude, nBase );
	if ( result.ec == std::errc::result_out_of_range || nMagnitude > uint64( Limits::max() ) )
		*pValue = Limits::is_signed && bNegative ? Limits::min() : Limits::max();
	else
		*pValue = T( bNegative ? -nMagnitude : nMagnitude );
	return result.ptr;
}

const char *ReadDigits( const char *pch, const char *pchEnd, bool bNegative, int, double *pValue )
{
	if ( pch != pchEnd && *pch == '-' )
		return pch;

	std::from_chars_result result = { pch, std::errc::invalid_argument };
	if ( BHasHexPrefix( pch, pchEnd, true ) )
		result = std::from_chars( pch + 2, pchEnd, *pValue, std::chars_format::hex );
	if ( result.ec == std::errc::invalid_argument )
		result = std::from_chars( pch, pchEnd, *pValue );
	if ( result.ec == std::errc::result_out_of_range )  // too large or too small: it does not say which
		*pValue = Q_atof( std::string( pch, result.ptr ).c_str() );
	if ( bNegative && result.ptr != pch )
		*pValue = -*pValue;
	return result.ptr;
}

}  // namespace

char CUtlBuffer::GetTextChar()
{
	return IsValid() && CheckGet( 1 ) ? char( m_Memory[m_Get++] ) : '\0';
}

template < class T, int nBase >
bool CUtlBuffer::BScanNumber( T *pValue )
{
	std::string_view rest = PeekRemaining();
	const char *pchEnd = rest.data() + rest.size();
	const char *pchDigits = rest.data() + SkipWhiteSpace( rest );
	bool bNegative = pchDigits != pchEnd && *pchDigits == '-';
	if ( bNegative || ( pchDigits != pchEnd && *pchDigits == '+' ) )
		++pchDigits;

	*pValue = 0;
	const char *pchNext = ReadDigits( pchDigits, pchEnd, bNegative, nBase, pValue );
	if ( pchNext == pchDigits )
		return false;
	m_Get += pchNext - rest.data();
	return true;
}

template < class T, int nBase >
T CUtlBuffer::GetTextNumber()
{
	T value = 0;
	if ( IsValid() && CheckGet( 1 ) )
		BScanNumber< T, nBase >( &value );
	return value;
}

template int32 CUtlBuffer::GetTextNumber< int32 >();
template int32 CUtlBuffer::GetTextNumber< int32, 16 >();
template uint32 CUtlBuffer::GetTextNumber< uint32 >();
template uint64 CUtlBuffer::GetTextNumber< uint64 >();
template double CUtlBuffer::GetTextNumber< double >();

void CUtlBuffer::EatWhiteSpace()
{
	if ( !IsText() || !IsValid() )
		return;
	std::string_view rest = PeekRemaining();
	size_t cchWhite = SkipWhiteSpace( rest );
	m_Get += cchWhite;
	if ( cchWhite == rest.size() )
		m_Error |= GET_OVERFLOW;
}

int CUtlBuffer::PeekWhiteSpace( int nOffset )
{
	if ( !IsText() || !IsValid() )
		return 0;
	return int( SkipWhiteSpace( PeekRemaining(), nOffset ) );
}

bool CUtlBuffer::EatCPPComment()
{
	if ( !IsText() || !IsValid() )
		return false;
	std::string_view rest = PeekRemaining();
	if ( !rest.starts_with( "//" ) )
		return false;
	m_Get += std::min( rest.find( '\n' ), rest.size() );
	GetTextChar();
	return true;
}

bool CUtlBuffer::PeekStringMatch( int nOffset, const char *pString, int nLen )
{
	const char *pchHere = static_cast< const char * >( PeekGet( nLen, nOffset ) );
	return pchHere && strncmp( pchHere, pString, nLen ) == 0;
}

int CUtlBuffer::PeekStringLength()
{
	std::string_view rest = PeekRemaining();
	if ( !IsValid() || rest.empty() )
		return 0;
	if ( !IsText() )
		return int( strnlen( rest.data(), rest.size() ) ) + 1;

	rest.remove_prefix( SkipWhiteSpace( rest ) );
	auto itEnd = std::ranges::find_if( rest, []( char ch ) { return ch == '\0' || Q_isspace( ch ); } );
	return int( itEnd - rest.begin() ) + 1;
}

bool CUtlBuffer::GetLine( char *pLine, int nMaxChars )
{
	if ( nMaxChars < 1 )
		return false;
	pLine[0] = '\0';
	if ( !IsText() || !IsValid() )
		return false;

	EatWhiteSpace();
	std::string_view piece = PeekRemaining().substr( 0, nMaxChars - 1 );
	for ( char ch : piece )
	{
		++m_Get;
		if ( ch == '\n' || ch == '\0' )
			break;
		if ( ch != '\r' )
			*pLine++ = ch;
	}
	*pLine = '\0';
	return !piece.empty();
}

bool CUtlBuffer::GetToken( const char *pToken )
{
	Assert( pToken );
	if ( !pToken )
		return false;

	std::string_view rest = PeekRemaining();
	auto found = std::ranges::search( rest, std::string_view( pToken ), BEqualIgnoringCase );
	bool bFound = !found.empty() || ( *pToken == '\0' && !rest.empty() );
	SeekGet( SEEK_CURRENT, bFound ? int( found.end() - rest.begin() ) : 0 );
	return bFound;
}

// Reads the delimiter and the white space around it. Returns false if something else comes next; some of it may then have been
// read.
bool CUtlBuffer::BEatDelimiter( const char *pchDelimiter )
{
	EatWhiteSpace();
	for ( char ch : std::string_view( pchDelimiter ) )
	{
		if ( Q_isspace( ch ) )
			EatWhiteSpace();
		else if ( !BEqualIgnoringCase( ch, GetChar() ) )
			return false;
	}
	EatWhiteSpace();
	return IsValid();
}

bool CUtlBuffer::ParseToken( const char *pStartingDelim, const char *pEndingDelim, char *pTokenBuf, int nMaxLen )
{
	Assert( pEndingDelim && pEndingDelim[0] );
	if ( nMaxLen > 0 )
		pTokenBuf[0] = '\0';
	if ( !pEndingDelim || !pEndingDelim[0] )
		return false;

	int nStartGet = m_Get;
	bool bOpened = BEatDelimiter( pStartingDelim ? pStartingDelim : "" );
	int nTokenStart = m_Get;
	if ( !bOpened || !GetToken( pEndingDelim ) )
	{
		SeekGet( SEEK_HEAD, nStartGet );
		return false;
	}

	const char *pchToken = static_cast< const char * >( Base() ) + nTokenStart;
	int cch = std::min( m_Get - Q_strlen( pEndingDelim ) - nTokenStart, std::max( nMaxLen, 1 ) - 1 );
	while ( cch > 0 && Q_isspace( pchToken[cch - 1] ) )
		--cch;
	if ( cch == 0 )
		return false;
	memcpy( pTokenBuf, pchToken, cch );
	pTokenBuf[cch] = '\0';
	return true;
}

bool CUtlBuffer::BScanConversion( char chConversion, va_list &list )
{
	switch ( chConversion )
	{
	case 'c':
		*va_arg( list, char * ) = GetTextChar();
		return true;
	case 'd':
	case 'i':
		return BScanNumber( va_arg( list, int32 * ) );
	case 'u':
		return BScanNumber( va_arg( list, uint32 * ) );
	case 'x':
		return BScanNumber< int32, 16 >( va_arg( list, int32 * ) );
	case 'f':
	{
		double flValue;
		bool bConverted = BScanNumber( &flValue );
		*va_arg( list, float * ) = float( flValue );
		return bConverted;
	}
	case 's':
		GetString( va_arg( list, char * ), INT32_MAX );
		return true;
	case '\0':
		return false;
	default:
		Assert( 0 );
		return false;
	}
}

int CUtlBuffer::VaScanf( const char *pFmt, va_list list )
{
	Assert( pFmt );
	if ( !pFmt || !IsText() || !IsValid() )
		return 0;

	// At 64 bits a va_list parameter is a pointer, which does not bind to a reference.
	va_list args;
	va_copy( args, list );
	int cConverted = 0;
	for ( ; *pFmt && CheckGet( 1 ); ++pFmt )
	{
		if ( *pFmt == ' ' )
			EatWhiteSpace();
		else if ( *pFmt != '%' && PeekStringMatch( 0, pFmt, 1 ) )
			++m_Get;
		else if ( *pFmt == '%' && BScanConversion( *++pFmt, args ) )
			++cConverted;
		else
			break;
	}
	va_end( args );
	return cConverted;
}

int CUtlBuffer::Scanf( const char *pFmt, ... )
{
	va_list list;
	va_start( list, pFmt );
	int cConverted = VaScanf( pFmt, list );
	va_end( list );
	return cConverted;
}

// The tabs that are due when a line has just ended.
void CUtlBuffer::PutIndentation()
{
	if ( m_nTab == 0 || ( m_Flags & AUTO_TABS_DISABLED ) )
		return;
	if ( m_Put <= 0 || m_Put > NumAllocated() || m_Memory[m_Put - 1] != '\n' )
		return;
	for ( int iTab = 0; iTab < m_nTab; ++iTab )
		Put( "\t", 1 );
}

void CUtlBuffer::PutText( std::string_view text )
{
	if ( m_nTab == 0 || ( m_Flags & AUTO_TABS_DISABLED ) )
	{
		Put( text.data(), int( text.size() ) );
		return;
	}
	while ( !text.empty() )
	{
		size_t cchLine = std::min( text.find( '\n' ), text.size() - 1 ) + 1;
		PutIndentation();
		Put( text.data(), int( cchLine ) );
		text.remove_prefix( cchLine );
	}
}

template < class T >
void CUtlBuffer::PutTextValue( T value )
{
	char rgch[k_cchNumberMax];
	char *pchEnd = rgch;
	if constexpr ( std::is_same_v< T, char > )
		*pchEnd++ = value;
	else if constexpr ( std::is_floating_point_v< T > )
		pchEnd = std::to_chars( rgch, std::end( rgch ), value, std::chars_format::general, k_cFloatDigits ).ptr;
	else
		pchEnd = std::to_chars( rgch, std::end( rgch ), value ).ptr;
	PutText( { rgch, pchEnd } );
}

template void CUtlBuffer::PutTextValue( char );
template void CUtlBuffer::PutTextValue( int32 );
template void CUtlBuffer::PutTextValue( uint32 );
template void CUtlBuffer::PutTextValue( uint64 );
template void CUtlBuffer::PutTextValue( double );

void CUtlBuffer::VaPrintf( const char *pFmt, va_list list )
{
	char rgch[k_cubPrintfMax];
	Q_vsnprintf( rgch, sizeof( rgch ), pFmt, list );
	PutString( rgch );
}

void CUtlBuffer::Printf( const char *pFmt, ... )
{
	va_list list;
	va_start( list, pFmt );
	VaPrintf( pFmt, list );
	va_end( list );
}

bool CUtlBuffer::ConvertCRLF( CUtlBuffer &outBuf )
{
	if ( !IsText() || !outBuf.IsText() || outBuf.IsReadOnly() || ContainsCRLF() == outBuf.ContainsCRLF() )
		return false;

	std::string_view text( static_cast< const char * >( Base() ), std::clamp( m_nMaxPut, 0, NumAllocated() ) );
	std::string_view from = ContainsCRLF() ? "\r\n" : "\n";
	std::string_view to = ContainsCRLF() ? "\n" : "\r\n";
	int cchGained = int( to.size() ) - int( from.size() );
	outBuf.Purge();
	outBuf.EnsureCapacity( int( text.size() ) );

	// Each converted line end before a position changes that position.
	int64 nGet = m_Get, nGetDelta = 0;
	int64 nPut = m_Put, nPutDelta = 0;
	size_t iLine = 0;
	for ( size_t iEnd; ( iEnd = text.find( from, iLine ) ) != text.npos; iLine = iEnd + from.size() )
	{
		outBuf.Put( text.data() + iLine, int( iEnd - iLine ) );
		outBuf.Put( to.data(), int( to.size() ) );
		nGetDelta += nGet > int( iEnd ) ? cchGained : 0;
		nPutDelta += nPut > int( iEnd ) ? cchGained : 0;
	}
	outBuf.Put( text.data() + iLine, int( text.size() - iLine ) );
	if ( !outBuf.IsValid() )
		return false;

	Assert( nPut + nPutDelta <= outBuf.TellMaxPut() );
	outBuf.SeekGet( SEEK_HEAD, ClampToInt( nGet + nGetDelta ) );
	outBuf.SeekPut( SEEK_HEAD, ClampToInt( nPut + nPutDelta ) );
	return true;
}
