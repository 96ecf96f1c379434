#include "clientdll/cloud/remotestoragenames.h"
#include "tests/fuzz/fuzz.h"

#include <filesystem>
#include <stdlib.h>

static std::vector< std::string > Samples()
{
	return { "saves/slot1.sav", "%GameInstall%\\a\\..\\b/./c", "%%odd%name", "/a/b/../../..c", std::string( 199, 'n' ) };
}

// A name that is accepted lies below its root, and comes back unchanged from the way to the server and back.
static bool BReadName( const uint8 *pubData, uint32 cubData )
{
	const std::string strText( pubData, pubData + cubData );
	ERemoteStorageFileRoot eRoot, eRootAgain;
	const char *pchName;
	ParseRootedFileName( strText.c_str(), &eRoot, &pchName );
	const CRemoteStorageFilename name( pchName );
	if ( !BIsUsableFileRoot( eRoot ) || !name.IsValid() )
		return false;

	const std::string strPath = ( std::filesystem::path( "/root" ) / name.Get() ).lexically_normal();
	if ( strPath != std::string( "/root/" ) + name.Get() || strpbrk( name.Get(), "\\:*\"<>|" ) )
		abort();

	const CUtlString sRooted = FormatRootedFileName( eRoot, name.Get() );
	ParseRootedFileName( sRooted, &eRootAgain, &pchName );
	if ( eRootAgain != eRoot || name != pchName || sRooted.Length() > 255 )
		abort();
	return true;
}

static CFuzzEntry s_entry( "cloudname", Samples, BReadName );
