// The service's lists of relationships, friends groups and nicknames, and its other notices about friends.

#include "clientdll/friends/friendsmessages.h"
#include "clientdll/friends/userfriends.internal.h"
#include "clientdll/user/base/messagejob.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
void ApplyUserEntry( CUserFriends &friends, CTavokID friendID, EFriendRelationship eRelationship, bool bIncremental )
{
	if ( ClFriend_t *pFriend = bIncremental ? friends.FindClFriend( friendID ) : NULL )
	{
		pFriend->SetRelationship( eRelationship );
		if ( eRelationship == k_EFriendRelationshipNone )
			friends.GetGroups().RemoveFriendFromAllGroups( friendID );
		friends.PostPersonaStateCallback( pFriend );
		return;
	}

	// A new record is announced with the persona state that follows.
	AssertAs( friends.GetFriendRelationship( friendID ) == k_EFriendRelationshipNone,
		"m_pUser->UserFriends().GetFriendRelationship( friendID ) == k_EFriendRelationshipNone" );
	friends.FindOrCreateClFriend( friendID )->SetRelationship( eRelationship );
}

// Returns true if the clan is new.
bool BApplyClanEntry( CUser &user, CTavokID tavokIDClan, EClanRelationship eRelationship )
{
	CUserFriends &friends = user.UserFriends();
	const bool bKnown = friends.GetClClanByTavokID( tavokIDClan );
	friends.SetClanRelationship( friends.FindOrAddClClan( tavokIDClan ), eRelationship );
	user.PostCallbackToUI( ClanInfoChanged_t{ tavokIDClan } );
	if ( bKnown && eRelationship != k_EClanRelationshipMember )
		friends.RemoveClFriendSource( tavokIDClan );
	return !bKnown;
}

void OnFriendsList( CUser &user, CProtoBufMsg< CMsgClientFriendsList > &msg )
{
	CUserFriends &friends = user.UserFriends();
	const bool bIncremental = msg.Body().bincremental();
	if ( !bIncremental )
		friends.ClearFriendsList();

	bool bNewClans = false;
	for ( const auto &entry : msg.Body().friends() )
	{
		const CTavokID tavokID( entry.ulfriendid() );
		if ( !tavokID.IsValid() )
			continue;

		if ( tavokID.GetEAccountType() == k_EAccountTypeIndividual )
			ApplyUserEntry( friends, tavokID, EFriendRelationship( entry.efriendrelationship() ), bIncremental );
		else if ( tavokID.BClanAccount() )
			bNewClans |= BApplyClanEntry( user, tavokID, EClanRelationship( entry.efriendrelationship() ) );
		friends.ScheduleRequestFriendsDetails( false );
	}

	if ( bNewClans )
		friends.SortClClans();
	friends.OnFriendsListApplied();
}

void OnFriendsGroupsList( CUser &user, CProtoBufMsg< CMsgClientFriendsGroupsList > &msg )
{
	const CMsgClientFriendsGroupsList &body = msg.Body();
	FriendsGroups_t &groups = user.UserFriends().GetGroups().GetFriendsGroups();
	if ( !body.bincremental() )
		groups = {};

	for ( const auto &group : body.friendgroups() )
	{
		const FriendsGroupID_t nGroupID = group.ngroupid();
		if ( body.bremoval() )
			groups.m_mapNames.Remove( nGroupID );
		else
			groups.m_mapNames.InsertOrOverwrite( nGroupID, group.strgroupname().c_str() );
	}
	for ( const auto &membership : body.memberships() )
	{
		if ( body.bremoval() )
			groups.RemoveMember( membership.ngroupid(), CTavokID( membership.ultavokid() ) );
		else
			groups.AddMember( membership.ngroupid(), CTavokID( membership.ultavokid() ) );
	}
}

