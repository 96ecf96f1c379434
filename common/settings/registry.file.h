#pragma once

#include "core1/KeyValues.h"

#include <limits.h>
#include <sys/stat.h>
#include <time.h>

// The registry's tree, kept in step with a file that other processes read and replace too. It takes no lock.
class CRegistryFile
{
public:
	// Takes over a file that an older client left in the home folder.
	CRegistryFile();

	// Read anew when the file is of a later second than what was last read or written; unsaved changes are then
	// lost. Empty when the file is missing or damaged. Good until the next call.
	KeyValues &GetTree();

	// Saves, unless the main loop has taken that over.
	void MarkChanged();

	void RunFrame();

	// Both drop the tree, which the next use reads again; only the first saves it before.
	void Shutdown();
	void Release();

	void Validate( CValidator &validator, const char *pchName );

private:
	void MigrateOlderFile( const char *pchHome );
	bool BChangedOnDisk() const;
	bool BBecameReadable() const;
	void Load();
	void Save();

	char m_szFileName[PATH_MAX];
	struct stat m_FileStat = {};  // of the file as it was last read or written
	CKeyValuesAutoDelete m_pRegistryKV;
	bool m_bDirty = false;
	bool m_bDeferSaves = false;
	time_t m_timeLastSave;
	bool m_bSaveFailing = false;  // and the user has been told
	bool m_bUnread = false;       // the file is there but could not be read; once it can, it wins over the tree
};
