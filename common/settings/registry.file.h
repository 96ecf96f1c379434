#pragma once

#include "core1/KeyValues.h"
#include "core1/fileversion.h"
#include "core1/utlstring.h"
#include "core1/utlvector.h"

#include <limits.h>
#include <time.h>

// Deletes the key at a path such as "HKCU/Software". Returns false if there is none.
bool BDeleteKey( KeyValues &tree, const char *pchPath );

// The registry's tree, kept in step with a file that other processes read and replace too. Threads must take turns.
class CRegistryFile
{
public:
	// If an older client left a registry file in the home folder, that file replaces the current one.
	CRegistryFile();

	// Returns the tree, valid until the next call. If another process has written the file since the last load or save, reads it
	// again and adds the unsaved changes. The tree is empty if the file is missing or damaged.
	KeyValues &GetTree();

	// False if the tree must not be changed, because it cannot be saved. Call it after GetTree.
	bool BIsWritable() const { return !m_bNoRoomForNames; }

	// Call this after changing or deleting the key at this path. It saves at once; or, once RunFrame has been called, leaves that
	// to RunFrame, which saves at most once a second.
	void MarkChanged( const char *pchPath );

	void RunFrame();

	// These free the tree; the next GetTree loads it again. Shutdown saves it first, Release does not.
	void Shutdown();
	void Release();

	void Validate( CValidator &validator, const char *pchName );

private:
	void MigrateOlderFile( const char *pchHome );
	bool BChangedOnDisk() const;
	bool BBecameReadable() const;
	void Load();
	void ReadFile();
	void Save();

	char m_szFileName[PATH_MAX];
	FileVersion_t m_fileVersion;  // at the last load or save
	CKeyValuesAutoDelete m_pRegistryKV;
	CUtlVector< CUtlString > m_vecUnsavedPaths;  // the keys that are changed or deleted in the tree, but not in the file
	bool m_bDeferSaves = false;                  // RunFrame does the saving
	time_t m_timeLastSave;
	bool m_bSaveFailing = false;  // the last save failed; only the first failure in a row warns

	// The file exists but could not be read (say, EMFILE), so the tree lacks its keys. Every use tries again, and a
	// successful read replaces the tree.
	bool m_bUnread = false;

	// The file's key names did not fit into the name table. The file may be sound, so it is never overwritten.
	bool m_bNoRoomForNames = false;
};
