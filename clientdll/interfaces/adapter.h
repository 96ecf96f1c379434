#pragma once

// What the generated adapters are made of. An adapter is the object that a game gets for a version string: its virtual table
// is the one that the game was built against, and each slot calls an internal interface of the game's user and pipe.
//
// adapters.tbl lists the versions, adapters.byhand.cpp has the slots that the table cannot express, and adapterregistry.h
// hands adapters out.

#include "clientdll/interfaces/adapterregistry.h"
#include "core0/memalloc.h"
#include "interfaces/remoted.h"
#include "public/tavokid.h"
#include "public/types/matchmaking.h"

#include <new>
#include <span>
#include <type_traits>

class IClientEngine;
class IClientMatchmakingServers;

// All the state of an adapter. The interfaces that its version's "over" line does not name are NULL. It owns none.
struct HeldInterfaces_t
{
	bool operator==( const HeldInterfaces_t & ) const = default;

	int m_nVersion = 0;  // 13 for "TavokFriends013"

#define DECLARE_MEMBER( nID, Interface, User, Object ) Interface *m_p##Interface = NULL;
	FOR_EACH_REMOTED_INTERFACE( DECLARE_MEMBER )
#undef DECLARE_MEMBER
	IClientMatchmakingServers *m_pIClientMatchmakingServers = NULL;
};

struct PublishedVersion_t
{
	const char *m_pchVersion;
	const char *m_pchFamily;  // NULL if every getter finds this version
	int m_nVersion;
	bool ( *m_pfnBFetch )( HTavokUser hUser, HTavokPipe hPipe, HeldInterfaces_t &held );  // false if an interface is missing
	void *( *m_pfnCreate )( const HeldInterfaces_t &held );                               // see NewAdapter
};

// Every version but those of the client interface, which CreateInterface hands out.
std::span< const PublishedVersion_t > GetPublishedVersions();

// Returns NULL if there is no memory. The adapter is freed with g_pMemAllocTavok->Free, without a destructor.
template < class Adapter >
void *NewAdapter( const HeldInterfaces_t &held )
{
	static_assert( std::is_trivially_destructible_v< Adapter > );
	void *pvMemory = g_pMemAllocTavok->TryAlloc( sizeof( Adapter ) );
	return pvMemory ? new ( pvMemory ) Adapter( held ) : NULL;
}

// This process's client object.
IClientEngine &ClientEngine();

// The helpers that adapters.tbl names in its values.

// Both return the default game id where the caller named no game.
CGameID GameOfApp( AppId_t nAppID );
CGameID ValidGame( CGameID gameID );

// The first versions had only two types of lobby.
constexpr ELobbyType LobbyTypeOf( bool bFriendsOnly )
{
	return bFriendsOnly ? k_ELobbyTypeFriendsOnly : k_ELobbyTypePublic;
}
