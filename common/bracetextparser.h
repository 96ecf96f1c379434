#pragma once

#include "core0/platform.h"

// Reads quoted keys and values, blocks in braces and "//" comments, and tells a derived class what it meets.
// It builds no tree and allocates nothing: tokens are cut out of the text where they lie. A brace needs a
// blank or line end behind it, since its terminator takes the place of the next character.
//
//	"key" "a \"value\""
//	"block" { "key" "value" }
class CBraceTextParser
{
public:
	// How many blocks may lie inside each other.
	static constexpr int k_nMaxDepth = 100;

	virtual ~CBraceTextParser() = default;

	// Changes the text, and the byte behind it. False for a text of the wrong shape and when a callback stopped
	// it. What is no token where an outermost key belongs ends the text: OnParseError alone tells of that.
	bool Parse( char *pchText, uint32 cchText );

protected:
	// The texts lie in the parsed one. False stops the parse.
	virtual bool OnBeginBlock( const char *pchKey ) = 0;
	virtual bool OnEndBlock( const char *pchKey ) = 0;
	virtual bool OnKeyValue( const char *pchKey, const char *pchValue ) = 0;

	// A word without quotes, or a string without end.
	virtual void OnParseError() = 0;

	char *m_pchCursor = NULL;
	char *m_pchStart = NULL;
	char *m_pchEnd = NULL;
	bool m_bError = false;  // for the derived class to set: the text then reads as ended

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
