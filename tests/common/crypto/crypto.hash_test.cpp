#include "common/crypto/crypto.h"
#include "tests/support/bytes.h"
#include "tests/support/files.h"
#include "tests/support/matchers.h"
#include "tests/support/process.h"
#include "tests/support/spewcapture.h"

using testing::HasSubstr;

namespace
{
constexpr Salt_t k_salt = { { 'S', 'A', 'L', 'T', 's', 'a', 'l', 't' } };

std::string OpenSSLPBKDF2( const std::string &strSecret, int cIterations )
{
	return OutputOf( "openssl kdf -binary -keylen 32 -kdfopt digest:SHA256 -kdfopt salt:SALTsalt -kdfopt hexpass:" +
		Hex( strSecret ) + " -kdfopt iter:" + std::to_string( cIterations ) + " PBKDF2" );
}

PasswordHash_t HashOf( const char *pchPassword, EPasswordHashAlgorithm eType )
{
	PasswordHash_t hash = {};
	EXPECT_TRUE( CCrypto::BGeneratePasswordHash( pchPassword, eType, k_salt, hash ) );
	return hash;
}
}  // namespace

TEST( CryptoHash, SHA1AndHMACsAgreeWithOpenSSL )
{
	const std::string strData = RandomBytes( 10000 );
	uint8 rgubSHA1[k_cubSHA1Hash];
	uint8 rgubSHA256[k_cubSHA256Hash];
	ASSERT_TRUE( CCrypto::GenerateSHA1Digest( Bytes( strData ), strData.size(), rgubSHA1 ) );
	EXPECT_EQ( AsString( rgubSHA1 ), OutputOf( "openssl sha1 -binary", strData ) );

	// Keys longer than 64 bytes are hashed first.
	for ( uint32 cubKey : { 1, 32, 64, 65, 131 } )
	{
		const std::string strKey = RandomBytes( cubKey, 2 );
		const std::string strHMAC = " -binary -mac HMAC -macopt hexkey:" + Hex( strKey );
		ASSERT_TRUE( CCrypto::GenerateHMAC( Bytes( strData ), strData.size(), Bytes( strKey ), cubKey, rgubSHA1 ) );
		ASSERT_TRUE( CCrypto::GenerateHMAC256( Bytes( strData ), strData.size(), Bytes( strKey ), cubKey, rgubSHA256 ) );
		EXPECT_EQ( AsString( rgubSHA1 ), OutputOf( "openssl sha1" + strHMAC, strData ) );
		EXPECT_EQ( AsString( rgubSHA256 ), OutputOf( "openssl sha256" + strHMAC, strData ) );
	}
}

TEST( CryptoHash, EmptyInputIsReportedButHashedAndANegativeLengthFails )
{
	CSpewCapture spew;
	uint8 rgubDigest[k_cubSHA1Hash];
	EXPECT_TRUE( CCrypto::GenerateSHA1Digest( Bytes( "" ), 0, rgubDigest ) );
	EXPECT_EQ( Hex( AsString( rgubDigest ) ), "da39a3ee5e6b4b0d3255bfef95601890afd80709" );
	EXPECT_THAT( spew.Take(), HasSubstr( "cubInput > 0" ) );
	EXPECT_FALSE( CCrypto::GenerateSHA1Digest( Bytes( "" ), -1, rgubDigest ) );
}

TEST( CryptoHash, EachPasswordHashIsWhatOpenSSLComputesAndValidates )
{
	const std::string strSalted = OutputOf( "openssl sha1 -binary", "SALTsesamesalt" );
	const std::string strPadding( 6, 1 );
	const std::pair< EPasswordHashAlgorithm, std::string > rgCases[] = {
		{ k_EHashSHA1, strSalted },
		{ k_EHashBigPassword, strPadding + strSalted + strPadding },
		{ k_EHashPBKDF2_1000, OpenSSLPBKDF2( "sesame", 1000 ) },
		{ k_EHashPBKDF2_5000, OpenSSLPBKDF2( "sesame", 5000 ) },
		{ k_EHashPBKDF2_10000, OpenSSLPBKDF2( "sesame", 10000 ) },
		{ k_EHashSHA1WrappedWithPBKDF2_10000, OpenSSLPBKDF2( strSalted, 10000 ) },
	};
	for ( const auto &[eType, strExpected] : rgCases )
	{
		SCOPED_TRACE( eType );
		PasswordHash_t hash = HashOf( "sesame", eType );
		EXPECT_EQ( AsString( hash.m_rgub, strExpected.size() ), strExpected );

		PasswordHash_t computed = {};
		EXPECT_TRUE( CCrypto::BValidatePasswordHash( "sesame", eType, hash, k_salt, &computed ) );
		EXPECT_EQ( AsString( computed.m_rgub ), AsString( hash.m_rgub ) );

		// Only the plain SHA-1 ends before the last byte.
		hash.m_rgub[31] ^= 1;
		EXPECT_EQ( CCrypto::BValidatePasswordHash( "sesame", eType, hash, k_salt ), eType == k_EHashSHA1 );

		// A wrong password stays wrong when its hash is asked for in place of the expected one.
		EXPECT_FALSE( CCrypto::BValidatePasswordHash( "Sesame", eType, computed, k_salt, &computed ) );
	}
}

TEST( CryptoHash, WrapsStoredHashesWithoutThePassword )
{
	for ( EPasswordHashAlgorithm eStored : { k_EHashSHA1, k_EHashBigPassword } )
	{
		PasswordHash_t hash = HashOf( "sesame", eStored );
		EPasswordHashAlgorithm eType = k_EHashPBKDF2_10000;
		ASSERT_TRUE( CCrypto::BWrapSHA1PasswordHash( hash, eStored, k_salt, hash, eType ) );
		EXPECT_EQ( eType, k_EHashSHA1WrappedWithPBKDF2_10000 );
		EXPECT_TRUE( CCrypto::BValidatePasswordHash( "sesame", eType, hash, k_salt ) );
	}
}

TEST( CryptoHash, RefusesUnknownTypesAndNoIterations )
{
	CSpewCapture spew;
	PasswordHash_t hash = {};
	EXPECT_FALSE( CCrypto::BValidatePasswordHash( "sesame", EPasswordHashAlgorithm( 6 ), hash, k_salt ) );
	EXPECT_FALSE( CCrypto::BValidatePasswordHash( "sesame", EPasswordHashAlgorithm( -1 ), hash, k_salt ) );
	EXPECT_FALSE( CCrypto::BGeneratePBKDF2Hash( "sesame", k_salt, 0, hash ) );
	EXPECT_EQ( spew.Take(), "" );

	EXPECT_FALSE( CCrypto::BGeneratePasswordHash( "sesame", EPasswordHashAlgorithm( 6 ), k_salt, hash ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "Invalid password hash type 6 passed to BGeneratePasswordHash" ) );

	EPasswordHashAlgorithm eType = k_EHashPBKDF2_10000;
	EXPECT_FALSE( CCrypto::BWrapSHA1PasswordHash( hash, k_EHashPBKDF2_1000, k_salt, hash, eType ) );
	eType = k_EHashPBKDF2_5000;
	EXPECT_FALSE( CCrypto::BWrapSHA1PasswordHash( hash, k_EHashSHA1, k_salt, hash, eType ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "hashTypeOut == k_EHashPBKDF2_10000" ) );
}
