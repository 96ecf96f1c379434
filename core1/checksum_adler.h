#pragma once

// The checksum of depot chunks: Adler-32, but with both sums starting at 0. A value is (b << 16) | a, where
// a is the sum of the bytes and b the sum of each byte times its distance from the end. Nothing else is in
// them, so a window can slide over a file at a few instructions a byte.

#include "core0/platform.h"

inline constexpr uint32 k_unAdlerModulus = 65521;

// A length below 1 gives 0.
void Adler32Checksum( uint32 *punAdler, const uint8 *pubData, int cubData );

// Adler32RollWindow by plain division, for the steps that it cannot take by its short cut.
uint32 Adler32RollWindowSlowly( uint32 unAdler, uint32 cubWindow, uint8 ubOutgoing, const uint8 *pubIncoming )
	__attribute__( ( cold, pure ) );

// Moves a window one byte on. pubOutgoing is its first byte before the move, cubWindow its length after it.
// Without an incoming byte, at the end of the data, the window shrinks by one.
inline void Adler32RollWindow( uint32 *punAdler, uint32 cubWindow, const uint8 *pubOutgoing, const uint8 *pubIncoming )
{
	// What a carry out of 16 bits is worth, modulo the modulus.
	constexpr uint32 k_unCarry = 0x10000 - k_unAdlerModulus;

	if ( pubIncoming ) [[likely]]
	{
		// The outgoing byte counted once for each byte of the window; adding the complement keeps b positive.
		// Neither remainder waits for the running value, and the compiler makes products of both.
		const uint32 unRemoved = ( k_unAdlerModulus - cubWindow % k_unAdlerModulus ) * *pubOutgoing % k_unAdlerModulus;
		const uint32 a = ( *punAdler & 0xFFFF ) + ( *pubIncoming - *pubOutgoing );
		const uint32 b = ( *punAdler >> 16 ) + unRemoved + a;

		// Nearly always a is in range, and so is b once its carries, two at most, are added back in.
		if ( a < k_unAdlerModulus && ( b & 0xFFFF ) < k_unAdlerModulus - 2 * k_unCarry ) [[likely]]
		{
			*punAdler = ( b << 16 ) + a + k_unCarry * ( b & 0xFFFF0000 );
			return;
		}
	}
	*punAdler = Adler32RollWindowSlowly( *punAdler, cubWindow, *pubOutgoing, pubIncoming );
}
