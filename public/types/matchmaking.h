#pragma once

// The records that IClientMatchmaking exchanges with the master server.

#include "public/tavoktypes.h"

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
