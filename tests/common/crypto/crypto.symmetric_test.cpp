/*
 * Checks the AES operations of CCrypto against the openssl command. An envelope is the IV,
 * encrypted by itself as one ECB block, followed by the padded CBC text under the same key; the
 * password form takes its key from SHA-256 and appends an HMAC. Helpers build and open envelopes
 * on either side, with a shared key and IV unless a test passes others. With the IV fixed, results
 * are compared byte for byte; with a random one, the envelope is opened again instead. Later tests
 * turn to exact room, overlapping buffers, broken padding and changed bits.
 */
#include "common/crypto/crypto.h"
#include "tests/common/crypto/crypto_output.h"
#include "tests/support/files.h"
#include "tests/support/matchers.h"
#include "tests/support/process.h"
#include "tests/support/spewcapture.h"

#include <set>

using testing::HasSubstr;

namespace
{
const std::string k_strKey = RandomBytes( k_nSymmetricKeyLen, 101 );
const std::string k_strIV = RandomBytes( k_nSymmetricBlockSize, 102 );

// The IV is exactly one block, so the first command needs -nopad, or a second block would follow
// it. strOptions goes to the CBC command, where -nopad lets a test choose the padding bytes
// itself.
std::string OpenSSLEnvelope( const std::string &strPlaintext, const std::string &strKey, const std::string &strOptions = "" )
{
	return OutputOf( "openssl enc -aes-256-ecb -nopad -K " + Hex( strKey ), k_strIV ) +
		OutputOf( "openssl enc -aes-256-cbc -K " + Hex( strKey ) + " -iv " + Hex( k_strIV ) + " " + strOptions, strPlaintext );
}

std::string OpenWithOpenSSL( const std::string &strEnvelope )
{
	// The head has to be decrypted first, because the second command needs the IV that comes out.
	const std::string strIV = OutputOf( "openssl enc -d -aes-256-ecb -nopad -K " + Hex( k_strKey ), strEnvelope.substr( 0, 16 ) );
	return OutputOf( "openssl enc -d -aes-256-cbc -K " + Hex( k_strKey ) + " -iv " + Hex( strIV ), strEnvelope.substr( 16 ) );
}

// Uses the overload without an IV, so two calls with the same text give different envelopes.
Output_t Encrypt( std::string_view plaintext, uint32 cubCapacity )
{
	return Apply( CCrypto::SymmetricEncrypt, plaintext, k_strKey, cubCapacity );
}

Output_t EncryptWithIV( std::string_view plaintext, std::string_view iv = k_strIV )
{
	// Taking the capacity from GetSymmetricEncryptedSize also tests that the size it promises is
	// enough.
	return OutputWithCapacity( CCrypto::GetSymmetricEncryptedSize( plaintext.size() ), [&]( uint8 *pub, uint32 *pcub ) {
		return CCrypto::SymmetricEncrypt(
			Bytes( plaintext ), plaintext.size(), Bytes( iv ), iv.size(), pub, pcub, Bytes( k_strKey ), k_strKey.size() );
	} );
}

Output_t Decrypt( std::string_view envelope, uint32 cubCapacity = 1000 )
{
	return Apply( CCrypto::SymmetricDecrypt, envelope, k_strKey, cubCapacity );
}

Output_t DecryptWithIV( std::string_view body, std::string_view iv = k_strIV )
{
	// Padding makes the body longer than its plaintext, so its own length is room enough.
	return OutputWithCapacity( body.size(), [&]( uint8 *pub, uint32 *pcub ) {
		return CCrypto::SymmetricDecrypt(
			Bytes( body ), body.size(), Bytes( iv ), iv.size(), pub, pcub, Bytes( k_strKey ), k_strKey.size() );
	} );
}

Output_t EncryptWithPassword( std::string_view plaintext, const char *pchPassword, uint32 cubCapacity = 1000 )
{
	return OutputWithCapacity( cubCapacity, [&]( uint8 *pub, uint32 *pcub ) {
		return CCrypto::SymmetricEncryptWithPassword( Bytes( plaintext ), plaintext.size(), pub, pcub, pchPassword );
	} );
}

// The password remains a plain pointer so that a test can pass NULL.
Output_t DecryptWithPassword( std::string_view envelope, const char *pchPassword )
{
	return OutputWithCapacity( 1000, [&]( uint8 *pub, uint32 *pcub ) {
		return CCrypto::SymmetricDecryptWithPassword( Bytes( envelope ), envelope.size(), pub, pcub, pchPassword );
	} );
}
}  // namespace

