#pragma once

// Where an app lies on disk. A library is a folder that holds app records and their work folders:
//
//	                  library of a base folder B       library of a forced install folder D
//	library L         B/tavokapps                      D/.tavokapp
//	install folder    L/common/<name>                  D
//	app record        L/appmanifest_<app>.acf
//	staging folder    L/staging/<app>
//	temp folder       L/temp/<app>
//	added files       L/temp/<app>.added
//	patch state       L/staging/state_<app>_<depot>.patch
//
// So the staging and temp folders are on the same file system as the install folder, and the commit of an update only renames
// files.

#include "clientdll/apps/depotinfo.h"
#include "public/core1/utlstring.h"

#include <errno.h>
#include <span>

class CAppLibrary
{
public:
	CAppLibrary() = default;  // no library: every path is empty

	// The paths must be absolute.
	static CAppLibrary OfBaseFolder( const char *pchBaseFolder );
	static CAppLibrary OfInstallFolder( const char *pchInstallFolder );

	const char *GetPath() const { return m_strPath; }
	bool BIsForcedFolder() const { return !m_strForcedFolder.IsEmpty(); }

	// Empty unless the name is one path component other than "." and "..". A forced folder ignores the name.
	CUtlString GetInstallFolder( const char *pchName ) const;

	CUtlString GetRecordFile( AppId_t nAppID ) const;
	CUtlString GetStagingFolder( AppId_t nAppID ) const;
	CUtlString GetTempFolder( AppId_t nAppID ) const;
	CUtlString GetListOfAddedFiles( AppId_t nAppID ) const;
	CUtlString GetPatchStateFile( AppId_t nAppID, DepotId_t unDepotID ) const;

	// Deletes the app's temp and staging folders and its patch state files, and then the library's own folders if they
	// are empty. Any thread may call this on its own copy of the object.
	void RemoveStagingFolders( AppId_t nAppID ) const;
	void RemoveIfEmpty() const;

	// Whether a folder inside the forced folder has app records of its own. This reads the whole tree, on any thread.
	bool BHoldsOtherInstall() const;

	// Deletes the app's patch state files, except those of the listed depots.
	void RemovePatchStateFiles( AppId_t nAppID, std::span< const DepotInfo_s > depotsToKeep = {} ) const;

	// Returns whether this name from a manifest is the folder for the record of a forced install, or lies in that folder.
	// Depots must not contain such files.
	static bool BIsRecord( const char *pchManifestName );

	void Validate( CValidator &validator, const char *pchName );

private:
	CUtlString GetPathTo( const char *pchName ) const;

	CUtlString m_strPath;
	CUtlString m_strForcedFolder;
};

// The error of a file operation that has just failed, while errno still says why.
inline EAppUpdateError DiskFullOr( EAppUpdateError eOtherwise )
{
	return errno == ENOSPC || errno == EDQUOT ? k_EAppUpdateErrorNotEnoughDiskSpace : eOtherwise;
}

// Deletes a staging or temp folder with its contents. Another user of the machine may have put a link in its place: that goes
// itself, and what it leads to stays. Returns false, with errno set, if the link cannot be deleted: nothing may be written there.
bool BRemoveWorkFolder( const char *pchFolder );

// The absolute path without a last slash; empty if the input is NULL, empty or too long.
CUtlString NormalizeFolder( const char *pchPath );

// Whether the path is the folder or lies below it, once links are followed.
bool BIsInsideFolder( const char *pchPath, const char *pchFolder );

// The full path of an existing file or folder that app info names, in any letter case, inside an install folder. Empty if there
// is none, or if the name leads outside.
CUtlString FindInsideFolder( const char *pchFolder, const char *pchName );
