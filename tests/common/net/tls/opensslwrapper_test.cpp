/*
 * Exercises the OpenSSL layer beneath the sessions directly, without a connection or a thread
 * pool. Contexts are built through one helper and then judged by what OpenSSL reports about them
 * and by the captured log, because a constructor that fails to load something still yields a
 * context. Certificates are generated as the tests run and read back through the wrapper class.
 * The library's setup is shared by the whole process and lasts as long as it has a user, so each
 * test has to release its contexts before the next one starts.
 */
#include "common/net/tls/opensslwrapper.h"

#include "common/log/logger.h"
#include "tests/support/certificates.h"
#include "tests/support/files.h"
#include "tests/support/matchers.h"
#include "tests/support/spewcapture.h"

#include <openssl/ssl.h>
#include <thread>

using namespace std::string_literals;
using testing::AllOf;
using testing::HasSubstr;

namespace
{
using ContextPtr_t = std::unique_ptr< COpenSSLContext, decltype( []( COpenSSLContext *pContext ) { pContext->Release(); } ) >;

// The defaults make a server context with no certificate, key or trust store. The pointer's
// deleter calls Release, since contexts are counted and not deleted directly.
ContextPtr_t NewContext( ESSLCipherSuite eSuite = k_ESSLCipherSuite_All, const std::string &strCertificate = "",
	const std::string &strKey = "", const char *pchTrustStore = NULL, const char *pchPassphrase = NULL )
{
	return ContextPtr_t( new COpenSSLContext( k_ESSLConnectionType_Server, eSuite, k_nSSLVerifyNone, strCertificate.c_str(),
		strKey.c_str(), pchTrustStore, pchPassphrase ) );
}

// OpenSSL lists the TLS 1.3 suites along with the others, though the cipher list does not govern
// them; their names start with "TLS_", and they are left out here. The stack belongs to the
// context and must not be freed, while the names are copied and so outlive it.
std::vector< std::string > CiphersBelowTLS13( const COpenSSLContext &context )
{
	std::vector< std::string > vecNames;
	STACK_OF( SSL_CIPHER ) *pCiphers = SSL_CTX_get_ciphers( context.GetSSLCtx() );
	for ( int iCipher = 0; iCipher < sk_SSL_CIPHER_num( pCiphers ); iCipher++ )
	{
		std::string strName = SSL_CIPHER_get_name( sk_SSL_CIPHER_value( pCiphers, iCipher ) );
		if ( !strName.starts_with( "TLS_" ) )
			vecNames.push_back( strName );
	}
	return vecNames;
}
}  // namespace

TEST( OpenSSLWrapper, IsSetUpWhileAnyContextLives )
{
	// The second round shows that setup works again after a complete teardown.
	for ( int iRound = 0; iRound < 2; iRound++ )
	{
		EXPECT_FALSE( COpenSSLWrapper::BIsInitialized() );
		ContextPtr_t pFirst = NewContext();
		int iExData = COpenSSLWrapper::GetConnectionExDataIndex();
		EXPECT_GE( iExData, 0 );
		EXPECT_NE( iExData, COpenSSLWrapper::GetContextExDataIndex() );

		ContextPtr_t pSecond = NewContext();
		// Dropping the first context while the second lives must not tear anything down, and the
		// index must stay the same, because data already attached to a connection is found by it.
		pFirst.reset();
		EXPECT_TRUE( COpenSSLWrapper::BIsInitialized() );
		EXPECT_EQ( COpenSSLWrapper::GetConnectionExDataIndex(), iExData );
	}
}

TEST( OpenSSLWrapper, NoUserSeesItHalfSetUp )
{
	// Three threads keep crossing between the first Init and the last Shutdown. If Init returned
	// to one thread while another was still setting up, the index could be negative.
	auto comeAndGo = [] {
		for ( int iRound = 0; iRound < 500; iRound++ )
		{
			COpenSSLWrapper::Init();
			EXPECT_GE( COpenSSLWrapper::GetConnectionExDataIndex(), 0 );
			COpenSSLWrapper::Shutdown();
		}
	};
	// The destructors of the threads join them, so the test ends only when all three are done.
	std::jthread rgThreads[] = { std::jthread( comeAndGo ), std::jthread( comeAndGo ), std::jthread( comeAndGo ) };
}

