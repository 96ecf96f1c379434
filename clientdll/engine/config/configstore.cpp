// Reading and writing values. Loading and saving are in configstore.files.cpp.

#include "clientdll/engine/config/configstore.h"

#include "clientdll/engine/config/configtree.h"
#include "clientdll/engine/tavokengine.h"
#include "core1/utlbuffer.h"
#include "core1/validate.h"

#include <algorithm>

// Changes within this time share one write.
static constexpr int64 k_cMicroSecFlushDelay = 500'000;

// Keys from a pipe may be NULL.
static std::string_view KeyPath( const char *pchKey )
{
	const char *pszKeyNameIn = pchKey ? pchKey : "";
	Assert( Q_strnicmp( pszKeyNameIn, "HKEY", 4 ) != 0 );
	return pszKeyNameIn;
}

CConfigStore::CConfigStore( CBaseUser *pUser ) : m_pUser( pUser )
{
	UnloadStores();
}

CConfigStore::~CConfigStore()
{
	ReleaseAllStores();
}

// The object that has the store's tree.
CConfigStore &CConfigStore::GetHolder( EConfigStore eStore )
{
	return eStore == k_EConfigStoreInstall && m_pUser ? GTavokEngine().GetConfigStore() : *this;
}

// Returns NULL if the store cannot be used.
CConfigTree *CConfigStore::GetTreeForRead( EConfigStore eStore )
{
	return BEnsureInitialized( eStore ) && BIsValidStore( eStore ) ? GetHolder( eStore ).GetStore( eStore ).m_pTree.get() : NULL;
}

CConfigTree *CConfigStore::GetTreeForWrite( EConfigStore eStore )
{
	CConfigTree *pTree = GetTreeForRead( eStore );
	if ( !pTree || eStore != k_EConfigStoreUserRoaming || m_bRoamingSynced )
		return pTree;

	if ( !m_pUnsavedChanges )
		m_pUnsavedChanges = NewTree( eStore );
	return m_pUnsavedChanges.get();
}

KeyValues *CConfigStore::FindValueKey( EConfigStore eStore, const char *pchKey )
{
	CConfigTree *pTree = GetTreeForRead( eStore );
	if ( !pTree )
		return NULL;

	std::string_view path = KeyPath( pchKey );
	const bool bOverlaid = eStore == k_EConfigStoreUserRoaming && !m_bRoamingSynced && m_pUnsavedChanges;
	KeyValues *pNewer = bOverlaid ? m_pUnsavedChanges->Find( path ) : NULL;
	return pNewer ? pNewer : pTree->Find( path );
}

bool CConfigStore::IsSet( EConfigStore eStore, const char *pchKey )
{
	CConfigTree *pTree = GetTreeForRead( eStore );
	return pTree && pTree->Find( KeyPath( pchKey ) );
}

bool CConfigStore::GetBool( EConfigStore eStore, const char *pchKey, bool bDefault )
{
	int32 nValue = GetInt( eStore, pchKey, -1 );
	return nValue == -1 ? bDefault : nValue != 0;
}

int32 CConfigStore::GetInt( EConfigStore eStore, const char *pchKey, int32 nDefault )
{
	return KeyValues::IntOf( FindValueKey( eStore, pchKey ), nDefault );
}

uint64 CConfigStore::GetUint64( EConfigStore eStore, const char *pchKey, uint64 ulDefault )
{
	return KeyValues::Uint64Of( FindValueKey( eStore, pchKey ), ulDefault );
}

float CConfigStore::GetFloat( EConfigStore eStore, const char *pchKey, float flDefault )
{
	return KeyValues::FloatOf( FindValueKey( eStore, pchKey ), flDefault );
}

const char *CConfigStore::GetString( EConfigStore eStore, const char *pchKey, const char *pchDefault )
{
	return KeyValues::StringOf( FindValueKey( eStore, pchKey ), pchDefault );
}

uint32 CConfigStore::GetBinary( EConfigStore eStore, const char *pchKey, void *pvData, int32 cubData )
{
	std::string_view hex = GetString( eStore, pchKey, "" );
	int cubStored = hex.size() / 2;
	int cubToCopy = pvData ? std::min( cubData, cubStored ) : 0;

	// A value that is not hexadecimal would leave the caller with bytes that nobody has written.
	if ( cubToCopy > 0 && Q_hextobinary( hex.data(), hex.size(), pvData, cubToCopy ) < cubToCopy )
		return 0;
	return cubStored;
}

int32 CConfigStore::GetSubKeyCount( EConfigStore eStore, const char *pchKey )
{
	CConfigTree *pTree = GetTreeForRead( eStore );
	KeyValues *pKey = pTree ? pTree->Find( KeyPath( pchKey ) ) : NULL;
	return pKey ? pTree->CountChildren( *pKey ) : 0;
}

const char *CConfigStore::GetSubKeyName( EConfigStore eStore, const char *pchKey, int32 iSubKey )
{
	CConfigTree *pTree = GetTreeForRead( eStore );
	KeyValues *pKey = pTree ? pTree->Find( KeyPath( pchKey ) ) : NULL;
	KeyValues *pChild = pKey ? pTree->GetChild( *pKey, iSubKey ) : NULL;
	return pChild ? pChild->GetName() : NULL;
}

