#pragma once

// Interfaces between modules. Each module exports one function, CreateInterface, which returns an object for the name of an
// interface version:
//
//	void *pvCounter = NULL;
//	if ( LoadModuleInterface( "bin/counter", "Counter001", &hModule, &pvCounter ) )
//
// A module offers an interface with a static CInterfaceRegistration.

#include "core0/platform.h"

class CValidator;

enum EInterfaceResult
{
	k_EInterfaceOK = 0,
	k_EInterfaceFailed = 1,
};

typedef void *( *CreateInterfaceFn )( const char *pchVersion, int *pnReturnCode );
typedef void *( *InstantiateInterfaceFn )();

// Returns the object for this exact name, or NULL. *pnReturnCode receives an EInterfaceResult; the pointer may be NULL.
extern "C" __attribute__( ( visibility( "default" ) ) ) void *CreateInterface( const char *pchVersion, int *pnReturnCode );

// These always use this module's own interfaces. A direct call of CreateInterface may reach another module in the process,
// because every module exports that name.
void *LocalCreateInterface( const char *pchVersion, int *pnReturnCode );
CreateInterfaceFn GetOwnModuleFactory();

// Offers an interface. pfnCreate is called at every request. The registration must be a static object, because it cannot be
// removed. If a name is registered twice, the later one is used.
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

// Offered by a module whose memory can be validated.
#define VALIDATE_INTERFACE_VERSION "IVALIDATE001"
class IValidate
{
public:
	virtual void Validate( CValidator &validator ) = 0;

protected:
	~IValidate() = default;
};

// A loaded module. Only one thread at a time may load or unload modules.
typedef void *HModule;

// For LoadModule: succeed only if the module is loaded already.
constexpr uint32 k_unLoadModuleProbe = 1 << 0;

// Tries the given path, then the same path with ".so", and then only the file name in the places that the system's loader
// searches. A relative path starts at the current folder. Returns NULL if nothing is found, without a message. Give each handle
// back with UnloadModule.
HModule LoadModule( const char *pchModuleName, uint32 unFlags = 0 );
void UnloadModule( HModule hModule );

// With a NULL handle, these search the program and all globally loaded libraries.
void *GetModuleProcAddress( HModule hModule, const char *pchSymbol );
CreateInterfaceFn GetModuleFactory( HModule hModule );

// Return NULL unless the module is loaded already. They do not keep it loaded, so use them only while other code does. A NULL
// name means the program itself.
HModule GetLoadedModuleHandle( const char *pchFileName );
CreateInterfaceFn GetFactoryOfModule( const char *pchFileName );

// Loads a module and gets an interface from it. If the module does not have that interface, it is unloaded again and the
// function returns false. phModule may be NULL.
bool LoadModuleInterface( const char *pchModuleName, const char *pchVersion, HModule *phModule, void **ppvInterface );

// Claims the list of loaded modules. With bValidateModules, also calls IValidate of each module.
void ValidateLoadedModules( CValidator &validator, bool bValidateModules );
