// What callers do with chat rooms. No method here creates a room's record: the service's answer to a join does.

#include "clientdll/friends/friendsmessages.h"
#include "clientdll/friends/friendsrequest.h"
#include "clientdll/friends/ingamechat.h"
#include "core0/unicode.h"
#include "public/callbacks/matchmaking.h"
#include "tavokmessages_clientserver.pb.h"

#include <algorithm>

namespace
{
constexpr int k_cMaxChatCharacters = 2048;

bool BIsValidChatID( CTavokID tavokID )
{
	return tavokID.BChatAccount() && tavokID.IsValid();
}

// The lobby types are private, for friends only, public and invisible.
uint8 RoomFlagsOfLobbyType( int32 eLobbyType )
{
	switch ( eLobbyType )
	{
	case 0:
		return k_EChatRoomFlagLocked | k_EChatRoomFlagHidden;
	case 1:
		return k_EChatRoomFlagLocked;
	case 2:
		return 0;
	default:
		return k_EChatRoomFlagHidden;
	}
}

bool BIsValidChatText( const char *pchText )
{
	const int cCharacters = Q_UnicodeLength( pchText );
	if ( cCharacters == 0 )
		WarnGame( "SendChatMsg failed, empty payload\n" );
	else if ( cCharacters > k_cMaxChatCharacters )
		WarnGame( "SendChatMsg failed, %d chars exceeds limit of %d\n", cCharacters, k_cMaxChatCharacters );
	return cCharacters > 0 && cCharacters <= k_cMaxChatCharacters;
}
}  // namespace

CChatRooms::CChatRooms( CUser &user, CUserFriends &friends ) : CUserPart( user ), m_user( user ), m_friends( friends ) {}

CChatRooms::~CChatRooms() = default;

ClChatMember_t *CChatRooms::GetClChatMember( CTavokID tavokIDChat, CTavokID tavokIDMember )
{
	ClChatRoom_t *pRoom = GetClChatRoomByTavokID( tavokIDChat );
	return pRoom ? pRoom->m_mapChatMembers.FindElement( tavokIDMember ) : NULL;
}

ClChatRoom_t *CChatRooms::GetChatRoomForCall( const char *pchMethod, CTavokID tavokIDChat )
{
	ClChatRoom_t *pRoom = GetClChatRoomByTavokID( tavokIDChat );
	if ( !pRoom )
		WarnGame( "%s() passed invalid chat room %s\n", pchMethod, tavokIDChat.FormatText() );
	return pRoom;
}

bool CChatRooms::BJoinChatRoom( CTavokID tavokIDChat, bool bOpenWindow )
{
	const char *pchRefusal = NULL;
	if ( !m_user.BLoggedOn() )
		pchRefusal = "not connect to Tavok back-end";
	else if ( !m_friends.BPassFriendsActionGate() || m_friends.BChatRestricted() )
		pchRefusal = "API call rate limit exceeded";
	else if ( !BIsValidChatID( tavokIDChat ) )
		pchRefusal = "invalid tavokID passed in";
	if ( pchRefusal )
	{
		WarnGame( "JoinLobby %s failed, %s\n", tavokIDChat.FormatText(), pchRefusal );
		return false;
	}

	if ( m_friends.GetPersonaState() == k_EPersonaStateOffline )
		m_friends.SetPersonaState( k_EPersonaStateOnline );

	ClChatRoom_t *pRoom = GetClChatRoomByTavokID( tavokIDChat );
	if ( pRoom && !pRoom->BJoined() && bOpenWindow )
		pRoom->m_bWindowOpen = true;
	if ( !pRoom || pRoom->m_eState == ClChatRoom_t::k_EStateDisconnected )
	{
		if ( pRoom )
			pRoom->m_eState = ClChatRoom_t::k_EStateRejoining;
		BSendToService(
			m_user, MsgClientJoinChat_t{ tavokIDChat, BIsChatRoomVoiceSpeaking( tavokIDChat, m_user.GetTavokID() ) } );
	}
	else if ( !pRoom->BJoined() )
	{
		WarnGame( "JoinChatRoom called with tavokIDChat %s for which we already have a REJOINING ClChatRoom for - not attempting "
				  "second rejoin\n",
			tavokIDChat.FormatText() );
	}
	else if ( BUpdate( pRoom->m_bWindowOpen, true ) )  // only games have been using the room
		m_user.PostCallbackToUI( ChatRoomEnterResult_t( pRoom->m_enterResult ) );
	else
	{
		WarnGame( "JoinChatRoom called with tavokIDChat %s which we already have a CONNECTED ClChatRoom for\n",
			tavokIDChat.FormatText() );
	}
	return true;
}

