#pragma once

// Private to KeyValues and the few callers that need its error texts: reads the tokens of KeyValues text, and collects errors.

#include "public/core1/utlstring.h"

class CUtlBuffer;

// The state of a reader: the current token, and the names of the sections around it, which each error message shows. Errors are
// never cleared. So after a failed text, every later text read with the same parser counts as failed too.
class CKeyValuesTextParser
{
public:
	// The size of a token with its terminator. Longer tokens are cut.
	static constexpr int k_cubMaxToken = 65536;

	// With bWarn, each error is also printed.
	explicit CKeyValuesTextParser( bool bWarn );
	~CKeyValuesTextParser();
	CKeyValuesTextParser( const CKeyValuesTextParser & ) = delete;
	CKeyValuesTextParser &operator=( const CKeyValuesTextParser & ) = delete;

	// Call this before each text. The name appears in error messages, and is not copied.
	void SetResourceName( const char *pchResourceName );
	const char *GetResourceName() const { return m_pchResourceName; }

	// The stack of section names for error messages, which leave out the symbol 0. Push returns the level of the new entry.
	int Push( int iSymbol );
	void Pop();
	void SetSymbol( int stackLevel, int iSymbol );

	void ReportError( const char *pchMessage, const CUtlBuffer &buf );
	bool BHasErrors() const { return !m_strErrors.IsEmpty() || m_strErrors.HasError(); }
	const char *GetErrorText() const { return m_strErrors.Get(); }

	// True if a key was refused because the table of names is full. The text itself may be correct.
	bool BRanOutOfNames() const { return m_bRanOutOfNames; }
	void SetRanOutOfNames() { m_bRanOutOfNames = true; }

	char *GetTokenBuffer() { return m_pchToken; }

private:
	static constexpr int k_cMaxTrail = 64;

	int m_rgiTrail[k_cMaxTrail] = {};
	const char *m_pchResourceName = "NULL";
	int m_errorIndex = 0;  // the number of pushed entries, which may exceed k_cMaxTrail
	int m_nHighestLevel = 0;
	char *m_pchToken;
	CUtlStringBuilder m_strErrors;
	bool m_bWarn;
	bool m_bRanOutOfNames = false;
};

// Skips white space and "//" comments. Returns a pointer to the next token in the buffer. At the end of the data, returns NULL
// and puts the buffer into its error state.
const char *PeekTokenStart( CUtlBuffer &buf );

// Reads the next token: a quoted string, one of the characters { } =, or a word. A word that contains "[" and later "]" is a
// condition. Returns a string that is valid until the next call with this parser, or NULL at the end of the data.
const char *ReadToken( CUtlBuffer &buf, bool &bWasQuoted, bool bEscapes, CKeyValuesTextParser &parser, bool &bWasCondition );
