#pragma once

// The checksum of depot chunks: Adler-32, but with both sums starting at 0. A value is (b << 16) | a, where
// a is the sum of the bytes and b the sum of each byte times its distance from the end. Nothing else is in
// them, so a window can slide over a file at a few instructions a byte.

#include "core0/platform.h"

inline constexpr uint32 k_unAdlerModulus = 65521;

// A length below 1 gives 0.
void Adler32Checksum( uint32 *punAdler, const uint8 *pubData, int cubData );

// Moves a window one byte on. pubOutgoing is its first byte before the move, cubWindow its length after it.
// Without an incoming byte, at the end of the data, the window shrinks by one.
inline void Adler32RollWindow( uint32 *punAdler, uint32 cubWindow, const uint8 *pubOutgoing, const uint8 *pubIncoming )
{
	// For values below twice the modulus.
	auto Reduce = []( uint32 un ) { return un >= k_unAdlerModulus ? un - k_unAdlerModulus : un; };

	// The outgoing byte counted once for each byte of the old window. Adding the complement keeps all
	// sums positive, and the division leaves the caller's loop, where the length stays the same.
	uint32 unWeight = k_unAdlerModulus - ( pubIncoming ? cubWindow : cubWindow + 1 ) % k_unAdlerModulus;

	uint32 a = ( *punAdler & 0xFFFF ) - *pubOutgoing + ( pubIncoming ? *pubIncoming : 0 );
	a = static_cast< int32 >( a ) < 0 ? a + k_unAdlerModulus : Reduce( a );

	// 65536 is 15 more than the modulus, so the upper half folds into the lower one.
	uint32 b = ( *punAdler >> 16 ) + unWeight * *pubOutgoing + ( pubIncoming ? a : 0 );
	b = Reduce( ( b & 0xFFFF ) + 15 * ( b >> 16 ) );

	*punAdler = ( b << 16 ) | a;
}
