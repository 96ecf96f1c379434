#include "core1/utlcharconversion.h"

#include "core0/dbg.h"
#include "core0/strtools.h"

#include <algorithm>
#include <span>

static bool BIsAscii( const ConversionArray_t &row )
{
	return uint8( row.m_nActualChar ) < 0x80 && uint8( row.m_pReplacementString[0] ) < 0x80;
}

CUtlCharConversion::CUtlCharConversion( char nEscapeChar, const char *pDelimiter, int nCount, const ConversionArray_t *pArray )
	: m_nEscapeChar( nEscapeChar ), m_pDelimiter( pDelimiter ), m_nDelimiterLength( Q_strlen( pDelimiter ) )
{
	for ( const ConversionArray_t &row : std::span( pArray, nCount ) )
	{
		if ( !BIsAscii( row ) )
			continue;
		ConversionInfo_t &info = m_pReplacements[uint8( row.m_nActualChar )];
		Assert( info.m_pReplacementString == 0 );
		if ( !info.m_pReplacementString )
			m_pList[m_nCount++] = row.m_nActualChar;
		info = { Q_strlen( row.m_pReplacementString ), row.m_pReplacementString };
		m_nMaxConversionLength = std::max( m_nMaxConversionLength, info.m_nLength );
	}
}

char CUtlCharConversion::FindConversion( const char *pString, int *pLength ) const
{
	for ( char c : std::span( m_pList, m_nCount ) )
	{
		if ( strcmp( pString, GetConversionString( c ) ) == 0 )
		{
			*pLength = GetConversionLength( c );
			return c;
		}
	}
	*pLength = 0;
	return '\0';
}

CUtlCStringConversion::CUtlCStringConversion(
	char nEscapeChar, const char *pDelimiter, int nCount, const ConversionArray_t *pArray )
	: CUtlCharConversion( nEscapeChar, pDelimiter, nCount, pArray )
{
	for ( const ConversionArray_t &row : std::span( pArray, nCount ) )
	{
		if ( BIsAscii( row ) )
			m_pConversion[uint8( row.m_pReplacementString[0] )] = row.m_nActualChar;
	}
}

char CUtlCStringConversion::FindConversion( const char *pString, int *pLength ) const
{
	char c = m_pConversion[uint8( pString[0] )];
	*pLength = c != '\0' ? 1 : 0;
	return c;
}

char CUtlNoEscConversion::FindConversion( const char *, int *pLength ) const
{
	*pLength = 0;
	return '\0';
}

const CUtlCharConversion *GetCStringConversion()
{
	static constexpr ConversionArray_t k_rgEscapes[] = {
		{ '\n', "n" },
		{ '\t', "t" },
		{ '\v', "v" },
		{ '\b', "b" },
		{ '\r', "r" },
		{ '\f', "f" },
		{ '\a', "a" },
		{ '\\', "\\" },
		{ '?', "?" },
		{ '\'', "'" },
		{ '"', "\"" },
	};
	static const CUtlCStringConversion s_conversion( '\\', "\"", std::size( k_rgEscapes ), k_rgEscapes );
	return &s_conversion;
}

const CUtlCharConversion *GetNoEscConversion()
{
	static constexpr char k_chDelete = 0x7F;
	static constexpr ConversionArray_t k_escape = { k_chDelete, "" };
	static const CUtlNoEscConversion s_conversion( k_chDelete, "\"", 1, &k_escape );
	return &s_conversion;
}
