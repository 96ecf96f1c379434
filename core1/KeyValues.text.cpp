// The text form:
//
//	"root"
//	{
//		"key"		"value"            // quotes are needed only around blanks and { } =
//		"key"		"other" [$LINUX]   // kept, in place of the earlier one, where the condition holds
//		"section" [!$OSX]
//		{
//		}
//	}

#include "core1/KeyValues.h"

#include "core0/dbg.h"
#include "core0/strtools.h"
#include "core0/system.h"
#include "core1/KeyValues.internal.h"
#include "core1/KeyValues.parser.h"
#include "core1/exprevaluator.h"
#include "core1/utlbuffer.h"
#include "corestd/keyvaluessystem.h"

#include <limits.h>
#include <optional>

static int ConditionSymbolHolds( const char *pchSymbol )
{
	if ( !strcmp( pchSymbol, "$0" ) || !strcmp( pchSymbol, "$1" ) )
		return pchSymbol[1] == '1';

	const struct
	{
		const char *m_pchName;
		bool m_bHolds;
	} rgPlatforms[] = {
		{ "WINDOWS", false },
		{ "WIN32", false },
		{ "WIN64", false },
		{ "VISTA", GetOSType() > 8 },
		{ "WIN7", GetOSType() > 9 },
		{ "OSX", false },
		{ "POSIX", true },
		{ "LINUX", true },
		{ "X360", false },
		{ "PS3", false },
	};
	const char *pchName = *pchSymbol == '$' ? pchSymbol + 1 : pchSymbol;
	for ( const auto &platform : rgPlatforms )
	{
		if ( !Q_stricmp( pchName, platform.m_pchName ) )
			return platform.m_bHolds;
	}
	return KeyValuesSystemTavok()->GetKeyValuesExpressionSymbol( pchSymbol );
}

bool KeyValues::EvaluateConditional( const char *pchCondition )
{
	bool bHolds = false;
	EvaluateExpression( &bHolds, *pchCondition ? pchCondition + 1 : pchCondition, ConditionSymbolHolds );
	return bHolds;
}

// Only a whole decimal number becomes an int. A number with a leading zero stays a string. So do INT_MIN and INT_MAX, because
// every number beyond them is read as one of these.
static void SetValueFromText( KeyValues &node, const char *pchText )
{
	bool bLeadingZero = pchText[0] == '0' && pchText[1];
	bool bMayBeInt = *pchText && !bLeadingZero && !pchText[strspn( pchText, " +-0123456789" )];
	if ( bMayBeInt )
	{
		const char *pchEnd;
		int nValue = Q_atoi( pchText, &pchEnd );
		if ( !*pchEnd && nValue != INT_MAX && nValue != INT_MIN )
			return node.SetInt( nValue );
	}
	node.SetString( pchText );
}

// Builds a tree while it reads. An error ends only the section in which it stands.
class CKeyValuesTextReader
{
public:
	CKeyValuesTextReader( CUtlBuffer &buf, CKeyValuesTextParser &parser, EKeyValuesSource eSource )
		: m_buf( buf ), m_parser( parser ), m_eSource( eSource )
	{}

	void ReadRoots( KeyValues &head );
	void ReadBody( KeyValues &section, bool bMayEndEarly = false );

private:
	// A section whose entries are being read.
	struct Body_t
	{
		KeyValues &m_section;
		KeyValues **m_ppEntry;  // the link to the current entry, which is the last
		int m_nTrailLevel;
	};

	bool BNextToken( const KeyValues &section );
	bool BTokenIs( char ch ) const { return m_pchToken && !m_bQuoted && *m_pchToken == ch; }
	bool BTakeCondition( const KeyValues &section, bool &bHolds );
	bool BTakeTrailingCondition( const KeyValues &section, bool &bHolds );
	bool BFail( const char *pchMessage );
	void GiveUp( const char *pchMessage );
	HKeySymbol SymbolForToken();

	void SkipByteOrderMark();
	void RefuseInclude( const KeyValues &head );
	bool BReadRoot( KeyValues &root );
	bool BReadKey( const KeyValues &section, bool bMayEndEarly );
	bool BReadEntry( Body_t &body );
	static void DropEarlierNamesake( Body_t &body );

	CUtlBuffer &m_buf;
	CKeyValuesTextParser &m_parser;
	const EKeyValuesSource m_eSource;
	const char *m_pchToken = NULL;
	bool m_bQuoted = false;
	bool m_bCondition = false;
	int m_nDepth = 0;
	bool m_bGaveUp = false;  // the rest of the text was skipped, and the open sections close without a report
};

