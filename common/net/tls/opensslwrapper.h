#pragma once

// What TLS sessions are made from: a context with its ciphers, certificate and trust, and the view of a peer's
// certificate that a session's owner is asked about.
//
//	COpenSSLContext *pContext = new COpenSSLContext(
//		k_ESSLConnectionType_Client, k_ESSLCipherSuite_All, k_nSSLVerifyPeer, NULL, NULL, pchTrustStoreFile, NULL );

#include "core1/netadr.h"
#include "core1/refcount.h"
#include "core1/utlstring.h"
#include "core1/utlvector.h"
#include "public/servertime.h"

#include <openssl/types.h>

enum ESSLConnectionType : int
{
	k_ESSLConnectionType_Client = 0,
	k_ESSLConnectionType_Server = 1,
};

// Which ciphers may be agreed up to TLS 1.2; those of TLS 1.3 are always on offer. A choice that the installed
// OpenSSL no longer has is reported, and gives way to its default list.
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

// What ends a handshake; the highest flag counts. A server's certificate is checked under each of them, and the
// session tells how that went.
constexpr uint8 k_nSSLVerifyNone = 1;             // no certificate does: the owner must ask BIsPeerVerified
constexpr uint8 k_nSSLVerifyPeer = 2;             // a certificate that fails the check
constexpr uint8 k_nSSLVerifyRequirePeerCert = 4;  // also a client that shows none

// The part of OpenSSL's set-up that all contexts share. It is counted, and any thread may call it. OpenSSL itself
// is never shut down: the host process may be using it too.
class COpenSSLWrapper
{
public:
	COpenSSLWrapper() = delete;

	static void Init();
	static void Shutdown();
	static bool BIsInitialized();

	// Where an SSL object keeps its COpenSSLContext and its COpenSSLConnection, from Init to the last Shutdown.
	static int GetContextExDataIndex();
	static int GetConnectionExDataIndex();
};

// The settings that any number of sessions share. Each of them holds a reference.
class COpenSSLContext : public CRefCount
{
public:
	// Certificate and key are PEM text, or else the name of a PEM file; the passphrase opens the key and is not
	// kept. Every text may be NULL or empty. What cannot be loaded is logged and left out, and without a trust
	// store no peer verifies.
	COpenSSLContext( ESSLConnectionType eType, ESSLCipherSuite eCipherSuite, uint8 nVerifyFlags, const char *pchCertificate,
		const char *pchPrivateKey, const char *pchTrustStoreFile, const char *pchPassphrase );

	// For the sessions that are made from now on.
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

// A certificate that somebody else owns. The one that BVerifyCertificate is handed is good only for that call.
//
// A name with a NUL inside counts as unreadable: as a C string, "shop.example\0.thief.example" would be another's.
class COpenSSLCertificate
{
public:
	explicit COpenSSLCertificate( X509 *pCert ) : m_pCert( pCert ) {}

	X509_NAME *GetSubjectName() const;
	X509_NAME *GetIssuerName() const;

	// "/C=SE/O=Tavok/CN=cm.example", cut to 255 characters. Always true.
	static bool GetNameText( const X509_NAME *pName, CUtlString &strOut );

	// The last entry of that attribute, say "organizationName". False when there is none.
	static bool BGetNameEntryText( const X509_NAME *pName, const char *pszLongName, CUtlString &strOut );
	static bool BGetCommonName( const X509_NAME *pName, CUtlString &strOut );

	// The subject's common name is the dotted address, without the port.
	bool BCommonNameMatchesAddress( netadr_t adr ) const;

	// The hosts that it is for, wildcards as they stand: its DNS names, or the common name if it has none. False,
	// with an empty list, when it names no host or one of its DNS names is empty or unreadable.
	bool BGetHostNames( CUtlVector< CUtlString > &vecNames ) const;

private:
	X509 *m_pCert;
};

// A new RSA key of 2,048 bits. Making one blocks, often for a second.
class CRSAKeyPair : public CRefCount
{
public:
	CRSAKeyPair();

	// Upper-case digits, whole bytes. Empty when the key could not be made.
	void GetModulusHex( CUtlString &strOut ) const;
	void GetPublicExponentHex( CUtlString &strOut ) const;

	CSTime GetTimeCreated() const { return m_timeCreated; }
	EVP_PKEY *GetRSA() const { return m_pRSA; }  // stays the key pair's

private:
	~CRSAKeyPair() override;

	CSTime m_timeCreated;
	EVP_PKEY *m_pRSA;
};
