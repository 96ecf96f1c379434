/*
 * Computes the checksum with zlib, and updates it for one window step using full remainders.
 */
#include "core1/checksum_adler.h"

#include <zlib.h>

void Adler32Checksum( uint32 *punAdler, const uint8 *pubData, int cubData )
{
	*punAdler = cubData > 0 ? adler32( 0, pubData, cubData ) : 0;
}

uint32 Adler32RollWindowSlowly( uint32 unAdler, uint32 cubWindow, uint8 ubOutgoing, const uint8 *pubIncoming )
{
	// Without an incoming byte, cubWindow is already one shorter than the old window, whose length
	// says how often b contains ubOutgoing.
	const uint32 cubOldWindow = cubWindow % k_unAdlerModulus + ( pubIncoming ? 0 : 1 );
	const uint32 unRemoved = k_unAdlerModulus - cubOldWindow * ubOutgoing % k_unAdlerModulus;

	const uint32 a =
		( ( unAdler & 0xFFFF ) + k_unAdlerModulus - ubOutgoing + ( pubIncoming ? *pubIncoming : 0 ) ) % k_unAdlerModulus;
	const uint32 b = ( ( unAdler >> 16 ) + unRemoved + ( pubIncoming ? a : 0 ) ) % k_unAdlerModulus;
	return ( b << 16 ) | a;
}