bool CKeyValuesTextReader::BNextToken( const KeyValues &section )
{
	m_pchToken = ReadToken( m_buf, m_bQuoted, section.m_bEscapes, m_parser, m_bCondition );
	return m_pchToken != NULL;
}

// When the current token is a condition, evaluates it and goes on to the next.
bool CKeyValuesTextReader::BTakeCondition( const KeyValues &section, bool &bHolds )
{
	if ( !m_bCondition )
		return false;
	bHolds = KeyValues::EvaluateConditional( m_pchToken );
	BNextToken( section );
	return true;
}

// When a condition follows, evaluates it. Only a word can be one, so most keys need not be read twice.
bool CKeyValuesTextReader::BTakeTrailingCondition( const KeyValues &section, bool &bHolds )
{
	const char *pchNext = PeekTokenStart( m_buf );
	if ( !pchNext || *pchNext == '"' || *pchNext == '}' )
		return false;

	int nTokenStart = m_buf.TellGet();
	if ( BNextToken( section ) && m_bCondition )
	{
		bHolds = KeyValues::EvaluateConditional( m_pchToken );
		return true;
	}
	m_buf.SeekGet( CUtlBuffer::SEEK_HEAD, nTokenStart );
	return false;
}

bool CKeyValuesTextReader::BFail( const char *pchMessage )
{
	if ( !m_bGaveUp )
		m_parser.ReportError( pchMessage, m_buf );
	return false;
}

void CKeyValuesTextReader::GiveUp( const char *pchMessage )
{
	BFail( pchMessage );
	m_buf.SeekGet( CUtlBuffer::SEEK_TAIL, 0 );
	m_bGaveUp = true;
}

// A name that finds no room fails the whole read. Otherwise the caller might save the incomplete tree over its file.
HKeySymbol CKeyValuesTextReader::SymbolForToken()
{
	HKeySymbol hName = InternKeyName( m_pchToken, Q_strlen( m_pchToken ), m_eSource );
	if ( hName == k_hKeySymbolInvalid )
	{
		m_parser.SetRanOutOfNames();
		GiveUp( "no room for another key name" );
	}
	return hName;
}

void CKeyValuesTextReader::SkipByteOrderMark()
{
	constexpr char k_rgchMark[] = { '\xEF', '\xBB', '\xBF' };
	if ( m_buf.IsValid() && m_buf.PeekStringMatch( 0, k_rgchMark, sizeof( k_rgchMark ) ) )
		m_buf.SeekGet( CUtlBuffer::SEEK_CURRENT, sizeof( k_rgchMark ) );
}

void CKeyValuesTextReader::RefuseInclude( const KeyValues &head )
{
	if ( BNextToken( head ) && *m_pchToken )
		AssertMsg( false, "KeyValues don't support #include anymore, file \"%s\"", m_parser.GetResourceName() );
	else
		BFail( "#include is NULL " );
}

void CKeyValuesTextReader::ReadRoots( KeyValues &head )
{
	SkipByteOrderMark();

	KeyValues *pLastRoot = NULL;
	while ( BNextToken( head ) && m_buf.IsValid() && ( m_bQuoted || *m_pchToken ) )
	{
		if ( !Q_stricmp( m_pchToken, "#include" ) )
		{
			RefuseInclude( head );
		}
		else if ( pLastRoot )
		{
			pLastRoot->ReplacePeers( head.NewRelative( k_hKeySymbolInvalid ) );
			if ( BReadRoot( *pLastRoot->m_pNext ) )
				pLastRoot = pLastRoot->m_pNext;
			else
				pLastRoot->ReplacePeers( NULL );
		}
		else if ( BReadRoot( head ) )
		{
			pLastRoot = &head;
		}
		else
		{
			head.Clear();
		}
	}
}

// The current token is the root's name. False when its condition does not hold.
bool CKeyValuesTextReader::BReadRoot( KeyValues &root )
{
	root.m_iName = SymbolForToken();
	bool bAccepted = true;
	BNextToken( root );
	BTakeCondition( root, bAccepted );

	if ( BTokenIs( '{' ) )
		ReadBody( root );
	else
		BFail( CFormatBuffer< 512 >( "LoadFromBuffer: missing {   (current key: '%s')", root.GetName() ) );
	return bAccepted;
}

void CKeyValuesTextReader::ReadBody( KeyValues &section, bool bMayEndEarly )
{
	if ( m_nDepth == KeyValues::k_nMaxDepth )
	{
		GiveUp( "RecursiveLoadFromBuffer:  sections nested too deeply" );
		return;
	}

	m_nDepth++;
	m_parser.Push( section.m_iName );
	Body_t body = { section, section.EndOfChildren(), m_parser.Push( k_hKeySymbolInvalid ) };
	while ( BReadKey( section, bMayEndEarly ) && BReadEntry( body ) )
		;
	m_parser.Pop();
	m_parser.Pop();
	m_nDepth--;
}

