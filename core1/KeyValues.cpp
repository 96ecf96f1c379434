// Nodes, their names, and the lists that they form.

#include "core1/KeyValues.h"

#include "core0/strtools.h"
#include "corestd/keyvaluessystem.h"

#include <algorithm>

static_assert( sizeof( void * ) != 4 || sizeof( KeyValues ) == 24 );

static HKeySymbol SymbolForNodeName( const char *pchName )
{
	HKeySymbol hFirstSpelling;
	return KeyValuesSystemTavok()->GetSymbolForNodeName( pchName, hFirstSpelling );
}

// Returns the symbol of the first name in the path, and moves the path behind that name and its slash.
static HKeySymbol TakePathName( const char *&pchPath, bool bCreate )
{
	const char *pchEnd = strchrnul( pchPath, '/' );
	HKeySymbol hName = KeyValuesSystemTavok()->GetSymbolForText( pchPath, pchEnd - pchPath, bCreate );
	pchPath = *pchEnd ? pchEnd + 1 : pchEnd;
	return hName;
}

CKeyValuesSymbol::CKeyValuesSymbol( const char *pchName ) : m_iSymbol( KeyValuesSystemTavok()->GetSymbolForString( pchName ) ) {}

KeyValues::KeyValues( const char *pchName ) : KeyValues( SymbolForNodeName( pchName ) ) {}

KeyValues::KeyValues( const char *pchName, const char *pchKey, const char *pchValue ) : KeyValues( pchName )
{
	SetString( pchKey, pchValue );
}

KeyValues::KeyValues( const char *pchName, const char *pchKey, const wchar_t *pwchValue ) : KeyValues( pchName )
{
	SetWString( pchKey, pwchValue );
}

KeyValues::KeyValues( const char *pchName, const char *pchKey, int nValue ) : KeyValues( pchName )
{
	SetInt( pchKey, nValue );
}

KeyValues::KeyValues( const char *pchName, const char *pchKey, uint64 ulValue ) : KeyValues( pchName )
{
	SetUint64( pchKey, ulValue );
}

KeyValues::KeyValues(
	const char *pchName, const char *pchKey1, const char *pchValue1, const char *pchKey2, const char *pchValue2 )
	: KeyValues( pchName, pchKey1, pchValue1 )
{
	SetString( pchKey2, pchValue2 );
}

KeyValues::KeyValues( const char *pchName, const char *pchKey1, int nValue1, const char *pchKey2, int nValue2 )
	: KeyValues( pchName, pchKey1, nValue1 )
{
	SetInt( pchKey2, nValue2 );
}

KeyValues::~KeyValues()
{
	Clear();
	ReplacePeers( NULL );
}

// Deletes a list without recursion, so that a deep or long tree cannot overflow the stack. The children of each node are moved
// into the list before the node is deleted.
void KeyValues::DeleteList( KeyValues *pFirst, const KeyValues *pStop )
{
	KeyValues *pNode = pFirst;
	while ( pNode && pNode != pStop )
	{
		if ( KeyValues *pChild = pNode->GetFirstSubKey() )
		{
			pNode->m_value.m_section.m_pFirst = std::exchange( pChild->m_pNext, pNode );
			pNode = pChild;
			continue;
		}
		KeyValues *pNext = std::exchange( pNode->m_pNext, nullptr );
		delete pNode;
		pNode = pNext;
	}
}

// The old peers may form a ring with this node.
void KeyValues::ReplacePeers( KeyValues *pNext )
{
	if ( KeyValues *pOld = std::exchange( m_pNext, pNext ) )
		DeleteList( pOld, this );
}

const char *KeyValues::GetName() const
{
	return m_iName ? KeyValuesSystemTavok()->GetStringForSymbol( m_iName ) : "";
}

void KeyValues::SetName( const char *pchName )
{
	m_iName = SymbolForNodeName( pchName );
}

void KeyValues::SetUsesEscapeSequences( bool bUse, bool bRecursive )
{
	m_bEscapes = bUse;
	if ( !bRecursive )
		return;
	for ( KeyValues *pChild = GetFirstSubKey(); pChild; pChild = pChild->m_pNext )
		pChild->SetUsesEscapeSequences( bUse, true );
}

KeyValues *KeyValues::FindChild( int iSymbol ) const
{
	KeyValues *pChild = GetFirstSubKey();
	while ( pChild && !BSameKeyName( pChild->m_iName, iSymbol ) )
		pChild = pChild->m_pNext;
	return pChild;
}

KeyValues *KeyValues::FindKey( int iSymbol ) const
{
	return iSymbol ? FindChild( iSymbol ) : const_cast< KeyValues * >( this );
}

KeyValues *KeyValues::FindKey( int iSymbol, bool bCreate )
{
	KeyValues *pNode = FindKey( iSymbol );
	if ( pNode || !bCreate )
		return pNode;
	pNode = NewRelative( iSymbol );
	AddSubKey( pNode );
	return pNode;
}

