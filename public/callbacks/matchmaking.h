#pragma once

// Callback records about lobbies.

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

#pragma pack( pop )
