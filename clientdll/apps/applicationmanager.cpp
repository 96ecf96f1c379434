/*
 * Keeps the known apps, the list of base folders and a cache of depot manifests, and ties them to
 * records, settings and manifest files on disk. SetUniverse loads the base folders and scans their
 * libraries, or only the forced install folder if one is set. App objects that a scan displaces
 * move to m_vecReplacedApps instead of being destroyed, and Release frees them. Cached manifests
 * are counted by their users and leave memory only when they can be read from disk again.
 */
#include "clientdll/apps/applicationmanager.h"

#include "clientdll/apps/applog.h"
#include "clientdll/content/contentmanifest.h"
#include "clientdll/engine/config/configstore.h"
#include "clientdll/engine/tavokengine.h"
#include "common/settings/clientdirectories.h"
#include "core0/pathtools.h"
#include "core1/convar.h"
#include "core1/fileio.h"
#include "core1/validate.h"

#include <algorithm>
#include <limits.h>

static ConVar s_DepotCacheFolder( "@DepotCacheFolder", "", FCVAR_NONE, "Replaces the folder \"depotcache\" beside the library" );

static void PrintAppStatusCommand( uintptr_t, CConCommandArgs &, ConCommand * )
{
	GTavokEngine().RunOnMainLoop( [] {
		for ( const auto &[nAppID, pApp] : GTavokEngine().GetApplicationManager().GetApplications() )
		{
			if ( pApp->BIsInstalled() )
				Msg( "AppID %u (%s): %s\n", nAppID, pApp->GetAppName().Get(), FormatAppState( pApp->GetState() ).Get() );
		}
	} );
}
static ConCommand s_commandAppStatus( "app_status", PrintAppStatusCommand, "Lists the installed apps with their states" );

static CUtlStringBuilder GetBaseFolderKey( int iBaseFolder )
{
	return CUtlStringBuilder( "Software\\Zorvo\\Tavok\\LibraryFolders\\%u", iBaseFolder );
}

static bool BIsSameFolder( const char *pchFolder1, const char *pchFolder2 )
{
	// Two folders are the same if each lies inside the other. As links are resolved, a folder and
	// a link to it count as one; an empty path equals nothing.
	return BIsInsideFolder( pchFolder1, pchFolder2 ) && BIsInsideFolder( pchFolder2, pchFolder1 );
}

static CUtlString GetManifestFile( DepotId_t unDepotID, GID_t gidManifest )
{
	CUtlString strPath;
	CApplicationManager::GetDepotCacheFolder( &strPath );
	// The depot ID is written as a signed number, so 4294967295 appears as -1. Reading and writing
	// share this function; another format would no longer find the files already cached.
	strPath.AppendFormat( "/%d_%llu.manifest", int32( unDepotID ), gidManifest );
	return strPath;
}

CApplicationManager::CApplicationManager() = default;
CApplicationManager::~CApplicationManager() = default;

CTavokClientApp *CApplicationManager::GetApplication( AppId_t nAppID ) const
{
	const std::unique_ptr< CTavokClientApp > *ppApp = m_mapApps.FindElement( nAppID );
	return ppApp ? ppApp->get() : NULL;
}

CTavokClientApp *CApplicationManager::GetInstalledApplication( AppId_t nAppID ) const
{
	// The table also holds apps that are not installed, so being found is not enough.
	CTavokClientApp *pApp = GetApplication( nAppID );
	return pApp && pApp->BIsInstalled() ? pApp : NULL;
}

CTavokClientApp &CApplicationManager::GetOrCreateApplication( AppId_t nAppID )
{
	// A new ID gets an empty pointer, which is filled here. The app itself lies on the heap, so
	// the returned reference stays good when the map grows.
	std::unique_ptr< CTavokClientApp > &pApp = m_mapApps.FindOrInsert( nAppID );
	if ( !pApp )
		pApp = std::make_unique< CTavokClientApp >( nAppID );
	return *pApp;
}

bool CApplicationManager::GetAppInstallFolder( AppId_t nAppID, CUtlString *pstrFolder ) const
{
	// Cleared first, so that an unknown app leaves no old path in the caller's string.
	pstrFolder->Clear();
	const CTavokClientApp *pApp = GetApplication( nAppID );
	return pApp && pApp->GetInstallDir( pstrFolder );
}

