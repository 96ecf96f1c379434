#pragma once

// The named groups into which the user sorts friends, and the nicknames that the user gives to others.
//
// The service keeps both. A method that changes something sends a request; the local copy changes when the service has
// confirmed it, and a callback tells the result:
//
//	CreateFriendsGroup( "Clan mates" )   ─ FriendsGroupCreated_t brings the group's id
//	AddFriendToGroup( tavokID, nGroupID ) ─ FriendsGroupMemberAdded_t

#include "clientdll/friends/enumerablesets.h"
#include "clientdll/user/base/userpart.h"

class CUser;

// Names and memberships are independent of each other: a group that is deleted keeps its members until the service removes
// them.
struct FriendsGroups_t
{
	void AddMember( FriendsGroupID_t nGroupID, CTavokID tavokID );
	void RemoveMember( FriendsGroupID_t nGroupID, CTavokID tavokID );
	void EndEnumerations();
	void Validate( CValidator &validator, const char *pchName );

	CUtlMap< FriendsGroupID_t, CUtlString > m_mapNames;

	// The same pairs, from both sides.
	CEnumerableSets< FriendsGroupID_t, CTavokID > m_membersOfGroup;
	CEnumerableSets< CTavokID, FriendsGroupID_t > m_groupsOfUser;
};

class CFriendsGroups final : public CUserPart
{
public:
	explicit CFriendsGroups( CUser &user );

	// These serve IClientFriends. GetFirst... and GetNext... enumerate, and return an invalid id at the end. A confirmed change
	// other than a new name ends all enumerations.
	bool CreateFriendsGroup( const char *pchName );
	bool DeleteFriendsGroup( FriendsGroupID_t nGroupID );
	bool RenameFriendsGroup( const char *pchName, FriendsGroupID_t nGroupID );
	bool AddFriendToGroup( CTavokID tavokID, FriendsGroupID_t nGroupID );
	bool RemoveFriendFromGroup( CTavokID tavokID, FriendsGroupID_t nGroupID );
	bool IsFriendMemberOfFriendsGroup( CTavokID tavokID, FriendsGroupID_t nGroupID );
	int16 GetFriendsGroupCount() { return m_groups.m_mapNames.Count(); }
	FriendsGroupID_t GetFriendsGroupIDByIndex( int16 iGroup );
	const char *GetFriendsGroupName( FriendsGroupID_t nGroupID );  // NULL for an unknown group
	int16 GetFriendsGroupMembershipCount( FriendsGroupID_t nGroupID );
	CTavokID GetFirstFriendsGroupMember( FriendsGroupID_t nGroupID );
	CTavokID GetNextFriendsGroupMember( FriendsGroupID_t nGroupID );
	int16 GetGroupFriendsMembershipCount( CTavokID tavokID );
	FriendsGroupID_t GetFirstGroupFriendsMember( CTavokID tavokID );
	FriendsGroupID_t GetNextGroupFriendsMember( CTavokID tavokID );
	const char *GetPlayerNickname( CTavokID tavokID );  // NULL if there is none
	bool SetPlayerNickname( CTavokID tavokID, const char *pchNickname );

	// What the service reports, and what follows from it, changes the local copy directly.
	FriendsGroups_t &GetFriendsGroups() { return m_groups; }
	void RemoveFriendFromAllGroups( CTavokID tavokID );  // sends one request for each group
	void SetPlayerNicknameLocal( CTavokID tavokID, const char *pchNickname );
	void RemovePlayerNicknameLocal( CTavokID tavokID ) { m_mapPlayerNicknames.Remove( tavokID ); }
	void ClearPlayerNicknames() { m_mapPlayerNicknames.RemoveAll(); }

	void Validate( CValidator &validator, const char *pchName );

private:
	void OnAccountChanged( CTavokID tavokIDFormer ) override;

	CUser &m_user;
	FriendsGroups_t m_groups;
	CUtlMap< CTavokID, CUtlString > m_mapPlayerNicknames;
};
