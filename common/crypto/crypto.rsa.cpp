#include "common/crypto/crypto.internal.h"

#include <algorithm>
#include <cryptopp/filters.h>
#include <cryptopp/queue.h>
#include <cryptopp/rsa.h>
#include <limits.h>

using CryptoPP::RSA;

namespace
{
constexpr int k_cModulusBits = 1024;
constexpr int k_nPublicExponent = 17;

// Lets Crypto++ use CCrypto::GenerateRandomBlock.
class CRandomSource : public CryptoPP::RandomNumberGenerator
{
public:
	void GenerateBlock( uint8 *pubDest, size_t cubDest ) override
	{
		if ( !CCrypto::GenerateRandomBlock( pubDest, cubDest ) )
			throw CryptoPP::Exception( CryptoPP::Exception::OTHER_ERROR, "no entropy" );
	}
};

// Throws if the bytes are not a key of this type.
template < typename Key >
Key LoadKey( const uint8 *pubKey, uint32 cubKey )
{
	CryptoPP::StringSource source( pubKey, cubKey, true );
	Key key;
	key.Load( source );
	return key;
}
}  // namespace

bool CCrypto::RSAGenerateKeys( uint8 *pubPublicKey, uint32 *pcubPublicKey, uint8 *pubPrivateKey, uint32 *pcubPrivateKey )
{
	ZPROF_SCOPE( "CCrypto::RSAGenerateKeys", Encryption );
	AssertOrReturn( pubPublicKey, false );
	AssertOrReturn( pcubPublicKey, false );
	AssertOrReturn( pubPrivateKey, false );
	AssertOrReturn( pcubPrivateKey, false );

	return BWithoutThrowing( [&] {
		CRandomSource random;
		RSA::PrivateKey privateKey;
		privateKey.Initialize( random, k_cModulusBits, k_nPublicExponent );

		CryptoPP::ByteQueue privateDER, publicDER;
		privateKey.Save( privateDER );
		RSA::PublicKey( privateKey ).Save( publicDER );
		if ( privateDER.CurrentSize() > *pcubPrivateKey || publicDER.CurrentSize() > *pcubPublicKey )
			return false;

		*pcubPrivateKey = privateDER.Get( pubPrivateKey, *pcubPrivateKey );
		*pcubPublicKey = publicDER.Get( pubPublicKey, *pcubPublicKey );
		return true;
	} );
}

bool CCrypto::BIsRSAPublicKey( const uint8 *pubPublicKey, uint32 cubPublicKey )
{
	return BWithoutThrowing( [&] { return LoadKey< RSA::PublicKey >( pubPublicKey, cubPublicKey ).GetModulus().IsPositive(); } );
}

bool CCrypto::RSAEncrypt( const uint8 *pubPlaintextData, uint32 cubPlaintextData, uint8 *pubEncryptedData,
	uint32 *pcubEncryptedData, const uint8 *pubPublicKey, uint32 cubPublicKey )
{
	ZPROF_SCOPE( "CCrypto::RSAEncrypt", Encryption );
	AssertOrReturn( cubPlaintextData > 0, false );

	return BWithoutThrowing( [&] {
		const CryptoPP::RSAES_OAEP_SHA_Encryptor rsaEncryptor( LoadKey< RSA::PublicKey >( pubPublicKey, cubPublicKey ) );
		const uint32 cubBlock = rsaEncryptor.FixedCiphertextLength();
		const uint32 cubMaxPlaintext = rsaEncryptor.FixedMaxPlaintextLength();
		if ( cubMaxPlaintext == 0 )
			return false;

		const uint32 cBlocks = 1 + ( cubPlaintextData - 1 ) / cubMaxPlaintext;
		AssertOrReturn( rsaEncryptor.FixedCiphertextLength() <= ULONG_MAX / cBlocks, false );
		const uint32 cubCipherText = cubBlock * cBlocks;
		AssertOrReturn( cubCipherText > 0, false );
		if ( !BOutputFits( "CCrypto::RSAEncrypt", "encryption", cubCipherText, *pcubEncryptedData ) )
			return false;

		CRandomSource random;
		for ( uint32 iBlock = 0; iBlock < cBlocks; iBlock++ )
		{
			const uint32 cubPiece = std::min( cubPlaintextData, cubMaxPlaintext );
			rsaEncryptor.Encrypt( random, pubPlaintextData, cubPiece, pubEncryptedData + iBlock * cubBlock );
			pubPlaintextData += cubPiece;
			cubPlaintextData -= cubPiece;
		}
		Assert( 0 == cubPlaintextData );
		*pcubEncryptedData = cubCipherText;
		return true;
	} );
}