void CChatRooms::LeaveChatRoom( CTavokID tavokIDChat )
{
	ClChatRoom_t *pRoom = GetClChatRoomByTavokID( tavokIDChat );
	if ( pRoom && pRoom->m_cInGameUses > 0 )
		pRoom->m_bWindowOpen = false;
	else if ( pRoom )
	{
		RemoveClChatRoom( tavokIDChat );

		CClientMsg< MsgClientChatMemberInfo_t > msg;
		msg.Body() = { tavokIDChat, k_EChatInfoTypeStateChange };
		const ChatMemberStateInfo_t left{ m_user.GetTavokID(), k_EChatMemberStateChangeLeft, m_user.GetTavokID() };
		msg.AddVarData( &left, sizeof( left ) );
		m_user.GetCMInterface().BSendClientMsgIfLoggedOn( msg );
	}
	m_user.PostCallbackToUI( ChatRoomLeft_t{ tavokIDChat } );
}

void CChatRooms::CreateChatRoom( int32 eType, uint64 ulGameID, const char *pchName, int32 eLobbyType, CTavokID tavokIDClan,
	CTavokID tavokIDFriend, CTavokID tavokIDInvited, uint32 unPermissions1, uint32 unPermissions2, uint32 unPermissions3 )
{
	if ( !m_user.BLoggedOn() )
		return m_user.PostCallbackToUI( ChatRoomCreateResult_t{ k_EResultNotLoggedOn, {}, {} } );

	if ( tavokIDClan.IsValid() )
		Assert( pchName && *pchName != '\0' );
	if ( eType == k_EChatRoomTypeLobby )
		Assert( ulGameID > 0 );

	CClientMsg< MsgClientCreateChat_t > msg;
	msg.Body() = { EChatRoomType( eType ), ulGameID, tavokIDClan, { unPermissions1, unPermissions2, unPermissions3 }, 0,
		RoomFlagsOfLobbyType( eLobbyType ), tavokIDFriend, tavokIDInvited };
	msg.AddStrData( OrEmpty( pchName ) );
	m_user.GetCMInterface().BSendClientMsg( msg );
}

bool CChatRooms::InviteUserToChatRoom( CTavokID tavokIDChat, CTavokID tavokID )
{
	if ( !m_user.BLoggedOn() || !m_friends.BPassFriendsActionGate() || m_friends.BChatRestricted() )
		return false;

	if ( tavokIDChat.GetUnAccountInstance() & k_EChatInstanceFlagMatchmakingLobby )
	{
		CProtoBufMsg< CMsgClientMMSInviteToLobby > msg( k_EMsgClientMMSInviteToLobby );
		msg.Body().set_tavok_id_lobby( tavokIDChat.ToUint64() );
		msg.Body().set_tavok_id_user_invited( tavokID.ToUint64() );
		return m_user.GetCMInterface().BSendProtoBufMsg( msg );
	}

	CProtoBufMsg< CMsgClientChatInvite > msg( k_EMsgClientChatInvite );
	msg.Body().set_tavok_id_invited( tavokID.ToUint64() );
	msg.Body().set_tavok_id_chat( tavokIDChat.ToUint64() );
	msg.Body().set_tavok_id_patron( m_user.GetTavokID().ToUint64() );
	m_user.GetCMInterface().BSendProtoBufMsg( msg );
	return true;
}

