#pragma once

// MD5 (RFC 1321), for naming cached things. It proves nothing against an attacker.

#include "core0/platform.h"

#include <openssl/md5.h>

inline constexpr int k_cubMD5Digest = 16;

struct MD5Context_t
{
	MD5_CTX m_state;
};

void MD5Init( MD5Context_t *pContext );
void MD5Update( MD5Context_t *pContext, const uint8 *pubData, uint32 cubData );

// Leaves the context all zero.
void MD5Final( uint8 rgubDigest[k_cubMD5Digest], MD5Context_t *pContext );

// Lower-case digits, as many as fit into 64 bytes. The text lives until the thread's next call.
char *MD5DigestToHex( const uint8 *pubDigest, int hashlen );

// A well-mixed number that depends on the seed alone.
uint32 MD5PseudoRandom( uint32 nSeed );
