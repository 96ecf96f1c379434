#pragma once

// Ids that are unique across all machines and processes without any agreement between them. From the top:
// 10 bits of box (machine) id, 4 of process id, 30 of the process's start time in seconds since 2005, and a
// running count of 20, which carries into the start time.

#include "public/tavoktypes.h"

// Once, before the first GenerateGID. Both belong to the main loop.
void InitGIDSystem( uint32 unBoxID );
GID_t GenerateGID();

// The four fields in hexadecimal, "000_0_00001234_00001", in one of the thread's temporary text buffers;
// "*" for k_GIDNil.
const char *RenderGID( const GID_t *pGID );

// k_GIDNil for NULL and for any text that does not hold four fields.
GID_t GIDFromString( const char *pchText );

inline bool GIDLess( const GID_t &gidA, const GID_t &gidB )
{
	return gidA < gidB;
}

uint32 GetGIDBoxID( const GID_t *pGID );
uint32 GetGIDProcessID( const GID_t *pGID );
uint32 GetGIDStartTime( const GID_t *pGID );
uint32 GetGIDSequentialCount( const GID_t *pGID );

// A value too wide for its field is reported, and its low bits are kept.
void SetGIDBoxID( GID_t *pGID, uint64 ulValue );
void SetGIDProcessID( GID_t *pGID, uint64 ulValue );
void SetGIDStartTime( GID_t *pGID, uint64 ulValue );
void SetGIDSequentialCount( GID_t *pGID, uint64 ulValue );
