/*
 * Checks the RSA operations of CCrypto against the openssl command and against inputs that they
 * must refuse. The fixture makes a new key pair for each test and writes both halves as DER files
 * into a temporary directory, so that both sides work with the same keys. Data mostly goes through
 * Apply, which gives an operation a buffer of a chosen capacity and returns its output, or nothing
 * on failure. Where it can, a test lets one side consume what the other produced; short buffers,
 * altered signatures and cut keys follow.
 */
#include "common/crypto/crypto.h"
#include "tests/common/crypto/crypto_output.h"
#include "tests/support/files.h"
#include "tests/support/matchers.h"
#include "tests/support/process.h"
#include "tests/support/spewcapture.h"

using testing::HasSubstr;

namespace
{
// With keys of 1024 bits a block, and so a signature too, takes 1024 / 8 = 128 bytes.
constexpr uint32 k_cubBlock = 128;
// OAEP with SHA-1 spends 2 * 20 + 2 = 42 bytes of a block, which leaves 128 - 42 = 86 for
// plaintext.
constexpr uint32 k_cubMaxPerBlock = 86;

struct KeyPair_t
{
	std::string m_strPublic;
	std::string m_strPrivate;
};

// Two outputs need two guarded buffers, so one OutputWithCapacity call runs inside the other. The
// inner result is kept in privateKey, and its success is handed on as the success of the outer
// call.
std::optional< KeyPair_t > GenerateKeys( uint32 cubPublicRoom = 160, uint32 cubPrivateRoom = 700 )
{
	Output_t privateKey;
	const Output_t publicKey = OutputWithCapacity( cubPublicRoom, [&]( uint8 *pubPublic, uint32 *pcubPublic ) {
		privateKey = OutputWithCapacity( cubPrivateRoom, [&]( uint8 *pubPrivate, uint32 *pcubPrivate ) {
			return CCrypto::RSAGenerateKeys( pubPublic, pcubPublic, pubPrivate, pcubPrivate );
		} );
		return privateKey.has_value();
	} );
	if ( !publicKey )
		return std::nullopt;
	// publicKey has a value only if privateKey has one, so both may be dereferenced here.
	return KeyPair_t{ *publicKey, *privateKey };
}

bool BVerify( std::string_view data, std::string_view signature, std::string_view key )
{
	return CCrypto::RSAVerifySignature(
		Bytes( data ), data.size(), Bytes( signature ), signature.size(), Bytes( key ), key.size() );
}

// A key pair of ours, which the openssl command has too.
class CryptoRSA : public testing::Test
{
protected:
	CryptoRSA()
	{
		WriteWholeFile( m_dir.Path( "public" ), m_keys.m_strPublic );
		WriteWholeFile( m_dir.Path( "private" ), m_keys.m_strPrivate );
	}

	// Changes into the temporary directory first, so that the arguments can name the key files
	// simply as public and private.
	std::string OpenSSL( const std::string &strArguments, std::string_view input = {} ) const
	{
		return OutputOf( "cd " + m_dir.Path() + " && openssl " + strArguments, input );
	}

	Output_t Encrypt( std::string_view plaintext, uint32 cubCapacity = 1000 ) const
	{
		return Apply( CCrypto::RSAEncrypt, plaintext, m_keys.m_strPublic, cubCapacity );
	}

	Output_t Decrypt( std::string_view encrypted, uint32 cubCapacity = 1000 ) const
	{
		return Apply( CCrypto::RSADecrypt, encrypted, m_keys.m_strPrivate, cubCapacity );
	}

	// value() throws if no keys could be made, so a test body does not run without them. Being a
	// member, the pair is ready before the constructor writes it to the files.
	const KeyPair_t m_keys = GenerateKeys().value();
	CTempDir m_dir;
};
}  // namespace

TEST_F( CryptoRSA, OpenSSLAcceptsOurKeys )
{
	EXPECT_EQ( m_keys.m_strPublic.size(), 160u );
	EXPECT_THAT( OpenSSL( "pkey -inform DER -in private -check -text -noout" ),
		AllOf( HasSubstr( "Key is valid" ), HasSubstr( "1024 bit" ), HasSubstr( "publicExponent: 17 " ) ) );
	// The public half that openssl derives from our private key must equal ours byte for byte,
	// which ties the two halves together and fixes the encoding.
	EXPECT_EQ( OpenSSL( "pkey -inform DER -in private -pubout -outform DER" ), m_keys.m_strPublic );

	// Either buffer alone can make the call fail: first the public one is a byte short, then the
	// private one is too small.
	EXPECT_FALSE( GenerateKeys( 159, 700 ) );
	EXPECT_FALSE( GenerateKeys( 160, 600 ) );
}

