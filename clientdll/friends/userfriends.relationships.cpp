// Making and ending relationships, and announcing the requests of others.

#include "clientdll/friends/friendsmessages.h"
#include "clientdll/friends/friendsrequest.h"
#include "common/ids/namechecks.h"
#include "core1/zprofscope.h"
#include "tavokmessages_clientserver.pb.h"

bool CUserFriends::AddFriend( CTavokID tavokID )
{
	if ( !m_pUser->BLoggedOn() || !BPassFriendsActionGate() )
		return false;
	AssertOrReturn( tavokID.IsValid(), false );
	Assert( tavokID.GetEAccountType() == k_EAccountTypeIndividual );

	CProtoBufMsg< CMsgClientAddFriend > msg( k_EMsgClientAddFriend );
	msg.Body().set_tavokid_to_add( tavokID.ToUint64() );
	m_pUser->GetCMInterface().BSendProtoBufMsg( msg );
	return true;
}

int32 CUserFriends::AddFriendByName( const char *pchName )
{
	if ( !pchName || !m_pUser->BLoggedOn() || !BPassFriendsActionGate() )
		return 0;

	auto OnReply = [this, sName = CUtlString( pchName )]( CBaseAPIJob &, CProtoBufMsg< CMsgClientAddFriendResponse > *pReply ) {
		if ( !pReply )
			return m_pUser->PostCallbackToUI( FriendAdded_t{ k_EResultFail, {} } );

		// A refusal changes nothing: an earlier request or a friendship goes on.
		const FriendAdded_t added{ EResult( pReply->Body().eresult() ), CTavokID( pReply->Body().tavok_id_added() ) };
		if ( added.m_eResult == k_EResultOK )
		{
			ClFriend_t *pFriend = FindOrCreateClFriend( added.m_tavokID );
			if ( pFriend->m_eRelationship != k_EFriendRelationshipFriend )  // the friends list can come first
				pFriend->SetRelationship( k_EFriendRelationshipPendingInviter );
			const std::string &strName = pReply->Body().persona_name_added();
			SetFriendPersonaName( pFriend, strName.empty() ? sName.Get() : strName.c_str() );
		}
		m_pUser->PostCallbackToUI( added );
		PostPersonaStateCallback( FindClFriend( added.m_tavokID ) );
	};
	auto *pJob = new CRequestJob< CMsgClientAddFriend, CMsgClientAddFriendResponse >(
		m_pUser, ImmediateRequest( "CClientJobAddFriendByName", k_EMsgClientAddFriend, k_EMsgClientAddFriendResponse ), OnReply );
	pJob->Request().Body().set_accountname_or_email_to_add( pchName );

	const JobID_t jobID = pJob->GetJobID();
	m_pUser->StartJob( pJob );
	return int32( jobID );
}

bool CUserFriends::InviteFriendByEmail( const char *pchEmail )
{
	if ( !pchEmail || !m_pUser->BLoggedOn() || !BPassFriendsActionGate() ||
		!BIsValidEmailAddress( pchEmail, Q_strlen( pchEmail ) + 1 ) )
		return false;

	auto *pJob = new CRequestJob< MsgClientInviteFriend_t, MsgClientInviteFriendResponse_t >( m_pUser,
		ImmediateRequest( "CClientJobInviteFriendByEmail", k_EMsgClientInviteFriend, k_EMsgClientInviteFriendResponse ),
		[this]( CBaseAPIJob &, auto *pReply ) {
			m_pUser->PostCallbackToUI( FriendInvited_t{ pReply ? pReply->Body().m_eResult : k_EResultFail } );
		} );
	pJob->Request().Body().m_gidInvitation = pJob->GetJobID();
	pJob->Request().AddStrData( pchEmail );
	m_pUser->StartJob( pJob );
	return true;
}

static EFriendRelationship RelationshipAfterIgnore( EFriendRelationship eBefore, bool bIgnore )
{
	const bool bFriend = eBefore == k_EFriendRelationshipFriend || eBefore == k_EFriendRelationshipIgnoredFriend;
	if ( bIgnore )
		return bFriend ? k_EFriendRelationshipIgnoredFriend : k_EFriendRelationshipIgnored;
	return bFriend ? k_EFriendRelationshipFriend : k_EFriendRelationshipNone;
}

