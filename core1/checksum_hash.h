#pragma once

// Fast hash functions for tables in memory.

#include "core0/platform.h"

// The seed that the hash maps use.
inline constexpr uint32 k_nMurmurHashMapSeed = 1047;

// MurmurHash3, x86_32. With bCaseless it ignores bit 5 of every byte, so that upper-case and lower-case ASCII letters have the
// same hash. Some pairs of other characters then have the same hash too.
uint32 MurmurHash3_32( const void *pvData, uint32 cubData, uint32 nSeed, bool bCaseless = false );

// The last step of MurmurHash3. On its own, it is a good hash for a 32-bit key.
constexpr uint32 MurmurHash3Finalize( uint32 h )
{
	h = ( h ^ ( h >> 16 ) ) * 0x85EBCA6B;
	h = ( h ^ ( h >> 13 ) ) * 0xC2B2AE35;
	return h ^ ( h >> 16 );
}

// Pearson hashes, from 0 to 65535. The hash of no bytes is 0.
uint32 PearsonHashBlock( const uint8 *pubData, int cubData );
uint32 PearsonHashString( const char *pchText );
uint32 PearsonHashStringCaseless( const char *pchText );

// Pearson hashes for keys of one, two and four words. They differ from PearsonHashBlock of the same bytes.
uint32 PearsonHashWord( const uint32 *punKey );
uint32 PearsonHash8Bytes( const uint32 rgunKey[2] );
uint32 PearsonHash16Bytes( const uint32 rgunKey[4] );
