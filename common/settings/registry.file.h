#pragma once

#include "core1/KeyValues.h"
#include "core1/fileversion.h"

#include <limits.h>
#include <time.h>

// The registry's tree, kept in step with a file that other processes read and replace too. Threads must take turns.
class CRegistryFile
{
public:
	// If an older client left a registry file in the home folder, that file replaces the current one.
	CRegistryFile();

	// Returns the tree, valid until the next call. If another process has written the file since the last load or save, reads it
	// again and drops the unsaved changes. The tree is empty if the file is missing or damaged.
	KeyValues &GetTree();

	// False if the tree must not be changed, because it cannot be saved. Call it after GetTree.
	bool BIsWritable() const { return !m_bNoRoomForNames; }

	// Call this after changing the tree. It saves at once; or, once RunFrame has been called, leaves that to RunFrame, which
	// saves at most once a second.
	void MarkChanged();

	void RunFrame();

	// Saves and frees the tree. The next GetTree loads it again.
	void Shutdown();

	void Validate( CValidator &validator, const char *pchName );

private:
	void MigrateOlderFile( const char *pchHome );
	bool BChangedOnDisk() const;
	bool BBecameReadable() const;
	void Load();
	void Save();

	char m_szFileName[PATH_MAX];
	FileVersion_t m_fileVersion;  // at the last load or save
	CKeyValuesAutoDelete m_pRegistryKV;
	bool m_bDirty = false;       // the tree has changes that are not in the file
	bool m_bDeferSaves = false;  // RunFrame does the saving
	time_t m_timeLastSave;
	bool m_bSaveFailing = false;  // the last save failed; only the first failure in a row warns

	// The file exists but could not be read (say, EMFILE), so the tree lacks its keys. Every use tries again, and a
	// successful read replaces the tree.
	bool m_bUnread = false;

	// The file's key names did not fit into the name table. The file may be sound, so it is never overwritten.
	bool m_bNoRoomForNames = false;
};
