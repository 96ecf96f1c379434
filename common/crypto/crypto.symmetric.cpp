// The cipher is driven directly. The library's mode objects and filters would take several allocations
// a call, which is most of the cost of a small packet.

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

// CBC works in place, but not between ranges that overlap otherwise. Input that the output would
// overwrite is therefore moved to where its own output goes. Answers where the input is.
const uint8 *MoveOutOfTheWay( const uint8 *pubInput, uint8 *pubOutput, uint32 cub )
{
	uintptr_t unInput = reinterpret_cast< uintptr_t >( pubInput );
	uintptr_t unOutput = reinterpret_cast< uintptr_t >( pubOutput );
	if ( std::max( unInput, unOutput ) - std::min( unInput, unOutput ) >= cub )
		return pubInput;
	return static_cast< uint8 * >( memmove( pubOutput, pubInput, cub ) );
}

// Whole blocks. Each is chained to the output before it, the first to the IV.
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

// The same through OpenSSL, which takes longer to set up but then runs a sixth faster: it keeps the chain in a
// register, where Crypto++ reads each block back from memory. False when it has done nothing.
bool BEncryptLongRun( const uint8 *pubKey, const uint8 *pubIV, const uint8 *pubInput, uint8 *pubOutput, uint32 cub )
{
	constexpr uint32 k_cubWorthSettingUp = 16 * 1024;
	if ( cub < k_cubWorthSettingUp || cub > INT32_MAX )
		return false;

	// A host's threads may still encrypt while its process exits.
	OPENSSL_init_crypto( OPENSSL_INIT_NO_ATEXIT, NULL );
	const std::unique_ptr< EVP_CIPHER_CTX, decltype( &EVP_CIPHER_CTX_free ) > pContext(
		EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free );
	int cubWritten;
	return pContext && EVP_EncryptInit_ex( pContext.get(), EVP_aes_256_cbc(), NULL, pubKey, pubIV ) &&
		EVP_EncryptUpdate( pContext.get(), pubOutput, &cubWritten, pubInput, cub );
}

// The inverse of EncryptBlocks. From the end, so that in place no block is overwritten while the next one
// still needs it.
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

// The last block of a message: what is left of the text, then n bytes of the value n.
Block_t PadBlock( const uint8 *pubRest, uint32 cubRest )
{
	Block_t block;
	block.fill( k_cubBlock - cubRest );
	std::copy_n( pubRest, cubRest, block.begin() );
	return block;
}

// How many of the last block's bytes are padding; 0 when it is not well formed. Looks at all bytes
// either way, so that the time does not tell which one was wrong.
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

// The last block comes first: it tells the plaintext's length before anything is written.
bool BDecryptPadded(
	const AES::Decryption &aes, Block_t iv, const uint8 *pubInput, uint32 cubInput, uint8 *pubOutput, uint32 *pcubOutput )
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
		DecryptBlocks( aes, iv.data(), MoveOutOfTheWay( pubInput, pubOutput, cubWhole ), pubOutput, cubWhole );
		memcpy( pubOutput + cubWhole, last.data(), k_cubBlock - cubPadding );
		FinishOutput( pubOutput, pcubOutput, cubInput - cubPadding );
	}
	explicit_bzero( last.data(), last.size() );
	return bAccepted;
}

bool BCanDecrypt( const uint8 *pubEncryptedData, uint32 cubEncryptedData, const uint8 *pubPlaintextData,
	const uint32 *pcubPlaintextData, const uint8 *pubKey, uint32 cubKey )
{
	AssertOrFail( pubEncryptedData );
	AssertOrFail( cubEncryptedData );
	AssertOrFail( pubPlaintextData );
	AssertOrFail( pcubPlaintextData );
	Assert( *pcubPlaintextData );
	AssertOrFail( pubKey );
	AssertOrFail( k_nSymmetricKeyLen == cubKey );
	return true;
}

// GetSymmetricEncryptedSize without its limit of 4 GB.
uint64 EnvelopeSize( uint32 cubPlaintext )
{
	return uint64( cubPlaintext - cubPlaintext % k_cubBlock ) + CCrypto::GetSymmetricEncryptedSize( 0 );
}

// Wiped when it goes.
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
	AssertOrFail( pubEncryptedData );
	AssertOrFail( pcubEncryptedData );
	AssertOrFail( *pcubEncryptedData );
	AssertOrFail( pubKey );
	AssertOrFail( k_nSymmetricKeyLen == cubKey );
	if ( ( !pubPlaintextData && cubPlaintextData ) || EnvelopeSize( cubPlaintextData ) > *pcubEncryptedData )
		return false;

	return BWithoutThrowing( [&] {
		const AES::Encryption aesEncrypt( pubKey, cubKey );
		AssertOrFail( pIV != NULL && cubIV >= aesEncrypt.BlockSize() );

		// Both are copied first, since the output may overlap them.
		const uint32 cubWhole = cubPlaintextData - cubPlaintextData % k_cubBlock;
		const Block_t iv = LoadBlock( pIV );
		Block_t last = PadBlock( pubPlaintextData + cubWhole, cubPlaintextData - cubWhole );

		uint8 *pubBody = pubEncryptedData + k_cubBlock;
		uint8 *pubLast = pubBody + cubWhole;
		const uint8 *pubWhole = MoveOutOfTheWay( pubPlaintextData, pubBody, cubWhole );
		if ( !BEncryptLongRun( pubKey, iv.data(), pubWhole, pubBody, cubWhole ) )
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
		return BDecryptPadded(
			aesDecrypt, iv, pubEncryptedData + k_cubBlock, cubEncryptedData - k_cubBlock, pubPlaintextData, pcubPlaintextData );
	} );
}

bool CCrypto::SymmetricDecrypt( const uint8 *pubEncryptedData, uint32 cubEncryptedData, const uint8 *pIV, uint32 cubIV,
	uint8 *pubPlaintextData, uint32 *pcubPlaintextData, const uint8 *pubKey, uint32 cubKey )
{
	if ( !BCanDecrypt( pubEncryptedData, cubEncryptedData, pubPlaintextData, pcubPlaintextData, pubKey, cubKey ) )
		return false;
	AssertOrFail( pIV );
	AssertOrFail( cubIV >= k_nSymmetricBlockSize );

	return BWithoutThrowing( [&] {
		const AES::Decryption aesDecrypt( pubKey, cubKey );
		return BDecryptPadded(
			aesDecrypt, LoadBlock( pIV ), pubEncryptedData, cubEncryptedData, pubPlaintextData, pcubPlaintextData );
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
