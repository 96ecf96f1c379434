// This file calls the AES block cipher of Crypto++ directly. The library's classes for CBC mode and padding would need
// several allocations per call, which would be most of the cost of a small packet.

#include "common/crypto/crypto.internal.h"

#include <algorithm>
#include <array>
#include <cryptopp/aes.h>
#include <cryptopp/misc.h>
#include <cryptopp/sha.h>
#include <memory>
#include <openssl/evp.h>

using CryptoPP::AES;
using CryptoPP::BlockTransformation;

namespace
{
constexpr uint32 k_cubBlock = k_nSymmetricBlockSize;
using Block_t = std::array< uint8, k_cubBlock >;

Block_t LoadBlock( const uint8 *pub )
{
	Block_t block;
	memcpy( block.data(), pub, k_cubBlock );
	return block;
}

// CBC works if input and output are the same buffer, but not if they overlap in another way. In that case this moves the
// input to the output buffer. Returns the address of the input.
const uint8 *MoveOutOfTheWay( const uint8 *pubInput, uint8 *pubOutput, uint32 cub )
{
	uintptr_t unInput = reinterpret_cast< uintptr_t >( pubInput );
	uintptr_t unOutput = reinterpret_cast< uintptr_t >( pubOutput );
	if ( std::max( unInput, unOutput ) - std::min( unInput, unOutput ) >= cub )
		return pubInput;
	return static_cast< uint8 * >( memmove( pubOutput, pubInput, cub ) );
}

// Encrypts whole blocks in CBC mode. cub is a multiple of the block size.
void EncryptBlocks( const AES::Encryption &aes, const uint8 *pubIV, const uint8 *pubInput, uint8 *pubOutput, uint32 cub )
{
	if ( cub >= k_cubBlock )
		aes.AdvancedProcessBlocks( pubInput, pubIV, pubOutput, k_cubBlock, BlockTransformation::BT_XorInput );
	if ( cub > k_cubBlock )
	{
		aes.AdvancedProcessBlocks(
			pubInput + k_cubBlock, pubOutput, pubOutput + k_cubBlock, cub - k_cubBlock, BlockTransformation::BT_XorInput );
	}
}

// Encrypts or decrypts whole blocks in CBC mode with OpenSSL: it takes longer to set up, but is faster for long data. Returns
// false, and does nothing, if the data is short or OpenSSL fails.
bool BCipherLongRun( bool bEncrypt, const uint8 *pubKey, const uint8 *pubIV, const uint8 *pubInput, uint8 *pubOutput, uint32 cub )
{
	constexpr uint32 k_cubWorthSettingUp = 16 * 1024;
	if ( cub < k_cubWorthSettingUp || cub > INT32_MAX )
		return false;

	// Without this, OpenSSL would free its data at exit, while other threads may still encrypt.
	OPENSSL_init_crypto( OPENSSL_INIT_NO_ATEXIT, NULL );
	const std::unique_ptr< EVP_CIPHER_CTX, decltype( &EVP_CIPHER_CTX_free ) > pContext(
		EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free );
	int cubWritten;
	return pContext && EVP_CipherInit_ex( pContext.get(), EVP_aes_256_cbc(), NULL, pubKey, pubIV, bEncrypt ) &&
		EVP_CIPHER_CTX_set_padding( pContext.get(), 0 ) &&
		EVP_CipherUpdate( pContext.get(), pubOutput, &cubWritten, pubInput, cub );
}

// The inverse of EncryptBlocks. Goes from the last block to the first: each block needs the encrypted block before it, which
// must not be overwritten yet if input and output are the same buffer.
void DecryptBlocks( const AES::Decryption &aes, const uint8 *pubIV, const uint8 *pubInput, uint8 *pubOutput, uint32 cub )
{
	if ( cub > k_cubBlock )
	{
		aes.AdvancedProcessBlocks( pubInput + k_cubBlock, pubInput, pubOutput + k_cubBlock, cub - k_cubBlock,
			BlockTransformation::BT_ReverseDirection | BlockTransformation::BT_AllowParallel );
	}
	if ( cub >= k_cubBlock )
		aes.ProcessAndXorBlock( pubInput, pubIV, pubOutput );
}

// Makes the last block: the rest of the plaintext, then n padding bytes with the value n.
Block_t PadBlock( const uint8 *pubRest, uint32 cubRest )
{
	Block_t block;
	block.fill( k_cubBlock - cubRest );
	std::copy_n( pubRest, cubRest, block.begin() );
	return block;
}

// Returns the number of padding bytes in the last block, or 0 if the padding is invalid. Always checks all bytes, so that the
// time it takes does not reveal which byte was wrong.
uint32 PaddingLength( const Block_t &block )
{
	const uint32 cubPadding = block.back();
	bool bMalformed = cubPadding > k_cubBlock;
	for ( uint32 i = 0; i < k_cubBlock; i++ )
		bMalformed |= ( i + cubPadding >= k_cubBlock ) & ( block[i] != cubPadding );
	return bMalformed ? 0 : cubPadding;
}

void FinishOutput( uint8 *pubOutput, uint32 *pcubOutput, uint32 cubProduced )
{
	memset( pubOutput + cubProduced, 0, *pcubOutput - cubProduced );
	*pcubOutput = cubProduced;
}

// Decrypts the last block first. Its padding tells the length of the plaintext before anything is written. aes was made from
// the key.
bool BDecryptPadded( const uint8 *pubKey, const AES::Decryption &aes, Block_t iv, const uint8 *pubInput, uint32 cubInput,
	uint8 *pubOutput, uint32 *pcubOutput )
{
	ZPROF_SCOPE( "CCrypto::SymmetricDecrypt", Encryption );
	if ( cubInput == 0 || cubInput % k_cubBlock != 0 )
		return false;

	const uint32 cubWhole = cubInput - k_cubBlock;
	const uint8 *pubLast = pubInput + cubWhole;
	Block_t last;
	aes.ProcessAndXorBlock( pubLast, cubWhole ? pubLast - k_cubBlock : iv.data(), last.data() );

	const uint32 cubPadding = PaddingLength( last );
	const bool bAccepted = cubPadding != 0 && cubInput - cubPadding <= *pcubOutput;
	if ( bAccepted )
	{
		const uint8 *pubWhole = MoveOutOfTheWay( pubInput, pubOutput, cubWhole );
		if ( !BCipherLongRun( false, pubKey, iv.data(), pubWhole, pubOutput, cubWhole ) )
			DecryptBlocks( aes, iv.data(), pubWhole, pubOutput, cubWhole );
		memcpy( pubOutput + cubWhole, last.data(), k_cubBlock - cubPadding );
		FinishOutput( pubOutput, pcubOutput, cubInput - cubPadding );
	}
	explicit_bzero( last.data(), last.size() );
	return bAccepted;
}

bool BCanDecrypt( const uint8 *pubEncryptedData, uint32 cubEncryptedData, const uint8 *pubPlaintextData,
	const uint32 *pcubPlaintextData, const uint8 *pubKey, uint32 cubKey )
{
	AssertOrReturn( pubEncryptedData, false );
	AssertOrReturn( cubEncryptedData, false );
	AssertOrReturn( pubPlaintextData, false );
	AssertOrReturn( pcubPlaintextData, false );
	Assert( *pcubPlaintextData );
	AssertOrReturn( pubKey, false );
	AssertOrReturn( k_nSymmetricKeyLen == cubKey, false );
	return true;
}

// GetSymmetricEncryptedSize in 64 bits, so that it cannot overflow.
uint64 EnvelopeSize( uint32 cubPlaintext )
{
	return uint64( cubPlaintext - cubPlaintext % k_cubBlock ) + CCrypto::GetSymmetricEncryptedSize( 0 );
}

// The key made from a password. Its destructor wipes the memory.
class CPasswordKey : public CryptoPP::FixedSizeSecBlock< uint8, k_nSymmetricKeyLen >
{
public:
	explicit CPasswordKey( const char *pchPassword )
	{
		CryptoPP::SHA256().CalculateDigest( data(), reinterpret_cast< const uint8 * >( pchPassword ), strlen( pchPassword ) );
	}
};
}  // namespace

