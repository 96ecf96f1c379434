#pragma once

// What the interface for friends and chat takes and returns.

#include "public/tavokid.h"

// Why a user is known. The methods that count and list friends take a mask of these.
enum EFriendFlags : uint32
{
	k_EFriendFlagBlocked = 0x1,
	k_EFriendFlagPendingInvitee = 0x2,  // has asked the local user for friendship
	k_EFriendFlagFriend = 0x4,
	k_EFriendFlagClanMember = 0x8,
	k_EFriendFlagOnGameServer = 0x10,
	k_EFriendFlagPendingInviter = 0x80,  // has been asked by the local user
	k_EFriendFlagInfoRequested = 0x100,  // by RequestUserInformation, until the data has arrived
	k_EFriendFlagIgnored = 0x200,
	k_EFriendFlagIgnoredFriend = 0x400,
	k_EFriendFlagSuggested = 0x800,
	k_EFriendFlagAll = 0xFFFF,
};

// The bits of PersonaStateChange_t.
enum EPersonaChange : uint32
{
	k_EPersonaChangeName = 0x1,
	k_EPersonaChangeStatus = 0x2,
	k_EPersonaChangeCameOnline = 0x4,
	k_EPersonaChangeWentOffline = 0x8,
	k_EPersonaChangeGamePlayed = 0x10,
	k_EPersonaChangeGameServer = 0x20,  // or the lobby
	k_EPersonaChangeAvatar = 0x40,
	k_EPersonaChangeJoinedSource = 0x80,
	k_EPersonaChangeLeftSource = 0x100,
	k_EPersonaChangeRelationship = 0x200,
	k_EPersonaChangeNameFirstKnown = 0x400,
	k_EPersonaChangeLinkedAccount = 0x800,
	k_EPersonaChangeNickname = 0x1000,
};

// The bits of GetUserRestrictions.
enum EUserRestriction : uint32
{
	k_EUserRestrictionNoChat = 0x2,  // no messages, rooms, voice, pictures or change of name
};

// The service may send other values too.
enum ETradeResponse : uint32
{
	k_ETradeResponseAccepted = 0,
	k_ETradeResponseDeclined = 1,
	k_ETradeResponseNoReply = 10,
};

inline constexpr int k_cchChatRoomName = 128;  // with the NUL

enum EChatRoomType : int32
{
	k_EChatRoomTypeFriend = 1,
	k_EChatRoomTypeMultiUser = 2,
	k_EChatRoomTypeLobby = 3,
};

enum EChatRoomFlags : uint8
{
	k_EChatRoomFlagLocked = 0x1,
	k_EChatRoomFlagHidden = 0x2,  // set for the lobby types that are not shown to friends
	k_EChatRoomFlagModerated = 0x4,
};

// The service has further values for its reasons to refuse.
enum EChatRoomEnterResponse : int32
{
	k_EChatRoomEnterResponseSuccess = 1,
	k_EChatRoomEnterResponseError = 5,
};

enum EChatMemberStateChange : uint32
{
	k_EChatMemberStateChangeEntered = 0x1,
	k_EChatMemberStateChangeLeft = 0x2,
	k_EChatMemberStateChangeDisconnected = 0x4,
	k_EChatMemberStateChangeKicked = 0x8,
	k_EChatMemberStateChangeBanned = 0x10,
	k_EChatMemberStateChangeVoiceSpeaking = 0x1000,
	k_EChatMemberStateChangeVoiceDoneSpeaking = 0x2000,
};

// What a member can ask the service to do in a room.
enum EChatAction : int32
{
	k_EChatActionKick = 2,
	k_EChatActionBan = 3,
	k_EChatActionUnBan = 4,
	k_EChatActionStartVoiceSpeaking = 5,
	k_EChatActionEndVoiceSpeaking = 6,
	k_EChatActionLock = 7,
	k_EChatActionUnlock = 8,
	k_EChatActionClose = 9,
	k_EChatActionHide = 13,
	k_EChatActionUnhide = 14,
	k_EChatActionSetModerated = 15,
	k_EChatActionClearModerated = 16,
};

// What an entry in the history of a conversation or a chat room is. The service may send other values too.
enum EChatEntryType : int32
{
	k_EChatEntryTypeInvalid = 0,
	k_EChatEntryTypeChatMsg = 1,    // UTF-8 with its NUL
	k_EChatEntryTypeUnchecked = 4,  // sent and stored like a chat message, without the checks on its text
	k_EChatEntryTypeLeft = 6,
	k_EChatEntryTypeEntered = 7,
	k_EChatEntryTypeKicked = 8,  // the payload is the id of the user who did it
	k_EChatEntryTypeBanned = 9,  // the payload is the id of the user who did it
	k_EChatEntryTypeDisconnected = 10,
};

#pragma pack( push, 4 )

// What a friend is playing, and where.
struct FriendGamePlayed_t
{
	CGameID m_gameID;
	uint32 m_unGameIP = 0;
	uint16 m_usGamePort = 0;
	uint16 m_usQueryPort = 0;
	alignas( 4 ) CTavokID m_tavokIDLobby;
};
static_assert( sizeof( FriendGamePlayed_t ) == 24 );
using FriendGameInfo_t = FriendGamePlayed_t;

struct FriendSessionStateInfo_t
{
	uint32 m_unSessionState = 0;  // the instances in which the friend is online
	uint8 m_ubSessionState = 0;   // the instance that the friend publishes
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( FriendSessionStateInfo_t ) == 8 );

#pragma pack( pop )