EAppUpdateError CApplicationManager::EBeginInstall( AppId_t nAppID, int iBaseFolder, const char *pchFolderName )
{
	if ( !m_vecBaseFolders.IsValidIndex( iBaseFolder ) )
		return k_EAppUpdateErrorInvalidInstallPath;

	// A forced install folder takes precedence over the chosen base folder, though the index must
	// be valid in either case.
	const CAppLibrary library = m_strForcedInstallFolder.IsEmpty() ? CAppLibrary::OfBaseFolder( m_vecBaseFolders[iBaseFolder] )
																   : CAppLibrary::OfInstallFolder( m_strForcedInstallFolder );
	const CUtlString strFolder = library.GetInstallFolder( pchFolderName );
	// An unusable name, such as "..", has given an empty path. A forced folder is not tested for
	// being taken, so several apps may share it. The app is only created after these tests, so a
	// refused install adds no entry to the table.
	if ( strFolder.IsEmpty() || ( !library.BIsForcedFolder() && BIsInstallFolderTaken( strFolder ) ) )
	{
		ContentLog( "App %u cannot get the folder \"%s\": the name is invalid, or another app has it", nAppID,
			pchFolderName ? pchFolderName : "" );
		return k_EAppUpdateErrorInvalidInstallPath;
	}
	return GetOrCreateApplication( nAppID ).EBeginInstall( library, strFolder );
}

// File functions find a folder in any letter case, so "Game" and "game" would be one folder.
bool CApplicationManager::BIsInstallFolderTaken( const char *pchFolder ) const
{
	for ( const auto &[nAppID, pApp] : m_mapApps )
	{
		if ( CUtlString strTaken; pApp->GetInstallDir( &strTaken ) && Q_stricmp( strTaken, pchFolder ) == 0 )
			return true;
	}
	return false;
}

// Refuses if anything that must survive is the app's folder or lies below it: a base folder, the
// home folder, Tavok's own folder or another app's folder. The direction matters: with the home
// folder /home/u, an app in /home/u/game may be deleted whole, while an app installed in /home/u
// itself may not.
bool CApplicationManager::BMayDeleteWholeInstallFolder( const CTavokClientApp &app ) const
{
	CUtlString strFolder;
	if ( !app.GetInstallDir( &strFolder ) )
		return false;

	CUtlVector< CUtlString > vecProtected;
	vecProtected.AddVectorToTail( m_vecBaseFolders );
	char rgchHome[PATH_MAX];
	if ( Plat_GetHomeFolder( rgchHome, sizeof( rgchHome ) ) )
		vecProtected.AddToTail( rgchHome );
	vecProtected.AddToTail( GTavokEngine().GetInstallPath() );
	for ( const auto &[nAppID, pOther] : m_mapApps )
	{
		if ( CUtlString strOther; nAppID != app.GetAppID() && pOther->GetInstallDir( &strOther ) )
			vecProtected.AddToTail( std::move( strOther ) );
	}
	return std::ranges::none_of( vecProtected, [&]( const char *pchPath ) { return BIsInsideFolder( pchPath, strFolder ); } );
}

// Collects the mounted depots of other apps with exactly the same install folder. Apps that are
// being uninstalled are left out, so their depots do not count as still in use. A depot that two
// apps mount appears twice.
CUtlVector< DepotInfo_s > CApplicationManager::GetDepotsOfOtherAppsInFolder( const CTavokClientApp &app ) const
{
	CUtlVector< DepotInfo_s > vecDepots;
	CUtlString strFolder, strOther;
	app.GetInstallDir( &strFolder );
	for ( const auto &[nAppID, pOther] : m_mapApps )
	{
		if ( nAppID != app.GetAppID() && !pOther->BHasAnyState( k_EAppStateUninstalling ) && pOther->GetInstallDir( &strOther ) &&
			strOther == strFolder )
			vecDepots.AddVectorToTail( pOther->GetMountedDepots() );
	}
	return vecDepots;
}

void CApplicationManager::SaveChangedApps()
{
	// A job writes the record at the points where it matches the files on disk.
	for ( const auto &[nAppID, pApp] : m_mapApps )
	{
		// An app in the middle of a job keeps its unsaved mark, and a later call can write it.
		if ( pApp->BHasUnsavedChanges() && !pApp->BHasAnyState( k_unAppStatesOfJobs ) )
			pApp->WriteAppState();
	}
}