TEST( CryptoSymmetric, EnvelopesPassBothWaysBetweenUsAndOpenSSL )
{
	// Lengths on both sides of a block boundary matter because padding adds 1 to 16 bytes. 15
	// bytes become 16 + 16 = 32 with the head, while 16 gain a whole block and become 16 + 32 =
	// 48.
	for ( uint32 cub : { 1, 15, 16, 17, 31, 32, 48, 100, 16383, 16384, 1048576 } )
	{
		SCOPED_TRACE( cub );
		const std::string strPlaintext = RandomBytes( cub, cub );
		const std::string strTheirs = OpenSSLEnvelope( strPlaintext, k_strKey );

		EXPECT_EQ( CCrypto::GetSymmetricEncryptedSize( cub ), strTheirs.size() );
		EXPECT_EQ( EncryptWithIV( strPlaintext ), strTheirs );
		EXPECT_EQ( OpenWithOpenSSL( Encrypt( strPlaintext, strTheirs.size() ).value() ), strPlaintext );
		EXPECT_EQ( Decrypt( strTheirs, strTheirs.size() ), strPlaintext );
		// The head is cut off because this overload receives the IV as an argument.
		EXPECT_EQ( DecryptWithIV( strTheirs.substr( 16 ) ), strPlaintext );
	}
}

TEST( CryptoSymmetric, ExactRoomIsEnoughAndOneByteLessFails )
{
	for ( uint32 cub : { 2, 16, 32, 45 } )
	{
		const std::string strPlaintext = RandomBytes( cub );
		const std::string strEnvelope = EncryptWithIV( strPlaintext ).value();
		// The padded body of 45 bytes has 48, yet room for the 45 must suffice, so the padding may
		// not be written behind the buffer.
		EXPECT_EQ( Decrypt( strEnvelope, cub ), strPlaintext );
		EXPECT_FALSE( Decrypt( strEnvelope, cub - 1 ) );
		EXPECT_FALSE( Encrypt( strPlaintext, strEnvelope.size() - 1 ) );
	}

	// A length whose envelope's size wraps around to 16.
	EXPECT_FALSE( OutputWithCapacity( 64, []( uint8 *pub, uint32 *pcub ) {
		// Padding lifts 0xFFFFFFF0 by 16, which wraps to 0 in 32 bits, and the head makes it 16.
		// That would seem to fit into 64 bytes, so the length must be refused before the two bytes
		// of "x" are overrun.
		return CCrypto::SymmetricEncrypt( Bytes( "x" ), 0xFFFFFFF0, pub, pcub, Bytes( k_strKey ), k_strKey.size() );
	} ) );
}

