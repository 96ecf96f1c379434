// What the service's messages do to the records of chat rooms. Each room is also a friend source, and a room of the voice
// system; both are kept in step here.

#include "clientdll/friends/ingamechat.h"
#include "clientdll/friends/userfriends.internal.h"
#include "core1/validate.h"
#include "public/callbacks/matchmaking.h"

IP2PVoiceSystem *CChatRooms::GetVoiceSystem() const
{
	return m_friends.GetVoiceSystem();
}

ClChatRoom_t *CChatRooms::GetClChatRoomByTavokID( CTavokID tavokIDChat )
{
	for ( const auto &pRoom : m_vecPClChatRooms )
	{
		if ( pRoom->m_TavokID == tavokIDChat )
			return pRoom.get();
	}
	return NULL;
}

ClChatRoom_t *CChatRooms::AddClChatRoom( CTavokID tavokIDChat )
{
	AssertOrReturn( NULL == GetClChatRoomByTavokID( tavokIDChat ), GetClChatRoomByTavokID( tavokIDChat ) );

	m_vecPClChatRooms.AddToTail( std::make_unique< ClChatRoom_t >() );
	ClChatRoom_t *pRoom = m_vecPClChatRooms.Tail().get();
	pRoom->m_TavokID = tavokIDChat;
	pRoom->m_tavokIDLocalUser = m_user.GetTavokID();
	if ( GetVoiceSystem() )
		GetVoiceSystem()->AddChatRoom( tavokIDChat, pRoom->m_tavokIDLocalUser );
	return pRoom;
}

void CChatRooms::RemoveClChatRoom( CTavokID tavokIDChat )
{
	for ( int i = GetChatRoomCount() - 1; i >= 0; i-- )
	{
		if ( GetChatRoomByIndex( i ) == tavokIDChat )
			DestroyChatRoom( i );
	}
	m_friends.RemoveClFriendSource( tavokIDChat );
}

void CChatRooms::DestroyChatRoom( int iRoom )
{
	ClChatRoom_t *pRoom = m_vecPClChatRooms[iRoom].get();
	RemoveAllChatMembers( pRoom );
	if ( GetVoiceSystem() )
	{
		GetVoiceSystem()->OnChatRoomMemberStoppedSpeaking( pRoom->m_TavokID, pRoom->m_tavokIDLocalUser );
		GetVoiceSystem()->RemoveChatRoom( pRoom->m_TavokID );
	}

	// The games' uses are counted in the record, so they end with it.
	for ( const auto &[nAppID, pInGameChat] : m_mapAppToInGameChat )
		pInGameChat->OnRoomRemoved( pRoom->m_TavokID );
	m_vecPClChatRooms.Remove( iRoom );
}

// The service has ended the former account's memberships with its session, so the rooms go without a message.
void CChatRooms::OnAccountChanged( CTavokID )
{
	while ( GetChatRoomCount() > 0 )
		DestroyChatRoom( GetChatRoomCount() - 1 );
}

void CChatRooms::RejoinChatRooms()
{
	for ( const auto &pClChatRoom : m_vecPClChatRooms )
	{
		if ( pClChatRoom->m_eState != ClChatRoom_t::k_EStateDisconnected )
			continue;
		const bool bSent = BJoinChatRoom( pClChatRoom->m_TavokID, false );
		AssertAs( bSent, "JoinChatRoom( pClChatRoom->m_TavokID )" );
		AssertAs( pClChatRoom->m_eState == ClChatRoom_t::k_EStateRejoining, "pClChatRoom->m_bReJoiningChat" );
	}
}

void CChatRooms::EmptyChatRooms()
{
	for ( const auto &pRoom : m_vecPClChatRooms )
		RemoveAllChatMembers( pRoom.get() );
}

void CChatRooms::ResetChatRoomsJoinedState()
{
	for ( const auto &pRoom : m_vecPClChatRooms )
		pRoom->m_eState = ClChatRoom_t::k_EStateDisconnected;
}

void CChatRooms::AddMembersToSources()
{
	for ( const auto &pRoom : m_vecPClChatRooms )
	{
		for ( const auto &[tavokID, member] : pRoom->m_mapChatMembers )
			m_friends.AddFriendToSource( tavokID, pRoom->m_TavokID );
	}
}

void CChatRooms::AddClChatMember( ClChatRoom_t *pRoom, CTavokID tavokIDMember, uint32 unDetails )
{
	pRoom->m_mapChatMembers.FindOrInsert( tavokIDMember ).m_unDetails = unDetails;
	m_friends.AddFriendToSource( tavokIDMember, pRoom->m_TavokID );
	if ( GetVoiceSystem() )
		GetVoiceSystem()->AddChatRoomMember( pRoom->m_TavokID, tavokIDMember );
}

