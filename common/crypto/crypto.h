#pragma once

// All cryptography of the system: the AES envelope, RSA, digests, password hashes, text encodings and
// random bytes. Every function may be called from any thread, and none throws.
//
// Outputs go into the caller's buffers. A length passed by pointer (pcub...) holds the capacity on entry and the number
// of bytes written on success. On failure it is unchanged, unless the function says otherwise. Nothing is written past
// the capacity: a result that does not fit makes the call fail.

#include "core1/checksum_sha1.h"

class CSimpleBitString;
class CValidator;

inline constexpr uint32 k_nSymmetricKeyLen = 32;
inline constexpr uint32 k_nSymmetricBlockSize = 16;  // also the length of an IV
inline constexpr int k_cubSHA256Hash = 32;

struct Salt_t
{
	uint8 m_rgub[8];
};

// Wide enough for every algorithm; k_EHashSHA1 uses the first 20 bytes.
struct PasswordHash_t
{
	uint8 m_rgub[32];
};

// These numbers are stored with the hashes: never change them.
enum EPasswordHashAlgorithm : int
{
	k_EHashSHA1 = 0,         // the salted SHA-1
	k_EHashBigPassword = 1,  // the salted SHA-1, with six 0x01 bytes before and after it
	k_EHashPBKDF2_1000 = 2,  // PBKDF2-HMAC-SHA256 with this many iterations
	k_EHashPBKDF2_5000 = 3,
	k_EHashPBKDF2_10000 = 4,
	k_EHashSHA1WrappedWithPBKDF2_10000 = 5,  // PBKDF2 of the salted SHA-1
};

class CCrypto
{
public:
	// Packets, tokens and chunks are encrypted in one AES-256 format, the "envelope": the IV, encrypted as one block,
	// then the plaintext in CBC mode with PKCS#7 padding. It is not authenticated: a wrong key usually fails the
	// padding check, but not always. Input and output may overlap. On success the unused rest of the output buffer is
	// zeroed; on failure the buffer is unchanged.
	static constexpr uint32 GetSymmetricEncryptedSize( uint32 cubPlaintextData )
	{
		return ( cubPlaintextData & ~( k_nSymmetricBlockSize - 1 ) ) + 2 * k_nSymmetricBlockSize;
	}

	// Builds an envelope, with a fresh random IV or with pIV.
	static bool SymmetricEncrypt( const uint8 *pubPlaintextData, uint32 cubPlaintextData, uint8 *pubEncryptedData,
		uint32 *pcubEncryptedData, const uint8 *pubKey, uint32 cubKey );
	static bool SymmetricEncrypt( const uint8 *pubPlaintextData, uint32 cubPlaintextData, const uint8 *pIV, uint32 cubIV,
		uint8 *pubEncryptedData, uint32 *pcubEncryptedData, const uint8 *pubKey, uint32 cubKey );

	// Decrypts an envelope. The output needs room only for the plaintext.
	static bool SymmetricDecrypt( const uint8 *pubEncryptedData, uint32 cubEncryptedData, uint8 *pubPlaintextData,
		uint32 *pcubPlaintextData, const uint8 *pubKey, uint32 cubKey );

	// Decrypts plain CBC data with the given IV, that is, an envelope without its first block.
	static bool SymmetricDecrypt( const uint8 *pubEncryptedData, uint32 cubEncryptedData, const uint8 *pIV, uint32 cubIV,
		uint8 *pubPlaintextData, uint32 *pcubPlaintextData, const uint8 *pubKey, uint32 cubKey );

	// The key is the SHA-256 of the password. The output is an envelope followed by its 20-byte HMAC-SHA1 under the
	// same key, so decryption detects a wrong password or changed data. Password and plaintext must not be empty.
	static bool SymmetricEncryptWithPassword( const uint8 *pubPlaintextData, uint32 cubPlaintextData, uint8 *pubEncryptedData,
		uint32 *pcubEncryptedData, const char *pchPassword );
	static bool SymmetricEncryptWithPassword( const uint8 *pubPlaintextData, uint32 cubPlaintextData, const uint8 *pIV,
		uint32 cubIV, uint8 *pubEncryptedData, uint32 *pcubEncryptedData, const char *pchPassword );
	static bool SymmetricDecryptWithPassword( const uint8 *pubEncryptedData, uint32 cubEncryptedData, uint8 *pubPlaintextData,
		uint32 *pcubPlaintextData, const char *pchPassword );

