/*
 * Builds an SSL_CTX from the owner's settings, and judges the certificate chains of peers during
 * later handshakes. The constructor registers as a user of COpenSSLWrapper, then sets the ciphers,
 * the key, the certificate, the trust store and the verify mode; a step that fails is reported,
 * and the next one still runs. OpenSSL's error queue belongs to the thread, so the loaders clear
 * it between attempts, and a log line names the error of its own step. SSLVerifyCallback finds the
 * session through the SSL object, and lets its owner refuse the peer's own certificate.
 */
#include "common/net/tls/opensslwrapper.h"

#include "common/log/logger.h"
#include "common/net/tls/opensslconnection.h"
#include "common/net/tls/opensslwrapper.internal.h"

#include <openssl/pem.h>
#include <openssl/ssl.h>

namespace
{
using CBIOPtr = COpenSSLPtr< BIO, BIO_free >;
using CCertificatePtr = COpenSSLPtr< X509, X509_free >;
using CKeyPtr = COpenSSLPtr< EVP_PKEY, EVP_PKEY_free >;

// OpenSSL's own limit is one higher, so that SSLVerifyCallback rejects a chain that is too long, and logs the reason.
constexpr int k_nChainDepthMax = 9;

constexpr const char *k_pchDefaultCipherList = "DEFAULT";

struct CipherSuite_t
{
	ESSLCipherSuite m_eSuite;
	const char *m_pchCipherList;
};

constexpr CipherSuite_t k_rgCipherSuites[] = {
	{ k_ESSLCipherSuite_TLSv1High, "TLSv1:!aNULL:!eNULL:!DES:!LOW:!EXP:+HIGH:AES128-SHA:AES256-SHA:@STRENGTH" },
	{ k_ESSLCipherSuite_SSLv2, "SSLv2:!aNULL:!eNULL" },
	{ k_ESSLCipherSuite_All, "ALL:!aNULL:!eNULL" },
	{ k_ESSLCipherSuite_AESCamellia, "AES128-SHA:AES256-SHA:CAMELLIA128-SHA:CAMELLIA256-SHA" },
	{ k_ESSLCipherSuite_AES256_SHA, "AES256-SHA" },
	{ k_ESSLCipherSuite_CAMELLIA256_SHA, "CAMELLIA256-SHA" },
	{ k_ESSLCipherSuite_AES128_SHA, "AES128-SHA" },
	{ k_ESSLCipherSuite_RC4_SHA, "RC4-SHA" },
	{ k_ESSLCipherSuite_RC4_MD5, "RC4-MD5" },
	{ k_ESSLCipherSuite_NULL_MD5, "NULL-MD5" },
};

const char *CipherListOf( ESSLCipherSuite eSuite )
{
	for ( const CipherSuite_t &suite : k_rgCipherSuites )
	{
		if ( suite.m_eSuite == eSuite )
			return suite.m_pchCipherList;
	}
	AssertMsg( false, "Unknown cipher suite!, using OpenSSL 'DEFAULT'" );
	return k_pchDefaultCipherList;
}

int VerifyModeOf( uint8 nVerifyFlags )
{
	// Tested first, so that it wins over the lower flags: 2 and 6 differ only in that 6 also
	// refuses a missing certificate. 1 and 0 both give SSL_VERIFY_NONE.
	if ( nVerifyFlags & k_nSSLVerifyRequirePeerCert )
		return SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT;
	return ( nVerifyFlags & k_nSSLVerifyPeer ) ? SSL_VERIFY_PEER : SSL_VERIFY_NONE;
}

bool BIsGiven( const char *pchText )
{
	return pchText && pchText[0];
}

CUtlString NameText( const X509_NAME *pName )
{
	CUtlString strText;
	COpenSSLCertificate::GetNameText( pName, strText );
	return strText;
}

// The first error in OpenSSL's queue is the cause. The others are cleared, or the next failure would report them.
void LogLoadFailure( const char *pchFormat )
{
	CLogger::Log( k_ELogGroupNetwork, k_ESpewMessage, 1, 1, pchFormat, COpenSSLErrorText( ERR_get_error() ).Get() );
	ERR_clear_error();
}

// Every function that reads PEM must get this callback, even if there is no passphrase. Otherwise OpenSSL asks for one
// on the terminal.
int CopyPassphrase( char *pchBuffer, int cchBuffer, int /* bForWriting */, void *pvPassphrase )
{
	// The length is measured in the buffer, not in the passphrase, because a long one is cut to
	// cchBuffer. "abc" gives 3, and no passphrase gives 0.
	Q_strncpy( pchBuffer, pvPassphrase ? static_cast< const char * >( pvPassphrase ) : "", cchBuffer );
	return Q_strlen( pchBuffer );
}

CBIOPtr BIOOverText( const char *pchText )
{
	// The BIO reads the caller's text in place, so the text must outlive it.
	return CBIOPtr( BIO_new_mem_buf( pchText, Q_strlen( pchText ) ) );
}

CCertificatePtr ReadCertificate( const CBIOPtr &pBIO )
{
	return CCertificatePtr( pBIO ? PEM_read_bio_X509( pBIO.get(), NULL, CopyPassphrase, NULL ) : NULL );
}

void LogVerifyError( X509_STORE_CTX *pStore )
{
	int nError = X509_STORE_CTX_get_error( pStore );
	X509 *pCert = X509_STORE_CTX_get_current_cert( pStore );
	if ( !pCert )
		return;

	COpenSSLCertificate certificate( pCert );
	CLogger::Log( k_ELogGroupNetwork, k_ESpewMessage, 4, 4, "verify error:num=%d:%s:depth=%d:%s\n", nError,
		X509_verify_cert_error_string( nError ), X509_STORE_CTX_get_error_depth( pStore ),
		NameText( certificate.GetSubjectName() ).Get() );
	// Here the subject alone does not tell which certificate is absent from the chain. The issuer
	// does.
	if ( nError == X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT )
		CLogger::Log( k_ELogGroupNetwork, k_ESpewMessage, 4, 4, "issuer=%s\n", NameText( certificate.GetIssuerName() ).Get() );
}

COpenSSLConnection *SessionOf( X509_STORE_CTX *pStore )
{
	SSL *pSSL = static_cast< SSL * >( X509_STORE_CTX_get_ex_data( pStore, SSL_get_ex_data_X509_STORE_CTX_idx() ) );
	return static_cast< COpenSSLConnection * >( SSL_get_ex_data( pSSL, COpenSSLWrapper::GetConnectionExDataIndex() ) );
}

// OpenSSL calls this for each certificate, from the root to the peer's own, until one is rejected. So the owner is
// asked only if the rest of the chain is valid.
int SSLVerifyCallback( int bPreverifyOK, X509_STORE_CTX *pStore )
{
	int nDepth = X509_STORE_CTX_get_error_depth( pStore );
	// The peer's own certificate has depth 0. So depth 9 still passes, and depth 10 is refused
	// with an error that LogVerifyError then prints.
	bool bTooDeep = nDepth > k_nChainDepthMax;
	if ( bTooDeep )
		X509_STORE_CTX_set_error( pStore, X509_V_ERR_CERT_CHAIN_TOO_LONG );
	if ( bTooDeep || !bPreverifyOK )
	{
		LogVerifyError( pStore );
		return 0;
	}

	COpenSSLConnection *pSession = nDepth == 0 ? SessionOf( pStore ) : NULL;
	if ( !pSession || pSession->BOwnerAcceptsCertificate( COpenSSLCertificate( X509_STORE_CTX_get_current_cert( pStore ) ) ) )
		return 1;

	// The handshake code counts a peer as verified only if the stored result is X509_V_OK. With
	// k_nSSLVerifyNone, a client's handshake goes on after this refusal, so the error must record
	// it.
	X509_STORE_CTX_set_error( pStore, X509_V_ERR_APPLICATION_VERIFICATION );
	return 0;
}
}  // namespace

