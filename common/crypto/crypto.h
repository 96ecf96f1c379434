#pragma once

// All cryptography of the system: the AES envelope, RSA, digests, password hashes, text encodings and
// random bytes. Every function may be called from any thread, and none throws.
//
// Outputs are the caller's buffers. Where the length is a pointer (pcub...), it holds the capacity on entry
// and what was produced on success; on failure it stays as it was, unless the function says otherwise.
// Nothing is written past the capacity, and a result that does not fit is a failure, never cut.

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

// Stored beside hashes, so the numbers stay.
enum EPasswordHashAlgorithm : int
{
	k_EHashSHA1 = 0,         // the salted SHA-1
	k_EHashBigPassword = 1,  // the same between two runs of six 0x01 bytes
	k_EHashPBKDF2_1000 = 2,  // PBKDF2-HMAC-SHA256 with so many iterations
	k_EHashPBKDF2_5000 = 3,
	k_EHashPBKDF2_10000 = 4,
	k_EHashSHA1WrappedWithPBKDF2_10000 = 5,  // PBKDF2 of the salted SHA-1
};

class CCrypto
{
public:
	// The envelope of packets, tokens and chunks is AES-256: the IV encrypted as one block, then the
	// plaintext in CBC mode with PKCS#7 padding. It does not authenticate; a wrong key mostly, but not
	// always, fails at the padding. Input and output may overlap in any way. On success the output is
	// zero from its end to the capacity, on failure it is untouched.
	static constexpr uint32 GetSymmetricEncryptedSize( uint32 cubPlaintextData )
	{
		return ( cubPlaintextData & ~( k_nSymmetricBlockSize - 1 ) ) + 2 * k_nSymmetricBlockSize;
	}

	// With a fresh random IV, or with the caller's.
	static bool SymmetricEncrypt( const uint8 *pubPlaintextData, uint32 cubPlaintextData, uint8 *pubEncryptedData,
		uint32 *pcubEncryptedData, const uint8 *pubKey, uint32 cubKey );
	static bool SymmetricEncrypt( const uint8 *pubPlaintextData, uint32 cubPlaintextData, const uint8 *pIV, uint32 cubIV,
		uint8 *pubEncryptedData, uint32 *pcubEncryptedData, const uint8 *pubKey, uint32 cubKey );

	// Opens an envelope. Room for exactly the plaintext is enough.
	static bool SymmetricDecrypt( const uint8 *pubEncryptedData, uint32 cubEncryptedData, uint8 *pubPlaintextData,
		uint32 *pcubPlaintextData, const uint8 *pubKey, uint32 cubKey );

	// For bare CBC data: an envelope without its first block.
	static bool SymmetricDecrypt( const uint8 *pubEncryptedData, uint32 cubEncryptedData, const uint8 *pIV, uint32 cubIV,
		uint8 *pubPlaintextData, uint32 *pcubPlaintextData, const uint8 *pubKey, uint32 cubKey );

	// The envelope under the SHA-256 of a password, followed by its HMAC-SHA1 under the same key: 20 bytes
	// more, by which a wrong password or a changed byte is noticed. Neither password nor plaintext may be empty.
	static bool SymmetricEncryptWithPassword( const uint8 *pubPlaintextData, uint32 cubPlaintextData, uint8 *pubEncryptedData,
		uint32 *pcubEncryptedData, const char *pchPassword );
	static bool SymmetricEncryptWithPassword( const uint8 *pubPlaintextData, uint32 cubPlaintextData, const uint8 *pIV,
		uint32 cubIV, uint8 *pubEncryptedData, uint32 *pcubEncryptedData, const char *pchPassword );
	static bool SymmetricDecryptWithPassword( const uint8 *pubEncryptedData, uint32 cubEncryptedData, uint8 *pubPlaintextData,
		uint32 *pcubPlaintextData, const char *pchPassword );

	// RSA keys are DER: X.509 SubjectPublicKeyInfo and PKCS#8. New ones have 1024 bits and the exponent 17;
	// the public key takes 160 bytes, the private one less than 700.
	static bool RSAGenerateKeys( uint8 *pubPublicKey, uint32 *pcubPublicKey, uint8 *pubPrivateKey, uint32 *pcubPrivateKey );

	// Whether the bytes read as one. Nothing is computed.
	static bool BIsRSAPublicKey( const uint8 *pubPublicKey, uint32 cubPublicKey );

	// OAEP with SHA-1, in as many blocks as it takes: under 1024 bits, up to 86 bytes become 128. Decryption
	// wants room for 86 bytes a block, whatever they hold. Input and output must lie apart.
	static bool RSAEncrypt( const uint8 *pubPlaintextData, uint32 cubPlaintextData, uint8 *pubEncryptedData,
		uint32 *pcubEncryptedData, const uint8 *pubPublicKey, uint32 cubPublicKey );
	static bool RSADecrypt( const uint8 *pubEncryptedData, uint32 cubEncryptedData, uint8 *pubPlaintextData,
		uint32 *pcubPlaintextData, const uint8 *pubPrivateKey, uint32 cubPrivateKey );

	// The bare public operation on one big-endian number. The result has no leading zeros, and its padding
	// is the caller's to check.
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

	// The SHA-1 of the text between the two halves of the salt.
	static bool GenerateSaltedSHA1Digest( const char *pchInput, const Salt_t *pSalt, uint8 pOutDigest[k_cubSHA1Hash] );

