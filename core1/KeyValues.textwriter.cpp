// Writes the text form that KeyValues.text.cpp reads.

#include "core1/KeyValues.h"

#include "core0/dbg.h"
#include "core0/strtools.h"
#include "core0/unicode.h"
#include "core1/KeyValues.parser.h"
#include "core1/utlbuffer.h"

#include <string>

// Writes plain bytes, so the buffer may be a binary one as well.
class CKeyValuesTextWriter
{
public:
	CKeyValuesTextWriter( CUtlBuffer &buf, int nFlags ) : m_buf( buf ), m_nFlags( nFlags ) {}

	void WriteBlock( const KeyValues &node, int nIndent );

private:
	void WriteValue( const KeyValues &section, const KeyValues &value, int nIndent );
	void WriteWideValue( const KeyValues &section, const KeyValues &value, int nIndent );
	void WriteLine( const KeyValues &section, const char *pchName, const char *pchValue, int nIndent );
	void WriteQuoted( const KeyValues &section, const char *pchText );
	void WriteIndent( int nIndent );
	void Write( std::string_view text ) { m_buf.Put( text.data(), text.size() ); }
	const char *NameOf( const KeyValues &node );

	// Held by reference, so the buffer must outlive the writer.
	CUtlBuffer &m_buf;
	int m_nFlags;
	// Holds the lowered copy that NameOf points into. There is one string, so only one lowered
	// name exists at a time.
	std::string m_strLowerName;
};

// Recurses once for each level of nesting. A nested section follows its own escape setting, while
// a plain value is written with the setting of the section around it. A section without children
// still gets its name and both braces.
void CKeyValuesTextWriter::WriteBlock( const KeyValues &node, int nIndent )
{
	WriteIndent( nIndent );
	WriteQuoted( node, NameOf( node ) );
	Write( "\n" );
	WriteIndent( nIndent );
	Write( "{\n" );
	for ( const KeyValues *pChild = node.GetFirstSubKey(); pChild; pChild = pChild->GetNextKey() )
	{
		if ( pChild->BIsSection() )
			WriteBlock( *pChild, nIndent + 1 );
		else
			WriteValue( node, *pChild, nIndent + 1 );
	}
	WriteIndent( nIndent );
	Write( "}\n" );
}

// The kinds that return early put no line of their own here: TYPE_PTR, for one, ends in the
// default case and is left out of the text.
void CKeyValuesTextWriter::WriteValue( const KeyValues &section, const KeyValues &value, int nIndent )
{
	// Holds the longest number: a float in "%.18g" takes at most 24 characters, such as
	// -1.17549435082228751e-38, and a 64-bit integer at most 20.
	char rgchNumber[28];
	const char *pchValue = rgchNumber;
	switch ( value.m_eType )
	{
	case KeyValues::TYPE_STRING:
		pchValue = value.Text();
		break;
	case KeyValues::TYPE_INT:
		Q_snprintf( rgchNumber, sizeof( rgchNumber ), "%d", value.m_value.m_nInt );
		break;
	case KeyValues::TYPE_FLOAT:
		// Nine significant digits already identify a float, so 18 are enough to read the same
		// value back: 0.1f becomes 0.100000001490116119.
		Q_snprintf( rgchNumber, sizeof( rgchNumber ), "%.18g", value.m_value.m_flFloat );
		break;
	case KeyValues::TYPE_UINT64:
		// With all 64 bits set, the flag gives 18446744073709551615, and without it the text is
		// -1.
		Q_snprintf(
			rgchNumber, sizeof( rgchNumber ), m_nFlags & k_EKeyValuesTextUnsigned64 ? "%llu" : "%lld", value.m_value.m_ulUint64 );
		break;
	case KeyValues::TYPE_WSTRING:
		WriteWideValue( section, value, nIndent );
		return;
	case KeyValues::TYPE_COLOR:
		Msg( "KeyValues::RecursiveSaveToFile: TODO, missing code for TYPE_COLOR.\n" );
		return;
	case KeyValues::TYPE_BINARY:
		AssertMsg( false, "KeyValues::RecursiveSaveToFile: TODO, missing code for saving binary data to file.\n" );
		return;
	default:
		return;
	}
	WriteLine( section, NameOf( value ), pchValue, nIndent );
}

