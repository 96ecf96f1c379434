#include "common/crtalloc.h"

#include "core0/dbg.h"
#include "core0/memalloc.h"

#include <string.h>

static constexpr const char *k_pchUnattributed = "PS3 Unattributed";

void *CrtAllocUnattributed( size_t cub, bool )
{
	return g_pMemAllocTavok->Alloc( cub, k_pchUnattributed, 0 );
}

void *CrtReallocUnattributed( void *pv, size_t cub )
{
	return g_pMemAllocTavok->Realloc( pv, cub, k_pchUnattributed, 0 );
}

void *CrtAlloc( size_t cub, int, const char *pchFile, int nLine )
{
	return g_pMemAllocTavok->Alloc( cub, pchFile, nLine );
}

void *CrtAlloc( size_t cub, int, int nBlockType, const char *pchFile, int nLine )
{
	return CrtAlloc( cub, nBlockType, pchFile, nLine );
}

void *CrtRealloc( void *pv, size_t cub, int, const char *pchFile, int nLine )
{
	return g_pMemAllocTavok->Realloc( pv, cub, pchFile, nLine );
}

void CrtFree( void *pv, int )
{
	g_pMemAllocTavok->Free( pv );
}

void *CrtAllocZeroed( size_t cElements, size_t cubElement, int nBlockType, const char *pchFile, int nLine )
{
	size_t cub;
	if ( __builtin_mul_overflow( cElements, cubElement, &cub ) )
		return NULL;
	return memset( CrtAlloc( cub, nBlockType, pchFile, nLine ), 0, cub );
}

int CrtUnsupportedEntry()
{
	Assert( 0 );
	return 0;
}

int CrtIgnoredEntry()
{
	return 0;
}
