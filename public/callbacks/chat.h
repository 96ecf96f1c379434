#pragma once

// Callback records about messages between friends, chat rooms, clan chat in games, and voice calls.
// "UI" means the user's pipes that belong to no app.

#include "public/callbacks/callback.h"
#include "public/types/friends.h"

#pragma pack( push, 4 )

// To the UI: a message to or from a friend. GetChatMessage reads it.
struct FriendChatMsg_t
{
	static constexpr int k_iCallback = 805;
	alignas( 4 ) CTavokID m_tavokIDFriend;
	alignas( 4 ) CTavokID m_tavokIDChatter;
	uint8 m_eChatEntryType = 0;
	bool m_bLimitedAccount = false;
	uint8 m_rgubPadding[2] = {};
	int32 m_iChatID = 0;            // -1 if it was not stored
	bool m_bNoGameListens = false;  // set only for an incoming message
	uint8 m_rgubPadding2[3] = {};
};
static_assert( sizeof( FriendChatMsg_t ) == 28 );

// To the UI: somebody invites the user into a chat room.
struct ChatRoomInvite_t
{
	static constexpr int k_iCallback = 807;
	alignas( 4 ) CTavokID m_tavokIDChat;
	alignas( 4 ) CTavokID m_tavokIDPatron;  // who invites
	alignas( 4 ) CTavokID m_tavokIDFriendChat;
	EChatRoomType m_eChatRoomType = {};
	char m_rgchName[k_cchChatRoomName] = {};
};
static_assert( sizeof( ChatRoomInvite_t ) == 156 );

// To the UI: the answer to JoinChatRoom. The UI opens its window for the room.
struct ChatRoomEnterResult_t
{
	static constexpr int k_iCallback = 808;
	alignas( 4 ) CTavokID m_tavokIDChat;
	EChatRoomType m_eChatRoomType = {};
	alignas( 4 ) CTavokID m_tavokIDOwner;
	alignas( 4 ) CTavokID m_tavokIDClan;
	alignas( 4 ) CTavokID m_tavokIDFriend;
	bool m_bLocked = false;
	uint8 m_rgubPadding[3] = {};
	uint32 m_rgfPermissions = 0;  // of the local user
	EChatRoomEnterResponse m_eResponse = {};
	char m_rgchName[k_cchChatRoomName] = {};
};
static_assert( sizeof( ChatRoomEnterResult_t ) == 176 );

// To the UI: another user has entered or left a room, or has changed in it.
struct ChatMemberStateChange_t
{
	static constexpr int k_iCallback = 809;
	alignas( 4 ) CTavokID m_tavokIDChat;
	alignas( 4 ) CTavokID m_tavokIDUserChanged;
	uint32 m_rgfStateChange = 0;  // of EChatMemberStateChange
	alignas( 4 ) CTavokID m_tavokIDMakingChange;
};
static_assert( sizeof( ChatMemberStateChange_t ) == 28 );

// To the UI: a message has been added to a room's history. GetChatRoomEntry reads it.
struct ChatRoomMsg_t
{
	static constexpr int k_iCallback = 810;
	alignas( 4 ) CTavokID m_tavokIDChat;
	alignas( 4 ) CTavokID m_tavokIDSender;
	EChatEntryType m_eChatEntryType = {};
	int32 m_iChatID = 0;
};
static_assert( sizeof( ChatRoomMsg_t ) == 24 );

// To the UI: LeaveChatRoom has been called.
struct ChatRoomLeft_t
{
	static constexpr int k_iCallback = 811;
	alignas( 4 ) CTavokID m_tavokIDChat;
};
static_assert( sizeof( ChatRoomLeft_t ) == 8 );

// To the UI: a room has been closed for all its members.
struct ChatRoomClosed_t
{
	static constexpr int k_iCallback = 812;
	alignas( 4 ) CTavokID m_tavokIDChat;
};
static_assert( sizeof( ChatRoomClosed_t ) == 8 );

// To the UI: the local user has been kicked from a room.
struct ChatRoomKicked_t
{
	static constexpr int k_iCallback = 813;
	alignas( 4 ) CTavokID m_tavokIDChat;
	alignas( 4 ) CTavokID m_tavokIDMakingChange;
};
static_assert( sizeof( ChatRoomKicked_t ) == 16 );

