// The first step of a build: walks the local folders, and lists what goes into the depot. It runs on a pool thread.

#include "clientdll/content/builder/depotbuilder.build.h"

#include "core1/fileio.h"
#include "core1/pathmatch.h"
#include "core1/zprofscope.h"

#include <algorithm>
#include <fcntl.h>
#include <pcrecpp.h>
#include <sys/stat.h>
#include <unistd.h>

namespace
{
CUtlString JoinPath( const char *pchFolder, const char *pchName, char chSeparator = '/' )
{
	return WithSingleSeparators( CUtlStringBuilder( "%s\\%s", pchFolder, pchName ), chSeparator );
}

// True for a link that leads back to a folder on its own path. Following it would never end.
bool BIsOwnAncestor( const char *pchFolder )
{
	std::string strPath = CMatchedPath( pchFolder ).Get();
	struct stat folder, ancestor;
	if ( stat( strPath.c_str(), &folder ) != 0 )
		return false;

	for ( size_t iSlash; ( iSlash = strPath.rfind( '/' ) ) != strPath.npos; )
	{
		strPath.resize( iSlash );
		if ( stat( iSlash ? strPath.c_str() : "/", &ancestor ) == 0 && ancestor.st_dev == folder.st_dev &&
			ancestor.st_ino == folder.st_ino )
			return true;
	}
	return false;
}

// Whether a file of the output folder was written by a build. That folder can also be the content root, and is so by default.
// Chunking the chunk store, which grows with each new chunk, would go on until the disk is full.
bool BIsBuildOutput( const char *pchName )
{
	return pcrecpp::RE( R"(depot_build_\d+\.log|\d+_depotcache_\d+\.cs[dm]|\d+_(\d+|preview)\.manifest(\.txt)?)" )
		.FullMatch( pchName );
}

// True for a folder that exists, but whose entries cannot be listed or examined. CDirIterator would show it as empty, or
// its files with size 0.
bool BIsUnreadableFolder( const char *pchFolder )
{
	const CUtlStringBuilder strInside( "%s/.", CMatchedPath( pchFolder ).Get() );
	return faccessat( AT_FDCWD, strInside, R_OK, AT_EACCESS ) != 0 && errno == EACCES;
}

// Returns "bin\a" for the depot paths "bin\a" and ".\bin\a", which lead to one file.
const char *WithoutTopFolder( const char *pchDepotPath )
{
	return strncmp( pchDepotPath, ".\\", 2 ) == 0 ? pchDepotPath + 2 : pchDepotPath;
}
}  // namespace

bool CDepotBuild::BBuildFileListing()
{
	ZPROF_SCOPE( "CDepotBuild::BBuildFileListing", ClientDLL );
	Log( "Building file listing for depot %u ...", m_uDepotID );
	for ( const DepotFileMapping_t &mapping : m_vecFileMappings )
	{
		if ( !BFileExists( mapping.m_strLocalFolder ) )
			Log( "WARNING: Local mapping %s does not exist!", mapping.m_strLocalFolder.Get() );
	}

	Assert( m_mapFileListing.Count() == 0 );
	for ( const auto &[strLocalFolder, strFilePattern, strDepotPath, bRecursive] : m_vecFileMappings )
	{
		const int cBefore = m_mapFileListing.Count();
		if ( !BAddFilesForMapping( strLocalFolder, strFilePattern, strDepotPath, bRecursive ) )
			return false;
		Log( "Found %u files for mapping: %s %s -> %s", m_mapFileListing.Count() - cBefore, strLocalFolder.Get(),
			strFilePattern.Get(), strDepotPath.Get() );
	}

	uint64 cubTotal = 0;
	for ( const auto &entry : m_mapFileListing )
		cubTotal += entry.elem.m_ulSize;
	Log( "Found %u files (%u MB) for depot %u", m_mapFileListing.Count(), uint32( cubTotal >> 20 ), m_uDepotID );
	return m_mapFileListing.Count() > 0;
}

// The pattern selects files only: a recursive mapping lists every folder that is not excluded.
bool CDepotBuild::BAddFilesForMapping(
	const char *pchLocalFolder, const char *pchFilePattern, const char *pchDepotPath, bool bRecursive )
{
	// Publishing the folder as empty would delete its files on the players' machines.
	if ( BIsUnreadableFolder( pchLocalFolder ) )
		return BFail( "Error! Failed to read folder \"%s\": %m.", pchLocalFolder );

	const CWildcardPath pattern( JoinPath( pchLocalFolder, pchFilePattern ) );
	const bool bOutputFolder = BIsSameFile( pchLocalFolder, m_strOutputFolder );
	for ( CDirIterator it( pchLocalFolder, "*" ); it.BNextFile(); )
	{
		DepotBuildFile_t file;
		file.m_strFullLocalPath = JoinPath( pchLocalFolder, it.CurrentFileName() );
		const char *pchLocalPath = file.m_strFullLocalPath;
		const bool bFolder = it.BCurrentIsDir();
		AssertAs( bFolder || BFileExists( pchLocalPath ), "BFileExists( strFullLocalFilePath )" );
		const bool bMapped = bFolder ? bRecursive : pattern.BMatches( pchLocalPath );
		const bool bBuildOutput = bOutputFolder && BIsBuildOutput( it.CurrentFileName() );
		if ( !bMapped || bBuildOutput || BIsExcluded( pchLocalPath ) )
			continue;

		file.m_strDepotPath = JoinPath( pchDepotPath, it.CurrentFileName(), '\\' );
		file.m_ulSize = bFolder ? 0 : std::max< int64 >( it.CurrentFileLength(), 0 );
		file.m_unFlags = bFolder ? k_EDepotFileFlagDirectory : GetAttributes( pchLocalPath );
		if ( !BAddToListing( file ) )
			return false;
		if ( bFolder && !BIsOwnAncestor( pchLocalPath ) &&
			!BAddFilesForMapping( pchLocalPath, pchFilePattern, file.m_strDepotPath, true ) )
			return false;
	}
	return true;
}

// Two mappings may lead to one depot path only if they bring the same content. The entry of the first one stays, with its
// spelling of the path.
bool CDepotBuild::BAddToListing( const DepotBuildFile_t &file )
{
	const char *pchKey = WithoutTopFolder( file.m_strDepotPath );
	const DepotBuildFile_t *pListed = m_mapFileListing.FindElement( pchKey );
	if ( !pListed )
	{
		m_mapFileListing.Insert( pchKey, file );
		return true;
	}

	const bool bSame = pListed->m_unFlags == file.m_unFlags && pListed->m_ulSize == file.m_ulSize &&
		( file.m_ulSize == 0 || pListed->m_strFullLocalPath == file.m_strFullLocalPath );
	return bSame ||
		BFail( "Error! Colliding file mapping of \"%s\" and \"%s\".", pListed->m_strFullLocalPath.Get(),
			file.m_strFullLocalPath.Get() );
}

bool CDepotBuild::BIsExcluded( const char *pchLocalPath ) const
{
	return std::ranges::any_of( m_vecFileExclusions, [=]( const CWildcardPath &path ) { return path.BMatches( pchLocalPath ); } );
}

uint32 CDepotBuild::GetAttributes( const char *pchLocalPath ) const
{
	uint32 unAttributes = 0;
	for ( const DepotFileProperties_t &properties : m_vecFileProperties )
	{
		if ( properties.m_path.BMatches( pchLocalPath ) )
			unAttributes |= properties.m_unAttributes;
	}
	return unAttributes;
}
