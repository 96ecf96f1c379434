/*
 * Resolves manifest names to paths on disk, and moves, prunes and checks the space for files. A
 * lookup walks the parent folders one component at a time and then adds the last name, each
 * through BAppendName, which tries the given spelling before it searches a listing of the folder.
 * The resolved parent and the listings stay in the object between calls, so names grouped by
 * folder cost least.
 */
#include "clientdll/apps/update/installfolder.h"

#include "core1/fileio.h"

#include <algorithm>
#include <dirent.h>
#include <filesystem>
#include <memory>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

static std::vector< std::string > ListFolder( const char *pchFolder )
{
	std::vector< std::string > vecNames;
	const std::unique_ptr< DIR, int ( * )( DIR * ) > pDir( opendir( pchFolder ), closedir );
	while ( const dirent *pEntry = pDir ? readdir( pDir.get() ) : NULL )
	{
		if ( BIsRealDirEntry( pEntry->d_name ) )
			vecNames.push_back( pEntry->d_name );
	}
	return vecNames;
}

static std::string ToLower( std::string strName )
{
	_strlwr( strName.data() );
	return strName;
}

// The empty m_strParent matches a name without a slash, which is thus looked up directly in
// m_strFolder.
CInstallFolder::CInstallFolder( const char *pchFolder )
	: m_strFolder( pchFolder + std::string( "/" ) ), m_strParentOnDisk( m_strFolder )
{}

CUtlString CInstallFolder::FindPath( const char *pchManifestName, bool *pbExists )
{
	std::string strName = pchManifestName;
	std::ranges::replace( strName, '\\', '/' );
	const size_t cchParent = strName.rfind( '/' ) + 1;  // 0 without a slash
	// For "Bin\Sub\a.dll" the parent is "Bin/Sub/", and the loop resolves "Bin", then "Sub". A
	// following "Bin\Sub\b.dll" skips the loop.
	if ( strName.compare( 0, cchParent, m_strParent ) != 0 )
	{
		m_strParent = strName.substr( 0, cchParent );
		m_strParentOnDisk = m_strFolder;
		m_bParentExists = true;
		for ( size_t iBegin = 0; iBegin < cchParent; )
		{
			const size_t iEnd = strName.find( '/', iBegin );
			// Once a component is missing the flag stays false, and deeper ones are appended
			// without asking the disk.
			m_bParentExists = BAppendName( m_strParentOnDisk, strName.substr( iBegin, iEnd - iBegin ), m_bParentExists );
			m_strParentOnDisk += '/';
			iBegin = iEnd + 1;
		}
	}

	std::string strPath = m_strParentOnDisk;
	const bool bExists = BAppendName( strPath, strName.substr( cchParent ), m_bParentExists );
	if ( pbExists )
		*pbExists = bExists;
	return strPath.c_str();
}

// Adds a name to the path of its folder, as the disk spells it. Returns whether the folder has such an entry.
bool CInstallFolder::BAppendName( std::string &strPath, const std::string &strName, bool bFolderExists )
{
	const std::string strFolder = strPath;
	strPath += strName;
	if ( !bFolderExists )
		return false;
	if ( BEntryExists( strPath.c_str() ) )
		return true;

	// A listing is not refreshed: an entry created after it was read is found only by its exact
	// spelling, through the check above.
	const auto [itFolder, bNewFolder] = m_mapListings.try_emplace( strFolder );
	Listing_t &listing = itFolder->second;
	if ( bNewFolder )
	{
		for ( const std::string &strEntry : ListFolder( strFolder.c_str() ) )
			listing.emplace( ToLower( strEntry ), strEntry );
	}

	const auto itName = listing.find( ToLower( strName ) );
	if ( itName == listing.end() )
		return false;
	strPath = strFolder + itName->second;
	return true;
}

bool BEntryExists( const char *pchPath )
{
	struct stat status;
	return lstat( pchPath, &status ) == 0;
}

bool BMoveFileExact( const char *pchFrom, const char *pchTo )
{
	if ( BRenameFileExact( pchFrom, pchTo ) )
		return true;

	// A kill may leave half a copy, which the next move to this name deletes.
	const CUtlStringBuilder strCopy( "%s.tavokcopy", pchTo );
	// The copy lies beside the target, so the rename below stays within one file system and
	// replaces the target in one step.
	if ( !BEntryExists( pchFrom ) || !BDeleteFileExact( strCopy ) || !BCopyFileExact( pchFrom, strCopy, true ) )
		return false;

	// A file that is mounted by itself, as in a container, can only be overwritten.
	const bool bMoved = rename( strCopy, pchTo ) == 0 || ( errno == EBUSY && BCopyFileExact( strCopy, pchTo, false ) );
	unlink( strCopy );
	if ( bMoved )
		unlink( pchFrom );
	return bMoved;
}

void PruneFolder( const char *pchFolder, const ShouldDeleteFunc_t &fnShouldDelete )
{
	namespace fs = std::filesystem;
	std::error_code error;
	// On an error the iterator becomes the end iterator, so the walk of an unreadable folder stops
	// without a report.
	for ( fs::directory_iterator it( pchFolder, error ); it != fs::directory_iterator(); it.increment( error ) )
	{
		// The listing tells the type, so this does not ask the disk for each entry.
		const bool bIsFolder = !it->is_symlink( error ) && it->is_directory( error );
		const std::string strPath = it->path();
		if ( bIsFolder )
			PruneFolder( strPath.c_str(), fnShouldDelete );
		if ( fnShouldDelete( strPath.c_str(), bIsFolder ) )
			remove( strPath.c_str() );
	}
}

bool BGetFreeSpaceForFolder( const char *pchFolder, uint64 *pcubFree )
{
	std::string strPath = pchFolder;
	// With only "/a" on disk, "/a/b/c" shrinks to "/a/b" and then to "/a".
	while ( access( strPath.c_str(), F_OK ) != 0 )
	{
		const size_t iSlash = strPath.rfind( '/' );
		if ( iSlash == strPath.npos || strPath == "/" )
			return false;
		// For "/a" the slash is at 0, and the minimum length of 1 keeps the root.
		strPath.resize( std::max< size_t >( iSlash, 1 ) );
	}
	return BGetFreeDiskSpace( strPath.c_str(), pcubFree );
}
