/*
 * Derives the paths of an app's record, install folder and work folders from the path of its
 * library, and inspects or cleans up those folders on disk. The two factories fix the library's
 * path, and GetPathTo puts everything below it, so a library without a path yields empty paths.
 * The free functions normalise paths and decide, with links resolved, whether one lies inside
 * another.
 */
#include "clientdll/apps/appfolders.h"

#include "core1/fileio.h"
#include "core1/pathmatch.h"
#include "core1/validate.h"

#include <algorithm>
#include <filesystem>
#include <ranges>
#include <unistd.h>

static constexpr const char *k_pchForcedLibrary = ".tavokapp";

static bool BIsPathComponent( std::string_view name )
{
	return !name.empty() && BIsRealDirEntry( name ) && name.find_first_of( "/\\" ) == name.npos;
}

// "state_10_11.patch" is a file of app 10; "state_100_11.patch" and "state_10_notes.patch" are not.
static bool BIsPatchStateFileOf( std::string_view name, AppId_t nAppID )
{
	const CFormatBuffer< 32 > strPrefix( "state_%u_", nAppID );
	if ( !name.starts_with( strPrefix.Get() ) )
		return false;

	name.remove_prefix( strPrefix.Length() );
	const size_t cDigits = name.find_first_not_of( "0123456789" );
	// After the prefix, "11.patch" has two digits and then the suffix. A name without digits gives
	// 0 and one of digits alone gives npos; both are refused.
	return cDigits != 0 && cDigits != name.npos && name.substr( cDigits ) == ".patch";
}

CAppLibrary CAppLibrary::OfBaseFolder( const char *pchBaseFolder )
{
	CAppLibrary library;
	library.m_strPath.Format( "%s/tavokapps", pchBaseFolder );
	return library;
}

CAppLibrary CAppLibrary::OfInstallFolder( const char *pchInstallFolder )
{
	CAppLibrary library;
	library.m_strPath.Format( "%s/%s", pchInstallFolder, k_pchForcedLibrary );
	library.m_strForcedFolder = pchInstallFolder;
	return library;
}

CUtlString CAppLibrary::GetPathTo( const char *pchName ) const
{
	CUtlString strPath;
	// Without this test an empty library would give "/name", a path in the root folder.
	if ( !m_strPath.IsEmpty() )
		strPath.Format( "%s/%s", m_strPath.Get(), pchName );
	return strPath;
}

CUtlString CAppLibrary::GetInstallFolder( const char *pchName ) const
{
	if ( BIsForcedFolder() )
		return m_strForcedFolder;
	return pchName && BIsPathComponent( pchName ) ? GetPathTo( CUtlStringBuilder( "common/%s", pchName ) ) : CUtlString();
}

CUtlString CAppLibrary::GetRecordFile( AppId_t nAppID ) const
{
	return GetPathTo( CUtlStringBuilder( "appmanifest_%u.acf", nAppID ) );
}

CUtlString CAppLibrary::GetStagingFolder( AppId_t nAppID ) const
{
	return GetPathTo( CUtlStringBuilder( "staging/%u", nAppID ) );
}

CUtlString CAppLibrary::GetTempFolder( AppId_t nAppID ) const
{
	return GetPathTo( CUtlStringBuilder( "temp/%u", nAppID ) );
}

CUtlString CAppLibrary::GetListOfAddedFiles( AppId_t nAppID ) const
{
	return GetPathTo( CUtlStringBuilder( "temp/%u.added", nAppID ) );
}

CUtlString CAppLibrary::GetPatchStateFile( AppId_t nAppID, DepotId_t unDepotID ) const
{
	return GetPathTo( CUtlStringBuilder( "staging/state_%u_%u.patch", nAppID, unDepotID ) );
}

void CAppLibrary::RemoveStagingFolders( AppId_t nAppID ) const
{
	if ( m_strPath.IsEmpty() )
		return;

	// The patch state goes first. If the process dies in between, no state file lists chunks that are no longer staged.
	RemovePatchStateFiles( nAppID );
	BRemoveWorkFolder( GetTempFolder( nAppID ) );
	BRemoveWorkFolder( GetStagingFolder( nAppID ) );
	RemoveIfEmpty();
}

