/*
 * Measures hashing, encryption, decryption and the making of random IVs in the crypto library,
 * against OpenSSL's EVP calls and getrandom. A message object holds the input, the envelope and
 * one output buffer, and Time runs one of its operations over and over. Failures are gathered in a
 * flag and reported after the loop, so that the timed part has nothing to report. The sizes of 1
 * MB and 100 bytes separate the cost per byte from the cost per call.
 */
#include "bench/compare.h"
#include "common/crypto/crypto.h"
#include "common/crypto/crypto.internal.h"
#include "tests/support/bytes.h"
#include "tests/support/files.h"

#include <openssl/evp.h>
#include <sys/random.h>
#include <vector>

namespace
{
constexpr uint32 k_cubChunk = 1 << 20;
constexpr uint32 k_cubPacket = 100;

// A plaintext, its envelope, and room for either.
struct Message_t
{
	// Encrypts once so that Decrypt has an envelope to open. The whole output buffer becomes the
	// envelope, so GetSymmetricEncryptedSize must give the exact size and not just an upper bound.
	explicit Message_t( uint32 cubPlaintext )
		: m_strPlaintext( RandomBytes( cubPlaintext ) ), m_vecOutput( CCrypto::GetSymmetricEncryptedSize( cubPlaintext ) )
	{
		Encrypt();
		m_vecEnvelope = m_vecOutput;
	}

	void Encrypt()
	{
		// Goes in as the room available and is passed by address, so it is set anew for each call.
		uint32 cubOutput = m_vecOutput.size();
		m_bFailed |= !CCrypto::SymmetricEncrypt(
			Bytes( m_strPlaintext ), m_strPlaintext.size(), m_vecOutput.data(), &cubOutput, m_rgubKey, sizeof( m_rgubKey ) );
	}

	void Decrypt()
	{
		uint32 cubOutput = m_vecOutput.size();
		m_bFailed |= !CCrypto::SymmetricDecrypt(
			m_vecEnvelope.data(), m_vecEnvelope.size(), m_vecOutput.data(), &cubOutput, m_rgubKey, sizeof( m_rgubKey ) );
	}

	void Hash()
	{
		m_bFailed |= !CCrypto::GenerateSHA1Digest( Bytes( m_strPlaintext ), m_strPlaintext.size(), m_vecOutput.data() );
	}

	// The yardsticks set their key for each message too, but keep their context and make no IV.
	void EncryptWithEVP() { RunEVP( true, Bytes( m_strPlaintext ), m_strPlaintext.size() ); }
	// Leaves out the envelope's first block, which is not part of the message body.
	void DecryptWithEVP()
	{
		RunEVP( false, &m_vecEnvelope[k_nSymmetricBlockSize], m_vecEnvelope.size() - k_nSymmetricBlockSize );
	}

	// Decrypting with this IV, which is not the one used to encrypt, spoils only the first block
	// of plaintext, because CBC mixes the IV into that block alone. The padding at the end still
	// comes out right, so the final call succeeds and the work is the same.
	void RunEVP( bool bEncrypt, const uint8 *pubInput, int cubInput )
	{
		static EVP_CIPHER *s_pCipher = EVP_CIPHER_fetch( NULL, "AES-256-CBC", NULL );
		static EVP_CIPHER_CTX *s_pContext = EVP_CIPHER_CTX_new();
		// Names the cipher on the first call only. With NULL later on, the context keeps its
		// cipher and takes just the key, IV and direction.
		const EVP_CIPHER *pCipherOnce = EVP_CIPHER_CTX_get0_cipher( s_pContext ) ? NULL : s_pCipher;
		const uint8 rgubIV[k_nSymmetricBlockSize] = {};
		int cubBody, cubLast;
		m_bFailed |= !EVP_CipherInit_ex( s_pContext, pCipherOnce, NULL, m_rgubKey, rgubIV, bEncrypt ) ||
			!EVP_CipherUpdate( s_pContext, m_vecOutput.data(), &cubBody, pubInput, cubInput ) ||
			!EVP_CipherFinal_ex( s_pContext, &m_vecOutput[cubBody], &cubLast );
	}

	void HashWithEVP()
	{
		m_bFailed |= !EVP_Digest( m_strPlaintext.data(), m_strPlaintext.size(), m_vecOutput.data(), NULL, EVP_sha1(), NULL );
	}

	const uint8 m_rgubKey[k_nSymmetricKeyLen] = { 1, 2, 3 };
	const std::string m_strPlaintext;
	std::vector< uint8 > m_vecOutput;
	std::vector< uint8 > m_vecEnvelope;
	bool m_bFailed = false;
};

// The operation is a template argument, so each pairing is a function of its own with the plain
// signature that CComparison takes.
template < uint32 cubMessage, void ( Message_t::*pfnOperation )() >
void Time( benchmark::State &state )
{
	Message_t message( cubMessage );
	for ( auto _ : state )
		( message.*pfnOperation )();

	state.SetBytesProcessed( state.iterations() * cubMessage );
	// Also catches a failure of the encryption in the constructor.
	if ( message.m_bFailed )
		state.SkipWithError( "the operation failed" );
}

void OurIV( benchmark::State &state )
{
	uint8 rgubIV[k_nSymmetricBlockSize];
	for ( auto _ : state )
		BGenerateRandomIV( rgubIV );
}

void KernelIV( benchmark::State &state )
{
	uint8 rgubIV[k_nSymmetricBlockSize];
	for ( auto _ : state )
		benchmark::DoNotOptimize( getrandom( rgubIV, sizeof( rgubIV ), 0 ) );
}
}  // namespace

BENCH_SHORT_AGAINST(
	"CCrypto SHA-1, 1 MB", Time< k_cubChunk, &Message_t::Hash >, "EVP", Time< k_cubChunk, &Message_t::HashWithEVP >, 1.2 );
BENCH_SHORT_AGAINST( "CCrypto encrypt, 1 MB", Time< k_cubChunk, &Message_t::Encrypt >, "EVP",
	Time< k_cubChunk, &Message_t::EncryptWithEVP >, 1.2 );
BENCH_SHORT_AGAINST( "CCrypto decrypt, 1 MB", Time< k_cubChunk, &Message_t::Decrypt >, "EVP",
	Time< k_cubChunk, &Message_t::DecryptWithEVP >, 1.05 );
BENCH_SHORT_AGAINST( "CCrypto encrypt, 100 bytes", Time< k_cubPacket, &Message_t::Encrypt >, "EVP",
	Time< k_cubPacket, &Message_t::EncryptWithEVP >, k_flNoAim );
BENCH_SHORT_AGAINST( "CCrypto decrypt, 100 bytes", Time< k_cubPacket, &Message_t::Decrypt >, "EVP",
	Time< k_cubPacket, &Message_t::DecryptWithEVP >, k_flNoAim );
BENCH_SHORT_AGAINST( "CCrypto random IV", OurIV, "getrandom", KernelIV, k_flNoAim );
