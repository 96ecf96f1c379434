#pragma once

#include "core0/platform.h"

// Parses text like this, and calls a virtual method for each key, value and block:
//
//	"key" "a \"value\""      // a comment
//	"block" { "key" "value" }
//
// It allocates nothing, but changes the text: it writes terminators into it. The terminator of a brace overwrites the next
// character, so each brace must be followed by a blank or a newline.
// Nothing in the product calls this unit.
class CBraceTextParser
{
public:
	// A text with more levels of nested blocks is refused.
	static constexpr int k_nMaxDepth = 100;

	virtual ~CBraceTextParser() = default;

	// The byte after the text must be writable too. Returns false if the text is malformed or a callback returned false.
	// One error does not make it return false: if something else stands where a top-level key should be, it calls
	// OnParseError, ignores the rest and returns true.
	bool Parse( char *pchText, uint32 cchText );

protected:
	// The arguments point into the parsed text. Return false to stop.
	virtual bool OnBeginBlock( const char *pchKey ) = 0;
	virtual bool OnEndBlock( const char *pchKey ) = 0;
	virtual bool OnKeyValue( const char *pchKey, const char *pchValue ) = 0;

	// Called for a word without quotes and for a string without a closing quote.
	virtual void OnParseError() = 0;

	char *m_pchCursor = NULL;
	char *m_pchStart = NULL;
	char *m_pchEnd = NULL;
	bool m_bError = false;  // a derived class may set this; the rest of the text is then ignored

private:
	struct Token_t
	{
		bool BIs( char chBrace ) const { return !m_bQuoted && *m_pchText == chBrace; }

		const char *m_pchText = NULL;  // NULL where there is no token
		bool m_bQuoted = false;
	};

	bool BParseBlock( int nDepth );
	bool BParseValue( const char *pchKey, int nDepth );

	char Peek( int nOffset = 0 ) const;
	void SkipBlanksAndComments();
	Token_t ReadToken();
	const char *ReadBrace();
	const char *ReadQuoted();
};
