#include "common/crypto/crypto.internal.h"

#include <cryptopp/hmac.h>
#include <cryptopp/misc.h>
#include <cryptopp/pwdbased.h>
#include <cryptopp/sha.h>

namespace
{
// The width of each EPasswordHashAlgorithm's hash.
constexpr uint32 k_rgcubPasswordHash[] = { k_cubSHA1Hash, 32, 32, 32, 32, 32 };

// k_EHashBigPassword holds its SHA-1 in the middle.
constexpr uint32 k_cubBigPasswordPadding = ( k_rgcubPasswordHash[k_EHashBigPassword] - k_cubSHA1Hash ) / 2;
constexpr uint8 k_ubBigPasswordPadding = 0x01;
static_assert( k_rgcubPasswordHash[k_EHashBigPassword] % 2 == 0, "Invalid hash width for k_EHashBigPassword, needs to be even." );

constexpr uint32 k_cWrappingIterations = 10000;

template < typename Hash >
bool BGenerateHMAC( const uint8 *pubData, uint32 cubData, const uint8 *pubKey, uint32 cubKey, uint8 *pOutputDigest )
{
	AssertOrReturn( pubData, false );
	Assert( cubData > 0 );
	AssertOrReturn( pubKey, false );
	Assert( cubKey > 0 );
	AssertOrReturn( pOutputDigest, false );

	return BWithoutThrowing( [&] {
		CryptoPP::HMAC< Hash >( pubKey, cubKey ).CalculateDigest( pOutputDigest, pubData, cubData );
		return true;
	} );
}

// Calculates PBKDF2-HMAC-SHA256. pvSecret may point into hashOut, since it is read before the hash is written. Returns false
// for 0 iterations, because the library then runs one.
bool BStretch( const void *pvSecret, size_t cubSecret, const Salt_t &salt, uint32 cIterations, PasswordHash_t &hashOut )
{
	return BWithoutThrowing( [&] {
		const CryptoPP::PKCS5_PBKDF2_HMAC< CryptoPP::SHA256 > pbkdf2;
		const uint8 ubUnusedPurpose = 0;
		const size_t cIterationsRun = pbkdf2.DeriveKey( hashOut.m_rgub, sizeof( hashOut.m_rgub ), ubUnusedPurpose,
			static_cast< const uint8 * >( pvSecret ), cubSecret, salt.m_rgub, sizeof( salt.m_rgub ), cIterations );
		return cIterationsRun == cIterations;
	} );
}
}  // namespace

bool CCrypto::GenerateSHA1Digest( const uint8 *pubInput, int cubInput, uint8 pOutDigest[k_cubSHA1Hash] )
{
	ZPROF_SCOPE( "CCrypto::GenerateSHA1Digest", Encryption );
	Assert( pubInput );
	Assert( cubInput > 0 );
	AssertOrReturn( pOutDigest, false );
	if ( cubInput < 0 || ( !pubInput && cubInput ) )
		return false;

	CSHA1 sha1;
	sha1.Update( pubInput, cubInput );
	sha1.Final();
	sha1.GetHash( pOutDigest );
	return true;
}

bool CCrypto::GenerateHMAC(
	const uint8 *pubData, uint32 cubData, const uint8 *pubKey, uint32 cubKey, uint8 pOutputDigest[k_cubSHA1Hash] )
{
	ZPROF_SCOPE( "CCrypto::GenerateHMAC", Encryption );
	return BGenerateHMAC< CryptoPP::SHA1 >( pubData, cubData, pubKey, cubKey, pOutputDigest );
}

bool CCrypto::GenerateHMAC256(
	const uint8 *pubData, uint32 cubData, const uint8 *pubKey, uint32 cubKey, uint8 pOutputDigest[k_cubSHA256Hash] )
{
	ZPROF_SCOPE( "CCrypto::GenerateHMAC256", Encryption );
	return BGenerateHMAC< CryptoPP::SHA256 >( pubData, cubData, pubKey, cubKey, pOutputDigest );
}

bool CCrypto::GenerateSalt( Salt_t *pSalt )
{
	ZPROF_SCOPE( "CCrypto::GenerateSalt", Encryption );
	AssertOrReturn( pSalt, false );
	return GenerateRandomBlock( pSalt->m_rgub, sizeof( pSalt->m_rgub ) );
}

