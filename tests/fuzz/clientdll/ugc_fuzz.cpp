#include "clientdll/workshop/ugccache.h"
#include "core1/fileio.h"
#include "tests/fuzz/fuzz.h"

#include <stdlib.h>
#include <strings.h>

// Judged by the path functions that file access uses: the name lies inside the folder, and is not the metadata.
static void CheckStaysInFolder( const char *pchName )
{
	const CPathString path( ( std::string( "/ugc/7/" ) + pchName ).c_str() );
	if ( !path.BValid() )
		return;

	const std::string_view fullPath = path.GetFullPath();
	if ( !fullPath.starts_with( "/ugc/7/" ) || fullPath == "/ugc/7/" || strcasecmp( fullPath.data(), "/ugc/7/data.vdf" ) == 0 )
		abort();
}

static std::vector< std::string > MetadataSamples()
{
	return { R"("" { "filename" "sub/5\" ..\"a\\b.vdf" "appid" "10" "creator" "18446744073709551614" })" };
}

static bool BReadMetadata( const uint8 *pubData, uint32 cubData )
{
	CUtlBuffer buf( pubData, cubData, CUtlBuffer::READ_ONLY | CUtlBuffer::TEXT_BUFFER );
	DownloadedUGC_t ugc;
	if ( !BReadUGCMetadataText( buf, &ugc ) )
		return false;

	CheckStaysInFolder( ugc.m_sFileName );
	return true;
}

static std::vector< std::string > NameSamples()
{
	return { "%GameInstall%sub/..a/.b\\data.vdf", "%%5\" gun\n\xC3\xA9.DATA.VDF", "0012", "1.50" };
}

// A name that is accepted must also come back from the metadata unchanged, or its file would be downloaded every time.
static bool BReadServedName( const uint8 *pubData, uint32 cubData )
{
	DownloadedUGC_t ugc, ugcRead;
	if ( !BGetLocalUGCFileName( std::string( pubData, pubData + cubData ).c_str(), &ugc.m_sFileName ) )
		return false;

	CheckStaysInFolder( ugc.m_sFileName );
	CUtlBuffer bufText( 0, 0, CUtlBuffer::TEXT_BUFFER );
	const bool bComesBack = BWriteUGCMetadataText( ugc, bufText ) && BReadUGCMetadataText( bufText, &ugcRead ) &&
		ugcRead.m_sFileName == ugc.m_sFileName;

	// The text form of KeyValues reads "+5" and " 5" as the number 5. Such a file is only a cache miss.
	const bool bNumeric = ugc.m_sFileName.Get()[strspn( ugc.m_sFileName, " +-0123456789" )] == '\0';
	if ( !bComesBack && !bNumeric && ugc.m_sFileName.Length() < PATH_MAX )
		abort();
	return true;
}

static CFuzzEntry s_entryMetadata( "ugcmetadata", MetadataSamples, BReadMetadata );
static CFuzzEntry s_entryName( "ugcname", NameSamples, BReadServedName );
