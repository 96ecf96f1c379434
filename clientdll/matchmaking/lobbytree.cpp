#include "clientdll/matchmaking/lobbytree.h"

#include "core1/utlbuffer.h"
#include "core1/utlstring.h"
#include "core1/validateptr.h"

#include <algorithm>

// KeyValues can create paths that its binary reader refuses: those with an empty name, and very deep ones. One such key
// would make the whole tree unreadable for every member.
static bool BIsReadableKey( std::string_view key )
{
	constexpr int k_cMaxNamesInPath = 100;
	return !key.empty() && !key.starts_with( '/' ) && key.find( "//" ) == key.npos &&
		std::ranges::count( key, '/' ) < k_cMaxNamesInPath;
}

CLobbyTree::CLobbyTree( std::string_view binary )
{
	if ( binary.empty() )
		return;

	CKeyValuesAutoDelete pkv( new KeyValues( "" ) );
	CUtlBuffer buf( binary.data(), binary.size(), CUtlBuffer::READ_ONLY );
	if ( pkv->ReadAsBinary( buf, k_EKeyValuesFromOutside ) && pkv->BIsSection() )
		m_pkv.Assign( pkv.Detach() );
}

CLobbyTree &CLobbyTree::operator=( CLobbyTree &&other )
{
	m_pkv.Assign( other.m_pkv.Detach() );
	return *this;
}

// KeyValues would take an empty key for the root itself.
KeyValues *CLobbyTree::Find( const char *pchKey ) const
{
	return m_pkv && pchKey && *pchKey ? m_pkv->FindKey( pchKey ) : NULL;
}

const char *CLobbyTree::Get( const char *pchKey ) const
{
	return KeyValues::StringOf( Find( pchKey ) );
}

// Works on a copy, because creating a nested key can replace values on its path.
CLobbyTree::ESetResult CLobbyTree::Set( const char *pchKey, const char *pchValue )
{
	if ( !pchKey || !BIsReadableKey( pchKey ) )
		return k_ESetBadKey;

	CLobbyTree changed;
	changed.m_pkv.Assign( m_pkv ? m_pkv->MakeCopy() : new KeyValues( "" ) );
	KeyValues *pkvKey = changed.m_pkv->FindKey( pchKey, true );
	if ( !pkvKey )
		return k_ESetBadKey;

	pkvKey->SetString( pchValue );
	if ( changed.ToBinary().size() > k_cubMax )
		return k_ESetOverflow;

	*this = std::move( changed );
	return k_ESetDone;
}

bool CLobbyTree::BDelete( const char *pchKey )
{
	KeyValues *pkvKey = Find( pchKey );
	if ( !pkvKey )
		return false;

	// A path may end with a slash, which does not begin another name.
	const std::string_view key = pchKey;
	const size_t iLastSlash = key.substr( 0, key.size() - 1 ).rfind( '/' );
	const CUtlString strSection( key.substr( 0, iLastSlash == key.npos ? 0 : iLastSlash + 1 ) );
	m_pkv->FindKey( strSection.Get() )->RemoveSubKey( pkvKey );
	delete pkvKey;
	return true;
}

int CLobbyTree::Count() const
{
	int cKeys = 0;
	for ( KeyValues *pkvKey = GetFirstKey(); pkvKey; pkvKey = pkvKey->GetNextKey() )
		cKeys++;
	return cKeys;
}

KeyValues *CLobbyTree::GetByIndex( int iKey ) const
{
	KeyValues *pkvKey = iKey >= 0 ? GetFirstKey() : NULL;
	for ( ; pkvKey && iKey > 0; iKey-- )
		pkvKey = pkvKey->GetNextKey();
	return pkvKey;
}

void CLobbyTree::SortKeys()
{
	if ( m_pkv )
		m_pkv->SortSubKeys();
}

std::string CLobbyTree::ToBinary() const
{
	const KeyValues kvEmpty( "" );
	CUtlBuffer buf( 0, 1024, 0 );
	( m_pkv ? m_pkv.Get() : &kvEmpty )->WriteAsBinary( buf );
	return std::string( static_cast< const char * >( buf.Base() ), buf.TellPut() );
}

void CLobbyTree::Validate( CValidator &validator, const char * )
{
	ValidatePtr( m_pkv );
}
