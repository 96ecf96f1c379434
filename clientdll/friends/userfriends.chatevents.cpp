// What the service's messages do to the records of chat rooms. Each room is also a friend source, and a room of the voice
// system; both are kept in step here.

#include "clientdll/friends/ingamechat.h"
#include "clientdll/friends/userfriends.internal.h"
#include "public/callbacks/matchmaking.h"

// Walks the room records and hands out a borrowed pointer. The record belongs to
// m_vecPClChatRooms, so the pointer is good only until DestroyChatRoom removes that record. NULL
// means that there is no record.
ClChatRoom_t *CUserFriends::GetClChatRoomByTavokID( CTavokID tavokIDChat )
{
	for ( const auto &pRoom : m_state.m_vecPClChatRooms )
	{
		if ( pRoom->m_TavokID == tavokIDChat )
			return pRoom.get();
	}
	return NULL;
}

ClChatRoom_t *CUserFriends::AddClChatRoom( CTavokID tavokIDChat )
{
	// A room has one record at most. The search returns the first match, so a second record for
	// the same id could not be reached.
	AssertOrReturn( NULL == GetClChatRoomByTavokID( tavokIDChat ), GetClChatRoomByTavokID( tavokIDChat ) );

	m_state.m_vecPClChatRooms.AddToTail( std::make_unique< ClChatRoom_t >() );
	// The vector holds owning pointers, not the records themselves, so this pointer stays good
	// when the vector grows.
	ClChatRoom_t *pRoom = m_state.m_vecPClChatRooms.Tail().get();
	pRoom->m_TavokID = tavokIDChat;
	pRoom->m_tavokIDLocalUser = m_pUser->GetTavokID();
	if ( GetVoiceSystem() )
		GetVoiceSystem()->AddChatRoom( tavokIDChat, pRoom->m_tavokIDLocalUser );
	return pRoom;
}

// Ends a room completely. DestroyChatRoom leaves the friend source alone, so it is removed here,
// even if no record was found.
void CUserFriends::RemoveClChatRoom( CTavokID tavokIDChat )
{
	// Runs backwards, because a removal moves the later rooms down by one index.
	for ( int i = GetChatRoomCount() - 1; i >= 0; i-- )
	{
		if ( GetChatRoomByIndex( i ) == tavokIDChat )
			DestroyChatRoom( i );
	}
	RemoveClFriendSource( tavokIDChat );
}

// Tells everyone who knows the room while its record still exists. The record must go last,
// because each step before reads the id from it.
void CUserFriends::DestroyChatRoom( int iRoom )
{
	ClChatRoom_t *pRoom = m_state.m_vecPClChatRooms[iRoom].get();
	RemoveAllChatMembers( pRoom );
	if ( GetVoiceSystem() )
	{
		GetVoiceSystem()->OnChatRoomMemberStoppedSpeaking( pRoom->m_TavokID, pRoom->m_tavokIDLocalUser );
		GetVoiceSystem()->RemoveChatRoom( pRoom->m_TavokID );
	}

	// The games' uses are counted in the record, so they end with it.
	for ( const auto &[nAppID, pInGameChat] : m_mapAppToInGameChat )
		pInGameChat->OnRoomRemoved( pRoom->m_TavokID );
	// This frees the record, so pRoom must not be used after it.
	m_state.m_vecPClChatRooms.Remove( iRoom );
}

// Enters a member in three places: the record, the friend source and the voice system. For a
// member who is already there, the details are replaced and the speaking flag stays.
void CUserFriends::AddClChatMember( ClChatRoom_t *pRoom, CTavokID tavokIDMember, uint32 unDetails )
{
	pRoom->m_mapChatMembers.FindOrInsert( tavokIDMember ).m_unDetails = unDetails;
	AddFriendToSource( tavokIDMember, pRoom->m_TavokID );
	if ( GetVoiceSystem() )
		GetVoiceSystem()->AddChatRoomMember( pRoom->m_TavokID, tavokIDMember );
}

// Takes the members out of the voice system and the record, but not out of the friend source.
// RemoveClChatRoom drops that as a whole.
void CUserFriends::RemoveAllChatMembers( ClChatRoom_t *pRoom )
{
	for ( int i : pRoom->m_mapChatMembers.Slots() )
	{
		if ( GetVoiceSystem() )
			GetVoiceSystem()->RemoveChatRoomMember( pRoom->m_TavokID, pRoom->m_mapChatMembers.Key( i ) );
	}
	pRoom->m_mapChatMembers.RemoveAll();
}

