#pragma once

// Settings that all of a user's processes share, addressed by root, key and value name and kept in
// "~/.tavok/registry.vdf":
//
//	BSetRegistryValueUint( k_ERegKeyRootCurrentUser, "Software\\Zorvo\\Tavok", "Offline", 1 );
//
// Case is ignored in keys and names. Slashes and backslashes both separate the parts of a key. Root, key and name together are
// cut to 254 characters.
//
// Changes are saved at once, but at most once a second while the engine's main loop runs. If saving fails, it is tried again
// later. If several processes change the registry, no change is lost; of two changes to the same value, the later one stays. Any
// thread may call these functions.

#include "core0/platform.h"
#include "core1/utlvector.h"

class CUtlString;
class CValidator;

enum ERegKeyRoot : int32
{
	k_ERegKeyRootLocalMachine = 0,
	k_ERegKeyRootCurrentUser = 1,
	k_ERegKeyRootClasses = 2,
};

// "HKLM", "HKCU" or "HKCR". Any other root is reported, and gives NULL.
const char *HKeyGet( ERegKeyRoot eRegKeyRoot );

// False for a value that is missing or empty. The text is cut to the buffer, which may be NULL.
bool BGetRegistryValueStr( ERegKeyRoot eRegKeyRoot, const char *pchKey, const char *pchValueName, char *pchOut, int cchOut );

// Always true. A missing value and 0 both leave *punOut alone.
bool BGetRegistryValueUint( ERegKeyRoot eRegKeyRoot, const char *pchKey, const char *pchValueName, uint32 *punOut );

// *pcubOut is the capacity and becomes the length. False for a value that is missing or does not fit.
bool BGetRegistryValueBin(
	ERegKeyRoot eRegKeyRoot, const char *pchKey, const char *pchValueName, uint8 *pubOut, uint32 *pcubOut );

// Missing keys are made; with a NULL value name the key itself becomes the value. False, and no change, for what the
// file could not give back: no key, an empty name anywhere in the path, a double quote or DEL in path or string, and a
// string or base64 text beyond 65535 characters.
bool BSetRegistryValueStr( ERegKeyRoot eRegKeyRoot, const char *pchKey, const char *pchValueName, const char *pchValue );
bool BSetRegistryValueUint( ERegKeyRoot eRegKeyRoot, const char *pchKey, const char *pchValueName, uint32 unValue );
bool BSetRegistryValueBin(
	ERegKeyRoot eRegKeyRoot, const char *pchKey, const char *pchValueName, const uint8 *pubData, uint32 cubData );

// With all below it. False when it was not there, and for a path that the setters refuse.
bool BDeleteRegistryKey( ERegKeyRoot eRegKeyRoot, const char *pchKey );
bool BRegistryKeyExists( ERegKeyRoot eRegKeyRoot, const char *pchKey );

// This platform has none of these: they report that, and fail.
bool BDeleteRegistryValue( ERegKeyRoot eRegKeyRoot, const char *pchKey, const char *pchValueName );
bool BGetRegistrySubKeys( ERegKeyRoot eRegKeyRoot, const char *pchKey, CUtlVector< CUtlString > *pvecNames );
bool BGetRegistryValues( ERegKeyRoot eRegKeyRoot, const char *pchKey, CUtlVector< CUtlString > *pvecNames );
bool BEnumerateRegistryKey( ERegKeyRoot eRegKeyRoot, const char *pchKey, int iIndex, char *pchName, int cchName );
bool BEnumerateRegistryValue( ERegKeyRoot eRegKeyRoot, const char *pchKey, int iIndex, char *pchName, int cchName );

// Splits "HKEY_CURRENT_USER\Software\Zorvo\Name", or "HKCU\...", at its first and last backslash. Without a buffer
// for the value name, all behind the root is the key. False when nothing follows the root, or it is unknown.
bool BParseRegPath( const char *pchRegPath, ERegKeyRoot *peRoot, char *pchKey, int cchKey, char *pchValueName, int cchValueName );

// For the engine: in each pass of its main loop, and at its end. What still waits when the process exits is lost.
void RegistryRunFrame();
void RegistryShutdown();
void ValidateRegistry( CValidator &validator );

// The operations as methods, in their fixed order: method, function, and what follows root and key.
// clang-format off
#define REGISTRY_OPERATIONS( X ) \
	X( BGetValueStr,    BGetRegistryValueStr,    ( const char *pchValueName, char *pchOut, int cchOut ),               ( pchValueName, pchOut, cchOut ) ) \
	X( BGetValueUint,   BGetRegistryValueUint,   ( const char *pchValueName, uint32 *punOut ),                         ( pchValueName, punOut ) ) \
	X( BGetValueBin,    BGetRegistryValueBin,    ( const char *pchValueName, uint8 *pubOut, uint32 *pcubOut ),         ( pchValueName, pubOut, pcubOut ) ) \
	X( BSetValueStr,    BSetRegistryValueStr,    ( const char *pchValueName, const char *pchValue ),                   ( pchValueName, pchValue ) ) \
	X( BSetValueUint,   BSetRegistryValueUint,   ( const char *pchValueName, uint32 unValue ),                         ( pchValueName, unValue ) ) \
	X( BSetValueBin,    BSetRegistryValueBin,    ( const char *pchValueName, const uint8 *pubData, uint32 cubData ),   ( pchValueName, pubData, cubData ) ) \
	X( BDeleteValue,    BDeleteRegistryValue,    ( const char *pchValueName ),                                         ( pchValueName ) ) \
	X( BDeleteKey,      BDeleteRegistryKey,      (),                                                                   () ) \
	X( BKeyExists,      BRegistryKeyExists,      (),                                                                   () ) \
	X( BGetSubKeys,     BGetRegistrySubKeys,     ( CUtlVector< CUtlString > *pvecNames ),                              ( pvecNames ) ) \
	X( BGetValues,      BGetRegistryValues,      ( CUtlVector< CUtlString > *pvecNames ),                              ( pvecNames ) ) \
	X( BEnumerateKey,   BEnumerateRegistryKey,   ( int iIndex, char *pchName, int cchName ),                           ( iIndex, pchName, cchName ) ) \
	X( BEnumerateValue, BEnumerateRegistryValue, ( int iIndex, char *pchName, int cchName ),                           ( iIndex, pchName, cchName ) )
// clang-format on
#define REGISTRY_PARAMETERS( ... ) ( ERegKeyRoot eRegKeyRoot, const char *pchKey __VA_OPT__(, ) __VA_ARGS__ )
#define REGISTRY_ARGUMENTS( ... ) ( eRegKeyRoot, pchKey __VA_OPT__(, ) __VA_ARGS__ )

// A registry that may be another process's.
class IRegistryInterface
{
public:
#define DECLARE_METHOD( method, function, parameters, arguments ) virtual bool method REGISTRY_PARAMETERS parameters = 0;
	REGISTRY_OPERATIONS( DECLARE_METHOD )
#undef DECLARE_METHOD

protected:
	~IRegistryInterface() = default;
};

// This process's own: each method is the function above.
class CRegistryDefault : public IRegistryInterface
{
public:
#define FORWARD_METHOD( method, function, parameters, arguments )                                                                \
	bool method REGISTRY_PARAMETERS parameters override                                                                          \
	{                                                                                                                            \
		return function REGISTRY_ARGUMENTS arguments;                                                                            \
	}
	REGISTRY_OPERATIONS( FORWARD_METHOD )
#undef FORWARD_METHOD
};
