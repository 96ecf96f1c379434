#pragma once

// Quick hashes for tables in memory.

#include "core0/platform.h"

// The seed that the hash maps use.
inline constexpr uint32 k_nMurmurHashMapSeed = 1047;

// MurmurHash3, x86_32. Caseless, it ignores bit 5 of every byte: ASCII letters hash alike in either case,
// and so do some pairs of other characters.
uint32 MurmurHash3_32( const void *pvData, uint32 cubData, uint32 nSeed, bool bCaseless = false );

// Its last step, which is by itself the hash of a 32-bit key.
constexpr uint32 MurmurHash3Finalize( uint32 h )
{
	h = ( h ^ ( h >> 16 ) ) * 0x85EBCA6B;
	h = ( h ^ ( h >> 13 ) ) * 0xC2B2AE35;
	return h ^ ( h >> 16 );
}

// Pearson hashes, from 0 to 65535. No bytes give 0.
uint32 PearsonHashBlock( const uint8 *pubData, int cubData );
uint32 PearsonHashString( const char *pchText );
uint32 PearsonHashStringCaseless( const char *pchText );

// The same for keys of one, two and four words; not equal to PearsonHashBlock of their bytes.
uint32 PearsonHashWord( const uint32 *punKey );
uint32 PearsonHash8Bytes( const uint32 rgunKey[2] );
uint32 PearsonHash16Bytes( const uint32 rgunKey[4] );
