#include "clientdll/friends/friendsource.h"

#include "core1/validate.h"

const CUtlVector< CFriendSource::Item_t > &CFriendSource::GetUsers()
{
	if ( m_vecUsers.Count() != Count() )
		CloseGaps();
	return m_vecUsers;
}

CFriendSource::Item_t *CFriendSource::Find( CTavokID tavokID )
{
	const int *piUser = m_mapPositions.FindElement( tavokID );
	return piUser ? &m_vecUsers[*piUser] : NULL;
}

void CFriendSource::Add( const Item_t &item )
{
	m_mapPositions.InsertOrOverwrite( item.m_tavokID, m_vecUsers.AddToTail( item ) );
}

void CFriendSource::Remove( CTavokID tavokID )
{
	m_mapPositions.Remove( tavokID );
	if ( Count() < m_vecUsers.Count() / 2 )
		CloseGaps();
}

void CFriendSource::CloseGaps()
{
	int cKept = 0;
	for ( int i = 0; i < m_vecUsers.Count(); i++ )
	{
		int *piUser = m_mapPositions.FindElement( m_vecUsers[i].m_tavokID );
		if ( !piUser || *piUser != i )
			continue;
		*piUser = cKept++;
		m_vecUsers[*piUser] = m_vecUsers[i];
	}
	m_vecUsers.SetCount( cKept );
}

DEFINE_VALIDATE( CFriendSource, m_vecUsers, m_mapPositions )