TEST( OpenSSLContext, OffersTheChosenCiphersOrElseTheDefaultOnes )
{
	EXPECT_THAT( CiphersBelowTLS13( *NewContext( k_ESSLCipherSuite_AESCamellia ) ),
		testing::ElementsAre( "AES128-SHA", "AES256-SHA", "CAMELLIA128-SHA", "CAMELLIA256-SHA" ) );

	// The first two are refused by OpenSSL and the third is no known enumerator. Each must be
	// reported and leave the default list, recognised here by one of its modern ciphers.
	const std::pair< ESSLCipherSuite, const char * > rgRefused[] = {
		{ k_ESSLCipherSuite_SSLv2, "SSL_CTX_set_cipher list failure" },
		{ k_ESSLCipherSuite_RC4_SHA, "SSL_CTX_set_cipher list failure" },
		{ ESSLCipherSuite( 10 ), "Unknown cipher suite!, using OpenSSL 'DEFAULT'" },
	};
	CSpewCapture spew;
	for ( auto [eSuite, pchReport] : rgRefused )
	{
		EXPECT_THAT( CiphersBelowTLS13( *NewContext( eSuite ) ), testing::Contains( "ECDHE-RSA-AES128-GCM-SHA256" ) ) << eSuite;
		EXPECT_THAT( spew.Take(), HasSubstr( pchReport ) );
	}
}

TEST( OpenSSLContext, TakesKeyAndCertificateAsTextOrFileAndSaysWhatItCannotLoad )
{
	CTestCertificate certificate( { { "cm.example" } } );
	CTempDir dir;
	WriteWholeFile( dir.Path( "cert.pem" ), certificate.PEM() );
	WriteWholeFile( dir.Path( "locked.pem" ), certificate.KeyPEM( "sesame" ) );

	struct Case_t
	{
		std::string m_strCertificate;
		std::string m_strKey;
		const char *m_pchPassphrase;
		const char *m_pchFailure;
	};
	// Key and certificate may each be PEM text or a path, in any mixture. A null m_pchFailure
	// means that loading must succeed.
	const Case_t rgCases[] = {
		{ certificate.PEM(), certificate.KeyPEM(), NULL, NULL },
		{ dir.Path( "cert.pem" ), dir.Path( "locked.pem" ), "sesame", NULL },
		{ certificate.PEM(), certificate.KeyPEM( "sesame" ), "sesame", NULL },
		{ certificate.PEM(), dir.Path( "locked.pem" ), "barley", "SSL Context failed loading private key file: error:" },
		{ certificate.PEM(), certificate.KeyPEM( "sesame" ), NULL, "SSL Context failed loading private key file: error:" },
		{ dir.Path( "none.pem" ), certificate.KeyPEM(), NULL, "SSL Context failed loading local certificate: error:80000002" },
	};
	CSpewCapture spew;
	CLogger::ActivateLogGroup( k_ELogGroupNetwork, 4, 4 );
	for ( const Case_t &test : rgCases )
	{
		ContextPtr_t pContext =
			NewContext( k_ESSLCipherSuite_All, test.m_strCertificate, test.m_strKey, NULL, test.m_pchPassphrase );
		const char *pchLine = test.m_pchFailure ?: "Initialized SSL context with certificate /O=Tavok/CN=cm.example\n";
		// The key is sometimes passed as text, so a message that quoted its argument would put the
		// key into the log.
		EXPECT_THAT( spew.Take(), AllOf( HasSubstr( pchLine ), Not( HasSubstr( "PRIVATE KEY" ) ) ) );
		// Succeeds only if both certificate and key were loaded and belong together.
		EXPECT_EQ( SSL_CTX_check_private_key( pContext->GetSSLCtx() ) == 1, !test.m_pchFailure ) << pchLine;
		// OpenSSL would keep this pointer to the passphrase in the context, even after the
		// caller's string is gone, so it must be cleared once the key is loaded.
		EXPECT_EQ( SSL_CTX_get_default_passwd_cb_userdata( pContext->GetSSLCtx() ), nullptr );
	}

	NewContext( k_ESSLCipherSuite_All, "", "", dir.Path( "none.pem" ).c_str() );
	EXPECT_THAT( spew.Take(), HasSubstr( "Failed loading trust store: error:80000002" ) );
}

