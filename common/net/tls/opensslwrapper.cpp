#include "common/net/tls/opensslwrapper.h"

#include <mutex>
#include <openssl/core_names.h>
#include <openssl/rand.h>
#include <openssl/rsa.h>
#include <openssl/ssl.h>

namespace
{
constexpr int k_nNoExDataIndex = -1;
constexpr unsigned k_cKeyPairBits = 2048;

// The mutex guards s_cUsers. The indexes change only while there are no users, so reading them needs no lock.
constinit CThreadMutex s_mutexSetUp;
int s_cUsers = 0;
int s_iExDataContext = k_nNoExDataIndex;
int s_iExDataConnection = k_nNoExDataIndex;

int NewExDataIndex( const char *pchDescription )
{
	return SSL_get_ex_new_index( 0, const_cast< char * >( pchDescription ), NULL, NULL, NULL );
}

void FreeExDataIndex( int &iExData )
{
	CRYPTO_free_ex_index( CRYPTO_EX_INDEX_SSL, std::exchange( iExData, k_nNoExDataIndex ) );
}

CUtlString KeyNumberAsHex( const EVP_PKEY *pKey, const char *pchParameter )
{
	BIGNUM *pNumber = NULL;
	if ( !pKey || !EVP_PKEY_get_bn_param( pKey, pchParameter, &pNumber ) )
		return {};

	char *pchHex = BN_bn2hex( pNumber );
	CUtlString strHex( pchHex );
	OPENSSL_free( pchHex );
	BN_free( pNumber );
	return strHex;
}
}  // namespace

// OpenSSL needs no lock functions. It allocates with malloc unless the host process has changed that.
void COpenSSLWrapper::Init()
{
	std::lock_guard lock( s_mutexSetUp );
	if ( s_cUsers++ > 0 )
		return;

	// OpenSSL must not clean up at exit, because static objects may still own contexts, and pool threads may still be
	// running.
	OPENSSL_init_ssl( OPENSSL_INIT_LOAD_SSL_STRINGS | OPENSSL_INIT_LOAD_CRYPTO_STRINGS | OPENSSL_INIT_NO_ATEXIT, NULL );
	s_iExDataContext = NewExDataIndex( "COpenSSLContext" );
	s_iExDataConnection = NewExDataIndex( "COpenSSLConnection" );
	AssertMsg( RAND_status() == 1, "OpenSSL random number system reports not enough entropy" );
}

void COpenSSLWrapper::Shutdown()
{
	std::lock_guard lock( s_mutexSetUp );
	Assert( s_cUsers > 0 );
	if ( s_cUsers == 0 || --s_cUsers > 0 )
		return;

	FreeExDataIndex( s_iExDataContext );
	FreeExDataIndex( s_iExDataConnection );
}

bool COpenSSLWrapper::BIsInitialized()
{
	std::lock_guard lock( s_mutexSetUp );
	return s_cUsers > 0;
}

int COpenSSLWrapper::GetContextExDataIndex()
{
	return s_iExDataContext;
}

int COpenSSLWrapper::GetConnectionExDataIndex()
{
	return s_iExDataConnection;
}

// The public exponent is 65537, OpenSSL's default.
CRSAKeyPair::CRSAKeyPair() : m_pRSA( EVP_RSA_gen( k_cKeyPairBits ) )
{
	Assert( m_pRSA );
}

CRSAKeyPair::~CRSAKeyPair()
{
	EVP_PKEY_free( m_pRSA );
}

void CRSAKeyPair::GetModulusHex( CUtlString &strOut ) const
{
	strOut = KeyNumberAsHex( m_pRSA, OSSL_PKEY_PARAM_RSA_N );
}

void CRSAKeyPair::GetPublicExponentHex( CUtlString &strOut ) const
{
	strOut = KeyNumberAsHex( m_pRSA, OSSL_PKEY_PARAM_RSA_E );
}