// To the UI: the local user has been banned from a room.
struct ChatRoomBanned_t
{
	static constexpr int k_iCallback = 814;
	alignas( 4 ) CTavokID m_tavokIDChat;
	alignas( 4 ) CTavokID m_tavokIDMakingChange;
};
static_assert( sizeof( ChatRoomBanned_t ) == 16 );

// To the UI: the outcome of CreateChatRoom.
struct ChatRoomCreateResult_t
{
	static constexpr int k_iCallback = 815;
	EResult m_eResult = {};
	alignas( 4 ) CTavokID m_tavokIDChat;
	alignas( 4 ) CTavokID m_tavokIDFriend;
};
static_assert( sizeof( ChatRoomCreateResult_t ) == 20 );

// To the UI: OpenChatDialog has been called.
struct OpenChatDialogRequest_t
{
	static constexpr int k_iCallback = 816;
	alignas( 4 ) CTavokID m_tavokID;
};
static_assert( sizeof( OpenChatDialogRequest_t ) == 8 );

// To the UI: the service's answer to an action in a room, such as a kick.
struct ChatActionResult_t
{
	static constexpr int k_iCallback = 817;
	alignas( 4 ) CTavokID m_tavokIDChat;
	alignas( 4 ) CTavokID m_tavokIDTarget;
	EChatAction m_eAction = {};
	uint32 m_eResult = 0;  // 1 is success
};
static_assert( sizeof( ChatActionResult_t ) == 24 );

// To the UI: a window has stored the state of its dialog. GetSerializedChatRoomDlg reads it.
struct ChatRoomDlgSerialized_t
{
	static constexpr int k_iCallback = 818;
	alignas( 4 ) CTavokID m_tavokID;
};
static_assert( sizeof( ChatRoomDlgSerialized_t ) == 8 );

// To the UI: a member's details have changed.
struct ChatMemberInfoUpdate_t
{
	static constexpr int k_iCallback = 820;
	alignas( 4 ) CTavokID m_tavokIDChat;
	alignas( 4 ) CTavokID m_tavokIDMember;
	uint32 m_rgfPermissions = 0;  // 0 unless the member is the local user
};
static_assert( sizeof( ChatMemberInfoUpdate_t ) == 20 );

// To the UI: a room's flags have changed.
struct ChatRoomInfoUpdate_t
{
	static constexpr int k_iCallback = 821;
	alignas( 4 ) CTavokID m_tavokIDChat;
	uint32 m_rgfFlags = 0;  // of EChatRoomFlags
	alignas( 4 ) CTavokID m_tavokIDMakingChange;
};
static_assert( sizeof( ChatRoomInfoUpdate_t ) == 20 );

// To the UI: a member has joined or left the room's voice chat.
struct ChatRoomVoiceSpeaking_t
{
	static constexpr int k_iCallback = 823;
	alignas( 4 ) CTavokID m_tavokIDChat;
	alignas( 4 ) CTavokID m_tavokIDMember;
	bool m_bSpeaking = false;
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( ChatRoomVoiceSpeaking_t ) == 20 );

// To the UI: the arguments of NotifyChatRoomDlgsOfUIChange, from one window to the others.
struct ChatRoomDlgUIChange_t
{
	static constexpr int k_iCallback = 828;
	alignas( 4 ) CTavokID m_tavokIDChat;
	bool m_rgbFlags[4] = {};
};
static_assert( sizeof( ChatRoomDlgUIChange_t ) == 12 );

// The result of JoinClanChatRoom.
struct InGameClanChatJoinResult_t
{
	static constexpr int k_iCallback = 342;
	alignas( 4 ) CTavokID m_tavokIDClanChat;
	EChatRoomEnterResponse m_EChatRoomEnterResponse = {};
};
static_assert( sizeof( InGameClanChatJoinResult_t ) == 12 );

