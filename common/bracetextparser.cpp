/*
 * Reads nested blocks of quoted keys and values by recursive descent and reports them through the
 * On... callbacks. Tokens are terminated and unescaped inside the caller's buffer, so the text
 * must be writable, is changed by parsing, and has to outlive any pointer a callback keeps. A
 * callback that returns false stops the parse.
 */
#include "common/bracetextparser.h"

#include "core0/strtools.h"

#include <algorithm>

bool CBraceTextParser::Parse( char *pchText, uint32 cchText )
{
	m_pchCursor = m_pchStart = pchText;
	m_pchEnd = pchText ? pchText + cchText : NULL;
	m_bError = false;
	return BParseBlock( 0 );
}

bool CBraceTextParser::BParseBlock( int nDepth )
{
	for ( Token_t key = ReadToken(); key.m_pchText; key = ReadToken() )
	{
		if ( key.BIs( '}' ) )
			return true;
		if ( !key.m_bQuoted || !*key.m_pchText || !BParseValue( key.m_pchText, nDepth ) )
			return false;
	}
	// The text may end at the top level, but not while a block is still open.
	return nDepth == 0;
}

bool CBraceTextParser::BParseValue( const char *pchKey, int nDepth )
{
	Token_t value = ReadToken();
	if ( !value.m_pchText )
		return false;
	if ( !value.BIs( '{' ) )
		return OnKeyValue( pchKey, value.m_pchText );
	// The order matters: the depth limit is checked before the block is announced, and OnEndBlock
	// runs only if the whole content was accepted.
	return nDepth < k_nMaxDepth && OnBeginBlock( pchKey ) && BParseBlock( nDepth + 1 ) && OnEndBlock( pchKey );
}

// Returns NUL at the end of the text and after an error, which ends every loop.
char CBraceTextParser::Peek( int nOffset ) const
{
	bool bInText = m_pchCursor >= m_pchStart && nOffset < m_pchEnd - m_pchCursor;
	return bInText && !m_bError ? m_pchCursor[nOffset] : '\0';
}

void CBraceTextParser::SkipBlanksAndComments()
{
	for ( ;; )
	{
		while ( Q_isspace( Peek() ) )
			m_pchCursor++;
		if ( Peek() != '/' || Peek( 1 ) != '/' )
			return;
		while ( Peek() && Peek() != '\n' )
			m_pchCursor++;
	}
}

CBraceTextParser::Token_t CBraceTextParser::ReadToken()
{
	SkipBlanksAndComments();
	char ch = Peek();
	if ( !ch )
		return {};
	if ( ch == '{' || ch == '}' )
		return { ReadBrace(), false };

	const char *pchQuoted = ch == '"' ? ReadQuoted() : NULL;
	if ( !pchQuoted )
		OnParseError();
	return { pchQuoted, true };
}

const char *CBraceTextParser::ReadBrace()
{
	char *pchBrace = m_pchCursor;
	pchBrace[1] = '\0';
	m_pchCursor += std::min< ptrdiff_t >( 2, m_pchEnd - pchBrace );
	return pchBrace;
}

// Removes the backslashes in place. Returns NULL if there is no closing quote.
const char *CBraceTextParser::ReadQuoted()
{
	char *pchString = ++m_pchCursor;
	char *pchWrite = pchString;
	while ( Peek() != '"' )
	{
		// The character after a backslash is taken as it is, so \" does not end the string and \n
		// gives the letter n.
		if ( Peek() == '\\' )
			m_pchCursor++;
		if ( !Peek() )
			return NULL;
		*pchWrite++ = *m_pchCursor++;
	}
	*pchWrite = '\0';
	m_pchCursor++;
	return pchString;
}