void CChatRooms::RemoveAllChatMembers( ClChatRoom_t *pRoom )
{
	for ( int i : pRoom->m_mapChatMembers.Slots() )
	{
		if ( GetVoiceSystem() )
			GetVoiceSystem()->RemoveChatRoomMember( pRoom->m_TavokID, pRoom->m_mapChatMembers.Key( i ) );
	}
	pRoom->m_mapChatMembers.RemoveAll();
}

void CChatRooms::OnChatRoomEntered( ClChatRoom_t *pRoom )
{
	pRoom->m_eState = ClChatRoom_t::k_EStateJoined;

	// The source still lists those who left while the user was signed out.
	CUtlVector< CTavokID > vecGone;
	if ( CFriendSource *pSource = m_friends.FindSource( pRoom->m_TavokID ) )
	{
		for ( const CFriendSource::Item_t &item : pSource->GetUsers() )
		{
			if ( !pRoom->m_mapChatMembers.HasElement( item.m_tavokID ) )
				vecGone.AddToTail( item.m_tavokID );
		}
	}
	for ( CTavokID tavokID : vecGone )
		m_friends.RemoveFriendFromSource( tavokID, pRoom->m_TavokID );

	m_friends.UpdateGameDataBlobLobby( k_uAppIdInvalid );
	NotifyInGameChatsOfJoin( pRoom );
}

// If only games want the room, the user interface opens no window. The record keeps the result for when it does.
void CChatRooms::ReportChatRoomEnterResult( const ChatRoomEnterResult_t &result )
{
	ClChatRoom_t *pRoom = GetClChatRoomByTavokID( result.m_tavokIDChat );
	bool bForGames = pRoom && pRoom->m_cInGameUses > 0;
	for ( const auto &[nAppID, pInGameChat] : m_mapAppToInGameChat )
		bForGames |= pInGameChat->BJoinPending( result.m_tavokIDChat );

	const bool bForWindow = !bForGames || ( pRoom && pRoom->m_bWindowOpen );
	if ( pRoom )
	{
		pRoom->m_enterResult = result;
		pRoom->m_bWindowOpen = bForWindow;
	}
	if ( bForWindow )
		m_user.PostCallbackToUI( result );
}

bool CChatRooms::BAddChatRoomEntry(
	ClChatRoom_t *pRoom, CTavokID tavokIDSender, EChatEntryType eType, const void *pvData, int cubData, int *piChatID )
{
	if ( !m_friends.BPassFriendsActionGate() )
		return false;
	const int iChatID = pRoom->m_history.Add( eType, tavokIDSender, pvData, cubData );
	if ( piChatID )
		*piChatID = iChatID;
	return true;
}

void CChatRooms::SetChatMemberSpeaking( ClChatRoom_t *pRoom, CTavokID tavokIDMember, bool bSpeaking )
{
	if ( ClChatMember_t *pMember = pRoom->m_mapChatMembers.FindElement( tavokIDMember ) )
		pMember->m_bVoiceSpeaker = bSpeaking;

	if ( GetVoiceSystem() && bSpeaking )
		GetVoiceSystem()->OnChatRoomMemberStartedSpeaking( pRoom->m_TavokID, tavokIDMember );
	else if ( GetVoiceSystem() )
		GetVoiceSystem()->OnChatRoomMemberStoppedSpeaking( pRoom->m_TavokID, tavokIDMember );
	m_user.PostCallbackToUI( ChatRoomVoiceSpeaking_t{ pRoom->m_TavokID, tavokIDMember, bSpeaking } );
}

void CChatRooms::UpdateChatMemberState(
	ClChatRoom_t *pRoom, CTavokID tavokIDMember, uint32 rgfStateChange, uint32 unDetails, CTavokID tavokIDMakingChange )
{
	constexpr uint32 k_rgfVoice = k_EChatMemberStateChangeVoiceSpeaking | k_EChatMemberStateChangeVoiceDoneSpeaking;
	constexpr uint32 k_rgfGone = k_EChatMemberStateChangeLeft | k_EChatMemberStateChangeDisconnected |
		k_EChatMemberStateChangeKicked | k_EChatMemberStateChangeBanned;

	const ClChatMember_t *pClChatMember = pRoom->m_mapChatMembers.FindElement( tavokIDMember );
	if ( rgfStateChange & k_rgfVoice )
	{
		const bool bSpeaking = rgfStateChange & k_EChatMemberStateChangeVoiceSpeaking;
		Assert( pClChatMember );
		if ( pClChatMember && pClChatMember->m_bVoiceSpeaker != bSpeaking )
			SetChatMemberSpeaking( pRoom, tavokIDMember, bSpeaking );
	}

	if ( m_friends.BIsOwnID( tavokIDMember ) )
		return OnOwnChatMemberStateChanged( pRoom, rgfStateChange, tavokIDMakingChange );

	if ( rgfStateChange & k_EChatMemberStateChangeEntered )
	{
		AddClChatMember( pRoom, tavokIDMember, unDetails );
		const bool bStored = BAddChatRoomEntry( pRoom, tavokIDMember, k_EChatEntryTypeEntered, NULL, 0, NULL );
		AssertAs( bStored, "BAddChatRoomEntry( tavokIDChat, tavokIDUser, k_EChatEntryTypeEntered, __null, 0, __null )" );
	}
	else if ( rgfStateChange & k_rgfGone )
		OnChatMemberLeft( pRoom, tavokIDMember, rgfStateChange, tavokIDMakingChange );
	else
		AssertOrReturn( pClChatMember );

	if ( pRoom->BLobby() )
		m_user.PostCallbackToAll( LobbyChatUpdate_t{ pRoom->m_TavokID, tavokIDMember, tavokIDMakingChange, rgfStateChange } );
	else
		m_user.PostCallbackToUI(
			ChatMemberStateChange_t{ pRoom->m_TavokID, tavokIDMember, rgfStateChange, tavokIDMakingChange } );
}