TEST_F( CryptoRSA, EncryptionPassesBothWaysBetweenUsAndOpenSSL )
{
	const std::string strOAEP = "pkeyutl -keyform DER -pkeyopt rsa_padding_mode:oaep ";
	// 86 bytes fill one block exactly, and 87 spill a single byte into a second block.
	for ( uint32 cub : { 32, 86, 87 } )
	{
		const std::string strPlaintext = RandomBytes( cub );
		const uint32 cBlocks = cub <= k_cubMaxPerBlock ? 1 : 2;
		const std::string strOurs = Encrypt( strPlaintext, cBlocks * k_cubBlock ).value();
		ASSERT_EQ( strOurs.size(), cBlocks * k_cubBlock );

		std::string strTheirs;
		// The command handles one block per run, so the text is cut as RSAEncrypt cuts it. For 87
		// bytes the second round takes the 1 byte at offset 86 and the 128 encrypted bytes at
		// offset 128.
		for ( uint32 i = 0; i < cBlocks; i++ )
		{
			const std::string strPiece = strPlaintext.substr( i * k_cubMaxPerBlock, k_cubMaxPerBlock );
			EXPECT_EQ( OpenSSL( strOAEP + "-decrypt -inkey private", strOurs.substr( i * k_cubBlock, k_cubBlock ) ), strPiece );
			strTheirs += OpenSSL( strOAEP + "-encrypt -pubin -inkey public", strPiece );
		}
		// Room for decryption is counted in whole blocks: two blocks get 172 bytes here, although
		// 87 come out.
		EXPECT_EQ( Decrypt( strTheirs, cBlocks * k_cubMaxPerBlock ), strPlaintext );
	}
}

TEST_F( CryptoRSA, SignsAsOpenSSLDoesAndVerifiesNothingElse )
{
	const std::string strData = RandomBytes( 1000 );
	const std::string strSignature = OpenSSL( "sha1 -keyform DER -sign private", strData );
	// This kind of signature has no random part, so both sides must produce the same bytes.
	EXPECT_EQ( Apply( CCrypto::RSASign, strData, m_keys.m_strPrivate, k_cubBlock ), strSignature );
	EXPECT_FALSE( Apply( CCrypto::RSASign, strData, m_keys.m_strPrivate, k_cubBlock - 1 ) );
	EXPECT_TRUE( BVerify( strData, strSignature, m_keys.m_strPublic ) );

	std::string strChanged = strSignature;
	strChanged[77] ^= 1;
	EXPECT_FALSE( BVerify( strData, strChanged, m_keys.m_strPublic ) );
	// A zero in front leaves the number unchanged but makes 129 bytes, so the length itself has to
	// be checked.
	EXPECT_FALSE( BVerify( strData, '\0' + strSignature, m_keys.m_strPublic ) );
	EXPECT_FALSE( BVerify( strData, "", m_keys.m_strPublic ) );
	EXPECT_FALSE( BVerify( strData + 'x', strSignature, m_keys.m_strPublic ) );
	EXPECT_FALSE( BVerify( strData, strSignature, GenerateKeys()->m_strPublic ) );
}

// RSA calculates modulo the modulus n, so a signature s and the sum s + n give the same result
// under the public key. Unless values of n and above are refused, one message has two accepted
// signatures.
TEST_F( CryptoRSA, RefusesASignatureWithTheModulusAdded )
{
	// DER headers and the zero byte before the modulus take 29 bytes, and the exponent 17 takes 3
	// at the end: 29 + 128 + 3 = 160, the size of the whole key.
	constexpr size_t k_iModulusInPublicKey = 29;
	const std::string strModulus = m_keys.m_strPublic.substr( k_iModulusInPublicKey, k_cubBlock );

	// Tries messages until the sum still fits into a signature.
	for ( int nMessage = 0;; nMessage++ )
	{
		const std::string strData = std::to_string( nMessage );
		std::string strSum = Apply( CCrypto::RSASign, strData, m_keys.m_strPrivate, k_cubBlock ).value();
		uint32 unCarry = 0;
		// Adds two big-endian numbers from the last byte to the first. For 0xF0 + 0x20 = 0x110 the
		// byte 0x10 is stored and the shift carries 1 into the next round.
		for ( int i = k_cubBlock - 1; i >= 0; i--, unCarry >>= 8 )
		{
			unCarry += uint8( strSum[i] ) + uint8( strModulus[i] );
			strSum[i] = char( unCarry );
		}
		// A carry left over means that the sum needs 129 bytes. Dropping it would give a different
		// number and test nothing, so another message is tried.
		if ( unCarry == 0 )
		{
			EXPECT_FALSE( BVerify( strData, strSum, m_keys.m_strPublic ) );
			return;
		}
	}
}

