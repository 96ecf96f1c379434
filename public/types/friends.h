#pragma once

// What the interface for friends and chat takes and returns.

#include "public/tavokid.h"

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

struct FriendSessionStateInfo_t
{
	uint32 m_unSessionState = 0;  // the instances in which the friend is online
	uint8 m_ubSessionState = 0;   // the instance that the friend publishes
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( FriendSessionStateInfo_t ) == 8 );

#pragma pack( pop )
