#include "clientdll/friends/friendsgroups.h"

#include "clientdll/friends/friendsrequest.h"
#include "core1/validate.h"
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

CFriendsGroups::CFriendsGroups( CUser &user ) : CUserPart( user ), m_user( user ) {}

void CFriendsGroups::OnAccountChanged( CTavokID )
{
	m_groups = {};
	m_mapPlayerNicknames.RemoveAll();
}

bool CFriendsGroups::CreateFriendsGroup( const char *pchName )
{
	return BRequestChange< CMsgClientCreateFriendsGroup, CMsgClientCreateFriendsGroupResponse >(
		&m_user,
		ImmediateRequest(
			"CClientJobCreateFriendsGroup", k_EMsgAMClientCreateFriendsGroup, k_EMsgAMClientCreateFriendsGroupResponse ),
		FriendsGroupCreated_t(), [&]( auto &request ) { request.set_groupname( OrEmpty( pchName ) ); },
		[this, strName = CUtlString( pchName )]( const FriendsGroupCreated_t &created ) {
			m_groups.m_mapNames.InsertOrOverwrite( created.m_nGroupID, strName );
			m_groups.EndEnumerations();
		} );
}

bool CFriendsGroups::DeleteFriendsGroup( FriendsGroupID_t nGroupID )
{
	return BRequestChange< CMsgClientDeleteFriendsGroup, CMsgClientDeleteFriendsGroupResponse >(
		&m_user,
		ImmediateRequest(
			"CClientJobDeleteFriendsGroup", k_EMsgAMClientDeleteFriendsGroup, k_EMsgAMClientDeleteFriendsGroupResponse ),
		FriendsGroupDeleted_t{ .m_nGroupID = nGroupID }, [&]( auto &request ) { request.set_groupid( nGroupID ); },
		[this, nGroupID]( auto & ) {
			m_groups.m_mapNames.Remove( nGroupID );
			m_groups.EndEnumerations();
		} );
}

bool CFriendsGroups::RenameFriendsGroup( const char *pchName, FriendsGroupID_t nGroupID )
{
	return BRequestChange< CMsgClientRenameFriendsGroup, CMsgClientRenameFriendsGroupResponse >(
		&m_user,
		ImmediateRequest(
			"CClientJobRenameFriendsGroup", k_EMsgAMClientRenameFriendsGroup, k_EMsgAMClientRenameFriendsGroupResponse ),
		FriendsGroupRenamed_t(),
		[&]( auto &request ) {
			request.set_groupid( nGroupID );
			request.set_groupname( OrEmpty( pchName ) );
		},
		[this, nGroupID, strName = CUtlString( pchName )](
			auto & ) { m_groups.m_mapNames.InsertOrOverwrite( nGroupID, strName ); } );
}

bool CFriendsGroups::AddFriendToGroup( CTavokID tavokID, FriendsGroupID_t nGroupID )
{
	if ( !BCanBeMember( tavokID, nGroupID ) )
		return false;
	return BRequestChange< CMsgClientAddFriendToGroup, CMsgClientAddFriendToGroupResponse >( &m_user,
		ImmediateRequest( "CClientJobAddFriendToGroup", k_EMsgAMClientAddFriendToGroup, k_EMsgAMClientAddFriendToGroupResponse ),
		FriendsGroupMemberAdded_t(), FillMembership( tavokID, nGroupID ), [this, tavokID, nGroupID]( auto & ) {
			m_groups.AddMember( nGroupID, tavokID );
			m_groups.EndEnumerations();
		} );
}

bool CFriendsGroups::RemoveFriendFromGroup( CTavokID tavokID, FriendsGroupID_t nGroupID )
{
	if ( !BCanBeMember( tavokID, nGroupID ) )
		return false;
	return BRequestChange< CMsgClientRemoveFriendFromGroup, CMsgClientRemoveFriendFromGroupResponse >( &m_user,
		ImmediateRequest(
			"CClientJobRemoveFriendFromGroup", k_EMsgAMClientRemoveFriendFromGroup, k_EMsgAMClientRemoveFriendFromGroupResponse ),
		FriendsGroupMemberRemoved_t(), FillMembership( tavokID, nGroupID ), [this, tavokID, nGroupID]( auto & ) {
			m_groups.RemoveMember( nGroupID, tavokID );
			m_groups.EndEnumerations();
		} );
}

