#include "clientdll/p2p/transport/libnice.h"

#include "core0/dbg.h"

#include <dlfcn.h>
#include <optional>
#include <signal.h>

namespace
{
// When GLib sets up its socket class, it makes the whole process ignore SIGPIPE. That choice belongs to the host, and UDP
// sockets never raise the signal. So the class is set up here, for good, and the host's setting is put back.
void InitSocketClass( const LibNice_t &lib )
{
	struct sigaction hostAction;
	sigaction( SIGPIPE, NULL, &hostAction );
	lib.g_type_class_ref( lib.g_socket_get_type() );
	sigaction( SIGPIPE, &hostAction, NULL );
}

// Not LoadModule: a library of the system is never taken from the working directory.
std::optional< LibNice_t > LoadLibNice()
{
	void *pvLibrary = dlopen( "libnice.so.10", RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE );
	LibNice_t lib;
	bool bComplete = pvLibrary != NULL;
#define BIND_FUNCTION( name )                                                                                                    \
	bComplete = bComplete && ( lib.name = reinterpret_cast< decltype( lib.name ) >( dlsym( pvLibrary, #name ) ) );
	FOR_EACH_LIBNICE_FUNCTION( BIND_FUNCTION )
#undef BIND_FUNCTION
	if ( !bComplete )
	{
		Warning( "Peer-to-peer connections are not available: %s\n", dlerror() );
		return std::nullopt;
	}

	InitSocketClass( lib );
	return lib;
}
}  // namespace

const LibNice_t *GetLibNice()
{
	static const std::optional< LibNice_t > s_lib = LoadLibNice();
	return s_lib ? &*s_lib : NULL;
}
