#include "clientdll/p2p/transport/libnice.h"

#include "core0/dbg.h"

#include <dlfcn.h>
#include <optional>

namespace
{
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
	if ( bComplete )
		return lib;

	Warning( "Peer-to-peer connections are not available: %s\n", dlerror() );
	return std::nullopt;
}
}  // namespace

const LibNice_t *GetLibNice()
{
	static const std::optional< LibNice_t > s_lib = LoadLibNice();
	return s_lib ? &*s_lib : NULL;
}
