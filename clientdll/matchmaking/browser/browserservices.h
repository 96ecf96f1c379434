#pragma once

// What the server browser asks the engine: favorites, friends' games, app info, and lists from the service's masters.
//
// The browser runs in the game's process, so it calls the engine through proxies: those of the first user and pipe that ask for
// the browser. The host may release the proxies at any time and on any thread. Therefore only this class has pointers to them.
// It guards them with a lock, which is never held while a game's response object runs. Without proxies every result is empty.

#include "core0/threadtools.h"
#include "core1/netadr.h"
#include "public/core1/utlvector.h"
#include "public/types/matchmaking.h"

#include <span>

class IClientApps;
class IClientFriends;
class IClientMatchmaking;

// A server that is yet to be queried.
struct ListedServer_t
{
	uint32 m_unIP = 0;
	uint16 m_usQueryPort = 0;
	AppId_t m_nAppID = k_uAppIdInvalid;
	RTime32 m_rtLastPlayed = k_RTime32Nil;
	int32 m_nAuthPlayers = -1;  // how many players the service has authenticated there; -1 if that is unknown
};

class CBrowserServices
{
public:
	struct Interfaces_t
	{
		HTavokUser m_hUser = k_hTavokUserInvalid;
		HTavokPipe m_hPipe = k_hTavokPipeInvalid;
		IClientMatchmaking *m_pMatchmaking = NULL;
		IClientFriends *m_pFriends = NULL;
		IClientApps *m_pApps = NULL;
	};

	// Does nothing while other proxies are held.
	void SetClientInterfaces( const Interfaces_t &interfaces );

	// Call this before a pipe releases a user, and without hUser before the pipe closes. If the proxies belong to that user or
	// pipe, this releases the running queries and forgets the proxies.
	void ForgetClientInterfaces( HTavokPipe hPipe, HTavokUser hUser = k_hTavokUserInvalid );

	CUtlVector< ListedServer_t > GetFavorites( uint32 unFlags );  // of EFavoriteFlags
	CUtlVector< ListedServer_t > GetServersOfFriends();
	CUtlVector< netadr_t > GetGMSServers();

	// For a mod, the app that it is a mod of; otherwise the app itself.
	AppId_t GetBaseApp( AppId_t nAppID );

	// A query to the game master servers (GMS) through the user's session. Returns 0 if that way is closed.
	TavokAPICall_t BeginGMSQuery( AppId_t nAppID, uint8 ubRegion, const char *pchFilter );

	// Returns false while the query runs. Otherwise the query is released; if it failed or was forgotten, it has no servers.
	[[nodiscard]] bool BTakeGMSResults( TavokAPICall_t hQuery, CUtlVector< GMSQueryResult_t > *pvecResults );
	void ReleaseGMSQuery( TavokAPICall_t hQuery );  // ignores 0 and forgotten queries

	void SendGameServerPingSample( AppId_t nAppID, std::span< const GameServerPingSample_t > samples );

	void Validate( CValidator &validator, const char *pchName );

private:
	CThreadMutex m_mutex;  // guards the members, and is held during each call of a proxy
	Interfaces_t m_interfaces;
	CUtlVector< TavokAPICall_t > m_vecGMSQueries;
};
