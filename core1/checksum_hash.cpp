/*
 * Hashes memory and text in two ways: MurmurHash3 to 32 bits, and a table-driven Pearson hash to
 * 16 bits. The Pearson functions are thin entries to two loops, one over bytes and one over 32-bit
 * words. The loops visit the bytes in different orders, so the same data may hash differently
 * through each.
 */
#include "core1/checksum_hash.h"

#include <algorithm>
#include <array>
#include <bit>
#include <functional>
#include <string.h>

static uint32 MurmurScramble( uint32 unBlock )
{
	return std::rotl( unBlock * 0xCC9E2D51, 15 ) * 0x1B873593;
}

uint32 MurmurHash3_32( const void *pvData, uint32 cubData, uint32 nSeed, bool bCaseless )
{
	// Clears bit 5 of each byte, so 'a' (0x61) becomes 'A' (0x41). This is not limited to letters:
	// '{' and '[' also become equal.
	const uint32 unMask = bCaseless ? 0xDFDFDFDF : 0xFFFFFFFF;
	const uint8 *pubData = static_cast< const uint8 * >( pvData );
	const uint32 cubBlocks = cubData & ~3u;

	uint32 h = nSeed;
	for ( uint32 i = 0; i < cubBlocks; i += 4 )
	{
		uint32 unBlock;
		// Copies the block because pvData need not be aligned.
		memcpy( &unBlock, pubData + i, sizeof( unBlock ) );
		h = std::rotl( h ^ MurmurScramble( unBlock & unMask ), 13 ) * 5 + 0xE6546B64;
	}

	// Collects the last one to three bytes with the first one lowest: "abc" gives 0x636261.
	// Without a tail this stays 0 and does not change h.
	uint32 unTail = 0;
	for ( uint32 i = cubData; i > cubBlocks; i-- )
		unTail = ( unTail << 8 ) | pubData[i - 1];

	return MurmurHash3Finalize( h ^ MurmurScramble( unTail & unMask ) ^ cubData );
}

// A permutation of the bytes: eight given ones, then the others in the order of their hashes.
static constexpr std::array< uint8, 256 > k_rgubPearson = [] {
	std::array< uint8, 256 > rgub = { 131, 184, 146, 42, 124, 142, 226, 76 };
	const auto itRest = rgub.begin() + 8;
	auto itNext = itRest;
	for ( int n = 0; n < 256; n++ )
	{
		// Searches only the eight given bytes. They are distinct, so the other 248 fill the array
		// exactly.
		if ( std::find( rgub.begin(), itRest, n ) == itRest )
			*itNext++ = n;
	}
	std::ranges::sort( itRest, rgub.end(), {}, MurmurHash3Finalize );
	return rgub;
}();

// Two 8-bit chains take the bytes in turn, and together make the 16 bits.
template < typename Fold = std::identity >
static uint32 PearsonHashBytes( const uint8 *pubData, int cubData, Fold fold = {} )
{
	uint8 rgubChains[2] = {};
	for ( int i = 0; i < cubData; i++ )
		rgubChains[i & 1] = k_rgubPearson[rgubChains[i & 1] ^ fold( pubData[i] )];
	return ( rgubChains[0] << 8 ) | rgubChains[1];
}

static uint32 PearsonHashWords( const uint32 *punKey, int cWords )
{
	auto Step = []( uint8 ubChain, uint8 ub ) { return k_rgubPearson[ubChain ^ ub]; };

	// The first word is used here and again in the loop, so cWords must be at least 1. For the
	// single word 0x11223344, ubHigh takes 0x44, 0x11, 0x33, and ubLow takes 0x33, 0x22, 0x44.
	uint8 ubHigh = Step( 0, punKey[0] );
	uint8 ubLow = Step( 0, punKey[0] >> 8 );
	for ( int i = 0; i < cWords; i++ )
	{
		ubHigh = Step( Step( ubHigh, punKey[i] >> 24 ), punKey[i] >> 8 );
		ubLow = Step( Step( ubLow, punKey[i] >> 16 ), punKey[i] );
	}
	return ( ubHigh << 8 ) | ubLow;
}

uint32 PearsonHashBlock( const uint8 *pubData, int cubData )
{
	return PearsonHashBytes( pubData, cubData );
}

uint32 PearsonHashString( const char *pchText )
{
	return PearsonHashBytes( reinterpret_cast< const uint8 * >( pchText ), strlen( pchText ) );
}

uint32 PearsonHashStringCaseless( const char *pchText )
{
	// Changes only the letters a to z, so unlike the mask in MurmurHash3_32 it keeps '{' and '['
	// apart.
	auto ToUpper = []( uint8 ub ) { return ub >= 'a' && ub <= 'z' ? ub - ( 'a' - 'A' ) : ub; };
	return PearsonHashBytes( reinterpret_cast< const uint8 * >( pchText ), strlen( pchText ), ToUpper );
}

uint32 PearsonHashWord( const uint32 *punKey )
{
	return PearsonHashWords( punKey, 1 );
}

uint32 PearsonHash8Bytes( const uint32 rgunKey[2] )
{
	return PearsonHashWords( rgunKey, 2 );
}

uint32 PearsonHash16Bytes( const uint32 rgunKey[4] )
{
	return PearsonHashWords( rgunKey, 4 );
}
