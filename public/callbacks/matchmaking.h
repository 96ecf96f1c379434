#pragma once

// Callback records about lobbies. The result of a call also comes as a plain callback.

#include "public/callbacks/callback.h"
#include "public/types/friends.h"

#pragma pack( push, 4 )

// To every pipe: somebody invites the user into a lobby.
struct LobbyInvite_t
{
	static constexpr int k_iCallback = 503;
	alignas( 4 ) CTavokID m_tavokIDInviter;
	alignas( 4 ) CTavokID m_tavokIDLobby;
	CGameID m_gameID;
};
static_assert( sizeof( LobbyInvite_t ) == 24 );

// The result of JoinLobby. It also follows a successful CreateLobby.
struct LobbyEnter_t
{
	static constexpr int k_iCallback = 504;
	alignas( 4 ) CTavokID m_tavokIDLobby;
	uint32 m_unEnterFlags = 0;  // always 0
	bool m_bLocked = false;     // the lobby is private, or for friends only
	uint8 m_rgubPadding[3] = {};
	EChatRoomEnterResponse m_eResponse = {};
};
static_assert( sizeof( LobbyEnter_t ) == 20 );

// The data of a lobby, or of one of its members, have arrived or changed.
struct LobbyDataUpdate_t
{
	static constexpr int k_iCallback = 505;
	alignas( 4 ) CTavokID m_tavokIDLobby;
	alignas( 4 ) CTavokID m_tavokIDMember;  // the lobby itself for its own data
	bool m_bSuccess = false;                // false if the service does not know the lobby
	uint8 m_rgubPadding[3] = {};
};
static_assert( sizeof( LobbyDataUpdate_t ) == 20 );

// A user has entered or left a lobby.
struct LobbyChatUpdate_t
{
	static constexpr int k_iCallback = 506;
	alignas( 4 ) CTavokID m_tavokIDLobby;
	alignas( 4 ) CTavokID m_tavokIDUserChanged;
	alignas( 4 ) CTavokID m_tavokIDMakingChange;
	uint32 m_rgfStateChange = 0;  // of EChatMemberStateChange
};
static_assert( sizeof( LobbyChatUpdate_t ) == 28 );

// A message has been added to a lobby's chat.
struct LobbyChatMsg_t
{
	static constexpr int k_iCallback = 507;
	alignas( 4 ) CTavokID m_tavokIDLobby;
	alignas( 4 ) CTavokID m_tavokIDSender;
	EChatEntryType m_eChatEntryType = {};
	int32 m_iChatID = 0;
};
static_assert( sizeof( LobbyChatMsg_t ) == 24 );

// A game server has been chosen for a lobby.
struct LobbyGameServerSet_t
{
	static constexpr int k_iCallback = 509;
	alignas( 4 ) CTavokID m_tavokIDLobby;
	alignas( 4 ) CTavokID m_tavokIDGameServer;
	uint32 m_unIP = 0;
	uint32 m_unPort = 0;
};
static_assert( sizeof( LobbyGameServerSet_t ) == 24 );

// The result of RequestLobbyList.
struct LobbyMatchList_t
{
	static constexpr int k_iCallback = 510;
	uint32 m_nLobbiesMatching = 0;  // also 0 if no reply came
};
static_assert( sizeof( LobbyMatchList_t ) == 4 );

// To every pipe: a lobby's chat room has been closed.
struct LobbyClosed_t
{
	static constexpr int k_iCallback = 511;
	alignas( 4 ) CTavokID m_tavokIDLobby;
};
static_assert( sizeof( LobbyClosed_t ) == 8 );

// The local user has been put out of a lobby.
struct LobbyKicked_t
{
	static constexpr int k_iCallback = 512;
	alignas( 4 ) CTavokID m_tavokIDLobby;
	alignas( 4 ) CTavokID m_tavokIDMakingChange;
	uint8 m_rgubPadding[4] = {};
};
static_assert( sizeof( LobbyKicked_t ) == 20 );

// The result of CreateLobby.
struct LobbyCreated_t
{
	static constexpr int k_iCallback = 513;
	EResult m_eResult = {};
	alignas( 4 ) CTavokID m_tavokIDLobby = {};
};
static_assert( sizeof( LobbyCreated_t ) == 12 );

// One of the results of RequestFriendsLobbies. If no friend is in a lobby, one record comes that is all 0.
struct FriendLobbyFound_t
{
	static constexpr int k_iCallback = 514;
	alignas( 4 ) CTavokID m_tavokIDFriend;
	alignas( 4 ) CTavokID m_tavokIDLobby;
	int32 m_nIndex = 0;  // from 1
	int32 m_nCount = 0;
};
static_assert( sizeof( FriendLobbyFound_t ) == 24 );

#pragma pack( pop )
