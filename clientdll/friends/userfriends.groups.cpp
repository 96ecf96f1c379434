// Friends groups and nicknames. The service keeps both; the local copy changes when it has confirmed a request.

#include "clientdll/friends/friendsrequest.h"
#include "tavokmessages_clientserver.pb.h"

namespace
{
// Sends a request that fnFill has filled in, and posts the callback record with the result. If the service confirms the
// request, fnApply gets that record first.
template < class TRequest, class TReply, class TCallback >
bool BRequestChange( CUser *pUser, const RequestType_t &type, TCallback callback, auto fnFill, auto fnApply )
{
	auto *pJob = new CRequestJob< TRequest, TReply >( pUser, type, [=]( CBaseAPIJob &, auto *pReply ) {
		TCallback outcome = callback;
		outcome.m_eResult = pReply ? EResult( pReply->Body().eresult() ) : k_EResultFail;
		if constexpr ( std::is_same_v< TCallback, FriendsGroupCreated_t > )
			outcome.m_nGroupID = pReply ? pReply->Body().groupid() : k_FriendsGroupIDInvalid;

		if ( outcome.m_eResult == k_EResultOK )
			fnApply( outcome );
		pUser->PostCallbackToUI( outcome );
	} );
	fnFill( pJob->Request().Body() );
	pUser->StartJob( pJob );
	return true;
}

bool BCanBeMember( CTavokID tavokIDUser, FriendsGroupID_t nGroupID )
{
	AssertOrReturn( tavokIDUser.IsValid(), false );
	AssertOrReturn( tavokIDUser.GetEAccountType() == k_EAccountTypeIndividual, false );
	return nGroupID >= 1;
}

auto FillMembership( CTavokID tavokID, FriendsGroupID_t nGroupID )
{
	return [=]( auto &request ) {
		request.set_groupid( nGroupID );
		request.set_tavokiduser( tavokID.ToUint64() );
	};
}
}  // namespace

bool CUserFriends::CreateFriendsGroup( const char *pchName )
{
	return BRequestChange< CMsgClientCreateFriendsGroup, CMsgClientCreateFriendsGroupResponse >(
		m_pUser,
		ImmediateRequest(
			"CClientJobCreateFriendsGroup", k_EMsgAMClientCreateFriendsGroup, k_EMsgAMClientCreateFriendsGroupResponse ),
		FriendsGroupCreated_t(), [&]( auto &request ) { request.set_groupname( OrEmpty( pchName ) ); },
		[this, strName = CUtlString( pchName )]( const FriendsGroupCreated_t &created ) {
			m_state.m_groups.m_mapNames.InsertOrOverwrite( created.m_nGroupID, strName );
			m_state.m_groups.EndEnumerations();
		} );
}

bool CUserFriends::DeleteFriendsGroup( FriendsGroupID_t nGroupID )
{
	return BRequestChange< CMsgClientDeleteFriendsGroup, CMsgClientDeleteFriendsGroupResponse >(
		m_pUser,
		ImmediateRequest(
			"CClientJobDeleteFriendsGroup", k_EMsgAMClientDeleteFriendsGroup, k_EMsgAMClientDeleteFriendsGroupResponse ),
		FriendsGroupDeleted_t{ .m_nGroupID = nGroupID }, [&]( auto &request ) { request.set_groupid( nGroupID ); },
		[this, nGroupID]( auto & ) {
			m_state.m_groups.m_mapNames.Remove( nGroupID );
			m_state.m_groups.EndEnumerations();
		} );
}

bool CUserFriends::RenameFriendsGroup( const char *pchName, FriendsGroupID_t nGroupID )
{
	return BRequestChange< CMsgClientRenameFriendsGroup, CMsgClientRenameFriendsGroupResponse >(
		m_pUser,
		ImmediateRequest(
			"CClientJobRenameFriendsGroup", k_EMsgAMClientRenameFriendsGroup, k_EMsgAMClientRenameFriendsGroupResponse ),
		FriendsGroupRenamed_t(),
		[&]( auto &request ) {
			request.set_groupid( nGroupID );
			request.set_groupname( OrEmpty( pchName ) );
		},
		[this, nGroupID, strName = CUtlString( pchName )](
			auto & ) { m_state.m_groups.m_mapNames.InsertOrOverwrite( nGroupID, strName ); } );
}

bool CUserFriends::AddFriendToGroup( CTavokID tavokID, FriendsGroupID_t nGroupID )
{
	if ( !BCanBeMember( tavokID, nGroupID ) )
		return false;
	return BRequestChange< CMsgClientAddFriendToGroup, CMsgClientAddFriendToGroupResponse >( m_pUser,
		ImmediateRequest( "CClientJobAddFriendToGroup", k_EMsgAMClientAddFriendToGroup, k_EMsgAMClientAddFriendToGroupResponse ),
		FriendsGroupMemberAdded_t(), FillMembership( tavokID, nGroupID ), [this, tavokID, nGroupID]( auto & ) {
			m_state.m_groups.AddMember( nGroupID, tavokID );
			m_state.m_groups.EndEnumerations();
		} );
}

