/*
 * Turns the names in an X.509 certificate into UTF-8 strings. An X509_NAME from GetSubjectName or
 * GetIssuerName still belongs to the certificate, and is handed to the static readers, which find
 * an entry and pass its value through BGetUTF8. Host names come from the DNS entries, and from the
 * common name only if there are none. Nothing is cached, so each call reads the certificate again.
 */
#include "common/net/tls/opensslwrapper.h"

#include "common/net/tls/opensslwrapper.internal.h"

#include <openssl/x509v3.h>

namespace
{
constexpr int k_cchNameTextMax = 256;

// The types of strings that are already UTF-8.
constexpr unsigned long k_nTypesWithoutConversion =
	B_ASN1_IA5STRING | B_ASN1_UTF8STRING | B_ASN1_PRINTABLESTRING | B_ASN1_NUMERICSTRING | B_ASN1_VISIBLESTRING;

bool BSetTextWithoutNul( const uint8 *pubText, int cubText, CUtlString &strOut )
{
	// A failed conversion arrives here as a NULL pointer with a negative length, and becomes an
	// empty text. The three bytes "a", NUL, "b" are refused, and strOut keeps its old value.
	std::string_view text( reinterpret_cast< const char * >( pubText ), std::max( cubText, 0 ) );
	if ( text.find( '\0' ) != text.npos )
		return false;
	strOut = CUtlString( text );
	return true;
}

// Returns false if the string contains a NUL. A string that cannot be converted becomes empty.
bool BGetUTF8( const ASN1_STRING *pString, CUtlString &strOut )
{
	if ( ASN1_tag2bit( ASN1_STRING_type( pString ) ) & k_nTypesWithoutConversion )
		return BSetTextWithoutNul( ASN1_STRING_get0_data( pString ), ASN1_STRING_length( pString ), strOut );

	uint8 *pubConverted = NULL;
	// The conversion must come before the search for a NUL. A BMPString stores "A" as the bytes 00
	// 41, so its raw form would be refused.
	int cubConverted = ASN1_STRING_to_UTF8( &pubConverted, pString );
	bool bReadable = BSetTextWithoutNul( pubConverted, cubConverted, strOut );
	OPENSSL_free( pubConverted );
	return bReadable;
}

bool BAppendDNSNames( const X509 *pCert, CUtlVector< CUtlString > &vecNames )
{
	COpenSSLPtr< GENERAL_NAMES, GENERAL_NAMES_free > pNames(
		static_cast< GENERAL_NAMES * >( X509_get_ext_d2i( pCert, NID_subject_alt_name, NULL, NULL ) ) );
	int cNames = pNames ? sk_GENERAL_NAME_num( pNames.get() ) : 0;
	for ( int iName = 0; iName < cNames; iName++ )
	{
		const GENERAL_NAME *pName = sk_GENERAL_NAME_value( pNames.get(), iName );
		if ( pName->type != GEN_DNS )
			continue;

		CUtlString strName;
		if ( !BGetUTF8( pName->d.dNSName, strName ) || strName.IsEmpty() )
			return false;
		vecNames.AddToTail( std::move( strName ) );
	}
	// Also true if nothing was added. BGetHostNames needs this to tell a certificate without DNS
	// names from one with a bad name.
	return true;
}
}  // namespace

X509_NAME *COpenSSLCertificate::GetSubjectName() const
{
	return X509_get_subject_name( m_pCert );
}

X509_NAME *COpenSSLCertificate::GetIssuerName() const
{
	return X509_get_issuer_name( m_pCert );
}

bool COpenSSLCertificate::GetNameText( const X509_NAME *pName, CUtlString &strOut )
{
	char rgchText[k_cchNameTextMax];
	strOut = X509_NAME_oneline( pName, rgchText, sizeof( rgchText ) );
	return true;
}

bool COpenSSLCertificate::BGetNameEntryText( const X509_NAME *pName, const char *pszLongName, CUtlString &strOut )
{
	int nAttribute = OBJ_ln2nid( pszLongName );
	if ( nAttribute == NID_undef )
		return false;

	// Runs backwards, so that the first match is the last entry: of CN=a, CN=b, index 1 is tried
	// first and gives b. If that value is unreadable, the earlier one is not tried.
	for ( int iEntry = X509_NAME_entry_count( pName ) - 1; iEntry >= 0; iEntry-- )
	{
		const X509_NAME_ENTRY *pEntry = X509_NAME_get_entry( pName, iEntry );
		if ( OBJ_obj2nid( X509_NAME_ENTRY_get_object( pEntry ) ) != nAttribute )
			continue;

		const ASN1_STRING *pValue = X509_NAME_ENTRY_get_data( pEntry );
		return pValue && BGetUTF8( pValue, strOut );
	}
	return false;
}

bool COpenSSLCertificate::BGetCommonName( const X509_NAME *pName, CUtlString &strOut )
{
	return BGetNameEntryText( pName, LN_commonName, strOut );
}

bool COpenSSLCertificate::BCommonNameMatchesAddress( netadr_t adr ) const
{
	char rgchAddress[k_cchNetAdrMax];
	adr.ToString( rgchAddress, sizeof( rgchAddress ), true );

	CUtlString strCommonName;
	return BGetCommonName( GetSubjectName(), strCommonName ) && strCommonName == rgchAddress;
}

bool COpenSSLCertificate::BGetHostNames( CUtlVector< CUtlString > &vecNames ) const
{
	vecNames.RemoveAll();
	if ( !BAppendDNSNames( m_pCert, vecNames ) )
	{
		// The names before the bad one are already in the list.
		vecNames.RemoveAll();
		return false;
	}

	CUtlString strCommonName;
	if ( vecNames.IsEmpty() && BGetCommonName( GetSubjectName(), strCommonName ) )
		vecNames.AddToTail( std::move( strCommonName ) );
	return !vecNames.IsEmpty();
}
