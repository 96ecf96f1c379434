#pragma once

// What a game and the server browser exchange. The browser runs in the game's process, so these cross no pipe. The game
// implements the response classes; the browser calls them from RunFrame and never deletes them.

#include "public/tavokid.h"

// A request for a list of servers, and a query to one server.
using HServerListQuery = void *;
using HServerSimpleQuery = int32;

// Where a list's addresses come from.
enum EServerListType : int32
{
	k_EServerListInternet = 0,  // the master servers; it shows game servers only
	k_EServerListLAN = 1,       // a broadcast
	k_EServerListFriends = 2,
	k_EServerListFavorites = 3,
	k_EServerListHistory = 4,
	k_EServerListSpectator = 5,  // the master servers; it shows spectator relays only
};

// How a list's refresh has ended.
enum EServerListResult : int32
{
	k_EServerListResponded = 0,
	k_EServerListNoneListed = 2,  // by the master servers, or on the LAN
};

#pragma pack( push, 4 )

// One filter of a list request. It takes a pointer to a pointer to the first filter; without that, it ignores the app id.
struct MatchMakingKeyValuePair_t
{
	char m_szKey[256] = {};
	char m_szValue[256] = {};
};
static_assert( sizeof( MatchMakingKeyValuePair_t ) == 512 );

struct serveraddress_t
{
	uint16 m_usConnectionPort = 0;
	uint16 m_usQueryPort = 0;
	uint32 m_unIP = 0;  // in host order
};
static_assert( sizeof( serveraddress_t ) == 8 );

// One game server in a list.
struct serveritem_t
{
	serveraddress_t m_NetAdr;
	int32 m_cmsPing = 0;
	bool m_bHadSuccessfulResponse = false;
	bool m_bUnanswered = false;
	char m_szGameDir[32] = {};
	char m_szMap[32] = {};
	char m_szGameDescription[64] = {};
	uint8 m_rgubPadding1[2] = {};
	AppId_t m_nAppID = 0;
	int32 m_cPlayers = 0;  // bots included
	int32 m_cMaxPlayers = 0;
	int32 m_cBots = 0;
	bool m_bPassword = false;
	bool m_bSecure = false;
	uint8 m_rgubPadding2[2] = {};
	RTime32 m_rtLastPlayed = 0;
	int32 m_nServerVersion = 0;
	char m_szServerName[64] = {};
	char m_szTags[128] = {};
	alignas( 4 ) CTavokID m_tavokID;
};
static_assert( sizeof( serveritem_t ) == 372 );

#pragma pack( pop )

class ITavokMatchmakingServerListResponse
{
public:
	virtual void OnServerReplied( HServerListQuery hQuery, int32 iServer ) = 0;
	virtual void OnServerNoReply( HServerListQuery hQuery, int32 iServer ) = 0;
	// nResult is an EServerListResult.
	virtual void OnListRefreshDone( HServerListQuery hQuery, int32 nResult ) = 0;

protected:
	~ITavokMatchmakingServerListResponse() = default;
};

// The list response of the browser's first version, which has one list of each kind and therefore no handles.
class ITavokMatchmakingServerListResponse_v001
{
public:
	virtual void OnServerReplied( int32 iServer ) = 0;
	virtual void OnServerNoReply( int32 iServer ) = 0;
	virtual void OnListRefreshDone( int32 nResult ) = 0;

protected:
	~ITavokMatchmakingServerListResponse_v001() = default;
};

class ITavokServerPingResponse
{
public:
	virtual void OnServerReplied( serveritem_t &server ) = 0;
	virtual void OnServerNoReply() = 0;

protected:
	~ITavokServerPingResponse() = default;
};

class ITavokServerPlayersResponse
{
public:
	virtual void OnPlayer( const char *pchName, int32 nScore, float flSecondsPlayed ) = 0;
	virtual void OnPlayersNoReply() = 0;
	virtual void OnPlayersDone() = 0;

protected:
	~ITavokServerPlayersResponse() = default;
};

class ITavokServerRulesResponse
{
public:
	virtual void OnRule( const char *pchRule, const char *pchValue ) = 0;
	virtual void OnRulesNoReply() = 0;
	virtual void OnRulesDone() = 0;

protected:
	~ITavokServerRulesResponse() = default;
};
