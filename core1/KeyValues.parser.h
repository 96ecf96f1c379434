#pragma once

// The tokens of KeyValues text, and the reports of what is wrong with it.

#include "core1/utlstring.h"

class CUtlBuffer;

// The state of reading a text: the current token, and the trail of keys that led to it, which each error
// report shows. Errors add up: after one, every later text read with the same parser counts as failed too.
class CKeyValuesTextParser
{
public:
	// Longer tokens are cut. The terminator counts.
	static constexpr int k_cubMaxToken = 65536;

	// With bWarn each report is also printed.
	explicit CKeyValuesTextParser( bool bWarn );
	~CKeyValuesTextParser();
	CKeyValuesTextParser( const CKeyValuesTextParser & ) = delete;
	CKeyValuesTextParser &operator=( const CKeyValuesTextParser & ) = delete;

	// Begins a text. The name is not copied.
	void SetResourceName( const char *pchResourceName );
	const char *GetResourceName() const { return m_pchResourceName; }

	// The trail of name symbols; 0 is left out of reports. Push answers the new entry's level.
	int Push( int iSymbol );
	void Pop();
	void SetSymbol( int stackLevel, int iSymbol );

	void ReportError( const char *pchMessage, const CUtlBuffer &buf );
	bool BHasErrors() const { return !m_strErrors.IsEmpty() || m_strErrors.HasError(); }
	const char *GetErrorText() const { return m_strErrors.Get(); }

	// True if a key name did not fit into the name table. The text itself may then be sound.
	bool BRanOutOfNames() const { return m_bRanOutOfNames; }
	void SetRanOutOfNames() { m_bRanOutOfNames = true; }

	char *GetTokenBuffer() { return m_pchToken; }

private:
	static constexpr int k_cMaxTrail = 64;

	int m_rgiTrail[k_cMaxTrail] = {};
	const char *m_pchResourceName = "NULL";
	int m_errorIndex = 0;  // how many entries are pushed, also beyond those that are kept
	int m_nHighestLevel = 0;
	char *m_pchToken;
	CUtlStringBuilder m_strErrors;
	bool m_bWarn;
	bool m_bRanOutOfNames = false;
};

// Moves over white space and "//" comments. Answers the character that the next token begins with, in place;
// NULL at the end of the data, which puts the buffer in error.
const char *PeekTokenStart( CUtlBuffer &buf );

// The next token: a text in quotes, one of { } =, or a word. A word with [ and then ] is a condition. It lies in
// the parser until the next one is read; NULL at the end of the data.
const char *ReadToken( CUtlBuffer &buf, bool &bWasQuoted, bool bEscapes, CKeyValuesTextParser &parser, bool &bWasCondition );