bool CUserFriends::SetIgnoreFriend( CTavokID tavokID, bool bIgnore )
{
	if ( !m_pUser->BLoggedOn() || !BPassFriendsActionGate() )
		return false;
	AssertAsOrReturn( tavokID.IsValid(), "m_tavokIDFriend.IsValid()", false );
	AssertAs(
		tavokID.GetEAccountType() == k_EAccountTypeIndividual, "m_tavokIDFriend.GetEAccountType() == k_EAccountTypeIndividual" );

	auto *pJob = new CRequestJob< MsgClientSetIgnoreFriend_t, MsgClientSetIgnoreFriendResponse_t >( m_pUser,
		ImmediateRequest( "CClientJobSetIgnoreFriend", k_EMsgClientSetIgnoreFriend, k_EMsgClientSetIgnoreFriendResponse ),
		[this, tavokID, bIgnore]( CBaseAPIJob &, auto *pReply ) {
			if ( !pReply || pReply->Body().m_eResult != k_EResultOK )
				return;
			ClFriend_t *pFriend = FindOrCreateClFriend( tavokID );
			pFriend->SetRelationship( RelationshipAfterIgnore( pFriend->m_eRelationship, bIgnore ) );
			m_pUser->PostCallbackToUI( FriendIgnored_t{ k_EResultOK, m_pUser->GetTavokID(), tavokID, bIgnore } );
		} );
	pJob->Request().Body() = { m_pUser->GetTavokID(), tavokID, bIgnore };
	m_pUser->StartJob( pJob );
	return true;
}

void CUserFriends::EndRelationship( ClFriend_t *pFriend )
{
	m_groups.RemoveFriendFromAllGroups( pFriend->m_TavokID );
	pFriend->ClearRelationship();
}

bool CUserFriends::RemoveFriend( CTavokID tavokID )
{
	ClFriend_t *pFriend = FindClFriend( tavokID );
	if ( !m_pUser->BLoggedOn() || !pFriend )
		return false;

	CProtoBufMsg< CMsgClientRemoveFriend > msg( k_EMsgClientRemoveFriend );
	msg.Body().set_friendid( pFriend->m_TavokID.ToUint64() );
	m_pUser->GetCMInterface().BSendProtoBufMsg( msg );

	EndRelationship( pFriend );
	PostPersonaStateCallback( pFriend );
	return true;
}

bool CUserFriends::HideFriend( CTavokID tavokID, bool bHide )
{
	ClFriend_t *pFriend = FindClFriend( tavokID );
	if ( !m_pUser->BLoggedOn() || !pFriend )
		return false;

	CProtoBufMsg< CMsgClientHideFriend > msg( k_EMsgClientHideFriend );
	msg.Body().set_friendid( pFriend->m_TavokID.ToUint64() );
	msg.Body().set_hide( bHide );
	m_pUser->GetCMInterface().BSendProtoBufMsg( msg );

	if ( bHide )
		EndRelationship( pFriend );
	PostPersonaStateCallback( pFriend );
	return true;
}

bool CUserFriends::ReportChatDeclined( CTavokID tavokID )
{
	if ( !m_pUser->BLoggedOn() )
		return false;
	BSendToService( *m_pUser, MsgClientChatDeclined_t{ tavokID } );
	return true;
}

void CUserFriends::PostOutstandingRequestFriendshipCallbacks()
{
	ZPROF_SCOPE( "PostOutstandingRequestFriendshipCallbacks", ClientDLL );
	if ( m_state.m_ePersonaState == k_EPersonaStateOffline || !m_pUser->BHasChatDestination() )
		return;

	CUtlVector< CTavokID > &vecInvites = m_state.m_vecTavokIDInvites;
	for ( int i = vecInvites.Count() - 1; i >= 0; i-- )
	{
		if ( BSettleInvite( vecInvites[i] ) )
			vecInvites.Remove( i );
	}
}

// Announces the invitation if it still stands and is new. Returns false if it has to wait for its name or picture.
bool CUserFriends::BSettleInvite( CTavokID tavokID )
{
	const ClFriend_t *pFriend = FindClFriend( tavokID );
	const ClClan_t *pClan = GetClClanByTavokID( tavokID );
	const bool bStands = pFriend ? pFriend->m_eRelationship == k_EFriendRelationshipPendingInvitee
								 : pClan && pClan->m_eRelationship == k_EClanRelationshipInvited;
	if ( !bStands || m_state.m_treeTavokIDInvitesPosted.HasElement( tavokID ) )
		return true;

	const bool bReady = pFriend ? !pFriend->m_sPersonaName.IsEmpty() && pFriend->m_avatar.m_bSettled
								: !pClan->m_sClanName.IsEmpty() && pClan->m_avatar.m_bSettled;
	if ( !bReady )
		return false;

	m_state.m_treeTavokIDInvitesPosted.Insert( tavokID );
	m_pUser->PostCallbackToUI( UserRequestingFriendship_t{ tavokID } );
	return true;
}
