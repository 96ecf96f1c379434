#include "clientdll/engine/config/configtree.h"

#include "core1/utlbuffer.h"
#include "core1/validate.h"
#include "corestd/keyvaluessystem.h"

#include <algorithm>

namespace
{
// A section with no more children than this is searched as fast without an index.
constexpr int k_cMaxUnindexedChildren = 16;

bool BIsSeparator( char ch )
{
	return ch == '/' || ch == '\\';
}

// Removes the first name, and the separator after it, from the path.
std::string_view TakeName( std::string_view &path )
{
	std::string_view name( path.begin(), std::find_if( path.begin(), path.end(), BIsSeparator ) );
	path.remove_prefix( std::min( name.size() + 1, path.size() ) );
	return name;
}

HKeySymbol TakeSymbol( std::string_view &path, bool bCreate )
{
	std::string_view name = TakeName( path );
	return KeyValuesSystemTavok()->GetSymbolForText( name.data(), name.size(), bCreate );
}

KeyValues *WalkToChild( const KeyValues &section, int iChild )
{
	KeyValues *pChild = section.GetFirstSubKey();
	while ( pChild && iChild-- > 0 )
		pChild = pChild->GetNextKey();
	return pChild;
}
}  // namespace

CConfigTree::CConfigTree( const char *pchRootName ) : m_root( pchRootName )
{
	m_root.SetUsesEscapeSequences( true );
}

void CConfigTree::Index_t::Add( KeyValues *pChild )
{
	m_vecChildren.AddToTail( pChild );

	// A file can hold a name twice. As in KeyValues, the first one is found.
	KeyValues *&pNamed = m_mapByNameClass.FindOrInsert( KeyNameClass( pChild->GetNameSymbol() ) );
	if ( !pNamed )
		pNamed = pChild;
}

// Returns NULL for a small section. The pointer is valid until the next call.
CConfigTree::Index_t *CConfigTree::FindIndex( const KeyValues &section )
{
	if ( Index_t *pIndex = m_mapIndices.FindElement( &section ) )
		return pIndex;
	if ( !WalkToChild( section, k_cMaxUnindexedChildren ) )
		return NULL;

	Index_t &index = m_mapIndices.FindOrInsert( &section );
	for ( KeyValues *pChild = section.GetFirstSubKey(); pChild; pChild = pChild->GetNextKey() )
		index.Add( pChild );
	return &index;
}

void CConfigTree::DropIndices( const KeyValues &section )
{
	if ( !section.GetFirstSubKey() )
		return;

	m_mapIndices.Remove( &section );
	for ( KeyValues *pChild = section.GetFirstSubKey(); pChild; pChild = pChild->GetNextKey() )
		DropIndices( *pChild );
}

KeyValues *CConfigTree::FindChild( const KeyValues &section, HKeySymbol hName )
{
	Index_t *pIndex = FindIndex( section );
	return pIndex ? pIndex->m_mapByNameClass.FindOrDefault( KeyNameClass( hName ) ) : section.FindKey( hName );
}

KeyValues *CConfigTree::AppendChild( KeyValues &section, HKeySymbol hName )
{
	Index_t *pIndex = FindIndex( section );
	if ( !pIndex )
		return section.FindKey( hName, true );

	KeyValues *pChild = pIndex->m_vecChildren.Tail()->CreatePeerKey( KeyValuesSystemTavok()->GetStringForSymbol( hName ) );
	pIndex->Add( pChild );
	return pChild;
}

KeyValues *CConfigTree::Find( std::string_view path )
{
	KeyValues *pNode = &m_root;
	while ( pNode && !path.empty() )
	{
		HKeySymbol hName = TakeSymbol( path, false );
		pNode = hName != k_hKeySymbolInvalid ? FindChild( *pNode, hName ) : NULL;
	}
	return pNode;
}

bool CConfigTree::BIsWritablePath( std::string_view path )
{
	if ( path.empty() || BIsSeparator( path.back() ) )
		return false;

	for ( int cNames = 1; !path.empty(); cNames++ )
	{
		if ( TakeName( path ).empty() || cNames > KeyValues::k_nMaxDepth )
			return false;
	}
	return true;
}

KeyValues *CConfigTree::PrepareForValue( std::string_view path )
{
	if ( !BIsWritablePath( path ) )
		return NULL;

	const std::string_view wholePath = path;
	HKeySymbol rghNames[KeyValues::k_nMaxDepth];
	int cNames = 0;
	while ( !path.empty() )
	{
		rghNames[cNames] = TakeSymbol( path, true );
		if ( rghNames[cNames++] == k_hKeySymbolInvalid )
			return NULL;
	}

	m_treeUnsavedKeys.InsertIfAbsent( CUtlString( wholePath ) );
	KeyValues *pNode = &m_root;
	for ( int i = 0; i < cNames; i++ )
	{
		KeyValues *pChild = FindChild( *pNode, rghNames[i] );
		pNode = pChild ? pChild : AppendChild( *pNode, rghNames[i] );
	}
	DropIndices( *pNode );
	return pNode;
}

int CConfigTree::CountChildren( const KeyValues &section )
{
	if ( Index_t *pIndex = FindIndex( section ) )
		return pIndex->m_vecChildren.Count();

	int cChildren = 0;
	for ( KeyValues *pChild = section.GetFirstSubKey(); pChild; pChild = pChild->GetNextKey() )
		cChildren++;
	return cChildren;
}

KeyValues *CConfigTree::GetChild( const KeyValues &section, int iChild )
{
	if ( Index_t *pIndex = FindIndex( section ) )
		return pIndex->m_vecChildren.IsValidIndex( iChild ) ? pIndex->m_vecChildren[iChild] : NULL;
	return iChild >= 0 ? WalkToChild( section, iChild ) : NULL;
}

void CConfigTree::MergeFrom( const CConfigTree &other )
{
	m_mapIndices.RemoveAll();
	m_root.MergeFrom( &other.m_root );
	m_root.SetUsesEscapeSequences( true, true );
}

void CConfigTree::MarkSaved( const FileVersion_t &version )
{
	m_savedVersion = version;
	m_treeUnsavedKeys.RemoveAll();
}

void CConfigTree::AddUnsavedKeysOf( CConfigTree &other )
{
	for ( const CUtlString &strKey : other.m_treeUnsavedKeys )
	{
		const KeyValues *pTheirs = other.Find( strKey.Get() );
		KeyValues *pOurs = pTheirs ? PrepareForValue( strKey.Get() ) : NULL;
		if ( pOurs )
			pTheirs->CopyInto( pOurs );
	}
}

bool CConfigTree::BReadText( CUtlBuffer &bufText )
{
	m_mapIndices.RemoveAll();
	const char *pchRootName = m_root.GetName();
	bool bRead = m_root.LoadFromBuffer( pchRootName, bufText );
	m_root.SetName( pchRootName );
	return bRead;
}

bool CConfigTree::BWriteText( CUtlBuffer &bufText ) const
{
	return m_root.WriteAsText( bufText, false, k_EKeyValuesTextUnsigned64 );
}

void CConfigTree::Index_t::Validate( CValidator &validator, const char * )
{
	ValidateOwned( m_vecChildren, m_mapByNameClass );
}

DEFINE_VALIDATE( CConfigTree, m_root, m_mapIndices, m_treeUnsavedKeys )
