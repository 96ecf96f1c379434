#include "common/filesystem_helpers.h"

#include "core0/dbg.h"
#include "core1/KeyValues.h"
#include "core1/utlbuffer.h"

static bool BReadWholeFile( IFileSystemAccess &fileSystem, FileHandle_t hFile, CUtlBuffer &buffer )
{
	uint32 cubFile = fileSystem.Size( hFile );
	if ( cubFile >= INT32_MAX || buffer.IsReadOnly() || !buffer.EnsureCapacity( cubFile + 1 ) )
		return false;

	char *pchData = static_cast< char * >( buffer.Base() );
	bool bWhole = fileSystem.Read( pchData, cubFile, hFile ) == int( cubFile );
	if ( bWhole )
		buffer.SeekPut( CUtlBuffer::SEEK_HEAD, cubFile );
	pchData[buffer.TellPut()] = '\0';
	return bWhole;
}

bool LoadFileIntoBuffer(
	IFileSystemAccess *pFileSystem, const char *pchFileName, CUtlBuffer &buffer, bool bText, const char *pchPathID )
{
	if ( !pFileSystem || !pchFileName )
	{
		AssertMsg( false, "LoadFileIntoBuffer: NULL parameters" );
		return false;
	}

	FileHandle_t hFile = pFileSystem->Open( pchFileName, "rb", pchPathID );
	if ( !hFile )
		return false;

	buffer.Clear();
	buffer.SetBufferType( bText, bText );
	bool bWhole = BReadWholeFile( *pFileSystem, hFile, buffer );
	pFileSystem->Close( hFile );
	return bWhole;
}

bool SaveFileIntoBuffer(
	IFileSystemAccess *pFileSystem, const char *pchFileName, const CUtlBuffer &buffer, const char *pchPathID )
{
	if ( !pFileSystem || !pchFileName )
		return false;

	FileHandle_t hFile = pFileSystem->Open( pchFileName, "wb", pchPathID );
	if ( !hFile )
	{
		Msg( "SaveFileIntoBuffer: couldn't open file \"%s\" in path \"%s\".\n", pchFileName, pchPathID ? pchPathID : "NULL" );
		return false;
	}

	int cubWritten = pFileSystem->Write( buffer.Base(), buffer.TellPut(), hFile );
	pFileSystem->Close( hFile );
	return cubWritten == buffer.TellPut();
}

bool KeyValues::LoadFromFile( IFileSystemAccess *filesystem, const char *pchResourceName, const char *pchPathID )
{
	Assert( filesystem );
	CUtlBuffer bufText;
	return LoadFileIntoBuffer( filesystem, pchResourceName, bufText, true, pchPathID ) &&
		LoadFromBuffer( pchResourceName, bufText );
}

bool KeyValues::SaveToFile(
	IFileSystemAccess *pFileSystem, const char *pchFileName, const char *pchPathID, bool bAllPeers, int nFlags ) const
{
	constexpr int k_cubInitial = 1024;
	CUtlBuffer bufText( 0, k_cubInitial, CUtlBuffer::TEXT_BUFFER );
	return WriteAsText( bufText, bAllPeers, nFlags ) && SaveFileIntoBuffer( pFileSystem, pchFileName, bufText, pchPathID );
}

bool LoadKeyValuesFromFile( IFileSystemAccess *pFileSystem, const char *pchFileName, KeyValues *pTree, const char *pchPathID )
{
	return pFileSystem && pchFileName && pTree && pTree->LoadFromFile( pFileSystem, pchFileName, pchPathID );
}

bool SaveKeyValuesToFile( IFileSystemAccess *pFileSystem, const char *pchFileName, const KeyValues *pTree, const char *pchPathID,
	bool bAllPeers, bool bLowerCaseNames )
{
	int nFlags = bLowerCaseNames ? k_EKeyValuesTextLowerCaseNames : 0;
	return pTree && pTree->SaveToFile( pFileSystem, pchFileName, pchPathID, bAllPeers, nFlags );
}
