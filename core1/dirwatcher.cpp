/*
 * Keeps a queue of distinct names: adding compares against the whole list before appending at the
 * tail, so a name can return once it has been popped.
 */
#include "core1/dirwatcher.h"

#include "core0/strtools.h"
#include "core1/validate.h"

void CDirWatcher::AddChangedFile( const char *pchName )
{
	for ( const CUtlString &strListed : m_listChangedFiles )
	{
		if ( Q_stricmp( strListed.Get(), pchName ) == 0 )
			return;
	}
	m_listChangedFiles.AddToTail( CUtlString( pchName ) );
}

bool CDirWatcher::GetChangedFile( CUtlString *pstrName )
{
	if ( m_listChangedFiles.IsEmpty() )
		return false;
	*pstrName = m_listChangedFiles.PopHead();
	return true;
}

DEFINE_VALIDATE( CDirWatcher, m_listChangedFiles )