void CAppLibrary::RemovePatchStateFiles( AppId_t nAppID, std::span< const DepotInfo_s > depotsToKeep ) const
{
	if ( m_strPath.IsEmpty() )
		return;

	const CUtlString strStaging = GetPathTo( "staging" );
	for ( CDirIterator it( strStaging, "*" ); it.BNextFile(); )
	{
		const CUtlStringBuilder strPath( "%s/%s", strStaging.Get(), it.CurrentFileName() );
		auto BIsItsFile = [&]( const DepotInfo_s &depot ) {
			// The path of each kept depot is built anew and compared whole: with depot 11 listed,
			// app 10 keeps state_10_11.patch and loses state_10_12.patch.
			return GetPatchStateFile( nAppID, depot.m_unDepotID ) == strPath.Get();
		};
		if ( BIsPatchStateFileOf( it.CurrentFileName(), nAppID ) && std::ranges::none_of( depotsToKeep, BIsItsFile ) )
			BDeleteFileExact( strPath );
	}
}

// Searches for a file such as D/mods/.tavokapp/appmanifest_10.acf, while records directly in
// D/.tavokapp are this library's own. The iterator does not follow links to folders. If the forced
// folder cannot be opened, the loop is skipped and the answer is true.
bool CAppLibrary::BHoldsOtherInstall() const
{
	if ( !BIsForcedFolder() )
		return false;

	namespace fs = std::filesystem;
	std::error_code error;
	fs::recursive_directory_iterator it( m_strForcedFolder.Get(), fs::directory_options::skip_permission_denied, error );
	for ( ; it != fs::recursive_directory_iterator(); it.increment( error ) )
	{
		const fs::path folder = it->path().parent_path();
		if ( folder.filename() == k_pchForcedLibrary && folder != m_strPath.Get() &&
			it->path().filename().string().starts_with( "appmanifest_" ) )
			return true;
	}
	return bool( error );  // it ends the loop early, and what was not searched may hold an install
}

void CAppLibrary::RemoveIfEmpty() const
{
	// rmdir fails on a folder that still has contents, so other apps' work folders survive. The
	// two subfolders have to go first, or the library's folder could not be empty. A base folder's
	// library itself stays.
	rmdir( GetPathTo( "staging" ) );
	rmdir( GetPathTo( "temp" ) );
	if ( BIsForcedFolder() )
		rmdir( m_strPath );
}

bool CAppLibrary::BIsRecord( const char *pchManifestName )
{
	constexpr std::string_view record = k_pchForcedLibrary;
	// Each component between backslashes is compared in any letter case, so "bin\.TAVOKAPP\x"
	// matches. The pieces are not terminated, so the lengths are compared first; that also rules
	// out ".tavokapp2".
	return std::ranges::any_of( std::views::split( std::string_view( pchManifestName ), '\\' ), [=]( auto name ) {
		return name.size() == record.size() && Q_strnicmp( name.data(), record.data(), record.size() ) == 0;
	} );
}

void CAppLibrary::Validate( CValidator &validator, const char * )
{
	ValidateOwned( m_strPath, m_strForcedFolder );
}

bool BRemoveWorkFolder( const char *pchFolder )
{
	std::error_code error;
	// symlink_status looks at the link itself. A link to a folder therefore is no directory here
	// and goes to unlink, which leaves its target alone.
	if ( std::filesystem::is_directory( std::filesystem::symlink_status( pchFolder, error ) ) )
	{
		BRemoveDirectoryRecursive( pchFolder );
		return true;
	}
	// A folder that was not there in the first place counts as success.
	return unlink( pchFolder ) == 0 || errno == ENOENT;
}

CUtlString NormalizeFolder( const char *pchPath )
{
	const CPathString path( pchPath && *pchPath ? pchPath : NULL );
	std::string_view folder = path.BValid() ? path.GetFullPath() : "";
	// "/games/" becomes "/games", but the root folder keeps its only slash.
	if ( folder.size() > 1 && folder.ends_with( '/' ) )
		folder.remove_suffix( 1 );
	return CUtlString( folder );
}

// With a last slash. The part that does not exist is taken as it is.
static std::string ResolveLinks( const char *pchPath )
{
	std::error_code error;
	const std::filesystem::path resolved = std::filesystem::weakly_canonical( pchPath, error );
	// Appending an empty component adds the slash. Without it, "/games/ab" would seem to lie
	// inside "/games/a".
	return ( ( error ? pchPath : resolved ) / "" ).string();
}

bool BIsInsideFolder( const char *pchPath, const char *pchFolder )
{
	return *pchPath && *pchFolder && ResolveLinks( pchPath ).starts_with( ResolveLinks( pchFolder ) );
}

CUtlString FindInsideFolder( const char *pchFolder, const char *pchName )
{
	const CPathString path( pchName, pchFolder );
	const CMatchedPath onDisk( path.GetFullPath() );
	// The test for being inside comes after matching and resolves links, so neither ".." in the
	// name nor a link in the folder can lead out.
	return access( onDisk, F_OK ) == 0 && BIsInsideFolder( onDisk, pchFolder ) ? onDisk.Get() : "";
}
