#pragma once

// SHA-1 (FIPS 180), which identifies files and chunks.

#include "core0/platform.h"

#include <openssl/sha.h>
#include <string.h>

inline constexpr int k_cubSHA1Hash = 20;

// A SHA-1 digest, which can be compared and ordered. It is all zeros until it is set.
class CSHA
{
public:
	CSHA() = default;
	explicit CSHA( const uint8 rgubDigest[k_cubSHA1Hash] ) { memcpy( m_rgubDigest, rgubDigest, k_cubSHA1Hash ); }

	bool operator==( const CSHA &other ) const = default;
	bool operator<( const CSHA &other ) const { return memcmp( m_rgubDigest, other.m_rgubDigest, k_cubSHA1Hash ) < 0; }

	uint8 m_rgubDigest[k_cubSHA1Hash] = {};
};
static_assert( sizeof( CSHA ) == k_cubSHA1Hash );

// Computes the hash of data in several pieces. Call Update or HashFile any number of times, then Final, then GetHash. Call Reset
// before hashing something else.
class CSHA1
{
public:
	enum EReportType : uint8
	{
		k_EReportHex = 0,      // "A9 99 3E ...", 59 characters
		k_EReportDecimal = 1,  // "169 153 62 ...", at most 79
	};

	CSHA1() { Reset(); }
	virtual ~CSHA1() = default;

	void Reset();
	void Update( const uint8 *pubData, uint32 cubData );

	// Adds the contents of a file. Returns false if it cannot be opened or read to its end. What was read before the error has
	// then been added.
	bool HashFile( const char *pchPath );

	// Computes the digest, and overwrites the rest of the state with zeros.
	void Final();

	void GetHash( uint8 rgubDigest[k_cubSHA1Hash] ) const;

	// Appends the digest to the string in pchReport, which must have room for it.
	void ReportHash( char *pchReport, uint8 eReportType = k_EReportHex ) const;

private:
	SHA_CTX m_state;
	CSHA m_digest;
};
