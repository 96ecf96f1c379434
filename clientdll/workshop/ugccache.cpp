#include "clientdll/workshop/ugccache.h"

#include "clientdll/cloud/remotestoragenames.h"
#include "common/settings/clientdirectories.h"
#include "core0/unicode.h"
#include "core1/KeyValues.h"
#include "core1/fileio.h"
#include "core1/validate.h"

#include <algorithm>
#include <string>

static constexpr char k_szMetadataName[] = "data.vdf";

static CUtlString GetUGCFolder( const char *pchKind, uint32 unAccountID, UGCHandle_t hUGC )
{
	return CUtlStringBuilder( "%s/userdata/%u/ugc/%s/%llu/", GetUserBaseFolder(), unAccountID, pchKind, hUGC ).Get();
}

static CUtlString PathIn( CUtlString sFolder, const char *pchName )
{
	sFolder += pchName;
	return sFolder;
}

static CUtlString GetPartialPath( uint32 unAccountID, const DownloadedUGC_t &ugc )
{
	return CUtlStringBuilder( "%s%s.download", GetUGCDownloadFolder( unAccountID, ugc.m_hUGC ).Get(), ugc.m_sFileName.Get() )
		.Get();
}

uint32 DownloadedUGC_t::Read( void *pvData, uint32 cubData, uint32 unOffset )
{
	uint32 cubRead = std::clamp< int64 >( GetSize() - unOffset, 0, cubData );
	if ( cubRead == 0 )
		return 0;

	if ( BIsInMemory() )
		memcpy( pvData, static_cast< const uint8 * >( m_bufContents.Base() ) + unOffset, cubRead );
	else if ( !m_FileReader.Seek( unOffset, k_ESeekSet ) || !m_FileReader.Read( pvData, cubRead, &cubRead ) )
		return 0;
	return cubRead;
}

DEFINE_VALIDATE( DownloadedUGC_t, m_sFileName, m_vecReaders, m_bufContents )

bool BIsSafeUGCFileName( std::string_view name )
{
	// File access ignores letter case, so "DATA.VDF" would be the metadata too.
	if ( name.size() == strlen( k_szMetadataName ) && Q_strnicmp( name.data(), k_szMetadataName, name.size() ) == 0 )
		return false;

	for ( ;; )
	{
		const size_t iSlash = name.find_first_of( "/\\" );
		const std::string_view component = name.substr( 0, iSlash );
		if ( component.empty() || !BIsRealDirEntry( component ) )
			return false;
		if ( iSlash == name.npos )
			return true;
		name.remove_prefix( iSlash + 1 );
	}
}

bool BGetLocalUGCFileName( const char *pchServedName, CUtlString *psName )
{
	std::string strRepaired = pchServedName;
	Q_UnicodeRepair( strRepaired.data() );

	ERemoteStorageFileRoot eRoot;
	const char *pchName;
	ParseRootedFileName( strRepaired.c_str(), &eRoot, &pchName );
	*psName = pchName;
	return BIsSafeUGCFileName( pchName );
}

bool BWriteUGCMetadataText( const DownloadedUGC_t &ugc, CUtlBuffer &bufText )
{
	KeyValues metadata( "" );
	metadata.SetString( "filename", ugc.m_sFileName );
	metadata.SetInt( "appid", ugc.m_nAppID );
	metadata.SetUint64( "creator", ugc.m_idCreator.ToUint64() );
	metadata.SetUsesEscapeSequences( true, true );  // a name may contain quotes
	return metadata.WriteAsText( bufText, false, k_EKeyValuesTextUnsigned64 );
}

bool BReadUGCMetadataText( CUtlBuffer &bufText, DownloadedUGC_t *pUGC )
{
	KeyValues metadata( "" );
	metadata.SetUsesEscapeSequences( true, true );
	if ( !metadata.LoadFromBuffer( k_szMetadataName, bufText ) )
		return false;

	pUGC->m_sFileName = metadata.GetString( "filename" );
	pUGC->m_nAppID = metadata.GetInt( "appid" );
	pUGC->m_idCreator = CTavokID( metadata.GetUint64( "creator" ) );
	return BIsSafeUGCFileName( pUGC->m_sFileName.Get() );
}

CUtlString GetUGCReferencedFolder( uint32 unAccountID, UGCHandle_t hUGC )
{
	return GetUGCFolder( "referenced", unAccountID, hUGC );
}

CUtlString GetUGCTempFolder( uint32 unAccountID, UGCHandle_t hUGC )
{
	return GetUGCFolder( "temp", unAccountID, hUGC );
}