void CChatRooms::OnOwnChatMemberStateChanged( ClChatRoom_t *pRoom, uint32 rgfStateChange, CTavokID tavokIDMakingChange )
{
	const CTavokID tavokIDChat = pRoom->m_TavokID;
	const bool bKicked = rgfStateChange & k_EChatMemberStateChangeKicked;
	if ( bKicked && pRoom->BLobby() )
		m_user.PostCallbackToAll( LobbyKicked_t{ tavokIDChat, tavokIDMakingChange } );
	else if ( bKicked )
		m_user.PostCallbackToUI( ChatRoomKicked_t{ tavokIDChat, tavokIDMakingChange } );
	else if ( rgfStateChange & k_EChatMemberStateChangeBanned )
		m_user.PostCallbackToUI( ChatRoomBanned_t{ tavokIDChat, tavokIDMakingChange } );
	else
		return AssertMsg( false, "Received an unknown update %d to our own chat member state", rgfStateChange );
	RemoveClChatRoom( tavokIDChat );
}

void CChatRooms::OnChatMemberLeft(
	ClChatRoom_t *pRoom, CTavokID tavokIDMember, uint32 rgfStateChange, CTavokID tavokIDMakingChange )
{
	m_friends.RemoveFriendFromSource( tavokIDMember, pRoom->m_TavokID );
	if ( pRoom->m_mapChatMembers.Remove( tavokIDMember ) && GetVoiceSystem() )
		GetVoiceSystem()->RemoveChatRoomMember( pRoom->m_TavokID, tavokIDMember );

	EChatEntryType eType = k_EChatEntryTypeLeft;
	if ( rgfStateChange & k_EChatMemberStateChangeKicked )
		eType = k_EChatEntryTypeKicked;
	else if ( rgfStateChange & k_EChatMemberStateChangeBanned )
		eType = k_EChatEntryTypeBanned;
	else if ( rgfStateChange & k_EChatMemberStateChangeDisconnected )
		eType = k_EChatEntryTypeDisconnected;

	const int cubPayload = eType == k_EChatEntryTypeKicked || eType == k_EChatEntryTypeBanned ? sizeof( CTavokID ) : 0;
	const bool bStored = BAddChatRoomEntry( pRoom, tavokIDMember, eType, &tavokIDMakingChange, cubPayload, NULL );
	AssertAs( bStored, "BAddChatRoomEntry( tavokIDChat, tavokIDUser, eChatEntryType, pubData, cubData, __null )" );
}

void CChatRooms::UpdateChatMemberInfo( ClChatRoom_t *pRoom, CTavokID tavokIDMember, uint32 unDetails, uint32 rgfPermissions )
{
	ClChatMember_t *pMember = pRoom->m_mapChatMembers.FindElement( tavokIDMember );
	if ( !pMember )
		return;
	pMember->m_unDetails = unDetails;
	if ( pRoom->BLobby() )
		return;

	const bool bSelf = m_friends.BIsOwnID( tavokIDMember );
	if ( bSelf )
		pRoom->m_rgfPermissions = rgfPermissions;
	m_user.PostCallbackToUI( ChatMemberInfoUpdate_t{ pRoom->m_TavokID, tavokIDMember, bSelf ? rgfPermissions : 0 } );
}

DEFINE_VALIDATE( ClChatRoom_t, m_sName, m_mapChatMembers, m_history, m_vecSerializedChatDlg )

void CChatRooms::Validate( CValidator &validator, const char *pchName )
{
	CValidateScope scope( validator, "CChatRooms", this, pchName );
	ValidateOwned( m_vecPClChatRooms, m_RateLimitChatMsgs, m_mapAppToInGameChat );
	for ( auto &pRoom : m_vecPClChatRooms )
		ValidateOwned( pRoom );
	for ( auto &[nAppID, pInGameChat] : m_mapAppToInGameChat )
		ValidateOwned( pInGameChat );
}