bool CChatRooms::BMaySendChatMsg( CTavokID tavokIDChat )
{
	const char *pchRefusal = NULL;
	if ( !m_user.BLoggedOn() )
		pchRefusal = "not connected to Tavok back-end";
	else if ( !m_RateLimitChatMsgs.BCheckAndMarkCompleted( 0 ) || m_friends.BChatRestricted() )
		pchRefusal = "chat msg rate limit exceeded";
	else if ( !m_friends.BPassFriendsActionGate() )
		pchRefusal = "friend actions limit exceeded";

	if ( pchRefusal )
		WarnGame( "SendChatMsg to lobby %s failed, %s\n", tavokIDChat.FormatText(), pchRefusal );
	else if ( !BIsValidChatID( tavokIDChat ) )
		WarnGame( "SendChatMsg failed, invalid chat/lobby tavokID %s passed in\n", tavokIDChat.FormatText() );
	return !pchRefusal && BIsValidChatID( tavokIDChat );
}

// The service does not send a message back to its author, so the author's client stores and announces it.
bool CChatRooms::BStoreOwnChatMsg( CTavokID tavokIDChat, EChatEntryType eType, const void *pvData, int cubData )
{
	ClChatRoom_t *pRoom = GetClChatRoomByTavokID( tavokIDChat );
	if ( !pRoom || pRoom->m_eState == ClChatRoom_t::k_EStateDisconnected )
	{
		WarnGame( "Attempting to send message to chat room (%s) we are no longer a member of", tavokIDChat.FormatText() );
		return false;
	}

	const CTavokID tavokID = m_user.GetTavokID();
	int iChatID = 0;
	if ( !BAddChatRoomEntry( pRoom, tavokID, eType, pvData, cubData, &iChatID ) )
		AssertMsg( false, "Failed to add sent chat message to our own list of chat entries" );
	else if ( pRoom->BLobby() )
		m_user.PostCallbackToPipe( GetCallingPipe(), LobbyChatMsg_t{ tavokIDChat, tavokID, eType, iChatID } );
	else
		m_user.PostCallbackToUI( ChatRoomMsg_t{ tavokIDChat, tavokID, eType, iChatID } );
	return true;
}

bool CChatRooms::SendChatMsg( CTavokID tavokIDChat, EChatEntryType eType, const void *pvData, int32 cubData )
{
	if ( !BMaySendChatMsg( tavokIDChat ) )
		return false;

	std::string_view payload;
	if ( pvData && cubData > 0 )
		payload = { static_cast< const char * >( pvData ), size_t( cubData ) };

	CUtlString strTerminated;
	if ( eType == k_EChatEntryTypeChatMsg )
	{
		if ( !payload.ends_with( '\0' ) )
		{
			strTerminated = CUtlString( payload );
			payload = { strTerminated.Get(), size_t( strTerminated.Length() + 1 ) };
		}
		if ( !BIsValidChatText( payload.data() ) )
			return false;
	}
	if ( BIsStoredBySender( eType ) &&
		( payload.empty() || !BStoreOwnChatMsg( tavokIDChat, eType, payload.data(), payload.size() ) ) )
		return false;

	CClientMsg< MsgClientChatMsg_t > msg;
	msg.Body() = { m_user.GetTavokID(), tavokIDChat, eType };
	if ( !payload.empty() )
		msg.AddVarData( payload.data(), payload.size() );
	m_user.GetCMInterface().BSendClientMsg( msg );
	return true;
}

int32 CChatRooms::GetChatRoomMessagesCount( CTavokID tavokIDChat )
{
	const ClChatRoom_t *pRoom = GetChatRoomForCall( "GetChatRoomEntry", tavokIDChat );
	return pRoom ? pRoom->m_history.Count() : 0;
}