COpenSSLContext::COpenSSLContext( ESSLConnectionType eType, ESSLCipherSuite eCipherSuite, uint8 nVerifyFlags,
	const char *pchCertificate, const char *pchPrivateKey, const char *pchTrustStoreFile, const char *pchPassphrase )
	: m_eType( eType )
{
	COpenSSLWrapper::Init();
	ERR_clear_error();
	m_pSSLCtx = SSL_CTX_new( TLS_method() );
	Assert( m_pSSLCtx );
	// The private setters below use m_pSSLCtx without a check, so they may run only after this
	// one. The destructor still runs later and balances the Init above.
	if ( !m_pSSLCtx )
		return;

	SetCipherSuite( eCipherSuite );
	if ( BIsGiven( pchPrivateKey ) )
		LoadPrivateKey( pchPrivateKey, pchPassphrase );
	if ( BIsGiven( pchCertificate ) )
		LoadCertificate( pchCertificate );
	if ( BIsGiven( pchTrustStoreFile ) )
		LoadTrustStore( pchTrustStoreFile );
	SetVerifyOptions( nVerifyFlags );
}

COpenSSLContext::~COpenSSLContext()
{
	// Accepts NULL, as after a failed SSL_CTX_new. The context goes before Shutdown, which frees
	// the shared indexes if this was the last user.
	SSL_CTX_free( m_pSSLCtx );
	COpenSSLWrapper::Shutdown();
}

