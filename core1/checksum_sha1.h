#pragma once

// SHA-1 (FIPS 180), by which files and chunks are known.

#include "core0/platform.h"

#include <openssl/sha.h>
#include <string.h>

inline constexpr int k_cubSHA1Hash = 20;

// A digest as a value: all zero until set, ordered byte by byte.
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

// Hashes data that comes in pieces: Update or HashFile any number of times, Final, then GetHash.
// It must be Reset before it hashes again.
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

	// Adds the file's content. False when it cannot be opened or read to its end; what was read
	// until then has been added.
	bool HashFile( const char *pchPath );

	// Works out the digest and wipes everything else.
	void Final();

	void GetHash( uint8 rgubDigest[k_cubSHA1Hash] ) const;

	// Appends the digest to the text in pchReport, which must have room for it.
	void ReportHash( char *pchReport, uint8 eReportType = k_EReportHex ) const;

private:
	SHA_CTX m_state;
	CSHA m_digest;
};
