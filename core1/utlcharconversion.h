#pragma once

// Tables of escapes, such as "\n" for a line end, which CUtlBuffer uses to write and read quoted strings.

#include "core0/platform.h"

// One escape: the character, and the text that is written for it behind the escape character.
struct ConversionArray_t
{
	char m_nActualChar;
	const char *m_pReplacementString;
};

// Describes how to quote a string: the delimiter around it, the escape character, and the characters that need an escape. Both
// these characters and the first letters of their replacements must be ASCII. The strings are not copied, so they must outlive
// the table. A table never changes, so any thread may use it.
class CUtlCharConversion
{
public:
	CUtlCharConversion( char nEscapeChar, const char *pDelimiter, int nCount, const ConversionArray_t *pArray );

	char GetEscapeChar() const { return m_nEscapeChar; }
	const char *GetDelimiter() const { return m_pDelimiter; }
	int GetDelimiterLength() const { return m_nDelimiterLength; }
	int MaxConversionLength() const { return m_nMaxConversionLength; }

	// These return NULL and 0 for a character that needs no escape.
	const char *GetConversionString( char c ) const { return m_pReplacements[uint8( c )].m_pReplacementString; }
	int GetConversionLength( char c ) const { return m_pReplacements[uint8( c )].m_nLength; }

	// pString is the text behind an escape character. Returns the character that the escape stands for, and sets *pLength to the
	// number of characters to skip. Both are 0 if the escape is unknown. In this class, the whole of pString must be a
	// replacement.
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
	char m_pList[k_cByteValues] = {};  // the characters that need an escape, in the table's order
	ConversionInfo_t m_pReplacements[k_cByteValues] = {};
};

// For tables whose replacements are one character each.
class CUtlCStringConversion : public CUtlCharConversion
{
public:
	CUtlCStringConversion( char nEscapeChar, const char *pDelimiter, int nCount, const ConversionArray_t *pArray );
	char FindConversion( const char *pString, int *pLength ) const override;

private:
	char m_pConversion[k_cByteValues] = {};  // indexed by the replacement: the character that it stands for
};

// For tables without escapes.
class CUtlNoEscConversion : public CUtlCharConversion
{
public:
	using CUtlCharConversion::CUtlCharConversion;
	char FindConversion( const char *pString, int *pLength ) const override;
};

// Double quotes, with the backslash escapes of C.
const CUtlCharConversion *GetCStringConversion();

// Double quotes without escapes. The table still needs an escape character, which is DEL. So a DEL in the text is read as a NUL.
const CUtlCharConversion *GetNoEscConversion();
