#pragma once

// The CRC-32 of ZIP and gzip (reflected polynomial 0xEDB88320).

#include "core0/platform.h"

typedef uint32 CRC32_t;

// For data that comes in pieces: Init, ProcessBuffer for each piece, Final. A length below 1 adds nothing.
void CRC32_Init( CRC32_t *pulCRC );
void CRC32_ProcessBuffer( CRC32_t *pulCRC, const void *pvData, int cubData );
void CRC32_Final( CRC32_t *pulCRC );

CRC32_t CRC32_ProcessSingleBuffer( const void *pvData, int cubData );

// The remainder of one byte, for whoever steps a value by hand. Only the slot's low 8 bits count.
CRC32_t CRC32_GetTableEntry( uint32 iSlot );