KeyValues *KeyValues::FindKey( const char *pchPath ) const
{
	KeyValues *pNode = const_cast< KeyValues * >( this );
	while ( pNode && pchPath && *pchPath )
	{
		HKeySymbol hName = TakePathName( pchPath, false );
		pNode = hName ? pNode->FindChild( hName ) : NULL;
	}
	return pNode;
}

KeyValues *KeyValues::FindKey( const char *pchPath, bool bCreate )
{
	if ( !bCreate )
		return FindKey( pchPath );

	// Reads the whole path before changing anything. So an invalid path changes nothing, and the path may be a string in the
	// value that is replaced.
	HKeySymbol rghNames[k_nMaxDepth];
	int cNames = 0;
	while ( pchPath && *pchPath )
	{
		HKeySymbol hName = TakePathName( pchPath, true );
		if ( !hName || cNames == k_nMaxDepth )
			return NULL;
		rghNames[cNames++] = hName;
	}

	KeyValues *pNode = this;
	for ( int i = 0; i < cNames; i++ )
		pNode = pNode->FindKey( rghNames[i], true );
	return pNode;
}

KeyValues *KeyValues::FindLiteralKey( const char *pchName ) const
{
	HKeySymbol hName = KeyValuesSystemTavok()->GetSymbolForString( pchName, false );
	return hName ? FindChild( hName ) : NULL;
}

KeyValues *KeyValues::FindLiteralKey( const char *pchName, bool bCreate )
{
	HKeySymbol hName = KeyValuesSystemTavok()->GetSymbolForString( pchName, bCreate );
	return hName ? FindKey( hName, bCreate ) : NULL;
}

KeyValues *KeyValues::Find( CKey key ) const
{
	return key.m_iSymbol ? FindChild( key.m_iSymbol ) : FindKey( key.m_pchPath );
}

KeyValues *KeyValues::FindOrCreate( CKey key )
{
	return key.m_iSymbol ? FindKey( key.m_iSymbol, true ) : FindKey( key.m_pchPath, true );
}

KeyValues *KeyValues::FirstOfSort( KeyValues *pNode, bool bSection )
{
	while ( pNode && pNode->BIsSection() != bSection )
		pNode = pNode->m_pNext;
	return pNode;
}

KeyValues::EDataType KeyValues::GetDataType( CKey key ) const
{
	const KeyValues *pNode = Find( key );
	return pNode ? EDataType( pNode->m_eType ) : TYPE_NONE;
}

// A node that is to become a child or a peer of this one.
KeyValues *KeyValues::NewRelative( int iSymbol ) const
{
	KeyValues *pNode = new KeyValues( iSymbol );
	pNode->m_bEscapes = m_bEscapes;
	return pNode;
}

// Returns the link for a new last child. If the node has a value, it is removed.
KeyValues **KeyValues::EndOfChildren()
{
	if ( !BIsSection() )
		Clear();
	KeyValues **ppLink = &m_value.m_section.m_pFirst;
	while ( *ppLink )
		ppLink = &( *ppLink )->m_pNext;
	return ppLink;
}

KeyValues *KeyValues::CreateKey( const char *pchName )
{
	KeyValues *pChild = NewRelative( SymbolForNodeName( pchName ) );
	AddSubKey( pChild );
	return pChild;
}

KeyValues *KeyValues::CreateNewKey()
{
	uint32 unNumber = GetFirstSubKey() ? m_value.m_section.m_unNextNumber : 0;
	if ( unNumber == 0 )
	{
		for ( const KeyValues *pChild = GetFirstSubKey(); pChild; pChild = pChild->m_pNext )
			unNumber = std::max( unNumber, uint32( Q_atoi( pChild->GetName() ) ) + 1 );
	}

	char rgchName[sizeof( "4294967295" )];
	Q_snprintf( rgchName, sizeof( rgchName ), "%u", unNumber );
	KeyValues *pChild = CreateKey( rgchName );
	m_value.m_section.m_unNextNumber = unNumber + 1;
	return pChild;
}

KeyValues *KeyValues::CreatePeerKey( const char *pchName )
{
	KeyValues *pPeer = NewRelative( SymbolForNodeName( pchName ) );
	pPeer->m_pNext = std::exchange( m_pNext, pPeer );
	return pPeer;
}

void KeyValues::AddSubKey( KeyValues *pSubKey )
{
	*EndOfChildren() = pSubKey;
}

void KeyValues::RemoveSubKey( KeyValues *pSubKey )
{
	if ( !pSubKey )
		return;
	KeyValues *pFollowing = std::exchange( pSubKey->m_pNext, nullptr );
	if ( !BIsSection() )
		return;

	KeyValues **ppLink = &m_value.m_section.m_pFirst;
	while ( *ppLink && *ppLink != pSubKey )
		ppLink = &( *ppLink )->m_pNext;
	if ( *ppLink )
		*ppLink = pFollowing;
}