bool CCrypto::SymmetricEncrypt( const uint8 *pubPlaintextData, uint32 cubPlaintextData, uint8 *pubEncryptedData,
	uint32 *pcubEncryptedData, const uint8 *pubKey, uint32 cubKey )
{
	Block_t iv;
	return BGenerateRandomIV( iv.data() ) &&
		SymmetricEncrypt(
			pubPlaintextData, cubPlaintextData, iv.data(), iv.size(), pubEncryptedData, pcubEncryptedData, pubKey, cubKey );
}

bool CCrypto::SymmetricEncrypt( const uint8 *pubPlaintextData, uint32 cubPlaintextData, const uint8 *pIV, uint32 cubIV,
	uint8 *pubEncryptedData, uint32 *pcubEncryptedData, const uint8 *pubKey, uint32 cubKey )
{
	ZPROF_SCOPE( "CCrypto::SymmetricEncrypt", Encryption );
	Assert( pubPlaintextData );
	Assert( cubPlaintextData );
	AssertOrReturn( pubEncryptedData, false );
	AssertOrReturn( pcubEncryptedData, false );
	AssertOrReturn( *pcubEncryptedData, false );
	AssertOrReturn( pubKey, false );
	AssertOrReturn( k_nSymmetricKeyLen == cubKey, false );
	if ( ( !pubPlaintextData && cubPlaintextData ) || EnvelopeSize( cubPlaintextData ) > *pcubEncryptedData )
		return false;

	return BWithoutThrowing( [&] {
		const AES::Encryption aesEncrypt( pubKey, cubKey );
		AssertOrReturn( pIV != NULL && cubIV >= aesEncrypt.BlockSize(), false );

		// Copy the IV and the rest of the plaintext first, since the output may overlap them.
		const uint32 cubWhole = cubPlaintextData - cubPlaintextData % k_cubBlock;
		const Block_t iv = LoadBlock( pIV );
		Block_t last = PadBlock( pubPlaintextData + cubWhole, cubPlaintextData - cubWhole );

		uint8 *pubBody = pubEncryptedData + k_cubBlock;
		uint8 *pubLast = pubBody + cubWhole;
		const uint8 *pubWhole = MoveOutOfTheWay( pubPlaintextData, pubBody, cubWhole );
		if ( !BCipherLongRun( true, pubKey, iv.data(), pubWhole, pubBody, cubWhole ) )
			EncryptBlocks( aesEncrypt, iv.data(), pubWhole, pubBody, cubWhole );
		EncryptBlocks( aesEncrypt, cubWhole ? pubLast - k_cubBlock : iv.data(), last.data(), pubLast, k_cubBlock );
		aesEncrypt.ProcessBlock( iv.data(), pubEncryptedData );

		explicit_bzero( last.data(), last.size() );
		FinishOutput( pubEncryptedData, pcubEncryptedData, GetSymmetricEncryptedSize( cubPlaintextData ) );
		return true;
	} );
}

