#include "clientdll/friends/friendsgroups.h"

void FriendsGroups_t::AddMember( FriendsGroupID_t nGroupID, CTavokID tavokID )
{
	m_membersOfGroup.Insert( nGroupID, tavokID );
	m_groupsOfUser.Insert( tavokID, nGroupID );
}

void FriendsGroups_t::RemoveMember( FriendsGroupID_t nGroupID, CTavokID tavokID )
{
	m_membersOfGroup.Remove( nGroupID, tavokID );
	m_groupsOfUser.Remove( tavokID, nGroupID );
}

void FriendsGroups_t::EndEnumerations()
{
	m_membersOfGroup.EndEnumerations();
	m_groupsOfUser.EndEnumerations();
}

void FriendsGroups_t::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "FriendsGroups_t", this, pchName );
	ValidateObj( m_mapNames );
	ValidateObj( m_membersOfGroup );
	ValidateObj( m_groupsOfUser );
}