void CFriendsGroups::RemoveFriendFromAllGroups( CTavokID tavokID )
{
	for ( FriendsGroupID_t nGroupID : m_groups.m_groupsOfUser.Get( tavokID ) )
		RemoveFriendFromGroup( tavokID, nGroupID );
}

bool CFriendsGroups::IsFriendMemberOfFriendsGroup( CTavokID tavokID, FriendsGroupID_t nGroupID )
{
	return m_groups.m_groupsOfUser.Get( tavokID ).HasElement( nGroupID );
}

FriendsGroupID_t CFriendsGroups::GetFriendsGroupIDByIndex( int16 iGroup )
{
	int cToSkip = iGroup;
	for ( int i : m_groups.m_mapNames.Slots() )
	{
		if ( cToSkip-- == 0 )
			return m_groups.m_mapNames.Key( i );
	}
	return k_FriendsGroupIDInvalid;
}

const char *CFriendsGroups::GetFriendsGroupName( FriendsGroupID_t nGroupID )
{
	const CUtlString *pstrName = m_groups.m_mapNames.FindElement( nGroupID );
	return pstrName ? pstrName->Get() : NULL;
}

int16 CFriendsGroups::GetFriendsGroupMembershipCount( FriendsGroupID_t nGroupID )
{
	return m_groups.m_membersOfGroup.Get( nGroupID ).Count();
}

CTavokID CFriendsGroups::GetFirstFriendsGroupMember( FriendsGroupID_t nGroupID )
{
	return m_groups.m_membersOfGroup.First( nGroupID ).value_or( CTavokID() );
}

CTavokID CFriendsGroups::GetNextFriendsGroupMember( FriendsGroupID_t nGroupID )
{
	return m_groups.m_membersOfGroup.Next( nGroupID ).value_or( CTavokID() );
}

int16 CFriendsGroups::GetGroupFriendsMembershipCount( CTavokID tavokID )
{
	return m_groups.m_groupsOfUser.Get( tavokID ).Count();
}

FriendsGroupID_t CFriendsGroups::GetFirstGroupFriendsMember( CTavokID tavokID )
{
	return m_groups.m_groupsOfUser.First( tavokID ).value_or( k_FriendsGroupIDInvalid );
}

FriendsGroupID_t CFriendsGroups::GetNextGroupFriendsMember( CTavokID tavokID )
{
	return m_groups.m_groupsOfUser.Next( tavokID ).value_or( k_FriendsGroupIDInvalid );
}

const char *CFriendsGroups::GetPlayerNickname( CTavokID tavokID )
{
	const CUtlString *pstrNickname = m_mapPlayerNicknames.FindElement( tavokID );
	return pstrNickname ? pstrNickname->Get() : NULL;
}

bool CFriendsGroups::SetPlayerNickname( CTavokID tavokID, const char *pchNickname )
{
	if ( tavokID.GetEAccountType() != k_EAccountTypeIndividual || tavokID == m_user.GetTavokID() )
		return false;
	return BRequestChange< CMsgClientSetPlayerNickname, CMsgClientSetPlayerNicknameResponse >(
		&m_user,
		ImmediateRequest(
			"CClientJobSetPlayerNickname", k_EMsgAMClientSetPlayerNickname, k_EMsgAMClientSetPlayerNicknameResponse ),
		PlayerNicknameSet_t(),
		[&]( auto &request ) {
			request.set_tavokid( tavokID.ToUint64() );
			request.set_nickname( OrEmpty( pchNickname ) );
		},
		[this, tavokID, strNickname = CUtlString( pchNickname )]( auto & ) { SetPlayerNicknameLocal( tavokID, strNickname ); } );
}

void CFriendsGroups::SetPlayerNicknameLocal( CTavokID tavokID, const char *pchNickname )
{
	if ( *pchNickname )
		m_mapPlayerNicknames.InsertOrOverwrite( tavokID, pchNickname );
	else
		RemovePlayerNicknameLocal( tavokID );
	m_user.PostCallbackToUI( PersonaStateChange_t{ tavokID, k_EPersonaChangeNickname } );
}

DEFINE_VALIDATE( FriendsGroups_t, m_mapNames, m_membersOfGroup, m_groupsOfUser )
DEFINE_VALIDATE( CFriendsGroups, m_groups, m_mapPlayerNicknames )
