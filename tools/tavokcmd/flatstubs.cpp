#include "tools/tavokcmd/flatstubs.h"

#include <dlfcn.h>
#include <stdio.h>
#include <stdlib.h>

static void *s_hLibrary;

void stubs::SetLibrary( void *hLibrary )
{
	s_hLibrary = hLibrary;
}

void *stubs::FindExportOrExit( const char *pchName )
{
	if ( void *pvExport = s_hLibrary ? dlsym( s_hLibrary, pchName ) : NULL )
		return pvExport;

	fprintf( stderr, "Unable to find %s in tavokclient.so.\n", pchName );
	exit( 1 );
}
