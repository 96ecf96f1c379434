// Uses the deprecated functions of OpenSSL, because their successors allocate memory and look up a provider at each use.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "core1/checksum_md5.h"

#include "core0/dbg.h"
#include "core0/strtools.h"

void MD5Init( MD5Context_t *pContext )
{
	MD5_Init( &pContext->m_state );
}

void MD5Update( MD5Context_t *pContext, const uint8 *pubData, uint32 cubData )
{
	MD5_Update( &pContext->m_state, pubData, cubData );
}

void MD5Final( uint8 rgubDigest[k_cubMD5Digest], MD5Context_t *pContext )
{
	MD5_Final( rgubDigest, &pContext->m_state );
	explicit_bzero( pContext, sizeof( *pContext ) );
}

char *MD5DigestToHex( const uint8 *pubDigest, int hashlen )
{
	Assert( hashlen <= 32 );

	static thread_local char s_rgchHex[64];
	Q_binarytohex( pubDigest, hashlen, s_rgchHex, sizeof( s_rgchHex ) );
	return s_rgchHex;
}

uint32 MD5PseudoRandom( uint32 nSeed )
{
	constexpr int k_iResultInDigest = 6;

	MD5Context_t context;
	uint8 rgubDigest[k_cubMD5Digest];
	MD5Init( &context );
	MD5Update( &context, reinterpret_cast< const uint8 * >( &nSeed ), sizeof( nSeed ) );
	MD5Final( rgubDigest, &context );

	uint32 nResult;
	memcpy( &nResult, rgubDigest + k_iResultInDigest, sizeof( nResult ) );
	return nResult;
}