bool CCrypto::RSADecrypt( const uint8 *pubEncryptedData, uint32 cubEncryptedData, uint8 *pubPlaintextData,
	uint32 *pcubPlaintextData, const uint8 *pubPrivateKey, uint32 cubPrivateKey )
{
	ZPROF_SCOPE( "CCrypto::RSADecrypt", Encryption );
	AssertOrReturn( cubEncryptedData > 0, false );

	return BWithoutThrowing( [&] {
		const CryptoPP::RSAES_OAEP_SHA_Decryptor rsaDecryptor( LoadKey< RSA::PrivateKey >( pubPrivateKey, cubPrivateKey ) );
		const uint32 cubBlock = rsaDecryptor.FixedCiphertextLength();
		const uint32 cubMaxPlaintext = rsaDecryptor.FixedMaxPlaintextLength();
		if ( cubBlock == 0 || cubEncryptedData % cubBlock != 0 )
			return false;

		const uint32 cBlocks = cubEncryptedData / cubBlock;
		AssertOrReturn( cubMaxPlaintext <= ULONG_MAX / cBlocks, false );
		const uint32 cubPlaintextDataMax = cubMaxPlaintext * cBlocks;
		AssertOrReturn( cubPlaintextDataMax > 0, false );
		if ( !BOutputFits( "CCrypto::RSADecrypt", "decryption", cubPlaintextDataMax, *pcubPlaintextData ) )
			return false;

		CRandomSource random;
		uint32 cubDecrypted = 0;
		for ( uint32 iBlock = 0; iBlock < cBlocks; iBlock++ )
		{
			const CryptoPP::DecodingResult result =
				rsaDecryptor.Decrypt( random, pubEncryptedData, cubBlock, pubPlaintextData + cubDecrypted );
			if ( !result.isValidCoding )
				return false;

			cubDecrypted += result.messageLength;
			pubEncryptedData += cubBlock;
			cubEncryptedData -= cubBlock;
		}
		Assert( 0 == cubEncryptedData );
		*pcubPlaintextData = cubDecrypted;
		return true;
	} );
}

bool CCrypto::RSADecryptWithPublicKey( const uint8 *pubEncryptedData, uint32 cubEncryptedData, uint8 *pubPlaintextData,
	uint32 *pcubPlaintextData, const uint8 *pubPublicKey, uint32 cubPublicKey )
{
	ZPROF_SCOPE( "CCrypto::RSADecrypt", Encryption );
	AssertOrReturn( cubEncryptedData > 0, false );

	return BWithoutThrowing( [&] {
		const auto key = LoadKey< RSA::PublicKey >( pubPublicKey, cubPublicKey );
		const CryptoPP::Integer result = key.ApplyFunction( CryptoPP::Integer( pubEncryptedData, cubEncryptedData ) );
		if ( result.ByteCount() > *pcubPlaintextData )
			return false;

		*pcubPlaintextData = result.ByteCount();
		result.Encode( pubPlaintextData, *pcubPlaintextData );
		return true;
	} );
}

bool CCrypto::RSASign( const uint8 *pubData, uint32 cubData, uint8 *pubSignature, uint32 *pcubSignature,
	const uint8 *pubPrivateKey, uint32 cubPrivateKey )
{
	ZPROF_SCOPE( "CCrypto::RSASign", Encryption );
	AssertOrReturn( pubData, false );
	AssertOrReturn( pubPrivateKey, false );
	AssertOrReturn( pubSignature, false );
	AssertOrReturn( pcubSignature, false );
	AssertOrReturn( cubPrivateKey > 0, false );

	return BWithoutThrowing( [&] {
		const CryptoPP::RSASSA_PKCS1v15_SHA_Signer signer( LoadKey< RSA::PrivateKey >( pubPrivateKey, cubPrivateKey ) );
		if ( signer.MaxSignatureLength() > *pcubSignature )
			return false;

		CRandomSource random;
		*pcubSignature = signer.SignMessage( random, pubData, cubData, pubSignature );
		return true;
	} );
}

bool CCrypto::RSAVerifySignature( const uint8 *pubData, uint32 cubData, const uint8 *pubSignature, uint32 cubSignature,
	const uint8 *pubPublicKey, uint32 cubPublicKey )
{
	ZPROF_SCOPE( "CCrypto::RSAVerifySignature", Encryption );
	AssertOrReturn( pubData, false );
	AssertOrReturn( pubSignature, false );
	AssertOrReturn( pubPublicKey, false );

	return BWithoutThrowing( [&] {
		const CryptoPP::RSASSA_PKCS1v15_SHA_Verifier verifier( LoadKey< RSA::PublicKey >( pubPublicKey, cubPublicKey ) );

		// Crypto++ reduces the signature by the modulus first. Without the check, signature + modulus would also be valid.
		return cubSignature == verifier.SignatureLength() &&
			CryptoPP::Integer( pubSignature, cubSignature ) < verifier.GetKey().GetModulus() &&
			verifier.VerifyMessage( pubData, cubData, pubSignature, cubSignature );
	} );
}