// A text that is longer than a token is left out. These names keep their case under any flags.
void CKeyValuesTextWriter::WriteWideValue( const KeyValues &section, const KeyValues &value, int nIndent )
{
	// The first call has no destination and only measures; the second fills a string of that size.
	// A result of 0 or less drops the whole line, name included.
	int cubText = Q_UTF32ToUTF8( value.WideText(), NULL, 0 );
	if ( cubText <= 0 || cubText > CKeyValuesTextParser::k_cubMaxToken )
		return;
	std::string strText( cubText, '\0' );
	Q_UTF32ToUTF8( value.WideText(), strText.data(), cubText );
	WriteLine( section, value.GetName(), strText.c_str(), nIndent );
}

void CKeyValuesTextWriter::WriteLine( const KeyValues &section, const char *pchName, const char *pchValue, int nIndent )
{
	WriteIndent( nIndent );
	WriteQuoted( section, pchName );
	Write( "\t\t" );
	WriteQuoted( section, pchValue );
	Write( "\n" );
}

// Quotes always get a backslash, backslashes only in a section that uses escape sequences.
void CKeyValuesTextWriter::WriteQuoted( const KeyValues &section, const char *pchText )
{
	// With escape sequences, the text C:\a"b becomes C:\\a\"b, and without them C:\a\"b.
	const char *pchEscaped = section.BUsesEscapeSequences() ? "\"\\" : "\"";
	Write( "\"" );
	// Each round writes the run before the special character in one piece, then the escaped pair,
	// and goes on behind it. What remains after the last one is written below the loop.
	while ( const char *pchSpecial = strpbrk( pchText, pchEscaped ) )
	{
		Write( { pchText, pchSpecial } );
		Write( *pchSpecial == '"' ? "\\\"" : "\\\\" );
		pchText = pchSpecial + 1;
	}
	Write( pchText );
	Write( "\"" );
}

void CKeyValuesTextWriter::WriteIndent( int nIndent )
{
	for ( int i = 0; i < nIndent; i++ )
		Write( "\t" );
}

// Valid until the next call.
const char *CKeyValuesTextWriter::NameOf( const KeyValues &node )
{
	if ( !( m_nFlags & k_EKeyValuesTextLowerCaseNames ) )
		return node.GetName();
	// The copy is lowered in place, so the node keeps the case of its name.
	m_strLowerName = node.GetName();
	return _strlwr( m_strLowerName.data() );
}

void KeyValues::RecursiveSaveToFile( CUtlBuffer &buf, int nIndentLevel, int nFlags ) const
{
	CKeyValuesTextWriter( buf, nFlags ).WriteBlock( *this, nIndentLevel );
}

bool KeyValues::WriteAsText( CUtlBuffer &buf, bool bAllPeers, int nFlags ) const
{
	// With bAllPeers this covers the node and the peers after it, but not those before it. The
	// buffer's state is checked once at the end, so a failed write does not stop the loop.
	for ( const KeyValues *pNode = this; pNode; pNode = bAllPeers ? pNode->m_pNext : NULL )
		pNode->RecursiveSaveToFile( buf, 0, nFlags );
	return buf.IsValid();
}

void KeyValues::WriteAsString( CUtlString &strOut )
{
	// The setting stays on after the call, so later text output of this node escapes backslashes
	// too.
	SetUsesEscapeSequences( true );
	CUtlBuffer buf( 0, 0, 0 );
	WriteAsText( buf );
	// Base() is read as a C string below, so the terminator must be in the buffer before that.
	buf.PutChar( '\0' );
	strOut.Set( buf.IsValid() ? static_cast< const char * >( buf.Base() ) : "" );
}

void KeyValues::Dump( bool bAllPeers, bool bUseSpewOutput ) const
{
	CUtlBuffer buf( 0, 0, CUtlBuffer::TEXT_BUFFER );
	if ( !WriteAsText( buf, bAllPeers ) )
		return;

	const char *pchText = buf.TellPut() > 0 ? static_cast< const char * >( buf.Base() ) : "<empty>\n";
	if ( bUseSpewOutput )
		GetSpewOutputFunc()( k_ESpewMessage, pchText );
	else
		Plat_OutputDebugStringRaw( pchText );
}
