// File names: which are allowed, their digests, and their decryption. Every clear name passes BIsValidFileName before
// anybody can see it, because callers append it to a folder without a further look.

#include "clientdll/content/contentmanifest.h"

#include "common/crypto/crypto.h"

#include <algorithm>

namespace
{
constexpr uint32 k_cchNameMax = 4095;
constexpr uint32 k_cchEncryptedNameMax = ( CCrypto::GetSymmetricEncryptedSize( k_cchNameMax ) + 2 ) / 3 * 4;

bool BIsForbiddenInName( char ch )
{
	return ch == '\0' || ch == ':' || ch == '*' || ch == '?' || ch == '"' || ch == '<' || ch == '>' || ch == '|' || ch == '/';
}

// Appends the clear name with its terminator.
bool BDecryptName( const CManifestFileMapping &file, const uint8 *pubKey, CUtlBuffer *pbufNames )
{
	uint8 rgubName[k_cchEncryptedNameMax];
	uint32 cubName = sizeof( rgubName );
	if ( uint32( file.m_strName.Length() ) > k_cchEncryptedNameMax )
		return false;
	if ( !CCrypto::Base64Decode( file.GetName(), rgubName, &cubName, false ) || cubName == 0 )
		return false;
	if ( !CCrypto::SymmetricDecrypt( rgubName, cubName, rgubName, &cubName, pubKey, CDepotKey::k_cubKey ) )
		return false;

	const std::string_view name( reinterpret_cast< const char * >( rgubName ), cubName );
	if ( !CContentManifest::BIsValidFileName( name ) || CContentManifest::GetNameDigest( name ) != file.m_SHAName )
		return false;
	pbufNames->Put( name.data(), name.size() );
	pbufNames->PutChar( 0 );
	return pbufNames->IsValid();
}
}  // namespace

bool CContentManifest::BIsValidFileName( std::string_view name )
{
	if ( name.empty() || name.size() > k_cchNameMax || std::ranges::any_of( name, BIsForbiddenInName ) )
		return false;

	// An empty component is a leading or a doubled separator. A separator at the end opens no component.
	for ( size_t iBegin = 0; iBegin < name.size(); )
	{
		const std::string_view component = name.substr( iBegin, name.find( '\\', iBegin ) - iBegin );
		if ( component.empty() || component == ".." )
			return false;
		iBegin += component.size() + 1;
	}
	return true;
}

CSHA CContentManifest::GetNameDigest( std::string_view name )
{
	CSHA1 hash;
	while ( !name.empty() )
	{
		uint8 rgubFolded[256];
		const std::string_view piece = name.substr( 0, sizeof( rgubFolded ) );
		std::ranges::transform( piece, rgubFolded, []( uint8 ch ) { return ch == '/' ? '\\' : Q_tolower( ch ); } );
		hash.Update( rgubFolded, piece.size() );
		name.remove_prefix( piece.size() );
	}
	hash.Final();

	CSHA sha;
	hash.GetHash( sha.m_rgubDigest );
	return sha;
}

void CContentManifest::SetEncryptionKey( const CUtlBuffer &bufKey )
{
	m_key.Set( bufKey.Base(), bufKey.TellMaxPut() );
}

bool CContentManifest::BGetEncryptionKey( CUtlBuffer *pbufKey ) const
{
	if ( !m_key.Get() )
		return false;
	pbufKey->Put( m_key.Get(), CDepotKey::k_cubKey );
	return true;
}

bool CContentManifest::BDecryptFilenames()
{
	if ( !m_bFilenamesEncrypted )
		return true;
	if ( !m_key.Get() )
		return false;

	CUtlBuffer bufNames;
	for ( const auto &entry : m_mapFilesByNameDigest )
	{
		if ( !BDecryptName( *entry.elem, m_key.Get(), &bufNames ) )
			return false;
	}

	// No name changes until all are known.
	for ( auto &entry : m_mapFilesByNameDigest )
		entry.elem->m_strName.SetInPlace( bufNames.GetStringFast() );
	m_bFilenamesEncrypted = false;
	m_bFilesSorted = false;
	return true;
}

void CContentManifest::UnifyFolders( FolderSpellings_t *pmapSpellings )
{
	for ( auto &entry : m_mapFilesByNameDigest )
	{
		std::string strName = entry.elem->GetName();
		const size_t cchFolder = entry.elem->BIsDirectory() ? strName.size() : strName.rfind( '\\' );
		if ( m_bFilenamesEncrypted || cchFolder == strName.npos )
			continue;

		std::string strKey = strName.substr( 0, cchFolder );
		_strlwr( strKey.data() );
		std::string &strSpelling = ( *pmapSpellings )[strKey];
		if ( strSpelling.empty() )
		{
			for ( size_t cch = strName.find( '\\' ); cch < cchFolder; cch = strName.find( '\\', cch + 1 ) )
			{
				const auto parent = pmapSpellings->try_emplace( strKey.substr( 0, cch ), strName.substr( 0, cch ) );
				strName.replace( 0, cch, parent.first->second );
			}
			strSpelling = strName.substr( 0, cchFolder );
		}
		strName.replace( 0, cchFolder, strSpelling );
		if ( strName != entry.elem->GetName() )
			entry.elem->m_strName.SetInPlace( strName.c_str() );
	}
}