bool CCrypto::GenerateSaltedSHA1Digest( const char *pchInput, const Salt_t *pSalt, uint8 pOutDigest[k_cubSHA1Hash] )
{
	ZPROF_SCOPE( "CCrypto::GenerateSaltedSHA1Digest", Encryption );
	AssertOrReturn( pchInput, false );
	AssertOrReturn( pSalt, false );
	AssertOrReturn( pOutDigest, false );

	constexpr uint32 k_cubHalfSalt = sizeof( pSalt->m_rgub ) / 2;
	CSHA1 sha1;
	sha1.Update( pSalt->m_rgub, k_cubHalfSalt );
	sha1.Update( reinterpret_cast< const uint8 * >( pchInput ), strlen( pchInput ) );
	sha1.Update( pSalt->m_rgub + k_cubHalfSalt, k_cubHalfSalt );
	sha1.Final();
	sha1.GetHash( pOutDigest );
	return true;
}

bool CCrypto::BGeneratePasswordHash(
	const char *pchInput, EPasswordHashAlgorithm hashType, const Salt_t &salt, PasswordHash_t &hashOut )
{
	ZPROF_SCOPE( "CCrypto::BGeneratePasswordHash", Encryption );
	switch ( hashType )
	{
	case k_EHashSHA1:
		return GenerateSaltedSHA1Digest( pchInput, &salt, hashOut.m_rgub );
	case k_EHashBigPassword:
		memset( hashOut.m_rgub, k_ubBigPasswordPadding, sizeof( hashOut.m_rgub ) );
		return GenerateSaltedSHA1Digest( pchInput, &salt, hashOut.m_rgub + k_cubBigPasswordPadding );
	case k_EHashPBKDF2_1000:
		return BGeneratePBKDF2Hash( pchInput, salt, 1000, hashOut );
	case k_EHashPBKDF2_5000:
		return BGeneratePBKDF2Hash( pchInput, salt, 5000, hashOut );
	case k_EHashPBKDF2_10000:
		return BGeneratePBKDF2Hash( pchInput, salt, 10000, hashOut );
	case k_EHashSHA1WrappedWithPBKDF2_10000:
		return BGenerateWrappedSHA1PasswordHash( pchInput, salt, k_cWrappingIterations, hashOut );
	}

	AssertMsg( false, "Invalid password hash type %u passed to BGeneratePasswordHash\n", hashType );
	return false;
}

bool CCrypto::BValidatePasswordHash( const char *pchInput, EPasswordHashAlgorithm hashType, const PasswordHash_t &hashExpected,
	const Salt_t &salt, PasswordHash_t *pHashComputed )
{
	ZPROF_SCOPE( "CCrypto::BValidatePasswordHash", Encryption );
	if ( static_cast< size_t >( hashType ) >= std::size( k_rgcubPasswordHash ) )
		return false;

	const uint32 cDigest = k_rgcubPasswordHash[hashType];
	AssertOrReturn( cDigest != 0, false );

	// Compare before writing the output, since pHashComputed may point to hashExpected.
	PasswordHash_t hash;
	if ( !BGeneratePasswordHash( pchInput, hashType, salt, hash ) )
		return false;

	const bool bEqual = CryptoPP::VerifyBufsEqual( hash.m_rgub, hashExpected.m_rgub, cDigest );
	if ( pHashComputed )
		memcpy( pHashComputed->m_rgub, hash.m_rgub, cDigest );
	explicit_bzero( &hash, sizeof( hash ) );
	return bEqual;
}

bool CCrypto::BWrapSHA1PasswordHash( const PasswordHash_t &hashIn, EPasswordHashAlgorithm hashTypeIn, const Salt_t &salt,
	PasswordHash_t &hashOut, EPasswordHashAlgorithm &hashTypeOut )
{
	if ( hashTypeIn != k_EHashSHA1 && hashTypeIn != k_EHashBigPassword )
	{
		Assert( false );
		return false;
	}
	AssertOrReturn( hashTypeOut == k_EHashPBKDF2_10000, false );

	hashTypeOut = k_EHashSHA1WrappedWithPBKDF2_10000;
	const uint8 *pubSHA1 = hashIn.m_rgub + ( hashTypeIn == k_EHashBigPassword ? k_cubBigPasswordPadding : 0 );
	return BStretch( pubSHA1, k_cubSHA1Hash, salt, k_cWrappingIterations, hashOut );
}

bool CCrypto::BGeneratePBKDF2Hash( const char *pchInput, const Salt_t &salt, uint32 cIterations, PasswordHash_t &hashOut )
{
	AssertOrReturn( pchInput, false );
	return BStretch( pchInput, strlen( pchInput ), salt, cIterations, hashOut );
}

bool CCrypto::BGenerateWrappedSHA1PasswordHash(
	const char *pchInput, const Salt_t &salt, uint32 cIterations, PasswordHash_t &hashOut )
{
	return GenerateSaltedSHA1Digest( pchInput, &salt, hashOut.m_rgub ) &&
		BStretch( hashOut.m_rgub, k_cubSHA1Hash, salt, cIterations, hashOut );
}