int32 CChatRooms::GetChatRoomEntry(
	CTavokID tavokIDChat, int32 iChatID, CTavokID *pTavokIDSender, void *pvData, int32 cubData, EChatEntryType *peType )
{
	if ( peType )
		*peType = k_EChatEntryTypeInvalid;
	const ClChatRoom_t *pRoom = GetChatRoomForCall( "GetChatRoomEntry", tavokIDChat );
	if ( !pRoom )
		return 0;
	if ( pRoom->m_history.BHasEntry( iChatID ) )
		return pRoom->m_history.Read( iChatID, pvData, cubData, peType, pTavokIDSender );

	WarnGame( "GetChatRoomEntry() passed invalid iChatID %d\n", iChatID );
	return 0;
}

void CChatRooms::ClearChatRoomHistory( CTavokID tavokIDChat )
{
	if ( ClChatRoom_t *pRoom = GetClChatRoomByTavokID( tavokIDChat ) )
		pRoom->m_history.Clear();
}

bool CChatRooms::BSendChatAction( CTavokID tavokIDChat, CTavokID tavokIDTarget, EChatAction eAction )
{
	return BSendToService( m_user, MsgClientChatAction_t{ tavokIDChat, tavokIDTarget, eAction } );
}

bool CChatRooms::BActOnChatMember( const char *pchMethod, CTavokID tavokIDChat, CTavokID tavokIDMember, EChatAction eAction )
{
	if ( !m_user.BLoggedOn() || !GetChatRoomForCall( pchMethod, tavokIDChat ) )
		return false;
	BSendChatAction( tavokIDChat, tavokIDMember, eAction );
	return true;
}

bool CChatRooms::KickChatMember( CTavokID tavokIDChat, CTavokID tavokIDMember )
{
	return BActOnChatMember( "KickChatMember", tavokIDChat, tavokIDMember, k_EChatActionKick );
}

bool CChatRooms::BanChatMember( CTavokID tavokIDChat, CTavokID tavokIDMember )
{
	return BActOnChatMember( "BanChatMember", tavokIDChat, tavokIDMember, k_EChatActionBan );
}

bool CChatRooms::UnBanChatMember( CTavokID tavokIDChat, CTavokID tavokIDMember )
{
	return BActOnChatMember( "UnBanChatMember", tavokIDChat, tavokIDMember, k_EChatActionUnBan );
}

bool CChatRooms::SetChatRoomType( CTavokID tavokIDChat, int32 eLobbyType )
{
	const ClChatRoom_t *pRoom = m_user.BLoggedOn() ? GetChatRoomForCall( "SetLobbyType", tavokIDChat ) : NULL;
	if ( !pRoom )
		return false;

	const uint8 rgfWanted = RoomFlagsOfLobbyType( eLobbyType );
	const uint8 rgfDiffering = rgfWanted ^ pRoom->m_rgfFlags;
	if ( rgfDiffering & k_EChatRoomFlagLocked )
		BSendChatAction( tavokIDChat, tavokIDChat, rgfWanted & k_EChatRoomFlagLocked ? k_EChatActionLock : k_EChatActionUnlock );
	if ( rgfDiffering & k_EChatRoomFlagHidden )
		BSendChatAction( tavokIDChat, tavokIDChat, rgfWanted & k_EChatRoomFlagHidden ? k_EChatActionHide : k_EChatActionUnhide );
	return true;
}

bool CChatRooms::SetChatRoomModerated( CTavokID tavokIDChat, bool bModerated )
{
	if ( !GetClChatRoomByTavokID( tavokIDChat ) )
		return false;
	return BChatRoomModerated( tavokIDChat ) == bModerated ||
		BSendChatAction( tavokIDChat, tavokIDChat, bModerated ? k_EChatActionSetModerated : k_EChatActionClearModerated );
}

bool CChatRooms::TerminateChatRoom( CTavokID tavokIDChat )
{
	if ( !m_user.BLoggedOn() || !GetClChatRoomByTavokID( tavokIDChat ) )
		return false;
	BSendChatAction( tavokIDChat, tavokIDChat, k_EChatActionClose );
	return true;
}

bool CChatRooms::GetChatRoomLockState( CTavokID tavokIDChat, bool *pbLocked )
{
	const ClChatRoom_t *pRoom = GetClChatRoomByTavokID( tavokIDChat );
	*pbLocked = !pRoom || pRoom->m_rgfFlags & k_EChatRoomFlagLocked;
	return pRoom != NULL;
}