// Entry 0 is the user's base folder and does not come from the store. The others are read from
// keys 1, 2 and so on until one is missing or empty, so a gap ends the list: with keys 1 and 3
// set, only 1 is loaded.
void CApplicationManager::LoadBaseFolders()
{
	m_vecBaseFolders.RemoveAll();
	CUtlString strFolder = NormalizeFolder( GetUserBaseFolder() );
	while ( !strFolder.IsEmpty() )
	{
		m_vecBaseFolders.AddToTail( strFolder );
		strFolder = NormalizeFolder( GTavokEngine().GetConfigStore().GetString(
			k_EConfigStoreInstall, GetBaseFolderKey( m_vecBaseFolders.Count() ), "" ) );
	}
}

void CApplicationManager::SaveBaseFolders() const
{
	CConfigStore &store = GTavokEngine().GetConfigStore();
	for ( int i = 1; i < m_vecBaseFolders.Count(); i++ )
		store.SetString( k_EConfigStoreInstall, GetBaseFolderKey( i ), m_vecBaseFolders[i] );
	// Removing the key after the last entry marks the end for LoadBaseFolders. Going from three
	// folders to two rewrites key 1 and removes key 2. One removal is enough because the list
	// shrinks by one folder at a time.
	store.RemoveKey( k_EConfigStoreInstall, GetBaseFolderKey( m_vecBaseFolders.Count() ) );
}

// Returns the new index, or -1 if the path is unusable, the same folder is already listed under
// some name, or the library cannot be created in it.
int CApplicationManager::AddBaseFolder( const char *pchPath )
{
	const CUtlString strFolder = NormalizeFolder( pchPath );
	if ( strFolder.IsEmpty() ||
		std::ranges::any_of( m_vecBaseFolders, [&]( const char *pchListed ) { return BIsSameFolder( pchListed, strFolder ); } ) )
		return -1;

	const CAppLibrary library = CAppLibrary::OfBaseFolder( strFolder );
	if ( !BCreateDirectoryRecursive( library.GetPath() ) || !BDirectoryExists( library.GetPath() ) )
		return -1;

	const int iBaseFolder = m_vecBaseFolders.AddToTail( strFolder );
	SaveBaseFolders();
	// While an install folder is forced, only its own library counts, as in RescanApps.
	if ( m_strForcedInstallFolder.IsEmpty() )
		ScanLibrary( library );
	return iBaseFolder;
}

// Entry 0 stays, and so does a folder whose library an app in the table still uses. Later folders
// move down by one index, so an index obtained earlier may then mean another folder.
bool CApplicationManager::BRemoveBaseFolder( int iBaseFolder )
{
	if ( iBaseFolder == 0 || !m_vecBaseFolders.IsValidIndex( iBaseFolder ) )
		return false;

	const CAppLibrary library = CAppLibrary::OfBaseFolder( m_vecBaseFolders[iBaseFolder] );
	for ( const auto &[nAppID, pApp] : m_mapApps )
	{
		if ( strcmp( pApp->GetLibrary().GetPath(), library.GetPath() ) == 0 )
			return false;
	}

	m_vecBaseFolders.Remove( iBaseFolder );
	SaveBaseFolders();
	return true;
}

bool CApplicationManager::ForceInstallDirOverride( const char *pchPath )
{
	const CUtlString strFolder = NormalizeFolder( pchPath );
	if ( strFolder.IsEmpty() )
		return false;
	if ( BIsSameFolder( strFolder, GTavokEngine().GetInstallPath() ) )
	{
		Msg( "Please set the game install path to something other than the Tavok install folder\n" );
		return false;
	}

	// The exchange returns the former folder, so setting the same one again succeeds without a new
	// scan.
	if ( std::exchange( m_strForcedInstallFolder, strFolder ) != strFolder )
		RescanApps();
	return true;
}

