// Builds a tree from the events of the JSON parser.

#include "core1/KeyValues.h"

#include "core0/dbg.h"
#include "core1/KeyValues.internal.h"
#include "core1/jsonparser.h"
#include "core1/utlbuffer.h"
#include "public/core1/utlstring.h"
#include "public/core1/utlvector.h"
#include "corestd/keyvaluessystem.h"

// The brace that BParse adds around a single member passes through the parser too, so it uses up
// one of these levels.
static constexpr int k_nMaxJSONDepth = 19;

namespace
{

// The parser calls OnEvent for each event, and Add turns it into a node or a change of the stack.
// The last frame is the container that gets the next child.
class CJSONTreeBuilder
{
public:
	explicit CJSONTreeBuilder( EKeyValuesSource eSource ) : m_eSource( eSource ) {}

	// With bWrap, the text is parsed as if it were in braces.
	bool BParse( std::string_view text, bool bWrap );

	// An open array or object.
	struct Frame_t
	{
		KeyValues *m_pContainer;
		KeyValues *m_pLastChild;
		uint32 m_cChildren;
	};

	CKeyValuesAutoDelete m_pRoot;
	CUtlVector< Frame_t > m_vecStack;  // the root's frame is never popped

private:
	static int OnEvent( void *pvBuilder, int nType, const JSONValue_t *pValue );
	void Add( int nType, const JSONValue_t *pValue );
	void OpenContainer();
	KeyValues *NewChild();

	const EKeyValuesSource m_eSource;
	// Set by a key event and used up by the next NewChild. While it is empty, the next value has
	// no key, as in an array.
	CUtlString m_strPendingKey;
	bool m_bLostName = false;  // a name found no room in the name table
};

bool CJSONTreeBuilder::BParse( std::string_view text, bool bWrap )
{
	JSONParserConfig config;
	JSONParserInitConfig( &config );
	config.m_pfnCallback = OnEvent;
	config.m_pvContext = this;
	config.m_nDepth = k_nMaxJSONDepth;
	config.m_bAllowComments = true;
	JSONParser *pParser = JSONParserCreate( &config );
	if ( !pParser )
		return false;

	// With bWrap, "a": 1 reaches the parser as {"a": 1}. The first step that fails skips the rest,
	// and the parser is destroyed either way.
	bool bParsed = ( !bWrap || JSONParserFeedChar( pParser, '{' ) ) && JSONParserFeed( pParser, text.data(), text.size() ) &&
		( !bWrap || JSONParserFeedChar( pParser, '}' ) ) && JSONParserDone( pParser );
	JSONParserDestroy( pParser );
	return bParsed && !m_bLostName;
}

int CJSONTreeBuilder::OnEvent( void *pvBuilder, int nType, const JSONValue_t *pValue )
{
	static_cast< CJSONTreeBuilder * >( pvBuilder )->Add( nType, pValue );
	return 1;
}

// The container is never missing, because the parser does not accept a value outside one.
void CJSONTreeBuilder::Add( int nType, const JSONValue_t *pValue )
{
	switch ( nType )
	{
	case k_EJSONValueArrayBegin:
	case k_EJSONValueObjectBegin:
		OpenContainer();
		break;
	case k_EJSONValueArrayEnd:
	case k_EJSONValueObjectEnd:
		if ( m_vecStack.Count() > 1 )
			m_vecStack.Remove( m_vecStack.Count() - 1 );
		break;
	case k_EJSONValueKey:
		m_strPendingKey = pValue->m_pchText;
		break;
	case k_EJSONValueInteger:
		NewChild()->SetInt( pValue->m_nInteger );
		break;
	case k_EJSONValueFloat:
		NewChild()->SetFloat( float( pValue->m_flFloat ) );
		break;
	case k_EJSONValueNull:
		// A null still gets a node, so in [null, 5] the 5 is named "1".
		NewChild()->SetPtr( NULL );
		break;
	case k_EJSONValueTrue:
	case k_EJSONValueFalse:
		NewChild()->SetInt( nType == k_EJSONValueTrue );
		break;
	case k_EJSONValueString:
		NewChild()->SetString( pValue->m_pchText );
		break;
	default:
		Assert( false );
	}
}

void CJSONTreeBuilder::OpenContainer()
{
	if ( !m_pRoot )
		m_pRoot.Assign( new KeyValues( "" ) );
	// NewChild must run before the new frame is pushed, because it adds to the last frame, which
	// is still the parent's.
	KeyValues *pContainer = m_vecStack.Count() > 0 ? NewChild() : m_pRoot.Get();
	m_vecStack.AddToTail( { pContainer, NULL, 0 } );
}

// Adds a node that is named by its key or, in an array, by its index.
KeyValues *CJSONTreeBuilder::NewChild()
{
	Frame_t &frame = m_vecStack[m_vecStack.Count() - 1];
	if ( m_strPendingKey.IsEmpty() )
		m_strPendingKey.Format( "%u", frame.m_cChildren );

	HKeySymbol hName = InternKeyName( m_strPendingKey, m_strPendingKey.Length(), m_eSource );
	// A node is made even without a valid name, because Add sets a value on the result at once.
	// BParse fails later.
	KeyValues *pChild = new KeyValues( hName );
	if ( frame.m_pLastChild )
		frame.m_pLastChild->SetNextKey( pChild );
	else
		frame.m_pContainer->AddSubKey( pChild );
	frame.m_pLastChild = pChild;
	frame.m_cChildren++;
	m_bLostName |= hName == k_hKeySymbolInvalid;
	// Otherwise, in {"a": [5]}, the 5 would be named "a" as well, instead of "0".
	m_strPendingKey.Clear();
	return pChild;
}

}  // namespace

KeyValues *KeyValues::CreateFromJSON( CUtlBuffer &buf, EKeyValuesSource eSource )
{
	buf.EatWhiteSpace();
	std::string_view text = buf.PeekRemaining();
	if ( text.empty() )
		return NULL;

	// Text that begins with a quote is taken as one member, such as "a": 1, and its node is
	// returned without the wrapper.
	bool bOneMember = text.front() == '"';
	CJSONTreeBuilder context( eSource );
	if ( !context.BParse( text, bOneMember ) )
		return NULL;
	Assert( context.m_vecStack.Count() <= 1 );
	if ( !bOneMember )
		return context.m_pRoot.Detach();

	KeyValues *pMember = context.m_pRoot->GetFirstValueKey();
	if ( !pMember || pMember->GetNextKey() )
		return NULL;
	// Once unlinked, the member outlives the root, which context still owns and deletes on return.
	context.m_pRoot->RemoveSubKey( pMember );
	return pMember;
}
