/*
 * Joins the cached manifests of a build's depots into one list of files, sorted by name digest,
 * with at most one entry for a path. BInit takes a reference to each manifest and then builds the
 * list once; the lookups and size sums read from that list. Shutdown gives the references back and
 * empties the collection, and BInit runs it both before it starts and after a failure.
 * CFilesOfOtherApps holds such a collection for the other apps in a folder.
 */
#include "clientdll/apps/depotcollection.h"

#include "clientdll/apps/appfolders.h"
#include "clientdll/apps/applicationmanager.h"
#include "clientdll/apps/applog.h"
#include "clientdll/content/contentmanifest.h"
#include "clientdll/engine/tavokengine.h"
#include "clientdll/user/user.h"
#include "core1/validate.h"

#include <algorithm>

// Without a user or a key the manifest is still asked to decrypt its names, and its answer is the
// result.
static bool BDecryptFilenames( CContentManifest &manifest, CUser *pUser )
{
	if ( !manifest.BAreFilenamesEncrypted() )
		return true;

	if ( CUtlBuffer bufKey; pUser && pUser->BGetDepotDecryptionKey( manifest.GetDepotID(), &bufKey ) )
	{
		manifest.SetEncryptionKey( bufKey );
		// Wipes the key before the buffer goes; a compiler may drop a plain memset of memory that
		// is not read again.
		explicit_bzero( bufKey.Base(), bufKey.TellPut() );
	}
	return manifest.BDecryptFilenames();
}

CDepotCollection::~CDepotCollection()
{
	AssertMsg( m_vecManifests.IsEmpty(), "CDepotCollection was not shut down" );
	Shutdown();
}

bool CDepotCollection::BInit(
	CUser *pUser, const CUtlVector< DepotInfo_s > &vecDepots, bool bDecryptFilenames, CUtlString *pstrError )
{
	// Releases an earlier build, so that a collection can be filled again. vecDepots must not be
	// this collection's own GetDepots(), because that list is emptied here.
	Shutdown();
	for ( const DepotInfo_s &depot : vecDepots )
	{
		const char *pchFailure = AddDepot( pUser, depot, bDecryptFilenames );
		if ( !pchFailure )
			continue;

		if ( pstrError )
			pstrError->Format( "%s %d_%llu", pchFailure, int32( depot.m_unDepotID ), depot.m_gidManifest );
		Shutdown();
		return false;
	}
	IndexFiles();
	return true;
}

// Returns NULL, or the beginning of an error message.
const char *CDepotCollection::AddDepot( CUser *pUser, const DepotInfo_s &depot, bool bDecryptFilenames )
{
	CContentManifest *pManifest =
		GTavokEngine().GetApplicationManager().GetCachedManifest( depot.m_unDepotID, depot.m_gidManifest );
	if ( !pManifest )
		return "No cached manifest";

	// Both are stored before the checks below, so that the Shutdown in BInit also releases a
	// manifest that fails one of them.
	m_vecDepots.AddToTail( depot );
	m_vecManifests.AddToTail( pManifest );
	if ( pManifest->GetFileMappingCount() == 0 )
		return "No files found in manifest";
	if ( bDecryptFilenames && !BDecryptFilenames( *pManifest, pUser ) )
		return "Failed to decrypt manifest";
	return NULL;
}

void CDepotCollection::IndexFiles()
{
	for ( int iDepot = 0; iDepot < m_vecManifests.Count(); iDepot++ )
	{
		for ( const CManifestFileMapping *pFile : m_vecManifests[iDepot]->GetFileMappings() )
		{
			if ( !CAppLibrary::BIsRecord( pFile->GetName() ) )
				m_vecFiles.AddToTail( { pFile->m_SHAName, iDepot, pFile } );
		}
	}

	// If several depots have a file with the same path, the file of the latest depot is sorted first. The others are removed.
	std::ranges::sort( m_vecFiles, []( const File_t &lhs, const File_t &rhs ) {
		return lhs.m_SHAName == rhs.m_SHAName ? lhs.m_iDepot > rhs.m_iDepot : lhs.m_SHAName < rhs.m_SHAName;
	} );
	// unique keeps the first entry of each digest and returns the leftover tail, which is cut off.
	// With path X in depots 0 and 2 and path Y in depot 0, the order X2, X0, Y0 becomes X2, Y0: 3
	// - 1 = 2 entries.
	m_vecFiles.SetCount( m_vecFiles.Count() - std::ranges::unique( m_vecFiles, {}, &File_t::m_SHAName ).size() );

	for ( const File_t &file : m_vecFiles )
		m_cubTotalSize += file.m_pFile->GetSize();
}

