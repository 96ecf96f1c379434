#pragma once

// The CRC-32 of ZIP and gzip (reflected polynomial 0xEDB88320).

#include "core0/platform.h"

typedef uint32 CRC32_t;

// For data in several pieces, call Init, then ProcessBuffer for each piece, then Final. A length below 1 adds nothing.
void CRC32_Init( CRC32_t *pulCRC );
void CRC32_ProcessBuffer( CRC32_t *pulCRC, const void *pvData, int cubData );
void CRC32_Final( CRC32_t *pulCRC );

CRC32_t CRC32_ProcessSingleBuffer( const void *pvData, int cubData );

// Returns an entry of the CRC table, for code that updates a value byte by byte. Only the lower 8 bits of iSlot are used.
CRC32_t CRC32_GetTableEntry( uint32 iSlot );