	// RSA keys are in DER: X.509 SubjectPublicKeyInfo for public keys, PKCS#8 for private keys. Generated keys have
	// 1024 bits and the exponent 17. The public key takes 160 bytes, the private key less than 700.
	static bool RSAGenerateKeys( uint8 *pubPublicKey, uint32 *pcubPublicKey, uint8 *pubPrivateKey, uint32 *pcubPrivateKey );

	// Returns true if the bytes parse as a public key. The key's numbers are not checked.
	static bool BIsRSAPublicKey( const uint8 *pubPublicKey, uint32 cubPublicKey );

	// OAEP with SHA-1. Long input is split into blocks: with a 1024-bit key, each 86 bytes become 128. Decryption needs
	// room for 86 bytes per block, even if the plaintext is shorter. Input and output must not overlap.
	static bool RSAEncrypt( const uint8 *pubPlaintextData, uint32 cubPlaintextData, uint8 *pubEncryptedData,
		uint32 *pcubEncryptedData, const uint8 *pubPublicKey, uint32 cubPublicKey );
	static bool RSADecrypt( const uint8 *pubEncryptedData, uint32 cubEncryptedData, uint8 *pubPlaintextData,
		uint32 *pcubPlaintextData, const uint8 *pubPrivateKey, uint32 cubPrivateKey );

	// Applies the raw public-key operation to one big-endian number. The result has no leading zeros. The caller must
	// check its padding.
	static bool RSADecryptWithPublicKey( const uint8 *pubEncryptedData, uint32 cubEncryptedData, uint8 *pubPlaintextData,
		uint32 *pcubPlaintextData, const uint8 *pubPublicKey, uint32 cubPublicKey );

	// PKCS#1 v1.5 with SHA-1. A signature is as long as the modulus.
	static bool RSASign( const uint8 *pubData, uint32 cubData, uint8 *pubSignature, uint32 *pcubSignature,
		const uint8 *pubPrivateKey, uint32 cubPrivateKey );
	static bool RSAVerifySignature( const uint8 *pubData, uint32 cubData, const uint8 *pubSignature, uint32 cubSignature,
		const uint8 *pubPublicKey, uint32 cubPublicKey );

	static bool GenerateSHA1Digest( const uint8 *pubInput, int cubInput, uint8 pOutDigest[k_cubSHA1Hash] );
	static bool GenerateHMAC(
		const uint8 *pubData, uint32 cubData, const uint8 *pubKey, uint32 cubKey, uint8 pOutputDigest[k_cubSHA1Hash] );
	static bool GenerateHMAC256(
		const uint8 *pubData, uint32 cubData, const uint8 *pubKey, uint32 cubKey, uint8 pOutputDigest[k_cubSHA256Hash] );

	static bool GenerateSalt( Salt_t *pSalt );

	// The SHA-1 of: the first half of the salt, the string, the second half of the salt.
	static bool GenerateSaltedSHA1Digest( const char *pchInput, const Salt_t *pSalt, uint8 pOutDigest[k_cubSHA1Hash] );

	static bool BGeneratePasswordHash(
		const char *pchInput, EPasswordHashAlgorithm hashType, const Salt_t &salt, PasswordHash_t &hashOut );

	// Returns true if pchInput has the expected hash. pHashComputed, if not NULL, receives the computed hash in any
	// case.
	static bool BValidatePasswordHash( const char *pchInput, EPasswordHashAlgorithm hashType, const PasswordHash_t &hashExpected,
		const Salt_t &salt, PasswordHash_t *pHashComputed = NULL );

	// Strengthens a stored hash of one of the two SHA-1 types without knowing the password. hashTypeOut must be
	// k_EHashPBKDF2_10000 on entry and becomes k_EHashSHA1WrappedWithPBKDF2_10000.
	static bool BWrapSHA1PasswordHash( const PasswordHash_t &hashIn, EPasswordHashAlgorithm hashTypeIn, const Salt_t &salt,
		PasswordHash_t &hashOut, EPasswordHashAlgorithm &hashTypeOut );

	// Like BGeneratePasswordHash for the PBKDF2 algorithms, with any iteration count above 0.
	static bool BGeneratePBKDF2Hash( const char *pchInput, const Salt_t &salt, uint32 cIterations, PasswordHash_t &hashOut );
	static bool BGenerateWrappedSHA1PasswordHash(
		const char *pchInput, const Salt_t &salt, uint32 cIterations, PasswordHash_t &hashOut );

	// Every encoder NUL-terminates its output, also on failure; cch... includes the terminator. HexEncode writes upper
	// case. HexDecode accepts either case, skips other characters and drops an unpaired last digit.
	static bool HexEncode( const uint8 *pubData, uint32 cubData, char *pchEncodedData, uint32 cchEncodedData );
	static bool HexDecode( const char *pchData, uint8 *pubDecodedData, uint32 *pcubDecodedData );

