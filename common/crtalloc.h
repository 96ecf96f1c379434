#pragma once

// Functions with the signatures of a C runtime's debug heap, for code that expects one. They use g_pMemAllocTavok. The
// block type is ignored.
// Nothing in the product calls this unit.

#include "core0/platform.h"

// For callers that do not pass their source file and line.
void *CrtAllocUnattributed( size_t cub, bool bCallNewHandler = false );
void *CrtReallocUnattributed( void *pv, size_t cub );

void *CrtAlloc( size_t cub, int nBlockType, const char *pchFile, int nLine );
void *CrtAlloc( size_t cub, int bCallNewHandler, int nBlockType, const char *pchFile, int nLine );
void *CrtRealloc( void *pv, size_t cub, int nBlockType, const char *pchFile, int nLine );
void CrtFree( void *pv, int nBlockType );

// Returns NULL if the total size overflows.
void *CrtAllocZeroed( size_t cElements, size_t cubElement, int nBlockType, const char *pchFile, int nLine );

// Stand in for the other functions of a debug heap. Both return 0; the first also asserts.
int CrtUnsupportedEntry();
int CrtIgnoredEntry();
