/*
 * Times CRC-32, SHA-1, MD5 and a rolling Adler-32 over one block of random bytes, each beside
 * zlib, OpenSSL or a plain loop that does the same work. OverBlock makes the block and owns the
 * timing loop; every contestant is a function from the block to a uint32, passed as a template
 * argument. That result only has to depend on the work done, so the digests return just their
 * first byte.
 */
#include "bench/compare.h"
#include "core1/checksum_adler.h"
#include "core1/checksum_crc.h"
#include "core1/checksum_md5.h"
#include "core1/checksum_sha1.h"
#include "tests/support/bytes.h"
#include "tests/support/files.h"

#include <openssl/evp.h>
#include <zlib.h>

namespace
{
constexpr int k_cubBlock = 1 << 20;

// Not a constant to the chunk finder either.
volatile uint32 s_cubWindow = 4096;

// Times a function that sums up one block.
template < uint32 ( *pfnSum )( const uint8 *pubBlock ) >
void OverBlock( benchmark::State &state )
{
	const std::string strBlock = RandomBytes( k_cubBlock );
	for ( auto _ : state )
	{
		// Without these two, the compiler could drop the unused sum, or compute it once for all
		// iterations because the block never changes.
		benchmark::DoNotOptimize( pfnSum( Bytes( strBlock ) ) );
		benchmark::ClobberMemory();
	}
	state.SetBytesProcessed( state.iterations() * k_cubBlock );
}

uint32 OurCRC( const uint8 *pubBlock )
{
	return CRC32_ProcessSingleBuffer( pubBlock, k_cubBlock );
}

uint32 ZlibCRC( const uint8 *pubBlock )
{
	return crc32( 0, pubBlock, k_cubBlock );
}

uint32 OurSHA1( const uint8 *pubBlock )
{
	CSHA1 sha1;
	CSHA digest;
	sha1.Update( pubBlock, k_cubBlock );
	sha1.Final();
	sha1.GetHash( digest.m_rgubDigest );
	return digest.m_rgubDigest[0];
}

uint32 OurMD5( const uint8 *pubBlock )
{
	MD5Context_t context;
	uint8 rgubDigest[k_cubMD5Digest];
	MD5Init( &context );
	MD5Update( &context, pubBlock, k_cubBlock );
	MD5Final( rgubDigest, &context );
	return rgubDigest[0];
}

template < const EVP_MD *( *pfnAlgorithm )() >
uint32 OpenSSLDigest( const uint8 *pubBlock )
{
	uint8 rgubDigest[EVP_MAX_MD_SIZE];
	EVP_Digest( pubBlock, k_cubBlock, rgubDigest, NULL, pfnAlgorithm(), NULL );
	return rgubDigest[0];
}

// These two add up the value of every position, as a search looks at every one.
uint32 OurRollingAdler( const uint8 *pubBlock )
{
	// Read once, since each use of the volatile in the loop would cost a load.
	const uint32 cubWindow = s_cubWindow;
	uint32 unAdler;
	uint32 unSum = 0;
	Adler32Checksum( &unAdler, pubBlock, cubWindow );
	for ( const uint8 *pub = pubBlock; pub + cubWindow < pubBlock + k_cubBlock; pub++ )
	{
		Adler32RollWindow( &unAdler, cubWindow, pub, pub + cubWindow );
		unSum += unAdler;
	}
	return unSum;
}

uint32 PlainRollingAdler( const uint8 *pubBlock )
{
	constexpr int k_nModulus = k_unAdlerModulus;
	const uint32 cubWindow = s_cubWindow;
	int rgnWeighted[256];
	// A leaving byte has been counted in b once for each position of the window. The table
	// replaces that multiplication and division: for 255 and a window of 4096, 1044480 % 65521 =
	// 61665.
	for ( int n = 0; n < 256; n++ )
		rgnWeighted[n] = n * cubWindow % k_nModulus;

	// Starting from 0 instead of Adler's usual 1 leaves no constant to correct when the window
	// rolls.
	const uint32 unStart = adler32( 0, pubBlock, cubWindow );
	int a = unStart & 0xFFFF;
	int b = unStart >> 16;
	uint32 unSum = 0;
	for ( const uint8 *pub = pubBlock; pub + cubWindow < pubBlock + k_cubBlock; pub++ )
	{
		a += pub[cubWindow] - *pub;
		// One correction is enough: a leaves its range by at most 255 on either side, and b by
		// less than one modulus.
		a += a < 0 ? k_nModulus : a >= k_nModulus ? -k_nModulus : 0;
		b += a - rgnWeighted[*pub];
		b += b < 0 ? k_nModulus : 0;
		b -= b >= k_nModulus ? k_nModulus : 0;
		unSum += ( b << 16 ) | a;
	}
	return unSum;
}

uint32 ReadEveryByte( const uint8 *pubBlock )
{
	uint32 unSum = 0;
	for ( int i = 0; i < k_cubBlock; i++ )
		unSum += pubBlock[i];
	return unSum;
}
}  // namespace

BENCH_SHORT_AGAINST( "CRC-32, 1 MB", OverBlock< OurCRC >, "zlib", OverBlock< ZlibCRC >, 1.05 );
BENCH_SHORT_AGAINST( "CSHA1, 1 MB", OverBlock< OurSHA1 >, "OpenSSL", OverBlock< OpenSSLDigest< EVP_sha1 > >, 1.05 );
BENCH_SHORT_AGAINST( "MD5, 1 MB", OverBlock< OurMD5 >, "OpenSSL", OverBlock< OpenSSLDigest< EVP_md5 > >, 1.05 );
BENCH_SHORT_AGAINST(
	"rolling Adler, 1 MB", OverBlock< OurRollingAdler >, "loop without divisions", OverBlock< PlainRollingAdler >, 1.0 );
BENCH_SHORT_AGAINST(
	"rolling Adler against memory", OverBlock< OurRollingAdler >, "reading each byte", OverBlock< ReadEveryByte >, k_flNoAim );
