#pragma once

#include "core0/platform.h"

// One escape of a table: the character, and what follows the escape character in its place.
struct ConversionArray_t
{
	char m_nActualChar;
	const char *m_pReplacementString;
};

// How CUtlBuffer quotes a string: the delimiter around it, and the characters that are written as an escape
// character and a replacement. Only ASCII characters have or begin replacements. A table keeps pointers to
// the texts it is given, and never changes, so any thread may use it.
class CUtlCharConversion
{
public:
	CUtlCharConversion( char nEscapeChar, const char *pDelimiter, int nCount, const ConversionArray_t *pArray );

	char GetEscapeChar() const { return m_nEscapeChar; }
	const char *GetDelimiter() const { return m_pDelimiter; }
	int GetDelimiterLength() const { return m_nDelimiterLength; }
	int MaxConversionLength() const { return m_nMaxConversionLength; }

	// NULL and 0 for a character that is written as it is.
	const char *GetConversionString( char c ) const { return m_pReplacements[uint8( c )].m_pReplacementString; }
	int GetConversionLength( char c ) const { return m_pReplacements[uint8( c )].m_nLength; }

	// The character that the text behind an escape character stands for, and how many characters of it the
	// escape takes; both are 0 for an unknown one. Here the whole text must be a replacement.
	virtual char FindConversion( const char *pString, int *pLength ) const;

protected:
	static constexpr int k_cByteValues = 256;

private:
	struct ConversionInfo_t
	{
		int m_nLength;
		const char *m_pReplacementString;
	};

	char m_nEscapeChar;
	const char *m_pDelimiter;
	int m_nDelimiterLength;
	int m_nCount = 0;
	int m_nMaxConversionLength = 0;
	char m_pList[k_cByteValues] = {};  // the characters that have a replacement, in the table's order
	ConversionInfo_t m_pReplacements[k_cByteValues] = {};
};

// For tables whose replacements are one character each.
class CUtlCStringConversion : public CUtlCharConversion
{
public:
	CUtlCStringConversion( char nEscapeChar, const char *pDelimiter, int nCount, const ConversionArray_t *pArray );
	char FindConversion( const char *pString, int *pLength ) const override;

private:
	char m_pConversion[k_cByteValues] = {};  // by replacement
};

// For tables that know no escapes.
class CUtlNoEscConversion : public CUtlCharConversion
{
public:
	using CUtlCharConversion::CUtlCharConversion;
	char FindConversion( const char *pString, int *pLength ) const override;
};

// Double quotes, and the backslash escapes of C.
const CUtlCharConversion *GetCStringConversion();

// Double quotes alone. Its escape character is DEL, which therefore reads as a NUL.
const CUtlCharConversion *GetNoEscConversion();