TEST( OpenSSLCertificate, NamesTheHostsItIsFor )
{
	struct Case_t
	{
		const char *m_pchWhat;
		CertificateNames_t m_names;
		std::vector< std::string > m_vecHosts;
	};
	// If the certificate has DNS names, they alone count; otherwise the last common name does. One
	// empty name or one with a NUL spoils the whole answer, good names included: read as a C
	// string, "shop.example\0.thief.example" would pass for "shop.example". The s suffix keeps
	// such NULs in the literals. UCS-2 text comes out as UTF-8.
	const Case_t rgCases[] = {
		{ "DNS names alone, in order",
			{ { "cn.example" }, { { GEN_DNS, "b.example" }, { GEN_EMAIL, "a@x" }, { GEN_DNS, "*.a.example" } } },
			{ "b.example", "*.a.example" } },
		{ "no DNS name", { { "cn.example" }, { { GEN_IPADD, "\x0a\1\1\1" }, { GEN_EMAIL, "a@x" } } }, { "cn.example" } },
		{ "the last common name", { { "first.example", "last.example" } }, { "last.example" } },
		{ "a common name in UCS-2", { { "\0c\0\xe9"s }, {}, V_ASN1_BMPSTRING }, { "c\xc3\xa9" } },
		{ "no name at all", { {} }, {} },
		{ "an empty DNS name", { { "cn.example" }, { { GEN_DNS, "a.example" }, { GEN_DNS, "" } } }, {} },
		{ "a NUL in a DNS name", { { "cn.example" }, { { GEN_DNS, "shop.example\0.thief.example"s } } }, {} },
		{ "a NUL in the common name", { { "shop.example\0.thief.example"s } }, {} },
		{ "a NUL in UCS-2", { { "\0a\0\0\0b"s }, {}, V_ASN1_BMPSTRING }, {} },
	};
	for ( const Case_t &test : rgCases )
	{
		CTestCertificate certificate( test.m_names );
		CUtlVector< CUtlString > vecNames;
		// An entry from before the call must be gone afterwards, even when no host is found.
		vecNames.AddToTail( "left over" );
		EXPECT_EQ( COpenSSLCertificate( certificate.Get() ).BGetHostNames( vecNames ), !test.m_vecHosts.empty() )
			<< test.m_pchWhat;

		std::vector< std::string > vecHosts;
		for ( const CUtlString &strName : vecNames )
			vecHosts.push_back( strName.Get() );
		EXPECT_EQ( vecHosts, test.m_vecHosts ) << test.m_pchWhat;
	}
}

TEST( OpenSSLCertificate, ReadsEntriesOfSubjectAndIssuer )
{
	CTestCertificate authority( { { "10.0.0.1:80" } } );
	CTestCertificate issued( { { "10.0.0.1" } }, &authority );
	COpenSSLCertificate certificate( issued.Get() );

	CUtlString strText;
	EXPECT_TRUE( certificate.GetNameText( certificate.GetIssuerName(), strText ) );
	EXPECT_STREQ( strText, "/O=Tavok/CN=10.0.0.1:80" );
	EXPECT_TRUE( certificate.BGetNameEntryText( certificate.GetSubjectName(), "organizationName", strText ) );
	EXPECT_STREQ( strText, "Tavok" );
	// An entry that the name lacks and a field that OpenSSL does not know both give false.
	EXPECT_FALSE( certificate.BGetNameEntryText( certificate.GetSubjectName(), "countryName", strText ) );
	EXPECT_FALSE( certificate.BGetNameEntryText( certificate.GetSubjectName(), "shoeSize", strText ) );

	const netadr_t adr( 0x0A000001, 80 );
	EXPECT_TRUE( certificate.BCommonNameMatchesAddress( adr ) );
	EXPECT_FALSE( COpenSSLCertificate( authority.Get() ).BCommonNameMatchesAddress( adr ) );
}

TEST( RSAKeyPair, GivesItsPublicNumbersAsHex )
{
	CRSAKeyPair *pKeyPair = new CRSAKeyPair;
	CUtlString strModulus, strExponent;
	pKeyPair->GetModulusHex( strModulus );
	pKeyPair->GetPublicExponentHex( strExponent );
	// 1 + 510 + 1 digits make 512, or 2048 bits. The first digit is at least 8 because the top bit
	// is set, and the last is odd because the modulus is a product of odd primes.
	EXPECT_THAT( strModulus.Get(), testing::MatchesRegex( "[89A-F][0-9A-F]{510}[13579BDF]" ) );
	// 65537 written in whole bytes, hence the leading zero.
	EXPECT_STREQ( strExponent, "010001" );
	pKeyPair->Release();
}
