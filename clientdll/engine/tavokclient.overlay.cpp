// Calls into the in-game overlay. The desktop client injects that module into a game; this library never loads it.

#include "clientdll/engine/apidebug.h"
#include "clientdll/engine/tavokclient.h"
#include "core1/interface.h"

#include <dlfcn.h>

// Returns Result() if the overlay is not loaded or lacks the export. The two strings go into the warnings.
template < class Result, class... Args >
static Result CallOverlay( const char *pchExport, const char *pchCaller, const char *pchPurpose, Args... args )
{
	// Finding the module takes a reference, which keeps it loaded during the call.
	std::unique_ptr< void, int ( * )( void * ) > pModule( LoadModule( "quillhud", k_unLoadModuleProbe ), dlclose );
	if ( !pModule )
	{
		if ( g_bAPIDebuggingActive )
			APIWarning( "Overlay does not appear to be loaded into game, but %s() is being called\n", pchCaller );
		return Result();
	}

	auto pfn = reinterpret_cast< Result ( * )( Args... ) >( GetModuleProcAddress( pModule.get(), pchExport ) );
	if ( pfn )
		return pfn( args... );

	if ( g_bAPIDebuggingActive )
		APIWarning( "The loaded overlay DLL doesn't support %s\n", pchPurpose );
	return Result();
}

void CTavokClient::SetOverlayNotificationPosition( int32 ePosition )
{
	CallOverlay< void >( "SetNotificationPosition", __func__, "setting notification position", ePosition );
}

bool CTavokClient::HookScreenshots( bool bHook )
{
	return CallOverlay< bool >( "ZorvoHookScreenshots", __func__, "hooking screenshots", bHook );
}

bool CTavokClient::IsOverlayEnabled()
{
	return CallOverlay< bool >( "IsOverlayEnabled", __func__, "checking if the overlay is enabled" );
}

bool CTavokClient::BOverlayNeedsPresent()
{
	return CallOverlay< bool >( "BOverlayNeedsPresent", __func__, "checking if the overlay needs present" );
}
