#include "core1/interface.h"

#include "core0/pathtools.h"
#include "core0/strtools.h"
#include "core1/fileio.h"
#include "public/core1/utlvector.h"
#include "core1/validate.h"

#include <dlfcn.h>
#include <limits.h>
#include <memory>
#include <stdio.h>
#include <unistd.h>

// The newest first.
static constinit const CInterfaceRegistration *s_pRegistrations = NULL;

CInterfaceRegistration::CInterfaceRegistration( InstantiateInterfaceFn pfnCreate, const char *pchVersion )
	: m_pfnCreate( pfnCreate ), m_pchVersion( pchVersion ), m_pNext( s_pRegistrations )
{
	s_pRegistrations = this;
}

void *LocalCreateInterface( const char *pchVersion, int *pnReturnCode )
{
	const CInterfaceRegistration *pFound = pchVersion ? s_pRegistrations : NULL;
	while ( pFound && strcmp( pFound->m_pchVersion, pchVersion ) != 0 )
		pFound = pFound->m_pNext;

	if ( pnReturnCode )
		*pnReturnCode = pFound ? k_EInterfaceOK : k_EInterfaceFailed;
	return pFound ? pFound->m_pfnCreate() : NULL;
}

void *CreateInterface( const char *pchVersion, int *pnReturnCode )
{
	return LocalCreateInterface( pchVersion, pnReturnCode );
}

CreateInterfaceFn GetOwnModuleFactory()
{
	return LocalCreateInterface;
}

struct ModuleCount_t
{
	HModule m_hModule;
	int32 m_cRef;  // loads that are not unloaded yet
};

// In the order of their first loading.
static CUtlVector< ModuleCount_t > g_VecLoadedModules;

static int FindLoadedModule( HModule hModule )
{
	for ( int i = 0; i < g_VecLoadedModules.Count(); i++ )
	{
		if ( g_VecLoadedModules[i].m_hModule == hModule )
			return i;
	}
	return g_VecLoadedModules.InvalidIndex();
}

// Does not resolve "..", because behind a link only the system knows which folder that is.
static void MakeModulePath( char *pchPath, int cubPath, const char *pchModuleName )
{
	char rgchFolder[PATH_MAX];
	if ( !Q_IsAbsolutePath( pchModuleName ) && getcwd( rgchFolder, sizeof( rgchFolder ) ) )
		Q_snprintf( pchPath, cubPath, "%s/%s", strcmp( rgchFolder, "/" ) == 0 ? "" : rgchFolder, pchModuleName );
	else
		Q_strncpy( pchPath, pchModuleName, cubPath );
	Q_FixSlashes( pchPath, '/' );
}

static HModule OpenModule( const char *pchName, int nMode )
{
	const char *pModuleExtension = ".so";
	auto pchBuffer = std::make_unique_for_overwrite< char[] >( MAX_UNICODE_PATH_IN_UTF8 );
	char *pchModuleName = pchBuffer.get();

	MakeModulePath( pchModuleName, MAX_UNICODE_PATH_IN_UTF8, pchName );
	if ( HModule hModule = dlopen( pchModuleName, nMode ) )
		return hModule;

	if ( !Q_stristr( pchModuleName, pModuleExtension ) )
	{
		Assert( strlen(pchModuleName) + Q_strlen(pModuleExtension) < MAX_UNICODE_PATH_IN_UTF8 );
		Q_strncat( pchModuleName, pModuleExtension, MAX_UNICODE_PATH_IN_UTF8 );
		if ( HModule hModule = dlopen( pchModuleName, nMode ) )
			return hModule;
	}

	Q_snprintf( pchModuleName, MAX_UNICODE_PATH_IN_UTF8, "%s%s", Q_UnqualifiedFileName( pchName ),
		Q_stristr( pchName, pModuleExtension ) ? "" : pModuleExtension );
	return *pchModuleName ? dlopen( pchModuleName, nMode ) : NULL;  // the empty name is the program's
}

HModule LoadModule( const char *pchModuleName, uint32 unFlags )
{
	if ( unFlags & k_unLoadModuleProbe )
		return OpenModule( pchModuleName, RTLD_NOW | RTLD_NOLOAD );

	HModule hModule = OpenModule( pchModuleName, RTLD_NOW );
	if ( !hModule )
		return NULL;

	int iModule = FindLoadedModule( hModule );
	if ( g_VecLoadedModules.IsValidIndex( iModule ) )
		g_VecLoadedModules[iModule].m_cRef++;
	else
		g_VecLoadedModules.AddToTail( { hModule, 1 } );
	return hModule;
}

void UnloadModule( HModule hModule )
{
	if ( !hModule )
		return;

	int iModule = FindLoadedModule( hModule );
	if ( g_VecLoadedModules.IsValidIndex( iModule ) && --g_VecLoadedModules[iModule].m_cRef == 0 )
	{
		g_VecLoadedModules.Remove( iModule );
		if ( g_VecLoadedModules.Count() == 0 )
			g_VecLoadedModules.Purge();
	}
	dlclose( hModule );
}

void *GetModuleProcAddress( HModule hModule, const char *pchSymbol )
{
	return dlsym( hModule ? hModule : RTLD_DEFAULT, pchSymbol );
}

CreateInterfaceFn GetModuleFactory( HModule hModule )
{
	return hModule ? reinterpret_cast< CreateInterfaceFn >( dlsym( hModule, "CreateInterface" ) ) : NULL;
}

HModule GetLoadedModuleHandle( const char *pchFileName )
{
	HModule hModule = dlopen( pchFileName, RTLD_NOW );
	if ( !hModule )
	{
		printf( "DLOPEN Error:%s\n", dlerror() );
		return NULL;
	}
	dlclose( hModule );

	// If this was the last reference, the module is unloaded now and the handle is invalid.
	hModule = dlopen( pchFileName, RTLD_NOW | RTLD_NOLOAD );
	if ( hModule )
		dlclose( hModule );
	return hModule;
}

CreateInterfaceFn GetFactoryOfModule( const char *pchFileName )
{
	return GetModuleFactory( GetLoadedModuleHandle( pchFileName ) );
}

bool LoadModuleInterface( const char *pchModuleName, const char *pchVersion, HModule *phModule, void **ppvInterface )
{
	HModule hModule = LoadModule( pchModuleName );
	CreateInterfaceFn pfnFactory = GetModuleFactory( hModule );
	if ( pfnFactory )
		*ppvInterface = pfnFactory( pchVersion, NULL );
	if ( !pfnFactory || !*ppvInterface )
	{
		UnloadModule( hModule );
		return false;
	}

	if ( phModule )
		*phModule = hModule;
	return true;
}

void ValidateLoadedModules( CValidator &validator, bool bValidateModules )
{
	ValidateOwned( g_VecLoadedModules );
	if ( !bValidateModules )
		return;

	for ( int iLoadedModules = 0; iLoadedModules < g_VecLoadedModules.Count(); iLoadedModules++ )
	{
		Assert( g_VecLoadedModules[ iLoadedModules ].m_cRef > 0 );
		CreateInterfaceFn pfnFactory = GetModuleFactory( g_VecLoadedModules[iLoadedModules].m_hModule );
		if ( void *pvValidate = pfnFactory ? pfnFactory( VALIDATE_INTERFACE_VERSION, NULL ) : NULL )
			static_cast< IValidate * >( pvValidate )->Validate( validator );
	}
}
