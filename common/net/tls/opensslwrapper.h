#pragma once

// The settings of TLS sessions, and access to the certificate of a peer.
//
//	COpenSSLContext *pContext = new COpenSSLContext(
//		k_ESSLConnectionType_Client, k_ESSLCipherSuite_All, k_nSSLVerifyPeer, NULL, NULL, pchTrustStoreFile, NULL );

#include "core1/netadr.h"
#include "core1/refcount.h"
#include "public/core1/utlstring.h"
#include "public/core1/utlvector.h"
#include "public/servertime.h"

#include <openssl/types.h>

enum ESSLConnectionType : int
{
	k_ESSLConnectionType_Client = 0,
	k_ESSLConnectionType_Server = 1,
};

// The ciphers that are allowed up to TLS 1.2. Those of TLS 1.3 are always allowed. If the installed OpenSSL does not
// support any of a suite, this is reported and OpenSSL's default list is used.
enum ESSLCipherSuite : int
{
	k_ESSLCipherSuite_TLSv1High = 0,
	k_ESSLCipherSuite_SSLv2 = 1,
	k_ESSLCipherSuite_All = 2,
	k_ESSLCipherSuite_AESCamellia = 3,
	k_ESSLCipherSuite_AES256_SHA = 4,
	k_ESSLCipherSuite_CAMELLIA256_SHA = 5,
	k_ESSLCipherSuite_AES128_SHA = 6,
	k_ESSLCipherSuite_RC4_SHA = 7,
	k_ESSLCipherSuite_RC4_MD5 = 8,
	k_ESSLCipherSuite_NULL_MD5 = 9,
};

// Which certificates end the handshake. The highest flag counts. With each of them, the server's certificate is
// checked, and COpenSSLConnection::BIsPeerVerified returns the result.
constexpr uint8 k_nSSLVerifyNone = 1;             // none; the owner must check BIsPeerVerified itself
constexpr uint8 k_nSSLVerifyPeer = 2;             // one that fails the check
constexpr uint8 k_nSSLVerifyRequirePeerCert = 4;  // also a client without a certificate

// The set-up of OpenSSL that all contexts share. Init and Shutdown are counted, and any thread may call them. OpenSSL
// itself is never shut down, because the host process may use it too.
class COpenSSLWrapper
{
public:
	COpenSSLWrapper() = delete;

	static void Init();
	static void Shutdown();
	static bool BIsInitialized();

	// The indexes under which an SSL object stores its COpenSSLContext and its COpenSSLConnection. Valid from the first
	// Init to the last Shutdown.
	static int GetContextExDataIndex();
	static int GetConnectionExDataIndex();
};

// The settings of any number of sessions. Each session holds a reference.
class COpenSSLContext : public CRefCount
{
public:
	// pchCertificate and pchPrivateKey are either PEM text or the name of a PEM file. pchPassphrase decrypts the key,
	// and is not stored. Every string may be NULL or empty. What cannot be loaded is logged and ignored. Without a
	// trust store, no peer can be verified.
	COpenSSLContext( ESSLConnectionType eType, ESSLCipherSuite eCipherSuite, uint8 nVerifyFlags, const char *pchCertificate,
		const char *pchPrivateKey, const char *pchTrustStoreFile, const char *pchPassphrase );

	// Applies to sessions that are created later.
	void SetVerifyOptions( uint8 nVerifyFlags );

	ESSLConnectionType GetType() const { return m_eType; }
	SSL_CTX *GetSSLCtx() const { return m_pSSLCtx; }

	virtual void Validate( CValidator &, const char * ) {}

private:
	~COpenSSLContext() override;

	void SetCipherSuite( ESSLCipherSuite eCipherSuite );
	void LoadPrivateKey( const char *pchPrivateKey, const char *pchPassphrase );
	void LoadCertificate( const char *pchCertificate );
	void LoadTrustStore( const char *pchTrustStoreFile );

	const ESSLConnectionType m_eType;
	SSL_CTX *m_pSSLCtx = NULL;
};

// Reads a certificate, which it does not own. The one that BVerifyCertificate gets is valid only during that call.
//
// A name that contains a NUL is treated as unreadable. As a C string, "shop.example\0.thief.example" would look like
// the certificate of shop.example.
class COpenSSLCertificate
{
public:
	explicit COpenSSLCertificate( X509 *pCert ) : m_pCert( pCert ) {}

	X509_NAME *GetSubjectName() const;
	X509_NAME *GetIssuerName() const;

	// Writes "/C=SE/O=Tavok/CN=cm.example", truncated to 255 characters. Always returns true.
	static bool GetNameText( const X509_NAME *pName, CUtlString &strOut );

	// Writes the last entry of an attribute such as "organizationName". Returns false if there is none.
	static bool BGetNameEntryText( const X509_NAME *pName, const char *pszLongName, CUtlString &strOut );
	static bool BGetCommonName( const X509_NAME *pName, CUtlString &strOut );

	// True if the subject's common name is this address, as in "10.0.0.1". The port is ignored.
	bool BCommonNameMatchesAddress( netadr_t adr ) const;

	// Lists the hosts that the certificate is for: its DNS names, or the common name if it has none. They may contain
	// wildcards. Returns false and an empty list if there is no host name, or if a DNS name is empty or unreadable.
	bool BGetHostNames( CUtlVector< CUtlString > &vecNames ) const;

private:
	X509 *m_pCert;
};

// A new RSA key of 2,048 bits. The constructor blocks, often for a second.
class CRSAKeyPair : public CRefCount
{
public:
	CRSAKeyPair();

	// Write a number as upper-case hexadecimal digits, two for each byte. The string is empty if the key could not be
	// created.
	void GetModulusHex( CUtlString &strOut ) const;
	void GetPublicExponentHex( CUtlString &strOut ) const;

	CSTime GetTimeCreated() const { return m_timeCreated; }
	EVP_PKEY *GetRSA() const { return m_pRSA; }  // the key pair keeps ownership

private:
	~CRSAKeyPair() override;

	CSTime m_timeCreated;
	EVP_PKEY *m_pRSA;
};