	// Base64 of RFC 4648. With line breaks, one follows every 72 symbols and the last line.
	static bool Base64Encode(
		const uint8 *pubData, uint32 cubData, char *pchEncodedData, uint32 cchEncodedData, bool bInsertLineBreaks );

	// On success *pcchEncodedData becomes the string's length. On failure it becomes Base64EncodeMaxOutput. To query
	// that size, pass a NULL output and a length of 0.
	static bool Base64Encode(
		const uint8 *pubData, uint32 cubData, char *pchEncodedData, uint32 *pcchEncodedData, const char *pchLineBreak );

	// The buffer size that Base64Encode needs, terminator included.
	static uint32 Base64EncodeMaxOutput( uint32 cubData, const char *pchLineBreak );

	// Decodes until cchData characters, a NUL or the first '='. White space is skipped. Other invalid characters are
	// skipped with bIgnoreInvalidCharacters, and otherwise make the call fail. *pcubDecodedData becomes the number of
	// bytes stored, also on failure. To query the decoded size, pass a NULL output and a length of 0.
	static bool Base64Decode(
		const char *pchData, uint32 cchData, uint8 *pubDecodedData, uint32 *pcubDecodedData, bool bIgnoreInvalidCharacters );
	static bool Base64Decode(
		const char *pchData, uint8 *pubDecodedData, uint32 *pcubDecodedData, bool bIgnoreInvalidCharacters );

	// The characters of a custom encoding. Each stands for a few bits, most significant first; case matters. An
	// alphabet with the wrong number of characters is invalid, and every call that uses it fails.
	class CAlphabet
	{
	public:
		CAlphabet( const char *pchSymbols, int cBitsPerSymbol );

		bool BIsValid() const { return m_bValid; }
		int BitsPerSymbol() const { return m_cBitsPerSymbol; }
		char Symbol( uint32 unValue ) const { return m_rgchSymbols[unValue]; }

		// Returns -1 for a character that is not in the alphabet.
		int Value( char chSymbol ) const { return m_rgnValues[static_cast< uint8 >( chSymbol )]; }

		// Makes the decoder read chAlias as chSymbol.
		void AddAlias( char chAlias, char chSymbol ) { m_rgnValues[static_cast< uint8 >( chAlias )] = Value( chSymbol ); }

	private:
		bool m_bValid;
		int m_cBitsPerSymbol;
		char m_rgchSymbols[64] = {};
		int8 m_rgnValues[256];
	};

	class CustomHexEncoder : public CAlphabet
	{
	public:
		explicit CustomHexEncoder( const char *pchAlphabet );  // 16 symbols
	};

	class CustomBase32Encoder : public CAlphabet
	{
	public:
		explicit CustomBase32Encoder( const char *pchAlphabet );  // 32 symbols
	};

	// The encoders pad the last character with zero bits. The decoders skip characters that are not in the alphabet,
	// and drop trailing bits that do not fill a byte.
	static bool CustomHexEncode(
		const CustomHexEncoder &encoder, const uint8 *pubData, uint32 cubData, char *pchEncodedData, uint32 cchEncodedData );
	static bool CustomHexDecode(
		const CustomHexEncoder &encoder, const char *pchData, uint8 *pubDecodedData, uint32 *pcubDecodedData );
	static bool CustomBase32Encode(
		const CustomBase32Encoder &encoder, const uint8 *pubData, uint32 cubData, char *pchEncodedData, uint32 cchEncodedData );
	static bool CustomBase32Decode(
		const CustomBase32Encoder &encoder, const char *pchData, uint8 *pubDecodedData, uint32 *pcubDecodedData );

	// Base 32 for any number of bits. The decoder appends to bits. At a character that is not in the alphabet it fails,
	// and keeps the bits decoded so far.
	static bool CustomBase32Encode(
		const CustomBase32Encoder &encoder, const CSimpleBitString &bits, char *pchEncodedData, uint32 cchEncodedData );
	static bool CustomBase32Decode( const CustomBase32Encoder &encoder, const char *pchData, CSimpleBitString &bits );

	// Fills the buffer with cryptographically secure random bytes. Returns false only if the system provides no
	// entropy.
	static bool GenerateRandomBlock( uint8 *pubDest, uint32 cubDest );

	// Seeded generators are kept in a pool for reuse. Call FreeRandomGenerators only while no other thread is in
	// CCrypto.
	static int GetIdleRandomGeneratorCount();
	static void FreeRandomGenerators();
	static void ValidateStatics( CValidator &validator, const char *pchName );
};
