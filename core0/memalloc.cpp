#include "core0/memalloc.h"

#include "core0/dbg.h"

#include <stdlib.h>

static constinit CMemAlloc s_memAlloc;
CMemAlloc *const g_pMemAllocTavok = &s_memAlloc;

static void *OrEnd( void *pv, size_t cub )
{
	if ( !pv )
		Error( "Out of memory: %zu bytes\n", cub );
	return pv;
}

// The C library may answer NULL for no bytes, which is no failure.
void *CMemAlloc::TryAlloc( size_t cub )
{
	return malloc( cub ? cub : 1 );
}

void *CMemAlloc::TryRealloc( void *pv, size_t cub )
{
	return realloc( pv, cub ? cub : 1 );
}

void *CMemAlloc::Alloc( size_t cub )
{
	return OrEnd( TryAlloc( cub ), cub );
}

void *CMemAlloc::Realloc( void *pv, size_t cub )
{
	return OrEnd( TryRealloc( pv, cub ), cub );
}

void CMemAlloc::Free( void *pv )
{
	free( pv );
}

void *CMemAlloc::Alloc( size_t cub, const char *, int )
{
	return Alloc( cub );
}

void *CMemAlloc::Realloc( void *pv, size_t cub, const char *, int )
{
	return Realloc( pv, cub );
}

void CMemAlloc::Free( void *pv, const char *, int )
{
	Free( pv );
}
