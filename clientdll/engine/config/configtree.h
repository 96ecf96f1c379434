#pragma once

// The tree of one configuration store. KeyValues finds a child by walking all that stand before it, and a store has
// sections with a key for every friend or license. So this class keeps an index beside each large section, and reaches
// any key in a time that does not depend on the number of its neighbors.
//
// The index holds only while keys are added and replaced through this class. Paths have '/' or '\' between their names.

#include "core1/KeyValues.h"
#include "core1/fileversion.h"
#include "core1/utlhashmap.h"

#include <string_view>

class CConfigTree
{
public:
	explicit CConfigTree( const char *pchRootName );

	// Returns NULL if the key is missing. The empty path is the root. The caller may read the node, but not change it.
	KeyValues *Find( std::string_view path );

	// Whether the text form can hold a key with this path: one with an empty name would never parse again.
	static bool BIsWritablePath( std::string_view path );

	// Finds or creates a key, and drops its children; the caller gives it a value. Returns NULL, and changes nothing, if
	// the path is not writable or the process has no room for another key name.
	KeyValues *PrepareForValue( std::string_view path );

	int CountChildren( const KeyValues &section );
	KeyValues *GetChild( const KeyValues &section, int iChild );  // NULL for an index out of range

	// Copies the other tree's values into this tree. Values that are equal already are not touched.
	void MergeFrom( const CConfigTree &other );

	// For a tree that is kept in a file. The keys changed since the last MarkSaved count as unsaved.
	void MarkSaved( const FileVersion_t &version );
	const FileVersion_t &GetSavedVersion() const { return m_savedVersion; }

	// Brings a tree that another process has saved up to date with the changes of this process.
	void AddUnsavedKeysOf( CConfigTree &other );

	bool BIsEmpty() const { return m_root.IsEmpty(); }

	// The text form. After a failed read, throw the tree away.
	[[nodiscard]] bool BReadText( CUtlBuffer &bufText );
	[[nodiscard]] bool BWriteText( CUtlBuffer &bufText ) const;

	void Validate( CValidator &validator, const char *pchName );

private:
	struct Index_t
	{
		void Add( KeyValues *pChild );
		void Validate( CValidator &validator, const char *pchName );

		CUtlVector< KeyValues * > m_vecChildren;
		CUtlHashMap< int32, KeyValues * > m_mapByNameClass;
	};

	Index_t *FindIndex( const KeyValues &section );
	void DropIndices( const KeyValues &section );
	KeyValues *FindChild( const KeyValues &section, int hName );
	KeyValues *AppendChild( KeyValues &section, int hName );

	KeyValues m_root;
	CUtlRBTree< CUtlString > m_treeUnsavedKeys;
	FileVersion_t m_savedVersion;
	CUtlHashMap< const KeyValues *, Index_t > m_mapIndices;  // built when a large section is first searched
};
