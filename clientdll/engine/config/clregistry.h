#pragma once

// The client's own corner of the registry. A name is a path below the scope's key, with either slash, whose last
// part is the value's name. Each function that reads, writes or deletes returns what its namesake in
// common/settings/registry.h does.
// Nothing in the product calls this unit.

#include "common/settings/registry.h"

enum EClientRegScope : int32
{
	k_EClientRegScopeInstall = k_ERegKeyRootLocalMachine,  // "Software\Zorvo\Tavok"; the account id must be 0
	k_EClientRegScopeUser = k_ERegKeyRootCurrentUser,      // "Software\Zorvo\Tavok\Users\<account id>"
};

// The size of the buffers for key and value name. A longer path is cut.
constexpr int k_cubClientRegPath = 512;

// Splits at the last backslash. Returns false, with nothing written, if there is none.
bool BSplitRegPath( const char *pchPath, char *pchKey, char *pchValueName );

// These find the registry's key for a name. An unknown scope asserts, and nothing is written.
bool BBuildClientRegPath( EClientRegScope eScope, int32 nAccountID, const char *pchName, char *pchKey, char *pchValueName );
void BuildClientRegPath( EClientRegScope eScope, int32 nAccountID, const char *pchName, char *pchKey, char *pchValueName );

bool BGetClientRegValueStr( EClientRegScope eScope, int32 nAccountID, const char *pchName, char *pchOut, int cchOut );
bool BGetClientRegValueUint( EClientRegScope eScope, int32 nAccountID, const char *pchName, uint32 *punOut );
bool BGetClientRegValueBin( EClientRegScope eScope, int32 nAccountID, const char *pchName, uint8 *pubOut, uint32 *pcubOut );
bool BSetClientRegValueStr( EClientRegScope eScope, int32 nAccountID, const char *pchName, const char *pchValue );
bool BSetClientRegValueUint( EClientRegScope eScope, int32 nAccountID, const char *pchName, uint32 unValue );
bool BSetClientRegValueBin( EClientRegScope eScope, int32 nAccountID, const char *pchName, const uint8 *pubData, uint32 cubData );
bool BDeleteClientRegValue( EClientRegScope eScope, int32 nAccountID, const char *pchName );
