#pragma once

// Global ids: 64-bit ids that are unique across all machines and processes, without coordination between them. From the
// highest bit: 10 bits box (machine) id, 4 bits process id, 30 bits start time of the process in seconds since 2005, and
// a 20-bit counter. When the counter overflows, it carries into the start time.

#include "public/tavoktypes.h"

// Call InitGIDSystem once, before the first GenerateGID. Both are for the main loop only.
void InitGIDSystem( uint32 unBoxID );
GID_t GenerateGID();

// Returns the four fields in hexadecimal, "000_0_00001234_00001", in a temporary text buffer (public/temptextbuffer.h).
// Returns "*" for k_GIDNil.
const char *RenderGID( const GID_t *pGID );

// The inverse of RenderGID. Returns k_GIDNil for NULL and for a text without four fields.
GID_t GIDFromString( const char *pchText );

inline bool GIDLess( const GID_t &gidA, const GID_t &gidB )
{
	return gidA < gidB;
}

uint32 GetGIDBoxID( const GID_t *pGID );
uint32 GetGIDProcessID( const GID_t *pGID );
uint32 GetGIDStartTime( const GID_t *pGID );
uint32 GetGIDSequentialCount( const GID_t *pGID );

// If a value is too large for its field, these assert and store its low bits.
void SetGIDBoxID( GID_t *pGID, uint64 ulValue );
void SetGIDProcessID( GID_t *pGID, uint64 ulValue );
void SetGIDStartTime( GID_t *pGID, uint64 ulValue );
void SetGIDSequentialCount( GID_t *pGID, uint64 ulValue );