// False where the section ends.
bool CKeyValuesTextReader::BReadKey( const KeyValues &section, bool bMayEndEarly )
{
	if ( !BNextToken( section ) )
		return !bMayEndEarly && BFail( "RecursiveLoadFromBuffer:  got EOF instead of keyname" );
	if ( !*m_pchToken )
		return BFail( "RecursiveLoadFromBuffer:  got empty keyname" );
	return !BTokenIs( '}' );
}

// The current token is the entry's key. False after an error, which leaves the key as an empty section.
bool CKeyValuesTextReader::BReadEntry( Body_t &body )
{
	const KeyValues &section = body.m_section;
	KeyValues *pEntry = section.NewRelative( SymbolForToken() );
	*body.m_ppEntry = pEntry;
	m_parser.SetSymbol( body.m_nTrailLevel, pEntry->m_iName );

	bool bAccepted = true;
	BNextToken( section );
	BTakeCondition( section, bAccepted );
	if ( BTokenIs( '=' ) && BNextToken( section ) && BTakeCondition( section, bAccepted ) && bAccepted )
		DropEarlierNamesake( body );

	if ( !m_pchToken )
		return BFail( "RecursiveLoadFromBuffer:  got NULL key" );
	if ( BTokenIs( '}' ) )
		return BFail( "RecursiveLoadFromBuffer:  got } in key" );
	if ( m_bCondition )
		return BFail( "RecursiveLoadFromBuffer:  got conditional between key and value" );

	if ( BTokenIs( '{' ) )
	{
		m_parser.SetSymbol( body.m_nTrailLevel, k_hKeySymbolInvalid );
		ReadBody( *pEntry );
	}
	else
	{
		SetValueFromText( *pEntry, m_pchToken );
		bool bHolds = true;
		if ( BTakeTrailingCondition( section, bHolds ) && bHolds )
			DropEarlierNamesake( body );
		bAccepted = bAccepted && bHolds;
	}

	if ( bAccepted )
		body.m_ppEntry = &pEntry->m_pNext;
	else
		delete std::exchange( *body.m_ppEntry, nullptr );
	return true;
}

void CKeyValuesTextReader::DropEarlierNamesake( Body_t &body )
{
	KeyValues *pEntry = *body.m_ppEntry;
	KeyValues **ppFirst = &body.m_section.m_value.m_section.m_pFirst;
	while ( !BSameKeyName( ( *ppFirst )->m_iName, pEntry->m_iName ) )
		ppFirst = &( *ppFirst )->m_pNext;

	KeyValues *pEarlier = *ppFirst;
	if ( pEarlier == pEntry )
		return;
	if ( pEarlier->m_pNext == pEntry )
		body.m_ppEntry = ppFirst;
	*ppFirst = std::exchange( pEarlier->m_pNext, nullptr );
	delete pEarlier;
}

bool KeyValues::LoadFromBuffer(
	const char *pchResourceName, CUtlBuffer &buf, CKeyValuesTextParser *pParser, EKeyValuesSource eSource )
{
	Assert( buf.GetFlags() & CUtlBuffer::TEXT_BUFFER );

	std::optional< CKeyValuesTextParser > ownParser;
	CKeyValuesTextParser &parser = pParser ? *pParser : ownParser.emplace( true );
	parser.SetResourceName( pchResourceName );
	CKeyValuesTextReader( buf, parser, eSource ).ReadRoots( *this );

	AssertMsg( !parser.BHasErrors(), "Error while parsing text KeyValues for resource %s", parser.GetResourceName() );
	return !parser.BHasErrors();
}

bool KeyValues::LoadFromBuffer(
	const char *pchResourceName, const char *pchText, CKeyValuesTextParser *pParser, EKeyValuesSource eSource )
{
	if ( !pchText )
		return true;
	if ( !*pchText )
		return false;
	CUtlBuffer buf( pchText, Q_strlen( pchText ), CUtlBuffer::READ_ONLY | CUtlBuffer::TEXT_BUFFER );
	return LoadFromBuffer( pchResourceName, buf, pParser, eSource );
}

void KeyValues::RecursiveLoadFromBuffer(
	CUtlBuffer &buf, CKeyValuesTextParser &parser, bool bMayEndEarly, EKeyValuesSource eSource )
{
	CKeyValuesTextReader( buf, parser, eSource ).ReadBody( *this, bMayEndEarly );
}
