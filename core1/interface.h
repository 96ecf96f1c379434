#pragma once

// How modules find each other: each exports one function, CreateInterface, which hands out objects by the
// name of their interface's version.

#include "core0/platform.h"

class CValidator;

enum EInterfaceResult
{
	k_EInterfaceOK = 0,
	k_EInterfaceFailed = 1,
};

typedef void *( *CreateInterfaceFn )( const char *pchVersion, int *pnReturnCode );
typedef void *( *InstantiateInterfaceFn )();

// The object of that exact name, or NULL. The return code, where wanted, is an EInterfaceResult.
extern "C" __attribute__( ( visibility( "default" ) ) ) void *CreateInterface( const char *pchVersion, int *pnReturnCode );

// The same, and always this module's own: the exported name may be bound to another module's function.
void *LocalCreateInterface( const char *pchVersion, int *pnReturnCode );
CreateInterfaceFn GetOwnModuleFactory();

// Offers an interface. Must be a static object: it is never taken back. Its function runs at every request.
// Of two with one name the later holds.
class CInterfaceRegistration
{
public:
	CInterfaceRegistration( InstantiateInterfaceFn pfnCreate, const char *pchVersion );
	CInterfaceRegistration( const CInterfaceRegistration & ) = delete;
	CInterfaceRegistration &operator=( const CInterfaceRegistration & ) = delete;

private:
	friend void *LocalCreateInterface( const char *pchVersion, int *pnReturnCode );

	InstantiateInterfaceFn m_pfnCreate;
	const char *m_pchVersion;
	const CInterfaceRegistration *m_pNext;
};

// What a module offers to have its memory walked.
#define VALIDATE_INTERFACE_VERSION "IVALIDATE001"
class IValidate
{
public:
	virtual void Validate( CValidator &validator ) = 0;

protected:
	~IValidate() = default;
};

// The dynamic loader's handle. Modules are loaded and unloaded by one thread at a time.
typedef void *HModule;

// Succeeds only when the module is loaded already, and does not count as a load.
constexpr uint32 k_unLoadModuleProbe = 1 << 0;

// Tries the path, a relative one from the current folder; then the same with ".so"; then the bare file name
// wherever the loader searches. NULL, silently, when all fail. Each handle goes back to UnloadModule.
HModule LoadModule( const char *pchModuleName, uint32 unFlags = 0 );
void UnloadModule( HModule hModule );

// Without a module, looks in the program and all that was loaded globally.
void *GetModuleProcAddress( HModule hModule, const char *pchSymbol );
CreateInterfaceFn GetModuleFactory( HModule hModule );

// For a module that somebody else keeps loaded, else NULL: no reference is taken. Without a name, the program.
HModule GetLoadedModuleHandle( const char *pchFileName );
CreateInterfaceFn GetFactoryOfModule( const char *pchFileName );

// Loads a module for one interface; it stays loaded only when it has it. phModule may be NULL.
bool LoadModuleInterface( const char *pchModuleName, const char *pchVersion, HModule *phModule, void **ppvInterface );

// Claims the list of loaded modules and, if asked, lets each of them claim its own memory.
void ValidateLoadedModules( CValidator &validator, bool bValidateModules );