void OnPlayerNicknameList( CUser &user, CProtoBufMsg< CMsgClientPlayerNicknameList > &msg )
{
	CFriendsGroups &groups = user.UserFriends().GetGroups();
	if ( !msg.Body().incremental() )
		groups.ClearPlayerNicknames();

	for ( const auto &entry : msg.Body().nicknames() )
	{
		if ( msg.Body().removal() )
			groups.RemovePlayerNicknameLocal( CTavokID( entry.tavokid() ) );
		else
			groups.SetPlayerNicknameLocal( CTavokID( entry.tavokid() ), entry.nickname().c_str() );
	}
}

// The answer to AddFriend.
void OnAddFriendResponse( CUser &user, CProtoBufMsg< CMsgClientAddFriendResponse > &msg )
{
	const FriendAdded_t added{ EResult( msg.Body().eresult() ), CTavokID( msg.Body().tavok_id_added() ) };
	if ( added.m_eResult == k_EResultOK )
	{
		CUserFriends &friends = user.UserFriends();
		ClFriend_t *pFriend = friends.FindOrCreateClFriend( added.m_tavokID );
		pFriend->SetRelationship( k_EFriendRelationshipFriend );
		friends.SetFriendPersonaName( pFriend, msg.Body().persona_name_added().c_str() );
		pFriend->ClearGameServer();
		friends.PostPersonaStateCallback( pFriend );
	}
	user.PostCallbackToUI( added );
}

void OnFriendRemovedFromSource( CUser &user, CClientMsg< MsgClientFriendRemovedFromSource_t > &msg )
{
	const auto [tavokIDSource, tavokID] = msg.Body();
	CUserFriends &friends = user.UserFriends();
	if ( !tavokIDSource.BGameServerAccount() && !tavokIDSource.BClanAccount() && !tavokIDSource.BChatAccount() )
		return;
	if ( !friends.GetClFriendByTavokID( tavokID ) )
		return;

	friends.RemoveFriendFromSource( tavokID, tavokIDSource );
	friends.PostPersonaStateCallback( friends.FindClFriend( tavokID ) );
}

// The list grows by the ids that are there, and never by the count that the message claims.
void OnFriendsWhoPlayGame( CUser &user, CClientMsg< MsgClientGetFriendsWhoPlayGameResponse_t > &msg )
{
	if ( msg.Body().m_eResult != k_EResultOK )
		return;

	CUtlVector< CTavokID > vecFriendIDs;
	uint64 ulTavokID = 0;
	while ( uint32( vecFriendIDs.Count() ) < msg.Body().m_cFriends && msg.BReadUintData( &ulTavokID ) )
		vecFriendIDs.AddToTail( CTavokID( ulTavokID ) );
	user.UserFriends().UpdateFriendsWhoPlayGame( CGameID( msg.Body().m_ulGameID ), std::move( vecFriendIDs ) );
}

const CMessageJobType s_friendsList( "FriendsList", k_EMsgClientFriendsList, OnFriendsList );
const CMessageJobType s_friendsGroupsList( "FriendsGroupsList", k_EMsgClientFriendsGroupsList, OnFriendsGroupsList );
const CMessageJobType s_playerNicknameList( "PlayerNicknameList", k_EMsgClientPlayerNicknameList, OnPlayerNicknameList );
const CMessageJobType s_addFriendResponse( "AddFriendResponse", k_EMsgClientAddFriendResponse, OnAddFriendResponse );
const CMessageJobType s_friendRemovedFromSource(
	"CClientJobFriendRemovedFromSource", k_EMsgClientFriendRemovedFromSource, OnFriendRemovedFromSource );
const CMessageJobType s_friendsWhoPlayGame(
	"CClientJobUpdateFriendsWhoPlayGame", k_EMsgClientGetFriendsWhoPlayGameResponse, OnFriendsWhoPlayGame );
const CUICallbackJobType s_inviteFriendResponse(
	"InviteFriendResponse", k_EMsgClientInviteFriendResponse,
	[]( const MsgClientInviteFriendResponse_t &body ) { return FriendInvited_t{ body.m_eResult }; }, k_EShortMsgReadsZeros );
}  // namespace
