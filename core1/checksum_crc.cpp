#include "core1/checksum_crc.h"

#include <zlib.h>

void CRC32_Init( CRC32_t *pulCRC )
{
	*pulCRC = 0xFFFFFFFF;
}

void CRC32_ProcessBuffer( CRC32_t *pulCRC, const void *pvData, int cubData )
{
	// Our value stays inverted until CRC32_Final, but zlib expects and returns final values.
	if ( cubData > 0 )
		*pulCRC = ~crc32( ~*pulCRC, static_cast< const Bytef * >( pvData ), cubData );
}

void CRC32_Final( CRC32_t *pulCRC )
{
	*pulCRC = ~*pulCRC;
}

CRC32_t CRC32_ProcessSingleBuffer( const void *pvData, int cubData )
{
	CRC32_t ulCRC;
	CRC32_Init( &ulCRC );
	CRC32_ProcessBuffer( &ulCRC, pvData, cubData );
	CRC32_Final( &ulCRC );
	return ulCRC;
}

CRC32_t CRC32_GetTableEntry( uint32 iSlot )
{
	return get_crc_table()[iSlot & 0xFF];
}