bool CChatRooms::GetChatRoomPermissions( CTavokID tavokIDChat, uint32 *prgfPermissions )
{
	const ClChatRoom_t *pRoom = GetClChatRoomByTavokID( tavokIDChat );
	*prgfPermissions = pRoom ? pRoom->m_rgfPermissions : 0;
	return pRoom != NULL;
}

bool CChatRooms::BChatRoomModerated( CTavokID tavokIDChat )
{
	const ClChatRoom_t *pRoom = GetClChatRoomByTavokID( tavokIDChat );
	return pRoom && pRoom->m_rgfFlags & k_EChatRoomFlagModerated;
}

CTavokID CChatRooms::GetChatRoomByIndex( int32 iRoom )
{
	return m_vecPClChatRooms.IsValidIndex( iRoom ) ? m_vecPClChatRooms[iRoom]->m_TavokID : CTavokID();
}

const char *CChatRooms::GetChatRoomName( CTavokID tavokIDChat )
{
	Assert( tavokIDChat.GetEAccountType() == k_EAccountTypeChat );
	const ClChatRoom_t *pRoom = GetClChatRoomByTavokID( tavokIDChat );
	return pRoom ? pRoom->m_sName.Get() : "";
}

// The service sends only one word of details, so the second is always 0.
bool CChatRooms::BGetChatRoomMemberDetails(
	CTavokID tavokIDChat, CTavokID tavokIDMember, uint32 *punDetails, uint32 *punDetails2 )
{
	const ClChatMember_t *pMember = GetClChatMember( tavokIDChat, tavokIDMember );
	if ( pMember && punDetails )
		*punDetails = pMember->m_unDetails;
	if ( pMember && punDetails2 )
		*punDetails2 = 0;
	return pMember != NULL;
}

void CChatRooms::SendChatRoomVoiceAction( const char *pchMethod, CTavokID tavokIDChat, CTavokID tavokID, EChatAction eAction )
{
	if ( !m_user.BLoggedOn() )
		return;
	if ( GetClChatRoomByTavokID( tavokIDChat ) )
		BSendChatAction( tavokIDChat, tavokID, eAction );
	else
		WarnGame( "%s() passed unknown chat room %s\n", pchMethod, tavokIDChat.FormatText() );
}

void CChatRooms::StartChatRoomVoiceSpeaking( CTavokID tavokIDChat, CTavokID tavokID )
{
	SendChatRoomVoiceAction( "StartChatRoomVoiceSpeaking", tavokIDChat, tavokID, k_EChatActionStartVoiceSpeaking );
}

void CChatRooms::EndChatRoomVoiceSpeaking( CTavokID tavokIDChat, CTavokID tavokID )
{
	SendChatRoomVoiceAction( "EndChatRoomVoiceSpeaking", tavokIDChat, tavokID, k_EChatActionEndVoiceSpeaking );
}

CUtlVector< CTavokID > CChatRooms::ListChatRoomSpeakers( CTavokID tavokIDChat )
{
	CUtlVector< CTavokID > vecSpeakers;
	if ( const ClChatRoom_t *pRoom = GetClChatRoomByTavokID( tavokIDChat ) )
	{
		for ( int i : pRoom->m_mapChatMembers.Slots() )
		{
			if ( pRoom->m_mapChatMembers.Element( i ).m_bVoiceSpeaker )
				vecSpeakers.AddToTail( pRoom->m_mapChatMembers.Key( i ) );
		}
	}
	return vecSpeakers;
}

int32 CChatRooms::GetChatRoomVoiceTotalSlotCount( CTavokID tavokIDChat )
{
	return GetClChatRoomByTavokID( tavokIDChat ) ? ClChatRoom_t::k_cVoiceSlots : 0;
}

int32 CChatRooms::GetChatRoomVoiceUsedSlotCount( CTavokID tavokIDChat )
{
	return ListChatRoomSpeakers( tavokIDChat ).Count();
}