bool CCrypto::SymmetricDecrypt( const uint8 *pubEncryptedData, uint32 cubEncryptedData, uint8 *pubPlaintextData,
	uint32 *pcubPlaintextData, const uint8 *pubKey, uint32 cubKey )
{
	if ( !BCanDecrypt( pubEncryptedData, cubEncryptedData, pubPlaintextData, pcubPlaintextData, pubKey, cubKey ) )
		return false;
	if ( cubEncryptedData < k_cubBlock )
		return false;

	return BWithoutThrowing( [&] {
		const AES::Decryption aesDecrypt( pubKey, cubKey );
		Block_t iv;
		aesDecrypt.ProcessBlock( pubEncryptedData, iv.data() );
		return BDecryptPadded( pubKey, aesDecrypt, iv, pubEncryptedData + k_cubBlock, cubEncryptedData - k_cubBlock,
			pubPlaintextData, pcubPlaintextData );
	} );
}

bool CCrypto::SymmetricDecrypt( const uint8 *pubEncryptedData, uint32 cubEncryptedData, const uint8 *pIV, uint32 cubIV,
	uint8 *pubPlaintextData, uint32 *pcubPlaintextData, const uint8 *pubKey, uint32 cubKey )
{
	if ( !BCanDecrypt( pubEncryptedData, cubEncryptedData, pubPlaintextData, pcubPlaintextData, pubKey, cubKey ) )
		return false;
	AssertOrReturn( pIV, false );
	AssertOrReturn( cubIV >= k_nSymmetricBlockSize, false );

	return BWithoutThrowing( [&] {
		const AES::Decryption aesDecrypt( pubKey, cubKey );
		return BDecryptPadded(
			pubKey, aesDecrypt, LoadBlock( pIV ), pubEncryptedData, cubEncryptedData, pubPlaintextData, pcubPlaintextData );
	} );
}