void CApplicationManager::RescanApps()
{
	// Changes have to be written first, since SaveChangedApps does not look at apps that have left
	// the table.
	SaveChangedApps();
	for ( int i = m_mapApps.FirstInorder(), iNext; i != m_mapApps.InvalidIndex(); i = iNext )
	{
		// The next index is fetched before RemoveAt takes the current node out of the tree.
		iNext = m_mapApps.NextInorder( i );
		if ( m_mapApps.Element( i )->BIsInstalled() )
		{
			// The object is moved and not destroyed, so a pointer that someone still holds does
			// not dangle.
			m_vecReplacedApps.AddToTail( std::move( m_mapApps.Element( i ) ) );
			m_mapApps.RemoveAt( i );
		}
	}

	if ( !m_strForcedInstallFolder.IsEmpty() )
		return ScanLibrary( CAppLibrary::OfInstallFolder( m_strForcedInstallFolder ) );
	for ( const CUtlString &strBaseFolder : m_vecBaseFolders )
		ScanLibrary( CAppLibrary::OfBaseFolder( strBaseFolder ) );
}

static AppId_t GetAppIDOfRecord( const char *pchFileName )
{
	// The search pattern in ScanLibrary guarantees the prefix. "appmanifest_10.acf" gives 10; a
	// name without digits gives 0.
	return AppId_t( Q_strtoui64( pchFileName + strlen( "appmanifest_" ), NULL, 10 ) );
}

// If two libraries have a record of the same app, the first one is used.
void CApplicationManager::ScanLibrary( const CAppLibrary &library )
{
	for ( CDirIterator it( library.GetPath(), "appmanifest_*.acf" ); it.BNextFile(); )
	{
		const AppId_t nAppID = GetAppIDOfRecord( it.CurrentFileName() );
		if ( nAppID == k_uAppIdInvalid || GetInstalledApplication( nAppID ) )
			continue;

		// The path is built from the number and not from the name found, so "appmanifest_010.acf"
		// leads to the record appmanifest_10.acf.
		const CUtlString strFile = library.GetRecordFile( nAppID );
		auto pApp = std::make_unique< CTavokClientApp >( nAppID );
		if ( CUtlBuffer buf; !BLoadFileIntoBuffer( strFile, buf, true ) || !pApp->BReadAppState( buf, library, m_eUniverse ) )
		{
			ContentLog( "Ignoring %s, which is damaged or of another app or universe", strFile.Get() );
			continue;
		}

		pApp->OnFoundInLibrary();
		// An entry that exists but is not installed gives way to the app just read; the old object
		// is kept like those in RescanApps.
		if ( auto pReplaced = std::exchange( m_mapApps.FindOrInsert( nAppID ), std::move( pApp ) ) )
			m_vecReplacedApps.AddToTail( std::move( pReplaced ) );
	}
}

void CApplicationManager::GetDepotCacheFolder( CUtlString *pstrFolder )
{
	*pstrFolder = NormalizeFolder( s_DepotCacheFolder.GetString() );
	// An unset or unusable setting falls back to the folder below Tavok's install path.
	if ( pstrFolder->IsEmpty() )
		*pstrFolder = NormalizeFolder( CUtlStringBuilder( "%s/%s", GTavokEngine().GetInstallPath(), "depotcache" ) );
}

// Returns a manifest that the cache goes on owning, from memory or else from its file, or NULL.
// Each result other than NULL adds a reference that the caller must give back with
// ReleaseCachedManifest.
CContentManifest *CApplicationManager::GetCachedManifest( DepotId_t unDepotID, GID_t gidManifest )
{
	if ( !m_mapManifests.HasElement( gidManifest ) )
	{
		auto pManifest = std::make_unique< CContentManifest >();
		// The file's name is not proof enough: the contents must carry the same depot and manifest
		// IDs.
		if ( !pManifest->BLoadFromFile( GetManifestFile( unDepotID, gidManifest ), NULL ) ||
			!pManifest->BIs( unDepotID, gidManifest ) )
			return NULL;
		m_mapManifests.Insert( gidManifest, { .m_pManifest = std::move( pManifest ), .m_bHasFile = true } );
	}

	CachedManifest_t &cached = *m_mapManifests.FindElement( gidManifest );
	// The cache is keyed by manifest ID alone, so a hit may belong to another depot.
	if ( cached.m_pManifest->GetDepotID() != unDepotID )
		return NULL;

	cached.m_cReferences++;
	cached.m_bHasBeenUsed = true;
	return cached.m_pManifest.get();
}

