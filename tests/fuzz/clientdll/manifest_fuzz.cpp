#include "clientdll/content/contentmanifest.h"
#include "common/zip/zipbuffer.h"
#include "core1/checksum_crc.h"
#include "tests/fuzz/fuzz.h"

#include <stdlib.h>

static const CUtlBuffer s_bufKey( "a depot key of thirty-two bytes.", 32, CUtlBuffer::READ_ONLY );

// The samples are unpacked: the archive has an entry of its own.
static std::string Sections( bool bEncrypted )
{
	CContentManifest manifest;
	for ( const char *pchName : { "Bin", "Bin\\..game", "readme.txt" } )
	{
		CManifestFileMapping *pFile = manifest.AddFile( pchName, 30, 0, {} );
		for ( int i = 0; i < 3; i++ )
		{
			if ( !manifest.AddChunk( pFile, CContentManifest::GetNameDigest( pchName + i % 2 ), 1, 10 * i, 10, 48 ) )
				abort();
		}
	}
	if ( bEncrypted )
		manifest.SetEncryptionKey( s_bufKey );

	CUtlBuffer buf;
	const CUtlBuffer &bufPacked = manifest.GetSerializedManifest( k_nManifestVersion );
	if ( !manifest.BFinalizeManifest( k_nManifestVersion, NULL ) ||
		!BDecompressBuffer( bufPacked.Base(), bufPacked.TellPut(), &buf ) )
		abort();
	return std::string( buf.PeekRemaining() );
}

static std::vector< std::string > Samples()
{
	return { Sections( false ), Sections( true ) };
}

// Without this, no change to the list of files would get past its CRC, which stands just before the list's marker.
static void RepairCRC( std::string &strSections )
{
	const size_t iFiles = strSections.find( "MFIL" ), iSignature = strSections.rfind( "MSIG" );
	if ( iFiles < 4 || iFiles == strSections.npos || iSignature == strSections.npos || iSignature < iFiles + 8 )
		return;
	const uint32 cubFiles = iSignature - iFiles - 8;
	const CRC32_t crc = CRC32_ProcessSingleBuffer( &strSections[iFiles + 8], cubFiles );
	memcpy( &strSections[iFiles - 4], &crc, 4 );
	memcpy( &strSections[iFiles + 4], &cubFiles, 4 );
}

static bool BReadManifest( const uint8 *pubData, uint32 cubData )
{
	std::string strSections( pubData, pubData + cubData );
	RepairCRC( strSections );
	CUtlBuffer bufPacked;
	if ( ECompressGzip( strSections.data(), strSections.size(), &bufPacked, 0 ) != k_EResultOK )
		return false;

	CContentManifest manifest;
	manifest.SetEncryptionKey( s_bufKey );
	if ( !manifest.BLoadFromCompressedBuffer( bufPacked.Base(), bufPacked.TellPut(), NULL ) || !manifest.BDecryptFilenames() )
		return false;

	for ( const CManifestFileMapping *pFile : manifest.GetFileMappings() )
	{
		if ( strstr( CUtlStringBuilder( "%s/", pFile->GetPathIn( "app" ).Get() ), "/../" ) ||
			manifest.FindFileMapping( pFile->GetName() ) != pFile )
			abort();
		for ( const CManifestChunkData &chunk : pFile->m_vecChunks )
		{
			if ( !pFile->FindChunkBySHA( chunk.m_SHA ) || !manifest.FindChunkBySHA( chunk.m_SHA ) )
				abort();
		}
	}
	return true;
}

static CFuzzEntry s_entry( "manifest", Samples, BReadManifest );
