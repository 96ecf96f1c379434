/*
 * Replaces the library's getaddrinfo in the test program, so that look-ups of two invented hosts
 * can hang or fail on demand.
 */
#include "tests/common/net/slowdns.h"

#include "core0/plattime.h"

#include <cstring>
#include <dlfcn.h>
#include <netdb.h>

int getaddrinfo( const char *pchHost, const char *pchService, const addrinfo *pHints, addrinfo **ppResults )
{
	if ( pchHost && strcmp( pchHost, k_pchSlowHost ) == 0 )
	{
		CSlowDNS::Block();
		return EAI_NONAME;
	}
	if ( pchHost && strcmp( pchHost, k_pchLateHost ) == 0 )
	{
		if ( !g_bLateHostKnown )
		{
			Plat_MoveClocks( 1, 5 );
			return EAI_NONAME;
		}
		pchHost = "127.0.0.1";
	}
	// RTLD_NEXT skips this definition; a plain call would recurse.
	return reinterpret_cast< decltype( &getaddrinfo ) >( dlsym( RTLD_NEXT, "getaddrinfo" ) )(
		pchHost, pchService, pHints, ppResults );
}
