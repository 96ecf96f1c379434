#include "clientdll/matchmaking/lobbytree.h"

#include "core0/strtools.h"
#include "core0/validator.h"
#include "core1/KeyValues.h"

#include <algorithm>
#include <string.h>

using Keys_t = std::vector< CLobbyTree::Key_t >;

namespace
{
constexpr int k_cMaxNamesInPath = 100;

// Reads the binary form: records of a type, a name and a value, up to the end of the list.
class CTreeReader
{
public:
	explicit CTreeReader( std::string_view binary ) : m_rest( binary ) {}

	// Returns false if the data is damaged or has more sections in each other than a key can name.
	bool BReadKeys( Keys_t &keys, int nDepth )
	{
		uint8 ubType;
		while ( BTake( ubType ) )
		{
			if ( ubType == KeyValues::TYPE_LISTEND )
				return true;
			CLobbyTree::Key_t &key = keys.emplace_back();
			if ( !BTakeText( key.m_strName ) || !BReadValue( key, ubType, nDepth ) )
				return false;
		}
		return false;
	}

private:
	// Games store only text, but other programs may write numbers. Lobbies have no values of further types.
	bool BReadValue( CLobbyTree::Key_t &key, uint8 ubType, int nDepth )
	{
		switch ( ubType )
		{
		case KeyValues::TYPE_NONE:
			key.m_bSection = true;
			return nDepth < k_cMaxNamesInPath && BReadKeys( key.m_vecKeys, nDepth + 1 );
		case KeyValues::TYPE_STRING:
			return BTakeText( key.m_strValue );
		case KeyValues::TYPE_INT:
			return BTakeNumber< int32 >( key.m_strValue, &KeyValues::SetInt );
		case KeyValues::TYPE_FLOAT:
			return BTakeNumber< float >( key.m_strValue, &KeyValues::SetFloat );
		case KeyValues::TYPE_UINT64:
			return BTakeNumber< uint64 >( key.m_strValue, &KeyValues::SetUint64 );
		default:
			return false;
		}
	}

	// The text of the number is that of KeyValues.
	template < class T >
	bool BTakeNumber( std::string &strText, void ( KeyValues::*pfnSet )( T ) )
	{
		T value;
		if ( !BTake( value ) )
			return false;
		KeyValues kvNumber( "" );
		( kvNumber.*pfnSet )( value );
		strText = kvNumber.GetString();
		return true;
	}

	template < class T >
	bool BTake( T &value )
	{
		if ( m_rest.size() < sizeof( value ) )
			return false;
		memcpy( &value, m_rest.data(), sizeof( value ) );
		m_rest.remove_prefix( sizeof( value ) );
		return true;
	}

	bool BTakeText( std::string &strText )
	{
		const size_t cchText = m_rest.find( '\0' );
		if ( cchText == m_rest.npos )
			return false;
		strText = m_rest.substr( 0, cchText );
		m_rest.remove_prefix( cchText + 1 );
		return true;
	}

	std::string_view m_rest;
};

void WriteKeys( std::string &strBinary, const Keys_t &keys )
{
	for ( const CLobbyTree::Key_t &key : keys )
	{
		strBinary += char( key.m_bSection ? KeyValues::TYPE_NONE : KeyValues::TYPE_STRING );
		strBinary.append( key.m_strName.c_str(), key.m_strName.size() + 1 );
		if ( key.m_bSection )
			WriteKeys( strBinary, key.m_vecKeys );
		else
			strBinary.append( key.m_strValue.c_str(), key.m_strValue.size() + 1 );
	}
	strBinary += char( KeyValues::TYPE_LISTEND );
}

// Every member reads a key as a path with the rules of KeyValues. So a path that contains an empty name, or too many names,
// must not be stored.
bool BIsReadableKey( std::string_view key )
{
	return !key.empty() && !key.starts_with( '/' ) && key.find( "//" ) == key.npos &&
		std::ranges::count( key, '/' ) < k_cMaxNamesInPath;
}

std::string_view TakeName( std::string_view &path )
{
	const std::string_view name = path.substr( 0, path.find( '/' ) );
	path.remove_prefix( std::min( name.size() + 1, path.size() ) );
	return name;
}

// The first of equally named keys, or the end.
template < class TKeys >
auto FindName( TKeys &keys, std::string_view name )
{
	return std::ranges::find_if( keys, [=]( const CLobbyTree::Key_t &key ) {
		return key.m_strName.size() == name.size() && Q_strnicmp( key.m_strName.c_str(), name.data(), name.size() ) == 0;
	} );
}
}  // namespace

CLobbyTree::CLobbyTree( std::string_view binary )
{
	// The whole tree is the one record of the outermost list.
	Keys_t roots;
	if ( CTreeReader( binary ).BReadKeys( roots, 0 ) && !roots.empty() )
		m_vecKeys = std::move( roots[0].m_vecKeys );
}

const char *CLobbyTree::Get( const char *pchKey ) const
{
	std::string_view path = pchKey ? pchKey : "";
	const char *pchValue = "";
	for ( const Keys_t *pKeys = &m_vecKeys; !path.empty(); )
	{
		const auto iKey = FindName( *pKeys, TakeName( path ) );
		if ( iKey == pKeys->end() )
			return "";
		pchValue = iKey->m_strValue.c_str();
		pKeys = &iKey->m_vecKeys;
	}
	return pchValue;
}

// Works on a copy, because a value on the path of a nested key gives way to a section.
CLobbyTree::ESetResult CLobbyTree::Set( const char *pchKey, const char *pchValue )
{
	std::string_view path = pchKey ? pchKey : "";
	if ( !BIsReadableKey( path ) )
		return k_ESetBadKey;

	CLobbyTree changed;
	changed.m_vecKeys = m_vecKeys;
	for ( Keys_t *pKeys = &changed.m_vecKeys; !path.empty(); )
	{
		const std::string_view name = TakeName( path );
		auto iKey = FindName( *pKeys, name );
		if ( iKey == pKeys->end() )
			iKey = pKeys->insert( iKey, Key_t{ .m_strName = std::string( name ) } );
		iKey->m_bSection = !path.empty();
		iKey->m_strValue = path.empty() && pchValue ? pchValue : "";
		if ( path.empty() )
			iKey->m_vecKeys.clear();
		pKeys = &iKey->m_vecKeys;
	}
	if ( changed.ToBinary().size() > k_cubMax )
		return k_ESetOverflow;

	*this = std::move( changed );
	return k_ESetDone;
}

bool CLobbyTree::BDelete( const char *pchKey )
{
	std::string_view path = pchKey ? pchKey : "";
	for ( Keys_t *pKeys = &m_vecKeys; !path.empty(); )
	{
		const auto iKey = FindName( *pKeys, TakeName( path ) );
		if ( iKey == pKeys->end() )
			return false;
		if ( path.empty() )
		{
			pKeys->erase( iKey );
			return true;
		}
		pKeys = &iKey->m_vecKeys;
	}
	return false;
}

void CLobbyTree::SortKeys()
{
	std::ranges::stable_sort( m_vecKeys, []( const Key_t &left, const Key_t &right ) {
		return Q_stricmp( left.m_strName.c_str(), right.m_strName.c_str() ) < 0;
	} );
}

std::string CLobbyTree::ToBinary() const
{
	std::string strBinary( 2, '\0' );  // the type and the name of the record that holds the tree
	WriteKeys( strBinary, m_vecKeys );
	return strBinary + char( KeyValues::TYPE_LISTEND );
}

void CLobbyTree::Validate( CValidator &validator, const char * )
{
	validator.ClaimMemory( m_vecKeys.data() );
}
