#pragma once

// Certificates made on the spot, also such as no tool would issue.

#include "common/net/tls/opensslwrapper.internal.h"

#include <openssl/x509v3.h>
#include <string>
#include <vector>

struct CertificateNames_t
{
	struct Alternative_t
	{
		int m_nType;  // GEN_DNS, GEN_EMAIL, GEN_IPADD
		std::string m_strBytes;
	};

	std::vector< std::string > m_vecCommonNames;
	std::vector< Alternative_t > m_vecAlternatives = {};
	int m_nCommonNameType = V_ASN1_UTF8STRING;
};

// With a key of its own. Each is good for a day, and may issue others.
class CTestCertificate
{
public:
	// Without an issuer it signs itself.
	explicit CTestCertificate( const CertificateNames_t &names, const CTestCertificate *pIssuer = NULL );

	X509 *Get() const { return m_pCert.get(); }
	std::string PEM() const;
	std::string KeyPEM( const char *pchPassphrase = NULL ) const;

private:
	void SetNames( const CertificateNames_t &names );

	COpenSSLPtr< EVP_PKEY, EVP_PKEY_free > m_pKey;
	COpenSSLPtr< X509, X509_free > m_pCert;
};
