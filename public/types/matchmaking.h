#pragma once

// What the interface of lobbies, favorite servers and the master server takes and returns.

#include "public/tavoktypes.h"

// Who learns of a lobby. A game may also use other numbers. They are passed on to the service, and count as invisible.
enum ELobbyType : int32
{
	k_ELobbyTypePrivate = 0,      // whoever is invited
	k_ELobbyTypeFriendsOnly = 1,  // the members' friends too
	k_ELobbyTypePublic = 2,       // everybody
	k_ELobbyTypeInvisible = 3,    // whoever searches for lobbies, but no friends
};

// The bits of a server in the user's lists of servers.
enum EFavoriteFlags : uint32
{
	k_EFavoriteFlagFavorite = 1,
	k_EFavoriteFlagHistory = 2,
};

#pragma pack( push, 4 )

// One game server that a query found.
struct GMSQueryResult_t
{
	uint32 m_unServerIP = 0;
	uint32 m_unServerPort = 0;
	int32 m_cAuthPlayers = 0;  // -1 if the master server did not tell
};
static_assert( sizeof( GMSQueryResult_t ) == 12 );

// How fast one game server answered, in milliseconds.
struct GameServerPingSample_t
{
	uint32 m_unServerIP = 0;
	uint32 m_cmsAveragePing = 0;
	float m_flPingDeviation = 0;
};
static_assert( sizeof( GameServerPingSample_t ) == 12 );

#pragma pack( pop )