// To a game that has joined the clan chat: a new message, which GetClanChatMessage reads.
struct InGameClanChatMsg_t
{
	static constexpr int k_iCallback = 338;
	alignas( 4 ) CTavokID m_tavokIDClanChat;
	alignas( 4 ) CTavokID m_tavokIDUser;
	int32 m_iMessageID = 0;
};
static_assert( sizeof( InGameClanChatMsg_t ) == 20 );

// To a game that has joined the clan chat: another user has entered.
struct InGameClanChatMemberJoined_t
{
	static constexpr int k_iCallback = 339;
	alignas( 4 ) CTavokID m_tavokIDClanChat;
	alignas( 4 ) CTavokID m_tavokIDUser;
};
static_assert( sizeof( InGameClanChatMemberJoined_t ) == 16 );

#pragma pack( push, 1 )
// To a game that has joined the clan chat: another user has left.
struct InGameClanChatMemberLeft_t
{
	static constexpr int k_iCallback = 340;
	CTavokID m_tavokIDClanChat;
	CTavokID m_tavokIDUser;
	bool m_bWasKicked = false;
	bool m_bWasDisconnected = false;
};
static_assert( sizeof( InGameClanChatMemberLeft_t ) == 18 );
#pragma pack( pop )

// To a game that has called SetListenForFriendsMessages: a message from a friend, which GetFriendMessage reads.
struct InGameFriendChatMsg_t
{
	static constexpr int k_iCallback = 343;
	alignas( 4 ) CTavokID m_tavokIDFriend;
	int32 m_iMessageID = 0;
};
static_assert( sizeof( InGameFriendChatMsg_t ) == 12 );

// To the UI: VoiceCall has placed a call, which has this handle.
struct VoiceCallPlaced_t
{
	static constexpr int k_iCallback = 829;
	alignas( 4 ) CTavokID m_tavokIDLocal;
	alignas( 4 ) CTavokID m_tavokIDFriend;
	HVoiceCall m_hCall = 0;
};
static_assert( sizeof( VoiceCallPlaced_t ) == 20 );

// To the UI: another user calls, or answers a call of the local user.
struct IncomingVoiceCall_t
{
	static constexpr int k_iCallback = 824;
	HVoiceCall m_hCall = 0;
	alignas( 4 ) CTavokID m_tavokIDRemote;
	alignas( 4 ) CTavokID m_tavokIDChat;  // zero for a call between two users
	bool m_bReply = false;
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( IncomingVoiceCall_t ) == 24 );

// To the UI: a call between two users has ended.
struct VoiceCallEnded_t
{
	static constexpr int k_iCallback = 825;
	HVoiceCall m_hCall = 0;
	uint32 m_unCode = 0;
};
static_assert( sizeof( VoiceCallEnded_t ) == 8 );

// To the UI: the other user asks to resume a call that is on hold.
struct VoiceResumeRequested_t
{
	static constexpr int k_iCallback = 826;
	HVoiceCall m_hCall = 0;
};
static_assert( sizeof( VoiceResumeRequested_t ) == 4 );

// To the UI: GetChatRoomVoiceStatus has a new value for this member.
struct ChatRoomVoiceStatusChanged_t
{
	static constexpr int k_iCallback = 827;
	alignas( 4 ) CTavokID m_tavokIDChat;
	alignas( 4 ) CTavokID m_tavokIDMember;
};
static_assert( sizeof( ChatRoomVoiceStatusChanged_t ) == 16 );

// To the UI: ReinitAudio has found another microphone.
struct AudioDeviceChanged_t
{
	static constexpr int k_iCallback = 831;
	uint8 m_ubUnused = 0;
};
static_assert( sizeof( AudioDeviceChanged_t ) == 1 );

// To the UI: IsPushToTalkKeyDown has changed.
struct PushToTalkKeyChanged_t
{
	static constexpr int k_iCallback = 832;
	bool m_bDown = false;
};
static_assert( sizeof( PushToTalkKeyChanged_t ) == 1 );

// To the UI: IsInGameVoiceSpeaking has changed.
struct InGameVoiceSpeakingChanged_t
{
	static constexpr int k_iCallback = 841;
	bool m_bSpeaking = false;
};
static_assert( sizeof( InGameVoiceSpeakingChanged_t ) == 1 );

#pragma pack( pop )
