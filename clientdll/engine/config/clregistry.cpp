/*
 * Reads, writes and deletes registry values that are named by a scope, an account and a relative
 * name. The public functions all go through BInScope, which has BBuildClientRegPath make the key
 * and the value name, and then runs one registry operation on them.
 */
#include "clientdll/engine/config/clregistry.h"

#include "core0/dbg.h"
#include "core0/pathtools.h"
#include "core0/strtools.h"

#include <algorithm>

// Splits at the last backslash: "A\B\Name" gives the key "A\B" and the value name "Name". Both
// buffers must hold k_cubClientRegPath bytes. Without a backslash they stay untouched.
bool BSplitRegPath( const char *pchPath, char *pchKey, char *pchValueName )
{
	const char *pchLast = strrchr( pchPath, '\\' );
	if ( !pchLast )
		return false;
	Q_strncpy( pchKey, pchPath, std::min< int >( pchLast - pchPath + 1, k_cubClientRegPath ) );
	Q_strncpy( pchValueName, pchLast + 1, k_cubClientRegPath );
	return true;
}

bool BBuildClientRegPath( EClientRegScope eScope, int32 nAccountID, const char *pchName, char *pchKey, char *pchValueName )
{
	char rgchPath[k_cubClientRegPath];
	switch ( eScope )
	{
	case k_EClientRegScopeInstall:
		Assert( 0 == nAccountID );
		Q_snprintf( rgchPath, sizeof( rgchPath ), "%s\\%s", "Software\\Zorvo\\Tavok", pchName );
		break;
	case k_EClientRegScopeUser:
		Q_snprintf( rgchPath, sizeof( rgchPath ), "%s\\%d\\%s", "Software\\Zorvo\\Tavok\\Users", nAccountID, pchName );
		break;
	default:
		Assert( false );
		return false;
	}
	// Must come before the split, which knows only backslashes. A name may thus hold subkeys:
	// "UI/Size" for account 42 gives a key that ends in "Users\42\UI", and the value name "Size".
	Q_FixSlashes( rgchPath, '\\' );
	return BSplitRegPath( rgchPath, pchKey, pchValueName );
}

// Drops the result, so the scope must be one of the two known ones; otherwise the buffers are not
// written.
void BuildClientRegPath( EClientRegScope eScope, int32 nAccountID, const char *pchName, char *pchKey, char *pchValueName )
{
	BBuildClientRegPath( eScope, nAccountID, pchName, pchKey, pchValueName );
}

// The operation is fixed at compile time, and the remaining arguments follow the key and the value
// name. They are copied, which suits output pointers.
template < auto pfnOperation >
static bool BInScope( EClientRegScope eScope, int32 nAccountID, const char *pchName, auto... rest )
{
	char rgchKey[k_cubClientRegPath];
	char rgchValueName[k_cubClientRegPath];
	return BBuildClientRegPath( eScope, nAccountID, pchName, rgchKey, rgchValueName ) &&
		pfnOperation( ERegKeyRoot( eScope ), rgchKey, rgchValueName, rest... );
}

bool BGetClientRegValueStr( EClientRegScope eScope, int32 nAccountID, const char *pchName, char *pchOut, int cchOut )
{
	return BInScope< BGetRegistryValueStr >( eScope, nAccountID, pchName, pchOut, cchOut );
}

bool BGetClientRegValueUint( EClientRegScope eScope, int32 nAccountID, const char *pchName, uint32 *punOut )
{
	return BInScope< BGetRegistryValueUint >( eScope, nAccountID, pchName, punOut );
}

bool BGetClientRegValueBin( EClientRegScope eScope, int32 nAccountID, const char *pchName, uint8 *pubOut, uint32 *pcubOut )
{
	return BInScope< BGetRegistryValueBin >( eScope, nAccountID, pchName, pubOut, pcubOut );
}

bool BSetClientRegValueStr( EClientRegScope eScope, int32 nAccountID, const char *pchName, const char *pchValue )
{
	return BInScope< BSetRegistryValueStr >( eScope, nAccountID, pchName, pchValue );
}

bool BSetClientRegValueUint( EClientRegScope eScope, int32 nAccountID, const char *pchName, uint32 unValue )
{
	return BInScope< BSetRegistryValueUint >( eScope, nAccountID, pchName, unValue );
}

bool BSetClientRegValueBin( EClientRegScope eScope, int32 nAccountID, const char *pchName, const uint8 *pubData, uint32 cubData )
{
	return BInScope< BSetRegistryValueBin >( eScope, nAccountID, pchName, pubData, cubData );
}

bool BDeleteClientRegValue( EClientRegScope eScope, int32 nAccountID, const char *pchName )
{
	return BInScope< BDeleteRegistryValue >( eScope, nAccountID, pchName );
}
