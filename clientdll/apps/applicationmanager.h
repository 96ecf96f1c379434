#pragma once

// What is installed on this machine, for all users of the engine: the app records, the folders that hold them, and the
// depot manifests. It changes nothing by itself; each user's CUserAppManager decides what to install and when.
//
//	CApplicationManager &apps = GTavokEngine().GetApplicationManager();
//	if ( CContentManifest *pManifest = apps.GetCachedManifest( unDepotID, gidManifest ) )
//	{
//		...
//		apps.ReleaseCachedManifest( gidManifest );
//	}
//
// Main-loop thread only. Nothing here waits for the service.

#include "clientdll/apps/clientapp.h"
#include "public/core1/utlmap.h"

#include <memory>

class CContentManifest;

class CApplicationManager
{
public:
	using AppMap_t = CUtlMap< AppId_t, std::unique_ptr< CTavokClientApp > >;

	CApplicationManager();
	~CApplicationManager();

	// App records.

	CTavokClientApp *GetApplication( AppId_t nAppID ) const;           // NULL without a record
	CTavokClientApp *GetInstalledApplication( AppId_t nAppID ) const;  // also NULL if it is Uninstalled
	CTavokClientApp &GetOrCreateApplication( AppId_t nAppID );
	const AppMap_t &GetApplications() const { return m_mapApps; }
	bool GetAppInstallFolder( AppId_t nAppID, CUtlString *pstrFolder ) const;

	// Gives an Uninstalled app a folder. Fails for an unknown base folder, and for a name that is no single path component,
	// belongs to another app, or cannot be used.
	[[nodiscard]] EAppUpdateError EBeginInstall( AppId_t nAppID, int iBaseFolder, const char *pchFolderName );

	// False if the app's install folder is or holds the home folder, a base folder, the client's program folder or another
	// app's install folder. Only the files of the app's manifests may be deleted then.
	bool BMayDeleteWholeInstallFolder( const CTavokClientApp &app ) const;

	// Returns the mounted depots of all other apps in this app's install folder, except apps that are being uninstalled. Only a
	// forced install folder can have several apps. These depots may have files in common with this app.
	CUtlVector< DepotInfo_s > GetDepotsOfOtherAppsInFolder( const CTavokClientApp &app ) const;

	// Writes the changed records, except those that a job is working on.
	void SaveChangedApps();

	// Base folders (appfolders.h). Folder 0 is the client's own; the others are kept in the install store.

	const CUtlVector< CUtlString > &GetBaseFolders() const { return m_vecBaseFolders; }
	int AddBaseFolder( const char *pchPath );   // the index; -1 if the folder is listed or cannot be created
	bool BRemoveBaseFolder( int iBaseFolder );  // false for folder 0, and while an app is installed there

	// From now on this is the install folder of every app, and only the records inside it count. Returns false, and
	// changes nothing, for an empty path and for the client's program folder.
	bool ForceInstallDirOverride( const char *pchPath );

	// Manifests, in memory and in the depot cache folder.

	// Adds a reference. A manifest that is not in memory is read from its file. Returns NULL if there is no sound one.
	CContentManifest *GetCachedManifest( DepotId_t unDepotID, GID_t gidManifest );

	// After its last reference, a manifest leaves memory as soon as it has a file.
	void ReleaseCachedManifest( GID_t gidManifest );

	// Takes ownership, and adds no reference. If the cache holds that manifest id already, the argument is deleted.
	void AddCachedManifest( CContentManifest *pManifest );

	// Writes pOnly, or with NULL every manifest that has no file yet. Returns false if a write failed.
	bool BWriteCachedManifests( const CContentManifest *pOnly );

	static void GetDepotCacheFolder( CUtlString *pstrFolder );

	// For the engine. Another universe replaces the records by its own. Release saves what is unsaved, and forgets all.
	void SetUniverse( EUniverse eUniverse );
	void Release();
	void Validate( CValidator &validator, const char *pchName );

private:
	struct CachedManifest_t
	{
		void Validate( CValidator &validator, const char *pchName );

		std::unique_ptr< CContentManifest > m_pManifest;
		int m_cReferences = 0;
		bool m_bHasFile = false;
		bool m_bHasBeenUsed = false;  // a new manifest waits in memory for its first reference
	};

	void LoadBaseFolders();
	void SaveBaseFolders() const;
	void RescanApps();
	void ScanLibrary( const CAppLibrary &library );
	bool BIsInstallFolderTaken( const char *pchFolder ) const;
	void DropManifestIfUnused( int iManifest );

	EUniverse m_eUniverse = k_EUniverseInvalid;
	CUtlVector< CUtlString > m_vecBaseFolders;
	CUtlString m_strForcedInstallFolder;

	AppMap_t m_mapApps;
	CUtlVector< std::unique_ptr< CTavokClientApp > > m_vecReplacedApps;  // a job may still point at them
	CUtlMap< GID_t, CachedManifest_t > m_mapManifests;
};
