#pragma once

#include "core1/utllinkedlist.h"
#include "core1/utlstring.h"

// The names of files that have changed, oldest first. This platform does not watch folders: the list holds
// only what a caller adds.
class CDirWatcher
{
public:
	void AddDirectory( const char * ) {}

	// Unless it is listed already, in whatever letters.
	void AddChangedFile( const char *pchName );

	// Takes the name off the list; false when there is none.
	bool GetChangedFile( CUtlString *pstrName );

	void Validate( CValidator &validator, const char *pchName );

private:
	CUtlLinkedList< CUtlString > m_listChangedFiles;
};