void COpenSSLContext::SetVerifyOptions( uint8 nVerifyFlags )
{
	if ( !m_pSSLCtx )
		return;
	// Lets OpenSSL take as many waiting bytes as fit its buffer in one read, instead of first the
	// header of a record and then its body.
	SSL_CTX_set_read_ahead( m_pSSLCtx, 1 );
	SSL_CTX_set_verify_depth( m_pSSLCtx, k_nChainDepthMax + 1 );
	SSL_CTX_set_verify( m_pSSLCtx, VerifyModeOf( nVerifyFlags ), SSLVerifyCallback );
}

void COpenSSLContext::SetCipherSuite( ESSLCipherSuite eCipherSuite )
{
	// Ciphers that OpenSSL does not know are skipped, and the call fails only if none is left.
	// Without Camellia support, k_ESSLCipherSuite_AESCamellia still works with its two AES
	// ciphers.
	if ( SSL_CTX_set_cipher_list( m_pSSLCtx, CipherListOf( eCipherSuite ) ) )
		return;

	// After the error, the context has no ciphers for TLS 1.2 and older.
	AssertMsg( false, "SSL_CTX_set_cipher list failure" );
	ERR_clear_error();
	SSL_CTX_set_cipher_list( m_pSSLCtx, k_pchDefaultCipherList );
}

void COpenSSLContext::LoadPrivateKey( const char *pchPrivateKey, const char *pchPassphrase )
{
	void *pvPassphrase = const_cast< char * >( pchPassphrase );
	CKeyPtr pKey( PEM_read_bio_PrivateKey( BIOOverText( pchPrivateKey ).get(), NULL, CopyPassphrase, pvPassphrase ) );
	// If the argument is a file name, parsing it as PEM text has just failed. That error must go,
	// or LogLoadFailure would report it instead of the reason why the file could not be loaded.
	ERR_clear_error();
	if ( pKey )
	{
		if ( !SSL_CTX_use_PrivateKey( m_pSSLCtx, pKey.get() ) )
			LogLoadFailure( "SSL Context failed loading private key data: %s\n" );
		return;
	}

	// SSL_CTX_use_PrivateKey_file has no parameter for a callback, and takes the one stored in the
	// context.
	SSL_CTX_set_default_passwd_cb( m_pSSLCtx, CopyPassphrase );
	SSL_CTX_set_default_passwd_cb_userdata( m_pSSLCtx, pvPassphrase );
	if ( !SSL_CTX_use_PrivateKey_file( m_pSSLCtx, pchPrivateKey, SSL_FILETYPE_PEM ) )
		LogLoadFailure( "SSL Context failed loading private key file: %s\n" );
	// The passphrase belongs to the caller and may be gone after this call. The callback stays,
	// and treats NULL as no passphrase.
	SSL_CTX_set_default_passwd_cb_userdata( m_pSSLCtx, NULL );
}

void COpenSSLContext::LoadCertificate( const char *pchCertificate )
{
	CCertificatePtr pCert = ReadCertificate( BIOOverText( pchCertificate ) );
	ERR_clear_error();
	// A file that cannot be opened gives a NULL BIO and so no certificate, which the next check
	// reports. The "e" in the mode asks fopen to close the file on exec, so that child processes
	// do not inherit it.
	if ( !pCert )
		pCert = ReadCertificate( CBIOPtr( BIO_new_file( pchCertificate, "re" ) ) );

	if ( !pCert || !SSL_CTX_use_certificate( m_pSSLCtx, pCert.get() ) )
	{
		LogLoadFailure( "SSL Context failed loading local certificate: %s\n" );
		return;
	}
	CLogger::Log( k_ELogGroupNetwork, k_ESpewMessage, 4, 3, "Initialized SSL context with certificate %s\n",
		NameText( X509_get_subject_name( pCert.get() ) ).Get() );
}

void COpenSSLContext::LoadTrustStore( const char *pchTrustStoreFile )
{
	// NULL means that no directory of certificates is searched.
	if ( !SSL_CTX_load_verify_locations( m_pSSLCtx, pchTrustStoreFile, NULL ) )
		LogLoadFailure( "Failed loading trust store: %s\n" );
}