	static bool BGeneratePasswordHash(
		const char *pchInput, EPasswordHashAlgorithm hashType, const Salt_t &salt, PasswordHash_t &hashOut );

	// pHashComputed, where given, receives the hash of pchInput whether or not it is the expected one.
	static bool BValidatePasswordHash( const char *pchInput, EPasswordHashAlgorithm hashType, const PasswordHash_t &hashExpected,
		const Salt_t &salt, PasswordHash_t *pHashComputed = NULL );

	// Strengthens a stored hash of one of the two SHA-1 types without knowing the password. hashTypeOut must be
	// k_EHashPBKDF2_10000 on entry and becomes k_EHashSHA1WrappedWithPBKDF2_10000.
	static bool BWrapSHA1PasswordHash( const PasswordHash_t &hashIn, EPasswordHashAlgorithm hashTypeIn, const Salt_t &salt,
		PasswordHash_t &hashOut, EPasswordHashAlgorithm &hashTypeOut );

	// The PBKDF2 types with any number of iterations above 0.
	static bool BGeneratePBKDF2Hash( const char *pchInput, const Salt_t &salt, uint32 cIterations, PasswordHash_t &hashOut );
	static bool BGenerateWrappedSHA1PasswordHash(
		const char *pchInput, const Salt_t &salt, uint32 cIterations, PasswordHash_t &hashOut );

	// Encoders terminate their text, also when they fail; cch... counts the terminator.
	// Hex is written in upper case. The decoder takes either case, skips all else and drops an odd last digit.
	static bool HexEncode( const uint8 *pubData, uint32 cubData, char *pchEncodedData, uint32 cchEncodedData );
	static bool HexDecode( const char *pchData, uint8 *pubDecodedData, uint32 *pcubDecodedData );

	// Base64 of RFC 4648. With line breaks, one follows every 72 symbols and the last line.
	static bool Base64Encode(
		const uint8 *pubData, uint32 cubData, char *pchEncodedData, uint32 cchEncodedData, bool bInsertLineBreaks );

	// The length becomes that of the text. On failure, and for a NULL output with a length of 0, which
	// only asks, it becomes Base64EncodeMaxOutput.
	static bool Base64Encode(
		const uint8 *pubData, uint32 cubData, char *pchEncodedData, uint32 *pcchEncodedData, const char *pchLineBreak );

	// The capacity that encoding needs, terminator included.
	static uint32 Base64EncodeMaxOutput( uint32 cubData, const char *pchLineBreak );

	// Reads up to the count, a NUL or the first '='. White space is skipped; any other foreign character is
	// skipped too or fails the call, as asked. The length becomes the number of bytes stored, also on failure.
	// A NULL output with a length of 0 asks how many there would be.
	static bool Base64Decode(
		const char *pchData, uint32 cchData, uint8 *pubDecodedData, uint32 *pcubDecodedData, bool bIgnoreInvalidCharacters );
	static bool Base64Decode(
		const char *pchData, uint8 *pubDecodedData, uint32 *pcubDecodedData, bool bIgnoreInvalidCharacters );

	// Symbols that stand for a few bits each, the most significant first. Case matters. One made from
	// the wrong number of symbols is invalid, and everything done with it fails.
	class CAlphabet
	{
	public:
		CAlphabet( const char *pchSymbols, int cBitsPerSymbol );

		bool BIsValid() const { return m_bValid; }
		int BitsPerSymbol() const { return m_cBitsPerSymbol; }
		char Symbol( uint32 unValue ) const { return m_rgchSymbols[unValue]; }

		// -1 for a character that is no symbol.
		int Value( char chSymbol ) const { return m_rgnValues[static_cast< uint8 >( chSymbol )]; }

		// Has a further character read as the symbol.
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

	// The last symbol is filled up with zero bits. The decoders skip foreign characters, and drop bits
	// that do not fill a byte.
	static bool CustomHexEncode(
		const CustomHexEncoder &encoder, const uint8 *pubData, uint32 cubData, char *pchEncodedData, uint32 cchEncodedData );
	static bool CustomHexDecode(
		const CustomHexEncoder &encoder, const char *pchData, uint8 *pubDecodedData, uint32 *pcubDecodedData );
	static bool CustomBase32Encode(
		const CustomBase32Encoder &encoder, const uint8 *pubData, uint32 cubData, char *pchEncodedData, uint32 cchEncodedData );
	static bool CustomBase32Decode(
		const CustomBase32Encoder &encoder, const char *pchData, uint8 *pubDecodedData, uint32 *pcubDecodedData );

	// The same for any number of bits. The decoder appends; a foreign character fails it, and the bits before stay.
	static bool CustomBase32Encode(
		const CustomBase32Encoder &encoder, const CSimpleBitString &bits, char *pchEncodedData, uint32 cchEncodedData );
	static bool CustomBase32Decode( const CustomBase32Encoder &encoder, const char *pchData, CSimpleBitString &bits );

	// Bytes fit for keys. False only when the system has no entropy to give at all.
	static bool GenerateRandomBlock( uint8 *pubDest, uint32 cubDest );

	// Seeded generators wait in a pool, as many as were ever in use at once. They may be freed only while
	// no other thread is inside CCrypto.
	static int GetIdleRandomGeneratorCount();
	static void FreeRandomGenerators();
	static void ValidateStatics( CValidator &validator, const char *pchName );
};