CTavokID CChatRooms::GetChatRoomVoiceUsedSlot( CTavokID tavokIDChat, int32 iSlot )
{
	const CUtlVector< CTavokID > vecSpeakers = ListChatRoomSpeakers( tavokIDChat );
	return vecSpeakers.IsValidIndex( iSlot ) ? vecSpeakers[iSlot] : CTavokID();
}

bool CChatRooms::BChatRoomHasAvailableVoiceSlots( CTavokID tavokIDChat )
{
	return GetChatRoomVoiceUsedSlotCount( tavokIDChat ) < GetChatRoomVoiceTotalSlotCount( tavokIDChat );
}

bool CChatRooms::BIsChatRoomVoiceSpeaking( CTavokID tavokIDChat, CTavokID tavokID )
{
	const ClChatMember_t *pMember = GetClChatMember( tavokIDChat, tavokID );
	return pMember && pMember->m_bVoiceSpeaker;
}

int32 CChatRooms::GetChatRoomVoiceStatus( CTavokID tavokIDChat, CTavokID tavokID )
{
	if ( !GetClChatMember( tavokIDChat, tavokID ) )
		return GetClChatRoomByTavokID( tavokIDChat ) ? k_nVoiceStatusUnknownMember : k_nVoiceStatusUnknownRoom;
	return GetVoiceSystem() ? GetVoiceSystem()->GetChatRoomVoiceStatus( tavokIDChat, tavokID ) : k_nVoiceStatusNoVoice;
}

CUtlVector< uint8 > *CChatRooms::FindSerializedDlg( CTavokID tavokID )
{
	if ( tavokID.BChatAccount() )
	{
		ClChatRoom_t *pRoom = GetClChatRoomByTavokID( tavokID );
		return pRoom ? &pRoom->m_vecSerializedChatDlg : NULL;
	}
	Conversation_t *pConversation = m_friends.FindConversation( tavokID );
	return pConversation ? &pConversation->m_vecSerializedChatDlg : NULL;
}

bool CChatRooms::SerializeChatRoomDlg( CTavokID tavokID, const void *pvData, int32 cubData )
{
	CUtlVector< uint8 > *pvecDlg = FindSerializedDlg( tavokID );
	if ( !pvecDlg )
		return false;
	pvecDlg->SetFromArray( static_cast< const uint8 * >( pvData ), cubData );
	m_user.PostCallbackToUI( ChatRoomDlgSerialized_t{ tavokID } );
	return true;
}

int32 CChatRooms::GetSizeOfSerializedChatRoomDlg( CTavokID tavokID )
{
	const CUtlVector< uint8 > *pvecDlg = FindSerializedDlg( tavokID );
	return pvecDlg ? pvecDlg->Count() : 0;
}

bool CChatRooms::GetSerializedChatRoomDlg( CTavokID tavokID, void *pvData, int32 cubData, int32 *pcubData )
{
	const CUtlVector< uint8 > *pvecDlg = FindSerializedDlg( tavokID );
	const bool bFits = pvecDlg && pvecDlg->Count() <= cubData;
	*pcubData = bFits ? pvecDlg->Count() : 0;
	if ( bFits )
		std::copy( pvecDlg->begin(), pvecDlg->end(), static_cast< uint8 * >( pvData ) );
	return bFits;
}

bool CChatRooms::ClearSerializedChatRoomDlg( CTavokID tavokID )
{
	CUtlVector< uint8 > *pvecDlg = FindSerializedDlg( tavokID );
	if ( pvecDlg )
		pvecDlg->Purge();
	return pvecDlg != NULL;
}

bool CChatRooms::NotifyChatRoomDlgsOfUIChange( CTavokID tavokIDChat, bool b1, bool b2, bool b3, bool b4 )
{
	m_user.PostCallbackToUI( ChatRoomDlgUIChange_t{ tavokIDChat, { b1, b2, b3, b4 } } );
	return true;
}

void CChatRooms::OpenChatDialog( CTavokID tavokID )
{
	m_user.PostCallbackToUI( OpenChatDialogRequest_t{ tavokID } );
}
