#pragma once

// The checksum of depot chunks: Adler-32, but with both sums starting at 0. The value is (b << 16) | a. Here a is the sum of the
// bytes, and b the sum of each byte times its distance from the end, both modulo 65521. So the checksum of a window that slides
// over a file can be updated with a few instructions for each byte.

#include "core0/platform.h"

inline constexpr uint32 k_unAdlerModulus = 65521;

// A length below 1 gives 0.
void Adler32Checksum( uint32 *punAdler, const uint8 *pubData, int cubData );

// The slow path of Adler32RollWindow, with divisions.
uint32 Adler32RollWindowSlowly( uint32 unAdler, uint32 cubWindow, uint8 ubOutgoing, const uint8 *pubIncoming )
	__attribute__( ( cold, pure ) );

// Updates the checksum when the window moves forward by one byte. pubOutgoing is the first byte of the old window, and cubWindow
// the length of the new one. At the end of the data, pubIncoming is NULL and the window becomes one byte shorter.
inline void Adler32RollWindow( uint32 *punAdler, uint32 cubWindow, const uint8 *pubOutgoing, const uint8 *pubIncoming )
{
	// 0x10000 modulo k_unAdlerModulus: the value of a carry out of 16 bits.
	constexpr uint32 k_unCarry = 0x10000 - k_unAdlerModulus;

	if ( pubIncoming ) [[likely]]
	{
		// The outgoing byte has been added to b once for each byte of the window. Adding the complement instead of subtracting
		// keeps b positive. The remainders do not depend on the old checksum, so the processor can compute them ahead.
		const uint32 unRemoved = ( k_unAdlerModulus - cubWindow % k_unAdlerModulus ) * *pubOutgoing % k_unAdlerModulus;
		const uint32 a = ( *punAdler & 0xFFFF ) + ( *pubIncoming - *pubOutgoing );
		const uint32 b = ( *punAdler >> 16 ) + unRemoved + a;

		// In nearly all steps, a is in range, and so is b after its carries (two at most) are added.
		if ( a < k_unAdlerModulus && ( b & 0xFFFF ) < k_unAdlerModulus - 2 * k_unCarry ) [[likely]]
		{
			*punAdler = ( b << 16 ) + a + k_unCarry * ( b & 0xFFFF0000 );
			return;
		}
	}
	*punAdler = Adler32RollWindowSlowly( *punAdler, cubWindow, *pubOutgoing, pubIncoming );
}