void CApplicationManager::ReleaseCachedManifest( GID_t gidManifest )
{
	const int iManifest = m_mapManifests.Find( gidManifest );
	// Releasing an unknown manifest, or one more often than it was fetched, stops here before the
	// count can drop below zero.
	AssertOrReturn( m_mapManifests.IsValidIndex( iManifest ) && m_mapManifests.Element( iManifest ).m_cReferences > 0 );
	m_mapManifests.Element( iManifest ).m_cReferences--;
	DropManifestIfUnused( iManifest );
}

void CApplicationManager::DropManifestIfUnused( int iManifest )
{
	const CachedManifest_t &cached = m_mapManifests.Element( iManifest );
	// All three conditions are needed. A manifest in use must stay, one without a file would be
	// lost, and one that was never fetched is still waiting for its first user.
	if ( cached.m_cReferences == 0 && cached.m_bHasFile && cached.m_bHasBeenUsed )
		m_mapManifests.RemoveAt( iManifest );
}

// Takes ownership in every case. If the ID is already cached, the new object is deleted on return,
// so the caller must not use its pointer afterwards without fetching it from the cache.
void CApplicationManager::AddCachedManifest( CContentManifest *pManifest )
{
	std::unique_ptr< CContentManifest > pOwned( pManifest );
	if ( const GID_t gidManifest = pManifest->GetManifestGID(); !m_mapManifests.HasElement( gidManifest ) )
		m_mapManifests.Insert( gidManifest, { .m_pManifest = std::move( pOwned ) } );
}

// Writes the manifests that have no file yet, or only the given one. A failure does not stop the
// others; it makes the result false, and that manifest stays in memory for another try. With
// nothing to write the result is true.
bool CApplicationManager::BWriteCachedManifests( const CContentManifest *pOnly )
{
	bool bAllWritten = true;
	for ( int i = m_mapManifests.FirstInorder(), iNext; i != m_mapManifests.InvalidIndex(); i = iNext )
	{
		iNext = m_mapManifests.NextInorder( i );
		CachedManifest_t &cached = m_mapManifests.Element( i );
		if ( cached.m_bHasFile || ( pOnly && pOnly != cached.m_pManifest.get() ) )
			continue;

		const CUtlString strFile = GetManifestFile( cached.m_pManifest->GetDepotID(), m_mapManifests.Key( i ) );
		cached.m_bHasFile = cached.m_pManifest->BSaveToFile( strFile );
		if ( !cached.m_bHasFile )
			ContentLog( "Failed to write %s: %m", strFile.Get() );
		bAllWritten &= cached.m_bHasFile;
		// This may remove the element, so it comes last, after the final use of the reference, and
		// the next index was taken beforehand.
		DropManifestIfUnused( i );
	}
	return bAllWritten;
}

void CApplicationManager::SetUniverse( EUniverse eUniverse )
{
	// The new universe is stored before the scan, because ScanLibrary passes it on for checking
	// each record.
	if ( std::exchange( m_eUniverse, eUniverse ) == eUniverse )
		return;

	LoadBaseFolders();
	RescanApps();
}

void CApplicationManager::Release()
{
	// Apps and manifests are written while they still exist. The purges below ignore reference
	// counts, so pointers from GetCachedManifest end here.
	SaveChangedApps();
	BWriteCachedManifests( NULL );
	m_mapApps.Purge();
	m_vecReplacedApps.Purge();
	m_mapManifests.Purge();
	// Resetting the universe makes the next SetUniverse load everything again, even for the same
	// universe as before.
	m_eUniverse = k_EUniverseInvalid;
}

void CApplicationManager::CachedManifest_t::Validate( CValidator &validator, const char * )
{
	ValidateOwned( m_pManifest );
}

void CApplicationManager::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CApplicationManager", this, pchName );
	ValidateOwned( m_vecBaseFolders, m_strForcedInstallFolder, m_mapManifests, m_mapApps );
	for ( const auto &[nAppID, pApp] : m_mapApps )
		ValidateOwned( pApp );
	// Replaced apps are out of the table but still owned here, so their memory has to be reported
	// as well.
	ValidateOwned( m_vecReplacedApps );
	for ( const auto &pApp : m_vecReplacedApps )
		ValidateOwned( pApp );
}
