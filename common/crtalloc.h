#pragma once

// The process's allocator for code that asks in the manner of a C runtime's debug heap. That manner has a
// block type, which means nothing here.

#include "core0/platform.h"

// For callers that do not say where they stand.
void *CrtAllocUnattributed( size_t cub, bool bCallNewHandler = false );
void *CrtReallocUnattributed( void *pv, size_t cub );

void *CrtAlloc( size_t cub, int nBlockType, const char *pchFile, int nLine );
void *CrtAlloc( size_t cub, int bCallNewHandler, int nBlockType, const char *pchFile, int nLine );
void *CrtRealloc( void *pv, size_t cub, int nBlockType, const char *pchFile, int nLine );
void CrtFree( void *pv, int nBlockType );

// NULL when the product does not fit 32 bits.
void *CrtAllocZeroed( size_t cElements, size_t cubElement, int nBlockType, const char *pchFile, int nLine );

// What else a debug heap offers does not exist here. Both answer 0, the first after an assertion.
int CrtUnsupportedEntry();
int CrtIgnoredEntry();
