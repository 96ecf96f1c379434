/*
 * Cuts KeyValues text into tokens and gathers error messages. ReadToken finds the start of a token
 * through PeekTokenStart and copies the token to the parser's single buffer, which the next call
 * overwrites. While a section is read, its symbols stand on the parser's stack, and ReportError
 * turns them into names. Pop leaves the symbols in place, so that a message can also show keys
 * that were left before.
 */
#include "core1/KeyValues.parser.h"

#include "core0/dbg.h"
#include "core0/memalloc.h"
#include "core0/strtools.h"
#include "core1/utlbuffer.h"
#include "core1/utlcharconversion.h"
#include "corestd/keyvaluessystem.h"

#include <algorithm>
#include <string_view>

using namespace std::literals;

static constexpr int k_cubMaxReport = 512;

CKeyValuesTextParser::CKeyValuesTextParser( bool bWarn )
	: m_pchToken( static_cast< char * >( g_pMemAllocTavok->Alloc( k_cubMaxToken, SOURCE_NAME, __LINE__ ) ) ), m_bWarn( bWarn )
{}

CKeyValuesTextParser::~CKeyValuesTextParser()
{
	g_pMemAllocTavok->Free( m_pchToken );
}

void CKeyValuesTextParser::SetResourceName( const char *pchResourceName )
{
	m_pchResourceName = pchResourceName ? pchResourceName : "NULL";
	// Keeps names from the previous text out of the messages for this one.
	m_nHighestLevel = 0;
}

int CKeyValuesTextParser::Push( int iSymbol )
{
	int nLevel = m_errorIndex++;
	m_nHighestLevel = std::max( m_nHighestLevel, nLevel );
	SetSymbol( nLevel, iSymbol );
	return nLevel;
}

void CKeyValuesTextParser::Pop()
{
	m_errorIndex--;
	Assert( m_errorIndex>=0 );
}

void CKeyValuesTextParser::SetSymbol( int stackLevel, int iSymbol )
{
	Assert( stackLevel >= 0 && stackLevel < m_errorIndex );
	// Deeper levels are counted but not recorded, so Push and Pop stay balanced at any depth.
	if ( stackLevel >= 0 && stackLevel < k_cMaxTrail )
		m_rgiTrail[stackLevel] = iSymbol;
}

// Keys that have been left already are marked: "root, (*done*), ".
void CKeyValuesTextParser::ReportError( const char *pchMessage, const CUtlBuffer &buf )
{
	char rgchReport[k_cubMaxReport];
	int cch = Q_snprintf( rgchReport, sizeof( rgchReport ), "KeyValues Error: %s in file %s [offset: %d]\n", pchMessage,
		m_pchResourceName, buf.TellGet() );
	for ( int i = 0; i < std::min( m_nHighestLevel, k_cMaxTrail ); i++ )
	{
		if ( m_rgiTrail[i] == k_hKeySymbolInvalid )
			continue;
		const char *pchKey = KeyValuesSystemTavok()->GetStringForSymbol( m_rgiTrail[i] );
		// With two entries open and a highest level of 3, levels 0 and 1 are shown plainly, and
		// level 2 is marked.
		cch += Q_snprintf( rgchReport + cch, sizeof( rgchReport ) - cch, i < m_errorIndex ? "%s, " : "(*%s*), ", pchKey );
	}
	Q_strncat( rgchReport, "\n", sizeof( rgchReport ) );

	// The report is passed as an argument, because a % in a key would otherwise be read as part of
	// a format.
	if ( m_bWarn )
		Warning( "%s", rgchReport );
	m_strErrors.Append( rgchReport );
}

const char *PeekTokenStart( CUtlBuffer &buf )
{
	for ( ;; )
	{
		buf.EatWhiteSpace();
		const char *pchNext = buf.IsValid() ? static_cast< const char * >( buf.PeekGet( 1, 0 ) ) : NULL;
		if ( !pchNext || *pchNext != '/' || !buf.EatCPPComment() )
			return pchNext;
	}
}

// Returns whether the word is a condition.
static bool ReadWord( CUtlBuffer &buf, CKeyValuesTextParser &parser )
{
	// The suffix keeps the leading \0 in the set. A plain C string would end there and be empty.
	constexpr std::string_view k_wordEnds = "\0{}=\" \t\n\v\f\r"sv;

	std::string_view rest = buf.PeekRemaining();
	std::string_view word = rest.substr( 0, rest.find_first_of( k_wordEnds ) );

	size_t cchKept = word.copy( parser.GetTokenBuffer(), CKeyValuesTextParser::k_cubMaxToken - 1 );
	parser.GetTokenBuffer()[cchKept] = '\0';
	buf.SeekGet( CUtlBuffer::SEEK_CURRENT, cchKept );
	// Of 70000 characters, 65535 are kept. The error is reported at the cut, and the other 4465
	// are then skipped, so that they are not read as the next token.
	if ( cchKept < word.size() )
	{
		parser.ReportError( " ReadToken overflow", buf );
		buf.SeekGet( CUtlBuffer::SEEK_CURRENT, word.size() - cchKept );
	}
	return word.find( ']', word.find( '[' ) ) != word.npos;
}

const char *ReadToken( CUtlBuffer &buf, bool &bWasQuoted, bool bEscapes, CKeyValuesTextParser &parser, bool &bWasCondition )
{
	// Both flags are cleared before the early return, so that at the end of the data they do not
	// still describe the previous token.
	bWasQuoted = false;
	bWasCondition = false;
	const char *pchNext = PeekTokenStart( buf );
	if ( !pchNext )
		return NULL;

	char *pchToken = parser.GetTokenBuffer();
	switch ( *pchNext )
	{
	case '"':
		bWasQuoted = true;
		buf.GetDelimitedString( bEscapes ? GetCStringConversion() : GetNoEscConversion(), pchToken, parser.k_cubMaxToken );
		break;
	case '{':
	case '}':
	case '=':
		buf.Get( pchToken, 1 );
		pchToken[1] = '\0';
		break;
	default:
		bWasCondition = ReadWord( buf, parser );
	}
	return pchToken;
}
