#include "common/settings/registry.h"

#include "common/crypto/crypto.h"
#include "common/settings/registry.file.h"
#include "core0/dbg.h"
#include "core0/pathtools.h"
#include "core0/threadtools.h"
#include "core1/KeyValues.parser.h"
#include "public/core1/utlstring.h"

#include <mutex>
#include <string>

// The file has no escapes. A quote would end its string, and the reader drops everything from a DEL on.
static constexpr const char *k_pchUnstorable = "\"\x7F";

// In the order of ERegKeyRoot.
static constexpr struct
{
	const char *m_pchName;
	const char *m_pchLongName;
} k_rgRoots[] = {
	{ "HKLM", "HKEY_LOCAL_MACHINE" },
	{ "HKCU", "HKEY_CURRENT_USER" },
	{ "HKCR", "HKEY_CLASSES_ROOT" },
};

const char *HKeyGet( ERegKeyRoot eRegKeyRoot )
{
	if ( uint32( eRegKeyRoot ) < std::size( k_rgRoots ) )
		return k_rgRoots[eRegKeyRoot].m_pchName;
	AssertMsg( false, "Unhandled eRegKeyRoot passed into HKeyGet" );
	return NULL;
}

static constinit CThreadMutex s_mutex;

// The object is never destroyed: the main loop may still run while the process exits.
static CRegistryFile &GetRegistryFile()
{
	static CRegistryFile *s_pFile = new CRegistryFile;
	return *s_pFile;
}

namespace
{

// A key or value in the registry. The registry is locked while this object exists.
class CRegistryEntry
{
public:
	CRegistryEntry( ERegKeyRoot eRegKeyRoot, const char *pchKey, const char *pchValueName = NULL );

	// Returns NULL if it does not exist.
	KeyValues *Find() const { return m_szPath[0] ? m_tree.FindKey( m_szPath ) : NULL; }
	const char *GetString() const { return KeyValues::StringOf( Find() ); }

	// Returns false and changes nothing if the path is not valid for writing.
	template < class T >
	bool BSet( void ( KeyValues::*pfnSet )( T ), T value );
	bool BDelete();

private:
	bool BMayWrite() const;

	std::lock_guard< CThreadMutex > m_lock{ s_mutex };
	KeyValues &m_tree = GetRegistryFile().GetTree();
	char m_szPath[255] = "";  // "HKCU/Software/Zorvo/Name"; empty under an unknown root
};

CRegistryEntry::CRegistryEntry( ERegKeyRoot eRegKeyRoot, const char *pchKey, const char *pchValueName )
{
	const char *pchRoot = HKeyGet( eRegKeyRoot );
	if ( !pchRoot )
		return;

	int cchPath = Q_snprintf( m_szPath, sizeof( m_szPath ), "%s%s%s", pchRoot, pchKey ? "/" : "", pchKey ? pchKey : "" );
	Q_FixSlashes( m_szPath );
	if ( pchKey && pchValueName )
		Q_snprintf( m_szPath + cchPath, sizeof( m_szPath ) - cchPath, "/%s", pchValueName );
}

// A file with a key named "" could never be read again. A path that is only a root, or that ends with a slash, would mean the
// whole section above the intended key.
bool CRegistryEntry::BMayWrite() const
{
	const char *pchLastSlash = strrchr( m_szPath, '/' );
	return GetRegistryFile().BIsWritable() && pchLastSlash && pchLastSlash[1] && !strstr( m_szPath, "//" ) &&
		!strpbrk( m_szPath, k_pchUnstorable );
}

template < class T >
bool CRegistryEntry::BSet( void ( KeyValues::*pfnSet )( T ), T value )
{
	KeyValues *pNode = BMayWrite() ? m_tree.FindKey( m_szPath, true ) : NULL;
	if ( !pNode )
		return false;
	( pNode->*pfnSet )( value );
	GetRegistryFile().MarkChanged();
	return true;
}

bool CRegistryEntry::BDelete()
{
	if ( !BMayWrite() )
		return false;

	CKeyValuesAutoDelete pDoomed( Find() );
	if ( pDoomed )
	{
		CUtlString strParent( m_szPath, strrchr( m_szPath, '/' ) - m_szPath );
		m_tree.FindKey( strParent.Get() )->RemoveSubKey( pDoomed );
	}
	GetRegistryFile().MarkChanged();
	return pDoomed != NULL;
}

}  // namespace

bool BGetRegistryValueStr( ERegKeyRoot eRegKeyRoot, const char *pchKey, const char *pchValueName, char *pchOut, int cchOut )
{
	CRegistryEntry entry( eRegKeyRoot, pchKey, pchValueName );
	const char *pchValue = entry.GetString();
	if ( !*pchValue )
		return false;
	if ( pchOut )
		Q_strncpy( pchOut, pchValue, cchOut );
	return true;
}

bool BGetRegistryValueUint( ERegKeyRoot eRegKeyRoot, const char *pchKey, const char *pchValueName, uint32 *punOut )
{
	CRegistryEntry entry( eRegKeyRoot, pchKey, pchValueName );
	if ( uint32 unValue = KeyValues::Uint64Of( entry.Find() ) )
		*punOut = unValue;
	return true;
}

