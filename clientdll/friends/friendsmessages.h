#pragma once

// The bodies of the struct messages about friends, clans and chat rooms.

#include "common/messages/emsg.h"
#include "public/types/friends.h"

#pragma pack( push, 1 )

struct MsgClientChatDeclined_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientChatDeclined;
	CTavokID m_tavokID;
};
static_assert( sizeof( MsgClientChatDeclined_t ) == 8 );

struct MsgClientSetIgnoreFriend_t
{
	CTavokID m_tavokIDUser;
	CTavokID m_tavokIDFriend;
	uint8 m_bIgnore;
};
static_assert( sizeof( MsgClientSetIgnoreFriend_t ) == 17 );

struct MsgClientSetIgnoreFriendResponse_t
{
	CTavokID m_tavokIDFriend;
	EResult m_eResult;
};
static_assert( sizeof( MsgClientSetIgnoreFriendResponse_t ) == 12 );

// Followed by the e-mail address.
struct MsgClientInviteFriend_t
{
	GID_t m_gidInvitation;
	uint32 m_unReserved;
};
static_assert( sizeof( MsgClientInviteFriend_t ) == 12 );

struct MsgClientInviteFriendResponse_t
{
	GID_t m_gidInvitation;
	EResult m_eResult;
};
static_assert( sizeof( MsgClientInviteFriendResponse_t ) == 12 );

struct MsgClientFriendRemovedFromSource_t
{
	CTavokID m_tavokIDSource;
	CTavokID m_tavokIDFriend;
};
static_assert( sizeof( MsgClientFriendRemovedFromSource_t ) == 16 );

struct MsgClientGetFriendsWhoPlayGame_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientGetFriendsWhoPlayGame;
	uint64 m_ulGameID;
};
static_assert( sizeof( MsgClientGetFriendsWhoPlayGame_t ) == 8 );

// Followed by the friends' ids.
struct MsgClientGetFriendsWhoPlayGameResponse_t
{
	EResult m_eResult;
	uint64 m_ulGameID;
	uint32 m_cFriends;
};
static_assert( sizeof( MsgClientGetFriendsWhoPlayGameResponse_t ) == 16 );

struct MsgClientInviteUserToClan_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientInviteUserToClan;
	CTavokID m_tavokIDInvited;
	CTavokID m_tavokIDClan;
};
static_assert( sizeof( MsgClientInviteUserToClan_t ) == 16 );

struct MsgClientAcknowledgeClanInvite_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientAcknowledgeClanInvite;
	CTavokID m_tavokIDClan;
	uint8 m_bAccept;
};
static_assert( sizeof( MsgClientAcknowledgeClanInvite_t ) == 9 );

// Followed by the room's name.
struct MsgClientCreateChat_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientCreateChat;
	EChatRoomType m_eType;
	uint64 m_ulGameID;
	CTavokID m_tavokIDClan;
	uint32 m_rgunPermissions[3];
	uint32 m_cMemberLimit;
	uint8 m_rgfFlags;
	CTavokID m_tavokIDFriend;
	CTavokID m_tavokIDInvited;
};
static_assert( sizeof( MsgClientCreateChat_t ) == 53 );

struct MsgClientCreateChatResponse_t
{
	EResult m_eResult;
	CTavokID m_tavokIDChat;
	EChatRoomType m_eType;
	CTavokID m_tavokIDFriend;
};
static_assert( sizeof( MsgClientCreateChatResponse_t ) == 24 );

struct MsgClientJoinChat_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientJoinChat;
	CTavokID m_tavokIDChat;
	uint8 m_bVoiceSpeaker;
};
static_assert( sizeof( MsgClientJoinChat_t ) == 9 );

// Followed by the room's name, a CChatMemberInfo for each member, and optionally the member limit (uint32).
struct MsgClientChatEnter_t
{
	CTavokID m_tavokIDChat;
	CTavokID m_tavokIDFriend;
	EChatRoomType m_eType;
	CTavokID m_tavokIDOwner;
	CTavokID m_tavokIDClan;
	uint8 m_rgfFlags;
	EChatRoomEnterResponse m_eResponse;
	uint32 m_cMembersTotal;
};
static_assert( sizeof( MsgClientChatEnter_t ) == 45 );

// Followed by the payload.
struct MsgClientChatMsg_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientChatMsg;
	CTavokID m_tavokIDSender;
	CTavokID m_tavokIDChat;
	EChatEntryType m_eType;
};
static_assert( sizeof( MsgClientChatMsg_t ) == 20 );

// What follows the body of a MsgClientChatMemberInfo_t or a MsgClientChatRoomInfo_t.
enum EChatInfoType : int32
{
	k_EChatInfoTypeStateChange = 1,
	k_EChatInfoTypeInfoUpdate = 2,
	k_EChatInfoTypeMemberLimit = 3,
};

// A state change is a ChatMemberStateInfo_t, and then a CChatMemberInfo if the member has entered. An update is a
// CChatMemberInfo.
struct MsgClientChatMemberInfo_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientChatMemberInfo;
	CTavokID m_tavokIDChat;
	EChatInfoType m_eInfoType;
};
static_assert( sizeof( MsgClientChatMemberInfo_t ) == 12 );

// A state change is a uint32 whose lowest bit means that the room is closed. An update is a ChatRoomFlagsInfo_t.
struct MsgClientChatRoomInfo_t
{
	CTavokID m_tavokIDChat;
	EChatInfoType m_eInfoType;
};
static_assert( sizeof( MsgClientChatRoomInfo_t ) == 12 );

struct ChatMemberStateInfo_t
{
	CTavokID m_tavokIDMember;
	uint32 m_rgfStateChange;
	CTavokID m_tavokIDMakingChange;
};
static_assert( sizeof( ChatMemberStateInfo_t ) == 20 );

struct ChatRoomFlagsInfo_t
{
	uint32 m_rgfFlags;
	CTavokID m_tavokIDMakingChange;
};
static_assert( sizeof( ChatRoomFlagsInfo_t ) == 12 );

struct MsgClientChatAction_t
{
	static constexpr EMsg k_eMsg = k_EMsgClientChatAction;
	CTavokID m_tavokIDChat;
	CTavokID m_tavokIDTarget;  // a member, or the room itself
	EChatAction m_eAction;
};
static_assert( sizeof( MsgClientChatAction_t ) == 20 );

struct MsgClientChatActionResult_t
{
	CTavokID m_tavokIDChat;
	CTavokID m_tavokIDTarget;
	EChatAction m_eAction;
	uint32 m_eResult;
};
static_assert( sizeof( MsgClientChatActionResult_t ) == 24 );

#pragma pack( pop )
