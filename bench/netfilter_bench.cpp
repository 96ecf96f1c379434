#include "bench/compare.h"
#include "common/crypto/crypto.h"
#include "common/net/clientkeymgr.h"
#include "core1/convar.h"
#include "tests/support/bytes.h"
#include "tests/support/network.h"

#include <openssl/evp.h>

namespace
{
struct Traffic_t
{
	size_t m_cubMessage;
	size_t m_cPerIteration;
	size_t m_cInFlight;
	size_t m_cWarmUpIterations;
};

// Large messages need a second until the library's and the kernel's buffers are in place. On a virtual machine, the first use
// of each page can take longer than encrypting it.
constexpr Traffic_t k_large = { 1024 * 1024, 64, 8, 10 };
constexpr Traffic_t k_small = { 100, 20000, 1000, 1 };

// Sends a new message for each one that comes back.
class CPinger : public CRecordingOwner
{
public:
	explicit CPinger( const Traffic_t &traffic ) : m_traffic( traffic ), m_strMessage( RandomBytes( traffic.m_cubMessage ) )
	{
		m_bKeepMessages = false;
	}

	bool BRunIteration( CMainLoop &loop )
	{
		m_cMessages = m_cubReceived = m_cSent = 0;
		while ( m_cSent < m_traffic.m_cInFlight )
			SendOne();
		return BAwaitMessages( loop, m_traffic.m_cPerIteration ) && m_cubReceived == m_cSent * m_traffic.m_cubMessage;
	}

	void RecvPkt( CNetPacket *pPacket ) override
	{
		CRecordingOwner::RecvPkt( pPacket );
		if ( m_cSent < m_traffic.m_cPerIteration )
			SendOne();
	}

private:
	void SendOne()
	{
		BSend( m_strMessage );
		m_cSent++;
	}

	const Traffic_t m_traffic;
	const std::string m_strMessage;
	size_t m_cSent = 0;
};

// The peer sends the stream back without looking at it, so the client decrypts its own envelopes.
template < const Traffic_t &traffic, bool bEncrypted >
void ThereAndBack( benchmark::State &state )
{
	CStandIn server( "cm_tcp", { "mode=mirror", bEncrypted ? "encrypted=1" : "encrypted=0" } );
	if ( bEncrypted )
		ExecConVarConfigFile( server.Path( "tavok_dev.cfg" ).c_str() );

	CClientKeyMgr keyMgr;
	CNetFixture net;
	CPinger pinger( traffic );
	pinger.Connect( k_EConnectionTypeTCP, AddressOf( server ), bEncrypted ? k_uNetFlagEncrypt : 0, bEncrypted ? &keyMgr : NULL );
	if ( pinger.AwaitEvents( net ) != "connected" )
		return state.SkipWithError( "no connection" );
	for ( size_t i = 0; i < traffic.m_cWarmUpIterations; i++ )
		pinger.BRunIteration( net );

	for ( auto _ : state )
	{
		if ( !pinger.BRunIteration( net ) )
			return state.SkipWithError( "not everything came back" );
	}
}

// The cipher's share of the same traffic and nothing else, on one block that stays in the cache.
void EncryptAndDecryptWithEVP( benchmark::State &state )
{
	const std::string strKey = RandomBytes( k_nSymmetricKeyLen );
	std::vector< uint8 > vecMessage( k_large.m_cubMessage + k_nSymmetricBlockSize );
	std::unique_ptr< EVP_CIPHER_CTX, void ( * )( EVP_CIPHER_CTX * ) > pContext( EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free );

	auto BCipher = [&]( bool bEncrypt ) {
		int cubOut;
		return EVP_CipherInit_ex( pContext.get(), EVP_aes_256_cbc(), NULL, Bytes( strKey ), Bytes( strKey ), bEncrypt ) &&
			EVP_CipherUpdate( pContext.get(), vecMessage.data(), &cubOut, vecMessage.data(), k_large.m_cubMessage );
	};
	for ( auto _ : state )
	{
		for ( size_t iMessage = 0; iMessage < k_large.m_cPerIteration; iMessage++ )
		{
			if ( !BCipher( true ) || !BCipher( false ) )
				return state.SkipWithError( "OpenSSL failed" );
		}
	}
}
}  // namespace

BENCH_AGAINST( "Encrypted TCP, 64 messages of 1 MiB both ways", ThereAndBack< k_large, true >, "EVP AES-256-CBC both ways",
	EncryptAndDecryptWithEVP, 1 / 0.7, k_EBenchClockWall );
BENCH_AGAINST( "Encrypted TCP, 20,000 messages of 100 bytes both ways", ThereAndBack< k_small, true >, "the same unencrypted",
	ThereAndBack< k_small, false >, 2.0, k_EBenchClockWall );