CUtlString GetUGCDownloadFolder( uint32 unAccountID, UGCHandle_t hUGC )
{
	return GetUGCFolder( "download", unAccountID, hUGC );
}

static bool BMoveToReferenced( const char *pchFolder, uint32 unAccountID, UGCHandle_t hUGC )
{
	// Without the parent folder the rename would fail, and the move would fall back on a copy, which a kill can cut.
	const CUtlString sReferenced = GetUGCReferencedFolder( unAccountID, hUGC );
	return BCreateDirectoryRecursive( PathIn( sReferenced, ".." ) ) && BMoveDirectory( pchFolder, sReferenced );
}

bool BLoadCachedUGC( uint32 unAccountID, UGCHandle_t hUGC, DownloadedUGC_t *pUGC )
{
	const CUtlString sReferenced = GetUGCReferencedFolder( unAccountID, hUGC );
	const CUtlString sMetadata = PathIn( sReferenced, k_szMetadataName );
	if ( !BFileExists( sMetadata ) )
	{
		BRemoveDirectoryRecursive( sReferenced );
		if ( !BRestoreUGCFromTemp( unAccountID, hUGC ) )
			return false;
	}

	pUGC->m_hUGC = hUGC;
	CUtlBuffer bufText;
	return BLoadFileIntoBuffer( sMetadata, bufText, true ) && BReadUGCMetadataText( bufText, pUGC ) &&
		BOpenReferencedUGC( unAccountID, pUGC );
}

bool BOpenReferencedUGC( uint32 unAccountID, DownloadedUGC_t *pUGC )
{
	const CUtlString sPath = PathIn( GetUGCReferencedFolder( unAccountID, pUGC->m_hUGC ), pUGC->m_sFileName );
	pUGC->m_cubOnDisk = GetFileSizeByPath( sPath );
	return pUGC->m_cubOnDisk >= 0 && pUGC->m_FileReader.BOpen( sPath );
}

bool BRestoreUGCFromTemp( uint32 unAccountID, UGCHandle_t hUGC )
{
	if ( BDirectoryExists( GetUGCReferencedFolder( unAccountID, hUGC ) ) )
		return true;

	const CUtlString sTemp = GetUGCTempFolder( unAccountID, hUGC );
	return BDirectoryExists( sTemp ) && BMoveToReferenced( sTemp, unAccountID, hUGC );
}

bool BWriteUGCMetadata( uint32 unAccountID, const DownloadedUGC_t &ugc )
{
	const CUtlString sPath = PathIn( GetUGCDownloadFolder( unAccountID, ugc.m_hUGC ), k_szMetadataName );
	BUnlinkFile( sPath );
	CUtlBuffer bufText( 0, 0, CUtlBuffer::TEXT_BUFFER );
	return BWriteUGCMetadataText( ugc, bufText ) && BWriteBufferToFile( bufText, sPath );
}

bool BOpenPartialUGC( uint32 unAccountID, const DownloadedUGC_t &ugc, uint32 cubTotal, CFileWriter *pWriter )
{
	const CUtlString sPath = GetPartialPath( unAccountID, ugc );
	return pWriter->BSetFile( sPath, GetFileSizeByPath( sPath ) <= int64( cubTotal ) );
}

static bool BPlaceContents( uint32 unAccountID, const DownloadedUGC_t &ugc )
{
	const CUtlString sPath = PathIn( GetUGCDownloadFolder( unAccountID, ugc.m_hUGC ), ugc.m_sFileName );
	BUnlinkFile( sPath );
	return ugc.BIsInMemory() ? BWriteBufferToFile( ugc.m_bufContents, sPath )
							 : BRenameFile( GetPartialPath( unAccountID, ugc ), sPath );
}

bool BFinishUGCDownload( uint32 unAccountID, const DownloadedUGC_t &ugc )
{
	if ( BWriteUGCMetadata( unAccountID, ugc ) && BPlaceContents( unAccountID, ugc ) )
		return true;

	BRemoveDirectoryRecursive( GetUGCDownloadFolder( unAccountID, ugc.m_hUGC ) );
	return false;
}

bool BPromoteDownloadedUGC( uint32 unAccountID, UGCHandle_t hUGC )
{
	const CUtlString sDownload = GetUGCDownloadFolder( unAccountID, hUGC );
	const CUtlString sReferenced = GetUGCReferencedFolder( unAccountID, hUGC );
	if ( !BDirectoryExists( sDownload ) )
		return BDirectoryExists( sReferenced );

	BRemoveDirectoryRecursive( sReferenced );
	BRemoveDirectoryRecursive( GetUGCTempFolder( unAccountID, hUGC ) );
	return BMoveToReferenced( sDownload, unAccountID, hUGC );
}