void CDepotCollection::UnifyFolders()
{
	CContentManifest::FolderSpellings_t mapSpellings;
	for ( CContentManifest *pManifest : m_vecManifests )
		pManifest->UnifyFolders( &mapSpellings );
}

void CDepotCollection::Shutdown()
{
	for ( const DepotInfo_s &depot : m_vecDepots )
		GTavokEngine().GetApplicationManager().ReleaseCachedManifest( depot.m_gidManifest );
	m_vecDepots.Purge();
	m_vecManifests.Purge();
	m_vecFiles.Purge();
	m_cubTotalSize = 0;
}

CContentManifest *CDepotCollection::GetManifest( DepotId_t unDepotID ) const
{
	const auto ppManifest = std::ranges::find( m_vecManifests, unDepotID, &CContentManifest::GetDepotID );
	return ppManifest != m_vecManifests.end() ? *ppManifest : NULL;
}

const CManifestFileMapping *CDepotCollection::FindFileMapping( const CManifestFileMapping *pFile ) const
{
	return FindFileMapping( pFile->m_SHAName );
}

const CManifestFileMapping *CDepotCollection::FindFileMapping( const CSHA &shaName ) const
{
	// lower_bound gives the first entry whose digest is not less, which may be another file or the
	// end, so equality is tested as well. This needs the order that IndexFiles leaves.
	const File_t *pFound = std::ranges::lower_bound( m_vecFiles, shaName, std::less(), &File_t::m_SHAName );
	return pFound != m_vecFiles.end() && pFound->m_SHAName == shaName ? pFound->m_pFile : NULL;
}

uint64 CDepotCollection::GetAllFileMappings( CUtlVector< const CManifestFileMapping * > *pvecFiles ) const
{
	for ( const File_t &file : m_vecFiles )
		pvecFiles->AddToTail( file.m_pFile );
	return m_cubTotalSize;
}

uint64 CDepotCollection::GetDepotFileMappings( DepotId_t unDepotID, CUtlVector< const CManifestFileMapping * > *pvecFiles ) const
{
	const CContentManifest *pManifest = GetManifest( unDepotID );
	if ( !pManifest )
		return 0;

	uint64 cubFiles = 0;
	for ( const CManifestFileMapping *pFile : pManifest->GetFileMappings() )
	{
		// Comparing pointers tells whether this depot's file won its path. If depot 1 replaces a
		// file of depot 0, the lookup for depot 0 returns the file of depot 1. A record that
		// IndexFiles left out gives NULL, and is skipped too.
		if ( FindFileMapping( pFile ) != pFile )
			continue;

		pvecFiles->AddToTail( pFile );
		cubFiles += pFile->GetSize();
	}
	return cubFiles;
}

uint64 CDepotCollection::GetTotalSize( uint64 *pcubManifests ) const
{
	if ( pcubManifests )
	{
		*pcubManifests = 0;
		for ( const CContentManifest *pManifest : m_vecManifests )
			*pcubManifests += pManifest->GetTotalSize();
	}
	return m_cubTotalSize;
}

DEFINE_VALIDATE( CDepotCollection, m_vecDepots, m_vecManifests, m_vecFiles )

void CFilesOfOtherApps::Init( const CTavokClientApp &app )
{
	// Files are compared by digest, so neither a user nor decrypted names are needed. If BInit
	// fails, BMayRemove refuses every file.
	m_bKnown = m_depots.BInit( NULL, GTavokEngine().GetApplicationManager().GetDepotsOfOtherAppsInFolder( app ), false, NULL );
	if ( !m_bKnown )
		ContentLog( "App %u removes no file: the manifest of another app in its folder is lost", app.GetAppID() );
}
