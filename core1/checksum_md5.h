#pragma once

// MD5 (RFC 1321), for names of cache entries. Do not use it for security: anyone can make two files with the same MD5.

#include "core0/platform.h"

#include <openssl/md5.h>

inline constexpr int k_cubMD5Digest = 16;

struct MD5Context_t
{
	MD5_CTX m_state;
};

void MD5Init( MD5Context_t *pContext );
void MD5Update( MD5Context_t *pContext, const uint8 *pubData, uint32 cubData );

// Also overwrites the context with zeros.
void MD5Final( uint8 rgubDigest[k_cubMD5Digest], MD5Context_t *pContext );

// Returns lower-case hexadecimal digits, cut to 63 characters. The string is valid until this thread's next call.
char *MD5DigestToHex( const uint8 *pubDigest, int hashlen );

// Returns a number that looks random, but is always the same for the same seed.
uint32 MD5PseudoRandom( uint32 nSeed );
