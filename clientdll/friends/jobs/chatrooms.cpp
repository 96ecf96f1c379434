// The service's messages about chat rooms. Apart from the answers to a join and a creation, they count only for a room
// that the user is in.

#include "clientdll/friends/friendsmessages.h"
#include "clientdll/friends/userfriends.internal.h"
#include "clientdll/user/base/messagejob.h"
#include "common/log/logger.h"
#include "public/callbacks/matchmaking.h"

namespace
{
constexpr uint32 k_unRoomStateClosed = 0x1;
constexpr uint32 k_eChatActionResultSuccess = 1;

template < class T >
[[nodiscard]] bool BRead( CMsgBase &msg, T *pValue )
{
	return msg.BReadVarData( pValue, sizeof( T ) );
}

ClChatRoom_t *FindJoinedRoom( CUser &user, CTavokID tavokIDChat, bool bLobbyToo )
{
	ClChatRoom_t *pRoom = user.UserFriends().GetChatRooms().GetClChatRoomByTavokID( tavokIDChat );
	if ( !pRoom || !pRoom->BJoined() )
		return NULL;
	AssertAsOrReturn( pRoom->m_eType == k_EChatRoomTypeMultiUser || ( bLobbyToo && pRoom->BLobby() ),
		"Unexpected chat room type in ChatUpdate message", NULL );
	return pRoom;
}

void ReadMembers( CUser &user, ClChatRoom_t *pRoom, CClientMsg< MsgClientChatEnter_t > &msg )
{
	for ( uint32 i = 0; i < msg.Body().m_cMembersTotal; i++ )
	{
		CChatMemberInfo member;
		AssertAsOrReturn( msg.BReadMessageObject( &member ), "Failed to read chat member data from initial chat Enter message" );

		const CTavokID tavokID( member.GetTavokID() );
		user.UserFriends().GetChatRooms().AddClChatMember( pRoom, tavokID, member.GetDetails() );
		if ( user.UserFriends().BIsOwnID( tavokID ) )
			pRoom->m_rgfPermissions = member.GetPermissions();
	}
}

void OnChatEnter( CUser &user, CClientMsg< MsgClientChatEnter_t > &msg )
{
	const MsgClientChatEnter_t &body = msg.Body();
	ChatRoomEnterResult_t result{ body.m_tavokIDChat, body.m_eType, body.m_tavokIDOwner, body.m_tavokIDClan,
		body.m_tavokIDFriend };
	result.m_bLocked = body.m_rgfFlags & k_EChatRoomFlagLocked;
	result.m_eResponse = body.m_eResponse;
	AssertAsOrReturn( msg.BReadStr( result.m_rgchName, sizeof( result.m_rgchName ) ),
		"Bad Chat Name received in Chat Room Enter client message" );

	CChatRooms &rooms = user.UserFriends().GetChatRooms();
	ClChatRoom_t *pRoom = rooms.GetClChatRoomByTavokID( body.m_tavokIDChat );
	if ( pRoom )
		rooms.RemoveAllChatMembers( pRoom );

	if ( body.m_eResponse == k_EChatRoomEnterResponseSuccess )
	{
		if ( !pRoom )
			pRoom = rooms.AddClChatRoom( body.m_tavokIDChat );
		pRoom->m_eType = body.m_eType;
		pRoom->m_sName = result.m_rgchName;
		pRoom->m_rgfFlags = body.m_rgfFlags;
		ReadMembers( user, pRoom, msg );
		result.m_rgfPermissions = pRoom->m_rgfPermissions;
		rooms.OnChatRoomEntered( pRoom );
	}
	else
	{
		AssertAs( body.m_cMembersTotal == 0, "0 == clientMsg.Body().m_cMembersTotal" );

		// Otherwise every later join would wait for this one.
		if ( pRoom && pRoom->m_eState == ClChatRoom_t::k_EStateRejoining )
			pRoom->m_eState = ClChatRoom_t::k_EStateDisconnected;
	}

	AssertAsOrReturn( body.m_eType == k_EChatRoomTypeMultiUser, "Unknown Chat Room Type" );
	rooms.ReportChatRoomEnterResult( result );
}

void OnChatMsg( CUser &user, CClientMsg< MsgClientChatMsg_t > &msg )
{
	const MsgClientChatMsg_t &body = msg.Body();
	ClChatRoom_t *pRoom = FindJoinedRoom( user, body.m_tavokIDChat, false );
	int iChatID = 0;
	if ( pRoom &&
		user.UserFriends().GetChatRooms().BAddChatRoomEntry(
			pRoom, body.m_tavokIDSender, body.m_eType, msg.PubVarData(), msg.CubVarData(), &iChatID ) )
		user.PostCallbackToUI( ChatRoomMsg_t{ body.m_tavokIDChat, body.m_tavokIDSender, body.m_eType, iChatID } );
}

// Messages about members and about the room may also carry the room's member limit, which the client does not need.
void IgnoreMemberLimit( EChatInfoType eInfoType )
{
	AssertAs( eInfoType == k_EChatInfoTypeMemberLimit, "Invalid ChatInfoType received by client" );
}

void OnChatMemberInfo( CUser &user, CClientMsg< MsgClientChatMemberInfo_t > &msg )
{
	ClChatRoom_t *pRoom = FindJoinedRoom( user, msg.Body().m_tavokIDChat, true );
	if ( !pRoom )
		return;

	CChatRooms &rooms = user.UserFriends().GetChatRooms();
	CChatMemberInfo member;
	if ( msg.Body().m_eInfoType == k_EChatInfoTypeStateChange )
	{
		ChatMemberStateInfo_t info;
		AssertAsOrReturn( BRead( msg, &info ), "Bad data received in chat info update" );
		if ( info.m_rgfStateChange & k_EChatMemberStateChangeEntered )
			AssertAsOrReturn( msg.BReadMessageObject( &member ), "Bad chat member info received in chat info update" );
		rooms.UpdateChatMemberState(
			pRoom, info.m_tavokIDMember, info.m_rgfStateChange, member.GetDetails(), info.m_tavokIDMakingChange );
	}
	else if ( msg.Body().m_eInfoType == k_EChatInfoTypeInfoUpdate )
	{
		AssertAsOrReturn( msg.BReadMessageObject( &member ), "Bad chat member info received in chat info update" );
		rooms.UpdateChatMemberInfo( pRoom, CTavokID( member.GetTavokID() ), member.GetDetails(), member.GetPermissions() );
	}
	else
		IgnoreMemberLimit( msg.Body().m_eInfoType );
}

void OnChatRoomInfo( CUser &user, CClientMsg< MsgClientChatRoomInfo_t > &msg )
{
	const CTavokID tavokIDChat = msg.Body().m_tavokIDChat;
	ClChatRoom_t *pRoom = FindJoinedRoom( user, tavokIDChat, true );
	if ( !pRoom )
		return;

	if ( msg.Body().m_eInfoType == k_EChatInfoTypeStateChange )
	{
		uint32 unState = 0;
		AssertAsOrReturn( BRead( msg, &unState ), "Bad data received in chat room state change" );
		if ( !( unState & k_unRoomStateClosed ) )
			return;
		if ( pRoom->BLobby() )
			user.PostCallbackToAll( LobbyClosed_t{ tavokIDChat } );
		else
			user.PostCallbackToUI( ChatRoomClosed_t{ tavokIDChat } );
		user.UserFriends().GetChatRooms().RemoveClChatRoom( tavokIDChat );
	}
	else if ( msg.Body().m_eInfoType == k_EChatInfoTypeInfoUpdate )
	{
		ChatRoomFlagsInfo_t info;
		AssertAsOrReturn( BRead( msg, &info ), "Bad data received in chat room info update" );
		pRoom->m_rgfFlags = info.m_rgfFlags;
		user.PostCallbackToUI( ChatRoomInfoUpdate_t{ tavokIDChat, info.m_rgfFlags, info.m_tavokIDMakingChange } );
		user.UserFriends().UpdateGameDataBlobLobby( k_uAppIdInvalid );
	}
	else
		IgnoreMemberLimit( msg.Body().m_eInfoType );
}

void OnChatActionResult( CUser &user, CClientMsg< MsgClientChatActionResult_t > &msg )
{
	const MsgClientChatActionResult_t &body = msg.Body();
	ClChatRoom_t *pRoom = user.UserFriends().GetChatRooms().GetClChatRoomByTavokID( body.m_tavokIDChat );
	if ( !pRoom || !pRoom->BJoined() )
		return;

	const bool bStartsSpeaking = body.m_eAction == k_EChatActionStartVoiceSpeaking;
	if ( body.m_eResult == k_eChatActionResultSuccess && ( bStartsSpeaking || body.m_eAction == k_EChatActionEndVoiceSpeaking ) )
		user.UserFriends().GetChatRooms().SetChatMemberSpeaking( pRoom, body.m_tavokIDTarget, bStartsSpeaking );
	user.PostCallbackToUI( ChatActionResult_t{ body.m_tavokIDChat, body.m_tavokIDTarget, body.m_eAction, body.m_eResult } );
}

// The room's record is created by the enter message that follows.
void OnChatCreate( CUser &user, CClientMsg< MsgClientCreateChatResponse_t > &msg )
{
	const MsgClientCreateChatResponse_t &body = msg.Body();
	if ( body.m_eType == k_EChatRoomTypeMultiUser )
		user.PostCallbackToUI( ChatRoomCreateResult_t{ body.m_eResult, body.m_tavokIDChat, body.m_tavokIDFriend } );
	else
		CLogger::Log( k_ELogGroupChat, k_ESpewMessage, 5, 1, "Unknown Chat Room Type\n" );
}

const CMessageJobType s_chatEnter( "ChatEnter", k_EMsgClientChatEnter, OnChatEnter );
const CMessageJobType s_chatMsg( "ChatMsg", k_EMsgClientChatMsg, OnChatMsg );
const CMessageJobType s_chatMemberInfo( "ChatMemberInfo", k_EMsgClientChatMemberInfo, OnChatMemberInfo );
const CMessageJobType s_chatRoomInfo( "ChatRoomInfo", k_EMsgClientChatRoomInfo, OnChatRoomInfo );
const CMessageJobType s_chatActionResult( "ChatActionResult", k_EMsgClientChatActionResult, OnChatActionResult );
const CMessageJobType s_chatCreate( "ChatCreate", k_EMsgClientCreateChatResponse, OnChatCreate );
}  // namespace