bool CUserFriends::RemoveFriendFromGroup( CTavokID tavokID, FriendsGroupID_t nGroupID )
{
	if ( !BCanBeMember( tavokID, nGroupID ) )
		return false;
	return BRequestChange< CMsgClientRemoveFriendFromGroup, CMsgClientRemoveFriendFromGroupResponse >( m_pUser,
		ImmediateRequest(
			"CClientJobRemoveFriendFromGroup", k_EMsgAMClientRemoveFriendFromGroup, k_EMsgAMClientRemoveFriendFromGroupResponse ),
		FriendsGroupMemberRemoved_t(), FillMembership( tavokID, nGroupID ), [this, tavokID, nGroupID]( auto & ) {
			m_state.m_groups.RemoveMember( nGroupID, tavokID );
			m_state.m_groups.EndEnumerations();
		} );
}

void CUserFriends::RemoveFriendFromAllGroups( CTavokID tavokID )
{
	for ( FriendsGroupID_t nGroupID : m_state.m_groups.m_groupsOfUser.Get( tavokID ) )
		RemoveFriendFromGroup( tavokID, nGroupID );
}

bool CUserFriends::IsFriendMemberOfFriendsGroup( CTavokID tavokID, FriendsGroupID_t nGroupID )
{
	return m_state.m_groups.m_groupsOfUser.Get( tavokID ).HasElement( nGroupID );
}

FriendsGroupID_t CUserFriends::GetFriendsGroupIDByIndex( int16 iGroup )
{
	int cToSkip = iGroup;
	for ( int i : m_state.m_groups.m_mapNames.Slots() )
	{
		if ( cToSkip-- == 0 )
			return m_state.m_groups.m_mapNames.Key( i );
	}
	return k_FriendsGroupIDInvalid;
}

const char *CUserFriends::GetFriendsGroupName( FriendsGroupID_t nGroupID )
{
	const CUtlString *pstrName = m_state.m_groups.m_mapNames.FindElement( nGroupID );
	return pstrName ? pstrName->Get() : NULL;
}

int16 CUserFriends::GetFriendsGroupMembershipCount( FriendsGroupID_t nGroupID )
{
	return m_state.m_groups.m_membersOfGroup.Get( nGroupID ).Count();
}

CTavokID CUserFriends::GetFirstFriendsGroupMember( FriendsGroupID_t nGroupID )
{
	return m_state.m_groups.m_membersOfGroup.First( nGroupID ).value_or( CTavokID() );
}

CTavokID CUserFriends::GetNextFriendsGroupMember( FriendsGroupID_t nGroupID )
{
	return m_state.m_groups.m_membersOfGroup.Next( nGroupID ).value_or( CTavokID() );
}

int16 CUserFriends::GetGroupFriendsMembershipCount( CTavokID tavokID )
{
	return m_state.m_groups.m_groupsOfUser.Get( tavokID ).Count();
}

FriendsGroupID_t CUserFriends::GetFirstGroupFriendsMember( CTavokID tavokID )
{
	return m_state.m_groups.m_groupsOfUser.First( tavokID ).value_or( k_FriendsGroupIDInvalid );
}

FriendsGroupID_t CUserFriends::GetNextGroupFriendsMember( CTavokID tavokID )
{
	return m_state.m_groups.m_groupsOfUser.Next( tavokID ).value_or( k_FriendsGroupIDInvalid );
}

const char *CUserFriends::GetPlayerNickname( CTavokID tavokID )
{
	const CUtlString *pstrNickname = m_state.m_mapPlayerNicknames.FindElement( tavokID );
	return pstrNickname ? pstrNickname->Get() : NULL;
}

bool CUserFriends::SetPlayerNickname( CTavokID tavokID, const char *pchNickname )
{
	if ( tavokID.GetEAccountType() != k_EAccountTypeIndividual || tavokID == m_pUser->GetTavokID() )
		return false;
	return BRequestChange< CMsgClientSetPlayerNickname, CMsgClientSetPlayerNicknameResponse >(
		m_pUser,
		ImmediateRequest(
			"CClientJobSetPlayerNickname", k_EMsgAMClientSetPlayerNickname, k_EMsgAMClientSetPlayerNicknameResponse ),
		PlayerNicknameSet_t(),
		[&]( auto &request ) {
			request.set_tavokid( tavokID.ToUint64() );
			request.set_nickname( OrEmpty( pchNickname ) );
		},
		[this, tavokID, strNickname = CUtlString( pchNickname )]( auto & ) { SetPlayerNicknameLocal( tavokID, strNickname ); } );
}

void CUserFriends::SetPlayerNicknameLocal( CTavokID tavokID, const char *pchNickname )
{
	if ( *pchNickname )
		m_state.m_mapPlayerNicknames.InsertOrOverwrite( tavokID, pchNickname );
	else
		RemovePlayerNicknameLocal( tavokID );
	m_pUser->PostCallbackToUI( PersonaStateChange_t{ tavokID, k_EPersonaChangeNickname } );
}
