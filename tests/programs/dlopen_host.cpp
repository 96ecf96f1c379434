// A host as a game is one: linked with nothing of the library, it opens it and calls what it exports.
//
//	dlopen_host LIBRARY counter VERSION     prints the return code, and the counter's first two numbers or "none"
//	dlopen_host LIBRARY realpath PATH       prints the real path or "none"

#include "tests/programs/counter.h"

#include <dlfcn.h>
#include <stdio.h>
#include <string.h>

template < class Func >
static Func *Export( void *hLibrary, const char *pchName )
{
	return reinterpret_cast< Func * >( dlsym( hLibrary, pchName ) );
}

static void PrintCounter( void *hLibrary, const char *pchVersion )
{
	int nReturnCode = -1;
	void *pvInterface = Export< void *( const char *, int * ) >( hLibrary, "CreateInterface" )( pchVersion, &nReturnCode );
	if ( !pvInterface )
	{
		printf( "%d none\n", nReturnCode );
		return;
	}
	ICounter *pCounter = static_cast< ICounter * >( pvInterface );
	int nFirst = pCounter->Next();
	printf( "%d %d %d\n", nReturnCode, nFirst, pCounter->Next() );
}

static void PrintRealPath( void *hLibrary, const char *pchPath )
{
	char rgchReal[4096];
	auto pfnRealPath = Export< char *( const char *, char *, size_t ) >( hLibrary, "TavokRealPath" );
	puts( pfnRealPath( pchPath, rgchReal, sizeof( rgchReal ) ) ? rgchReal : "none" );
}

int main( int argc, char **argv )
{
	if ( argc != 4 )
		return 2;
	void *hLibrary = dlopen( argv[1], RTLD_NOW );
	if ( !hLibrary )
	{
		fprintf( stderr, "%s\n", dlerror() );
		return 1;
	}

	if ( strcmp( argv[2], "counter" ) == 0 )
		PrintCounter( hLibrary, argv[3] );
	else
		PrintRealPath( hLibrary, argv[3] );
	return dlclose( hLibrary );
}
