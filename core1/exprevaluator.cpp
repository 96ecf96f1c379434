#include "core1/exprevaluator.h"

#include "core0/dbg.h"

#include <string.h>
#include <string_view>

namespace
{

constexpr int k_cLevelsMax = 256;
constexpr size_t k_cchTokenMax = 126;

bool BIsDigit( char ch )
{
	return ch >= '0' && ch <= '9';
}

bool BIsSymbolChar( char ch )
{
	return BIsDigit( ch ) || ch == '_' || ( ch >= 'a' && ch <= 'z' ) || ( ch >= 'A' && ch <= 'Z' );
}

// Recursive descent. No operand is ever skipped, so values are combined as they are read:
//
//	expression = operand { ( "&&" | "||" ) operand }
//	operand    = "!" operand | "(" expression ")" | symbol | number
class CExpressionEvaluator
{
public:
	CExpressionEvaluator( const char *pchText, GetSymbolProc_t pfnGetSymbol )
		: m_pchNext( pchText ), m_pfnGetSymbol( pfnGetSymbol )
	{}

	bool Evaluate()
	{
		Advance();
		return ReadExpression( 0 ) && !m_bTooDeep;
	}

private:
	bool ReadExpression( int nLevel );
	bool ReadOperand( int nLevel );
	bool ReadToken();
	bool GiveUp();
	void Advance();
	char TakeChar() { return *m_pchNext ? *m_pchNext++ : '\0'; }

	const char *m_pchNext;
	GetSymbolProc_t m_pfnGetSymbol;
	char m_chCurrent = '\0';
	bool m_bTooDeep = false;
};

void CExpressionEvaluator::Advance()
{
	m_pchNext += strspn( m_pchNext, " " );
	m_chCurrent = TakeChar();
}

bool CExpressionEvaluator::ReadExpression( int nLevel )
{
	bool bValue = ReadOperand( nLevel );
	while ( m_chCurrent == '&' || m_chCurrent == '|' )
	{
		char chOperator = m_chCurrent;
		char chSecond = TakeChar();
		if ( chSecond != chOperator )
		{
			Warning( "Bad expression token: %c %c", chOperator, chSecond );
			break;
		}
		Advance();
		bool bRight = ReadOperand( nLevel );
		bValue = chOperator == '&' ? bValue && bRight : bValue || bRight;
	}
	return bValue;
}

bool CExpressionEvaluator::ReadOperand( int nLevel )
{
	char chFirst = m_chCurrent;
	if ( chFirst != '!' && chFirst != '(' )
	{
		bool bValue = ReadToken();
		Advance();
		return bValue;
	}

	if ( nLevel == k_cLevelsMax )
		return GiveUp();
	Advance();
	if ( chFirst == '!' )
		return !ReadOperand( nLevel + 1 );

	// Any character that ends the inner expression also closes the group.
	bool bValue = ReadExpression( nLevel + 1 );
	Advance();
	return bValue;
}

// The value of the symbol or number that begins with the current character.
bool CExpressionEvaluator::ReadToken()
{
	bool bSymbol = m_chCurrent == '$';
	std::string_view token;
	if ( bSymbol || BIsDigit( m_chCurrent ) )
	{
		const char *pchToken = m_pchNext - 1;
		while ( bSymbol ? BIsSymbolChar( *m_pchNext ) : BIsDigit( *m_pchNext ) )
			++m_pchNext;
		token = { pchToken, m_pchNext };
	}
	if ( token.empty() || token.size() > k_cchTokenMax )
	{
		Warning( "Bad expression token: %c", m_chCurrent );
		return false;
	}
	if ( !bSymbol )
		return token.find_first_not_of( '0' ) != token.npos;

	char rgchSymbol[k_cchTokenMax + 1] = {};
	token.copy( rgchSymbol, token.size() );
	return m_pfnGetSymbol( rgchSymbol ) != 0;
}

// Skips the rest of the text, so that all open levels end without further warnings.
bool CExpressionEvaluator::GiveUp()
{
	Warning( "Expression is nested deeper than %d levels\n", k_cLevelsMax );
	m_bTooDeep = true;
	m_pchNext = "";
	m_chCurrent = '\0';
	return false;
}

}  // namespace

bool EvaluateExpression( bool *pResult, const char *pExpression, GetSymbolProc_t pfnGetSymbol )
{
	if ( !pExpression )
		return false;
	*pResult = CExpressionEvaluator( pExpression, pfnGetSymbol ).Evaluate();
	return true;
}