// The room's member map must be filled before this call, because whoever is missing from it is
// removed from the source. If the source lists A, B and C and the map has A and C, B goes.
void CUserFriends::OnChatRoomEntered( ClChatRoom_t *pRoom )
{
	pRoom->m_eState = ClChatRoom_t::k_EStateJoined;

	// The source still lists those who left while the user was signed out.
	CUtlVector< CTavokID > vecGone;
	if ( CFriendSource *pSource = FindSource( pRoom->m_TavokID ) )
	{
		for ( const CFriendSource::Item_t &item : pSource->GetUsers() )
		{
			if ( !pRoom->m_mapChatMembers.HasElement( item.m_tavokID ) )
				vecGone.AddToTail( item.m_tavokID );
		}
	}
	// A second pass, so that the source's list does not change while the loop above walks it.
	for ( CTavokID tavokID : vecGone )
		RemoveFriendFromSource( tavokID, pRoom->m_TavokID );

	UpdateGameDataBlobLobby( k_uAppIdInvalid );
	NotifyInGameChatsOfJoin( pRoom );
}

// If only games want the room, the user interface opens no window. The record keeps the result for when it does.
void CUserFriends::ReportChatRoomEnterResult( const ChatRoomEnterResult_t &result )
{
	ClChatRoom_t *pRoom = GetClChatRoomByTavokID( result.m_tavokIDChat );
	bool bForGames = pRoom && pRoom->m_cInGameUses > 0;
	for ( const auto &[nAppID, pInGameChat] : m_mapAppToInGameChat )
		bForGames |= pInGameChat->BJoinPending( result.m_tavokIDChat );

	// Without a game the window opens. With one, the result reaches the user interface only if the
	// window is already open. A pending join counts as a game's wish even when the room has no
	// record yet.
	const bool bForWindow = !bForGames || ( pRoom && pRoom->m_bWindowOpen );
	if ( pRoom )
	{
		pRoom->m_enterResult = result;
		pRoom->m_bWindowOpen = bForWindow;
	}
	if ( bForWindow )
		m_pUser->PostCallbackToUI( result );
}

// Adds an entry to the room's history if the gate lets the action pass. On false nothing is stored
// and *piChatID is left untouched. piChatID may be NULL.
bool CUserFriends::BAddChatRoomEntry(
	ClChatRoom_t *pRoom, CTavokID tavokIDSender, EChatEntryType eType, const void *pvData, int cubData, int *piChatID )
{
	if ( !BPassFriendsActionGate() )
		return false;
	const int iChatID = pRoom->m_history.Add( eType, tavokIDSender, pvData, cubData );
	if ( piChatID )
		*piChatID = iChatID;
	return true;
}

// Does not check whether the flag really changes. UpdateChatMemberState does that, so that a
// repeated message posts no second callback.
void CUserFriends::SetChatMemberSpeaking( ClChatRoom_t *pRoom, CTavokID tavokIDMember, bool bSpeaking )
{
	if ( ClChatMember_t *pMember = pRoom->m_mapChatMembers.FindElement( tavokIDMember ) )
		pMember->m_bVoiceSpeaker = bSpeaking;

	if ( GetVoiceSystem() && bSpeaking )
		GetVoiceSystem()->OnChatRoomMemberStartedSpeaking( pRoom->m_TavokID, tavokIDMember );
	else if ( GetVoiceSystem() )
		GetVoiceSystem()->OnChatRoomMemberStoppedSpeaking( pRoom->m_TavokID, tavokIDMember );
	m_pUser->PostCallbackToUI( ChatRoomVoiceSpeaking_t{ pRoom->m_TavokID, tavokIDMember, bSpeaking } );
}

// Handles the voice bits first, then parts the user's own changes from those of others. Only the
// latter reach the entries and callbacks at the end.
void CUserFriends::UpdateChatMemberState(
	ClChatRoom_t *pRoom, CTavokID tavokIDMember, uint32 rgfStateChange, uint32 unDetails, CTavokID tavokIDMakingChange )
{
	constexpr uint32 k_rgfVoice = k_EChatMemberStateChangeVoiceSpeaking | k_EChatMemberStateChangeVoiceDoneSpeaking;
	constexpr uint32 k_rgfGone = k_EChatMemberStateChangeLeft | k_EChatMemberStateChangeDisconnected |
		k_EChatMemberStateChangeKicked | k_EChatMemberStateChangeBanned;

	const ClChatMember_t *pClChatMember = pRoom->m_mapChatMembers.FindElement( tavokIDMember );
	if ( rgfStateChange & k_rgfVoice )
	{
		// If both voice bits are set, speaking wins.
		const bool bSpeaking = rgfStateChange & k_EChatMemberStateChangeVoiceSpeaking;
		Assert( pClChatMember );
		if ( pClChatMember && pClChatMember->m_bVoiceSpeaker != bSpeaking )
			SetChatMemberSpeaking( pRoom, tavokIDMember, bSpeaking );
	}

	// A kick or ban destroys the room in this call, so pRoom must not be touched afterwards.
	if ( BIsOwnID( tavokIDMember ) )
		return OnOwnChatMemberStateChanged( pRoom, rgfStateChange, tavokIDMakingChange );

	// Both branches change the member map, so pClChatMember may be stale after them. Only the last
	// branch, which runs neither, looks at it again.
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

	// The two callbacks take the same values in a different order: the lobby's has the user who
	// made the change before the state bits.
	if ( pRoom->BLobby() )
		m_pUser->PostCallbackToAll( LobbyChatUpdate_t{ pRoom->m_TavokID, tavokIDMember, tavokIDMakingChange, rgfStateChange } );
	else
		m_pUser->PostCallbackToUI(
			ChatMemberStateChange_t{ pRoom->m_TavokID, tavokIDMember, rgfStateChange, tavokIDMakingChange } );
}

