#pragma once

#include "public/core1/utllinkedlist.h"
#include "public/core1/utlstring.h"

// A list of changed files, oldest first. On this platform no folder is watched, so the list contains only the files that callers
// add.
// Nothing in the product calls this unit.
class CDirWatcher
{
public:
	void AddDirectory( const char * ) {}

	// Does nothing if the list has this name already, in any case.
	void AddChangedFile( const char *pchName );

	// Removes the oldest name and returns it in *pstrName. Returns false if the list is empty.
	bool GetChangedFile( CUtlString *pstrName );

	void Validate( CValidator &validator, const char *pchName );

private:
	CUtlLinkedList< CUtlString > m_listChangedFiles;
};