int32 CConfigStore::GetKeySerialized( EConfigStore eStore, const char *pchKey, void *pvData, int32 cubData )
{
	bool bHasBuffer = pvData && cubData > 0;
	if ( bHasBuffer )
		*static_cast< uint8 * >( pvData ) = 0;

	CConfigTree *pTree = GetTreeForRead( eStore );
	KeyValues *pKey = pTree ? pTree->Find( KeyPath( pchKey ) ) : NULL;
	CUtlBuffer buf( 0, 1024 );
	if ( KeyValues::IsEmpty( pKey ) || !pKey->WriteAsBinary( buf, false, true ) )
		return 0;

	if ( bHasBuffer && buf.TellPut() <= cubData )
		memcpy( pvData, buf.Base(), buf.TellPut() );
	return buf.TellPut();
}

// fnSet gives the value to the node that it is passed. Returns false if the write is refused.
bool CConfigStore::BWrite( EConfigStore eStore, const char *pchKey, auto fnSet )
{
	std::string_view path = KeyPath( pchKey );
	CConfigTree *pTree = GetTreeForWrite( eStore );
	if ( !pTree || !CConfigTree::BIsWritablePath( path ) )
		return false;

	// The key may be a string of this store, which the write destroys: note it first.
	GetHolder( eStore ).NoteChange( eStore, path );
	return BSetInTree( eStore, *pTree, path, fnSet );
}

bool CConfigStore::BSetInTree( EConfigStore eStore, CConfigTree &tree, std::string_view path, auto fnSet )
{
	if ( eStore == k_EConfigStoreUserRoaming && m_bRoamingSynced )
	{
		if ( KeyValues *pUnsaved = m_pUnsavedChanges->PrepareForValue( path ) )
			fnSet( *pUnsaved );
	}

	KeyValues *pNode = tree.PrepareForValue( path );
	if ( pNode )
		fnSet( *pNode );
	return pNode != NULL;
}

template < class T >
bool CConfigStore::BSetNumber( EConfigStore eStore, const char *pchKey, void ( KeyValues::*pfnSet )( T ), T value )
{
	AssertAsOrReturn( BEnsureInitialized( eStore ), "false", false );
	return BWrite( eStore, pchKey, [=]( KeyValues &node ) { ( node.*pfnSet )( value ); } );
}

bool CConfigStore::SetInt( EConfigStore eStore, const char *pchKey, int32 nValue )
{
	return BSetNumber( eStore, pchKey, &KeyValues::SetInt, nValue );
}

bool CConfigStore::SetUint64( EConfigStore eStore, const char *pchKey, uint64 ulValue )
{
	return BSetNumber( eStore, pchKey, &KeyValues::SetUint64, ulValue );
}

bool CConfigStore::SetFloat( EConfigStore eStore, const char *pchKey, float flValue )
{
	return BSetNumber( eStore, pchKey, &KeyValues::SetFloat, flValue );
}

bool CConfigStore::BWithinLimit( int cubValue, const char *pchKind, const char *pchMethod )
{
	if ( cubValue > k_cchMaxString && g_bAPIDebuggingActive )
		APIWarning( "Too large a %s passed to ConfigStore::%s, not storing", pchKind, pchMethod );
	return cubValue >= 0 && cubValue <= k_cchMaxString;
}

bool CConfigStore::SetString( EConfigStore eStore, const char *pchKey, const char *pchValue )
{
	if ( pchValue && !BWithinLimit( Q_strlen( pchValue ), "string", "SetString" ) )
		return false;

	// The value may be a string of this store too.
	CUtlString strValue( pchValue );
	return BWrite( eStore, pchKey, [&]( KeyValues &node ) { node.SetString( strValue ); } );
}

bool CConfigStore::SetBinary( EConfigStore eStore, const char *pchKey, const void *pvData, int32 cubData )
{
	if ( !BWithinLimit( cubData, "binary blob", "SetBinary" ) )
		return false;

	CUtlString strHex;
	if ( cubData > 0 )
		strHex.BinaryToHex( false, static_cast< const uint8 * >( pvData ), cubData );
	return SetString( eStore, pchKey, strHex );
}

bool CConfigStore::RemoveKey( EConfigStore eStore, const char *pchKey )
{
	CConfigTree *pTree = GetTreeForWrite( eStore );
	AssertAsOrReturn( pTree, "false", false );

	std::string_view path = KeyPath( pchKey );
	if ( !CConfigTree::BIsWritablePath( path ) || !FindValueKey( eStore, pchKey ) )
		return false;

	CUtlString strParent( path.substr( 0, path.find_last_of( "/\\" ) ) );
	if ( !BSetInTree( eStore, *pTree, path, []( KeyValues &node ) { node.SetString( "" ); } ) )
		return false;

	strParent.Replace( "\\", "/" );
	GetHolder( eStore ).NoteChange( eStore, strParent.Get() );
	return true;
}

void CConfigStore::NoteChange( EConfigStore eStore, std::string_view key )
{
	Store_t &store = GetStore( eStore );
	store.m_bDirty = true;
	if ( !store.m_strRootOfChanges )
	{
		store.m_strRootOfChanges.emplace( key );
	}
	else if ( std::string_view root = store.m_strRootOfChanges->Get(); !key.starts_with( root ) )
	{
		store.m_strRootOfChanges->SetDirect( root.data(), std::ranges::mismatch( root, key ).in1 - root.begin() );
	}

	if ( !m_ScheduledFlush.BIsScheduled() )
		m_ScheduledFlush.Schedule( k_cMicroSecFlushDelay );
}

void CConfigStore::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CConfigStore", this, pchName );
	ValidateOwned( m_pUnsavedChanges );
	for ( Store_t &store : m_rgStores )
	{
		ValidateOwned( store.m_pTree, store.m_strPath );
		if ( store.m_strRootOfChanges )
			ValidateOwned( *store.m_strRootOfChanges );
	}
}
