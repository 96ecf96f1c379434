#pragma once

// Settings that all processes of a user share. They are stored in "~/.tavok/registry.vdf", and have a root, a key and a name:
//
//	BSetRegistryValueUint( k_ERegKeyRootCurrentUser, "Software\\Zorvo\\Tavok", "Offline", 1 );
//
// Case is ignored in keys and names. Slashes and backslashes both separate the parts of a key. Root, key and name together are
// cut to 254 characters.
//
// Changes are saved at once, but at most once a second while the engine's main loop runs. If saving fails, it is tried again
// later. If another process writes the file, its contents replace changes that are not saved yet. Any thread may call these
// functions.

#include "core0/platform.h"
#include "public/core1/utlvector.h"

class CUtlString;
class CValidator;

enum ERegKeyRoot : int32
{
	k_ERegKeyRootLocalMachine = 0,
	k_ERegKeyRootCurrentUser = 1,
	k_ERegKeyRootClasses = 2,
};

// Returns "HKLM", "HKCU" or "HKCR". Asserts and returns NULL for any other root.
const char *HKeyGet( ERegKeyRoot eRegKeyRoot );

// Returns false if the value is missing or empty. The string is cut to the buffer, which may be NULL.
bool BGetRegistryValueStr( ERegKeyRoot eRegKeyRoot, const char *pchKey, const char *pchValueName, char *pchOut, int cchOut );

// Always returns true. *punOut does not change if the value is missing or 0, so set it to 0 before.
bool BGetRegistryValueUint( ERegKeyRoot eRegKeyRoot, const char *pchKey, const char *pchValueName, uint32 *punOut );

// *pcubOut is the size of the buffer, and receives the length of the value. Returns false if the value is missing or does not
// fit.
bool BGetRegistryValueBin(
	ERegKeyRoot eRegKeyRoot, const char *pchKey, const char *pchValueName, uint8 *pubOut, uint32 *pcubOut );

// These create missing keys. With a NULL value name, the key itself gets the value. They return false and change nothing if the
// file could not store the value. That is the case for a missing key, an empty name in the path, a double quote or DEL in the
// path or the string, and a string or base64 text of more than 65535 characters.
bool BSetRegistryValueStr( ERegKeyRoot eRegKeyRoot, const char *pchKey, const char *pchValueName, const char *pchValue );
bool BSetRegistryValueUint( ERegKeyRoot eRegKeyRoot, const char *pchKey, const char *pchValueName, uint32 unValue );
bool BSetRegistryValueBin(
	ERegKeyRoot eRegKeyRoot, const char *pchKey, const char *pchValueName, const uint8 *pubData, uint32 cubData );

// BDeleteRegistryKey also deletes everything below the key. Both return false if the key does not exist.
bool BDeleteRegistryKey( ERegKeyRoot eRegKeyRoot, const char *pchKey );
bool BRegistryKeyExists( ERegKeyRoot eRegKeyRoot, const char *pchKey );

// Not available on this platform: these assert and return false.
bool BDeleteRegistryValue( ERegKeyRoot eRegKeyRoot, const char *pchKey, const char *pchValueName );
bool BGetRegistrySubKeys( ERegKeyRoot eRegKeyRoot, const char *pchKey, CUtlVector< CUtlString > *pvecNames );
bool BGetRegistryValues( ERegKeyRoot eRegKeyRoot, const char *pchKey, CUtlVector< CUtlString > *pvecNames );
bool BEnumerateRegistryKey( ERegKeyRoot eRegKeyRoot, const char *pchKey, int iIndex, char *pchName, int cchName );
bool BEnumerateRegistryValue( ERegKeyRoot eRegKeyRoot, const char *pchKey, int iIndex, char *pchName, int cchName );

// Splits a path such as "HKEY_CURRENT_USER\Software\Zorvo\Name" or "HKCU\Software\Zorvo\Name" into root, key and value name. If
// pchValueName is NULL, everything behind the root is the key. Returns false if the root is unknown or nothing follows it.
bool BParseRegPath( const char *pchRegPath, ERegKeyRoot *peRoot, char *pchKey, int cchKey, char *pchValueName, int cchValueName );

// The engine calls RegistryRunFrame in each pass of its main loop, and RegistryShutdown at its end. Without RegistryShutdown,
// changes that are not saved yet are lost when the process exits.
void RegistryRunFrame();
void RegistryShutdown();
void ValidateRegistry( CValidator &validator );

// The functions above as methods of an interface, in their fixed order. Each line has the method, the function, and the
// parameters and arguments behind root and key.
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

// A registry, which may belong to another process.
class IRegistryInterface
{
public:
#define DECLARE_METHOD( method, function, parameters, arguments ) virtual bool method REGISTRY_PARAMETERS parameters = 0;
	REGISTRY_OPERATIONS( DECLARE_METHOD )
#undef DECLARE_METHOD

protected:
	~IRegistryInterface() = default;
};

// The registry of this process. Each method calls the function above.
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