bool CCrypto::SymmetricEncryptWithPassword( const uint8 *pubPlaintextData, uint32 cubPlaintextData, uint8 *pubEncryptedData,
	uint32 *pcubEncryptedData, const char *pchPassword )
{
	Block_t iv;
	return BGenerateRandomIV( iv.data() ) &&
		SymmetricEncryptWithPassword(
			pubPlaintextData, cubPlaintextData, iv.data(), iv.size(), pubEncryptedData, pcubEncryptedData, pchPassword );
}

bool CCrypto::SymmetricEncryptWithPassword( const uint8 *pubPlaintextData, uint32 cubPlaintextData, const uint8 *pIV,
	uint32 cubIV, uint8 *pubEncryptedData, uint32 *pcubEncryptedData, const char *pchPassword )
{
	if ( !pchPassword || !pchPassword[0] || cubPlaintextData == 0 )
		return false;
	if ( EnvelopeSize( cubPlaintextData ) + k_cubSHA1Hash > *pcubEncryptedData )
		return false;

	const CPasswordKey key( pchPassword );
	uint32 cubEnvelope = *pcubEncryptedData;
	if ( !SymmetricEncrypt( pubPlaintextData, cubPlaintextData, pIV, cubIV, pubEncryptedData, &cubEnvelope, key, key.size() ) )
		return false;
	if ( !GenerateHMAC( pubEncryptedData, cubEnvelope, key, key.size(), pubEncryptedData + cubEnvelope ) )
		return false;

	*pcubEncryptedData = cubEnvelope + k_cubSHA1Hash;
	return true;
}

bool CCrypto::SymmetricDecryptWithPassword( const uint8 *pubEncryptedData, uint32 cubEncryptedData, uint8 *pubPlaintextData,
	uint32 *pcubPlaintextData, const char *pchPassword )
{
	if ( !pchPassword || !pchPassword[0] || cubEncryptedData <= k_cubSHA1Hash )
		return false;

	const CPasswordKey key( pchPassword );
	const uint32 cubEnvelope = cubEncryptedData - k_cubSHA1Hash;
	uint8 rgubHMAC[k_cubSHA1Hash];
	if ( !GenerateHMAC( pubEncryptedData, cubEnvelope, key, key.size(), rgubHMAC ) )
		return false;
	if ( !CryptoPP::VerifyBufsEqual( rgubHMAC, pubEncryptedData + cubEnvelope, sizeof( rgubHMAC ) ) )
		return false;

	return SymmetricDecrypt( pubEncryptedData, cubEnvelope, pubPlaintextData, pcubPlaintextData, key, key.size() );
}
