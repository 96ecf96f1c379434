#pragma once

// File operations for the folders of an app, at a cost for each file that does not grow with the folder. They block.

#include "public/core1/utlstring.h"

#include <functional>
#include <string>
#include <unordered_map>

// Finds the files of a manifest on disk. Case does not matter in a manifest's names, so a file that was installed as
// "Bin/a" must still be found when a later build calls it "bin\a". The functions of core1/fileio.h do that too, but they
// read the whole folder for every name that is missing. This class reads each folder at most once.
//
// Use one object for one pass over the files, on one thread.
class CInstallFolder
{
public:
	explicit CInstallFolder( const char *pchFolder );

	// The path as it is spelled on disk. Components that do not exist keep the manifest's spelling. pbExists may be NULL.
	CUtlString FindPath( const char *pchManifestName, bool *pbExists = NULL );

private:
	using Listing_t = std::unordered_map< std::string, std::string >;  // from the name in lower case to the real one

	bool BAppendName( std::string &strPath, const std::string &strName, bool bFolderExists );

	// Each folder ends with a slash.
	std::string m_strFolder;
	std::string m_strParent;  // of the last name, as the manifest spells it, so that the next file in it costs one look
	std::string m_strParentOnDisk;
	bool m_bParentExists = true;
	std::unordered_map< std::string, Listing_t > m_mapListings;
};

// True for an entry of any kind, also for a link that leads nowhere.
bool BEntryExists( const char *pchPath );

// Renames a file, or copies it and deletes the source. Replaces an existing target, and creates missing folders. Even if this
// process is killed, the target is never half a file, unless it is mounted by itself.
[[nodiscard]] bool BMoveFileExact( const char *pchFrom, const char *pchTo );

// Walks all that lies below a folder, and deletes each entry for which the function returns true. A folder comes after
// its contents, and is deleted only if it is empty. A link counts as a file, and is never followed.
using ShouldDeleteFunc_t = std::function< bool( const char *pchPath, bool bIsFolder ) >;
void PruneFolder( const char *pchFolder, const ShouldDeleteFunc_t &fnShouldDelete );

// The free bytes of the file system on which a folder lies, or will lie once it is created.
[[nodiscard]] bool BGetFreeSpaceForFolder( const char *pchFolder, uint64 *pcubFree );