TEST( CryptoSymmetric, InputAndOutputMayOverlapAnyhowAndTheRestIsZeroed )
{
	constexpr int k_cubCapacity = 400;
	auto Overlapping = []( auto operation, const std::string &strInput, int nShift ) {
		// The input lies in the middle third, so an output of full capacity stays inside the
		// buffer for shifts from -400 to 400.
		uint8 rgubBuffer[3 * k_cubCapacity];
		// Filling with a character other than zero makes it visible whether the operation itself
		// zeroed the unused rest.
		memset( rgubBuffer, '?', sizeof( rgubBuffer ) );
		uint8 *pubInput = rgubBuffer + k_cubCapacity;
		memcpy( pubInput, strInput.data(), strInput.size() );
		uint32 cubOutput = k_cubCapacity;
		EXPECT_TRUE( operation( pubInput, strInput.size(), pubInput + nShift, &cubOutput ) );
		EXPECT_EQ(
			AsString( pubInput + nShift + cubOutput, k_cubCapacity - cubOutput ), std::string( k_cubCapacity - cubOutput, 0 ) );
		return AsString( pubInput + nShift, cubOutput );
	};
	auto Seal = []( const uint8 *pubIn, uint32 cubIn, uint8 *pubOut, uint32 *pcubOut ) {
		return CCrypto::SymmetricEncrypt( pubIn, cubIn, Bytes( k_strIV ), 16, pubOut, pcubOut, Bytes( k_strKey ), 32 );
	};
	auto Open = []( const uint8 *pubIn, uint32 cubIn, uint8 *pubOut, uint32 *pcubOut ) {
		return CCrypto::SymmetricDecrypt( pubIn, cubIn, pubOut, pcubOut, Bytes( k_strKey ), 32 );
	};

	for ( uint32 cub : { 5, 16, 37, 300 } )
	{
		const std::string strPlaintext = RandomBytes( cub );
		const std::string strEnvelope = EncryptWithIV( strPlaintext ).value();
		// At either end the two ranges do not touch, at 0 they coincide, and in between they
		// overlap from one side or the other. The longest envelope here has 16 + 304 = 320 bytes,
		// within the capacity of 400.
		for ( int nShift = -k_cubCapacity; nShift <= k_cubCapacity; nShift++ )
		{
			ASSERT_EQ( Overlapping( Seal, strPlaintext, nShift ), strEnvelope ) << cub << " bytes, shifted by " << nShift;
			ASSERT_EQ( Overlapping( Open, strEnvelope, nShift ), strPlaintext ) << cub << " bytes, shifted by " << nShift;
		}
	}
}

TEST( CryptoSymmetric, SealsALongTextInPlace )
{
	const std::string strPlaintext = RandomBytes( 100005 );
	// 100005 bytes are padded to 100016, and the head makes 100032, so 100100 is enough.
	const Output_t envelope = OutputWithCapacity( 100100, [&]( uint8 *pub, uint32 *pcub ) {
		strPlaintext.copy( reinterpret_cast< char * >( pub ), strPlaintext.size() );
		return CCrypto::SymmetricEncrypt( pub, strPlaintext.size(), Bytes( k_strIV ), 16, pub, pcub, Bytes( k_strKey ), 32 );
	} );
	// Comparing inside EXPECT_TRUE keeps a mismatch from printing both long texts.
	EXPECT_TRUE( envelope == OpenSSLEnvelope( strPlaintext, k_strKey ) );
}

TEST( CryptoSymmetric, EveryEnvelopeHasAnIVOfItsOwn )
{
	std::set< std::string > setHeads;
	for ( int i = 0; i < 10000; i++ )
	{
		// Drops the generators ten times along the way, the first time before any envelope, so
		// that newly made ones are also held to the rule of no repeats.
		if ( i % 1000 == 0 )
			CCrypto::FreeRandomGenerators();
		// The head is the IV encrypted as a single block under one key, so equal heads would mean
		// equal IVs. insert reports false for a head already in the set.
		ASSERT_TRUE( setHeads.insert( Encrypt( "same", 32 ).value().substr( 0, 16 ) ).second );
	}
}

TEST( CryptoSymmetric, RefusesBrokenLengthsAndPadding )
{
	const std::string strEnvelope = EncryptWithIV( RandomBytes( 20 ) ).value();
	// The envelope has 16 + 32 = 48 bytes. 1 and 15 do not even hold the head, 16 is a head
	// without a body, and 17 and 47 end inside a block.
	for ( size_t cub : { 1, 15, 16, 17, 47 } )
		EXPECT_FALSE( Decrypt( strEnvelope.substr( 0, cub ) ) ) << cub;

	// Valid padding ends in a number from 1 to 16 and repeats it that many times. These blocks
	// claim 0, claim 17, claim 3 with a 2 among them, and claim 16 with an x in the first place.
	const std::string rgstrLastBlocks[] = { std::string( 16, 0 ), std::string( 16, 17 ), "0123456789abc\x02\x03\x03",
		"x" + std::string( 15, 16 ) };
	// The block of 17s in front lets a claim of 17 find 17 matching bytes, so the value itself has
	// to be limited to 16.
	for ( const std::string &strLastBlock : rgstrLastBlocks )
		EXPECT_FALSE( Decrypt( OpenSSLEnvelope( std::string( 16, 17 ) + strLastBlock, k_strKey, "-nopad" ) ) )
			<< Hex( strLastBlock );
}