// Only a kick or a ban ends the room here, and a kick wins if both bits are set. Any other change
// returns early and leaves the room as it is.
void CUserFriends::OnOwnChatMemberStateChanged( ClChatRoom_t *pRoom, uint32 rgfStateChange, CTavokID tavokIDMakingChange )
{
	const CTavokID tavokIDChat = pRoom->m_TavokID;
	const bool bKicked = rgfStateChange & k_EChatMemberStateChangeKicked;
	if ( bKicked && pRoom->BLobby() )
		m_pUser->PostCallbackToAll( LobbyKicked_t{ tavokIDChat, tavokIDMakingChange } );
	else if ( bKicked )
		m_pUser->PostCallbackToUI( ChatRoomKicked_t{ tavokIDChat, tavokIDMakingChange } );
	else if ( rgfStateChange & k_EChatMemberStateChangeBanned )
		m_pUser->PostCallbackToUI( ChatRoomBanned_t{ tavokIDChat, tavokIDMakingChange } );
	else
		return AssertMsg( false, "Received an unknown update %d to our own chat member state", rgfStateChange );
	RemoveClChatRoom( tavokIDChat );
}

void CUserFriends::OnChatMemberLeft(
	ClChatRoom_t *pRoom, CTavokID tavokIDMember, uint32 rgfStateChange, CTavokID tavokIDMakingChange )
{
	RemoveFriendFromSource( tavokIDMember, pRoom->m_TavokID );
	// Remove must stay on the left: it has to run even without a voice system, which is told only
	// about members who were in the record.
	if ( pRoom->m_mapChatMembers.Remove( tavokIDMember ) && GetVoiceSystem() )
		GetVoiceSystem()->RemoveChatRoomMember( pRoom->m_TavokID, tavokIDMember );

	// Several bits can be set at once, and the first match decides. Kicked together with
	// disconnected is stored as kicked.
	EChatEntryType eType = k_EChatEntryTypeLeft;
	if ( rgfStateChange & k_EChatMemberStateChangeKicked )
		eType = k_EChatEntryTypeKicked;
	else if ( rgfStateChange & k_EChatMemberStateChangeBanned )
		eType = k_EChatEntryTypeBanned;
	else if ( rgfStateChange & k_EChatMemberStateChangeDisconnected )
		eType = k_EChatEntryTypeDisconnected;

	// Only kicks and bans carry the id of the user who made the change. For the others the size is
	// 0, so the entry has no data.
	const int cubPayload = eType == k_EChatEntryTypeKicked || eType == k_EChatEntryTypeBanned ? sizeof( CTavokID ) : 0;
	const bool bStored = BAddChatRoomEntry( pRoom, tavokIDMember, eType, &tavokIDMakingChange, cubPayload, NULL );
	AssertAs( bStored, "BAddChatRoomEntry( tavokIDChat, tavokIDUser, eChatEntryType, pubData, cubData, __null )" );
}

// Updates known members only and never adds one. For a lobby the details are stored without a
// callback.
void CUserFriends::UpdateChatMemberInfo( ClChatRoom_t *pRoom, CTavokID tavokIDMember, uint32 unDetails, uint32 rgfPermissions )
{
	ClChatMember_t *pMember = pRoom->m_mapChatMembers.FindElement( tavokIDMember );
	if ( !pMember )
		return;
	pMember->m_unDetails = unDetails;
	if ( pRoom->BLobby() )
		return;

	// The permissions are kept for the user alone. For another member the callback reports 0.
	const bool bSelf = BIsOwnID( tavokIDMember );
	if ( bSelf )
		pRoom->m_rgfPermissions = rgfPermissions;
	m_pUser->PostCallbackToUI( ChatMemberInfoUpdate_t{ pRoom->m_TavokID, tavokIDMember, bSelf ? rgfPermissions : 0 } );
}
