/*
 * Makes X.509 certificates in memory with OpenSSL, each around a fresh P-256 key, and gives them
 * out as PEM text. The constructor fills in names, dates and extensions and signs last, since the
 * signature covers all of them. Both PEM methods let OpenSSL write into a memory BIO and take the
 * text from there.
 */
#include "tests/support/certificates.h"

#include "tests/support/bytes.h"

#include <openssl/pem.h>

namespace
{
constexpr long k_cSecondsPerDay = 86400;

template < class TWrite >
std::string WrittenBy( TWrite fnWrite )
{
	COpenSSLPtr< BIO, BIO_free > pBIO( BIO_new( BIO_s_mem() ) );
	fnWrite( pBIO.get() );
	char *pchText;
	// The pointer leads into the BIO's own buffer, so the text is copied before pBIO frees it.
	long cchText = BIO_get_mem_data( pBIO.get(), &pchText );
	return std::string( pchText, cchText );
}
}  // namespace

CTestCertificate::CTestCertificate( const CertificateNames_t &names, const CTestCertificate *pIssuer )
	: m_pKey( EVP_EC_gen( "P-256" ) ), m_pCert( X509_new() )
{
	const CTestCertificate &issuer = pIssuer ? *pIssuer : *this;
	// Comes before the issuer name is read: without an issuer that name is this certificate's own
	// subject, empty until now.
	SetNames( names );
	X509_set_version( Get(), X509_VERSION_3 );
	X509_set_issuer_name( Get(), X509_get_subject_name( issuer.Get() ) );
	X509_set_pubkey( Get(), m_pKey.get() );
	X509_gmtime_adj( X509_getm_notBefore( Get() ), -k_cSecondsPerDay );
	X509_gmtime_adj( X509_getm_notAfter( Get() ), k_cSecondsPerDay );

	// DER writes TRUE as 0xFF, and no pathlen means no limit on the chain below. The 1 in the next
	// call marks the extension critical.
	BASIC_CONSTRAINTS constraints = { .ca = 0xFF, .pathlen = NULL };
	X509_add1_ext_i2d( Get(), NID_basic_constraints, &constraints, 1, X509V3_ADD_DEFAULT );
	X509_sign( Get(), issuer.m_pKey.get(), EVP_sha256() );
}

void CTestCertificate::SetNames( const CertificateNames_t &names )
{
	X509_NAME *pSubject = X509_get_subject_name( Get() );
	X509_NAME_add_entry_by_NID( pSubject, NID_organizationName, V_ASN1_UTF8STRING, Bytes( "Tavok" ), -1, -1, 0 );
	// With its length given, a name keeps a zero byte inside it, where -1 would end it there.
	for ( const std::string &strName : names.m_vecCommonNames )
		X509_NAME_add_entry_by_NID( pSubject, NID_commonName, names.m_nCommonNameType, Bytes( strName ), strName.size(), -1, 0 );
	if ( names.m_vecAlternatives.empty() )
		return;

	COpenSSLPtr< GENERAL_NAMES, GENERAL_NAMES_free > pNames( GENERAL_NAMES_new() );
	for ( const auto &[nType, strBytes] : names.m_vecAlternatives )
	{
		ASN1_STRING *pValue = ASN1_STRING_type_new( nType == GEN_IPADD ? V_ASN1_OCTET_STRING : V_ASN1_IA5STRING );
		ASN1_STRING_set( pValue, strBytes.data(), strBytes.size() );
		GENERAL_NAME *pName = GENERAL_NAME_new();
		// Ownership moves up: the name takes the value, the list takes the name, and pNames frees
		// them all.
		GENERAL_NAME_set0_value( pName, nType, pValue );
		sk_GENERAL_NAME_push( pNames.get(), pName );
	}
	X509_add1_ext_i2d( Get(), NID_subject_alt_name, pNames.get(), 0, X509V3_ADD_DEFAULT );
}

std::string CTestCertificate::PEM() const
{
	return WrittenBy( [&]( BIO *pBIO ) { PEM_write_bio_X509( pBIO, Get() ); } );
}

std::string CTestCertificate::KeyPEM( const char *pchPassphrase ) const
{
	const EVP_CIPHER *pCipher = pchPassphrase ? EVP_aes_128_cbc() : NULL;
	void *pvPassphrase = const_cast< char * >( pchPassphrase );
	// Without a callback, OpenSSL takes the last argument as a zero-terminated passphrase. A NULL
	// cipher leaves the key unencrypted.
	return WrittenBy(
		[&]( BIO *pBIO ) { PEM_write_bio_PrivateKey( pBIO, m_pKey.get(), pCipher, NULL, 0, NULL, pvPassphrase ); } );
}
