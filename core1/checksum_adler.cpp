#include "core1/checksum_adler.h"

#include <zlib.h>

void Adler32Checksum( uint32 *punAdler, const uint8 *pubData, int cubData )
{
	*punAdler = cubData > 0 ? adler32( 0, pubData, cubData ) : 0;
}
