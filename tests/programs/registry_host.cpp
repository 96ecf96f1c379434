// Prints the registry value "K\V", then replaces it by one lower-case letter after another until it is killed.

#include "common/settings/registry.h"
#include "core0/dbg.h"

#include <stdio.h>
#include <string.h>

int main()
{
	// Saves are meant to fail and to collide here.
	SpewOutputFunc( []( int, const char * ) {} );

	static char s_rgchValue[65536];
	BGetRegistryValueStr( k_ERegKeyRootCurrentUser, "K", "V", s_rgchValue, sizeof( s_rgchValue ) );
	puts( s_rgchValue );
	fflush( stdout );

	for ( unsigned i = 0;; i++ )
	{
		memset( s_rgchValue, 'a' + i % 26, strlen( s_rgchValue ) );
		BSetRegistryValueStr( k_ERegKeyRootCurrentUser, "K", "V", s_rgchValue );
	}
}