bool BGetRegistryValueBin( ERegKeyRoot eRegKeyRoot, const char *pchKey, const char *pchValueName, uint8 *pubOut, uint32 *pcubOut )
{
	CRegistryEntry entry( eRegKeyRoot, pchKey, pchValueName );
	const char *pchBase64 = entry.GetString();
	return *pchBase64 && pubOut && CCrypto::Base64Decode( pchBase64, pubOut, pcubOut, true );
}

bool BSetRegistryValueStr( ERegKeyRoot eRegKeyRoot, const char *pchKey, const char *pchValueName, const char *pchValue )
{
	if ( pchValue && ( strpbrk( pchValue, k_pchUnstorable ) || strlen( pchValue ) >= CKeyValuesTextParser::k_cubMaxToken ) )
		return false;
	return CRegistryEntry( eRegKeyRoot, pchKey, pchValueName ).BSet( &KeyValues::SetString, pchValue );
}

// Stored as a 64-bit number, because a 32-bit one would be written with a sign.
bool BSetRegistryValueUint( ERegKeyRoot eRegKeyRoot, const char *pchKey, const char *pchValueName, uint32 unValue )
{
	return CRegistryEntry( eRegKeyRoot, pchKey, pchValueName ).BSet( &KeyValues::SetUint64, uint64( unValue ) );
}

bool BSetRegistryValueBin(
	ERegKeyRoot eRegKeyRoot, const char *pchKey, const char *pchValueName, const uint8 *pubData, uint32 cubData )
{
	if ( cubData >= CKeyValuesTextParser::k_cubMaxToken )
		return false;

	std::string strBase64( CCrypto::Base64EncodeMaxOutput( cubData, "\n" ), '\0' );
	if ( !CCrypto::Base64Encode( pubData, cubData, strBase64.data(), strBase64.size(), true ) )
	{
		Assert( !"failed to base64 encode value" );
		return false;
	}
	return BSetRegistryValueStr( eRegKeyRoot, pchKey, pchValueName, strBase64.c_str() );
}

bool BDeleteRegistryKey( ERegKeyRoot eRegKeyRoot, const char *pchKey )
{
	return CRegistryEntry( eRegKeyRoot, pchKey ).BDelete();
}

bool BRegistryKeyExists( ERegKeyRoot eRegKeyRoot, const char *pchKey )
{
	return CRegistryEntry( eRegKeyRoot, pchKey ).Find() != NULL;
}

static bool BNotOnThisPlatform()
{
	Assert( !"Implement me" );
	return false;
}

bool BDeleteRegistryValue( ERegKeyRoot, const char *, const char * )
{
	return BNotOnThisPlatform();
}

bool BGetRegistrySubKeys( ERegKeyRoot, const char *, CUtlVector< CUtlString > * )
{
	return BNotOnThisPlatform();
}

bool BGetRegistryValues( ERegKeyRoot, const char *, CUtlVector< CUtlString > * )
{
	return BNotOnThisPlatform();
}

bool BEnumerateRegistryKey( ERegKeyRoot, const char *, int, char *, int )
{
	return BNotOnThisPlatform();
}

bool BEnumerateRegistryValue( ERegKeyRoot, const char *, int, char *, int )
{
	return BNotOnThisPlatform();
}

static bool BParseRoot( const char *pchRoot, ERegKeyRoot *peRoot )
{
	for ( size_t i = 0; i < std::size( k_rgRoots ); i++ )
	{
		if ( !Q_stricmp( pchRoot, k_rgRoots[i].m_pchLongName ) || !Q_stricmp( pchRoot, k_rgRoots[i].m_pchName ) )
		{
			*peRoot = ERegKeyRoot( i );
			return true;
		}
	}
	return false;
}

bool BParseRegPath( const char *pchRegPath, ERegKeyRoot *peRoot, char *pchKey, int cchKey, char *pchValueName, int cchValueName )
{
	Assert( pchRegPath );
	char rgchPath[512];
	Q_strncpy( rgchPath, pchRegPath ? pchRegPath : "", sizeof( rgchPath ) );

	char *pchFirst = strchr( rgchPath, '\\' );
	if ( !pchFirst || !pchFirst[1] )
		return false;

	// With only one backslash, the name behind it is both the key and the value name.
	if ( pchValueName && cchValueName > 0 )
	{
		char *pchLast = strrchr( rgchPath, '\\' );
		Q_strncpy( pchValueName, pchLast + 1, cchValueName );
		*pchLast = '\0';
	}
	Q_strncpy( pchKey, pchFirst + 1, cchKey );
	*pchFirst = '\0';
	return BParseRoot( rgchPath, peRoot );
}

void RegistryRunFrame()
{
	std::lock_guard lock( s_mutex );
	GetRegistryFile().RunFrame();
}

void RegistryShutdown()
{
	std::lock_guard lock( s_mutex );
	GetRegistryFile().Shutdown();
}

void ValidateRegistry( CValidator &validator )
{
	std::lock_guard lock( s_mutex );
	GetRegistryFile().Validate( validator, "registry" );
}