TEST_F( CryptoRSA, WorksWithALongerKeyOfOpenSSL )
{
	const std::string strPEM = OpenSSL( "genpkey -quiet -algorithm RSA -pkeyopt rsa_keygen_bits:2048" );
	const std::string strPrivate = OpenSSL( "pkcs8 -topk8 -nocrypt -outform DER", strPEM );
	const std::string strPublic = OpenSSL( "pkey -pubout -outform DER", strPEM );

	// A block of 2048 bits has 256 bytes and takes 256 - 42 = 214 of plaintext, so 215 need two
	// blocks, 512 bytes.
	const std::string strPlaintext = RandomBytes( 215 );
	const std::string strEncrypted = Apply( CCrypto::RSAEncrypt, strPlaintext, strPublic, 1000 ).value();
	EXPECT_EQ( strEncrypted.size(), 512u );
	EXPECT_EQ( Apply( CCrypto::RSADecrypt, strEncrypted, strPrivate, 1000 ), strPlaintext );
	EXPECT_TRUE( BVerify( "data", Apply( CCrypto::RSASign, "data", strPrivate, 256 ).value(), strPublic ) );
}

TEST_F( CryptoRSA, BarePublicOperationKeepsThePaddingAndDropsLeadingZeros )
{
	const std::string strSigned = OpenSSL( "pkeyutl -sign -keyform DER -inkey private", "ticket" );
	// The padded block is 0, 1, 119 bytes of 0xFF, 0 and the 6 bytes of text, 128 in all. Without
	// its leading zero 127 remain, so a capacity of 127 is enough and 126 is not.
	const std::string strPadded = '\x01' + std::string( 119, '\xFF' ) + '\0' + "ticket";
	EXPECT_EQ( Apply( CCrypto::RSADecryptWithPublicKey, strSigned, m_keys.m_strPublic, 127 ), strPadded );
	EXPECT_FALSE( Apply( CCrypto::RSADecryptWithPublicKey, strSigned, m_keys.m_strPublic, 126 ) );
	// The input is the number 1, and any power of 1 is 1, so a single byte comes back.
	EXPECT_EQ( Apply( CCrypto::RSADecryptWithPublicKey, std::string( "\0\1", 2 ), m_keys.m_strPublic, 128 ), "\1" );
}

TEST_F( CryptoRSA, ReportsTooLittleRoomAndEmptyInput )
{
	CSpewCapture spew;
	EXPECT_FALSE( Encrypt( RandomBytes( 87 ), 255 ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "CCrypto::RSAEncrypt: insufficient output buffer for encryption, needed 256 got 255" ) );
	// One byte of plaintext still needs the room of a full block, 86 bytes.
	EXPECT_FALSE( Decrypt( Encrypt( "x" ).value(), 85 ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "CCrypto::RSADecrypt: insufficient output buffer for decryption, needed 86 got 85" ) );
	EXPECT_FALSE( Encrypt( "" ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "cubPlaintextData > 0" ) );
	EXPECT_FALSE( Decrypt( "" ) );
	EXPECT_THAT( spew.Take(), HasSubstr( "cubEncryptedData > 0" ) );
}

TEST_F( CryptoRSA, FailsQuietlyOnForeignBlocksAndBrokenKeys )
{
	const std::string strEncrypted = Encrypt( "secret" ).value();
	EXPECT_FALSE( Decrypt( strEncrypted.substr( 1 ) ) );
	EXPECT_FALSE( Decrypt( strEncrypted + 'x' ) );
	// The added block has the right length, but as a number it is larger than any modulus of 128
	// bytes that is not all ones.
	EXPECT_FALSE( Decrypt( strEncrypted + std::string( k_cubBlock, '\xFF' ) ) );
	EXPECT_FALSE( Apply( CCrypto::RSADecrypt, strEncrypted, GenerateKeys()->m_strPrivate, 1000 ) );

	// Tries each proper prefix of the public key. The private key is cut at three times that
	// length, at most 477 bytes, which is still incomplete because it does not fit into 600.
	for ( size_t cub = 1; cub < m_keys.m_strPublic.size(); cub++ )
	{
		EXPECT_FALSE( Apply( CCrypto::RSAEncrypt, "secret", m_keys.m_strPublic.substr( 0, cub ), 1000 ) );
		EXPECT_FALSE( BVerify( "data", strEncrypted, m_keys.m_strPublic.substr( 0, cub ) ) );
		EXPECT_FALSE( Apply( CCrypto::RSASign, "data", m_keys.m_strPrivate.substr( 0, 3 * cub ), 1000 ) );
	}

	// Well formed, but a modulus of one byte has no room for a message.
	using namespace std::string_literals;
	// The s suffix makes a std::string of the full length; a plain literal would end at its first
	// zero byte.
	const std::string strTinyKey =
		"\x30\x1A\x30\x0D\x06\x09\x2A\x86\x48\x86\xF7\x0D\x01\x01\x01\x05\x00\x03\x09\x00\x30\x06\x02\x01\x37\x02\x01\x03"s;
	// The bare operation accepts this key, so the refusal below comes from the lack of room for
	// padding and not from the form of the key.
	EXPECT_EQ( Apply( CCrypto::RSADecryptWithPublicKey, "\x04", strTinyKey, 1 ), "\x09" );
	EXPECT_FALSE( Apply( CCrypto::RSAEncrypt, "secret", strTinyKey, 1000 ) );
}
