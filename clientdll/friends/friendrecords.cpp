#include "clientdll/friends/userfriends.internal.h"

#include "core1/validate.h"

namespace
{
uint32 FlagOfRelationship( EFriendRelationship eRelationship )
{
	static constexpr uint32 k_rgunFlags[] = { 0, k_EFriendFlagBlocked, k_EFriendFlagPendingInvitee, k_EFriendFlagFriend,
		k_EFriendFlagPendingInviter, k_EFriendFlagIgnored, k_EFriendFlagIgnoredFriend, k_EFriendFlagSuggested };
	AssertAsOrReturn( uint32( eRelationship ) < std::size( k_rgunFlags ), "Unsupported friend relationship", 0 );
	return k_rgunFlags[eRelationship];
}

bool BIsReasonToTrack( EFriendRelationship eRelationship )
{
	return eRelationship != k_EFriendRelationshipNone && eRelationship != k_EFriendRelationshipBlocked;
}
}  // namespace

void ClFriend_t::SetFlags( uint32 unFriendFlags, bool bSet )
{
	if ( BUpdate( m_unFriendFlags, bSet ? m_unFriendFlags | unFriendFlags : m_unFriendFlags & ~unFriendFlags ) )
		m_pUserFriends->m_unListedFlags.reset();
}

void ClFriend_t::SetPersonaState( EPersonaState ePersonaState )
{
	const bool bWasOnline = BOnline();
	if ( !BUpdate( m_ePersonaState, ePersonaState ) )
		return;

	m_unPersonaChangeFlags |= k_EPersonaChangeStatus;
	if ( BOnline() != bWasOnline )
		m_unPersonaChangeFlags |= bWasOnline ? k_EPersonaChangeWentOffline : k_EPersonaChangeCameOnline;
}

void ClFriend_t::SetRelationship( EFriendRelationship eRelationship )
{
	const EFriendRelationship eFormer = std::exchange( m_eRelationship, eRelationship );
	if ( eFormer == eRelationship )
		return;

	SetFlags( FlagOfRelationship( eFormer ), false );
	SetFlags( FlagOfRelationship( eRelationship ), true );
	m_unPersonaChangeFlags |= k_EPersonaChangeRelationship;

	if ( eFormer == k_EFriendRelationshipPendingInvitee )
		m_pUserFriends->m_state.m_vecTavokIDInvites.FindAndRemove( m_TavokID );
	if ( eRelationship == k_EFriendRelationshipPendingInvitee )
		m_pUserFriends->m_state.m_vecTavokIDInvites.AddToTail( m_TavokID );

	m_cTrackingRefs += BIsReasonToTrack( eRelationship ) - BIsReasonToTrack( eFormer );
	if ( m_cTrackingRefs == 0 )
		ClearGameInfo();
}

void ClFriend_t::ClearGameInfo()
{
	ClearGameServer();
	m_unPersonaStateFlags = 0;
	m_rtLastLogoff = CRTime::RTime32TimeCur();
	SetPersonaState( k_EPersonaStateOffline );
}

void ClFriend_t::SetOnGameServer( bool bOnServer )
{
	if ( BHasFlags( k_EFriendFlagOnGameServer ) == bOnServer )
		return;
	SetFlags( k_EFriendFlagOnGameServer, bOnServer );
	m_pUserFriends->RecordCoplayEvent( m_TavokID );
}

void ClFriend_t::AddFriendSource( CTavokID tavokIDSource )
{
	if ( tavokIDSource.BClanAccount() )
		SetFlags( k_EFriendFlagClanMember, ++m_cClanSources > 0 );
	else if ( tavokIDSource.GetEAccountType() == k_EAccountTypeAnonGameServer )
		SetOnGameServer( true );

	m_unPersonaChangeFlags |= k_EPersonaChangeJoinedSource;
	m_cTrackingRefs++;
}

bool ClFriend_t::BRemoveFriendSource( CTavokID tavokIDSource )
{
	if ( tavokIDSource.BClanAccount() )
		SetFlags( k_EFriendFlagClanMember, --m_cClanSources > 0 );
	else if ( tavokIDSource.GetEAccountType() == k_EAccountTypeAnonGameServer )
		SetOnGameServer( false );

	m_unPersonaChangeFlags |= k_EPersonaChangeLeftSource;
	if ( --m_cTrackingRefs > 0 || m_bIsSelf )
		return false;
	ClearGameInfo();
	return true;
}

void ClFriend_t::SetFacebookInfo( const char *pchFacebookName, uint64 ulFacebookID )
{
	AssertAs( *pchFacebookName, "pchFacebookName[ 0 ] != '\\0'" );
	Assert( ulFacebookID != 0 );
	m_sFacebookName = pchFacebookName;
	m_ulFacebookID = ulFacebookID;
	m_unPersonaChangeFlags |= k_EPersonaChangeLinkedAccount;
}

DEFINE_VALIDATE( ClFriend_t, m_sPersonaName, m_sGameExtraInfo, m_sFacebookName, m_pkv )

DEFINE_VALIDATE( Conversation_t, m_history, m_vecSerializedChatDlg )

DEFINE_VALIDATE( ClClan_t, m_sClanName, m_sClanTag )