TEST( CryptoSymmetric, ReportsMisuse )
{
	CSpewCapture spew;
	// Empty text sets off an assertion but is still sealed, as a head and one full block of
	// padding.
	const Output_t empty = EncryptWithIV( "" );
	EXPECT_THAT( spew.Take(), HasSubstr( "Assertion Failed: cubPlaintextData" ) );
	EXPECT_EQ( empty, OpenSSLEnvelope( "", k_strKey ) );
	EXPECT_EQ( Decrypt( empty.value() ), "" );

	// Cutting off 16 bytes leaves half of the required key length.
	EXPECT_FALSE( Apply( CCrypto::SymmetricEncrypt, "text", k_strKey.substr( 16 ), 100 ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "k_nSymmetricKeyLen == cubKey" ) );
	EXPECT_FALSE( EncryptWithIV( "text", "short" ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "pIV != NULL && cubIV >= aesEncrypt.BlockSize()" ) );
	EXPECT_FALSE( DecryptWithIV( empty->substr( 16 ), "short" ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "cubIV" ) );
}

TEST( CryptoSymmetric, PasswordEnvelopeIsWhatOpenSSLMakes )
{
	const std::string strPlaintext = RandomBytes( 40 );
	const std::string strKey = OutputOf( "openssl sha256 -binary", "sesame" );
	std::string strTheirs = OpenSSLEnvelope( strPlaintext, strKey );
	// The HMAC covers the encrypted head as well as the text and uses the same key as the
	// encryption. The total is 16 + 48 + 20 = 84 bytes.
	strTheirs += OutputOf( "openssl sha1 -binary -mac HMAC -macopt hexkey:" + Hex( strKey ), strTheirs );

	const Output_t ours = OutputWithCapacity( strTheirs.size(), [&]( uint8 *pub, uint32 *pcub ) {
		return CCrypto::SymmetricEncryptWithPassword( Bytes( strPlaintext ), 40, Bytes( k_strIV ), 16, pub, pcub, "sesame" );
	} );
	EXPECT_EQ( ours, strTheirs );
	EXPECT_EQ( DecryptWithPassword( strTheirs, "sesame" ), strPlaintext );
	EXPECT_FALSE( EncryptWithPassword( strPlaintext, "sesame", strTheirs.size() - 1 ) );
}

TEST( CryptoSymmetric, PasswordEnvelopeNoticesAnyFlippedBitAndAWrongPassword )
{
	const std::string strEnvelope = EncryptWithPassword( "longer than a single block", "sesame" ).value();
	ASSERT_EQ( DecryptWithPassword( strEnvelope, "sesame" ), "longer than a single block" );

	// Goes through the 68 bytes of the envelope, head, text and HMAC alike. Bit 13, for example,
	// is bit 5 of byte 1.
	for ( size_t iBit = 0; iBit < 8 * strEnvelope.size(); iBit++ )
	{
		std::string strChanged = strEnvelope;
		strChanged[iBit / 8] ^= 1 << ( iBit % 8 );
		EXPECT_FALSE( DecryptWithPassword( strChanged, "sesame" ) ) << iBit;
	}

	EXPECT_FALSE( DecryptWithPassword( strEnvelope, "Sesame" ) );
	EXPECT_FALSE( DecryptWithPassword( strEnvelope, NULL ) );
	// 20 bytes are the length of the HMAC alone and leave nothing for an envelope.
	EXPECT_FALSE( DecryptWithPassword( strEnvelope.substr( 0, 20 ), "sesame" ) );
	EXPECT_FALSE( EncryptWithPassword( "text", "" ) );
	// Empty text is refused here, whereas encryption with a key seals it despite the assertion.
	EXPECT_FALSE( EncryptWithPassword( "", "sesame" ) );
}
